#include "engine/redaction/unseen_values.h"

#include <string>
#include <unordered_set>

#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/color/values.h"
#include "engine/document/pages.h"
#include "engine/editing/filled_fields.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/redaction/redacted_words.h"
#include "engine/structure/form_fields.h"

namespace {

std::u16string ReadValue(QorObj value) {
  constexpr size_t kMost = 1 << 20;
  if (!IsArray(value)) return DecodeTextString(BytesOf(value, kMost));
  std::u16string all;
  for (int32_t i = 0; i < CountItems(value); i++) all += DecodeTextString(BytesOf(GetItem(value, i), kMost)) + u' ';
  return all;
}

// With those above them.
std::unordered_set<uint64_t> ShownFields(Document& document) {
  std::unordered_set<uint64_t> shown;
  Pages& pages = document.Part<Pages>();
  for (int32_t i = 0; i < pages.Count(); i++) {
    QorObj const annotations = GetEntry(pages.At(i), Names::Annots);
    for (int32_t k = 0; k < CountItems(annotations); k++) {
      QorObj field = GetItem(annotations, k);
      while (IsDictionary(field) && shown.insert(field.value).second) field = GetEntry(field, Names::Parent);
    }
  }
  return shown;
}

}  // namespace

std::u16string TextsOf(QorObj annotation) {
  std::u16string all = ReadValue(GetEntry(annotation, Names::Contents));
  for (Atom const key : {Names::V, MakeAtom("DV")}) all += u' ' + ReadValue(InheritedEntry(annotation, key));
  return all;
}

std::u16string DescriptionsOf(QorObj properties) {
  std::u16string all;
  for (Atom const key : {Names::ActualText, Names::Alt, MakeAtom("E")}) {
    if (HasEntry(properties, key)) all += ReadValue(GetEntry(properties, key)) + u' ';
  }
  return all;
}

void RemoveUnseenValues(Document& document, std::u16string_view redacted) {
  document.Part<FilledFields>().RenewLooks();
  Tolerance const tolerance(document.Store(), Damage::Accept);
  RedactedWords const words(redacted);
  std::unordered_set<uint64_t> shown;
  ForEachField(document, [&](QorObj field) {
    if (words.AreIn(ReadValue(GetEntry(field, Names::V)))) {
      if (shown.empty()) shown = ShownFields(document);
      if (!shown.count(field.value)) RemoveEntry(field, Names::V);
    }
    for (Atom const key : {MakeAtom("DV"), MakeAtom("RV")}) {
      QorObj const value = GetEntry(field, key);
      if (!IsNull(value) && words.AreIn(ReadValue(value), ReadValue(InheritedEntry(field, Names::V)))) {
        RemoveEntry(field, key);
      }
    }
  });
}
