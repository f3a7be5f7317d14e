#include "engine/imagecodecs/jbig2_regions.h"

#include <algorithm>
#include <cstring>

#include "engine/base/error.h"
#include "engine/imagecodecs/image_codecs.h"

namespace jbig2 {
namespace {

// ---- Pixel by pixel -------------------------------------------------------------------------------------------------

// A context is made of the pixels before this one: some of the row above the last, some of the last row, some of this
// one, from the highest bit to the lowest. Rows reach `right` pixels beyond this one.
struct Shape {
  int farPixels, farRight, nearPixels, nearRight, ownPixels;
  uint32_t repeats;  // the context that tells whether a row repeats the one above
};
constexpr Shape kShapes[] = {
    {5, 2, 7, 3, 4, 0x9B25}, {4, 2, 6, 3, 3, 0x0795}, {3, 1, 5, 2, 2, 0x00E5}, {0, 0, 6, 2, 4, 0x0195}};

// Pixels that writers may put elsewhere: their usual places, and their bits.
struct Movable {
  Offset usual;
  int bit;
};
constexpr Movable kMovable[4][4] = {
    {{{3, -1}, 4}, {{-3, -1}, 10}, {{2, -2}, 11}, {{-2, -2}, 15}}, {{{3, -1}, 3}}, {{{2, -1}, 2}}, {{{2, -1}, 4}}};
constexpr Movable kExtended[12] = {{{-2, 0}, 1},  {{0, -2}, 13}, {{-2, -1}, 9},  {{-1, -2}, 14},
                                   {{1, -2}, 12}, {{2, -1}, 5},  {{-3, 0}, 2},   {{-4, 0}, 3},
                                   {{2, -2}, 11}, {{3, -1}, 4},  {{-2, -2}, 15}, {{-3, -1}, 10}};

struct Moved {
  Offset at;
  int bit;
};

std::vector<Moved> FindMoved(Surroundings const& surroundings) {
  std::vector<Moved> moved;
  Movable const* const movable = surroundings.isExtended ? kExtended : kMovable[surroundings.shape];
  for (size_t i = 0; i < Surroundings::CountMoved(surroundings.shape, surroundings.isExtended); i++) {
    if (!(surroundings.moved[i] == movable[i].usual)) moved.push_back({surroundings.moved[i], movable[i].bit});
  }
  return moved;
}

constexpr uint32_t Ones(int count) { return (1u << count) - 1; }

// Some bytes of a row, to take the pixels around one of the middle byte from.
class Window {
 public:
  explicit Window(uint8_t const* row) : next_(row), bytes_(row ? *row : 0) {}

  void Move() { bytes_ = bytes_ << 8 | (next_ ? *++next_ : 0); }
  // `count` pixels, of which the last is `right` beyond pixel `x` of the middle byte.
  uint32_t Around(int x, int right, int count) const { return bytes_ >> (15 - x - right) & Ones(count); }

