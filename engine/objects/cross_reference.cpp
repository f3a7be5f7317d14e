#include "engine/objects/cross_reference.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <unordered_set>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/damage.h"
#include "engine/objects/reference_lists.h"
#include "engine/objects/signed_lists.h"
#include "engine/objects/stream.h"
#include "engine/syntax/characters.h"

namespace objects {
namespace {

constexpr std::string_view kStartXref = "startxref";
constexpr int kMostTries = 1000;          // to find that word
constexpr uint64_t kBeginning = 1 << 16;  // of the file, which has been read anyway
constexpr size_t kLargestTrailer = size_t{1} << 20;

class Sections {
 public:
  explicit Sections(StoreBody& body) : body_(body), entries_(body.entries) {}

  bool Read() {
    uint64_t position;
    if (!FindNewest(position)) return false;
    body_.facts.startXref = position;
    lists_ = std::make_unique<ReferenceLists>(body_.file, body_.facts.start);
    int count = 0;
    for (bool hasMore = true; hasMore; count++) {
      // Data that lead back to themselves leave something out.
      if (!seen_.insert(position).second) return false;
      if (!ReadSection(position, hasMore)) return false;
    }
    if (HasMore(body_.end)) {
      if ((IsFinished() || HasAllChanges()) && !EndOfSignedPart(body_)) return false;
      body_.facts.lacksChanges = true;
      body_.MeetDamage(Damage::Repair, StoreBody::kLacksChanges);
    }
    if (!body_.facts.isLinearized) body_.facts.isAppendedTo = count > 1;
    ReferenceLists const& lists = *lists_;
    entries_.SetSource(std::move(lists_));
    entries_.SetSize(size_);
    if (lists.FirstFree() != kNoEntry) body_.facts.firstFree = lists.FirstFree();
    // Where changes are listed with wrong numbers, older objects would pass for the newest.
    for (uint32_t const number : lists.FirstNumbersOfChanges()) {
      if (!IsInPlace(number)) return false;
    }
    return !entries_.TakeDamage();
  }

  uint64_t FindEndBeforeRest() {
    uint64_t place = body_.file->Size();
    FindLast(kStartXref, place, place);  // which the rest ends with
    if (LeadToObjects()) place = std::min(place, kBeginning);
    for (int i = 0; i < kMostTries && FindLast(kStartXref, place, place); i++) {
      uint64_t end = place, position;
      bool const leadsToList = ReadStartXref(end, position) && IsSection(body_.facts.start + position);
      // Changes begin with an object or a list, other files with a header.
      if (leadsToList && !HasMore(end) && !IsSection(end)) return IsFollowed(position, end) ? 0 : end;
    }
    return 0;
  }

  // What the lists at these places tell, whatever leads there.
  void ReadFound(std::vector<uint64_t> const& places, EntryTable& known) {
    lists_ = std::make_unique<ReferenceLists>(body_.file, body_.facts.start);
    for (auto place = places.rbegin(); place != places.rend() && body_.MaySearch(0); ++place) {
      Attempt([&] {
        lists_->BeginSection();
        DictionaryNode* const trailer = ReadSectionAt(*place);
        if (trailer) body_.parser.Discard(Value(trailer));
      });
    }
    uint32_t const most = MostEntries();
    known.Reserve(std::clamp<uint32_t>(lists_->End(), 2, most), most);
    known.SetSource(std::move(lists_));
    known.AskForAll();
  }

