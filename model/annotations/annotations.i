%{
#include "annotations/free_text.h"
#include "annotations/link.h"
#include "annotations/redaction.h"
#include "annotations/shapes.h"
#include "annotations/text_markup.h"
#include "content/form.h"
%}

%define APPEARANCE
  /// Draws the annotation as it is now. Returns a new form: set it as `NormalAppearance`. Null when the document
  /// describes its border wrongly.
  std::unique_ptr<CForm> GenerateAppearance() const;
%enddef
%define APPEARANCE_OF_TEXT_MARK
  /// Draws the annotation as it is now. Returns a new form: set it as `NormalAppearance`.
  std::unique_ptr<CForm> GenerateAppearance() const;
%enddef
%define APPEARANCE_OF_LINES
  /// Draws the annotation as it is now, and fits `Rect` to what it draws: set `Rect` back if you do not use the form,
  /// since the old appearance would be squeezed into it. Returns a new form: set it as `NormalAppearance`. Null when
  /// the document describes its border wrongly.
  std::unique_ptr<CForm> GenerateAppearance() const;
%enddef
%define BORDER
  /// The width of the line, in points. Most links without a frame say so in an older way, the entry "Border": their
  /// width reads as 1, and is 1 once `Style` or `DashPattern` was set.
  PROPERTY(double, Width)
  /// The style of the line: one of the texts in `BorderStyle`. Only dashed lines are drawn differently from solid ones.
  PROPERTY(WString, Style)
  /// The lengths of dashes and gaps in turn. They count for a dashed line only.
  PROPERTY(std::vector<double>, DashPattern)
%enddef

LIMITED_TEXT(Subtype, subtype)
/// A note, mark or link on a page. Everything is read from the document and written to it at once. The appearance of an
/// annotation is a form, `NormalAppearance`, which changes only when you set it.
EXPORT(Annotation)
class CAnnotation {
 public:
  /// Adds an annotation of any subtype to the page, on top of the others unless a position is given. Without a
  /// `NormalAppearance`, viewers show the notes and marks that they know as they like, and nothing for others.
  CAnnotation(CPage& page, WString subtype, CRect const& rect);
  CAnnotation(CPage& page, WString subtype, CRect const& rect, int32_t position);
  virtual ~CAnnotation();
  /// The kind of annotation, such as "Highlight".
  READ_ONLY(WString, Subtype)
  /// The place of the annotation, in the space of the page.
  PROPERTY(CRect, Rect)
  /// The text of the annotation, or a description of it; empty for none. Text that stands on the page itself shows the
  /// old one until `NormalAppearance` is set to what `GenerateAppearance` returns.
  PROPERTY(WString, Contents)
  /// The title, usually the name of the author; empty for none.
  PROPERTY(WString, Title)
  /// Whether the annotation is shown and printed, and whether users may change it.
  PROPERTY(AnnotationFlags, Flags)
  /// The color of the line or mark: a device color. Black when the document does not say.
  PROPERTY(CColor, Color)
  /// The color inside the shape, as RGB; null for none.
  PROPERTY_OF(std::unique_ptr<CColor>, CColor const *, InteriorColor)
  /// The opacity, from 0 to 1. Links, form fields and the like are always opaque.
  PROPERTY(double, Opacity)
  /// The layers that show and hide the annotation; null for none.
  PROPERTY_OF(std::unique_ptr<COptionalContentMembershipDict>, COptionalContentMembershipDict const *,
              OptionalContentMembershipDict)
  /// Whether the layers that the context shows let the annotation be seen.
  bool IsCurrentlyVisible(COptionalContentContext const& context) const;
  /// The appearance of the annotation; null when the document does not say, or for one with several states. A form
  /// field shows its value, even where the document has no appearance for it. Null removes the appearance. A new form
  /// is drawn in the space of the page, and only its part within `Rect` is seen. Any other form, such as one that was
  /// the appearance of an annotation before, is fitted into `Rect`.
  PROPERTY_OF(std::unique_ptr<CForm>, CForm const *, NormalAppearance)
  /// Draws the annotation as it is now. Returns a new form: set it as `NormalAppearance`. Null for kinds without a
  /// class of their own, for a `Redaction`, which has its appearance from the start, and for what `new Annotation`
  /// made: get that one from the page first.
  std::unique_ptr<CForm> GenerateAppearance() const;
  /// Whether the text has styles of its own.
  bool HasRichTextData() const;
  /// The oldest version of PDF that knows everything the annotation has, such as 1.4. Setting it removes what that
  /// version does not know.
  PROPERTY(double, AnnotationFeatureLevel)
  /// The dictionary in the file, for entries that have no member here.
  READ_ONLY(CPDFDict, PDFDict)
  EQUALITY(CAnnotation, PDFDict.GetHashCode())
  WString ToString() const;
};

