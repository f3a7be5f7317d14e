/*
 * Puts, finds, removes and enumerates entries in the name and number trees of PDF, and compares
 * the result with what was put in. Find and Names read a tree through RARuziv, while CheckNode
 * walks the nodes themselves and applies the rules that other readers count on. Faulty trees from
 * files are read first and changed afterwards, since reading must leave the document unmodified
 * and the first change must put the tree in order. The last tests deal with ownership: values that
 * callers hold, copies that share nodes, and trees that outlive their document.
 */
#include <algorithm>
#include <map>
#include <random>

#include "tests/engine/document_support.h"

namespace {

// The order of the members matters: store is taken from document, and the members are initialised
// from top to bottom.
struct KeyTrees : testing::Test {
  ThrowErrors const errors;
  TestDocument const document{RARuziv::CreateDocument()};
  QorDoc const store = RARuziv::GetObjectStore(document);
};

// Gives the value as text, or "" when there is no such key. The length is passed on, so a key may
// contain null characters.
std::string Find(CoreNameTree tree, std::string const& key) {
  QorObj value;
  return RARuziv::GetName(tree, key.data(), static_cast<int32_t>(key.size()), &value) ? TextOf(value) : "";
}

std::vector<std::string> Names(CoreNameTree tree) {
  std::vector<std::string> names;
  RARuziv::EnumNames(
      tree,
      [](QorObj key, QorObj value, void* data) {
        // data is the vector handed over below, because the callback is a plain function and
        // cannot capture it. A pair such as (a) and 1 becomes "(a)1".
        static_cast<std::vector<std::string>*>(data)->push_back(TextOf(key) + TextOf(value));
        return Bool16(1);
      },
      &names);
  return names;
}

// What other readers rely on: nodes of a reasonable size, sorted, with the limits of what is in them.
void CheckNode(QorObj node, bool isRoot, std::vector<std::string>& keys) {
  QorObj const kids = Qor::GetByKey(node, "Kids"), names = Qor::GetByKey(node, "Names");
  // The keys of all nodes are collected in one vector. This marks where those of the present node
  // begin, so that its limits can be compared with its own first and last key.
  size_t const first = keys.size();
  int32_t const kidCount = Qor::CountItems(kids), nameCount = Qor::CountItems(names);
  ASSERT_LE(kidCount, 64);
  // Names and values alternate, so 128 items are 64 entries.
  ASSERT_LE(nameCount, 128);
  ASSERT_FALSE(kidCount && nameCount);
  // Only the root may be empty. A leaf that has lost its last entry must be gone from its parent.
  ASSERT_TRUE(isRoot || kidCount || nameCount);
  for (int32_t i = 0; i < kidCount; i++) {
    ASSERT_TRUE(Qor::IsIndirect(Qor::GetItem(kids, i)));
    // A failed assertion returns only from the call it is in. The callers go on, but the test has
    // failed all the same.
    CheckNode(Qor::GetItem(kids, i), false, keys);
  }
  for (int32_t i = 0; i < nameCount; i += 2) keys.push_back(TextOf(Qor::GetItem(names, i)));
  // The order is checked once, over the keys of the whole tree, so that keys out of order between
  // neighbouring nodes are found too. The root has no limits to check.
  if (isRoot) {
    ASSERT_TRUE(std::is_sorted(keys.begin(), keys.end()));
  } else {
    ASSERT_EQ("[" + keys[first] + keys.back() + "]", TextOf(Qor::GetByKey(node, "Limits")));
  }
}

TEST_F(KeyTrees, LargeTreesStaySorted) {
  CoreNameTree const tree = RARuziv::CreateNameTree(document);
  // Does the same changes as the tree and serves as the truth to compare it with.
  std::map<std::string, int32_t> expected;
  // A fixed seed gives the same keys in each run, so a failure can be repeated.
  std::minstd_rand random(7);
  auto const put = [&](std::string const& key, int32_t value) {
    QorObj const object = Qor::NewString(store, 0, key.data(), static_cast<int32_t>(key.size()));
    RARuziv::PutName(tree, object, Qor::NewInteger(store, 0, value));
    expected[key] = value;
  };
  // Keys in ascending order go to the end each time. The numbers run from 100000 to 102999, all of
  // six digits, so their order as text is the order in which they are put.
  for (int32_t i = 0; i < 3000; i++) put("in order " + std::to_string(100000 + i), i);
  for (int32_t i = 0; i < 20000; i++) {
    // The null character in the key, for which the length of 2 is needed, exposes code that takes
    // keys for C strings. With 30000 possible numbers some come up again, so entries are also
    // replaced.
    std::string const key = std::to_string(random() % 30000) + std::string("\0x", 2);
    if (random() % 3) {
      put(key, i);
    } else {
      // The key may not be there, and the call must then do nothing, as erase does below.
      RARuziv::RemoveName(tree, key.data(), static_cast<int32_t>(key.size()));
      expected.erase(key);
    }
  }
  std::vector<std::string> keys;
  CheckNode(RARuziv::GetNameTreeObject(tree), true, keys);
  // Equal numbers rule out leftovers and repetitions. The loop after it then proves that each
  // expected entry is found.
  ASSERT_EQ(expected.size(), keys.size());
  for (auto const& [key, value] : expected) ASSERT_EQ(std::to_string(value), Find(tree, key)) << key;
  // The beginning of 3000 keys, but no key itself.
  EXPECT_EQ("", Find(tree, "in order"));

  for (auto const& entry : expected) {
    RARuziv::RemoveName(tree, entry.first.data(), static_cast<int32_t>(entry.first.size()));
  }
  // Nothing but an empty root may be left, without kids.
  EXPECT_EQ("<</Names[]>>", TextOf(RARuziv::GetNameTreeObject(tree)));
}

// Trees as files have them. In all of them "a" is 1, "b" 2 and "c" 3, and there is no "x".
TEST_F(KeyTrees, FaultyTreesAreReadAndMended) {
  // The limits guide a search, so wrong ones lead it astray: with "limits too wide" the first node
  // claims a to z but has only c, and a search for "a" must not end there. Pairs whose key is no
  // string are skipped, as are kids that are no nodes.
  struct {
    char const* fault;
    std::vector<std::string> nodes;  // objects from 2 on
    bool isLooping = false;
  } const cases[] = {
      {"none", {"<</Kids[3 0 R 4 0 R]>>", "<</Limits[(a)(a)]/Names[(a)1]>>", "<</Limits[(b)(c)]/Names[(b)2(c)3]>>"}},
      {"unsorted", {"<</Names[(c)3(a)1(b)2]>>"}},
      {"a key twice", {"<</Names[(a)1(b)2(b)2(c)3]>>"}},
      {"a key in two nodes",
       {"<</Kids[3 0 R 4 0 R]>>", "<</Limits[(a)(b)]/Names[(a)1(b)2]>>", "<</Limits[(b)(c)]/Names[(b)2(c)3]>>"}},
      {"limits too wide",
       {"<</Kids[3 0 R 4 0 R]>>", "<</Limits[(a)(z)]/Names[(c)3]>>", "<</Limits[(b)(c)]/Names[(a)1(b)2]>>"}},
      {"no limits", {"<</Kids[3 0 R 4 0 R]>>", "<</Names[(b)2(c)3]>>", "<</Names[(a)1]>>"}},
      {"names beside kids", {"<</Kids[3 0 R]/Names[(a)1(c)3]>>", "<</Limits[(b)(b)]/Names[(b)2]>>"}},
      {"no keys", {"<</Names[(a)1(b)2/x 7 null 8(c)3(x)]>>"}},
      {"a key and a value missing", {"<</Names[7(a)1(x)(b)2(c)3]>>"}},
      {"malformed nodes",
       {"<</Kids[3 0 R 4 0 R]/x)>>", "<</Limits[(a)(a)]/Names[(a)1}]>>", "<</Limits[(b)(c)]/Names[(b)2(c)3>>"}},
      {"missing kids", {"<</Kids[9 0 R null 3 0 R 7]>>", "<</Limits[(a)(c)]/Names[(a)1(b)2(c)3]>>"}},
      {"a loop",
       {"<</Kids[3 0 R 2 0 R]>>", "<</Limits[(a)(c)]/Kids[4 0 R 3 0 R 2 0 R]>>",
        "<</Limits[(a)(c)]/Names[(a)1(b)2(c)3]>>"},
       true},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.fault);
    // The catalog is object 1 and names object 2 as the root of the tree, which is why the nodes
    // count from 2.
    std::vector<std::string> objects = {"<</Type/Catalog/Names<</Dests 2 0 R>>>>"};
    objects.insert(objects.end(), test.nodes.begin(), test.nodes.end());
    TestDocument const file(MakePdf(objects));
    CoreNameTree const tree = RARuziv::GetDocumentNameTree(file, Name("Dests"));
    std::vector<std::string> const names = {"(a)1", "(b)2", "(c)3"};
    EXPECT_EQ("1", Find(tree, "a"));
    EXPECT_EQ("2", Find(tree, "b"));
    EXPECT_EQ("3", Find(tree, "c"));
    EXPECT_EQ("", Find(tree, "x"));
    if (test.isLooping) {
      // Enumerating cannot finish in a loop and says so, whereas the searches above still find
      // their keys.
      EXPECT_FAILS(Damaged, Names(tree));
    } else {
      EXPECT_EQ(names, Names(tree));
    }
    // Even a faulty tree is not mended by reading it, so the document does not count as changed.
    EXPECT_FALSE(Has(RARuziv::GetDocumentFlags(file), DocumentFlags::IsModified));

    // The first change mends the tree. "ab" has to land between its neighbours, and removing "b"
    // must leave no second one where the file had it twice. A tree with a loop can be enumerated
    // from here on.
    RARuziv::PutName(tree, Qor::NewString({}, 0, "ab", 2), Qor::NewInteger({}, 0, 4));
    RARuziv::RemoveName(tree, "b", 1);
    EXPECT_EQ((std::vector<std::string>{"(a)1", "(ab)4", "(c)3"}), Names(tree));
    std::vector<std::string> keys;
    CheckNode(RARuziv::GetNameTreeObject(tree), true, keys);
  }
}

