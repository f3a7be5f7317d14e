#include "engine/flattening/flattening.h"

#include <algorithm>
#include <map>
#include <unordered_set>

#include "engine/api/extensions.h"
#include "engine/api/quillery.h"
#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "engine/color/profiles.h"
#include "engine/content/graphic_state.h"
#include "engine/content/spelling.h"
#include "engine/content/transparency.h"
#include "engine/document/pages.h"
#include "engine/editing/content_writer.h"
#include "engine/editing/live_content.h"
#include "engine/editing/operator_filter.h"
#include "engine/editing/plain_looks.h"
#include "engine/flattening/idle_paint.h"
#include "engine/flattening/plain_masks.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/syntax/lexer.h"

namespace {

Box BoxOf(Document& document, QorObj page) {
  constexpr Box kUsual{0, 0, 612, 792};
  Pages& pages = document.Part<Pages>();
  Box const media = ReadBox(pages.Attribute(page, Names::MediaBox)).value_or(kUsual);
  return media.IsEmpty() ? kUsual : media;
}

// What a glyph's procedure begins with: archives want to find the width there, too.
std::string WidthIn(QorObj procedure) {
  std::string const text = ReadWhole(procedure, 1 << 20).value_or(std::string());
  syntax::Lexer lexer(text);
  syntax::Token token = lexer.Next();
  while (token.kind == syntax::TokenKind::Number) token = lexer.Next();
  if (token.text != "d0" && token.text != "d1") return "0 0 d0";
  return text.substr(0, static_cast<size_t>(token.text.data() + token.text.size() - text.data()));
}

// Around what an annotation draws; a point more, since hairlines have an area, too.
Box DrawnBox(Appearance const& shown) {
  bool const isForm = !IsNull(shown.form);
  Box const box =
      ReadBox(isForm ? GetEntry(shown.form, Names::BBox) : GetEntry(shown.annotation, Names::Rect)).value_or(Box());
  return (isForm ? box.Transformed(ReadMatrix(GetEntry(shown.form, Names::Matrix)) * shown.place) : box).Grown(1);
}

class FlatteningFilter : public OperatorFilter {
 public:
  FlatteningFilter(Document& document, FlatteningSettings const& settings)
      : OperatorFilter(document),
        settings_(settings),
        mixingColors_(document, settings.profile, settings.keepsSpots),
        painter_(document, mixingColors_, settings.pictures),
        mixing_(Running()) {}

 private:
  using Info = OperatorInfo;

  // ---- What becomes a picture ---------------------------------------------------------------------------------------

  void PaintAreas(QorObj page) {
    pictures_.clear();
    opaque_.clear();
    isWhole_ = settings_.isWhole;
    Box const box = BoxOf(document_, page);
    auto const start = std::chrono::steady_clock::now();
    auto const isLate = [&] {
      return settings_.mostTime.count() > 0 && std::chrono::steady_clock::now() - start > settings_.mostTime;
    };
    if (!isWhole_) {
      try {
        CancelScope const scope(settings_.mostTime.count() > 0 ? std::function<bool()>(isLate) : nullptr);
        opaque_ = FindOpaquePaints(document_, page, box, mixingColors_);
        PageTransparency const found = FindTransparency(document_, page, box, opaque_);
        colors_ = found.colors;
        for (PaintPlace const& place : found.covering) opaque_[place].coversAll = true;
        std::vector<PaintPlace> waiting;
        for (TransparentArea const& area : found.areas) {
          waiting.insert(waiting.end(), area.things.begin(), area.things.end());
        }
        std::sort(waiting.begin(), waiting.end());
        for (TransparentArea const& area : found.areas) {
          AreaPictures const pictures = painter_.Paint(page, area, waiting);
          auto const isIn = [&](PaintPlace const& thing) {
            return std::binary_search(area.things.begin(), area.things.end(), thing);
          };
          waiting.erase(std::remove_if(waiting.begin(), waiting.end(), isIn), waiting.end());
          if (pictures.empty()) continue;
          AreaPictures& there = pictures_[area.end];
          there.insert(there.end(), pictures.begin(), pictures.end());
        }
      } catch (CoreError const& error) {
        if (error.Code() != EngineError::Cancelled || !isLate()) throw;
        isWhole_ = true;
      }
    }
    if (!isWhole_) return;
    opaque_.clear();
    pictures_.clear();
    colors_ = FindTransparency(document_, page, box, {}).colors;
    pictures_[{}] = painter_.PaintWhole(page, colors_, box);
  }

