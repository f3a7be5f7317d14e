// Rewrites content. A filter hears what the interpreter finds (sink.h), and replaces, drops or adds operators; all
// others stay byte for byte.
//
//   class WithoutImages : public OperatorFilter {
//    public:
//     using OperatorFilter::OperatorFilter;
//     void TakeImage(ShownImage const& image) override { Drop(image.range); }
//   };
//   WithoutImages filter(document);
//   filter.Rewrite({page});
//   filter.Apply();
//
// What the content uses is rewritten with it: forms, tiling patterns, soft masks, Type 3 glyphs; and so are the
// appearances of annotations. Where others use them, too, the content gets copies of its own. A filter whose work
// depends on the place, the colors or the like of what it finds says so by UseOf, and gets each use for itself:
//
//   std::string UseOf(GraphicState const& state) override { return SpellMatrix(state.matrix); }
//
// Tiles and glyphs have many places: a pattern is rewritten as its first tile lies, a font without any place. Filters
// that look at places leave both as they are (RewriteResource), and take tiles and glyphs where they are painted:
// TileOf and ForEachGlyph (inner_content.h) and TileGrid have them, and RewriteInner makes of each what that use needs.
//
// Nothing that is there changes before Apply, and nothing remains of a filter that goes without it. What cannot be
// rewritten as a whole raises, such as content that lies too deep in other content.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/content/interpreter.h"
#include "engine/content/new_resources.h"
#include "engine/content/text_gap.h"

class OperatorFilter : public Sink {
 public:
  explicit OperatorFilter(Document& document, CoreOCContext layers = {});
  ~OperatorFilter() override;

  // Edits of these pages that callers have not written yet are written first.
  void Rewrite(std::vector<QorObj> const& pages);
  void Apply();

  // A form alone: a new stream, or the same one when it stays as it is. Belongs to whoever calls. It begins in the
  // given state.
  QorObj RewriteForm(QorObj stream, QorObj resourcesAround, GraphicState const& state = Interpreter::InitialState());

  // Filters that override these call them, too.
  unsigned Wishes() const override { return kPainted | kHidden | kOperators | kWhole; }
  bool BeginForm(PlacedForm const& form) override;
  void EndForm(PlacedForm const& form) override;
  void SkipForm(PlacedForm const& form, Nested nested) override;
  void TakeCutPath(CutPath const& path) override;  // makes it whole, so that what changes the path leaves others alone
  void TakeOperator(Operator const& op) override;

 protected:
  // ---- Of the content that is being interpreted ---------------------------------------------------------------------

  // Takes the place of earlier edits that begin in the range. An empty range adds: before what stands there, whatever
  // that becomes, and behind what was added there before. No text needs blanks around it.
  void Replace(Range range, std::string text);
  void Drop(Range range) { Replace(range, {}); }

  // Adds content behind all that the page has, in the state in which it began, whatever it leaves open.
  void PutOnTop(std::string text) { levels_.front().onTop += text; }

  std::string NameOf(ResourceKind kind, QorObj object);  // with its slash
  void NeedOwnNames();                                   // without those that the old content alone has

  // Letters go where the procedure says so, which takes them as ForEachCharacter tells them. All others stay in place,
  // and what lay between them can't be told from the file (text_gap.h).
  template <class Procedure>
  void DropLetters(ShownText const& text, Procedure&& isDropped) {
    levels_.back().gap.Drop(text, isDropped);
  }
  // Opens and closes a gap in which all text is dropped.
  void BeginGap() { levels_.back().gap.Begin(); }
  void EndGap() { levels_.back().gap.End(); }

  // What the operator becomes when its resource changes, or text is dropped around it; nothing when it stays.
  std::optional<std::string> Rewritten(Operator const& op);

  // The page, form, pattern or glyph, and a new value for one of its entries; null removes it.
  QorObj ContentObject() const { return levels_.back().content; }
  void ChangeEntry(Atom key, QorObj value) { levels_.back().newEntries.emplace_back(key, value); }
  void DropEntry(Atom key) { ChangeEntry(key, {}); }

  QorObj LastForm() const { return lastForm_; }  // what the one that ended last has become

  // What the document's tags say of a form is said of another one from Apply on, or of none (null). That happens by
  // itself for forms that are rewritten.
  void MoveTags(QorObj form, QorObj to) { movedTags_[form.value] = to; }
  Interpreter const& Running() const { return interpreter_; }