// Each may be an attached file.
TEST_F(KeyTrees, OthersOfTheSameNameGetNumbers) {
  // In this tree a repeated name is not a fault to be dropped. Node 3 is listed twice but counts
  // once, and the last entry in it repeats the first, name and value, so it adds nothing.
  TestDocument const file(MakePdf({"<</Type/Catalog/Names<</EmbeddedFiles 2 0 R>>>>", "<</Kids[3 0 R 4 0 R 3 0 R]>>",
                                   "<</Names[(a)1(a)2(a \\(2\\))3(a)1]>>", "<</Names[(a)4<feff4e00>5<feff4e00>6]>>"}));
  CoreNameTree const tree = RARuziv::GetDocumentNameTree(file, Name("EmbeddedFiles"));
  EXPECT_EQ("1", Find(tree, "a"));
  // The second "a" cannot become "a (2)", which exists with the value 3, so it is "a (3)". The one
  // in the next node gets the next number, 4.
  EXPECT_EQ("4", Find(tree, "a (4)"));
  // Removes only the entry that kept the plain name. The others have names of their own by now and
  // keep them.
  RARuziv::RemoveName(tree, "a", 1);
  std::vector<std::string> const names = {R"((a \(2\))3)", R"((a \(3\))2)", R"((a \(4\))4)", "<FEFF4E00>5",
                                          "<FEFF4E000020002800320029>6"};
  EXPECT_EQ(names, Names(tree));
}

