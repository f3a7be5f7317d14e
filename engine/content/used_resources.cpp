/*
 * Finds the resources that content names, and gives their owners smaller dictionaries with just
 * these. Content waits on a stack. Reading it marks names as used, and a resource marked for the
 * first time can put more content on the stack, until that is empty. Names from content without
 * resources of its own are gathered apart and tried on all doubtful resources at the end. Pages
 * and form fields must therefore all be added before ForEachDictionary or DropOthers is called, or
 * what they use counts as unused.
 */
#include "engine/content/used_resources.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/content/content_source.h"
#include "engine/content/new_resources.h"
#include "engine/content/resource_walk.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"
#include "engine/structure/looks.h"
#include "engine/syntax/lexer.h"

// ---- What is used ---------------------------------------------------------------------------------------------------

static bool HasAny(QorObj resources) {
  return std::any_of(std::begin(kResourceKinds), std::end(kResourceKinds),
                     [resources](ResourceKind kind) { return HasEntry(resources, CategoryOf(kind)); });
}

UsedResources::Resources& UsedResources::Know(QorObj resources) {
  // Without a set of doubtful handles, all resources start as doubtful. The reference that is
  // returned stays valid while others are added, as an unordered_map does not move its elements.
  auto const [known, isNew] = resources_.try_emplace(resources.value, Resources{resources, !doubtful_, {}});
  if (!isNew) return known->second;
  bool& areDoubtful = known->second.areDoubtful;
  if (doubtful_) areDoubtful = doubtful_->count(resources.value);
  for (ResourceKind const kind : kResourceKinds) {
    QorObj const dictionary = GetEntry(resources, CategoryOf(kind));
    if (!IsDictionary(dictionary)) continue;
    // Kept by the dictionary's own handle: where two resources share one font dictionary, what
    // either uses of it adds up.
    kinds_[dictionary.value].dictionary = dictionary;
    if (doubtful_) areDoubtful |= doubtful_->count(dictionary.value) != 0;
  }
  return known->second;
}

void UsedResources::AddOwner(QorObj owner, Atom key) {
  QorObj const resources = GetEntry(owner, key);
  if (IsDictionary(resources)) Know(resources).owners.emplace(owner.value, key);
}

void UsedResources::AddPage(QorObj page) {
  constexpr int kMostLevels = 100;
  QorObj node = page;
  // Resources can be inherited from any node above the page, so each node that has some becomes an
  // owner. The limit ends the climb where damaged parents form a loop.
  for (int level = 0; level < kMostLevels && IsDictionary(node); level++, node = GetEntry(node, Names::Parent)) {
    AddOwner(node);
  }
  waiting_.push_back({page, document_.Part<Pages>().Attribute(page, Names::Resources)});
  EnumerateItems(GetEntry(page, Names::Annots), [this](QorObj annotation) {
    ForEachLook(annotation, [this](Look const& look) { AddContentOf(look.form); });
    static Atom const making = MakeAtom("MK");  // has the icons of buttons
    return EnumerateEntries(GetEntry(annotation, making), [this](QorObj, QorObj icon) {
      if (TypeOf(icon) == ObjectType::Stream) AddContentOf(icon);
      return true;
    });
  });
  ReadWaiting();
}

void UsedResources::AddFormFields() {
  QorObj const form = GetEntry(document_.Store().Catalog(), Names::AcroForm);
  AddOwner(form, Names::DR);
  QorObj const fonts = GetEntry(GetEntry(form, Names::DR), Names::Font);
  // Fields name these fonts in their own strings, which are not read here, so all of them stay.
  if (IsDictionary(fonts)) kinds_[fonts.value].isWhole = true;
}

void UsedResources::AddContentOf(QorObj resource) {
  // What was seen before ends the loop, so resources that contain each other do no harm.
  while (!IsNull(resource) && seen_.insert(resource.value).second) {
    ForEachContentIn(resource, [&](QorObj stream, QorObj own) {
      waiting_.push_back({stream, own});
      AddOwner(stream);
      // A font with drawn glyphs has its resources itself, while forms and tiles have them at
      // their stream. AddOwner passes over those without any.
      AddOwner(resource);
    });
    QorObj const space = GetEntry(resource, Names::ColorSpace);  // of a picture, which some readers find on its page
    if (TypeOf(space) == ObjectType::Name) byGuests_.emplace(ResourceKind::ColorSpace, AtomText(GetName(space)));
    resource = GetItem(GetEntry(resource, Names::Font), 0);  // of a graphic state
  }
}

void UsedResources::ReadWaiting() {
  while (!waiting_.empty()) {
    // Taken off the stack as a copy before it is read, since reading can push more and move what
    // the vector holds.
    Content const next = waiting_.back();
    waiting_.pop_back();
    Read(next);
  }
}

