#include "engine/structure/field_references.h"

#include <algorithm>
#include <climits>
#include <unordered_set>
#include <utility>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/structure/script_pieces.h"

namespace {

constexpr int kNone = INT_MAX;

// The first argument that can name fields, or have an array of names.
int FirstNameOf(std::u16string_view function) {
  if (function == u"getField" || function == u"resetForm") return 0;
  if (function == u"submitForm" || function == u"AFSimple_Calculate") return 1;
  return kNone;
}

// Where a script can name fields, as far as it was read.
class ScriptPlace {
 public:
  void Read(std::u16string_view code) {
    for (size_t i = 0; i < code.size(); i++) {
      char16_t const unit = code[i];
      if (IsBlank(unit)) continue;
      if (!open_.empty() && unit != ')') open_.back().hasCode = true;
      size_t end = i;
      while (end < code.size() && IsOfWord(code[end])) end++;
      if (end > i) {
        word_ = code.substr(i, end - i);
        i = end - 1;
      } else {
        Read(unit, code.data() + i);
        word_ = {};
      }
      last_ = unit;
    }
  }

  // A text that is a whole argument, or a whole item.
  bool IsName(std::u16string_view codeBehind) const {
    size_t const next = codeBehind.find_first_not_of(u" \t\r\n");
    bool const isWhole = std::u16string_view(u"([,").find(last_) != std::u16string_view::npos &&
                         next != codeBehind.npos &&
                         std::u16string_view(u")],").find(codeBehind[next]) != std::u16string_view::npos;
    return isWhole && CanName();
  }

  // Whether that text may name several fields, with commas between them.
  bool TakesLists() const { return open_.back().takesLists; }

  void Skip() { last_ = '"'; }

  // What "getField" is asked for where that is no mere text.
  std::vector<std::u16string_view> const& BuiltNames() const { return builtNames_; }

 private:
  struct Bracket {
    int firstName, argument = 0;
    bool takesLists = false;
    char16_t const* name = nullptr;  // that of a field begins here
    bool hasCode = false;
  };

  bool CanName() const { return !open_.empty() && open_.back().argument >= open_.back().firstName; }

  void Read(char16_t unit, char16_t const* at) {
    if (unit == '(') {
      int const firstName = word_ == u"Array" ? CanName() ? 0 : kNone : FirstNameOf(word_);
      open_.push_back({firstName, 0, word_ == u"AFSimple_Calculate", word_ == u"getField" ? at + 1 : nullptr});
    } else if (unit == '[') {
      open_.push_back({CanName() ? 0 : kNone});
    } else if (unit == '{') {  // "submitForm({aFields: …})"
      open_.push_back({!open_.empty() && open_.back().firstName != kNone ? 0 : kNone});
    } else if ((unit == ')' || unit == ']' || unit == '}') && !open_.empty()) {
      Bracket const& last = open_.back();
      if (last.name && last.hasCode && unit == ')') builtNames_.push_back({last.name, size_t(at - last.name)});
      open_.pop_back();
    } else if (unit == ',' && !open_.empty()) {
      open_.back().argument++;
    }
  }

  std::vector<Bracket> open_;
  std::vector<std::u16string_view> builtNames_;
  std::u16string_view word_;  // right before the place
  char16_t last_ = 0;
};

// Those that are widgets, too, outlive their deleted pages until the document is saved.
bool IsThere(QorObj field) {
  return IsDictionary(field) && (!HasEntry(field, Names::Subtype) || IsDictionary(GetEntry(field, Names::P)));
}

using Rename = std::function<std::u16string(std::u16string_view name)>;

std::u16string RenameEach(std::u16string_view names, Rename const& rename) {
  std::u16string result;
  for (size_t at = 0; at <= names.size();) {
    size_t const end = std::min(names.find(u',', at), names.size());
    size_t first = at, last = end;
    while (first < last && IsBlank(names[first])) first++;
    while (first < last && IsBlank(names[last - 1])) last--;
    result += names.substr(at, first - at);
    result += rename(names.substr(first, last - first));
    result += names.substr(last, end + 1 - last);  // with the comma
    at = end + 1;
  }
  return result;
}

// A function that answers the new name for an old one, and others as they are.
std::u16string LookupOf(std::map<std::u16string, std::u16string> const& newNames) {
  auto const quoted = [](std::u16string const& text) {
    std::u16string result = u"\"";
    for (char16_t const unit : text) {
      if (unit == '"' || unit == '\\') result += u'\\';
      result += unit;
    }
    return result + u"\"";
  };
  std::u16string entries;
  for (auto const& [old, name] : newNames)
    entries += (entries.empty() ? u"" : u",") + quoted(old) + u":" + quoted(name);
  return u"function(name){var names={" + entries +
         u"},parts=String(name).split(\".\");"
         u"if(names.hasOwnProperty(parts[0]))parts[0]=names[parts[0]];return parts.join(\".\")}";
}

// Texts that the names of fields may begin with, or their outermost names with a point.
std::vector<std::u16string> PartsIn(std::u16string_view script) {
  std::vector<std::u16string> parts;
  for (auto const& [kind, text] : PiecesOf(script)) {
    if (kind != ScriptPiece::Kind::Text || text.empty() || text[0] == '.') continue;
    parts.emplace_back(text.substr(0, std::min(text.find(u'.'), text.size() - 1) + 1));
  }
  return parts;
}

bool BuildsNames(std::u16string_view script) {
  ScriptPlace place;
  for (auto const& [kind, text] : PiecesOf(script)) {
    if (kind == ScriptPiece::Kind::Code) place.Read(text);
  }
  return !place.BuiltNames().empty();
}

}  // namespace

