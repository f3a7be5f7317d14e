// Files that are damaged, and what is found in them all the same.
#include <cstdio>
#include <functional>

#include "engine/base/atom.h"
#include "engine/codecs/filters.h"
#include "engine/objects/damage.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"
#include "engine/writing/writer.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

std::string const kStream = "<</Length 4>>\nstream\ndata\nendstream";

// Objects 1 to 4: catalog, page tree, page and contents, at the offsets 9, 54, 105 and 163. Tests
// below look for these offsets as text, so a change of length in here makes their replacements
// fail.
std::string Good() {
  return MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]>>",
                  "<</Type/Page/Parent 2 0 R/Contents 4 0 R>>", kStream});
}

// Changes the last occurrence, so "/Root" is the one in the last trailer. A text that isn't there
// fails the test, but the caller goes on. An empty one matches at the end and, replaced by
// nothing, leaves the file as it is.
void Replace(std::string& text, std::string const& old, std::string const& with) {
  size_t const found = text.rfind(old);
  ASSERT_NE(std::string::npos, found) << old;
  text.replace(found, old.size(), with);
}

std::string ReadData(QorObj stream) { return ReadAll(*OpenStream(stream, StreamMode::Decoded)); }

// Goes from the catalog through the page tree and the page to the contents, and so needs each of
// the four objects in Good() to be found.
void ExpectWhole(ObjectStore& store) {
  QorObj const pages = GetEntry(store.Catalog(), MakeAtom("Pages"));
  QorObj const page = GetItem(GetEntry(pages, MakeAtom("Kids")), 0);
  EXPECT_EQ("data", ReadData(GetEntry(page, MakeAtom("Contents"))));
}

TEST(Repair, FindsWhatIsThere) {
  using Change = std::function<void(std::string&)>;
  // Copies its arguments into the change, which runs long after the text passed here has ended.
  auto const with = [](char const* old, std::string const& text) -> Change {
    return [=](std::string& file) { Replace(file, old, text); };
  };
  // Each row damages a fresh copy of Good(). Some work by length: "% more" and its line end push
  // the objects 7 bytes behind their offsets, and a 9 before the three digits behind startxref
  // makes a place beyond 9000. Where isRefused is false, strict reading must also come through.
  struct {
    char const* damage;
    Change change;
    bool isRefused = true;  // by those who want no repair
  } const cases[] = {
      {"nothing", [](std::string&) {}, false},
      {"no startxref", with("startxref", "startxxxx")},
      {"startxref beyond the end", with("startxref\n", "startxref\n9")},
      {"startxref in the middle of an object", [](std::string& f) { f.replace(f.rfind("startxref") + 10, 3, "33 "); }},
      {"table cut off", [](std::string& f) { f.resize(f.find("xref") + 30); }},
      {"no trailer", with("trailer", "xxxxxxx")},
      {"trailer without a root", with("/Root", "/Boot")},
      {"wrong offsets", with("%PDF-1.7\n", "%PDF-1.7\n% more\n")},
      {"an offset that leads to another object", with("0000000009", "0000000054")},
      {"a page at 0", with("0000000105 00000 n", "0000000000 00000 n")},
      {"a page that is called free", with("0000000105 00000 n", "0000000000 65535 f")},
      {"its contents, too", with("0000000163 00000 n", "0000000000 00001 f")},
      {"a wrong generation", with("0000000105 00000 n", "0000000105 00003 n"), false},
      {"a list that ends early", with("0000000163 00000 n \n", "")},
      {"root is no catalog", with("/Root 1", "/Root 4")},
      {"table that leads to itself", with("/Root", "/Prev 237/Root")},
      {"table that says 1 for 0", with("xref\n0 5", "xref\n1 5"), false},
      {"more objects than it says", with("/Size 5", "/Size 2/Odd[4 0 R 3 0 R]"), false},
      {"lines of 19 bytes",
       [](std::string& f) {
         // Shortens each line of the table from 20 bytes to 19, so an entry can't be found by
         // multiplying. Every pass removes a blank, so the loop ends.
         for (size_t i; (i = f.find(" \n")) != f.npos;) f.erase(i, 1);
       },
       false},
      {"garbage before and behind", [](std::string& f) { f = "HTTP/1.1 200 OK\n\n" + f + std::string(5000, '\0'); },
       false},
      {"garbage before that the offsets count", with("%PDF-1.7\n", "x\n%PDF-1\n"), false},
      {"malformed objects on the way to the pages", with("/Type/Catalog", "/Type>/Catalog"), true},
      {"malformed page tree", with("/Count 1", "1 1"), true},
      {"wrong length", with("/Length 4", "/Length 9")},
      {"length too short", with("/Length 4", "/Length 2")},
      {"no length", with("/Length 4", "/Width 4")},
      {"no endstream", with("\nendstream", "")},
      {"length in another object that is missing", with("/Length 4", "/Length 8 0 R")},
  };
  for (auto const& row : cases) {
    SCOPED_TRACE(row.damage);
    std::string file = Good();
    row.change(file);
    // Without a second argument OpenPdf repairs, and every row must come out whole that way.
    ASSERT_NO_THROW(ExpectWhole(*OpenPdf(file)));
    if (row.isRefused) {
      // Opening and walking are one expression, as strict reading may throw at either step.
      EXPECT_THROW(ExpectWhole(*OpenPdf(file, Damage::Refuse)), CoreError);
    } else {
      ExpectWhole(*OpenPdf(file, Damage::Refuse));
    }
  }
}

TEST(Repair, ATrailerThatWasCutOffHidesNothingOfOlderOnes) {
  std::string file = Good();
  // Gives the older trailer an entry that the newer one loses by being cut off.
  Replace(file, "/Root", "/Info 3 0 R/Root");
  std::string const old = std::to_string(file.find("xref"));
  // The entry for object 4 says place 0, so the new object is found by searching alone.
  file += "4 0 obj\n<</Length 3>>\nstream\nnew\nendstream\nendobj\nxref\n4 1\n0000000000 00000 n \n";
  // Ends amid the trailer, with no value for Info and no startxref. Info must then come from the
  // older trailer, and object 4 from the newer part.
  file += "trailer<</Root 1 0 R/Size 5/Prev " + old + "/Info";
  auto const store = OpenPdf(file);
  EXPECT_EQ("new", ReadData(store->FindByNumber(4)));
  EXPECT_EQ(3, GetNumber(GetEntry(store->Trailer(), MakeAtom("Info"))));
}

