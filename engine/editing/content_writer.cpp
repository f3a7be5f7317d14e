#include "engine/editing/content_writer.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>

#include "engine/base/names.h"
#include "engine/content/explicit_colors.h"
#include "engine/content/graphic_state.h"
#include "engine/content/inline_image.h"
#include "engine/content/new_resources.h"
#include "engine/content/spelling.h"
#include "engine/editing/mark_numbers.h"
#include "engine/editing/records.h"
#include "engine/editing/state_paths.h"
#include "engine/fonts/made_font.h"
#include "engine/images/image.h"
#include "engine/images/new_image.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"
#include "engine/writing/spelling.h"

namespace {

// Its values are other ones than any that can be wanted.
GraphicState UnknownState() {
  constexpr double kNone = std::numeric_limits<double>::quiet_NaN();
  GraphicState state = Interpreter::InitialState();
  state.fill = state.stroke = Color(ColorSpace::Named(Names::Pattern));
  state.line = {kNone, static_cast<LineCap>(-1), static_cast<LineJoin>(-1), kNone, kNone, nullptr};
  state.flatness = kNone;
  state.intent = Atom::Empty;
  state.text.characterSpacing = state.text.wordSpacing = state.text.scale = state.text.rise = kNone;
  state.text.mode = static_cast<TextRenderMode>(-1);
  return state;
}

class Composer {
 public:
  Composer(Document& target, ElementList const& content, NewContentPlace place, size_t usualSize)
      : document_(target),
        store_(target.Store().Handle()),
        resources_(target, content.resources),
        home_(content.resources),
        place_(place),
        marks_(content, place.owner) {
    if (content.source && content.source->source.owner == place.owner) around_ = content.source->around;
    out_.reserve(usualSize);
  }

  void Write(ElementList const& list) { WriteList(list, nullptr); }
  std::string Finish();
  NewResources& Resources() { return resources_; }
  CopiesOfThings TakeCopies() { return std::move(copies_); }
  OriginalThings TakeOriginals() { return std::move(originals_); }
  std::vector<CarriedMarks::Mark> TakeMarks() { return std::move(carried_); }
  std::set<int32_t> TakeRetold() { return std::move(retold_); }
  // What has not been copied of the text that was read. Its operators are whole.
  std::string LeftOf(std::string_view text) const;

 private:
  void Put(std::string_view text) {
    out_ += text;
    out_ += '\n';
  }
  std::string NameOf(ResourceKind kind, QorObj object) { return resources_.NameOf(kind, object, meanings_); }
  // The operator that draws a form or picture.
  std::string SpellThing(Element const& element, QorObj stream) {
    return NameOf(ResourceKind::XObject, BringThing(element, stream)) + " Do";
  }
  QorObj BringThing(Element const& element, QorObj stream);
  // The operator that chooses the run's font.
  std::string SpellFont(TextRun const& run) {
    TextState const& text = run.state->text;
    return NameOf(ResourceKind::Font, UseFont(store_, *text.font, run.Codes())) + ' ' + SpellNumber(text.size) + " Tf";
  }

  void GoTo(std::shared_ptr<ReadContent const> const& source, StateStep const* step);
  void GoToStart();
  StatePaths& PathsOf(ReadContent const& source) { return paths_.try_emplace(&source, source).first->second; }
  void CloseSave();
  std::string Translate(std::string_view text, QorObj resources);  // from their names to the new ones

  // `next` is what follows, whatever it lies in; null: nothing.
  void WriteList(ElementList const& list, Element const* next);
  size_t CountToCopy(ElementList const& list, size_t first) const;
  size_t CopyStretch(ElementList const& list, size_t first);
  void WriteElement(Element const& element, Element const* next);

  // Sets up the state in which an element is to be painted, within a "q" that End closes.
  enum class Frame : uint8_t {
    New,      // a "q" at the start of everything: nothing is left of the source's text state
    Added,    // a "q" more than the source has there
    Sources,  // the source's, since nothing else follows in it: so content does not grow each time that it is changed
  };
  Frame Begin(Element const& element, Matrix const& matrix, Element const* next);
  void End(Frame frame);
  void WriteClip(ClipList const& clip);
  void WriteClipAround();
  // Whether the element was read from content that begins in the same state.
  bool BeginsAlike(Origin const& origin) const {
    if (place_.start == StartState::Inherited) return origin.content && origin.Owner() == place_.owner;
    return TypeOf(origin.Owner()) != ObjectType::Stream;
  }
  Settings MustSay(Element const& element, Frame frame);
  QorObj DictionaryOf(Effects const& effects);
  void ChangeState(GraphicState const& wanted, Matrix matrix);
  void WriteMatrix(Matrix const& matrix);
  void WriteColor(Color const& color, bool isStroke);
  void WritePath(Path const& path, Matrix const& matrix);
  QorObj ExplicitStreamOf(ImageElement const& inlineImage);
  void WriteText(TextElement const& text, Element const* next);
  TextElement const* LoneText(ElementList const& list);
  bool MayFollow(TextRun const& before, TextRun const& run);
  void WriteRuns(Ref<TextRun> const* first, Ref<TextRun> const* end, Element const* next,
                 ContainerElement const* mark = nullptr);  // around the text object alone
  void ShowRun(TextRun const& run, TextState const& wanted, Matrix const& matrix);
  void WriteTextMatrix(Matrix const& matrix);
  void WriteContainer(ContainerElement const& container, Element const* next);
  void BeginMark(ContainerElement const& container);
  void EndMark(ContainerElement const& container);
  void WriteFramed(ContainerElement const& container, Element const* next);

