/*
 * Runs content streams: gathers operands until an operator comes, carries it out on a graphic
 * state and tells a sink what is painted. Operators find their actions in a table built at compile
 * time. A Run holds what the streams of one call share, a Content what belongs to a single stream;
 * forms, tiles, glyphs and masks become further Contents on the same Run, at levels of a Nesting
 * that decides whether they may run. What the sink wishes for decides much of the work: paths are
 * gathered only for sinks that want paths or clips.
 */
#include "engine/content/interpreter.h"

#include <algorithm>
#include <array>
#include <optional>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/graphic_state.h"
#include "engine/content/inline_image.h"
#include "engine/content/nesting.h"
#include "engine/content/resources.h"
#include "engine/content/shown_image.h"
#include "engine/document/pages.h"
#include "engine/images/image.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/structure/layers.h"

using syntax::Token;
using syntax::TokenKind;

namespace {

constexpr size_t kMostStates = 5000;         // saved at once; more "q" than that do nothing
constexpr size_t kMostOperands = 1 << 20;    // of one operator
constexpr size_t kCostOfContent = 512;       // as text: forms may be placed again and again
constexpr size_t kCostOfInner = 2048;        // the same for tiles and glyphs
constexpr size_t kMostClipGlyphs = 1 << 20;  // of one text

// Shared by all contents of one call to the interpreter. It refers to the document, the sink and
// the nesting, so these have to outlive it. The wishes are asked for once, before the first
// operator.
struct Run {
  Document& document;
  Sink& sink;
  unsigned const wishes;
  CoreOCContext layers;
  Nesting& nesting;

  // One of the bits is enough: Wants(kPaths | kClips) holds for a sink that wants clips alone.
  bool Wants(unsigned what) const { return wishes & what; }

  Nested Form(QorObj stream, GraphicState const& state, Range range, int levels = Nesting::kForm,
              bool isColored = true);
  Nested Inner(InnerContent const& inner);
};

Matrix MatrixOf(double const* n) { return {n[0], n[1], n[2], n[3], n[4], n[5]}; }

class Content;

// One content stream on its way from start to end.
class Content {
 public:
  // Members are set in the order of their declaration, so text_ has to stand before lexer_, which
  // reads it. text_ is a mere view: whoever makes a Content keeps the source until Execute() is
  // done.
  Content(Run& run, ContentSource const& source, QorObj resources, GraphicState const& state, bool isColored)
      : run_(run),
        resources_(run.document, resources, state.matrix),
        owner_(source.owner),
        text_(source.text),
        lexer_(text_),
        state_(state),
        ignoresColors_(!isColored),
        textObject_(run.nesting.textObjects) {
    if (run.Wants(Sink::kWhole)) source.NeedWhole();
    resources_.SetDefaults(state_);
  }

  void Execute();

 private:
  friend struct OperatorActions;
  using Numbers = double const*;

  void Do(std::string_view name);
  // From the first operand to the end of the operator; good only while that operator is carried
  // out.
  Range Here() const { return {begin_, lexer_.Position()}; }

  // States.
  void Save();
  void Restore();
  void SetDashes();
  void SetExtGState();

  // Colors.
  enum Which { Fill, Stroke };
  Color& ColorOf(Which which) { return which == Fill ? state_.fill : state_.stroke; }
  void SetDevice(Which which, Numbers numbers, int count);
  void SetSpace(Which which);
  void SetColor(Which which);
  void BecomeShape();

  // Paths.
  enum class ClipRule : uint8_t { None, Winding, EvenOdd };
  void Add(PathOperator kind, Numbers numbers);
  void GoOnWithPath();
  // Only notes the rule. The clip changes in EndPath(), after the painting operator, so the path
  // itself is still painted under the old clip.
  void ClipWith(ClipRule rule) {
    nextClip_ = rule;
    GoOnWithPath();
  }
  void TellCutPath();
  void Close() {
    if (!path_.IsEmpty()) path_.Close();
  }
  void Paint(PaintOp paint);
  void EndPath();

  // Text.
  void MoveLine(double x, double y);
  void SetTextMatrix(Matrix const& matrix);
  void NextLine() { MoveLine(0, -state_.text.leading); }
  void SetSpacing(double word, double character) {
    state_.text.wordSpacing = word;
    state_.text.characterSpacing = character;
  }
  void SetFont(double size);
  void Show(bool hasAdjustments);
  void ShowPieces();
  void Settle();
  void EndText();

  // Things.
  void PlaceObject();
  void PaintShading();
  void PlaceInlineImage();
  void ShowImage(QorObj stream, InlineImage const* inlineImage);
  void RunPaints(bool fills, bool strokes);  // what lies in the tiles and masks that something is painted with
  void RunMask();
  void RunInner(InnerContent const& inner);

  // Marked content.
  void BeginMarked(bool hasProperties);
  void EndMarked();
  bool IsShown() const { return hidden_ == 0; }
  // Marks that are null hide nothing.
  bool IsShown(QorObj mark) const { return IsNull(mark) || ::IsShown(mark, run_.layers); }

