// Fonts of the machine and of documents, as .NET uses them.
#include <gtest/gtest.h>

#include "caller.h"
#include "engine/api/codes_documents.h"
#include "engine/api/codes_services.h"

namespace {

// Three fonts: of the page, of a form in it, and of an annotation.
constexpr char kFile[] = R"(%PDF-1.7
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R 3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 300 800] /Contents 4 0 R /Annots [<</AP <</N <</On 9 0 R>>>>>>]
 /Resources <</Font <</T 5 0 R /T2 5 0 R>> /XObject <</X 6 0 R>>>>>> endobj
4 0 obj <</Length 37>> stream
BT /T 10 Tf 9 9 Td (ab) Tj ET /X Do  
endstream endobj
5 0 obj <</Type /Font /Subtype /TrueType /BaseFont /LiberationSans /FirstChar 97 /Widths [500 1000]
 /Encoding /WinAnsiEncoding /FontDescriptor <</Flags 32 /Ascent 900 /Descent -250>>>> endobj
6 0 obj <</Type /XObject /Subtype /Form /BBox [0 0 99 99] /Resources <</Font <</F 7 0 R>>>> /Length 18>> stream
BT /F 9 Tf(a)Tj ET
endstream endobj
7 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Unheard-Of /Encoding <</BaseEncoding /MacRomanEncoding>>>> endobj
8 0 obj <</Type /Font /Subtype /Type0 /BaseFont /Wide /Encoding /UniJIS-UTF16-V /DescendantFonts [<<>>]>> endobj
9 0 obj <</Subtype /Form /Resources <</Font <</G 8 0 R>>>> /Length 0>> stream
endstream endobj
trailer <</Root 1 0 R>>)";

using FontList = Returned<CSharp_delete_FontVector>;

// Holds one library and one document opened from the bytes of kFile. The members are declared so
// that file_ is ready before document_ reads it. The destructor deletes the document before the
// library it came from, then expects that no failure is left over, so a test has to take each
// failure it provokes with TakeFailure.
class Fonts : public testing::Test {
 protected:
  Fonts() {
    CSharp_new_Library__SWIG_0();
    library_ = TakeMade().object;
    document_ = CSharp_new_Document__SWIG_4(&file_);
  }
  ~Fonts() override {
    document_.Delete();
    CSharp_delete_Library(library_);
    EXPECT_EQ(TakeFailure(), "");
  }

  // The call returns nothing itself: the Object made directly after it stands for the new font, so
  // no other call may come between. After a failure, the caller takes the message instead.
  static Object Named(WString const& name) {
    CSharp_new_Font__SWIG_0(GivenText(name));
    return Object();
  }

  // Joins name, type, encoding, writing mode and embedding with blanks. An empty encoding leaves
  // two blanks in a row, as in "LiberationSans TrueType  0 1".
  static std::string Summary(void* font) {
    return TakeText(CSharp_Font_Name_get(font)) + ' ' + TakeText(CSharp_Font_Type_get(font)) + ' ' +
           TakeText(CSharp_Font_Encoding_get(font)) + ' ' + std::to_string(CSharp_Font_WritingMode_get(font)) + ' ' +
           std::to_string(CSharp_Font_Embedded_get(font));
  }

  // Lists the fonts from page first to page last, counted from 0, and checks that each knows it
  // came from a document. Each item of the vector is an object of its own and is deleted at the
  // end of its round.
  std::vector<std::string> FontsOfPages(int first, int last) {
    FontList const list(CSharp_Document_GetFonts(document_, first, last));
    std::vector<std::string> fonts;
    for (uint32_t i = 0; i < CSharp_FontVector_size(list); i++) {
      Returned<CSharp_delete_Font> const font(CSharp_FontVector_getitem(list, static_cast<int>(i)));
      EXPECT_TRUE(CSharp_Font_IsFromDoc(font));
      fonts.push_back(Summary(font));
    }
    // Sorted, so that tests can name fonts by index: 0 is LiberationSans, 1 Unheard-Of, 2 Wide.
    std::sort(fonts.begin(), fonts.end());
    return fonts;
  }

  Bytes file_{kFile};
  Object document_;
  void* library_;
};

