%{
#include "pdfobjects/array.h"
#include "pdfobjects/dictionary.h"
#include "pdfobjects/enumeration.h"
#include "pdfobjects/stream.h"
#include "pdfobjects/trees.h"
#include "pdfobjects/values.h"
%}

/// Gets PDF objects one by one: derive from it and override Call.
CALLBACK(PDFObjectEnumProc)
class CPDFObjectEnumProc {
 public:
  /// One that stops at once.
  CPDFObjectEnumProc();
  virtual ~CPDFObjectEnumProc();
  /// Gets an entry: the key and value of a dictionary, the index and item of an array, or an object without a value.
  /// Answers whether to go on.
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

/// An object of a PDF file, live: it changes with the file, and fails once it is gone from there. Null stands for a PDF
/// null.
EXPORT(PDFObject)
class CPDFObject {
 public:
  virtual ~CPDFObject();
  /// A copy in the same document; indirect if this one is. Indirect objects within it are shared, not copied.
  CPDFObject Clone();
  /// A copy in another document.
  CPDFObject Clone(CDocument const& document);
  /// A copy in another document, with a number of its own (indirect) or as a part of other objects.
  CPDFObject Clone(CDocument const& document, bool indirect);
  /// A copy in the document of another object.
  CPDFObject Clone(CPDFObject const& other);
  /// A copy in the document of another object, with a number of its own (indirect) or as a part of other objects.
  CPDFObject Clone(CPDFObject const& other, bool indirect);
  /// A fixed order among objects: by type, then by value or number.
  CompareResult CompareTo(CPDFObject const& other);
  /// A number that equal objects share, as GetHashCode.
  EQUALITY(CPDFObject, PDFHashValue)
  /// Removes it from its document. References to it read as null from then on. Direct names, numbers and booleans stay:
  /// set their key to null.
  void Destroy();
  /// Gives a procedure the entries of a dictionary or an array, until it answers false. Answers whether it got them
  /// all.
  bool EnumPDFObjects(CPDFObjectEnumProc& procedure);
  WString ToString() const;
  /// The document that it belongs to; null when that is not open. Disposing of what this answers does not close the
  /// document.
  READ_ONLY(std::unique_ptr<CDocument>, Document)
  /// Whether it has a number of its own, by which others refer to it.
  READ_ONLY(bool, Indirect)
  /// The number of an indirect object. Throws for others.
  READ_ONLY(int32_t, ID)
  /// The generation of an indirect object, mostly 0. Throws for others.
  READ_ONLY(uint16_t, Generation)
  READ_ONLY(int32_t, PDFHashValue)
  FROM_ADDRESS(CPDFObject)

