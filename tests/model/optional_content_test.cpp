// Layers, as .NET calls them.
#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "caller.h"
#include "engine/api/codes_layers.h"
#include "framework/library.h"

namespace {

// Drives the layer functions that .NET calls, on small PDF files written as text in memory. The
// fixture opens such a file, the helpers fetch handles from it and turn groups, states and orders
// into short strings, and the tests compare those strings before and after a change. A call that
// fails leaves its failure behind to be collected with TakeFailure, so a test has to collect each
// failure it expects before it ends. Handles are held by Object or Returned, and several tests
// check what becomes of them when their group, document or parent context goes.
constexpr char kGone[] =
    "ApplicationException: Object is no longer valid (perhaps a parent object was already destroyed)";
constexpr char kRefused[] = "LibraryException 2:";

GivenText Text(std::string const& text) { return GivenText(StringToWString(text)); }

// Groups A, B, C and D are the objects 2 to 5; further objects count from 6.
constexpr char kProperties[] = "/OCGs[2 0 R 3 0 R 4 0 R 5 0 R]/D<</OFF[3 0 R]/Order[2 0 R[(x)3 0 R[4 0 R]]5 0 R]>>";

// Keeps the library and the bytes of the opened files for the length of one test. Handles are
// locals of the test body, so they go before the library does.
class OptionalContent : public testing::Test {
 protected:
  // Drops a failure left over from before, which the test would otherwise take for its own.
  OptionalContent() { TakeFailure(); }
  // Fails the test if a call went wrong and nobody asked, so calls without a check of their own
  // are covered too.
  ~OptionalContent() override { EXPECT_EQ(TakeFailure(), ""); }

  // Writes a catalog as object 1, the four groups as 2 to 5, then the given objects. The text has
  // no cross-reference table, so the reader has to find the objects by itself. Properties go
  // inside the OCProperties dictionary, and an empty string leaves that dictionary empty, though
  // the four group objects still exist.
  Object Open(std::string const& properties = kProperties, std::vector<std::string> const& objects = {}) {
    std::string text = "%PDF-1.7\n1 0 obj <</Type/Catalog/OCProperties<<" + properties + ">>>> endobj\n";
    int number = 2;
    for (char const* const name : {"A", "B", "C", "D"}) {
      text += std::to_string(number++) + " 0 obj <</Type/OCG/Name(" + name + ")>> endobj\n";
    }
    for (std::string const& object : objects) text += std::to_string(number++) + " 0 obj " + object + " endobj\n";
    // The document gets a raw pointer. Holding each Bytes by unique_ptr keeps its address the same
    // when a second file makes the vector grow.
    files_.push_back(std::make_unique<Bytes>(text + "trailer <</Root 1 0 R>>"));
    return CSharp_new_Document__SWIG_4(files_.back().get());
  }

