/*
 * Keeps two matters apart: what this session may do, and how the next save encrypts. Request tries
 * a password on the store, remembers in session_ the encryption whose permissions count, and
 * checks the operation against kNeeds. For the next save, SetHandler announces a handler,
 * NewSettings hands out a draft, and SetSettings turns that draft into an encryption that Choose
 * keeps. ToSave answers with this choice, or with the file's own encryption when there is none.
 * Request does not look at the choice, so the rights of the session stay as they are until then.
 */
#include "engine/document/security.h"

#include <sys/random.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/crypto/encryption.h"

namespace {

// Bits 2 to 5 and 8 to 11, counted from 0. The other bits of an entry are dropped when it is read
// and set to fixed values when it is made.
constexpr uint32_t kPermissionBits = 0x0F3C;
constexpr Permissions kAlwaysGranted = Permissions::Open | Permissions::Reserved;

// The oldest encryption knows four rights only; each stands for others that were told apart later.
constexpr std::pair<Permissions, Permissions> kFirstRights[] = {
    {Permissions::Print, Permissions::PrintHighQuality},
    {Permissions::Modify, Permissions::Assemble},
    {Permissions::Copy, Permissions::ExtractForAccessibility},
    {Permissions::Annotate, Permissions::FillForms},
};

Permissions PermissionsOf(EncryptionEntries const& entries) {
  Permissions const told = Permissions(entries.permissions & kPermissionBits);
  if (entries.revision > 2) return told | kAlwaysGranted;
  // Up to revision 2 only the four first rights are read, and each brings its later companion: a
  // file that allows Print allows PrintHighQuality, too.
  Permissions granted = kAlwaysGranted;
  for (auto const& [right, meant] : kFirstRights) {
    if (Has(told, right)) granted |= right | meant;
  }
  return granted;
}

// What an operation needs: one of the first, and all of the second.
struct Need {
  PermOperation operation;
  Permissions any;
  // With None the second test holds whatever is granted. Only PrintHighQuality sets it, as it
  // needs both printing rights.
  Permissions all = Permissions::None;
};
constexpr Need kNeeds[] = {
    {PermOperation::Open, Permissions::Open},
    {PermOperation(1), Permissions::Open},
    {PermOperation::Print, Permissions::Print},
    {PermOperation::Modify, Permissions::Modify},
    {PermOperation::Copy, Permissions::Copy},
    {PermOperation::Annotate, Permissions::Annotate | Permissions::Modify},
    {PermOperation::FillForms, Permissions::FillForms | Permissions::Annotate | Permissions::Modify},
    {PermOperation::ExtractForAccessibility, Permissions::ExtractForAccessibility | Permissions::Copy},
    {PermOperation::ChangeSecurity, Permissions::None},
    {PermOperation::Assemble, Permissions::Assemble | Permissions::Modify},
    {PermOperation::PrintHighQuality, Permissions::Print, Permissions::PrintHighQuality},
    {PermOperation::UsePageContent, Permissions::Copy | Permissions::Modify},
};

// The view points into the record, so the record has to live until the encryption is made.
// SetSettings sees to that.
std::string_view Password(Bool16 isThere, Bool16 isNew, char const (&text)[256]) {
  if (!isThere) return {};
  // A size of 256 means that the text has no end mark within its array.
  size_t const size = strnlen(text, sizeof text);
  // Nobody knows the old one any more.
  if (!isNew || size == sizeof text) Fail(EngineError::BadArgument);
  return {text, size};
}

}  // namespace

void Security::Wipe::operator()(CoreSecurityRecord* record) const {
  // A plain memset right before the delete could be left out by the compiler, and the passwords
  // would stay in freed memory.
  explicit_bzero(record, sizeof *record);
  delete record;
}

// Protection is judged once, here. An encryption that is chosen later for the next save does not
// restrict this session.
Security::Security(Document& document)
    : store_(document.Store()), isProtected_(store_.Lock() || store_.FileEncryption()) {}

Security::~Security() = default;

// ---- This session ---------------------------------------------------------------------------------------------------

PermStatus Security::Request(int32_t object, PermOperation operation, char const* password) {
  // Without protection everything is granted, even for an object or operation that would be
  // unknown below.
  if (!isProtected_) return PermStatus::Granted;
  if (object != RARuziv::kDocumentObject) return PermStatus::UnknownObject;
  auto const need = std::find_if(std::begin(kNeeds), std::end(kNeeds),
                                 [operation](Need const& known) { return known.operation == operation; });
  if (need == std::end(kNeeds)) return PermStatus::UnknownOperation;

  // Without a password the empty one is tried, but only while there is a lock.
  bool const isKnown = (password || store_.Lock()) && store_.Unlock(password ? password : "");
  // A wrong password is held against the caller only as long as the store has a lock. Without one,
  // the session's earlier rights are asked instead.
  bool const isWrong = !isKnown && password && *password && store_.Lock();
  if (store_.IsLocked() || isWrong) return PermStatus::Denied;
  // Replaced only after a password that fits, so a wrong one cannot take away rights gained
  // before.
  if ((isKnown || !session_) && store_.FileEncryption()) session_ = store_.FileEncryption();

  // As long as no encryption is open, the entries come from the lock.
  Permissions const granted = PermissionsOf(session_ ? session_->Entries() : *store_.Lock());
  bool const isGranted = Has(granted, need->any) && (granted & need->all) == need->all;
  // Whoever opened the document as its owner may do everything, whatever the permission bits say.
  return isGranted || (session_ && session_->OpenedByOwner()) ? PermStatus::Granted : PermStatus::Denied;
}

