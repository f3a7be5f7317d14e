#include "document/document.h"
#include "framework/core_text.h"
#include "page/page.h"
#include "services/watermark_params.h"

CoreWatermarkRecord CWatermarkParams::ToCoreRecord() const {
  CoreWatermarkRecord record;
  record.pages.first = TargetRange.StartPage;
  record.pages.last = TargetRange.EndPage;
  record.pages.pages = TargetRange.PageSpec;
  record.fixedPrint = FixedPrint;
  record.onTop = ZOrderTop;
  record.showOnScreen = ShowOnScreen;
  record.showInPrint = ShowOnPrint;
  record.horizAlign = HorizAlign;
  record.vertAlign = VertAlign;
  record.horizValue = HorizValue;
  record.vertValue = VertValue;
  record.percentageValues = PercentageVals;
  record.scale = Scale;
  record.rotation = Rotation;
  record.opacity = Opacity;
  return record;
}

void CDocument::Watermark(CPage const& source, CWatermarkParams const& placement) {
  CoreWatermarkRecord const record = placement.ToCoreRecord();
  RARuziv::AddPageWatermark(GetCoreDocument(), source.GetCorePage(), &record);
}

void CDocument::Watermark(CWatermarkTextParams const& text, CWatermarkParams const& placement) {
  CoreText const words(text.Text);
  CoreWatermarkTextRecord given;
  given.text = words.Get();
  given.align = text.TextAlign;
  given.fontName = MakeAtom(text.GetFont().GetName());
  given.fontSize = text.FontSize;
  given.color = text.GetColor().GetCoreColorValue();
  CoreWatermarkRecord const record = placement.ToCoreRecord();
  RARuziv::AddTextWatermark(GetCoreDocument(), &given, &record);
}
