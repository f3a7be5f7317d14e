/*
 * Finds short columns of lines that read like a postal address or contact details but were drawn
 * with other lines in between, and has them moved together. PutAddressesTogether walks the lines
 * from the top of the page down, lets ColumnFrom gather a column below those not yet seen, and
 * asks IsAddress and IsPartOfTable about it. What passes is noted in inOwn_ and withLast_ and
 * handed to Move. The tests of words read word[0] unchecked, which WordsIn allows by giving no
 * empty words.
 */
#include "engine/words/addresses.h"

#include <string>

#include "engine/base/letters.h"

namespace {

// ColumnFrom gathers up to one line more than kMostLines, so that a longer run shows as too long
// and is refused instead of being cut to nine.
constexpr size_t kFewestLines = 3, kMostLines = 9;

using Words = std::vector<std::u16string_view>;

// The words are views into the text, which has to outlive them.
Words WordsIn(std::u16string_view text) {
  Words words;
  for (size_t begin = 0, end; begin < text.size(); begin = end + 1) {
    end = std::min(text.find(u' ', begin), text.size());
    if (end > begin) words.push_back(text.substr(begin, end - begin));
  }
  return words;
}

template <class Is>
size_t Count(std::u16string_view text, Is is) {
  return std::count_if(text.begin(), text.end(), is);
}

bool IsName(std::u16string_view word) {  // also "l'Arche"
  return word.size() > 2 && !Count(word, IsDigit) && Count(word, IsCapitalLetter);
}

// Such as "12 High Street", "Hauptstr. 7a", "Seestrasse 86-90" and "PO Box 123".
bool IsStreet(Words const& words) {
  constexpr size_t kMostWords = 8, kMostDigits = 5;
  auto const isOfHouse = [](std::u16string_view word) {
    // Takes "7a" (one digit, one letter) and "86-90" (four digits), but not "12th" with its two
    // letters.
    return IsDigit(word[0]) && Count(word, IsDigit) <= kMostDigits && Count(word, IsLetter) <= 1;
  };
  return words.size() > 1 && words.size() <= kMostWords && (isOfHouse(words.front()) || isOfHouse(words.back())) &&
         std::any_of(words.begin(), words.end(), IsName);
}

// Such as "12345", "D-10115", "1000-123" and "62701-0012".
bool IsCodeOfTown(std::u16string_view word) {
  constexpr size_t kFewestDigits = 4, kMostDigits = 9, kLongestCountry = 2;
  size_t const country = std::find_if_not(word.begin(), word.end(), IsCapitalLetter) - word.begin();
  // Of "D-10115", country is 1, so two units go and "10115" is left. For a word of capitals alone,
  // substr gives an empty view, which is no hyphen.
  if (country > 0 && country <= kLongestCountry && word.substr(country, 1) == u"-") word.remove_prefix(country + 1);
  size_t const digits = Count(word, IsDigit), hyphens = std::count(word.begin(), word.end(), u'-');
  // The count of digits comes first, so that word[0] is not read when "D-" has left nothing.
  return digits >= kFewestDigits && digits <= kMostDigits && hyphens < 2 && digits + hyphens == word.size() &&
         IsDigit(word[0]);
}

// Such as "SW1A" and "1AA": digits and capitals.
bool IsPartOfBritishCode(std::u16string_view word) {
  size_t const digits = Count(word, IsDigit), capitals = Count(word, IsCapitalLetter);
  return word.size() <= 4 && digits > 0 && capitals > 0 && digits + capitals == word.size();
}

// Such as "Springfield, IL 62701", "D-10115 Berlin", "3500 MJ Utrecht" and "London SW1A 1AA".
bool IsTown(Words const& words) {
  constexpr size_t kMostWords = 7, kLongestState = 3;
  if (words.size() < 2 || words.size() > kMostWords) return false;
  auto const areNames = [](auto begin, auto end) {
    return std::any_of(begin, end, IsName) &&
           std::none_of(begin, end, [](std::u16string_view word) { return Count(word, IsDigit) > 0; });
  };
  if (IsCodeOfTown(words[0])) return IsCapitalLetter(words[1][0]) && areNames(words.begin() + 1, words.end());
  std::u16string_view const last = words.back(), before = words[words.size() - 2];
  bool const isState = before.size() <= kLongestState && Count(before, IsCapitalLetter) == before.size();
  // Of "Springfield, IL 62701", the words before the last two are "Springfield,". "IL 62701" alone
  // leaves none there and is no town.
  return ((isState && IsCodeOfTown(last)) || (IsPartOfBritishCode(before) && IsPartOfBritishCode(last))) &&
         areNames(words.begin(), words.end() - 2);
}

bool IsOnline(Words const& words) {
  return std::any_of(words.begin(), words.end(), [](std::u16string_view word) {
    return word.substr(0, 4) == u"www." || (word.find(u'@') != word.npos && word.find(u'.') != word.npos);
  });
}

// Such as "Tel. +49 (30) 123456", unlike a date.
bool IsTelephone(Words const& words) {
  constexpr size_t kFewestDigits = 7, kMostDigits = 16, kMostOfDate = 8;
  size_t digits = 0;
  bool isMarked = false;
  for (std::u16string_view const word : words) {
    size_t const own = Count(word, IsDigit),
                 signs = Count(word, [](char16_t unit) { return unit == u'-' || unit == u'/'; });
    // "2024-01-15" has two signs and eight digits and rules out the whole line, while
    // "555-123-4567" has ten digits and goes on.
    bool const isDate = signs == 2 && own <= kMostOfDate;
    if (own > 0 && (isDate || Count(word, IsLetter))) return false;
    digits += own;
    // Enough digits alone do not make a telephone: a plus or a bracket in front, or a hyphen or
    // slash among digits, has to mark them.
    isMarked = isMarked || word[0] == u'+' || word[0] == u'(' || (own > 0 && signs > 0);
  }
  return isMarked && digits >= kFewestDigits && digits <= kMostDigits;
}

}  // namespace

