namespace Kestrion.Vxkl {

public partial class Document {
  // What PDFObject.Document answers is another view of a document that somebody else has opened.
  internal bool IsView;

  /// <summary>Closes the document and its file. Pages and whatever else was obtained from it end with it, disposed of or
  /// not; changes that were not saved are lost.</summary>
  protected override void Dispose(bool disposing) {
    try {
      if (disposing && !IsView && !IsDisposed) DisposeChildren();
    } finally {
      base.Dispose(disposing);
    }
  }
}

}
