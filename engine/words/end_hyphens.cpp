#include "engine/words/end_hyphens.h"

#include <algorithm>
#include <set>
#include <string>
#include <utility>

#include "engine/base/letters.h"

namespace {

bool EndsWithOneOf(std::u16string_view word, std::initializer_list<std::u16string_view> ends) {
  return std::any_of(ends.begin(), ends.end(), [&](std::u16string_view end) {
    return word.size() > end.size() && word.substr(word.size() - end.size()) == end;
  });
}

bool BeginsWithOneOf(std::u16string_view word, std::initializer_list<std::u16string_view> begins) {
  return std::any_of(begins.begin(), begins.end(),
                     [&](std::u16string_view begin) { return word.substr(0, begin.size()) == begin; });
}

// Whether two parts, in small letters, are hardly ever one Portuguese word without a hyphen: "verificou-se", "fazê-lo".
bool ArePutTogetherInPortuguese(std::u16string_view first, std::u16string_view second) {
  if (second == u"se") return EndsWithOneOf(first, {u"ou", u"iu", u"aram", u"eram", u"iram", u"avam"});
  return IsOneOf(second, {u"lo", u"la", u"los", u"las"}) && EndsWithOneOf(first, {u"á", u"ê", u"í", u"ô"});
}

// The same for "long-term", "cloud-based" and "two-sided", while German has "kostenintensive".
bool ArePutTogetherInEnglish(std::u16string_view first, std::u16string_view second) {
  if (first.size() < 3 || second.size() < 3) return false;
  if (IsOneOf(first,
              {u"two", u"three", u"five", u"seven", u"eight", u"third", u"well", u"self", u"fixed", u"floating"})) {
    return !BeginsWithOneOf(second, {u"teen", u"ties", u"tieth", u"ies", u"ieth", u"some", u"same", u"fold", u"ness",
                                     u"less", u"ish", u"bore", u"ington"});
  }
  // "correlated" and "resurfacing" are single words, and so are those that begin like "micro" and "photo".
  bool const isPrefix = EndsWithOneOf(first, {u"o", u"cor", u"sur"}) ||
                        IsOneOf(first, {u"non",  u"con",   u"out",   u"pre",   u"mis",   u"dis",   u"cor",    u"sur",
                                        u"tri",  u"uni",   u"sub",   u"over",  u"under", u"inter", u"intra",  u"extra",
                                        u"poly", u"multi", u"super", u"hyper", u"anti",  u"semi",  u"counter"});
  if (isPrefix) return false;
  std::u16string const whole = std::u16string(first).append(second);
  bool const isSingle =
      EndsWithOneOf(whole, {u"resource"}) || IsOneOf(whole, {u"ressource", u"datasource", u"crowdsource", u"grayscale",
                                                             u"greyscale", u"timescale", u"downscale", u"diacritical"});
  if (isSingle) return false;
  return IsOneOf(
      second,
      {u"based",       u"related",     u"specific",    u"level",      u"dependent",   u"independent", u"valued",
       u"induced",     u"driven",      u"aware",       u"generated",  u"dimensional", u"defined",     u"provided",
       u"controlled",  u"oriented",    u"facing",      u"precision",  u"sensitive",   u"speaking",    u"focused",
       u"centric",     u"compatible",  u"structured",  u"running",    u"qualified",   u"modified",    u"backed",
       u"derived",     u"performance", u"term",        u"known",      u"purpose",     u"effective",   u"efficient",
       u"conditioned", u"intensive",   u"friendly",    u"terminated", u"looking",     u"minded",      u"separated",
       u"funded",      u"hosted",      u"managed",     u"operated",   u"enabled",     u"year",        u"source",
       u"scale",       u"world",       u"readable",    u"grained",    u"prone",       u"critical",    u"tolerant",
       u"resistant",   u"supplied",    u"constrained", u"consuming",  u"heavy"});
}

}  // namespace

Word const& EndHyphens::WordAt(size_t unit) const {
  auto const isBefore = [](size_t place, Word const& word) { return place < word.begin; };
  return *--std::upper_bound(found_.words.begin(), found_.words.end(), unit, isBefore);
}

// Whether the page, or a text like it, has a word in one line, by itself or between signs. Parts that meet where a line
// breaks a word do not count.
bool EndHyphens::HasWholeWord(std::u16string_view page, std::u16string_view word) const {
  auto const isOfWord = [&](size_t unit) { return IsLetter(page[unit]) || IsDigit(page[unit]); };
  for (size_t place = 0; (place = page.find(word, place)) != page.npos; place++) {
    size_t const end = place + word.size();
    Word const& around = WordAt(place);
    if (end > around.end) continue;
    bool const goesOnBefore = place > around.begin && isOfWord(place - 1) && isOfWord(place);
    if (goesOnBefore || (end < around.end && isOfWord(end - 1) && isOfWord(end))) continue;
    auto const start = std::lower_bound(found_.lineStarts.begin(), found_.lineStarts.end(), place);
    if (start == found_.lineStarts.end() || *start >= around.end || *start > end + 1) return true;
  }
  return false;
}

