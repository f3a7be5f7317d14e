/*
 * Finds addresses whose lines alternate with other text in the order of reading, and moves each
 * address's lines behind its first one. PutAddressesTogether goes down the page, gathers columns
 * of like lines with ColumnFrom, and has AddressIn look in them for a street with a town below, or
 * for telephones and online contacts. The functions before it judge one line at a time by the
 * shape of its words. Tables look much the same, so a second pass drops candidates by what stands
 * beside them, which needs all candidates to be known first.
 */
#include "engine/words/postal_addresses.h"

#include <string>

#include "engine/base/letters.h"

namespace {

constexpr size_t kFewestLines = 3, kMostLines = 9;  // of an address

using Words = std::vector<std::u16string_view>;

// The words are views into `text`, which must outlive them. Doubled blanks yield no empty word, so
// callers may read word[0] unchecked.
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
  // Two letters are too few, so "PO" and "IL" are no names, and a single digit rules a word out.
  return word.size() > 2 && !Count(word, IsDigit) && Count(word, IsCapitalLetter);
}

// Such as "12 High Street", "Hauptstr. 7a", "Seestrasse 86-90" and "PO Box 123".
bool IsStreet(Words const& words) {
  constexpr size_t kMostWords = 8, kMostDigits = 5;
  auto const isOfHouse = [](std::u16string_view word) {
    // "7a" has one letter and passes, "86-90" has four digits and none, but "2nd" has two letters
    // and fails.
    return IsDigit(word[0]) && Count(word, IsDigit) <= kMostDigits && Count(word, IsLetter) <= 1;
  };
  return words.size() > 1 && words.size() <= kMostWords && (isOfHouse(words.front()) || isOfHouse(words.back())) &&
         std::any_of(words.begin(), words.end(), IsName);
}

// Such as "12345", "D-10115", "1000-123" and "62701-0012".
bool IsCodeOfTown(std::u16string_view word) {
  constexpr size_t kFewestDigits = 4, kMostDigits = 9, kLongestCountry = 2;
  size_t const country = std::find_if_not(word.begin(), word.end(), IsCapitalLetter) - word.begin();
  // In "D-10115" one capital and the hyphen go, and "10115" is left. Without a hyphen nothing is
  // removed, so "D10115" fails below for its letter.
  if (country > 0 && country <= kLongestCountry && word.substr(country, 1) == u"-") word.remove_prefix(country + 1);
  size_t const digits = Count(word, IsDigit), hyphens = std::count(word.begin(), word.end(), u'-');
  // Digits and at most one hyphen must make up the whole word: 9 + 1 == 10 in "62701-0012", but
  // only 5 of 6 in "12,345". Digits are counted before word[0] is read, since nothing may be left
  // behind "D-".
  return digits >= kFewestDigits && digits <= kMostDigits && hyphens < 2 && digits + hyphens == word.size() &&
         IsDigit(word[0]);
}

// Such as "SW1A 1AA".
bool IsBritishCode(std::u16string_view first, std::u16string_view second) {
  auto const isCapitalOrDigit = [](char16_t unit) { return IsCapitalLetter(unit) || IsDigit(unit); };
  // The digit required in the first half keeps out plain words in capitals.
  return first.size() >= 2 && first.size() <= 4 && Count(first, isCapitalOrDigit) == first.size() &&
         IsCapitalLetter(first[0]) && Count(first, IsDigit) && second.size() == 3 && IsDigit(second[0]) &&
         Count(second, IsCapitalLetter) == 2;
}

