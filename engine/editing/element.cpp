/*
 * Gives the elements of a page's content their behavior: measuring, moving, clipping, copying and
 * changing paths, texts, pictures, forms, shadings and containers. A change of the graphic state
 * goes to a fresh copy, since elements may share one, and takes a number from a rising counter.
 * LastEdit gathers the highest number from an element, its clip and its parts, so that it can be
 * compared with an earlier one. Boxes and character counts are kept until NoteEdit drops them, so
 * changes have to pass through it. BringResources equips what an element refers to before it goes
 * where other resources hold.
 */
#include "engine/editing/element.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <unordered_map>

#include "engine/base/names.h"
#include "engine/content/graphic_state.h"
#include "engine/content/new_resources.h"
#include "engine/content/spelling.h"
#include "engine/document/pages.h"
#include "engine/editing/records.h"
#include "engine/fonts/made_font.h"
#include "engine/images/image.h"
#include "engine/images/new_image.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"

namespace {

// One counter per thread, so numbers from different threads cannot be compared.
__thread uint64_t editCount;

template <class Parts>
uint64_t LastOf(uint64_t last, Parts const& parts) {
  for (auto const& part : parts) last = std::max(last, part->LastEdit());
  return last;
}

template <class Parts>
bool IsAnyInUse(Parts const& parts) {
  return std::any_of(parts.begin(), parts.end(), [](auto const& part) { return part->IsInUse(); });
}

// A caller who holds a pattern or color space can change it without any element hearing of it, so
// holding alone counts as use.
bool IsInUse(Color const& color) {
  if (color.Pattern() && color.Pattern()->IsHeldByCallers()) return true;
  return color.Space()->IsHeldByCallers() && TypeOf(color.Space()->Object()) != ObjectType::Name;  // that never change
}

// Nothing where it refers to other objects, which content cannot do.
std::optional<std::string> SpellDirect(QorObj object) {
  SpelledObject spelled = SpellObject(object);
  return spelled.hasReferences ? std::nullopt : std::optional(std::move(spelled.text));
}

// Forms, tiles and Type 3 fonts without resources of their own name those of the content around them. Elsewhere they
// get what they need of these.
void GiveResources(QorObj guest, QorObj around) {
  // Resources that the guest already has are left alone. The entry goes into the guest itself, so
  // whatever else shows the same object sees it, too.
  if (IsNull(guest) || HasEntry(guest, Names::Resources)) return;
  PutEntry(guest, Names::Resources, NeededResources(guest, around));
}

// What device colors mean on a page holds in its forms, too, but for those that say it themselves. Elsewhere, all do.
void GiveMeanings(QorObj form, DefaultSpaces const& meanings) {
  // Needs a form that already has a resource dictionary; without one nothing is added. A form with
  // a DefaultRGB of its own keeps it and may still get the other two.
  std::pair<Atom, Ref<ColorSpace>> const all[] = {
      {Names::DefaultGray, meanings.gray}, {Names::DefaultRGB, meanings.rgb}, {Names::DefaultCMYK, meanings.cmyk}};
  for (auto const& [key, space] : all) {
    // Read anew in each round, because the round before may have put a copy in place of the
    // resources.
    QorObj resources = GetEntry(form, Names::Resources), spaces = GetEntry(resources, Names::ColorSpace);
    if (!space || !IsDictionary(resources) || HasEntry(spaces, key)) continue;
    // Others may share them.
    resources = Copy(resources, GetStore(form), Indirect::No);
    spaces = IsDictionary(spaces) ? Copy(spaces, GetStore(form), Indirect::No) : NewDictionary({});
    PutEntry(spaces, key, space->Object());
    PutEntry(resources, Names::ColorSpace, spaces);
    PutEntry(form, Names::Resources, resources);
  }
}

// Texts have matrices of their own, so that callers do not see the space in which the width of their outlines counts.
// Letters that an outline makes bold are as bold in another text, unless callers set the width.
void ScaleLines(LineStyle& line, GraphicStateMarks setByCallers, double scale) {
  // A scale of zero, infinity or NaN, as flat matrices give, changes nothing, and one next to 1
  // keeps the numbers exactly as they were. With scale 2, a width of 0.5 becomes 1, and dashes 3
  // and 1 with phase 2 become 6 and 2 with phase 4.
  if (!std::isnormal(scale) || std::abs(scale - 1) < 1e-6) return;
  if (!Has(setByCallers, GraphicStateMarks::Width)) line.width *= scale;
  if (Has(setByCallers, GraphicStateMarks::Dash) || !line.dashes) return;
  // The list may be shared with other states, so a copy is scaled. The phase has to follow the
  // lengths, or the pattern would start elsewhere.
  std::vector<double> dashes = *line.dashes;
  for (double& length : dashes) length *= scale;
  line.dashes = MakeDashes(std::move(dashes));
  line.dashPhase *= scale;
}

// Without known resources there is nothing to bring, so that counts as being at home.
bool IsElsewhere(QorObj resources, QorObj home) { return resources && resources != home; }

}  // namespace

uint64_t EditCount() { return editCount; }
// Counts up before it returns, so the first edit is 1 and 0 is left for what was never edited.
uint64_t NewEdit() { return ++editCount; }

// ---- All kinds ------------------------------------------------------------------------------------------------------

GraphicState& Element::ChangeState() {
  // Comes first, so that an element that has gone is refused before its state changes. The new
  // state is a full copy: others that share the old one keep it. An element without a state starts
  // from the initial one.
  NoteEdit();
  auto changed = std::make_shared<GraphicState>(state ? *state : Interpreter::InitialState());
  state = changed;
  return *changed;
}

