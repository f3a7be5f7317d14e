#include <algorithm>
#include <cstring>
#include <map>
#include <numeric>
#include <random>

#include "tests/engine/document_support.h"

namespace {

struct PagesOfDocuments : testing::Test {
  ThrowErrors const errors;
};

struct TestPage {
  explicit TestPage(CorePage page) : page(page) {}
  TestPage(CoreDoc doc, int32_t index) : page(RARuziv::AcquirePage(doc, index)) {}
  ~TestPage() { RARuziv::ReleasePage(page); }
  operator CorePage() const { return page; }
  CorePage const page;
};

// The pages by their letters, such as "abc" for <</Type/Page/L(a)>> and so on.
std::string Letters(CoreDoc doc) {
  std::string letters;
  for (int32_t i = 0; i < RARuziv::CountPages(doc); i++) {
    TestPage const page(doc, i);
    EXPECT_EQ(i, RARuziv::GetPageIndex(page));
    letters += TextOf(Qor::GetByKey(RARuziv::GetPageObject(page), "L")).substr(1, 1);
  }
  return letters;
}

std::string Box(CorePage page, char const* name) {
  FixedRect box;
  if (!RARuziv::GetPageBox(page, Name(name), &box)) return "";
  std::string text;
  for (Fixed const side : {box.left, box.bottom, box.right, box.top}) text += std::to_string(side.raw / 65536) + " ";
  return text;
}

// What other readers rely on.
int32_t CheckTree(QorObj node) {
  QorObj const kids = Qor::GetByKey(node, "Kids");
  int32_t count = 0;
  for (int32_t i = 0; i < Qor::CountItems(kids); i++) {
    QorObj const kid = Qor::GetItem(kids, i);
    EXPECT_TRUE(Qor::IsIndirect(kid));
    EXPECT_TRUE(Qor::AreEqual(node, Qor::GetByKey(kid, "Parent")));
    count += Qor::HasKey(kid, "Kids") ? CheckTree(kid) : 1;
  }
  EXPECT_EQ(count, Qor::GetInteger(Qor::GetByKey(node, "Count")));
  return count;
}

// The catalog, the tree's root, and so on. Pages are numbered with "N".
struct LargeTree {
  std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>"};
  int32_t pages = 0;

