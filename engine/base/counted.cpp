/*
 * Turns 64-bit handles into objects through a table of the thread, and counts there which
 * references are callers'. An object takes a place at its first Handle() and leaves it in its
 * destructor, where the generation moves on so that old handles find nothing. Callers' references
 * are part of the object's own count too, so both have to change together.
 */
#include "engine/base/counted.h"

#include <utility>
#include <vector>

#include "engine/base/thread.h"

namespace {

// The highest bits of a handle are its place's generation, which never comes again, the lowest ones the place.
struct Place {
  Counted* object = nullptr;
  uint32_t generation = 1;
  uint32_t callers = 0;  // references that callers have
};

struct Places : ThreadPart {
  Places();
  ~Places() override;

  std::vector<Place> places{1};  // the first one stands for none
  std::vector<uint32_t> free;
};

__thread Places* current;  // objects may outlive it

Places::Places() { current = this; }

Places::~Places() {
  for (size_t i = 1; i < places.size(); i++) {
    // The count goes down before Release(): the destructor of an object that goes sets it to 0,
    // and a later decrement would wrap.
    while (places[i].callers) {  // an object that goes may take others along
      places[i].callers--;
      places[i].object->Release();
    }
  }
  current = nullptr;
}

Place* Find(uint64_t handle) {
  uint32_t const place = static_cast<uint32_t>(handle);
  if (!place || !current || place >= current->places.size()) return nullptr;
  Place& found = current->places[place];
  return found.object && found.generation == handle >> 32 ? &found : nullptr;
}

}  // namespace

Counted::~Counted() {
  if (!place_ || !current) return;
  Place& place = current->places[place_];
  place.object = nullptr;
  place.callers = 0;
  // A generation that wraps to 0 retires the place, which is then never listed as free again.
  if (++place.generation) current->free.push_back(place_);
}

uint64_t Counted::Handle() {
  if (!place_) {
    Places& places = Part<Places>();
    if (places.free.empty()) {
      // Those that go find room there without asking for memory.
      if (places.free.capacity() <= places.places.size()) places.free.reserve(2 * places.places.size() + 1);
      places.places.emplace_back();
      places.free.push_back(static_cast<uint32_t>(places.places.size() - 1));
    }
    place_ = places.free.back();
    places.free.pop_back();
    places.places[place_].object = this;
  }
  // Place 1 in generation 1 gives 0x100000001; the next object there gets 0x200000001.
  return uint64_t{current->places[place_].generation} << 32 | place_;
}

Counted* Counted::Find(uint64_t handle) {
  Place const* const place = ::Find(handle);
  return place ? place->object : nullptr;
}

bool Counted::IsHeldByCallers() const { return place_ && current && current->places[place_].callers; }

bool Counted::HasOneOwner() const {
  return references_ == 1 + (IsHeldByCallers() ? current->places[place_].callers : 0);
}

// The handle keeps its value, as place and generation stay. With 3 references here, 2 of them
// callers', and 1 on the other object, 1 and 3 remain.
void Counted::PassCallersTo(Counted& other) {
  if (!IsHeldByCallers() || !HasOneOwner() || other.place_ || other.kind_ != kind_) return;
  Place& place = current->places[place_];
  other.place_ = std::exchange(place_, 0);
  other.references_ += place.callers;
  references_ -= place.callers;
  place.object = &other;
}

void Counted::AddCallersReference(uint64_t handle) {
  if (Place* const place = ::Find(handle)) {
    place->callers++;
    place->object->Retain();
  }
}

void Counted::GiveBackCallersReference(uint64_t handle) {
  Place* const place = ::Find(handle);
  // Where callers have no reference, as with a handle that was only borrowed, the engine's own
  // ones stay untouched.
  if (!place || !place->callers) return;
  place->callers--;
  place->object->Release();
}
