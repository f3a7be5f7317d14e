#include "engine/words/actual_text.h"

#include <algorithm>
#include <cmath>

#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/objects/object.h"

std::optional<std::u16string> ActualTextOf(MarkedContent const& marked) {
  if (!marked.inlineEntries.empty()) {
    if (marked.inlineEntries.find("ActualText") == std::string_view::npos) return {};
    syntax::Lexer lexer(marked.inlineEntries);
    bool isNext = false;
    while (syntax::Token const token = lexer.Next()) {
      bool const isString =
          token.kind == syntax::TokenKind::LiteralString || token.kind == syntax::TokenKind::HexString;
      if (isNext && isString) return DecodeTextString(token.Bytes());
      isNext = token.kind == syntax::TokenKind::Name && token.Bytes() == "ActualText";
    }
    return {};
  }
  QorObj const text = IsNull(marked.properties) ? QorObj() : GetEntry(marked.properties, Names::ActualText);
  if (TypeOf(text) != ObjectType::String) return {};
  return DecodeTextString(GetString(text));
}

namespace {

constexpr char16_t kSoftHyphen = 0xAD;

// Glyphs of a page, and the text that takes their place.
struct Replacement {
  size_t first, last;
  std::u16string_view text;
};

Replacement DifferenceOf(std::vector<Glyph> const& glyphs, size_t from, std::u16string_view text) {
  size_t first = from, last = glyphs.size(), begin = 0, end = text.size();
  auto const fits = [&](Glyph const& glyph) { return glyph.length && glyph.length <= end - begin; };
  auto const isAt = [&](size_t place, Glyph const& glyph) {
    return text.compare(place, glyph.length, glyph.Text()) == 0;
  };
  while (first < last && fits(glyphs[first]) && isAt(begin, glyphs[first])) begin += glyphs[first++].length;
  while (first < last && fits(glyphs[last - 1]) && isAt(end - glyphs[last - 1].length, glyphs[last - 1])) {
    end -= glyphs[--last].length;
  }
  if (first == last && begin < end) {  // one of them stands for all that is left
    if (first > from) {
      begin -= glyphs[--first].length;
    } else {
      end += glyphs[last++].length;
    }
  }
  return {first, last, text.substr(begin, end - begin)};
}

void SetText(PageGlyphs& page, Glyph& glyph, std::u16string_view text) {
  glyph.text = page.texts.emplace_back(text).data();
  glyph.length = static_cast<uint16_t>(std::min<size_t>(text.size(), UINT16_MAX));
  glyph.kind = KindOf(text);
  glyph.isReplaced = true;
  page.Note(glyph.kind);
  // Browsers draw a blank for it, over which the next letter stands.
  if (glyph.kind == CharacterKind::Combining && IsJoiner(text[0])) glyph.end = glyph.next = glyph.start;
}

// For text without glyphs: a joiner draws nothing, but belongs to the letter before.
void AddJoiner(PageGlyphs& page, std::u16string_view text) {
  std::vector<Glyph>& glyphs = page.glyphs;
  if (glyphs.empty() || glyphs.back().kind == CharacterKind::Blank || KindOf(text) != CharacterKind::Combining) return;
  Glyph joiner = glyphs.back();
  joiner.start = joiner.end = joiner.next = (joiner.start + joiner.end) / 2;
  SetText(page, joiner, text);
  glyphs.push_back(joiner);
  if (!page.inks.empty()) page.inks.push_back(page.inks.back());
}

// Such glyphs show what is left of a letter, or a hyphen that the text leaves out, since its word goes on.
void TakeTextFrom(std::vector<Glyph>& glyphs, size_t first, size_t last) {
  if (first < last && last == glyphs.size() && glyphs.back().Text() == u"-") glyphs[--last].text = &kSoftHyphen;
  for (size_t i = first; i < last; i++) {
    glyphs[i].length = 0;
    glyphs[i].kind = CharacterKind::Other;
    glyphs[i].isReplaced = true;
  }
}

// One glyph for each line on which the replaced ones stand, with the words that find room there.
std::vector<Glyph> Share(PageGlyphs& page, Replacement const& part) {
  std::vector<Glyph> lines;
  for (size_t i = part.first; i < part.last; i++) {
    Glyph const& glyph = page.glyphs[i];
    GlyphLook const& look = page.looks[glyph.look];
    bool const follows = !lines.empty() && page.looks[lines.back().look].direction == look.direction &&
                         std::abs(lines.back().base - glyph.base) < look.size / 2 && glyph.end >= lines.back().start;
    if (!follows) {
      lines.push_back(glyph);
    } else {
      lines.back().start = std::min(lines.back().start, glyph.start);
      lines.back().end = std::max(lines.back().end, glyph.end);
      lines.back().next = std::max(lines.back().next, glyph.next);
    }
  }
  float width = 0;  // of this line and those after it
  for (Glyph const& line : lines) width += line.end - line.start;
  std::u16string_view text = part.text;
  size_t used = 0;
  while (used < lines.size() && !text.empty()) {
    Glyph& line = lines[used++];
    float const own = line.end - line.start;
    size_t size = text.size();
    if (used < lines.size() && width > 0) {
      size = text.find(u' ', static_cast<size_t>(own / width * static_cast<float>(text.size())));
    }
    size = std::min<size_t>({size, text.size() - 1, UINT16_MAX - 1}) + 1;
    SetText(page, line, text.substr(0, size));
    text.remove_prefix(size);
    width -= own;
  }
  lines.resize(used);
  return lines;
}

template <class Item>
void Exchange(std::vector<Item>& items, Replacement const& part, std::vector<Item> const& others) {
  auto const place = items.erase(items.begin() + part.first, items.begin() + part.last);
  items.insert(place, others.begin(), others.end());
}

// Keeps PageGlyphs::windows right where other glyphs take the place of some.
void MoveWindows(PageGlyphs& page, Replacement const& part, size_t others) {
  for (auto window = page.windows.rbegin(); window != page.windows.rend() && window->glyph > part.first; ++window) {
    size_t const glyph = window->glyph;
    bool const isBehind = glyph >= part.last;
    window->glyph = static_cast<uint32_t>(isBehind ? glyph - part.last + part.first + others : part.first);
  }
}

}  // namespace

