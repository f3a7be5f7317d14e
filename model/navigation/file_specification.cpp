#include "navigation/file_specification.h"

#include <optional>

#include "document/document.h"
#include "framework/core_text.h"

namespace {

CoreFileSpecification Create(CDocument const& document, WString const& path) {
  CorePathName const file(path);
  std::optional<CorePathName> base;
  if (path[0] != '/') base.emplace(u"./");  // the engine knows drives and servers
  return RARuziv::CreateFileSpecification(document.GetCoreDocument(), nullptr, file.Get(), nullptr,
                                          base ? base->Get() : nullptr);
}

}  // namespace

CFileSpecification::CFileSpecification(CDocument const& document, WString const& path)
    : CFileSpecification(document, Create(document, path)) {}

WString CFileSpecification::GetPath() const {
  CoreText const path;
  RARuziv::GetFileSpecificationPath(GetCoreFileSpecification(), path.Get());
  return path.ToWString();
}

std::unique_ptr<CPDFObject> CFileSpecification::GetPDFObject() const {
  return MakePDFObject(implementation_->Owner(), RARuziv::GetFileSpecificationObject(GetCoreFileSpecification()));
}
