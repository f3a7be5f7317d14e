// Fields that have a value, but no appearance in the file.
#include <gtest/gtest.h>

#include "engine/base/text.h"
#include "engine/document/pages.h"
#include "engine/editing/appearances.h"
#include "engine/render/page_drawing.h"
#include "engine/words/words.h"
#include "tests/engine/document_support.h"

namespace {

TEST(FieldLooks, AreReadAsOthersShowThem) {
  ThrowErrors const throws;
  struct {
    char const *entries, *words;
  } const cases[] = {
      {"/FT/Tx/V(a value)", "a value"},
      {"/FT/Tx/V<FEFF0634064306310627>", "شكرا"},
      {"/Parent 5 0 R", "inherited"},
      {"/FT/Tx/Ff 8192/V(secret)", "******"},
      {"/FT/Tx/Ff 4096/V(two\rlines)", "two lines"},
      {"/FT/Tx/Ff 16777216/MaxLen 3/V(12345)/Rect[0 0 20 20]", "123"},  // a cell for each
      {"/FT/Ch/Ff 131072/Opt[[(a)(Alpha)][(b)(Beta)]]/V(b)", "Beta"},
      {"/FT/Ch/Opt[(one)(two)(three)]/TI 1/V(two)", "two three"},
      {"/FT/Btn/AS/On", "✔"},
      {"/FT/Btn/AS/Off/V/On", ""},
      {"/FT/Btn/V/On", "✔"},
      {"/FT/Btn/Ff 65536/MK<</CA(Send)>>", "Send"},
      {"/FT/Tx/V(stream)/AP<</N 6 0 R>>", "drawn"},
      {"/FT/Tx/V(flat)/Rect[0 0 0 0]", ""},
      {"/FT/Sig/V<<>>", ""},
      {"/V(no field)", ""},
  };
  for (auto const& one : cases) {
    std::string const entries = one.entries, rect = entries.find("/Rect") == entries.npos ? "/Rect[0 0 100 50]" : "";
    TestDocument const document(MakePdf(
        {"<</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf)/Fields[4 0 R]>>>>",
         "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 400]/Annots[4 0 R]>>",
         "<</Subtype/Widget" + rect + entries + ">>", "<</FT/Tx/V(inherited)>>",
         "<</Subtype/Form/BBox[0 0 100 50]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>"
         ">>>>/Length 34>>stream\nBT /F 10 Tf 9 9 Td (drawn) Tj ET  \nendstream"}));
    Document& opened = Document::Of(document);
    uint64_t const changes = opened.ChangeCount();
    PageWords const page = FindWords(opened, opened.Part<Pages>().At(0), {});
    std::string words;
    for (Word const& word : page.words) words += (words.empty() ? "" : " ") + Utf16ToUtf8(page.TextOf(word));
    EXPECT_EQ(one.words, words) << one.entries;
    EXPECT_EQ(changes, opened.ChangeCount());  // nothing is stored
  }
}

TEST(FieldLooks, HaveTheBordersThatTheyAskFor) {
  struct {
    char const* entries;
    int x, y;  // from the lower left of the field, which is 60 wide and 40 high
    bool isRed;
  } const cases[] = {
      {"/FT/Tx/BS<</W 4>>", 30, 2, true},
      {"/FT/Tx/BS<</W 4>>", 30, 20, false},
      {"/FT/Tx/BS<</W 4/S/U>>", 30, 2, true},
      {"/FT/Tx/BS<</W 4/S/U>>", 30, 38, false},
      {"/FT/Tx/BS<</W 4/S/D/D[10]>>", 7, 2, true},
      {"/FT/Tx/BS<</W 4/S/D/D[10]>>", 17, 2, false},
      {"/FT/Btn/Ff 32768/BS<</W 4>>", 2, 2, false},
      {"/FT/Btn/Ff 32768/BS<</W 4>>", 30, 2, true},
      {"/FT/Tx/Ff 16777216/MaxLen 3/BS<</W 4>>", 20, 20, true},
      {"/FT/Tx/Ff 16777216/MaxLen 3/BS<</W 4>>", 30, 20, false},
  };
  for (auto const& test : cases) {
    TestDocument const document(
        MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                 "<</Type/Page/Parent 2 0 R/MediaBox[0 0 60 40]/Annots[4 0 R]>>",
                 "<</Subtype/Widget/Rect[0 0 60 40]/MK<</BC[1 0 0]>>" + std::string(test.entries) + ">>"}));
    std::vector<uint8_t> pixels(60 * 40 * 3);
    PageDrawing drawing;
    drawing.flags = DrawFlags::ClearToPaper;
    drawing.bitmap = {PageBitmap::Rgb, 60, 40, 60 * 3, pixels.data(), {}};
    drawing.matrix = {1, 0, 0, -1, 0, 40};
    DrawPage(Document::Of(document), Document::Of(document).Part<Pages>().At(0), drawing);
    EXPECT_EQ(test.isRed ? 0 : 255, pixels[((39 - test.y) * 60 + test.x) * 3 + 1]) << test.entries << test.x;
  }
}

}  // namespace
