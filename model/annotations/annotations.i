%{
#include "annotations/free_text.h"
#include "annotations/link.h"
#include "annotations/redaction.h"
#include "annotations/shapes.h"
#include "annotations/text_markup.h"
#include "content/form.h"
%}

%define APPEARANCE
  /// A new form that shows the annotation as it is now: set it as `NormalAppearance`. Null when its border cannot be
  /// drawn.
  std::unique_ptr<CForm> GenerateAppearance() const;
%enddef
%define APPEARANCE_OF_LINES
  /// A new form that shows the annotation as it is now: set it as `NormalAppearance`. Null when its border cannot be
  /// drawn. `Rect` becomes the box around what the form draws, in which the old look would be squeezed: set `Rect` back if
  /// you do not take the new one.
  std::unique_ptr<CForm> GenerateAppearance() const;
%enddef
%define BORDER
  /// How wide its line is, in points.
  PROPERTY(double, Width)
  /// One of the texts in `BorderStyle`. Dashed lines are drawn so, all others solid.
  PROPERTY(WString, Style)
  /// Lengths of dashes and gaps in turn. They count for a dashed line only.
  PROPERTY(std::vector<double>, DashPattern)
%enddef

LIMITED_TEXT(Subtype, subtype)
/// A note, mark or link on a page. Everything is read from the document and written to it at once. How it looks is a
/// form, `NormalAppearance`, which changes only when you set it.
EXPORT(Annotation)
class CAnnotation {
 public:
  /// A new one of any subtype on the page, on top of the others or at that number, counted from 0. Page pictures and prints
  /// show it once it has a `NormalAppearance`.
  CAnnotation(CPage& page, WString subtype, CRect const& rect);
  CAnnotation(CPage& page, WString subtype, CRect const& rect, int32_t position);
  virtual ~CAnnotation();
  /// What it is, such as "Highlight".
  READ_ONLY(WString, Subtype)
  /// Where it is, in the space of the page.
  PROPERTY(CRect, Rect)
  /// Its text, or what describes it.
  PROPERTY(WString, Contents)
  /// Who made it, as a rule.
  PROPERTY(WString, Title)
  /// Whether it is shown and printed, and whether users may change it.
  PROPERTY(AnnotationFlags, Flags)
  /// Of its line or mark; a device color. Black when the document does not say.
  PROPERTY(CColor, Color)
  /// What it is filled with; null for nothing. RGB only.
  PROPERTY_OF(std::unique_ptr<CColor>, CColor const *, InteriorColor)
  /// From 0 to 1. Links, widgets and the like are always opaque.
  PROPERTY(double, Opacity)
  /// The layers that show and hide it; null for none.
  PROPERTY_OF(std::unique_ptr<COptionalContentMembershipDict>, COptionalContentMembershipDict const *,
              OptionalContentMembershipDict)
  /// Whether the layers that the context shows let it be seen.
  bool IsCurrentlyVisible(COptionalContentContext const& context) const;
  /// How it looks; null when the document does not say, or for several states. That of a form field shows its value, also
  /// where the document has only that. Null removes it. What a new form draws shows where it lies within `Rect`, in the space
  /// of the page. Others are fitted into it.
  PROPERTY_OF(std::unique_ptr<CForm>, CForm const *, NormalAppearance)
  /// A new form that shows the annotation as it is now: set it as `NormalAppearance`. Null for kinds without a class of
  /// their own, and for what `new Annotation` made: get that from the page first. Null for a `Redaction`, too, which has its
  /// look from the start.
  std::unique_ptr<CForm> GenerateAppearance() const;
  /// Whether its text has styles of its own.
  bool HasRichTextData() const;
  /// The oldest version of PDF that knows all it has, such as 1.4. Setting it removes what that version does not know.
  PROPERTY(double, AnnotationFeatureLevel)
  /// Its dictionary in the file, for entries that have no member here.
  READ_ONLY(CPDFDict, PDFDict)
  EQUALITY(CAnnotation, PDFDict.GetHashCode())
  WString ToString() const;
};

