/*
 * Turns the encryption dictionary that the trailer names into EncryptionEntries. ReadLock asks for
 * each entry through Reader, which puts a default in place of one that is absent or of the wrong
 * kind. The version then decides the length of the key and, for 4 and 5, whether methods are
 * chosen by name. A trailer without a usable dictionary gives nothing, while an unknown handler,
 * version or method name raises UnknownSecurity.
 */
#include "engine/objects/lock.h"

#include <algorithm>
#include <cmath>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/repair.h"

namespace objects {
namespace {

struct Reader {
  StoreBody& body;
  DictionaryNode const& dictionary;

  Value Get(char const* key) const { return body.Look(dictionary, body.NewAtom(key)); }

  int Integer(char const* key, int otherwise) const {
    Value const value = Get(key);
    if (value.KindOf() == Value::Kind::Integer) return value.AsInteger();
    // Permissions are often written without their sign.
    if (value.KindOf() == Value::Kind::Real) {
      // Goes through 64 bits, since a double beyond the range of int32_t must not be converted to
      // it directly. So 4294967292 keeps its lower 32 bits and becomes -4.
      double const number = value.AsReal().Number();
      return std::abs(number) <= UINT32_MAX ? static_cast<int32_t>(static_cast<int64_t>(number)) : otherwise;
    }
    Node* const node = value.AsNode();
    if (!node || node->kind != Node::Kind::Number) return otherwise;
    // The digits lie in the node without a zero after them, which strtoll needs; the string adds
    // it.
    return static_cast<int32_t>(
        std::strtoll(std::string(static_cast<NumberNode*>(node)->Digits()).c_str(), nullptr, 10));
  }

  std::string String(char const* key) const {
    Node* const node = Get(key).AsNode();
    bool const isString = node && node->kind == Node::Kind::String;
    return isString ? std::string(static_cast<StringNode*>(node)->Bytes()) : std::string();
  }

  std::optional<Reader> Dictionary(char const* key) const {
    Node* const node = Get(key).AsNode();
    if (!node || node->kind != Node::Kind::Dictionary) return std::nullopt;
    return Reader{body, static_cast<DictionaryNode const&>(*node)};
  }

  // What "CF" names, but for methods that nobody knows.
  std::vector<NamedCrypt> NamedMethods() const {
    std::vector<NamedCrypt> named;
    std::optional<Reader> const filters = Dictionary("CF");
    for (uint32_t i = 0; filters && i < filters->dictionary.size; i++) {
      Atom const key = filters->dictionary.Keys()[i];
      std::string const name(AtomText(key));
      // A removed entry leaves its place behind with Atom::None for a key.
      std::optional<Reader> const filter = key == Atom::None ? std::nullopt : filters->Dictionary(name.c_str());
      if (!filter) continue;
      Value const method = filter->Get("CFM");
      if (method == Value::Name(Names::V2)) named.push_back({name, CryptMethod::Rc4});
      if (method == Value::Name(Names::AESV2)) named.push_back({name, CryptMethod::Aes128});
      if (method == Value::Name(Names::AESV3)) named.push_back({name, CryptMethod::Aes256});
      // A filter that names no method at all counts as one that does not encrypt.
      if (method.IsNull() || method == Value::Name(Names::None)) named.push_back({name, CryptMethod::None});
    }
    return named;
  }

