// Handles, and what changes through them.
#include <malloc.h>

#include <map>
#include <random>
#include <thread>

#include "engine/api/qor.h"
#include "engine/base/atom.h"
#include "engine/base/thread.h"
#include "engine/objects/image_data.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

Atom const kA = MakeAtom("A"), kB = MakeAtom("B"), kPages = MakeAtom("Pages");

// Object 2 holds a dictionary, an array and a string nested directly in each other, while 3 and 4
// are objects of their own. The tests use this to tell apart what goes with its container and what
// does not.
std::unique_ptr<ObjectStore> Example() {
  return OpenPdf(
      MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[]/A<</B[0.5 (s)]>>>>", "[1/ABCDEF+Times 3]", "42"}));
}

TEST(Handles, ReadAsNullOnceTheirObjectIsGone) {
  auto store = Example();
  QorObj const pages = GetEntry(store->Catalog(), kPages), inner = GetEntry(pages, kA);
  QorObj const text = GetItem(GetEntry(inner, kB), 1), number = GetItem(store->FindByNumber(3), 0);
  // Destroying the dictionary takes what lies in it along, so the string two levels down is gone
  // too. Reading such a handle gives null, changing or opening it fails, and destroying it or
  // removing an entry from it again does nothing.
  Destroy(inner);
  for (QorObj const gone : {inner, text}) {
    EXPECT_TRUE(IsNull(gone));
    EXPECT_FAILS(NoObjectStore, GetStore(gone));
    EXPECT_FAILS(BadObject, PutEntry(gone, kA, number));
    EXPECT_FAILS(BadObject, OpenStream(gone, StreamMode::Stored));
    Destroy(gone);
    RemoveEntry(gone, kA);
  }
  EXPECT_FALSE(HasEntry(pages, kA));

  Destroy(pages);
  EXPECT_EQ(0, GetNumber(pages));
  // The catalog still has a reference to the destroyed object, but an entry that leads to nothing
  // counts as no entry.
  EXPECT_FALSE(HasEntry(store->Catalog(), kPages));
  // A new object of the same kind does not bring the old one back.
  QorObj const next = NewDictionary(store->Handle(), Indirect::Yes);
  EXPECT_TRUE(IsNull(pages));
  EXPECT_NE(pages, next);

  // This number lies in object 3, which none of the above touched, so it stays readable until the
  // store closes.
  EXPECT_EQ(1, GetInteger(number));
  QorDoc const handle = store->Handle();
  store.reset();
  for (QorObj const gone : {number, next}) EXPECT_TRUE(IsNull(gone));
  EXPECT_EQ(nullptr, ObjectStore::Find(handle));
  EXPECT_FAILS(BadObject, NewArray(handle));
}

TEST(Handles, StayTheSameHoweverOftenTheyAreAskedFor) {
  auto const store = Example();
  QorObj const pages = GetEntry(store->Catalog(), kPages);
  QorObj const array = GetEntry(GetEntry(pages, kA), kB), text = GetItem(array, 1);
  // The lookups above have already made the handles, so a million more may add next to nothing to
  // the bytes in use. Handles made anew each time would show here and would also break the
  // comparisons.
  size_t const before = mallinfo2().uordblks;
  for (int i = 0; i < 1000000; i++) {
    ASSERT_EQ(text, GetItem(array, 1));
    ASSERT_EQ(array, GetEntry(GetEntry(pages, kA), kB));
  }
  EXPECT_LT(mallinfo2().uordblks, before + 1000);
  EXPECT_FALSE(store->IsChanged());
}

TEST(Handles, OfNumbersLeaveNothingBehind) {
  std::string numbers;
  for (int i = 0; i < 30000; i++) numbers += std::to_string(i) + (i % 2 ? ".25 " : " ");
  auto const store = OpenPdf(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "[" + numbers + "]"}));
  QorObj const array = store->FindByNumber(2);
  // Counting the items reads the array before memory is measured, so that parsing it does not show
  // as growth.
  ASSERT_EQ(30000, CountItems(array));
  size_t const before = mallinfo2().uordblks;
  double sum = 0;
  for (int i = 0; i < 30000; i++) sum += GetDouble(GetItem(array, i));
  // The whole parts 0 to 29999 add up to 29999 * 15000, and each of the 15000 odd ones brings
  // another quarter. Quarters are exact in binary, so the sum can be compared without a tolerance.
  EXPECT_EQ(29999.0 * 15000 + 15000 * 0.25, sum);
  EXPECT_EQ(before, mallinfo2().uordblks);
}

