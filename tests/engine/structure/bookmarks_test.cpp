/*
 * Builds, changes and reads bookmark trees and compares them in two short text forms. Tree prints
 * the nesting as "A(B C) D" and checks the links in both directions as it goes, while Lines prints
 * what "mutool show" would, so that a second reader can confirm the result. Build is the reverse
 * of Tree, and Find fetches a handle by title; most tests build a tree, change it through such
 * handles and print it again. Damaged outlines are written as raw objects and must read sensibly,
 * without marking the document as changed, until the first real change repairs them. The
 * comparisons with other readers need mutool.
 */
#include <algorithm>
#include <filesystem>
#include <sstream>

#include "engine/api/brio_support.h"
#include "engine/api/codes_color.h"
#include "tests/corpus.h"
#include "tests/engine/save_support.h"
#include "tests/engine/structure_support.h"

namespace {

struct Bookmarks : testing::Test {
  ThrowErrors const errors;
};

// The root has no title and gives an empty string, which is how a test can tell it from other
// parents.
std::string TitleOf(CoreBookmark bookmark) {
  CallersText title;
  RARuziv::GetBookmarkTitle(bookmark, title);
  return title.Utf8();
}

// The tree below a bookmark, such as "A(B C) D". Walked from the front, and checked from the back.
std::string TreeBelow(CoreBookmark parent) {
  std::string text;
  // Starts out null, which matches both the missing previous sibling of the first item and the
  // missing last child of a bookmark without children.
  CoreBookmark last;
  for (CoreBookmark item = RARuziv::GetFirstChildBookmark(parent); item; item = RARuziv::GetNextBookmark(item)) {
    text += (text.empty() ? "" : " ") + TitleOf(item);
    // For "A(B C) D" this adds "(B C)" after A, and D then follows with a space. An item without
    // children gets no brackets.
    if (std::string const below = TreeBelow(item); !below.empty()) text += '(' + below + ')';
    EXPECT_TRUE(RARuziv::IsSameBookmark(parent, RARuziv::GetParentBookmark(item)));
    EXPECT_EQ(last, RARuziv::GetPreviousBookmark(item));
    last = item;
  }
  EXPECT_EQ(last, RARuziv::GetLastChildBookmark(parent));
  return text;
}
std::string Tree(CoreDoc doc) { return TreeBelow(RARuziv::GetBookmarkRoot(doc)); }

// Gives the first match in reading order, or a null bookmark if there is none. Bookmarks that have
// been unlinked are not found, so their handles must be fetched before.
CoreBookmark Find(CoreDoc doc, char const* title, int32_t depth = BookmarkDepth::AllLevels) {
  return RARuziv::FindBookmark(RARuziv::GetBookmarkRoot(doc), CallersText(title), depth);
}

// ---- Against other readers ------------------------------------------------------------------------------------------

// As "mutool show FILE outline" prints it, without the place on the page.
void PrintLines(CoreDoc doc, CoreBookmark parent, std::string& lines) {
  for (CoreBookmark item = RARuziv::GetFirstChildBookmark(parent); item; item = RARuziv::GetNextBookmark(item)) {
    // The mark is "|" for an item without children, "-" for an open one and "+" for a closed one.
    lines += !RARuziv::HasChildBookmarks(item) ? '|' : RARuziv::IsBookmarkOpen(item) ? '-' : '+';
    // Top-level items have indent 0 but one tab in mutool's output, hence the added 1.
    lines += std::string(RARuziv::GetBookmarkIndent(item) + 1, '\t') + '"' + TitleOf(item) + '"';
    CoreAction const action = RARuziv::GetBookmarkAction(item);
    if (RARuziv::IsActionValid(action) && RARuziv::GetActionSubtype(action) == Name("GoTo")) {
      // A destination may be given by name, and resolving it leads to one with a page. Of the
      // values read from it just the page is used; it counts from 0, while the output counts from
      // 1.
      CoreViewDestination const place = RARuziv::ResolveDestination(RARuziv::GetActionDestination(action), doc);
      int32_t page;
      Atom fit;
      FixedRect rect;
      Fixed zoom;
      RARuziv::GetViewDestination(place, &page, &fit, &rect, &zoom);
      lines += "\t#page=" + std::to_string(page + 1);
    } else {
      lines += "\t(null)";
    }
    lines += '\n';
    PrintLines(doc, item, lines);
  }
}

std::string Lines(CoreDoc doc) {
  std::string lines;
  PrintLines(doc, RARuziv::GetBookmarkRoot(doc), lines);
  return lines;
}

std::string LinesOfMutool(std::string const& path) {
  std::istringstream output(OutputOfTool("mutool show '" + path + "' outline"));
  std::string lines;
  // Cuts "#page=2&view=..." down to "#page=2". Without an "&", find gives npos and substr keeps
  // the whole line.
  for (std::string line; std::getline(output, line);) lines += line.substr(0, line.find('&')) + '\n';
  return lines;
}

TEST_F(Bookmarks, LookAsInOtherReaders) {
  int withBookmarks = 0;
  for (auto const& [path, pages, password] : CorpusFiles()) {
    // Files that need a password are left out, since they are opened without one here.
    if (!password.empty()) continue;
    std::string const expected = LinesOfMutool(path);
    if (expected.empty()) continue;
    TestDocument const document(OpenOnDisk(path));
    EXPECT_EQ(expected, Lines(document)) << path;
    // Reading the whole outline, actions included, must not count as a change. This has to be
    // checked before the new bookmark is made.
    EXPECT_FALSE(Has(RARuziv::GetDocumentFlags(document), DocumentFlags::IsModified)) << path;
    // A new one changes nothing else.
    RARuziv::CreateChildBookmark(RARuziv::GetBookmarkRoot(document), CallersText("new"));
    EXPECT_EQ(expected + "|\t\"new\"\t(null)\n", LinesOfMutool(SavedCopy(document).path)) << path;
    withBookmarks++;
  }
  // Without this the test would also pass if mutool printed nothing for any file.
  EXPECT_GT(withBookmarks, 0);
}

TEST_F(Bookmarks, LookTheSameInOtherReadersOnceSaved) {
  TestDocument const document(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]>>",
                                       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]>>",
                                       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]>>"}));
  CoreBookmark const root = RARuziv::GetBookmarkRoot(document);
  CoreBookmark const chapter = RARuziv::CreateChildBookmark(root, CallersText("Глава 1 – 章"));
  // The emoji lies beyond the 16-bit range, so it takes two UTF-16 units in the stored title and
  // both have to survive saving.
  CoreBookmark const section = RARuziv::CreateChildBookmark(chapter, CallersText("§ 1 \xF0\x9F\x98\x80"));
  CorePage const page = RARuziv::AcquirePage(document, 1);
  FixedRect const rect{Fixed::Whole(10), Fixed::Whole(90), Fixed::Whole(20), Fixed::Whole(80)};
  CoreViewDestination const place =
      RARuziv::CreateViewDestination(document, page, Name(FitType::XYZ), &rect, Fixed::Whole(1), 0);
  // The destination is used after the page has been released, so it may not depend on that handle.
  RARuziv::ReleasePage(page);
  RARuziv::SetBookmarkAction(section, RARuziv::CreateGoToAction(document, place, document));
  // The copy takes along the section and its action under a new title. It is made before the
  // chapter is closed, so the chapter prints "+" and the copy "-".
  RARuziv::AddBookmarkSubtree(root, chapter, CallersText("Copy"));
  RARuziv::SetBookmarkOpen(chapter, 0);
  EXPECT_EQ(
      "+\t\"Глава 1 – 章\"\t(null)\n|\t\t\"§ 1 \xF0\x9F\x98\x80\"\t#page=2\n"
      "-\t\"Copy\"\t(null)\n|\t\t\"§ 1 \xF0\x9F\x98\x80\"\t#page=2\n",
      Lines(document));
  // The literal above pins down what the engine reads, and this checks that mutool sees the same
  // in the saved file.
  EXPECT_EQ(Lines(document), LinesOfMutool(SavedCopy(document).path));
}

