/*
 * Removes entries from resource dictionaries that no content reached from the pages names. Drop
 * walks the pages and their contents, and Note gathers the names that each uses in tables_, by the
 * dictionary they belong to. Entries go only after the walk, since a later content may share a
 * dictionary with an earlier one. Where a text cannot be read or understood, its resources are
 * kept whole.
 */
#include "engine/services/optimizer_resources.h"

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/content/inline_image.h"
#include "engine/content/new_resources.h"
#include "engine/content/resource_walk.h"
#include "engine/document/pages.h"
#include "engine/syntax/lexer.h"

namespace {

class UnusedResources {
 public:
  explicit UnusedResources(Document& document) : document_(document) {}

  void Drop();

 private:
  // Of one kind, such as "Font". Several resources may share it.
  struct Table {
    QorObj dictionary;
    ResourceKind kind;
    std::set<std::string> named;
    // Once set it stays, and outweighs whatever is missing from the names.
    bool isKept = false;
  };
  Table& TableOf(QorObj resources, ResourceKind kind);
  void KeepAll(QorObj resources);
  void Note(std::optional<std::string> const& text, QorObj resources, bool isGuest);

  Document& document_;
  std::unordered_map<uint64_t, Table> tables_;
  std::set<std::pair<ResourceKind, std::string>> namedByGuests_;  // content that uses the resources around it
  // Set when a text that cannot be understood has no resources of its own. Its names could belong
  // to any dictionary around it, so Drop then removes nothing.
  bool isUncertain_ = false;
};

constexpr size_t kMostText = size_t{1} << 28;

// Nothing is returned if a text cannot be read or is longer than 268,435,456 bytes, alone or
// joined. That differs from an empty text, which is understood and names nothing.
std::optional<std::string> TextOf(QorObj contents) {
  if (TypeOf(contents) == ObjectType::Stream) return ReadWhole(contents, kMostText);
  std::string all;
  for (int32_t i = 0; i < CountItems(contents); i++) {
    QorObj const stream = GetItem(contents, i);
    if (TypeOf(stream) != ObjectType::Stream) continue;
    std::optional<std::string> const text = ReadWhole(stream, kMostText);
    if (!text || all.size() + text->size() > kMostText) return std::nullopt;
    // The line break keeps the last token of one stream apart from the first of the next.
    all += *text + '\n';
  }
  return all;
}

// Whether it has nothing but operators that content may have: else nobody knows what it means to say.
bool IsSound(std::string_view text) {
  syntax::Lexer lexer(text);
  while (syntax::Token const token = lexer.Next()) {
    if (token.kind != syntax::TokenKind::Keyword) continue;
    // The data of an inline image may look like operators, so the lexer has to get past them.
    if (token.text == "BI") ReadInlineImage(text, lexer);
    bool const isValue = token.text == "true" || token.text == "false" || token.text == "null";
    if (!isValue && !OperatorNamed(token.text).IsKnown()) return false;
  }
  return true;
}

UnusedResources::Table& UnusedResources::TableOf(QorObj resources, ResourceKind kind) {
  QorObj const dictionary = GetEntry(resources, CategoryOf(kind));
  // Resources without a dictionary of this kind share the table of handle 0, which Drop skips.
  Table& table = tables_[IsDictionary(dictionary) ? dictionary.value : 0];
  table.dictionary = dictionary;
  table.kind = kind;
  return table;
}

void UnusedResources::KeepAll(QorObj resources) {
  for (ResourceKind const kind : kResourceKinds) TableOf(resources, kind).isKept = true;
}

void UnusedResources::Note(std::optional<std::string> const& text, QorObj resources, bool isGuest) {
  if (!text || !IsSound(*text)) {
    isUncertain_ |= isGuest;
    return KeepAll(resources);
  }
  // Makes the tables even if the text names nothing; Drop would not see the dictionaries
  // otherwise.
  for (ResourceKind const kind : kResourceKinds) TableOf(resources, kind);
  // Used only to visit the names: each gets its old spelling back, and the new text is not used.
  RenameResources(*text, [&](ResourceKind kind, std::string_view spelled) {
    std::string name = syntax::Lexer(spelled).Next().Bytes();
    // What is around a guest depends on who places it, so its names are kept in the dictionaries
    // of that kind everywhere.
    if (isGuest) namedByGuests_.emplace(kind, name);
    TableOf(resources, kind).named.insert(std::move(name));
    return std::string(spelled);
  });
}

void UnusedResources::Drop() {
  QorObj const catalog = document_.Store().Catalog();
  if (HasEntry(GetEntry(catalog, Names::Names), MakeAtom("Templates"))) return;  // pages that no walk finds
  // Fields name fonts from here in their default appearances, which are no content that the walk
  // reads.
  KeepAll(GetEntry(GetEntry(catalog, Names::AcroForm), Names::DR));

  Pages& pages = document_.Part<Pages>();
  ResourceWalk walk;
  walk.reach = [&](int32_t index) {
    QorObj const page = pages.At(index);
    Note(TextOf(GetEntry(page, Names::Contents)), pages.Attribute(page, Names::Resources), false);
  };
  walk.content = [&](QorObj stream, QorObj resources) {
    Note(TextOf(stream), resources, IsNull(GetEntry(stream, Names::Resources)));
  };
  walk.take = [this](ResourceKind kind, QorObj object) {
    Atom const space = GetName(GetEntry(object, Names::ColorSpace));  // of a picture, which some find in its page
    if (kind == ResourceKind::XObject) namedByGuests_.emplace(ResourceKind::ColorSpace, AtomText(space));
    return true;
  };
  walk.Run(document_, 0, pages.Count() - 1);
  if (isUncertain_) return;

  for (auto const& [handle, table] : tables_) {
    if (table.isKept || !handle) continue;
    // The table is captured with an initializer because lambdas of C++17 cannot capture a
    // structured binding by name.
    EnumerateEntries(table.dictionary, [this, &table = table](QorObj key, QorObj) {
      Atom const name = GetName(key);
      std::string const text(AtomText(name));
      // These stand in for the device color spaces without content ever naming them.
      bool const isDefault = name == Names::DefaultGray || name == Names::DefaultRGB || name == Names::DefaultCMYK;
      bool const isNamed = table.named.count(text) || namedByGuests_.count({table.kind, text});
      if (!isDefault && !isNamed) RemoveEntry(table.dictionary, name);
      return true;
    });
  }
}

}  // namespace

void DropUnusedResources(Document& document) { UnusedResources(document).Drop(); }
