// Character maps of composite fonts: from the bytes of strings to codes and CIDs.
//
//   Ref<CMap> const map = CMap::Named("90ms-RKSJ-H");    // or CMap::From(GetEntry(font, Names::Encoding))
//   FontCode const code = map->Next(string);
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "engine/api/types.h"
#include "engine/base/counted.h"
#include "engine/fonts/character_map.h"

class CMap : public Counted {
 public:
  static constexpr CountedKind kKind = CountedKind::CMap;

  static Ref<CMap> Named(std::string_view name);  // a predefined one; null for other names
  static Ref<CMap> From(QorObj nameOrStream);     // never null: what cannot be read is Identity-H

  std::string const& Name() const { return map_->Name(); }
  std::string const& Ordering() const { return map_->Ordering(); }  // of its CIDs, such as "Japan1"
  bool IsVertical() const { return map_->IsVertical(); }
  bool IsIdentity() const { return map_->IsIdentity(); }

  // Works as Font::Next.
  FontCode Next(std::string_view& string) const { return map_->Next(string); }
  // The first code that leads to the CID, as its bytes; none when there is none.
  std::optional<std::string> CodeOfCid(uint32_t cid) const { return map_->CodeOfCid(cid); }
  void ForEachCode(std::function<void(FontCode)> const& procedure) const { map_->ForEachCode(procedure); }

 private:
  explicit CMap(CharacterMap::Shared map) : Counted(kKind), map_(std::move(map)) {}

  CharacterMap::Shared const map_;
};

// What a stream or the name of a predefined map says; null for anything else.
CharacterMap::Shared ReadCharacterMap(QorObj nameOrStream);
