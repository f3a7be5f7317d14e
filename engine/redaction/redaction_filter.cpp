#include "engine/redaction/redaction_filter.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/content/resources.h"
#include "engine/content/shown_image.h"
#include "engine/content/spelling.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/document/visible_box.h"
#include "engine/editing/content_writer.h"
#include "engine/editing/element.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/object.h"
#include "engine/redaction/blanked_image.h"
#include "engine/redaction/content_remarks.h"
#include "engine/redaction/document_parts.h"
#include "engine/redaction/path_cutting.h"
#include "engine/redaction/printed_words.h"
#include "engine/redaction/redacted_annotations.h"
#include "engine/redaction/redaction_overlay.h"
#include "engine/redaction/tag_descriptions.h"
#include "engine/redaction/tag_names.h"
#include "engine/redaction/unseen_values.h"
#include "engine/writing/spelling.h"

namespace {

constexpr char kClipAll[] = "0 0 0 0 re W n\n";  // nothing is seen from there on

std::string Spell(Path const& path, Matrix const& matrix, char const* end) {
  return SpellPath(path, matrix) + end + '\n';
}

// A path that says nothing in the area; empty for others. `painted` is what it paints, on the page.
std::string SpellAround(RedactedArea const& area, Path const& path, Matrix const& matrix, Box const& painted,
                        bool isEvenOdd, char const* end) {
  std::string text;
  for (Path const& clip : ClipsAround(path, matrix, isEvenOdd, painted, area)) text += Spell(clip, matrix, "W* n");
  return text.empty() ? text : "q\n" + text + Spell(path, matrix, end) + "Q\n";
}

// What is left of a fill. Readers draw a thin rectangle, such as the line beneath a word, darker where nothing else is
// painted with it. So each piece gets its own operator if the area went right across, and none meets another.
std::string SpellRest(Path const& old, Path const& rest, bool isEvenOdd, Matrix const& matrix,
                      RedactedArea const& area) {
  char const* const end = isEvenOdd ? "f*" : "f";
  auto const begins = [](PathOperator kind) { return kind == PathOperator::MoveTo || kind == PathOperator::Rect; };
  bool const isOne = std::count_if(old.operators.begin(), old.operators.end(), begins) == 1;
  if (!isOne) return Spell(rest, matrix, end);
  std::vector<Path> pieces;
  double const* numbers = rest.numbers.data();
  for (PathOperator const kind : rest.operators) {
    if (begins(kind)) pieces.emplace_back();
    pieces.back().operators.push_back(kind);
    pieces.back().numbers.insert(pieces.back().numbers.end(), numbers, numbers + NumbersOf(kind));
    numbers += NumbersOf(kind);
  }
  constexpr double kSame = 1e-3;
  Box const whole = Bounds(old, {});
  auto const isAcross = [&](double Box::*low, double Box::*high) {
    return std::all_of(pieces.begin(), pieces.end(), [&](Path const& piece) {
      Box const box = Bounds(piece, {});
      return box.*low - whole.*low < kSame && whole.*high - box.*high < kSame;
    });
  };
  std::string text;
  // A piece as wide and high as all has lost a corner, or something in its middle.
  if (isAcross(&Box::left, &Box::right) == isAcross(&Box::bottom, &Box::top)) {
    text = SpellAround(area, old, matrix, Bounds(old, matrix), isEvenOdd, end);
    return text.empty() ? Spell(rest, matrix, end) : text;
  }
  for (Path const& piece : pieces) text += Spell(piece, matrix, end);
  return text;
}

// Pictures on a page that hide all below them, and letters that may lie there, by the parts of an area.
struct Scans : Sink {
  explicit Scans(RedactedArea const& area) : area(area) {}

  unsigned Wishes() const override { return kText | kImages | kClips; }
  bool BeginForm(PlacedForm const&) override { return false; }
  void TakeText(ShownText const& text) override {
    if (text.state.text.mode == TextRenderMode::Invisible) return;
    Font const& font = *text.state.text.font;
    bool const isClear = text.state.text.mode == TextRenderMode::Fill && text.state.effects->fillOpacity == 0;
    text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
      Point const middle = glyph({font.WidthOf(code) / 2, font.GetMeasures().ascent / 3});
      for (ConvexPart const* const part : area.PartsIn({middle.x, middle.y, middle.x, middle.y})) {
        letters.push_back({text.range.begin, isClear, {glyph.e, glyph.f}, size_t(part - area.Parts().data())});
      }
    });
  }
  void TakeImage(ShownImage const& image) override {
    if (!image.stream || GetBoolean(GetEntry(image.stream, Names::ImageMask))) return;
    for (Atom const key : {Names::SMask, Names::Mask, MakeAtom("SMaskInData")}) {
      if (HasEntry(image.stream, key)) return;
    }
    Effects const& effects = *image.state.effects;
    if (effects.fillOpacity < 1 || effects.blendMode != BlendMode::Normal || effects.softMask) return;
    if (!image.state.matrix.Inverse()) return;
    Polygon seen = PolygonAround({0, 0, 1, 1}, image.state.matrix);
    for (ClipPart const* clip = image.state.clip.get(); clip; clip = clip->before.get()) {
      if (!clip->glyphs.empty()) return;  // it fills letters
    }
    if (image.state.clip) seen = ConvexPart(PolygonAround(image.state.clip->box)).Inside(seen);
    if (seen.size() > 2) found.emplace_back(image.range.begin, seen);
  }

  struct Letter {
    size_t begin;
    bool isClear;
    Point place;
    size_t part;
  };
  RedactedArea const& area;
  std::vector<Letter> letters;
  std::vector<std::pair<size_t, Polygon>> found;
};

}  // namespace

