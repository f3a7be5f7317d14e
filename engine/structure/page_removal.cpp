/*
 * Clears away what a document still holds about pages that leave it. RemoveTracesOf deals with
 * tags, articles and, if annotations go too, fields at once, and notes the rest in DeletedPages, a
 * part of the document. Its Settle does the slow work when the document is saved: noted
 * annotations go at any save, names of lost places and other lists only at a full one. Since pages
 * may come back in between, Settle looks at the pages the document has by then and does not rely
 * on its notes alone.
 */
#include "engine/structure/page_removal.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "engine/api/flags.h"
#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/structure/destinations.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/page_resources.h"
#include "engine/structure/replaced_fields.h"
#include "engine/structure/tag_reader.h"
#include "engine/structure/twin_pages.h"

namespace {

// What tells of deleted pages goes when the document is saved: to look for it then takes going through all others once.
class DeletedPages : public DocumentPart {
 public:
  explicit DeletedPages(Document& document) : document_(document) {}

  // The flag is set even if the annotations stay, since names may lead to the old pages either
  // way. Handles go into a set, so an annotation that several pages list is noted once.
  void Add(std::vector<QorObj> const& pages, AnnotationTags annotations) {
    areNamed_ = true;
    if (annotations == AnnotationTags::Stay) return;
    for (QorObj const page : pages) {
      ForEach(page, [this](QorObj annotation) { deleted_.insert(annotation.value); });
    }
  }

  void Settle(Purpose purpose, SaveFlags flags) override {
    if (purpose != Purpose::Saving) return;
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    document_.Part<TwinPages>().LeadToThem();
    if (!deleted_.empty()) DestroyAnnotations();
    // A save that is not full leaves areNamed_ set, so this work waits for the next full one,
    // while the annotations above are dealt with at either.
    if (areNamed_ && Has(flags, SaveFlags::Full)) {
      RemoveNames();
      RemovePicturesOfWeb();
      RemoveWaysToTags();
      areNamed_ = false;
    }
  }

 private:
  // Actions of other pages, and old lists, may still lead to them.
  void DestroyAnnotations() {
    // Pages that came back, or that share an annotation with a deleted one, still list it. It has
    // to leave the set before anything is destroyed.
    for (QorObj const page : document_.Part<Pages>().All()) {
      ForEach(page, [this](QorObj annotation) { deleted_.erase(annotation.value); });
    }
    // Gathered first and destroyed after the loop, because the test for kids reads other
    // annotations of the same set, which come in no fixed order.
    std::vector<QorObj> gone;
    for (uint64_t const handle : deleted_) {
      QorObj const annotation{handle};
      // The procedure stops at the first kid that is a dictionary outside the set. With kids 12
      // and 13, the parent goes if both are in the set, but stays if only 12 is.
      bool const hasKids = !EnumerateEntries(GetEntry(annotation, Names::Kids), [this](QorObj, QorObj kid) {
        return !IsDictionary(kid) || deleted_.count(kid.value) != 0;
      });
      if (IsDictionary(annotation) && !hasKids) gone.push_back(annotation);  // kids elsewhere have its value
    }
    for (QorObj const annotation : gone) Destroy(annotation);
    deleted_.clear();
  }

  // Of places on them. What leads there by name then does so without one, like all else that did: the file has nothing
  // of it, but the page may still come again.
  void RemoveNames() {
    QorObj const catalog = document_.Store().Catalog();
    Places lost;
    // A place is an array that starts with its page, alone or under D in a dictionary. A null in
    // front means that the page is gone; an empty array does not count as lost. The copy is made
    // here because the name, and its value with it, is removed next.
    auto const hasGone = [&lost](std::string_view name, QorObj destination) {
      QorObj const place = IsDictionary(destination) ? GetEntry(destination, Names::D) : destination;
      bool const isLost = CountItems(place) && IsNull(GetItem(place, 0));
      if (isLost) lost.emplace(name, Copy(place, GetStore(place), Indirect::No));
      return isLost;
    };
    if (QorObj const tree = GetEntry(GetEntry(catalog, Names::Names), Names::Dests); IsDictionary(tree)) {
      for (NameTree::Entry const& entry : NameTree(tree).Entries()) {
        std::string const name(GetString(entry.key));
        if (hasGone(name, entry.value)) NameTree(tree).Remove(name);
      }
    }
    // Removed only after the enumeration, so that the dictionary does not change while it is gone
    // through. For a name that the tree has lost too, the place from the tree stays in `lost`, as
    // emplace keeps the first.
    std::vector<Atom> gone;
    QorObj const older = GetEntry(catalog, Names::Dests);
    EnumerateEntries(older, [&](QorObj name, QorObj destination) {
      if (hasGone(AtomText(GetName(name)), destination)) gone.push_back(GetName(name));
      return true;
    });
    for (Atom const name : gone) RemoveEntry(older, name);
    // Going through all links of the document is the costly step, and is needed only if a name was
    // lost.
    if (lost.empty()) return;
    ForEachLink(document_, [&](QorObj owner, Atom key) {
      LeadWithoutName(owner, key, lost);
      return true;
    });
  }

