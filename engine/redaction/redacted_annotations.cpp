#include "engine/redaction/redacted_annotations.h"

#include <algorithm>
#include <unordered_set>

#include "engine/annotations/annotations.h"
#include "engine/annotations/redaction_mark.h"
#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"

namespace {

// Their edges may meet those of the area.
bool ReachesInto(QorObj annotation, RedactedArea const& area) {
  constexpr double kEdge = 1;  // points
  std::optional<Box> const box = ReadBox(GetEntry(annotation, Names::Rect));
  if (!box) return false;
  double const x = std::min(kEdge, box->Width() / 4), y = std::min(kEdge, box->Height() / 4);
  if (!area.Touches(PolygonAround({box->left + x, box->bottom + y, box->right - x, box->top - y}))) return false;
  // Marks on several lines have a rectangle around all of them.
  QorObj const corners = GetEntry(annotation, Names::QuadPoints);
  int32_t const count = CountItems(corners);
  if (!count || count % 8) return true;
  for (int32_t i = 0; i < count; i += 8) {
    Polygon quad;
    for (int32_t k = i; k < i + 8; k += 2) {
      quad.push_back({GetDouble(GetItem(corners, k)), GetDouble(GetItem(corners, k + 1))});
    }
    if (area.Touches(ConvexPart(quad).Corners())) return true;
  }
  return false;
}

}  // namespace

std::vector<QorObj> AnnotationsIn(QorObj page, RedactedArea const& area) {
  std::vector<QorObj> found;
  std::unordered_set<uint64_t> known;
  QorObj const list = GetEntry(page, Names::Annots);
  int32_t const count = CountItems(list);
  size_t before;
  do {  // replies may have replies
    before = found.size();
    for (int32_t i = 0; i < count; i++) {
      QorObj const annotation = GetItem(list, i);
      if (!IsDictionary(annotation) || known.count(annotation.value)) continue;
      Atom const subtype = GetName(GetEntry(annotation, Names::Subtype));
      if (subtype == Names::Popup || subtype == Names::Redact) continue;
      QorObj const parent = GetEntry(annotation, Names::IRT);
      if (!known.count(parent.value) && !(before == 0 && ReachesInto(annotation, area))) continue;
      known.insert(annotation.value);
      found.push_back(annotation);
    }
  } while (found.size() > before);
  return found;
}

void ReadSurroundings(QorObj annotation) {
  constexpr int kMostLevels = 100;
  TypeOf(GetEntry(annotation, Names::Popup));
  QorObj field = annotation;
  for (int level = 0; level < kMostLevels && IsDictionary(field); level++) {
    CountItems(GetEntry(field, Names::Kids));
    field = GetEntry(field, Names::Parent);
  }
}

void RemoveAnnotations(QorObj page, std::vector<QorObj> const& annotations) {
  for (QorObj const annotation : annotations) {
    // Damaged files may list it more than once.
    for (int32_t index; (index = FindItem(GetEntry(page, Names::Annots), annotation)) >= 0;) {
      RemoveAnnotation(page, index);
    }
  }
}
