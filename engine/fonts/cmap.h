// Character maps of composite fonts: from the bytes of strings to codes and CIDs, and from codes to text.
//
//   Ref<CMap> const map = CMap::Named("90ms-RKSJ-H");    // or CMap::From(GetEntry(font, Names::Encoding))
//   FontCode const code = map->Next(string);
#pragma once

#include <optional>
#include <string_view>

#include "engine/api/types.h"
#include "engine/base/counted.h"
#include "engine/fonts/font.h"

class CMap : public Counted {
 public:
  static constexpr CountedKind kKind = CountedKind::CMap;

  static Ref<CMap> Named(std::string_view name);  // a predefined one; null for other names
  static Ref<CMap> From(QorObj nameOrStream);     // never null: what cannot be read is Identity-H

  virtual std::string const& Name() const = 0;
  virtual bool IsVertical() const = 0;
  virtual bool IsIdentity() const = 0;

  // As Font::Next.
  virtual FontCode Next(std::string_view& string) const = 0;
  // The first code that leads to the CID, as its bytes; none when there is none.
  virtual std::optional<std::string> CodeOfCid(uint32_t cid) const = 0;

 protected:
  CMap() : Counted(kKind) {}
};
