// The operators of content: what each does, how many numbers it needs, and which kind of resource it names.
//
//   OperatorInfo const& info = OperatorNamed(token.text);
//   if (info.Does(OperatorInfo::kShowsText)) shown++;
//   if (info.resource == ResourceKind::Font) fonts.insert(info.ResourceAmong(operands)->text);
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/syntax/lexer.h"

enum class ResourceKind : uint8_t { Font, ColorSpace, Pattern, ExtGState, XObject, Shading, Properties };

struct OperatorInfo {
  enum : uint32_t {
    kSetsState = 1 << 0,  // that "q" saves, but for clips
    kSaves = 1 << 1,
    kRestores = 1 << 2,
    kSetsFill = 1 << 3,  // the color, or its space
    kSetsStroke = 1 << 4,
    kSetsSpace = 1 << 5,  // with the color: what was set for another space is gone
    kBuildsPath = 1 << 6,
    kClips = 1 << 7,
    kEndsPath = 1 << 8,  // painted or not
    kBeginsText = 1 << 9,
    kEndsText = 1 << 10,
    kMovesText = 1 << 11,  // to another line or place
    kShowsText = 1 << 12,
    kDescribesGlyph = 1 << 13,
    kIsMark = 1 << 14,  // of a single point
  };

  std::string_view name;
  int numbers = 0;  // it takes the last ones
  uint32_t does = 0;
  std::optional<ResourceKind> resource = {};  // that its last name stands for

  bool IsKnown() const { return !name.empty(); }
  bool Does(uint32_t any) const { return does & any; }

  // The operand that names a resource; null: none does.
  syntax::Token const* ResourceAmong(std::vector<syntax::Token> const& operands) const {
    if (!resource) return nullptr;
    syntax::Token const* found = nullptr;
    bool isTag = *resource == ResourceKind::Properties;  // which stands before the name
    for (syntax::Token const& operand : operands) {
      if (operand.kind == syntax::TokenKind::DictionaryStart) return nullptr;
      if (operand.kind != syntax::TokenKind::Name) continue;
      if (!isTag) found = &operand;
      isTag = false;
    }
    return found;
  }
};

// ---------------------------------------------------------------------------------------------------------------------