// ---- The next save --------------------------------------------------------------------------------------------------

std::shared_ptr<Encryption const> const& Security::ToSave() { return isChosen_ ? chosen_ : store_.FileEncryption(); }

// Compares the objects, not their contents: choosing equal settings anew counts as a change.
bool Security::IsChanged() { return isChosen_ && chosen_ != store_.FileEncryption(); }

void Security::ForgetChanges() {
  isChosen_ = false;
  chosen_.reset();
}

void Security::Choose(std::shared_ptr<Encryption const> encryption) {
  isChosen_ = true;
  chosen_ = std::move(encryption);
  awaitsSettings_ = false;
  changeCount_++;
}

Atom Security::Handler() {
  bool const isLocked = !isChosen_ && store_.Lock();  // where only attachments are encrypted
  return awaitsSettings_ || isLocked || ToSave() ? Names::Standard : Atom::None;
}

void Security::SetHandler(Atom handler) {
  if (handler == Atom::None) return Choose(nullptr);
  if (handler != Names::Standard) Fail(EngineError::UnknownSecurity);
  awaitsSettings_ = true;
}

CoreSecurityRecord const* Security::Settings() {
  std::shared_ptr<Encryption const> const& encryption = ToSave();
  if (!encryption) return nullptr;
  // Trying the empty password is done once for each encryption. The caller gets a pointer to the
  // one settings_, whose contents change when a later call describes another encryption.
  if (described_ != encryption) {
    EncryptionEntries const& entries = encryption->Entries();
    // The passwords cannot be read back, so the empty one is tried. If it does not open the file,
    // both passwords are reported as set; if it opens the file as owner, neither is.
    std::optional<Encryption> const byAnybody = Encryption::Open(entries, "");
    settings_ = {};
    settings_.hasUserPassword = !byAnybody;
    settings_.hasOwnerPassword = !byAnybody || !byAnybody->OpenedByOwner();
    settings_.permissions = PermissionsOf(entries);
    settings_.keyLength = entries.keyLength;
    settings_.revision = entries.revision;
    settings_.algorithm = entries.version;
    settings_.encryptMetadata = entries.encryptMetadata;
    described_ = encryption;
  }
  return &settings_;
}

CoreSecurityRecord* Security::NewSettings() {
  if (Handler() == Atom::None) Fail(EngineError::BadArgument);
  Record record(new CoreSecurityRecord);
  record->permissions = Permissions(kPermissionBits) | kAlwaysGranted;
  record->keyLength = 16;
  record->revision = 4;
  record->algorithm = 4;
  record->encryptMetadata = 1;
  // The draft stays the property of this object, so one that is never passed to SetSettings is
  // wiped along with it.
  drafts_.push_back(std::move(record));
  return drafts_.back().get();
}

void Security::SetSettings(CoreSecurityRecord* newSettings) {
  auto const place = std::find_if(drafts_.begin(), drafts_.end(),
                                  [newSettings](Record const& draft) { return draft.get() == newSettings; });
  if (place == drafts_.end()) Fail(EngineError::BadArgument);
  // Takes the draft over, so that it is wiped on each way out, also when the settings are refused.
  Record const settings = std::move(*place);
  drafts_.erase(place);
  // Asked before awaitsSettings_ is cleared, because Handler looks at it.
  bool const isExpected = Handler() != Atom::None;
  awaitsSettings_ = false;
  if (!isExpected) Fail(EngineError::BadArgument);
  // MakeEncryption may raise; Choose has not run then, and the earlier choice stands.
  Choose(MakeEncryption(*settings));
}

std::shared_ptr<Encryption const> Security::MakeEncryption(CoreSecurityRecord const& settings) {
  Encryption::Wish wish;
  if (settings.keyLength == 32) {
    // Revision 5 was never a standard, so it has to be asked for.
    std::shared_ptr<Encryption const> const& current = ToSave();
    // A draft that still has revision 4 takes over the 5 of a document that has it, and becomes 6
    // otherwise. An explicit 5 stays 5.
    int const revision = settings.revision >= 5 || !current ? settings.revision : current->Entries().revision;
    wish.revision = revision == 5 ? 5 : 6;
  } else if (settings.keyLength < 5 || settings.keyLength > 16) {
    Fail(EngineError::BadArgument);
  }
  // Sets the bits outside the mask except the lowest two. With all rights granted this makes
  // 0xFFFFFFFC, which is -4.
  wish.permissions = static_cast<int32_t>((uint32_t(settings.permissions) & kPermissionBits) | 0xFFFFF0C0);
  wish.userPassword = Password(settings.hasUserPassword, settings.userPasswordIsNew, settings.userPassword);
  wish.ownerPassword = Password(settings.hasOwnerPassword, settings.ownerPasswordIsNew, settings.ownerPassword);
  wish.encryptMetadata = settings.encryptMetadata;
  wish.fileIdentifier = FileIdentifier();
  return std::make_shared<Encryption>(Encryption::Create(wish));
}

std::string Security::FileIdentifier() {
  std::string identifier(GetString(GetItem(GetEntry(store_.Trailer(), Names::ID), 0)));
  // A file without an identifier gets 16 random bytes for the encryption to start from.
  if (identifier.empty()) {
    identifier.resize(16);
    if (getentropy(identifier.data(), identifier.size())) Fail(EngineError::Unsupported);
  }
  return identifier;
}