void ReplaceGlyphs(PageGlyphs& page, size_t from, std::u16string_view text) {
  // Browsers draw a blank below the next letter where a word might have ended its line.
  bool const isBreak = !text.empty() && text.find_first_not_of(kSoftHyphen) == text.npos &&
                       std::all_of(page.glyphs.begin() + static_cast<std::ptrdiff_t>(from), page.glyphs.end(),
                                   [](Glyph const& glyph) { return glyph.kind == CharacterKind::Blank; });
  bool const hasInks = !page.inks.empty(), isHidden = isBreak || text.find_first_not_of(u' ') == text.npos;
  if (isHidden) {
    MoveWindows(page, {from, page.glyphs.size(), {}}, 0);
    page.glyphs.resize(from);
    if (hasInks) page.inks.resize(from);
    return;
  }
  if (from == page.glyphs.size()) return AddJoiner(page, text);
  Replacement const part = DifferenceOf(page.glyphs, from, text);
  if (part.text.empty()) return TakeTextFrom(page.glyphs, part.first, part.last);

  std::vector<Glyph> const shares = Share(page, part);
  if (hasInks) {
    Box around = Box::Empty();
    for (size_t i = part.first; i < part.last; i++) around.Add(page.inks[i]);
    std::vector<Box> inks;
    for (Glyph const& share : shares) inks.push_back({share.start, around.bottom, share.end, around.top});
    Exchange(page.inks, part, inks);
  }
  Exchange(page.glyphs, part, shares);
  MoveWindows(page, part, shares.size());
}
