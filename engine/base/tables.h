// The engine's function tables and the frame around every function in them.
//
//   void FillObjectSlots() {
//     Fill(Qor::TypeOf, [](QorObj object) { return TypeOf(object); });
//   }
//
// The function may throw CoreError. An atom that it answers lives for ever from then on; one that it puts into a record
// or a list needs KeepAtom (atom.h). Whoever adds a FillXSlots() names it in engine/slot_fillers.inc.
#pragma once

#include <cstdint>
#include <new>
#include <type_traits>

#include "engine/api/core.h"
#include "engine/base/atom.h"
#include "engine/base/error.h"

// Hands an error to the handler that the thread's caller installed last, which throws. Without a handler the error is
// recorded, and this returns.
void ReportError(CoreError const& error);
void PushErrorHandler(CoreErrorHandler handler);
void PopErrorHandler();  // with none left, does nothing
CoreError LastError();   // reported on this thread; None before the first

// The text that callers see for a code; null for an unknown one. Valid until the thread's next error.
char const* TextForCaller(EngineError code);
// What is known of the last error besides; empty for nothing. Valid as long.
char const* DetailForCaller();

// Puts a function into a table, in the frame given.
void SetSlot(Table table, int number, void const* function);

// Puts into every declared slot a function that refuses by the slot's name. Comes before all others.
void FillMissingSlots();

void const* TableOf(Table table);
void const* FindTable(Atom name, uint32_t version);  // null when not offered
uint32_t TableVersion(void const* table);            // 0xFFFFFFFF for anything but a table

// Extension tables say on each thread when their own start has succeeded, and when it ends.
void SetTableReady(Table table, bool ready);
bool IsTableReady(void const* table);

template <class Slot, class Function>
struct Framed;

template <Table table, int number, class Result, class... Arguments, class Function>
struct Framed<Slot<table, number, Result(Arguments...)>, Function> {
  static inline Function const* function = nullptr;

  static Result Call(Arguments... arguments) {
    try {
      if constexpr (std::is_same_v<Result, Atom>) return KeepAtom((*function)(arguments...));
      return (*function)(arguments...);
    } catch (CoreError const& error) {
      ReportError(error);
    } catch (std::bad_alloc const&) {
      ReportError(CoreError(EngineError::MemoryLimit));
    }
    return Result();
  }
};

template <Table table, int number, class Result, class... Arguments, class Function>
void Fill(Slot<table, number, Result(Arguments...)>, Function function) {
  static_assert(std::is_same_v<std::invoke_result_t<Function, Arguments...>, Result>, "not the slot's result");
  using Frame = Framed<Slot<table, number, Result(Arguments...)>, Function>;
  Frame::function = new Function(function);  // lives as long as the tables
  SetSlot(table, number, reinterpret_cast<void const*>(&Frame::Call));
}