  std::string_view NameOperand() const;
  bool IsSpacingWithinText(std::string_view name) const;
  void MeetDamage(std::string_view what);

  Run& run_;
  Resources resources_;
  QorObj const owner_;
  std::string_view const text_;
  syntax::Lexer lexer_;
  size_t begin_ = 0;  // of the operator with its operands
  std::vector<Token> operands_;
  bool didNothing_ = false;  // the operator, for want of something

  GraphicState state_;
  struct SavedState {
    GraphicState state;
    Matrix textMatrix, lineMatrix;  // for "q" and "Q" between strings, where they should not be
  };
  std::vector<SavedState> saved_;
  // How many "q" were not saved, so that as many "Q" are passed over and the pairs still match.
  size_t savedInVain_ = 0;
  // Set for uncolored tiles and what they place, and by "d1". Color operators then leave the state
  // as it is.
  bool ignoresColors_;

  Path path_;
  Range pathPart_;                // its operators that follow each other, the last ones
  std::vector<Range> pathParts_;  // those before, when others stand between them
  size_t lastEnd_ = 0;            // of the operator before this one
  ClipRule nextClip_ = ClipRule::None;

  // "BT" takes the next number from a count that the whole nesting shares. Strings ahead of the
  // first "BT" here go by the last number given before this content began.
  size_t textObject_;
  Matrix textMatrix_, lineMatrix_;
  // A piece may be a view of text_ or of strings_, so strings_ must not move its buffer while
  // pieces are in use.
  std::vector<ShownText::Piece> pieces_;
  std::string strings_;                 // decoded, for the pieces
  std::optional<ShownText> unsettled_;  // it has not moved the text matrix yet
  std::vector<ClipGlyph> clipGlyphs_;

  int newerParts_ = 0;  // in which unknown operators are no damage
  bool isDamaged_ = false;

  std::vector<bool> marked_;  // whether the layer of each is shown
  // Equals the number of false entries in marked_; BeginMarked() and EndMarked() have to change
  // both together.
  size_t hidden_ = 0;         // of them
};

// ---- Operators ------------------------------------------------------------------------------------------------------

// `c` is the content, `n` the numbers.
#define ON(name, ...)                                                                        \
  {                                                                                          \
    name, []([[maybe_unused]] Content& c, [[maybe_unused]] double const* n) { __VA_ARGS__; } \
  }

// Turns an operator's index in operators::kAll into what it does, without comparing names when
// content runs.
struct OperatorActions {
  using Action = void (*)(Content& content, double const* numbers);
  static constexpr size_t kCount = std::size(operators::kAll);

