// From content to a list of elements.
#include <algorithm>

#include "engine/base/names.h"
#include "engine/content/spelling.h"
#include "engine/editing/element.h"
#include "engine/objects/object.h"
#include "engine/syntax/characters.h"

namespace {

// Resources with the color space that an image names; null when it names none of them.
QorObj SpaceNamedBy(QorObj dictionary, QorObj resources) {
  Atom const name =
      GetName(GetEntry(dictionary, HasEntry(dictionary, Names::ColorSpace) ? Names::ColorSpace : Names::CS));
  QorObj const space = GetEntry(GetEntry(resources, Names::ColorSpace), name);
  if (IsNull(space)) return {};
  QorObj const named = NewDictionary({}), spaces = NewDictionary({});
  PutEntry(spaces, name, space);
  PutEntry(named, Names::ColorSpace, spaces);
  return named;
}

class ElementReader : public Sink {
 public:
  ElementReader(std::shared_ptr<ReadContent> read, Ref<ElementList> list) : read_(std::move(read)) {
    read_->steps.emplace_back();
    now_ = &read_->steps.back();
    levels_.push_back({std::move(list)});
    TakeRoom(2 * read_->source.text.size());  // whoever holds the elements of a page keeps another copy
  }

  unsigned Wishes() const override { return kPainted | kClips | kHidden | kOperators | kWhole; }

  void TakeCutPath(CutPath const& path) override {
    read_->texts.push_back(path.text);
    cutPath_ = read_->texts.back();
  }

  void TakePath(PaintedPath const& path) override {
    auto element = MakeRef<PathElement>();
    TakeRoom(path.path.operators.size() + path.path.numbers.size() * sizeof(double));
    element->path = path.path;
    element->paint = path.paint;
    Add(element, path.state, path.range);
  }

  void TakeText(ShownText const& shown) override {
    Level& level = levels_.back();
    if (!level.text) {
      level.text = MakeRef<TextElement>();
      Place(level.text, {shown.range.begin, shown.range.end});
      if (!isInText_) KeepFromCopying(*level.text);
    }
    auto run = MakeRef<TextRun>();
    TakeRoom(sizeof *run);
    run->pieces.reserve(shown.pieces.size());
    for (ShownText::Piece const& piece : shown.pieces) {
      TakeRoom(sizeof run->pieces[0] + piece.string.size());
      run->pieces.push_back({std::string(piece.string), piece.adjustment});
    }
    run->matrix = shown.matrix;
    run->textMatrix = shown.textMatrix;
    TextState const& text = shown.state.text;
    bool const isOutdated = snapshot_ && (snapshot_->text.wordSpacing != text.wordSpacing ||
                                          snapshot_->text.characterSpacing != text.characterSpacing);
    if (isOutdated) snapshot_ = {};  // one operator sets them and shows text at once
    run->state = Snapshot(shown.state);
    SetOrigin(*run, shown.range);
    if (text.font && text.font->Type() == FontKind::Type3) text.font->ReadWith(read_->resources);
    level.text->Append(run);
    level.text->origin.range.end = shown.range.end;
  }

  void TakeImage(ShownImage const& image) override {
    auto element = MakeRef<ImageElement>();
    element->stream = image.stream;
    element->resources = image.resources;
    if (image.inlineImage) {
      element->entries = image.inlineImage->entries;
      element->inlineData = image.inlineImage->data;
    }
    element->named = SpaceNamedBy(image.inlineImage ? image.inlineImage->dictionary : image.stream, image.resources);
    Add(element, image.given, image.range);
  }

  void TakeShading(PaintedShading const& shading) override {
    auto element = MakeRef<ShadingElement>();
    element->shading = shading.shading;
    Add(element, shading.state, shading.range);
  }

  bool BeginForm(PlacedForm const& form) override {
    auto element = MakeRef<FormElement>(form.isPostScript ? ElementType::PostScript : ElementType::Form);
    element->stream = form.stream;
    element->matrix = form.matrix;
    if (!HasEntry(form.stream, Names::Resources)) element->resources = read_->source.resources;
    Add(element, form.state, form.range);
    return false;
  }
  void SkipForm(PlacedForm const& form, Nested) override { BeginForm(form); }  // an element like others

  void BeginMarkedContent(MarkedContent const& marked) override {
    if (levels_.size() > ElementList::kMostLevels) Refuse("Taking apart content with so many marks within each other");
    auto element = MakeRef<ContainerElement>(ElementType::Container);
    element->tag = read_->names.Hold(marked.tag);
    element->properties = marked.properties;
    element->inlineEntries = marked.inlineEntries;
    Place(element, marked.range);
    levels_.push_back({element->content, element, ++lists_, isInText_});
  }

