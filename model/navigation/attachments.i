%{
#include "navigation/attachment.h"
#include "navigation/collection.h"
%}

/// A column in the table of a portfolio.
EXPORT(CollectionSchemaField)
class CCollectionSchemaField {
 public:
  /// A new one that is hidden and named like its key. `CollectionSchema.AddField` gives it to a portfolio.
  CCollectionSchemaField(WString const& key, CollectionSchemaFieldSubtype subtype);
  ~CCollectionSchemaField();
  /// Its key, by which attachments store their values.
  READ_ONLY(WString, ID)
  /// What it shows: a text, date or number of its own, or a property of the file.
  READ_ONLY(CollectionSchemaFieldSubtype, Subtype)
  /// What people see as its title.
  PROPERTY_OF(WString, WString const&, Name)
  /// Its place among the fields: lower numbers come first.
  PROPERTY(int32_t, Index)
  /// Whether it is shown.
  PROPERTY(bool, Visible)
  /// Whether viewers let people change its values.
  PROPERTY(bool, Editable)
};

/// A field by which the files of a portfolio are sorted. Never changes: make a new one.
EXPORT(CollectionSortItem)
class CCollectionSortItem {
 public:
  /// Sorts by the field with that key.
  CCollectionSortItem(WString const& key, bool ascending);
  ~CCollectionSortItem();
  /// The field's key.
  READ_ONLY(WString, Name)
  /// Whether the smallest comes first.
  READ_ONLY(bool, Ascending)
};
POINTER_VECTOR(CollectionSortItem, CCollectionSortItem)

/// The columns in the table of a portfolio.
EXPORT(CollectionSchema)
%typemap(csout) std::unique_ptr<CCollectionSchemaField> GetField {
    var field = Native.Made<CollectionSchemaField>($imcall);
    var id = field?.ID;
    return Live(field, () => GetField(id), AddField);
  }
class CCollectionSchema {
 public:
  ~CCollectionSchema();
  /// How many there are.
  READ_ONLY(int32_t, FieldsNumber)
  /// The field with that key; null when there is none. What you change in it takes effect at once.
  std::unique_ptr<CCollectionSchemaField> GetField(WString const& key) const;
  /// The field at a position, counted from 0 in the order in which they are shown; null when there is none.
  std::unique_ptr<CCollectionSchemaField> GetField(int32_t position) const;
  /// Adds a copy of a field, or replaces the one with its key. Set `Visible` and `Name` before, or change what `GetField`
  /// answers.
  void AddField(CCollectionSchemaField const& field);
  /// Removes the field with that key.
  void RemoveField(CCollectionSchemaField const& field);

 private:
  CCollectionSchema();
};

/// A document as a portfolio: viewers show its attachments in a table.
EXPORT(Collection)
class CCollection {
 public:
  ~CCollection();
  /// The columns of the table, live.
  READ_ONLY(CCollectionSchema, Schema)
  /// The fields by which it is sorted; the first counts most. The list is a copy: set a new one to change it.
  PROPERTY(std::vector<boost::shared_ptr<CCollectionSortItem>>, Sort)
  /// Chooses how viewers show the files, and how they split their window.
  void ChangeCollectionViewMode(CollectionView view, CollectionSplit split);

 private:
  CCollection();
};

/// A file that is embedded in a document.
EXPORT(FileAttachment)
class CFileAttachment {
 public:
  /// Embeds a file under its own name, with a number behind it when the document has one of that name.
  CFileAttachment(CDocument& document, WString const& path);
  ~CFileAttachment();
  /// Its name as the document has it. That may be a path, also one that leads out of your folder: use
  /// `Path.GetFileName` before you save a file under it.
  READ_ONLY(WString, FileName)
  /// Its bytes; at most 0x7FFFFFFF.
  READ_ONLY(int32_t, FileSize)
  /// Writes its content to a file, and replaces an old one when all has gone well.
  void SaveToFile(WString const& path);
  /// Replaces its content by that of a file. The name stays.
  void UpdateFromFile(WString const& path);
  /// What a portfolio shows for it in a field of texts. Throws when there is nothing.
  WString GetCollectionItemString(CCollectionSchemaField const& field) const;
  /// Sets what a portfolio shows for it in a field of texts.
  void SetCollectionItemString(CCollectionSchemaField const& field, WString const& value);
  /// What a portfolio shows for it in a field of numbers. Throws when there is nothing.
  float GetCollectionItemNumber(CCollectionSchemaField const& field) const;
  /// Sets what a portfolio shows for it in a field of numbers.
  void SetCollectionItemNumber(CCollectionSchemaField const& field, float value);
};
POINTER_VECTOR(FileAttachment, CFileAttachment)
