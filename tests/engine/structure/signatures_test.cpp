// Signed documents: what becomes of their signatures, and of what else tells of these.
#include "engine/structure/signatures.h"
#include "engine/annotations/annotations.h"
#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/optimizer/optimizer.h"
#include "engine/writing/writer.h"
#include "tests/engine/save_support.h"

namespace {

// Two signed fields on two pages. The first one's signature certifies the document.
std::string Signed() {
  // Objects are numbered by their place in the list: 5 and 6 are the fields, 7 and 8 their
  // signatures, and 9 is one that no field holds and only /Perms names. Anything put in between
  // would shift all references.
  return WithSignedBytes(MakePdf({
      "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R]/SigFlags 3>>/Perms<</DocMDP 7 0 R/UR3 9 0 R>>"
      "/DSS<</Certs[(cert)]>>>>",
      "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 99 99]>>",
      "<</Type/Page/Parent 2 0 R/Annots[5 0 R]>>",
      "<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>",
      "<</Type/Annot/Subtype/Widget/Rect[0 0 9 9]/FT/Sig/T(a)/V 7 0 R>>",
      "<</Type/Annot/Subtype/Widget/Rect[0 0 9 9]/FT/Sig/T(b)/V 8 0 R>>",
      "<</Type/Sig/ByteRange[0 1111 2222 9]/Contents<00>/Name(Ann)>>",
      "<</Type/Sig/ByteRange[0 1 2 3]/Contents<00>/Name(Ben)>>",
      "<</Type/Sig/ByteRange[0 1 2 3]/Contents<00>/Name(Rights)>>",
  }));
}

// An entry that is missing comes out as "null", which the tests compare with.
std::string EntryOfCatalog(Document& document, char const* key) {
  return TextOf(GetEntry(document.Store().Catalog(), MakeAtom(key)));
}

TEST(Signatures, TakeTheirTracesAlongWhenTheyGo) {
  // Both ways to lose a field must leave the same traces: deleting its page, and removing its
  // annotation alone.
  for (bool const withPage : {false, true}) {
    TestDocument const opened(Signed());
    Document& document = Document::Of(opened);
    Pages& pages = document.Part<Pages>();
    auto const removeFirst = [&] {
      if (withPage) {
        RARuziv::DeletePages(opened, 0, 0, nullptr, nullptr);
      } else {
        // The first call empties page 0, so the second one finds no annotation there and turns to
        // page 1. Where whole pages are deleted, the second page has moved up to 0 by then.
        QorObj const page = pages.At(CountItems(GetEntry(pages.At(0), Names::Annots)) ? 0 : 1);
        RemoveAnnotation(page, 0);
      }
    };
    removeFirst();
    // DocMDP named signature 7, which went with field a. UR3 names 9, which belongs to no field.
    EXPECT_EQ(EntryOfCatalog(document, "Perms"), "<</UR3 9 0 R>>");
    EXPECT_NE(EntryOfCatalog(document, "DSS"), "null");  // which proves the other one
    // Without /Perms, field b is what HasSignature still has to go by.
    RemoveEntry(document.Store().Catalog(), MakeAtom("Perms"));
    EXPECT_TRUE(HasSignature(document));
    removeFirst();
    EXPECT_FALSE(HasSignature(document));
    EXPECT_EQ(EntryOfCatalog(document, "DSS"), "null");
    // Of the flags 3 = 1 + 2, the 2 is cleared with the last signature, and the 1 stays.
    EXPECT_EQ(EntryOfCatalog(document, "AcroForm"), "<</Fields[]/SigFlags 1>>");
  }
}

TEST(Signatures, CountAlsoInFieldsThatOnlyAPageLists) {
  TestDocument const opened(Signed());
  Document& document = Document::Of(opened);
  // Leaves no way to the signed fields but the /Annots of the pages, since the catalog's list of
  // fields is gone.
  for (char const* const key : {"Perms", "AcroForm"}) RemoveEntry(document.Store().Catalog(), MakeAtom(key));
  EXPECT_TRUE(HasSignature(document));
}

TEST(Signatures, AsUsageRightsEndWithAWholeNewFile) {
  Folder const folder;
  std::string const path = folder / "form.pdf", copy = folder / "copy.pdf";
  WriteFile(path, Signed());
  TestDocument const opened(OpenOnDisk(path));
  Document& document = Document::Of(opened);
  // Opens the bytes afresh, so that the answer tells of the file and not of the document in
  // memory.
  auto const permissionsIn = [](std::string const& bytes) {
    TestDocument const saved(bytes);
    QorObj const permissions = GetEntry(Document::Of(saved).Store().Catalog(), MakeAtom("Perms"));
    return std::pair(HasEntry(permissions, MakeAtom("DocMDP")), HasEntry(permissions, MakeAtom("UR3")));
  };
  SetTitle(opened, "New");
  Save(opened, Target(SaveFlags::None));
  EXPECT_EQ(permissionsIn(ReadFile(path)), std::pair(true, true));
  // A full copy drops UR3 in the new file, yet the open document keeps it, as its own catalog
  // shows below.
  Save(opened, Target(SaveFlags::Full | SaveFlags::Copy, copy));
  EXPECT_EQ(permissionsIn(ReadFile(copy)), std::pair(true, false));
  EXPECT_EQ(EntryOfCatalog(document, "Perms"), "<</DocMDP 7 0 R/UR3 9 0 R>>");

  // An optimized copy is a new file, too, unless nothing has changed.
  EXPECT_EQ(BytesOf(*Optimize(document, {}, [](double) {})), ReadFile(path));
  SetTitle(opened, "Newer");
  EXPECT_EQ(permissionsIn(BytesOf(*Optimize(document, {}, [](double) {}))), std::pair(true, false));

  // Without Copy, the open document is changed as well: its own catalog loses UR3.
  Save(opened, Target(SaveFlags::Full, copy));
  EXPECT_FALSE(HasEntry(GetEntry(document.Store().Catalog(), MakeAtom("Perms")), MakeAtom("UR3")));
}

// Whoever signs fills in their places in the file.
TEST(Signatures, StandWhereTheyCanBeFilledIn) {
  for (bool const isLinearized : {false, true}) {
    for (bool const isMadeNow : {false, true}) {
      auto const store = OpenPdf(Signed());
      QorObj const others = NewArray(store->Handle());  // enough for an object stream
      for (int i = 0; i < 4; i++) Append(others, NewInteger(store->Handle(), i, Indirect::Yes));
      PutEntry(GetEntry(store->Catalog(), Names::AcroForm), MakeAtom("Others"), others);
      if (isMadeNow) {
        // Its byte range differs from those of the other signatures, so the search below can hit
        // this one alone.
        QorObj const signature = NewFromText("<</Type/Sig/ByteRange[0 999 999 999]/Contents<00>>>");
        PutEntry(store->FindByNumber(5), Names::V, signature);
      }
      WriteSettings settings;
      settings.objectStreams = true;
      settings.isLinearized = isLinearized;
      auto const file = FileOf("");
      WriteWhole(*store, *file, settings);
      std::string const bytes = BytesOf(*file);
      // Proves that object streams were written at all; else finding the texts below would say
      // little.
      EXPECT_NE(bytes.find("/ObjStm"), std::string::npos);
      // Inside a compressed stream, a signature could not be found as plain text. The new one must
      // even appear letter for letter, with the byte range right before the contents; for the old
      // ones a name is enough.
      for (char const* const text : {isMadeNow ? "/ByteRange[0 999 999 999]/Contents<00>" : "Ann", "Ben"}) {
        EXPECT_NE(bytes.find(text), std::string::npos) << text;
      }
    }
  }
}

}  // namespace
