// The objects that hold a value, which is fixed when they are made: booleans, numbers, names and strings.
#pragma once

#include <vector>

#include "pdfobjects/object.h"

class CPDFBoolean : public CPDFObject {
 public:
  using CPDFObject::CPDFObject;
  CPDFBoolean(bool value, ObjectPlace const& place, bool indirect)
      : CPDFObject(place.owner, Qor::NewBoolean(place.store, indirect, value)) {}

  bool GetValue() const { return Qor::GetBoolean(GetQorObj()); }
  WString ToString() const;
};

class CPDFInteger : public CPDFObject {
 public:
  using CPDFObject::CPDFObject;
  CPDFInteger(int32_t value, ObjectPlace const& place, bool indirect)
      : CPDFObject(place.owner, Qor::NewInteger(place.store, indirect, value)) {}

  int32_t GetValue() const { return Qor::GetInteger(GetQorObj()); }
  WString ToString() const;
};

// Keeps the precision of a float.
class CPDFReal : public CPDFObject {
 public:
  using CPDFObject::CPDFObject;
  CPDFReal(double value, ObjectPlace const& place, bool indirect)
      : CPDFObject(place.owner, Qor::NewFloat(place.store, indirect, float(value))) {}

  double GetValue() const { return Qor::GetFloat(GetQorObj()); }
  WString ToString() const;
};

// A name, without the "/".
class CPDFName : public CPDFObject {
 public:
  using CPDFObject::CPDFObject;
  CPDFName(WString const& value, ObjectPlace const& place, bool indirect)
      : CPDFObject(place.owner, Qor::NewName(place.store, indirect, WStringToString(value).c_str())) {}

  WString GetValue() const;
  WString ToString() const { return Describe(u"PDFName", u", Value=" + GetValue()); }
};

// Bytes, which may be those of a text. `hex` writes them in hexadecimal.
class CPDFString : public CPDFObject {
 public:
  using CPDFObject::CPDFObject;
  CPDFString(std::vector<uint8_t> const& bytes, ObjectPlace const& place, bool indirect, bool hex);

  // Encoded as briefly as it can be; `unicode` always takes UTF-16.
  CPDFString(WString const& text, ObjectPlace const& place, bool indirect, bool hex, bool unicode = false);

  std::vector<uint8_t> GetBytes() const;
  WString GetValue() const;  // the bytes read as a text
  bool GetStoredAsHex() const { return Qor::IsHex(GetQorObj()); }
  WString ToString() const;
};
