// Pages that a program draws into its own memory and onto surfaces.
using System;
using System.IO;
using System.Linq;
using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;
using System.Text;
using Kestrion.Vxkl;
using Path = System.IO.Path;
using static Check;

class Reported : RenderProgressProc {
  public int Count;
  public override void Call(float progress, string stageName, int stage) { Count++; }
}

static class Drawings {
  // To the pixels of a bitmap, whose rows run downwards.
  static readonly Matrix toPixels = new Matrix(1, 0, 0, -1, 0, 10);

  // 20 points wide and 10 high, red on the left.
  static Page MakePage(Document document) {
    var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 20, 10));
    var content = new MemoryStream(Encoding.ASCII.GetBytes("1 0 0 rg 0 0 10 10 re f"));
    page.PDFDict["Contents"] = new PDFStream(content, document);
    return page;
  }

  static void BitmapsAreFilled(Page page) {
    var pixels = new byte[4 * 20 * 10];
    var pinned = GCHandle.Alloc(pixels, GCHandleType.Pinned);
    var bitmap = new BitmapDescription { Width = 20, Height = 10, Stride = 80, PixelFormat = PixelFormat.Argb32,
                                         Pixels = pinned.AddrOfPinnedObject() };
    page.DrawContents(bitmap, new DrawParams { Matrix = toPixels });
    Equal("0 0 255 255, 255 255 255 0", string.Join(" ", pixels.Take(4)) + ", " + string.Join(" ", pixels.Skip(76).Take(4)));

    var inks = page.ListInks().Select(ink => new SeparationColorSpace(page, ink)).ToList();
    var oneInk = new DrawParams { Matrix = toPixels, DestRect = new Rect(0, 0, 20, 10) };
    Equal("ArgumentException",
          ErrorOf(() => page.DrawContentsSeparated(oneInk, inks, false, new[] { bitmap.Pixels })).Split(':')[0]);
    pinned.Free();
  }

  static byte[] Pixels(int size, Action<IntPtr> draw) {
    var pixels = Enumerable.Repeat((byte)255, size).ToArray();
    var pinned = GCHandle.Alloc(pixels, GCHandleType.Pinned);
    draw(pinned.AddrOfPinnedObject());
    pinned.Free();
    return pixels;
  }

  static void BitmapsShowWhatImagesShow(Page page) {
    var box = page.MediaBox;
    var parameters = new PageImageParams { HorizontalResolution = 72, VerticalResolution = 72 };
    var wanted = page.GetImage(box, parameters).Data;
    Equal(3 * 20 * 10, wanted.Length);
    Func<IntPtr, BitmapDescription> rgb = address => new BitmapDescription {
      Width = 20, Height = 10, Stride = 60, PixelFormat = PixelFormat.Rgb24, Pixels = address };
    Func<IntPtr, BitmapDescription> argb = address => new BitmapDescription {
      Width = 20, Height = 10, Stride = 80, PixelFormat = PixelFormat.Argb32, Pixels = address };
    var onPaper = new DrawParams { Matrix = toPixels, DestRect = new Rect(0, 0, 20, 10), Flags = DrawFlags.ClearToPaper };
    var drawn = new[] {
      Pixels(600, address => page.DrawContents(rgb(address), box, parameters)),
      Pixels(800, address => page.DrawContents(argb(address), onPaper)),
      Pixels(600, address => page.DrawContents(rgb(address), toPixels, box)),
    };
    foreach (var pixels in drawn) {
      int size = pixels.Length / 200;  // with alpha, or without; blue comes first
      var found = Enumerable.Range(0, 200).SelectMany(i => new[] { 2, 1, 0 }.Select(c => {
        int alpha = size == 4 ? pixels[i * size + 3] : 255;
        return (byte)(pixels[i * size + c] * alpha / 255 + 255 - alpha);
      }));
      Equal(string.Join(" ", wanted), string.Join(" ", found));
    }

    // Cyan, magenta, yellow and black, each by itself.
    var inks = page.ListInks().Select(ink => new SeparationColorSpace(page, ink)).ToList();
    var plates = page.GetImageSeparations(box, parameters, inks);
    var raw = Pixels(800, address => page.DrawContentsSeparated(onPaper, inks, false,
        Enumerable.Range(0, 4).Select(i => address + 200 * i).ToArray()));
    for (int i = 0; i < 4; i++) {
      Equal(string.Join(" ", plates.GetImage(i).Data), string.Join(" ", raw.Skip(200 * i).Take(200)));
    }
    Equal(true, raw.Distinct().Count() > 1);
  }

  static void AnnotationsOfEachKindAreDrawn() {
    var rect = new Rect(10, 10, 50, 40);
    var points = new[] { new Point(15, 15), new Point(30, 35), new Point(45, 15) };
    var quads = new[] { new Quad(new Point(10, 40), new Point(50, 40), new Point(10, 10), new Point(50, 10)) };
    var kinds = new Func<Page, Annotation>[] {
      page => new CircleAnnotation(page, rect),
      page => new FreeTextAnnotation(page, rect, "/Helv 12 Tf 0 g") { Contents = "Text" },
      page => new HighlightAnnotation(page, quads),
      page => {
        var ink = new InkAnnotation(page, rect);
        ink.AddScribble(points);
        return ink;
      },
      page => new LineAnnotation(page, rect, points[0], points[1]),
      page => new LinkAnnotation(page, rect) { Width = 2 },
      page => new PolygonAnnotation(page, rect, points),
      page => new PolyLineAnnotation(page, rect, points),
      page => new Redaction(page, quads),
      page => new SquareAnnotation(page, rect),
      page => new UnderlineAnnotation(page, quads),
    };
    var onePixelEach = new PageImageParams { HorizontalResolution = 72, VerticalResolution = 72 };
    using (var document = new Document()) {
      foreach (var make in kinds) {
        var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 60, 50));
        var annotation = make(page);
        annotation.Color = new Color(1, 0, 0);
        annotation.NormalAppearance = annotation.GenerateAppearance() ?? annotation.NormalAppearance;  // some draw themselves
        var data = page.GetImage(page.MediaBox, onePixelEach).Data;
        var painted = Enumerable.Range(0, data.Length / 3).Where(i => data[3 * i + 1] < 200).ToList();
        bool isInside = painted.All(i => i % 60 >= 8 && i % 60 < 52 && i / 60 >= 8 && i / 60 < 42);
        Equal(annotation.GetType().Name + " True True", annotation.GetType().Name + " " + (painted.Count > 15) + " " + isInside);
        page.RemoveAnnotation(0);
        Equal(true, page.GetImage(page.MediaBox).Data.All(sample => sample == 255));
      }
    }
  }

  [MethodImpl(MethodImplOptions.NoInlining)]
  static DrawParams Copied() {
    var original = new DrawParams { Matrix = toPixels, DestRect = new Rect(0, 0, 20, 10), ProgressProc = new Reported() };
    return new DrawParams(original);
  }

  static void CopiesKeepTheirProcedures(Page page) {
    var copies = Enumerable.Range(0, 20).Select(_ => Copied()).ToList();
    GC.Collect();
    GC.WaitForPendingFinalizers();
    foreach (var copy in copies) {
      page.DrawContents(copy);
      Equal(true, ((Reported)copy.ProgressProc).Count > 1);
    }
  }

  static void PlatesCountAsTheyAreWhenTheyAreUsed(Page page) {
    var file = new MemoryStream();
    var plate = new SeparationPlate(page.ListInks()[3], new BufferedStream(file, 1 << 20));
    var parameters = new SeparationParams(new[] { plate });
    plate.Frequency = 0;
    Equal("LibraryException: The frequency for ink Black cannot be less than or equal to 0.",
          ErrorOf(() => page.MakeSeparations(parameters)));
    plate.Frequency = 60;
    page.MakeSeparations(parameters);
    Equal(true, file.Length > 0);  // though nobody has disposed of what lies before it
  }

  [DllImport("libcairo.so.2")] static extern IntPtr cairo_pdf_surface_create(string path, double width, double height);
  [DllImport("libcairo.so.2")] static extern IntPtr cairo_create(IntPtr surface);
  [DllImport("libcairo.so.2")] static extern void cairo_destroy(IntPtr context);
  [DllImport("libcairo.so.2")] static extern void cairo_surface_destroy(IntPtr surface);

  // Such a surface uses what is drawn when it ends.
  static void SurfacesMayKeepDrawings(Page page) {
    var path = Path.GetTempFileName();
    var surface = cairo_pdf_surface_create(path, 20, 10);
    var context = cairo_create(surface);
    page.DrawContents(context, toPixels, new Rect(0, 0, 20, 10));
    cairo_destroy(context);
    cairo_surface_destroy(surface);
    using (var document = new Document(path)) {
      var copy = document.Pages[0].GetImage(document.Pages[0].MediaBox);
      Equal("255 0 0, 255 255 255", string.Join(" ", copy.Data.Take(3)) + ", " +
                                        string.Join(" ", copy.Data.Skip(copy.Data.Length - 3)));
    }
    File.Delete(path);
  }

  public static void Test() {
    using (var document = new Document()) {
      var page = MakePage(document);
      BitmapsAreFilled(page);
      BitmapsShowWhatImagesShow(page);
      AnnotationsOfEachKindAreDrawn();
      CopiesKeepTheirProcedures(page);
      PlatesCountAsTheyAreWhenTheyAreUsed(page);
      SurfacesMayKeepDrawings(page);
    }
  }
}
