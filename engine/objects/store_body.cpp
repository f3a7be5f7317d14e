/*
 * Reads the objects of a store from its file when they are first asked for, hands out handles to
 * them and notes what changes. ReadFromFile follows references through ReadOnce, which parses an
 * object at its own place or out of an object stream, and tries a repair where it is not found
 * there. Damage goes through MeetDamage, which records it and raises an error where the leniency
 * in force does not suffice. What is read hangs on its entry. Direct objects with handles have
 * numbers in `direct` instead, and are forwarded from there when another store takes them over.
 * Each thread has its own map of stores.
 */
#include "engine/objects/store_body.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/switches.h"
#include "engine/objects/damage.h"
#include "engine/objects/import_map.h"
#include "engine/objects/repair.h"
#include "engine/objects/shared_streams.h"
#include "engine/objects/stream.h"
#include "engine/objects/user_table.h"
#include "engine/syntax/characters.h"

using objects::ArrayNode;
using objects::DictionaryNode;
using objects::Entry;
using objects::Node;
using objects::NumberNode;
using objects::Parser;
using objects::StreamNode;
using objects::StringNode;
using objects::Value;

namespace {

// Where ParseObjectAt starts, and all that it still looks at once MaySearch has refused more.
constexpr size_t kFirstView = 2048;
constexpr char kIsLost[] = " is lost.", kIsCutOff[] = " has lost the end of its data.",
               kSuppressErrors[] = " With SuppressErrors the rest can be read.";

// It comes back after a billion stores.
uint32_t NewStoreNumber() {
  // 0 is skipped, because HandOut uses it as the store of values that come from a loose body.
  static std::atomic<uint32_t> last{0};
  for (;;) {
    if (uint32_t const number = ++last % objects::kStoreNumbers) return number;
  }
}

// Made with the thread's first store and destroyed with its last one, at whatever time that is.
using Stores = std::unordered_map<uint32_t, StoreBody*>;
__thread Stores* stores;

// Without what lies in it, for which there is room.
Node* MakeAlike(objects::Nodes& nodes, Node const& node) {
  Node* copy = nullptr;
  switch (node.kind) {
    case Node::Kind::Number: {
      auto const& number = static_cast<NumberNode const&>(node);
      copy = nodes.NewNumber(number.Digits(), number.isReal);
      break;
    }
    case Node::Kind::String: {
      auto const& string = static_cast<StringNode const&>(node);
      copy = nodes.NewString(string.Bytes(), string.isHex, string.Spelling());
      break;
    }
    case Node::Kind::Array:
      copy = nodes.NewArray(static_cast<ArrayNode const&>(node).size);
      break;
    case Node::Kind::Dictionary: {
      auto const& dictionary = static_cast<DictionaryNode const&>(node);
      // `size` counts removed places too: with a size of 5 and 2 removed there is room for 3,
      // which is what CopyTo fills when it skips the keys that are None.
      copy = nodes.NewDictionary(dictionary.size - dictionary.removed);
      break;
    }
    case Node::Kind::Stream:
      Fail(EngineError::BadObject);  // always indirect, so that nothing holds more than a reference
  }
  // CopyTo sets the parents of copied children itself, without Adopt, so that nothing else would
  // give the copy its height.
  copy->height = node.height;
  return copy;
}

// The direct objects of a thread that belong to no document. Loose() puts new ones into `current`.
struct LooseObjects : ThreadPart {
  std::unique_ptr<StoreBody> current;
  std::vector<std::unique_ptr<StoreBody>> older;  // out of numbers, but something there still lives
};

}  // namespace

// ---- Stores of a thread ---------------------------------------------------------------------------------------------

__thread StoreBody::Last StoreBody::last_;
__thread bool objects::SweepClock::isAnyDue;

uint64_t objects::SweepClock::CostOf(Value value) { return std::max(kObjectCost, SizeOf(value)); }

StoreBody::Body() : number(NewStoreNumber()) {
  if (!stores) stores = new Stores;
  stores->emplace(number, this);
}

// The map goes with the thread's last store. `last_` must be cleared as well, or a lookup by the
// same number could still answer with this body.
ObjectStore::Body::~Body() {
  stores->erase(number);
  if (stores->empty()) {
    delete stores;
    stores = nullptr;
  }
  if (last_.body == this) last_ = {};
  if (file) file->LetGo();
  // The data that a stream holds in memory are deleted one by one, here as in Destroy. Without
  // hasHeldData the walk over the entries is spared.
  for (EntryId id = 0; hasHeldData && id < entries.Count(); id++) {
    Node* const node = entries[id].isRead ? entries[id].value.AsNode() : nullptr;
    if (node && node->kind == Node::Kind::Stream) delete static_cast<StreamNode*>(node)->data;
  }
}

