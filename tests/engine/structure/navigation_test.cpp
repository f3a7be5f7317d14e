/*
 * Creates destinations, file specifications, actions and page labels, reads them back through the
 * RARuziv calls and compares both the values and the PDF text that they leave. TurnedPages
 * supplies most documents: four pages whose object number is the page index plus 3, with extra
 * objects from 7 on. For destinations, Create writes one, and Place with Sides reads it back in a
 * form that can be compared. For labels, LabelsOf asks page by page, while RangesOf and
 * LabelsAsJson step from range to range as callers would, each time going on behind the last page
 * of the range just read.
 */
#include <map>

#include "engine/api/core.h"
#include "tests/corpus.h"
#include "tests/engine/structure_support.h"

namespace {

struct Navigation : testing::Test {
  ThrowErrors const errors;
};

// Four pages, turned by 0, 90, 180 and 270 degrees: objects 3 to 6.
std::string TurnedPages(std::string const& catalogEntries = {}, std::vector<std::string> const& more = {}) {
  // The catalog is object 1 and the page tree object 2, so the page with index i is object i + 3.
  // The page is a square of 500 points, so a turn does not change its size.
  std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R" + catalogEntries + ">>",
                                      "<</Type/Pages/Count 4/Kids[3 0 R 4 0 R 5 0 R 6 0 R]>>"};
  // The last turn is written as -90 and has to count as 270.
  for (char const* const degrees : {"0", "90", "180", "-90"}) {
    objects.push_back(std::string("<</Type/Page/Parent 2 0 R/MediaBox[0 0 500 500]/Rotate ") + degrees + ">>");
  }
  objects.insert(objects.end(), more.begin(), more.end());
  return MakePdf(objects);
}

constexpr Fixed kNone = kFixedNotGiven;
// A Fixed has 16 bits of fraction, so 1.5 becomes 98304. What is finer than 1/65536 of a point is
// cut off.
Fixed Points(double points) { return {static_cast<int32_t>(points * 0x10000)}; }

CoreViewDestination Create(CoreDoc doc, int32_t pageIndex, char const* fit, FixedRect const& rect, Fixed zoom) {
  CorePage const page = RARuziv::AcquirePage(doc, pageIndex);
  // Gives the page back also when CreateViewDestination throws, as it does for the unknown fit
  // "FitX".
  struct Release {
    CorePage page;
    ~Release() { RARuziv::ReleasePage(page); }
  } const release{page};
  return RARuziv::CreateViewDestination(doc, page, Name(fit), &rect, zoom, 0);
}

struct Place {
  int32_t page = 0;
  Atom fit{};
  FixedRect rect;
  Fixed zoom;
  // Reads everything when constructed, so that a temporary can be asked for a single value, as in
  // Place(destination).page.
  explicit Place(CoreViewDestination destination) {
    RARuziv::GetViewDestination(destination, &page, &fit, &rect, &zoom);
  }
};

std::string Sides(FixedRect const& rect) {
  std::string text;
  for (Fixed const side : {rect.left, rect.top, rect.right, rect.bottom}) {
    // The integer division drops fractions, so 7.25 would read as 7. The exact numbers are
    // compared in the PDF text instead.
    text += (text.empty() ? "" : " ") + (side == kNone ? "-" : std::to_string(side.raw / 0x10000));
  }
  return text;
}

