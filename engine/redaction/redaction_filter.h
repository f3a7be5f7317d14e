// Removes from pages what they draw in some areas, and what tells of it.
//
//   RedactionFilter filter(document, structure, leftovers);
//   filter.Redact({{page, RedactedArea(mark.quads), {mark}}}, {});
//   filter.Apply();
//
// What lies there is gone, whether it can be seen or not. Raises for what cannot be removed faithfully.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/annotations/redaction_mark.h"
#include "engine/editing/operator_filter.h"
#include "engine/redaction/leftovers.h"
#include "engine/redaction/letter_shadows.h"
#include "engine/redaction/marked_letters.h"
#include "engine/redaction/pattern_cutter.h"
#include "engine/redaction/redacted_area.h"
#include "engine/redaction/redacted_structure.h"
#include "engine/redaction/redacted_words.h"
#include "engine/redaction/setup_gap.h"
#include "engine/redaction/unseen_parts.h"

class RedactionFilter : public OperatorFilter {
 public:
  RedactionFilter(Document& document, StructureTexts& structure, Leftovers& leftovers)
      : OperatorFilter(document), structure_(structure), leftovers_(leftovers), letters_(document) {}

  struct MarkedPage {
    QorObj page;
    RedactedArea area;
    RedactedArea cutOff;               // where only letters go that a clip hides
    std::vector<RedactionMark> marks;  // what they want in its place is drawn above the rest
  };
  // Where a page has more than it shows, this also goes without the parts that nobody sees.
  void Redact(std::vector<MarkedPage> const& pages, UnseenParts const& unseen);

  // What it has removed, as far as fonts tell what their letters mean.
  std::u16string const& LostText() const { return lostText_.All(); }

  std::vector<QorObj> const& LossyForms() const { return lossyForms_; }  // as they were

 private:
  using Dashes = std::vector<double>;
  struct DashSetting {  // an operator that sets some
    Range range;
    Dashes const* dashes;
    QorObj state;  // that has them, with others; null: the operator has
  };
  struct Mark {
    Range range;
    Atom tag;
    QorObj properties;
    std::string inlineEntries;
    bool hasLost = false, hasLostUnseen = false, hasRest = false;
  };
  static constexpr size_t kNoPath = SIZE_MAX;
  struct PathUnderWay {
    size_t begin = kNoPath;
    Clip clipBefore = {};
    bool clips = false;
    std::optional<std::string> paint = {};  // what is painted in its place
  };
  struct Content {
    QorObj owner;  // whose numbers its marks have
    std::vector<Mark> marks = {}, emptyMarks = {};
    bool hasLost = false, hasRest = false;
    PathUnderWay path = {};
    SetupGap setups = {};
    std::vector<DashSetting> dashes = {};

    // The text object.
    bool hasClippingText = false, hasLostClippingText = false;

    int saves = 0;   // that are open
    size_t end = 0;  // of the last operator
  };

  unsigned Wishes() const override { return OperatorFilter::Wishes() | kClips; }
  std::string UseOf(GraphicState const& state) override;
  bool DropsUnused() const override { return hasLost_; }
  void BeginContent(ContentKind kind, GraphicState const& state) override;
  void EndContent() override;
  std::string Finished(std::string text) override;
  void TakeAnnotation(QorObj annotation) override;
  QorObj RewriteResource(ResourceKind kind, QorObj object, GraphicState const& state) override;

  bool BeginForm(PlacedForm const& form) override;
  void EndForm(PlacedForm const& form) override;
  void BeginMarkedContent(MarkedContent const& marked) override;
  void EndMarkedContent(Range range) override;

  void TakeCutPath(CutPath const& path) override;
  void TakePath(PaintedPath const& path) override;
  void TakeText(ShownText const& text) override;
  void TakeImage(ShownImage const& image) override;
  void TakeShading(PaintedShading const& shading) override;
  void TakeOperator(Operator const& op) override;
  using OperatorFilter::Replace;

  enum class Rest : uint8_t { All, Some, Nothing };
  MarkedPage const& Marked() const { return (*pages_)[pageNumber_ - 1]; }
  // Whether it is the content of a page that has no marks, and loses only what nobody sees of it.
  bool IsUnmarked() const { return contents_.size() == 1 && Marked().area.Parts().empty(); }
  void NoteRestOfForm(PlacedForm const& form, Rest rest);
  void NoteLoss();
  void NoteLostThing();  // that is all gone
  void NoteRest();       // of what is painted
  void Replace(SetupGap::Edits const& edits);
  void DropDescriptions(Mark const& mark);
  void TakeEmptyMarks();
  RedactedWords const& LostWords();
  void AddOverlay();

