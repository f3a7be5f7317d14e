// Members that programs rarely need: overloads, answers beside others, settings for special cases.
using System;
using System.Collections;
using System.IO;
using System.Linq;
using System.Runtime.CompilerServices;
using Kestrion.Vxkl;
using static Check;
using Path = Kestrion.Vxkl.Path;

static class Members {
  class Never : PrintCancelProc {}
  class Heard : PrintProgressProc {}
  class Rendered : RenderProgressProc {}

  // What a member answers, or fails with.
  static void Is(string expected, Func<object> member, [CallerLineNumber] int line = 0) {
    object result = null;
    var error = ErrorOf(() => result = member());
    var list = result as IEnumerable;
    var text = list == null || result is string ? Convert.ToString(result) : string.Join(" ", list.Cast<object>());
    Equal(expected, error == "none" ? text : error, line, "Members.cs");
  }

  static void OfAnnotations(Document document) {
    var page = document.Pages[0];
    var points = new[] { new Point(10, 10), new Point(60, 10), new Point(60, 60) };
    var box = new Rect(10, 10, 60, 60);
    var quads = new[] { new Quad(new Point(10, 60), new Point(60, 60), new Point(10, 10), new Point(60, 10)) };
    var circle = new CircleAnnotation(page, box);
    var ink = new InkAnnotation(page, box);
    ink.AddScribble(points);
    foreach (var annotation in new Annotation[] {
                 circle, new SquareAnnotation(page, box), new LineAnnotation(page, box, points[0], points[2]),
                 new PolygonAnnotation(page, box, points), new PolyLineAnnotation(page, box, points), ink,
                 new HighlightAnnotation(page, quads), new UnderlineAnnotation(page, quads),
                 new FreeTextAnnotation(page, box, "free"), new LinkAnnotation(page, box),
             }) {
      Is(annotation.Subtype + " True", () => annotation.Subtype + " " + (annotation.GenerateAppearance() != null));
    }
    circle.AnnotationFeatureLevel = 1.3;  // which takes away what needs more
    Is("1.3", () => circle.AnnotationFeatureLevel);
    circle.PDFDict["RC"] = new PDFString("<p>old</p>", document, false, false);
    Is("True", () => circle.HasRichTextData());
    circle.Contents = "new";
    Is("False", () => circle.HasRichTextData());
    Is("True", () => circle.IsCurrentlyVisible(new OptionalContentContext(document)));
    Is("True False", () => circle.Equals(page.GetAnnotation(0)) + " " + circle.Equals(page.GetAnnotation(1)));
    Is("Link", () => ((LinkAnnotation)page.GetAnnotation(page.NumAnnotations - 1)).CopyTo(page).Subtype);
    Is("[ Title=, Color=[ space = DeviceGray, Gray=0 ], Flags=[] ]", () => circle.ToString());

    var redaction = new Redaction(page, quads);
    redaction.SetFillColor(new Color(1, 0, 0), 0.5);
    Is("[ space = DeviceRGB, Red=1, Green=0, Blue=0 ] 0.5", () => redaction.FillColor + " " + redaction.FillOpacity);
    redaction.PageNo = 0;
    Is("0", () => redaction.PageNo);
  }

