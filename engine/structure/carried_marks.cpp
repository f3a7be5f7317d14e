/*
 * Keeps records of marked content that was copied to other pages and forms without its numbers,
 * and numbers it there once the original goes. The noting methods record which text has which
 * marks, which owners carry marks of an original, and which page last showed a form. Follow then
 * lets whole forms take their tags along, and sends the tags of other lost marks to a copy that is
 * still shown: GiveNumbers writes numbers into that text, and MoveMark changes the tags to match.
 * Annotations go through FollowLook instead. Texts must be noted before Follow is called.
 */
#include "engine/structure/carried_marks.h"

#include <algorithm>
#include <string>

#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/objects/import.h"
#include "engine/structure/page_tags.h"
#include "engine/structure/tag_children.h"
#include "engine/structure/tag_reader.h"
#include "engine/syntax/lexer.h"

namespace {

constexpr std::string_view kNumber = "/MCID";

}  // namespace

// A plain search rather than a parse, so the name is also found inside strings. For GiveNumbers a
// number too many does no harm, as it is just skipped, while one too few could be given out twice.
std::set<int32_t> MarksIn(std::string_view text) {
  std::set<int32_t> marks;
  for (size_t place = 0; (place = text.find(kNumber, place)) != text.npos; place += kNumber.size()) {
    marks.insert(syntax::Lexer(text, place + kNumber.size()).Next().Integer());
  }
  return marks;
}

// Sweeps out entries whose objects have become null, but only once the maps have grown to the
// limit, so that noting stays cheap. The limit then becomes twice what is left: with 100 survivors
// the next sweep comes at 200, with 10 at 64.
void CarriedMarks::ForgetGone() {
  if (texts_.size() + shown_.size() + looks_.size() < many_) return;
  auto const forget = [](auto& byObject) {
    for (auto i = byObject.begin(); i != byObject.end();) i = IsNull({{i->first}}) ? byObject.erase(i) : std::next(i);
  };
  forget(texts_);
  forget(from_);
  forget(shown_);
  forget(looks_);
  many_ = std::max<size_t>(64, 2 * (texts_.size() + shown_.size() + looks_.size()));
}

// One step is enough, since Put resolves each mark before it is stored and GiveNumbers records
// that resolved original.
CarriedMarks::Original CarriedMarks::FirstOf(Original const& mark) const {
  auto const first = originals_.find(mark);
  return first == originals_.end() ? mark : first->second;
}

// Resolving the originals first makes copies of copies count as copies of the first one. Owners
// are only ever added to the sets in from_, so an owner found there may no longer carry the mark;
// Follow looks into its text again.
void CarriedMarks::Put(QorObj owner, Text text) {
  for (Mark& mark : text.marks) {
    mark.original = FirstOf(mark.original);
    from_[mark.original.first].insert(owner.value);
  }
  texts_[owner.value] = std::move(text);
}

// Replaces what was known of the owner; without marks it is forgotten. Size and hash tell later
// whether the text is still the one that was noted. For a form that no page has been noted with,
// the page stays null until NoteForms sets it.
void CarriedMarks::Note(QorObj owner, std::string_view text, std::vector<Mark> marks) {
  if (marks.empty()) {
    texts_.erase(owner.value);
    return;
  }
  ForgetGone();
  QorObj page = owner;
  if (TypeOf(owner) == ObjectType::Stream) {
    auto const shown = shown_.find(owner.value);  // pages need not be written anew with their forms
    page = shown == shown_.end() ? QorObj() : shown->second;
  }
  Put(owner, {text.size(), std::hash<std::string_view>()(text), std::move(marks), page});
}

// Called on the document that gets the copy; the records come from the one that has the form. Both
// may be the same, which works because Put takes its text by value before it changes the map.
void CarriedMarks::NoteCopy(QorObj form, QorObj copy) {
  Document* const source = Document::Find(form);
  if (!source || source->Part<CarriedMarks>().texts_.empty()) return;
  auto const& theirs = source->Part<CarriedMarks>().texts_;
  auto const note = [&](QorObj from, QorObj to) {
    if (auto const found = theirs.find(from.value); from != to && found != theirs.end()) Put(to, found->second);
  };
  note(form, copy);
  ForEachForm(GetEntry(form, Names::Resources), GetEntry(copy, Names::Resources), note);
}