  // At a place where no path or text is under way.
  void Show(size_t place, AreaPictures const& pictures, GraphicState const& state) {
    Replace({place, place}, Showing(pictures, state));
  }
  std::string Showing(AreaPictures const& pictures, GraphicState const& state) {
    std::optional<Matrix> const back = state.matrix.Inverse();
    if (!back) return {};
    std::string text = "q ";
    if (state.effects->fillOverprint) text += NameOf(ResourceKind::ExtGState, Overprinting(false, false)) + " gs ";
    for (AreaPicture const& picture : pictures) {
      text +=
          "q " + SpellMatrix(picture.place * *back) + " cm " + NameOf(ResourceKind::XObject, picture.image) + " Do Q ";
    }
    return text + "Q";
  }

  // ---- Contents -----------------------------------------------------------------------------------------------------

  struct Content {
    bool isHidden = false;      // nothing in it may be seen
    bool isInner = false;       // a tile or glyph, which has no place on the page, or something in it
    std::string use = {};       // of a form that nobody else can have, since it has a picture
    bool isNeeded = false;      // for its text, or what the document's tags say of it, though a picture covers it
    bool hasClip = false;       // that waits for the end of its path
    bool isPathHidden = false;  // the same
  };

  void BeginContent(ContentKind kind, GraphicState const& state) override {
    if (HasEntry(ContentObject(), Names::Group)) DropEntry(Names::Group);
    kinds_.push_back(kind);
    if (kind == ContentKind::Form) return;  // BeginForm has done the rest
    Content content;
    content.isInner = kind != ContentKind::Page;
    if (kind == ContentKind::Page) {
      page_ = ContentObject();
      appearances_.reset();
      PaintAreas(page_);
      content.isHidden = isWhole_;
    }
    contents_.push_back(std::move(content));
    if (kind == ContentKind::Page && isWhole_) Show(0, pictures_.begin()->second, state);
  }

  void EndContent() override {
    ContentKind const kind = kinds_.back();
    kinds_.pop_back();
    if (kind == ContentKind::Form) return;  // which EndForm still needs
    if (kind == ContentKind::Page) {
      if (auto const last = pictures_.find(kEndOfPage); last != pictures_.end()) {
        PutOnTop(Showing(last->second, Interpreter::InitialState()));
      }
      pictures_.clear();
      opaque_.clear();
    }
    contents_.pop_back();
  }

  std::string UseOf(GraphicState const& state) override {
    return {IsOpaque(state, true, false) ? 'f' : ' ', IsOpaque(state, false, true) ? 's' : ' '};
  }
  std::string UseOfForm(PlacedForm const& form) override {
    Content const& content = contents_.back();
    return UseOf(form.state) + (content.isHidden ? 'h' : ' ') + content.use;
  }

  bool BeginForm(PlacedForm const& form) override {
    if (form.isPostScript) return false;
    Content content;
    if (!contents_.empty()) {
      content.isHidden = contents_.back().isHidden;
      content.isInner = contents_.back().isInner;
    }
    content.isHidden = content.isHidden || (mixing_.Mixes(form) && !PaintOf(form.range));
    place_.Enter(form.range);
    mixing_.Enter(form);
    AreaPictures pictures;
    if (contents_.empty() && ::HasTransparency(document_, form.stream)) {  // an appearance
      pictures = PaintAppearance(form);
      content.isHidden = true;
    }
    if (!pictures.empty() || (!content.isInner && HasPictureWithin(place_.Around()))) {
      content.use = std::to_string(++uses_);
    } else if (!content.isInner) {
      content.use = PaintsWithin(place_.Around());
    }
    contents_.push_back(std::move(content));
    if (!OperatorFilter::BeginForm(form)) {
      place_.Leave();
      mixing_.Leave();
      contents_.pop_back();
      if (!contents_.empty() && needed_.count(LastForm().value)) contents_.back().isNeeded = true;
      return false;
    }
    GraphicState state = form.state;
    state.matrix = form.matrix * form.state.matrix;
    if (!pictures.empty()) Show(0, pictures, state);
    return true;
  }