void Element::TakeState(CoreGraphicStateRecord const& record) {
  Element const* const source = FindCounted<Element>(record.source);
  // Calls the version of Element itself, not that of the source's kind: the record carries colors
  // and effects, so the source's fonts or streams need nothing here.
  if (source && source != this) source->Element::BringResources(origin.Resources());
  // Needs an element that has a state. The record is read into a copy, so the element stays as it
  // was should that fail.
  GraphicState changed = *state;
  FromRecord(record, changed, origin.state.get());
  if (type_ == ElementType::TextRun && source && source->type_ == type_)
    ScaleLines(changed.line, record.marks, source->state->matrix.MeanScale() / state->matrix.MeanScale());
  ChangeState() = std::move(changed);
  // Added to earlier marks, so what callers once set stays known as theirs.
  callersOwn |= record.marks;
}

void Element::BringResources(QorObj home) const {
  if (!state || !IsElsewhere(origin.Resources(), home)) return;
  // Tiles have content that can name resources; shadings have none and are passed over. The group
  // of a soft mask is content as well and gets the same.
  for (Color const* const color : {&state->fill, &state->stroke}) {
    bool const isTile = color->Pattern() && !color->Pattern()->IsShading();
    if (isTile) GiveResources(color->Pattern()->Object(), origin.Resources());
  }
  GiveResources(GetEntry(state->effects->softMask, Names::G), origin.Resources());
}

// The derived versions call this one first and then drop what they have cached.
void Element::NoteEdit() {
  if (isGone.value) Refuse("Changing an element that has gone from its page");
  lastEdit = NewEdit();
}

void ElementList::NoteEdit() {
  if (isGone) Refuse("Changing content that has gone from its page");
  lastEdit = NewEdit();
}

void Element::SetMatrix(Matrix const& matrix) { ChangeState().matrix = matrix; }

// Takes in the clip and the effects, because both can be changed through objects of their own
// without this element's NoteEdit.
uint64_t Element::LastEdit() const { return std::max({lastEdit, clip ? clip->LastEdit() : 0, LastEditOfEffects()}); }

// An indirect object in the store of the element's content counts as unedited here: the content
// merely refers to it, so a change there needs no new content. One from elsewhere counts with its
// own number.
uint64_t Element::LastEditOfEffects() const {
  if (!state || !state->effects->given) return 0;
  QorObj const object = state->effects->given->Object()->Object();
  if (IsNull(object)) return 0;  // gone with its document: it stays as it was
  bool const isSharedAnyway = origin.content && IsIndirect(object) && GetStore(object) == origin.content->store;
  return isSharedAnyway ? 0 : state->effects->given->LastEdit();
}

// Goes from the element to what hangs on it: the clip, the effects given by callers, and both
// colors. Without a state just the first two questions, about the element and its clip, can
// matter.
bool Element::IsInUse() const {
  if (IsHeldByCallers() || (clip && clip->IsInUse())) return true;
  if (!state) return false;
  auto const& effects = state->effects->given;
  return (effects && effects->Object()->IsHeldByCallers()) || ::IsInUse(state->fill) || ::IsInUse(state->stroke);
}

// Asks whether the parts are held, not whether they are in use, so it does not go on into clips of
// the parts. Runs are asked separately, since callers can hold one without its text.
bool ClipList::IsInUse() const {
  auto const isHeld = [](auto const& part) { return part->IsHeldByCallers(); };
  if (IsHeldByCallers() || std::any_of(elements.begin(), elements.end(), isHeld)) return true;
  return std::any_of(elements.begin(), elements.end(), [&isHeld](Ref<Element> const& element) {
    if (element->Type() != ElementType::Text) return false;
    auto const& runs = static_cast<TextElement const&>(*element).runs;
    return std::any_of(runs.begin(), runs.end(), isHeld);
  });
}

// Reads the field of each part rather than its LastEdit, so clips of clips are left out. A run's
// edit is not noted in its text, hence the inner loop.
uint64_t ClipList::LastEdit() const {
  uint64_t last = lastEdit;
  for (Ref<Element> const& element : elements) {
    last = std::max(last, element->lastEdit);
    if (element->Type() != ElementType::Text) continue;
    for (Ref<TextRun> const& run : static_cast<TextElement const&>(*element).runs) last = std::max(last, run->lastEdit);
  }
  return last;
}

// Copies the parts, too, so that changing them leaves the first list alone. The new list does not
// take over the edit number.
Ref<ClipList> ClipList::Clone() const {
  auto copy = MakeRef<ClipList>();
  for (Ref<Element> const& element : elements) copy->elements.push_back(element->Clone());
  return copy;
}

Ref<ClipList> const& Element::GetClip() {
  // A clip set by callers is returned as it is, even when it is null, which then means no clip.
  // Otherwise the list is built once from the state. Building it notes no edit, and
  // TextElement::Insert relies on that to recognize a clip that callers have changed.
  if (clip || hasOwnClip || !state || !state->clip) return clip;
  clip = MakeRef<ClipList>();
  // The chain leads from the newest part back to the oldest; the list is turned round at the end
  // to give the order in which they were set.
  for (ClipPart const* part = state->clip.get(); part; part = part->before.get()) {
    // Each part keeps the matrix that held when it was set, which may differ from the element's
    // own.
    GraphicState plain = Interpreter::InitialState(part->matrix);
    if (part->glyphs.empty()) {
      auto path = MakeRef<PathElement>();
      path->path = part->path;
      path->paint = part->isEvenOdd ? PaintOp::EvenOddFill : PaintOp::Fill;
      path->state = std::make_shared<GraphicState const>(std::move(plain));
      clip->elements.push_back(path);
    } else {
      auto text = MakeRef<TextElement>();
      for (ClipGlyph const& glyph : part->glyphs) {
        auto run = MakeRef<TextRun>();
        plain.text.font = glyph.font;
        // The size is already in the glyph's matrix, so 1 keeps it from counting twice.
        plain.text.size = 1;
        run->state = std::make_shared<GraphicState const>(plain);
        // Vertical glyphs hang from an origin of their own. The run has to begin there for its
        // glyph to land where the clip has it.
        Point const toStart = glyph.font->IsVertical() ? glyph.font->VerticalOf(glyph.code).origin : Point();
        run->matrix = run->textMatrix = Matrix::Move(toStart.x, toStart.y) * glyph.matrix;
        std::string code;
        // Highest byte first, as codes stand in strings: a code of two bytes with value 0x0141
        // gives 01, then 41.
        for (int i = glyph.code.size; i-- > 0;) code += static_cast<char>(glyph.code.value >> (8 * i));
        run->pieces.push_back({code, 0});
        text->Append(run);
      }
      clip->elements.push_back(text);
    }
  }
  std::reverse(clip->elements.begin(), clip->elements.end());
  return clip;
}