 private:
  uint8_t const* next_;
  uint32_t bytes_;
};

template <int shape>
void DecodeRow(Decisions& shared, Context* contexts, uint8_t const* far, uint8_t const* near, uint8_t* row,
               uint32_t width) {
  constexpr Shape s = kShapes[shape];
  Decisions decisions = shared;  // so that it can be kept in registers
  Window farWindow(far), nearWindow(near);
  uint32_t own = 0;
  for (uint32_t x = 0; x < width; x += 8) {
    farWindow.Move();
    nearWindow.Move();
    int const count = int(std::min(width - x, 8u));
    uint32_t pixels = 0;
    for (int i = 0; i < count; i++) {
      uint32_t const before = farWindow.Around(i, s.farRight, s.farPixels) << (s.nearPixels + s.ownPixels) |
                              nearWindow.Around(i, s.nearRight, s.nearPixels) << s.ownPixels;
      uint32_t const pixel = uint32_t(decisions.Next(contexts[before | own]));
      own = (own << 1 | pixel) & Ones(s.ownPixels);
      pixels = pixels << 1 | pixel;
    }
    row[x / 8] = uint8_t(pixels << (8 - count));
  }
  shared = decisions;
}

void DecodeRowSlowly(Decisions& decisions, Context* contexts, Shape const& shape, std::vector<Moved> const& moved,
                     Bitmap const* skipped, Bitmap& target, uint32_t y) {
  Window far(y > 1 ? target.Row(y - 2) : nullptr), near(y > 0 ? target.Row(y - 1) : nullptr);
  uint32_t own = 0, fixed = ~0u;
  for (Moved const& pixel : moved) fixed &= ~(1u << pixel.bit);
  for (uint32_t x = 0; x < target.Width(); x++) {
    int const bit = int(x % 8);
    if (bit == 0) {
      far.Move();
      near.Move();
    }
    uint32_t context = far.Around(bit, shape.farRight, shape.farPixels) << (shape.nearPixels + shape.ownPixels) |
                       near.Around(bit, shape.nearRight, shape.nearPixels) << shape.ownPixels | own;
    context &= fixed;
    for (Moved const& pixel : moved) {
      context |= uint32_t(target.At(int64_t{x} + pixel.at.x, int64_t{y} + pixel.at.y)) << pixel.bit;
    }
    bool const isBlack = !(skipped && skipped->At(x, y)) && decisions.Next(contexts[context]);
    if (isBlack) target.Blacken(x, y);
    own = (own << 1 | isBlack) & Ones(shape.ownPixels);
  }
}

// Three pixels of a row, around one that moves on.
class Three {
 public:
  Three(Bitmap const& picture, int64_t x, int64_t y)
      : picture_(picture), x_(x + 1), y_(y), pixels_(uint32_t(picture.At(x - 1, y) << 1 | picture.At(x, y))) {}
  uint32_t Next() { return pixels_ = (pixels_ << 1 | uint32_t(picture_.At(x_++, y_))) & 7; }

