#include "optionalcontent/order.h"

#include <map>
#include <unordered_set>

#include "document/document.h"
#include "engine/api/core.h"
#include "pdfobjects/array.h"
#include "pdfobjects/values.h"

namespace {

constexpr int kMostLevels = 100;  // more than people would open

QorObj NewOrder(CDocument const& document) {
  return Qor::NewArray(RARuziv::GetObjectStore(document.GetCoreDocument()), false, 0);
}

bool IsTitled(QorObj array) { return Qor::TypeOf(Qor::GetItem(array, 0)) == ObjectType::String; }

// Whether an array is `top` or lies somewhere in it.
bool LiesIn(QorObj top, QorObj array) {
  std::vector<QorObj> found = {top};
  std::unordered_set<uint64_t> seen = {top.value};
  for (size_t i = 0; i < found.size(); ++i) {
    if (found[i] == array) return true;
    for (int32_t j = Qor::CountItems(found[i]); j-- > 0;) {
      QorObj const item = Qor::GetItem(found[i], j);
      if (Qor::TypeOf(item) == ObjectType::Array && seen.insert(item.value).second) found.push_back(item);
    }
  }
  return false;
}

}  // namespace

// Files may let arrays lead to each other in any way. Each shows in one place, so that whoever follows them comes to an
// end.
struct COptionalContentOrderArray::Walk {
  struct Place {
    QorObj array;
    int32_t index;
  };

  // Unless the item is still where it was seen before.
  bool Enter(QorObj item, Place const& place) {
    Place& known = places.emplace(item, place).first->second;
    bool const isSame = known.array == place.array && known.index == place.index;
    if (item == top || (!isSame && Qor::GetItem(known.array, known.index) == item)) return false;
    known = place;
    return true;
  }

  QorObj const top;
  std::map<QorObj, Place> places = {};
};

COptionalContentOrderArray::COptionalContentOrderArray(CDocument const& document)
    : COptionalContentOrderArray(document, NewOrder(document)) {}

COptionalContentOrderArray::COptionalContentOrderArray(Container const& owner, QorObj array)
    : HasImplementation(owner, array), walk_(new Walk{array}) {}

COptionalContentOrderArray::COptionalContentOrderArray(CDocument const& document, WString const& title)
    : COptionalContentOrderArray(document) {
  SetTitle(title);
}

int32_t COptionalContentOrderArray::GetLength() const {
  QorObj const array = GetQorObj();
  return Qor::CountItems(array) - IsTitled(array);
}

int32_t COptionalContentOrderArray::ArrayIndex(int32_t index) const {
  // The title lies before the first item.
  if (index < 0 || index == INT32_MAX) Core::Raise(EngineError::BadIndex);
  return index + IsTitled(GetQorObj());
}

std::unique_ptr<COptionalContentOrderNode> COptionalContentOrderArray::Get(int32_t index) const {
  QorObj const array = GetQorObj();
  int32_t const place = ArrayIndex(index);
  QorObj const item = Qor::GetItem(array, place);
  switch (Qor::TypeOf(item)) {
    case ObjectType::Dictionary:
      return std::make_unique<COptionalContentOrderLeaf>(
          COptionalContentGroup(implementation_->Owner(), RARuziv::GetGroupFromObject(item)));
    case ObjectType::Array: {
      if (level_ == kMostLevels || !walk_->Enter(item, {array, place})) return nullptr;
      auto node = std::make_unique<COptionalContentOrderArray>(implementation_->Owner(), item);
      node->walk_ = walk_;
      node->level_ = level_ + 1;
      return node;
    }
    default:
      return nullptr;
  }
}

QorObj COptionalContentOrderArray::ObjectOf(COptionalContentOrderNode const& node) const {
  QorObj const array = GetQorObj();
  QorObj object;
  if (auto const* const leaf = dynamic_cast<COptionalContentOrderLeaf const*>(&node)) {
    object = RARuziv::GetGroupObject(leaf->GetOptionalContentGroup().GetCoreOCG());
  } else if (auto const* const other = dynamic_cast<COptionalContentOrderArray const*>(&node)) {
    object = other->GetQorObj();
    if (LiesIn(object, array)) Core::Raise(EngineError::BadArgument);
  }
  if (Qor::GetStore(object) != Qor::GetStore(array)) Core::Raise(EngineError::BadArgument);
  return object;
}

void COptionalContentOrderArray::Insert(int32_t index, COptionalContentOrderNode const* node) {
  if (node) Qor::InsertItem(GetQorObj(), ArrayIndex(index), ObjectOf(*node));
}

void COptionalContentOrderArray::Put(int32_t index, COptionalContentOrderNode const* node) {
  if (node) Qor::PutItem(GetQorObj(), ArrayIndex(index), ObjectOf(*node));
}

void COptionalContentOrderArray::RemoveAt(int32_t index) { Qor::RemoveItemAt(GetQorObj(), ArrayIndex(index)); }

std::optional<WString> COptionalContentOrderArray::GetTitle() const {
  QorObj const array = GetQorObj();
  if (!IsTitled(array)) return {};
  return CPDFString(implementation_->Owner(), Qor::GetItem(array, 0)).GetValue();
}

void COptionalContentOrderArray::SetTitle(std::optional<WString> const& title) {
  CPDFArray array(implementation_->Owner(), GetQorObj());
  if (IsTitled(array.GetQorObj())) array.RemoveAt(0);
  if (!title) return;
  CPDFString const text(*title, array, false, false);
  array.Insert(0, &text);
}
