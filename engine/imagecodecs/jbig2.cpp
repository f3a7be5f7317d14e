// Our own, since the libraries for it are under licences that callers' programs cannot follow.
//
// A page is a sequence of segments: dictionaries of symbols and patterns, and regions that are drawn one over another.
#include <algorithm>
#include <cstring>
#include <deque>
#include <map>

#include "engine/base/error.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/imagecodecs/jbig2_regions.h"

namespace jbig2 {
namespace {

constexpr uint32_t kMostSymbols = 1 << 22;
constexpr uint32_t kUnknown = 0xFFFFFFFF;  // size of data, height of a page

// ---- Segments -------------------------------------------------------------------------------------------------------

enum class Type : uint8_t {
  Symbols = 0,
  Text = 4,
  Patterns = 16,
  Halftone = 20,
  Pixels = 36,
  Refinement = 40,
  Page = 48,
  EndOfPage = 49,
  EndOfStripe = 50,
  Table = 53,
};
// Regions have two more types each: they are drawn at once, while those of the first are for others to build on.
constexpr uint8_t kDrawn = 2, kDrawnWithoutLoss = 3;

struct Segment {
  uint32_t number = 0;
  Type type = Type::EndOfPage;
  bool isDrawn = false;
  bool hasRowCount = false;  // behind the data, whose size was not known when they were begun
  std::vector<uint32_t> references;
  std::string_view data;

  bool IsRegion() const {
    return type == Type::Text || type == Type::Halftone || type == Type::Pixels || type == Type::Refinement;
  }
};

constexpr size_t kRegionBytes = 17;  // of the entries that all regions have

// Where pixels end whose writer did not know it before: at a mark, and a count of rows behind it.
size_t FindEnd(std::string_view data) {
  if (data.size() <= kRegionBytes) return data.size();
  bool const isMmr = data[kRegionBytes] & 1;
  size_t const mark = data.find(isMmr ? std::string_view("\0\0", 2) : std::string_view("\xFF\xAC"), kRegionBytes + 1);
  return mark == data.npos ? data.size() : std::min(mark + 6, data.size());
}

// As many as there are in sound order.
std::vector<Segment> ReadSegments(std::string_view data) {
  constexpr std::string_view kFileStart("\x97JB2\r\n\x1A\n", 8);  // does not belong here, but comes
  if (data.substr(0, kFileStart.size()) == kFileStart) data.remove_prefix(data.size() > 8 && data[8] & 2 ? 9 : 13);
  std::vector<Segment> segments;
  Attempt([&] {
    while (!data.empty()) {
      BitReader bits(data);
      Segment segment;
      segment.number = bits.Read(32);
      uint32_t const flags = bits.Read(8);
      uint8_t type = flags & 0x3F;
      if (type < uint8_t(Type::Page) && (type % 4 == kDrawn || type % 4 == kDrawnWithoutLoss)) {
        segment.isDrawn = true;
        type &= 0x3C;
      }
      segment.type = Type(type);

      uint32_t count = bits.Read(3);
      if (count == 7) {
        count = bits.Read(29);
        bits.Skip(uint64_t{count} / 8 + 1);
      } else {
        bits.Read(5);
      }
      int const numberBits = segment.number <= 256 ? 8 : segment.number <= 65536 ? 16 : 32;
      for (uint32_t i = 0; i < count; i++) segment.references.push_back(bits.Read(numberBits));
      bits.Read(flags & 0x40 ? 32 : 8);  // its page
      uint32_t const size = bits.Read(32);

      data = bits.Rest();
      segment.hasRowCount = size == kUnknown;
      segment.data = data.substr(0, segment.hasRowCount ? FindEnd(data) : size);
      data.remove_prefix(segment.data.size());
      segments.push_back(std::move(segment));
    }
  });
  return segments;
}

struct Region {
  explicit Region(BitReader& bits)
      : width(bits.Read(32)),
        height(bits.Read(32)),
        x(int32_t(bits.Read(32))),
        y(int32_t(bits.Read(32))),
        combine(CombineOf(bits.Read(8) & 7)) {}

