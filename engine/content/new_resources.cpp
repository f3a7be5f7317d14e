/*
 * Builds the resource dictionary of content that is being composed, and finds out from content
 * which resources it names. NewResources starts from a copy of the old dictionary; NameOf answers
 * the name of an object, and brings it into the target and enters it under a fresh key when it has
 * none. ForEachResourceName is the scanner underneath: NamesIn and RenameResources run on it, and
 * through NamesIn so do Forget, ForgetUnused, HasUnusedResources and NeededResources. What counts
 * as used thus follows from text, so entries can be dropped only once the new text is complete.
 */
#include "engine/content/new_resources.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <vector>

#include "engine/base/names.h"
#include "engine/color/profile_space.h"
#include "engine/content/content_source.h"
#include "engine/content/explicit_colors.h"
#include "engine/content/inline_image.h"
#include "engine/content/resource_walk.h"
#include "engine/content/used_resources.h"
#include "engine/objects/damage.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"
#include "engine/syntax/lexer.h"
#include "engine/writing/spelling.h"

namespace {

// What new names begin with: nothing that damaged content may name without having it, since that would appear there.
char const* PrefixOf(ResourceKind kind) {
  // Indexed by the value of the kind, so the order has to follow the enumeration, and a new kind
  // needs its prefix at the matching place.
  static constexpr char const* kPrefixes[] = {"NF", "NC", "NP", "NG", "NX", "NS", "NM"};
  return kPrefixes[static_cast<int>(kind)];
}

QorObj CopyEntries(QorObj dictionary) {
  QorObj const copy = NewDictionary({});
  EnumerateEntries(dictionary, [&](QorObj key, QorObj value) {
    PutEntry(copy, GetName(key), value);
    return true;
  });
  return copy;
}

// With the dictionary of each kind.
void CopyTo(QorObj copy, QorObj resources) {
  EnumerateEntries(resources, [&](QorObj key, QorObj value) {
    // The categories are copied, too, so that adding or removing a name here leaves those of the
    // source alone. What is no dictionary is taken over as it is.
    PutEntry(copy, GetName(key), IsDictionary(value) ? CopyEntries(value) : value);
    return true;
  });
}

}  // namespace

QorObj CopyOfResources(QorObj resources) {
  QorObj const copy = NewDictionary({});
  CopyTo(copy, resources);
  return copy;
}

void CopiedObjects::Add(QorObj original) {
  Tolerance const tolerance(original, Damage::Accept);
  watch_.AddWithAll(original);
  watch_.Accept();
}

// Once true, this stays true: a change that one call has taken from the watch still counts in the
// next. Null objects among the changes do not count.
bool CopiedObjects::AreOutdated() {
  for (QorObj const changed : watch_.TakeChanges()) areOutdated_ = areOutdated_ || !IsNull(changed);
  return areOutdated_;
}

NewResources::NewResources(Document& target, QorObj old)
    : target_(target), dictionary_(NewDictionary(target.Store().Handle(), Indirect::Yes)) {
  CopyTo(dictionary_, old);
  for (ResourceKind const kind : kResourceKinds) {
    if (HasEntry(dictionary_, CategoryOf(kind))) old_.insert(kind);
  }
  if (!old_.empty()) DropUnusedWhenSaved(target, dictionary_, old);
}

// Three outcomes: a direct object is copied, an indirect one in the target's store comes back as
// it is, and one of another store is imported.
QorObj NewResources::Bring(QorObj object) {
  QorDoc const store = target_.Store().Handle();
  if (Document* const source = Document::Find(object); source && source != &target_) sources_.insert(source);
  if (!IsIndirect(object)) return Copy(object, store, Indirect::No);
  if (GetStore(object) == store) return object;
  Import import(*ObjectStore::Find(GetStore(object)), target_.Store());
  ShareProfile(import, store, object);
  return import.Bring(object);
}

QorObj NewResources::NeedCategory(ResourceKind kind) {
  Atom const key = CategoryOf(kind);
  if (!IsDictionary(GetEntry(dictionary_, key))) PutEntry(dictionary_, key, NewDictionary({}));
  return GetEntry(dictionary_, key);
}

void NewResources::SetDefaultSpace(Atom key, QorObj space) {
  if (IsNull(space)) return RemoveEntry(GetEntry(dictionary_, Names::ColorSpace), key);
  PutEntry(NeedCategory(ResourceKind::ColorSpace), key, Bring(space));
}

