// Attachments and portfolios, as .NET calls them.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "caller.h"
#include "engine/api/codes_navigation.h"
#include "framework/library.h"

namespace {

// What a handle answers once its parent is gone. The tests provoke it in two ways, by closing the
// document of an attachment and by removing the collection whose schema and wrapper are still
// held.
constexpr char kGone[] =
    "ApplicationException: Object is no longer valid (perhaps a parent object was already destroyed)";

// GivenText cannot be copied, so this return relies on C++17 building the result in place. The
// Bstr is freed when the temporary ends, which is after the export that takes it has returned.
GivenText Text(std::string const& text) { return GivenText(StringToWString(text)); }

// A folder and a library for one test. The locals of a test body end before this fixture does, so
// wrappers are deleted while the library and the bytes they were opened from still exist, and a
// failure during their deletion still reaches the check in the destructor.
class Attachments : public testing::Test {
 protected:
  Attachments() {
    // The failure text belongs to the thread, not to the test. What an earlier test left there
    // would otherwise be counted against this one.
    TakeFailure();
    // Makes the folder itself too. The subfolder "in" serves as a place for a second file of the
    // same name, as a path that is no file, and as one of the entries that CountFiles reports.
    std::filesystem::create_directories(folder_ + "in");
  }
  ~Attachments() override {
    EXPECT_EQ(TakeFailure(), "");
    std::filesystem::remove_all(folder_);
  }

  // Objects count from 2.
  Object Open(std::string const& catalogEntries = {}, std::vector<std::string> const& objects = {}) {
    // The entries follow the word Catalog directly, so they have to begin with a delimiter such as
    // "/". No cross-reference table is written; the objects can be found only by their "n 0 obj"
    // headers.
    std::string text = "%PDF-1.7\n1 0 obj <</Type/Catalog" + catalogEntries + ">> endobj\n";
    // The object at index 0 becomes "2 0 obj", the one at index 8 becomes "10 0 obj". References
    // inside the given texts have to be counted the same way.
    for (size_t i = 0; i < objects.size(); i++) text += std::to_string(2 + i) + " 0 obj " + objects[i] + " endobj\n";
    // Held by pointer, so that the address given to the export stays the same when a test opens
    // more documents and the vector grows.
    files_.push_back(std::make_unique<Bytes>(text + "trailer <</Root 1 0 R>>"));
    // The conversion to Object takes the document from the slot filled by the factory callback;
    // the pointer returned here is not looked at.
    return CSharp_new_Document__SWIG_4(files_.back().get());
  }