  Document& document_;
  QorDoc const store_;
  NewResources resources_;
  QorObj const home_;
  NewContentPlace const place_;
  CopiesOfThings copies_;
  OriginalThings originals_;
  MarkNumbers marks_;
  std::vector<CarriedMarks::Mark> carried_;
  std::set<int32_t> retold_;
  GraphicState const initial_ = Interpreter::InitialState(), unknown_ = UnknownState();
  GraphicState around_ = initial_;            // in which the content begins, as far as anybody knows
  GraphicState written_;                      // of the element on its way, as the operators so far set it; "Q" ends it
  std::map<std::string, QorObj> madeStates_;  // dictionaries of effects, by what they say
  DefaultSpaces const* meanings_ = nullptr;   // of its device colors, where it has come among other resources
  std::string out_;
  // Of the last run in a text object, as it was wanted and as it is spelled.
  struct TextMatrix {
    Matrix wanted, spelled;
    int steps = 0;  // since it was written whole
  };
  std::optional<TextMatrix> textMatrix_;
  bool needsFrame_ = false;         // a "q" and "Q" around everything
  ClipList const* clip_ = nullptr;  // of the innermost container that has a "q" and "Q" of its own
  int frames_ = 0;                  // such containers around this place

  std::shared_ptr<ReadContent const> source_;  // null: at the start
  StateStep const* now_ = nullptr;             // the state in which the new content is, among those of the source
  std::map<ReadContent const*, StatePaths> paths_;

