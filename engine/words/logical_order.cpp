#include "engine/words/logical_order.h"

#include <utf8proc.h>

#include <algorithm>

#include "engine/api/utf.h"
#include "engine/base/letters.h"

namespace {

constexpr std::u16string_view kBrackets = u"()[]{}\u00AB\u00BB";

constexpr bool IsArabicDigit(char32_t character) { return character >= 0x660 && character < 0x66A; }

// Those that were made to be drawn around numbers, such as that of a verse.
constexpr bool IsArabicSign(char32_t character) {
  return (character >= 0x600 && character < 0x606) || character == 0x6DD || character == 0x8E2;
}

class Row {
 public:
  Row(std::vector<uint32_t>& glyphs, PageGlyphs& page, LineSurroundings const& around)
      : glyphs_(glyphs), page_(page), around_(around) {}
  void Order();

 private:
  // What a sign is decides which way it is read. `Line`: as most of the line.
  enum Kind : uint8_t { Left, Right, Number, Neutral, Line };

  Glyph& At(size_t i) { return page_.glyphs[glyphs_[i]]; }
  bool IsBlank(size_t i) { return glyphs_[i] == kGap || At(i).kind == CharacterKind::Blank; }
  char32_t CharacterOf(size_t i) { return IsBlank(i) ? ' ' : CharacterAt(At(i).Text(), 0); }

  Kind KindOf(size_t i);
  bool IsSign(size_t i);
  bool IsArabic(size_t i);
  bool BeginsWithSign();
  void TurnLastSigns();
  bool IsEndOfParagraph();
  void FindArabicNumbers();
  void JoinSigns();
  bool BeginsAtRight();
  bool BeginsNumberAbroad(size_t i);
  void PairBrackets();
  void TurnSingleBrackets();
  void ShowNumberAbroad();
  void ShowBrackets();
  void TurnCells();
  void FindLevels();
  void Turn();
  int LevelOf(Kind kind) const { return kind == Right ? 1 : kind == Line ? isRight_ : isRight_ ? 2 : 0; }

