#include "engine/codecs/filters.h"

#include "engine/base/error.h"
#include "engine/codecs/codec.h"

namespace {

struct Filter {
  std::string_view name, shortName;
  FilterKind kind;
  decltype(&DecodeFlate) decode = nullptr;
  decltype(&EncodeFlate) encode = nullptr;
};

constexpr Filter kFilters[] = {
    {"FlateDecode", "Fl", FilterKind::Data, DecodeFlate, EncodeFlate},
    {"LZWDecode", "LZW", FilterKind::Data, DecodeLzw, EncodeLzw},
    {"ASCII85Decode", "A85", FilterKind::Data, DecodeAscii85, EncodeAscii85},
    {"ASCIIHexDecode", "AHx", FilterKind::Data, DecodeAsciiHex, EncodeAsciiHex},
    {"RunLengthDecode", "RL", FilterKind::Data, DecodeRunLength, EncodeRunLength},
    {"DCTDecode", "DCT", FilterKind::Image},
    {"CCITTFaxDecode", "CCF", FilterKind::Image},
    {"JPXDecode", "JPX", FilterKind::Image},
    {"JBIG2Decode", "JBIG2", FilterKind::Image},
    {"Crypt", "Crypt", FilterKind::Crypt},
};

Filter const* Find(std::string_view name) {
  for (Filter const& filter : kFilters) {
    if (name == filter.name || name == filter.shortName) return &filter;
  }
  return nullptr;
}

}  // namespace

FilterKind KindOfFilter(std::string_view name) {
  Filter const* const filter = Find(name);
  return filter ? filter->kind : FilterKind::Unknown;
}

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

std::string Encode(std::string_view filter, FilterParameters const& parameters, std::string_view data) {
  struct Collector : Writer {
    explicit Collector(std::string& all) : all(all) {}
    void Write(std::string_view bytes) override { all.append(bytes); }
    std::string& all;
  };
  std::string encoded;
  if (Filter const* const found = Find(filter); found && found->encode == EncodeFlate) {
    if (parameters.predictor == 1) return Deflate(data);
    auto const rows = ApplyPredictor(parameters, std::make_unique<Collector>(encoded));
    rows->Write(data);
    rows->Finish();
    return Deflate(encoded);
  }
  auto const encoder = Encode(filter, parameters, std::make_unique<Collector>(encoded));
  encoder->Write(data);
  encoder->Finish();
  return encoded;
}
