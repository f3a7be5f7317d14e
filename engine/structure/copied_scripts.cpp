#include "engine/structure/copied_scripts.h"

#include <algorithm>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/tree.h"
#include "engine/structure/document_scripts.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/script_pieces.h"

namespace {

Atom const kScript = MakeAtom("JS");
constexpr char16_t kFunctions[] = u"functionsOfForm";  // and a number: those of a copy
constexpr char16_t kVariables[] = u"variablesOfForm";  // that scripts set, for all of them

// What forms have brought so far: the names of their functions, by what these say.
struct Brought : DocumentPart {
  explicit Brought(Document&) {}

  std::unordered_map<std::u16string, DocumentScript> functions;
};

// A word, sign or text of the code, and how many brackets are open around it.
struct Token {
  std::u16string_view text;
  int depth;
  size_t behind = 0;  // the bracket that begins here: the place of what follows it

  bool Is(std::u16string_view other) const { return text == other; }
  bool IsWord() const { return IsOfWord(text[0]); }
  bool DeclaresVariables() const { return Is(u"var") || Is(u"let") || Is(u"const"); }
};

std::vector<Token> TokensOf(std::u16string_view script) {
  std::vector<Token> tokens;
  std::vector<size_t> open;  // brackets
  int depth = 0;
  for (auto const& [kind, piece] : PiecesOf(script)) {
    if (kind == ScriptPiece::Kind::Remark) continue;
    if (kind != ScriptPiece::Kind::Code) {
      std::u16string_view const text = script.substr(size_t(piece.data() - script.data()) - 1, piece.size() + 2);
      tokens.push_back({text, depth});  // with its quotes
      continue;
    }
    for (size_t i = 0; i < piece.size();) {
      size_t end = i;
      while (end < piece.size() && IsOfWord(piece[end])) end++;
      std::u16string_view const text = piece.substr(i, std::max<size_t>(end - i, 1));
      i += text.size();
      if (IsBlank(text[0])) continue;
      if (text == u")" || text == u"]" || text == u"}") {
        depth--;
        if (!open.empty()) {
          tokens[open.back()].behind = tokens.size() + 1;
          open.pop_back();
        }
      }
      tokens.push_back({text, depth});
      if (text == u"(" || text == u"[" || text == u"{") {
        depth++;
        open.push_back(tokens.size() - 1);
      }
    }
  }
  for (size_t const bracket : open) tokens[bracket].behind = tokens.size();
  return tokens;
}

enum class Use { Reading, Changing, Setting };

// What the code does with the variable there: "a.b", "a[i].b += 1" or "a.sort()", "a = 1".
Use UseOf(std::vector<Token> const& tokens, size_t place) {
  auto const is = [&](size_t i, std::u16string_view text) { return i < tokens.size() && tokens[i].Is(text); };
  auto const isTwice = [&](size_t i) { return (is(i, u"+") && is(i + 1, u"+")) || (is(i, u"-") && is(i + 1, u"-")); };
  size_t next = place + 1;
  while (is(next, u"[") || is(next, u".")) {
    if (is(next, u".")) {
      next += 2;
      if (is(next, u"(")) return Use::Changing;
      continue;
    }
    next = tokens[next].behind;
  }
  Use const change = next == place + 1 ? Use::Setting : Use::Changing;
  if (isTwice(next) || (place >= 2 && isTwice(place - 2))) return change;
  for (char16_t const sign : std::u16string_view(u"+-*/%&|^")) {
    if (is(next, std::u16string_view(&sign, 1))) next++;
  }
  return is(next, u"=") && !is(next + 1, u"=") ? change : Use::Reading;
}

bool NamesFields(std::u16string_view script) {
  std::u16string_view const kWays[] = {u"getField", u"resetForm", u"submitForm", u"AFSimple_Calculate"};
  return std::any_of(std::begin(kWays), std::end(kWays), [&](auto way) { return script.find(way) != script.npos; });
}

}  // namespace

