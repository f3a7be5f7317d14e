#include "engine/document/page_labels.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

#include "engine/api/raruziv_navigation.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/document/containers.h"
#include "engine/document/handles.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"

namespace {

// How a label without style is named to callers.
Atom const kNoStyle = MakeAtom("None");
Atom const kStyles[] = {MakeAtom("D"), MakeAtom("R"), MakeAtom("r"), MakeAtom("A"), MakeAtom("a")};

Atom StyleOf(QorObj label) {
  Atom const style = GetName(GetEntry(label, Names::S));
  return std::find(std::begin(kStyles), std::end(kStyles), style) == std::end(kStyles) ? kNoStyle : style;
}

int32_t StartOf(QorObj label) {
  QorObj const start = GetEntry(label, Names::St);
  return TypeOf(start) == ObjectType::Integer ? GetInteger(start) : 1;
}

// Text can grow with the number: it ends soon after `limit` bytes.
std::string FormatNumber(Atom style, int64_t number, size_t limit) {
  if (style == kNoStyle) return {};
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

// Pages from one label to the next.
struct Range {
  int32_t first;
  QorObj label;
  Atom style;
  int32_t start;
  std::string prefix;  // UTF-8

  std::string TextOf(int32_t page, size_t limit) const {
    return prefix + FormatNumber(style, int64_t{start} + page - first, limit);
  }
};

class PageLabels : public DocumentPart {
 public:
  explicit PageLabels(Document& document) : document_(document) {}

  // From the first page to the last; none when the document has no labels.
  std::vector<Range> const& Ranges() {
    ObjectStore& store = document_.Store();
    if (changeCount_ == store.ChangeCount()) return ranges_;
    ranges_.clear();
    int32_t const pageCount = document_.Part<Pages>().Count();
    if (QorObj const tree = Tree(); IsDictionary(tree)) {
      NumberTree(tree).Enumerate([&](QorObj key, QorObj label) {
        int32_t const first = GetInteger(key);
        if (first >= 0 && first < pageCount && IsDictionary(label)) Add(first, label);
        return true;
      });
    }
    CoverFirstPage();
    changeCount_ = store.ChangeCount();
    return ranges_;
  }

  // The range that holds a page, or the end.
  std::vector<Range>::const_iterator Find(int32_t page) {
    std::vector<Range> const& ranges = Ranges();
    if (page < 0 || page >= document_.Part<Pages>().Count() || ranges.empty()) return ranges.end();
    auto const isBefore = [](int32_t wanted, Range const& range) { return wanted < range.first; };
    return std::upper_bound(ranges.begin(), ranges.end(), page, isBefore) - 1;
  }

  std::string TextOf(int32_t page, size_t limit) {
    auto const range = Find(page);
    if (range != Ranges().end()) return range->TextOf(page, limit);
    return page < 0 || page >= document_.Part<Pages>().Count() ? std::string() : std::to_string(int64_t{page} + 1);
  }

  void Put(int32_t page, QorObj label) {
    document_.Part<Pages>().At(page);  // raises when there is none
    ObjectStore& store = document_.Store();
    if (!IsDictionary(Tree())) PutEntry(store.Catalog(), Names::PageLabels, NewNumberTree(document_));
    NumberTree tree(Tree());
    tree.Put(NewInteger({}, page), label);
    // A tree without the first page would be faulty.
    if (page && IsNull(tree.Find(0))) tree.Put(NewInteger({}, 0), NewLabel(Names::D, {}, 1));
  }

  void Remove(int32_t page) {
    QorObj const tree = Tree();
    if (!IsDictionary(tree)) return;
    auto const range = Find(page);
    NumberTree(tree).Remove(page);
    if (!CountItems(GetEntry(tree, Names::Kids)) && !CountItems(GetEntry(tree, Names::Nums))) {
      RemoveEntry(document_.Store().Catalog(), Names::PageLabels);
    }
    // Callers remove one label after the other, and ask for the next range in between.
    if (range != ranges_.end() && range->first == page) ranges_.erase(range);
    if (!ranges_.empty() && ranges_[0].label == plain_) ranges_.erase(ranges_.begin());
    CoverFirstPage();
    changeCount_ = document_.Store().ChangeCount();
  }

  QorObj NewLabel(Atom style, std::u16string_view prefix, int32_t start) {
    QorObj const label = NewDictionary(document_.Store().Handle());
    if (style != kNoStyle) PutEntry(label, Names::S, NewName({}, style));
    if (!prefix.empty()) PutText(label, Names::P, prefix);
    if (start != 1) PutEntry(label, Names::St, NewInteger({}, start));
    return label;
  }

  // The prefix in UTF-8, for as long as the document is open.
  std::string const& PrefixOf(QorObj label) { return prefixes_[label.value] = Utf16ToUtf8(GetText(label, Names::P)); }

 private:
  QorObj Tree() { return GetEntry(document_.Store().Catalog(), Names::PageLabels); }

  // When there are labels, but the file does not say how the first pages are numbered.
  void CoverFirstPage() {
    if (ranges_.empty() || !ranges_[0].first) return;
    if (!IsDictionary(plain_)) plain_ = NewLabel(Names::D, {}, 1);
    Add(0, plain_);
    std::rotate(ranges_.begin(), ranges_.end() - 1, ranges_.end());
  }

  void Add(int32_t first, QorObj label) {
    ranges_.push_back({first, label, StyleOf(label), StartOf(label), Utf16ToUtf8(GetText(label, Names::P))});
  }

  Document& document_;
  uint64_t changeCount_ = ~uint64_t{0};  // of the objects when the ranges were read
  std::vector<Range> ranges_;
  QorObj plain_;
  std::unordered_map<uint64_t, std::string> prefixes_;
};

PageLabels& LabelsOf(CoreDoc doc) { return Document::Of(doc).Part<PageLabels>(); }

std::string_view Bytes(char const* text, int32_t length) {
  if (length < 0 || (!text && length)) Fail(EngineError::BadArgument);
  return {text, static_cast<size_t>(length)};
}

// Faulty labels stay as they are.
template <class Action>
void ChangeLabels(Document& document, Action action) {
  StatusOf([&] {
    QorObj const tree = GetEntry(document.Store().Catalog(), Names::PageLabels);
    if (IsDictionary(tree)) action(tree);
  });
}

}  // namespace

void LabelsFollowInsertion(Document& document, int32_t index, int32_t count) {
  // The first page always has a label.
  ChangeLabels(document, [=](QorObj tree) { ShiftKeys(tree, index ? index : 1, count); });
}

void LabelsFollowDeletion(Document& document, int32_t index, int32_t count, int32_t countBefore) {
  ChangeLabels(document, [=](QorObj tree) {
    int32_t const end = index + count;
    NumberTree labels(tree);
    std::vector<int32_t> gone;
    QorObj last;
    labels.Enumerate([&](QorObj key, QorObj label) {
      int32_t const page = GetInteger(key);
      if (page >= index && page < end) {
        gone.push_back(page);
        last = label;
      }
      return page < end;
    });
    for (int32_t const page : gone) labels.Remove(page);
    // Pages that are left of its range keep the last one.
    if (last && end < countBefore && IsNull(labels.Find(end))) labels.Put(NewInteger({}, end), last);
    ShiftKeys(tree, end, -count);
  });
}

void FillPageLabelSlots() {
  Fill(RARuziv::GetPageLabel, [](CoreDoc doc, int32_t page, int32_t* first, int32_t* last) {
    if (!first || !last) Fail(EngineError::BadArgument);
    *first = *last = -1;
    PageLabels& labels = LabelsOf(doc);
    auto const range = labels.Find(page), end = labels.Ranges().end();
    if (range == end) return CorePageLabel();
    *first = range->first;
    *last = (range + 1 == end ? Document::Of(doc).Part<Pages>().Count() : range[1].first) - 1;
    return CorePageLabel{range->label};
  });
  Fill(RARuziv::GetPageLabelText, [](CoreDoc doc, int32_t page, char* buffer, int32_t size) {
    if (!buffer || size < 0) Fail(EngineError::BadArgument);
    std::string const text = LabelsOf(doc).TextOf(page, static_cast<size_t>(size));
    size_t const length = CutUtf8(text, static_cast<size_t>(size)).copy(buffer, text.size());
    buffer[length] = 0;
    return static_cast<int32_t>(length);
  });
  Fill(RARuziv::FindPageLabel, [](CoreDoc doc, char const* label, int32_t length) {
    std::string_view const wanted = Bytes(label, length);
    PageLabels& labels = LabelsOf(doc);
    int32_t const pageCount = Document::Of(doc).Part<Pages>().Count();
    for (int32_t page = 0; page < pageCount; page++) {
      if (labels.TextOf(page, wanted.size()) == wanted) return page;
    }
    return int32_t{-1};
  });

  Fill(RARuziv::CreatePageLabel, [](CoreDoc doc, Atom style, char const* prefix, int32_t length, int32_t start) {
    bool const isKnown =
        style == kNoStyle || std::find(std::begin(kStyles), std::end(kStyles), style) != std::end(kStyles);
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
