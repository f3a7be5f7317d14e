#include "engine/render/page_drawing.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <mutex>

#include "engine/api/large_pages.h"
#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/mapping.h"
#include "engine/base/names.h"
#include "engine/base/workers.h"
#include "engine/color/profiles.h"
#include "engine/content/graphic_state.h"
#include "engine/document/pages.h"
#include "engine/document/visible_box.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/render/player.h"
#include "engine/render/recorder.h"
#include "engine/structure/layers.h"

namespace {

// ---- Recording ------------------------------------------------------------------------------------------------------

// The inks that stand behind the four process ones.
std::vector<Atom> SpotsOf(std::vector<Atom> const& inks) {
  Atom const process[] = {Names::Cyan, Names::Magenta, Names::Yellow, Names::Black};
  std::vector<Atom> spots;
  for (Atom const ink : inks) {
    if (std::find(process, std::end(process), ink) == std::end(process)) spots.push_back(ink);
  }
  return spots;
}

ColorOutput OutputOf(PageDrawing const& drawing) {
  ColorOutput output = drawing.colors;
  WorkingSpace space = WorkingSpace::Rgb;
  int components = 3;
  if (drawing.bitmap.format == PageBitmap::Gray) space = WorkingSpace::Gray, components = 1;
  if (drawing.bitmap.format == PageBitmap::Cmyk || drawing.bitmap.format == PageBitmap::Inks) {
    space = WorkingSpace::Cmyk, components = 4;
  }
  if (!output.profile) output.profile = WorkingProfile(space);
  if (output.profile->Components() != components) Fail(EngineError::BadArgument);
  return output;
}

// The inks in which the page mixes its colors, if they are not those of the bitmap.
std::unique_ptr<PixelColors> ColorsOfPage(QorObj page, PixelColors const& surface) {
  std::unique_ptr<PixelColors> colors;
  if (surface.Kind().family == PixelKind::Inks) return colors;
  QorObj const entry = GetEntry(GetEntry(page, Names::Group), Names::CS);
  if (IsNull(entry)) return colors;
  Attempt([&] {
    Ref<ColorSpace> const space = ColorSpace::From(entry);
    if (space->Components() != 4) return;
    if (Profile const profile = space->OwnProfile()) colors = std::make_unique<PixelColors>(surface.InGroup(profile));
  });
  return colors;
}

// Where the page ends, in pixels: where the bitmap does, but for those that show a part of it.
PixelBox EdgesOf(Box const& page, PageBitmap const& bitmap) {
  auto const edge = [](double exact, int ofBitmap) {
    constexpr double kFar = 1 << 24;
    bool const isThere = std::abs(exact - ofBitmap) < 1;
    return isThere ? ofBitmap : static_cast<int>(std::lround(std::clamp(exact, -kFar, kFar)));
  };
  return {edge(page.left, 0), edge(page.bottom, 0), edge(page.right, bitmap.width), edge(page.top, bitmap.height)};
}

DisplayList Record(Document& document, QorObj page, PageDrawing const& drawing, PixelBox const& box) {
  PixelColors const surface(OutputOf(drawing), SpotsOf(drawing.bitmap.inks));
  std::unique_ptr<PixelColors> const own = drawing.mixesAsPageSays ? ColorsOfPage(page, surface) : nullptr;
  RecordingOptions options;
  options.layers = drawing.layers;
  options.smoothing = drawing.smoothing;
  options.areLinesAdjusted = drawing.areLinesAdjusted;
  options.isForPrint = drawing.isForPrint;
  options.overprints = drawing.overprints;
  options.draws = drawing.draws;
  options.leavesClip = drawing.leavesClip;
  options.pictures = drawing.pictures;
  Box const whole = VisibleBox(document, page).Transformed(drawing.matrix);
  PixelBox const edges = EdgesOf(whole, drawing.bitmap);
  options.page = edges;

  ContentSource source;
  if (drawing.isPageThere) {
    source.resources = document.Part<Pages>().Attribute(page, Names::Resources);
  } else {
    source = ContentSource::OfPage(document, page);
  }
  auto const record = [&](PixelColors const& colors, Matrix const& matrix, PixelBox const& area) {
    DisplayList list;
    Recorder recorder(document, list, colors, area, options);
    recorder.RunPage(source, Interpreter::InitialState(matrix));
    drawing.report(RenderStage::Annotations, 0.4);
    if (!Has(drawing.flags, DrawFlags::HideAnnotations)) {
      std::vector<Appearance> const shownAppearances =
          drawing.appearances
              ? *drawing.appearances
              : AppearancesOf(document, page,
                              Has(drawing.flags, DrawFlags::ForPrinting) ? ShownOn::Paper : ShownOn::Screen,
                              drawing.layers);
      for (Appearance const& shown : shownAppearances) {
        EndIfCancelled();
        Attempt([&] {  // one that is damaged does not hide the others
          if (IsNull(shown.form)) return DrawLinkBorder(shown.annotation, matrix, recorder);
          recorder.RunForm(shown.form, Interpreter::InitialState(shown.place * matrix));
        });
      }
    }
    recorder.Finish(drawing.isPageThere || Has(drawing.flags, DrawFlags::ClearToPaper));
    return list;
  };
  if (!own) return record(surface, drawing.matrix, box);
  // As long as nothing mixes or overprints, it is the same in the bitmap's colors, and much cheaper.
  options.stopsAtMixing = true;
  try {
    DisplayList list = record(surface, drawing.matrix, box);
    if (drawing.draws || options.page.Intersection(box) == options.page) return list;
    // A part has the colors of the whole: what mixes may lie elsewhere.
    constexpr int kSide = 1000;
    options.readsPictures = false;
    options.page = {0, 0, kSide, kSide};
    Matrix const toSquare =
        Matrix::Move(-whole.left, -whole.bottom) * Matrix::Scale(kSide / whole.Width(), kSide / whole.Height());
    record(surface, drawing.matrix * toSquare, options.page);
    return list;
  } catch (MixesColors const&) {
    options.stopsAtMixing = false;
    options.readsPictures = true;
    options.page = edges;
    options.surface = &surface;
    return record(*own, drawing.matrix, box);
  }
}

// ---- Playing --------------------------------------------------------------------------------------------------------

// Players that have their memory already.
class IdlePlayers {
 public:
  std::unique_ptr<Player> Take() {
    std::lock_guard<std::mutex> const lock(mutex_);
    if (players_.empty()) return std::make_unique<Player>();
    std::unique_ptr<Player> player = std::move(players_.back());
    players_.pop_back();
    return player;
  }
  void GiveBack(std::unique_ptr<Player> player) {
    constexpr size_t kMostPlayers = 16, kMostMemory = 1 << 23;
    if (player->Memory() > kMostMemory) return;
    std::lock_guard<std::mutex> const lock(mutex_);
    if (players_.size() < kMostPlayers) players_.push_back(std::move(player));
  }
  static IdlePlayers& Get() {
    static IdlePlayers players;
    return players;
  }

