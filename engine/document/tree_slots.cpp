// Name trees and number trees.
#include "engine/api/raruziv_trees.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/late_objects.h"

namespace {

std::string_view Bytes(char const* key, int32_t length) {
  if (length < 0 || (!key && length)) Fail(EngineError::BadArgument);
  return {key, static_cast<size_t>(length)};
}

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
  Fill(fromObject, [](QorObj root) { return IsDictionary(root) ? Tree{root} : Tree(); });
  Fill(object, [](Tree tree) { return IsDictionary(tree) ? static_cast<QorObj>(tree) : QorObj(); });
  Fill(isValid, [](Tree tree) { return Bool16(IsDictionary(tree)); });
  Fill(isSame, [](Tree a, Tree b) { return Bool16(IsDictionary(a) && AreEqual(a, b)); });
}

QorObj NameDictionary(Document& document) { return GetEntry(document.Store().Catalog(), Names::Names); }

CoreNameTree FindDocumentTree(Document& document, Atom name) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  QorObj const tree = GetEntry(NameDictionary(document), name);
  return IsDictionary(tree) ? CoreNameTree{tree} : CoreNameTree();
}

CoreNameTree CreateDocumentTree(Document& document, Atom name) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  if (CoreNameTree const tree = FindDocumentTree(document, name)) return tree;
  if (!IsDictionary(NameDictionary(document))) {
    PutEntry(document.Store().Catalog(), Names::Names, NewDictionary(document.Store().Handle(), Indirect::Yes));
  }
  QorObj const tree = NewNameTree(document);
  PutEntry(NameDictionary(document), name, tree);
  return {tree};
}

}  // namespace

void FillTreeSlots() {
  FillCommonSlots<CoreNameTree>(&NewNameTree, RARuziv::CreateNameTree, RARuziv::GetNameTreeFromObject,
                                RARuziv::GetNameTreeObject, RARuziv::IsNameTreeValid, RARuziv::IsSameNameTree);
  FillCommonSlots<CoreNumberTree>(&NewNumberTree, RARuziv::CreateNumberTree, RARuziv::GetNumberTreeFromObject,
                                  RARuziv::GetNumberTreeObject, RARuziv::IsNumberTreeValid, RARuziv::IsSameNumberTree);

  Fill(RARuziv::GetDocumentNameTree, [](CoreDoc doc, Atom name) { return FindDocumentTree(Document::Of(doc), name); });
  Fill(RARuziv::CreateDocumentNameTree,
       [](CoreDoc doc, Atom name) { return CreateDocumentTree(Document::Of(doc), name); });
  Fill(RARuziv::RemoveDocumentNameTree,
       [](CoreDoc doc, Atom name) { RemoveEntry(NameDictionary(Document::Of(doc)), name); });

  Fill(RARuziv::GetName, [](CoreNameTree tree, char const* key, int32_t length, QorObj* value) {
    return Find<NameTree>(tree, Bytes(key, length), value);
  });
  Fill(RARuziv::PutName, [](CoreNameTree tree, QorObj key, QorObj value) { NameTree(tree).Put(key, value); });
  Fill(RARuziv::RemoveName,
       [](CoreNameTree tree, char const* key, int32_t length) { NameTree(tree).Remove(Bytes(key, length)); });
  Fill(RARuziv::EnumNames, [](CoreNameTree tree, CoreEntryProc procedure, void* data) {
    if (!procedure) Fail(EngineError::BadArgument);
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