 private:
  // Of the newest state of the file that is complete. Behind it may lie what a save has not finished, however much
  // that is.
  bool FindNewest(uint64_t& position) {
    uint64_t const size = body_.file->Size();
    uint64_t place = size;
    for (int i = 0; i < kMostTries && FindLast(kStartXref, place, place); i++) {
      body_.end = place;
      bool const hasNumber = ReadStartXref(body_.end, position);
      bool const isCut = body_.end == size;
      bool const isThere = hasNumber && IsSection(body_.facts.start + position);
      // Files that one program has linearized begin alike: behind this one, another one's word leads into both.
      uint64_t const firstEnd = body_.linearizedEnd;
      bool const mayBeOfAnother = place > firstEnd && body_.facts.start + position < firstEnd;
      if (isThere && !mayBeOfAnother) return true;
      // Offsets count from the header, or from the first byte.
      if (hasNumber && !isThere && body_.facts.start && IsSection(position)) {
        body_.facts.start = 0;
        return true;
      }
      // The first part of a linearized file ends with 0.
      if (!isThere && (isCut || (hasNumber && !position))) continue;
      // It can be the end of another file that lies within what was not finished. Else this is the newest state, and it
      // is damaged: an older one would lack something.
      bool const isOfAnother = FindLast("%PDF-", place, place) && IsSection(place + position);
      if (!isOfAnother || place <= body_.facts.start) return isThere;
      if (!IsStartOfData(place)) {  // a whole one behind this one: the last one counts, and nothing of the others
        ReadFileHeader(body_, place);
        return true;
      }
    }
    return false;
  }

  // Moves from the word behind the number there.
  bool ReadStartXref(uint64_t& place, uint64_t& position) {
    place += kStartXref.size();
    std::string_view const text = body_.file->View(place, 64);
    char const* const end = text.data() + text.size();
    char const* next = syntax::SkipSpace(text.data(), end);
    bool const hasNumber = syntax::ReadNumber(next, end, position, body_.file->Size());
    place += next - text.data();
    return hasNumber;
  }

  // Whether the first objects of the file lie where the lists say: those at its beginning, or one more if they are few,
  // as where it begins with a scan.
  bool LeadToObjects() {
    constexpr uint32_t kKnown = 1024;
    constexpr int kFew = 8;
    uint32_t next = 0;
    uint64_t nearest = UINT64_MAX;
    int count = 0;
    for (uint32_t number = 1; number < kKnown; number++) {
      EntryId const id = entries_.Find(number);
      if (id == kNoEntry || entries_[id].state != Entry::State::InFile) continue;
      uint64_t const position = entries_[id].position;
      if (position < kBeginning && !IsInPlace(number)) return false;
      if (position < kBeginning) count++;
      if (position >= kBeginning && position < nearest) nearest = position, next = number;
    }
    return !body_.hasNoLists && (count > kFew || IsInPlace(next));
  }

  // Whether later lists behind that end go on from those at the position, or another file begins there.
  bool IsFollowed(uint64_t position, uint64_t end) {
    uint64_t place = body_.file->Size(), previous;
    if (FindLast("%PDF-", place, place) && place > end) return true;
    place = body_.file->Size();
    while (FindLast("/Prev", place, place) && place > end) {
      std::string_view const text = body_.file->View(place + 5, 64);
      char const* next = syntax::SkipSpace(text.data(), text.data() + text.size());
      if (syntax::ReadNumber(next, text.data() + text.size(), previous) && previous == position) return true;
    }
    return false;
  }

  // Whether the data of a stream or a string begin there, such as an attached file. An upload may break off anywhere.
  bool IsStartOfData(uint64_t place) {
    constexpr std::string_view kWord = "stream";
    uint64_t const from = place - std::min<uint64_t>(place, 16);
    std::string_view before = body_.file->View(from, 16).substr(0, place - from);
    while (!before.empty() && syntax::IsSpace(before.back())) before.remove_suffix(1);
    if (!before.empty() && before.back() == '(') return true;
    size_t const word = before.rfind(kWord);
    return word != before.npos && word + kWord.size() == before.size() && before.find("endstream") == before.npos;
  }

  bool IsInPlace(uint32_t number) {
    EntryId const id = entries_.Find(number);
    if (id == kNoEntry || entries_[id].state != Entry::State::InFile) return true;
    return StoreBody::ReadHeader(body_.file->View(entries_[id].position, 64)).number == number;
  }

