#include <algorithm>
#include <climits>
#include <cmath>
#include <map>
#include <utility>

#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/text.h"
#include "engine/objects/inner_changes.h"
#include "engine/objects/whole_objects.h"
#include "engine/standards/conforming.h"
#include "engine/structure/tag_reader.h"
#include "engine/structure/tag_types.h"

namespace {

constexpr double kSmallestReal = 1.175e-38, kLargestReal = 3.403e38;

// Names that people see are UTF-8. Programs that knew nothing of it have written one byte for each character.
Atom AsUtf8(Atom name) {
  std::string const text(AtomText(name));
  if (Utf16ToUtf8(Utf8ToUtf16(text)) == text) return name;
  std::u16string characters;
  for (char const byte : text) characters += static_cast<uint8_t>(byte);
  return MakeAtom(Utf16ToUtf8(characters));
}

// Texts are saved as they were read, digit for digit.
bool HasOddSpelling(QorObj value) {
  if (TypeOf(value) != ObjectType::String) return false;
  auto const& string = static_cast<objects::StringNode const&>(*objects::ValueOf(value).AsNode());
  return string.isHex && LacksDigit(string.Spelling());
}

// Of a dictionary or array.
void RecodeValues(QorObj container) {
  EnumerateEntries(container, [&](QorObj key, QorObj value) {
    Atom const name = GetName(value);
    if (AsUtf8(name) != name) Put(container, key, NewName({}, AsUtf8(name)));
    return true;
  });
}

void RecodeKeys(QorObj dictionary) {
  if (!IsDictionary(dictionary)) return;
  EnumerateEntries(dictionary, [&](QorObj key, QorObj value) {
    Atom const name = GetName(key);
    if (AsUtf8(name) == name) return true;
    PutEntry(dictionary, AsUtf8(name), value);
    RemoveEntry(dictionary, name);
    return true;
  });
}

}  // namespace

void DropLongTexts(QorObj information, Standard standard) {
  for (Atom const key : {Names::Title, Names::Author, Names::Subject, Names::Keywords}) {
    if (GetString(GetEntry(information, key)).size() > LongestString(standard)) RemoveEntry(information, key);
  }
}

bool LacksDigit(std::string_view spelling) {
  return std::count_if(spelling.begin(), spelling.end(), [](char c) { return syntax::HexDigit(c) >= 0; }) % 2;
}

bool IsOddReal(double number, Standard standard) {
  double const size = std::abs(number);
  return size > (standard.IsOld() ? kLargestOldReal : kLargestReal) || (size > 0 && size < kSmallestReal);
}

std::string SpellNumber(double number, Standard standard, bool mayRound) {
  if (std::abs(number) < kSmallestReal) return "0";
  // Only whole numbers may be as large.
  if (mayRound && IsOddReal(number, standard)) {
    return std::to_string(std::lround(std::clamp<double>(number, -INT_MAX, INT_MAX)));
  }
  std::string text = FormatReal(number);
  bool const isWhole = text.find('.') == text.npos, fits = std::abs(number) <= INT_MAX;
  if (isWhole && !fits && !standard.IsOld()) text += ".0";
  return text;
}

static void ConformValuesIn(QorObj container, Standard standard) {
  EnumerateEntries(container, [&](QorObj key, QorObj value) {
    if (IsIndirect(value)) return true;
    if (HasOddSpelling(value)) Put(container, key, NewString({}, GetString(value)));
    if (TypeOf(value) != ObjectType::Real) return true;
    double const number = GetDouble(value);
    if (IsOddReal(number, standard) || std::abs(number) > INT_MAX) {
      // Boxes, places and steps beyond all pages, or of a space with small units.
      Put(container, key, NewNumber({}, SpellNumber(number, standard, true)));
    }
    return true;
  });
  // TeX keeps what the files of figures say of themselves, and programs for diagrams write whole ones there.
  QorObj const ofFigure = IsArray(container) ? QorObj() : GetEntry(container, KeyIn(container, "PTEX.InfoDict"));
  if (IsDictionary(ofFigure)) DropLongTexts(ofFigure, standard);
  if (IsArray(container)) {
    Atom const family = GetName(GetItem(container, 0));
    if (family == Names::Separation) RecodeValues(container);
    if (family == Names::DeviceN) RecodeValues(GetItem(container, 1));
  } else if (IsDictionary(container)) {
    Atom const kind = GetName(GetEntry(container, Names::S));  // in the structure
    if (AsUtf8(kind) != kind) PutEntry(container, Names::S, NewName({}, AsUtf8(kind)));
    RecodeKeys(GetEntry(container, KeyIn(container, "Colorants")));
    QorObj const roles = GetEntry(container, KeyIn(container, "RoleMap"));
    RecodeKeys(roles);
    if (IsDictionary(roles)) RecodeValues(roles);
  }
}

void ConformValues(Document& document, Standard standard) {
  RecodeKeys(document.Store().InfoDictionary());
  ForEachSaved(document, [&](QorObj container) { ConformValuesIn(container, standard); });
}

void CompleteValues(Document& document, Standard standard) {
  // What new tags are called means something by a list that may be old. Old tags go on using their own names.
  QorObj const tags = TagRoot(document), roles = GetEntry(tags, Names::RoleMap);
  std::map<Atom, Atom> meanings;  // of new tags with names that mean something else here
  EnumerateEntries(IsDictionary(roles) ? roles : QorObj(), [&](QorObj key, QorObj value) {
    Atom const name = GetName(key);
    if (AsUtf8(name) == name) return true;
    bool const isNew = IsIndirect(roles) ? HasChanged(roles, name) : HasChanged(tags, {Names::RoleMap, name});
    Atom const meaning = MeaningOf(name, roles);
    if (HasEntry(roles, AsUtf8(name)) && MeaningOf(AsUtf8(name), roles) != meaning) {
      meanings.emplace(name, meaning);
    } else {
      PutEntry(roles, AsUtf8(name), NewName({}, AsUtf8(GetName(value))));
    }
    if (isNew) RemoveEntry(roles, name);
    return true;
  });
  for (QorObj const changed : document.Store().ChangedObjects()) {
    if (!IsNew(changed)) continue;
    ForEachContainer(changed, [&](QorObj one) {
      auto const found = meanings.find(IsDictionary(one) ? GetName(GetEntry(one, Names::S)) : Atom());
      if (found != meanings.end()) PutEntry(one, Names::S, NewName({}, found->second));
      ConformValuesIn(one, standard);
    });
  }
}
