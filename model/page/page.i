%{
#include "page/page.h"
%}

%typemap(csin) CRect const *value "NativeObject.Handle(Limits.Area($csinput, nameof($csinput)))"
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

/// A page of a document. It still stands for the same page when that moves, and fails once the page has been deleted.
EXPORT(Page)
class CPage {
 public:
  /// Finds a page by its number. Throws when there is none with that number.
  CPage(CDocument const& document, int32_t index);
  /// Adds an empty page to a document.
  CPage(CDocument const& document, int32_t after, CRect const& mediaBox);
  virtual ~CPage();
  /// The number in the document, counted from 0.
  READ_ONLY(int32_t, PageNumber)
  /// The rotation, in degrees clockwise: 0, 90, 180 or 270. Throws for a number that is no multiple of 90.
  PROPERTY(int32_t, Rotation)
  /// The area of the page's actual content; null when the page does not say. None of the boxes can be removed.
  BOX(ArtBox)
  /// The area that a printer should print, beyond the edges where the sheet is cut; null when the page does not say.
  BOX(BleedBox)
  /// The area that viewers show, as far as the sheet reaches; null when the page does not say. For an image of what
  /// they show, call `page.GetImage(new Rect())`.
  BOX(CropBox)
  /// The sheet, in points (1/72 inch); null in damaged files only, whose pages are taken for 612 x 792.
  BOX(MediaBox)
  /// The area that remains when the sheet is cut after printing; null when the page does not say.
  BOX(TrimBox)
  /// The box around everything that the page draws; empty for an empty page.
  READ_ONLY(CRect, BBox)
  READ_PROPERTY(CContent, Content)
  /// Writes the changed content into the page. What was not changed stays as it was, to the digit.
  void UpdateContent();
  /// Whether anything on the page is transparent.
  bool HasTransparency(bool withAnnotations);
  /// Removes what is hidden, annotations included, and makes the rest ordinary content. The file is rid of it once it
  /// was saved with `SaveFlags.Full`. Returns true when that is done.
  bool FlattenOptionalContent();
  /// Removes what is hidden while the layers have these states, and makes the rest ordinary content. The file is rid of
  /// it once it was saved with `SaveFlags.Full`. Returns true when that is done.
  bool FlattenOptionalContent(COptionalContentContext context);
  /// Converts the colors of everything that the page draws, annotations included, by the first rule that fits. A
  /// failure leaves the page as it was. Returns true when that is done.
  bool ColorConvertContent(CColorConvertParams params);
  /// The number of annotations.
  READ_ONLY(int32_t, NumAnnotations)
  /// An annotation of the page; null for a damaged entry.
  std::unique_ptr<CAnnotation> GetAnnotation(int32_t index) const;
  /// Adds an annotation that `CreateAnnotation` has made.
  void AddAnnotation(int32_t index, CAnnotation& annotation);
  /// Creates an annotation of any subtype and adds it.
  std::unique_ptr<CAnnotation> AddNewAnnotation(int32_t index, WString subtype, CRect const& rect);
  /// Creates an annotation for this page that is not on it yet. `AddAnnotation` adds it.
  std::unique_ptr<CAnnotation> CreateAnnotation(WString subtype, CRect const& rect);
  /// Removes an annotation, its pop-up, and the form field that it shows. Does nothing when there is none with that
  /// number.
  void RemoveAnnotation(int32_t index);
  /// Reasons why the page may not look as its author saw it.
  READ_ONLY(RenderWarnings, RenderWarnings)
  %typemap(csin, pre="    Limits.Target(Native.Required($csinput, nameof($csinput)).DestRect);")
    CDrawParams const& parameters "NativeObject.Handle($csinput)"
  /// Draws the page into rows of pixels, the uppermost first. Each row is filled up to a multiple of 4 bytes.
  std::vector<uint8_t> DrawContents(CDrawParams const& parameters);
  %clear CDrawParams const& parameters;
  %csmethodmodifiers DrawContentsInternal "private";
  void DrawContentsInternal(void *surface, CMatrix const& matrix, CRect const& part);
  void DrawContentsInternal(void *surface, CDrawParams const& parameters);
  void DrawContentsInternal(BitmapDescription const *bitmap, CMatrix const& matrix, CRect const& part);
  void DrawContentsInternal(BitmapDescription const *bitmap, CDrawParams const& parameters);
  %csmethodmodifiers DrawContentsToCSharpBitmap "private";
  void DrawContentsToCSharpBitmap(BitmapDescription const *bitmap, CRect const& rect, CPageImageParams& parameters);
  void DrawContentsToCSharpBitmap(BitmapDescription const *bitmap, CRect const& rect, CPageImageParams& parameters,
                                  CRenderProgressProc *progress);
  /// Computes the size in pixels that an image of a part of the page has.
  void CalculateBufferDimension(int32_t &width, int32_t &height, CRect const& rect, CPageImageParams& parameters);
  %typemap(csout) CImage CPage::GetImage {
    var image = Native.Made<Image>($imcall);
    image.Weigh(3L * image.Width * image.Height);
    return image;
  }
  /// Draws a part of the page, as it is displayed. Returns a new image.
  CImage GetImage(CRect rect, CPageImageParams parameters);
  /// Draws a part of the page, as it is displayed. Returns a new image in RGB, with 300 pixels per inch and without
  /// smooth edges.
  CImage GetImage(CRect rect);
  /// Draws a part of the page, as it is displayed. Returns a new image with a component for each ink.
  CImage GetImage(CRect rect, CPageImageParams parameters,
                  std::vector<boost::shared_ptr<CSeparationColorSpace>> const& separations);
  %feature("action") ListInks "result = arg1->ListInks();"
  /// The inks of the page. Cyan, magenta, yellow and black come first, all four of them as soon as the page shows
  /// anything but spot colors.
  std::vector<CInk> ListInks();
  std::vector<CInk> ListInks(bool all);
  /// Draws a part of the page for each of the inks, of which there may be 32. Returns gray images: the darker, the more
  /// ink.
  CImageCollection GetImageSeparations(CRect rect, CPageImageParams parameters,
                                       std::vector<boost::shared_ptr<CSeparationColorSpace>> const& separations);
  CImageCollection GetImageSeparations(CRect rect, CPageImageParams parameters,
                                       std::vector<boost::shared_ptr<CSeparationColorSpace>> const& separations,
                                       CRenderProgressProc *progress);
  /// Draws each of the inks into a buffer of its own, with a byte for each pixel: 255 is no ink.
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
