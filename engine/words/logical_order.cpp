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
  bool BeginsWithNumberOfName();
  bool BeginsAtRight();
  bool BeginsNumberAbroad(size_t i);
  int WeighClosingBrackets();
  void PairBrackets();
  void TurnSingleBrackets();
  void ShowBrackets();

  // Of numbers without letters beside them.
  struct Part {  // between blanks
    size_t begin, end;
  };
  std::vector<Part> PartsOf(size_t begin, size_t end);
  void TurnParts(size_t begin, size_t end);
  void TurnNumbers();
  void TurnLabel();
  void TurnNumberOfItem();
  void JoinNumbersBeforeNames();
  void TurnCells();
  bool IsTelephoneNumber();
  void TurnTelephoneNumber();
  void TurnRanges();
  void TurnSigns(bool isTelephoneNumber);
  bool IsAfter(Part const& one, Part const& other);

  std::vector<bool> FindNumbersAmongRight();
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

// As "5 Arabic (عربي)" does, and no line from right to left.
bool Row::BeginsWithNumberOfName() {
  auto const first = std::find_if(kinds_.begin(), kinds_.end(), [](Kind kind) { return kind != Neutral; });
  auto const next = std::find_if(first, kinds_.end(), [](Kind kind) { return kind != Neutral && kind != Number; });
  return next != first && next != kinds_.end() && *next == Left;
}

