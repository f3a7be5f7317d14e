// What programs change in documents, and the values that they reckon with.
using System;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using Kestrion.Vxkl;
using Action = System.Action;
using Path = System.IO.Path;
using static Check;

class Names : PDFObjectEnumProc {
  public readonly List<string> All = new List<string>();
  public override bool Call(PDFObject key, PDFObject value) {
    All.Add(((PDFString)key).Value);
    return true;
  }
}

class Spoken : WordProc {
  public readonly List<string> All = new List<string>();
  public override bool Call(WordFinder finder, Word word, int page) {
    All.Add(word.Text);
    return All.Count < 2;
  }
}

class Followed : PrintProgressProc {
  public int Last = -1;
  public override void Call(int page, int pageCount, float progress, string stageName, int stage) {
    Last = Math.Max(Last, page);
  }
}

class Stopped : PrintCancelProc {
  public override bool Call() { return true; }
}

static class Changes {
  // Numbers as people would write them.
  static string Numbers(params double[] numbers) {
    return string.Join(" ", numbers.Select(number => Math.Abs(number) < 0.005 ? 0 : Math.Round(number, 2)));
  }
  static string Numbers(Point point) { return Numbers(point.H, point.V); }
  static string Numbers(Matrix m) { return Numbers(m.A, m.B, m.C, m.D, m.H, m.V); }

  static void ValuesAreReckonedWith() {
    var turn = new Matrix().Rotate(90);
    Equal("0 1 -1 0 0 0", Numbers(turn));
    Equal("0 2 -2 0 0 0", Numbers(turn.Scale(2, 2)));
    Equal("0 1 -1 0 -3 2", Numbers(turn.Translate(2, 3)));
    Equal("0 1 -1 0 5 0", Numbers(Matrix.Multiply(turn, new Matrix(1, 0, 0, 1, 5, 0))));
    Equal("0 1 -1 0 0 5", Numbers(turn.Concat(new Matrix(1, 0, 0, 1, 5, 0))));
    Equal("0 -1 1 0 0 0", Numbers(turn.Invert()));
    Equal("-2 1", Numbers(new Point(1, 2).Transform(turn)));
    Equal("1 2", Numbers(new Point(1, 2).DistanceTransform(new Matrix(1, 0, 0, 1, 9, 9))));
    Rect one = new Rect(0, 0, 10, 10), two = new Rect(5, 5, 20, 20);
    Equal(new Rect(5, 5, 10, 10), one.Intersect(two));
    Equal("True False True", one.Overlaps(two) + " " + two.InRect(one) + " " + one.Intersect(two).InRect(one));
    var quad = new Quad(new Point(0, 10), new Point(20, 10), new Point(0, 0), new Point(20, 0));
    Equal(new Rect(-10, 0, 0, 20), quad.Transform(turn).ToRect());
    var square = new PostScriptCalculatorFunction(new double[] { 0, 9 }, new double[] { 0, 99 }, "{ dup mul }");
    Equal("9", Numbers(square.Apply(new double[] { 3 }).ToArray()));
  }

  static void ObjectsAreFoundAgain() {
    using (var document = new Document()) {
      Func<string, PDFString> text = value => new PDFString(value, document, false, false);
      var names = document.CreateNameTree("Pages");
      foreach (var name in new[] { "b", "a", "c" }) names.Put(text(name), text("page " + name));
      names.Remove(text("c"));
      var found = new Names();
      names.EnumEntries(found);
      Equal("a b page b", string.Join(" ", found.All) + " " + ((PDFString)names.Get(text("b"))).Value);
      Equal(names, document.GetNameTree("Pages"));
      document.RemoveNameTree("Pages");
      Equal(null, document.GetNameTree("Pages"));

      var numbers = new NumberTree(document);
      numbers.Put(7, text("seven"));
      numbers.Put(3, text("three"));
      numbers.Remove(3);
      Equal("seven ", ((PDFString)numbers.Get(7)).Value + " " + numbers.Get(3));

      var array = new PDFArray(document, true);
      array.Add(text("b"));
      array.Insert(0, text("a"));
      array.Add(text("c"));
      array.RemoveAt(1);
      Equal("a c", string.Join(" ", array.Select(item => ((PDFString)item).Value)));
      Equal(CompareResult.Equal, array.CompareTo(array));
      var key = new PDFName("Key", document, false);
      var dictionary = new PDFDict(document, false);
      dictionary.Put(key, array);
      Equal("True True", dictionary.Contains(key) + " " + (dictionary.Get(key) == array));
      dictionary.Remove(key);
      Equal(false, dictionary.Contains("Key"));

      using (var other = new Document()) {
        Equal(other, array.Clone(other.Root, true).Document);
        var copy = (PDFArray)array.Clone(other, true);
        array.Destroy();
        Equal("a c", string.Join(" ", copy.Select(item => ((PDFString)item).Value)));
      }
    }
  }

