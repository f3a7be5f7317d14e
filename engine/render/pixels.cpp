#include "engine/render/pixels.h"

#include <array>
#include <cmath>
#include <cstring>

#include "engine/base/plain_loops.h"

#ifdef HAS_WIDE_ROWS
#include <immintrin.h>
#endif

namespace {

// In 16 bits, so that many fit into a register: t / 255, rounded, for t up to 255 · 255.
inline uint16_t By255(uint16_t t) {
  t = static_cast<uint16_t>(t + 128);
  return static_cast<uint16_t>(static_cast<uint16_t>(t + (t >> 8)) >> 8);
}

}  // namespace

void Spread(int channels, uint8_t* bytes, uint8_t const* values, size_t pixels) {
  switch (channels) {
    case 1:
      memcpy(bytes, values, pixels);
      break;
    case 3:
    case 4:
      for (size_t i = 0; i < pixels; i++) {
        uint32_t const value = values[i] * 0x01010101u;
        memcpy(bytes + i * channels, &value, 4);
      }
      break;
    default:
      for (size_t i = 0; i < pixels; i++) {
        uint64_t const value = values[i] * 0x0101010101010101ull;
        for (int k = 0; k < channels; k += 8) memcpy(bytes + i * channels + k, &value, 8);
      }
  }
}

ROWS void MultiplyRow(uint8_t* __restrict values, uint8_t const* __restrict factors, size_t count) {
  for (size_t i = 0; i < count; i++) {
    values[i] = static_cast<uint8_t>(By255(static_cast<uint16_t>(values[i] * factors[i])));
  }
}

ROWS void MultiplyRow(uint8_t* values, uint8_t factor, size_t count) {
  for (size_t i = 0; i < count; i++) {
    values[i] = static_cast<uint8_t>(By255(static_cast<uint16_t>(values[i] * factor)));
  }
}

ROWS void MixRow(uint8_t* __restrict target, uint8_t const* __restrict straight, uint8_t const* __restrict alpha,
                 size_t count) {
  for (size_t i = 0; i < count; i++) {
    target[i] =
        static_cast<uint8_t>(By255(static_cast<uint16_t>(target[i] * (255 - alpha[i]) + straight[i] * alpha[i])));
  }
}

// All channels of a pixel at once, each in 16 bits of a number.
template <int channels>
static void MixColor(uint8_t* target, uint8_t const* color, uint8_t const* alpha, int pixels) {
  auto const join = [](uint8_t const* bytes) {
    uint64_t all = 0;
    for (int k = 0; k < channels; k++) all |= uint64_t{bytes[k]} << 16 * k;
    return all;
  };
  constexpr uint64_t kHalves = 0x0080008000800080, kBytes = 0x00FF00FF00FF00FF;
  uint64_t const paint = join(color);
  for (int i = 0; i < pixels; i++, target += channels) {
    uint64_t const a = alpha[i];
    if (!a) continue;
    uint64_t sums = join(target) * (255 - a) + paint * a + kHalves;
    sums = (sums + (sums >> 8 & kBytes)) >> 8;  // by 255, rounded
    for (int k = 0; k < channels; k++) target[k] = static_cast<uint8_t>(sums >> 16 * k);
  }
}

void MixColor(int channels, uint8_t* target, uint8_t const* color, uint8_t const* alpha, int pixels) {
  switch (channels) {
    case 1:
      return MixColor<1>(target, color, alpha, pixels);
    case 3:
      return MixColor<3>(target, color, alpha, pixels);
    default:
      return MixColor<4>(target, color, alpha, pixels);
  }
}

using Bytes = uint8_t __attribute__((vector_size(16)));

[[gnu::always_inline]] static inline Bytes Pick(Bytes const& from, Bytes const& places) {
#ifdef __clang__  // which builds the fuzzers, and has no such function
  Bytes picked;
  for (int i = 0; i < 16; i++) picked[i] = from[places[i] & 15];
  return picked;
#else
  return __builtin_shuffle(from, places);
#endif
}

ROWS void SwapRedAndBlue(uint8_t* rgb, size_t pixels) {
  constexpr size_t kAtOnce = 5;  // and a byte that stays
  constexpr Bytes kOrder = {2, 1, 0, 5, 4, 3, 8, 7, 6, 11, 10, 9, 14, 13, 12, 15};
  for (; pixels > kAtOnce; pixels -= kAtOnce, rgb += 3 * kAtOnce) {
    Bytes all;
    memcpy(&all, rgb, sizeof all);
    all = Pick(all, kOrder);
    memcpy(rgb, &all, sizeof all);
  }
  for (; pixels; pixels--, rgb += 3) std::swap(rgb[0], rgb[2]);
}

