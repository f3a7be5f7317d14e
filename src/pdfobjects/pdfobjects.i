%{
#include "pdfobjects/array.h"
#include "pdfobjects/dictionary.h"
#include "pdfobjects/enumeration.h"
#include "pdfobjects/stream.h"
#include "pdfobjects/trees.h"
#include "pdfobjects/values.h"
%}

CALLBACK(PDFObjectEnumProc)
class CPDFObjectEnumProc {
 public:
  CPDFObjectEnumProc();
  virtual ~CPDFObjectEnumProc();
  virtual bool Call(CPDFObject *key, CPDFObject *value);
};

%typemap(csout) std::unique_ptr<CDocument> GetDocument {
    var document = Native.Made<Document>($imcall);
    if (document != null) document.IsView = true;
    return document;
  }

// A clone arrives as a plain object. This hands it over again as what it is.
%wrapper {
SWIGEXPORT void SWIGSTDCALL VXKLPDFObjectOfItsKind(void *object) {
  CPDFObject const &plain = *static_cast<CPDFObject *>(object);
  HandOver(MakePDFObject(ContainerForQorObj(plain.GetQorObj()), plain.GetQorObj()));
}
}
%typemap(csout) CPDFObject Clone { return OfItsKind(Native.Made<PDFObject>($imcall)); }

EXPORT(PDFObject)
class CPDFObject {
 public:
  virtual ~CPDFObject();
  CPDFObject Clone();
  CPDFObject Clone(CDocument const& document);
  CPDFObject Clone(CDocument const& document, bool indirect);
  CPDFObject Clone(CPDFObject const& other);
  CPDFObject Clone(CPDFObject const& other, bool indirect);
  CompareResult CompareTo(CPDFObject const& other);
  EQUALITY(CPDFObject, PDFHashValue)
  void Destroy();
  bool EnumPDFObjects(CPDFObjectEnumProc& procedure);
  WString ToString() const;
  READ_ONLY(std::unique_ptr<CDocument>, Document)
  READ_ONLY(bool, Indirect)
  READ_ONLY(int32_t, ID)
  READ_ONLY(uint16_t, Generation)
  READ_ONLY(int32_t, PDFHashValue)
  FROM_ADDRESS(CPDFObject)

 private:
  CPDFObject();
};
POINTER_VECTOR(PDFObject, CPDFObject)

EXPORT(PDFBoolean)
class CPDFBoolean : public CPDFObject {
 public:
  CPDFBoolean(bool value, CDocument& document, bool indirect);
  CPDFBoolean(bool value, CPDFObject const& sibling, bool indirect);
  ~CPDFBoolean();
  READ_ONLY(bool, Value)
  WString ToString() const;
};

EXPORT(PDFInteger)
class CPDFInteger : public CPDFObject {
 public:
  CPDFInteger(int32_t value, CDocument& document, bool indirect);
  CPDFInteger(int32_t value, CPDFObject const& sibling, bool indirect);
  ~CPDFInteger();
  READ_ONLY(int32_t, Value)
  WString ToString() const;
};

EXPORT(PDFReal)
class CPDFReal : public CPDFObject {
 public:
  CPDFReal(double value, CDocument& document, bool indirect);
  CPDFReal(double value, CPDFObject const& sibling, bool indirect);
  ~CPDFReal();
  READ_ONLY(double, Value)
  WString ToString() const;
};

EXPORT(PDFName)
class CPDFName : public CPDFObject {
 public:
  CPDFName(WString const& value, CDocument const& document, bool indirect);
  CPDFName(WString const& value, CPDFObject const& sibling, bool indirect);
  ~CPDFName();
  READ_ONLY(WString, Value)
  WString ToString() const;
};

EXPORT(PDFString)
class CPDFString : public CPDFObject {
 public:
  CPDFString(std::vector<uint8_t> const& bytes, CDocument& document, bool indirect, bool hex);
  CPDFString(std::vector<uint8_t> const& bytes, CPDFObject const& sibling, bool indirect, bool hex);
  CPDFString(WString const& text, CDocument& document, bool indirect, bool hex, bool unicode);
  CPDFString(WString const& text, CPDFObject const& sibling, bool indirect, bool hex, bool unicode);
  CPDFString(WString const& text, CDocument& document, bool indirect, bool hex);
  CPDFString(WString const& text, CPDFObject const& sibling, bool indirect, bool hex);
  ~CPDFString();
  READ_ONLY(std::vector<uint8_t>, Bytes)
  READ_ONLY(WString, Value)
  READ_ONLY(bool, StoredAsHex)
  WString ToString() const;
};

