#include "engine/redaction/tag_descriptions.h"

#include <algorithm>
#include <string_view>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/redaction/document_parts.h"

namespace {

enum class Sizes : bool { Dropped, Kept };

// Numbers and names say how something is laid out; those of single letters tell which they were. Texts may say what it
// is about, such as the summary of a table, and so may all that users have made up. Null when nothing is left.
QorObj WithoutTexts(QorObj attributes, Sizes sizes) {
  constexpr std::string_view kOwners[] = {"Layout", "List", "Table", "PrintField", "Artifact"};
  std::string_view const owner = AtomText(GetName(GetEntry(attributes, Names::O)));
  if (std::find(std::begin(kOwners), std::end(kOwners), owner) == std::end(kOwners)) return {};
  QorObj const rest = NewDictionary({});
  constexpr std::string_view kSizes[] = {"BBox", "Width", "Height"};
  EnumerateEntries(attributes, [&](QorObj entry, QorObj value) {
    Atom const key = GetName(entry);
    bool const isSize = std::find(std::begin(kSizes), std::end(kSizes), AtomText(key)) != std::end(kSizes);
    if (TypeOf(value) != ObjectType::String && !(isSize && sizes == Sizes::Dropped)) PutEntry(rest, key, value);
    return true;
  });
  return rest;
}

QorObj WithoutTextsInAll(QorObj attributes, Sizes sizes) {
  if (!IsArray(attributes)) return WithoutTexts(attributes, sizes);
  QorObj const rest = NewArray({});
  bool isKept = false;
  for (int32_t i = 0; i < CountItems(attributes); i++) {
    QorObj item = GetItem(attributes, i);
    if (TypeOf(item) != ObjectType::Integer) {  // else it is the revision of the one before
      item = WithoutTexts(item, sizes);
      isKept = !IsNull(item);
    }
    if (isKept) Append(rest, item);
  }
  return rest;
}

}  // namespace

bool RemoveDescriptions(QorObj properties) {
  // What the size of a table or picture says is no secret.
  constexpr std::string_view kLarge[] = {"Figure", "Formula", "Form", "Table", "TH", "TD"};
  std::string_view const kind = AtomText(GetName(GetEntry(properties, Names::S)));
  bool const isLarge = std::find(std::begin(kLarge), std::end(kLarge), kind) != std::end(kLarge);
  std::vector<Atom> const telling = TellingEntries(properties, PartKind::Tag);
  for (Atom const key : telling) RemoveEntry(properties, key);
  QorObj const attributes = GetEntry(properties, Names::A);
  if (IsNull(attributes)) return !telling.empty();
  PutEntry(properties, Names::A, WithoutTextsInAll(attributes, isLarge ? Sizes::Kept : Sizes::Dropped));
  return true;
}

QorObj PlainAttributes(QorObj attributes) { return WithoutTextsInAll(attributes, Sizes::Dropped); }
