// Callers register their factories for all classes at start, also for those that are not exported yet. What EXPORT
// makes for a class takes the place of its line here, which can go then.
#include "interop/boundary.h"

#define LATER(NAME) \
  extern "C"        \
      __attribute__((visibility("default"), weak)) void SWIGRegister##NAME##ObjectFactoryCallback_VXKL(Factory) {}

LATER(PDFOptimizer)
