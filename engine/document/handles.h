// Callers' handles of actions, bookmarks, groups and other things that are dictionaries: they have the value of the
// dictionary's own handle.
#pragma once

#include "engine/base/error.h"
#include "engine/objects/object.h"

// Null for a handle that is null, gone or of something else.
template <class Handle>
QorObj FindDictionary(Handle handle) {
  QorObj const object{{handle.value}};
  return IsDictionary(object) ? object : QorObj();
}

// Raises BadArgument for such a handle.
template <class Handle>
QorObj DictionaryOf(Handle handle) {
  QorObj const dictionary = FindDictionary(handle);
  if (!dictionary) Fail(EngineError::BadArgument);
  return dictionary;
}

template <class Handle>
Handle HandleOf(QorObj dictionary) {
  Handle handle;
  handle.value = dictionary.value;
  return handle;
}