void Element::SetClip(Ref<ClipList> newClip) {
  clip = std::move(newClip);
  // Tells a null clip that was set from one not built yet; without it GetClip would bring back the
  // one in the state.
  hasOwnClip = true;
  NoteEdit();
}

// ---- Paths ----------------------------------------------------------------------------------------------------------

Box PathElement::Bounds() const {
  // Kept until NoteEdit, so whoever changes the path, the paint or the state must call that.
  if (bounds_) return *bounds_;
  Box box = Box::Empty();
  if (Has(paint, PaintOp::Fill) || Has(paint, PaintOp::EvenOddFill)) box = ::Bounds(path, state->matrix);
  if (Has(paint, PaintOp::Stroke)) box.Add(StrokeBounds(path, state->line, state->matrix));
  // A path that paints nothing still gets the box of its outline, so that it can be found. With
  // fill and stroke together the box covers both.
  if (paint == PaintOp::None) box = ::Bounds(path, state->matrix);
  bounds_ = box;
  return box;
}

void PathElement::NoteEdit() {
  Element::NoteEdit();
  bounds_.reset();
}

// ---- Texts ----------------------------------------------------------------------------------------------------------

std::array<Point, 4> CornersOf(Font const& font, FontCode code, Matrix const& glyph, BoxHeight height) {
  // For one line, an ascent of 1.9 counts as 1.2 and a descent of -0.8 as -0.5, because some fonts
  // state heights that would reach into neighboring lines. Other heights are taken as the font
  // gives them.
  constexpr double kHighest = 1.2, kLowest = -0.5;  // of the size: accents on capital letters, and those below others
  Font::Measures const& measures = font.GetMeasures();
  bool const isLimited = height == BoxHeight::OfOneLine && font.Type() != FontKind::Type3;  // whose space has any size
  double const ascent = isLimited ? std::min(measures.ascent, kHighest) : measures.ascent,
               descent = isLimited ? std::max(measures.descent, kLowest) : measures.descent;
  Matrix const upright = font.UprightBefore(glyph) * glyph;
  Point const top = upright({0, ascent}), bottom = upright({0, descent});
  Point const across = glyph.Direction({SeenWidthOf(font, code), 0});
  // TextRun::Bounds takes the corners apart by this order: top and bottom at the start, then both
  // at the end.
  return {top, bottom, top + across, bottom + across};
}

Box TextRun::Bounds() const {
  Box box = Box::Empty();
  if (!state->text.font) return box;
  Font::Measures const& measures = state->text.font->GetMeasures();
  // Slanted letters reach beyond their upright box. An angle of -12 degrees gives a slope of about
  // 0.21, so an ascent of 0.9 leans about 0.19 past the end, and a descent below zero goes back
  // before the start. The limit of 45 degrees keeps odd angles from making the box huge.
  double const slope = std::tan(std::clamp(-measures.italicAngle, -45.0, 45.0) * 3.14159265358979323846 / 180);
  Show([&](ShownText const& text) {
    text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
      auto const [top, bottom, topEnd, bottomEnd] = CornersOf(*state->text.font, code, glyph);
      Point const lean = glyph.Direction({slope * measures.ascent, 0}),
                  back = glyph.Direction({slope * measures.descent, 0});
      for (Point const corner : {top, bottom, topEnd, bottomEnd, topEnd + lean, bottom + back}) box.Add(corner);
    });
  });
  return box;
}

// A glyph of a Type 3 font is content, so it is read and measured like a page. The box is set in
// the last step, so it stays empty when reading fails.
Box BoxOfDrawnGlyph(Font const& font, FontCode code) {
  Box box = Box::Empty();
  Attempt([&] {
    ContentSource source = ContentSource::OfStream(font.ProcedureOf(code));
    // Resources of the font go before those the stream came with; a font that has none leaves
    // these in place.
    if (QorObj const resources = font.GlyphResources(); !IsNull(resources)) source.resources = resources;
    Document& document = Document::Of(font.ProcedureOf(code));
    box = ElementList::Read(document, std::move(source))->Bounds().Transformed(font.GlyphMatrix());
  });
  return box;
}

// Measures the outlines themselves, where Bounds goes by the heights and widths of the font. The
// boxes are keyed by the font's address, so they must not be used after a font has gone.
Box TextRun::Ink(GlyphBoxes& boxes) const {
  Box box = Box::Empty();
  if (!state->text.font) return box;
  Font const& font = *state->text.font;
  Show([&](ShownText const& text) {
    text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
      if (font.Type() == FontKind::Type3) {
        auto const [known, isNew] = boxes.try_emplace({&font, code.value});
        // Also kept when it is empty, so a glyph that cannot be read is tried once, not for each
        // letter.
        if (isNew) known->second = BoxOfDrawnGlyph(font, code);
        if (!known->second.IsEmpty()) box.Add(known->second.Transformed(glyph));
        return;
      }
      ::Path const* const outline = font.OutlineOf(font.GlyphOf(code));
      if (!outline) return;
      Matrix const place = Matrix::Scale(font.StretchOf(code), 1) * glyph;
      box.Add(::Bounds(*outline, place));
      if (!Strokes(state->text.mode)) return;
      LineStyle line = state->line;
      // The width counts in the space of the state, but StrokeBounds measures in that of the
      // glyph. With scales 1 and 12, a width of 2 becomes 1/6, which the glyph's matrix brings
      // back to 2. A flat glyph gives no finite width, and its stroke is skipped.
      line.width *= state->matrix.MeanScale() / place.MeanScale();  // as the outline counts
      if (std::isfinite(line.width)) box.Add(StrokeBounds(*outline, line, place));
    });
  });
  return box;
}

