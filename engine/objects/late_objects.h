// Objects that wait with their changes until a caller looks at them, since many may follow each other.
#pragma once

#include "engine/api/types.h"

struct LateObjects {
  static inline __thread int documents = 0;  // of the thread that have some
  static inline void (*update)(QorObj container) = nullptr;

  // Comes before a caller reads or changes an array or a dictionary.
  static QorObj UpToDate(QorObj container) {
    if (documents) update(container);
    return container;
  }
};
