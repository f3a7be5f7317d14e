using System.Collections.Generic;

namespace Kestrion.Vxkl {

public partial class OptionalContentOrderArray {
  /// <summary>Groups and further arrays, in their order; null for what is neither.</summary>
  public IEnumerable<OptionalContentOrderNode> Items {
    get {
      for (int i = 0; i < Length; i++) yield return Get(i);
    }
  }
}

}