  std::vector<uint32_t>& glyphs_;
  PageGlyphs& page_;
  LineSurroundings const around_;
  std::vector<Kind> kinds_;
  std::vector<bool> isArabicNumber_;
  std::vector<size_t> singleBrackets_;
  std::vector<int> levels_;  // odd ones run from right to left
  bool isRight_ = false;     // the line as a whole does
};

Row::Kind Row::KindOf(size_t i) {
  if (IsBlank(i)) return Neutral;
  if (At(i).kind == CharacterKind::RightToLeft) return Right;
  if (At(i).kind == CharacterKind::Combining) return i ? kinds_[i - 1] : Neutral;
  utf8proc_category_t const category = utf8proc_category(static_cast<utf8proc_int32_t>(CharacterOf(i)));
  bool const isAroundNumber = category == UTF8PROC_CATEGORY_CF && IsArabicSign(CharacterOf(i));
  if (category == UTF8PROC_CATEGORY_ND || isAroundNumber) return Number;
  return category >= UTF8PROC_CATEGORY_LU && category <= UTF8PROC_CATEGORY_LO ? Left : Neutral;
}

// Those that follow what they belong to.
bool Row::IsSign(size_t i) {
  constexpr std::u16string_view kSigns = u".:;,!?\u060C\u061B\u061F\u06D4";
  return kinds_[i] == Neutral && kSigns.find(CharacterOf(i)) != kSigns.npos;
}

bool Row::IsArabic(size_t i) {
  char32_t const character = CharacterOf(i);
  bool const isHebrew = character < 0x600 || (character >= 0xFB1D && character < 0xFB50);
  return kinds_[i] == Right && !isHebrew;
}

// No line does: then text from left to right ends there.
bool Row::BeginsWithSign() {
  size_t const end = kinds_.size() - 1;
  return end > 0 && IsSign(end) && !IsBlank(end - 1) && !IsSign(0);
}

// Puts them where text from right to left has them.
void Row::TurnLastSigns() {
  size_t begin = kinds_.size() - 1;
  while (begin > 1 && (IsSign(begin - 1) || kBrackets.find(CharacterOf(begin - 1)) != kBrackets.npos)) begin--;
  for (; begin < kinds_.size(); begin++) {
    std::rotate(glyphs_.begin(), glyphs_.begin() + begin, glyphs_.begin() + begin + 1);
    std::rotate(kinds_.begin(), kinds_.begin() + begin, kinds_.begin() + begin + 1);
  }
}

// Whether a Latin name with the signs behind it, such as ".(Engineer", ends text from right to left that begins on
// lines above.
bool Row::IsEndOfParagraph() {
  if (around_.weight <= 0 || kinds_.size() < 2 || IsBlank(1)) return false;
  return IsSign(0) || CharacterOf(0) == '(' || CharacterOf(0) == ')';
}

// Behind Arabic letters, programs show the parts of "021-887" from right to left, and "14%" as "%14". Behind Hebrew
// ones they don't.
void Row::FindArabicNumbers() {
  isArabicNumber_.assign(kinds_.size(), false);
  bool isBehindArabic = false;  // also on the line above
  for (size_t i = 0; i < kinds_.size() && around_.goesOn; i++) isBehindArabic = isBehindArabic || IsArabic(i);
  for (size_t i = kinds_.size(); i-- > 0;) {
    if (kinds_[i] <= Right) isBehindArabic = IsArabic(i);
    isArabicNumber_[i] = kinds_[i] == Number && isBehindArabic;
  }
  bool isBehindLatin = false;
  for (size_t i = 0; i < kinds_.size(); i++) {
    if (kinds_[i] <= Right) isBehindLatin = kinds_[i] == Left;
    if (kinds_[i] != Number) continue;
    isArabicNumber_[i] = (isArabicNumber_[i] && !isBehindLatin) || IsArabicDigit(CharacterOf(i));
  }
}

// Signs within numbers and at their ends belong to them, and those that begin names to these.
void Row::JoinSigns() {
  constexpr std::u16string_view kWithin = u",./:\u00A0\u060C\u066B\u066C", kWithinOthers = u"+-\u2212",
                                kBeside = u"#$%\u00A2\u00A3\u00A4\u00A5\u00B0\u066A\u2030\u20AC";
  constexpr std::u16string_view kBefore = u"@#/\\~";
  auto const isNumber = [&](size_t i) { return i < kinds_.size() && kinds_[i] == Number; };
  auto const isArabic = [&](size_t i) { return isNumber(i) && isArabicNumber_[i]; };
  for (size_t i = 0; i < kinds_.size(); i++) {
    if (kinds_[i] != Neutral || glyphs_[i] == kGap) continue;
    bool const beginsName =
        i + 1 < kinds_.size() && kinds_[i + 1] == Left && kBefore.find(CharacterOf(i)) != kBefore.npos;
    if (beginsName) kinds_[i] = Left;
    if (!isNumber(i - 1) && !isNumber(i + 1)) continue;
    char32_t const sign = CharacterOf(i);
    bool const isWithin = isNumber(i - 1) && isNumber(i + 1), isInArabic = isArabic(i - 1) || isArabic(i + 1);
    if (isWithin && kWithin.find(sign) != kWithin.npos) {
      kinds_[i] = Number;
    } else if (!isInArabic &&
               ((isWithin && kWithinOthers.find(sign) != kWithin.npos) || kBeside.find(sign) != kBeside.npos)) {
      kinds_[i] = Number;
    }
    isArabicNumber_[i] = kinds_[i] == Number && isInArabic;
  }
}

// A sign such as a colon follows what it belongs to. Where the direction changes behind it, its side tells from where
// the line is read: "Arabic: " before Arabic text is a label, " :" behind it stands between that and the rest.
// Otherwise most words decide.
bool Row::BeginsAtRight() {
  auto const last = std::find_if(kinds_.rbegin(), kinds_.rend(), [](Kind kind) { return kind != Neutral; });
  if (IsSign(0) && kinds_[1] == Right) return true;
  constexpr int kClear = 100;
  bool const hasLeft = std::find(kinds_.begin(), kinds_.end(), Left) != kinds_.end();
  if (hasLeft && BeginsWithSign() && around_.weight < kClear) return false;
  Kind before = Neutral;  // the last one that has a direction
  bool endsLabel = false;
  for (size_t i = 0; i < kinds_.size(); i++) {
    if (kinds_[i] != Neutral) {
      if (endsLabel && kinds_[i] == Right) return false;
      if (before == Neutral && kinds_[i] == Right) break;
      before = kinds_[i];
      endsLabel = false;
    } else if (before != Neutral && i + 1 < kinds_.size() && IsSign(i)) {
      bool const isBehind = !IsBlank(i - 1) && IsBlank(i + 1);
      endsLabel = endsLabel || (isBehind && kinds_[i - 1] != Right);
      if (IsBlank(i - 1) && kinds_[i + 1] == Right && before != Right && *last == Right) return true;
    }
  }
  constexpr int kLatinNames = 20;  // in lines such as those of a table
  return around_.weight + around_.isFromRight * kLatinNames >= 0;
}

// Whether it is the plus sign of a telephone number. Where that was written from right to left, the sign stands behind
// it, as in "18+".
bool Row::BeginsNumberAbroad(size_t i) {
  constexpr int kFewest = 7;
  if (kinds_[i] != Neutral || CharacterOf(i) != '+' || (i && !IsBlank(i - 1))) return false;
  int digits = 0;
  for (i++; digits < kFewest && i < kinds_.size() && (kinds_[i] == Number || (digits && kinds_[i] == Neutral)); i++) {
    digits += kinds_[i] == Number;
  }
  return digits == kFewest;
}

// In a cell of its own, its plus sign stands behind it, too.
void Row::ShowNumberAbroad() {
  constexpr int kFewest = 7;
  auto const digits = std::count(kinds_.begin(), kinds_.end(), Number);
  if (digits < kFewest || CharacterOf(kinds_.size() - 1) != '+') return;
  if (std::find(kinds_.begin(), kinds_.end(), Left) != kinds_.end()) return;
  std::rotate(glyphs_.begin(), glyphs_.end() - 1, glyphs_.end());
  std::rotate(kinds_.begin(), kinds_.end() - 1, kinds_.end());
}

// In a line of its own, such as a cell of a table, ")350(" was written from right to left. It is read as it is seen.
void Row::ShowBrackets() {
  auto const isSign = [&](size_t i, char16_t sign) { return At(i).length == 1 && *At(i).text == sign; };
  size_t open = glyphs_.size();  // the last bracket, while only an amount follows it
  for (size_t i = 0; i < glyphs_.size(); i++) {
    if (IsBlank(i)) continue;
    bool const isAlone = !i || IsBlank(i - 1), isEnd = i + 1 == glyphs_.size() || IsBlank(i + 1);
    if (isSign(i, u')') && isAlone && !isEnd) {
      open = i;
    } else if (isSign(i, u'(') && isEnd && open < i) {
      std::swap(At(open).text, At(i).text);
      open = glyphs_.size();
    } else if (kinds_[i] == Left || isAlone) {
      open = glyphs_.size();
    }
  }
}

// Dates and amounts in the cells of a table that is read from the right were drawn in that order.
void Row::TurnCells() {
  std::vector<uint32_t> turned;
  uint32_t drawn = 0;
  for (size_t end = glyphs_.size(), begin; end > 0; end = begin ? begin - 1 : 0) {
    begin = end;
    while (begin > 0 && glyphs_[begin - 1] != kGap) begin--;
    if (begin == end) continue;
    if (glyphs_[begin] < drawn) return;
    drawn = glyphs_[begin];
    if (!turned.empty()) turned.push_back(kGap);
    turned.insert(turned.end(), glyphs_.begin() + begin, glyphs_.begin() + end);
  }
  glyphs_ = std::move(turned);
}

// Both brackets of a pair are read as the line is; around text from left to right, as that before them.
void Row::PairBrackets() {
  struct Bracket {
    size_t place, sign;
    Kind before;        // the last one with a direction
    int lefts, rights;  // how many of them there were
  };
  std::vector<Bracket> open;
  Bracket now{0, 0, Neutral, 0, 0};
  for (; now.place < glyphs_.size(); now.place++) {
    Kind const kind = kinds_[now.place];
    if (kind != Neutral) now.before = kind;
    now.lefts += kind == Left || kind == Number;
    now.rights += kind == Right;
    bool const isSign = kind == Neutral && !IsBlank(now.place) && At(now.place).length == 1;
    now.sign = isSign ? kBrackets.find(*At(now.place).text) : kBrackets.npos;
    if (now.sign == kBrackets.npos) continue;
    // Writers that turn text around may have closing ones first.
    if (open.empty() || open.back().sign != (now.sign ^ 1)) {
      open.push_back(now);
      continue;
    }
    Bracket const begin = open.back();
    open.pop_back();
    bool const hasRight = now.rights > begin.rights;
    if (!hasRight && now.lefts == begin.lefts) continue;
    bool const isAsSeen = begin.sign % 2 == 0, isLeft = isAsSeen && !hasRight && begin.before == Left;
    kinds_[begin.place] = kinds_[now.place] = isLeft ? Left : Line;
    if (isAsSeen && LevelOf(kinds_[now.place]) == 1) std::swap(At(begin.place).text, At(now.place).text);
  }
  for (Bracket const& single : open) singleBrackets_.push_back(single.place);
}

// The other one of a pair may stand on the next line. Its side tells whether it opens or closes.
void Row::TurnSingleBrackets() {
  for (size_t const i : singleBrackets_) {
    if (levels_[i] != 1) continue;
    bool const isBehindBlank = i + 1 == glyphs_.size() || IsBlank(i + 1), isBeforeBlank = !i || IsBlank(i - 1);
    bool const closes = !isBehindBlank && (isBeforeBlank || IsSign(i - 1)), opens = isBehindBlank && !isBeforeBlank;
    size_t const sign = kBrackets.find(*At(i).text);
    if (opens || closes) At(i).text = &kBrackets[sign / 2 * 2 + closes];
  }
}

// What stands between two of one direction goes with them, and the rest with the line.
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
    int before = i ? levels_[i - 1] : isRight_;
    if (isRight_ && i && kinds_[i - 1] == Number) before = 1;  // what follows on the right was written before it
    int const after = end < count ? LevelOf(kinds_[end]) : isRight_;
    std::fill(levels_.begin() + i, levels_.begin() + end, before == after ? before : isRight_);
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
  bool hasRight = std::find(kinds_.begin(), kinds_.end(), Right) != kinds_.end();
  for (size_t i = 0; i < glyphs_.size() && !hasRight; i++) hasRight = IsArabicDigit(CharacterOf(i));
  if (!hasRight && !IsEndOfParagraph()) {
    if (around_.isFromRight) ShowNumberAbroad();
    ShowBrackets();
    if (std::find(kinds_.begin(), kinds_.end(), Left) == kinds_.end()) TurnCells();
    return;
  }
  FindArabicNumbers();
  JoinSigns();
  isRight_ = BeginsAtRight();
  if (isRight_ && BeginsWithSign()) TurnLastSigns();
  for (size_t i = 0; i < kinds_.size(); i++) {
    if (BeginsNumberAbroad(i)) kinds_[i] = Left;
  }
  Kind before = Neutral;
  for (Kind& kind : kinds_) {
    if (kind == Number && before == Left) kind = Left;  // which it follows
    if (kind != Neutral) before = kind;
  }
  PairBrackets();
  FindLevels();
  TurnSingleBrackets();
  Turn();
}

}  // namespace