// ---- Changing the tree ----------------------------------------------------------------------------------------------

constexpr char kCatalog[] = "<</Type/Catalog/Pages 2 0 R>>", kPages[] = "<</Type/Pages/Count 0/Kids[]>>";

// Makes the tree that Tree() prints so.
void Build(CoreBookmark parent, std::string const& text) {
  CoreBookmark last;
  std::vector<CoreBookmark> parents = {parent};
  std::string title;
  // The added space ends the last title, which would otherwise never be made. Spaces and brackets
  // end titles and so cannot be part of one.
  for (char const c : text + ' ') {
    if (c != ' ' && c != '(' && c != ')') {
      title += c;
      continue;
    }
    // The item is made before the bracket is handled, as it still belongs to the current parent.
    // In "A(B) C", A is made at "(" and becomes the parent, B is made below it at ")", and C goes
    // back to the top.
    if (!title.empty()) last = RARuziv::CreateChildBookmark(parents.back(), CallersText(title));
    title.clear();
    if (c == '(') parents.push_back(last);
    if (c == ')') parents.pop_back();
  }
}

// Counts the items on show with the present open and closed states, not all there are: what lies
// below a closed item is left out.
int32_t CountOf(CoreDoc doc) { return RARuziv::GetBookmarkCount(RARuziv::GetBookmarkRoot(doc)); }

