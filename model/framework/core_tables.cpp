/*
 * Starts and ends the engine for a thread and finds its function tables. InitializeCore publishes
 * a block of tables through threadState, FetchTables fills it and CoreTable reads from it, until
 * TerminateCore withdraws it.
 */
#include "framework/core_tables.h"

#include <pthread.h>

#include <iterator>
#include <stdexcept>
#include <string>

#include "engine/api/quillery.h"
#include "framework/exceptions.h"
#include "framework/thread_state.h"

namespace {

void const*& EntryOf(CoreThreadBlock& block, Table table) {
  size_t const number = size_t(table);
  // Numbers past the end of tables continue in extensions: if tables had 10 entries, number 12
  // would be extensions[2].
  size_t const count = std::size(block.tables);
  return number < count ? block.tables[number].table : block.extensions[number - count];
}

// Whether the engine offers all of them. Those that are missing are named in the log.
bool FetchTables(CoreThreadBlock& block) {
  bool complete = true;
  for (CoreTableOffer const& offer : kTableOffers) {
    void const*& table = EntryOf(block, offer.table);
    table = Core::GetTable(Core::MakeAtom(offer.name), offer.version);
    // The loop goes on after a gap, so that the log names each missing table.
    if (table) continue;
    LogException(std::string("The engine does not offer the table ") + offer.name);
    complete = false;
  }
  return complete;
}

}  // namespace

int32_t InitializeCore(CoreStartRecord const& record) {
  int32_t const status = VXKLInit(&record);
  if (status) return status;

  static uint32_t key = 0;
  CoreThreadBlock spare;  // enough to end the engine again when it has no memory for a block
  bool const hasBlock = VXKLInitThreadLocalData(&key, sizeof spare);
  CoreThreadBlock& block = hasBlock ? *static_cast<CoreThreadBlock*>(pthread_getspecific(key)) : spare;
  EntryOf(block, Table::Core) = VXKLGetCoreHFT();
  // Set before FetchTables runs, so that CoreTable already finds the core table.
  threadState->tables = &block;
  // FetchTables stands first in the condition because TerminateCore looks for the Quillery table
  // even when there is only the spare block.
  if (FetchTables(block) && hasBlock) return int32_t(StartupStatus::Started);
  // Also drops the pointer to the block, which must not outlive this call when it is the spare
  // one.
  TerminateCore();
  return int32_t(StartupStatus::Failed);
}

void TerminateCore() {
  if (!IsCoreStarted()) return;
  if (EntryOf(*threadState->tables, Table::Quillery)) Quillery::EndThread();
  threadState->tables = nullptr;
}

bool IsCoreStarted() { return threadState && threadState->tables; }

CoreThreadBlock& GetThreadCoreTables() {
  if (!IsCoreStarted()) throw NotInitialized();
  return *threadState->tables;
}

void const* CoreTable(Table table) { return EntryOf(GetThreadCoreTables(), table); }
