#include "engine/document/page_labels.h"

#include "engine/document/containers.h"
#include "engine/document/names.h"
#include "engine/document/tree.h"

namespace {

// Faulty labels stay as they are.
template <class Action>
void ChangeLabels(Document& document, Action action) {
  StatusOf([&] {
    QorObj const tree = GetEntry(document.Store().Catalog(), Names::PageLabels);
    if (IsDictionary(tree)) action(tree);
  });
}

}  // namespace

void LabelsFollowInsertion(Document& document, int32_t index, int32_t count) {
  // The first page always has a label.
  ChangeLabels(document, [=](QorObj tree) { ShiftKeys(tree, index ? index : 1, count); });
}

void LabelsFollowDeletion(Document& document, int32_t index, int32_t count, int32_t countBefore) {
  ChangeLabels(document, [=](QorObj tree) {
    int32_t const end = index + count;
    NumberTree labels(tree);
    std::vector<int32_t> gone;
    QorObj last;
    labels.Enumerate([&](QorObj key, QorObj label) {
      int32_t const page = GetInteger(key);
      if (page >= index && page < end) {
        gone.push_back(page);
        last = label;
      }
      return page < end;
    });
    for (int32_t const page : gone) labels.Remove(page);
    // Pages that are left of its range keep the last one.
    if (last && end < countBefore && IsNull(labels.Find(end))) labels.Put(NewInteger({}, end), last);
    ShiftKeys(tree, end, -count);
  });
}