TEST_F(Bookmarks, GetTheirRootWithTheFirstOfThem) {
  TestDocument const document(MakePdf({kCatalog, kPages}));
  CoreBookmark const root = RARuziv::GetBookmarkRoot(document);
  EXPECT_TRUE(RARuziv::IsBookmarkValid(root));
  EXPECT_EQ(root, RARuziv::GetBookmarkRoot(document));
  EXPECT_EQ("", Tree(document));
  // Asking for the root of a document without an outline gives a usable bookmark but must not mark
  // the document as changed.
  EXPECT_FALSE(Has(RARuziv::GetDocumentFlags(document), DocumentFlags::IsModified));

  RARuziv::CreateChildBookmark(root, CallersText("A"));
  RARuziv::CreateChildBookmark(root, CallersText("B"));
  // The handle was taken before the outline had any items and still has to stand for the root now.
  EXPECT_TRUE(RARuziv::IsSameBookmark(root, RARuziv::GetBookmarkRoot(document)));
  EXPECT_EQ("A B", TreeBelow(root));
  EXPECT_EQ("<</Type/Outlines/First 4 0 R/Last 7 0 R/Count 2>>", TextOf(RARuziv::GetBookmarkObject(root)));
  EXPECT_NE(ReadFile(SavedCopy(document).path).find("/Info"), std::string::npos) << "without it some drop them";

  // One that is closed before it has children stays so.
  CoreBookmark const first = RARuziv::GetFirstChildBookmark(root);
  RARuziv::SetBookmarkOpen(first, 0);
  RARuziv::CreateChildBookmark(first, CallersText("A1"));
  RARuziv::CreateChildBookmark(first, CallersText("A2"));
  EXPECT_FALSE(RARuziv::IsBookmarkOpen(first));
  // A and B are counted; A1 and A2 lie below a closed item and are not.
  EXPECT_EQ(2, RARuziv::GetBookmarkCount(root));
}

