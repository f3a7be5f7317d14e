// Links and the outline, which may lead to places that come later.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "engine/document/document.h"
#include "engine/xps/node.h"

class XpsLinks {
 public:
  // Called while pages are converted, in their order. Places are as PDF counts.
  void StartDocument(std::string const& part) { document_ = part; }
  void StartPage(std::string const& part, QorObj page, double height);
  void AddTarget(std::string const& part, std::string_view name, Point place);
  void AddPageTarget(std::string_view name);  // the page itself, unless something on it has the name
  void AddLink(std::string const& part, std::string_view uri, Box const& box);
  void AddOutline(std::string const& part, XpsElement structure);  // of the present document

  void Write(Document& document);  // when all are there

 private:
  struct Place {
    QorObj page;
    Point point;
  };
  struct Link {
    QorObj page;
    Box box;
    std::string part, uri;
  };
  struct Entry {
    int level;
    std::string title, part, uri;
  };

  Place const* Find(std::string_view part, std::string_view uri) const;
  QorObj ActionFor(std::string_view part, std::string_view uri) const;
  void WriteOutline(Document& document) const;

  std::string document_;
  std::string part_;  // of the present page
  QorObj page_;
  std::map<std::string, std::vector<Place>> pages_;  // by document
  std::map<std::string, Place> targets_;             // by document and name, by page and name, and pages themselves
  std::vector<Link> links_;
  std::vector<Entry> outline_;
};
