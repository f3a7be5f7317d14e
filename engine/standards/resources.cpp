#include <algorithm>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "engine/base/names.h"
#include "engine/content/new_resources.h"
#include "engine/content/resource_walk.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/editing/operator_filter.h"
#include "engine/standards/conforming.h"

namespace {

class WithResources : public OperatorFilter {
 public:
  using OperatorFilter::OperatorFilter;

 private:
  bool GivesResources() const override { return true; }
  bool DropsUnused() const override { return true; }
};

// Which has the resources of its font.
bool IsGlyph(QorObj stream) { return !HasEntry(stream, Names::BBox) && !HasEntry(stream, Names::Subtype); }

bool HasContentWithoutResources(Document& document) {
  bool hasSome = false;
  auto const look = [&](QorObj owner) { hasSome = hasSome || IsNull(GetEntry(owner, Names::Resources)); };
  ResourceWalk walk;
  walk.content = [&](QorObj stream, QorObj) {
    if (!IsGlyph(stream)) look(stream);
  };
  walk.take = [&](ResourceKind, QorObj object) {
    if (HasEntry(object, Names::CharProcs)) look(object);
    return !hasSome;
  };
  walk.Run(document, 0, document.Part<Pages>().Count() - 1);
  return hasSome;
}

// Takes each name that content uses and that its resources lack.
template <class Procedure>
void ForEachMissing(QorObj stream, QorObj resources, Procedure&& take) {
  ContentSource source;
  if (!Attempt([&] { source = ContentSource::OfStream(stream); })) return;
  ForEachResourceName(source.text, [&](ResourceKind kind, std::string_view spelled) {
    std::string const name = syntax::Lexer(spelled).Next().Bytes();
    QorObj const category = GetEntry(resources, CategoryOf(kind));
    if (!HasEntry(category, KeyIn(category, name))) take(kind, name);
  });
}

// A form that has resources may use others that only its page has: some readers know no such name, others show them.
void TakeFromPages(Document& document) {
  Pages& pages = document.Part<Pages>();
  QorDoc const store = document.Store().Handle();
  std::set<std::pair<ResourceKind, std::string>> missing;
  ResourceWalk search;
  search.content = [&](QorObj stream, QorObj resources) {
    ForEachMissing(stream, resources, [&](ResourceKind kind, std::string const& name) { missing.emplace(kind, name); });
  };
  search.Run(document, 0, pages.Count() - 1);
  for (int32_t i = 0; i < pages.Count(); i++) {
    QorObj const around = pages.Attribute(pages.At(i), Names::Resources);
    auto const find = [&](ResourceKind kind, std::string const& name) {
      QorObj const category = GetEntry(around, CategoryOf(kind));
      return GetEntry(category, KeyIn(category, name));
    };
    bool hasSome = std::any_of(missing.begin(), missing.end(),
                               [&](auto const& one) { return !IsNull(find(one.first, one.second)); });
    constexpr int kMostRounds = 10;  // what a form gets may be a form that lacks something
    for (int round = 0; hasSome && round < kMostRounds; round++) {
      hasSome = false;
      search.content = [&](QorObj stream, QorObj resources) {
        ForEachMissing(stream, resources, [&](ResourceKind kind, std::string const& name) {
          QorObj const object = find(kind, name);
          if (IsNull(object) || !IsDictionary(resources)) return;
          QorObj const category = NeedDictionary(store, resources, CategoryOf(kind));
          PutEntry(category, KeyIn(category, name), object);
          hasSome = true;
        });
      };
      search.Run(document, i, i);
    }
  }
}

}  // namespace

void ConformResources(Document& document) {
  TakeFromPages(document);
  if (!HasContentWithoutResources(document)) return;
  WithResources filter(document);
  filter.Rewrite(document.Part<Pages>().All());
  filter.Apply();
}