 private:
  Bitmap const& picture_;
  int64_t x_, y_;
  uint32_t pixels_;
};

}  // namespace

void DecodePixels(Decisions& decisions, std::vector<Context>& contexts, Surroundings const& surroundings,
                  bool hasRepeats, Bitmap const* skipped, Bitmap& target, Budget& budget) {
  Shape const& shape = kShapes[surroundings.shape];
  contexts.resize(size_t{1} << (shape.farPixels + shape.nearPixels + shape.ownPixels));
  std::vector<Moved> const moved = FindMoved(surroundings);
  constexpr decltype(&DecodeRow<0>) kDecodeRow[] = {DecodeRow<0>, DecodeRow<1>, DecodeRow<2>, DecodeRow<3>};
  bool isRepeated = false;
  for (uint32_t y = 0; y < target.Height() && !decisions.HasEnded(); y++) {
    if (hasRepeats) isRepeated ^= decisions.Next(contexts[shape.repeats]) != 0;
    if (isRepeated) {
      budget.Work(1 + target.Width() / 64);
      if (y > 0) std::memcpy(target.Row(y), target.Row(y - 1), target.RowBytes());
      continue;
    }
    budget.Work(16 + target.Width());
    if (moved.empty() && !skipped) {
      kDecodeRow[surroundings.shape](decisions, contexts.data(), y > 1 ? target.Row(y - 2) : nullptr,
                                     y > 0 ? target.Row(y - 1) : nullptr, target.Row(y), target.Width());
    } else {
      DecodeRowSlowly(decisions, contexts.data(), shape, moved, skipped, target, y);
    }
  }
}

void Refine(Decisions& decisions, std::vector<Context>& contexts, Refinement const& refinement, Bitmap const& old,
            int64_t x, int64_t y, Bitmap& target, Budget& budget) {
  constexpr uint32_t kRepeats[] = {0x100, 0x80};
  constexpr int kOwnBit = 3, kOldBit = 12;  // of the movable pixels
  bool const isSmall = refinement.shape == 1;
  contexts.resize(size_t{1} << (isSmall ? 10 : 13));
  bool const isMoved = !isSmall && !(refinement.moved == Refinement().moved);
  bool isRepeated = false;
  for (uint32_t row = 0; row < target.Height() && !decisions.HasEnded(); row++) {
    budget.Work(16 + target.Width());
    if (refinement.hasRepeats) isRepeated ^= decisions.Next(contexts[kRepeats[refinement.shape]]) != 0;
    int64_t const oldRow = row - y;
    Three own(target, 0, int64_t{row} - 1), above(old, -x, oldRow - 1), beside(old, -x, oldRow),
        below(old, -x, oldRow + 1);
    uint32_t last = 0;
    for (uint32_t column = 0; column < target.Width(); column++) {
      uint32_t const a = above.Next(), b = beside.Next(), c = below.Next(), o = own.Next();
      if (isRepeated && a == b && b == c && (a == 0 || a == 7)) {
        last = a & 1;
      } else {
        uint32_t context = last | o << 1;
        context |= isSmall ? (c & 3) << 4 | b << 6 | (a >> 1 & 1) << 9 : c << 4 | b << 7 | a << 10;
        if (isMoved) {
          Offset const& mine = refinement.moved[0];
          Offset const& his = refinement.moved[1];
          context &= ~(1u << kOwnBit | 1u << kOldBit);
          context |= uint32_t(target.At(int64_t{column} + mine.x, int64_t{row} + mine.y)) << kOwnBit;
          context |= uint32_t(old.At(column - x + his.x, oldRow + his.y)) << kOldBit;
        }
        last = uint32_t(decisions.Next(contexts[context]));
      }
      if (last) target.Blacken(column, row);
    }
  }
}

void Refine(Source& source, Refinement const& refinement, Bitmap const& old, int64_t x, int64_t y, Bitmap& target,
            Budget& budget) {
  if (!source.IsHuffman()) {
    return Refine(source.decisions, source.contexts.refinement, refinement, old, x, y, target, budget);
  }
  int64_t const size = source.Need(Number::DataSize);
  source.bits.Align();
  std::string_view const rest = source.bits.Rest();
  if (size < 0 || uint64_t(size) > rest.size()) Fail(EngineError::Damaged);
  // Some writers do not know the size.
  Decisions decisions(size > 0 ? rest.substr(0, size_t(size)) : rest);
  Refine(decisions, source.contexts.refinement, refinement, old, x, y, target, budget);
  source.bits.Skip(uint64_t(size));
}

// ---- Text -----------------------------------------------------------------------------------------------------------

namespace {

Bitmap RefineSymbol(Source& source, Text const& text, Bitmap const& symbol, Budget& budget) {
  int64_t const wider = source.Need(Number::WidthChange), higher = source.Need(Number::HeightChange);
  int64_t const x = source.Need(Number::OffsetX), y = source.Need(Number::OffsetY);
  int64_t const width = symbol.Width() + wider, height = symbol.Height() + higher;
  if (width < 0 || height < 0 || width > INT32_MAX || height > INT32_MAX) Fail(EngineError::Damaged);
  Bitmap refined(uint32_t(width), uint32_t(height), budget);
  int64_t const left = (wider >> 1) + x, top = (higher >> 1) + y;
  Refine(source, text.refinement, symbol, left, top, refined, budget);
  return refined;
}

}  // namespace

void DecodeText(Source& source, Text const& text, Pictures const& symbols, Bitmap& target, Budget& budget) {
  constexpr int64_t kFarthest = int64_t{1} << 40;
  int64_t const strip = int64_t{1} << text.stripBits;
  int64_t top = -source.Need(Number::StripStep) * strip, first = 0;
  bool const isRight = text.corner == Text::BottomRight || text.corner == Text::TopRight;
  bool const isBottom = text.corner == Text::BottomLeft || text.corner == Text::BottomRight;
  bool const isStepBefore = text.isTransposed ? isBottom : isRight;

  for (uint32_t count = 0; count < text.instances;) {
    top += source.Need(Number::StripStep) * strip;
    first += source.Need(Number::FirstPlace);
    if (std::abs(top) > kFarthest || std::abs(first) > kFarthest) Fail(EngineError::Damaged);
    for (int64_t place = first;;) {
      int64_t line = top;
      if (text.stripBits > 0) {
        line += source.IsHuffman() ? source.bits.Read(text.stripBits) : source.Need(Number::PlaceInStrip);
      }
      uint32_t const index = source.NextSymbol(text.symbolBits, text.symbolCodes);
      if (index >= symbols.size()) Fail(EngineError::Damaged);
      Bitmap const* symbol = symbols[index];
      Bitmap refined;
      bool const isRefined =
          text.isRefined && (source.IsHuffman() ? source.bits.Read(1) : source.Need(Number::IsRefined)) != 0;
      if (isRefined) {
        refined = RefineSymbol(source, text, *symbol, budget);
        symbol = &refined;
      }
      budget.Work(16 + symbol->RowBytes() * symbol->Height());

      int64_t const step = int64_t{text.isTransposed ? symbol->Height() : symbol->Width()} - 1;
      if (isStepBefore) place += step;
      int64_t const x = (text.isTransposed ? line : place) - (isRight ? int64_t{symbol->Width()} - 1 : 0);
      int64_t const y = (text.isTransposed ? place : line) - (isBottom ? int64_t{symbol->Height()} - 1 : 0);
      target.Draw(*symbol, x, y, text.combine);
      if (!isStepBefore) place += step;

      count++;
      std::optional<int64_t> const next = source.Next(Number::PlaceStep);  // also behind the last one
      if (!next || count == text.instances) break;
      place += *next + text.extraStep;
      if (std::abs(place) > kFarthest) Fail(EngineError::Damaged);
    }
  }
}

// ---- Halftones ------------------------------------------------------------------------------------------------------

void DecodeHalftone(std::string_view data, Halftone const& halftone, Pictures const& patterns, Bitmap& target,
                    Budget& budget) {
  if (patterns.empty()) Fail(EngineError::Damaged);
  int64_t const patternWidth = patterns[0]->Width(), patternHeight = patterns[0]->Height();
  auto const placeOf = [&](int64_t column, int64_t row) {
    return std::pair((halftone.x + row * halftone.stepY + column * halftone.stepX) >> 8,
                     (halftone.y + row * halftone.stepX - column * halftone.stepY) >> 8);
  };

  uint32_t const width = halftone.width, height = halftone.height;
  budget.Work(uint64_t{width} * height);
  Bitmap skipped;
  if (halftone.hasSkips) {
    skipped = Bitmap(width, height, budget);
    for (uint32_t row = 0; row < height; row++) {
      for (uint32_t column = 0; column < width; column++) {
        auto const [x, y] = placeOf(column, row);
        bool const isOutside =
            x + patternWidth <= 0 || x >= target.Width() || y + patternHeight <= 0 || y >= target.Height();
        if (isOutside) skipped.Blacken(column, row);
      }
    }
  }

  // The index of each place's pattern, a bit from each plane, the highest first. A bit tells whether the one before
  // changes.
  Surroundings surroundings;
  surroundings.shape = halftone.shape;
  surroundings.moved = {{{int8_t(halftone.shape <= 1 ? 3 : 2), -1}, {-3, -1}, {2, -2}, {-2, -2}}};
  Decisions decisions(halftone.isMmr ? std::string_view() : data);
  std::vector<Context> contexts;
  std::vector<Bitmap> planes;
  for (int plane = 0; plane < BitsFor(patterns.size()); plane++) {
    Bitmap& bits = planes.emplace_back(width, height, budget);
    if (halftone.isMmr) {
      data.remove_prefix(DecodeMmr(data, bits, budget));
    } else {
      DecodePixels(decisions, contexts, surroundings, false, halftone.hasSkips ? &skipped : nullptr, bits, budget);
    }
    if (plane > 0) bits.Draw(planes[size_t(plane) - 1], 0, 0, Combine::Xor);
  }

  for (uint32_t row = 0; row < height; row++) {
    for (uint32_t column = 0; column < width; column++) {
      size_t index = 0;
      for (Bitmap const& plane : planes) index = index << 1 | size_t(plane.At(column, row));
      auto const [x, y] = placeOf(column, row);
      Bitmap const& pattern = *patterns[std::min(index, patterns.size() - 1)];
      budget.Work(pattern.Height());
      target.Draw(pattern, x, y, halftone.combine);
    }
  }
}

size_t DecodeMmr(std::string_view data, Bitmap& target, Budget& budget) {
  budget.Work(uint64_t{target.Width()} * target.Height() / 64);
  if (target.Width() == 0 || target.Height() == 0) return 0;
  return ReadMmr(data, target.Width(), target.Height(), target.Row(0), target.RowBytes());
}

}  // namespace jbig2
