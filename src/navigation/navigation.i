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

// In C#, what a destination leaves open is null.
%define SIDE(NAME)
  %proxycode {
  public double? NAME {
    get { return OpenNumber.Read(DestRect_get().NAME); }
    set {
      var sides = DestRect_get();
      sides.NAME##_set(OpenNumber.Written(value));
      DestRect_set(sides);
    }
  }
  }
%enddef

%define DESTINATION(NAME)
  %csmethodmodifiers C##NAME::C##NAME "private";
  C##NAME(CDocument& document, int32_t page, WString fit, CRect rect, double zoom);
  virtual ~C##NAME();
  PROPERTY(int32_t, PageNumber)
  PROPERTY(WString, FitType)
  READ_PROPERTY(CRect, DestRect)
  WRITE_PROPERTY(CRect, DestRect)
  READ_PROPERTY(double, Zoom)
  WRITE_PROPERTY(double, Zoom)
  SIDE(Left)
  SIDE(Top)
  SIDE(Right)
  SIDE(Bottom)
  %proxycode {
  public double? Zoom {
    get { return OpenNumber.Read(Zoom_get()); }
    set { Zoom_set(OpenNumber.Written(value)); }
  }
  public NAME(Document document, int pageNumber, string fitType = "XYZ", double? left = null, double? top = null,
              double? right = null, double? bottom = null, double? zoom = null)
      : this(document, pageNumber, fitType, OpenNumber.Sides(left, top, right, bottom), OpenNumber.Written(zoom)) {}
  }
  EQUALITY(C##NAME, GetType().GetHashCode())
  WString ToString() const;
%enddef

EXPORT(ViewDestination)
class CViewDestination {
 public:
  DESTINATION(ViewDestination)
  READ_ONLY(CPDFArray, PDFArray)
};

EXPORT(RemoteDestination)
class CRemoteDestination {
 public:
  DESTINATION(RemoteDestination)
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
  EQUALITY(CAction, PDFDict.GetHashCode())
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
  EQUALITY(CBookmark, PDFDict.GetHashCode())

  PROPERTY(WString, Title)
  /// Of the title. Null when the file does not say, which means black; it cannot be set. Device colours only.
  PROPERTY_OF(std::unique_ptr<CColor>, CColor const *, Color)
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
