%{
#include "content/container.h"
#include "content/clip.h"
#include "content/form.h"
#include "content/path.h"
#include "content/postscript.h"
#include "content/shading.h"
%}

// A result begins empty: a new one would be made in the engine first, on a thread that may have none.
%feature("valuewrapper") CClip;
%feature("valuewrapper") CContent;
%feature("valuewrapper") CGraphicState;

// ---- Segments of paths ----------------------------------------------------------------------------------------------

// A point of a segment: callers see the very one, and set it by making a segment.
%define POINT(NAME)
  PART(CPoint, NAME)
  %csmethodmodifiers NAME##_set "private";
  %feature("except") NAME##_set "$action";
  %feature("action") NAME##_set "arg1->" #NAME " = *arg2;";
  void NAME##_set(CPoint const& value);
%enddef

/// A part of a path. It never changes: make a new one.
EXPORT(Segment)
class CSegment {
 public:
  virtual ~CSegment();
  WString ToString();

 private:
  CSegment();
};
POINTER_VECTOR(Segment, CSegment)

/// The start of a new line.
EXPORT(MoveTo)
struct CMoveTo : CSegment {
  /// Starts a line at a point.
  CMoveTo(CPoint const& point);
  CMoveTo(double x, double y);
  ~CMoveTo();
  /// The start of the line.
  POINT(Point)
  WString ToString();
};

/// A straight line from the current point.
EXPORT(LineTo)
struct CLineTo : CSegment {
  /// Goes to a point.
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
  /// Creates a curve with two control points and its end.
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
  /// Creates a curve with its second control point and its end.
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
  /// Creates a curve with its first control point and its end.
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
  /// Creates a rectangle from its lower left corner.
  CRectSegment(CPoint const& lowerLeft, double width, double height);
  CRectSegment(double x, double y, double width, double height);
  ~CRectSegment();
  /// The lower left corner.
  POINT(Point)
  /// The width; negative to the left.
  VALUE_FIELD(double, Width)
  /// The height; negative downwards.
  VALUE_FIELD(double, Height)
  WString ToString();
};

/// A straight line back to where the last `MoveTo` started.
EXPORT(ClosePath)
struct CClosePath : CSegment {
  /// Creates a line back to the start. It has no settings.
  CClosePath();
  ~CClosePath();
  WString ToString();
};

// ---- Graphic states -------------------------------------------------------------------------------------------------

/// The colors and lines that paths, images and texts are painted with. Changes in the state of a path or form change
/// that, too.
EXPORT(GraphicState)
class CGraphicState {
 public:
  /// Creates a state with black, and lines 1 wide.
  CGraphicState();
  virtual ~CGraphicState();
  /// The color of areas and letters.
  PROPERTY(CColor, FillColor)
  /// The color of lines.
  PROPERTY(CColor, StrokeColor)
  /// The width of lines, in the element's own space; around letters, in points, however large they are. 0 is the
  /// thinnest that can be seen.
  LIMITED(NotNegative, PROPERTY, double, Width)
  /// The shape of the ends of lines.
  LIMITED(Style, PROPERTY, LineCap, LineCap)
  /// The shape of the corners of lines.
  LIMITED(Style, PROPERTY, LineJoin, LineJoin)
  /// The longest spike where lines meet, in line widths. Longer ones are cut off.
  LIMITED(Positive, PROPERTY, double, MiterLimit)
  /// The place in the pattern where a line starts, then the lengths of up to 11 dashes and gaps in turn. With no
  /// length, the line is solid.
  PROPERTY(std::vector<double>, DashPattern)
  /// The error allowed in curves, in pixels of the device; 0 leaves that to the device.
  PROPERTY(double, LineFlatness)
  /// How colors are converted that the device does not have. Throws for `UseProfileIntent`.
  PROPERTY(RenderIntent, RenderIntent)
  /// Transparency, overprint and the like; null for none. Other elements may share it, even on other pages, and changes
  /// in it change them all at once. To change one alone, set a new one with the entries of the old one: `var own = new
  /// ExtendedGraphicState(); foreach (var entry in old.PDFDict) own.PDFDict.Put(entry.Key, entry.Value);`.
  PROPERTY_OF(std::unique_ptr<CExtendedGraphicState>, CExtendedGraphicState const *, ExtendedGraphicState)
};

// ---- Elements -------------------------------------------------------------------------------------------------------

class CClip;
class CContent;

