// Flags and versions of a document.
#include <stdexcept>

#include "document/document.h"

bool CDocument::Is(DocumentFlags flag) const { return Has(RARuziv::GetDocumentFlags(GetCoreDocument()), flag); }

// The engine has one call to set and another to clear, and each gets just the one flag, so no
// caller needs to read the others first.
void CDocument::Set(DocumentFlags flag, bool on) {
  if (on) {
    RARuziv::SetDocumentFlags(GetCoreDocument(), flag);
  } else {
    RARuziv::ClearDocumentFlags(GetCoreDocument(), flag);
  }
}

CompressionLevel CDocument::GetCompressionLevel() const {
  QorDoc const store = RARuziv::GetObjectStore(GetCoreDocument());
  // Full compression is tested first, so the weaker level is reported only if this one does not
  // apply.
  if (Qor::IsCompressed(store)) return CompressionLevel::Objects;
  return Qor::IsPartlyCompressed(store) ? CompressionLevel::Structure : CompressionLevel::None;
}

CDocument::Version CDocument::GetVersion() const {
  Version version;
  RARuziv::GetVersion(GetCoreDocument(), &version.major, &version.minor);
  return version;
}

WString CDocument::GetVersionString() const {
  Version const version = GetVersion();
  // Major 1 and minor 7 give "1.7".
  return StringToWString(std::to_string(version.major) + "." + std::to_string(version.minor));
}

void CDocument::SetMinorVersion(int16_t minor) {
  if (minor < 0) throw Refusal("MinorVersion cannot be a negative number.");
  // The number only waits here until Write hands it to the engine; GetVersion goes on reading the
  // version from the document.
  pendingVersion_->minor = minor;
}