 private:
  std::mutex mutex_;
  std::vector<std::unique_ptr<Player>> players_;
};

// One band of a bitmap.
class BandDrawer {
 public:
  BandDrawer(PageDrawing const& drawing, DisplayList const& list, PixelBox const& box)
      : bitmap_(drawing.bitmap), list_(list), isOnPaper_(Has(drawing.flags, DrawFlags::ClearToPaper)) {
    size_t const size = bitmap_.rowBytes * bitmap_.height;
    isNew_ = 2 * box.Width() > bitmap_.width && !IsTouched(bitmap_.pixels, size);
    if (isNew_) ExpectUse(bitmap_.pixels, size);
    std::vector<Atom> inks = {Names::Cyan, Names::Magenta, Names::Yellow, Names::Black};
    for (Atom const spot : SpotsOf(bitmap_.inks)) inks.push_back(spot);
    for (Atom const ink : bitmap_.inks) {
      places_.push_back(static_cast<int>(std::find(inks.begin(), inks.end(), ink) - inks.begin()));
    }
    channels_ = static_cast<uint8_t>(bitmap_.format == PageBitmap::Inks ? inks.size() : bitmap_.Channels());
  }

  void Draw(PixelBox const& band) const {
    std::unique_ptr<Player> player = IdlePlayers::Get().Take();
    if (isNew_) TouchAhead(At(0, band.top), size_t(band.Height()) * bitmap_.rowBytes);
    switch (bitmap_.format) {
      case PageBitmap::Rgba:
        DrawRgba(*player, band);
        break;
      case PageBitmap::Inks:
        DrawInks(*player, band);
        break;
      default:
        DrawDirectly(*player, band);
    }
    IdlePlayers::Get().GiveBack(std::move(player));
  }

