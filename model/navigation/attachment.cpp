#include "navigation/attachment.h"

#include "document/document.h"
#include "engine/api/new_file.h"
#include "framework/core_text.h"
#include "framework/file_name.h"
#include "navigation/collection.h"
#include "pdfobjects/trees.h"

namespace {

CoreFileHolder Open(WString const& path, FileOpenMode mode, char const* failure) {
  CoreFileHolder file;
  EngineError const error = BrioSupport::OpenFile(nullptr, CorePathName(path).Get(), mode, file.Receive());
  if (!file) throw Coded<std::runtime_error>(error, failure, mode == FileOpenMode::Read ? path : WString());
  return file;
}

CoreAttachment Embed(CDocument const& document, WString const& path) {
  if (!document.PermRequest(PermOperation::Modify)) {
    throw Coded<std::runtime_error>(EngineError::NotPermitted,
                                    "Can't add attachment. There are no permissions to modify this document.");
  }
  CoreFileHolder const file = Open(path, FileOpenMode::Read, "The file to attach is invalid or doesn't exist.");
  Atom const filters[] = {Core::MakeAtom("ASCII85Decode"), Core::MakeAtom("FlateDecode")};
  CoreAttachment const attachment =
      RARuziv::CreateAttachment(RARuziv::GetObjectStore(document.GetCoreDocument()), file.Get(), filters,
                                int32_t(std::size(filters)), {}, nullptr, nullptr, nullptr);
  CPDFObject object(document, RARuziv::GetAttachmentObject(attachment));
  ScopeGuard destroy([&] { object.Destroy(); });
  WString const name = CoreText(RARuziv::GetAttachmentName(attachment)).ToWString();
  document.CreateNameTree(u"EmbeddedFiles").Put(CPDFString(name, document, false, false), object);
  destroy.Dismiss();
  return attachment;
}

void CheckSubtype(CCollectionSchemaField const& field, CollectionSchemaFieldSubtype subtype, char const* failure) {
  if (field.GetSubtype() != subtype) throw Refusal(failure);
}

void CheckText(CCollectionSchemaField const& field) {
  CheckSubtype(field, CollectionSchemaFieldSubtype::Text, "The collection schema field subtype should be a Text.");
}

void CheckNumber(CCollectionSchemaField const& field) {
  CheckSubtype(field, CollectionSchemaFieldSubtype::Number, "The collection schema field subtype should be a Number.");
}

void CheckFound(Bool16 isFound) {
  if (!isFound) throw Refusal("Specified field not found");
}

}  // namespace

CFileAttachment::CFileAttachment(CDocument const& document, WString const& path)
    : CFileAttachment(document, Embed(document, path)) {}

WString CFileAttachment::GetFileName() const {
  return CoreText(RARuziv::GetAttachmentName(implementation_->Get())).ToWString();
}

void CFileAttachment::SaveToFile(WString const& path) const {
  CoreAttachment const attachment = implementation_->Get();
  NewFile target(FileNameOf(path));
  constexpr char kFailure[] = "Can't save attachment to the file.";
  if (!target.IsSafe()) throw Coded<std::runtime_error>(EngineError::WriteFailed, kFailure);
  CoreFileHolder file = Open(StringToWString(target.Path()), FileOpenMode::Write | FileOpenMode::Create, kFailure);
  RARuziv::WriteAttachment(attachment, file.Get());
  bool const isClosed = BrioSupport::CloseFile(std::exchange(*file.Receive(), nullptr)) == EngineError::None;
  if (!isClosed || !target.TakePlace())
    throw Coded<std::runtime_error>(EngineError::WriteFailed, "The file can't be closed in a proper way.");
}

void CFileAttachment::UpdateFromFile(WString const& path) {
  CoreAttachment const attachment = implementation_->Get();
  CoreFileHolder const file =
      Open(path, FileOpenMode::Read, "Can't update attachment. The input file invalid or doesn't exists.");
  RARuziv::UpdateAttachment(attachment, file.Get(), nullptr, nullptr, nullptr);
}

WString CFileAttachment::GetCollectionItemString(CCollectionSchemaField const& field) const {
  CheckText(field);
  CoreText const value;
  CheckFound(RARuziv::GetItemText(implementation_->Get(), field.GetKey(), value.Get()));
  return value.ToWString();
}

void CFileAttachment::SetCollectionItemString(CCollectionSchemaField const& field, WString const& value) {
  CheckText(field);
  RARuziv::SetItemText(implementation_->Get(), field.GetKey(), CoreText(value).Get());
}

float CFileAttachment::GetCollectionItemNumber(CCollectionSchemaField const& field) const {
  CheckNumber(field);
  float value = 0;
  CheckFound(RARuziv::GetItemNumber(implementation_->Get(), field.GetKey(), &value));
  return value;
}

void CFileAttachment::SetCollectionItemNumber(CCollectionSchemaField const& field, float value) {
  CheckNumber(field);
  RARuziv::SetItemNumber(implementation_->Get(), field.GetKey(), value);
}