  // Whether objects follow the state that ends there.
  bool HasMore(uint64_t end) {
    std::string_view text = body_.file->View(end, 4096);
    while (!text.empty() && syntax::IsSpace(text.front())) text.remove_prefix(1);
    if (text.substr(0, 5) == "%%EOF") text.remove_prefix(5);
    return StoreBody::ReadHeader(text).size;
  }

  // Whether they were saved completely, and only the word that leads there is damaged.
  bool IsFinished() {
    uint64_t place = body_.file->Size();
    return FindLast("%%EOF", place, place) && place > body_.end && !IsBefore("startxref", place);
  }

  // Whether they were saved, and only the end of their list is missing, which comes last. What lies in streams and
  // strings does not count, be it a whole file.
  bool HasAllChanges() {
    struct Reader : StoreBody {  // keeps what is read here to itself, and leaves the file open
      ~Reader() { file.reset(); }
    } other;
    other.file = body_.file;
    other.entries.Reserve(4096);
    uint64_t place = body_.end;
    for (;;) {
      std::string_view const text = body_.file->View(place, 4096);
      char const* const end = text.data() + text.size();
      char const* next = syntax::SkipSpace(text.data(), end);
      place += next - text.data();
      if (syntax::SkipWord(next, end, "xref")) return true;
      StoreBody::Header header;
      Value value;
      if (other.ParseObjectAt(place, header, value) != StoreBody::Outcome::Good) return false;
      place = header.end;
      if (Node* const node = value.AsNode(); node && node->kind == Node::Kind::Stream) {
        auto const& stream = static_cast<StreamNode const&>(*node);
        if (Entry(*stream.dictionary, Names::Type) == Value::Name(Names::XRef)) return true;
        Value const length = Entry(*stream.dictionary, Names::Length);
        bool const isKnown = length.KindOf() == Value::Kind::Integer && length.AsInteger() >= 0;
        place = stream.position + (isKnown ? length.AsInteger() : other.FindEndOfStream(stream.position));
        if (place > body_.file->Size() || !body_.IsEndOfStream(place)) return false;
      }
      other.parser.Discard(value);
      if (!SkipEndOfObject(place)) return false;
    }
  }

  bool SkipEndOfObject(uint64_t& place) {
    std::string_view const text = body_.file->View(place, 4096);
    char const* const end = text.data() + text.size();
    char const* next = syntax::SkipSpace(text.data(), end);
    if (syntax::SkipWord(next, end, "endstream")) next = syntax::SkipSpace(next, end);
    bool const isThere = syntax::SkipWord(next, end, "endobj");
    place += next - text.data();
    return isThere;
  }

  // Whether the word stands shortly before the place.
  bool IsBefore(std::string_view word, uint64_t place) {
    constexpr size_t kMost = 32;
    uint64_t const from = place - std::min<uint64_t>(place, kMost);
    return body_.file->View(from, kMost).substr(0, place - from).find(word) != std::string_view::npos;
  }

  // The last place of the word that lies before the given one.
  bool FindLast(std::string_view word, uint64_t before, uint64_t& place) {
    constexpr size_t kPiece = 4096;
    while (before) {
      uint64_t const from = before - std::min<uint64_t>(before, kPiece);
      std::string_view const text = body_.file->View(from, kPiece).substr(0, before - from);
      size_t end = text.size();
      while (void const* const found = memrchr(text.data(), word[0], end)) {
        end = static_cast<char const*>(found) - text.data();
        if (text.substr(end, word.size()) != word) continue;
        place = from + end;
        return true;
      }
      if (!from) break;
      before = from + word.size() - 1;  // it may lie across
    }
    return false;
  }

  // What leads there may be damaged, and lead to any object.
  bool IsSection(uint64_t place) {
    std::string_view const text = body_.file->View(place, 4096).substr(0, 4096);
    char const* const end = text.data() + text.size();
    char const* next = syntax::SkipSpace(text.data(), end);
    if (syntax::SkipWord(next, end, "xref")) return true;
    if (!StoreBody::ReadHeader(text).size) return false;
    size_t const last = std::min(text.find("stream"), text.find("endobj"));
    return last == std::string_view::npos || text.substr(0, last).find("/XRef") != std::string_view::npos;
  }

