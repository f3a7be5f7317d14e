// What goes on holding parts that nothing shows any more, once their content has been redacted.
//
//   UnusedParts unused(document, {{page, PartKind::Page}});
//   …  // the page loses something
//   unused.Remove(DocumentParts(document), redacted);
#pragma once

#include <utility>
#include <vector>

#include "engine/redaction/document_parts.h"
#include "engine/redaction/redacted_words.h"

class UnusedParts {
 public:
  // What is about to lose something.
  UnusedParts(Document& document, std::vector<DocumentParts::Part> losing)
      : document_(document), before_(document, std::move(losing)) {}

  // Files, looks and films leave the lists by which others find them, unless something still has them, too. Pages,
  // annotations and fields that have no place in the document any more go in any case, and so does what fields on no
  // page look like. Tags that have lost their place have no redacted words any more, nor have notes that nobody sees.
  void Remove(DocumentParts const& now, RedactedWords const& redacted) const;

 private:
  Document& document_;
  DocumentParts const before_;
};
