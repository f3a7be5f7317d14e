%{
#include "page/page.h"
%}

%define BOX(NAME)
  %feature("action") Get##NAME "result = arg1->GetBox(\"" #NAME "\");"
  %feature("action") Set##NAME "arg1->SetBox(\"" #NAME "\", arg2);"
  PROPERTY_OF(std::unique_ptr<CRect>, CRect const *, NAME)
%enddef

EXPORT(Page)
class CPage {
 public:
  CPage(CDocument const& document, int32_t index);
  CPage(CDocument const& document, int32_t after, CRect const& mediaBox);
  virtual ~CPage();
  READ_ONLY(int32_t, PageNumber)
  PROPERTY(int32_t, Rotation)
  BOX(ArtBox)
  BOX(BleedBox)
  BOX(CropBox)
  BOX(MediaBox)
  BOX(TrimBox)
  READ_ONLY(CPDFDict, PDFDict)
};
