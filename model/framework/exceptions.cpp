#include "framework/exceptions.h"

#include <system_error>
#include <utility>

#include "framework/core_errors.h"

namespace KX::Framework {

WindowsError::WindowsError(int errorNumber)
    : Logged(std::generic_category().message(errorNumber)), ErrorCode(errorNumber) {}

QuilleryError::QuilleryError(EngineError code, WString title, WString additionalInfo, WString const& fallback)
    : Logged(BuildCoreErrorMessage(code, title, additionalInfo, fallback)),
      ErrorCode(uint32_t(code)),
      Title(std::move(title)),
      AdditionalInfo(std::move(additionalInfo)) {}

}  // namespace KX::Framework
