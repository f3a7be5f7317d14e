// The elements that a page, a form or a container draws, in their order. What is changed in the content of a page shows
// in it once CPage::UpdateContent has written it.
//
//   CContent content = page.GetContent();
//   content.RemoveElement(0);
//   page.UpdateContent();
#pragma once

#include <memory>
#include <vector>

#include "content/element.h"

class COptionalContentContext;
class CPage;

class CContentImpl : public Disposable {
 public:
  CContentImpl(Container const& owner, CoreReference<CoreContent> content)
      : Disposable(owner), content_(content.Get()), own_(std::move(content)) {}
  CContentImpl(Container const& page, CorePage corePage);  // that of the page

  CoreContent Get() const { return content_; }

 private:
  void Release() override;

  CoreContent content_;
  CoreReference<CoreContent> own_;  // the same, or null when it is the page's
  CorePage page_;
};

class CContent : public HasImplementation<CContentImpl> {
 public:
  CContent();  // empty, and of no page
  explicit CContent(CElement const& element) : CContent() { AddElement(element); }
  explicit CContent(CoreReference<CoreContent> content) : HasImplementation(CurrentLibrary(), std::move(content)) {}
  explicit CContent(CPage const& page);  // ends with the page

  int32_t GetNumElements() const { return ZURIdidRead::GetElementCount(GetCoreContent()); }
  std::unique_ptr<CElement> GetElement(int32_t index) const;

  // The content holds the very element, not a copy. It goes after the one with the index, or first for -1.
  void AddElement(CElement const& element);
  void AddElement(CElement const& element, int32_t index);
  void RemoveElement(int32_t index);

  // A page of the document as one form, after the element with the index. The matrix says where it goes, and only what
  // lies in the box is shown; both may be null, and so may the names of the content that is taken (all).
  void AddPage(int32_t index, CDocument const& document, CPage const& page, CMatrix const* matrix,
               std::vector<WString> const* names, int32_t flags, CRect const* box);

  // Around all elements; turned inside out when there is nothing to see.
  CRect GetBoundingBox() const;

  // Drops what the context hides and makes the rest plain content. True when that is done.
  bool FlattenOptionalContent(COptionalContentContext const& context);

  // What device colors mean here: DefaultGray, DefaultRGB or DefaultCMYK. Null for the device itself.
  std::unique_ptr<CColorSpace> GetDefaultColorSpace(WString const& name) const;
  void SetDefaultColorSpace(WString const& name, CColorSpace const* space);

  WString ToString() const;

  CoreContent GetCoreContent() const { return implementation_->Get(); }
};