#ifdef HAS_WIDE_ROWS
#define WIDE [[gnu::target("avx2")]]  // lambdas would not have it

WIDE static inline __m256i Load(void const* bytes) { return _mm256_loadu_si256(static_cast<__m256i const*>(bytes)); }

// Of 16 channels, each in 16 bits.
WIDE static inline __m256i Mix(__m256i below, __m256i cover, __m256i above) {
  __m256i const rest = _mm256_sub_epi16(_mm256_set1_epi16(255), cover), half = _mm256_set1_epi16(128);
  __m256i const sums =
      _mm256_add_epi16(_mm256_mullo_epi16(below, rest), _mm256_add_epi16(_mm256_mullo_epi16(above, cover), half));
  return _mm256_srli_epi16(_mm256_add_epi16(sums, _mm256_srli_epi16(sums, 8)), 8);  // by 255, rounded
}

// Of 32 bytes, which channel of which pixel each is.
template <int channels>
struct Places {
  uint8_t channel[32] = {}, pixel[32] = {};
  constexpr Places() {
    for (int i = 0; i < 32; i++) channel[i] = i % channels, pixel[i] = static_cast<uint8_t>(i / channels);
  }
};

// 32 bytes at once: both halves of a register have the coverage of 16 pixels, and each byte picks its own.
template <int channels>
WIDE static void MixWide(uint8_t* target, size_t rowBytes, uint8_t const* color, MaskRows const& mask) {
  static constexpr Places<channels> kPlaces;
  constexpr int kPixels = std::min(32 / channels, 16);
  int32_t four;
  memcpy(&four, color, sizeof four);
  __m256i const zero = _mm256_setzero_si256(), pixel = Load(kPlaces.pixel);
  __m256i const paint = _mm256_shuffle_epi8(_mm256_set1_epi32(four), Load(kPlaces.channel));
  __m256i const paints[] = {_mm256_unpacklo_epi8(paint, zero), _mm256_unpackhi_epi8(paint, zero)};
  for (int x = 0; x < mask.width; x += kPixels) {
    char const last = static_cast<char>(std::min(mask.width - x, kPixels) - 1);
    __m256i const places = _mm256_or_si256(pixel, _mm256_cmpgt_epi8(pixel, _mm256_set1_epi8(last)));  // 255: nothing
    uint8_t const* alpha = mask.alpha + x;
    uint8_t* pixels = target + size_t(x) * channels;
    for (int y = 0; y < mask.height; y++, alpha += mask.rowBytes, pixels += rowBytes) {
      __m128i const row = _mm_loadu_si128(reinterpret_cast<__m128i const*>(alpha));
      __m256i const cover = _mm256_shuffle_epi8(_mm256_broadcastsi128_si256(row), places), below = Load(pixels);
      __m256i const low = Mix(_mm256_unpacklo_epi8(below, zero), _mm256_unpacklo_epi8(cover, zero), paints[0]);
      __m256i const high = Mix(_mm256_unpackhi_epi8(below, zero), _mm256_unpackhi_epi8(cover, zero), paints[1]);
      _mm256_storeu_si256(reinterpret_cast<__m256i*>(pixels), _mm256_packus_epi16(low, high));
    }
  }
}

WIDE static void MixWide(int channels, uint8_t* target, size_t rowBytes, uint8_t const* color, MaskRows const& mask) {
  switch (channels) {
    case 1:
      return MixWide<1>(target, rowBytes, color, mask);
    case 3:
      return MixWide<3>(target, rowBytes, color, mask);
    default:
      return MixWide<4>(target, rowBytes, color, mask);
  }
}
#endif

void MixColor(int channels, uint8_t* target, size_t rowBytes, uint8_t const* color, MaskRows const& mask) {
#ifdef HAS_WIDE_ROWS
  if (__builtin_cpu_supports("avx2")) return MixWide(channels, target, rowBytes, color, mask);
#endif
  for (int y = 0; y < mask.height; y++) {
    MixColor(channels, target + y * rowBytes, color, mask.alpha + y * mask.rowBytes, mask.width);
  }
}

ROWS void CoverRow(uint8_t* __restrict target, uint8_t const* __restrict alpha, size_t count) {
  for (size_t i = 0; i < count; i++) {
    target[i] = static_cast<uint8_t>(By255(static_cast<uint16_t>(target[i] * (255 - alpha[i]) + 255 * alpha[i])));
  }
}

ROWS void ReplaceRow(uint8_t* __restrict target, uint8_t const* __restrict straight, uint8_t const* __restrict shape,
                     uint8_t const* __restrict alpha, size_t count) {
  for (size_t i = 0; i < count; i++) {
    target[i] =
        static_cast<uint8_t>(By255(static_cast<uint16_t>(target[i] * (255 - shape[i]) + straight[i] * alpha[i])));
  }
}

