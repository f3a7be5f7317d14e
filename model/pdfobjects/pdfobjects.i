%{
#include "pdfobjects/array.h"
#include "pdfobjects/dictionary.h"
#include "pdfobjects/enumeration.h"
#include "pdfobjects/stream.h"
#include "pdfobjects/trees.h"
#include "pdfobjects/values.h"
%}

/// Receives PDF objects one by one: derive from it and override Call.
CALLBACK(PDFObjectEnumProc)
class CPDFObjectEnumProc {
 public:
  /// Creates a procedure that stops at once.
  CPDFObjectEnumProc();
  virtual ~CPDFObjectEnumProc();
  /// Called for each entry of a dictionary or array, or for each object. Returns whether to go on.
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

/// An object of a PDF file. Changes in it are changes of the file. It cannot be used after it was destroyed or its
/// document was closed. Null stands for a PDF null.
EXPORT(PDFObject)
class CPDFObject {
 public:
  virtual ~CPDFObject();
  /// Creates a copy in the same document; indirect if this object is. Indirect objects within it are shared, not
  /// copied.
  CPDFObject Clone();
  /// Creates a copy in another document.
  CPDFObject Clone(CDocument const& document);
  CPDFObject Clone(CDocument const& document, bool indirect);
  /// Creates a copy in the document of another object.
  CPDFObject Clone(CPDFObject const& other);
  CPDFObject Clone(CPDFObject const& other, bool indirect);
  /// Compares two objects by type, then by value or number, which gives them a fixed order.
  CompareResult CompareTo(CPDFObject const& other);
  /// A number that equal objects share, the same as `GetHashCode` returns.
  EQUALITY(CPDFObject, PDFHashValue)
  /// Removes the object from its document. References to it read as null from then on. Direct names, numbers and
  /// booleans stay: set their key to null.
  void Destroy();
  /// Passes the entries of a dictionary or an array to a procedure, until it returns false. Returns whether the
  /// procedure got them all.
  bool EnumPDFObjects(CPDFObjectEnumProc& procedure);
  WString ToString() const;
  /// The document of the object; null for an object that belongs to none yet. Throws for the dictionary of a
  /// `Container` that stands in the content itself. Disposing of this view does not close the document.
  READ_ONLY(std::unique_ptr<CDocument>, Document)
  /// Whether the object has a number of its own, by which others refer to it.
  READ_ONLY(bool, Indirect)
  /// The number of an indirect object, which may change when the document is saved with `SaveFlags.Full`. Throws for a
  /// direct one.
  READ_ONLY(int32_t, ID)
  /// The generation of an indirect object, mostly 0. Throws for a direct one.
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
  /// Creates a boolean in a document.
  CPDFBoolean(bool value, CDocument& document, bool indirect);
  /// Creates a boolean in the document of another object.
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
  /// Creates a whole number in a document.
  CPDFInteger(int32_t value, CDocument& document, bool indirect);
  /// Creates a whole number in the document of another object.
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
  /// Creates a number in a document.
  CPDFReal(double value, CDocument& document, bool indirect);
  /// Creates a number in the document of another object.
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
  /// Creates a name in a document.
  CPDFName(WString const& value, CDocument const& document, bool indirect);
  /// Creates a name in the document of another object.
  CPDFName(WString const& value, CPDFObject const& sibling, bool indirect);
  ~CPDFName();
  /// The value.
  READ_ONLY(WString, Value)
  WString ToString() const;
};

/// A string of bytes, which may stand for a text.
EXPORT(PDFString)
class CPDFString : public CPDFObject {
 public:
  /// Creates a string from bytes.
  CPDFString(std::vector<uint8_t> const& bytes, CDocument& document, bool indirect, bool hex);
  /// Creates a string from bytes in the document of another object.
  CPDFString(std::vector<uint8_t> const& bytes, CPDFObject const& sibling, bool indirect, bool hex);
  /// Creates a string from a text, as UTF-16 where that is needed or wanted.
  CPDFString(WString const& text, CDocument& document, bool indirect, bool hex, bool unicode);
  /// Creates a string from a text in the document of another object, as UTF-16 where that is needed or wanted.
  CPDFString(WString const& text, CPDFObject const& sibling, bool indirect, bool hex, bool unicode);
  /// Creates a string from a text, as UTF-16 where that is needed.
  CPDFString(WString const& text, CDocument& document, bool indirect, bool hex);
  /// Creates a string from a text in the document of another object, as UTF-16 where that is needed.
  CPDFString(WString const& text, CPDFObject const& sibling, bool indirect, bool hex);
  ~CPDFString();
  /// A copy of the bytes.
  READ_ONLY(std::vector<uint8_t>, Bytes)
  /// The text that the bytes stand for.
  READ_ONLY(WString, Value)
  /// Whether the file has the string in hexadecimal digits.
  READ_ONLY(bool, StoredAsHex)
  WString ToString() const;
};

/// A list of objects, counted from 0. An object that is put into it stays the same one. A copy is put in when it comes
/// from another document, or is a direct one that lies elsewhere already.
EXPORT(PDFArray)
class CPDFArray : public CPDFObject {
 public:
  /// Creates an empty array in a document.
  CPDFArray(CDocument& document, bool indirect);
  /// Creates an empty array in the document of another object.
  CPDFArray(CPDFObject const& sibling, bool indirect);
  ~CPDFArray();
  /// The number of items.
  READ_ONLY(int32_t, Length)
  /// An item; null for a PDF null, and outside the array.
  std::unique_ptr<CPDFObject> Get(int32_t index);
  /// Adds an object at the end.
  void Add(CPDFObject *value);
  /// Adds an object before another item.
  void Insert(int32_t index, CPDFObject *value);
  /// Replaces an item. An array that is too short is filled up with PDF nulls.
  void Put(int32_t index, CPDFObject *value);
  /// Removes the first item that equals an object, if there is one.
  void Remove(CPDFObject *value);
  /// Removes an item.
  void RemoveAt(int32_t index);
  WString ToString();
};

/// Objects with keys, which are names without a slash. An object that is put into it stays the same one. A copy is put
/// in when it comes from another document, or is a direct one that lies elsewhere already.
EXPORT(PDFDict)
class CPDFDict : public CPDFObject {
 public:
  /// Creates an empty dictionary in a document.
  CPDFDict(CDocument& document, bool indirect);
  /// Creates an empty dictionary in the document of another object.
  CPDFDict(CPDFObject const& sibling, bool indirect);
  ~CPDFDict();
  /// The value of a key, given as a PDFName; null for an absent one.
  std::unique_ptr<CPDFObject> Get(CPDFObject *key);
  /// The value of a key; null for an absent one.
  std::unique_ptr<CPDFObject> Get(WString const& key);
  /// Whether there is a key, given as a PDFName.
  bool Contains(CPDFObject *key);
  /// Whether there is a key.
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
  /// XML about what the dictionary describes, such as an image; null when there is none, and to remove it.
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
  /// The dictionary. Changes in it count at once.
  READ_ONLY(CPDFDict, Dict)
  /// The number of bytes of the decoded data.
  READ_ONLY(int32_t, Length)
  /// The position of the data in the file: only the lower 32 bits. All bits are set when the data are in no file.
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

/// A sorted table of objects with texts as keys, as documents have for destinations and attachments. Keys are equal
/// when their bytes are: programs write the same text in different encodings.
EXPORT(NameTree)
class CNameTree {
 public:
  /// Creates an empty table that is not attached to anything yet.
  CNameTree(CDocument const& document);
  ~CNameTree();
  /// The value of a key; null for an absent one.
  std::unique_ptr<CPDFObject> Get(CPDFString key);
  /// Sets the value of a key.
  void Put(CPDFString key, CPDFObject value);
  /// Removes a key if it is there.
  void Remove(CPDFString key);
  /// Passes all keys and values to a procedure, in the order of the keys, until it returns false.
  void EnumEntries(CPDFObjectEnumProc& procedure);
  /// The tree as an object of the file.
  READ_ONLY(CPDFDict, PDFDict)
  EQUALITY(CNameTree, PDFDict.GetHashCode())
};

/// A sorted table of objects with whole numbers as keys.
EXPORT(NumberTree)
class CNumberTree {
 public:
  /// Creates an empty table that is not attached to anything yet.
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
