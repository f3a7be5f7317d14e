// One thing that page content draws or holds: a path, a text, an image, a form, a container of others. A handle stands
// for the very element in the content, and keeps it when that lets go of it.
//
//   std::unique_ptr<CElement> const element = content.GetElement(0);
//   element->Translate(72, 0);
#pragma once

#include <memory>

#include "color/color_space.h"
#include "framework/core_reference.h"
#include "framework/geometry.h"

class CClip;
class CContent;
class CDocument;
class COptionalContentContext;
class COptionalContentMembershipDict;

using CElementImpl = CoreReferenceImpl<CoreElement>;

class CElement : public HasImplementation<CElementImpl> {
 public:
  explicit CElement(CoreReference<CoreElement> element) : HasImplementation(CurrentLibrary(), std::move(element)) {}
  CElement(CElement const&) = default;
  virtual ~CElement() = default;

  // The matrix from the element's own space to that of its content.
  CMatrix GetMatrix() const;
  virtual void SetMatrix(CMatrix const& matrix);

  // Move, turn and scale in the element's own space: applied before its matrix.
  virtual void Translate(double tx, double ty) { SetMatrix(GetMatrix().Translate(tx, ty)); }
  virtual void Rotate(double degrees) { SetMatrix(GetMatrix().Rotate(degrees)); }
  virtual void Scale(double sx, double sy) { SetMatrix(GetMatrix().Scale(sx, sy)); }

  // The box in the content's space, with the width of lines. Turned inside out when the element has no extent.
  CRect GetBoundingBox() const;

  // The area in which it is painted; null for no limit.
  std::unique_ptr<CClip> GetClip() const;
  void SetClip(CClip const* clip);

  // An equal element that is in no content. Texts' runs cannot be copied alone.
  std::unique_ptr<CElement> Clone(CloneFlags flags = CloneFlags::None) const;

  CoreElement GetPDEElement() const { return implementation_->Get(); }

 protected:
  explicit CElement(boost::intrusive_ptr<CElementImpl> implementation) : HasImplementation(std::move(implementation)) {}
};

// Makes an object of the class of its kind.
std::unique_ptr<CElement> MakeElement(CoreReference<CoreElement> element);

// A copy with all colors converted to the profile's device space, stored in the document.
std::unique_ptr<CElement> ColorConvertElement(CElement const& element, CDocument const& document, ColorProfile profile,
                                              RenderIntent intent, bool blackPointCompensation);

// The same element as what it really is; null when it is something else.
template <class Kind>
std::unique_ptr<Kind> As(std::unique_ptr<CElement> element) {
  auto* const kind = dynamic_cast<Kind*>(element.get());
  if (kind) element.release();
  return std::unique_ptr<Kind>(kind);
}

// What containers and forms have besides: layers may show and hide them.
class LayeredElement : public CElement {
 public:
  using CElement::CElement;

  // Null for what no layer hides. A form has one wherever it is drawn.
  std::unique_ptr<COptionalContentMembershipDict> GetOptionalContentMembershipDict() const;
  void SetOptionalContentMembershipDict(COptionalContentMembershipDict const* membership);

  // Whether the context shows it. With the content that holds it, what is around it there must be shown, too.
  bool IsCurrentlyVisible(COptionalContentContext const& context) const;
  bool IsCurrentlyVisible(COptionalContentContext const& context, CContent const& content) const;

  // Switches layers in the context so that it is shown; false, with nothing changed, when none can do that.
  bool MakeVisible(COptionalContentContext const& context, CContent const& content) const;
};

// A kind of element, whose copies are of the same kind.
template <class Kind, class Base = CElement>
class ElementKind : public Base {
 public:
  using Base::Base;

  std::unique_ptr<Kind> Clone(CloneFlags flags = CloneFlags::None) const { return As<Kind>(CElement::Clone(flags)); }
  std::unique_ptr<Kind> ColorConvert(CDocument const& document, ColorProfile profile, RenderIntent intent,
                                     bool blackPointCompensation) const {
    return As<Kind>(ColorConvertElement(*this, document, profile, intent, blackPointCompensation));
  }
};