/// A straight line.
EXPORT(LineAnnotation)
class CLineAnnotation : public CAnnotation {
 public:
  /// Adds a line to the page. It is seen at once, and looks the same in all viewers after `mark.NormalAppearance =
  /// mark.GenerateAppearance()`.
  CLineAnnotation(CPage& page, CRect const& rect, CPoint const& startPoint, CPoint const& endPoint);
  CLineAnnotation(CPage& page, CRect const& rect, CPoint const& startPoint, CPoint const& endPoint, int32_t index);
  ~CLineAnnotation();
  /// The point where the line starts. Reading it throws when the document does not say.
  PROPERTY(CPoint, StartPoint)
  /// The point where the line ends. Reading it throws when the document does not say.
  PROPERTY(CPoint, EndPoint)
  /// The shape at the start of the line.
  PROPERTY(LineEndingStyle, StartPointEndingStyle)
  /// The shape at the end of the line.
  PROPERTY(LineEndingStyle, EndPointEndingStyle)
  BORDER
  APPEARANCE_OF_LINES
};

/// An ellipse that fills its rectangle.
EXPORT(CircleAnnotation)
class CCircleAnnotation : public CAnnotation {
 public:
  /// Adds an ellipse to the page. It is seen at once, and looks the same in all viewers after `mark.NormalAppearance =
  /// mark.GenerateAppearance()`.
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
  /// Adds a rectangle to the page. It is seen at once, and looks the same in all viewers after `mark.NormalAppearance =
  /// mark.GenerateAppearance()`.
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
  /// Adds a line through several points to the page. It is seen at once, and looks the same in all viewers after
  /// `mark.NormalAppearance = mark.GenerateAppearance()`.
  CPolyLineAnnotation(CPage& page, CRect const& rect, std::vector<CPoint> const& vertices);
  CPolyLineAnnotation(CPage& page, CRect const& rect, std::vector<CPoint> const& vertices, int32_t index);
  ~CPolyLineAnnotation();
  /// The points of the line. Throws when the document has none.
  PROPERTY(std::vector<CPoint>, Vertices)
  /// The shape at the start of the line.
  PROPERTY(LineEndingStyle, StartPointEndingStyle)
  /// The shape at the end of the line.
  PROPERTY(LineEndingStyle, EndPointEndingStyle)
  BORDER
  APPEARANCE_OF_LINES
};

/// An area with straight sides.
EXPORT(PolygonAnnotation)
class CPolygonAnnotation : public CAnnotation {
 public:
  /// Adds an area with straight sides to the page. It is seen at once, and looks the same in all viewers after
  /// `mark.NormalAppearance = mark.GenerateAppearance()`.
  CPolygonAnnotation(CPage& page, CRect const& rect, std::vector<CPoint> const& vertices);
  CPolygonAnnotation(CPage& page, CRect const& rect, std::vector<CPoint> const& vertices, int32_t index);
  ~CPolygonAnnotation();
  /// The corners of the area. Throws when the document has none.
  PROPERTY(std::vector<CPoint>, Vertices)
  BORDER
  APPEARANCE_OF_LINES
};

/// Lines drawn by hand.
EXPORT(InkAnnotation)
class CInkAnnotation : public CAnnotation {
 public:
  /// Adds a drawing without lines to the page. Its lines are seen at once, and look the same in all viewers after
  /// `mark.NormalAppearance = mark.GenerateAppearance()`.
  CInkAnnotation(CPage& page, CRect const& rect);
  CInkAnnotation(CPage& page, CRect const& rect, int32_t position);
  ~CInkAnnotation();
  /// The number of lines.
  READ_ONLY(int32_t, NumScribbles)
  /// The points of a line; null when there is no such line.
  std::unique_ptr<std::vector<CPoint>> GetScribble(int32_t index) const;
  /// Adds a line.
  void AddScribble(std::vector<CPoint> const& points);
  /// Removes a line. Does nothing when there is no such line.
  void RemoveScribble(int32_t index);
  BORDER
  APPEARANCE_OF_LINES
};

/// An area that does something when it is clicked.
EXPORT(LinkAnnotation)
class CLinkAnnotation : public CAnnotation {
 public:
  /// Adds a link to the page. Viewers may draw a black frame around it: `Width = 0` removes that.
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
  /// The look of the link while the mouse is down.
  PROPERTY(LinkHighlightMode, Highlight)
  /// Copies the link to a page, which may be of another document, in the same place unless a point is given. A link to
  /// a page of the old document leads nowhere in the new one. Throws when one of the documents does not allow it.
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
  /// The areas around each stretch of the text. There must be at least one.
  PROPERTY(std::vector<CQuad>, Quads)
  /// The text beneath the mark.
  WString GetAnnotatedText(bool separateLines);

 private:
  CTextMarkupAnnotation();
};

/// Text marked as with a highlighter, so that it stays readable.
EXPORT(HighlightAnnotation)
class CHighlightAnnotation : public CTextMarkupAnnotation {
 public:
  /// Adds a yellow mark to the page. It is seen at once, and looks the same in all viewers after `mark.NormalAppearance
  /// = mark.GenerateAppearance()`.
  CHighlightAnnotation(CPage& page, std::vector<CQuad> const& quads);
  CHighlightAnnotation(CPage& page, int32_t index, std::vector<CQuad> const& quads);
  ~CHighlightAnnotation();
  APPEARANCE_OF_TEXT_MARK
};

