// Decodes whatever bytes it gets with every filter, and encodes them. However they are read, the same must come out.
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <string_view>

#include "engine/base/error.h"
#include "engine/codecs/codec.h"
#include "engine/codecs/filters.h"

namespace {

constexpr size_t kMost = 100000;  // bytes that are looked at, since a few may decode to very many

std::string ReadBySteps(Reader& reader, size_t step) {
  std::string all;
  std::string piece(step, 0);
  while (size_t const count = all.size() < kMost ? reader.Read(piece.data(), step) : 0) all.append(piece, 0, count);
  all.resize(std::min(all.size(), kMost));
  return all;
}

void Use(std::string_view filter, FilterParameters const& parameters, std::string_view data) {
  std::string const decoded =
      ReadBySteps(*Decode(filter, parameters, std::make_unique<ViewReader>(data)), size_t{1} << 16);
  if (decoded != ReadBySteps(*Decode(filter, parameters, std::make_unique<ViewReader>(data)), 100)) std::abort();
  if (decoded.size() < kMost && decoded != Decode(filter, parameters, data, kMost)) std::abort();

  if (Decode(filter, parameters, Encode(filter, parameters, data)) != data) std::abort();
}

}  // namespace

// The last bytes choose the parameters.
extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  if (size < 4) return 0;
  uint8_t const* const choice = data + size - 4;
  constexpr int kPredictors[] = {1, 2, 10, 11, 12, 13, 14, 15};
  FilterParameters const parameters{kPredictors[choice[0] % 8], choice[1] % 6, 1 << choice[1] / 6 % 6, choice[2],
                                    choice[3] % 2};
  for (char const* const filter : {"FlateDecode", "LZWDecode", "ASCII85Decode", "ASCIIHexDecode", "RunLengthDecode"}) {
    // Impossible parameters are refused.
    IgnoreFailure([&] { Use(filter, parameters, {reinterpret_cast<char const*>(data), size - 4}); });
  }
  return 0;
}
