#include "engine/flattening/picture_packing.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/base/names.h"
#include "engine/codecs/codec.h"
#include "engine/color/color_space.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/objects/arrays.h"
#include "engine/objects/object.h"

namespace {

std::string_view ViewOf(PictureBytes const& bytes) {
  return {reinterpret_cast<char const*>(bytes.data()), bytes.size()};
}

// Data as they are stored, and what they are.
struct Packed {
  std::string data;
  PictureShape shape;
  ImageEncoding encoding = {Names::FlateDecode};
  std::string palette = {};  // samples are indexes into it
};

constexpr int kLevel = 9;       // higher ones take seven times as long, and save 2 %
constexpr int kQuickLevel = 1;  // takes a tenth of the time, and less than twice the bytes

// The colors of a picture, as long as there are few.
class ColorCount {
 public:
  ColorCount(PictureShape const& shape, std::string_view samples)
      : size_(shape.components), places_(samples.size() / size_) {
    std::unordered_map<std::string_view, uint16_t> known;
    std::string_view last;
    uint16_t place = 0;
    for (size_t i = 0; i < places_.size(); i++) {
      std::string_view const color = samples.substr(i * size_, size_);
      if (color != last) {
        auto const [found, isNew] = known.emplace(color, static_cast<uint16_t>(colors_.size()));
        if (isNew && colors_.size() == kMost) {
          colors_.clear();
          return;
        }
        if (isNew) colors_.push_back({color, 0});
        place = found->second;
        last = color;
      }
      places_[i] = place;
      colors_[place].count++;
    }
  }

  // Where there are too many, those that are nearly the same become the one that is seen most. Rare ones, as the edges
  // of letters have, may change at a closer look.
  std::optional<Packed> WithPalette(PictureShape shape, int mostError) const {
    constexpr int kUnseen = 2;                  // levels of 255
    constexpr size_t kRare = 50;                // one of so many pixels
    size_t const most = size_ == 1 ? 16 : 256;  // of gray, more would take as much as their levels
    std::vector<uint16_t> order(colors_.size()), indexes(colors_.size());
    for (size_t i = 0; i < order.size(); i++) order[i] = static_cast<uint16_t>(i);
    std::stable_sort(order.begin(), order.end(),
                     [this](uint16_t a, uint16_t b) { return colors_[a].count > colors_[b].count; });
    for (int step = 1; step <= mostError + 1; step++) {
      std::map<std::string, uint16_t> cells;
      std::string palette;
      size_t changed = 0;
      for (uint16_t const place : order) {
        std::string cell(colors_[place].color);
        for (char& level : cell) level = static_cast<char>(static_cast<uint8_t>(level) / step);
        auto const [found, isNew] = cells.emplace(std::move(cell), static_cast<uint16_t>(cells.size()));
        if (isNew) {
          palette += colors_[place].color;
        } else {
          changed += colors_[place].count;
        }
        indexes[place] = found->second;
      }
      bool const isSeen = step > kUnseen + 1 && changed * kRare > places_.size();
      if (!cells.empty() && cells.size() <= most && !isSeen)
        return Pack(shape, cells.size(), indexes, std::move(palette));
    }
    return std::nullopt;
  }

 private:
  static constexpr size_t kMost = 1 << 12;

  Packed Pack(PictureShape shape, size_t count, std::vector<uint16_t> const& indexes, std::string palette) const {
    shape.components = 1;
    shape.bits = count <= 2 ? 1 : count <= 4 ? 2 : count <= 16 ? 4 : 8;
    std::string samples(shape.RowBytes() * shape.height, '\0');
    auto place = places_.begin();
    for (uint32_t y = 0; y < shape.height; y++) {
      char* const row = &samples[y * shape.RowBytes()];
      for (size_t bit = 0; bit < size_t{shape.width} * shape.bits; bit += shape.bits) {
        row[bit / 8] = static_cast<char>(row[bit / 8] | indexes[*place++] << (8 - shape.bits - bit % 8));
      }
    }
    return {Deflate(samples, kLevel), shape, {Names::FlateDecode}, std::move(palette)};
  }

  struct Color {
    std::string_view color;
    size_t count;
  };

  size_t const size_;
  std::vector<Color> colors_;
  std::vector<uint16_t> places_;  // of each pixel's color among them
};

Packed WithoutLoss(PictureShape const& shape, std::string_view samples, int level) {
  FilterParameters const parameters = RowPrediction(shape);
  return {Encode("FlateDecode", parameters, samples, level), shape, {Names::FlateDecode, NewParameters(parameters)}};
}

Packed AsPhotograph(PictureShape const& shape, std::string_view samples, PicturePacking const& packing) {
  std::unique_ptr<RowReader> const rows = RowsOf(std::make_unique<ViewReader>(samples), shape);
  TextWriter small;
  if (packing.kind == ImageFilter::Jpx) {
    small.text = WriteJpeg2000(*rows, packing.quality);
  } else {
    WriteJpeg(*rows, packing.quality, small);
  }
  return {std::move(small.text), shape, {MakeAtom(NameOf(packing.kind))}};
}

QorObj NewPalette(QorObj space, std::string const& colors, int components) {
  int32_t const last = static_cast<int32_t>(colors.size() / components) - 1;
  return NewArray({}, Indirect::No, {NewName({}, Names::Indexed), space, NewInteger({}, last), NewString({}, colors)});
}

}  // namespace

QorObj NewPackedImage(QorDoc store, QorObj entries, QorObj space, PictureShape const& shape, PictureBytes samples,
                      PicturePacking const& packing) {
  constexpr int kMostError = 8;  // of 255
  std::string_view const view = ViewOf(samples);
  bool const isLossy = packing.kind != ImageFilter::None;
  int const mostError = isLossy ? std::min(kMostError, (100 - packing.quality) / 2) : 0;
  std::optional<Packed> best = ColorCount(shape, view).WithPalette(shape, mostError);
  bool const mayBePhotograph = isLossy && shape.components <= 4;
  bool isQuick = !best && mayBePhotograph;
  if (!best) best = WithoutLoss(shape, view, isQuick ? kQuickLevel : kLevel);
  constexpr size_t kMostPerByte = 64;  // pixels: nothing is so plain that a photograph of it takes less
  if (mayBePhotograph && best->data.size() > samples.size() / shape.components / kMostPerByte) {
    Packed photograph = AsPhotograph(shape, view, packing);
    auto const isSmaller = [&](size_t than) { return photograph.data.size() < than; };
    if (isQuick && !isSmaller(best->data.size() / 2)) best = WithoutLoss(shape, view, kLevel);
    isQuick = false;
    if (isSmaller(best->data.size() + best->palette.size())) best = std::move(photograph);
  }
  if (isQuick) best = WithoutLoss(shape, view, kLevel);
  PutEntry(entries, Names::ColorSpace,
           best->palette.empty() ? space : NewPalette(space, best->palette, shape.components));
  ViewReader data(best->data);
  return NewImage(store, entries, data, best->shape, best->encoding);
}
