/*
 * Finds the inks a page needs by walking its content and then the forms of its annotations. What
 * is painted is narrowed to the colors it uses, these to their color spaces, and these to ink
 * names: process inks only set a flag, while others join a list in the order they are met. Once
 * the walk is over, the list gets its screen angles and the process inks go before it.
 */
#include "engine/render/inks.h"

#include <algorithm>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/color/profiles.h"
#include "engine/content/painted_walk.h"
#include "engine/content/shown_image.h"
#include "engine/editing/appearances.h"
#include "engine/images/image.h"
#include "engine/objects/object.h"
#include "engine/render/page_drawing.h"
#include "engine/render/recorder.h"

namespace {

// One lister serves the page and all its forms, so an ink that several of them use is listed once.
class InkLister : public PaintedWalk {
 public:
  using PaintedWalk::PaintedWalk;

  std::vector<Ink> inks;  // but those of CMYK
  // "All" never enters the list; what it stands for can be told only after everything was walked.
  bool hasProcess = false, hasAll = false;

  // Glyphs and forms may paint in the colors that they find.
  std::string UseOf(GraphicState const& state) const override {
    // Names spaces and patterns but not amounts: a tint of 20% and one of 80% in the same space
    // give the same string, as they need the same inks.
    std::string use;
    for (Color const* const color : {&state.fill, &state.stroke}) {
      Ref<ColorSpace> const& base = color->Space()->Base();
      use += std::to_string((base ? base : color->Space())->Object().value) + ' ';
      if (color->Pattern()) use += std::to_string(color->Pattern()->Object().value) + ' ';
    }
    return use;
  }

  // The colors of masks are no colors but opacity.
  bool BeginInner(InnerContent const& inner) override {
    return inner.kind != InnerContent::Mask && PaintedWalk::BeginInner(inner);
  }

  void TakePath(PaintedPath const& path) override { Take(path.state, Fills(path.paint), Strokes(path.paint)); }
  void TakeText(ShownText const& text) override {
    if (text.state.text.font->Type() == FontKind::Type3) return;  // its glyphs tell
    Take(text.state, Fills(text.state.text.mode), Strokes(text.state.text.mode));
  }
  void TakeImage(ShownImage const& shown) override {
    if (seen_.count(shown.stream.value)) return;
    Attempt([&] {
      Image const image = ImageOf(shown);
      // A stencil has no colors of its own and takes the fill color, which may differ the next
      // time. So it is not remembered as seen.
      if (image.isStencil) return Take(shown.state, true, false);
      Take(*image.space);
      if (!shown.inlineImage) seen_.insert(shown.stream.value);
    });
  }
  void TakeShading(PaintedShading const& shading) override { TakeShading(shading.shading); }

 private:
  void Take(GraphicState const& state, bool isFilled, bool isStroked) {
    if (isFilled) Take(state.fill);
    if (isStroked) Take(state.stroke);
  }

  void Take(Color const& color) {
    Ref<Pattern> const& pattern = color.Pattern();
    if (!pattern) {
      // A pattern space with no pattern set paints nothing that could be counted.
      if (!color.Space()->IsPattern()) Take(*color.Space());
      return;
    }
    if (pattern->IsShading()) TakeShading(GetEntry(pattern->Object(), Names::Shading));
  }

  void TakeShading(QorObj shading) {
    Attempt([&] { Take(*ColorSpace::From(GetEntry(shading, Names::ColorSpace))); });
  }

  void Take(ColorSpace const& space) {
    // Neighbors often share a space, which needs no second look. The reference keeps it alive, so
    // no other space can turn up at the same address.
    if (&space == last_.Get()) return;
    last_ = const_cast<ColorSpace*>(&space);
    ColorSpace const& colors = space.IsIndexed() ? *space.Base() : space;
    // Every other family, gray and RGB too, counts as process color.
    if (colors.Family() != Names::Separation && colors.Family() != Names::DeviceN) {
      hasProcess = true;
      return;
    }
    for (Atom const name : colors.Inks()) {
      hasAll = hasAll || name == Names::All;
      if (name == Names::None || name == Names::All) continue;
      bool const isProcess =
          name == Names::Cyan || name == Names::Magenta || name == Names::Yellow || name == Names::Black;
      hasProcess = hasProcess || isProcess;
      if (isProcess) continue;
      auto const known = std::find_if(inks.begin(), inks.end(), [&](Ink const& ink) { return ink.name == name; });
      // A DeviceN space with Cyan and Gold sets the flag and lists Gold as that space shows it. A
      // later Separation space for Gold replaces the description but keeps its place in the list;
      // after that, it stays.
      bool const isAlone = colors.Family() == Names::Separation;  // which knows best what the ink looks like
      if (known == inks.end()) {
        inks.push_back(Describe(colors, name));
      } else if (isAlone && !alone_.count(name)) {
        *known = Describe(colors, name);
      }
      if (isAlone) alone_.insert(name);
    }
  }

