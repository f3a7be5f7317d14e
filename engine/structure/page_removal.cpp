#include "engine/structure/page_removal.h"

#include <algorithm>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/page_resources.h"

namespace {

// Actions of other pages, and old lists, may still lead to them. They go when the document is saved, unless another
// page has them then: to look for that takes going through all pages.
class DeletedAnnotations : public DocumentPart {
 public:
  explicit DeletedAnnotations(Document& document) : document_(document) {}

  void Add(QorObj page) {
    ForEach(page, [this](QorObj annotation) { deleted_.insert(annotation.value); });
  }

  void Settle(Purpose purpose, SaveFlags) override {
    if (purpose != Purpose::Saving || deleted_.empty()) return;
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    for (QorObj const page : document_.Part<Pages>().All()) {
      ForEach(page, [this](QorObj annotation) { deleted_.erase(annotation.value); });
    }
    std::vector<QorObj> gone;
    for (uint64_t const handle : deleted_) {
      QorObj const annotation{handle};
      bool const hasKids = !EnumerateEntries(GetEntry(annotation, Names::Kids), [this](QorObj, QorObj kid) {
        return !IsDictionary(kid) || deleted_.count(kid.value) != 0;
      });
      if (IsDictionary(annotation) && !hasKids) gone.push_back(annotation);  // kids elsewhere have its value
    }
    for (QorObj const annotation : gone) Destroy(annotation);
    deleted_.clear();
  }

 private:
  template <class Procedure>
  static void ForEach(QorObj page, Procedure procedure) {
    EnumerateEntries(GetEntry(page, Names::Annots), [&](QorObj, QorObj annotation) {
      for (QorObj const one : {annotation, GetEntry(annotation, Names::Popup)}) {
        if (IsIndirect(one)) procedure(one);
      }
      return true;
    });
  }

  Document& document_;
  std::unordered_set<uint64_t> deleted_;
};

}  // namespace

void RemoveTracesOf(std::vector<QorObj> const& pages, Document& document, AnnotationTags annotations) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  RemoveTags(document, pages, annotations);
  if (annotations == AnnotationTags::Go) {
    for (QorObj const page : pages) document.Part<DeletedAnnotations>().Add(page);
    RemoveFields(document, pages);
  }
  PageResources::leave(document, pages);
}
