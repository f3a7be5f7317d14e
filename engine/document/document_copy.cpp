#include "engine/document/document_copy.h"

#include <utility>

#include "engine/base/error.h"
#include "engine/base/switches.h"
#include "engine/document/pages.h"
#include "engine/document/usage_rights.h"
#include "engine/writing/writer.h"

DocumentCopy::DocumentCopy(Document& original) {
  ObjectStore& store = original.Store();
  if (store.Lock()) Fail(EngineError::PasswordNeeded);
  original.Part<Pages>();  // which puts a damaged tree in order
  original.Settle(Purpose::Saving, SaveFlags::Full | SaveFlags::Copy);
  Additions const additions(original);
  PdfVersion const version = original.Version();
  WriteSettings settings;
  settings.major = version.major;
  settings.minor = version.minor;
  settings.keepsCryptFilters = true;
  Edits edits(store);
  DropUsageRights(store, edits);
  settings.edits = &edits;
  std::unique_ptr<File> file = MakeTemporaryFile();
  WriteWhole(store, *file, settings);
  original.CheckFile();
  copy_ = &Document::Open(std::move(file), Damage::Repair);
  if (Has(original.Flags(), DocumentFlags::SuppressErrors)) copy_->SetFlags(DocumentFlags::SuppressErrors);
}

DocumentCopy::~DocumentCopy() {
  if (copy_) copy_->Release();
}

CoreDoc DocumentCopy::GiveOut() {
  copy_->SetFlags(DocumentFlags::RequiresFullSave);
  return std::exchange(copy_, nullptr)->Handle();
}
