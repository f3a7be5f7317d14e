// Who hears of changes, and who refers to an object.
#include <algorithm>
#include <random>

#include "engine/base/atom.h"
#include "engine/objects/object.h"
#include "engine/objects/users.h"
#include "engine/objects/watch.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

// Atoms stand for the entry names. Change counts in B, while A is the catalog's array with a
// dictionary lying directly in it.
Atom const kA = MakeAtom("A"), kB = MakeAtom("B");

// The graph has the awkward cases on purpose: object 3 names 4 twice and itself once, 6 names a 9
// that does not exist and holds a string that merely looks like a reference, and 7 lacks its
// closing bracket.
std::unique_ptr<ObjectStore> Example() {
  return OpenPdf(MakePdf({"<</Pages 2 0 R/A[<<>>]>>", "<</B 3 0 R>>", "[4 0 R 4 0 R 3 0 R]",
                          "<</Length 5 0 R>>"
                          "\nstream\nabc\nendstream",
                          "3", "[9 0 R (4 0 R) 2 0 R]", "[4 0 R"}));
}

// Adding one to what B holds gives a new value on each call, so no call can pass for a rewrite of
// the same entry.
void Change(QorObj object) { PutEntry(object, kB, NewInteger({}, GetInteger(GetEntry(object, kB)) + 1)); }

TEST(ObjectWatch, HearsEveryChangeWhoeverElseListens) {
  auto const store = Example();
  QorObj const catalog = store->Catalog(), direct = GetItem(GetEntry(catalog, kA), 0), pages = store->FindByNumber(2),
               loose = NewDictionary(store->Handle());
  for (QorObj const object : {catalog, direct, loose}) {
    ObjectWatch first(*store), second(*store), all(*store), other(*store);
    first.Add(object);
    second.Add(object);
    all.AddAll();
    other.Add(pages);
    for (ObjectWatch* const watch : {&first, &second, &all, &other}) {
      EXPECT_TRUE(watch->HasChanged()) << "nobody has looked yet";
      watch->Accept();
      EXPECT_FALSE(watch->HasChanged());
    }
    for (int i = 0; i < 3; i++) {
      Change(object);
      // Here first accepts before second is asked. If accepting cleared something on the object
      // instead of in the watch, second would miss the change.
      EXPECT_TRUE(first.HasChanged());
      first.Accept();
      EXPECT_FALSE(first.HasChanged());
      EXPECT_TRUE(second.HasChanged());
      Change(pages);
      // The change of pages came after first had accepted, so a watch on one object must stay
      // quiet about another. The watch on everything has by now heard two changes and settles both
      // with one Accept.
      EXPECT_FALSE(first.HasChanged());
      EXPECT_TRUE(all.HasChanged());
      all.Accept();
    }
    // Clearing drops the unaccepted changes along with the objects, so second has nothing left to
    // report. The changes of pages still wait in other, which has not accepted since the loop
    // began.
    second.Clear();
    EXPECT_FALSE(second.HasChanged());
    EXPECT_TRUE(other.HasChanged());
  }
}

TEST(ObjectWatch, TakesWhatItCannotKnowForAChange) {
  auto store = Example();
  QorObj const pages = store->FindByNumber(2);
  ObjectWatch late(*store), busy(*store);
  late.Add(store->Catalog());
  late.Accept();
  // The catalog is not touched here, yet late must answer true afterwards. With so many changes in
  // between, a false alarm is the accepted answer, since a missed change would leave its owner
  // with stale data.
  for (int i = 0; i < 300000; i++) {
    busy.Add(pages);
    Change(pages);
  }
  EXPECT_TRUE(late.HasChanged()) << "it was too long ago";
  late.Accept();
  EXPECT_FALSE(late.HasChanged());
  Change(store->Catalog());
  EXPECT_TRUE(late.HasChanged());
  late.Accept();
  // The watch outlives its store here. Asking it must still work, and the loss of the store counts
  // as a change.
  store.reset();
  EXPECT_TRUE(late.HasChanged());
}

// The numbers of an object's users.
std::vector<int32_t> Users(QorObj object) {
  std::vector<int32_t> numbers;
  for (QorObj const user : UsersOf(object)) numbers.push_back(GetNumber(user));
  return numbers;
}
using Numbers = std::vector<int32_t>;

