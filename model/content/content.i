%{
#include "content/container.h"
#include "content/clip.h"
#include "content/form.h"
#include "content/path.h"
#include "content/postscript.h"
#include "content/shading.h"
%}

// ---- Segments of paths ----------------------------------------------------------------------------------------------

// A point of a segment: callers see the very one, and set it by making a segment.
%define POINT(NAME)
  PART(CPoint, NAME)
  %csmethodmodifiers NAME##_set "private";
  %feature("except") NAME##_set "$action";
  %feature("action") NAME##_set "arg1->" #NAME " = *arg2;";
  void NAME##_set(CPoint const& value);
%enddef

/// A part of a path. Never changes: make a new one.
EXPORT(Segment)
class CSegment {
 public:
  virtual ~CSegment();
  WString ToString();

 private:
  CSegment();
};
POINTER_VECTOR(Segment, CSegment)

/// Starts a new line at a point.
EXPORT(MoveTo)
struct CMoveTo : CSegment {
  /// To this point.
  CMoveTo(CPoint const& point);
  CMoveTo(double x, double y);
  ~CMoveTo();
  /// Where the line starts.
  POINT(Point)
  WString ToString();
};

/// A straight line from the current point.
EXPORT(LineTo)
struct CLineTo : CSegment {
  /// To this point.
  CLineTo(CPoint const& point);
  CLineTo(double x, double y);
  ~CLineTo();
  /// The end of the line.
  POINT(Point)
  WString ToString();
};

/// A Bézier curve from the current point.
EXPORT(CurveTo)
struct CCurveTo : CSegment {
  /// With two control points and the end.
  CCurveTo(CPoint const& point1, CPoint const& point2, CPoint const& point3);
  CCurveTo(double x1, double y1, double x2, double y2, double x3, double y3);
  ~CCurveTo();
  /// The first control point.
  POINT(Point1)
  /// The second control point.
  POINT(Point2)
  /// The end of the curve.
  POINT(Point3)
  WString ToString();
};

/// A Bézier curve whose first control point is the current point.
EXPORT(CurveToV)
struct CCurveToV : CSegment {
  /// With the second control point and the end.
  CCurveToV(CPoint const& point2, CPoint const& point3);
  CCurveToV(double x2, double y2, double x3, double y3);
  ~CCurveToV();
  /// The second control point.
  POINT(Point2)
  /// The end of the curve.
  POINT(Point3)
  WString ToString();
};

/// A Bézier curve whose second control point is its end.
EXPORT(CurveToY)
struct CCurveToY : CSegment {
  /// With the first control point and the end.
  CCurveToY(CPoint const& point1, CPoint const& point3);
  CCurveToY(double x1, double y1, double x3, double y3);
  ~CCurveToY();
  /// The first control point.
  POINT(Point1)
  /// The end of the curve.
  POINT(Point3)
  WString ToString();
};

/// A whole rectangle.
EXPORT(RectSegment)
struct CRectSegment : CSegment {
  /// From its lower left corner.
  CRectSegment(CPoint const& lowerLeft, double width, double height);
  CRectSegment(double x, double y, double width, double height);
  ~CRectSegment();
  /// The lower left corner.
  POINT(Point)
  /// To the right; may be negative.
  VALUE_FIELD(double, Width)
  /// Upwards; may be negative.
  VALUE_FIELD(double, Height)
  WString ToString();
};

/// A straight line back to where the last `MoveTo` started.
EXPORT(ClosePath)
struct CClosePath : CSegment {
  /// Has no settings.
  CClosePath();
  ~CClosePath();
  WString ToString();
};

// ---- Graphic states -------------------------------------------------------------------------------------------------

