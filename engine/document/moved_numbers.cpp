/*
 * Keeps the row as stretches sorted by old and present number, each reaching up to the next.
 * Insert and Remove first let SplitAt cut the stretches where the change begins or ends, then
 * shift those behind. Now takes the stretch that holds an old number and adds the distance from
 * its beginning, or nothing if it is gone.
 */
#include "engine/document/moved_numbers.h"

#include <algorithm>

void MovedNumbers::SplitAt(int32_t now) {
  auto const next =
      std::find_if(stretches_.begin(), stretches_.end(), [&](Stretch const& one) { return one.now >= now; });
  if (next == stretches_.begin()) return;
  Stretch const before = next[-1];
  int32_t const then = before.then + (now - before.now);
  // There is nothing to cut in what is gone, nor among numbers that only came later: no old number
  // lies there.
  bool const isInside = !before.isGone && (next == stretches_.end() || then < next->then);
  if (isInside) stretches_.insert(next, {then, now, false});
}

void MovedNumbers::Insert(int32_t index, int32_t count) {
  // Insert(3, 2) into a fresh row gives {0, 0} and {3, 5}: Now(2) stays 2 and Now(4) is 5 + 1 = 6.
  SplitAt(index);
  for (Stretch& one : stretches_) {
    if (one.now >= index) one.now += count;
  }
}

void MovedNumbers::Remove(int32_t index, int32_t count) {
  SplitAt(index);
  SplitAt(index + count);
  for (Stretch& one : stretches_) {
    if (one.now >= index + count) {
      one.now -= count;
    } else if (one.now >= index) {
      one.now = index;
      one.isGone = true;
    }
  }
  // Neighbours that are gone and lie at the same place answer alike, so one is enough. This keeps
  // repeated removals at one place from filling the row.
  auto const areOne = [](Stretch const& a, Stretch const& b) { return a.isGone && b.isGone && a.now == b.now; };
  stretches_.erase(std::unique(stretches_.begin(), stretches_.end(), areOne), stretches_.end());
}

MovedNumbers::Stretch const* MovedNumbers::Behind(int32_t then) const {
  Stretch const* next = stretches_.data() + 1;
  while (next < stretches_.data() + stretches_.size() && next->then <= then) next++;
  return next;
}

int32_t MovedNumbers::Now(int32_t then) const {
  Stretch const& stretch = Behind(then)[-1];
  int64_t const way = stretch.isGone ? 0 : then - stretch.then;
  return static_cast<int32_t>(std::min<int64_t>(stretch.now + way, INT32_MAX));
}
