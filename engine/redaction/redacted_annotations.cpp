#include "engine/redaction/redacted_annotations.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "engine/annotations/annotations.h"
#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/color/values.h"
#include "engine/content/interpreter.h"
#include "engine/document/pages.h"
#include "engine/editing/appearances.h"
#include "engine/editing/element.h"
#include "engine/editing/filled_fields.h"
#include "engine/editing/plain_looks.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/redaction/marked_letters.h"
#include "engine/redaction/path_cutting.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/looks.h"
#include "engine/structure/shared_annotations.h"

namespace {

constexpr double kEdge = 1;  // points: edges may meet those of the area

Box WithoutEdge(Box const& box) {
  double const x = std::min(kEdge, box.Width() / 4), y = std::min(kEdge, box.Height() / 4);
  return {box.left + x, box.bottom + y, box.right - x, box.top - y};
}

// ---- What they show -------------------------------------------------------------------------------------------------

class LookFinder : public Sink {
 public:
  LookFinder(Document& document, RedactedArea const& area, RedactedWords const& redacted)
      : document_(document), area_(area), redacted_(redacted), letters_(document), interpreter_(document, *this) {}

  enum class Shapes : bool { Ignored, Counted };
  bool ShowsAnything(QorObj page, QorObj annotation, Shapes shapes) {
    isFound_ = false;
    countsShapes_ = shapes == Shapes::Counted;
    hidden_ = {};
    hiddenWords_.clear();
    QorObj const resources = document_.Part<Pages>().Attribute(page, Names::Resources);
    auto const run = [&](QorObj form, QorObj placed) {
      if (isFound_) return;
      Matrix const place = PlaceOfForm(document_, page, annotation, placed);
      interpreter_.RunForm(form, Interpreter::InitialState(place), resources);
    };
    ForEachLook(annotation, [&](Look const& look) { run(look.form, look.form); });
    QorObj const plain = HasNormalLook(annotation) ? QorObj() : MakePlainLook(Document::Temporary(), annotation);
    if (!IsNull(plain)) run(plain, {});  // which knows its place, be it beside the rectangle
    return isFound_ || redacted_.AreIn(hidden_.All()) || IsHiddenWordMarked();
  }

 private:
  unsigned Wishes() const override { return kPainted | kClips | kHidden; }
  bool BeginForm(PlacedForm const& form) override { return !form.isPostScript && !isFound_; }