void TextRun::BringResources(QorObj home) const {
  Element::BringResources(home);
  Ref<Font> const& font = state->text.font;
  if (!font || font->Type() != FontKind::Type3) return;
  // A run that came from no content has no resources of its own, so the font has to tell which
  // ones it was found with.
  QorObj const around = origin.content ? origin.Resources() : font->ResourcesAround();
  if (IsElsewhere(around, home)) GiveResources(font->Dictionary(), around);
}

// The state keeps its matrix; MatrixInState later finds the text matrix that leads to the new
// place.
void TextRun::SetMatrix(Matrix const& newMatrix) {
  matrix = newMatrix;
  isMoved = true;
  NoteEdit();
}

Matrix TextRun::MatrixInState() const {
  // The text matrix and the state's matrix together must give the run's. With a state of scale 2
  // and a run moved to 100, 50, it scales by 0.5 and moves to 50, 25. An unmoved run, or a flat
  // state, keeps the matrix it was read with.
  std::optional<Matrix> const back = isMoved ? state->matrix.Inverse() : std::nullopt;
  return back ? matrix * *back : textMatrix;
}

void TextRun::NoteEdit() {
  Element::NoteEdit();
  ownBoxes_.clear();
  // The text counts characters and keeps those of one run, so it must hear of each change.
  if (holder.text) holder.text->HearOfChange(*this);
}

std::vector<TextRun::Character> TextRun::Characters() const {
  std::vector<Character> characters;
  if (!state->text.font) return characters;
  Show([&](ShownText const& text) {
    text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point advance) {
      characters.push_back({code, glyph, advance});
    });
  });
  return characters;
}

// The box is in units of the given space, not of the page. A flat space has no way back, so the
// box is then empty.
Box TextRun::BoxOf(std::vector<Character> const& characters, Matrix const& space, BoxHeight height) const {
  Box box = Box::Empty();
  std::optional<Matrix> const back = space.Inverse();
  if (!back) return box;
  for (auto const& [code, glyph, advance] : characters) {
    for (Point const corner : CornersOf(*state->text.font, code, glyph, height)) box.Add((*back)(corner));
  }
  return box;
}

// Measured in the run's own space and kept for each height. The reference must not be used beyond
// the next NoteEdit, which clears the boxes.
Box const& TextRun::OwnBox(BoxHeight height) const {
  auto const found = ownBoxes_.find(height);
  if (found != ownBoxes_.end()) return found->second;
  return ownBoxes_.emplace(height, BoxOf(Characters(), matrix, height)).first->second;
}

// Must agree with Characters, as places found by these counts are used as indexes there. Both give
// nothing without a font.
size_t TextRun::CountCharacters() const {
  size_t count = 0;
  if (Font const* const font = state->text.font.Get()) {
    for (Piece const& piece : pieces) count += font->CountCodes(piece.string);
  }
  return count;
}

// Keeps the first characters and returns the rest as a new run, which is not yet part of a text.
// With pieces AB and CD of single bytes and a cut at 3, AB stays whole, C stays, and D goes over.
Ref<TextRun> TextRun::CutOff(size_t first) {
  Ref<TextRun> const rest = MakeRef<TextRun>(*this);
  rest->pieces.clear();
  std::vector<Piece> kept;
  size_t index = 0;
  for (Piece const& piece : pieces) {
    std::string_view after = piece.string;
    for (; index < first && !after.empty(); index++) state->text.font->Next(after);
    std::string const before = piece.string.substr(0, piece.string.size() - after.size());
    // A piece that ends at the cut stays with its adjustment, so the advance below includes it.
    // Once the rest has begun, even empty pieces go there, to keep the order.
    if (after.empty() && rest->pieces.empty()) {
      kept.push_back(piece);
    } else {
      // The adjustment follows the whole piece, so it goes with the second half, and the first
      // gets none.
      if (!before.empty()) kept.push_back({before, 0});
      rest->pieces.push_back({std::string(after), piece.adjustment});
    }
  }
  pieces = std::move(kept);
  NoteEdit();

  // It begins where the run now ends.
  Show([&](ShownText const& shown) {
    // Has to be asked after the pieces are cut, since the advance is that of what was kept. It
    // counts in the run's space, hence the move before the matrix.
    Point const end = shown.Advance();
    rest->SetMatrix(Matrix::Move(end.x, end.y) * matrix);
  });
  return rest;
}

std::string TextRun::Codes() const {
  std::string codes;
  for (Piece const& piece : pieces) codes += piece.string;
  return codes;
}

Box TextElement::Bounds() const {
  Box box = Box::Empty();
  for (Ref<TextRun> const& run : runs) box.Add(run->Bounds());
  return box;
}

namespace {

// What leads from where something was to where it goes. Nothing can be told from what was flat.
Matrix Movement(Matrix const& from, Matrix const& to) {
  // From a place at 10 to one at 30 this moves by 20, whatever else is moved along.
  std::optional<Matrix> const back = from.Inverse();
  return back ? *back * to : to;
}

}  // namespace

void TextElement::SetMatrix(Matrix const& newMatrix) {
  // Found once, before any run moves. The same movement for each run keeps their places relative
  // to each other.
  Matrix const movement = Movement(GetMatrix(), newMatrix);
  for (Ref<TextRun> const& run : runs) run->SetMatrix(run->matrix * movement);
}

