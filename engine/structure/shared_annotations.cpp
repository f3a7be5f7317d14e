/*
 * Keeps a change to the annotations of one page from reaching others. SharedAnnotations finds the
 * lists and annotations that several pages name, and reads them again when the number of pages has
 * changed. OwnAnnotations uses it to decide whether a page needs a list of its own.
 */
#include "engine/structure/shared_annotations.h"

#include <algorithm>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"

QorObj OwnAnnotations(QorObj page) {
  QorObj const list = GetEntry(page, Names::Annots);
  if (IsArray(list) && !IsIndirect(list)) return list;
  // Copies of those that lie in the list itself would be others than those that somebody holds.
  bool const hasDirectOnes = !EnumerateItems(list, [](QorObj one) { return IsIndirect(one) || !IsDictionary(one); });
  // A list of mere references is copied without asking, as the copy names the same annotations. A
  // page without a list gets an empty one.
  if (hasDirectOnes && !Document::Of(page).Part<SharedAnnotations>().IsShared(list)) return list;
  QorObj const own = NewArray({}, Indirect::No, CountItems(list) + 1);
  for (int32_t i = 0; i < CountItems(list); i++) Append(own, GetItem(list, i));
  PutEntry(page, Names::Annots, own);
  return GetEntry(page, Names::Annots);
}

bool SharedAnnotations::IsShared(QorObj list) {
  if (document_.Part<Pages>().Count() != pageCount_) Read();
  return shared_.count(list.value);
}

QorObj SharedAnnotations::OtherPage(QorObj annotation, std::vector<QorObj> const& pages) {
  if (document_.Part<Pages>().Count() != pageCount_) Read();
  // When all pages are given, no other can be left. This and the lookup spare the walk through the
  // document.
  bool const areAll = pages.size() == static_cast<size_t>(pageCount_);
  if (areAll || !shared_.count(annotation.value)) return {};
  for (QorObj const page : document_.Part<Pages>().All()) {
    bool const isOther = std::find(pages.begin(), pages.end(), page) == pages.end();
    if (isOther && Contains(GetEntry(page, Names::Annots), annotation)) return page;
  }
  return {};
}

void SharedAnnotations::Read() {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  shared_.clear();
  std::unordered_set<uint64_t> seen;
  std::vector<QorObj> const pages = document_.Part<Pages>().All();
  for (QorObj const page : pages) {
    QorObj const list = GetEntry(page, Names::Annots);
    if (IsIndirect(list) && !seen.insert(list.value).second) shared_.insert(list.value);
    std::unordered_set<uint64_t> own;
    EnumerateItems(list, [&](QorObj annotation) {
      // `own` lets an annotation count once for each page: listed twice on one page it is not
      // shared, but a second page makes it so. Direct ones have no number by which two pages could
      // name them.
      if (IsIndirect(annotation) && own.insert(annotation.value).second && !seen.insert(annotation.value).second) {
        shared_.insert(annotation.value);
      }
      return true;
    });
  }
  pageCount_ = static_cast<int32_t>(pages.size());
}
