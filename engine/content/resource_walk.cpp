/*
 * Finds the objects and content streams that page resources lead to. A stack holds the resource
 * dictionaries still to be read, and each piece of content found in one puts its own resources on
 * it. One Walk serves a whole run, so its sets of handles let an object that many pages share turn
 * up once. When the caller's `take` answers false, that passes up through each level and ends the
 * run.
 */
#include "engine/content/resource_walk.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "engine/base/names.h"
#include "engine/content/resources.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/fonts/document_fonts.h"
#include "engine/objects/object.h"
#include "engine/structure/looks.h"

void ForEachContentIn(QorObj resource, std::function<void(QorObj stream, QorObj resources)> const& take) {
  if (TypeOf(resource) == ObjectType::Stream) {
    bool const isData = GetName(GetEntry(resource, Names::Subtype)) == Names::Image ||
                        HasEntry(resource, Names::ShadingType);  // a mesh
    if (!isData) take(resource, GetEntry(resource, Names::Resources));
    return;
  }
  // A font that is drawn by content has CharProcs, and a graphics state can have a soft mask,
  // whose form lies under G. Where an entry is absent, nothing is taken.
  EnumerateEntries(GetEntry(resource, Names::CharProcs), [&](QorObj, QorObj glyph) {
    QorObj const ofFont = GetEntry(resource, Names::Resources);  // else glyphs may have their own
    if (TypeOf(glyph) == ObjectType::Stream) take(glyph, IsNull(ofFont) ? GetEntry(glyph, Names::Resources) : ofFont);
    return true;
  });
  QorObj const mask = GetEntry(GetEntry(resource, Names::SMask), Names::G);
  if (TypeOf(mask) == ObjectType::Stream) take(mask, GetEntry(mask, Names::Resources));
}

namespace {

class Walk {
 public:
  explicit Walk(ResourceWalk const& wanted) : wanted_(wanted) {}

  bool Look(QorObj resources) {
    waiting_.push_back(resources);
    while (!waiting_.empty()) {
      QorObj const next = waiting_.back();
      waiting_.pop_back();
      // Null and repeated dictionaries fail IsNew, so content without resources can be pushed as
      // it is, and forms that name each other come to an end.
      if (IsNew(next) && !LookIn(next)) return false;
    }
    return true;
  }

  bool LookAtPage(Document& document, QorObj page) {
    QorObj const resources = document.Part<Pages>().Attribute(page, Names::Resources);
    // Looks without resources of their own get those of the page. The type needs its `::` here, as
    // the method Look hides it.
    EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj annotation) {
      ForEachLook(annotation, [&](::Look const& look) { AddContentOf(look.form, resources); });
      return true;
    });
    return Look(resources);
  }

  void AddContentOf(QorObj resource, QorObj around) {
    ForEachContentIn(resource, [&](QorObj stream, QorObj own) {
      // This set is apart from seen_, where Take has already put the handle of a form: a check
      // there would refuse its content.
      if (!contents_.insert(stream.value).second) return;
      waiting_.push_back(own);
      if (wanted_.content) wanted_.content(stream, IsDictionary(own) ? own : around);
    });
  }

 private:
  bool IsNew(QorObj object) {
    return (IsDictionary(object) || TypeOf(object) == ObjectType::Stream) && seen_.insert(object.value).second;
  }

  bool Take(ResourceKind kind, QorObj object, QorObj around) {
    // True means go on: something met before, or neither a dictionary nor a stream, such as a
    // space given by name, is passed over.
    if (!IsNew(object) || (kind == ResourceKind::Font && !IsFontDictionary(object))) return true;
    AddContentOf(object, around);
    // The entry is an array of a font and its size, so item 0 is the font. It is reported before
    // the state that holds it.
    bool const hasFont = kind == ResourceKind::ExtGState && HasEntry(object, Names::Font);
    if (hasFont && !Take(ResourceKind::Font, GetItem(GetEntry(object, Names::Font), 0), around)) return false;
    return !wanted_.take || wanted_.take(kind, object);
  }

  bool LookIn(QorObj resources) {
    for (ResourceKind const kind : kResourceKinds) {
      bool const goesOn = EnumerateEntries(GetEntry(resources, CategoryOf(kind)),
                                           [&](QorObj, QorObj object) { return Take(kind, object, resources); });
      if (!goesOn) return false;
    }
    return true;
  }

  ResourceWalk const& wanted_;
  std::unordered_set<uint64_t> seen_, contents_;
  std::vector<QorObj> waiting_;
};

}  // namespace

bool ResourceWalk::Run(Document& document, int32_t first, int32_t last) const {
  Pages& pages = document.Part<Pages>();
  Walk walk(*this);
  auto const look = [&](QorObj page) { return walk.LookAtPage(document, page); };
  for (int32_t i = std::max(first, 0); i <= last && pages.Has(i); i++) {
    if (reach) reach(i);
    if (!look(pages.At(i))) return false;
  }
  // Hidden pages follow only a run over the whole document: of 5 pages, 0 to 4 includes them, as
  // Has(5) is false, but 0 to 3 does not. They are not announced by `reach`.
  if (first > 0 || pages.Has(last + 1)) return true;
  std::vector<QorObj> const hidden = TemplatesOf(document);
  return std::all_of(hidden.begin(), hidden.end(), look);
}

bool ResourceWalk::Run(Document& document, std::vector<QorObj> const& pages) const {
  Walk walk(*this);
  return std::all_of(pages.begin(), pages.end(), [&](QorObj page) { return walk.LookAtPage(document, page); });
}

bool ResourceWalk::Run(QorObj resources) const { return Walk(*this).Look(resources); }

std::vector<QorObj> TemplatesOf(Document& document) {
  std::vector<QorObj> templates;
  QorObj const names = GetEntry(GetEntry(document.Store().Catalog(), Names::Names), MakeAtom("Templates"));
  if (!IsDictionary(names)) return templates;
  for (NameTree::Entry const& entry : NameTree(names).Entries()) {
    if (IsDictionary(entry.value)) templates.push_back(entry.value);
  }
  return templates;
}