/// What paths, images and texts are painted with. What you change in the state of a path or form changes that, too.
EXPORT(GraphicState)
class CGraphicState {
 public:
  /// Black, with lines 1 wide.
  CGraphicState();
  virtual ~CGraphicState();
  /// The color of areas and letters.
  PROPERTY(CColor, FillColor)
  /// The color of lines.
  PROPERTY(CColor, StrokeColor)
  /// How wide lines are, in the element's own space. 0 is the thinnest that can be seen.
  LIMITED(NotNegative, PROPERTY, double, Width)
  /// How lines end.
  LIMITED(Style, PROPERTY, LineCap, LineCap)
  /// How lines meet.
  LIMITED(Style, PROPERTY, LineJoin, LineJoin)
  /// Where lines meet in a spike longer than this many line widths, it is cut off.
  LIMITED(Positive, PROPERTY, double, MiterLimit)
  /// Where in the pattern a line starts, then the lengths of up to 11 dashes and gaps in turn. With no length the line is
  /// solid.
  PROPERTY(std::vector<double>, DashPattern)
  /// How far curves may be off, in pixels of the device; 0 leaves that to the device.
  PROPERTY(double, LineFlatness)
  /// How colors are converted that the device does not have. `UseProfileIntent` is refused.
  PROPERTY(RenderIntent, RenderIntent)
  /// Transparency, overprint and the like; null for none. Other elements may share it, on other pages, too: what you
  /// change in it changes them all, at once. To change one alone, set a new one with the entries of the old one: `var own =
  /// new ExtendedGraphicState(); foreach (var entry in old.PDFDict) own.PDFDict.Put(entry.Key, entry.Value);`.
  PROPERTY_OF(std::unique_ptr<CExtendedGraphicState>, CExtendedGraphicState const *, ExtendedGraphicState)
};

// ---- Elements -------------------------------------------------------------------------------------------------------

class CClip;
class CContent;

/// One thing in the content of a page: a path, a text, an image, a form, a container of others. It stands for the very
/// element, so that changes in it change the content. Taken out of that, it goes on living, and can be put elsewhere.
EXPORT(Element)
class CElement {
 public:
  virtual ~CElement();
  /// The box around the element, in the space of the content; that of a path also while nothing paints it. When there is
  /// nothing, `Right` is less than `Left`.
  READ_ONLY(CRect, BoundingBox)
  /// The area outside of which it is not painted; null for no limit.
  PROPERTY_OF(std::unique_ptr<CClip>, CClip const *, Clip)
  /// From the element's own space to that of the content. `element.Matrix = Matrix.Multiply(element.Matrix, new
  /// Matrix(1, 0, 0, 1, 40, 0))` moves it 40 points to the right. Its clip, its soft mask and patterns stay where they
  /// are, and the first two may then hide it: a `Form` around the element moves all of it by its own `Matrix`, and a
  /// clip alone moves when you set a `Clone()` of it whose elements were moved. Of a text it is that of the first run:
  /// the others move along. They get its scale and turn, too, but keep their distances; a `Group`, `Container` or
  /// `Form` around the text scales these as well.
  PROPERTY(CMatrix, Matrix)
  /// Moves it within its own space: a text whose matrix makes letters 24 points high moves 24 points for each 1. `Matrix`
  /// moves by points.
  void Translate(double tx, double ty);
  /// Turns it counterclockwise around the origin of its own space; a text, with all its runs, around where it begins.
  void Rotate(double degrees);
  /// Scales it from the origin of its own space; a text, with all its runs, from where it begins.
  void Scale(double sx, double sy);
  /// An equal element that is in no content yet.
  std::unique_ptr<CElement> Clone();
  std::unique_ptr<CElement> Clone(CloneFlags flags);

 private:
  CElement();
};

%define CLONES(CLASS)
  /// An equal element that is in no content yet.
  std::unique_ptr<CLASS> Clone();
  std::unique_ptr<CLASS> Clone(CloneFlags flags);
%enddef
%define COLOR_CONVERT(CLASS)
  /// A copy with all colors in the device space of the profile, for use in the document.
  std::unique_ptr<CLASS> ColorConvert(CDocument& document, ColorProfile profile, RenderIntent intent,
                                      bool blackPointCompensation);
