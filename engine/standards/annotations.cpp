#include <algorithm>
#include <optional>
#include <unordered_map>

#include "engine/annotations/annotations.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/content/graphic_state.h"
#include "engine/content/sink.h"
#include "engine/document/containers.h"
#include "engine/document/dictionary_kinds.h"
#include "engine/document/page_additions.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/editing/appearances.h"
#include "engine/editing/field_looks.h"
#include "engine/editing/live_content.h"
#include "engine/editing/page_stamp.h"
#include "engine/editing/plain_looks.h"
#include "engine/objects/import.h"
#include "engine/standards/conforming.h"
#include "engine/structure/file_specifications.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/looks.h"
#include "engine/structure/shared_annotations.h"
#include "engine/structure/signatures.h"

namespace {

enum Flag : int32_t { kInvisible = 1, kHidden = 2, kPrint = 4, kNoView = 32, kToggleNoView = 256 };

bool IsKindAllowed(Atom kind, Standard standard) {
  if (!standard.IsForArchives()) return IsOneOf(kind, {"PrinterMark", "TrapNet"});
  if (IsOneOf(kind, {"Text", "Link", "FreeText", "Line", "Square", "Circle", "Highlight", "Underline", "Squiggly",
                     "StrikeOut", "Stamp", "Ink", "Popup", "Widget", "PrinterMark", "TrapNet"})) {
    return true;
  }
  return !standard.IsOld() && IsOneOf(kind, {"Polygon", "PolyLine", "Caret", "Watermark", "Redact", "FileAttachment"});
}

// One that names a file of another place has nothing to give.
bool LacksFile(QorObj annotation) {
  return IsOneOf(GetName(GetEntry(annotation, Names::Subtype)), {"FileAttachment"}) &&
         !HasEntry(GetEntry(annotation, KeyIn(annotation, "FS")), Names::EF);
}

// Programs hide answers to notes, and what was decided about these, such as "Accepted", since they list them with the
// notes.
bool IsHiddenAnswer(QorObj annotation) {
  return GetInteger(GetEntry(annotation, Names::F)) & kHidden && IsDictionary(GetEntry(annotation, Names::IRT)) &&
         IsOneOf(GetName(GetEntry(annotation, Names::Subtype)), {"Text"});
}

// Forms keep in hidden fields what their programs read, such as a case number.
bool IsHiddenValue(QorObj annotation) {
  if (!(GetInteger(GetEntry(annotation, Names::F)) & (kHidden | kNoView))) return false;
  if (GetName(GetEntry(annotation, Names::Subtype)) != Names::Widget || IsSigned(FieldOf(annotation))) return false;
  return !IsNull(ValueOf(annotation));
}

bool IsListedUnseen(QorObj annotation) { return IsHiddenAnswer(annotation) || IsHiddenValue(annotation); }

bool IsEmpty(QorObj dictionary) {
  return EnumerateEntries(dictionary, [](QorObj, QorObj) { return false; });
}

// Most links only lie on what the page itself shows.
bool IsUnseenLink(QorObj annotation) {
  if (GetName(GetEntry(annotation, Names::Subtype)) != Names::Link || HasNormalLook(annotation)) return false;
  struct Frame : Sink {
    bool isSeen = false;
    void TakePath(PaintedPath const&) override { isSeen = true; }
  } frame;
  DrawLinkBorder(annotation, {}, frame);
  return !frame.isSeen;
}

bool IsButton(QorObj annotation) { return GetName(InheritedEntry(annotation, Names::FT)) == Names::Btn; }

class AnnotationsOfPage {
 public:
  AnnotationsOfPage(Document& document, QorObj page, Standard standard, PageStamps& stamps)
      : document_(document), page_(page), standard_(standard), stamps_(stamps) {
    OwnAnnotations(page);  // before anything here holds one of them
    EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj annotation) {
      MeetsDamage([&] {
        if (!IsGoodDictionary(annotation)) return;
        QorObj const form = ShownForm(document, annotation);
        if (HasEntry(form, Names::BBox)) looks_.emplace(annotation.value, form);
        // All are there before the first comes into the document, so that they share the fonts of their texts.
        bool const isGiven = !IsNull(GetEntry(GetEntry(annotation, Names::AP), Names::N));
        if (!isGiven) plainLooks_.emplace(annotation.value, MakePlainLook(Document::Temporary(), annotation));
      });
      return true;
    });
  }

  void Conform() {
    std::vector<QorObj> all;
    EnumerateItems(GetEntry(page_, Names::Annots), [&](QorObj annotation) {
      all.push_back(annotation);
      return true;
    });
    for (QorObj const annotation : all) {
      if (!Stays(annotation)) {
        Remove(annotation);
      } else {
        ConformOne(annotation);
      }
    }
  }

 private:
  bool Stays(QorObj annotation) {
    if (!IsGoodDictionary(annotation)) return false;
    Atom const kind = GetName(GetEntry(annotation, Names::Subtype));
    int32_t const flags = GetInteger(GetEntry(annotation, Names::F));
    // Print shops get what is for paper, also where no screen shows it, but no buttons, hints for filling in, or frames
    // of links.
    bool const isForPaper = flags & kPrint || (!IsOneOf(kind, {"Widget", "Link"}) && !(flags & kNoView));
    bool const isSeen = standard_.IsForArchives() ? !(flags & kNoView) : isForPaper;
    if (standard_.IsForArchives() && IsListedUnseen(annotation)) return true;
    if (flags & kHidden || !isSeen || IsLeftOutAsUnknown(annotation)) return false;
    if (IsKindAllowed(kind, standard_) && !IsSigned(annotation) && !LacksFile(annotation)) return true;
    // A mark for a redaction would cover what can still be read.
    if (IsOneOf(kind, {"Redact", "Popup"})) return false;
    QorObj form = LookOf(annotation);
    // The sign of a note or file says only that there is one.
    if (IsNull(form) && !IsOneOf(kind, {"Text", "FileAttachment"})) form = PlainLook(annotation);
    if (IsNull(form)) return false;
    Matrix const place = PlaceOfForm(document_, page_, annotation, form);
    stamps_.Put(page_, InLayerOf(annotation, Own(form)), place, PageStamps::Side::Above);
    return false;
  }

  void Remove(QorObj annotation) {
    int32_t const index = FindItem(GetEntry(page_, Names::Annots), annotation);
    if (index < 0) return;  // a pop-up that went with another one
    if (IsGoodDictionary(annotation)) {
      ListFile(GetEntry(annotation, KeyIn(annotation, "FS")));
      return RemoveAnnotation(page_, index);
    }
    RemoveItem(GetEntry(page_, Names::Annots), index);
  }

  // A file that was attached to a place on the page becomes one of the document's.
  void ListFile(QorObj file) {
    if (!HasEntry(file, Names::EF)) return;
    QorObj const catalog = document_.Store().Catalog(),
                 names = NeedDictionary(document_.Store().Handle(), catalog, Names::Names);
    if (!IsDictionary(GetEntry(names, Names::EmbeddedFiles))) {
      PutEntry(names, Names::EmbeddedFiles, NewNameTree(document_));
    }
    NameTree tree(GetEntry(names, Names::EmbeddedFiles));
    std::u16string name = FileNameIn(file);
    QorObj const namesake = tree.Find(EncodeTextString(name));
    if (namesake == file) return;
    if (!IsNull(namesake)) name += Utf8ToUtf16(" (" + std::to_string(GetNumber(file)) + ')');
    tree.Put(NewString({}, EncodeTextString(name)), file);
  }

  void ConformOne(QorObj annotation) {
    Atom const kind = GetName(GetEntry(annotation, Names::Subtype));
    if (kind == Names::Widget) RemoveEntry(annotation, Names::A);
    ConformAction(annotation, Names::A, standard_);
    RemoveEntry(annotation, Names::AA);
    RemoveEntry(annotation, Names::PA);
    if (IsListedUnseen(annotation)) {
      looks_[annotation.value] = NewEmptyLook(document_.Store().Handle());
      RemoveEntry(annotation, Names::AP);
      // Else a click on what lies there would get into the field.
      if (kind == Names::Widget) PutEntry(annotation, Names::Rect, NewFromText("[0 0 0 0]"));
    }
    int32_t const flags = GetInteger(GetEntry(annotation, Names::F)), hiding = kInvisible | kHidden | kNoView;
    PutEntry(annotation, Names::F, NewInteger({}, (flags & ~(hiding | kToggleNoView)) | kPrint));
    if (kind == Names::Popup) return RemoveEntry(annotation, Names::AP);
    ConformLook(annotation, kind);
    if (standard_.IsOld()) RemoveEntry(annotation, Names::CA);  // its look has it
  }

  // One for its normal state, and states only for buttons.
  void ConformLook(QorObj annotation, Atom kind) {
    QorObj const looks = GetEntry(annotation, Names::AP);
    QorObj normal = GetEntry(looks, Names::N);
    bool const hasStates = kind == Names::Widget && IsButton(annotation);
    QorObj look = LookOf(annotation);
    if (kind == Names::Link && IsNull(look)) return RemoveEntry(annotation, Names::AP);
    if (IsNull(look)) look = PlainLook(annotation);
    if (IsNull(look)) look = NewEmptyLook(document_.Store().Handle());
    if (!hasStates) {
      normal = Own(look);
    } else if (IsDictionary(normal) && !IsEmpty(normal)) {
      QorObj const states = NewDictionary({});  // in no object of its own, where some viewers find none
      EnumerateEntries(normal, [&](QorObj state, QorObj form) {
        bool const isGiven = TypeOf(form) == ObjectType::Stream;
        PutEntry(states, GetName(state), isGiven ? Own(form) : LookOfState(annotation, state));
        return true;
      });
      // Many forms leave the frame of an empty box to viewers.
      if (QorObj const shown = LookOf(annotation); !HasEntry(states, StateOf(annotation)) && !IsNull(shown)) {
        PutEntry(states, StateOf(annotation), Own(shown));
      }
      normal = states;
    } else {
      normal = NewDictionary(document_.Store().Handle());
      PutEntry(normal, StateOf(annotation), Own(look));
    }
    if (hasStates) PutEntry(annotation, Names::AS, NewName({}, StateOf(annotation)));
    QorObj const conforming = NewDictionary({});
    PutEntry(conforming, Names::N, normal);
    PutEntry(annotation, Names::AP, conforming);
  }

  // A form of the document, which says that it is one: some files leave that out, and content must not show it then.
  QorObj Own(QorObj look) {
    QorObj const form = BringInto(document_.Store().Handle(), look);
    if (!HasEntry(form, Names::Subtype)) PutEntry(form, Names::Subtype, NewName({}, Names::Form));
    return form;
  }

  // Shows the form only where the annotation was shown.
  QorObj InLayerOf(QorObj annotation, QorObj form) {
    QorObj const layer = GetEntry(annotation, Names::OC);
    std::optional<Box> const box = ReadBox(GetEntry(form, Names::BBox));
    if (IsNull(layer) || !box) return form;
    QorObj const resources = NewDictionary({}), forms = NewDictionary({});
    PutEntry(forms, Names::Form, form);
    PutEntry(resources, Names::XObject, forms);
    Box const shown = box->Transformed(ReadMatrix(GetEntry(form, Names::Matrix)));
    QorObj const outer = NewForm(document_, "/Form Do", resources, shown);
    PutEntry(outer, Names::OC, layer);
    return outer;
  }

  QorObj LookOf(QorObj annotation) const {
    auto const shown = looks_.find(annotation.value);
    return shown == looks_.end() ? QorObj() : shown->second;
  }

  // Where the file gives none at all. Null for most kinds.
  QorObj PlainLook(QorObj annotation) {
    auto const made = plainLooks_.find(annotation.value);
    QorObj const look = made == plainLooks_.end() ? QorObj() : made->second;
    // Else it would be fitted into the rectangle, which may be anywhere.
    if (!IsNull(look)) PutEntry(annotation, Names::Rect, GetEntry(look, Names::BBox));
    return look;
  }

  QorObj LookOfState(QorObj annotation, QorObj state) {
    QorObj const before = NewName({}, StateOf(annotation));
    PutEntry(annotation, Names::AS, state);
    QorObj const look = MakeFieldLook(document_, annotation);
    PutEntry(annotation, Names::AS, before);
    return IsNull(look) ? NewEmptyLook(document_.Store().Handle()) : Own(look);
  }

  Document& document_;
  QorObj const page_;
  Standard const standard_;
  PageStamps& stamps_;
  std::unordered_map<uint64_t, QorObj> looks_;  // by the annotation, also of those in hidden layers
  std::unordered_map<uint64_t, QorObj> plainLooks_;
};