std::vector<StoreBody*> StoreBody::AllOfThread() {
  std::vector<StoreBody*> all;
  if (!stores) return all;
  for (auto const& [number, body] : *stores) all.push_back(body);
  return all;
}

// Remembers what it finds in `last_`. A failed search leaves that as it was.
StoreBody* StoreBody::FindOther(uint32_t number) {
  if (!stores) return nullptr;
  auto const found = stores->find(number);
  if (found == stores->end()) return nullptr;
  last_ = {number, found->second};
  return found->second;
}

StoreBody& StoreBody::Loose() {
  constexpr uint32_t kManyObjects = 1 << 20;
  auto& [current, older] = Part<LooseObjects>();
  if (!current) {
    current = std::make_unique<StoreBody>();
    current->isLoose_ = true;
  }
  // The threshold keeps sweeps rare. With a count of 5000 and 1000 objects left, the next one
  // waits until the count has passed 5000 + 4096 = 9096; with more than 4096 left it waits for as
  // many as are left.
  if (current->direct.Count() <= current->nextSweep_) return *current;
  current->nextSweep_ = current->direct.Count() + std::max<uint32_t>(4096, current->ForgetMoved());
  if (current->direct.Count() <= kManyObjects) return *current;
  // A body with more than 1048576 numbers is set aside rather than destroyed, since handles may
  // still lead to its objects. Those set aside go as soon as nothing is left in them. `current` is
  // empty after the move, so that the call below makes a new body.
  older.push_back(std::move(current));
  older.erase(std::remove_if(older.begin(), older.end(), [](auto const& body) { return !body->ForgetMoved(); }),
              older.end());
  return Loose();
}

// What has gone where it was moved to needs no forwarding any more. Answers how many objects are left.
uint32_t StoreBody::ForgetMoved() {
  // A forwarding is dropped once the store that it leads to is gone.
  return direct.Forget([](QorObj elsewhere) { return !objects::Locate(elsewhere).body; });
}

// ---- Reading --------------------------------------------------------------------------------------------------------

Value StoreBody::ReadFromFile(EntryId id) {
  // Up to 32 entries are read in a row. A longer chain gives null just as a circle does, and no
  // damage is recorded.
  constexpr int kMostSteps = 32;
  for (int i = 0; i < kMostSteps; i++) {
    if (!entries[id].isRead && !ReadOnce(id)) return {};
    Value const value = entries[id].value;
    if (value.KindOf() != Value::Kind::Reference) return value;
    id = value.AsReference();
  }
  return {};  // references in a circle
}

// False when the entry reads as null.
bool StoreBody::ReadOnce(EntryId id) {
  entries.Ask(id);
  // A repair may change the state and the position of the entry, so neither is looked at before
  // this.
  MendReferences();
  // IsThere may repair the references too. If the entry comes from the file after that, it is read
  // from the start; if it has a value in memory, that counts.
  if (!entries[id].IsFromFile()) return IsThere(id) && (entries[id].isRead || ReadOnce(id));
  // The entry of the encryption dictionary can be read without a password, since the password is
  // checked against it.
  if (IsLocked() && id != lockEntry) Fail(EngineError::PasswordNeeded);
  // Refuse adds nothing here, because Leniency takes the highest of several values. Guess lets
  // Parse relax the syntax for the few objects that IsNeeded names.
  Tolerance const tolerance(*this, IsNeeded(id) ? Damage::Guess : Damage::Refuse);
  // Parsing can itself lead to a repair, for instance while an object stream is read. The
  // comparison below notices that.
  bool const wasRepaired = facts.wasRepaired;
  Value value;
  Outcome outcome;
  if (entries[id].state == Entry::State::InFile) {
    Header header;
    outcome = ParseObjectAt(entries[id].position, header, value);
    // If the entry for object 7 leads to "9 0 obj", the value belongs to another object. It is
    // thrown away and the case handled as if nothing had been there. The generation is not
    // compared.
    if (outcome == Outcome::Good && header.number != entries[id].number) {
      parser.Discard(value);
      outcome = Outcome::NoHeader;
    }
  } else {
    outcome = ParseInObjectStream(id, value);
  }
  if (outcome == Outcome::NoHeader) {
    // After a repair, by this call or during the parsing, the entry may have another place, so
    // everything begins anew. Without one the object reads as null, provided that MeetDamage lets
    // it pass.
    if (objects::RepairAll(*this) || facts.wasRepaired != wasRepaired) return ReadOnce(id);
    MeetDamage(Damage::Accept, NameOf(id) + " is not in its place.");
    return false;
  }
  // What is refused now may be read later, more leniently.
  if (isMalformed_)
    MeetDamage(outcome == Outcome::Malformed ? Damage::Accept : Damage::Repair, NameOf(id) + " is malformed.");
  // No value is set, so the entry stays unread and the next request parses it again.
  if (outcome == Outcome::Malformed) return false;
  SetValue(id, value);
  return true;
}

