// Everyday questions and changes that take more than one call to the object store.
#pragma once

#include <string>

#include "engine/base/text.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"

// A malformed one is taken for what other programs take it for: whoever skipped it would lose it with the next change.
inline bool IsGoodDictionary(QorObj object) {
  Tolerance const tolerance(object, Damage::Accept);
  return IsDictionary(object);
}

inline void Append(QorObj array, QorObj value) { InsertItem(array, CountItems(array), value); }

inline bool Contains(QorObj array, QorObj object) { return FindItem(array, object) >= 0; }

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