// Notes that callers put into an archive without a look get the one that viewers would give them.
class NewNotes : public DocumentPart {
 public:
  explicit NewNotes(Document& document) : document_(document) {}

  void Add(Additions& additions) override {
    std::vector<QorObj> notes;
    for (QorObj const changed : Changed()) {
      if (IsAnnotation(changed) && !HasNormalLook(changed)) notes.push_back(changed);
    }
    std::optional<Standard> const standard = notes.empty() ? std::nullopt : NamedStandard(document_);
    if (!standard || !standard->IsForArchives() || standard->IsOld()) return;
    std::vector<QorObj> looks;  // all before the first comes into the document, so that they share their fonts
    for (QorObj const note : notes) {
      looks.emplace_back();
      Attempt([&] { looks.back() = MakePlainLook(Document::Temporary(), note); });
    }
    std::vector<QorObj> forms, formsInInks;
    for (size_t i = 0; i < notes.size(); i++) {
      if (IsNull(looks[i])) continue;
      forms.push_back(BringInto(document_.Store().Handle(), looks[i]));
      for (Atom const key : {Names::C, Names::IC}) {
        if (CountItems(GetEntry(notes[i], key)) == 4) formsInInks.push_back(forms.back());
      }
      QorObj const look = NewDictionary({});
      PutEntry(look, Names::N, forms.back());
      additions.Put(notes[i], Names::AP, look);
      additions.Put(notes[i], Names::Rect, GetEntry(looks[i], Names::BBox));
    }
    DefineColorsOfLooks(document_, forms, 3);
    DefineColorsOfLooks(document_, formsInInks, 4);
  }

