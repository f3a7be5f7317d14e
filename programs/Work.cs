// What callers do with whole documents, for the benchmarks.
//   work text FILE                           writes its words
//   work draw FILE RESOLUTION FIRST LAST     makes pictures of pages
//   work edit FILE COPY                      adds a line to each page
//   work segments|layers|attachments COUNT   goes through such a list by index
//   work areas COUNT                         makes translucent boxes over a large picture opaque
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

  // ---- What must not take longer than the work asks ------------------------------------------------------------------

  static void Visit<T>(Func<System.Collections.Generic.IReadOnlyList<T>> list, Action<T> use) {
    for (int i = 0; i < list().Count; i++) use(list()[i]);
  }

  static void Grow(string what, int count) {
    using (var document = new Document()) {
      if (what == "segments") {
        Kestrion.Vxkl.Path path = new Kestrion.Vxkl.Path(), copy = new Kestrion.Vxkl.Path();
        for (int i = 0; i < count; i++) path.MoveTo(new Point(i % 500, i % 700));
        Visit(() => path.Segments, segment => copy.MoveTo(((MoveTo)segment).Point));
      }
      if (what == "layers") {
        for (int i = 0; i < count; i++) new OptionalContentGroup(document, "layer");
        Visit(() => document.OptionalContentGroups, layer => layer.Name += "s");
      }
      if (what == "attachments") {
        File.WriteAllText("attached", "text");
        for (int i = 0; i < count; i++) new FileAttachment(document, "attached");
        Visit(() => document.Attachments, attachment => attachment.UpdateFromFile("attached"));
      }
      if (what == "areas") {
        var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 720, 720));
        for (int i = 0; i < 720; i++) {
          var stripe = new Kestrion.Vxkl.Path(new GraphicState { FillColor = new Color(i / 720.0, i % 10 / 10.0, 0.5) });
          stripe.PaintOp = PaintOp.Fill;
          stripe.AddRect(new Point(i, i % 7), 1, 700);
          page.Content.AddElement(stripe);
        }
        page.UpdateContent();
        var photo = page.GetImage(new Rect(), new PageImageParams { HorizontalResolution = 300, VerticalResolution = 300 });
        photo.Matrix = new Matrix(720, 0, 0, 720, 0, 0);
        page.Content.AddElement(photo);
        var state = new GraphicState { FillColor = new Color(1, 0, 0) };
        state.ExtendedGraphicState = new ExtendedGraphicState { OpacityForOtherThanStroking = 0.5 };
        for (int i = 0; i < count; i++) {
          var box = new Kestrion.Vxkl.Path(state) { PaintOp = PaintOp.Fill };
          box.AddRect(new Point(10 + i % 8 * 70, 10 + i / 8 * 50), 30, 30);
          page.Content.AddElement(box);
        }
        page.UpdateContent();
        document.FlattenTransparency();
      }
    }
  }

  static void Main(string[] arguments) {
    if (arguments.Length == 2 && arguments[0] != "text") {
      using (new Library()) Grow(arguments[0], Number(arguments[1]));
      return;
    }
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