TEST(Handles, OfTextsLieInOneContainer) {
  auto const store = Example();
  QorObj const array = GetEntry(GetEntry(GetEntry(store->Catalog(), kPages), kA), kB),
               other = NewArray(store->Handle());
  QorObj const text = GetItem(array, 1);
  // The string already lies in array, so other gets a copy. That is why destroying the original
  // leaves null in its place in array while other still has its text.
  InsertItem(other, 0, text);
  Destroy(text);
  PutItem(array, 2, NewReal({}, "123456.789"));
  for (int32_t const number : {0, 2}) Destroy(GetItem(array, number));  // does nothing, however long they are
  EXPECT_EQ("[0.5 null 123456.789]", TextOf(array));
  EXPECT_EQ("[(s)]", TextOf(other));
}

TEST(Handles, ShowEveryChange) {
  auto const store = Example();
  QorObj const pages = GetEntry(store->Catalog(), kPages), array = GetEntry(GetEntry(pages, kA), kB);
  QorObj const text = GetItem(array, 1);
  SetHex(text, true);
  InsertItem(array, 1, NewName({}, kB));
  // After the insertion the array has three items, so putting one at 5 fills places 3 and 4 with
  // null.
  PutItem(array, 5, NewInteger({}, 7));
  EXPECT_EQ("<</Kids[]/A<</B[0.5/B<73>null null 7]>>>>", TextOf(pages));
  // The string, the array and the dictionary around them all lie in object 2, so every change so
  // far is put down to that one entry.
  ASSERT_EQ(1u, store->ChangedEntries().size());
  EXPECT_EQ(2u, store->NumberOf(store->ChangedEntries()[0]));

  EXPECT_FAILS(BadIndex, PutItem(array, -1, text));
  EXPECT_FAILS(BadIndex, PutItem(array, 200000, text));
  // The array has six items now. An insertion at 6 would append, so 7 is the first place that is
  // refused.
  EXPECT_FAILS(BadIndex, InsertItem(array, 7, text));
  EXPECT_FAILS(BadArgument, PutItem(array, 0, GetEntry(pages, kA)));  // it would lie in itself

  // What is taken out lives on for whoever has it, and can be put elsewhere.
  RemoveItem(array, 2);
  EXPECT_EQ("s", GetString(text));
  PutEntry(pages, kB, text);
  EXPECT_EQ(text, GetEntry(pages, kB));
  // The same when it is put where it is.
  PutEntry(pages, kB, text);
  EXPECT_EQ(text, GetEntry(pages, kB));
  // The string lies in pages by now, so the array gets a copy with a handle of its own. That
  // handle is fetched and put back where it is, which must keep it and not make yet another copy.
  PutItem(array, 0, text);
  QorObj const item = GetItem(array, 0);
  PutItem(array, 0, item);
  EXPECT_EQ(item, GetItem(array, 0));
  // But what lies elsewhere is copied.
  PutEntry(store->Catalog(), kB, text);
  EXPECT_NE(text, GetEntry(store->Catalog(), kB));
  EXPECT_TRUE(AreEqual(text, GetEntry(store->Catalog(), kB)));
}

TEST(Handles, OfNoDocumentJoinTheDocumentTheyArePutInto) {
  auto const store = Example();
  QorObj const outer = NewDictionary({}), inner = NewArray({}), text = NewString({}, "s"),
               real = NewReal({}, "1.23456789012");
  PutItem(inner, 0, text);
  PutItem(inner, 1, real);
  PutEntry(outer, kA, inner);
  EXPECT_FAILS(NoObjectStore, GetStore(inner));
  // An indirect object needs a number, and only a document can give one, so this fails while the
  // loose objects above can do without.
  EXPECT_FAILS(NoObjectStore, NewArray({}, Indirect::Yes));
  uint32_t const hash = GetHash(inner);

  // Putting in the outer dictionary brings everything within it into the document. The handles
  // stay valid and the hash stays the same, so whoever kept either need not fetch it again.
  PutEntry(store->Catalog(), kA, outer);
  for (QorObj const object : {outer, inner, text, real}) EXPECT_EQ(store->Handle(), GetStore(object));
  EXPECT_EQ(hash, GetHash(inner));
  // The string already lies in this array at 0, so a copy is appended and the text shows it twice.
  PutItem(inner, 2, text);
  EXPECT_EQ("<</Type/Catalog/Pages 2 0 R/A<</A[(s)1.23456789012(s)]>>>>", TextOf(store->Catalog()));

  // A loose container joins the document of what is put into it.
  QorObj const list = NewArray({}), holder = NewDictionary({});
  PutEntry(holder, kA, list);
  // The list lies in holder when it receives an object of the document, so the document must be
  // passed outwards too. Otherwise holder would belong to none while containing something that
  // does.
  PutItem(list, 0, GetEntry(store->Catalog(), kPages));
  EXPECT_EQ("<</A[2 0 R]>>", TextOf(holder));
  EXPECT_EQ(store->Handle(), GetStore(holder));
}

