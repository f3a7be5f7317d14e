#include "engine/redaction/path_cutting.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "engine/base/cancel.h"
#include "engine/editing/element.h"
#include "engine/redaction/line_cutting.h"
#include "engine/render/outlines.h"

namespace {

// From the page's space to one in which lines are fine enough for curves, with the area in the middle.
constexpr double kFineness = 8;

Matrix ToFine(Point middle) { return Matrix::Move(-middle.x, -middle.y) * Matrix::Scale(kFineness, kFineness); }

Point MiddleOf(Box const& box) { return {(box.left + box.right) / 2, (box.bottom + box.top) / 2}; }

// The procedure writes contours in the fine space; they come back in that of the page.
template <class Procedure>
std::vector<Polygon> Contours(Point middle, Procedure&& write) {
  DisplayList list;
  ContourWriter writer(list);
  write(writer);
  DisplayList::Contours const written = writer.Finish();
  std::vector<Polygon> contours;
  for (uint32_t i = written.first; i < written.first + written.count; i++) {
    Polygon& contour = contours.emplace_back();
    for (uint32_t k = list.ContourBegin(i); k < list.contourEnds[i]; k++) {
      contour.push_back(Point{list.points[k].x, list.points[k].y} * (1 / kFineness) + middle);
    }
  }
  return contours;
}

// A part of a path from one move to the next.
struct Piece {
  Path path;
  std::vector<Polygon> contours;  // as it is filled; none where the area is far away
  bool isCut = false;
};

std::vector<Piece> PiecesOf(Path const& path) {
  std::vector<Piece> pieces;
  double const* numbers = path.numbers.data();
  Point start;
  bool isClosed = true;
  for (PathOperator const kind : path.operators) {
    int const count = NumbersOf(kind);
    bool const isMove = kind == PathOperator::MoveTo || kind == PathOperator::Rect;
    if (isMove || (isClosed && kind != PathOperator::ClosePath) || pieces.empty()) {
      pieces.emplace_back();
      if (!isMove) pieces.back().path.MoveTo(start);
    }
    if (isMove) start = {numbers[0], numbers[1]};
    Path& piece = pieces.back().path;
    piece.operators.push_back(kind);
    piece.numbers.insert(piece.numbers.end(), numbers, numbers + count);
    isClosed = kind == PathOperator::ClosePath || kind == PathOperator::Rect;
    numbers += count;
  }
  // A move alone paints nothing, but many programs write one where the last part began.
  auto const isMove = [](Piece const& piece) { return piece.path.operators == std::vector{PathOperator::MoveTo}; };
  pieces.erase(std::remove_if(pieces.begin(), pieces.end(), isMove), pieces.end());
  return pieces;
}

// Whether the lines fill any of the part. Nothing of them is in it when only their edges meet.
bool IsFilled(std::vector<Piece> const& pieces, ConvexPart const& part, bool isEvenOdd, bool onlyEdges) {
  constexpr double kShort = 0.01;
  Point const middle = part.Middle();
  int turns = 0;
  for (Piece const& piece : pieces) {
    for (Polygon const& contour : piece.contours) {
      for (size_t i = 0; i < contour.size(); i++) {
        Point const a = contour[i], b = contour[(i + 1) % contour.size()];
        auto const [begin, end] = part.PartOf(a, b);
        if ((end - begin) * std::hypot(b.x - a.x, b.y - a.y) > kShort) return true;
        if ((a.y <= middle.y) == (b.y <= middle.y)) continue;
        double const x = a.x + (b.x - a.x) * ((middle.y - a.y) / (b.y - a.y));
        if (x > middle.x) turns += b.y > a.y ? 1 : -1;
      }
    }
  }
  return !onlyEdges && (isEvenOdd ? turns % 2 != 0 : turns != 0);
}

// Joins polygons along the sides of the part that has cut them. Where an edge runs to and fro, as beside a hole or
// between two pieces, some readers would show it as a fine line.
std::vector<Polygon> JoinedAlong(ConvexPart const& part, std::vector<Polygon> const& polygons) {
  struct Corner {
    Point place;
    size_t next;
    bool isOnSide = false, isDone = false;
  };
  constexpr double kSame = 1e-6;  // points
  std::vector<Corner> corners;
  for (Polygon const& polygon : polygons) {
    size_t const begin = corners.size();
    for (size_t i = 0; i < polygon.size(); i++) corners.push_back({polygon[i], begin + (i + 1) % polygon.size()});
  }
  auto const across = [](Point a, Point b) { return a.x * b.y - a.y * b.x; };
  Polygon const& sides = part.Corners();
  for (size_t side = 0; side < sides.size(); side++) {
    Point const start = sides[side], way = sides[(side + 1) % sides.size()] - start;
    double const length = std::hypot(way.x, way.y);
    if (!(length > 0)) continue;
    Point const along = way * (1 / length);
    auto const isOn = [&](Corner const& corner) { return std::abs(across(along, corner.place - start)) < kSame; };
    auto const place = [&](size_t i) { return along.x * corners[i].place.x + along.y * corners[i].place.y; };
    std::vector<std::pair<double, size_t>> begins, ends;
    for (size_t i = 0; i < corners.size(); i++) {
      if (!isOn(corners[i]) || !isOn(corners[corners[i].next])) continue;
      begins.emplace_back(place(i), i);
      ends.emplace_back(place(corners[i].next), corners[i].next);
    }
    // However the ends are shared out, the edges add up to the same. In this order they are shortest.
    std::sort(begins.begin(), begins.end());
    std::sort(ends.begin(), ends.end());
    for (size_t i = 0; i < begins.size(); i++) {
      corners[begins[i].second].next = ends[i].second;
      corners[begins[i].second].isOnSide = corners[ends[i].second].isOnSide = true;
    }
  }
  std::vector<Polygon> joined;
  for (size_t first = 0; first < corners.size(); first++) {
    std::vector<Corner> around;
    for (size_t i = first; !corners[i].isDone; i = corners[i].next) {
      corners[i].isDone = true;
      around.push_back(corners[i]);
    }
    Polygon polygon;
    for (size_t i = 0; i < around.size(); i++) {
      Point const before = polygon.empty() ? around.back().place : polygon.back(),
                  after = around[(i + 1) % around.size()].place, way = around[i].place - before;
      bool const isCorner = std::abs(across(way, after - around[i].place)) > kSame * std::hypot(way.x, way.y);
      if (isCorner || !around[i].isOnSide) polygon.push_back(around[i].place);
    }
    if (polygon.size() > 2) joined.push_back(std::move(polygon));
  }
  return joined;
}

bool Cut(std::vector<Piece>& pieces, RedactedArea const& area, bool isEvenOdd, bool onlyEdges = false) {
  bool isCut = false;
  Box around = Box::Empty();
  for (Piece const& piece : pieces) {
    for (Polygon const& contour : piece.contours) around.Add(BoundsOf(contour));
  }
  for (ConvexPart const* const found : area.PartsIn(around)) {
    ConvexPart const& part = *found;
    constexpr int kWork = 1000;
    EndIfCancelled(kWork);
    if (!IsFilled(pieces, part, isEvenOdd, onlyEdges)) continue;
    isCut = true;
    std::vector<Polygon> rest;
    Piece* last = nullptr;
    for (Piece& piece : pieces) {
      auto const isBeside = [&part](Polygon const& contour) {
        return BoundsOf(contour).Intersection(part.Bounds()).IsEmpty();
      };
      auto const near = std::stable_partition(piece.contours.begin(), piece.contours.end(), isBeside);
      if (near == piece.contours.end()) continue;
      piece.isCut = true;
      last = &piece;
      for (auto contour = near; contour != piece.contours.end(); ++contour) part.AddOutside(std::move(*contour), rest);
      piece.contours.erase(near, piece.contours.end());
    }
    if (!last) continue;
    std::vector<Polygon> joined = JoinedAlong(part, rest);
    std::move(joined.begin(), joined.end(), std::back_inserter(last->contours));
  }
  return isCut;
}

void AddPath(Path const& path, Path& target) {
  target.operators.insert(target.operators.end(), path.operators.begin(), path.operators.end());
  target.numbers.insert(target.numbers.end(), path.numbers.begin(), path.numbers.end());
}

void AddContours(std::vector<Polygon> const& contours, Matrix const& fromPage, Path& target) {
  // Old corners come back as they were: edges between two pixels would else fall on either side.
  constexpr double kFinest = 1e-4;  // points
  double const step = std::pow(10, std::floor(std::log10(kFinest * fromPage.MeanScale())));
  auto const rounded = [step](Point p) { return Point{std::round(p.x / step) * step, std::round(p.y / step) * step}; };
  for (Polygon const& contour : contours) {
    for (size_t i = 0; i < contour.size(); i++) {
      Point const corner = rounded(fromPage(contour[i]));
      i ? target.LineTo(corner) : target.MoveTo(corner);
    }
    target.Close();
  }
}

std::optional<Path> CutShape(Path const& path, Matrix const& matrix, bool isEvenOdd, RedactedArea const& area,
                             bool onlyEdges) {
  if (Bounds(path, matrix).Intersection(area.Bounds()).IsEmpty()) return {};
  std::optional<Matrix> const fromPage = matrix.Inverse();
  if (!fromPage) return Path();  // it is flat
  Point const middle = MiddleOf(area.Bounds());
  std::vector<Piece> pieces = PiecesOf(path);
  for (Piece& piece : pieces) {
    if (Bounds(piece.path, matrix).Intersection(area.Bounds()).IsEmpty()) continue;
    piece.contours =
        Contours(middle, [&](ContourWriter& writer) { ForEachSegment(piece.path, matrix * ToFine(middle), writer); });
  }
  if (!Cut(pieces, area, isEvenOdd, onlyEdges)) return {};
  Path rest;
  for (Piece const& piece : pieces) {
    piece.isCut ? AddContours(piece.contours, *fromPage, rest) : AddPath(piece.path, rest);
  }
  return rest;
}

std::optional<Polygon> RectangleOf(Path const& path, Matrix const& matrix) {
  double const* const n = path.numbers.data();
  auto const isClosing = [](PathOperator kind) { return kind == PathOperator::ClosePath; };
  auto const onlyCloses = [&] { return std::all_of(path.operators.begin() + 1, path.operators.end(), isClosing); };
  if (!path.operators.empty() && path.operators[0] == PathOperator::Rect && onlyCloses()) {
    return PolygonAround({n[0], n[1], n[0] + n[2], n[1] + n[3]}, matrix);
  }
  Polygon corners;
  for (size_t i = 0; i < path.operators.size(); i++) {
    PathOperator const kind = path.operators[i];
    if (kind == PathOperator::ClosePath && i + 1 == path.operators.size()) continue;
    if (kind != (i ? PathOperator::LineTo : PathOperator::MoveTo) || i > 4) return {};
    corners.push_back({n[2 * i], n[2 * i + 1]});
  }
  auto const isSame = [](Point a, Point b) { return std::hypot(a.x - b.x, a.y - b.y) < 1e-3; };
  if (corners.size() == 5 && isSame(corners[0], corners[4])) corners.pop_back();
  if (corners.size() != 4 || !isSame(corners[0] + corners[2], corners[1] + corners[3])) return {};
  for (Point& corner : corners) corner = matrix(corner);
  return corners;
}

// Whether the corners beside the area tell where all are.
bool TellsAllCorners(Polygon const& rectangle, RedactedArea const& area) {
  auto const isIn = [&area](Point corner) {
    std::vector<ConvexPart const*> const parts = area.PartsIn({corner.x, corner.y, corner.x, corner.y});
    return std::any_of(parts.begin(), parts.end(), [corner](ConvexPart const* part) { return part->Contains(corner); });
  };
  return std::count_if(rectangle.begin(), rectangle.end(), isIn) <= 1;
}

}  // namespace