 private:
  std::vector<QorObj> Changed() {
    std::vector<QorObj> const* const pages = PageAdditions::WantedOf(document_);
    if (!pages) return document_.Store().ChangedObjects();
    std::vector<QorObj> changed;
    for (QorObj const page : *pages) {
      EnumerateItems(GetEntry(page, Names::Annots), [&changed](QorObj annotation) {
        if (HasChanged(annotation)) changed.push_back(annotation);
        return true;
      });
    }
    return changed;
  }

  Document& document_;
};

}  // namespace

void GiveNewNotesLooks() { Document::GiveEach<NewNotes>(); }

std::string FaultOfAnnotation(QorObj annotation, Standard standard) {
  if (!IsGoodDictionary(annotation)) return {};  // nobody takes it for one
  Atom const kind = GetName(GetEntry(annotation, Names::Subtype));
  if (!IsKindAllowed(kind, standard)) return "of a forbidden kind";
  if (kind == Names::Popup || !standard.IsForArchives()) return {};
  int32_t const flags = GetInteger(GetEntry(annotation, Names::F));
  if (!(flags & kPrint) || flags & (kInvisible | kHidden | kNoView)) return "that is not always shown";
  QorObj const opacity = standard.IsOld() ? GetEntry(annotation, Names::CA) : QorObj();
  if (!IsNull(opacity) && GetDouble(opacity) != 1) return "that is transparent";
  if (kind == Names::Widget && HasEntry(annotation, Names::A)) return "that does something";
  QorObj const looks = GetEntry(annotation, Names::AP);
  bool const hasOthers = !EnumerateEntries(IsDictionary(looks) ? looks : QorObj(),
                                           [](QorObj key, QorObj) { return GetName(key) == Names::N; });
  if (hasOthers) return "that looks different under the mouse";
  std::optional<Box> const box = ReadBox(GetEntry(annotation, Names::Rect));
  bool const needsLook = (standard.IsOld() ? kind == Names::Widget : kind != Names::Link) && box && !box->IsEmpty();
  return needsLook && IsNull(GetEntry(looks, Names::N)) ? "without an appearance" : "";
}

