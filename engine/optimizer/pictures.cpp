#include "engine/optimizer/pictures.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/codecs/codec.h"
#include "engine/content/painted_walk.h"
#include "engine/content/resource_walk.h"
#include "engine/document/pages.h"
#include "engine/editing/appearances.h"
#include "engine/imagecodecs/row_shrinker.h"
#include "engine/images/remade_image.h"
#include "engine/objects/handle.h"
#include "engine/optimizer/line_art.h"
#include "engine/structure/looks.h"

namespace {

// ---- Where pictures are seen ----------------------------------------------------------------------------------------

struct Use {
  QorObj stream, resources;
  double width = 0, height = 0;  // inches, the largest
  bool isExact = false;          // small losses would be seen
  bool isMask = false;           // of other pictures
};

class Uses : public PaintedWalk {
 public:
  using PaintedWalk::PaintedWalk;

  unsigned Wishes() const override { return PaintedWalk::Wishes() | kHidden; }
  std::string UseOf(GraphicState const& state) const override {
    auto const [width, height] = SizeOf(state);
    return FormatReal(width) + ' ' + FormatReal(height);
  }
  void TakeImage(ShownImage const& image) override {
    if (IsNull(image.stream)) return;
    Note(image.stream, image, false);
    for (Atom const key : {Names::SMask, Names::Mask}) {
      QorObj const mask = GetEntry(image.stream, key);
      if (TypeOf(mask) == ObjectType::Stream) Note(mask, image, true);
    }
  }

  double unit = 1;  // of the page, in points
  std::map<uint64_t, Use> all;

 private:
  std::pair<double, double> SizeOf(GraphicState const& state) const {
    Matrix const& m = state.matrix;
    return {std::hypot(m.a, m.b) * unit / 72, std::hypot(m.c, m.d) * unit / 72};
  }
  void Note(QorObj stream, ShownImage const& image, bool isMask) {
    auto const [width, height] = SizeOf(image.state);
    Use& use = all[stream.value];
    use.stream = stream;
    use.resources = image.resources;
    use.width = std::max(use.width, width);
    use.height = std::max(use.height, height);
    use.isMask |= isMask;
    use.isExact |= isMask || image.state.effects->blendMode != BlendMode::Normal;
  }
};

// Whether content with these resources may show pictures. Most pages of books have none, and need not be read.
class PictureSearch {
 public:
  bool IsIn(QorObj resources) {
    auto const [place, isNew] = known_.emplace(resources.value, true);
    if (isNew) place->second = !walk_.Run(resources);
    return place->second;
  }

 private:
  ResourceWalk const walk_{[this](ResourceKind kind, QorObj object) {
    bool const isPicture = kind == ResourceKind::XObject && GetName(GetEntry(object, Names::Subtype)) != Names::Form;
    return !isPicture && left_-- > 0;
  }};
  std::unordered_map<uint64_t, bool> known_;
  int32_t left_ = 1 << 20;  // things to look at: each page may lead to all that the document has
};

// ---- New samples ----------------------------------------------------------------------------------------------------

// Averages, of 8 bits.
class AveragedRows : public RowReader {
 public:
  AveragedRows(Image const& image, uint32_t width, uint32_t height)
      : RowReader({width, height, image.shape.components, 8}),
        rows_(WidenRows(image)),
        old_(rows_->Shape().RowBytes()),
        shrinker_(static_cast<int>(rows_->Shape().width), static_cast<int>(rows_->Shape().height), shape_.components,
                  static_cast<int>(width), static_cast<int>(height)) {
    isIndexed_ = image.space && image.space->IsIndexed();
  }

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    next_++;
    do {
      if (!rows_->Next(old_.data())) return false;
      if (isIndexed_) {
        for (uint8_t& index : old_) index = index ? 255 : 0;
      }
    } while (!shrinker_.Add(old_.data(), row));
    return true;
  }

