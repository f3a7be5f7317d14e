#include "engine/redaction/unseen_values.h"

#include <string>

#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/color/values.h"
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

}  // namespace

std::u16string TextsOf(QorObj annotation) {
  std::u16string all = ReadValue(GetEntry(annotation, Names::Contents));
  for (Atom const key : {Names::V, MakeAtom("DV")}) all += u' ' + ReadValue(InheritedEntry(annotation, key));
  return all;
}

void RemoveUnseenValues(Document& document, std::u16string_view redacted) {
  document.Part<FilledFields>().RenewLooks();
  Tolerance const tolerance(document.Store(), Damage::Accept);
  RedactedWords const words(redacted);
  ForEachField(document, [&](QorObj field) {
    for (Atom const key : {MakeAtom("DV"), MakeAtom("RV")}) {
      QorObj const value = GetEntry(field, key);
      if (!IsNull(value) && words.AreIn(ReadValue(value), ReadValue(InheritedEntry(field, Names::V)))) {
        RemoveEntry(field, key);
      }
    }
  });
}
