namespace Kestrion.Vxkl {

public partial class Text {
  /// <summary>Adds a run of glyphs by their numbers in a TrueType font, before the run with the number
  /// <paramref name="index"/>. <paramref name="uniText"/> tells the characters that they stand for. Both have two bytes for
  /// each glyph, the high one first.</summary>
  public void AddGlyphs(byte[] glyphIDs, byte[] uniText, Font font, GraphicState graphicState, TextState textState,
                        Matrix matrix, int flags, int index = 0) {
    AddGlyphs(Native.Required(glyphIDs, nameof(glyphIDs)), glyphIDs.Length, Native.Required(uniText, nameof(uniText)),
              uniText.Length, font, graphicState, textState, matrix, flags, index);
  }
}

}