  static constexpr Content::Which Fill = Content::Fill, Stroke = Content::Stroke;
  using ClipRule = Content::ClipRule;
  // The order of entries is free, as each is placed by its name, but the order within one counts.
  // The double quote operator may set spacing without Settle(), because NextLine() has dropped the
  // unsettled text before.
  static constexpr std::pair<std::string_view, Action> kNamed[] = {
      // States
      ON("q", c.Save()),
      ON("Q", c.Restore()),
      ON("cm", c.state_.matrix = MatrixOf(n) * c.state_.matrix),
      ON("w", c.state_.line.width = std::abs(n[0])),
      ON("J", c.state_.line.cap = static_cast<LineCap>(std::clamp(n[0], 0.0, 2.0))),
      ON("j", c.state_.line.join = static_cast<LineJoin>(std::clamp(n[0], 0.0, 2.0))),
      ON("M", c.state_.line.miterLimit = n[0]),
      ON("d", c.SetDashes()),
      ON("ri", c.state_.intent = c.resources_.AtomOf(c.NameOperand())),
      ON("i", c.state_.flatness = n[0]),
      ON("gs", c.SetExtGState()),
      // Colors
      ON("g", c.SetDevice(Fill, n, 1)),
      ON("G", c.SetDevice(Stroke, n, 1)),
      ON("rg", c.SetDevice(Fill, n, 3)),
      ON("RG", c.SetDevice(Stroke, n, 3)),
      ON("k", c.SetDevice(Fill, n, 4)),
      ON("K", c.SetDevice(Stroke, n, 4)),
      ON("cs", c.SetSpace(Fill)),
      ON("CS", c.SetSpace(Stroke)),
      ON("sc", c.SetColor(Fill)),
      ON("SC", c.SetColor(Stroke)),
      ON("scn", c.SetColor(Fill)),
      ON("SCN", c.SetColor(Stroke)),
      // Paths
      ON("m", c.Add(PathOperator::MoveTo, n)),
      ON("l", c.Add(PathOperator::LineTo, n)),
      ON("c", c.Add(PathOperator::CurveTo, n)),
      ON("v", c.Add(PathOperator::CurveToV, n)),
      ON("y", c.Add(PathOperator::CurveToY, n)),
      ON("re", c.Add(PathOperator::Rect, n)),
      ON("h", c.Add(PathOperator::ClosePath, n)),
      ON("S", c.Paint(PaintOp::Stroke)),
      ON("s", c.Close(), c.Paint(PaintOp::Stroke)),
      ON("f", c.Paint(PaintOp::Fill)),
      ON("F", c.Paint(PaintOp::Fill)),
      ON("f*", c.Paint(PaintOp::EvenOddFill)),
      ON("B", c.Paint(PaintOp::Fill | PaintOp::Stroke)),
      ON("B*", c.Paint(PaintOp::EvenOddFill | PaintOp::Stroke)),
      ON("b", c.Close(), c.Paint(PaintOp::Fill | PaintOp::Stroke)),
      ON("b*", c.Close(), c.Paint(PaintOp::EvenOddFill | PaintOp::Stroke)),
      ON("n", c.TellCutPath(), c.EndPath()),
      ON("W", c.ClipWith(ClipRule::Winding)),
      ON("W*", c.ClipWith(ClipRule::EvenOdd)),
      // Text
      ON("BT", c.SetTextMatrix({}), c.textObject_ = ++c.run_.nesting.textObjects),
      ON("ET", c.EndText()),
      ON("Tc", c.Settle(), c.state_.text.characterSpacing = n[0]),
      ON("Tw", c.Settle(), c.state_.text.wordSpacing = n[0]),
      ON("Tz", c.Settle(), c.state_.text.scale = n[0] / 100),
      ON("TL", c.state_.text.leading = n[0]),
      ON("Tf", c.Settle(), c.SetFont(n[0])),
      ON("Tr", c.state_.text.mode = static_cast<TextRenderMode>(std::clamp(n[0], 0.0, 7.0))),
      ON("Ts", c.Settle(), c.state_.text.rise = n[0]),
      ON("Td", c.MoveLine(n[0], n[1])),
      ON("TD", c.state_.text.leading = -n[1], c.MoveLine(n[0], n[1])),
      ON("Tm", c.SetTextMatrix(MatrixOf(n))),
      ON("T*", c.NextLine()),
      ON("Tj", c.Show(false)),
      ON("TJ", c.Show(true)),
      ON("'", c.NextLine(), c.Show(false)),
      ON("\"", c.NextLine(), c.SetSpacing(n[0], n[1]), c.Show(false)),
      // Things
      ON("Do", c.PlaceObject()),
      ON("sh", c.PaintShading()),
      ON("BI", c.PlaceInlineImage()),
      // Marked content
      ON("BMC", c.BeginMarked(false)),
      ON("BDC", c.BeginMarked(true)),
      ON("EMC", c.EndMarked()),
      ON("MP", ),
      ON("DP", ),
      // What older readers may not know
      ON("BX", c.newerParts_++),
      ON("EX", c.newerParts_--),
      // Type 3 glyphs: one that is a mere shape has the color of its text
      ON("d0", ),
      ON("d1", c.BecomeShape()),
  };

  std::array<Action, kCount> all{};  // null for unknown operators

