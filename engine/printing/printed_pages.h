// Pages as printers take them: without transparency, and with the layers and annotations that are printed.
//
//   PrintedPages pages(document, settings);
//   PrintedPage const page = pages.At(index, visible, sheet);
//   out.Write(PageProgram(page.document, page.object, …, page.appearances, page.layers));
#pragma once

#include <optional>
#include <set>

#include "engine/document/document_copy.h"
#include "engine/editing/appearances.h"
#include "engine/flattening/flattening.h"
#include "engine/postscript/page_program.h"
#include "engine/postscript/sheet.h"
#include "engine/structure/layers.h"

struct PrintedPage {
  Document& document;  // the original, or a copy without transparency
  QorObj object;
  CoreOCContext layers;
  std::vector<Appearance> appearances;
  Box box;  // around all that may be seen, in the page's space: watermarks may have a place on the paper beside it
};

struct PrintedPagesSettings {
  PrintWhat what = PrintWhat::Everything;
  PrintAnnots annotations = PrintAnnots::AsMarked;
  CoreOCContext layers = {};         // null: the document's own
  bool appliesPrintStates = false;   // of layers that are to be printed, or not, whatever is seen of them
  bool refusesTransparency = false;  // instead of flattening it
  FlatteningSettings flattening = {};
};

// `quality`: 0 makes each transparent page one picture. The resolutions are those of text and lines, and of all else.
FlatteningSettings PrintedFlattening(int quality, int fineDpi, double coarseDpi);

// Raises NotPermitted for a document that must not be printed. Others may only come as coarse pictures.
void RespectPermissions(Document& document, PageProgramOptions& options);

class PrintedPages {
 public:
  PrintedPages(Document& document, PrintedPagesSettings settings);

  // Prepares a page for the sheet on which so much of it has its place. Good until the next one.
  PrintedPage At(int32_t index, Box const& visible, Sheet const& sheet);

 private:
  CoreOCContext Layers() const { return printing_->Get(); }
  std::vector<Appearance> AppearancesIn(Document& document, QorObj page, CoreOCContext layers) const;

  Document& document_;
  PrintedPagesSettings const settings_;
  std::optional<PrintingContext> printing_;
  std::optional<DocumentCopy> copy_;  // once a page needs it
  std::set<int32_t> ready_;           // pages of the copy
};
