// Page content taken apart: a list of elements that callers read, change and put elsewhere.
//
//   Ref<ElementList> const content = ElementList::Read(document, ContentSource::OfPage(document, page));
//   content->elements.erase(content->elements.begin());
//   NewContent const changed = ComposeContent(document, *content, text);  // content_writer.h
//
// Elements are what callers make of them. Where they come from (`origin`) matters only to writing, which copies what
// nobody has touched.
#pragma once

#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "engine/api/content_records.h"
#include "engine/base/counted.h"
#include "engine/base/ends.h"
#include "engine/base/two_ended_vector.h"
#include "engine/content/interpreter.h"
#include "engine/editing/origin.h"

class CopiedObjects;
class ElementList;
struct Image;

constexpr GraphicStateMarks kAllMarks = static_cast<GraphicStateMarks>(0x7FF);

// All edits of the thread's elements are numbered, so that it is cheap to tell whether there were any.
uint64_t EditCount();
uint64_t NewEdit();

class Element : public Counted {
 public:
  static constexpr CountedKind kKind = CountedKind::Element;

  ElementType Type() const { return type_; }

  // The box in the content's space, with the stroke's width, joins and caps, not cut by the clip; may be empty.
  virtual Box Bounds() const = 0;

  // The element's space to the content's.
  virtual Matrix GetMatrix() const { return state ? state->matrix : Matrix(); }
  virtual void SetMatrix(Matrix const& matrix);

  // What layers show it; null: always shown.
  virtual QorObj Membership() const { return {}; }

  virtual Ref<Element> Clone() const = 0;  // images and forms go on sharing their streams

  // The time when it or its clip was changed last (EditCount); 0: never since it was read.
  virtual uint64_t LastEdit() const;
  virtual void NoteEdit();
  uint64_t lastEdit = 0;

  // Its content was read again and has it no more: changes would count nowhere, until a caller puts it somewhere.
  struct OwnFlag {  // copies do not have it
    bool value = false;
    OwnFlag() = default;
    OwnFlag(OwnFlag const&) {}
  } isGone;
  virtual void ComeBack() { isGone.value = false; }

  uint64_t place = 0;   // the handle of the list into which a caller has put it
  uint64_t placed = 0;  // the time of that, as for edits
  bool isInSeveral = false;
  // Callers may change a form or picture before they put it into the next list, and want each place to stay as it was.
  bool differsByPlace = false;
  std::shared_ptr<CopiedObjects> asWritten;  // in the last list that was written with it; null: it needs no copies

  // Null for containers, groups and texts, whose parts have their own. The clip in it is that of the source.
  std::shared_ptr<GraphicState const> state;
  GraphicState& ChangeState();  // a copy of its own, to write into
  // What callers have set. It holds in a form, too, where content begins in the state around it.
  GraphicStateMarks callersOwn = GraphicStateMarks::None;
  void TakeState(CoreGraphicStateRecord const& record);

  // Called before it stands among other resources than those with which it was read.
  virtual void BringResources(QorObj home) const;

  // The last change of the extended graphic state that callers were given, if it reaches the document only so.
  uint64_t LastEditOfEffects() const;

  // Whether callers hold the element or a part of it, and may go on changing it.
  virtual bool IsInUse() const;

  // ---- The clip as callers see it -----------------------------------------------------------------------------------

  class ClipList : public Counted {
   public:
    static constexpr CountedKind kKind = CountedKind::Clip;
    ClipList() : Counted(kKind) {}
    TwoEndedVector<Ref<Element>> elements;  // paths and texts
    uint64_t lastEdit = 0;
    // Neither looks at clips that the elements have: these count for nothing here, and may lead back.
    uint64_t LastEdit() const;
    bool IsInUse() const;
    Ref<ClipList> Clone() const;  // with copies of the elements
  };
  virtual Ref<ClipList> const& GetClip();  // made of the state's when first asked for; null when not clipped
  virtual void SetClip(Ref<ClipList> newClip);
  Ref<ClipList> clip;
  bool hasOwnClip = false;  // set by a caller: the source's counts no more

