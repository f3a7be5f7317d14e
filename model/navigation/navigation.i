%{
#include "navigation/action.h"
#include "navigation/bookmark.h"
%}

/// Names a file in actions.
EXPORT(FileSpecification)
class CFileSpecification {
 public:
  /// For the file at a path, which need not exist.
  CFileSpecification(CDocument& document, WString const& path);
  virtual ~CFileSpecification();
  /// The path as the document has it.
  READ_ONLY(WString, Path)
  /// Its text or dictionary in the file, for entries that have no member here.
  READ_ONLY(std::unique_ptr<CPDFObject>, PDFObject)
  WString ToString() const;
};

// ---- Destinations ---------------------------------------------------------------------------------------------------

// In C#, what a destination leaves open is null. All but a rectangle is one place, whose sides are the same: which of
// them the file has depends on how the page is turned.
%define SIDE(OPPOSITE, NAME)
  %proxycode {
  public double? NAME {
    get { return OpenNumber.Read(DestRect_get().NAME); }
    set {
      var sides = DestRect_get();
      sides.NAME##_set(OpenNumber.Written(value));
      if (FitType != Kestrion.Vxkl.FitType.FitR) sides.OPPOSITE##_set(OpenNumber.Written(value));
      DestRect_set(sides);
    }
  }
  }
%enddef