// ---- Pages ----------------------------------------------------------------------------------------------------------

void RedactionFilter::Redact(std::vector<MarkedPage> const& pages, UnseenParts const& unseen) {
  pages_ = &pages;
  unseen_ = &unseen;
  std::vector<QorObj> objects;
  for (MarkedPage const& page : pages) objects.push_back(page.page);
  WorkLimit limit(WorkScope::kMostForPage * int64_t(pages.size()));
  CancelScope const scope(nullptr, &limit);
  Rewrite(objects);
}

void RedactionFilter::BeginContent(ContentKind kind, GraphicState const&) {
  if (kind != ContentKind::Page) return contents_.push_back({contents_.back().owner});
  MarkedPage const& page = (*pages_)[pageNumber_++];
  lines_ = offPage_ = cutOff_ = wordsAround_ = outlines_ = drawnWords_ = page.area;
  heights_.clear();
  prints_.clear();
  printed_ = RedactedArea(std::vector<Polygon>(), page.area.Inch72());
  narrowed_.clear();
  seenLetters_.reset();
  covers_.clear();
  lastClip_ = nullptr;
  if (!page.area.Parts().empty()) {
    PageWords const words = AllWordsOf(document_, page.page);
    lines_ = LinesIn(words, page.area);
    offPage_ = TextsOffPage(words, VisibleBox(document_, page.page), page.area);
    cutOff_ = CutOffTexts(words, page.area);
    wordsAround_ = WordsAround(words, page.area, *lines_);
    outlines_ = OutlinesOfLetters(words, page.area);
    drawnWords_ = PlacesOfDrawnWords(words, page.area);
    narrowed_ = words.page.narrowed;
    Scans scans(page.area);
    Interpreter(document_, scans).RunPage(page.page);
    for (auto const& [begin, place] : scans.found) covers_.push_back({begin, ConvexPart(place)});
    std::vector<TextInPart> texts = TextsInParts(words, page.area);
    for (Scans::Letter const& letter : scans.letters) {
      bool& isRecognised = texts[letter.part].isRecognised;
      isRecognised = isRecognised || letter.isClear || IsCovered(letter.begin, letter.place);
    }
    FindPrintedWords(words, texts);
    lostText_.Add(TextIn(words, page.area));
  }
  SetArea(page.area);
  contents_ = {{page.page}};
}

void RedactionFilter::FindPrintedWords(PageWords const& words, std::vector<TextInPart> const& texts) {
  prints_ = PrintedWords(document_, Marked().page, words, Marked().area, texts);
  std::vector<Polygon> printed;
  for (size_t i = 0; i < texts.size(); i++) {
    heights_.push_back(texts[i].isRecognised ? 0 : texts[i].height);
    if (!prints_[i].empty()) printed.push_back(prints_[i]);
    printed.insert(printed.end(), texts[i].between.begin(), texts[i].between.end());
  }
  printed_ = RedactedArea(printed, Marked().area.Inch72());
}

void RedactionFilter::SetArea(RedactedArea const& area) {
  area_ = &area;
  areaNumber_ = ++areas_;
  inArea_.emplace(PatternsIn(area));
  patterns_ = &*inArea_;
}

bool RedactionFilter::EnterPart(QorObj stream, GraphicState const& state) {
  if (contents_.size() != 1) return false;
  std::vector<Polygon> parts = unseen_->Beyond(*area_, stream, state.matrix);
  if (parts.empty()) return false;
  for (ConvexPart const& part : area_->Parts()) parts.push_back(part.Corners());
  ofPart_.emplace(parts, area_->Inch72());
  seen_ = SeenThrough(state.clip);
  SetArea(*ofPart_);
  return true;
}

Box RedactionFilter::SeenThrough(Clip const& clip) const {
  Box const seen = seenOfTile_ ? *seenOfTile_ : SeenBox(document_, Marked().page);
  return clip ? seen.Intersection(clip->box) : seen;
}

// With what lies beside the window through which a thing is seen, where the area has most of that.
RedactedArea const& RedactionFilter::AreaBehind(Clip const& clip) {
  constexpr double kEdge = 1, kFar = 5000;  // points: what lies at the edge is seen in part
  RedactedArea const& ofPage = Marked().area;
  if (!clip || area_ != &ofPage) return *area_;
  if (clip != lastClip_) {
    lastClip_ = clip;
    behindClip_.reset();
    Box const page = SeenBox(document_, Marked().page), window = SeenThrough(clip);
    if (window.IsEmpty()) return ofPage;
    Polygon const seen = PolygonAround(window), around = PolygonAround(window.Grown(kFar));
    if (ConvexPart(seen).ShareOf(PolygonAround(page)) > 0.9) return ofPage;  // it crops nothing
    double lost = 0, most = 0;
    std::vector<Polygon> parts;  // others lie in what is around the window
    for (ConvexPart const* const part : ofPage.PartsIn(window)) {
      parts.push_back(part->Corners());
      double const share = part->ShareOf(seen);
      lost += share;
      most = std::max(most, share);
    }
    if (lost < 0.5) return ofPage;
    bool const isAllLost = most > 0.999;
    isAllLost ? parts.push_back(around) : ConvexPart(PolygonAround(window.Grown(kEdge))).AddOutside(around, parts);
    behindClip_.emplace(parts, ofPage.Inch72());
  }
  return behindClip_ ? *behindClip_ : ofPage;
}

void RedactionFilter::LeavePart() {
  SetArea(Marked().area);
  ofPart_.reset();
}