  void EndText(Operator const& op);
  void EndPath(Operator const& op);
  bool IsHiddenByMask(GraphicState const& state) const;
  void NoteLines(GraphicState const& state, bool isCut, bool isLeft);
  std::string Outlines(Path const& path, GraphicState const& state, Color const& color);

  void CutImage(ShownImage const& shown);
  std::vector<Polygon> CroppedFrom(ShownImage const& shown);
  std::optional<QorObj> RestOf(ShownImage const& shown);
  void FindPrintedWords(PageWords const& words, std::vector<TextInPart> const& texts);
  void SetArea(RedactedArea const& area);
  bool IsInTile() const { return area_ != &Marked().area && !(ofPart_ && area_ == &*ofPart_); }
  bool EnterPart(QorObj stream, GraphicState const& state);  // true: LeavePart has to follow
  Box SeenThrough(Clip const& clip) const;                   // of the page, or of the tile as the first one lies
  RedactedArea const& AreaBehind(Clip const& clip);
  void LeavePart();
  bool IsMarked(ShownText const& text, FontCode code, Matrix const& glyph);
  bool IsUnseen(ShownText const& text, Matrix const& glyph) const;
  bool IsCovered(size_t begin, Point place) const;  // what the page's content has there
  Matrix NarrowingFrom(Point start) const;
  double AscentOf(ShownText const& text);
  PatternCutter PatternsIn(RedactedArea const& area);
  QorObj RewriteTile(InnerContent const& tile, RedactedArea const& area, Box const& seen);
  std::string Spelled(Color const& color, bool isStroke);
  Color TakeColors(Range range, GraphicState const& state, Box const& filled, Box const& stroked);

  StructureTexts& structure_;
  Leftovers& leftovers_;
  std::vector<MarkedPage> const* pages_ = nullptr;
  UnseenParts const* unseen_ = nullptr;
  size_t pageNumber_ = 0;  // among these, counted from 1
  RedactedArea const* area_ = nullptr;
  // Of words that lose letters in that of the page.
  std::optional<RedactedArea> lines_, offPage_, cutOff_, wordsAround_, outlines_, drawnWords_;
  // How high its letters are in each of its parts, but for those of scans, and where these are printed: with their
  // part, and all that pictures lose besides.
  std::vector<double> heights_;
  std::vector<Polygon> prints_;
  std::optional<RedactedArea> printed_;
  std::vector<PageGlyphs::Narrowed> narrowed_;
  WordFont const* wordFont_ = nullptr;  // of the latest font
  Ref<Font> wordFontOf_;
  std::optional<std::vector<SeenLetters>> seenLetters_;
  struct Cover {
    size_t begin;  // in the page's content: it hides text before that
    ConvexPart place;
  };
  std::vector<Cover> covers_;
  std::optional<RedactedArea> ofPart_;  // with what nobody sees of a form or picture
  Box seen_;                            // of the page, where it shows that
  std::optional<Box> seenOfTile_;
  Clip lastClip_;
  std::optional<RedactedArea> behindClip_;  // where that of the page has most of what is seen through it
  int areas_ = 0, areaNumber_ = 0;          // of all that there were
  std::optional<PatternCutter> inArea_;
  PatternCutter* patterns_ = nullptr;  // in that area

  std::vector<Content> contents_;
  bool hasLost_ = false, hasRest_ = false;  // the content that ended last
  std::map<std::string, Rest> uses_;        // of forms: what is left of them
  bool isBlackClear_ = false;               // in a mask by brightness
  size_t aroundMask_ = 0;                   // the contents around it
  std::set<std::string> emptyMasks_;        // that let nothing through any more
  // Without what they lost, by what they were, their places and the marks there.
  std::map<std::string, std::optional<QorObj>> images_;
  std::vector<QorObj> lossyForms_;
  struct DashUse {
    std::shared_ptr<Dashes const> held;
    bool isCut = false, isLeft = false;  // some line with them
  };
  std::unordered_map<Dashes const*, DashUse> dashes_;
  MarkedLetters letters_;
  LetterText lostText_;
  RedactedWords lostWords_;  // those of that text up to here
  size_t lostWordsEnd_ = 0;
};