TEST(Repair, ADamagedEndDoesNotBringBackOlderStates) {
  std::string file = Good();
  // The new object 4 begins where the file ends now, so its size is the offset for the new table.
  std::string const old = std::to_string(file.find("xref")), place = std::to_string(file.size());
  file += "4 0 obj\n<</Length 3>>\nstream\nnew\nendstream\nendobj\n";
  std::string const table = std::to_string(file.size());
  // Offsets in a table have ten digits, hence the zeros in front.
  file += "xref\n4 1\n" + std::string(10 - place.size(), '0') + place + " 00000 n \ntrailer<</Root 1 0 R/Size 5/Prev " +
          old + ">>\nstartxref\n" + table + "\n%%EOF\n";
  // The first pair changes nothing and shows that the file is sound. The others spoil the last
  // startxref or the new table. The older startxref and table stay intact and would lead to
  // "data", so falling back on them would undo the change without a word.
  for (auto const& [right, wrong] : {std::pair<std::string, std::string>{"", ""},
                                     {"startxref", "stXrtxref"},
                                     {"startxref\n", "startxref\n9"},
                                     {"xref\n4 1", "xref\n3 1"}}) {
    std::string damaged = file;
    Replace(damaged, right, wrong);
    auto const store = OpenPdf(damaged);
    EXPECT_EQ("new", ReadData(store->FindByNumber(4))) << wrong;
    EXPECT_EQ(!wrong.empty(), store->Facts().wasRepaired) << wrong;
  }
}

// Else whoever adds an object changes what seems signed.
TEST(Repair, WhatNoListNamesIsNoPartOfASignedFile) {
  // The three placeholders in ByteRange have three characters, like the numbers that replace them.
  // With another length the offsets and the range itself would be wrong.
  std::string file = MakePdf(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[]>>", kStream, "<</Type/Sig/ByteRange[0 000 BBB CCC]/Contents<00>>>"});
  // The signed range leaves out the four characters of "<00>" and goes on right behind them.
  size_t const signature = file.find("<00>"), behind = signature + 4;
  Replace(file, "BBB", std::to_string(behind));
  Replace(file, "CCC", std::to_string(file.size() - behind));
  // A second object 3, and an object 9 that the file didn't have. No list names them at these
  // places.
  std::string const added = "3 0 obj\n<</Length 3>>\nstream\nnew\nendstream\nendobj\n9 0 obj(added)endobj\n";
  // It has a list, which names neither of these, but an object that leads to one.
  std::string const catalog = "1 0 obj<</Type/Catalog/Pages 2 0 R/More 9 0 R>>endobj\n";
  std::string const place = std::to_string(file.size() + added.size());
  // A proper update that names object 1 alone. Its offsets count on standing right behind the
  // added objects.
  std::string const update = catalog + "xref\n1 1\n" + std::string(10 - place.size(), '0') + place +
                             " 00000 n \ntrailer<</Root 1 0 R/Size 5/Prev " + std::to_string(file.find("xref")) +
                             ">>\nstartxref\n" + std::to_string(file.size() + added.size() + catalog.size()) +
                             "\n%%EOF\n";
  // The unsigned round must come first, as the replacement changes the file for good. Before it
  // the range begins with a length of 0 and so doesn't cover the start of the file. The new number
  // has three digits as well, so the offsets in the update stay right.
  for (bool const isSigned : {false, true}) {
    // Other files may lie in this one, with signatures that say where they are there.
    if (isSigned) Replace(file, "[0 000", "[0 " + std::to_string(signature));
    // Three ends: no list at all, an empty one, and the update with a new catalog.
    for (std::string const& end : {std::string("%%EOF\n"), std::string("xref\n0 0\ntrailer<<>>\n%%EOF\n"), update}) {
      SCOPED_TRACE(end);
      auto const store = OpenPdf(file + added + end);
      // Object 9 can be reached through the new catalog alone. In a signed file that catalog
      // counts, since a list names it, but its reference leads to nothing.
      bool const isNamed = end == update && !isSigned;
      EXPECT_EQ(isNamed ? "added" : "", GetString(GetEntry(store->Catalog(), MakeAtom("More"))));
      // Unsigned, the later object 3 wins although no list names it. Signed, the one that the list
      // names stays.
      EXPECT_EQ(isSigned ? "data" : "new", ReadData(store->FindByNumber(3)));
      // Whichever way it went, the store must tell that the file holds more than its lists say, or
      // was repaired.
      EXPECT_TRUE(store->Facts().lacksChanges || store->Facts().wasRepaired);
    }
  }
}

TEST(Repair, NewObjectsTakeNoNumberOfAnOlderState) {
  std::string file = Good();
  std::string const old = std::to_string(file.find("xref")), place = std::to_string(file.size());
  file += "1 0 obj\n<</Type/Catalog/Pages 2 0 R>>\nendobj\n";
  std::string const table = std::to_string(file.size());
  // With "/Brev" for "/Prev" nothing leads to the older table, so the only list names object 1,
  // while 2 to 4 are still needed.
  file += "xref\n1 1\n" + std::string(10 - place.size(), '0') + place + " 00000 n \ntrailer<</Root 1 0 R/Size 5/Brev " +
          old + ">>\nstartxref\n" + table + "\n%%EOF\n";
  auto const store = OpenPdf(file);
  // If the new object took 2, 3 or 4, the walk below would meet it in place of the page tree, the
  // page or the contents.
  NewInteger(store->Handle(), 1, Indirect::Yes);
  ExpectWhole(*store);
}

TEST(Repair, AFullSaveKeepsWhatTheListsLeaveOut) {
  std::string file = Good();
  // Calls the contents free, although the page still leads to them.
  Replace(file, "0000000163 00000 n", "0000000000 65535 f");
  for (bool const isLinearized : {false, true}) {
    auto const store = OpenPdf(file);
    WriteSettings settings;
    settings.isLinearized = isLinearized;
    auto const copy = FileOf("");
    WriteWhole(*store, *copy, settings);
    EXPECT_TRUE(store->Facts().wasRepaired);
    // Refusing damage here shows that the copy names the contents in its own lists, and doesn't
    // lean on another repair.
    ExpectWhole(*ObjectStore::Open(*copy, Damage::Refuse));
  }
}

TEST(Repair, WhatWasDeletedStaysSo) {
  // Appends a table that marks one object as free, as an update does that deletes it. The object's
  // text stays in the file, where a search could find it. The new table begins at the old end,
  // hence the size as startxref.
  auto const remove = [](std::string const& file, std::string const& number, std::string const& root) {
    return file + "xref\n" + number + " 1\n0000000000 00000 f \ntrailer<</Root " + root + " 0 R/Size 5/Prev " +
           std::to_string(file.find("xref")) + ">>startxref\n" + std::to_string(file.size()) + "\n%%EOF";
  };
  // Object 1 is the deleted one, so the catalog has to be object 2 here.
  std::string const first =
      remove(MakePdf({"(deleted)", "<</Type/Catalog/Pages 3 0 R/More 1 0 R>>", "<</Kids[]>>"}), "1", "2");
  EXPECT_TRUE(IsNull(GetEntry(OpenPdf(first)->Catalog(), MakeAtom("More"))));

  std::string file = Good();
  // Both texts have 11 characters, so the offsets hold. Object 9 has never existed, unlike object
  // 4, which gets deleted.
  Replace(file, "/Type/Page/", "/Odd 9 0 R/");
  Replace(file, "/Root", "/Info<</Title(Old)>>/Root");
  // Opens even where damage is refused: a deleted object with references left to it is no damage.
  auto const store = OpenPdf(remove(file, "4", "1"), Damage::Refuse);
  EXPECT_TRUE(IsNull(GetEntry(store->FindByNumber(3), MakeAtom("Contents"))));
  EXPECT_TRUE(IsNull(GetEntry(store->FindByNumber(3), MakeAtom("Odd"))));
  // The newer trailer has no Info, and that of the older one must not come back.
  EXPECT_FALSE(HasEntry(store->Trailer(), MakeAtom("Info")));
  // References to what was deleted, or never there, must not count as losses when saving.
  WriteWhole(*store, *FileOf(""), {});
  EXPECT_TRUE(store->Errors().empty());
}

TEST(Repair, TheNewestObjectCounts) {
  std::string file = Good();
  // Drops the table and all behind it, so the objects can only be found by searching. Of the two
  // with number 4 the later one must win. Info leads to an object that isn't there, which must not
  // get in the way.
  file.resize(file.find("xref"));
  file += "4 0 obj\n<</Length 3>>\nstream\nnew\nendstream\nendobj\ntrailer<</Root 1 0 R/Info 9 0 R>>";
  auto const store = OpenPdf(file);
  EXPECT_EQ("new", ReadData(store->FindByNumber(4)));
  EXPECT_TRUE(store->Facts().wasRepaired);
}

TEST(Repair, ObjectsInStreamsAreNotTakenForObjectsOfTheFile) {
  // Data that look like an object 1 and a trailer. Whoever searches without skipping streams would
  // take this later catalog for the newest.
  std::string const inner = "1 0 obj\n<</Type/Catalog/Evil true>>\nendobj\ntrailer<</Root 1 0 R>>\n";
  std::string file = MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[]>>",
                              "<</Length " + std::to_string(inner.size()) + ">>\nstream\n" + inner + "\nendstream"});
  // Without the table the file has to be searched, which is when the data could mislead.
  file.resize(file.find("\nxref"));
  EXPECT_EQ("<</Type/Catalog/Pages 2 0 R>>", TextOf(OpenPdf(file)->Catalog()));
}