TEST(Handles, LooseObjectsOfClosedDocumentsLeaveNothingBehind) {
  auto const fill = [] {
    auto const store = Example();
    QorObj const list = NewArray(store->Handle());
    for (int i = 0; i < 10000; i++) PutItem(list, i, NewString({}, "text"));
  };
  // The first rounds let memory that is kept for reuse reach its size before measuring. The 50
  // rounds after them make 500000 strings, so the limit allows two bytes for each.
  for (int i = 0; i < 5; i++) fill();
  size_t const before = mallinfo2().uordblks;
  for (int i = 0; i < 50; i++) fill();
  EXPECT_LT(mallinfo2().uordblks, before + 1000000);  // a leak would be four times that
}

TEST(Handles, CompareByValueOrIdentity) {
  auto const store = Example();
  QorDoc const doc = store->Handle();
  QorObj const answer = store->FindByNumber(4), list = store->FindByNumber(3);
  // Direct numbers, strings and names compare by value, wherever they come from. Containers and
  // indirect objects compare by identity: two empty arrays differ, and so do object 4 and a direct
  // 42. An integer and a real differ even when both are one, and a missing object equals the null
  // handle.
  struct {
    QorObj a, b;
    bool areEqual;
  } const cases[] = {
      {NewInteger({}, 1), GetItem(list, 0), true},
      {NewReal(doc, "1.0"), NewReal(doc, "1.000000000"), true},
      {NewReal(doc, "1.0"), NewInteger(doc, 1), false},
      {NewString(doc, "a"), NewString({}, "a"), true},
      {NewName(doc, kA), NewName({}, kA), true},
      {GetItem(list, 1), NewName(doc, MakeAtom("ABCDEF+Times")), true},
      {QorObj(), store->FindByNumber(99), true},
      {answer, NewInteger(doc, 42), false},
      {list, list, true},
      {NewArray(doc), NewArray(doc), false},
  };
  for (auto const& row : cases) {
    EXPECT_EQ(row.areEqual, AreEqual(row.a, row.b));
    EXPECT_EQ(row.areEqual, Compare(row.a, row.b) == 0);
    // Swapping the sides must negate the result, or sorting by Compare would depend on the order
    // of its arguments.
    EXPECT_EQ(Compare(row.a, row.b), -Compare(row.b, row.a));
    // Equal objects must have equal hashes, or a hash table would miss them. Unequal ones may
    // share a hash, so that is not checked.
    EXPECT_TRUE(!row.areEqual || GetHash(row.a) == GetHash(row.b));
  }
}

TEST(Handles, BelongToTheirThread) {
  auto const store = Example();
  QorObj const catalog = store->Catalog();
  // A handle means nothing on another thread, even to one that has started the engine for itself.
  // The document opened there is built from the same bytes, and still its catalog must not compare
  // equal to this one.
  std::thread([&] {
    ASSERT_EQ(0, StartEngine());
    EXPECT_TRUE(IsNull(catalog));
    auto const other = Example();
    EXPECT_TRUE(IsDictionary(other->Catalog()));
    EXPECT_NE(catalog, other->Catalog());
    EndThread();
  }).join();
  EXPECT_TRUE(IsDictionary(catalog));
}