// Such as "Springfield, IL 62701", "Springfield, Illinois 62701", "D-10115 Berlin", "3500 MJ Utrecht" and "SW1A 1AA".
bool IsTown(Words const& words) {
  constexpr size_t kMostWords = 7;
  if (words.size() < 2 || words.size() > kMostWords) return false;
  auto const areNames = [](auto begin, auto end) {
    return std::any_of(begin, end, IsName) &&
           std::none_of(begin, end, [](std::u16string_view word) { return Count(word, IsDigit) > 0; });
  };
  // A code in front settles the matter: no digits may follow, so "12345 Items 2021" is no town.
  if (IsCodeOfTown(words[0])) return IsCapitalLetter(words[1][0]) && areNames(words.begin() + 1, words.end());
  std::u16string_view const last = words.back(), before = words[words.size() - 2];
  auto const state = words.end() - 2;
  // Such a code may also have a line of its own; then `state` is the beginning.
  if (IsBritishCode(before, last)) return state == words.begin() || areNames(words.begin(), state);
  // The word before the code is judged below, so a name must stand before that one too. "Berlin
  // 10115" has none and is no town.
  if (!IsCodeOfTown(last) || !areNames(words.begin(), state)) return false;
  // Others are years and models, as in "Summary, May 2021" and "Printer HP 4050".
  if (last.size() == 4) return IsOneOf(before, {u"ACT", u"NSW", u"NT", u"QLD", u"SA", u"TAS", u"VIC", u"WA"});
  // "IL" is short enough by itself, but "Illinois" needs the comma of "Springfield," before it.
  // "Room Number 12345" has neither.
  bool const isShort = before.size() == 2 && Count(before, IsCapitalLetter) == 2,
             isBehindComma = state != words.begin() && std::prev(state)->back() == u',';
  return isShort || (isBehindComma && IsName(before));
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
    // "12/05/2021" has two signs and eight digits and is a date; "555-123-4567" has ten digits and
    // is not.
    bool const isDate = signs == 2 && own <= kMostOfDate;
    if (own > 0 && (isDate || Count(word, IsLetter))) return false;
    digits += own;
    // Digits alone are not enough: "1234567" might be any number, while a plus, a parenthesis or a
    // sign between digits marks a telephone.
    isMarked = isMarked || word[0] == u'+' || word[0] == u'(' || (own > 0 && signs > 0);
  }
  return isMarked && digits >= kFewestDigits && digits <= kMostDigits;
}

}  // namespace

// Lines of one size that stand below each other at one distance.
std::vector<uint32_t> PostalAddresses::ColumnFrom(uint32_t first, std::vector<uint32_t> const& byHeight) const {
  constexpr size_t kMost = 20;
  std::vector<uint32_t> column{first};
  // A step of zero means that no distance is known yet, so the second line sets it. Each later
  // step is compared with the one just before: at size 10, 12.9 may follow 12, but 13.5 ends the
  // column.
  for (float step = 0; column.size() < kMost;) {
    Line const& last = At(column.back());
    float const near = 0.1F * last.size;
    // Lines less than 0.6 of the size lower count as the same row and are skipped. The search
    // needs `byHeight` sorted from the top down.
    auto next = std::partition_point(byHeight.begin(), byHeight.end(),
                                     [&](uint32_t line) { return At(line).base > last.base - 0.6F * last.size; });
    auto const end = byHeight.end() - next < kMostInRow ? byHeight.end() : next + kMostInRow;
    // Only the first line that overlaps is tried. If it is unlike the last one, the column ends
    // there instead of reaching past it.
    next = std::find_if(next, end,
                        [&](uint32_t line) { return At(line).left < last.right && At(line).right > last.left; });
    if (next == end) break;
    Line const& line = At(*next);
    float const down = last.base - line.base;
    bool const isLike =
        AreAligned(line, last) && std::abs(line.size - last.size) < 2 * near && line.owner == last.owner;
    if (!isLike || down > kFarthestStep * last.size || (step > 0 && std::abs(down - step) > near)) break;
    step = down;
    column.push_back(*next);
  }
  return column;
}