  static void OfElements(Document document) {
    var context = new OptionalContentContext(document);
    var state = new GraphicState();
    var path = new Path { PaintOp = PaintOp.Stroke };
    path.MoveTo(new Point(1, 1));
    path.AddCurveY(new Point(2, 2), new Point(9, 9));
    path.AddCurveV(new Point(2, 2), new Point(9, 9));
    path.AddCurve(new Point(2, 2), new Point(3, 3), new Point(9, 9));
    Is("[ MoveTo ( 1,1 ) ] [ CurveToY ( 2,2 ), ( 9,9 ) ] [ CurveToV ( 2,2 ), ( 9,9 ) ] [ CurveTo ( 2,2 ), ( 3,3 ), ( 9,9 ) ]",
       () => path.Segments);
    Is("4", () => ((Path)path.Clone(CloneFlags.None)).Segments.Count);

    var clip = new Clip();
    for (int i = 0; i < 3; i++) clip.AddElement(path.Clone());
    clip.RemoveElements(0, 2);
    Is("1", () => clip.NumElements());

    var content = new Content();
    content.AddElement(path.Clone());
    content.SetDefaultColorSpace("DefaultRGB", new CalRGBColorSpace(new double[] { 0.95, 1, 1.09 }));
    Is("CalRGBColorSpace", () => content.GetDefaultColorSpace("DefaultRGB").GetType().Name);
    Is("1", () => ((Group)new Group(content).Clone(CloneFlags.None)).Content.NumElements);
    Is("P", () => ((Container)new Container("P").Clone(CloneFlags.None)).MarkedContentTag);
    Is("True", () => new Form(content).IsCurrentlyVisible(context));

    var text = new Text();
    var font = new Font("Courier");
    text.AddRun(new TextRun("ab", font, state, new TextState(), new Matrix(10, 0, 0, 10, 20, 30)));
    Is("26", () => text.GetTextMatrixForCharacter(1).H);
    Is("True False", () => text.RectIntersectsCharacter(new Rect(27, 31, 30, 33), 1) + " " +
                           text.RectIntersectsCharacter(new Rect(27, 31, 30, 33), 0));
    text.ChangeTextMatrixForTextRun(new Matrix(10, 0, 0, 10, 50, 30), 0);
    Is("50", () => text.GetTextMatrixForCharacter(0).H);
    Is("2", () => ((Text)text.Clone(CloneFlags.None)).NumberOfCharacters);
    Is("1", () => {
      var glyphs = new Text();
      glyphs.AddGlyphs(new byte[] { 0, 36 }, new byte[] { 0, 65 }, new Font("DejaVu Serif"), state, new TextState(),
                       new Matrix(10, 0, 0, 10, 0, 0), 0, 0);
      return glyphs.NumberOfCharacters;
    });
  }

  static void OfColors(Library library) {
    var gray = NamedColorSpace.MakeDeviceGray();
    var tint = new ExponentialFunction(new double[] { 0, 1 }, 1, new double[] { 0 }, new double[] { 1 }, 1);
    var pattern = new AxialShadingPattern(gray, new[] { new Point(0, 0), new Point(9, 9) }, new[] { tint });
    Is("[ AxialShadingPattern, ColorSpace=DeviceGray", () => pattern.ToString().Split(',')[0] + "," + pattern.ToString().Split(',')[1]);
    Is("-9 9 -8 8", () => new LabColorSpace(new double[] { 0.95, 1, 1.09 }, new double[] { 0, 0, 0 }, new double[] { -9, 9, -8, 8 }).Range);
    Is("0.5", () => NamedFunction.MakeIdentity().Apply(new[] { 0.5 }));
    Is("LibraryException: Not permitted for a named function", () => NamedFunction.MakeDefault().Apply(new[] { 0.5 }));
    Is("Default", () => NamedFunction.MakeDefault());

    var rule = new ColorConvertActions();
    rule.MustMatchAnyAttrs = ObjectAttrs.Image;
    rule.MustMatchAnyAttrs = ObjectAttrs.Text;
    rule.MustMatchAnyCSAttrs = ColorSpaceAttrs.Device;
    rule.MustMatchAllCSAttrs = ColorSpaceAttrs.Device;
    Is("Image, Text; Device; Device", () => rule.MustMatchAnyAttrs + "; " + rule.MustMatchAnyCSAttrs + "; " + rule.MustMatchAllCSAttrs);

    var profile = AppDomain.CurrentDomain.BaseDirectory + "/Resources/Color/Profiles/sRGB.icc";
    library.ChangeWorkingSpaceRGB(ColorProfile.sRGB);
    library.ChangeWorkingSpaceRGB(profile);
    const string refused = "LibraryException: An error occurred during setting the Working Space.";
    Equal(refused, ErrorOf(() => library.ChangeWorkingSpaceCMYK(profile)));  // which is of another kind
    Equal(refused, ErrorOf(() => library.ChangeWorkingSpaceGray(profile)));
    library.ChangeWorkingSpaceCMYK(ColorProfile.wCMY);
  }