TEST(Dictionaries, StayFastAndOrderedWithManyEntries) {
  auto const store = Example();
  QorObj const dictionary = NewDictionary(store->Handle());
  constexpr int kMany = 50000;
  auto const key = [](int i) { return MakeAtom("Key" + std::to_string(i)); };
  for (int i = 0; i < kMany; i++) PutEntry(dictionary, key(i), NewInteger({}, i));
  for (int i = 0; i < kMany; i += 2) RemoveEntry(dictionary, key(i));
  for (int i = 0; i < kMany; i++) ASSERT_EQ(i % 2 ? i : 0, GetInteger(GetEntry(dictionary, key(i))));
  // One key comes and goes 50000 times. Whatever a removal leaves behind must be used again or
  // cleared away, or lookups would slow down and the remaining odd keys could get lost.
  for (int i = 0; i < kMany; i++) {
    PutEntry(dictionary, key(0), NewInteger({}, i));
    RemoveEntry(dictionary, key(0));
  }
  for (int i = 1; i < kMany; i += 2) ASSERT_EQ(i, GetInteger(GetEntry(dictionary, key(i))));
  std::string last;
  int count = 0;
  EnumerateEntries(dictionary, [&](QorObj name, QorObj value) {
    std::string const text(AtomText(GetName(name)));
    // Names come in strict order of their text, not of insertion or number, so Key11 comes before
    // Key3. The strictness also shows that no name comes twice.
    EXPECT_LT(last, text);
    last = text;
    // Removing the current entry must disturb neither the walk nor the value already handed over.
    // Returning false at the thousandth ends the walk with 24000 of the 25000 entries left.
    RemoveEntry(dictionary, GetName(name));
    EXPECT_FALSE(IsNull(value));
    return ++count < 1000;
  });
  EXPECT_EQ(1000, count);
}

// Few enough that there is little room between them, and many that come and go.
TEST(Dictionaries, FindKeysWhosePlacesCollide) {
  auto const store = Example();
  QorObj const dictionary = NewDictionary(store->Handle());
  std::minstd_rand random(3);
  std::map<Atom, int32_t> expected;
  for (int32_t i = 1; i < 20000; i++) {
    // With just 100 names for almost 20000 steps, each is added, replaced and removed many times.
    // The fixed seed makes a failure repeat.
    Atom const key = MakeAtom("Colliding" + std::to_string(random() % 100));
    if (random() % 3) {
      PutEntry(dictionary, key, NewInteger({}, expected[key] = i));
    } else {
      RemoveEntry(dictionary, key);
      expected.erase(key);
    }
    if (i % 10) continue;
    for (auto const& [name, value] : expected) ASSERT_EQ(value, GetInteger(GetEntry(dictionary, name)));
  }
}

TEST(InfoDictionary, IsMadeWithoutAChange) {
  auto const store = Example();
  // The file has no such dictionary, so asking makes one, and asking again gives the same. It does
  // not count as a change until something is written to it; then the trailer counts as changed as
  // well.
  QorObj const info = store->InfoDictionary();
  EXPECT_EQ(info, store->InfoDictionary());
  EXPECT_FALSE(store->IsChanged());
  PutEntry(info, kA, NewInteger({}, 1));
  ASSERT_EQ(2u, store->ChangedEntries().size());
  EXPECT_EQ(0u, store->ChangedEntries()[0]);  // the trailer, which names it
}

// ---- Between documents ----------------------------------------------------------------------------------------------

std::unique_ptr<ObjectStore> Source() {
  return OpenPdf(MakePdf({"<</Type/Catalog/Pages 2 0 R/A 4 0 R/B 5 0 R>>", "<</Type/Pages/Kids[3 0 R]>>",
                          "<</Type/Page/Parent 2 0 R>>", "<</Font 6 0 R/P 3 0 R/Back 4 0 R>>", "[6 0 R 7 0 R]",
                          "<</Type/Font/Next 7 0 R>>", "<</Length 4>>\nstream\ndata\nendstream"}));
}

TEST(Import, CopiesEveryObjectOnce) {
  auto const source = Source(), target = Example();
  QorObj const a = GetEntry(source->Catalog(), kA), b = GetEntry(source->Catalog(), kB);
  // P is absent from the copy because it names a page that was not mapped to one in the target.
  // Without this, copying one object could pull in the page and, through Parent, the whole tree.
  EXPECT_EQ("<</Font 7 0 R/Back 6 0 R>>", TextOf(Copy(a, target->Handle(), Indirect::Yes)));
  EXPECT_EQ("[7 0 R 8 0 R]", TextOf(Copy(b, target->Handle(), Indirect::No)));
  EXPECT_EQ("data", ReadAll(*OpenStream(target->FindByNumber(8), StreamMode::Decoded)));
  // A new copy on every call, with what it leads to shared, except for what leads back to it.
  EXPECT_EQ("<</Font 7 0 R/Back 9 0 R>>", TextOf(Copy(a, target->Handle(), Indirect::Yes)));

  // What has changed on either side since is copied anew, and so is all that leads there.
  PutEntry(source->FindByNumber(7), kA, NewInteger({}, 1));
  EXPECT_EQ("[10 0 R 11 0 R]", TextOf(Copy(b, target->Handle(), Indirect::No)));
  PutEntry(target->FindByNumber(10), kA, NewInteger({}, 1));
  EXPECT_EQ("[12 0 R 11 0 R]", TextOf(Copy(b, target->Handle(), Indirect::No)));
}

