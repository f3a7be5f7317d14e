// Documents made of XPS packages: what their pages look like, say and lead to.
#include "engine/base/text.h"
#include "engine/document/pages.h"
#include "engine/fonts/system_font.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/render/page_drawing.h"
#include "engine/words/words.h"
#include "tests/engine/image_support.h"
#include "tests/engine/support.h"
#include "tests/engine/xps_support.h"

namespace {

// Keeps a converted document for as long as a test looks at it and releases it in the destructor.
// If ConvertXpsBytes throws, no object comes into being and the destructor doesn't run, which the
// error cases below rely on. Pass it by reference, as Draw and WordsOf do: a copy would release
// the same document a second time.
struct Converted {
  explicit Converted(std::string const& bytes, XpsPictureQuality const& quality = {})
      : document(ConvertXpsBytes(bytes, quality)) {}
  ~Converted() { document.Release(); }
  QorObj Page(int index = 0) const { return document.Part<Pages>().At(index); }
  Document& document;
};

// One pixel for each unit.
std::vector<uint8_t> Draw(Converted const& converted) {
  constexpr int kSide = 100;
  // The buffer starts out black, so a white spot in a test also shows that DrawPage painted the
  // paper.
  std::vector<uint8_t> pixels(kSide * kSide * 3);
  PageDrawing drawing;
  drawing.bitmap = {PageBitmap::Rgb, kSide, kSide, kSide * 3, pixels.data(), {}};
  // PDF counts 72 points to the inch and XPS 96 units, hence 4/3. The negative factor turns the
  // upward axis over: the top of a page 75 points high lands at 100 - 75 * 4/3 = 0, the first row.
  drawing.matrix = {4 / 3.0, 0, 0, -4 / 3.0, 0, kSide};
  DrawPage(converted.document, converted.Page(), drawing);
  return pixels;
}

// Joins the words of the first page in the order in which FindWords gives them, with one space
// between them and none at the ends, so that a test can compare a single string.
std::string WordsOf(Converted const& converted) {
  PageWords const page = FindWords(converted.document, converted.Page(), {});
  std::string words;
  for (Word const& word : page.words) words += (words.empty() ? "" : " ") + Utf16ToUtf8(page.TextOf(word));
  return words;
}

// Red, green, blue and white, from the top left.
std::string const kPicture = [] {
  // Two rows of seven bytes: a zero for "no filter", then two pixels of three bytes. The lengths
  // are spelled out because a literal with zeros in it would otherwise end at the first one.
  std::string const row = std::string("\0\xFF\0\0\0\xFF\0", 7) + std::string("\0\0\0\xFF\xFF\xFF\xFF", 7);
  auto const chunk = [](std::string const& name, std::string const& data) {
    // PNG wants the length as four bytes with the highest first. One byte after three zeros gives
    // that, as long as the data stays below 256 bytes.
    std::string const size = LittleEndian(data.size(), 1), body = name + data;
    // The last four bytes stand where the checksum belongs and are left zero, so the picture can
    // only be read by a decoder that puts up with a wrong checksum.
    return std::string(3, '\0') + size + body + std::string(4, '\0');
  };
  return "\x89PNG\r\n\x1A\n" + chunk("IHDR", std::string("\0\0\0\2\0\0\0\2\x08\2\0\0\0", 13)) +
         chunk("pHYs", std::string("\0\0\x1D\x87\0\0\x1D\x87\1", 9)) +  // 192 dpi: 1 by 1 unit
         chunk("IDAT", Deflate(row)) + chunk("IEND", "");
}();

std::string const kGreenJpeg = [] {
  // Just the second of the three components is full, which makes an even green. With the same
  // color everywhere, packing with loss can hardly change what the test sees.
  MadeRows rows({8, 8, 3, 8}, [](uint32_t, uint32_t, int component) { return component == 1 ? 255 : 0; });
  std::string data;
  Collector collector(data);
  WriteJpeg(rows, 100, collector);
  return data;
}();

// One blue pixel.
std::string const kBlueTiff = [] {
  // The pixel follows the header of 8 bytes, the entry count of 2, nine entries of 12 and the 4
  // bytes that point to a next directory, so it starts at 122. Another tag changes the 9 here and
  // the count in the data below.
  constexpr int kShort = 3, kStrip = 8 + 2 + 9 * 12 + 4;
  std::string data = std::string("II*\0\x08\0\0\0\x09\0", 10);
  // Tags have to ascend in a TIFF directory. Only the first pair names its type; the others take
  // it from there.
  for (auto const& [tag, value] :
       {std::pair(256, 1), {257, 1}, {258, 8}, {259, 1}, {262, 2}, {273, kStrip}, {277, 3}, {278, 1}, {279, 3}}) {
    // An entry is tag, type, count and value. The value takes four bytes though its type has two;
    // with the low byte first, a short sits in the first two, where readers look for it.
    data +=
        LittleEndian(size_t(tag), 2) + LittleEndian(kShort, 2) + LittleEndian(1, 4) + LittleEndian(size_t(value), 4);
  }
  // Four zeros say that no directory follows, then comes the one pixel at kStrip.
  return data + std::string("\0\0\0\0\0\0\xFF", 7);
}();

std::string FontBytes() { return BytesOnDisk(RESOURCES_DIR "/Font/LiberationSans-Regular.ttf"); }

// Converts each piece of markup as the only page of a package, draws it and compares single
// pixels. Spots are chosen well inside or outside an edge, so that smoothing there doesn't matter.
TEST(Xps, PagesLookAsTheyShould) {
  // A place in units of the page from its top left, which Draw makes equal to pixels, and the
  // color expected there as 0xRRGGBB.
  struct Spot {
    int x, y;
    uint32_t color;
  };
  constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF, kWhite = 0xFFFFFF, kBlack = 0;
  // The viewbox of one unit takes in the whole picture only because its pHYs chunk is heeded. At
  // 96 dpi the picture would be 2 by 2 units and the viewbox would hold the red pixel alone.
  std::string const picture =
      "ImageSource='/P.png' ViewboxUnits='Absolute' ViewportUnits='Absolute' Viewbox='0,0,1,1' ";
  // Covers the whole area that is drawn, so that the result depends on the brush, opacity or clip
  // and not on the shape.
  std::string const all = "Data='M 0,0 H 100 V 100 H 0 Z'";
  // Some spots in numbers: dashes '2 2' at thickness 10 paint 0 to 20, leave 20 to 40 and paint
  // again from 40. The square cap reaches 10 units beyond the line; (22,43) is 10.6 from its end,
  // so a round cap would miss it. The triangle is 3 units to either side at x = 77, which leaves
  // (77,42) white. A clip of 10 under the transform '2,0,0,2,20,0' spans 20 to 40.
  struct {
    std::string markup;
    // More of them: with tiles of 40 that flip, x = 70 is 30 into a mirrored tile and shows what
    // lies at 10, red, while 50 shows what lies at 30, green. The reflected gradient of 25 units
    // is blue at 25 and red again at 50. Blue over red at half opacity gives 7F7FFF as a group;
    // painted one by one, red would leave about 7F3FBF.
    std::vector<Spot> spots;
  } const cases[] = {
      // Shapes: relative and repeated commands, arcs both ways, rules, figures that are not filled.
      {"<Path Fill='#FF0000' Data='m 10,10 80,0 v 80 h -80 z'/>", {{50, 50, kRed}, {5, 50, kWhite}, {50, 95, kWhite}}},
      {"<Path Fill='#FF0000' Data='M 10,50 A 40,40 0 0 1 90,50 Z'/>", {{50, 20, kRed}, {50, 80, kWhite}}},
      {"<Path Fill='#FF0000' Data='M 10,50 A 40,40 0 0 0 90,50 Z'/>", {{50, 20, kWhite}, {50, 80, kRed}}},
      {"<Path Fill='#FF0000' Data='M 50,10 A 40,40 0 1 1 10,50 Z'/>", {{75, 75, kRed}, {15, 15, kWhite}}},
      {"<Path Fill='#FF0000' Data='M 0,0 h 90 v 90 h -90 z M 30,30 h 30 v 30 h -30 z'/>", {{45, 45, kWhite}}},
      {"<Path Fill='#FF0000' Data='F1 M 0,0 h 90 v 90 h -90 z M 30,30 h 30 v 30 h -30 z'/>", {{45, 45, kRed}}},
      {"<Path Fill='#FF0000' Stroke='#0000FF' StrokeThickness='10'><Path.Data><PathGeometry><PathFigure "
       "StartPoint='20,20' IsClosed='true'><PolyLineSegment Points='80,20 80,80'/><PolyLineSegment IsStroked='false' "
       "Points='20,80'/></PathFigure></PathGeometry></Path.Data></Path>",
       {{50, 50, kRed}, {50, 20, kBlue}, {50, 82, kWhite}}},

      // Curves, each with the next one that it leads to.
      {"<Path Fill='#FF0000' Data='M 0,50 C 0,0 50,0 50,50 S 100,100 100,50 Z'/>",
       {{25, 25, kRed}, {75, 75, kRed}, {25, 75, kWhite}, {75, 25, kWhite}}},
      {"<Path Fill='#FF0000' Data='M 0,50 q 25,-90 50,0 25,90 50,0 z'/>",
       {{25, 25, kRed}, {75, 75, kRed}, {25, 75, kWhite}, {75, 25, kWhite}}},
      {"<Path Fill='#FF0000'><Path.Data><PathGeometry><PathFigure StartPoint='0,50'><PolyBezierSegment "
       "Points='0,0 50,0 50,50'/><PolyQuadraticBezierSegment Points='75,140 100,50'/></PathFigure></PathGeometry>"
       "</Path.Data></Path>",
       {{25, 25, kRed}, {75, 75, kRed}, {25, 75, kWhite}, {75, 25, kWhite}}},
      {"<Path Fill='#FF0000'><Path.Data><PathGeometry><PathFigure StartPoint='10,50'><ArcSegment Point='90,50' "
       "Size='40,40' RotationAngle='0' IsLargeArc='false' SweepDirection='Clockwise'/></PathFigure></PathGeometry>"
       "</Path.Data></Path>",
       {{50, 20, kRed}, {50, 80, kWhite}}},

      // Lines: dashes count in thicknesses, each end has its own cap.
      {"<Path Stroke='#FF0000' StrokeThickness='10' StrokeDashArray='2 2' Data='M 0,50 H 100'/>",
       {{10, 50, kRed}, {30, 50, kWhite}, {50, 50, kRed}}},
      {"<Path Stroke='#FF0000' StrokeThickness='20' StrokeStartLineCap='Square' Data='M 30,50 H 70'/>",
       {{22, 43, kRed}, {78, 50, kWhite}}},
      {"<Path Stroke='#FF0000' StrokeThickness='20' StrokeEndLineCap='Triangle' Data='M 30,50 H 70'/>",
       {{22, 50, kWhite}, {77, 50, kRed}, {77, 42, kWhite}}},

      // A letter on its side, beside the pen with its top and across it with its middle.
      {"<Glyphs FontUri='/F.ttf' FontRenderingEmSize='80' OriginX='10' OriginY='50' IsSideways='true' Fill='#FF0000' "
       "UnicodeString='l'/>",
       {{50, 50, kRed}, {50, 35, kWhite}, {50, 65, kWhite}, {15, 50, kWhite}}},

      // Colors.
      {"<Path Fill='sc#1,0,1,0' " + all + "/>", {{50, 50, kGreen}}},
      {"<Path Fill='#80000000' " + all + "/>", {{50, 50, 0x7F7F7F}}},

      // What lies over each other in a group does not shine through.
      {"<Canvas Opacity='0.5'><Path Fill='#FF0000' " + all + "/><Path Fill='#0000FF' " + all + "/></Canvas>",
       {{50, 50, 0x7F7FFF}}},
      {"<Canvas RenderTransform='2,0,0,2,20,0' Clip='M 0,0 H 10 V 10 H 0 Z'><Path Fill='#FF0000' " + all +
           "/></Canvas>",
       {{30, 10, kRed}, {10, 10, kWhite}, {50, 10, kWhite}}},

      // Pictures: their resolution says what a viewbox is.
      {"<Path " + all + "><Path.Fill><ImageBrush " + picture + "Viewport='0,0,100,100'/></Path.Fill></Path>",
       {{20, 20, kRed}, {80, 20, kGreen}, {20, 80, kBlue}, {80, 80, kWhite}}},
      {"<Path " + all + "><Path.Fill><ImageBrush " + picture +
           "Viewport='0,0,40,40' TileMode='FlipXY'/></Path.Fill></Path>",
       {{10, 10, kRed}, {70, 10, kRed}, {70, 70, kRed}, {50, 10, kGreen}, {50, 50, kWhite}, {10, 70, kRed}}},
      {"<Path " + all + "><Path.Fill><ImageBrush " + picture +
           "Viewport='0,0,1,1' Transform='50,0,0,50,50,50'/></Path.Fill></Path>",
       {{60, 60, kRed}, {90, 60, kGreen}, {20, 20, kWhite}}},
      {"<Path " + all +
           "><Path.Fill><ImageBrush ImageSource='/J.jpg' ViewboxUnits='Absolute' ViewportUnits='Absolute' "
           "Viewbox='0,0,8,8' Viewport='0,0,100,100'/></Path.Fill></Path>",
       {{50, 50, kGreen}}},
      {"<Path " + all +
           "><Path.Fill><ImageBrush ImageSource='/T.tif' ViewboxUnits='Absolute' ViewportUnits='Absolute' "
           "Viewbox='0,0,1,1' Viewport='0,0,100,100'/></Path.Fill></Path>",
       {{50, 50, kBlue}}},
      {"<Path StrokeThickness='20' Data='M 0,25 H 100'><Path.Stroke><ImageBrush " + picture +
           "Viewport='0,0,100,100'/></Path.Stroke></Path>",
       {{20, 25, kRed}, {80, 25, kGreen}, {20, 80, kWhite}}},

      // Gradients and what is transparent in them.
      {"<Path " + all +
           "><Path.Fill><LinearGradientBrush MappingMode='Absolute' StartPoint='0,0' EndPoint='25,0' "
           "SpreadMethod='Reflect'><LinearGradientBrush.GradientStops><GradientStop Color='#FF0000' Offset='0'/>"
           "<GradientStop Color='#FF0000' Offset='.4'/><GradientStop Color='#0000FF' Offset='.6'/><GradientStop "
           "Color='#0000FF' Offset='1'/></LinearGradientBrush.GradientStops></LinearGradientBrush></Path.Fill></Path>",
       {{5, 50, kRed}, {25, 50, kBlue}, {50, 50, kRed}, {75, 50, kBlue}}},
      {"<Path Fill='#000000' " + all +
           "><Path.OpacityMask><RadialGradientBrush MappingMode='Absolute' Center='50,50' "
           "GradientOrigin='50,50' RadiusX='40' RadiusY='40'><RadialGradientBrush.GradientStops><GradientStop "
           "Color='#FFFFFFFF' Offset='0.5'/><GradientStop Color='#00FFFFFF' Offset='0.6'/></RadialGradientBrush."
           "GradientStops></RadialGradientBrush></Path.OpacityMask></Path>",
       {{50, 50, kBlack}, {50, 62, kBlack}, {50, 90, kWhite}}},

      // Elements as a brush, resources from elsewhere, content for others.
      {"<Path " + all +
           "><Path.Fill><VisualBrush ViewboxUnits='Absolute' ViewportUnits='Absolute' TileMode='Tile' "
           "Viewbox='0,0,10,10' Viewport='0,0,50,50'><VisualBrush.Visual><Path Fill='#FF0000' Data='M 0,0 H 5 V 10 H 0 "
           "Z'/></VisualBrush.Visual></VisualBrush></Path.Fill></Path>",
       {{10, 50, kRed}, {40, 50, kWhite}, {60, 50, kRed}, {90, 50, kWhite}}},
      {"<FixedPage.Resources><ResourceDictionary Source='/Colors.dict'/></FixedPage.Resources><Path "
       "Fill='{StaticResource mine}' " +
           all + "/>",
       {{50, 50, kBlue}}},
      {"<m:AlternateContent xmlns:m='http://schemas.openxmlformats.org/markup-compatibility/2006' xmlns:n='new'>"
       "<m:Choice Requires='n'><n:Thing/></m:Choice><m:Fallback><Path Fill='#FF0000' " +
           all + "/></m:Fallback></m:AlternateContent>",
       {{50, 50, kRed}}},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.markup);
    // Every case gets all the parts, whether it uses them or not. The dictionary is stored as
    // colors.DICT but asked for as /Colors.dict, so part names must match without regard to case.
    // The temporary lives until Draw has returned its own copy of the pixels.
    std::vector<uint8_t> const pixels = Draw(Converted(ZipOf(XpsPartsOf(
        {test.markup},
        {{"P.png", kPicture},
         {"J.jpg", kGreenJpeg},
         {"T.tif", kBlueTiff},
         {"F.ttf", FontBytes()},
         {"colors.DICT",
          "<ResourceDictionary xmlns:x='http://schemas.microsoft.com/xps/2005/06/"
          "resourcedictionary-key'><SolidColorBrush x:Key='mine' Color='#0000FF'/></ResourceDictionary>"}}))));
    for (Spot const& spot : test.spots) {
      // The 100 is the width that Draw uses, kSide there; both have to change together.
      uint8_t const* const pixel = &pixels[3 * (100 * spot.y + spot.x)];
      // Shifts by 16, 8 and 0 pick red, green and blue. The tolerance of 3 absorbs rounding in
      // blending and in the JPEG.
      for (int i = 0; i < 3; i++)
        EXPECT_NEAR(spot.color >> (16 - 8 * i) & 0xFF, pixel[i], 3) << spot.x << ' ' << spot.y;
    }
  }
}

