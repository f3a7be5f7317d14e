// The addresses of links: of web pages, mail and telephones. A link may lead where nothing shows that any more, since
// it lies on a label, a picture or another page.
//
//   Addresses redacted;
//   redacted.Add(text);                                        // of the marked areas
//   if (redacted.Has("mailto:smith@example.com")) Note(link);  // all of it was in there
#pragma once

#include <string>
#include <string_view>
#include <unordered_set>

#include "engine/document/document.h"

// Where a link leads on the web; nothing for others.
std::string_view AddressOf(QorObj link);

class Addresses {
 public:
  void Add(std::u16string_view text);
  bool Has(std::string_view address) const;

 private:
  std::unordered_set<std::u16string> all_;  // as people write them, and the ends of numbers
};
