// The portfolio of a document: how its attachments are listed, and the fields that each of them has for it.
#include <algorithm>
#include <vector>

#include "engine/api/raruziv_attachments.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/document/containers.h"
#include "engine/document/document.h"
#include "engine/document/handles.h"

namespace {

// Both a missing entry and one that is no dictionary count as having no portfolio, which is why
// CreateCollection replaces the latter.
QorObj FindCollection(Document& document) {
  return FindDictionary(GetEntry(document.Store().Catalog(), Names::Collection));
}

QorObj NewTyped(Document& document, Atom type) {
  QorObj const dictionary = NewDictionary(document.Store().Handle(), Indirect::Yes);
  PutEntry(dictionary, Names::Type, NewName({}, type));
  return dictionary;
}

// ---- Fields ---------------------------------------------------------------------------------------------------------

struct Field {
  Atom key;
  QorObj entries;

  // Only a sort key: numbers may have gaps or occur twice, so it is not the position of the field.
  int32_t Order() const { return GetInteger(GetEntry(entries, Names::O)); }
};

// In the order in which they are shown.
std::vector<Field> FieldsOf(QorObj schema) {
  std::vector<Field> fields;
  EnumerateEntries(schema, [&](QorObj key, QorObj entries) {
    // Leaves out the schema's own Type, which is a name and not a field.
    if (IsDictionary(entries)) fields.push_back({GetName(key), entries});
    return true;
  });
  // Stable, so that fields of equal order keep the sequence of the schema. Orders 2, 0, 2 give the
  // second field, then the first, then the third.
  std::stable_sort(fields.begin(), fields.end(), [](Field const& a, Field const& b) { return a.Order() < b.Order(); });
  return fields;
}

// Finds a field by its key or, if that is None, by its position among the sorted fields. Answers 0
// and leaves the record alone if there is none.
Bool16 GetField(QorObj schema, CoreFieldRecord* record) {
  if (!record) Fail(EngineError::BadArgument);
  Field field{record->key, GetEntry(schema, record->key)};
  if (record->key == Atom::None) {
    std::vector<Field> const fields = FieldsOf(schema);
    if (record->order < 0 || static_cast<size_t>(record->order) >= fields.size()) return 0;
    field = fields[record->order];
  }
  if (!IsDictionary(field.entries)) return 0;
  if (record->name) TextOf(record->name) = GetText(field.entries, Names::N);
  // Key and order are overwritten, and order changes its meaning from position to stored number.
  // With fields of order 10 and 20, asking for position 1 brings back 20. A loop over positions
  // must therefore set both anew each time.
  record->key = KeepAtom(field.key);
  record->order = field.Order();
  record->subtype = KeepAtom(GetName(GetEntry(field.entries, Names::Subtype)));
  // A field without this entry is visible.
  record->isVisible = !HasEntry(field.entries, Names::V) || GetBoolean(GetEntry(field.entries, Names::V));
  record->isEditable = GetBoolean(GetEntry(field.entries, Names::E));
  return 1;
}

// Adds a field or replaces the one with this key. The dictionary is built anew, so entries of the
// old one that the record doesn't cover are gone. Everything is checked before the schema is
// changed.
void AddField(QorObj schema, CoreFieldRecord const* record) {
  static Atom const subtypes[] = {
      Names::S, Names::D, Names::N, Names::F, Names::Desc, Names::ModDate, Names::CreationDate, Names::Size};
  // Type is refused because the schema has its own entry of that name, which a field would
  // overwrite.
  if (!record || record->key == Atom::Empty || record->key == Atom::None || record->key == Names::Type) {
    Fail(EngineError::BadArgument);
  }
  // Other programs show more of files, such as their compressed size.
  bool const isOld = record->subtype != Atom::Empty &&
                     record->subtype == GetName(GetEntry(GetEntry(schema, record->key), Names::Subtype));
  if (!isOld && std::find(std::begin(subtypes), std::end(subtypes), record->subtype) == std::end(subtypes)) {
    Fail(EngineError::BadArgument);
  }
  QorObj const field = NewDictionary({});
  PutEntry(field, Names::Type, NewName({}, Names::CollectionField));
  PutEntry(field, Names::Subtype, NewName({}, record->subtype));
  // Without a name the field is shown under its key.
  PutText(field, Names::N, record->name ? TextOf(record->name) : Utf8ToUtf16(AtomText(record->key)));
  PutEntry(field, Names::O, NewInteger({}, record->order));
  PutEntry(field, Names::V, NewBoolean({}, record->isVisible != 0));
  PutEntry(field, Names::E, NewBoolean({}, record->isEditable != 0));
  PutEntry(schema, record->key, field);
}

// ---- Order and view -------------------------------------------------------------------------------------------------

// Entries may stand alone in place of an array of one.
QorObj ItemOrItself(QorObj entry, int32_t index) { return IsArray(entry) ? GetItem(entry, index) : entry; }

// Answers how many keys there are, even if fewer fit, so a call with capacity 0 and no array tells
// how much room is needed.
int32_t GetSort(QorObj collection, CoreSortRecord* keys, int32_t capacity) {
  if (capacity < 0 || (capacity && !keys)) Fail(EngineError::BadArgument);
  QorObj const sort = GetEntry(collection, Names::Sort);
  QorObj const names = GetEntry(sort, Names::S), directions = GetEntry(sort, Names::A);
  int32_t const count = TypeOf(names) == ObjectType::Name ? 1 : CountItems(names);
  for (int32_t i = 0; i < std::min(count, capacity); i++) {
    // A single direction outside an array holds for all keys: with two names and a lone false,
    // both are descending. A missing one means ascending.
    QorObj const direction = ItemOrItself(directions, i);
    keys[i] = {};
    keys[i].key = KeepAtom(GetName(ItemOrItself(names, i)));
    keys[i].isAscending = IsNull(direction) || GetBoolean(direction);
  }
  return count;
}

// Replaces the whole order. The new one is put in only at the end, so a bad key halfway through
// leaves the old one as it was.
void SetSort(QorObj collection, CoreSortRecord const* keys, int32_t count) {
  if (count < 0 || (count && !keys)) Fail(EngineError::BadArgument);
  QorObj const names = NewArray({}), directions = NewArray({}), sort = NewDictionary({});
  for (int32_t i = 0; i < count; i++) {
    if (keys[i].key == Atom::Empty || keys[i].key == Atom::None) Fail(EngineError::BadArgument);
    Append(names, NewName({}, keys[i].key));
    Append(directions, NewBoolean({}, keys[i].isAscending != 0));
  }
  PutEntry(sort, Names::Type, NewName({}, Names::CollectionSort));
  PutEntry(sort, Names::S, names);
  PutEntry(sort, Names::A, directions);
  // With no keys, a null takes the place of the order, which in a PDF dictionary means the same as
  // no entry.
  PutEntry(collection, Names::Sort, count ? sort : QorObj());
}

// Both tables are indexed by the value of the enumerations, so their order must follow those, and
// Hidden and None must remain the last values for the check to keep the index inside.
void SetView(QorObj collection, CoreCollectionViewRecord const* record) {
  static Atom const views[] = {Names::D, Names::T, Names::H};
  static Atom const directions[] = {Atom::Empty, Names::H, Names::V, Names::N};
  if (!record || record->view > CollectionView::Hidden || record->split > CollectionSplit::None) {
    Fail(EngineError::BadArgument);
  }
  PutEntry(collection, Names::View, NewName({}, views[static_cast<size_t>(record->view)]));
  // Leaves before the Split dictionary is asked for, so that a change of the view alone doesn't
  // create one.
  if (record->split == CollectionSplit::Unchanged) return;
  QorObj const split = NeedDictionary(GetStore(collection), collection, Names::Split);
  PutEntry(split, Names::Direction, NewName({}, directions[static_cast<size_t>(record->split)]));
}

// ---- What an attachment has in a field ------------------------------------------------------------------------------

// The value stands alone, or as "D" beside a prefix.
QorObj ItemOf(CoreAttachment attachment, Atom key) {
  QorObj const value = GetEntry(GetEntry(DictionaryOf(attachment), Names::CI), key);
  return IsDictionary(value) ? GetEntry(value, Names::D) : value;
}

// Makes the dictionary of items when the attachment has none. The key can't be Type, since that
// dictionary has its own.
void SetItem(CoreAttachment attachment, Atom key, QorObj value) {
  if (key == Atom::Empty || key == Atom::None || key == Names::Type) Fail(EngineError::BadArgument);
  QorObj const specification = DictionaryOf(attachment);
  if (!IsDictionary(GetEntry(specification, Names::CI))) {
    PutEntry(specification, Names::CI, NewTyped(Document::Of(specification), Names::CollectionItem));
  }
  QorObj const items = GetEntry(specification, Names::CI), old = GetEntry(items, key);
  // A value with a prefix keeps it, as only D is exchanged: prefix "No. " with 5 becomes prefix
  // "No. " with 7.
  if (IsDictionary(old)) {
    PutEntry(old, Names::D, value);
  } else {
    PutEntry(items, key, value);
  }
}

}  // namespace