  static Combine CombineOf(uint32_t code) { return code <= uint32_t(Combine::Replace) ? Combine(code) : Combine::Or; }

  uint32_t width, height;
  int32_t x, y;
  Combine combine;
};

struct PageFacts {
  uint32_t width = 0, height = 0;
  bool isBlack = false;  // where nothing is drawn
};

PageFacts FindPage(std::vector<Segment> const& segments) {
  PageFacts page;
  for (Segment const& segment : segments) {
    Attempt([&] {
      BitReader bits(segment.data);
      if (segment.type == Type::Page && page.width == 0) {
        page.width = bits.Read(32);
        page.height = bits.Read(32);
        bits.Skip(8);  // the resolution
        page.isBlack = bits.Read(8) & 4;
      }
    });
  }
  if (page.height != kUnknown) return page;
  // It ends with its last stripe.
  page.height = 0;
  for (Segment const& segment : segments) {
    Attempt([&] {
      BitReader bits(segment.data);
      uint64_t end = 0;
      if (segment.type == Type::EndOfStripe) {
        end = uint64_t{bits.Read(32)} + 1;
      } else if (segment.IsRegion() && segment.isDrawn) {
        Region const region(bits);
        end = uint64_t(std::max<int64_t>(region.y, 0)) + region.height;
      }
      if (end < kUnknown) page.height = std::max(page.height, uint32_t(end));
    });
  }
  return page;
}

// ---- What they say --------------------------------------------------------------------------------------------------

void ReadOffsets(BitReader& bits, Offset* offsets, size_t count) {
  for (Offset* offset = offsets; offset < offsets + count; offset++) {
    offset->x = int8_t(bits.Read(8));
    offset->y = int8_t(bits.Read(8));
  }
}

Surroundings ReadSurroundings(BitReader& bits, int shape, bool isExtended = false) {
  Surroundings surroundings;
  surroundings.shape = shape;
  surroundings.isExtended = isExtended && shape == 0;
  ReadOffsets(bits, surroundings.moved.data(), Surroundings::CountMoved(shape, surroundings.isExtended));
  return surroundings;
}

Refinement ReadRefinement(BitReader& bits, int shape) {
  Refinement refinement;
  refinement.shape = shape;
  if (shape == 0) ReadOffsets(bits, refinement.moved.data(), 2);
  return refinement;
}

// The codes of symbols, whose lengths are packed by codes themselves.
HuffmanTable ReadSymbolCodes(BitReader& bits, size_t count) {
  constexpr int kLengths = 32, kRepeat = 32, kFewZeros = 33, kManyZeros = 34;
  std::vector<HuffmanLine> packed;
  for (int i = 0; i <= kManyZeros; i++) packed.push_back({i, uint8_t(bits.Read(4)), 0});
  HuffmanTable const lengths(std::move(packed));

  std::vector<HuffmanLine> codes;
  while (codes.size() < count) {
    int64_t const code = lengths.Next(bits).value();
    uint8_t length = 0;
    uint32_t repeats = 1;
    if (code < kLengths) {
      length = uint8_t(code);
    } else if (code == kRepeat) {
      if (codes.empty()) Fail(EngineError::Damaged);
      length = codes.back().codeLength;
      repeats = bits.Read(2) + 3;
    } else {
      repeats = code == kFewZeros ? bits.Read(3) + 3 : bits.Read(7) + 11;
    }
    for (; repeats > 0 && codes.size() < count; repeats--) codes.push_back({int32_t(codes.size()), length, 0});
  }
  bits.Align();
  return HuffmanTable(std::move(codes));
}

// ---- A page as it is drawn ------------------------------------------------------------------------------------------

class PageDecoder {
 public:
  PageDecoder(PageFacts const& facts, size_t dataSize)
      : budget_(MemoryFor(facts), WorkFor(facts, dataSize)), page_(facts.width, facts.height, budget_) {
    if (!facts.isBlack) return;
    page_.Fill();
    whiteFrom_ = facts.height;
  }

