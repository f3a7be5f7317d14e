#include "engine/redaction/shared_resources.h"

#include <algorithm>
#include <string>
#include <unordered_map>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/resource_walk.h"
#include "engine/document/pages.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"

namespace {

// Names by the dictionaries that have them: each kind of resource may be shared by itself.
class Forsaken {
 public:
  void Add(QorObj resources, ResourceKind kind, std::string const& name) {
    QorObj const category = GetEntry(resources, CategoryOf(kind));
    if (HasEntry(category, KeyIn(category, name))) names_[category.value].insert(name);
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
      auto const found = names_.find(GetEntry(resources, CategoryOf(kind)).value);
      if (found != names_.end() && found->second.erase(name) && found->second.empty()) names_.erase(found);
    }
  }

  void Remove() const {
    for (auto const& [category, names] : names_) {
      for (std::string const& name : names) RemoveEntry({{category}}, KeyIn({{category}}, name));
    }
  }

 private:
  std::unordered_map<uint64_t, std::set<std::string>> names_;
};

}  // namespace

ContentSource SharedResources::SourceOf(QorObj content) const {
  return TypeOf(content) == ObjectType::Stream ? ContentSource::OfStream(content)
                                               : ContentSource::OfPage(document_, content);
}

void SharedResources::Note(QorObj content, QorObj changed) {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  ContentSource const source = SourceOf(content);
  contents_.push_back({source.resources, NamesIn(source.text, source.resources), changed});
}

void SharedResources::ForgetUnused() {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  Forsaken forsaken;
  for (Before const& before : contents_) {
    ResourceNames names;
    if (!IsNull(before.changed)) {
      ContentSource const now = SourceOf(before.changed);
      names = NamesIn(now.text, now.resources);
    }
    for (auto const& [kind, name] : before.names) {
      if (kind != ResourceKind::Font && !names.count({kind, name})) forsaken.Add(before.resources, kind, name);
    }
  }
  Pages& pages = document_.Part<Pages>();
  // Damaged content may need all of them.
  Attempt([&] {
    for (int32_t i = 0; i < pages.Count() && !forsaken.IsEmpty(); i++) {
      if (!forsaken.AreIn(pages.Attribute(pages.At(i), Names::Resources))) continue;
      ContentSource const source = ContentSource::OfPage(document_, pages.At(i));
      forsaken.Keep(source.text, source.resources);
    }
    if (forsaken.IsEmpty()) return;
    ResourceWalk walk;
    walk.content = [&](QorObj stream, QorObj resources) {
      if (forsaken.AreIn(resources)) forsaken.Keep(ContentSource::OfStream(stream).text, resources);
    };
    walk.Run(document_, 0, pages.Count() - 1);
    forsaken.Remove();
  });
}
