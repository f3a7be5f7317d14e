// Text in the encodings that files and callers use. Nothing here throws for bad input: it becomes U+FFFD, unless a
// function says otherwise.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/api/types.h"
#include "engine/api/utf.h"

std::string_view CutUtf8(std::string_view text, size_t size);  // to so many bytes, between characters

inline std::u16string PathToUtf16(std::string_view path) { return Utf8ToUtf16(path, BadText::Keep); }
inline std::string PathToUtf8(std::u16string_view path) { return Utf16ToUtf8(path, BadText::Keep); }

// PDF text strings: marked UTF-16 or UTF-8, else PDFDocEncoding.
std::u16string DecodeTextString(std::string_view bytes);
std::string EncodeTextString(std::u16string_view text);  // the shortest form

// PDFDocEncoding alone; nothing when it lacks a character.
std::optional<std::string> EncodePdfDoc(std::u16string_view text);

void AppendUtf16(std::u16string& text, char32_t character);  // U+FFFD for what is none

// UTF-16 with the high byte first, without a mark.
std::string Utf16ToBytes(std::u16string_view text);

// Text objects as callers hold them.
CoreTextHandle HandOut(std::u16string text);
void Destroy(CoreTextHandle text);
std::u16string& TextOf(CoreTextHandle handle);  // throws BadArgument for null

// The text that a caller has put into a map; null when there is none.
std::u16string const* FindText(CoreMap map, std::string_view key);