namespace operators {

using Info = OperatorInfo;
constexpr uint32_t kFill = Info::kSetsState | Info::kSetsFill, kStroke = Info::kSetsState | Info::kSetsStroke;

inline constexpr Info kAll[] = {
    {},  // any other
    // States
    {"q", 0, Info::kSaves},
    {"Q", 0, Info::kRestores},
    {"cm", 6, Info::kSetsState},
    {"w", 1, Info::kSetsState},
    {"J", 1, Info::kSetsState},
    {"j", 1, Info::kSetsState},
    {"M", 1, Info::kSetsState},
    {"d", 1, Info::kSetsState},
    {"ri", 0, Info::kSetsState},
    {"i", 1, Info::kSetsState},
    {"gs", 0, Info::kSetsState, ResourceKind::ExtGState},
    // Colors
    {"g", 1, kFill | Info::kSetsSpace},
    {"G", 1, kStroke | Info::kSetsSpace},
    {"rg", 3, kFill | Info::kSetsSpace},
    {"RG", 3, kStroke | Info::kSetsSpace},
    {"k", 4, kFill | Info::kSetsSpace},
    {"K", 4, kStroke | Info::kSetsSpace},
    {"cs", 0, kFill | Info::kSetsSpace, ResourceKind::ColorSpace},
    {"CS", 0, kStroke | Info::kSetsSpace, ResourceKind::ColorSpace},
    {"sc", 0, kFill, ResourceKind::Pattern},
    {"SC", 0, kStroke, ResourceKind::Pattern},
    {"scn", 0, kFill, ResourceKind::Pattern},
    {"SCN", 0, kStroke, ResourceKind::Pattern},
    // Paths
    {"m", 2, Info::kBuildsPath},
    {"l", 2, Info::kBuildsPath},
    {"c", 6, Info::kBuildsPath},
    {"v", 4, Info::kBuildsPath},
    {"y", 4, Info::kBuildsPath},
    {"re", 4, Info::kBuildsPath},
    {"h", 0, Info::kBuildsPath},
    {"S", 0, Info::kEndsPath},
    {"s", 0, Info::kEndsPath},
    {"f", 0, Info::kEndsPath},
    {"F", 0, Info::kEndsPath},
    {"f*", 0, Info::kEndsPath},
    {"B", 0, Info::kEndsPath},
    {"B*", 0, Info::kEndsPath},
    {"b", 0, Info::kEndsPath},
    {"b*", 0, Info::kEndsPath},
    {"n", 0, Info::kEndsPath},
    {"W", 0, Info::kClips},
    {"W*", 0, Info::kClips},
    // Text
    {"BT", 0, Info::kBeginsText},
    {"ET", 0, Info::kEndsText},
    {"Tc", 1, Info::kSetsState},
    {"Tw", 1, Info::kSetsState},
    {"Tz", 1, Info::kSetsState},
    {"TL", 1, Info::kSetsState},
    {"Tf", 1, Info::kSetsState, ResourceKind::Font},
    {"Tr", 1, Info::kSetsState},
    {"Ts", 1, Info::kSetsState},
    {"Td", 2, Info::kMovesText},
    {"TD", 2, Info::kMovesText | Info::kSetsState},
    {"Tm", 6, Info::kMovesText},
    {"T*", 0, Info::kMovesText},
    {"Tj", 0, Info::kShowsText},
    {"TJ", 0, Info::kShowsText},
    {"'", 0, Info::kMovesText | Info::kShowsText},
    {"\"", 2, Info::kMovesText | Info::kShowsText | Info::kSetsState},
    // Things
    {"Do", 0, 0, ResourceKind::XObject},
    {"sh", 0, 0, ResourceKind::Shading},
    {"BI", 0, 0},
    // Marked content
    {"BMC", 0, 0},
    {"BDC", 0, 0, ResourceKind::Properties},
    {"EMC", 0, 0},
    {"MP", 0, Info::kIsMark},
    {"DP", 0, Info::kIsMark, ResourceKind::Properties},
    // What older readers may not know
    {"BX", 0, 0},
    {"EX", 0, 0},
    // Type 3 glyphs
    {"d0", 0, Info::kDescribesGlyph},
    {"d1", 0, Info::kDescribesGlyph},
};

constexpr uint32_t Pack(std::string_view name) {
  if (name.size() > 3) return UINT32_MAX;
  uint32_t packed = 0;
  for (char const c : name) packed = packed << 8 | static_cast<uint8_t>(c);
  return packed;
}

// The places of all names, by a hash of them.
struct Places {
  static constexpr size_t kCount = 512;
  struct Place {
    uint32_t packed = 0;
    uint8_t index = 0;
  } places[kCount] = {};

  constexpr Places() {
    for (size_t i = 1; i < std::size(kAll); i++) {
      uint32_t const packed = Pack(kAll[i].name);
      uint32_t place = Hash(packed);
      while (places[place % kCount].packed) place++;
      places[place % kCount] = {packed, static_cast<uint8_t>(i)};
    }
  }
  constexpr uint8_t Find(uint32_t packed) const {
    for (uint32_t i = Hash(packed);; i++) {
      Place const& place = places[i % kCount];
      if (place.packed == packed || !place.packed) return place.index;
    }
  }
  static constexpr uint32_t Hash(uint32_t packed) { return packed * 0x9E3779B1 >> 23; }
};
inline constexpr Places kPlaces;

constexpr size_t IndexOf(std::string_view name) { return kPlaces.Find(Pack(name)); }

}  // namespace operators

constexpr OperatorInfo const& OperatorNamed(std::string_view name) { return operators::kAll[operators::IndexOf(name)]; }
