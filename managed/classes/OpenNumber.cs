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

  // Those that a place in another file has. The native library reads all others as 0.
  public static Rect KnownSides(string fitType, Rect sides) {
    bool isRectangle = fitType == FitType.FitR, isPoint = fitType == FitType.XYZ;
    bool hasLeft = isRectangle || isPoint || fitType == FitType.FitV || fitType == FitType.FitBV;
    bool hasTop = isRectangle || isPoint || fitType == FitType.FitH || fitType == FitType.FitBH;
    return Sides(fitType, hasLeft ? Read(sides.Left) : null, hasTop ? Read(sides.Top) : null,
                 isRectangle ? Read(sides.Right) : null, isRectangle ? Read(sides.Bottom) : null);
  }
}

}