 private:
  // Declared before the library, and therefore destroyed after it.
  std::vector<std::unique_ptr<Bytes>> files_;
  CLibrary const library_;
};

using Group = Returned<CSharp_delete_OptionalContentGroup>;
using Groups = Returned<CSharp_delete_OptionalContentGroupVector>;

// The list is let go on return, so the group's handle has to work without it. The index counts in
// the order of the document's list: 0 is A in the default file.
Group GroupOf(void* document, int32_t index) {
  Groups const groups(CSharp_Document_OptionalContentGroups_get(document));
  return Group(CSharp_OptionalContentGroupVector_getitem(groups, index));
}

// Keeps the order of the indices. No indices give an empty vector, which the setters below treat
// differently from a null one.
Groups GroupsOf(void* document, std::vector<int32_t> const& indices) {
  Groups groups(CSharp_new_OptionalContentGroupVector());
  for (int32_t const index : indices) CSharp_OptionalContentGroupVector_Add(groups, GroupOf(document, index));
  return groups;
}

// "A B"; "null" for no vector.
std::string Names(Groups const& groups) {
  // Keeps a missing list apart from an empty one, which gives an empty string.
  if (!groups) return "null";
  std::string names;
  for (int32_t i = 0; i < int32_t(CSharp_OptionalContentGroupVector_size(groups)); i++) {
    Group const group(CSharp_OptionalContentGroupVector_getitem(groups, i));
    names += (i ? " " : "") + TakeText(CSharp_OptionalContentGroup_Name_get(group));
  }
  return names;
}

// ---- Groups ---------------------------------------------------------------------------------------------------------

TEST_F(OptionalContent, GroupsLiveWithTheirDocument) {
  Object const document = Open("");
  EXPECT_EQ(Names(Groups(CSharp_Document_OptionalContentGroups_get(document))), "");
  // No default configuration exists yet. Making the first group below brings one into being.
  EXPECT_EQ(Object(CSharp_Document_DefaultOptionalContentConfig_get(document)).Kind(), "");
  Object const group = CSharp_new_OptionalContentGroup(document, Text("Шар 1"));
  EXPECT_EQ(TakeText(CSharp_OptionalContentGroup_ToString(group)), "[ name=Шар 1, intent=[  ] ]");
  EXPECT_EQ(Object(CSharp_Document_DefaultOptionalContentConfig_get(document)).Kind(), "OptionalContentConfig");

  Returned<CSharp_delete_StringVector> const intents(CSharp_new_StringVector__SWIG_0());
  for (char const* const intent : {"View", "Design"}) CSharp_StringVector_Add(intents, Text(intent));
  CSharp_OptionalContentGroup_Intent_set(group, intents);
  CSharp_OptionalContentGroup_Name_set(group, Text("b"));
  // A second handle to the same group: what is set through the first one shows here, and the two
  // compare as equal.
  Group const again = GroupOf(document, 0);
  EXPECT_EQ(TakeText(CSharp_OptionalContentGroup_ToString(again)), "[ name=b, intent=[ View, Design ] ]");
  EXPECT_EQ(CSharp_OptionalContentGroup_SameTypeEquals(group, again), 1u);
  CSharp_StringVector_Clear(intents);
  // An empty vector takes the intents away, and the text is again that of a group that never had
  // any.
  CSharp_OptionalContentGroup_Intent_set(group, intents);
  EXPECT_EQ(TakeText(CSharp_OptionalContentGroup_ToString(again)), "[ name=b, intent=[  ] ]");

  Object const other = CSharp_new_OptionalContentGroup(document, Text("c"));
  EXPECT_EQ(CSharp_OptionalContentGroup_SameTypeEquals(group, other), 0u);
  // Removes the group through one handle, after which the other handle to it fails as well.
  CSharp_Document_RemoveOCG(document, again);
  EXPECT_EQ(Names(Groups(CSharp_Document_OptionalContentGroups_get(document))), "c");
  CSharp_OptionalContentGroup_Name_get(group);
  EXPECT_EQ(TakeFailure(), kGone);
  // Closing ends the remaining group too, although nobody removed it.
  CSharp_Document_Close(document);
  CSharp_OptionalContentGroup_Name_get(other);
  EXPECT_EQ(TakeFailure(), kGone);
}

TEST_F(OptionalContent, GroupsOfOtherDocumentsAreRefused) {
  Object const document = Open(), other = Open();
  Object const context = CSharp_Document_OptionalContentContext_get(document);
  Group const group = GroupOf(other, 0);
  // Each use pairs a document or context with a group of the other file. The list is walked in
  // full, so a new function that takes groups can be checked by adding a line.
  std::function<void()> const uses[] = {
      [&] { CSharp_Document_RemoveOCG(document, group); },
      [&] { CSharp_OptionalContentContext_SetStateOfOCG(context, group, 0); },
      [&] { CSharp_OptionalContentContext_GetStateOfOCG(context, group); },
      [&] { CSharp_OptionalContentContext_GetOCGStates(context, GroupsOf(other, {0})); }};
  for (auto const& use : uses) {
    use();
    // Compares only the kind and number of the failure; the wording after the colon is left open.
    EXPECT_EQ(TakeFailure().substr(0, strlen(kRefused)), kRefused);
  }
  // The refused removal has not taken the group from its own document either.
  EXPECT_EQ(Names(Groups(CSharp_Document_OptionalContentGroups_get(other))), "A B C D");
}

TEST_F(OptionalContent, GroupsOfTheSameNameBecomeOne) {
  // Object 6 is a second A, 7 is B written as UTF-16, 8 is a small a, and 9 is a dictionary that
  // names 6 and 7. C and D exist but are not listed, so they never show up in the names.
  Object const document = Open(
      "/OCGs[2 0 R 6 0 R 3 0 R 7 0 R 8 0 R]/D<</OFF[6 0 R]/Order[6 0 R 2 0 R]>>",
      {"<</Type/OCG/Name(A)>>", "<</Type/OCG/Name<FEFF0042>>>", "<</Type/OCG/Name(a)>>", "<</OCGs[6 0 R 7 0 R]>>"});
  CSharp_Document_RemoveDuplicateOCG(document);
  // Names are compared as decoded text, so both spellings of B are one, while case still matters
  // and a stays apart from A.
  EXPECT_EQ(Names(Groups(CSharp_Document_OptionalContentGroups_get(document))), "A B a");
  Object const marked = CSharp_Document_FindPDFObjectByID(document, 9);
  Object const groups = CSharp_PDFDict_Get__SWIG_1(marked, Text("OCGs"));
  // References to the dropped groups now lead to the ones kept: 6 became 2 and 7 became 3, even in
  // a dictionary the catalog doesn't mention.
  for (int32_t i = 0; i < 2; i++) EXPECT_EQ(CSharp_PDFObject_ID_get(Object(CSharp_PDFArray_Get(groups, i))), 2 + i);
}

// ---- Contexts -------------------------------------------------------------------------------------------------------

std::string StatesIn(void* document, void* context) {
  // One sign for each of the first four groups, so the document must list at least that many.
  std::string states;
  for (int32_t i = 0; i < 4; i++) {
    states += CSharp_OptionalContentContext_GetStateOfOCG(context, GroupOf(document, i)) ? '+' : '-';
  }
  return states;
}

TEST_F(OptionalContent, ContextsDifferInTheirStates) {
  Object const document = Open();
  Object const shown = CSharp_Document_OptionalContentContext_get(document);
  Object const same = CSharp_Document_OptionalContentContext_get(document);
  Object const made = CSharp_new_OptionalContentContext(document);
  // B is the one group in the file's OFF array.
  EXPECT_EQ(StatesIn(document, shown), "+-++");
  EXPECT_EQ(CSharp_OptionalContentContext_SameTypeEquals(shown, same), 1u);
  EXPECT_EQ(CSharp_OptionalContentContext_SameTypeEquals(shown, made), 0u);
  // A state other than 0 counts as on, so 4 turns B on.
  CSharp_OptionalContentContext_SetStateOfOCG(made, GroupOf(document, 1), 4);
  CSharp_OptionalContentContext_DrawOptionalContent_set(made, int32_t(DrawOptionalContent::ShowAll));
  Object const clone = CSharp_OptionalContentContext_Clone(made);

  // C is left out on purpose: it must keep its state when the others are set.
  Groups const groups = GroupsOf(document, {0, 1, 3});
  using States = Returned<CSharp_delete_BooleanVector>;
  States const states(CSharp_new_BooleanVector__SWIG_0());
  for (uint32_t const state : {0, 1, 0}) CSharp_BooleanVector_Add(states, state);
  // States go with groups by position: A off, B on, D off. C stays on as it was in the cloned
  // context, which gives -++- below.
  CSharp_OptionalContentContext_SetOCGStates(clone, groups, states);
  // A fourth state for three groups makes the next call fail.
  CSharp_BooleanVector_Add(states, 1);
  CSharp_OptionalContentContext_SetOCGStates(clone, groups, states);
  EXPECT_EQ(TakeFailure(), "ApplicationException: Number of new states must match number of OptionalContentGroups");
  States const read(CSharp_OptionalContentContext_GetOCGStates(clone, groups));
  ASSERT_EQ(CSharp_BooleanVector_size(read), 3u);
  EXPECT_EQ(CSharp_BooleanVector_getitem(read, 1), 1u);
  // Position 2 is D, the third group asked for, and not C, the third in the document.
  EXPECT_EQ(CSharp_BooleanVector_getitem(read, 2), 0u);

  EXPECT_EQ(StatesIn(document, shown), "+-++");
  EXPECT_EQ(StatesIn(document, made), "++++");
  EXPECT_EQ(StatesIn(document, clone), "-++-");
  // The drawing mode was set before cloning and came along with the states.
  EXPECT_EQ(CSharp_OptionalContentContext_DrawOptionalContent_get(clone), int32_t(DrawOptionalContent::ShowAll));
  EXPECT_EQ(TakeText(CSharp_OptionalContentContext_ToString(clone)),
            "[ name=A, intent=[  ] ][ state=OFF ] [ name=B, intent=[  ] ][ state=ON ] "
            "[ name=C, intent=[  ] ][ state=ON ] [ name=D, intent=[  ] ][ state=OFF ] ");

  // What the file says next time is another matter.
  Object const config = CSharp_Document_DefaultOptionalContentConfig_get(document);
  EXPECT_EQ(Names(Groups(CSharp_OptionalContentConfig_OffArray_get(config))), "B");

  // A clone counts as a child of the context it was made from, so it ends here while its own
  // handle is still held.
  CSharp_OptionalContentContext_DisposeChildren(made);
  CSharp_OptionalContentContext_DrawOptionalContent_get(clone);
  EXPECT_EQ(TakeFailure(), kGone);
}

// ---- Memberships ----------------------------------------------------------------------------------------------------

TEST_F(OptionalContent, MembershipsNameGroupsAndPolicy) {
  Object const document = Open(), other = Open();
  struct {
    std::vector<int32_t> groups;
    VisibilityPolicy policy;
    char const* text;
  } const cases[] = {
      {{0, 1}, VisibilityPolicy::AllOn, "[ OCGs=[A, B], VisibilityPolicy=AllOn ]"},
      {{3}, VisibilityPolicy::AnyOn, "[ OCGs=[D], VisibilityPolicy=AnyOn ]"},
      {{2, 1, 0}, VisibilityPolicy::AnyOff, "[ OCGs=[C, B, A], VisibilityPolicy=AnyOff ]"},
      {{}, VisibilityPolicy::AllOff, "[ OCGs=[], VisibilityPolicy=AllOff ]"},
  };
  for (auto const& [indices, policy, text] : cases) {
    // The groups come back in the order given, as C, B, A shows, and an empty list is accepted.
    Groups const groups = GroupsOf(document, indices);
    Object const membership = CSharp_new_OptionalContentMembershipDict__SWIG_0(document, groups, int32_t(policy));
    EXPECT_EQ(TakeText(CSharp_OptionalContentMembershipDict_ToString(membership)), text);
    // Without an expression given, none is made up from the groups and the policy.
    EXPECT_EQ(Object(CSharp_OptionalContentMembershipDict_VisibilityExpression_get(membership)).Kind(), "");
  }

  Groups const groups = GroupsOf(document, {0}), foreign = GroupsOf(other, {0});
  // Builds an expression of two items, the operator Not and the dictionary of group A.
  Object const expression = CSharp_new_PDFArray__SWIG_0(document, 0);
  CSharp_PDFArray_Add(expression, Object(CSharp_new_PDFName__SWIG_0(Text("Not"), document, 0)));
  CSharp_PDFArray_Add(expression, Object(CSharp_OptionalContentGroup_PDFDict_get(GroupOf(document, 0))));
  Object const membership = CSharp_new_OptionalContentMembershipDict__SWIG_1(document, groups, 0, expression);
  Object const read = CSharp_OptionalContentMembershipDict_VisibilityExpression_get(membership);
  EXPECT_EQ(CSharp_PDFArray_Length_get(read), 2);

  // What speaks of another document's groups would say nothing here.
  CSharp_new_OptionalContentMembershipDict__SWIG_0(document, foreign, 0);
  EXPECT_EQ(TakeFailure().substr(0, 19), kRefused);
  // Here the groups do belong to the document and only the expression comes from elsewhere, so the
  // expression must be checked by itself.
  CSharp_new_OptionalContentMembershipDict__SWIG_1(other, foreign, 0, expression);
  EXPECT_EQ(TakeFailure().substr(0, 19), kRefused);
}

// ---- Configurations -------------------------------------------------------------------------------------------------

TEST_F(OptionalContent, ConfigurationsKeepWhatIsNotChanged) {
  // The default configuration has an OFF array and the name Ж but no ON; the one under Configs has
  // an empty ON and nothing else.
  Object const document = Open("/OCGs[2 0 R 3 0 R]/D<</OFF[3 0 R]/Name<FEFF0416>>>/Configs[<</ON[]>>]");
  // Made before the list is fetched, so it is the third there, behind the default one and the one
  // from the file.
  Object const made = CSharp_new_OptionalContentConfig(document);
  using Config = Returned<CSharp_delete_OptionalContentConfig>;
  Returned<CSharp_delete_OptionalContentConfigVector> const configs(
      CSharp_Document_OptionalContentConfigs_get(document));
  ASSERT_EQ(CSharp_OptionalContentConfigVector_size(configs), 3u);
  Config const first(CSharp_OptionalContentConfigVector_getitem(configs, 0));
  Config const second(CSharp_OptionalContentConfigVector_getitem(configs, 1));
  Config const third(CSharp_OptionalContentConfigVector_getitem(configs, 2));
  // Shows null for a missing array or name, and nothing for an empty array, so the two can be told
  // apart after each change.
  auto const describe = [](void* config) {
    return std::to_string(CSharp_OptionalContentConfig_BaseState_get(config)) +
           " on:" + Names(Groups(CSharp_OptionalContentConfig_OnArray_get(config))) +
           " off:" + Names(Groups(CSharp_OptionalContentConfig_OffArray_get(config))) + " " +
           TakeText(CSharp_OptionalContentConfig_Name_get(config));
  };
  EXPECT_EQ(describe(first), "0 on:null off:B Ж");
  EXPECT_EQ(describe(second), "0 on: off:null null");
  CSharp_OptionalContentConfig_BaseState_set(first, int32_t(BaseState::Off));
  EXPECT_EQ(describe(first), "1 on:null off:B Ж");
  CSharp_OptionalContentConfig_OnArray_set(first, GroupsOf(document, {0}));
  EXPECT_EQ(describe(first), "1 on:A off:B Ж");
  // An empty vector leaves an empty array in place, whereas the null passed for ON below removes
  // the entry.
  CSharp_OptionalContentConfig_OffArray_set(first, GroupsOf(document, {}));
  EXPECT_EQ(describe(first), "1 on:A off: Ж");
  CSharp_OptionalContentConfig_OnArray_set(first, nullptr);
  CSharp_OptionalContentConfig_Name_set(first, nullptr);
  EXPECT_EQ(describe(first), "1 on:null off: null");
  CSharp_OptionalContentConfig_Name_set(made, Text("第三"));
  // The name was set through the handle from the constructor and is read through the one from the
  // list.
  EXPECT_EQ(describe(third), "0 on:null off:null 第三");
}

// ---- Order ----------------------------------------------------------------------------------------------------------

// "A x[B [C]] D"
std::string Order(void* array) {
  // Calls itself for nested arrays and puts their items in brackets behind the title, if there is
  // one. It has no guard against loops, and ends only because the library gives null where an
  // array would lead back into itself.
  std::string text;
  for (int32_t i = 0; i < CSharp_OptionalContentOrderArray_Length_get(array); i++) {
    Object const node = CSharp_OptionalContentOrderArray_Get(array, i);
    text += i ? " " : "";
    // A leaf gives the name of its group, any other handle is taken for an array, and a missing
    // one is written as null.
    if (node.Kind() == "OptionalContentOrderLeaf") {
      Object const group = CSharp_OptionalContentOrderLeaf_OptionalContentGroup_get(node);
      text += TakeText(CSharp_OptionalContentGroup_Name_get(group));
    } else if (node) {
      std::string const title = TakeText(CSharp_OptionalContentOrderArray_Title_get(node));
      text += (title == "null" ? "" : title) + "[" + Order(node) + "]";
    } else {
      text += "null";
    }
  }
  return text;
}

// The configuration's handle is gone on return, while the order stays usable and can be changed.
Object OrderOf(void* document) {
  return CSharp_OptionalContentConfig_Order_get(Object(CSharp_Document_DefaultOptionalContentConfig_get(document)));
}

TEST_F(OptionalContent, OrdersAreReadToTheirEnd) {
  struct {
    char const* order;
    std::vector<std::string> objects;
    char const* text;
  } const cases[] = {
      {"", {}, ""},
      {"/Order[2 0 R[(x)3 0 R[4 0 R]]5 0 R]", {}, "A x[B [C]] D"},
      {"/Order[[<FEFF0416>3 0 R]null 7/n[]]", {}, "Ж[B] null null null []"},
      {"/Order 6 0 R", {"[2 0 R 7 0 R]", "[(t)6 0 R 7 0 R 3 0 R]"}, "A t[null null B]"},
  };
  // Items that are neither group nor array, such as 7 or /n, keep their place as null. In the last
  // case array 7 lies in array 6 and names both 6 and itself: both come out as null, and B behind
  // them is still read.
  for (auto const& [order, objects, text] : cases) {
    Object const document = Open("/OCGs[2 0 R]/D<<" + std::string(order) + ">>", objects);
    EXPECT_EQ(Order(OrderOf(document)), text);
  }
  // A thousand arrays, each twice in another one.
  std::vector<std::string> objects;
  // Objects 6 to 1005 each name the next one twice. Followed in full, the output would double with
  // every level, so reading has to stop early, and the bound on the text's length checks that it
  // does.
  for (int i = 7; i < 1007; i++) objects.push_back("[" + std::to_string(i) + " 0 R " + std::to_string(i) + " 0 R]");
  Object const document = Open("/D<</Order 6 0 R>>", objects);
  EXPECT_LT(Order(OrderOf(document)).size(), 1000u);
}

TEST_F(OptionalContent, OrdersAreChanged) {
  Object const document = Open();
  Object const order = OrderOf(document);
  // Makes a new leaf each time, so one group may stand in several places of the order.
  auto const leaf = [&](int32_t index) {
    return Object(CSharp_new_OptionalContentOrderLeaf(GroupOf(document, index)));
  };

  // Items count behind the title.
  Object const x = CSharp_OptionalContentOrderArray_Get(order, 1);
  // From B [C], putting D in front and A at the end gives D B [C] A.
  CSharp_OptionalContentOrderArray_Insert(x, 0, leaf(3));
  CSharp_OptionalContentOrderArray_Add(x, leaf(0));
  EXPECT_EQ(Order(order), "A x[D B [C] A] D");
  CSharp_OptionalContentOrderArray_RemoveAt(x, 0);
  // Put replaces: with D removed, the first item is B, and C takes its place.
  CSharp_OptionalContentOrderArray_Put(x, 0, leaf(2));
  CSharp_OptionalContentOrderArray_Title_set(x, nullptr);
  EXPECT_EQ(Order(order), "A [C [C] A] D");
  // Taking away a title that isn't there must not take the first item instead.
  CSharp_OptionalContentOrderArray_Title_set(x, nullptr);
  CSharp_OptionalContentOrderArray_Title_set(x, Text("б"));
  // Replaces the title just set rather than adding a second string before the items.
  CSharp_OptionalContentOrderArray_Title_set(x, Text("в"));
  EXPECT_EQ(Order(order), "A в[C [C] A] D");
  CSharp_OptionalContentOrderArray_RemoveAt(x, -1);
  EXPECT_EQ(TakeFailure().substr(0, 19), "LibraryException 3:");

  // An array that is moved keeps what it holds, and stays the same one.
  CSharp_OptionalContentOrderArray_RemoveAt(order, 1);
  CSharp_OptionalContentOrderArray_Insert(order, 0, x);
  // Still works through the old handle after the move: C [C] A loses its middle item, and the
  // change shows in the order.
  CSharp_OptionalContentOrderArray_RemoveAt(x, 1);
  EXPECT_EQ(Order(order), "в[C A] A D");
  Object const made = CSharp_new_OptionalContentOrderArray__SWIG_1(document, Text("y"));
  CSharp_OptionalContentOrderArray_Add(order, made);
  CSharp_OptionalContentOrderArray_Add(made, Object(CSharp_new_OptionalContentOrderArray__SWIG_0(document)));
  // Adding null leaves no item behind; otherwise the text below would show null after the empty
  // brackets.
  CSharp_OptionalContentOrderArray_Add(made, nullptr);
  EXPECT_EQ(Order(order), "в[C A] A D y[[]]");

  // What would lead back to itself, or to another document, is refused.
  Object const other = Open();
  Object const inner = CSharp_OptionalContentOrderArray_Get(made, 0);
  // The order holds y, and y holds the inner array, so adding any of these three to the inner one
  // would close a loop. The last of them is the inner array itself.
  for (void* const node : {static_cast<void*>(order), static_cast<void*>(made), static_cast<void*>(inner)}) {
    CSharp_OptionalContentOrderArray_Add(inner, node);
    EXPECT_EQ(TakeFailure().substr(0, 19), kRefused);
    CSharp_OptionalContentOrderArray_Add(OrderOf(other), node);
    EXPECT_EQ(TakeFailure().substr(0, 19), kRefused);
  }
  // A leaf is bound to its group's document as well, even when it stands in no order yet.
  CSharp_OptionalContentOrderArray_Add(OrderOf(other), leaf(0));
  EXPECT_EQ(TakeFailure().substr(0, 19), kRefused);
  // None of the refused calls has changed the order.
  EXPECT_EQ(Order(order), "в[C A] A D y[[]]");
}

}  // namespace