  // Answers its trailer, or null.
  DictionaryNode* ReadSectionAt(uint64_t place) {
    std::string_view const text = body_.file->View(place, 64);
    char const* const end = text.data() + text.size();
    char const* next = syntax::SkipSpace(text.data(), end);
    isTable_ = syntax::SkipWord(next, end, "xref");
    return isTable_ ? ReadTable(place + (next - text.data())) : ReadStream(place);
  }

  bool ReadSection(uint64_t& position, bool& hasMore) {
    lists_->BeginSection();
    DictionaryNode* const trailer = ReadSectionAt(body_.facts.start + position);
    if (!trailer) return false;
    if (seen_.size() == 1) body_.facts.hasReferenceStream = !isTable_;  // the newest

    Value const size = Entry(*trailer, Names::Size);
    if (size.KindOf() == Value::Kind::Integer)
      size_ = std::max(size_, static_cast<uint32_t>(std::max(0, size.AsInteger())));
    position = PositionIn(*trailer, Names::Prev).value_or(0);
    hasMore = position > 0;
    if (HasCatalog()) {
      body_.parser.Discard(Value(trailer));  // what a newer one leaves out is gone
    } else {
      AddToTrailer(body_, trailer);
    }
    return true;
  }

  bool HasCatalog() {
    objects::Entry const& entry = entries_[0];
    return entry.isRead && Nodes::Find(static_cast<DictionaryNode const&>(*entry.value.AsNode()), Names::Root);
  }

  static Value Entry(DictionaryNode const& dictionary, Atom key) {
    Value const* const place = Nodes::Find(dictionary, key);
    return place ? *place : Value();
  }

  static std::optional<uint64_t> PositionIn(DictionaryNode const& trailer, Atom key) {
    Value const position = Entry(trailer, key);
    if (position.KindOf() == Value::Kind::Integer) return std::max(0, position.AsInteger());
    Node* const node = position.AsNode();
    if (!node || node->kind != Node::Kind::Number) return {};
    constexpr double kMost = 1e15;  // beyond 2 GB, numbers are kept as they are spelled
    double const number = syntax::NumberFromDigits(static_cast<NumberNode*>(node)->Digits());
    return static_cast<uint64_t>(std::clamp(number, 0.0, kMost));
  }

  // The newest section tells how many objects there are. Needed before it is parsed, since references get entries.
  void Reserve(uint64_t place) {
    if (entries_.Count() > 1) return;
    std::string_view const text = body_.file->View(place, 4096);
    char const* const end = text.data() + text.size();
    size_t const found = text.find("/Size");
    uint64_t size = 0;
    if (found != std::string_view::npos) {
      char const* next = syntax::SkipSpace(text.data() + found + 5, end);
      syntax::ReadNumber(next, end, size, INT32_MAX);
    }
    uint32_t const most = MostEntries();
    entries_.Reserve(static_cast<uint32_t>(std::clamp<uint64_t>(size, 2, most)), most);
  }

  // A file that claims too much gets less room.
  uint32_t MostEntries() const {
    return static_cast<uint32_t>(4096 + std::min<uint64_t>(body_.file->Size() / 4, 1 << 28));
  }

  // Overlapping sections must not cost more than an honest file could.
  bool MayRead(uint64_t count) {
    records_ += count;
    return records_ <= (uint64_t{1} << 22) + body_.file->Size();
  }

  // ---- Tables -------------------------------------------------------------------------------------------------------

  struct Part {
    uint32_t first, count;
    uint64_t position;
    bool isEven;
  };

