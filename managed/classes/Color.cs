using System.Linq;

namespace Kestrion.Vxkl {

public partial class Color {
  // They have the same components in the same color space, or are the same pattern.
  internal override bool IsSame(NativeObject other) {
    var color = other as Color;
    if (color == null || !Value.SequenceEqual(color.Value) || !Equals(Pattern, color.Pattern)) return false;
    bool hasOwnColors = Pattern != null && Value.Count == 0;
    return hasOwnColors || Space.Equals(color.Space);
  }

  /// <summary>A number that equal objects share.</summary>
  public override int GetHashCode() { return Value.FirstOrDefault().GetHashCode(); }
}

}
