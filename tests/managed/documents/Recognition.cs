// Text that is found in a picture of a page.
using System.Linq;
using Kestrion.Vxkl;
using static Check;

static class Recognition {
  public static void Test(string folder) {
    var parameters = new OCRParams { Performance = OcrPerformance.Fast, Resolution = 150 };
    parameters.Languages = parameters.Languages.Concat(new[] { new LanguageSetting(OcrLanguage.French, true) }).ToArray();
    var engine = new OCREngine(parameters);
    using (var source = new Document(folder + "/page-labels-latex.pdf"))
    using (var document = new Document()) {
      var page = source.Pages[0];
      var smooth = new PageImageParams { HorizontalResolution = 150, VerticalResolution = 150, Smoothing = SmoothFlags.Text };
      var scan = document.CreatePage(PagePosition.Last, page.MediaBox);
      scan.Content.AddElement(engine.PlaceTextUnder(page.GetImage(page.MediaBox, smooth), document));
      scan.UpdateContent();
      string words = string.Join(" ", new WordFinder(document).GetWordList(0).Select(word => word.Text));
      Equal("1 First section Some text here...", words.Substring(words.IndexOf("1 First"), 33));
    }
  }
}
