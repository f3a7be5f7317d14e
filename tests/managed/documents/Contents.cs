// What a program draws on a page and changes there.
using System.IO;
using System.Linq;
using System.Text.RegularExpressions;
using Kestrion.Vxkl;
using Group = Kestrion.Vxkl.Group;
using Path = Kestrion.Vxkl.Path;
using static Check;

static class Contents {
  public static void Test() {
    var file = System.IO.Path.GetTempFileName();
    using (var document = new Document()) {
      var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 20, 20));
      Equal(new Rect(0, 0, 0, 0), page.BBox);
      var square = new Path { PaintOp = PaintOp.Fill };
      square.AddRect(new Point(5, 5), 10, 10);
      page.Content.AddElement(square);
      square.GraphicState.FillColor = new Color(1, 0, 0);
      page.UpdateContent();
      document.Save(file);
    }
    using (var document = new Document(file)) {
      var elements = document.Pages[0].Content.Elements;
      Equal("Path", string.Join(" ", elements.Select(element => element.GetType().Name)));
      var square = (Path)elements[0];
      Equal(new Color(1, 0, 0), square.GraphicState.FillColor);
      Equal("[ RectSegment lowerLeft=( 5,5 ), width=10, height=10 ]", string.Join("", square.Segments));
      Equal(new Point(5, 5), ((RectSegment)square.Segments[0]).Point);
    }
    File.Delete(file);
    WhatIsSetReachesThePageAlone();
    ReplacedPagesStayReplaced();
    ColorsFollowTheirFunctions();
    ElementsOutliveTheirDocument();
    PicturesOutliveTheirDocument();
    PagesKeepWhatTheyShow();
    CopiesLeaveNoTrace();
    FormsShowTheColorsThatTheyAreGiven();
    DrawnLettersTakeAlongWhatTheyName();
    ClonesChangeAlone();
    FormsOfOtherFilesChangeWhereTheyWerePut();
    FormsGrowWithWhatIsInThem();
    ContainersAndGroupsStayWhenSomethingInThemIsRedacted();
    TagsFollowTheirContent();
    FlattenedFieldsKeepTheirTags();
    CellsStayInTheirColumns();
  }

  static Path Square(Color color) {
    var square = new Path(new GraphicState { FillColor = color }) { PaintOp = PaintOp.Fill };
    square.AddRect(new Point(0, 0), 20, 20);
    return square;
  }

  static Page PageWith(Document document, Element element) {
    var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 20, 20));
    page.Content.AddElement(element);
    page.UpdateContent();
    return page;
  }

  // Red, green and blue in the middle of the page.
  static string ColorOf(Page page) {
    var resolution = new PageImageParams { HorizontalResolution = 72, VerticalResolution = 72 };
    return string.Join(" ", page.GetImage(new Rect(0, 0, 20, 20), resolution).Data.Skip(3 * (20 * 10 + 10)).Take(3));
  }

  static SeparationColorSpace Spot(ExponentialFunction tint) {
    return new SeparationColorSpace("Spot", NamedColorSpace.MakeDeviceRGB(), tint);
  }

  static ExponentialFunction TintTo(params double[] color) {
    return new ExponentialFunction(new double[] { 0, 1 }, 3, new double[] { 1, 1, 1 }, color, 1);
  }

  static void WhatIsSetReachesThePageAlone() {
    var square = Square(new Color(0.0));
    var held = square.GraphicState;
    square.GraphicState.FillColor = new Color(1, 0, 0);
    held.MiterLimit = 3;
    Equal(new Color(1, 0, 0), square.GraphicState.FillColor);
    Equal(3.0, square.GraphicState.MiterLimit);
  }

  static void ReplacedPagesStayReplaced() {
    using (var document = new Document())
    using (var other = new Document()) {
      var page = PageWith(document, Square(new Color(1, 0, 0)));
      PageWith(other, Square(new Color(0, 1, 0)));
      var content = page.Content;
      document.ReplacePages(0, other, 0, 1, true);
      Equal(new Color(0, 1, 0), ((Path)content.GetElement(0)).GraphicState.FillColor);
      page.Content.AddElement(new Path());
      page.UpdateContent();
      Equal("0 255 0", ColorOf(page));

      System.Func<string, Stream> data = text => new MemoryStream(System.Text.Encoding.ASCII.GetBytes(text));
      foreach (var replace in new System.Action[] {
                 () => page.PDFDict["Contents"] = new PDFStream(data("0 0 1 rg 0 0 20 20 re f"), document, null),
                 () => ((PDFStream)page.PDFDict["Contents"]).SetData(data("1 0 0 rg 0 0 20 20 re f")),
               }) {
        page.Content.AddElement(new Path());
        replace();
        var color = ColorOf(page);
        Equal("LibraryException: Writing edits of content that the page has no more is not supported",
              ErrorOf(page.UpdateContent));
        Equal(1, page.Content.NumElements);
        page.Content.AddElement(new Path());
        page.UpdateContent();
        Equal(color, ColorOf(page));
      }
      Equal("255 0 0", ColorOf(page));

      var form = new Form(new Content(Square(new Color(0, 1, 0))), document);
      PageWith(document, form);
      form.Stream.SetData(data("0 0 1 rg 0 0 20 20 re f"));
      Equal(new Color(0, 0, 1), ((Path)form.Content.GetElement(0)).GraphicState.FillColor);

      // The same for what forms and pages name.
      var outer = new Form(new Content(form), document);
      page = PageWith(document, outer);
      System.Action<PDFDict, Color> replaceForm = (owner, color) => {
        var objects = (PDFDict)((PDFDict)owner["Resources"])["XObject"];
        objects[objects.Keys[0]] = new Form(new Content(Square(color)), document).Stream;
      };
      replaceForm(outer.Stream.Dict, new Color(1, 0, 0));
      outer.Content.AddElement(new Path());
      Equal("255 0 0", ColorOf(page));
      replaceForm(page.PDFDict, new Color(0, 1, 0));
      page.Content.AddElement(new Path());
      page.UpdateContent();
      Equal("0 255 0", ColorOf(page));

      page.PDFDict["Contents"] = new PDFStream(data("/G gs 0 0 20 20 re f"), document);
      ((PDFDict)page.PDFDict["Resources"])["ExtGState"] = new PDFDict(document, false) { ["G"] = new PDFDict(document, false) };
      foreach (int opacity in new[] { 0, 1 }) {
        var states = (PDFDict)((PDFDict)page.PDFDict["Resources"])["ExtGState"];
        ((PDFDict)states["G"])["ca"] = new PDFInteger(opacity, document, false);
        page.Content.AddElement(new Path());
        page.UpdateContent();
        Equal(opacity == 0 ? "255 255 255" : "0 0 0", ColorOf(page));
      }
    }
  }

  // Also what lies deep in them, and when they were read from a file.
  static void ClonesChangeAlone() {
    var file = System.IO.Path.GetTempFileName();
    foreach (bool isInContainer in new[] { false, true }) {
      using (var document = new Document()) {
        Element outer = new Form(new Content(new Form(new Content(Square(new Color(1, 0, 0))), document)), document);
        if (isInContainer) outer = new Container("Span") { Content = new Content(outer) };
        PageWith(document, outer);
        document.Save(file);
      }
      using (var document = new Document(file)) {
        var clone = document.Pages[0].Content.GetElement(0).Clone();
        var form = (Form)(isInContainer ? ((Container)clone).Content.GetElement(0) : clone);
        ((Path)((Form)form.Content.GetElement(0)).Content.GetElement(0)).GraphicState.FillColor = new Color(0, 0, 1);
        Equal("0 0 255", ColorOf(PageWith(document, clone)));
        Equal("255 0 0", ColorOf(document.Pages[0]));

        var picture = document.Pages[0].GetImage(new Rect());
        var other = picture.Clone();
        other.Intent = "Saturation";
        Equal("RelativeColorimetric", picture.Intent);
      }
    }
    File.Delete(file);
  }

  // As one that was made for any document does.
  static void FormsOfOtherFilesChangeWhereTheyWerePut() {
    var file = System.IO.Path.GetTempFileName();
    using (var source = new Document()) {
      PageWith(source, new Form(new Content(Square(new Color(1, 0, 0))), source));
      source.Save(file);
    }
    using (var source = new Document(file))
    using (var document = new Document()) {
      var form = (Form)source.Pages[0].Content.GetElement(0);
      var page = PageWith(document, form);
      ((Path)form.Content.GetElement(0)).GraphicState.FillColor = new Color(0, 0, 1);
      page.UpdateContent();
      Equal("0 0 255", ColorOf(page));

      // Pages are added as they are now.
      var copy = document.CreatePage(PagePosition.Last, new Rect(0, 0, 20, 20));
      copy.Content.AddPage(-1, source, source.Pages[0], null, null, 0, null);
      copy.UpdateContent();
      form.Content.AddElement(Square(new Color(0, 1, 0)));
      copy.Content.AddElement(new Path());
      copy.UpdateContent();
      Equal("0 0 255", ColorOf(copy));
      document.DeletePages(1, 1);

      // Like a letter that is written to one person after the other, whose pages get something more in the end.
      form.Content.AddElement(Square(new Color(1, 0, 0)));
      PageWith(document, form);
      form.Content.AddElement(Square(new Color(0, 1, 0)));
      PageWith(document, form);
      source.Close();
      foreach (var letter in document.Pages) {
        letter.Content.AddElement(new Path());
        letter.UpdateContent();
      }
      Equal("0 0 255, 255 0 0, 0 255 0", string.Join(", ", document.Pages.Select(ColorOf)));

      // One for any document shows one of this, which shows another for any, and that another of this.
      for (int i = 0; i < 4; i++) {  // they are written in any order
        Form first = new Form(new Content()), middle = new Form(new Content(), document), last = new Form(new Content());
        middle.Content.AddElement(last);
        first.Content.AddElement(middle);
        page = PageWith(document, first);
        if (i < 2) page.Content.AddElement(middle.Clone());
        Element square = Square(new Color(0, 0, 1));
        last.Content.AddElement(i % 2 == 0 ? square : new Form(new Content(square), document));
        page.UpdateContent();
        Equal("0 0 255", ColorOf(page));
      }
    }
    File.Delete(file);
  }

  // Boxes of letters are known roughly, those of inner forms change with these.
  static void FormsGrowWithWhatIsInThem() {
    using (var document = new Document()) {
      var text = new Text();
      text.AddRun(new TextRun("I", new Font("Helvetica"), new GraphicState { FillColor = new Color(1, 0, 0) },
                              new TextState { FontSize = 40 }, new Matrix(1, 0, 0, 1, 100, 100)));
      var form = new Form(new Content(text), document);
      var page = PageWith(document, form);
      form.Content.GetElement(0).Matrix = new Matrix(1, 0, 0, 1, 5, -5);
      Equal("255 0 0", ColorOf(page));

      foreach (var owner in new[] { document, null }) {
        var inner = new Form(new Content(new Path()), owner);
        form = new Form(new Content(), owner == null ? document : null);
        form.Content.AddElement(inner);
        inner.Content.AddElement(Square(new Color(0, 0, 1)));
        Equal("0 0 255", ColorOf(PageWith(document, form)));
      }

      // In a container, one by one: beside something that the form cuts off, and goes on to.
      page = PageWith(document, new Container("Span") { Content = new Content(Square(new Color(1, 0, 0))) });
      page.Content.AddPage(-1, document, page, null, null, 0, new Rect(0, 0, 5, 5));
      page.Content.RemoveElement(1);
      var within = ((Container)((Form)page.Content.GetElement(0)).Content.GetElement(0)).Content;
      var late = new Form(new Content());
      within.AddElement(late);
      page.UpdateContent();
      Equal("255 255 255", ColorOf(page));
      late.Content.AddElement(Square(new Color(0, 0, 1)));
      Equal("0 0 255", ColorOf(page));
      late.Content.RemoveElement(0);
      Equal("255 255 255", ColorOf(page));
      within.AddElement(Square(new Color(0, 1, 0)));
      Equal("0 255 0", ColorOf(page));

      // An element that was moved in between, and comes back.
      var first = new Path(new GraphicState { FillColor = new Color(0, 1, 0) }) { PaintOp = PaintOp.Fill };
      first.AddRect(new Point(0, 0), 5, 5);
      var other = new Form(new Content(Square(new Color(1, 0, 0))), document);
      form = new Form(new Content(first), document);
      page = PageWith(document, form);
      page.Content.AddElement(other);
      System.Action<Form, Form> move = (from, to) => {
        var element = from.Content.Elements.Last();
        from.Content.RemoveElement(from.Content.NumElements - 1);
        to.Content.AddElement(element);
        page.UpdateContent();
      };
      form.Content.GetElement(0).Matrix = new Matrix(1, 0, 0, 1, 8, 8);
      move(form, other);
      move(other, form);
      page.Content.RemoveElement(1);
      page.UpdateContent();
      Equal("0 255 0", ColorOf(page));
    }
  }

  // It takes up less room then, and files have no groups.
  static void ContainersAndGroupsStayWhenSomethingInThemIsRedacted() {
    foreach (bool isGroup in new[] { false, true }) {
      using (var document = new Document()) {
        var text = new Text();
        text.AddRun(new TextRun("secret", new Font("Helvetica"), new GraphicState(), new TextState(),
                                new Matrix(1, 0, 0, 1, 30, 30)));
        var content = new Content(Square(new Color(1, 0, 0)));
        content.AddElement(text);
        var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 100, 100));
        page.Content.AddElement(Square(new Color(0, 1, 0)));
        if (isGroup) {
          page.Content.AddElement(new Group(content));
          content = ((Group)page.Content.GetElement(1)).Content;
        } else {
          page.Content.AddElement(new Container("Span") { Content = content });
          content = ((Container)page.Content.GetElement(1)).Content;
        }
        page.UpdateContent();
        new Redaction(page, new WordFinder(document).GetWordList(0)[0].Quads);
        document.ApplyRedactions();
        content.AddElement(Square(new Color(0, 0, 1)));
        page.UpdateContent();
        Equal("0 0 255", ColorOf(page));
        Equal(2, content.NumElements);
      }
    }
  }

  static void ColorsFollowTheirFunctions() {
    using (var document = new Document()) {
      var tint = TintTo(1, 0, 0);
      var page = PageWith(document, Square(new Color(Spot(tint), new double[] { 1 })));
      Equal("255 0 0", ColorOf(page));
      tint.C1 = new double[] { 0, 0, 1 };
      page.UpdateContent();
      Equal("0 0 255", ColorOf(page));
    }
  }

  static void ElementsOutliveTheirDocument() {
    using (var document = new Document()) {
      Element closed, deleted;
      Color color;
      var file = System.IO.Path.GetTempFileName();
      using (var source = new Document()) {
        PageWith(source, Square(new Color(Spot(TintTo(1, 0, 0)), new double[] { 1 })));
        source.Save(file);
      }
      using (var source = new Document(file)) {
        closed = source.Pages[0].Content.GetElement(0);
        color = ((Path)closed).GraphicState.FillColor;
        PageWith(document, source.Pages[0].Content.GetElement(0));
      }
      File.Delete(file);
      Equal("Separation", color.Space.Name);
      Equal("255 0 0", ColorOf(PageWith(document, closed)));
      deleted = document.Pages[0].Content.GetElement(0);
      document.DeletePages(0, 0);
      Equal("255 0 0", ColorOf(PageWith(document, deleted)));

      // Its form was written without it.
      using (var source = new Document()) {
        var form = new Form(new Content(Square(new Color(Spot(TintTo(1, 0, 0)), new double[] { 1 }))), source);
        var page = PageWith(source, form);
        closed = form.Content.GetElement(0);
        form.Content.RemoveElement(0);
        Equal("255 255 255", ColorOf(page));
      }
      Equal("255 0 0", ColorOf(PageWith(document, closed)));

      // The copy in another form stays one of its own.
      Form outer;
      Content inner, copied;
      using (var source = new Document()) {
        var form = new Form(new Content(Square(new Color(1, 0, 0))), source);
        inner = form.Content;
        outer = new Form(new Content(form));
        copied = ((Form)outer.Content.GetElement(0)).Content;
        copied.RemoveElement(0);
      }
      Equal("255 255 255", ColorOf(PageWith(document, outer)));
      Equal("1 0", inner.NumElements + " " + copied.NumElements);
    }
  }

  // Pages may share their resources. What somebody puts there for one of them says nothing to one that was edited.
  static void PagesKeepWhatTheyShow() {
    using (var document = new Document()) {
      System.Func<byte, PDFStream> image = gray => {
        var entries = new PDFDict(document, false);
        entries["Subtype"] = new PDFName("Image", document, false);
        entries["Width"] = entries["Height"] = new PDFInteger(1, document, false);
        entries["BitsPerComponent"] = new PDFInteger(8, document, false);
        entries["ColorSpace"] = new PDFName("DeviceGray", document, false);
        return new PDFStream(new MemoryStream(new[] { gray }), document, entries);
      };
      var resources = new PDFDict(document, true);
      resources["XObject"] = new PDFDict(document, false) { ["I"] = image(100) };
      for (int i = 0; i < 2; i++) {
        var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 100, 100));
        page.PDFDict["Resources"] = resources;
        page.PDFDict["Contents"] =
            new PDFStream(new MemoryStream(System.Text.Encoding.ASCII.GetBytes("100 0 0 100 0 0 cm /I Do")), document);
      }
      for (int i = 0; i < 2; i++) {
        document.Pages[0].Content.AddElement(new Path());
        document.Pages[0].UpdateContent();
        ((PDFDict)((PDFDict)document.Pages[1].PDFDict["Resources"])["XObject"])["I"] = image(200);
        Equal("100 100 100", ColorOf(document.Pages[0]));
        Equal("200 200 200", ColorOf(document.Pages[1]));
      }
    }
  }

  // Whatever becomes of its file. What somebody has written over is refused, and not taken for the picture.
  static void PicturesOutliveTheirDocument() {
    const string start =
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n" +
        "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]/Contents 4 0 R/Resources<</ColorSpace<</C" +
        "[/Indexed/DeviceRGB 0<505050>]>>/XObject<</I 5 0 R/F 6 0 R>>>>>> endobj\n4 0 obj <</Length 104>> stream\nq 20 0 0 20 0 0 cm /I Do Q\n" +
        "q 20 0 0 20 0 0 cm /F Do Q\nq 20 0 0 20 0 0 cm BI/W 1/H 1/BPC 8/CS/C ID P EI Q\nendstream endobj\n" +
        "6 0 obj <</Subtype/Form/BBox[0 0 1 1]/Resources<</XObject<</I 5 0 R>>>>/Length 5>> stream\n/I Do\nendstream endobj\n" +
        "5 0 obj <</Subtype/Image/Width 200/Height 200/ColorSpace/DeviceRGB/BitsPerComponent 8/Length 120000>> stream\n";
    const string end = "\nendstream endobj\ntrailer <</Root 1 0 R>>";
    var file = System.IO.Path.GetTempFileName();
    System.Action<char> write = sample => File.WriteAllText(file, start + new string(sample, 120000) + end);
    const string kept = "80 80 80, 80 80 80, 80 80 80";
    const string changed = "LibraryException: the file is no longer the one that was opened";
    var cases = new[] {
      new { Change = new System.Action(() => {}), Expected = kept },
      new { Change = new System.Action(() => File.Delete(file)), Expected = kept },
      new { Change = new System.Action(() => {
              using (var other = new Document()) {
                PageWith(other, Square(new Color(0.0)));
                other.Save(file);
              }
            }), Expected = kept },
      new { Change = new System.Action(() => File.AppendAllText(file, "%")), Expected = kept },
      new { Change = new System.Action(() => write('Q')), Expected = changed + ", " + changed + ", 80 80 80" },
      new { Change = new System.Action(() => File.WriteAllText(file, "")), Expected = changed + ", " + changed + ", 80 80 80" },
    };
    foreach (var one in cases) {
      write('P');
      File.SetLastWriteTime(file, System.DateTime.Now.AddHours(-1));
      Element[] elements;
      using (var source = new Document(file)) elements = source.Pages[0].Content.Elements.ToArray();
      one.Change();
      using (var document = new Document()) {
        Equal(one.Expected, string.Join(", ", elements.Select(element => {
          var color = "";
          var error = ErrorOf(() => color = ColorOf(PageWith(document, element)));
          return error == "none" ? color : error.Split('(')[0].Trim();
        })));
      }
    }

    // More than there may be open files.
    write('P');
    var held = Enumerable.Range(0, 300).Select(i => {
      using (var source = new Document(file)) return source.Pages[0].Content.GetElement(0);
    }).ToArray();
    using (var document = new Document()) Equal("80 80 80", ColorOf(PageWith(document, held[299])));

    // It need not be there any more when its document closes. What another thread has left fails nobody here.
    foreach (var closing in new[] {
      new { StreamIsClosed = true, IsLeft = false, Error = "none" },
      new { StreamIsClosed = false, IsLeft = false, Error = "IOException: unplugged" },
      new { StreamIsClosed = false, IsLeft = true, Error = "none" },
    }) {
      var stream = new Plugged(File.ReadAllBytes(file));
      var source = new Document(stream);
      var element = source.Pages[0].Content.GetElement(0);
      if (closing.StreamIsClosed) stream.Dispose();
      stream.IsOut = true;
      var error = "";
      var thread = new System.Threading.Thread(() => error = ErrorOf(source.Dispose));
      if (closing.IsLeft) {
        thread.Start();
        thread.Join();
      } else {
        error = ErrorOf(source.Dispose);
      }
      Equal(closing.Error, error);
      using (var document = new Document()) Equal("LibraryException", ErrorOf(() => PageWith(document, element)).Split(':')[0]);
    }
    File.Delete(file);
  }

  class Plugged : MemoryStream {
    public bool IsOut;
    public Plugged(byte[] bytes) : base(bytes) {}
    public override int Read(byte[] buffer, int offset, int count) {
      if (IsOut) throw new IOException("unplugged");
      return base.Read(buffer, offset, count);
    }
  }

  // What was filled in is seen in the copy. The document has no look for it, as before.
  static void CopiesLeaveNoTrace() {
    const string form =
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf)/Fields[4 0 R]>>>> endobj\n" +
        "2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 99 20]" +
        "/Annots[4 0 R]>> endobj\n4 0 obj <</Subtype/Widget/FT/Tx/T(a)/V(old)/RV(old)/Rect[0 0 99 20]>> endobj\n" +
        "trailer <</Root 1 0 R>>";
    var file = System.IO.Path.GetTempFileName();
    using (var document = new Document(new MemoryStream(System.Text.Encoding.ASCII.GetBytes(form))))
    using (var other = new Document()) {
      var field = document.Pages[0].GetAnnotation(0);
      field.PDFDict["V"] = new PDFString("filled", document, false, false, false);
      var copies = new System.Action[] {
        () => document.Save(SaveFlags.Full | SaveFlags.Copy, file),
        () => document.Save(SaveFlags.Full, file + "/missing"),
        () => other.InsertPages(PagePosition.Last, document, 0, 1, InsertFlags.None),
      };
      foreach (var copy in copies) {
        ErrorOf(copy);
        Equal(null, field.PDFDict["AP"]);
      }
      using (var saved = new Document(file)) {
        Equal(1, saved.Pages[0].GetAnnotation(0).NormalAppearance.Content.NumElements);
        Equal(null, saved.Pages[0].GetAnnotation(0).PDFDict["RV"]);  // viewers would go on showing it
      }
      Equal("old", ((PDFString)field.PDFDict["RV"]).Value);
      Equal(false, other.Pages[0].GetAnnotation(0).PDFDict["AP"] == null);
      document.Save(SaveFlags.Full, file);
      Equal(false, field.PDFDict["AP"] == null);
      var copied = other.Pages[0].GetAnnotation(0).PDFDict;
      foreach (var shown in new[] { "******", "filled" }) {  // as a password, and no more
        copied["Ff"] = new PDFInteger(shown == "filled" ? 0 : 8192, other, false);
        other.Save(SaveFlags.Full, file + ".other");
        using (var finder = new WordFinder(other)) Equal(shown, finder.GetWordList(0)[0].Text);
      }
    }
    File.Delete(file + ".other");
    File.Delete(file);
  }

  // Their font has no resources: the color is the page's, and so is a picture that they don't need.
  static void DrawnLettersTakeAlongWhatTheyName() {
    const string source =
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n" +
        "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]/Contents 4 0 R/Resources<</Font<</T 5 0 R>>/XObject" +
        "<</Other 6 0 R>>/ColorSpace<</C[/Separation/Spot/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1" +
        "[1 0 0]>>]>>>>>> endobj\n4 0 obj <</Length 24>> stream\nBT /T 20 Tf (a) Tj ET   \nendstream endobj\n" +
        "5 0 obj <</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/Widths[1]" +
        "/Encoding<</Differences[97/a]>>/CharProcs<</a 6 0 R>>>> endobj\n6 0 obj <</Length 32>> stream\n" +
        "1 0 d0 /C cs 1 scn 0 0 1 1 re f \nendstream endobj\ntrailer <</Root 1 0 R>>";
    var takers = new System.Func<Text, Element>[] {
      text => text,
      text => {
        var other = new Text();
        other.AddRun(text.GetRun(0));
        return other;
      },
      text => {
        var other = new Text();
        var run = text.GetRun(0);
        other.AddRun(new TextRun("a", run.Font, new GraphicState(), run.TextState, run.Matrix));
        return other;
      },
    };
    foreach (var take in takers) {
      using (var document = new Document(new MemoryStream(System.Text.Encoding.ASCII.GetBytes(source))))
      using (var other = new Document()) {
        var text = (Text)document.Pages[0].Content.GetElement(0);
        var page = PageWith(other, take(text));
        Equal("255 0 0", ColorOf(page));
        Equal("255 0 0", ColorOf(document.Pages[0]));
        var fonts = (PDFDict)((PDFDict)page.PDFDict["Resources"])["Font"];
        var resources = (PDFDict)((PDFDict)fonts[fonts.Keys.First()])["Resources"];
        Equal("ColorSpace", string.Join(" ", resources.Keys));
        document.Close();
        Equal("255 0 0", ColorOf(page));
      }
    }
  }

  // Whatever is around them.
  static void FormsShowTheColorsThatTheyAreGiven() {
    using (var document = new Document()) {
      var form = new Form(new Content(Square(new Color(0.0))), document);
      var page = PageWith(document, form);
      form.GraphicState = new GraphicState { FillColor = new Color(0, 0, 1) };
      page.UpdateContent();
      Equal("0 0 0", ColorOf(page));
      Equal(new Content().BoundingBox, new Form(new Content()).BoundingBox);
    }
  }

  // Into a form, onto another page, and back.
  static void TagsFollowTheirContent() {
    const string tagged =
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R/StructTreeRoot 7 0 R>> endobj\n" +
        "2 0 obj <</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 99 99]>> endobj\n" +
        "3 0 obj <</Type/Page/Parent 2 0 R/Contents 5 0 R/StructParents 0/Resources<</XObject<</F 11 0 R>>>>>> endobj\n" +
        "4 0 obj <</Type/Page/Parent 2 0 R/Contents 6 0 R/StructParents 1>> endobj\n" +
        "5 0 obj <</Length 101>> stream\n/P <</MCID 0>> BDC 0 0 1 9 re f EMC " +
        "/P <</Lang(en)/MCID 1>> BDC 0 0 2 9 re f EMC /F Do 50 50 9 9 re f\nendstream endobj\n" +
        "6 0 obj <</Length 69>> stream\n/P <</MCID 0>> BDC 0 0 3 9 re f EMC /P <</MCID 1000000000>> BDC EMC\nendstream endobj\n" +
        "7 0 obj <</Type/StructTreeRoot/K[8 0 R 9 0 R 10 0 R]/ParentTree<</Nums[0[8 0 R 9 0 R]1[10 0 R]]>>>> endobj\n" +
        "8 0 obj <</S/P/P 7 0 R/Pg 3 0 R/K 0>> endobj\n9 0 obj <</S/P/P 7 0 R/Pg 3 0 R/K[1]>> endobj\n" +
        "10 0 obj <</S/P/P 7 0 R/Pg 4 0 R/K 0>> endobj\n" +  // then a picture that has kept a number of its old file
        "11 0 obj <</Subtype/Form/BBox[0 0 9 9]/Length 24>> stream\n/P <</MCID 1>> BDC EMC \nendstream endobj\n" +
        "trailer <</Root 1 0 R>>";
    System.Action<Page> clear = page => {
      while (page.Content.NumElements > 0) page.Content.RemoveElement(0);
    };
    System.Action<Document> wrap = document => {
      var content = document.Pages[0].Content;
      var form = new Form(content);
      clear(document.Pages[0]);
      content.AddElement(form);
      document.Pages[0].UpdateContent();
    };
    var cases = new[] {
      new { Change = wrap, Expected = "1 2 3" },
      new { Change = new System.Action<Document>(document => {  // whose form changes at once, but not its paragraphs
              wrap(document);
              var content = ((Form)document.Pages[0].Content.GetElement(0)).Content;
              content.RemoveElement(content.NumElements - 1);
              document.Pages[0].UpdateContent();
            }), Expected = "1 2 3" },
      new { Change = new System.Action<Document>(document => {  // or is redacted
              wrap(document);
              var place = new Quad(new Point(45, 65), new Point(65, 65), new Point(45, 45), new Point(65, 45));
              new Redaction(document.Pages[0], new[] { place });
              document.ApplyRedactions();
              document.Save(SaveFlags.Full);
            }), Expected = "1 2 3" },
      new { Change = new System.Action<Document>(document => {  // saved meanwhile, and put back
              var elements = document.Pages[0].Content.Elements.ToList();
              wrap(document);
              document.Save(SaveFlags.Full, new MemoryStream());
              clear(document.Pages[0]);
              foreach (var element in elements) document.Pages[0].Content.AddElement(element);
              document.Pages[0].UpdateContent();
            }), Expected = "1 2 3" },
      new { Change = new System.Action<Document>(document => {  // one paragraph moves, the other one goes
              var element = document.Pages[0].Content.GetElement(1);
              clear(document.Pages[0]);
              document.Pages[1].Content.AddElement(element);
              foreach (var page in document.Pages) page.UpdateContent();
            }), Expected = "2 3" },
      new { Change = new System.Action<Document>(document => {  // onto a page that gets a stamp
              var content = document.Pages[1].Content;
              content.AddElement(document.Pages[0].Content.GetElement(1));
              clear(document.Pages[0]);
              foreach (var page in document.Pages) page.UpdateContent();
              document.Watermark(new WatermarkTextParams { Text = "X", FontSize = 9 }, new WatermarkParams { Scale = 1 });
            }), Expected = "2 3" },
      new { Change = new System.Action<Document>(document => {  // copied while one paragraph is out
              wrap(document);
              var content = document.Pages[1].Content;
              var element = content.GetElement(0);
              content.RemoveElement(0);
              document.Pages[1].UpdateContent();
              using (var copy = new Document()) {
                copy.InsertPages(PagePosition.Last, document, 0, PagePosition.All, InsertFlags.None);
                copy.Save(SaveFlags.Full, new MemoryStream());
                Equal("1 2", WidthsUnderTags(copy));
              }
              content.AddElement(element, -1);
              document.Pages[1].UpdateContent();
            }), Expected = "1 2 3" },
      new { Change = new System.Action<Document>(document => {  // the same, saved
              wrap(document);
              var content = document.Pages[1].Content;
              var element = content.GetElement(0);
              content.RemoveElement(0);
              document.Pages[1].UpdateContent();
              document.Save(SaveFlags.None);
              document.Save(SaveFlags.Full | SaveFlags.Copy, new MemoryStream());
              Equal("1 2", WidthsUnderTags(document));
              content.AddElement(element, -1);
              document.Pages[1].UpdateContent();
            }), Expected = "1 2 3" },
      new { Change = new System.Action<Document>(document => {  // two pages on one sheet
              var sheet = document.CreatePage(PagePosition.Last, new Rect(0, 0, 198, 99));
              for (int i = 0; i < 2; i++) {
                var place = new Matrix(1, 0, 0, 1, 99 * i, 0);
                sheet.Content.AddPage(-1, document, document.Pages[i], place, null, 0, null);
              }
              sheet.UpdateContent();
              document.DeletePages(0, 1);
            }), Expected = "1 2 3" },
      new { Change = new System.Action<Document>(document => {  // a page whose content lies in a form with tags
              wrap(document);
              document.Save(SaveFlags.Full, new MemoryStream());
              var sheet = document.CreatePage(PagePosition.Last, new Rect(0, 0, 99, 99));
              sheet.Content.AddPage(-1, document, document.Pages[0], null, null, 0, null);
              sheet.UpdateContent();
              document.DeletePages(0, 0);
            }), Expected = "1 2 3" },
      new { Change = new System.Action<Document>(document => {  // forms with tags in a copied form
              wrap(document);
              System.GC.Collect();  // so that the form is read anew
              System.GC.WaitForPendingFinalizers();
              document.Save(SaveFlags.Full, new MemoryStream());
              var sheet = document.CreatePage(PagePosition.Last, new Rect(0, 0, 99, 99));
              sheet.Content.AddElement(new Form(document.Pages[0].Content).Clone());
              sheet.UpdateContent();
              document.DeletePages(0, 0);
            }), Expected = "1 2 3" },
      new { Change = new System.Action<Document>(document => {  // the page and a form on it use the same number
              var content = document.Pages[0].Content;
              var element = content.GetElement(1);
              content.RemoveElement(1);
              content.AddElement(new Form(new Content(element)));
              document.Pages[0].UpdateContent();
              document.Save(SaveFlags.Full, new MemoryStream());
              wrap(document);
            }), Expected = "1 2 3" },
      new { Change = new System.Action<Document>(document => {  // copies leave the tags where they are
              document.Pages[1].Content.AddElement(new Form(document.Pages[0].Content));
              document.Pages[1].UpdateContent();
            }), Expected = "1 2 3" },
    };
    var ways = new System.Action<Document, Document>[] {
      (document, copy) => document.Save(SaveFlags.Full),
      (document, copy) => document.Save(SaveFlags.None),  // behind what is there
      (document, copy) => {
        copy.InsertPages(PagePosition.Last, document, 0, PagePosition.All, InsertFlags.None);
        copy.Save(SaveFlags.Full, new MemoryStream());
      },
    };
    var file = System.IO.Path.GetTempFileName();
    foreach (var one in cases) {
      foreach (var keep in ways) {
        using (var source = new Document(new MemoryStream(System.Text.Encoding.ASCII.GetBytes(tagged)))) source.Save(file);
        using (var document = new Document(file))
        using (var copy = new Document()) {
          one.Change(document);
          keep(document, copy);
          Equal(one.Expected, WidthsUnderTags(copy.NumPages > 0 ? copy : document));
        }
      }
    }
    File.Delete(file);
  }

  // Whether their look is in the file, or is made of their value. Fields that only go take their tags along.
  static void FlattenedFieldsKeepTheirTags() {
    const string form =
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R/StructTreeRoot 6 0 R/AcroForm<</DA(/Helv 9 Tf)/Fields[4 0 R]>>" +
        "/Metadata 8 0 R>> endobj\n8 0 obj <</Length 7>> stream\npdfuaid\nendstream endobj\n" +
        "2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 99 99]>> endobj\n" +
        "3 0 obj <</Type/Page/Parent 2 0 R/Resources<<>>/Annots[4 0 R]>> endobj\n4 0 obj <</Subtype/Widget/FT/Tx/T(a)/F 4" +
        "/Rect[0 0 99 20]/StructParent 0/AP<</N 5 0 R>>>> endobj\n5 0 obj <</BBox[0 0 99 20]/Length 14>> stream\n" +
        "0 0 4 9 re f  \nendstream endobj\n6 0 obj <</Type/StructTreeRoot/K[7 0 R]/ParentTree<</Nums[0 7 0 R]>>>> " +
        "endobj\n7 0 obj <</S/Form/P 6 0 R/K<</Type/OBJR/Obj 4 0 R/Pg 3 0 R>>>> endobj\ntrailer <</Root 1 0 R>>";
    foreach (var value in new[] { null, "new", "gone" }) {
      using (var document = new Document(new MemoryStream(System.Text.Encoding.ASCII.GetBytes(form)))) {
        var page = document.Pages[0];
        var field = page.GetAnnotation(0);
        if (value == "new") {
          field.PDFDict["V"] = new PDFString("old", document, false, false, false);
          page.Content.AddElement(field.NormalAppearance);
        }
        if (value != null) field.PDFDict["V"] = new PDFString(value, document, false, false, false);
        if (value != "gone") page.Content.AddElement(field.NormalAppearance);
        page.RemoveAnnotation(0);
        page.UpdateContent();
        document.Save(SaveFlags.Full, new MemoryStream());
        var tags = (PDFArray)((PDFDict)document.Root["StructTreeRoot"])["K"];
        Equal(value == "gone" ? 0 : 1, tags.Count());
        if (value == null) Equal("4", WidthUnder((PDFDict)tags[0]));
        if (value != "new") continue;
        Equal(true, ContentOf((PDFDict)tags[0]).Contains("TJ"));
        var saved = new MemoryStream();
        document.Save(SaveFlags.Full | SaveFlags.Copy | SaveFlags.Uncompressed, saved);
        var fonts = System.Text.Encoding.ASCII.GetString(saved.ToArray()).Split(new[] { "/FontFile" }, 0).Length - 1;
        Equal(1, fonts);  // as PDF/UA wants it, and once for both looks
      }
    }
  }

  // For those who hear a table. The first row loses its second cell, and the other one all that it has.
  static void CellsStayInTheirColumns() {
    const string table =
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>> endobj\n" +
        "2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 99 99]>> endobj\n" +
        "3 0 obj <</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0>> endobj\n4 0 obj <</Length 164>> stream\n" +
        "/TD <</MCID 0>> BDC 0 0 1 9 re f EMC /TD <</MCID 1>> BDC 0 0 2 9 re f EMC /TD <</MCID 2>> BDC 0 0 3 9 re f EMC " +
        "/TD <</MCID 3>> BDC 0 0 4 9 re f EMC                \nendstream endobj\n" +
        "5 0 obj <</Type/StructTreeRoot/K 6 0 R/ParentTree<</Nums[0[8 0 R 9 0 R 10 0 R 12 0 R]]>>>> endobj\n" +
        "6 0 obj <</S/Table/P 5 0 R/K[7 0 R 11 0 R]>> endobj\n7 0 obj <</S/TR/P 6 0 R/K[8 0 R 9 0 R 10 0 R]>> endobj\n" +
        "8 0 obj <</S/TD/P 7 0 R/Pg 3 0 R/K 0>> endobj\n9 0 obj <</S/TD/P 7 0 R/Pg 3 0 R/K 1/Alt(secret)>> endobj\n" +
        "10 0 obj <</S/TD/P 7 0 R/Pg 3 0 R/K 2>> endobj\n11 0 obj <</S/TR/P 6 0 R/K[12 0 R]>> endobj\n" +
        "12 0 obj <</S/TD/P 11 0 R/Pg 3 0 R/K 3>> endobj\ntrailer <</Root 1 0 R>>";
    using (var document = new Document(new MemoryStream(System.Text.Encoding.ASCII.GetBytes(table)))) {
      var page = document.Pages[0];
      page.Content.RemoveElement(3);
      page.Content.RemoveElement(1);
      page.UpdateContent();
      document.Save(SaveFlags.Full, new MemoryStream());
      var rows = (PDFArray)((PDFDict)((PDFDict)document.Root["StructTreeRoot"])["K"])["K"];
      Equal(1, rows.Count());
      var cells = (PDFArray)((PDFDict)rows[0])["K"];
      Equal(3, cells.Count());
      Equal("1  3", string.Join(" ", cells.Select(cell => ((PDFDict)cell)["K"] == null ? "" : WidthUnder((PDFDict)cell))));
      Equal(true, ((PDFDict)cells[1])["Alt"] == null);
      page.Content.RemoveElement(1);
      page.Content.RemoveElement(0);
      page.UpdateContent();
      document.Save(SaveFlags.Full, new MemoryStream());
      Equal(true, ((PDFDict)document.Root["StructTreeRoot"])["K"] == null);
    }
  }

  static string WidthsUnderTags(Document document) {
    var tags = (PDFArray)((PDFDict)document.Root["StructTreeRoot"])["K"];
    return string.Join(" ", tags.Select(tag => WidthUnder((PDFDict)tag)));
  }

  // Of the rectangle that lies in the first mark of a tag.
  static string WidthUnder(PDFDict tag) {
    return Regex.Match(ContentOf(tag), @"(\d) 9 re").Groups[1].Value;
  }

  static string ContentOf(PDFDict tag) {
    var mark = tag["K"] is PDFArray marks ? marks[0] : tag["K"];
    var reference = mark as PDFDict;
    var number = (PDFInteger)(reference == null ? mark : reference["MCID"]);
    var page = (PDFDict)(reference?["Pg"] ?? tag["Pg"]);
    var content = reference?["Stm"] ?? page["Contents"];
    var parts = content is PDFArray list ? list.ToArray() : new[] { content };
    var text = string.Concat(parts.Select(
        part => new StreamReader(((PDFStream)part).OpenData(StreamMode.Decoded)).ReadToEnd()));
    return Regex.Match(text, "/MCID " + number.Value + @"\b.*?BDC(.*)", RegexOptions.Singleline).Groups[1].Value;
  }
}