TEST_F(KeyTrees, ChangesByHandAreSeen) {
  TestDocument const file(
      MakePdf({"<</Type/Catalog/Names<</Dests 2 0 R>>>>", "<</Kids[3 0 R]>>", "<</Limits[(b)(c)]/Names[(b)2(c)3]>>"}));
  CoreNameTree const tree = RARuziv::GetDocumentNameTree(file, Name("Dests"));
  // Looks once before the change by hand, so that an answer remembered from here would be wrong
  // afterwards.
  EXPECT_EQ("", Find(tree, "a"));
  QorObj const names = Qor::GetByKey(file.Object(3), "Names");
  // Index 4 is the end of the array. The value goes in first and the key then takes its place,
  // which pushes the value behind it. The key is now out of order and outside the limits of its
  // node.
  Qor::InsertItem(names, 4, Qor::NewInteger({}, 0, 1));
  Qor::InsertItem(names, 4, Qor::NewString({}, 0, "a", 1));
  EXPECT_EQ("1", Find(tree, "a"));

  // Also in one of many nodes, whose limits come to cover the next one.
  auto const put = [&](std::string const& key) {
    RARuziv::PutName(tree, Qor::NewString({}, 0, key.data(), int32_t(key.size())), Qor::NewInteger({}, 0, 7));
  };
  // 200 entries are too many for one node of at most 64, so the tree now has several.
  for (int32_t i = 100; i < 300; i++) put(std::to_string(i));
  QorObj const node = Qor::GetItem(Qor::GetByKey(file.Object(2), "Kids"), 0);
  // The index of the last key, since its value comes after it.
  int32_t const last = Qor::CountItems(Qor::GetByKey(node, "Names")) - 2;
  for (QorObj const list : {Qor::GetByKey(node, "Limits"), Qor::GetByKey(node, "Names")}) {
    // Limits has just two items, so there the upper one at index 1 is replaced, and in Names the
    // last key. The node then reaches up to 299x, over the keys of the nodes that follow.
    Qor::PutItem(list, last < Qor::CountItems(list) ? last : 1, Qor::NewString({}, 0, "299x", 4));
  }
  EXPECT_EQ("7", Find(tree, "299x"));
  EXPECT_EQ("", Find(tree, "298x"));
  // The first node now claims this key by its limits but does not have it. The search must go on
  // to the node that does.
  EXPECT_EQ("7", Find(tree, "299"));
}