ROWS void LayRow(uint8_t* __restrict target, uint8_t const* __restrict multiplied, uint8_t const* __restrict alpha,
                 uint8_t const* __restrict opacity, size_t count) {
  for (size_t i = 0; i < count; i++) {
    uint16_t const cover = By255(static_cast<uint16_t>(alpha[i] * opacity[i]));
    target[i] = static_cast<uint8_t>(By255(static_cast<uint16_t>(target[i] * (255 - cover))) +
                                     By255(static_cast<uint16_t>(multiplied[i] * opacity[i])));
  }
}

void DivideRow(int channels, uint8_t* colors, uint8_t const* alpha, size_t pixels) {
  static auto const reciprocals = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t a = 1; a < 256; a++) table[a] = (255 * 65536 + a / 2) / a;
    return table;
  }();
  for (size_t i = 0; i < pixels; i++, colors += channels) {
    if (alpha[i] == 255) continue;
    uint32_t const reciprocal = reciprocals[alpha[i]];
    for (int k = 0; k < channels; k++) {
      colors[k] = static_cast<uint8_t>(std::min(255u, (colors[k] * reciprocal + 32768) >> 16));
    }
  }
}

// ---- Blend modes ----------------------------------------------------------------------------------------------------

namespace {

// These two need no straight backdrop: color · (1 - alpha) + backdrop · color, and their sum less their product.
ROWS void MultiplyColors(uint8_t* __restrict colors, uint8_t const* __restrict backdrop,
                         uint8_t const* __restrict alpha, size_t count) {
  for (size_t i = 0; i < count; i++) {
    colors[i] = static_cast<uint8_t>(By255(static_cast<uint16_t>(colors[i] * (255 - alpha[i] + backdrop[i]))));
  }
}

ROWS void ScreenColors(uint8_t* __restrict colors, uint8_t const* __restrict backdrop, size_t count) {
  for (size_t i = 0; i < count; i++) {
    colors[i] = static_cast<uint8_t>(colors[i] + backdrop[i] - By255(static_cast<uint16_t>(colors[i] * backdrop[i])));
  }
}

int SoftLight(int b, int s) {
  double const backdrop = b / 255.0, source = s / 255.0;
  if (source <= 0.5) return lrint(255 * (backdrop - (1 - 2 * source) * backdrop * (1 - backdrop)));
  double const d = backdrop <= 0.25 ? ((16 * backdrop - 12) * backdrop + 4) * backdrop : std::sqrt(backdrop);
  return lrint(255 * (backdrop + (2 * source - 1) * (d - backdrop)));
}

int HardLight(int b, int s) { return s < 128 ? Times(b, 2 * s) : 255 - Times(255 - b, 255 - (2 * s - 255)); }

// Of one channel, where 255 is light.
int Blend(BlendMode mode, int b, int s) {
  switch (mode) {
    case BlendMode::Difference:
      return std::abs(b - s);
    case BlendMode::Darken:
      return std::min(b, s);
    case BlendMode::Lighten:
      return std::max(b, s);
    case BlendMode::ColorDodge:
      return b == 0 ? 0 : s == 255 ? 255 : std::min(255, b * 255 / (255 - s));
    case BlendMode::ColorBurn:
      return b == 255 ? 255 : s == 0 ? 0 : 255 - std::min(255, (255 - b) * 255 / s);
    case BlendMode::Exclusion:
      return b + s - 2 * b * s / 255;
    case BlendMode::HardLight:
      return HardLight(b, s);
    case BlendMode::Overlay:
      return HardLight(s, b);
    case BlendMode::SoftLight:
      return SoftLight(b, s);
    default:
      return s;
  }
}

struct Rgb {
  int r, g, b;

  int Luminosity() const { return (77 * r + 151 * g + 28 * b + 128) >> 8; }
  int Saturation() const { return std::max({r, g, b}) - std::min({r, g, b}); }

