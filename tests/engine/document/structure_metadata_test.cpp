/*
 * Writes metadata on one side of a PDF, the information dictionary or the XMP packet, and checks
 * what the other side then says. The small helpers turn the calls of RARuziv and PDMetadata into
 * plain UTF-8 strings, so a test reads as a series of writes and reads on one document, and the
 * order of those steps matters: a packet comes into being only on demand, and a later write is
 * judged by what earlier ones left. Further tests cover lists of authors and keywords, damaged
 * packets, encryption, saving, and files of other producers.
 */
#include <algorithm>
#include <filesystem>

#include "engine/api/pd_metadata.h"
#include "tests/corpus.h"
#include "tests/engine/save_support.h"
#include "tests/engine/structure_support.h"

namespace {

// The fixture is built anew for each test and outlives the body, so errors is in force until the
// documents declared in the body are gone.
struct Metadata : testing::Test {
  ThrowErrors const errors;
};

// The order in the lists for MakePdf matters: the catalog points to object 2, so kPages must come
// second, and a third string becomes object 3, on which "/Info 3 0 R" relies.
constexpr char kCatalog[] = "<</Type/Catalog/Pages 2 0 R>>", kPages[] = "<</Type/Pages/Count 0/Kids[]>>";
constexpr char kDc[] = "http://purl.org/dc/elements/1.1/", kXmp[] = "http://ns.adobe.com/xap/1.0/",
               kPdf[] = "http://ns.adobe.com/pdf/1.3/";

// An entry that does not exist reads as "", so this cannot tell a missing entry from an empty one.
std::string InfoOf(CoreDoc doc, char const* key) {
  CallersText value;
  RARuziv::GetInfo(doc, CallersText(key), value);
  return value.Utf8();
}
// The tests take an entry away by writing "" to it.
void SetInfo(CoreDoc doc, char const* key, char const* value) {
  RARuziv::SetInfo(doc, CallersText(key), CallersText(value));
}

// Gives "" for a document without a packet.
std::string PacketOf(CoreDoc doc) { return CallersText(PDMetadata::GetPacket(doc)).Utf8(); }
void SetPacket(CoreDoc doc, std::string const& packet) { PDMetadata::SetPacket(doc, CallersText(packet)); }

// A property is found by its namespace and path alone. No prefix is needed to read.
std::string PropertyOf(CoreDoc doc, char const* space, char const* path) {
  return CallersText(PDMetadata::GetProperty(doc, CallersText(space), CallersText(path))).Utf8();
}
// The prefix is "p" for every namespace, even for those with a customary one, so the tests hold
// only if the namespace decides and not the prefix.
void SetProperty(CoreDoc doc, char const* space, char const* path, char const* value) {
  PDMetadata::SetProperty(doc, CallersText(space), CallersText("p"), CallersText(path), CallersText(value));
}

// Goes through both directions for each pair: dictionary to XMP, XMP to dictionary, removal from
// either side, and at last a whole packet moved to another document.
TEST_F(Metadata, InformationAndXmpStayInStep) {
  // The two columns differ only for dates. "D:2024" becomes "2024" and not the first of January,
  // because the precision must survive the way there and back.
  struct {
    char const *key, *space, *path, *info, *xmp;
  } const cases[] = {
      {"Title", kDc, "title", "Tïtel & <Ж>", "Tïtel & <Ж>"},
      {"Author", kDc, "creator", "Ann; Bob", "Ann; Bob"},
      {"Subject", kDc, "description", "s", "s"},
      {"Keywords", kPdf, "Keywords", "a, b", "a, b"},
      {"Creator", kXmp, "CreatorTool", "c", "c"},
      {"Producer", kPdf, "Producer", "p", "p"},
      {"CreationDate", kXmp, "CreateDate", "D:20240131120507+05'30'", "2024-01-31T12:05:07+05:30"},
      {"ModDate", kXmp, "ModifyDate", "D:2024", "2024"},
      {"Trapped", kPdf, "Trapped", "True", "True"},
  };
  for (auto const& [key, space, path, info, xmp] : cases) {
    SCOPED_TRACE(key);
    TestDocument const document(MakePdf({kCatalog, kPages}));
    SetInfo(document, key, info);
    EXPECT_EQ("", PacketOf(document));  // nobody asked for one
    // A property that has nothing to do with the entry forces a packet into being, since SetInfo
    // alone made none.
    SetProperty(document, "urn:own", "Own", "x");
    EXPECT_EQ(xmp, PropertyOf(document, space, path));  // a new packet says what the document says
    SetInfo(document, key, "");
    EXPECT_EQ("", PropertyOf(document, space, path));
    // Now the other direction. For CreationDate, 2024-01-31T12:05:07+05:30 has to come back as
    // D:20240131120507+05'30', with the apostrophes of PDF.
    SetProperty(document, space, path, xmp);
    EXPECT_EQ(info, InfoOf(document, key));
    SetProperty(document, space, path, "");
    EXPECT_EQ("", InfoOf(document, key));
    // The packet exists by now but has lost the property, so this must put it back, not just
    // replace a value.
    SetInfo(document, key, info);
    EXPECT_EQ(xmp, PropertyOf(document, space, path));

    TestDocument const other(MakePdf({kCatalog, kPages}));
    // Clearing an entry that was never there must do no harm, nor keep the packet's value out
    // afterwards.
    SetInfo(other, key, "");
    SetPacket(other, PacketOf(document));
    EXPECT_EQ(info, InfoOf(other, key));
    // An empty packet removes the key from the catalog, which is object 1. The dictionary keeps
    // its values, as it does not depend on the packet they came from.
    SetPacket(other, "");
    EXPECT_FALSE(Qor::HasKey(other.Object(1), "Metadata"));
    EXPECT_EQ(info, InfoOf(other, key));
  }
}

// Office programs write them twice.
TEST_F(Metadata, EntriesOfOtherProgramsStayInStepWhereXmpHasThem) {
  constexpr char kPdfx[] = "http://ns.adobe.com/pdfx/1.3/";
  TestDocument const document(MakePdf({kCatalog, kPages}));
  // Makes the packet and gives it Company, the only one of the three keys below that XMP has when
  // they are set.
  SetProperty(document, kPdfx, "Company", "old");
  // Company follows in XMP. Department is not added there, and the last key, which cannot be an
  // XML name as it stands, must not make SetInfo fail.
  for (char const* key : {"Company", "Department", "no name/in XML"}) SetInfo(document, key, "new");
  EXPECT_EQ("new", PropertyOf(document, kPdfx, "Company"));
  EXPECT_EQ("", PropertyOf(document, kPdfx, "Department"));
  // The title belongs in dc:title, but a copy under the pdf namespace has to go as well when the
  // title is cleared.
  SetProperty(document, kPdf, "Title", "old");
  for (char const* key : {"Company", "Title"}) SetInfo(document, key, "");
  // Looks for the bare names in the whole packet, so that not even an empty element may be left of
  // them.
  for (char const* name : {"Company", "Title"}) EXPECT_EQ(std::string::npos, PacketOf(document).find(name));

  SetInfo(document, "Subject", "secret");
  SetProperty(document, "http://ns.adobe.com/photoshop/1.0/", "headline", "secret");
  SetProperty(document, kXmp, "Description", "secret");
  // The space of "Client Name" cannot stand in an XML name. It is written as a sign followed by
  // its code in four hexadecimal digits, 0020, and the entry must be matched with that spelling.
  SetProperty(document, kPdfx, "Clientↂ0020Name", "secret");
  SetInfo(document, "Author", "secret");
  SetProperty(document, kPdfx, "creator", "secret");
  // Three entries are cleared and six copies must go: three for Subject, one for Client Name and
  // two for Author, of which one is called creator in the pdfx namespace.
  for (char const* key : {"Subject", "Client Name", "Author"}) SetInfo(document, key, "");
  EXPECT_EQ(std::string::npos, PacketOf(document).find("secret"));
}

// Their judges compare both.
TEST_F(Metadata, OfArchivesSaysWhatCallersHaveWrittenIntoTheInformationDictionary) {
  // Declared before the documents, so it is destroyed after them, when the file in it is no longer
  // open.
  Folder const folder;
  std::string const path = folder / "file.pdf";
  WriteFile(path, MakePdf({kCatalog, kPages, "<</Title(Old)/Subject(Same)>>"}, "/Root 1 0 R/Info 3 0 R"));
  TestDocument const document(OpenOnDisk(path));
  // The part number in this namespace is what marks a file as PDF/A. Setting it also makes the
  // packet, at a time when the title is still "Old".
  PDMetadata::SetProperty(document, CallersText("http://www.aiim.org/pdfa/ns/id/"), CallersText("pdfaid"),
                          CallersText("part"), CallersText("1"));
  // Writes into the dictionary directly and not through SetInfo, so nothing brings the packet into
  // step at this point and Save has to do it. The four bytes are N, a vertical tab, e and w.
  Qor::PutByKey(document.Object(3), "Title", Qor::NewString({}, 0, "N\vew", 4));
  Save(document, {SaveFlags::Full});
  // Opens the file again, so that both sides are read from what was written and not from the state
  // of the first document.
  TestDocument const saved(OpenOnDisk(path));
  EXPECT_EQ("New", InfoOf(saved, "Title"));  // without the character that no XML can hold
  EXPECT_EQ("New", PropertyOf(saved, kDc, "title"));
  EXPECT_EQ("Same", PropertyOf(saved, kDc, "description"));
}

TEST_F(Metadata, SeveralAuthorsAreOneEntry) {
  TestDocument const document(MakePdf({kCatalog, kPages}));
  // An index below the number of items replaces one, an index equal to it appends.
  auto const setAuthor = [&](int32_t index, char const* name) {
    PDMetadata::SetItem(document, CallersText(kDc), CallersText("dc"), CallersText("creator"), index,
                        CallersText(name));
  };
  auto const authorAt = [&](int32_t index) {
    return CallersText(PDMetadata::GetItem(document, CallersText(kDc), CallersText("creator"), index)).Utf8();
  };
  setAuthor(0, "Ann");
  setAuthor(1, "Bob");
  // This is what the two items already say when joined, so the list must stay as it is and not
  // shrink to a single item "Ann; Bob".
  SetInfo(document, "Author", "Ann; Bob");
  EXPECT_EQ("Ann; Bob", InfoOf(document, "Author"));
  EXPECT_EQ("Bob", authorAt(1));
  // Reading outside the list gives "", while writing there fails, as the calls below show.
  EXPECT_EQ("", authorAt(2));
  EXPECT_EQ("", authorAt(-1));
  EXPECT_EQ(2, PDMetadata::CountItems(document, CallersText(kDc), CallersText("creator")));
  EXPECT_EQ(0, PDMetadata::CountItems(document, CallersText(kDc), CallersText("title")));
  // With two items, 0 and 1 replace and 2 would append. 3 would leave a gap.
  EXPECT_FAILS(BadIndex, setAuthor(3, "Cy"));
  EXPECT_FAILS(BadIndex, setAuthor(-1, "Cy"));
  // A text that differs from the joined list replaces the whole list by one item.
  SetInfo(document, "Author", "Cy");
  EXPECT_EQ(1, PDMetadata::CountItems(document, CallersText(kDc), CallersText("creator")));
}

TEST_F(Metadata, AuthorsAreAddedToThoseOfTheInformationDictionary) {
  TestDocument const document(MakePdf({kCatalog, kPages, "<</Author(Ann)>>"}, "/Root 1 0 R/Info 3 0 R"));
  CallersText const space(kDc), prefix("dc"), creator("creator"), bob("Bob");
  // Asked before the document has a packet. The count must be 1, taken from the dictionary, since
  // it is the index for Bob below: with 0 he would replace Ann.
  int32_t const count = PDMetadata::CountItems(document, space, creator);
  EXPECT_EQ("Ann", PropertyOf(document, kDc, "creator"));
  // Reading through PDMetadata consults the dictionary but must not count as a change, or a mere
  // look at the authors would make the document one to be saved.
  EXPECT_FALSE(Has(RARuziv::GetDocumentFlags(document), DocumentFlags::IsModified));
  PDMetadata::SetItem(document, space, prefix, creator, count, bob);
  EXPECT_EQ("Ann; Bob", InfoOf(document, "Author"));
}

TEST_F(Metadata, KeywordsAreMerged) {
  TestDocument const document(MakePdf({kCatalog, kPages}));
  // Only computes the merged list. The document keeps its own text until MergeKeywords is called.
  auto const merged = [&] { return CallersText(PDMetadata::GetMergedKeywords(document)).Utf8(); };
  SetProperty(document, kDc, "subject", "from XMP");
  PDMetadata::SetItem(document, CallersText(kDc), CallersText("dc"), CallersText("subject"), 1, CallersText("b"));
  // Cut at the commas and trimmed, this gives a, b, an empty piece and a again. The empty one and
  // the repetition are dropped, then come the subjects that are new: "from XMP" is, "b" is not.
  SetInfo(document, "Keywords", " a , b,, a");
  EXPECT_EQ("a; b; from XMP", merged());
  EXPECT_EQ(" a , b,, a", InfoOf(document, "Keywords"));
  // Writes the merged list to all three places: the entry, pdf:Keywords, and dc:subject with one
  // item for each keyword.
  PDMetadata::MergeKeywords(document);
  EXPECT_EQ("a; b; from XMP", InfoOf(document, "Keywords"));
  EXPECT_EQ("a; b; from XMP", PropertyOf(document, kPdf, "Keywords"));
  EXPECT_EQ(3, PDMetadata::CountItems(document, CallersText(kDc), CallersText("subject")));
  // The list of subjects follows, but for what was only there.
  PDMetadata::SetItem(document, CallersText(kDc), CallersText("dc"), CallersText("subject"), 3, CallersText("own"));
  // A semicolon makes commas part of the keywords, so "Doe, Ann" is one. The subjects a, b and
  // "from XMP" were keywords until now and go with them, whereas "own" was only a subject and
  // stays.
  SetInfo(document, "Keywords", "Doe, Ann; x");
  EXPECT_EQ("Doe, Ann; x; own", merged());
  SetInfo(document, "Keywords", "");
  EXPECT_EQ("own", merged());
  // The subject has the whole text "x, y" as one item. It must not turn up as a third keyword
  // beside x and y.
  SetProperty(document, kDc, "subject", "x, y");
  SetInfo(document, "Keywords", "x, y");
  EXPECT_EQ("x; y", merged());
  // A keyword in quotes may have commas. The list of subjects has it without the quotes.
  SetProperty(document, kDc, "subject", "Doe, Ann");
  // The first piece is quoted as a whole, so it loses its quotes and keeps its comma. In the
  // second the quotes enclose only the x, so they belong to the keyword and stay.
  SetInfo(document, "Keywords", "\"Doe, Ann\" , \"x\" and y");
  EXPECT_EQ("Doe, Ann; \"x\" and y", merged());
  // The subject "Doe, Ann" goes too, because it is the same keyword as the quoted one.
  SetInfo(document, "Keywords", "");
  EXPECT_EQ("", merged());
  SetProperty(document, kDc, "subject", "Doe, Ann");
  // Merging twice must give the same as merging once. The quotes see to that: without them the
  // second round would read "Doe, Ann" as two keywords.
  for (int i = 0; i < 2; i++) PDMetadata::MergeKeywords(document);
  EXPECT_EQ("\"Doe, Ann\"", InfoOf(document, "Keywords"));
  EXPECT_EQ("Doe, Ann", PropertyOf(document, kDc, "subject"));
}

TEST_F(Metadata, KeywordsReplaceCopiesThatProgramsHaveOfThem) {
  TestDocument const document(
      MakePdf({kCatalog, kPages, "<</Keywords(a, b)/ABCD:Keywords[(a)(b)]/Company(c)>>"}, "/Root 1 0 R/Info 3 0 R"));
  // Refers to the dictionary in the document, so the checks below see what SetInfo does to it.
  QorObj const info = Qor::GetInfoDictionary(RARuziv::GetObjectStore(document));
  // The same text again leaves the copy right, so it stays. Only a changed text makes it stale.
  SetInfo(document, "Keywords", "a, b");
  EXPECT_TRUE(HasEntry(info, Core::MakeAtom("ABCD:Keywords")));
  SetInfo(document, "Keywords", "new");
  EXPECT_FALSE(HasEntry(info, Core::MakeAtom("ABCD:Keywords")));
  EXPECT_EQ("c", InfoOf(document, "Company"));
  // Keywords is cleared before the copy is put back, so the next call finds no entry of its own to
  // remove and must still remove the copy.
  SetInfo(document, "Keywords", "");
  PutEntry(info, Core::MakeAtom("ABCD:Keywords"), NewString({}, "a"));
  SetInfo(document, "Keywords", "");  // of which only the copy is left
  EXPECT_FALSE(HasEntry(info, Core::MakeAtom("ABCD:Keywords")));
  PutEntry(info, Core::MakeAtom("Review:Status"), NewString({}, "a"));  // a program's own
  // A key that ends in the name of an entry is thus not always a copy of it: Review:Status
  // survives a change of Status.
  SetInfo(document, "Status", "b");
  EXPECT_TRUE(HasEntry(info, Core::MakeAtom("Review:Status")));
}

TEST_F(Metadata, TitlesChangeInEachLanguageThatSaidTheSame) {
  TestDocument const document(MakePdf({kCatalog, kPages}));
  std::string const languages =
      "<rdf:li xml:lang='x-default'>a</rdf:li><rdf:li xml:lang='en'>a</rdf:li><rdf:li xml:lang='de'>b</rdf:li>";
  // The packet starts at rdf:RDF, without x:xmpmeta around it, and is accepted like that.
  SetPacket(document, "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description xmlns:dc='" +
                          std::string(kDc) + "'><dc:title><rdf:Alt>" + languages +
                          "</rdf:Alt></dc:title></rdf:Description></rdf:RDF>");
  // The title is the x-default text. English said the same "a" and follows it, German said "b",
  // which is a text of its own, and stays.
  SetInfo(document, "Title", "new");
  std::string titles;
  for (char const* path : {"title[0]", "title[1]", "title[2]"}) titles += PropertyOf(document, kDc, path) + ' ';
  EXPECT_EQ("new new b ", titles);
}

TEST_F(Metadata, EntriesAreReadAsTheyAre) {
  TestDocument const document(MakePdf({kCatalog, kPages}));
  // The entries are put in directly, in forms that a file may have, instead of those that SetInfo
  // would write.
  QorObj const info = Qor::GetInfoDictionary(RARuziv::GetObjectStore(document));
  Qor::PutByKey(info, "Trapped", Qor::NewName({}, 0, "False"));
  // The first two bytes mark UTF-16 with the high byte first, and 0x0416 is Ж.
  Qor::PutByKey(info, "Own Key", Qor::NewString({}, 0, "\xFE\xFF\x04\x16", 4));
  EXPECT_EQ("False", InfoOf(document, "Trapped"));
  EXPECT_EQ("Ж", InfoOf(document, "Own Key"));
  EXPECT_EQ("", InfoOf(document, "None"));
  char buffer[] = "xxx";
  // Ж takes two bytes in UTF-8 and no terminator is written after them. The third byte keeps its
  // x, and the string ends only at the terminator that the array had from the start.
  EXPECT_EQ(2, RARuziv::GetInfoBytes(document, "Own Key", buffer, 3));
  EXPECT_STREQ("Жx", buffer);
  EXPECT_EQ(0, RARuziv::GetInfoBytes(document, "None", nullptr, 0));
  // An entry with a fixed set of values refuses others, and a key cannot be empty.
  EXPECT_FAILS(BadArgument, SetInfo(document, "Trapped", "perhaps"));
  EXPECT_FAILS(BadArgument, SetInfo(document, "", "x"));
}

TEST_F(Metadata, DamagedPacketsHinderNobody) {
  // The six bytes of the stream are two tags that are never closed, so the packet cannot be
  // parsed.
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/Metadata 3 0 R>>", kPages, "<</Length 6>>stream\n<a><b>\nendstream"}));
  // A packet that cannot be changed must not keep the title from being set. There was no title
  // before, so the packet cannot contradict it and stays as it is.
  SetInfo(document, "Title", "t");
  EXPECT_EQ("t", InfoOf(document, "Title"));
  EXPECT_EQ("<a><b>", PacketOf(document));
  // The error tells whose fault it is: Damaged for the packet in the file, BadArgument for a text
  // that the caller passes in.
  EXPECT_FAILS(Damaged, SetProperty(document, kDc, "title", "x"));
  EXPECT_FAILS(BadArgument, SetPacket(document, "R&D"));
  EXPECT_EQ("t", InfoOf(document, "Title"));
  // This time a title is replaced. As the packet cannot be corrected, it is removed as a whole.
  SetInfo(document, "Title", "u");
  EXPECT_EQ("", PacketOf(document)) << "may tell the old title";
}

TEST_F(Metadata, OfficeProgramsWriteSignsAsTheyAre) {
  // Not proper XML: a bare & in the creator, two bare < in the title, and a null character after
  // the format. That one is added as a string of length 1, since a literal would end at it.
  std::string const packet =
      "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description xmlns:dc='" +
      std::string(kDc) + "'><dc:creator><rdf:Seq><rdf:li>R&D</rdf:li></rdf:Seq></dc:creator><dc:format>a &lt; b" +
      std::string(1, '\0') + "</dc:format><dc:title>Children < 5 and <10</dc:title></rdf:Description></rdf:RDF>";
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R/Metadata 3 0 R>>", kPages,
       "<</Length " + std::to_string(packet.size()) + ">>stream\n" + packet + "\nendstream", "<</Author(R&D)>>"},
      "/Root 1 0 R/Info 4 0 R"));
  EXPECT_EQ("R&D", PropertyOf(document, kDc, "creator"));
  // Neither < is followed by something that could begin a tag, so both are read as text.
  EXPECT_EQ("Children < 5 and <10", PropertyOf(document, kDc, "title"));
  // A caller must be able to set the packet that it was given.
  SetPacket(document, PacketOf(document));
  SetInfo(document, "Author", "");
  // Searches for "R&" because it would match the name both as it was written and escaped.
  EXPECT_EQ(std::string::npos, PacketOf(document).find("R&"));
  EXPECT_EQ("a < b", PropertyOf(document, kDc, "format"));
}