void StoreBody::MendReferences() {
  if (!entries.TakeDamage() || objects::RepairAll(*this)) return;
  MeetDamage(Damage::Accept, "The cross-reference data are damaged.");
}

bool StoreBody::IsThere(EntryId id) {
  entries.Ask(id);
  if (id == found.cutOff && entries[id].IsFromFile()) MeetDamage(Damage::Accept, NameOf(id) + kIsCutOff);
  if (!entries[id].IsMissing() || !file || IsLocked()) return entries[id].IsInUse();
  bool isLost = IsLost(id);
  // isChecked limits this to once for each entry. After a repair the answer of the member IsLost
  // stands.
  if (!facts.wasRepaired && !entries[id].isChecked) {
    isLost = objects::IsLost(*this, id);
    if (isLost && objects::RepairAll(*this)) return IsThere(id);
  }
  if (isLost) MissLost(id);
  if (isLost) MeetDamage(Damage::Accept, NameOf(id) + kIsLost);
  // Not reached when MissLost or MeetDamage raises, so that the next request for a lost object
  // checks it again.
  entries[id].isChecked = true;
  return false;
}

// Without some objects no file opens, so that they are read as if syntax were relaxed.
bool StoreBody::IsNeeded(EntryId id) const {
  return id == catalogEntry || id == pagesEntry || objectStreams.IsReading(entries[id].number);
}

StoreBody::Header StoreBody::ReadHeader(std::string_view text) {
  // A failure is shown by a size of 0. "12 0 obj" gives number 12, generation 0 and size 8, the
  // offset at which the value begins. Number 0 is refused, as are numbers above INT32_MAX and
  // generations above UINT16_MAX.
  char const* const end = text.data() + text.size();
  char const* place = syntax::SkipSpace(text.data(), end);
  uint64_t number, generation;
  if (!syntax::ReadNumber(place, end, number, INT32_MAX)) return {};
  place = syntax::SkipSpace(place, end);
  if (!syntax::ReadNumber(place, end, generation, UINT16_MAX)) return {};
  place = syntax::SkipSpace(place, end);
  if (!number || !syntax::SkipWord(place, end, "obj")) return {};
  return {static_cast<uint32_t>(number), static_cast<uint16_t>(generation), static_cast<size_t>(place - text.data())};
}

StoreBody::Outcome StoreBody::Parse(std::string_view text, size_t& position, Parser::Rules rules, Value& value,
                                    bool& isTooShort) {
  // On return `position` is where the parser stopped. The second attempt has to start from the
  // same place as the first.
  size_t const start = position;
  Parser::Outcome outcome = parser.Parse(text, position, rules, value);
  // Failed attempts count towards the limit of MaySearch, since they are what can be repeated over
  // and over in a damaged file.
  if (outcome != Parser::Outcome::Good) MaySearch(position - start);
  // Stays true when the second attempt succeeds, so that ReadOnce still records the object as
  // malformed.
  isMalformed_ = outcome == Parser::Outcome::Malformed;
  if (isMalformed_ && Leniency() >= Damage::Repair) {
    position = start;
    rules.takesOddNumbers = true;
    rules.isRelaxed = Leniency() >= Damage::Guess;
    outcome = parser.Parse(text, position, rules, value);
  }
  // A text that is too short also comes back as Malformed, so a caller that can supply more must
  // look at this first.
  isTooShort = outcome == Parser::Outcome::TooShort;
  return outcome == Parser::Outcome::Good ? Outcome::Good : Outcome::Malformed;
}

