// Puts forms on pages, above or below what they have. The pages' own content stays byte for byte, unless it has a "Q"
// that closes nothing, and what damaged content leaves open is closed first: states, texts, marked content, even a
// string.
//
//   PageStamps stamps(document);
//   for (QorObj const page : pages) stamps.Put(page, form, Matrix::Move(72, 72), PageStamps::Side::Above);
//   stamps.Apply();  // nothing changes before
//
// What is put there is no part of the text for those who read tagged documents aloud. A thousand pages with one form
// share all that they can.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/base/geometry.h"
#include "engine/content/enclosure.h"
#include "engine/document/document.h"

class PageStamps {
 public:
  enum class Side : uint8_t { Above, Below };

  explicit PageStamps(Document& document) : document_(document) {}

  // The matrix leads from the space around the form to the page's. Edits of the page that callers have not written yet
  // are written first.
  void Put(QorObj page, QorObj form, Matrix const& place, Side side);
  void Apply();

 private:
  struct Change {
    std::string above;
    std::vector<std::string> below;              // the lowest comes last
    std::optional<Enclosure> enclosure;          // for what is above
    std::vector<std::pair<Atom, QorObj>> forms;  // for its resources
  };

  Atom NameOf(QorObj page, QorObj form);
  QorObj StreamOf(std::string const& text);
  QorObj ContentsOf(QorObj page, Change const& change);

  Document& document_;
  std::map<std::string, QorObj> streams_;  // by their text
  std::map<uint64_t, Atom> names_;         // by the form, the last one
  int lastName_ = 0;
  std::map<uint64_t, Change> changes_;  // by the page
};
