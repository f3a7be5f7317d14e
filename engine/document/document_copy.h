// A whole document as a copy in the temporary store, which can be changed and given out, or thrown away, while the
// original stays as it is:
//
//   DocumentCopy copy(document);
//   FlattenTransparency(*copy, pages);
//   return copy.GiveOut();
//
// It has all changes that a save would write, and no protection.
#pragma once

#include <vector>

#include "engine/document/document.h"

class DocumentCopy {
 public:
  explicit DocumentCopy(Document& original);
  // With these pages alone, and without what leads to the others: bookmarks, names, tags and the form.
  DocumentCopy(Document& original, std::vector<QorObj> const& pages);
  DocumentCopy(Document& original, PdfVersion version);  // which it names in place of the original's
  ~DocumentCopy();                                       // closes it
  DocumentCopy(DocumentCopy const&) = delete;

  Document& operator*() const { return *copy_; }
  Document* operator->() const { return copy_; }

  // Gives the copy to a caller, who closes it. It has no file yet.
  CoreDoc GiveOut();

 private:
  DocumentCopy(Document& original, std::vector<QorObj> const* pages, PdfVersion version);

  Document* copy_;
};