%enddef
%define LAYERED
  /// The layers that show and hide it; null for none. Those of a form count wherever it is drawn: a clone can have
  /// others.
  PROPERTY_OF(std::unique_ptr<COptionalContentMembershipDict>, COptionalContentMembershipDict const *,
              OptionalContentMembershipDict)
  /// Whether the layers that the context shows let it be seen. With the content that it is in, what is around it there
  /// must be shown, too.
  bool IsCurrentlyVisible(COptionalContentContext const& context) const;
  bool IsCurrentlyVisible(COptionalContentContext const& context, CContent const& content) const;
  /// Switches layers in the context so that it can be seen in the content. False when that is not possible; the context
  /// is then as before.
  bool MakeVisible(COptionalContentContext context, CContent const& content);
%enddef

/// Lines, curves and rectangles that are painted together. Programs that also use `System.IO.Path` need `using Path =
/// System.IO.Path;` or the full name.
EXPORT(Path)
class CPath : public CElement {
 public:
  /// Empty, and neither filled nor stroked until `PaintOp` says so.
  CPath();
  CPath(CGraphicState const& graphicState);
  ~CPath();
  /// Starts a new line.
  void MoveTo(CPoint point);
  /// Adds a straight line from the current point. Without a `MoveTo` before it, the path starts at this point.
  void AddLine(CPoint point);
  /// Adds a Bézier curve with two control points and its end.
  void AddCurve(CPoint point1, CPoint point2, CPoint point3);
  /// Adds a Bézier curve whose first control point is the current point.
  void AddCurveV(CPoint point2, CPoint point3);
  /// Adds a Bézier curve whose second control point is its end.
  void AddCurveY(CPoint point1, CPoint point3);
  /// Adds a rectangle.
  void AddRect(CPoint lowerLeft, double width, double height);
  /// Adds a straight line back to where the current one started.
  void ClosePath();
  /// All its parts, in the element's own space. There must be one at least.
  PROPERTY(std::vector<boost::shared_ptr<CSegment>>, Segments)
  /// Whether it is filled, stroked or both.
  PROPERTY(PaintOp, PaintOp)
  /// What it is painted with.
  LIVE_PROPERTY_OF(std::unique_ptr<CGraphicState>, CGraphicState const *, GraphicState)
  CLONES(CPath)
  COLOR_CONVERT(CPath)
};

/// The area in which an element is painted: what all paths and texts of the clip cover.
EXPORT(Clip)
class CClip {
 public:
  /// Empty: limits nothing.
  CClip();
  virtual ~CClip();
  /// Puts a path or text at that position, counted from 0; without one, at the first.
  void AddElement(CElement element, int32_t index);
  void AddElement(CElement element);
  /// Removes one element, or `count` from there on.
  void RemoveElements(int32_t index);
  void RemoveElements(int32_t index, int32_t count);
  /// The element at that position, counted from 0; null when there is none.
  std::unique_ptr<CElement> GetElement(int32_t index);
  /// How many elements it has.
  int32_t NumElements();
  /// A copy that can be changed on its own.
  CClip Clone();
  WString ToString() const;
};

