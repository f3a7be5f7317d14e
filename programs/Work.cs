// What callers do with whole documents, for the benchmarks.
//   work text FILE                           writes its words
//   work draw FILE RESOLUTION FIRST LAST     makes pictures of pages
//   work edit FILE COPY                      adds a line to each page
//   work segments|layers|attachments COUNT   goes through such a list by index
//   work areas COUNT                         makes translucent boxes over a large picture opaque
//   work order COUNT                         writes so many elements in another order
//   work redactions COUNT                    redacts a word of each of so many pages, one after the other
//   work words COUNT                         redacts so many words of a page
//   work forms COUNT                         archives a page with so many forms
using System;
using System.Collections.Generic;
using System.IO;
using System.Text;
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

  static void Visit<T>(Func<IReadOnlyList<T>> list, Action<T> use) {
    for (int i = 0; i < list().Count; i++) use(list()[i]);
  }

  static readonly Dictionary<string, Action<Document, int>> Jobs = new Dictionary<string, Action<Document, int>> {
    {"segments", VisitSegments}, {"layers", VisitLayers}, {"attachments", VisitAttachments}, {"areas", FlattenAreas},
    {"order", TurnOrder}, {"redactions", RedactPageByPage}, {"words", RedactWords}, {"forms", ArchiveForms},
  };

  static void VisitSegments(Document document, int count) {
    Kestrion.Vxkl.Path path = new Kestrion.Vxkl.Path(), copy = new Kestrion.Vxkl.Path();
    for (int i = 0; i < count; i++) path.MoveTo(new Point(i % 500, i % 700));
    Visit(() => path.Segments, segment => copy.MoveTo(((MoveTo)segment).Point));
  }

  static void VisitLayers(Document document, int count) {
    for (int i = 0; i < count; i++) new OptionalContentGroup(document, "layer");
    Visit(() => document.OptionalContentGroups, layer => layer.Name += "s");
  }

  static void VisitAttachments(Document document, int count) {
    File.WriteAllText("attached", "text");
    for (int i = 0; i < count; i++) new FileAttachment(document, "attached");
    Visit(() => document.Attachments, attachment => attachment.UpdateFromFile("attached"));
  }

  static Page AddPage(Document document) {
    return document.CreatePage(PagePosition.Last, new Rect(0, 0, 720, 720));
  }

  static void AddBox(Page page, GraphicState state, Point corner, double width, double height) {
    var box = new Kestrion.Vxkl.Path(state) { PaintOp = PaintOp.Fill };
    box.AddRect(corner, width, height);
    page.Content.AddElement(box);
  }

  static void FlattenAreas(Document document, int count) {
    var page = AddPage(document);
    for (int i = 0; i < 720; i++) {
      var color = new GraphicState { FillColor = new Color(i / 720.0, i % 10 / 10.0, 0.5) };
      AddBox(page, color, new Point(i, i % 7), 1, 700);
    }
    page.UpdateContent();
    var photo = page.GetImage(new Rect(), new PageImageParams { HorizontalResolution = 300, VerticalResolution = 300 });
    photo.Matrix = new Matrix(720, 0, 0, 720, 0, 0);
    page.Content.AddElement(photo);
    var state = new GraphicState { FillColor = new Color(1, 0, 0) };
    state.ExtendedGraphicState = new ExtendedGraphicState { OpacityForOtherThanStroking = 0.5 };
    for (int i = 0; i < count; i++) AddBox(page, state, new Point(10 + i % 8 * 70, 10 + i / 8 * 50), 30, 30);
    page.UpdateContent();
    document.FlattenTransparency();
  }

  static void TurnOrder(Document document, int count) {
    var page = AddPage(document);
    for (int i = 0; i < count; i++) {
      AddBox(page, new GraphicState { FillColor = new Color(i % 9 / 9.0) }, new Point(i % 700, i % 600), 9, 9);
    }
    page.UpdateContent();
    var elements = new List<Element>(page.Content.Elements);
    while (page.Content.NumElements > 0) page.Content.RemoveElement(page.Content.NumElements - 1);
    for (int i = count; i-- > 0;) page.Content.AddElement(elements[i]);
    page.UpdateContent();
  }

  static void AddLine(Page page, string text, double top) {
    var line = new Text();
    var place = new Matrix(5, 0, 0, 5, 10, top);
    line.AddRun(new TextRun(text, new Font("DejaVu Sans"), new GraphicState(), new TextState(), place));
    page.Content.AddElement(line);
  }

  // Saves the document first, so that its fonts have but the letters that it shows.
  static void Redact(Document document, Action<Document> redact) {
    for (int i = 0; i < document.NumPages; i++) document.GetPage(i).UpdateContent();
    document.Save(SaveFlags.Full, "text.pdf");
    using (var saved = new Document("text.pdf")) redact(saved);
  }

  static void RedactPageByPage(Document document, int count) {
    for (int i = 0; i < count; i++) {
      var page = AddPage(document);
      for (int k = 0; k < 30; k++) AddLine(page, "Line " + k + " of page " + i + " says what many lines say", 20 * k);
    }
    Redact(document, saved => {
      var finder = new WordFinder(saved);
      for (int i = 0; i < count; i++) {
        saved.ApplyRedactions(new Redaction(saved.GetPage(i), finder.GetWordList(i)[3].Quads));
      }
    });
  }

  static void RedactWords(Document document, int count) {
    var page = AddPage(document);
    for (int i = 0; i < count; i += 20) {
      var words = new string[20];
      for (int k = 0; k < 20; k++) words[k] = "w" + (i + k);
      AddLine(page, string.Join(" ", words), 5 + i * 700.0 / count);
    }
    Redact(document, saved => {
      foreach (var word in new WordFinder(saved).GetWordList(0)) new Redaction(saved.GetPage(0), word.Quads);
      saved.ApplyRedactions();
    });
  }

  static PDFStream NewStream(Document document, string text, PDFDict entries) {
    return new PDFStream(new MemoryStream(Encoding.ASCII.GetBytes(text)), document, entries, null);
  }

  // None of them has resources of its own.
  static void ArchiveForms(Document document, int count) {
    var page = AddPage(document);
    var forms = new PDFDict(document, false);
    var content = new StringBuilder();
    for (int i = 0; i < count; i++) {
      var entries = new PDFDict(document, false) { ["Subtype"] = new PDFName("Form", document, false) };
      entries["BBox"] = new PDFArray(document, false);
      foreach (int side in new[] { 0, 0, 9, 9 }) ((PDFArray)entries["BBox"]).Add(new PDFInteger(side, document, false));
      forms["X" + i] = NewStream(document, "0 0 3 3 re f", entries);
      content.Append("/X" + i + " Do\n");
    }
    page.PDFDict["Resources"] = new PDFDict(document, false) { ["XObject"] = forms };
    page.PDFDict["Contents"] = NewStream(document, content.ToString(), null);
    using (document.CloneAsPDFADocument(PdfAType.A2b, new PDFAConvertParams())) {}
  }

  static void Main(string[] arguments) {
    if (arguments.Length == 2 && arguments[0] != "text") {
      using (new Library())
      using (var document = new Document()) Jobs[arguments[0]](document, Number(arguments[1]));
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
