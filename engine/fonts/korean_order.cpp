/*
 * Finds character maps whose codes follow the order of the usual syllables while their runs count
 * on through Unicode, and returns the texts that the codes should have. UsualSyllables numbers the
 * syllables in both directions and is filled on first use. FindMiscountedSyllables lets
 * neighbouring runs vote on the order, then recounts each run from its first syllable.
 */
#include "engine/fonts/korean_order.h"

#include <array>

namespace {

constexpr char16_t kFirst = 0xAC00, kLast = 0xD7A3;

struct UsualSyllables {
  static constexpr int kCount = 2350, kNone = -1;
  std::array<char16_t, kCount> byNumber{};
  std::array<int16_t, kLast - kFirst + 1> numbers;

  // Without the named map each syllable keeps kNone, so each pair votes against and nothing is
  // found.
  UsualSyllables() {
    constexpr uint32_t kFirstCid = 1086;
    numbers.fill(kNone);
    CharacterMap::Shared const map = CharacterMap::Named("Adobe-Korea1-UCS2");
    for (int i = 0; map && i < kCount; i++) {
      std::u16string const text = map->TextOf(kFirstCid + i);
      if (text.size() != 1 || text[0] < kFirst || text[0] > kLast) continue;
      byNumber[i] = text[0];
      numbers[text[0] - kFirst] = static_cast<int16_t>(i);
    }
  }
  int NumberOf(char16_t syllable) const { return numbers[syllable - kFirst]; }
};

}  // namespace

std::unordered_map<uint32_t, std::u16string> FindMiscountedSyllables(CharacterMap const& toUnicode) {
  constexpr size_t kFewest = 5;
  std::vector<CharacterMap::Run> const runs = toUnicode.RunsOfText(kFirst, kLast);
  if (runs.size() < kFewest) return {};
  static UsualSyllables const usual;

  // Whether the codes of the runs are as far from each other as the usual syllables.
  int inOrder = 0;
  for (size_t i = 1; i < runs.size(); i++) {
    int const from = usual.NumberOf(runs[i - 1].first), to = usual.NumberOf(runs[i].first);
    bool const isUsual = from != UsualSyllables::kNone && to != UsualSyllables::kNone;
    // Runs that begin with syllables 10 and 14 at codes 200 and 204 vote for this order.
    inOrder += isUsual && static_cast<int64_t>(runs[i].code) - runs[i - 1].code == to - from ? 1 : -1;
  }
  std::unordered_map<uint32_t, std::u16string> found;
  if (inOrder <= 0) return found;
  for (CharacterMap::Run const& run : runs) {
    int const first = usual.NumberOf(run.first);
    // The first text of a run is taken as right, so the recount begins behind it.
    for (uint32_t i = 1; first != UsualSyllables::kNone && i < run.count && first + i < UsualSyllables::kCount; i++) {
      char16_t const syllable = usual.byNumber[first + i];
      if (syllable && syllable != run.first + i) found.emplace(run.code + i, std::u16string(1, syllable));
    }
  }
  return found;
}