  static void OfNavigation(Document document) {
    var first = document.BookmarkRoot.CreateNewChild("first");
    first.CreateNewChild("second");
    Is(" second", () => document.BookmarkRoot.FindDescendentBookmark("second", 1) + " " +
                              document.BookmarkRoot.FindDescendentBookmark("second", 2).Title);
    var place = new RemoteDestination(document, 3, "XYZ", 0, 0, null, null, 2);
    Is("2 True", () => place.Zoom + " " + place.Equals(new RemoteGoToAction(new FileSpecification(document, "b.pdf"), place).RemoteDestination));
    var height = new RemoteDestination(document, 3, FitType.FitH, 5, 7);
    Is("7 7 , , ", () => height.Top + " " + height.Bottom + " " + height.Left + ", " + height.Right + ", " + height.Zoom);
    var launch = new LaunchAction(new FileSpecification(document, "b.pdf")) { NewWindow = true };
    first.Action = launch;
    Is("True True", () => launch.NewWindow + " " + launch.Equals(first.Action));
    var layer = new OptionalContentGroup(document, "layer");
    Is("True", () => new OptionalContentMembershipDict(document, new[] { layer }, VisibilityPolicy.AllOn) != null);
    Is("True", () => new Quad().Equals(new Quad()));
  }

  static void OfPages(Document document) {
    var page = document.Pages[0];
    var box = new Rect(0, 0, 100, 50);
    var settings = new PageImageParams { HorizontalResolution = 144, VerticalResolution = 144 };
    int width, height;
    page.CalculateBufferDimension(out width, out height, box, settings);
    Equal("200 100", width + " " + height);
    var gold = new[] { new SeparationColorSpace(page, page.ListInks(true)[0]) };
    Is("200", () => page.GetImage(box, settings, gold).Width);
    Is("4", () => page.ListInks(true).Count);
    Is("1", () => page.GetImageSeparations(box, settings, gold, new Rendered()).Count);
  }

  static void OfDocuments(Document document, string folder) {
    var settings = new PrintUserParams();
    var file = System.IO.Path.Combine(folder, "out");
    settings.UseDefaultPrinter(document);
    Is("tray", () => settings.DeviceName);
    Is("top bottom manual auto", () => settings.EnumeratePaperSources());
    Is("2", () => settings.PaperSourceIdByName("bottom"));
    Is("True", () => settings.PosePrintDialog(document));
    settings.ChoosePaperSourceBySize(595, 842);
    Is("595 842", () => settings.PaperWidth + " " + settings.PaperHeight);
    document.Print(settings);
    document.Print(settings, new Never());
    document.Print(settings, new Never(), new Heard());
    foreach (var print in new Action<PrintUserParams, PrintCancelProc, string>[] { document.PrintToFile, document.ExportAsPostScript }) {
      print(settings, new Never(), file);
      Equal("%!PS", File.ReadAllText(file).Substring(0, 4));
    }
    document.EmbedFonts(EmbedFlags.None, null, null, null);
    document.EmbedOCRFonts();
    document.FlattenTransparency(new FlattenTransparencyParams());
    Is("7 True True", () => document.MinorVersion + " " + document.RequiresFullSave + " " + document.NeedsSave);
    document.NeedsSave = false;
    document.RequiresFullSave = true;
    Is("True False", () => document.RequiresFullSave + " " + document.NeedsSave);

    var optimizer = new PDFOptimizer();
    Is("High DCT 150", () => optimizer.GetCompressionQuality(OptimizerImageKind.Color) + " " + optimizer.GetRecompressionType(OptimizerImageKind.Color) + " " +
                 optimizer.GetResampleToResolution(OptimizerImageKind.Color));
    optimizer.Optimize(document, file, null, null);
    var stream = new MemoryStream();
    optimizer.Optimize(document, stream, null, null);
    Is("1 1", () => new Document(file).NumPages + " " + new Document(stream).NumPages);
    document.Secure(Permissions.Print, "owner", "user", EncryptionType.Aes256R6, true);
    document.Save(SaveFlags.Full | SaveFlags.Copy, file);
    Is("1", () => new Document(file, "user").NumPages);
  }

  public static void Test() {
    var folder = System.IO.Path.Combine(System.IO.Path.GetTempPath(), "members." + Guid.NewGuid());
    Directory.CreateDirectory(folder);
    using (var library = new Library())
    using (var document = new Document()) {
      document.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200));
      OfAnnotations(document);
      OfElements(document);
      OfColors(library);
      OfNavigation(document);
      OfPages(document);
      OfDocuments(document, folder);
    }
    Directory.Delete(folder, true);
  }
}