TEST_F(Bookmarks, MoveWithTheirChildren) {
  // All cases start from "A(A1(x y) A2) B(B1) C", which has 8 items, all on show. In the calls the
  // first bookmark names the place and the second is the one that moves. Copying A below its own
  // A1 gives 13: the 8 from before and 5 for the copy, which holds A's children as they were and
  // not itself.
  struct {
    char const* name;
    void (*change)(CoreDoc doc);
    char const* tree;
    int32_t count;
  } const cases[] = {
      {"first", [](CoreDoc doc) { RARuziv::AddPreviousBookmark(Find(doc, "A"), Find(doc, "B")); },
       "B(B1) A(A1(x y) A2) C", 8},
      {"next to itself", [](CoreDoc doc) { RARuziv::AddNextBookmark(Find(doc, "A"), Find(doc, "B")); },
       "A(A1(x y) A2) B(B1) C", 8},
      {"before the one it follows", [](CoreDoc doc) { RARuziv::AddPreviousBookmark(Find(doc, "B"), Find(doc, "A")); },
       "A(A1(x y) A2) B(B1) C", 8},
      {"up", [](CoreDoc doc) { RARuziv::AddNextBookmark(Find(doc, "C"), Find(doc, "A1")); }, "A(A2) B(B1) C A1(x y)",
       8},
      {"down", [](CoreDoc doc) { RARuziv::AddChildBookmark(Find(doc, "y"), Find(doc, "B")); }, "A(A1(x y(B(B1))) A2) C",
       8},
      {"to the end", [](CoreDoc doc) { RARuziv::AddChildBookmark(RARuziv::GetBookmarkRoot(doc), Find(doc, "A")); },
       "B(B1) C A(A1(x y) A2)", 8},
      {"new sibling", [](CoreDoc doc) { RARuziv::CreateNextBookmark(Find(doc, "x"), CallersText("n")); },
       "A(A1(x n y) A2) B(B1) C", 9},
      {"out", [](CoreDoc doc) { RARuziv::UnlinkBookmark(Find(doc, "A")); }, "B(B1) C", 3},
      {"out and in again",
       [](CoreDoc doc) {
         // The handle is kept because Find walks down from the root and could not reach A1 once it
         // is unlinked. A bookmark outside the tree can still get children, and z comes along when
         // it is put back.
         CoreBookmark const bookmark = Find(doc, "A1");
         RARuziv::UnlinkBookmark(bookmark);
         RARuziv::CreateChildBookmark(bookmark, CallersText("z"));
         RARuziv::AddChildBookmark(Find(doc, "C"), bookmark);
       },
       "A(A2) B(B1) C(A1(x y z))", 9},
      {"gone",
       [](CoreDoc doc) {
         // The handle to x is taken first to show that destroying A also ends what lies two levels
         // below it.
         CoreBookmark const below = Find(doc, "x");
         RARuziv::DestroyBookmark(Find(doc, "A"));
         EXPECT_FALSE(RARuziv::IsBookmarkValid(below));
       },
       "B(B1) C", 3},
      {"copied below itself",
       [](CoreDoc doc) { RARuziv::AddBookmarkSubtree(Find(doc, "A1"), Find(doc, "A"), CallersText("copy")); },
       "A(A1(x y copy(A1(x y) A2)) A2) B(B1) C", 13},
      {"into a closed one",
       [](CoreDoc doc) {
         RARuziv::SetBookmarkOpen(Find(doc, "A"), 0);
         // A closed bookmark stores its count as a negative number: A1, x, y and A2 make -4.
         // Adding B with its child B1 makes it -6, while the document shows just A and C.
         EXPECT_EQ(-4, RARuziv::GetBookmarkCount(Find(doc, "A")));
         RARuziv::AddChildBookmark(Find(doc, "A"), Find(doc, "B"));
         EXPECT_EQ(-6, RARuziv::GetBookmarkCount(Find(doc, "A")));
       },
       "A(A1(x y) A2 B(B1)) C", 2},
      {"closed and opened",
       [](CoreDoc doc) {
         // With A closed, A, B, B1 and C are left, which makes 4. Opening A again adds A1 and A2
         // for 6, but not x and y, because A1 keeps its own closed state.
         RARuziv::SetBookmarkOpen(Find(doc, "A1"), 0);
         RARuziv::SetBookmarkOpen(Find(doc, "A"), 0);
         EXPECT_EQ(4, CountOf(doc));
         RARuziv::SetBookmarkOpen(Find(doc, "A"), 1);
         EXPECT_FALSE(RARuziv::IsBookmarkOpen(Find(doc, "A1")));
       },
       "A(A1(x y) A2) B(B1) C", 6},
  };
  for (auto const& [name, change, tree, count] : cases) {
    SCOPED_TRACE(name);
    TestDocument const document(MakePdf({kCatalog, kPages}));
    Build(RARuziv::GetBookmarkRoot(document), "A(A1(x y) A2) B(B1) C");
    // Checks the starting point, so that an error in Build is not taken for one in the change.
    ASSERT_EQ("A(A1(x y) A2) B(B1) C", Tree(document));
    change(document);
    EXPECT_EQ(tree, Tree(document));
    EXPECT_EQ(count, CountOf(document));
  }
}

