#include "navigation/collection.h"

#include <algorithm>

// ---- Fields ---------------------------------------------------------------------------------------------------------

namespace {

// In the order of the codes.
constexpr char const* kSubtypes[] = {"S", "D", "N", "F", "Desc", "ModDate", "CreationDate", "Size"};

CoreFieldRecord NewField(WString const& key, CollectionSchemaFieldSubtype subtype) {
  CoreFieldRecord record;
  record.key = MakeAtom(key);
  if (size_t(subtype) < std::size(kSubtypes)) record.subtype = Core::MakeAtom(kSubtypes[size_t(subtype)]);
  return record;
}

}  // namespace

CCollectionSchemaField::CCollectionSchemaField(WString const& key, CollectionSchemaFieldSubtype subtype)
    : CCollectionSchemaField(NewField(key, subtype), key) {}

CCollectionSchemaField::CCollectionSchemaField(CoreFieldRecord const& record, WString const& name)
    : HasImplementation(CurrentLibrary(), record, name) {}

CollectionSchemaFieldSubtype CCollectionSchemaField::GetSubtype() const {
  std::string const name = Core::GetAtomText(GetCoreField().subtype);
  auto const found = std::find(std::begin(kSubtypes), std::end(kSubtypes), name);
  if (found == std::end(kSubtypes))
    throw Coded<std::runtime_error>(EngineError::BadObject, "The document has wrong schema field's subtype.");
  return CollectionSchemaFieldSubtype(found - kSubtypes);
}

std::unique_ptr<CCollectionSchemaField> CCollectionSchema::GetField(WString const& key) const {
  if (key.empty()) throw Refusal("The field name can't be empty during extracting from schema.");
  return Find(MakeAtom(key), 0);
}

std::unique_ptr<CCollectionSchemaField> CCollectionSchema::GetField(int32_t position) const {
  if (position < 0) {
    throw Refusal("The field index can't be less then zero during extracting from schema.");
  }
  return Find(Atom::None, position);
}

std::unique_ptr<CCollectionSchemaField> CCollectionSchema::Find(Atom key, int32_t position) const {
  CoreText const name;
  CoreFieldRecord record;
  record.key = key;
  record.order = position;
  record.name = name.Get();
  if (!RARuziv::GetField(CoreSchema(), &record)) return nullptr;
  record.name = nullptr;
  return std::make_unique<CCollectionSchemaField>(record, name.ToWString());
}

void CCollectionSchema::AddField(CCollectionSchemaField const& field) {
  CoreText const name(field.GetName());
  CoreFieldRecord record = field.GetCoreField();
  record.name = name.Get();
  RARuziv::AddField(CoreSchema(), &record);
}

// ---- The portfolio --------------------------------------------------------------------------------------------------

void CCollection::ChangeCollectionViewMode(CollectionView view, CollectionSplit split) {
  CoreCollectionViewRecord record;
  record.view = view;
  record.split = split;
  RARuziv::SetCollectionView(implementation_->Get(), &record);
}

std::vector<boost::shared_ptr<CCollectionSortItem>> CCollection::GetSort() const {
  CoreCollection const collection = implementation_->Get();
  std::vector<CoreSortRecord> records(size_t(RARuziv::GetSort(collection, nullptr, 0)));
  RARuziv::GetSort(collection, records.data(), int32_t(records.size()));
  std::vector<boost::shared_ptr<CCollectionSortItem>> items;
  for (CoreSortRecord const& record : records) items.emplace_back(new CCollectionSortItem(record));
  return items;
}

void CCollection::SetSort(std::vector<boost::shared_ptr<CCollectionSortItem>> const& items) {
  std::vector<CoreSortRecord> records;
  for (auto const& item : items) {
    if (!item) throw BadInput("A sort item is missing");
    records.push_back(item->GetCoreSortItem());
  }
  RARuziv::SetSort(implementation_->Get(), records.data(), int32_t(records.size()));
}