EXPORT(PDFArray)
class CPDFArray : public CPDFObject {
 public:
  CPDFArray(CDocument& document, bool indirect);
  CPDFArray(CPDFObject const& sibling, bool indirect);
  ~CPDFArray();
  READ_ONLY(int32_t, Length)
  std::unique_ptr<CPDFObject> Get(int32_t index);
  void Add(CPDFObject *value);
  void Insert(int32_t index, CPDFObject *value);
  void Put(int32_t index, CPDFObject *value);
  void Remove(CPDFObject *value);
  void RemoveAt(int32_t index);
  WString ToString();
};

EXPORT(PDFDict)
class CPDFDict : public CPDFObject {
 public:
  CPDFDict(CDocument& document, bool indirect);
  CPDFDict(CPDFObject const& sibling, bool indirect);
  ~CPDFDict();
  std::unique_ptr<CPDFObject> Get(CPDFObject *key);
  std::unique_ptr<CPDFObject> Get(WString const& key);
  bool Contains(CPDFObject *key);
  bool Contains(WString const& key);
  void Put(CPDFObject *key, CPDFObject *value);
  void Put(WString const& key, CPDFObject *value);
  void Remove(CPDFObject *key);
  void Remove(WString const& key);
  READ_PROPERTY(std::vector<boost::shared_ptr<CPDFObject>>, Keys)  // as texts in C#
  PROPERTY(std::optional<WString>, XMPMetadata)
  WString ToString();
};

// Callers give and get a System.IO.Stream (managed/classes/PDFObjects.cs).
%csmethodmodifiers CPDFStream::CPDFStream "internal";
%csmethodmodifiers CPDFStream::GetOutputNozzle "internal";
%csmethodmodifiers CPDFStream::SetDataInternal "internal";
%typemap(csclassmodifiers) OutputNozzle "partial class"
EXPORT(PDFStream)
class CPDFStream : public CPDFObject {
 public:
  CPDFStream(BaseInputNozzle *source, CDocument& document, CPDFDict *dictionary, CPDFDict *filterParameters);
  CPDFStream(BaseInputNozzle *source, CPDFObject const& sibling, CPDFDict *dictionary, CPDFDict *filterParameters);
  ~CPDFStream();
  READ_ONLY(CPDFDict, Dict)
  READ_ONLY(int32_t, Length)
  READ_ONLY(uint32_t, StreamPos)
  OutputNozzle GetOutputNozzle(StreamMode mode) const;
  void SetDataInternal(BaseInputNozzle *source, CPDFDict *dictionary, CPDFDict *filterParameters);
  WString ToString() const;
};

EXPORT_AS(OutputNozzle, OutputNozzle)
class OutputNozzle {
 public:
  ~OutputNozzle();
  std::vector<uint8_t> read(int32_t count);

 private:
  OutputNozzle();
};

EXPORT(NameTree)
class CNameTree {
 public:
  CNameTree(CDocument const& document);
  ~CNameTree();
  std::unique_ptr<CPDFObject> Get(CPDFString key);
  void Put(CPDFString key, CPDFObject value);
  void Remove(CPDFString key);
  void EnumEntries(CPDFObjectEnumProc& procedure);
  READ_ONLY(CPDFDict, PDFDict)
  EQUALITY(CNameTree, PDFDict.GetHashCode())
};

EXPORT(NumberTree)
class CNumberTree {
 public:
  CNumberTree(CDocument& document);
  ~CNumberTree();
  std::unique_ptr<CPDFObject> Get(int32_t key);
  void Put(int32_t key, CPDFObject value);
  void Remove(int32_t key);
  READ_ONLY(CPDFDict, PDFDict)
  EQUALITY(CNumberTree, PDFDict.GetHashCode())
};