Ref<ClipList> const& TextElement::GetClip() {
  if (clip || hasOwnClip || runs.empty()) return clip;
  TextRun& first = *runs[0];
  // The first run speaks for the text. Runs with the same clip in their states get the same list,
  // so that a change made through the text reaches them, too; others keep theirs.
  clip = first.GetClip();
  if (!clip) return clip;
  for (Ref<TextRun> const& run : runs) {
    bool const isSame = !run->clip && !run->hasOwnClip && !first.hasOwnClip && run->state->clip == first.state->clip;
    if (isSame) run->clip = clip;
  }
  return clip;
}

void TextElement::SetClip(Ref<ClipList> newClip) {
  for (Ref<TextRun> const& run : runs) run->SetClip(newClip);
  Element::SetClip(std::move(newClip));
}

TextElement::~TextElement() {
  // Callers may hold runs longer than the text, and a run tells its holder of changes. The pointer
  // is cleared just where it still leads here.
  for (Ref<TextRun> const& run : runs) {
    if (run->holder.text == this) run->holder.text = nullptr;
  }
}

void TextElement::BringResources(QorObj home) const {
  for (Ref<TextRun> const& run : runs) run->BringResources(home);
}

void TextElement::ComeBack() {
  Element::ComeBack();
  for (Ref<TextRun> const& run : runs) run->ComeBack();
}

// Notes no edit, so it serves for building a text; Insert is the way for changes.
void TextElement::Append(Ref<TextRun> run) { Hold(runs.size(), std::move(run)); }

void TextElement::Insert(size_t index, Ref<TextRun> run) {
  // Resources come first, so a copy made next shares what was equipped. The copy is needed because
  // a run tells one holder of its changes and cannot stand in two texts.
  run->BringResources(origin.Resources());
  if (run->isInText) run = MakeRef<TextRun>(*run);
  // What a caller has set is for all runs. Else those of other texts keep theirs: beyond this one nobody would see
  // them.
  bool const isSet = hasOwnClip || (GetClip() && clip->LastEdit()), isNew = !run->origin.content && !run->hasOwnClip;
  // Lists are compared by identity, so a run that already shares the clip gets no needless edit. A
  // null clip that was set passes on as well.
  if ((isSet || (clip && isNew)) && run->GetClip() != clip) run->SetClip(clip);
  Hold(index, std::move(run));
  NoteEdit();
}

void TextElement::Remove(size_t index, size_t count) {
  // The text's clip comes from its first run, so it has to be fetched before that run may go.
  GetClip();
  auto const first = runs.begin() + index;
  for (auto run = first; run != first + count; ++run) {
    (*run)->isInText = false;
    (*run)->holder.text = nullptr;
  }
  if (areCounted_) {
    // Settles a count still open while the indexes hold; they shift with the removal.
    RunEnds();
    ends_.Remove(index, count);
  }
  runs.erase(first, first + count);
  lastChanged_ = index;
  // Characters are known by the address of their run, which a new run could get after this one is
  // freed.
  measured_ = nullptr;
  NoteEdit();
}

Ref<Element> TextElement::Clone() const {
  // The copy starts with the same runs, but those report to the first text. They are replaced by
  // copies, and the counts taken over are dismissed.
  auto copy = MakeRef<TextElement>(*this);
  copy->runs.clear();
  copy->areCounted_ = false;
  for (Ref<TextRun> const& run : runs) copy->Append(MakeRef<TextRun>(*run));
  return copy;
}

void TextElement::Hold(size_t index, Ref<TextRun> run) {
  bool const wereCounted = areCounted_;
  // A count still open belongs to the index before the insertion, so it is taken first.
  if (wereCounted) RunEnds();
  // Stays off until the new run is counted: should a step fail, the next RunEnds counts everything
  // anew.
  areCounted_ = false;
  TextRun& held = **runs.insert(runs.begin() + index, std::move(run));
  held.isInText = true;
  held.ComeBack();
  held.holder.text = this;
  if (wereCounted) ends_.Insert(index, held.CountCharacters());
  areCounted_ = wereCounted;
  lastChanged_ = index;
  measured_ = nullptr;
}

// Leaves the counting for later, so many changes to one run cost one count. Just one run can be
// open at a time; a change to another first settles the one before.
void TextElement::HearOfChange(TextRun const& run) {
  if (measured_ == &run) measured_ = nullptr;
  if (!areCounted_) return;
  size_t const index = IndexOf(run);
  if (index != lastChanged_) RunEnds();
  lastChanged_ = index;
  isLastCounted_ = false;
}

// Mostly it is the one changed last, or one beside it.
size_t TextElement::IndexOf(TextRun const& run) const {
  auto const isAt = [&](size_t index) { return index < runs.size() && runs[index].Get() == &run; };
  // From 5 it looks at 5, 6, 4, 7, 3 and so on. The run must be in this text, or the search would
  // not end.
  for (size_t way = 0;; way++) {
    if (isAt(lastChanged_ + way)) return lastChanged_ + way;
    if (way <= lastChanged_ && isAt(lastChanged_ - way)) return lastChanged_ - way;
  }
}

// Counts all runs the first time, then just the one left open by HearOfChange, and otherwise
// returns what is there.
Ends const& TextElement::RunEnds() {
  if (!areCounted_) {
    ends_.Clear();
    for (Ref<TextRun> const& run : runs) ends_.Insert(ends_.Count(), run->CountCharacters());
  } else if (!isLastCounted_) {
    ends_.SetLength(lastChanged_, runs[lastChanged_]->CountCharacters());
  }
  areCounted_ = isLastCounted_ = true;
  return ends_;
}

TextElement::CharacterPlace TextElement::FindCharacter(size_t index) {
  Ends const& ends = RunEnds();
  // With runs of 3 and 4 characters, index 5 is the third character of the second run, and 7 is
  // refused as beyond the end.
  size_t const run = ends.Find(index);
  if (run == ends.Count()) Fail(EngineError::BadIndex);
  return {run, index - ends.StartOf(run)};
}

