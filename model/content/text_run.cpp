/*
 * Makes and changes single runs of text, and converts text states between doubles and the engine's
 * fixed-point record. A new run gets its font from FontFor, is built by NewRun and then receives
 * its exact matrix. Later reads and changes go straight to the engine's element, so a run object
 * caches nothing. Changes of text or font are refused for runs in composite fonts, before anything
 * is touched.
 */
#include "content/text_run.h"

#include <algorithm>

#include "engine/api/brio_support.h"
#include "engine/api/kx_extras.h"
#include "engine/api/zuridid_write.h"
#include "framework/core_text.h"

// ---- States ---------------------------------------------------------------------------------------------------------

void CTextState::Set(Fixed CoreTextStateRecord::*field, double value, TextStateMarks mark) {
  record_.*field = BrioSupport::DoubleToFixed(value);
  // The mark tells a value that was set, even to 0, from one left alone, for which new text takes
  // its default. Marks add up; setting one field leaves those of the others.
  record_.marks |= mark;
}

double CTextState::GetFontSize() const { return BrioSupport::FixedToFloat(record_.fontSize); }
void CTextState::SetFontSize(double size) { Set(&CoreTextStateRecord::fontSize, size, TextStateMarks::FontSize); }

double CTextState::GetCharacterSpacing() const { return BrioSupport::FixedToFloat(record_.characterSpacing); }
void CTextState::SetCharacterSpacing(double spacing) {
  Set(&CoreTextStateRecord::characterSpacing, spacing, TextStateMarks::CharacterSpacing);
}

double CTextState::GetWordSpacing() const { return BrioSupport::FixedToFloat(record_.wordSpacing); }
void CTextState::SetWordSpacing(double spacing) {
  Set(&CoreTextStateRecord::wordSpacing, spacing, TextStateMarks::WordSpacing);
}

double CTextState::GetHScale() const { return BrioSupport::FixedToFloat(record_.hScale); }
void CTextState::SetHScale(double scale) { Set(&CoreTextStateRecord::hScale, scale, TextStateMarks::HScale); }

double CTextState::GetTextRise() const { return BrioSupport::FixedToFloat(record_.rise); }
void CTextState::SetTextRise(double rise) { Set(&CoreTextStateRecord::rise, rise, TextStateMarks::TextRise); }

void CTextState::SetRenderMode(TextRenderMode mode) {
  // The mode is not a fixed-point number, so it can't go through Set and has to add its mark
  // itself.
  record_.renderMode = mode;
  record_.marks |= TextStateMarks::RenderMode;
}

// ---- Runs -----------------------------------------------------------------------------------------------------------

namespace {

CoreReference<CoreElement> NewRun(WString const& text, CoreFont font, CoreGraphicStateRecord const& state,
                                  CoreTextStateRecord const& textState, FixedMatrix const& matrix) {
  return CoreReference<CoreElement>(KXExtras::CreateTextRun(CoreText(text).Get(), font, &state, sizeof(state),
                                                            &textState, sizeof(textState), &matrix));
}

// The composite form of a font helps out, if the machine has the font. If not, the plain one tells what it lacks.
CoreFont FontFor(WString const& text, CFont const& font) {
  // The plain font stays if it is composite already, if it can show the whole text, or if the
  // machine has no such font. Only a simple font that lacks a character and is installed gives way
  // to the composite form.
  CoreFont const plain = font.GetPDEFont();
  bool const isEnough = ZURIdidRead::IsComposite(plain) || KXExtras::CanShowText(plain, CoreText(text).Get(), nullptr);
  return isEnough || !ZURIdidRead::GetSystemFont(plain) ? plain : font.GetPDEFontForUnicode();
}

std::vector<uint8_t> CodesOf(CoreElement run) {
  std::vector<uint8_t> codes(ZURIdidRead::GetRunByteCount(run));
  // The engine answers how many bytes it wrote, and the list is cut to that, so no unwritten ones
  // remain at its end.
  codes.resize(ZURIdidRead::GetRunBytes(run, codes.data(), uint32_t(codes.size())));
  return codes;
}

CoreGraphicStateRecord GraphicStateOfRun(CoreElement run) {
  CoreGraphicStateRecord state;
  ZURIdidRead::GetRunGraphicState(run, &state, sizeof(state));
  return state;
}

}  // namespace

