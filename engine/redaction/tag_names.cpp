#include "engine/redaction/tag_names.h"

#include <algorithm>
#include <map>
#include <string>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/redaction/redacted_words.h"
#include "engine/structure/page_tags.h"
#include "engine/structure/tag_types.h"

namespace {

QorObj RootOf(Document& document) { return GetEntry(document.Store().Catalog(), Names::StructTreeRoot); }

template <size_t kCount>
bool IsIn(std::string_view const (&list)[kCount], Atom name) {
  return std::find(std::begin(list), std::end(list), AtomText(name)) != std::end(list);
}

bool IsPublic(Atom type) {
  constexpr std::string_view kNewer[] = {"DocumentFragment", "Aside", "Title", "FENote", "Sub", "Em", "Strong"};
  return IsStandardType(type) || IsIn(kNewer, type);
}

// The procedure gets each name with the object and key, or index, that has it.
template <class Procedure>
void ForEachClass(QorObj element, Procedure procedure) {
  QorObj const classes = GetEntry(element, Names::C);
  if (TypeOf(classes) == ObjectType::Name) procedure(element, Names::C, -1, GetName(classes));
  for (int32_t i = 0; i < CountItems(classes); i++) {  // with numbers of revisions between them
    if (Atom const name = GetName(GetItem(classes, i)); name != Atom::Empty) procedure(classes, Atom(), i, name);
  }
}

template <class Procedure>
void ForEachType(QorObj element, Procedure procedure) {
  if (HasEntry(element, Names::NS)) return;  // a vocabulary that others know, too
  Atom const type = GetName(GetEntry(element, Names::S));
  if (type != Atom::Empty && !IsPublic(type)) procedure(element, Names::S, -1, type);
}

// Whether it is worth reading the whole tree. In most documents, elements beside these have the same names.
bool MayNeedOthers(QorObj root, std::vector<QorObj> const& elements, RedactedWords const& words) {
  for (Atom const key : {Names::RoleMap, MakeAtom("ClassMap")}) {
    bool const isHarmless = EnumerateEntries(GetEntry(root, key), [&](QorObj name, QorObj) {
      return !words.AreWithin(Utf8ToUtf16(AtomText(GetName(name))));
    });
    if (!isHarmless) return true;
  }
  std::unordered_set<uint64_t> redacted;
  std::unordered_set<Atom> alone;
  for (QorObj const element : elements) {
    if (HasEntry(element, Names::ID)) return true;
    redacted.insert(element.value);
    auto const add = [&alone](QorObj, Atom, int32_t, Atom name) { alone.insert(name); };
    ForEachType(element, add);
    ForEachClass(element, add);
  }
  for (QorObj const element : elements) {
    EnumerateEntries(GetEntry(element, Names::K), [&](QorObj, QorObj child) {
      if (alone.empty() || redacted.count(child.value)) return !alone.empty();
      auto const remove = [&alone](QorObj, Atom, int32_t, Atom name) { alone.erase(name); };
      ForEachType(child, remove);
      ForEachClass(child, remove);
      return !alone.empty();
    });
  }
  return !alone.empty();
}

class TagNames {
 public:
  TagNames(Document& document, std::vector<QorObj> const& elements, RedactedWords const& words)
      : root_(RootOf(document)), words_(words) {
    for (QorObj const element : elements) redacted_.insert(element.value);
    all_ = elements;  // also those that have lost their places in the tree
    for (TagNode const& node : ReadTags(document)) {
      bool const isElement = node.kind == TagNode::Kind::Element && node.parent >= 0;
      if (isElement && !redacted_.count(node.object.value)) all_.push_back(node.object);
    }
  }

