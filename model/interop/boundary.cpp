#include "interop/boundary.h"

#include <array>
#include <cstring>
#include <typeindex>
#include <unordered_map>

#include "engine/api/large_pages.h"
#include "engine/api/utf.h"
#include "framework/library.h"
#include "framework/thread_state.h"

namespace {

struct NullArgument {
  std::string message;
};

using ExceptionProc = void (*)(char const* message);
using ArgumentExceptionProc = void (*)(char const* message, char const* parameter);
using TextProc = char* (*)(char const* text);
using ObjectProc = void (*)(void* object, uint8_t owns, Users users, int32_t classNumber);
using StartProc = void (*)();
using LibraryExceptionProc = void (*)(char const* message, uint32_t code, Bstr title, Bstr information);

// In the order in which they are registered.
enum Exception { Application, IndexOutOfRange = 3, Overflow = 9 };
enum ArgumentException { Argument, ArgumentNull, ArgumentOutOfRange };

// Written before the first call of any other export, or by registerOthers, and only read after that.
std::array<ExceptionProc, 11> exceptionProcs;
std::array<ArgumentExceptionProc, 3> argumentExceptionProcs;
LibraryExceptionProc libraryExceptionProc;
TextProc textProc;
ObjectProc objectProc;
std::atomic<StartProc> registerOthers;  // null once it has run
TextProc wideTextProc;                  // kept, as its registration is part of the interface; nothing calls it

thread_local bool callbackFailed = false;

thread_local std::exception const* failure = nullptr;  // while its procedure runs
HasCode const* PartsOfFailure() { return dynamic_cast<HasCode const*>(failure); }

// Text for the managed side, whose process ends at once when it is no UTF-8. Messages name what stands in files.
class ReadableText {
 public:
  explicit ReadableText(char const* text) : text_(text) {
    char32_t character;
    int bad;
    for (std::string_view rest = text ? text : ""; !rest.empty();) {
      int const length = DecodeUtf8(rest, character, bad);
      if (!length) {
        mended_ = Utf16ToUtf8(Utf8ToUtf16(text));
        text_ = mended_.c_str();
        break;
      }
      rest.remove_prefix(size_t(length));
    }
  }
  ReadableText(ReadableText const&) = delete;
  operator char const*() const { return text_; }

 private:
  char const* text_;
  std::string mended_;
};

template <class Argument>
Argument Readable(Argument argument) {
  return argument;
}
ReadableText Readable(char const* text) { return ReadableText(text); }

void ExpectProcs() {
  if (StartProc const start = registerOthers) {
    start();
    registerOthers = nullptr;
  }
}

template <class Proc, class... Arguments>
void Call(Proc const& proc, Arguments... arguments) {
  ExpectProcs();
  if (proc) proc(Readable(arguments)...);
}

void Report(int kind, std::exception const& error) {
  failure = &error;
  Call(exceptionProcs[kind], error.what());
  failure = nullptr;
}

// Types in messages are written as callers know them.
std::string TypeText(std::string type) {
  static constexpr std::pair<char const*, char const*> kSpellings[] = {{"< ", "<"},
                                                                       {"WString", "std::wstring"},
                                                                       {"std::u16string", "std::wstring"},
                                                                       {"int32_t", "long"},
                                                                       {"uint8_t", "unsigned char"},
                                                                       {"PDPageRange >", "_t_PDPageRange >"},
                                                                       {"WordFinderConfig", "_t_PDWordFinderConfig"}};
  for (auto const& [from, to] : kSpellings) {
    std::string const found = from;
    for (size_t at = 0; (at = type.find(found, at)) != std::string::npos; at += std::string(to).size()) {
      type.replace(at, found.size(), to);
    }
  }
  return type;
}

std::unordered_map<std::type_index, ExportedClass*>& ExportedClasses() {
  static std::unordered_map<std::type_index, ExportedClass*> classes;
  return classes;
}

}  // namespace

void RefuseNull(char const* type) { throw NullArgument{"Attempt to dereference null " + TypeText(type)}; }
void RefuseNullReference(char const* type) { throw NullArgument{TypeText(type) + " type is null"}; }
void RefuseNullText() { throw NullArgument{"null string"}; }
void RefuseNullResult(char const* message) { throw NullArgument{TypeText(message)}; }

void ReportFailure() noexcept {
  try {
    throw;
  } catch (NullArgument const& error) {
    Call(argumentExceptionProcs[ArgumentNull], error.message.c_str(), nullptr);
  } catch (CallbackFailure const&) {
    // The caller has the exception already.
  } catch (BadPosition const& error) {
    Call(argumentExceptionProcs[ArgumentOutOfRange], nullptr, error.what());
  } catch (BadRange const& error) {
    Call(argumentExceptionProcs[Argument], error.what(), "");
  } catch (QuilleryError const& error) {
    Bstr title = WStringToBstr(error.Title);
    Bstr information = WStringToBstr(error.AdditionalInfo);
    failure = &error;
    Call(libraryExceptionProc, error.what(), uint32_t(error.Code), title, information);
    failure = nullptr;
    FreeBstr(title);
    FreeBstr(information);
  } catch (std::invalid_argument const& error) {
    Call(argumentExceptionProcs[ArgumentOutOfRange], error.what(), nullptr);
  } catch (std::domain_error const& error) {
    Call(argumentExceptionProcs[ArgumentOutOfRange], error.what(), nullptr);
  } catch (std::overflow_error const& error) {
    Report(Overflow, error);
  } catch (std::out_of_range const& error) {
    Report(IndexOutOfRange, error);
  } catch (std::length_error const& error) {
    Report(IndexOutOfRange, error);
  } catch (std::exception const& error) {
    Report(Application, error);
  } catch (...) {
    Call(exceptionProcs[Application], "Unknown exception");
  }
}

