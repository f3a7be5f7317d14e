// The contract between the object model and the engine. Every function that the engine offers stands in a table
// and is declared once, as a typed constant in the header of its table:
//
//   namespace Qor { inline constexpr Slot<Table::Qor, 2, uint32_t(QorObj)> TypeOf{}; }
//
// The object model calls the constant: Qor::TypeOf(object). The engine fills the same constant with a function
// (engine/base/tables.h), so that a wrong signature does not compile.
#pragma once

#include <cstdint>
#include <cstdlib>

// The tables in the order of the thread's block (core.h). The last three are extensions, fetched when first needed.
enum class Table : uint8_t {
  Core,
  BrioSupport,
  Quillery,
  Qor,
  RARuziv,
  ZURIdidRead,
  ZURIdidWrite,
  PDSysFont,
  PagePDEContent,
  PDSWrite,
  PDSRead,
  HXExtra,
  PDMetadata,
  BrioColorHFT,
  KXExtras = 15,
  VEZudozizur,
  DOV2OZU,
  PDFProcessor,
};
inline constexpr int kTableCount = 19;

// The calling thread's table, provided by whoever calls slots. Throws when the engine is not started there.
void const* CoreTable(Table table);

template <Table table, int number, class Signature>
struct Slot;

template <Table table, int number, class Result, class... Arguments>
struct Slot<table, number, Result(Arguments...)> {
  using Function = Result (*)(Arguments...);
  static constexpr Table kTable = table;
  static constexpr int kNumber = number;

  Result operator()(Arguments... arguments) const {
    return static_cast<Function const*>(CoreTable(table))[number](arguments...);
  }
};

// The slot of a function that never returns.
template <Table table, int number, class... Arguments>
struct NoReturnSlot : Slot<table, number, void(Arguments...)> {
  [[noreturn]] void operator()(Arguments... arguments) const {
    Slot<table, number, void(Arguments...)>::operator()(arguments...);
    std::abort();
  }
};