  std::string Path(std::string const& name) const { return folder_ + name; }
  std::string Write(std::string const& name, std::string const& content) const {
    // The stream is a temporary and closes at the end of this statement, so the content is on disk
    // before the path goes to an export. An existing file is overwritten.
    std::ofstream(Path(name), std::ios::binary) << content;
    return Path(name);
  }
  // Reads a missing file as "", just like an empty one, so a comparison with "" does not prove
  // that the file exists.
  std::string Read(std::string const& name) const {
    std::ifstream file(Path(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // Counts direct entries without going into folders. A symbolic link counts as one entry, whether
  // or not its target exists.
  size_t CountFiles() const {
    return size_t(std::distance(std::filesystem::directory_iterator(folder_), std::filesystem::directory_iterator()));
  }

 private:
  // The process number keeps test programs that run side by side apart. The slash at the end is
  // needed, since names are appended to it as they are.
  std::string const folder_ = testing::TempDir() + "attachments." + std::to_string(getpid()) + "/";
  // Declared before library_ and so destroyed after it: the library never outlives the bytes that
  // documents were opened from.
  std::vector<std::unique_ptr<Bytes>> files_;
  CLibrary const library_;
};

using List = Returned<CSharp_delete_FileAttachmentPtrVector>;

// "a.txt b.txt", or what failed.
std::string Names(List const& list) {
  // Taken before the loop, so that it belongs to the export that made the list. It also starts the
  // result of a list that exists, where an unexpected failure then spoils the comparison instead
  // of being lost.
  std::string failure = TakeFailure();
  if (!list) return failure;
  std::string names = failure;
  for (int32_t i = 0; i < int32_t(CSharp_FileAttachmentPtrVector_size(list)); i++) {
    // Each item arrives through the factory callback as a wrapper of its own and is deleted at the
    // end of the round, while the list stays.
    Object const attachment = CSharp_FileAttachmentPtrVector_getitem(list, i);
    names += (names.empty() ? "" : " ") + TakeText(CSharp_FileAttachment_FileName_get(attachment));
  }
  return names;
}

TEST_F(Attachments, AreFoundInEveryTree) {
  // Expected when the entry resolves to null. An empty dictionary is a different case with the
  // next message.
  constexpr char kNone[] = "ApplicationException: The document doesn't contain 'EmbeddedFiles' dictionary.";
  constexpr char kEmpty[] =
      "ApplicationException: The EmbeddedFiles dictionary doesn't contain 'Names' or 'Kids' array.";
  // In the fifth row from the end, both arrays are present and Names gives "a" without the "b"
  // below Kids; with an empty Names, the row after it goes on through Kids. The row with five
  // objects lists node 5 twice below node 3, yet its "a" comes once. The last two rows have nodes
  // that refer back to each other, where the search has to end.
  struct {
    std::vector<std::string> objects;  // from 2, the root
    char const* names;
  } const cases[] = {
      {{"null"}, kNone},
      {{"<<>>"}, kEmpty},
      {{"<</Names[(a)10 0 R(b)11 0 R]>>"}, "a b"},
      {{"<</Names 3 0 R>>", "[(b)11 0 R(x)(a)10 0 R(x)null(x)12 0 R]"}, "b a"},
      {{"<</Names[(x)12 0 R]>>"}, kEmpty},
      {{"<</Names[(x)<<>>(a)10 0 R(x)3 0 R(b)11 0 R]>>", "<</F(x)/EF<<"}, "a b"},  // without what is broken
      {{"<</Kids[3 0 R 4 0 R]>>", "<</Names[(x)<<>>]>>", "<</Names[(a)10 0 R]>>"}, "a"},
      {{"<</Names[(x)<<>>(x)12 0 R]>>"}, "ApplicationException: The file specification dictionary is broken."},
      {{"<</Names[(a)10 0 R]/Kids[3 0 R]>>", "<</Names[(b)11 0 R]>>"}, "a"},
      {{"<</Names[]/Kids[3 0 R]>>", "<</Names[]/Kids[4 0 R]>>", "<</Names[(b)11 0 R]>>"}, "b"},
      {{"<</Kids[3 0 R 4 0 R]>>", "<</Kids[5 0 R 5 0 R]>>", "<</Names[(b)11 0 R]>>", "<</Kids[6 0 R]>>",
        "<</Names[(a)10 0 R]>>"},
       "a b"},
      {{"<</Kids[3 0 R 2 0 R 7 null]>>", "<</Kids[2 0 R 3 0 R 4 0 R]>>", "<</Kids 5>>"}, kEmpty},
      {{"<</Kids[3 0 R 2 0 R]>>", "<</Kids[2 0 R 4 0 R 3 0 R]>>", "<</Names[(a)10 0 R]>>"}, "a"},
  };
  for (auto const& [tree, names] : cases) {
    SCOPED_TRACE(tree.front());
    std::vector<std::string> objects = tree;
    // Fills up the numbers 2 to 9, however many nodes a case has. The shared objects appended next
    // therefore get 10 for "a", 11 for "b", 12 for the one without a file and 13 for the stream.
    objects.resize(8, "null");
    for (char const* const name : {"a", "b"}) objects.push_back("<</F(" + std::string(name) + ")/EF<</F 13 0 R>>>>");
    objects.push_back("<</F(without a file)>>");
    objects.push_back("<</Length 1>> stream\nx\nendstream");
    Object const document = Open("/Names<</EmbeddedFiles 2 0 R>>", objects);
    // A failing export returns null here. Names then gives the failure text, so one comparison
    // serves both kinds of expectation.
    EXPECT_EQ(Names(List(CSharp_Document_Attachments_get(document))), names);
  }
}

TEST_F(Attachments, PartsOfTreesAreAddedToAList) {
  // Object 3 is a leaf with "b", 4 and 5 are the file specifications, and 6 is the data of both.
  // "A" leads to a bare array of names, "B" to a node with kids.
  Object const document =
      Open("/A[(a)4 0 R]/B<</Kids[3 0 R]>>", {"null", "<</Names[(b)5 0 R]>>", "<</F(a)/EF<</F 6 0 R>>>>",
                                              "<</F(b)/EF<</F 6 0 R>>>>", "<</Length 1>> stream\nx\nendstream"});
  Object const root = CSharp_Document_Root_get(document);
  // Each declarator is a full expression of its own, so the first Object has emptied the single
  // slot before the second export fills it.
  Object const array = CSharp_PDFDict_Get__SWIG_1(root, Text("A")), node = CSharp_PDFDict_Get__SWIG_1(root, Text("B"));
  List const list(CSharp_new_FileAttachmentPtrVector__SWIG_0());
  CSharp_Document_LookForKidsInNameTree(document, node, list);
  CSharp_Document_CollectNamesOfTree(document, array, list);
  // The same array once more: the functions append and do not look for duplicates, which gives "b
  // a a" at the end.
  CSharp_Document_CollectNamesOfTree(document, array, list);
  CSharp_Document_CollectNamesOfTree(document, nullptr, list);
  EXPECT_EQ(TakeFailure(), "ArgumentNullException: CPDFArray const & type is null");
  // A null list is refused as a null array is. Neither call may change the list, whose names are
  // compared afterwards.
  CSharp_Document_LookForKidsInNameTree(document, node, nullptr);
  EXPECT_EQ(TakeFailure(), "ArgumentNullException: std::vector<boost::shared_ptr<CFileAttachment > > & type is null");
  EXPECT_EQ(Names(list), "b a a");
}

TEST_F(Attachments, HaveNamesOfTheirOwnAndNoFolders) {
  Object const document = Open();
  // The second file has the same name in another folder. It is stored as "ä 第一 (2).txt", with the
  // number before the extension and without the folder.
  for (auto const& [name, content] :
       std::initializer_list<std::pair<char const*, std::string>>{{"ä 第一.txt", "first"},
                                                                  {"in/ä 第一.txt", "second"},
                                                                  {"empty", ""},
                                                                  {"big.bin", std::string(3000000, 'x')}}) {
    Object const attachment = CSharp_new_FileAttachment(document, Text(Write(name, content)));
    EXPECT_EQ(CSharp_FileAttachment_FileSize_get(attachment), int32_t(content.size()));
    // "out" is reused in each round. When the empty file has its turn, the six bytes of "second"
    // from the round before have to be gone.
    CSharp_FileAttachment_SaveToFile(attachment, Text(Path("out")));
    EXPECT_EQ(Read("out"), content);
  }
  // The order is that of the names and not that of attaching. The space of " (2)" sorts before the
  // dot of ".txt", so the second file precedes the first.
  EXPECT_EQ(Names(List(CSharp_Document_Attachments_get(document))), "big.bin empty ä 第一 (2).txt ä 第一.txt");

  Object const tree = CSharp_Document_GetNameTree(document, Text("EmbeddedFiles"));
  Object const key = CSharp_new_PDFString__SWIG_4(Text("ä 第一.txt"), document, 0, 0);
  // The first file kept its plain name as key, and the value behind a key is the dictionary of the
  // file specification.
  EXPECT_EQ(Object(CSharp_NameTree_Get(tree, key)).Kind(), "PDFDict");
  CSharp_Document_RemoveNameTree(document, Text("EmbeddedFiles"));
  // Asking for a tree does not make one: after the removal nothing is handed over, so Kind is
  // empty. CreateNameTree is the call that makes one.
  EXPECT_EQ(Object(CSharp_Document_GetNameTree(document, Text("EmbeddedFiles"))).Kind(), "");
  EXPECT_EQ(Object(CSharp_Document_CreateNameTree(document, Text("AP"))).Kind(), "NameTree");
}

// Without it, an invoice is no PDF/A-3 any more.
TEST_F(Attachments, TellArchivesWhatTheyAre) {
  for (auto const& [part, isTold] : std::initializer_list<std::pair<std::string, bool>>{{"3", true}, {"2", false}}) {
    // The packet declares the PDF/A part. The document is opened with it, since attaching a file
    // looks at the part already: 3 gets an AF array in the catalog, 2 gets none.
    std::string const packet =
        "<r:RDF xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><r:Description r:about='' "
        "xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' pdfaid:part='" +
        part + "'/></r:RDF>";
    Object const document =
        Open("/Metadata 2 0 R", {"<</Type/Metadata/Subtype/XML/Length " + std::to_string(packet.size()) +
                                 ">> stream\n" + packet + "\nendstream"});
    Object const attachment = CSharp_new_FileAttachment(document, Text(Write("invoice.xml", "<a/>")));
    // The temporary root wrapper lives to the end of the full expression and so is still there
    // while AF is looked up in it.
    Object const files = CSharp_PDFDict_Get__SWIG_1(Object(CSharp_Document_Root_get(document)), Text("AF"));
    EXPECT_EQ(files.Kind(), isTold ? "PDFArray" : "") << part;
  }
}

// Programs that read invoices would find the old one. The second file is not in the list, the third gets another name,
// and the fourth has the data of the second.
TEST_F(Attachments, BelongToTheDocumentNoMoreOnceRemoved) {
  // Objects 2, 3, 4 and 8 are the files a, b, c and e. Their data are 5 ("old"), 6, 7 and again 6,
  // so b and e share one stream.
  Object const document =
      Open("/AF[2 0 R 3 0 R 4 0 R 8 0 R]/Names<</EmbeddedFiles<</Names[(a)2 0 R(c)4 0 R(e)8 0 R]>>>>",
           {"<</F(a)/EF<</F 5 0 R>>>>", "<</F(b)/EF<</F 6 0 R>>>>", "<</F(c)/EF<</F 7 0 R>>>>",
            "<</Length 3>> stream\nold\nendstream", "<</Length 3>> stream\nabc\nendstream",
            "<</Length 3>> stream\nabc\nendstream", "<</F(e)/EF<</F 6 0 R>>>>"});
  Object const tree = CSharp_Document_GetNameTree(document, Text("EmbeddedFiles"));
  auto const key = [&](char const* name) { return CSharp_new_PDFString__SWIG_4(Text(name), document, 0, 0); };
  // The file under "c" is fetched here because its key is removed below. Its wrapper is what is
  // then put back under "d".
  Object const first = key("a"), third = key("c"), fourth = key("e"), other = key("d"),
               file = CSharp_NameTree_Get(tree, third);
  CSharp_NameTree_Remove(tree, first);
  CSharp_NameTree_Remove(tree, third);
  CSharp_NameTree_Remove(tree, fourth);
  CSharp_NameTree_Put(tree, other, file);
  CSharp_Document_Save__SWIG_0(document, int32_t(SaveFlags::Full), Text(Path("new.pdf")));
  // Searches the raw bytes of the saved file: the data of "a" must be gone from it, not merely
  // from the lists.
  EXPECT_EQ(Read("new.pdf").find("old"), std::string::npos);
  Object const files = CSharp_PDFDict_Get__SWIG_1(Object(CSharp_Document_Root_get(document)), Text("AF"));
  // Of the four entries, "a" and "e" left with their keys. "b" was never in the tree and stays,
  // although "e" used the same data; "c" is there again because it returned as "d". That makes 2.
  EXPECT_EQ(CSharp_PDFArray_Length_get(files), 2);
}

TEST_F(Attachments, WhatCannotBeAttachedLeavesNothing) {
  Object const document = Open();
  for (auto const& [path, failure] : std::initializer_list<std::pair<std::string, char const*>>{
           {Path("missing"), "ApplicationException: The file to attach is invalid or doesn't exist."},
           {Path("in"), "ApplicationException: The file to attach is invalid or doesn't exist."},
           {"", "ApplicationException: empty file name"}}) {
    CSharp_new_FileAttachment(document, Text(path));
    EXPECT_EQ(TakeFailure(), failure);
    // The failing constructor must not have handed over a half-made wrapper either.
    EXPECT_EQ(TakeMade().object, nullptr);
  }
  // The tree is not made in advance: after three failed attempts the document is still without
  // one.
  EXPECT_EQ(Object(CSharp_Document_GetNameTree(document, Text("EmbeddedFiles"))).Kind(), "");

  // Printing is the one permission granted. Opening the saved copy with the user password makes
  // that limit apply, which the owner password would not.
  CSharp_Document_Secure__SWIG_0(document, int32_t(Permissions::Print), Text("owner"), Text("user"));
  CSharp_Document_Save__SWIG_0(document, int32_t(SaveFlags::Full), Text(Path("locked.pdf")));
  Object const locked = CSharp_new_Document__SWIG_2(Text(Path("locked.pdf")), Text("user"), 0, 1);
  // The file does not exist, yet the failure is about permissions, so these are looked at before
  // the path.
  CSharp_new_FileAttachment(locked, Text(Path("missing")));
  EXPECT_EQ(TakeFailure(),
            "ApplicationException: Can't add attachment. There are no permissions to modify this document.");
}

TEST_F(Attachments, SavingReplacesOldFilesWholeOrNotAtAll) {
  // The attachments a to d have their data in objects 4, 5, 8 and 9: plain data, a filter that
  // does not exist, packed data that break off, and the same packed data with their size given as
  // 3.
  Object const document = Open(
      "/Names<</EmbeddedFiles<</Names[(a)2 0 R(b)3 0 R(c)6 0 R(d)7 0 R]>>>>",
      {"<</F(a)/EF<</F 4 0 R>>>>", "<</F(b)/EF<</F 5 0 R>>>>", "<</Length 3>> stream\nnew\nendstream",
       "<</Length 3/Filter/Unknown>> stream\nabc\nendstream", "<</F(c)/EF<</F 8 0 R>>>>", "<</F(d)/EF<</F 9 0 R>>>>",
       "<</Length 14/Filter[/ASCIIHexDecode/FlateDecode]>> stream\n789C4B4C4A06>\nendstream",
       "<</Length 14/Filter[/ASCIIHexDecode/FlateDecode]/Params<</Size 3>>>> stream\n789C4B4C4A06>\nendstream"});
  List const list(CSharp_Document_Attachments_get(document));
  Object const good = CSharp_FileAttachmentPtrVector_getitem(list, 0);
  Object const bad = CSharp_FileAttachmentPtrVector_getitem(list, 1);

  // Longer than "new", so that a file overwritten in place without being cut would show its old
  // tail.
  Write("old", "something old");
  // Replacing the content must keep these permissions, also when the save goes through a link.
  chmod(Path("old").c_str(), 0640);
  // The target is relative and resolves in the folder of the link. Saving has to change "old" and
  // leave the link a link.
  std::filesystem::create_symlink("old", Path("link"));
  CSharp_FileAttachment_SaveToFile(good, Text(Path("link")));
  EXPECT_EQ(Read("old"), "new");
  EXPECT_TRUE(std::filesystem::is_symlink(Path("link")));
  EXPECT_EQ(std::filesystem::status(Path("old")).permissions(), std::filesystem::perms(0640));
  // A link whose target does not exist yet: the save creates "made" beside it.
  std::filesystem::create_symlink("made", Path("dangling"));
  CSharp_FileAttachment_SaveToFile(good, Text(Path("dangling")));
  EXPECT_EQ(Read("made"), "new");
  // The five are in, old, link, dangling and made. A temporary file left over from saving would be
  // the sixth.
  EXPECT_EQ(CountFiles(), 5u);  // with the folder

  CSharp_FileAttachment_SaveToFile(bad, Text(Path("old")));
  // That there is a failure is enough here. What counts is that "old" keeps its content and that
  // nothing is left beside it.
  EXPECT_NE(TakeFailure(), "");
  EXPECT_EQ(Read("old"), "new");
  EXPECT_EQ(CountFiles(), 5u);

  // Packed data that break off, and others that only lack the mark at their end.
  Object const cut = CSharp_FileAttachmentPtrVector_getitem(list, 2);
  CSharp_FileAttachment_SaveToFile(cut, Text(Path("old")));
  // Object 8 is the stream of "c". The three bytes that could be unpacked must not reach "old".
  EXPECT_NE(TakeFailure().find("Object 8 has lost the end of its data."), std::string::npos);
  EXPECT_EQ(Read("old"), "new");
  // With errors suppressed, what could be unpacked is accepted, so the same call now writes "abc".
  CSharp_Document_SuppressErrors_set(document, 1);
  CSharp_FileAttachment_SaveToFile(cut, Text(Path("old")));
  EXPECT_EQ(Read("old"), "abc");
  CSharp_Document_SuppressErrors_set(document, 0);
  // The same bytes as in "c", but Params tell the size, and three bytes are there, so this passes
  // without suppression. "old" holds "abc" already; a failure here would show in the next text
  // taken, since failures are appended to each other.
  CSharp_FileAttachment_SaveToFile(Object(CSharp_FileAttachmentPtrVector_getitem(list, 3)), Text(Path("old")));
  EXPECT_EQ(Read("old"), "abc");

  // The length is given because the null character would otherwise end the literal. The name must
  // be refused and not be cut to "old".
  CSharp_FileAttachment_SaveToFile(good, Text(Path("old") + std::string("\0x", 2)));
  EXPECT_EQ(TakeFailure(), "ApplicationException: A file name cannot have a null character");
  // A folder in the place of the file, and a file in a folder that does not exist.
  for (char const* const path : {"in", "missing/a"}) {
    CSharp_FileAttachment_SaveToFile(good, Text(Path(path)));
    EXPECT_EQ(TakeFailure(), "ApplicationException: Can't save attachment to the file.");
  }

  CSharp_FileAttachment_UpdateFromFile(good, Text(Path("missing")));
  EXPECT_EQ(TakeFailure(), "ApplicationException: Can't update attachment. The input file invalid or doesn't exists.");
  // Takes the content of "other" but not its name, as the check of FileName below shows.
  CSharp_FileAttachment_UpdateFromFile(good, Text(Write("other", "newer")));
  CSharp_FileAttachment_SaveToFile(good, Text(Path("old")));
  EXPECT_EQ(Read("old"), "newer");
  EXPECT_EQ(TakeText(CSharp_FileAttachment_FileName_get(good)), "a");

  CSharp_Document_Close(document);
  // The wrapper outlives its document. Using it gives a failure, while deleting it at the end of
  // the scope must give none.
  CSharp_FileAttachment_FileName_get(good);
  EXPECT_EQ(TakeFailure(), kGone);
}

// ---- Portfolios -----------------------------------------------------------------------------------------------------

Object Field(char const* key, CollectionSchemaFieldSubtype subtype) {
  // The subtype travels as a plain number, which lets the tests below pass 8 and -1 as well.
  return CSharp_new_CollectionSchemaField(Text(key), int32_t(subtype));
}

// "key:name:subtype:index:visible:editable"
std::string Describe(Object const& field) {
  // GetField hands over nothing for a position past the end or an unknown key, and this makes such
  // an answer comparable.
  if (!field) return "null";
  return TakeText(CSharp_CollectionSchemaField_ID_get(field)) + ":" +
         TakeText(CSharp_CollectionSchemaField_Name_get(field)) + ":" +
         std::to_string(CSharp_CollectionSchemaField_Subtype_get(field)) + ":" +
         std::to_string(CSharp_CollectionSchemaField_Index_get(field)) + ":" +
         std::to_string(CSharp_CollectionSchemaField_Visible_get(field)) + ":" +
         std::to_string(CSharp_CollectionSchemaField_Editable_get(field));
}

TEST_F(Attachments, APortfolioKeepsItsFields) {
  Object const document = Open();
  EXPECT_EQ(Object(CSharp_Document_Collection_get(document)).Kind(), "");
  CSharp_Document_CreateCollection(document);
  Object const collection = CSharp_Document_Collection_get(document);
  Object const schema = CSharp_Collection_Schema_get(collection);

  Object const title = Field("title", CollectionSchemaFieldSubtype::Text);
  // A new field takes its key as its name, and its index and both flags are 0.
  EXPECT_EQ(Describe(title), "title:title:0:0:0:0");
  CSharp_CollectionSchemaField_Name_set(title, Text("Назва"));
  CSharp_CollectionSchemaField_Index_set(title, 2);
  // A flag given as 5 is read back as 1, as the description of this field after adding shows.
  CSharp_CollectionSchemaField_Visible_set(title, 5);
  CSharp_CollectionSchemaField_Editable_set(title, 1);
  CSharp_CollectionSchema_AddField(schema, title);
  for (int32_t subtype = 1; subtype < 8; subtype++) {
    // The key is as long as the number of the subtype: 4 gives "kkkk" with the index 14.
    Object const field = Field(std::string(size_t(subtype), 'k').c_str(), CollectionSchemaFieldSubtype(subtype));
    CSharp_CollectionSchemaField_Index_set(field, 10 + subtype);
    CSharp_CollectionSchema_AddField(schema, field);
  }
  EXPECT_EQ(CSharp_CollectionSchema_FieldsNumber_get(schema), 8);
  EXPECT_EQ(Describe(CSharp_CollectionSchema_GetField__SWIG_1(schema, 0)), "title:Назва:0:2:1:1");
  EXPECT_EQ(Describe(CSharp_CollectionSchema_GetField__SWIG_0(schema, Text("kkkk"))), "kkkk:kkkk:4:14:0:0");
  EXPECT_EQ(Describe(CSharp_CollectionSchema_GetField__SWIG_1(schema, 7)), "kkkkkkk:kkkkkkk:7:17:0:0");
  // A position past the end gives null without a failure, as an unknown key does. An empty key or
  // a negative position is a failure.
  EXPECT_EQ(Describe(CSharp_CollectionSchema_GetField__SWIG_1(schema, 8)), "null");
  EXPECT_EQ(Describe(CSharp_CollectionSchema_GetField__SWIG_0(schema, Text("x"))), "null");
  CSharp_CollectionSchema_GetField__SWIG_0(schema, Text(""));
  EXPECT_EQ(TakeFailure(), "ApplicationException: The field name can't be empty during extracting from schema.");
  CSharp_CollectionSchema_GetField__SWIG_1(schema, -1);
  EXPECT_EQ(TakeFailure(),
            "ApplicationException: The field index can't be less then zero during extracting from schema.");
  CSharp_CollectionSchema_RemoveField(schema, title);
  EXPECT_EQ(CSharp_CollectionSchema_FieldsNumber_get(schema), 7);

  // Making such a field succeeds. Reading its subtype fails, and so does adding it, there with an
  // error of the engine.
  for (int32_t const subtype : {8, -1}) {
    Object const unknown = Field("u", CollectionSchemaFieldSubtype(subtype));
    CSharp_CollectionSchemaField_Subtype_get(unknown);
    EXPECT_EQ(TakeFailure(), "ApplicationException: The document has wrong schema field's subtype.");
    CSharp_CollectionSchema_AddField(schema, unknown);
    // The 19 characters are "LibraryException 2:", so the code is compared and the words of the
    // engine are not.
    EXPECT_EQ(TakeFailure().substr(0, 19), "LibraryException 2:");
  }

  CSharp_Document_RemoveCollection(document);
  // Both wrappers were taken before the removal, and both have to notice it, the schema as well as
  // the collection.
  CSharp_CollectionSchema_FieldsNumber_get(schema);
  EXPECT_EQ(TakeFailure(), kGone);
  CSharp_Collection_ChangeCollectionViewMode(collection, 0, 0);
  EXPECT_EQ(TakeFailure(), kGone);
}

TEST_F(Attachments, APortfolioSortsByFields) {
  using Items = Returned<CSharp_delete_CollectionSortItemPtrVector>;
  // "+" stands for ascending. One name may come without an array. Where A has fewer entries than
  // S, as [false true] for three names, the rest ascends: "a- b+ c+".
  for (auto const& [entry, expected] :
       std::initializer_list<std::pair<char const*, char const*>>{{"", ""},
                                                                  {"/Sort<</S/a>>", "a+"},
                                                                  {"/Sort<</S/a/A false>>", "a-"},
                                                                  {"/Sort<</S[/a/b/c]/A[false true]>>", "a- b+ c+"}}) {
    SCOPED_TRACE(entry);
    Object const document = Open("/Collection<<" + std::string(entry) + ">>");
    Object const collection = CSharp_Document_Collection_get(document);
    // Reads the setting anew on each call, so the checks below see what the document holds and not
    // the vector given to it.
    auto const sort = [&] {
      Items const items(CSharp_Collection_Sort_get(collection));
      std::string text;
      for (int32_t i = 0; i < int32_t(CSharp_CollectionSortItemPtrVector_size(items)); i++) {
        Object const item = CSharp_CollectionSortItemPtrVector_getitem(items, i);
        text += (i ? " " : "") + TakeText(CSharp_CollectionSortItem_Name_get(item)) +
                (CSharp_CollectionSortItem_Ascending_get(item) ? "+" : "-");
      }
      return text;
    };
    EXPECT_EQ(sort(), expected);
    Items const items(CSharp_new_CollectionSortItemPtrVector__SWIG_0());
    // A flag given as 2 counts as ascending. The names have a letter outside ASCII and a space,
    // which the syntax of PDF names cannot hold unescaped.
    CSharp_CollectionSortItemPtrVector_Add(items, Object(CSharp_new_CollectionSortItem(Text("ö"), 2)));
    CSharp_CollectionSortItemPtrVector_Add(items, Object(CSharp_new_CollectionSortItem(Text("a b"), 0)));
    CSharp_Collection_Sort_set(collection, items);
    EXPECT_EQ(sort(), "ö+ a b-");
    // Growing the vector appends an item without an object, which must be refused.
    CSharp_CollectionSortItemPtrVector_resize(items, 3);
    CSharp_Collection_Sort_set(collection, items);
    EXPECT_EQ(TakeFailure(), "ApplicationException: A sort item is missing");
    // An empty vector takes the sorting away.
    CSharp_CollectionSortItemPtrVector_Clear(items);
    CSharp_Collection_Sort_set(collection, items);
    EXPECT_EQ(sort(), "");
  }
}

TEST_F(Attachments, HaveValuesInTheFields) {
  constexpr char kNotText[] = "ApplicationException: The collection schema field subtype should be a Text.";
  constexpr char kNotNumber[] = "ApplicationException: The collection schema field subtype should be a Number.";
  constexpr char kMissing[] = "ApplicationException: Specified field not found";
  Object const document = Open();
  Object const attachment = CSharp_new_FileAttachment(document, Text(Write("a", "x")));
  // Two of the four subtypes, Date and Size, accept neither a string nor a number through these
  // calls.
  for (auto const subtype : {CollectionSchemaFieldSubtype::Text, CollectionSchemaFieldSubtype::Date,
                             CollectionSchemaFieldSubtype::Number, CollectionSchemaFieldSubtype::Size}) {
    SCOPED_TRACE(int(subtype));
    bool const isText = subtype == CollectionSchemaFieldSubtype::Text;
    bool const isNumber = subtype == CollectionSchemaFieldSubtype::Number;
    // "other" never gets a value. "k" is used in each round, so in the Number round a number takes
    // the place of the text set in the Text round.
    Object const field = Field("k", subtype), other = Field("l", subtype);

    CSharp_FileAttachment_SetCollectionItemString(attachment, field, Text("Ж"));
    EXPECT_EQ(TakeFailure(), isText ? "" : kNotText);
    EXPECT_EQ(TakeText(CSharp_FileAttachment_GetCollectionItemString(attachment, field)), isText ? "Ж" : "null");
    EXPECT_EQ(TakeFailure(), isText ? "" : kNotText);
    CSharp_FileAttachment_GetCollectionItemString(attachment, other);
    // The subtype is looked at before the value: a missing field is reported only where the
    // subtype fits.
    EXPECT_EQ(TakeFailure(), isText ? kMissing : kNotText);

    CSharp_FileAttachment_SetCollectionItemNumber(attachment, field, 1.25f);
    EXPECT_EQ(TakeFailure(), isNumber ? "" : kNotNumber);
    // 1.25 is exact in binary, so it can be compared for equality. A refused call returns 0.
    EXPECT_EQ(CSharp_FileAttachment_GetCollectionItemNumber(attachment, field), isNumber ? 1.25f : 0);
    EXPECT_EQ(TakeFailure(), isNumber ? "" : kNotNumber);
    CSharp_FileAttachment_GetCollectionItemNumber(attachment, other);
    EXPECT_EQ(TakeFailure(), isNumber ? kMissing : kNotNumber);
  }
  // Both arguments are null, and the field is the one named.
  CSharp_FileAttachment_SetCollectionItemString(attachment, nullptr, nullptr);
  EXPECT_EQ(TakeFailure(), "ArgumentNullException: CCollectionSchemaField const & type is null");
}

}  // namespace