StoreBody::Outcome StoreBody::ParseObjectAt(uint64_t position, Header& header, Value& value) {
  bool isReferenceStream = false;  // whose strings are never encrypted
  // The view grows from 2048 bytes to 8192, 32768 and so on until the object fits. Each round
  // parses from the header again, because a view is valid only until the next read.
  for (size_t count = kFirstView;; count *= 4) {
    std::string_view text = file->View(position, count);
    Parser::Rules rules;
    rules.isWhole = position + text.size() >= file->Size();
    // Once the limit is used up, the first 2048 bytes are taken for the whole, so that the parser
    // cannot ask for more and the loop ends.
    if (!MaySearch(0)) {
      text = text.substr(0, kFirstView);
      rules.isWhole = true;
    }
    header = ReadHeader(text);
    if (!header.size) return Outcome::NoHeader;
    // The strings of the encryption dictionary are not encrypted. It is recognized by its number,
    // since this method does not know which entry it reads for.
    if (encryption && !isReferenceStream && (lockEntry == kNoEntry || entries[lockEntry].number != header.number)) {
      rules.encryption = encryption.get();
      rules.number = header.number;
      rules.generation = header.generation;
    }
    size_t end = header.size;
    bool isTooShort;
    Outcome const outcome = Parse(text, end, rules, value, isTooShort);
    if (isTooShort) continue;
    header.end = position + end;
    Node* const node = outcome == Outcome::Good ? value.AsNode() : nullptr;
    if (!node || node->kind != Node::Kind::Dictionary) return outcome;

    // Is it a stream?
    char const* const last = text.data() + text.size();
    char const* place = syntax::SkipSpace(text.data() + end, last);
    constexpr std::string_view kKeyword = "stream\r\n";
    // With fewer than 16 bytes left in the view, "stream" or the line end behind it might be cut
    // off. The dictionary is then parsed again in a larger view.
    if (!rules.isWhole && static_cast<size_t>(last - place) < 2 * kKeyword.size()) {
      parser.Discard(value);
      continue;
    }
    if (!syntax::SkipWord(place, last, "stream")) return outcome;
    Value const* const type = objects::Nodes::Find(*static_cast<DictionaryNode*>(node), Names::Type);
    // Only the parsed dictionary shows that this is a cross-reference stream, and by then its
    // strings have been decrypted wrongly. It is parsed once more without encryption. Dividing by
    // 4 cancels the step of the loop, so that the view keeps its size.
    if (rules.encryption && type && *type == Value::Name(Names::XRef)) {
      parser.Discard(value);
      isReferenceStream = true;
      count /= 4;
      continue;
    }
    while (place < last && *place == ' ') place++;
    // Spaces, then "\r\n", "\n" or a single "\r" are passed over. The data begin right behind
    // them; SizeInFile finds out where they end.
    if (place < last && *place == '\r') place++;
    if (place < last && *place == '\n') place++;
    StreamNode* const stream = nodes.NewStream(static_cast<DictionaryNode*>(node));
    stream->position = position + (place - text.data());
    value = Value(stream);
    return outcome;
  }
}

StoreBody::Outcome StoreBody::ParseInObjectStream(EntryId id, Value& value) {
  // One that cannot be read without itself is no reason for a repair.
  isMalformed_ = !objectStreams.Find(entries[id].stream);
  if (isMalformed_) return Outcome::Malformed;
  std::string_view const text = objectStreams.Text(entries[id].stream, entries[id].index, entries[id].number);
  // A null pointer means that the object is not in that stream, which ReadOnce takes as a reason
  // for a repair. An empty text is not the same.
  if (!text.data()) return Outcome::NoHeader;
  size_t position = 0;
  bool isTooShort;
  // The rules name no encryption: an object stream is encrypted as a whole, and the strings in it
  // not once more.
  return Parse(text, position, {}, value, isTooShort);
}

Value StoreBody::ParseSaved(EntryId id) {
  // Parses the file's state of an object that has changed since, from the place that NoteChange
  // left in the entry. The entry itself is not touched, and the nodes are new ones for the caller
  // to dispose of. Null means that there is no such state or that it cannot be read.
  if (entries[id].state != Entry::State::Changed || !entries[id].wasSaved || !file) return {};
  Value value;
  Header header;
  Outcome const outcome =
      entries[id].wasPacked ? ParseInObjectStream(id, value) : ParseObjectAt(entries[id].position, header, value);
  if (outcome == Outcome::Good && (entries[id].wasPacked || header.number == entries[id].number)) return value;
  parser.Discard(value);
  return {};
}