/// The elements that a page, a form or a container draws, from the lowest up.
EXPORT(Content)
class CContent {
 public:
  /// Empty or with one element, and of no page: for forms and containers.
  CContent();
  CContent(CElement element);
  virtual ~CContent();
  /// How many elements it has, without those in containers.
  READ_ONLY(int32_t, NumElements)
  /// The element with that number, counted from 0.
  std::unique_ptr<CElement> GetElement(int32_t index) const;
  /// Puts an element on top of all others, or on that with the number `index`; -1 puts it beneath all.
  /// Throws for an index above `NumElements`.
  void AddElement(CElement element);
  void AddElement(CElement element, int32_t index);
  /// Takes out the element with that number.
  void RemoveElement(int32_t index);
  /// Puts a whole page on the element with the number `index`, as one form, without its annotations and form fields.
  /// `matrix` says where it goes and `box` what is shown of it, `names` which entries of the page's dictionary the form
  /// gets; all three may be null. `flags` change nothing.
  void AddPage(int32_t index, CDocument& document, CPage& page, CMatrix *matrix, std::vector<WString> *names,
               int32_t flags, CRect *box);
  /// The box around all elements. When there is nothing, `Right` is less than `Left`.
  READ_ONLY(CRect, BoundingBox)
  /// Drops what the context hides and makes the rest plain content. True when that is done.
  bool FlattenOptionalContent(COptionalContentContext context);
  /// What device colors mean here, by the name DefaultGray, DefaultRGB or DefaultCMYK; null for what the device makes of
  /// them.
  std::unique_ptr<CColorSpace> GetDefaultColorSpace(WString const& name) const;
  /// Sets what device colors mean here, by the same names. Null removes it.
  void SetDefaultColorSpace(WString const& name, CColorSpace *space);
  WString ToString() const;
};

/// Elements between two marks in the content, which say what they are or which layers show them.
EXPORT(Container)
class CContainer : public CElement {
 public:
  /// Empty, with a tag such as "Span" or without one.
  CContainer();
  CContainer(WString const& tag);
  ~CContainer();
  /// What is in it. Changes in that change the container.
  PROPERTY_OF(std::unique_ptr<CContent>, CContent const *, Content)
  /// What the elements are, such as "Span" or "Artifact".
  PROPERTY(WString, MarkedContentTag)
  /// What else the file says of them; null when that is nothing.
  READ_ONLY(std::unique_ptr<CPDFDict>, PDFDict)
  LAYERED
  CLONES(CContainer)
  COLOR_CONVERT(CContainer)
};

/// Several elements taken as one.
EXPORT(Group)
class CGroup : public CElement {
 public:
  /// Empty, or with the elements of a content.
  CGroup();
  CGroup(CContent const& content);
  ~CGroup();
  /// What is in it. Changes in that change the group.
  PROPERTY_OF(std::unique_ptr<CContent>, CContent const *, Content)
  CLONES(CGroup)
  COLOR_CONVERT(CGroup)
};

/// A piece of content that is stored on its own and can be drawn in many places.
EXPORT(Form)
class CForm : public CElement {
 public:
  /// A copy of the content as it is now, stored in the document. It can be used in any document, also without one.
  CForm(CContent content);
  CForm(CContent content, CDocument *document);
  ~CForm();
  /// What is in it. Changes in that change the form wherever it is drawn.
  PROPERTY_OF(std::unique_ptr<CContent>, CContent const *, Content)
  /// What it is painted with, unless its content says otherwise.
  LIVE_PROPERTY_OF(std::unique_ptr<CGraphicState>, CGraphicState const *, GraphicState)
  /// The form as an object of the file.
  READ_ONLY(CPDFStream, Stream)
  LAYERED
  /// An equal form that can be changed on its own.
  std::unique_ptr<CForm> Clone();
  COLOR_CONVERT(CForm)
};

%csmethodmodifiers CPostScript::CPostScript "internal";
/// PostScript code for printers that understand it. Nothing else shows it.
EXPORT(PostScript)
class CPostScript : public CElement {
 public:
  CPostScript(BaseInputNozzle *source);
  ~CPostScript();
  /// The code as an object of the file.
  READ_ONLY(CPDFStream, Stream)
};

/// A gradient that fills all of its clip.
EXPORT(Shading)
class CShading : public CElement {
 public:
  ~CShading();
  /// The space of its colors.
  READ_ONLY(std::unique_ptr<CColorSpace>, ColorSpace)
  /// A copy of what it is painted with; null for nothing special.
  READ_ONLY(std::unique_ptr<CGraphicState>, GraphicState)

 private:
  CShading();
};