 private:
  std::unique_ptr<RowReader> const rows_;
  std::vector<uint8_t> old_;
  RowShrinker shrinker_;
  bool isIndexed_;  // of two colors
  uint32_t next_ = 0;
};

// Photographs change from pixel to pixel, and have many colors.
bool IsPhotograph(Image const& image) {
  std::unique_ptr<RowReader> const rows = WidenRows(image);
  PictureShape const& shape = rows->Shape();
  std::vector<uint8_t> row(shape.RowBytes());
  constexpr size_t kFewColors = 1024;
  std::unordered_set<uint32_t> colors;
  uint64_t changes = 0, pixels = 0;
  while (rows->Next(row.data())) {
    uint32_t last = 0;
    for (size_t i = 0; i < row.size(); i += shape.components) {
      uint32_t color = 0;
      for (size_t j = 0; j < shape.components; j++) color = color << 8 | row[i + j];
      changes += color != last;
      if (color != last && colors.size() <= kFewColors) colors.insert(color);
      last = color;
    }
    pixels += shape.width;
  }
  size_t const few = shape.components == 1 ? 64 : kFewColors;
  return colors.size() > few && changes * 2 > pixels;
}

// ---- Their encoding -------------------------------------------------------------------------------------------------

QorObj Say(Atom key, std::string_view number) {
  QorObj const dictionary = NewDictionary({});
  PutEntry(dictionary, key, NewNumber({}, number));
  return dictionary;
}

// None: the kind that it has, where the wanted one does not suit it.
std::optional<ImageEncoding> EncodingFor(OptimizerSettings::Pictures const& settings, bool isMono, bool isLossless) {
  constexpr char const* kFactors[] = {"1.4", "1", "0.6", "0.3", "0.1", "0"};  // by quality; less is better
  char const* const factor = kFactors[std::clamp(static_cast<int>(settings.quality), 0, 5)];
  ImageCompression const kind = settings.recompression;
  bool const isFax = kind == ImageCompression::CCITTG3 || kind == ImageCompression::CCITTG4,
             isForPhotographs = kind == ImageCompression::DCT || kind == ImageCompression::JPX;
  if (kind == ImageCompression::Default || (isMono ? isForPhotographs : isFax)) return std::nullopt;
  if (isFax) return {{Names::CCITTFaxDecode, Say(Names::K, kind == ImageCompression::CCITTG3 ? "0" : "-1")}};
  if (kind == ImageCompression::JPX)
    return {{MakeAtom("JPXDecode"), {}, Say(Names::QFactor, isLossless ? "0" : factor)}};
  if (kind == ImageCompression::DCT && !isLossless) return {{MakeAtom("DCTDecode"), {}, Say(Names::QFactor, factor)}};
  return {{Names::FlateDecode}};
}

class Shrinking {
 public:
  Shrinking(Document& document, OptimizerSettings const& settings) : store_(document.Store()), settings_(settings) {}

  void Run(Use const& use);

 private:
  uint64_t SizeOf(QorObj stream) const {
    return store_.StoredSize(static_cast<objects::StreamNode&>(*store_.ValueOf(objects::PayloadOf(stream)).AsNode()));
  }
  void Replace(QorObj old, QorObj made);

  ObjectStore& store_;
  OptimizerSettings const& settings_;
};

uint32_t NewSide(uint32_t pixels, double inches, OptimizerSettings::Pictures const& settings) {
  if (!settings.maxResolution || !settings.resampleTo || pixels <= settings.maxResolution * inches) return pixels;
  return std::clamp(static_cast<uint32_t>(std::ceil(settings.resampleTo * inches)), 1u, pixels);
}

