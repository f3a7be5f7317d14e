// Forms, pictures, shadings, tiles, glyphs and descriptions of which some place has lost a part, and letters of fonts.
// Where others still draw them, they stay. Else nothing may go on holding them, such as resources that pages share.
//
//   Leftovers leftovers(document);
//   leftovers.NoteLoss(form.stream);
//   leftovers.NoteDrawn(image.stream);  // by another place
//   leftovers.Find(pages, goneAnnotations);
//   …                                   // when the pages have their new content:
//   leftovers.Destroy();
#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/base/names.h"
#include "engine/content/interpreter.h"
#include "engine/objects/object.h"
#include "engine/redaction/document_parts.h"

class Leftovers {
 public:
  explicit Leftovers(Document& document) : document_(document), drawn_(document) {}

  void NoteLoss(QorObj stream);
  void NoteDrawn(QorObj stream) { drawn_.streams.insert(stream.value); }
  void NoteDrawn(InnerContent const& inner) { drawn_.Run(inner); }  // with all that lies in it

  // Most fonts of documents hold no more than these need: each letter, width and name in them tells of text.
  void NoteLostLetter(Font const& font, FontCode code);
  void NoteDrawnLetter(Font const& font, FontCode code);

  // Looks for those that other pages draw, or annotations. `pages` get new content, and lose these annotations. Raises
  // where letters cannot be taken out of a font, or a scan not be made anew that shares their shapes with a lost one.
  void Find(std::vector<QorObj> const& pages, std::vector<QorObj> const& goneAnnotations);

  // What Find left over. References to it read as null from then on.
  void Destroy();

  // Leaves the fonts nothing but what is still shown, and in no order that tells what was. To be called when all else
  // has its new form.
  void ForgetLetters(DocumentParts const& parts);

 private:
  using Letters = std::unordered_map<uint64_t, std::unordered_set<uint32_t>>;  // codes by their fonts

  // All that content draws, however deep it lies.
  struct Drawn : Sink {
    explicit Drawn(Document& document) : interpreter(document, *this) {}

    unsigned Wishes() const override { return kPainted | kHidden | kInner | kWhole; }
    bool BeginForm(PlacedForm const& form) override { return !form.isPostScript && IsNew(form.stream); }
    bool BeginInner(InnerContent const& inner) override {
      return inner.kind == InnerContent::Mask || IsNew(inner.stream);  // a mask's form follows
    }
    void TakePath(PaintedPath const& path) override { NoteShadings(path.state); }
    void TakeText(ShownText const& text) override {
      Font const& font = *text.state.text.font;
      NoteShadings(text.state);
      auto const known = letters.find(font.Dictionary().value);
      if (known == letters.end()) return;
      for (ShownText::Piece const& piece : text.pieces) {
        for (std::string_view rest = piece.string; !rest.empty();) known->second.insert(font.Next(rest).value);
      }
    }
    void TakeShading(PaintedShading const& shading) override { streams.insert(shading.shading.value); }
    void TakeImage(ShownImage const& image) override { streams.insert(image.stream.value); }
    void BeginMarkedContent(MarkedContent const& marked) override { streams.insert(marked.properties.value); }
    void NoteShadings(GraphicState const& state) {
      for (Color const* const color : {&state.fill, &state.stroke}) {
        if (color->Pattern()) streams.insert(GetEntry(color->Pattern()->Object(), Names::Shading).value);
      }
    }
    bool IsNew(QorObj stream) { return streams.insert(stream.value).second; }
    void Run(InnerContent const& inner) {
      if (BeginInner(inner)) interpreter.Run(inner);
    }

    Interpreter interpreter;
    std::unordered_set<uint64_t> streams;
    Letters letters;  // of those fonts that are in it
  };

  void AddAnnotations(QorObj page, std::unordered_set<uint64_t> const& gone);
  std::vector<QorObj> PagesWith(std::vector<QorObj> const& objects);
  void SeparateScans();
  std::unordered_set<uint64_t> TakeOutFonts(DocumentParts const& parts);

  Document& document_;
  std::vector<QorObj> lost_;
  std::unordered_set<uint64_t> known_;                // of them
  std::vector<std::pair<QorObj, QorObj>> separated_;  // scans, and what they become
  Letters lostLetters_;
  std::unordered_set<uint64_t> touched_;        // fonts that lost any, although others may show it
  std::unordered_map<uint64_t, bool> partial_;  // fonts, by their dictionaries
  Drawn drawn_;
};
