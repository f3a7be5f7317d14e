// Takes whatever objects it gets for those of a page, such as patterns, images, soft masks and fonts: draws the page
// and finds its words. Its content is object 4, its resources object 5.
#include <cstdint>

#include "tests/fuzz/small_page.h"

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  StartEngine();
  std::string const text =
      "%PDF-1.7\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj "
      "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R/Resources 5 0 R/Annots 6 0 R>>endobj\n" +
      std::string(reinterpret_cast<char const*>(data), size) + "\ntrailer<</Root 1 0 R>>";
  TryDrawing(text);
  TryWords(text);
  return 0;
}