TextRun::Character const& TextElement::At(CharacterPlace place) {
  TextRun const* const run = runs[place.run].Get();
  // Characters of one run are kept, so going through a text in order measures each run once. The
  // reference lasts until another run is asked for or changed.
  if (measured_ != run) {
    characters_ = run->Characters();
    measured_ = run;
  }
  return characters_[place.index];
}

void TextElement::SplitBefore(CharacterPlace place) {
  // The run is cut before Hold starts, so Hold finds it shortened and settles its count before the
  // rest goes in behind it. A place at the start of a run needs no split.
  if (place.index) Hold(place.run + 1, runs[place.run]->CutOff(place.index));
}

uint64_t TextElement::LastEdit() const { return LastOf(Element::LastEdit(), runs); }
bool TextElement::IsInUse() const { return Element::IsInUse() || IsAnyInUse(runs); }

// ---- Things ---------------------------------------------------------------------------------------------------------

Image ImageElement::Read() {
  return stream ? Image::Of(stream, Resources()) : Image::Of(Dictionary(), inlineData, Resources());
}

Image ImageElement::Describe() { return stream ? Image::Describe(stream, Resources()) : Read(); }

QorObj ImageElement::Dictionary() {
  if (stream) return stream;
  // Made from the text once and then kept, so repeated calls give the same object.
  if (!inlineDictionary) inlineDictionary = NewFromText(entries);
  return inlineDictionary;
}

QorObj ImageElement::Membership() const { return GetEntry(stream, Names::OC); }

// Some files name the color space of a picture as inline images do.
void ImageElement::BringResources(QorObj home) const {
  Element::BringResources(home);
  if (!stream || !named || !IsElsewhere(origin.Resources(), home)) return;
  Atom const name = GetName(GetEntry(stream, Names::ColorSpace));
  // The name means something just in the resources it was read with, so the space itself takes its
  // place. Names not found there, as those of device spaces may be, stay.
  QorObj const own = GetEntry(GetEntry(named, Names::ColorSpace), name);
  if (!IsNull(own)) PutEntry(stream, Names::ColorSpace, own);
}

Ref<Element> ImageElement::Clone() const {
  // Set before copying, so the copy has it, too: both share the stream, and whichever changes
  // first must take one of its own.
  hasClones = true;
  return MakeRef<ImageElement>(*this);
}

// An inline image cannot hold all that callers may ask for, so it becomes an object first.
QorObj ImageElement::StreamToChange() {
  // A stream without clones is handed out as it is, and no edit is noted for it here.
  if (!stream) {
    SetStream(NewImage(TemporaryStore().Handle(), Read()));
  } else if (hasClones) {
    SetStream(Copy(stream, GetStore(stream), Indirect::Yes));
  }
  return stream;
}

void ImageElement::SetStream(QorObj newStream) {
  stream = newStream;
  // The new stream belongs to this element alone, so the next change can use it directly. The
  // inline parts go, since they would describe the old picture.
  hasClones = false;
  entries.clear();
  inlineData.clear();
  inlineDictionary = {};
  NoteEdit();
}

Box FormElement::Bounds() const {
  if (Type() == ElementType::PostScript) return Box::Empty();
  std::optional<Box> const box = ReadBox(GetEntry(stream, Names::BBox));
  // A box flat in one direction still counts; one without any size shows nothing.
  bool const showsNothing = !box || (box->Width() == 0 && box->Height() == 0);
  return showsNothing ? Box::Empty() : box->Transformed(GetMatrix());
}

void FormElement::SetMatrix(Matrix const& newMatrix) {
  // The form's own matrix applies before that of the state, so it is taken out of the wanted one:
  // with 2 in the form and 6 wanted, the state gets 3. A flat one cannot be taken out, and the
  // state gets all of it.
  std::optional<Matrix> const own = matrix.Inverse();
  Element::SetMatrix(own ? *own * newMatrix : newMatrix);
}

Box ShadingElement::Bounds() const {
  constexpr double kFarthest = 32767;  // as callers know it
  std::optional<Box> const own = ReadBox(GetEntry(shading, Names::BBox));
  // A shading without a box of its own paints as far as its clip lets it, so it starts from the
  // widest area and is cut down below.
  Box box = own ? own->Transformed(GetMatrix()) : Box{-kFarthest, -kFarthest, kFarthest, kFarthest};
  // A clip set by callers replaces the one in the state, and a null one sets no limit.
  if (hasOwnClip) {
    for (Ref<Element> const& part : clip ? clip->elements : TwoEndedVector<Ref<Element>>()) {
      box = box.Intersection(part->Bounds());
    }
  } else if (state->clip) {
    box = box.Intersection(state->clip->box);
  }
  return box.IsEmpty() ? Box::Empty() : box;
}

QorObj FormElement::Membership() const { return GetEntry(stream, Names::OC); }

void FormElement::MixAsWhole() {
  // Mixing as a whole needs a transparency group. One that is there stays, with whatever it says
  // of its own.
  if (!HasEntry(stream, Names::Group)) PutEntry(stream, Names::Group, NewFromText("<</S/Transparency>>"));
}

void FormElement::BringResources(QorObj home) const {
  Element::BringResources(home);
  // Comes before the meanings of colors, because GiveMeanings passes over forms without resources.
  if (IsElsewhere(resources, home)) GiveResources(stream, resources);
  if (state->defaults && IsElsewhere(origin.Resources(), home)) GiveMeanings(stream, *state->defaults);
}

// ---- Containers -----------------------------------------------------------------------------------------------------

ContainerElement::ContainerElement(ElementType type) : Element(type), content(MakeRef<ElementList>()) {}

Box ContainerElement::Bounds() const { return content->Bounds(); }

void ContainerElement::SetMatrix(Matrix const& newMatrix) {
  std::unordered_set<Element const*> moved;
  Move(Movement(matrix, newMatrix), moved);
  // Set again exactly: after a flat matrix the movement alone would not lead there, and rounding
  // would add up.
  matrix = newMatrix;
}

