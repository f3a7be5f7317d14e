// A file that is embedded in a document and listed among its attachments.
//
//   CFileAttachment const table(document, u"/home/me/table.csv");
//   for (auto const& attachment : document.GetAttachments()) attachment->GetFileName();  // "table.csv"
#pragma once

#include "engine/api/raruziv_attachments.h"
#include "framework/handles.h"
#include "framework/strings.h"

class CCollectionSchemaField;
class CDocument;

using CFileAttachmentImpl = CoreHandleImpl<CoreAttachment, RARuziv::IsAttachmentValid>;

class CFileAttachment : public HasImplementation<CFileAttachmentImpl> {
 public:
  // Embeds a file under its own name, numbered when the document has one of that name.
  CFileAttachment(CDocument const& document, WString const& path);
  CFileAttachment(Container const& owner, CoreAttachment attachment) : HasImplementation(owner, attachment) {}

  WString GetFileName() const;  // whatever the document says: it may be a path, also one that leads out of a folder
  int32_t GetFileSize() const { return RARuziv::GetAttachmentSize(implementation_->Get()); }  // at most 0x7FFFFFFF

  void SaveToFile(WString const& path) const;  // takes the place of an old file only when it is complete
  void UpdateFromFile(WString const& path);    // the name stays

  // What the portfolio shows for it in a field of texts or of numbers. Reading throws when there is nothing.
  WString GetCollectionItemString(CCollectionSchemaField const& field) const;
  void SetCollectionItemString(CCollectionSchemaField const& field, WString const& value);
  float GetCollectionItemNumber(CCollectionSchemaField const& field) const;
  void SetCollectionItemNumber(CCollectionSchemaField const& field, float value);
};