// Letters that one program has made have the same fonts and profiles, each in its own file.
TEST(Import, BringsEqualFontsAndProfilesOnce) {
  std::string const data(600, 'a'), alternate = "/N 3/Alternate 3 0 R";
  struct {
    char const* what;
    std::string key, entries, data, third, newData, newThird;
    bool isShared;
  } const cases[] = {
      {"font", "FontFile2", "", data, "null", data, "null", true},
      {"other font", "FontFile2", "", data, "null", data + "b", "null", false},
      {"profile", "Profile", alternate, data, "[/Lab 1]", data, "[/Lab 1]", true},
      {"profile with another alternate", "Profile", alternate, data, "[/Lab 1]", data, "[/Lab 2]", false},
      {"picture, which programs replace in place", "Image", "/Subtype/Image", data, "null", data, "null", false},
      {"content, which programs change in place", "Contents", "", data, "null", data, "null", false},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.what);
    auto const target = Example();
    auto const bring = [&](std::string const& bytes, std::string const& third) {
      auto const source =
          OpenPdf(MakePdf({"<</Type/Catalog/A<</" + test.key + " 2 0 R>>>>", Stream(bytes, test.entries), third}));
      return GetEntry(Copy(GetEntry(source->Catalog(), kA), target->Handle(), Indirect::No), MakeAtom(test.key));
    };
    QorObj const first = bring(test.data, test.third);
    // Each call opens a source of its own and closes it on return, so sharing has to rest on what
    // the objects contain. For indirect objects AreEqual means the same object, so it tells
    // whether the second call brought a new one.
    EXPECT_EQ(test.isShared, AreEqual(first, bring(test.newData, test.newThird)));
    PutEntry(first, kA, NewInteger({}, 1));  // it is another one now
    EXPECT_FALSE(AreEqual(first, bring(test.data, test.third)));
  }
}

TEST(Import, MapsPages) {
  auto const source = Source(), target = Example();
  QorObj const a = GetEntry(source->Catalog(), kA);
  for (int number : {2, 3}) {
    Import import(*source, *target);
    import.Map(source->FindByNumber(3), target->FindByNumber(number));
    std::string const text = TextOf(import.Copy(a, Indirect::No));
    EXPECT_EQ("<</Font 6 0 R/P " + std::to_string(number) + " 0 R", text.substr(0, 21));
  }
}

TEST(Import, LeavesNothingBehindWhenItFails) {
  // Object 2 is sound but 3 is cut off, and refusing damage turns that into an error in the middle
  // of the copy. The target must then have its own four objects and no half of the import.
  auto const source = OpenPdf(MakePdf({"<</Type/Catalog/A[2 0 R 3 0 R]>>", "<<>>", "[1"}), Damage::Refuse);
  auto const target = Example();
  EXPECT_FAILS(Damaged, Copy(GetEntry(source->Catalog(), kA), target->Handle(), Indirect::Yes));
  EXPECT_EQ(4u, target->IndirectObjects().size());
}

// ---- Streams --------------------------------------------------------------------------------------------------------