// Two pages with the same markup must end up with the same resources under the same names, rather
// than each with its own set.
TEST(Xps, PagesShareWhatIsEqual) {
  // The stops also carry the closing tag of the LinearGradientBrush, which the page below opens.
  std::string const all = "Data='M 0,0 H 100 V 100 H 0 Z'",
                    stops =
                        "<LinearGradientBrush.GradientStops><GradientStop Color='#00000000' Offset='0'/><GradientStop "
                        "Color='#000000' "
                        "Offset='1'/></LinearGradientBrush.GradientStops></LinearGradientBrush>";
  // Holds something for each kind of resource compared below: the tiled brush gives a pattern, and
  // the opacity mask on the canvas needs a graphics state and a form.
  std::string const page =
      "<Path " + all +
      "><Path.Fill><VisualBrush TileMode='Tile' Viewbox='0,0,10,10' Viewport='0,0,50,50'><VisualBrush.Visual><Path "
      "Fill='#FF0000' Data='M 0,0 H 5 V 10 H 0 Z'/></VisualBrush.Visual></VisualBrush></Path.Fill></Path>"
      "<Canvas><Canvas.OpacityMask><LinearGradientBrush StartPoint='0,0' EndPoint='100,0'>" +
      stops + "</Canvas.OpacityMask><Path Fill='#0000FF' " + all + "/></Canvas>";
  Converted const converted(ZipOf(XpsPartsOf({page, page})));
  for (Atom const kind : {Names::Pattern, Names::ExtGState, Names::XObject}) {
    SCOPED_TRACE(AtomText(kind));
    QorObj const first = GetEntry(GetEntry(converted.Page(0), Names::Resources), kind),
                 second = GetEntry(GetEntry(converted.Page(1), Names::Resources), kind);
    int count = 0;
    EnumerateEntries(first, [&](QorObj name, QorObj object) {
      EXPECT_EQ(object, GetEntry(second, GetName(name)));
      count++;
      return true;
    });
    // Without this, a page that has no resources of the kind would pass, since nothing would be
    // compared.
    EXPECT_LT(0, count);
  }
}

