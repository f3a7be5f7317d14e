// Bookmarks, actions, destinations, page labels and what a document says of itself, as .NET calls them.
#include <gtest/gtest.h>

#include <functional>

#include "caller.h"
#include "engine/api/core.h"
#include "engine/api/qor.h"
#include "framework/library.h"
#include "navigation/page_label.h"
#include "pdfobjects/object.h"

namespace {

constexpr char kGone[] =
    "ApplicationException: Object is no longer valid (perhaps a parent object was already destroyed)";
// Stands for null in a destination, in both directions: set as the zoom it writes null, as in "[p4
// /XYZ 133.768 657.235 null]".
constexpr double kNotGiven = -std::numeric_limits<double>::infinity();

GivenText Text(std::string const& text) { return GivenText(StringToWString(text)); }

// As a PDF file has it. Pages are "p1", "p2" …, by their number in the tests' files.
std::string Print(QorObj object) {
  // Arrays and dictionaries recurse, so an expected text shows the whole structure below an
  // object. What has no case here, a missing object included, comes out as "null".
  switch (Qor::TypeOf(object)) {
    case ObjectType::Integer:
      return std::to_string(Qor::GetInteger(object));
    case ObjectType::Real:
      return WStringToString(NumberToWString(Qor::GetDouble(object)));
    case ObjectType::Name:
      return std::string("/") + Core::GetAtomText(Qor::GetNameAtom(object));
    case ObjectType::String:
      return std::string("(") + Qor::GetStringBytes(object, nullptr) + ")";
    case ObjectType::Boolean:
      return Qor::GetBoolean(object) ? "true" : "false";
    case ObjectType::Array: {
      std::string text;
      for (int32_t i = 0; i < Qor::CountItems(object); i++) text += (i ? " " : "") + Print(Qor::GetItem(object, i));
      return "[" + text + "]";
    }
    case ObjectType::Dictionary: {
      // Open gives its pages a Page entry with their number, and printing stops there. Without it,
      // the walk would go from a page through Parent to Kids and back to the same page, without
      // end.
      QorObj const number = Qor::GetByKey(object, "Page");
      if (Qor::TypeOf(number) != ObjectType::Null) return "p" + Print(number);
      std::string text;
      // Entries appear in the order in which the engine enumerates them, as nothing is sorted
      // here. Expected texts rely on it: a dictionary that had Other first prints as "<</Base (…)
      // /Other 1 >>" after Base was added. A blank follows each value, hence the one before ">>".
      Qor::EnumEntries(
          object,
          [](QorObj key, QorObj value, void* data) {
            *static_cast<std::string*>(data) += Print(key) + " " + Print(value) + " ";
            // Returning 1 lets the enumeration go on; dictionaries with several entries would
            // otherwise be cut short.
            return Bool16(1);
          },
          &text);
      return "<<" + text + ">>";
    }
    default:
      return "null";
  }
}
// For handles on PDF objects only, because the pointer is cast back without a check of its kind.
// An empty handle prints like a PDF null, so callers can compare an entry that was removed with
// "null".
std::string Print(Object const& object) {
  return object ? Print(static_cast<CPDFObject*>(static_cast<void*>(object))->GetQorObj()) : "null";
}

// Gives a test a running library and documents made from text. A failure stays pending until
// TakeFailure fetches it: the constructor drops what was there before, and the destructor expects
// none, so a test has to take each failure it provokes.
class Navigation : public testing::Test {
 protected:
  Navigation() { TakeFailure(); }
  ~Navigation() override { EXPECT_EQ(TakeFailure(), ""); }

  // Four pages, turned by 0, 90, 180 and 270 degrees. Further objects count from 7.
  Object Open(std::string const& catalogEntries = {}, std::vector<std::string> const& objects = {}) {
    // Objects 1 and 2 are the catalog and the page tree, 3 to 6 the pages, and the first of the
    // given objects is number 7. Entries for the catalog are pasted in as they stand and may refer
    // to these numbers. The text has no cross-reference table, so the engine has to find the
    // objects by itself.
    std::string text = "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R" + catalogEntries +
                       ">> endobj\n2 0 obj <</Type/Pages/Count 4/Kids[3 0 R 4 0 R 5 0 R 6 0 R]>> endobj\n";
    for (int i = 0; i < 4; i++) {
      // For i = 1 this is object 4, turned by 90 degrees, with Page 2. The crop box differs from
      // the media box on all four sides, so a coordinate in a result tells which box it was taken
      // from. The Page entry is there for Print.
      text += std::to_string(3 + i) + " 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 500 600]/CropBox[10 20 490 580]" +
              "/Rotate " + std::to_string(90 * i) + "/Page " + std::to_string(i + 1) + ">> endobj\n";
    }
    for (size_t i = 0; i < objects.size(); i++) text += std::to_string(7 + i) + " 0 obj " + objects[i] + " endobj\n";
    // The document gets just a pointer to the bytes, so the fixture keeps them until the test is
    // over.
    files_.push_back(std::make_unique<Bytes>(text + "trailer <</Root 1 0 R>>"));
    return CSharp_new_Document__SWIG_4(files_.back().get());
  }

