// Elements that hold others.
//
//   CContainer heading(u"H1");  // a marked-content sequence
//   heading.GetContent()->AddElement(text);
#pragma once

#include "content/content.h"
#include "pdfobjects/dictionary.h"

class CContainer : public ElementKind<CContainer, LayeredElement> {
 public:
  using ElementKind::ElementKind;
  CContainer();  // without a tag
  explicit CContainer(WString const& tag);

  // Changes in it change the container.
  std::unique_ptr<CContent> GetContent() const;
  void SetContent(CContent const* content);

  WString GetMarkedContentTag() const;
  void SetMarkedContentTag(WString const& tag);

  std::unique_ptr<CPDFDict> GetPDFDict() const;  // its properties; null for none
};

// Several elements taken as one.
class CGroup : public ElementKind<CGroup> {
 public:
  using ElementKind::ElementKind;
  CGroup();
  explicit CGroup(CContent const& content) : CGroup() { SetContent(&content); }

  // Changes in it change the group.
  std::unique_ptr<CContent> GetContent() const;
  void SetContent(CContent const* content);
};
