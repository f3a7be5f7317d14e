// Resources that pages share with others. They may hold what only redacted content used, or what nothing has drawn for
// long, such as older forms and scans.
//
//   SharedResources shared(document);
//   shared.Note(page);
//   …
//   shared.ForgetUnused();
#pragma once

#include <vector>

#include "engine/document/document.h"

class SharedResources {
 public:
  explicit SharedResources(Document& document) : document_(document) {}

  void Note(QorObj content);  // a page or form, before it changes

  // What no content names. Fonts have ways of their own to forget, and default colors need no name.
  void ForgetUnused();

 private:
  Document& document_;
  std::vector<QorObj> resources_;
};
