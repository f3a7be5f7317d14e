// Handles of counted objects.
#include "engine/base/counted.h"

#include <gtest/gtest.h>

#include <thread>

#include "engine/base/thread.h"
#include "tests/engine/support.h"

namespace {

// Counts itself in a variable of the test, which shows when the last reference is gone. It takes
// the kind of clips so that it can be passed as a CoreClip.
struct Thing : Counted {
  static constexpr CountedKind kKind = CountedKind::Clip;
  explicit Thing(int& living) : Counted(kKind), living(living) { living++; }
  ~Thing() override { living--; }
  int& living;
  Ref<Thing> part;
};

// Has another kind, so that looking for it by the handle of a Thing must find nothing.
struct Other : Counted {
  static constexpr CountedKind kKind = CountedKind::Font;
  Other() : Counted(kKind) {}
};

TEST(Counted, HandlesNameTheirObjectAndNothingElse) {
  int living = 0;
  // The temporary Ref is gone after this line, so the caller's reference alone keeps the object.
  CoreClip const first = GiveOut<CoreClip>(MakeRef<Thing>(living));
  EXPECT_EQ(living, 1);
  EXPECT_EQ(Borrow<CoreClip>(Ref<Thing>(&CountedOf<Thing>(first))), first);
  EXPECT_FALSE(FindCounted<Other>(first));

  Counted::GiveBackCallersReference(first.value);
  EXPECT_EQ(living, 0);
  CoreClip const second = GiveOut<CoreClip>(MakeRef<Thing>(living));
  EXPECT_NE(first, second);
  EXPECT_FALSE(FindCounted<Thing>(first));  // its place was used again
  // Giving back an outdated handle must not take the reference of the object that now has its
  // place.
  Counted::GiveBackCallersReference(first.value);
  EXPECT_EQ(living, 1);
  Counted::GiveBackCallersReference(second.value);
}

TEST(Counted, CallersGiveBackOnlyWhatTheyWereGiven) {
  int living = 0;
  Ref<Thing> const holder = MakeRef<Thing>(living);
  holder->part = MakeRef<Thing>(living);
  CoreClip const borrowed = Borrow<CoreClip>(holder->part);
  // A borrowed handle came without a reference, so there is nothing to give back and the holder's
  // part stays.
  Counted::GiveBackCallersReference(borrowed.value);
  EXPECT_EQ(living, 2);
  // From here on the caller has a share of its own, which keeps the part when the holder drops it.
  Counted::AddCallersReference(borrowed.value);
  holder->part = {};
  EXPECT_TRUE(FindCounted<Thing>(borrowed));
  Counted::GiveBackCallersReference(borrowed.value);
  EXPECT_EQ(living, 1);
}

TEST(Counted, WhatCallersLeaveGoesWithTheEngine) {
  int living = 0;
  std::thread([&] {
    StartEngine();
    Ref<Thing> holder = MakeRef<Thing>(living);
    holder->part = MakeRef<Thing>(living);
    GiveOut<CoreClip>(holder->part);
    GiveOut<CoreClip>(holder);
    // Only what callers were given is left now, and ending the thread has to release it.
    holder = {};
    EndThread();
  }).join();
  EXPECT_EQ(living, 0);
}

}  // namespace
