#include "engine/redaction/destination_names.h"

#include <unordered_map>

#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/objects/object.h"
#include "engine/redaction/action_walk.h"

namespace {

constexpr WordRemover::Kind kName = WordRemover::Kind::Name;

}  // namespace

DestinationNames::DestinationNames(Document& document, WordRemover& remover)
    : document_(document),
      tree_(GetEntry(GetEntry(document.Store().Catalog(), Names::Names), Names::Dests)),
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

void DestinationNames::Rename(WordRemover const& remover) {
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
  for (QorObj const object : FindActions(document_, document_.Part<Pages>().All())) {
    Atom const key = GetName(GetEntry(object, Names::S)) == Names::GoTo ? Names::D : Names::Dest;
    QorObj const link = GetEntry(object, key);
    bool const isName = TypeOf(link) == ObjectType::Name;
    auto const other = renamed.find(std::string(isName ? AtomText(GetName(link)) : GetString(link)));
    if (other == renamed.end()) continue;
    PutEntry(object, key, isName ? NewName({}, other->second) : NewString({}, other->second));
  }
}