  // What a tile, glyph or mask becomes where it is used so; itself when it stays as it is.
  QorObj RewriteInner(InnerContent const& inner);

  // ---- What filters may decide --------------------------------------------------------------------------------------

  // What rewritten content depends on besides its stream, of the state in which it begins: its place for a redaction.
  // Uses with the same answer share the result.
  virtual std::string UseOf(GraphicState const&) { return {}; }
  virtual std::string UseOfForm(PlacedForm const& form) { return UseOf(form.state); }  // as it begins and as it ends

  enum class ContentKind : uint8_t { Page, Form, Pattern, Glyph };  // masks and appearances are forms
  virtual void BeginContent(ContentKind, GraphicState const&) {}
  virtual void EndContent() {}
  virtual std::string Finished(std::string text) { return text; }  // what becomes of its new text after that

  // What a font, pattern or extended graphic state becomes; itself when it stays as it is. The state is that in which
  // it is chosen; that of a tiling pattern has its place and its colors.
  virtual QorObj RewriteResource(ResourceKind kind, QorObj object, GraphicState const& state);

  // A font of Type 3 whose glyphs begin in the given state. Uses with the same text share the result.
  QorObj RewriteFont(QorObj font, std::string const& use = {}, GraphicState const& state = Interpreter::InitialState());

  virtual void TakeAnnotation(QorObj annotation);  // of the page that was rewritten last

  // Whether resources go that the content does not name: they may hold what was dropped elsewhere.
  virtual bool DropsUnused() const { return false; }

  // Whether content that names the resources of what is around it gets these for its own. It drops unused ones, too.
  virtual bool GivesResources() const { return false; }

  // Notes an entry for Apply to put; a null value removes the entry.
  void PutLater(QorObj owner, Atom key, QorObj value) { changes_.push_back({owner, key, value}); }

  Document& document_;

 private:
  struct Edit {
    size_t end;
    std::string text;
  };
  using EditPlace = std::pair<size_t, bool>;  // where it begins, and whether it replaces something there
  using Edits = std::multimap<EditPlace, Edit>;
  // Resources that one or more contents name.
  struct ResourceNames {
    QorObj old;
    std::unique_ptr<NewResources> changed;  // null as long as the old ones do
  };
  // A content on its way.
  struct Level {
    QorObj content;
    std::shared_ptr<ResourceNames> names;
    TextGap gap = {};
    bool isWhole = true;  // else it lacks content around it, which it would have elsewhere
    Edits edits = {};
    std::string onTop = {};  // of a page
    std::vector<std::pair<Atom, QorObj>> newEntries = {};
  };
  struct Change {
    QorObj owner;
    Atom key;
    QorObj value;
  };
  using Use = std::pair<uint64_t, std::string>;

  void Begin(QorObj content, QorObj resources);
  Level End();
  void Need(Nested nested) const;
  QorObj ResourcesAround() const { return levels_.empty() ? QorObj() : levels_.back().names->old; }
  void Run(InnerContent const& inner);
  std::string Edited(std::string_view text, Edits const& edits);
  bool DropUnused(ResourceNames& names, std::string_view text);
  void GiveResources(ResourceNames& names, QorObj own, std::string_view text) const;
  void DropReplaced(ResourceNames& names, std::string_view oldText, std::string_view text) const;
  QorObj Changed(QorObj stream, Level const& level, bool ownsResources);  // what it has become
  void Place(PlacedForm const& form, QorObj changed);
  std::optional<std::string> WithNewResource(Operator const& op);
  template <class Procedure>
  QorObj RewriteAlone(QorObj stream, QorObj resourcesAround, Procedure&& run);
  QorObj RewriteExtGState(QorObj dictionary, GraphicState const& state);
  void Remember(Use use, QorObj changed, bool isWhole);
  static Use KeyOf(QorObj object, QorObj resources, std::string const& use);
  void RewritePage(QorObj page);

  std::unique_ptr<Undo> undo_;  // all, without Apply
  Interpreter interpreter_;
  std::vector<Level> levels_;
  std::map<Use, QorObj> done_;                    // by the old object
  QorObj lastForm_;                               // what that one has become
  std::unordered_map<uint64_t, bool> openFonts_;  // that are being rewritten; whether they name themselves
  int inParts_ = 0;
  std::vector<Change> changes_;
  std::unordered_map<uint64_t, QorObj> movedTags_;
  std::vector<QorObj> pages_;
};
