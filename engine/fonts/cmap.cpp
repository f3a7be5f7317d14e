#include "engine/fonts/cmap.h"

#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"

namespace {

constexpr size_t kMostBytes = 1 << 24;

CharacterMap::Shared Read(QorObj source, int depth) {
  if (TypeOf(source) == ObjectType::Name) return CharacterMap::Named(AtomText(GetName(source)));
  if (TypeOf(source) != ObjectType::Stream) return nullptr;
  constexpr int kMostDepth = 4;
  CharacterMap::Shared base;
  if (depth < kMostDepth) base = Read(GetEntry(source, Names::UseCMap), depth + 1);
  return CharacterMap::Read(ReadAll(*OpenStream(source, StreamMode::Decoded), kMostBytes), std::move(base));
}

}  // namespace

CharacterMap::Shared ReadCharacterMap(QorObj nameOrStream) {
  Tolerance const tolerance(nameOrStream, Damage::Accept);
  return Read(nameOrStream, 0);
}

Ref<CMap> CMap::Named(std::string_view name) {
  CharacterMap::Shared map = CharacterMap::Named(name);
  return map ? new CMap(std::move(map)) : nullptr;
}

Ref<CMap> CMap::From(QorObj nameOrStream) {
  CharacterMap::Shared map = ReadCharacterMap(nameOrStream);
  return map ? new CMap(std::move(map)) : Named("Identity-H");
}
