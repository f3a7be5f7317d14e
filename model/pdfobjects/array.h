// An array. Items count from 0; a null item is a null object.
#pragma once

#include "pdfobjects/object.h"

class CPDFArray : public CPDFObject {
 public:
  using CPDFObject::CPDFObject;
  CPDFArray(ObjectPlace const& place, bool indirect);  // empty

  int32_t GetLength() const { return Qor::CountItems(GetQorObj()); }
  std::unique_ptr<CPDFObject> Get(int32_t index) const;  // null outside the array

  void Add(CPDFObject const* value) { Insert(GetLength(), value); }
  void Insert(int32_t index, CPDFObject const* value);  // before the item at the index
  void Put(int32_t index, CPDFObject const* value);     // in its place

  void Remove(CPDFObject const* value);  // the first item that equals it
  void RemoveAt(int32_t index);

  WString ToString() const;
};