// The same resources are passed twice because ForEachForm walks two dictionaries side by side, and
// here there is just one. A form shown by several pages keeps the last one noted.
void CarriedMarks::NoteForms(QorObj page) {
  if (!TagRoot(document_)) return;
  ForgetGone();
  QorObj const resources = document_.Part<Pages>().Attribute(page, Names::Resources);
  ForEachForm(resources, resources, [&](QorObj form, QorObj) {
    shown_[form.value] = page;
    if (auto const found = texts_.find(form.value); found != texts_.end()) found->second.page = page;
  });
}

// Looks in the half-open range from begin to end and relies on the marks being sorted by place.
std::optional<CarriedMarks::Original> CarriedMarks::Find(QorObj owner, std::string_view text, size_t begin,
                                                         size_t end) const {
  auto const found = texts_.find(owner.value);
  // Streams of a page are read with an end of line between them.
  if (found == texts_.end() || text.size() - found->second.size > 1) return {};
  std::vector<Mark> const& marks = found->second.marks;
  auto const mark = std::lower_bound(marks.begin(), marks.end(), begin,
                                     [](Mark const& one, size_t place) { return one.place < place; });
  return mark == marks.end() || mark->place >= end ? std::optional<Original>() : mark->original;
}

// The record of a page can be out of date, so this asks the document itself: the page must still
// be among its pages, and be the owner or have it in its resources.
bool CarriedMarks::IsShown(QorObj owner, QorObj page) const {
  Pages& pages = document_.Part<Pages>();
  if (!page || pages.IndexOf(page) < 0) return false;
  bool isShown = owner == page;
  QorObj const resources = pages.Attribute(page, Names::Resources);
  if (!isShown) ForEachForm(resources, resources, [&](QorObj form, QorObj) { isShown |= form == owner; });
  return isShown;
}

// A form or picture may itself be on another page now, with all its tags. Answers whether it is.
bool CarriedMarks::FollowWhole(QorObj stream, QorObj oldPage) {
  auto const shown = shown_.find(stream.value);
  if (shown == shown_.end() || shown->second == oldPage || !IsShown(stream, shown->second)) return false;
  PageTags& tags = document_.Part<PageTags>();
  // Taken as a copy, since the loop adds to the same tags.
  std::vector<PageTags::Tag> const all = tags.Of(stream);
  tags.Change([&] {
    for (PageTags::Tag const& tag : all) {
      ForEachInTag(tag.element, [&](QorObj child) {
        bool const isIts = GetEntry(child, Names::Stm) == stream || GetEntry(child, Names::Obj) == stream;
        // With an old page given, only children that lie there are moved; those that name the
        // stream on yet another page stay as they are.
        if (!isIts || (oldPage && tags.PageOf(child, tag.element) != oldPage)) return;
        PutEntry(child, Names::Pg, shown->second);
        tags.Add(shown->second, {tag.element, PageTags::kElsewhere});
      });
    }
  });
  return true;
}

