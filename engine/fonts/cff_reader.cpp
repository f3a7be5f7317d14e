#include "engine/fonts/cff_reader.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>

#include "engine/fonts/cff_shape_check.h"
#include "engine/fonts/encodings.h"
#include "engine/fonts/font_bytes.h"

namespace {

// ---- The file -------------------------------------------------------------------------------------------------------

std::string_view CffOf(FontProgram const& program) {
  std::string_view const bytes = program.Bytes();
  Require(program.OutlineFormat() == FontProgram::Format::Cff);
  if (bytes[0] == '\1') return bytes;
  size_t const start = bytes.substr(0, 4) == "ttcf" ? NumberAt(bytes, 12 + size_t(program.Index()) * 4, 4) : 0;
  for (uint32_t table = 0, count = NumberAt(bytes, start + 4, 2); table < count; table++) {
    size_t const entry = start + 12 + size_t{table} * 16;
    if (PartOf(bytes, entry, 4) == "CFF ") {
      return PartOf(bytes, NumberAt(bytes, entry + 8, 4), NumberAt(bytes, entry + 12, 4));
    }
  }
  Fail(EngineError::BadObject);
}

struct Index {
  std::vector<std::string_view> items;
  size_t end = 0;  // of all of it
};

Index ReadIndex(std::string_view bytes, size_t at) {
  uint32_t const count = NumberAt(bytes, at, 2);
  if (!count) return {{}, at + 2};
  int const size = static_cast<int>(NumberAt(bytes, at + 2, 1));
  Require(size >= 1 && size <= 4);
  size_t const offsets = at + 3, data = offsets + (size_t{count} + 1) * size - 1;
  Index index;
  index.items.reserve(count);
  uint32_t begin = NumberAt(bytes, offsets, size);
  Require(begin == 1);
  for (uint32_t i = 1; i <= count; i++) {
    uint32_t const end = NumberAt(bytes, offsets + size_t{i} * size, size);
    Require(end >= begin);
    index.items.push_back(PartOf(bytes, data + begin, end - begin));
    begin = end;
  }
  index.end = data + begin;
  return index;
}

struct Entry {
  int operation;
  std::vector<double> numbers;
  std::string_view written;  // the numbers
};

// A number of half bytes: digits, a point, exponents, the sign and the end.
double ReadReal(std::string_view bytes, size_t& at) {
  constexpr char const* kParts[] = {"0", "1", "2", "3", "4", "5", "6", "7", "8", "9", ".", "E", "E-", nullptr, "-"};
  std::string text;
  for (;;) {
    uint32_t const byte = NumberAt(bytes, at++, 1);
    for (uint32_t const half : {byte >> 4, byte & 15}) {
      if (half == 15) {
        double value = 0;
        auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        Require(error == std::errc() && end == text.data() + text.size() && std::isfinite(value));
        return value;
      }
      Require(kParts[half] && text.size() < 40);
      text += kParts[half];
    }
  }
}

class Dictionary {
 public:
  explicit Dictionary(std::string_view bytes) {
    Entry entry{};
    for (size_t at = 0, start = 0; at < bytes.size();) {
      uint32_t const byte = NumberAt(bytes, at, 1);
      if (byte <= 21) {
        entry.written = bytes.substr(start, at - start);
        entry.operation = byte == 12 ? CffEscaped(static_cast<int>(NumberAt(bytes, ++at, 1))) : static_cast<int>(byte);
        entries_.push_back(std::move(entry));
        entry = {};
        start = ++at;
        continue;
      }
      constexpr size_t kMostNumbers = 48;
      Require(entry.numbers.size() < kMostNumbers);
      entry.numbers.push_back(ReadNumber(bytes, at));
    }
    Require(entry.numbers.empty());
  }

  std::vector<Entry> const& Entries() const { return entries_; }
  Entry const* Find(int operation) const {
    auto const found = std::find_if(entries_.begin(), entries_.end(),
                                    [operation](Entry const& entry) { return entry.operation == operation; });
    return found == entries_.end() ? nullptr : &*found;
  }
  // What stands for the entry where it is missing.
  double Number(int operation, double usual) const {
    Entry const* const entry = Find(operation);
    if (!entry) return usual;
    Require(entry->numbers.size() == 1);
    return entry->numbers[0];
  }
  size_t Place(int operation) const {
    double const place = Number(operation, 0);
    Require(place >= 0 && place < 1e9);
    return static_cast<size_t>(place);
  }

