#include "engine/objects/parser.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/base/names.h"
#include "engine/syntax/characters.h"

namespace objects {

struct Parser::Run {
  Parser& parser;
  Rules const& rules;
  char const* place;
  char const* const end;

  Nodes& nodes = parser.nodes_;
  std::vector<Value>& stack = parser.stack_;
  std::vector<Level>& levels = parser.levels_;

  Outcome outcome = Outcome::Good;
  bool isDone = false;

  // Of the last "Contents" that was a string, before it was decrypted.
  std::string contents = {};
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

  // A token that ends with the text may be longer than what is there.
  bool MayGoOn() {
    if (place < end || rules.isWhole) return false;
    Stop(Outcome::TooShort);
    return true;
  }

  void Push(Value value) {
    stack.push_back(value);
    if (levels.empty()) isDone = true;
  }

  void ReadAll() {
    while (!isDone) {
      place = syntax::SkipSpace(place, end);
      if (place == end) return ReachEnd();
      ReadToken();
    }
  }

  void ReachEnd() {
    if (!rules.isWhole) return Stop(Outcome::TooShort);
    if (Tolerate()) CloseAll();
  }

  void CloseAll() {
    while (!levels.empty() && !isDone) Close();
    if (stack.empty()) stack.push_back({});
    isDone = true;
  }

  void ReadToken() {
    switch (char const c = *place) {
      case '/':
        return ReadName();
      case '(':
        return ReadLiteralString();
      case '[':
        place++;
        return Open(false);
      case ']':
        place++;
        if ((levels.empty() || levels.back().isDictionary) && !Tolerate()) return;
        if (!levels.empty() && !levels.back().isDictionary) Close();
        return;
      case '<':
        if (place + 1 == end && !rules.isWhole) return Stop(Outcome::TooShort);
        if (place + 1 == end || place[1] != '<') return ReadHexString();
        place += 2;
        return Open(true);
      case '>':
        if (place + 1 == end && !rules.isWhole) return Stop(Outcome::TooShort);
        if (place + 1 == end || place[1] != '>') {
          place++;
          Tolerate();
          return;
        }
        place += 2;
        return CloseDictionary();
      case ')':
      case '{':
      case '}':
        place++;
        Tolerate();
        return;
      default:
        return syntax::ClassOf(c) & syntax::kNumber ? ReadNumberToken() : ReadKeyword();
    }
  }

  void Open(bool isDictionary) {
    // Not even relaxed syntax goes deeper.
    if (levels.size() >= kMostLevels) return Stop(Outcome::Malformed);
    levels.push_back({stack.size(), isDictionary});
  }

  // "[ … >>" ends both.
  void CloseDictionary() {
    if (!levels.empty() && levels.back().isDictionary) return Close();
    if (!Tolerate()) return;
    auto const isDictionary = [](Level const& level) { return level.isDictionary; };
    if (std::none_of(levels.begin(), levels.end(), isDictionary)) return;
    while (!levels.back().isDictionary) Close();
    Close();
  }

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
    array->height = 1;
    array->size = static_cast<uint32_t>(count);
    if (count) std::memcpy(static_cast<void*>(array->items), first, count * sizeof(Value));
    for (Value item : *array) Adopt(*array, item);
    return array;
  }

