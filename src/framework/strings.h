// Text is UTF-16 inside, so that lengths and positions count as they do for callers, and UTF-8 in messages, logs and
// file names. Neither conversion fails: a byte b that is not UTF-8 becomes the unit U+DC00 + b and turns back into b.
#pragma once

#include <string>
#include <string_view>

using WString = std::u16string;

WString StringToWString(std::string_view text);
std::string WStringToString(std::u16string_view text);
void AppendUtf8(std::string& result, std::u16string_view text);  // the same

// As printf's %g, whatever the locale.
WString NumberToWString(double value);