  // The trailer is looked at first, since it tells the number of objects.
  DictionaryNode* ReadTable(uint64_t place) {
    std::vector<Part> parts;
    for (;;) {
      std::string_view const text = body_.file->View(place, 64);
      char const* const end = text.data() + text.size();
      char const* next = syntax::SkipSpace(text.data(), end);
      if (syntax::SkipWord(next, end, "trailer")) {
        place += next - text.data();
        break;
      }
      uint64_t first, count;
      if (!syntax::ReadNumber(next, end, first, INT32_MAX)) return nullptr;
      next = syntax::SkipSpace(next, end);
      if (!syntax::ReadNumber(next, end, count, INT32_MAX)) return nullptr;
      next = syntax::SkipSpace(next, end);
      place += next - text.data();
      if (!MayRead(count)) return nullptr;
      parts.push_back({static_cast<uint32_t>(first), static_cast<uint32_t>(count), place, false});
      place = FindEnd(parts.back());
    }
    Reserve(place);
    DictionaryNode* const trailer = ParseDictionary(place);
    if (!trailer) return nullptr;
    if (std::optional<uint64_t> const position = PositionIn(*trailer, Names::XRefStm)) {
      // What the table calls free may lie in object streams, for those who can read them.
      AddTable(parts, ReferenceLists::Lines::InUse);
      if (seen_.insert(*position).second) {
        DictionaryNode* const more = ReadStream(body_.facts.start + *position);
        body_.parser.Discard(Value(more ? more : trailer));
        if (!more) return nullptr;
      }
    }
    AddTable(parts, ReferenceLists::Lines::All);
    return trailer;
  }

  void AddTable(std::vector<Part> const& parts, ReferenceLists::Lines lines) {
    for (Part const& part : parts) lists_->AddTable(part.first, part.count, part.position, part.isEven, lines);
  }

  // Lines have 20 bytes, except where they do not.
  uint64_t FindEnd(Part& part) {
    ReferenceLists::Line line;
    // A table that should begin with object 0 but says 1.
    if (part.first == 1 && ReferenceLists::ReadLine(body_.file->View(part.position, 64), line) && line.kind == 'f' &&
        !line.position && line.generation == UINT16_MAX) {
      part.first = 0;
    }
    constexpr size_t kLine = 20;
    uint64_t const end = part.position + uint64_t{part.count} * kLine;
    if (IsEndOfPart(end) &&
        (!part.count || (ReferenceLists::ReadLine(body_.file->View(end - kLine, kLine), line) == kLine - 2))) {
      part.isEven = true;
      return end;
    }
    uint64_t place = part.position;
    for (uint32_t i = 0; i < part.count; i++) {
      size_t const size = ReferenceLists::ReadLine(body_.file->View(place, 64), line);
      if (!size) {
        part.count = i;  // there are fewer than it said
        break;
      }
      place += size;
    }
    return place;
  }

  // Whether "trailer" or the head of another part comes next, and not one more line.
  bool IsEndOfPart(uint64_t place) {
    std::string_view const text = body_.file->View(place, 64);
    char const* const end = text.data() + text.size();
    char const* next = syntax::SkipSpace(text.data(), end);
    if (next < end && *next == 't') return true;
    uint64_t number;
    ReferenceLists::Line line;
    return syntax::ReadNumber(next, end, number) && !ReferenceLists::ReadLine(text, line);
  }

  DictionaryNode* ParseDictionary(uint64_t place) {
    for (size_t count = 4096;; count *= 4) {
      std::string_view const text = body_.file->View(place, count);
      Parser::Rules rules;
      rules.isWhole = place + text.size() >= body_.file->Size() || count > kLargestTrailer;
      size_t position = 0;
      Value value;
      Parser::Outcome outcome = body_.parser.Parse(text, position, rules, value);
      if (outcome != Parser::Outcome::Good) body_.MaySearch(text.size());
      if (outcome == Parser::Outcome::TooShort) continue;
      if (outcome == Parser::Outcome::Malformed && body_.Leniency() >= Damage::Guess && !rules.isRelaxed) {
        rules.isRelaxed = true;
        position = 0;
        outcome = body_.parser.Parse(text, position, rules, value);
      }
      if (outcome == Parser::Outcome::Malformed) return nullptr;
      return AsDictionary(value);
    }
  }

