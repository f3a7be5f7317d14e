#include "engine/redaction/blanked_image.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/images/remade_image.h"
#include "engine/objects/object.h"
#include "engine/redaction/ink_around.h"

namespace {

std::vector<ConvexPart> InSamples(std::vector<Polygon> const& area, Matrix const& place, PictureShape const& shape) {
  std::vector<ConvexPart> parts;
  std::optional<Matrix> const toSamples = ToSamples(place, shape);
  if (!toSamples) return parts;
  for (Polygon const& part : area) {
    Polygon corners;
    for (Point const corner : part) corners.push_back((*toSamples)(corner));
    parts.emplace_back(corners);
  }
  return parts;
}

// One sample of a row with so many bits.
uint32_t SampleIn(uint8_t const* row, uint64_t index, int bits) {
  if (bits == 16) return row[2 * index] << 8 | row[2 * index + 1];
  uint64_t const bit = index * bits;
  return row[bit / 8] >> (8 - bits - bit % 8) & ((1 << bits) - 1);
}

void PutSample(uint8_t* row, uint64_t index, int bits, uint32_t value) {
  if (bits == 16) {
    row[2 * index] = static_cast<uint8_t>(value >> 8);
    row[2 * index + 1] = static_cast<uint8_t>(value);
    return;
  }
  uint64_t const bit = index * bits, shift = 8 - bits - bit % 8;
  uint32_t const mask = ((1 << bits) - 1) << shift;
  row[bit / 8] = static_cast<uint8_t>((row[bit / 8] & ~mask) | (value << shift & mask));
}

// Samples that are large on the page become several: else more would go than the area covers.
class FinerRows : public RowReader {
 public:
  FinerRows(std::unique_ptr<RowReader> rows, Matrix const& place) : RowReader(rows->Shape()), rows_(std::move(rows)) {
    PictureShape const& old = rows_->Shape();
    across_ = TimesFor(std::hypot(place.a, place.b), old.width);
    down_ = TimesFor(std::hypot(place.c, place.d), old.height);
    shape_.width *= across_;
    shape_.height *= down_;
    row_.resize(old.RowBytes());
  }

  bool Next(uint8_t* row) override {
    if (across_ == 1 && down_ == 1) return rows_->Next(row);
    if (next_ == shape_.height) return false;  // however often somebody asks
    if (next_++ % down_ == 0 && !rows_->Next(row_.data())) return false;
    std::fill_n(row, shape_.RowBytes(), uint8_t{0});
    for (uint32_t column = 0; column < shape_.width; column++) {
      for (uint32_t i = 0; i < shape_.components; i++) {
        uint32_t const sample = SampleIn(row_.data(), uint64_t{column / across_} * shape_.components + i, shape_.bits);
        PutSample(row, uint64_t{column} * shape_.components + i, shape_.bits, sample);
      }
    }
    return true;
  }

 private:
  static uint32_t TimesFor(double length, uint32_t samples) {
    constexpr double kLarge = 2, kFine = 1, kMost = 4096;  // points, and samples that there are then
    if (!(length / samples > kLarge) || samples > kMost) return 1;
    return static_cast<uint32_t>(std::max(1.0, std::min(std::ceil(length / samples / kFine), kMost / samples)));
  }

  std::unique_ptr<RowReader> const rows_;
  std::vector<uint8_t> row_;
  uint32_t across_, down_, next_ = 0;
};

class BlankedRows : public RowReader {
 public:
  // `blank` has a sample for each component. The samples that are left are noted where somebody asks for them.
  BlankedRows(std::unique_ptr<RowReader> rows, std::vector<ConvexPart> parts, std::vector<uint32_t> blank,
              std::vector<bool>* left = nullptr)
      : RowReader(rows->Shape()),
        rows_(std::move(rows)),
        parts_(std::move(parts)),
        blank_(std::move(blank)),
        left_(left) {}

