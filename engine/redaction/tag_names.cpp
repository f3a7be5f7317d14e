/*
 * Gives new, neutral names to types, classes and IDs in the structure tree that could tell of
 * redacted content. RenameTags first clears deleted tags out of the ID list and the parent tree,
 * then renames IDs, then types for each vocabulary, then classes. TagNames holds the elements for
 * these steps and knows which of them are redacted. Names change both where elements use them and
 * in the dictionaries that explain them, so that the two go on matching. PlainTag does a similar
 * thing for a single tag of marked content.
 */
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
#include "engine/redaction/tag_descriptions.h"
#include "engine/structure/tag_types.h"

namespace {

QorObj RootOf(Document& document) { return GetEntry(document.Store().Catalog(), Names::StructTreeRoot); }

template <size_t kCount>
bool IsIn(std::string_view const (&list)[kCount], Atom name) {
  return std::find(std::begin(list), std::end(list), AtomText(name)) != std::end(list);
}

bool IsPublic(Atom type) {
  constexpr std::string_view kNewer[] = {"DocumentFragment", "Aside", "Title", "FENote", "Sub", "Em", "Strong"};
  // Types that count as public are left as they are, also when redacted text has the same word.
  return IsStandardType(type) || IsIn(kNewer, type);
}

// The procedure gets each name with the object and key, or index, that has it.
template <class Procedure>
void ForEachClass(QorObj element, Procedure procedure) {
  QorObj const classes = GetEntry(element, Names::C);
  // An index of -1 says that the name stands directly under the key; otherwise the owner is the
  // array, and the index is the place in it.
  if (TypeOf(classes) == ObjectType::Name) procedure(element, Names::C, -1, GetName(classes));
  for (int32_t i = 0; i < CountItems(classes); i++) {  // with numbers of revisions between them
    if (Atom const name = GetName(GetItem(classes, i)); name != Atom::Empty) procedure(classes, Atom(), i, name);
  }
}

template <class Procedure>
void ForEachType(QorObj element, QorObj vocabulary, Procedure procedure) {
  // A type means something just within its vocabulary. For a null vocabulary these are the
  // elements without a namespace.
  if (GetEntry(element, Names::NS) != vocabulary) return;
  Atom const type = GetName(GetEntry(element, Names::S));
  if (type != Atom::Empty && !IsPublic(type)) procedure(element, Names::S, -1, type);
}

// Names as elements use them, and their replacements. An element counts as redacted by its object
// value, and a name as used elsewhere when an element outside that set has it.
class TagNames {
 public:
  TagNames(QorObj root, DocumentParts const& parts, std::vector<QorObj> const& elements, RedactedWords const& words)
      : root_(root), words_(words) {
    for (QorObj const element : elements) redacted_.insert(element.value);
    all_ = elements;  // also those that have lost their places in the tree
    for (QorObj const element : parts.Of(PartKind::Tag)) {
      // Redacted elements are in the list already, and none of them should come twice.
      if (!redacted_.count(element.value)) all_.push_back(element);
    }
  }

  // `meanings` says what the names stand for. Answers the new ones there.
  template <class ForEachName>
  std::vector<Atom> Rename(QorObj meanings, ForEachName forEachName) {
    struct Uses {
      bool isElsewhere = false;
      Atom other = {};
    };
    // Sorts by text, so that the numbers of the new names follow the alphabet and not the values
    // of the atoms.
    auto const isBefore = [](Atom a, Atom b) { return AtomText(a) < AtomText(b); };
    std::map<Atom, Uses, decltype(isBefore)> names(isBefore);
    for (QorObj const element : all_) {
      forEachName(element, [&](QorObj, Atom, int32_t, Atom name) {
        Uses& uses = names[name];
        uses.isElsewhere = uses.isElsewhere || !redacted_.count(element.value);
      });
    }
    EnumerateEntries(meanings, [&](QorObj key, QorObj) {
      // Adds names that no element uses. They count as used elsewhere, so they change just for
      // words of the redacted text; names found in elements keep what was noted about them.
      names.try_emplace(GetName(key), Uses{true});
      return true;
    });
    int number = 0;
    for (auto& [name, uses] : names) {
      if (uses.isElsewhere && !words_.AreWithin(Utf8ToUtf16(AtomText(name)))) continue;
      if (IsPublic(name)) continue;
      do {
        // The number goes on rising from name to name, so no two get the same. If "Style1" is in
        // use already, the first new name is "Style2".
        uses.other = KeyIn(root_, "Style" + std::to_string(++number));
      } while (names.count(uses.other));
    }
    if (!number) return {};
    for (QorObj const element : all_) {
      // Goes the same way as the first pass, now with a replacement known for each name that needs
      // one.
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
      // A name may be explained by another that changes. With Head standing for Miller, Miller for
      // H1, and Miller becoming Style1, Head stands for Style1 here, and the loop below makes
      // Style1 stand for H1.
      if (isRenamed) PutEntry(meanings, GetName(key), NewName({}, meaning->second.other));
      // Keys are noted here and moved after the enumeration, so that the dictionary does not gain
      // or lose entries while it is read.
      if (Atom const other = names[GetName(key)].other; other != Atom::Empty) moved.emplace_back(GetName(key), other);
      return true;
    });
    std::vector<Atom> others;
    for (auto const& [name, other] : moved) {
      PutEntry(meanings, other, GetEntry(meanings, name));
      RemoveEntry(meanings, name);
      others.push_back(other);
    }
    return others;
  }

