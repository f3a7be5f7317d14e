%{
#include "navigation/action.h"
#include "navigation/bookmark.h"
%}

EXPORT(FileSpecification)
class CFileSpecification {
 public:
  CFileSpecification(CDocument& document, WString const& path);
  virtual ~CFileSpecification();
  READ_ONLY(WString, Path)
  READ_ONLY(std::unique_ptr<CPDFObject>, PDFObject)
  WString ToString() const;
};

// ---- Destinations ---------------------------------------------------------------------------------------------------

%define DESTINATION(CLASS)
  CLASS(CDocument& document, int32_t page, WString fit, CRect rect, double zoom);
  virtual ~CLASS();
  PROPERTY(int32_t, PageNumber)
  PROPERTY(WString, FitType)
  PROPERTY(CRect, DestRect)
  PROPERTY(double, Zoom)
  bool SameTypeEquals(CLASS const& other) const;
  WString ToString() const;
%enddef

EXPORT(ViewDestination)
class CViewDestination {
 public:
  DESTINATION(CViewDestination)
  READ_ONLY(CPDFArray, PDFArray)
};

EXPORT(RemoteDestination)
class CRemoteDestination {
 public:
  DESTINATION(CRemoteDestination)
  READ_ONLY(std::unique_ptr<CPDFObject>, PDFObject)
};

// ---- Actions --------------------------------------------------------------------------------------------------------

EXPORT(Action)
class CAction {
 public:
  CAction(CDocument const& document, WString const& subtype);
  virtual ~CAction();
  READ_ONLY(CPDFDict, PDFDict)
  READ_ONLY(WString, Subtype)
  bool SameTypeEquals(CAction const& other) const;
  WString ToString() const;
};

EXPORT(GoToAction)
class CGoToAction : public CAction {
 public:
  CGoToAction(CViewDestination& destination);
  ~CGoToAction();
  PROPERTY_OF(std::unique_ptr<CViewDestination>, CViewDestination *, Destination)
};

EXPORT(URIAction)
class CURIAction : public CAction {
 public:
  CURIAction(std::string uri, bool isMap);
  ~CURIAction();
  PROPERTY(std::string, URI)
  PROPERTY(bool, IsMap)
};

%define FILE_ACTION
  PROPERTY_OF(std::unique_ptr<CFileSpecification>, CFileSpecification const&, FileSpecification)
  PROPERTY(bool, NewWindow)
%enddef

EXPORT(LaunchAction)
class CLaunchAction : public CAction {
 public:
  CLaunchAction(CFileSpecification& file);
  ~CLaunchAction();
  FILE_ACTION
};

EXPORT(RemoteGoToAction)
class CRemoteGoToAction : public CAction {
 public:
  CRemoteGoToAction(CFileSpecification& file, CRemoteDestination& destination);
  ~CRemoteGoToAction();
  FILE_ACTION
  PROPERTY_OF(std::unique_ptr<CRemoteDestination>, CRemoteDestination const&, RemoteDestination)
};

// ---- Bookmarks ------------------------------------------------------------------------------------------------------

EXPORT(Bookmark)
class CBookmark {
 public:
  virtual ~CBookmark();
  READ_ONLY(std::unique_ptr<CBookmark>, Parent)
  READ_ONLY(std::unique_ptr<CBookmark>, FirstChild)
  READ_ONLY(std::unique_ptr<CBookmark>, LastChild)
  READ_ONLY(std::unique_ptr<CBookmark>, Next)
  READ_ONLY(std::unique_ptr<CBookmark>, Previous)
  bool HasChildren() const;
  std::unique_ptr<CBookmark> FindDescendentBookmark(WString const& title, int32_t depth);
  std::unique_ptr<CBookmark> FindDescendentBookmark(WString const& title);
  bool SameTypeEquals(CBookmark const& other) const;

  PROPERTY(WString, Title)
  PROPERTY(BookmarkFlags, Flags)
  PROPERTY(bool, Open)
  %feature("action") IsOpen "result = arg1->GetOpen();"
  bool IsOpen() const;
  READ_ONLY(int32_t, Indent)
  READ_ONLY(int32_t, Count)
  PROPERTY_OF(std::unique_ptr<CAction>, CAction *, Action)
  READ_ONLY(std::unique_ptr<CViewDestination>, ViewDestination)
  READ_ONLY(CPDFDict, PDFDict)
  WString ToString() const;

  CBookmark CreateNewChild(CPage page, WString const& title);
  CBookmark CreateNewChild(WString const& title);
  CBookmark CreateNewSibling(WString const& title);
  void AddChild(CBookmark other);
  void AddNextSibling(CBookmark other);
  void AddPreviousSibling(CBookmark other);
  void AddSubtree(CBookmark other, WString const& title);
  void Unlink();
  void Destroy();

 private:
  CBookmark();
};
