/*
 * Edits and measures a text element through the engine, which keeps the runs; the object has no
 * list of its own. The engine takes matrices in fixed point, so exact ones are set and read on the
 * runs themselves. SetMatrix, Translate, Rotate and Scale first read the matrix of the first run,
 * then rewrite the runs one by one through ChangeMatrices.
 */
#include "content/text.h"

#include <algorithm>
#include <cmath>

#include "engine/api/brio_support.h"
#include "engine/api/zuridid_write.h"

CText::CText() : ElementKind(CoreReference<CoreElement>(ZURIdidWrite::CreateText())) {}

// ---- Runs -----------------------------------------------------------------------------------------------------------

CTextRun CText::GetRun(int32_t index) const {
  // The text goes on holding this element, so the new object adds a reference of its own. The
  // constructor above adds none, as it takes over an element just created.
  return CTextRun(AddCoreReference(ZURIdidRead::GetRun(GetPDEElement(), index)));
}

void CText::AddRun(CTextRun const& run) {
  ZURIdidWrite::InsertRun(GetPDEElement(), GetNumberOfRuns(), run.GetPDEElement());
}

void CText::AddRun(CTextRun const& run, int32_t index) {
  Require(index >= 0, "Index must be positive number");
  // The engine wants the run to insert after: index 0 becomes -1, before the first run, and index
  // 2 becomes 1.
  ZURIdidWrite::InsertRun(GetPDEElement(), index - 1, run.GetPDEElement());
}

void CText::RemoveRuns(int32_t index, int32_t count) {
  Require(index >= 0, "Index must be positive number");
  Require(count >= 0, "Count must be positive number");
  ZURIdidWrite::RemoveRuns(GetPDEElement(), index, count);
}

void CText::AddGlyphs(uint8_t const* glyphIDs, int32_t idBytes, uint8_t const* uniText, int32_t textBytes,
                      CFont const& font, CGraphicState const& state, CTextState const& textState, CMatrix const& matrix,
                      int32_t flags, int32_t index) {
  Require(glyphIDs && idBytes > 0, "glyphIDs can not be an empty list");
  Require(uniText && textBytes > 0, "uniText can not be an empty list");
  // Glyphs and characters are paired by position, one to one, so their lists must match in length.
  Require(idBytes == textBytes, "glyphIDs and uniText lists must be the same size");
  Require(index >= 0, "Index must be positive number");
  // The composite form is needed because glyph IDs take two bytes. The checks below accept only
  // fonts whose codes pass through an Identity encoding unchanged.
  CoreFont const unicodeFont = font.GetPDEFontForUnicode();
  CoreFontRecord info;
  ZURIdidRead::GetFontInfo(unicodeFont, &info, sizeof(info));
  if (info.type != Core::MakeAtom("Type0") || info.cidType != Core::MakeAtom("CIDFontType2")) {
    throw BadInput("Only Type0 and Subtype CIDType2 fonts are supported.");
  }
  if (info.encoding != Core::MakeAtom("Identity-H") && info.encoding != Core::MakeAtom("Identity-V")) {
    throw BadInput("Unsupported encoding type, only Identity-H or Indentity-V are supported.");
  }

  // Two bytes make one entry, and the division drops an odd last byte: 5 bytes give 2 glyphs.
  uint32_t const count = uint32_t(idBytes) / 2;
  // Joins two bytes, the high one first, whatever the byte order of the machine: 0x01 0x41 gives
  // 0x0141.
  auto const number = [](uint8_t const* bytes, uint32_t i) { return bytes[2 * i] << 8 | bytes[2 * i + 1]; };
  std::vector<CoreGlyphRecord> glyphs(count);
  // The vectors get their full size here and must not grow later, since the glyph records point
  // into this one and the run record into the others.
  std::vector<uint16_t> indexes(count);
  std::vector<uint32_t> unicodes(count);
  for (uint32_t i = 0; i < count; i++) {
    indexes[i] = uint16_t(i);
    unicodes[i] = number(uniText, i);
    glyphs[i].glyph = number(glyphIDs, i);
    // Each glyph refers to its character by position in the unicodes list, here the same position
    // as its own.
    glyphs[i].unicodeIndexes = &indexes[i];
    glyphs[i].unicodeCount = 1;
  }
  CoreGlyphRunRecord run;
  run.glyphs = glyphs.data();
  run.unicodes = unicodes.data();
  run.glyphCount = run.unicodeCount = count;
  CoreGraphicStateRecord const graphicState = state.GetPDEGraphicState();
  FixedMatrix const place = matrix.ToCoreMatrix();
  ZURIdidWrite::InsertGlyphs(GetPDEElement(), uint32_t(flags), index - 1, &run, unicodeFont, &graphicState,
                             sizeof(graphicState), &textState.GetCoreTextState(), sizeof(CoreTextStateRecord), &place,
                             nullptr);
  // The engine got the matrix rounded to fixed point, so the exact one is set on the new run. An
  // index beyond the end means the last run: with 3 runs now, index 9 becomes 2.
  ChangeMatrixForTextRun(matrix, std::min(index, GetNumberOfRuns() - 1));  // without rounding
}

