// PDF objects and the documents that hold them, as .NET calls them.
#include <gtest/gtest.h>
#include <malloc.h>

#include <functional>
#include <map>
#include <thread>
#include <typeindex>

#include "caller.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "pdfobjects/array.h"
#include "pdfobjects/arrays.h"
#include "pdfobjects/enumeration.h"
#include "pdfobjects/stream.h"
#include "pdfobjects/trees.h"

namespace {

// Failures are compared as whole texts, with the .NET exception's class in front. The same text
// serves for destroyed objects, closed documents and disposed nozzles.
constexpr char kGone[] =
    "ApplicationException: Object is no longer valid (perhaps a parent object was already destroyed)";

// A file whose catalog, object 1, has these entries.
Bytes Pdf(std::string const& entries, std::string const& objects = {}) {
  // There is no cross-reference table, so offsets need no care when entries or objects change. The
  // catalog has to stay object 1, because the trailer refers to it.
  return Bytes("%PDF-1.7\n1 0 obj <</Type /Catalog " + entries + ">> endobj\n" + objects + "\ntrailer <</Root 1 0 R>>");
}

// Through the export of the object's own class.
std::string TextOf(void* object) {
  // The key is the object's dynamic type, so a handle of the base class alone goes to the export
  // of PDFObject and shows less detail. A class that is not in the table makes at() throw. Trees
  // and documents must not be passed, since the pointer is taken for a CPDFObject.
  static std::map<std::type_index, Bstr (*)(void*)> const kExports = {
      {typeid(CPDFObject), CSharp_PDFObject_ToString}, {typeid(CPDFInteger), CSharp_PDFInteger_ToString},
      {typeid(CPDFReal), CSharp_PDFReal_ToString},     {typeid(CPDFBoolean), CSharp_PDFBoolean_ToString},
      {typeid(CPDFName), CSharp_PDFName_ToString},     {typeid(CPDFString), CSharp_PDFString_ToString},
      {typeid(CPDFDict), CSharp_PDFDict_ToString},     {typeid(CPDFArray), CSharp_PDFArray_ToString},
      {typeid(CPDFStream), CSharp_PDFStream_ToString},
  };
  return object ? TakeText(kExports.at(typeid(*static_cast<CPDFObject*>(object)))(object)) : "null";
}

// The temporary text lives until the call has returned, and the Object takes over the handle that
// comes back.
Object Get(void* dictionary, WString const& key) { return CSharp_PDFDict_Get__SWIG_1(dictionary, GivenText(key)); }

class PDFObjects : public testing::Test {
 protected:
  // Drops a failure that an earlier test may have left. The destructor then expects none, so a
  // test has to take each failure it provokes, and calls without a check of their own are still
  // known to have succeeded. Objects local to a test are gone by then, so their deletion is
  // covered too.
  PDFObjects() { TakeFailure(); }
  ~PDFObjects() override { EXPECT_EQ(TakeFailure(), ""); }

  // Constructed before the constructor's body and destroyed after the destructor's, so the library
  // is there for both calls of TakeFailure.
  CLibrary const library_;
};

TEST_F(PDFObjects, ArriveAsWhatTheyAre) {
  // In the raw string the backslash reaches the PDF, where \000 is the octal escape for a zero
  // byte. Likewise #20 in the name is a space, and the hex string 4869 is "Hi".
  Bytes file = Pdf(R"(/Integer -5 /Real 1234567.0 /Small .00001 /Boolean true /Name /A#20b /Text <4869> /Bytes (a\000b)
      /Array [1 [2] null] /Dict <</A 1>> /Stream 2 0 R /Indirect 3 0 R /Missing 9 0 R /Null null)",
                   "2 0 obj <</Length 3>> stream\nabc\nendstream endobj 3 0 obj 7 endobj");
  Object const document = CSharp_new_Document__SWIG_4(&file);
  ASSERT_EQ(TakeFailure(), "");
  Object const root = CSharp_Document_Root_get(document);
  EXPECT_EQ(TextOf(root), "[ PDFDict: Indirect=true, ID=1, Generation=0 ]");

  // Kind is the class in which the object arrives, text what its own export prints. Reals print
  // with six significant digits, so 1234567.0 becomes 1.23457e+06. Values behind a reference count
  // as indirect, and the array's length of 3 includes its null.
  struct {
    char16_t const* key;
    char const* kind;
    char const* text;
  } const rows[] = {
      {u"Integer", "PDFInteger", "[ PDFInteger: Indirect=false, Value=-5 ]"},
      {u"Real", "PDFReal", "[ PDFReal: Indirect=false, Value=1.23457e+06 ]"},
      {u"Small", "PDFReal", "[ PDFReal: Indirect=false, Value=1e-05 ]"},
      {u"Boolean", "PDFBoolean", "[ PDFBoolean: Indirect=false, Value=true ]"},
      {u"Name", "PDFName", "[ PDFName: Indirect=false, Value=A b ]"},
      {u"Text", "PDFString", "[ PDFString: Indirect=false, Value=Hi, Hex=true ]"},
      {u"Array", "PDFArray", "[ PDFArray: Indirect=false, Length=3 ]"},
      {u"Dict", "PDFDict", "[ PDFDict: Indirect=false ]"},
      {u"Stream", "PDFStream", "[ PDFStream: Indirect=true, ID=2, Generation=0 ]"},
      {u"Indirect", "PDFInteger", "[ PDFInteger: Indirect=true, ID=3, Generation=0, Value=7 ]"},
  };
  for (auto const& row : rows) {
    Object const value = Get(root, row.key);
    EXPECT_EQ(value.Kind(), row.kind);
    EXPECT_EQ(TextOf(value), row.text);
  }
  // A reference to an object that the file lacks, a null, an absent key and an empty key give the
  // same result: no object, and no failure either.
  for (char16_t const* missing : {u"Missing", u"Null", u"None", u""}) EXPECT_EQ(Get(root, missing).Kind(), "");

