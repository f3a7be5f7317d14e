/*
 * Finds parts of forms and pictures that are marked on one page and drawn, but not shown, on
 * others. The constructor first gathers the marked parts of each stream from the marked pages. It
 * then goes through the pages that draw these streams, hidden ones too, and takes away what one of
 * them shows unmarked. Beyond places the remaining parts on a given page. Parts are kept in the
 * space of the page where their stream was first met under a mark, and toStream leads from there
 * to the stream.
 */
#include "engine/redaction/unseen_parts.h"

#include <algorithm>

#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/content/interpreter.h"
#include "engine/content/resource_walk.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/document/visible_box.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"

namespace {

constexpr double kAll = 0.999;  // of a part, as far as numbers tell

// Where the content of a page draws forms and pictures.
struct Uses : Sink {
  explicit Uses(Box const& visible) : visible(visible) {}

  unsigned Wishes() const override { return kImages | kClips | kHidden; }
  // A picture fills the unit square of its space, whatever its number of samples.
  void TakeImage(ShownImage const& image) override { Add(image.stream, image.state, Box{0, 0, 1, 1}); }
  bool BeginForm(PlacedForm const& form) override {
    std::optional<Box> const box = ReadBox(GetEntry(form.stream, Names::BBox));
    // The box goes through the form's own matrix, but the place that is kept is the state's matrix
    // alone. Beyond has to get the same kind of matrix, or its parts would lie elsewhere.
    if (box && !form.isPostScript) Add(form.stream, form.state, box->Transformed(form.matrix));
    return false;
  }
  void Add(QorObj stream, GraphicState const& state, Box const& box) {
    if (!stream) return;
    // A clip narrows what is seen by its box.
    all.push_back({stream, state.matrix, PolygonAround(box, state.matrix),
                   state.clip ? visible.Intersection(state.clip->box) : visible});
  }

  struct Use {
    QorObj stream;
    Matrix place;
    Polygon around;
    Box seen;  // of the page there
  };
  std::vector<Use> all;
  Box const visible;
};

std::vector<Uses::Use> UsesIn(Document& document, QorObj page) {
  Tolerance const tolerance(page, Damage::Accept);
  WorkScope const scope;
  Uses uses(SeenBox(document, page));
  Interpreter(document, uses).RunPage(page);
  return std::move(uses.all);
}

Polygon Moved(Polygon polygon, Matrix const& matrix) {
  for (Point& corner : polygon) corner = matrix(corner);
  return polygon;
}

// Unless it is there: many pages have marks in the same places, such as those of headings.
void AddPart(std::vector<Polygon>& parts, Polygon polygon) {
  // Each new part is compared with those before it, so the work grows with the square of their
  // number and has to be cancellable.
  EndIfCancelled(static_cast<int64_t>(parts.size()));
  Box const bounds = BoundsOf(polygon);
  bool const isKnown = std::any_of(parts.begin(), parts.end(), [&](Polygon const& part) {
    // The boxes are compared first, as that is cheaper. A part is known when a single earlier one
    // covers more than 0.999 of it; several that cover it together do not count.
    return !BoundsOf(part).Intersection(bounds).IsEmpty() && ConvexPart(part).ShareOf(polygon) > kAll;
  });
  if (!isKnown) parts.push_back(std::move(polygon));
}

}  // namespace

std::vector<QorObj> HiddenPages(Document& document) {
  std::vector<QorObj> pages = TemplatesOf(document);
  auto const isShown = [&](QorObj page) { return document.Part<Pages>().IndexOf(page) >= 0; };
  // A template that is also in the page tree is an ordinary page and is left out here.
  pages.erase(std::remove_if(pages.begin(), pages.end(), isShown), pages.end());
  return pages;
}

Box SeenBox(Document& document, QorObj page) {
  return document.Part<Pages>().IndexOf(page) < 0 ? Box::Empty() : VisibleBox(document, page);
}

