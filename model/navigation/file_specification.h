// The name of a file that a document refers to, as its actions do.
#pragma once

#include <memory>

#include "engine/api/raruziv_navigation.h"
#include "framework/handles.h"
#include "framework/strings.h"

class CDocument;
class CPDFObject;

using CFileSpecificationImpl = CoreHandleImpl<CoreFileSpecification, RARuziv::IsFileSpecificationValid>;

class CFileSpecification : public HasImplementation<CFileSpecificationImpl> {
 public:
  // A relative path stays relative, to the document's own place. C:\a.pdf and \\server\a.pdf are absolute, too.
  CFileSpecification(CDocument const& document, WString const& path);
  CFileSpecification(Container const& owner, CoreFileSpecification file) : HasImplementation(owner, file) {}

  WString GetPath() const;
  std::unique_ptr<CPDFObject> GetPDFObject() const;  // a string or a dictionary
  WString ToString() const { return GetPath(); }

  CoreFileSpecification GetCoreFileSpecification() const { return implementation_->Get(); }
  Container GetOwner() const { return implementation_->Owner(); }
};
