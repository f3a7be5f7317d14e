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
  DestinationNames(Document& document, WordRemover& remover);

  // Links in the document go on leading there.
  void Rename(WordRemover const& remover, DocumentParts const& parts);

 private:
  QorObj const tree_, older_;  // a dictionary
  struct Name {
    std::string bytes;
    bool isInTree;
  };
  std::vector<Name> names_;
  std::unordered_set<std::string> taken_;
};
