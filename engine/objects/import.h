// Copies objects from one store into another, together with everything they refer to.
//
//   Import import(source, target);
//   import.Map(oldPage, newPage);
//   PutEntry(newPage, kAnnots, import.Copy(GetEntry(oldPage, kAnnots), Indirect::No));
//
// What was copied into the target before, and has not changed on either side since, is not copied again.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_set>

#include "engine/objects/object.h"
#include "engine/objects/store.h"

class Import {
 public:
  Import(ObjectStore& source, ObjectStore& target);
  Import(ObjectStore::Body& source, ObjectStore::Body& target);
  ~Import();

  // The file of a store is open again: what was copied from there into the target is not copied anew.
  static void GoOn(QorDoc old, ObjectStore& again, ObjectStore& target);

  // References to the indirect source object become references to the target's, or null. Without this, references to
  // pages become null. Comes before the first Copy.
  void Map(QorObj source, QorObj target);

  // References to these source objects, listed by their handles, become null too, unless they are mapped. The list must
  // live as long as this.
  void LeaveOut(std::unordered_set<uint64_t> const& objects);

  // The same for all annotations: others belong to other pages.
  void LeaveOutAnnotations();

  // Brings only these entries of this dictionary along, as if the others were not there. That holds for this import,
  // but for objects that it copies for good: they go on referring to what has come. Answers whether others stay behind.
  bool TakeOnly(QorObj dictionary, std::unordered_set<Atom> keys);

  // Copies the object that the container lies in anew, for this import alone, as what refers to parts needs it.
  void TakeAnew(QorObj container);

  // What stands for an object in the target: what it was mapped to, or a copy that all references share. A direct
  // object is copied each time.
  QorObj Bring(QorObj object);
  QorObj Find(QorObj object);  // the same if it is there already, else null

  // The target has an equal object already, which stands for this one from now on.
  void Know(QorObj source, QorObj target);

  // A new copy of the object itself, on every call. When it fails, nothing was copied.
  QorObj Copy(QorObj object, Indirect indirect);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// The layer of an open document that has come to the temporary store, as callers know it; others are their own.
QorObj OriginalLayer(QorObj layer);

// What stands for an object in a store: itself if it lives there, else a copy as Bring makes it. Direct objects stay as
// they are, since containers copy them as needed.
QorObj BringInto(QorDoc store, QorObj object);