  Object const bytes = Get(root, u"Bytes");
  // The vector belongs to the caller, who has to delete it. The zero byte in the middle must not
  // end the data.
  void* const vector = CSharp_PDFString_Bytes_get(bytes);
  EXPECT_EQ(*static_cast<std::vector<uint8_t>*>(vector), (std::vector<uint8_t>{'a', 0, 'b'}));
  CSharp_delete_ByteVector(vector);
}

TEST_F(PDFObjects, AreMadeInDocumentsAndBesideOthers) {
  Object const document = CSharp_new_Document__SWIG_0();
  // The last argument makes the object indirect if 1 and direct if 0.
  Object const dictionary = CSharp_new_PDFDict__SWIG_0(document, 1);
  // Takes an object instead of a document: the new array belongs to the document of its neighbour.
  Object const array = CSharp_new_PDFArray__SWIG_1(dictionary, 0);
  GivenText const text(u"AB\u20AC"), name(u"Type"), key(u"Key");
  std::vector<uint8_t> const bytes = {0x48, 0x69};

  // Made in the document itself or beside one of its objects, by turns. The boolean is given as 2
  // and reads as true, so a value other than 1 counts as well.
  Object const values[] = {
      CSharp_new_PDFBoolean__SWIG_0(2, document, 0),
      CSharp_new_PDFInteger__SWIG_1(-5, array, 0),
      CSharp_new_PDFReal__SWIG_1(0.1, dictionary, 0),
      CSharp_new_PDFName__SWIG_0(name, document, 0),
      CSharp_new_PDFString__SWIG_0(const_cast<std::vector<uint8_t>*>(&bytes), document, 0, 1),
      CSharp_new_PDFString__SWIG_3(text, array, 0, 0, 1),
      CSharp_new_PDFString__SWIG_4(text, document, 0, 0),
  };
  for (Object const& value : values) CSharp_PDFArray_Add(array, value);
  // A null handle inserts a null entry, which moves the seven values to indexes 1 to 7 and makes
  // the length 8.
  CSharp_PDFArray_Insert(array, 0, nullptr);
  EXPECT_EQ(CSharp_PDFArray_Length_get(array), 8);
  CSharp_PDFDict_Put__SWIG_1(dictionary, key, array);

  // Through other handles.
  std::string texts;
  Object const sameArray = Get(dictionary, u"Key");
  // Goes one past the end on purpose. Index 0 holds the null and index 8 does not exist: both give
  // no object and no failure.
  for (int32_t i = 0; i < 9; ++i) {
    Object const value = CSharp_PDFArray_Get(sameArray, i);
    // Cuts off the class and the indirect flag, and keeps the text from "Value" on.
    if (value) texts += TextOf(value).substr(TextOf(value).find("Value"));
  }
  EXPECT_EQ(texts,
            "Value=true ]Value=-5 ]Value=0.1 ]Value=Type ]Value=Hi, Hex=true ]Value=AB\u20AC, Hex=false ]"
            "Value=AB\u20AC, Hex=false ]");
  // The number is stored in single precision, so 0.1 comes back as the float nearest to it,
  // widened to double.
  EXPECT_EQ(CSharp_PDFReal_Value_get(values[2]), double(0.1F));

  void* const utf16 = CSharp_PDFString_Bytes_get(values[5]);
  // The text is stored as UTF-16 with the high byte first, after the mark FE FF. The euro sign
  // U+20AC thus ends it as 20 AC.
  EXPECT_EQ(*static_cast<std::vector<uint8_t>*>(utf16), (std::vector<uint8_t>{0xFE, 0xFF, 0, 'A', 0, 'B', 0x20, 0xAC}));
  CSharp_delete_ByteVector(utf16);

  // Eight entries lose the -5 and then the null at index 0, which leaves six. Putting a null at
  // index 0 replaces the boolean there and does not shorten the array.
  CSharp_PDFArray_Remove(array, values[1]);
  CSharp_PDFArray_RemoveAt(array, 0);
  CSharp_PDFArray_Put(array, 0, nullptr);
  EXPECT_EQ(CSharp_PDFArray_Length_get(sameArray), 6);
  EXPECT_EQ(Object(CSharp_PDFArray_Get(sameArray, 0)).Kind(), "");
}

TEST_F(PDFObjects, KeysAreTextsOrNames) {
  Object const document = CSharp_new_Document__SWIG_0();
  Object const dictionary = CSharp_new_PDFDict__SWIG_0(document, 0);
  Object const value = CSharp_new_PDFInteger__SWIG_0(1, document, 0);
  GivenText const text(u"Größe"), empty(u"");
  Object const name = CSharp_new_PDFName__SWIG_0(text, document, 0);

  // Stored under a name object and found again by text, and the other way round below: both forms
  // lead to the same entry.
  CSharp_PDFDict_Put__SWIG_0(dictionary, name, value);
  EXPECT_EQ(CSharp_PDFDict_Contains__SWIG_1(dictionary, text), 1u);
  EXPECT_EQ(Object(CSharp_PDFDict_Get__SWIG_0(dictionary, name)).Kind(), "PDFInteger");
  void* const keys = CSharp_PDFDict_Keys_get(dictionary);
  EXPECT_EQ(CSharp_PDFObjectPtrVector_size(keys), 1u);
  Object const key = CSharp_PDFObjectPtrVector_getitem(keys, 0);
  // The key is read after its vector is deleted, so a handle taken from the vector must not depend
  // on it.
  CSharp_delete_PDFObjectPtrVector(keys);
  EXPECT_EQ(TakeText(CSharp_PDFName_Value_get(key)), "Größe");

  // None is no key.
  CSharp_PDFDict_Put__SWIG_0(dictionary, nullptr, value);
  CSharp_PDFDict_Put__SWIG_1(dictionary, empty, value);
  CSharp_PDFDict_Remove__SWIG_0(dictionary, nullptr);
  CSharp_PDFDict_Remove__SWIG_1(dictionary, empty);
  EXPECT_EQ(CSharp_PDFDict_Contains__SWIG_0(dictionary, nullptr), 0u);
  EXPECT_EQ(CSharp_PDFDict_Contains__SWIG_1(dictionary, empty), 0u);
  EXPECT_EQ(Object(CSharp_PDFDict_Get__SWIG_0(dictionary, nullptr)).Kind(), "");

  // Putting null under a key takes the entry away.
  CSharp_PDFDict_Put__SWIG_1(dictionary, text, nullptr);
  EXPECT_EQ(CSharp_PDFDict_Contains__SWIG_0(dictionary, name), 0u);
}