  void EndForm(PlacedForm const& form) override {
    OperatorFilter::EndForm(form);
    Content content = std::move(contents_.back());
    content.isNeeded |= HasEntry(form.stream, Names::StructParents);
    contents_.pop_back();
    place_.Leave();
    mixing_.Leave();
    if (content.isNeeded) needed_.insert(LastForm().value);
    if (contents_.empty()) return;
    contents_.back().isNeeded |= content.isNeeded;
    if (content.isHidden && !content.isNeeded) Drop(form.range);
  }

  bool HasPictureWithin(PaintPlace const& form) const {
    auto const next = pictures_.lower_bound(form);
    return next != pictures_.end() && next->first.size() > form.size() &&
           std::equal(form.begin(), form.end(), next->first.begin());
  }

  // The same text for the same colors, so that pages go on sharing a form.
  std::string PaintsWithin(PaintPlace const& form) const {
    std::string text;
    for (auto next = opaque_.upper_bound(form); next != opaque_.end(); ++next) {
      auto const& [place, paint] = *next;
      if (place.size() <= form.size() || !std::equal(form.begin(), form.end(), place.begin())) break;
      for (size_t i = form.size(); i < place.size(); i++) text += std::to_string(place[i]) + '/';
      auto const name = [](ResourceKind, QorObj object) { return std::to_string(object.value); };
      if (paint.fill) text += SpellColor(*paint.fill, false, name);
      if (paint.stroke) text += SpellColor(*paint.stroke, true, name);
      if (paint.coversAll) text += '!';
    }
    return text;
  }

  // ---- What is painted ----------------------------------------------------------------------------------------------

  OpaquePaint const* PaintOf(Range thing) const {
    if (contents_.empty() || contents_.back().isInner) return nullptr;
    auto const found = opaque_.find(place_.Of(thing));
    return found == opaque_.end() ? nullptr : &found->second;
  }

  template <class Thing>
  bool IsHidden(Thing const& thing) {
    if (contents_.back().isHidden) return true;
    OpaquePaint const* const paint = PaintOf(thing.range);
    if (!paint) return mixing_.Mixes(thing);
    auto const change = [&](std::optional<Color> const& to, Color const& from, bool isStroke) {
      if (!to || *to == from) return;
      auto const name = [this](ResourceKind kind, QorObj object) { return NameOf(kind, object); };
      Replace({thing.range.begin, thing.range.begin}, SpellColor(*to, isStroke, name));
      Replace({thing.range.end, thing.range.end}, SpellColor(from, isStroke, name));
    };
    change(paint->fill, thing.state.fill, false);
    change(paint->stroke, thing.state.stroke, true);
    if (paint->coversAll && settings_.keepsOverprint) {
      auto const set = [&](size_t place, bool fills, bool strokes) {
        Replace({place, place}, NameOf(ResourceKind::ExtGState, Overprinting(fills, strokes)) + " gs");
      };
      set(thing.range.begin, false, false);
      set(thing.range.end, thing.state.effects->fillOverprint, thing.state.effects->strokeOverprint);
    }
    return false;
  }

  void TakePath(PaintedPath const& path) override {
    if (!IsHidden(path)) return;
    if (contents_.back().hasClip) {
      contents_.back().isPathHidden = true;
    } else {
      Drop(path.range);
    }
  }
  void TakeImage(ShownImage const& image) override {
    if (IsHidden(image)) Drop(image.range);
  }
  void TakeShading(PaintedShading const& shading) override {
    if (IsHidden(shading)) Drop(shading.range);
  }