TEST_F(Bookmarks, AreCountedHoweverDeepTheyLie) {
  constexpr int32_t kLevels = 300;
  TestDocument const document(MakePdf({kCatalog, kPages}));
  // The index in this list is the level: the root is at 0 and items[250] is the 250th item down.
  std::vector<CoreBookmark> items = {RARuziv::GetBookmarkRoot(document)};
  for (int32_t i = 0; i < kLevels; i++) items.push_back(RARuziv::CreateChildBookmark(items.back(), CallersText("a")));
  EXPECT_EQ(kLevels, CountOf(document));
  // Closing level 250 hides levels 251 to 300 but not the item itself, so 250 remain.
  RARuziv::SetBookmarkOpen(items[250], 0);
  EXPECT_EQ(250, CountOf(document));
  // The new item lies above the closed one and is on show. The change has to travel up 240 levels
  // to the root, whose stored Count goes from 250 to 251.
  RARuziv::CreateChildBookmark(items[240], CallersText("b"));
  QorObj const root = RARuziv::GetBookmarkObject(items[0]);
  EXPECT_EQ("251", TextOf(Qor::GetByKey(root, "Count")));
}

TEST_F(Bookmarks, RefuseToHoldThemselves) {
  TestDocument const document(MakePdf({kCatalog, kPages})), other(MakePdf({kCatalog, kPages}));
  CoreBookmark const root = RARuziv::GetBookmarkRoot(document);
  // C lies two levels below A, so putting A below or next to C would make a loop, also when the
  // target is not A's direct child.
  Build(root, "A(B(C)) D");
  Build(RARuziv::GetBookmarkRoot(other), "X");
  CoreBookmark const a = Find(document, "A"), c = Find(document, "C"), d = Find(document, "D");
  EXPECT_FAILS(BadArgument, RARuziv::AddChildBookmark(c, a));
  EXPECT_FAILS(BadArgument, RARuziv::AddChildBookmark(a, a));
  EXPECT_FAILS(BadArgument, RARuziv::AddNextBookmark(c, a));
  EXPECT_FAILS(BadArgument, RARuziv::AddNextBookmark(d, d));
  // The root can have no siblings and cannot be moved or destroyed, and bookmarks do not move
  // between documents.
  EXPECT_FAILS(BadArgument, RARuziv::AddPreviousBookmark(root, d));
  EXPECT_FAILS(BadArgument, RARuziv::AddChildBookmark(d, root));
  EXPECT_FAILS(BadArgument, RARuziv::AddChildBookmark(d, Find(other, "X")));
  EXPECT_FAILS(BadArgument, RARuziv::CreateNextBookmark(root, CallersText("x")));
  EXPECT_FAILS(BadArgument, RARuziv::DestroyBookmark(root));
  EXPECT_FAILS(BadArgument, RARuziv::GetNextBookmark({}));
  // A refused call must leave the tree as it was, so nothing may be unlinked before the arguments
  // are checked.
  EXPECT_EQ("A(B(C)) D", Tree(document));
}