TEST_F(PDFObjects, CarryMetadata) {
  Object const document = CSharp_new_Document__SWIG_0();
  Object const dictionary = CSharp_new_PDFDict__SWIG_0(document, 0);
  GivenText const key(u"Metadata"), packet(u"<x:xmpmeta xmlns:x='adobe:ns:meta/'>Gr\u00F6\u00DFe</x:xmpmeta>");
  // Removing metadata that are not there is no failure.
  CSharp_PDFDict_XMPMetadata_set(dictionary, nullptr);
  EXPECT_EQ(TakeText(CSharp_PDFDict_XMPMetadata_get(dictionary)), "null");
  CSharp_PDFDict_XMPMetadata_set(dictionary, packet);
  EXPECT_NE(TakeText(CSharp_PDFDict_XMPMetadata_get(dictionary)).find("Gr\u00F6\u00DFe"), std::string::npos);
  CSharp_PDFDict_XMPMetadata_set(dictionary, nullptr);
  // Setting null removes the key itself and does not leave an empty stream behind.
  EXPECT_EQ(CSharp_PDFDict_Contains__SWIG_1(dictionary, key), 0u);

  // A reader who may not change the document.
  GivenText const path(StringToWString(CORPUS "/encrypted-r4-rc4-clear-metadata.pdf")), password(u"apples");
  Object const locked = CSharp_new_Document__SWIG_2(path, password, 0, 1);
  Object const root = CSharp_Document_Root_get(locked);
  CSharp_PDFDict_XMPMetadata_set(root, nullptr);
  // Compares the class and the code, 16 + 1 + 10 characters, and leaves the wording after them
  // open.
  EXPECT_EQ(TakeFailure().substr(0, 27), "LibraryException 1073938472");
  // The refused change must leave the packet in place.
  EXPECT_NE(TakeText(CSharp_PDFDict_XMPMetadata_get(root)), "null");
}

TEST_F(PDFObjects, FailCleanlyOnceTheyAreGone) {
  Object document = CSharp_new_Document__SWIG_0();
  Object const first = CSharp_new_PDFDict__SWIG_0(document, 1);
  // A second handle for the same object, found by its number. Destroying the object through the
  // first handle must end this one too.
  Object const same = CSharp_Document_FindPDFObjectByID(document, CSharp_PDFObject_ID_get(first));
  EXPECT_EQ(CSharp_PDFObject_SameTypeEquals(first, same), 1u);
  CSharp_PDFObject_Destroy(first);
  // New indirect objects may be given the number that has become free. The old handle must not
  // come to life again as one of them.
  for (int i = 0; i < 3; ++i) Object const takesTheNumber = CSharp_new_PDFDict__SWIG_0(document, 1);
  CSharp_PDFDict_Keys_get(same);
  EXPECT_EQ(TakeFailure(), kGone);
  // Comparing a handle with itself works even when its object is gone.
  EXPECT_EQ(CSharp_PDFObject_SameTypeEquals(same, same), 1u);

  // With the document, also when its handle is not the one that closes it.
  Object const root = CSharp_Document_Root_get(document);
  Object const tree = CSharp_new_NameTree(document);
  Object const other = CSharp_PDFObject_Document_get(root);
  EXPECT_EQ(other.Kind(), "Document");
  // Closes the document through a handle that came from one of its objects. The root, the tree and
  // the first handle of the document must notice it as well.
  CSharp_Document_DisposeChildren(other);
  for (auto const& use : std::initializer_list<std::function<void()>>{
           [&] { CSharp_PDFDict_Keys_get(root); },
           [&] { CSharp_PDFObject_Clone__SWIG_0(root); },
           [&] { CSharp_NameTree_PDFDict_get(tree); },
           [&] { CSharp_Document_Root_get(document); },
           [&] { CSharp_new_PDFInteger__SWIG_0(1, document, 0); },
       }) {
    use();
    EXPECT_EQ(TakeFailure(), kGone);
    // A call that failed must not hand out an object besides.
    EXPECT_EQ(TakeMade().object, nullptr);
  }
  // Disposing once more through the first handle is no failure, as the fixture checks at the end.
  CSharp_Document_DisposeChildren(document);
}

