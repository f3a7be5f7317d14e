// Pages that are stamped.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "engine/base/atom.h"
#include "engine/content/content_source.h"
#include "engine/document/document.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"
#include "tests/engine/structure_support.h"

namespace {

// Three white pages: as it is, turned and cropped, and with a unit of two points; then one that is black as a whole and
// mixes the colors of a profile.
std::string WithPages() {
  // The first three pages are all shown as 40 by 20 points: the second because its crop box of 20
  // by 40 is turned, the third because its 20 by 10 units count double. The last one, 10 by 5
  // points, is the stamp; its box begins at 5 5, so a stamp placed without regard to that origin
  // would lie beside its place.
  std::string const page = "<</Type/Page/Parent 2 0 R";
  return MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R 6 0 R]/Count 4>>",
                  page + "/MediaBox[0 0 40 20]>>", page + "/MediaBox[-10 -10 50 50]/CropBox[0 0 20 40]/Rotate 90>>",
                  page + "/MediaBox[0 0 20 10]/UserUnit 2>>",
                  page + "/MediaBox[5 5 15 10]/Contents 7 0 R"
                         "/Group<</S/Transparency/CS[/ICCBased 8 0 R]>>/Resources<</ExtGState<</Dark<</ca .9>>>>>>>>",
                  Stream("/Dark gs 5 5 10 5 re f"), Stream("", "/N 3/Alternate/DeviceRGB")});
}

// Where the page is not white, as it is shown: left, bottom, right and top in points.
std::string InkedBox(std::string const& path, int page) {
  // At 72 dots per inch a pixel is a point, and without antialiasing the edges are not blurred, so
  // the box comes out in whole points.
  std::string const picture = OutputOfTool("mutool draw -q -A 0 -r 72 -c gray -F pgm -o - '" + path + "' " +
                                           std::to_string(page) + " 2>/dev/null");
  int width = 0, height = 0;
  std::sscanf(picture.c_str(), "P5 %d %d", &width, &height);
  // The pixels are the last width * height bytes, one for each, so they are counted from the end
  // and the length of the header does not matter.
  if (picture.size() < size_t(width) * height) return "no picture";
  char const* const pixels = picture.data() + picture.size() - size_t(width) * height;
  int left = width, bottom = height, right = 0, top = 0;
  for (int y = 0; y < height; y++) {
    for (int x = 0; x < width; x++) {
      // Black at an opacity of .9 is a gray of about 25 and counts as ink.
      if (uint8_t(pixels[y * width + x]) > 200) continue;
      left = std::min(left, x), right = std::max(right, x + 1);
      // Rows run from the top down but the box is measured from the bottom: in a picture 20 high,
      // row 0 covers 19 to 20. A page without ink gives its width and height for left and bottom,
      // and 0 0 for right and top.
      bottom = std::min(bottom, height - y - 1), top = std::max(top, height - y);
    }
  }
  return std::to_string(left) + " " + std::to_string(bottom) + " " + std::to_string(right) + " " + std::to_string(top);
}

TEST(Watermarks, LieWhereTheReaderOfThePageExpectsThem) {
  ThrowErrors const errors;
  // Without an alignment the stamp is centered: (40 - 10) / 2 = 15 from the left and (20 - 5) / 2
  // = 7.5 from the bottom. The .5 that some cases add moves its edges from the middle of a pixel
  // to whole points, here to 8.
  struct {
    std::function<void(CoreWatermarkRecord&)> set;
    char const* place;  // on the first two pages, which are alike as they are shown
  } const cases[] = {
      {[](auto& r) { r.vertValue = .5; }, "15 8 25 13"},
      {[](auto& r) { r.horizAlign = HorizAlign::Left, r.vertAlign = VertAlign::Top, r.horizValue = 2; }, "2 15 12 20"},
      {[](auto& r) {
         // Values move the stamp inwards from the side it is aligned to. Ten percent of 40 by 20
         // are 4 and 2, so its right edge lies at 40 - 4 = 36 and its bottom at 2.
         r.horizAlign = HorizAlign::Right, r.vertAlign = VertAlign::Bottom;
         r.percentageValues = 1, r.horizValue = r.vertValue = 10;
       },
       "26 2 36 7"},
      {[](auto& r) { r.rotation = 90, r.horizAlign = HorizAlign::Left; }, "0 5 5 15"},
      {[](auto& r) { r.scale = 2, r.opacity = 7, r.onTop = 0; }, "10 5 30 15"},
      {[](auto& r) { r.vertValue = .5, r.fixedPrint = 1, r.horizAlign = HorizAlign::Right; }, "30 8 40 13"},
  };
  // Every case needs a document of its own, as stamps would pile up. Turned by 90 degrees the
  // stamp is 5 wide and 10 high, so it lies between 5 and 15 in height; at twice its size it
  // covers 20 by 10 points and begins at 10 5.
  for (auto const& test : cases) {
    SCOPED_TRACE(test.place);
    TestDocument const document(WithPages());
    CoreWatermarkRecord record;
    record.scale = 1;
    record.pages.last = 2;
    test.set(record);
    CorePage const stamp = RARuziv::AcquirePage(document, 3);
    RARuziv::AddPageWatermark(document, stamp, &record);
    RARuziv::ReleasePage(stamp);
    SavedCopy const copy(document);
    EXPECT_EQ(test.place, InkedBox(copy.path, 1));
    EXPECT_EQ(test.place, InkedBox(copy.path, 2));
    // The page that served as the stamp still shows its own black box, measured from its corner.
    EXPECT_EQ("0 0 10 5", InkedBox(copy.path, 4));
  }
}

