// Text elements and their runs.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <optional>
#include <set>

#include "engine/api/kx_extras.h"
#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "engine/editing/element_handles.h"
#include "engine/editing/lettering.h"
#include "engine/editing/records.h"
#include "engine/editing/text_direction.h"
#include "engine/fonts/made_font.h"

namespace {

// A run, or a character in it.
struct Place {
  TextRun& run;
  std::optional<TextRun::Character> character;  // none: the whole run
  Matrix matrix;                                // of the run, moved to the character
};

TextElement::CharacterPlace FindCharacter(TextElement& text, int32_t index) {
  if (index < 0) Fail(EngineError::BadIndex);
  return text.FindCharacter(static_cast<size_t>(index));
}

Place Find(CoreElement handle, TextSelector what, int32_t index) {
  TextElement& text = As<TextElement>(handle);
  if (!Has(what, TextSelector::Character)) {
    if (index < 0 || static_cast<size_t>(index) >= text.runs.size()) Fail(EngineError::BadIndex);
    TextRun& run = *text.runs[index];
    return {run, {}, run.matrix};
  }
  TextElement::CharacterPlace const place = FindCharacter(text, index);
  TextRun& run = *text.runs[place.run];
  TextRun::Character const& character = text.At(place);
  Matrix matrix = run.matrix;
  matrix.e = character.glyph.e;
  matrix.f = character.glyph.f;
  return {run, character, matrix};
}

// In the space of the place.
Box OwnBox(Place const& place, BoxHeight height) {
  return place.character ? place.run.BoxOf({*place.character}, place.matrix, height) : place.run.OwnBox(height);
}

bool Contains(Place const& place, Point point) {
  std::optional<Matrix> const back = place.matrix.Inverse();
  return back && OwnBox(place, BoxHeight::OfOneLine).Contains((*back)(point));
}

// Whether the turned box and the upright one share a point: no side of either keeps them apart.
bool Meets(Place const& place, Box const& rect) {
  Box const own = OwnBox(place, BoxHeight::OfOneLine);
  std::optional<Matrix> const back = place.matrix.Inverse();
  if (own.IsEmpty() || rect.IsEmpty() || !back) return false;
  return !own.Transformed(place.matrix).Intersection(rect).IsEmpty() &&
         !rect.Transformed(*back).Intersection(own).IsEmpty();
}

void GetMatrix(CoreElement text, TextSelector what, int32_t index, FixedMatrix* matrix) {
  if (!matrix) Fail(EngineError::BadArgument);
  *matrix = ToFixed(Find(text, what, index).matrix);
}

void SetMatrix(CoreElement handle, int32_t index, FixedMatrix const* matrix) {
  if (!matrix) Fail(EngineError::BadArgument);
  TextRun& run = Find(handle, TextSelector::Run, index).run;
  run.SetMatrix(FromFixed(*matrix, run.matrix));
}

// Codes that an old and a new text share.
struct Stretch {
  size_t old, now, size;
};

// The longest one, then those on both sides of it. Two or three equal letters say nothing.
void FindStretches(std::string_view old, std::string_view now, Stretch start, std::vector<Stretch>& found) {
  constexpr size_t kShortest = 4, kMostWork = 1 << 20;
  if (std::min(old.size(), now.size()) < kShortest || old.size() * now.size() > kMostWork) return;
  Stretch longest{0, 0, 0};
  std::vector<size_t> lengths(now.size() + 1);  // of what is equal up to here, one more to the right
  for (size_t i = 0; i < old.size(); i++) {
    for (size_t j = now.size(); j-- > 0;) {
      lengths[j + 1] = old[i] == now[j] ? lengths[j] + 1 : 0;
      if (lengths[j + 1] > longest.size) longest = {i + 1 - lengths[j + 1], j + 1 - lengths[j + 1], lengths[j + 1]};
    }
  }
  if (longest.size < kShortest) return;
  FindStretches(old.substr(0, longest.old), now.substr(0, longest.now), start, found);
  found.push_back({start.old + longest.old, start.now + longest.now, longest.size});
  size_t const oldEnd = longest.old + longest.size, nowEnd = longest.now + longest.size;
  FindStretches(old.substr(oldEnd), now.substr(nowEnd), {start.old + oldEnd, start.now + nowEnd, 0}, found);
}

std::vector<Stretch> SharedStretches(std::string_view old, std::string_view now) {
  if (old.size() == now.size()) {  // single letters that change leave the others where they are
    size_t same = 0;
    for (size_t i = 0; i < old.size(); i++) same += old[i] == now[i];
    if (same * 2 > old.size()) return {{0, 0, old.size()}};
  }
  size_t const shorter = std::min(old.size(), now.size());
  size_t begin = 0, end = 0;
  while (begin < shorter && old[begin] == now[begin]) begin++;
  while (end < shorter - begin && old[old.size() - 1 - end] == now[now.size() - 1 - end]) end++;
  std::vector<Stretch> found{{0, 0, begin}};
  FindStretches(old.substr(begin, old.size() - begin - end), now.substr(begin, now.size() - begin - end),
                {begin, begin, 0}, found);
  found.push_back({old.size() - end, now.size() - end, end});
  return found;
}

// The codes but for those that the old text has before others: these keep the widths that it was set with, even where
// the font says none, as for blanks that are as wide as the word spacing.
std::string WithoutOldCodes(Font const& font, std::string_view codes, std::string_view old) {
  std::set<uint32_t> known;
  while (!old.empty()) {
    FontCode const code = font.Next(old);
    if (!old.empty()) known.insert(code.value);
  }
  std::string others;
  while (!codes.empty()) {
    std::string_view const rest = codes;
    if (!known.count(font.Next(codes).value)) others += rest.substr(0, rest.size() - codes.size());
  }
  return others;
}

// The codes that stay keep what stands between them, such as the blanks of justified text, unless the new ones bring a
// blank there.
void ReplaceCodes(TextRun& run, std::string_view codes) {
  std::string const old = run.Codes();
  bool const isSimple = run.state->text.font && run.state->text.font->Type() != FontKind::Composite;
  std::vector<Stretch> stretches{{0, 0, 0}, {old.size(), codes.size(), 0}};
  if (isSimple) stretches = SharedStretches(old, codes);  // codes of several bytes could be cut
  auto const isNewBlank = [&](size_t i) {
    return i < codes.size() && codes[i] == ' ' &&
           std::none_of(stretches.begin(), stretches.end(), [&](Stretch const& one) {
             return i >= one.now && i < one.now + one.size && old[i - one.now + one.old] == ' ';
           });
  };
  std::vector<TextRun::Piece> pieces;
  size_t place = 0, taken = 0;
  auto stretch = stretches.begin();
  for (TextRun::Piece const& piece : run.pieces) {
    place += piece.string.size();
    while (place > stretch->old + stretch->size) ++stretch;  // the last one ends with the text
    if (place < stretch->old) continue;
    size_t const next = stretch->now + place - stretch->old;
    bool const isDouble = piece.adjustment < 0 && (isNewBlank(next) || (next && isNewBlank(next - 1)));
    pieces.push_back({std::string(codes.substr(taken, next - taken)), isDouble ? 0 : piece.adjustment});
    taken = next;
  }
  if (taken < codes.size()) pieces.push_back({std::string(codes.substr(taken)), 0});
  run.pieces = std::move(pieces);
  run.NoteEdit();
  Ref<Font> const& font = run.state->text.font;
  if (!font || codes == old) return;
  if (Ref<Font> shown = FontForNewText(font, std::string_view(WithoutOldCodes(*font, codes, old))); shown != font) {
    run.ChangeState().text.font = std::move(shown);
  }
}

// ---- New codes ------------------------------------------------------------------------------------------------------

std::u16string TextOf(Font const& font, std::string_view codes) {
  std::u16string text;
  while (!codes.empty()) text += font.TextOf(font.Next(codes));
  return text;
}

// As its dictionary is now. Embedding, which archives also want when they are saved, leaves fonts of files the letters
// that are shown, and callers may hold them from before.
Ref<Font> AsItIsNow(Ref<Font> font) {
  bool const isOfFile = !SystemFontOf(*font) && Document::Find(font->Dictionary());
  return isOfFile ? Font::Of(font->Dictionary()) : font;
}

Ref<Font> FontOf(CoreFont handle) { return AsItIsNow(Ref<Font>(&CountedOf<Font>(handle))); }

// Raises CharacterMissing, which names the first character that the font lacks.
std::string Encode(Font const& font, std::u16string_view text) {
  size_t missing = 0;
  std::optional<std::string> codes = font.Encode(text, &missing);
  if (codes) return *std::move(codes);
  CheckRights(font);
  char32_t const character = CharacterAt(text, missing);
  char number[16];
  std::snprintf(number, sizeof number, "U+%04X", static_cast<unsigned>(character));
  std::string spelled;
  if (character > 0x20) spelled = " (" + Utf16ToUtf8(text.substr(missing, character < 0x10000 ? 1 : 2)) + ")";
  Fail(EngineError::CharacterMissing, number + spelled);
}

// The codes for a new text. What stays at both ends keeps its own: others that mean the same may look different, and
// some that mean nothing are blanks.
std::string CodesFor(std::u16string_view text, Font const& font, std::string const& old) {
  std::vector<std::u16string_view> meanings;
  std::vector<size_t> places{0};  // before each, and the end
  for (std::string_view rest = old; !rest.empty(); places.push_back(old.size() - rest.size())) {
    meanings.push_back(font.TextOf(font.Next(rest)));
  }
  size_t begin = 0, end = meanings.size(), firstChanged = 0, lastChanged = end;
  for (; begin < end && text.substr(0, meanings[begin].size()) == meanings[begin]; begin++) {
    text.remove_prefix(meanings[begin].size());
    if (!meanings[begin].empty()) firstChanged = begin + 1;
  }
  if (begin == end && text.empty()) return old;
  for (; begin < end && text.size() >= meanings[end - 1].size(); end--) {
    std::u16string_view const last = meanings[end - 1];
    if (text.substr(text.size() - last.size()) != last) break;
    text.remove_suffix(last.size());
    if (!last.empty()) lastChanged = end - 1;
  }
  return old.substr(0, places[firstChanged]) + Encode(font, text) + old.substr(places[lastChanged]);
}

std::u16string TextOf(CoreGlyphRunRecord const& run, CoreGlyphRecord const& glyph) {
  if (glyph.unicodeCount) Need(glyph.unicodeIndexes);
  std::u16string text;
  for (uint32_t i = 0; i < glyph.unicodeCount; i++) {
    if (glyph.unicodeIndexes[i] >= run.unicodeCount) Fail(EngineError::BadArgument);
    AppendUtf16(text, run.unicodes[glyph.unicodeIndexes[i]]);
  }
  return text;
}

std::string Encode(Font const& font, CoreGlyphRunRecord const* run) {
  Need(run);
  if (run->glyphCount) Need(run->glyphs);
  if (run->unicodeCount) Need(run->unicodes);
  std::string codes;
  for (uint32_t i = 0; i < run->glyphCount; i++) {
    uint32_t const glyph = run->glyphs[i].glyph;
    if (glyph > 0xFFFF) Fail(EngineError::BadArgument);
    // The codes of a file's font are the numbers, if it has an Identity map.
    if (SystemFontOf(font)) {
      std::u16string const text = TextOf(*run, run->glyphs[i]);
      codes += CodeOfGlyph(font, glyph, text.empty() ? std::nullopt : std::optional<std::u16string_view>(text));
    } else {
      codes += {static_cast<char>(glyph >> 8), static_cast<char>(glyph)};
    }
  }
  return codes;
}

template <class Record>
void NeedRecord(Record const* record, uint32_t size) {
  if (!record || size != sizeof *record) Fail(EngineError::BadArgument);
}

// What callers give with new text.
struct RunStyle {
  CoreFont font;
  CoreGraphicStateRecord const* graphicState;
  uint32_t graphicStateSize;
  CoreTextStateRecord const* textState;
  uint32_t textStateSize;
  FixedMatrix const* matrix;
};

// Word spacing follows the one-byte code 32 alone. Blanks with other codes, as in composite fonts, get a gap instead.
std::vector<TextRun::Piece> SpaceWords(std::string_view codes, TextState const& text) {
  double const gap = text.size != 0 ? -1000 * text.wordSpacing / text.size : 0;
  std::vector<TextRun::Piece> pieces{{}};
  while (!codes.empty()) {
    std::string_view const rest = codes;
    FontCode const code = text.font->Next(codes);
    pieces.back().string += rest.substr(0, rest.size() - codes.size());
    if (gap == 0 || Font::IsBlank(code) || text.font->TextOf(code) != u" ") continue;
    pieces.back().adjustment = gap;
    if (!codes.empty()) pieces.push_back({});
  }
  return pieces;
}

// `encode` answers the codes in the font.
template <class EncodeCodes>
Ref<TextRun> NewRun(RunStyle const& style, EncodeCodes encode) {
  NeedRecord(style.graphicState, style.graphicStateSize);
  NeedRecord(style.textState, style.textStateSize);
  Need(style.matrix);
  auto run = MakeRef<TextRun>();
  GraphicState& state = run->ChangeState();
  state.text.font = FontOf(style.font);
  FromRecord(*style.textState, state.text);
  std::string const codes = encode(*state.text.font);
  run->pieces = SpaceWords(codes, state.text);
  state.text.font = FontForNewText(state.text.font, codes);
  run->TakeState(*style.graphicState);
  run->SetMatrix(FromFixed(*style.matrix));
  return run;
}

Ref<TextRun> NewRun(RunStyle const& style, CoreTextHandle text) {
  return NewRun(style, [&](Font const& font) { return Encode(font, TextOf(text)); });
}

void Insert(TextElement& text, int32_t after, Ref<TextRun> run) {
  text.Insert(IndexAfter(text.runs, after), std::move(run));
}

// The run shows the same text in another font.
void SetFont(TextRun& run, Ref<Font> font) {
  if (font == run.state->text.font) return;
  std::vector<TextRun::Piece> pieces = run.pieces;
  std::string codes;
  for (TextRun::Piece& piece : pieces) {
    piece.string = Encode(*font, TextOf(*run.state->text.font, piece.string));
    codes += piece.string;
  }
  run.ChangeState().text.font = FontForNewText(font, codes);
  run.pieces = std::move(pieces);
}

CoreElement CreateTextInBox(CoreTextHandle text, Atom fontName, CoreTextBoxRecord const* record) {
  Need(record);
  Need(record->state);
  Ref<Font> const font = FontCalled(AtomText(fontName));
  if (!font) return {};
  TextSetting setting;
  setting.size = record->fontSize;
  setting.align = record->align;
  FromRecord(*record->state, setting.state);
  Lettering const lettering(TextOf(text), font);
  Box box{record->left, record->top, record->left + record->width, record->top};
  if (setting.size > 0) box.top -= lettering.Overshoot(setting.size, record->width);
  return GiveOut<CoreElement>(lettering.Set(box, setting));
}

void FillNewTextSlots() {
  Fill(ZURIdidWrite::CreateTextInBox, &CreateTextInBox);
  Fill(KXExtras::CanShowText, [](CoreFont font, CoreTextHandle handle, int32_t* firstMissing) {
    std::u16string const& text = TextOf(handle);
    size_t missing = 0;
    bool const canShow = font ? FontOf(font)->Encode(text, &missing).has_value() : text.empty();
    if (!canShow && firstMissing) *firstMissing = static_cast<int32_t>(missing);
    return Bool16(canShow);
  });
  Fill(KXExtras::OrderText, [](CoreTextHandle line) { TextOf(line) = OrderFromLeft(TextOf(line)); });
  Fill(KXExtras::CreateTextRun, [](CoreTextHandle text, CoreFont font, CoreGraphicStateRecord const* graphicState,
                                   uint32_t graphicStateSize, CoreTextStateRecord const* textState,
                                   uint32_t textStateSize, FixedMatrix const* matrix) {
    return GiveOut<CoreElement>(NewRun({font, graphicState, graphicStateSize, textState, textStateSize, matrix}, text));
  });
  Fill(KXExtras::AddTextRun,
       [](CoreElement element, int32_t, int32_t after, CoreTextHandle text, CoreFont font,
          CoreGraphicStateRecord const* graphicState, uint32_t graphicStateSize, CoreTextStateRecord const* textState,
          uint32_t textStateSize, FixedMatrix const* matrix) {
         Insert(As<TextElement>(element), after,
                NewRun({font, graphicState, graphicStateSize, textState, textStateSize, matrix}, text));
       });
  Fill(ZURIdidWrite::InsertGlyphs, [](CoreElement element, uint32_t, int32_t after, CoreGlyphRunRecord const* glyphs,
                                      CoreFont font, CoreGraphicStateRecord const* graphicState,
                                      uint32_t graphicStateSize, CoreTextStateRecord const* textState,
                                      uint32_t textStateSize, FixedMatrix const* matrix, void const*) {
    Insert(As<TextElement>(element), after,
           NewRun({font, graphicState, graphicStateSize, textState, textStateSize, matrix}, [&](Font const& shown) {
             if (shown.Type() != FontKind::Composite) Fail(EngineError::BadArgument);
             return Encode(shown, glyphs);
           }));
  });
  Fill(ZURIdidWrite::SetRunFont, [](CoreElement run, CoreFont font) { SetFont(As<TextRun>(run), FontOf(font)); });
  Fill(KXExtras::GetRunText, [](CoreElement handle, CoreTextHandle text) {
    TextRun const& run = As<TextRun>(handle);
    Ref<Font> const& font = run.state->text.font;
    TextOf(text) = font ? TextOf(*font, run.Codes()) : std::u16string();
  });
  Fill(KXExtras::SetRunText, [](CoreElement handle, CoreTextHandle text) {
    TextRun& run = As<TextRun>(handle);
    Need(run.state->text.font.Get());
    if (Ref<Font> now = AsItIsNow(run.state->text.font); now != run.state->text.font) {
      run.ChangeState().text.font = std::move(now);
    }
    ReplaceCodes(run, CodesFor(TextOf(text), *run.state->text.font, run.Codes()));
  });
  Fill(ZURIdidRead::GetTextWidth, [](CoreFont handle, uint8_t const* bytes, uint32_t length) {
    Font const& font = CountedOf<Font>(handle);
    if (length) Need(bytes);
    double width = 0;
    for (std::string_view codes(reinterpret_cast<char const*>(bytes), length); !codes.empty();) {
      width += font.WidthOf(font.Next(codes));
    }
    return static_cast<int32_t>(std::lround(std::clamp(width * 1000, -1e9, 1e9)));
  });
}

}  // namespace

