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
  }
}
