/*
 * Turns values into PDF text by appending to one string, with space just where two words would
 * otherwise run together. Spell handles simple values and passes nodes to SpellNode, which calls
 * it again for what they contain. References are not followed but left to the rules, so the
 * recursion goes as deep as the nesting of one object.
 */
#include "engine/writing/spelling.h"

#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/objects/nodes.h"
#include "engine/syntax/characters.h"

using objects::DictionaryNode;
using objects::Node;
using objects::NumberNode;
using objects::StringNode;
using objects::Value;

namespace {

constexpr char kHexDigits[] = "0123456789ABCDEF";

// Between two words there must be space, also where the first one is an empty name.
void Separate(std::string& text) {
  // After an empty name, "/" and 12 would read as the name "/12". Brackets end a token by
  // themselves, so "[1" needs no space.
  if (!text.empty() && (text.back() == '/' || !syntax::EndsToken(text.back()))) text += ' ';
}

void SpellPlain(StringNode const& string, std::string& text) {
  // The file's spelling serves if its opening bracket agrees with isHex; otherwise the bytes are
  // spelled anew.
  if (string.spelledSize && (string.Spelling()[0] == '<') == string.isHex) {
    text += string.Spelling();
  } else {
    SpellString(string.Bytes(), string.isHex, text);
  }
}

void SpellNode(Node const& node, SpellingRules const& rules, std::string& text) {
  switch (node.kind) {
    case Node::Kind::Number:
      Separate(text);
      text += static_cast<NumberNode const&>(node).Digits();
      return;
    case Node::Kind::String: {
      auto const& string = static_cast<StringNode const&>(node);
      if (!rules.encryption) return SpellPlain(string, text);
      // Encryption changes the bytes, so the old spelling is of no use here. As hex, the size
      // follows from the number of bytes alone, while escapes in brackets vary with their values.
      SpellString(rules.encryption->EncryptString(string.Bytes(), rules.number, rules.generation),
                  string.isHex || rules.printsEncryptedAsHex, text);
      return;
    }
    case Node::Kind::Array:
      text += '[';
      objects::ForEachChild(&node, [&](Value item) { Spell(item, rules, text); });
      text += ']';
      return;
    case Node::Kind::Dictionary: {
      auto const& dictionary = static_cast<DictionaryNode const&>(node);
      text += "<<";
      for (uint32_t i = 0; i < dictionary.size; i++) {
        if (dictionary.Keys()[i] == Atom::None) continue;
        SpellName(dictionary.Keys()[i], text);
        Node const* const value = dictionary.values[i].AsNode();
        // PDF leaves the "Contents" of a signature unencrypted in an encrypted file. IsSignature
        // is asked last, after the cheaper tests.
        bool const isSignature = rules.encryption && dictionary.Keys()[i] == Names::Contents && value &&
                                 value->kind == Node::Kind::String && objects::IsSignature(dictionary);
        if (isSignature) {
          SpellPlain(static_cast<StringNode const&>(*value), text);
        } else {
          Spell(dictionary.values[i], rules, text);
        }
      }
      text += ">>";
      return;
    }
    case Node::Kind::Stream:
      return SpellNode(*static_cast<objects::StreamNode const&>(node).dictionary, rules, text);
  }
}

}  // namespace

void Spell(Value value, SpellingRules const& rules, std::string& text) {
  switch (value.KindOf()) {
    case Value::Kind::Integer:
      Separate(text);
      text += std::to_string(value.AsInteger());
      return;
    case Value::Kind::Real:
      Separate(text);
      text += value.AsReal().Spelling();
      return;
    case Value::Kind::Name:
      return SpellName(value.AsName(), text);
    case Value::Kind::Boolean:
      Separate(text);
      text += value.AsBoolean() ? "true" : "false";
      return;
    case Value::Kind::Reference:
      Separate(text);
      return rules.SpellReference(value.AsReference(), text);
    case Value::Kind::Node:
      // A null node pointer stands for null, which is a word and needs its space.
      if (Node const* const node = value.AsNode()) return SpellNode(*node, rules, text);
      Separate(text);
      text += "null";
  }
}

void SpellName(Atom name, std::string& text) { SpellName(AtomText(name), text); }

void SpellName(std::string_view name, std::string& text) {
  text += '/';
  for (char const c : name) {
    // Where char is signed, bytes from 128 on are negative and fall under c < '!'; where it is
    // not, they exceed '~'. So a space becomes #20 and the byte E9 becomes #E9 either way.
    if (syntax::EndsToken(c) || c == '#' || c < '!' || c > '~') {
      text += '#';
      text += kHexDigits[static_cast<uint8_t>(c) >> 4];
      text += kHexDigits[c & 15];
    } else {
      text += c;
    }
  }
}

void SpellString(std::string_view bytes, bool hex, std::string& text) {
  if (hex) {
    text += '<';
    for (char const c : bytes) {
      text += kHexDigits[static_cast<uint8_t>(c) >> 4];
      text += kHexDigits[c & 15];
    }
    text += '>';
    return;
  }
  text += '(';
  for (char const c : bytes) {
    if (c == '(' || c == ')' || c == '\\') text += '\\';
    // Readers take a bare carriage return in a string for a line feed, so it has to be escaped.
    if (c == '\r') {
      text += "\\r";
    } else if (c == '\n' && text.back() == '\n') {  // Ghostscript 10 takes two line feeds for one
      // The text now ends in the letter n, so the next line feed may stand as it is: three in a
      // row come out plain, escaped, plain.
      text += "\\n";
    } else {
      text += c;
    }
  }
  text += ')';
}
