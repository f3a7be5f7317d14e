/*
 * Turns the cross-reference tables and records of a PDF file into entries, as late as possible.
 * AddTable and AddRecords just note where a list lies; Fill then reads the part for a range of
 * object numbers. That works while table lines are 20 bytes long, so that a line's place can be
 * computed. When one is not, or the lists are too many, FillAll reads everything once and clears
 * the lists, which leaves later calls nothing to do. Set takes lines and records alike for objects
 * that are free or lie directly in the file.
 */
#include "engine/objects/reference_lists.h"

#include <algorithm>
#include <cstring>

#include "engine/objects/store_body.h"
#include "engine/syntax/characters.h"

namespace objects {
namespace {

constexpr size_t kLine = 20;
constexpr size_t kLinesAtOnce = 1600;
// With more lists it is faster to go through all of them once.
constexpr size_t kMostLists = 100;

bool IsLine(char const* text) {
  return text[10] == ' ' && text[16] == ' ' && (text[17] == 'n' || text[17] == 'f') && syntax::IsSpace(text[18]) &&
         syntax::IsSpace(text[19]) && syntax::IsDigit(text[0]) && syntax::IsDigit(text[11]);
}

// Eight digits at once.
uint32_t EightDigits(char const* text) {
  // Joins neighbours, with the first digit in the lowest byte, as on a little-endian machine:
  // "12345678" becomes 12, 34, 56, 78, then 1234, 5678, then the number.
  uint64_t digits;
  std::memcpy(&digits, text, 8);
  digits = (digits & 0x0F0F0F0F0F0F0F0F) * (1 + (uint64_t{10} << 8)) >> 8;
  digits = (digits & 0x00FF00FF00FF00FF) * (1 + (uint64_t{100} << 16)) >> 16;
  return static_cast<uint32_t>((digits & 0x0000FFFF0000FFFF) * (1 + (uint64_t{10000} << 32)) >> 32);
}

uint64_t BigEndian(char const* at, char const* end, int width) {
  uint64_t number = 0;
  // Eight bytes are loaded and the surplus is shifted out: 01 02 03 with width 3 is shifted by 40
  // bits and gives 66051. The width must not be 0, as a shift by 64 is undefined; FillFromRecords
  // skips such fields. Near the end the loop below reads just the bytes of the field.
  if (end - at >= 8) {
    std::memcpy(&number, at, 8);
    return __builtin_bswap64(number) >> (64 - 8 * width);
  }
  for (int i = 0; i < width; i++) number = number << 8 | static_cast<uint8_t>(at[i]);
  return number;
}

}  // namespace

size_t ReferenceLists::ReadLine(std::string_view text, Line& line) {
  char const* const end = text.data() + text.size();
  char const* place = syntax::SkipSpace(text.data(), end);
  if (!syntax::ReadNumber(place, end, line.position, UINT64_MAX / 16)) return 0;
  place = syntax::SkipSpace(place, end);
  if (!syntax::ReadNumber(place, end, line.generation, UINT32_MAX)) return 0;
  place = syntax::SkipSpace(place, end);
  if (place == end || (*place != 'n' && *place != 'f')) return 0;
  line.kind = *place++;
  return place - text.data();
}

void ReferenceLists::AddTable(uint32_t first, uint32_t count, uint64_t position, bool isEven, Lines lines) {
  lists_.push_back({first, count, position, nullptr, {}, isEven, lines});
  // Added in 64 bits, since the sum of two 32-bit numbers could wrap, and then capped.
  end_ = static_cast<uint32_t>(std::max<uint64_t>(end_, std::min<uint64_t>(uint64_t{first} + count, INT32_MAX)));
  isEven_ = isEven_ && isEven;
}

void ReferenceLists::AddRecords(uint32_t first, uint32_t count, std::shared_ptr<std::string const> text,
                                size_t position, int const (&widths)[3]) {
  lists_.push_back({first, count, position, std::move(text), {widths[0], widths[1], widths[2]}, true, Lines::All});
  end_ = static_cast<uint32_t>(std::max<uint64_t>(end_, std::min<uint64_t>(uint64_t{first} + count, INT32_MAX)));
}

std::vector<uint32_t> ReferenceLists::FirstNumbersOfChanges() const {
  std::vector<uint32_t> numbers;
  // Number 0 heads the free list and is no object, so a list from 0 counts from 1.
  for (size_t i = 0; i < std::min(section_, kMostLists); i++) numbers.push_back(std::max(lists_[i].first, 1u));
  return numbers;
}

void ReferenceLists::Fill(EntryTable& entries, uint32_t first, uint32_t end) {
  if (!isEven_ || lists_.size() > kMostLists) return FillAll(entries);
  for (List const& list : lists_) {
    // The overlap of both ranges: 100 to 200 with a list of 100 from 150 gives 150 to 200.
    uint32_t const from = std::max(first, list.first);
    uint32_t const to = static_cast<uint32_t>(std::min<uint64_t>(end, uint64_t{list.first} + list.count));
    if (from >= to) continue;
    if (list.text) {
      FillFromRecords(entries, list, from, to);
    } else if (!FillFromTable(entries, list, from, to)) {
      isEven_ = false;
      // FillAll clears the lists that this loop runs over, so it must return at once.
      return FillAll(entries);
    }
  }
}

void ReferenceLists::FillAll(EntryTable& entries) {
  for (List const& list : lists_) {
    uint32_t const end = static_cast<uint32_t>(std::min<uint64_t>(end_, uint64_t{list.first} + list.count));
    if (list.text) {
      FillFromRecords(entries, list, list.first, end);
    } else if (!list.isEven || !FillFromTable(entries, list, list.first, end)) {
      // Begins the list anew, also where FillFromTable had set some lines before it met a bad one.
      FillFromUnevenTable(entries, list);
    }
  }
  lists_.clear();
}

// False when the lines are not where they should be.
bool ReferenceLists::FillFromTable(EntryTable& entries, List const& list, uint32_t first, uint32_t end) {
  char lines[kLinesAtOnce * kLine];
  while (first < end) {
    size_t const wanted = std::min<size_t>(end - first, kLinesAtOnce) * kLine;
    // Past the blocks that are kept, since nobody needs the table again.
    size_t const read = file_->TheFile().Read(list.position + uint64_t{first - list.first} * kLine, lines, wanted);
    for (char const* text = lines; text < lines + wanted; text += kLine, first++) {
      if (text + kLine > lines + read || !IsLine(text)) return false;
      // "0000001234" is split behind the eighth digit: 12 * 100 + 3 * 10 + 4.
      uint64_t const position = EightDigits(text) * uint64_t{100} + (text[8] - '0') * 10 + (text[9] - '0');
      uint64_t const generation = (text[11] - '0') * 10000 + (text[12] - '0') * 1000 + (text[13] - '0') * 100 +
                                  (text[14] - '0') * 10 + (text[15] - '0');
      SetLine(entries, list, first, {position, generation, text[17]});
    }
  }
  return true;
}

void ReferenceLists::FillFromUnevenTable(EntryTable& entries, List const& list) {
  constexpr size_t kLongestLine = 64;
  char lines[kLinesAtOnce * kLine];
  std::string_view text;
  uint64_t place = list.position;
  for (uint32_t i = 0; i < list.count; i++) {
    // Reads again before a line could be cut at the end of the buffer; `place` keeps pace with
    // `text`, so the new text starts at the next line.
    if (text.size() < kLongestLine) text = {lines, file_->TheFile().Read(place, lines, sizeof lines)};
    Line line;
    size_t const size = ReadLine(text, line);
    if (!size) return entries.NoteDamage();
    SetLine(entries, list, list.first + i, line);
    text.remove_prefix(size);
    place += size;
  }
}

void ReferenceLists::SetLine(EntryTable& entries, List const& list, uint32_t number, Line const& line) {
  // Set would learn a line in use at position 0 as free, so that is left out as well.
  if (list.lines == Lines::InUse && (line.kind != 'n' || !line.position)) return;
  Set(entries, list, number, line.kind == 'n', line.position, line.generation);
}

void ReferenceLists::FillFromRecords(EntryTable& entries, List const& list, uint32_t first, uint32_t end) {
  int const size = list.widths[0] + list.widths[1] + list.widths[2];
  char const* const last = list.text->data() + list.text->size();
  char const* at = list.text->data() + list.position + uint64_t{first - list.first} * size;
  for (; first < end && last - at >= size; first++) {
    // A field of width 0 keeps its default: without a kind, the record is of an object in use.
    uint64_t fields[3] = {1, 0, 0};
    for (int i = 0; i < 3; i++) {
      if (list.widths[i]) fields[i] = BigEndian(at, last, list.widths[i]);
      at += list.widths[i];
    }
    if (fields[0] > 2) continue;  // kinds of the future read as null
    if (fields[0] < 2) {
      Set(entries, list, first, fields[0] == 1, fields[1], fields[2]);
    } else if (first) {
      Entry entry;
      entry.state = Entry::State::InObjectStream;
      entry.stream = static_cast<uint32_t>(fields[1]);
      entry.index = static_cast<uint32_t>(fields[2]);
      entries.Learn(first, entry);
    }
  }
}

void ReferenceLists::Set(EntryTable& entries, List const& list, uint32_t number, bool isInUse, uint64_t position,
                         uint64_t generation) {
  if (!number) {
    if (firstFree_ == kNoEntry) firstFree_ = static_cast<uint32_t>(position);
    return;
  }
  Entry entry;
  entry.generation = static_cast<uint16_t>(std::min<uint64_t>(generation, UINT16_MAX));
  if (isInUse && position) {
    entry.state = Entry::State::InFile;
    entry.position = start_ + position;
    // Needs entry.position. Generation 0 is taken as it is, which spares a read of the file for
    // it.
    if (entry.generation) entry.generation = TrueGeneration(number, entry);
  } else {
    bool const isOldest = &list >= &lists_[0] + section_;
    if (isOldest && entries.IsFreeAnyway(number)) return;
    entry.state = Entry::State::Free;
    // In use at position 0 means nowhere; for a free line this is its first field, in PDF the
    // number of the next free object.
    entry.position = isInUse ? Entry::kNowhere : position;
  }
  entries.Learn(number, entry);
}

// A wrong one in the list would hide the object from all references.
uint16_t ReferenceLists::TrueGeneration(uint32_t number, Entry const& entry) const {
  char text[32];
  size_t const size = file_->TheFile().Read(entry.position, text, sizeof text);
  StoreBody::Header const header = StoreBody::ReadHeader({text, size});
  // The object's own header wins if the number fits: with "12 0 obj" there, a listed generation 1
  // becomes 0.
  return header.number == number ? header.generation : entry.generation;
}

}  // namespace objects
