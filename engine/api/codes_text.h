// Fonts and words.
#pragma once

#include <cstdint>

#include "engine/api/flags.h"

// Whether files get the font embedded. Fonts with codes of their own (of the type "Type0") always are, since nobody
// could read their text otherwise.
enum class FontCreateFlags : uint32_t {
  None = 0,            // the characters that are shown, but for the 14 standard fonts
  EmbedOnSave = 0x02,  // the characters that are shown, also of the 14 standard fonts
  DoNotEmbed = 0x04,   // files only name it, and may look different elsewhere
};

enum class WritingMode : uint16_t {  // The direction of lines of text.
  Horizontal = 0,                    // lines run to the right
  Vertical = 1,                      // down
};

// What is known of the look of a font.
enum class FontFlags : uint32_t {
  None = 0,               // nothing special
  FixedPitch = 0x00001,   // all letters are equally wide
  Serif = 0x00002,        // letters have serifs
  Symbolic = 0x00004,     // the font has signs other than Latin letters
  Script = 0x00008,       // letters look like handwriting
  Nonsymbolic = 0x00020,  // the font has Latin letters
  Italic = 0x00040,       // letters lean
  AllCap = 0x10000,       // the font has capitals only
  SmallCap = 0x20000,     // small letters look like small capitals
  ForceBold = 0x40000,    // bold letters stay bold at small sizes
};

enum class WordAttributes : uint32_t {  // What a word consists of, and what follows it.
  None = 0,                             // nothing of this
  Letters = 0x0001,                     // the word has letters
  Capitals = 0x0002,                    // the word has capital letters
  Digits = 0x0004,                      // the word has digits
  Punctuation = 0x0008,                 // the word has punctuation marks
  Hyphenated = 0x0010,                  // joined from two lines
  Rotated = 0x0020,                     // the word does not run to the right
  Invisible = 0x0040,                   // nobody sees the word, as in scans with recognised text
  RightToLeft = 0x0080,                 // the word is read from right to left
  SpaceAfter = 0x0800,                  // a space follows
  LastOnLine = 0x8000,                  // the next word is on another line
};

// ---- Engine only ----------------------------------------------------------------------------------------------------

enum class FontEncoding : int32_t {
  Other = -1,  // an encoding dictionary or a CMap
  MacRoman = 0,
  MacExpert = 1,
  WinAnsi = 2,
  Standard = 3,
  PDFDoc = 4,
};

enum class FontMatch : uint32_t {
  ByName = 4,  // no substitute
};

template <>
struct IsFlags<FontCreateFlags> : std::true_type {};
template <>
struct IsFlags<FontFlags> : std::true_type {};
template <>
struct IsFlags<WordAttributes> : std::true_type {};