// The corner that is top left as the page is seen, or the edge that is on top or to the left.
TEST_F(Navigation, DestinationsKeepTheirPlaceOnTurnedPages) {
  // The rectangle has left 100, top 400, right 300 and bottom 200. On an upright page its top left
  // corner is 100 400; turned by 90 degrees, the corner seen there is 100 200, then 300 200 and
  // 300 400. FitH keeps the edge seen on top: the top at 400, then the left at 100, the bottom at
  // 200 and the right at 300. When read again, one number fills both opposite sides, so the
  // rectangle can be passed back whatever the turn is.
  struct {
    char const* fit;
    char const* numbers[4];  // by page
    char const* sides[4];    // left, top, right, bottom as read again
  } const cases[] = {
      {"XYZ",
       {"100 400 1.5", "100 200 1.5", "300 200 1.5", "300 400 1.5"},
       {"100 400 100 400", "100 200 100 200", "300 200 300 200", "300 400 300 400"}},
      {"FitH", {"400", "100", "200", "300"}, {"- 400 - 400", "100 - 100 -", "- 200 - 200", "300 - 300 -"}},
      {"FitBH", {"400", "100", "200", "300"}, {"- 400 - 400", "100 - 100 -", "- 200 - 200", "300 - 300 -"}},
      {"FitV", {"100", "200", "300", "400"}, {"100 - 100 -", "- 200 - 200", "300 - 300 -", "- 400 - 400"}},
      {"FitBV", {"100", "200", "300", "400"}, {"100 - 100 -", "- 200 - 200", "300 - 300 -", "- 400 - 400"}},
      {"FitR",
       {"100 200 300 400", "100 200 300 400", "100 200 300 400", "100 200 300 400"},
       {"100 400 300 200", "100 400 300 200", "100 400 300 200", "100 400 300 200"}},
      {"Fit", {"", "", "", ""}, {"- - - -", "- - - -", "- - - -", "- - - -"}},
      {"FitB", {"", "", "", ""}, {"- - - -", "- - - -", "- - - -", "- - - -"}},
  };
  TestDocument const document(TurnedPages());
  FixedRect const rect{Points(100), Points(400), Points(300), Points(200)};
  for (auto const& [fit, numbers, sides] : cases) {
    for (int32_t page = 0; page < 4; page++) {
      SCOPED_TRACE(std::string(fit) + " on page " + std::to_string(page));
      CoreViewDestination const destination = Create(document, page, fit, rect, Points(1.5));
      std::string const start = "[" + std::to_string(page + 3) + " 0 R/" + fit;
      // The space is there only if numbers follow, since Fit and FitB have none.
      EXPECT_EQ(start + (*numbers[page] ? " " : "") + numbers[page] + "]", TextOf(destination));
      EXPECT_TRUE(RARuziv::IsViewDestinationValid(destination));
      Place const read(destination);
      EXPECT_EQ(page, read.page);
      EXPECT_EQ(Name(fit), read.fit);
      EXPECT_EQ(sides[page], Sides(read.rect));
      // Only XYZ stores a zoom; for the others the given 1.5 is dropped.
      EXPECT_EQ(std::string(fit) == "XYZ" ? Points(1.5) : kNone, read.zoom);
      // What was read gives the same place again.
      EXPECT_EQ(TextOf(destination), TextOf(Create(document, page, fit, read.rect, read.zoom)));
    }
  }
  // Values that are not given are written as null, so each number keeps its position.
  EXPECT_EQ("[3 0 R/XYZ null null null]", TextOf(Create(document, 0, "XYZ", {kNone, kNone, kNone, kNone}, kNone)));
  // Page 2 is turned by 180 degrees, so its horizontal position comes from the right side of the
  // rectangle, here 7.25.
  EXPECT_EQ("[5 0 R/XYZ 7.25 null null]",
            TextOf(Create(document, 2, "XYZ", {kNone, kNone, Points(7.25), kNone}, kNone)));
  EXPECT_FAILS(BadDestination, Create(document, 0, "FitX", rect, kNone));
}

