/*
 * Embeds files in small PDFs, reads them back and checks their names, sizes and bytes, then does
 * the same for portfolios with their view, sort order, schema and per-file values. Documents are
 * built from object text, changed through the API and compared as text or through files in a
 * temporary folder. Attach embeds a file and lists it in the EmbeddedFiles name tree, where later
 * additions look for names already taken. AttachmentsOf walks that tree, and Contents writes an
 * attachment out and reads it again. Some tests hand files to qpdf and pdfdetach or take them from
 * there, so these tools must be installed.
 */
#include <filesystem>
#include <fstream>
#include <iterator>

#include "engine/api/core.h"
#include "engine/base/text.h"
#include "tests/engine/structure_support.h"

namespace {

struct Attachments : testing::Test {
  // mkdtemp replaces the six X's in place, so the template has to sit in a writable string, and
  // folder holds the real path afterwards.
  Attachments() : folder(std::filesystem::temp_directory_path() / "structure-XXXXXX") {
    EXPECT_TRUE(mkdtemp(folder.data()));
  }
  ~Attachments() override { std::filesystem::remove_all(folder); }

  std::string WriteFile(std::string const& name, std::string const& bytes) const {
    // The name may contain directories, as in "x/.profile", and the stream would not create them.
    std::filesystem::create_directories(std::filesystem::path(folder + '/' + name).parent_path());
    // The stream is a temporary that is flushed and closed at the end of this statement, so the
    // file is complete before its path is returned.
    std::ofstream(folder + '/' + name, std::ios::binary) << bytes;
    return folder + '/' + name;
  }

