%{
#include "document/document.h"
%}

EXPORT(Document)
class CDocument {
 public:
  CDocument();
  CDocument(WString const& path);
  CDocument(WString const& path, WString const& password, PermOperation operation, bool repair);
  CDocument(WString const& path, CXPSConvertParams parameters);
  CDocument(CDotNetStreamFile *stream);
  CDocument(CDotNetStreamFile *stream, WString const& password, PermOperation operation, bool repair);
  virtual ~CDocument();
  READ_ONLY(CPDFDict, Root)
  std::unique_ptr<CPDFObject> FindPDFObjectByID(int32_t number) const;
  bool EnumIndirectPDFObjects(CPDFObjectEnumProc& procedure);
};
