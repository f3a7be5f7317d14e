/*
 * Turns a stretch of PDF text into one value with a flat stack instead of recursion. Scalars go on
 * the stack, an opening bracket notes in `levels` how high the stack is, and the closing one folds
 * all above that mark into a node that takes their place. A value pushed with no container open
 * ends the run. Slips go through Tolerate, which either stops with Malformed or lets a best guess
 * follow. Parse then hands out the single value or gives back what was built.
 */
#include "engine/objects/parser.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/syntax/lexer.h"

namespace objects {

using syntax::Token;
using syntax::TokenKind;

// Borrows the stack and levels of the parser, so that their memory serves the next object too.
// Looking ahead is done with a copy of the lexer.
struct Parser::Run {
  Parser& parser;
  Rules const& rules;
  std::string_view text;
  syntax::Lexer lexer;

  Nodes& nodes = parser.nodes_;
  std::vector<Value>& stack = parser.stack_;
  std::vector<Level>& levels = parser.levels_;

  Outcome outcome = Outcome::Good;
  bool isDone = false;
  // Shared by all calls of GoesOn, so that many slips in one object cannot make each of them scan
  // the rest again. Once it is used up, GoesOn answers false.
  int left = 100000;  // tokens to look ahead at, in all

  // Of the last "Contents" that was a string, before it was decrypted.
  std::string contents = {};
  // How many containers were open at that string; 0 while there was none, which matches no
  // dictionary, since its own level is still open in MakeDictionary.
  size_t contentsLevel = 0;

  void Stop(Outcome why) {
    outcome = why;
    isDone = true;
  }

  // True when reading can go on in spite of it.
  bool Tolerate() {
    if (rules.isRelaxed) return true;
    Stop(Outcome::Malformed);
    return false;
  }

  // With no container open this is the whole value, so a level must be popped before its node is
  // pushed.
  void Push(Value value) {
    stack.push_back(value);
    if (levels.empty()) isDone = true;
  }

  void ReadAll() {
    Token token;
    while (!isDone) {
      if (!lexer.Next(token)) return ReachEnd();
      // The rest of the token may be in text that is not here yet: "12" could go on as "123".
      if (token.isCut && !rules.isWhole) return Stop(Outcome::TooShort);
      bool const isFine = !token.isMalformed || (rules.takesOddNumbers && token.kind == TokenKind::Number);
      if (isFine || Tolerate()) Read(token);
    }
  }

  void ReachEnd() {
    if (!rules.isWhole) return Stop(Outcome::TooShort);
    if (Tolerate()) CloseAll();
  }

  void CloseAll() {
    while (!levels.empty() && !isDone) Close();
    // Parse takes the front of the stack, so an object without any value, such as one where
    // "endobj" comes at once, must yield null.
    if (stack.empty()) stack.push_back({});
    isDone = true;
  }

  [[gnu::always_inline]] void Read(Token const& token) {
    switch (token.kind) {
      case TokenKind::Number:
        return ReadNumber(token);
      case TokenKind::Name:
        return Push(Value::Name(token.isPlain ? parser.AtomOf(token.Inside()) : Decode(token)));
      case TokenKind::LiteralString:
      case TokenKind::HexString:
        return ReadString(token);
      case TokenKind::Keyword:
        return ReadKeyword(token);
      case TokenKind::ArrayStart:
        return Open(false);
      case TokenKind::ArrayEnd:
        if ((levels.empty() || levels.back().isDictionary) && !Tolerate()) return;
        if (!levels.empty() && !levels.back().isDictionary) Close();
        return;
      case TokenKind::DictionaryStart:
        return Open(true);
      case TokenKind::DictionaryEnd:
        return CloseDictionary();
      default:
        Tolerate();
    }
  }

  void Open(bool isDictionary) {
    // Not even relaxed syntax goes deeper.
    if (levels.size() >= kMostLevels) return Stop(Outcome::Malformed);
    levels.push_back({stack.size(), isDictionary});
  }

  static bool EndsObject(std::string_view word) {
    for (std::string_view const last : {"endobj", "stream", "endstream", "obj", "xref", "trailer", "startxref"}) {
      if (word.substr(0, last.size()) == last) return true;
    }
    return false;
  }

