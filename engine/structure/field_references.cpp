/*
 * Keeps field names within actions in step with fields that get other names. Add and Follow lead
 * to Update, which rewrites the script and the name lists of one action and files it under each
 * name not yet known, where a later Follow finds it. For scripts, ScriptPlace reads the code
 * between texts and tells which texts name fields, and which names are built or read only at run
 * time. RenameFields replaces the former and puts a call of a lookup function around the latter;
 * UpdateScript adds that function to the document when it is first needed.
 */
#include "engine/structure/field_references.h"

#include <algorithm>
#include <climits>
#include <set>
#include <unordered_set>
#include <utility>

#include "engine/base/letters.h"
#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/structure/script_pieces.h"

namespace {

// Above all argument numbers, so that CanName stays false within such a bracket.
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
  // The state lasts from one piece of code to the next, since brackets stay open across texts. The
  // views collected here point into the script, which has to outlive them.
  void Read(std::u16string_view code) {
    for (size_t i = 0; i < code.size(); i++) {
      char16_t const unit = code[i];
      if (IsBlank(unit)) continue;
      size_t end = i;
      while (end < code.size() && IsOfWord(code[end])) end++;
      if (end > i) {
        ReadWord(code.substr(i, end - i), code.substr(end));
        i = end - 1;
      } else {
        ReadSign(unit, code.data() + i);
        word_ = {};
      }
      last_ = unit;
    }
  }

  // A text that is a whole argument, or a whole item.
  bool IsName(std::u16string_view codeBehind) const {
    size_t const next = codeBehind.find_first_not_of(u" \t\r\n");
    // In getField("a") the text stands between "(" and ")" and is whole. In getField("a" + i) the
    // "+" behind it makes it a mere part, which is not renamed by itself.
    bool const isWhole = std::u16string_view(u"([,").find(last_) != std::u16string_view::npos &&
                         next != codeBehind.npos &&
                         std::u16string_view(u")],").find(codeBehind[next]) != std::u16string_view::npos;
    return isWhole && CanName();
  }

  // Whether that text may name several fields, with commas between them.
  bool TakesLists() const { return open_.back().takesLists; }

  void Skip() {
    last_ = '"';
    word_ = {};
  }

  // Arguments and items that name fields, or list their names, and are no mere texts.
  std::vector<std::u16string_view> const& BuiltNames() const { return builtNames_; }

  // What asks a field for its name: "event.target.name".
  std::vector<std::u16string_view> const& OwnNames() const { return ownNames_; }

 private:
  struct Bracket {
    // The argument counts from 0. For submitForm firstName is 1, so a text in its first argument
    // is no name.
    int firstName, argument;
    bool takesLists, hasItems;
    char16_t const* value;  // that goes on behind the bracket begins here
    char16_t const* item;   // begins here
    bool hasCode = false;   // in the item, beside texts and lists of them
  };

  bool CanName() const { return !open_.empty() && open_.back().argument >= open_.back().firstName; }

  void ReadWord(std::u16string_view word, std::u16string_view behind) {
    // A word behind a point goes on with a value, so for event.target.name this stays at event.
    if (last_ != '.') value_ = word.data();
    // These may stand in a list of plain texts, so new Array("a", "b") does not count as code.
    bool const isPart = IsOneOf(word, {u"new", u"Array", u"true", u"false", u"null"});
    if (!open_.empty() && !isPart) open_.back().hasCode = true;
    if (last_ == '.' && IsOneOf(word, {u"name", u"targetName"}) && IsRead(behind)) {
      ownNames_.push_back({value_, size_t(word.data() + word.size() - value_)});
    }
    word_ = word;
  }

  // Neither called nor changed.
  static bool IsRead(std::u16string_view behind) {
    size_t const next = std::min(behind.find_first_not_of(u" \t\r\n"), behind.size());
    // Two signs are enough: name + and name != read it, name =, name += and name++ change it, and
    // name( calls it.
    std::u16string_view const signs = behind.substr(next, 2);
    if (signs.empty() || signs == u"==") return true;
    return signs[0] != '(' && signs[0] != '=' && signs != u"++" && signs != u"--" &&
           (signs.size() < 2 || signs[1] != '=' || IsOneOf(signs, {u"!=", u"<=", u">="}));
  }

