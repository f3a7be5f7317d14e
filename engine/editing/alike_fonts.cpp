/*
 * Groups fonts whose entries, Name aside, read the same as text, then gives a whole group the
 * entries of its first font. FindAlikeFonts also gathers the codes shown in each group. Changes
 * made to the first font after that reach the others through UseFirst.
 */
#include "engine/editing/alike_fonts.h"

#include <functional>
#include <map>
#include <set>
#include <string>
#include <tuple>

#include "engine/base/names.h"
#include "engine/content/spelling.h"
#include "engine/objects/object.h"

namespace {

// What the font is called on its page says nothing of it.
void ForEachFact(QorObj font, std::function<void(Atom key, QorObj value)> const& procedure) {
  EnumerateEntries(font, [&](QorObj key, QorObj value) {
    if (GetName(key) != Names::Name) procedure(GetName(key), value);
    return true;
  });
}

std::string FactsOf(QorObj font) {
  std::string text;
  ForEachFact(font, [&](Atom key, QorObj value) {
    text += std::string(AtomText(key)) + ' ';
    // An indirect value counts by its number, so equal contents in two separate objects keep fonts
    // apart.
    text += IsIndirect(value) ? std::to_string(GetNumber(value)) + " R " : SpellObject(value).text + ' ';
  });
  return text;
}

}  // namespace

std::vector<AlikeFonts> FindAlikeFonts(std::vector<QorObj> const& fonts, ShownCodes const& shown) {
  std::vector<AlikeFonts> all;
  std::map<std::string, size_t> places;
  std::set<std::tuple<size_t, uint32_t, uint32_t>> known;  // codes, each with the place of its fonts
  for (QorObj const font : fonts) {
    // A known text keeps its place, a new one gets the next: texts A, B, A give 0, 1, 0.
    size_t const place = places.emplace(FactsOf(font), all.size()).first->second;
    if (place == all.size()) all.emplace_back();
    all[place].fonts.push_back(font);
    for (FontCode const code : shown.Of(font)) {
      if (known.emplace(place, code.size, code.value).second) all[place].codes.push_back(code);
    }
  }
  return all;
}

void UseFirst(AlikeFonts const& alike) {
  QorObj const first = alike.fonts[0];
  if (alike.fonts.size() == 1) return;
  // Made indirect first, so that the fonts share one array below.
  QorObj const widths = GetEntry(first, Names::Widths);
  if (IsArray(widths) && !IsIndirect(widths))
    PutEntry(first, Names::Widths, Copy(widths, GetStore(first), Indirect::Yes));
  for (size_t i = 1; i < alike.fonts.size(); i++) {
    QorObj const font = alike.fonts[i];
    // Removes what the first font lacks; putting entries alone would leave it behind.
    ForEachFact(font, [&](Atom key, QorObj) {
      if (!HasEntry(first, key)) RemoveEntry(font, key);
    });
    ForEachFact(first, [&](Atom key, QorObj value) { PutEntry(font, key, value); });
  }
}
