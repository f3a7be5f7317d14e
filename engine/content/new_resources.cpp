#include "engine/content/new_resources.h"

#include <set>
#include <vector>

#include "engine/base/names.h"
#include "engine/content/interpreter.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"
#include "engine/syntax/lexer.h"
#include "engine/writing/spelling.h"

namespace {

constexpr ResourceKind kKinds[] = {ResourceKind::Font,      ResourceKind::ColorSpace, ResourceKind::Pattern,
                                   ResourceKind::ExtGState, ResourceKind::XObject,    ResourceKind::Shading,
                                   ResourceKind::Properties};

// What new names begin with.
char const* PrefixOf(ResourceKind kind) {
  static constexpr char const* kPrefixes[] = {"F", "CS", "P", "GS", "X", "Sh", "MC"};
  return kPrefixes[static_cast<int>(kind)];
}

QorObj CopyEntries(QorObj dictionary) {
  QorObj const copy = NewDictionary({});
  EnumerateEntries(dictionary, [&](QorObj key, QorObj value) {
    PutEntry(copy, GetName(key), value);
    return true;
  });
  return copy;
}

}  // namespace

NewResources::NewResources(Document& target, QorObj old)
    : target_(target), dictionary_(NewDictionary(target.Store().Handle(), Indirect::Yes)) {
  EnumerateEntries(old, [&](QorObj key, QorObj value) {
    PutEntry(dictionary_, GetName(key), IsDictionary(value) ? CopyEntries(value) : value);
    return true;
  });
}

std::string NewResources::NameOf(ResourceKind kind, QorObj object) {
  std::string& name = names_[{kind, object.value}];
  if (!name.empty()) return name;
  if ((kind == ResourceKind::XObject || kind == ResourceKind::Shading) && IsNull(object)) {
    Refuse("Writing an image, form or shading that has gone with its document");
  }
  QorDoc const store = target_.Store().Handle();
  QorObj own = object;
  if (IsIndirect(object) && GetStore(object) != store) {
    own = Import(*ObjectStore::Find(GetStore(object)), target_.Store()).Bring(object);
  } else if (!IsIndirect(object)) {
    own = Copy(object, store, Indirect::No);
  }

  Atom const key = CategoryOf(kind);
  if (!IsDictionary(GetEntry(dictionary_, key))) PutEntry(dictionary_, key, NewDictionary({}));
  QorObj const category = GetEntry(dictionary_, key);
  Atom found = Atom::None;
  EnumerateEntries(category, [&](QorObj entry, QorObj value) {
    if (AreEqual(value, own)) found = GetName(entry);
    return found == Atom::None;
  });
  for (int number = 1; found == Atom::None; number++) {
    Atom const candidate = KeyIn(category, PrefixOf(kind) + std::to_string(number));
    if (HasEntry(category, candidate)) continue;
    PutEntry(category, candidate, own);
    found = candidate;
  }
  SpellName(found, name);
  return name;
}

bool NewResources::MayServeOthers() const {
  // Forms and glyphs without resources of their own take those of the page.
  bool may = false;
  auto const check = [&](QorObj, QorObj value) {
    Atom const subtype = GetName(GetEntry(value, Names::Subtype));
    may = (subtype == Names::Form || subtype == Names::Type3) && IsNull(GetEntry(value, Names::Resources));
    return !may;
  };
  EnumerateEntries(GetEntry(dictionary_, Names::XObject), check);
  if (!may) EnumerateEntries(GetEntry(dictionary_, Names::Font), check);
  return may;
}

void NewResources::Forget(std::string_view oldText, std::string_view newText) {
  if (MayServeOthers()) return;
  using Named = std::set<std::pair<ResourceKind, std::string>>;
  auto const collect = [](std::string_view text) {
    Named named;
    RenameResources(text, [&](ResourceKind kind, std::string_view name) {
      named.emplace(kind, syntax::Lexer(name).Next().Bytes());
      return std::string(name);
    });
    return named;
  };
  Named const old = collect(oldText), used = collect(newText);
  for (auto const& [kind, name] : old) {
    QorObj const category = GetEntry(dictionary_, CategoryOf(kind));
    if (!used.count({kind, name})) RemoveEntry(category, KeyIn(category, name));
  }
}

std::string RenameResources(std::string_view text, Rename const& rename) {
  std::string result;
  size_t copied = 0;
  syntax::Lexer lexer(text);
  syntax::Token first, last;  // names among the operands
  bool hasEntries = false;    // they stand in the content
  auto const replace = [&](ResourceKind kind, syntax::Token const& name) {
    if (!name) return;
    size_t const place = lexer.PositionOf(name);
    result += text.substr(copied, place - copied);
    result += rename(kind, name.text);
    copied = place + name.text.size();
  };
  while (syntax::Token const token = lexer.Next()) {
    if (token.kind == syntax::TokenKind::Name) (first ? last : first) = token;
    if (token.kind == syntax::TokenKind::DictionaryStart) hasEntries = true;
    if (token.kind != syntax::TokenKind::Keyword) continue;
    std::string_view const op = token.text;
    if (op == "Tf") replace(ResourceKind::Font, first);
    if (op == "gs") replace(ResourceKind::ExtGState, first);
    if (op == "cs" || op == "CS") replace(ResourceKind::ColorSpace, first);
    if (op == "scn" || op == "SCN" || op == "sc" || op == "SC") replace(ResourceKind::Pattern, first);
    if (op == "Do") replace(ResourceKind::XObject, first);
    if (op == "sh") replace(ResourceKind::Shading, first);
    if ((op == "BDC" || op == "DP") && !hasEntries) replace(ResourceKind::Properties, last);
    if (op == "BI") {
      syntax::Lexer entries = lexer;
      bool isSpace = false;
      while (syntax::Token const entry = entries.Next()) {
        if (entry.kind == syntax::TokenKind::Keyword) break;
        if (isSpace && entry.kind == syntax::TokenKind::Name) replace(ResourceKind::ColorSpace, entry);
        isSpace = entry.text == "/CS" || entry.text == "/ColorSpace";
      }
      ReadInlineImage(text, lexer);
    }
    first = last = {};
    hasEntries = false;
  }
  result += text.substr(copied);
  return result;
}