  // Whether the innermost container still comes to its end behind the last token. Then that was a slip within it, and
  // what follows it must not be lost.
  bool GoesOn() {
    // Works on a copy and needs an open container. In "[1 >> 2]" it meets "]" after the ">>" with
    // nothing opened in between, which fits the array: true. In "<< /A [1 >> endobj" the keyword
    // comes first: false. When the text runs out early it may stop the run, so callers must look
    // at isDone after a false.
    syntax::Lexer ahead = lexer;
    std::vector<bool> opened;  // since then; true for dictionaries
    for (Token token; left > 0; left--) {
      if (!ahead.Next(token)) {
        if (!rules.isWhole) Stop(Outcome::TooShort);
        return false;
      }
      if (token.kind == TokenKind::ArrayStart || token.kind == TokenKind::DictionaryStart) {
        opened.push_back(token.kind == TokenKind::DictionaryStart);
      } else if (token.kind == TokenKind::ArrayEnd || token.kind == TokenKind::DictionaryEnd) {
        bool const endsDictionary = token.kind == TokenKind::DictionaryEnd;
        if (opened.empty()) return levels.back().isDictionary == endsDictionary;
        if (opened.back() != endsDictionary) return false;
        opened.pop_back();
      } else if (token.kind == TokenKind::Keyword && token.text != "obj" && EndsObject(token.text)) {
        return false;
      }
    }
    return false;
  }

  // A stream within a container, where none may be: only its dictionary counts.
  bool SkipData() {
    constexpr size_t kMostData = 1 << 16;
    constexpr std::string_view kEnd = "endstream";
    syntax::Lexer const data = lexer;
    std::string_view const rest = text.substr(lexer.Position(), kMostData);
    size_t const end = rest.find(kEnd);
    if (end == rest.npos) {
      if (!rules.isWhole && rest.size() < kMostData) Stop(Outcome::TooShort);
      return false;
    }
    // Tries the place behind the data. If the container does not end properly from there, the
    // lexer goes back, and the object ends at "stream".
    lexer.MoveTo(lexer.Position() + end + kEnd.size());
    if (GoesOn()) return true;
    lexer = data;
    return false;
  }

  // "[ … >>" ends both, unless the array goes on.
  void CloseDictionary() {
    if (!levels.empty() && levels.back().isDictionary) return Close();
    if (!Tolerate() || (!levels.empty() && GoesOn()) || isDone) return;
    auto const isDictionary = [](Level const& level) { return level.isDictionary; };
    // Without any open dictionary the ">>" is dropped; the loop below relies on finding one before
    // the levels run out.
    if (std::none_of(levels.begin(), levels.end(), isDictionary)) return;
    while (!levels.back().isDictionary) Close();
    Close();
  }

  // The level stays until its node exists: MakeDictionary compares the depth with contentsLevel,
  // and after a failure Parse still finds the items on the stack to give them back.
  void Close() {
    Level const level = levels.back();
    Value* const first = stack.data() + level.start;
    size_t const count = stack.size() - level.start;
    Node* const node = level.isDictionary ? MakeDictionary(first, count) : MakeArray(first, count);
    if (!node) return;
    levels.pop_back();
    stack.resize(level.start);
    Push(Value(node));
  }

  static void Adopt(Node& container, Value value) {
    if (Node* const node = value.AsNode()) {
      node->parent = &container;
      container.height = std::max<uint16_t>(container.height, node->height + 1);
    }
  }

  Node* MakeArray(Value* first, size_t count) {
    ArrayNode* const array = nodes.NewArray(count);
    array->size = static_cast<uint32_t>(count);
    if (count) std::memcpy(static_cast<void*>(array->items), first, count * sizeof(Value));
    for (Value item : *array) Adopt(*array, item);
    return array;
  }

  // Keys and values take turns on the stack. Half the count is room enough, since nulls and
  // repeated keys only make it fewer: "/A 1 /B 2 /A null" leaves just B.
  Node* MakeDictionary(Value* first, size_t count) {
    bool isGood = count % 2 == 0;
    for (size_t i = 0; isGood && i < count; i += 2) isGood = first[i].KindOf() == Value::Kind::Name;
    if (!isGood) {
      if (!Tolerate()) return nullptr;
      count = PairUp(first, count);
    }
    DictionaryNode* const dictionary = nodes.NewDictionary(count / 2);
    for (size_t i = 0; i < count; i += 2) {
      Atom const key = first[i].AsName();
      Value const value = first[i + 1];
      Value* const older = nodes.Find(*dictionary, key);
      if (value.IsNull()) {  // the same as no entry
        if (older) parser.Discard(nodes.Remove(*dictionary, key));
        continue;
      }
      if (older) {  // the last one counts
        parser.Discard(std::exchange(*older, value));
      } else {
        nodes.Add(*dictionary, key, value);
      }
      Adopt(*dictionary, value);
    }
    if (contentsLevel == levels.size() && IsSignature(*dictionary)) RestoreContents(*dictionary);
    return dictionary;
  }