TEST_F(Navigation, DestinationsAreReadAsFilesHaveThem) {
  // "both" exists in the old dictionary and in the name tree with different pages, so the result
  // tells which was asked first. "new" is a dictionary with the destination under /D, and "odd"
  // has a string where a destination belongs. Objects 7 to 13 are the destinations of the first
  // table; 14 and 15 are the structure elements that object 13 leads to.
  TestDocument const document(
      TurnedPages("/Dests<</old[4 0 R/Fit]/both[4 0 R/Fit]>>/Names<</Dests<</Names[(both)[5 0 R/Fit](new)<</D[3 0 "
                  "R/FitH 9]>>(odd)(new)]>>>>",
                  {"[3 0 R/XYZ 1]", "[2/XYZ(x)/y 0]", "[99 0 R/Fit]", "[9/Fit]", "[3 0 R/Other 1 2]", "[]",
                   "[14 0 R/Fit]", "<</S/Sect/K[15 0 R]/Pg 3 0 R>>", "<</S/P/P 14 0 R/Pg 5 0 R/K 0>>"}));
  // Object 7 gives only a left position, which fills left and right. Object 8 names its page by a
  // number counted from 0, and its other entries are no numbers, so no side is set. Pages that do
  // not exist give -1. An unknown fit, as in object 11, makes the destination invalid, but its
  // page can still be read. Object 13 leads to page 2, the page of the paragraph inside the
  // section and not the section's own.
  struct {
    int32_t object;
    bool isValid;
    int32_t page;
    char const* sides;
  } const cases[] = {
      {7, true, 0, "1 - 1 -"},   {8, true, 2, "- - - -"},    {9, false, -1, "- - - -"}, {10, false, -1, "- - - -"},
      {11, false, 0, "- - - -"}, {12, false, -1, "- - - -"}, {13, true, 2, "- - - -"},  // a tag in place of a page
  };
  for (auto const& [object, isValid, page, sides] : cases) {
    CoreViewDestination const destination{document.Object(object)};
    SCOPED_TRACE(TextOf(destination));
    EXPECT_EQ(isValid, RARuziv::IsViewDestinationValid(destination));
    EXPECT_EQ(page, Place(destination).page);
    EXPECT_EQ(sides, Sides(Place(destination).rect));
  }

  // A name is looked up in the old dictionary first and a string in the name tree first, so "both"
  // gives page object 4 for the name and 5 for the string. Each falls back on the other place,
  // which is how the string "old" and the name "new" are found.
  auto const resolve = [&](QorObj object) { return TextOf(RARuziv::ResolveDestination(object, document)); };
  auto const name = [](char const* text) { return Qor::NewName({}, 0, text); };
  auto const string = [](std::string const& text) { return Qor::NewString({}, 0, text.data(), int32_t(text.size())); };
  EXPECT_EQ("[4 0 R/Fit]", resolve(name("old")));
  EXPECT_EQ("[4 0 R/Fit]", resolve(string("old")));
  EXPECT_EQ("[4 0 R/Fit]", resolve(name("both")));
  EXPECT_EQ("[5 0 R/Fit]", resolve(string("both")));
  EXPECT_EQ("[3 0 R/FitH 9]", resolve(string("new")));
  EXPECT_EQ("[3 0 R/FitH 9]", resolve(name("new")));
  // A malformed entry, an unknown name and an empty object all resolve to null without an error.
  for (QorObj const object : {string("odd"), string("none"), name("none"), QorObj()})
    EXPECT_EQ("null", resolve(object));
}

// ---- Actions and files ----------------------------------------------------------------------------------------------

CoreFileSpecification FileAt(CoreDoc doc, char const* path, char const* base = nullptr) {
  // Passes null through, so that leaving out the base leaves out its path.
  auto const makePath = [](char const* text) {
    return text ? BrioSupport::MakePath(nullptr, Name("Cstring"), text, nullptr) : nullptr;
  };
  struct Paths {
    CorePath path, base;
    // Releases both paths even if creating the specification throws, as it does for an empty path.
    ~Paths() {
      BrioSupport::ReleasePath(nullptr, path);
      BrioSupport::ReleasePath(nullptr, base);
    }
  } const paths{makePath(path), makePath(base)};
  return RARuziv::CreateFileSpecification(doc, nullptr, paths.path, nullptr, paths.base);
}

std::string PathOf(CoreFileSpecification file) {
  CallersText path;
  RARuziv::GetFileSpecificationPath(file, path);
  return path.Utf8();
}

TEST_F(Navigation, FilesAreNamedAsPdfNamesThem) {
  // With a base the stored path is relative to it: from /data/out/ to /data/in/a.pdf it goes up
  // once and gives ../in/a.pdf. Without one it is absolute, and a drive or server name becomes the
  // first part, as in /C/dir/a.pdf. A web address is kept whole, but one letter before "://"
  // counts as a drive. A backslash separates parts in relative and Windows paths, but in /x\y it
  // belongs to the name.
  struct {
    char const *path, *base, *stored;
  } const cases[] = {
      {"a.pdf", "./", "a.pdf"},
      {"dir/../sub/ä b.pdf", "./", "sub/ä b.pdf"},
      {"../a.pdf", "./", "../a.pdf"},
      {"dir\\..\\sub\\a.pdf", "./", "sub/a.pdf"},
      {"https://example.org/a.pdf", "./", "https://example.org/a.pdf"},
      {"C://dir/a.pdf", nullptr, "/C//dir/a.pdf"},
      {"/x://y", nullptr, "/x:/y"},
      {"/x\\y", nullptr, "/x\\y"},
      {"/data/in/a.pdf", "/data/out/", "../in/a.pdf"},
      {"/data/./a.pdf", nullptr, "/data/a.pdf"},
      {"C:\\dir\\a.pdf", nullptr, "/C/dir/a.pdf"},
      {"\\\\server\\share\\a.pdf", nullptr, "/server/share/a.pdf"},
  };
  TestDocument const document(TurnedPages());
  for (auto const& [path, base, stored] : cases) EXPECT_EQ(stored, PathOf(FileAt(document, path, base)));
  EXPECT_EQ("<</Type/Filespec/F(a)/UF(a)>>", TextOf(FileAt(document, "a", "./")));
  // Without a base, a bare file name is completed to an absolute path.
  EXPECT_EQ('/', PathOf(FileAt(document, "a.pdf"))[0]);
  EXPECT_FAILS(BadArgument, FileAt(document, ""));
}

