#include "engine/structure/page_resources.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/api/flags.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/resources.h"
#include "engine/content/used_resources.h"
#include "engine/document/pages.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/objects/watch.h"
#include "engine/structure/layers.h"

namespace {

class PagesAndResources : public DocumentPart {
 public:
  explicit PagesAndResources(Document& document) : document_(document), watch_(document.Store()) {}

  void TakeOnlyUsed(std::vector<QorObj> const& pages, Import& import) {
    bool const isCounted = Count(pages.size());
    Handles shared;
    auto const addShared = [&](Users const& here) {
      for (auto const& [handle, count] : here) {
        if (left_.count(handle) || !isCounted || users_[handle] > count) shared.insert(handle);
      }
    };
    addShared(DictionariesOf(pages));
    Users const lists = ListsOf(pages, shared);
    addShared(PicturesIn(lists));
    for (auto const& [list, count] : lists) {
      if (HasAnyOf(QorObj{list}, shared)) shared.insert(list);
    }
    if (shared.empty()) return;
    UsedResources used(document_, &shared);
    for (QorObj const page : pages) used.AddPage(page);
    Handles parts;
    used.ForEachDictionary([&](QorObj dictionary, std::unordered_set<Atom> const& keys) {
      if (import.TakeOnly(dictionary, keys)) parts.insert(dictionary.value);
    });
    if (parts.empty()) return;
    // Else the next page would get resources with the parts for this one.
    used.ForEachOwner([&](QorObj resources) {
      ForEachDictionary(resources, [&](QorObj one) {
        if (parts.count(one.value)) import.TakeAnew(resources);
      });
    });
  }

  void Leave(std::vector<QorObj> const& pages) {
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    for (QorObj const page : pages) {
      ForEachSharedBy(page, [this](QorObj one) { left_.insert(one.value); });
      LeavePictures(PicturesOf(page));
      AddLayersIn(document_.Part<Pages>().Attribute(page, Names::Resources));
      EnumerateItems(GetEntry(page, Names::Annots), [this](QorObj annotation) {
        AddLayers(GetEntry(annotation, Names::OC));
        return true;
      });
    }
  }

  void AddCopy(QorObj copy, QorObj original) {
    left_.insert(copy.value);
    ForEachDictionary(original, [&](QorObj one) { originals_.emplace_back(copy, one.value); });
    LeavePictures(GetEntry(original, Names::XObject));
  }

  void Settle(Purpose purpose, SaveFlags flags) override {
    if (purpose != Purpose::Saving || !Has(flags, SaveFlags::Full)) return;
    Attempt([this] {  // where something cannot be read, all of it stays
      for (auto const& [copy, original] : originals_) {
        if (!IsNull(copy)) left_.insert(original);
      }
      if (!left_.empty()) {
        AddOtherLists();
        if (HaveLeftAny()) DropUnusedResources(document_, &left_);
      }
      if (!layers_.empty()) DestroyUnusedGroups(document_, layers_);
    });
    left_.clear();
    originals_.clear();
    searched_.clear();
    layers_.clear();
  }

 private:
  using Handles = std::unordered_set<uint64_t>;
  using Users = std::unordered_map<uint64_t, size_t>;  // how many pages have an object

  // Resources, and the dictionaries for each kind in them.
  template <class Procedure>
  static void ForEachDictionary(QorObj resources, Procedure procedure) {
    if (IsNull(resources)) return;
    procedure(resources);
    for (ResourceKind const kind : kResourceKinds) {
      if (QorObj const one = GetEntry(resources, CategoryOf(kind)); IsDictionary(one)) procedure(one);
    }
  }

  template <class Procedure>
  static void ForEachIn(QorObj dictionary, Procedure procedure) {
    EnumerateEntries(dictionary, [&](QorObj, QorObj one) {
      procedure(one);
      return true;
    });
  }

  static bool HasAnyOf(QorObj dictionary, Handles const& objects) {
    return !EnumerateEntries(dictionary, [&](QorObj, QorObj one) { return objects.count(one.value) == 0; });
  }

  QorObj PicturesOf(QorObj page) {
    return GetEntry(document_.Part<Pages>().Attribute(page, Names::Resources), Names::XObject);
  }

  // Thousands of pages may have the same list, of as many pictures: it is read once.
  void LeavePictures(QorObj list) {
    if (searched_.insert(list.value).second) ForEachIn(list, [this](QorObj one) { left_.insert(one.value); });
  }

  // Some programs list all pictures on each page, in a dictionary of its own. Most that several pages list are shown by
  // them, such as logos, which the first of these pages tells.
  void AddOtherLists() {
    Handles others;  // lists without pictures that were left
    auto const forEachList = [&](auto procedure) {
      for (QorObj const page : document_.Part<Pages>().All()) {
        QorObj const resources = document_.Part<Pages>().Attribute(page, Names::Resources), list = PicturesOf(page);
        if (left_.count(resources.value) || left_.count(list.value) || others.count(list.value)) continue;
        if (HasAnyOf(list, left_)) {
          procedure(page, list);
        } else {
          others.insert(list.value);
        }
      }
    };
    forEachList([this](QorObj page, QorObj list) {
      Handles const doubtful = {list.value};
      UsedResources used(document_, &doubtful);
      used.AddPage(page);
      used.ForEachDictionary([&](QorObj dictionary, std::unordered_set<Atom> const& keys) {
        if (dictionary != list) return;
        for (Atom const key : keys) left_.erase(GetEntry(list, key).value);
      });
    });
    forEachList([this](QorObj, QorObj list) { left_.insert(list.value); });
  }