  Origin origin;

 protected:
  explicit Element(ElementType type) : Counted(kKind), type_(type) {}
  Element(Element const&) = default;

 private:
  ElementType const type_;
};
using ClipList = Element::ClipList;

class PathElement : public Element {
 public:
  PathElement() : Element(ElementType::Path) {}
  Box Bounds() const override;
  void NoteEdit() override;
  Ref<Element> Clone() const override { return MakeRef<PathElement>(*this); }

  Path path;
  PaintOp paint = PaintOp::None;
  uint64_t madeAnew = 0;  // the time, as for edits, since when callers' element has this path in place of another

 private:
  mutable std::optional<Box> bounds_;  // since the last edit: strokes take long to measure, and callers ask again
};

class TextElement;

// What glyphs of Type 3 fonts draw, at size 1, as far as somebody asked: their content has to be read for it.
using GlyphBoxes = std::map<std::pair<Font const*, uint32_t>, Box>;

// The box around one glyph. Empty when it draws nothing, or cannot be read.
Box BoxOfDrawnGlyph(Font const& font, FontCode code);

// How high a box around characters is. Many programs give the reach of a font's tallest sign as that of its letters,
// which in Chinese fonts is over the lines above and below.
enum class BoxHeight { OfFont, OfOneLine };

// Around a character, without the spacing behind it: many files take back most of that, and the next letter stands
// there. The matrix as ShownText::ForEachCharacter gives it.
std::array<Point, 4> CornersOf(Font const& font, FontCode code, Matrix const& glyph,
                               BoxHeight height = BoxHeight::OfFont);

class TextRun : public Element {
 public:
  TextRun() : Element(ElementType::TextRun) {}
  void NoteEdit() override;
  Box Bounds() const override;
  Matrix GetMatrix() const override { return matrix; }
  void SetMatrix(Matrix const& newMatrix) override;
  Ref<Element> Clone() const override { return MakeRef<TextRun>(*this); }

  // Calls the procedure with a ShownText.
  template <class Procedure>
  void Show(Procedure&& procedure) const {
    std::vector<ShownText::Piece> views;
    for (Piece const& piece : pieces) views.push_back({piece.string, piece.adjustment});
    procedure(ShownText(*state, MatrixInState(), views, origin.range));
  }
  Box Ink(GlyphBoxes& boxes) const;  // around what the glyphs draw, which may reach beyond the bounds
  void BringResources(QorObj home) const override;
  std::string Codes() const;
  Matrix MatrixInState() const;  // for "Tm"

  struct Character {
    FontCode code;
    Matrix glyph;   // at size 1, to the content's space
    Point advance;  // there
  };
  std::vector<Character> Characters() const;
  size_t CountCharacters() const;
  // Around characters, in the space that the matrix leads from.
  Box BoxOf(std::vector<Character> const& characters, Matrix const& space, BoxHeight height) const;
  Box const& OwnBox(BoxHeight height) const;  // of all, in the run's own space
  Ref<TextRun> CutOff(size_t first);          // the characters from there on, which leave this run

  struct Piece {
    std::string string;
    double adjustment;
  };
  std::vector<Piece> pieces;
  Matrix matrix;      // text space to the content's, without the font's size
  Matrix textMatrix;  // as the source has it, for as long as nobody has moved the run
  bool isMoved = false;

  // A text holds it, or did so until it went, which callers cannot know.
  bool isInText = false;
  struct Holder {  // copies of the run have none
    TextElement* text = nullptr;
    Holder() = default;
    Holder(Holder const&) {}
    Holder& operator=(Holder const&) { return *this; }
  } holder;

 private:
  mutable std::map<BoxHeight, Box> ownBoxes_;  // since the last edit
};