  void TakeText(ShownText const& text) override {
    contents_.back().isNeeded = true;
    if (text.textObject == tiledText_) textPlace_ = text.textMatrix;
    auto const isTiled = [](std::optional<Color> const& color) { return color && color->Pattern(); };
    if (OpaquePaint const* const paint = PaintOf(text.range)) {
      if (isTiled(paint->fill) || isTiled(paint->stroke)) tiledText_ = text.textObject;
    }
    if (!IsHidden(text)) return;
    auto const spell = [](TextRenderMode mode) { return std::to_string(static_cast<int>(mode)) + " Tr"; };
    TextState const& state = text.state.text;
    if (state.font->Type() == FontKind::Type3) {  // whose letters are seen in every mode
      auto const choose = [&](QorObj font) {
        return NameOf(ResourceKind::Font, font) + ' ' + FormatReal(state.size) + " Tf";
      };
      QorObj const font = state.font->Dictionary();
      Replace({text.range.begin, text.range.begin}, choose(WithoutGlyphs(font)));
      Replace({text.range.end, text.range.end}, choose(RewriteResource(ResourceKind::Font, font, text.state)));
      return;
    }
    bool const clips = state.mode >= TextRenderMode::FillClip;
    TextRenderMode const hidden = clips ? TextRenderMode::Clip : TextRenderMode::Invisible;
    if (state.mode == hidden) return;
    Replace({text.range.begin, text.range.begin}, spell(hidden));
    Replace({text.range.end, text.range.end}, spell(state.mode));
  }

  void TakeOperator(Operator const& op) override {
    OperatorFilter::TakeOperator(op);
    if (textPlace_ && op.info.Does(Info::kShowsText)) {
      double const line = op.info.Does(Info::kMovesText) ? op.state.text.leading : 0;  // which the operator goes down
      Matrix const place = Matrix::Move(0, line) * *textPlace_;
      Replace({op.range.begin, op.range.begin}, SpellMatrix(place) + " Tm");
      textPlace_.reset();
    }
    Content& content = contents_.back();
    if (op.info.Does(Info::kClips)) content.hasClip = true;
    if (op.info.Does(Info::kEndsPath)) {
      if (content.isPathHidden) Replace(op.range, "n");
      content.hasClip = content.isPathHidden = false;
    }
    if (content.isInner) return;
    if (pictures_.empty()) return;
    auto const found = pictures_.find(place_.Behind(op.range));
    if (found != pictures_.end()) Show(op.range.end, found->second, op.state);
  }

  // ---- Resources ----------------------------------------------------------------------------------------------------

  QorObj RewriteResource(ResourceKind kind, QorObj object, GraphicState const& state) override {
    if (kind == ResourceKind::ExtGState) object = Opaque(object);
    return OperatorFilter::RewriteResource(kind, object, state);
  }

  QorObj Opaque(QorObj dictionary) {
    static Atom const kMixing[] = {Names::ca, Names::CA, Names::BM, Names::SMask, Names::AIS};
    static Atom const kOverprint[] = {Names::OP, Names::op, Names::OPM};
    QorObj& opaque = changed_[dictionary.value];
    if (opaque) return opaque;
    opaque = dictionary;
    auto const remove = [&](Atom key) {
      if (!HasEntry(dictionary, key)) return;
      if (opaque == dictionary) opaque = Copy(dictionary, document_.Store().Handle(), Indirect::Yes);
      RemoveEntry(opaque, key);
    };
    for (Atom const key : kMixing) remove(key);
    for (Atom const key : kOverprint) {
      if (!settings_.keepsOverprint) remove(key);
    }
    return opaque;
  }

  QorObj Overprinting(bool fills, bool strokes) {
    QorObj& state = overprinting_[fills + 2 * strokes];
    if (state) return state;
    state = NewDictionary(document_.Store().Handle(), Indirect::Yes);
    PutEntry(state, Names::OP, NewBoolean({}, strokes));
    PutEntry(state, Names::op, NewBoolean({}, fills));
    return state;
  }

  QorObj WithoutGlyphs(QorObj font) {
    QorObj& blank = changed_[font.value];
    if (blank) return blank;
    QorDoc const store = document_.Store().Handle();
    blank = Copy(font, store, Indirect::Yes);
    QorObj const glyphs = NewDictionary({});
    EnumerateEntries(GetEntry(font, Names::CharProcs), [&](QorObj key, QorObj procedure) {
      PutEntry(glyphs, GetName(key), NewFlateStream(store, WidthIn(procedure), NewDictionary({})));
      return true;
    });
    PutEntry(blank, Names::CharProcs, glyphs);
    RemoveEntry(blank, Names::Resources);
    return blank;
  }

