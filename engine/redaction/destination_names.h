// Names of destinations, which programs make up of headings.
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "engine/document/document.h"
#include "engine/redaction/document_parts.h"
#include "engine/redaction/redacted_words.h"

class DestinationNames {
 public:
  // Takes names along to which only links lead: pages that are put into other files lose the lists.
  DestinationNames(Document& document, DocumentParts const& parts, WordRemover& remover);

  // Links in the document go on leading there.
  void Rename(WordRemover const& remover);

 private:
  struct Link {
    QorObj owner;
    Atom key;
  };
  std::vector<Link> links_;
  QorObj const tree_, older_;  // a dictionary
  enum class List : uint8_t { Tree, Dictionary, None };
  struct Name {
    std::string bytes;
    List list;
  };
  std::vector<Name> names_;
  std::unordered_set<std::string> taken_;
};