 private:
  // The order of these two members matters. Members are destroyed in reverse, so the library ends
  // first, while the bytes its documents were opened from still exist.
  std::vector<std::unique_ptr<Bytes>> files_;
  CLibrary const library_;
};

// The sides are set one at a time and may lie in any order or be kNotGiven. One case has its top
// at -10.5, below a bottom of 0, and expects -10 as the result, which it would not get if the two
// were swapped.
Object RectOf(double left, double bottom, double right, double top) {
  Object rect = CSharp_new_Rect__SWIG_0();
  CSharp_Rect_Left_set(rect, left);
  CSharp_Rect_Bottom_set(rect, bottom);
  CSharp_Rect_Right_set(rect, right);
  CSharp_Rect_Top_set(rect, top);
  return rect;
}

// ---- Destinations ---------------------------------------------------------------------------------------------------

std::function<void(void*)> ToFit(char const* fit) {
  // Like its neighbours, this returns an edit for a table of cases, run later on the case's own
  // destination. It captures the pointer and not the text, so the argument has to outlive the
  // table, as string literals do.
  return [fit](void* destination) { CSharp_ViewDestination_FitType_set(destination, Text(fit)); };
}
std::function<void(void*)> ToZoom(double zoom) {
  return [zoom](void* destination) { CSharp_ViewDestination_Zoom_set(destination, zoom); };
}
std::function<void(void*)> ToPage(int32_t page) {
  return [page](void* destination) { CSharp_ViewDestination_PageNumber_set(destination, page); };
}
std::function<void(void*)> ToRect(double left, double bottom, double right, double top) {
  return [=](void* destination) { CSharp_ViewDestination_DestRect_set(destination, RectOf(left, bottom, right, top)); };
}
// As callers do who change one side only.
std::function<void(void*)> ToTop(double top) {
  return [top](void* destination) {
    // The whole rectangle goes out and back in, so the sides that were not touched must survive
    // the round trip: with the top set to 50, "100 200" becomes "100 50".
    Object const rect = CSharp_ViewDestination_DestRect_get(destination);
    CSharp_Rect_Top_set(rect, top);
    CSharp_ViewDestination_DestRect_set(destination, rect);
  };
}

TEST_F(Navigation, AChangeOfADestinationLeavesTheRest) {
  // Where the rectangle decides, the turn of the page selects the sides. With 100, 200, 300, 400
  // as left, bottom, right and top, page 3, turned by 180 degrees, has its bottom edge uppermost
  // and gets FitH 200; page 4, turned by 270, has its right edge there and gets 300. Values are
  // rounded, 10.5 to 11 and -10.5 to -10, and 99999 is cut to 32767. After a refused change the
  // array is expected as it was.
  struct {
    char const* before;
    std::function<void(void*)> change;
    char const* after;
    char const* failure;
  } const cases[] = {
      // On turned pages, too, the place stays.
      {"[3 0 R/XYZ 133.768 657.235 null]", ToZoom(1.5), "[p1 /XYZ 133.768 657.235 1.5]", ""},
      {"[4 0 R/XYZ 133.768 657.235 1]", ToZoom(2), "[p2 /XYZ 133.768 657.235 2]", ""},
      {"[5 0 R/XYZ 133.768 657.235 1]", ToZoom(2), "[p3 /XYZ 133.768 657.235 2]", ""},
      {"[6 0 R/XYZ 133.768 657.235 1]", ToZoom(kNotGiven), "[p4 /XYZ 133.768 657.235 null]", ""},
      {"[4 0 R/FitH 50]", ToZoom(2), "[p2 /FitH 50]", ""},
      // Numbers that the new fit type does not use go.
      {"[3 0 R/XYZ 100 200 1]", ToFit("FitH"), "[p1 /FitH 200]", ""},
      {"[3 0 R/XYZ 100 200 1]", ToFit("Fit"), "[p1 /Fit]", ""},
      {"[3 0 R/FitV 100]", ToFit("XYZ"), "[p1 /XYZ 100 null null]", ""},
      {"[3 0 R/FitR 1 2 3 4]", ToFit("XYZ"), "[p1 /XYZ 1 4 null]", ""},
      {"[3 0 R/XYZ 100 200 1]", ToFit("FitX"), "[p1 /XYZ 100 200 1]",
       "LibraryException 46: Quillery Error: the destination has an unknown fit type, Error number: 46 (Quillery "
       "Error, )"},
      // Whole points, halves upwards. The side on top and that on the left as the page is seen.
      {"[3 0 R/XYZ 1 2 1.5]", ToRect(10.5, 0, 30, -10.5), "[p1 /XYZ 11 -10 1.5]", ""},
      {"[4 0 R/XYZ 1 2 1.5]", ToRect(100, 200, 300, 400), "[p2 /XYZ 100 200 1.5]", ""},
      {"[5 0 R/FitH 1]", ToRect(100, 200, 300, 400), "[p3 /FitH 200]", ""},
      {"[6 0 R/FitH 1]", ToRect(100, 200, 300, 400), "[p4 /FitH 300]", ""},
      {"[3 0 R/XYZ 1 2 1]", ToRect(kNotGiven, 0, 300, 99999), "[p1 /XYZ null 32767 1]", ""},
      {"[3 0 R/FitR 1 2 3 4]", ToRect(1, kNotGiven, 3, 4), "[p1 /FitR 1 null 3 4]", ""},
      {"[3 0 R/XYZ 100 200 1]", ToTop(50), "[p1 /XYZ 100 50 1]", ""},
      {"[3 0 R/XYZ 100 200 1]", ToTop(kNotGiven), "[p1 /XYZ 100 null 1]", ""},
      {"[3 0 R/FitH 200]", ToPage(1), "[p2 /FitH 200]", ""},
      {"[3 0 R/FitH 200]", ToPage(4), "[p1 /FitH 200]",
       "LibraryException 1073807368: Quillery Error: there is no such page, Error number: 1073807368, Additional "
       "information: pages are counted from 0, and the last one is 3 (Quillery Error, pages are counted from 0, and "
       "the "
       "last one is 3)"},
  };
  for (auto const& [before, change, after, failure] : cases) {
    SCOPED_TRACE(std::string(before) + " to " + after);
    // Object 7 is the outline and object 8 its one bookmark, which holds the array under test as
    // its Dest.
    Object const document = Open("/Outlines 7 0 R", {"<</First 8 0 R/Last 8 0 R/Count 1>>",
                                                     std::string("<</Title(t)/Parent 7 0 R/Dest ") + before + ">>"});
    Object const root = CSharp_Document_BookmarkRoot_get(document);
    Object const bookmark = CSharp_Bookmark_FirstChild_get(root);
    Object const destination = CSharp_Bookmark_ViewDestination_get(bookmark);
    change(destination);
    EXPECT_EQ(TakeFailure(), failure);
    // The bookmark leads there.
    Object const again = CSharp_Bookmark_ViewDestination_get(bookmark);
    // The array comes from a destination fetched anew, which shows that the change reached the
    // bookmark and not merely the handle it was made through.
    EXPECT_EQ(Print(Object(CSharp_ViewDestination_PDFArray_get(again))), after);
  }
}

TEST_F(Navigation, RemoteDestinationsKeepWhatOtherFilesHave) {
  // Page numbers such as 7 and 1000 are accepted although this document has four pages, because
  // they count in another file. What a change does not concern stays as it was: 1.5 is not rounded
  // when the page changes, and a zoom missing from the array is not added. A side that is set is
  // rounded as usual, 10.5 to 11.
  struct {
    char const* before;
    std::function<void(void*)> change;
    char const* after;
    // The two kinds of absence differ here: an entry that is null or missing where the fit type
    // has one prints as NullValue, while a side or zoom the fit type does not use prints as 0.
    char const* text;
  } const cases[] = {
      {"[7/XYZ 1.5 null 1]", [](void*) {}, "[7 /XYZ 1.5 null 1]",
       "[ Page=7, Fit=XYZ, DestRect=[ left=1.5, bottom=0, right=0, top=NullValue ], Zoom=1 ]"},
      {"[7/XYZ 1.5 null]", [](void* d) { CSharp_RemoteDestination_PageNumber_set(d, 1000); }, "[1000 /XYZ 1.5 null]",
       "[ Page=1000, Fit=XYZ, DestRect=[ left=1.5, bottom=0, right=0, top=NullValue ], Zoom=NullValue ]"},
      {"[7/XYZ 1.5 2 1]", [](void* d) { CSharp_RemoteDestination_Zoom_set(d, 2); }, "[7 /XYZ 1.5 2 2]",
       "[ Page=7, Fit=XYZ, DestRect=[ left=1.5, bottom=0, right=0, top=2 ], Zoom=2 ]"},
      {"[7/FitR 1 2 3 4]", [](void* d) { CSharp_RemoteDestination_FitType_set(d, Text("FitBH")); }, "[7 /FitBH 4]",
       "[ Page=7, Fit=FitBH, DestRect=[ left=0, bottom=0, right=0, top=4 ], Zoom=0 ]"},
      {"[7/FitR 1 2 3 4]", [](void* d) { CSharp_RemoteDestination_DestRect_set(d, RectOf(10.5, kNotGiven, 30, 40)); },
       "[7 /FitR 11 null 30 40]",
       "[ Page=7, Fit=FitR, DestRect=[ left=11, bottom=NullValue, right=30, top=40 ], Zoom=0 ]"},
  };
  for (auto const& [before, change, after, text] : cases) {
    SCOPED_TRACE(std::string(before) + " to " + after);
    Object const document = Open(std::string("/OpenAction<</S/GoToR/F(a.pdf)/D ") + before + ">>");
    Object const root = CSharp_Document_BookmarkRoot_get(document);
    Object const bookmark = CSharp_Bookmark_CreateNewChild__SWIG_1(root, Text("t"));
    Object const catalog = CSharp_Document_Root_get(document);
    Object const dictionary = CSharp_Bookmark_PDFDict_get(bookmark);
    // The action is put into the bookmark's dictionary directly, not through the action property,
    // so the destination is read from the array just as the case has it.
    CSharp_PDFDict_Put__SWIG_1(dictionary, Text("A"), Object(CSharp_PDFDict_Get__SWIG_1(catalog, Text("OpenAction"))));
    Object const action = CSharp_Bookmark_Action_get(bookmark);
    Object const destination = CSharp_RemoteGoToAction_RemoteDestination_get(action);
    change(destination);
    EXPECT_EQ(Print(Object(CSharp_RemoteDestination_PDFObject_get(destination))), after);
    EXPECT_EQ(TakeText(CSharp_RemoteDestination_ToString(destination)), text);
  }

  Object const document = Open();
  Object const whole = RectOf(10, 20, 30, 40);
  // FitV needs the left side alone, so 10 is all that remains of the rectangle. Page 99 is not
  // checked against this document's four pages.
  Object const made = CSharp_new_RemoteDestination(document, 99, Text("FitV"), whole, kNotGiven);
  EXPECT_EQ(Print(Object(CSharp_RemoteDestination_PDFObject_get(made))), "[99 /FitV 10]");
  // Names of fit types are matched with their case, so "fitv" is as unknown as a name that does
  // not exist.
  CSharp_new_RemoteDestination(document, 99, Text("fitv"), whole, 1);
  EXPECT_EQ(TakeFailure().substr(0, 20), "LibraryException 46:");
}

// ---- Actions --------------------------------------------------------------------------------------------------------

TEST_F(Navigation, ActionsArriveAsWhatTheyAre) {
  // A bookmark with a Dest and no action still yields a GoToAction. An action without a type
  // yields none, and a type without a class of its own arrives as plain Action. A name that is not
  // defined, like an array with an unknown fit type, is an error when the place is asked for,
  // whereas a place on a page that does not exist is simply null.
  struct {
    char const* entry;
    char const* kind;
    char const* text;
    char const* place;  // or what is wrong with it
  } const cases[] = {
      {"/A<</S/GoTo/D[4 0 R/Fit]>>", "GoToAction", "[ Type=GoTo ]", "[p2 /Fit]"},
      {"/A<</S/GoTo/D(a)>>", "GoToAction", "[ Type=GoTo ]", "[p3 /XYZ 1 2 3]"},
      {"/Dest(a)", "GoToAction", "[ Type=GoTo ]", "[p3 /XYZ 1 2 3]"},
      {"/Dest/b", "GoToAction", "[ Type=GoTo ]", "[p4 /Fit]"},
      {"/Dest[99 0 R/Fit]", "GoToAction", "[ Type=GoTo ]", "null"},
      {"/Dest(gone)", "GoToAction", "[ Type=GoTo ]", "null"},
      {"/Dest(c)", "GoToAction", "[ Type=GoTo ]",
       "ApplicationException: View destination does not exist in this document"},
      {"/Dest[3 0 R/Fat]", "GoToAction", "[ Type=GoTo ]",
       "ApplicationException: View destination does not exist in this document"},
      {"/A<</S/URI/URI(x)>>", "URIAction", "[ Type=URI ]", "null"},
      {"/A<</S/Launch/F(x)>>", "LaunchAction", "[ Type=Launch ]", "null"},
      {"/A<</S/GoToR/F(x)/D(n)>>", "RemoteGoToAction", "[ Type=GoToR ]", "null"},
      {"/A<</S/Named/N/NextPage>>", "Action", "[ Type=Named ]", "null"},
      {"/A<</URI(x)>>", "", "", "null"},
      {"", "", "", "null"},
  };
  for (auto const& [entry, kind, text, place] : cases) {
    SCOPED_TRACE(entry);
    // The name a is defined in the name tree and leads to object 5, page 3; b is in the older
    // Dests dictionary and leads to object 6, page 4. The name gone exists but points to object
    // 99, which does not, and c is defined nowhere.
    Object const document =
        Open("/Outlines 7 0 R/Dests<</b[6 0 R/Fit]>>/Names<</Dests<</Names[(a)[5 0 R/XYZ 1 2 3](gone)[99 0 R/Fit]]>>>>",
             {"<</First 8 0 R/Last 8 0 R/Count 1>>", std::string("<</Title(t)/Parent 7 0 R") + entry + ">>"});
    Object const bookmark = CSharp_Bookmark_FirstChild_get(Object(CSharp_Document_BookmarkRoot_get(document)));
    Object const action = CSharp_Bookmark_Action_get(bookmark);
    EXPECT_EQ(action.Kind(), kind);
    EXPECT_EQ(action ? TakeText(CSharp_Action_ToString(action)) : "", text);
    Object const destination = CSharp_Bookmark_ViewDestination_get(bookmark);
    // Taken right after the call that may fail, so that the message belongs to the destination and
    // does not remain for a later check.
    std::string failure = TakeFailure();
    // Three outcomes share one column: the printed array, "null" when there is neither a place nor
    // a failure, or the text of the failure.
    EXPECT_EQ(destination       ? Print(Object(CSharp_ViewDestination_PDFArray_get(destination)))
              : failure.empty() ? "null"
                                : failure,
              place);
    if (action.Kind() == "GoToAction") {
      // Setting the place through the action must show in the bookmark whichever entry the action
      // came from, Dest included, and also when the old place was missing or broken.
      Object const elsewhere = CSharp_new_ViewDestination(document, 0, Text("Fit"), RectOf(0, 0, 0, 0), 0);
      CSharp_GoToAction_Destination_set(action, elsewhere);
      Object const newPlace = CSharp_Bookmark_ViewDestination_get(bookmark);
      EXPECT_EQ(Print(Object(CSharp_ViewDestination_PDFArray_get(newPlace))), "[p1 /Fit]");
    }
    if (action.Kind() == "RemoteGoToAction") {
      CSharp_RemoteGoToAction_RemoteDestination_get(action);
      EXPECT_EQ(TakeFailure().substr(0, 28), "LibraryException 1073807369:") << "there is no array behind a name";
    }
  }
}

// Whatever document an action, a file or a place comes from, the bookmark has what it needs in its own.
TEST_F(Navigation, ActionsOfOtherDocumentsAreCopied) {
  Object const document = Open(), other = Open();
  Object const root = CSharp_Document_BookmarkRoot_get(document);
  Object const bookmark = CSharp_Bookmark_CreateNewChild__SWIG_1(root, Text("t"));
  // Reads the action from the bookmark's dictionary anew on each call. It also expects that
  // nothing has failed since the last time, so the edits between two calls need no checks of their
  // own.
  auto const stored = [&] {
    EXPECT_EQ(TakeFailure(), "");
    Object const dictionary = CSharp_Bookmark_PDFDict_get(bookmark);
    return Print(Object(CSharp_PDFDict_Get__SWIG_1(dictionary, Text("A"))));
  };

  char address[] = "https://example.org/ä", newAddress[] = "b";
  // IsMap takes a number, and 2 counts as true, like other values that are not 0.
  Object uri = CSharp_new_URIAction(address, 2);
  CSharp_Bookmark_Action_set(bookmark, uri);
  // The action handle is deleted before the bookmark is read, so the bookmark cannot depend on it.
  uri.Delete();
  EXPECT_EQ(stored(), "<</IsMap true /S /URI /Type /Action /URI (https://example.org/ä) >>");
  uri = Object(CSharp_Bookmark_Action_get(bookmark));
  EXPECT_STREQ(CSharp_URIAction_URI_get(uri), "https://example.org/ä");
  // This handle came from the bookmark, so edits through it change the stored action at once and
  // nothing has to be set again.
  CSharp_URIAction_URI_set(uri, newAddress);
  CSharp_URIAction_IsMap_set(uri, 0);
  EXPECT_EQ(stored(), "<</IsMap false /S /URI /Type /Action /URI (b) >>");

  Object const rect = RectOf(1, 2, 3, 4);
  // Index 1 is page 2, turned by 90 degrees, where the left side is on top and the bottom side on
  // the left as the page is seen. The place thus takes left 1 and bottom 2 from the rectangle,
  // followed by the zoom 2: "[p2 /XYZ 1 2 2]".
  Object place = CSharp_new_ViewDestination(other, 1, Text("XYZ"), rect, 2);
  Object const goTo = CSharp_new_GoToAction(place);
  CSharp_Bookmark_Action_set(bookmark, goTo);
  EXPECT_EQ(stored(), "<</D [p2 /XYZ 1 2 2] /S /GoTo >>");
  Object const own = CSharp_Bookmark_Action_get(bookmark);
  CSharp_ViewDestination_PageNumber_set(place, 2);
  CSharp_GoToAction_Destination_set(own, place);
  // Comes after the destination was set and must have no effect on the action, which keeps page 3
  // from index 2: setting takes the place as it is at that moment.
  CSharp_ViewDestination_PageNumber_set(place, 3);
  EXPECT_EQ(stored(), "<</D [p3 /XYZ 1 2 2] /S /GoTo >>");
  // A null destination is allowed and removes the D entry, leaving an action that leads nowhere.
  CSharp_GoToAction_Destination_set(own, nullptr);
  EXPECT_EQ(stored(), "<</S /GoTo >>");

  Object const file = CSharp_new_FileSpecification(other, Text("a:dir/ä.pdf"));  // no drive
  Object const launch = CSharp_new_LaunchAction(file);
  Object const remote = CSharp_new_RemoteDestination(document, 5, Text("Fit"), rect, 0);
  Object const remoteGoTo = CSharp_new_RemoteGoToAction(file, remote);
  // The file belongs to the other document and the remote destination to this one, so the bookmark
  // needs its own copy of the file before the other document is closed below.
  CSharp_Bookmark_Action_set(bookmark, remoteGoTo);
  Object const again = CSharp_Bookmark_Action_get(bookmark);
  // A flag that is absent is an error for the getter, not a default of 0. Once set, it reads as 1
  // whatever number was given, here 5.
  CSharp_RemoteGoToAction_NewWindow_get(again);
  EXPECT_EQ(TakeFailure(), "ApplicationException: The NewWindow flag is not set on this RemoteGoToAction!");
  CSharp_RemoteGoToAction_NewWindow_set(again, 5);
  EXPECT_EQ(CSharp_RemoteGoToAction_NewWindow_get(again), 1u);
  // Closing the other document ends what belongs to it, the file specification and the launch
  // action made from it. The bookmark's own copy of the file still has its path.
  CSharp_Document_Close(other);
  Object const fileHere = CSharp_RemoteGoToAction_FileSpecification_get(again);
  EXPECT_EQ(TakeText(CSharp_FileSpecification_Path_get(fileHere)), "a:dir/ä.pdf");
  CSharp_FileSpecification_Path_get(file);
  EXPECT_EQ(TakeFailure(), kGone);
  CSharp_Action_Subtype_get(launch);
  EXPECT_EQ(TakeFailure(), kGone);

  // A null action removes the entry from the bookmark, unlike many other null arguments, which are
  // refused.
  CSharp_Bookmark_Action_set(bookmark, nullptr);
  EXPECT_EQ(stored(), "null");
}

// ---- Bookmarks ------------------------------------------------------------------------------------------------------

// "a(b c) d"
std::string Outline(void* bookmark) {
  // Goes through the children from the first by way of Next and calls itself for what lies below
  // each. The title of the bookmark passed in is left out, so the root can be given, and no
  // children make an empty text.
  std::string text;
  for (Object child = CSharp_Bookmark_FirstChild_get(bookmark); child;
       child = Object(CSharp_Bookmark_Next_get(child))) {
    std::string const below = Outline(child);
    text += (text.empty() ? "" : " ") + TakeText(CSharp_Bookmark_Title_get(child)) +
            (below.empty() ? "" : "(" + below + ")");
  }
  return text;
}

TEST_F(Navigation, BookmarksMoveWithEverythingBelow) {
  Object const document = Open(), other = Open();
  Object const root = CSharp_Document_BookmarkRoot_get(document);
  Object const a = CSharp_Bookmark_CreateNewChild__SWIG_1(root, Text("a"));
  Object const b = CSharp_Bookmark_CreateNewChild__SWIG_1(a, Text("β"));
  Object const c = CSharp_Bookmark_CreateNewSibling(b, Text("c"));
  Object const d = CSharp_Bookmark_CreateNewSibling(a, Text("d"));
  EXPECT_EQ(Outline(root), "a(β c) d");
  Object const foreign =
      CSharp_Bookmark_CreateNewChild__SWIG_1(Object(CSharp_Document_BookmarkRoot_get(other)), Text("f"));

  struct {
    // The cases run in order on the same outline, each starting from what the one before left. A
    // refused edit must leave the outline as it was, so its text repeats. The second argument is
    // what moves, and it takes its children along: putting d beside b is refused because b is by
    // then two levels below d, and putting b behind d takes it out of a.
    void (*edit)(void*, void*);
    void* bookmark;
    void* moved;
    char const* after;
    bool isRefused;
  } const cases[] = {
      {CSharp_Bookmark_AddChild, d, a, "d(a(β c))", false},
      {CSharp_Bookmark_AddChild, c, d, "d(a(β c))", true},  // below itself
      {CSharp_Bookmark_AddChild, d, d, "d(a(β c))", true},
      {CSharp_Bookmark_AddNextSibling, b, d, "d(a(β c))", true},
      {CSharp_Bookmark_AddNextSibling, root, b, "d(a(β c))", true},
      {CSharp_Bookmark_AddChild, a, root, "d(a(β c))", true},
      {CSharp_Bookmark_AddChild, a, foreign, "d(a(β c))", true},
      {CSharp_Bookmark_AddNextSibling, d, b, "d(a(c)) β", false},
      {CSharp_Bookmark_AddPreviousSibling, d, a, "a(c) d β", false},
  };
  for (auto const& [edit, bookmark, moved, after, isRefused] : cases) {
    edit(bookmark, moved);
    EXPECT_EQ(!TakeFailure().empty(), isRefused);
    EXPECT_EQ(Outline(root), after);
  }
  // The root has no title of its own, so its copy is a new bookmark with the title given here, and
  // the outline of the source lies below it in the other document.
  CSharp_Bookmark_AddSubtree(foreign, root, Text("copy"));
  EXPECT_EQ(Outline(foreign), "copy(a(c) d β)");

  EXPECT_TRUE(CSharp_Bookmark_SameTypeEquals(Object(CSharp_Document_FindBookmark__SWIG_1(document, Text("c"))), c));
  // With 1 as the depth, the search stays on the first level, and c is on the second, below a. The
  // search without a limit finds it. Upper and lower case differ in titles.
  EXPECT_FALSE(Object(CSharp_Document_FindBookmark__SWIG_0(document, Text("c"), 1)));
  EXPECT_FALSE(Object(CSharp_Document_FindBookmark__SWIG_1(document, Text("C"))));
  EXPECT_FALSE(Object(CSharp_Bookmark_Parent_get(root)));

  // Unlinking takes a out of the outline with c still below it, and both remain usable: the next
  // call hangs them in again below b. Destroying b, in contrast, makes the whole branch invalid, a
  // and c included.
  CSharp_Bookmark_Unlink(a);
  EXPECT_EQ(Outline(root), "d β");
  CSharp_Bookmark_AddChild(b, a);
  EXPECT_EQ(Outline(root), "d β(a(c))");
  CSharp_Bookmark_Destroy(b);
  EXPECT_EQ(Outline(root), "d");
  for (void* gone : {static_cast<void*>(a), static_cast<void*>(b), static_cast<void*>(c)}) {
    CSharp_Bookmark_Title_get(gone);
    EXPECT_EQ(TakeFailure(), kGone);
  }
  // The handle d survived the edits above and becomes invalid with its document.
  CSharp_Document_Close(document);
  CSharp_Bookmark_HasChildren(d);
  EXPECT_EQ(TakeFailure(), kGone);
}

// The page's number, "-" for no place, or what failed.
std::string PlaceOf(void* bookmark) {
  // A failure is fetched before the place is looked at, so it becomes the result instead of
  // staying behind for the caller. Page numbers count from 0 here, unlike the "p1" of Print.
  Object const place = CSharp_Bookmark_ViewDestination_get(bookmark);
  std::string const failure = TakeFailure();
  if (!failure.empty()) return failure;
  return place ? std::to_string(CSharp_ViewDestination_PageNumber_get(place)) : "-";
}

TEST_F(Navigation, BookmarksFollowTheirPagesToOtherDocuments) {
  // The outline is a, b with d below it, and c, leading to pages 0, 1, 2 and 3 in the order a, b,
  // d, c. The entries have First and Next alone, without Parent, Prev or Last. The bookmark b goes
  // by the name n instead of an array.
  Object const source = Open("/Outlines 7 0 R/Dests<</n[4 0 R/Fit]>>",
                             {"<</First 8 0 R>>", "<</Title(a)/Next 9 0 R/Dest[3 0 R/XYZ 1 2 3]>>",
                              "<</Title(b)/Next 10 0 R/First 11 0 R/A<</S/GoTo/D/n>>>>",
                              "<</Title(c)/Dest[6 0 R/Fit]>>", "<</Title(d)/Dest[5 0 R/Fit]>>"});
  Object const sourceRoot = CSharp_Document_BookmarkRoot_get(source);
  auto const find = [&](char const* title) {
    return Object(CSharp_Bookmark_FindDescendentBookmark__SWIG_1(sourceRoot, Text(title)));
  };
  constexpr char kNoPage[] = "LibraryException 1073807368:";
  struct {
    // The target has pages 0 to 3, so copies start at 4. After {2, 0, 0} source pages 2 and 3 are
    // at 4 and 5, and pages 0 and 1 are at 6 and 7 and again at 8 and 9. The latest copy wins: a
    // leads to 8 and b to 9, while d and c lead to 4 and 5.
    std::vector<int32_t> copied;  // first pages, two of which come behind the others each time
    char const* places;
    char const* failure;  // of an action that leads to the last page
  } const cases[] = {
      {{}, "0 1 2 3 1", ""},  // the same pages, as far as one can tell
      {{0}, "4 5 - - 5", kNoPage},
      {{2, 0, 0}, "8 9 4 5 9", ""},
  };
  for (auto const& [copied, places, failure] : cases) {
    SCOPED_TRACE(places);
    // The target defines n as well, but for its page 3. The name must be resolved in the source:
    // in the first case b is expected on page 1, and a look-up in the target would give 3.
    Object const document = Open("/Dests<</n[6 0 R/Fit]>>");
    for (int32_t const first : copied) CSharp_Document_InsertPages(document, PagePosition::Last, source, first, 2, 0);
    Object const root = CSharp_Document_BookmarkRoot_get(document);
    CSharp_Bookmark_AddSubtree(root, sourceRoot, Text("copy"));
    CSharp_Bookmark_AddSubtree(root, find("b"), Text("B"));
    EXPECT_EQ(Outline(root), "copy(a b(d) c) B(d)");
    // Counted are copy, a, b, c and B. The two copies of d do not count, as they lie below closed
    // bookmarks.
    EXPECT_EQ(CSharp_Bookmark_Count_get(root), 5);  // "b" is closed, wherever it is
    std::string text;
    for (char const* const title : {"a", "b", "d", "c", "B"}) {
      text += (text.empty() ? "" : " ") + PlaceOf(Object(CSharp_Document_FindBookmark__SWIG_1(document, Text(title))));
    }
    EXPECT_EQ(text, places);

    // The root can carry an action like other bookmarks, which gives a place to test without
    // changing the outline.
    CSharp_Bookmark_Action_set(root, Object(CSharp_Bookmark_Action_get(find("b"))));
    // The places that exist are single digits with a blank between them, so character 0 is the
    // place of a and character 2 that of b.
    EXPECT_EQ(PlaceOf(root), text.substr(2, 1));
    Object const action = CSharp_Bookmark_Action_get(root);
    CSharp_GoToAction_Destination_set(action, Object(CSharp_Bookmark_ViewDestination_get(find("a"))));
    EXPECT_EQ(PlaceOf(root), text.substr(0, 1));
    // As the place is now, not as it was when somebody asked for the action.
    Object const theirs = CSharp_Bookmark_Action_get(find("a"));
    CSharp_ViewDestination_Zoom_set(Object(CSharp_GoToAction_Destination_get(theirs)), 5);
    CSharp_Bookmark_Action_set(root, theirs);
    EXPECT_EQ(CSharp_ViewDestination_Zoom_get(Object(CSharp_Bookmark_ViewDestination_get(root))), 5);
    // c leads to the source's last page. Where pages were copied but not this one, setting the
    // action fails, while copying the subtree above just left the bookmark without a place.
    CSharp_Bookmark_Action_set(root, Object(CSharp_Bookmark_Action_get(find("c"))));
    EXPECT_EQ(TakeFailure().substr(0, std::string(failure).size()), failure);
  }

  // Those that lead to copied pages come along when they are asked for, with what they lie in.
  struct {
    // Two pages from this one on are inserted at the front, so their copies become pages 0 and 1.
    // From page 2 on, d and c have copied pages; b has none and comes along for holding d, without
    // a place, which gives "--0" for a, b and d.
    int32_t first;
    char const* outline;
    char const* places;
  } const insertions[] = {{0, "own a b", "01-"}, {1, "own b(d)", "-01"}, {2, "own b(d) c", "--0"}};
  for (auto const& [first, outline, places] : insertions) {
    SCOPED_TRACE(outline);
    Object const document = Open();
    Object const root = CSharp_Document_BookmarkRoot_get(document);
    Object const own = CSharp_Bookmark_CreateNewChild__SWIG_1(root, Text("own"));
    CSharp_Document_InsertPages(document, PagePosition::BeforeFirst, source, first, 2,
                                int32_t(InsertFlags::WithBookmarks));
    EXPECT_EQ(Outline(root), outline);
    std::string text;
    for (char const* const title : {"a", "b", "d"}) {
      // Both a bookmark that did not come along and one that came without a place are written as
      // "-"; the outline checked above tells them apart.
      Object const bookmark = CSharp_Document_FindBookmark__SWIG_1(document, Text(title));
      text += bookmark ? PlaceOf(bookmark) : "-";
    }
    EXPECT_EQ(text, places);
  }
}

TEST_F(Navigation, BookmarksFollowPagesThatMoveAsCopies) {
  Object const document = Open();
  Object const page = CSharp_Document_GetPage(document, 0);
  Object const root = CSharp_Document_BookmarkRoot_get(document);
  Object const bookmark = CSharp_Bookmark_CreateNewChild__SWIG_0(root, page, Text("moved"));
  // Copying page 0 to the end and then deleting the original amounts to a move. The bookmark has
  // to go over to the copy, which is then the last of four pages, at index 3.
  CSharp_Document_InsertPages(document, PagePosition::Last, document, 0, 1, 0);
  CSharp_Document_DeletePages(document, 0, 0);
  EXPECT_EQ(PlaceOf(bookmark), std::to_string(CSharp_Document_NumPages_get(document) - 1));
  // Once the copy is deleted too, no page is left to follow, and the bookmark remains without a
  // place.
  CSharp_Document_DeletePages(document, PagePosition::Last, PagePosition::Last);
  EXPECT_EQ(PlaceOf(bookmark), "-");
}

TEST_F(Navigation, BookmarksSayWhatTheyAre) {
  Object const document = Open();
  Object const root = CSharp_Document_BookmarkRoot_get(document);
  Object const a = CSharp_Bookmark_CreateNewChild__SWIG_1(root, Text("Über, [uns]"));
  // Bit 1 is italic and bit 2 bold, with bold printed first when both are set. A bit without a
  // name still makes the list appear, but empty, while no bits at all leave it out. The title is
  // printed as it is, commas and brackets included.
  struct {
    BookmarkFlags flags;
    char const* text;
  } const cases[] = {
      {BookmarkFlags(0), ""},
      {BookmarkFlags(1), ", Flags=[ITALIC]"},
      {BookmarkFlags(2), ", Flags=[BOLD]"},
      {BookmarkFlags(3), ", Flags=[BOLD, ITALIC]"},
      {BookmarkFlags(4), ", Flags=[]"},
  };
  for (auto const& [flags, text] : cases) {
    CSharp_Bookmark_Flags_set(a, int(flags));
    EXPECT_EQ(TakeText(CSharp_Bookmark_ToString(a)),
              "[ Title=Über, [uns]" + std::string(text) + ", Count=0, Indent=0, Open=false ]");
  }
  // A colour made from one number comes back in RGB with that number in all three parts.
  CSharp_Bookmark_Color_set(a, Object(CSharp_new_Color__SWIG_0(1)));
  EXPECT_EQ(TakeText(CSharp_Color_ToString(Object(CSharp_Bookmark_Color_get(a)))),
            "[ space = DeviceRGB, Red=1, Green=1, Blue=1 ]");
  EXPECT_NE(TakeText(CSharp_Bookmark_ToString(a)).find(", Color=[ space = DeviceRGB"), std::string::npos);
  CSharp_Bookmark_Color_set(a, nullptr);
  EXPECT_EQ(TakeFailure(), "ApplicationException: Attempt to set a null bookmark color");
  // New ones lead to the top of the page as it is seen, in its own size.
  char const* const tops[] = {"[p1 /XYZ 10 580 1]", "[p2 /XYZ 10 20 1]", "[p3 /XYZ 490 20 1]", "[p4 /XYZ 490 580 1]"};
  // Turning the page brings another corner of the crop box [10 20 490 580] to the upper left: left
  // and top for page 1, left and bottom for page 2, right and bottom for page 3, right and top for
  // page 4.
  for (int32_t i = 0; i < 4; i++) {
    Object const page = CSharp_Document_GetPage(document, i);
    Object const child = CSharp_Bookmark_CreateNewChild__SWIG_0(a, page, Text("b"));
    Object const destination = CSharp_Bookmark_ViewDestination_get(child);
    EXPECT_EQ(Print(Object(CSharp_ViewDestination_PDFArray_get(destination))), tops[i]);
  }
  CSharp_Bookmark_Open_set(a, 0);
  // A closed bookmark has a negative count: the four children made above give -4 here, and 4 once
  // it is open again. Opening takes any number but 0, such as 7.
  EXPECT_EQ(CSharp_Bookmark_Count_get(a), -4);
  EXPECT_EQ(CSharp_Bookmark_IsOpen(a), 0u);
  CSharp_Bookmark_Open_set(a, 7);
  // XYZ knows a point and no rectangle, so right repeats left and bottom repeats top.
  EXPECT_EQ(TakeText(CSharp_Bookmark_ToString(Object(CSharp_Bookmark_FirstChild_get(a)))),
            "[ Title=b, Count=0, Indent=1, Open=false, ViewDestination=[ Page=0, Fit=XYZ, DestRect=[ left=10, "
            "bottom=580, right=10, top=580 ], Zoom=1 ] ]");
  Object const foreignPage = CSharp_Document_GetPage(Object(Open()), 0);
  // The page belongs to another document, so the call fails, and the count of 4 below shows that
  // no bookmark without a place was left behind.
  CSharp_Bookmark_CreateNewChild__SWIG_0(a, foreignPage, Text("c"));
  EXPECT_NE(TakeFailure(), "");
  EXPECT_EQ(CSharp_Bookmark_Count_get(a), 4);
}

// ---- Page labels ----------------------------------------------------------------------------------------------------

using Labels = std::vector<CPageLabel>;

std::string LabelTexts(void* document) {
  std::string texts;
  for (int32_t i = 0; i < CSharp_Document_NumPages_get(document); i++) {
    std::string const text = TakeText(CSharp_Document_FindLabelForPageNum(document, i));
    texts += text + " ";
    // The first page with the label is found, which may lie before this one: in "1 x x MCMXCIX "
    // the label of page 2 leads to page 1.
    EXPECT_LE(CSharp_Document_FindPageNumForLabel(document, Text(text)), i);
  }
  return texts;
}

TEST_F(Navigation, PageLabelsAreReplacedTogether) {
  using Style = PageLabelStyle;
  constexpr char kBadStyle[] = "ApplicationException: Unknown page label numbering style encountered.";
  // One document goes through all cases. A single bad label, by its style or its page, refuses the
  // whole list, valid ones included, and the earlier labels stay. Ranges may come in any order,
  // and pages before the first one count 1, 2 and so on. Letters double after z, so a start at 26
  // gives z, aa, bb, cc. An empty list brings back plain numbers.
  struct {
    Labels labels;
    char const* texts;
    char const* failure;
  } const cases[] = {
      {{}, "1 2 3 4 ", ""},
      {{{0, Style::LowerRoman}, {2, Style::Decimal, u"Ä-", 7}}, "i ii Ä-7 Ä-8 ", ""},
      {{{0, Style::UpperLetters}, {1, Style(6)}}, "i ii Ä-7 Ä-8 ", kBadStyle},
      {{{0, Style::UpperLetters}, {1, Style(-1)}}, "i ii Ä-7 Ä-8 ", kBadStyle},
      {{{0, Style::UpperLetters}, {4, Style::Decimal}}, "i ii Ä-7 Ä-8 ", "LibraryException 1073807368: "},
      {{{0, Style::UpperLetters}, {-1, Style::Decimal}}, "i ii Ä-7 Ä-8 ", "LibraryException 1073807368: "},
      {{{3, Style::UpperRoman, {}, 1999}, {1, Style::None, u"x"}}, "1 x x MCMXCIX ", ""},
      {{{0, Style::LowerLetters, {}, 26}}, "z aa bb cc ", ""},
      {{}, "1 2 3 4 ", ""},
  };
  Object const document = Open();
  for (auto const& [labels, texts, failure] : cases) {
    SCOPED_TRACE(texts);
    CSharp_Document_PageLabels_set(document, const_cast<Labels*>(&labels));
    EXPECT_EQ(TakeFailure().substr(0, std::string(failure).size()), failure);
    EXPECT_EQ(LabelTexts(document), texts);
  }
  EXPECT_EQ(CSharp_Document_FindPageNumForLabel(document, Text("5")), -1);

  // The list starts at page 1, but what comes back also has a range for page 0, decimal from 1, so
  // the result covers all pages. The end of a range is worked out from the next one or from the
  // last page.
  Labels const given = {{1, Style::UpperRoman, u"R", 3}};
  CSharp_Document_PageLabels_set(document, const_cast<Labels*>(&given));
  // The vector belongs to the caller, who deletes it below after reading it.
  void* const labels = CSharp_Document_PageLabels_get(document);
  std::string texts;
  for (CPageLabel const& label : *static_cast<Labels*>(labels)) texts += WStringToString(label.ToString()) + "\n";
  EXPECT_EQ(texts,
            "[ Start Page=0, End Page=0, Number Style=decimal, Prefix=, First Page Number=1 ]\n"
            "[ Start Page=1, End Page=3, Number Style=uppercase roman, Prefix=R, First Page Number=3 ]\n");
  CSharp_delete_PageLabelVector(labels);
}

// ---- What a document says of itself ---------------------------------------------------------------------------------

TEST_F(Navigation, InformationAndMetadataAreKeptInStep) {
  GivenText const dc = Text("http://purl.org/dc/elements/1.1/"), prefix = Text("dc");
  Object const document = Open();
  void* const d = document;
  auto const creator = [&](int32_t i) {
    return TakeText(CSharp_Document_GetXMPMetadataArrayItem(d, dc, Text("creator"), i));
  };
  EXPECT_EQ(TakeText(CSharp_Document_Title_get(d)), "");
  CSharp_Document_Title_set(d, Text("Ein Τίτλος"));
  // Setting item 0 creates the list, and the author in the document information follows. The
  // title, set the other way round, shows up in the metadata.
  CSharp_Document_SetXMPMetadataArrayItem(d, dc, prefix, Text("creator"), 0, Text("Ada"));
  EXPECT_EQ(TakeText(CSharp_Document_Author_get(d)), "Ada");
  EXPECT_EQ(TakeText(CSharp_Document_GetXMPMetadataProperty(d, dc, Text("title"))), "Ein Τίτλος");
  // An index equal to the number of items appends one. With two items present, 3 would leave a gap
  // and is refused.
  CSharp_Document_SetXMPMetadataArrayItem(d, dc, prefix, Text("creator"), 1, Text("Bo"));
  EXPECT_EQ(CSharp_Document_CountXMPMetadataArrayItems(d, dc, Text("creator")), 2);
  EXPECT_EQ(creator(0) + creator(1), "AdaBo");
  CSharp_Document_SetXMPMetadataArrayItem(d, dc, prefix, Text("creator"), 3, Text("C"));
  EXPECT_NE(TakeFailure(), "");
  // An empty text removes the entry from the information dictionary instead of storing an empty
  // string, and the metadata follows.
  CSharp_Document_SetInfo(d, Text("Title"), Text(""));
  EXPECT_EQ(Print(Object(CSharp_PDFDict_Get__SWIG_1(Object(CSharp_Document_InfoDict_get(d)), Text("Title")))), "null");
  EXPECT_EQ(TakeText(CSharp_Document_GetXMPMetadataProperty(d, dc, Text("title"))), "");

  CSharp_Document_Keywords_set(d, Text("a; b"));
  CSharp_Document_SetXMPMetadataArrayItem(d, dc, prefix, Text("subject"), 0, Text("c"));
  // The subject list and the Keywords entry were set differently above; after merging, the entry
  // has to be the same as the merged keywords.
  CSharp_Document_MergeXMPKeywords(d);
  EXPECT_EQ(TakeText(CSharp_Document_Keywords_get(d)), TakeText(CSharp_Document_MergedXMPKeywords_get(d)));

  // Text that is not well-formed is refused as a whole, and the metadata from before, with its
  // second creator, stays in place.
  CSharp_Document_XMPMetadata_set(d, Text("<x"));
  EXPECT_NE(TakeFailure(), "");
  EXPECT_NE(TakeText(CSharp_Document_XMPMetadata_get(d)).find("<rdf:li>Bo</rdf:li>"), std::string::npos);
}

TEST_F(Navigation, FilesHaveIdentifiersAndABase) {
  // The dictionary that will take the base address already has another entry, which must still be
  // there after the address is set.
  Object const document = Open("/URI<</Other 1>>");
  // Without an ID in the trailer the result is a null pointer and not an empty vector.
  EXPECT_EQ(CSharp_Document_PermanentID_get(document), nullptr);
  EXPECT_EQ(CSharp_Document_InstanceID_get(document), nullptr);
  EXPECT_EQ(TakeText(CSharp_Document_BaseURI_get(document)), "");
  CSharp_Document_BaseURI_set(document, Text("https://example.org/ä/"));
  EXPECT_EQ(TakeText(CSharp_Document_BaseURI_get(document)), "https://example.org/ä/");
  Object const root = CSharp_Document_Root_get(document);
  EXPECT_EQ(Print(Object(CSharp_PDFDict_Get__SWIG_1(root, Text("URI")))),
            "<</Base (https://example.org/ä/) /Other 1 >>");

  Bytes file("%PDF-1.7\n1 0 obj <</Type/Catalog>> endobj trailer <</Root 1 0 R/ID[(first)(second!)]>>");
  Object const other = CSharp_new_Document__SWIG_4(&file);
  // The byte vector belongs to the caller, so it is deleted after its contents were copied. The
  // pointer is not checked, so this is for documents that have an ID.
  auto const text = [](void* bytes) {
    auto const& vector = *static_cast<std::vector<uint8_t>*>(bytes);
    std::string const copy(vector.begin(), vector.end());
    CSharp_delete_ByteVector(bytes);
    return copy;
  };
  EXPECT_EQ(text(CSharp_Document_PermanentID_get(other)), "first");
  EXPECT_EQ(text(CSharp_Document_InstanceID_get(other)), "second!");
}

// ---- Missing arguments ----------------------------------------------------------------------------------------------

TEST_F(Navigation, MissingArgumentsAreNamed) {
  Object const document = Open();
  Object const root = CSharp_Document_BookmarkRoot_get(document);
  Object const rect = RectOf(1, 2, 3, 4);
  Object const destination = CSharp_new_ViewDestination(document, 0, Text("Fit"), rect, 1);
  Object const file = CSharp_new_FileSpecification(document, Text("a"));
  Object const launch = CSharp_new_LaunchAction(file);
  GivenText const text = Text("a");
  // The message names the C++ type that was expected, or says "null string" for texts. If several
  // arguments are missing, the first one is reported, as the calls with nothing but null show.
  struct {
    std::function<void()> call;
    char const* message;
  } const cases[] = {
      {[&] { CSharp_new_FileSpecification(nullptr, nullptr); }, "CDocument & type is null"},
      {[&] { CSharp_new_FileSpecification(document, nullptr); }, "null string"},
      {[&] { CSharp_FileSpecification_ToString(nullptr); }, "Attempt to dereference null CFileSpecification const *"},
      {[&] { CSharp_new_Action(nullptr, text); }, "CDocument const & type is null"},
      {[&] { CSharp_new_GoToAction(nullptr); }, "CViewDestination & type is null"},
      {[&] { CSharp_new_URIAction(nullptr, 1); }, "null string"},
      {[&] { CSharp_new_LaunchAction(nullptr); }, "CFileSpecification & type is null"},
      {[&] { CSharp_new_RemoteGoToAction(file, nullptr); }, "CRemoteDestination & type is null"},
      {[&] { CSharp_LaunchAction_FileSpecification_set(launch, nullptr); }, "CFileSpecification const & type is null"},
      {[&] { CSharp_new_ViewDestination(document, 0, text, nullptr, 1); }, "Attempt to dereference null CRect"},
      {[&] { CSharp_ViewDestination_DestRect_set(destination, nullptr); }, "Attempt to dereference null CRect"},
      {[&] { CSharp_ViewDestination_SameTypeEquals(destination, nullptr); }, "CViewDestination const & type is null"},
      {[&] { CSharp_Bookmark_AddChild(root, nullptr); }, "Attempt to dereference null CBookmark"},
      {[&] { CSharp_Bookmark_CreateNewChild__SWIG_0(root, nullptr, text); }, "Attempt to dereference null CPage"},
      {[&] { CSharp_Bookmark_IsOpen(nullptr); }, "Attempt to dereference null CBookmark const *"},
      {[&] { CSharp_Document_PageLabels_set(document, nullptr); },
       "Attempt to dereference null std::vector<CPageLabel >"},
      {[&] { CSharp_Document_GetInfo(nullptr, nullptr); }, "Attempt to dereference null CDocument const *"},
      {[&] { CSharp_Document_SetInfo(document, nullptr, nullptr); }, "null string"},
      {[&] { CSharp_Document_Title_set(document, nullptr); }, "null string"},
  };
  for (auto const& [call, message] : cases) {
    call();
    EXPECT_EQ(TakeFailure(), std::string("ArgumentNullException: ") + message);
    EXPECT_FALSE(Object());
  }
  // An empty text is present, so it passes the check for null. The file specification itself then
  // refuses it, with another kind of exception.
  CSharp_new_FileSpecification(document, Text(""));
  EXPECT_EQ(TakeFailure(), "ApplicationException: empty file name");
}

}  // namespace
