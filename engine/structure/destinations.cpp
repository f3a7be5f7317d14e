/*
 * Makes, reads, checks and resolves explicit destinations: arrays of a page, a fit type and the
 * numbers that this type takes. NumbersOf is the one table of those numbers, shared by creating,
 * reading and checking. ResolveDestination turns names, strings and dictionaries into such an
 * array, and PageOf turns its first item into a page. ForEachLink and ForEachNamedDestination walk
 * over what leads somewhere; NumberedLinks uses both before pages move, to put pages in place of
 * page numbers. FillDestinationSlots offers the functions to callers and gives each document its
 * NumberedLinks.
 */
#include "engine/structure/destinations.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "engine/api/raruziv_navigation.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/document/containers.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/structure/bookmarks.h"
#include "engine/structure/insertion.h"
#include "engine/structure/page_tags.h"
#include "engine/structure/twin_pages.h"

namespace {

// What a number of an explicit destination says. X and Y are those of the corner that is top left as the page is seen.
enum class Number { X, Y, Zoom, Left, Bottom, Right, Top };

// The numbers of a fit type on a page that is turned by so many degrees; nothing for an unknown type.
std::optional<std::vector<Number>> NumbersOf(Atom fit, int rotation) {
  static Atom const xyz = MakeAtom(FitType::XYZ), rectangle = MakeAtom(FitType::FitR);
  static Atom const whole[] = {MakeAtom(FitType::Fit), MakeAtom(FitType::FitB)};
  static Atom const across[] = {MakeAtom(FitType::FitH), MakeAtom(FitType::FitBH)};
  static Atom const down[] = {MakeAtom(FitType::FitV), MakeAtom(FitType::FitBV)};
  // At 90 or 270 degrees the axes lie crosswise, so the edge seen at the top is an x of the page:
  // FitH then takes X, and FitV takes Y.
  bool const isUpright = rotation % 180 == 0;
  if (fit == xyz) return {{Number::X, Number::Y, Number::Zoom}};
  if (fit == rectangle) return {{Number::Left, Number::Bottom, Number::Right, Number::Top}};
  // An empty list is a known type without numbers; callers must not take it for the nullopt of an
  // unknown one.
  if (fit == whole[0] || fit == whole[1]) return std::vector<Number>();
  if (fit == across[0] || fit == across[1]) return {{isUpright ? Number::Y : Number::X}};
  if (fit == down[0] || fit == down[1]) return {{isUpright ? Number::X : Number::Y}};
  return std::nullopt;
}

// The rectangle has to be there even for types that use none of it. The numbers follow the page
// and the type in the order of NumbersOf.
QorObj CreateDestination(Document& document, Page& page, Atom fit, FixedRect const* rect, Fixed zoom) {
  if (!rect) Fail(EngineError::BadArgument);
  if (&page.document != &document) Fail(EngineError::BadArgument, "The page belongs to another document.");
  int const rotation = document.Part<Pages>().Rotation(page.object);
  std::optional<std::vector<Number>> const numbers = NumbersOf(fit, rotation);
  if (!numbers) Fail(EngineError::BadDestination);
  auto const valueOf = [&](Number number) {
    switch (number) {
      // Together with Y this picks the corner seen at top left: left and top at 0 degrees, left
      // and bottom at 90, right and bottom at 180, right and top at 270.
      case Number::X:
        return rotation < 180 ? rect->left : rect->right;
      case Number::Y:
        // The remainder is 0 for 0 and 270 degrees, which take the top; 90 and 180 leave
        // themselves and take the bottom.
        return rotation % 270 ? rect->bottom : rect->top;
      case Number::Left:
        return rect->left;
      case Number::Bottom:
        return rect->bottom;
      case Number::Right:
        return rect->right;
      case Number::Top:
        return rect->top;
      case Number::Zoom:
        break;
    }
    return zoom;
  };
  QorObj const destination = NewArray(document.Store().Handle(), Indirect::Yes);
  Append(destination, page.object);
  Append(destination, NewName({}, fit));
  for (Number const number : *numbers) {
    Fixed const value = valueOf(number);
    // A number that was not given becomes a null in its place, so that those behind it keep their
    // positions.
    Append(destination, value == kFixedNotGiven ? QorObj() : NewNumber({}, FormatReal(value)));
  }
  return destination;
}

void ReadDestination(QorObj destination, int32_t* page, Atom* fit, FixedRect* rect, Fixed* zoom) {
  if (!IsArray(destination) || !page || !fit || !rect || !zoom) Fail(EngineError::BadArgument);
  Pages& pages = Document::Of(destination).Part<Pages>();
  QorObj const pageObject = PageOf(pages, destination);
  *page = pages.IndexOf(pageObject);
  *fit = KeepAtom(GetName(GetItem(destination, 1)));
  *rect = {kFixedNotGiven, kFixedNotGiven, kFixedNotGiven, kFixedNotGiven};
  *zoom = kFixedNotGiven;
  // An unknown type gives no list, so the loop does not run and the rectangle and zoom stay not
  // given.
  std::optional<std::vector<Number>> const numbers = NumbersOf(*fit, pages.Rotation(pageObject));
  for (int32_t i = 0; numbers && i < static_cast<int32_t>(numbers->size()); i++) {
    QorObj const item = GetItem(destination, 2 + i);
    ObjectType const type = TypeOf(item);
    // A null is such an item, too; what it stands for stays not given.
    if (type != ObjectType::Integer && type != ObjectType::Real) continue;
    Fixed const value = ToFixed(GetDouble(item));
    switch ((*numbers)[i]) {
      case Number::X:
        // An x goes to both sides, and a y to top and bottom, so the caller finds the corner
        // without knowing the rotation. On an upright page, XYZ with 50 and 700 gives left and
        // right 50, bottom and top 700.
        rect->left = rect->right = value;
        break;
      case Number::Y:
        rect->bottom = rect->top = value;
        break;
      case Number::Zoom:
        *zoom = value;
        break;
      case Number::Left:
        rect->left = value;
        break;
      case Number::Bottom:
        rect->bottom = value;
        break;
      case Number::Right:
        rect->right = value;
        break;
      case Number::Top:
        rect->top = value;
        break;
    }
  }
}

// The rotation decides which numbers a type takes, not whether it is known, so 0 will do. The
// optional is tested, not its content, and Fit passes with its empty list.
bool IsDestinationGood(QorObj destination) {
  return IsArray(destination) && NumbersOf(GetName(GetItem(destination, 1)), 0) &&
         PageOf(Document::Of(destination).Part<Pages>(), destination);
}

}  // namespace

