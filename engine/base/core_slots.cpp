// Errors, names, tables, memory, numbers, references, and the switches of a thread.
#include <cstdlib>
#include <string_view>

#include "engine/api/brio_support.h"
#include "engine/api/core.h"
#include "engine/api/kx_extras.h"
#include "engine/api/quillery.h"
#include "engine/api/zuridid_read.h"
#include "engine/base/atom.h"
#include "engine/base/counted.h"
#include "engine/base/number.h"
#include "engine/base/switches.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"

namespace {

// None raises LastError() again, and any other code makes a new error. The report comes first;
// where it returns, the throw still ends the call.
void Raise(EngineError code) {
  CoreError const error = code == EngineError::None ? LastError() : CoreError(code);
  ReportError(error);
  throw error;  // to a caller without a handler, since this must not return
}

// The size includes the NUL: "abcdef" with a size of 4 leaves "abc". Null comes back for a missing
// buffer, a size of 0, or a code without a text; in the last case the buffer still becomes an
// empty string.
char const* WriteErrorText(EngineError code, char* buffer, uint32_t size) {
  if (!buffer || !size) return nullptr;
  char const* const found = TextForCaller(code);
  std::string_view const text = found ? found : "";
  // Callers know by the full buffer that the text was cut, so this does not spare half a character.
  size_t const length = text.copy(buffer, size - 1);
  // The copy writes no NUL itself, and length is at most size - 1, so this stays inside the
  // buffer.
  buffer[length] = 0;
  return found ? buffer : nullptr;
}

// Fills a pair of slots that set and read one switch of the thread.
template <class Set, class Get, class Value>
void FillSwitch(Set set, Get get, Value Switches::*value) {
  // The parameter is generic because the setters differ in their types; the cast turns each into
  // the type of the field.
  Fill(set, [value](auto on) { Part<Switches>().*value = static_cast<Value>(on); });
  // The call inside decltype is never run: it only tells which type the slot has to answer with.
  Fill(get, [value] { return static_cast<decltype(get())>(Part<Switches>().*value); });
}

}  // namespace

void FillCoreSlots() {
  // Outside the frame, which would take the exception for a failure of this function.
  SetSlot(Table::Core, Core::Raise.kNumber, reinterpret_cast<void const*>(&Raise));
  Fill(Core::PushErrorHandler, [](void*, CoreErrorHandler handler) { PushErrorHandler(handler); });
  Fill(Core::PopErrorHandler, &PopErrorHandler);
  Fill(Core::GetError, [] { return LastError().Code(); });
  Fill(Core::GetErrorDetail, &DetailForCaller);
  // Null is caught here because a string_view cannot be made from it. The atom lives for ever, as
  // no holder is involved that could let go of it.
  Fill(Core::MakeAtom, [](char const* name) { return name ? MakeAtom(name) : Atom::Empty; });
  // The pointer alone is enough since a NUL follows the bytes. An unknown atom gives an empty
  // string, not null.
  Fill(Core::GetAtomText, [](Atom atom) { return AtomText(atom).data(); });
  // A callback is just the function's own pointer in a wrapper. Nothing is allocated for it, which
  // is why freeing one does nothing.
  Fill(Core::MakeCallback, [](void*, CoreProc function) { return CoreCallback{function}; });
  Fill(Core::FreeCallback, [](CoreCallback) {});
  Fill(Core::GetTable, &FindTable);

  Fill(ZURIdidRead::AddReference, [](CoreObject object) { Counted::AddCallersReference(object.value); });
  Fill(ZURIdidRead::Release, [](CoreObject object) { Counted::GiveBackCallersReference(object.value); });
}

void FillSupportSlots() {
  // malloc may answer null for 0 bytes, which would look like a lack of memory, so at least one
  // byte is asked for.
  Fill(BrioSupport::Allocate, [](uint64_t size) { return std::malloc(size ? size : 1); });
  Fill(BrioSupport::Free, [](void* block) { std::free(block); });

  Fill(BrioSupport::GetErrorText, &WriteErrorText);
  // The text is handed over whole, unlike in WriteErrorText, which cuts it to the buffer. A code
  // without a text gives an empty one.
  Fill(BrioSupport::ReadErrorText, [](EngineError code, CoreTextHandle text) {
    char const* const found = TextForCaller(code);
    TextOf(text) = Utf8ToUtf16(found ? found : "");
  });

  Fill(BrioSupport::FixedToFloat, [](Fixed value) { return static_cast<float>(FromFixed(value)); });
  Fill(BrioSupport::DoubleToFixed, &ToFixed);
  Fill(BrioSupport::DivideFixed, [](Fixed a, Fixed b) { return ToFixed(FromFixed(a) / FromFixed(b)); });
  Fill(BrioSupport::TransformPoint, [](FixedPoint* result, FixedMatrix const* matrix, FixedPoint const* point) {
    if (!result || !matrix || !point) Fail(EngineError::BadArgument);
    // Both coordinates are read before the result is written, so result and point may be the same.
    // A matrix with a = d = 2, b = c = 0, h = 10 and v = 5 takes the point (3, 4) to (16, 13).
    double const h = FromFixed(point->h), v = FromFixed(point->v);
    *result = {ToFixed(FromFixed(matrix->a) * h + FromFixed(matrix->c) * v + FromFixed(matrix->h)),
               ToFixed(FromFixed(matrix->b) * h + FromFixed(matrix->d) * v + FromFixed(matrix->v))};
  });
  // The product applies first and then second, so the order matters: a shift by 1 followed by a
  // scale of 2 gives h = 2, the other way round h = 1.
  Fill(BrioSupport::MultiplyMatrix, [](DoubleMatrix* result, DoubleMatrix const* second, DoubleMatrix const* first) {
    if (!result || !second || !first) Fail(EngineError::BadArgument);
    // These are references, not copies. The result may still be one of the operands, because all
    // six values are worked out before the first is assigned.
    DoubleMatrix const &f = *first, &s = *second;
    *result = {f.a * s.a + f.b * s.c, f.a * s.b + f.b * s.d,       f.c * s.a + f.d * s.c,
               f.c * s.b + f.d * s.d, f.h * s.a + f.v * s.c + s.h, f.h * s.b + f.v * s.d + s.v};
  });

  Fill(BrioSupport::IsTableReady, [](void const* table) { return Bool16{IsTableReady(table)}; });
  Fill(BrioSupport::GetTableVersion, &TableVersion);
}

void FillThreadSlots() {
  Fill(Quillery::EndThread, &EndThread);
  FillSwitch(Quillery::SetSmoothing, Quillery::GetSmoothing, &Switches::smoothing);
  FillSwitch(Quillery::SetThinLineHeuristics, Quillery::GetThinLineHeuristics, &Switches::thinLineHeuristics);
  FillSwitch(KXExtras::SetAcceptXFA, KXExtras::GetAcceptXFA, &Switches::acceptXfa);
  Fill(KXExtras::SetRelaxedSyntax, [](uint8_t on) { Part<Switches>().damage = on ? Damage::Guess : Damage::Repair; });
  // Damage has more than two levels to tell apart, so every level from Guess upwards reads as on,
  // while the setter chooses only between Guess and Repair.
  Fill(KXExtras::GetRelaxedSyntax, [] { return Bool16{Part<Switches>().damage >= Damage::Guess}; });
  Fill(KXExtras::SetPrintCalibration, [](Bool16 on) { Part<Switches>().printCalibration = on; });
}
