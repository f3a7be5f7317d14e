// Parts of forms and pictures that marks cover on one page, and that others draw, too, although they do not show them.
// The halves of a scanned spread are such, and all else of which each page has a part behind a clip or off its edge.
//
//   UnseenParts const parts(document, marked);
//   for (Polygon const& part : parts.Beyond(area, form.stream, form.state.matrix)) …  // goes as well
#pragma once

#include <unordered_map>
#include <vector>

#include "engine/document/document.h"
#include "engine/redaction/redacted_area.h"

// Pages that no reader shows: programs make new ones of them.
std::vector<QorObj> HiddenPages(Document& document);

// What readers show of a page; empty for those.
Box SeenBox(Document& document, QorObj page);

class UnseenParts {
 public:
  UnseenParts() = default;
  struct MarkedArea {
    QorObj page;
    RedactedArea const* area;
  };
  UnseenParts(Document& document, std::vector<MarkedArea> const& marked);

  // Those that draw some.
  std::vector<QorObj> const& Pages() const { return pages_; }

  // Those besides the area of a page whose content draws the stream with this matrix, as they lie there.
  std::vector<Polygon> Beyond(RedactedArea const& area, QorObj stream, Matrix const& place) const;

 private:
  struct Parts {
    std::vector<Polygon> polygons;
    Matrix toStream;  // from the page on which they were marked first
    double inch72;    // there
  };
  std::unordered_map<uint64_t, Parts> parts_;  // by the stream
  std::vector<QorObj> pages_;
};
