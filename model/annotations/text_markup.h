// Marks on the text of a page.
//
//   CHighlightAnnotation mark(page, word.GetQuads());
//   WString const text = mark.GetAnnotatedText(false);
#pragma once

#include <memory>
#include <vector>

#include "annotations/annotation.h"

class CTextMarkupAnnotation : public CAnnotation {
 public:
  using CAnnotation::CAnnotation;

  // Around each stretch of text, with their sides as the text has them, whatever the order in the file.
  std::vector<CQuad> GetQuads() const;
  void SetQuads(std::vector<CQuad> const& quads);  // throws BadInput for none

  // The text of the page that is marked: letters of which nine tenths are. What two quads mark is parted by a line end
  // or a blank, unless both lie in one word and it goes on; so are words at the end of a line.
  WString GetAnnotatedText(bool separateLines) const;

 protected:
  CTextMarkupAnnotation(CPage const& page, char const* subtype, CColor const& color, std::vector<CQuad> const& quads,
                        int32_t index);

  // Enlarges its rectangle, which may be anywhere in files of others, so that it cuts nothing off.
  void EncloseQuads() const;

 private:
  FeatureLevels const* OwnLevels() const override;
};

// Multiplies with the page beneath, so that the text stays readable.
class CHighlightAnnotation : public CTextMarkupAnnotation {
 public:
  using CTextMarkupAnnotation::CTextMarkupAnnotation;
  CHighlightAnnotation(CPage const& page, std::vector<CQuad> const& quads)  // yellow
      : CHighlightAnnotation(page, AnnotationPosition::Last, quads) {}
  CHighlightAnnotation(CPage const& page, int32_t index, std::vector<CQuad> const& quads);

  std::unique_ptr<CForm> GenerateAppearance() const override;
};

// The words of a page's content, found when the first of its underlines asks for them.
class PageWords {
 public:
  explicit PageWords(CPage const& page) : page_(page) {}
  std::vector<class MarkedWord>& Get();

 private:
  CPage const page_;
  std::shared_ptr<std::vector<MarkedWord>> words_;
};

class CUnderlineAnnotation : public CTextMarkupAnnotation {
 public:
  using CTextMarkupAnnotation::CTextMarkupAnnotation;
  CUnderlineAnnotation(CPage const& page, std::vector<CQuad> const& quads)  // green
      : CUnderlineAnnotation(page, AnnotationPosition::Last, quads) {}
  CUnderlineAnnotation(CPage const& page, int32_t index, std::vector<CQuad> const& quads);

  // Draws lines as thick as suits the size of the text.
  std::unique_ptr<CForm> GenerateAppearance() const override;
  std::unique_ptr<CForm> GenerateAppearance(PageWords& words) const;
};