void RedactionFilter::EndContent() {
  TakeEmptyMarks();
  hasLost_ = contents_.back().hasLost;
  hasRest_ = contents_.back().hasRest;
  Replace(contents_.back().setups.End());
  for (auto const& [range, dashes, state] : contents_.back().dashes) {
    if (DashUse const& use = dashes_[dashes]; !use.isCut || use.isLeft) continue;
    std::string text = "[] 0 d";
    if (state) {
      QorObj const rest = Copy(state, document_.Store().Handle(), Indirect::Yes);
      RemoveEntry(rest, Names::D);
      text = NameOf(ResourceKind::ExtGState, rest) + " gs\n" + text;
    }
    Replace(range, std::move(text));
  }
  if (contents_.size() == 1) AddOverlay();
  if (hasLost_ && !IsUnmarked()) {
    QorObj const content = ContentObject();
    PartKind const kind = IsDictionary(content) ? PartKind::Page : PartKind::Content;
    for (Atom const key : TellingEntries(content, kind)) DropEntry(key);
  }
  if (HasEntry(ContentObject(), Names::PS)) {  // which printers draw in its place
    for (Atom const key : {Names::PS, MakeAtom("Subtype2")}) DropEntry(key);
  }
  contents_.pop_back();
}

void RedactionFilter::TakeAnnotation(QorObj annotation) {
  if (!IsPartOfPage(annotation)) return;  // which goes or stays as a whole
  contents_ = {{Marked().page}};
  OperatorFilter::TakeAnnotation(annotation);
  for (char const* const key : {"Contents", "RC"}) {
    if (contents_.back().hasLost && HasEntry(annotation, MakeAtom(key))) PutLater(annotation, MakeAtom(key), {});
  }
  contents_.clear();
}

std::string RedactionFilter::Finished(std::string text) { return hasLost_ ? WithoutRemarks(std::move(text)) : text; }

void RedactionFilter::AddOverlay() {
  // What marks recognised words stands where these are printed.
  std::vector<RedactionMark> marks = Marked().marks;
  size_t number = 0;
  for (RedactionMark& mark : marks) {
    for (RedactionMark::Quad& quad : mark.quads) {
      if (number == prints_.size()) break;
      Polygon const& print = prints_[number++];
      if (!print.empty()) quad = {print[0], print[1], print[3], print[2]};
    }
  }
  QorObj const overlay = NewRedactionOverlay(document_, std::move(marks));
  if (!overlay) return;
  Drop({contents_.back().end, SIZE_MAX});  // what no operator has taken
  PutOnTop("/Artifact BMC\n" + NameOf(ResourceKind::XObject, overlay) + " Do\nEMC\n");
}

void RedactionFilter::NoteLoss() {
  Content& content = contents_.back();
  content.hasLost = true;
  if (!content.marks.empty()) (IsUnmarked() ? content.marks.back().hasLostUnseen : content.marks.back().hasLost) = true;
}

void RedactionFilter::NoteLostThing() {
  NoteLoss();
  contents_.back().setups.NoteLoss();
}

void RedactionFilter::NoteRest() {
  Content& content = contents_.back();
  content.hasRest = true;
  if (!content.marks.empty()) content.marks.back().hasRest = true;
  Replace(content.setups.NoteRest());
}

void RedactionFilter::Replace(SetupGap::Edits const& edits) {
  for (SetupGap::Edit const& edit : edits) Replace(edit.range, edit.text);
}

std::string RedactionFilter::UseOf(GraphicState const& state) {
  return std::to_string(areaNumber_) + ' ' + SpellMatrix(state.matrix);
}

// ---- Forms ----------------------------------------------------------------------------------------------------------

bool RedactionFilter::BeginForm(PlacedForm const& form) {
  NoteLines(form.state, false, true);
  if (form.isPostScript) {  // nobody can tell what it draws on a printer
    Drop(form.range);
    return false;
  }
  if (IsHiddenByMask(form.state)) {
    leftovers_.NoteLoss(form.stream);
    NoteRestOfForm(form, Rest::Nothing);
    return false;
  }
  bool const isPart = EnterPart(form.stream, form.state);
  if (OperatorFilter::BeginForm(form)) {
    if (HasEntry(form.stream, Names::StructParents)) contents_.back().owner = form.stream;
    return true;
  }
  auto const known = uses_.find(std::to_string(form.stream.value) + ' ' + UseOf(form.state));
  NoteRestOfForm(form, known == uses_.end() ? Rest::All : known->second);
  if (isPart) LeavePart();
  return false;
}

void RedactionFilter::EndForm(PlacedForm const& form) {
  OperatorFilter::EndForm(form);
  Rest const rest = !hasLost_ ? Rest::All : hasRest_ ? Rest::Some : Rest::Nothing;
  uses_[std::to_string(form.stream.value) + ' ' + UseOf(form.state)] = rest;
  NoteRestOfForm(form, rest);
  if (ofPart_ && contents_.size() == 1) LeavePart();
  if (rest == Rest::All) return leftovers_.NoteDrawn(form.stream);
  leftovers_.NoteLoss(form.stream);
  structure_.AddObject(form.stream);
  lossyForms_.push_back(form.stream);
  if (rest == Rest::Nothing) MoveTags(form.stream, {});
}

void RedactionFilter::NoteRestOfForm(PlacedForm const& form, Rest rest) {
  if (rest == Rest::Nothing) {
    NoteLostThing();
    return Drop(form.range);
  }
  NoteRest();
  if (rest == Rest::Some) NoteLoss();
}

namespace {

bool IsPlain(QorObj mask) {
  ObjectType const transfer = TypeOf(GetEntry(mask, Names::TR));
  return transfer == ObjectType::Null || transfer == ObjectType::Name;
}

// Whether a soft mask lets nothing through where it has nothing.
bool HidesAllElse(QorObj mask) { return IsPlain(mask) && !HasEntry(mask, Names::BC); }

std::string KeyOfMask(QorObj mask, Matrix const& place) {
  return std::to_string(mask.value) + ' ' + SpellMatrix(place);
}

}  // namespace