TEST(Repair, ReadsObjectStreamsWithoutTheirList) {
  // The numbers in front take 9 bytes, as First says. The catalog begins at 0 behind them and has
  // 29 bytes, so with the blank the page tree begins at 30.
  std::string const text = Deflate("1 0 2 30 <</Type/Catalog/Pages 2 0 R>> <</Kids[]/Count 0>>");
  // There is neither list nor trailer, so the catalog must be found among the packed objects.
  std::string const file = "%PDF-1.5\n5 0 obj<</Type/ObjStm/N 2/First 9/Filter/FlateDecode/Length " +
                           std::to_string(text.size()) + ">>stream\n" + text + "\nendstream endobj";
  auto const store = OpenPdf(file);
  EXPECT_EQ("<</Kids[]/Count 0>>", TextOf(GetEntry(store->Catalog(), MakeAtom("Pages"))));
}

// As uploads are glued together. Objects of the first one would show up in the last one, in place of its own.
TEST(Repair, AWholeFileBehindAnotherHasNothingOfIt) {
  // Leads to an object 4 that this file doesn't have but each of those in front does, so a mixture
  // would show in More.
  std::string const last = MakePdf({"<</Type/Catalog/Pages 2 0 R/More 4 0 R>>", "<</Kids[]>>"});
  // Ends within a string and a dictionary, which must not swallow the file behind.
  std::string const brokenOff = "%PDF-1.7\n4 0 obj<</JS(function show";
  for (std::string const& before :
       {Good(), Good() + "\r\n--next\r\nContent-Type: application/pdf\r\n\r\n", brokenOff}) {
    SCOPED_TRACE(before);
    auto const store = OpenPdf(before + last);
    // The offsets of the last file count from its own beginning. Taking that into account is no
    // repair.
    EXPECT_FALSE(store->Facts().wasRepaired);
    EXPECT_EQ("<</Kids[]>>", TextOf(GetEntry(store->Catalog(), MakeAtom("Pages"))));
    EXPECT_TRUE(IsNull(GetEntry(store->Catalog(), MakeAtom("More"))));
  }
}