  bool DropsUnused() const override { return true; }

  // ---- Annotations --------------------------------------------------------------------------------------------------

  void TakeAnnotation(QorObj annotation) override {
    annotation_ = annotation;
    OperatorFilter::TakeAnnotation(annotation);
    if (HasTransparentPlainLook(annotation)) TakePlainLook(annotation);
    annotation_ = {};
  }

  // Viewers would draw it themselves, and mix its colors with the page's.
  void TakePlainLook(QorObj annotation) {
    QorObj const form = MakePlainLook(document_, annotation);
    std::vector<Appearance> const& all = Appearances();
    auto const shown =
        std::find_if(all.begin(), all.end(), [&](Appearance const& one) { return one.annotation == annotation; });
    Matrix const place = shown == all.end() ? Matrix{} : shown->place;
    QorObj const looks = NewDictionary({});
    PutEntry(looks, Names::N, RewriteForm(form, {}, Interpreter::InitialState(place)));
    PutLater(annotation, Names::AP, looks);
    PutLater(annotation, Names::Rect, GetEntry(form, Names::BBox));
  }

  std::vector<Appearance> const& Appearances() {
    if (appearances_) return *appearances_;
    appearances_ = AppearancesOf(document_, page_, ShownOn::Screen, {});
    drawnBoxes_.clear();
    for (Appearance const& one : *appearances_) drawnBoxes_.push_back(DrawnBox(one));
    return *appearances_;
  }

  AreaPictures PaintAppearance(PlacedForm const& form) {
    Appearance const own{annotation_, form.stream, form.state.matrix};
    Box const box = DrawnBox(own);
    std::vector<Appearance> appearances;
    std::vector<Appearance> const& all = Appearances();
    for (size_t i = 0; i < all.size() && all[i].annotation != annotation_; i++) {
      if (!box.Intersection(drawnBoxes_[i]).IsEmpty()) appearances.push_back(all[i]);
    }
    appearances.push_back(own);
    return painter_.Paint(page_, BoxOf(document_, page_), colors_, appearances);
  }

