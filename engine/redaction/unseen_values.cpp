#include "engine/redaction/unseen_values.h"

#include <algorithm>
#include <string>
#include <unordered_set>
#include <vector>

#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/color/values.h"
#include "engine/editing/filled_fields.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/structure/form_fields.h"

namespace {

// What lies between two signs or blanks.
std::vector<std::u16string_view> WordsOf(std::u16string_view text) {
  auto const isPart = [](char16_t unit) {
    return unit >= 0xC0 || (unit >= '0' && unit <= '9') || (unit >= 'A' && unit <= 'Z') || (unit >= 'a' && unit <= 'z');
  };
  std::vector<std::u16string_view> words;
  for (auto begin = text.begin(), end = begin; begin != text.end(); begin = end) {
    begin = std::find_if(begin, text.end(), isPart);
    end = std::find_if_not(begin, text.end(), isPart);
    if (end - begin > 1) words.push_back(text.substr(begin - text.begin(), end - begin));
  }
  return words;
}

class RedactedWords {
 public:
  explicit RedactedWords(std::u16string_view text) : text_(text) {
    for (std::u16string_view const word : WordsOf(text)) words_.insert(word);
  }

  // But for what can be seen.
  bool AreIn(std::u16string_view value, std::u16string_view seen) const {
    for (std::u16string_view const word : WordsOf(value)) {
      constexpr size_t kLong = 4;  // enough to be no part of others, where nothing but distance separates words
      bool const isRedacted = words_.count(word) || (word.size() >= kLong && text_.find(word) != text_.npos);
      if (isRedacted && seen.find(word) == seen.npos) return true;
    }
    return false;
  }

 private:
  std::u16string_view const text_;
  std::unordered_set<std::u16string_view> words_;
};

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