class TextElement : public Element {
 public:
  TextElement() : Element(ElementType::Text) {}
  ~TextElement() override;
  Box Bounds() const override;
  Matrix GetMatrix() const override { return runs.empty() ? Matrix() : runs[0]->matrix; }
  void SetMatrix(Matrix const& newMatrix) override;  // moves all runs
  // One for all runs, which stays when they go. Whoever changes its elements changes it for all.
  Ref<ClipList> const& GetClip() override;
  void SetClip(Ref<ClipList> newClip) override;
  Ref<Element> Clone() const override;
  uint64_t LastEdit() const override;
  bool IsInUse() const override;
  void BringResources(QorObj home) const override;
  void ComeBack() override;

  void Append(Ref<TextRun> run);                // a new one
  void Insert(size_t index, Ref<TextRun> run);  // a copy when another text holds it; clipped as the text is
  void Remove(size_t index, size_t count);

  TwoEndedVector<Ref<TextRun>> runs;  // changed by the functions above alone

  // ---- Single characters, counted through all runs ------------------------------------------------------------------

  size_t CountCharacters() { return RunEnds().Total(); }
  struct CharacterPlace {
    size_t run, index;  // and there
  };
  CharacterPlace FindCharacter(size_t index);  // raises BadIndex
  TextRun::Character const& At(CharacterPlace place);
  void SplitBefore(CharacterPlace place);
  void HearOfChange(TextRun const& run);

 private:
  void Hold(size_t index, Ref<TextRun> run);
  size_t IndexOf(TextRun const& run) const;
  Ends const& RunEnds();

  bool areCounted_ = false;
  Ends ends_;                          // of the runs, in characters
  size_t lastChanged_ = 0;             // a run, or the place of one that has gone
  bool isLastCounted_ = true;          // else it may still be changing
  TextRun const* measured_ = nullptr;  // the last one of which somebody asked for a character
  std::vector<TextRun::Character> characters_;
};

class ImageElement : public Element {
 public:
  ImageElement() : Element(ElementType::Image) {}
  Box Bounds() const override { return Box{0, 0, 1, 1}.Transformed(GetMatrix()); }
  Ref<Element> Clone() const override;

  Image Read();         // what its dictionary says; the data stay this element's
  Image Describe();     // the same without data, which need not be readable
  QorObj Dictionary();  // or stream
  QorObj Resources() const { return IsNull(resources) ? named.Get() : resources.Get(); }
  QorObj Membership() const override;
  QorObj StreamToChange();  // the element's own
  void SetStream(QorObj newStream);
  void BringResources(QorObj home) const override;

  LastingObject stream;             // null for an inline image
  mutable bool hasClones = false;   // or is one, so that others may show the same stream
  std::string entries, inlineData;  // of an inline image: from "<<" to ">>", and encoded
  HeldObject inlineDictionary;      // made of these when somebody first asks for it
  HeldObject resources;             // where its color spaces by name are
  LastingObject named;              // the same with no more than the image names; null: nothing
  Ref<ColorSpace> space;            // that a caller has borrowed
  uint64_t maskOf = 0;  // the handle of the image that a soft mask comes from, whose samples alone its "Matte" is in
};

// A form, or a PostScript object, which draws nothing.
class FormElement : public Element {
 public:
  explicit FormElement(ElementType type = ElementType::Form) : Element(type) {}
  Box Bounds() const override;
  Matrix GetMatrix() const override { return matrix * Element::GetMatrix(); }
  void SetMatrix(Matrix const& newMatrix) override;
  QorObj Membership() const override;
  Ref<Element> Clone() const override { return MakeRef<FormElement>(*this); }
  void BringResources(QorObj home) const override;
  // Mixes with what lies below as a whole from then on: what its things cover stays unseen.
  void MixAsWhole();

  LastingObject stream;
  LastingObject resources;  // for a form that has none
  Matrix matrix;            // the form's own

  // Looks that callers make are drawn in the page's space. The annotation that shows one first gives it its box.
  bool isInPageSpace = false;
  std::optional<Box> boxOfLook;
};

class ShadingElement : public Element {
 public:
  ShadingElement() : Element(ElementType::Shading) {}
  Box Bounds() const override;  // of the clip, which it fills; as far as can be without one
  Ref<Element> Clone() const override { return MakeRef<ShadingElement>(*this); }

  LastingObject shading;
};

