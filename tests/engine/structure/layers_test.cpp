/*
 * Builds small PDF documents in memory from literal objects, changes or queries their
 * optional-content groups through the RARuziv calls, and compares the outcome with expected text.
 * Most tests get a document from WithLayers, whose object numbers follow from the position in its
 * list, so the literals in rows and expectations depend on that order. GroupsOf, NameOf and
 * StatesIn turn the groups of a context into one line such as "A+ B- C+", so that a single
 * comparison covers all the states. Contexts, configurations and marks of one document influence
 * each other, so many tables take a fresh document for each row; where a table keeps one document,
 * its rows depend on their order.
 */
#include "engine/structure/layers.h"
#include "tests/engine/structure_support.h"

namespace {

// GoogleTest makes a new fixture for each test, so the member exists before the test body begins
// and goes only after the documents local to that body are gone.
struct Layers : testing::Test {
  ThrowErrors const errors;
};

// Groups A (on), B (off) and C (on, for designers only) are objects 4, 5 and 6; `more` begins with 7.
std::string WithLayers(std::vector<std::string> const& more = {}, std::string const& defaults = "/OFF[5 0 R]",
                       std::string const& moreGroups = {}) {
  // The first string is object 1, the second object 2 and so on. The group list names A twice and
  // also names object 99, which does not exist; the tests still expect each group once, as in "A+
  // B- C+".
  std::vector<std::string> objects = {
      "<</Type/Catalog/Pages 2 0 R/OCProperties 3 0 R>>",
      "<</Type/Pages/Count 0/Kids[]>>",
      "<</OCGs[4 0 R 5 0 R 6 0 R 99 0 R 4 0 R" + moreGroups + "]/D<<" + defaults + ">>>>",
      "<</Type/OCG/Name(A)>>",
      "<</Type/OCG/Name(B)>>",
      "<</Type/OCG/Name(C)/Intent/Design>>"};
  // Added behind the fixed six, so that nothing in `more` can shift the numbers of the groups.
  objects.insert(objects.end(), more.begin(), more.end());
  return MakePdf(objects);
}

// The order is that of the file's group list. Tests rely on it when they take index 0 for A, 1 for
// B and 3 for the first group passed in `moreGroups`.
std::vector<CoreOCG> GroupsOf(CoreDoc doc) { return TakeList(RARuziv::GetGroups(doc)); }

std::string NameOf(CoreOCG group) { return CallersText(RARuziv::GetGroupName(group)).Utf8(); }

// Such as "A+ B- C+".
std::string StatesIn(CoreOCContext context) {
  std::string text;
  // The context names its own document, so callers need to pass nothing else. A context that was
  // destroyed makes this fail, which ContextsAreIndependent checks.
  for (CoreOCG const group : GroupsOf(RARuziv::GetContextDocument(context))) {
    text += (text.empty() ? "" : " ") + NameOf(group) + (RARuziv::GetGroupState(group, context) ? '+' : '-');
  }
  return text;
}

// Each row gives the default configuration and the states it must lead to. With the base state off
// and only object 5 listed as on, B alone is on; "Unchanged" counts as on. Usage entries matter
// only where /AS lists the group for the event and the category: "paper" has a ViewState of OFF
// and stays on in the first rows, but goes off once /AS names it for viewing. In the last row the
// category is /Zoom, so that ViewState has no effect.
TEST_F(Layers, StartAsTheFileSays) {
  struct {
    char const *defaults, *states, *onPaper;  // null: the same
  } const cases[] = {
      {"", "A+ B+ C+ paper+ screen+", nullptr},
      {"/OFF[5 0 R 6 0 R]", "A+ B- C- paper+ screen+", nullptr},
      {"/BaseState/OFF/ON[5 0 R]/OFF[4 0 R]", "A- B+ C- paper- screen-", nullptr},
      {"/BaseState/Unchanged/OFF[4 0 R]/ON[5 0 R]", "A- B+ C+ paper+ screen+", nullptr},
      // What is not seen on screens is not lost on paper.
      {"/OFF[8 0 R]/AS[<</Event/View/Category[/View]/OCGs[7 0 R 8 0 R]>>]", "A+ B+ C+ paper- screen+",
       "A+ B+ C+ paper+ screen-"},
      {"/BaseState/OFF/ON[7 0 R]/AS[<</Event/View/Category[/View]/OCGs[7 0 R 8 0 R]>>]", "A- B- C- paper- screen+",
       "A- B- C- paper+ screen-"},
      {"/AS[<</Event/Print/Category[/Print]/OCGs[7 0 R 8 0 R]>><</Event/View/Category[/Zoom]/OCGs[7 0 R]>>]",
       "A+ B+ C+ paper+ screen+", nullptr},
  };
  for (auto const& [defaults, states, onPaper] : cases) {
    // Object 7 carries its usage directly, object 8 by a reference to object 9, so both ways of
    // storing it are read. The two say the opposite of each other for screen and paper, which
    // shows at once if the wrong event is used.
    TestDocument const document(
        WithLayers({"<</Type/OCG/Name(paper)/Usage<</View<</ViewState/OFF>>/Print<</PrintState/ON>>>>>>",
                    "<</Type/OCG/Name(screen)/Usage 9 0 R>>", "<</View<</ViewState/ON>>/Print<</PrintState/OFF>>>>"},
                   defaults, " 7 0 R 8 0 R"));
    EXPECT_EQ(states, StatesIn(RARuziv::GetDocumentContext(document)));
    EXPECT_EQ(states, StatesIn(RARuziv::CreateContext(document)));
    // With false, the expected states are those of the base state and the lists alone. In the row
    // with /OFF[8 0 R], "screen" is off here although its ViewState turns it on for viewing, and
    // "paper" is on because no list names it.
    EXPECT_EQ(onPaper ? onPaper : states, StatesIn(PrintingContext(Document::Of(document), {}, false).Get()));
    // Asking for states and making contexts must not mark the document as changed.
    EXPECT_FALSE(Has(RARuziv::GetDocumentFlags(document), DocumentFlags::IsModified));
  }
}

TEST_F(Layers, ContextsAreIndependent) {
  TestDocument const document(WithLayers());
  CoreOCG const a = GroupsOf(document)[0];
  // Both start as the file says, A+ B- C+. Turning A off in `made` gives A- B- C+, which is what
  // `copy` starts with before it gets states of its own.
  CoreOCContext const own = RARuziv::GetDocumentContext(document), made = RARuziv::CreateContext(document);
  RARuziv::SetGroupState(a, made, 0);
  CoreOCContext const copy = RARuziv::CopyContext(made);
  RARuziv::SetDrawMode(copy, DrawOptionalContent::ShowAll);
  // Paired with the groups by index: A on, B on, C off.
  Bool16 const on[] = {1, 1, 0};
  std::vector<CoreOCG> groups = GroupsOf(document);
  // The call below gets a bare pointer and no count, so an empty group has to end the list.
  groups.push_back({});
  RARuziv::SetGroupStates(copy, groups.data(), on);
  EXPECT_EQ("A+ B- C+", StatesIn(own));
  EXPECT_EQ("A- B- C+", StatesIn(made));
  EXPECT_EQ("A+ B+ C-", StatesIn(copy));
  // The draw mode set in the copy does not reach the context that it was copied from.
  EXPECT_EQ(DrawOptionalContent::AsContext, RARuziv::GetDrawMode(made));

  // The document's own follows its configuration, one that was made does not.
  CoreOCG const none[] = {{}}, onlyA[] = {a, {}};
  // The base is now on and A is the only group listed as off, so B, which the file had turned off,
  // comes on in the document's own context.
  RARuziv::SetConfigurationState(RARuziv::GetDefaultConfiguration(document), BaseState::On, none, onlyA);
  EXPECT_EQ("A- B+ C+", StatesIn(own));
  // Only A changes. B is still off here, which shows that the new configuration did not reach this
  // context.
  RARuziv::SetGroupState(a, made, 1);
  EXPECT_EQ("A+ B- C+", StatesIn(made));

  RARuziv::DestroyContext(made);
  // A handle may be given twice; the second call is expected to pass without an error.
  RARuziv::DestroyContext(made);
  RARuziv::DestroyContext(own);  // stays, since it is the document's
  EXPECT_FAILS(BadArgument, StatesIn(made));
  EXPECT_EQ("A- B+ C+", StatesIn(own));
  // The value is none of the draw modes, and an empty group has no state to tell; both are
  // refused.
  EXPECT_FAILS(BadArgument, RARuziv::SetDrawMode(own, DrawOptionalContent(3)));
  EXPECT_FAILS(BadArgument, RARuziv::GetGroupState({}, own));
}

// A is on, B is off and C is on. For groups 4 and 5, AllOn fails because of B, AllOff fails
// because of A, and both "any" policies hold; without a policy AnyOn applies. Entries that are
// null or lead nowhere count as no group, and a mark left without groups is shown. An expression
// outranks the list: in the /Or row object 4 is on, yet the content is hidden. An unknown operator
// such as /Xor leaves the content shown.
TEST_F(Layers, ShowWhatTheyMark) {
  struct {
    char const* mark;
    bool isShown;
  } const cases[] = {
      {"<</Type/OCMD/OCGs[4 0 R 5 0 R]/P/AllOn>>", false},
      {"<</Type/OCMD/OCGs[4 0 R 5 0 R]/P/AnyOn>>", true},
      {"<</Type/OCMD/OCGs[4 0 R 5 0 R]/P/AnyOff>>", true},
      {"<</Type/OCMD/OCGs[4 0 R 5 0 R]/P/AllOff>>", false},
      {"<</Type/OCMD/OCGs[5 0 R]>>", false},
      {"<</Type/OCMD/OCGs 5 0 R/P/AllOff>>", true},
      {"<</Type/OCMD/OCGs[null 99 0 R]/P/AllOn>>", true},
      {"<</Type/OCMD>>", true},
      {"<</Type/OCMD/OCGs 4 0 R/VE[/And 4 0 R[/Not 5 0 R]]>>", true},
      {"<</Type/OCMD/OCGs 4 0 R/VE[/Or 5 0 R[/Not 4 0 R]]>>", false},
      {"<</Type/OCMD/VE[/And 4 0 R 4 0 R 5 0 R]>>", false},
      {"<</Type/OCMD/VE[/Xor 5 0 R 5 0 R]>>", true},
      {"[/And 7 0 R]", true},  // an array is no mark
  };
  for (auto const& [mark, isShown] : cases) {
    // The mark becomes object 7. The empty context below means that the states are those the file
    // starts with.
    TestDocument const document(WithLayers({mark}));
    EXPECT_EQ(isShown, IsShown(document.Object(7), {})) << mark;
  }
  // Many lists that are one, of which somebody may want to look at each.
  std::string uses, groups;
  // The /AS array names object 7 30000 times, and the group list of that object names A 30000
  // times. Walking each list for each mention would take 900 million steps, so the test ends in
  // good time only if repeats are not walked again.
  for (int i = 0; i < 30000; i++) uses += "7 0 R ", groups += "4 0 R ";
  TestDocument const repeated(WithLayers({"<</Event/View/OCGs 8 0 R>>", "[" + groups + "]"}, "/AS[" + uses + "]"));
  EXPECT_TRUE(IsShown(repeated.Object(4), {}));

  // Expressions that lead back, or share their parts so that there would be 2^60 to look at.
  std::vector<std::string> shared = {"<</Type/OCMD/VE 8 0 R>>"};
  // Pushes objects 8 to 67, each an /And that names the next object twice. These 60 levels double
  // the paths each time, and the last one ends at object 68, itself a reference to A.
  for (int i = 9; i < 69; i++) shared.push_back("[/And " + std::to_string(i) + " 0 R " + std::to_string(i) + " 0 R]");
  shared.push_back("4 0 R");
  // In `loop`, object 8 is an expression that contains itself, so evaluation has to stop by
  // itself. The content is then expected to be shown.
  TestDocument const document(WithLayers(shared)), loop(WithLayers({"<</Type/OCMD/VE 8 0 R>>", "[/And 8 0 R]"}));
  EXPECT_TRUE(IsShown(document.Object(7), {}));
  EXPECT_TRUE(IsShown(loop.Object(7), {}));

  // A group made for designers hides nothing from others.
  CoreOCContext const context = RARuziv::GetDocumentContext(document);
  // Turns off all three groups in the document's own context. A then hides what it marks, but C
  // does not, because its intent is /Design.
  for (int number : {4, 5, 6}) RARuziv::SetGroupState(RARuziv::GetGroupFromObject(document.Object(number)), context, 0);
  EXPECT_FALSE(IsShown(document.Object(4), context));
  EXPECT_TRUE(IsShown(document.Object(6), context));
  // ShowAll beats the state of A, which is still off. ShowNone beats the exception for C.
  RARuziv::SetDrawMode(context, DrawOptionalContent::ShowAll);
  EXPECT_TRUE(IsShown(document.Object(4), context));
  RARuziv::SetDrawMode(context, DrawOptionalContent::ShowNone);
  EXPECT_FALSE(IsShown(document.Object(6), context));
  // Content without a mark is not optional, so even ShowNone leaves it.
  EXPECT_TRUE(IsShown({}, context));
}

TEST_F(Layers, ShowWhatOtherReadersShow) {
  std::string const path = CORPUS "/layers-membership-pikepdf.pdf";
  // Each of the two misses something that the other one shows.
  std::string const shown = OutputOfTool("pdftotext '" + path + "' -; mutool draw -F txt '" + path + "'");
  TestDocument const document(OpenOnDisk(path));
  CorePage const page = RARuziv::AcquirePage(document, 0);
  // Fetched while the page is held, but still used after the page has been released.
  QorObj const marks = Qor::GetByKey(RARuziv::GetPageResources(page), "Properties");
  RARuziv::ReleasePage(page);
  // Each pair is a key in the page's /Properties and the text that the file puts under this mark.
  // Both have to match the corpus file.
  std::pair<char const*, char const*> const texts[] = {{"A", "Walls on"},
                                                       {"B", "Doors on"},
                                                       {"C", "Notes on"},
                                                       {"D", "never shown"},
                                                       {"M1", "all on"},
                                                       {"M2", "any off"},
                                                       {"M3", "walls and not hidden"},
                                                       {"M4", "hidden is off"}};
  for (auto const& [mark, text] : texts) {
    EXPECT_EQ(shown.find(text) != shown.npos, IsShown(Qor::GetByKey(marks, mark), {})) << text;
  }
}

TEST_F(Layers, MembershipsSayWhatTheyHold) {
  TestDocument const document(WithLayers());
  std::vector<CoreOCG> const groups = GroupsOf(document);
  // The order B, A differs from that of the document and has to survive in the file and in the
  // list read back. The empty group ends the list.
  CoreOCG const list[] = {groups[1], groups[0], {}};
  QorObj const expression = Qor::NewArray(RARuziv::GetObjectStore(document), 0, 0);
  CoreOCMD const membership = RARuziv::CreateMembership(document, list, VisibilityPolicy::AnyOff, expression);
  EXPECT_EQ("<</Type/OCMD/OCGs[5 0 R 4 0 R]/P/AnyOff/VE[]>>", TextOf(RARuziv::GetMembershipObject(membership)));
  EXPECT_EQ((std::vector<CoreOCG>{groups[1], groups[0]}), TakeList(RARuziv::GetMembershipGroups(membership)));
  EXPECT_EQ(VisibilityPolicy::AnyOff, RARuziv::GetMembershipPolicy(membership));
  QorObj found;
  EXPECT_TRUE(RARuziv::GetMembershipExpression(membership, &found));
  // The same object comes back, not a copy.
  EXPECT_EQ(expression, found);

  // Treats the object of group B itself as a membership. It then reads as a list of this one group
  // with the policy AnyOn and no expression.
  CoreOCMD const plain{{groups[1].value}};
  EXPECT_EQ((std::vector<CoreOCG>{groups[1]}), TakeList(RARuziv::GetMembershipGroups(plain)));
  EXPECT_EQ(VisibilityPolicy::AnyOn, RARuziv::GetMembershipPolicy(plain));
  EXPECT_FALSE(RARuziv::GetMembershipExpression(plain, &found));
  EXPECT_FAILS(BadArgument, RARuziv::CreateMembership(document, list, VisibilityPolicy(4), {}));
}

TEST_F(Layers, AreMadeWithTheirEntries) {
  TestDocument const document(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 0/Kids[]>>"}));
  // A document without layers gives null for both, rather than an empty list or configuration.
  EXPECT_FALSE(RARuziv::GetGroups(document));
  EXPECT_FALSE(RARuziv::GetDefaultConfiguration(document));
  // Creating the first group also creates the entries around it, so a default configuration can be
  // had afterwards.
  CoreOCG const group = RARuziv::CreateGroup(document, CallersText("Ebene Ä"));
  EXPECT_EQ("Ebene Ä", NameOf(group));
  EXPECT_EQ((std::vector<CoreOCG>{group}), GroupsOf(document));
  CoreOCConfig const defaults = RARuziv::GetDefaultConfiguration(document);
  CoreOCG const none[] = {{}};
  // The base state off turns off the first group, which no list names. The group created after it
  // still starts on, hence "Ebene Ä- new+".
  RARuziv::SetConfigurationState(defaults, BaseState::Off, nullptr, none);
  RARuziv::CreateGroup(document, CallersText("new"));
  EXPECT_EQ("Ebene Ä- new+", StatesIn(RARuziv::GetDocumentContext(document)));

  // Atom::None ends these lists. Passing `intents + 1` below skips the first entry and leaves just
  // /Design, which is stored as a single name and not as an array.
  Atom const intents[] = {Name("View"), Name("Design"), Atom::None}, noIntents[] = {Atom::None};
  EXPECT_TRUE(TakeList(RARuziv::GetGroupIntents(group), Atom::None).empty());
  RARuziv::SetGroupIntents(group, intents);
  EXPECT_EQ((std::vector<Atom>{intents[0], intents[1]}), TakeList(RARuziv::GetGroupIntents(group), Atom::None));
  RARuziv::SetGroupIntents(group, intents + 1);
  EXPECT_EQ("/Design", TextOf(Qor::GetByKey(RARuziv::GetGroupObject(group), "Intent")));
  // An empty list removes the entry instead of storing an empty array.
  RARuziv::SetGroupIntents(group, noIntents);
  EXPECT_FALSE(Qor::HasKey(RARuziv::GetGroupObject(group), "Intent"));
}

TEST_F(Layers, CanBeHiddenWhereTheFileHasNoConfiguration) {
  // Here the file has a list of groups but no /D. Unlike a document without any layers, it must
  // still give a configuration that can be set and that its own context then follows.
  TestDocument const document(MakePdf({"<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[3 0 R]>>>>",
                                       "<</Type/Pages/Count 0/Kids[]>>", "<</Type/OCG/Name(A)>>"}));
  EXPECT_EQ("A+", StatesIn(RARuziv::GetDocumentContext(document)));
  CoreOCG const none[] = {{}}, all[] = {GroupsOf(document)[0], {}};
  RARuziv::SetConfigurationState(RARuziv::GetDefaultConfiguration(document), BaseState::On, none, all);
  EXPECT_EQ("A-", StatesIn(RARuziv::GetDocumentContext(document)));
}

TEST_F(Layers, ConfigurationsKeepWhatIsNotGiven) {
  TestDocument const document(WithLayers({"<</Name(Print)/ON[]/Order[(x)4 0 R]>>"}, "/OFF[5 0 R]/ListMode/AllPages"));
  CoreOCConfig const defaults = RARuziv::GetDefaultConfiguration(document);
  BaseState base;
  CoreOCG *on, *off;
  RARuziv::GetConfigurationState(defaults, &base, &on, &off);
  EXPECT_FALSE(on);
  // Hands back the lists just read, with only the base state changed. The list `on` was null
  // because the file has no /ON, and none is written. /ListMode, which the call does not cover,
  // stays. `off` is still needed here, so TakeList gets it only afterwards.
  RARuziv::SetConfigurationState(defaults, BaseState::Off, on, off);
  EXPECT_EQ(1, TakeList(off).size());
  EXPECT_EQ("<</OFF[5 0 R]/ListMode/AllPages/BaseState/OFF>>", TextOf(RARuziv::GetConfigurationObject(defaults)));
  EXPECT_FAILS(BadArgument, RARuziv::SetConfigurationState(defaults, BaseState(3), nullptr, nullptr));

  EXPECT_FALSE(RARuziv::GetConfigurationName(defaults));
  QorObj order, again;
  RARuziv::GetConfigurationOrder(defaults, &order);
  // The configuration has no order yet, but the array handed out belongs to it: the item inserted
  // here shows up when the order is asked for again.
  Qor::InsertItem(order, 0, document.Object(4));
  RARuziv::GetConfigurationOrder(defaults, &again);
  EXPECT_EQ("[4 0 R]", TextOf(again));

  CoreOCConfig const made = RARuziv::CreateConfiguration(document);
  RARuziv::SetConfigurationName(made, CallersText("Ж"));
  EXPECT_EQ("Ж", CallersText(RARuziv::GetConfigurationName(made)).Utf8());
  std::vector<CoreOCConfig> all;
  // Captures nothing, so that it converts to a plain function pointer; the vector travels through
  // `data` instead. Returning 1 goes on to the next configuration. The default one is expected
  // first.
  auto const collect = [](CoreOCConfig configuration, void* data) {
    static_cast<std::vector<CoreOCConfig>*>(data)->push_back(configuration);
    return Bool16(1);
  };
  RARuziv::EnumConfigurations(document, collect, &all);
  EXPECT_EQ((std::vector<CoreOCConfig>{defaults, made}), all);
}

// Viewers go by that first.
TEST_F(Layers, FollowConfigurationsAlsoWhereTheySayThemselvesWhetherTheyAreSeen) {
  // D and E share one usage dictionary, object 9, which says ON for both screen and paper, and /AS
  // applies it to both events. Turning D off by the lists alone would therefore be overruled, and
  // changing the shared dictionary would also affect E.
  TestDocument const document(WithLayers(
      {"<</Type/OCG/Name(D)/Usage 9 0 R>>", "<</Type/OCG/Name(E)/Usage 9 0 R>>",
       "<</View<</ViewState/ON>>/Print<</PrintState/ON>>>>"},
      "/AS[<</Event/View/Category[/View]/OCGs[7 0 R 8 0 R]>><</Event/Print/Category[/Print]/OCGs[7 0 R 8 0 R]>>]",
      " 7 0 R 8 0 R"));
  CoreOCConfig const defaults = RARuziv::GetDefaultConfiguration(document);
  CoreOCContext const context = RARuziv::GetDocumentContext(document);
  // Index 3 is D, behind A, B and C.
  CoreOCG const onlyD[] = {GroupsOf(document)[3], {}}, none[] = {{}};
  struct {
    BaseState base;
    CoreOCG const *on, *off;
    char const* states;
  } const cases[] = {
      {BaseState::On, none, onlyD, "A+ B+ C+ D- E+"},
      {BaseState::On, nullptr, nullptr, "A+ B+ C+ D+ E+"},
      {BaseState::Off, onlyD, none, "A- B- C- D+ E-"},
  };
  // The rows run on one document, each starting from the state that the row before has left. The
  // second row thus checks that D comes on again once no list is given.
  for (auto const& [base, on, off, states] : cases) {
    RARuziv::SetConfigurationState(defaults, base, on, off);
    EXPECT_EQ(states, StatesIn(context));
    EXPECT_EQ(states, StatesIn(PrintingContext(Document::Of(document), {}).Get()));
  }
  // The states changed without a change to the dictionary that D and E share.
  EXPECT_EQ("<</View<</ViewState/ON>>/Print<</PrintState/ON>>>>", TextOf(document.Object(9)));
}

// Everything that may name a group: lists, marks and expressions.
std::vector<std::string> const kUses = {
    "<</Type/XObject/Subtype/Form/OC 5 0 R/BBox[0 0 1 1]/Length 0>>stream\n\nendstream",
    "<</Properties<</MC0 5 0 R/MC1<</Type/OCMD/OCGs[5 0 R 6 0 R]/VE[/Or[/Not 5 0 R]6 0 R]>>"
    "/MC2<</Type/OCMD/OCGs[5 0 R]/P/AllOn>>>>>>"};
// B stands in every list here except /ON, once below a label in a nested /Order array.
constexpr char kLists[] =
    "/OFF[5 0 R]/ON[4 0 R]/Order[4 0 R[(x)5 0 R]6 0 R]/RBGroups[[5 0 R 6 0 R]]/AS[<</Event/View/OCGs[5 0 R]>>]";

TEST_F(Layers, LeaveAllListsWhenDestroyed) {
  TestDocument const document(WithLayers(kUses, kLists));
  CoreOCG const group = RARuziv::GetGroupFromObject(document.Object(5));
  RARuziv::DestroyGroup(group);
  // The handle can still be asked, but there is no object behind it any more.
  EXPECT_FALSE(RARuziv::GetGroupObject(group));
  // The nested order array goes as a whole, since only its label (x) would be left. Other arrays
  // stay even when empty, and the repeated and the missing entry of the group list are not tidied
  // away.
  EXPECT_EQ(
      "<</OCGs[4 0 R 6 0 R 99 0 R 4 0 R]/D<</OFF[]/ON[4 0 R]/Order[4 0 R 6 0 R]/RBGroups[[6 0 R]]/AS"
      "[<</Event/View/OCGs[]>>]>>>>",
      TextOf(document.Object(3)));
  EXPECT_TRUE(IsShown(Qor::GetByKey(document.Object(7), "OC"), {}));
  // Some readers show nothing of what a group marks that is not there.
  std::string const properties = TextOf(document.Object(8));
  EXPECT_EQ("/MC1<</Type/OCMD>>/MC2<</Type/OCMD>>>>>>", properties.substr(properties.find("/MC1")));

  // What was shown stays so, whatever a condition has asked of the group.
  struct {
    char const *before, *after;
  } const conditions[] = {
      {"/OCGs[5 0 R 6 0 R]", ""},
      {"/OCGs[5 0 R 6 0 R]/P/AnyOff", ""},
      {"/OCGs[5 0 R 6 0 R]/P/AllOn", "/OCGs[6 0 R]/P/AllOn"},
      {"/OCGs[5 0 R 6 0 R]/P/AllOff", "/OCGs[6 0 R]/P/AllOff"},
      {"/OCGs[4 0 R 6 0 R]/VE[/And 6 0 R[/Or 4 0 R[/Not 5 0 R]]]", "/OCGs[4 0 R 6 0 R]/VE[/And 6 0 R]"},
      {"/VE[/And 6 0 R[/Not[/Or 4 0 R 5 0 R]]]", "/VE[/And 6 0 R[/Not[/Or 4 0 R]]]"},
      {"/VE[/Not[/And 4 0 R 5 0 R]]", ""},
      {"/VE[/Or 4 0 R[/And 5 0 R 6 0 R]]", "/VE[/Or 4 0 R[/And 6 0 R]]"},
  };
  // The destroyed group counts as whatever lets the content be seen: true outside a /Not, false
  // inside one. In [/And 6 0 R[/Or 4 0 R[/Not 5 0 R]]] the /Not becomes true, so does the /Or, and
  // [/And 6 0 R] remains. In [/Not[/And 4 0 R 5 0 R]] the /And can no longer hold, so the whole
  // condition goes.
  for (auto const& [before, after] : conditions) {
    // A fresh document for each row, because destroying the group changes it.
    TestDocument const other(WithLayers({std::string("<</Type/OCMD") + before + ">>"}, ""));
    RARuziv::DestroyGroup(RARuziv::GetGroupFromObject(other.Object(5)));
    EXPECT_EQ(std::string("<</Type/OCMD") + after + ">>", TextOf(other.Object(7))) << before;
  }
}

TEST_F(Layers, StandInForEachOther) {
  TestDocument const document(WithLayers(kUses, kLists));
  CoreOCG const group = RARuziv::GetGroupFromObject(document.Object(5)), by = GroupsOf(document)[0];
  // Marks and expressions that named B now name A. The order already has A, so B leaves it along
  // with its label, while the radio-button group [5 0 R 6 0 R] becomes [4 0 R 6 0 R]. The group
  // list, /OFF and /AS keep B.
  RARuziv::ReplaceGroup(group, by);
  EXPECT_EQ("4 0 R", TextOf(document.Object(7)).substr(TextOf(document.Object(7)).find("/OC ") + 4, 5));
  EXPECT_EQ(
      "<</Properties<</MC0 4 0 R/MC1<</Type/OCMD/OCGs[4 0 R 6 0 R]/VE[/Or[/Not 4 0 R]6 0 R]>>"
      "/MC2<</Type/OCMD/OCGs[4 0 R]/P/AllOn>>>>>>",
      TextOf(document.Object(8)));
  // Each keeps its state, and people see none of them twice.
  EXPECT_EQ(
      "<</OCGs[4 0 R 5 0 R 6 0 R 99 0 R 4 0 R]/D<</OFF[5 0 R]/ON[4 0 R]/Order[4 0 R 6 0 R]/RBGroups[[4 0 R 6 0 "
      "R]]/AS[<</Event/View/OCGs[5 0 R]>>]>>>>",
      TextOf(document.Object(3)));
  // Replacing a group by itself changes nothing. Three groups remain, although the list has five
  // entries with its repeated and its missing one.
  RARuziv::ReplaceGroup(by, by);
  EXPECT_EQ(3, GroupsOf(document).size());
}

}  // namespace
