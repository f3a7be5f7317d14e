/*
 * Keeps the page labels as a sorted list of ranges, read from the number tree in the catalog, and
 * answers which text a page has and which page has a text. When pages come or go, only the list
 * changes and Number counts anew; Write later brings keys and starting numbers into the tree. Put
 * and Remove work on the tree itself, so they call Write first. Read compares tree, version, page
 * count and watched labels with what it knew, and reads again if one differs. The slots at the end
 * offer this to callers.
 */
#include "engine/document/page_labels.h"

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/api/raruziv_navigation.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/document/containers.h"
#include "engine/document/handles.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/held_object.h"
#include "engine/objects/late_objects.h"
#include "engine/objects/watch.h"

namespace {

// How a label without style is named to callers.
Atom const kStyles[] = {Names::D, Names::R, MakeAtom("r"), Names::A, MakeAtom("a")};

// A missing or unknown style counts as none, which makes the label a name without a number.
Atom StyleOf(QorObj label) {
  Atom const style = GetName(GetEntry(label, Names::S));
  return std::find(std::begin(kStyles), std::end(kStyles), style) == std::end(kStyles) ? Names::None : style;
}

// Without a usable number it starts at 1, which is why NewLabel leaves out a 1.
int32_t StartOf(QorObj label) {
  QorObj const start = GetEntry(label, Names::St);
  return TypeOf(start) == ObjectType::Integer ? GetInteger(start) : 1;
}

// Text can grow with the number: it ends soon after `limit` bytes.
std::string FormatNumber(Atom style, int64_t number, size_t limit) {
  // Only decimal numbers can be zero or less; the other styles then give no text. Decimal ones are
  // short and ignore `limit`.
  if (style == Names::None) return {};
  if (style == Names::D) return std::to_string(number);
  if (number <= 0) return {};
  std::string text;
  char const first = style == kStyles[4] ? 'a' : 'A';
  // Number 28 gives 27 / 26 + 1 = 2 letters with offset 27 % 26 = 1: BB. A text that is too long
  // gets limit + 1 letters, enough for callers to see that it does not fit.
  if (style == Names::A || style == kStyles[4]) {
    // A to Z, AA to ZZ, AAA to ZZZ
    return std::string(std::min<size_t>((number - 1) / 26 + 1, limit + 1),
                       static_cast<char>(first + (number - 1) % 26));
  }
  static constexpr struct {
    int value;
    char const* digits;
  } kRoman[] = {{1000, "M"}, {900, "CM"}, {500, "D"}, {400, "CD"}, {100, "C"}, {90, "XC"}, {50, "L"},
                {40, "XL"},  {10, "X"},   {9, "IX"},  {5, "V"},    {4, "IV"},  {1, "I"}};
  // The values fall, and the pairs such as CM stand among them, so taking the largest that fits is
  // enough: 1994 gives M, CM, XC, IV. Once the text is longer than `limit`, the remaining values
  // add nothing.
  for (auto const& [value, digits] : kRoman) {
    for (; number >= value && text.size() <= limit; number -= value) text += digits;
  }
  // The test goes by the place in kStyles, so its order must stay.
  if (style == kStyles[2]) {
    for (char& digit : text) digit = static_cast<char>(digit + ('a' - 'A'));
  }
  return text;
}

// Labels without numbers are names: each page has its own and keeps it wherever it goes. The others count their pages,
// which get the numbers of their places, and go on behind names.
enum class Numbering : uint8_t { None, Begins, GoesOn };

// The pages up to the next one.
struct Range {
  // Ranges are sorted by this, and the first one begins at page 0. Find and PagesCome rely on that
  // when they step back from a found range.
  int32_t first;
  int32_t key;    // under which the tree has it
  // For names it has no effect on the text.
  int32_t start;  // the first page's number
  Numbering numbering;
  bool isRenumbered;  // which the label does not say yet
  QorObj label;
};
// Add drops negative keys, so this one cannot be mistaken for a key of the tree.
constexpr int32_t kNoKey = -1;

bool HasNumbers(Range const& range) { return range.numbering != Numbering::None; }

// Pages that come, go and move change the ranges at once. The tree follows when somebody looks at it or saves it, which
// takes longer.
class PageLabels : public DocumentPart {
 public:
  using Ranges = std::vector<Range>;