// The text must be found and be visible whatever state the font is in: plain, covered, forbidden,
// broken or missing.
TEST(Xps, TextCanBeFound) {
  std::string covered = FontBytes();
  std::string const key("\xEF\xCD\xAB\x89\x67\x45\x23\x01\xEF\xCD\xAB\x89\x67\x45\x23\x01", 16);
  // A covered font has its first 32 bytes combined with the number in its file name, read from the
  // last byte to the first. Combining twice gives the original back, so the same step serves to
  // cover it.
  for (int i = 0; i < 32; i++) covered[i] ^= key[i % 16];
  std::string forbidden = FontBytes();
  // The first match is the entry in the font's table directory: tag, checksum, offset and length,
  // four bytes each. The offset therefore starts 8 bytes after the tag.
  size_t const table = forbidden.find("OS/2");
  // Goes through uint8_t because a char may be signed, and a byte from 0x80 up would then spill
  // ones into the higher bytes of the offset.
  auto const at = [&](size_t place) { return uint8_t(forbidden[place]); };
  size_t const rights = size_t{at(table + 8)} << 24 | at(table + 9) << 16 | at(table + 10) << 8 | at(table + 11);
  // In the OS/2 table the embedding rights are the two bytes at 8, highest first, so 9 is the low
  // one. The value 2 forbids embedding; the words and shapes must come out all the same.
  forbidden[rights + 9] = 2;
  std::vector<XpsPart> const fonts = {{"F.ttf", FontBytes()},
                                      {"01234567-89AB-CDEF-0123-456789ABCDEF.odttf", covered},
                                      {"Forbidden.ttf", forbidden},
                                      {"Broken.ttf", "no font"}};
  Ref<SystemFont> const font = SystemFont::Read(FontBytes(), 0);
  // Asks the font for its glyph numbers, so that cases with Indices alone don't depend on the
  // numbering in this font file.
  auto const glyphOf = [&](char character) { return font->Program().GlyphOfCharacter(character); };
  // In 'office' the empty first entry leaves the o to the font, (3:1) lets one glyph stand for f,
  // f and i, and the empty ones after it cover c and e. A leading {} only says that the brace
  // after it is text. The Hebrew word is expected in the order in which it is read, not in which
  // it is painted.
  struct {
    std::string attributes, words;
  } const cases[] = {
      {"FontUri='/F.ttf' UnicodeString='Plain text'", "Plain text"},
      {"FontUri='/F.ttf' UnicodeString='{}{ab}'", "{ab}"},
      // Any glyph stands for what the element says, several characters too.
      {"FontUri='/F.ttf' UnicodeString='office' Indices=';(3:1)74;;;'", "office"},
      {"FontUri='/F.ttf' UnicodeString='ab' Indices='43;72'", "ab"},
      // Without, the font says it.
      {"FontUri='/F.ttf' Indices='" + std::to_string(glyphOf('a')) + ";" + std::to_string(glyphOf('b')) + "'", "ab"},
      {"FontUri='/Forbidden.ttf' Indices='" + std::to_string(glyphOf('c')) + "'", "c"},
      {"FontUri='/F.ttf' UnicodeString='&#x5E9;&#x5DC;' BidiLevel='1'", "\u05E9\u05DC"},
      {"FontUri='/01234567-89ab-cdef-0123-456789abcdef.ODTTF' UnicodeString='covered'", "covered"},
      {"FontUri='/Forbidden.ttf' UnicodeString='shapes'", "shapes"},
      {"FontUri='/Broken.ttf' UnicodeString='broken' Indices='7;8;9'", "broken"},
      {"FontUri='/Missing.ttf' UnicodeString='missing'", "missing"},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.attributes);
    Converted const converted(ZipOf(XpsPartsOf(
        {"<Glyphs Fill='#000000' OriginX='50' OriginY='50' FontRenderingEmSize='10' " + test.attributes + "/>"},
        fonts)));
    EXPECT_EQ(test.words, WordsOf(converted));
    std::vector<uint8_t> const pixels = Draw(converted);
    // Finding words doesn't prove that anything is drawn. Black text on white must leave at least
    // one component darker than 100, also where the font is broken or missing.
    EXPECT_LT(*std::min_element(pixels.begin(), pixels.end()), 100) << "nothing is to be seen";
  }
}