TEST_F(PDFObjects, RefuseWhatIsMissing) {
  Object const document = CSharp_new_Document__SWIG_0();
  Object const direct = CSharp_new_PDFDict__SWIG_0(document, 0);
  Object const tree = CSharp_new_NameTree(document);
  GivenText const text(u"text");
  // Each row calls an export with something missing. A missing object to work on is reported as a
  // null dereference, a missing argument as a null type or a null string. Where two are missing,
  // the order of the checks shows: text goes before document, and document before data source.
  struct {
    std::function<void()> call;
    char const* failure;
  } const rows[] = {
      {[] { CSharp_PDFDict_Keys_get(nullptr); }, "Attempt to dereference null CPDFDict *"},
      {[] { CSharp_PDFReal_ToString(nullptr); }, "Attempt to dereference null CPDFReal const *"},
      {[] { CSharp_delete_PDFDict(nullptr); }, "Attempt to dereference null CPDFDict *"},
      {[] { CSharp_delete_PDFObject(nullptr); }, "Attempt to dereference null CPDFObject *"},
      {[] { CSharp_PDFStream_GetOutputNozzle(nullptr, 0); }, "Attempt to dereference null CPDFStream const *"},
      {[] { CSharp_Document_FindPDFObjectByID(nullptr, 1); }, "Attempt to dereference null CDocument const *"},
      {[] { CSharp_new_PDFName__SWIG_0(nullptr, nullptr, 0); }, "null string"},
      {[&] { CSharp_new_PDFName__SWIG_0(text, nullptr, 0); }, "CDocument const & type is null"},
      {[&] { CSharp_new_PDFString__SWIG_2(text, nullptr, 0, 0, 0); }, "CDocument & type is null"},
      {[] { CSharp_new_PDFString__SWIG_0(nullptr, nullptr, 0, 0); },
       "std::vector<unsigned char > const & type is null"},
      {[] { CSharp_new_PDFArray__SWIG_1(nullptr, 0); }, "CPDFObject const & type is null"},
      {[] { CSharp_new_PDFStream__SWIG_0(nullptr, nullptr, nullptr, nullptr); }, "CDocument & type is null"},
      {[&] { CSharp_new_PDFStream__SWIG_0(nullptr, document, nullptr, nullptr); }, "BaseInputNozzle & type is null"},
      {[&] { CSharp_PDFObject_EnumPDFObjects(direct, nullptr); }, "CPDFObjectEnumProc & type is null"},
      {[&] { CSharp_NameTree_Put(tree, nullptr, nullptr); }, "Attempt to dereference null CPDFString"},
  };
  for (auto const& row : rows) {
    row.call();
    EXPECT_EQ(TakeFailure(), std::string("ArgumentNullException: ") + row.failure);
    EXPECT_EQ(TakeMade().object, nullptr);
  }
  // Direct objects have no number. Asking for one is a failure of another class than a missing
  // argument.
  CSharp_PDFObject_ID_get(direct);
  EXPECT_EQ(TakeFailure(), "ApplicationException: Attempt to get an ID number for a direct PDFObject");
  CSharp_PDFObject_Generation_get(direct);
  EXPECT_EQ(TakeFailure(), "ApplicationException: Attempt to get a generation number for a direct PDFObject");
}

TEST_F(PDFObjects, HaveAnOrder) {
  Object const document = CSharp_new_Document__SWIG_0();
  GivenText const a(u"a"), b(u"b");
  // Each is less than the next, the last two are equal.
  Object const objects[] = {
      CSharp_new_PDFInteger__SWIG_0(-2, document, 0), CSharp_new_PDFInteger__SWIG_0(7, document, 0),
      CSharp_new_PDFName__SWIG_0(a, document, 0),     CSharp_new_PDFName__SWIG_0(b, document, 0),
      CSharp_new_PDFName__SWIG_0(b, document, 0),
  };
  for (int i = 0; i < 5; i++) {
    for (int j = 0; j < 5; j++) {
      // The smaller index is 3 only for the pairs made of 3 and 4, the two equal names. For the
      // other pairs the order of the indexes is the expected order, tried from both sides.
      // Integers come before names.
      CompareResult const expected = i == j || std::min(i, j) == 3 ? CompareResult::Equal
                                     : i < j                       ? CompareResult::Less
                                                                   : CompareResult::Greater;
      EXPECT_EQ(CSharp_PDFObject_CompareTo(objects[i], objects[j]), int32_t(expected)) << i << " and " << j;
    }
  }
}

TEST_F(PDFObjects, CopiesBelongToTheirOwnDocument) {
  Object source = CSharp_new_Document__SWIG_0();
  Object target = CSharp_new_Document__SWIG_0();
  Object const dictionary = CSharp_new_PDFDict__SWIG_0(source, 1);
  // Direct, and still the copy made beside it becomes indirect: the neighbour decides the
  // document, not the kind of object.
  Object const neighbour = CSharp_new_PDFArray__SWIG_0(target, 0);
  Object const copies[] = {
      CSharp_PDFObject_Clone__SWIG_1(dictionary, target),
      CSharp_PDFObject_Clone__SWIG_2(dictionary, target, 0),
      CSharp_PDFObject_Clone__SWIG_3(dictionary, neighbour),
  };
  // Without a target the copy stays in the source document, where it is an object of its own and
  // not equal to the original.
  Object const own = CSharp_PDFObject_Clone__SWIG_0(dictionary);
  EXPECT_EQ(CSharp_PDFObject_CompareTo(own, own), 1);
  EXPECT_EQ(CSharp_PDFObject_SameTypeEquals(own, dictionary), 0u);

  // Copies in the other document must survive this, while the copy that stayed behind is gone with
  // its document.
  CSharp_Document_DisposeChildren(source);
  std::string texts;
  for (Object const& copy : copies) {
    // Copies arrive in the base class, although the original is a dictionary.
    EXPECT_EQ(copy.Kind(), "PDFObject");
    texts += CSharp_PDFObject_Indirect_get(copy) ? "indirect " : "direct ";
  }
  EXPECT_EQ(texts, "indirect direct indirect ");
  CSharp_PDFObject_Indirect_get(own);
  EXPECT_EQ(TakeFailure(), kGone);
  // The copies now depend on this document and end with it.
  CSharp_Document_DisposeChildren(target);
  CSharp_PDFObject_Indirect_get(copies[0]);
  EXPECT_EQ(TakeFailure(), kGone);
}

// ---- Procedures of the caller ---------------------------------------------------------------------------------------

struct Entries : CPDFObjectEnumProc {
  // The number of calls after which Call asks to stop. The default is far more than the documents
  // here need, so it also ends an enumeration that would run on.
  explicit Entries(int32_t most = 1000) : left(most) {}
  // Notes both objects as text before it runs atEachCall, which may close their document. With
  // most = 1 the first call already returns false.
  bool Call(CPDFObject* key, CPDFObject* value) override {
    for (CPDFObject* object : {key, value}) texts += TextOf(object);
    if (value) kept = std::make_unique<CPDFObject>(*value);
    if (atEachCall) atEachCall();
    return --left > 0;
  }

