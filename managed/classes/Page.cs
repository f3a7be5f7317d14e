using System;
using System.Collections.Generic;
using System.IO;
using System.Runtime.InteropServices;

namespace Kestrion.Vxkl {

/// <summary>A bitmap in the caller's memory.</summary>
[StructLayout(LayoutKind.Sequential)]
public struct BitmapDescription {
  /// <summary>The width, in pixels.</summary>
  public int Width;
  /// <summary>The height, in pixels.</summary>
  public int Height;
  /// <summary>The bytes from one row to the next: those of its pixels, filled up to a multiple of 4. Other numbers are
  /// refused.</summary>
  public int Stride;
  /// <summary>The meaning of the bytes of a pixel.</summary>
  public PixelFormat PixelFormat;
  /// <summary>The address of the top row.</summary>
  public IntPtr Pixels;
}

public partial class Page {
  bool hasWeighed;

  /// <summary>The content of the page. Changes in it show once <c>UpdateContent</c> has written them. Reading it throws
  /// when the document forbids both copying and changes.</summary>
  public Content Content {
    get {
      var content = Content_get();
      if (!hasWeighed) content.Weigh(1 << 18);  // more or less, and once for who asks again and again
      hasWeighed = true;
      return content;
    }
  }

  /// <summary>The annotations, the lowest first. A foreach throws when one is added or removed during it. A damaged entry is
  /// null at its index, and a foreach leaves it out.</summary>
  public IReadOnlyList<Annotation> Annotations {
    get { return new ItemList<Annotation>(() => NumAnnotations, GetAnnotation, skipsNull: true); }
  }

  /// <summary>Draws the page into a bitmap; <see cref="DrawParams.DestRect"/> has no effect. A bitmap with alpha is cleared
  /// first. Others keep what lies beneath the page, unless <see cref="DrawFlags.ClearToPaper"/> is set.</summary>
  /// <param name="bitmap">The bitmap to draw into.</param>
  /// <param name="parameters">What is drawn, and how.</param>
  public void DrawContents(BitmapDescription bitmap, DrawParams parameters) { DrawContentsInternal(bitmap, parameters); }

  /// <summary>Draws a part of the page into a bitmap without alpha, through a matrix.</summary>
  /// <param name="bitmap">The bitmap to draw into.</param>
  /// <param name="matrix">The matrix from the page to the pixels.</param>
  /// <param name="part">The part of the page, before its rotation; empty for all of it.</param>
  public void DrawContents(BitmapDescription bitmap, Matrix matrix, Rect part) {
    DrawContentsInternal(bitmap, matrix, part);
  }

  /// <summary>Draws the page onto a surface of the Cairo library, a <c>cairo_t</c>.</summary>
  /// <param name="surface">The address of the <c>cairo_t</c>.</param>
  /// <param name="parameters">What is drawn, and how.</param>
  public void DrawContents(IntPtr surface, DrawParams parameters) { DrawContentsInternal(surface, parameters); }

  /// <summary>Draws a part of the page onto a surface of the Cairo library, a <c>cairo_t</c>, through a matrix.</summary>
  /// <param name="surface">The address of the <c>cairo_t</c>.</param>
  /// <param name="matrix">The matrix from the page to the pixels.</param>
  /// <param name="part">The part of the page, before its rotation; empty for all of it.</param>
  public void DrawContents(IntPtr surface, Matrix matrix, Rect part) { DrawContentsInternal(surface, matrix, part); }

  /// <summary>Draws a part of the page into a bitmap that is as large as <see cref="CalculateBufferDimension"/> says, in RGB
  /// or gray.</summary>
  /// <param name="bitmap">The bitmap to draw into.</param>
  /// <param name="rect">The part of the page, before its rotation; empty for what viewers show.</param>
  /// <param name="parameters">What is drawn, and how.</param>
  /// <param name="progress">A procedure that follows the progress; null for none.</param>
  public void DrawContents(BitmapDescription bitmap, Rect rect, PageImageParams parameters,
                           RenderProgressProc progress = null) {
    DrawContentsToCSharpBitmap(bitmap, rect, parameters, progress);
  }

  // The native side reads as many.
  static IntPtr[] OneForEach(IReadOnlyList<SeparationColorSpace> separations, IntPtr[] plates) {
    if (Native.Required(plates, nameof(plates)).Length >= separations.Count) return plates;
    throw new ArgumentException("There must be a buffer for each of the inks.", nameof(plates));
  }
}

public partial class DrawParams {
  /// <summary>Creates a copy that can be changed on its own.</summary>
  /// <param name="other">The settings to copy.</param>
  public DrawParams(DrawParams other) : this((NativeObject)Native.Required(other, nameof(other))) {
    CancelProc = other.CancelProc;
    ProgressProc = other.ProgressProc;
  }
}

public partial class SeparationPlate {
  sealed class StreamTarget : BaseOutputNozzle {
    readonly Stream stream;
    public StreamTarget(Stream stream) { this.stream = Native.Required(stream, "target"); }
    public override void write(ByteVector bytes) {
      var block = bytes.ToArray();
      stream.Write(block, 0, block.Length);
      stream.Flush();  // callers may never dispose of it
    }
  }
  readonly BaseOutputNozzle target;  // must live as long as any copy of the plate: SeparationParams keep the plate

  /// <summary>Creates a plate for an ink that a page lists, and writes its PostScript file to a stream.</summary>
  /// <param name="ink">One of the inks that <see cref="Page.ListInks()"/> returns.</param>
  /// <param name="target">The stream that gets the file.</param>
  public SeparationPlate(Ink ink, Stream target) : this(ink) {
    this.target = new StreamTarget(target);
    this.target.LeaveToCollector();
    AssignNozzleInternal(this.target);
  }
}

public partial class SeparationParams {
  IReadOnlyList<SeparationPlate> keptPlates;

  /// <summary>The plates, one for each ink.</summary>
  public IReadOnlyList<SeparationPlate> Plates {
    get { return keptPlates; }
    set {
      Plates_set(value);
      keptPlates = value;
    }
  }

  // What callers have changed in the plates since then counts, too.
  internal SeparationParams WithPlates() {
    Plates_set(keptPlates);
    return this;
  }
}

}