bool StoreBody::MaySearch(uint64_t bytes) {
  // The sum is kept for the life of the store, so that many damaged objects together cannot make
  // it read the file without end. A file of 1000000 bytes allows 33554432 + 8000000 = 41554432
  // bytes. A call with 0 just asks.
  searched_ += bytes;
  return searched_ <= (uint64_t{1} << 25) + 8 * file->Size();
}

std::string StoreBody::NameOf(EntryId id) const {
  if (id == kNoEntry) return "An object";
  return id ? "Object " + std::to_string(entries[id].number) : "The trailer";
}

Damage StoreBody::Leniency() const {
  // Refuse cannot be softened, neither by a Tolerance nor by the switches of the thread. In other
  // cases the most lenient value counts.
  if (damage == Damage::Refuse) return damage;
  return std::max({damage, tolerated, IsThreadStarted() ? Part<Switches>().damage : Damage::Repair});
}

void StoreBody::Record(EngineError error, std::string text) {
  constexpr size_t kMostErrors = 1000;
  if (errors.size() < kMostErrors) errors.push_back({error, std::move(text)});
}

// `needed` is the least leniency with which reading goes on. The damage is recorded even when an
// error follows, but each text once.
void StoreBody::MeetDamage(Damage needed, std::string text) {
  if (recorded_.insert(text).second) Record(EngineError::Damaged, text);
  if (Leniency() >= needed) return;
  // Added after recording, so the list has the text without it. Under Refuse the hint would be
  // wrong, since Leniency ignores the switch there.
  if (Leniency() == Damage::Repair) text += kSuppressErrors;
  Fail(EngineError::Damaged, std::move(text));
}

void StoreBody::MissLost(EntryId id) {
  // Looks at `damage` and not at Leniency, so that a Tolerance in force does not let a lost object
  // pass unnoticed.
  if (!missesLost || id == kNoEntry || damage == Damage::Accept || !(IsLost(id) || id == found.cutOff)) return;
  Fail(EngineError::Damaged, NameOf(id) + (IsLost(id) ? kIsLost : kIsCutOff) + kSuppressErrors);
}

// Raises whatever the leniency is; the decision whether to call it lies with the caller.
void StoreBody::MissData(EntryId id) {
  std::string text = NameOf(id) + " has data that something has overwritten.";
  if (recorded_.insert(text).second) Record(EngineError::Damaged, text);
  Fail(EngineError::Damaged, std::move(text) + kSuppressErrors);
}

void StoreBody::MissPieces() {
  if (damage == Damage::Accept) return;
  auto const miss = [](bool isMissing, char const* what) {
    if (isMissing) Fail(EngineError::Damaged, std::string(what) + kSuppressErrors);
  };
  miss(facts.isGarbled, "Its data are spoilt: some program took the file for text.");
  miss(facts.hasGap, "A piece of the file is missing.");
  miss(facts.lacksChanges, kLacksChanges);
}

// ---- The end of a stream's data -------------------------------------------------------------------------------------

uint64_t StoreBody::SizeInFile(StreamNode const& stream) {
  if (stream.size != objects::kUnknownSize) return stream.size;
  Tolerance const tolerance(*this, Damage::Accept);  // the data show their end in any case
  Value const length = Look(*stream.dictionary, Names::Length);
  uint64_t size = objects::kUnknownSize;
  if (length.KindOf() == Value::Kind::Integer && length.AsInteger() >= 0) {
    // A negative length, or one of another type, leaves the size unknown, and the end is then
    // searched for.
    size = static_cast<uint32_t>(length.AsInteger());
  } else if (Node* const node = length.AsNode(); node && node->kind == Node::Kind::Number) {
    double const number = syntax::NumberFromDigits(static_cast<NumberNode*>(node)->Digits());
    // Below 1e15 a double still holds every whole number exactly, and the cast cannot overflow.
    // NaN fails both comparisons.
    if (number >= 0 && number < 1e15) size = static_cast<uint64_t>(number);
  }
  // Compared by subtraction, because position + size could wrap around. In a file of 1000 bytes a
  // stream at 800 with a length of 300 fails, since 800 > 700.
  bool const isInFile = size <= file->Size() && stream.position <= file->Size() - size;
  if (!isInFile || !IsEndOfStream(stream.position + size)) {
    MeetDamage(Damage::Repair, NameOf(stream.isRoot ? stream.id : kNoEntry) + " does not end where it should.");
    size = FindEndOfStream(stream.position);
  }
  // Kept in the stream, so that the end is searched for once. If MeetDamage raises, the size stays
  // unknown.
  return stream.size = size;
}

