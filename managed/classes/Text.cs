namespace Kestrion.Vxkl {

public partial class Text {
  /// <summary>Adds a run of glyphs by their numbers in a TrueType font.</summary>
  /// <param name="glyphIDs">The numbers of the glyphs: two bytes for each, the high one first.</param>
  /// <param name="uniText">The characters that the glyphs stand for, as UTF-16: two bytes for each, the high one first.</param>
  /// <param name="font">The TrueType font with the glyphs.</param>
  /// <param name="graphicState">The colors and lines that it is painted with.</param>
  /// <param name="textState">How letters are set.</param>
  /// <param name="matrix">The place and scale of the run.</param>
  /// <param name="flags">Reserved: 0.</param>
  /// <param name="index">The number of the run that comes after it, counted from 0.</param>
  public void AddGlyphs(byte[] glyphIDs, byte[] uniText, Font font, GraphicState graphicState, TextState textState,
                        Matrix matrix, int flags, int index = 0) {
    AddGlyphs(Native.Required(glyphIDs, nameof(glyphIDs)), glyphIDs.Length, Native.Required(uniText, nameof(uniText)),
              uniText.Length, font, graphicState, textState, matrix, flags, index);
  }
}

}
