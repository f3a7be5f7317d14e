#include "engine/imagecodecs/jbig2_bitmap.h"

#include <endian.h>

#include <algorithm>
#include <cstring>

#include "engine/base/error.h"

namespace jbig2 {
namespace {

// Eight bytes of a row from any of its pixels on.
uint64_t EightFrom(uint8_t const* row, int64_t pixel) {
  uint8_t const* const bytes = row + pixel / 8;
  uint64_t eight;
  std::memcpy(&eight, bytes, 8);
  int const shift = int(pixel % 8);
  return shift ? htobe64(be64toh(eight) << shift | bytes[8] >> (8 - shift)) : eight;
}

template <class Mix>
void DrawRow(uint8_t* to, uint8_t const* from, int64_t offset, uint32_t begin, uint32_t end, Mix mix) {
  // `offset` is the pixel of `from` that comes to the first bit of `to`.
  uint32_t const first = begin / 8, last = (end - 1) / 8;
  for (uint32_t at = first; at <= last; at++) {
    for (; at > first && at + 8 <= last; at += 8) {
      uint64_t eight;
      std::memcpy(&eight, to + at, 8);
      eight = mix(eight, EightFrom(from, offset + int64_t{at} * 8));
      std::memcpy(to + at, &eight, 8);
    }
    int64_t const bit = offset + int64_t{at} * 8;
    unsigned const value = bit < 0 ? from[0] >> -bit : (from[bit / 8] << 8 | from[bit / 8 + 1]) >> (8 - bit % 8) & 0xFF;
    unsigned mask = 0xFF;
    if (at == first) mask &= 0xFF >> begin % 8;
    if (at == last) mask &= 0xFF << (7 - (end - 1) % 8);
    to[at] = uint8_t((to[at] & ~mask) | (mix(to[at], value) & mask));
  }
}

template <class Mix>
void DrawRows(Bitmap& target, Bitmap const& other, int64_t x, int64_t y, Mix mix) {
  int64_t const left = std::max<int64_t>(x, 0), right = std::min<int64_t>(x + other.Width(), target.Width());
  int64_t const top = std::max<int64_t>(y, 0), bottom = std::min<int64_t>(y + other.Height(), target.Height());
  if (left >= right) return;
  for (int64_t row = top; row < bottom; row++) {
    DrawRow(target.Row(uint32_t(row)), other.Row(uint32_t(row - y)), -x, uint32_t(left), uint32_t(right), mix);
  }
}

}  // namespace

void Budget::Take(uint64_t& left, uint64_t amount) {
  if (amount > left) Fail(EngineError::MemoryLimit);
  left -= amount;
}

Bitmap::Bitmap(uint32_t width, uint32_t height, Budget& budget)
    : width_(width), height_(height), rowBytes_(size_t{width} / 8 + 2) {
  uint64_t const size = uint64_t{rowBytes_} * height;
  budget.TakeMemory(size + sizeof *this + 16);
  // Large ones cost nothing where they stay white.
  bits_.reset(static_cast<uint8_t*>(std::calloc(std::max<uint64_t>(size, 1), 1)));
  if (!bits_) Fail(EngineError::MemoryLimit);
}

void Bitmap::Fill() {
  for (uint32_t y = 0; y < height_; y++) {
    std::memset(Row(y), 0xFF, width_ / 8);
    if (width_ % 8) Row(y)[width_ / 8] = uint8_t(0xFF << (8 - width_ % 8));
  }
}

void Bitmap::Draw(Bitmap const& other, int64_t x, int64_t y, Combine how) {
  switch (how) {
    case Combine::Or:
      return DrawRows(*this, other, x, y, [](auto a, auto b) { return a | b; });
    case Combine::And:
      return DrawRows(*this, other, x, y, [](auto a, auto b) { return a & b; });
    case Combine::Xor:
      return DrawRows(*this, other, x, y, [](auto a, auto b) { return a ^ b; });
    case Combine::Xnor:
      return DrawRows(*this, other, x, y, [](auto a, auto b) { return ~(a ^ b); });
    case Combine::Replace:
      return DrawRows(*this, other, x, y, [](auto, auto b) { return b; });
  }
}

Bitmap Bitmap::Strip(uint32_t y, uint32_t height) {
  Bitmap strip;
  strip.width_ = width_, strip.height_ = height, strip.rowBytes_ = rowBytes_;
  strip.bits_ = {Row(y), FreeUnlessLent{true}};
  return strip;
}

Bitmap Bitmap::Part(int64_t x, int64_t y, uint32_t width, uint32_t height, Budget& budget) const {
  Bitmap part(width, height, budget);
  part.Draw(*this, -x, -y, Combine::Replace);
  return part;
}

}  // namespace jbig2