UnseenParts::UnseenParts(Document& document, std::vector<MarkedArea> const& marked) {
  std::unordered_map<uint64_t, RedactedArea const*> areas;
  // The method Pages hides the type of that name within this class, hence the "::".
  auto const namesOf = [&](QorObj page) {
    return GetEntry(document.Part<::Pages>().Attribute(page, Names::Resources), Names::XObject);
  };
  for (auto const& [page, area] : marked) {
    areas[page.value] = area;
    if (IsNull(namesOf(page))) continue;
    for (Uses::Use const& use : UsesIn(document, page)) {
      std::optional<Matrix> const back = use.place.Inverse();
      if (!back || !area->Touches(use.around)) continue;
      // A stream that is known keeps the matrix of its first use, as its polygons are stored in
      // that space.
      auto const [known, isNew] = parts_.try_emplace(use.stream.value, Parts{{}, *back, area->Inch72()});
      std::optional<Matrix> const toFirst = known->second.toStream.Inverse();
      // Charts draw one form for each of thousands of dots. What lies beside them would only add up.
      ConvexPart const around(use.around);
      for (ConvexPart const* const part : area->PartsIn(around.Bounds())) {
        Polygon common = around.Inside(part->Corners());
        if (!common.empty()) {
          // Leads from this page to the stream and on to the first page. If the picture lies at 0
          // there and is shifted by 100 here, a mark at 150 is stored at 50.
          AddPart(known->second.polygons, Moved(std::move(common), *back * toFirst.value_or(Matrix())));
        }
      }
    }
  }
  std::unordered_map<uint64_t, std::vector<QorObj>> users;
  std::vector<QorObj> pages = document.Part<::Pages>().All();
  std::vector<QorObj> const hidden = HiddenPages(document);
  pages.insert(pages.end(), hidden.begin(), hidden.end());
  for (QorObj const page : pages) {
    if (parts_.empty()) return;
    bool hasSome = false;
    // Ends at the first stream that matters, and pages without one are spared the reading of their
    // content.
    EnumerateEntries(namesOf(page), [&](QorObj, QorObj stream) { return !(hasSome = parts_.count(stream.value) > 0); });
    if (!hasSome) continue;
    auto const area = areas.find(page.value);
    for (Uses::Use const& use : UsesIn(document, page)) {
      auto const found = parts_.find(use.stream.value);
      std::optional<Matrix> const back = use.place.Inverse(),
                                  toFirst = found == parts_.end() ? back : found->second.toStream.Inverse();
      if (found == parts_.end() || !back || !toFirst) continue;
      constexpr double kEdge = 1;  // points, for samples and lines that are seen on both sides
      Matrix const toParts = *back * *toFirst;
      std::vector<ConvexPart> covers;
      if (area != areas.end()) {
        for (ConvexPart const* const part : area->second->PartsIn(BoundsOf(use.around))) {
          // The marks of this page go into the space of the stored parts, as what they cover is
          // not shown here after redaction.
          covers.emplace_back(Moved(part->Corners(), toParts));
        }
      }
      std::vector<Polygon>& polygons = found->second.polygons;
      // Where nothing is seen, as on hidden pages, no part is taken away, but the page still
      // counts among those that draw the stream.
      if (!use.seen.IsEmpty()) {
        // The window is a point wider than what is seen, so a narrow strip beyond the edge counts
        // as shown.
        ConvexPart const window(PolygonAround(use.seen.Grown(kEdge), toParts));
        polygons = UnseenOf(std::move(polygons), window, covers, found->second.inch72);
      }
      // A stream without parts is out for the remaining pages as well; later uses no longer find
      // it.
      polygons.empty() ? void(parts_.erase(found)) : users[use.stream.value].push_back(page);
    }
  }
  for (auto const& [stream, parts] : parts_) {
    // Filled at the end, since a stream may lose its last part after pages were noted for it. A
    // page that draws several such streams, or one of them twice, comes more than once.
    std::vector<QorObj> const& drawing = users[stream];
    pages_.insert(pages_.end(), drawing.begin(), drawing.end());
  }
}

std::vector<Polygon> UnseenParts::Beyond(RedactedArea const& area, QorObj stream, Matrix const& place) const {
  std::vector<Polygon> parts;
  auto const found = parts_.find(stream.value);
  if (found == parts_.end()) return parts;
  for (Polygon const& polygon : found->second.polygons) {
    // From the first page to the stream, then to this page: where both place it alike, the part
    // lies as it was marked.
    Polygon moved = Moved(polygon, found->second.toStream * place);
    // What the area covers almost wholly goes with it anyway.
    if (area.ShareOf(moved) < kAll) parts.push_back(std::move(moved));
  }
  return parts;
}
