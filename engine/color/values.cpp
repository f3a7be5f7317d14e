/*
 * Reads PDF objects into plain numbers, limits, bytes and text; the limits build on the numbers,
 * the text of strings and streams on the bytes.
 */
#include "engine/color/values.h"

#include <algorithm>

#include "engine/base/atom.h"
#include "engine/base/number.h"
#include "engine/base/text.h"
#include "engine/objects/object.h"

std::vector<double> NumbersOf(QorObj array) {
  std::vector<double> numbers(CountItems(array));
  for (size_t i = 0; i < numbers.size(); i++) numbers[i] = GetDouble(GetItem(array, static_cast<int32_t>(i)));
  return numbers;
}

std::vector<Limits> LimitsOf(QorObj array) {
  std::vector<double> const numbers = NumbersOf(array);
  // Whole division drops an odd number at the end: five numbers give two pairs.
  std::vector<Limits> limits(numbers.size() / 2);
  for (size_t i = 0; i < limits.size(); i++) limits[i] = {numbers[2 * i], numbers[2 * i + 1]};
  return limits;
}

std::string BytesOf(QorObj object, size_t most) {
  if (TypeOf(object) != ObjectType::Stream) return std::string(GetString(object).substr(0, most));
  std::unique_ptr<Reader> const reader = OpenStream(object, StreamMode::Decoded);
  return ReadAll(*reader, most);
}

std::u16string TextOfValue(QorObj object, size_t most) {
  switch (TypeOf(object)) {
    case ObjectType::Integer:
    case ObjectType::Real:
      return Utf8ToUtf16(FormatReal(GetDouble(object)));
    case ObjectType::Boolean:
      return GetBoolean(object) ? u"true" : u"false";
    case ObjectType::Name:
      return Utf8ToUtf16(AtomText(GetName(object)));
    default:
      // `most` counts bytes before they are decoded, not characters, and does not apply to the
      // numbers and names above.
      return DecodeTextString(BytesOf(object, most));
  }
}
