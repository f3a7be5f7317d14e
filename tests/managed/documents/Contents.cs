// What a program draws on a page and changes there.
using System.IO;
using System.Linq;
using Kestrion.Vxkl;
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
    FormsShowTheColorsThatTheyAreGiven();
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
}