void BeginCallback() {
  if (threadState && threadState->isExiting) throw CallbackFailure();
}

void EndCallback() {
  if (!callbackFailed) return;
  callbackFailed = false;
  throw CallbackFailure();
}

char* HandOver(std::string const& text) {
  ExpectProcs();
  return textProc ? textProc(ReadableText(text.c_str())) : nullptr;
}

Bstr HandOver(WString const& text) {
  if (Bstr const given = WStringToBstr(text)) return given;
  throw std::bad_alloc();
}

bool AddClass(std::type_info const& type, ExportedClass& exported) {
  return ExportedClasses().emplace(type, &exported).second;
}

ExportedClass* FindClass(std::type_info const& type) {
  auto const found = ExportedClasses().find(type);
  return found == ExportedClasses().end() ? nullptr : found->second;
}

bool Give(void* object, bool owns, Users users, ExportedClass const& exported) {
  if (Factory const factory = exported.factory) {
    factory(object, owns);
  } else if (objectProc && exported.name) {
    objectProc(object, owns, users, exported.number);
  } else {
    return false;
  }
  return true;
}

#pragma GCC visibility push(default)
extern "C" {

void SWIGRegisterExceptionCallbacks_VXKL(ExceptionProc application, ExceptionProc arithmetic,
                                         ExceptionProc divideByZero, ExceptionProc indexOutOfRange,
                                         ExceptionProc invalidCast, ExceptionProc invalidOperation, ExceptionProc io,
                                         ExceptionProc nullReference, ExceptionProc outOfMemory, ExceptionProc overflow,
                                         ExceptionProc system) {
  exceptionProcs = {application, arithmetic,    divideByZero, indexOutOfRange, invalidCast, invalidOperation,
                    io,          nullReference, outOfMemory,  overflow,        system};
}

void SWIGRegisterExceptionArgumentCallbacks_VXKL(ArgumentExceptionProc argument, ArgumentExceptionProc argumentNull,
                                                 ArgumentExceptionProc argumentOutOfRange) {
  argumentExceptionProcs = {argument, argumentNull, argumentOutOfRange};
}

void SWIGRegisterStringCallback_VXKL(TextProc proc) { textProc = proc; }
void SWIGRegisterWStringCallback_VXKL(TextProc proc) { wideTextProc = proc; }
void LibraryExceptionRegisterCallback(LibraryExceptionProc proc) { libraryExceptionProc = proc; }

// For quick starts: `takeObject` gets the objects of all classes for which no other procedure is registered, and
// `others` registers what takes failures and texts when there is the first.
void VXKLRegisterCallbacks(ObjectProc takeObject, StartProc others) {
  objectProc = takeObject;
  registerOthers = others;
}

// Of an object of the class, as it lies in vectors.
uint32_t VXKLSizeOf(char const* name) {
  for (auto const& [type, exported] : ExportedClasses()) {
    if (std::strcmp(exported->name, name) == 0) return uint32_t(exported->size);
  }
  return 0;
}

// The managed side says that a procedure of the caller has thrown, before that procedure returns. Answers whether the
// call in progress has to throw the same.
uint8_t VXKLCallbackFailed() {
  callbackFailed = true;
  return !CLibraryImpl::IsClearingUp();
}

// Tell more of a failure than its message, while the procedure registered for it runs.
uint32_t VXKLFailureCode() {
  if (HasCode const* const parts = PartsOfFailure()) return uint32_t(parts->Code);
  if (dynamic_cast<std::bad_alloc const*>(failure)) return uint32_t(EngineError::MemoryLimit);
  bool const isArgument = dynamic_cast<BadInput const*>(failure) || dynamic_cast<Refusal const*>(failure) ||
                          dynamic_cast<std::logic_error const*>(failure);  // a length or a position
  return uint32_t(isArgument ? EngineError::BadArgument : EngineError::None);
}
Bstr VXKLFailureSubject() {
  HasCode const* const parts = PartsOfFailure();
  return parts ? WStringToBstr(parts->Subject) : nullptr;
}
Bstr VXKLFailureReason() {
  HasCode const* const parts = PartsOfFailure();
  return parts ? WStringToBstr(Utf8ToUtf16(parts->Reason)) : nullptr;
}

// Into an array that was just made.
void VXKLCopyBytes(void* to, void const* from, int32_t count) {
  ExpectWriting(to, size_t(count));
  std::memcpy(to, from, size_t(count));
}

}  // extern "C"
#pragma GCC visibility pop
