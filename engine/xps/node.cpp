#include "engine/xps/node.h"

#include "engine/xps/geometry.h"

std::string const& XpsNode::Part() const { return resources->Part(); }

XpsValue XpsNode::Property(std::string_view name) const {
  std::string_view const text = element.attribute(std::string(name).c_str()).value();
  if (!text.empty()) {
    constexpr std::string_view kReference = "{StaticResource ";
    if (text.substr(0, kReference.size()) != kReference) return {*this, text};
    std::string_view key = text.substr(kReference.size());
    key.remove_prefix(std::min(key.find_first_not_of(' '), key.size()));
    key = key.substr(0, key.find_first_of(" }"));
    XpsNode const found = resources->Find(key);
    if (!found) Refuse("it refers to the resource \"" + std::string(key.substr(0, 60)) + "\", which is missing");
    return {*this, {}, found};
  }
  for (XpsElement const child : XpsChildren(element)) {
    std::string_view const own = child.name();
    size_t const point = own.find('.');
    if (point == own.npos) break;  // such elements come first
    if (own.substr(point + 1) != name || own.substr(0, point) != Name()) continue;
    for (XpsElement const value : XpsChildren(child)) return {*this, {}, With(value)};
  }
  return {*this};
}

Matrix XpsNode::Transformation(std::string_view property) const {
  XpsValue const value = Property(property);
  return XpsMatrix(value.node ? value.node.Attribute("Matrix") : value.text);
}

void XpsDictionary::Add(XpsElement dictionary) {
  for (XpsElement const entry : XpsChildren(dictionary)) {
    for (pugi::xml_attribute const attribute : entry.attributes()) {
      std::string_view const name = attribute.name();
      if (name == "Key" || name.substr(name.find(':') + 1) == "Key") entries_.emplace(attribute.value(), entry);
    }
  }
}

XpsNode XpsDictionary::Find(std::string_view key) const {
  for (XpsDictionary const* dictionary = this; dictionary; dictionary = dictionary->outer_) {
    auto const found = dictionary->entries_.find(key);
    if (found != dictionary->entries_.end()) return {found->second, dictionary};
    if (XpsNode const borrowed = dictionary->borrowed_ ? dictionary->borrowed_->Find(key) : XpsNode()) return borrowed;
  }
  return {};
}

XpsDictionary const& XpsRemoteDictionaries::Get(std::string const& part) {
  std::unique_ptr<Remote>& remote = known_[part];
  if (!remote) remote = std::make_unique<Remote>(part, package_.Read(part));
  return remote->dictionary;
}