  ReadContent const* copiedFrom_ = nullptr;  // the first source of which stretches have been copied, and these
  std::vector<Range> copied_;
};

// ---- From state to state --------------------------------------------------------------------------------------------
//
// The states of a source are a tree: each operator leads on from the state before it, and "Q" back to where its "q"
// stands. A, B and C are painted:
//
//   1 w  q 2 w A Q  q 3 w B 4 w C Q        1 w ─┬─ q ── 2 w               A
//                                               └─ q ── 3 w ── 4 w        B at 3 w, C at 4 w
//
// Elements may come in any order. On the way to the next one's state, only "Q" leads back, which may be too far: then
// what it has undone is said once more.
//
//   from A to C    Q  q 4 w    back to where both ways part; 3 w would be overridden
//   from C to B    Q  q 3 w    4 w can't be taken back alone
//   to another source, or before 1 w: all saves are closed, and everything begins anew (GoToStart)

std::string Composer::Translate(std::string_view text, QorObj resources) {
  if (resources == home_) return std::string(text);
  return RenameResources(text, [&](ResourceKind kind, std::string_view name) {
    if (resources && IsNull(resources)) Refuse("Writing what the resources of a closed document mean");
    QorObj const category = GetEntry(resources, CategoryOf(kind));
    QorObj const object = GetEntry(category, KeyIn(category, syntax::Lexer(name).Next().Bytes()));
    return IsNull(object) ? std::string(name) : NameOf(kind, object);
  });
}

void Composer::CloseSave() {
  Put("Q");
  now_ = now_->save->before;
}

void Composer::GoToStart() {
  if (!source_) return;
  while (now_->save) CloseSave();
  if (now_->kind != StateStep::Kind::Start) {  // the outermost state was changed
    Put("Q\nq");
    if (!frames_) needsFrame_ = true;
    WriteClipAround();
  }
  source_ = {};
  now_ = nullptr;
}

void Composer::GoTo(std::shared_ptr<ReadContent const> const& source, StateStep const* step) {
  if (source_ != source) {
    GoToStart();
    source_ = source;
    now_ = &source->steps.front();
  }
  while (!now_->LeadsTo(*step)) {
    if (!now_->save) {
      GoToStart();
      return GoTo(source, step);
    }
    CloseSave();
  }
  auto steps = PathsOf(*source).Between(*now_, *step);
  if (!steps) {
    now_->save ? CloseSave() : GoToStart();
    return GoTo(source, step);
  }
  for (StateStep const* const next : *steps) {
    Put(Translate(next->text, source->source.resources));
    if (next->kind == StateStep::Kind::ClipPath) Put("n");
  }
  now_ = step;
}

// ---- Lists ----------------------------------------------------------------------------------------------------------

void Composer::WriteList(ElementList const& list, Element const* next) {
  for (size_t i = 0; i < list.elements.size();) {
    size_t const copied = CopyStretch(list, i);
    if (!copied) WriteElement(*list.elements[i], i + 1 < list.elements.size() ? list.elements[i + 1].Get() : next);
    i += std::max<size_t>(copied, 1);
  }
}

// Elements that follow each other as they did in the source are copied with all that stands between them.
size_t Composer::CountToCopy(ElementList const& list, size_t first) const {
  Origin const& begin = list.elements[first]->origin;
  if (begin.copyBegin == Origin::kNowhere || begin.content->source.resources != home_) return 0;
  if (!BeginsAlike(begin)) return 0;
  size_t count = 0;
  for (size_t i = first; i < list.elements.size(); i++) {
    Element const& element = *list.elements[i];
    if (i > first && !element.origin.Follows(list.elements[i - 1]->origin)) break;
    if (element.LastEdit() || !marks_.MayCopy(element)) break;
    if (element.origin.copyEnd != Origin::kNowhere) count = i - first + 1;
  }
  return count;
}

// Answers how many.
size_t Composer::CopyStretch(ElementList const& list, size_t first) {
  size_t const count = CountToCopy(list, first);
  if (!count) return 0;
  Origin const &begin = list.elements[first]->origin, &end = list.elements[first + count - 1]->origin;
  ReadContent const& content = *begin.content;
  GoTo(begin.content, begin.copySetup);
  size_t place = begin.copyBegin;
  for (Range const hole : content.superfluous) {
    if (hole.begin < place || hole.end > end.copyEnd) continue;
    out_ += content.TextOf({place, hole.begin});
    place = hole.end;
  }
  Put(content.TextOf({place, end.copyEnd}));
  for (size_t i = first; i < first + count; i++) marks_.NoteCopied(*list.elements[i]);
  if (!copiedFrom_) copiedFrom_ = &content;
  if (copiedFrom_ == &content) copied_.push_back({begin.copyBegin, end.copyEnd});
  now_ = end.after;
  return count;
}

void Composer::WriteElement(Element const& element, Element const* next) {
  switch (element.Type()) {
    case ElementType::Container:
    case ElementType::Group:
      return WriteContainer(static_cast<ContainerElement const&>(element), next);
    case ElementType::Text:
      return WriteText(static_cast<TextElement const&>(element), next);
    case ElementType::Path: {
      auto const& path = static_cast<PathElement const&>(element);
      Frame const frame = Begin(path, path.GetMatrix(), next);
      WritePath(path.path, Matrix());
      bool const strokes = Has(path.paint, PaintOp::Stroke);
      if (Has(path.paint, PaintOp::EvenOddFill)) {
        Put(strokes ? "B*" : "f*");
      } else if (Has(path.paint, PaintOp::Fill)) {
        Put(strokes ? "B" : "f");
      } else {
        Put(strokes ? "S" : "n");
      }
      return End(frame);
    }
    case ElementType::Image: {
      auto const& image = static_cast<ImageElement const&>(element);
      Frame const frame = Begin(image, image.GetMatrix(), next);
      if (image.stream) {
        Put(SpellThing(image, image.stream));
      } else if (QorObj const stream = meanings_ ? ExplicitStreamOf(image) : QorObj()) {
        Put(NameOf(ResourceKind::XObject, stream) + " Do");
      } else {
        std::string const entries = image.entries.substr(2, image.entries.size() - 4);
        std::string opening = Translate("BI" + entries + "EI", image.Resources());  // data may look like names
        opening.replace(opening.size() - 2, 2, "ID ");
        Put(opening + image.inlineData + "\nEI");
      }
      return End(frame);
    }
    case ElementType::Form:
    case ElementType::PostScript: {
      auto const& form = static_cast<FormElement const&>(element);
      Frame const frame = Begin(form, form.Element::GetMatrix(), next);
      Put(SpellThing(form, form.stream));
      return End(frame);
    }
    case ElementType::Shading: {
      auto const& shading = static_cast<ShadingElement const&>(element);
      Frame const frame = Begin(shading, shading.GetMatrix(), next);
      Put(NameOf(ResourceKind::Shading, shading.shading) + " sh");
      return End(frame);
    }
    default:
      Origin const& origin = element.origin;
      if (!origin.HasNames()) return;
      GoTo(origin.content, origin.setup);
      Put(Translate(origin.content->TextOf(origin.range), origin.content->source.resources));
  }
}

QorObj Composer::BringThing(Element const& element, QorObj stream) {
  if (IsNull(stream) || GetStore(stream) == store_) return stream;
  uint64_t const handle = const_cast<Element&>(element).Handle();  // the stream is another one when its document closes
  HeldObject& copy = copies_[handle];
  if (element.differsByPlace && place_.lastCopies) {
    auto const last = place_.lastCopies->find(handle);
    if (last != place_.lastCopies->end()) copy = last->second;
  }
  if (IsNull(copy)) {
    copy = resources_.Bring(stream);
    if (IsNull(copy)) Refuse("placing a copy of what has been redacted since");
    NoteCopiedMarks(stream, copy);
    std::shared_ptr<CopiedObjects>& original = originals_[stream.value];
    if (!original) {
      original = std::make_shared<CopiedObjects>(stream);
      original->Add(stream);
    }
  }
  return copy;
}

// For device colors that have a meaning, which an inline image cannot say; null when it has none of these.
QorObj Composer::ExplicitStreamOf(ImageElement const& inlineImage) {
  QorObj const plain = NewImage(store_, const_cast<ImageElement&>(inlineImage).Read()),
               stream = document_.Part<ExplicitColors>().Of(plain, *meanings_);
  if (stream != plain) return stream;
  Destroy(plain);
  return {};
}

// Between a "q" and "Q" of its own, within its clip.
void Composer::WriteFramed(ContainerElement const& container, Element const* next) {
  GoToStart();
  Put("q");
  ClipList const* const clipAround = std::exchange(clip_, container.clip.Get());
  frames_++;
  WriteClipAround();
  WriteList(*container.content, next);
  GoToStart();
  frames_--;
  clip_ = clipAround;
  Put("Q");
}

// The codes that text operators show.
std::string CodesIn(std::string_view text) {
  std::string codes, strings;
  syntax::Lexer lexer(text);
  while (syntax::Token const token = lexer.Next()) {
    if (token.kind == syntax::TokenKind::LiteralString || token.kind == syntax::TokenKind::HexString) {
      strings += token.Bytes();
    } else if (token.kind == syntax::TokenKind::Keyword) {
      if (token.text == "BI") ReadInlineImage(text, lexer);
      if (token.text == "Tj" || token.text == "TJ" || token.text == "'" || token.text == "\"") codes += strings;
      strings.clear();
    }
  }
  return codes;
}

std::string CodesIn(ElementList const& content) {
  std::string codes;
  for (Ref<Element> const& element : content.elements) {
    if (auto const* const container = dynamic_cast<ContainerElement const*>(element.Get())) {
      codes += CodesIn(*container->content);
    } else if (auto const* const text = dynamic_cast<TextElement const*>(element.Get())) {
      for (Ref<TextRun> const& run : text->runs) codes += run->Codes();
    }
  }
  return codes;
}

// Than when it was read, so that what speaks for it would go on saying what callers have replaced.
bool ShowsOtherText(ContainerElement const& container) {
  Origin const& origin = container.origin;
  if (!origin.content || container.HasNewProperties() || !container.content->LastEdit()) return false;
  return CodesIn(*container.content) != CodesIn(origin.content->TextOf(origin.range));
}

void Composer::WriteContainer(ContainerElement const& container, Element const* next) {
  for (auto const& [key, known] : container.content->defaults) {
    if (known.isChanged) Refuse("Giving a container other default color spaces than what is around it");
  }
  auto const hasGone = [](LastingObject const& layer) { return layer && IsNull(layer); };
  if ((container.IsLayer() && hasGone(container.properties)) || hasGone(container.membership)) {
    Refuse("Writing content whose layer, which may hide it, has gone with its document");
  }
  if (container.Type() == ElementType::Group) return WriteFramed(container, next);
  if (TextElement const* const text = container.clip ? nullptr : LoneText(*container.content)) {
    return WriteRuns(text->runs.begin(), text->runs.end(), next, &container);
  }
  BeginMark(container);
  if (container.clip) {
    WriteFramed(container, next);
  } else {
    WriteList(*container.content, next);
  }
  EndMark(container);
}

void Composer::BeginMark(ContainerElement const& container) {
  if (!IsNull(container.membership)) Put("/OC " + NameOf(ResourceKind::Properties, container.membership) + " BDC");
  std::string opening;
  SpellName(container.tag == Atom::None ? Names::Span : container.tag, opening);
  std::string entries = container.InlineEntries();
  QorObj properties = container.properties;
  bool const keepsNumber = marks_.Keeps(container);
  std::optional<CarriedMarks::Original> const original = marks_.OriginalOf(container, keepsNumber);
  std::vector<Atom> gone;
  if (!keepsNumber) gone.push_back(Names::MCID);
  bool const hasText = entries.find("ActualText") != entries.npos || HasEntry(properties, Names::ActualText);
  int32_t const number = keepsNumber ? NumberOf(container) : -1;
  if ((hasText || number >= 0) && ShowsOtherText(container)) {
    gone.push_back(Names::ActualText);
    if (number >= 0) retold_.insert(number);
  }
  if (!gone.empty()) {
    bool const isInline = !entries.empty();
    QorObj const old = isInline ? NewFromText(entries) : properties;
    if (std::any_of(gone.begin(), gone.end(), [old](Atom key) { return HasEntry(old, key); })) {
      properties = isInline ? old : Copy(old, store_, Indirect::Yes);
      for (Atom const key : gone) RemoveEntry(properties, key);
      if (isInline) entries = SpellObject(properties).text;
    }
  }
  if (!entries.empty()) {
    constexpr size_t kBracket = 2;
    if (original) carried_.push_back({out_.size() + opening.size() + kBracket, *original});
    Put(opening + entries + " BDC");
  } else if (!IsNull(properties)) {
    Put(opening + ' ' + NameOf(ResourceKind::Properties, properties) + " BDC");
  } else {
    Put(opening + " BMC");
  }
}

void Composer::EndMark(ContainerElement const& container) {
  Put("EMC");
  if (!IsNull(container.membership)) Put("EMC");
}

// ---- States ---------------------------------------------------------------------------------------------------------

// As callers have changed them where they are.
GraphicState WithNewEffects(GraphicState const& state) {
  GraphicState changed = state;
  changed.effects = EffectsFrom(state.effects->given->Object(), *state.effects);
  return changed;
}

// What has to be set although it may be as the frame begins. A form's own content has the colors and lines that are
// around the form, until it sets others. What comes from elsewhere has those that it shows.
Settings Composer::MustSay(Element const& element, Frame frame) {
  if (place_.start == StartState::Default) return Settings::None;
  Origin const& origin = element.origin;
  auto const callersOwn = static_cast<Settings>(element.callersOwn);
  if (BeginsAlike(origin)) {
    return frame == Frame::New ? callersOwn | PathsOf(*origin.content).SetBefore(*origin.setup) : callersOwn;
  }
  auto const needs = [](auto paint) {
    return (Fills(paint) ? Settings::FillColor : Settings::None) |
           (Strokes(paint) ? Settings::StrokeColor | Settings::Lines : Settings::None);
  };
  if (element.Type() == ElementType::Path) return needs(static_cast<PathElement const&>(element).paint);
  if (element.Type() == ElementType::TextRun) return needs(element.state->text.mode) | Settings::Text;
  bool isStencil = false;
  if (element.Type() == ElementType::Image) {
    auto& image = const_cast<ImageElement&>(static_cast<ImageElement const&>(element));
    Attempt([&] { isStencil = image.Describe().isStencil; });
  }
  return isStencil ? Settings::FillColor : callersOwn;
}

// Gives a state some settings of another one.
void Take(Settings settings, GraphicState const& other, GraphicState& state) {
  if (settings == Settings::None) return;
  auto const take = [settings](Settings setting, auto& value, auto const& others) {
    if (Has(settings, setting)) value = others;
  };
  take(Settings::FillColor, state.fill, other.fill);
  take(Settings::StrokeColor, state.stroke, other.stroke);
  take(Settings::Dash, state.line.dashes, other.line.dashes);
  take(Settings::Dash, state.line.dashPhase, other.line.dashPhase);
  take(Settings::Width, state.line.width, other.line.width);
  take(Settings::MiterLimit, state.line.miterLimit, other.line.miterLimit);
  take(Settings::LineCap, state.line.cap, other.line.cap);
  take(Settings::LineJoin, state.line.join, other.line.join);
  take(Settings::Flatness, state.flatness, other.flatness);
  take(Settings::Intent, state.intent, other.intent);
  take(Settings::Font, state.text.font, other.text.font);
  take(Settings::CharacterSpacing, state.text.characterSpacing, other.text.characterSpacing);
  take(Settings::WordSpacing, state.text.wordSpacing, other.text.wordSpacing);
  take(Settings::Scale, state.text.scale, other.text.scale);
  take(Settings::Rise, state.text.rise, other.text.rise);
  take(Settings::TextMode, state.text.mode, other.text.mode);
}

Composer::Frame Composer::Begin(Element const& element, Matrix const& matrix, Element const* next) {
  auto const& plain = initial_.effects;
  std::optional<GraphicState> changed;
  if (element.LastEditOfEffects()) changed = WithNewEffects(*element.state);
  GraphicState const& state = changed ? *changed : element.state ? *element.state : initial_;
  bool const hasNewClip = element.hasOwnClip || (element.clip && element.clip->LastEdit());
  Origin const& origin = element.origin;
  meanings_ = origin.Resources() == home_ ? nullptr : state.defaults.get();
  bool const keepsSetup = origin.HasNames() && !hasNewClip && !meanings_ && origin.state->matrix.Inverse() &&
                          (state.effects == origin.state->effects || origin.state->effects == plain);
  if (!keepsSetup) {
    GoToStart();
    Put("q");
    written_ = BeginsAlike(origin) ? around_ : initial_;
    Take(MustSay(element, Frame::New), unknown_, written_);
    if (Ref<ClipList> const& clip = const_cast<Element&>(element).GetClip()) WriteClip(*clip);
    ChangeState(state, matrix);
    return Frame::New;
  }
  StateStep const *setup = origin.setup, *const save = setup->save;
  Matrix change = matrix * *origin.state->matrix.Inverse();
  bool const isLast = save && !(next && next->origin.content == origin.content && next->origin.setup->LiesIn(*save));
  if (isLast) {
    // One matrix takes the place of those that come last.
    for (; setup != save && setup != now_ && change != Matrix(); setup = setup->before) {
      std::optional<Matrix> const last = MatrixIn(*setup);
      if (!last) break;
      change = change * *last;
    }
  }
  GoTo(origin.content, setup);
  if (!isLast) Put("q");
  Frame const frame = isLast ? Frame::Sources : Frame::Added;
  written_ = *origin.state;
  if (!BeginsAlike(origin)) Take(~PathsOf(*origin.content).SetBefore(*origin.setup), initial_, written_);
  Take(MustSay(element, frame), unknown_, written_);
  if (origin.content->store != store_) written_.text.font = {};  // it may have become another one here
  ChangeState(state, change);
  return frame;
}

void Composer::End(Frame frame) {
  frame == Frame::Sources ? CloseSave() : Put("Q");
  meanings_ = nullptr;
}

void Composer::WriteClip(ClipList const& clip) {
  for (Ref<Element> const& part : clip.elements) {
    if (part->Type() == ElementType::Path) {
      auto const& path = static_cast<PathElement const&>(*part);
      WritePath(path.path, path.GetMatrix());
      Put(Has(path.paint, PaintOp::EvenOddFill) ? "W* n" : "W n");
    } else if (part->Type() == ElementType::Text) {
      Put("BT 7 Tr");
      textMatrix_ = {};
      written_.text.mode = TextRenderMode::Clip;
      for (Ref<TextRun> const& run : static_cast<TextElement const&>(*part).runs) {
        if (!run->state->text.font) continue;
        TextState text = run->state->text;
        text.mode = TextRenderMode::Clip;
        ShowRun(*run, text, run->matrix);
      }
      Put("ET 0 Tr");  // readers differ where a text object begins in the other mode
      written_.text.mode = TextRenderMode::Fill;
    }
  }
}

// Of the innermost container that has one. What follows begins as if it had none.
void Composer::WriteClipAround() {
  if (!clip_) return;
  written_ = around_;
  WriteClip(*clip_);
  out_ += SpellChange(written_.text, around_.text);
}

// One for all effects that are the same, of those that were made for elements and not read.
QorObj Composer::DictionaryOf(Effects const& effects) {
  QorObj const dictionary = ExtGStateOf(effects);
  bool const wasMade = GetStore(dictionary) == TemporaryStore().Handle();
  return wasMade ? madeStates_.emplace(SpellObject(dictionary).text, dictionary).first->second : dictionary;
}

// Says what differs from the state written, but for text.
void Composer::ChangeState(GraphicState const& wanted, Matrix matrix) {
  if (wanted.effects != written_.effects) {  // first, since they may set lines, a font and the like, too
    QorObj const dictionary = DictionaryOf(*wanted.effects);
    std::optional<Matrix> const back = wanted.matrix.Inverse(), maskBack = wanted.effects->softMaskMatrix.Inverse();
    if (!IsNull(wanted.effects->softMask) && back && maskBack) {  // it lies in the space in which it is set
      WriteMatrix(wanted.effects->softMaskMatrix * *back * matrix);
      matrix = wanted.matrix * *maskBack;
    }
    Put(NameOf(ResourceKind::ExtGState, dictionary) + " gs");
    ApplyExtGState(dictionary, written_);
  }
  if (wanted.fill != written_.fill) WriteColor(wanted.fill, false);
  if (wanted.stroke != written_.stroke) WriteColor(wanted.stroke, true);
  out_ += SpellChange(written_.line, wanted.line);
  if (written_.flatness != wanted.flatness) Put(SpellNumber(wanted.flatness) + " i");
  if (written_.intent != wanted.intent && wanted.intent != Atom::None) {
    std::string intent;
    SpellName(wanted.intent, intent);
    Put(intent + " ri");
    written_.intent = wanted.intent;
  }
  written_.fill = wanted.fill;
  written_.stroke = wanted.stroke;
  written_.line = wanted.line;
  written_.flatness = wanted.flatness;
  WriteMatrix(matrix);
}

void Composer::WriteMatrix(Matrix const& matrix) {
  if (std::string const change = SpellMatrix(matrix); change != "1 0 0 1 0 0") Put(change + " cm");
}

void Composer::WriteColor(Color const& color, bool isStroke) {
  Color meant = color;
  if (meanings_) {
    Ref<ColorSpace> const space = document_.Part<ExplicitColors>().Of(color.Space(), *meanings_);
    Ref<ColorSpace> const& numbers = space->IsPattern() ? space->Base() : space;
    meant = Color(space, color.Components(), numbers ? numbers->Components() : 0, color.Pattern());
  }
  Put(SpellColor(meant, isStroke, [this](ResourceKind kind, QorObj object) { return NameOf(kind, object); }));
}

// ---- Things ---------------------------------------------------------------------------------------------------------

void Composer::WritePath(Path const& path, Matrix const& matrix) {
  if (matrix == Matrix()) {  // as it is spelled
    out_ += SpellPath(path);
    return;
  }
  struct Pen {
    Composer& composer;
    void Add(std::initializer_list<Point> points, char const* name) {
      for (Point const p : points) composer.out_ += SpellNumber(p.x) + ' ' + SpellNumber(p.y) + ' ';
      composer.Put(name);
    }
    void Move(Point p) { Add({p}, "m"); }
    void Line(Point p) { Add({p}, "l"); }
    void Curve(Point p, Point q, Point end) { Add({p, q, end}, "c"); }
    void Close() { composer.Put("h"); }
  };
  ForEachSegment(path, matrix, Pen{*this});
}

bool HaveSameEffects(TextRun const& a, TextRun const& b) {
  Effects const &one = *a.state->effects, &other = *b.state->effects;
  if (&one == &other) return true;
  QorObj const dictionary = one.dictionary;  // chosen once more
  return !IsNull(dictionary) && other.dictionary == dictionary && IsNull(one.softMask) && !a.LastEditOfEffects() &&
         !b.LastEditOfEffects();
}

void Composer::WriteText(TextElement const& text, Element const* next) {
  auto const& runs = text.runs;
  for (size_t i = 0; i < runs.size();) {
    size_t end = i + 1;
    while (end < runs.size() && MayFollow(*runs[end - 1], *runs[end])) end++;
    WriteRuns(&runs[i], &runs[i] + (end - i), end < runs.size() ? runs[end].Get() : next);
    i = end;
  }
}

// Whether one text object can show both, since they differ only in what can change there.
bool Composer::MayFollow(TextRun const& before, TextRun const& run) {
  GraphicState const &a = *before.state, &b = *run.state;
  auto const hasNewClip = [](TextRun const& one) { return one.hasOwnClip || (one.clip && one.clip->LastEdit()); };
  bool const isClipNew = hasNewClip(run);
  bool const isClippedAlike =
      isClipNew == hasNewClip(before) && (isClipNew ? run.clip == before.clip : a.clip == b.clip);
  auto const clips = [](TextState const& text) { return text.mode >= TextRenderMode::FillClip; };
  return a.text.font && b.text.font && run.origin.content == before.origin.content && isClippedAlike &&
         a.matrix == b.matrix && HaveSameEffects(before, run) && a.defaults == b.defaults && !clips(a.text) &&
         !clips(b.text) && (MustSay(before, Frame::New) & ~MustSay(run, Frame::New)) == Settings::None;
}

// That all of the list is, in one text object; null: none.
TextElement const* Composer::LoneText(ElementList const& list) {
  bool const isText = list.elements.size() == 1 && list.elements[0]->Type() == ElementType::Text;
  if (!isText || CountToCopy(list, 0)) return nullptr;
  auto const& text = static_cast<TextElement const&>(*list.elements[0]);
  auto const& runs = text.runs;
  if (runs.empty() || !runs[0]->state->text.font) return nullptr;
  for (size_t i = 1; i < runs.size(); i++) {
    if (!MayFollow(*runs[i - 1], *runs[i])) return nullptr;
  }
  return &text;
}

// Each text object stands alone, where it was or where it was moved to. A mark around it ends before its state does:
// readers give the text that it has, such as that of a single letter, the size that they find there.
void Composer::WriteRuns(Ref<TextRun> const* first, Ref<TextRun> const* end, Element const* next,
                         ContainerElement const* mark) {
  if (!(*first)->state->text.font) return;
  Frame const frame = Begin(**first, (*first)->state->matrix, next);
  if (mark) BeginMark(*mark);
  Put("BT");
  textMatrix_ = {};
  for (Ref<TextRun> const* run = first; run != end; run++) {
    GraphicState const& state = *(*run)->state;
    if (run != first) {
      Take(MustSay(**run, Frame::New) & ~MustSay(*run[-1], Frame::New), unknown_, written_);
      written_.effects = state.effects;
      ChangeState(state, Matrix());
    }
    ShowRun(**run, state.text, (*run)->MatrixInState());
  }
  Put("ET");
  if (mark) EndMark(*mark);
  End(frame);
}

// Many files place each letter: its steps from the one before are the same again and again, so that they compress well.
// A whole matrix that is as short is said as it is: some readers draw letters a pixel off for the last digit of a step.
void Composer::WriteTextMatrix(Matrix const& matrix) {
  auto const hasSameAxes = [&matrix](Matrix const& other) {
    return matrix.a == other.a && matrix.b == other.b && matrix.c == other.c && matrix.d == other.d;
  };
  constexpr int kMostSteps = 500;  // readers that count in single precision drift away
  std::string const text = SpellMatrix(matrix);
  bool const mayStep = textMatrix_ && textMatrix_->steps < kMostSteps && hasSameAxes(textMatrix_->wanted);
  if (std::optional<Matrix> const back = mayStep ? textMatrix_->spelled.Inverse() : std::nullopt) {
    Matrix& spelled = textMatrix_->spelled;
    Point const step = back->Direction({matrix.e - spelled.e, matrix.f - spelled.f});
    constexpr int kDecimals = 8;  // as many as such files have
    std::string const x = SpellNumber(step.x, kDecimals), y = SpellNumber(step.y, kDecimals);
    if (x.size() + 1 + y.size() < text.size()) {
      Put(x + ' ' + y + " Td");
      spelled = Matrix::Move(syntax::Lexer(x).Next().Number(), syntax::Lexer(y).Next().Number()) * spelled;
      textMatrix_->wanted = matrix;
      textMatrix_->steps++;
      return;
    }
  }
  Put(text + " Tm");
  textMatrix_ = {matrix, {}};
  Matrix& spelled = textMatrix_->spelled;
  syntax::Lexer lexer(text);
  for (double* const number : {&spelled.a, &spelled.b, &spelled.c, &spelled.d, &spelled.e, &spelled.f}) {
    *number = lexer.Next().Number();
  }
}

// Within a text object.
void Composer::ShowRun(TextRun const& run, TextState const& wanted, Matrix const& matrix) {
  std::string const font = SpellFont(run);  // also tells the font which codes are shown
  if (wanted.font != written_.text.font || wanted.size != written_.text.size) Put(font);
  out_ += SpellChange(written_.text, wanted);
  written_.text = wanted;
  WriteTextMatrix(matrix);
  std::string line = "[";
  for (TextRun::Piece const& piece : run.pieces) {
    SpellString(piece.string, wanted.font->Type() == FontKind::Composite, line);
    if (piece.adjustment != 0) line += SpellNumber(piece.adjustment);
  }
  Put(line + "] TJ");
}

std::string Composer::LeftOf(std::string_view text) const {
  if (!copiedFrom_ || copiedFrom_->source.text != text) return std::string(text);
  std::vector<Range> copied = copied_;
  std::sort(copied.begin(), copied.end(), [](Range a, Range b) { return a.begin < b.begin; });
  std::string left;
  size_t place = 0;
  for (Range const range : copied) {
    if (range.begin > place) (left += text.substr(place, range.begin - place)) += '\n';
    place = std::max(place, range.end);
  }
  return left += text.substr(place);
}

std::string Composer::Finish() {
  while (now_ && now_->save) CloseSave();
  if (!needsFrame_) return std::move(out_);
  static constexpr std::string_view kBegin = "q\n";
  for (CarriedMarks::Mark& mark : carried_) mark.place += kBegin.size();
  return out_.insert(0, kBegin) += "Q\n";
}

}  // namespace

