#include "engine/structure/field_references.h"

#include <algorithm>
#include <climits>
#include <set>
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
        if (!open_.empty()) open_.back().NoteWord(word_);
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

  void Skip() {
    last_ = '"';
    if (!open_.empty()) open_.back().isOneWord = false;
  }

  // What "getField" is asked for where that is no mere text, and variables in place of other names or lists of these.
  std::vector<std::u16string_view> const& BuiltNames() const { return builtNames_; }

 private:
  struct Bracket {
    int firstName, argument = 0;
    bool takesLists = false;
    char16_t const* name = nullptr;  // that of a field begins here
    bool hasCode = false;
    std::u16string_view word = {};  // in this argument
    bool isOneWord = false;         // and it has nothing else

    void NoteWord(std::u16string_view next) {
      isOneWord = word.empty() && (next[0] < '0' || next[0] > '9');
      word = next;
    }
  };

  bool CanName() const { return !open_.empty() && open_.back().argument >= open_.back().firstName; }

  void EndArgument() {
    if (open_.empty()) return;
    Bracket& last = open_.back();
    if (!last.name && last.isOneWord && CanName()) builtNames_.push_back(last.word);
    last.word = {};
    last.isOneWord = false;
  }

  void Read(char16_t unit, char16_t const* at) {
    if (std::u16string_view(u")]},").find(unit) != std::u16string_view::npos) {
      EndArgument();
    } else if (!open_.empty()) {
      open_.back().isOneWord = false;
    }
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

// Texts that the names of fields may begin with, or their outermost names with a point.
std::vector<std::u16string> PartsIn(std::u16string_view script) {
  std::set<std::u16string> parts;
  for (auto const& [kind, text] : PiecesOf(script)) {
    if (kind != ScriptPiece::Kind::Text || text.empty() || text[0] == '.') continue;
    parts.emplace(text.substr(0, std::min(text.find(u'.'), text.size() - 1) + 1));
  }
  return {parts.begin(), parts.end()};
}

bool BuildsNames(std::u16string_view script) {
  ScriptPlace place;
  for (auto const& [kind, text] : PiecesOf(script)) {
    if (kind == ScriptPiece::Kind::Code) place.Read(text);
  }
  return !place.BuiltNames().empty();
}

}  // namespace

std::u16string RenameFields(std::u16string_view script, Rename const& rename, std::u16string const& lookup) {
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
  for (std::u16string_view const name : place.BuiltNames()) {
    std::u16string const call = lookup + u"(";
    if (lookup.empty() || name.substr(0, call.size()) == call) continue;  // which asks already
    size_t const begin = size_t(name.data() - script.data()), end = begin + name.size();
    changes.push_back({begin, begin, call});
    changes.push_back({end, end, u")"});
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
  std::unordered_set<uint64_t> taken;
  auto const take = [&](auto& waiting, std::u16string const& name) {
    auto const found = waiting.find(name);
    if (found == waiting.end()) return;
    for (QorObj const action : found->second) {
      if (taken.insert(action.value).second) actions.push_back(action);
    }
    waiting.erase(found);
  };
  bool hasNew = false;
  for (auto const& [old, renamed] : names) {
    names_[old] = renamed;
    take(actions_, old);
    if (renamed.name == old) {
      changed_.erase(old);
      continue;
    }
    hasNew = true;
    changed_[old] = renamed.name;
    std::u16string const whole = old + u".";
    for (size_t length = 1; length <= whole.size() && !builders_.empty(); length++) {
      take(builders_, whole.substr(0, length));
    }
  }
  for (QorObj const action : actions) {
    if (IsDictionary(action)) Update(action);
  }
  if (hasNew && IsDictionary(lookup_.action)) WriteLookup();
}

RenamedField const* FieldReferences::Find(std::u16string const& old) const {
  auto const found = names_.find(old);
  return found != names_.end() && IsThere(found->second.field) ? &found->second : nullptr;
}

// `part` may be the beginning of a name, or a whole one with a point.
bool FieldReferences::IsChanged(std::u16string const& part) const {
  bool const isWhole = part.back() == '.';
  auto name = isWhole ? changed_.find(part.substr(0, part.size() - 1)) : changed_.lower_bound(part);
  for (; name != changed_.end() && (isWhole || name->first.compare(0, part.size(), part) == 0); ++name) {
    if (Find(name->first)) return true;
    if (isWhole) return false;
  }
  return false;
}

// A function that answers the new name for an old one, and others as they are.
void FieldReferences::WriteLookup() {
  auto const quoted = [](std::u16string const& text) {
    std::u16string result = u"\"";
    for (char16_t const unit : text) {
      if (unit == '"' || unit == '\\') result += u'\\';
      result += unit;
    }
    return result + u"\"";
  };
  std::u16string entries;
  for (auto const& [old, name] : changed_) {
    if (Find(old)) entries += (entries.empty() ? u"" : u",") + quoted(old) + u":" + quoted(name);
  }
  PutText(lookup_.action, MakeAtom("JS"),
          u"function " + lookup_.name + u"(name){var names={" + entries +
              u"};if(name instanceof Array){var all=[];for(var i=0;i<name.length;i++)all[i]=" + lookup_.name +
              u"(name[i]);return all}if(typeof name!=\"string\"&&typeof name!=\"number\")return name;"
              u"var parts=String(name).split(\".\");"
              u"if(names.hasOwnProperty(parts[0]))parts[0]=names[parts[0]];return parts.join(\".\")}");
}

std::u16string FieldReferences::UpdateScript(QorObj action, std::u16string const& script, Rename const& rename) {
  if (!BuildsNames(script)) return RenameFields(script, rename);
  std::vector<std::u16string> const parts = PartsIn(script);
  if (std::none_of(parts.begin(), parts.end(), [this](std::u16string const& part) { return IsChanged(part); })) {
    for (std::u16string const& part : parts) builders_[part].push_back(action);
    return RenameFields(script, rename);
  }
  if (!IsDictionary(lookup_.action)) {
    lookup_ = AddDocumentScript(Document::Of(action), u"namesOfForm");
    WriteLookup();
  }
  return RenameFields(script, rename, lookup_.name);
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