CTextRun::CTextRun(WString const& text, CFont const& font, CGraphicState const& state, CTextState const& textState,
                   CMatrix const& matrix)
    : CElement(NewRun(text, FontFor(text, font), state.GetPDEGraphicState(), textState.GetCoreTextState(),
                      matrix.ToCoreMatrix())) {
  // NewRun passed the matrix in fixed point; this replaces the rounded values by the exact ones.
  SetMatrix(matrix);  // without rounding
}

CoreFont CTextRun::GetSimpleFont(char const* refusal) const {
  CoreFont const font = ZURIdidRead::GetRunFont(GetPDEElement());
  // Tests the font that the run has now. Callers that ignore the result call this for the
  // exception alone.
  Require(!ZURIdidRead::IsComposite(font), refusal);
  return font;
}

WString CTextRun::GetText() const {
  // Starts empty and is filled by the engine through its handle; const covers only the wrapper.
  CoreText const text;
  KXExtras::GetRunText(GetPDEElement(), text.Get());
  return text.ToWString();
}

void CTextRun::SetText(WString const& text) {
  GetSimpleFont("Can't change the text of a text item that uses a multibyte font");
  KXExtras::SetRunText(GetPDEElement(), CoreText(text).Get());
}

std::vector<uint8_t> CTextRun::GetRawText() const {
  std::vector<uint8_t> codes = CodesOf(GetPDEElement());
  // Zero bytes go wherever they stand, so the two-byte codes 00 41 00 42 come out as 41 42. The
  // result can't serve as codes to write back for composite fonts.
  codes.erase(std::remove(codes.begin(), codes.end(), 0), codes.end());
  return codes;
}

CFont CTextRun::GetFont() const { return CFont(AddCoreReference(ZURIdidRead::GetRunFont(GetPDEElement()))); }

void CTextRun::SetFont(CFont const& font) {
  CoreFont const newFont = font.GetPDEFont();
  // One of the machine grows with its text, others may have no more than they show.
  bool const canGrow = !font.IsFromDoc();
  // An embedded font from a document is refused, since it may lack the letters that this run
  // needs. One that is not from a document passes even if embedded.
  Require(canGrow || !ZURIdidRead::IsFontEmbedded(newFont), "Cannot use a font which is already embedded.");
  CoreFontRecord info;
  ZURIdidRead::GetFontInfo(newFont, &info, sizeof(info));
  // Simple fonts pass with no named encoding or with one of the two standard ones; a font with
  // other names for its codes is refused.
  bool const isKnown = info.encoding == Atom::None || info.encoding == Core::MakeAtom("WinAnsiEncoding") ||
                       info.encoding == Core::MakeAtom("MacRomanEncoding");
  Require(isKnown, "Font is of an unsupported encoding.");
  // The last check concerns the font to be replaced, not the new one. The run changes only after
  // all checks have passed, so a refusal leaves it as it was.
  GetSimpleFont("Can't change the font of a text item that uses a multibyte font");
  ZURIdidWrite::SetRunFont(GetPDEElement(), newFont);
}

std::unique_ptr<CGraphicState> CTextRun::GetGraphicState() const {
  return std::make_unique<CGraphicState>(GraphicStateOfRun(GetPDEElement()));
}

void CTextRun::SetGraphicState(CGraphicState const* state) {
  Require(state, "Attempt to set null GraphicState");
  // The engine reads the state through a pointer and a size, so the record needs a variable that
  // lasts for the call.
  CoreGraphicStateRecord const record = state->GetPDEGraphicState();
  ZURIdidWrite::SetRunGraphicState(GetPDEElement(), &record, sizeof(record));
}

CTextState CTextRun::GetTextState() const {
  CoreTextStateRecord state;
  ZURIdidRead::GetRunTextState(GetPDEElement(), &state, sizeof(state));
  return CTextState(state);
}

double CTextRun::GetAdvance() const {
  std::vector<uint8_t> const codes = CodesOf(GetPDEElement());
  CoreFont const font = ZURIdidRead::GetRunFont(GetPDEElement());
  // Widths come in thousandths of the font size: a sum of 2500 at size 12 gives 30.
  return GetTextState().GetFontSize() * ZURIdidRead::GetTextWidth(font, codes.data(), uint32_t(codes.size())) / 1000;
}