// Patterns and glyphs are looked at where something is painted with them.
QorObj RedactionFilter::RewriteResource(ResourceKind kind, QorObj object, GraphicState const& state) {
  if (kind != ResourceKind::ExtGState) return object;
  struct Restore {
    RedactionFilter& filter;
    bool const isBlackClear = filter.isBlackClear_;
    size_t const aroundMask = filter.aroundMask_;
    ~Restore() {
      filter.isBlackClear_ = isBlackClear;
      filter.aroundMask_ = aroundMask;
    }
  } const restore{*this};
  QorObj const mask = GetEntry(object, Names::SMask);
  if (IsDictionary(mask)) {
    isBlackClear_ = IsPlain(mask) && GetName(GetEntry(mask, Names::S)) == MakeAtom("Luminosity");
    aroundMask_ = contents_.size();
  }
  QorObj const rest = OperatorFilter::RewriteResource(kind, object, state);
  QorObj const group = GetEntry(GetEntry(rest, Names::SMask), Names::G);
  bool const isEmptied = group != GetEntry(mask, Names::G) && ContentSource::OfStream(group).text.empty();
  if (isEmptied && HidesAllElse(mask)) {
    PutEntry(group, Names::BBox, NewBox({}, {}));  // which tells how long a word was
    emptyMasks_.insert(KeyOfMask(mask, state.matrix));
  }
  return rest;
}

bool RedactionFilter::IsHiddenByMask(GraphicState const& state) const {
  Effects const& effects = *state.effects;
  return !emptyMasks_.empty() && effects.softMask &&
         emptyMasks_.count(KeyOfMask(effects.softMask, effects.softMaskMatrix));
}

// ---- Marked content -------------------------------------------------------------------------------------------------

void RedactionFilter::BeginMarkedContent(MarkedContent const& marked) {
  contents_.back().marks.push_back({marked.range, marked.tag, marked.properties, std::string(marked.inlineEntries)});
}

void RedactionFilter::EndMarkedContent(Range) {
  Content& content = contents_.back();
  Mark const mark = std::move(content.marks.back());
  content.marks.pop_back();
  if (!content.marks.empty()) {
    content.marks.back().hasLost |= mark.hasLost;
    content.marks.back().hasLostUnseen |= mark.hasLostUnseen;
    content.marks.back().hasRest |= mark.hasRest;
  }
  if (mark.hasLost) {
    DropDescriptions(mark);
  } else if (!mark.hasRest || mark.hasLostUnseen) {
    content.emptyMarks.push_back(mark);
  } else if (mark.properties) {
    leftovers_.NoteDrawn(mark.properties);
  }
}

// Some programs write what text says beside it, or have its tag mark nothing.
void RedactionFilter::TakeEmptyMarks() {
  std::vector<Mark> const marks = std::move(contents_.back().emptyMarks);
  for (Mark const& mark : marks) {
    QorObj const properties = mark.inlineEntries.empty() ? mark.properties : NewFromText(mark.inlineEntries);
    std::u16string texts = DescriptionsOf(properties);
    if (QorObj const number = GetEntry(properties, Names::MCID); !IsNull(number)) {
      texts += structure_.DescriptionsOfContent(contents_.back().owner, GetInteger(number));
    }
    if (!texts.empty() && LostWords().AreIn(texts)) {
      NoteLoss();
      DropDescriptions(mark);
    } else if (mark.properties) {
      leftovers_.NoteDrawn(mark.properties);
    }
    if (!mark.inlineEntries.empty()) Destroy(properties);
  }
}

// Only those that have come since are read, with the words before them, which may go on.
RedactedWords const& RedactionFilter::LostWords() {
  constexpr size_t kBefore = 100;
  std::u16string_view const text = LostText();
  if (lostWordsEnd_ < text.size()) {
    size_t const blank = lostWordsEnd_ > kBefore ? text.rfind(u' ', lostWordsEnd_ - kBefore) : text.npos;
    lostWords_.Add(text.substr(blank == text.npos ? 0 : blank));
    lostWordsEnd_ = text.size();
  }
  return lostWords_;
}

void RedactionFilter::DropDescriptions(Mark const& mark) {
  bool const isInline = !mark.inlineEntries.empty();
  if (mark.tag == Names::OC) return;
  Atom const plainTag = PlainTag(document_, mark.tag);
  std::string tag;
  SpellName(plainTag, tag);
  if (!isInline && !IsDictionary(mark.properties)) {
    if (plainTag != mark.tag) Replace(mark.range, tag + " BMC");
    return;
  }
  QorObj const properties =
      isInline ? NewFromText(mark.inlineEntries) : Copy(mark.properties, document_.Store().Handle(), Indirect::Yes);
  QorObj const number = GetEntry(properties, Names::MCID);
  if (!IsNull(number)) structure_.AddContent(contents_.back().owner, GetInteger(number));
  bool const isDescribed = RemoveDescriptions(properties);
  if (isDescribed || plainTag != mark.tag) {
    std::string const text = isInline ? SpellObject(properties).text : NameOf(ResourceKind::Properties, properties);
    Replace(mark.range, tag + ' ' + text + " BDC");
    if (!isInline) leftovers_.NoteLoss(mark.properties);
  }
  if (isInline) Destroy(properties);
}

// ---- Text -----------------------------------------------------------------------------------------------------------

// As text is that somebody recognised in a scan: it is invisible, or the scan lies above it.
bool RedactionFilter::IsUnseen(ShownText const& text, Matrix const& glyph) const {
  TextRenderMode const mode = text.state.text.mode;
  if (mode == TextRenderMode::Invisible) return true;
  if (mode == TextRenderMode::Fill && text.state.effects->fillOpacity == 0) return true;
  return contents_.size() == 1 && IsCovered(text.range.begin, {glyph.e, glyph.f});
}