  explicit PageLabels(Document& document) : document_(document), watch_(document.Store()) {}

  // From the first page to the last; none when the document has no labels.
  Ranges const& Read() { return Read(document_.Part<Pages>().Count()); }

  // The range that holds a page, or the end.
  Ranges::const_iterator Find(int32_t page) {
    // Reading comes first, since it may replace both the ranges and pageCount_, which the next
    // line tests.
    Ranges const& ranges = Read();
    bool const isThere = page >= 0 && page < pageCount_ && !ranges.empty();
    return isThere ? std::prev(From(page + 1)) : ranges.end();
  }

  // That behind the last one for the end.
  int32_t FirstPageOf(Ranges::const_iterator range) const { return range == ranges_.end() ? pageCount_ : range->first; }

  std::string TextOf(int32_t page, size_t limit) {
    auto const range = Find(page);
    if (range != ranges_.end()) {
      // With start 5 at page 10, page 12 has the number 5 + 12 - 10 = 7. The sum is made in 64
      // bits, since a start may be near the largest int32_t.
      return Utf16ToUtf8(GetText(range->label, Names::P)) +
             FormatNumber(StyleOf(range->label), int64_t{range->start} + page - range->first, limit);
    }
    // A document without labels shows plain numbers from 1; a page that does not exist has an
    // empty text.
    return page < 0 || page >= pageCount_ ? std::string() : std::to_string(int64_t{page} + 1);
  }

  // The first page with that text, or -1.
  int32_t FindText(std::string_view text) {
    constexpr size_t kLongest = 255;  // in the table, since labels may be very long
    // Drops the table if the labels have changed elsewhere, before it is looked at.
    Read();
    if (text.size() > kLongest) {
      for (int32_t page = 0; page < pageCount_; page++) {
        // The length of the text is limit enough: a label cut there is still longer than the text
        // and cannot equal it.
        if (TextOf(page, text.size()) == text) return page;
      }
      return -1;
    }
    if (pagesByText_.empty()) {
      for (int32_t page = 0; page < pageCount_; page++) {
        std::string own = TextOf(page, kLongest);
        // If several pages share a text, emplace keeps the first. Labels that are too long for the
        // table cannot match a text that got here.
        if (own.size() <= kLongest) pagesByText_.emplace(std::move(own), page);
      }
    }
    auto const found = pagesByText_.find(std::string(text));
    return found == pagesByText_.end() ? -1 : found->second;
  }

  void Put(int32_t page, QorObj label) {
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    document_.Part<Pages>().At(page);  // raises when there is none
    // Keys in the tree may still be those from before pages came or went. They have to be right
    // before one is put among them.
    Write();
    if (!IsDictionary(Tree())) PutEntry(document_.Store().Catalog(), Names::PageLabels, NewNumberTree(document_));
    NumberTree tree(Tree());
    // The ranges stay as they are here; the next Read notices the new version of the tree. Put at
    // page 5 of a document without labels also gives page 0 a decimal label, so pages 0 to 4 show
    // 1 to 5.
    tree.Put(NewInteger({}, page), label);
    // A tree without the first page would be faulty.
    if (IsNull(tree.Find(0))) tree.Put(NewInteger({}, 0), NewLabel(Names::D, {}, 1));
  }

  void Remove(int32_t page) {
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    Write();
    QorObj const tree = Tree();
    if (!IsDictionary(tree)) return;
    NumberTree(tree).Remove(page);
    // A tree with nothing left goes away altogether, and the document has no labels again. If only
    // the label of page 0 was removed, Add makes up for it when reading.
    if (!CountItems(GetEntry(tree, Names::Kids)) && !CountItems(GetEntry(tree, Names::Nums))) {
      RemoveEntry(document_.Store().Catalog(), Names::PageLabels);
    }
  }

