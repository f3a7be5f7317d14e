using System.Linq;

namespace Kestrion.Vxkl {

public partial class Color {
  // They have the same components in the same color space, or are the same pattern.
  internal override bool IsSame(NativeObject other) {
    var color = other as Color;
    return color != null && Value.SequenceEqual(color.Value) &&
           Space.Equals(color.Space) && Equals(Pattern, color.Pattern);
  }

  /// <summary>A number that all share that are equal to it.</summary>
  public override int GetHashCode() { return Value.FirstOrDefault().GetHashCode(); }
}

}