bool RedactionFilter::IsCovered(size_t begin, Point place) const {
  constexpr double kBeside = 0.01;  // points: a letter may stand just where two strips of a scan meet
  Point const inside = place + Point{kBeside, kBeside};
  return std::any_of(covers_.begin(), covers_.end(),
                     [&](Cover const& cover) { return begin < cover.begin && cover.place.Contains(inside); });
}

namespace {

// As the words of the page know it.
bool IsCutOff(Clip const& clip, Matrix const& glyph, double width, double ascent) {
  if (!clip) return false;
  Point const along = glyph.Direction({1, 0});
  Matrix const toLine{along.x, -along.y, along.y, along.x, 0, 0};
  Box const letter = Box::Between(toLine({glyph.e, glyph.f}), toLine(glyph({width, ascent / 2})));
  return ::IsCutOff(letter, clip->box.Transformed(toLine));
}

}  // namespace

// As the words of the page have it: both have to agree on which letters an edge cuts off.
double RedactionFilter::AscentOf(ShownText const& text) {
  Ref<Font> const& font = text.state.text.font;
  if (!wordFont_ || wordFontOf_ != font) {
    wordFont_ = &document_.Part<WordFonts>().Of(font, {});
    wordFontOf_ = font;
  }
  return wordFont_->AscentIn(text.state.text.mode == TextRenderMode::Invisible);
}

bool RedactionFilter::IsMarked(ShownText const& text, FontCode code, Matrix const& glyph) {
  Font const& font = *text.state.text.font;
  RedactedArea const& ofPage = Marked().area;
  bool const isOfPart = ofPart_ && area_ == &*ofPart_;
  if (IsInTile()) return letters_.AreIn(*area_, font, code, glyph);
  Clip const& clip = text.state.clip;
  double const ascent = AscentOf(text), width = SeenWidthOf(font, code);
  bool const isCutOff = IsCutOff(clip, glyph, width, ascent);
  auto const isIn = [&](RedactedArea const& area) { return letters_.AreIn(area, font, code, glyph); };
  Box const letter = BoundsOf(PolygonAround({0, 0, width, ascent / 2}, glyph)),
            seen = clip && !isCutOff ? letter.Intersection(clip->box) : letter;
  bool const isCutInPart = seen != letter;
  if (isCutInPart && ofPage.ShareOf(PolygonAround(seen)) > 0.5) return true;
  // What a cell hides of a letter may lie under the mark of the next cell.
  if (letters_.AreIn(ofPage, *lines_, font, code, glyph) && (!isCutInPart || isIn(ofPage.Within(clip->box)))) {
    return true;
  }
  if (isIn(*offPage_)) return true;
  if (isCutOff && (isIn(*cutOff_) || isIn(Marked().cutOff) || isIn(AreaBehind(clip)))) return true;
  if (letters_.AreIn(*wordsAround_, font, code, glyph) && IsUnseen(text, glyph)) return true;
  if (!isOfPart || !letters_.AreIn(*ofPart_, font, code, glyph)) return false;
  Font::Measures const& measures = font.GetMeasures();  // whole letters go, but none that anybody sees
  Box const around =
      BoundsOf(PolygonAround({0, measures.descent, width, measures.ascent}, font.UprightBefore(glyph) * glyph));
  return around.Intersection(seen_).IsEmpty();
}

// Leads the letters of a string that begins there to where the words of the page have them.
Matrix RedactionFilter::NarrowingFrom(Point start) const {
  constexpr double kSame = 0.01;
  for (PageGlyphs::Narrowed const& one : narrowed_) {
    if (std::hypot(one.start.x - start.x, one.start.y - start.y) > kSame) continue;
    Point const along = one.along;
    Matrix const toLine{along.x, -along.y, along.y, along.x, 0, 0};
    return Matrix::Move(-start.x, -start.y) * toLine * Matrix::Scale(one.width, 1) * *toLine.Inverse() *
           Matrix::Move(start.x, start.y);
  }
  return {};
}

void RedactionFilter::TakeText(ShownText const& text) {
  Font const& font = *text.state.text.font;
  bool hasLost = false, hasKept = false, hasRest = false;
  bool const isRecognised = text.state.text.mode == TextRenderMode::Invisible;
  std::optional<Matrix> narrowing;
  DropLetters(text, [&](FontCode code, Matrix const& drawn, Point advance) {
    if (!narrowing) narrowing = isRecognised ? NarrowingFrom({drawn.e, drawn.f}) : Matrix();
    Matrix const glyph = drawn * *narrowing;
    bool const isLost = IsMarked(text, code, glyph);
    hasRest = hasRest || !isLost;
    if (isLost || letters_.IsVisible(font, code)) (isLost ? hasLost : hasKept) = true;
    isLost ? leftovers_.NoteLostLetter(font, code) : leftovers_.NoteDrawnLetter(font, code);
    if (isLost) lostText_.Add(font, code, glyph, advance);
    if (font.Type() != FontKind::Type3) return isLost;
    QorObj const procedure = font.ProcedureOf(code);
    if (TypeOf(procedure) != ObjectType::Stream) return isLost;
    if (isLost) {
      leftovers_.NoteLoss(procedure);
    } else {
      leftovers_.NoteDrawn({InnerContent::Glyph, procedure, font.GlyphResources(), Interpreter::InitialState()});
    }
    return isLost;
  });
  if (hasRest) NoteRest();
  if (hasLost) NoteLostThing();
  if (hasKept) {
    Point const advance = text.Advance();
    Box const line = Box{0, -text.state.text.size, advance.x, text.state.text.size}.Transformed(text.matrix);
    TextRenderMode const mode = text.state.text.mode;
    if (Strokes(mode) || font.Type() == FontKind::Type3) NoteLines(text.state, false, true);
    TakeColors(text.range, text.state, Fills(mode) ? line : Box::Empty(), Strokes(mode) ? line : Box::Empty());
  }
  if (text.state.text.mode >= TextRenderMode::FillClip && font.Type() != FontKind::Type3) {
    Content& content = contents_.back();
    content.hasClippingText = content.hasClippingText || hasKept;
    content.hasLostClippingText = content.hasLostClippingText || hasLost;
  }
}