bool StoreBody::IsEndOfStream(uint64_t position) {
  std::string_view const text = file->View(position, 32);
  char const* const end = text.data() + text.size();
  char const* place = text.data();
  while (place < end && syntax::IsSpace(*place)) place++;
  return syntax::SkipWord(place, end, "endstream") || syntax::SkipWord(place, end, "endobj");
}

uint64_t StoreBody::FindEndOfStream(uint64_t position) {
  uint64_t const end = FindEndWord(position);
  // Without an end word the data reach to the end of the file. A position behind that gives 0
  // rather than a wrapped difference.
  if (end == file->Size()) return position < end ? end - position : 0;
  // The end of the line before it is not data.
  size_t const count = static_cast<size_t>(std::min<uint64_t>(end - position, 2));
  std::string_view const before = file->View(end - count, 2).substr(0, count);
  if (before == "\r\n") return end - 2 - position;
  bool const hasLineEnd = count && (before.back() == '\n' || before.back() == '\r');
  return end - hasLineEnd - position;
}

uint64_t StoreBody::FindEndWord(uint64_t position) {
  constexpr size_t kLongestWord = 16;
  uint64_t const size = file->Size();
  uint64_t found = size;
  for (uint64_t from = position; from < size;) {
    // If the last search went from 1000 to a word at 5000, one from 3000 must end there too. This
    // saves reading the same bytes for each of many streams.
    if (from >= lastSearch_.from && from <= lastSearch_.found) {
      found = lastSearch_.found;
      break;
    }
    std::string_view const text = file->View(from, 4096);
    if (text.empty()) break;
    size_t at = text.find("end");
    for (; at != std::string_view::npos; at = text.find("end", at + 1)) {
      std::string_view const word = text.substr(at);
      if (word.substr(0, 9) == "endstream") break;
      // "endstream" counts wherever it stands, but "endobj" needs white space before it, as it is
      // the weaker sign of an end.
      if (word.substr(0, 6) == "endobj" && at && syntax::IsSpace(text[at - 1])) break;
    }
    if (at != std::string_view::npos) {
      found = from + at;
      break;
    }
    if (from + text.size() >= size || !MaySearch(text.size())) break;
    // Neighbouring views overlap by 16 bytes, so that a word across their border is seen whole in
    // the second one.
    from += text.size() - kLongestWord;
  }
  lastSearch_ = {position, found};
  return found;
}

// ---- Handing out ----------------------------------------------------------------------------------------------------

QorObj StoreBody::HandOut(Value value) {
  using objects::HandleKind;
  using objects::MakeHandle;
  // Numbers, names and the like lie in the handle itself. 0 frees them from the loose body they
  // came from, which may be gone before them.
  uint32_t const store = isLoose_ ? 0 : number;
  switch (value.KindOf()) {
    case Value::Kind::Integer:
      return MakeHandle(HandleKind::Integer, store, static_cast<uint32_t>(value.AsInteger()));
    case Value::Kind::Name:
      return MakeHandle(HandleKind::Name, store, static_cast<uint32_t>(value.AsName()));
    case Value::Kind::Boolean:
      return MakeHandle(HandleKind::Other, store, value.AsBoolean() ? objects::kTrue : objects::kFalse);
    case Value::Kind::Real:
      return MakeHandle(HandleKind::Other, store, value.AsReal().Code());
    case Value::Kind::Reference:
      return HandOut(value.AsReference());
    case Value::Kind::Node:
      if (value.IsNull()) return {};
  }
  Node* const node = value.AsNode();
  // The id of a root is its entry; that of other nodes is a number in `direct`. The two must not
  // be confused, and isRoot tells them apart.
  if (node->isRoot) return HandOut(node->id);
  if (!node->id) {
    node->id = direct.Add(node);
    // A node with a parent goes with its container. One without is held by nobody but its handles,
    // so it counts towards the next sweep.
    if (!node->parent) sweeps.NoteMade(objects::SweepClock::kObjectCost);
  }
  // Here the real number is used even for a loose body, because the object must be found through
  // its store.
  return MakeHandle(HandleKind::Object, number, objects::kDirect | node->id);
}

// ---- Changing -------------------------------------------------------------------------------------------------------