// The height of the ink follows the letters: at a size of 10 points an H reaches about 7 and the
// ring of the Å about 10. Both stand on the baseline, so nothing below it adds to the height.
// Aligned to the top, the ring would also lose its upper part if the text were measured too low.
TEST(Watermarks, AreAsLargeAsTheirLetters) {
  ThrowErrors const errors;
  struct {
    char const* text;
    int height;
  } const cases[] = {{"H", 7}, {"Å", 10}};
  for (auto const& test : cases) {
    TestDocument const document(WithPages());
    CallersText const letters(test.text);
    CoreWatermarkTextRecord text;
    text.text = letters;
    text.fontSize = 10;
    text.fontName = MakeAtom("DejaVu Sans");
    CoreWatermarkRecord record;
    record.scale = 1;
    record.vertAlign = VertAlign::Top;
    RARuziv::AddTextWatermark(document, &text, &record);
    int left = 0, bottom = 0, right = 0, top = 0;
    // The temporary copy lives until the end of this statement, so its path is valid while the
    // picture is made.
    std::sscanf(InkedBox(SavedCopy(document).path, 1).c_str(), "%d %d %d %d", &left, &bottom, &right, &top);
    EXPECT_NEAR(test.height, top - bottom, 1) << test.text;
  }
}

// Both entries of the tree are the same object, so going through the pages by index meets it twice
// and could stamp it twice.
TEST(Watermarks, ComeOnceOnPagesThatAreListedTwice) {
  ThrowErrors const errors;
  TestDocument const opened(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 3 0 R]/Count 2>>",
                                     "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"}));
  CoreWatermarkRecord record;
  CorePage const stamp = RARuziv::AcquirePage(opened, 1);
  RARuziv::AddPageWatermark(opened, stamp, &record);
  RARuziv::ReleasePage(stamp);
  Document& document = Document::Of(opened);
  std::string const text = ContentSource::OfPage(document, document.Part<Pages>().At(0)).text;
  EXPECT_NE(text.find(" Do"), text.npos);
  // The first and the last place where something is drawn by name are the same one.
  EXPECT_EQ(text.find(" Do"), text.rfind(" Do"));
}

// A thumbnail made before the stamp would go on showing the page without it, so stamping has to
// remove the entry.
TEST(Watermarks, LeaveNoThumbnailThatIsWithoutThem) {
  ThrowErrors const errors;
  TestDocument const opened(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                                     "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Thumb 4 0 R>>", Stream("")}));
  CoreWatermarkRecord const record;
  CorePage const stamp = RARuziv::AcquirePage(opened, 0);
  RARuziv::AddPageWatermark(opened, stamp, &record);
  RARuziv::ReleasePage(stamp);
  EXPECT_FALSE(HasEntry(Document::Of(opened).Part<Pages>().At(0), Names::Thumb));
}

// The tree stands at the beginning of many files, whose uploads lose pages at the end.
TEST(Watermarks, MissPagesThatTheFileHasLost) {
  ThrowErrors const errors;
  std::string const file = MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>",
                                    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>", "<</Type/Page/Parent 2 0 R>>"});
  // The tree still counts two pages, but the file ends before the object of the second.
  TestDocument const opened(file.substr(0, file.find("4 0 obj")));
  CorePage const stamp = RARuziv::AcquirePage(opened, 0);
  CoreWatermarkRecord const record;
  EXPECT_FAILS(Damaged, RARuziv::AddPageWatermark(opened, stamp, &record));
  // The same call that failed for the lost page now passes over it and stamps the page that is
  // there.
  RARuziv::SetDocumentFlags(opened, DocumentFlags::SuppressErrors);
  RARuziv::AddPageWatermark(opened, stamp, &record);
  RARuziv::ReleasePage(stamp);
  Document& document = Document::Of(opened);
  EXPECT_NE(std::string::npos, ContentSource::OfPage(document, document.Part<Pages>().At(0)).text.find(" Do"));
}

// Each call before the last has a single fault: a font that does not exist, one number that is
// none, or a range that ends before it begins. All must be refused before the document is touched.
TEST(Watermarks, ThatMakeNoSenseChangeNothing) {
  ThrowErrors const errors;
  TestDocument const document(WithPages());
  CoreWatermarkTextRecord text;
  CallersText const words("Draft");
  text.text = words;
  text.fontSize = 10;
  text.fontName = MakeAtom("No Such Font");
  CoreWatermarkRecord record;
  EXPECT_FAILS(FontMissing, RARuziv::AddTextWatermark(document, &text, &record));
  text.fontName = MakeAtom("Courier");
  // Pointers to members let one loop spoil a different field of a fresh record each time.
  for (float CoreWatermarkRecord::*const number :
       {&CoreWatermarkRecord::horizValue, &CoreWatermarkRecord::rotation, &CoreWatermarkRecord::scale}) {
    CoreWatermarkRecord wrong;
    wrong.*number = NAN;
    EXPECT_FAILS(BadArgument, RARuziv::AddTextWatermark(document, &text, &wrong));
  }
  CoreWatermarkRecord backwards;
  backwards.pages.first = 2;
  backwards.pages.last = 1;
  EXPECT_FAILS(BadPage, RARuziv::AddTextWatermark(document, &text, &backwards));
  EXPECT_FALSE(Has(RARuziv::GetDocumentFlags(document), DocumentFlags::IsModified));
  // Without this call that succeeds, the flag checked above might be one that stamping does not
  // set at all.
  RARuziv::AddTextWatermark(document, &text, &record);
  EXPECT_TRUE(Has(RARuziv::GetDocumentFlags(document), DocumentFlags::IsModified));
}

}  // namespace
