namespace Kestrion.Vxkl {

// A number that a destination may leave open, which the native library writes as negative infinity.
static class OpenNumber {
  public static double? Read(double number) { return double.IsNegativeInfinity(number) ? (double?)null : number; }
  public static double Written(double? number) { return number ?? double.NegativeInfinity; }

  // Of a destination. Each counts for its opposite, too, except for those of a rectangle.
  public static Rect Sides(string fitType, double? left, double? top, double? right, double? bottom) {
    var isRectangle = fitType == FitType.FitR;
    var sides = new Rect();
    sides.Left_set(Written(isRectangle ? left : left ?? right));
    sides.Top_set(Written(isRectangle ? top : top ?? bottom));
    sides.Right_set(Written(isRectangle ? right : right ?? left));
    sides.Bottom_set(Written(isRectangle ? bottom : bottom ?? top));
    return sides;
  }
}

}