// Names are remembered by the handle that the caller passed, not by that of the copy. Without
// `meanings`, a second call for an object of another document therefore finds the name before
// anything is imported again.
std::string NewResources::NameOf(ResourceKind kind, QorObj object, DefaultSpaces const* meanings) {
  bool const isPainted =
      kind == ResourceKind::XObject || kind == ResourceKind::Pattern || kind == ResourceKind::Shading;
  if (meanings && isPainted && !IsNull(object)) {
    QorObj const own = Bring(object), explicitOne = target_.Part<ExplicitColors>().Of(own, *meanings);
    if (explicitOne != own) return NameOf(kind, explicitOne);
  }
  if (old_.erase(kind)) {
    EnumerateEntries(GetEntry(dictionary_, CategoryOf(kind)), [&](QorObj entry, QorObj value) {
      std::string& name = names_[{kind, value.value}];
      if (name.empty()) SpellName(GetName(entry), name);
      return true;
    });
  }
  // An empty string stands for no name yet. A call that raises further down leaves it empty, and
  // the next one starts over.
  std::string& name = names_[{kind, object.value}];
  if (!name.empty()) return name;
  QorObj const own = IsNull(object) ? object : Bring(object);
  if (IsNull(own)) Refuse("Writing an image, color or other thing that has gone with its document");
  QorObj const category = NeedCategory(kind);
  // The forms of annotations may leave out what says that they are forms.
  if (kind == ResourceKind::XObject && !HasEntry(own, Names::Subtype)) {
    PutEntry(own, Names::Subtype, NewName({}, Names::Form));
  }
  bool const isColor =
      kind == ResourceKind::ColorSpace || kind == ResourceKind::Pattern || kind == ResourceKind::Shading;
  // For an indirect object, `own` differs only when it was imported, so just copies from other
  // documents are watched, with one CopiedObjects for each source store.
  if (isColor && IsIndirect(object) && own != object) {
    auto const isHere = [store = GetStore(object)](CopiedObjects const& copied) { return copied.Source() == store; };
    auto copied = std::find_if(copied_.begin(), copied_.end(), isHere);
    if (copied == copied_.end()) copied = copied_.emplace(copied_.end(), object);
    copied->Add(object);
  }
  Atom found = Atom::None;
  // The counter is a reference and goes on with the next call. With the prefix NF, and NF1 and NF2
  // taken, it runs through 1, 2 and 3 and enters NF3; the next search begins at NF4.
  for (int& number = numbers_[kind]; found == Atom::None;) {
    Atom const candidate = KeyIn(category, PrefixOf(kind) + std::to_string(++number));
    if (HasEntry(category, candidate)) continue;
    PutEntry(category, candidate, own);
    found = candidate;
  }
  SpellName(found, name);
  return name;
}

// Streams without resources look up their names in `resources` as well, so their text is read like
// the content's own, from a stack instead of by recursion.
ResourceNames NamesIn(std::string_view text, QorObj resources) {
  ResourceNames names;
  std::vector<QorObj> guests;  // what has no resources of its own
  auto const collect = [&](std::string_view content) {
    ForEachResourceName(content, [&](ResourceKind kind, std::string_view spelled) {
      std::string const name = syntax::Lexer(spelled).Next().Bytes();
      // A name already in the set goes no further, which also ends the search when a form draws
      // itself.
      if (!names.emplace(kind, name).second) return;
      QorObj const category = GetEntry(resources, CategoryOf(kind)), object = GetEntry(category, KeyIn(category, name));
      ForEachContentIn(object, [&](QorObj stream, QorObj own) {
        if (IsNull(own)) guests.push_back(stream);
      });
    });
  };
  collect(text);
  while (!guests.empty()) {
    QorObj const guest = guests.back();
    guests.pop_back();
    collect(ContentSource::OfStream(guest).text);
  }
  return names;
}

namespace {

// Content uses these without spelling them: `0.5 g` may be painted through DefaultGray.
constexpr std::string_view kDefaultSpaces[] = {"DefaultGray", "DefaultRGB", "DefaultCMYK"};  // count as named

bool IsNamed(ResourceNames const& names, ResourceKind kind, Atom key) {
  std::string_view const name = AtomText(key);
  return std::find(std::begin(kDefaultSpaces), std::end(kDefaultSpaces), name) != std::end(kDefaultSpaces) ||
         names.count({kind, std::string(name)});
}

// Calls the procedure with the kind and key of each resource that is not named. False stops, and is the answer then.
template <class Procedure>
bool ForEachUnused(QorObj resources, ResourceNames const& names, Procedure procedure) {
  for (ResourceKind const kind : kResourceKinds) {
    bool const goesOn = EnumerateEntries(GetEntry(resources, CategoryOf(kind)), [&](QorObj key, QorObj) {
      return IsNamed(names, kind, GetName(key)) || procedure(kind, GetName(key));
    });
    if (!goesOn) return false;
  }
  return true;
}

}  // namespace

