#include "engine/xps/xml.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/xps/package.h"

namespace {

constexpr size_t kMostText = size_t{1} << 28, kMostElements = size_t{1} << 23;
constexpr int kMostLevels = 250;

bool IsOfXps(std::string_view uri) {
  return uri == "http://schemas.microsoft.com/xps/2005/06" || uri == "http://schemas.openxps.org/oxps/v1.0" ||
         uri == "http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key" ||
         uri == "http://schemas.openxps.org/oxps/v1.0/resourcedictionary-key";
}

constexpr std::string_view kCompatibility = "http://schemas.openxmlformats.org/markup-compatibility/2006";

struct Prefix {
  std::string_view prefix, uri;
  int level;
  bool isIgnorable;
};

// What prefixes mean at a place in the document.
class Prefixes {
 public:
  void Enter(XpsElement element, int level) {
    while (!known_.empty() && known_.back().level >= level) known_.pop_back();
    std::string_view ignorable;
    for (pugi::xml_attribute const attribute : element.attributes()) {
      std::string_view const name = attribute.name();
      if (name.substr(0, 6) == "xmlns:") known_.push_back({name.substr(6), attribute.value(), level, false});
    }
    for (pugi::xml_attribute const attribute : element.attributes()) {
      auto const [prefix, name] = Split(attribute.name());
      if (name == "Ignorable" && UriOf(prefix) == kCompatibility) ignorable = attribute.value();
    }
    ForEachWord(ignorable, [&](std::string_view prefix) {
      if (Prefix const* const found = Find(prefix)) known_.push_back({prefix, found->uri, level, true});
      return true;
    });
  }

  static std::pair<std::string_view, std::string_view> Split(std::string_view name) {
    size_t const colon = name.find(':');
    if (colon == name.npos) return {{}, name};
    return {name.substr(0, colon), name.substr(colon + 1)};
  }

  Prefix const* Find(std::string_view prefix) const {
    auto const found =
        std::find_if(known_.rbegin(), known_.rend(), [&](Prefix const& one) { return one.prefix == prefix; });
    return found == known_.rend() ? nullptr : &*found;
  }
  std::string_view UriOf(std::string_view prefix) const {
    Prefix const* const found = Find(prefix);
    return found ? found->uri : std::string_view();
  }

  bool AreAllKnown(std::string_view prefixes) const {
    return ForEachWord(prefixes, [this](std::string_view prefix) { return IsOfXps(UriOf(prefix)); });
  }

 private:
  template <class Action>
  static bool ForEachWord(std::string_view text, Action action) {
    constexpr char kBlanks[] = " \t\r\n";
    for (size_t at = 0; (at = text.find_first_not_of(kBlanks, at)) != text.npos;) {
      size_t const end = std::min(text.find_first_of(kBlanks, at), text.size());
      if (!action(text.substr(at, end - at))) return false;
      at = end;
    }
    return true;
  }

  std::vector<Prefix> known_;
};

// The branch of alternate content that is for us.
XpsElement ChooseBranch(XpsElement alternates, Prefixes const& prefixes) {
  for (XpsElement const branch : alternates.children()) {
    std::string_view const name = Prefixes::Split(branch.name()).second;
    if (name == "Fallback") return branch;
    if (name == "Choice" && prefixes.AreAllKnown(AttributeOf(branch, "Requires"))) return branch;
  }
  return {};
}

void Forget(XpsElement element) { element.set_name(""); }

}  // namespace

XpsXml::XpsXml(std::string const& part, std::string text) : part_(part), text_(std::move(text)) {
  elements_ = std::count(text_.begin(), text_.end(), '<');
  if (text_.size() > kMostText || elements_ > kMostElements) {
    Fail(EngineError::MemoryLimit, part_ + " in the XPS package is too large.");
  }
  pugi::xml_parse_result const result = document_.load_buffer_inplace(text_.data(), text_.size());
  if (result.status == pugi::status_out_of_memory) throw std::bad_alloc();
  if (!result || !Root()) RefusePart(part_, result ? "it is empty" : result.description());
  Simplify();
}

void XpsXml::Simplify() {
  Prefixes prefixes;
  XpsElement element = Root();
  int level = 0;
  bool isLeft = false;  // its children are done, or do not count
  while (element) {
    if (!isLeft && element.type() == pugi::node_element) {
      prefixes.Enter(element, level);
      auto const [prefix, name] = Prefixes::Split(element.name());
      Prefix const* const meaning = prefix.empty() ? nullptr : prefixes.Find(prefix);
      if (meaning && meaning->uri == kCompatibility && name == "AlternateContent") {
        XpsElement const branch = ChooseBranch(element, prefixes);
        XpsElement after = element;
        while (XpsElement const child = branch.first_child()) after = element.parent().insert_move_after(child, after);
        Forget(element);
        isLeft = true;
      } else if (meaning && meaning->isIgnorable && !IsOfXps(meaning->uri)) {
        Forget(element);
        isLeft = true;
      } else if (!prefix.empty()) {
        element.set_name(std::string(name).c_str());
      }
    }
    if (XpsElement const child = isLeft ? XpsElement() : element.first_child()) {
      if (++level > kMostLevels) RefusePart(part_, "its elements lie too deep in each other");
      element = child;
    } else if (XpsElement const next = element.next_sibling()) {
      element = next;
      isLeft = false;
    } else {
      element = element.parent();
      level--;
      isLeft = true;
    }
  }
}
