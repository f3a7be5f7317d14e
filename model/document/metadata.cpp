// What a document says of itself: information entries, XMP metadata, identifiers.
#include "document/document.h"
#include "engine/api/pd_metadata.h"
#include "framework/core_text.h"

// ---- Information entries --------------------------------------------------------------------------------------------

WString CDocument::GetInfo(WString const& key) const {
  // The text is const because only what lies behind its handle changes: the engine writes the
  // value through Get(), and ToWString then reads it back.
  CoreText const value;
  RARuziv::GetInfo(GetCoreDocument(), CoreText(key).Get(), value.Get());
  return value.ToWString();
}

void CDocument::SetInfo(WString const& key, WString const& value) {
  // Both CoreText temporaries live until the end of this statement, so their handles stay valid
  // for the whole call. Storing a handle in a variable and using it in a later statement would
  // break that.
  RARuziv::SetInfo(GetCoreDocument(), CoreText(key).Get(), CoreText(value).Get());
}

CPDFDict CDocument::GetInfoDict() const {
  return {*this, Qor::GetInfoDictionary(RARuziv::GetObjectStore(GetCoreDocument()))};
}

// ---- XMP metadata ---------------------------------------------------------------------------------------------------

WString CDocument::GetXMPMetadata() const { return CoreText(PDMetadata::GetPacket(GetCoreDocument())).ToWString(); }

void CDocument::SetXMPMetadata(WString const& packet) {
  PDMetadata::SetPacket(GetCoreDocument(), CoreText(packet).Get());
}

WString CDocument::GetXMPMetadataProperty(WString const& namespaceURI, WString const& path) const {
  // The namespace URI and the path together name the property; a prefix is not needed for reading,
  // as in XMP it is only the short form in which the namespace is written.
  return CoreText(PDMetadata::GetProperty(GetCoreDocument(), CoreText(namespaceURI).Get(), CoreText(path).Get()))
      .ToWString();
}

void CDocument::SetXMPMetadataProperty(WString const& namespaceURI, WString const& prefix, WString const& path,
                                       WString const& value) {
  PDMetadata::SetProperty(GetCoreDocument(), CoreText(namespaceURI).Get(), CoreText(prefix).Get(), CoreText(path).Get(),
                          CoreText(value).Get());
}

int32_t CDocument::CountXMPMetadataArrayItems(WString const& namespaceURI, WString const& path) const {
  return PDMetadata::CountItems(GetCoreDocument(), CoreText(namespaceURI).Get(), CoreText(path).Get());
}

// The index goes to the engine unchanged, as it does in SetXMPMetadataArrayItem, so both count
// items in the same way.
WString CDocument::GetXMPMetadataArrayItem(WString const& namespaceURI, WString const& path, int32_t index) const {
  return CoreText(PDMetadata::GetItem(GetCoreDocument(), CoreText(namespaceURI).Get(), CoreText(path).Get(), index))
      .ToWString();
}

void CDocument::SetXMPMetadataArrayItem(WString const& namespaceURI, WString const& prefix, WString const& path,
                                        int32_t index, WString const& value) {
  PDMetadata::SetItem(GetCoreDocument(), CoreText(namespaceURI).Get(), CoreText(prefix).Get(), CoreText(path).Get(),
                      index, CoreText(value).Get());
}

WString CDocument::GetMergedXMPKeywords() const {
  return CoreText(PDMetadata::GetMergedKeywords(GetCoreDocument())).ToWString();
}

void CDocument::MergeXMPKeywords() { PDMetadata::MergeKeywords(GetCoreDocument()); }

// ---- Base URI and identifier ----------------------------------------------------------------------------------------

WString CDocument::GetBaseURI() const {
  // The base URI is the Base entry of the URI dictionary in the document catalog. The string is
  // taken by its length and not up to a zero byte.
  QorObj const catalog = Qor::GetCatalog(RARuziv::GetObjectStore(GetCoreDocument()));
  int32_t length = 0;
  char const* const bytes = Qor::GetStringBytes(Qor::GetByKey(Qor::GetByKey(catalog, "URI"), "Base"), &length);
  return StringToWString({bytes, size_t(length)});
}

void CDocument::SetBaseURI(WString const& uri) {
  QorDoc const store = RARuziv::GetObjectStore(GetCoreDocument());
  QorObj const catalog = Qor::GetCatalog(store);
  // A URI entry that is absent or not a dictionary is replaced by a new dictionary. One that is
  // there is kept, so its other entries survive a change of Base.
  if (Qor::TypeOf(Qor::GetByKey(catalog, "URI")) != ObjectType::Dictionary) {
    Qor::PutByKey(catalog, "URI", Qor::NewDictionary(store, false, 1));
  }
  std::string const bytes = WStringToString(uri);
  // The dictionary is looked up again because it may have been put there just now.
  Qor::PutByKey(Qor::GetByKey(catalog, "URI"), "Base",
                Qor::NewString(store, false, bytes.data(), int32_t(bytes.size())));
}

namespace {

// The values are also the indexes into the two arrays of GetIdentifier, so they must stay 0 and 1.
enum IdentifierPart { kInstance, kPermanent };

std::unique_ptr<std::vector<uint8_t>> GetIdentifier(CoreDoc document, IdentifierPart part) {
  // Neither array has a value until the engine fills it, so they are read only after the call has
  // succeeded.
  char const* parts[2];
  int32_t lengths[2];
  if (!Qor::GetFileIdentifier(RARuziv::GetObjectStore(document), &parts[kInstance], &parts[kPermanent],
                              &lengths[kInstance], &lengths[kPermanent])) {
    // Null tells the caller that there is no identifier, which differs from one that is there but
    // empty.
    return nullptr;
  }
  // The bytes are copied, so the result does not depend on memory of the engine. With part
  // kPermanent and a length of 16, it gets bytes 0 to 15 of parts[1].
  return std::make_unique<std::vector<uint8_t>>(parts[part], parts[part] + lengths[part]);
}

}  // namespace

std::unique_ptr<std::vector<uint8_t>> CDocument::GetInstanceID() const {
  return GetIdentifier(GetCoreDocument(), kInstance);
}

std::unique_ptr<std::vector<uint8_t>> CDocument::GetPermanentID() const {
  return GetIdentifier(GetCoreDocument(), kPermanent);
}
