// Numbers that tell whether lists of a document are still what callers know, so that nobody reads them at each index.
#include <algorithm>
#include <array>
#include <unordered_set>
#include <vector>

#include "engine/api/list_versions.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/document/containers.h"
#include "engine/document/document.h"
#include "engine/objects/watch.h"

namespace {

// A list hangs off the catalog, in one array or in a tree of them. What changes within an item leaves the list as it
// is.
class DocumentLists : public DocumentPart {
 public:
  explicit DocumentLists(Document& document) : document_(document) {}

  // The number grows when a node of the list has changed or an item has stopped being one. A layer
  // that merely gets another title keeps it.
  uint64_t VersionOf(DocumentList which) {
    size_t const index = static_cast<size_t>(which);
    if (index >= lists_.size()) Fail(EngineError::BadArgument);
    List& list = lists_[index];
    // When nodes have changed, the items are not asked, as Watch replaces both watches anyway.
    if (list.nodes.HasChanged() || HasLostItems(which, list.items)) {
      Watch(which, list);
      list.version++;
    }
    return list.version;
  }

 private:
  struct List {
    ObjectWatch nodes, items;
    uint64_t version = 0;
  };

  static bool IsItem(DocumentList which, QorObj object) {
    // A dictionary without "EF" is no file and gets watched as a node, so it counts as a change of
    // the list when "EF" is added later.
    return IsGoodDictionary(object) && (which == DocumentList::Layers || IsGoodDictionary(GetEntry(object, Names::EF)));
  }

  static bool HasLostItems(DocumentList which, ObjectWatch& items) {
    std::vector<QorObj> const changed = items.TakeChanges();
    return !std::all_of(changed.begin(), changed.end(), [&](QorObj item) { return IsItem(which, item); });
  }

  void Watch(DocumentList which, List& list) {
    ObjectStore& store = document_.Store();
    list.nodes = list.items = ObjectWatch(store);
    bool const isOfLayers = which == DocumentList::Layers;
    QorObj const catalog = store.Catalog();
    QorObj const parent = GetEntry(catalog, isOfLayers ? Names::OCProperties : Names::Names);
    // The catalog and the dictionary below it are watched as well, since either can be given
    // another list.
    list.nodes.Add(catalog);
    list.nodes.Add(parent);
    std::vector<QorObj> waiting = {GetEntry(parent, isOfLayers ? Names::OCGs : Names::EmbeddedFiles)};
    std::unordered_set<uint64_t> seen;
    while (!waiting.empty()) {
      QorObj const node = waiting.back();
      waiting.pop_back();
      // Without this, kids that lead back to a node above them would keep the loop going for ever.
      if (!seen.insert(node.value).second) continue;
      if (IsItem(which, node)) {
        list.items.Add(node);
        continue;
      }
      list.nodes.Add(node);
      // Pushed from last to first, so that the stack hands them out in their order.
      for (int32_t i = IsArray(node) ? CountItems(node) : 0; i-- > 0;) waiting.push_back(GetItem(node, i));
      if (!IsDictionary(node)) continue;
      for (Atom const key : {Names::Names, Names::Kids}) waiting.push_back(GetEntry(node, key));
    }
    list.nodes.Accept();
    list.items.Accept();
  }

  Document& document_;
  std::array<List, 2> lists_;
};

}  // namespace

void FillDocumentListSlots() {
  Fill(RARuziv::GetListVersion,
       [](CoreDoc doc, DocumentList list) { return Document::Of(doc).Part<DocumentLists>().VersionOf(list); });
}