  void ReadSign(char16_t unit, char16_t const* at) {
    bool const closes = IsOneOf({&unit, 1}, {u")", u"]", u"}"});
    // Tells a call or an index from a group or list that begins a value: getField( and a[ go on
    // with one, while return [ does not.
    bool const goesOn = last_ == ')' || last_ == ']' || !IsOneOf(word_, {u"", u"return", u"typeof", u"case", u"in"});
    if (!open_.empty() && (closes || unit == ',')) {
      // Has to come before the count, since CanName judges the argument that ends here.
      EndItem(at);
      open_.back().argument++;
      if (!closes) return;
      // Back to where the value before the bracket began, so that getField("a").name is taken as a
      // whole from getField on.
      value_ = open_.back().value;
      open_.pop_back();
    } else if (unit == '(') {
      int const firstName = word_ != u"Array" ? FirstNameOf(word_) : CanName() ? 0 : kNone;
      open_.push_back({firstName, 0, word_ == u"AFSimple_Calculate", true, goesOn ? value_ : at, at + 1});
    } else if (unit == '[') {
      // An index makes the outer item a built one, but a list does not, as its own items are
      // judged one by one: in resetForm(["a", b]) only b needs the lookup.
      if (goesOn && !open_.empty()) open_.back().hasCode = true;
      open_.push_back({CanName() && !goesOn ? 0 : kNone, 0, false, true, goesOn ? value_ : at, at + 1});
    } else if (unit == '{') {  // "submitForm({aFields: …})"
      // This object is argument 0, while submitForm names fields from 1 on, so firstName is asked
      // here and not CanName. Its items count only once "aFields:" has come.
      open_.push_back({!open_.empty() && open_.back().firstName != kNone ? 0 : kNone, 0, false, false, at, at + 1});
    } else if (!open_.empty() && unit == ':' && word_ == u"aFields") {
      open_.back().hasItems = true;
      open_.back().hasCode = false;
      open_.back().item = at + 1;
    } else if (!open_.empty() && unit != '.') {
      open_.back().hasCode = true;
    }
  }

  void EndItem(char16_t const* at) {
    Bracket& last = open_.back();
    while (last.item < at && IsBlank(*last.item)) last.item++;
    // From getField("Price" + i) this takes everything between the brackets; getField("a") has no
    // code and is left to the renaming of texts.
    if (last.hasItems && last.hasCode && CanName()) builtNames_.push_back({last.item, size_t(at - last.item)});
    last.item = at + 1;
    last.hasCode = false;
  }

  std::vector<Bracket> open_;
  std::vector<std::u16string_view> builtNames_, ownNames_;
  std::u16string_view word_;         // right before the place
  char16_t const* value_ = nullptr;  // to which the next point or bracket belongs
  char16_t last_ = 0;
};

// Those that are widgets, too, outlive their deleted pages until the document is saved.
bool IsThere(QorObj field) {
  return IsDictionary(field) && (!HasEntry(field, Names::Subtype) || IsDictionary(GetEntry(field, Names::P)));
}

using Rename = std::function<std::u16string(std::u16string_view name)>;

std::u16string RenameEach(std::u16string_view names, Rename const& rename) {
  std::u16string result;
  // Blanks and commas stay: of " a , b" only a and b are replaced. With <= the empty part behind a
  // last comma is visited, too.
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

// Whether it asks for fields by other names than texts, or for the names of fields.
bool NeedsLookup(std::u16string_view script) {
  ScriptPlace place;
  for (auto const& [kind, text] : PiecesOf(script)) {
    if (kind == ScriptPiece::Kind::Code) place.Read(text);
  }
  return !place.BuiltNames().empty() || !place.OwnNames().empty();
}

}  // namespace