  bool Next(uint8_t* row) override {
    constexpr int64_t kPerByte = 20;
    EndIfCancelled(int64_t(shape_.RowBytes()) * kPerByte);
    if (!rows_->Next(row)) return false;
    std::vector<std::pair<uint32_t, uint32_t>> gone;
    for (ConvexPart const& part : parts_) gone.push_back(ColumnsOf(part, next_));
    if (left_) NoteLeft(row, gone);
    for (auto const& [first, end] : gone) {
      for (uint32_t column = first; column < end; column++) {
        for (uint32_t i = 0; i < shape_.components; i++) {
          uint64_t const index = uint64_t{column} * shape_.components + i;
          hasChanged_ = hasChanged_ || SampleIn(row, index, shape_.bits) != blank_[i];
          PutSample(row, index, shape_.bits, blank_[i]);
        }
      }
    }
    next_++;
    return true;
  }

  bool HasChanged() const { return hasChanged_; }  // any sample of the rows up to here

 private:
  // All that the part touches in the row.
  std::pair<uint32_t, uint32_t> ColumnsOf(ConvexPart const& part, uint32_t row) const {
    constexpr double kEdge = 1e-6;  // what is nearer only looks touched
    double const top = row + kEdge, bottom = row + 1 - kEdge;
    double low = shape_.width, high = 0;
    Polygon const& corners = part.Corners();
    for (size_t i = 0; i < corners.size(); i++) {
      Point a = corners[i], b = corners[(i + 1) % corners.size()];
      if (a.y > b.y) std::swap(a, b);
      if (b.y < top || a.y > bottom) continue;
      auto const at = [&](double y) { return b.y > a.y ? a.x + (b.x - a.x) * ((y - a.y) / (b.y - a.y)) : a.x; };
      for (double const x : {a.y >= top ? a.x : at(top), b.y <= bottom ? b.x : at(bottom)}) {
        low = std::min(low, x);
        high = std::max(high, x);
      }
    }
    auto const column = [this](double x) { return static_cast<uint32_t>(std::clamp(x, 0.0, double(shape_.width))); };
    return {column(std::floor(low + kEdge)), column(std::ceil(high - kEdge))};
  }

  void NoteLeft(uint8_t const* row, std::vector<std::pair<uint32_t, uint32_t>> gone) {
    std::sort(gone.begin(), gone.end());
    gone.emplace_back(shape_.width, shape_.width);
    uint32_t column = 0;
    for (auto const& [first, end] : gone) {
      for (; column < first; column++) (*left_)[SampleIn(row, column, shape_.bits)] = true;
      column = std::max(column, end);
    }
  }

