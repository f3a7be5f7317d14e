#include "pdfobjects/dictionary.h"

#include "engine/api/core.h"
#include "engine/api/pd_metadata.h"
#include "engine/api/raruziv_documents.h"
#include "framework/core_text.h"

namespace {

constexpr int32_t kUsualEntries = 2;

}  // namespace

CPDFDict::CPDFDict(ObjectPlace const& place, bool indirect)
    : CPDFObject(place.owner, Qor::NewDictionary(place.store, indirect, kUsualEntries)) {}

std::unique_ptr<CPDFObject> CPDFDict::Get(WString const& key) const {
  return MakePDFObject(implementation_->Owner(), Qor::GetByKey(GetQorObj(), WStringToString(key).c_str()));
}

std::unique_ptr<CPDFObject> CPDFDict::Get(CPDFObject const* key) const {
  return key ? MakePDFObject(implementation_->Owner(), Qor::GetByName(GetQorObj(), key->GetQorObj())) : nullptr;
}

bool CPDFDict::Contains(WString const& key) const {
  return !key.empty() && Qor::HasKey(GetQorObj(), WStringToString(key).c_str());
}

bool CPDFDict::Contains(CPDFObject const* key) const { return key && Qor::HasName(GetQorObj(), key->GetQorObj()); }

void CPDFDict::Put(WString const& key, CPDFObject const* value) {
  if (!key.empty()) Qor::PutByKey(GetQorObj(), WStringToString(key).c_str(), QorObjOf(value));
}

void CPDFDict::Put(CPDFObject const* key, CPDFObject const* value) {
  if (key) Qor::PutByName(GetQorObj(), key->GetQorObj(), QorObjOf(value));
}

void CPDFDict::Remove(WString const& key) {
  if (!key.empty()) Qor::RemoveByKey(GetQorObj(), WStringToString(key).c_str());
}

void CPDFDict::Remove(CPDFObject const* key) {
  if (key) Qor::RemoveByName(GetQorObj(), key->GetQorObj());
}

std::vector<boost::shared_ptr<CPDFObject>> CPDFDict::GetKeys() const {
  struct Keys {
    Container const owner;
    std::vector<boost::shared_ptr<CPDFObject>> objects;
  } keys{implementation_->Owner(), {}};
  auto const add = [](QorObj key, QorObj, void* data) -> Bool16 {
    auto& keys = *static_cast<Keys*>(data);
    keys.objects.emplace_back(MakePDFObject(keys.owner, key));
    return true;
  };
  Qor::EnumEntries(GetQorObj(), add, &keys);
  return std::move(keys.objects);
}

std::optional<WString> CPDFDict::GetXMPMetadata() const {
  CoreTextHandle packet = nullptr;
  if (!PDMetadata::GetObjectPacket(GetQorObj(), &packet)) return std::nullopt;
  return CoreText(packet).ToWString();
}

void CPDFDict::SetXMPMetadata(std::optional<WString> const& packet) {
  QorObj const dictionary = GetQorObj();
  if (packet) return PDMetadata::SetObjectPacket(dictionary, CoreText(*packet).Get());
  if (!Qor::HasKey(dictionary, "Metadata")) return;
  CoreDoc const document = RARuziv::GetStoreDocument(Qor::GetStore(dictionary));
  if (RARuziv::RequestPermission(document, RARuziv::kDocumentObject, PermOperation::Modify, nullptr) !=
      PermStatus::Granted) {
    Core::Raise(EngineError::NotPermitted);
  }
  Qor::RemoveByKey(dictionary, "Metadata");
}