/// A straight line.
EXPORT(LineAnnotation)
class CLineAnnotation : public CAnnotation {
 public:
  /// A new one on the page, on top of the others or at that number, counted from 0. Page pictures and prints show it once
  /// `mark.NormalAppearance = mark.GenerateAppearance()` is set.
  CLineAnnotation(CPage& page, CRect const& rect, CPoint const& startPoint, CPoint const& endPoint);
  CLineAnnotation(CPage& page, CRect const& rect, CPoint const& startPoint, CPoint const& endPoint, int32_t index);
  ~CLineAnnotation();
  /// Where it starts.
  PROPERTY(CPoint, StartPoint)
  /// Where it ends.
  PROPERTY(CPoint, EndPoint)
  /// What is drawn at its start.
  PROPERTY(LineEndingStyle, StartPointEndingStyle)
  /// What is drawn at its end.
  PROPERTY(LineEndingStyle, EndPointEndingStyle)
  BORDER
  APPEARANCE_OF_LINES
};

/// An ellipse in its rectangle.
EXPORT(CircleAnnotation)
class CCircleAnnotation : public CAnnotation {
 public:
  /// A new one on the page, on top of the others or at that number, counted from 0. Page pictures and prints show it once
  /// `mark.NormalAppearance = mark.GenerateAppearance()` is set.
  CCircleAnnotation(CPage& page, CRect const& rect);
  CCircleAnnotation(CPage& page, CRect const& rect, int32_t index);
  ~CCircleAnnotation();
  BORDER
  APPEARANCE
};

/// A rectangle.
EXPORT(SquareAnnotation)
class CSquareAnnotation : public CAnnotation {
 public:
  /// A new one on the page, on top of the others or at that number, counted from 0. Page pictures and prints show it once
  /// `mark.NormalAppearance = mark.GenerateAppearance()` is set.
  CSquareAnnotation(CPage& page, CRect const& rect);
  CSquareAnnotation(CPage& page, CRect const& rect, int32_t index);
  ~CSquareAnnotation();
  BORDER
  APPEARANCE
};

/// Straight lines from point to point.
EXPORT(PolyLineAnnotation)
class CPolyLineAnnotation : public CAnnotation {
 public:
  /// A new one through two points at least, on top of the others or at that number, counted from 0. Page pictures and prints
  /// show it once `mark.NormalAppearance = mark.GenerateAppearance()` is set.
  CPolyLineAnnotation(CPage& page, CRect const& rect, std::vector<CPoint> const& vertices);
  CPolyLineAnnotation(CPage& page, CRect const& rect, std::vector<CPoint> const& vertices, int32_t index);
  ~CPolyLineAnnotation();
  /// Its points. Throws when the document has none.
  PROPERTY(std::vector<CPoint>, Vertices)
  /// What is drawn at its start.
  PROPERTY(LineEndingStyle, StartPointEndingStyle)
  /// What is drawn at its end.
  PROPERTY(LineEndingStyle, EndPointEndingStyle)
  BORDER
  APPEARANCE_OF_LINES
};

/// An area with straight sides.
EXPORT(PolygonAnnotation)
class CPolygonAnnotation : public CAnnotation {
 public:
  /// A new one with two corners at least, on top of the others or at that number, counted from 0. Page pictures and prints
  /// show it once `mark.NormalAppearance = mark.GenerateAppearance()` is set.
  CPolygonAnnotation(CPage& page, CRect const& rect, std::vector<CPoint> const& vertices);
  CPolygonAnnotation(CPage& page, CRect const& rect, std::vector<CPoint> const& vertices, int32_t index);
  ~CPolygonAnnotation();
  /// Its corners. Throws when the document has none.
  PROPERTY(std::vector<CPoint>, Vertices)
  BORDER
  APPEARANCE_OF_LINES
};

/// Lines drawn by hand.
EXPORT(InkAnnotation)
class CInkAnnotation : public CAnnotation {
 public:
  /// A new one without lines, on top of the others or at that number, counted from 0. Page pictures and prints show it once
  /// `mark.NormalAppearance = mark.GenerateAppearance()` is set.
  CInkAnnotation(CPage& page, CRect const& rect);
  CInkAnnotation(CPage& page, CRect const& rect, int32_t position);
  ~CInkAnnotation();
  /// How many lines it has.
  READ_ONLY(int32_t, NumScribbles)
  /// The points of the line with that number, counted from 0; null when there is none.
  std::unique_ptr<std::vector<CPoint>> GetScribble(int32_t index) const;
  /// Adds a line through these points.
  void AddScribble(std::vector<CPoint> const& points);
  /// Removes the line with that number. Nothing when there is none.
  void RemoveScribble(int32_t index);
  BORDER
  APPEARANCE_OF_LINES
};