std::u16string RenameFields(std::u16string_view script, Rename const& rename,
                            std::map<std::u16string, std::u16string> const& newNames) {
  std::vector<ScriptPiece> const pieces = PiecesOf(script);
  struct Change {
    size_t begin, end;
    std::u16string text;
  };
  std::vector<Change> changes;
  ScriptPlace place;
  for (size_t i = 0; i < pieces.size(); i++) {
    auto const& [kind, text] = pieces[i];
    if (kind == ScriptPiece::Kind::Code) place.Read(text);
    if (kind == ScriptPiece::Kind::Code || kind == ScriptPiece::Kind::Remark) continue;
    bool const isBeforeCode = i + 1 < pieces.size() && pieces[i + 1].kind == ScriptPiece::Kind::Code;
    if (kind == ScriptPiece::Kind::Text && isBeforeCode && place.IsName(pieces[i + 1].text)) {
      size_t const begin = size_t(text.data() - script.data());
      changes.push_back({begin, begin + text.size(), place.TakesLists() ? RenameEach(text, rename) : rename(text)});
    }
    place.Skip();
  }
  if (!newNames.empty()) {
    std::u16string const lookup = LookupOf(newNames);
    for (std::u16string_view const name : place.BuiltNames()) {
      size_t const begin = size_t(name.data() - script.data()), end = begin + name.size();
      changes.push_back({begin, begin, lookup + u"("});
      changes.push_back({end, end, u")"});
    }
  }
  std::sort(changes.begin(), changes.end(), [](Change const& a, Change const& b) { return a.begin < b.begin; });
  std::u16string result;
  size_t copied = 0;
  for (Change const& change : changes) {
    result += script.substr(copied, change.begin - copied);
    result += change.text;
    copied = change.end;
  }
  result += script.substr(copied);
  return result;
}

void FieldReferences::Follow(NewFieldNames const& names) {
  std::vector<QorObj> actions;
  std::unordered_set<uint64_t> builders;
  for (auto const& [old, renamed] : names) {
    names_[old] = renamed;
    if (renamed.name != old && !parts_.empty()) {
      std::u16string const whole = old + u".";
      for (size_t length = 1; length <= whole.size(); length++) {
        auto const found = parts_.find(whole.substr(0, length));
        if (found == parts_.end()) continue;
        for (QorObj const action : found->second) {
          if (builders.insert(action.value).second) actions.push_back(action);
        }
      }
    }
    if (auto const found = actions_.find(old); found != actions_.end()) {
      actions.insert(actions.end(), found->second.begin(), found->second.end());
      actions_.erase(found);
    }
  }
  for (QorObj const action : actions) {
    if (IsDictionary(action)) Update(action);
  }
}

RenamedField const* FieldReferences::Find(std::u16string const& old) const {
  auto const found = names_.find(old);
  return found != names_.end() && IsThere(found->second.field) ? &found->second : nullptr;
}

std::map<std::u16string, std::u16string> FieldReferences::NewNamesFor(std::u16string_view script) const {
  constexpr size_t kMost = 1000;
  std::map<std::u16string, std::u16string> newNames;
  auto const add = [&](auto const& name) {
    if (Find(name->first) && name->second.name != name->first) newNames[name->first] = name->second.name;
  };
  for (std::u16string const& part : PartsIn(script)) {
    if (part.back() == '.') {
      if (auto const name = names_.find(part.substr(0, part.size() - 1)); name != names_.end()) add(name);
      continue;
    }
    for (auto name = names_.lower_bound(part); name != names_.end() && newNames.size() < kMost; ++name) {
      if (name->first.compare(0, part.size(), part) != 0) break;
      add(name);
    }
  }
  return newNames;
}

std::u16string FieldReferences::UpdateScript(QorObj action, std::u16string const& script, Rename const& rename) {
  auto found = lookups_.find(action.value);
  if (found == lookups_.end()) {
    if (!BuildsNames(script)) return RenameFields(script, rename);
    found = lookups_.try_emplace(action.value, Lookup{script, script}).first;
    for (std::u16string const& part : PartsIn(script)) parts_[part].push_back(action);
  }
  auto& [original, last] = found->second;
  if (script != last) original = script;  // callers have changed it
  return last = RenameFields(original, rename, NewNamesFor(original));
}

void FieldReferences::Update(QorObj action) {
  auto const rename = [this, action](std::u16string_view name) {
    std::u16string outermost(name.substr(0, name.find(u'.')));
    if (RenamedField const* const renamed = Find(outermost)) {
      return renamed->name + std::u16string(name.substr(outermost.size()));
    }
    std::vector<QorObj>& same = actions_[std::move(outermost)];
    if (same.empty() || same.back() != action) same.push_back(action);
    return std::u16string(name);
  };
  static Atom const script = MakeAtom("JS"), fields = MakeAtom("Fields");
  if (HasEntry(action, script)) {
    QorObj const old = GetEntry(action, script);
    std::u16string const text = ScriptOf(old), renamed = UpdateScript(action, text, rename);
    if (renamed != text) PutText(action, script, renamed);
  }
  for (Atom const key : {fields, Names::T}) {
    QorObj const names = GetEntry(action, key);
    if (TypeOf(names) == ObjectType::String) PutText(action, key, rename(GetText(action, key)));
    if (!IsArray(names)) continue;
    QorObj const copy = NewArray({});
    EnumerateEntries(names, [&](QorObj, QorObj item) {
      bool const isName = TypeOf(item) == ObjectType::String;
      Append(copy, isName ? NewString({}, EncodeTextString(rename(DecodeTextString(GetString(item))))) : item);
      return true;
    });
    PutEntry(action, key, copy);
  }
}
