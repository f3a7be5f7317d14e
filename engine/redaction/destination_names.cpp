#include "engine/redaction/destination_names.h"

#include <unordered_map>

#include "engine/base/names.h"
#include "engine/document/tree.h"
#include "engine/objects/object.h"

namespace {

constexpr WordRemover::Kind kName = WordRemover::Kind::Name;

}  // namespace

DestinationNames::DestinationNames(Document& document, WordRemover& remover)
    : tree_(GetEntry(GetEntry(document.Store().Catalog(), Names::Names), Names::Dests)),
      older_(GetEntry(document.Store().Catalog(), Names::Dests)) {
  auto const take = [&](std::string_view name, bool isInTree) {
    taken_.emplace(name);
    if (!remover.IsRedacted(name, kName)) return;
    remover.Note(name, kName);
    names_.push_back({std::string(name), isInTree});
  };
  if (IsDictionary(tree_)) {
    for (NameTree::Entry const& entry : NameTree(tree_).Entries()) take(GetString(entry.key), true);
  }
  EnumerateEntries(older_, [&](QorObj name, QorObj) {
    take(AtomText(GetName(name)), false);
    return true;
  });
}

void DestinationNames::Rename(WordRemover const& remover, DocumentParts const& parts) {
  std::unordered_map<std::string, std::string> renamed;
  for (auto const& [name, isInTree] : names_) {
    std::optional<std::string> const rest = remover.Without(name, kName);
    if (!rest) continue;
    auto const [place, isNew] = renamed.try_emplace(name, *rest);
    std::string& other = place->second;
    // From an earlier redaction, or the same in another encoding. Two bytes are a letter of UTF-16, too.
    while (isNew && !taken_.insert(other).second) other += "-2";
    if (isInTree) {
      NameTree(tree_).Put(NewString({}, other), NameTree(tree_).Find(name));
      NameTree(tree_).Remove(name);
    } else {
      PutEntry(older_, KeyIn(older_, other), GetEntry(older_, KeyIn(older_, name)));
      RemoveEntry(older_, KeyIn(older_, name));
    }
  }
  if (renamed.empty()) return;
  auto const follow = [&](QorObj object, Atom key) {
    QorObj const link = GetEntry(object, key);
    bool const isName = TypeOf(link) == ObjectType::Name;
    auto const other = renamed.find(std::string(isName ? AtomText(GetName(link)) : GetString(link)));
    if (other == renamed.end()) return;
    PutEntry(object, key, isName ? NewName({}, other->second) : NewString({}, other->second));
  };
  for (QorObj const action : parts.Of(PartKind::Action)) {
    if (GetName(GetEntry(action, Names::S)) == Names::GoTo) follow(action, Names::D);
  }
  for (PartKind const kind : {PartKind::Annotation, PartKind::Bookmark}) {
    for (QorObj const object : parts.Of(kind)) follow(object, Names::Dest);
  }
}