  // Counts down from the limit, so the limit minus this is the number of calls: 998 left of 1000
  // means two.
  int32_t left;
  std::string texts;
  // The last value that was not null. The copy is made as a CPDFObject, so it loses the class of
  // the original but can be used after the enumeration.
  std::unique_ptr<CPDFObject> kept;
  // Runs within the enumeration, to change or close what is being enumerated. Empty unless a test
  // sets it.
  std::function<void()> atEachCall;
};

TEST_F(PDFObjects, AreEnumerated) {
  Bytes file = Pdf("/A 1 /B [true 2 0 R]",
                   "2 0 obj 7 endobj 3 0 obj <</Type/ObjStm/N 0/First 0/Length 0>> stream\n\nendstream endobj");
  Object const document = CSharp_new_Document__SWIG_4(&file);
  Object const root = CSharp_Document_Root_get(document);

  Entries all, one(1), indirect;
  EXPECT_EQ(CSharp_PDFObject_EnumPDFObjects(root, &all), 1u);
  // The entries come in the order of their names, not of the file, which has Type in front.
  EXPECT_EQ(all.texts,
            "[ PDFName: Indirect=false, Value=A ][ PDFInteger: Indirect=false, Value=1 ]"
            "[ PDFName: Indirect=false, Value=B ][ PDFArray: Indirect=false, Length=2 ]"
            "[ PDFName: Indirect=false, Value=Type ][ PDFName: Indirect=false, Value=Catalog ]");
  EXPECT_EQ(TextOf(all.kept.get()), "[ PDFObject: Indirect=false ]");
  // The result is 0 when the procedure stopped the enumeration and 1 when it came to its end.
  EXPECT_EQ(CSharp_PDFObject_EnumPDFObjects(root, &one), 0u);
  EXPECT_EQ(one.left, 0);
  Object const array = Get(root, u"B");
  Entries growing;
  // Adds an entry at each call. The array had two when it started and just those are visited,
  // otherwise this would go on until the limit of 1000.
  growing.atEachCall = [&] { CSharp_PDFArray_Add(array, root); };
  EXPECT_EQ(CSharp_PDFObject_EnumPDFObjects(array, &growing), 1u);
  EXPECT_EQ(growing.left, 998);
  EXPECT_EQ(CSharp_Document_EnumIndirectPDFObjects(document, &indirect), 1u);
  // For indirect objects the key is the object and the value is null.
  EXPECT_EQ(indirect.texts,
            "[ PDFDict: Indirect=true, ID=1, Generation=0 ]null"
            "[ PDFInteger: Indirect=true, ID=2, Generation=0, Value=7 ]null");
  EXPECT_EQ(Object(CSharp_Document_FindPDFObjectByID(document, 3)).Kind(), "");  // only the file needs it

  // A procedure of the base class, with nothing behind it to call. The enumeration stops at once
  // instead of failing, and the caller deletes the procedure.
  CSharp_new_PDFObjectEnumProc();
  void* const withoutProcedure = TakeMade().object;
  EXPECT_EQ(CSharp_PDFObject_EnumPDFObjects(root, withoutProcedure), 0u);
  CSharp_delete_PDFObjectEnumProc(withoutProcedure);
}

TEST_F(PDFObjects, OneDamagedObjectHidesNoOther) {
  Bytes file = Pdf("/A [2 0 R 3 0 R 4 0 R]",
                   "2 0 obj 7 endobj 3 0 obj <</B 1 2>> endobj 4 0 obj 8 endobj "
                   "5 0 obj <</Filter /Unknown /Length 1>> stream\n1\nendstream endobj");
  Object const document = CSharp_new_Document__SWIG_4(&file);
  Object const root = CSharp_Document_Root_get(document), array = Get(root, u"A");
  // Object 3 has a 2 where a key must stand. Asking for it directly reports the damage.
  CSharp_PDFArray_Get(array, 1);
  EXPECT_NE(TakeFailure().find("the file is damaged"), std::string::npos);

  Entries items, indirect;
  EXPECT_EQ(CSharp_PDFObject_EnumPDFObjects(array, &items), 1u);
  // In an array the key is the index. The damaged entry keeps its place with a null value, and the
  // one after it is still visited.
  EXPECT_EQ(items.texts,
            "[ PDFInteger: Indirect=false, Value=0 ][ PDFInteger: Indirect=true, ID=2, Generation=0, Value=7 ]"
            "[ PDFInteger: Indirect=false, Value=1 ]null"
            "[ PDFInteger: Indirect=false, Value=2 ][ PDFInteger: Indirect=true, ID=4, Generation=0, Value=8 ]");
  EXPECT_EQ(CSharp_Document_EnumIndirectPDFObjects(document, &indirect), 1u);
  // Four calls for five objects: the damaged one is passed over without a failure.
  EXPECT_EQ(indirect.left, 996);

  Object const stream = CSharp_Document_FindPDFObjectByID(document, 5);
  // The length is that of the decoded data. With a filter that is not known it is 0 without a
  // failure, and the failure comes when the data are asked for decoded.
  EXPECT_EQ(CSharp_PDFStream_Length_get(stream), 0);
  CSharp_PDFStream_GetOutputNozzle(stream, 1);
  EXPECT_NE(TakeFailure().find("Decoding Unknown is not supported"), std::string::npos);
}