TEST(Xps, LinksOutlineAndPropertiesComeAlong) {
  // The made-up namespaces 'd' and 't' and the relationship type 'x/documentstructure' show that
  // the converter can't insist on the full official names. The targets are relative to the part
  // that names them: '../One.fdoc' from a page, 'One.fdoc' from the structure.
  std::vector<XpsPart> parts = XpsPartsOf(
      {"<Path FixedPage.NavigateUri='http://example.org/' Data='M 0,0 H 40 V 20 H 0 Z'/>"
       "<Path FixedPage.NavigateUri='../One.fdoc#there' Data='M 0,20 H 40 V 40 H 0 Z'/>"
       "<Path FixedPage.NavigateUri='#nowhere' Data='M 0,20 H 40 V 40 H 0 Z'/>"
       "<Path FixedPage.NavigateUri='../One.fdoc#Page2' Data='M 0,20 H 40 V 40 H 0 Z'/>",
       "<Canvas Name='there'><Path Fill='#000000' Data='M 20,40 H 40 V 60 H 20 Z'/></Canvas>"},
      {{"core.xml",
        "<p xmlns:dc='d' xmlns:t='t'><dc:title>A title</dc:title><t:created>2024-02-03T04:05:06Z</t:created></p>"},
       {"_rels/One.fdoc.rels", "<r><r Type='x/documentstructure' Target='S.struct'/></r>"},
       {"S.struct",
        "<DocumentStructure><DocumentStructure.Outline><DocumentOutline><OutlineEntry Description='Part' "
        "OutlineTarget='One.fdoc#2'/><OutlineEntry OutlineLevel='2' Description='Chapter' OutlineTarget="
        "'One.fdoc#there'/></DocumentOutline></DocumentStructure.Outline></DocumentStructure>"}});
  Converted const converted(ZipOf(parts));
  QorObj const links = GetEntry(converted.Page(), Names::Annots);
  // Four paths have an address, but '#nowhere' leads to nothing and gives no link. The test stops
  // here if the count is wrong, because the items are then taken by their index.
  ASSERT_EQ(3, CountItems(links));
  EXPECT_EQ("http://example.org/", GetString(GetEntry(GetEntry(GetItem(links, 0), Names::A), MakeAtom("URI"))));
  // 40 by 20 units are 30 by 15 points. The page is 75 points high and counts from the bottom, so
  // a box at the top runs from 60 to 75.
  EXPECT_EQ((Box{0, 60, 30, 75}), ReadBox(GetEntry(GetItem(links, 0), Names::Rect)));
  QorObj const target = GetEntry(GetItem(links, 1), Names::Dest);
  EXPECT_EQ(converted.Page(1), GetItem(target, 0));
  // Item 3 of a destination is its top edge. The canvas called 'there' has its content from 40
  // units down, which is 75 - 40 * 0.75 = 45.
  EXPECT_EQ(45, GetDouble(GetItem(target, 3)));
  QorObj const page = GetEntry(GetItem(links, 2), Names::Dest);
  EXPECT_EQ(converted.Page(1), GetItem(page, 0));
  // A link to a page as a whole leads to its top edge.
  EXPECT_EQ(75, GetDouble(GetItem(page, 3)));

  // The second entry has level 2 and so has to hang below the first one, not beside it.
  QorObj const part = GetEntry(GetEntry(converted.document.Store().Catalog(), Names::Outlines), Names::First);
  EXPECT_EQ("Part", GetString(GetEntry(part, Names::Title)));
  EXPECT_EQ(converted.Page(1), GetItem(GetEntry(part, Names::Dest), 0));
  EXPECT_EQ("Chapter", GetString(GetEntry(GetEntry(part, Names::First), Names::Title)));
  QorObj const information = converted.document.Store().InfoDictionary();
  EXPECT_EQ("A title", GetString(GetEntry(information, Names::Title)));
  // Compares only the start, so a time zone may follow.
  EXPECT_EQ(0u, GetString(GetEntry(information, Names::CreationDate)).find("D:20240203040506"));
}