  QorObj NewLabel(Atom style, std::u16string_view prefix, int32_t start) {
    // The label belongs to no page yet. Whoever keeps it without putting it into the tree has to
    // hold it, as newLabels_ does.
    QorObj const label = NewDictionary(document_.Store().Handle());
    if (style != Names::None) PutEntry(label, Names::S, NewName({}, style));
    if (!prefix.empty()) PutText(label, Names::P, prefix);
    if (start != 1) PutEntry(label, Names::St, NewInteger({}, start));
    return label;
  }

  // Null for a page that has a number, or no label.
  QorObj NameOf(int32_t page) {
    auto const range = Find(page);
    return range == ranges_.end() || HasNumbers(*range) ? QorObj() : range->label;
  }

  void PagesCome(int32_t index, int32_t count, int32_t countBefore, QorObj name) {
    // The ranges still describe the document before the change, so they are compared with the
    // count from then. Without labels there is nothing to follow.
    if (Read(countBefore).empty()) return;
    if (ranges_.capacity() < ranges_.size() + 2) ranges_.reserve(2 * ranges_.size() + 2);  // before anything changes
    auto next = From(index);
    // Whether the place is in the middle of a range, not at its beginning or behind the last page.
    // Then there is a range before `next`, which gets split if a name comes.
    bool const isInside = index < pageCount_ && (next == ranges_.end() || next->first > index);
    Range own = {index, kNoKey, 1, Numbering::None, false, name};
    if (!name && !isInside && (next == ranges_.begin() || !HasNumbers(*std::prev(next)))) {
      // They cannot go on with the numbers before them.
      if (next != ranges_.end() && HasNumbers(*next)) {
        // Leaving this range where it is lets it take in the new pages at its front. With a name
        // on page 0 and numbers from 1 behind it, two pages inserted at 1 get 1 and 2, and the old
        // ones go on with 3.
        next++;
      } else if (next == ranges_.begin() || next == ranges_.end()) {
        // With no numbers on either side, the pages get those of their places: behind three names,
        // the fourth page shows 4.
        own = {index, kNoKey, index + 1, Numbering::Begins, false, NewLabel(Names::D, {}, index + 1)};
      }
    }
    // Held before Change, as no tree has it yet.
    if (own.label) newLabels_.push_back(own.label);
    Change();
    pageCount_ += count;
    for (auto range = next; range != ranges_.end(); range++) range->first += count;
    if (own.label) {
      if (isInside) {
        // The part behind the new page becomes a range of its own with the same label. If ten
        // pages count from 1 and a name comes at 4, the rest begins at 5 and goes on with 1 + 4 =
        // 5, which Number works out.
        Range rest = *std::prev(next);
        rest.first = index + count;
        rest.key = kNoKey;
        if (HasNumbers(rest)) rest.numbering = Numbering::GoesOn;
        next = ranges_.insert(next, rest);
      }
      ranges_.insert(next, own);
    }
    Number();
  }

  void PagesGo(int32_t index, int32_t count, int32_t countBefore) {
    if (Read(countBefore).empty()) return;
    Change();
    auto const first = From(index);
    auto last = From(index + count);
    // Of the ranges that begin among the removed pages only the last can reach beyond them. It
    // stays and keeps its starting number. With ranges at 0, 3 and 8, removing pages 2 to 5 moves
    // the second to 6, and the shift below to 2.
    if (last != first && FirstPageOf(last) > index + count) (--last)->first = index + count;  // it has pages left
    pageCount_ -= count;
    for (auto range = last; range != ranges_.end(); range++) range->first -= count;
    // Numbers that went on behind names may have lost their beginning.
    for (auto range = first; range != last; range++) {
      // Goes from front to back, so that a beginning handed to a range that is removed too is
      // handed on from there. It must also come before `meetAgain`, which may not join a range
      // that has just become a beginning.
      if (range->numbering != Numbering::Begins) continue;
      auto const next = std::find_if(std::next(range), ranges_.end(), HasNumbers);
      if (next == ranges_.end() || next->numbering == Numbering::Begins) continue;
      next->numbering = Numbering::Begins;
      next->start = range->start;
      next->isRenumbered = true;
    }
    // When the names between two parts of one count are gone, the part before takes in the one
    // behind, which needs no label any more.
    bool const meetAgain = last != ranges_.end() && last->numbering == Numbering::GoesOn && first != ranges_.begin() &&
                           HasNumbers(*std::prev(first));
    ranges_.erase(first, meetAgain ? std::next(last) : last);
    Number();
  }

