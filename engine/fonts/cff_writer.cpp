#include "engine/fonts/cff_writer.h"

#include <algorithm>
#include <cmath>

namespace {

void PutNumber(std::string& bytes, uint32_t value, int size) {
  while (size--) bytes += static_cast<char>(value >> 8 * size);
}

template <class Items>
std::string WriteIndex(Items const& items) {
  std::string index;
  PutNumber(index, static_cast<uint32_t>(items.size()), 2);
  if (items.empty()) return index;
  index += 4;
  uint32_t place = 1;
  PutNumber(index, place, 4);
  for (auto const& item : items) PutNumber(index, place += static_cast<uint32_t>(item.size()), 4);
  for (auto const& item : items) index += item;
  return index;
}

// A dictionary, whose places do not depend on themselves, since they all have the same size.
class Dictionary {
 public:
  Dictionary& Put(std::initializer_list<size_t> numbers, std::initializer_list<int> operation) {
    for (size_t const number : numbers) {
      bytes_ += '\x1D';
      PutNumber(bytes_, static_cast<uint32_t>(number), 4);
    }
    for (int const byte : operation) bytes_ += static_cast<char>(byte);
    return *this;
  }
  Dictionary& Put(std::string const& written, std::initializer_list<int> operation) {
    if (!written.empty()) bytes_ += written, Put({}, operation);
    return *this;
  }
  std::string const& Bytes() const { return bytes_; }

 private:
  std::string bytes_;
};

// Which part each glyph belongs to, as runs.
std::string WriteSelection(std::vector<CffFont::Glyph> const& glyphs) {
  std::string runs;
  for (size_t i = 0; i < glyphs.size(); i++) {
    if (i && glyphs[i].part == glyphs[i - 1].part) continue;
    PutNumber(runs, static_cast<uint32_t>(i), 2);
    runs += static_cast<char>(glyphs[i].part);
  }
  std::string selection(1, '\x03');
  PutNumber(selection, static_cast<uint32_t>(runs.size() / 3), 2);
  selection += runs;
  PutNumber(selection, static_cast<uint32_t>(glyphs.size()), 2);
  return selection;
}

}  // namespace

std::string WriteCff(CffFont const& font) {
  constexpr uint32_t kOwnStrings = 391;  // behind those that all programs know
  std::vector<std::string_view> strings, shapes;
  std::string charset(1, 0), codes;
  if (font.hasCids) strings = {"Adobe", "Identity"};
  for (CffFont::Glyph const& glyph : font.glyphs) {
    shapes.push_back(glyph.shape);
    if (shapes.size() == 1) continue;
    if (font.hasCids || glyph.standardName) {
      PutNumber(charset, font.hasCids ? glyph.code : glyph.standardName, 2);
      continue;
    }
    PutNumber(charset, kOwnStrings + static_cast<uint32_t>(strings.size()), 2);
    strings.push_back(glyph.name);
    codes += static_cast<char>(glyph.code);
  }
  std::string const encoding =
      font.hasCids ? std::string() : std::string{'\0', static_cast<char>(std::min<size_t>(codes.size(), 255))} + codes;

  // The parts and what each says of itself.
  std::string const selection = font.hasCids ? WriteSelection(font.glyphs) : std::string();
  std::string parts;
  struct Place {
    size_t size, at;
  };
  std::vector<Place> places;
  for (CffFont::Part const& part : font.parts) {
    std::string entries = part.entries;
    constexpr size_t kEntry = 6;  // bytes of the one that leads to the subroutines
    if (!part.subroutines.empty()) entries += Dictionary().Put({entries.size() + kEntry}, {19}).Bytes();
    places.push_back({entries.size(), parts.size()});
    parts += entries;
    if (!part.subroutines.empty()) parts += WriteIndex(part.subroutines);
  }

  std::string const start = std::string("\x01\0\x04\x04", 4) + WriteIndex(std::vector<std::string>{font.name}),
                    texts = WriteIndex(strings), subroutines = WriteIndex(font.subroutines),
                    outlines = WriteIndex(shapes);
  size_t partsAt = 0;
  auto const describe = [&](size_t topSize) {
    constexpr size_t kIndexOfOne = 2 + 1 + 2 * 4;
    size_t const charsetAt = start.size() + kIndexOfOne + topSize + texts.size() + subroutines.size();
    size_t const encodingAt = charsetAt + charset.size(), outlinesAt = encodingAt + encoding.size();
    size_t const selectionAt = outlinesAt + outlines.size();
    partsAt = selectionAt + selection.size();
    Dictionary top;
    if (font.hasCids) top.Put({kOwnStrings, kOwnStrings + 1, 0}, {12, 30});  // "ROS" stands first
    top.Put({charsetAt}, {15});
    if (!font.hasCids) top.Put(font.matrix, {12, 7}).Put({encodingAt}, {16});
    top.Put({outlinesAt}, {17});
    if (!font.hasCids) return top.Put({places[0].size, partsAt}, {18}).Bytes();
    top.Put({0x10000}, {12, 34}).Put({selectionAt}, {12, 37}).Put({partsAt + parts.size()}, {12, 36});
    return top.Bytes();
  };
  std::string const top = describe(describe(0).size());
  std::string program =
      start + WriteIndex(std::vector<std::string>{top}) + texts + subroutines + charset + encoding + outlines;
  program += selection + parts;
  if (!font.hasCids) return program;
  std::vector<std::string> dictionaries;
  for (Place const& place : places) {
    dictionaries.push_back(Dictionary().Put(font.matrix, {12, 7}).Put({place.size, partsAt + place.at}, {18}).Bytes());
  }
  return program + WriteIndex(dictionaries);
}

