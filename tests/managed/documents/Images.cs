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

  public static void Test() {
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

  static byte[] Pixels(Image image, int stride) {
    var pixels = new byte[image.Height * stride];
    var pinned = GCHandle.Alloc(pixels, GCHandleType.Pinned);
    image.CopyPixels(pinned.AddrOfPinnedObject(), stride);
    pinned.Free();
    return pixels;
  }
}