 private:
  uint8_t* At(int x, int y) const {
    return bitmap_.pixels + size_t(y) * bitmap_.rowBytes + size_t(x) * bitmap_.Channels();
  }

  void DrawDirectly(Player& player, PixelBox const& band) const {
    PixelKind kind{PixelKind::Rgb, channels_};
    if (bitmap_.format == PageBitmap::Gray) kind.family = PixelKind::Gray;
    if (bitmap_.format == PageBitmap::Cmyk) kind.family = PixelKind::Inks;
    bool const isSwapped = bitmap_.format == PageBitmap::Bgr;
    for (int y = band.top; y < band.bottom; y++) {
      uint8_t* const row = At(band.left, y);
      if (isOnPaper_) {
        memset(row, kind.family == PixelKind::Inks ? 0 : 255, size_t(band.Width()) * channels_);
      } else if (isSwapped) {
        SwapRedAndBlue(row, band.Width());
      }
    }
    player.Play(list_, {kind, {0, 0, bitmap_.width, bitmap_.height}, bitmap_.pixels, bitmap_.rowBytes}, band);
    for (int y = band.top; isSwapped && y < band.bottom; y++) SwapRedAndBlue(At(band.left, y), band.Width());
  }

  // Over what the bitmap holds, whose colors are not multiplied by their alpha.
  void DrawRgba(Player& player, PixelBox const& band) const {
    size_t const width = band.Width(), rows = band.Height();
    std::vector<uint8_t> pixels(width * rows * 3), alpha(width * rows);
    player.Play(list_, {{PixelKind::Rgb, 3}, band, pixels.data(), width * 3, alpha.data(), width}, band);
    for (size_t row = 0; row < rows; row++) {
      uint8_t* out = At(band.left, band.top + static_cast<int>(row));
      uint8_t const* color = &pixels[row * width * 3];
      uint8_t const* cover = &alpha[row * width];
      for (size_t x = 0; x < width; x++, out += 4, color += 3, cover++) {
        if (isOnPaper_) memset(out, 255, 4);
        if (!*cover) continue;
        int const below = Times(out[3], 255 - *cover), all = *cover + below;
        for (int k = 0; k < 3; k++) {
          out[k] = static_cast<uint8_t>(std::min(255, (color[k] * 255 + out[k] * below + all / 2) / all));
        }
        out[3] = static_cast<uint8_t>(all);
      }
    }
  }

  // With all process inks, of which the bitmap may want only some.
  void DrawInks(Player& player, PixelBox const& band) const {
    size_t const width = band.Width(), rows = band.Height(), wanted = places_.size();
    std::vector<uint8_t> pixels(width * rows * channels_);
    for (size_t i = 0; i < width * rows && !isOnPaper_; i++) {
      uint8_t const* const from = At(band.left, band.top + static_cast<int>(i / width)) + i % width * wanted;
      for (size_t k = 0; k < wanted; k++) pixels[i * channels_ + places_[k]] = from[k];
    }
    player.Play(list_, {{PixelKind::Inks, channels_}, band, pixels.data(), width * channels_}, band);
    for (size_t i = 0; i < width * rows; i++) {
      uint8_t* const to = At(band.left, band.top + static_cast<int>(i / width)) + i % width * wanted;
      for (size_t k = 0; k < wanted; k++) to[k] = pixels[i * channels_ + places_[k]];
    }
  }