  constexpr OperatorActions() {
    for (auto const& [name, action] : kNamed) all[operators::IndexOf(name)] = action;
  }
};

#undef ON

constexpr OperatorActions kActions;
// kAll has one entry more than this table, the one for unknown operators. An operator added there
// alone fails to compile until it has an action here.
static_assert(std::size(OperatorActions::kNamed) + 1 == OperatorActions::kCount);

// ---- From start to end ----------------------------------------------------------------------------------------------

void Content::Execute() {
  // The fixed part makes small streams count as well: a form of 100 bytes costs 612.
  run_.nesting.Take(text_.size() + kCostOfContent);
  bool isNew = true;
  for (;;) {
    // The token is read straight into the list, so the list ends with a slot that is no operand
    // when an operator or the end is met.
    Token& token = operands_.emplace_back();
    if (!lexer_.Next(token)) break;
    if (isNew) begin_ = lexer_.PositionOf(token);
    isNew = false;
    if (!token.IsOperator()) {
      // Beyond the limit the newest operand is dropped and the earlier ones stay, until an
      // operator clears them.
      if (operands_.size() > kMostOperands) operands_.pop_back();
      continue;
    }
    // The view is taken before pop_back(), after which `token` refers to nothing.
    std::string_view const name = token.text;
    operands_.pop_back();
    // The operator goes, and its number with it: in "[(A) 5 Tc (B)] TJ" the "TJ" gets "[(A) (B)]".
    // The range still begins at the bracket, as isNew stays false.
    if (IsSpacingWithinText(name)) {  // which some writers put there, and all readers ignore
      operands_.pop_back();
      continue;
    }
    Do(name);
    operands_.clear();
    isNew = true;
  }
  // Operands at the end that no operator took.
  if (!isNew && run_.Wants(Sink::kOperators)) run_.sink.TakeRest(Here());
  operands_.clear();
  // Marked content left open is ended here, so that the sink hears an end for each beginning.
  // Here() is then an empty range at the end.
  begin_ = lexer_.Position();
  while (!marked_.empty()) EndMarked();
}

// Numbers are taken from the back and other operands are passed over, so surplus ones in front do
// no harm: "7 1 2 l" draws to 1 2. The action gets just as many as the operator's entry asks for;
// the rest of the array is not set. Operators with operands of other kinds or of varying number
// read operands_ themselves.
void Content::Do(std::string_view name) {
  EndIfCancelled();
  size_t const index = operators::IndexOf(name);
  OperatorInfo const& info = operators::kAll[index];
  didNothing_ = false;
  if (info.IsKnown()) {
    double numbers[6];
    int missing = info.numbers;
    for (size_t i = operands_.size(); missing && i-- > 0;) {
      if (operands_[i].kind == TokenKind::Number) numbers[--missing] = operands_[i].Number();
    }
    if (missing) {
      didNothing_ = true;
      MeetDamage("has an operator in its content that lacks numbers");
    } else {
      kActions.all[index](*this, numbers);
    }
  } else if (newerParts_ <= 0) {
    MeetDamage("has an unknown operator in its content");
  }
  // Set only after the action, since GoOnWithPath() and TellCutPath() compare with the end of the
  // operator before. After "BI" this is the place behind the image.
  lastEnd_ = lexer_.Position();
  char const next = lastEnd_ < text_.size() ? text_[lastEnd_] : '\0';
  // Told last: the sink sees the state as the operator leaves it, and has already heard of what it
  // painted.
  if (run_.Wants(Sink::kOperators)) {
    run_.sink.TakeOperator({name, info, operands_, state_, resources_, Here(), next, didNothing_});
  }
}

// Only the first of each content: what reads as garbage may go on for long.
void Content::MeetDamage(std::string_view what) {
  if (isDamaged_) return;
  isDamaged_ = true;
  if (!IsNull(owner_)) ::MeetDamage(owner_, Damage::Repair, what);
}

// An array is open when its start is among the operands and its end is not. Three operands are the
// least: the bracket, something shown and the number.
bool Content::IsSpacingWithinText(std::string_view name) const {
  if (operands_.size() < 3 || (name != "Tc" && name != "Tw")) return false;
  auto const isKind = [](TokenKind kind) { return [kind](Token const& token) { return token.kind == kind; }; };
  return std::any_of(operands_.begin(), operands_.end(), isKind(TokenKind::ArrayStart)) &&
         std::none_of(operands_.begin(), operands_.end(), isKind(TokenKind::ArrayEnd));
}

// The last name counts: "/A /B gs" applies B. Without a name the result is empty.
std::string_view Content::NameOperand() const {
  for (size_t i = operands_.size(); i-- > 0;) {
    if (operands_[i].kind == TokenKind::Name) return operands_[i].text;
  }
  return {};
}

// ---- States ---------------------------------------------------------------------------------------------------------

void Content::Save() {
  if (saved_.size() < kMostStates) {
    // The saved text matrix has to be the one behind the last string.
    Settle();
    saved_.push_back({state_, textMatrix_, lineMatrix_});
  } else {
    savedInVain_++;
  }
}

void Content::Restore() {
  // States that were not saved belong to the innermost "q", so their "Q" come first: after 5002
  // "q", two "Q" only count down and the third restores. A surplus "Q" does nothing, and since
  // each content has its own stack, a form cannot undo what was saved around it.
  if (savedInVain_) {
    savedInVain_--;
  } else if (!saved_.empty()) {
    // Leaves no advance pending, which would later move the restored matrix.
    Settle();
    state_ = std::move(saved_.back().state);
    textMatrix_ = saved_.back().textMatrix;
    lineMatrix_ = saved_.back().lineMatrix;
    saved_.pop_back();
  }
}

// Brackets tell lengths from the phase: "[3 2] 1 d" gives the lengths 3 and 2 and the phase 1.
// Negative lengths lose their sign.
void Content::SetDashes() {
  std::vector<double> dashes;
  bool isInside = false;
  for (Token const& token : operands_) {
    if (token.kind == TokenKind::ArrayStart) isInside = true;
    if (token.kind == TokenKind::ArrayEnd) isInside = false;
    if (token.kind != TokenKind::Number) continue;
    if (isInside) {
      dashes.push_back(std::abs(token.Number()));
    } else {
      state_.line.dashPhase = token.Number();
    }
  }
  state_.line.dashes = MakeDashes(std::move(dashes));
}

void Content::SetExtGState() {
  Settle();
  resources_.ApplyExtGState(NameOperand(), state_);
}

// ---- Colors --------------------------------------------------------------------------------------------------------

void Content::SetDevice(Which which, Numbers numbers, int count) {
  if (!ignoresColors_) ColorOf(which) = Color(ColorSpace::Device(count), numbers, count);
}

// A name that leads to no space leaves the color as it was; the sink learns of it by didNothing_.
void Content::SetSpace(Which which) {
  if (ignoresColors_) return;
  Ref<ColorSpace> const space = resources_.ColorSpaceOf(NameOperand());
  didNothing_ = !space;
  if (space) ColorOf(which) = Color(space);
}

// In a pattern space the name chooses the pattern, and numbers before it are kept: "0.2 0.4 0.6 /P
// scn" gives an uncolored tile its color, which TileOf() reads. If the pattern is not found, the
// old color stays. Numbers beyond the most components a space can have are dropped.
void Content::SetColor(Which which) {
  if (ignoresColors_) return;
  Color& color = ColorOf(which);
  double numbers[ColorSpace::kMostComponents];
  int count = 0;
  for (Token const& token : operands_) {
    if (token.kind == TokenKind::Number && count < ColorSpace::kMostComponents) numbers[count++] = token.Number();
  }
  Ref<Pattern> pattern;
  if (color.Space()->IsPattern()) {
    pattern = resources_.PatternOf(NameOperand());
    didNothing_ = !pattern;
    if (!pattern) return;
  }
  color = Color(color.Space(), numbers, count, pattern);
}

// Of a glyph: all that it paints looks like the inside of text.
void Content::BecomeShape() {
  ignoresColors_ = true;
  state_.stroke = state_.fill;
  Effects const& before = *state_.effects;
  if (before.strokeOpacity == before.fillOpacity && before.strokeOverprint == before.fillOverprint) return;
  // Effects are shared between states, saved ones among them, so they are copied and not changed
  // in place.
  auto effects = std::make_shared<Effects>(before);
  effects->strokeOpacity = effects->fillOpacity;
  effects->strokeOverprint = effects->fillOverprint;
  state_.effects = std::move(effects);
}

// ---- Paths ----------------------------------------------------------------------------------------------------------

void Content::Add(PathOperator kind, Numbers numbers) {
  if (!run_.Wants(Sink::kPaths | Sink::kClips)) return;
  // Lines that begin nowhere, as in damaged content, are seen by no reader.
  if (path_.IsEmpty() && kind != PathOperator::MoveTo && kind != PathOperator::Rect) return;
  // Has to come before the operator is added, as it tells a new path by path_ being empty.
  GoOnWithPath();
  path_.operators.push_back(kind);
  path_.numbers.insert(path_.numbers.end(), numbers, numbers + NumbersOf(kind));
}

// Keeps track of where the path stands in the text. In "0 0 m 1 w 9 9 l", "m" ends at 5 but the
// operator before "l" ends at 9, so the range from 0 to 5 is set aside and a new part begins at
// 10.
void Content::GoOnWithPath() {
  if (path_.IsEmpty()) {
    pathPart_.begin = begin_;
    pathParts_.clear();
  } else if (pathPart_.end != lastEnd_) {
    pathParts_.push_back(pathPart_);
    pathPart_.begin = begin_;
  }
  pathPart_.end = lexer_.Position();
}

// Tells the sink of a path whose operators have others between them, or between the last one and
// the operator that ends it. The text it gets holds the path's parts alone, joined as if nothing
// stood between.
void Content::TellCutPath() {
  if (path_.IsEmpty() || (pathParts_.empty() && pathPart_.end == lastEnd_)) return;
  pathParts_.push_back(pathPart_);
  // Paint() reports the range from the beginning of this part, which is now the painting operator
  // alone.
  pathPart_ = Here();
  CutPath path{std::move(pathParts_), {}, Here(), text_.substr(begin_, lexer_.Position() - begin_)};
  // The line end keeps the last token of a part from running into the first of the next.
  for (Range const part : path.parts) path.text.append(text_, part.begin, part.end - part.begin) += '\n';
  run_.sink.TakeCutPath(path);
}

void Content::Paint(PaintOp paint) {
  TellCutPath();
  if (!path_.IsEmpty()) {
    // Paths in hidden layers are told only to a sink that asks for them.
    if (run_.Wants(Sink::kPaths) && (IsShown() || run_.Wants(Sink::kHidden))) {
      run_.sink.TakePath({state_, path_, paint, {pathPart_.begin, lexer_.Position()}});
      RunPaints(Fills(paint), Strokes(paint));
    }
  }
  // Also for paths that were not shown: they may still clip, and the next path has to begin empty.
  EndPath();
}

// Clips first and clears after, which also makes path_ fit for use once it has been moved from. A
// rule noted without a path is forgotten here and does not reach the next one.
void Content::EndPath() {
  if (nextClip_ != ClipRule::None && !path_.IsEmpty() && run_.Wants(Sink::kClips)) {
    AddToClip(state_, std::move(path_), nextClip_ == ClipRule::EvenOdd);
  }
  nextClip_ = ClipRule::None;
  path_.Clear();
}

// ---- Text -----------------------------------------------------------------------------------------------------------

void Content::MoveLine(double x, double y) { SetTextMatrix(Matrix::Move(x, y) * lineMatrix_); }

void Content::SetTextMatrix(Matrix const& matrix) {
  // No need to settle: the matrix that the advance would move is replaced.
  unsettled_.reset();
  textMatrix_ = lineMatrix_ = matrix;
}

// A font that is not found leaves both the old font and the old size.
void Content::SetFont(double size) {
  Ref<Font> font = resources_.FontOf(NameOperand());
  didNothing_ = !font;
  if (!font) return;
  state_.text.font = std::move(font);
  state_.text.size = size;
}

// Moves the text matrix behind what was shown last, since something depends on it.
void Content::Settle() {
  if (!unsettled_) return;
  Point const advance = unsettled_->Advance();
  textMatrix_ = Matrix::Move(advance.x, advance.y) * textMatrix_;
  unsettled_.reset();
}

void Content::Show(bool hasAdjustments) {
  if (!state_.text.font) return;
  Settle();
  pieces_.clear();
  strings_.clear();
  // Decoding makes no string longer than it is written, so the length of the whole operator is
  // enough and appending does not move the buffer.
  strings_.reserve(lexer_.Position() - begin_);  // views of it must stay good
  for (Token const& token : operands_) {
    // Strings without anything to decode are viewed in the content itself.
    if (token.kind == TokenKind::LiteralString && token.isPlain) {
      pieces_.push_back({token.Inside(), 0});
    } else if (token.kind == TokenKind::LiteralString || token.kind == TokenKind::HexString) {
      size_t const begin = strings_.size();
      strings_ += token.Bytes();
      pieces_.push_back({std::string_view(strings_).substr(begin), 0});
    } else if (token.kind == TokenKind::Number && hasAdjustments) {
      // An adjustment belongs to the piece before it, so one that comes first gets an empty piece:
      // "[-250 (A)] TJ" makes two. Numbers in a row add up.
      if (pieces_.empty()) pieces_.push_back({});
      pieces_.back().adjustment += token.Number();
    }
  }
  ShowPieces();
}

void Content::ShowPieces() {
  if (pieces_.empty()) return;
  // Made even if the sink wants no text or the layer is hidden, because the strings that follow
  // still begin behind this one.
  ShownText& text = unsettled_.emplace(state_, textMatrix_, pieces_, Here());
  text.textObject = textObject_;
  if (run_.Wants(Sink::kText) && (IsShown() || run_.Wants(Sink::kHidden))) {
    run_.sink.TakeText(text);
    if (run_.Wants(Sink::kInner)) {
      ForEachGlyph(text, [this](InnerContent const& glyph) { RunInner(glyph); });
      // Type 3 glyphs have just run with the text's colors, and what they painted has brought its
      // own tiles. RunPaints() is still called for the mask.
      bool const isOutline = state_.text.font->Type() != FontKind::Type3;
      RunPaints(isOutline && Fills(state_.text.mode), isOutline && Strokes(state_.text.mode));
    }
  }
  // Relies on the order of the modes: those from FillClip on add to the clip. The glyphs are
  // gathered whether shown or not, and take effect together in EndText().
  bool const clips = state_.text.mode >= TextRenderMode::FillClip && state_.text.font->Type() != FontKind::Type3;
  if (clips && run_.Wants(Sink::kClips)) {
    text.ForEachCharacter([&](FontCode code, Matrix const& glyph, Point) {
      if (clipGlyphs_.size() < kMostClipGlyphs) clipGlyphs_.push_back({state_.text.font, code, glyph});
    });
  }
}

// Text clips only here, with the glyphs of all strings up to now as one shape; clipping string by
// string would leave the intersection of the glyphs. Without glyphs the clip stays as it is.
void Content::EndText() {
  unsettled_.reset();
  if (!clipGlyphs_.empty()) AddToClip(state_, std::move(clipGlyphs_));
  clipGlyphs_.clear();
}

// ---- Things ---------------------------------------------------------------------------------------------------------

void Content::PlaceObject() {
  QorObj const object = resources_.Find(ResourceKind::XObject, NameOperand());
  if (TypeOf(object) != ObjectType::Stream) return;
  // Hidden either by marked content around it or by a layer of its own.
  if (!run_.Wants(Sink::kHidden) && (!IsShown() || !IsShown(GetEntry(object, Names::OC)))) return;
  Atom const subtype = GetName(GetEntry(object, Names::Subtype));
  if (subtype == Names::Image) {
    if (!run_.Wants(Sink::kImages)) return;
    // Whatever is a stream but no image is run as a form, even without a subtype.
    ShowImage(object, nullptr);
  } else {
    RunMask();  // which groups do not hand on to what is in them
    run_.Form(object, state_, Here(), Nesting::kForm, !ignoresColors_);
  }
}

// Called after the sink was told of the thing painted. Only the colors that were used count, and
// shadings have no tile to run. The mask applies to whatever is painted, so it runs even if both
// are false.
void Content::RunPaints(bool fills, bool strokes) {
  if (!run_.Wants(Sink::kInner)) return;
  for (Color const* const color : {fills ? &state_.fill : nullptr, strokes ? &state_.stroke : nullptr}) {
    if (!color || !color->Pattern()) continue;
    if (std::optional<InnerContent> const tile = TileOf(*color)) RunInner(*tile);
  }
  RunMask();
}

void Content::RunMask() {
  if (!run_.Wants(Sink::kInner)) return;
  if (std::optional<InnerContent> const mask = MaskOf(*state_.effects)) RunInner(*mask);
}

// The sink may decline, for example when it knows the tile already. Once it has accepted,
// EndInner() follows even if the nesting kept the content from running.
void Content::RunInner(InnerContent const& inner) {
  if (!run_.sink.BeginInner(inner)) return;
  run_.Inner(inner);
  run_.sink.EndInner(inner);
}

void Content::PaintShading() {
  if (!run_.Wants(Sink::kShadings) || (!IsShown() && !run_.Wants(Sink::kHidden))) return;
  QorObj const shading = resources_.Find(ResourceKind::Shading, NameOperand());
  if (IsNull(shading)) return;
  run_.sink.TakeShading({state_, shading, Here()});
  // A shading is painted without the state's colors, which leaves the mask.
  RunPaints(false, false);
}

void Content::PlaceInlineImage() {
  // Comes before the sink's wishes are looked at, as it moves the lexer behind the data; otherwise
  // their bytes would be read as operators. `text` owns the dictionary and has to live until the
  // image is shown.
  InlineImageText const text = ReadInlineImage(text_, lexer_, resources_.Dictionary());
  if (!run_.Wants(Sink::kImages) || (!IsShown() && !run_.Wants(Sink::kHidden))) return;
  QorObj const dictionary = text.dictionary.Get();
  InlineImage const image{dictionary, text.entries, text.data};
  ShowImage({}, &image);
}

void Content::ShowImage(QorObj stream, InlineImage const* inlineImage) {
  ShownImage const image{state_, stream, inlineImage, resources_.Dictionary(), Here()};
  bool hasMask = false;
  // Asked only where there is a soft mask, since it means looking into the image. If that fails,
  // hasMask stays false.
  if (!IsNull(state_.effects->softMask)) Attempt([&] { hasMask = ImageOf(image).HasMask(); });
  if (hasMask) {
    // The image's own mask takes the place of the one in the state, so the sink gets a state
    // without it, and the true state besides.
    GraphicState state = state_;
    state.effects = WithoutSoftMask(*state_.effects);
    run_.sink.TakeImage({state, stream, inlineImage, image.resources, image.range, state_});
  } else {
    run_.sink.TakeImage(image);
  }
  QorObj const entries = inlineImage ? inlineImage->dictionary : stream;
  // An image mask is a stencil painted with the fill color, so a tile there is run; other images
  // bring their own colors.
  RunPaints(GetBoolean(EntryOf(entries, Names::ImageMask, Names::IM)), false);
}

// ---- Marked content -------------------------------------------------------------------------------------------------

void Content::BeginMarked(bool hasProperties) {
  std::string_view inlineEntries;
  Token const* tag = nullptr;
  for (Token const& token : operands_) {
    if (token.kind == TokenKind::DictionaryStart) {
      Token const& last = operands_.back();
      // Tokens are views of the same text, so the entries reach from "<<" to the end of the last
      // operand: "<</MCID 3>>" in "/Span <</MCID 3>> BDC".
      inlineEntries = {token.text.data(), static_cast<size_t>(last.text.data() + last.text.size() - token.text.data())};
      break;
    }
    if (token.kind == TokenKind::Name && !tag) tag = &token;
  }
  QorObj properties;
  if (hasProperties) {
    Token const* const name = OperatorNamed("BDC").ResourceAmong(operands_);
    if (name) properties = resources_.Find(ResourceKind::Properties, name->text);
  }
  Atom const tagName = tag ? resources_.AtomOf(tag->text) : Atom::Empty;
  // Only the tag OC can hide content. An entry is added for other tags too, or "EMC" would end the
  // wrong one.
  marked_.push_back(tagName != Names::OC || IsShown(properties));
  if (!marked_.back()) hidden_++;
  // Told after counting, so that IsShown() takes in this mark as well as those around it.
  run_.sink.BeginMarkedContent({tagName, properties, inlineEntries, IsShown(), Here()});
}

void Content::EndMarked() {
  // A surplus "EMC" is passed over, and the sink does not hear of it.
  if (marked_.empty()) return;
  if (!marked_.back()) hidden_--;
  marked_.pop_back();
  run_.sink.EndMarkedContent(Here());
}

// ---- Content within it ----------------------------------------------------------------------------------------------

void ClipToBox(QorObj stream, GraphicState& state) {
  std::optional<Box> const box = ReadBox(GetEntry(stream, Names::BBox));
  if (!box) return;
  Path path;
  path.Rectangle(box->left, box->bottom, box->Width(), box->Height());
  AddToClip(state, std::move(path), false);
}

Nested Run::Form(QorObj stream, GraphicState const& state, Range range, int levels, bool isColored) {
  Matrix const matrix = ReadMatrix(GetEntry(stream, Names::Matrix));
  QorObj const group = GetEntry(stream, Names::Group);
  bool const isPostScript = GetName(GetEntry(stream, Names::Subtype)) == Names::PS;
  QorObj resources = GetEntry(stream, Names::Resources);
  // A form without resources of its own uses those of the content around it.
  if (IsNull(resources)) resources = nesting.Resources();
  PlacedForm const form{state, stream, resources, matrix, IsDictionary(group) ? group : QorObj(), isPostScript, range};
  Nested const nested = nesting.StateOf(stream, levels);
  if (nested != Nested::Runs) {
    sink.SkipForm(form, nested);
    return nested;
  }
  // EndForm() follows only if content was run: not after the sink declined, and not for
  // PostScript, which is announced but is no content to interpret.
  if (!sink.BeginForm(form) || isPostScript) return nested;

  GraphicState inner = state;
  // The form's matrix applies first: if it doubles and the state moves by 10, then 1 becomes 12.
  // It has to be set before the clip, whose box is in the form's space.
  inner.matrix = matrix * state.matrix;
  if (Wants(Sink::kClips)) ClipToBox(stream, inner);
  if (!IsNull(form.group)) inner.effects = EffectsInGroup(*inner.effects);
  // Held until the end of the call, since the Content only views its text.
  std::shared_ptr<ContentSource const> const source = nesting.Read(stream);
  {
    // Stands for as long as the content runs, so that forms within it find these resources and are
    // checked against it. It is gone before the sink hears of the end.
    Nesting::Level const level(nesting, stream, resources, levels);
    Content(*this, *source, resources, inner, isColored).Execute();
  }
  sink.EndForm(form);
  return nested;
}

Nested Run::Inner(InnerContent const& inner) {
  if (inner.kind == InnerContent::Mask) return Form(inner.stream, inner.state, {}, Nesting::kInner);
  // Paid before the check, so tiles and glyphs that may not run cost something too.
  nesting.Take(kCostOfInner);
  Nested const nested = nesting.StateOf(inner.stream, Nesting::kInner);
  if (nested != Nested::Runs) return nested;
  std::shared_ptr<ContentSource const> const source = inner.source ? inner.source : nesting.Read(inner.stream);
  QorObj const resources = nesting.ResourcesOf(inner);
  Nesting::Level const level(nesting, inner.stream, resources, Nesting::kInner);
  // The box clips tiles alone. The state is copied only for that, as glyphs may come in great
  // numbers.
  if (inner.kind == InnerContent::Glyph || !Wants(Sink::kClips)) {
    Content(*this, *source, resources, inner.state, inner.isColored).Execute();
  } else {
    GraphicState clipped = inner.state;
    ClipToBox(inner.stream, clipped);
    Content(*this, *source, resources, clipped, inner.isColored).Execute();
  }
  return nested;
}

}  // namespace

