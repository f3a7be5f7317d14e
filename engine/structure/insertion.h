// Copies pages into a document, from another one or from itself: with what they inherit, their annotations and form
// fields, tags, and the links among them. A link to a page that is not copied loses its target, a signature becomes a
// picture.
//
// Content streams and resources are shared by all copies of a page: whoever changes a page's content writes a new
// stream.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>

#include "engine/document/document.h"
#include "engine/document/progress.h"

enum class WithAnnotations : bool { No, Yes };
enum class WithBookmarks : bool { No, Yes };

struct SourcePages {
  Document& document;
  int32_t first, count;  // which the document has
};

// `progress` counts pages. When it is cancelled, or anything else fails, nothing has changed.
void InsertPages(Document& target, int32_t index, SourcePages const& source, WithAnnotations withAnnotations,
                 WithBookmarks withBookmarks, Progress& progress);

// Puts the copies in the place of as many pages. These stay the pages that links and bookmarks lead to. Without
// annotations of the new pages, they also keep their own.
void ReplacePages(Document& target, int32_t start, SourcePages const& source, WithAnnotations withAnnotations,
                  Progress& progress);

// Pages that show what others did when they were copied, with these; null for those of other documents.
struct CopiedPages : DocumentPart {
  explicit CopiedPages(Document&) {}

  std::unordered_map<uint64_t, QorObj> originals;
};

// Copies what leads to pages of a document, as bookmarks have it, so that it leads to the newest copies of these pages
// in the target. Where no document has given it any, the pages of the same numbers stand for them.
class LinkCopies {
 public:
  LinkCopies(Document& source, Document& target);
  ~LinkCopies();

  // Null for what would lead nowhere.
  QorObj Destination(QorObj destination);
  QorObj Action(QorObj action);  // or an array of them

  // Gives the links of a bookmark to its copy. Those to pages that have no copy yet get it when it comes.
  void Give(QorObj original, QorObj copy);

 private:
  struct State;
  std::unique_ptr<State> const state_;
};
