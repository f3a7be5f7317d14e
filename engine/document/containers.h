// Everyday questions and changes that take more than one call to the object store.
#pragma once

#include "engine/objects/object.h"

inline void Append(QorObj array, QorObj value) { InsertItem(array, CountItems(array), value); }

inline bool Contains(QorObj array, QorObj object) {
  for (int32_t i = CountItems(array); i-- > 0;) {
    if (GetItem(array, i) == object) return true;
  }
  return false;
}

// The array or dictionary under a key, made when missing.
inline QorObj NeedArray(QorDoc store, QorObj dictionary, Atom key) {
  if (!IsArray(GetEntry(dictionary, key))) PutEntry(dictionary, key, NewArray(store));
  return GetEntry(dictionary, key);
}
inline QorObj NeedDictionary(QorDoc store, QorObj dictionary, Atom key) {
  if (!IsDictionary(GetEntry(dictionary, key))) PutEntry(dictionary, key, NewDictionary(store));
  return GetEntry(dictionary, key);
}
