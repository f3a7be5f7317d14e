#include "engine/codecs/filters.h"

#include <algorithm>
#include <iterator>

#include "engine/base/error.h"
#include "engine/base/mapping.h"
#include "engine/codecs/codec.h"

namespace {

struct Filter {
  std::string_view name, shortName;
  decltype(&DecodeFlate) decode = nullptr;
  decltype(&EncodeFlate) encode = nullptr;
  ImageFilter image = ImageFilter::None;
};

constexpr Filter kFilters[] = {
    {"FlateDecode", "Fl", DecodeFlate, EncodeFlate},
    {"LZWDecode", "LZW", DecodeLzw, EncodeLzw},
    {"ASCII85Decode", "A85", DecodeAscii85, EncodeAscii85},
    {"ASCIIHexDecode", "AHx", DecodeAsciiHex, EncodeAsciiHex},
    {"RunLengthDecode", "RL", DecodeRunLength, EncodeRunLength},
    {"DCTDecode", "DCT", nullptr, nullptr, ImageFilter::Dct},
    {"CCITTFaxDecode", "CCF", nullptr, nullptr, ImageFilter::CcittFax},
    {"JPXDecode", "JPX", nullptr, nullptr, ImageFilter::Jpx},
    {"JBIG2Decode", "JBIG2", nullptr, nullptr, ImageFilter::Jbig2},
};

Filter const* Find(std::string_view name) {
  for (Filter const& filter : kFilters) {
    if (name == filter.name || name == filter.shortName) return &filter;
  }
  return nullptr;
}

}  // namespace

ImageFilter ImageFilterOf(std::string_view name) {
  Filter const* const filter = Find(name);
  return filter ? filter->image : ImageFilter::None;
}

std::string_view NameOf(ImageFilter filter) {
  auto const is = [filter](Filter const& other) { return other.image == filter; };
  return std::find_if(std::begin(kFilters), std::end(kFilters), is)->name;
}

std::string_view FullNameOf(std::string_view filter) {
  Filter const* const found = Find(filter);
  return found ? found->name : filter;
}

bool IsCryptFilter(std::string_view name) { return name == "Crypt"; }

std::unique_ptr<Reader> Decode(std::string_view filter, FilterParameters const& parameters,
                               std::unique_ptr<Reader> source) {
  Filter const* const found = Find(filter);
  if (!found || !found->decode) Refuse("Decoding " + std::string(filter));
  return found->decode(parameters, std::move(source));
}

std::unique_ptr<Writer> Encode(std::string_view filter, FilterParameters const& parameters,
                               std::unique_ptr<Writer> target) {
  Filter const* const found = Find(filter);
  if (!found || !found->encode) Refuse("Encoding with " + std::string(filter));
  return found->encode(parameters, std::move(target));
}

std::string Decode(std::string_view filter, FilterParameters const& parameters, std::string_view data, size_t limit,
                   bool* isDamaged) {
  if (Filter const* const found = Find(filter); found && found->decode == DecodeFlate) {
    std::string inflated = Inflate(data, 0, limit, isDamaged);
    UndoPredictor(parameters, inflated);
    return inflated;
  }
  return ReadUpTo(limit, *Decode(filter, parameters, std::make_unique<ViewReader>(data)));
}

size_t SizeOfPacked(std::string_view filter, FilterParameters const& parameters, std::string_view data, size_t most) {
  Filter const* const found = Find(filter);
  if (!found || !found->decode) return 0;
  if (found->decode == DecodeFlate) return SizeOfFlate(data, most);
  FilterParameters plain;
  plain.earlyChange = parameters.earlyChange;
  std::unique_ptr<Reader> const reader = found->decode(plain, std::make_unique<ViewReader>(data));
  char buffer[kPiece];
  for (size_t made = 0, got; (got = reader->Read(buffer, sizeof buffer)) > 0;) {
    if ((made += got) > most) return 0;
  }
  auto const& decoder = static_cast<Decoder const&>(*reader);  // which is all of it without a predictor
  return decoder.IsWhole() ? decoder.Passed() : 0;
}

std::optional<std::string> DecodeWhole(std::string_view filter, FilterParameters const& parameters,
                                       std::string_view data, size_t limit) {
  Filter const* const found = Find(filter);
  if (!found || !found->decode) return std::nullopt;
  try {
    // Filters without a checksum mark the end of their data at least.
    bool isDamaged = found->decode != DecodeFlate && !SizeOfPacked(filter, parameters, data, limit);
    std::string decoded = isDamaged ? std::string() : Decode(filter, parameters, data, limit, &isDamaged);
    if (!isDamaged) return decoded;
  } catch (CoreError const&) {  // too much, or parameters that make no sense
  }
  return std::nullopt;
}

std::string Encode(std::string_view filter, FilterParameters const& parameters, std::string_view data, int level) {
  struct Collector : Writer {
    explicit Collector(std::string& all) : all(all) {}
    void Write(std::string_view bytes) override { all.append(bytes); }
    std::string& all;
  };
  std::string encoded;
  if (Filter const* const found = Find(filter); found && found->encode == EncodeFlate) {
    if (parameters.predictor == 1) return Deflate(data, level);
    ReserveAhead(encoded, data.size() + data.size() / 64);  // each row gets a byte more
    auto const rows = ApplyPredictor(parameters, std::make_unique<Collector>(encoded));
    rows->Write(data);
    rows->Finish();
    return Deflate(encoded, level);
  }
  auto const encoder = Encode(filter, parameters, std::make_unique<Collector>(encoded));
  encoder->Write(data);
  encoder->Finish();
  return encoded;
}
