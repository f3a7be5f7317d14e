/*
 * Reads the texts that annotations, fields and marked content keep beside what is drawn, and takes
 * redacted values from fields that no page shows. RemoveUnseenValues first has looks renewed and
 * then visits each field; which fields are shown is worked out only when a redacted value turns
 * up, because that means interpreting their looks. ReadValue is the common way from a value to its
 * text, and IsHidden decides both here and for callers whether an annotation can be seen.
 */
#include "engine/redaction/unseen_values.h"

#include <string>
#include <unordered_set>

#include "engine/api/codes_annotations.h"
#include "engine/api/flags.h"
#include "engine/base/atom.h"
#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/color/values.h"
#include "engine/content/interpreter.h"
#include "engine/document/pages.h"
#include "engine/editing/appearances.h"
#include "engine/editing/filled_fields.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/structure/form_fields.h"

namespace {

// The items of an array are joined with spaces, so that words of neighbors do not run together:
// (ab) and (cd) give "ab cd " with a space at the end. The limit holds for each item, not for the
// sum.
std::u16string ReadValue(QorObj value) {
  constexpr size_t kMost = 1 << 20;
  if (TypeOf(value) == ObjectType::Name) return {};  // the state of a button
  if (!IsArray(value)) return TextOfValue(value, kMost);
  std::u16string all;
  for (int32_t i = 0; i < CountItems(value); i++) all += TextOfValue(GetItem(value, i), kMost) + u' ';
  return all;
}

// Some programs write forms for archives whose fields have a value and an empty look.
bool HasEmptyLook(Document& document, QorObj field) {
  // Notes only whether some character is not blank. A look of spaces, or of lines and pictures
  // alone, therefore counts as empty.
  struct Letters : Sink {
    unsigned Wishes() const override { return kText; }
    void TakeText(ShownText const& text) override {
      text.ForEachPlace([this](FontCode code, Point, Point) { areSome = areSome || !Font::IsBlank(code); });
    }
    bool areSome = false;
  } letters;
  // Only text fields and lists are judged by their letters. Buttons and signatures may well show
  // something without any.
  Atom const type = GetName(InheritedEntry(field, Names::FT));
  if (type != Names::Tx && type != Names::Ch) return false;
  QorObj const form = ShownForm(document, field);
  if (IsNull(form)) return false;  // viewers make one
  WorkScope const scope;
  Interpreter(document, letters).RunForm(form, Interpreter::InitialState());
  return !letters.areSome;
}

// With those above them.
std::unordered_set<uint64_t> ShownFields(Document& document) {
  std::unordered_set<uint64_t> shown;
  Pages& pages = document.Part<Pages>();
  for (int32_t i = 0; i < pages.Count(); i++) {
    QorObj const annotations = GetEntry(pages.At(i), Names::Annots);
    for (int32_t k = 0; k < CountItems(annotations); k++) {
      QorObj field = GetItem(annotations, k);
      // An annotation without a visible look adds nothing, not even its parents. Otherwise the
      // climb below stops at the first field already in the set, since those above it came in
      // together with it; this also ends cycles of parents.
      if (IsHidden(field) || HasEmptyLook(document, field)) continue;
      while (IsDictionary(field) && shown.insert(field.value).second) field = GetEntry(field, Names::Parent);
    }
  }
  return shown;
}

}  // namespace

// Values are looked up through the parents, because an annotation that is one of several places of
// a field often has none itself.
std::u16string TextsOf(QorObj annotation) {
  std::u16string all = ReadValue(GetEntry(annotation, Names::Contents));
  for (Atom const key : {Names::V, MakeAtom("DV")}) all += u' ' + ReadValue(InheritedEntry(annotation, key));
  return all;
}

// Without flags an annotation is seen on the screen and so is not hidden. NoView alone hides it;
// NoView together with Print does not, as it still appears on paper.
bool IsHidden(QorObj annotation) {
  auto const flags = static_cast<AnnotationFlags>(GetInteger(GetEntry(annotation, Names::F)));
  bool const isOnPaper = Has(flags, AnnotationFlags::Print), isOnScreen = !Has(flags, AnnotationFlags::NoView);
  return Has(flags, AnnotationFlags::Hidden) || !(isOnPaper || isOnScreen) || IsLeftOutAsUnknown(annotation);
}

// Each text present is followed by a space, which keeps the last word of one apart from the first
// of the next.
std::u16string DescriptionsOf(QorObj properties) {
  std::u16string all;
  for (Atom const key : {Names::ActualText, Names::Alt, MakeAtom("E")}) {
    if (HasEntry(properties, key)) all += ReadValue(GetEntry(properties, key)) + u' ';
  }
  return all;
}

void RemoveUnseenValues(Document& document, RedactedWords const& redacted) {
  // Has to come first, since ShownFields judges fields by the looks they have now.
  document.Part<FilledFields>().RenewLooks();
  Tolerance const tolerance(document.Store(), Damage::Accept);
  std::unordered_set<uint64_t> shown, emptied;
  ForEachField(document, [&](QorObj field) {
    // A field whose parent has been emptied is emptied too, whatever its own value says. This
    // takes effect for fields visited after their parent.
    bool isUnseen = emptied.count(GetEntry(field, Names::Parent).value) > 0;
    if (redacted.AreIn(ReadValue(GetEntry(field, Names::V)))) {
      if (shown.empty()) shown = ShownFields(document);
      isUnseen = isUnseen || !shown.count(field.value);
    }
    if (isUnseen) {
      emptied.insert(field.value);
      // The selected items and the look express the same value, so they go together with it.
      for (Atom const key : {Names::V, Names::I, Names::AP}) RemoveEntry(field, key);
    }
    for (Atom const key : {MakeAtom("DV"), MakeAtom("RV")}) {
      QorObj const value = GetEntry(field, key);
      // The present value is read after the removal above, so an emptied field is compared with
      // whatever it still inherits.
      if (!IsNull(value) && redacted.AreIn(ReadValue(value), ReadValue(InheritedEntry(field, Names::V)))) {
        RemoveEntry(field, key);
      }
    }
  });
}
