// Copies of documents for archives and print shops.
#include <gtest/gtest.h>

#include "annotations/annotation.h"
#include "content/form.h"
#include "document/document.h"
#include "framework/library.h"
#include "page/page.h"
#include "pdfobjects/stream.h"
#include "services/conversion_params.h"
#include "tests/model/caller.h"

namespace {

std::string const kPdf =
    "%PDF-1.7\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj "
    "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Annots[<</Type/Annot/Subtype/Square/Rect[9 9 50 50]/C[1 0 0]"
    ">>]>>endobj trailer<</Root 1 0 R>>";

struct NewFile : Bytes {
  NewFile() : Bytes({}) {}
  void write(std::vector<uint8_t> part) override { written.append(part.begin(), part.end()); }
  std::string written;
};

TEST(StandardCopies, TellHowTheyAreToBeSaved) {
  CLibrary const library;
  Bytes file(kPdf);
  CDocument document(&file);
  struct {
    PdfAType type;
    uint32_t flags;
    char const* header;
  } const cases[] = {{PdfAType::A1b, 0x20001, "%PDF-1.4"}, {PdfAType::A2b, 0x10001, "%PDF-1.7"}};
  for (auto const& test : cases) {
    std::unique_ptr<CDocument> const clone = document.CloneAsPDFADocumentInternal(test.type, {});
    ASSERT_TRUE(clone);
    EXPECT_EQ(test.flags, uint32_t(clone->RetrieveCloneAsPDFADocumentSaveFlags()));
    EXPECT_EQ(0u, uint32_t(clone->RetrieveCloneAsPDFXDocumentSaveFlags()));
    // Viewers would draw it.
    std::unique_ptr<CForm> const look = clone->GetPage(0).GetAnnotation(0)->GetNormalAppearance();
    EXPECT_NE("", ReadStreamData(look->GetStream().GetQorObj(), StreamMode::Decoded));
    NewFile saved;
    clone->Save(clone->RetrieveCloneAsPDFADocumentSaveFlags(), &saved);
    EXPECT_EQ(0u, saved.written.find(test.header));
  }
  EXPECT_FALSE(document.CloneAsPDFADocumentInternal(PdfAType(9), {}));
  EXPECT_EQ(0u, uint32_t(document.RetrieveCloneAsPDFADocumentSaveFlags()));
}

// Only the present state is kept, but it is not drawn anew.
TEST(StandardCopies, KeepLooksWithStates) {
  CLibrary const library;
  std::string const look = "/AS/On/AP<</N<</On 4 0 R>>>>";
  std::string pdf = kPdf;
  pdf.insert(pdf.find("/C[1 0 0]"), look);
  pdf.insert(pdf.find("trailer"),
             "4 0 obj<</Subtype/Form/BBox[0 0 9 9]/Length 12>>stream\n0 0 7 7 re f\nendstream endobj ");
  Bytes file(pdf);
  CDocument document(&file);
  std::unique_ptr<CDocument> const clone = document.CloneAsPDFADocumentInternal(PdfAType::A2b, {});
  ASSERT_TRUE(clone);
  std::unique_ptr<CForm> const copy = clone->GetPage(0).GetAnnotation(0)->GetNormalAppearance();
  EXPECT_NE(std::string::npos, ReadStreamData(copy->GetStream().GetQorObj(), StreamMode::Decoded).find("0 0 7 7 re"));
}

}  // namespace
