// Pictures that a program puts on a page, takes out again and saves.
using System;
using System.IO;
using System.Linq;
using System.Runtime.InteropServices;
using Kestrion.Vxkl;
using Path = System.IO.Path;
using static Check;

static class Images {
  // Red and green above blue and white.
  static readonly byte[] bitmap = Convert.FromBase64String(
      "Qk1GAAAAAAAAADYAAAAoAAAAAgAAAAIAAAABABgAAAAAABAAAAAAAAAAAAAAAAAAAAAAAAAA/wAA////AAAAAP8A/wAAAA==");

  // `corpus` holds the files of other programs.
  public static void Test(string corpus) {
    PhotosAreWrittenInEachFormat(corpus + "/jpeg-baseline.jpg");
    string file = Path.GetTempFileName(), picture = Path.GetTempFileName();
    using (var document = new Document()) {
      var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 20, 20));
      page.Content.AddElement(new Image(new MemoryStream(bitmap)) { Matrix = new Matrix(20, 0, 0, 20, 0, 0) });
      page.UpdateContent();
      document.Save(file);
    }
    using (var document = new Document(file)) {
      var image = (Image)document.Pages[0].Content.Elements.Single();
      Equal("255 0 0 0 255 0 0 0 255 255 255 255", string.Join(" ", image.Data));
      Equal("0 0 255 0 255 0 0 0 255 0 0 255 255 255 0 0", string.Join(" ", Pixels(image, 8)));
      Equal("LibraryException: Unsupported image (stride (-8) cannot be less than row bytes (6))",
            ErrorOf(() => image.CopyPixels(new IntPtr(1), -8)));

      var pages = new ImageCollection(image);
      pages.Append(new Image(new MemoryStream(bitmap)));
      pages.Save(picture, ImageType.TIFF, new ImageSaveParams { Compression = ImageCompression.None });
      Equal("2 2", string.Join(" ", new ImageCollection(picture).Images.Select(each => each.Width)));
      Equal("LibraryException: A multiple set of images can only be saved to an image type of TIFF.",
            ErrorOf(() => pages.Save(picture, ImageType.PNG)));
    }
    File.Delete(file);
    File.Delete(picture);
  }

  // How far the colors are apart, on average, as a page shows them.
  static double Distance(Image a, Image b) {
    var looks = new[] { a, b }.Select(image => {
      using (var document = new Document()) {
        var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, image.Width, image.Height));
        image.Matrix = new Matrix(image.Width, 0, 0, image.Height, 0, 0);
        page.Content.AddElement(image);
        page.UpdateContent();
        return page.GetImage(page.MediaBox).Data;
      }
    }).ToList();
    Equal(looks[0].Length, looks[1].Length);
    return looks[0].Zip(looks[1], (x, y) => Math.Abs(x - y)).Average();
  }

  static void PhotosAreWrittenInEachFormat(string path) {
    var file = Path.GetTempFileName();
    using (var document = new Document()) {
      var photo = new Image(path, document);
      photo.Save(file, ImageType.JPEG, new ImageSaveParams { JPEGQuality = 95 });
      Equal(true, Distance(photo, new Image(file)) < 4);
      photo.Save(file, ImageType.PNG);
      Equal(0.0, Distance(photo, new Image(file)));
      photo.Save(file, ImageType.GIF);
      Equal(true, Distance(photo, new Image(file)) < 16);  // of 247 fixed colors

      // Black and white: the lower the threshold, the fewer are black.
      var gray = photo.ColorConvert(document, ColorProfile.GG22, RenderIntent.RelativeColorimetric, false);
      Func<byte, int> white = threshold => {
        gray.Save(file, ImageType.TIFF, new ImageSaveParams { Compression = ImageCompression.CCITTG4, MonochromeThreshold = threshold });
        return new Image(file).Data.Sum(samples => Convert.ToString(samples, 2).Count(bit => bit == '1'));
      };
      int most = white(64), some = white(128), few = white(192);
      Equal(true, most > some && some > few && few > 0);
    }
    File.Delete(file);
  }

  static byte[] Pixels(Image image, int stride) {
    var pixels = new byte[image.Height * stride];
    var pinned = GCHandle.Alloc(pixels, GCHandleType.Pinned);
    image.CopyPixels(pinned.AddrOfPinnedObject(), stride);
    pinned.Free();
    return pixels;
  }
}