// As programs leave them that write over a longer one and do not cut it: its lists come last.
TEST(Repair, TheRestOfAnotherFileIsNoPartOfTheOneWrittenOverIt) {
  // Makes a file with an update appended. The size of its blank data decides how long it gets, and
  // the name tells the two apart.
  auto const make = [](std::string const& name, size_t size) {
    auto const file = FileOf(
        MakePdf({"<</Type/Catalog/Pages 3 0 R/Data 2 0 R>>", Stream(std::string(size, ' ')), "<</Kids[]>>", "(last)"}));
    auto const store = ObjectStore::Open(*file, Damage::Repair);
    PutEntry(store->Catalog(), MakeAtom("Name"), NewString({}, name));
    WriteChanges(*store, *file, {});
    return BytesOf(*file);
  };
  std::string const last = make("new", 10), old = make("old", 3000);
  // The short file lies over the beginning of the long one, whose tail, with its lists and its
  // startxref, ends the result.
  auto const store = OpenPdf(last + old.substr(last.size()));
  EXPECT_EQ(GraphOf(*OpenPdf(last)), GraphOf(*store));
  // Changes can't simply be appended behind the foreign rest, so a full save is asked for.
  EXPECT_FAILS(FullSaveNeeded, WriteChanges(*store, *FileOf(""), {}));
}