  void TakePath(PaintedPath const& path) override {
    if (isFound_ || !countsShapes_) return;
    GraphicState const& state = path.state;
    RedactedArea const& area = AreaIn(state.clip);
    if (!area.Touches(PolygonAround(WithoutEdge(StrokeBounds(path.path, state.line, state.matrix))))) return;
    isFound_ = (Fills(path.paint) &&
                CutFill(path.path, state.matrix, Has(path.paint, PaintOp::EvenOddFill), area).has_value()) ||
               (Strokes(path.paint) && CutStroke(path.path, state.matrix, state.line, area).has_value());
  }
  void TakeText(ShownText const& text) override {
    if (isFound_) return;
    Font const& font = *text.state.text.font;
    text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point advance) {
      if (isFound_ || !letters_.AreIn(area_, font, code, glyph)) return;
      isFound_ = letters_.AreIn(AreaIn(text.state.clip), font, code, glyph);
      if (isFound_) return;
      hidden_.Add(font, code, glyph, advance);
      NoteHidden(glyph, font.WidthOf(code));
    });
  }
  void TakeImage(ShownImage const& image) override {
    Polygon const square = PolygonAround(WithoutEdge({0, 0, 1, 1}), image.state.matrix);
    isFound_ = isFound_ || AreaIn(image.state.clip).Touches(square);
  }
  void TakeShading(PaintedShading const& shading) override {
    isFound_ = isFound_ || !AreaIn(shading.state.clip).Parts().empty();
  }

  // Searches also find what a field has no room for. Marks of such words have their ends, while those of others only
  // happen to lie over them.
  void NoteHidden(Matrix const& glyph, double width) {
    Point const start = glyph({0, 0}), end = glyph({width, 0}), way = end - start;
    double const length = std::hypot(way.x, way.y);
    if (!(length > 0)) return;
    for (ConvexPart const* const part : area_.PartsIn(BoundsOf(PolygonAround({0, 0, width, 0.5}, glyph)))) {
      HiddenWord& word = hiddenWords_.try_emplace(part, HiddenWord{way * (1 / length)}).first->second;
      auto const along = [&](Point p) { return p.x * word.along.x + p.y * word.along.y; };
      word.start = std::min(word.start, along(start));
      word.end = std::max(word.end, along(end));
    }
  }
  bool IsHiddenWordMarked() const {
    double const same = 0.1 * area_.Inch72();
    return std::any_of(hiddenWords_.begin(), hiddenWords_.end(), [&](auto const& found) {
      auto const& [part, word] = found;
      double start = HUGE_VAL, end = -HUGE_VAL;
      for (Point const corner : part->Corners()) {
        double const place = corner.x * word.along.x + corner.y * word.along.y;
        start = std::min(start, place);
        end = std::max(end, place);
      }
      return std::abs(start - word.start) < same && std::abs(end - word.end) < same;
    });
  }

  // What can be seen of it there.
  RedactedArea const& AreaIn(Clip const& clip) {
    if (!clip) return area_;
    if (clip != clip_) {
      clip_ = clip;
      areaInClip_ = area_.Within(WithoutEdge(clip->box));
    }
    return areaInClip_;
  }

  Document& document_;
  RedactedArea const& area_;
  RedactedWords const& redacted_;
  MarkedLetters letters_;
  Interpreter interpreter_;
  bool isFound_ = false, countsShapes_ = true;
  LetterText hidden_;
  struct HiddenWord {
    Point along;
    double start = HUGE_VAL, end = -HUGE_VAL;
  };
  std::unordered_map<ConvexPart const*, HiddenWord> hiddenWords_;  // by what marks them
  Clip clip_;
  RedactedArea areaInClip_{{}};
};

// ---- Where they lie -------------------------------------------------------------------------------------------------

// Marks on several lines have a rectangle around all of them. What lies beside that says nothing where it is given.
std::vector<ConvexPart> LinesOf(QorObj annotation, std::optional<Box> const& box) {
  std::vector<ConvexPart> lines;
  std::vector<double> const numbers = NumbersOf(GetEntry(annotation, Names::QuadPoints));
  for (size_t i = 0; i + 8 <= numbers.size(); i += 8) {
    Polygon quad;
    for (size_t k = i; k < i + 8; k += 2) quad.push_back({numbers[k], numbers[k + 1]});
    ConvexPart line(quad);
    if (line.Corners().size() < 3 || (box && !box->Grown(kEdge).Contains(line.Middle()))) return {};
    lines.push_back(std::move(line));
  }
  return lines;
}

// Where viewers write what a line says, or about there. Empty when it says nothing.
Polygon CaptionOf(QorObj annotation) {
  constexpr double kWidth = 5, kHeight = 12;  // points that a letter takes
  std::vector<double> const ends = NumbersOf(GetEntry(annotation, MakeAtom("L")));
  if (ends.size() < 4 || !GetBoolean(GetEntry(annotation, MakeAtom("Cap")))) return {};
  std::vector<double> way = NumbersOf(GetEntry(annotation, MakeAtom("CO")));
  way.resize(2);
  // The line itself may lie beside its ends.
  double beside = kHeight;
  for (char const* const key : {"LL", "LLO"}) beside += std::abs(GetDouble(GetEntry(annotation, MakeAtom(key))));
  double const half = DecodeTextString(GetString(GetEntry(annotation, Names::Contents))).size() * kWidth / 2;
  Point const start{ends[0], ends[1]}, along = Point{ends[2], ends[3]} - start;
  double const length = std::hypot(along.x, along.y);
  if (!(length > 0) || half == 0) return {};
  Point const unit = along * (1 / length), middle = start + along * 0.5;
  return PolygonAround({way[0] - half, way[1] - beside, way[0] + half, way[1] + beside},
                       {unit.x, unit.y, -unit.y, unit.x, middle.x, middle.y});
}

