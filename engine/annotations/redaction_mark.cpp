/*
 * Translates between a redaction mark as a plain record and the entries of its annotation. What
 * the standard can express goes into the standard entries; the rest, such as colors that are not
 * RGB, the size of scaled text, and the fill, goes into a dictionary of its own beside them.
 * Reading joins the two and prefers the standard entries where another program has changed them.
 * Writing replaces both, draws the mark's look anew, and drops the overlay form when the text or
 * color that it shows has changed.
 */
#include "engine/annotations/redaction_mark.h"

#include <cmath>
#include <tuple>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/device_color.h"
#include "engine/color/values.h"
#include "engine/content/spelling.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/arrays.h"
#include "engine/structure/default_appearance.h"
#include "engine/writing/spelling.h"

namespace {

using Quad = RedactionMark::Quad;
using Components = RedactionMark::Color;

// ---- Colors --------------------------------------------------------------------------------------------------------

Components ReadColor(QorObj numbers) {
  // An empty list of components stands for no color throughout. A list of a length that no device
  // color has is read as that, too.
  Components const color = NumbersOf(numbers);
  return IsDeviceColor(color.size()) ? color : Components();
}

// Callers gave them as 16.16 numbers, which five places tell apart.
QorObj NewRounded(std::vector<double> numbers) {
  for (double& number : numbers) number = std::rint(number * 1e5) / 1e5;
  return NewNumbers({}, numbers);
}

void PutColor(QorObj dictionary, Atom key, Components const& color) {
  PutEntry(dictionary, key, color.empty() ? QorObj() : NewRounded(color));
}

// The standard's entry is RGB only.
Components ToRgb(Components const& color) {
  if (color.size() == 1) return {color[0], color[0], color[0]};
  if (color.size() != 4) return color;
  Components rgb;
  // Black is added to each ink, and the sum is held at 1 so that no component becomes negative:
  // CMYK 0.2 0 0.5 0.1 becomes RGB 0.7 0.9 0.4.
  for (int i = 0; i < 3; i++) rgb.push_back(1 - std::min(1.0, color[i] + color[3]));
  return rgb;
}

bool AreSame(Components const& a, Components const& b) {
  // Rounding to five places moves a number by 0.000005 at most, far less than this step, so a
  // color that was written and read again still counts as the same.
  constexpr double kStep = 1e-4;
  return a.size() == b.size() &&
         std::equal(a.begin(), a.end(), b.begin(), [](double x, double y) { return std::abs(x - y) < kStep; });
}

std::string SpellColor(Components const& color, bool isStroke) {
  // The number of components is the index, so it must not exceed 4, and the second index picks the
  // operator for lines. Three components for a line end in "RG".
  static constexpr char const* kOperators[][2] = {{"", ""}, {"g", "G"}, {"", ""}, {"rg", "RG"}, {"k", "K"}};
  std::string text;
  for (double const component : color) text += SpellNumber(component, 5) + ' ';
  return text + kOperators[color.size()][isStroke];
}

// ---- Text -----------------------------------------------------------------------------------------------------------

QorObj FontIn(QorObj annotation, std::string const& name) {
  QorObj const fonts = GetEntry(GetEntry(annotation, Names::DR), Names::Font);
  return IsDictionary(fonts) ? GetEntry(fonts, KeyIn(fonts, name)) : QorObj();
}

void WriteTextLook(QorObj annotation, RedactionMark const& mark) {
  std::string const name = mark.font ? mark.font->Name() : mark.fontName;
  QorObj fonts;
  // Only a mark with a font object gets resources. With just a name, DR is removed, and the name
  // still goes into DA.
  if (mark.font) {
    QorDoc const store = GetStore(annotation);
    fonts = NewDictionary({});
    PutEntry(fonts, KeyIn(annotation, name), UseFont(store, *mark.font, {}));
  }
  if (IsNull(fonts)) {
    RemoveEntry(annotation, Names::DR);
  } else {
    PutEntry(annotation, Names::DR, NewDictionary({}));
    PutEntry(GetEntry(annotation, Names::DR), Names::Font, fonts);
  }
  std::string look = mark.textColor.empty() ? "" : SpellColor(mark.textColor, false) + ' ';
  SpellName(name, look);
  // As large as fits is what a size of 0 means to all programs.
  look += ' ' + SpellNumber(mark.isScaled ? 0 : mark.fontSize, 5) + " Tf";
  PutEntry(annotation, Names::DA, NewString({}, look));
}

// ---- The mark's own look --------------------------------------------------------------------------------------------

// Lines lie inside of the areas, so that they hide nothing beside them.
QorObj NewAppearance(QorObj annotation, RedactionMark const& mark) {
  std::string text;
  for (Quad const& quad : mark.quads) {
    std::string path;
    // The corners of a quad are stored in rows, so the third and fourth change places to go around
    // its edge. In the stored order the path would cross itself.
    for (int const corner : {0, 1, 3, 2}) {
      path += SpellNumber(quad[corner].x) + ' ' + SpellNumber(quad[corner].y) + (corner ? " l " : " m ");
    }
    path += "h ";
    // "/Fill" is the graphics state with the opacity that the resources below define; the two
    // names have to agree.
    if (!mark.fill.empty()) text += "q /Fill gs " + SpellColor(mark.fill, false) + ' ' + path + "f Q\n";
    if (!mark.border.empty()) {
      text += "q " + path + "W n 2 w " + SpellColor(mark.border, true) + ' ' + path + "S Q\n";
    }
  }
  QorObj const form = NewFlateStream(GetStore(annotation), text);
  PutEntry(form, Names::Type, NewName({}, Names::XObject));
  PutEntry(form, Names::Subtype, NewName({}, Names::Form));
  // WriteRedactionMark gives the annotation the same bounds as its Rect, so the look appears in
  // its place without scaling.
  PutEntry(form, Names::BBox, NewBox({}, Bounds(mark.quads)));
  QorObj const resources = NewFromText("<</ExtGState<</Fill<</ca " + SpellNumber(mark.fillOpacity, 5) + ">>>>>>");
  PutEntry(form, Names::Resources, resources);
  return form;
}

}  // namespace