std::u16string RenameFields(std::u16string_view script, Rename const& rename, std::u16string const& lookup) {
  std::vector<ScriptPiece> const pieces = PiecesOf(script);
  struct Change {
    size_t begin, end;
    std::u16string text;
  };
  // Collected first and applied in one pass at the end, because all positions refer to the script
  // as it came.
  std::vector<Change> changes;
  ScriptPlace place;
  for (size_t i = 0; i < pieces.size(); i++) {
    auto const& [kind, text] = pieces[i];
    if (kind == ScriptPiece::Kind::Code) place.Read(text);
    if (kind == ScriptPiece::Kind::Code || kind == ScriptPiece::Kind::Remark) continue;
    // Remarks and blank code are passed over, since only what really follows tells whether the
    // text is a whole argument.
    auto const next = std::find_if(pieces.begin() + ptrdiff_t(i) + 1, pieces.end(), [](ScriptPiece const& piece) {
      bool const isCode = piece.kind == ScriptPiece::Kind::Code;
      return isCode ? piece.text.find_first_not_of(u" \t\r\n") != piece.text.npos
                    : piece.kind != ScriptPiece::Kind::Remark;
    });
    bool const isBeforeCode = next != pieces.end() && next->kind == ScriptPiece::Kind::Code;
    if (kind == ScriptPiece::Kind::Text && isBeforeCode && place.IsName(next->text)) {
      size_t const begin = size_t(text.data() - script.data());
      changes.push_back({begin, begin + text.size(), place.TakesLists() ? RenameEach(text, rename) : rename(text)});
    }
    place.Skip();
  }
  if (!lookup.empty()) {
    std::u16string const call = lookup + u"(";
    std::vector<std::pair<size_t, char16_t const*>> ends;  // of what asks for names, inner ones last
    auto const ask = [&](std::u16string_view value, char16_t const* end) {
      size_t const place = size_t(value.data() - script.data());
      changes.push_back({place, place, call});
      ends.push_back({place + value.size(), end});
    };
    auto const beginsWithCall = [&](std::u16string_view text) { return text.substr(0, call.size()) == call; };
    for (std::u16string_view const name : place.BuiltNames()) {
      if (!beginsWithCall(name)) ask(name, u")");  // else it asks already
    }
    for (std::u16string_view const name : place.OwnNames()) {
      size_t const begin = size_t(name.data() - script.data());
      // A script can come here again when more fields get names, and must not get a second call
      // around the first. Comparing the sizes keeps the subtraction from falling below 0.
      if (begin < call.size() || !beginsWithCall(script.substr(begin - call.size()))) ask(name, u",true)");
    }
    // In getField("P" + f.name) both names end at one place. Going backwards puts the inner
    // ",true)" before the outer ")".
    for (auto end = ends.rbegin(); end != ends.rend(); ++end) changes.push_back({end->first, end->first, end->second});
  }
  // Has to be stable, as insertions at the same place rely on the order in which they were added.
  std::stable_sort(changes.begin(), changes.end(), [](Change const& a, Change const& b) { return a.begin < b.begin; });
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

// All names are recorded before the first action is updated, so that each script is rewritten with
// the whole set. Actions leave the list of a name here, and Update files them again under names
// that are still unknown.
void FieldReferences::Follow(NewFieldNames const& names) {
  std::vector<QorObj> actions;
  std::unordered_set<uint64_t> taken;
  auto const take = [&](std::vector<QorObj> const& waiting) {
    for (QorObj const action : waiting) {
      // An action may be filed under several names, but is updated once.
      if (taken.insert(action.value).second) actions.push_back(action);
    }
  };
  bool hasNew = false;
  for (auto const& [old, renamed] : names) {
    names_[old] = renamed;
    if (auto const found = actions_.find(old); found != actions_.end()) {
      take(found->second);
      actions_.erase(found);
    }
    if (renamed.name == old) {
      changed_.erase(old);
    } else {
      changed_[old] = renamed.name;
      hasNew = true;
    }
  }
  // Until a name differs, these scripts had nothing to ask for; now Update can give them the
  // lookup.
  if (hasNew) take(std::exchange(builders_, {}));
  for (QorObj const action : actions) {
    if (IsDictionary(action)) Update(action);
  }
  // The function holds the names as text, so new ones reach it only when it is written again.
  if (hasNew && IsDictionary(lookup_.action)) WriteLookup();
}

RenamedField const* FieldReferences::Find(std::u16string const& old) const {
  auto const found = names_.find(old);
  return found != names_.end() && IsThere(found->second.field) ? &found->second : nullptr;
}

bool FieldReferences::HaveNewNames() const {
  return std::any_of(changed_.begin(), changed_.end(), [this](auto const& name) { return Find(name.first); });
}

// A function that answers the new name for an old one, or the other way round, and others as they are.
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
  // When Price has become Price_2, this turns Price.net into Price_2.net, and back with isNew; the
  // parts behind the first point stay. hasOwnProperty keeps a field called toString from finding
  // what each JavaScript object inherits.
  PutText(lookup_.action, MakeAtom("JS"),
          u"function " + lookup_.name + u"(name,isNew){var names={" + entries +
              u"};if(name instanceof Array){var all=[];for(var i=0;i<name.length;i++)all[i]=" + lookup_.name +
              u"(name[i],isNew);return all}if(typeof name!=\"string\"&&typeof name!=\"number\")return name;"
              u"var parts=String(name).split(\".\");"
              u"if(isNew){for(var old in names)if(names[old]==parts[0]){parts[0]=old;break}}"
              u"else if(names.hasOwnProperty(parts[0]))parts[0]=names[parts[0]];return parts.join(\".\")}");
}

std::u16string FieldReferences::UpdateScript(QorObj action, std::u16string const& script, Rename const& rename) {
  if (!NeedsLookup(script)) return RenameFields(script, rename);
  // No name differs yet, so the action waits in builders_ for Follow, and only its texts are
  // treated now.
  if (!HaveNewNames()) {
    builders_.push_back(action);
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
    // Only the part before the first point is looked up: for a.b.c that is a, and .b.c goes behind
    // the new name.
    std::u16string outermost(name.substr(0, name.find(u'.')));
    if (RenamedField const* const renamed = Find(outermost)) {
      return renamed->name + std::u16string(name.substr(outermost.size()));
    }
    std::vector<QorObj>& same = actions_[std::move(outermost)];
    // An action that uses a name several times in a row is filed under it once.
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
      // Items that are no strings go into the new list as they are.
      Append(copy, isName ? NewString({}, EncodeTextString(rename(DecodeTextString(GetString(item))))) : item);
      return true;
    });
    PutEntry(action, key, copy);
  }
}
