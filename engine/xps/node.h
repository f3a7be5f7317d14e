// An element of a page with all that its attributes may refer to.
//
//   XpsValue const brush = path.Property("Fill");  // Fill="#FF0000", Fill="{StaticResource red}" or <Path.Fill>
//   if (brush.node) Show(brush.node); else if (!brush.text.empty()) Show(Color(brush.text));
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>

#include "engine/base/geometry.h"
#include "engine/xps/package.h"
#include "engine/xps/xml.h"

class XpsDictionary;
struct XpsValue;

struct XpsNode {
  XpsElement element = {};
  XpsDictionary const* resources = nullptr;  // the innermost ones around it

  explicit operator bool() const { return bool(element); }
  std::string_view Name() const { return element.name(); }
  std::string_view Attribute(char const* name) const { return AttributeOf(element, name); }
  std::string const& Part() const;
  XpsNode With(XpsElement child) const { return {child, resources}; }

  // A value that is an attribute, an element within this one, or a resource.
  XpsValue Property(std::string_view name) const;
  Matrix Transformation(std::string_view property) const;  // of such a value

  std::string PartNamed(std::string_view reference) const { return XpsPackage::Resolve(Part(), reference); }
  [[noreturn]] void Refuse(std::string_view why) const { RefusePart(Part(), why); }
};

struct XpsValue {
  XpsNode owner = {};  // the element that has it
  std::string_view text = {};
  XpsNode node = {};  // one of the two, or neither

  bool IsGiven() const { return node || !text.empty(); }
};

// What elements refer to by keys, from one place in the page or in a part of its own.
class XpsDictionary {
 public:
  // The name of the part is borrowed.
  XpsDictionary(std::string const& part, XpsDictionary const* outer) : part_(part), outer_(outer) {}

  void Add(XpsElement dictionary);  // the keys of a ResourceDictionary
  void Borrow(XpsDictionary const& other) { borrowed_ = &other; }

  XpsNode Find(std::string_view key) const;  // null when nobody has it
  std::string const& Part() const { return part_; }

 private:
  std::string const& part_;
  XpsDictionary const* const outer_;
  XpsDictionary const* borrowed_ = nullptr;
  std::unordered_map<std::string_view, XpsElement> entries_;
};

// Dictionaries in parts of their own, which many pages may share.
class XpsRemoteDictionaries {
 public:
  explicit XpsRemoteDictionaries(XpsPackage& package) : package_(package) {}
  XpsDictionary const& Get(std::string const& part);

 private:
  struct Remote {
    Remote(std::string const& part, std::string text) : xml(part, std::move(text)), dictionary(xml.Part(), nullptr) {
      dictionary.Add(xml.Root());
    }
    XpsXml const xml;
    XpsDictionary dictionary;
  };
  XpsPackage& package_;
  std::map<std::string, std::unique_ptr<Remote>> known_;
};