std::optional<Path> CutFill(Path const& path, Matrix const& matrix, bool isEvenOdd, RedactedArea const& area) {
  return CutShape(path, matrix, isEvenOdd, area, false);
}

std::optional<Path> CutClip(Path const& path, Matrix const& matrix, bool isEvenOdd, RedactedArea const& area) {
  std::optional<Polygon> const corners = RectangleOf(path, matrix);
  if (corners && TellsAllCorners(*corners, area)) return {};
  return CutShape(path, matrix, isEvenOdd, area, true);
}

std::optional<Path> WithoutLetters(Path const& path, Matrix const& matrix, RedactedArea const& area,
                                   RedactedArea const& letters, RedactedArea const& words) {
  constexpr double kThin = 0.01;  // points: of lines that are upright, or level
  Box const whole = Bounds(path, matrix).Grown(kThin);
  if (letters.PartsIn(whole).empty() && words.PartsIn(whole).empty()) return {};
  struct Outline {
    Path path;
    Polygon points;  // none of a rectangle, which is no letter
  };
  std::vector<Outline> rest;
  std::vector<Polygon> gone;
  auto const liesIn = [](Polygon const& points, RedactedArea const& places) {
    std::vector<ConvexPart const*> const parts = places.PartsIn(BoundsOf(points).Grown(kThin));
    return std::any_of(parts.begin(), parts.end(), [&](ConvexPart const* part) {
      return std::all_of(points.begin(), points.end(), [part](Point point) { return part->Contains(point); });
    });
  };
  for (Piece& piece : PiecesOf(path)) {
    Polygon points;
    if (piece.path.operators[0] != PathOperator::Rect) {
      for (size_t i = 0; i + 1 < piece.path.numbers.size(); i += 2) {
        points.push_back(matrix({piece.path.numbers[i], piece.path.numbers[i + 1]}));
      }
      Polygon const around = ConvexPart(points).Corners();
      if (liesIn(points, words) || (liesIn(points, letters) && area.Touches(around))) {
        gone.push_back(around);
        continue;
      }
    }
    rest.push_back({std::move(piece.path), std::move(points)});
  }
  if (gone.empty()) return {};
  Path result;
  RedactedArea const lost(gone, area.Inch72());
  for (Outline const& outline : rest) {  // holes of letters go with these: they would be filled
    if (outline.points.empty() || !liesIn(outline.points, lost)) AddPath(outline.path, result);
  }
  return result;
}

