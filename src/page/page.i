%{
#include "page/page.h"
%}

%define BOX(NAME)
  %feature("action") Get##NAME "result = arg1->GetBox(\"" #NAME "\");"
  %feature("action") Set##NAME "arg1->SetBox(\"" #NAME "\", arg2);"
  PROPERTY_OF(std::unique_ptr<CRect>, CRect const *, NAME)
%enddef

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
  /// The page as an object of the file.
  READ_ONLY(CPDFDict, PDFDict)
  EQUAL_BY(CPage, PDFDict)
};