// Whoever is called in the midst of an operation may end what it works on.
TEST_F(PDFObjects, MayLoseTheirDocumentWhileItIsAtWork) {
  // A data source that closes the document at each read and still goes on delivering, three pieces
  // of 100000 bytes and then an empty one for the end. The operation thus has data left to store
  // when its document is already gone.
  struct Source : BaseInputNozzle {
    explicit Source(void* document) : document(document) {}
    std::vector<uint8_t> read(int32_t) override {
      CSharp_Document_DisposeChildren(document);
      return left-- > 0 ? std::vector<uint8_t>(100000, 'x') : std::vector<uint8_t>();
    }
    void* document;
    int left = 3;
  };
  for (int operation = 0; operation < 5; ++operation) {
    // Opened anew for each operation, because each one ends with a closed document. There are
    // several entries, so that an enumeration still has some ahead when the first call closes the
    // document.
    Bytes file = Pdf("/A 1 /B 2 /Names [(a) 1 (b) 2]", "2 0 obj <</Length 0>> stream\n\nendstream endobj");
    Object const document = CSharp_new_Document__SWIG_4(&file);
    Object const root = CSharp_Document_Root_get(document);
    Object const stream = CSharp_Document_FindPDFObjectByID(document, 2);
    Entries entries;
    entries.atEachCall = [&] { CSharp_Document_DisposeChildren(document); };
    Source source(document);
    switch (operation) {
      case 0:
        CSharp_PDFObject_EnumPDFObjects(root, &entries);
        break;
      case 1:
        CSharp_Document_EnumIndirectPDFObjects(document, &entries);
        break;
      case 2:
        // The catalog has a Names array of its own and so can be taken for a node of a name tree.
        CNameTree(*static_cast<CDocument*>(static_cast<void*>(document)),
                  RARuziv::GetNameTreeFromObject(static_cast<CPDFObject*>(static_cast<void*>(root))->GetQorObj()))
            .EnumEntries(entries);
        break;
      case 3:
        // Owns what may come back, so that it is released here.
        Object(CSharp_new_PDFStream__SWIG_0(&source, document, nullptr, nullptr));
        break;
      case 4:
        CSharp_PDFStream_SetDataInternal(stream, &source, nullptr, nullptr);
        break;
    }
    // Whether the operation itself fails is left open. It has to return, and afterwards the
    // objects must be known as gone.
    TakeFailure();
    CSharp_PDFDict_Keys_get(root);
    EXPECT_EQ(TakeFailure(), kGone);
  }
}

// ---- Streams --------------------------------------------------------------------------------------------------------

struct Chunks : BaseInputNozzle {
  // Can be read through once, since nothing sets next back. An empty chunk would be taken for the
  // end of the data.
  explicit Chunks(std::vector<std::string> chunks) : chunks(std::move(chunks)) {}
  // Ignores the count that was asked for and delivers a whole chunk, so the receiver must cope
  // with more than it wanted. An empty vector marks the end.
  std::vector<uint8_t> read(int32_t) override {
    if (next == chunks.size()) return {};
    std::string const& chunk = chunks[next++];
    return {chunk.begin(), chunk.end()};
  }
  std::vector<std::string> const chunks;
  size_t next = 0;
};

// Reads until an empty piece comes and ends each piece with a bar, so that the expected text also
// shows how the data were cut. A failed read gives null, and its failure is added to what was read
// before.
std::string ReadAll(void* nozzle, int32_t count) {
  std::string pieces;
  for (;;) {
    auto* const piece = static_cast<std::vector<uint8_t>*>(CSharp_OutputNozzle_read(nozzle, count));
    if (!piece) return pieces + TakeFailure();
    std::string const text(piece->begin(), piece->end());
    CSharp_delete_ByteVector(piece);
    if (text.empty()) return pieces;
    pieces += text + "|";
  }
}

TEST_F(PDFObjects, StreamsKeepWhatTheirSourceDelivers) {
  Object document = CSharp_new_Document__SWIG_0();
  Object const dictionary = CSharp_new_PDFDict__SWIG_0(document, 0);
  GivenText const filter(u"Filter"), mine(u"Mine"), flate(u"FlateDecode"), jpeg(u"DCTDecode");
  Object const flateName = CSharp_new_PDFName__SWIG_0(flate, document, 0);
  Object const jpegName = CSharp_new_PDFName__SWIG_0(jpeg, document, 0);
  CSharp_PDFDict_Put__SWIG_1(dictionary, filter, flateName);
  // An entry that means nothing to the stream, to see whether it survives new data.
  CSharp_PDFDict_Put__SWIG_1(dictionary, mine, flateName);

  Chunks source({"0123", std::string(100000, 'x'), "89"});
  Object const stream = CSharp_new_PDFStream__SWIG_0(&source, document, dictionary, nullptr);
  EXPECT_EQ(stream.Kind(), "PDFStream");
  // 4 + 100000 + 2 bytes, counted before the filter is applied.
  EXPECT_EQ(CSharp_PDFStream_Length_get(stream), 100006);
  // Data that did not come from a file have no position, and the largest value says so.
  EXPECT_EQ(CSharp_PDFStream_StreamPos_get(stream), UINT32_MAX);
  // The count is an upper limit. All data come in one piece across the borders of the source's
  // chunks.
  EXPECT_EQ(ReadAll(Object(CSharp_PDFStream_GetOutputNozzle(stream, 0x10001)), INT32_MAX),
            "0123" + std::string(100000, 'x') + "89|");

  Chunks shorter({"0123456789"});
  // Without a dictionary the new data replace the old ones and the entries stay, as Mine shows.
  CSharp_PDFStream_SetDataInternal(stream, &shorter, nullptr, nullptr);
  Object const entries = CSharp_PDFStream_Dict_get(stream);
  EXPECT_EQ(CSharp_PDFDict_Contains__SWIG_1(entries, mine), 1u);
  // Opened before the refused writes and before the document is closed, and still expected to
  // deliver these ten bytes.
  Object const nozzle = CSharp_PDFStream_GetOutputNozzle(stream, 1);

  // A filter that nobody can write is refused, and the data stay.
  CSharp_PDFDict_Put__SWIG_1(dictionary, filter, jpegName);
  Chunks again({"again"});
  CSharp_PDFStream_SetDataInternal(stream, &again, dictionary, nullptr);
  EXPECT_NE(TakeFailure(), "");
  EXPECT_EQ(CSharp_PDFStream_Length_get(stream), 10);
  CSharp_new_PDFStream__SWIG_1(&again, stream, dictionary, nullptr);
  EXPECT_NE(TakeFailure(), "");
  // A source without a read procedure behind it is a failure, not an empty stream.
  BaseInputNozzle noSource;
  CSharp_new_PDFStream__SWIG_0(&noSource, document, nullptr, nullptr);
  EXPECT_NE(TakeFailure(), "");
  EXPECT_EQ(TakeMade().object, nullptr);

  CSharp_Document_DisposeChildren(document);
  // Ten bytes read by four give 4, 4 and 2.
  EXPECT_EQ(ReadAll(nozzle, 4), "0123|4567|89|");
  CSharp_OutputNozzle_read(nozzle, -1);
  EXPECT_EQ(TakeFailure().substr(0, 24), "IndexOutOfRangeException");
  CSharp_OutputNozzle_DisposeChildren(nozzle);
  EXPECT_EQ(ReadAll(nozzle, 4), kGone);
}