// Without numbers the whole owner goes, and with it the marks in forms that it shows. A form that
// can move whole needs no new numbers, so that is tried first.
void CarriedMarks::Follow(QorObj owner, std::set<int32_t> const* numbers) {
  if ((texts_.empty() && shown_.empty()) || !TagRoot(document_)) return;
  if (TypeOf(owner) == ObjectType::Stream && FollowWhole(owner, {})) return;
  PageTags& tags = document_.Part<PageTags>();
  std::vector<std::pair<QorObj, Original>> marks;  // with their elements
  std::set<uint64_t> streams, elsewhere;
  for (PageTags::Tag const& tag : tags.Of(owner)) {
    if (tag.mark >= 0 && (!numbers || numbers->count(tag.mark))) {
      marks.push_back({tag.element, {owner.value, tag.mark}});
    }
    // An element can have several such tags for one page, but its children need to be gone through
    // only once.
    if (numbers || tag.mark != PageTags::kElsewhere || !elsewhere.insert(tag.element.value).second) continue;
    ForEachInTag(tag.element, [&](QorObj child) {
      QorObj const form = GetEntry(child, Names::Stm);
      for (QorObj const object : {form, GetEntry(child, Names::Obj)}) {
        if (shown_.count(object.value)) streams.insert(object.value);
      }
      if (form && tags.PageOf(child, tag.element) == owner) {
        marks.push_back({tag.element, {form.value, GetInteger(GetEntry(child, Names::MCID))}});
      }
    });
  }
  // What remains in the set are the streams that did move. Their marks are left out below, because
  // their numbers are still good.
  for (auto i = streams.begin(); i != streams.end();) i = FollowWhole({{*i}}, owner) ? std::next(i) : streams.erase(i);
  Elements elements;
  for (auto const& [element, now] : marks) {
    bool const hasFollowed = streams.count(now.first);  // with its form
    // Grouped by the first original, as that is what the noted marks of every copy name.
    if (!hasFollowed) elements[FirstOf(now)].push_back({element, now});
  }
  if (elements.empty()) return;
  std::set<uint64_t> places;
  for (auto const& [original, now] : elements) {
    auto const found = from_.find(original.first);
    if (found != from_.end()) places.insert(found->second.begin(), found->second.end());
  }
  places.erase(owner.value);
  tags.Change([&] {
    // GiveNumbers takes out of elements what it has placed, so a lost mark goes to the first text
    // that accepts it, and later copies stay without a number.
    for (uint64_t const handle : places) {
      auto const text = texts_.find(handle);
      if (text == texts_.end() || !IsShown({{handle}}, text->second.page)) continue;
      auto const isWanted = [&](Mark const& mark) { return elements.count(mark.original) != 0; };
      std::vector<Mark> const& marks = text->second.marks;
      if (std::any_of(marks.begin(), marks.end(), isWanted)) GiveNumbers({{handle}}, text->second, elements);
    }
  });
}

// A child is either a bare number, which counts on the page of the child, or a dictionary, whose
// stream, if it has one, takes the place of the page.
bool CarriedMarks::IsMark(QorObj child, QorObj element, Original const& mark) const {
  if (mark.second == PageTags::kWhole) return GetEntry(child, Names::Obj).value == mark.first;
  bool const isNumber = TypeOf(child) == ObjectType::Integer;
  QorObj const number = isNumber ? child : GetEntry(child, Names::MCID), stream = GetEntry(child, Names::Stm);
  if (IsNull(number) || GetInteger(number) != mark.second) return false;
  return (IsNull(stream) ? document_.Part<PageTags>().PageOf(child, element) : stream).value == mark.first;
}

void CarriedMarks::MoveMark(QorObj element, Original const& from, Original const& to, QorObj page) {
  PageTags& tags = document_.Part<PageTags>();
  bool const isForm = to.first != page.value;
  TagChildren children(element);
  for (int32_t i = 0; i < children.Count(); i++) {
    if (!IsMark(children.At(i), element, from)) continue;
    // The new child goes in at the same index, so the order of the children, which is the reading
    // order, does not change.
    children.Remove(i);
    children.Insert(i, NewMark(element, page, to.second, isForm ? QorObj{to.first} : QorObj()));
  }
  tags.Add(element);
  tags.RemoveContent({{from.first}}, from.second);
  tags.Add({{to.first}}, {element, to.second});
  if (isForm) tags.Add(page, {element, PageTags::kElsewhere});
}