// Without a letter, text would no longer clip.
void RedactionFilter::EndText(Operator const& op) {
  Content& content = contents_.back();
  bool const clips = content.hasLostClippingText && !content.hasClippingText;
  content.hasClippingText = content.hasLostClippingText = false;
  std::optional<std::string> text = Rewritten(op);
  if (clips) text = text.value_or("ET") + '\n' + kClipAll;
  if (text) Replace(op.range, std::move(*text));
}

// ---- Pictures and shadings ------------------------------------------------------------------------------------------

void RedactionFilter::TakeImage(ShownImage const& shown) {
  bool const isPart = EnterPart(shown.stream, shown.state);
  CutImage(shown);
  if (isPart) LeavePart();
}

// What has been cropped from a picture, or lies off the page, where the area has most of what is seen.
std::vector<Polygon> RedactionFilter::CroppedFrom(ShownImage const& shown) {
  constexpr double kEdge = 1;  // points, for samples that are seen in part
  Box const window = SeenThrough(shown.state.clip);
  if (window.IsEmpty()) return {};
  Polygon const all = PolygonAround({0, 0, 1, 1}, shown.state.matrix),
                seen = ConvexPart(PolygonAround(window)).Inside(all);
  if (seen.size() < 3) return {};
  double lost = 0;
  for (ConvexPart const* const part : area_->PartsIn(window)) lost += part->ShareOf(seen);
  std::vector<Polygon> cropped;
  if (lost > 0.5) ConvexPart(PolygonAround(window.Grown(kEdge))).AddOutside(all, cropped);
  return cropped;
}

// Nothing when it cannot be read, null when all is gone. Some programs draw one in many strips, each behind a clip, and
// many pages have the same background, marked in the same place.
std::optional<QorObj> RedactionFilter::RestOf(ShownImage const& shown) {
  Matrix const& place = shown.state.matrix;
  bool const isOfPage = area_ == &Marked().area;
  if (isOfPage && !seenLetters_) seenLetters_ = SeenLettersIn(document_, Marked().page, *area_);
  bool const isLowest = isBlackClear_ && std::none_of(contents_.begin() + aroundMask_, contents_.end(),
                                                      [](Content const& content) { return content.hasRest; });
  std::vector<Polygon> others = CroppedFrom(shown);
  if (!IsInTile()) {
    for (ConvexPart const* const part : printed_->PartsIn(BoundsOf(PolygonAround({0, 0, 1, 1}, place)))) {
      others.push_back(part->Corners());
    }
  }
  MarkedText const marked{
      *area_,        std::move(others), isOfPage ? &heights_ : nullptr, isOfPage ? &*seenLetters_ : nullptr,
      isBlackClear_, isLowest};
  std::string use = std::to_string(shown.stream.value) + ' ' + SpellMatrix(place);
  if (isBlackClear_) use += isLowest ? "lowest" : "mask";
  auto const add = [&use](auto const& corners) {
    use += '\n';
    for (Point const corner : corners) use += std::to_string(corner.x) + ' ' + std::to_string(corner.y) + ' ';
  };
  for (ConvexPart const* const part : area_->PartsIn(BoundsOf(PolygonAround({0, 0, 1, 1}, place)))) {
    size_t const number = part - area_->Parts().data();
    add(part->Corners());
    if (marked.heights) use += std::to_string((*marked.heights)[number]);
    if (marked.letters) add((*marked.letters)[number].corners);
  }
  for (Polygon const& part : marked.others) add(part);
  std::optional<QorObj>& rest = images_[use];
  if (!shown.stream) rest.reset();  // another one in the content itself
  if (!rest) {
    static_cast<void>(Attempt([&] { rest = BlankImage(document_.Store().Handle(), ImageOf(shown), place, marked); }));
  }
  return rest;
}

void RedactionFilter::CutImage(ShownImage const& shown) {
  Matrix const& place = shown.state.matrix;
  Touched touched = IsHiddenByMask(shown.state) ? Touched::All : TouchedOf(place, *area_);
  if (!IsInTile()) touched = std::max(touched, TouchedOf(place, *printed_));
  std::optional<QorObj> const found = touched == Touched::Some ? RestOf(shown) : QorObj();
  QorObj const rest = found.value_or(QorObj());
  if (!found) {
    bool const isMarked = !ofPart_ || TouchedOf(place, Marked().area) != Touched::Nothing;
    if (isMarked) Refuse("Removing a part of an image that cannot be written again");
    touched = Touched::Nothing;
  }
  if (touched == Touched::Some && !rest) touched = Touched::All;
  if (touched == Touched::Some && rest == shown.stream) touched = Touched::Nothing;
  QorObj const entries = shown.stream ? shown.stream : shown.inlineImage->dictionary;
  bool const isStencil = GetBoolean(GetEntry(entries, Names::ImageMask)) || GetBoolean(GetEntry(entries, Names::IM));
  if (isStencil && touched != Touched::All) {
    TakeColors(shown.range, shown.state, Box{0, 0, 1, 1}.Transformed(place), Box::Empty());
  }
  if (touched != Touched::All) NoteRest();
  if (touched == Touched::Nothing) {
    if (shown.stream) leftovers_.NoteDrawn(shown.stream);
    return;
  }
  NoteLoss();
  if (shown.stream) {
    leftovers_.NoteLoss(shown.stream);
    structure_.AddObject(shown.stream);
  }
  if (touched == Touched::All) {
    NoteLostThing();
    return Drop(shown.range);
  }
  Replace(shown.range, NameOf(ResourceKind::XObject, rest) + " Do");
}

