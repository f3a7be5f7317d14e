using System.Collections.Generic;

namespace Kestrion.Vxkl {

public partial class Bookmark {
  /// <summary>Those directly below, in their order.</summary>
  public IEnumerable<Bookmark> Children {
    get {
      for (var child = FirstChild; child != null; child = child.Next) yield return child;
    }
  }
}

}
