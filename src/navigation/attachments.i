%{
#include "navigation/attachment.h"
#include "navigation/collection.h"
%}

EXPORT(CollectionSchemaField)
class CCollectionSchemaField {
 public:
  CCollectionSchemaField(WString const& key, CollectionSchemaFieldSubtype subtype);
  ~CCollectionSchemaField();
  READ_ONLY(WString, ID)
  READ_ONLY(CollectionSchemaFieldSubtype, Subtype)
  PROPERTY_OF(WString, WString const&, Name)
  PROPERTY(int32_t, Index)
  PROPERTY(bool, Visible)
  PROPERTY(bool, Editable)
};

EXPORT(CollectionSortItem)
class CCollectionSortItem {
 public:
  CCollectionSortItem(WString const& key, bool ascending);
  ~CCollectionSortItem();
  READ_ONLY(WString, Name)
  READ_ONLY(bool, Ascending)
};
POINTER_VECTOR(CollectionSortItem, CCollectionSortItem)

EXPORT(CollectionSchema)
class CCollectionSchema {
 public:
  ~CCollectionSchema();
  READ_ONLY(int32_t, FieldsNumber)
  std::unique_ptr<CCollectionSchemaField> GetField(WString const& key) const;
  std::unique_ptr<CCollectionSchemaField> GetField(int32_t position) const;
  void AddField(CCollectionSchemaField const& field);
  void RemoveField(CCollectionSchemaField const& field);

 private:
  CCollectionSchema();
};

EXPORT(Collection)
class CCollection {
 public:
  ~CCollection();
  READ_ONLY(CCollectionSchema, Schema)
  PROPERTY(std::vector<boost::shared_ptr<CCollectionSortItem>>, Sort)
  void ChangeCollectionViewMode(CollectionView view, CollectionSplit split);

 private:
  CCollection();
};

EXPORT(FileAttachment)
class CFileAttachment {
 public:
  CFileAttachment(CDocument& document, WString const& path);
  ~CFileAttachment();
  READ_ONLY(WString, FileName)
  READ_ONLY(int32_t, FileSize)
  void SaveToFile(WString const& path);
  void UpdateFromFile(WString const& path);
  WString GetCollectionItemString(CCollectionSchemaField const& field) const;
  void SetCollectionItemString(CCollectionSchemaField const& field, WString const& value);
  float GetCollectionItemNumber(CCollectionSchemaField const& field) const;
  void SetCollectionItemNumber(CCollectionSchemaField const& field, float value);
};
POINTER_VECTOR(FileAttachment, CFileAttachment)