void RedactionFilter::TakeShading(PaintedShading const& shading) {
  constexpr double kFarthest = 15000;  // from the area, and farther than any page goes
  Matrix const& matrix = shading.state.matrix;
  Box painted = area_->Bounds().Grown(kFarthest);
  if (shading.state.clip) painted = painted.Intersection(shading.state.clip->box);
  std::optional<Path> rest;
  if (std::optional<Matrix> const fromPage = matrix.Inverse(); fromPage && !painted.IsEmpty()) {
    Path path;
    Polygon const corners = PolygonAround(painted, *fromPage);
    path.MoveTo(corners[0]);
    for (size_t i = 1; i < corners.size(); i++) path.LineTo(corners[i]);
    path.Close();
    rest = CutFill(path, matrix, false, *area_);
  }
  if (rest && rest->IsEmpty()) {
    NoteLostThing();
    patterns_->NoteLostShading(shading.shading);
    return Drop(shading.range);
  }
  NoteRest();
  QorObj const cut = patterns_->CutShading(shading.shading, matrix, painted);
  if (!rest && cut == shading.shading) return;
  NoteLoss();
  std::string const text = NameOf(ResourceKind::Shading, cut) + " sh";
  Replace(shading.range, rest ? "q\n" + Spell(*rest, matrix, "W n") + text + "\nQ" : text);
}

// ---- Paths ----------------------------------------------------------------------------------------------------------

void RedactionFilter::TakeCutPath(CutPath const& path) {
  OperatorFilter::TakeCutPath(path);
  contents_.back().path.begin = path.end.begin;
}

void RedactionFilter::TakePath(PaintedPath const& path) {
  GraphicState const& state = path.state;
  bool const fills = Fills(path.paint), strokes = Strokes(path.paint),
             isEvenOdd = Has(path.paint, PaintOp::EvenOddFill);
  RedactedArea const& area = AreaBehind(state.clip);
  std::optional<Path> withoutLetters, fill;
  std::optional<CutLines> lines;
  if (area_ == &Marked().area)
    withoutLetters = WithoutLetters(path.path, state.matrix, *area_, *outlines_, *drawnWords_);
  Path const& shape = withoutLetters ? *withoutLetters : path.path;
  if (fills) fill = CutFill(shape, state.matrix, isEvenOdd, area);
  if (strokes) lines = CutStroke(shape, state.matrix, state.line, area);
  bool const isHidden = IsHiddenByMask(state), isGone = isHidden || (withoutLetters && withoutLetters->IsEmpty());
  bool const isFilled = fills && !isGone && !(fill && fill->IsEmpty()),
             isStroked = strokes && !isGone &&
                         !(lines && lines->lines.IsEmpty() && lines->dashes.IsEmpty() && lines->outlines.IsEmpty());
  Color const stroke = TakeColors(path.range, state, isFilled ? Bounds(shape, state.matrix) : Box::Empty(),
                                  isStroked ? StrokeBounds(shape, state.line, state.matrix) : Box::Empty());
  isFilled || isStroked ? NoteRest() : NoteLostThing();
  if (strokes) NoteLines(state, lines.has_value(), !lines || !lines->lines.IsEmpty());
  if (!fill && !lines && !withoutLetters && !isHidden) return;

  NoteLoss();
  if (fills && !isFilled) patterns_->NoteLoss(state.fill);
  if (strokes && !isStroked) patterns_->NoteLoss(state.stroke);
  std::string& text = contents_.back().path.paint.emplace();
  if (isFilled && isStroked && !(lines && state.line.dashes)) {
    // Painted by itself, a translucent line would let its fill shine through.
    text = SpellAround(area, shape, state.matrix, StrokeBounds(shape, state.line, state.matrix), isEvenOdd,
                       isEvenOdd ? "B*" : "B");
    if (!text.empty()) return;
  }
  if (isFilled) {
    text = fill ? SpellRest(shape, *fill, isEvenOdd, state.matrix, area)
                : Spell(shape, state.matrix, isEvenOdd ? "f*" : "f");
  }
  if (!isStroked) return;
  if (!lines) {
    text += Spell(shape, state.matrix, "S");
    return;
  }
  if (!lines->lines.IsEmpty()) text += Spell(lines->lines, state.matrix, "S");
  if (!lines->dashes.IsEmpty()) text += "q\n[] 0 d\n" + Spell(lines->dashes, state.matrix, "S") + "Q\n";
  if (!lines->outlines.IsEmpty()) text += Outlines(lines->outlines, state, stroke);
}

// Dashes may be a bar code. They stay where a line has them yet.
void RedactionFilter::NoteLines(GraphicState const& state, bool isCut, bool isLeft) {
  if (!state.line.dashes) return;
  DashUse& use = dashes_[state.line.dashes.get()];
  use.held = state.line.dashes;
  use.isCut = use.isCut || isCut;
  use.isLeft = use.isLeft || isLeft;
}

