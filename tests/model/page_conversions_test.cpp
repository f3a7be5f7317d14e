// What the conversions make of pages.
#include <gtest/gtest.h>

#include "content/content.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "page/page.h"
#include "pdfobjects/stream.h"
#include "services/conversion_params.h"
#include "services/print_user_params.h"
#include "services/watermark_params.h"
#include "tests/model/support.h"

namespace {

// Builds a file with one page of 9 by 9 units around the given content. It has no cross-reference
// table, so the reader must find the objects by going through the text. Length is computed from
// the content. Half, a fill opacity of .5, stands in the resources but has an effect only where
// the content says "/Half gs".
std::string PageWith(std::string const& content) {
  return "%PDF-1.7\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj "
         "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R/Resources<</ExtGState<</Half<</ca .5>>>>>>"
         ">>endobj 4 0 obj<</Length " +
         std::to_string(content.size()) + ">>stream\n" + content + "\nendstream endobj trailer<</Root 1 0 R>>";
}

// Reads the first page's content decoded, so that operators can be searched for as text however
// the stream is stored. Contents must be a single stream here, not an array of streams.
std::string ContentOf(CDocument const& document) {
  std::unique_ptr<CPDFObject> const content = document.GetPage(0).GetPDFDict().Get(u"Contents");
  return ReadStreamData(content->GetQorObj(), StreamMode::Decoded);
}

TEST(ColorConversion, FollowsItsRulesAndSaysWhatIsWrongWithThem) {
  CLibrary const library;
  Bytes file(PageWith("1 0 0 rg 0 0 9 9 re f"));
  CDocument document(&file);
  CColorConvertActions rule;
  // Holds the rule by reference and copies its present state into new parameters at each call, so
  // the assignments below build on one another.
  auto const convert = [&] { document.ColorConvertPages(CColorConvertParams({rule})); };
  EXPECT_EQ(ErrorOf([&] { document.ColorConvertPages(CColorConvertParams({})); }),
            "No color conversion action or ink action was specified.\n");
  EXPECT_EQ(ErrorOf(convert), "none");  // keeps all colors, and needs no profile for it
  rule.Action = ConvertAction::Convert;
  EXPECT_EQ(ErrorOf(convert), "A rule that converts colors needs a profile");
  rule.ConvertProfilePath = u"/nowhere.icc";
  EXPECT_EQ(ErrorOf(convert), "The profile could not be loaded from the specified path.\n");
  // The path set above is still there, yet the complaint about it is gone: a profile given by name
  // goes before a path.
  rule.ConvertProfile = ColorProfile::LD50;
  std::string const refused = ErrorOf(convert);
  // Position 0 means that the message starts with this text, which counts pages from 0.
  EXPECT_EQ(refused.find("An error was encountered while processing page 0 The parameter block is ill-formed\n"), 0u);
  EXPECT_NE(refused.find("Converting content to Lab"), std::string::npos) << refused;
  rule.ConvertProfile = ColorProfile::zqv9;
  EXPECT_TRUE(document.ColorConvertPages(CColorConvertParams({rule})));
  // The content came with rg, which sets an RGB fill. A " k " sets a CMYK fill and so comes from
  // the conversion.
  EXPECT_NE(ContentOf(document).find(" k "), std::string::npos);
}

TEST(ColorConversion, ConvertsPagesThatAreThereTwiceOnce) {
  CLibrary const library;
  std::string const content = "1 0 0 rg 0 0 9 9 re f";
  std::string twice = PageWith(content);
  // The replaced text is 15 characters long. Afterwards Kids names object 3 twice, with a Count to
  // match.
  twice.replace(twice.find("[3 0 R]/Count 1"), 15, "[3 0 R 3 0 R]/Count 2");
  CColorConvertActions rule;
  rule.Action = ConvertAction::Convert;
  rule.ConvertProfile = ColorProfile::AS98;
  std::vector<std::string> results;
  for (std::string const& text : {PageWith(content), twice}) {
    Bytes file(text);
    CDocument document(&file);
    EXPECT_TRUE(document.ColorConvertPages(CColorConvertParams({rule})));
    results.push_back(ContentOf(document));
  }
  // Converting once per entry in Kids would start the second time from colors already converted,
  // and the numbers could drift away from those of the file with one entry.
  EXPECT_EQ(results[0], results[1]);
}

// Readers look for what a form shows on its page also where the form has resources, but none of that name.
TEST(PageChanges, KeepPicturesOfFormsWithEmptyResources) {
  CLibrary const library;
  // Both pages have this body and thus share form 6 and picture 5. The form draws A but has empty
  // resources, so A can be found only in the resources of the page.
  std::string const page =
      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources<</XObject<</A 5 0 R/F 6 0 R>>>>/Contents 7 0 R>>endobj ";
  Bytes file(
      "%PDF-1.7\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>endobj "
      "3 0 obj" +
      page + "4 0 obj" + page +
      "5 0 obj<</Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/Length 3>>stream\n\1\2\3\n"
      "endstream endobj 6 0 obj<</Subtype/Form/BBox[0 0 9 9]/Resources<<>>/Length 5>>stream\n/A Do\nendstream endobj "
      "7 0 obj<</Length 5>>stream\n/F Do\nendstream endobj trailer<</Root 1 0 R>>");
  CDocument document(&file), part;
  // The new document gets page 1, and the old one then loses page 0. Here the numbers are a first
  // page and a count, in DeletePages a first and a last page.
  part.InsertPages(PagePosition::Last, document, 1, 1, InsertFlags::None);
  document.DeletePages(0, 0);
  for (CDocument* const changed : {&document, &part}) {
    Bytes saved("");
    changed->Save(SaveFlags::Full | SaveFlags::Copy | SaveFlags::Uncompressed, &saved, nullptr, nullptr);
    // The color space is named in the picture's dictionary and nowhere else in the file, so
    // finding it means that the picture was saved.
    EXPECT_NE(saved.bytes.find("/DeviceRGB"), std::string::npos) << saved.bytes;
  }
}

// Many programs write one dictionary of resources for all pages, each of which gets its own when it changes. Others
// write the same one for each page.
TEST(PageChanges, LeaveNoPicturesThatNoPageShowsAnyMore) {
  CLibrary const library;
  std::string const picture =
      "<</Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/Length 3>>stream\n\1\2\3\nendstream "
      "endobj ";
  std::string const list = "<</XObject<</A 6 0 R/B 7 0 R/F 10 0 R>>>>";
  // Each change ends the use of the RGB pictures on pages 0 and 1: by converting them, by removing
  // the element, by removing it after an earlier update, or by deleting both pages. Page 2 is
  // empty from the start.
  void (*const changes[])(CDocument&) = {
      [](CDocument& document) {
        CColorConvertActions rule;
        rule.Action = ConvertAction::Convert;
        rule.ConvertProfile = ColorProfile::GG22;
        EXPECT_TRUE(document.ColorConvertPages(CColorConvertParams({rule})));
      },
      [](CDocument& document) {
        for (int i = 0; i < 2; i++) {
          CPage changed = document.GetPage(i);
          // Each of the two pages shows one element, a picture on page 0 and a form on page 1, so
          // index 0 is right for both.
          changed.GetContent().RemoveElement(0);
          changed.UpdateContent();
        }
      },
      [](CDocument& document) {
        for (int i = 0; i < 2; i++) {
          CPage changed = document.GetPage(i);
          changed.GetContent().GetElement(0)->SetMatrix({2, 0, 0, 2, 0, 0});
          changed.UpdateContent();  // gives the page resources of its own
          changed.GetContent().RemoveElement(0);
          changed.UpdateContent();
        }
      },
      [](CDocument& document) { document.DeletePages(0, 1); },
  };
  // With "5 0 R" the pages share one dictionary, with the list each has an equal one written out.
  // The form refers to object 5 in both cases.
  for (std::string const& resources : {std::string("5 0 R"), list}) {
    std::string const page = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources " + resources + "/Contents ";
    for (auto const change : changes) {
      // Page 0 shows picture 6 directly, page 1 shows picture 7 through form 10. The form's
      // resources are object 5, which lists the form again, so whoever follows these references
      // meets a loop.
      Bytes file(
          "%PDF-1.7\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages/Kids[3 0 R 4 0 R 11 0 R]/Count "
          "3>>endobj "
          "3 0 obj" +
          page + "8 0 R>>endobj 4 0 obj" + page + "9 0 R>>endobj 5 0 obj" + list + "endobj 6 0 obj" + picture +
          "7 0 obj" + picture +
          "8 0 obj<</Length 5>>stream\n/A Do\nendstream endobj 9 0 obj<</Length 5>>stream\n/F Do\nendstream endobj "
          "11 0 obj" +
          page +
          "12 0 R>>endobj 12 0 obj<</Length 0>>stream\n\nendstream endobj "
          "10 0 obj<</Subtype/Form/BBox[0 0 9 9]/Resources 5 0 R/Length 5>>stream\n/B Do\nendstream endobj "
          "trailer<</Root 1 0 R>>");
      CDocument document(&file), part, sheets;
      // Both other documents take the empty page 2 before the change, one as a page and one as
      // content of a new sheet. Its resources name the pictures, but nothing on it draws them, so
      // they must not come along.
      part.InsertPages(PagePosition::Last, document, 2, 1, InsertFlags::None);
      CPage sheet = sheets.CreatePage(PagePosition::BeforeFirst, {0, 0, 9, 9});
      sheet.GetContent().AddPage(-1, document, document.GetPage(2), nullptr, nullptr, 0, nullptr);
      sheet.UpdateContent();
      change(document);
      for (CDocument* const changed : {&document, &part, &sheets}) {
        Bytes saved("");
        changed->Save(SaveFlags::Full | SaveFlags::Copy | SaveFlags::Uncompressed, &saved, nullptr, nullptr);
        EXPECT_EQ(saved.bytes.find("/DeviceRGB"), std::string::npos) << saved.bytes;
      }
    }
  }
}

TEST(TransparencyFlattening, TakesItsSettingsAndCountsPages) {
  CLibrary const library;
  CoreErrorHandlerScope const errors;
  Bytes file(PageWith("/Half gs 1 0 0 rg 0 0 9 9 re f"));
  CDocument document(&file);
  CFlattenTransparencyParams params;
  // A range from 0 to -1 ends before it starts: no page is counted, and the page keeps its
  // transparency.
  EXPECT_EQ(0, document.FlattenTransparency(params, 0, -1));
  EXPECT_TRUE(document.GetPage(0).HasTransparency(true));
  params.ProfileDescription = u"Sepia";
  EXPECT_NE(ErrorOf([&] { document.FlattenTransparency(params); }).find("Sepia"), std::string::npos);
  // Uses default settings, since params still names the unknown profile. The count is of pages
  // that were flattened, so repeating the call gives 0.
  EXPECT_EQ(1, document.FlattenTransparency());
  EXPECT_FALSE(document.GetPage(0).HasTransparency(true));
  EXPECT_EQ(0, document.FlattenTransparency());
}

TEST(RangesOfPages, EndByAnyNameOfTheLastPage) {
  CLibrary const library;
  for (int const last : {PagePosition::Last, PagePosition::ToEnd, PagePosition::All}) {
    SCOPED_TRACE(last);
    Bytes file(PageWith("/Half gs 1 0 0 rg 0 0 9 9 re f"));
    CDocument document(&file);
    // The document is inserted into itself, which makes two pages of one. The name of the last
    // page stands in the place of a count here and must mean all pages of the source.
    document.InsertPages(PagePosition::Last, document, 0, last, InsertFlags::None);
    CWatermarkTextParams text;
    text.Text = u"x";
    CWatermarkParams placement;
    placement.TargetRange = {0, last, PageSpec::AllPages};
    document.Watermark(text, placement);
    // Both pages carry the half opacity, so a count of 2 shows that the range reached the second
    // page.
    EXPECT_EQ(2, document.FlattenTransparency({}, 0, last));
    CPrintUserParams print;
    print.PrintParams.SetPageRanges({{1, last, PageSpec::AllPages}});
    document.ExportAsPostScript(print, u"ranges.ps");
    // Deletes from page 1 to the end, which leaves page 0.
    document.DeletePages(1, last);
    EXPECT_EQ(1, document.GetNumPages());
  }
}

}  // namespace
