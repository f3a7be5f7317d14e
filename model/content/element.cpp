/*
 * Passes the state of an element to and from the engine, and turns engine handles into objects of
 * the matching class. MakeElement is the one place here that maps a type to a class. Clones and
 * color conversions go through it too, so As can narrow their results by dynamic_cast. A missing
 * clip or membership is an empty handle in the engine and a null pointer outside.
 */
#include "content/element.h"

#include <stdexcept>

#include "color/color_profiles.h"
#include "content/clip.h"
#include "content/container.h"
#include "content/form.h"
#include "content/path.h"
#include "content/postscript.h"
#include "content/shading.h"
#include "content/text.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "image/image.h"
#include "optionalcontent/context.h"
#include "optionalcontent/membership.h"

CMatrix CElement::GetMatrix() const {
  DoubleMatrix matrix;  // fixed-point numbers would not do for the small scales of large drawings
  ZURIdidRead::GetMatrixDouble(GetPDEElement(), &matrix);
  return {matrix.a, matrix.b, matrix.c, matrix.d, matrix.h, matrix.v};
}

// Written in doubles, as GetMatrix reads them, so that Translate, Rotate and Scale, which read,
// change and write back, do not round to fixed point.
void CElement::SetMatrix(CMatrix const& matrix) {
  DoubleMatrix const core{matrix.A, matrix.B, matrix.C, matrix.D, matrix.H, matrix.V};
  ZURIdidWrite::SetMatrixDouble(GetPDEElement(), &core);
}

CRect CElement::GetBoundingBox() const {
  FixedRect box = FixedRect::Empty();
  ZURIdidRead::GetBox(GetPDEElement(), &box);
  return CRect(box);
}

std::unique_ptr<CClip> CElement::GetClip() const {
  CoreClip const clip = ZURIdidRead::GetClip(GetPDEElement());
  return clip ? std::make_unique<CClip>(AddCoreReference(clip)) : nullptr;
}

void CElement::SetClip(CClip const* clip) {
  // An empty handle takes the limit away.
  ZURIdidWrite::SetClip(GetPDEElement(), clip ? clip->GetPDEClip() : CoreClip());
}

std::unique_ptr<CElement> CElement::Clone(CloneFlags flags) const {
  Require(ZURIdidRead::GetElementType(GetPDEElement()) != ElementType::TextRun, "TextRun objects may not be cloned.");
  constexpr uint32_t kEither = uint32_t(CloneFlags::NoGraphicState) | uint32_t(CloneFlags::CopyClipping);
  // Compares with both bits, not with zero, so either flag alone passes and the pair is refused.
  Require((uint32_t(flags) & kEither) != kEither, "NoGraphicState and CopyClipping may not be specified together");
  return MakeElement(CoreReference<CoreElement>(ZURIdidWrite::CloneElement(GetPDEElement(), flags)));
}

std::unique_ptr<CElement> MakeElement(CoreReference<CoreElement> element) {
  // A new class needs its case here, or Clone and ColorConvert of its ElementKind return null, as
  // the cast from a plain CElement fails.
  switch (ZURIdidRead::GetElementType(element.Get())) {
    case ElementType::Text:
      return std::make_unique<CText>(std::move(element));
    case ElementType::TextRun:
      return std::make_unique<CTextRun>(std::move(element));
    case ElementType::Path:
      return std::make_unique<CPath>(std::move(element));
    case ElementType::Image:
      return std::make_unique<CImage>(std::move(element));
    case ElementType::Form:
      return std::make_unique<CForm>(std::move(element));
    case ElementType::PostScript:
      return std::make_unique<CPostScript>(std::move(element));
    case ElementType::Container:
      return std::make_unique<CContainer>(std::move(element));
    case ElementType::Shading:
      return std::make_unique<CShading>(std::move(element));
    case ElementType::Group:
      return std::make_unique<CGroup>(std::move(element));
    default:
      // A type without a class of its own can still be moved, measured and clipped as a plain
      // CElement.
      return std::make_unique<CElement>(std::move(element));
  }
}

std::unique_ptr<CElement> ColorConvertElement(CElement const& element, CDocument const& document, ColorProfile profile,
                                              RenderIntent intent, bool blackPointCompensation) {
  // Has to live until ConvertElement below has used the profile.
  CoreProfileHolder target;
  Require(RaisePassing(BrioColorHFT::ProfileFromCode(target.Receive(), ProfileCode(profile))) == EngineError::None,
          "Unable to create the device profile from the selected color profile\n");
  return MakeElement(CoreReference<CoreElement>(BrioColorHFT::ConvertElement(
      document.GetCoreDocument(), element.GetPDEElement(), target.Get(), intent, blackPointCompensation)));
}

std::unique_ptr<COptionalContentMembershipDict> LayeredElement::GetOptionalContentMembershipDict() const {
  CoreOCMD const membership = ZURIdidRead::GetMembership(GetPDEElement());
  if (!membership) return nullptr;
  return std::make_unique<COptionalContentMembershipDict>(CurrentLibrary(), membership);
}

void LayeredElement::SetOptionalContentMembershipDict(COptionalContentMembershipDict const* membership) {
  // Null removes the membership, after which the getter returns null again.
  if (!membership) return ZURIdidWrite::RemoveMembership(GetPDEElement());
  ZURIdidWrite::SetMembership(GetPDEElement(), membership->GetCoreOCMD());
}

bool LayeredElement::IsCurrentlyVisible(COptionalContentContext const& context) const {
  // The empty content handle leaves out what surrounds the element, so a hidden container around
  // it does not count.
  return ZURIdidRead::IsVisible(GetPDEElement(), {}, context.GetCoreOCContext());
}

bool LayeredElement::IsCurrentlyVisible(COptionalContentContext const& context, CContent const& content) const {
  return ZURIdidRead::IsVisible(GetPDEElement(), content.GetCoreContent(), context.GetCoreOCContext());
}

// Const because the element stays as it is: the states of layers change in the context.
bool LayeredElement::MakeVisible(COptionalContentContext const& context, CContent const& content) const {
  return ZURIdidRead::MakeVisible(GetPDEElement(), content.GetCoreContent(), context.GetCoreOCContext());
}
