// The content of pages and forms while callers hold it: everybody who asks gets the same elements.
//
//   LiveContent& live = document.Part<LiveContent>();
//   Ref<ElementList> const content = live.OfPage(page);
//   … edit …
//   live.WritePage(page);
//
// Edits of a page wait until they are written, and are kept as long as the document is open. Those of forms reach the
// form by themselves, before anybody reads, copies or saves it.
#pragma once

#include <algorithm>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/content/new_resources.h"
#include "engine/document/document.h"
#include "engine/editing/content_writer.h"
#include "engine/editing/element.h"
#include "engine/objects/import.h"
#include "engine/objects/watch.h"

class LiveContent : public DocumentPart {
 public:
  explicit LiveContent(Document& document) : document_(document) {}

  Ref<ElementList> OfPage(QorObj page);
  // The last form of these, by their handles, that a page has as callers edit it.
  QorObj FindForm(QorObj page, std::vector<uint64_t> const& forms) const;
  void WritePage(QorObj page);  // nothing when nothing was edited; a failure leaves the page as it was
  bool HasEdits(QorObj page);   // that it would write
  // Somebody else has changed what the page draws: whoever holds its content has the new elements from now on.
  void ReadPageAgain(QorObj page);
  void TakeNewContent(QorObj owner) override;
  void ReadAllAgain();  // the same for all pages and forms without edits that wait
  // Pages show others in place of these forms, by their handles. Whoever holds the content of one has the other's from
  // now on, unless something still shows the old one.
  void TakeNewForms(std::unordered_map<uint64_t, QorObj> const& forms);

  // A form draws nothing within itself: what is asked for there is empty, so that whoever walks through forms within
  // forms comes to an end.
  Ref<ElementList> OfForm(FormElement const& form);
  void SetForm(QorObj stream, Ref<ElementList> content);
  void UpdateBox(QorObj stream);  // of the form, so that it shows all of the content that was set
  // What a form shows whole it goes on showing so when forms in it grow.
  void NoteFormsIn(QorObj form, ElementList const& content);
  // Whether a form is the inner one or has the content, or shows a form that does. Either may be missing.
  bool DoesShow(QorObj form, QorObj inner, ElementList const* content) const;

  bool HasPendingChanges() override;
  void Settle(Purpose, SaveFlags) override;

  static void NotePlace(Element& element, ElementList& list);  // into which a caller has put it
  Bequest Bequeath() override;                                 // the content of forms that callers hold
  void Leave(std::vector<QorObj> const& forms);                // the same for some, of which the heir has copies

 private:
  // A form or picture of another document, or made for any, that a caller has put here. Later changes in it count here,
  // unless there were some before it was put elsewhere: there, callers want it otherwise, and here as it was.
  struct PlacedElement {
    CoreElement handle;
    std::shared_ptr<CopiedObjects> original;
  };
  static void FindPlaced(ElementList const& content, QorDoc store, std::vector<PlacedElement>& placed,
                         OriginalThings const& originals);

  struct NamedObject {
    ResourceKind kind;
    Atom name;
    QorObj object;
    std::string text;  // of a direct one, which may be changed where it lies

    bool Is(QorObj other) const;
  };

  struct Held {
    Ref<ElementList> content;
    std::string text;                   // it was read from
    uint64_t written = 0;               // the last edit that its objects know
    std::vector<CopiedObjects> copied;  // colors, as the content was written
    std::vector<PlacedElement> placed;
    CopiesOfThings copies;
    std::vector<QorObj> streams;     // of a page, as they were read or written
    std::vector<NamedObject> named;  // by the resources then
    ObjectWatch names;
    bool needsBox = false;                    // the form has got this content in place of another
    std::unordered_map<uint64_t, Box> inner;  // boxes of the forms in it, as it was read

    bool IsPending();
    // Else it can be read again. Callers may have let go of the list, but not of its elements.
    bool IsNeeded() { return content->References() > 1 || IsPending() || content->IsInUse(); }
  };

  void KeepOldNames(ElementList& content, QorObj page);
  void NoteWritten(Held& held, NewContent& content, uint64_t edits);  // the last of which it has

  // Callers may put other things into the resources, in whose place the old ones must not come back.
  struct Replaced : NamedObject {
    QorObj now;
  };
  QorObj ResourcesOf(QorObj owner);
  void NoteNames(Held& held, QorObj owner);
  std::vector<Replaced> FindReplaced(Held& held, QorObj owner);
  static void KeepReplaced(std::vector<Replaced> const& replaced, QorObj resources);

  using Parts = std::unordered_set<Element const*>;
  using Boxes = std::unordered_map<uint64_t, Box>;  // by form
  void SettleInnerForms();                          // of other documents
  Boxes WriteForms(Parts const& grown);             // answers the old boxes of those that have others now
  Parts FindGrown(Boxes const& old);                // those of other forms, which have shown them whole

  Held& Find(std::unordered_map<uint64_t, Held>& contents, QorObj object);
  Ref<ElementList> HoldPage(QorObj page);
  template <class Read>
  void ReadAgain(std::unordered_map<uint64_t, Held>& owners, QorObj owner, Read read);
  template <class ReadSource>
  Ref<ElementList> Hold(std::unordered_map<uint64_t, Held>& owners, QorObj owner, ReadSource readSource,
                        GraphicState const& around = Interpreter::InitialState());
  Ref<ElementList> HoldForm(QorObj stream, QorObj resourcesAround, GraphicState const& around);

  void Inherit(QorObj form, Held const& held, Import& copies);
  void KeepHeirsFormsApart() const;
  void PassOnForms(FormPairs const& forms);
  bool IsWithinItself(FormElement const& form);

  Document& document_;
  std::unordered_map<uint64_t, Held> pages_, forms_;
  std::unordered_map<uint64_t, uint64_t> formsAround_;          // through which each was asked for last; none for most
  std::unordered_map<uint64_t, std::set<uint64_t>> formsWith_;  // each, as they were read or written
  Boxes resized_;                                               // before they got other content
  size_t manyContents_ = 64;                                    // a reason to look for those that are not needed
  uint64_t seen_ = 0;                                           // edits when no form had any
  std::vector<ObjectWatch> stores_;                             // that their elements use, since then
};

// A new form XObject, with a box and a matrix.
QorObj NewForm(Document& document, ElementList const& content, Box const& box, Matrix const& matrix);
QorObj NewForm(Document& document, std::string_view text, QorObj resources, Box const& box, Matrix const& matrix = {});
// An equal form that can be changed alone, with copies of the forms that it draws.
QorObj CopyForm(QorObj form);
// The page as it is displayed, in one form.
QorObj NewFormOfPage(Document& target, Document& source, QorObj page, std::optional<Box> box);
