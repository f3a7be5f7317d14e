/*
 * Stores the geometry of lines, circles, squares, polygons, polylines and ink in their
 * dictionaries, and draws their appearances from it. Each GenerateAppearance takes the same path:
 * Appearance::Of gives a canvas or nothing, the shape is read from the dictionary and added as a
 * path, and MakeForm turns the result into a form. Circles and squares are laid out from the
 * annotation's rectangle; the others are drawn from their points, and FitRect follows once the
 * drawing is complete. Line endings of lines and polylines share one pair of helpers, with 0 for
 * the start and 1 for the end.
 */
#include "annotations/shapes.h"

#include <stdexcept>

#include "annotations/line_endings.h"
#include "framework/exceptions.h"

namespace {

constexpr char kTooOld[] =
    "Specialized annotations (e.g., circle, square, line, etc.) cannot be set to a version below 1.3";

// Keys by the version they belong to, newest first, then the floor and the message for going below
// it. A line with "LE" is thus listed under 1.4, while a plain one can go down to 1.3.
FeatureLevels const kLine{
    {{1.7, {"LLO", "CP", "Measure", "CO"}}, {1.6, {"LL", "LLE", "Cap", "IT"}}, {1.4, {"LE", "IC"}}}, 1.3, kTooOld};
FeatureLevels const kCircleOrSquare{{{1.5, {"BE", "RD"}}, {1.4, {"IC"}}}, 1.3, kTooOld};
FeatureLevels const kPolyLine{
    {{1.7, {"Measure"}}, {1.6, {"IT"}}}, 1.5, "PolyLine annotations cannot be set to a version below 1.5"};
FeatureLevels const kPolygon{
    {{1.7, {"Measure"}}, {1.6, {"IT"}}}, 1.5, "Polygon annotations cannot be set to a version below 1.5"};
FeatureLevels const kInk{{}, 1.3, kTooOld};

// Hands back the very list it was given, so that it can stand among the arguments of a base
// constructor. The check then runs before that constructor does, and a list of one vertex throws
// before there is any annotation.
std::vector<CPoint> const& CheckVertices(char const* subtype, std::vector<CPoint> const& vertices) {
  if (vertices.size() < 2) {
    throw Refusal(std::string("Cannot create a ") + subtype + "Annotation with less than 2 vertices.");
  }
  return vertices;
}

}  // namespace

// ---- Lines ----------------------------------------------------------------------------------------------------------

CLineAnnotation::CLineAnnotation(CPage const& page, CRect const& rect, CPoint const& start, CPoint const& end,
                                 int32_t index)
    : BorderedAnnotation(page, StringToWString(AnnotationSubtype::Line), rect, index) {
  // Written at once, because GetPoint throws when the points are not there.
  Qor::PutByKey(Dictionary(), "L", NewPoints(Dictionary(), {start, end}));
}

CPoint CLineAnnotation::GetPoint(size_t index) const {
  std::vector<CPoint> const points = ReadPoints(Qor::GetByKey(Dictionary(), "L"));
  // Only the point asked for has to exist: with a single point stored, index 0 still works and
  // index 1 throws.
  if (points.size() <= index)
    throw Coded<InternalError>(EngineError::BadObject, "Error reading annotation endpoints, possibly invalid.");
  return points[index];
}

void CLineAnnotation::SetPoint(size_t index, CPoint const& point) {
  std::vector<CPoint> points = ReadPoints(Qor::GetByKey(Dictionary(), "L"));
  // Leaves exactly two points, whatever was stored. If none were read, setting index 0 to (10, 20)
  // puts both ends at (10, 20) until the other is set; a third point would be cut off. The index
  // must be 0 or 1.
  points.resize(2, point);
  points[index] = point;
  Qor::PutByKey(Dictionary(), "L", NewPoints(Dictionary(), points));
}

LineEndingStyle CLineAnnotation::GetStartPointEndingStyle() const { return ReadLineEnding(Dictionary(), 0); }
void CLineAnnotation::SetStartPointEndingStyle(LineEndingStyle style) { WriteLineEnding(Dictionary(), 0, style); }
LineEndingStyle CLineAnnotation::GetEndPointEndingStyle() const { return ReadLineEnding(Dictionary(), 1); }
void CLineAnnotation::SetEndPointEndingStyle(LineEndingStyle style) { WriteLineEnding(Dictionary(), 1, style); }

std::unique_ptr<CForm> CLineAnnotation::GenerateAppearance() const {
  std::optional<Appearance> appearance = Appearance::Of(*this);
  if (!appearance) return nullptr;
  // Without a visible line the points are not even read, so damaged ones do not throw. The form is
  // still made, with nothing drawn in it.
  if (appearance->HasLine()) {
    CPoint const start = GetStartPoint(), end = GetEndPoint();
    CPath line;
    AddLines(line, {start, end});
    appearance->Add(line, PaintOp::Stroke);
    // Each ending is given the opposite end as the point it comes from, which makes the two face
    // away from each other.
    AddLineEnding(*appearance, GetStartPointEndingStyle(), end, start);
    AddLineEnding(*appearance, GetEndPointEndingStyle(), start, end);
  }
  appearance->FitRect(*this);
  return appearance->MakeForm();
}

