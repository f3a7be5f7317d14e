// The order that a tagged document gives its content, by its structure tree.
//
//   StructureOrder& order = document.Part<StructureOrder>();
//   if (order.PlaceOf(page, 3) < order.PlaceOf(page, 7)) …  // the content marked with 3 is read first
#pragma once

#include <optional>
#include <unordered_map>
#include <vector>

#include "engine/document/document.h"

class StructureOrder : public DocumentPart {
 public:
  explicit StructureOrder(Document& document) : document_(document) {}

  bool IsTagged() const;

  // The place of content that is marked with a number in a page or form: on every level of the tree, from the root
  // down, the place among its brothers. Empty for what is not in the tree.
  using Place = std::vector<int32_t>;
  Place PlaceOf(QorObj owner, int32_t mark);

 private:
  int32_t IndexIn(QorObj parent, uint64_t child);
  QorObj ParentOf(QorObj element);

  Document& document_;
  uint64_t changes_ = 0;  // of the document, when the rest was read
  std::unordered_map<uint64_t, std::unordered_map<uint64_t, int32_t>> indexes_;  // of children, by their parents
  std::optional<std::unordered_map<uint64_t, QorObj>> parents_;  // read where elements do not name theirs
};
