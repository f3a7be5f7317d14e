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
      CopiesKeepTheirProcedures(page);
      PlatesCountAsTheyAreWhenTheyAreUsed(page);
      SurfacesMayKeepDrawings(page);
    }
  }
}
