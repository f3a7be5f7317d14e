#include "engine/optimizer/resources.h"

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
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
  // Of one kind, such as "Font".
  struct Table {
    QorObj dictionary;
    std::vector<QorObj> users;  // the resources that it is part of
    std::set<std::string> named;
    bool isKept = false;
  };
  Table& TableOf(QorObj resources, ResourceKind kind);
  void KeepAll(QorObj resources);
  void Note(std::optional<std::string> const& text, QorObj resources, bool isGuest);

  Document& document_;
  std::map<std::pair<uint64_t, ResourceKind>, Table> tables_;
  std::set<std::pair<ResourceKind, std::string>> namedByGuests_;  // content that uses the resources around it
  bool isUncertain_ = false;
};

constexpr size_t kMostText = size_t{1} << 28;

std::optional<std::string> ReadText(QorObj contents) {
  if (TypeOf(contents) == ObjectType::Stream) return ReadWhole(contents, kMostText);
  std::string all;
  for (int32_t i = 0; i < CountItems(contents); i++) {
    QorObj const stream = GetItem(contents, i);
    if (TypeOf(stream) != ObjectType::Stream) continue;
    std::optional<std::string> const text = ReadWhole(stream, kMostText);
    if (!text || all.size() + text->size() > kMostText) return std::nullopt;
    all += *text + '\n';
  }
  return all;
}

std::optional<std::string> TextOf(QorObj contents) {
  std::optional<std::string> text;
  Attempt([&] { text = ReadText(contents); });
  return text;
}

UnusedResources::Table& UnusedResources::TableOf(QorObj resources, ResourceKind kind) {
  QorObj const dictionary = GetEntry(resources, CategoryOf(kind));
  Table& table = tables_[{IsDictionary(dictionary) ? dictionary.value : 0, kind}];
  table.dictionary = dictionary;
  return table;
}

void UnusedResources::KeepAll(QorObj resources) {
  for (ResourceKind const kind : kResourceKinds) TableOf(resources, kind).isKept = true;
}

void UnusedResources::Note(std::optional<std::string> const& text, QorObj resources, bool isGuest) {
  std::set<std::pair<ResourceKind, std::string_view>> names;
  bool const isSound =
      text && ForEachResourceName(*text, [&](ResourceKind kind, std::string_view name) { names.emplace(kind, name); });
  if (!isSound) {
    isUncertain_ |= isGuest;
    return KeepAll(resources);
  }
  for (ResourceKind const kind : kResourceKinds) TableOf(resources, kind).users.push_back(resources);
  for (auto const& [kind, spelled] : names) {
    std::string name = syntax::Lexer(spelled).Next().Bytes();
    if (isGuest) namedByGuests_.emplace(kind, name);
    TableOf(resources, kind).named.insert(std::move(name));
  }
}

void UnusedResources::Drop() {
  QorObj const catalog = document_.Store().Catalog();
  if (HasEntry(GetEntry(catalog, Names::Names), MakeAtom("Templates"))) return;  // pages that no walk finds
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

  for (auto const& [key, table] : tables_) {
    auto const& [handle, kind] = key;
    if (table.isKept || !handle) continue;
    std::vector<Atom> unused;
    EnumerateEntries(table.dictionary, [&, kind = kind, &table = table](QorObj entry, QorObj) {
      Atom const name = GetName(entry);
      std::string const text(AtomText(name));
      bool const isDefault = name == Names::DefaultGray || name == Names::DefaultRGB || name == Names::DefaultCMYK;
      bool const isNamed = table.named.count(text) || namedByGuests_.count({kind, text});
      if (!isDefault && !isNamed) unused.push_back(name);
      return true;
    });
    if (unused.empty()) continue;
    QorObj rest = table.dictionary;
    if (IsIndirect(rest)) {  // it may be of use elsewhere: in odd files, it is a page or the catalog
      rest = Copy(rest, document_.Store().Handle(), Indirect::Yes);
      for (QorObj const resources : table.users) PutEntry(resources, CategoryOf(kind), rest);
    }
    for (Atom const name : unused) RemoveEntry(rest, name);
  }
}

}  // namespace

void DropUnusedResources(Document& document) { UnusedResources(document).Drop(); }