// Only later versions of encryption know exceptions.
TEST_F(Metadata, AreHiddenByOldEncryptionWhateverElseItSays) {
  std::string bytes = ReadFile(CORPUS "/encrypted-r3-v1-qpdf.pdf");
  // The entry begins with > to close the hexadecimal string early, and takes the room of the
  // digits that are dropped.
  std::string const padding = "28bf4e5e4e758a4164004e56fffa0108>", entry = ">/EncryptMetadata false";
  // Without this check, replace would throw on a corpus file that has changed, with no hint of the
  // cause.
  ASSERT_NE(std::string::npos, bytes.find(padding));
  // Filled up with spaces to the same length, so that the offsets in the cross-reference table
  // stay right.
  bytes.replace(bytes.find(padding), padding.size(), entry + std::string(padding.size() - entry.size(), ' '));
  Folder const folder;
  std::string const path = folder / "file.pdf";
  WriteFile(path, bytes);
  TestDocument const document(OpenOnDisk(path, "623"));
  SetProperty(document, kDc, "title", "a secret");
  Save(document, {SaveFlags::None});
  // Searches the raw bytes. The title must be encrypted although the dictionary now says that
  // metadata is not.
  EXPECT_EQ(std::string::npos, ReadFile(path).find("a secret"));
  // Shows that the title is there for those with the password, so that the search above did not
  // succeed merely because it was lost.
  EXPECT_EQ("a secret", PropertyOf(TestDocument(OpenOnDisk(path, "623")), kDc, "title"));
}