// Each package must fail with a CoreError whose detail contains the given words. Part names are
// expected in lower case there, '/p.png' for a part stored as P.png.
TEST(Xps, WhatIsWrongIsNamed) {
  std::string const brush =
      "<Path Data='M 0,0 H 9 V 9 Z'><Path.Fill><ImageBrush Viewbox='0,0,1,1' Viewport='0,0,1,1' "
      "ImageSource='/P.png'/></Path.Fill></Path>";
  // The brush paints its own content with itself, so following it would never end.
  std::string const self =
      "<FixedPage.Resources><ResourceDictionary><VisualBrush x:Key='v' Viewbox='0,0,1,1' "
      "Viewport='0,0,1,1'><VisualBrush.Visual><Path Data='M 0,0 H 9 V 9 Z' Fill='{StaticResource "
      "v}'/></VisualBrush.Visual></VisualBrush></ResourceDictionary></FixedPage.Resources>";
  std::string often = "<FixedPage.Resources><ResourceDictionary>", deep;
  // No brush here contains itself, yet each uses the next one four times. Painting v0 comes to 4
  // to the 15th, over a thousand million, uses of v15, so a check for circles alone isn't enough.
  for (int i = 0; i < 15; i++) {
    often += "<VisualBrush x:Key='v" + std::to_string(i) +
             "' Viewbox='0,0,1,1' Viewport='0,0,1,1'><VisualBrush.Visual><Canvas>";
    for (int n = 0; n < 4; n++) {
      often += "<Path Data='M 0,0 H 1 V 1 Z' Fill='{StaticResource v" + std::to_string(i + 1) + "}'/>";
    }
    often += "</Canvas></VisualBrush.Visual></VisualBrush>";
  }
  // Ends the chain: the last brush of the loop, v14, refers to v15.
  often += "<SolidColorBrush x:Key='v15' Color='#000000'/></ResourceDictionary></FixedPage.Resources>";
  // The elements are never closed. Reading them must end in an error that names the page and not
  // in an exhausted stack.
  for (int i = 0; i < 100000; i++) deep += "<Canvas>";
  std::string dashes;  // each line has a million
  for (int i = 0; i < 100; i++) {
    // Dashes and gaps of .001 along 1000 units make the million pieces, and the hundred lines a
    // hundred million. The limit has to count the work and not the elements, of which there are
    // few.
    dashes +=
        "<Path Stroke='#000000' StrokeThickness='.001' StrokeDashArray='1 1' StrokeStartLineCap='Round' "
        "Data='M 0,0 H 1000'/>";
  }
  std::vector<XpsPart> bomb = XpsPartsOf({""});
  bomb.push_back({"P.png", "tiny", 0xFFFFFFF0});
  std::vector<XpsPart> pageless = XpsPartsOf({});
  std::string tooHigh = kGreenJpeg;
  // Counting from the marker FF C0, the length takes bytes 2 and 3, the precision byte 4 and the
  // height bytes 5 and 6. The low byte turns 8 rows into 100, far more than the data holds.
  tooHigh[tooHigh.find("\xFF\xC0") + 6] = 100;
  struct {
    // The picture cut at 40 bytes still has its signature and header, 33 bytes, and breaks off in
    // the next chunk. The package cut at 900 loses the directory that a ZIP file keeps at its end.
    std::string package, message;
  } const cases[] = {
      {"no package", "no XPS package"},
      {ZipOf({{"a", "b"}}), "no XPS package"},
      {ZipOf(pageless), "no pages"},
      {ZipOf(XpsPartsOf({"<Path"})), "/pages/1.fpage"},
      {ZipOf(XpsPartsOf({"<Path Fill='red' Data='M 0,0 H 9 V 9 Z'/>"})), "/pages/1.fpage"},
      {ZipOf(XpsPartsOf({"<Path Fill='{StaticResource none}' Data='M 0,0 H 9 V 9 Z'/>"})), "\"none\""},
      {ZipOf(XpsPartsOf({brush})), "/p.png"},
      {ZipOf(XpsPartsOf({brush}, {{"P.png", "no picture"}})), "/p.png"},
      {ZipOf(XpsPartsOf({brush}, {{"P.png", "II\xBC\1"}})), "/p.png"},
      {ZipOf(XpsPartsOf({brush}, {{"P.png", kPicture.substr(0, 40)}})), "/p.png"},
      {ZipOf(XpsPartsOf({brush}, {{"P.png", tooHigh}})), "/p.png"},
      {ZipOf(XpsPartsOf({self + "<Path Data='M 0,0 H 9 V 9 Z' Fill='{StaticResource v}'/>"})), "in themselves"},
      {ZipOf(XpsPartsOf({often + "<Path Data='M 0,0 H 9 V 9 Z' Fill='{StaticResource v0}'/>"})), "far too often"},
      {ZipOf(XpsPartsOf({deep})), "/pages/1.fpage"},
      {ZipOf(XpsPartsOf({dashes})), "far too often"},
      {ZipOf(XpsPartsOf({brush}, {{"P.png", "tiny", 0xFFFFFFF0}})), "far more"},
      {ZipOf(XpsPartsOf({"<Path Fill='#0' Data=''/>"})).substr(0, 900), "no XPS package"},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.message);
    try {
      Converted const converted(test.package);
      // Reached only if nothing was thrown.
      ADD_FAILURE() << "it was converted";
    } catch (CoreError const& error) {
      EXPECT_NE(std::string::npos, error.Detail().find(test.message)) << error.Detail();
    }
  }
}