  size_t Add(std::string object) {
    objects.push_back(std::move(object));
    return objects.size();
  }
  size_t AddPage(size_t parent) {
    return Add("<</Type/Page/N " + std::to_string(pages++) + "/Parent " + std::to_string(parent) + " 0 R>>");
  }
  // A node with that many kids on each level, the lowest being pages.
  size_t AddNode(size_t parent, std::vector<int> const& kidsOnLevel, size_t level = 0) {
    if (level == kidsOnLevel.size()) return AddPage(parent);
    size_t const node = Add("");
    int32_t const before = pages;
    std::string kids;
    for (int i = 0; i < kidsOnLevel[level]; i++) {
      kids += std::to_string(AddNode(node, kidsOnLevel, level + 1)) + " 0 R ";
    }
    objects[node - 1] = "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(pages - before) +
                        (parent ? "/Parent " + std::to_string(parent) + " 0 R>>" : ">>");
    return node;
  }
};

// Trees as files have them, from object 2 on, and the pages that other readers find in them.
struct Tree {
  char const* fault;
  std::vector<std::string> nodes;
  std::string letters;
};
std::vector<Tree> const kTrees = {
    {"none",
     {"<</Type/Pages/Kids[3 0 R 4 0 R]/Count 3>>", "<</Type/Page/L(a)/Parent 2 0 R>>",
      "<</Type/Pages/Kids[5 0 R 6 0 R]/Count 2/Parent 2 0 R>>", "<</Type/Page/L(b)/Parent 4 0 R>>",
      "<</Type/Page/L(c)/Parent 4 0 R>>"},
     "abc"},
    {"as many pages as kids, but not one each",
     {"<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3>>", "<</Type/Pages/Kids[]/Count 0/Parent 2 0 R>>",
      "<</Type/Page/L(a)/Parent 2 0 R>>", "<</Type/Pages/Kids[6 0 R 7 0 R]/Count 2/Parent 2 0 R>>",
      "<</Type/Page/L(b)/Parent 5 0 R>>", "<</Type/Page/L(c)/Parent 5 0 R>>"},
     "abc"},
    {"wrong counts",
     {"<</Type/Pages/Kids[3 0 R 4 0 R]/Count 7>>", "<</Type/Page/L(a)/Parent 2 0 R>>",
      "<</Type/Pages/Kids[5 0 R]/Count -1/Parent 2 0 R>>", "<</Type/Page/L(b)/Parent 4 0 R>>"},
     "ab"},
    {"no counts, types and parents", {"<</Kids[3 0 R 4 0 R]>>", "<</L(a)>>", "<</L(b)>>"}, "ab"},
    {"loops",
     {"<</Type/Pages/Kids[3 0 R 4 0 R 2 0 R]/Count 3>>", "<</Type/Pages/Kids[2 0 R 3 0 R 5 0 R]/Count 1/Parent 2 0 R>>",
      "<</Type/Page/L(b)/Parent 2 0 R>>", "<</Type/Page/L(a)/Parent 3 0 R>>"},
     "ab"},
    {"a chain of one that never ends", {"<</Type/Pages/Kids[2 0 R]/Count 1/Parent 2 0 R>>"}, ""},
    {"kids that are no pages",
     {"<</Type/Pages/Kids[3 0 R 4 0 R null 9 0 R 7 5 0 R]/Count 6>>", "<</Type/Page/L(a)/Parent 2 0 R>>", "(no page)",
      "<</Type/Page/L(b)/Parent 2 0 R>>"},
     "ab"},
    {"one object as two pages",
     {"<</Type/Pages/Kids[3 0 R 4 0 R 3 0 R]/Count 3>>", "<</Type/Page/L(a)/Parent 2 0 R>>",
      "<</Type/Page/L(b)/Parent 2 0 R>>"},
     "aba"},
    {"a page without an object of its own",
     {"<</Type/Pages/Kids[<</Type/Page/L(a)/Parent 2 0 R>>3 0 R]/Count 2>>", "<</Type/Page/L(b)/Parent 2 0 R>>"},
     "ab"},
    {"one page and no tree", {"<</Type/Page/L(a)>>"}, "a"},
    {"a root that cannot be read", {"<</Type/Pages/Kids[3 0 >>", "<</Type/Page/L(a)>>"}, "a"},
    {"no tree at all", {"null", "<</Type/Page/L(a)>>", "<</Type/Font>>", "<</Type/Page/L(b)>>"}, "ab"},
};

std::string MakeFile(std::vector<std::string> objects) {
  objects.insert(objects.begin(), "<</Type/Catalog/Pages 2 0 R>>");
  return MakePdf(objects);
}

TEST_F(PagesOfDocuments, AreFoundInFaultyTrees) {
  for (Tree const& tree : kTrees) {
    SCOPED_TRACE(tree.fault);
    TestDocument const document(MakeFile(tree.nodes));
    EXPECT_EQ(tree.letters, Letters(document));
    EXPECT_EQ(tree.letters, Letters(document));
    EXPECT_FAILS(BadPage, RARuziv::AcquirePage(document, static_cast<int32_t>(tree.letters.size())));
    EXPECT_FALSE(Has(RARuziv::GetDocumentFlags(document), DocumentFlags::IsModified));
  }
}

// What is left of an upload that was cut off would be saved as an empty document.
TEST_F(PagesOfDocuments, AreMissedWhenAllAreLost) {
  std::string const whole = MakeFile({"<</Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/L(a)>>"});
  std::string const tree = whole.substr(whole.find("2 0 obj"), whole.find("3 0 obj") - whole.find("2 0 obj"));
  EXPECT_EQ("a", Letters(TestDocument(std::string(whole).replace(whole.find(tree), tree.size(), ""))));
  EXPECT_FAILS(Damaged, TestDocument(whole.substr(0, whole.find("2 0 obj"))));
  EXPECT_FAILS(Damaged, TestDocument(whole.substr(0, whole.find("3 0 obj"))));
  EXPECT_EQ("", Letters(TestDocument(MakeFile({"<</Kids[]/Count 0>>"}))));
}

// Such files number their first page last. The end, with the tree, is missing.
TEST_F(PagesOfDocuments, KeepTheirOrderInLinearizedFilesThatWereCutOff) {
  EXPECT_EQ("abc",
            Letters(TestDocument("%PDF-1.7\n9 0 obj<</Linearized 1>>endobj 1 0 obj<</Type/Catalog/Pages 5 0 R>>endobj "
                                 "8 0 obj<</Type/Page/L(a)>>endobj 2 0 obj<</Type/Page/L(b)>>endobj "
                                 "3 0 obj<</Type/Page/L(c)>>endobj")));
}

TEST_F(PagesOfDocuments, ChangesMendFaultyTrees) {
  for (Tree const& tree : kTrees) {
    if (tree.letters.empty()) continue;
    SCOPED_TRACE(tree.fault);
    auto const check = [&](char const* action, std::string const& letters, auto change) {
      SCOPED_TRACE(action);
      TestDocument const document(MakeFile(tree.nodes));
      TestPage const held(document, 0);
      change(document);
      EXPECT_EQ(letters, Letters(document));
      if (!Has(RARuziv::GetDocumentFlags(document), DocumentFlags::IsModified)) return;
      QorObj const pages = Qor::GetByKey(Qor::GetCatalog(RARuziv::GetObjectStore(document)), "Pages");
      EXPECT_EQ(static_cast<int32_t>(letters.size()), CheckTree(pages));
    };
    FixedRect const box = {{}, Fixed::Whole(10), Fixed::Whole(10), {}};
    std::string const &all = tree.letters, rest = all.substr(1);
    check("create", all + "u", [&](CoreDoc doc) { RARuziv::CreatePage(doc, -2, &box); });
    check("create first", "u" + all, [&](CoreDoc doc) { RARuziv::CreatePage(doc, -1, &box); });
    check("delete", rest, [](CoreDoc doc) { RARuziv::DeletePages(doc, 0, 0, nullptr, nullptr); });
    check("move to the end", rest + all[0], [](CoreDoc doc) { RARuziv::MovePage(doc, -2, 0); });
    check("move to the start", all.back() + all.substr(0, all.size() - 1),
          [](CoreDoc doc) { RARuziv::MovePage(doc, -1, -2); });
    check("copy", all[0] + all, [](CoreDoc doc) {
      RARuziv::InsertPages(doc, 0, doc, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
    });
  }
}

TEST_F(PagesOfDocuments, UnreadableOnesKeepTheirPlace) {
  std::string const tooDeep = "/X" + std::string(1000, '[') + std::string(1000, ']');
  for (char const* const count : {"3", "9"}) {
    TestDocument const document(MakeFile({std::string("<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count ") + count + ">>",
                                          "<</Type/Page" + tooDeep + ">>", "<</Type/Page/L(b)/Parent 2 0 R>>",
                                          "<</Type/Page/L(c)/Parent 2 0 R>>"}));
    EXPECT_EQ(3, RARuziv::CountPages(document));
    EXPECT_FAILS(Damaged, RARuziv::AcquirePage(document, 0));
    EXPECT_EQ("(b)", TextOf(Qor::GetByKey(RARuziv::GetPageObject(TestPage(document, 1)), "L")));
    // Others may be able to read it, also when the tree was mended.
    RARuziv::DeletePages(document, 1, 1, nullptr, nullptr);
    QorObj const pages = Qor::GetByKey(Qor::GetCatalog(RARuziv::GetObjectStore(document)), "Pages");
    EXPECT_EQ("[3 0 R 5 0 R]", TextOf(Qor::GetByKey(pages, "Kids")));
    RARuziv::DeletePages(document, 0, 0, nullptr, nullptr);
    EXPECT_EQ("c", Letters(document));
  }
}

// ---- Properties -----------------------------------------------------------------------------------------------------

TEST_F(PagesOfDocuments, LostOnesAreCountedAndRefused) {
  std::string const lost = "<</Type/Page/Parent 2 0 R/L(lost)>>", good = "<</Type/Page/Parent 2 0 R/L(good)>>";
  std::vector<std::string> many(2000, "<<>>");  // more than are looked up at once
  many[0] = "<</Kids[3 0 R 4 0 R 2001 0 R]/Count 3>>";
  many[1] = many.back() = lost;
  many[2] = good;
  struct {
    int32_t count;
    std::vector<std::string> objects;
  } const files[] = {
      {2, {"<</Kids[3 0 R 4 0 R]/Count 2>>", lost, good}},
      {2, {"<</Kids[5 0 R]/Count 2>>", lost, good, "<</Type/Pages/Parent 2 0 R/Kids[3 0 R 4 0 R]/Count 2>>"}},
      {3, many},
  };
  for (auto const& [count, objects] : files) {
    SCOPED_TRACE(objects[0]);
    std::string file = MakeFile(objects);
    for (size_t at = 0; (at = file.find("obj\n" + lost, at)) != file.npos;) file.replace(at, 3, "off");
    TestDocument const document(file);
    EXPECT_EQ(count, RARuziv::CountPages(document));
    EXPECT_FAILS(Damaged, RARuziv::AcquirePage(document, 0));
    EXPECT_EQ("(good)", TextOf(Qor::GetByKey(RARuziv::GetPageObject(TestPage(document, 1)), "L")));
    EXPECT_FAILS(Damaged, RARuziv::DeletePages(document, 1, 1, nullptr, nullptr));
    EXPECT_EQ(count, RARuziv::CountPages(document));
  }
}

TEST_F(PagesOfDocuments, BoxesAndRotationAreInheritedOrNot) {
  TestDocument const document(MakeFile(
      {"<</Type/Pages/Kids[3 0 R]/Count 2/MediaBox[0 0 100 200]/Rotate -90/Resources<</A 1>>/TrimBox[0 0 1 1]>>",
       "<</Type/Pages/Kids[4 0 R 5 0 R]/Count 2/Parent 2 0 R/CropBox[90 190 10 20]>>",
       "<</Type/Page/Parent 3 0 R/L(a)>>",
       "<</Type/Page/Parent 3 0 R/L(b)/MediaBox[1 2 3 4]/CropBox[0 0(x)7]/ArtBox[1 1 2 2]/Rotate 450/Resources 2 0 "
       "R>>"}));
  TestPage const a(document, 0), b(document, 1);
  EXPECT_EQ("0 0 100 200 ", Box(a, "MediaBox"));
  EXPECT_EQ("10 20 90 190 ", Box(a, "CropBox"));
  EXPECT_EQ("", Box(a, "TrimBox"));
  EXPECT_EQ("1 2 3 4 ", Box(b, "MediaBox"));
  EXPECT_EQ("", Box(b, "CropBox"));
  EXPECT_EQ("1 1 2 2 ", Box(b, "ArtBox"));
  EXPECT_FAILS(BadArgument, Box(b, "Rotate"));
  EXPECT_EQ(270, RARuziv::GetRotation(a));
  EXPECT_EQ(90, RARuziv::GetRotation(b));
  EXPECT_EQ("<</A 1>>", TextOf(RARuziv::GetPageResources(a)));

  FixedRect const box = {Fixed::Whole(50), {Fixed::Whole(7).raw + 0x8000}, Fixed::Whole(5), {}};
  RARuziv::SetPageBox(a, Name("BleedBox"), &box);
  EXPECT_EQ("[5 0 50 7.5]", TextOf(Qor::GetByKey(RARuziv::GetPageObject(a), "BleedBox")));
  EXPECT_FAILS(BadArgument, RARuziv::SetPageBox(a, Name("BleedBox"), nullptr));
  RARuziv::SetRotation(a, -450);
  EXPECT_EQ("270", TextOf(Qor::GetByKey(RARuziv::GetPageObject(a), "Rotate")));
  EXPECT_FAILS(BadArgument, RARuziv::SetRotation(a, 45));

  // A new page beside them is what it says, and one that moves stays as it was.
  TestPage const created{RARuziv::CreatePage(document, 0, &box)};
  EXPECT_EQ("5 0 50 7 ", Box(created, "MediaBox"));
  EXPECT_EQ("5 0 50 7 ", Box(created, "CropBox"));
  EXPECT_EQ(0, RARuziv::GetRotation(created));
  EXPECT_EQ("<<>>", TextOf(RARuziv::GetPageResources(created)));
}

TEST_F(PagesOfDocuments, HandlesFollowTheirPages) {
  TestDocument const document(MakeFile(kTrees[0].nodes));
  TestPage const a(document, 0), b(document, 1), c(document, 2);
  EXPECT_EQ(a.page, TestPage(document, 0).page);
  EXPECT_EQ(document.doc, RARuziv::GetPageDocument(a));
  RARuziv::MovePage(document, -2, 0);
  EXPECT_EQ(2, RARuziv::GetPageIndex(a));
  EXPECT_EQ(0, RARuziv::GetPageIndex(b));
  RARuziv::DeletePages(document, 0, 0, nullptr, nullptr);
  EXPECT_FAILS(BadArgument, RARuziv::GetPageIndex(b));
  EXPECT_EQ(QorObj(), RARuziv::GetPageObject(b));
  EXPECT_EQ(1, RARuziv::GetPageIndex(a));
  EXPECT_EQ(0, RARuziv::GetPageIndex(c));
  EXPECT_FAILS(BadPage, RARuziv::DeletePages(document, 0, 2, nullptr, nullptr));
  EXPECT_FAILS(BadPage, RARuziv::MovePage(document, 2, 0));
  EXPECT_EQ("ca", Letters(document));

  QorObj const object = RARuziv::GetPageObject(c);
  RARuziv::ReleasePage(c);
  EXPECT_FAILS(BadArgument, RARuziv::GetPageIndex(c));
  EXPECT_EQ("(c)", TextOf(Qor::GetByKey(object, "L")));
}

TEST_F(PagesOfDocuments, DestroyedOnesAreGoneAtOnce) {
  for (int const count : {3, 200}) {  // which are read at once, or not
    TestDocument const document(RARuziv::CreateDocument());
    FixedRect const box{Fixed::Whole(0), Fixed::Whole(9), Fixed::Whole(9), Fixed::Whole(0)};
    for (int i = 0; i < count; i++) RARuziv::ReleasePage(RARuziv::CreatePage(document, PagePosition::Last, &box));
    QorObj const second = RARuziv::GetPageObject(TestPage(document, 1)),
                 third = RARuziv::GetPageObject(TestPage(document, 2));
    TestPage const held(document, 1);
    Qor::Destroy(second);
    EXPECT_EQ(count - 1, RARuziv::CountPages(document));
    EXPECT_TRUE(Qor::AreEqual(third, RARuziv::GetPageObject(TestPage(document, 1))));
  }
}

TEST_F(PagesOfDocuments, ChangesByHandAreSeen) {
  TestDocument const document(MakeFile(kTrees[0].nodes));
  EXPECT_EQ("abc", Letters(document));
  Qor::RemoveItemAt(Qor::GetByKey(document.Object(4), "Kids"), 0);
  Qor::PutByKey(document.Object(4), "Count", Qor::NewInteger({}, 0, 1));
  Qor::PutByKey(document.Object(2), "Count", Qor::NewInteger({}, 0, 2));
  EXPECT_EQ("ac", Letters(document));
}

TEST_F(PagesOfDocuments, LabelsStayWithTheirPages) {
  // Of ten pages, two have Roman numbers, the others count from 1; the last has a name.
  std::string const kLabels = "[0<</S/r>>2<</S/D>>9<</P(end)>>]";
  struct {
    char const* action;
    void (*change)(CoreDoc doc);
    std::string labels;
  } const cases[] = {
      {"delete some", [](CoreDoc doc) { RARuziv::DeletePages(doc, 4, 6, nullptr, nullptr); },
       "[0<</S/r>>2<</S/D>>6<</P(end)>>]"},
      {"delete where a range begins", [](CoreDoc doc) { RARuziv::DeletePages(doc, 1, 3, nullptr, nullptr); },
       "[0<</S/r>>1<</S/D>>6<</P(end)>>]"},
      {"delete a range", [](CoreDoc doc) { RARuziv::DeletePages(doc, 0, 1, nullptr, nullptr); },
       "[0<</S/D>>7<</P(end)>>]"},
      {"delete the last", [](CoreDoc doc) { RARuziv::DeletePages(doc, -2, -2, nullptr, nullptr); },
       "[0<</S/r>>2<</S/D>>]"},
      {"insert first",
       [](CoreDoc doc) {
         RARuziv::InsertPages(doc, -1, doc, 0, 3, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
       },
       "[0<</S/r>>5<</S/D>>12<</P(end)>>]"},
      {"insert before labels that begin behind the first page",
       [](CoreDoc doc) {
         QorObj const catalog = Qor::GetCatalog(RARuziv::GetObjectStore(doc));
         QorObj const ranges = Qor::GetByKey(Qor::GetByKey(catalog, "PageLabels"), "Nums");
         for (int i = 0; i < 2; i++) Qor::RemoveItemAt(ranges, 0);
         RARuziv::InsertPages(doc, -1, doc, 0, 3, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
       },
       "[0<</S/D>>5<</S/D>>12<</P(end)>>]"},
      {"insert between ranges",
       [](CoreDoc doc) {
         RARuziv::InsertPages(doc, 1, doc, 0, 3, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
       },
       "[0<</S/r>>5<</S/D>>12<</P(end)>>]"},
      {"move", [](CoreDoc doc) { RARuziv::MovePage(doc, -2, 0); }, "[0<</S/r>>1<</S/D>>8<</P(end)>>9<</S/D/St 10>>]"},
      {"move one with a name", [](CoreDoc doc) { RARuziv::MovePage(doc, 3, 9); },
       "[0<</S/r>>2<</S/D>>4<</P(end)>>5<</S/D/St 3>>]"},
      {"delete before numbers that go on behind a name",
       [](CoreDoc doc) {
         RARuziv::MovePage(doc, 3, 9);
         RARuziv::DeletePages(doc, 2, 2, nullptr, nullptr);
       },
       "[0<</S/r>>2<</S/D>>3<</P(end)>>4<</S/D/St 2>>]"},
      {"delete what numbers behind a name go on from",
       [](CoreDoc doc) {
         RARuziv::MovePage(doc, 3, 9);
         RARuziv::DeletePages(doc, 2, 3, nullptr, nullptr);
       },
       "[0<</S/r>>2<</P(end)>>3<</S/D>>]"},
      {"move a name there and back",
       [](CoreDoc doc) {
         RARuziv::MovePage(doc, 3, 9);
         RARuziv::MovePage(doc, PagePosition::Last, 4);
       },
       kLabels},
      {"insert behind a name and before numbers",
       [](CoreDoc doc) {
         RARuziv::MovePage(doc, PagePosition::BeforeFirst, 9);
         RARuziv::InsertPages(doc, 0, doc, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
       },
       "[0<</P(end)>>1<</S/r>>4<</S/D>>]"},
      {"reverse slides, each with a name",
       [](CoreDoc doc) {
         for (int32_t i = 0; i < 10; i++) {
           char const name = static_cast<char>('0' + i);
           RARuziv::SetPageLabel(doc, i, RARuziv::CreatePageLabel(doc, Name("None"), &name, 1, 1));
         }
         for (int32_t i = 0; i < 9; i++) RARuziv::MovePage(doc, i - 1, 9);
       },
       "[0<</P(9)>>1<</P(8)>>2<</P(7)>>3<</P(6)>>4<</P(5)>>5<</P(4)>>6<</P(3)>>7<</P(2)>>8<</P(1)>>9<</P(0)>>]"},
  };
  LargeTree tree;
  tree.AddNode(0, {10});
  tree.objects[0] = "<</Type/Catalog/Pages 2 0 R/PageLabels<</Nums" + kLabels + ">>>>";
  for (auto const& test : cases) {
    TestDocument const document(MakePdf(tree.objects));
    test.change(document);
    QorObj const catalog = Qor::GetCatalog(RARuziv::GetObjectStore(document));
    EXPECT_EQ(test.labels, TextOf(Qor::GetByKey(Qor::GetByKey(catalog, "PageLabels"), "Nums"))) << test.action;
  }
}

// ---- Large trees, which are not read whole --------------------------------------------------------------------------

TEST_F(PagesOfDocuments, LargeTreesKeepTheirOrder) {
  std::vector<std::pair<char const*, LargeTree>> trees(4);
  trees[0].first = "flat";
  trees[0].second.AddNode(0, {1000});
  trees[1].first = "three levels";
  trees[1].second.AddNode(0, {10, 8, 12});
  trees[2].first = "one page in each node";
  trees[2].second.AddNode(0, {300, 1});
  trees[3].first = "a wrong count far down";
  trees[3].second.AddNode(0, {40, 5, 5});
  auto const node = std::find_if(trees[3].second.objects.begin() + 1000, trees[3].second.objects.end(),
                                 [](std::string const& object) { return object.find("/Count 5") != object.npos; });
  ASSERT_NE(trees[3].second.objects.end(), node);
  node->replace(node->find("/Count 5"), 8, "/Count 6");

  for (auto const& [shape, tree] : trees) {
    SCOPED_TRACE(shape);
    TestDocument const document(MakePdf(tree.objects));
    std::vector<int32_t> expected(tree.pages);
    std::iota(expected.begin(), expected.end(), 0);
    std::minstd_rand random(3);
    auto const any = [&] { return static_cast<int32_t>(random() % expected.size()); };
    auto const check = [&](int32_t index) {
      TestPage const page(document, index);
      ASSERT_EQ(expected[index], Qor::GetInteger(Qor::GetByKey(RARuziv::GetPageObject(page), "N"))) << index;
      ASSERT_EQ(index, RARuziv::GetPageIndex(page));
    };
    for (int i = 0; i < 1500; i++) {
      int32_t const from = any(), to = any();
      auto const place = expected.begin() + from;
      int32_t const number = *place;
      switch (random() % 4) {
        case 0:
          RARuziv::DeletePages(document, from, from, nullptr, nullptr);
          expected.erase(place);
          break;
        case 1:
          RARuziv::MovePage(document, to - 1, from);
          expected.erase(place);
          expected.insert(expected.begin() + (to > from ? to - 1 : to), number);
          break;
        case 2:
          RARuziv::InsertPages(document, to - 1, document, from, 1, InsertFlags::None, nullptr, nullptr, nullptr,
                               nullptr);
          expected.insert(expected.begin() + to, number);
          break;
        default:
          check(from);
          check(to);
      }
    }
    ASSERT_EQ(expected.size(), static_cast<size_t>(RARuziv::CountPages(document)));
    for (int32_t i = 0; i < RARuziv::CountPages(document); i++) check(i);
    CheckTree(Qor::GetByKey(Qor::GetCatalog(RARuziv::GetObjectStore(document)), "Pages"));
  }
}

// Whoever holds pages finds them and their labels, wherever others come and go, and whether or not he looks at the
// labels' objects meanwhile.
TEST_F(PagesOfDocuments, AreFoundWhileOthersComeAndGo) {
  struct Labelled {
    CorePage page;
    std::string text;
    bool isName;  // else a number follows, that of the page among all with this text
  };
  using Labels = std::vector<Labelled>;
  constexpr int32_t kPages = 300;
  std::string numbers;
  Labels pages;
  for (int32_t i = 0; i < kPages; i++) {
    if (i < 200 || i % 7 == 0) {
      bool const isName = i % 3 == 1;
      pages.push_back({{}, (isName ? "n" : "p") + std::to_string(i) + "-", isName});
      numbers += std::to_string(i) + (isName ? "<</P(" : "<</S/D/P(") + pages.back().text + ")>>";
    } else {
      pages.push_back(pages.back());
    }
  }
  LargeTree tree;
  tree.AddNode(0, {kPages});
  tree.objects[0] = "<</Type/Catalog/Pages 2 0 R/PageLabels<</Nums[" + numbers + "]>>>>";
  TestDocument const document(MakePdf(tree.objects));
  for (int32_t i = 0; i < kPages; i++) pages[i].page = RARuziv::AcquirePage(document, i);

  // Goes on with the number before it, else with that behind it.
  auto const insert = [](Labels& labels, int32_t index, CorePage page) {
    bool const isBehindNumber = index && !labels[index - 1].isName;
    bool const isBeforeNumber = index < int32_t(labels.size()) && !labels[index].isName;
    Labelled label = labels[isBehindNumber || !isBeforeNumber ? index - 1 : index];
    label.page = page;
    labels.insert(labels.begin() + index, label);
  };

  std::minstd_rand random(5);
  FixedRect const box = {{}, Fixed::Whole(10), Fixed::Whole(10), {}};
  for (int step = 0; step < 2000; step++) {
    int32_t const count = static_cast<int32_t>(pages.size()), places[] = {0, count - 1, int32_t(random() % count)};
    int32_t const index = places[random() % 3], to = places[random() % 3];
    Labels changed = pages;
    switch (random() % 4) {
      case 0:
        insert(changed, index, {});
        changed[index].page = RARuziv::CreatePage(document, index - 1, &box);
        break;
      case 1: {
        int32_t const removed = std::min<int32_t>(count - index, 1 + random() % 3);
        changed.erase(changed.begin() + index, changed.begin() + index + removed);
        if (count - removed < 70 || changed.front().isName || changed.back().isName) continue;
        RARuziv::DeletePages(document, index, index + removed - 1, nullptr, nullptr);
        break;
      }
      case 2: {
        if (to != index && to != index + 1) {
          int32_t const place = to > index ? to - 1 : to;
          changed.erase(changed.begin() + index);
          if (pages[index].isName) {
            changed.insert(changed.begin() + place, pages[index]);
          } else {
            insert(changed, place, pages[index].page);
          }
          if (changed.front().isName || changed.back().isName) continue;
        }
        RARuziv::MovePage(document, to - 1, index);
        break;
      }
      case 3: {
        ASSERT_EQ(index, RARuziv::GetPageIndex(pages[index].page)) << step;
        char text[32];
        RARuziv::GetPageLabelText(document, index, text, sizeof text - 1);
        Labelled const& own = pages[index];
        auto const number = std::count_if(pages.begin(), pages.begin() + index + 1,
                                          [&own](Labelled const& other) { return other.text == own.text; });
        ASSERT_EQ(own.text + (own.isName ? "" : std::to_string(number)), text) << step;
        if (random() % 8) break;
        QorObj const catalog = Qor::GetCatalog(RARuziv::GetObjectStore(document));
        QorObj const first = Qor::GetItem(Qor::GetByKey(Qor::GetByKey(catalog, "PageLabels"), "Nums"), 1);
        if (IsDictionary(first)) {
          ASSERT_EQ("(" + pages[0].text + ")", TextOf(Qor::GetByKey(first, "P"))) << step;
        }
      }
    }
    pages = std::move(changed);
  }
}

// A node in the middle says that it has six pages more. Until all of them are read, the pages behind it seem to have
// higher numbers.
TEST_F(PagesOfDocuments, WrongCountsMisleadNobodyWhoChangesThem) {
  LargeTree tree;
  tree.AddNode(0, {20, 10});
  auto const claim = [](std::string& node, char const* count, char const* claimed) {
    node.replace(node.find(count), std::strlen(count), claimed);
  };
  claim(tree.objects[1], "/Count 200", "/Count 206");
  claim(tree.objects[2 + 11 * 5], "/Count 10", "/Count 16");
  auto const numberOf = [](CorePage page) { return Qor::GetInteger(Qor::GetByKey(RARuziv::GetPageObject(page), "N")); };
  std::string const file = MakePdf(tree.objects);
  {
    TestDocument const document(file);
    ASSERT_EQ(206, RARuziv::CountPages(document));
    int32_t const number = numberOf(TestPage(document, 150));
    RARuziv::DeletePages(document, 150, 150, nullptr, nullptr);
    ASSERT_EQ(199, RARuziv::CountPages(document));
    for (int32_t i = 0; i < 199; i++) EXPECT_EQ(i < number ? i : i + 1, numberOf(TestPage(document, i)));
  }
  {
    TestDocument const document(file);
    int32_t const number = numberOf(TestPage(document, 150));
    RARuziv::MovePage(document, PagePosition::BeforeFirst, 150);
    EXPECT_EQ(number, numberOf(TestPage(document, 0)));
  }
  TestDocument const source(file), target(RARuziv::CreateDocument());
  RARuziv::InsertPages(target, PagePosition::Last, source, 0, PagePosition::All, InsertFlags::None, nullptr, nullptr,
                       nullptr, nullptr);
  EXPECT_EQ(200, RARuziv::CountPages(target));
  TestDocument const document(file);
  FixedRect const box = {{}, Fixed::Whole(10), Fixed::Whole(10), {}};
  TestPage const last(RARuziv::CreatePage(document, PagePosition::Last, &box));
  EXPECT_EQ(RARuziv::CountPages(document) - 1, RARuziv::GetPageIndex(last));
}

}  // namespace
