/*
 * Goes back from glyphs to characters with the substitution rules of a font, its GSUB table. The
 * constructor reads them once, through Read, ReadLookup, ReadRules and Add, into a map from each
 * made glyph to the rules that make it. TextOf weighs what a document says against them: it asks
 * Find, which works back through the parts of a rule by recursion and remembers each result in
 * known_. Asking thus changes the object, and threads must not share it without a lock.
 */
#include "engine/fonts/syllable_glyphs.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/fonts/font_bytes.h"
#include "engine/fonts/font_tables.h"
#include "engine/objects/damage.h"

namespace {

constexpr char16_t kVirama = 0x94D, kVowelI = 0x93F, kR = 0x930, kOriya = 0xB00;
// The same letter has the same low seven bits in each of these scripts: 0x9CD and 0x94D both give
// 0x4D.
constexpr char16_t PlaceInScript(char16_t unit) { return IsIndian(unit) ? unit & 0x7F : 0; }
constexpr bool IsJoiner(char32_t character) { return character == 0x200C || character == 0x200D; }
constexpr int kDeepest = 16;        // rules that follow each other
constexpr size_t kLongest = 32;     // characters of a glyph
constexpr size_t kMostRules = 256;  // that make the same glyph

uint32_t Number16(std::string_view bytes, size_t at) { return NumberAt(bytes, at, 2); }
std::string_view From(std::string_view bytes, size_t at) { return PartOf(bytes, at, bytes.size() - at); }

// Calls back with the number of each item and what its offset leads to; the count stands at a place before them.
template <class Use>
void ForEachPart(std::string_view table, size_t at, Use use) {
  for (uint32_t i = 0, count = Number16(table, at); i < count; i++) {
    // Offsets count from the start of the table and not from the count. With the count at 4, the
    // offset of item 3 is at 12.
    use(i, From(table, Number16(table, at + 2 + size_t{2} * i)));
  }
}

// The position of a glyph in the result is the number by which rules refer to it, so order
// matters. Ranges are simply put one after another: 5 to 7 and then 10 to 10 give 5, 6, 7, 10,
// where 10 has number 3.
std::vector<uint32_t> ReadCoverage(std::string_view table) {
  std::vector<uint32_t> glyphs;
  uint32_t const format = Number16(table, 0), count = Number16(table, 2);
  for (size_t i = 0; i < count; i++) {
    if (format == 1) {
      glyphs.push_back(Number16(table, 4 + 2 * i));
      continue;
    }
    uint32_t const last = Number16(table, 6 + 6 * i);
    for (uint32_t glyph = Number16(table, 4 + 6 * i); glyph <= last && glyphs.size() < 0x10000; glyph++) {
      glyphs.push_back(glyph);
    }
  }
  return glyphs;
}

}  // namespace

SyllableGlyphs::SyllableGlyphs(FontProgram const& program) : program_(program) {
  // Nothing is taken back when reading stops halfway: the rules added up to there stay.
  Attempt([&] {
    if (std::string_view const table = TableIn(program.Bytes(), "GSUB"); !table.empty()) Read(table);
  });
}

void SyllableGlyphs::TakeSteps(size_t count) {
  constexpr size_t kMost = 1 << 16;  // the largest fonts have some ten thousand rules
  // Counts over the whole table, and callers count before they do the work, so that a small file
  // with huge or repeated counts is stopped early.
  steps_ += count;
  Require(steps_ <= kMost);
}

void SyllableGlyphs::Read(std::string_view table) {
  std::unordered_map<uint32_t, Makes> kinds;
  std::string_view const features = From(table, Number16(table, 6));
  for (size_t i = 0, count = Number16(features, 0); i < count; i++) {
    // Each entry has six bytes, four for the tag and two for the offset of the feature.
    std::string_view const tag = PartOf(features, 2 + 6 * i, 4);
    bool const makesHalves = tag == "half" || tag == "haln" || tag == "rphf";
    if (!makesHalves && tag != "blwf" && tag != "pstf" && tag != "vatu") continue;
    std::string_view const feature = From(features, Number16(features, 6 + 6 * i));
    size_t const lookups = Number16(feature, 2);
    TakeSteps(lookups);
    for (size_t k = 0; k < lookups; k++) {
      // When several of these features share a lookup, the last one read decides.
      kinds[Number16(feature, 4 + 2 * k)] = makesHalves ? Makes::Halves : Makes::Rests;
    }
  }
  ForEachPart(From(table, Number16(table, 8)), 0,
              [&](uint32_t number, std::string_view lookup) { ReadLookup(lookup, kinds[number]); });
}

