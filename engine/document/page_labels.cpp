#include "engine/document/page_labels.h"

#include <algorithm>
#include <map>
#include <optional>
#include <unordered_map>
#include <utility>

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

Atom StyleOf(QorObj label) {
  Atom const style = GetName(GetEntry(label, Names::S));
  return std::find(std::begin(kStyles), std::end(kStyles), style) == std::end(kStyles) ? Names::None : style;
}

int32_t StartOf(QorObj label) {
  QorObj const start = GetEntry(label, Names::St);
  return TypeOf(start) == ObjectType::Integer ? GetInteger(start) : 1;
}

// Text can grow with the number: it ends soon after `limit` bytes.
std::string FormatNumber(Atom style, int64_t number, size_t limit) {
  if (style == Names::None) return {};
  if (style == Names::D) return std::to_string(number);
  if (number <= 0) return {};
  std::string text;
  char const first = style == kStyles[4] ? 'a' : 'A';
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
  for (auto const& [value, digits] : kRoman) {
    for (; number >= value && text.size() <= limit; number -= value) text += digits;
  }
  if (style == kStyles[2]) {
    for (char& digit : text) digit = static_cast<char>(digit + ('a' - 'A'));
  }
  return text;
}

// What a label says of its own page and those up to the next label.
struct Range {
  QorObj label;
  Atom style;
  int32_t start;
  std::string prefix;  // UTF-8

  std::string TextOf(int32_t page, size_t limit) const {  // counted from its first one
    return prefix + FormatNumber(style, int64_t{start} + page, limit);
  }
};

// Pages that come and go move the labels behind them. The tree gets the new numbers of them all when somebody looks at
// it or saves it: they would take longer than the pages.
class PageLabels : public DocumentPart {
 public:
  using Ranges = std::map<int32_t, Range>;  // by their first pages, as the tree has them

  explicit PageLabels(Document& document) : document_(document), watch_(document.Store()) {}

  // From the first page to the last; none when the document has no labels.
  Ranges const& Read() {
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    QorObj const tree = Tree();
    int32_t const pageCount = document_.Part<Pages>().Count();
    if (IsKnown(tree, pageCount)) return ranges_;
    watch_ = ObjectWatch(document_.Store());
    ranges_.clear();
    pageCount_ = pageCount;
    if (IsDictionary(tree)) {
      for (auto const& [key, label] : NumberTree(tree).Entries()) Add(GetInteger(key), label);
    }
    Accept();
    return ranges_;
  }

  // The range that holds a page, or the end.
  Ranges::const_iterator Find(int32_t page) {
    Ranges const& ranges = Read();
    bool const isThere = page >= 0 && page < pageCount_ && !ranges.empty();
    return isThere ? std::prev(ranges.upper_bound(moved_ ? moved_->LastUpTo(page) : page)) : ranges.end();
  }

  // Its first page now; that behind the last one for the end.
  int32_t FirstPageOf(Ranges::const_iterator range) const {
    return range == ranges_.end() ? pageCount_ : std::min(Now(range->first), pageCount_);
  }

  std::string TextOf(int32_t page, size_t limit) {
    auto const range = Find(page);
    if (range != ranges_.end()) return range->second.TextOf(page - FirstPageOf(range), limit);
    return page < 0 || page >= pageCount_ ? std::string() : std::to_string(int64_t{page} + 1);
  }

  // The first page with that text, or -1.
  int32_t FindText(std::string_view text) {
    constexpr size_t kLongest = 255;  // in the table, since labels may be very long
    Read();
    if (text.size() > kLongest) {
      for (int32_t page = 0; page < pageCount_; page++) {
        if (TextOf(page, text.size()) == text) return page;
      }
      return -1;
    }
    if (pagesByText_.empty()) {
      for (int32_t page = 0; page < pageCount_; page++) {
        std::string own = TextOf(page, kLongest);
        if (own.size() <= kLongest) pagesByText_.emplace(std::move(own), page);
      }
    }
    auto const found = pagesByText_.find(std::string(text));
    return found == pagesByText_.end() ? -1 : found->second;
  }

  void Put(int32_t page, QorObj label) {
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    document_.Part<Pages>().At(page);  // raises when there is none
    Write();
    Read();
    if (!IsDictionary(Tree())) PutEntry(document_.Store().Catalog(), Names::PageLabels, NewNumberTree(document_));
    NumberTree tree(Tree());
    auto const put = [&](int32_t first, QorObj value) {
      tree.Put(NewInteger({}, first), value);
      Add(first, tree.Find(first));
    };
    put(page, label);
    // A tree without the first page would be faulty.
    if (IsNull(tree.Find(0))) put(0, NewLabel(Names::D, {}, 1));
    Accept();
  }

  void Remove(int32_t page) {
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    Write();
    Read();
    QorObj const tree = Tree();
    if (!IsDictionary(tree)) return;
    NumberTree(tree).Remove(page);
    if (!CountItems(GetEntry(tree, Names::Kids)) && !CountItems(GetEntry(tree, Names::Nums))) {
      RemoveEntry(document_.Store().Catalog(), Names::PageLabels);
    }
    ranges_.erase(page);
    Accept();
  }

  QorObj NewLabel(Atom style, std::u16string_view prefix, int32_t start) {
    QorObj const label = NewDictionary(document_.Store().Handle());
    if (style != Names::None) PutEntry(label, Names::S, NewName({}, style));
    if (!prefix.empty()) PutText(label, Names::P, prefix);
    if (start != 1) PutEntry(label, Names::St, NewInteger({}, start));
    return label;
  }

