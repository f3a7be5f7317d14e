/*
 * Adds up the bytes of the list's tables and what others hold for it, and raises MemoryLimit above
 * 512 MiB.
 */
#include "engine/render/display_list.h"

#include "engine/base/error.h"

void DisplayList::CheckSize() const {
  constexpr size_t kMostBytes = size_t{1} << 29;
  // Counts the elements in use, not the capacity reserved.
  auto const bytesOf = [](auto const& table) { return table.size() * sizeof table[0]; };
  size_t const bytes = bytesOf(items) + bytesOf(paints) + bytesOf(layers) + bytesOf(masks) + bytesOf(points) +
                       bytesOf(contourEnds) + bytesOf(glyphs) + bytesOf(owners) + bytesOf(triangles) + bytesOf(meshes) +
                       bytesOf(meshColors) + heldBytes;
  if (bytes > kMostBytes) Fail(EngineError::MemoryLimit, "the page draws too much");
}
