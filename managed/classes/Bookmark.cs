using System.Collections.Generic;

namespace Kestrion.Vxkl {

public partial class Bookmark {
  /// <summary>The bookmarks directly below this one, in their order. Each may be disposed of or taken out during a
  /// foreach.</summary>
  public IEnumerable<Bookmark> Children {
    get {
      for (Bookmark child = FirstChild, next; child != null; child = next) {
        next = child.Next;
        yield return child;
      }
    }
  }
}

}
