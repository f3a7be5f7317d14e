using System.Runtime.InteropServices;

namespace Kestrion.Vxkl {

public partial class WordFinder {
  /// <summary>Creates a finder for the words of a document, as people read them.</summary>
  /// <param name="document">The document with the words.</param>
  public WordFinder(Document document) : this(document, 0, null) {}

  // The words that it has found end with it, but not when the garbage collector ends it.
  internal override void EndOthers(HandleRef pointer) { VXKLPINVOKE.WordFinder_DisposeChildren(pointer); }
}

}