void SyllableGlyphs::ReadLookup(std::string_view lookup, Makes kind) {
  constexpr uint32_t kExtension = 7;
  uint32_t const type = Number16(lookup, 0);
  ForEachPart(lookup, 4, [&](uint32_t, std::string_view rules) {
    TakeSteps(1);
    if (type != kExtension) return ReadRules(rules, type, kind);
    // An extension wraps rules of another type: the real type is at 2, and a four-byte offset at 4
    // counts from the wrapper itself.
    ReadRules(From(rules, NumberAt(rules, 4, 4)), Number16(rules, 2), kind);
  });
}

void SyllableGlyphs::ReadRules(std::string_view rules, uint32_t type, Makes kind) {
  constexpr uint32_t kSingle = 1, kLigature = 4;
  if (type != kSingle && type != kLigature) return;
  std::string_view const coverage = From(rules, Number16(rules, 2));
  // The entries are counted before they are read and the glyphs afterwards, since a single range
  // may stand for thousands.
  TakeSteps(Number16(coverage, 2));
  std::vector<uint32_t> const first = ReadCoverage(coverage);
  TakeSteps(first.size());
  if (type == kSingle) {
    bool const isList = Number16(rules, 0) == 2;
    for (size_t i = 0; i < first.size(); i++) {
      // Either a list with a glyph for each, or one difference for all, which wraps at 16 bits: 10
      // and 0xFFFF make 9.
      uint32_t const glyph = isList ? Number16(rules, 6 + 2 * i) : (first[i] + Number16(rules, 4)) & 0xFFFF;
      Add(glyph, {{first[i]}, kind});
    }
    return;
  }
  ForEachPart(rules, 4, [&](uint32_t number, std::string_view set) {
    Require(number < first.size());
    ForEachPart(set, 0, [&](uint32_t, std::string_view ligature) {
      std::vector<uint32_t> parts{first[number]};
      // The count includes the first part, which only the coverage names, so the file lists one
      // less.
      size_t const count = Number16(ligature, 2);
      TakeSteps(count + 1);
      for (size_t i = 1; i < count; i++) {
        parts.push_back(Number16(ligature, 2 + 2 * i));
      }
      // A half form is made of a consonant and the virama, so a second part that is no known
      // consonant may be that sign. IsVirama also asks that no rule makes it.
      bool const hasVirama =
          kind == Makes::Halves && parts.size() == 2 && !IsIndianConsonant(program_.CharacterOfGlyph(parts[1]));
      if (hasVirama) mayBeViramas_.insert(parts[1]);
      Add(Number16(ligature, 0), {std::move(parts), kind});
    });
  });
}

void SyllableGlyphs::Add(uint32_t glyph, Rule rule) {
  // What is too long or too much is dropped without an error, which bounds the work of Find.
  if (rule.parts.size() > kLongest) return;
  std::vector<Rule>& rules = rules_[glyph];
  if (rules.size() < kMostRules) rules.push_back(std::move(rule));
}

// Subsets know only the letters that stand by themselves, but fonts have them in the order of their characters.
char16_t SyllableGlyphs::LetterBetweenOthers(uint32_t glyph) const {
  constexpr uint32_t kFarthest = 8;
  auto const firstTo = [&](int step) -> char32_t {
    for (uint32_t i = 1; i <= kFarthest; i++) {
      char32_t const character = program_.CharacterOfGlyph(glyph + step * i);
      if (IsIndian(character)) return character - step * i;
    }
    return 0;
  };
  // If glyph 49 is U+0915 and 51 is U+0917, both sides say U+0916 for glyph 50. They have to
  // agree, and the font must not have another glyph for that letter.
  char32_t const letter = firstTo(-1);
  bool const isBetween = letter && letter == firstTo(1) && !program_.GlyphOfCharacter(letter);
  return isBetween ? static_cast<char16_t>(letter) : u'\0';
}