  std::string ReadFile(std::string const& name) const {
    // A file that cannot be opened reads as an empty string.
    std::ifstream file(folder + '/' + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  ThrowErrors const errors;
  std::string folder;
};

// Objects are numbered from 1 in the order they are given to MakePdf. The catalog refers to "2 0
// R", so the pages have to come second, and a test's own objects begin at 3.
constexpr char kCatalog[] = "<</Type/Catalog/Pages 2 0 R>>", kPages[] = "<</Type/Pages/Count 0/Kids[]>>";

// Keeps an engine file open for one scope. The conversion lets it be passed where a CoreFile is
// expected, and the path object is released as soon as the file is open.
struct OpenFile {
  CoreFile file = nullptr;

  OpenFile(std::string const& path, FileOpenMode mode) {
    CorePath const corePath = BrioSupport::MakePath(nullptr, Name("Cstring"), path.c_str(), nullptr);
    EXPECT_EQ(EngineError::None, BrioSupport::OpenFile(nullptr, corePath, mode, &file));
    BrioSupport::ReleasePath(nullptr, corePath);
  }
  ~OpenFile() { BrioSupport::CloseFile(file); }
  operator CoreFile() const { return file; }
};

std::string NameOf(CoreAttachment attachment) { return CallersText(RARuziv::GetAttachmentName(attachment)).Utf8(); }

// As callers do: the document keeps it under its name.
CoreAttachment Attach(CoreDoc doc, std::string const& path) {
  // A PDF reader undoes filters in the order listed: ASCII85 first, then Flate. The stored data is
  // therefore deflated text in ASCII85, not the plain bytes of the file.
  Atom const filters[] = {Name("ASCII85Decode"), Name("FlateDecode")};
  OpenFile const file(path, FileOpenMode::Read);
  CoreAttachment const attachment =
      RARuziv::CreateAttachment(RARuziv::GetObjectStore(doc), file, filters, 2, {}, nullptr, nullptr, nullptr);
  // The key comes from the finished attachment and not from the path, because creating it may have
  // changed the name to a free one, such as "a.tar (2).gz". Without this entry in the tree the
  // next attachment would not see that the name is taken.
  std::string const key = EncodeTextString(Utf8ToUtf16(NameOf(attachment)));
  RARuziv::PutName(RARuziv::CreateDocumentNameTree(doc, Name("EmbeddedFiles")),
                   Qor::NewString({}, 0, key.data(), static_cast<int32_t>(key.size())),
                   RARuziv::GetAttachmentObject(attachment));
  return attachment;
}

std::string Contents(CoreAttachment attachment, std::string const& path) {
  {
    // The inner scope closes the file before it is read below, so nothing is left in a buffer.
    // Creating has to empty an existing file: writing "old" over "newer" would otherwise read back
    // as "older".
    OpenFile const file(path, FileOpenMode::Write | FileOpenMode::Create);
    RARuziv::WriteAttachment(attachment, file);
  }
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

std::vector<CoreAttachment> AttachmentsOf(CoreDoc doc) {
  std::vector<CoreAttachment> found;
  // The callback has no captures so that it can be passed as a plain function pointer; the vector
  // travels through the data pointer instead. Returning 1 keeps the enumeration going.
  auto const collect = [](QorObj, QorObj value, void* data) {
    static_cast<std::vector<CoreAttachment>*>(data)->push_back(RARuziv::GetAttachmentFromObject(value));
    return Bool16(1);
  };
  RARuziv::EnumNames(RARuziv::GetDocumentNameTree(doc, Name("EmbeddedFiles")), collect, &found);
  return found;
}

TEST_F(Attachments, AreNamedByTheirFileAlone) {
  TestDocument const document(MakePdf({kCatalog, kPages}));
  // The order of the cases matters, since all go into one document and each name depends on those
  // before it. The number goes before the last extension, so "a.tar.gz" becomes "a.tar (2).gz". A
  // leading dot starts no extension, so ".profile" becomes ".profile (2)".
  struct {
    char const *path, *name;
  } const cases[] = {{"secret/a.tar.gz", "a.tar.gz"},       {"other/a.tar.gz", "a.tar (2).gz"},
                     {"third/a.tar.gz", "a.tar (3).gz"},    {".profile", ".profile"},
                     {"x/.profile", ".profile (2)"},        {"Übersicht №1", "Übersicht №1"},
                     {"x/Übersicht №1", "Übersicht №1 (2)"}};
  for (auto const& [path, name] : cases) EXPECT_EQ(name, NameOf(Attach(document, WriteFile(path, path))));
  CoreAttachment const first = Attach(document, WriteFile("b", "0123456789"));
  std::string const text = TextOf(RARuziv::GetAttachmentObject(first));
  // The local folder must not leak into the file specification, not even in a secondary entry.
  EXPECT_EQ(std::string::npos, text.find(folder));
  // The size is that of the ten bytes given, not of the encoded stream.
  EXPECT_EQ(10, RARuziv::GetAttachmentSize(first));
}

// Other programs list files under keys of their own.
TEST_F(Attachments, HaveNamesOfTheirOwnInFilesOfOtherPrograms) {
  // Object 3 is listed under "1" but is called a.xml, and object 4 is listed under the UTF-16 form
  // of "b". Names are compared with what the specifications say, so the first new a.xml becomes "a
  // (2).xml" although no key reads "a.xml".
  TestDocument const document(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/Names<</EmbeddedFiles<</Names[(1)3 0 R(\\376\\377\\000b)4 0 R]>>>>>>",
      kPages,
      "<</Type/Filespec/UF(a.xml)/EF<</F 5 0 R>>>>",
      "<</Type/Filespec/F(b)/EF<</F 5 0 R>>>>",
      Stream("data"),
  }));
  for (char const* const name : {"a (2).xml", "a (3).xml"}) {
    EXPECT_EQ(name, NameOf(Attach(document, WriteFile("a.xml", "new"))));
  }
  EXPECT_EQ("b (2)", NameOf(Attach(document, WriteFile("b", "new"))));
  // Object 4 is now called c while its key still says b. The next file named c must get a number,
  // so names cannot be remembered from an earlier look at the tree.
  Qor::PutByKey(document.Object(4), "F", Qor::NewString({}, 0, "c", 1));
  EXPECT_EQ("c (2)", NameOf(Attach(document, WriteFile("c", "new"))));
  // With key "1" gone, a.xml is free again even though "a (2).xml" and "a (3).xml" are still
  // listed: the plain name is tried before any number.
  RARuziv::RemoveName(RARuziv::GetDocumentNameTree(document, Name("EmbeddedFiles")), "1", 1);
  EXPECT_EQ("a.xml", NameOf(Attach(document, WriteFile("a.xml", "new"))));
  // With the whole tree removed, Attach has to create a new one, and the name added just before no
  // longer counts as taken.
  RARuziv::RemoveDocumentNameTree(document, Name("EmbeddedFiles"));
  EXPECT_EQ("a.xml", NameOf(Attach(document, WriteFile("a.xml", "new"))));
}

TEST_F(Attachments, AreUpdatedForThemselvesOnly) {
  // Two that share one stream, and hold files for several systems.
  TestDocument const document(
      MakePdf({kCatalog, kPages, "<</F(a)/EF<</F 5 0 R/Unix 5 0 R>>>>", "<</F(b)/EF<</F 5 0 R>>>>",
               "<</Type/EmbeddedFile/Subtype/text#2Fplain/Params<</Size 3/CreationDate(D:2001)>>/Length "
               "3>>stream\nold\nendstream",
               "<</F(nothing embedded)>>", "<</Type/Catalog>>"}));
  CoreAttachment const a = RARuziv::GetAttachmentFromObject(document.Object(3));
  CoreAttachment const b = RARuziv::GetAttachmentFromObject(document.Object(4));
  EXPECT_EQ("old", Contents(a, folder + "/out"));
  {
    // The file is closed at the end of this scope and the contents are read after that, so the
    // update must have taken the bytes in by then.
    OpenFile const file(WriteFile("new", "newer"), FileOpenMode::Read);
    RARuziv::UpdateAttachment(a, file, nullptr, nullptr, nullptr);
  }
  // An update replaces the data and not the name, although the new file is called "new".
  EXPECT_EQ("a", NameOf(a));
  EXPECT_EQ("newer", Contents(a, folder + "/out"));
  // The new bytes have to go into a stream of a's own. Writing them into object 5 would change b
  // as well.
  EXPECT_EQ("old", Contents(b, folder + "/out"));
  QorObj const files = Qor::GetByKey(RARuziv::GetAttachmentObject(a), "EF"), data = Qor::GetByKey(files, "F");
  // The Unix entry pointed to the old stream. If it stayed, a reader that prefers it would still
  // show "old".
  EXPECT_FALSE(Qor::HasKey(files, "Unix"));
  // What describes the file is carried over to the new stream, while Size is counted again and
  // goes from 3 to 5.
  EXPECT_EQ("/text#2Fplain", TextOf(Qor::GetByKey(data, "Subtype")));
  EXPECT_EQ("5", TextOf(Qor::GetByKey(Qor::GetByKey(data, "Params"), "Size")));
  EXPECT_EQ("(D:2001)", TextOf(Qor::GetByKey(Qor::GetByKey(data, "Params"), "CreationDate")));

  // A specification without an EF entry can still be turned into a handle, but that handle is not
  // valid and has no contents to write. A catalog or a null object is refused at once.
  EXPECT_FALSE(RARuziv::IsAttachmentValid(RARuziv::GetAttachmentFromObject(document.Object(6))));
  EXPECT_FAILS(BadObject, RARuziv::GetAttachmentFromObject(document.Object(7)));
  EXPECT_FAILS(BadObject, RARuziv::GetAttachmentFromObject({}));
  EXPECT_FAILS(BadArgument, Contents(RARuziv::GetAttachmentFromObject(document.Object(6)), folder + "/out"));
}

// Length and byte value both follow from the number, so files that get mixed up or cut short show.
// Number 0 gives an empty file, 99 gives 3663 bytes of "c", and numbers from 128 on give bytes
// outside ASCII.
std::string DataOf(int number) { return std::string(static_cast<size_t>(number) * 37, static_cast<char>(number)); }

TEST_F(Attachments, AreExtractedByOtherReaders) {
  constexpr int kCount = 200;
  TestDocument const document(MakePdf({kCatalog, kPages}));
  // Files are added by number but sorted by name, where "Ж 10.bin" comes before "Ж 2.bin". Many
  // keys therefore go into the middle of the tree and not at its end.
  for (int i = 0; i < kCount; i++) Attach(document, WriteFile("Ж " + std::to_string(i) + ".bin", DataOf(i)));
  // Their tree has several levels.
  EXPECT_TRUE(Qor::HasKey(RARuziv::GetDocumentNameTree(document, Name("EmbeddedFiles")), "Kids"));
  SavedCopy const copy(document);
  // The order of the redirections matters: errors go to the pipe first and only then is normal
  // output dropped. An empty result means qpdf had no warning or error to report.
  EXPECT_EQ("", OutputOfTool("(qpdf --check '" + copy.path + "' 2>&1 >/dev/null)"));
  std::string const out = folder + "/out";
  std::filesystem::create_directory(out);
  OutputOfTool("pdfdetach -enc UTF-8 -saveall -o '" + out + "' '" + copy.path + "'");
  for (int i = 0; i < kCount; i++) EXPECT_EQ(DataOf(i), ReadFile("out/Ж " + std::to_string(i) + ".bin")) << i;
}

TEST_F(Attachments, OfOtherProducersAreExtracted) {
  std::string const empty = WriteFile("empty.pdf", MakePdf({kCatalog, kPages}));
  // The directory is there to check that the name read back is "Größe.bin" alone.
  std::string const added = WriteFile("dir/Größe.bin", DataOf(99));
  OutputOfTool("qpdf '" + empty + "' --add-attachment '" + added + "' -- '" + folder + "/with.pdf'");
  TestDocument const document(OpenOnDisk(folder + "/with.pdf"));
  std::vector<CoreAttachment> const found = AttachmentsOf(document);
  // This has to stop the test on failure, since the first element is used right after.
  ASSERT_EQ(1, found.size());
  EXPECT_EQ("Größe.bin", NameOf(found[0]));
  EXPECT_EQ(DataOf(99), Contents(found[0], folder + "/out"));
}

// ---- Portfolios -----------------------------------------------------------------------------------------------------

TEST(Portfolios, AreMadeAndRemoved) {
  ThrowErrors const errors;
  TestDocument const document(MakePdf({kCatalog, kPages}));
  EXPECT_FALSE(RARuziv::GetCollection(document));
  EXPECT_FALSE(RARuziv::IsCollectionValid({}));
  CoreCollection const collection = RARuziv::CreateCollection(document);
  // Asking again gives the existing collection and does not replace it.
  EXPECT_EQ(collection, RARuziv::CreateCollection(document));
  EXPECT_TRUE(RARuziv::IsCollectionValid(collection));

  CoreCollectionViewRecord view;
  view.view = CollectionView::Tile;
  RARuziv::SetCollectionView(collection, &view);
  // The same record is used again, so the second call must replace the tile view completely; the
  // text below has H and a split and no trace of the first call.
  view.view = CollectionView::Hidden;
  view.split = CollectionSplit::Vertical;
  RARuziv::SetCollectionView(collection, &view);
  // The first key keeps the default direction, which shows as false in the text. The keys stay in
  // the order given, b before a, because that order is their rank.
  CoreSortRecord keys[2];
  keys[0].key = Name("b");
  keys[1].key = Name("a");
  keys[1].isAscending = 1;
  RARuziv::SetSort(collection, keys, 2);
  QorObj const object{{collection.value}};
  EXPECT_EQ("<</Type/Collection/View/H/Split<</Direction/V>>/Sort<</Type/CollectionSort/S[/b/a]/A[false true]>>>>",
            TextOf(object));
  CoreSortRecord read[2];
  // The result is the number of keys there are, whatever room the caller has. With room for one,
  // read[0] is filled and read[1] stays as it was.
  EXPECT_EQ(2, RARuziv::GetSort(collection, nullptr, 0));
  EXPECT_EQ(2, RARuziv::GetSort(collection, read, 1));
  EXPECT_EQ(keys[0].key, read[0].key);
  EXPECT_EQ(Atom::Empty, read[1].key);
  // Setting no keys removes the sort order.
  RARuziv::SetSort(collection, nullptr, 0);
  EXPECT_EQ(0, RARuziv::GetSort(collection, nullptr, 0));
  view.view = CollectionView(3);
  EXPECT_FAILS(BadArgument, RARuziv::SetCollectionView(collection, &view));

  RARuziv::RemoveCollection(document);
  EXPECT_FALSE(RARuziv::IsCollectionValid(collection));
  EXPECT_FALSE(RARuziv::GetCollection(document));
}

// Such as "Name: a S 1 shown editable".
std::string FieldText(CoreCollectionSchema schema, CoreFieldRecord field) {
  CallersText const name;
  // The record needs a text to receive the name, so it is set before the call. The record is
  // passed by value, and GetField fills this copy: order goes in as an index and comes out as the
  // field's own number, so index 0 can print "1".
  field.name = name;
  if (!RARuziv::GetField(schema, &field)) return "none";
  return name.Utf8() + ": " + Core::GetAtomText(field.key) + ' ' + Core::GetAtomText(field.subtype) + ' ' +
         std::to_string(field.order) + (field.isVisible ? " shown" : "") + (field.isEditable ? " editable" : "");
}

TEST(Portfolios, HaveFields) {
  ThrowErrors const errors;
  // Entry c of the schema is a number and not a dictionary, so it is neither counted nor found.
  // Field b has no V or E and is shown but not editable; a sets both the other way.
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R/Collection<</Schema<</Type/CollectionSchema/b<</Subtype/S/N(B)/O 1>>"
       "/a<</Subtype/N/N(A)/O 2/V false/E true>>/c 5>>/Sort<</S/b/A false>>>>>>",
       kPages, "<</F(x)/EF<</F 4 0 R>>/CI<</a 1.5/b<</D(v)/P(p)>>/c(w)>>>>", "<</Length 0>>stream\n\nendstream"}));
  CoreCollection const collection = RARuziv::GetCollection(document);
  CoreSortRecord key;
  EXPECT_EQ(1, RARuziv::GetSort(collection, &key, 1));
  EXPECT_FALSE(key.isAscending);
  CoreCollectionSchema const schema = RARuziv::GetSchema(collection);
  auto const byIndex = [&](int32_t index) {
    CoreFieldRecord field;
    // A key of None makes GetField go by the index in order. An index below 0 or past the last
    // field finds nothing.
    field.key = Atom::None;
    field.order = index;
    return FieldText(schema, field);
  };
  auto const byKey = [&](char const* name) {
    CoreFieldRecord field;
    field.key = Name(name);
    return FieldText(schema, field);
  };
  EXPECT_EQ(2, RARuziv::CountFields(schema));
  EXPECT_EQ("B: b S 1 shown", byIndex(0));
  EXPECT_EQ("A: a N 2 editable", byIndex(1));
  EXPECT_EQ("none", byIndex(2));
  EXPECT_EQ("none", byIndex(-1));
  EXPECT_EQ("A: a N 2 editable", byKey("a"));
  EXPECT_EQ("none", byKey("c"));

  CoreFieldRecord field;
  CallersText const name("Größe");
  field.name = name;
  field.key = Name("size");
  field.subtype = Name("Size");
  RARuziv::AddField(schema, &field);
  // The new field is written last but comes first by index, since fields are ranked by their order
  // number and it has 0. It is not shown, because the record never set isVisible.
  EXPECT_EQ("Größe: size Size 0", byIndex(0));
  for (Atom const subtype : {Atom::Empty, Name("CompressedSize")}) {
    field.subtype = subtype;
    EXPECT_FAILS(BadArgument, RARuziv::AddField(schema, &field));
  }
  // AddField refuses CompressedSize for a field that has another subtype, but accepts it once the
  // field already has it, so a field read from a file can be written back. The record still holds
  // that subtype from the last round of the loop.
  Qor::PutByKey(Qor::GetByKey({{schema.value}}, "size"), "Subtype", Qor::NewName({}, 0, "CompressedSize"));
  RARuziv::AddField(schema, &field);
  EXPECT_EQ("Größe: size CompressedSize 0", byKey("size"));
  // Removing a field that is no longer there does nothing and is no error.
  RARuziv::RemoveField(schema, Name("size"));
  RARuziv::RemoveField(schema, Name("size"));
  EXPECT_EQ(2, RARuziv::CountFields(schema));

  CoreAttachment const attachment = RARuziv::GetAttachmentFromObject(document.Object(3));
  CallersText const value;
  float number = 0;
  EXPECT_TRUE(RARuziv::GetItemNumber(attachment, Name("a"), &number));
  EXPECT_EQ(1.5f, number);
  // Number and text are kept apart: a number is not turned into text. For an entry with a prefix,
  // such as b, the text is its D part.
  EXPECT_FALSE(RARuziv::GetItemText(attachment, Name("a"), value));
  EXPECT_FALSE(RARuziv::GetItemNumber(attachment, Name("none"), &number));
  EXPECT_TRUE(RARuziv::GetItemText(attachment, Name("b"), value));
  EXPECT_EQ("v", value.Utf8());
  RARuziv::SetItemText(attachment, Name("b"), name);
  RARuziv::SetItemNumber(attachment, Name("c"), 0.1f);
  // Setting b changes D and keeps the prefix P, while c turns from text into a number. The literal
  // is split because the "e" after \xDF would otherwise be read as another hex digit.
  EXPECT_EQ(
      "<</a 1.5/b<</D(Gr\xF6\xDF"
      "e)/P(p)>>/c 0.1>>",
      TextOf(Qor::GetByKey(document.Object(3), "CI")));
}

