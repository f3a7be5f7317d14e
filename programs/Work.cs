// What callers do with whole documents, for the benchmarks.
//   work text FILE                           writes its words
//   work draw FILE RESOLUTION FIRST LAST     makes pictures of pages
//   work edit FILE COPY                      adds a line to each page
using System;
using System.IO;
using Kestrion.Vxkl;

static class Work {
  static void WriteWords(Document document) {
    using (var output = new StreamWriter(Console.OpenStandardOutput())) {
      var finder = new WordFinder(document);
      for (int page = 0; page < document.NumPages; page++) {
        foreach (var word in finder.GetWordList(page)) output.Write(word.Text + " ");
      }
    }
  }

  static void Draw(Document document, int resolution, int first, int last) {
    var parameters = new PageImageParams { HorizontalResolution = resolution, VerticalResolution = resolution };
    for (int i = first; i <= last; i++) {
      var page = document.GetPage(i - 1);
      using (page.GetImage(new Rect(), parameters)) {}
    }
  }

  static void Edit(Document document, string copy) {
    for (int i = 0; i < document.NumPages; i++) {
      var page = document.GetPage(i);
      var line = new Kestrion.Vxkl.Path { PaintOp = PaintOp.Stroke };
      line.AddRect(new Point(20, 20), 100, 0);
      page.Content.AddElement(line);
      page.UpdateContent();
    }
    document.Save(SaveFlags.Full, copy);
  }

  // Not int.Parse, which sets up a culture first: that is no work of the library.
  static int Number(string text) { return Convert.ToInt32(text, 10); }

  static void Main(string[] arguments) {
    using (new Library())
    using (var document = new Document(arguments[1])) {
      if (arguments[0] == "text") WriteWords(document);
      if (arguments[0] == "draw") {
        Draw(document, Number(arguments[2]), Number(arguments[3]), Number(arguments[4]));
      }
      if (arguments[0] == "edit") Edit(document, arguments[2]);
    }
  }
}