// Lines that have become shapes.
std::string RedactionFilter::Outlines(Path const& path, GraphicState const& state, Color const& color) {
  std::string setup;
  if (Effects const& effects = *state.effects; effects.strokeOpacity != effects.fillOpacity) {
    QorObj const opacity = NewDictionary(document_.Store().Handle(), Indirect::Yes);
    PutEntry(opacity, Names::ca, NewNumber({}, SpellNumber(effects.strokeOpacity)));
    setup = NameOf(ResourceKind::ExtGState, opacity) + " gs\n";
  }
  return "q\n" + setup + Spelled(color, false) + Spell(path, state.matrix, "f") + "Q\n";
}

// ---- Colors ---------------------------------------------------------------------------------------------------------

PatternCutter RedactionFilter::PatternsIn(RedactedArea const& area) {
  auto const rewrite = [this](InnerContent const& tile, RedactedArea const& lost, Box const& seen) {
    return RewriteTile(tile, lost, seen);
  };
  QorObj const page = document_.Part<Pages>().Attribute(Marked().page, Names::MediaBox);
  Box const seen = seenOfTile_ ? *seenOfTile_ : ReadBox(page).value_or(area.Bounds());
  return PatternCutter(document_, seen, area, leftovers_, rewrite);
}

QorObj RedactionFilter::RewriteTile(InnerContent const& tile, RedactedArea const& area, Box const& seen) {
  if (&area == area_) return RewriteInner(tile);
  std::optional<Box> const outerSeen = std::exchange(seenOfTile_, seen);
  PatternCutter inner = PatternsIn(area);
  PatternCutter* const outer = std::exchange(patterns_, &inner);
  RedactedArea const* const outerArea = std::exchange(area_, &area);
  int const outerNumber = std::exchange(areaNumber_, ++areas_);
  QorObj const rest = RewriteInner(tile);
  patterns_ = outer;
  area_ = outerArea;
  areaNumber_ = outerNumber;
  seenOfTile_ = outerSeen;
  return rest;
}

std::string RedactionFilter::Spelled(Color const& color, bool isStroke) {
  return SpellColor(color, isStroke, [this](ResourceKind kind, QorObj object) { return NameOf(kind, object); }) + '\n';
}

// Patterns that lie in the area give way to others that do not, for what the operators in the range paint. Answers the
// color of lines. An empty box: nothing is painted with it.
Color RedactionFilter::TakeColors(Range range, GraphicState const& state, Box const& filled, Box const& stroked) {
  Color stroke = state.stroke;
  for (bool const isStroke : {false, true}) {
    Color const& old = isStroke ? state.stroke : state.fill;
    std::optional<Color> const cut = patterns_->Cut(old, isStroke ? stroked : filled, state.clip);
    if (!cut) continue;
    NoteLoss();
    Replace({range.begin, range.begin}, Spelled(*cut, isStroke));
    Replace({range.end, range.end}, '\n' + Spelled(old, isStroke));
    if (isStroke) stroke = *cut;
  }
  return stroke;
}

// ---- Clips ----------------------------------------------------------------------------------------------------------

void RedactionFilter::EndPath(Operator const& op) {
  PathUnderWay path = std::exchange(contents_.back().path, {});
  if (path.begin == kNoPath) return;
  Clip const clip = path.clips && op.state.clip != path.clipBefore ? op.state.clip : nullptr;
  std::optional<Path> rest;
  if (clip) rest = CutClip(clip->path, clip->matrix, clip->isEvenOdd, *area_);
  Range const range{path.begin, op.range.end};
  bool const isMereClip = clip && (op.name == "n" || (path.paint && path.paint->empty()));
  if (isMereClip) Replace(contents_.back().setups.TakeClip(range));
  if (!path.paint && !rest) return;
  if (rest) NoteLoss();
  if (!path.paint) path.paint = op.name == "n" ? "" : Spell(clip->path, clip->matrix, std::string(op.name).c_str());
  if (clip) {
    Path const& shape = rest ? *rest : clip->path;
    *path.paint += shape.IsEmpty() ? kClipAll : Spell(shape, clip->matrix, clip->isEvenOdd ? "W* n" : "W n");
  }
  Replace(range, std::move(*path.paint));
}

// ---- Operators ------------------------------------------------------------------------------------------------------

void RedactionFilter::TakeOperator(Operator const& op) {
  using Info = OperatorInfo;
  Content& content = contents_.back();
  content.end = op.range.end;
  Replace(content.setups.Take(op));
  // Where content loses something, settings go that later ones replace, which these do not.
  if (op.didNothing && op.info.Does(Info::kSetsState)) return Drop(op.range);
  if (op.info.Does(Info::kEndsPath)) return EndPath(op);
  if (op.info.Does(Info::kEndsText)) return EndText(op);
  // Some programs close a path again that is painted already, which begins none.
  if ((op.name == "m" || op.name == "re") && content.path.begin == kNoPath) {
    content.path.begin = op.range.begin;
    content.path.clipBefore = op.state.clip;
  }
  if (op.info.Does(Info::kClips)) content.path.clips = true;
  QorObj state;
  if (op.info.resource == ResourceKind::ExtGState) {
    syntax::Token const* const name = op.info.ResourceAmong(op.operands);
    if (name) state = op.resources.Find(ResourceKind::ExtGState, name->text);
  }
  if ((op.name == "d" || HasEntry(state, Names::D)) && op.state.line.dashes) {
    NoteLines(op.state, false, false);  // so that no other ones get their place in memory
    if (state) state = RewriteResource(ResourceKind::ExtGState, state, op.state);
    content.dashes.push_back({op.range, op.state.line.dashes.get(), state});
  }
  if (op.info.Does(Info::kSaves)) content.saves++;
  if (op.info.Does(Info::kRestores) && content.saves-- == 0) {
    content.saves = 0;
    return Drop(op.range);  // it would end what is around the page
  }
  OperatorFilter::TakeOperator(op);
}