  static void MetadataOfManyKinds() {
    const string dc = "http://purl.org/dc/elements/1.1/";
    using (var document = new Document()) {
      document.SetXMPMetadataArrayItem(dc, "dc", "creator", 0, "Ann");
      document.SetXMPMetadataArrayItem(dc, "dc", "creator", 1, "Bob");
      Equal("2 Bob", document.CountXMPMetadataArrayItems(dc, "creator") + " " + document.GetXMPMetadataArrayItem(dc, "creator", 1));
      document.SetXMPMetadataProperty(dc, "dc", "format", "application/pdf");
      Equal("application/pdf", document.GetXMPMetadataProperty(dc, "format"));
      document.Keywords = "one; two";
      document.MergeXMPKeywords();
      Equal("one; two", document.MergedXMPKeywords);
    }
  }

  static void PagesAreMovedAndReplaced() {
    using (var document = new Document())
    using (var other = new Document()) {
      for (int i = 1; i < 4; i++) document.CreatePage(PagePosition.Last, new Rect(0, 0, i, 9));
      other.CreatePage(PagePosition.Last, new Rect(0, 0, 7, 9));
      document.MovePage(PagePosition.Last, 0);
      document.ReplacePages(1, other, 0, 1, false);
      Equal("2 7 1", string.Join(" ", document.Pages.Select(page => page.MediaBox.Width)));
      document.PageLabels = new[] { new PageLabel(0, PageLabelStyle.LowerRoman), new PageLabel(2, PageLabelStyle.Decimal) };
      Equal("ii 2", document.FindLabelForPageNum(1) + " " + document.FindPageNumForLabel("1"));
    }
  }