  PageBitmap const& bitmap_;
  DisplayList const& list_;
  bool const isOnPaper_;
  bool isNew_;               // its memory has not been touched yet
  std::vector<int> places_;  // of the bitmap's inks among the channels
  uint8_t channels_;
};

PixelBox BoxOf(PageDrawing const& drawing) {
  PixelBox const all{0, 0, drawing.bitmap.width, drawing.bitmap.height};
  if (!drawing.part) return all;
  Box const part = drawing.part->Transformed(drawing.matrix);
  if (part.IsEmpty()) return {};
  auto const cut = [](double value, int most) { return static_cast<int>(std::clamp<double>(value, 0, most)); };
  constexpr double kHair = 1.0 / 64;
  return {cut(std::floor(part.left + kHair), all.right), cut(std::floor(part.bottom + kHair), all.bottom),
          cut(std::ceil(part.right - kHair), all.right), cut(std::ceil(part.top - kHair), all.bottom)};
}

int64_t MostWork(PageBitmap const& bitmap) {
  constexpr int64_t kUsualPixels = 1 << 22;
  return WorkScope::kMostForPage / kUsualPixels * std::max(kUsualPixels, int64_t{bitmap.width} * bitmap.height);
}

// As many as keep a player's memory small, which has the whole band for each group within another one.
int RowsOfBand(DisplayList const& list, int width) {
  constexpr int kRows = 64, kFewestRows = 8, kPixels = 1 << 18, kUsualDepth = 8;
  if (list.depth <= kUsualDepth) return std::clamp(kPixels / width, kFewestRows, kRows);
  return std::clamp(kPixels / width * kUsualDepth / list.depth, 1, kRows);
}

}  // namespace

int PageBitmap::Channels() const {
  switch (format) {
    case Gray:
      return 1;
    case Rgb:
    case Bgr:
      return 3;
    case Rgba:
    case Cmyk:
      return 4;
    case Inks:
      break;
  }
  return static_cast<int>(inks.size());
}

void DrawPage(Document& document, QorObj page, PageDrawing const& wanted) {
  CheckContext(document, wanted.layers);
  PixelBox const box = BoxOf(wanted);
  if (box.IsEmpty()) return;
  PageDrawing drawing = wanted;
  Tolerance const tolerance(page, Damage::Accept);  // what is lost must not hide the rest
  std::optional<PrintingContext> printing;
  if (Has(drawing.flags, DrawFlags::ForPrinting)) {
    printing.emplace(document, drawing.layers);
    drawing.layers = printing->Get();
  }
  drawing.report = [&, handle = document.Handle()](RenderStage stage, double progress) {
    if (!wanted.report) return;
    wanted.report(stage, progress);
    if (!Document::Find(handle)) Fail(EngineError::Cancelled);  // callers may close it while they are told
  };
  drawing.report(RenderStage::Begin, 0);
  WorkLimit limit(MostWork(drawing.bitmap));
  CancelScope const scope(nullptr, &limit);
  DisplayList const list = Record(document, page, drawing, box);

  int const rows = RowsOfBand(list, box.Width());
  int const bands = (box.Height() + rows - 1) / rows;
  BandDrawer const drawer(drawing, list, box);
  ShareWork(
      bands,
      [&](int band) {
        int const top = box.top + band * rows;
        drawer.Draw({box.left, top, box.right, std::min(box.bottom, top + rows)});
      },
      [&](int done) {
        drawing.report(RenderStage::Content, 0.5 + 0.5 * done / bands);
        return true;
      });
  drawing.report(RenderStage::End, 1);
}