  std::unique_ptr<RowReader> const rows_;
  std::vector<ConvexPart> const parts_;
  std::vector<uint32_t> const blank_;
  std::vector<bool>* const left_;
  uint32_t next_ = 0;
  bool hasChanged_ = false;
};

bool IsInk(ColorSpace const& space) {
  return space.Components() == 4 || space.Family() == Names::Separation || space.Family() == Names::DeviceN;
}

// What a component of paper is: no ink, or the lightest color.
double PaperOf(ColorSpace const& space, int component) {
  Limits const limits = space.ComponentLimits()[component];
  if (IsInk(space)) return limits.low;
  return space.Family() == Names::Lab && component > 0 ? limits.Clip(0) : limits.high;
}

uint32_t HighestSample(Image const& image) { return (1u << image.shape.bits) - 1; }

// Paper, and nothing of masks.
std::vector<uint32_t> BlankOf(Image const& image, bool isOpacity) {
  std::vector<uint32_t> blank;
  for (int i = 0; i < image.shape.components; i++) {
    auto const [low, high] = image.decode[i];
    double const black = image.space && IsInk(*image.space) ? 1 : 0;
    double const paper = image.space ? PaperOf(*image.space, i) : 1;
    double const wanted = isOpacity ? black : paper;
    double const part = high == low ? 0 : Limits().Clip((wanted - low) / (high - low));
    blank.push_back(static_cast<uint32_t>(std::lround(part * HighestSample(image))));
  }
  return blank;
}

struct Palette {
  std::string colors;
  uint32_t paper = 0;  // a sample
};

// Paper, as palettes with such colors have it.
std::string WhiteOf(ColorSpace const& base) {
  std::string white;
  for (int i = 0; i < base.Components(); i++) {
    Limits const limits = base.ComponentLimits()[i];
    double const part = (PaperOf(base, i) - limits.low) / (limits.high - limits.low);
    white += static_cast<char>(std::lround(part * 255));
  }
  return white;
}

// The color that each sample has.
std::vector<size_t> IndexesOf(Image const& image) {
  auto const [low, high] = image.decode[0];
  size_t const samples = size_t{1} << image.shape.bits, colors = image.space->Palette().size();
  Limits const indexes{0, double(colors / image.space->Base()->Components()) - 1};
  std::vector<size_t> all;
  for (size_t i = 0; i < samples; i++) {
    all.push_back(static_cast<size_t>(indexes.Clip(low + i * ((high - low) / (samples - 1))) + 0.5));
  }
  return all;
}

// The colors that these samples have, and paper in the place of all others. Where there is no place for it, the
// lightest color stands for paper.
Palette PaletteWithout(Image const& image, std::vector<bool> const& samples) {
  std::vector<uint8_t> const& old = image.space->Palette();
  ColorSpace const& base = *image.space->Base();
  size_t const components = base.Components(), count = old.size() / components;
  std::string const white = WhiteOf(base);
  auto const [low, high] = image.decode[0];
  double const step = (high - low) / (samples.size() - 1);
  std::vector<size_t> const indexOf = IndexesOf(image);
  std::vector<bool> isLeft(count);
  for (size_t i = 0; i < samples.size(); i++) {
    if (samples[i]) isLeft[indexOf[i]] = true;
  }
  Palette palette;
  std::vector<int> darkness;
  for (size_t i = 0; i < count; i++) {
    std::string const color = isLeft[i] ? std::string(&old[i * components], &old[i * components] + components) : white;
    palette.colors += color;
    int& sum = darkness.emplace_back();
    for (size_t k = 0; k < components; k++) sum += std::abs(uint8_t(color[k]) - uint8_t(white[k]));
  }
  for (uint32_t i = 0; i < samples.size(); i++) {
    if (darkness[indexOf[i]] < darkness[indexOf[palette.paper]]) palette.paper = i;
  }
  bool const hasRoom =
      low == 0 && step == 1 &&
      std::find(samples.begin() + std::min(count, samples.size()), samples.end(), true) == samples.end();
  if (hasRoom && count < samples.size() && darkness[indexOf[palette.paper]] > 0) {
    palette.paper = static_cast<uint32_t>(count);
    palette.colors += white;
  }
  return palette;
}

QorObj SpaceWith(Palette const& palette, ColorSpace const& old, QorDoc store) {
  QorObj const space = Copy(old.Object(), store, Indirect::No);
  PutItem(space, 2, NewInteger({}, static_cast<int32_t>(palette.colors.size() / old.Base()->Components()) - 1));
  PutItem(space, 3, NewString({}, palette.colors));
  return space;
}

// ---- Letters that an area cuts off ----------------------------------------------------------------------------------

constexpr int kDark = 4, kPale = 32;  // parts

// Tells ink from paper.
class Ink {
 public:
  // What differs from blank by one part of so many of what it may.
  Ink(Image const& image, std::vector<uint32_t> const& blank, int parts) : parts_(parts), blank_(blank) {
    if (!image.space || !image.space->IsIndexed()) return;
    std::vector<uint8_t> const& colors = image.space->Palette();
    std::string const white = WhiteOf(*image.space->Base());
    for (size_t const index : IndexesOf(image)) {
      bool isDark = false;
      for (size_t i = 0; i < white.size(); i++) {
        isDark = isDark || std::abs(colors[index * white.size() + i] - uint8_t(white[i])) > 255 / parts_;
      }
      isDark_.push_back(isDark);
    }
  }

  bool IsAt(uint8_t const* row, int64_t column, PictureShape const& shape) const {
    if (!isDark_.empty()) return isDark_[SampleIn(row, column, shape.bits)];
    uint32_t const highest = (uint64_t{1} << shape.bits) - 1;
    for (uint32_t i = 0; i < shape.components; i++) {
      uint32_t const sample = SampleIn(row, column * shape.components + i, shape.bits);
      if (std::max(sample, blank_[i]) - std::min(sample, blank_[i]) > highest / parts_) return true;
    }
    return false;
  }

