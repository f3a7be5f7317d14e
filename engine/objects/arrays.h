// Arrays made at once.
//
//   PutEntry(form, Names::BBox, NewNumbers({}, {0, 0, width, height}));
//   QorObj const space = NewArray(store, Indirect::Yes, {NewName({}, Names::ICCBased), profile});
#pragma once

#include <initializer_list>
#include <iterator>

#include "engine/base/number.h"
#include "engine/objects/object.h"

inline QorObj NewArray(QorDoc store, Indirect indirect, std::initializer_list<QorObj> items) {
  QorObj const array = NewArray(store, indirect, static_cast<int32_t>(items.size()));
  for (QorObj const item : items) InsertItem(array, CountItems(array), item);
  return array;
}

// Adds to the integer in every place that is a multiple of `step` from the last one back. Without an array it does
// nothing.
void ShiftIntegers(QorObj array, int32_t step, int32_t by);

// Whole numbers are integers in it; all others are as short as they can be to read back the same.
template <class Numbers>
QorObj NewNumbers(QorDoc store, Numbers const& numbers) {
  QorObj const array = NewArray(store, Indirect::No, static_cast<int32_t>(std::size(numbers)));
  int32_t index = 0;
  for (auto const number : numbers) PutItem(array, index++, NewNumber(store, FormatReal(number)));
  return array;
}
inline QorObj NewNumbers(QorDoc store, std::initializer_list<double> numbers) {
  return NewNumbers<std::initializer_list<double>>(store, numbers);
}
