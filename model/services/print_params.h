// What is printed of a document, and how. The engine reads the record.
#pragma once

#include <memory>
#include <vector>

#include "engine/api/quillery.h"
#include "framework/geometry.h"

class COptionalContentContext;

class CPrintParams {
 public:
  CPrintParams() { record.flatten = &flattening_; }
  CPrintParams(CPrintParams const&) = delete;  // the record points into the object
  CPrintParams& operator=(CPrintParams const&) = delete;

  CorePrintRecord record;

  CRect GetBoundingBox() const { return CRect(record.boundingBox); }
  void SetBoundingBox(CRect const& box) { record.boundingBox = box.ToCoreRect(); }

  float GetFlattenInfoExternalDPI() const { return flattening_.externalDpi; }
  void SetFlattenInfoExternalDPI(float dpi) { flattening_.externalDpi = dpi; }

  std::vector<PDPageRange> const& GetPageRanges() const { return pageRanges_; }
  void SetPageRanges(std::vector<PDPageRange> ranges);
  void FillPageRanges(PDPageRange const& pages);  // for callers to read: they have chosen none
  bool HasChosenPages() const { return !pageRanges_.empty() && !isFilled_; }

  std::unique_ptr<COptionalContentContext> GetOptionalContentContext() const;  // null: the document's own
  void SetOptionalContentContext(COptionalContentContext const* context);

 private:
  CoreFlattenRecord flattening_;
  std::vector<PDPageRange> pageRanges_;
  bool isFilled_ = false;
  std::shared_ptr<COptionalContentContext const> context_;
};