TEST_F(Navigation, FilesAreFoundInEveryForm) {
  // Objects 7 to 11: a plain string, a dictionary whose /UF differs from its /F, one with only
  // platform entries, one with an empty name, and a number. The expected paths show that /UF wins
  // over /F and /Unix over /DOS.
  TestDocument const document(
      TurnedPages({}, {"(s.pdf)", "<</F(f)/UF<FEFF0416>>>", "<</Unix(u)/DOS(d)>>", "<</F()>>", "9"}));
  char const* const paths[] = {"s.pdf", "Ж", "u", "", ""};
  for (int32_t i = 0; i < 5; i++) {
    CoreFileSpecification const file{document.Object(7 + i)};
    EXPECT_EQ(paths[i], PathOf(file));
    // A specification is valid exactly when it gives a path that is not empty.
    EXPECT_EQ(*paths[i] != 0, RARuziv::IsFileSpecificationValid(file));
  }
  // Reading the path of an empty handle fails, whereas asking whether it is valid just gives
  // false.
  EXPECT_FAILS(BadArgument, PathOf({}));
  EXPECT_FALSE(RARuziv::IsFileSpecificationValid({}));
}

TEST_F(Navigation, ActionsBringWhatTheyNeed) {
  TestDocument const document(TurnedPages()), other(TurnedPages());
  // The file specification is made in `other` and the action in `document`. The action has to end
  // up with a specification in its own document's store, because an object cannot refer into
  // another file.
  CoreAction const launch = RARuziv::CreateFileAction(document, Name("Launch"), FileAt(other, "a", "./"));
  EXPECT_EQ("<</Type/Filespec/F(a)/UF(a)>>", TextOf(RARuziv::GetActionFile(launch)));
  EXPECT_EQ(RARuziv::GetObjectStore(document), Qor::GetStore(RARuziv::GetActionFile(launch)));
  EXPECT_EQ(Name("Launch"), RARuziv::GetActionSubtype(launch));

  CoreViewDestination const place = Create(document, 1, "Fit", {}, kNone);
  CoreAction const goTo = RARuziv::CreateGoToAction(document, place, document);
  EXPECT_EQ(place, RARuziv::GetActionDestination(goTo));  // the same object, so that changes show in the action
  // An action is known by its object, so wrapping that object once more gives the same action. Two
  // empty actions are still not the same.
  EXPECT_TRUE(RARuziv::IsSameAction(goTo, RARuziv::GetActionFromObject(RARuziv::GetActionObject(goTo))));
  EXPECT_FALSE(RARuziv::IsSameAction(goTo, launch));
  EXPECT_FALSE(RARuziv::IsSameAction({}, {}));
  EXPECT_FALSE(RARuziv::IsActionValid({}));

  // The destination belongs to `document`, so it can neither go into an action of another document
  // nor be paired with another target. Unlike a file specification, it is not brought along.
  EXPECT_FAILS(BadArgument, RARuziv::CreateGoToAction(other, place, other));
  EXPECT_FAILS(BadArgument, RARuziv::CreateGoToAction(document, place, other));
  // /URI is no action that takes a file, so the subtype is refused.
  EXPECT_FAILS(BadArgument, RARuziv::CreateFileAction(document, Name("URI"), FileAt(document, "a")));
  EXPECT_FAILS(BadArgument, RARuziv::CreateAction(document, Atom::None));
  EXPECT_FAILS(BadArgument, RARuziv::GetActionSubtype({}));
}

// ---- Page labels ----------------------------------------------------------------------------------------------------

std::string LabelOf(CoreDoc doc, int32_t page, int32_t size = 255) {
  // One byte more than the largest size passed, so that the check below can read the ending zero
  // even when a label fills all 255 bytes.
  char buffer[256];
  int32_t const length = RARuziv::GetPageLabelText(doc, page, buffer, size);
  EXPECT_EQ(0, buffer[length]);
  return buffer;
}