  // With those of the forms in them.
  void AddLayersIn(QorObj resources) {
    std::vector<QorObj> open = {resources};
    while (!open.empty()) {
      QorObj const one = open.back();
      open.pop_back();
      if (!IsDictionary(one) || !searched_.insert(one.value).second) continue;
      EnumerateEntries(GetEntry(one, Names::Properties), [this](QorObj, QorObj mark) {
        AddLayers(mark);
        return true;
      });
      EnumerateEntries(GetEntry(one, Names::XObject), [&](QorObj, QorObj object) {
        AddLayers(GetEntry(object, Names::OC));
        open.push_back(GetEntry(object, Names::Resources));
        return true;
      });
    }
  }

  // A layer, or a membership of several.
  void AddLayers(QorObj mark) {
    auto const add = [this](QorObj group) {
      bool const isLayer = GetName(GetEntry(group, Names::Type)) == Names::OCG;
      if (isLayer && searched_.insert(group.value).second) layers_.push_back(group);
    };
    QorObj const groups = GetEntry(mark, Names::OCGs);
    add(IsNull(groups) ? mark : groups);
    for (int32_t i = 0, count = CountItems(groups); i < count; i++) add(GetItem(groups, i));
  }

  bool HaveLeftAny() {
    for (QorObj node : document_.Part<Pages>().All()) {
      constexpr int kMostLevels = 100;
      for (int level = 0; level < kMostLevels && IsDictionary(node); level++, node = GetEntry(node, Names::Parent)) {
        bool isLeft = false;
        ForEachDictionary(GetEntry(node, Names::Resources), [&](QorObj one) { isLeft |= left_.count(one.value) != 0; });
        if (isLeft) return true;
      }
    }
    return false;
  }

  // Dictionaries that other pages can have, too.
  template <class Procedure>
  void ForEachSharedBy(QorObj page, Procedure procedure) {
    bool const isInherited = !HasEntry(page, Names::Resources);
    ForEachDictionary(document_.Part<Pages>().Attribute(page, Names::Resources), [&](QorObj one) {
      if (isInherited || IsIndirect(one)) procedure(one);
    });
  }

  Users DictionariesOf(std::vector<QorObj> const& pages) {
    Users users;
    for (QorObj const page : pages) ForEachSharedBy(page, [&users](QorObj one) { users[one.value]++; });
    return users;
  }

  // The lists of their pictures, but for those that are or lie in one of these dictionaries.
  Users ListsOf(std::vector<QorObj> const& pages, Handles const& except) {
    Users lists;
    for (QorObj const page : pages) {
      QorObj const resources = document_.Part<Pages>().Attribute(page, Names::Resources), list = PicturesOf(page);
      if (!except.count(resources.value) && !except.count(list.value)) lists[list.value]++;
    }
    return lists;
  }

  static Users PicturesIn(Users const& lists) {
    Users users;
    for (auto const& list : lists) {
      ForEachIn(QorObj{list.first}, [&](QorObj one) { users[one.value] += list.second; });
    }
    return users;
  }

  // By how many pages each is used. A few pages of a long document are read sooner than all others are looked at.
  bool Count(size_t pages) {
    constexpr size_t kFew = 50;
    int32_t const count = document_.Part<Pages>().Count();
    if (count == count_ && !watch_.HasChanged()) return true;
    asked_ += pages;
    if (asked_ < size_t(count) / kFew) return false;
    asked_ = 0;
    std::vector<QorObj> const all = document_.Part<Pages>().All();
    users_ = DictionariesOf(all);
    users_.merge(PicturesIn(ListsOf(all, {})));
    watch_.Clear();
    for (QorObj const page : all) watch_.Add(page);
    watch_.Accept();
    count_ = count;
    return true;
  }

  Document& document_;
  Handles left_;  // by pages that are gone, and copies, since the last save of the whole: dictionaries, and pictures
  std::vector<std::pair<QorObj, uint64_t>> originals_;  // of these copies
  Handles searched_;                                    // resources of such pages, lists of pictures, and layers
  std::vector<QorObj> layers_;
  Users users_;
  ObjectWatch watch_;  // of the pages
  int32_t count_ = -1;
  size_t asked_ = 0;
};

}  // namespace

void DropUnusedWhenSaved(Document& document, QorObj copy, QorObj original) {
  document.Part<PagesAndResources>().AddCopy(copy, original);
}

void FillPageResourcesSlots() {
  PageResources::takeOnlyUsed = [](Document& source, std::vector<QorObj> const& pages, Import& import) {
    source.Part<PagesAndResources>().TakeOnlyUsed(pages, import);
  };
  PageResources::leave = [](Document& document, std::vector<QorObj> const& pages) {
    document.Part<PagesAndResources>().Leave(pages);
  };
  PageResources::addCopy = [](Document& document, QorObj resources) { DropUnusedWhenSaved(document, resources, {}); };
}
