// Text in the encodings that files and callers use. Nothing here throws for bad input: it becomes U+FFFD, unless a
// function says otherwise.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/api/types.h"

std::u16string Utf8ToUtf16(std::string_view text);
std::string Utf16ToUtf8(std::u16string_view text);

// PDF text strings: marked UTF-16 or UTF-8, else PDFDocEncoding.
std::u16string DecodeTextString(std::string_view bytes);
std::string EncodeTextString(std::u16string_view text);  // the shortest form

// PDFDocEncoding alone; nothing when it lacks a character.
std::optional<std::string> EncodePdfDoc(std::u16string_view text);

// Text objects as callers hold them.
CoreTextHandle HandOut(std::u16string text);
std::u16string& TextOf(CoreTextHandle handle);  // throws BadArgument for null
