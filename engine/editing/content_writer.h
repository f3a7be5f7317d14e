// Writes a list of elements back to content.
#pragma once

#include <functional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/content/new_resources.h"
#include "engine/editing/element.h"
#include "engine/structure/carried_marks.h"

// Of forms and pictures of other documents, by the handles of their elements.
using CopiesOfThings = std::unordered_map<uint64_t, HeldObject>;
// The same by the handles of their streams, as they were copied: others may change them before the copies are in place.
using OriginalThings = std::unordered_map<uint64_t, std::shared_ptr<CopiedObjects>>;

struct NewContent {
  std::string text;
  QorObj resources;             // a new dictionary, attached to nothing
  std::set<Document*> sources;  // from which objects were copied in
  std::vector<CopiedObjects> copied;
  CopiesOfThings copies;
  OriginalThings originals;
  std::vector<CarriedMarks::Mark> marks;
  std::set<int32_t> retold;  // marks that tags know, and whose text callers have replaced
};

// The state in which content begins: a form has that of the content around it.
enum class StartState : uint8_t { Default, Inherited };

struct NewContentPlace {
  StartState start;
  QorObj owner = {};                           // the page or form; null: a new one
  CopiesOfThings const* lastCopies = nullptr;  // as it was written last
};

// Composes the content for a document. Elements that nobody has touched keep their operators and numbers. What the
// content had under other names goes on, but for what only `oldText` used. Objects of other documents are copied in.
// Changes nothing that is there.
NewContent ComposeContent(Document& target, ElementList const& content, std::string_view oldText,
                          NewContentPlace place);

// The operators that set a color. The procedure answers the names of resources, with their slash.
std::string SpellColor(Color const& color, bool isStroke,
                       std::function<std::string(ResourceKind kind, QorObj object)> const& nameOf);

// The operators that lead from one state to the other, with a line end behind each; not for the font and its size.
std::string SpellChange(LineStyle const& from, LineStyle const& to);
std::string SpellChange(TextState const& from, TextState const& to);
