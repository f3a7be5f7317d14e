#include "engine/fonts/type1_subset.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <vector>

#include "engine/fonts/encodings.h"
#include "engine/fonts/type1_cipher.h"
#include "engine/syntax/characters.h"

namespace {

constexpr std::string_view kBlanks = " \t\r\n";

// Reads PostScript as fonts have it, word by word.
class Words {
 public:
  Words(std::string_view text, size_t position) : text_(text), position_(position) {}

  size_t Position() const { return position_; }
  std::string_view Next() {
    size_t const start = std::min(text_.find_first_not_of(kBlanks, position_), text_.size());
    size_t const end = std::min(text_.find_first_of(" \t\r\n/{[", start + 1), text_.size());
    position_ = end;
    return text_.substr(start, end - start);
  }
  int NextNumber() {
    std::string_view const word = Next();
    int number = -1;
    std::from_chars(word.data(), word.data() + word.size(), number);
    return number;
  }
  // So many bytes behind the blank that follows.
  std::string_view Data(int size) {
    size_t const start = position_ + 1;
    if (size < 0 || start > text_.size() || text_.size() - start < static_cast<size_t>(size)) return {};
    position_ = start + static_cast<size_t>(size);
    return text_.substr(start, static_cast<size_t>(size));
  }

 private:
  std::string_view text_;
  size_t position_;
};

std::string Decrypted(std::string_view text, Type1Cipher::Key key) {
  Type1Cipher cipher(key);
  std::string plain(text);
  for (char& byte : plain) byte = cipher.Decrypt(byte);
  return plain;
}

// Hands out the operators of a charstring, with all numbers so far, until `take` has enough; those of two bytes from
// 256 on. `unreadBytes` as UnreadBytes tells.
template <class Take>
void ForEachOperator(std::string_view charstring, int unreadBytes, Take take) {
  std::string const program = unreadBytes < 0 ? std::string(charstring) : Decrypted(charstring, Type1Cipher::kGlyph);
  std::vector<int> numbers;
  for (size_t i = static_cast<size_t>(std::max(unreadBytes, 0)); i < program.size(); i++) {
    auto const at = [&](size_t index) { return index < program.size() ? static_cast<uint8_t>(program[index]) : 0; };
    int const byte = at(i);
    if (byte == 255) {
      numbers.push_back(static_cast<int>(uint32_t(at(i + 1)) << 24 | at(i + 2) << 16 | at(i + 3) << 8 | at(i + 4)));
      i += 4;
    } else if (byte >= 247) {
      int const size = (byte - (byte < 251 ? 247 : 251)) * 256 + at(++i) + 108;
      numbers.push_back(byte < 251 ? size : -size);
    } else if (byte >= 32) {
      numbers.push_back(byte - 139);
    } else if (!take(byte == 12 ? 256 + at(++i) : byte, numbers)) {
      return;
    }
  }
}

// Of a letter and its accent, which the standard encoding has; none for a glyph of its own.
std::vector<std::string_view> PartsOf(std::string_view charstring, int unreadBytes) {
  constexpr int kAccented = 256 + 6;
  std::vector<std::string_view> parts;
  ForEachOperator(charstring, unreadBytes, [&](int operation, std::vector<int> const& numbers) {
    if (operation != kAccented || numbers.size() < 2) return true;
    GlyphNames const& names = EncodingOf(GlyphEncoding::Standard);
    parts = {names[numbers[numbers.size() - 2] & 255], names[numbers.back() & 255]};
    return false;
  });
  return parts;
}

constexpr std::string_view kGlyphs = "/CharStrings";

// Where the part that is encrypted begins; nowhere in an odd program.
size_t StartOfPrivate(std::string_view program) {
  constexpr std::string_view kStart = "eexec";
  size_t const found = program.find(kStart);
  return found == program.npos ? found : program.find_first_not_of(kBlanks, found + kStart.size());
}

// The number of bytes that do not matter at the start of each glyph; below 0 where glyphs are not encrypted.
int UnreadBytes(std::string_view plain) {
  constexpr std::string_view kKey = "/lenIV";
  size_t const found = plain.find(kKey);
  return found < plain.find(kGlyphs) ? Words(plain, found + kKey.size()).NextNumber() : 4;
}

struct Glyph {
  std::string name;
  std::string_view charstring;
  size_t begin, end;  // of its definition
};

// Reads /A 35 RD … ND /B … end. Nothing when it is written in another way.
std::vector<Glyph> GlyphsAt(Words& words) {
  std::vector<Glyph> all;
  for (std::string_view word; word != "end";) {
    word = words.Next();
    if (word.empty()) return {};
    if (word[0] != '/' && word != "end") continue;
    size_t const begin = words.Position() - word.size();
    if (!all.empty()) all.back().end = begin;
    if (word == "end") break;
    int const size = words.NextNumber();
    words.Next();
    std::string_view const charstring = words.Data(size);
    if (charstring.empty()) return {};
    all.push_back({std::string(word.substr(1)), charstring, begin, begin});
  }
  return all;
}

// Reads /Subrs 98 array dup 0 15 RD … NP dup 1 … up to the glyphs.
std::map<int, std::string_view> SubroutinesOf(std::string_view plain) {
  std::map<int, std::string_view> all;
  Words words(plain, std::min(plain.find("/Subrs"), plain.size()));
  for (std::string_view word = words.Next(); !word.empty() && word != kGlyphs; word = words.Next()) {
    if (word != "dup") continue;
    int const number = words.NextNumber(), size = words.NextNumber();
    words.Next();
    all[number] = words.Data(size);
  }
  return all;
}

// Whether each glyph says how wide it is, or the first subroutine that it calls does, which has the numbers, too.
bool HasWidthsInReach(std::string_view plain) {
  constexpr int kCall = 10, kDivide = 256 + 12;
  int const unreadBytes = UnreadBytes(plain);
  size_t const start = plain.find(kGlyphs);
  if (start == plain.npos) return true;
  Words words(plain, start + kGlyphs.size());
  std::vector<Glyph> const glyphs = GlyphsAt(words);
  std::map<int, std::string_view> const subroutines = SubroutinesOf(plain);
  return std::all_of(glyphs.begin(), glyphs.end(), [&](Glyph const& glyph) {
    int called = -1;
    bool areApart = false;
    auto const look = [&](int operation, std::vector<int> const& numbers) {
      called = operation == kCall && !numbers.empty() ? numbers.back() : -1;
      areApart = called >= 0 && numbers.size() > 1;
      return operation == kDivide;
    };
    ForEachOperator(glyph.charstring, unreadBytes, look);
    if (areApart) return false;
    auto const subroutine = subroutines.find(called);
    if (subroutine != subroutines.end()) ForEachOperator(subroutine->second, unreadBytes, look);
    return called < 0;
  });
}

}  // namespace