NewContent ComposeContent(Document& target, ElementList const& content, std::string_view oldText,
                          NewContentPlace place) {
  constexpr size_t kChanges = 1 << 10;
  Composer composer(target, content, place, oldText.size() + kChanges);
  composer.Write(content);
  NewContent result;
  result.text = composer.Finish();
  composer.Resources().Forget(composer.LeftOf(oldText), result.text);
  for (auto const& [key, known] : content.defaults) {
    if (known.isChanged) composer.Resources().SetDefaultSpace(key, known.space ? known.space->Object() : QorObj());
  }
  result.resources = composer.Resources().Dictionary();
  result.sources = composer.Resources().Sources();
  result.copied = composer.Resources().TakeCopied();
  result.copies = composer.TakeCopies();
  result.originals = composer.TakeOriginals();
  result.marks = composer.TakeMarks();
  result.retold = composer.TakeRetold();
  return result;
}

std::string SpellColor(Color const& color, bool isStroke,
                       std::function<std::string(ResourceKind kind, QorObj object)> const& nameOf) {
  ColorSpace const& space = *color.Space();
  if (space.Family() == Names::DeviceRGBA || space.Family() == Names::LabA) {
    Refuse("Painting in a color space with alpha, which only images have,");
  }
  std::string line;
  int const count = space.IsPattern() ? (space.Base() ? space.Base()->Components() : 0) : space.Components();
  for (int i = 0; i < count; i++) line += SpellNumber(color.Components()[i]) + ' ';
  static constexpr struct {
    Atom const* family;
    char const *fill, *stroke;
  } kDevices[] = {{&Names::DeviceGray, "g", "G"}, {&Names::DeviceRGB, "rg", "RG"}, {&Names::DeviceCMYK, "k", "K"}};
  for (auto const& device : kDevices) {
    if (space.Family() == *device.family) return line + (isStroke ? device.stroke : device.fill);
  }
  std::string name;
  QorObj const object = space.Object();
  if (TypeOf(object) == ObjectType::Name) {
    SpellName(GetName(object), name);
  } else {
    name = nameOf(ResourceKind::ColorSpace, object);
  }
  name += isStroke ? " CS " : " cs ";
  if (space.IsPattern() && !color.Pattern()) return name;  // none has been chosen yet
  if (color.Pattern()) line += nameOf(ResourceKind::Pattern, color.Pattern()->Object()) + ' ';
  return name + line + (isStroke ? "SCN" : "scn");
}

