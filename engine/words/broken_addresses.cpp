/*
 * Decides whether the first word of a line carries on an address begun at the end of the line
 * before, by looking both up among the link targets of the page. The first call of GoOn has Read
 * fill addresses_, which later calls share. Its entries are in small letters, without scheme or
 * final slashes, and sorted, as the searches in GoOn and IsWhole need.
 */
#include "engine/words/broken_addresses.h"

#include <algorithm>

#include "engine/base/letters.h"
#include "engine/base/names.h"
#include "engine/base/web_address.h"
#include "engine/document/containers.h"

constexpr size_t kShortest = 4;  // letters that tell
constexpr size_t kLongest = 2000;
constexpr std::u16string_view kScheme = u"://";

static bool IsLetterOrDigit(char16_t unit) { return IsLetter(unit) || IsDigit(unit); }

// Pages show them without the beginning that all have.
void BrokenAddresses::Read() {
  constexpr int32_t kMost = 10000;
  constexpr std::u16string_view kMail = u"mailto:";
  static Atom const uri = MakeAtom("URI");
  Tolerance const tolerance(page_, Damage::Accept);
  // Set before anything is read, so that a page without links is not read again at each call.
  addresses_.emplace();
  QorObj const annotations = GetEntry(page_, Names::Annots);
  for (int32_t i = 0, count = std::min(CountItems(annotations), kMost); i < count; i++) {
    std::u16string address = InSmallLetters(GetText(GetEntry(GetItem(annotations, i), Names::A), uri));
    if (address.size() > kLongest) continue;
    if (address.compare(0, kMail.size(), kMail) == 0) {
      address.resize(std::min(address.find(u'?'), address.size()));
      address.erase(0, kMail.size());
    }
    std::u16string_view plain = WithoutScheme(address);
    while (!plain.empty() && plain.back() == '/') plain.remove_suffix(1);
    addresses_->emplace_back(plain);
    addresses_->emplace_back(WithoutWww(plain));
  }
  std::sort(addresses_->begin(), addresses_->end());
  addresses_->erase(std::unique(addresses_->begin(), addresses_->end()), addresses_->end());
}

// Behind it, a sentence may end.
static bool BeginsWithRest(std::u16string_view next, std::u16string_view rest) {
  size_t const same =
      std::mismatch(next.begin(), next.begin() + std::min(next.size(), rest.size()), rest.begin()).first - next.begin();
  // For the rest "port.pdf", the word "port.pdf)," fits as a whole and "port" as a part of four
  // letters, but "por" is too short and "port.html" goes on differently.
  return same > 0 && (same == rest.size() || same >= kShortest) &&
         std::none_of(next.begin() + same, next.end(), IsLetterOrDigit);
}

// Links may also stand on the words of which a name consists.
static bool HasSignOfAddress(std::u16string_view start, std::u16string_view rest) {
  constexpr std::u16string_view kSigns = u"./@";
  size_t const sign = rest.find_first_of(kSigns);
  // A sign at the very end of the rest, as in "end.", may be a full stop and does not count.
  return start.find_first_of(kSigns) != start.npos || (sign != rest.npos && sign + 1 < rest.size());
}

// Whether a link leads there, and not only farther.
bool BrokenAddresses::IsWhole(std::u16string_view start) const {
  while (!start.empty() && start.back() == '/') start.remove_suffix(1);
  return !start.empty() && std::binary_search(addresses_->begin(), addresses_->end(), start);
}

bool BrokenAddresses::GoOn(std::u16string_view word, std::u16string_view next) {
  if (!addresses_) Read();
  if (addresses_->empty() || word.size() > kLongest) return false;
  std::u16string const begun = InSmallLetters(word), behind = InSmallLetters(next);
  // Such as a sentence, and "2 x.org/a12" below "1 x.org/a1", unlike "File.pdf".
  constexpr size_t kLongestNumber = 3;
  // Asks next and not behind, which has lost its capitals.
  bool const mayBeginAnew = !next.empty() && !HasSignOfAddress({}, next) &&
                            (IsCapitalLetter(next[0]) || (IsDigit(next[0]) && next.size() <= kLongestNumber));
  for (size_t i = 0; i <= begun.size(); i++) {
    if (i > 0 && IsLetterOrDigit(begun[i - 1])) continue;
    bool const isBehindScheme = i >= kScheme.size() && begun.compare(i - kScheme.size(), kScheme.size(), kScheme) == 0;
    if (!isBehindScheme && i + kShortest > begun.size()) continue;
    std::u16string_view const start = std::u16string_view(begun).substr(i);
    if (mayBeginAnew && IsWhole(start)) return false;
    // In sorted order, the addresses that begin with start stand side by side from here on, so the
    // loop can end at the first that does not.
    auto address = std::lower_bound(addresses_->begin(), addresses_->end(), start);
    for (; address != addresses_->end() && address->compare(0, start.size(), start) == 0; ++address) {
      if (BeginsWithRest(behind, std::u16string_view(*address).substr(start.size())) && HasSignOfAddress(start, behind))
        return true;
    }
  }
  return false;
}
