/*
 * Removes entries from shared resource dictionaries that no content names any longer. Note gathers
 * the resources of pages and forms; ForgetUnused then lists the names in them and strikes out
 * those it meets in content. It reads the pages first and walks through further content if some
 * names are still left. What remains at the end is removed from the dictionaries.
 */
#include "engine/redaction/shared_resources.h"

#include <algorithm>
#include <set>
#include <string>
#include <unordered_map>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/content_source.h"
#include "engine/content/new_resources.h"
#include "engine/content/resource_walk.h"
#include "engine/document/pages.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"

namespace {

// Names by the dictionaries that have them: each kind of resource may be shared by itself.
class Forsaken {
 public:
  void Add(QorObj resources) {
    for (ResourceKind const kind : kResourceKinds) {
      if (kind == ResourceKind::Font) continue;
      QorObj const category = GetEntry(resources, CategoryOf(kind));
      EnumerateEntries(category, [&](QorObj entry, QorObj) {
        Atom const key = GetName(entry);
        bool const isDefault = key == Names::DefaultGray || key == Names::DefaultRGB || key == Names::DefaultCMYK;
        // Sets come into being with their first name, and Keep erases them with their last, so an
        // empty map means that nothing is left to remove. The key is the category's own object:
        // resources that share it add to one set.
        if (!isDefault) names_[category.value].insert(std::string(AtomText(key)));
        return true;
      });
    }
  }

  bool IsEmpty() const { return names_.empty(); }

  // Whether some are in these resources.
  bool AreIn(QorObj resources) const {
    return std::any_of(std::begin(kResourceKinds), std::end(kResourceKinds), [&](ResourceKind kind) {
      return names_.count(GetEntry(resources, CategoryOf(kind)).value) > 0;
    });
  }

  void Keep(std::string_view text, QorObj resources) {
    for (auto const& [kind, name] : NamesIn(text, resources)) {
      QorObj const category = GetEntry(resources, CategoryOf(kind));
      if (HasEntry(category, KeyIn(category, name))) {
        // The content's own category has the name, so entries of the same name in other categories
        // stay listed.
        Keep(names_.find(category.value), name);
      } else {  // some readers look for it among those around
        // The step comes before the call because Keep may erase the element; iterators to the
        // other elements of an unordered_map stay valid then.
        for (auto place = names_.begin(); place != names_.end();) Keep(place++, name);
      }
    }
  }

  void Remove() const {
    for (auto const& [category, names] : names_) {
      for (std::string const& name : names) RemoveEntry({{category}}, KeyIn({{category}}, name));
    }
  }

 private:
  using NamesByCategory = std::unordered_map<uint64_t, std::set<std::string>>;
  void Keep(NamesByCategory::iterator place, std::string const& name) {
    if (place != names_.end() && place->second.erase(name) && place->second.empty()) names_.erase(place);
  }

  NamesByCategory names_;
};

}  // namespace

void SharedResources::Note(QorObj content) {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  // A page may inherit its resources from the page tree; other content has them in its own
  // dictionary.
  resources_.push_back(IsDictionary(content) ? document_.Part<Pages>().Attribute(content, Names::Resources)
                                             : GetEntry(content, Names::Resources));
}

void SharedResources::ForgetUnused() {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  Forsaken forsaken;
  for (QorObj const resources : resources_) forsaken.Add(resources);
  Pages& pages = document_.Part<Pages>();
  // Damaged content may need all of them.
  Attempt([&] {
    for (int32_t i = 0; i < pages.Count() && !forsaken.IsEmpty(); i++) {
      // Content is read just for pages whose resources have a category with listed names.
      if (!forsaken.AreIn(pages.Attribute(pages.At(i), Names::Resources))) continue;
      ContentSource const source = ContentSource::OfPage(document_, pages.At(i));
      forsaken.Keep(source.text, source.resources);
    }
    // Spares the walk when the pages alone account for each name.
    if (forsaken.IsEmpty()) return;
    ResourceWalk walk;
    walk.content = [&](QorObj stream, QorObj resources) {
      if (!forsaken.IsEmpty()) forsaken.Keep(ContentSource::OfStream(stream).text, resources);
    };
    walk.Run(document_, 0, pages.Count() - 1);
    // Stands last, so that an error while content is read leaves the dictionaries as they were.
    forsaken.Remove();
  });
}
