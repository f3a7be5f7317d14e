// What pages use of their resources, with all that lies in these: forms, tiles, glyphs and soft masks. Many producers
// write one dictionary for all pages, which nobody may need as a whole any more.
//
//   UsedResources used(document, &shared);
//   for (…) used.AddPage(page);
//   used.ForEachDictionary([&](QorObj fonts, auto const& names) { import.TakeOnly(fonts, names); });
#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/base/names.h"
#include "engine/content/operators.h"
#include "engine/document/document.h"

class UsedResources {
 public:
  // `doubtful` are the handles of resources, or of dictionaries in them: all others count as used as they are, and no
  // content is read for their sake. Null: all are doubtful.
  UsedResources(Document& document, std::unordered_set<uint64_t> const* doubtful)
      : document_(document), doubtful_(doubtful) {}

  void AddPage(QorObj page);  // with its annotations
  void AddFormFields();       // for which a document keeps fonts

  // Takes each dictionary, such as "Font", with what is used of it, unless that is all for certain.
  void ForEachDictionary(std::function<void(QorObj dictionary, std::unordered_set<Atom> const& used)> const& take);
  // Takes all resources that have such dictionaries.
  void ForEachOwner(std::function<void(QorObj resources)> const& take) const;
  // All that was found goes on with smaller resources. The old ones stay as they are: others may have them, too.
  void DropOthers();

 private:
  struct Resources {
    QorObj dictionary;
    bool areDoubtful;
    std::set<std::pair<uint64_t, Atom>> owners;  // pages, nodes of their tree, forms and fonts, with their keys for it
  };
  struct Kind {  // such as "Font"
    QorObj dictionary;
    std::unordered_set<Atom> used;
    bool isWhole = false;
  };
  struct Content {
    QorObj owner, resources;  // null: those around it
  };

  Resources& Know(QorObj resources);
  void AddOwner(QorObj owner, Atom key = Names::Resources);
  void AddContentOf(QorObj resource);
  void ReadWaiting();
  void Read(Content const& content);
  void Use(QorObj resources, ResourceKind kind, std::string_view name);
  void UseAll(QorObj resources);
  void UseByGuests();

  Document& document_;
  std::unordered_set<uint64_t> const* const doubtful_;
  std::unordered_map<uint64_t, Resources> resources_;
  std::unordered_map<uint64_t, Kind> kinds_;
  // Names for which content lacks resources of its own. Some readers look for them around it, others on its page.
  std::set<std::pair<ResourceKind, std::string>> byGuests_;
  bool isUncertain_ = false;  // what such content uses
  std::vector<Content> waiting_;
  std::unordered_set<uint64_t> seen_;
};

// Takes out of a document what no page uses. Where content cannot be read for certain, all that it may name stays.
void DropUnusedResources(Document& document, std::unordered_set<uint64_t> const* doubtful = nullptr);

// The same for a copy of resources when the document is next saved as a whole, and for the original, which other pages
// can have with what the changed one alone showed. It stays as it is where the copy is taken back.
void DropUnusedWhenSaved(Document& document, QorObj copy, QorObj original);