  DictionaryNode* AsDictionary(Value value) {
    Node* const node = value.AsNode();
    if (node && node->kind == Node::Kind::Dictionary) return static_cast<DictionaryNode*>(node);
    body_.parser.Discard(value);
    return nullptr;
  }

  // ---- Streams ------------------------------------------------------------------------------------------------------

  DictionaryNode* ReadStream(uint64_t place) {
    Reserve(place);
    StoreBody::Header header;
    Value value;
    if (body_.ParseObjectAt(place, header, value) != StoreBody::Outcome::Good) return nullptr;
    Node* const node = value.AsNode();
    if (!node || node->kind != Node::Kind::Stream) {
      body_.parser.Discard(value);
      return nullptr;
    }
    auto* const stream = static_cast<StreamNode*>(node);
    DictionaryNode* const dictionary = stream->dictionary;
    bool isGood = false;
    if (Entry(*dictionary, Names::Type) == Value::Name(Names::XRef)) {
      Attempt([&] {  // damaged data are as any other damage
        size_t size = 0;
        for (int64_t const width : Integers(Entry(*dictionary, Names::W))) size += std::clamp<int64_t>(width, 0, 8);
        bool isDamaged = false;
        std::optional<std::string> text =
            DecodeStructure(body_, *stream, isDamaged, size * entries_.Count(), textLeft_);
        if (!text) return;
        textLeft_ -= text->size();
        isGood = !isDamaged && ReadRecords(*dictionary, std::move(*text));
      });
    }
    dictionary->parent = nullptr;
    body_.nodes.Free(stream);
    if (isGood) return dictionary;
    body_.parser.Discard(Value(dictionary));
    return nullptr;
  }

  static std::vector<int64_t> Integers(Value value) {
    std::vector<int64_t> numbers;
    Node* const node = value.AsNode();
    if (!node || node->kind != Node::Kind::Array) return numbers;
    for (Value const item : static_cast<ArrayNode const&>(*node)) {
      numbers.push_back(item.KindOf() == Value::Kind::Integer ? item.AsInteger() : -1);
    }
    return numbers;
  }

  bool ReadRecords(DictionaryNode const& dictionary, std::string decoded) {
    std::vector<int64_t> const list = Integers(Entry(dictionary, Names::W));
    if (list.size() < 3) return false;
    int widths[3];
    size_t size = 0;
    for (int i = 0; i < 3; i++) {
      if (list[i] < 0 || list[i] > 8) return false;
      size += widths[i] = static_cast<int>(list[i]);
    }
    if (!size) return false;
    std::vector<int64_t> parts = Integers(Entry(dictionary, Names::Index));
    if (parts.empty()) {
      Value const count = Entry(dictionary, Names::Size);
      parts = {0, count.KindOf() == Value::Kind::Integer ? count.AsInteger() : -1};
    }
    auto const text = std::make_shared<std::string const>(std::move(decoded));
    uint64_t left = text->size() / size;
    if (!MayRead(left)) return false;
    size_t position = 0;
    for (size_t part = 0; part + 1 < parts.size(); part += 2) {
      if (parts[part] < 0 || parts[part + 1] < 0) return false;
      uint64_t const count = parts[part + 1];
      if (count > left) return false;
      lists_->AddRecords(static_cast<uint32_t>(parts[part]), static_cast<uint32_t>(count), text, position, widths);
      left -= count;
      position += count * size;
    }
    constexpr size_t kLineEnd = 2;  // may be counted in the length
    if (text->size() - position > kLineEnd) return false;
    // Whether the file has object streams must be known at once.
    for (size_t at = widths[0] - 1; widths[0] && at < text->size() && !body_.facts.hasObjectStreams; at += size) {
      body_.facts.hasObjectStreams = (*text)[at] == 2;
    }
    return true;
  }

