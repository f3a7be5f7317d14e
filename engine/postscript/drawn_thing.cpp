#include "engine/postscript/drawn_thing.h"

#include "engine/base/cancel.h"
#include "engine/render/player.h"

double PixelScale(Box const& box, double dpi, double mostPixels) {
  constexpr double kMostOnSide = 1 << 17;
  double const width = std::max(1e-3, box.Width()), height = std::max(1e-3, box.Height());
  return std::min({dpi / 72, std::sqrt(mostPixels / width / height), kMostOnSide / width, kMostOnSide / height});
}

namespace {

// Makes each pixel painted or not. Half-covered ones are painted on the left and above alone: fine masks have them on
// both sides of all letters, which would grow by a pixel.
void Decide(std::vector<uint8_t>& opacity, size_t width) {
  constexpr int kHalf = 128, kNear = 2;
  std::vector<uint8_t> above(width, 0);  // as they were
  size_t const count = opacity.size();
  for (size_t row = 0; row < count; row += width) {
    int left = 0;
    for (size_t x = 0; x < width; x++) {
      size_t const i = row + x;
      int const covered = opacity[i];
      bool isPainted = covered >= kHalf;
      if (std::abs(covered - kHalf) <= kNear) {
        int const right = x + 1 < width ? opacity[i + 1] : 0, below = i + width < count ? opacity[i + width] : 0;
        isPainted = right + below >= left + above[x];
      }
      opacity[i] = isPainted ? 255 : 0;
      above[x] = static_cast<uint8_t>(left = covered);
    }
  }
}

}  // namespace

DrawnThing DrawThing(Document& document, PixelColors const& colors, Box const& box, double dpi, CoreOCContext layers,
                     std::function<void(Recorder& recorder, Matrix const& toPixels)> const& draw) {
  constexpr double kMostPixels = 1 << 26;
  DrawnThing drawn;
  double const scale = PixelScale(box, dpi, kMostPixels);
  int const width = std::max(1, static_cast<int>(std::ceil(box.Width() * scale))),
            height = std::max(1, static_cast<int>(std::ceil(box.Height() * scale)));
  PixelKind const kind = colors.Kind();
  RecordingOptions options;
  options.layers = layers;
  options.smoothing = SmoothFlags::Images;  // pixels are painted or not
  DisplayList list;
  Recorder recorder(document, list, colors, {0, 0, width, height}, options);
  draw(recorder, Matrix::Move(-box.left, -box.top) * Matrix::Scale(scale, -scale));
  recorder.Finish(false);
  if (list.items.size() <= 1) return drawn;  // but for the layer of all of them

  drawn.shape = {static_cast<uint32_t>(width), static_cast<uint32_t>(height), kind.channels, 8};
  drawn.place = Matrix{width / scale, 0, 0, height / scale, box.left, box.top - height / scale};
  drawn.pixels.resize(drawn.shape.RowBytes() * height);
  drawn.opacity.resize(size_t(width) * height);
  Player player;
  constexpr int kRows = 64;
  for (int top = 0; top < height; top += kRows) {
    EndIfCancelled(int64_t{width} * kRows);
    PixelBox const band{0, top, width, std::min(height, top + kRows)};
    auto* const pixels = reinterpret_cast<uint8_t*>(&drawn.pixels[drawn.shape.RowBytes() * top]);
    uint8_t* const alpha = &drawn.opacity[size_t(width) * top];
    player.Play(list, {kind, band, pixels, drawn.shape.RowBytes(), alpha, size_t(width)}, band);
    DivideRow(kind.channels, pixels, alpha, size_t(width) * band.Height());
  }
  Decide(drawn.opacity, width);
  return drawn;
}