 private:
  int const parts_;
  std::vector<uint32_t> const& blank_;
  std::vector<bool> isDark_;  // samples that are indexes
};

// The shadows of letters, and what of them a picture repeats, reach out of the part that covers the letters. There is a
// height for each part.
void AddRestsOfLetters(std::vector<Polygon>& area, std::vector<double> const& heights, Image const& image,
                       Matrix const& place, bool isOpacity, bool isBlackClear) {
  FinerRows rows(image.Rows(), place);
  PictureShape const& shape = rows.Shape();
  std::optional<Matrix> const toSamples = ToSamples(place, shape),
                              toPage = toSamples ? toSamples->Inverse() : toSamples;
  if (!toPage) return;
  constexpr double kBeside = 0.35, kGlow = 0.8, kUpright = 0.9;  // of the height of letters, and of their box
  double const samples = shape.width / std::hypot(place.a, place.b);
  std::vector<uint32_t> const blank = BlankOf(image, isOpacity);
  Ink const ink(image, blank, isOpacity ? kPale : kDark);
  std::vector<InkAround> all;
  Box const picture{0, 0, double(shape.width), double(shape.height)};
  std::vector<ConvexPart> const parts = InSamples(area, place, shape);
  for (size_t i = 0; i < heights.size(); i++) {
    double const reach = heights[i] * (isBlackClear ? kGlow : kBeside) * samples;
    if (reach < 1) continue;
    Box const box = parts[i].Bounds().Intersection(picture);
    if (box.IsEmpty() || parts[i].ShareOf(PolygonAround(box)) < kUpright) continue;
    all.emplace_back(PixelsAround(box), PixelsAround(box.Grown(reach).Intersection(picture)), static_cast<int>(reach),
                     static_cast<int>(std::ceil(std::min(box.Height(), heights[i] * samples))));
  }
  std::vector<uint8_t> row(shape.RowBytes());
  int end = 0;
  for (InkAround const& one : all) end = std::max(end, one.Window().bottom);
  for (int y = 0; y < end && rows.Next(row.data()); y++) {
    EndIfCancelled(static_cast<int64_t>(row.size()));
    for (InkAround& one : all) {
      PixelBox const& window = one.Window();
      for (int x = window.left; x < window.right && y >= window.top && y < window.bottom; x++) {
        if (ink.IsAt(row.data(), x, shape)) one.Add(x, y);
      }
    }
  }
  double const times = isOpacity ? 1.5 : 1;  // shadows fade away
  for (InkAround const& one : all) {
    PixelBox const &old = one.Place(), whole = one.WithRests();
    area.push_back(
        PolygonAround({old.left - times * (old.left - whole.left), old.top - times * (old.top - whole.top),
                       old.right + times * (whole.right - old.right), old.bottom + times * (whole.bottom - old.bottom)},
                      *toPage));
  }
}

// ---- A picture, or the mask of one ----------------------------------------------------------------------------------

class Blanking {
 public:
  // `area` is what goes, on the page.
  Blanking(Image const& image, Matrix const& place, std::vector<Polygon> const& area, bool isOpacity)
      : image_(image), place_(place), blank_(BlankOf(image, isOpacity)) {
    parts_ = InSamples(area, place, FinerRowsOf()->Shape());
    if (!image.space || !image.space->IsIndexed()) return;
    std::vector<bool> left(size_t{1} << image.shape.bits);
    blank_ = {0};
    std::unique_ptr<RowReader> const rows = Rows(&left);
    for (std::vector<uint8_t> row(rows->Shape().RowBytes()); rows->Next(row.data());) {
    }
    palette_ = PaletteWithout(image, left);
    blank_ = {palette_->paper};
  }

  bool ChangesAnything() const {
    std::unique_ptr<BlankedRows> const rows = Rows();
    std::vector<uint8_t> row(rows->Shape().RowBytes());
    while (!rows->HasChanged() && rows->Next(row.data())) {
    }
    return rows->HasChanged();
  }

  // As far as anybody sees: shadows fade away, and packing leaves traces around what there was.
  bool IsAllBlank() const {
    std::unique_ptr<BlankedRows> const rows = Rows();
    PictureShape const& shape = rows->Shape();
    Ink const ink(image_, blank_, kPale);
    for (std::vector<uint8_t> row(shape.RowBytes()); rows->Next(row.data());) {
      for (uint32_t column = 0; column < shape.width; column++) {
        if (ink.IsAt(row.data(), column, shape)) return false;
      }
    }
    return true;
  }