bool IsPlainType1(std::string_view program) {
  size_t const start = StartOfPrivate(program);
  if (start == program.npos) return true;
  std::string_view const text = program.substr(start), first = text.substr(0, 4);
  bool const areDigits = std::all_of(first.begin(), first.end(), [](char c) { return syntax::HexDigit(c) >= 0; });
  if (areDigits) return false;
  std::string const plain = Decrypted(text, Type1Cipher::kProgram);
  return UnreadBytes(plain) >= 0 && HasWidthsInReach(plain);
}

std::string CutType1(std::string_view program, std::set<std::string> names) {
  constexpr std::string_view kEnd = "closefile";
  size_t const start = StartOfPrivate(program);
  if (start == std::string_view::npos) return {};
  std::string const plain = Decrypted(program.substr(start), Type1Cipher::kProgram);
  size_t const glyphs = plain.find(kGlyphs), end = plain.find(kEnd, std::min(glyphs, plain.size()));
  if (end == std::string::npos || plain.find(kGlyphs, glyphs + 1) < end) return {};
  int const unreadBytes = UnreadBytes(plain);

  // 98 dict dup begin /A 35 RD … ND /B … end
  Words words(plain, glyphs + kGlyphs.size());
  size_t const countAt = words.Position();
  int const count = words.NextNumber();
  size_t const countEnd = words.Position();
  std::vector<Glyph> const all = GlyphsAt(words);
  std::map<std::string_view, Glyph const*> byName;
  for (Glyph const& glyph : all) {
    if (!byName.emplace(glyph.name, &glyph).second) return {};
  }
  if (all.empty() || count < static_cast<int>(all.size())) return {};

  names.insert(".notdef");
  for (std::vector<std::string> waiting(names.begin(), names.end()); !waiting.empty();) {
    auto const glyph = byName.find(waiting.back());
    waiting.pop_back();
    if (glyph == byName.end()) continue;
    for (std::string_view const part : PartsOf(glyph->second->charstring, unreadBytes)) {
      if (names.emplace(part).second) waiting.emplace_back(part);
    }
  }
  std::string kept;
  int keptCount = 0;
  for (Glyph const& glyph : all) {
    if (!names.count(glyph.name)) continue;
    kept.append(plain, glyph.begin, glyph.end - glyph.begin);
    keptCount++;
  }

  size_t const afterEnd = std::min(end + kEnd.size() + 1, plain.size());
  size_t const first = all[0].begin, last = all.back().end;
  std::string cut = plain.substr(0, countAt) + ' ' + std::to_string(keptCount) +
                    plain.substr(countEnd, first - countEnd) + kept + plain.substr(last, afterEnd - last);
  Type1Cipher cipher(Type1Cipher::kProgram);
  for (char& byte : cut) byte = cipher.Encrypt(byte);
  return std::string(program.substr(0, start)) + cut + std::string(program.substr(start + afterEnd));
}