  void Decode(Segment const& segment) {
    Result result;
    switch (segment.type) {
      case Type::Symbols:
        DecodeSymbols(segment, result);
        break;
      case Type::Patterns:
        DecodePatterns(segment, result);
        break;
      case Type::Table:
        result.table = std::make_unique<HuffmanTable>(HuffmanTable::Read(segment.data));
        break;
      case Type::Text:
      case Type::Halftone:
      case Type::Pixels:
      case Type::Refinement:
        DecodeRegion(segment, result);
        break;
      default:
        return;
    }
    results_[segment.number] = std::move(result);
  }

  Bitmap Take() { return std::move(page_); }

 private:
  // What a segment leaves for others.
  struct Result {
    Pictures symbols, patterns;
    PictureContexts contexts;
    std::unique_ptr<HuffmanTable> table;
    std::unique_ptr<Bitmap> region;
  };

  static uint64_t Pixels(PageFacts const& facts) { return uint64_t{facts.width} * facts.height; }
  static uint64_t MemoryFor(PageFacts const& facts) { return (uint64_t{1} << 26) + Pixels(facts) / 2; }
  static uint64_t WorkFor(PageFacts const& facts, size_t dataSize) {
    constexpr uint64_t kAlways = 1 << 24, kPasses = 16, kOfSmallPages = 1 << 25, kPixelsOfByte = 1024;
    uint64_t const pixels = Pixels(facts);
    return kAlways + pixels + std::min(pixels, kOfSmallPages) * kPasses + dataSize * kPixelsOfByte;
  }

  template <class Action>
  void ForReferences(Segment const& segment, Action action) {
    for (uint32_t const number : segment.references) {
      auto const found = results_.find(number);
      if (found != results_.end()) action(found->second);
    }
  }

  Pictures GatherPictures(Segment const& segment, Pictures Result::*kind) {
    Pictures pictures;
    ForReferences(segment, [&](Result const& result) {
      Pictures const& more = result.*kind;
      budget_.TakeMemory(more.size() * sizeof more[0]);
      pictures.insert(pictures.end(), more.begin(), more.end());
    });
    return pictures;
  }

  Bitmap const* Keep(Bitmap picture) { return &pictures_.emplace_back(std::move(picture)); }

  // Hands out the tables that a segment chooses: standard ones, or those that it refers to, each once.
  class Tables {
   public:
    Tables(PageDecoder& page, Segment const& segment) {
      page.ForReferences(segment, [&](Result const& result) {
        if (result.table) own_.push_back(result.table.get());
      });
    }
    HuffmanTable const& Choose(uint32_t choice, std::initializer_list<size_t> standard) {
      if (choice < standard.size()) return HuffmanTable::Standard(standard.begin()[choice]);
      if (next_ == own_.size()) Fail(EngineError::Damaged);
      return *own_[next_++];
    }

   private:
    std::vector<HuffmanTable const*> own_;
    size_t next_ = 0;
  };

  // How a dictionary has its symbols.
  struct SymbolCoding {
    Surroundings surroundings;  // of their pixels
    std::optional<Text> text;   // instead: each is put together from those before it
  };
  void DecodeSymbols(Segment const& segment, Result& result);
  static void SetSymbolTables(Source& source, uint32_t flags, Tables tables);
  void DecodeSymbolsOf(uint32_t height, Source& source, SymbolCoding const& coding, size_t all, Pictures& symbols);
  Bitmap DecodeSymbol(uint32_t width, uint32_t height, Source& source, SymbolCoding const& coding,
                      Pictures const& symbols);
  Bitmap DecodeRow(uint32_t width, uint32_t height, Source& source);
  Pictures ReadExported(Source& source, Pictures const& symbols);
  void DecodePatterns(Segment const& segment, Result& result);
  void DecodeRegion(Segment const& segment, Result& result);
  void DecodeText(Segment const& segment, BitReader& bits, Bitmap& target);
  void DecodeHalftone(Segment const& segment, BitReader& bits, Bitmap& target);
  void DecodePixels(BitReader& bits, Bitmap& target);
  void DecodeRefinement(Segment const& segment, BitReader& bits, Region const& region, Bitmap& target);

