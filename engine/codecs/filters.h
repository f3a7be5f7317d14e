// The filters of PDF streams, in both directions. Filters of images (DCT, JPX, JBIG2, CCITT) are not among them: their
// data stays encoded here.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/stream.h"

// Where Flate data stop: as they should, early, or at what makes no sense to us, while others may read on.
enum class FlateEnd : uint8_t { Good, Cut, Broken };

// "DecodeParms" of one filter. Values out of range are refused when a filter is made.
struct FilterParameters {
  int predictor = 1;
  int colors = 1;
  int bitsPerComponent = 8;
  int columns = 1;
  int earlyChange = 1;

  // How much will come out, as far as whoever wants all of it knows: then it is unpacked at once, which takes a half to
  // a seventh of the time. 0: nobody knows, or wants a part.
  size_t expectedSize = 0;

  FlateEnd* end = nullptr;  // is set where Flate data stop, when somebody wants to know
};

// Both know full names and the abbreviations of inline images.
enum class ImageFilter : uint8_t { None, Dct, Jpx, Jbig2, CcittFax };
ImageFilter ImageFilterOf(std::string_view name);  // None for others
std::string_view NameOf(ImageFilter filter);
std::string_view FullNameOf(std::string_view filter);  // unknown ones stay as they are
bool IsCryptFilter(std::string_view name);

// What `source` delivers, decoded. Damaged data gives what can be read of it, as other readers do, and then ends.
std::unique_ptr<Reader> Decode(std::string_view filter, FilterParameters const& parameters,
                               std::unique_ptr<Reader> source);

// Encodes what is written and hands it to `target`. Refuses a filter that cannot be written.
std::unique_ptr<Writer> Encode(std::string_view filter, FilterParameters const& parameters,
                               std::unique_ptr<Writer> target);

// The same for data that is all at hand, at the highest speed. Throws MemoryLimit when more than `limit` bytes come
// out. Sets `isDamaged` when a checksum shows that the data are not what they were; it stays as it is otherwise.
std::string Decode(std::string_view filter, FilterParameters const& parameters, std::string_view data,
                   size_t limit = SIZE_MAX, bool* isDamaged = nullptr);
std::string Encode(std::string_view filter, FilterParameters const& parameters, std::string_view data, int level = 6);

// How long packed data are that anything may follow on. 0 when nothing marks their end, or when they unpack to more
// than `most` bytes.
size_t SizeOfPacked(std::string_view filter, FilterParameters const& parameters, std::string_view data, size_t most);

// Nothing when the data are damaged or end early, as far as they tell, or when more than `limit` bytes come out.
std::optional<std::string> DecodeWhole(std::string_view filter, FilterParameters const& parameters,
                                       std::string_view data, size_t limit);

// What Flate data show of themselves: their checksum is right; it is wrong, perhaps since their writer makes no others;
// or they make no sense long before their end. Unknown where they have no end, as some writers leave them, or unpack to
// more than `most` bytes.
enum class FlateState : uint8_t { Good, WrongSum, Broken, Unknown };
FlateState CheckFlate(std::string_view data, size_t most);

// Flate alone. A right `expectedSize` saves time, a wrong one does no harm.
std::string Inflate(std::string_view data, size_t expectedSize = 0, size_t limit = SIZE_MAX, bool* isDamaged = nullptr);
std::string Deflate(std::string_view data, int level = 6);  // 0 (none) to 12 (smallest)

// What files in ZIP packages are made of: Flate data without header and checksum. Throws Damaged unless just so many
// bytes come out.
std::string InflateBare(std::string_view data, size_t size);
uint32_t Crc32(std::string_view data);
