// Text is UTF-16 inside, so that lengths and positions count as they do for callers, and UTF-8 in messages, logs and
// file names. Neither conversion fails or loses anything but halves of surrogate pairs.
#pragma once

#include "engine/api/utf.h"

using WString = std::u16string;

inline WString StringToWString(std::string_view text) { return Utf8ToUtf16(text, BadText::Keep); }
inline std::string WStringToString(std::u16string_view text) { return Utf16ToUtf8(text, BadText::Keep); }

// Writes a number as printf's %g, whatever the locale.
WString NumberToWString(double value);