TEST_F(Fonts, AreFoundByName) {
  Named(u"");
  EXPECT_EQ(TakeFailure(), "ApplicationException: A font name must be specified");
  Named(u"Unheard Of");
  EXPECT_EQ(TakeFailure(), "ApplicationException: The specified font could not be found.");

  EXPECT_EQ(Object(CSharp_Font_EncodingInfo_get(Named(u"Helvetica"))).Kind(), "EncodingInfo");
  // Case and blanks do not count: the name finds LiberationSans-Bold.
  Object const font = Named(u"liberation sans bold");
  EXPECT_EQ(Summary(font), "LiberationSans-Bold TrueType WinAnsiEncoding 0 0");
  EXPECT_FALSE(CSharp_Font_IsFromDoc(font));
  EXPECT_EQ(CSharp_Font_Ascent_get(font), 905);
  EXPECT_EQ(CSharp_Font_Descent_get(font), -212);
  // What the simple font lacks, a composite one has.
  EXPECT_EQ(CSharp_Font_FindIndexOfFirstUnrepresentableChar(font, GivenText(u"aЖ")), 2);
  // The same 2 means two things: for two characters that can both be shown it is the length, and
  // here it is the index of the third, which the font lacks.
  EXPECT_EQ(CSharp_Font_FindIndexOfFirstUnrepresentableChar(font, GivenText(u"aЖ漢")), 2);
  EXPECT_TRUE(CSharp_Font_IsTextRepresentable(font, GivenText(u"")));

  Object const encoding = CSharp_Font_EncodingInfo_get(font);
  EXPECT_EQ(TakeText(CSharp_EncodingInfo_EncodingName_get(encoding)), "WinAnsiEncoding");
  void* const names = CSharp_EncodingInfo_CharNames_get(encoding);
  // A second call gives the same vector, not a new one.
  EXPECT_EQ(CSharp_EncodingInfo_CharNames_get(encoding), names);
  EXPECT_EQ(CSharp_StringVector_size(names), 256u);
  EXPECT_EQ(TakeText(CSharp_StringVector_getitem(names, 0x80)), "Euro");
}

TEST_F(Fonts, OfDocumentsAreListedOnce) {
  // The page names object 5 twice, as T and T2, and is itself twice among the kids, yet the font
  // appears once. Wide has writing mode 1 because its encoding ends in V, for vertical.
  std::vector<std::string> const all = {"LiberationSans TrueType WinAnsiEncoding 0 0",
                                        "Unheard-Of Type1 MacRomanEncoding 0 0", "Wide Type0 UniJIS-UTF16-V 1 0"};
  EXPECT_EQ(FontsOfPages(0, 5), all);
  for (int const last : {PagePosition::Last, PagePosition::ToEnd, PagePosition::All}) {
    EXPECT_EQ(FontsOfPages(0, last), all) << last;
  }
  // A range that ends before it starts gives an empty list, not a failure.
  EXPECT_EQ(FontsOfPages(1, 0), std::vector<std::string>());
}

TEST_F(Fonts, AreEmbeddedWhereTheyAreInstalled) {
  CSharp_Document_EmbedFonts__SWIG_0(document_);
  // Embedding clears the name of the encoding. Unheard-Of is not installed, stays as it was and
  // raises nothing.
  EXPECT_EQ(FontsOfPages(0, 0)[0], "LiberationSans TrueType  0 1");
  EXPECT_EQ(FontsOfPages(0, 0)[1], "Unheard-Of Type1 MacRomanEncoding 0 0");

  // Made from the same bytes, but another document: its fonts are refused although they look
  // alike.
  Object other = CSharp_new_Document__SWIG_4(&file_);
  FontList const foreign(CSharp_Document_GetFonts(other, 0, 0));
  CSharp_Document_EmbedFonts__SWIG_3(document_, foreign);
  std::string const failure = TakeFailure();
  EXPECT_NE(failure.find(" at position 0 was not obtained from this Document."), std::string::npos) << failure;
  other.Delete();

  // Starts afresh, since the first document already has its font embedded.
  document_.Delete();
  document_ = CSharp_new_Document__SWIG_4(&file_);
  FontList const fonts(CSharp_Document_GetFonts(document_, 0, 0));
  // Takes away two fonts from index 1 on, which leaves the first of three, the one of the page.
  CSharp_FontVector_RemoveRange(fonts, 1, 2);
  CSharp_Document_EmbedFonts__SWIG_4(document_, fonts, int(EmbedFlags::PerFont));
  EXPECT_EQ(FontsOfPages(0, 0)[0], "LiberationSans TrueType  0 1");
}

}  // namespace