TEST_F(Metadata, ObjectsHavePacketsOfTheirOwn) {
  TestDocument const document(MakePdf(
      {kCatalog, kPages, "<</Metadata 4 0 R>>", "<</Length 10>>stream\n\xFF\xFE<\0a\0/\0>\0\nendstream", "<<>>"}));
  CoreTextHandle packet = nullptr;
  // Object 5 is an empty dictionary. The answer is false, and the handle stays null.
  EXPECT_FALSE(PDMetadata::GetObjectPacket(document.Object(5), &packet));
  EXPECT_FALSE(packet);
  PDMetadata::SetObjectPacket(document.Object(5), CallersText("<b>ß</b>"));
  EXPECT_TRUE(PDMetadata::GetObjectPacket(document.Object(5), &packet));
  EXPECT_EQ("<b>ß</b>", CallersText(packet).Utf8());
  // An empty packet takes the key away again and leaves the dictionary as it was at first.
  PDMetadata::SetObjectPacket(document.Object(5), CallersText(""));
  EXPECT_EQ("<<>>", TextOf(document.Object(5)));
  EXPECT_FAILS(BadArgument, PDMetadata::SetObjectPacket(document.Object(5), CallersText("<b>")));
}

// One property changes in files of many producers: nothing else does, and other readers see it.
TEST_F(Metadata, OfOtherProducersStaysAsItWas) {
  int packets = 0;
  for (auto const& [path, pages, password] : CorpusFiles()) {
    if (!password.empty()) continue;
    SCOPED_TRACE(path);
    CoreDoc doc;
    // Files that do not open are passed over, as are those without a packet below. Neither has
    // anything to compare.
    if (StatusOf([&] { doc = OpenOnDisk(path); }) != EngineError::None) continue;
    TestDocument const document(doc);
    std::string const before = PacketOf(document);
    if (before.empty()) continue;
    packets++;
    SetProperty(document, kDc, "title", "Ein <neuer> Titel");
    std::string const after = PacketOf(document);
    // Both comparisons take the ends of both texts, because the change may have made the packet
    // shorter or longer.
    auto const start = std::mismatch(before.begin(), before.end(), after.begin(), after.end());
    auto const end = std::mismatch(before.rbegin(), before.rend(), after.rbegin(), after.rend());
    // The bytes that the old packet shares with the new one at its start and at its end. Of 1000
    // bytes with 400 and 570 in common, 30 were replaced.
    size_t const same = size_t(start.first - before.begin()) + size_t(end.first - before.rbegin());
    // The new title has 17 bytes, so at most 117 bytes of the old packet may have been touched.
    // The 100 leave room for markup around the title.
    EXPECT_LE(before.size(), same + PropertyOf(document, kDc, "title").size() + 100) << before << after;
    EXPECT_EQ("Ein <neuer> Titel", InfoOf(document, "Title"));

    SavedCopy const copy(document);
    std::string const seen = OutputOfTool("pdfinfo '" + copy.path + "'");
    // PDF/A-4 says it in XMP alone, where pdfinfo does not look for it.
    bool const isInXmpAlone = PropertyOf(document, "http://www.aiim.org/pdfa/ns/id/", "part") == "4";
    // Compares two truths: the title must be missing from the output for PDF/A-4 and present for
    // the rest.
    EXPECT_EQ(isInXmpAlone, seen.find("Ein <neuer> Titel") == seen.npos) << seen;
    // The tool ends its output with a line break of its own.
    EXPECT_EQ(after + '\n', OutputOfTool("pdfinfo -meta '" + copy.path + "'"));
    // xmllint prints nothing about well-formed XML. Its complaints go to the error stream, which
    // is redirected so that they show up here.
    EXPECT_EQ("", OutputOfTool("(pdfinfo -meta '" + copy.path + "' | xmllint --noout - 2>&1)"));
  }
  // Without files that have a packet, the loop would check nothing and still pass.
  EXPECT_GT(packets, 0);
}

}  // namespace