  FlatteningSettings const& settings_;
  PageColors mixingColors_;
  AreaPainter painter_;
  MixingThings mixing_;
  OpaquePaints opaque_;                          // of the page
  std::map<PaintPlace, AreaPictures> pictures_;  // the same, by where they go
  std::vector<ContentKind> kinds_;
  std::vector<Content> contents_;
  int uses_ = 0;
  PaintPlaces place_;
  std::unordered_set<uint64_t> needed_;  // forms, as they have become
  // Some readers lose the place in a text object when a tile that shows text paints its letters: all that follow there
  // say their own.
  std::optional<size_t> tiledText_;
  std::optional<Matrix> textPlace_;  // of the text that is being shown
  std::unordered_map<uint64_t, QorObj> changed_;
  QorObj overprinting_[4], annotation_, page_;
  SeenColors colors_ = SeenColors::None;                // of the page
  std::optional<std::vector<Appearance>> appearances_;  // the same
  std::vector<Box> drawnBoxes_;                         // around each
  bool isWhole_ = false;
};

// ---- Settings of callers --------------------------------------------------------------------------------------------

Profile ProfileCalled(std::u16string const& description) {
  std::string const wanted = Utf16ToUtf8(description, BadText::Keep);
  constexpr int kLast = static_cast<int>(ColorProfile::zqv9);
  for (int code = 1; code <= kLast; code++) {
    Profile const profile = BuiltInProfile(ProfileCode(static_cast<ColorProfile>(code)));
    bool const canMix =
        profile->ColorSpace() == FourCharacters("RGB ") || profile->ColorSpace() == FourCharacters("CMYK");
    if (canMix && profile->Description() == wanted) return profile;
  }
  Fail(EngineError::BadArgument, "There is no RGB or CMYK profile called \"" + wanted + "\"");
}

PicturePacking PackingOf(ColorCompressionScheme scheme, ImageQuality quality) {
  constexpr int kQualities[] = {10, 30, 60, 85, 95, 100};
  constexpr ImageFilter kKinds[] = {ImageFilter::Dct, ImageFilter::None, ImageFilter::Jpx};
  auto const in = [](auto const& table, auto index) {
    if (static_cast<size_t>(index) >= std::size(table)) Fail(EngineError::BadArgument);
    return table[static_cast<size_t>(index)];
  };
  PicturePacking const packing{in(kKinds, scheme), in(kQualities, quality)};
  bool const isLossless = quality == ImageQuality::JPEG2000Lossless && packing.kind == ImageFilter::Dct;
  return isLossless ? PicturePacking{ImageFilter::None} : packing;  // JPEG always loses something
}

ImageEncoding EncodingOf(MonoCompressionScheme scheme) {
  if (scheme == MonoCompressionScheme::MonoZIPCompression) return {Names::FlateDecode};
  if (scheme == MonoCompressionScheme::MonoRunLengthCompression) return {MakeAtom("RunLengthDecode")};
  ImageEncoding encoding{Names::CCITTFaxDecode, NewDictionary({})};
  bool const isGroup4 = scheme == MonoCompressionScheme::MonoCCITTGroup4Compression;
  PutEntry(encoding.parameters, Names::K, NewInteger({}, isGroup4 ? -1 : 0));
  return encoding;
}

FlatteningSettings SettingsOf(CoreFlattenPagesRecord const* given) {
  CoreFlattenRecord const usual;
  if (!given || given->size != sizeof *given) Fail(EngineError::BadArgument);
  CoreFlattenRecord const& record = given->flatten ? *given->flatten : usual;
  if (record.size != sizeof record || !(record.internalDpi > 0) || !(record.externalDpi > 0)) {
    Fail(EngineError::BadArgument);
  }
  FlatteningSettings settings;
  settings.pictures.fineDpi = std::max(record.internalDpi, record.externalDpi);
  settings.pictures.coarseDpi = std::min(record.internalDpi, record.externalDpi);
  settings.pictures.isCut = record.clipComplexRegions;
  if (given->profileDescription) settings.profile = ProfileCalled(TextOf(given->profileDescription));
  settings.pictures.color = PackingOf(given->colorCompression, given->colorQuality);
  settings.pictures.gray = PackingOf(given->grayCompression, given->grayQuality);
  settings.pictures.mono = EncodingOf(given->monoCompression);
  settings.isWhole = !(given->quality > 0);
  settings.mostTime = std::chrono::seconds(record.maxPageFlatteningTime);
  settings.keepsOverprint = record.preserveOverprint;
  return settings;
}

}  // namespace

int FlattenTransparency(Document& document, std::vector<QorObj> const& pages, FlatteningSettings const& settings) {
  Tolerance const tolerance(document.Store(), Damage::Accept);  // what is lost must not hide the rest
  for (QorObj const page : pages) document.Part<LiveContent>().WritePage(page);
  document.Settle(Purpose::Reading);
  std::vector<QorObj> changed;
  int transparent = 0;
  for (QorObj const page : pages) {
    bool const isTransparent = ShowsTransparency(document, page);
    transparent += isTransparent;
    if (isTransparent || settings.dropsGroups) changed.push_back(page);
  }
  if (changed.empty()) return 0;
  DropIdlePaint(document, changed);
  MakeMasksPlain(document, changed);
  FlatteningFilter filter(document, settings);
  filter.Rewrite(changed);
  filter.Apply();
  return transparent;
}

void FillFlatteningSlots() {
  Fill(VEZudozizur::Start, [] {
    SetTableReady(Table::VEZudozizur, true);
    return Bool16{1};
  });
  Fill(VEZudozizur::FlattenPages,
       [](CoreDoc doc, int32_t first, int32_t last, int32_t* result, CoreFlattenPagesRecord const* options) {
         Document& document = Document::Of(doc);
         if (first == PagePosition::Last) first = IndexOfNumber(document.Part<Pages>(), first);
         last = EndOfRange(document.Part<Pages>(), last);
         std::vector<QorObj> pages;
         for (int32_t page = first; page <= last; page++) pages.push_back(document.Part<Pages>().At(page));
         int const changed = pages.empty() ? 0 : FlattenTransparency(document, pages, SettingsOf(options));
         if (result) *result = changed;
       });
  Fill(VEZudozizur::End, [] { SetTableReady(Table::VEZudozizur, false); });
}
