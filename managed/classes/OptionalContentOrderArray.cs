using System.Collections.Generic;

namespace Kestrion.Vxkl {

public partial class OptionalContentOrderArray {
  /// <summary>Groups and further arrays, in their order; null for what is neither. A foreach throws when some come or go
  /// on the way.</summary>
  public IReadOnlyList<OptionalContentOrderNode> Items {
    get { return new ItemList<OptionalContentOrderNode>(() => Length, Get); }
  }
}

}
