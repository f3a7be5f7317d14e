// What pages have to do with their annotations.
#include <stdexcept>

#include "annotations/annotation.h"
#include "framework/core_text.h"
#include "page/page.h"

int32_t CPage::GetNumAnnotations() const { return RARuziv::CountAnnotations(GetCorePage()); }

std::unique_ptr<CAnnotation> CPage::GetAnnotation(int32_t index) const {
  return MakeAnnotation(*this, RARuziv::GetAnnotation(GetCorePage(), index));
}

void CPage::AddAnnotation(int32_t index, CAnnotation const& annotation) {
  RARuziv::AddAnnotation(GetCorePage(), index, annotation.GetCoreAnnotation());
}

std::unique_ptr<CAnnotation> CPage::AddNewAnnotation(int32_t index, WString const& subtype, CRect const& rect) {
  FixedRect const box = rect.ToCoreRect();
  return MakeAnnotation(*this, RARuziv::AddNewAnnotation(GetCorePage(), index, MakeAtom(subtype), &box));
}

std::unique_ptr<CAnnotation> CPage::CreateAnnotation(WString const& subtype, CRect const& rect) const {
  FixedRect const box = rect.ToCoreRect();
  return MakeAnnotation(*this, RARuziv::CreateAnnotation(GetCorePage(), MakeAtom(subtype), &box));
}

void CPage::RemoveAnnotation(int32_t index) { RARuziv::RemoveAnnotation(GetCorePage(), index); }

RenderWarnings CPage::GetRenderWarnings() const {
  CoreDoc const document = RARuziv::GetPageDocument(GetCorePage());
  RenderWarnings warnings = RenderWarnings::None;

  QorObj const form = Qor::GetByKey(Qor::GetCatalog(RARuziv::GetObjectStore(document)), "AcroForm");
  if (Qor::GetBoolean(Qor::GetByKey(form, "NeedAppearances"))) warnings |= RenderWarnings::FormNeedsAppearances;

  for (int32_t i = 0; i < GetNumAnnotations(); i++) {
    std::unique_ptr<CAnnotation> const annotation = GetAnnotation(i);
    if (!annotation) {
      throw std::runtime_error("Annotation at Index " + std::to_string(i) + " could not be retrieved\n");
    }
    if (annotation->HasNormalAppearanceStream()) continue;
    if (annotation->HasRichTextData()) warnings |= RenderWarnings::RichTextWithoutAppearance;
    if (!annotation->SupportsAppearanceGeneration()) warnings |= RenderWarnings::AppearanceCannotBeGenerated;
  }

  for (int32_t i = 0; i < RARuziv::CountErrors(document); i++) {
    EngineError error;
    char text[512];
    RARuziv::GetError(document, i, &error, text, sizeof text);
    if (error == EngineError::FontSubstituted) warnings |= RenderWarnings::FontSubstituted;
  }
  return warnings;
}
