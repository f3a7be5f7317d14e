// What is wrong in a file: how leniently it is read, and where readers say what they have found.
//
//   Tolerance const tolerance(page, Damage::Accept);  // one bad font must not stop the text
//   QorObj const widths = GetEntry(font, Names::Widths);
//   if (!IsArray(widths)) MeetDamage(font, Damage::Repair, "has no widths");  // and goes on with those of Helvetica
//
// All that is met is listed with the document's errors (RARuziv::GetError), the above as "Object 12 has no widths.".
// Whoever goes on with less than the file had says so here. What was read leniently may be saved: then take care that
// nothing is written that a silent error has shortened.
//
// How lenient somebody must be for reading to go on is told by Damage (engine/base/switches.h):
//
//   Refuse  nobody can go on
//   Repair  there is a sure way to mend it, or it does not matter; only those who asked for a sound file are refused
//   Guess   what is meant can only be guessed
//   Accept  something is lost
#pragma once

#include <string_view>

#include "engine/api/types.h"
#include "engine/base/switches.h"
#include "engine/objects/store.h"

// Records what is wrong with that object, or with the one it lies in. Raises Damaged when the document is read less
// leniently than `needed`. `what` completes "Object 12 …".
void MeetDamage(QorObj object, Damage needed, std::string_view what);

// Lists an error with those of the document without raising it.
void RecordError(QorObj inside, EngineError error);

// Lets a document be read at least so leniently while it lives. One that was opened with Damage::Refuse stays strict.
class Tolerance {
 public:
  Tolerance(QorObj inside, Damage damage);
  Tolerance(ObjectStore& store, Damage damage) : Tolerance(&store.Inside(), damage) {}
  Tolerance(ObjectStore::Body& body, Damage damage) : Tolerance(&body, damage) {}
  ~Tolerance();
  Tolerance(Tolerance const&) = delete;
  Tolerance& operator=(Tolerance const&) = delete;

 private:
  Tolerance(ObjectStore::Body* body, Damage damage);
  uint32_t const store_;  // its number, since callers may close the document meanwhile
  Damage const before_;
};

// While it lives, whoever reads what the file has lost fails, however leniently that is read, unless callers suppress
// errors. For those who hand on what is there.
class NoLosses {
 public:
  explicit NoLosses(ObjectStore& store);
  ~NoLosses();
  NoLosses(NoLosses const&) = delete;
  NoLosses& operator=(NoLosses const&) = delete;

 private:
  uint32_t const store_;
  bool const before_;
};