  Budget budget_;
  Bitmap page_;
  int64_t whiteFrom_ = 0;        // the rows in which nothing has been drawn
  std::deque<Bitmap> pictures_;  // all symbols and patterns
  std::map<uint32_t, Result> results_;
};

void PageDecoder::DecodeSymbols(Segment const& segment, Result& result) {
  BitReader header(segment.data);
  uint32_t const flags = header.Read(16);
  bool const isHuffman = flags & 1, isAggregate = flags & 2, reusesContexts = flags >> 8 & 1,
             keepsContexts = flags >> 9 & 1;
  SymbolCoding coding;
  if (!isHuffman) coding.surroundings = ReadSurroundings(header, flags >> 10 & 3);
  if (isAggregate) {
    coding.text.emplace();
    coding.text->isRefined = true;
    coding.text->refinement = ReadRefinement(header, flags >> 12 & 1);
  }
  uint32_t const exported = header.Read(32), added = header.Read(32);

  Pictures symbols = GatherPictures(segment, &Result::symbols);
  if (added > kMostSymbols || exported > symbols.size() + added) Fail(EngineError::Damaged);
  size_t const all = symbols.size() + added;
  if (isAggregate) coding.text->symbolBits = std::max(BitsFor(all), int{isHuffman});

  Source source = isHuffman ? Source::Huffman(header.Rest()) : Source::Arithmetic(header.Rest());
  if (isHuffman) SetSymbolTables(source, flags, Tables(*this, segment));
  if (reusesContexts) {
    ForReferences(segment, [&](Result const& other) {
      if (!other.contexts.generic.empty()) source.contexts = other.contexts;
    });
  }
  for (int64_t height = 0; symbols.size() < all;) {
    height += source.Need(Number::HeightStep);
    if (height < 0 || height > INT32_MAX) Fail(EngineError::Damaged);
    DecodeSymbolsOf(uint32_t(height), source, coding, all, symbols);
  }
  result.symbols = ReadExported(source, symbols);
  if (keepsContexts) {
    budget_.TakeMemory(source.contexts.generic.size() + source.contexts.refinement.size());
    result.contexts = std::move(source.contexts);
  }
}

void PageDecoder::SetSymbolTables(Source& source, uint32_t flags, Tables tables) {
  source.SetTable(Number::HeightStep, tables.Choose(flags >> 2 & 3, {4, 5}));
  source.SetTable(Number::WidthStep, tables.Choose(flags >> 4 & 3, {2, 3}));
  source.SetTable(Number::BitmapSize, tables.Choose(flags >> 6 & 1, {1}));
  source.SetTable(Number::InstanceCount, tables.Choose(flags >> 7 & 1, {1}));
  constexpr std::pair<Number, size_t> kOthers[] = {
      {Number::ExportRun, 1},  {Number::FirstPlace, 6},   {Number::PlaceStep, 8},
      {Number::StripStep, 11}, {Number::WidthChange, 15}, {Number::HeightChange, 15},
      {Number::OffsetX, 15},   {Number::OffsetY, 15},     {Number::DataSize, 1}};
  for (auto const& [kind, table] : kOthers) source.SetTable(kind, HuffmanTable::Standard(table));
}

// All of one height, one by one or side by side in one picture.
void PageDecoder::DecodeSymbolsOf(uint32_t height, Source& source, SymbolCoding const& coding, size_t all,
                                  Pictures& symbols) {
  bool const isOnePicture = source.IsHuffman() && !coding.text;
  budget_.Work(32);
  int64_t width = 0, total = 0;
  std::vector<uint32_t> widths;  // in the picture
  while (std::optional<int64_t> const step = source.Next(Number::WidthStep)) {
    width += *step;
    total += width;
    if (width < 0 || total > INT32_MAX || symbols.size() + widths.size() == all) Fail(EngineError::Damaged);
    budget_.Work(32);
    if (isOnePicture) {
      widths.push_back(uint32_t(width));
    } else {
      symbols.push_back(Keep(DecodeSymbol(uint32_t(width), height, source, coding, symbols)));
    }
  }
  if (widths.empty()) return;

  Bitmap const row = DecodeRow(uint32_t(total), height, source);
  int64_t x = 0;
  for (uint32_t const one : widths) {
    symbols.push_back(Keep(row.Part(x, 0, one, height, budget_)));
    x += one;
  }
}

Bitmap PageDecoder::DecodeSymbol(uint32_t width, uint32_t height, Source& source, SymbolCoding const& coding,
                                 Pictures const& symbols) {
  Bitmap symbol(width, height, budget_);
  if (!coding.text) {
    jbig2::DecodePixels(source.decisions, source.contexts.generic, coding.surroundings, false, nullptr, symbol,
                        budget_);
  } else if (int64_t const count = source.Need(Number::InstanceCount); count != 1) {
    Text text = *coding.text;
    text.instances = uint32_t(std::clamp<int64_t>(count, 0, UINT32_MAX));
    jbig2::DecodeText(source, text, symbols, symbol, budget_);
  } else {
    uint32_t const index = source.NextSymbol(coding.text->symbolBits, nullptr);
    int64_t const x = source.Need(Number::OffsetX), y = source.Need(Number::OffsetY);
    if (index >= symbols.size()) Fail(EngineError::Damaged);
    Refine(source, coding.text->refinement, *symbols[index], x, y, symbol, budget_);
  }
  return symbol;
}

// A picture among Huffman codes: as a fax, or plain.
Bitmap PageDecoder::DecodeRow(uint32_t width, uint32_t height, Source& source) {
  Bitmap row(width, height, budget_);
  int64_t const packedSize = source.Need(Number::BitmapSize);
  size_t const plainBytes = (size_t{width} + 7) / 8, size = packedSize ? size_t(packedSize) : plainBytes * height;
  source.bits.Align();
  std::string_view const data = source.bits.Rest();
  if (packedSize < 0 || size > data.size()) Fail(EngineError::Damaged);
  if (packedSize) {
    DecodeMmr(data.substr(0, size), row, budget_);
  } else {
    for (uint32_t y = 0; y < height; y++) std::memcpy(row.Row(y), data.data() + y * plainBytes, plainBytes);
  }
  source.bits.Skip(size);
  return row;
}

// Runs of symbols that stay, after runs of those that do not.
Pictures PageDecoder::ReadExported(Source& source, Pictures const& symbols) {
  Pictures exported;
  bool isExported = false;
  for (size_t at = 0; at < symbols.size(); isExported = !isExported) {
    int64_t const run = source.Need(Number::ExportRun);
    if (run < 0 || uint64_t(run) > symbols.size() - at) Fail(EngineError::Damaged);
    budget_.Work(32);
    auto const begin = symbols.begin() + ptrdiff_t(at);
    if (isExported) exported.insert(exported.end(), begin, begin + run);
    at += size_t(run);
  }
  budget_.TakeMemory(exported.size() * sizeof exported[0]);
  return exported;
}

void PageDecoder::DecodePatterns(Segment const& segment, Result& result) {
  BitReader bits(segment.data);
  uint32_t const flags = bits.Read(8), width = bits.Read(8), height = bits.Read(8), last = bits.Read(32);
  if (width == 0 || height == 0 || last >= kMostSymbols) Fail(EngineError::Damaged);
  Bitmap row((last + 1) * width, height, budget_);
  if (flags & 1) {
    DecodeMmr(bits.Rest(), row, budget_);
  } else {
    Surroundings surroundings;
    surroundings.shape = flags >> 1 & 3;
    surroundings.moved = {{{int8_t(-int(width)), 0}, {-3, -1}, {2, -2}, {-2, -2}}};
    Decisions decisions(bits.Rest());
    std::vector<Context> contexts;
    jbig2::DecodePixels(decisions, contexts, surroundings, false, nullptr, row, budget_);
  }
  for (uint32_t i = 0; i <= last; i++) {
    result.patterns.push_back(Keep(row.Part(int64_t{i} * width, 0, width, height, budget_)));
  }
}

void PageDecoder::DecodeRegion(Segment const& segment, Result& result) {
  BitReader bits(segment.data);
  Region region(bits);
  if (segment.hasRowCount && segment.data.size() >= 4) {
    BitReader rows(segment.data.substr(segment.data.size() - 4));
    region.height = std::min(region.height, rows.Read(32));
  }
  // Most pages are one region or several strips, which need no place of their own.
  int64_t const end = int64_t{region.y} + region.height;
  bool const isOnWhite = region.y >= whiteFrom_ && end <= page_.Height() && segment.type != Type::Refinement &&
                         region.combine != Combine::And && region.combine != Combine::Xnor;
  bool const isStrip = segment.isDrawn && isOnWhite && region.x == 0 && region.width == page_.Width();
  auto target = std::make_unique<Bitmap>(isStrip ? page_.Strip(uint32_t(region.y), region.height)
                                                 : Bitmap(region.width, region.height, budget_));
  // What could be read before some damage is drawn, too.
  MeetsDamage([&] {
    switch (segment.type) {
      case Type::Text:
        return DecodeText(segment, bits, *target);
      case Type::Halftone:
        return DecodeHalftone(segment, bits, *target);
      case Type::Refinement:
        return DecodeRefinement(segment, bits, region, *target);
      default:
        return DecodePixels(bits, *target);
    }
  });
  if (segment.isDrawn) {
    budget_.Work(uint64_t{region.width} * region.height / 64);
    if (!isStrip) page_.Draw(*target, region.x, region.y, region.combine);
    whiteFrom_ = std::max(whiteFrom_, end);
  } else {
    result.region = std::move(target);
  }
}

void PageDecoder::DecodeText(Segment const& segment, BitReader& bits, Bitmap& target) {
  uint32_t const flags = bits.Read(16);
  bool const isHuffman = flags & 1;
  Text text;
  text.isRefined = flags & 2;
  text.stripBits = flags >> 2 & 3;
  text.corner = Text::Corner(flags >> 4 & 3);
  text.isTransposed = flags >> 6 & 1;
  text.combine = Combine(flags >> 7 & 3);
  if (flags >> 9 & 1) target.Fill();
  text.extraStep = int(flags >> 10 & 31);
  if (text.extraStep >= 16) text.extraStep -= 32;
  uint32_t const tableFlags = isHuffman ? bits.Read(16) : 0;
  if (text.isRefined) text.refinement = ReadRefinement(bits, flags >> 15 & 1);
  text.instances = bits.Read(32);

  Pictures const symbols = GatherPictures(segment, &Result::symbols);
  text.symbolBits = BitsFor(symbols.size());
  if (!isHuffman) {
    Source source = Source::Arithmetic(bits.Rest());
    return jbig2::DecodeText(source, text, symbols, target, budget_);
  }
  HuffmanTable const codes = ReadSymbolCodes(bits, symbols.size());
  text.symbolCodes = &codes;
  Source source = Source::Huffman(bits.Rest());
  Tables tables(*this, segment);
  struct {
    Number kind;
    int shift;
    uint32_t mask;
    std::initializer_list<size_t> standard;
  } const choices[] = {{Number::FirstPlace, 0, 3, {6, 7}},      {Number::PlaceStep, 2, 3, {8, 9, 10}},
                       {Number::StripStep, 4, 3, {11, 12, 13}}, {Number::WidthChange, 6, 3, {14, 15}},
                       {Number::HeightChange, 8, 3, {14, 15}},  {Number::OffsetX, 10, 3, {14, 15}},
                       {Number::OffsetY, 12, 3, {14, 15}},      {Number::DataSize, 14, 1, {1}}};
  for (auto const& choice : choices) {
    source.SetTable(choice.kind, tables.Choose(tableFlags >> choice.shift & choice.mask, choice.standard));
  }
  jbig2::DecodeText(source, text, symbols, target, budget_);
}

void PageDecoder::DecodeHalftone(Segment const& segment, BitReader& bits, Bitmap& target) {
  Halftone halftone;
  uint32_t const flags = bits.Read(8);
  halftone.isMmr = flags & 1;
  halftone.shape = flags >> 1 & 3;
  halftone.hasSkips = flags >> 3 & 1;
  halftone.combine = Region::CombineOf(flags >> 4 & 7);
  if (flags >> 7) target.Fill();
  halftone.width = bits.Read(32);
  halftone.height = bits.Read(32);
  halftone.x = int32_t(bits.Read(32));
  halftone.y = int32_t(bits.Read(32));
  halftone.stepX = uint16_t(bits.Read(16));
  halftone.stepY = uint16_t(bits.Read(16));
  jbig2::DecodeHalftone(bits.Rest(), halftone, GatherPictures(segment, &Result::patterns), target, budget_);
}

void PageDecoder::DecodePixels(BitReader& bits, Bitmap& target) {
  uint32_t const flags = bits.Read(8);
  if (flags & 1) {
    DecodeMmr(bits.Rest(), target, budget_);
    return;
  }
  Surroundings const surroundings = ReadSurroundings(bits, flags >> 1 & 3, flags >> 4 & 1);
  Decisions decisions(bits.Rest());
  std::vector<Context> contexts;
  jbig2::DecodePixels(decisions, contexts, surroundings, flags >> 3 & 1, nullptr, target, budget_);
}

void PageDecoder::DecodeRefinement(Segment const& segment, BitReader& bits, Region const& region, Bitmap& target) {
  uint32_t const flags = bits.Read(8);
  Refinement refinement = ReadRefinement(bits, flags & 1);
  refinement.hasRepeats = flags >> 1 & 1;
  Bitmap const* old = nullptr;
  ForReferences(segment, [&](Result const& result) {
    if (result.region) old = result.region.get();
  });
  Bitmap page;
  if (!old) old = &(page = page_.Part(region.x, region.y, region.width, region.height, budget_));
  Decisions decisions(bits.Rest());
  std::vector<Context> contexts;
  Refine(decisions, contexts, refinement, *old, 0, 0, target, budget_);
}

// ---- The rows of the page -------------------------------------------------------------------------------------------

class Jbig2Rows : public RowReader {
 public:
  Jbig2Rows(PictureShape const& shape, std::string data, std::string globals)
      : RowReader(shape), data_(std::move(data)), globals_(std::move(globals)) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    if (next_ == 0) Decode();
    uint8_t const* const from = page_.Row(next_++);
    std::transform(from, from + shape_.RowBytes(), row, [](uint8_t pixels) { return uint8_t(~pixels); });
    return true;
  }