void ConformAnnotations(Document& document, Standard standard) {
  Pages& pages = document.Part<Pages>();
  PageStamps stamps(document);
  for (int32_t i = 0; i < pages.Count(); i++) {
    QorObj const page = pages.At(i);
    if (!HasEntry(page, Names::Annots)) continue;
    AnnotationsOfPage(document, page, standard, stamps).Conform();
    if (!CountItems(GetEntry(page, Names::Annots))) RemoveEntry(page, Names::Annots);
  }
  stamps.Apply();
  // There are more of them: tags, replies, destinations and fields lead to some that no page has, or to pages that the
  // document has not.
  ForEachSaved(document, [&](QorObj owner) {
    if (IsAnnotation(owner)) {
      ConformAction(owner, Names::A, standard);
      for (Atom const key : {Names::AA, Names::PA}) RemoveEntry(owner, key);
    }
    EnumerateEntries(owner, [&](QorObj key, QorObj value) {
      if (IsForbiddenAction(value, standard)) Put(owner, key, {});
      return true;
    });
  });
  QorObj const catalog = document.Store().Catalog(), form = GetEntry(catalog, Names::AcroForm);
  if (!IsDictionary(form)) return;
  // What was signed is another document.
  RemoveSignatures(document);
  for (char const* const key : {"SigFlags", "NeedAppearances"}) RemoveEntry(form, KeyIn(form, key));
  if (!standard.IsForArchives()) RemoveEntry(catalog, Names::AcroForm);
}