  // The one that the key names.
  CryptMethod Method(EncryptionEntries const& lock, char const* key, CryptMethod otherwise) const {
    // Searches lock.named, so NamedMethods must have filled that before. An entry that is absent
    // or no name gives `otherwise`.
    Value const name = Get(key);
    if (name.KindOf() != Value::Kind::Name) return otherwise;
    if (name.AsName() == Names::Identity) return CryptMethod::None;
    NamedCrypt const* const named = lock.Find(AtomText(name.AsName()));
    // Happens also for a filter that "CF" has, but with a method that NamedMethods left out. Going
    // on would give callers data that is still encrypted.
    if (!named) Fail(EngineError::UnknownSecurity);
    return named->method;
  }
};

// Empty when there is no list, when it has no items, or when its first item is no string.
std::string FirstIdentifier(StoreBody& body, DictionaryNode const& trailer) {
  Node* const list = body.Look(trailer, Names::ID).AsNode();
  if (!list || list->kind != Node::Kind::Array || !static_cast<ArrayNode*>(list)->size) return {};
  Node* const first = body.Follow(static_cast<ArrayNode*>(list)->items[0]).AsNode();
  if (!first || first->kind != Node::Kind::String) return {};
  return std::string(static_cast<StringNode*>(first)->Bytes());
}

}  // namespace

std::optional<EncryptionEntries> ReadLock(StoreBody& body) {
  // The trailer lies in entry 0, which has no node when there is none.
  Node* const trailer = body.entries[0].value.AsNode();
  if (!trailer) return std::nullopt;
  auto const& entries = static_cast<DictionaryNode const&>(*trailer);
  Value const* const place = Nodes::Find(entries, Names::Encrypt);
  if (!place) return std::nullopt;
  // Noted before the reference is followed, so it is set even if no dictionary turns up there.
  if (place->KindOf() == Value::Kind::Reference) body.lockEntry = place->AsReference();
  Node* const node = body.Follow(*place).AsNode();
  if (!node || node->kind != Node::Kind::Dictionary) return std::nullopt;

  Reader const reader{body, static_cast<DictionaryNode const&>(*node)};
  if (Value const handler = reader.Get("Filter"); handler != Value::Name(Names::Standard)) {
    std::string const name(handler.KindOf() == Value::Kind::Name ? AtomText(handler.AsName()) : "");
    Fail(EngineError::UnknownSecurity, name == "Adobe.PubSec" ? "by certificates, not by passwords" : name);
  }
  EncryptionEntries lock;
  lock.version = reader.Integer("V", 0);
  lock.revision = reader.Integer("R", 0);
  lock.permissions = reader.Integer("P", 0);
  lock.owner = reader.String("O");
  lock.user = reader.String("U");
  lock.ownerKey = reader.String("OE");
  lock.userKey = reader.String("UE");
  lock.permissionsCheck = reader.String("Perms");
  // Older versions know no exceptions.
  lock.encryptMetadata = lock.version < 4 || reader.Get("EncryptMetadata") != Value::Boolean(false);
  lock.fileIdentifier = FirstIdentifier(body, entries);
  // Below version 5 the standard handler computes the key from the identifier too, so no password
  // helps once that is lost. Version 5 does without it.
  if (body.found.lock && lock.version < 5 && lock.fileIdentifier.empty()) FailForLostKey();
  switch (lock.version) {
    case 0:
    case 1:
      // In bytes, as everywhere here: 40 bits.
      lock.keyLength = 5;
      break;
    case 2:
      // The entry counts bits: 128 gives 16 bytes, and an absent one 5. A value of 256 would give
      // 32 and is held at 16.
      lock.keyLength = std::clamp(reader.Integer("Length", 40) / 8, 5, 16);
      break;
    case 4:
    case 5:
      // Version 5 has keys of 256 bits, whatever "Length" says.
      lock.keyLength = lock.version == 4 ? std::clamp(reader.Integer("Length", 128) / 8, 5, 16) : 32;
      // Comes before the three calls below, which look up their names in it.
      lock.named = reader.NamedMethods();
      lock.streams = reader.Method(lock, "StmF", CryptMethod::None);
      lock.strings = reader.Method(lock, "StrF", CryptMethod::None);
      // Embedded files are treated like other streams unless the entry says otherwise, so
      // `streams` must be known by now.
      lock.embeddedFiles = reader.Method(lock, "EFF", lock.streams);
      break;
    default:
      Fail(EngineError::UnknownSecurity);
  }
  return lock;
}

}  // namespace objects