TEST(Users, AreKnownAsTheObjectsAreNow) {
  auto const store = Example();
  auto const object = [&](int32_t number) { return store->FindByNumber(number); };
  QorObj const first = NewArray(store->Handle(), Indirect::Yes);
  EXPECT_EQ(Numbers(), Users(first));
  PutEntry(object(4), kB, first);
  EXPECT_EQ(Numbers{4}, Users(first));
  RemoveEntry(object(4), kB);

  // The trailer has number 0 and names the catalog as its root. The expected lists below are in
  // rising order of number.
  EXPECT_EQ(Numbers{0}, Users(object(1)));
  EXPECT_EQ((Numbers{1, 6}), Users(object(2)));
  EXPECT_EQ((Numbers{2, 3}), Users(object(3)));
  // Object 3 names it twice but is listed once, and the string in object 6 that reads like this
  // reference does not count.
  EXPECT_EQ(Numbers{3}, Users(object(4)));
  EXPECT_EQ(Numbers{4}, Users(object(5)));
  EXPECT_EQ(Numbers(), Users(object(6)));                 // as nobody can read object 7, it refers to nothing
  EXPECT_EQ(Numbers{1}, Users(GetEntry(object(1), kA)));  // in which it lies

  QorObj const added = NewArray(store->Handle(), Indirect::Yes);
  PutItem(added, 0, object(4));
  // This array lies directly in the catalog, so what it refers to is counted for object 1, the
  // numbered object around it.
  PutItem(GetEntry(object(1), kA), 1, object(4));
  RemoveEntry(object(2), kB);
  EXPECT_EQ((Numbers{1, 3, GetNumber(added)}), Users(object(4)));
  EXPECT_EQ(Numbers{3}, Users(object(3)));
  // Destroying a user takes its references with it: 3 disappears from the users of 4, which the
  // next line checks.
  Destroy(object(3));
  EXPECT_EQ((Numbers{1, GetNumber(added)}), Users(object(4)));

  // Many more, one after the other.
  QorObj const list = NewArray(store->Handle(), Indirect::Yes);
  for (int i = 0; i < 5000; i++) {
    PutItem(list, i, NewArray(store->Handle(), Indirect::Yes));
    ASSERT_EQ(Numbers{GetNumber(list)}, Users(GetItem(list, i)));
  }
}

// The table gives it the place of another object, and it is nowhere else.
TEST(Users, MayNameWhatIsLost) {
  std::string text = MakePdf({"<</Pages 3 0 R>>", "<<>>", "<</A[2 0 R 1 0 R]>>"}, "/Root 1 0 R");
  text.replace(text.find("2 0 obj"), 7, "%      ");
  // The table starts with "xref" and "0 4" on lines of their own, 9 bytes together, and each row
  // takes 20. Row 2 therefore starts 49 bytes in, and it gets the ten digits of the offset in row
  // 1. Both replacements keep the length, so the other offsets stay right.
  size_t const row = text.find("xref") + 9 + 20 * 2;
  text.replace(row, 10, text, row - 20, 10);
  auto const store = ObjectStore::Open(FileOf(text), Damage::Repair);
  EXPECT_EQ((Numbers{0, 3}), Users(store->FindByNumber(1)));
}

// Long ones, that are searched for what is there once, twice or no more while they change at both ends and between.
TEST(Arrays, FindTheirItemsWhileTheyChange) {
  auto const store = Example();
  std::vector<QorObj> objects;
  for (int i = 0; i < 1500; i++) objects.push_back(NewDictionary(store->Handle(), Indirect::Yes));
  std::vector<QorObj> expected = objects;
  QorObj const array = NewArray(store->Handle(), Indirect::Yes);
  for (QorObj const object : objects) InsertItem(array, CountItems(array), object);

  std::minstd_rand random(7);
  for (int step = 0; step < 5000; step++) {
    // Both ends are picked as often as a random place between them. Insertions and removals are
    // equally likely, so the array stays near its 1500 items and count does not come down to zero,
    // where the remainder would be undefined.
    int32_t const count = CountItems(array), places[] = {0, count - 1, int32_t(random() % count)};
    int32_t const place = places[random() % 3];
    QorObj const object = objects[random() % objects.size()];
    switch (random() % 5) {
      case 0:
        InsertItem(array, place, object);
        expected.insert(expected.begin() + place, object);
        break;
      case 1:
        RemoveItem(array, place);
        expected.erase(expected.begin() + place);
        break;
      case 2:
        PutItem(array, place, object);
        expected[place] = object;
        break;
      default:
        // The plain search through the vector gives the first place or -1, and FindItem must
        // agree. Objects come from one pool, so an insertion can make a second occurrence and a
        // removal can take the last one.
        auto const found = std::find(expected.begin(), expected.end(), object);
        ASSERT_EQ(found == expected.end() ? -1 : found - expected.begin(), FindItem(array, object)) << step;
    }
  }
  for (size_t i = 0; i < expected.size(); i++) ASSERT_EQ(expected[i], GetItem(array, int32_t(i))) << i;
  ASSERT_EQ(expected.size(), size_t(CountItems(array)));
}

}  // namespace