std::vector<Path> ClipsAround(Path const& path, Matrix const& matrix, bool isEvenOdd, Box const& painted,
                              RedactedArea const& area) {
  constexpr double kBeyond = 10;  // points: more than readers move edges
  std::optional<Polygon> const corners = RectangleOf(path, matrix);
  std::optional<Matrix> const fromPage = matrix.Inverse();
  if (!fromPage || (!corners && CutClip(path, matrix, isEvenOdd, area))) return {};
  Polygon const around = PolygonAround(painted.Grown(kBeyond * area.Inch72()));
  if (corners && !TellsAllCorners(*corners, area)) return {};
  std::vector<Path> clips;
  std::vector<std::vector<Box>> holes;  // of each, which must not meet
  Polygon const& cut = corners ? *corners : around;
  for (ConvexPart const* const found : area.PartsIn(BoundsOf(cut))) {
    ConvexPart const& part = *found;
    if (!part.Touches(cut)) continue;
    size_t i = 0;
    auto const meets = [&](Box const& hole) { return !hole.Intersection(part.Bounds()).IsEmpty(); };
    while (i < clips.size() && std::any_of(holes[i].begin(), holes[i].end(), meets)) i++;
    if (i == clips.size()) {
      AddContours({around}, *fromPage, clips.emplace_back());
      holes.emplace_back();
    }
    AddContours({part.Corners()}, *fromPage, clips[i]);
    holes[i].push_back(part.Bounds());
  }
  return clips;
}