TEST_F(Bookmarks, AreFoundInReadingOrder) {
  TestDocument const document(MakePdf({kCatalog, kPages}));
  // The three T's lie at levels 3, 2 and 1 in reading order, so the depth decides which one is
  // found first: all levels give the one in B, 2 the one in C, and 1 the one at the top, whose
  // parent is the untitled root.
  Build(RARuziv::GetBookmarkRoot(document), "A(B(T)) C(T) T");
  auto const parentOf = [&](int32_t depth) {
    CoreBookmark const found = Find(document, "T", depth);
    return found ? TitleOf(RARuziv::GetParentBookmark(found)) : "none";
  };
  EXPECT_EQ("B", parentOf(BookmarkDepth::AllLevels));
  EXPECT_EQ("", parentOf(1));
  EXPECT_EQ("C", parentOf(2));
  EXPECT_EQ("none", parentOf(0));
  // The search stays below the bookmark it is given; C is a sibling of A and is not reached.
  EXPECT_FALSE(RARuziv::FindBookmark(Find(document, "A"), CallersText("C"), BookmarkDepth::AllLevels));
  EXPECT_EQ(2, RARuziv::GetBookmarkIndent(Find(document, "T")));
  EXPECT_EQ(0, RARuziv::GetBookmarkIndent(Find(document, "A")));
}

// ---- What a bookmark has --------------------------------------------------------------------------------------------

TEST_F(Bookmarks, KeepWhatTheyLeadTo) {
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/Outlines 4 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]>>",
               "<</Type/Page/Parent 2 0 R>>", "<</First 5 0 R/Last 5 0 R/Count 1>>",
               "<</Title(A)/Parent 4 0 R/Dest[3 0 R/XYZ 1 2 3]>>"}));
  CoreBookmark const bookmark = Find(document, "A");
  CoreAction const action = RARuziv::GetBookmarkAction(bookmark);
  // The bookmark in the file has a Dest and no action. It is presented as a GoTo action with the
  // same destination, without writing anything to the document.
  EXPECT_EQ("<</S/GoTo/D[3 0 R/XYZ 1 2 3]>>", TextOf(action));
  EXPECT_EQ(action, RARuziv::GetBookmarkAction(bookmark));  // looking again takes no more memory
  EXPECT_FALSE(Has(RARuziv::GetDocumentFlags(document), DocumentFlags::IsModified));

  // Another bookmark gets one of its own.
  CoreBookmark const other = RARuziv::CreateChildBookmark(bookmark, CallersText("B"));
  // The action is copied for the second bookmark: the handles differ and the text is the same.
  // Destroying that bookmark therefore leaves the first one's action alone.
  RARuziv::SetBookmarkAction(other, action);
  EXPECT_NE(action, RARuziv::GetBookmarkAction(other));
  EXPECT_EQ(TextOf(action), TextOf(RARuziv::GetBookmarkAction(other)));
  RARuziv::DestroyBookmark(other);

  // What is changed through the action shows in the bookmark, and in the action when the bookmark gets it.
  QorObj const place = RARuziv::GetActionDestination(action);
  // Item 4, counted from 0, is the last number of the destination. The action shares its array
  // with the bookmark, so the 3 becomes 9 in Dest too.
  Qor::PutItem(place, 4, Qor::NewInteger({}, 0, 9));
  EXPECT_EQ("[3 0 R/XYZ 1 2 9]", TextOf(Qor::GetByKey(document.Object(5), "Dest")));
  RARuziv::SetBookmarkAction(bookmark, action);
  // Setting the action replaces Dest by A, so the bookmark does not lead to two places. First,
  // Last and Count are missing as well, since its one child has been destroyed.
  EXPECT_EQ("<</Title(A)/Parent 4 0 R/A<</S/GoTo/D[3 0 R/XYZ 1 2 9]>>>>", TextOf(document.Object(5)));
  RARuziv::RemoveBookmarkAction(bookmark);
  EXPECT_FALSE(RARuziv::GetBookmarkAction(bookmark));

  // Actions of other documents, and of none, become this document's own.
  TestDocument const source(MakePdf({kCatalog, kPages, "<</S/URI/URI(x)/Next 4 0 R>>", "<</S/Named/N/NextPage>>"}));
  RARuziv::SetBookmarkAction(bookmark, {source.Object(3)});
  CoreAction const copy = RARuziv::GetBookmarkAction(bookmark);
  EXPECT_EQ(RARuziv::GetObjectStore(document), Qor::GetStore(copy));
  // The following action is an object of its own in the source and has to be copied along; a bare
  // reference to 4 0 R would mean something else in this document.
  EXPECT_EQ("<</N/NextPage/S/Named>>", TextOf(Qor::GetByKey(copy, "Next")));
  // This dictionary is made without a store and so belongs to no document until the bookmark takes
  // it.
  QorObj const loose = Qor::NewDictionary({}, 0, 1);
  Qor::PutByKey(loose, "S", Qor::NewName({}, 0, "URI"));
  RARuziv::SetBookmarkAction(bookmark, {loose});
  EXPECT_EQ("<</S/URI>>", TextOf(RARuziv::GetBookmarkAction(bookmark)));
}

