/*
 * Finds the glyphs drawn beside one that holds the text of several, and adds a glyph without text
 * that spans them. RoomOf measures the text to share, FindRoom grows a run to both sides of the
 * glyph and remembers it, and AddRoom appends the new glyph to the page. Later requests within a
 * known run get the same room, so a run adds one glyph at most.
 */
#include "engine/words/line_texts.h"

#include <algorithm>
#include <cmath>

namespace {

// Doubles have no text either, but lost it because another glyph repeats them, so their places do
// not count.
bool IsSilent(Glyph const& glyph) { return !glyph.length && !glyph.isReplaced && glyph.kind != CharacterKind::Double; }

// How much of a glyph's text may belong to others, too: up to the last letter that is read from right to left, or the
// blank behind it.
uint16_t CommonLength(Glyph const& glyph) {
  if (glyph.length < 2 || glyph.isReplaced) return 0;
  uint16_t length = 0;
  bool hasRightToLeft = false;
  for (uint16_t i = 0; i < glyph.length; i++) {
    CharacterKind const kind = KindOf(char32_t{glyph.text[i]});
    // Kinds RightToLeft, Blank, Other give 2: the last unit stays with the glyph itself.
    if (kind != CharacterKind::Other) length = i + 1;
    hasRightToLeft = hasRightToLeft || kind == CharacterKind::RightToLeft;
  }
  return hasRightToLeft ? length : 0;
}

}  // namespace

bool LineTexts::IsBesideNext(uint32_t glyph) const {
  Glyph const &one = page_.glyphs[glyph], &next = page_.glyphs[glyph + 1];
  GlyphLook const &look = page_.looks[one.look], &nextLook = page_.looks[next.look];
  float const size = std::max(look.size, nextLook.size);
  // The next glyph may stand on either side, and overlapping ones give a negative gap. At size 10,
  // a gap below 20 passes.
  return look.direction == nextLook.direction && std::abs(one.base - next.base) < size / 2 &&
         std::max(next.start - one.end, one.start - next.end) < size * 2;
}

template <class Belongs>
uint32_t LineTexts::FindRoom(Runs& known, uint32_t glyph, Belongs belongs) {
  // Ends are exclusive: a run from 4 to 9 has glyph 8, but not 9.
  auto const next = known.upper_bound(glyph);
  if (next != known.begin() && std::prev(next)->second.end > glyph) return std::prev(next)->second.room;
  // The limit `count_` keeps rooms added earlier from being taken for neighbours.
  uint32_t begin = glyph, end = glyph + 1;
  while (begin > 0 && IsBesideNext(begin - 1) && belongs(page_.glyphs[begin - 1])) begin--;
  while (end < count_ && IsBesideNext(end - 1) && belongs(page_.glyphs[end])) end++;
  return known.emplace(begin, Run{end, AddRoom(begin, end)}).first->second.room;
}

uint32_t LineTexts::AddRoom(uint32_t begin, uint32_t end) {
  auto const widthOf = [&](uint32_t glyph) { return page_.glyphs[glyph].end - page_.glyphs[glyph].start; };
  uint32_t widest = kNone;  // of those that draw something, but have no text: a letter rather than a mark above others
  for (uint32_t i = begin; i < end; i++) {
    Glyph const& glyph = page_.glyphs[i];
    if (!IsSilent(glyph) || glyph.kind != CharacterKind::Other) continue;
    if (widest == kNone || widthOf(i) > widthOf(widest)) widest = i;
  }
  if (widest == kNone) return kNone;
  Glyph room = page_.glyphs[widest];
  Box ink = Box::Empty();
  for (uint32_t i = begin; i < end; i++) {
    Glyph const& glyph = page_.glyphs[i];
    if (!IsSilent(glyph) && !CommonLength(glyph)) continue;
    room.start = std::min(room.start, glyph.start);
    room.end = std::max(room.end, glyph.end);
    if (!page_.inks.empty()) ink.Add(page_.inks[i]);
  }
  // Inks share the numbers of glyphs, so both must grow together. This may move the glyphs, and
  // references to them end here.
  page_.glyphs.push_back(room);
  if (!page_.inks.empty()) page_.inks.push_back(ink);
  return static_cast<uint32_t>(page_.glyphs.size() - 1);
}

LineTexts::Room LineTexts::RoomOf(uint32_t glyph) {
  uint16_t const length = CommonLength(page_.glyphs[glyph]);
  if (!length) return {glyph};
  // Several words may stand anywhere on the line.
  bool const isOfWords = page_.glyphs[glyph].Text().find(u' ') != std::u16string_view::npos;
  uint32_t const room =
      isOfWords ? FindRoom(lines_, glyph, [](Glyph const&) { return true; })
                : FindRoom(parts_, glyph, [](Glyph const& other) { return IsSilent(other) || CommonLength(other); });
  return room == kNone ? Room{glyph} : Room{room, length};
}
