using System.Collections.Generic;

namespace Kestrion.Vxkl {

public partial class OptionalContentOrderArray {
  /// <summary>The layers and further lists, in their order; null for what is neither. A foreach throws when one is added or
  /// removed during it.</summary>
  public IReadOnlyList<OptionalContentOrderNode> Items {
    get { return new ItemList<OptionalContentOrderNode>(() => Length, Get); }
  }
}

}