// Callers read a value, change the tree, and go on changing the value.
TEST_F(KeyTrees, MendingKeepsTheValuesThatCallersHold) {
  // The keys are in the wrong order, so the change below has to mend the node. The values stand in
  // the array itself and not in objects of their own.
  TestDocument const file(MakePdf({"<</Type/Catalog/Names<</Dests 2 0 R>>>>", "<</Names[(b)<<>>(a)<<>>]>>"}));
  CoreNameTree const tree = RARuziv::GetDocumentNameTree(file, Name("Dests"));
  QorObj value;
  ASSERT_TRUE(RARuziv::GetName(tree, "a", 1, &value));
  RARuziv::PutName(tree, Qor::NewString({}, 0, "c", 1), Qor::NewInteger({}, 0, 3));
  // Changes the value through the handle from before. If mending had put copies into the tree, the
  // change would be lost.
  Qor::PutByKey(value, "D", Qor::NewInteger({}, 0, 1));
  EXPECT_EQ("<</D 1>>", Find(tree, "a"));
}

// Copies within a document share their nodes.
TEST_F(KeyTrees, GrowingTakesNoKeysOfACopy) {
  CoreNameTree const tree = RARuziv::CreateNameTree(document);
  auto const put = [&](int32_t number) {
    std::string const key = std::to_string(number);
    RARuziv::PutName(tree, Qor::NewString({}, 0, key.data(), int32_t(key.size())), Qor::NewInteger({}, 0, 7));
  };
  // Only even numbers, 200 of them, so that the tree has several nodes when it is copied and the
  // odd ones later fall in between.
  for (int32_t i = 1000; i < 1400; i += 2) put(i);
  CoreNameTree const copy = RARuziv::GetNameTreeFromObject(Qor::Copy(RARuziv::GetNameTreeObject(tree), store, 1));
  for (int32_t i = 1001; i < 1400; i += 2) put(i);
  // The nodes split while the odd keys come in. If that moved keys out of a node that the copy
  // shares, the copy would no longer find them.
  for (int32_t i = 1000; i < 1400; i += 2) EXPECT_EQ("7", Find(copy, std::to_string(i)));
}

