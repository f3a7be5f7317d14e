// The XML of XPS packages, as far as it counts: elements by their own names, without prefixes. Of alternate content,
// what is for everybody stands in its place.
//
//   XpsXml const page(part, package.Read(part));
//   for (XpsElement const child : XpsChildren(page.Root())) Show(child);
#pragma once

#include <pugixml.hpp>

#include <string>
#include <string_view>

using XpsElement = pugi::xml_node;

class XpsXml {
 public:
  XpsXml(std::string const& part, std::string text);  // raises Damaged, and MemoryLimit for more than is bearable

  std::string const& Part() const { return part_; }
  XpsElement Root() const { return document_.document_element(); }
  size_t ElementCount() const { return elements_; }

 private:
  void Simplify();

  std::string const part_;
  std::string text_;  // which the document borrows
  pugi::xml_document document_;
  size_t elements_ = 0;
};

// The elements in another one.
class XpsChildren {
 public:
  explicit XpsChildren(XpsElement parent) : first_(Counting(parent.first_child())) {}

  struct Iterator {
    XpsElement element;
    XpsElement operator*() const { return element; }
    Iterator& operator++() {
      element = Counting(element.next_sibling());
      return *this;
    }
    bool operator!=(Iterator other) const { return element != other.element; }
  };
  Iterator begin() const { return {first_}; }
  Iterator end() const { return {}; }

 private:
  static XpsElement Counting(XpsElement element) {
    while (element && !*element.name()) element = element.next_sibling();
    return element;
  }
  XpsElement first_;
};

inline std::string_view NameOf(XpsElement element) { return element.name(); }
// Empty when there is none.
inline std::string_view AttributeOf(XpsElement element, char const* name) { return element.attribute(name).value(); }
