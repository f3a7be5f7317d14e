// What the text of a CMap says: which bytes make a code, and what codes mean, be it CIDs or characters.
//
//   std::shared_ptr<CharacterMap const> const map = CharacterMap::Named("Adobe-Japan1-UCS2");
//   std::u16string const text = map->TextOf(cid);
//
// It never changes, and all threads share those beside the library.
#pragma once

#include <array>
#include <bitset>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/fonts/font.h"

// The entry of a map to text that tells what glyphs alone stand for, as pairs of codes and texts: see NewToUnicode.
constexpr std::string_view kGlyphTexts = "/GlyphTexts";

class CharacterMap {
 public:
  using Shared = std::shared_ptr<CharacterMap const>;

  // One of the files beside the library, which is read once; null for other names.
  static Shared Named(std::string_view name);
  // `base` is what it adds to, and may be null. The text can name another one.
  static Shared Read(std::string_view text, Shared base = nullptr);

  std::string const& Name() const { return name_; }
  std::string const& Ordering() const { return ordering_; }  // of the CIDs, such as "Japan1"
  bool IsVertical() const { return isVertical_; }
  bool IsIdentity() const { return isIdentity_; }  // codes of two bytes, which are the CIDs

  FontCode Next(std::string_view& string) const;  // as Font::Next
  uint32_t CidOf(uint32_t code) const;
  std::optional<std::string> CodeOfCid(uint32_t cid) const;  // the first one's bytes

  // Each with its bytes, the map's own before those of its base; no more than a font can use.
  void ForEachCode(std::function<void(FontCode)> const& procedure) const;

  // Whether it says anything about text, and not that all is blank. Some fonts have maps that lead to CIDs where those
  // to text belong: then the CIDs are the characters.
  bool HasText() const;
  std::u16string TextOf(uint32_t code) const;
  // What the glyph alone stands for, where that is something else; only maps that this toolkit made say so.
  bool HasGlyphTexts() const { return !glyphTexts_.empty(); }
  std::u16string GlyphTextOf(uint32_t code) const;
  std::vector<uint32_t> CodesOfText(char16_t character) const;  // that mean it alone, without those of its base
  bool HasTextWithin(char16_t first, char16_t last) const;      // by the first character of any
  // Codes that follow each other and mean characters that do so, too, from one of these characters on.
  struct Run {
    uint32_t code, count;
    char16_t first;
  };
  std::vector<Run> RunsOfText(char16_t first, char16_t last) const;
  // Whether it says that the code has no text, and gives others that of several: some writers do so with letters that
  // join.
  bool IsSilent(uint32_t code) const { return HasSilentCodes() && GivesNothing(code); }
  bool GivesNothing(uint32_t code) const { return Find(silent_, code); }  // an empty text, not none
  bool HasSilentCodes() const { return !strings_.empty() && !silent_.empty(); }
  // Those codes, and the others with texts of so many units; nothing if there are none of the latter.
  struct SharedTexts {
    std::vector<uint32_t> silent, telling;
    std::bitset<0x10000> letters;  // that other codes mean alone
  };
  SharedTexts FindSharedTexts(size_t least) const;

 private:
  struct Space {
    int size;  // bytes
    uint32_t first, last;
    bool Contains(uint32_t code) const;  // byte by byte
  };
  struct Range {
    uint32_t first, last;
    uint32_t value;  // of the first; a character, or kString + its index
  };
  static constexpr uint32_t kString = 0x80000000;
  class Reader;

  CharacterMap() = default;
  void Finish();
  void WidenSpaces();
  static void Settle(std::vector<Range>& ranges);
  static void Join(std::vector<Range>& ranges);
  int SizeOf(uint32_t code) const;  // 0: no string has it
  static Range const* Find(std::vector<Range> const& ranges, uint32_t code);

  std::string name_, ordering_;
  bool isVertical_ = false, isIdentity_ = false;
  Shared base_;
  std::vector<Space> spaces_;
  std::array<uint8_t, 256> sizes_{};  // that codes with this first byte may have: 1 << size
  int shortest_ = 2;
  std::vector<Range> cids_, undefined_, texts_, silent_;
  std::vector<std::u16string> strings_;
  std::unordered_map<uint32_t, std::u16string> glyphTexts_;  // by code
};
