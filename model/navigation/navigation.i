%{
#include "navigation/action.h"
#include "navigation/bookmark.h"
%}

/// A file that actions refer to.
EXPORT(FileSpecification)
class CFileSpecification {
 public:
  /// Refers to a file by its path.
  CFileSpecification(CDocument& document, WString const& path);
  virtual ~CFileSpecification();
  /// The path in the document.
  READ_ONLY(WString, Path)
  /// The text or dictionary in the file, for entries that have no member here.
  READ_ONLY(std::unique_ptr<CPDFObject>, PDFObject)
  WString ToString() const;
};

// ---- Destinations ---------------------------------------------------------------------------------------------------

// In C#, what a destination leaves open is null. All but a rectangle is one place, whose sides are the same: which of
// them the file has depends on how the page is turned.
%define SIDE(OPPOSITE, NAME)
  %proxycode {
  public double? NAME {
    get { return OpenNumber.Read(KnownSides().NAME); }
    set {
      var sides = KnownSides();
      sides.NAME##_set(OpenNumber.Written(value));
      if (FitType != Kestrion.Vxkl.FitType.FitR) sides.OPPOSITE##_set(OpenNumber.Written(value));
      DestRect_set(sides);
    }
  }
  }
%enddef

%define DESTINATION(NAME)
  %csmethodmodifiers C##NAME "private";
  /// Creates a destination. By default, viewers keep their zoom and show the top of the page, or what the sides say.
  C##NAME(CDocument& document, int32_t page, WString fit, CRect rect, double zoom);
  virtual ~C##NAME();
  /// The number of the page, counted from 0; -1 when the document has it no more.
  PROPERTY(int32_t, PageNumber)
  /// How the page fits into the window: one of the texts in `FitType`. Sides that do not matter for it are null, but a
  /// single height reads as top and bottom, and a single distance from the left as left and right. They are those of
  /// the page before it is turned: at 90 and 270 degrees, `FitH` needs a distance from the left, `FitV` a height.
  PROPERTY(WString, FitType)
  READ_PROPERTY(CRect, DestRect)
  WRITE_PROPERTY(CRect, DestRect)
  /// The zoom, where 1 is 100 %; null when it is not given.
  READ_PROPERTY(double, Zoom)
  WRITE_PROPERTY(double, Zoom)
  /// The left edge of the window, or of the area that fits into it, in whole points; null when it is not given.
  SIDE(Right, Left)
  /// The upper edge of the window, or of the area that fits into it, in whole points; null when it is not given.
  SIDE(Bottom, Top)
  /// The right edge of the area that fits into the window, in whole points; null when it is not given.
  SIDE(Left, Right)
  /// The lower edge of the area that fits into the window, in whole points; null when it is not given.
  SIDE(Top, Bottom)
  %proxycode {
  public double? Zoom {
    get { return FitType == Kestrion.Vxkl.FitType.XYZ ? OpenNumber.Read(Zoom_get()) : null; }
    set { Zoom_set(OpenNumber.Written(value)); }
  }
  public NAME(Document document, int pageNumber, string fitType = "XYZ", double? left = null, double? top = null,
              double? right = null, double? bottom = null, double? zoom = null)
      : this(document, pageNumber, fitType, OpenNumber.Sides(fitType, left, top, right, bottom),
             OpenNumber.Written(zoom)) {}
  }
  EQUALITY(C##NAME, GetType().GetHashCode())
  WString ToString() const;
%enddef

/// A place in the same document. Changes in it count wherever it is used. A side or zoom that is not given is null, and
/// viewers leave it as it is.
EXPORT(ViewDestination)
class CViewDestination {
 public:
  DESTINATION(ViewDestination)
  %proxycode {
  Rect KnownSides() { return DestRect_get(); }
  }
  /// The array in the file: `document.Root["OpenAction"] = destination.PDFArray` shows the place first.
  READ_ONLY(CPDFArray, PDFArray)
};

/// A place in another file. Changes in it count wherever it is used. A side or zoom that is not given is null, and
/// viewers leave it as it is.
EXPORT(RemoteDestination)
class CRemoteDestination {
 public:
  DESTINATION(RemoteDestination)
  %proxycode {
  Rect KnownSides() { return OpenNumber.KnownSides(FitType, DestRect_get()); }
  }
  /// The array in the file.
  READ_ONLY(std::unique_ptr<CPDFObject>, PDFObject)
};

// ---- Actions --------------------------------------------------------------------------------------------------------

/// What happens when somebody follows a link or a bookmark. Programs that also use `System.Action` need `using Action =
/// Kestrion.Vxkl.Action;`, or else the compiler says that the name is ambiguous.
EXPORT(Action)
class CAction {
 public:
  /// Creates an action with nothing but its type.
  CAction(CDocument const& document, WString const& subtype);
  virtual ~CAction();
  /// The dictionary in the file, for entries that have no member here.
  READ_ONLY(CPDFDict, PDFDict)
  /// The type, such as "GoTo"; `ActionSubtype` has those with a class of their own.
  READ_ONLY(WString, Subtype)
  EQUALITY(CAction, PDFDict.GetHashCode())
  WString ToString() const;
};

/// Goes to a place in the same document.
EXPORT(GoToAction)
class CGoToAction : public CAction {
 public:
  /// Creates an action that goes to a place.
  CGoToAction(CViewDestination& destination);
  ~CGoToAction();
  /// The place. A copy of what you set is stored; null removes the place. Reading it throws when there is none, or when
  /// the document names a place that it does not have.
  PROPERTY_OF(std::unique_ptr<CViewDestination>, CViewDestination *, Destination)
};

/// Opens a web address.
EXPORT(URIAction)
class CURIAction : public CAction {
 public:
  /// Creates an action that opens a web address.
  CURIAction(std::string uri, bool isMap);
  ~CURIAction();
  /// The address.
  PROPERTY(std::string, URI)
  /// Whether viewers add the place of the click to the address.
  PROPERTY(bool, IsMap)
};

%define FILE_ACTION
  /// The file; null when the document names none. It cannot be removed.
  PROPERTY_OF(std::unique_ptr<CFileSpecification>, CFileSpecification const&, FileSpecification)
  /// Whether the file opens in a window of its own. Reading throws when the document leaves that to the viewer.
  PROPERTY(bool, NewWindow)
%enddef

/// Opens a file or starts a program. Most viewers ask first.
EXPORT(LaunchAction)
class CLaunchAction : public CAction {
 public:
  /// Creates an action that opens a file.
  CLaunchAction(CFileSpecification& file);
  ~CLaunchAction();
  FILE_ACTION
};

/// Goes to a place in another PDF file.
EXPORT(RemoteGoToAction)
class CRemoteGoToAction : public CAction {
 public:
  /// Creates an action that goes to a place in another file.
  CRemoteGoToAction(CFileSpecification& file, CRemoteDestination& destination);
  ~CRemoteGoToAction();
  FILE_ACTION
  /// The place; null when the document names none. It cannot be removed.
  PROPERTY_OF(std::unique_ptr<CRemoteDestination>, CRemoteDestination const&, RemoteDestination)
};

// ---- Bookmarks ------------------------------------------------------------------------------------------------------

/// A bookmark of a document. It stays the same one when it is moved. The children of `Document.BookmarkRoot` are on the
/// top level.
EXPORT(Bookmark)
class CBookmark {
 public:
  virtual ~CBookmark();
  /// The bookmark above this one; null for the root.
  READ_ONLY(std::unique_ptr<CBookmark>, Parent)
  /// The first bookmark directly below this one; null when there is none.
  READ_ONLY(std::unique_ptr<CBookmark>, FirstChild)
  /// The last bookmark directly below this one; null when there is none.
  READ_ONLY(std::unique_ptr<CBookmark>, LastChild)
  /// The next bookmark on the same level; null for the last.
  READ_ONLY(std::unique_ptr<CBookmark>, Next)
  /// The previous bookmark on the same level; null for the first.
  READ_ONLY(std::unique_ptr<CBookmark>, Previous)
  /// Whether there are bookmarks below this one.
  bool HasChildren() const;
  /// Finds the first bookmark below this one with exactly this title, down to a certain level. Returns null when there
  /// is none.
  std::unique_ptr<CBookmark> FindDescendentBookmark(WString const& title, int32_t depth);
  /// Finds the first bookmark below this one with exactly this title. Returns null when there is none.
  std::unique_ptr<CBookmark> FindDescendentBookmark(WString const& title);
  EQUALITY(CBookmark, PDFDict.GetHashCode())

  /// The text that viewers list.
  PROPERTY(WString, Title)
  /// The color of the title; null when the file does not say, which means black. It must be a device color, and cannot
  /// be set to null.
  NEEDED(PROPERTY_OF, std::unique_ptr<CColor>, CColor const *, Color)
  /// Whether the title is in italics or bold.
  PROPERTY(BookmarkFlags, Flags)
  /// Whether the bookmarks below this one are shown at first.
  PROPERTY(bool, Open)
  %feature("action") IsOpen "result = arg1->GetOpen();"
  /// Whether the bookmarks below this one are shown.
  bool IsOpen() const;
  /// The level: 0 for the root and for the bookmarks directly below it.
  READ_ONLY(int32_t, Indent)
  /// The number of bookmarks shown below this one; negative while it is closed.
  READ_ONLY(int32_t, Count)
  /// What a click on the bookmark does; null for nothing, and to remove it. For a bookmark that only has a place, this
  /// is an action that goes there.
  PROPERTY_OF(std::unique_ptr<CAction>, CAction *, Action)
  /// The place that the bookmark leads to; null when it does something else. Throws when the document names a place
  /// that it does not have.
  READ_ONLY(std::unique_ptr<CViewDestination>, ViewDestination)
  /// The dictionary in the file, for entries that have no member here.
  READ_ONLY(CPDFDict, PDFDict)
  WString ToString() const;

  /// Adds a bookmark, last among those directly below this one, that leads to the top of a page, at 100 %.
  CBookmark CreateNewChild(CPage page, WString const& title);
  /// Adds a bookmark below this one that leads nowhere yet.
  CBookmark CreateNewChild(WString const& title);
  /// Adds a bookmark after this one that leads nowhere yet.
  CBookmark CreateNewSibling(WString const& title);
  /// Moves another bookmark, with everything below it, to be the last one directly below this one. Throws for a
  /// bookmark of another document, and for one above this one.
  void AddChild(CBookmark other);
  /// Moves another bookmark, with everything below it, to the place after this one.
  void AddNextSibling(CBookmark other);
  /// Moves another bookmark, with everything below it, to the place before this one.
  void AddPreviousSibling(CBookmark other);
  /// Adds a copy of another bookmark with everything below it, last among those directly below this one. The other one
  /// may be of another document: insert the pages of that one first, and the copies lead to them.
  void AddSubtree(CBookmark other, WString const& title);
  /// Takes the bookmark out with everything below it, to be added elsewhere.
  void Unlink();
  /// Deletes the bookmark with everything below it.
  void Destroy();

 private:
  CBookmark();
};
