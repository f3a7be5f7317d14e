// Pages as pixels, images and plates of ink, as callers ask for them.
#include <gtest/gtest.h>

#include <fstream>

#include "annotations/annotation.h"
#include "color/calibrated_spaces.h"
#include "color/special_spaces.h"
#include "content/form.h"
#include "content/text.h"
#include "engine/api/quillery.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "image/collection.h"
#include "optionalcontent/context.h"
#include "page/draw_params.h"
#include "page/page.h"
#include "page/separation_params.h"
#include "services/print_user_params.h"
#include "tests/model/support.h"

namespace {

using Pixels = std::vector<uint8_t>;

// One of those that the library brings.
struct ProfileFile : BaseInputNozzle {
  // The name is taken relative to the Color/Profiles directory among the library's resources.
  explicit ProfileFile(std::string const& name)
      : file(WStringToString(CLibrary::GetResourceDirectory()) + "/Color/Profiles/" + name, std::ios::binary) {}
  // Ignores the number of bytes asked for and hands over all that is left, so the first call
  // returns the whole file and a second one nothing. A file that could not be opened reads as
  // empty too.
  std::vector<uint8_t> read(int32_t) override { return {std::istreambuf_iterator<char>(file), {}}; }
  std::ifstream file;
};

// Each test calls Open to write a one-page file into memory and then draws the page it gets. The
// fixture owns both the bytes and the document, because the returned page depends on them.
class Drawings : public testing::Test {
 protected:
  // 20 points wide and 10 high before its rotation, with a red square of 10 points in its lower left corner.
  CPage Open(std::string const& entries = {}, std::string const& content = "1 0 0 rg 0 0 10 10 re f") {
    // The entries land inside the page dictionary, which is how tests add a rotation, boxes,
    // resources or annotations. The stream length is computed from the content, so drawing
    // operators of any length will do.
    file_ = std::make_unique<Bytes>(
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1"
        "/Kids[3 0 R]>> endobj\n3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 10]"
        "/Contents 4 0 R" +
        entries + ">> endobj\n4 0 obj <</Length " + std::to_string(content.size()) + ">> stream\n" + content +
        "\nendstream endobj\ntrailer <</Root 1 0 R>>");
    // This replaces the document of an earlier call, so a page from that call must be gone or left
    // alone by now. The document gets a bare pointer, hence file_ has to outlive it.
    document_.emplace(file_.get());
    return CPage(*document_, 0);
  }