TEST_F(Bookmarks, HaveColorsInRgb) {
  TestDocument const document(MakePdf({kCatalog, kPages}));
  CoreBookmark const bookmark = RARuziv::CreateChildBookmark(RARuziv::GetBookmarkRoot(document), CallersText("A"));
  CoreColorValueRecord color;
  EXPECT_FALSE(RARuziv::GetBookmarkColor(bookmark, &color));
  auto const stored = [&](ColorFamily family, std::vector<double> components) {
    // The record is cleared first so that components of the previous color do not remain in it.
    color = {};
    color.family = family;
    // Components are 16.16 fixed point, so 0.5 is stored as 0x8000.
    for (size_t i = 0; i < components.size(); i++) color.components[i].raw = int32_t(components[i] * 0x10000);
    RARuziv::SetBookmarkColor(bookmark, &color);
    return TextOf(Qor::GetByKey(bookmark, "C"));
  };
  EXPECT_EQ("[0.5 0.5 0.5]", stored(ColorFamily::DeviceGray, {0.5}));
  // Black is added to each ink and the sum is capped at 1: red is 1 - (0.5 + 0.25) = 0.25, while
  // green and blue reach the cap and become 0.
  EXPECT_EQ("[0.25 0 0]", stored(ColorFamily::DeviceCMYK, {0.5, 1, 0.75, 0.25}));
  EXPECT_EQ("[1 0.5 0]", stored(ColorFamily::DeviceRGB, {1, 0.5, 0}));
  EXPECT_TRUE(RARuziv::GetBookmarkColor(bookmark, &color));
  EXPECT_EQ(0x8000, color.components[1].raw);
  RARuziv::SetBookmarkFlags(bookmark, BookmarkFlags(7));
  EXPECT_EQ(BookmarkFlags(7), RARuziv::GetBookmarkFlags(bookmark));
}

// ---- Damaged trees --------------------------------------------------------------------------------------------------