QorObj ResolveDestination(Document& document, QorObj destination) {
  bool const isName = TypeOf(destination) == ObjectType::Name;
  if (isName || TypeOf(destination) == ObjectType::String) {
    std::string_view const name = isName ? AtomText(GetName(destination)) : GetString(destination);
    QorObj const catalog = document.Store().Catalog();
    // Names belong to the older dictionary, strings to the tree. Some producers mix them up.
    QorObj const tree = GetEntry(GetEntry(catalog, Names::Names), Names::Dests);
    QorObj const inTree = IsDictionary(tree) ? NameTree(tree).Find(name) : QorObj();
    QorObj const dictionary = GetEntry(catalog, Names::Dests);
    QorObj const inDictionary = GetEntry(dictionary, KeyIn(dictionary, name));
    QorObj const first = isName ? inDictionary : inTree;
    // The kind of the object decides which one wins when both places have the name; the other
    // counts only when the first has nothing.
    destination = !IsNull(first) ? first : isName ? inTree : inDictionary;
  }
  // Unwrapped just once: a "D" that is itself a name or a string ends as null below.
  if (IsDictionary(destination)) destination = GetEntry(destination, Names::D);
  return IsArray(destination) ? destination : QorObj();
}

QorObj DestinationOf(Document& document, QorObj link) {
  QorObj const action = GetEntry(link, Names::A);
  // A GoTo action goes before "Dest"; beside an action of another kind, "Dest" is still read.
  bool const isGoTo = GetName(GetEntry(action, Names::S)) == Names::GoTo;
  return ResolveDestination(document, isGoTo ? GetEntry(action, Names::D) : GetEntry(link, Names::Dest));
}

QorObj PageOf(Pages& pages, QorObj destination) {
  QorObj const page = GetItem(destination, 0);
  // PDF 2.0 lets them name a tag, for what it begins with.
  if (HasEntry(page, Names::S)) {
    int most = 1000;
    QorObj const first = Document::Of(page).Part<PageTags>().FindPage(page, {}, TagEnd::First, most);
    return first ? first : GetEntry(page, Names::Pg);
  }
  // Some producers give its number, as for other files.
  if (TypeOf(page) != ObjectType::Integer) {
    // The handle refers to something, but the object behind it is null, so the page has gone. An
    // empty handle is another case and gives null.
    bool const hasGone = page && IsNull(page);
    return hasGone ? Document::Of(destination).Part<TwinPages>().FindFor(page) : IsDictionary(page) ? page : QorObj();
  }
  int32_t const index = GetInteger(page);
  // Numbers count from 0: of 3 pages, 0 to 2 are good, while 3 and -1 lead nowhere.
  return index >= 0 && index < pages.Count() ? pages.At(index) : QorObj();
}

namespace {

using LinkProcedure = std::function<bool(QorObj owner, Atom key)>;

// A dictionary at the place is taken for an action, not a destination, which lets the catalog pass
// OpenAction as both keys. When the entry is missing, the procedure is called all the same and has
// to cope with null.
bool FollowLink(QorObj owner, Atom place, Atom action, LinkProcedure const& procedure) {
  if (!IsDictionary(GetEntry(owner, place)) && !procedure(owner, place)) return false;
  std::vector<QorObj> actions = {GetEntry(owner, action)};
  constexpr size_t kMost = 100;  // in a chain, which may lead back to itself
  // The list grows while it is read, so this goes by index: push_back may move the items.
  for (size_t i = 0; i < actions.size() && i < kMost; i++) {
    if (!IsDictionary(actions[i])) continue;
    if (GetName(GetEntry(actions[i], Names::S)) == Names::GoTo && !procedure(actions[i], Names::D)) return false;
    QorObj const next = GetEntry(actions[i], Names::Next);
    if (IsDictionary(next)) actions.push_back(next);
    for (int32_t j = 0; j < std::min<int32_t>(CountItems(next), kMost); j++) actions.push_back(GetItem(next, j));
  }
  return true;
}

}  // namespace