// Writes a number at each wanted mark and puts the element at that index of the way back. Marks
// that are not wanted stay unnumbered, with their places moved on: "/MCID 5 " adds 8 bytes, so a
// mark at 40 behind it is then at 48.
void CarriedMarks::GiveNumbers(QorObj owner, Text& text, Elements& elements) {
  bool const isForm = TypeOf(owner) == ObjectType::Stream;
  QorObj const stream = isForm ? owner : GetEntry(owner, Names::Contents);
  std::string const old = ReadWhole(stream, text.size).value_or("");
  // The places are offsets into the noted text and would cut any other text in the wrong spot.
  if (old.size() != text.size || std::hash<std::string>()(old) != text.hash) return;  // others have rewritten it
  QorObj wayBack = FindOnWayBack(document_, owner, Names::StructParents);
  if (!IsArray(wayBack)) {
    wayBack = NewArray(document_.Store().Handle(), Indirect::Yes);
    PutOnWayBack(document_, owner, Names::StructParents, wayBack);
  }
  std::set<int32_t> const taken = MarksIn(old);  // files may have any numbers
  // Starts behind the existing items, so none is overwritten. With 3 items and the numbers 3 and 4
  // already in the text, the next is 5; two nulls fill the gap and the element lands at index 5.
  int32_t next = CountItems(wayBack);

  std::string now;
  size_t copied = 0;
  std::vector<Mark> others;
  std::map<Original, int32_t> numbers;
  for (Mark const& mark : text.marks) {
    now.append(old, copied, mark.place - copied);
    copied = mark.place;
    auto const lost = elements.find(mark.original);
    if (lost == elements.end()) {
      others.push_back({now.size(), mark.original});
      continue;
    }
    while (taken.count(next)) next++;
    auto const [given, isNew] = numbers.try_emplace(mark.original, next);  // files use one for several marks
    (now += kNumber) += ' ' + std::to_string(given->second) + ' ';
    // The tags have been moved with the first mark of this original; further ones only repeat its
    // number.
    if (!isNew) continue;
    for (auto const& [element, old] : lost->second) MoveMark(element, old, {owner.value, next}, text.page);
    while (CountItems(wayBack) < next) Append(wayBack, {});
    Append(wayBack, lost->second.front().first);
    originals_[{owner.value, next++}] = mark.original;
    left_.insert(mark.original);
  }
  // Not done inside the loop, where a second mark of the same original would no longer be found
  // and would stay without its number.
  for (auto const& [original, number] : numbers) elements.erase(original);
  now.append(old, copied);
  ReplaceWithFlate(stream, now);
  // Size and hash must be those of the new text, or the next call would take it for rewritten by
  // others and leave the remaining marks alone.
  text = {now.size(), std::hash<std::string>()(now), std::move(others), text.page};
  document_.TellNewContent(owner);
}

// Keeps the latest 8 looks of an annotation and drops the oldest for a ninth. Annotations without
// a link to the tags are not noted.
void CarriedMarks::NoteLook(QorObj annotation, QorObj form) {
  if (!form || !HasEntry(annotation, Names::StructParent)) return;
  ForgetGone();
  std::vector<uint64_t>& looks = looks_[annotation.value];
  constexpr size_t kMost = 8;  // some are made anew whenever somebody asks
  if (looks.size() == kMost) looks.erase(looks.begin());
  looks.push_back(form.value);
}

std::vector<uint64_t> const* CarriedMarks::LooksOf(QorObj annotation) const {
  auto const found = looks_.find(annotation.value);
  return found == looks_.end() ? nullptr : &found->second;
}

// The whole look becomes a single mark with the number 0, and the tags of the annotation then name
// that instead of the annotation.
void CarriedMarks::FollowLook(QorObj annotation, QorObj page, QorObj form) {
  PageTags& pageTags = document_.Part<PageTags>();
  std::vector<PageTags::Tag> const tags = pageTags.Of(annotation);
  if (tags.empty()) return;
  QorDoc const store = document_.Store().Handle();
  QorObj const own = BringInto(store, form);
  constexpr size_t kMostText = size_t{1} << 24;
  // A form that already has a way back is not wrapped again; the tags just go to its number 0.
  bool const isOthersToo = HasEntry(own, Names::StructParents);
  std::optional<std::string> const text = isOthersToo ? "" : ReadWhole(own, kMostText);
  if (!text) return;
  pageTags.Change([&] {
    if (!isOthersToo) {
      // The line ends keep the operators apart from whatever the text begins and ends with.
      ReplaceWithFlate(own, "/Span<</MCID 0>> BDC\n" + *text + "\nEMC\n");
      QorObj const elements = NewArray(store, Indirect::Yes);
      Append(elements, tags[0].element);
      PutOnWayBack(document_, own, Names::StructParents, elements);
    }
    for (PageTags::Tag const& tag : tags) MoveMark(tag.element, {annotation.value, tag.mark}, {own.value, 0}, page);
  });
  if (isOthersToo) return;
  if (own != form) Import(Document::Of(form).Store(), document_.Store()).Know(form, own);
  document_.TellNewContent(own);
}