// Lines in which a street and a town follow a name, or half of which say where somebody is reached, online and not.
std::vector<uint32_t> PostalAddresses::AddressIn(std::vector<uint32_t> const& column,
                                                 std::vector<uint32_t> const& byHeight) const {
  constexpr size_t kMostWords = 5;
  constexpr size_t kLongestNumber = 3, kShortestCode = 5;  // digits, where both begin their lines: others are a list
  // Zero stands for none in `street` and `town`: a street is never sought in the first line, which
  // is left for the name, and a town must follow a street.
  size_t online = 0, telephones = 0, street = 0, town = 0;
  size_t number = 0;  // of digits before the street
  for (size_t i = 0; i < column.size() && !town; i++) {
    std::u16string const text = TextOf(At(column[i]));
    Words const words = WordsIn(text);
    size_t const digits = std::find_if_not(text.begin(), text.end(), IsDigit) - text.begin();
    // "12 High Street" above "62701 Springfield" passes with 2 and 5 digits. "1010 Algebra" above
    // "1020 Calculus" is a list, as 4 digits are too many for a house.
    bool const areList = number > 0 && digits > 0 && (number > kLongestNumber || digits < kShortestCode);
    // The town is tested before this line can become the street, so it lies one or two lines below
    // an earlier one.
    if (street > 0 && i - street <= 2 && !areList && IsTown(words)) town = i;
    if (i > 0 && !town && IsStreet(words)) street = i, number = digits;
    if (words.size() > kMostWords) continue;
    if (IsOnline(words)) {
      online++;
    } else {
      telephones += IsTelephone(words);
    }
  }
  if (!town) {
    // With one of each, a column of four lines passes and one of five does not. Without a town the
    // loop has seen every line, so the counts are complete.
    bool const areMost = online > 0 && telephones > 0 && (online + telephones) * 2 >= column.size();
    return areMost ? column : std::vector<uint32_t>();
  }
  std::u16string const below = town + 1 < column.size() ? TextOf(At(column[town + 1])) : std::u16string();
  // Two towns in a row are a list of places.
  if (IsNumbered(column, street) || IsTown(WordsIn(below))) return {};
  return AddressAround(street, town, column, byHeight);
}

// Whether others differ from a line in numbers alone: "Phase 1", "2021 Budget" and "Phase 2" are no address, and
// neither are "Level 1", "1010 Algebra" and "1020 Calculus".
bool PostalAddresses::IsNumbered(std::vector<uint32_t> const& column, size_t place) const {
  auto const withoutDigits = [this](uint32_t line) {
    std::u16string text = TextOf(At(line));
    text.erase(std::remove_if(text.begin(), text.end(), IsDigit), text.end());
    return text;
  };
  std::u16string const wanted = withoutDigits(column[place]);
  // The line itself matches once, so a second match is needed.
  return std::count_if(column.begin(), column.end(), [&](uint32_t line) { return withoutDigits(line) == wanted; }) > 1;
}

// The rows of a table may stand right above or below.
std::vector<uint32_t> PostalAddresses::AddressAround(size_t street, size_t town, std::vector<uint32_t> const& column,
                                                     std::vector<uint32_t> const& byHeight) const {
  auto const hasNumber = [&](size_t i) {
    Line const* const behind = BesideOf(column[i], byHeight).behind;
    return IsNumber(At(column[i])) || (behind && IsNumber(*behind));
  };
  // Text beside the address is normal; lines below it may have as much beside them as its street
  // or town, but no more.
  size_t const most = std::max(BesideOf(column[street], byHeight).count, BesideOf(column[town], byHeight).count);
  size_t begin = street, end = town + 1;
  while (begin > 0 && !hasNumber(begin - 1)) begin--;
  for (; end < column.size(); end++) {
    std::u16string const text = TextOf(At(column[end]));
    Words const words = WordsIn(text);
    if (IsOnline(words) || IsTelephone(words)) continue;
    if (BesideOf(column[end], byHeight).count > most) break;
    if (hasNumber(end)) {
      if (end > town + 1) end--;  // its heading
      break;
    }
  }
  return {column.begin() + static_cast<std::ptrdiff_t>(begin), column.begin() + static_cast<std::ptrdiff_t>(end)};
}