// Marked content, or a group, which is written between "q" and "Q". It has a clip only when a caller sets one, which
// cuts what is in it besides the clips that this has.
class ContainerElement : public Element {
 public:
  explicit ContainerElement(ElementType type);
  Box Bounds() const override;
  Matrix GetMatrix() const override { return matrix; }
  void SetMatrix(Matrix const& newMatrix) override;  // moves the whole content, each element once
  QorObj Membership() const override { return IsLayer() ? properties : membership; }
  Ref<Element> Clone() const override;
  uint64_t LastEdit() const override;
  bool IsInUse() const override;
  void BringResources(QorObj home) const override;
  void ComeBack() override;

  void SetMembership(QorObj newMembership);
  void SetTag(Atom newTag);  // what layers show it stays
  bool IsLayer() const;      // it is there for its membership only

  // The text from "<<" to ">>", with what callers have changed in the dictionary; empty for properties that do not
  // stand in the content, or no longer can.
  std::string const& InlineEntries() const;
  QorObj Properties();  // null for none
  bool HasNewProperties() const { return InlineEntries(), propertiesEdit_; }

  Ref<ElementList> content;  // never null
  Matrix matrix;             // by which it was moved since it was read
  bool isCopy = false;       // of one that may still be there
  Atom tag = Atom::None;
  LastingObject properties;  // of the resources, or a caller's
  LastingObject membership;  // of one that is no layer, written around it
  mutable std::string inlineEntries;

 private:
  void Move(Matrix const& movement, std::unordered_set<Element const*>& moved);

  mutable std::string seen_;  // the properties that callers can change, spelled when they were last looked at
  mutable uint64_t propertiesEdit_ = 0;
};

// What is kept but not understood, such as marked points.
class OtherElement : public Element {
 public:
  OtherElement() : Element(ElementType::Other) {}
  Box Bounds() const override { return Box::Empty(); }
  Ref<Element> Clone() const override { return MakeRef<OtherElement>(*this); }
};

class ElementList : public Counted {
 public:
  static constexpr CountedKind kKind = CountedKind::Content;
  ElementList() : Counted(kKind) {}

  static Ref<ElementList> Read(Document& document, ContentSource source,
                               GraphicState const& around = Interpreter::InitialState());
  Ref<ElementList> Clone() const;  // with copies of all elements

  Box Bounds() const;
  uint64_t LastEdit() const;                       // of it or anything in it
  bool IsInUse() const;                            // the same of what callers hold
  bool Holds(ElementList const& other) const;      // itself, or deep inside
  std::vector<QorObj> Forms() const;               // the streams of those in it and in its containers
  void MoveTo(QorObj owner, QorObj newResources);  // a copy of what it was read from

  // The most containers within each other. All that goes through content goes as deep.
  static constexpr int kMostLevels = 500;
  int Levels() const;

  TwoEndedVector<Ref<Element>> elements;
  uint64_t lastEdit = 0;  // of the list itself
  void NoteEdit();
  bool isGone = false;  // with its container, as for elements

  HeldObject resources;  // as the content was read; null for a new one
  std::shared_ptr<ReadContent> source;

  // One of "DefaultGray", "DefaultRGB" and "DefaultCMYK" of the resources; null when they have none.
  Ref<ColorSpace> DefaultSpace(Atom key);
  void SetDefaultSpace(Atom key, Ref<ColorSpace> space);
  // A default that was asked for or set.
  struct KnownDefault {
    Ref<ColorSpace> space;
    bool isChanged = false;
  };
  std::map<Atom, KnownDefault> defaults;
};

// Content was read again, since somebody else has changed it. Callers who hold elements of the old list hold those of
// the new one from now on that are the same in the same place. Answers the forms among these, old and new.
using FormPairs = std::vector<std::pair<FormElement*, FormElement*>>;
FormPairs PassOnCallers(ElementList& old, ElementList& now);

// Around the outline of what is stroked, for a path in the state's space.
Box StrokeBounds(Path const& path, LineStyle const& line, Matrix const& matrix);
