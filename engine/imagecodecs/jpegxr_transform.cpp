#include "engine/imagecodecs/jpegxr_transform.h"

#include <initializer_list>
#include <utility>

namespace jpegxr {

namespace {

// Steps that can be undone to the last bit, so all the rounding counts.
void Butterfly(int32_t& a, int32_t& b, int32_t& c, int32_t& d, int rounding) {
  a += d;
  b -= c;
  int32_t const half = (a - b + rounding) >> 1, before = c;
  c = half - d;
  d = half - before;
  a -= d;
  b += c;
}

void Turn(int32_t& a, int32_t& b) {
  a -= (b + 1) >> 1;
  b += (a + 1) >> 1;
}

void TurnMore(int32_t& a, int32_t& b) {
  a -= (b * 3 + 4) >> 3;
  b += (a * 3 + 4) >> 3;
}

void Odd(int32_t& a, int32_t& b, int32_t& c, int32_t& d) {
  b += d;
  a -= c;
  d -= b >> 1;
  c += (a + 1) >> 1;
  TurnMore(a, b);
  TurnMore(c, d);
  c -= (b + 1) >> 1;
  d = ((a + 1) >> 1) - d;
  b += c;
  a -= d;
}

// Odd both ways. The filters round otherwise.
void OddOdd(int32_t& a, int32_t& b, int32_t& c, int32_t& d, int first, int second) {
  d += a;
  c -= b;
  int32_t const t1 = d >> 1, t2 = c >> 1;
  a -= t1;
  b += t2;
  a -= (b * 3 + first) >> 3;
  b += (a * 3 + second) >> 2;
  a -= (b * 3 + 4) >> 3;
  b -= t2;
  a += t1;
  c += b;
  d -= a;
}

void Scale(int32_t& a, int32_t& d, bool isNew) {
  a += d;
  d = (a >> 1) - d;
  a += (d * 3) >> 3;
  d += (a * 3) >> 4;
  if (isNew) {
    d += a >> 7;
    d -= a >> 10;
  }
}

void LastButterfly(int32_t& a, int32_t& b, int32_t& c, int32_t& d) {
  b -= c;
  a += (d * 3 + 4) >> 3;
  d -= b >> 1;
  int32_t const t = ((a - b) >> 1) - c;
  c = d;
  d = t;
  a -= d;
  b += c;
}

void Smooth4x4(Grid const& g, bool isNew) {
  int32_t v[16];
  for (int i = 0; i < 16; i++) v[i] = g.At(i / 4, i % 4);
  static constexpr uint8_t kRings[4][4] = {{0, 3, 12, 15}, {1, 2, 13, 14}, {4, 7, 8, 11}, {5, 6, 9, 10}};
  for (auto const& r : kRings) Butterfly(v[r[0]], v[r[1]], v[r[2]], v[r[3]], 0);
  Turn(v[13], v[12]);
  Turn(v[9], v[8]);
  Turn(v[7], v[3]);
  Turn(v[6], v[2]);
  OddOdd(v[10], v[11], v[14], v[15], 6, 2);
  for (auto const& r : kRings) Scale(v[r[0]], v[r[3]], isNew);
  for (auto const& r : kRings) LastButterfly(v[r[0]], v[r[1]], v[r[2]], v[r[3]]);
  for (int i = 0; i < 16; i++) g.At(i / 4, i % 4) = v[i];
}

// Sums grow, and differences shrink as much.
void ScaleBoth(int32_t& sum, int32_t& difference) {
  Scale(sum, difference, true);
  sum += (difference * 3 + 4) >> 3;
  difference -= sum >> 1;
  sum += difference;
  difference = -difference;
}

void Widen(int32_t& a, int32_t& b, bool isNew) {
  b += (a + 2) >> 2;
  a += (b + 1) >> 1;
  if (isNew) a += (b >> 5) + (b >> 9) + (b >> 13);
  b += (a + 2) >> 2;
}

// Along the sides of the picture the older kind of file has filters half as strong, and none in its corners.
void Smooth4(Grid const& g, bool isNew) {
  int32_t &a = g.At(0, 0), &b = g.At(1, 0), &c = g.At(2, 0), &d = g.At(3, 0);
  a += d;
  b += c;
  d -= (a + 1) >> 1;
  c -= (b + 1) >> 1;
  if (isNew) {
    ScaleBoth(a, d);
    ScaleBoth(b, c);
  }
  Turn(c, d);
  d += (a + 1) >> 1;
  c += (b + 1) >> 1;
  a -= d;
  b -= c;
  if (isNew) return;
  for (auto const& [first, second] : {std::pair<int32_t&, int32_t&>(a, d), {b, c}}) {
    first += (second * 3 + 16) >> 5;
    second += (first * 3 + 8) >> 4;
    first += (second * 3 + 16) >> 5;
  }
}

void Smooth2(Grid const& g, bool isNew) {
  int32_t &a = g.At(0, 0), &b = g.At(1, 0);
  if (isNew) return Widen(a, b, true);
  b += (a + 4) >> 3;
  a += (b + 2) >> 2;
  b += (a + 4) >> 3;
}

void Smooth2x2(Grid const& g, bool isNew) {
  int32_t &a = g.At(0, 0), &b = g.At(1, 0), &c = g.At(0, 1), &d = g.At(1, 1);
  a += d;
  b += c;
  d -= (a + 1) >> 1;
  c -= (b + 1) >> 1;
  Widen(a, b, isNew);
  d += (a + 1) >> 1;
  c += (b + 1) >> 1;
  a -= d;
  b -= c;
}

}  // namespace

void Transform2x2(Grid const& g) { Butterfly(g.At(0, 0), g.At(1, 0), g.At(0, 1), g.At(1, 1), 0); }

void Transform4x4(Grid const& g) {
  int32_t v[16];
  for (int i = 0; i < 16; i++) v[i] = g.At(i / 4, i % 4);
  Butterfly(v[0], v[1], v[4], v[5], 1);
  Odd(v[2], v[3], v[6], v[7]);
  Odd(v[8], v[12], v[9], v[13]);
  OddOdd(v[10], v[11], v[14], v[15], 3, 3);
  v[11] = -v[11], v[14] = -v[14];
  Butterfly(v[0], v[3], v[12], v[15], 0);
  Butterfly(v[5], v[6], v[9], v[10], 0);
  Butterfly(v[1], v[2], v[13], v[14], 0);
  Butterfly(v[4], v[7], v[8], v[11], 0);
  for (int i = 0; i < 16; i++) g.At(i / 4, i % 4) = v[i];
}

void SmoothSeam(Grid const& around, size_t width, int size, Seam seam, bool isNew) {
  size_t const half = size / 2, last = width - half;
  auto const smooth = [&](Grid const& line) { size == 4 ? Smooth4(line, isNew) : Smooth2(line, isNew); };
  // A single value in a corner of the picture changes as much as the one beside it.
  auto const moveCorners = [&](int sign) {
    if (seam == Seam::Inner || size == 4 || !isNew) return;
    around.At(0, 0) += sign * around.At(1, 0);
    around.At(last, 0) += sign * around.At(last - 1, 0);
  };
  moveCorners(-1);
  for (size_t const side : {size_t{0}, last}) {
    if (seam == Seam::Inner) {
      for (size_t i = 0; i < half; i++) smooth({&around.At(side + i, 0), around.down, 0});
    } else if (size == 4 && isNew) {
      int32_t corner[4];
      for (int i = 0; i < 4; i++) corner[i] = around.At(side + i % 2, i / 2);
      Smooth4({corner, 1, 0}, isNew);
      for (int i = 0; i < 4; i++) around.At(side + i % 2, i / 2) = corner[i];
    }
  }
  for (size_t x = half; x < last; x += size) {
    if (seam == Seam::Inner) {
      size == 4 ? Smooth4x4(around.From(x, 0), isNew) : Smooth2x2(around.From(x, 0), isNew);
    } else {
      for (size_t y = 0; y < half; y++) smooth(around.From(x, y));
    }
  }
  moveCorners(1);
}

}  // namespace jpegxr
