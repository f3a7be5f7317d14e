#include "engine/redaction/destination_names.h"

#include <unordered_map>

#include "engine/base/names.h"
#include "engine/document/tree.h"
#include "engine/objects/object.h"

namespace {

constexpr WordRemover::Kind kName = WordRemover::Kind::Name;

std::string NameIn(QorObj link) {
  return std::string(TypeOf(link) == ObjectType::Name ? AtomText(GetName(link)) : GetString(link));
}

}  // namespace

DestinationNames::DestinationNames(Document& document, DocumentParts const& parts, WordRemover& remover)
    : tree_(GetEntry(GetEntry(document.Store().Catalog(), Names::Names), Names::Dests)),
      older_(GetEntry(document.Store().Catalog(), Names::Dests)) {
  auto const take = [&](std::string_view name, List list) {
    taken_.emplace(name);
    remover.Note(name, kName);
    if (remover.IsRedacted(name, kName)) names_.push_back({std::string(name), list});
  };
  if (IsDictionary(tree_)) {
    for (NameTree::Entry const& entry : NameTree(tree_).Entries()) take(GetString(entry.key), List::Tree);
  }
  EnumerateEntries(older_, [&](QorObj name, QorObj) {
    take(AtomText(GetName(name)), List::Dictionary);
    return true;
  });
  for (QorObj const action : parts.Of(PartKind::Action)) {
    if (GetName(GetEntry(action, Names::S)) == Names::GoTo) links_.push_back({action, Names::D});
  }
  for (PartKind const kind : {PartKind::Annotation, PartKind::Bookmark}) {
    for (QorObj const object : parts.Of(kind)) links_.push_back({object, Names::Dest});
  }
  for (auto const& [owner, key] : links_) {
    std::string const name = NameIn(GetEntry(owner, key));
    if (!name.empty() && !taken_.count(name)) take(name, List::None);
  }
}

void DestinationNames::Rename(WordRemover const& remover) {
  std::unordered_map<std::string, std::string> renamed;
  for (auto const& [name, list] : names_) {
    std::optional<std::string> const rest = remover.Without(name, kName);
    if (!rest) continue;
    auto const [place, isNew] = renamed.try_emplace(name, *rest);
    std::string& other = place->second;
    // The same in another encoding. Two bytes are a letter of UTF-16, too.
    while (isNew && !taken_.insert(other).second) other += "-2";
    if (list == List::Tree) {
      NameTree(tree_).Put(NewString({}, other), NameTree(tree_).Find(name));
      NameTree(tree_).Remove(name);
    } else if (list == List::Dictionary) {
      PutEntry(older_, KeyIn(older_, other), GetEntry(older_, KeyIn(older_, name)));
      RemoveEntry(older_, KeyIn(older_, name));
    }
  }
  if (renamed.empty()) return;
  for (auto const& [owner, key] : links_) {
    QorObj const link = GetEntry(owner, key);
    auto const other = renamed.find(NameIn(link));
    if (other == renamed.end()) continue;
    PutEntry(owner, key, TypeOf(link) == ObjectType::Name ? NewName({}, other->second) : NewString({}, other->second));
  }
}
