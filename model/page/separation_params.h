// How a page is separated into one PostScript file for each ink.
#pragma once

#include <memory>
#include <vector>

#include "engine/api/codes_printing.h"
#include "framework/strings.h"
#include "interop/streams.h"

class COptionalContentContext;
struct CInk;

// What an ink is printed with, and where to.
struct CSeparationPlate {
  CSeparationPlate() = default;
  explicit CSeparationPlate(CInk const& ink);  // what it leaves open is 60 lines an inch, 45 degrees, a density of 1

  void AssignNozzleInternal(BaseOutputNozzle* nozzle) { this->nozzle = nozzle; }

  WString ColorantName, Alias;
  double Frequency = 60, Angle = 45, Density = 1;
  ::InkType InkType = ::InkType::Normal;
  ::PreviewOption PreviewOption = ::PreviewOption::Shown;
  BaseOutputNozzle* nozzle = nullptr;  // the caller's
};

struct CSeparationParams {
  explicit CSeparationParams(std::vector<CSeparationPlate> plates) : Plates(std::move(plates)) {}

  int32_t PostScriptLevel = 2;
  bool BinaryChannelAvailable = false;
  bool EmitAnnotations = false;
  bool EmitHalftones = true;
  bool EmitTransferFunctions = true;
  bool EmitSeparableImagesOnly = false;
  bool SuppressCJKSubstitution = false;
  ::EmitFontOption EmitFontOption = ::EmitFontOption::All;
  bool ConvertTrueTypeToType42 = false;
  bool PrinterHasFarEastFonts = false;
  int32_t TransparencyLevel = 75;  // from 0, pictures, to 100, as much text and lines as can be
  bool UseCMYKWorkingColorSpace = false;
  WString DestinationProfileString = u"US Web Coated (SWOP) v2";
  bool ConvertToProcessUsingOPP = false;
  std::vector<CSeparationPlate> Plates;
  bool ApplyOCGPrintOverrides = false;
  bool InvertPlates = false;
  ::MirrorPrint MirrorPrint = ::MirrorPrint(1);
  PageMarks PageMarksToEmit = PageMarks::None;
  bool UseWesternStylePageMarks = false;

  std::unique_ptr<COptionalContentContext> GetOCContext() const;  // null: the document's own
  void SetOCContext(COptionalContentContext const* context);

 private:
  std::shared_ptr<COptionalContentContext const> context_;
};