// Nested pages that are still accepted must convert on a thread with a small stack. An overflow
// would bring down the whole test program instead of failing one expectation.
TEST(Xps, DeepPagesNeedLittleStack) {
  // Wraps a plain path from the inside out, so 'before' and 'after' have to open and close the
  // same elements in opposite order.
  auto const nest = [](std::string const& before, std::string const& after, int levels) {
    std::string text = "<Path Fill='#000000' Data='M 0,0 H 9 V 9 Z'/>";
    for (int i = 0; i < levels; i++) text = before + text + after;
    return text;
  };
  std::string const brush = "<VisualBrush Viewbox='0,0,9,9' Viewport='0,0,9,9' TileMode='Tile'><VisualBrush.Visual>",
                    end = "</VisualBrush.Visual></VisualBrush>", path = " Data='M 0,0 H 99 V 99 Z'>";
  // The levels differ because one round nests differently much: a canvas is one element, while a
  // path with a brush adds four, the path, its property, the brush and its visual.
  std::string const pages[] = {
      nest("<Canvas>", "</Canvas>", 145),
      nest("<Canvas Opacity='.9' Clip='M 0,0 H 9 V 9 Z'>", "</Canvas>", 37),
      nest("<Path" + path + "<Path.Fill>" + brush, end + "</Path.Fill></Path>", 18),
      nest("<Path" + path + "<Path.Stroke>" + brush, end + "</Path.Stroke></Path>", 18),
      nest("<Path Fill='#000000'" + path + "<Path.OpacityMask>" + brush, end + "</Path.OpacityMask></Path>", 8),
  };
  // The pages are declared before the thread and so outlive it, which the capture by reference
  // needs.
  SmallThread const thread([&] {
    for (std::string const& page : pages) {
      // Traces belong to the thread that sets them, so this one has to stand inside.
      SCOPED_TRACE(page.substr(0, 200));
      EXPECT_EQ(EngineError::None, StatusOf([&] { Converted const converted(ZipOf(XpsPartsOf({page}))); }));
    }
  });
}