// Their lists lie at the same place of each.
TEST(Repair, OfLinearizedFilesBehindEachOtherTheLastOneCounts) {
  // The two files differ in the name in their catalogs, which shows whose catalog was read.
  auto const make = [](std::string const& name) {
    auto const store = OpenPdf(MakePdf({"<</Type/Catalog/Pages 2 0 R/Name/" + name + ">>", "<</Kids[3 0 R]/Count 1>>",
                                        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"}));
    auto file = FileOf("");
    WriteSettings settings;
    settings.isLinearized = true;
    WriteWhole(*store, *file, settings);
    return BytesOf(*file);
  };
  EXPECT_EQ("/Last", TextOf(GetEntry(OpenPdf(make("First") + make("Last"))->Catalog(), MakeAtom("Name"))));
}

// As uploads lack their last bytes. Both fonts are gone, one of them in part.
TEST(Repair, SavingMissesWhatWasCutOffAnObjectStream) {
  // The numbers in front take 19 bytes, as First says, and promise objects at 0, 49, 69 and 99.
  // The text stops within the third, so font 3 is there in part and font 4 not at all.
  auto const store = OpenPdf(
      "%PDF-1.5\n5 0 obj<</Type/ObjStm/N 4/First 19/Length 99>>stream\n"
      "1 0 2 49 3 69 4 99 <</Type/Catalog/Pages 2 0 R/Fonts[3 0 R 4 0 R]>> <</Kids[]/Count 0>> <</Type/Font/Name");
  // Saving without a word would make the loss final. Once errors are suppressed, the caller has
  // accepted it and the same save goes through. The tests below repeat this pair of steps.
  EXPECT_FAILS(Damaged, WriteWhole(*store, *FileOf(""), {}));
  store->SuppressErrors(true);
  WriteWhole(*store, *FileOf(""), {});
}

// As programs leave them that take files for text. All pages would be blank.
TEST(Repair, SavingMissesDataThatWereTakenForText) {
  std::string numbers;
  // Digits with little repetition, so that the packed data have many different bytes, among them
  // those that the changes below hit.
  for (int i = 0; i < 2000; i++) numbers += std::to_string(i * i);
  std::string const data = Deflate(numbers);
  std::string const stream =
      "<</Filter/FlateDecode/Length " + std::to_string(data.size()) + ">>stream\n" + data + "\nendstream";
  std::string const whole = MakePdf({"<</Type/Catalog/Pages<<>>/Data[2 0 R 3 0 R 4 0 R]>>", stream, stream, stream});
  // With others in the place of unknown characters, and of the ends of lines.
  std::string characters, marks, lines;
  for (char const byte : whole) {
    // The cast matters where char is signed: there every byte would be below 0x80, and nothing
    // would be replaced.
    bool const isKnown = static_cast<unsigned char>(byte) < 0x80;
    // One byte becomes the three of the replacement character in UTF-8, so the offsets and lengths
    // go wrong as well.
    characters += isKnown ? std::string(1, byte) : "\xEF\xBF\xBD";
    // One byte for one: the offsets and lengths still hold, and only the data themselves can show
    // the damage.
    marks += isKnown ? byte : '?';
    // Puts a byte before each line end, also within the packed data.
    lines += byte == '\n' ? "\r\n" : std::string(1, byte);
  }
  for (std::string const& text : {characters, marks, lines}) {
    auto const store = OpenPdf(text);
    EXPECT_FAILS(Damaged, WriteWhole(*store, *FileOf(""), {}));
    store->SuppressErrors(true);
    WriteWhole(*store, *FileOf(""), {});
  }
}

// As disks and downloads leave it that were interrupted. Much data are unpacked only where they look like that.
TEST(Repair, SavingAndMergingMissOverwrittenData) {
  // A short stream and a long one, as they may be checked in different ways.
  for (int const count : {2000, 400000}) {
    SCOPED_TRACE(count);
    std::string numbers;
    // The largest square here is nearly 160 billion, too much for 32 bits.
    for (int i = 0; i < count; i++) numbers += std::to_string(i * int64_t{i});
    // Four megabytes of zeros, whose packed form is itself monotonous. It is whole and must not be
    // taken for overwritten.
    std::string const data = Deflate(numbers), white = Deflate(std::string(1 << 22, '\0'));
    auto const make = [](std::string const& packed) {
      return "<</Filter/FlateDecode/Length " + std::to_string(packed.size()) + ">>stream\n" + packed + "\nendstream";
    };
    std::string file = MakePdf({"<</Type/Catalog/Pages<<>>/Data[2 0 R 3 0 R]>>", make(white), make(data)});
    // Shows that the file saves without complaint before it is damaged, the monotonous stream
    // included.
    WriteWhole(*OpenPdf(file), *FileOf(""), {});

    // Overwrites 1200 bytes from the middle of the packed numbers on. The size stays, so no offset
    // or length gives the damage away.
    std::fill_n(file.begin() + file.find(data) + data.size() / 2, 1200, '\0');
    auto const store = OpenPdf(file), target = ObjectStore::Create();
    EXPECT_FAILS(Damaged, WriteWhole(*store, *FileOf(""), {}));
    auto const merge = [&] {
      // Must be there before anything is brought over and last until that is done, so it stands
      // first in the block.
      NoLosses const noLosses(*store);
      // Object 3 has the overwritten data. Bringing it over must fail like saving, or the loss
      // would go into the other document.
      Import(*store, *target).Bring(store->FindByNumber(3));
    };
    EXPECT_FAILS(Damaged, merge());
    store->SuppressErrors(true);
    WriteWhole(*store, *FileOf(""), {});
  }
}

TEST(Repair, WhatWasSavedWithoutItsLostPartsIsWhole) {
  std::string const file = MakePdf({"<</Type/Catalog/Pages<<>>/Data 2 0 R/Lost 3 0 R>>", kStream});
  // Leaves "da" of the data and cuts off all behind, including the lists. Lost leads to an object
  // that was never there.
  auto const store = OpenPdf(file.substr(0, file.find("ta\nendstream")));
  EXPECT_FAILS(Damaged, WriteWhole(*store, *FileOf(""), {}));
  store->SuppressErrors(true);
  auto copy = FileOf("");
  SavedFile saved = WriteWhole(*store, *copy, {});
  // From here on the store works on the copy, which was written without the lost parts.
  store->MoveTo(std::move(copy), std::move(saved));
  // Errors count again, so the last save goes through only if the old losses no longer stick to
  // the store.
  store->SuppressErrors(false);
  WriteWhole(*store, *FileOf(""), {});
}

// A form that was filled in by appending, and then lost its end, would be handed on empty.
TEST(Repair, SavingMissesChangesThatWereCutOff) {
  auto const file = FileOf(Good());
  auto const whole = ObjectStore::Open(*file, Damage::Repair);
  PutEntry(whole->Catalog(), MakeAtom("City"), NewString({}, "Paris"));
  whole->ContinueAfterAppend(WriteChanges(*whole, *file, {}));
  // Takes away the end of what was appended. Everything in Good() lies before it and stays whole,
  // so the missing City and the refusal to save are the only signs.
  file->SetSize(file->Size() - 200);

  auto const store = ObjectStore::Open(*file, Damage::Repair);
  ExpectWhole(*store);
  EXPECT_FALSE(HasEntry(store->Catalog(), MakeAtom("City")));
  EXPECT_FAILS(Damaged, WriteWhole(*store, *FileOf(""), {}));
  store->SuppressErrors(true);
  WriteWhole(*store, *FileOf(""), {});
  store->SuppressErrors(false);
  // Writing and then telling the store about it belong together. Afterwards a full save passes
  // with errors no longer suppressed.
  store->ContinueAfterAppend(WriteChanges(*store, *file, {}));  // goes on from the state before
  WriteWhole(*store, *FileOf(""), {});
}

// As uploads in parts lose one: the lists still name what was there, but nothing leads to them.
TEST(Repair, SavingMissesAPieceFromAmidTheFile) {
  // Once with a table and once with a reference stream as the list.
  for (bool const isInStream : {false, true}) {
    WriteSettings settings;
    settings.referenceStream = isInStream;
    auto const file = FileOf("");
    WriteWhole(*OpenPdf(Good()), *file, settings);
    std::string bytes = BytesOf(*file);
    // The 7 stands for "endobj" and its line end. So start is the beginning of the object that has
    // the data, right behind the one before.
    size_t const data = bytes.find("data\n"), start = bytes.rfind("endobj", data) + 7;
    // Removes exactly this object. What lies behind moves forward, and the lists still give the
    // old places.
    bytes.erase(start, bytes.find("endobj", data) + 7 - start);
    auto const store = OpenPdf(bytes);
    EXPECT_FAILS(Damaged, WriteWhole(*store, *FileOf(""), {}));
    store->SuppressErrors(true);
    WriteWhole(*store, *FileOf(""), {});
  }
}

// Here all objects are there, and one of them lacks data.
TEST(Repair, SavingMissesAPieceOfData) {
  std::string const padding(1000, ' ');
  std::string const whole = MakePdf({"<</Type/Catalog/Pages<<>>/Data 2 0 R>>", Stream(padding + "data"), "(last)"});
  // 0 is the file unharmed, 10 a small difference from the given length, and 1000 takes all the
  // blanks.
  for (size_t const size : {0, 10, 1000}) {
    SCOPED_TRACE(size);
    std::string bytes = whole;
    // The length in the dictionary stays, and so do the offsets, which are now too large for what
    // lies behind.
    bytes.erase(bytes.find(padding), size);
    auto const store = OpenPdf(bytes);
    if (size < 1000) {  // as somebody who edits files by hand leaves them
      WriteWhole(*store, *FileOf(""), {});
    } else {
      EXPECT_FAILS(Damaged, WriteWhole(*store, *FileOf(""), {}));
    }
  }
}

// As programs leave them that stop amid writing over an older one: some of its objects are found, with the numbers of
// others.
TEST(Repair, SavingMissesWhatTheBeginningOfAnotherFileHasReplaced) {
  // The length of the name moves objects 3 to 5 and the lists: with 99 characters instead of 3
  // they lie 96 bytes further on.
  auto const make = [](std::string const& name) {
    return MakePdf({"<</Type/Catalog/Pages 2 0 R/All[3 0 R 4 0 R 5 0 R]>>", "<</Kids[]/Name(" + name + ")>>", "(first)",
                    "(second)", "(last)"});
  };
  std::string const old = make(std::string(99, 'o')), begun = make("new");
  size_t const rest = old.find("5 0 obj");
  std::string file = begun.substr(0, begun.find("5 0 obj"));
  // Fills up to where the older file has its object 5, so that its rest, with the lists, stands at
  // its old place.
  file.resize(rest, 'x');
  auto const store = OpenPdf(file + old.substr(rest)), target = ObjectStore::Create();
  auto const merge = [&] {
    NoLosses const noLosses(*store);
    Import(*store, *target).Bring(store->Catalog());
  };
  EXPECT_FAILS(Damaged, merge());
  EXPECT_FAILS(Damaged, WriteWhole(*store, *FileOf(""), {}));
  // Opened afresh, as the merge has already read from the other store. Saving must notice the loss
  // by itself.
  EXPECT_FAILS(Damaged, WriteWhole(*OpenPdf(file + old.substr(rest)), *FileOf(""), {}));
  store->SuppressErrors(true);
  WriteWhole(*store, *FileOf(""), {});
}

// Spoils one entry at a time and expects all three strings all the same. Objects 3 and 4 lie
// packed in object 5, whose length is in object 6, so an error in the entry for 5 or 6 reaches
// them too.
TEST(Repair, OneWrongEntryLosesNothingOfObjectStreams) {
  std::string const file =
      "%PDF-1.5\n1 0 obj<</Type/Catalog/Pages<<>>/All[2 0 R 3 0 R 4 0 R]>>endobj\n2 0 obj(two)endobj\n"
      "5 0 obj<</Type/ObjStm/N 2/First 10/Length 6 0 R>>stream\n3 0 4 8   (three) (four)\nendstream endobj\n"
      "6 0 obj 24 endobj\n";
  for (int const damaged : {2, 3, 5, 6}) {
    // An entry has four bytes: kind, two for the place, and one more. The wrong ones say free, an
    // object at place 0, and one at 9, where object 1 begins.
    for (std::string const& wrong : {std::string(4, '\0'), std::string("\1\0\0\0", 4), std::string("\1\0\11\0", 4)}) {
      std::string entries;
      for (int number = 0; number < 8; number++) {
        // A number that the file lacks gives npos, which with 1 added becomes 0. So 0 and 7 get an
        // entry that says free.
        size_t const place = file.find("\n" + std::to_string(number) + " 0 obj") + 1;
        if (number == damaged) {
          entries += wrong;
        } else if (number == 3 || number == 4) {
          // Kind 2: packed in object 5, with the index 0 for object 3 and 1 for object 4.
          entries += {'\2', '\0', '\5', static_cast<char>(number - 3)};
        } else {
          entries += {static_cast<char>(place ? 1 : 0), static_cast<char>(place >> 8), static_cast<char>(place), '\0'};
        }
      }
      std::string const bytes = file + "7 0 obj<</Type/XRef/W[1 2 1]/Size 8/Root 1 0 R/Length 32>>stream\n" + entries +
                                "\nendstream endobj startxref " + std::to_string(file.size()) + " %%EOF";
      auto const store = OpenPdf(bytes);
      QorObj const all = GetEntry(store->Catalog(), MakeAtom("All"));
      std::string found;
      for (int i = 0; i < 3; i++) {
        QorObj const item = GetItem(all, i);
        // Leaves out what isn't a reference to an object that was found, so a lost one shows as a
        // gap in the text.
        if (IsIndirect(item)) found += std::string(GetString(item)) + " ";
      }
      EXPECT_EQ("two three four ", found) << damaged << ": " << int(wrong[0]) << " " << int(wrong[2]);
      auto const changed = FileOf(bytes);
      WriteChanges(*store, *changed, {});
      // Appended changes must leave a file that reads the same as the store does now.
      EXPECT_EQ(GraphOf(*store), GraphOf(*ObjectStore::Open(*changed, Damage::Repair)));
    }
  }
}

// Cross-reference data are read where they are needed, so that damage may show itself late.
class LateDamage : public testing::Test {
 protected:
  static constexpr int kObjects = 3000;

  // The catalog leads to all strings, each of which begins with its own number. Opening must
  // notice nothing yet, or the tests wouldn't be about late damage.
  LateDamage() {
    std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R/All["};
    for (int i = 3; i <= kObjects; i++) objects[0] += std::to_string(i) + " 0 R ";
    objects[0] += "]>>";
    objects.push_back("<</Type/Pages/Count 0/Kids[]>>");
    for (int i = 3; i <= kObjects; i++) objects.push_back("(" + std::to_string(i) + std::string(200, 'x') + ")");
    bytes = MakePdf(objects);
    // Lines of the table have 20 bytes, so this hits the one for object 2500. The text has ten
    // characters, like the offset it replaces, and nothing moves.
    bytes.replace(bytes.find("0000000000 65535 f") + 20 * 2500, 10, "not a line");
    file = FileOf(bytes);
    store = ObjectStore::Open(*file, Damage::Repair);
    EXPECT_FALSE(store->Facts().wasRepaired);
  }

  // Compares the first five characters, number and filling: "3xxxx" for object 3, "2500x" for
  // object 2500. So an object counts as lost also when another one stands in its place. Reading
  // them all also meets the damaged line.
  static int CountLost(ObjectStore& store) {
    QorObj const all = GetEntry(store.Catalog(), MakeAtom("All"));
    int lost = 0;
    for (int i = 3; i <= kObjects; i++) {
      lost += GetString(GetItem(all, i - 3)).substr(0, 5) != (std::to_string(i) + "xxxxx").substr(0, 5);
    }
    return lost;
  }

  std::string bytes;
  // Stands before the store, which reads from it, so that it is destroyed after it.
  std::unique_ptr<File> file;
  std::unique_ptr<ObjectStore> store;
};

// Nothing has been read since opening, so the save itself has to come upon the damaged line and
// deal with it.
TEST_F(LateDamage, SavingAtOnceLosesNothing) {
  auto const copy = std::make_unique<File>(MemoryFileSystem(), nullptr, FileOpenMode::Create);
  WriteWhole(*store, *copy, {});
  EXPECT_EQ(0, CountLost(*ObjectStore::Open(*copy, Damage::Refuse)));
}

TEST_F(LateDamage, ChangesCanBeAppendedWhateverHasBeenRead) {
  for (bool const isRead : {false, true}) {
    auto const changed = FileOf(bytes);
    auto const opened = ObjectStore::Open(*changed, Damage::Repair);
    // Makes the store meet the damage before the change. In the other round it is still unnoticed
    // when the change is written.
    if (isRead) CountLost(*opened);
    PutEntry(opened->Catalog(), MakeAtom("New"), NewInteger({}, 1));
    opened->ContinueAfterAppend(WriteChanges(*opened, *changed, {}));
    // Appending must leave every byte of the file as it was, the damaged line included.
    EXPECT_EQ(bytes, BytesOf(*changed).substr(0, bytes.size()));
    auto const saved = ObjectStore::Open(*changed, Damage::Repair);
    EXPECT_EQ(0, CountLost(*saved));
    EXPECT_EQ(1, GetInteger(GetEntry(saved->Catalog(), MakeAtom("New"))));
    // The store that wrote the changes must go on as well as one that opens the result.
    EXPECT_EQ(0, CountLost(*opened));
  }
}

TEST_F(LateDamage, AFileThatCannotBeReadForAWhileIsSearchedAgain) {
  // Taken while the file is whole. Object 3000 is the last one and lies in the half that goes
  // next.
  QorObj const last = GetItem(GetEntry(store->Catalog(), MakeAtom("All")), kObjects - 3);
  file->SetSize(bytes.size() / 2);
  EXPECT_FAILS(FileNotReadable, GetString(last));
  // Asked twice, since the first failure must not be remembered as if the object were missing.
  EXPECT_FAILS(FileNotReadable, GetString(last));
  // Puts back the whole file, after which nothing may be lost, object 2500 included.
  file->Write(0, bytes.data(), bytes.size());
  EXPECT_EQ(0, CountLost(*store));
}

TEST(Repair, WhatIsNoPdfIsRefused) {
  EXPECT_FAILS(NotPdf, OpenPdf(""));
  // Words that occur in a PDF don't make one when the header is missing.
  EXPECT_FAILS(NotPdf, OpenPdf("<html><body>trailer object stream</body></html>"));
  // With a header but no catalog it is a PDF that can't be repaired, hence another error.
  EXPECT_FAILS(Damaged, OpenPdf("%PDF-1.4\n1 0 obj <</Type/Font>> endobj"));
}

// A newer catalog, which a table leaves to a list for those who can read object streams.
TEST(Repair, NothingBehind2GBIsMissed) {
  std::string const path = testing::TempDir() + "large.pdf", old = MakePdf({"<</Type/Catalog/Note(old)>>"});
  std::unique_ptr<File> const file = File::OpenOnDisk(path, FileOpenMode::Write | FileOpenMode::Create);
  std::remove(path.c_str());  // it goes with the last who has it open
  file->Write(0, old.data(), old.size());
  // Just beyond what a signed 32-bit number holds. All new parts lie from here on, and the gap
  // before them is not written.
  uint64_t const start = uint64_t{1} << 31;
  std::string more;
  // Answers where the text will lie in the file, for the parts that follow to refer to. So a part
  // must be added before the one that names it.
  auto const add = [&](std::string const& text) {
    more += text;
    return start + more.size() - text.size();
  };
  auto const line = [](uint64_t place) {
    std::string const digits = std::to_string(place);
    return std::string(10 - digits.size(), '0') + digits + " 00000 n \n";
  };
  uint64_t const pack =
      add("2 0 obj<</Type/ObjStm/N 1/First 4/Length 32>>stream\n1 0 <</Type/Catalog/Note(new)>>\n"
          "endstream endobj\n");
  // The one record is for object 1 and says: kind 2, in object 2, index 0. That is the new
  // catalog.
  uint64_t const list = add("3 0 obj<</Type/XRef/W[1 1 1]/Index[1 1]/Size 4/Length 3>>stream\n" +
                            std::string("\2\2\0", 3) + "\nendstream endobj\n");
  // Names objects 2 and 3 but not 1. Whoever skips XRefStm and goes straight on to Prev finds the
  // old catalog.
  uint64_t const table = add("xref\n2 2\n" + line(pack) + line(list) + "trailer<</Size 4/Root 1 0 R/Prev " +
                             std::to_string(old.find("xref")) + "/XRefStm " + std::to_string(list) + ">>\n");
  add("startxref\n" + std::to_string(table) + "\n%%EOF\n");
  file->Write(start, more.data(), more.size());
  // Damage is refused, so no search can make up for an offset that was read wrongly.
  std::unique_ptr<ObjectStore> const store = ObjectStore::Open(*file, Damage::Refuse);
  EXPECT_EQ("new", GetString(GetEntry(store->Catalog(), MakeAtom("Note"))));
}

TEST(Repair, HugeNumbersTakeNoRoom) {
  // Both numbers are close to the largest that 31 bits hold. Room made for as many entries would
  // take gigabytes.
  std::string file = MakePdf({"<</Type/Catalog/Pages 2147483646 0 R>>"}, "/Root 1 0 R/Size 2147483647");
  auto const store = OpenPdf(file);
  EXPECT_LT(store->EntryCount(), 10000u);
  EXPECT_TRUE(IsNull(GetEntry(store->Catalog(), MakeAtom("Pages"))));
  QorObj const object = NewInteger(store->Handle(), 1, Indirect::Yes);
  // A new object must not take its number from the claimed size, either.
  EXPECT_LT(GetNumber(object), 10000);
}

// ---- Small files that ask for very much -----------------------------------------------------------------------------

// A file with object streams, whose objects it calls 1, 2, … The catalog comes first.
class PackedPdf {
 public:
  PackedPdf() { Add("<</Type/Catalog/Pages<</Kids[]>>>>"); }

  // The place must be noted before the text is added, as it is the size so far. Each object adds
  // one record, so that records and numbers keep step.
  int32_t Add(std::string const& object) {
    AddRecord(1, file_.size());
    file_ += std::to_string(++count_) + " 0 obj" + object + " endobj\n";
    return count_;
  }

  // Answers the number of the one object in it.
  int32_t AddStream(std::string const& object, std::string const& entries,
                    std::string (*encode)(std::string_view, int)) {
    // The stream takes the next number and its object the one after. With the catalog alone in the
    // file they are 2 and 3, and the text begins with "3 0 ".
    std::string const head = std::to_string(count_ + 2) + " 0 ";
    // First is the length before packing. The further entries follow its digits directly and so
    // must begin with a slash.
    int32_t const stream = Add("<</Type/ObjStm/N 1/First " + std::to_string(head.size()) + entries + ">>stream\n" +
                               (encode ? encode(head + object, 6) : head + object) + "\nendstream");
    // For an object in a stream the place is the number of that stream, and the index stays 0.
    AddRecord(2, static_cast<size_t>(stream));
    return ++count_;
  }

  // The list takes the next number but has no record of itself, so Size covers 0 up to the last
  // object added.
  std::string Finish() {
    size_t const place = file_.size();
    return file_ + std::to_string(count_ + 1) + " 0 obj<</Type/XRef/Root 1 0 R/W[1 4 2]/Size " +
           std::to_string(count_ + 1) + "/Length " + std::to_string(records_.size()) + ">>stream\n" + records_ +
           "\nendstream endobj startxref " + std::to_string(place);
  }

 private:
  // Seven bytes, as W[1 4 2] says: the kind, the place with its highest byte first, and two zeros.
  void AddRecord(char kind, size_t place) {
    records_ += {kind, char(place >> 24), char(place >> 16), char(place >> 8), char(place), 0, 0};
  }

  // The records begin with an empty one for object 0, so that the record at n belongs to object n.
  std::string file_ = "%PDF-1.5\n", records_ = std::string(7, '\0');
  int32_t count_ = 0;
};

TEST(HostileFiles, ObjectStreamsDoNotFillTheMemory) {
  PackedPdf file;
  std::string room = " ";
  // Three million bytes behind the number 7. They pack to very little but have to be unpacked to
  // get at the number.
  for (int i = 0; i < 1'500'000; i++) room += "[]";
  int32_t const first = file.AddStream("7" + room, "/Filter/FlateDecode", Deflate);
  int32_t last = 0;
  for (int i = 0; i < 4; i++) last = file.AddStream("7" + room, "/Filter/FlateDecode", Deflate);
  auto const store = OpenPdf(file.Finish());
  store->SuppressErrors(true);
  // Steps by two, as streams and their objects alternate: here 3, 5, 7 and 9, with 11 as the last.
  for (int32_t number = first; number < last; number += 2) EXPECT_EQ(7, GetInteger(store->FindByNumber(number)));
  // What does not fit is there all the same, and nobody may save the rest without it.
  EXPECT_FAILS(MemoryLimit, GetInteger(store->FindByNumber(last)));
  // Reaching the limit must not cost what was read before.
  EXPECT_EQ(7, GetInteger(store->FindByNumber(first)));
}

// Two bytes of text become sixty in memory.
TEST(HostileFiles, NorDoTheObjectsInThem) {
  PackedPdf file;
  std::string strings = "[";
  // Ten million bytes of text, so by the rate given above some 300 million in memory.
  for (int i = 0; i < 5'000'000; i++) strings += "()";
  int32_t const array = file.AddStream(strings + "]", "/Filter/FlateDecode", Deflate);
  auto const store = OpenPdf(file.Finish());
  // The limit shows when the array is read, not when the file is opened.
  EXPECT_FAILS(MemoryLimit, CountItems(store->FindByNumber(array)));
}

TEST(HostileFiles, CrossReferenceStreamsNameNoMoreThanThereIs) {
  std::string const head = "%PDF-1.5\n1 0 obj<</Type/Catalog/Pages<<>>>>endobj\n";
  std::string records;
  // Every record says kind 1 and place 9, where the catalog begins. So two million numbers claim
  // the same few bytes.
  for (int i = 0; i < 2'000'000; i++) records += std::string("\1\0\0\0\x9", 5);
  records = Deflate(records);
  auto const store = OpenPdf(head + "2 0 obj<</Type/XRef/Root 1 0 R/W[1 4 0]/Index[1 2000000]/Size 2000001" +
                             "/Filter/FlateDecode/Length " + std::to_string(records.size()) + ">>stream\n" + records +
                             "\nendstream endobj startxref " + std::to_string(head.size()));
  EXPECT_TRUE(IsDictionary(store->Catalog()));
  // Most of the claimed entries must be dropped, since so small a file can't hold that many
  // objects.
  EXPECT_GT(10000u, store->EntryCount());
}

TEST(HostileFiles, ChainsEndBeforeTheStack) {
  constexpr int kLong = 30000;
  PackedPdf file;
  // Object streams, each of which has its length in the next one.
  int32_t first = 0;
  for (int i = 0; i < kLong; i++) {
    // The stream at i has number 2i + 2 and its object 2i + 3, so 2i + 5 is the object in the next
    // stream. The first length, for instance, is in object 5. Reading one length thus asks for the
    // next, 30000 deep.
    int32_t const object = file.AddStream("25", "/Length " + std::to_string(2 * i + 5) + " 0 R", nullptr);
    if (!first) first = object;
  }
  std::string filters;
  // As many filters in a row, each of which would read from the one before.
  for (int i = 0; i < kLong; i++) filters += "/AHx";
  int32_t const filtered = file.Add("<</Filter[" + filters + "]/Length 3>>stream\n41>\nendstream");
  auto const store = OpenPdf(file.Finish());
  EXPECT_FALSE(store->Facts().wasRepaired);
  // The long chain must be broken off without losing the object or calling the file repaired.
  EXPECT_EQ(25, GetInteger(store->FindByNumber(first)));
  // So many filters are refused when the stream is opened, before any data are read through them.
  EXPECT_FAILS(Damaged, OpenStream(store->FindByNumber(filtered), StreamMode::Decoded));
}

}  // namespace
