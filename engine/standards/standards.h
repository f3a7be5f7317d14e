// Makes documents follow the standards for archives, PDF/A, and for print shops, PDF/X.
//
//   std::optional<CoreDoc> const clone = ConvertToStandard(document, {Standard::A2}, {});  // nothing: it cannot comply
//
// A clone looks as the document does, which stays as it was. It is checked before it is given out.
#pragma once

#include <optional>
#include <string>

#include "engine/document/document.h"

struct Standard {
  enum Kind : uint8_t { A1, A2, A3, X1a, X3, X4 } kind;
  bool needsCharacters = false;  // each letter tells which character it is: the "u" of PDF/A
  bool isForPdf2 = false;        // PDF/A-4, of which the rules for content are those of its forerunners

  bool IsForArchives() const { return kind <= A3; }
  // Whether it was made when PDF had no transparency, layers or packed objects, or before all programs knew them.
  bool IsOld() const { return kind == A1 || kind == X1a || kind == X3; }
};

struct ConversionOptions {
  bool removesAnnotations = false;
  bool needsOwnFonts = false;   // a font that cannot be embedded ends the conversion
  bool endsAtXfa = false;       // else the document loses that form
  bool isChecked = true;        // else the clone may break the rules, and says nothing of the standard if it does
  int resolution = 0;           // in dpi, of what must become a picture; a low one is raised until it can be read
  std::u16string profile = {};  // its description; empty: the document's own, or the usual one
};

// The clone is its caller's, who closes it. Raises BadArgument for a profile that does not exist.
std::optional<CoreDoc> ConvertToStandard(Document& document, Standard standard, ConversionOptions const& options);

// How it is to be saved.
SaveFlags SaveFlagsOf(Standard standard);
PdfVersion VersionOf(Standard standard);