TEST(Streams, AreStoredAsTheirFilterSays) {
  auto const store = Example();
  std::string const data(200000, 'x');
  QorObj const entries = NewDictionary({});
  PutEntry(entries, MakeAtom("Filter"), NewName({}, MakeAtom("FlateDecode")));
  PutEntry(entries, kA, NewInteger({}, 1));
  QorObj const stream = NewStream(store->Handle(), *ReadCopy(data), Encoding::ByFilter, entries);
  // The data are compressed on the way in, as the entries ask. GetStreamLength still gives the
  // 200000 bytes that went in, and the position is -1 since the data lie in no file.
  EXPECT_LT(ReadAll(*OpenStream(stream, StreamMode::Stored)).size(), 1000u);
  EXPECT_EQ(data, ReadAll(*OpenStream(stream, StreamMode::Decoded)));
  EXPECT_EQ(data.size(), GetStreamLength(stream));
  EXPECT_EQ(-1, GetStreamPosition(stream));

  QorObj const dictionary = GetStreamDictionary(stream);
  // Without new entries the old filter goes and the data are stored plain, while other entries
  // such as A stay. The dictionary handle fetched before shows the new state.
  ReplaceStreamData(stream, *ReadCopy(data + data), Encoding::ByFilter);
  EXPECT_EQ("<</A 1/Length 400000>>", TextOf(dictionary));
  EXPECT_EQ(data + data, ReadAll(*OpenStream(stream, StreamMode::Stored)));

  // Programs look for the parameters of listed filters in a list.
  PutEntry(entries, MakeAtom("Filter"), NewFromText("[/ASCIIHexDecode/FlateDecode]"));
  // One set of parameters is given for two filters. It goes to the last one, and null fills the
  // place of the first.
  ReplaceStreamData(stream, *ReadCopy(data), Encoding::ByFilter, entries, NewFromText("<</Predictor 12>>"));
  EXPECT_EQ("[null<</Predictor 12>>]", TextOf(GetEntry(dictionary, MakeAtom("DecodeParms"))));
  EXPECT_EQ(data, ReadAll(*OpenStream(stream, StreamMode::Decoded)));

  PutEntry(entries, MakeAtom("Filter"), NewName({}, MakeAtom("DCTDecode")));
  // The engine cannot encode this filter. The failure must come before the old data are given up,
  // which the unchanged length shows.
  EXPECT_FAILS(Unsupported, ReplaceStreamData(stream, *ReadCopy("new"), Encoding::ByFilter, entries));
  EXPECT_EQ(data.size(), GetStreamLength(stream));
}

// The data may look as if they ended earlier, as those of attached PDF files do.
TEST(Streams, EndWhereTheirFileSaysWhateverTheirEntriesSayLater) {
  std::string const data = "1 endstream endobj 2";
  auto const store = OpenPdf(MakePdf({"<</Pages 2 0 R>>", "<</Length 20>>\nstream\n" + data + "\nendstream"}));
  QorObj const stream = store->FindByNumber(2), copy = Copy(stream, store->Handle(), Indirect::Yes);
  for (QorObj const each : {stream, copy}) {
    // The extent of the data was settled by the 20 in the file, so a later Length of 1 must cut
    // off nothing, neither in the stream nor in its copy.
    PutEntry(each, MakeAtom("Length"), NewInteger({}, 1));
    EXPECT_EQ(data, ReadAll(*OpenStream(each, StreamMode::Stored)));
  }
}

TEST(Streams, ReachWhoeverDrawsThemAsImagesArePacked) {
  // Filters before the image filter are undone and the image filter itself is left to the decoder.
  // Thus hexadecimal 4142 arrives as AB, but stays 4142 where DCTDecode is the first filter. Short
  // names work as well as long ones.
  struct {
    char const *entries, *data;
    ImageFilter filter;
    char const* parameters;
  } const cases[] = {
      {"", "4142", ImageFilter::None, ""},
      {"/Filter/AHx", "AB", ImageFilter::None, ""},
      {"/Filter/DCTDecode", "4142", ImageFilter::Dct, ""},
      {"/Filter[/ASCIIHexDecode/CCITTFaxDecode]/DecodeParms[null 2 0 R]", "AB", ImageFilter::CcittFax, "<</K -1>>"},
      {"/F[/AHx/JBIG2]/DP[null<</JBIG2Globals 2 0 R>>]", "AB", ImageFilter::Jbig2, "<</JBIG2Globals 2 0 R>>"},
  };
  for (auto const& row : cases) {
    std::string const dictionary = "<</Length 4" + std::string(row.entries) + ">>";
    auto const store = OpenPdf(MakePdf({"<</Pages 2 0 R>>", "<</K -1>>", dictionary + "\nstream\n4142\nendstream"}));
    QorObj const stream = store->FindByNumber(3);
    for (bool const isInline : {false, true}) {
      ImageData const image = isInline ? OpenImageData(GetStreamDictionary(stream), "4142") : OpenImageData(stream);
      EXPECT_EQ(row.data, ReadAll(*image.reader)) << row.entries;
      EXPECT_EQ(row.filter, image.filter) << row.entries;
      // The parameters are those of the image filter, taken from its place in the list. A
      // reference in that place is followed, while one within them, such as the globals, stays a
      // reference.
      EXPECT_EQ(row.parameters, IsNull(image.parameters) ? "" : TextOf(image.parameters)) << row.entries;
    }
    EXPECT_EQ(row.data, ReadAll(*OpenStream(stream, StreamMode::Decoded)));
    if (row.filter == ImageFilter::None) continue;
    // A decoder that says what it was given.
    ImageDecoder const before = SetImageDecoder([](ImageData data, QorObj image) {
      return ReadCopy(std::to_string(GetNumber(image)) + ReadAll(*data.reader));
    });
    EXPECT_EQ("3" + std::string(row.data), ReadAll(*OpenStream(stream, StreamMode::FullyDecoded)));
    SetImageDecoder(before);
  }
}