bool TouchesAny(RedactedArea const& area, std::vector<ConvexPart> const& lines) {
  return std::any_of(lines.begin(), lines.end(), [&](ConvexPart const& line) { return area.Touches(line.Corners()); });
}

bool LiesIn(RedactedArea const& area, QorObj annotation, Matrix const& place) {
  bool const isLink = GetName(GetEntry(annotation, Names::Subtype)) == Names::Link;
  if (!isLink && !HasNormalLook(annotation)) {  // viewers draw it where it marks something, whatever the rectangle says
    if (Polygon const caption = CaptionOf(annotation); !caption.empty() && area.Touches(caption)) return true;
    if (TouchesAny(area, LinesOf(annotation, {}))) return true;
  }
  std::optional<Box> const box = ReadBox(GetEntry(annotation, Names::Rect));
  if (!box || !area.Touches(PolygonAround(WithoutEdge(*box), place))) return false;
  std::vector<ConvexPart> const lines = LinesOf(annotation, *box);
  return lines.empty() || TouchesAny(area, lines);
}

// Those that show a text in a frame tell nothing by a corner of this, nor do those that nobody has filled in, unless
// they list what there is to choose. Where the look in the file is not the one that is seen, nobody can tell by it what
// the area covers.
bool IsTextField(Document& document, QorObj annotation) {
  constexpr size_t kEnough = 100;
  if (GetName(GetEntry(annotation, Names::Subtype)) != Names::Widget) return false;
  Atom const kind = GetName(InheritedEntry(annotation, Names::FT));
  if (kind != Names::Tx && kind != Names::Ch) return false;
  QorObj const value = ValueOf(annotation);  // of several choices, a list
  bool const isList = kind == Names::Ch && !(GetInteger(InheritedEntry(annotation, Names::Ff)) & kCombo);
  if (!isList && CountItems(value) == 0 && TextOfValue(value, kEnough).empty()) return true;
  return HasNormalLook(annotation) && !document.Part<FilledFields>().HasOldLook(annotation);
}

bool ReachesInto(RedactedArea const& area, QorObj page, QorObj annotation, LookFinder& looks, Document& document) {
  if (IsPartOfPage(annotation)) return false;
  Matrix const place = PlaceOfForm(document, page, annotation, {});
  Atom const subtype = GetName(GetEntry(annotation, Names::Subtype));
  bool const isStamp = subtype == MakeAtom("Stamp") && HasNormalLook(annotation);  // mostly with blank edges
  bool const isText = IsTextField(document, annotation);
  if (looks.ShowsAnything(page, annotation, isText ? LookFinder::Shapes::Ignored : LookFinder::Shapes::Counted)) {
    return true;
  }
  if (isStamp || isText) {
    std::optional<Box> const box = ReadBox(GetEntry(annotation, Names::Rect));
    return box && area.ShareOf(PolygonAround(*box, place)) > 0.5;
  }
  return LiesIn(area, annotation, place);
}

// ---- What others keep of them ---------------------------------------------------------------------------------------

// Where a link leads on the web, as far as that tells of redacted words.
std::string_view TellingAddress(QorObj annotation, RedactedWords const& redacted) {
  std::string_view const address = GetString(GetEntry(GetEntry(annotation, Names::A), MakeAtom("URI")));
  return redacted.AreWithin(DecodeWhatever(address)) ? address : std::string_view();
}

bool HasState(QorObj widget, Atom state) {
  bool has = false;
  ForEachLook(widget, [&](Look const& look) { has = has || look.state == state; });
  return has;
}

// Of several buttons, the one that goes may be the one that was chosen.
void RemoveState(QorObj widget) {
  QorObj const group = GetEntry(widget, Names::Parent), buttons = GetEntry(group, Names::Kids);
  if (GetName(InheritedEntry(widget, Names::FT)) != Names::Btn) return;
  for (Atom const key : {Names::V, MakeAtom("DV")}) {
    Atom const state = GetName(GetEntry(group, key));
    bool isShown = !HasState(widget, state);
    for (int32_t i = 0; i < CountItems(buttons) && !isShown; i++) {
      isShown = GetItem(buttons, i) != widget && HasState(GetItem(buttons, i), state);
    }
    if (!isShown) RemoveEntry(group, key);
  }
  // States may be numbers of these texts.
  QorObj const texts = GetEntry(group, Names::Opt);
  int32_t const index = FindItem(buttons, widget);
  if (index >= 0 && index < CountItems(texts)) PutItem(texts, index, NewString({}, ""));
}

}  // namespace

