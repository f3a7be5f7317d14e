// Name trees and number trees.
#include <map>
#include <set>
#include <string>
#include <utility>

#include "engine/api/raruziv_trees.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/document/containers.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/late_objects.h"

namespace {

// A null key passes only with length zero, as the empty key. The length is checked before the
// cast, which would turn a negative one into a huge size.
std::string_view Bytes(char const* key, int32_t length) {
  if (length < 0 || (!key && length)) Fail(EngineError::BadArgument);
  return {key, static_cast<size_t>(length)};
}

// A missing key gives 0 and leaves the caller's variable as it was. The variable itself may be
// null, for callers that ask only whether the key is there.
template <class Tree, class Key>
Bool16 Find(QorObj root, Key key, QorObj* value) {
  QorObj const found = Tree(root).Find(key);
  if (IsNull(found)) return 0;
  if (value) *value = found;
  return 1;
}

// The same functions for both kinds of tree.
template <class Tree, class CreateSlot, class FromObjectSlot, class ObjectSlot, class ValidSlot, class SameSlot>
void FillCommonSlots(QorObj (*make)(Document&), CreateSlot create, FromObjectSlot fromObject, ObjectSlot object,
                     ValidSlot isValid, SameSlot isSame) {
  Fill(create, [make](CoreDoc doc) { return Tree{make(Document::Of(doc))}; });
  // What is no dictionary becomes an empty handle, not an error. Whether the dictionary really
  // holds names or numbers is not looked at here.
  Fill(fromObject, [](QorObj root) { return IsDictionary(root) ? Tree{root} : Tree(); });
  Fill(object, [](Tree tree) { return IsDictionary(tree) ? static_cast<QorObj>(tree) : QorObj(); });
  Fill(isValid, [](Tree tree) { return Bool16(IsDictionary(tree)); });
  // The first must be a dictionary, so two empty handles do not count as the same tree.
  Fill(isSame, [](Tree a, Tree b) { return Bool16(IsDictionary(a) && AreEqual(a, b)); });
}

// Looks it up anew at each call. CreateDocumentTree relies on this after it has put a new
// dictionary there.
QorObj NameDictionary(Document& document) { return GetEntry(document.Store().Catalog(), Names::Names); }

// Damage on the way is accepted, and an entry that is no dictionary counts as a missing tree.
CoreNameTree FindDocumentTree(Document& document, Atom name) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  QorObj const tree = GetEntry(NameDictionary(document), name);
  return IsDictionary(tree) ? CoreNameTree{tree} : CoreNameTree();
}

// Gives back a tree that is there already, so a second call with the same name makes no second
// tree and loses no entries.
CoreNameTree CreateDocumentTree(Document& document, Atom name) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  if (CoreNameTree const tree = FindDocumentTree(document, name)) return tree;
  if (!IsDictionary(NameDictionary(document))) {
    // This also replaces an entry of the catalog that is something other than a dictionary.
    PutEntry(document.Store().Catalog(), Names::Names, NewDictionary(document.Store().Handle(), Indirect::Yes));
  }
  QorObj const tree = NewNameTree(document);
  PutEntry(NameDictionary(document), name, tree);
  return {tree};
}

// What callers take out of the list of attachments. It leaves the files that belong to the document as a whole, too, or
// programs that read invoices would go on finding the old one. That waits for the save: an attachment may get another
// name.
class RemovedAttachments : public DocumentPart {
 public:
  explicit RemovedAttachments(Document& document) : document_(document) {}

  // Compares with the tree that the catalog lists at this moment, so a tree that has been taken
  // out of the catalog no longer counts.
  static bool IsIn(QorObj tree) {
    Document* const document = Document::Find(tree);
    return document && AreEqual(tree, ListIn(*document));
  }

  // Notes the data and the name as they are now, since the specification may be changed before the
  // save. One without embedded data has zero as its first half and is not kept. Adding a
  // specification again only overwrites its note.
  void Add(QorObj specification) {
    if (File const file = FileOf(specification); file.first) removed_[specification.value] = file;
  }
  void AddAll() {
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    QorObj const list = ListIn(document_);
    if (!IsDictionary(list)) return;
    for (NameTree::Entry const& entry : NameTree(list).Entries()) Add(entry.value);
  }

  // Saves for mere reading leave the list alone, so it still waits for a later save of another
  // purpose.
  void Settle(Purpose purpose, SaveFlags) override {
    if (purpose != Purpose::Reading && !removed_.empty()) Separate();
  }

 private:
  // Its data and its name. Two specifications may mean one file, and two files may share their data.
  using File = std::pair<uint64_t, std::u16string>;

  // The name under UF goes before the one under F. A specification without data gives the empty
  // pair, which Add and Separate take for no file.
  static File FileOf(QorObj specification) {
    QorObj const data = GetEntry(GetEntry(specification, Names::EF), Names::F);
    if (IsNull(data)) return {};
    return {data.value, GetText(specification, HasEntry(specification, Names::UF) ? Names::UF : Names::F)};
  }