// Callers may put an element, or a content, into several places.
void ContainerElement::Move(Matrix const& movement, std::unordered_set<Element const*>& moved) {
  matrix = matrix * movement;
  for (Ref<Element> const& element : content->elements) {
    // An element that is found twice must not move twice. Nested containers are remembered in the
    // same set.
    if (!moved.insert(element.Get()).second) continue;
    if (auto* const container = dynamic_cast<ContainerElement*>(element.Get())) {
      container->Move(movement, moved);
    } else {
      element->SetMatrix(element->GetMatrix() * movement);
    }
  }
}

bool ContainerElement::IsLayer() const { return tag == Names::OC; }

// In a layer the properties are the membership; elsewhere it is kept apart. A layer without one
// would be a mark that says nothing, so its tag goes, too.
void ContainerElement::SetMembership(QorObj newMembership) {
  (IsLayer() ? properties : membership) = newMembership;
  if (IsNull(newMembership) && IsLayer()) tag = Atom::None;
  NoteEdit();
}

void ContainerElement::SetTag(Atom newTag) {
  bool const wasLayer = IsLayer();
  tag = newTag;
  // Keeps the membership when a container becomes a layer or stops being one: from a layer with
  // properties P to another tag, P becomes the membership. If the other place is taken, nothing is
  // swapped, so neither is lost.
  if (wasLayer != IsLayer() && IsNull(wasLayer ? membership : properties)) std::swap(membership, properties);
  NoteEdit();
}

Ref<Element> ContainerElement::Clone() const {
  auto copy = MakeRef<ContainerElement>(*this);
  copy->content = content->Clone();
  copy->isCopy = true;
  // Asking for the entries first takes over changes made to the object. Without its own object, a
  // later change to the properties of one would show in both.
  if (!copy->InlineEntries().empty()) copy->properties = QorObj();  // it gets its own
  return copy;
}

void ContainerElement::ComeBack() {
  Element::ComeBack();
  content->isGone = false;
  for (Ref<Element> const& element : content->elements) element->ComeBack();
}

void ContainerElement::BringResources(QorObj home) const {
  for (Ref<Element> const& element : content->elements) element->BringResources(home);
}

uint64_t ContainerElement::LastEdit() const {
  // Called for its effect: it compares the properties with their last text and notes an edit if
  // they differ.
  InlineEntries();
  return std::max({Element::LastEdit(), content->LastEdit(), propertiesEdit_});
}

bool ContainerElement::IsInUse() const {
  // An object made from inline properties that someone else holds, too, can change at any time
  // without notice.
  bool const isEdited = !inlineEntries.empty() && HoldersOf(properties) > 1;
  return isEdited || Element::IsInUse() || content->IsInUse();
}

QorObj ContainerElement::Properties() {
  if (!inlineEntries.empty() && IsNull(properties)) {
    properties = NewFromText(inlineEntries);
    // Taken from the new object, not from the text it came from, so that mere differences in
    // spelling do not pass for an edit.
    seen_ = SpellDirect(properties).value_or("");
  }
  return properties;
}

std::string const& ContainerElement::InlineEntries() const {
  if (inlineEntries.empty() || IsNull(properties)) return inlineEntries;
  // Callers change the object directly, so comparing its text is how a change is found. If it now
  // refers to other objects, the text becomes empty, and from then on the properties are no longer
  // treated as inline.
  std::string const now = SpellDirect(properties).value_or("");
  if (now != seen_) {
    inlineEntries = seen_ = now;
    propertiesEdit_ = NewEdit();
  }
  return inlineEntries;
}

// ---- Lists ----------------------------------------------------------------------------------------------------------

Ref<ElementList> ElementList::Clone() const {
  // Resources and default spaces are taken over, but not the source or the edit number, so the
  // copy is content of its own.
  auto copy = MakeRef<ElementList>();
  for (Ref<Element> const& element : elements) copy->elements.push_back(element->Clone());
  copy->resources = resources;
  copy->defaults = defaults;
  return copy;
}

Box ElementList::Bounds() const {
  Box box = Box::Empty();
  for (Ref<Element> const& element : elements) box.Add(element->Bounds());
  return box;
}

uint64_t ElementList::LastEdit() const { return LastOf(lastEdit, elements); }
bool ElementList::IsInUse() const { return IsHeldByCallers() || IsAnyInUse(elements); }

Ref<ColorSpace> ElementList::DefaultSpace(Atom key) {
  // A missing space is remembered as well, so the resources are searched once for each key, and a
  // space set by callers is never replaced from them.
  auto const [place, isNew] = defaults.try_emplace(key);
  QorObj const object = isNew ? GetEntry(GetEntry(resources, Names::ColorSpace), key) : QorObj();
  if (!IsNull(object)) place->second.space = ColorSpace::From(object);
  return place->second.space;
}

void ElementList::SetDefaultSpace(Atom key, Ref<ColorSpace> space) {
  NoteEdit();
  defaults[key] = {std::move(space), true};
}

// A list holds itself, too. Content placed within itself would send the recursive methods here
// round without end, which this can tell beforehand.
bool ElementList::Holds(ElementList const& other) const {
  if (this == &other) return true;
  return std::any_of(elements.begin(), elements.end(), [&](Ref<Element> const& element) {
    auto const* const container = dynamic_cast<ContainerElement const*>(element.Get());
    return container && container->content->Holds(other);
  });
}

// In the order of the content, with one shown twice listed twice. Containers are entered, the
// content of forms is not.
std::vector<QorObj> ElementList::Forms() const {
  std::vector<QorObj> forms;
  for (Ref<Element> const& element : elements) {
    if (auto const* const container = dynamic_cast<ContainerElement const*>(element.Get())) {
      std::vector<QorObj> const inner = container->content->Forms();
      forms.insert(forms.end(), inner.begin(), inner.end());
    } else if (element->Type() == ElementType::Form) {
      forms.push_back(static_cast<FormElement const&>(*element).stream);
    }
  }
  return forms;
}

