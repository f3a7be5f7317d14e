// Takes whatever bytes it gets for a page of an XPS package, then for a picture on one.
#include "tests/engine/xps_support.h"
#include "tests/fuzz/small_page.h"

namespace {

void Convert(std::vector<XpsPart> const& parts) {
  IgnoreFailure([&] { ConvertXpsBytes(ZipOf(parts)).Release(); });
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  StartEngine();
  static std::string const font = BytesOnDisk(RESOURCES_DIR "/Font/LiberationSans-Regular.ttf");
  std::string const bytes(reinterpret_cast<char const*>(data), size);
  Convert(XpsPartsOf({bytes}, {{"F.ttf", font}}));
  Convert(XpsPartsOf({"<Path Data='M 0,0 H 9 V 9 Z'><Path.Fill><ImageBrush Viewbox='0,0,1,1' Viewport='0,0,1,1' "
                      "ImageSource='/P'/></Path.Fill></Path>"},
                     {{"P", bytes}}));
  return 0;
}
