// Everyday questions and changes that take more than one call to the object store.
#pragma once

#include <string>

#include "engine/base/error.h"
#include "engine/base/text.h"
#include "engine/objects/object.h"

// False also for one that is damaged beyond reading, where that is no reason to refuse the whole document.
inline bool IsGoodDictionary(QorObj object) {
  bool is = false;
  StatusOf([&] { is = IsDictionary(object); });
  return is;
}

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

// Text strings.
inline std::u16string GetText(QorObj dictionary, Atom key) {
  return DecodeTextString(GetString(GetEntry(dictionary, key)));
}
inline void PutText(QorObj dictionary, Atom key, std::u16string_view text) {
  PutEntry(dictionary, key, NewString({}, EncodeTextString(text)));
}