PostalAddresses::Beside PostalAddresses::BesideOf(uint32_t number, std::vector<uint32_t> const& byHeight) const {
  Line const& line = At(number);
  float const near = 0.4F * line.size;
  auto other = std::partition_point(byHeight.begin(), byHeight.end(),
                                    [&](uint32_t one) { return At(one).base > line.base + near; });
  auto const end = byHeight.end() - other < kMostInRow ? byHeight.end() : other + kMostInRow;
  Beside beside;
  for (; other != end && At(*other).base > line.base - near; ++other) {
    Line const& one = At(*other);
    // Lines that overlap this one, and usually the line itself, are on neither side and are not
    // counted.
    bool const isBefore = one.right <= line.left, isBehind = one.left >= line.right;
    beside.count += isBefore || isBehind;
    if (isBefore && (!beside.before || one.right > beside.before->right)) beside.before = &one;
    if (isBehind && (!beside.behind || one.left < beside.behind->left)) beside.behind = &one;
  }
  return beside;
}

// Whether names such as "Address 1" stand before its lines, or numbers behind them, or many cells beside them.
bool PostalAddresses::IsPartOfTable(std::vector<uint32_t> const& column, std::vector<uint32_t> const& byHeight,
                                    std::unordered_set<Line const*> const& inAddresses) const {
  constexpr size_t kMostBeside = 3;  // of a line
  size_t names = 0, numbers = 0, count = 0;
  for (uint32_t const line : column) {
    Beside const beside = BesideOf(line, byHeight);
    // Another address to the left is no name of a row, so addresses side by side do not rule each
    // other out. The pointers compare equal because both come from At.
    names += beside.before && !inAddresses.count(beside.before);
    numbers += beside.behind && IsNumber(*beside.behind);
    count += beside.count;
  }
  return names > 1 || numbers * 2 >= column.size() || count > kMostBeside * column.size();
}

void PostalAddresses::PutAddressesTogether(std::vector<uint32_t>& lines) {
  if (isRightToLeft_) return;
  std::vector<uint32_t> byHeight = lines;
  std::stable_sort(byHeight.begin(), byHeight.end(), [&](uint32_t a, uint32_t b) { return At(a).base > At(b).base; });
  std::unordered_map<uint32_t, size_t> drawn;
  for (size_t i = 0; i < lines.size(); i++) drawn[lines[i]] = i;
  // Lines of rejected columns are noted too, so that no column is tried again from its middle.
  std::unordered_set<uint32_t> seen;
  std::vector<std::vector<uint32_t>> addresses;
  std::unordered_set<Line const*> inAddresses;
  for (uint32_t const first : byHeight) {
    if (At(first).owner || seen.count(first)) continue;
    std::vector<uint32_t> const column = ColumnFrom(first, byHeight);
    seen.insert(column.begin(), column.end());
    auto const isDrawnFirst = [&](uint32_t a, uint32_t b) { return drawn[a] < drawn[b]; };
    auto const isTogether = [&](std::vector<uint32_t> const& one) {
      // Holds only for lines in ascending places: 4, 5, 6 give 6 - 4 + 1 == 3, while 4, 6, 8 give
      // 5 and are apart.
      return drawn[one.back()] - drawn[one[0]] + 1 == one.size();
    };
    // A column whose lines do not already follow each other downwards in `lines` is left alone, as
    // moving them would change their order.
    if (column.size() < kFewestLines || !std::is_sorted(column.begin(), column.end(), isDrawnFirst)) continue;
    if (isTogether(column)) continue;
    std::vector<uint32_t> address = AddressIn(column, byHeight);
    if (address.size() < kFewestLines || address.size() > kMostLines || isTogether(address)) continue;
    for (uint32_t const line : address) inAddresses.insert(&At(line));
    addresses.push_back(std::move(address));
  }
  Moves moves;
  for (std::vector<uint32_t> const& address : addresses) {
    if (IsPartOfTable(address, byHeight, inAddresses)) continue;
    inOwn_.insert(address[0]);
    // FollowStructure keeps these behind the line before them, whatever the tags of the page say.
    withLast_.insert(address.begin() + 1, address.end());
    moves.moved.insert(address.begin() + 1, address.end());
    moves.behind[address[0]].assign(address.begin() + 1, address.end());
  }
  if (!moves.moved.empty()) Move(lines, moves.moved, moves.before, moves.behind);
}
