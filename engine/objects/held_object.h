// A handle that keeps its object. Plain handles keep nothing, which is right for arguments and locals.
//
//   class Function : public Counted {
//     HeldObject const dictionary_;  // GetEntry(dictionary_, Names::Domain)
//   };
//
// Between the calls of callers, what nobody can reach any more is looked for and destroyed: all that neither its
// document nor a HeldObject leads to, except that documents keep new indirect objects which are no streams. So whoever
// keeps such an object from one call to the next holds it, be it in a cache. Callers' own objects are held for them.
#pragma once

#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "engine/api/types.h"

class ObjectStore;
struct FileStamp;

class HeldObject {
 public:
  HeldObject() = default;
  HeldObject(QorObj object);  // NOLINT: as plain as a handle
  HeldObject(HeldObject const& other) : HeldObject(other.object_) {}
  HeldObject(HeldObject&& other) noexcept
      : object_(std::exchange(other.object_, {})), isCounted_(std::exchange(other.isCounted_, false)) {}
  ~HeldObject();
  HeldObject& operator=(HeldObject other) noexcept {
    std::swap(object_, other.object_);
    std::swap(isCounted_, other.isCounted_);
    return *this;
  }

  QorObj Get() const { return object_; }
  operator QorObj() const { return object_; }
  explicit operator bool() const { return bool(object_); }

 private:
  QorObj object_;
  bool isCounted_ = false;
};

// The same for what outlives its document: when that closes, a copy in the temporary store takes the object's place.
// Large data stay in the document's file until somebody needs them, if that can be (left_data.h).
class LastingObject {
 public:
  LastingObject() = default;
  LastingObject(QorObj object);  // NOLINT: as plain as a handle
  LastingObject(LastingObject const& other) : LastingObject(other.Get()) {}
  ~LastingObject();
  LastingObject& operator=(LastingObject const& other);

  QorObj Get() const { return object_; }
  operator QorObj() const { return object_; }
  explicit operator bool() const { return bool(object_); }

  static bool AnyIn(ObjectStore& store);
  // Copies what is held before the store goes. What cannot be read is gone. The stamp is that of its file; null: that
  // cannot stay open. The last step comes when the copies are there; when it fails, all is gone.
  static void Rescue(ObjectStore& store, FileStamp const* stamp, std::function<void()> const& lastStep);

  // The same for indirect objects that lose something for good while their store stays: other documents go on with what
  // they have got from it. Should a copy come back to the store, it is the object there once more. Answers whether
  // anybody holds one.
  static bool KeepAsTheyAre(std::vector<QorObj> const& objects);

 private:
  void Join();
  void Leave();

  HeldObject object_;
  uint32_t store_ = 0;  // that knows of this; 0: none
};

// How many hold a direct object: HeldObjects, LastingObjects and callers.
uint32_t HoldersOf(QorObj object);

// The same for callers, who say when they let go. False when there is nothing to let go of: no count was needed.
bool HoldObject(QorObj object);
void LetGoOfObject(QorObj object);

// Looks for what nobody can reach any more, if enough was made since the last time. Only between the calls of callers.
void SweepObjects();
