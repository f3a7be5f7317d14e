// A dictionary. Keys are names without "/", given as text or as a name object; a value or key object may be null.
#pragma once

#include <boost/shared_ptr.hpp>
#include <optional>
#include <vector>

#include "pdfobjects/object.h"

class CPDFDict : public CPDFObject {
 public:
  using CPDFObject::CPDFObject;
  CPDFDict(ObjectPlace const& place, bool indirect);  // empty

  // Null for an absent key.
  std::unique_ptr<CPDFObject> Get(WString const& key) const;
  std::unique_ptr<CPDFObject> Get(CPDFObject const* key) const;

  bool Contains(WString const& key) const;
  bool Contains(CPDFObject const* key) const;

  // Putting null removes the key. An empty text is no key, here and for Remove: nothing happens.
  void Put(WString const& key, CPDFObject const* value);
  void Put(CPDFObject const* key, CPDFObject const* value);

  void Remove(WString const& key);
  void Remove(CPDFObject const* key);

  std::vector<boost::shared_ptr<CPDFObject>> GetKeys() const;

  // The metadata of what the dictionary describes; none where it has none.
  std::optional<WString> GetXMPMetadata() const;
  void SetXMPMetadata(std::optional<WString> const& packet);

  WString ToString() const { return Describe(u"PDFDict"); }
};