// ---- Places ---------------------------------------------------------------------------------------------------------

CMatrix CText::GetTextMatrix(TextSelector what, int32_t index) const {
  FixedMatrix fixed;
  ZURIdidRead::GetTextMatrix(GetPDEElement(), what, index, &fixed);
  bool const isRun = what == TextSelector::Run;
  // The run knows its matrix exactly, so a run's answer comes from there alone. A character shares
  // scale and direction with its run; only its place, H and V, has to come from the engine's
  // rounded matrix.
  CMatrix matrix = GetRun(isRun ? index : FindTextRunIndexForCharacter(index)).GetMatrix();  // without rounding
  if (!isRun) matrix.H = CMatrix(fixed).H, matrix.V = CMatrix(fixed).V;
  return matrix;
}

void CText::ChangeMatrixForTextRun(CMatrix const& matrix, int32_t index) { GetRun(index).SetMatrix(matrix); }

CPoint CText::GetAdvance(TextSelector what, int32_t index) const {
  FixedPoint advance;
  ZURIdidRead::GetTextAdvance(GetPDEElement(), what | TextSelector::InContentSpace, index, &advance);
  return CPoint(advance);
}

CRect CText::GetLeaningBox(TextSelector what, int32_t index) const {
  FixedRect box = FixedRect::Empty();
  ZURIdidRead::GetTextBox(GetPDEElement(), what, index, &box);
  CRect rect(box);
  CoreFontRecord info;
  if (CoreFont const font = ZURIdidRead::GetTextFont(GetPDEElement(), what, index)) {
    ZURIdidRead::GetFontInfo(font, &info, sizeof(info));
  }
  // Upright fonts need no widening, and a box whose left side lies beyond its right is empty, so
  // moving its corners would mean nothing.
  if (!info.italicAngle || rect.LLx > rect.URx) return rect;
  // Both corners lean from the line on which the letters stand.
  constexpr double kRadian = 3.14159265358979323846 / 180;
  // The angle is in degrees and negative for letters that lean to the right, hence the minus. For
  // -12 the slope is about 0.208. With the line at 100 and a box from 97 to 110, the left side
  // moves by -0.62 and the right one by 2.08.
  double const slope = std::sin(-info.italicAngle * kRadian), line = GetTextMatrix(what, index).V;
  rect.LLx += (rect.LLy - line) * slope;
  rect.URx += (rect.URy - line) * slope;
  return rect;
}

bool CText::PointIntersectsTextRun(CPoint const& point, int32_t index) const {
  return ZURIdidRead::HitsPoint(GetPDEElement(), TextSelector::Run, index, point.ToCorePoint());
}

