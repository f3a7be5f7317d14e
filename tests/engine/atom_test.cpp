/*
 * Tests the table behind atoms, which all threads share: equal bytes must give equal atoms on
 * whichever thread they are made, and an atom must give back exactly the bytes it was made from.
 */
#include "engine/base/atom.h"

#include <string>
#include <thread>
#include <vector>

#include "tests/engine/support.h"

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
        // Each name is read back and made again at once, while the other threads may be adding the
        // same one.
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
  // Names that differ only in what follows a zero byte must stay apart, so lengths have to count.
  for (std::string_view const name : {"a\0b"sv, "a"sv, "a\0"sv, "\xFF\x80"sv, std::string_view(long_)}) {
    std::string_view const text = AtomText(MakeAtom(name));
    EXPECT_EQ(name, text);
    EXPECT_EQ(0, text.data()[text.size()]);
  }
  EXPECT_EQ(Atom::Empty, MakeAtom(""));
  EXPECT_STREQ("", AtomText(Atom::None).data());
  EXPECT_STREQ("", AtomText(Atom{0x7FFFFFFF}).data());
}

}  // namespace