// ---- Outlines -------------------------------------------------------------------------------------------------------

std::string const& CffShape::MatrixOfRounded() {
  static std::string const matrix("\x1E\xA0\x00\x5F\x8B\x8B\x1E\xA0\x00\x5F\x8B\x8B", 12);  // .0005 0 0 .0005 0 0
  return matrix;
}

// Most outlines have whole numbers, which they got here with a little noise.
double CffShape::Round(double value) const {
  double const whole = std::round(value);
  return !isExact_ || std::abs(value - whole) < 1 / 32.0 ? whole : std::round(value * 65536) / 65536;
}

void CffShape::Move(Point to) {
  Begin(kMove, 2);
  PutStep(to);
}

void CffShape::Line(Point to) {
  Begin(kLine, 2);
  PutStep(to);
}

void CffShape::Curve(Point first, Point second, Point end) {
  Begin(kCurve, 6);
  PutStep(first);
  PutStep(second);
  PutStep(end);
}

// One operator serves all the numbers before it.
void CffShape::Begin(Operator next, int numbers) {
  constexpr int kMostNumbers = 48;
  if (now_ != kNone && (next != now_ || next == kMove || count_ + numbers > kMostNumbers)) {
    bytes_ += static_cast<char>(now_);
    count_ = 0;
  }
  now_ = next;
  count_ += numbers;
}

void CffShape::PutStep(Point to) {
  to = {Round(to.x), Round(to.y)};
  Put(to.x - at_.x);
  Put(to.y - at_.y);
  at_ = to;
}

void CffShape::Put(double value) {
  value = std::clamp(Round(value), -32000.0, 32000.0);
  if (value != std::floor(value)) {
    bytes_ += '\xFF';
    return PutNumber(bytes_, static_cast<uint32_t>(static_cast<int32_t>(std::round(value * 65536))), 4);
  }
  int const whole = static_cast<int>(value), size = std::abs(whole);
  if (size <= 107) {
    bytes_ += static_cast<char>(whole + 139);
  } else if (size <= 1131) {
    PutNumber(bytes_, ((whole > 0 ? 247 : 251) << 8) + size - 108, 2);
  } else {
    bytes_ += '\x1C';
    PutNumber(bytes_, static_cast<uint16_t>(whole), 2);
  }
}