// The standard lacks words for some of it. These stand in a dictionary of our own.
RedactionMark ReadRedactionMark(QorObj annotation) {
  QorObj const own = GetEntry(annotation, Names::VXKLMark);
  RedactionMark mark;
  mark.quads = ReadQuads(annotation);
  mark.form = GetEntry(annotation, Names::RO);
  if (TypeOf(mark.form) != ObjectType::Stream) mark.form = {};
  mark.interior = ReadColor(GetEntry(annotation, Names::IC));
  // As it was given, unless another program has set a new one.
  if (Components const given = ReadColor(GetEntry(own, Names::IC)); AreSame(ToRgb(given), mark.interior)) {
    mark.interior = given;
  }
  mark.text = GetText(annotation, Names::OverlayText);
  int32_t const align = GetInteger(GetEntry(annotation, Names::Q));
  // Only 1 and 2 are taken over; for everything else the mark keeps its default alignment.
  if (align == 1 || align == 2) mark.align = static_cast<TextAlign>(align);
  mark.isRepeated = GetBoolean(GetEntry(annotation, Names::Repeat));

  DefaultAppearance const look = ReadDefaultAppearance(GetString(GetEntry(annotation, Names::DA)));
  mark.textColor = look.color;
  mark.fontName = look.font;
  if (QorObj const font = FontIn(annotation, look.font); IsDictionary(font)) mark.font = Font::Of(font);
  // A size of 0 alone does not mean scaled text: a font name or a stored size has to show that a
  // text look was written.
  mark.isScaled = look.size == 0 && (!look.font.empty() || HasEntry(own, Names::Size));
  // For scaled text DA says 0, so the size that the caller gave comes from our own dictionary.
  // Only a positive size replaces the default.
  double const size = mark.isScaled ? GetDouble(GetEntry(own, Names::Size)) : look.size;
  if (size > 0) mark.fontSize = size;

  mark.border = ReadColor(GetEntry(annotation, Names::C));
  mark.fill = ReadColor(GetEntry(own, Names::BG));
  mark.fillOpacity = GetDouble(GetEntry(own, Names::ca));
  mark.note = GetText(own, Names::Note);
  return mark;
}

void WriteRedactionMark(QorObj annotation, RedactionMark const& mark) {
  if (!IsNull(GetEntry(annotation, Names::RO))) {
    // The old mark has to be read before any entry below is overwritten. Border, fill, note and
    // quads are not compared, so changing only those keeps the overlay form.
    RedactionMark const old = ReadRedactionMark(annotation);
    auto const look = [](RedactionMark const& m) {
      return std::tie(m.text, m.align, m.fontSize, m.font, m.fontName, m.isRepeated, m.isScaled);
    };
    if (look(old) != look(mark) || !AreSame(old.interior, mark.interior) || !AreSame(old.textColor, mark.textColor)) {
      RemoveEntry(annotation, Names::RO);
    }
  }
  // Each quad gives eight numbers, x before y for each corner, in the order in which the record
  // has them.
  std::vector<double> corners;
  for (Quad const& quad : mark.quads) {
    for (Point const corner : quad) corners.insert(corners.end(), {corner.x, corner.y});
  }
  PutEntry(annotation, Names::QuadPoints, NewRounded(std::move(corners)));
  PutEntry(annotation, Names::Rect, NewBox({}, Bounds(mark.quads)));
  PutColor(annotation, Names::IC, ToRgb(mark.interior));
  if (mark.text.empty()) {
    RemoveEntry(annotation, Names::OverlayText);
  } else {
    PutText(annotation, Names::OverlayText, mark.text);
  }
  PutEntry(annotation, Names::Q, NewInteger({}, static_cast<int32_t>(mark.align)));
  PutEntry(annotation, Names::Repeat, NewBoolean({}, mark.isRepeated));
  WriteTextLook(annotation, mark);

  PutColor(annotation, Names::C, mark.border);
  QorObj const own = NewDictionary({});
  // IC of the annotation holds an RGB color in full already. Gray or CMYK is kept here as given,
  // and ReadRedactionMark uses it as long as its RGB form still matches.
  if (mark.interior.size() != 3) PutColor(own, Names::IC, mark.interior);
  if (mark.isScaled) PutEntry(own, Names::Size, NewNumber({}, SpellNumber(mark.fontSize, 5)));
  PutColor(own, Names::BG, mark.fill);
  PutEntry(own, Names::ca, NewNumber({}, SpellNumber(mark.fillOpacity, 5)));
  if (!mark.note.empty()) PutText(own, Names::Note, mark.note);
  // The dictionary is built new each time, so a size or note that the mark no longer has does not
  // linger.
  PutEntry(annotation, Names::VXKLMark, own);

  // The normal look becomes the only one; looks that the annotation had for other states go with
  // the old dictionary.
  QorObj const looks = NewDictionary({});
  PutEntry(looks, Names::N, NewAppearance(annotation, mark));
  PutEntry(annotation, Names::AP, looks);
}
