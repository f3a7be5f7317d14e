using System;
using System.Collections.Generic;
using System.Runtime.InteropServices;

namespace Kestrion.Vxkl {

public partial class Image {
  // A locked bitmap as System.Drawing has it, which exists on Windows only.
  [StructLayout(LayoutKind.Sequential)]
  struct LockedBitmap {
    internal int Width, Height, Stride, Format;
    internal IntPtr Pixels;
  }

  /// <summary>Copies the image into a bitmap with as many rows, the top one first. Gray images and those with a
  /// <see cref="Palette"/> keep their 1, 4 or 8 bits for each pixel; all others have three bytes for it: blue, green and
  /// red.</summary>
  /// <param name="pixels">The address of the top row of the bitmap.</param>
  /// <param name="stride">The bytes from one row to the next.</param>
  public void CopyPixels(IntPtr pixels, int stride) {
    var bitmap = new LockedBitmap { Height = Height, Stride = stride, Pixels = pixels };
    var pinned = GCHandle.Alloc(bitmap, GCHandleType.Pinned);
    try {
      InternalGetData(pinned.AddrOfPinnedObject());
    } finally {
      pinned.Free();
    }
  }

  /// <summary>The palette of the image, with a byte for each component of each color; null for an image without one.</summary>
  public byte[] Palette {
    [return: System.Diagnostics.CodeAnalysis.MaybeNull] get {
      return internalGetNumColorSpaceComps() > 0 ? internalGetColorSpaceTable() : null;
    }
  }
}

public partial class ImageCollection {
  /// <summary>The images, counted from 0.</summary>
  public IReadOnlyList<Image> Images { get { return new ItemList<Image>(() => Count, GetImage); } }
}

}