  static void PagesArePutSideBySideOnASheet() {
    using (var document = new Document()) {
      var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 20, 20));
      var curve = new Kestrion.Vxkl.Path { PaintOp = PaintOp.Fill };  // up to 15 in the middle
      curve.MoveTo(new Point(0, 0));
      curve.AddCurve(new Point(0, 20), new Point(20, 20), new Point(20, 0));
      curve.ClosePath();
      page.Content.AddElement(curve);
      page.UpdateContent();
      var sheet = document.CreatePage(PagePosition.Last, new Rect(0, 0, 40, 20));
      for (int i = 0; i < 2; i++) {
        sheet.Content.AddPage(i - 1, document, page, new Matrix(1, 0, 0, 1, 20 * i, 0), null, 0, null);
      }
      sheet.UpdateContent();
      var small = new PageImageParams { HorizontalResolution = 72, VerticalResolution = 72 };
      var pixels = sheet.GetImage(sheet.MediaBox, small).Data;
      Func<int, int, int> at = (x, y) => pixels[3 * (40 * (19 - y) + x)];
      Equal("0 255 0 255", string.Join(" ", at(10, 13), at(10, 16), at(30, 13), at(20, 13)));
    }
  }

  static void BookmarksAreMoved() {
    using (var document = new Document()) {
      var root = document.BookmarkRoot;
      Bookmark one = root.CreateNewChild("one"), two = one.CreateNewSibling("two"), three = two.CreateNewChild("three");
      two.Open = true;
      three.Unlink();
      root.AddChild(three);
      three.AddNextSibling(one);
      Func<string> tree = () => string.Join(" ", root.Children.Select(
          child => child.Title + (child.HasChildren() ? "(" + string.Join(" ", child.Children.Select(c => c.Title)) + ")" : "")));
      Equal("two three one", tree());
      Equal(null, root.FindDescendentBookmark("four"));
      root.AddSubtree(two, "copy");
      Equal(document.FindBookmark("one"), root.LastChild.Previous ?? root.LastChild);
      Equal("two three one copy", tree());
      foreach (var bookmark in root.Children) root.CreateNewChild(bookmark.Title.Substring(0, 1));  // does not reach them
      Equal("two three one copy t t o c", tree());
    }
  }

  static void TextIsChangedWhereItStands() {
    var file = Path.GetTempFileName();
    Func<string, Text> line = words => {
      var text = new Text();
      text.AddRun(new TextRun(words, new Font("Courier"), new GraphicState(), new TextState(), new Matrix(10, 0, 0, 10, 10, 20)));
      return text;
    };
    using (var document = new Document()) {
      var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 50));
      page.Content.AddElement(line("old words"));
      page.UpdateContent();
      document.Save(file);
    }
    using (var document = new Document(file)) {
      var page = document.Pages[0];
      var text = (Text)page.Content.Elements.Single();
      Equal("6 0", Numbers(text.GetAdvanceForCharacter(0)));
      Equal("22 28", Numbers(text.GetBoundingBoxForCharacter(2).Left, text.GetBoundingBoxForCharacter(2).Right));
      Equal("True False", text.PointIntersectsCharacter(new Point(24, 23), 2) + " " +
                              text.PointIntersectsCharacter(new Point(24, 23), 3));
      text.SplitTextRunAtCharacter(3);
      Equal("2 0 1", text.NumberOfRuns + " " + text.FindTextRunIndexForCharacter(2) + " " + text.FindTextRunIndexForCharacter(3));
      Equal("54 0", Numbers(text.GetAdvanceForTextRun(0).H + text.GetAdvanceForTextRun(1).H, 0));
      Equal("10 0 0 10 28 20", Numbers(text.GetTextMatrixForTextRun(1)));
      Equal("True False", text.RectIntersectsTextRun(new Rect(0, 0, 25, 25), 0) + " " +
                              text.RectIntersectsTextRun(new Rect(0, 0, 25, 25), 1));
      text.AddRun(new TextRun("no", new Font("Courier"), new GraphicState(), new TextState(), new Matrix()), 0);
      text.RemoveRuns(0, 1);
      text.GetRun(0).Text = "new";
      text.GetRun(0).Font = new Font("DejaVu Serif");
      text.ChangeMatrixForTextRun(new Matrix(10, 0, 0, 10, 30, 20), 1);
      Equal("10 0 0 10 30 20", Numbers(text.GetTextMatrixForTextRun(1)));
      page.UpdateContent();
      document.Save(SaveFlags.Full | SaveFlags.Copy, file + ".pdf");
    }
    Equal("new words", OutputOf("pdftotext " + file + ".pdf -").Trim());
    File.Delete(file);
    File.Delete(file + ".pdf");
  }

  static void WordsComeOneByOne(string path) {
    using (var document = new Document(path)) {
      var spoken = new Spoken();
      Equal(false, new WordFinder(document).EnumWords(0, spoken));
      Equal("Contents 1", string.Join(" ", spoken.All));
      var words = new WordFinder(document).GetWordList(0);
      Equal(8, words[0].CharQuads.Count);
      var style = words[0].StyleTransitions[0].Style;
      Equal("CMBX12 14.35 " + new Color(0.0), style.FontName + " " + Numbers(style.FontSize) + " " + style.Color);
      var mark = new HighlightAnnotation(document.Pages[0], words.Skip(1).Take(3).SelectMany(word => word.Quads).ToArray());
      Equal("1 First section", mark.GetAnnotatedText(false));
    }
  }

  static void PicturesGetSmaller(string folder) {
    using (var document = new Document()) {
      var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 72, 72));
      var photo = new Image(folder + "/jpeg-photo-orientation-3.jpg", document) { Matrix = new Matrix(72, 0, 0, 72, 0, 0) };
      page.Content.AddElement(photo);
      page.UpdateContent();
      var optimizer = new PDFOptimizer();
      optimizer.SetMaxResolution(OptimizerImageKind.Color, 150);
      optimizer.SetResampleToResolution(OptimizerImageKind.Color, 100);
      optimizer.SetRecompressionType(OptimizerImageKind.Color, ImageCompression.DCT);
      optimizer.SetCompressionQuality(OptimizerImageKind.Color, ImageQuality.Low);
      optimizer.SetOption(OptimizerOption.Linearize, true);
      var small = new MemoryStream();
      optimizer.Optimize(document, small);
      using (var copy = new Document(small)) {
        Equal(true, copy.IsLinearized);
        var image = (Image)copy.Pages[0].Content.Elements.Single();
        Equal("100 100 DCT", image.Width + " " + image.Height + " " + image.Compression);
      }
    }
  }

  static Kestrion.Vxkl.Path Square(Color color) {
    var square = new Kestrion.Vxkl.Path { PaintOp = PaintOp.Fill };
    square.AddRect(new Point(0, 0), 9, 9);
    square.GraphicState.FillColor = color;
    return square;
  }

  static void ColorsAreConverted() {
    using (var document = new Document()) {
      var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 9, 9));
      var white = new Color(1, 1, 1);
      page.Content.AddElement(Square(white));
      page.UpdateContent();
      var rule = new ColorConvertActions { Action = ConvertAction.Convert, ConvertProfile = ColorProfile.GG22 };
      Equal(true, document.ColorConvertPages(new ColorConvertParams(new[] { rule })));
      Equal(new Color(1.0), ((Kestrion.Vxkl.Path)page.Content.Elements.Single()).GraphicState.FillColor);
      page.Content.AddElement(Square(white));
      page.UpdateContent();
      Equal(true, page.ColorConvertContent(new ColorConvertParams(new[] { rule })));

      var intent = RenderIntent.RelativeColorimetric;
      Equal(new Color(1.0), Square(white).ColorConvert(document, ColorProfile.GG22, intent, false).GraphicState.FillColor);
      // With all that is in them, while they stay as they are.
      var text = new Text();
      text.AddRun(new TextRun("a", new Font("Courier"), new GraphicState { FillColor = white }, new TextState(), new Matrix()));
      var container = new Container("Span") { Content = new Content(Square(white)) };
      var form = new Form(new Content(Square(white)), document);
      var group = new Group(new Content(Square(white)));
      Func<Content, Color> colorIn = content => ((Kestrion.Vxkl.Path)content.GetElement(0)).GraphicState.FillColor;
      foreach (var color in new[] {
                   text.ColorConvert(document, ColorProfile.GG22, intent, false).GetRun(0).GraphicState.FillColor,
                   colorIn(container.ColorConvert(document, ColorProfile.GG22, intent, false).Content),
                   colorIn(form.ColorConvert(document, ColorProfile.GG22, intent, false).Content),
                   colorIn(group.ColorConvert(document, ColorProfile.GG22, intent, false).Content),
               }) {
        Equal(new Color(1.0), color);
      }
      Equal(white, colorIn(form.Content));

      var converter = new ColorValueConverter();
      Equal("255 0", string.Join(" ", converter.ConvertValues(ColorProfile.sRGB, ColorProfile.GG22, intent, 2,
                                                              new byte[] { 255, 255, 255, 0, 0, 0 })));
    }
  }

  static void InksAreConvertedByAnyName() {
    using (var document = new Document()) {
      var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 9, 9));
      var tint = new ExponentialFunction(new[] { 0.0, 1 }, 1, new[] { 1.0 }, new[] { 0.0 }, 1);
      var green = new SeparationColorSpace("Gr\uDCFCn", NamedColorSpace.MakeDeviceGray(), tint);  // no UTF-8
      page.Content.AddElement(Square(new Color(green, new[] { 1.0 })));
      page.UpdateContent();
      var spot = page.ListInks().Single(ink => !ink.IsProcessColor);
      var rule = new ColorConvertActions { IsInkAction = true, Action = ConvertAction.Convert,
                                           ColorantName = spot.ColorantName };
      page.ColorConvertContent(new ColorConvertParams(new[] { rule }));
      Equal(true, page.ListInks().All(ink => ink.IsProcessColor));
    }
  }

  // Gray without a profile becomes black ink, whatever the rule says.
  static void GrayBecomesBlackInkOnRequest() {
    foreach (bool isPromoted in new[] { false, true }) {
      using (var document = new Document()) {
        var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 9, 9));
        page.Content.AddElement(Square(new Color(0.5)));
        page.Content.AddElement(Square(new Color(new CalGrayColorSpace(new[] { 0.95, 1, 1.09 }), new[] { 0.5 })));
        page.UpdateContent();
        var rule = new ColorConvertActions { Action = ConvertAction.Convert, ConvertProfile = ColorProfile.zqv9,
                                             PromoteGrayToCMYK = isPromoted };
        page.ColorConvertContent(new ColorConvertParams(new[] { rule }));
        var black = new Color(0, 0, 0, 0.5);
        Equal("True " + isPromoted, string.Join(" ", page.Content.Elements.Select(
                                        square => ((Kestrion.Vxkl.Path)square).GraphicState.FillColor == black)));
      }
    }
  }

  static void DrawingsAreClippedMovedAndCopied() {
    using (var document = new Document()) {
      var half = new Kestrion.Vxkl.Path();
      half.AddRect(new Point(0, 0), 10, 20);
      var square = Square(new Color(0.0));
      square.Clip = new Clip();
      square.Clip.AddElement(half);
      square.Translate(2, 3);
      square.Scale(2, 1);
      var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 20, 20));
      page.Content.AddElement(square.Clone(CloneFlags.None));
      page.UpdateContent();
      var pixels = page.GetImage(page.MediaBox, new PageImageParams { HorizontalResolution = 72, VerticalResolution = 72 }).Data;
      // Black from 2 to 10 across, where the clip ends, and from 3 to 12 upwards.
      Func<int, int, int> at = (x, y) => pixels[3 * (20 * (19 - y) + x)];
      Equal("255 0 0 255 255", string.Join(" ", at(1, 5), at(2, 5), at(9, 11), at(10, 5), at(5, 2)));
    }
  }

  static void LayersComeAndGo() {
    using (var document = new Document()) {
      var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 9, 9));
      OptionalContentGroup one = new OptionalContentGroup(document, "one"), two = new OptionalContentGroup(document, "two");
      foreach (var group in new[] { one, two }) {
        page.Content.AddElement(new Container("OC") {
          Content = new Content(Square(new Color(0.5))),
          OptionalContentMembershipDict = new OptionalContentMembershipDict(document, new[] { group }, VisibilityPolicy.AllOn),
        });
      }
      page.UpdateContent();
      var context = document.OptionalContentContext;
      context.SetOCGStates(new[] { one, two }, new[] { false, true });
      var first = (Container)page.Content.GetElement(0);
      Equal("False True", string.Join(" ", context.GetOCGStates(new[] { one, two })));
      Equal(false, first.IsCurrentlyVisible(context));
      var form = new Form(new Content(Square(new Color(0.5))), document);
      form.OptionalContentMembershipDict = first.OptionalContentMembershipDict;
      page.Content.AddElement(form);
      Equal(false, form.IsCurrentlyVisible(context, page.Content));
      Equal("True True", form.MakeVisible(context, page.Content) + " " + context.GetStateOfOCG(one));
      page.Content.RemoveElement(2);
      context.SetStateOfOCG(one, false);
      Equal(true, page.FlattenOptionalContent(context));
      Equal("Path", string.Join(" ", page.Content.Elements.Select(element => element.GetType().Name)));

      Equal(true, document.FlattenOptionalContent());
      new OptionalContentGroup(document, "two");
      document.RemoveDuplicateOCG();
      document.RemoveOCG(one);
      Equal("two", string.Join(" ", document.OptionalContentGroups.Select(group => group.Name)));
    }
  }

  // Lists that are asked for at each index are not read each time.
  static void ListsKnowWhatHasChanged() {
    var folder = Directory.CreateDirectory(Path.Combine(Path.GetTempPath(), "lists." + Guid.NewGuid())).FullName;
    using (var document = new Document()) {
      Func<string> names = () => string.Join(" ", document.OptionalContentGroups.Select(layer => layer.Name)) + "; " +
                                 string.Join(" ", document.Attachments.Select(attachment => attachment.FileName));
      Equal("; ", names());
      var one = new OptionalContentGroup(document, "one");
      new OptionalContentGroup(document, "two");
      foreach (var name in new[] { "a", "b" }) {
        File.WriteAllText(Path.Combine(folder, name), name);
        new FileAttachment(document, Path.Combine(folder, name));
      }
      Equal("one two; a b", names());
      var layers = document.OptionalContentGroups;
      Equal(true, ReferenceEquals(layers, document.OptionalContentGroups));
      one.Name = "first";
      document.OptionalContentGroups[0].Dispose();
      document.Attachments[0].Dispose();
      Equal("first two; a b", names());
      document.RemoveOCG(one);
      document.GetNameTree("EmbeddedFiles").Remove(new PDFString("a", document, false, false));
      Equal("two; b", names());
      document.Root["OCProperties"] = document.Root["Names"] = null;
      Equal("; ", names());
      document.Dispose();
      Equal("ObjectDisposedException", ErrorOf(() => Equal(0, document.OptionalContentGroups.Count)).Split(':')[0]);
    }
    Directory.Delete(folder, true);

    var path = new Kestrion.Vxkl.Path();
    path.MoveTo(new Point(1, 1));
    for (int i = 0; i < path.Segments.Count && i < 100; i++) {
      using (path.Segments[i]) path.AddLine(new Point(i, 1));
    }
    Equal("101 [ MoveTo ( 1,1 ) ]", path.Segments.Count + " " + path.Segments[0]);
    path.Segments = new[] { new RectSegment(1, 2, 3, 4) };
    Equal("1", path.Segments.Count.ToString());
  }

  static void FontsAreEmbedded() {
    foreach (var embed in new Action<Document, Font>[] {
                 (document, font) => document.EmbedFonts(document.GetFonts(0, 0), EmbedFlags.PerFont),
                 (document, font) => document.EmbedFonts(EmbedFlags.None),
                 (document, font) => font.EmbedNow(document),
             }) {
      using (var document = new Document()) {
        var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 99, 99));
        var font = new Font("DejaVu Serif");
        var text = new Text();
        text.AddRun(new TextRun("abc", font, new GraphicState(), new TextState(), new Matrix(9, 0, 0, 9, 9, 9)));
        page.Content.AddElement(text);
        page.UpdateContent();
        Equal(false, document.GetFonts(0, 0).Single().Embedded);
        embed(document, font);
        Equal(true, document.GetFonts(0, 0).Single().Embedded);
        Equal("2 False", font.FindIndexOfFirstUnrepresentableChar("ab漢") + " " + font.IsTextRepresentable("ab漢"));
      }
    }
  }

  // They then have the letters that were shown alone.
  static void FontsFromBeforeTheyWereEmbeddedWriteAllLetters() {
    var path = Path.GetTempFileName();
    File.WriteAllText(path, @"%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 99 99]>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>> endobj
4 0 obj <</Length 28>> stream
BT /F 9 Tf 9 9 Td (a) Tj ET
endstream endobj
5 0 obj <</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>> endobj
trailer <</Root 1 0 R>>");
    using (var document = new Document(path)) {
      var page = document.Pages[0];
      var run = ((Text)page.Content.GetElement(0)).GetRun(0);
      var font = run.Font;
      document.EmbedFonts();
      Equal(false, ErrorOf(() => run.Text = "M") == "none");
      var text = new Text();
      text.AddRun(new TextRun("M", font, new GraphicState(), new TextState(), new Matrix(20, 0, 0, 20, 50, 50)));
      page.Content.AddElement(text);
      page.UpdateContent();
      using (var image = page.GetImage(new Rect(50, 50, 70, 70))) Equal(true, image.Data.Min() < 128);
    }
    File.Delete(path);
  }

  static void PrintingIsFollowedAndStopped() {
    var file = Path.GetTempFileName();
    using (var document = new Document()) {
      for (int i = 0; i < 3; i++) document.CreatePage(PagePosition.Last, new Rect(0, 0, 99, 99));
      foreach (var print in new Action<PrintCancelProc, PrintProgressProc>[] {
                   (cancel, progress) => document.PrintToFile(new PrintUserParams(), cancel, progress, file),
                   (cancel, progress) => document.ExportAsPostScript(new PrintUserParams(), cancel, progress, file),
               }) {
        var followed = new Followed();
        print(null, followed);
        Equal(true, followed.Last >= 2);
        File.WriteAllText(file, "old");
        Equal(true, ErrorOf(() => print(new Stopped(), null)) != "none");
        Equal("old", File.ReadAllText(file));
      }
    }
    File.Delete(file);
  }

  static void PicturesAreMovedAndTurned(string path) {
    using (var document = new Document()) {
      var image = new Image(path, document) { Matrix = new Matrix(200, 0, 0, 100, 50, 50) };
      image.Translate(10, 0);
      image.Rotate(90);
      Equal("0 200 -100 0 60 50", Numbers(image.Matrix));
      image.Matrix = new Matrix(72, 0, 0, 72, 0, 0);
      Equal(36, image.ChangeResolution(36).Width);
      Equal(image.Width, ((Image)image.Clone(CloneFlags.None)).Width);
    }
  }

  static void AnnotationsAreCopiedAndStamped() {
    using (var document = new Document()) {
      var one = document.CreatePage(PagePosition.Last, new Rect(0, 0, 99, 99));
      var two = document.CreatePage(PagePosition.Last, new Rect(0, 0, 99, 99));
      var link = new LinkAnnotation(one, new Rect(0, 0, 20, 20)) { Action = new URIAction("https://example.org/", false) };
      Equal("https://example.org/", ((URIAction)link.CopyTo(two, new Point(50, 50)).Action).URI);
      Equal(new Rect(50, 50, 70, 70), two.GetAnnotation(0).Rect);
      two.AddNewAnnotation(0, "Text", new Rect(1, 1, 9, 9)).Contents = "note";
      ((PDFArray)two.PDFDict["Annots"]).Insert(1, null);  // as damaged files have it
      Equal("Text Link", string.Join(" ", two.Annotations.Select(annotation => annotation.Subtype)));
      Equal(3, two.Annotations.Count);
      var ink = new InkAnnotation(two, new Rect(0, 0, 50, 50));
      foreach (int x in new[] { 1, 2 }) ink.AddScribble(new[] { new Point(x, 1), new Point(x, 9) });
      ink.RemoveScribble(0);
      Equal("2 1", Numbers(ink.GetScribble(0)[0]));

      one.Content.AddElement(Square(new Color(0.0)));
      one.UpdateContent();
      using (var target = new Document()) {
        var page = target.CreatePage(PagePosition.Last, new Rect(0, 0, 99, 99));
        target.Watermark(one, new WatermarkParams { Scale = 1 });
        Equal(true, page.GetImage(page.MediaBox).Data.Contains((byte)0));
      }
    }
  }

  // Of a document, until it is chosen anew.
  static void GrayCanMeanAnotherGray() {
    using (var library = new Library())
    using (var document = new Document()) {
      var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 9, 9));
      page.Content.AddElement(Square(new Color(0.5)));
      page.UpdateContent();
      Func<int> look = () => page.GetImage(page.MediaBox).Data[page.GetImage(page.MediaBox).Data.Length / 2];
      library.ChangeWorkingSpaceGray(ColorProfile.GG18);
      int light = look();
      library.ChangeWorkingSpaceGray(ColorProfile.GG22);
      Equal(true, light > look());
    }
  }

  // `corpus` holds the files of other programs.
  public static void Test(string corpus) {
    ValuesAreReckonedWith();
    ObjectsAreFoundAgain();
    MetadataOfManyKinds();
    PagesAreMovedAndReplaced();
    PagesArePutSideBySideOnASheet();
    BookmarksAreMoved();
    TextIsChangedWhereItStands();
    WordsComeOneByOne(corpus + "/page-labels-latex.pdf");
    PicturesGetSmaller(corpus);
    ColorsAreConverted();
    GrayBecomesBlackInkOnRequest();
    InksAreConvertedByAnyName();
    DrawingsAreClippedMovedAndCopied();
    LayersComeAndGo();
    ListsKnowWhatHasChanged();
    FontsAreEmbedded();
    FontsFromBeforeTheyWereEmbeddedWriteAllLetters();
    PrintingIsFollowedAndStopped();
    PicturesAreMovedAndTurned(corpus + "/jpeg-baseline.jpg");
    AnnotationsAreCopiedAndStamped();
    GrayCanMeanAnotherGray();
  }
}
