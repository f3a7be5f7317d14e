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
// appearances of annotations. Where others use them, too, the content gets copies of its own.
//
// Nothing that is there changes before Apply, and nothing remains of a filter that goes without it. What cannot be
// rewritten as a whole raises.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/content/interpreter.h"
#include "engine/content/new_resources.h"

class OperatorFilter : public Sink {
 public:
  explicit OperatorFilter(Document& document, CoreOCContext layers = {});
  ~OperatorFilter() override;

  // Edits of these pages that callers have not written yet are written first.
  void Rewrite(std::vector<QorObj> const& pages);
  void Apply();

  // A form, pattern or glyph alone: a new stream, or the same one when it stays as it is. Belongs to whoever calls.
  // It begins in the given state.
  QorObj RewriteStream(QorObj stream, QorObj resourcesAround, GraphicState const& state = Interpreter::InitialState());

  // Filters that override these call them, too.
  unsigned Wishes() const override { return kPainted | kHidden | kOperators; }
  bool BeginForm(PlacedForm const& form) override;
  void EndForm(PlacedForm const& form) override;
  void SkipForm(PlacedForm const& form) override;
  void TakeOperator(Operator const& op) override;

 protected:
  // ---- Of the content that is being interpreted ---------------------------------------------------------------------

  // Takes the place of earlier edits that begin in the range; an empty range adds. No text needs blanks around it.
  void Replace(Range range, std::string text);
  void Drop(Range range) { Replace(range, {}); }

  std::string NameOf(ResourceKind kind, QorObj object);  // with its slash

  static std::string Spell(Operator const& op);

  // The operator with what its resource has become; nothing when that is the same.
  std::optional<std::string> WithNewResource(Operator const& op);

  void DropEntry(Atom key);  // of the form, pattern or glyph

  // ---- What filters may decide --------------------------------------------------------------------------------------

  // What a rewritten form depends on besides its stream, of the state in which it is drawn: its place for a redaction.
  // Uses with the same answer share the result.
  virtual std::string UseOf(GraphicState const&) { return {}; }

  enum class ContentKind : uint8_t { Page, Form, Pattern, Glyph };  // masks and appearances are forms
  virtual void BeginContent(ContentKind, GraphicState const&) {}
  virtual void EndContent() {}

  // What a font, pattern or extended graphic state becomes; itself when it stays as it is.
  virtual QorObj RewriteResource(ResourceKind kind, QorObj object, QorObj resourcesAround);

  // Before the content of a pattern, mask, glyph or appearance. False leaves all of that out.
  virtual bool BeginStream(QorObj) { return true; }

  virtual void TakeAnnotation(QorObj annotation);

  // Whether resources go that the content does not name: they may hold what was dropped elsewhere.
  virtual bool DropsUnused() const { return false; }

  // For Apply to put; a null value removes the entry.
  void PutLater(QorObj owner, Atom key, QorObj value) { changes_.push_back({owner, key, value}); }

  Document& document_;

 private:
  struct Edit {
    Range range;
    std::string text;
  };
  // Resources that one or more contents name.
  struct ResourceNames {
    QorObj old;
    std::unique_ptr<NewResources> changed;  // null as long as the old ones do
  };
  // A content on its way.
  struct Level {
    std::shared_ptr<ResourceNames> names;
    std::vector<Edit> edits = {};
    std::vector<Atom> droppedEntries = {};
  };
  struct Change {
    QorObj owner;
    Atom key;
    QorObj value;
  };
  using Use = std::pair<uint64_t, std::string>;

  void Run(ContentSource const& source, ContentKind kind, GraphicState const& state);
  static std::string Edited(std::string_view text, std::vector<Edit> const& edits);
  bool DropUnused(ResourceNames& names, std::string_view text);
  QorObj Finish(QorObj stream, bool ownsResources);
  QorObj RewriteFont(QorObj font, QorObj resourcesAround);
  QorObj RewriteState(QorObj state, QorObj resourcesAround);
  Use KeyOf(QorObj stream, GraphicState const& state, QorObj resourcesAround);
  void RewritePage(QorObj page);

  struct Work;
  std::unique_ptr<Work> work_;  // what is undone without Apply
  Interpreter interpreter_;
  std::vector<Level> levels_;
  std::map<Use, QorObj> done_;  // by the old object; null while it is being rewritten
  std::vector<Change> changes_;
  std::vector<QorObj> pages_;
};