/// A part of the content of a page: a path, a text, an image, a form, a container of others. Changes in it change the
/// content. An element that is taken out can still be used, and be put elsewhere.
EXPORT(Element)
class CElement {
 public:
  virtual ~CElement();
  /// The box around the element, in the space of the content; that of a path also while nothing paints it. When there is
  /// nothing, `Right` is less than `Left`.
  READ_ONLY(CRect, BoundingBox)
  /// The area in which the element is painted; null for no limit.
  PROPERTY_OF(std::unique_ptr<CClip>, CClip const *, Clip)
  /// The matrix from the element's own space to that of the content. `element.Matrix = Matrix.Multiply(element.Matrix,
  /// new Matrix(1, 0, 0, 1, 40, 0))` moves the element 40 points to the right. Its clip, soft mask and patterns stay
  /// where they are, and the first two may then hide it: put the element into a `Form` and set the matrix of that to
  /// move everything, or set a `Clone()` of the clip whose elements were moved to move the clip alone. The matrix of a
  /// text is that of its first run. The other runs move along, and get its scale and turn, but keep their distances; a
  /// `Group`, `Container` or `Form` around the text scales these as well.
  PROPERTY(CMatrix, Matrix)
  /// Moves the element within its own space: a text whose matrix makes letters 24 points high moves 24 points for each
  /// 1. `Matrix` moves by points.
  void Translate(double tx, double ty);
  /// Turns the element around the origin of its own space; a text, with all its runs, around the point where it begins.
  void Rotate(double degrees);
  /// Scales the element from the origin of its own space; a text, with all its runs, from the point where it begins.
  void Scale(double sx, double sy);
  /// Creates an equal element that is in no content yet.
  std::unique_ptr<CElement> Clone();
  std::unique_ptr<CElement> Clone(CloneFlags flags);

 private:
  CElement();
};

%define CLONES(CLASS)
  /// Creates an equal element that is in no content yet.
  std::unique_ptr<CLASS> Clone();
  std::unique_ptr<CLASS> Clone(CloneFlags flags);
%enddef
%define COLOR_CONVERT(CLASS)
  /// Creates a copy with all colors in the device space of a profile.
  std::unique_ptr<CLASS> ColorConvert(CDocument& document, ColorProfile profile, RenderIntent intent,
                                      bool blackPointCompensation);
%enddef
%define LAYERED
  /// The layers that show and hide the element; null for none. Those of a form count wherever it is drawn: a clone can
  /// have others.
  PROPERTY_OF(std::unique_ptr<COptionalContentMembershipDict>, COptionalContentMembershipDict const *,
              OptionalContentMembershipDict)
  /// Whether the layers that the context shows let the element be seen.
  bool IsCurrentlyVisible(COptionalContentContext const& context) const;
  /// Whether the layers that the context shows let the element be seen, and all that is around it in the content.
  bool IsCurrentlyVisible(COptionalContentContext const& context, CContent const& content) const;
  /// Switches layers in the context so that the element can be seen in the content. Returns false when that is not
  /// possible; the context is then as before.
  bool MakeVisible(COptionalContentContext context, CContent const& content);
%enddef

LIST_VERSION(CPath, Segments, ZURIdidRead::GetPathVersion(owner.GetPDEElement()))

/// Lines, curves and rectangles that are painted together. Programs that also use `System.IO.Path` need `using Path =
/// Kestrion.Vxkl.Path;` or the full name.
EXPORT(Path)
class CPath : public CElement {
 public:
  /// Creates an empty path, which is not painted until `PaintOp` is set.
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
  /// All parts of the path, in its own space. There must be at least one.
  SETTABLE_LIST(std::vector<boost::shared_ptr<CSegment>>, Segments)
  /// Whether the path is filled, stroked or both.
  PROPERTY(PaintOp, PaintOp)
  /// The colors and lines that the path is painted with.
  NEEDED(LIVE_PROPERTY_OF, std::unique_ptr<CGraphicState>, CGraphicState const *, GraphicState)
  CLONES(CPath)
  COLOR_CONVERT(CPath)
};

/// The area in which an element is painted: where all paths and texts of the clip overlap. For areas apart from each
/// other, add one path with several parts.
EXPORT(Clip)
class CClip {
 public:
  /// Creates an empty clip, which limits nothing.
  CClip();
  virtual ~CClip();
  /// Adds a path or text before the one with that number.
  void AddElement(CElement element, int32_t index);
  /// Adds a path or text before the others.
  void AddElement(CElement element);
  /// Removes one element.
  void RemoveElements(int32_t index);
  /// Removes several elements.
  void RemoveElements(int32_t index, int32_t count);
  /// An element of the clip; null when there is none with that number.
  std::unique_ptr<CElement> GetElement(int32_t index);
  /// The number of elements.
  int32_t NumElements();
  /// Creates a copy that can be changed on its own.
  CClip Clone();
  WString ToString() const;
};