void ForEachLink(Document& document, LinkProcedure const& procedure) {
  if (!FollowLink(document.Store().Catalog(), Names::OpenAction, Names::OpenAction, procedure)) return;
  for (QorObj const bookmark : AllBookmarks(document)) {
    if (!FollowLink(bookmark, Names::Dest, Names::A, procedure)) return;
  }
  for (QorObj const page : document.Part<Pages>().All()) {
    if (!ForEachLinkOn(page, procedure)) return;
  }
}

bool ForEachLinkOn(QorObj page, LinkProcedure const& procedure) {
  return EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj annotation) {
    // Answering true passes over an item that is no dictionary; false would end the whole walk.
    return !IsDictionary(annotation) || FollowLink(annotation, Names::Dest, Names::A, procedure);
  });
}

// The values come as they are stored, so the procedure has to unwrap dictionaries with "D" itself.
void ForEachNamedDestination(Document& document, std::function<void(QorObj destination)> const& procedure) {
  QorObj const catalog = document.Store().Catalog(), tree = GetEntry(GetEntry(catalog, Names::Names), Names::Dests);
  if (IsDictionary(tree)) {
    for (NameTree::Entry const& entry : NameTree(tree).Entries()) procedure(entry.value);
  }
  EnumerateEntries(GetEntry(catalog, Names::Dests), [&](QorObj, QorObj destination) {
    procedure(destination);
    return true;
  });
}

namespace {

// Some programs give the number of a page, as for other files. Such links get the page itself before it has another.
class NumberedLinks : public DocumentPart {
 public:
  explicit NumberedLinks(Document& document) : document_(document) {}

  // A number means a page by the present order, so it must be replaced before that order changes:
  // after a move, 2 could be another page.
  void BeforePagesMove() override {
    if (areNamed_) return;
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    constexpr int kEnough = 10000;  // links without a number, after which nobody has to wait for the others
    int plain = 0;
    ForEachLink(document_, [&](QorObj owner, Atom key) {
      // Counts links in a row without a number, and one with a number starts again at 0. The walk
      // ends after 10000 plain ones in succession, not in total.
      plain = NamePage(GetEntry(owner, key)) ? 0 : plain + 1;
      return plain < kEnough;
    });
    ForEachNamedDestination(document_, [this](QorObj destination) { NamePage(destination); });
    // Undoing can bring the numbers back, so the flag has to fall with it. It is set last, so that
    // a pass that failed is repeated before the next move.
    document_.Store().WhenUndone([this] { areNamed_ = false; });  // which may fail itself
    areNamed_ = true;
  }

 private:
  bool NamePage(QorObj destination) {  // answers whether there was a number
    if (IsDictionary(destination)) destination = GetEntry(destination, Names::D);
    if (!IsArray(destination) || TypeOf(GetItem(destination, 0)) != ObjectType::Integer) return false;
    // A number beyond the pages stays as it is, but still counts as one for the caller.
    if (QorObj const page = PageOf(document_.Part<Pages>(), destination)) PutItem(destination, 0, page);
    return true;
  }

  Document& document_;
  bool areNamed_ = false;
};

}  // namespace

void FillDestinationSlots() {
  Document::GiveEach<NumberedLinks>();
  Fill(RARuziv::CreateViewDestination,
       [](CoreDoc doc, CorePage page, Atom fit, FixedRect const* rect, Fixed zoom, int32_t) {
         return CoreViewDestination{CreateDestination(Document::Of(doc), Page::Of(page), fit, rect, zoom)};
       });
  Fill(RARuziv::IsViewDestinationValid,
       [](CoreViewDestination destination) { return Bool16(IsDestinationGood(destination)); });
  Fill(RARuziv::GetViewDestination, [](CoreViewDestination destination, int32_t* page, Atom* fit, FixedRect* rect,
                                       Fixed* zoom) { ReadDestination(destination, page, fit, rect, zoom); });
  auto const object = [](CoreViewDestination destination) {
    return IsArray(destination) ? static_cast<QorObj>(destination) : QorObj();
  };
  Fill(RARuziv::GetViewDestinationObject, object);
  Fill(RARuziv::GetViewDestinationArray, object);
  Fill(RARuziv::ResolveDestination, [](QorObj destination, CoreDoc doc) {
    Document& document = Document::Of(doc);
    QorObj const place = ResolveDestination(document, destination);
    // An array passes through ResolveDestination whatever document it belongs to. One from
    // elsewhere is copied into this document, and if that gives nothing, the caller gets an error
    // instead of null.
    Document* const source = Document::Find(place);
    if (!source || source == &document) return CoreViewDestination{place};
    QorObj const placeHere = LinkCopies(*source, document).Destination(place);
    if (!placeHere) Fail(EngineError::BadPage);
    return CoreViewDestination{placeHere};
  });
}