// Each label leads to the first page that has it.
std::string LabelsOf(CoreDoc doc) {
  std::string text;
  std::map<std::string, int32_t> pages;
  for (int32_t page = 0; page < RARuziv::CountPages(doc); page++) {
    std::string const label = LabelOf(doc, page);
    text += (page ? " " : "") + label;
    // Does nothing if the label is already there, so the map keeps the first page. With "1 2 End
    // End", FindPageLabel must give 2 for both of the last pages. Empty labels are looked up in
    // the same way.
    pages.emplace(label, page);
    EXPECT_EQ(pages[label], RARuziv::FindPageLabel(doc, label.data(), int32_t(label.size()))) << label;
  }
  return text;
}

// The labels as callers read them: "first-last style prefix start".
std::string RangesOf(CoreDoc doc) {
  std::string text;
  int32_t first, last;
  // Only tells whether there are labels at all: without any, `last` is -1 and the text stays
  // empty.
  RARuziv::GetPageLabel(doc, 0, &first, &last);
  while (last != -1 && first < RARuziv::CountPages(doc)) {
    // Overwrites both bounds with those of the range that holds the page, so the next round can
    // begin right behind it.
    CorePageLabel const label = RARuziv::GetPageLabel(doc, first, &first, &last);
    int32_t length;
    char const* const prefix = RARuziv::GetLabelPrefix(label, &length);
    EXPECT_EQ(std::string(prefix).size(), size_t(length));
    // An empty prefix leaves two spaces in a row, as in "0-1 r  1".
    text += (text.empty() ? "" : ", ") + std::to_string(first) + "-" + std::to_string(last) + " " +
            Core::GetAtomText(RARuziv::GetLabelStyle(label)) + " " + prefix + " " +
            std::to_string(RARuziv::GetLabelStart(label));
    first = last + 1;
  }
  return text;
}

TEST_F(Navigation, PagesHaveLabels) {
  // Letters go from Z at 26 to aa at 27. An entry without style and prefix, or with an unknown
  // style, gives empty labels. Pages before the first entry count as decimal from 1. In the row
  // with keys 3, 0, 99, -5 and 1, the keys are put in order, those outside the four pages are
  // ignored, and so is key 1, whose value is no dictionary; pages 0 to 2 are therefore i, ii, iii.
  // The last row has to count past the largest 32-bit number to 2147483648.
  struct {
    char const *numbers, *labels, *ranges;
  } const cases[] = {
      {"", "1 2 3 4", ""},
      {"0<</S/r>>2<</S/D/P(A-)/St 9>>", "i ii A-9 A-10", "0-1 r  1, 2-3 D A- 9"},
      {"0<</S/A/St 26>>1<</S/a/St 27>>2<<>>3<</P<FEFF0416>>>", "Z aa  Ж",
       "0-0 A  26, 1-1 a  27, 2-2 None  1, 3-3 None Ж 1"},
      {"0<</S/R/St 1994>>2<</S/X>>", "MCMXCIV MCMXCV  ", "0-1 R  1994, 2-3 None  1"},
      // Faulty files: the start is missing, keys are out of order or of no page, labels are none.
      {"2<</S/r>>", "1 2 i ii", "0-1 D  1, 2-3 r  1"},
      {"3<</S/A>>0<</S/r>>99<</S/D>>-5<</S/D>>1(x)", "i ii iii A", "0-2 r  1, 3-3 A  1"},
      {"0<</S/r/St 0>>1<</S/D/St -3>>2<</S/D/St 2147483647>>", " -3 2147483647 2147483648",
       "0-0 r  0, 1-1 D  -3, 2-3 D  2147483647"},
  };
  for (auto const& [numbers, labels, ranges] : cases) {
    SCOPED_TRACE(numbers);
    TestDocument const document(TurnedPages("/PageLabels<</Nums[" + std::string(numbers) + "]>>"));
    EXPECT_EQ(labels, LabelsOf(document));
    EXPECT_EQ(ranges, RangesOf(document));
    // Putting faulty entries in order happens only for reading; the document must not count as
    // changed.
    EXPECT_FALSE(Has(RARuziv::GetDocumentFlags(document), DocumentFlags::IsModified));
  }
  // A hostile start must not fill the memory.
  TestDocument const document(
      TurnedPages("/PageLabels<</Nums[0<</S/A/St 2147483647>>1<</S/R/St 2147483647/P(\xC4)>>]>>"));
  // In full the label would be the letter W more than 82 million times, as (2147483647 - 1) % 26
  // is 22, counted from A as 0. It is cut to the size of the buffer.
  EXPECT_EQ(std::string(255, 'W'), LabelOf(document, 0));
  // The prefix is one character that takes two bytes in UTF-8. Only one byte is allowed, so
  // nothing is written rather than a broken character.
  EXPECT_EQ("", LabelOf(document, 1, 1));  // half a character
  EXPECT_EQ("", LabelOf(document, 4));
  EXPECT_EQ(-1, RARuziv::FindPageLabel(document, "1", 1));
}