  Rgb WithLuminosity(int luminosity) const {
    int const d = luminosity - Luminosity();
    Rgb c{r + d, g + d, b + d};
    int const l = c.Luminosity(), low = std::min({c.r, c.g, c.b}), high = std::max({c.r, c.g, c.b});
    auto const scale = [&](int part, int whole) {
      for (int* value : {&c.r, &c.g, &c.b}) *value = l + (*value - l) * part / whole;
    };
    if (low < 0 && l > low) scale(l, l - low);
    if (high > 255 && high > l) scale(255 - l, high - l);
    for (int* value : {&c.r, &c.g, &c.b}) *value = std::clamp(*value, 0, 255);
    return c;
  }
  Rgb WithSaturation(int saturation) const {
    int const low = std::min({r, g, b}), range = Saturation();
    if (!range) return {0, 0, 0};
    return {(r - low) * saturation / range, (g - low) * saturation / range, (b - low) * saturation / range};
  }
};

Rgb Blend(BlendMode mode, Rgb b, Rgb s) {
  switch (mode) {
    case BlendMode::Hue:
      return s.WithSaturation(b.Saturation()).WithLuminosity(b.Luminosity());
    case BlendMode::Saturation:
      return b.WithSaturation(s.Saturation()).WithLuminosity(b.Luminosity());
    case BlendMode::Color:
      return s.WithLuminosity(b.Luminosity());
    default:
      return b.WithLuminosity(s.Luminosity());
  }
}

bool MixesChannels(BlendMode mode) {
  return mode == BlendMode::Luminosity || mode == BlendMode::Hue || mode == BlendMode::Saturation ||
         mode == BlendMode::Color;
}

// Both straight. Writes the result of the blend function over the backdrop.
void BlendPixel(BlendMode mode, PixelKind kind, uint8_t const* color, uint8_t* backdrop) {
  bool const isInk = kind.family == PixelKind::Inks;
  int const light = isInk ? 255 : 0;  // inks blend as the light that they leave
  int const process = isInk ? 4 : kind.channels;
  if (!MixesChannels(mode)) {
    for (int k = 0; k < process; k++) {
      backdrop[k] = static_cast<uint8_t>(Blend(mode, backdrop[k] ^ light, color[k] ^ light) ^ light);
    }
  } else if (kind.family == PixelKind::Gray) {
    if (mode == BlendMode::Luminosity) backdrop[0] = color[0];
  } else {
    Rgb const b{backdrop[0] ^ light, backdrop[1] ^ light, backdrop[2] ^ light};
    Rgb const result = Blend(mode, b, {color[0] ^ light, color[1] ^ light, color[2] ^ light});
    backdrop[0] = static_cast<uint8_t>(result.r ^ light);
    backdrop[1] = static_cast<uint8_t>(result.g ^ light);
    backdrop[2] = static_cast<uint8_t>(result.b ^ light);
    if (isInk && mode == BlendMode::Luminosity) backdrop[3] = color[3];
  }
  // Spot colors know only modes that work on each of them alone and leave white what is white.
  bool const isForSpots = !MixesChannels(mode) && mode != BlendMode::Difference && mode != BlendMode::Exclusion;
  for (int k = process; k < kind.channels; k++) {
    backdrop[k] = static_cast<uint8_t>(isForSpots ? Blend(mode, backdrop[k] ^ 255, color[k] ^ 255) ^ 255 : color[k]);
  }
}

}  // namespace

void BlendRow(BlendMode mode, PixelKind kind, uint8_t* colors, uint8_t* backdrop, uint8_t const* alpha, size_t pixels) {
  constexpr size_t kPiece = 64;
  bool const isInk = kind.family == PixelKind::Inks;
  uint8_t spread[kPiece * PixelKind::kMostChannels + kRowMargin];
  if (!alpha) memset(spread, 255, sizeof spread);
  for (size_t done = 0; done < pixels; done += kPiece) {
    size_t const count = std::min(kPiece, pixels - done), bytes = count * kind.channels;
    uint8_t* const color = colors + done * kind.channels;
    uint8_t* const below = backdrop + done * kind.channels;
    if (alpha) Spread(kind.channels, spread, alpha + done, count);
    if (mode == (isInk ? BlendMode::Screen : BlendMode::Multiply)) {
      MultiplyColors(color, below, spread, bytes);
    } else if (mode == (isInk ? BlendMode::Multiply : BlendMode::Screen)) {
      ScreenColors(color, below, bytes);
    } else {
      if (alpha) DivideRow(kind.channels, below, alpha + done, count);
      for (size_t i = 0; i < bytes; i += kind.channels) BlendPixel(mode, kind, color + i, below + i);
      MixRow(color, below, spread, bytes);
    }
  }
}

void LuminosityRow(PixelKind kind, uint8_t* values, uint8_t const* colors, size_t pixels) {
  for (size_t i = 0; i < pixels; i++, colors += kind.channels) {
    switch (kind.family) {
      case PixelKind::Gray:
        values[i] = colors[0];
        break;
      case PixelKind::Rgb:
        values[i] = static_cast<uint8_t>(Rgb{colors[0], colors[1], colors[2]}.Luminosity());
        break;
      case PixelKind::Inks:
        values[i] =
            static_cast<uint8_t>(255 - std::min(255, Rgb{colors[0], colors[1], colors[2]}.Luminosity() + colors[3]));
        break;
    }
  }
}