void UsedResources::Read(Content const& content) {
  auto const& [owner, resources] = content;
  // A resource dictionary without any known category counts as none at all.
  bool const isGuest = !HasAny(resources);
  if (!isGuest && !Know(resources).areDoubtful) return UseAll(resources);
  bool isSound = false;
  Attempt([&, owner = owner, resources = resources] {
    bool const isPage = TypeOf(owner) != ObjectType::Stream;
    ContentSource const source = isPage ? ContentSource::OfPage(document_, owner) : ContentSource::OfStream(owner);
    isSound = source.isWhole && source.isSound &&
              ForEachResourceName(source.text, [&](ResourceKind kind, std::string_view spelled) {
                // Names can be spelled with escapes, such as F#31 for F1, so they are compared by
                // what they mean.
                std::string name = syntax::Lexer(spelled).Next().Bytes();
                isGuest ? void(byGuests_.emplace(kind, std::move(name))) : Use(resources, kind, name);
              });
  });
  if (isSound) return;
  // Content that cannot be read to its end may name anything. If it has resources, these stay
  // whole; if not, it is unknown which ones it needs, and ForEachDictionary then hands out
  // nothing. Names noted before the failure do no harm, as they only keep more.
  isGuest ? void(isUncertain_ = true) : UseAll(resources);
}

void UsedResources::Use(QorObj resources, ResourceKind kind, std::string_view name) {
  QorObj const dictionary = GetEntry(resources, CategoryOf(kind));
  Atom const key = IsDictionary(dictionary) ? KeyIn(dictionary, name) : Atom::Empty;
  // A name that is missing here may be found around the content by some readers, so it is treated
  // like one from content without resources.
  if (!IsDictionary(dictionary) || !HasEntry(dictionary, key)) return void(byGuests_.emplace(kind, name));
  if (kinds_[dictionary.value].used.insert(key).second) AddContentOf(GetEntry(dictionary, key));
}

void UsedResources::UseAll(QorObj resources) {
  for (ResourceKind const kind : kResourceKinds) {
    QorObj const dictionary = GetEntry(resources, CategoryOf(kind));
    // The flag is set before the entries are followed, so a dictionary that leads back to itself
    // is taken once.
    if (!IsDictionary(dictionary) || std::exchange(kinds_[dictionary.value].isWhole, true)) continue;
    EnumerateEntries(dictionary, [this](QorObj, QorObj resource) {
      AddContentOf(resource);
      return true;
    });
  }
}

void UsedResources::UseByGuests() {
  // Used resources can bring new names and new resources, so this goes on until a round adds
  // neither. With 3 names and 2 resources, a round that finds one more form with resources of its
  // own raises the sum from 5 to 6, and another follows.
  for (size_t known = 0; known != byGuests_.size() + resources_.size();) {
    known = byGuests_.size() + resources_.size();
    // Collected first, because Use can add to resources_, which may invalidate iterators into it.
    std::vector<QorObj> doubtful;
    for (auto const& [handle, one] : resources_) {
      if (one.areDoubtful) doubtful.push_back(one.dictionary);
    }
    for (QorObj const resources : doubtful) {
      for (auto const& [kind, name] : byGuests_) Use(resources, kind, name);
    }
    ReadWaiting();
  }
}

// ---- What is not ----------------------------------------------------------------------------------------------------

void UsedResources::ForEachDictionary(
    std::function<void(QorObj dictionary, std::unordered_set<Atom> const& used)> const& take) {
  UseByGuests();
  if (isUncertain_) return;
  for (auto& [handle, kind] : kinds_) {
    if (kind.isWhole) continue;
    for (Atom const key : {Names::DefaultGray, Names::DefaultRGB, Names::DefaultCMYK}) {  // content never names them
      if (HasEntry(kind.dictionary, key)) kind.used.insert(key);
    }
    take(kind.dictionary, kind.used);
  }
}

void UsedResources::ForEachOwner(std::function<void(QorObj resources)> const& take) const {
  for (auto const& [handle, resources] : resources_) take(resources.dictionary);
}

void UsedResources::DropOthers() {
  QorDoc const store = document_.Store().Handle();
  auto const like = [](QorObj dictionary) { return IsIndirect(dictionary) ? Indirect::Yes : Indirect::No; };
  std::unordered_map<uint64_t, QorObj> smaller;
  ForEachDictionary([&](QorObj dictionary, std::unordered_set<Atom> const& used) {
    auto const isUsed = [&used](QorObj key, QorObj) { return used.count(GetName(key)) != 0; };
    // Goes through to the end only if every entry is used; then the dictionary needs no smaller
    // one.
    if (EnumerateEntries(dictionary, isUsed)) return;
    QorObj const rest = smaller[dictionary.value] = NewDictionary(store, like(dictionary));
    EnumerateEntries(dictionary, [&](QorObj key, QorObj resource) {
      if (isUsed(key, resource)) PutEntry(rest, GetName(key), resource);
      return true;
    });
  });
  for (auto const& [handle, resources] : resources_) {
    QorObj rest;
    for (ResourceKind const kind : kResourceKinds) {
      auto const found = smaller.find(GetEntry(resources.dictionary, CategoryOf(kind)).value);
      if (found == smaller.end()) continue;
      // Copied once, at the first category that shrank; further ones go into the same copy. The
      // original is not changed.
      if (!rest) rest = Copy(resources.dictionary, store, like(resources.dictionary));
      PutEntry(rest, CategoryOf(kind), found->second);
    }
    if (!rest) continue;
    for (auto const& [owner, key] : resources.owners) PutEntry(QorObj{owner}, key, rest);
  }
}

void DropUnusedResources(Document& document, std::unordered_set<uint64_t> const* doubtful) {
  UsedResources used(document, doubtful);
  for (QorObj const page : document.Part<Pages>().All()) used.AddPage(page);
  // Templates are pages outside the page tree. Left out, what they alone use would be dropped.
  for (QorObj const page : TemplatesOf(document)) used.AddPage(page);
  used.AddFormFields();
  used.DropOthers();
}
