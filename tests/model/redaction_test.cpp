// Marks for redaction.
#include "annotations/redaction.h"

#include <gtest/gtest.h>

#include <limits>

#include "framework/core_errors.h"
#include "framework/library.h"
#include "tests/model/support.h"

namespace {

class Redactions : public testing::Test {
 protected:
  // A page whose annotations are these.
  CPage Open(std::string const& annotations) {
    file_ = std::make_unique<Bytes>(
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n"
        "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 500 600]/Annots[" +
        annotations +
        "]/Resources<<>>>> endobj\n"
        "9 0 obj <</Subtype/Form/BBox[0 0 9 9]/Length 0>> stream\n\nendstream endobj\ntrailer <</Root 1 0 R>>");
    document_.emplace(file_.get());
    return CPage(*document_, 0);
  }

  CLibrary const library_;
  CoreErrorHandlerScope const call_;
  std::unique_ptr<Bytes> file_;
  std::optional<CDocument> document_;
  std::vector<CQuad> const quads_{{{10, 30}, {60, 30}, {10, 20}, {60, 20}}, {{10, 50}, {60, 50}, {10, 40}, {60, 40}}};
};

CRedaction& AsMark(CAnnotation& annotation) { return dynamic_cast<CRedaction&>(annotation); }

TEST_F(Redactions, AreWhatEveryHandleSays) {
  CPage page = Open("");
  CRedaction mark(page, quads_);
  ASSERT_EQ(page.GetNumAnnotations(), 1);
  auto const found = page.GetAnnotation(0);
  CRedaction& other = AsMark(*found);
  EXPECT_TRUE(other.GetInternalColor().SameTypeEquals(CColor(0.0)));
  EXPECT_TRUE(other.GetFillRedacted() && other.GetDrawBorder() && !other.GetFillNormal());
  EXPECT_EQ(other.GetFontFace(), u"Helvetica");
  EXPECT_EQ(other.GetFontSize(), 12);
  EXPECT_TRUE(other.GetRect().SameTypeEquals({10, 20, 60, 50}));
  EXPECT_TRUE(other.HasNormalAppearanceStream());
  EXPECT_EQ(other.GetAnnotationFeatureLevel(), 1.7);

  // Each handle starts from what the document says, whoever has set it.
  other.SetOverlayText(u"Geschwärzt – 黒");
  other.SetContents(u"contents");
  mark.SetNote(u"note");
  mark.SetAlign(TextAlign::Right);
  other.SetInternalColor(CColor(0.1, 0.2, 0.3, 0.4));
  mark.SetScaleToFit(true);
  other.SetFillColor(CColor(0.5), 0.25);
  for (CRedaction const* handle : {&mark, &other}) {
    EXPECT_EQ(handle->GetOverlayText(), u"Geschwärzt – 黒");
    EXPECT_EQ(handle->GetContents(), u"contents");
    EXPECT_EQ(handle->GetNote(), u"note");
    EXPECT_EQ(handle->GetAlign(), TextAlign::Right);
    EXPECT_EQ(handle->GetInternalColor().GetValue().size(), 4u);
    EXPECT_EQ(handle->GetFontSize(), 12);
    EXPECT_EQ(handle->GetFillOpacity(), 0.25);
    EXPECT_EQ(handle->GetQuads().size(), 2u);
  }
  // What is seen is what will be removed.
  mark.SetRect({110, 20, 210, 50});
  EXPECT_TRUE(other.GetQuads()[1].SameTypeEquals({{110, 50}, {210, 50}, {110, 40}, {210, 40}}));
  other.SetQuads({});
  EXPECT_TRUE(mark.GetQuads().empty());
}

TEST_F(Redactions, RememberWhatIsSwitchedOff) {
  CPage page = Open("");
  CFont const font(u"Liberation Serif");
  CRedaction mark(page, quads_, font, CColor(1, 0, 0));
  EXPECT_EQ(mark.GetOverlayFont()->GetName(), font.GetName());
  mark.SetFontFace(u"Courier");
  EXPECT_EQ(AsMark(*page.GetAnnotation(0)).GetOverlayFont(), nullptr);
  EXPECT_EQ(mark.GetOverlayFont()->GetName(), font.GetName());
  mark.SetFillRedacted(false);
  EXPECT_FALSE(AsMark(*page.GetAnnotation(0)).GetFillRedacted());
  EXPECT_TRUE(mark.GetDrawBorder());
  mark.SetFillRedacted(true);
  EXPECT_TRUE(AsMark(*page.GetAnnotation(0)).GetInternalColor().SameTypeEquals(CColor(1, 0, 0)));
  mark.SetFontFace(u"");
  mark.SetFontSize(20);
  for (bool const scales : {false, true}) {
    mark.SetScaleToFit(scales);
    EXPECT_EQ(AsMark(*page.GetAnnotation(0)).GetFontSize(), 20);
    EXPECT_EQ(AsMark(*page.GetAnnotation(0)).GetScaleToFit(), scales);
  }
}

TEST_F(Redactions, KeepNothingThatIsRefused) {
  CPage page = Open("");
  constexpr double kFar = 32768;
  for (double const bad : {kFar, std::numeric_limits<double>::quiet_NaN()}) {
    EXPECT_NE(ErrorOf([&] { CRedaction(page, {{{10, 30}, {bad, 30}, {10, 20}, {60, 20}}}); }), "none");
  }
  EXPECT_NE(ErrorOf([&] {
              CRedaction(page, quads_, CColor(0.0), true, true, CColor(0.0), false, CColor(1.0), 0, u"", CColor(1.0),
                         u"No such font");
            }),
            "none");
  EXPECT_EQ(page.GetNumAnnotations(), 0);

  CRedaction mark(page, quads_);
  EXPECT_NE(ErrorOf([&] { mark.SetFontFace(u"No such font"); }), "none");
  EXPECT_NE(ErrorOf([&] { mark.SetFontSize(-1); }), "none");
  EXPECT_NE(ErrorOf([&] { mark.SetFillColor(CColor(0.5), 2); }), "none");
  EXPECT_NE(ErrorOf([&] { mark.SetAnnotationFeatureLevel(1.6); }), "none");
  mark.SetNote(u"still works");
  EXPECT_EQ(mark.GetFontFace(), u"Helvetica");
}

TEST_F(Redactions, OfOtherProgramsAreRead) {
  CPage page = Open(
      "<</Subtype/Redact/Rect[10 20 60 30]/IC[1 0 0]/RO 9 0 R/OverlayText(x)/DA(0 0 1 rg /Unknown 0 Tf)/Q 1>>"
      "<</Subtype/Redact/QuadPoints[10 20 60 20 60 30 10 30]>><</Subtype/Redact/QuadPoints[10 20 60 20 60 30 10]>>");
  for (int i = 0; i < 2; i++) {
    auto const found = page.GetAnnotation(i);
    ASSERT_EQ(AsMark(*found).GetQuads().size(), 1u);
    EXPECT_TRUE(AsMark(*found).GetQuads()[0].SameTypeEquals(quads_[0]));
  }
  EXPECT_NE(ErrorOf([&] { AsMark(*page.GetAnnotation(2)).GetQuads(); }), "none");

  auto const found = page.GetAnnotation(0);
  CRedaction& mark = AsMark(*found);
  EXPECT_TRUE(mark.GetScaleToFit());
  EXPECT_EQ(mark.GetAlign(), TextAlign::Center);
  mark.SetNote(u"its font is not installed");
  EXPECT_TRUE(mark.GetPDFDict().Contains(u"RO"));
  mark.SetOverlayText(u"y");  // would have no effect beside the form
  EXPECT_FALSE(mark.GetPDFDict().Contains(u"RO"));
}

TEST_F(Redactions, AreAppliedOneByOneOrAll) {
  CPage page = Open("");
  CRedaction const first(page, {quads_[0]}), second(page, {quads_[1]}), third(page, {quads_[1]});
  document_->ApplyRedactions(&second);
  EXPECT_EQ(page.GetNumAnnotations(), 2);
  EXPECT_TRUE(document_->Is(DocumentFlags::RequiresFullSave));
  EXPECT_EQ(ErrorOf([&] { CDocument().ApplyRedactions(&first); }).find("Applying redactions generated an error. "), 0u);
  document_->ApplyRedactions();
  EXPECT_EQ(page.GetNumAnnotations(), 0);
}

}  // namespace