  void EndMarkedContent(Range range) override {
    last_ = levels_.back().container;
    bool const isLoose = levels_.back().hasLoose || IsInPath();
    levels_.pop_back();
    levels_.back().text = {};
    last_->origin.range.end = range.end;
    if (!isInText_) last_->origin.copyEnd = range.end;
    if (isLoose) KeepFromCopying(*last_);
  }

  void TakeOperator(Operator const& op) override;

 private:
  // A list that is being filled.
  struct Level {
    Ref<ElementList> list;
    Ref<ContainerElement> container = {};
    uint32_t number = 0;
    bool beganInText = false;
    Ref<TextElement> text = {};  // whose text object is still open
    bool hasLoose = false;       // something that cannot be copied with what stands around it
  };

  // Content of some thousand bytes can unpack to more elements than there is memory.
  void TakeRoom(size_t bytes) {
    constexpr size_t kMostRoom = size_t{1} << 30;
    room_ += bytes;
    if (room_ > kMostRoom) Fail(EngineError::MemoryLimit, "the content has too many elements");
  }

  std::shared_ptr<GraphicState const> const& Snapshot(GraphicState const& state) {
    if (!snapshot_) {
      TakeRoom(sizeof state);
      snapshot_ = std::make_shared<GraphicState const>(state);
    }
    return snapshot_;
  }

  void SetOrigin(Element& element, Range range) { element.origin = {read_, range, now_, element.state}; }

  void Place(Ref<Element> const& element, Range range) {
    constexpr size_t kUsualRoom = 300;  // of one, with what lists and the memory's own books take for it
    TakeRoom(kUsualRoom);
    SetOrigin(*element, range);
    Level& level = levels_.back();
    Origin& origin = element->origin;
    origin.list = level.number;
    origin.order = static_cast<uint32_t>(level.list->elements.size());
    // Content can be cut before it, unless it lies within a text object that has begun earlier.
    if (!isInText_ || (!level.beganInText && textLevel_ == levels_.size() && !isTextUsed_)) {
      origin.copyBegin = isInText_ ? textBegin_ : range.begin;
      origin.copySetup = isInText_ ? textSetup_ : now_;
    }
    if (!isInText_ && element->Type() != ElementType::Container) origin.copyEnd = range.end;
    isTextUsed_ = isTextUsed_ || isInText_;
    level.list->elements.push_back(element);
    last_ = element;
    bool const isPath = element->Type() == ElementType::Path;
    if (isPath ? !cutPath_.empty() : IsInPath()) KeepFromCopying(*element);
  }

  // Text outside "BT" and "ET" lies where operators anywhere before it have moved it, and what stands between those of
  // a path would bring some of them, so that both are always written anew.
  void KeepFromCopying(Element& element) {
    element.origin.NeverCopy();
    levels_.back().hasLoose = true;
  }

  bool IsInPath() const { return pathBegin_ != Origin::kNowhere; }

  void Add(Ref<Element> const& element, GraphicState const& state, Range range) {
    levels_.back().text = {};
    element->state = Snapshot(state);
    Place(element, range);
  }

  void AddStep(StateStep::Kind kind, std::string_view text) {
    snapshot_ = {};
    TakeRoom(sizeof(StateStep));
    StateStep& step = read_->steps.emplace_back(StateStep{now_, kind, now_->depth + 1, text, now_->save});
    if (kind == StateStep::Kind::Save) step.save = &step;
    now_ = &step;
  }
  void AddOwnStep(std::string text, StateStep::Kind kind = StateStep::Kind::Operators) {
    read_->texts.push_back(std::move(text));
    AddStep(kind, read_->texts.back());
  }

  void EndText(Operator const& op);

  std::shared_ptr<ReadContent> const read_;
  std::vector<Level> levels_;
  uint32_t lists_ = 0;  // in containers so far
  StateStep const* now_;
  std::vector<StateStep const*> saves_;
  std::shared_ptr<GraphicState const> snapshot_;  // of the state, until it changes
  Clip clip_;
  Ref<Element> last_;
  size_t room_ = 0;  // in memory, about

