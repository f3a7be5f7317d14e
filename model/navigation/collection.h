// A document as a portfolio: viewers list its attachments in a table, with fields that the document defines.
//
//   document.CreateCollection();
//   CCollectionSchemaField price(u"price", CollectionSchemaFieldSubtype::Number);
//   price.SetVisible(true);
//   document.GetCollection()->GetSchema().AddField(price);
//   attachment.SetCollectionItemNumber(price, 9.5f);
#pragma once

#include <boost/shared_ptr.hpp>
#include <memory>
#include <vector>

#include "engine/api/raruziv_attachments.h"
#include "framework/core_text.h"
#include "framework/handles.h"

// ---- Fields ---------------------------------------------------------------------------------------------------------

class CCollectionSchemaFieldImpl : public Disposable {
 public:
  CCollectionSchemaFieldImpl(Container const& library, CoreFieldRecord const& record, WString const& name)
      : Disposable(library), record(record), name(name) {}

  CoreFieldRecord record;  // without the name
  WString name;

 private:
  void Release() override {}
};

// What a schema says of a field. Changes reach the schema when the field is added again.
class CCollectionSchemaField : public HasImplementation<CCollectionSchemaFieldImpl> {
 public:
  CCollectionSchemaField(WString const& key, CollectionSchemaFieldSubtype subtype);  // hidden, and named like its key
  CCollectionSchemaField(CoreFieldRecord const& record, WString const& name);

  WString GetID() const { return AtomToWString(GetKey()); }
  CollectionSchemaFieldSubtype GetSubtype() const;           // throws for one that PDF does not know
  WString GetName() const { return implementation_->name; }  // as people see it
  void SetName(WString const& name) { implementation_->name = name; }
  int32_t GetIndex() const { return implementation_->record.order; }  // among the fields
  void SetIndex(int32_t index) { implementation_->record.order = index; }
  bool GetVisible() const { return implementation_->record.isVisible; }
  void SetVisible(bool visible) { implementation_->record.isVisible = visible; }
  bool GetEditable() const { return implementation_->record.isEditable; }
  void SetEditable(bool editable) { implementation_->record.isEditable = editable; }

  Atom GetKey() const { return implementation_->record.key; }
  CoreFieldRecord GetCoreField() const { return implementation_->record; }
};

// A field by which attachments are sorted.
class CCollectionSortItem {
 public:
  CCollectionSortItem(WString const& key, bool ascending) : record_{MakeAtom(key), ascending} {}
  explicit CCollectionSortItem(CoreSortRecord const& record) : record_(record) {}

  WString GetName() const { return AtomToWString(record_.key); }  // the field's key
  bool GetAscending() const { return record_.isAscending; }
  CoreSortRecord GetCoreSortItem() const { return record_; }

 private:
  CoreSortRecord record_;
};

// ---- The portfolio --------------------------------------------------------------------------------------------------

using CCollectionImpl = CoreHandleImpl<CoreCollection, RARuziv::IsCollectionValid>;

class CCollectionSchema : public HasImplementation<CCollectionImpl> {
 public:
  CCollectionSchema(Container const& owner, CoreCollection collection) : HasImplementation(owner, collection) {}

  int32_t GetFieldsNumber() const { return RARuziv::CountFields(CoreSchema()); }
  std::unique_ptr<CCollectionSchemaField> GetField(WString const& key) const;  // null when there is none
  std::unique_ptr<CCollectionSchemaField> GetField(int32_t position) const;    // in the order in which they are shown
  void AddField(CCollectionSchemaField const& field);                          // instead of an old one with its key
  void RemoveField(CCollectionSchemaField const& field) { RARuziv::RemoveField(CoreSchema(), field.GetKey()); }

 private:
  CoreCollectionSchema CoreSchema() const { return RARuziv::GetSchema(implementation_->Get()); }
  std::unique_ptr<CCollectionSchemaField> Find(Atom key, int32_t position) const;
};

class CCollection : public HasImplementation<CCollectionImpl> {
 public:
  CCollection(Container const& owner, CoreCollection collection) : HasImplementation(owner, collection) {}

  void ChangeCollectionViewMode(CollectionView view, CollectionSplit split);
  CCollectionSchema GetSchema() const { return {implementation_->Owner(), implementation_->Get()}; }

  // The first item counts most.
  std::vector<boost::shared_ptr<CCollectionSortItem>> GetSort() const;
  void SetSort(std::vector<boost::shared_ptr<CCollectionSortItem>> const& items);
};