  // It was taken for encrypted before the dictionary showed what it is.
  void RestoreContents(DictionaryNode& signature) {
    Value* const place = nodes.Find(signature, Names::Contents);
    Node* const old = place ? place->AsNode() : nullptr;
    if (!old || old->kind != Node::Kind::String) return;
    *place = Value(nodes.NewString(contents, static_cast<StringNode*>(old)->isHex));
    Adopt(signature, *place);
    nodes.Free(old);
  }

  // Drops what stands where a key should.
  size_t PairUp(Value* first, size_t count) {
    // Packs the pairs towards the front; `kept` is never ahead of `i`, so nothing unread is
    // overwritten. Of "5 /A 1 /B" the 5 goes, "/A 1" stays, and "/B" goes for want of a value: 2
    // is returned. A name behind a key counts as its value.
    size_t kept = 0;
    for (size_t i = 0; i < count; i++) {
      if (first[i].KindOf() != Value::Kind::Name || i + 1 == count) {
        parser.Discard(first[i]);
        continue;
      }
      first[kept++] = first[i];
      first[kept++] = first[++i];
    }
    return kept;
  }

  [[gnu::cold]] Atom Decode(Token const& name) { return parser.names_.Make(name.Bytes()); }

  [[gnu::always_inline]] void ReadNumber(Token const& token) {
    if (ShortReal::Fits(token)) return Push(Value::Real(ShortReal(token)));
    if (!token.IsInteger()) return Push(MakeLongReal(token));
    int32_t const number = token.Integer();
    // Within containers an "R" turns the two numbers before it into a reference. Outside, pushing
    // the first number would end the run, so it must look ahead first.
    if (levels.empty() && ReadLoneReference(number)) return;
    Push(token.isPlain || token.isMalformed ? Value::Integer(number) : Value(nodes.NewNumber(token.text, false)));
  }

  // Readers take a number that no integer can be for a real.
  [[gnu::cold]] Value MakeLongReal(Token const& token) {
    return token.isMalformed ? nodes.MakeReal(FormatReal(token.Number())) : Value(nodes.NewNumber(token.text, true));
  }

  // An object that is nothing but a reference to another one.
  bool ReadLoneReference(int32_t number) {
    syntax::Lexer ahead = lexer;
    Token const generation = ahead.Next();
    Token const keyword = generation.IsInteger() ? ahead.Next() : generation;
    // "12" may still become "12 0 R" when more text arrives. True then only keeps the caller from
    // pushing the number.
    if (!rules.isWhole && (!keyword || keyword.isCut)) {
      Stop(Outcome::TooShort);
      return true;
    }
    if (!generation.IsInteger() || keyword.text != "R") return false;
    lexer = ahead;
    Push(MakeReference(number, generation.Integer()));
    return true;
  }

  Value MakeReference(int32_t number, int32_t generation) {
    if (number <= 0 || generation < 0 || generation > UINT16_MAX) return {};
    EntryId const id = parser.entries_.Refer(static_cast<uint32_t>(number), static_cast<uint16_t>(generation));
    return id == kNoEntry ? Value() : Value::Reference(id);
  }

  // "007" becomes 7. False for anything but an integer of the usual range.
  bool MakePlain(Value& value) {
    Node* const node = value.AsNode();
    if (node && node->kind == Node::Kind::Number && !static_cast<NumberNode*>(node)->isReal) {
      double const number = syntax::NumberFromDigits(static_cast<NumberNode*>(node)->Digits());
      if (number < 0 || number > INT32_MAX) return false;
      value = Value::Integer(static_cast<int32_t>(number));
      nodes.Free(node);
    }
    return value.KindOf() == Value::Kind::Integer;
  }