// A sign such as a colon follows what it belongs to. Where the direction changes behind it, its side tells from where
// the line is read: "Arabic: " before Arabic text is a label, " :" behind it stands between that and the rest.
// Otherwise most words decide.
bool Row::BeginsAtRight() {
  auto const last = std::find_if(kinds_.rbegin(), kinds_.rend(), [](Kind kind) { return kind != Neutral; });
  if (IsSign(0) && kinds_[1] == Right) return true;
  if (!around_.isFromRight && BeginsWithNumberOfName()) return false;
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

// In a line of its own, such as a cell of a table, ")350(" was written from right to left. It is read as it is seen.
void Row::ShowBrackets() {
  size_t open = glyphs_.size();  // the last bracket; elsewhere, while only an amount follows it
  for (size_t i = 0; i < glyphs_.size(); i++) {
    if (IsBlank(i)) continue;
    char32_t const sign = At(i).length == 1 ? CharacterOf(i) : 0;
    bool const isAlone = !i || IsBlank(i - 1), isEnd = i + 1 == glyphs_.size() || IsBlank(i + 1),
               isSquare = open < i && CharacterOf(open) == ']';  // around the number of a note
    if ((sign == ')' || (sign == ']' && around_.isFromRight)) && isAlone && !isEnd) {
      open = i;
    } else if (sign == (isSquare ? '[' : '(') && isEnd && open < i) {
      std::swap(At(open).text, At(i).text);
      open = glyphs_.size();
    } else if (isSquare ? kinds_[i] != Number : (kinds_[i] == Left || isAlone) && !around_.isFromRight) {
      open = glyphs_.size();
    }
  }
}

std::vector<Row::Part> Row::PartsOf(size_t begin, size_t end) {
  std::vector<Part> parts;
  for (size_t i = begin; i < end; i++) {
    if (IsBlank(i)) continue;
    if (i == begin || IsBlank(i - 1)) parts.push_back({i, i});
    parts.back().end = i + 1;
  }
  return parts;
}

void Row::TurnParts(size_t begin, size_t end) {
  auto const turn = [this](size_t first, size_t last) {
    std::reverse(glyphs_.begin() + first, glyphs_.begin() + last);
    std::reverse(kinds_.begin() + first, kinds_.begin() + last);
  };
  turn(begin, end);
  for (Part const& part : PartsOf(begin, end)) turn(part.begin, part.end);
}

void Row::TurnNumbers() {
  bool const isTelephoneNumber = IsTelephoneNumber();
  if (isTelephoneNumber) TurnTelephoneNumber();
  TurnRanges();
  TurnSigns(isTelephoneNumber);
}

bool Row::IsTelephoneNumber() {
  constexpr int kFewest = 7, kMost = 15;
  int digits = 0;
  for (size_t i = 0; i < glyphs_.size(); i++) {
    constexpr std::u16string_view kWithin = u"+-() ";
    if (kinds_[i] != Number && kWithin.find(CharacterOf(i)) == kWithin.npos) return false;
    digits += kinds_[i] == Number;
  }
  return digits >= kFewest && digits <= kMost;
}

// What stands in the cells of a table that is read from the right was drawn in that order, and so may be the parts of
// "10:00 - 12:00" in each.
void Row::TurnCells() {
  auto const isDrawnFromRight = [&](std::vector<Part> const& parts) {
    auto const isAfter = [&](Part const& one, Part const& next) { return glyphs_[one.begin] < glyphs_[next.begin]; };
    return std::adjacent_find(parts.begin(), parts.end(), isAfter) == parts.end();
  };
  std::vector<Part> cells;
  for (size_t i = 0; i < glyphs_.size(); i++) {
    if (glyphs_[i] == kGap) continue;
    if (i == 0 || glyphs_[i - 1] == kGap) cells.push_back({i, i});
    cells.back().end = i + 1;
  }
  bool const areTurned = isDrawnFromRight(cells);
  for (Part const& cell : cells) {
    bool const isTurned = around_.isFromRight && isDrawnFromRight(PartsOf(cell.begin, cell.end));
    if (isTurned != areTurned) TurnParts(cell.begin, cell.end);
  }
  if (areTurned) TurnParts(0, glyphs_.size());
}

// The parts of "+972 50 123 4567" and "(03) 555 1234" go on to the left. The code, which is then the last one, tells.
void Row::TurnTelephoneNumber() {
  constexpr size_t kLongestCode = 3;
  Part const last = PartsOf(0, glyphs_.size()).back();
  bool const isCode = last.end - last.begin > 2 && CharacterOf(last.begin) == '(' && CharacterOf(last.begin + 1) == '0',
             isAbroad = CharacterOf(last.end - 1) == '+' && last.end - last.begin <= kLongestCode + 1;
  if (isCode || isAbroad) TurnParts(0, glyphs_.size());
}

// The bullet of a list, or its number with the period on the left, stands behind an entry in Latin letters.
void Row::TurnLabel() {
  std::vector<Part> const parts = PartsOf(0, glyphs_.size());
  if (parts.size() < 2) return;
  Part const last = parts.back();
  size_t const length = last.end - last.begin;
  bool const isBullet = length == 1 && IsBullet(static_cast<char16_t>(CharacterOf(last.begin))),
             isNumber = length > 1 && CharacterOf(last.begin) == '.' && kinds_[last.begin + 1] == Number;
  if (!isBullet && !isNumber) return;
  TurnParts(0, glyphs_.size());
  TurnParts(PartsOf(length, glyphs_.size()).front().begin, glyphs_.size());
  if (isNumber) std::rotate(glyphs_.begin(), glyphs_.begin() + 1, glyphs_.begin() + length);
}

// Where text runs from right to left, "3.5 kg" is seen as "kg 3.5". What is not was written from left to right.
void Row::JoinNumbersBeforeNames() {
  bool isBeforeName = false;
  for (size_t i = kinds_.size(); i-- > 0;) {
    if (IsBlank(i)) continue;
    if (kinds_[i] == Number && isBeforeName) kinds_[i] = Left;
    isBeforeName = kinds_[i] == Left;
  }
}

// Some programs draw the "1." of a list as they do in text from left to right, beside an item from right to left.
void Row::TurnNumberOfItem() {
  size_t end = kinds_.size();
  while (end > 0 && IsBlank(end - 1)) end--;
  size_t begin = end - (end > 0);  // of the number
  while (begin > 0 && kinds_[begin - 1] == Number) begin--;
  size_t before = begin;  // behind the item
  while (before > 0 && IsBlank(before - 1)) before--;
  if (begin + 1 >= end || CharacterOf(end - 1) != '.' || before == 0 || before == begin) return;
  uint32_t const last = glyphs_[before - 1], next = glyphs_[begin];
  if (last < next && next - last <= begin - before + 1) return;  // drawn at one go
  std::rotate(glyphs_.begin() + begin, glyphs_.begin() + end - 1, glyphs_.begin() + end);
  std::rotate(kinds_.begin() + begin, kinds_.begin() + end - 1, kinds_.begin() + end);
}

// Whether the first one of two times, dates, years or other numbers is the later or larger one.
bool Row::IsAfter(Part const& one, Part const& other) {
  auto const numbersOf = [&](Part const& part) {
    constexpr int kMost = 100000000, kFirstYear = 1000;
    std::vector<int> numbers;
    for (size_t i = part.begin; i < part.end; i++) {
      if (kinds_[i] != Number) continue;
      if (i == part.begin || kinds_[i - 1] != Number) numbers.push_back(0);
      int& number = numbers.back();
      if (number < kMost) number = number * 10 + static_cast<int>(CharacterOf(i) - '0');
    }
    if (!numbers.empty() && numbers.back() >= kFirstYear) std::reverse(numbers.begin(), numbers.end());
    return numbers;
  };
  std::vector<int> const first = numbersOf(one), second = numbersOf(other);
  return first.size() == second.size() && first > second;
}

// "10:00 - 12:00" was seen with its end first. "7 - 2 = 5" was not, nor a score of "3 - 1" whose parts were drawn as
// they are read.
void Row::TurnRanges() {
  std::vector<Part> const parts = PartsOf(0, glyphs_.size());
  auto const isEquals = [&](Part const& part) { return CharacterOf(part.begin) == '='; };
  if (std::any_of(parts.begin(), parts.end(), isEquals)) return;
  for (size_t i = 1; i + 1 < parts.size(); i++) {
    Part const &first = parts[i - 1], &last = parts[i + 1];
    char32_t const sign = CharacterOf(parts[i].begin);
    bool const isDash = parts[i].end - parts[i].begin == 1 && (sign == '-' || sign == 0x2013),
               isAsSeen = At(first.begin).start < At(last.begin).start;
    if (isDash && isAsSeen && IsAfter(first, last)) TurnParts(first.begin, last.end);
  }
  for (Part const& part : parts) {  // "2015–2018"
    size_t dash = part.begin;
    while (dash < part.end && CharacterOf(dash) != 0x2013) dash++;
    if (dash == part.begin || dash + 1 >= part.end || !IsAfter({part.begin, dash}, {dash + 1, part.end})) continue;
    auto const turn = [&](auto begin) {
      std::rotate(begin + part.begin, begin + dash, begin + part.end);
      std::rotate(begin + part.begin, begin + part.begin + 1, begin + part.begin + (part.end - dash));
    };
    turn(glyphs_.begin());
    turn(kinds_.begin());
  }
}

// Signs that were seen on the other side: "-3.5%" and "+3.5%" end with them, as telephone numbers do; "14%" behind
// Arabic letters and the "1." of a list begin with them. "18+" is an age.
void Row::TurnSigns(bool isTelephoneNumber) {
  constexpr std::u16string_view kBefore = u"+-\u2212", kBehind = u"%.";
  constexpr size_t kLongestAge = 3;
  for (Part const& part : PartsOf(0, glyphs_.size())) {
    size_t const last = part.end - 1;
    if (last == part.begin) continue;
    auto const begin = glyphs_.begin() + part.begin, end = glyphs_.begin() + part.end;
    bool const isAge = CharacterOf(last) == '+' && last - part.begin <= kLongestAge && kinds_[last - 1] == Number &&
                       !isTelephoneNumber;
    if (kinds_[part.begin] == Number && kBefore.find(CharacterOf(last)) != kBefore.npos && !isAge) {
      std::rotate(begin, end - 1, end);
    } else if (kinds_[part.begin + 1] == Number && kBehind.find(CharacterOf(part.begin)) != kBehind.npos) {
      std::rotate(begin, begin + 1, end);
    }
  }
}

// Writers that turn text around may have closing brackets first, on the left of what the pair is around: more of them
// stand right before a word there (positive), or of the opening ones.
int Row::WeighClosingBrackets() {
  int weight = 0;
  auto const isApart = [&](size_t i) { return i >= glyphs_.size() || IsBlank(i) || IsSign(i); };
  for (size_t i = 0; i < glyphs_.size(); i++) {
    size_t const sign = kinds_[i] == Neutral && !IsBlank(i) ? kBrackets.find(CharacterOf(i)) : kBrackets.npos;
    bool const beginsWord = isApart(i - 1), endsWord = isApart(i + 1);
    if (sign != kBrackets.npos && beginsWord != endsWord) weight += (sign % 2 == 1) == beginsWord ? 1 : -1;
  }
  return weight;
}

// Both brackets of a pair are read as the line is; around text from left to right, as that before them.
void Row::PairBrackets() {
  struct Bracket {
    size_t place, sign;
    Kind before;        // the last one with a direction
    int lefts, rights;  // how many of them there were
  };
  std::vector<Bracket> open;
  int const closesFirst = WeighClosingBrackets();
  Bracket now{0, 0, Neutral, 0, 0};
  for (; now.place < glyphs_.size(); now.place++) {
    Kind const kind = kinds_[now.place];
    if (kind != Neutral) now.before = kind;
    now.lefts += kind == Left || kind == Number;
    now.rights += kind == Right;
    bool const isSign = kind == Neutral && !IsBlank(now.place) && At(now.place).length == 1;
    now.sign = isSign ? kBrackets.find(*At(now.place).text) : kBrackets.npos;
    if (now.sign == kBrackets.npos) continue;
    if (open.empty() || open.back().sign != (now.sign ^ 1)) {
      bool const closes = closesFirst * (now.sign % 2 ? 1 : -1) < 0;
      closes ? singleBrackets_.push_back(now.place) : open.push_back(now);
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

// Numbers in text from right to left, while the line runs from left to right. At the end of such text, only the order
// of drawing tells.
std::vector<bool> Row::FindNumbersAmongRight() {
  size_t const count = kinds_.size();
  std::vector<Kind> before(count);  // the last direction of letters
  for (size_t i = 0; i < count; i++) before[i] = kinds_[i] <= Right ? kinds_[i] : i ? before[i - 1] : Neutral;
  std::vector<bool> found(count);
  for (size_t i = count, next = count; i-- > 0;) {
    if (kinds_[i] <= Right) next = i;
    if (kinds_[i] != Number || next == count || kinds_[next] != Right) continue;
    found[i] = before[i] == Right || (around_.runsFromLeft && glyphs_[next] < glyphs_[i]);
  }
  return found;
}

// What stands between two of one direction goes with them, and the rest with the line.
void Row::FindLevels() {
  size_t const count = glyphs_.size();
  levels_.resize(count);
  std::vector<bool> const areAmongRight = isRight_ ? std::vector<bool>(count) : FindNumbersAmongRight();
  auto const levelOf = [&](size_t i) { return areAmongRight[i] ? 2 : LevelOf(kinds_[i]); };
  for (size_t i = 0, end; i < count; i = end) {
    end = i + 1;
    if (kinds_[i] != Neutral) {
      levels_[i] = levelOf(i);
      if (kinds_[i] == Number && !isRight_ && i && levels_[i - 1]) levels_[i] = 2;
      continue;
    }
    while (end < count && kinds_[end] == Neutral) end++;
    int before = i ? levels_[i - 1] : isRight_;
    if (isRight_ && i && kinds_[i - 1] == Number) before = 1;  // what follows on the right was written before it
    int const after = end < count ? levelOf(end) : isRight_;
    bool const isAmongRight = !isRight_ && before && after;
    std::fill(levels_.begin() + i, levels_.begin() + end, isAmongRight ? 1 : before == after ? before : isRight_);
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
    ShowBrackets();
    bool const hasLeft = std::find(kinds_.begin(), kinds_.end(), Left) != kinds_.end();
    if (!hasLeft || (around_.isFromRight && BeginsWithNumberOfName())) TurnCells();
    if (around_.isFromRight) hasLeft ? TurnLabel() : TurnNumbers();
    return;
  }
  TurnNumberOfItem();
  FindArabicNumbers();
  JoinSigns();
  bool const areMixed =
      std::any_of(kinds_.begin(), kinds_.end(), [](Kind kind) { return kind == Left || kind == Number; });
  isRight_ = !(around_.runsFromLeft && areMixed) && BeginsAtRight();
  if (isRight_ && BeginsWithSign()) TurnLastSigns();
  for (size_t i = 0; i < kinds_.size(); i++) {
    if (BeginsNumberAbroad(i)) kinds_[i] = Left;
  }
  Kind before = Neutral;
  for (Kind& kind : kinds_) {
    if (kind == Number && before == Left) kind = Left;  // which it follows
    if (kind != Neutral) before = kind;
  }
  JoinNumbersBeforeNames();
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