TEST(Portfolios, OfOtherProducersAreRead) {
  std::string const path = CORPUS "/portfolio-tiles-pikepdf.pdf";
  ThrowErrors const errors;
  TestDocument const document(OpenOnDisk(path));
  CoreCollectionSchema const schema = RARuziv::GetSchema(RARuziv::GetCollection(document));
  std::string text;
  for (int32_t i = 0; i < RARuziv::CountFields(schema); i++) {
    CoreFieldRecord field;
    field.key = Atom::None;
    field.order = i;
    text += FieldText(schema, field) + "\n";
  }
  for (CoreAttachment const attachment : AttachmentsOf(document)) {
    CallersText const sender;
    // Both values start out empty, so a file without them would show as a blank sender and 0
    // instead of repeating the previous file's.
    float amount = 0;
    RARuziv::GetItemText(attachment, Name("sender"), sender);
    RARuziv::GetItemNumber(attachment, Name("amount"), &amount);
    text += NameOf(attachment) + ": " + sender.Utf8() + ' ' + std::to_string(int(amount)) + "\n";
  }
  EXPECT_EQ(
      "Sender: sender S 1 shown\nAmount: amount N 2 shown editable\nDate: when D 3 shown\nSize: size Size 4 shown\n"
      "Description: hidden Desc 5\ninner.pdf: Carl 99\nletter.txt: Ann 12\nnumbers.csv: Bob 7\n",
      text);
}

}  // namespace
