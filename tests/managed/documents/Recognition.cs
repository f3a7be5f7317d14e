// Text that is found in a picture of a page.
using System;
using System.Linq;
using Kestrion.Vxkl;
using static Check;

static class Recognition {
  static Rect PlaceOf(string word, Document document) =>
      new WordFinder(document).GetWordList(0).First(found => found.Text == word).Quads[0].ToRect();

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

      // What a turned and cropped page shows, read as one picture: the words lie where the page has them.
      var place = PlaceOf("Contents", source);
      page.Rotation = 90;
      var box = page.CropBox = new Rect(50, 300, page.MediaBox.Right, page.MediaBox.Top);
      var shown = page.GetImage(box, smooth);
      shown.Matrix = new Matrix(box.Width, 0, 0, box.Height, box.Left + box.Width / 2, box.Bottom + box.Height / 2)
          .Rotate(page.Rotation).Translate(-0.5, -0.5);
      scan.Content.RemoveElement(0);
      scan.Content.AddElement(engine.PlaceTextUnder(shown, document).Content.Elements[0], 0);
      scan.UpdateContent();
      var found = PlaceOf("Contents", document);
      Equal(true, Math.Abs(found.Left - place.Left) < 3 && Math.Abs(found.Right - place.Right) < 3 &&
                  found.Bottom < place.Top && found.Top > place.Bottom);
    }
  }
}