  // Pages come, or go when `count` is negative.
  void Move(int32_t index, int32_t count, int32_t countBefore) {
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    if (moved_ && moved_->IsFull()) Write();
    QorObj const tree = Tree();
    if (!IsDictionary(tree)) return;
    if (!moved_) {
      NumberTree(tree).PutInOrder();
      moved_.emplace();
      LateObjects::documents++;
    }
    if (!IsKnown(tree, countBefore)) tree_ = {};
    if (count > 0) moved_->Insert(index ? index : 1, count);  // the first page always has a label
    if (count < 0) moved_->Remove(index, -count);
    pageCount_ = countBefore + count;
    if (!pagesByText_.empty()) pagesByText_.clear();
  }

  bool HasPendingChanges() override { return moved_.has_value(); }
  void Settle(Purpose, SaveFlags) override { Write(); }
  void Write() {
    if (!moved_) return;
    MovedNumbers const moved = *std::exchange(moved_, std::nullopt);
    LateObjects::documents--;
    tree_ = {};
    if (QorObj const tree = Tree(); IsDictionary(tree)) MoveKeys(tree, moved, pageCount_);
  }
  ~PageLabels() override { LateObjects::documents -= moved_.has_value(); }

  // Whether the container may lead to the tree, or be of it.
  static bool MayShow(QorObj container) {
    Atom const keys[] = {Names::PageLabels, Names::Nums, Names::Kids};
    return IsArray(container) ||
           std::any_of(std::begin(keys), std::end(keys), [&](Atom key) { return HasEntry(container, key); });
  }

  // The prefix in UTF-8, for as long as the document is open.
  std::string const& PrefixOf(QorObj label) { return prefixes_[label.value] = Utf16ToUtf8(GetText(label, Names::P)); }

 private:
  QorObj Tree() { return GetEntry(document_.Store().Catalog(), Names::PageLabels); }

  static uint64_t VersionOf(QorObj tree) { return IsDictionary(tree) ? NumberTree(tree).Version() : 0; }

  bool IsKnown(QorObj tree, int32_t pageCount) {
    return tree == tree_ && VersionOf(tree) == version_ && pageCount == pageCount_ && !watch_.HasChanged();
  }

  int32_t Now(int32_t then) const { return moved_ ? moved_->Now(then) : then; }

  void Add(int32_t first, QorObj label) {
    if (first < 0 || Now(first) >= pageCount_ || !IsDictionary(label)) return;
    if (IsIndirect(label)) watch_.Add(label);
    ranges_[first] = {label, StyleOf(label), StartOf(label), Utf16ToUtf8(GetText(label, Names::P))};
  }

  // The ranges are those of the tree.
  void Accept() {
    // There may be labels, but none for the first pages.
    if (!ranges_.empty() && ranges_.begin()->second.label == plain_) ranges_.erase(ranges_.begin());
    if (!ranges_.empty() && ranges_.begin()->first) {
      if (!IsDictionary(plain_)) plain_ = NewLabel(Names::D, {}, 1);
      Add(0, plain_);
    }
    pagesByText_.clear();
    tree_ = Tree();
    version_ = VersionOf(tree_);
    watch_.Accept();
  }

  Document& document_;
  Ranges ranges_;
  std::optional<MovedNumbers> moved_;  // since the tree was written
  std::unordered_map<std::string, int32_t> pagesByText_;
  HeldObject plain_;
  std::unordered_map<uint64_t, std::string> prefixes_;

  // Of what the ranges were read from.
  QorObj tree_;
  uint64_t version_ = 0;
  int32_t pageCount_ = -1;
  ObjectWatch watch_;  // of labels that are objects of their own
};

PageLabels& LabelsOf(CoreDoc doc) { return Document::Of(doc).Part<PageLabels>(); }

std::string_view Bytes(char const* text, int32_t length) {
  if (length < 0 || (!text && length)) Fail(EngineError::BadArgument);
  return {text, static_cast<size_t>(length)};
}

void BringUpToDate(QorObj container) {
  if (!PageLabels::MayShow(container)) return;
  if (Document* const document = Document::Find(container)) document->Part<PageLabels>().Write();
}

}  // namespace

void LabelsFollowInsertion(Document& document, int32_t index, int32_t count, int32_t countBefore) {
  document.Part<PageLabels>().Move(index, count, countBefore);
}

void LabelsFollowDeletion(Document& document, int32_t index, int32_t count, int32_t countBefore) {
  document.Part<PageLabels>().Move(index, -count, countBefore);
}

void FillPageLabelSlots() {
  LateObjects::update = &BringUpToDate;
  Fill(RARuziv::GetPageLabel, [](CoreDoc doc, int32_t page, int32_t* first, int32_t* last) {
    if (!first || !last) Fail(EngineError::BadArgument);
    *first = *last = -1;
    PageLabels& labels = LabelsOf(doc);
    auto const range = labels.Find(page), end = labels.Read().end();
    if (range == end) return CorePageLabel();
    *first = labels.FirstPageOf(range);
    *last = labels.FirstPageOf(std::next(range)) - 1;
    return CorePageLabel{range->second.label};
  });
  Fill(RARuziv::GetPageLabelText, [](CoreDoc doc, int32_t page, char* buffer, int32_t size) {
    if (!buffer || size < 0) Fail(EngineError::BadArgument);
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
