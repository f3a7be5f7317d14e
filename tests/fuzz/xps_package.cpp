// Takes whatever bytes it gets for an XPS package.
#include "tests/engine/xps_support.h"
#include "tests/fuzz/small_page.h"

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  StartEngine();
  IgnoreFailure([&] { ConvertXpsBytes({reinterpret_cast<char const*>(data), size}).Release(); });
  return 0;
}
