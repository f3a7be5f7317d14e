// Errors of the engine become exceptions while a CoreErrorHandlerScope stands, as it does around exported calls.
#pragma once

#include <string>
#include <string_view>

#include "engine/api/codes.h"

class CLibraryImpl;

// Without a started library on the thread it does nothing. With one, it keeps the library: a callback that terminates
// it does so for the time after the call.
class CoreErrorHandlerScope {
 public:
  CoreErrorHandlerScope();
  ~CoreErrorHandlerScope();
  CoreErrorHandlerScope(CoreErrorHandlerScope const&) = delete;
  CoreErrorHandlerScope& operator=(CoreErrorHandlerScope const&) = delete;

 private:
  CLibraryImpl* const library_;
};

// What a caller reads: "Quillery Error: the file is damaged, Error number: 5".
std::string BuildCoreErrorMessage(EngineError code, std::u16string_view title, std::u16string_view additionalInfo,
                                  std::u16string_view fallback);
