// Protection and permissions.
#include <stdexcept>

#include "document/document.h"
#include "engine/api/kx_extras.h"
#include "framework/core_errors.h"

namespace {

// Throws when the document is protected and the session may not change that.
void CheckSecurityMayChange(CoreDoc document) {
  // A document without a security handler is not protected, so there is nothing to ask.
  if (RARuziv::GetSecurityHandler(document) == Atom::None) return;
  if (RARuziv::RequestPermission(document, RARuziv::kDocumentObject, PermOperation::ChangeSecurity, nullptr) !=
      PermStatus::Granted) {
    throw Coded<std::runtime_error>(EngineError::NotPermitted, "Cannot change security settings");
  }
}

void CheckLength(Password const* password) {
  // The field also has to hold the terminating zero: of its 256 bytes, 255 are left for the
  // password, and one of 256 bytes is refused.
  if (password && password->Text().size() >= sizeof CoreSecurityRecord::userPassword) {
    throw BadInput("A password must not be longer than 255 bytes of UTF-8");
  }
}

void PutPassword(Password const* password, Bool16& isNew, Bool16& isThere, char (&text)[256]) {
  isNew = isThere = password != nullptr;
  // CheckLength must have run before this, as strcpy does not look at the size. Password refuses
  // null characters, so the copy is never cut short.
  if (password) std::strcpy(text, password->Text().c_str());
}

}  // namespace

void CDocument::Secure(Permissions permissions, Password const* ownerPassword, Password const* userPassword,
                       EncryptionType type, bool encryptMetadata) {
  CoreDoc const document = GetCoreDocument();
  CheckSecurityMayChange(document);
  if (type != EncryptionType::Current && type != EncryptionType::Aes256R5 && type != EncryptionType::Aes256R6) {
    throw Refusal("Unsupported encryption type");
  }
  // Both passwords are checked before the security handler is touched, so a refusal leaves the
  // document as it was.
  CheckLength(ownerPassword);
  CheckLength(userPassword);

  CoreSecurityRecord const* const current = RARuziv::GetSecurityData(document);
  // The length is copied as a number before the handler is set, so nothing is read through
  // `current` after its data may have been replaced.
  int32_t const currentKeyLength = current ? current->keyLength : 0;
  RARuziv::SetSecurityHandler(document, Core::MakeAtom("Standard"));
  CoreSecurityRecord& record = *RARuziv::CreateSecurityData(document);
  if (type != EncryptionType::Current) {
    // The length is in bytes: 32 bytes are the 256 bits of AES-256. Both types share the algorithm
    // and differ in the revision.
    record.keyLength = 32;
    record.revision = type == EncryptionType::Aes256R5 ? 5 : 6;
    record.algorithm = 5;
  } else if (currentKeyLength) {
    record.keyLength = currentKeyLength;
  }
  // A null password clears both of its flags and leaves the text alone.
  PutPassword(ownerPassword, record.ownerPasswordIsNew, record.hasOwnerPassword, record.ownerPassword);
  PutPassword(userPassword, record.userPasswordIsNew, record.hasUserPassword, record.userPassword);
  // Open and Reserved are added whatever the caller passes.
  record.permissions = permissions | Permissions::Open | Permissions::Reserved;
  record.encryptMetadata = encryptMetadata;
  RARuziv::SetSecurityData(document, &record);  // refuses before it changes anything
  // A copy for archives or print shops is none any more, and may have been of a version without such protection.
  if (pdfASaveFlags_ != SaveFlags() || pdfXSaveFlags_ != SaveFlags()) *pendingVersion_ = {};
}

void CDocument::Unsecure() {
  CoreDoc const document = GetCoreDocument();
  CheckSecurityMayChange(document);
  // The handler is removed only if there is one, so calling this for an unprotected document
  // changes nothing.
  if (RARuziv::GetSecurityHandler(document) != Atom::None) RARuziv::SetSecurityHandler(document, Atom::None);
}

bool CDocument::PermRequest(Password const& password, PermOperation operation) const {
  // Denied is the answer if the request ends in an error before it gives a status.
  PermStatus status = PermStatus::Denied;
  CoreDoc const document = GetCoreDocument();
  Attempt([&] {
    status = RARuziv::RequestPermission(document, RARuziv::kDocumentObject, operation, password.Text().c_str());
  });
  return status == PermStatus::Granted;
}

// Without a password there is nothing to try, so this asks what the session may already do. Unlike
// the other form, it does not wrap the call in Attempt.
bool CDocument::PermRequest(PermOperation operation) const {
  return RARuziv::RequestPermission(GetCoreDocument(), RARuziv::kDocumentObject, operation, nullptr) ==
         PermStatus::Granted;
}

Permissions CDocument::GetPermissionFlags() const {
  CoreSecurityRecord const* const record = RARuziv::GetSecurityData(GetCoreDocument());
  // None is also the answer when there is no security data, so by itself it does not mean that
  // everything is forbidden.
  return record ? record->permissions : Permissions::None;
}

bool CDocument::GetHasSignature() const { return KXExtras::HasSignature(GetCoreDocument()); }