 private:
  // Damaged segments leave the others as they are.
  void Decode() {
    std::vector<Segment> const segments = ReadSegments(data_);
    PageDecoder page(FindPage(segments), data_.size() + globals_.size());
    auto const decode = [&page](Segment const& segment) {
      if (MeetsDamage([&] { page.Decode(segment); })) NoteDamage();
    };
    for (Segment const& segment : ReadSegments(globals_)) decode(segment);
    for (Segment const& segment : segments) {
      if (segment.type == Type::EndOfPage) break;
      decode(segment);
    }
    page_ = page.Take();
    data_ = globals_ = {};
  }

  std::string data_, globals_;
  Bitmap page_;
  uint32_t next_ = 0;
};

}  // namespace
}  // namespace jbig2

std::unique_ptr<RowReader> ReadJbig2(std::string data, std::string_view globals) {
  jbig2::PageFacts const page = jbig2::FindPage(jbig2::ReadSegments(data));
  if (page.width == 0 || page.height == 0) Fail(EngineError::Damaged, "no JBIG2 page");
  // Even a blank page takes some bytes when it is very large.
  constexpr uint64_t kAlways = uint64_t{1} << 28, kPixelsOfByte = 1 << 16;
  if (uint64_t{page.width} * page.height > kAlways + data.size() * kPixelsOfByte) Fail(EngineError::MemoryLimit);
  PictureShape const shape{page.width, page.height, 1, 1};
  return std::make_unique<jbig2::Jbig2Rows>(shape, std::move(data), std::string(globals));
}
