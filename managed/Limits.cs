using System;

namespace Kestrion.Vxkl {

// Arguments that could never work. The native library stores some of them as they are, and nothing would come of them.
// The interface files name these members: LIMITED(Share, FIELD, float, Opacity).
static class Limits {
  static T Accept<T>(T value, bool isGood, string rule) {
    if (isGood) return value;
    var given = value is string ? "\"" + value + "\"" : value.ToString();
    throw new LibraryException(rule + ", but is " + given + ".", EngineError.BadArgument);
  }

  public static double Share(double value, string name) {
    return Accept(value, value >= 0 && value <= 1, name + " must be from 0 to 1");
  }
  public static float Share(float value, string name) { return (float)Share((double)value, name); }

  public static double Positive(double value, string name) { return Accept(value, value > 0, name + " must be above 0"); }
  public static float Positive(float value, string name) { return (float)Positive((double)value, name); }
  public static double NotNegative(double value, string name) {
    return Accept(value, value >= 0, name + " must not be negative");
  }
  public static short Digit(short value, string name) {
    return Accept(value, value >= 0 && value <= 9, name + " must be from 0 to 9");
  }

  public static int Style(LineCap value, string name) {
    return (int)Accept(value, value >= LineCap.Butt && value <= LineCap.Square, name + " must be one of the line caps");
  }
  public static int Style(LineJoin value, string name) {
    return (int)Accept(value, value >= LineJoin.Miter && value <= LineJoin.Bevel, name + " must be one of the line joins");
  }

  public static int Style(BlendMode value, string name) {
    return (int)Accept(value, value >= BlendMode.Compatible && value < BlendMode.Other,
                       name + " must be one of the blend modes that have a name");
  }

  public static int Flags(SaveFlags flags) {
    const SaveFlags all = SaveFlags.Full | SaveFlags.Copy | SaveFlags.Linearized | SaveFlags.SkipFontPreparation |
                          SaveFlags.CloseAfterSave | SaveFlags.KeepDates | SaveFlags.Compressed | SaveFlags.Uncompressed;
    return (int)Accept(flags, (flags & ~all) == 0, "Flags must be some of SaveFlags");
  }

  public static Rect Area(Rect box, string name) {
    return Accept(Native.Required(box, name), Math.Abs(box.Width * box.Height) > 0, "The box of a page must have an area");
  }

  public static void Target(Rect pixels) { Accept(pixels, !pixels.IsEmpty(), "DestRect must have an area"); }

  public static int FirstPage(int page) { return Accept(page, page >= 0, "The first page must be 0 or above"); }

  public static int LastPage(int first, int page) {
    bool isName = page == PagePosition.Last || page == PagePosition.All;
    return Accept(page, page >= first || isName, "The last page must not come before the first, " + first);
  }

  public static string Subtype(string subtype) {
    return Accept(subtype, subtype != "", "The subtype of an annotation must be a name, such as \"Stamp\"");
  }

  public static string Function(string name) {
    return Accept(name, name == "Identity" || name == "Default", "The name must be Identity or Default");
  }

  public static string ColorSpace(string name) {
    var names = new[] { "DeviceGray", "DeviceRGB", "DeviceCMYK", "DeviceRGBA", "Lab", "LabA" };
    return Accept(name, Array.IndexOf(names, name) >= 0, "The name must be one of " + string.Join(", ", names));
  }

  // Without a password a document is not protected, although it may look so.
  public static string Passwords(string owner, string user) {
    if (string.IsNullOrEmpty(owner) && string.IsNullOrEmpty(user)) {
      throw new LibraryException("Without a password, nothing is protected: everybody would open the document with all " +
                                 "rights. Give a password of the owner, for whoever may do everything; without one for " +
                                 "the user, everybody else can read the document, with the permissions given.",
                                 EngineError.BadArgument);
    }
    return owner;
  }
}

}