  bool HasPendingChanges() override { return isChanged_; }
  void Settle(Purpose, SaveFlags) override { Write(); }
  void Write() {
    if (!isChanged_) return;
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    // Cleared first, since the work below looks at the tree, which could otherwise lead back here.
    isChanged_ = false;
    LateObjects::documents--;
    QorObj const root = Tree();
    // Asked before the tree changes. If others have changed it meanwhile, it is not accepted at
    // the end, and the next Read starts from the tree.
    bool const isKnown = IsKnown(root, pageCount_);
    tree_ = {};
    if (!IsDictionary(root)) return;
    std::vector<MovedKey> keys;
    for (Range const& range : ranges_) {
      if (range.key != kNoKey) keys.push_back({range.key, range.first});
    }
    // Old keys move together and before new ones are put in, so that no new entry lands on a key
    // that has yet to move away.
    MoveKeys(root, std::move(keys));
    NumberTree tree(root);
    for (Range& range : ranges_) {
      // A new starting number must not reach other ranges: one without a key may share its label
      // with the range it was split from, and an indirect label may be used elsewhere. Such a
      // label is copied first.
      bool const isOthers = range.isRenumbered && (range.key == kNoKey || IsIndirect(range.label));
      if (isOthers) range.label = Copy(range.label, document_.Store().Handle(), Indirect::No);
      if (range.isRenumbered) {
        PutEntry(range.label, Names::St, range.start == 1 ? QorObj() : NewInteger({}, range.start));
      }
      if (range.key == kNoKey || isOthers) {
        tree.Put(NewInteger({}, range.first), range.label);
        // From here on the range means the label that the tree has, so newLabels_ need not hold it
        // any longer.
        range.label = tree.Find(range.first);
      }
      range.key = range.first;
      range.isRenumbered = false;
    }
    newLabels_.clear();
    if (isKnown) Accept(root);
  }
  // Unwritten changes count once for each document in LateObjects::documents, so they are taken
  // off here too.
  ~PageLabels() override { LateObjects::documents -= isChanged_; }

  // Whether the container may lead to the tree, or be of it.
  static bool MayShow(QorObj container) {
    // A quick look that may say yes too often but must not miss a part of the tree. Arrays always
    // count, since their content does not tell whose they are.
    Atom const keys[] = {Names::PageLabels, Names::Nums, Names::Kids};
    return IsArray(container) ||
           std::any_of(std::begin(keys), std::end(keys), [&](Atom key) { return HasEntry(container, key); });
  }

  // The prefix in UTF-8, for as long as the document is open.
  std::string const& PrefixOf(QorObj label) { return prefixes_[label.value] = Utf16ToUtf8(GetText(label, Names::P)); }

 private:
  // Looked up anew each time, since callers can replace the entry in the catalog.
  QorObj Tree() { return GetEntry(document_.Store().Catalog(), Names::PageLabels); }

  static uint64_t VersionOf(QorObj tree) { return IsDictionary(tree) ? NumberTree(tree).Version() : 0; }

  bool IsKnown(QorObj tree, int32_t pageCount) {
    // A label that is an object of its own can change while the tree stays the same; only the
    // watch notices that.
    return tree == tree_ && VersionOf(tree) == version_ && pageCount == pageCount_ && !watch_.HasChanged();
  }

  void Accept(QorObj tree) {
    tree_ = tree;
    version_ = VersionOf(tree);
    watch_.Accept();
  }

