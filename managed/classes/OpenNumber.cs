namespace Kestrion.Vxkl {

// A number that a destination may leave open, which the native library writes as negative infinity.
static class OpenNumber {
  public static double? Read(double number) { return double.IsNegativeInfinity(number) ? (double?)null : number; }
  public static double Written(double? number) { return number ?? double.NegativeInfinity; }

  public static Rect Sides(double? left, double? top, double? right, double? bottom) {
    var sides = new Rect();
    sides.Left_set(Written(left));
    sides.Top_set(Written(top));
    sides.Right_set(Written(right));
    sides.Bottom_set(Written(bottom));
    return sides;
  }
}

}
