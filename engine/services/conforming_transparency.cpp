/*
 * Refuses a document in which a page has transparency, and otherwise removes the entries that
 * merely declare it. All pages are checked before the first entry goes, so a refusal comes before
 * any change made here. Groups of pages are removed directly, while those of other contents, and
 * the entries of graphics states, are found by a walk over the resources.
 */
#include "engine/base/names.h"
#include "engine/content/resource_walk.h"
#include "engine/content/transparency.h"
#include "engine/document/pages.h"
#include "engine/services/conforming.h"

void RemoveTransparency(Document& document) {
  Pages& pages = document.Part<Pages>();
  for (int32_t i = 0; i < pages.Count(); i++) {
    if (HasTransparency(document, pages.At(i), true)) {
      throw CannotComply{"Page " + std::to_string(i + 1) + " has transparency"};
    }
  }
  // What is left mixes nothing with anything: groups of what is opaque, and states with which nobody paints.
  auto const removeGroup = [](QorObj owner) {
    if (GetName(GetEntry(GetEntry(owner, Names::Group), Names::S)) == Names::Transparency) {
      RemoveEntry(owner, Names::Group);
    }
  };
  for (int32_t i = 0; i < pages.Count(); i++) removeGroup(pages.At(i));
  ResourceWalk rest;
  rest.content = [&](QorObj stream, QorObj) { removeGroup(stream); };
  rest.take = [&](ResourceKind kind, QorObj object) {
    if (kind != ResourceKind::ExtGState) return true;
    // Other entries of the state, such as line widths, stay in force.
    for (Atom const key : {Names::SMask, Names::CA, Names::ca, Names::BM}) RemoveEntry(object, key);
    return true;
  };
  rest.Run(document, 0, pages.Count() - 1);
}