// What a document's scripts declare, and what they do to it at once, if all of that can come along. Those who split the
// document ask again for each page.
struct CopiedScripts::Declarations : DocumentPart {
  explicit Declarations(Document& document, bool isForItself = false) : document(document), isForItself(isForItself) {}

  Declarations const& Current();
  bool IsSet(std::u16string const& name) const { return known.at(name) == Use::Setting; }

  std::u16string text;
  std::vector<std::u16string> names;
  std::unordered_map<std::u16string, Use> known;  // the same, and what scripts do with them later
  bool nameFields = false;
  bool canBeShared = false;                             // by all copies
  std::unordered_map<std::u16string, QorObj> ofCopies;  // scripts with the functions of earlier copies, left out above

 private:
  bool Read(std::vector<Token> const& tokens);
  bool NoteUses(std::vector<Token> const& tokens);
  void NoteUsesOfFields();

  Document& document;
  bool const isForItself;  // for copies within the document
  std::unordered_set<std::u16string> functions;
  std::unordered_set<char16_t const*> taken;  // where the words begin that are in the text
  std::optional<uint64_t> changes;            // of the document, when they were read
};

CopiedScripts::Declarations const& CopiedScripts::Declarations::Current() {
  uint64_t const now = document.ChangeCount();
  if (changes == now) return *this;
  changes = now;
  text.clear();
  names.clear();
  known.clear();
  functions.clear();
  taken.clear();
  ofCopies.clear();
  QorObj const tree = GetEntry(GetEntry(document.Store().Catalog(), Names::Names), MakeAtom("JavaScript"));
  if (!IsDictionary(tree)) return *this;
  std::vector<std::u16string> scripts;
  for (NameTree::Entry const& entry : NameTree(tree).Entries()) {
    std::u16string const name = isForItself ? DecodeTextString(GetString(entry.key)) : std::u16string();
    if (name.find(kFunctions) == 0) {
      ofCopies[name] = entry.value;
    } else {
      scripts.push_back(ScriptOf(GetEntry(entry.value, kScript)));
    }
  }
  std::vector<std::vector<Token>> tokens;
  for (std::u16string const& script : scripts) tokens.push_back(TokensOf(script));
  bool const canCome =
      std::all_of(tokens.begin(), tokens.end(), [this](auto const& script) { return Read(script); }) &&
      std::all_of(tokens.begin(), tokens.end(), [this](auto const& script) { return NoteUses(script); });
  nameFields = NamesFields(text);
  if (canCome && (nameFields || !isForItself)) NoteUsesOfFields();
  bool const setFunctions =
      std::any_of(functions.begin(), functions.end(), [this](auto const& function) { return IsSet(function); });
  if (!canCome || setFunctions) names.clear();
  canBeShared = !nameFields &&
                std::all_of(known.begin(), known.end(), [](auto const& one) { return one.second == Use::Reading; });
  return *this;
}

void CopiedScripts::Declarations::NoteUsesOfFields() {
  auto const look = [&](QorObj, QorObj action) {
    if (!HasEntry(action, kScript)) return true;
    std::u16string const script = ScriptOf(GetEntry(action, kScript));
    bool const isOfCopy = isForItself && script.find(kFunctions) != script.npos;  // which has its own
    if (!isOfCopy) NoteUses(TokensOf(script));
    return true;
  };
  for (uint64_t const field : names.empty() ? std::unordered_set<uint64_t>() : AllFields(document)) {
    look({}, GetEntry({field}, Names::A));
    EnumerateEntries(GetEntry({field}, Names::AA), look);
  }
}