void ElementList::MoveTo(QorObj owner, QorObj newResources) {
  // New resources hold for the list even if it was not read from a source. A source must follow in
  // all its parts, or owner, resources and store would disagree.
  resources = newResources;
  if (!source) return;
  source->source.owner = owner;
  source->source.resources = newResources;
  source->resources = newResources;
  source->store = GetStore(owner);
}

// A list without containers has 0 levels, and a container within a container makes 2.
int ElementList::Levels() const {
  int levels = 0;
  for (Ref<Element> const& element : elements) {
    auto const* const container = dynamic_cast<ContainerElement const*>(element.Get());
    if (container) levels = std::max(levels, 1 + container->content->Levels());
  }
  return levels;
}

// ---- Strokes --------------------------------------------------------------------------------------------------------

namespace {

// Walks along the path in its own space and adds what the pen covers.
class StrokeMeasure {
 public:
  // Keeps references to the style and the matrix, so both must outlive it. Points stay in the
  // path's space until they are added, because an uneven matrix distorts the pen as well.
  StrokeMeasure(LineStyle const& line, Matrix const& matrix) : line_(line), matrix_(matrix), half_(line.width / 2) {}

  void Move(Point p) {
    EndLine();
    start_ = last_ = p;
  }
  void Line(Point p) {
    Point const way = p - last_;
    double const length = std::hypot(way.x, way.y);
    // A line without length counts as a dot unless the subpath already has a direction. A real
    // line after it makes it an ordinary line again.
    isDot_ = length == 0 && !hasDirection_;
    if (length == 0) return;
    Point const direction = way * (1 / length);
    if (hasDirection_) {
      AddJoin(last_, direction_, direction);
    } else {
      firstDirection_ = direction;
    }
    // Half a width to each side: from 0, 0 to 10, 0 with width 2 this adds 1 above and below at
    // both ends.
    Point const side = Point{-direction.y, direction.x} * half_;
    for (Point const end : {last_, p}) AddPoint(end + side), AddPoint(end - side);
    direction_ = direction;
    hasDirection_ = true;
    last_ = p;
  }
  void Curve(Point p, Point q, Point end) {
    constexpr int kSteps = 16;
    // Each chord moves the last point on, so the start of the curve has to be kept.
    Point const start = last_;
    for (int i = 1; i <= kSteps; i++) {
      double const t = static_cast<double>(i) / kSteps, u = 1 - t;
      Line(start * (u * u * u) + p * (3 * u * u * t) + q * (3 * u * t * t) + end * (t * t * t));
    }
  }
  void Close() {
    Line(start_);
    // A closed line has a join where it began instead of two caps; clearing the direction keeps
    // EndLine from adding them. A closed dot stays a dot.
    if (hasDirection_) AddJoin(start_, direction_, firstDirection_);
    hasDirection_ = false;
    last_ = start_;
  }
  Box Result() {
    EndLine();
    return box_;
  }

 private:
  void AddPoint(Point p) { box_.Add(matrix_(p)); }

  void AddRound(Point p) {
    Point const center = matrix_(p);
    // The round pen becomes an ellipse under the matrix, and these are its half width and height.
    // A turn leaves them as they are; a scale of 2 doubles them.
    double const x = std::hypot(matrix_.a, matrix_.c) * half_, y = std::hypot(matrix_.b, matrix_.d) * half_;
    box_.Add(Box{center.x - x, center.y - y, center.x + x, center.y + y});
  }

  void AddCap(Point p, Point outward) {
    // Flat caps add nothing, as the sides of the line already reach its end. Square ones go half a
    // width further: from 10, 0 to 11 at a half of 1.
    if (line_.cap == LineCap::Round) AddRound(p);
    if (line_.cap != LineCap::Square) return;
    Point const corner = p + outward * half_, side = Point{-outward.y, outward.x} * half_;
    AddPoint(corner + side);
    AddPoint(corner - side);
  }

  void AddJoin(Point p, Point in, Point out) {
    if (line_.join == LineJoin::Round) AddRound(p);
    if (line_.join != LineJoin::Miter) return;
    // The tip lies against the turn, half a width divided by the cosine of half the turn away.
    double const cosine = std::sqrt(std::max(0.0, (1 + in.x * out.x + in.y * out.y) / 2));
    // A line that turns straight back would have an endless tip. Beyond the limit the corner is
    // cut off, and the sides of both lines cover that.
    if (cosine < 1e-6 || 1 / cosine > line_.miterLimit) return;
    Point const bend = in - out;
    double const length = std::hypot(bend.x, bend.y);
    // Going straight on gives no bend to divide by, and no tip either.
    if (length > 1e-9) AddPoint(p + bend * (half_ / cosine / length));
  }

  void EndLine() {
    if (hasDirection_) {
      AddCap(start_, firstDirection_ * -1);
      AddCap(last_, direction_);
    } else if (isDot_) {
      // A dot has no direction, so its caps go left and right. Flat caps leave it unseen.
      for (double const way : {-1, 1}) AddCap(start_, {way, 0});
    }
    // Makes a second call harmless, as when Result follows a Close.
    hasDirection_ = isDot_ = false;
  }

  LineStyle const& line_;
  Matrix const& matrix_;
  double const half_;
  Box box_ = Box::Empty();
  Point start_, last_, firstDirection_, direction_;
  bool hasDirection_ = false;
  bool isDot_ = false;  // a line without length, of which only caps are seen
};

}  // namespace

Box StrokeBounds(Path const& path, LineStyle const& line, Matrix const& matrix) {
  StrokeMeasure measure(line, matrix);
  // The segments come with the identity matrix, since the measure applies the real one itself.
  // Dashes are not looked at: the box is that of the unbroken line.
  ForEachSegment(path, Matrix(), measure);
  return measure.Result();
}