  Ranges const& Read(int32_t pageCount) {
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    if (IsKnown(Tree(), pageCount)) return ranges_;
    // Changes not yet written would be lost when the ranges are cleared, so they go into the tree
    // that is read next.
    Write();
    watch_ = ObjectWatch(document_.Store());
    ranges_.clear();
    newLabels_.clear();
    pagesByText_.clear();
    pageCount_ = pageCount;
    QorObj const tree = Tree();
    if (IsDictionary(tree)) {
      for (auto const& [key, label] : NumberTree(tree).Entries()) Add(GetInteger(key), label);
    }
    Number();
    Accept(tree);
    return ranges_;
  }

  void Add(int32_t first, QorObj label) {
    // Entries for pages that do not exist, or without a dictionary, are passed over and leave the
    // range before them longer.
    if (first < 0 || first >= pageCount_ || !IsDictionary(label)) return;
    // If the tree begins later, the pages before it count from 1, as a range without a key. It
    // gets into the tree with the next Write that has changes.
    if (first && ranges_.empty()) {
      newLabels_.push_back(NewLabel(Names::D, {}, 1));
      ranges_.push_back({0, kNoKey, 1, Numbering::Begins, false, newLabels_.back()});
    }
    if (IsIndirect(label)) watch_.Add(label);
    Numbering const numbering = StyleOf(label) == Names::None ? Numbering::None : Numbering::Begins;
    ranges_.push_back({first, first, StartOf(label), numbering, false, label});
  }

  // The first range from that page on.
  Ranges::iterator From(int32_t page) {
    return std::lower_bound(ranges_.begin(), ranges_.end(), page,
                            [](Range const& range, int32_t first) { return range.first < first; });
  }

  void Change() {
    // Copies the ranges for undoing, so it has to be called before they or pageCount_ change.
    document_.Store().WhenUndone([this, ranges = ranges_, pageCount = pageCount_]() mutable {
      ranges_.swap(ranges);
      pageCount_ = pageCount;
      pagesByText_.clear();
    });
    if (!std::exchange(isChanged_, true)) LateObjects::documents++;
    if (!pagesByText_.empty()) pagesByText_.clear();
  }

  // Gives those that go on their numbers, and finds out which do.
  void Number() {
    Range const* last = nullptr;
    int64_t next = 0;
    for (size_t i = 0; i < ranges_.size(); i++) {
      Range& range = ranges_[i];
      if (!HasNumbers(range)) continue;
      // Names are skipped but their pages are not counted: `next` is the number behind the last
      // numbered range, wherever that ended.
      if (range.numbering == Numbering::GoesOn && range.start != next) {
        range.start = static_cast<int32_t>(std::min<int64_t>(next, INT32_MAX));
        range.isRenumbered = true;
      } else if (last && range.numbering == Numbering::Begins && range.start == next &&
                 StyleOf(range.label) == StyleOf(last->label) &&
                 GetText(range.label, Names::P) == GetText(last->label, Names::P)) {
        // Documents do not say that a range goes on; it is concluded from style, prefix and
        // number. Numbers 1 to 4, a name, then a range from 5 in the same style are one count, so
        // a page added at the front makes the latter begin with 6.
        range.numbering = Numbering::GoesOn;
      }
      last = &range;
      next = int64_t{range.start} + FirstPageOf(ranges_.begin() + i + 1) - range.first;
    }
  }

  Document& document_;
  Ranges ranges_;
  // No document has this count, so the first Read always reads.
  int32_t pageCount_ = -1;
  bool isChanged_ = false;             // since the tree was written
  std::vector<HeldObject> newLabels_;  // that the tree does not have yet
  std::unordered_map<std::string, int32_t> pagesByText_;
  // Callers get pointers into these texts. Entries of an unordered_map stay in place when others
  // are added, but asking for the same label again assigns its text anew.
  std::unordered_map<uint64_t, std::string> prefixes_;

