// Reads whatever bytes it gets as a picture, by the filter that they look like.
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/imagecodecs/image_codecs.h"

namespace {

constexpr uint64_t kMost = 1 << 22;  // bytes of samples that are looked at

std::unique_ptr<RowReader> Open(std::string data) {
  auto const begins = [&](std::string_view start) { return std::string_view(data).substr(0, start.size()) == start; };
  uint8_t const choice = uint8_t(data.back());
  if (begins("\xFF\xD8")) return ReadJpeg(ReadCopy(std::move(data)), {choice % 3 - 1, choice / 3 % 4});
  if (begins("\xFF\x4F") || begins(std::string_view("\0\0\0\x0C", 4))) {
    return ReadJpeg2000(std::move(data), {choice % 4, 0, (choice & 4) != 0}).rows;
  }
  if (begins(std::string_view("\0\0", 2))) return ReadJbig2(data, data.substr(data.size() / 2));
  FaxParameters parameters;
  parameters.k = choice % 3 - 1;
  parameters.isByteAligned = choice & 4;
  parameters.hasLineEnds = choice & 8;
  parameters.hasBlockEnd = choice & 16;
  parameters.columns = 1 + data.size() % 3000;
  parameters.rows = choice & 32 ? 0 : 200;
  return ReadFax(ReadCopy(std::move(data)), parameters);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  if (size < 4) return 0;
  IgnoreFailure([&] {
    auto const rows = Open({reinterpret_cast<char const*>(data), size});
    std::vector<uint8_t> row(rows->Shape().RowBytes());
    if (row.size() > kMost) return;
    for (uint64_t read = 0; read < kMost && rows->Next(row.data());) read += row.size() + 1;
  });
  return 0;
}