/// An area that does something when it is clicked.
EXPORT(LinkAnnotation)
class CLinkAnnotation : public CAnnotation {
 public:
  /// A new one on the page, on top of the others or at that number, counted from 0. Viewers may draw a black frame around
  /// it: `Width = 0` removes it.
  CLinkAnnotation(CPage& page, CRect const& rect);
  CLinkAnnotation(CPage& page, CRect const& rect, int32_t index);
  ~CLinkAnnotation();
  /// What happens on a click; null when the link has a `Destination` instead, or does nothing. Setting it removes the
  /// destination.
  PROPERTY_OF(std::unique_ptr<CAction>, CAction *, Action)
  /// The place that the link leads to; null when it has an `Action` instead, also one that goes to a place, or leads
  /// nowhere. Setting it stores a copy and removes the action. Throws when the document names a place that it does not
  /// have.
  PROPERTY_OF(std::unique_ptr<CViewDestination>, CViewDestination *, Destination)
  /// How it looks while the mouse is down.
  PROPERTY(LinkHighlightMode, Highlight)
  /// Puts a copy on a page, which may be of another document, in the same place or with its lower left corner at the
  /// point. Throws when one of the documents does not allow that. A link to a page of the old document leads nowhere in
  /// the new one.
  std::unique_ptr<CLinkAnnotation> CopyTo(CPage& page);
  std::unique_ptr<CLinkAnnotation> CopyTo(CPage& page, CPoint& point);
  BORDER
  APPEARANCE
};

/// A mark on text.
EXPORT(TextMarkupAnnotation)
class CTextMarkupAnnotation : public CAnnotation {
 public:
  ~CTextMarkupAnnotation();
  /// Around each stretch of the text. There must be one at least.
  PROPERTY(std::vector<CQuad>, Quads)
  /// The text that is marked. What stands on different lines, or in different quads, is parted by line ends, or else by
  /// blanks.
  WString GetAnnotatedText(bool separateLines);

 private:
  CTextMarkupAnnotation();
};

/// Text marked as with a pen, so that it stays readable.
EXPORT(HighlightAnnotation)
class CHighlightAnnotation : public CTextMarkupAnnotation {
 public:
  /// A new one, yellow, on top of the others or at that number, counted from 0. Page pictures and prints show it once
  /// `mark.NormalAppearance = mark.GenerateAppearance()` is set.
  CHighlightAnnotation(CPage& page, std::vector<CQuad> const& quads);
  CHighlightAnnotation(CPage& page, int32_t index, std::vector<CQuad> const& quads);
  ~CHighlightAnnotation();
  APPEARANCE
};

/// Underlined text.
EXPORT(UnderlineAnnotation)
class CUnderlineAnnotation : public CTextMarkupAnnotation {
 public:
  /// A new one, green, on top of the others or at that number, counted from 0. Page pictures and prints show it once
  /// `mark.NormalAppearance = mark.GenerateAppearance()` is set.
  CUnderlineAnnotation(CPage& page, std::vector<CQuad> const& quads);
  CUnderlineAnnotation(CPage& page, int32_t index, std::vector<CQuad> const& quads);
  ~CUnderlineAnnotation();
  APPEARANCE
};

/// Text on the page, in a box. What does not fit into `Rect` is cut: make that larger before `GenerateAppearance`, which
/// takes a smaller size only where you have set none, and not less than half. It draws the line of a callout, too.
EXPORT(FreeTextAnnotation)
class CFreeTextAnnotation : public CAnnotation {
 public:
  /// A new one, yellow, on top of the others or at that number, counted from 0. How its text is set is told as in page
  /// content, such as "0 g /Helv 12 Tf". Page pictures and prints show it once
  /// `mark.NormalAppearance = mark.GenerateAppearance()` is set.
  CFreeTextAnnotation(CPage& page, CRect const& rect, WString const& defaultAppearance);
  CFreeTextAnnotation(CPage& page, CRect const& rect, WString const& defaultAppearance, int32_t index);
  ~CFreeTextAnnotation();
  /// The color of the background.
  PROPERTY(CColor, Color)
  /// What other programs go by when they write the text anew. It changes the font, size and color here only until one of
  /// them has been read or set.
  PROPERTY(WString, DefaultAppearance)
  /// The name of the font that `GenerateAppearance` takes; at first that of the present look. Kept in this object only,
  /// until you set `NormalAppearance` to what `GenerateAppearance` answers.
  PROPERTY(WString, FontFace)
  /// The size of letters that `GenerateAppearance` takes, in points; at first that of the present look. Kept as `FontFace`.
  PROPERTY(double, FontSize)
  /// The color of letters that `GenerateAppearance` takes; at first that of the present look. Kept as `FontFace`.
  PROPERTY(CColor, TextColor)
  /// Where the lines of its text stand.
  PROPERTY(TextAlign, Quadding)
  BORDER
  APPEARANCE
};