TEST_F(KeyTrees, KeysOfDestroyedValuesCanBeRemoved) {
  CoreNameTree const tree = RARuziv::CreateNameTree(document);
  QorObj const value = Qor::NewDictionary(store, 1, 0);
  RARuziv::PutName(tree, Qor::NewString({}, 0, "a", 1), value);
  // The tree still has the key, but its value is gone. Removing the key must not depend on the
  // value.
  Qor::Destroy(value);
  RARuziv::RemoveName(tree, "a", 1);
  EXPECT_EQ("<</Names[]>>", TextOf(RARuziv::GetNameTreeObject(tree)));
}

TEST_F(KeyTrees, NumbersMayBeNegative) {
  CoreNumberTree const tree = RARuziv::CreateNumberTree(document);
  // Put out of order. They must be sorted as numbers, so that -3 comes before 5.
  for (int32_t key : {5, -3, 0}) RARuziv::PutNumber(tree, key, Qor::NewInteger(store, 0, key * 10));
  RARuziv::RemoveNumber(tree, 0);
  // There is no such key, and nothing happens.
  RARuziv::RemoveNumber(tree, 1);
  EXPECT_EQ("<</Nums[-3 -30 5 50]>>", TextOf(RARuziv::GetNumberTreeObject(tree)));
  // Starts with a value of its own to show that a failed search leaves it untouched.
  QorObj value = Qor::NewInteger(store, 0, 7);
  EXPECT_FALSE(RARuziv::GetNumber(tree, 0, &value));
  EXPECT_EQ(7, Qor::GetInteger(value));
  EXPECT_TRUE(RARuziv::GetNumber(tree, -3, &value));
  EXPECT_EQ(-30, Qor::GetInteger(value));
}

TEST_F(KeyTrees, ValuesOfOtherDocumentsAreCopied) {
  CoreNameTree const tree = RARuziv::CreateDocumentNameTree(document, Name("JavaScript"));
  // A second call gives the existing tree and does not replace it.
  EXPECT_EQ(tree, RARuziv::CreateDocumentNameTree(document, Name("JavaScript")));
  {
    TestDocument const other(MakePdf({"<</Type/Catalog>>", "<</S/JavaScript/JS 3 0 R>>", "(app.beep)"}));
    // The other document is closed right after this, so the value must be copied along with object
    // 3, to which it refers.
    RARuziv::PutName(tree, Qor::NewString({}, 0, "start", 5), other.Object(2));
  }
  QorObj value;
  ASSERT_TRUE(RARuziv::GetName(tree, "start", 5, &value));
  EXPECT_EQ("(app.beep)", TextOf(Qor::GetByKey(value, "JS")));
  RARuziv::RemoveDocumentNameTree(document, Name("JavaScript"));
  // Asking for a tree that is not there gives an invalid one and no error.
  EXPECT_FALSE(RARuziv::IsNameTreeValid(RARuziv::GetDocumentNameTree(document, Name("JavaScript"))));
}

TEST_F(KeyTrees, InvalidTreesAreRefused) {
  CoreNameTree const none = RARuziv::GetNameTreeFromObject({});
  EXPECT_FALSE(RARuziv::IsNameTreeValid(none));
  // An invalid tree is not the same as any tree, not even as itself.
  EXPECT_FALSE(RARuziv::IsSameNameTree(none, none));
  EXPECT_FAILS(BadArgument, RARuziv::GetName(none, "a", 1, nullptr));
  CoreNameTree tree;
  {
    TestDocument const closed{RARuziv::CreateDocument()};
    // Declared outside the block, so that the handle outlives the document it belongs to.
    tree = RARuziv::CreateNameTree(closed);
    EXPECT_TRUE(RARuziv::IsNameTreeValid(tree));
    // The keys of a name tree must be strings.
    EXPECT_FAILS(BadArgument, RARuziv::PutName(tree, Qor::NewInteger({}, 0, 1), Qor::NewInteger({}, 0, 1)));
  }
  // Closing the document makes the handle invalid, and using it is then an error that can be
  // caught.
  EXPECT_FALSE(RARuziv::IsNameTreeValid(tree));
  EXPECT_FAILS(BadArgument, RARuziv::RemoveName(tree, "a", 1));
}

}  // namespace
