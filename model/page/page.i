%{
#include "page/page.h"
%}

%typemap(csin) CRect const *value "NativeObject.Handle(Limits.Area($csinput))"
%define BOX(NAME)
  %feature("action") Get##NAME "result = arg1->GetBox(\"" #NAME "\");"
  %feature("action") Set##NAME "arg1->SetBox(\"" #NAME "\", arg2);"
  PROPERTY_OF(std::unique_ptr<CRect>, CRect const *, NAME)
%enddef

class CAnnotation;
class CDrawParams;
class CImage;
class CImageCollection;

// A bitmap of the caller, and what callers get back.
%typemap(ctype) BitmapDescription const * "BitmapDescription *"
%typemap(imtype) BitmapDescription const * "ref BitmapDescription"
%typemap(cstype) BitmapDescription const * "BitmapDescription"
%typemap(csin) BitmapDescription const * "ref $csinput"
%typemap(in) BitmapDescription const * "$1 = $input;"
%typemap(ctype) int32_t &pixels "int32_t *"
%typemap(imtype) int32_t &pixels "out int"
%typemap(cstype) int32_t &pixels "out int"
%typemap(csin) int32_t &pixels "out $csinput"
%typemap(in) int32_t &pixels %{ $1 = Referred<int32_t>($input, "int &"); %}
%apply int32_t &pixels { int32_t &width, int32_t &height };
%typemap(ctype) uint8_t *const *plates "uint8_t **"
%typemap(imtype) uint8_t *const *plates "global::System.IntPtr[]"
%typemap(cstype) uint8_t *const *plates "global::System.IntPtr[]"
%typemap(csin) uint8_t *const *plates "OneForEach(separations, $csinput)"
%typemap(in) uint8_t *const *plates "$1 = $input;"
%typemap(csin) CSeparationParams "NativeObject.Handle(Native.Required($csinput, nameof($csinput)).WithPlates())"

