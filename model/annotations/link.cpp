/*
 * Keeps a link's behaviour in its dictionary: the action under "A", the destination under "Dest",
 * the highlight under "H". No copy of these is held in the object, so a getter shows what the
 * document says at that moment. Actions and copies go through RARuziv calls, while destinations
 * and highlights are put into the dictionary directly. A copy passes two permission checks, one on
 * the source page and one on the target page, before it is pasted.
 */
#include "annotations/link.h"

#include <stdexcept>

#include "annotations/appearance.h"
#include "navigation/action.h"

namespace {

// Pairs versions with the dictionary keys that belong to them, newest first: "PA" is listed under
// 1.3, "A" under 1.1.
FeatureLevels const kLink{{{1.6, {"QuadPoints"}}, {1.3, {"PA"}}, {1.2, {"H"}}, {1.1, {"A"}}}};

char const* const kHighlights[] = {"N", "I", "O", "P"};  // by LinkHighlightMode

}  // namespace

CLinkAnnotation::CLinkAnnotation(CPage const& page, CRect const& rect, int32_t index)
    : BorderedAnnotation(page, StringToWString(AnnotationSubtype::Link), rect, index) {}

std::unique_ptr<CAction> CLinkAnnotation::GetAction() const {
  QorObj const action = Qor::GetByKey(Dictionary(), "A");
  if (Qor::TypeOf(action) != ObjectType::Dictionary) return nullptr;
  return MakeAction(implementation_->Owner(), RARuziv::GetActionFromObject(action));
}

void CLinkAnnotation::SetAction(CAction const* action) {
  if (action) return RARuziv::SetLinkAction(GetCoreAnnotation(), action->GetCoreAction());
  RARuziv::RemoveLinkAction(GetCoreAnnotation());
}

std::unique_ptr<CViewDestination> CLinkAnnotation::GetDestination() const {
  QorObj const destination = Qor::GetByKey(Dictionary(), "Dest");
  // An action has to be a dictionary, but a destination may also be an array or a name, so just
  // Null counts as none here.
  if (Qor::TypeOf(destination) == ObjectType::Null) return nullptr;
  return MakeViewDestination(implementation_->Owner(), destination, CoreDocumentOf(Dictionary()));
}

void CLinkAnnotation::SetDestination(CViewDestination const* destination) {
  // Removing the destination leaves an action alone; the action is removed further down, when a
  // new destination takes its place.
  if (!destination) return Qor::RemoveByKey(Dictionary(), "Dest");
  CoreDoc const document = CoreDocumentOf(Dictionary());
  // The destination is resolved and built anew for this link's document, so the link gets an
  // object of its own. This comes before the action is removed: if it throws, the link still has
  // what it had.
  auto const here = RARuziv::ResolveDestination(destination->GetArray(), document);
  QorObj const own = NewViewDestination(document, ReadViewDestination(here));
  RARuziv::RemoveLinkAction(GetCoreAnnotation());
  Qor::PutByKey(Dictionary(), "Dest", own);
}

LinkHighlightMode CLinkAnnotation::GetHighlight() const {
  QorObj const mode = Qor::GetByKey(Dictionary(), "H");
  for (size_t i = 0; i < std::size(kHighlights); i++) {
    if (Qor::TypeOf(mode) == ObjectType::Name && Qor::GetNameAtom(mode) == Core::MakeAtom(kHighlights[i])) {
      return LinkHighlightMode(i);
    }
  }
  // A missing entry, one that is no name, and an unknown name all end here.
  return LinkHighlightMode::None;
}

void CLinkAnnotation::SetHighlight(LinkHighlightMode mode) {
  // The unsigned cast makes a negative mode huge: -1 becomes 4294967295, which the one comparison
  // below turns away together with 4 and above.
  size_t const index = static_cast<uint32_t>(mode);
  if (index >= std::size(kHighlights)) return;
  Qor::PutByKey(Dictionary(), "H", Qor::NewName(Qor::GetStore(Dictionary()), false, kHighlights[index]));
}

std::unique_ptr<CLinkAnnotation> CLinkAnnotation::CopyTo(CPage const& page, CPoint const* point) const {
  CorePage const source = GetPage().GetCorePage(), target = page.GetCorePage();
  if (!RARuziv::CanCopyAnnotation(source, GetCoreAnnotation())) {
    throw Coded<std::runtime_error>(
        EngineError::NotPermitted,
        "Cannot copy this annotation.  Check the permissions on the source document and make sure annotation copying "
        "is allowed.");
  }
  // The holder frees the copy on each way out, also when pasting is refused below.
  CoreHolder<RARuziv::FreeAnnotationCopy> const copy(RARuziv::CopyAnnotation(source, GetCoreAnnotation()));
  // The check needs some point even when none is given, so a default one stands in.
  // PasteAnnotation gets null in that case, which keeps the copy in the same place.
  FixedPoint const place = (point ? *point : CPoint()).ToCorePoint();
  if (!RARuziv::CanPasteAnnotation(target, &place, copy.Get())) {
    throw Coded<std::runtime_error>(
        EngineError::NotPermitted,
        "Cannot paste this annotation into the specified page.  The destination may be invalid, or annotation pasting "
        "may not be  allowed.");
  }
  return std::make_unique<CLinkAnnotation>(page,
                                           RARuziv::PasteAnnotation(target, point ? &place : nullptr, copy.Get()));
}

std::unique_ptr<CForm> CLinkAnnotation::GenerateAppearance() const {
  std::optional<Appearance> appearance = Appearance::Of(*this);
  if (!appearance) return nullptr;
  // Stroke alone: a link has a border but no inside to fill.
  appearance->AddBorder(GetRect(), PaintOp::Stroke);
  return appearance->MakeForm();
}

FeatureLevels const* CLinkAnnotation::OwnLevels() const { return &kLink; }