bool IsPartOfPage(QorObj annotation) {
  Atom const subtype = GetName(GetEntry(annotation, Names::Subtype));
  return HasEntry(annotation, Names::AP) && (subtype == MakeAtom("Watermark") || subtype == MakeAtom("PrinterMark"));
}

std::vector<QorObj> AnnotationsIn(Document& document, QorObj page, RedactedArea const& area,
                                  std::vector<QorObj> const& marks, RedactedWords const& redacted) {
  WorkScope const scope;
  LookFinder looks(document, area, redacted);
  std::vector<QorObj> found, others;
  std::unordered_set<uint64_t> gone;
  for (QorObj const mark : marks) gone.insert(mark.value);
  QorObj const list = GetEntry(page, Names::Annots);
  auto const take = [&](QorObj annotation) {
    if (gone.insert(annotation.value).second) found.push_back(annotation);
  };
  for (int32_t i = 0; i < CountItems(list); i++) {
    QorObj const annotation = GetItem(list, i);
    Atom const subtype = GetName(GetEntry(annotation, Names::Subtype));
    if (!IsDictionary(annotation) || subtype == Names::Redact) continue;
    bool const hasOwner = subtype == Names::Popup && FindItem(list, GetEntry(annotation, Names::Parent)) >= 0;
    if (hasOwner) continue;  // with which it goes
    ReachesInto(area, page, annotation, looks, document) ? take(annotation) : others.push_back(annotation);
  }
  // A link that goes on in another line has one annotation for each.
  std::unordered_set<std::string_view> addresses;
  for (QorObj const annotation : found) addresses.insert(TellingAddress(annotation, redacted));
  addresses.erase(std::string_view());
  for (QorObj const annotation : others) {
    if (addresses.count(TellingAddress(annotation, redacted))) take(annotation);
  }
  for (size_t before = SIZE_MAX; before != found.size();) {  // replies may have replies
    before = found.size();
    for (QorObj const annotation : others) {
      if (gone.count(GetEntry(annotation, Names::IRT).value)) take(annotation);
    }
  }
  return found;
}

std::u16string ShownTextOf(Document& document, QorObj page, QorObj annotation) {
  struct Reader : Sink {
    unsigned Wishes() const override { return kText | kHidden; }
    bool BeginForm(PlacedForm const& form) override { return !form.isPostScript; }
    void TakeText(ShownText const& text) override {
      text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point advance) {
        letters.Add(*text.state.text.font, code, glyph, advance);
      });
    }
    LetterText letters;
  } reader;
  WorkScope const scope;
  Interpreter interpreter(document, reader);
  QorObj const resources = document.Part<Pages>().Attribute(page, Names::Resources);
  ForEachLook(annotation,
              [&](Look const& look) { interpreter.RunForm(look.form, Interpreter::InitialState(), resources); });
  return reader.letters.All();
}

void ReadSurroundings(QorObj annotation) {
  constexpr int kMostLevels = 100;
  TypeOf(GetEntry(annotation, Names::Popup));
  QorObj field = annotation;
  for (int level = 0; level < kMostLevels && IsDictionary(field); level++) {
    CountItems(GetEntry(field, Names::Kids));
    field = GetEntry(field, Names::Parent);
  }
}

void RemoveAnnotations(QorObj page, std::vector<QorObj> const& annotations) {
  Tolerance const tolerance(page, Damage::Accept);
  SharedAnnotations& shared = Document::Of(page).Part<SharedAnnotations>();
  for (QorObj const annotation : annotations) {
    RemoveState(annotation);
    // Damaged files may list it more than once, and on other pages, too.
    for (QorObj place = page; place; place = shared.OtherPage(annotation, {page})) {
      for (int32_t index; (index = FindItem(GetEntry(place, Names::Annots), annotation)) >= 0;) {
        RemoveAnnotation(place, index);
      }
    }
  }
}
