// While this lives, the store's new objects are spare: they go when nobody can reach them, as streams do, also
// dictionaries (held_object.h). For what is made anew each time it is needed.
#pragma once

#include "engine/objects/store.h"

class SpareObjects {
 public:
  explicit SpareObjects(ObjectStore& store);
  ~SpareObjects();
  SpareObjects(SpareObjects const&) = delete;
  SpareObjects& operator=(SpareObjects const&) = delete;

 private:
  ObjectStore::Body& body_;
  bool const before_;
};
