%{
#include "navigation/attachment.h"
#include "navigation/collection.h"
%}

/// A column in the table of a portfolio.
EXPORT(CollectionSchemaField)
class CCollectionSchemaField {
 public:
  /// Creates a field that is hidden and has its key as its name. `CollectionSchema.AddField` adds it to a portfolio.
  CCollectionSchemaField(WString const& key, CollectionSchemaFieldSubtype subtype);
  ~CCollectionSchemaField();
  /// The key by which attachments store their values.
  READ_ONLY(WString, ID)
  /// What the field shows: a text, date or number of its own, or a property of the file.
  READ_ONLY(CollectionSchemaFieldSubtype, Subtype)
  /// The title that people see.
  PROPERTY_OF(WString, WString const&, Name)
  /// The place among the fields: lower numbers come first.
  PROPERTY(int32_t, Index)
  /// Whether the field is shown.
  PROPERTY(bool, Visible)
  /// Whether viewers let people change the values.
  PROPERTY(bool, Editable)
};

/// A field by which the files of a portfolio are sorted. It never changes: make a new one.
EXPORT(CollectionSortItem)
class CCollectionSortItem {
 public:
  /// Sorts by a field.
  CCollectionSortItem(WString const& key, bool ascending);
  ~CCollectionSortItem();
  /// The key of the field.
  READ_ONLY(WString, Name)
  /// Whether the smallest value comes first.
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
  /// The number of fields.
  READ_ONLY(int32_t, FieldsNumber)
  /// A field by its key; null when there is none. Changes in it take effect at once.
  std::unique_ptr<CCollectionSchemaField> GetField(WString const& key) const;
  /// A field by its place; null when there is none. Changes in it take effect at once.
  std::unique_ptr<CCollectionSchemaField> GetField(int32_t position) const;
  /// Adds a copy of a field, or replaces the one with the same key. Set `Visible` and `Name` before, or change what
  /// `GetField` returns.
  void AddField(CCollectionSchemaField const& field);
  /// Removes a field.
  void RemoveField(CCollectionSchemaField const& field);

 private:
  CCollectionSchema();
};

/// A portfolio: viewers show the attachments of the document in a table.
EXPORT(Collection)
class CCollection {
 public:
  ~CCollection();
  /// The columns of the table.
  READ_ONLY(CCollectionSchema, Schema)
  /// The fields by which the files are sorted; the first one counts most. The list is a copy: set a new one to change
  /// it.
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
  /// Embeds a file under its own name, followed by a number when the document already has one of that name. Throws when
  /// the document does not permit changes.
  CFileAttachment(CDocument& document, WString const& path);
  ~CFileAttachment();
  /// The name in the document. It may be a path, even one that leads out of your folder: use `Path.GetFileName` before
  /// you save a file under it.
  READ_ONLY(WString, FileName)
  /// The number of bytes; at most 0x7FFFFFFF.
  READ_ONLY(int32_t, FileSize)
  /// Writes the content to a file. An existing one is replaced once everything has gone well. Throws when the end of the
  /// content is lost; with `Document.SuppressErrors`, what is left of it is written.
  void SaveToFile(WString const& path);
  /// Replaces the content by that of a file. The name stays.
  void UpdateFromFile(WString const& path);
  /// The text that a portfolio shows for the file in a field. Throws when there is none.
  WString GetCollectionItemString(CCollectionSchemaField const& field) const;
  /// Sets the text that a portfolio shows for the file in a field.
  void SetCollectionItemString(CCollectionSchemaField const& field, WString const& value);
  /// The number that a portfolio shows for the file in a field. Throws when there is none.
  float GetCollectionItemNumber(CCollectionSchemaField const& field) const;
  /// Sets the number that a portfolio shows for the file in a field.
  void SetCollectionItemNumber(CCollectionSchemaField const& field, float value);
};
POINTER_VECTOR(FileAttachment, CFileAttachment)