  QorObj NewImage(QorDoc store) const {
    Remaking remaking;
    remaking.rows = Rows();
    remaking.removesContent = true;
    QorObj const result = RemakeImage(store, image_, std::move(remaking));
    if (palette_) PutEntry(result, Names::ColorSpace, SpaceWith(*palette_, *image_.space, store));
    return result;
  }

 private:
  std::unique_ptr<RowReader> FinerRowsOf() const { return std::make_unique<FinerRows>(image_.Rows(), place_); }
  std::unique_ptr<BlankedRows> Rows(std::vector<bool>* left = nullptr) const {
    return std::make_unique<BlankedRows>(FinerRowsOf(), parts_, blank_, left);
  }

  Image const image_;
  Matrix const& place_;
  std::vector<uint32_t> blank_;
  std::vector<ConvexPart> parts_;
  std::optional<Palette> palette_;
};

}  // namespace

Touched TouchedOf(Matrix const& place, RedactedArea const& area) {
  Polygon const square = PolygonAround({0, 0, 1, 1}, place);
  if (!area.Touches(square)) return Touched::Nothing;
  bool const isFlat = !place.Inverse();
  bool const isInside = std::any_of(area.Parts().begin(), area.Parts().end(), [&](ConvexPart const& part) {
    return std::all_of(square.begin(), square.end(), [&](Point corner) { return part.Contains(corner); });
  });
  return isFlat || isInside ? Touched::All : Touched::Some;
}

namespace {

// What goes of a picture, and of its masks: on the page, and without regard to what any of them shows there.
std::vector<Polygon> AreaIn(Image const& image, Matrix const& place, MarkedText const& marked, bool isOpacity) {
  std::vector<Polygon> area;
  for (ConvexPart const& part : marked.area.Parts()) area.push_back(part.Corners());
  if (marked.heights) {
    std::vector<double> heights = *marked.heights;
    Image const shape = image.softMask ? Image::OfMask(image.softMask) : image;
    std::vector<std::optional<Polygon>> const shadows = ShadowsOf(*marked.letters, shape, place);
    for (size_t i = 0; i < shadows.size(); i++) {
      if (!shadows[i] || shadows[i]->empty()) continue;
      area.push_back(*shadows[i]);
      heights.push_back(std::exchange(heights[i], 0));  // the rests of its letters are there
    }
    auto const addRests = [&](Image const& one, bool hasOpacity) {
      AddRestsOfLetters(area, heights, one, place, hasOpacity, marked.isBlackClear);
    };
    if (image.softMask) addRests(image, isOpacity);
    if (image.mask) addRests(Image::OfMask(image.mask), false);
    bool const hasOpacity = image.softMask || isOpacity;
    for (size_t i = 0; i < shadows.size(); i++) {
      if (hasOpacity && shadows[i] && shadows[i]->empty()) heights[i] = 0;  // the shadow of a box
    }
    addRests(shape, hasOpacity);
  }
  area.insert(area.end(), marked.others.begin(), marked.others.end());
  return area;
}

}  // namespace

QorObj BlankImage(QorDoc store, Image const& image, Matrix const& place, MarkedText const& marked) {
  bool const isPictureOpacity = marked.isBlackClear && image.space;
  std::vector<Polygon> const area = AreaIn(image, place, marked, isPictureOpacity);
  Blanking const picture(image, place, area, isPictureOpacity);
  auto const hidesNothing = [&](QorObj mask, bool isOpacity) {
    return !mask || !Blanking(Image::OfMask(mask), place, area, isOpacity).ChangesAnything();
  };
  bool const isBlank = TypeOf(image.dictionary) == ObjectType::Stream && !image.softMaskInData &&
                       !picture.ChangesAnything() && hidesNothing(image.mask, false) &&
                       hidesNothing(image.softMask, true);
  if (isBlank) return image.dictionary;
  if (image.softMask && Blanking(Image::OfMask(image.softMask), place, area, true).IsAllBlank()) return {};
  if (isPictureOpacity && marked.isLowest && picture.IsAllBlank()) return {};
  QorObj const blanked = picture.NewImage(store);
  for (Atom const key : {Names::SMask, Names::Mask}) {
    QorObj const mask = GetEntry(blanked, key);
    if (TypeOf(mask) != ObjectType::Stream) continue;
    PutEntry(blanked, key, Blanking(Image::OfMask(mask), place, area, key == Names::SMask).NewImage(store));
  }
  return blanked;
}