std::u16string SyllableGlyphs::TextOf(Rule const& rule, int depth) {
  std::u16string text;
  for (uint32_t const part : rule.parts) {
    std::u16string const& own = Find(part, depth + 1);
    // A part without text makes the whole rule useless, except for joiners, which have none by
    // intent.
    if (own.empty() && !IsJoiner(program_.CharacterOfGlyph(part))) return {};
    text += own;
    if (text.size() > kLongest) return {};
  }
  bool const isOld = rule.kind == Makes::Rests && rule.parts.size() == 2 && !text.empty() &&
                     PlaceInScript(text.back()) == PlaceInScript(kVirama);  // new rules have the sign before the letter
  // Old rules name the letter first: U+0930 U+094D becomes U+094D U+0930.
  if (isOld) std::rotate(text.begin(), text.end() - 1, text.end());
  return text;
}

std::u16string const& SyllableGlyphs::Find(uint32_t glyph, int depth) {
  // The entry is made before the search goes deeper. If A is made of B and B of A, the inner
  // question finds A empty and ends.
  auto const [place, isNew] = known_.try_emplace(glyph);  // empty for rules that lead back to themselves
  std::u16string& text = place->second;                   // stays there
  if (!isNew) return text;
  char32_t const character = program_.CharacterOfGlyph(glyph);
  if (character) {
    if (!IsJoiner(character)) AppendUtf16(text, character);
  } else if (IsVirama(glyph)) {
    text = kVirama;
  } else if (char16_t const letter = LetterBetweenOthers(glyph)) {
    text = letter;
  } else if (auto const rules = rules_.find(glyph); rules != rules_.end() && depth < kDeepest) {
    Makes kind = Makes::Others;
    for (Rule const& rule : rules->second) {  // others may put a glyph in the place of one that means something else
      // The first text found stays, but one from other rules gives way to the first from a rule
      // for halves or rests.
      if (!text.empty() && (kind != Makes::Others || rule.kind == Makes::Others)) continue;
      std::u16string found = TextOf(rule, depth);
      if (found.empty()) continue;
      text = std::move(found);
      kind = rule.kind;
    }
  }
  return text;
}

bool SyllableGlyphs::IsFormOfOne(uint32_t glyph) const {
  auto found = rules_.find(glyph);
  bool const isForm = found != rules_.end();
  // Follows the first rule of each glyph back. The limit ends circles, and a glyph that no rule
  // makes is no form.
  for (int i = 0; i < kDeepest && found != rules_.end(); i++) {
    if (found->second[0].parts.size() > 1) return false;
    found = rules_.find(found->second[0].parts[0]);
  }
  return isForm;
}

std::u16string SyllableGlyphs::TextOf(uint32_t glyph, std::u16string_view said) {
  // What the document says is kept if the font's own characters or one of the rules for the glyph
  // bear it out.
  if (said.size() == 1 && program_.GlyphOfCharacter(said[0]) == glyph) return std::u16string(said);
  if (auto const rules = rules_.find(glyph); rules != rules_.end()) {
    for (Rule const& rule : rules->second) {
      if (TextOf(rule, 0) == said) return std::u16string(said);
    }
  }
  std::u16string text = Find(glyph, 0);
  auto const isLetter = [](char16_t unit) { return IsIndian(unit) && unit != kVirama; };
  auto const letter = std::find_if(text.begin(), text.end(), isLetter);
  if (letter != text.end()) {
    // Find gives the Devanagari sign, not knowing the script. Next to U+0995 it becomes U+09CD.
    std::replace(text.begin(), text.end(), kVirama, InScriptOf(*letter, kVirama));
    return text;
  }
  // A vowel that is drawn before its letter has forms of several widths, which subsets do not know. They are said to be
  // that letter, and the "r" that stands above it to be the vowel.
  if (said.empty() || !IsIndian(said[0]) || said[0] >= kOriya) return std::u16string(said);
  constexpr double kMark = 0.05;  // ems
  // In the script of what is said: for U+0995 the vowel is U+09BF, and the "r" is U+09B0 U+09CD.
  std::u16string const vowel{InScriptOf(said[0], kVowelI)}, r{InScriptOf(said[0], kR), InScriptOf(said[0], kVirama)};
  if (program_.AdvanceOf(glyph) < kMark) return said == vowel ? r : std::u16string(said);
  // The letter has a glyph of its own, so this one is probably something else. Without any rules
  // the length of what is said has to do as a sign of a simple form.
  bool const isOther = IsIndianConsonant(said[0]) && program_.GlyphOfCharacter(said[0]),
             isForm = rules_.empty() ? said.size() == 1 || said == r : IsFormOfOne(glyph);
  return isOther && isForm ? vowel : std::u16string(said);
}