  // Of the last two numbers; false when there are none.
  bool MakeLastReference() {
    // Counts just the values of the innermost container: in "[1 [2 R]]" the R must not reach out
    // for the 1.
    size_t const count = levels.empty() ? 0 : stack.size() - levels.back().start;
    Value* const last = stack.data() + stack.size();
    if (count < 2 || !MakePlain(last[-1]) || !MakePlain(last[-2])) return false;
    last[-2] = MakeReference(last[-2].AsInteger(), last[-1].AsInteger());
    stack.pop_back();
    return true;
  }

  void ReadKeyword(Token const& token) {
    std::string_view const word = token.text;
    if (word == "R" && MakeLastReference()) return;
    if (word == "true") return Push(Value::Boolean(true));
    if (word == "false") return Push(Value::Boolean(false));
    if (word == "null") return Push({});

    // The object ends here, whatever is still open.
    if (EndsObject(word)) {
      // Here "obj" stands in place of "R": when the container still ends well, "[12 0 obj 5]"
      // reads as a reference and 5.
      if (word == "obj" && !levels.empty() && rules.isRelaxed && GoesOn()) {
        MakeLastReference();
        return;
      }
      if (word == "stream" && !levels.empty() && rules.isRelaxed && SkipData()) return;
      if (isDone) return;
      // The keyword stays unread, so that the position given back lies before it.
      lexer.MoveTo(lexer.PositionOf(token));
      if (levels.empty() || Tolerate()) CloseAll();
      return;
    }
    // Null keeps keys and values in step: "/A foo /B 1" loses A but not B.
    if (Tolerate()) Push({});
  }

  void ReadString(Token token) {
    if (token.kind == TokenKind::LiteralString && token.isCut) {  // it ends with the object at the latest
      // A cut string gets this far only in a whole text. Its closing bracket is missing, so
      // "endobj" is taken back out of it and read as a keyword next.
      token.text = token.text.substr(0, token.text.find("endobj"));
      lexer.MoveTo(lexer.PositionOf(token) + token.text.size());
    }
    bool const isHex = token.kind == TokenKind::HexString;
    if (rules.encryption) return PushEncrypted(token.Bytes(), isHex);
    if (token.isPlain && !isHex) return Push(Value(nodes.NewString(token.Inside(), false)));
    bool const isOrdinary = token.isPlain || token.isMalformed;
    Push(Value(nodes.NewString(token.Bytes(), isHex, isOrdinary ? std::string_view() : token.text)));
  }

  void PushEncrypted(std::string const& bytes, bool isHex) {
    if (!levels.empty() && levels.back().isDictionary && stack.back() == Value::Name(Names::Contents)) {
      contents = bytes;
      contentsLevel = levels.size();
    }
    Push(Value(nodes.NewString(rules.encryption->DecryptString(bytes, rules.number, rules.generation), isHex)));
  }
};

Parser::Outcome Parser::Parse(std::string_view text, size_t& position, Rules const& rules, Value& value) {
  constexpr size_t kMostKept = size_t{1} << 16;  // places of the stack, for the next object
  stack_.clear();
  levels_.clear();
  Run run{*this, rules, text, syntax::Lexer(text, position)};
  run.ReadAll();
  position = run.lexer.Position();
  if (run.outcome == Outcome::Good) {
    value = stack_.front();
  } else {
    // What no closed container holds yet lies on the stack, so this gives back the nodes that were
    // made.
    for (Value const left : stack_) Discard(left);
  }
  if (stack_.capacity() > kMostKept) std::vector<Value>().swap(stack_);
  return run.outcome;
}

Atom Parser::AtomOf(std::string_view name) {
  uint64_t text = 0;
  if (name.size() > sizeof text) return names_.Make(name);
  std::memcpy(&text, name.data(), name.size());
  // Up to eight letters fit into one number, padded with zeros, so one comparison is enough. The
  // top 8 bits of the product choose one of 256 places. A name that finds another one there
  // replaces it, and the other is simply asked for again from `names_` next time.
  ShortName& known = shortNames_[text * 0x9E3779B97F4A7C15 >> 56];
  if (known.text != text) known = {text, names_.Make(name)};
  return known.atom;
}

// Children go first, as they are reached through the node. The recursion is no deeper than
// kMostLevels for what this parser builds.
void Parser::Discard(Value value) {
  Node* const node = value.AsNode();
  if (!node) return;
  ForEachChild(node, [this](Value child) { Discard(child); });
  nodes_.Free(node);
}

}  // namespace objects