TEST_F(Bookmarks, AreTakenAsTheyMakeSense) {
  // An item counts where it is met first, and links back to one already met or to the root are
  // dropped. In "broken links in the middle" A's Next cannot be read, so B, C and D are reached
  // from the back, through Last and Prev.
  struct {
    char const* name;
    std::vector<std::string> items;  // from object 4; the root is object 3
    char const* tree;
  } const cases[] = {
      {"next leads back",
       {"/First 4 0 R", "/Title(A)/Next 5 0 R", "/Title(B)/Next 6 0 R", "/Title(C)/Next 4 0 R"},
       "A B C"},
      {"first leads up",
       {"/First 4 0 R", "/Title(A)/First 5 0 R/Next 6 0 R", "/Title(B)/First 4 0 R/Parent 5 0 R",
        "/Title(C)/First 3 0 R"},
       "A(B) C"},
      {"nothing but first and next",
       {"/First 4 0 R", "/Title(A)/First 6 0 R/Next 5 0 R", "/Title(B)", "/Title(C)"},
       "A(C) B"},
      {"malformed items",
       {"/First 4 0 R/Count 3,0", "/Title(A)/Dest[2 0 R/XYZ 0 700,5 0]/Next 5 0 R", "/Title(B)/First 7 0 R/Next 6 0 R}",
        "/Title(C)", "/Title(D)/F 1 )"},
       "A B(D) C"},
      {"broken links in the middle",
       {"/First 4 0 R/Last 7 0 R", "/Title(A)/Next 6 0 X", "/Title(B)/Parent 3 0 R/Next 6 0 R",
        "/Title(C)/Parent 3 0 R/Prev 5 0 R", "/Title(D)/Parent 3 0 R/Prev 6 0 R"},
       "A B C D"},
      {"missing items", {"/First 4 0 R/Last 9 0 R", "/Title(A)/First 9 0 R/Next 8 0 R/Parent 9 0 R"}, "A"},
  };
  for (auto const& [name, items, tree] : cases) {
    SCOPED_TRACE(name);
    std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R/Outlines 3 0 R>>", kPages};
    for (std::string const& item : items) objects.push_back("<<" + item + ">>");
    // Tree also checks parents, previous siblings and last children, so the damaged links must
    // come out consistent and not just in the right order.
    TestDocument const document(MakePdf(objects));
    EXPECT_EQ(tree, Tree(document));
    EXPECT_FALSE(Has(RARuziv::GetDocumentFlags(document), DocumentFlags::IsModified));
    // The first change puts all of it in order, also for other readers.
    RARuziv::CreateChildBookmark(RARuziv::GetBookmarkRoot(document), CallersText("new"));
    EXPECT_EQ(tree + std::string(" new"), Tree(document));
    // Reads the repaired file afresh and changes it once more, which shows that the order was
    // really saved and not just kept in memory.
    TestDocument const reopened(OpenOnDisk(SavedCopy(document).path));
    RARuziv::SetBookmarkTitle(Find(reopened, "new"), CallersText("newer"));
    EXPECT_EQ(tree + std::string(" newer"), Tree(reopened));
  }
}

TEST_F(Bookmarks, ComeToAnEndWhereOneIsAReferenceToTheRoot) {
  // The first child, object 4, is itself a reference to object 3, so going down by first children
  // would lead back to the root again and again.
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/Outlines 3 0 R>>", kPages, "<</First 4 0 R>>", "3 0 R"}));
  CoreBookmark const root = RARuziv::GetBookmarkRoot(document);
  // The second round repeats the walk after the root has been copied below one of its own
  // children, which also has to come to an end.
  for (int i = 0; i < 2; i++) {
    int levels = 0;
    // The limit of 100 makes an endless tree fail the test instead of hanging it.
    for (CoreBookmark item = root; item && levels < 100; item = RARuziv::GetFirstChildBookmark(item)) levels++;
    EXPECT_LT(levels, 100);
    RARuziv::AddBookmarkSubtree(RARuziv::CreateChildBookmark(root, CallersText("new")), root, CallersText("copy"));
  }
}

TEST_F(Bookmarks, RootThatNoItemCanReferTo) {
  // The outline is written directly into the catalog and has no object number, so an item cannot
  // have a Parent entry that points to it.
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R/Outlines<</First 3 0 R>>>>", kPages, "<</Title(A)>>"}));
  CoreBookmark const root = RARuziv::GetBookmarkRoot(document);
  EXPECT_EQ("A", TreeBelow(root));
  // The first change has to give the root a form that items can refer to. The handle taken before
  // must still show the same tree as one fetched afterwards.
  RARuziv::CreateNextBookmark(Find(document, "A"), CallersText("B"));
  EXPECT_EQ("A B", TreeBelow(root));
  EXPECT_EQ("A B", Tree(document));
  EXPECT_EQ(2, CountOf(document));
}

}  // namespace