void StoreBody::NoteChange(EntryId id) {
  if (entries[id].isRead) objects::KeepPlace(*this, entries[id].value);
  // Room for two, since the trailer may join the list as well when the entry is emptyInfo.
  if (!entries[id].isListed) changes.MakeRoom(2);
  changes.Note();
  if (id == emptyInfo) {
    emptyInfo = kNoEntry;
    NoteChange(EntryId{0});  // the trailer names it from now on
  }
  Entry& entry = entries[id];
  if (entry.isWatched) {
    entry.isWatched = false;
    changes.log.Add(id);
  }
  // Must come before the state is set to Changed, as IsFromFile goes by the state. ParseSaved
  // needs both flags to find the older version in the file.
  entry.wasSaved = entry.wasSaved || entry.IsFromFile();
  if (entry.IsFromFile()) {
    entry.wasPacked = entry.state == Entry::State::InObjectStream;
    entry.hasSetValue = false;
  }
  // A destroyed entry stays Gone; noting a change does not bring it back.
  if (entry.state != Entry::State::Gone) entry.state = Entry::State::Changed;
  if (entry.isListed) return;
  entry.isListed = true;
  changes.Add(id);
}

void StoreBody::Forget(EntryId id) {
  Entry& entry = entries[id];
  // The entry is emptied first, so that it never points to nodes that are being freed.
  Destroy(std::exchange(entry.value, {}));
  entry.state = Entry::State::Gone;
  entry.isListed = false;
  if (entry.isWatched) changes.log.Add(id);  // its copies are copies of nothing now
  entry.isWatched = false;
}

// The change belongs to the indirect object at the top of the containers. If the top is not one,
// the value is in no object yet, and no entry is marked.
void StoreBody::NoteChange(Node const& node) {
  Node const* root = &node;
  while (root->parent) root = root->parent;
  if (!root->isRoot) {
    changes.NoteLoose();
  } else {
    NoteChange(EntryId{root->id});
  }
}

// Leaves the new entry out of the list of changes; AddObject puts it there.
EntryId StoreBody::MakeObject(Value value) {
  EntryId const id = entries.AddNew();
  entries[id].isNew = true;
  entries[id].isSpare = makesSpares;
  entries[id].state = Entry::State::Changed;
  SetValue(id, value);
  if (isTemporary || makesSpares) sweeps.NoteMade(objects::SweepClock::CostOf(value));
  return id;
}

EntryId StoreBody::AddObject(Value value) {
  EntryId const id = MakeObject(value);
  NoteChange(id);
  return id;
}

// Every value of an entry has to be set in this way: HandOut and NoteChange rely on the root's id
// being its entry.
void StoreBody::SetValue(EntryId id, Value value) {
  entries[id].value = value;
  entries[id].isRead = true;
  if (Node* const node = value.AsNode()) {
    node->isRoot = true;
    node->id = id;
  }
}

void StoreBody::Adopt(Node& container, Value value) {
  Node* node = value.AsNode();
  if (!node) return;
  node->parent = &container;
  // Each container must be higher than what it holds. If a node of height 2 enters an array of
  // height 1, the array gets 3, and its own container 4 unless it is that high already. The walk
  // stops at the first one that is high enough. Removing a value does not lower the heights.
  for (Node* above = &container; above && above->height <= node->height; above = above->parent) {
    above->height = node->height + 1;
    node = above;
  }
}

void StoreBody::Put(DictionaryNode& dictionary, Atom key, Value value) {
  key = TakeIn(key);
  // Comes before the change itself, while the old state is still whole.
  NoteChange(dictionary);
  if (Value* const place = objects::Nodes::Find(dictionary, key)) {
    Value const old = *place;
    *place = value;
    LetGo(old);
  } else {
    nodes.Add(dictionary, key, value);
  }
  Adopt(dictionary, value);
}

void StoreBody::Remove(DictionaryNode& dictionary, Atom key) {
  Value const* const old = objects::Nodes::Find(dictionary, key);
  // An entry with the value null means the same as none, so taking it away changes nothing.
  if (old && !old->IsNull()) NoteChange(dictionary);
  LetGo(objects::Nodes::Remove(dictionary, key));
}

void StoreBody::LetGo(Value value) {
  Node* const node = value.AsNode();
  if (!node) return;
  // Somebody may have a handle of this node, so it stays alive with all that is in it, and a sweep
  // decides later. Nodes without an id are freed at once, and their children looked at one by one.
  if (node->id) {
    node->parent = nullptr;
    return sweeps.NoteMade(objects::SweepClock::kObjectCost);
  }
  objects::ForEachChild(node, [this](Value child) { LetGo(child); });
  nodes.Free(node);
}