  // `meanings` says what the names stand for.
  template <class ForEachName>
  void Rename(QorObj meanings, ForEachName forEachName) {
    struct Uses {
      bool isElsewhere = false;
      Atom other = {};
    };
    auto const isBefore = [](Atom a, Atom b) { return AtomText(a) < AtomText(b); };
    std::map<Atom, Uses, decltype(isBefore)> names(isBefore);
    for (QorObj const element : all_) {
      forEachName(element, [&](QorObj, Atom, int32_t, Atom name) {
        Uses& uses = names[name];
        uses.isElsewhere = uses.isElsewhere || !redacted_.count(element.value);
      });
    }
    EnumerateEntries(meanings, [&](QorObj key, QorObj) {
      names.try_emplace(GetName(key), Uses{true});
      return true;
    });
    int number = 0;
    for (auto& [name, uses] : names) {
      if (uses.isElsewhere && !words_.AreWithin(Utf8ToUtf16(AtomText(name)))) continue;
      if (IsPublic(name)) continue;
      do {
        uses.other = KeyIn(root_, "Style" + std::to_string(++number));
      } while (names.count(uses.other));
    }
    if (!number) return;
    for (QorObj const element : all_) {
      forEachName(element, [&](QorObj owner, Atom key, int32_t index, Atom name) {
        Atom const other = names[name].other;
        if (other == Atom::Empty) return;
        index < 0 ? PutEntry(owner, key, NewName({}, other)) : PutItem(owner, index, NewName({}, other));
      });
    }
    std::vector<std::pair<Atom, Atom>> moved;
    EnumerateEntries(meanings, [&](QorObj key, QorObj value) {
      auto const meaning = names.find(GetName(value));  // another of these names
      bool const isRenamed = meaning != names.end() && meaning->second.other != Atom::Empty;
      if (isRenamed) PutEntry(meanings, GetName(key), NewName({}, meaning->second.other));
      if (Atom const other = names[GetName(key)].other; other != Atom::Empty) moved.emplace_back(GetName(key), other);
      return true;
    });
    for (auto const& [name, other] : moved) {
      PutEntry(meanings, other, GetEntry(meanings, name));
      RemoveEntry(meanings, name);
    }
  }

  // Cells of tables name those of their headers.
  void RenameIds(std::vector<QorObj> const& elements) {
    QorObj const list = GetEntry(root_, MakeAtom("IDTree"));
    std::map<std::string, std::string, std::less<>> ids;
    for (QorObj const element : elements) {
      if (QorObj const id = GetEntry(element, Names::ID); !IsNull(id)) ids.emplace(GetString(id), "");
    }
    if (ids.empty()) return;
    std::unordered_set<std::string> taken;
    for (QorObj const element : all_) taken.emplace(GetString(GetEntry(element, Names::ID)));
    int number = 0;
    for (auto& [id, other] : ids) {
      do {
        other = "id" + std::to_string(++number);
      } while (taken.count(other));
      if (!IsDictionary(list)) continue;
      QorObj const element = NameTree(list).Find(id);
      NameTree(list).Remove(id);
      if (!IsNull(element)) NameTree(list).Put(NewString({}, other), element);
    }
    auto const rename = [&ids](QorObj id) {
      auto const found = ids.find(GetString(id));
      return found == ids.end() ? QorObj() : NewString({}, found->second);
    };
    auto const renameHeaders = [&](QorObj attributes) {
      QorObj const headers = GetEntry(attributes, Names::Headers);
      for (int32_t i = 0; i < CountItems(headers); i++) {
        if (QorObj const other = rename(GetItem(headers, i))) PutItem(headers, i, other);
      }
    };
    for (QorObj const element : all_) {
      if (QorObj const other = rename(GetEntry(element, Names::ID))) PutEntry(element, Names::ID, other);
      QorObj const attributes = GetEntry(element, Names::A);
      renameHeaders(attributes);
      for (int32_t i = 0; i < CountItems(attributes); i++) renameHeaders(GetItem(attributes, i));
    }
  }

 private:
  QorObj const root_;
  RedactedWords const& words_;
  std::vector<QorObj> all_;
  std::unordered_set<uint64_t> redacted_;
};

}  // namespace

Atom PlainTag(Document& document, Atom tag) {
  constexpr std::string_view kOfContent[] = {"Artifact", "OC", "Tx", "ReversedChars", "Clip"};
  if (IsPublic(tag) || IsIn(kOfContent, tag)) return tag;
  Tolerance const tolerance(document.Store(), Damage::Accept);
  Atom const meaning = MeaningOf(tag, GetEntry(RootOf(document), Names::RoleMap));
  return IsPublic(meaning) ? meaning : MakeAtom("Span");
}

void RenameTags(Document& document, std::vector<QorObj> const& elements, std::u16string_view redacted) {
  QorObj const root = RootOf(document);
  if (!IsDictionary(root)) return;
  Tolerance const tolerance(document.Store(), Damage::Accept);
  RedactedWords const words(redacted);
  if (!MayNeedOthers(root, elements, words)) return;
  TagNames names(document, elements, words);
  names.RenameIds(elements);
  names.Rename(GetEntry(root, Names::RoleMap), [](QorObj element, auto take) { ForEachType(element, take); });
  names.Rename(GetEntry(root, MakeAtom("ClassMap")), [](QorObj element, auto take) { ForEachClass(element, take); });
}
