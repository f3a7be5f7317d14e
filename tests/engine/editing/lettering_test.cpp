// New text, as it is read again and as it lies in its box.
#include "engine/editing/lettering.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/document/pages.h"
#include "engine/editing/live_content.h"
#include "engine/words/words.h"
#include "tests/engine/save_support.h"

namespace {

// A document with a page for these elements.
struct Sheet {
  TestDocument const handle{RARuziv::CreateDocument()};
  Document& document = Document::Of(handle);
  QorObj page;

  Sheet() {
    FixedRect const box{Fixed::Whole(0), Fixed::Whole(800), Fixed::Whole(600), Fixed::Whole(0)};
    RARuziv::ReleasePage(RARuziv::CreatePage(handle, -1, &box));
    page = document.Part<Pages>().At(0);
  }
  void Add(Ref<Element> const& element) {
    LiveContent& live = document.Part<LiveContent>();
    Ref<ElementList> const content = live.OfPage(page);
    content->elements.push_back(element);
    content->lastEdit = NewEdit();
    live.WritePage(page);
  }
  std::string Words() {
    PageWords const words = FindWords(document, page, {});
    std::string text;
    for (Word const& word : words.words) {
      text += Utf16ToUtf8(words.TextOf(word)) + (word.isLastOnLine ? "\n" : word.hasSpaceAfter ? " " : "");
    }
    return text;
  }
};

TEST(Lettering, IsReadAsItWasTyped) {
  ThrowErrors const throws;
  struct {
    std::string text;
    char const *font = "Helv", *read = nullptr;
  } const lines[] = {
      {"Plain text, “quoted” – naïve"},
      {"Příliš žluťoučký kůň, Ελληνικά, Кириллица"},
      {"السلام عليكم ورحمة الله"},
      {"الرقم 1234 (مهم) في النص"},
      {"مُحَمَّد"},
      {"می‌خواهم"},
      {"שלום עולם (2024)"},
      {"שלום (2024) abc"},
      {"בְּרֵאשִׁית"},
      {"כותרת של ABC ועוד 12.5%"},
      {"An English line (with שלום עולם) in it"},
      {"ภาษาไทย น้ำ ที่นี่ ผู้ใหญ่"},
      {"日本語のテキスト、漢字。 한국어"},
      {"Emoji 😀 and ✔ signs"},
      {"漢字 Țintă", "WenQuanYi Micro Hei"},  // which has Ţ in place of Ț
      {"Đorđe Δημήτρης", nullptr},            // a font of a file, which has Ð and µ
      {"Jose\u0301 \u1112\u1161\u11AB", nullptr, "José 한"},
      {"Donau\u00ADdampf\u00ADschiff", nullptr, "Donaudampfschiff"},
  };
  Sheet sheet;
  QorObj const ofFile = Copy(NewFromText("<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>"),
                             sheet.document.Store().Handle(), Indirect::Yes);
  double top = 780;
  std::string typed;
  for (auto const& line : lines) {
    TextSetting setting;
    setting.size = 20;
    Ref<Font> const font = line.font ? FontCalled(line.font) : Font::Of(ofFile);
    sheet.Add(Lettering(Utf8ToUtf16(line.text), font).Set({40, 0, 560, top}, setting));
    top -= 45;
    typed += (line.read ? line.read : line.text) + '\n';
  }
  EXPECT_EQ(typed, sheet.Words());
}

std::string CodesOf(char const* text) {
  Ref<TextElement> const element = Lettering(Utf8ToUtf16(text), FontCalled("DejaVu Sans")).Set({0, 0, 500, 100}, {});
  std::string codes;
  for (Ref<TextRun> const& run : element->runs) codes += run->Codes();
  return codes;
}

TEST(Lettering, JoinsLettersByTheRulesOfTheirScript) {
  ThrowErrors const throws;
  std::string const arabic = CodesOf("مرحبا"), hebrew = CodesOf("שלום");
  ASSERT_FALSE(arabic.empty());
  for (char const* const both : {"שלום مرحبا", "مرحبا (שלום)"}) {
    std::string const codes = CodesOf(both);
    EXPECT_NE(std::string::npos, codes.find(arabic)) << both;
    EXPECT_NE(std::string::npos, codes.find(hebrew)) << both;
  }
}

TEST(Lettering, MeasuresWhatItDraws) {
  ThrowErrors const throws;
  Ref<Font> const plain = FontCalled("Helvetica");
  EXPECT_EQ(0, Lettering(u"Ax\nÅ", plain).Overshoot(100, 500));
  EXPECT_GT(Lettering(u"Å\nAx", plain).Overshoot(100, 500), 1);

  // One of a form, which gives its characters no widths.
  Sheet const sheet;
  Ref<Font> const font = Font::Of(Copy(NewFromText("<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 128"
                                                   "/LastChar 128/Widths[0]/Encoding<</Differences[128/Euro]>>>>"),
                                       sheet.document.Store().Handle(), Indirect::Yes));
  EXPECT_NEAR(4 * 55.6, Lettering(u"€100", font).Extent(100).x, 0.5);
}

// In a font whose letters are 0.6 wide.
TEST(Lettering, StandsInItsBox) {
  ThrowErrors const throws;
  struct {
    char const* text;
    double width, size;
    TextAlign align;
    std::string lines;  // each with its place from the left
  } const cases[] = {
      {"one two  three", 60, 10, TextAlign::Left, "one two 0, three 0"},
      {"one two  three", 60, 10, TextAlign::Right, "one two 18, three 30"},
      {"one\r\n\r\ntwo", 60, 10, TextAlign::Center, "one 21, two 21"},
      {"incomprehensible", 60, 10, TextAlign::Left, "incomprehe 0, nsible 0"},
      {"well-known", 50, 10, TextAlign::Left, "well- 0, known 0"},
      {"\t1\t-2", 60, 10, TextAlign::Left, " 1 -2 0"},
      {"ab", 1, 10, TextAlign::Left, "a 0, b 0"},
      {"", 60, 10, TextAlign::Left, ""},
      {"none", 60, 0, TextAlign::Left, ""},
  };
  for (auto const& one : cases) {
    TextSetting setting;
    setting.size = one.size;
    setting.align = one.align;
    Ref<TextElement> const text =
        Lettering(Utf8ToUtf16(one.text), FontCalled("Courier")).Set({100, 0, 100 + one.width, 200}, setting);
    std::string lines;
    for (Ref<TextRun> const& run : text->runs) {
      if (!lines.empty()) lines += ", ";
      lines += run->Codes() + ' ' + std::to_string(std::lround(run->matrix.e - 100));
    }
    EXPECT_EQ(one.lines, lines) << one.text;
  }

  TextSetting cut;
  cut.size = 10;
  cut.isCut = true;
  cut.matrix = {0, 1, -1, 0, 300, 0};  // upwards
  Ref<TextElement> const cutText = Lettering(u"one\ntwo\nthree", FontCalled("Courier")).Set({0, 0, 60, 25}, cut);
  ASSERT_EQ(2, cutText->runs.size());
  EXPECT_NEAR(300 - 25 + 8.5 + 12, cutText->runs[1]->matrix.e, 1e-9);

  Lettering const text(u"four short words here", FontCalled("Courier"));
  EXPECT_NEAR(10, text.LargestSize({0, 0, 30, 48.1}, 4, 20), 0.05);  // a line for each word
  EXPECT_EQ(4, text.LargestSize({0, 0, 5, 5}, 4, 20));
  EXPECT_EQ(20, text.LargestSize({0, 0, 500, 500}, 4, 20));
  EXPECT_FAILS(CharacterMissing, Lettering(u"\U0010FFFD", FontCalled("Courier")));
  EXPECT_FALSE(FontCalled("Unheard Of"));
}

}  // namespace
