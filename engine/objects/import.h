// Copies objects from one store into another, together with everything they refer to.
//
//   Import import(source, target);
//   import.Map(oldPage, newPage);
//   PutEntry(newPage, kAnnots, import.Copy(GetEntry(oldPage, kAnnots), Indirect::No));
//
// An object that was copied into the target before, and has not changed on either side since, is not copied again.
#pragma once

#include <memory>

#include "engine/objects/object.h"
#include "engine/objects/store.h"

class Import {
 public:
  Import(ObjectStore& source, ObjectStore& target);
  ~Import();

  // References to the source's object become references to the target's. References to pages that are not mapped become
  // null.
  void Map(QorObj source, QorObj target);

  // A new copy of the object itself, on every call.
  QorObj Copy(QorObj object, Indirect indirect);

 private:
  struct State;
  std::unique_ptr<State> state_;
};