std::optional<CutLines> CutStroke(Path const& path, Matrix const& matrix, LineStyle const& line,
                                  RedactedArea const& area) {
  std::optional<Matrix> const fromPage = matrix.Inverse();
  if (!fromPage)
    return Bounds(path, matrix).Intersection(area.Bounds()).IsEmpty() ? std::nullopt : std::optional(CutLines());
  // The finest lines have no outline of their own, and are as wide as a pixel of a screen or of paper.
  double const finest = 0.5 * area.Inch72();
  LineStyle style = line;
  if (double const scale = matrix.MeanScale(); scale > 0) style.width = std::max(style.width, finest / scale);
  Point const middle = MiddleOf(area.Bounds());
  constexpr double kFar = Cells::kFarthest;
  CutLines result;
  // Both answer whether anything had to go. What stays is a line in `rest`, or an outline.
  auto const outline = [&](Path const& lines, LineStyle const& like, Path& rest) {
    std::vector<Piece> one{
        {lines, Contours(middle, [&](ContourWriter& writer) {
           AddStroke(writer, lines, matrix * ToFine(middle), like, {0, false}, {-kFar, -kFar, kFar, kFar});
         })}};
    bool const isCut = Cut(one, area, false);
    isCut ? AddContours(one[0].contours, *fromPage, result.outlines) : AddPath(lines, rest);
    return isCut;
  };
  auto const cut = [&](Path const& piece, LineStyle const& like, Path& rest) {
    if (StrokeBounds(piece, like, matrix).Intersection(area.Bounds()).IsEmpty()) {
      AddPath(piece, rest);
      return false;
    }
    std::optional<ShortenedLines> const shorter = ShortenLines(piece, matrix, like, area);
    if (!shorter) return outline(piece, like, rest);
    AddPath(shorter->isCut ? shorter->lines : piece, rest);
    return (!shorter->cutAlong.IsEmpty() && outline(shorter->cutAlong, like, rest)) || shorter->isCut;
  };
  bool isCut = false;
  LineStyle solid = style;
  solid.dashes = nullptr;
  for (Piece const& piece : PiecesOf(path)) {
    bool const isNear = !StrokeBounds(piece.path, style, matrix).Intersection(area.Bounds()).IsEmpty();
    std::vector<Path> const dashes = isNear && style.dashes ? DashesOf(piece.path, style) : std::vector<Path>();
    if (dashes.empty()) {
      isCut = cut(piece.path, style, result.lines) || isCut;
      continue;
    }
    Path rest;
    bool isDashCut = false;
    for (Path const& dash : dashes) isDashCut = cut(dash, solid, rest) || isDashCut;
    isDashCut ? AddPath(rest, result.dashes) : AddPath(piece.path, result.lines);
    isCut = isCut || isDashCut;
  }
  if (!isCut) return {};
  return result;
}
