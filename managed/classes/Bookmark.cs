using System.Collections.Generic;

namespace Kestrion.Vxkl {

public partial class Bookmark {
  /// <summary>Those directly below, in their order. Each may be disposed or taken out on the way.</summary>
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