  // Members are destroyed from the last to the first: the document goes before the bytes it reads,
  // and the library goes after both.
  CLibrary const library_;
  std::unique_ptr<Bytes> file_;
  std::optional<CDocument> document_;
  CRect const all_{0, 0, 20, 10};
};

// The corner that is red tells whether the page lies as it is displayed, also with other scales across and up.
TEST_F(Drawings, ImagesShowPagesAsTheyAreDisplayed) {
  // At 144 pixels per inch across and 72 up, the 20 by 10 points become 40 by 10 pixels. Turned by
  // 90 degrees they are 10 by 20 points and thus 20 by 20 pixels.
  struct {
    int rotation, width, height;
    int redColumn, redRow;  // in quarters
  } const kCases[] = {{0, 40, 10, 0, 1}, {90, 20, 20, 0, 0}, {180, 40, 10, 3, 0}, {270, 20, 20, 1, 3}};
  for (auto const& row : kCases) {
    SCOPED_TRACE(row.rotation);
    CPage const page = Open("/Rotate " + std::to_string(row.rotation));
    CPageImageParams params;
    params.SetHorizontalResolution(144);
    params.SetVerticalResolution(72);
    CImage const image = page.GetImage(all_, params);
    ASSERT_EQ(image.GetWidth(), row.width);
    ASSERT_EQ(image.GetHeight(), row.height);
    Pixels const pixels = image.GetData();
    int red = 0;
    // Looks at the green byte of each RGB triple, which is 0 in red and 255 in the white paper.
    // The square covers half of the page, whatever the rotation.
    for (size_t i = 1; i < pixels.size(); i += 3) red += pixels[i] == 0;
    EXPECT_EQ(red, row.width * row.height / 2);
    // The middle of the given quarter. For the page turned by 180 degrees, column 3 gives 7 * 40 /
    // 8 = 35 and row 0 gives 10 / 8 = 1.
    size_t const x = (row.redColumn * 2 + 1) * row.width / 8, y = (row.redRow * 2 + 1) * row.height / 8;
    EXPECT_EQ(pixels[3 * (y * row.width + x) + 1], 0);
    // Green alone would be 0 for black as well, so the red byte has to be high.
    EXPECT_GT(pixels[3 * (y * row.width + x)], 200);
  }
}

// Some lean, and some reach beyond their own width.
TEST_F(Drawings, LettersAreWholeInNewForms) {
  for (char16_t const* const name : {u"Times-Italic", u"Helvetica"}) {
    // Indexed by isInForm: first the text placed directly on the page, then the same text wrapped
    // in a form.
    Pixels pixels[2];
    for (bool const isInForm : {false, true}) {
      CPage page = Open({}, "");
      CTextState state;
      state.SetFontSize(8);
      CText text;
      text.AddRun(CTextRun(u"jf", CFont(name), CGraphicState(), state, CMatrix(1, 0, 0, 1, 5, 3)));
      CContent const content(text);
      page.GetContent().AddElement(isInForm ? CElement(CForm(content)) : CElement(text));
      page.UpdateContent();
      pixels[isInForm] = page.GetImage(all_).GetData();
    }
    // A form that cut off parts of the letters would differ from the direct drawing. Comparing as
    // a truth value keeps a failure from printing both buffers.
    EXPECT_TRUE(pixels[0] == pixels[1]) << WStringToString(name);
    // Two empty pages would be equal as well, so something black must be there.
    EXPECT_NE(std::count(pixels[0].begin(), pixels[0].end(), 0), 0);
  }
}

TEST_F(Drawings, SizesFollowResolutionOrPixels) {
  CPage const page = Open();
  struct {
    CRect rect;
    double resolution;
    int pixelWidth, pixelHeight, width, height;
  } const kCases[] = {{{0, 0, 595, 842}, 150, 0, 0, 1239, 1754},
                      {{0, 0, 100, 50}, 72, 0, 0, 100, 50},
                      {{0, 0, 612, 792}, 300, 1000, 0, 1000, 1294},
                      {{0, 0, 612, 792}, 300, 0, 792, 612, 792},
                      {{}, 72, 0, 0, 20, 10},
                      {{0, 0, 612, 792}, 300, 10, 20, 10, 20}};
  for (auto const& row : kCases) {
    CPageImageParams params;
    params.SetHorizontalResolution(row.resolution);
    params.SetVerticalResolution(row.resolution);
    params.PixelWidth = row.pixelWidth;
    params.PixelHeight = row.pixelHeight;
    int32_t width, height;
    page.CalculateBufferDimension(width, height, row.rect, params);
    EXPECT_EQ(width, row.width);
    EXPECT_EQ(height, row.height);
  }
  CPageImageParams huge;
  huge.PixelWidth = 40000;
  EXPECT_EQ(ErrorOf([&] { page.GetImage(all_, huge); }), "Bitmap is too wide");
  // A tenth of a point is 0.42 pixels at the default of 300 per inch, which is cut to 0.
  EXPECT_EQ(ErrorOf([&] { page.GetImage({0, 0, 0.1, 10}); }), "The image would have no pixels.");
  // The constructor refuses one size without the other, whereas the fields set one by one above
  // accept it.
  EXPECT_EQ(ErrorOf([] {
              auto const space = CNamedColorSpace::MakeDeviceRGB();
              CPageImageParams(&space, SmoothFlags::None, 800, 0, 0, 0, DrawFlags::None);
            }),
            "Image Pixel Width and Height have to be either both zero or both non-zero.");
}

// Else what is hidden would appear, in layers that are flattened for good.
TEST_F(Drawings, LayersAreAsTheirOwnDocumentHasThem) {
  CPage page = Open();
  CDocument const other;
  // The context belongs to a document other than the one drawn, and each of the four uses has to
  // notice that before it changes or draws anything by it.
  COptionalContentContext const context(other);
  CDrawParams drawn;
  drawn.DestRect = all_;
  drawn.SetOptionalContentContext(&context);
  CPrintUserParams printed;
  printed.PrintParams.SetOptionalContentContext(&context);
  std::function<void()> const uses[] = {
      [&] { document_->FlattenOptionalContent(context); }, [&] { page.FlattenOptionalContent(context); },
      [&] { page.DrawContents(drawn); }, [&] { document_->ExportAsPostScript(printed, u"layers.ps"); }};
  CoreErrorHandlerScope const errors;
  // The difference of the pointers is the index of the use that failed, as the functions have no
  // names to print.
  for (auto const& use : uses) EXPECT_NE(std::string::npos, ErrorOf(use).find("another document")) << &use - uses;
}

TEST_F(Drawings, BitmapsAreFilledInTheirOrder) {
  CPage const page = Open();
  CDrawParams params;
  // Turns the page upside down, since its heights grow upwards and the rows of a bitmap downwards:
  // height 10 goes to row 0 and height 0 to row 10.
  params.Matrix = {1, 0, 0, -1, 0, 10};
  // Starts with a value that no expected result has, so a byte that the drawing skips would show.
  Pixels pixels(4 * 20 * 10, 7);
  BitmapDescription const bitmap{20, 10, 80, PixelFormat::Argb32, pixels.data()};
  // This setting is shared by the whole program. Drawing has to leave it as the caller set it.
  Quillery::SetThinLineHeuristics(true);
  page.DrawContentsInternal(&bitmap, params);
  EXPECT_TRUE(Quillery::GetThinLineHeuristics());
  // In memory the bytes of a pixel are blue, green, red and alpha, so alpha is at index 3.
  EXPECT_EQ(pixels[3], 255);
  EXPECT_GT(pixels[2], 200);         // red
  EXPECT_EQ(pixels[0], 0);           // blue
  // Column 15 lies right of the red square. Alpha 0 in place of 7 shows that the buffer is cleared
  // before drawing.
  EXPECT_EQ(pixels[4 * 15 + 3], 0);  // nothing there

  BitmapDescription wrong = bitmap;
  // A row of 20 pixels with 4 bytes each takes 80 bytes, so 84 disagrees with the width.
  wrong.stride = 84;
  EXPECT_EQ(ErrorOf([&] { page.DrawContentsInternal(&wrong, params); }), "bitmap buffer size disagreement");
  // The stride is still wrong here, so the message also shows that the missing buffer is noticed
  // first.
  wrong.pixels = nullptr;
  EXPECT_EQ(ErrorOf([&] { page.DrawContentsInternal(&wrong, params); }), "Data buffer can't be NULL");
}

TEST_F(Drawings, PixelsAreThoseOfTheDestination) {
  CPage const page = Open();
  // At the large zoom the page would be 2,000,000 pixels wide. The buffer must be sized by the
  // destination rectangle and not by the page.
  for (double const zoom : {1.0, 1e5}) {
    SCOPED_TRACE(zoom);
    CDrawParams params;
    params.Matrix = {zoom, 0, 0, -zoom, 0, 10 * zoom};
    // Eight pixels in one row, beginning 3 pixels left of the red square's right edge. At zoom 1
    // that is from 7 to 15, with the edge at 10.
    params.DestRect = {10 * zoom - 3, 5 * zoom, 10 * zoom + 5, 5 * zoom + 1};
    Pixels const pixels = page.DrawContents(params);
    // Eight pixels with three bytes each.
    ASSERT_EQ(pixels.size(), 24u);
    for (int i = 0; i < 8; i++) EXPECT_EQ(pixels[i * 3 + 1], i < 3 ? 0 : 255) << i;
  }
}

TEST_F(Drawings, ColorsAreThoseOfTheirSpace) {
  // Pure yellow ink all over the page, so that a single pixel tells the color.
  CPage const page = Open({}, "0 0 1 0 k 0 0 20 10 re f");
  auto const draw = [&](CColorSpace const& space, RenderIntent intent = RenderIntent::RelativeColorimetric) {
    CDrawParams params;
    params.DestRect = {0, 0, 1, 1};
    params.RenderIntent = intent;
    params.SetColorSpace(&space);
    Pixels pixels = page.DrawContents(params);
    // Rows may be filled up beyond their pixels, so just the components of the one pixel are kept.
    pixels.resize(size_t(space.GetNumComponents()));
    return pixels;
  };
  auto const withProfile = [&](char const* name) {
    ProfileFile profile(name);
    // The nozzle ends with this function, so the color space must not need it later.
    return CICCBasedColorSpace(CPDFStream(&profile, *document_, nullptr, nullptr));
  };
  Pixels const yellow = draw(CNamedColorSpace::MakeDeviceRGB());
  EXPECT_GT(yellow[0], 240);
  EXPECT_LT(yellow[2], 100);
  EXPECT_EQ(draw(withProfile("sRGB.icc")), yellow);
  CPageImageParams params;
  params.PageDrawFlags = DrawFlags::BlueGreenRed;  // is for bitmaps
  // The image still has blue as its third byte, although the flag asks for the reverse order.
  EXPECT_EQ(page.GetImage(all_, params).GetData()[2], yellow[2]);
  EXPECT_EQ(draw(CNamedColorSpace::MakeDeviceRGB(), RenderIntent(77)), yellow);  // as without one
  // From ink to ink the amounts stay as the page gives them: no cyan, no magenta, full yellow, no
  // black.
  EXPECT_EQ(draw(withProfile("zqv9.icc")), (Pixels{0, 0, 255, 0}));
  EXPECT_EQ(ErrorOf([&] { draw(withProfile("LD50.icc")); }), "Can't create or use ICC based color profile.");
}

TEST_F(Drawings, OnlyAppearancesThatAreAskedForChangeTheDocument) {
  for (DrawFlags const flags : {DrawFlags::None, DrawFlags::RegenerateAppearances}) {
    // A blue square annotation over the whole page that brings no appearance stream, so one must
    // be made in order to show it.
    CPage const page = Open("/Annots[<</Subtype/Square/Rect[0 0 20 10]/IC[0 0 1]>>]");
    bool const isWanted = flags != DrawFlags::None;
    CPageImageParams params;
    params.PageDrawFlags = flags;
    // The result is of no interest here. Listing the inks must not mark the document as changed
    // either, which the last check of the loop would reveal.
    page.ListInks();
    Pixels const pixels = page.GetImage(all_, params).GetData();
    // The image is 83 pixels wide, from 20 * 300 / 72. Row 20 and column 60 lie in the right half,
    // where the page itself is white, so a red byte of 0 comes from the annotation.
    EXPECT_EQ(pixels[3 * (20 * 83 + 60)], 0);  // blue covers the white half
    EXPECT_EQ(document_->Is(DocumentFlags::NeedsSave), isWanted);
  }
}

TEST_F(Drawings, AnEmptyPartStandsForWhatViewersShow) {
  // The first crop box is cut to the media box, which leaves the 5 points from 15 to 20. One that
  // lies outside the page or has no area is ignored, and the whole width of 20 counts.
  for (auto const& [entries, width] : {std::pair("", 20), std::pair("/CropBox[15 0 900 900]", 5),
                                       std::pair("/CropBox[30 0 40 10]", 20), std::pair("/CropBox[5 5 5 5]", 20)}) {
    CPageImageParams params;
    params.SetHorizontalResolution(72);
    params.SetVerticalResolution(72);
    CImage const image = Open(entries).GetImage(CRect(), params);
    EXPECT_EQ(image.GetWidth(), width) << entries;
    EXPECT_EQ(image.GetHeight(), 10) << entries;
  }
}

// Of a comment, rich text shows in the pop-up alone. What is marked counts, wherever the rectangle is.
TEST_F(Drawings, CommentsShowThatHaveNoAppearance) {
  // The rectangle of the highlight is a single point in size, while its quadrilateral spans 12 to
  // 18 across and 0 to 5 up.
  CPage const page = Open(
      "/Annots[<</Subtype/Highlight/Rect[0 0 1 1]/QuadPoints[12 5 18 5 12 0 18 0]/C[0 0 1]/RC(text)>>"
      "<</Subtype/FreeText/Rect[0 0 20 10]/DA(0 g /Helv 12 Tf)/RC(text)>>"
      "<</Subtype/FileAttachment/Rect[0 0 10 10]/C[0 0 0 1]>>]");
  CPageImageParams params;
  params.PageDrawFlags = DrawFlags::RegenerateAppearances;
  Pixels const pixels = page.GetImage(all_, params).GetData();
  // Column 62 of 83 and row 31 of 41 are about 14.9 points across and 2.5 up, which is within the
  // marked quadrilateral but far from the rectangle.
  EXPECT_EQ(pixels[3 * (31 * 83 + 62)], 0);
  EXPECT_EQ(pixels[3 * (20 * 83 + 20)], 255);  // a line on the black sheet
  // Index 1 is the free text. Even with the flag set, it gets no appearance in the document.
  EXPECT_FALSE(page.GetAnnotation(1)->HasNormalAppearanceStream());
}

TEST_F(Drawings, EachInkHasAPlateOfItsOwn) {
  // Left half in a spot color, right half in black. The spot color brings its own function for
  // showing it in CMYK.
  CPage const page = Open(
      "/Resources<</ColorSpace<</G[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]"
      "/C1[0 .2 1 0]/N 1>>]>>>>",
      "/G cs 1 scn 0 0 10 10 re f 0 0 0 1 k 10 0 10 10 re f");
  std::vector<CInk> const inks = page.ListInks();
  ASSERT_EQ(inks.size(), 5u);
  CPage::Separations wanted;
  // The plates come in the order of this list and not in that of the inks of the page.
  for (size_t const i : {size_t(4), size_t(3)}) {  // Gold, Black
    wanted.push_back(boost::shared_ptr<CSeparationColorSpace>(new CSeparationColorSpace(page, inks[i])));
  }
  CDrawParams params;
  params.DestRect = {0, 0, 19, 10};  // rows of 19 bytes, filled up to 20
  params.Matrix = {1, 0, 0, -1, 0, 10};
  // Ten rows of 20 bytes for each ink. The caller owns these buffers, and the call writes into
  // them.
  Pixels gold(200), black(200);
  uint8_t* const plates[] = {gold.data(), black.data()};
  page.DrawContentsSeparated(params, wanted, true, plates);
  for (size_t const row : {0, 9}) {
    // On a plate 0 is full ink and 255 is none. Column 0 lies in the gold half and column 15 in
    // the black one.
    EXPECT_EQ(gold[row * 20], 0);
    EXPECT_EQ(gold[row * 20 + 15], 255);
    EXPECT_EQ(black[row * 20], 255);
    EXPECT_EQ(black[row * 20 + 15], 0);
  }
  params.DestRect = {1e9, 0, 1e9 + 19, 10};  // where nothing is
  page.DrawContentsSeparated(params, wanted, true, plates);
  // This byte was 0 after the first drawing, so an empty region has to be written as blank and not
  // skipped.
  EXPECT_EQ(gold[0], 255);
  CPageImageParams small;
  // Each half of the page becomes one pixel. The plates as images hold exactly these two bytes,
  // without any filling.
  small.PixelWidth = 2, small.PixelHeight = 1;
  CImageCollection const images = page.GetImageSeparations(all_, small, wanted);
  ASSERT_EQ(images.GetCount(), 2);
  EXPECT_EQ(images.GetImage(0).GetData(), (Pixels{0, 255}));
  EXPECT_EQ(images.GetImage(1).GetData(), (Pixels{255, 0}));
  CPageImageParams clear = small;
  CNamedColorSpace const rgba = CNamedColorSpace::MakeDeviceRGBA();  // which is not for plates
  clear.SetImageColorSpace(&rgba);
  clear.PixelWidth = 1;
  EXPECT_EQ(page.GetImageSeparations({0, 0, 10, 10}, clear, wanted).GetImage(0).GetData(), Pixels{0});

  CImage const together = page.GetImage(all_, small, wanted);
  // One image with two channels per pixel, gold before black. Here 255 is full ink, the reverse of
  // the plates above.
  EXPECT_EQ(together.GetData(), (Pixels{255, 0, 0, 255}));
  // The pixel sizes do not alter the resolution, which stays at its default.
  EXPECT_NEAR(together.GetHorizontalResolution(), 300, 0.001);
}

// Black text of a brochure has the profile of the press that its output intent names, which is not the usual one.
TEST_F(Drawings, PlatesAreForThePressOfTheDocument) {
  std::vector<uint8_t> const bytes = ProfileFile("zqv9.icc").read(0);
  std::string profile(bytes.begin(), bytes.end());
  // The embedded profile must differ from the one the library brings. With equal bytes, a mix-up
  // of the two would go unnoticed.
  profile[20000]++;  // within the table from its inks to their looks
  // Object 5 is both the profile of the output intent and that of the color space the page draws
  // with.
  Bytes file(
      "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R/OutputIntents[<</S/GTS_PDFX/DestOutputProfile 5 0 R>>]>> endobj\n"
      "2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 10]"
      "/Contents 4 0 R/Resources<</ColorSpace<</Press[/ICCBased 5 0 R]>>>>>> endobj\n"
      "4 0 obj <</Length 41>> stream\n/Press cs 0 0 0 1 scn 0 0 20 10 re f      \nendstream endobj\n"
      "5 0 obj <</N 4/Length " +
      std::to_string(profile.size()) + ">> stream\n" + profile + "\nendstream endobj\ntrailer <</Root 1 0 R>>");
  CDocument document(&file), merged, sheets;
  // Two ways for the page to reach another document: inserted as a page, and placed on a new sheet
  // as content. The inks have to survive both.
  merged.InsertPages(PagePosition::Last, document, 0, PagePosition::All, InsertFlags::None);
  CPage sheet(sheets, PagePosition::BeforeFirst, all_);
  sheet.GetContent().AddPage(PagePosition::BeforeFirst, sheets, CPage(document, 0), nullptr, nullptr, 0, nullptr);
  sheet.UpdateContent();
  for (CDocument* const one : {&document, &merged, &sheets}) {
    CPage const page(*one, 0);
    CPage::Separations wanted;
    for (CInk const& ink : page.ListInks()) {
      wanted.push_back(boost::shared_ptr<CSeparationColorSpace>(new CSeparationColorSpace(page, ink)));
    }
    CPageImageParams small;
    small.PixelWidth = small.PixelHeight = 1;
    CImageCollection const images = page.GetImageSeparations(all_, small, wanted);
    ASSERT_EQ(images.GetCount(), 4);
    // The first three plates stay blank and the fourth is full. A conversion between two profiles
    // could spread the black over the other inks.
    for (int i = 0; i < 4; i++) EXPECT_EQ(images.GetImage(i).GetData(), Pixels{uint8_t(i < 3 ? 255 : 0)});
  }
}

// Where colors mix in inks, black is that of ink. Where nothing mixes, there is no group: some viewers draw thin lines
// paler in one.
TEST_F(Drawings, SheetsMixColorsAsTheirPagesDo) {
  struct Case {
    std::string content;
    bool mixes;
  };
  // The first mixes through half opacity and the second through overprinting yellow on cyan, while
  // the third is opaque.
  for (auto const& [content, mixes] : {Case{"0 g /Half gs 0 0 20 10 re f", true},
                                       Case{"1 0 0 0 k 0 0 20 10 re f /Over gs 0 0 1 0 k 0 0 20 10 re f", true},
                                       Case{".2 .2 1 rg 0 0 20 10 re f", false}}) {
    SCOPED_TRACE(content);
    Bytes file(
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n"
        "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 10]/Contents 4 0 R"
        "/Resources<</ExtGState<</Half<</ca .5>>/Over<</OP true/OPM 1>>>>>>"
        "/Group<</S/Transparency/CS/DeviceCMYK>>>> endobj\n4 0 obj <</Length " +
        std::to_string(content.size()) + ">> stream\n" + content + "\nendstream endobj\ntrailer <</Root 1 0 R>>");
    CDocument const document(&file);
    CDocument sheets;
    CPage sheet(sheets, PagePosition::BeforeFirst, all_);
    sheet.GetContent().AddPage(PagePosition::BeforeFirst, sheets, CPage(document, 0), nullptr, nullptr, 0, nullptr);
    sheet.UpdateContent();
    CPageImageParams small;
    small.PixelWidth = small.PixelHeight = 1;
    // The page drawn from its own document sets the color that the sheet has to match.
    Pixels const pixel = CPage(document, 0).GetImage(all_, small).GetData();
    EXPECT_EQ(sheet.GetImage(all_, small).GetData(), pixel);
    std::unique_ptr<CElement> const element = sheet.GetContent().GetElement(0);
    CForm& form = dynamic_cast<CForm&>(*element);
    // Looks into the dictionary anew at each call, because the answer may change when the form
    // gets another graphic state below.
    auto const isGroup = [&form] { return Qor::HasKey(form.GetStream().GetDict().GetQorObj(), "Group"); };
    EXPECT_EQ(isGroup(), mixes);
    CExtendedGraphicState half;
    half.SetOpacityForOtherThanStroking(.5);
    std::unique_ptr<CGraphicState> const state = form.GetGraphicState();
    state->SetExtendedGraphicState(&half);
    form.SetGraphicState(state.get());
    // With opacity on the form as a whole, the group is needed in all three cases. Without it,
    // each object would be translucent by itself.
    EXPECT_TRUE(isGroup()) << "what its things cover would show through";
  }
}

// At any time in the course of a drawing. Run under the address sanitizer, it shows what is used afterwards.
TEST_F(Drawings, ProceduresMayEndWhatIsDrawn) {
  struct Ending : CRenderProgressProc {
    void Call(float, WString const&, int32_t) override {
      // Acts at the call numbered by the starting value. Later calls make the counter negative and
      // return here, so the end happens once.
      if (--callsLeft) return;
      CoreErrorHandlerScope const inner;
      end();
    }
    std::function<void()> end;
    int callsLeft = 0;
  } ending;
  CDrawParams params;
  params.DestRect = all_;
  params.Matrix = {1, 0, 0, -1, 0, 10};
  params.ProgressProc = &ending;
  std::function<void()> const ends[] = {[&] { document_->Close(); }, [&] { document_->DeletePages(0, 0); }};
  for (auto const& end : ends) {
    // Ending at the first to the fifth call reaches different stages of the same drawing.
    for (int call = 1; call <= 5; call++) {
      CPage const page = Open();
      CPage(*document_, 0, all_);  // a document keeps one page at least
      ending.end = end;
      ending.callsLeft = call;
      CoreErrorHandlerScope const outer;
      page.DrawContents(params);
      // Proves that the procedure was called often enough for the end to have happened. Otherwise
      // the round would test nothing.
      EXPECT_LE(ending.callsLeft, 0);
      // The page object still exists, but using it must give an error and not reach what was
      // freed.
      EXPECT_NE(ErrorOf([&] { page.GetRotation(); }), "none");
    }
  }
}

}  // namespace
