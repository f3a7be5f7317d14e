// A mark for redaction: an annotation that says what is to be removed, and what the place looks like then.
//
//   RedactionMark mark = ReadRedactionMark(annotation);
//   mark.text = u"Not to be passed on";
//   WriteRedactionMark(annotation, mark);
#pragma once

#include <string>
#include <vector>

#include "engine/api/codes_annotations.h"
#include "engine/base/geometry.h"
#include "engine/editing/mark_quads.h"
#include "engine/fonts/font.h"

struct RedactionMark {
  using Quad = MarkQuad;
  std::vector<Quad> quads;  // none: nothing will be removed

  // A color's components, whose number tells gray, RGB or CMYK; empty: none.
  using Color = std::vector<double>;

  // The look of the place once redacted.
  QorObj form;  // drawn in the place of all that follows; null: none
  Color interior;
  std::u16string text;
  TextAlign align = TextAlign::Left;
  Color textColor;
  double fontSize = 12;
  Ref<Font> font;
  std::string fontName;  // when there is no font
  bool isRepeated = false, isScaled = false;

  // The look of the mark itself.
  Color fill, border;
  double fillOpacity = 0;
  std::u16string note;
};

// Raises Damaged when nobody can tell what is to be removed.
RedactionMark ReadRedactionMark(QorObj annotation);

// Writes the mark with its rectangle and its appearance. The form goes when what it stands for changes.
void WriteRedactionMark(QorObj annotation, RedactionMark const& mark);
