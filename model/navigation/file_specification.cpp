#include "navigation/file_specification.h"

#include <optional>

#include "document/document.h"
#include "framework/core_text.h"

namespace {

bool IsRelative(WString const& path) { return path[0] != '/' && path[1] != ':' && path.compare(0, 2, u"\\\\") != 0; }

CoreFileSpecification Create(CDocument const& document, WString const& path) {
  CorePathName const file(path);
  std::optional<CorePathName> base;
  if (IsRelative(path)) base.emplace(u"./");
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
