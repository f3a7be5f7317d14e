/*
 * Stands in for the managed side: during static initialization it registers procedures with the
 * library, which then call back with failures, texts and new objects. Failures are appended to one
 * text, so several calls can add up before TakeFailure; a new object overwrites the one before, so
 * TakeMade has to follow each export at once. Both are kept per thread and emptied by taking.
 */
#include "caller.h"

#include <utility>

extern "C" {
using ExceptionProc = void (*)(char const*);
using ArgumentExceptionProc = void (*)(char const*, char const*);
void SWIGRegisterExceptionCallbacks_VXKL(ExceptionProc, ExceptionProc, ExceptionProc, ExceptionProc, ExceptionProc,
                                         ExceptionProc, ExceptionProc, ExceptionProc, ExceptionProc, ExceptionProc,
                                         ExceptionProc);
void SWIGRegisterExceptionArgumentCallbacks_VXKL(ArgumentExceptionProc, ArgumentExceptionProc, ArgumentExceptionProc);
void SWIGRegisterStringCallback_VXKL(char* (*)(char const*));
void LibraryExceptionRegisterCallback(void (*)(char const*, uint32_t, Bstr, Bstr));
}

namespace {

// With room for more than one, since memory may be short.
thread_local std::string failure = [] {
  std::string room;
  room.reserve(1000);
  return room;
}();
thread_local Made made;

std::string Utf8(Bstr text) { return text ? WStringToString(BstrToWString(text)) : "null"; }

// One procedure per kind, told apart by its number.
template <int kind>
void Fail(char const* message) {
  // Indexed by kind, so the order must be that of the registration below: Fail<6> writes
  // "IOException: ".
  static constexpr char const* kNames[] = {"Application", "Arithmetic",       "DivideByZero", "IndexOutOfRange",
                                           "InvalidCast", "InvalidOperation", "IO",           "NullReference",
                                           "OutOfMemory", "Overflow",         "System"};
  ((failure += kNames[kind]) += "Exception: ") += message;
}

template <int kind>
void FailArgument(char const* message, char const* parameter) {
  static constexpr char const* kNames[] = {"Argument", "ArgumentNull", "ArgumentOutOfRange"};
  failure += std::string(kNames[kind]) + "Exception: " + (message ? message : "");
  if (parameter) failure += "(" + std::string(parameter) + ")";
}

bool const registered = [] {
  SWIGRegisterExceptionCallbacks_VXKL(Fail<0>, Fail<1>, Fail<2>, Fail<3>, Fail<4>, Fail<5>, Fail<6>, Fail<7>, Fail<8>,
                                      Fail<9>, Fail<10>);
  SWIGRegisterExceptionArgumentCallbacks_VXKL(FailArgument<0>, FailArgument<1>, FailArgument<2>);
  SWIGRegisterStringCallback_VXKL([](char const* text) {
    // The pointer returned must outlive this call. It is good until the next text on the same
    // thread.
    static thread_local std::string copy;
    copy = text;
    return copy.data();
  });
  LibraryExceptionRegisterCallback([](char const* message, uint32_t code, Bstr title, Bstr information) {
    failure += "LibraryException " + std::to_string(code) + ": " + message + " (" + Utf8(title) + ", " +
               Utf8(information) + ")";
  });
// The name of the class becomes Kind() and picks the matching delete export.
#define REGISTER(NAME)                                                            \
  SWIGRegister##NAME##ObjectFactoryCallback_VXKL([](void* object, uint8_t owns) { \
    made = {#NAME, object, owns != 0, CSharp_delete_##NAME};                      \
  });
  EXPORTED_CLASSES(REGISTER)
  return true;
}();

}  // namespace

std::string TakeFailure() {
  // A copy and not a move, so that the reserved room stays with the string.
  std::string const taken = failure;
  failure.clear();
  return taken;
}
Made TakeMade() { return std::exchange(made, {}); }

std::string TakeText(Bstr text) {
  // The text belongs to the caller, so it is freed once it is converted.
  std::string const utf8 = Utf8(text);
  FreeBstr(text);
  return utf8;
}