void CompleteAnnotations(Document& document) {
  for (QorObj const changed : document.Store().ChangedObjects()) {
    if (!IsAnnotation(changed)) continue;
    // Most programs say nothing of paper, where nobody sees pop-ups anyway, nor links without a frame.
    Atom const kind = GetName(GetEntry(changed, Names::Subtype));
    int32_t const flags = GetInteger(GetEntry(changed, Names::F)), hiding = kHidden | kNoView;
    bool const isPopup = kind == Names::Popup, isUnseen = isPopup || IsUnseenLink(changed);
    int32_t const shown = (flags & ~(kInvisible | kToggleNoView | (isPopup ? hiding : 0))) | (isUnseen ? kPrint : 0);
    bool const isSeen = shown & kPrint && !(shown & hiding) && !IsLeftOutAsUnknown(changed);
    if (shown != flags && isSeen) PutEntry(changed, Names::F, NewInteger({}, shown));
    QorObj const looks = GetEntry(changed, Names::AP), normal = GetEntry(looks, Names::N);
    if (TypeOf(normal) == ObjectType::Stream && kind == Names::Widget && IsButton(changed)) {
      QorObj const states = NewDictionary({}), own = NewDictionary({});  // others may have the same looks
      PutEntry(states, StateOf(changed), normal);
      PutEntry(own, Names::N, states);
      PutEntry(changed, Names::AS, NewName({}, StateOf(changed)));
      PutEntry(changed, Names::AP, own);
      continue;
    }
    for (Atom const key : {Names::D, Names::R}) {
      if (HasEntry(looks, key)) RemoveEntry(looks, key);
    }
  }
}