TEST(Streams, StayReadableWithoutTheirDocument) {
  std::string const data(100000, 'y');
  std::string const bytes =
      MakePdf({"<</Type/Catalog/Pages 1 0 R>>", "<</Length 100000>>\nstream\n" + data + "\nendstream"});
  auto file = FileOf(bytes);
  auto store = ObjectStore::Open(*file, Damage::Repair);
  auto const reader = OpenStream(store->FindByNumber(2), StreamMode::Decoded);
  char first[10];
  // Ten bytes are read while everything is still open. The other 99990 must come after the store
  // and this file handle are gone, so the reader has to keep alive what it reads from.
  ASSERT_EQ(10u, reader->Read(first, 10));
  store.reset();
  file.reset();
  EXPECT_EQ(data.substr(10), ReadAll(*reader));
}

// ---- Slots ----------------------------------------------------------------------------------------------------------

TEST(ObjectSlots, AnswerAsCallersExpect) {
  ThrowErrors const errors;
  auto const store = OpenPdf(MakePdf({"<</Pages 2 0 R/A[1 -2.5 (x) /N]>>", "<<>>"}, "/Root 1 0 R/ID[(one)(two!)]"));
  QorDoc const doc = store->Handle();
  char const *instance, *permanent;
  int32_t instanceLength, permanentLength;
  EXPECT_EQ(1, Qor::GetFileIdentifier(doc, &instance, &permanent, &instanceLength, &permanentLength));
  // The second string of the ID is the instance and the first the permanent part, though the call
  // returns the instance first. The texts are built from pointer and length, without relying on a
  // closing zero.
  EXPECT_EQ("two!", std::string(instance, instanceLength));
  EXPECT_EQ("one", std::string(permanent, permanentLength));

  QorObj const array = Qor::GetByKey(Qor::GetCatalog(doc), "A");
  EXPECT_EQ(-2, Qor::GetInteger(Qor::GetItem(array, 1)));
  EXPECT_EQ(-2.5f, Qor::GetFloat(Qor::GetItem(array, 1)));
  // Fixed numbers count in parts of 65536, so -2.5 is -163840, or -0x28000. The integer read of
  // the same item drops the fraction towards zero. Below, 6554 parts are 0.100006 and get written
  // as 0.1.
  EXPECT_EQ(Fixed{-0x28000}, Qor::GetFixed(Qor::GetItem(array, 1)));
  // The item is found by value: this new string equals the one in the array, which therefore goes.
  Qor::RemoveItem(array, Qor::NewString({}, 0, "x", 1));
  Qor::PutItem(array, 0, Qor::NewFixed(doc, 0, Fixed{6554}));
  EXPECT_EQ("[0.1 -2.5/N]", TextOf(array));

  auto const sum = [](QorObj key, QorObj, void* data) -> Bool16 {
    return (*static_cast<int*>(data) += Qor::GetInteger(key)) < 1;
  };
  int total = 0;
  // For an array the key is the place of the item. Place 0 leaves the total at 0 and the walk goes
  // on; place 1 makes it 1, so the callback returns 0, which ends the walk and becomes its result.
  // Nothing to walk through gives 1.
  EXPECT_EQ(0, Qor::EnumEntries(array, sum, &total));
  EXPECT_EQ(1, total);
  EXPECT_EQ(1, Qor::EnumEntries(Qor::NullObject(), sum, &total));
}

}  // namespace
