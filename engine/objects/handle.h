// What is in a QorObj: from the highest bit down its kind (2), the number of its store (30), and 32 bits that are the
// value itself, an entry, or the number of a direct object with kDirect. All zeros is null.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/api/types.h"
#include "engine/objects/value.h"

namespace objects {

enum class HandleKind : uint8_t { Object, Integer, Name, Other };  // Other: kFalse, kTrue, or a short real

inline constexpr uint32_t kFalse = ShortReal::kCodes, kTrue = kFalse + 1;

inline constexpr uint32_t kDirect = 0x80000000;
inline constexpr uint32_t kStoreNumbers = 1 << 30;

inline QorObj MakeHandle(HandleKind kind, uint32_t store, uint32_t payload) {
  QorObj handle;
  handle.value = uint64_t{static_cast<uint8_t>(kind)} << 62 | uint64_t{store} << 32 | payload;
  return handle;
}
inline HandleKind KindOf(QorObj handle) { return static_cast<HandleKind>(handle.value >> 62); }
inline uint32_t StoreOf(QorObj handle) { return static_cast<uint32_t>(handle.value >> 32) & (kStoreNumbers - 1); }
inline uint32_t PayloadOf(QorObj handle) { return static_cast<uint32_t>(handle.value); }

// The direct objects of a store that somebody has had a handle of. Their numbers count up and never come back; of those
// that are gone, almost nothing remains.
class DirectObjects {
 public:
  uint32_t Add(Node* node);
  void Remove(uint32_t id) { Replace(id, 0); }

  // The object lives on elsewhere, its handles stay live.
  void Forward(uint32_t id, QorObj handle) { Replace(id, handle.value | kIsForwarded); }

  struct Place {
    Node* node;        // null when it has gone
    QorObj elsewhere;  // where it lives on, if anywhere
  };
  Place Find(uint32_t id) const {
    uint64_t const cell = CellOf(id);
    if (!(cell & kIsForwarded)) return {reinterpret_cast<Node*>(cell & kAddress), {}};
    QorObj handle;
    handle.value = cell & ~kIsForwarded;
    return {nullptr, handle};
  }

  // Counts those who keep an object (held_object.h). An object with very many is never let go.
  void AddOwners(uint32_t id, uint32_t count);
  void RemoveOwner(uint32_t id);  // does nothing when the object has gone
  uint32_t OwnersOf(uint32_t id) const { return static_cast<uint32_t>((CellOf(id) & ~kIsForwarded) / kOwner); }
  bool HasOwned() const { return owned_; }  // any object

  // Calls the procedure with each node. It may remove any of them.
  template <class Procedure>
  void ForEach(Procedure procedure) const {
    for (uint32_t id = 1; id < next_; id++) {
      if (!groups_[id / kGroup]) {
        id |= kGroup - 1;
      } else if (Node* const node = Find(id).node) {
        procedure(node);
      }
    }
  }

  // Forgets the forwarded ones for which `isGone` is true, and answers how many objects are left.
  template <class IsGone>
  uint32_t Forget(IsGone isGone) {
    uint32_t left = 0;
    for (size_t i = 0; i < groups_.size(); i++) {
      for (uint32_t j = 0; groups_[i] && j < kGroup; j++) {
        uint32_t const id = static_cast<uint32_t>(i * kGroup + j);
        Place const place = Find(id);
        if (place.elsewhere && isGone(place.elsewhere)) {
          Remove(id);
        } else if (place.node || place.elsewhere) {
          left++;
        }
      }
    }
    return left;
  }

  uint32_t Count() const { return next_; }

 private:
  static constexpr uint32_t kGroup = 256;
  // A cell is a handle of HandleKind::Object with kIsForwarded; or the address of a node, which has 48 bits, below the
  // number of its owners.
  static constexpr uint64_t kIsForwarded = uint64_t{1} << 63, kOwner = uint64_t{1} << 48, kAddress = kOwner - 1;
  static constexpr uint32_t kMostOwners = (1 << 15) - 1;
  struct Group {
    uint32_t used = 0;
    std::array<uint64_t, kGroup> cells{};
  };
  uint64_t CellOf(uint32_t id) const {
    size_t const group = id / kGroup;
    return group < groups_.size() && groups_[group] ? groups_[group]->cells[id % kGroup] : 0;
  }
  void Replace(uint32_t id, uint64_t cell);

  std::vector<std::unique_ptr<Group>> groups_;
  uint32_t next_ = 1;
  uint32_t owned_ = 0;  // objects with an owner
};

}  // namespace objects