  static Ink Describe(ColorSpace const& space, Atom name) {
    Ink ink;
    ink.name = name;
    Attempt([&] {
      Ref<ColorSpace> const alone = const_cast<ColorSpace&>(space).SpaceOfInk(name);
      ink.space = alone;
      // Without a space of its own it is what the space makes of it without the other inks.
      std::vector<Atom> const all = space.Inks();
      // One component is full and the others are zero: for Gold among Cyan and Gold, 0 and 1. A
      // space of the ink's own has a single component, so there it becomes just 1.
      std::vector<double> full(space.Components());
      for (size_t i = 0; i < full.size() && i < all.size(); i++) full[i] = all[i] == name;
      ColorSpace const& from = alone ? *alone : space;
      if (alone) full.assign(1, 1);
      double rgb[3], cmyk[4];
      from.To({WorkingProfile(WorkingSpace::Rgb)})->Convert(full.data(), rgb, 1);
      from.To({WorkingProfile(WorkingSpace::Cmyk)})->Convert(full.data(), cmyk, 1);
      // Rounds to the nearest: 0.5 becomes 128.
      for (int k = 0; k < 3; k++) ink.rgb[k] = static_cast<uint8_t>(rgb[k] * 255 + 0.5);
      std::copy_n(cmyk, 4, ink.cmyk.begin());
    });
    return ink;
  }

  std::unordered_set<uint64_t> seen_;  // images
  std::unordered_set<Atom> alone_;     // inks with a Separation space
  Ref<ColorSpace> last_;
};

std::vector<Ink> ProcessInks() {
  Atom const names[] = {Names::Cyan, Names::Magenta, Names::Yellow, Names::Black};
  constexpr double kAngles[] = {15, 75, 0, 45};
  std::vector<Ink> inks;
  Conversion const toRgb = ColorSpace::Device(4)->To({WorkingProfile(WorkingSpace::Rgb)});
  for (int i = 0; i < 4; i++) {
    Ink ink{names[i], true};
    ink.angle = kAngles[i];
    ink.cmyk[i] = 1;
    // Bytes here, so 255 is the full ink, where Describe uses 1.
    uint8_t color[4] = {};
    color[i] = 255;
    toRgb->Convert(color, ink.rgb.data(), 1);
    inks.push_back(ink);
  }
  return inks;
}

}  // namespace

std::vector<Ink> InksOf(Document& document, QorObj page) {
  InkLister lister(document);
  lister.RunPage(page);
  for (Appearance const& shown : AppearancesOf(document, page, ShownOn::Any, {})) {
    Attempt([&] {
      if (!IsNull(shown.form)) lister.RunForm(shown.form);
    });
  }
  constexpr double kAngles[] = {30, 60, 22.5, 52.5, 82.5, 7.5, 37.5, 67.5};  // between those of process inks
  // Angles go by place in the list, and the ninth ink gets 30 again.
  for (size_t i = 0; i < lister.inks.size(); i++) lister.inks[i].angle = kAngles[i % std::size(kAngles)];
  std::vector<Ink> inks;
  // A page with only "All" gets the four process inks, one with "All" and Gold just Gold, and one
  // that paints nothing an empty list.
  bool const hasOnlyAll = lister.inks.empty() && lister.hasAll;  // whatever the inks are
  if (lister.hasProcess || hasOnlyAll) inks = ProcessInks();
  inks.insert(inks.end(), lister.inks.begin(), lister.inks.end());
  return inks;
}