  Node* MakeDictionary(Value* first, size_t count) {
    bool isGood = count % 2 == 0;
    for (size_t i = 0; isGood && i < count; i += 2) isGood = first[i].KindOf() == Value::Kind::Name;
    if (!isGood) {
      if (!Tolerate()) return nullptr;
      count = PairUp(first, count);
    }
    DictionaryNode* const dictionary = nodes.NewDictionary(count / 2);
    dictionary->height = 1;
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

  void ReadName() {
    char const* const first = ++place;
    bool hasCode = false;
    for (; place < end && !syntax::EndsToken(*place); place++) hasCode |= *place == '#';
    if (MayGoOn()) return;
    std::string_view const spelled(first, place - first);
    Push(Value::Name(hasCode ? parser.names_.Make(syntax::DecodeName(spelled)) : parser.AtomOf(spelled)));
  }

  void ReadNumberToken() {
    char const* const first = place;
    bool const isNegative = *place == '-';
    if (*place == '-' || *place == '+') place++;
    char const* const digits = place;
    uint64_t number = 0;
    for (; place < end && syntax::IsDigit(*place); place++) number = number * 10 + (*place - '0');
    size_t count = place - digits;
    bool const isReal = place < end && *place == '.';
    if (isReal) {
      for (place++; place < end && syntax::IsDigit(*place); place++) count++;
    }
    if (MayGoOn()) return;
    if (!count || (place < end && syntax::ClassOf(*place) & syntax::kNumber)) {
      if (Tolerate()) GuessNumber(first);
      return;
    }
    std::string_view const spelled(first, place - first);
    if (isReal) return Push(nodes.MakeReal(spelled));
    bool const isPlain = *first != '+' && count < 11 && (*digits != '0' || (count == 1 && !isNegative));
    if (!isPlain || number > INT32_MAX) return Push(Value(nodes.NewNumber(spelled, false)));
    int32_t const value = static_cast<int32_t>(number);
    if (levels.empty() && !isNegative && ReadLoneReference(value)) return;
    Push(Value::Integer(isNegative ? -value : value));
  }

  // An object that is nothing but a reference to another one.
  bool ReadLoneReference(int32_t number) {
    char const* next = syntax::SkipSpace(place, end);
    uint64_t generation;
    bool const hasGeneration = syntax::ReadNumber(next, end, generation, UINT16_MAX);
    next = syntax::SkipSpace(next, end);
    if (next == end && !rules.isWhole) {
      Stop(Outcome::TooShort);
      return true;
    }
    if (!hasGeneration || next == end || *next != 'R') return false;
    place = next + 1;
    Push(MakeReference(number, static_cast<int32_t>(generation)));
    return true;
  }

  // "--5" is -5, "1.2.3" is 1.2, "5-3" is 5 and "-" is 0.
  void GuessNumber(char const* first) {
    place = first;
    while (place < end && syntax::ClassOf(*place) & syntax::kNumber) place++;
    std::string digits;
    for (char const* c = first; c < place; c++) {
      if (syntax::IsDigit(*c) || (*c == '.' && digits.find('.') == std::string::npos)) {
        digits += *c;
      } else if (digits.empty() || digits == "-") {
        if (*c == '-') digits = "-";
      } else {
        break;
      }
    }
    bool const hasDigit = digits.find_first_of("0123456789") != std::string::npos;
    Push(hasDigit ? Value(nodes.NewNumber(digits, digits.find('.') != std::string::npos)) : Value::Integer(0));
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

  void ReadKeyword() {
    char const* const first = place;
    while (place < end && !syntax::EndsToken(*place)) place++;
    if (MayGoOn()) return;
    std::string_view const word(first, place - first);
    if (word == "R") {
      size_t const count = levels.empty() ? 0 : stack.size() - levels.back().start;
      Value* const last = stack.data() + stack.size();
      if (count >= 2 && MakePlain(last[-1]) && MakePlain(last[-2])) {
        last[-2] = MakeReference(last[-2].AsInteger(), last[-1].AsInteger());
        stack.pop_back();
        return;
      }
    }
    if (word == "true") return Push(Value::Boolean(true));
    if (word == "false") return Push(Value::Boolean(false));
    if (word == "null") return Push({});

    // The object ends here, whatever is still open.
    for (std::string_view const last : {"endobj", "stream", "endstream", "obj", "xref", "trailer", "startxref"}) {
      if (word.substr(0, last.size()) != last) continue;
      place = first;
      if (levels.empty() || Tolerate()) CloseAll();
      return;
    }
    if (Tolerate()) Push({});
  }

  void ReadLiteralString() {
    char const* const first = place + 1;
    bool isPlain = true;
    int depth = 1;
    for (place = first; place < end; place++) {
      if (*place == '\\') {
        isPlain = false;
        if (++place == end) break;
      } else if (*place == '(') {
        isPlain = false;
        depth++;
      } else if (*place == ')') {
        if (!--depth) break;
        isPlain = false;
      } else if (*place == '\r') {
        isPlain = false;
      }
    }
    bool const isClosed = place < end;
    if (!isClosed) {
      if (MayGoOn() || !Tolerate()) return;
      place = first + std::min<size_t>(end - first, std::string_view(first, end - first).find("endobj"));
    }
    std::string_view const inside(first, place - first);
    if (isClosed) place++;
    if (rules.encryption) return PushEncrypted(isPlain ? std::string(inside) : syntax::DecodeLiteral(inside), false);
    if (isPlain) return Push(Value(nodes.NewString(inside, false)));
    std::string_view const spelling = isClosed ? std::string_view(first - 1, place - first + 1) : std::string_view();
    Push(Value(nodes.NewString(syntax::DecodeLiteral(inside), false, spelling)));
  }

  void ReadHexString() {
    char const* const first = place + 1;
    bool isPlain = true, isGood = true;
    for (place = first; place < end && *place != '>'; place++) {
      if (syntax::IsDigit(*place) || (*place >= 'A' && *place <= 'F')) continue;
      isPlain = false;
      if (syntax::HexDigit(*place) < 0 && !syntax::IsSpace(*place)) isGood = false;
    }
    bool const isClosed = place < end;
    if (!isClosed && MayGoOn()) return;
    if ((!isClosed || !isGood) && !Tolerate()) return;
    std::string_view const inside(first, place - first);
    if (isClosed) place++;
    std::string const bytes = syntax::DecodeHex(inside);
    if (rules.encryption) return PushEncrypted(bytes, true);
    bool const isOrdinary = (isPlain && inside.size() % 2 == 0) || !isGood || !isClosed;
    std::string_view const spelling(first - 1, place - first + 1);
    Push(Value(nodes.NewString(bytes, true, isOrdinary ? std::string_view() : spelling)));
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
  Run run{*this, rules, text.data() + position, text.data() + text.size()};
  run.ReadAll();
  position = run.place - text.data();
  if (run.outcome == Outcome::Good) {
    value = stack_.front();
  } else {
    for (Value const left : stack_) Discard(left);
  }
  if (stack_.capacity() > kMostKept) std::vector<Value>().swap(stack_);
  return run.outcome;
}

Atom Parser::AtomOf(std::string_view name) {
  uint64_t text = 0;
  if (name.size() > sizeof text) return names_.Make(name);
  std::memcpy(&text, name.data(), name.size());
  ShortName& known = shortNames_[text * 0x9E3779B97F4A7C15 >> 56];
  if (known.text != text) known = {text, names_.Make(name)};
  return known.atom;
}

void Parser::Discard(Value value) {
  Node* const node = value.AsNode();
  if (!node) return;
  ForEachChild(node, [this](Value child) { Discard(child); });
  nodes_.Free(node);
}

}  // namespace objects
