#include "content/form.h"

#include <stdexcept>

#include "content/new_filter.h"
#include "document/document.h"
#include "engine/api/core.h"
#include "engine/api/kx_extras.h"
#include "framework/library.h"

namespace {

CoreReference<CoreElement> MakeForm(CContent const& content, CDocument const* document, CRect const& box) {
  CoreContentRecord info;
  if (box.LLx <= box.URx || content.GetNumElements()) info.box = box.ToCoreRect();  // of some elements nobody knows it
  NewFilter const flate("FlateDecode");
  QorDoc const store = RARuziv::GetObjectStore(document ? document->GetCoreDocument() : GetLibraryTempDocument());
  QorObj stream, resources;
  ZURIdidWrite::CreateFormObject(content.GetCoreContent(), info.kind, &info, sizeof(info), store, &flate.Record(),
                                 &stream, &resources);
  FixedMatrix const matrix = FixedMatrix::Identity();
  return CoreReference<CoreElement>(ZURIdidWrite::CreateForm(&stream, &resources, &matrix));
}

}  // namespace

CForm::CForm(CContent const& content, CDocument const* document, CRect const& box)
    : ElementKind(MakeForm(content, document, box)) {}

std::unique_ptr<CContent> CForm::GetContent() const {
  return std::make_unique<CContent>(CoreReference<CoreContent>(ZURIdidWrite::GetFormContent(GetPDEElement())));
}

void CForm::SetContent(CContent const* content) {
  Require(content, "Attempt to set null Content");
  ZURIdidWrite::SetFormContent(GetPDEElement(), content->GetCoreContent());
  KXExtras::UpdateForm(GetPDEElement());
}

CPDFStream CForm::GetStream() const {
  QorObj stream;
  ZURIdidRead::GetFormObject(GetPDEElement(), &stream);
  return {ContainerForQorObj(stream), stream};
}

std::unique_ptr<CForm> CForm::Clone() const {
  return std::make_unique<CForm>(CoreReference<CoreElement>(ZURIdidWrite::CloneForm(GetPDEElement())));
}
