#include "engine/structure/copied_scripts.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/tree.h"
#include "engine/structure/document_scripts.h"
#include "engine/structure/script_pieces.h"

namespace {

Atom const kScript = MakeAtom("JS");

// What forms have brought so far: the names of their functions, by what these say.
struct Brought : DocumentPart {
  explicit Brought(Document&) {}

  std::unordered_map<std::u16string, DocumentScript> functions;
};

// Words and signs of the code, and how many brackets are open around them. Answers whether all get closed.
bool ForEachToken(std::u16string_view script, std::function<void(std::u16string_view token, int depth)> const& take) {
  int depth = 0;
  for (auto const& [kind, code] : PiecesOf(script)) {
    if (kind != ScriptPiece::Kind::Code) continue;
    for (size_t i = 0; i < code.size();) {
      size_t end = i;
      while (end < code.size() && IsOfWord(code[end])) end++;
      std::u16string_view const token = code.substr(i, std::max<size_t>(end - i, 1));
      i += token.size();
      if (IsBlank(token[0])) continue;
      if (token == u")" || token == u"]" || token == u"}") depth--;
      take(token, depth);
      if (token == u"(" || token == u"[" || token == u"{") depth++;
    }
  }
  return depth == 0;
}

bool NamesFields(std::u16string_view script) {
  std::u16string_view const kWays[] = {u"getField", u"resetForm", u"submitForm", u"AFSimple_Calculate"};
  return std::any_of(std::begin(kWays), std::end(kWays), [&](auto way) { return script.find(way) != script.npos; });
}

}  // namespace

// What a document's scripts declare. Those who split it ask again for each page.
struct CopiedScripts::Declarations : DocumentPart {
  explicit Declarations(Document& document) : document(document) {}

  Declarations const& Current();

  std::u16string text;                       // of functions and variables
  std::vector<std::u16string> names;         // of these
  std::unordered_set<std::u16string> known;  // the same
  bool nameFields = false;

 private:
  void Read(std::u16string const& script);

  Document& document;
  std::optional<uint64_t> changes;  // of the document, when they were read
};

CopiedScripts::Declarations const& CopiedScripts::Declarations::Current() {
  uint64_t const now = document.ChangeCount();
  if (changes == now) return *this;
  text.clear();
  names.clear();
  known.clear();
  QorObj const tree = GetEntry(GetEntry(document.Store().Catalog(), Names::Names), MakeAtom("JavaScript"));
  if (IsDictionary(tree)) {
    for (NameTree::Entry const& entry : NameTree(tree).Entries()) Read(ScriptOf(GetEntry(entry.value, kScript)));
  }
  nameFields = NamesFields(text);
  changes = now;
  return *this;
}

// What else a script does when its document is opened is for that document.
void CopiedScripts::Declarations::Read(std::u16string const& script) {
  if (!ForEachToken(script, [](std::u16string_view, int) {})) return;  // nobody can tell what it declares
  char16_t const* begin = nullptr;                                     // of a declaration
  bool isFunction = false, isName = false;
  auto const end = [&](char16_t const* at) {
    if (begin) text += std::u16string(begin, at) + u"\n";
    begin = nullptr;
  };
  ForEachToken(script, [&](std::u16string_view token, int depth) {
    if (depth) return;
    bool const declaresFunction = token == u"function";
    if (token == u"var" || (declaresFunction && (!begin || isFunction))) {
      end(token.data());
      begin = token.data();
      isFunction = declaresFunction;
      isName = true;
      return;
    }
    if (begin && isName && IsOfWord(token[0]) && known.emplace(token).second) names.emplace_back(token);
    isName = token == u"," && !isFunction;
    if (token == (isFunction ? u"}" : u";")) end(token.data() + 1);
  });
  end(script.data() + script.size());
}

// Within a document, they do for the copies, too.
CopiedScripts::CopiedScripts(Document& source, Document& target, FieldReferences& references)
    : target_(target),
      references_(references),
      declared_(source.Part<Declarations>().Current()),
      isNeeded_(!declared_.names.empty() && (&source != &target || declared_.nameFields)) {}

void CopiedScripts::BringFunctions() {
  if (IsDictionary(references_.functions)) return;
  Brought& brought = target_.Part<Brought>();
  bool const canBeShared = !declared_.nameFields;
  auto const found = brought.functions.find(declared_.text);
  if (canBeShared && found != brought.functions.end() && IsDictionary(found->second.action)) {
    references_.functions = found->second.action;
    references_.nameOfFunctions = found->second.name;
    return;
  }
  auto const [name, action] = AddDocumentScript(target_, u"functionsOfForm");
  std::u16string script = u"var " + name + u"=(function(){\n" + declared_.text + u"return {";
  for (std::u16string const& one : declared_.names)
    script += (&one == &declared_.names[0] ? u"" : u",") + one + u":" + one;
  PutText(action, kScript, script + u"};\n}).call(this);");
  references_.functions = action;
  references_.nameOfFunctions = name;
  references_.Add(action);
  if (canBeShared) brought.functions[declared_.text] = {name, action};
}

void CopiedScripts::Complete(QorObj action) {
  if (!isNeeded_) return;
  std::u16string const script = ScriptOf(GetEntry(action, kScript));
  std::unordered_set<std::u16string> used;
  ForEachToken(script, [&](std::u16string_view token, int) {
    if (std::u16string const word(token); declared_.known.count(word)) used.insert(word);
  });
  if (used.empty()) return;
  BringFunctions();
  std::u16string parameters, values;
  for (std::u16string const& name : declared_.names) {
    if (!used.count(name)) continue;
    parameters += (parameters.empty() ? u"" : u",") + name;
    values += u"," + references_.nameOfFunctions + u"." + name;
  }
  PutText(action, kScript, u"(function(" + parameters + u"){\n" + script + u"\n}).call(this" + values + u");");
}