  size_t pathBegin_ = Origin::kNowhere;
  std::string_view cutPath_;  // its text when it does not stand in one piece
  bool isInText_ = false, isTextUsed_ = false;
  size_t textBegin_ = 0, textLevel_ = 0;
  TextRenderMode modeBefore_ = TextRenderMode::Fill;
  StateStep const* textSetup_ = nullptr;
};

// The text object once more, but only to clip: what it has shown already is not shown again. Its first mode stands
// before it, since there is a reader that clips wrongly when an object that begins in mode 7 changes it.
std::string AsClipOnly(std::string_view text, TextRenderMode modeBefore) {
  auto const clipping = [](TextRenderMode mode) { return mode >= TextRenderMode::FillClip ? " 7 Tr" : " 3 Tr"; };
  std::string result;
  syntax::Lexer lexer(text);
  syntax::Token operand;
  TextRenderMode mode = modeBefore;
  while (syntax::Token const token = lexer.Next()) {
    if (token.text == "BT") result += clipping(mode);
    result += ' ';
    result += token.text;
    if (token.text == "Tr") {
      mode = static_cast<TextRenderMode>(std::clamp(operand.Integer(), 0, 7));
      result += clipping(mode);
    }
    operand = token;
  }
  return result + ' ' + std::to_string(static_cast<int>(mode)) + " Tr";
}

void ElementReader::TakeOperator(Operator const& op) {
  std::string_view const text = read_->TextOf(op.range);
  GraphicState const& state = op.state;
  if (op.info.Does(OperatorInfo::kBuildsPath | OperatorInfo::kClips)) {
    if (!IsInPath() && op.name != "h") pathBegin_ = op.range.begin;  // some say that it clips before they build it
    return;
  }
  if (op.info.Does(OperatorInfo::kSaves)) {
    AddStep(StateStep::Kind::Save, "q");
    saves_.push_back(now_);
  } else if (op.info.Does(OperatorInfo::kRestores)) {
    if (saves_.empty()) {
      read_->superfluous.push_back(op.range);
    } else {
      now_ = saves_.back()->before;
      saves_.pop_back();
    }
    snapshot_ = {};
  } else if (op.info.Does(OperatorInfo::kBeginsText)) {
    isInText_ = true;
    isTextUsed_ = false;
    textBegin_ = op.range.begin;
    textLevel_ = levels_.size();
    textSetup_ = now_;
    modeBefore_ = state.text.mode;
    levels_.back().text = {};
  } else if (op.info.Does(OperatorInfo::kEndsText)) {
    EndText(op);
  } else if (op.name == "TD") {  // this and the next also set what others set alone
    AddOwnStep(SpellNumber(state.text.leading) + " TL");
  } else if (op.name == "\"") {
    AddOwnStep(SpellNumber(state.text.wordSpacing) + " Tw");
    AddOwnStep(SpellNumber(state.text.characterSpacing) + " Tc");
    TextElement const* const shown = levels_.back().text.Get();
    if (shown && shown->origin.range.end == op.range.end) shown->runs.back()->origin.setup = now_;
  } else if (op.info.Does(OperatorInfo::kSetsState)) {
    if (!op.didNothing) AddStep(StateStep::Kind::Operators, text);  // else it would seem to replace what was set
  } else if (op.info.Does(OperatorInfo::kIsMark)) {
    Add(MakeRef<OtherElement>(), state, op.range);
  } else if (op.info.Does(OperatorInfo::kEndsPath) && IsInPath() && state.clip != clip_) {
    std::string_view path = cutPath_.empty() ? read_->TextOf({pathBegin_, op.range.begin}) : cutPath_;
    while (syntax::IsSpace(path.back())) path.remove_suffix(1);
    AddStep(StateStep::Kind::ClipPath, path);
  }
  if (op.info.Does(OperatorInfo::kEndsPath)) {
    pathBegin_ = Origin::kNowhere;
    cutPath_ = {};
  }
  clip_ = state.clip;
  if (last_ && last_->origin.range.end == op.range.end) last_->origin.after = now_;
}

void ElementReader::EndText(Operator const& op) {
  isInText_ = false;
  if (op.state.clip != clip_) {
    AddOwnStep(AsClipOnly(read_->TextOf({textBegin_, op.range.end}), modeBefore_), StateStep::Kind::ClipText);
  }
  Level& level = levels_.back();
  if (isTextUsed_ && textLevel_ == levels_.size() && !level.list->elements.empty()) {
    Origin& last = level.list->elements.back()->origin;
    last.copyEnd = op.range.end;
    last.after = now_;
  }
  level.text = {};
}

}  // namespace

Ref<ElementList> ElementList::Read(Document& document, ContentSource source, GraphicState const& around) {
  auto read = std::make_shared<ReadContent>();
  read->source = std::move(source);
  read->around = around;
  read->resources = read->source.resources;
  read->store = document.Store().Handle();
  auto list = MakeRef<ElementList>();
  list->resources = read->source.resources;
  list->source = read;
  ElementReader reader(read, list);
  Interpreter(document, reader).Run(read->source, around);
  return list;
}