TEST_F(PDFObjects, StreamsOfAFileStayReadableOrFailOnceItIsClosed) {
  Bytes file = Pdf("", "2 0 obj <</Length 7>> stream\ncontent\nendstream endobj");
  Object const document = CSharp_new_Document__SWIG_4(&file);
  Object const stream = CSharp_Document_FindPDFObjectByID(document, 2);
  // The position is the offset of the first byte of data in the file, after the line with the word
  // stream.
  EXPECT_EQ(file.bytes.substr(CSharp_PDFStream_StreamPos_get(stream), 7), "content");
  Object const nozzle = CSharp_PDFStream_GetOutputNozzle(stream, 0);
  // The nozzle was opened before, and must still deliver the content afterwards.
  CSharp_Document_DisposeChildren(document);
  EXPECT_EQ(ReadAll(nozzle, 100), "content|");
}

// ---- Trees ----------------------------------------------------------------------------------------------------------

TEST_F(PDFObjects, TreesFindWhatWasPut) {
  Object const document = CSharp_new_Document__SWIG_0();
  Object const names = CSharp_new_NameTree(document);
  Object const numbers = CSharp_new_NumberTree(document);
  std::vector<uint8_t> bytes = {'a', 0, 'b'};
  Object const key = CSharp_new_PDFString__SWIG_0(&bytes, document, 0, 0);
  // Leaves "a" and the zero byte. The two keys differ only after the zero, so a comparison that
  // stopped there would take them for the same.
  bytes.resize(2);
  Object const shorter = CSharp_new_PDFString__SWIG_0(&bytes, document, 0, 0);
  Object const value = CSharp_new_PDFInteger__SWIG_0(7, document, 0);

  CSharp_NameTree_Put(names, key, value);
  EXPECT_EQ(TextOf(Object(CSharp_NameTree_Get(names, key))), "[ PDFInteger: Indirect=false, Value=7 ]");
  EXPECT_EQ(Object(CSharp_NameTree_Get(names, shorter)).Kind(), "");
  Entries entries;
  CSharp_NameTree_EnumEntries(names, &entries);
  // One call, for the one entry in the tree.
  EXPECT_EQ(entries.left, 999);
  // Removing a key that is not in the tree is no failure.
  CSharp_NameTree_Remove(names, shorter);
  CSharp_NameTree_Remove(names, key);
  EXPECT_EQ(Object(CSharp_NameTree_Get(names, key)).Kind(), "");

  CSharp_NumberTree_Put(numbers, -3, value);
  EXPECT_EQ(Object(CSharp_NumberTree_Get(numbers, -3)).Kind(), "PDFInteger");
  CSharp_NumberTree_Remove(numbers, -3);
  EXPECT_EQ(Object(CSharp_NumberTree_Get(numbers, -3)).Kind(), "");

  Object const root = CSharp_NumberTree_PDFDict_get(numbers);
  EXPECT_EQ(root.Kind(), "PDFDict");
  Object const otherNames = CSharp_new_NameTree(document), otherNumbers = CSharp_new_NumberTree(document);
  // Trees are equal when they are the same tree, not when both are empty.
  EXPECT_EQ(CSharp_NameTree_SameTypeEquals(names, otherNames), 0u);
  EXPECT_EQ(CSharp_NumberTree_SameTypeEquals(numbers, otherNumbers), 0u);
  GivenText const dests(u"Dests");
  Object const made = CSharp_Document_CreateNameTree(document, dests);
  EXPECT_EQ(CSharp_NameTree_SameTypeEquals(made, Object(CSharp_Document_GetNameTree(document, dests))), 1u);
  // The tree lives in its root dictionary and is gone with it.
  CSharp_PDFObject_Destroy(root);
  CSharp_NumberTree_Get(numbers, -3);
  EXPECT_EQ(TakeFailure(), kGone);
}

// ---- Opening --------------------------------------------------------------------------------------------------------

TEST_F(PDFObjects, DocumentsOpenWithTheRightPassword) {
  WString const path = StringToWString(CORPUS "/encrypted-r6-xetex.pdf");
  GivenText const given(path), wrong(u"wrong"), missing(u"/no/such/file.pdf"), empty(u"");
  Object const neverMade = CSharp_new_Document__SWIG_2(given, wrong, 0, 1);
  EXPECT_EQ(neverMade.Kind(), "");
  EXPECT_EQ(TakeFailure(),
            "ApplicationException: " CORPUS "/encrypted-r6-xetex.pdf: Invalid password. Document open request denied!");
  // Both the operation 99 and the password are wrong, and it is the operation that is reported.
  CSharp_new_Document__SWIG_2(given, wrong, 99, 1);
  EXPECT_EQ(TakeFailure(), "ApplicationException: " CORPUS
                           "/encrypted-r6-xetex.pdf: Target operation unknown for the permission request.");
  CSharp_new_Document__SWIG_1(missing);
  EXPECT_NE(TakeFailure().find("(/no/such/file.pdf, )"), std::string::npos);
  CSharp_new_Document__SWIG_1(empty);
  EXPECT_EQ(TakeFailure(), "ApplicationException: empty file name");
  Bytes file("no PDF at all");
  CSharp_new_Document__SWIG_5(&file, wrong, 0, 1);
  EXPECT_NE(TakeFailure().find("(Error opening document, )"), std::string::npos);
  // A null password is refused as a missing argument, unlike a wrong one or an empty text.
  CSharp_new_Document__SWIG_5(&file, nullptr, 0, 1);
  EXPECT_EQ(TakeFailure(), "ArgumentNullException: null string");
  CSharp_new_Document__SWIG_4(nullptr);
  EXPECT_NE(TakeFailure(), "");
  EXPECT_EQ(TakeMade().object, nullptr);
  // Documents that failed to open must leave nothing in the thread's list.
  EXPECT_TRUE(threadState->documents.empty());
}