// Answers whether all that changes something when the document is opened is in the text.
bool CopiedScripts::Declarations::NoteUses(std::vector<Token> const& tokens) {
  bool isInText = true;
  for (size_t i = 0; i < tokens.size(); i++) {
    if (!tokens[i].IsWord() || (i && tokens[i - 1].Is(u"."))) continue;
    auto const name = known.find(std::u16string(tokens[i].text));
    if (name == known.end()) continue;
    bool const isDeclared = i && (tokens[i - 1].DeclaresVariables() || (tokens[i - 1].Is(u",") && !tokens[i].depth));
    Use const use = isDeclared ? Use::Reading : UseOf(tokens, i);
    bool const isTaken = taken.count(tokens[i].text.data());
    if (!isTaken || tokens[i].depth) name->second = std::max(name->second, use);  // else it only happens at first
    isInText = isInText && (use == Use::Reading || isTaken);
  }
  return isInText;
}

// What else a script does when its document is opened is for that document. Answers whether all of it is understood.
bool CopiedScripts::Declarations::Read(std::vector<Token> const& tokens) {
  if (!tokens.empty() && (tokens.back().depth || tokens.back().Is(u"{"))) return false;
  char16_t const* begin = nullptr;  // of a declaration, or of what follows it
  bool isFunction = false;
  std::optional<int> function;  // how deep that is whose code this is, which runs later
  auto const end = [&](char16_t const* at) {
    if (begin) text += std::u16string(begin, at) + u"\n";
    begin = nullptr;
  };
  auto const declare = [&](size_t name) {
    if (name >= tokens.size() || !tokens[name].IsWord()) return false;
    if (known.emplace(tokens[name].text, Use::Reading).second) names.emplace_back(tokens[name].text);
    if (isFunction) functions.emplace(tokens[name].text);
    return true;
  };
  for (size_t i = 0; i < tokens.size(); i++) {
    Token const& token = tokens[i];
    bool const isNamed = token.Is(u"function");
    if (isNamed && !function) function = token.depth;
    if (begin && !function && token.Is(u"getField")) return false;  // which may not be there yet
    if (function == token.depth && token.Is(u"}")) function.reset();
    if (!token.depth) {
      // Behind a sign that wants a value, it would be one.
      bool const isStatement = !i || tokens[i - 1].IsWord() || tokens[i - 1].text.size() > 1 ||
                               std::u16string_view(u";)]}").find(tokens[i - 1].text[0]) != std::u16string_view::npos;
      bool const endsBefore = !i || tokens[i - 1].Is(u";") || tokens[i - 1].Is(u"}");
      if (isNamed || token.DeclaresVariables()) {
        if (!begin || isFunction || !isNamed || isStatement) {  // else that of a variable
          end(token.text.data());
          isFunction = isNamed;
          if (!isStatement || !declare(i + 1)) return false;
          begin = token.text.data();
        }
      } else if (token.Is(u"class") || token.Is(u"with")) {
        return false;
      } else if (!begin && endsBefore && token.IsWord() && UseOf(tokens, i) != Use::Reading) {
        isFunction = false;
        if (!known.count(std::u16string(token.text))) {
          if (UseOf(tokens, i) != Use::Setting) continue;  // "app.alert()"
          text += u"var " + std::u16string(token.text) + u";\n";
          declare(i);
        }
        begin = token.text.data();
      } else if (begin && token.Is(u",")) {
        if (!declare(i + 1)) return false;
      }
    }
    if (begin) taken.insert(token.text.data());
    if (begin && !token.depth && token.Is(isFunction ? u"}" : u";")) end(token.text.data() + 1);
  }
  if (begin) end(tokens.back().text.data() + tokens.back().text.size());
  return true;
}

struct CopiedScripts::OwnDeclarations : Declarations {
  explicit OwnDeclarations(Document& document) : Declarations(document, true) {}
};

// Within a document, they do for the copies, too.
CopiedScripts::CopiedScripts(Document& source, Document& target, FieldReferences& references)
    : target_(target),
      references_(references),
      declared_(&source == &target ? source.Part<OwnDeclarations>().Current() : source.Part<Declarations>().Current()),
      isNeeded_(!declared_.names.empty() && (&source != &target || declared_.nameFields)) {}