  static QorObj ListIn(Document& document) { return GetEntry(NameDictionary(document), Names::EmbeddedFiles); }

  void Separate() {
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    // Empties the member at once, so the next save starts with what is removed after this one.
    std::map<uint64_t, File> const removed = std::exchange(removed_, {});
    std::set<File> gone;
    // Begins with all removed files and then strikes out those that the list still has. What
    // remains is gone for good.
    for (auto const& [specification, file] : removed) gone.insert(file);
    if (QorObj const list = ListIn(document_); IsDictionary(list)) {
      for (NameTree::Entry const& entry : NameTree(list).Entries()) {
        // The note has the name from the time of the removal. A file put back as "b.xml" that was
        // noted as "a.xml" is found here by its specification; the next step finds one that came
        // back in another specification with the same data and name.
        auto const found = removed.find(entry.value.value);
        if (found != removed.end()) gone.erase(found->second);  // it has another name now
        gone.erase(FileOf(entry.value));
      }
    }
    QorObj const associated = GetEntry(document_.Store().Catalog(), Names::AF);
    // Goes from the last item to the first, because removing one moves those behind it: with items
    // 0 to 3, taking out 2 leaves 0 and 1 where they were.
    for (int32_t i = CountItems(associated); i-- > 0;) {
      if (gone.count(FileOf(GetItem(associated, i)))) RemoveItem(associated, i);
    }
  }

  Document& document_;
  std::map<uint64_t, File> removed_;  // by their specifications
};

// Has to run before the tree changes, as it looks up the value that the change is about to drop.
// Other trees than the list of attachments pass without a note.
void BeforeChange(CoreNameTree tree, std::string_view key) {
  if (RemovedAttachments::IsIn(tree)) Document::Of(tree).Part<RemovedAttachments>().Add(NameTree(tree).Find(key));
}

}  // namespace

// Connects the functions of the interface with the code above. Those that read or change number
// trees first pass the tree through LateObjects::UpToDate; those for name trees take it as it is.
void FillTreeSlots() {
  FillCommonSlots<CoreNameTree>(&NewNameTree, RARuziv::CreateNameTree, RARuziv::GetNameTreeFromObject,
                                RARuziv::GetNameTreeObject, RARuziv::IsNameTreeValid, RARuziv::IsSameNameTree);
  FillCommonSlots<CoreNumberTree>(&NewNumberTree, RARuziv::CreateNumberTree, RARuziv::GetNumberTreeFromObject,
                                  RARuziv::GetNumberTreeObject, RARuziv::IsNumberTreeValid, RARuziv::IsSameNumberTree);

  Fill(RARuziv::GetDocumentNameTree, [](CoreDoc doc, Atom name) { return FindDocumentTree(Document::Of(doc), name); });
  Fill(RARuziv::CreateDocumentNameTree,
       [](CoreDoc doc, Atom name) { return CreateDocumentTree(Document::Of(doc), name); });
  Fill(RARuziv::RemoveDocumentNameTree, [](CoreDoc doc, Atom name) {
    Document& document = Document::Of(doc);
    // The attachments must be noted while the tree still hangs in the catalog, since AddAll finds
    // it there.
    if (name == Names::EmbeddedFiles) document.Part<RemovedAttachments>().AddAll();
    RemoveEntry(NameDictionary(document), name);
  });

  Fill(RARuziv::GetName, [](CoreNameTree tree, char const* key, int32_t length, QorObj* value) {
    return Find<NameTree>(tree, Bytes(key, length), value);
  });
  Fill(RARuziv::PutName, [](CoreNameTree tree, QorObj key, QorObj value) {
    // Putting a value under a key that exists drops the old value, so this counts as a removal,
    // too.
    BeforeChange(tree, GetString(key));
    NameTree(tree).Put(key, value);
  });
  Fill(RARuziv::RemoveName, [](CoreNameTree tree, char const* key, int32_t length) {
    BeforeChange(tree, Bytes(key, length));
    NameTree(tree).Remove(Bytes(key, length));
  });
  Fill(RARuziv::EnumNames, [](CoreNameTree tree, CoreEntryProc procedure, void* data) {
    if (!procedure) Fail(EngineError::BadArgument);
    // The caller's procedure stops the walk by returning 0, and the result is then 0 as well.
    return Bool16(NameTree(tree).Enumerate([&](QorObj key, QorObj value) { return procedure(key, value, data) != 0; }));
  });

  Fill(RARuziv::GetNumber, [](CoreNumberTree tree, int32_t key, QorObj* value) {
    return Find<NumberTree>(LateObjects::UpToDate(tree), key, value);
  });
  Fill(RARuziv::PutNumber, [](CoreNumberTree tree, int32_t key, QorObj value) {
    NumberTree(LateObjects::UpToDate(tree)).Put(NewInteger({}, key), value);
  });
  Fill(RARuziv::RemoveNumber,
       [](CoreNumberTree tree, int32_t key) { NumberTree(LateObjects::UpToDate(tree)).Remove(key); });
}