  // Programs that make documents of web pages list the addresses of these, and their pictures.
  void RemovePicturesOfWeb() {
    QorObj const names = GetEntry(document_.Store().Catalog(), Names::Names);
    // Both lists go as a whole, without a look at which of their pages remain.
    for (char const* const list : {"IDS", "URLS"}) {
      if (IsDictionary(names)) RemoveEntry(names, MakeAtom(list));
    }
  }

  // Some programs list the tag of a link more than once.
  void RemoveWaysToTags() {
    QorObj const ways = GetEntry(TagRoot(document_), Names::ParentTree);
    if (!IsDictionary(ways)) return;
    for (NumberTree::Entry const& entry : NumberTree(ways).Entries()) {
      if (IsNull(entry.value)) NumberTree(ways).Remove(GetInteger(entry.key));
    }
  }

  using Places = std::unordered_map<std::string, QorObj>;  // by their names

  // Names and strings are looked up by their text in the same map; destinations of other types do
  // without a name already. A link to "ch2" whose lost place is [null /Fit] gets that array in
  // place of the name.
  static void LeadWithoutName(QorObj owner, Atom key, Places const& places) {
    QorObj const name = GetEntry(owner, key);
    bool const isName = TypeOf(name) == ObjectType::Name;
    if (!isName && TypeOf(name) != ObjectType::String) return;
    auto const found = places.find(std::string(isName ? AtomText(GetName(name)) : GetString(name)));
    if (found != places.end()) PutEntry(owner, key, found->second);
  }

  template <class Procedure>
  static void ForEach(QorObj page, Procedure procedure) {
    EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj annotation) {
      // A pop-up is an annotation of its own and is treated like one. The test for indirect
      // objects also leaves out missing pop-ups; direct objects have no handle by which other
      // pages could be compared.
      for (QorObj const one : {annotation, GetEntry(annotation, Names::Popup)}) {
        if (IsIndirect(one)) procedure(one);
      }
      return true;
    });
  }

  Document& document_;
  std::unordered_set<uint64_t> deleted_;  // annotations
  bool areNamed_ = false;                 // by destinations, perhaps
};

// Articles go on where their next part is, and go with the last one.
void RemoveFromArticles(Document& document, std::vector<QorObj> const& pages) {
  for (QorObj const page : pages) {
    QorObj const parts = GetEntry(page, Names::B);
    for (int32_t i = 0; i < CountItems(parts); i++) {
      QorObj const part = GetItem(parts, i), article = GetEntry(part, Names::T);
      QorObj const next = GetEntry(part, Names::N), last = GetEntry(part, Names::V);
      // The parts of an article form a ring through N and V. Without both neighbours there is
      // nothing to join, so the part is left as it is.
      if (!IsDictionary(next) || !IsDictionary(last)) continue;
      bool const isFirst = IsDictionary(article) && GetEntry(article, Names::F) == part;
      // A part that is its own next one is the last of its article, so the article leaves the
      // catalog's list.
      if (next == part) {
        QorObj const articles = GetEntry(document.Store().Catalog(), Names::Threads);
        if (int32_t const place = FindItem(articles, article); isFirst && place >= 0) RemoveItem(articles, place);
        continue;
      }
      // In a ring of A, B and C, removing B makes C the next of A, and A the one before C. Each
      // removal leaves a whole ring, so several pages can go one after another until a single part
      // leads to itself.
      PutEntry(last, Names::N, next);
      PutEntry(next, Names::V, last);
      if (!isFirst) continue;
      // The next part becomes the first and needs T as well: the test for isFirst reads the
      // article from there, and would otherwise miss it when this part goes in turn.
      PutEntry(article, Names::F, next);
      PutEntry(next, Names::T, article);
    }
  }
}

}  // namespace

void RemoveTracesOf(std::vector<QorObj> const& pages, Document& document, AnnotationTags annotations) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  document.Part<TwinPages>().BeforeDeletion(pages);
  RemoveTags(document, pages, annotations);
  RemoveFromArticles(document, pages);
  document.Part<DeletedPages>().Add(pages, annotations);
  if (annotations == AnnotationTags::Go) {
    document.Part<LostFormPages>().Add(pages);
    RemoveFields(document, pages);
  }
  // This pointer starts as null, so engine/content has to fill it in before the first removal.
  PageResources::leave(document, pages);
}
