// The fonts of other people's files, against what other readers make of them.
#include <algorithm>
#include <string>

#include "engine/base/text.h"
#include "engine/content/interpreter.h"
#include "engine/document/pages.h"
#include "tests/corpus.h"
#include "tests/engine/document_support.h"

namespace {

// Gathers the text and the widths of all that is shown, over as many pages as are run with it.
struct Characters : Sink {
  unsigned Wishes() const override { return kText; }
  void TakeText(ShownText const& shown) override {
    Font const& font = *shown.state.text.font;
    shown.ForEachCharacter([&](FontCode code, Matrix const&, Point) {
      text += font.TextOf(code);
      // Vertical advances point down and are negative, so the sign is turned to add up lengths.
      width += font.IsVertical() ? -font.VerticalOf(code).advance : font.WidthOf(code);
    });
  }
  std::u16string text;
  double width = 0;
};

// Readers differ in the order of lines, and in the blanks between words.
std::u16string Sorted(std::u16string text) {
  auto const isBlank = [](char16_t unit) { return unit <= 0x20 || unit == 0xA0 || (unit >= 0x2000 && unit < 0x2010); };
  // Page breaks from the other reader go, too, since they are control characters.
  text.erase(std::remove_if(text.begin(), text.end(), isBlank), text.end());
  std::sort(text.begin(), text.end());
  return text;
}

double WidthsIn(std::string const& trace) {
  constexpr std::string_view kAdvance = " adv=\"";
  double sum = 0;
  for (size_t at = 0; (at = trace.find(kAdvance, at)) != trace.npos;) {
    at += kAdvance.size();
    // The number ends at the closing quote, where stod stops; 20 characters are enough to hold it.
    sum += std::stod(trace.substr(at, 20));
  }
  return sum;
}

TEST(FontCorpus, TextAndWidthsAreThoseOfOtherReaders) {
  for (auto const& [path, count, password] :
       CorpusFiles({"cjk-embedded-cff-fpdf2", "cjk-vertical-dvipdfmx", "font-colour-layers-fpdf2",
                    "font-truetype-no-cmap", "tagged-report-fop", "text-2-pages-quartz", "text-fractions-chromium",
                    "text-libreoffice", "text-report-ghostscript", "text-scripts-pdfbox", "text-wkhtmltopdf"})) {
    TestDocument const document(OpenOnDisk(path));
    Pages& pages = Document::Of(document.doc).Part<Pages>();
    // One sink for the whole document, as the tools below also print all pages.
    Characters characters;
    for (int32_t i = 0; i < pages.Count(); i++)
      Interpreter(Document::Of(document.doc), characters).RunPage(pages.At(i));
    // Once sorted, only which characters there are and how often is compared, not their places.
    EXPECT_EQ(Utf16ToUtf8(Sorted(characters.text)),
              Utf16ToUtf8(Sorted(Utf8ToUtf16(OutputOfTool("pdftotext -raw " + path + " -")))))
        << path;
    double const widths = WidthsIn(OutputOfTool("mutool draw -F trace " + path));
    // The tolerance grows with the text: a sum of 500 may be off by 1.
    EXPECT_NEAR(characters.width, widths, 0.002 * widths) << path;
  }
}

}  // namespace