 private:
  static double ReadNumber(std::string_view bytes, size_t& at) {
    auto const byte = static_cast<int>(NumberAt(bytes, at++, 1));
    if (byte == 30) return ReadReal(bytes, at);
    if (byte == 28) return at += 2, static_cast<int16_t>(NumberAt(bytes, at - 2, 2));
    if (byte == 29) return at += 4, static_cast<int32_t>(NumberAt(bytes, at - 4, 4));
    Require(byte >= 32 && byte < 255);
    if (byte < 247) return byte - 139;
    auto const next = static_cast<int>(NumberAt(bytes, at++, 1));
    return byte < 251 ? (byte - 247) * 256 + next + 108 : -(byte - 251) * 256 - next - 108;
  }

  std::vector<Entry> entries_;
};

// ---- The font -------------------------------------------------------------------------------------------------------

// Hints and widths. What is unknown or wrong among the hints is left out.
std::string EntriesOf(Dictionary const& dictionary) {
  constexpr struct {
    int operation;
    size_t most;
    bool isList = false;
  } kKnown[] = {{6, 14, true},
                {7, 10, true},
                {8, 14, true},
                {9, 10, true},
                {10, 1},
                {11, 1},
                {20, 1},
                {21, 1},
                {CffEscaped(9), 1},
                {CffEscaped(10), 1},
                {CffEscaped(11), 1},
                {CffEscaped(14), 1},
                {CffEscaped(12), 12},
                {CffEscaped(13), 12},
                {CffEscaped(17), 1},
                {CffEscaped(18), 1}};
  std::string entries;
  for (auto const& known : kKnown) {
    Entry const* const entry = dictionary.Find(known.operation);
    if (!entry) continue;
    size_t const count = entry->numbers.size();
    bool const isSound = count && count <= known.most && (!known.isList || count % 2 == 0);
    Require(isSound || (known.operation != 20 && known.operation != 21));
    if (!isSound) continue;
    entries += entry->written;
    if (known.operation >= CffEscaped(0)) entries += '\x0C';
    entries += static_cast<char>(known.operation & 0xFF);
  }
  return entries;
}

struct Part {
  std::string entries;
  CffSubroutines subroutines;
};

Part ReadPart(std::string_view cff, Dictionary const& font) {
  Entry const* const place = font.Find(18);
  Require(place && place->numbers.size() == 2 && place->numbers[0] >= 0 && place->numbers[1] >= 0);
  auto const at = static_cast<size_t>(place->numbers[1]);
  Dictionary const dictionary(PartOf(cff, at, static_cast<size_t>(place->numbers[0])));
  size_t const subroutines = dictionary.Place(19);
  return {EntriesOf(dictionary), {subroutines ? ReadIndex(cff, at + subroutines).items : Index().items}};
}

// What leads to ems: as it is written, or empty where it is the usual one.
std::string ReadMatrix(Dictionary const& dictionary) {
  Entry const* const entry = dictionary.Find(CffEscaped(7));
  if (!entry) return {};
  std::vector<double> const& m = entry->numbers;
  Require(m.size() == 6 && m[0] > 1e-5 && m[0] < 0.1 && m[3] == m[0] && !m[1] && !m[2] && !m[4] && !m[5]);
  return m[0] == 0.001 ? std::string() : std::string(entry->written);
}

// Which part draws a glyph.
uint8_t PartOfGlyph(std::string_view selection, uint32_t glyph) {
  uint32_t const format = NumberAt(selection, 0, 1);
  if (format == 0) return static_cast<uint8_t>(NumberAt(selection, 1 + size_t{glyph}, 1));
  Require(format == 3);
  uint32_t low = 0, high = NumberAt(selection, 1, 2);
  Require(high > 0);
  while (low + 1 < high) {
    uint32_t const middle = (low + high) / 2;
    (NumberAt(selection, 3 + size_t{middle} * 3, 2) <= glyph ? low : high) = middle;
  }
  return static_cast<uint8_t>(NumberAt(selection, 5 + size_t{low} * 3, 1));
}

// The number of a name that all programs know: these are the ones of the standard encoding, in its order.
uint16_t StandardNameOf(uint8_t code) {
  GlyphNames const& names = EncodingOf(GlyphEncoding::Standard);
  Require(!names[code].empty());
  return static_cast<uint16_t>(
      std::count_if(names.begin(), names.begin() + code + 1, [](std::string_view name) { return !name.empty(); }));
}

uint32_t GlyphOfStandardName(std::string_view cff, size_t charset, uint32_t count, uint16_t name) {
  Require(charset == 0 || charset > 2);
  if (charset == 0) return name;
  uint32_t const format = NumberAt(cff, charset++, 1);
  Require(format <= 2);
  int const size = format == 2 ? 2 : 1;
  for (uint32_t glyph = 1; glyph < count;) {
    uint32_t const first = NumberAt(cff, charset, 2), more = format ? NumberAt(cff, charset + 2, size) : 0;
    if (name >= first && name <= first + more) return glyph + name - first;
    glyph += more + 1;
    charset += format ? 2 + size : 2;
  }
  Fail(EngineError::BadObject);
}

}  // namespace

