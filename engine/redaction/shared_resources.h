// Resources that pages share with others. Names in them, such as those of inks, may tell of what only redacted content
// used.
//
//   SharedResources shared(document);
//   shared.Note(page, page);
//   shared.Note(form, changedForm);
//   …
//   shared.ForgetUnused();
#pragma once

#include <vector>

#include "engine/content/content_source.h"
#include "engine/content/new_resources.h"

class SharedResources {
 public:
  explicit SharedResources(Document& document) : document_(document) {}

  void Note(QorObj content, QorObj changed);  // before it changes; null: nothing takes its place

  // What these used to name and nobody names any more. Fonts have ways of their own to forget.
  void ForgetUnused();

 private:
  ContentSource SourceOf(QorObj content) const;
  struct Before {
    QorObj resources;
    ResourceNames names;
    QorObj changed;
  };
  Document& document_;
  std::vector<Before> contents_;
};