/// Underlined text.
EXPORT(UnderlineAnnotation)
class CUnderlineAnnotation : public CTextMarkupAnnotation {
 public:
  /// Adds a green underline to the page. It is seen at once, and looks the same in all viewers after
  /// `mark.NormalAppearance = mark.GenerateAppearance()`.
  CUnderlineAnnotation(CPage& page, std::vector<CQuad> const& quads);
  CUnderlineAnnotation(CPage& page, int32_t index, std::vector<CQuad> const& quads);
  ~CUnderlineAnnotation();
  APPEARANCE_OF_TEXT_MARK
};

/// Text in a box on the page, perhaps with the line of a callout. Text that does not fit into `Rect` is cut off: make
/// `Rect` larger before `GenerateAppearance`. That reduces the size of letters only where it comes from the old
/// appearance or `DefaultAppearance` leaves it open as 0, and not below half. A new one runs as text in page content
/// does: where the page is turned by `Rotation`, people see it on its side.
EXPORT(FreeTextAnnotation)
class CFreeTextAnnotation : public CAnnotation {
 public:
  /// Adds a yellow box of text to the page. It is seen at once, and looks the same in all viewers after
  /// `mark.NormalAppearance = mark.GenerateAppearance()`.
  CFreeTextAnnotation(CPage& page, CRect const& rect, WString const& defaultAppearance);
  CFreeTextAnnotation(CPage& page, CRect const& rect, WString const& defaultAppearance, int32_t index);
  ~CFreeTextAnnotation();
  /// The color of the background.
  PROPERTY(CColor, Color)
  /// The font, size and color that other programs use when they write the text again, such as "0 g /Helv 12 Tf".
  /// Setting it changes `FontFace`, `FontSize` and `TextColor` only until one of them has been read or set.
  PROPERTY(WString, DefaultAppearance)
  /// The name of the font that `GenerateAppearance` uses; at first that of the present appearance. Only this object
  /// keeps it, until you set `NormalAppearance` to the new form.
  PROPERTY(WString, FontFace)
  /// The size of letters that `GenerateAppearance` uses, in points; at first that of the present appearance. Only this
  /// object keeps it, until you set `NormalAppearance` to the new form.
  PROPERTY(double, FontSize)
  /// The color of letters that `GenerateAppearance` uses; at first that of the present appearance. Only this object
  /// keeps it, until you set `NormalAppearance` to the new form.
  PROPERTY(CColor, TextColor)
  /// The alignment of the lines of text.
  PROPERTY(TextAlign, Quadding)
  BORDER
  APPEARANCE
};

/// A mark over content that is to be removed from a page: `Document.ApplyRedactions` removes it.
EXPORT(Redaction)
class CRedaction : public CAnnotation {
 public:
  /// Adds a mark to the page, on top of the other annotations. All colors are device colors. Throws when the font is
  /// not installed.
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
  /// The areas to remove, such as the quads of a word. An empty list removes nothing. They move with `Rect`.
  PROPERTY(std::vector<CQuad>, Quads)
  /// The color of the areas once they are redacted, if `FillRedacted` is set. All colors here are device colors.
  PROPERTY(CColor, InternalColor)
  /// Whether the areas are filled once they are redacted. Otherwise the paper shows.
  PROPERTY(bool, FillRedacted)
  /// The color of the mark's border, if `DrawBorder` is set.
  PROPERTY(CColor, BorderColor)
  /// Whether the mark has a border.
  PROPERTY(bool, DrawBorder)
  /// The color inside the mark, if `FillNormal` is set. `SetFillColor` changes it.
  READ_ONLY(CColor, FillColor)
  /// The opacity inside the mark, from 0 to 1. `SetFillColor` changes it.
  READ_ONLY(double, FillOpacity)
  /// Sets `FillColor` and `FillOpacity`.
  void SetFillColor(CColor color, double opacity);
  /// Whether the mark is filled.
  PROPERTY(bool, FillNormal)
  /// The text that is written over each area once it is redacted; empty for none.
  PROPERTY(WString, OverlayText)
  /// The color of `OverlayText`; white at first, which shows only while `FillRedacted` is set.
  PROPERTY(CColor, TextColor)
  /// The name of the font of `OverlayText`. Of this and `OverlayFont`, the one that was set last counts. Throws when
  /// the font is not installed.
  PROPERTY(WString, FontFace)
  /// The font of `OverlayText`; null as long as none was set. Of this and `FontFace`, the one that was set last counts.
  PROPERTY_OF(std::unique_ptr<CFont>, CFont, OverlayFont)
  /// The size of `OverlayText`, in points.
  PROPERTY(double, FontSize)
  /// The alignment of the lines of `OverlayText`.
  PROPERTY(TextAlign, Align)
  /// Whether `OverlayText` is repeated until it fills the area.
  PROPERTY(bool, Repeat)
  /// Whether `OverlayText` is as large as fits, whatever `FontSize` says.
  PROPERTY(bool, ScaleToFit)
  /// A note about the mark, besides its `Contents`.
  PROPERTY(WString, Note)
  /// The number of the page, counted from 0. Setting it does nothing: the mark stays on its page.
  PROPERTY(int32_t, PageNo)
};
