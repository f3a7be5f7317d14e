// What callers' handles of elements and positions in lists stand for. For files that fill slots.
#pragma once

#include <algorithm>

#include "engine/editing/element.h"
#include "engine/editing/records.h"

inline Element& ElementOf(CoreElement handle) { return CountedOf<Element>(handle); }

// Raises BadArgument for an element of another kind.
template <class Kind>
Kind& As(CoreElement handle) {
  auto* const element = dynamic_cast<Kind*>(&ElementOf(handle));
  if (!element) Fail(EngineError::BadArgument);
  return *element;
}

inline CoreGraphicStateRecord RecordOf(Element& element) {
  CoreGraphicStateRecord record = ToRecord(*element.state);
  record.source.value = element.Handle();
  return record;
}

template <class Pointer>
void Need(Pointer pointer) {
  if (!pointer) Fail(EngineError::BadArgument);
}

// Numbers that a caller sets as he has read them keep their digits.
inline Matrix FromFixed(FixedMatrix const& given, Matrix const& old) {
  FixedMatrix const known = ToFixed(old);
  Matrix const changed = FromFixed(given);
  return {given.a == known.a ? old.a : changed.a, given.b == known.b ? old.b : changed.b,
          given.c == known.c ? old.c : changed.c, given.d == known.d ? old.d : changed.d,
          given.h == known.h ? old.e : changed.e, given.v == known.v ? old.f : changed.f};
}

// The index for something that goes after another one; a number past the end means the last one.
template <class List>
size_t IndexAfter(List const& list, int32_t after) {
  if (after < ContentPosition::First) Fail(EngineError::BadIndex);
  return std::min<size_t>(static_cast<size_t>(int64_t{after} + 1), list.size());
}

template <class List>
void CheckRange(List const& list, int32_t index, int32_t count) {
  if (index < 0 || count < 0 || static_cast<size_t>(index) > list.size() ||
      static_cast<size_t>(count) > list.size() - index) {
    Fail(EngineError::BadIndex);
  }
}

template <class List>
void RemoveRange(List& list, int32_t index, int32_t count) {
  CheckRange(list, index, count);
  list.erase(list.begin() + index, list.begin() + index + count);
}