// Lines of one size that stand below each other at one distance.
std::vector<uint32_t> Addresses::ColumnFrom(uint32_t first, std::vector<uint32_t> const& byHeight) const {
  std::vector<uint32_t> column{first};
  for (float step = 0; column.size() <= kMostLines;) {
    Line const& last = At(column.back());
    float const near = 0.1F * last.size;
    // This search needs byHeight in order of falling base. With a size of 10 and a base of 700, it
    // skips what stands above 694, and so the last line itself and its neighbours in the row.
    auto next = std::partition_point(byHeight.begin(), byHeight.end(),
                                     [&](uint32_t line) { return At(line).base > last.base - 0.6F * last.size; });
    auto const end = byHeight.end() - next < kMostInRow ? byHeight.end() : next + kMostInRow;
    next = std::find_if(next, end,
                        [&](uint32_t line) { return At(line).left < last.right && At(line).right > last.left; });
    if (next == end) break;
    Line const& line = At(*next);
    float const down = last.base - line.base;
    bool const isLike =
        AreAligned(line, last) && std::abs(line.size - last.size) < 2 * near && line.owner == last.owner;
    // The first line that overlaps ends the column if it is unlike; none farther down is tried
    // instead. With a size of 10 and a step of 12, the next line may stand 11 to 13 below.
    if (!isLike || down > kFarthestStep * last.size || (step > 0 && std::abs(down - step) > near)) break;
    step = down;
    column.push_back(*next);
  }
  return column;
}

