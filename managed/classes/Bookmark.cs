using System.Collections.Generic;

namespace Kestrion.Vxkl {

public partial class Bookmark {
  /// <summary>The bookmarks directly below this one, in their order. Each may be disposed of, moved or taken out during a
  /// foreach, which ends with the one that was the last when it began.</summary>
  public IEnumerable<Bookmark> Children {
    get {
      var last = LastChild;
      for (Bookmark child = FirstChild, next; child != null; child = next) {
        next = child.Equals(last) ? null : child.Next;
        yield return child;
      }
    }
  }
}

}
