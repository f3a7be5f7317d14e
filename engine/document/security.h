// How a document is protected: what this session may do with it, and what the next save makes of it.
#pragma once

#include <memory>
#include <vector>

#include "engine/api/raruziv_documents.h"
#include "engine/document/document.h"

class Security : public DocumentPart {
 public:
  explicit Security(Document& document);
  ~Security() override;

  // ---- This session -------------------------------------------------------------------------------------------------

  // Tries the password first (UTF-8, may be null), which may widen the rights. The first one must open the document.
  PermStatus Request(int32_t object, PermOperation operation, char const* password);

  // ---- The next save ------------------------------------------------------------------------------------------------

  Atom Handler();                                     // Atom::None for none
  void SetHandler(Atom handler);                      // "Standard" counts from the next SetSettings on
  CoreSecurityRecord const* Settings();               // without passwords; null for an unencrypted document
  CoreSecurityRecord* NewSettings();                  // for SetSettings
  void SetSettings(CoreSecurityRecord* newSettings);  // takes them over; when it refuses them, nothing has changed

  std::shared_ptr<Encryption const> const& ToSave();
  bool IsChanged();  // from what the document's file has
  uint64_t ChangeCount() const { return changeCount_; }
  void ForgetChanges();  // they are saved

 private:
  struct Wipe {
    void operator()(CoreSecurityRecord* record) const;
  };
  using Record = std::unique_ptr<CoreSecurityRecord, Wipe>;

  std::shared_ptr<Encryption const> MakeEncryption(CoreSecurityRecord const& settings);
  void Choose(std::shared_ptr<Encryption const> encryption);
  std::string FileIdentifier();

  ObjectStore& store_;
  bool const isProtected_;                     // when the session began
  std::shared_ptr<Encryption const> session_;  // whose permissions count

  bool isChosen_ = false;  // by the caller, who may have chosen none
  std::shared_ptr<Encryption const> chosen_;
  bool awaitsSettings_ = false;  // for the handler that was set
  std::vector<Record> drafts_;
  uint64_t changeCount_ = 0;

  CoreSecurityRecord settings_;
  std::shared_ptr<Encryption const> described_;  // by these settings
};