// -1 if there is none. Written entries are searched as text: in "<</MCID 7>>" the key stands at 2,
// so the lexer begins at 7 and its next token is the number.
int32_t MarkedContent::Number() const {
  if (inlineEntries.empty()) {
    QorObj const number = GetEntry(properties, Names::MCID);
    return IsNull(number) ? -1 : GetInteger(number);
  }
  size_t const key = inlineEntries.find("/MCID");
  return key == std::string_view::npos ? -1 : syntax::Lexer(inlineEntries, key + 5).Next().Integer();
}

// ---------------------------------------------------------------------------------------------------------------------

GraphicState Interpreter::InitialState(Matrix const& matrix) {
  // One object serves all initial states, so whoever wants other effects has to make a copy.
  static std::shared_ptr<Effects const> const plain = std::make_shared<Effects>();
  GraphicState state;
  state.matrix = matrix;
  state.effects = plain;
  return state;
}

Interpreter::Interpreter(Document& document, Sink& sink)
    : document_(document), sink_(sink), nesting_(std::make_shared<Nesting>()) {}

// Shares the nesting, not a copy of it, so content run for another sink counts with the content
// around it.
Interpreter::Interpreter(Interpreter const& around, Sink& sink)
    : layers(around.layers), document_(around.document_), sink_(sink), nesting_(around.nesting_) {}

