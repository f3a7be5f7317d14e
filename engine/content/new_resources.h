// The resources of new content, while it is being composed.
#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/content/resources.h"
#include "engine/objects/object.h"
#include "engine/objects/watch.h"

// Colors, or something else, that were copied in from one document. Callers may go on changing the originals.
class CopiedObjects {
 public:
  explicit CopiedObjects(QorObj first) : store_(GetStore(first)), watch_(first) {}

  QorDoc Source() const { return store_; }
  void Add(QorObj original);  // with all that it refers to
  bool AreOutdated();         // as far as the source has written its changes

 private:
  QorDoc store_;
  ObjectWatch watch_;
  bool areOutdated_ = false;
};

// A direct dictionary that names the same objects, whatever others do with theirs.
QorObj CopyOfResources(QorObj resources);

class NewResources {
 public:
  // Begins with what `old` names, which may be null.
  NewResources(Document& target, QorObj old);

  // The name of an object, with its slash. An object of another document is copied in first. Where it comes from,
  // device colors may have had a meaning that they would lose here.
  std::string NameOf(ResourceKind kind, QorObj object, DefaultSpaces const* meanings = nullptr);

  // The object itself, or a copy that can lie here.
  QorObj Bring(QorObj object);

  // "DefaultGray", "DefaultRGB" or "DefaultCMYK"; a null object removes it.
  void SetDefaultSpace(Atom key, QorObj space);

  // Both drop what the new content does not name: the first if the old one did, the second in any case. What forms and
  // glyphs name that have no resources of their own counts as the content's.
  void Forget(std::string_view oldText, std::string_view newText);
  void ForgetUnused(std::string_view newText);

  QorObj Dictionary() const { return dictionary_; }
  std::set<Document*> const& Sources() const { return sources_; }  // from which objects were copied in
  std::vector<CopiedObjects> TakeCopied() { return std::move(copied_); }

 private:
  QorObj NeedCategory(ResourceKind kind);

  Document& target_;
  QorObj const dictionary_;
  std::map<ResourceKind, int> numbers_;                             // of the last new names
  std::set<ResourceKind> old_;                                      // kinds whose first names are not in names_ yet
  std::map<std::pair<ResourceKind, uint64_t>, std::string> names_;  // by the object's handle
  std::set<Document*> sources_;
  std::vector<CopiedObjects> copied_;
};

// What a form or Type 3 font that has no resources needs of those around it, to take along; or what some content does.
// Raises Unsupported when these have gone with their document, unless it needs none.
QorObj NeededResources(QorObj guest, QorObj around);
QorObj NeededResources(std::string_view text, QorObj around);

// All that content names, and what it uses that has no resources of its own.
using ResourceNames = std::set<std::pair<ResourceKind, std::string>>;
ResourceNames NamesIn(std::string_view text, QorObj resources);

// Whether ForgetUnused would drop anything.
bool HasUnusedResources(QorObj resources, std::string_view text);

// Calls the procedure with each name of a resource in content: a part of the text, with its slash. False: the content
// has unknown operators, and nobody knows what it means to say.
bool ForEachResourceName(std::string_view text,
                         std::function<void(ResourceKind kind, std::string_view name)> const& take);

// Content in which every name of a resource is replaced with what the procedure answers; both with their slash.
using Rename = std::function<std::string(ResourceKind kind, std::string_view name)>;
std::string RenameResources(std::string_view text, Rename const& rename);
