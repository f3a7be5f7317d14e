#include "engine/words/logical_order.h"

#include <utf8proc.h>

#include <algorithm>

#include "engine/api/utf.h"

namespace {

class Row {
 public:
  Row(std::vector<uint32_t>& glyphs, PageGlyphs& page) : glyphs_(glyphs), page_(page) {}
  void Order();

 private:
  // What a sign is decides which way it is read. `Line`: as most of the line.
  enum Kind : uint8_t { Left, Right, Number, Neutral, Line };

  Glyph& At(size_t i) { return page_.glyphs[glyphs_[i]]; }
  bool IsBlank(size_t i) { return glyphs_[i] == kGap || At(i).kind == CharacterKind::Blank; }
  char32_t CharacterOf(size_t i) { return IsBlank(i) ? ' ' : CharacterAt(At(i).Text(), 0); }

  Kind KindOf(size_t i);
  bool BeginsAtRight();
  void PairBrackets();
  void FindLevels();
  void Turn();
  int LevelOf(Kind kind) const { return kind == Right ? 1 : kind == Line ? isRight_ : isRight_ ? 2 : 0; }

  std::vector<uint32_t>& glyphs_;
  PageGlyphs& page_;
  std::vector<Kind> kinds_;
  std::vector<int> levels_;  // odd ones run from right to left
  bool isRight_ = false;     // the line as a whole does
};

Row::Kind Row::KindOf(size_t i) {
  if (IsBlank(i)) return Neutral;
  if (At(i).kind == CharacterKind::RightToLeft) return Right;
  if (At(i).kind == CharacterKind::Combining) return i ? kinds_[i - 1] : Neutral;
  utf8proc_category_t const category = utf8proc_category(static_cast<utf8proc_int32_t>(CharacterOf(i)));
  if (category == UTF8PROC_CATEGORY_ND) return Number;
  return category >= UTF8PROC_CATEGORY_LU && category <= UTF8PROC_CATEGORY_LO ? Left : Neutral;
}

// A sign such as a colon follows what it belongs to. Where the direction changes behind it, its side tells from where
// the line is read: "Arabic: " before Arabic text is a label, " :" behind it stands between that and the rest.
// Otherwise most letters decide.
bool Row::BeginsAtRight() {
  constexpr std::u16string_view kSigns = u".:;,!?\u060C\u061B\u061F";
  auto const last = std::find_if(kinds_.rbegin(), kinds_.rend(), [](Kind kind) { return kind != Neutral; });
  Kind before = Neutral;  // the last one that has a direction
  bool endsLabel = false;
  for (size_t i = 0; i < kinds_.size(); i++) {
    if (kinds_[i] != Neutral) {
      if (endsLabel && kinds_[i] == Right) return false;
      if (before == Neutral && kinds_[i] == Right) break;
      before = kinds_[i];
      endsLabel = false;
    } else if (before != Neutral && i + 1 < kinds_.size() && kSigns.find(CharacterOf(i)) != kSigns.npos) {
      bool const isBehind = !IsBlank(i - 1) && IsBlank(i + 1);
      endsLabel = endsLabel || (isBehind && kinds_[i - 1] != Right);
      if (IsBlank(i - 1) && kinds_[i + 1] == Right && before != Right && *last == Right) return true;
    }
  }
  return std::count(kinds_.begin(), kinds_.end(), Right) >= std::count(kinds_.begin(), kinds_.end(), Left);
}

// Both brackets of a pair are read in one direction: that of the line, unless all within and before runs the other way.
void Row::PairBrackets() {
  constexpr std::u16string_view kBrackets = u"()[]{}\u00AB\u00BB";
  Kind const own = isRight_ ? Right : Left, other = isRight_ ? Left : Right;
  struct Bracket {
    size_t place, sign;
    Kind before;       // the last one with a direction
    int owns, others;  // how many of each direction were before
  };
  std::vector<Bracket> open;
  Bracket now{0, 0, Neutral, 0, 0};
  for (size_t i = 0; i < glyphs_.size(); i++) {
    now.place = isRight_ ? glyphs_.size() - 1 - i : i;
    Kind const kind = kinds_[now.place];
    if (kind != Neutral) now.before = kind;
    now.owns += kind == own;
    now.others += kind == other;
    now.sign = kind != Neutral || IsBlank(now.place) ? kBrackets.npos : kBrackets.find(At(now.place).Text());
    if (now.sign == kBrackets.npos) continue;
    // Writers that turn text around may have closing ones first.
    if (open.empty() || open.back().sign != (now.sign ^ 1)) {
      open.push_back(now);
      continue;
    }
    Bracket const begin = open.back();
    open.pop_back();
    bool const hasOwn = now.owns > begin.owns, hasOther = now.others > begin.others;
    if (!hasOwn && !hasOther) continue;
    kinds_[begin.place] = kinds_[now.place] = !hasOwn && begin.before == other ? other : Line;
    bool const isAsSeen = (begin.place < now.place ? begin : now).sign % 2 == 0;
    if (isAsSeen && LevelOf(kinds_[now.place]) == 1) std::swap(At(begin.place).text, At(now.place).text);
  }
}

// The signs between two digits or letters go with them, and those between others with the line.
void Row::FindLevels() {
  size_t const count = glyphs_.size();
  levels_.resize(count);
  for (size_t i = 0, end; i < count; i = end) {
    end = i + 1;
    if (kinds_[i] != Neutral) {
      levels_[i] = LevelOf(kinds_[i]);
      // A number between letters from right to left is read among them.
      if (kinds_[i] == Number && !isRight_) levels_[i] = i && levels_[i - 1] ? 2 : 0;
      continue;
    }
    while (end < count && kinds_[end] == Neutral) end++;
    int const before = i ? levels_[i - 1] : isRight_, after = end < count ? LevelOf(kinds_[end]) : isRight_;
    bool const isWithinNumber =
        end - i == 1 && !IsBlank(i) && i && end < count && kinds_[i - 1] == Number && kinds_[end] == Number;
    std::fill(levels_.begin() + i, levels_.begin() + end, isWithinNumber || before == after ? before : isRight_);
  }
}

void Row::Turn() {
  for (int const level : {2, 1}) {
    for (size_t i = 0, end; i < glyphs_.size(); i = end + 1) {
      end = i;
      while (end < glyphs_.size() && levels_[end] >= level) end++;
      std::reverse(glyphs_.begin() + i, glyphs_.begin() + end);
      std::reverse(levels_.begin() + i, levels_.begin() + end);
    }
  }
  // Marks follow their letters again.
  for (size_t i = 0, end; i < glyphs_.size(); i = end + 1) {
    end = i;
    while (end < glyphs_.size() && levels_[end] == 1 && !IsBlank(end) && At(end).kind == CharacterKind::Combining)
      end++;
    if (end < glyphs_.size() && !IsBlank(end)) std::reverse(glyphs_.begin() + i, glyphs_.begin() + end + 1);
  }
}

void Row::Order() {
  kinds_.reserve(glyphs_.size());
  for (size_t i = 0; i < glyphs_.size(); i++) kinds_.push_back(KindOf(i));
  if (std::find(kinds_.begin(), kinds_.end(), Right) == kinds_.end()) return;
  isRight_ = BeginsAtRight();
  PairBrackets();
  FindLevels();
  Turn();
}

}  // namespace

void PutInLogicalOrder(std::vector<uint32_t>& row, PageGlyphs& page) { Row(row, page).Order(); }
