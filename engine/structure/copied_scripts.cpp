#include "engine/structure/copied_scripts.h"

#include <algorithm>
#include <functional>
#include <unordered_map>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/tree.h"
#include "engine/structure/script_pieces.h"

namespace {

Atom const kJavaScript = MakeAtom("JavaScript"), kScript = MakeAtom("JS");

// What forms have brought so far: the names of their functions, by what these say.
struct Brought : DocumentPart {
  struct Functions {
    std::u16string name;
    QorObj action;
  };
  std::unordered_map<std::u16string, Functions> functions;
  int last = 0;

  explicit Brought(Document&) {}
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

CopiedScripts::CopiedScripts(Document& source, Document& target, FieldReferences& references)
    : target_(target), references_(references), isSame_(&source == &target) {
  QorObj const tree = GetEntry(GetEntry(source.Store().Catalog(), Names::Names), kJavaScript);
  if (!IsDictionary(tree)) return;
  for (NameTree::Entry const& entry : NameTree(tree).Entries()) Read(ScriptOf(GetEntry(entry.value, kScript)));
  if (isSame_ && !NamesFields(declarations_)) known_.clear();  // they do for the copies, too
}

// What else a script does when its document is opened is for that document.
void CopiedScripts::Read(std::u16string const& script) {
  if (!ForEachToken(script, [](std::u16string_view, int) {})) return;  // nobody can tell what it declares
  char16_t const* begin = nullptr;                                     // of a declaration
  bool isFunction = false, isName = false;
  auto const end = [&](char16_t const* at) {
    if (begin) declarations_ += std::u16string(begin, at) + u"\n";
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
    if (begin && isName && IsOfWord(token[0]) && known_.emplace(token).second) names_.emplace_back(token);
    isName = token == u"," && !isFunction;
    if (token == (isFunction ? u"}" : u";")) end(token.data() + 1);
  });
  end(script.data() + script.size());
}

void CopiedScripts::BringFunctions() {
  if (IsDictionary(references_.functions)) return;
  Brought& brought = target_.Part<Brought>();
  bool const canBeShared = !NamesFields(declarations_);
  auto const found = brought.functions.find(declarations_);
  if (canBeShared && found != brought.functions.end() && IsDictionary(found->second.action)) {
    references_.functions = found->second.action;
    references_.nameOfFunctions = found->second.name;
    return;
  }
  QorObj const catalog = target_.Store().Catalog(), names = NeedDictionary(GetStore(catalog), catalog, Names::Names);
  if (!IsDictionary(GetEntry(names, kJavaScript))) PutEntry(names, kJavaScript, NewNameTree(target_));
  NameTree tree(GetEntry(names, kJavaScript));
  std::u16string name;
  do {
    name = u"functionsOfForm" + Utf8ToUtf16(std::to_string(++brought.last));
  } while (!IsNull(tree.Find(EncodeTextString(name))));
  std::u16string script = u"var " + name + u"=(function(){\n" + declarations_ + u"return {";
  for (std::u16string const& one : names_) script += (&one == &names_[0] ? u"" : u",") + one + u":" + one;
  QorObj const action = NewDictionary(GetStore(catalog), Indirect::Yes);
  PutEntry(action, Names::S, NewName({}, kJavaScript));
  PutText(action, kScript, script + u"};\n}).call(this);");
  tree.Put(NewString({}, EncodeTextString(name)), action);
  references_.functions = action;
  references_.nameOfFunctions = name;
  references_.Add(action);
  if (canBeShared) brought.functions[declarations_] = {name, action};
}

void CopiedScripts::Complete(QorObj action) {
  if (known_.empty()) return;
  std::u16string const script = ScriptOf(GetEntry(action, kScript));
  std::unordered_set<std::u16string> used;
  ForEachToken(script, [&](std::u16string_view token, int) {
    if (std::u16string const word(token); known_.count(word)) used.insert(word);
  });
  if (used.empty()) return;
  BringFunctions();
  std::u16string parameters, values;
  for (std::u16string const& name : names_) {
    if (!used.count(name)) continue;
    parameters += (parameters.empty() ? u"" : u",") + name;
    values += u"," + references_.nameOfFunctions + u"." + name;
  }
  PutText(action, kScript, u"(function(" + parameters + u"){\n" + script + u"\n}).call(this" + values + u");");
}
