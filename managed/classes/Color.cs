using System.Linq;

namespace Kestrion.Vxkl {

public partial class Color {
  /// <summary>Whether both have the same components in the same colour space, or are the same pattern.</summary>
  public override bool Equals(object other) {
    var color = other as Color;
    return ReferenceEquals(this, color) || color != null && Value.SequenceEqual(color.Value) &&
           Space.Equals(color.Space) && Equals(Pattern, color.Pattern);
  }

  /// <inheritdoc/>
  public override int GetHashCode() { return Value.FirstOrDefault().GetHashCode(); }
}

}