// Unlike LetGo, frees the nodes even if there are handles of them; their numbers are taken out of
// `direct`.
void StoreBody::Destroy(Value value) {
  Node* const node = value.AsNode();
  if (!node) return;
  if (node->id && !node->isRoot) {
    direct.Remove(node->id);
    if (!movedHashes.empty()) movedHashes.erase(node->id);
  }
  objects::ForEachChild(node, [this](Value child) { Destroy(child); });
  if (node->kind == Node::Kind::Stream) delete static_cast<StreamNode*>(node)->data;
  nodes.Free(node);
}

Value StoreBody::CopyTo(StoreBody& target, Value value, Handles handles) {
  // A reference is an entry of this store and would mean some other object in the target.
  if (value.KindOf() == Value::Kind::Reference && &target != this) return {};
  Node* const node = value.AsNode();
  if (!node) return target.TakeIn(value);
  // There may be no memory for all of it.
  auto const destroy = [&target](Node* unfinished) { target.Destroy(Value(unfinished)); };
  std::unique_ptr<Node, decltype(destroy)> copy(MakeAlike(target.nodes, *node), destroy);
  auto const copyChild = [&](Value child) {
    Value const moved = CopyTo(target, child, handles);
    if (Node* const inner = moved.AsNode()) inner->parent = copy.get();
    return moved;
  };
  if (node->kind == Node::Kind::Array) {
    auto& array = static_cast<ArrayNode&>(*copy);
    for (Value const item : static_cast<ArrayNode const&>(*node)) {
      Value const moved = copyChild(item);
      // The size grows when the item is finished, so that `destroy` meets complete items alone if
      // a later one fails.
      array.items[array.size++] = moved;
    }
  } else if (node->kind == Node::Kind::Dictionary) {
    auto const& dictionary = static_cast<DictionaryNode const&>(*node);
    for (uint32_t i = 0; i < dictionary.size; i++) {
      if (dictionary.Keys()[i] == Atom::None) continue;
      Atom const key = target.TakeIn(dictionary.Keys()[i]);
      Value const moved = copyChild(dictionary.values[i]);
      // An array keeps its nulls, so that the other items keep their index. In another store "[1 5
      // 0 R 2]" becomes "[1 null 2]", while "<< /A 5 0 R /B 2 >>" becomes "<< /B 2 >>".
      if (!moved.IsNull()) target.nodes.Add(static_cast<DictionaryNode&>(*copy), key, moved);
    }
  }
  if (handles == Handles::Move && node->id) {
    // The copy takes over the object's identity: a number of its own to which the old handles can
    // lead, the hash that it had under its old handle, and its owners.
    copy->id = target.direct.Add(copy.get());
    if (node->height) target.movedHashes[copy->id] = GetHash(HandOut(value));
    target.direct.AddOwners(copy->id, direct.OwnersOf(node->id));
  }
  return Value(copy.release());
}

Value StoreBody::MoveTo(StoreBody& target, Value value) {
  // All that can fail happens while copying, when the original is still whole. GiveUp then takes
  // it apart.
  Value const copy = CopyTo(target, value, Handles::Move);
  if (Node* const node = value.AsNode()) GiveUp(*node, target, *copy.AsNode());
  return copy;
}

// The node lives on as its copy. This cannot fail.
void StoreBody::GiveUp(Node& node, StoreBody& target, Node const& copy) {
  // Without an id there is no handle that would have to find the copy.
  if (node.id) {
    direct.Forward(node.id,
                   objects::MakeHandle(objects::HandleKind::Object, target.number, objects::kDirect | copy.id));
  }
  // Both have the same nodes in the same order; of other values, a copy may lack some.
  Value const* moved = copy.kind == Node::Kind::Array        ? static_cast<ArrayNode const&>(copy).items
                       : copy.kind == Node::Kind::Dictionary ? static_cast<DictionaryNode const&>(copy).values
                                                             : nullptr;
  objects::ForEachChild(&node, [&](Value child) {
    // Skipping what is not a node on both sides keeps the pairs together. If "<< /A 5 0 R /B [1]
    // >>" was copied without A, the array of B still meets its copy.
    if (!child.AsNode()) return;
    while (!moved->AsNode()) moved++;
    GiveUp(*child.AsNode(), target, *(moved++)->AsNode());
  });
  // Frees this node alone: its children are gone already, and its number must stay in `direct` for
  // the forwarding.
  nodes.Free(&node);
}
