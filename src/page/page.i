%{
#include "page/page.h"
%}

%define BOX(NAME)
  %feature("action") Get##NAME "result = arg1->GetBox(\"" #NAME "\");"
  %feature("action") Set##NAME "arg1->SetBox(\"" #NAME "\", arg2);"
  PROPERTY_OF(std::unique_ptr<CRect>, CRect const *, NAME)
%enddef

class CAnnotation;

/// A page of a document. It follows its page when that moves, and fails once the page has been deleted.
EXPORT(Page)
class CPage {
 public:
  /// The page with that number, counted from 0.
  CPage(CDocument const& document, int32_t index);
  /// A new, blank page after the one with that number, or at a PagePosition.
  CPage(CDocument const& document, int32_t after, CRect const& mediaBox);
  virtual ~CPage();
  /// Counted from 0.
  READ_ONLY(int32_t, PageNumber)
  /// 0, 90, 180 or 270 degrees clockwise. Throws for what is no multiple of 90.
  PROPERTY(int32_t, Rotation)
  /// What its content covers; null when the page does not say. Cannot be removed, as none of the boxes can.
  BOX(ArtBox)
  /// Up to where a printer should print, beyond where the sheet is cut; null when the page does not say.
  BOX(BleedBox)
  /// What viewers show of it; null when the page does not say, which means all of the media box.
  BOX(CropBox)
  /// The sheet, in points (1/72 inch); null in damaged files only.
  BOX(MediaBox)
  /// Where the sheet is cut after printing; null when the page does not say.
  BOX(TrimBox)
  /// Around everything that it draws; empty for a blank page.
  READ_ONLY(CRect, BBox)
  /// What it draws. Changes in it show once `UpdateContent` has written them.
  READ_ONLY(CContent, Content)
  /// Writes the changed content into the page. What was not changed stays as it was, to the digit.
  void UpdateContent();
  /// Whether anything on it is transparent, annotations included or not.
  bool HasTransparency(bool withAnnotations);
  /// Deletes what is hidden, annotations included, and makes the rest ordinary content. True when that is done.
  bool FlattenOptionalContent();
  /// The same with other layers shown than now.
  bool FlattenOptionalContent(COptionalContentContext context);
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
  /// The page as an object of the file.
  READ_ONLY(CPDFDict, PDFDict)
  EQUAL_BY(CPage, PDFDict)
};