void FillTextElementSlots() {
  FillNewTextSlots();
  Fill(ZURIdidWrite::CreateText, [] { return GiveOut<CoreElement>(MakeRef<TextElement>()); });
  Fill(ZURIdidRead::GetRunCount,
       [](CoreElement text) { return static_cast<int32_t>(As<TextElement>(text).runs.size()); });
  Fill(ZURIdidRead::GetRun, [](CoreElement text, int32_t index) {
    return Borrow<CoreElement>(Ref<TextRun>(&Find(text, TextSelector::Run, index).run));
  });
  Fill(ZURIdidRead::GetCharCount,
       [](CoreElement text) { return static_cast<int32_t>(As<TextElement>(text).CountCharacters()); });
  Fill(ZURIdidRead::GetRunOfChar, [](CoreElement text, int32_t index) {
    return static_cast<int32_t>(FindCharacter(As<TextElement>(text), index).run);
  });
  Fill(ZURIdidRead::GetTextBox, [](CoreElement text, TextSelector what, int32_t index, FixedRect* box) {
    if (!box) Fail(EngineError::BadArgument);
    Place const place = Find(text, what, index);
    Box const own = OwnBox(place, BoxHeight::OfFont);
    *box = ToFixed(Has(what, TextSelector::OwnSpace) ? own : own.Transformed(place.matrix));
  });
  Fill(ZURIdidRead::GetTextFont, [](CoreElement text, TextSelector what, int32_t index) {
    return Borrow<CoreFont>(Find(text, what, index).run.state->text.font);
  });
  Fill(ZURIdidRead::GetItemMatrix, &GetMatrix);
  Fill(ZURIdidRead::GetTextMatrix, &GetMatrix);
  Fill(ZURIdidRead::GetTextAdvance, [](CoreElement text, TextSelector what, int32_t index, FixedPoint* advance) {
    if (!advance) Fail(EngineError::BadArgument);
    Place const place = Find(text, what, index);
    Point whole;
    if (place.character) {
      whole = place.character->advance;
    } else if (place.run.state->text.font) {
      place.run.Show([&](ShownText const& shown) { whole = shown.matrix.Direction(shown.Advance()); });
    }
    std::optional<Matrix> const back = place.matrix.Inverse();
    *advance = ToFixed(Has(what, TextSelector::InContentSpace) || !back ? whole : back->Direction(whole));
  });
  Fill(ZURIdidRead::HitsPoint, [](CoreElement text, TextSelector what, int32_t index, FixedPoint point) {
    return Bool16(Contains(Find(text, what, index), FromFixed(point)));
  });
  Fill(ZURIdidRead::HitsRect, [](CoreElement text, TextSelector what, int32_t index, FixedRect const* rect) {
    if (!rect) Fail(EngineError::BadArgument);
    return Bool16(Meets(Find(text, what, index), FromFixed(*rect)));
  });
  Fill(ZURIdidWrite::SetItemMatrix, &SetMatrix);
  Fill(ZURIdidWrite::SetTextMatrix, &SetMatrix);
  Fill(ZURIdidWrite::SetItemMatrixDouble, [](CoreElement text, int32_t run, DoubleMatrix const* matrix) {
    if (!matrix) Fail(EngineError::BadArgument);
    Find(text, TextSelector::Run, run).run.SetMatrix(FromDoubles(*matrix));
  });

  Fill(ZURIdidWrite::InsertRun, [](CoreElement text, int32_t after, CoreElement run) {
    Insert(As<TextElement>(text), after, Ref<TextRun>(&As<TextRun>(run)));
  });
  Fill(ZURIdidWrite::RemoveRuns, [](CoreElement handle, int32_t index, int32_t count) {
    TextElement& text = As<TextElement>(handle);
    CheckRange(text.runs, index, count);
    text.Remove(index, count);
  });
  Fill(ZURIdidWrite::SplitRun, [](CoreElement handle, int32_t index) {
    TextElement& text = As<TextElement>(handle);
    text.SplitBefore(FindCharacter(text, index));
  });

  Fill(ZURIdidRead::GetRunFont, [](CoreElement run) { return Borrow<CoreFont>(As<TextRun>(run).state->text.font); });
  Fill(ZURIdidRead::GetRunMatrix, [](CoreElement run, uint32_t, FixedMatrix* matrix) {
    if (!matrix) Fail(EngineError::BadArgument);
    *matrix = ToFixed(As<TextRun>(run).matrix);
  });
  Fill(ZURIdidWrite::SetRunMatrix, [](CoreElement run, FixedMatrix const* matrix) {
    if (!matrix) Fail(EngineError::BadArgument);
    As<TextRun>(run).SetMatrix(FromFixed(*matrix));
  });
  Fill(ZURIdidRead::GetRunTextState, [](CoreElement run, CoreTextStateRecord* state, uint32_t size) {
    if (!state || size != sizeof *state) Fail(EngineError::BadArgument);
    *state = ToRecord(As<TextRun>(run).state->text);
  });
  Fill(ZURIdidRead::GetRunGraphicState, [](CoreElement run, CoreGraphicStateRecord* state, uint32_t size) {
    if (!state || size != sizeof *state) Fail(EngineError::BadArgument);
    *state = RecordOf(As<TextRun>(run));
  });
  Fill(ZURIdidWrite::SetRunGraphicState, [](CoreElement handle, CoreGraphicStateRecord const* record, uint32_t size) {
    if (!record || size != sizeof *record) Fail(EngineError::BadArgument);
    As<TextRun>(handle).TakeState(*record);
  });
  Fill(ZURIdidRead::GetRunByteCount,
       [](CoreElement run) { return static_cast<uint32_t>(As<TextRun>(run).Codes().size()); });
  Fill(ZURIdidRead::GetRunBytes, [](CoreElement run, uint8_t* buffer, uint32_t length) {
    std::string const codes = As<TextRun>(run).Codes();
    return buffer ? static_cast<uint32_t>(codes.copy(reinterpret_cast<char*>(buffer), length)) : 0;
  });
  Fill(ZURIdidWrite::SetRunBytes, [](CoreElement handle, uint8_t const* bytes, uint32_t length) {
    if (length && !bytes) Fail(EngineError::BadArgument);
    ReplaceCodes(As<TextRun>(handle), {reinterpret_cast<char const*>(bytes), length});
  });
}