TEST(Xps, SettingsSayHowPhotographsArePacked) {
  // Only 0.4 and .7 count. The other factors are decoys: one in a comment, one in the dictionary
  // with the similar name ColorACSImageDict and one in a string in parentheses.
  XpsPictureQuality const quality = ReadXpsSettings(
      "% /QFactor 9\n<< /ColorACSImageDict << /QFactor 1 >> /ColorImageDict << /HSamples [1 1] /QFactor 0.4 >> "
      "/GrayImageDict << /QFactor .7 >> >> setdistillerparams (/QFactor 3) run");
  EXPECT_EQ(0.4, quality.color);
  EXPECT_EQ(0.7, quality.gray);

  std::string const brush =
      "<Path Data='M 0,0 H 9 V 9 Z'><Path.Fill><ImageBrush Viewbox='0,0,1,1' Viewport='0,0,1,1' "
      "ImageSource='/P.png'/></Path.Fill></Path>";
  // A factor of 0 keeps the picture without loss, as Flate; any other here packs it as JPEG. The
  // picture has colors, so the 0 given for gray must not matter.
  for (double const factor : {0.0, 0.4}) {
    Converted const converted(ZipOf(XpsPartsOf({brush}, {{"P.png", kPicture}})), {factor, 0});
    QorObj const images = GetEntry(GetEntry(converted.Page(), Names::Resources), Names::XObject);
    EnumerateEntries(images, [&](QorObj, QorObj image) {
      EXPECT_EQ(factor ? Names::DCTDecode : Names::FlateDecode, GetName(GetEntry(image, Names::Filter)));
      return true;
    });
  }
}

}  // namespace