/// A page of a document. It follows its page when that moves, and fails once the page has been deleted.
EXPORT(Page)
class CPage {
 public:
  /// The page with that number, counted from 0.
  CPage(CDocument const& document, int32_t index);
  /// A new, blank page after the one with that number, or at a PagePosition.
  CPage(CDocument const& document, int32_t after, CRect const& mediaBox);
  virtual ~CPage();
  /// Its number in the document, counted from 0.
  READ_ONLY(int32_t, PageNumber)
  /// 0, 90, 180 or 270 degrees clockwise. Throws for what is no multiple of 90.
  PROPERTY(int32_t, Rotation)
  /// What its content covers; null when the page does not say. Cannot be removed, as none of the boxes can.
  BOX(ArtBox)
  /// Up to where a printer should print, beyond where the sheet is cut; null when the page does not say.
  BOX(BleedBox)
  /// What viewers show of it, as far as the sheet reaches; null when the page does not say. For a picture of what they
  /// show, call `page.GetImage(new Rect())`.
  BOX(CropBox)
  /// The sheet, in points (1/72 inch); null in damaged files only, whose pages are taken for 612 x 792.
  BOX(MediaBox)
  /// Where the sheet is cut after printing; null when the page does not say.
  BOX(TrimBox)
  /// Around everything that it draws; empty for a blank page.
  READ_ONLY(CRect, BBox)
  READ_PROPERTY(CContent, Content)
  /// Writes the changed content into the page. What was not changed stays as it was, to the digit.
  void UpdateContent();
  /// Whether anything on it is transparent, annotations included or not.
  bool HasTransparency(bool withAnnotations);
  /// Deletes what is hidden, annotations included, and makes the rest ordinary content. True when that is done.
  bool FlattenOptionalContent();
  /// Deletes what is hidden while the layers have these states, and makes the rest ordinary content. True when that is
  /// done.
  bool FlattenOptionalContent(COptionalContentContext context);
  /// Converts the colors of all that it draws, annotations included, by the first rule that fits. A failure leaves it as
  /// it was.
  bool ColorConvertContent(CColorConvertParams params);
  /// How many annotations it has.
  READ_ONLY(int32_t, NumAnnotations)
  /// The annotation with that number, counted from 0; null for a damaged entry.
  std::unique_ptr<CAnnotation> GetAnnotation(int32_t index) const;
  /// Puts one that `CreateAnnotation` has made at that number, or last for an `AnnotationPosition`.
  void AddAnnotation(int32_t index, CAnnotation& annotation);
  /// Makes one of any subtype, at that number or last.
  std::unique_ptr<CAnnotation> AddNewAnnotation(int32_t index, WString subtype, CRect const& rect);
  /// Makes one for this page that is not on it yet.
  std::unique_ptr<CAnnotation> CreateAnnotation(WString subtype, CRect const& rect);
  /// Removes the annotation with that number, its pop-up, and the form field that it shows. Nothing when there is none.
  void RemoveAnnotation(int32_t index);
  /// Why it may not look as its author saw it.
  READ_ONLY(RenderWarnings, RenderWarnings)
  /// Draws the page into rows of pixels, the uppermost first. Each row is filled up to a multiple of 4 bytes.
  std::vector<uint8_t> DrawContents(CDrawParams const& parameters);
  %csmethodmodifiers DrawContentsInternal "private";
  void DrawContentsInternal(void *surface, CMatrix const& matrix, CRect const& part);
  void DrawContentsInternal(void *surface, CDrawParams const& parameters);
  void DrawContentsInternal(BitmapDescription const *bitmap, CMatrix const& matrix, CRect const& part);
  void DrawContentsInternal(BitmapDescription const *bitmap, CDrawParams const& parameters);
  %csmethodmodifiers DrawContentsToCSharpBitmap "private";
  void DrawContentsToCSharpBitmap(BitmapDescription const *bitmap, CRect const& rect, CPageImageParams& parameters);
  void DrawContentsToCSharpBitmap(BitmapDescription const *bitmap, CRect const& rect, CPageImageParams& parameters,
                                  CRenderProgressProc *progress);
  /// The size in pixels that an image of that part of the page has; an empty one stands for what viewers show.
  void CalculateBufferDimension(int32_t &width, int32_t &height, CRect const& rect, CPageImageParams& parameters);
  %typemap(csout) CImage CPage::GetImage {
    var image = Native.Made<Image>($imcall);
    image.Weigh(3L * image.Width * image.Height);
    return image;
  }
  /// An image of a part of the page, as the page is displayed. The part counts in the space of the page, before its rotation;
  /// an empty one stands for what viewers show. Without
  /// parameters it is RGB at 300 pixels per inch, without smooth edges. With inks it has a component for each.
  CImage GetImage(CRect rect, CPageImageParams parameters);
  CImage GetImage(CRect rect);
  CImage GetImage(CRect rect, CPageImageParams parameters,
                  std::vector<boost::shared_ptr<CSeparationColorSpace>> const& separations);
  /// The inks that it takes to print the page, process inks first. The parameter changes nothing.
  %feature("action") ListInks "result = arg1->ListInks();"
  std::vector<CInk> ListInks();
  std::vector<CInk> ListInks(bool all);
  /// A gray image for each of the inks, up to 32: the darker, the more of it. An empty part of the page stands for what
  /// viewers show.
  CImageCollection GetImageSeparations(CRect rect, CPageImageParams parameters,
                                       std::vector<boost::shared_ptr<CSeparationColorSpace>> const& separations);
  CImageCollection GetImageSeparations(CRect rect, CPageImageParams parameters,
                                       std::vector<boost::shared_ptr<CSeparationColorSpace>> const& separations,
                                       CRenderProgressProc *progress);
  /// Draws each of the inks into a buffer of its own, with a byte for each pixel: 255 is none of it. Rows may be filled up
  /// to a multiple of 4 bytes.
  void DrawContentsSeparated(CDrawParams const& parameters,
                             std::vector<boost::shared_ptr<CSeparationColorSpace>> const& separations, bool alignRows,
                             uint8_t *const *plates);
  /// Writes a PostScript file for each ink.
  void MakeSeparations(CSeparationParams parameters);
  /// The page as an object of the file.
  READ_ONLY(CPDFDict, PDFDict)
  EQUAL_BY(CPage, PDFDict)
};
%clear CRect const *value;
