// Dates as text. PDF writes "D:20260131120000+01'00'", XMP "2026-01-31T12:00:00+01:00"; both may leave out the end.
#pragma once

#include <ctime>
#include <string>
#include <string_view>

std::string FormatDate(time_t time);  // as PDF writes it, in local time with its offset

// Both answer an empty text for anything but a date. XMP's fractions of a second are dropped.
std::string PdfDateToXmp(std::string_view date);
std::string XmpDateToPdf(std::string_view date);