void Interpreter::RunPage(QorObj page) { Run(ContentSource::OfPage(document_, page), InitialState()); }

Nested Interpreter::Run(ContentSource const& source, GraphicState const& state) {
  // A sink may call this while other content runs; its content then counts as inner content.
  int const levels = nesting_->IsOutermost() ? 0 : Nesting::kInner;
  Nested const nested = nesting_->StateOf(source.owner, levels);
  if (nested != Nested::Runs) return nested;
  Nesting::Level const level(*nesting_, source.owner, source.resources, levels);
  ::Run run{document_, sink_, sink_.Wishes(), layers, *nesting_};
  Content(run, source, source.resources, state, source.isColored).Execute();
  return nested;
}

Nested Interpreter::RunForm(QorObj stream, GraphicState const& state, QorObj resourcesAround) {
  ::Run run{document_, sink_, sink_.Wishes(), layers, *nesting_};
  if (IsNull(resourcesAround)) return run.Form(stream, state, {});
  // A level without a stream, there only so that a form without resources finds these. It has to
  // stand until the form is done.
  Nesting::Level const around(*nesting_, {}, resourcesAround, 0);
  return run.Form(stream, state, {});
}

Nested Interpreter::Run(InnerContent const& inner) {
  return ::Run{document_, sink_, sink_.Wishes(), layers, *nesting_}.Inner(inner);
}

QorObj Interpreter::ResourcesOf(InnerContent const& inner) const { return nesting_->ResourcesOf(inner); }

std::shared_ptr<ContentSource const> Interpreter::Read(QorObj stream) { return nesting_->Read(stream); }
