/*
 * Builds the two exceptions that look up a text for their code.
 */
#include "framework/exceptions.h"

#include <system_error>
#include <utility>

#include "framework/core_errors.h"

namespace KX::Framework {

WindowsError::WindowsError(int errorNumber)
    : Logged(std::generic_category().message(errorNumber)), ErrorCode(errorNumber) {}

// Bases are built before members, HasCode first: Logged can read Reason, and title and
// additionalInfo are moved from only after the message is made.
QuilleryError::QuilleryError(EngineError code, ErrorTitle title, WString additionalInfo, WString const& fallback)
    : HasCode{code, title.isKnown ? WString() : title.text, GetCoreErrorReason(code, fallback)},
      Logged(BuildCoreErrorMessage(code, title.text, Reason, additionalInfo)),
      Title(std::move(title.text)),
      AdditionalInfo(std::move(additionalInfo)) {}

}  // namespace KX::Framework