bool CText::PointIntersectsCharacter(CPoint const& point, int32_t index) const {
  return ZURIdidRead::HitsPoint(GetPDEElement(), TextSelector::Character, index, point.ToCorePoint());
}

bool CText::RectIntersectsTextRun(CRect const& rect, int32_t index) const {
  FixedRect const core = rect.ToCoreRect();
  return ZURIdidRead::HitsRect(GetPDEElement(), TextSelector::Run, index, &core);
}

bool CText::RectIntersectsCharacter(CRect const& rect, int32_t index) const {
  FixedRect const core = rect.ToCoreRect();
  return ZURIdidRead::HitsRect(GetPDEElement(), TextSelector::Character, index, &core);
}

// ---- The whole text -------------------------------------------------------------------------------------------------

template <class Change>
void CText::ChangeMatrices(Change change) {
  // Each run obtained here is the one in the text, not a copy, so SetMatrix on it changes the text
  // and nothing has to be put back.
  int32_t const count = GetNumberOfRuns();
  for (int32_t i = 0; i < count; i++) {
    CTextRun run = GetRun(i);
    run.SetMatrix(change(run.GetMatrix()));
  }
}

// Runs keep their distances. What differs from the first in size or direction does so afterwards.
void CText::SetMatrix(CMatrix const& matrix) {
  // Copied before the loop, because the loop changes the first run before the others, which are
  // still measured against its old matrix.
  CMatrix const first = GetMatrix();
  double const determinant = first.A * first.D - first.B * first.C;
  // The inverse of the first run's scale and direction. Its offsets stay 0, since places are
  // worked out separately below.
  CMatrix const back(first.D / determinant, -first.B / determinant, -first.C / determinant, first.A / determinant, 0,
                     0);
  ChangeMatrices([&](CMatrix const& old) {
    bool const isAsFirst = old.A == first.A && old.B == first.B && old.C == first.C && old.D == first.D;
    // Another run is taken relative to the first and then put under the new matrix: if the first
    // goes from size 10 to 12, one of size 20 becomes 24. Runs like the first take the matrix as
    // it is, which avoids rounding. A determinant of 0 has no inverse, so then all runs take it.
    CMatrix const turned = isAsFirst || determinant == 0 ? matrix : matrix.Concat(back).Concat(old);
    // Each run keeps its offset from the first: with the first at 72, another at 100 and a new H
    // of 200, the other lands at 228.
    double const h = matrix.H + old.H - first.H, v = matrix.V + old.V - first.V;
    return CMatrix(turned.A, turned.B, turned.C, turned.D, h, v);
  });
}

void CText::Translate(double tx, double ty) {
  // The way is given in the units of the first run. If its matrix doubles sizes, tx = 5 moves the
  // text by 10. All runs then move by the same amount, whatever their own matrices.
  CPoint const way = CPoint(tx, ty).DistanceTransform(GetMatrix());
  ChangeMatrices([&](CMatrix const& old) { return CMatrix(old.A, old.B, old.C, old.D, old.H + way.H, old.V + way.V); });
}

void CText::Rotate(double degrees) {
  CMatrix const first = GetMatrix();
  // The last step applies first: the start of the first run moves to the origin, the turn happens
  // there, and the text moves back. Without the two moves it would swing around the origin of the
  // content.
  CMatrix const turn = CMatrix().Translate(first.H, first.V).Rotate(degrees).Translate(-first.H, -first.V);
  ChangeMatrices([&](CMatrix const& matrix) { return turn.Concat(matrix); });
}

void CText::Scale(double sx, double sy) {
  CMatrix const first = GetMatrix();
  CMatrix const scale = CMatrix().Translate(first.H, first.V).Scale(sx, sy).Translate(-first.H, -first.V);
  // The change stands on the left, so it acts after the run's own matrix and moves places along
  // with sizes. With the first run at H 100 and another at 150, sx = 2 puts the other at 200.
  ChangeMatrices([&](CMatrix const& matrix) { return scale.Concat(matrix); });
}