  StoreBody& body_;
  EntryTable& entries_;
  std::unordered_set<uint64_t> seen_;
  uint64_t records_ = 0;
  uint32_t size_ = 0;     // the largest that a trailer tells
  bool isTable_ = false;  // the section read last
  // For the text of all streams. Nearly each record stands for an object, which takes some bytes too.
  size_t textLeft_ = (size_t{1} << 23) + 4 * body_.file->Size();
  std::unique_ptr<ReferenceLists> lists_;
};

}  // namespace

bool ReadFileHeader(StoreBody& body, uint64_t from) {
  std::string_view const text = body.file->View(from, 2048).substr(0, 2048);
  body.facts.size = body.file->Size();
  size_t const found = text.find("%PDF-");
  if (found == std::string_view::npos) return false;
  body.facts.start = from + found;
  char const* const end = text.data() + text.size();
  char const* place = text.data() + found + 5;
  uint64_t major, minor;
  if (syntax::ReadNumber(place, end, major, 99) && syntax::SkipWord(place, end, ".") &&
      syntax::ReadNumber(place, end, minor, 99)) {
    body.facts.major = static_cast<int>(major);
    body.facts.minor = static_cast<int>(minor);
  }
  body.facts.isLinearized = text.find("/Linearized", found) != std::string_view::npos;
  if (body.facts.isLinearized) {
    // Its dictionary knows how long the file was.
    size_t const length = text.find("/L ", found);
    uint64_t size = 0;
    if (length != std::string_view::npos) {
      place = syntax::SkipSpace(text.data() + length + 3, end);
      syntax::ReadNumber(place, end, size, UINT64_MAX / 16);
    }
    body.linearizedEnd = body.facts.start + size;
    body.facts.isAppendedTo = body.linearizedEnd != body.file->Size();
  }
  return true;
}

void AddToTrailer(StoreBody& body, DictionaryNode* dictionary) {
  for (Atom const key : {Names::Type, Names::W, Names::Index, Names::Filter, Names::DecodeParms, Names::Length,
                         Names::Prev, Names::XRefStm, Names::Size}) {
    body.parser.Discard(Nodes::Remove(*dictionary, key));
  }
  Entry& entry = body.entries[0];
  if (!entry.isRead) {
    entry.value = Value(dictionary);
    entry.isRead = true;
    dictionary->isRoot = true;
    dictionary->id = 0;
    return;
  }
  auto& trailer = static_cast<DictionaryNode&>(*entry.value.AsNode());
  for (uint32_t i = 0; i < dictionary->size; i++) {
    Atom const key = dictionary->Keys()[i];
    if (key == Atom::None || Nodes::Find(trailer, key)) continue;
    body.nodes.Add(trailer, key, dictionary->values[i]);
    StoreBody::Adopt(trailer, dictionary->values[i]);
    dictionary->values[i] = {};
  }
  body.parser.Discard(Value(dictionary));
}

std::vector<ListedPlace> LearnWhatIsLost(StoreBody& body, std::vector<uint64_t> const& lists) {
  EntryTable known;
  Sections(body).ReadFound(lists, known);
  std::vector<ListedPlace> places;
  for (EntryId id = 1; id < known.Count(); id++) {
    if (!known[id].IsFromFile() || !known[id].number) continue;
    EntryId const found = body.entries.FindOrAdd(known[id].number);
    Entry& entry = body.entries[found];
    entry.wasSaved = entry.wasSaved || entry.IsMissing();
    if (known[id].state == Entry::State::InFile) places.push_back({found, known[id].position});
  }
  return places;
}

bool ReadCrossReferences(StoreBody& body) {
  Tolerance const tolerance(body, Damage::Guess);
  if (Sections(body).Read()) return true;
  body.end = body.file->Size();
  return false;
}

uint64_t FindEndBeforeRest(StoreBody& body) { return Sections(body).FindEndBeforeRest(); }

}  // namespace objects