uint32_t CountCffCodes(FontProgram const& program) {
  std::string_view const cff = CffOf(program);
  Index const tops = ReadIndex(cff, ReadIndex(cff, NumberAt(cff, 2, 1)).end);
  Require(!tops.items.empty());
  constexpr int kEncoding = 16, kLastKnown = 1;
  Dictionary const top(tops.items[0]);
  auto const isEncoding = [](Entry const& entry) { return entry.operation == kEncoding; };
  Require(std::count_if(top.Entries().begin(), top.Entries().end(), isEncoding) <= 1);
  size_t const place = top.Place(kEncoding);
  if (place <= kLastKnown) return 0;
  uint32_t const format = NumberAt(cff, place, 1) & 0x7F, parts = NumberAt(cff, place + 1, 1);
  uint32_t count = parts;
  for (uint32_t i = 0; format && i < parts; i++) count += NumberAt(cff, place + 3 + size_t{i} * 2, 1);
  return count;
}

CffFont TakeCffGlyphs(FontProgram const& program, std::vector<uint32_t> const& glyphs) {
  std::string_view const cff = CffOf(program);
  Index const tops = ReadIndex(cff, ReadIndex(cff, NumberAt(cff, 2, 1)).end), strings = ReadIndex(cff, tops.end);
  Require(!tops.items.empty());
  Dictionary const top(tops.items[0]);
  constexpr int kPaintType = CffEscaped(5), kShapeType = CffEscaped(6), kCollection = CffEscaped(30);
  Require(top.Number(kPaintType, 0) == 0 && top.Number(kShapeType, 2) == 2);
  std::vector<std::string_view> const shapes = ReadIndex(cff, top.Place(17)).items;
  CffSubroutines shared{ReadIndex(cff, strings.end).items};

  CffFont font;
  font.hasCids = top.Find(kCollection);
  std::string_view selection;
  std::vector<Dictionary> dictionaries;
  if (font.hasCids) {
    selection = cff.substr(std::min(top.Place(CffEscaped(37)), cff.size()));
    for (std::string_view const item : ReadIndex(cff, top.Place(CffEscaped(36))).items) dictionaries.emplace_back(item);
  }
  font.matrix = ReadMatrix(top);
  for (Dictionary const& one : dictionaries) {
    std::string const matrix = ReadMatrix(one);
    Require(&one == &dictionaries[0] ? font.matrix.empty() || matrix.empty() : matrix == font.matrix);
    if (!matrix.empty()) font.matrix = matrix;
  }

  struct Used {
    uint8_t number;
    Part part;
  };
  std::map<uint32_t, Used> parts;
  int64_t steps = 1 << 24;  // far more than any font takes
  auto const add = [&](uint32_t glyph) -> std::pair<uint8_t, uint8_t> {
    Require(glyph < shapes.size());
    uint32_t const number = font.hasCids ? PartOfGlyph(selection, glyph) : 0;
    auto found = parts.find(number);
    if (found == parts.end()) {
      Require(!font.hasCids || number < dictionaries.size());
      Part part = ReadPart(cff, font.hasCids ? dictionaries[number] : top);
      found = parts.emplace(number, Used{static_cast<uint8_t>(parts.size()), std::move(part)}).first;
    }
    CffShapeCheck check(found->second.part.subroutines, shared, steps);
    check.Run(shapes[glyph]);
    font.glyphs.push_back({std::string(shapes[glyph])});
    font.glyphs.back().part = found->second.number;
    return {check.Letter(), check.Accent()};
  };

  constexpr char kNothing[] = "\x0E";
  font.glyphs.push_back({kNothing});
  std::map<uint16_t, uint8_t> further;  // codes by names
  for (uint32_t const glyph : glyphs) {
    auto const [letter, accent] = add(glyph);
    if (!letter) continue;
    Require(!font.hasCids);
    for (uint8_t const code : {letter, accent}) further.emplace(StandardNameOf(code), code);
  }
  for (auto const& [name, code] : further) {
    uint32_t const count = static_cast<uint32_t>(shapes.size());
    Require(!add(GlyphOfStandardName(cff, top.Place(15), count, name)).first);
    font.glyphs.back().standardName = name;
  }
  font.parts.resize(parts.size());
  for (auto const& [number, used] : parts) {
    font.parts[used.number] = {used.part.entries, used.part.subroutines.Used()};
  }
  if (font.parts.empty()) font.parts.emplace_back();
  font.subroutines = shared.Used();
  return font;
}
