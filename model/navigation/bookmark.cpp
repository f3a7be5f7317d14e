#include "navigation/bookmark.h"

#include "color/color.h"
#include "framework/core_text.h"
#include "navigation/action.h"
#include "page/page.h"

CoreDoc CBookmark::GetCoreDocument() const { return CoreDocumentOf(RARuziv::GetBookmarkObject(GetCoreBookmark())); }

std::unique_ptr<CBookmark> CBookmark::MakeFound(CoreBookmark bookmark) const {
  return RARuziv::IsBookmarkValid(bookmark) ? std::make_unique<CBookmark>(Make(bookmark)) : nullptr;
}

std::unique_ptr<CBookmark> CBookmark::FindDescendentBookmark(WString const& title, int32_t depth) const {
  return MakeFound(RARuziv::FindBookmark(GetCoreBookmark(), CoreText(title).Get(), depth));
}

bool CBookmark::SameTypeEquals(CBookmark const& other) const {
  return this == &other || RARuziv::IsSameBookmark(GetCoreBookmark(), other.GetCoreBookmark());
}

// ---- What it says and does ------------------------------------------------------------------------------------------

WString CBookmark::GetTitle() const {
  CoreText const title;
  RARuziv::GetBookmarkTitle(GetCoreBookmark(), title.Get());
  return title.ToWString();
}

void CBookmark::SetTitle(WString const& title) { RARuziv::SetBookmarkTitle(GetCoreBookmark(), CoreText(title).Get()); }

std::unique_ptr<CColor> CBookmark::GetColor() const {
  CoreColorValueRecord color;
  return RARuziv::GetBookmarkColor(GetCoreBookmark(), &color) ? std::make_unique<CColor>(color) : nullptr;
}

void CBookmark::SetColor(CColor const* color) {
  Require(color, "Attempt to set a null bookmark color");
  CoreColorValueRecord const value = color->GetCoreColorValue();
  RARuziv::SetBookmarkColor(GetCoreBookmark(), &value);
}

std::unique_ptr<CAction> CBookmark::GetAction() const {
  CoreBookmark const bookmark = GetCoreBookmark();
  std::unique_ptr<CAction> action = MakeAction(implementation_->Owner(), RARuziv::GetBookmarkAction(bookmark));
  if (action && !Qor::HasKey(bookmark, "A")) action->StandFor(bookmark);
  return action;
}

void CBookmark::SetAction(CAction const* action) {
  if (action) {
    RARuziv::SetBookmarkAction(GetCoreBookmark(), action->GetCoreAction());
  } else {
    RARuziv::RemoveBookmarkAction(GetCoreBookmark());
  }
}

std::unique_ptr<CViewDestination> CBookmark::GetViewDestination() const {
  std::unique_ptr<CAction> const action = GetAction();
  auto const* const goTo = dynamic_cast<CGoToAction const*>(action.get());
  return goTo ? goTo->GetDestination() : nullptr;
}

CPDFDict CBookmark::GetPDFDict() const {
  return {implementation_->Owner(), RARuziv::GetBookmarkObject(GetCoreBookmark())};
}

WString CBookmark::ToString() const {
  WString text = u"[ Title=" + GetTitle();
  if (auto const color = GetColor()) text += u", Color=" + color->ToString();
  if (BookmarkFlags const flags = GetFlags(); flags != BookmarkFlags::None) {
    bool const isBold = Has(flags, BookmarkFlags::BOLD), isItalic = Has(flags, BookmarkFlags::ITALIC);
    text += u", Flags=[";
    if (isBold) text += u"BOLD";
    if (isBold && isItalic) text += u", ";
    if (isItalic) text += u"ITALIC";
    text += u"]";
  }
  text += StringToWString(", Count=" + std::to_string(GetCount()) + ", Indent=" + std::to_string(GetIndent()) +
                          ", Open=" + (GetOpen() ? "true" : "false"));
  if (auto const destination = GetViewDestination()) text += u", ViewDestination=" + destination->ToString();
  return text + u" ]";
}

// ---- Changing the tree ----------------------------------------------------------------------------------------------

CBookmark CBookmark::CreateNewChild(WString const& title) {
  return Make(RARuziv::CreateChildBookmark(GetCoreBookmark(), CoreText(title).Get()));
}

CBookmark CBookmark::CreateNewChild(CPage const& page, WString const& title) {
  FixedRect box{kFixedNotGiven, kFixedNotGiven, kFixedNotGiven, kFixedNotGiven};
  for (char const* const name : {"MediaBox", "CropBox"}) {
    RARuziv::GetPageBox(page.GetCorePage(), Core::MakeAtom(name), &box);
  }
  CoreDoc const document = GetCoreDocument();
  CoreViewDestination const top = RARuziv::CreateViewDestination(
      document, page.GetCorePage(), Core::MakeAtom(FitType::XYZ), &box, Fixed::Whole(1), 0);
  CoreAction const action = RARuziv::CreateGoToAction(document, top, document);
  CBookmark child = CreateNewChild(title);
  RARuziv::SetBookmarkAction(child.GetCoreBookmark(), action);
  return child;
}

CBookmark CBookmark::CreateNewSibling(WString const& title) {
  return Make(RARuziv::CreateNextBookmark(GetCoreBookmark(), CoreText(title).Get()));
}

void CBookmark::AddSubtree(CBookmark const& other, WString const& title) {
  RARuziv::AddBookmarkSubtree(GetCoreBookmark(), other.GetCoreBookmark(), CoreText(title).Get());
}
