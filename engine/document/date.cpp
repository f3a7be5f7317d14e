/*
 * Writes the time as a PDF date and converts dates between PDF and XMP. Both conversions read the
 * text from the left through a DateText into a Date, whose count tells how many parts were there,
 * and then write as many parts as the other notation allows. What is left unread at the end makes
 * the whole text invalid, so a part out of range is noticed even where the loop merely stops at
 * it.
 */
#include "engine/document/date.h"

#include <array>
#include <cstdio>

namespace {

struct Date {
  std::array<int, 6> parts{};  // year, month, day, hour, minute, second
  int count = 0;               // of the parts that are given
  char zone = 0;               // '+', '-' or 'Z'; 0: none
  int zoneHours = 0, zoneMinutes = 0;
};

// Each part is checked by itself, not against the others. Second 60 is a leap second.
constexpr int kLowest[] = {1, 1, 1, 0, 0, 0};
constexpr int kHighest[] = {9999, 12, 31, 23, 59, 60};

class DateText {
 public:
  explicit DateText(std::string_view text) : text_(text) {}

  // Exactly `digits` digits.
  bool TakeNumber(size_t digits, int lowest, int highest, int& number) {
    // Text and number change only after all checks, so that a failed try leaves both as they were
    // and the caller can look for something else at the same place.
    if (text_.size() < digits) return false;
    int value = 0;
    for (char const digit : text_.substr(0, digits)) {
      if (digit < '0' || digit > '9') return false;
      value = value * 10 + (digit - '0');
    }
    if (value < lowest || value > highest) return false;
    number = value;
    text_.remove_prefix(digits);
    return true;
  }

  // One of these characters, or 0.
  char Take(std::string_view characters) {
    if (text_.empty() || characters.find(text_[0]) == characters.npos) return 0;
    char const taken = text_[0];
    text_.remove_prefix(1);
    return taken;
  }

  bool TakeZone(Date& date, char separator) {
    date.zone = Take("+-Z");
    if (!date.zone) return true;
    // The offset may end early: "+01", "+01'00" and "+01'00'" all pass. A sign needs its hours,
    // whereas "Z" may stand alone or before zeros.
    if (TakeNumber(2, 0, 23, date.zoneHours)) {
      Take({&separator, 1});
      if (TakeNumber(2, 0, 59, date.zoneMinutes)) Take("'");
      return true;
    }
    return date.zone == 'Z';
  }

  bool IsAtEnd() const { return text_.empty(); }

 private:
  std::string_view text_;
};

template <class... Numbers>
std::string Format(char const* format, Numbers... numbers) {
  char text[40];
  // snprintf answers the length that it would have needed, so a result has to stay below 40
  // characters. The longest here, a full PDF date, has 23.
  return {text, static_cast<size_t>(std::snprintf(text, sizeof text, format, numbers...))};
}

}  // namespace

std::string FormatDate(time_t time) {
  std::tm local{};
  localtime_r(&time, &local);
  // Minutes east of Greenwich. The sign is split off first, so that -210 gives "-03'30'" and not
  // two negative numbers.
  long const offset = local.tm_gmtoff / 60, size = offset < 0 ? -offset : offset;
  return Format("D:%04d%02d%02d%02d%02d%02d%c%02ld'%02ld'", local.tm_year + 1900, local.tm_mon + 1, local.tm_mday,
                local.tm_hour, local.tm_min, local.tm_sec, offset < 0 ? '-' : '+', size / 60, size % 60);
}

std::string PdfDateToXmp(std::string_view text) {
  if (text.substr(0, 2) == "D:") text.remove_prefix(2);
  DateText source(text);
  Date date;
  while (date.count < 6 &&
         source.TakeNumber(date.count ? 2 : 4, kLowest[date.count], kHighest[date.count], date.parts[date.count])) {
    date.count++;
  }
  // For "20261301" the loop stops after the year, as there is no month 13; the rest is no zone
  // either, so the answer is empty.
  if (!date.count || !source.TakeZone(date, '\'') || !source.IsAtEnd()) return {};

  std::string result = Format("%04d", date.parts[0]);
  for (int i = 1; i < 3 && i < date.count; i++) result += Format("-%02d", date.parts[i]);
  if (date.count <= 3) return result;
  // XMP has no hour without minutes, so parts that were not given appear as zeros: "2026013112"
  // becomes "2026-01-31T12:00:00".
  result += Format("T%02d:%02d:%02d", date.parts[3], date.parts[4], date.parts[5]);
  if (date.zone == 'Z' || (date.zone && !date.zoneHours && !date.zoneMinutes)) return result + 'Z';
  return date.zone ? result + date.zone + Format("%02d:%02d", date.zoneHours, date.zoneMinutes) : result;
}

std::string XmpDateToPdf(std::string_view text) {
  DateText source(text);
  Date date;
  // The year comes without a separator. After a separator its number must follow, while a missing
  // separator just ends the date: "2026-01-31T12:00Z" has five parts and becomes
  // "D:202601311200Z".
  while (date.count < 6 && (!date.count || source.Take(date.count < 3 ? "-" : date.count == 3 ? "T" : ":"))) {
    if (!source.TakeNumber(date.count ? 2 : 4, kLowest[date.count], kHighest[date.count], date.parts[date.count])) {
      return {};
    }
    date.count++;
  }
  if (source.Take(".")) {
    for (int digit; source.TakeNumber(1, 0, 9, digit);) {
    }
  }
  if (!source.TakeZone(date, ':') || !source.IsAtEnd()) return {};

  std::string result = "D:" + Format("%04d", date.parts[0]);
  for (int i = 1; i < date.count; i++) result += Format("%02d", date.parts[i]);
  if (!date.zone) return result;
  return result + (date.zone == 'Z' ? "Z" : date.zone + Format("%02d'%02d'", date.zoneHours, date.zoneMinutes));
}
