// Redactions of a document, applied.
#include "annotations/redaction.h"

#include <stdexcept>

#include "document/document.h"
#include "framework/exceptions.h"

bool CDocument::ApplyRedactions(CRedaction const* redaction) {
  CoreDoc const document = GetCoreDocument();
  CoreRedactionListRecord list;
  // The list holds a pointer to this variable, so it must live until the engine has returned.
  // Without a redaction the engine gets no list at all.
  CoreAnnotation const mark = redaction ? redaction->GetCoreAnnotation() : CoreAnnotation();
  list.marks = &mark;
  list.markCount = 1;
  try {
    RARuziv::ApplyRedactions(document, redaction ? &list : nullptr);
  } catch (QuilleryError const& error) {
    // The new exception keeps the engine's error code and text.
    throw Coded<std::runtime_error>(error, std::string("Applying redactions generated an error. ") + error.what());
  }
  return false;
}