namespace {

// Callers may set any number. One that means nothing is never written.
template <class Option>
int Known(Option option, Option last) {
  return option >= Option{} && option <= last ? static_cast<int>(option) : 0;
}

}  // namespace

std::string SpellChange(LineStyle const& from, LineStyle const& to) {
  std::string text;
  if (from.width != to.width) text += SpellNumber(to.width) + " w\n";
  int const cap = Known(to.cap, LineCap::Square), join = Known(to.join, LineJoin::Bevel);
  if (static_cast<int>(from.cap) != cap) text += std::to_string(cap) + " J\n";
  if (static_cast<int>(from.join) != join) text += std::to_string(join) + " j\n";
  if (from.miterLimit != to.miterLimit) text += SpellNumber(to.miterLimit) + " M\n";
  if (from.dashes == to.dashes && from.dashPhase == to.dashPhase) return text;
  text += '[';
  if (to.dashes) {
    for (double const length : *to.dashes) text += SpellNumber(length) + ' ';
  }
  return text + "] " + SpellNumber(to.dashPhase) + " d\n";
}

std::string SpellChange(TextState const& from, TextState const& to) {
  std::string text;
  auto const put = [&](double old, double value, char const* name) {
    if (value != old) text += SpellNumber(value) + ' ' + name + '\n';
  };
  put(from.characterSpacing, to.characterSpacing, "Tc");
  put(from.wordSpacing, to.wordSpacing, "Tw");
  put(from.scale * 100, to.scale * 100, "Tz");
  put(from.rise, to.rise, "Ts");
  put(static_cast<int>(from.mode), Known(to.mode, TextRenderMode::Clip), "Tr");
  return text;
}
