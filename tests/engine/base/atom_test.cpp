/*
 * Tests the table of atoms that all threads share, and the holders that let names go again. Atoms
 * from MakeAtom are compared across threads; those from an AtomHolder have a text only while some
 * holder has them. After that their numbers must stay unused, their memory must come back, and
 * letting go must work without memory.
 */
#include "engine/base/atom.h"

#include <malloc.h>

#include <memory>
#include <string>
#include <thread>
#include <unordered_set>
#include <vector>

#include "tests/engine/support.h"
#include "tests/failing_memory.h"

namespace {

TEST(Atoms, AreEqualOnAllThreads) {
  constexpr int kNames = 50000;  // so many that the table grows while all read it
  std::vector<Atom> atoms[4];
  std::vector<std::thread> threads;
  for (std::vector<Atom>& own : atoms) {
    threads.emplace_back([&own] {
      for (int i = 0; i < kNames; i++) {
        std::string const name = "name " + std::to_string(i);
        own.push_back(MakeAtom(name));
        // Making a name a second time must find the first atom, even if the table has grown in
        // between.
        if (AtomText(own.back()) != name || MakeAtom(name) != own.back()) ADD_FAILURE() << name;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (std::vector<Atom> const& own : atoms) EXPECT_EQ(atoms[0], own);
}

TEST(Atoms, HoldAnyBytes) {
  using namespace std::string_view_literals;
  std::string const long_(100000, 'x');
  for (std::string_view const name : {"a\0b"sv, "a"sv, "a\0"sv, "\xFF\x80"sv, std::string_view(long_)}) {
    std::string_view const text = AtomText(MakeAtom(name));
    EXPECT_EQ(name, text);
    EXPECT_EQ(0, text.data()[text.size()]);
  }
  EXPECT_EQ(Atom::Empty, MakeAtom(""));
  EXPECT_STREQ("", AtomText(Atom::None).data());
  EXPECT_STREQ("", AtomText(Atom{0x7FFFFFFF}).data());
}

// An atom may outlive its document in somebody's hands. Its number must then give an empty text,
// not the name of a later document.
TEST(Atoms, OfClosedDocumentsNeverNameSomethingElse) {
  std::unordered_set<Atom> kept;
  auto const open = [&](int document) {
    AtomHolder names;
    for (int i = 0; i < 300; i++) {
      std::string const name = "name " + std::to_string(i) + " of " + std::to_string(document);
      Atom const atom = names.Make(name);
      ASSERT_EQ(name, AtomText(atom));
      // The first 100 documents give 30000 atoms to remember, which must all differ. Later
      // documents are only compared with them, so that the set does not grow while memory is
      // measured.
      if (document < 100) {
        ASSERT_TRUE(kept.insert(atom).second) << name;
      } else {
        ASSERT_FALSE(kept.count(atom)) << name;
      }
    }
  };
  AtomHolder other;
  Atom const lasting = other.Make("of a document that stays open");
  for (int i = 0; i < 300; i++) open(i);
  // By now the set is full and the table has seen 90000 names come and go, so what is added from
  // here on would be a leak.
  size_t const before = mallinfo2().uordblks;
  for (int i = 300; i < 10000; i++) open(i);
  EXPECT_LT(mallinfo2().uordblks, before + 100000) << "three million names";
  for (Atom const atom : kept) ASSERT_EQ("", AtomText(atom));
  EXPECT_EQ("of a document that stays open", AtomText(lasting));
}

TEST(Atoms, OfDocumentsAreSharedByThreads) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; i++) {
    threads.emplace_back([i] {
      for (int document = 0; document < 3000; document++) {
        AtomHolder names, others;
        for (int j = 0; j < 20; j++) {
          // The threads are one name apart: for document 0 the first takes 0 to 19 and the second
          // 1 to 20, so most names are held by several at once. After every 100 documents the
          // numbers move on by 1000, which brings new names.
          std::string const name = "shared " + std::to_string((document * 20 + j + i) % 997 + document / 100 * 1000);
          Atom const atom = names.Make(name);
          // The second holder takes the atom while the first still has it, and must get the same
          // one.
          if (others.Hold(atom) != atom || AtomText(atom) != name) ADD_FAILURE() << name;
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

// Documents also close when memory has run out, so giving up 1000 names must not ask for any.
TEST(Atoms, GoWithoutTakingMemory) {
  auto holder = std::make_unique<AtomHolder>();
  for (int i = 0; i < 1000; i++) holder->Make("of a closed document " + std::to_string(i));
  FailingMemory memory;
  memory.Next();
  memory.During([&] { holder.reset(); });
  EXPECT_FALSE(memory.HasFailed());
}

}  // namespace