%define DESTINATION(NAME)
  %csmethodmodifiers C##NAME "private";
  /// A new one for the page with that number, counted from 0. By default, viewers keep their zoom and show the top of the
  /// page, or what the sides say.
  C##NAME(CDocument& document, int32_t page, WString fit, CRect rect, double zoom);
  virtual ~C##NAME();
  /// The page, counted from 0.
  PROPERTY(int32_t, PageNumber)
  /// How the page is fitted into the window: one of the texts in `FitType`. Sides that do not matter for it are null, but
  /// a single height reads as top and bottom, a single distance from the left as left and right. They are those of the
  /// page before it is turned: at 90 and 270 degrees, `FitH` wants a distance from the left, `FitV` a height.
  PROPERTY(WString, FitType)
  READ_PROPERTY(CRect, DestRect)
  WRITE_PROPERTY(CRect, DestRect)
  /// The zoom, where 1 is 100 %.
  READ_PROPERTY(double, Zoom)
  WRITE_PROPERTY(double, Zoom)
  /// The left edge of the window, or of what is fitted into it; rounded to whole points.
  SIDE(Right, Left)
  /// The upper edge of the window, or of what is fitted into it; rounded to whole points.
  SIDE(Bottom, Top)
  /// The right edge of what is fitted into the window; rounded to whole points.
  SIDE(Left, Right)
  /// The lower edge of what is fitted into the window; rounded to whole points.
  SIDE(Top, Bottom)
  %proxycode {
  public double? Zoom {
    get { return OpenNumber.Read(Zoom_get()); }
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

/// A place in the same document, live: what you change in it changes wherever it is used. A side or zoom that is not
/// given is null, and viewers leave it as it is.
EXPORT(ViewDestination)
class CViewDestination {
 public:
  DESTINATION(ViewDestination)
  /// Its array in the file: `document.Root["OpenAction"] = destination.PDFArray` shows it first.
  READ_ONLY(CPDFArray, PDFArray)
};

/// A place in another file, live: what you change in it changes wherever it is used. A side or zoom that is not given
/// is null, and viewers leave it as it is.
EXPORT(RemoteDestination)
class CRemoteDestination {
 public:
  DESTINATION(RemoteDestination)
  /// Its array in the file.
  READ_ONLY(std::unique_ptr<CPDFObject>, PDFObject)
};

// ---- Actions --------------------------------------------------------------------------------------------------------

/// What happens when somebody follows a link or a bookmark. Programs that also use `System.Action` need `using Action =
/// Kestrion.Vxkl.Action;`, or else the compiler says that the name is ambiguous.
EXPORT(Action)
class CAction {
 public:
  /// A new one with no more than its type, one of the texts in `ActionSubtype` or another one of PDF.
  CAction(CDocument const& document, WString const& subtype);
  virtual ~CAction();
  /// Its dictionary in the file, for entries that have no member here.
  READ_ONLY(CPDFDict, PDFDict)
  /// Its type, such as "GoTo"; `ActionSubtype` has those with a class of their own.
  READ_ONLY(WString, Subtype)
  EQUALITY(CAction, PDFDict.GetHashCode())
  WString ToString() const;
};

/// Goes to a place in the same document.
EXPORT(GoToAction)
class CGoToAction : public CAction {
 public:
  /// One that goes to a place.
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
  /// One for an address. With `isMap`, viewers add the place of the click.
  CURIAction(std::string uri, bool isMap);
  ~CURIAction();
  /// The address.
  PROPERTY(std::string, URI)
  /// Whether viewers add the place of the click.
  PROPERTY(bool, IsMap)
};

%define FILE_ACTION
  /// The file; null when the document names none. It cannot be removed.
  PROPERTY_OF(std::unique_ptr<CFileSpecification>, CFileSpecification const&, FileSpecification)
  /// Whether it opens in a window of its own. Reading throws when the document leaves that to the viewer.
  PROPERTY(bool, NewWindow)
%enddef

/// Opens a file or starts a program. Most viewers ask first.
EXPORT(LaunchAction)
class CLaunchAction : public CAction {
 public:
  /// One for that file.
  CLaunchAction(CFileSpecification& file);
  ~CLaunchAction();
  FILE_ACTION
};

/// Goes to a place in another PDF file.
EXPORT(RemoteGoToAction)
class CRemoteGoToAction : public CAction {
 public:
  /// One that goes to a place in that file.
  CRemoteGoToAction(CFileSpecification& file, CRemoteDestination& destination);
  ~CRemoteGoToAction();
  FILE_ACTION
  /// The place; null when the document names none. It cannot be removed.
  PROPERTY_OF(std::unique_ptr<CRemoteDestination>, CRemoteDestination const&, RemoteDestination)
};

// ---- Bookmarks ------------------------------------------------------------------------------------------------------

/// A bookmark of a document, wherever it is moved. `Document.BookmarkRoot` has the first ones as its children.
EXPORT(Bookmark)
class CBookmark {
 public:
  virtual ~CBookmark();
  /// The one that it is below; null for the root.
  READ_ONLY(std::unique_ptr<CBookmark>, Parent)
  /// The first one directly below it; null when there is none.
  READ_ONLY(std::unique_ptr<CBookmark>, FirstChild)
  /// The last one directly below it; null when there is none.
  READ_ONLY(std::unique_ptr<CBookmark>, LastChild)
  /// The next one on its level; null for the last.
  READ_ONLY(std::unique_ptr<CBookmark>, Next)
  /// The one before it on its level; null for the first.
  READ_ONLY(std::unique_ptr<CBookmark>, Previous)
  /// Whether there are any below it.
  bool HasChildren() const;
  /// The first one below it with exactly that title, down to so many levels; null when there is none.
  std::unique_ptr<CBookmark> FindDescendentBookmark(WString const& title, int32_t depth);
  /// The first one below it with exactly that title; null when there is none.
  std::unique_ptr<CBookmark> FindDescendentBookmark(WString const& title);
  EQUALITY(CBookmark, PDFDict.GetHashCode())

  /// Its text, as viewers list it.
  PROPERTY(WString, Title)
  /// Of the title. Null when the file does not say, which means black; it cannot be set. Device colors only.
  PROPERTY_OF(std::unique_ptr<CColor>, CColor const *, Color)
  /// Whether it is set in italics or bold.
  PROPERTY(BookmarkFlags, Flags)
  /// Whether those below it are shown at first.
  PROPERTY(bool, Open)
  %feature("action") IsOpen "result = arg1->GetOpen();"
  /// Whether viewers show what is below it.
  bool IsOpen() const;
  /// How deep it lies: 0 for the root and for those directly below it.
  READ_ONLY(int32_t, Indent)
  /// How many are shown below it; negative while it is closed.
  READ_ONLY(int32_t, Count)
  /// What it does; null for nothing, and to remove it. For a bookmark that only has a place, an action that goes there.
  PROPERTY_OF(std::unique_ptr<CAction>, CAction *, Action)
  /// Where it leads; null when it does something else. Throws when the document names a place that it does not have.
  READ_ONLY(std::unique_ptr<CViewDestination>, ViewDestination)
  /// Its dictionary in the file, for entries that have no member here.
  READ_ONLY(CPDFDict, PDFDict)
  WString ToString() const;

  /// A new one, last among those directly below it, that leads to the top of a page, at 100 %.
  CBookmark CreateNewChild(CPage page, WString const& title);
  /// A new one below it, leading nowhere yet.
  CBookmark CreateNewChild(WString const& title);
  /// A new one behind it, leading nowhere yet.
  CBookmark CreateNewSibling(WString const& title);
  /// Moves another one with all below it, to be the last one directly below this. Throws for one of another document,
  /// and for one that this one is below.
  void AddChild(CBookmark other);
  /// Moves another one with all below it, to stand behind this one.
  void AddNextSibling(CBookmark other);
  /// Moves another one with all below it, to stand before this one.
  void AddPreviousSibling(CBookmark other);
  /// Adds a new one with that title, and below it copies of what is below the other one, which may be of another
  /// document. Insert the pages of that one first: the copies then lead to them.
  void AddSubtree(CBookmark other, WString const& title);
  /// Takes it out with all below it, to be added elsewhere.
  void Unlink();
  /// Deletes it with all below it.
  void Destroy();

 private:
  CBookmark();
};
