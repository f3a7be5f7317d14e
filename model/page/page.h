// A page of a document. Handles follow their page when it moves, and fail once it has been deleted.
//
//   CPage const page(document, 0);
//   std::unique_ptr<CRect> const size = page.GetBox("MediaBox");
#pragma once

#include <memory>

#include "document/document.h"
#include "framework/geometry.h"

struct BitmapDescription;
class CAnnotation;
class CContent;
class CImage;
class CImageCollection;
class CPageImageParams;
class CRenderProgressProc;
class CSeparationColorSpace;
struct CColorConvertParams;
struct CDrawParams;
struct CInk;
struct CSeparationParams;
class COptionalContentContext;

using CorePageHolder = CoreHolder<RARuziv::ReleasePage>;

class CPageImpl : public Disposable {
 public:
  CPageImpl(Container const& document, CorePageHolder page) : Disposable(document), page_(std::move(page)) {}

  CorePage GetCorePage() const { return page_.Get(); }

 private:
  bool Valid() const override;
  void Release() override { page_ = {}; }

  CorePageHolder page_;
};

class CPage : public HasImplementation<CPageImpl> {
 public:
  CPage(CDocument const& document, int32_t index);

  // A new, blank one after the given page (PagePosition).
  CPage(CDocument const& document, int32_t after, CRect const& mediaBox);

  CorePage GetCorePage() const { return implementation_->GetCorePage(); }

  int32_t GetPageNumber() const;  // from 0

  // 0, 90, 180 or 270 degrees clockwise. Other multiples of 90 are set as one of these, the rest is refused.
  int32_t GetRotation() const;
  void SetRotation(int32_t degrees);

  // MediaBox, CropBox, BleedBox, TrimBox or ArtBox; null when the page has none. No box stands in for another. Boxes
  // cannot be removed: null is refused.
  std::unique_ptr<CRect> GetBox(char const* name) const;
  void SetBox(char const* name, CRect const* box);

  CRect GetBBox() const;  // around everything that it draws; all 0 for a blank page
  CContent GetContent() const;
  void UpdateContent();  // writes what was changed in the content
  bool HasTransparency(bool withAnnotations) const;

  // Deletes what is hidden, now or by another context, and makes the rest ordinary content.
  bool FlattenOptionalContent();
  bool FlattenOptionalContent(COptionalContentContext const& context);

  // Converts colors by the rules (services/color_conversion.cpp). A failure leaves the page as it was.
  bool ColorConvertContent(CColorConvertParams const& params);

  // ---- Annotations (annotations.cpp) --------------------------------------------------------------------------------

  // Annotations. Members that take an index put the annotation there (AnnotationPosition).
  int32_t GetNumAnnotations() const;
  std::unique_ptr<CAnnotation> GetAnnotation(int32_t index) const;  // null for what is none
  void AddAnnotation(int32_t index, CAnnotation const& annotation);
  std::unique_ptr<CAnnotation> AddNewAnnotation(int32_t index, WString const& subtype, CRect const& rect);
  std::unique_ptr<CAnnotation> CreateAnnotation(WString const& subtype, CRect const& rect) const;  // for AddAnnotation
  void RemoveAnnotation(int32_t index);  // with its pop-up; nothing when there is none

  RenderWarnings GetRenderWarnings() const;  // why it may not look as its author saw it

  // ---- Drawing (drawing.cpp) ----------------------------------------------------------------------------------------
  // Nothing of this changes the document, but for DrawFlags::RegenerateAppearances.

  using Separations = std::vector<boost::shared_ptr<CSeparationColorSpace>>;

  // Rows of whole words, from the top.
  std::vector<uint8_t> DrawContents(CDrawParams const& params) const;

  // Draw into bitmaps of the caller. The third is for a part of the page as large as CalculateBufferDimension says.
  void DrawContentsInternal(BitmapDescription const* bitmap, CMatrix const& matrix, CRect const& part) const;
  void DrawContentsInternal(BitmapDescription const* bitmap, CDrawParams const& params) const;
  void DrawContentsToCSharpBitmap(BitmapDescription const* bitmap, CRect const& rect, CPageImageParams& params,
                                  CRenderProgressProc* progress = nullptr) const;
  void CalculateBufferDimension(int32_t& width, int32_t& height, CRect const& rect,
                                CPageImageParams const& params) const;

  // Onto a cairo_t.
  void DrawContentsInternal(void* surface, CMatrix const& matrix, CRect const& part) const;
  void DrawContentsInternal(void* surface, CDrawParams const& params) const;

  CImage GetImage(CRect const& rect) const;  // RGB at 300 pixels per inch
  CImage GetImage(CRect const& rect, CPageImageParams const& params) const;
  CImage GetImage(CRect const& rect, CPageImageParams const& params, Separations const& inks) const;

  std::vector<CInk> ListInks() const;
  // A gray image for each ink, or a byte for each pixel in a buffer of the caller: 255 is none of it.
  CImageCollection GetImageSeparations(CRect const& rect, CPageImageParams const& params, Separations const& inks,
                                       CRenderProgressProc* progress = nullptr) const;
  void DrawContentsSeparated(CDrawParams const& params, Separations const& inks, bool alignRows,
                             uint8_t* const* plates) const;
  void MakeSeparations(CSeparationParams const& params) const;  // a PostScript file for each ink

  CPDFDict GetPDFDict() const;  // belongs to the document
};