// Whether the page shows by the parts of a word on both sides of a line's end that the hyphen there is taken wrongly.
// "preci" and "sion" of "high-preci-sion" stand nowhere else, unlike "to" and "date" of "up-to-date". "Risk" and
// "based" are no "riskbased" where "risk-free" or "rule-based" stand, too, or where lines break hardly any words and
// "risk" stands by itself.
bool EndHyphens::IsMistaken(EndHyphen const& hyphen, std::u16string_view page, size_t begin, size_t end,
                            bool breaksWords) const {
  size_t const lastOfWord = hyphen.unit - !hyphen.isLeftOut;
  size_t start = lastOfWord, behind = hyphen.unit;
  while (start > begin && page[start - 1] != '-') start--;
  while (behind < end && page[behind] != '-') behind++;
  std::u16string_view const before = page.substr(start, lastOfWord - start),
                            after = page.substr(hyphen.unit, behind - hyphen.unit);
  if (hyphen.isLeftOut) {
    auto const has = [&](std::u16string const& text) { return HasWholeWord(page, text); };
    std::u16string const first(before), second(after);
    std::u16string const smallFirst = InSmallLetters(first), smallSecond = InSmallLetters(second);
    if (isEnglish_ && ArePutTogetherInEnglish(smallFirst, smallSecond)) return true;
    if (isPortuguese_ && ArePutTogetherInPortuguese(smallFirst, smallSecond)) return true;
    bool const isFirstLong = first.size() > 3, isSecondLong = second.size() > 4;  // unlike "more" and "over"
    bool const hasEnd = isFirstLong && isSecondLong && has(u'-' + second);
    if (second.size() == 2 && behind < end) return true;  // state-of-the-art: no word is broken before two letters
    bool const mayBeName = isFirstLong && !IsSmallLetter(first[0]) && IsSmallLetter(first[1]);  // William, Williamson
    if (mayBeName) return hasEnd && has(first);
    if (hasEnd || (isFirstLong && has(first + u'-'))) return true;
    return !breaksWords && (behind < end || (isFirstLong && has(first)) || (isSecondLong && has(second)));
  }
  constexpr size_t kShortest = 6;                                 // both: "CD-ROM" is shorter
  bool const isShortWord = before.size() == 2 && start == begin;  // IN-FORMATION
  if (hyphen.isInHeading && before == u"non") return false;       // as in "NON-DISCLOSURE"
  return hyphen.isUnclear && before.size() > 1 && after.size() > 1 && before.size() + after.size() >= kShortest &&
         (isShortWord || !HasWholeWord(page, before)) && !HasWholeWord(page, after);
}

// Names in mail addresses may stand elsewhere with capitals.
bool EndHyphens::LearnFromWholeWords() {
  constexpr size_t kShortest = 5, kMostWork = 50'000'000;  // real pages take a hundredth of it
  if (hyphens_.empty() || hyphens_.size() * found_.text.size() > kMostWork) return false;
  std::u16string_view const all = found_.text;
  std::u16string const small = InSmallLetters(all);
  isEnglish_ = HasWholeWord(small, u"the") || HasWholeWord(small, u"and");
  isPortuguese_ = small.find(u"ão") != small.npos;
  constexpr size_t kFewest = 3;
  auto const wordAround = [&](EndHyphen const& hyphen) {
    auto const isOfWord = [&](size_t unit) { return IsLetter(all[unit]) || IsDigit(all[unit]) || all[unit] == '-'; };
    size_t begin = hyphen.unit, end = hyphen.unit;
    while (begin > hyphen.word && isOfWord(begin - 1)) begin--;
    while (end < all.size() && isOfWord(end)) end++;
    return std::pair(begin, std::min<size_t>(end, std::max(WordAt(hyphen.word).end, hyphen.unit)));
  };
  // In the cells of a table, one word may have a hyphen of its own at the end of many lines.
  std::set<std::u16string_view> broken;
  for (EndHyphen const& hyphen : hyphens_) {
    auto const [begin, end] = wordAround(hyphen);
    if (hyphen.isLeftOut) broken.insert(std::u16string_view(small).substr(begin, end - begin));
  }
  bool const breaksWords = broken.size() >= kFewest;
  constexpr size_t kLong = 2500;  // letters: a program that breaks words would have broken some of them
  bool const mayBreakWords = !broken.empty() || all.size() < kLong;
  for (EndHyphen const& hyphen : hyphens_) {
    auto const [begin, end] = wordAround(hyphen);
    bool isKnown = false;
    for (std::u16string_view const page : {all, std::u16string_view(small)}) {
      std::u16string const now(page.substr(begin, end - begin));
      std::u16string other = now;
      size_t const place = hyphen.unit - begin;
      hyphen.isLeftOut ? other.insert(place, 1, u'-') : other.erase(place - 1, 1);
      bool const hasNow = HasWholeWord(page, now), hasOther = other.size() >= kShortest && HasWholeWord(page, other);
      if (hasOther && !hasNow) leftOut_[hyphen.line] = !hyphen.isLeftOut;
      isKnown = hasNow || hasOther;
      if (isKnown) break;
    }
    // Headings in capitals are often the only lines of a page that break words.
    bool const mayBeBroken =
        mayBreakWords && hyphen.isInHeading && std::count(all.begin() + begin, all.begin() + end, u'-') == 1;
    if (isKnown || !(breaksWords || hyphen.isLeftOut || mayBeBroken)) continue;
    // German words go on in small letters, and begin with a capital behind a hyphen of their own.
    std::u16string_view const page = hyphen.isLeftOut ? all : small;
    if (hyphen.isInAddress || IsMistaken(hyphen, page, begin, end, breaksWords)) {
      leftOut_[hyphen.line] = !hyphen.isLeftOut;
    }
  }
  return !leftOut_.empty();
}