FeatureLevels const* CLineAnnotation::OwnLevels() const { return &kLine; }

// ---- Circles and squares --------------------------------------------------------------------------------------------

CCircleAnnotation::CCircleAnnotation(CPage const& page, CRect const& rect, int32_t index)
    : BorderedAnnotation(page, StringToWString(AnnotationSubtype::Circle), rect, index) {}

std::unique_ptr<CForm> CCircleAnnotation::GenerateAppearance() const {
  std::optional<Appearance> appearance = Appearance::Of(*this);
  if (!appearance) return nullptr;
  CPath ellipse;
  // The rectangle defines the ellipse, so it is inset for the drawing and not fitted to it
  // afterwards.
  AddEllipse(ellipse, appearance->Inset(GetRect()));
  // There is no HasLine test as for lines, since the inside may have to be filled even when no
  // border shows.
  appearance->Add(ellipse, PaintOp::Fill | PaintOp::Stroke);
  return appearance->MakeForm();
}

FeatureLevels const* CCircleAnnotation::OwnLevels() const { return &kCircleOrSquare; }

CSquareAnnotation::CSquareAnnotation(CPage const& page, CRect const& rect, int32_t index)
    : BorderedAnnotation(page, StringToWString(AnnotationSubtype::Square), rect, index) {}

std::unique_ptr<CForm> CSquareAnnotation::GenerateAppearance() const {
  std::optional<Appearance> appearance = Appearance::Of(*this);
  if (!appearance) return nullptr;
  appearance->AddBorder(GetRect(), PaintOp::Fill | PaintOp::Stroke);
  return appearance->MakeForm();
}

FeatureLevels const* CSquareAnnotation::OwnLevels() const { return &kCircleOrSquare; }

// ---- Polygons and polylines -----------------------------------------------------------------------------------------

VertexAnnotation::VertexAnnotation(CPage const& page, char const* subtype, CRect const& rect,
                                   std::vector<CPoint> const& vertices, int32_t index)
    : BorderedAnnotation(page, StringToWString(subtype), rect, index) {
  // The entry is written only after the base class has set up the dictionary that it goes into.
  SetVertices(vertices);
}

// Throws when the entry is missing or no array, unlike GetNumScribbles, which reads that as zero.
std::vector<CPoint> VertexAnnotation::GetVertices() const {
  QorObj const vertices = Qor::GetByKey(Dictionary(), "Vertices");
  if (Qor::TypeOf(vertices) != ObjectType::Array) {
    throw Coded<InternalError>(EngineError::BadObject, "Error reading annotation vertices, possibly invalid.");
  }
  return ReadPoints(vertices);
}

// Does not ask for two vertices as the constructors of the derived classes do, so the drawing
// methods check the count themselves.
void VertexAnnotation::SetVertices(std::vector<CPoint> const& vertices) {
  Qor::PutByKey(Dictionary(), "Vertices", NewPoints(Dictionary(), vertices));
}

CPolyLineAnnotation::CPolyLineAnnotation(CPage const& page, CRect const& rect, std::vector<CPoint> const& vertices,
                                         int32_t index)
    : VertexAnnotation(page, AnnotationSubtype::PolyLine, rect, CheckVertices(AnnotationSubtype::PolyLine, vertices),
                       index) {}

LineEndingStyle CPolyLineAnnotation::GetStartPointEndingStyle() const { return ReadLineEnding(Dictionary(), 0); }
void CPolyLineAnnotation::SetStartPointEndingStyle(LineEndingStyle style) { WriteLineEnding(Dictionary(), 0, style); }
LineEndingStyle CPolyLineAnnotation::GetEndPointEndingStyle() const { return ReadLineEnding(Dictionary(), 1); }
void CPolyLineAnnotation::SetEndPointEndingStyle(LineEndingStyle style) { WriteLineEnding(Dictionary(), 1, style); }

std::unique_ptr<CForm> CPolyLineAnnotation::GenerateAppearance() const {
  std::optional<Appearance> appearance = Appearance::Of(*this);
  if (!appearance) return nullptr;
  // Vertices are read only if there is a line to draw; otherwise an empty list skips the block.
  // The test for more than one point also keeps size() - 2 below from wrapping around.
  if (std::vector<CPoint> const points = appearance->HasLine() ? GetVertices() : std::vector<CPoint>();
      points.size() > 1) {
    CPath lines;
    AddLines(lines, points);
    appearance->Add(lines, PaintOp::Stroke);
    // The direction of an ending comes from the neighboring vertex. For A, B, C the start at A
    // comes from B, and the end at C comes from B too; with two vertices it is simply the other
    // one.
    AddLineEnding(*appearance, GetStartPointEndingStyle(), points[1], points[0]);
    AddLineEnding(*appearance, GetEndPointEndingStyle(), points[points.size() - 2], points.back());
  }
  appearance->FitRect(*this);
  return appearance->MakeForm();
}