  // Of what the ranges were read from.
  QorObj tree_;
  uint64_t version_ = 0;
  ObjectWatch watch_;  // of labels that are objects of their own
};

PageLabels& LabelsOf(CoreDoc doc) { return Document::Of(doc).Part<PageLabels>(); }

std::string_view Bytes(char const* text, int32_t length) {
  // Null is allowed for an empty text only.
  if (length < 0 || (!text && length)) Fail(EngineError::BadArgument);
  return {text, static_cast<size_t>(length)};
}

void BringUpToDate(QorObj container) {
  // Tested first, since finding the document is only worth it for containers that can show labels.
  if (!PageLabels::MayShow(container)) return;
  if (Document* const document = Document::Find(container)) document->Part<PageLabels>().Write();
}

}  // namespace

QorObj NameOfPage(Document& document, int32_t page) { return document.Part<PageLabels>().NameOf(page); }

void LabelsFollowInsertion(Document& document, int32_t index, int32_t count, int32_t countBefore, QorObj name) {
  document.Part<PageLabels>().PagesCome(index, count, countBefore, name);
}

void LabelsFollowDeletion(Document& document, int32_t index, int32_t count, int32_t countBefore) {
  document.Part<PageLabels>().PagesGo(index, count, countBefore);
}

void FillPageLabelSlots() {
  LateObjects::update = &BringUpToDate;
  Fill(RARuziv::GetPageLabel, [](CoreDoc doc, int32_t page, int32_t* first, int32_t* last) {
    if (!first || !last) Fail(EngineError::BadArgument);
    *first = *last = -1;
    PageLabels& labels = LabelsOf(doc);
    // Starting numbers worked out since the last Write are not in the label yet.
    labels.Write();  // callers see the label itself
    auto const range = labels.Find(page), end = labels.Read().end();
    if (range == end) return CorePageLabel();
    *first = labels.FirstPageOf(range);
    *last = labels.FirstPageOf(std::next(range)) - 1;
    return CorePageLabel{range->label};
  });
  Fill(RARuziv::GetPageLabelText, [](CoreDoc doc, int32_t page, char* buffer, int32_t size) {
    if (!buffer || size < 0) Fail(EngineError::BadArgument);
    // Without pages this becomes -1, for which TextOf gives an empty text.
    if (page == PagePosition::Last) page = Document::Of(doc).Part<Pages>().Count() - 1;
    std::string const text = LabelsOf(doc).TextOf(page, static_cast<size_t>(size));
    size_t const length = CutUtf8(text, static_cast<size_t>(size)).copy(buffer, text.size());
    buffer[length] = 0;
    return static_cast<int32_t>(length);
  });
  Fill(RARuziv::FindPageLabel,
       [](CoreDoc doc, char const* label, int32_t length) { return LabelsOf(doc).FindText(Bytes(label, length)); });

  Fill(RARuziv::CreatePageLabel, [](CoreDoc doc, Atom style, char const* prefix, int32_t length, int32_t start) {
    bool const isKnown =
        style == Names::None || std::find(std::begin(kStyles), std::end(kStyles), style) != std::end(kStyles);
    // Unlike in StyleOf, an unknown style is an error here. Zero is allowed as a start, though
    // only decimal labels show it.
    if (!isKnown || start < 0) Fail(EngineError::BadArgument);
    return CorePageLabel{LabelsOf(doc).NewLabel(style, Utf8ToUtf16(Bytes(prefix, length)), start)};
  });
  Fill(RARuziv::SetPageLabel,
       [](CoreDoc doc, int32_t page, CorePageLabel label) { LabelsOf(doc).Put(page, DictionaryOf(label)); });
  Fill(RARuziv::RemovePageLabel, [](CoreDoc doc, int32_t page) { LabelsOf(doc).Remove(page); });

  Fill(RARuziv::GetLabelStyle, [](CorePageLabel label) { return StyleOf(DictionaryOf(label)); });
  Fill(RARuziv::GetLabelStart, [](CorePageLabel label) { return StartOf(DictionaryOf(label)); });
  Fill(RARuziv::GetLabelPrefix, [](CorePageLabel label, int32_t* length) {
    std::string const& prefix = Document::Of(DictionaryOf(label)).Part<PageLabels>().PrefixOf(label);
    if (length) *length = static_cast<int32_t>(prefix.size());
    return prefix.c_str();
  });
}