/// A mark over what is to be removed from a page: `Document.ApplyRedactions` does that.
EXPORT(Redaction)
class CRedaction : public CAnnotation {
 public:
  /// A new one on the page, on top of the others. The colors are device colors: `internalColor` is that of the areas
  /// once redacted, `borderColor` and `fillColor` those of the mark, `textColor` that of the text that will stand there.
  /// Throws when the machine does not have the font.
  CRedaction(CPage& page, std::vector<CQuad> const& quads, CColor const& internalColor = CColor(0.0),
             bool fillRedacted = true, bool drawBorder = true, CColor const& borderColor = CColor(0.0),
             bool fillNormal = false, CColor const& fillColor = CColor(1.0), double fillOpacity = 0,
             WString overlayText = {}, CColor const& textColor = CColor(1.0), WString fontFace = u"Helvetica",
             double fontSize = 12, bool repeat = false, bool scaleToFit = false);
  CRedaction(CPage& page, std::vector<CQuad> const& quads, CFont overlayFont,
             CColor const& internalColor = CColor(0.0), bool fillRedacted = true, bool drawBorder = true,
             CColor const& borderColor = CColor(0.0), bool fillNormal = false, CColor const& fillColor = CColor(1.0),
             double fillOpacity = 0, WString overlayText = {}, CColor const& textColor = CColor(1.0),
             double fontSize = 12, bool repeat = false, bool scaleToFit = false);
  ~CRedaction();
  /// What is to be removed, such as the quads of a word. Nothing for an empty list.
  PROPERTY(std::vector<CQuad>, Quads)
  /// Of the areas once they are redacted, if `FillRedacted` says so. Device colors only, as all colors here.
  PROPERTY(CColor, InternalColor)
  /// Whether the areas are filled once they are redacted. Else what lies beneath the page's content shows.
  PROPERTY(bool, FillRedacted)
  /// Of the mark's border, if `DrawBorder` says so.
  PROPERTY(CColor, BorderColor)
  /// Whether the mark has a border.
  PROPERTY(bool, DrawBorder)
  /// Of the inside of the mark, if `FillNormal` says so. `SetFillColor` changes it.
  READ_ONLY(CColor, FillColor)
  /// Of the inside of the mark, from 0 to 1. `SetFillColor` changes it.
  READ_ONLY(double, FillOpacity)
  /// Sets `FillColor` and `FillOpacity`.
  void SetFillColor(CColor color, double opacity);
  /// Whether the mark is filled.
  PROPERTY(bool, FillNormal)
  /// What is written over each area once it is redacted.
  PROPERTY(WString, OverlayText)
  /// The color of `OverlayText`; white at first, which shows only while `FillRedacted` is set.
  PROPERTY(CColor, TextColor)
  /// The name of the font of `OverlayText`. Setting it takes the place of `OverlayFont`. Throws when the machine does
  /// not have it.
  PROPERTY(WString, FontFace)
  /// The font of `OverlayText`; null as long as none was set. Setting it takes the place of `FontFace`.
  PROPERTY_OF(std::unique_ptr<CFont>, CFont, OverlayFont)
  /// The size of `OverlayText`, in points.
  PROPERTY(double, FontSize)
  /// Where the lines of `OverlayText` stand.
  PROPERTY(TextAlign, Align)
  /// Whether `OverlayText` is repeated until it fills the area.
  PROPERTY(bool, Repeat)
  /// Whether `OverlayText` is as large as fits, whatever `FontSize` says.
  PROPERTY(bool, ScaleToFit)
  /// A note about the mark, besides its `Contents`.
  PROPERTY(WString, Note)
  /// The number of its page, counted from 0. Setting it does nothing: the mark stays on its page.
  PROPERTY(int32_t, PageNo)
};
