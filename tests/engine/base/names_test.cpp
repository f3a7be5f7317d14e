// How long names live: as long as some document has them, and for ever once a caller got them.
#include <malloc.h>

#include <thread>

#include "engine/api/core.h"
#include "engine/base/atom.h"
#include "engine/base/thread.h"
#include "engine/objects/object.h"
#include "tests/engine/structure_support.h"

namespace {

// Object 3 has as many names as asked for, which no other tag has.
std::string WithNames(std::string const& tag, int count) {
  // Every name serves as a key and, with -value added, as a value: the tag x gives /x-0/x-0-value
  // and so on.
  std::string entries;
  for (int i = 0; i < count; i++) {
    std::string const name = "/" + tag + "-" + std::to_string(i);
    entries += name + name + "-value";
  }
  return MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 0/Kids[]>>", "<<" + entries + ">>"});
}

// Names made from this occur in no other document, so closing the document should take them along.
std::string Tag(int document) { return "4ac0cb1e-9f1b-4d6c-8d2e-" + std::to_string(document); }

// Goes through the ways in which names come into being: by reading, by copying into another
// document, by adding an entry, and by merely asking for a key that is absent.
TEST(Names, OfClosedDocumentsLeaveNoMemoryBehind) {
  ThrowErrors const errors;
  auto const open = [](int i) {
    TestDocument const document(WithNames(Tag(i), 100)), other(WithNames("x", 1));
    QorObj const object = document.Object(3);
    Qor::Copy(object, RARuziv::GetObjectStore(other), 1);
    std::string const key = Tag(i) + "-7";
    EXPECT_EQ("/" + key + "-value", TextOf(Qor::GetByKey(object, key.c_str())));
    Qor::PutByKey(object, (key + "-new").c_str(), Qor::NewName(RARuziv::GetObjectStore(document), 0, key.c_str()));
    Qor::HasKey(object, (key + "-absent").c_str());
  };
  auto const memory = [] {
    auto const info = mallinfo2();
    // Large blocks are mapped on their own and counted apart, so both numbers are needed.
    return info.uordblks + info.hblkhd;
  };
  // The first documents let tables and caches reach their size before memory is measured.
  for (int i = 0; i < 20; i++) open(i);
  size_t const before = memory();
  for (int i = 20; i < 1020; i++) open(i);
  // A thousand more documents with at least 200 names each may leave no more than 500 bytes
  // apiece.
  EXPECT_LT(memory(), before + 500000);
}

TEST(Names, LiveAsLongAsOneDocumentHasThem) {
  auto first = OpenPdf(WithNames("shared", 2)), second = OpenPdf(WithNames("shared", 1));
  auto target = ObjectStore::Create();
  // The first name is in both documents, the second only in this one, and the copy carries both
  // into a third store. So each store that closes below takes away exactly the names that no other
  // has.
  QorObj const object = first->FindByNumber(3), name = GetEntry(object, KeyIn(object, "shared-0"));
  Atom const shared = GetName(name), copied = GetName(GetEntry(object, KeyIn(object, "shared-1")));
  QorObj const copy = Copy(object, target->Handle(), Indirect::Yes);
  first.reset();
  // The object went with its document, although its name lives on in the others.
  EXPECT_TRUE(IsNull(name));
  EXPECT_EQ("<</shared-0/shared-0-value>>", TextOf(second->FindByNumber(3)));
  EXPECT_EQ("<</shared-0/shared-0-value/shared-1/shared-1-value>>", TextOf(copy));
  target.reset();
  // Only the first document and the copy had this name, and both are gone.
  EXPECT_EQ("", AtomText(copied));
  EXPECT_EQ("shared-0-value", AtomText(shared));
  second.reset();
  EXPECT_EQ("", AtomText(shared));
}

// Collects an atom from each of several functions that callers use, in the order of the numbers in
// the names, then closes the document. The atoms, the text and the loose copy must all outlast it.
TEST(Names, ThatCallersGotLiveForEver) {
  ThrowErrors const errors;
  std::vector<Atom> atoms;
  char const* text;
  QorObj loose;
  {
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[4 0 R]/D<</Intent/own-0>>>>"
                 "/Collection<</Schema<</own-1<</Subtype/own-2>>>>/Sort<</S/own-3>>>>>>",
                 "<</Type/Pages/Count 1/Kids[3 0 R]>>", "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>",
                 "<</Type/OCG/Name(x)/Intent[/own-4]>>", "<</S/own-5>>", "[3 0 R/own-6]", "[/own-7<</own-8/own-9>>]"}));
    auto const add = [&](std::vector<Atom> const& list) { atoms.insert(atoms.end(), list.begin(), list.end()); };
    add(TakeList(RARuziv::GetConfigurationIntents(RARuziv::GetDefaultConfiguration(document)), Atom::None));

    CoreCollection const collection = RARuziv::GetCollection(document);
    CoreFieldRecord field;
    field.key = Atom::None;
    EXPECT_TRUE(RARuziv::GetField(RARuziv::GetSchema(collection), &field));
    CoreSortRecord sort;
    EXPECT_EQ(1, RARuziv::GetSort(collection, &sort, 1));
    add({field.key, field.subtype, sort.key});

    add(TakeList(RARuziv::GetGroupIntents(TakeList(RARuziv::GetGroups(document)).at(0)), Atom::None));
    add({RARuziv::GetActionSubtype({document.Object(5)})});
    int32_t page;
    Atom fit;
    FixedRect rect;
    Fixed zoom;
    RARuziv::GetViewDestination({document.Object(6)}, &page, &fit, &rect, &zoom);
    add({fit, Qor::GetNameAtom(Qor::GetItem(document.Object(7), 0))});
    text = Core::GetAtomText(atoms.back());
    // Copied without a store to belong to, the dictionary has to keep its own names alive.
    loose = Qor::Copy(Qor::GetItem(document.Object(7), 1), {}, 0);
  }
  // A function that gave too few or too many names would shift all that follow.
  ASSERT_EQ(8, atoms.size());
  for (size_t i = 0; i < atoms.size(); i++) {
    std::string const name = "own-" + std::to_string(i);
    EXPECT_EQ(name, AtomText(atoms[i]));
    // Making the name again must find the same atom, not a new one beside it.
    EXPECT_EQ(atoms[i], Name(name.c_str()));
  }
  EXPECT_STREQ("own-7", text);
  EXPECT_EQ("<</own-8/own-9>>", TextOf(loose));
}

TEST(Names, AreSharedByThreads) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; i++) {
    threads.emplace_back([i] {
      StartThread({});
      for (int round = 0; round < 300; round++) {
        // Few documents have the same names, so that these come and go.
        std::string const tag = "round" + std::to_string(round / 3), name = tag + "-5";
        auto const store = OpenPdf(WithNames(tag, 40));
        QorObj const object = store->FindByNumber(3);
        Atom const value = GetName(GetEntry(object, KeyIn(object, name)));
        if (AtomText(value) != name + "-value") ADD_FAILURE() << AtomText(value);
        // The threads take turns in also asking for the name outside of a document, which must
        // give the atom that the document has.
        if (round % 4 == i && MakeAtom(name + "-value") != value) ADD_FAILURE() << name;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