void CompleteResources(Document& document, std::vector<QorObj> const& pages) {
  std::vector<QorObj> guests;
  std::unordered_map<uint64_t, QorObj> around;  // by the stream
  ResourceWalk walk;
  walk.content = [&](QorObj stream, QorObj resources) {
    around.emplace(stream.value, resources);
    if (!IsGlyph(stream)) guests.push_back(stream);
  };
  walk.take = [&](ResourceKind, QorObj object) {
    if (HasEntry(object, Names::CharProcs)) guests.push_back(object);
    return true;
  };
  walk.Run(document, pages);
  for (QorObj const guest : guests) {
    if (!HasChanged(guest) || !IsNull(GetEntry(guest, Names::Resources))) continue;
    QorObj others;
    bool hasOwn = false;  // as single glyphs may
    ForEachContentIn(guest, [&](QorObj stream, QorObj own) {
      others = around[stream.value];
      hasOwn = hasOwn || !IsNull(own);
    });
    if (!hasOwn) Attempt([&] { PutEntry(guest, Names::Resources, NeededResources(guest, others)); });
  }
}

bool HasBorrowedResources(Document& document) {
  std::set<std::pair<ResourceKind, std::string>> missing;
  ResourceWalk search;
  search.content = [&](QorObj stream, QorObj resources) {
    ForEachMissing(stream, IsGlyph(stream) ? resources : GetEntry(stream, Names::Resources),
                   [&](ResourceKind kind, std::string const& name) { missing.emplace(kind, name); });
  };
  Pages& pages = document.Part<Pages>();
  search.Run(document, 0, pages.Count() - 1);
  std::vector<QorObj> const all = pages.All();
  return std::any_of(all.begin(), all.end(), [&](QorObj page) {
    QorObj const resources = pages.Attribute(page, Names::Resources);
    if (!HasEntry(page, Names::Resources) && !IsNull(resources)) return true;
    return std::any_of(missing.begin(), missing.end(), [&](auto const& one) {
      QorObj const category = GetEntry(resources, CategoryOf(one.first));
      return HasEntry(category, KeyIn(category, one.second));
    });
  });
}

void ForEachResources(Document& document, std::function<void(QorObj resources)> const& procedure) {
  QorDoc const store = document.Store().Handle();
  std::unordered_set<uint64_t> known;
  auto const take = [&](QorObj owner, QorObj around) {
    QorObj const own = GetEntry(owner, Names::Resources);
    if (!IsDictionary(own) && IsIndirect(around)) {
      PutEntry(owner, Names::Resources, around);
    } else if (!IsDictionary(own) || !IsIndirect(own)) {  // so that others can share it
      QorObj const old = IsDictionary(own) ? own : around;
      PutEntry(owner, Names::Resources,
               IsDictionary(old) ? Copy(old, store, Indirect::Yes) : NewDictionary(store, Indirect::Yes));
    }
    QorObj const resources = GetEntry(owner, Names::Resources);
    if (known.insert(resources.value).second) procedure(resources);
  };
  Pages& pages = document.Part<Pages>();
  for (QorObj const page : pages.All()) take(page, pages.Attribute(page, Names::Resources));
  // The nodes above them would keep what pages have no more, and must say what they are.
  std::unordered_set<uint64_t> nodes;
  for (QorObj const page : pages.All()) {
    QorObj node = GetEntry(page, Names::Parent);
    for (; IsDictionary(node) && nodes.insert(node.value).second; node = GetEntry(node, Names::Parent)) {
      RemoveEntry(node, Names::Resources);
      PutEntry(node, Names::Type, NewName({}, Names::Pages));
    }
  }
  ResourceWalk contents;
  std::vector<std::pair<QorObj, QorObj>> found;
  contents.content = [&](QorObj stream, QorObj resources) {
    if (!IsGlyph(stream) || HasEntry(stream, Names::Resources)) found.emplace_back(stream, resources);
  };
  contents.take = [&](ResourceKind kind, QorObj object) {
    bool const hasGlyphs = kind == ResourceKind::Font && HasEntry(object, Names::CharProcs);
    if (hasGlyphs && HasEntry(object, Names::Resources)) found.emplace_back(object, QorObj());
    return true;
  };
  contents.Run(document, 0, pages.Count() - 1);
  for (auto const& [stream, resources] : found) take(stream, resources);
}