 private:
  CPDFObject();
};
POINTER_VECTOR(PDFObject, CPDFObject)

/// True or false.
EXPORT(PDFBoolean)
class CPDFBoolean : public CPDFObject {
 public:
  /// A new one in the document. An indirect one has a number of its own; others can only be parts of other objects.
  CPDFBoolean(bool value, CDocument& document, bool indirect);
  /// A new one in the document of another object.
  CPDFBoolean(bool value, CPDFObject const& sibling, bool indirect);
  ~CPDFBoolean();
  /// The value.
  READ_ONLY(bool, Value)
  WString ToString() const;
};

/// A whole number.
EXPORT(PDFInteger)
class CPDFInteger : public CPDFObject {
 public:
  /// A new one in the document. An indirect one has a number of its own; others can only be parts of other objects.
  CPDFInteger(int32_t value, CDocument& document, bool indirect);
  /// A new one in the document of another object.
  CPDFInteger(int32_t value, CPDFObject const& sibling, bool indirect);
  ~CPDFInteger();
  /// The value.
  READ_ONLY(int32_t, Value)
  WString ToString() const;
};

/// A number with a fraction, as precise as a float.
EXPORT(PDFReal)
class CPDFReal : public CPDFObject {
 public:
  /// A new one in the document. An indirect one has a number of its own; others can only be parts of other objects.
  CPDFReal(double value, CDocument& document, bool indirect);
  /// A new one in the document of another object.
  CPDFReal(double value, CPDFObject const& sibling, bool indirect);
  ~CPDFReal();
  /// The value.
  READ_ONLY(double, Value)
  WString ToString() const;
};

/// A name, without its slash.
EXPORT(PDFName)
class CPDFName : public CPDFObject {
 public:
  /// A new one in the document. An indirect one has a number of its own; others can only be parts of other objects.
  CPDFName(WString const& value, CDocument const& document, bool indirect);
  /// A new one in the document of another object.
  CPDFName(WString const& value, CPDFObject const& sibling, bool indirect);
  ~CPDFName();
  /// The value.
  READ_ONLY(WString, Value)
  WString ToString() const;
};

/// Bytes, which may be those of a text.
EXPORT(PDFString)
class CPDFString : public CPDFObject {
 public:
  /// A new one from bytes; with `hex` they are written in hexadecimal. An indirect one has a number of its own; others
  /// can only be parts of other objects.
  CPDFString(std::vector<uint8_t> const& bytes, CDocument& document, bool indirect, bool hex);
  /// A new one in the document of another object.
  CPDFString(std::vector<uint8_t> const& bytes, CPDFObject const& sibling, bool indirect, bool hex);
  /// A new one from a text, which takes UTF-16 if it must, or always with `unicode`.
  CPDFString(WString const& text, CDocument& document, bool indirect, bool hex, bool unicode);
  /// A new one in the document of another object.
  CPDFString(WString const& text, CPDFObject const& sibling, bool indirect, bool hex, bool unicode);
  /// A new one from a text, which takes UTF-16 if it must.
  CPDFString(WString const& text, CDocument& document, bool indirect, bool hex);
  /// A new one in the document of another object.
  CPDFString(WString const& text, CPDFObject const& sibling, bool indirect, bool hex);
  ~CPDFString();
  /// The bytes, as a copy.
  READ_ONLY(std::vector<uint8_t>, Bytes)
  /// The bytes read as a text.
  READ_ONLY(WString, Value)
  /// Whether it is written in hexadecimal.
  READ_ONLY(bool, StoredAsHex)
  WString ToString() const;
};

/// A list of objects, counted from 0. What is put into it stays live, unless it comes from another document: then a
/// copy is put in.
EXPORT(PDFArray)
class CPDFArray : public CPDFObject {
 public:
  /// A new, empty one in the document. An indirect one has a number of its own; others can only be parts of other
  /// objects.
  CPDFArray(CDocument& document, bool indirect);
  /// A new one in the document of another object.
  CPDFArray(CPDFObject const& sibling, bool indirect);
  ~CPDFArray();
  /// How many items it has.
  READ_ONLY(int32_t, Length)
  /// The item at an index; null for a PDF null, and outside the array.
  std::unique_ptr<CPDFObject> Get(int32_t index);
  /// Puts an object at the end; null is a PDF null.
  void Add(CPDFObject *value);
  /// Puts an object before the one at an index.
  void Insert(int32_t index, CPDFObject *value);
  /// Puts an object in the place of the one at an index.
  void Put(int32_t index, CPDFObject *value);
  /// Removes the first item that equals an object, if there is one.
  void Remove(CPDFObject *value);
  /// Removes the item at an index.
  void RemoveAt(int32_t index);
  WString ToString();
};

/// Objects by their keys, which are names without a slash. What is put into it stays live, unless it comes from another
/// document: then a copy is put in.
EXPORT(PDFDict)
class CPDFDict : public CPDFObject {
 public:
  /// A new, empty one in the document. An indirect one has a number of its own; others can only be parts of other
  /// objects.
  CPDFDict(CDocument& document, bool indirect);
  /// A new one in the document of another object.
  CPDFDict(CPDFObject const& sibling, bool indirect);
  ~CPDFDict();
  /// The value of a key, given as a PDFName; null for an absent one.
  std::unique_ptr<CPDFObject> Get(CPDFObject *key);
  /// The value of a key; null for an absent one.
  std::unique_ptr<CPDFObject> Get(WString const& key);
  /// Whether it has a key, given as a PDFName.
  bool Contains(CPDFObject *key);
  /// Whether it has a key.
  bool Contains(WString const& key);
  /// Sets the value of a key, given as a PDFName. Null removes it.
  void Put(CPDFObject *key, CPDFObject *value);
  /// Sets the value of a key. Null removes it.
  void Put(WString const& key, CPDFObject *value);
  /// Removes a key, given as a PDFName, if it is there.
  void Remove(CPDFObject *key);
  /// Removes a key if it is there.
  void Remove(WString const& key);
  READ_PROPERTY(std::vector<boost::shared_ptr<CPDFObject>>, Keys)  // as texts in C#
  /// XML about what the dictionary describes, such as a picture; null when there is none, and to remove it.
  PROPERTY(std::optional<WString>, XMPMetadata)
  WString ToString();
};

// Callers give and get a System.IO.Stream (managed/classes/PDFObjects.cs).
%csmethodmodifiers CPDFStream::CPDFStream "internal";
%csmethodmodifiers CPDFStream::GetOutputNozzle "internal";
%csmethodmodifiers CPDFStream::SetDataInternal "internal";
%typemap(csclassmodifiers) OutputNozzle "partial class"
/// A dictionary with data.
EXPORT(PDFStream)
class CPDFStream : public CPDFObject {
 public:
  CPDFStream(BaseInputNozzle *source, CDocument& document, CPDFDict *dictionary, CPDFDict *filterParameters);
  CPDFStream(BaseInputNozzle *source, CPDFObject const& sibling, CPDFDict *dictionary, CPDFDict *filterParameters);
  ~CPDFStream();
  /// The dictionary, live.
  READ_ONLY(CPDFDict, Dict)
  /// How many bytes the data have when they are decoded.
  READ_ONLY(int32_t, Length)
  /// Where the data begin in the file; only the lower 32 bits. All are set when they are in no file.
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

/// A sorted table of objects by texts, as documents have for destinations and attachments.
EXPORT(NameTree)
class CNameTree {
 public:
  /// A new, empty one that is attached nowhere yet.
  CNameTree(CDocument const& document);
  ~CNameTree();
  /// The value of a key; null for an absent one.
  std::unique_ptr<CPDFObject> Get(CPDFString key);
  /// Sets the value of a key.
  void Put(CPDFString key, CPDFObject value);
  /// Removes a key if it is there.
  void Remove(CPDFString key);
  /// Gives a procedure all keys and values, in the order of the keys, until it answers false.
  void EnumEntries(CPDFObjectEnumProc& procedure);
  /// The tree as an object of the file.
  READ_ONLY(CPDFDict, PDFDict)
  EQUALITY(CNameTree, PDFDict.GetHashCode())
};

/// A sorted table of objects by integers.
EXPORT(NumberTree)
class CNumberTree {
 public:
  /// A new, empty one that is attached nowhere yet.
  CNumberTree(CDocument& document);
  ~CNumberTree();
  /// The value of a key; null for an absent one.
  std::unique_ptr<CPDFObject> Get(int32_t key);
  /// Sets the value of a key.
  void Put(int32_t key, CPDFObject value);
  /// Removes a key if it is there.
  void Remove(int32_t key);
  /// The tree as an object of the file.
  READ_ONLY(CPDFDict, PDFDict)
  EQUALITY(CNumberTree, PDFDict.GetHashCode())
};