// Both sets are read before anything is removed, since streams without resources are found through
// the dictionary. If the old text names F1 and F2 and the new one F2, then F1 goes; an F3 that
// neither names stays.
void NewResources::Forget(std::string_view oldText, std::string_view newText) {
  ResourceNames const old = NamesIn(oldText, dictionary_);
  if (old.empty()) return;
  ResourceNames const used = NamesIn(newText, dictionary_);
  for (auto const& [kind, name] : old) {
    QorObj const category = GetEntry(dictionary_, CategoryOf(kind));
    if (!used.count({kind, name})) RemoveEntry(category, KeyIn(category, name));
  }
}

void NewResources::ForgetUnused(std::string_view newText) {
  ForEachUnused(dictionary_, NamesIn(newText, dictionary_), [this](ResourceKind kind, Atom key) {
    RemoveEntry(GetEntry(dictionary_, CategoryOf(kind)), key);
    return true;
  });
  for (ResourceKind const kind : kResourceKinds) {
    QorObj const category = GetEntry(dictionary_, CategoryOf(kind));
    // The procedure stops at the first entry, so true comes back only when there was none.
    bool const isEmpty = IsDictionary(category) && EnumerateEntries(category, [](QorObj, QorObj) { return false; });
    if (isEmpty) RemoveEntry(dictionary_, CategoryOf(kind));
  }
}

QorObj NeededResources(QorObj guest, QorObj around) {
  std::string text;
  ForEachContentIn(guest, [&text](QorObj stream, QorObj own) {
    // The line break keeps the last token of one stream from running into the first of the next.
    if (IsNull(own)) text += ContentSource::OfStream(stream).text + '\n';
  });
  return NeededResources(text, around);
}

QorObj NeededResources(std::string_view text, QorObj around) {
  ResourceNames names = NamesIn(text, around);
  if (!names.empty() && around && IsNull(around)) Refuse("Writing what the resources of a closed document mean");
  // Added after the check, or text without names would be refused as well.
  for (std::string_view const name : kDefaultSpaces) names.emplace(ResourceKind::ColorSpace, name);
  QorObj const needed = NewDictionary({});
  for (auto const& [kind, name] : names) {  // which may be few of many
    QorObj const category = GetEntry(around, CategoryOf(kind));
    Atom const key = KeyIn(category, name);
    if (!HasEntry(category, key)) continue;
    if (!HasEntry(needed, CategoryOf(kind))) PutEntry(needed, CategoryOf(kind), NewDictionary({}));
    PutEntry(GetEntry(needed, CategoryOf(kind)), key, GetEntry(category, key));
  }
  return needed;
}

bool HasUnusedResources(QorObj resources, std::string_view text) {
  return !ForEachUnused(resources, NamesIn(text, resources), [](ResourceKind, Atom) { return false; });
}

bool ForEachResourceName(std::string_view text,
                         std::function<void(ResourceKind kind, std::string_view name)> const& take) {
  bool isKnown = true;
  syntax::Lexer lexer(text);
  std::vector<syntax::Token> operands;  // but for those that tell nothing of names
  while (syntax::Token const token = lexer.Next()) {
    if (token.kind == syntax::TokenKind::Name || token.kind == syntax::TokenKind::DictionaryStart) {
      constexpr size_t kMostOperands = 1 << 10;
      // With 1024 operands kept, each further one takes the last slot. That bounds the memory and
      // still keeps the latest operand.
      if (operands.size() == kMostOperands) operands.pop_back();
      operands.push_back(token);
    }
    if (!token.IsOperator()) continue;
    OperatorInfo const& info = OperatorNamed(token.text);
    if (syntax::Token const* const name = info.ResourceAmong(operands)) take(*info.resource, name->text);
    if (token.text == "BI") {
      // A copy reads ahead to the first keyword, while `lexer` stays right after BI for
      // ReadInlineImage. In `BI /W 4 /CS /Cs1 ID`, /CS sets isSpace, and the next name, /Cs1, is
      // reported.
      syntax::Lexer entries = lexer;
      bool isSpace = false;
      while (syntax::Token const entry = entries.Next()) {
        if (entry.kind == syntax::TokenKind::Keyword) break;
        if (isSpace && entry.kind == syntax::TokenKind::Name) take(ResourceKind::ColorSpace, entry.text);
        isSpace = entry.text == "/CS" || entry.text == "/ColorSpace";
      }
      ReadInlineImage(text, lexer);
    }
    isKnown &= info.IsKnown();
    operands.clear();
  }
  return isKnown;
}

std::string RenameResources(std::string_view text, Rename const& rename) {
  std::string result;
  size_t copied = 0;
  ForEachResourceName(text, [&](ResourceKind kind, std::string_view name) {
    // Each name has to be a view into `text`, for the distance of the pointers is its offset. With
    // `/F1 12 Tf` and the answer /G7, place is 0, copied becomes 3, and ` 12 Tf` follows after the
    // loop.
    size_t const place = name.data() - text.data();
    result += text.substr(copied, place - copied);
    result += rename(kind, name);
    copied = place + name.size();
  });
  result += text.substr(copied);
  return result;
}