void Shrinking::Run(Use const& use) {
  uint32_t const damageMet = RowReader::DamageMet();
  Image const image = use.isMask ? Image::OfMask(use.stream) : Image::Of(use.stream, use.resources);
  PictureShape const& shape = image.shape;
  bool const isIndexed = image.space && image.space->IsIndexed(), isMono = shape.components == 1 && shape.bits == 1;
  // Their samples tell more than a color each.
  if (!image.key.empty() || HasEntry(image.softMask, Names::Matte) || HasEntry(use.stream, Names::Matte)) return;
  if ((isIndexed && !isMono) || image.softMaskInData || use.width <= 0 || use.height <= 0) return;

  OptimizerSettings::Pictures const& settings = settings_.For(isMono                  ? OptimizerImageKind::Mono
                                                              : shape.components == 1 ? OptimizerImageKind::Gray
                                                                                      : OptimizerImageKind::Color);
  uint32_t const width = NewSide(shape.width, use.width, settings),
                 height = NewSide(shape.height, use.height, settings);
  auto const averages = [&] { return std::make_unique<AveragedRows>(image, width, height); };
  bool const isResized = (width < shape.width || height < shape.height) && (!isMono || IsLineArt(*averages()));
  bool const isLossy = image.filter == ImageFilter::Dct || image.filter == ImageFilter::Jpx;
  if (!isResized && (isLossy || settings.recompression == ImageCompression::Default)) return;  // as good as it gets

  constexpr uint64_t kFewPixels = 64 * 64;
  bool const mayLose = !isMono && !use.isExact && shape.bits == 8 && (shape.components == 1 || shape.components > 2) &&
                       shape.components <= 4 && image.space && image.space->Family() != Names::Lab;
  bool const isPhotograph =
      mayLose && (isLossy || (uint64_t{shape.width} * shape.height > kFewPixels && IsPhotograph(image)));
  if (!isResized && !isMono && !isPhotograph) return;  // packed with all other streams

  Remaking remaking;
  remaking.rows = image.Rows();
  if (isResized) remaking.rows = averages();
  if (isResized && isMono) remaking.rows = std::make_unique<LineArtRows>(std::move(remaking.rows));
  remaking.encoding = EncodingFor(settings, isMono, !isPhotograph);
  QorObj const made = RemakeImage(store_.Handle(), image, std::move(remaking));
  // Losses must be worth it.
  bool const isWhole = RowReader::DamageMet() == damageMet;
  if (isWhole && SizeOf(made) < SizeOf(use.stream) * (isMono ? 1 : 0.9)) Replace(use.stream, made);
  Destroy(made);
}

void Shrinking::Replace(QorObj old, QorObj made) {
  std::vector<Atom> keys;
  EnumerateEntries(GetStreamDictionary(old), [&](QorObj key, QorObj) {
    keys.push_back(GetName(key));
    return true;
  });
  QorObj const entries = GetStreamDictionary(made);
  for (Atom const key : keys) {
    if (!HasEntry(entries, key)) RemoveEntry(old, key);
  }
  ReplaceStreamData(old, *OpenStream(made, StreamMode::Stored), Encoding::AsGiven, entries);
}

}  // namespace

void ShrinkPictures(Document& document, OptimizerSettings const& settings,
                    std::function<void(double share)> const& progress) {
  Pages& pages = document.Part<Pages>();
  Uses uses(document);
  PictureSearch search;
  for (int32_t i = 0; i < pages.Count(); i++) {
    progress(0.3 * i / pages.Count());
    QorObj const page = pages.At(i), unit = GetEntry(page, Names::UserUnit);
    uses.unit = GetDouble(unit) > 0 ? GetDouble(unit) : 1;
    if (search.IsIn(pages.Attribute(page, Names::Resources))) uses.RunPage(page);
    EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj annotation) {
      ForEachLook(annotation, [&](Look const& look) {
        uses.RunForm(look.form, PlaceOfForm(document, page, annotation, look.form));
      });
      return true;
    });
  }
  Shrinking shrinking(document, settings);
  size_t done = 0;
  for (auto const& [handle, use] : uses.all) {
    progress(0.3 + 0.7 * double(done++) / double(uses.all.size()));
    Attempt([&shrinking, &use = use] { shrinking.Run(use); });
  }
}
