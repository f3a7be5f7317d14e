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

// What forms have brought so far: the names of their functions, by what these say.
struct Brought : DocumentPart {
  explicit Brought(Document&) {}

  std::unordered_map<std::u16string, DocumentScript> functions;
};

// A word, sign or text of the code, and how many brackets are open around it.
struct Token {
  std::u16string_view text;
  int depth;

  bool Is(std::u16string_view other) const { return text == other; }
  bool IsWord() const { return IsOfWord(text[0]); }
};

std::vector<Token> TokensOf(std::u16string_view script) {
  std::vector<Token> tokens;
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
      if (text == u")" || text == u"]" || text == u"}") depth--;
      tokens.push_back({text, depth});
      if (text == u"(" || text == u"[" || text == u"{") depth++;
    }
  }
  return tokens;
}

// Whether the code gives the variable there another value, or may change what it has: "a = 1", "a[i].b += 1",
// "a.sort()".
bool IsWritten(std::vector<Token> const& tokens, size_t place) {
  auto const is = [&](size_t i, std::u16string_view text) { return i < tokens.size() && tokens[i].Is(text); };
  auto const isTwice = [&](size_t i) { return (is(i, u"+") && is(i + 1, u"+")) || (is(i, u"-") && is(i + 1, u"-")); };
  if (place >= 2 && isTwice(place - 2)) return true;
  size_t next = place + 1;
  while (is(next, u"[") || is(next, u".")) {
    if (is(next, u".")) {
      next += 2;
      if (is(next, u"(")) return true;
      continue;
    }
    int const depth = tokens[next].depth;
    do next++;
    while (next < tokens.size() && tokens[next].depth > depth);
    next++;
  }
  if (isTwice(next)) return true;
  for (char16_t const sign : std::u16string_view(u"+-*/%&|^")) {
    if (is(next, std::u16string_view(&sign, 1))) next++;
  }
  return is(next, u"=") && !is(next + 1, u"=");
}

bool NamesFields(std::u16string_view script) {
  std::u16string_view const kWays[] = {u"getField", u"resetForm", u"submitForm", u"AFSimple_Calculate"};
  return std::any_of(std::begin(kWays), std::end(kWays), [&](auto way) { return script.find(way) != script.npos; });
}

}  // namespace

// What a document's scripts declare, if that can come along: functions, and variables that keep their values. Those who
// split the document ask again for each page.
struct CopiedScripts::Declarations : DocumentPart {
  explicit Declarations(Document& document) : document(document) {}

  Declarations const& Current();
  bool WritesAny(std::vector<Token> const& tokens) const;

  std::u16string text;
  std::vector<std::u16string> names;
  std::unordered_set<std::u16string> known;  // the same
  bool nameFields = false;

 private:
  bool Read(std::vector<Token> const& tokens);
  bool DoFieldsWriteAny() const;

  Document& document;
  std::optional<uint64_t> changes;  // of the document, when they were read
};

CopiedScripts::Declarations const& CopiedScripts::Declarations::Current() {
  uint64_t const now = document.ChangeCount();
  if (changes == now) return *this;
  changes = now;
  text.clear();
  names.clear();
  known.clear();
  QorObj const tree = GetEntry(GetEntry(document.Store().Catalog(), Names::Names), MakeAtom("JavaScript"));
  if (!IsDictionary(tree)) return *this;
  std::vector<std::u16string> scripts;
  for (NameTree::Entry const& entry : NameTree(tree).Entries()) {
    scripts.push_back(ScriptOf(GetEntry(entry.value, kScript)));
  }
  std::vector<std::vector<Token>> tokens;
  for (std::u16string const& script : scripts) tokens.push_back(TokensOf(script));
  bool const canCome =
      std::all_of(tokens.begin(), tokens.end(), [this](auto const& script) { return Read(script); }) &&
      std::none_of(tokens.begin(), tokens.end(), [this](auto const& script) { return WritesAny(script); }) &&
      !DoFieldsWriteAny();
  if (!canCome) names.clear();
  nameFields = NamesFields(text);
  return *this;
}

bool CopiedScripts::Declarations::DoFieldsWriteAny() const {
  for (uint64_t const field : AllFields(document)) {
    bool writes = false;
    auto const look = [&](QorObj, QorObj action) {
      writes = writes || (HasEntry(action, kScript) && WritesAny(TokensOf(ScriptOf(GetEntry(action, kScript)))));
      return !writes;
    };
    look({}, GetEntry({field}, Names::A));
    EnumerateEntries(GetEntry({field}, Names::AA), look);
    if (writes) return true;
  }
  return false;
}