// As "qpdf --json" prints them, without spaces and empty prefixes.
std::string LabelsAsJson(CoreDoc doc) {
  std::string text;
  int32_t first, last, length;
  // Ends at the first page for which there is no label, which covers both a document without
  // labels and the page after the last. A range of roman numerals from page 0 gives
  // {"index":0,"label":{"/S":"/r","/St":1}}.
  for (int32_t page = 0; RARuziv::GetPageLabel(doc, page, &first, &last); page = last + 1) {
    CorePageLabel const label = RARuziv::GetPageLabel(doc, page, &first, &last);
    std::string const prefix = RARuziv::GetLabelPrefix(label, &length);
    std::string const style = Core::GetAtomText(RARuziv::GetLabelStyle(label));
    text += (text.empty() ? "" : ",") + ("{\"index\":" + std::to_string(first)) + ",\"label\":{";
    // `length` was set by GetLabelPrefix above, so the prefix has to be fetched first.
    if (length) text += "\"/P\":\"u:" + prefix + "\",";
    if (style != "None") text += "\"/S\":\"/" + style + "\",";
    text += "\"/St\":" + std::to_string(RARuziv::GetLabelStart(label)) + "}}";
  }
  return text;
}

TEST_F(Navigation, LabelsAreThoseThatOtherReadersSee) {
  int withLabels = 0;
  for (auto const& [path, pages, password] :
       CorpusFiles({"form-button-icon-luatex", "linearised-qpdf", "page-labels-latex", "tagged-report-fop"})) {
    // Removes spaces and line breaks and drops empty prefixes, so that the text has the form that
    // LabelsAsJson builds.
    std::string const json =
        OutputOfTool("qpdf --json --json-key=pagelabels '" + path + "' | tr -d ' \\n' | sed 's/\"\\/P\":\"u:\",//g'");
    size_t const start = json.find("pagelabels\":[");
    if (start == json.npos) continue;
    TestDocument const document(OpenOnDisk(path));
    // 13 is the length of the text searched for, so the comparison begins with the first range.
    // The "]}" closes the list and the whole output.
    EXPECT_EQ(json.substr(start + 13), LabelsAsJson(document) + "]}") << path;
    withLabels++;
  }
  // Files without labels are skipped, so this makes sure that at least one was compared.
  EXPECT_LT(0, withLabels);
}

TEST_F(Navigation, LabelsAreReplaced) {
  TestDocument const document(TurnedPages("/PageLabels<</Nums[0<</S/r>>2<</S/D>>]>>"));
  // Creates a label and sets it in one step, so the failures expected at the end may come from
  // either call.
  auto const set = [&](int32_t page, char const* style, std::string const& prefix, int32_t start) {
    RARuziv::SetPageLabel(
        document, page, RARuziv::CreatePageLabel(document, Name(style), prefix.data(), int32_t(prefix.size()), start));
  };
  set(1, "A", "ß", 3);
  EXPECT_EQ("i ßC 1 2", LabelsOf(document));
  // As callers remove them all.
  int32_t first, last;
  RARuziv::GetPageLabel(document, 0, &first, &last);
  for (; last != -1 && first < 4; first = last + 1) {
    // The bounds are read before the entry is removed, so `last` still tells where the next range
    // begins.
    RARuziv::GetPageLabel(document, first, &first, &last);
    RARuziv::RemovePageLabel(document, first);
  }
  EXPECT_EQ("", RangesOf(document));
  // With the last range the whole entry goes from the catalog.
  EXPECT_FALSE(Qor::HasKey(document.Object(1), "PageLabels"));

  set(2, "None", "End", 1);
  EXPECT_EQ("1 2 End End", LabelsOf(document));
  EXPECT_EQ("<</Nums[0<</S/D>>2<</P(End)>>]>>", TextOf(Qor::GetByKey(document.Object(1), "PageLabels")));
  // Page 4 is behind the last one. Unknown styles and negative starts are refused here, although a
  // negative start in a file can be read.
  EXPECT_FAILS(BadPage, set(4, "D", "", 1));
  EXPECT_FAILS(BadArgument, set(0, "x", "", 1));
  EXPECT_FAILS(BadArgument, set(0, "D", "", -1));
}

}  // namespace
