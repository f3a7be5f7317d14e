/*
 * Finds where the first signed part of a file ends, then notes for each entry whether the lists
 * name it and whether its position leads to an object of its number.
 */
#include "engine/objects/signed_lists.h"

#include "engine/objects/store_body.h"
#include "engine/syntax/characters.h"

namespace objects {

uint64_t EndOfSignedPart(StoreBody& body) {
  constexpr std::string_view kKey = "/ByteRange";
  for (uint64_t place = 0; place < body.end;) {
    std::string_view const piece = body.file->View(place, 4096).substr(0, body.end - place);
    size_t const found = piece.find(kKey);
    if (found == std::string_view::npos) {
      if (piece.size() < kKey.size()) break;
      // Goes back by 9 bytes, one less than the key has, so that a key cut by the end of the piece
      // is found whole in the next one.
      place += piece.size() - kKey.size() + 1;
      continue;
    }
    place += found + kKey.size();
    std::string_view const text = body.file->View(place, 128);
    char const* const end = text.data() + text.size();
    char const* next = syntax::SkipSpace(text.data(), end);
    // With [0 100 300 50], byte 100 must be "<", and the answer is 350. Else the search goes on
    // behind this key.
    uint64_t parts[4] = {};  // of the file: where each of two begins, and its size
    bool isGood = syntax::SkipWord(next, end, "[");
    for (uint64_t& number : parts) {
      next = syntax::SkipSpace(next, end);
      isGood = isGood && syntax::ReadNumber(next, end, number, body.end);
    }
    // The signature itself lies between them, unless it is one of another file within this one.
    if (isGood && body.file->View(parts[0] + parts[1], 1).substr(0, 1) == "<") return parts[2] + parts[3];
  }
  return 0;
}

void SignedLists::Read(StoreBody& body) {
  *this = {};
  signedEnd_ = EndOfSignedPart(body);
  // With both vectors empty and no signed end, Keep refuses and Allow accepts every entry.
  if (!signedEnd_) return;
  EntryTable& entries = body.entries;
  isListed_.resize(entries.Count());
  isInPlace_.resize(entries.Count());
  auto const isInPlace = [&](Entry const& entry) {
    return entry.state == Entry::State::InFile &&
           StoreBody::ReadHeader(body.file->View(entry.position, 64)).number == entry.number;
  };
  for (EntryId id = 1; id < entries.Count(); id++) {
    isListed_[id] = entries[id].IsFromFile();
    // An object in an object stream is in place when that stream is.
    bool const isPacked = entries[id].state == Entry::State::InObjectStream;
    EntryId const place = isPacked ? entries.Find(entries[id].stream) : id;
    isInPlace_[id] = place != kNoEntry && isInPlace(entries[place]);
  }
}

}  // namespace objects
