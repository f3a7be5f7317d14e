// The order that a tagged document gives its content, by its structure tree.
//
//   std::vector<uint32_t> const ranks = document.Part<StructureOrder>().RanksOf({{page, 3}, {page, 7}});
//   if (ranks[0] < ranks[1]) …  // the content marked with 3 is read first
#pragma once

#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/document/document.h"

class StructureOrder : public DocumentPart {
 public:
  explicit StructureOrder(Document& document) : document_(document) {}

  bool IsTagged() const;

  struct Mark {  // content that has a number in a page or form
    QorObj owner;
    int32_t number;
  };
  // Numbers that grow as the content is read; 0 for what is not in the tree.
  std::vector<uint32_t> RanksOf(std::vector<Mark> const& marks);

 private:
  using Place = std::vector<int32_t>;  // among its brothers, on every level of the tree from the root down
  std::optional<int32_t> IndexIn(QorObj parent, uint64_t child);
  bool FindOnWayBack(Mark mark, Place& place);
  void ReadAll();

  Document& document_;
  uint64_t changes_ = 0;  // of the document, when the rest was read
  std::unordered_map<uint64_t, std::unordered_map<uint64_t, int32_t>> indexes_;  // of children, by their parents
  // Places in the whole tree, which is read where the way back is wrong, as some design programs write it.
  std::optional<std::unordered_map<uint64_t, int32_t>> all_;
  using Extent = std::pair<int32_t, int32_t>;  // of the tree: how many pages and keys there are
  Extent extent_;
};
