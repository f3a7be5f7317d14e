/*
 * Holds the function tables as one array of pointers, finds tables by name and version, and keeps
 * for each thread which of them are ready. FillMissingSlots gives every slot a refusing function
 * first, and the real ones then replace these through Fill and SetSlot. A table is known to
 * callers by the address of its row, which OfferOf matches against the offers.
 */
#include "engine/base/tables.h"

#include <algorithm>
#include <iterator>

#include "declared_slots.inc"
#include "engine/base/atom.h"
#include "engine/base/mapping.h"
#include "engine/base/thread.h"

namespace {

// Far more than any table declares, so that a number from a newer caller finds a function that refuses.
constexpr int kSlotCount = 1024;

void const* tables[kTableCount][kSlotCount];

template <Table table, int number, class Result, class... Arguments>
void FillMissing(Slot<table, number, Result(Arguments...)> slot, char const* name) {
  static_assert(static_cast<int>(table) < kTableCount && number < kSlotCount);
  Fill(slot, [name](Arguments...) -> Result { Refuse(name); });
}

CoreTableOffer const* OfferOf(void const* table) {
  for (CoreTableOffer const& offer : kTableOffers) {
    if (TableOf(offer.table) == table) return &offer;
  }
  return nullptr;
}

struct ReadyTables : ThreadPart {
  bool ready[kTableCount] = {};
};

}  // namespace

// The number is not checked here; it must be below kSlotCount.
void SetSlot(Table table, int number, void const* function) { tables[static_cast<int>(table)][number] = function; }

void FillMissingSlots() {
  TouchAhead(tables, sizeof tables);
  Fill(Slot<Table::Core, 0, uint64_t()>{}, []() -> uint64_t { Refuse("an unknown function"); });
  // Takes the framed function back out of the slot just filled, which needs Table::Core to be
  // number 0. It is then copied into all slots, and the declared ones get functions with their own
  // names on top. Run later, this would wipe out real functions.
  void const* const undeclared = tables[0][0];
  for (auto& table : tables) std::fill(std::begin(table), std::end(table), undeclared);
#define SLOT(table, name) FillMissing(table::name, #table " " #name);
  DECLARED_SLOTS(SLOT)
#undef SLOT
}

void const* TableOf(Table table) { return tables[static_cast<int>(table)]; }

void const* FindTable(Atom name, uint32_t version) {
  for (CoreTableOffer const& offer : kTableOffers) {
    // An offer also serves callers who ask for an older version: with version 2 offered, 1 and 2
    // find the table and 3 gets null.
    if (AtomText(name) == offer.name) return version <= offer.version ? TableOf(offer.table) : nullptr;
  }
  return nullptr;
}

uint32_t TableVersion(void const* table) {
  CoreTableOffer const* const offer = OfferOf(table);
  return offer ? offer->version : 0xFFFFFFFF;
}

void SetTableReady(Table table, bool ready) { Part<ReadyTables>().ready[static_cast<int>(table)] = ready; }

bool IsTableReady(void const* table) {
  CoreTableOffer const* const offer = OfferOf(table);
  return offer && Part<ReadyTables>().ready[static_cast<int>(offer->table)];
}