// Whether a street and a town follow a name, or half of the lines say where somebody is reached, online and not.
bool Addresses::IsAddress(std::vector<uint32_t> const& column) const {
  constexpr size_t kMostWords = 5;
  size_t online = 0, telephones = 0, street = 0;  // the place of the last one, or 0
  size_t digits = 0;                              // at its beginning
  for (size_t i = 0; i < column.size(); i++) {
    std::u16string const text = TextOf(At(column[i]));
    Words const words = WordsIn(text);
    size_t const own = std::find_if_not(text.begin(), text.end(), IsDigit) - text.begin();
    // After "12 High Street", digits is 2: a line that begins with "13 " counts as numbered and is
    // no town, but "62701 Springfield" begins with five and may be one.
    bool const areNumbered = own > 0 && own == digits;  // as lines of code are
    if (street > 0 && i - street <= 2 && !areNumbered && IsTown(words)) return true;
    // The first line cannot be the street, which leaves it for the name and lets 0 mean none.
    // Setting this after the test for a town keeps one line from being both.
    if (i > 0 && IsStreet(words)) street = i, digits = own;
    if (words.size() > kMostWords) continue;
    if (IsOnline(words)) {
      online++;
    } else {
      telephones += IsTelephone(words);
    }
  }
  // Lines with too many words still weigh in the size: one line online and one telephone are
  // enough for four lines, but not for five.
  return online > 0 && telephones > 0 && (online + telephones) * 2 >= column.size();
}

// Whether names such as "Street" stand before its lines, or numbers behind them.
bool Addresses::IsPartOfTable(std::vector<uint32_t> const& column, std::vector<uint32_t> const& byHeight) const {
  size_t names = 0, others = 0, numbers = 0;
  for (uint32_t const number : column) {
    Line const& line = At(number);
    float const near = 0.4F * line.size;
    auto other = std::partition_point(byHeight.begin(), byHeight.end(),
                                      [&](uint32_t one) { return At(one).base > line.base + near; });
    auto const end = byHeight.end() - other < kMostInRow ? byHeight.end() : other + kMostInRow;
    Line const *before = nullptr, *behind = nullptr;
    for (; other != end && At(*other).base > line.base - near; ++other) {
      Line const& one = At(*other);
      // Just the nearest neighbour on each side is kept, as farther cells of the row say nothing
      // about this column.
      if (one.right <= line.left && (!before || one.right > before->right)) before = &one;
      if (one.left >= line.right && (!behind || one.left < behind->left)) behind = &one;
    }
    if (before) (CountIn(*before, IsDigit) ? others : names)++;
    numbers += behind && IsNumber(*behind);
  }
  // A single neighbour in front that has a digit makes the names count for nothing. Numbers behind
  // two of four lines are enough by themselves.
  return (names > 1 && !others) || numbers * 2 >= column.size();
}

void Addresses::PutAddressesTogether(std::vector<uint32_t>& lines) {
  if (isRightToLeft_) return;
  std::vector<uint32_t> byHeight = lines;
  std::stable_sort(byHeight.begin(), byHeight.end(), [&](uint32_t a, uint32_t b) { return At(a).base > At(b).base; });
  std::unordered_map<uint32_t, size_t> drawn;
  for (size_t i = 0; i < lines.size(); i++) drawn[lines[i]] = i;
  std::unordered_set<uint32_t> seen;
  Moves moves;
  for (uint32_t const first : byHeight) {
    if (At(first).owner || seen.count(first)) continue;
    std::vector<uint32_t> const column = ColumnFrom(first, byHeight);
    // Lines of a refused column count as seen, too, so that none of them starts another one.
    seen.insert(column.begin(), column.end());
    if (column.size() < kFewestLines || column.size() > kMostLines) continue;
    bool const isInOrder =
        std::is_sorted(column.begin(), column.end(), [&](uint32_t a, uint32_t b) { return drawn[a] < drawn[b]; });
    // Lines drawn at 4, 5 and 6 give 6 - 4 + 1 = 3 and need no move; 4, 7 and 9 give 6. This holds
    // only for lines in order, so isInOrder is asked first below.
    bool const isTogether = drawn[column.back()] - drawn[first] + 1 == column.size();
    if (!isInOrder || isTogether || !IsAddress(column) || IsPartOfTable(column, byHeight)) continue;
    inOwn_.insert(first);
    withLast_.insert(column.begin() + 1, column.end());
    moves.moved.insert(column.begin() + 1, column.end());
    // The first line keeps its place, and the others are listed under it from top to bottom.
    moves.behind[first].assign(column.begin() + 1, column.end());
  }
  if (!moves.moved.empty()) Move(lines, moves.moved, moves.before, moves.behind);
}
