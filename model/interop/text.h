// Text on its way across the boundary: UTF-16, with its length in bytes in front.
#pragma once

#include <cstdint>

#include "framework/strings.h"

using Bstr = char16_t*;

// Whoever receives the result frees it: the runtime in its own way, which decides on the layout, or FreeBstr. Null when
// memory is short; an empty text is not null.
Bstr WStringToBstr(WString const& text) noexcept;
void FreeBstr(Bstr text) noexcept;

WString BstrToWString(char16_t const* text);  // null is empty
std::u16string_view ViewOfBstr(char16_t const* text);