void CopiedScripts::BringFunctions() {
  if (IsDictionary(references_.functions.action)) return;
  Brought& brought = target_.Part<Brought>();
  auto const found = brought.functions.find(declared_.text);
  if (declared_.canBeShared && found != brought.functions.end() && IsDictionary(found->second.action)) {
    references_.functions = found->second;
    return;
  }
  references_.functions = AddDocumentScript(target_, kFunctions);
  auto const& [name, action] = references_.functions;
  std::u16string values, variables;
  for (std::u16string const& one : declared_.names) {
    if (declared_.IsSet(one)) {
      variables += (variables.empty() ? u"get " : u",get ") + one + u"(){return " + one + u"},set " + one +
                   u"(value){" + one + u"=value}";
    } else {
      values += (values.empty() ? u"" : u",") + one + u":" + one;
    }
  }
  if (!variables.empty())
    values += (values.empty() ? u"" : u",") + std::u16string(kVariables) + u":{" + variables + u"}";
  PutText(action, kScript,
          u"var " + name + u"=(function(){\n" + declared_.text + u"return {" + values + u"};\n}).call(this);");
  references_.Add(action);
  if (declared_.canBeShared) brought.functions[declared_.text] = references_.functions;
}

// The functions of an earlier copy, once more for a copy of it, if they name fields. Answers their name.
std::u16string CopiedScripts::CopyFunctions(std::u16string const& name, QorObj action) {
  DocumentScript& copy = references_.functionsOfCopies[name];
  if (IsDictionary(copy.action)) return copy.name;
  std::u16string const script = ScriptOf(GetEntry(action, kScript)), begin = u"var " + name + u"=";
  if (script.find(begin) != 0 || !NamesFields(script)) return name;
  copy = AddDocumentScript(target_, kFunctions);
  PutText(copy.action, kScript, u"var " + copy.name + u"=" + script.substr(begin.size()));
  references_.Add(copy.action);
  return copy.name;
}

void CopiedScripts::Complete(QorObj action) {
  if (!isNeeded_ && declared_.ofCopies.empty()) return;
  std::u16string script = ScriptOf(GetEntry(action, kScript));
  std::vector<Token> const tokens = TokensOf(script);
  std::u16string renamed;
  size_t done = 0;
  for (size_t i = 0; i < tokens.size(); i++) {
    auto const functions = declared_.ofCopies.find(std::u16string(tokens[i].text));
    if (functions == declared_.ofCopies.end() || (i && tokens[i - 1].Is(u"."))) continue;
    size_t const place = size_t(tokens[i].text.data() - script.data());
    renamed += script.substr(done, place - done) + CopyFunctions(functions->first, functions->second);
    done = place + tokens[i].text.size();
  }
  if (done) PutText(action, kScript, renamed + script.substr(done));
  if (done || !isNeeded_) return;  // a copy's script has everything from there
  std::unordered_set<std::u16string> used;
  for (Token const& token : tokens) {
    if (std::u16string const word(token.text); declared_.known.count(word)) used.insert(word);
  }
  if (used.empty()) return;
  BringFunctions();
  std::u16string parameters, values;
  bool setsVariables = false;
  for (std::u16string const& name : declared_.names) {
    if (!used.count(name)) continue;
    if (declared_.IsSet(name)) {
      setsVariables = true;
      continue;
    }
    parameters += (parameters.empty() ? u"" : u",") + name;
    values += u"," + references_.functions.name + u"." + name;
  }
  if (setsVariables) {  // by a name that no other form's functions hide
    script = std::u16string(u"with(") + kVariables + u"){\n" + script + u"\n}";
    parameters += (parameters.empty() ? u"" : u",") + std::u16string(kVariables);
    values += u"," + references_.functions.name + u"." + kVariables;
  }
  PutText(action, kScript, u"(function(" + parameters + u"){\n" + script + u"\n}).call(this" + values + u");");
}