/// The elements that a page, a form or a container draws, from the lowest up.
EXPORT(Content)
class CContent {
 public:
  /// Creates empty content that belongs to no page: for forms and containers.
  CContent();
  /// Creates content with one element that belongs to no page: for forms and containers.
  CContent(CElement element);
  virtual ~CContent();
  /// The number of elements, without those in containers.
  READ_ONLY(int32_t, NumElements)
  /// An element of the content.
  std::unique_ptr<CElement> GetElement(int32_t index) const;
  /// Adds an element on top of all others. One that is on several pages changes on all of them, on each from its
  /// `UpdateContent` on: add a `Clone()` where it should stay as it is.
  void AddElement(CElement element);
  /// Adds an element above another one. Throws for an index above `NumElements`.
  void AddElement(CElement element, int32_t index);
  /// Takes an element out.
  void RemoveElement(int32_t index);
  /// Adds a whole page as one form, without its annotations and form fields. It stands upright, as viewers show it: a
  /// turned page is as wide as its `MediaBox` is high. The lower left corner of what is added stays where it was.
  void AddPage(int32_t index, CDocument& document, CPage& page, CMatrix *matrix, std::vector<WString> *names,
               int32_t flags, CRect *box);
  /// The box around all elements. When there is nothing, `Right` is less than `Left`.
  READ_ONLY(CRect, BoundingBox)
  /// Removes what the context hides, and makes the rest plain content. Returns true when that is done.
  bool FlattenOptionalContent(COptionalContentContext context);
  /// The color space that device colors have here; null when the device decides.
  std::unique_ptr<CColorSpace> GetDefaultColorSpace(WString const& name) const;
  /// Sets the color space that device colors have here.
  void SetDefaultColorSpace(WString const& name, CColorSpace *space);
  WString ToString() const;
};

/// Elements between two marks in the content, which say what the elements are or which layers show them.
EXPORT(Container)
class CContainer : public CElement {
 public:
  /// Creates an empty container.
  CContainer();
  CContainer(WString const& tag);
  ~CContainer();
  /// The elements of the container. Changes in them change the container.
  NEEDED(PROPERTY_OF, std::unique_ptr<CContent>, CContent const *, Content)
  /// The kind of the elements, such as "Span" or "Artifact"; empty when none was given.
  PROPERTY(WString, MarkedContentTag)
  /// What else the file says of the elements; null when that is nothing.
  READ_ONLY(std::unique_ptr<CPDFDict>, PDFDict)
  LAYERED
  CLONES(CContainer)
  COLOR_CONVERT(CContainer)
};

/// Several elements that count as one.
EXPORT(Group)
class CGroup : public CElement {
 public:
  /// Creates an empty group.
  CGroup();
  /// Creates a group with the elements of a content.
  CGroup(CContent const& content);
  ~CGroup();
  /// The elements of the group. Changes in them change the group.
  NEEDED(PROPERTY_OF, std::unique_ptr<CContent>, CContent const *, Content)
  CLONES(CGroup)
  COLOR_CONVERT(CGroup)
};

/// A piece of content that is stored on its own and can be drawn in many places.
EXPORT(Form)
class CForm : public CElement {
 public:
  /// Creates a form with a copy of the content as it is now. It can be used in any document. Pages of
  /// the document that it was made for show later changes in it at once. Another page shows them after its
  /// `UpdateContent`. It keeps what it shows when the form was changed before it was put on the next one.
  CForm(CContent content);
  CForm(CContent content, CDocument *document);
  ~CForm();
  /// The elements of the form. Changes in them change the form wherever it is drawn.
  NEEDED(PROPERTY_OF, std::unique_ptr<CContent>, CContent const *, Content)
  /// The colors and lines that the form is painted with, unless its content says otherwise.
  NEEDED(LIVE_PROPERTY_OF, std::unique_ptr<CGraphicState>, CGraphicState const *, GraphicState)
  /// The form as an object of the file.
  READ_ONLY(CPDFStream, Stream)
  LAYERED
  /// Creates an equal form that can be changed on its own.
  std::unique_ptr<CForm> Clone();
  COLOR_CONVERT(CForm)
};

%csmethodmodifiers CPostScript::CPostScript "internal";
/// PostScript code for printers that understand it. Viewers do not show it.
EXPORT(PostScript)
class CPostScript : public CElement {
 public:
  CPostScript(BaseInputNozzle *source);
  ~CPostScript();
  /// The code as an object of the file.
  READ_ONLY(CPDFStream, Stream)
};

/// A gradient that fills the whole clip.
EXPORT(Shading)
class CShading : public CElement {
 public:
  ~CShading();
  /// The space of the gradient's colors.
  READ_ONLY(std::unique_ptr<CColorSpace>, ColorSpace)
  /// A copy of the state that the gradient is painted with; null for nothing special.
  READ_ONLY(std::unique_ptr<CGraphicState>, GraphicState)

 private:
  CShading();
};
