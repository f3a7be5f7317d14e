/*
 * Collects spelled objects, then joins their numbers and places with their texts, compresses both
 * and writes them as one stream object. The pack can then be filled anew, while its memory limit
 * counts on.
 */
#include "engine/writing/pack.h"

#include "engine/codecs/filters.h"
#include "engine/objects/whole_objects.h"

namespace objects {

bool ObjectPack::Add(uint32_t number, std::string_view text, uint64_t fileSize) {
  uint64_t const memory = PackedMemoryFor(text);
  if (memory_ + memory > MostPackedMemory(fileSize) / 2) return false;
  memory_ += memory;
  if (count_++) text_ += '\n';
  AppendNumber(number, numbers_);
  numbers_ += ' ';
  // Places count from the first text: after one of 5 bytes and its line feed, the next has 6.
  AppendNumber(text_.size(), numbers_);
  numbers_ += ' ';
  text_ += text;
  return true;
}

void ObjectPack::Write(uint32_t number, Encryption const* encryption, Output& output) {
  // Must be taken before the next line appends the texts to numbers_.
  size_t const first = numbers_.size();
  std::string data = Deflate(numbers_ += text_, level_);
  if (encryption) data = encryption->Encrypt(encryption->Entries().streams, data, number, 0);
  output.Write(std::to_string(number) + " 0 obj\n<</Type/ObjStm/N " + std::to_string(count_) + "/First " +
               std::to_string(first) + "/Filter/FlateDecode/Length " + std::to_string(data.size()) + ">>\nstream\n");
  output.Write(data);
  output.Write("\nendstream\nendobj\n");
  count_ = 0;
  numbers_.clear();
  text_.clear();
}

}  // namespace objects
