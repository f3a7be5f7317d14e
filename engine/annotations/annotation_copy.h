// An annotation that was copied and can be pasted, also when its document has closed.
#pragma once

#include <optional>

#include "engine/base/geometry.h"
#include "engine/objects/held_object.h"

class AnnotationCopy {
 public:
  // Makes a copy for callers, who give it back with Free.
  static CoreAnnotationCopy HandOut(QorObj annotation);
  static AnnotationCopy& Of(CoreAnnotationCopy handle);  // raises BadArgument for null
  static void Free(CoreAnnotationCopy handle);

  // A new annotation, the last of the page. Its lower left corner comes to the place, or stays where it was. In another
  // document it leads to no page any more.
  QorObj Paste(QorObj page, std::optional<Point> place) const;

 private:
  explicit AnnotationCopy(QorObj annotation);

  HeldObject near_;  // in its own document, where links lead to pages
  HeldObject far_;
};