  // Cells of tables name those of their headers.
  void RenameIds(std::vector<QorObj> const& elements) {
    QorObj const list = GetEntry(root_, Names::IDTree);
    std::map<std::string, std::string, std::less<>> ids;
    for (QorObj const element : elements) {
      // Unlike types and classes, the IDs of these elements change whatever words they have and
      // whoever else has the same.
      if (QorObj const id = GetEntry(element, Names::ID); !IsNull(id)) ids.emplace(GetString(id), "");
    }
    if (ids.empty()) return;
    std::unordered_set<std::string> taken;
    for (QorObj const element : all_) taken.emplace(GetString(GetEntry(element, Names::ID)));
    int number = 0;
    for (auto& [id, other] : ids) {
      do {
        // If another element is already "id1", Miller becomes "id2"; a header cell's ID and the
        // lists that name it change alike below.
        other = "id" + std::to_string(++number);
      } while (taken.count(other));
      // Without a list, the new ID is still needed for the elements and headers.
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
        // Headers that point to other cells get null from rename and stay.
        if (QorObj const other = rename(GetItem(headers, i))) PutItem(headers, i, other);
      }
    };
    for (QorObj const element : all_) {
      if (QorObj const other = rename(GetEntry(element, Names::ID))) PutEntry(element, Names::ID, other);
      QorObj const attributes = GetEntry(element, Names::A);
      renameHeaders(attributes);
      // Attributes may be one dictionary or an array of them, so both forms are tried.
      for (int32_t i = 0; i < CountItems(attributes); i++) renameHeaders(GetItem(attributes, i));
    }
  }

 private:
  QorObj const root_;
  RedactedWords const& words_;
  std::vector<QorObj> all_;
  std::unordered_set<uint64_t> redacted_;
};

// Tags that somebody has deleted or made anew often stay in the list of IDs, which have the beginnings of headings, or
// in the way back from content, with all of the tree that they were in.
void ForgetDeletedTags(Document& document, QorObj root, DocumentParts const& parts) {
  auto const isDeleted = [&parts](QorObj element) { return IsDictionary(element) && !parts.Has(element); };
  if (QorObj const list = GetEntry(root, Names::IDTree); IsDictionary(list)) {
    QorObj const rest = NewNameTree(document);  // the new ones often have the same IDs
    for (NameTree::Entry const& entry : NameTree(list).Entries()) {
      if (!isDeleted(entry.value)) NameTree(rest).Put(NewString({}, GetString(entry.key)), entry.value);
    }
    PutEntry(root, Names::IDTree, rest);
  }
  QorObj const wayBack = GetEntry(root, Names::ParentTree);
  if (!IsDictionary(wayBack)) return;
  for (NumberTree::Entry const& entry : NumberTree(wayBack).Entries()) {
    if (isDeleted(entry.value)) NumberTree(wayBack).Remove(GetInteger(entry.key));
    for (int32_t i = 0; i < CountItems(entry.value); i++) {
      // Null takes the place of the item, as content finds its tag by its position in this array;
      // removing it would shift those behind it.
      if (isDeleted(GetItem(entry.value, i))) PutItem(entry.value, i, {});
    }
  }
}

}  // namespace

Atom PlainTag(Document& document, Atom tag) {
  constexpr std::string_view kOfContent[] = {"Artifact", "OC", "Tx", "ReversedChars", "Clip"};
  if (IsPublic(tag) || IsIn(kOfContent, tag)) return tag;
  Tolerance const tolerance(document.Store(), Damage::Accept);
  // A tag that the role map leads to H1 becomes H1; one that leads to nothing public becomes Span.
  Atom const meaning = MeaningOf(tag, GetEntry(RootOf(document), Names::RoleMap));
  return IsPublic(meaning) ? meaning : MakeAtom("Span");
}

void RenameTags(Document& document, DocumentParts const& parts, std::vector<QorObj> const& elements,
                RedactedWords const& redacted) {
  QorObj const root = RootOf(document);
  if (!IsDictionary(root)) return;
  Tolerance const tolerance(document.Store(), Damage::Accept);
  // Comes before the renaming, as it puts a new ID list under the root, and RenameIds must change
  // that one.
  ForgetDeletedTags(document, root, parts);
  TagNames names(root, parts, elements, redacted);
  names.RenameIds(elements);
  auto const renameTypes = [&names](QorObj meanings, QorObj vocabulary) {
    names.Rename(meanings, [&](QorObj element, auto take) { ForEachType(element, vocabulary, take); });
  };
  renameTypes(GetEntry(root, Names::RoleMap), {});
  EnumerateEntries(GetEntry(root, MakeAtom("Namespaces")), [&](QorObj, QorObj vocabulary) {
    QorObj const meanings = GetEntry(vocabulary, MakeAtom("RoleMapNS"));
    if (IsDictionary(meanings)) renameTypes(meanings, vocabulary);  // else others know it, too
    return true;
  });
  QorObj const classes = GetEntry(root, MakeAtom("ClassMap"));
  for (Atom const name : names.Rename(classes, [](QorObj element, auto take) { ForEachClass(element, take); })) {
    // A class under a new name also loses texts and sizes in its attributes; the other classes
    // keep theirs.
    PutEntry(classes, name, PlainAttributes(GetEntry(classes, name)));
  }
}