bool CopiedScripts::Declarations::WritesAny(std::vector<Token> const& tokens) const {
  for (size_t i = 0; i < tokens.size(); i++) {
    bool const isOfOther = i && tokens[i - 1].Is(u".");
    if (isOfOther || !tokens[i].IsWord() || !known.count(std::u16string(tokens[i].text))) continue;
    bool const isDeclared = i && (tokens[i - 1].Is(u"var") || (tokens[i - 1].Is(u",") && !tokens[i].depth));
    if (!isDeclared && IsWritten(tokens, i)) return true;
  }
  return false;
}

// What else a script does when its document is opened is for that document. Answers whether all of it is understood.
bool CopiedScripts::Declarations::Read(std::vector<Token> const& tokens) {
  if (!tokens.empty() && (tokens.back().depth || tokens.back().Is(u"{"))) return false;
  char16_t const* begin = nullptr;  // of a declaration
  bool isFunction = false;
  auto const end = [&](char16_t const* at) {
    if (begin) text += std::u16string(begin, at) + u"\n";
    begin = nullptr;
  };
  auto const declare = [&](size_t name) {
    if (name >= tokens.size() || !tokens[name].IsWord()) return false;
    if (known.emplace(tokens[name].text).second) names.emplace_back(tokens[name].text);
    return true;
  };
  for (size_t i = 0; i < tokens.size(); i++) {
    Token const& token = tokens[i];
    if (begin && !isFunction && token.Is(u"getField")) return false;  // which may not be there yet
    if (token.depth) continue;
    bool const declaresFunction = token.Is(u"function");
    if (declaresFunction || token.Is(u"var")) {
      // Behind a sign that wants a value, it would be one.
      bool const isStatement = !i || tokens[i - 1].IsWord() || tokens[i - 1].text.size() > 1 ||
                               std::u16string_view(u";)]}").find(tokens[i - 1].text[0]) != std::u16string_view::npos;
      if (begin && !isFunction && declaresFunction && !isStatement) continue;  // of a variable
      end(token.text.data());
      if (!isStatement || !declare(i + 1)) return false;
      begin = token.text.data();
      isFunction = declaresFunction;
    } else if (token.Is(u"const") || token.Is(u"let") || token.Is(u"class") || token.Is(u"with")) {
      return false;
    } else if (begin && token.Is(u",")) {
      if (!declare(i + 1)) return false;
    } else if (begin && token.Is(isFunction ? u"}" : u";")) {
      end(token.text.data() + 1);
    }
  }
  if (begin) end(tokens.back().text.data() + tokens.back().text.size());
  return true;
}

// Within a document, they do for the copies, too.
CopiedScripts::CopiedScripts(Document& source, Document& target, FieldReferences& references)
    : target_(target),
      references_(references),
      declared_(source.Part<Declarations>().Current()),
      isNeeded_(!declared_.names.empty() && (&source != &target || declared_.nameFields)) {}

void CopiedScripts::BringFunctions() {
  if (IsDictionary(references_.functions.action)) return;
  Brought& brought = target_.Part<Brought>();
  bool const canBeShared = !declared_.nameFields;
  auto const found = brought.functions.find(declared_.text);
  if (canBeShared && found != brought.functions.end() && IsDictionary(found->second.action)) {
    references_.functions = found->second;
    return;
  }
  references_.functions = AddDocumentScript(target_, u"functionsOfForm");
  auto const& [name, action] = references_.functions;
  std::u16string script = u"var " + name + u"=(function(){\n" + declared_.text + u"return {";
  for (std::u16string const& one : declared_.names)
    script += (&one == &declared_.names[0] ? u"" : u",") + one + u":" + one;
  PutText(action, kScript, script + u"};\n}).call(this);");
  references_.Add(action);
  if (canBeShared) brought.functions[declared_.text] = references_.functions;
}

void CopiedScripts::Complete(QorObj action) {
  if (!isNeeded_) return;
  std::u16string const script = ScriptOf(GetEntry(action, kScript));
  std::vector<Token> const tokens = TokensOf(script);
  std::unordered_set<std::u16string> used;
  for (Token const& token : tokens) {
    if (std::u16string const word(token.text); declared_.known.count(word)) used.insert(word);
  }
  if (used.empty()) return;
  BringFunctions();
  std::u16string parameters, values;
  for (std::u16string const& name : declared_.names) {
    if (!used.count(name)) continue;
    parameters += (parameters.empty() ? u"" : u",") + name;
    values += u"," + references_.functions.name + u"." + name;
  }
  PutText(action, kScript, u"(function(" + parameters + u"){\n" + script + u"\n}).call(this" + values + u");");
}