// Connects the functions above with the slots that callers use. Handles are turned into
// dictionaries here, so the functions themselves work on objects only.
void FillCollectionSlots() {
  // Being a dictionary is not enough: it must be the one that the catalog names now. A handle from
  // before RemoveCollection stays invalid after a new portfolio has been created.
  Fill(RARuziv::IsCollectionValid, [](CoreCollection collection) {
    QorObj const object = FindDictionary(collection);
    return Bool16(object && FindCollection(Document::Of(object)) == object);
  });
  Fill(RARuziv::GetCollection, [](CoreDoc doc) { return HandleOf<CoreCollection>(FindCollection(Document::Of(doc))); });
  // Calling it again gives the existing portfolio, with its fields and order untouched.
  Fill(RARuziv::CreateCollection, [](CoreDoc doc) {
    Document& document = Document::Of(doc);
    if (!FindCollection(document)) {
      PutEntry(document.Store().Catalog(), Names::Collection, NewTyped(document, Names::Collection));
    }
    return HandleOf<CoreCollection>(FindCollection(document));
  });
  Fill(RARuziv::RemoveCollection,
       [](CoreDoc doc) { RemoveEntry(Document::Of(doc).Store().Catalog(), Names::Collection); });
  Fill(RARuziv::GetSort, [](CoreCollection collection, CoreSortRecord* keys, int32_t capacity) {
    return GetSort(DictionaryOf(collection), keys, capacity);
  });
  Fill(RARuziv::SetSort, [](CoreCollection collection, CoreSortRecord const* keys, int32_t count) {
    SetSort(DictionaryOf(collection), keys, count);
  });
  Fill(RARuziv::SetCollectionView, [](CoreCollection collection, CoreCollectionViewRecord const* view) {
    SetView(DictionaryOf(collection), view);
  });

  // Though it only seems to read, this changes the document when there is no schema yet: callers
  // get an empty one to which they can add fields.
  Fill(RARuziv::GetSchema, [](CoreCollection handle) {
    QorObj const collection = DictionaryOf(handle);
    if (!IsDictionary(GetEntry(collection, Names::Schema))) {
      PutEntry(collection, Names::Schema, NewTyped(Document::Of(collection), Names::CollectionSchema));
    }
    return HandleOf<CoreCollectionSchema>(GetEntry(collection, Names::Schema));
  });
  // Nothing to release, since the handle stands for a dictionary that belongs to the document.
  Fill(RARuziv::ReleaseSchema, [](CoreCollectionSchema) {});
  Fill(RARuziv::CountFields,
       [](CoreCollectionSchema schema) { return static_cast<int32_t>(FieldsOf(DictionaryOf(schema)).size()); });
  Fill(RARuziv::GetField,
       [](CoreCollectionSchema schema, CoreFieldRecord* field) { return GetField(DictionaryOf(schema), field); });
  Fill(RARuziv::AddField,
       [](CoreCollectionSchema schema, CoreFieldRecord const* field) { AddField(DictionaryOf(schema), field); });
  Fill(RARuziv::RemoveField, [](CoreCollectionSchema schema, Atom key) {
    QorObj const entries = DictionaryOf(schema);
    // Only dictionaries are fields, so asking to remove Type does nothing.
    if (IsDictionary(GetEntry(entries, key))) RemoveEntry(entries, key);
  });

  Fill(RARuziv::GetItemText, [](CoreAttachment attachment, Atom key, CoreTextHandle value) {
    QorObj const item = ItemOf(attachment, key);
    // Numbers are not turned into text: for them the answer is 0 and the caller's text stays as it
    // was. GetItemNumber is as strict the other way round.
    if (TypeOf(item) != ObjectType::String) return Bool16(0);
    TextOf(value) = DecodeTextString(GetString(item));
    return Bool16(1);
  });
  Fill(RARuziv::SetItemText, [](CoreAttachment attachment, Atom key, CoreTextHandle value) {
    SetItem(attachment, key, NewString({}, EncodeTextString(TextOf(value))));
  });
  Fill(RARuziv::GetItemNumber, [](CoreAttachment attachment, Atom key, float* value) {
    QorObj const item = ItemOf(attachment, key);
    if (!value) Fail(EngineError::BadArgument);
    if (TypeOf(item) != ObjectType::Integer && TypeOf(item) != ObjectType::Real) return Bool16(0);
    *value = static_cast<float>(GetDouble(item));
    return Bool16(1);
  });
  Fill(RARuziv::SetItemNumber, [](CoreAttachment attachment, Atom key, float value) {
    SetItem(attachment, key, NewNumber({}, FormatReal(value)));
  });
}