bool RunsFromRight(PageGlyphs const& page) {
  if (!page.Has(CharacterKind::RightToLeft)) return false;
  size_t letters[2] = {};  // from left to right, and from right to left; invoices have more digits
  for (Glyph const& glyph : page.glyphs) {
    bool const isRight = glyph.kind == CharacterKind::RightToLeft;
    letters[isRight] += isRight || (glyph.length && IsLetter(glyph.text[0]));
  }
  return letters[1] > letters[0];
}

int WeighDirections(PageGlyphs const& page, uint32_t const* begin, uint32_t const* end) {
  constexpr int kWord = 5;      // some long ones, such as addresses, decide nothing
  constexpr int kAround = 40;   // of a line that begins and ends with words from right to left
  constexpr float kGap = 0.1F;  // ems, between words
  int weight = 0;
  Glyph const *firstWord = nullptr, *last = nullptr, *lastWord = nullptr;
  bool hasLeft = false;
  for (; begin < end; begin++) {
    Glyph const& glyph = page.At(*begin);
    bool const isRight = glyph.kind == CharacterKind::RightToLeft;
    if (!isRight && !(glyph.length && IsLetter(CharacterAt(glyph.Text(), 0)))) {
      last = nullptr;
      continue;
    }
    bool const goesOn = last && (last->kind == CharacterKind::RightToLeft) == isRight &&
                        glyph.start - last->end < kGap * page.LookOf(glyph).size;
    weight += (isRight ? 1 : -1) * (goesOn ? 1 : kWord);
    last = lastWord = &glyph;
    hasLeft = hasLeft || !isRight;
    if (!firstWord) firstWord = &glyph;
  }
  auto const isRight = [](Glyph const* word) { return word && word->kind == CharacterKind::RightToLeft; };
  bool const isAround = hasLeft && isRight(firstWord) && isRight(lastWord);
  return weight + isAround * kAround;
}

void PutInLogicalOrder(std::vector<uint32_t>& row, PageGlyphs& page, LineSurroundings const& around) {
  Row(row, page, around).Order();
}