FeatureLevels const* CPolyLineAnnotation::OwnLevels() const { return &kPolyLine; }

CPolygonAnnotation::CPolygonAnnotation(CPage const& page, CRect const& rect, std::vector<CPoint> const& vertices,
                                       int32_t index)
    : VertexAnnotation(page, AnnotationSubtype::Polygon, rect, CheckVertices(AnnotationSubtype::Polygon, vertices),
                       index) {}

std::unique_ptr<CForm> CPolygonAnnotation::GenerateAppearance() const {
  std::optional<Appearance> appearance = Appearance::Of(*this);
  if (!appearance) return nullptr;
  // Read whether or not there is a line, because a polygon without a border can still be filled.
  if (std::vector<CPoint> const points = GetVertices(); points.size() > 1) {
    CPath lines;
    AddLines(lines, points);
    // Adds the edge from the last vertex back to the first. Three vertices give two lines, and the
    // stroke would leave the third side open without this.
    lines.ClosePath();
    appearance->Add(lines, PaintOp::Fill | PaintOp::Stroke);
  }
  appearance->FitRect(*this);
  return appearance->MakeForm();
}

FeatureLevels const* CPolygonAnnotation::OwnLevels() const { return &kPolygon; }

// ---- Ink ------------------------------------------------------------------------------------------------------------

CInkAnnotation::CInkAnnotation(CPage const& page, CRect const& rect, int32_t index)
    : BorderedAnnotation(page, StringToWString(AnnotationSubtype::Ink), rect, index) {
  // A new annotation has an empty list, not a missing one: drawing it throws when the entry is no
  // array.
  Qor::PutByKey(Dictionary(), "InkList", Qor::NewArray(Qor::GetStore(Dictionary()), false, 4));
}

int32_t CInkAnnotation::GetNumScribbles() const {
  QorObj const list = Qor::GetByKey(Dictionary(), "InkList");
  // Anything but an array counts as no scribbles, which lets the index checks below cover a
  // damaged entry as well.
  return Qor::TypeOf(list) == ObjectType::Array ? Qor::CountItems(list) : 0;
}

std::unique_ptr<std::vector<CPoint>> CInkAnnotation::GetScribble(int32_t index) const {
  // With two scribbles, 0 and 1 are valid; 2 and -1 give null. A scribble without points gives an
  // empty vector instead.
  if (index < 0 || index >= GetNumScribbles()) return nullptr;
  return std::make_unique<std::vector<CPoint>>(ReadPoints(Qor::GetItem(Qor::GetByKey(Dictionary(), "InkList"), index)));
}

void CInkAnnotation::AddScribble(std::vector<CPoint> const& points) {
  QorObj const list = NeedOwnEntry(Dictionary(), "InkList", ObjectType::Array);
  // Inserting at the current count appends, so earlier scribbles keep their indexes.
  Qor::InsertItem(list, Qor::CountItems(list), NewPoints(Dictionary(), points));
}

void CInkAnnotation::RemoveScribble(int32_t index) {
  // A bad index is ignored. As this returns early for a missing list too, NeedOwnEntry is reached
  // only when there is an array with something to remove.
  if (index < 0 || index >= GetNumScribbles()) return;
  Qor::RemoveItemAt(NeedOwnEntry(Dictionary(), "InkList", ObjectType::Array), index);
}

std::unique_ptr<CForm> CInkAnnotation::GenerateAppearance() const {
  std::optional<Appearance> appearance = Appearance::Of(*this);
  if (!appearance) return nullptr;
  if (appearance->HasLine()) {
    // Checked here because GetNumScribbles would report zero and the damage would pass for an
    // empty drawing.
    if (Qor::TypeOf(Qor::GetByKey(Dictionary(), "InkList")) != ObjectType::Array) {
      throw Coded<InternalError>(EngineError::BadObject, "Error reading annotation inklist, possibly invalid.");
    }
    appearance->State().SetLineCap(LineCap::Round);  // without which dots do not show
    appearance->State().SetLineJoin(LineJoin::Round);
    CPath lines;
    bool isEmpty = true;
    for (int32_t i = 0; i < GetNumScribbles(); i++) {
      // The index is below the count, so GetScribble cannot return null here.
      std::vector<CPoint> points = *GetScribble(i);
      if (points.empty()) continue;
      // One point makes no line. Doubled, it becomes a line of no length, which the round cap set
      // above paints as a dot.
      if (points.size() == 1) points.push_back(points[0]);
      AddLines(lines, points);
      isEmpty = false;
    }
    // All scribbles are stroked as one path, and nothing is added if none of them had points.
    if (!isEmpty) appearance->Add(lines, PaintOp::Stroke);
  }
  appearance->FitRect(*this);
  return appearance->MakeForm();
}

FeatureLevels const* CInkAnnotation::OwnLevels() const { return &kInk; }