TEST_F(PDFObjects, OneDocumentIsKnownOnce) {
  // Declared outside the block, to look for the document once its handles are gone.
  CoreDoc core;
  {
    CDocument const document;
    core = document.GetCoreDocument();
    CDocument const again(RetainCoreDocument(core));
    // Two handles share one entry, which is why closing through either ends both.
    EXPECT_EQ(threadState->documents.size(), 1u);
    FindDocument(core)->DisposeChildren();
    EXPECT_THROW(document.GetCoreDocument(), std::runtime_error);
    EXPECT_THROW(again.GetCoreDocument(), std::runtime_error);
  }
  EXPECT_EQ(FindDocument(core), nullptr);
  // Another thread has to find nothing as well.
  std::thread([&] { EXPECT_EQ(FindDocument(core), nullptr); }).join();
}

// ---- Lifetimes ------------------------------------------------------------------------------------------------------

TEST_F(PDFObjects, AreDroppedByOtherThreads) {
  Object const document = CSharp_new_Document__SWIG_0();
  Object const dictionary = CSharp_new_PDFDict__SWIG_0(document, 0);
  GivenText const key(u"Key");
  CSharp_PDFDict_Put__SWIG_1(dictionary, key, Object(CSharp_new_PDFArray__SWIG_0(document, 0)));

  // As the finaliser's thread does it, while this one goes on.
  std::atomic<void*> left{nullptr};
  std::atomic<bool> done{false};
  std::thread finaliser([&] {
    // Goes on after done until the place is empty, so that the last object is not left behind.
    while (!done || left) {
      if (void* const object = left.exchange(nullptr)) CSharp_delete_PDFObject(object);
    }
    // Handles may be deleted on any thread but used only on that of their document. The failure is
    // taken here, on the thread that caused it.
    CSharp_PDFDict_Keys_get(dictionary);
    EXPECT_EQ(TakeFailure(), std::string("ApplicationException: ") + kWrongThread);
  });
  for (int i = 0; i < 20000; ++i) {
    CSharp_PDFDict_Get__SWIG_1(dictionary, key);
    // Taken as a bare pointer and not as an Object, because it may be the other thread that
    // deletes it.
    void* const object = TakeMade().object;
    EXPECT_EQ(CSharp_PDFArray_Length_get(object), 0);
    void* none = nullptr;
    // Hands the object over if the place is free and deletes it here if not, so exactly one thread
    // does it. A failed exchange overwrites none, which is why it is set to null anew each time.
    if (!left.compare_exchange_strong(none, object)) CSharp_delete_PDFObject(object);
  }
  // Set after the last object was handed over. The join then keeps the variables alive that the
  // thread refers to.
  done = true;
  finaliser.join();
}

TEST_F(PDFObjects, ReadingTakesNoMemoryForGood) {
  Object const document = CSharp_new_Document__SWIG_0();
  Object const dictionary = CSharp_new_PDFDict__SWIG_0(document, 0);
  GivenText const key(u"Key");
  CSharp_PDFDict_Put__SWIG_1(dictionary, key, Object(CSharp_new_PDFReal__SWIG_0(0.5, document, 0)));
  size_t used = 0;
  for (int i = 0; i < 200000; ++i) {
    // The first 1000 rounds may fill caches and are not counted.
    if (i == 1000) used = mallinfo2().uordblks;
    Object const value = CSharp_PDFDict_Get__SWIG_1(dictionary, key);
    // 0.5 has an exact value in single precision, so it can be compared directly.
    if (CSharp_PDFReal_Value_get(value) != 0.5) FAIL() << TakeFailure();
  }
  // In the 199000 rounds measured, even one byte kept at each would go far beyond the 1000
  // allowed.
  EXPECT_LT(mallinfo2().uordblks, used + 1000);
}

// ---- Arrays of the engine -------------------------------------------------------------------------------------------

TEST_F(PDFObjects, VectorsReplaceArraysInPlace) {
  CoreErrorHandlerScope const errors;
  CDocument const document;
  QorDoc const store = RARuziv::GetObjectStore(document.GetCoreDocument());
  QorObj const dictionary = Qor::NewDictionary(store, false, 0);
  // Indirect, so others may refer to the same array. The checks read it through this handle and
  // not through the dictionary, to see that it was filled and not replaced.
  QorObj const shared = Qor::NewArray(store, true, 0);
  Qor::PutByKey(dictionary, "Matrix", shared);

  SetQorDictDoubleArray(dictionary, "Matrix", {1, 2.5, 0.000001, 4, 5});
  EXPECT_EQ(QorNumberArrayToString(shared), u"[ 1, 2.5, 1e-06, 4, 5 ]");
  // Fewer numbers than before: the three left over must go.
  SetQorDictDoubleArray(dictionary, "Matrix", {0.1, 2});
  EXPECT_EQ(QorArrayToDoubleVector(shared), (std::vector<double>{0.1F, 2}));

  Qor::PutByKey(dictionary, "Matrix", Qor::NewInteger(store, false, 1));  // damaged
  // An entry that is no array cannot be filled, so a new one takes its place, even for no numbers
  // at all.
  SetQorDictDoubleArray(dictionary, "Matrix", {});
  EXPECT_EQ(QorNumberArrayToString(Qor::GetByKey(dictionary, "Matrix")), u"[  ]");
}

}  // namespace
