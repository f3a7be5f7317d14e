// Lifetimes of implementations: who disposes what, when, and on which thread.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "framework/exceptions.h"
#include "framework/handles.h"
#include "tests/model/support.h"

namespace {

// What the objects of a test did, in order. Releases run on one thread at a time, after each other.
struct Diary {
  std::vector<std::string> lines;
  // Joins the lines with spaces and empties the diary, so each check sees just what happened since
  // the one before. The lines "a" and "~a" give "a ~a".
  std::string Take() {
    std::string text;
    for (std::string const& line : std::exchange(lines, {})) text += (text.empty() ? "" : " ") + line;
    return text;
  }
};

// Writes its plain name when it is released and "~" with the name when it is destroyed, so a test
// can tell the two apart and see their order.
struct ThingImpl : Disposable {
  ThingImpl(Container const& owner, Diary& diary, std::string name)
      : Disposable(owner), diary(diary), name(std::move(name)) {}
  ~ThingImpl() override { diary.lines.push_back("~" + name); }

  void Release() override {
    // The hook runs before the line is written, so a release that throws leaves no name in the
    // diary.
    if (onRelease) onRelease();
    diary.lines.push_back(name);
  }
  bool Valid() const override { return valid; }

  // Held by reference: a test has to declare its diary before the handles, so that it is still
  // there when they are dropped.
  Diary& diary;
  std::string name;
  bool valid = true;
  std::function<void()> onRelease;
};

// Differs from ThingImpl in type alone, to give Is a view that must not match.
struct OtherImpl : ThingImpl {
  using ThingImpl::ThingImpl;
};

struct CThing : HasImplementation<ThingImpl> {
  CThing(Container const& owner, Diary& diary, std::string name) : HasImplementation(owner, diary, std::move(name)) {}
  // Going through the handle checks the object first, so an expression like thing->name, with its
  // value unused, is enough to provoke the error for a disposed object or a wrong thread.
  ThingImpl* operator->() const { return implementation_.operator->().get(); }
  template <class View>
  bool Is() const {
    // The conversion gives an empty pointer when the implementation is not a View.
    return bool(WrappedSharedPtr<View>(implementation_));
  }
};

// Stands for a thread's library.
struct Root : Disposable {
  // Each root gets a manager of its own, tied to the test that made it and not shared with other
  // tests.
  Root() : Disposable(std::make_shared<DisposalManager>()) {}
  void Release() override {}
  DisposalManager& Work() { return const_cast<DisposalManager&>(Manager()); }
};

// With false the pointer takes over the reference the new object starts with. Adding another would
// keep the root from ever being destroyed.
boost::intrusive_ptr<Root> MakeRoot() { return {new Root, false}; }

constexpr char kDisposed[] = "Object is no longer valid (perhaps a parent object was already destroyed)";

template <class Function>
void OnOtherThread(Function function) {
  // Joining at once makes the call synchronous: captured references stay valid, and the diary is
  // not written by two threads at a time.
  std::thread(function).join();
}

}  // namespace

TEST(Disposal, ChildrenGoBeforeTheirOwnerAndKeepIt) {
  Diary diary;
  auto const root = MakeRoot();
  {
    std::optional<CThing> page(std::in_place, *root, diary, "page");
    std::optional<CThing> content(std::in_place, *page, diary, "content");
    CThing const copy = *page;
    // The page outlives this handle because copy still refers to it.
    page.reset();
    EXPECT_EQ(copy->name, "page");
    // The old content is destroyed before the new one is made, hence "content ~content". The page
    // stays, since copy holds it.
    content.emplace(copy, diary, "content2");
    EXPECT_EQ(diary.Take(), "content ~content");
  }
  // The copy goes first, but content2 still keeps the page. When content2 is released its owner
  // follows, and is destroyed before content2 itself.
  EXPECT_EQ(diary.Take(), "content2 page ~page ~content2");

  // A handle of a child keeps its owner, also when that has no handle any more.
  {
    std::optional<CThing> page(std::in_place, *root, diary, "page");
    CThing const content(*page, diary, "content");
    page.reset();
    EXPECT_EQ(diary.Take(), "");
  }
  EXPECT_EQ(diary.Take(), "content page ~page ~content");

  CThing const page(*root, diary, "page");
  CThing const content(page, diary, "content");
  CThing const element(content, diary, "element");
  // The owner of element is content, so sibling becomes the second child of content.
  CThing const sibling(element->Owner(), diary, "sibling");
  root->Dispose();
  // Children are released before their owner, and those of one owner in the order they were made.
  // No "~" appears, because the handles still hold the objects.
  EXPECT_EQ(diary.Take(), "element sibling content page");
  EXPECT_EQ(ErrorOf([&] { element->name; }), kDisposed);
  EXPECT_EQ(ErrorOf([&] { CThing(element, diary, "late"); }), kDisposed);
}

// One nested call for each link would exhaust the stack with 300000 links, so both ways through
// the chain have to work without recursion: down from the root, and up from the last handle.
TEST(Disposal, ChainsMayBeLong) {
  constexpr int kLength = 300000;
  for (bool const startsAbove : {true, false}) {
    Diary diary;
    auto const root = MakeRoot();
    std::optional<CThing> last(std::in_place, *root, diary, "first");
    // The new object is made while the old handle still exists. Afterwards the child alone keeps
    // its owner alive.
    for (int i = 1; i < kLength; i++) last.emplace(CThing(*last, diary, ""));
    if (startsAbove) root->Dispose();
    last.reset();
    // Each object leaves two lines, one for its release and one for its destruction, 600000
    // together.
    EXPECT_EQ(2u * kLength, diary.lines.size());
    EXPECT_EQ(1, std::count(diary.lines.begin(), diary.lines.end(), "~first"));
  }
}

TEST(Disposal, ObjectsRefuseToBeUsed) {
  Diary diary;
  auto const root = MakeRoot();
  CThing const disposed(*root, diary, "disposed"), gone(*root, diary, "gone"), live(*root, diary, "live");
  // Holds the implementation past the handle, as a call in progress would. It has to be fetched
  // before the disposal, after which the handle refuses.
  boost::intrusive_ptr<ThingImpl> const inACall(disposed.operator->());
  disposed.DisposeChildren();
  disposed.DisposeChildren();
  EXPECT_EQ(ErrorOf([&] { inACall->Owner(); }), kDisposed);
  gone->valid = false;
  struct {
    char const* name;
    CThing const& thing;
    char const* here;
  } const cases[] = {{"disposed", disposed, kDisposed}, {"gone", gone, kDisposed}, {"live", live, "none"}};
  for (auto const& c : cases) {
    EXPECT_EQ(ErrorOf([&] { c.thing->name; }), c.here) << c.name;
    OnOtherThread([&] {
      // The thread is checked before the state: even the disposed object reports the wrong thread
      // here.
      EXPECT_EQ(ErrorOf([&] { c.thing->name; }), kWrongThread) << c.name;
      EXPECT_EQ(ErrorOf([&] { CThing(c.thing, diary, "child"); }), kWrongThread) << c.name;
    });
  }
  // The second disposal added nothing. The object that stopped being valid was released as well,
  // although nobody asked for that.
  EXPECT_EQ(diary.Take(), "disposed gone");
  EXPECT_TRUE(live.Is<ThingImpl>());
  EXPECT_FALSE(live.Is<OtherImpl>());
}

TEST(Disposal, FailuresAreReportedToWhoAskedAndStopNobodyElse) {
  Diary diary;
  auto const root = MakeRoot();
  std::optional<CThing> page(std::in_place, *root, diary, "page");
  CThing const first(*page, diary, "first"), second(*page, diary, "second");
  bool fails = true;
  // The child and its owner get the same hook, so both would fail while the flag is set.
  first->onRelease = (*page)->onRelease = [&] {
    if (fails) throw std::runtime_error("cannot release");
  };
  // The failure of the first child is reported, but the second is still released.
  EXPECT_EQ(ErrorOf([&] { page->DisposeChildren(); }), "cannot release");
  EXPECT_EQ(diary.Take(), "second");
  EXPECT_EQ(ErrorOf([&] { first->name; }), kDisposed);
  // The failed child is unusable from now on, while the page still works and can be disposed of
  // again. The next attempt releases the page without returning to the first child.
  EXPECT_EQ((*page)->name, "page");
  fails = false;
  page->DisposeChildren();
  EXPECT_EQ(diary.Take(), "page");

  // Nobody hears of a failure in a destructor, but the object goes.
  fails = true;
  // The temporary handle is the last one, so the object is released at the end of this statement.
  // What is thrown is not even a std::exception, and "last" is missing because the hook threw
  // before it was written.
  CThing(*root, diary, "last")->onRelease = [] { throw 1; };
  EXPECT_EQ(diary.Take(), "~last");
}

TEST(Disposal, ReleasingMayUseTheObjectAndDropItsHandles) {
  Diary diary;
  auto const root = MakeRoot();
  std::optional<CThing> page(std::in_place, *root, diary, "page");
  ThingImpl* const implementation = page->operator->();
  implementation->onRelease = [&] {
    // The object still counts as usable during its own release. Taking and dropping a reference
    // here must not destroy it.
    boost::intrusive_ptr<ThingImpl>(implementation)->CheckObjectUsable();
    // The child is constructed and then refused by an owner that is going, so it is released and
    // destroyed at once, before the line of the page.
    EXPECT_EQ(ErrorOf([&] { CThing(*implementation, diary, "child"); }), kDisposed);
    // This drops the handle through which the disposal was called. The object must last until its
    // release has ended.
    page.reset();
  };
  page->DisposeChildren();
  EXPECT_EQ(diary.Take(), "child ~child page ~page");
}

// Its children, made in the constructor, must not take the half-made object for finished, nor outlive it.
TEST(Disposal, AConstructorMayMakeChildrenAndFail) {
  struct Parent : ThingImpl {
    Parent(Container const& owner, Diary& diary, std::vector<CThing>& children, bool fails)
        : ThingImpl(owner, diary, "parent") {
      CThing(*this, diary, "temporary");
      children.emplace_back(*this, diary, "child");
      if (fails) throw std::runtime_error("no parent");
    }
  };
  Diary diary;
  auto const root = MakeRoot();
  std::vector<CThing> children;
  // The result is dropped, but the child in the vector keeps its parent, so the diary says nothing
  // of the parent yet.
  Disposable::New<Parent>(*root, diary, children, false);
  EXPECT_EQ(diary.Take(), "temporary ~temporary");
  EXPECT_EQ(ErrorOf([&] { Disposable::New<Parent>(*root, diary, children, true); }), "no parent");
  // A parent that failed is destroyed without being released. Its child is then released, but not
  // destroyed, since the vector still holds it.
  EXPECT_EQ(diary.Take(), "temporary ~temporary ~parent child");
  EXPECT_EQ(children[0]->name, "child");
  EXPECT_EQ(ErrorOf([&] { children[1]->name; }), kDisposed);
}

TEST(Disposal, WhatOtherThreadsDropWaitsForTheOwner) {
  Diary diary;
  auto const root = MakeRoot();
  std::vector<CThing> things;
  for (char const* name : {"a", "b", "c"}) things.emplace_back(*root, diary, name);
  CThing const kept = things[1];
  OnOtherThread([&] {
    // On a foreign thread this just leaves a request, and asking twice must lead to one release.
    kept.DisposeChildren();
    kept.DisposeChildren();
    things.clear();
  });
  EXPECT_EQ(diary.Take(), "");
  // Using an object does not run the waiting disposals, so it is still valid.
  EXPECT_EQ(kept->name, "b");
  // Making an object on the owner's thread runs them, in the order they were left: b was asked for
  // first, then a and c were dropped. There is no "~b", because kept still holds it.
  CThing const next(*root, diary, "next");
  EXPECT_EQ(diary.Take(), "b a ~a c ~c");
  EXPECT_EQ(ErrorOf([&] { kept->name; }), kDisposed);
}

// Thousands of finalised objects, each of which makes one as it goes, must not nest.
TEST(Disposal, ManyLeftObjectsGoOneAfterTheOther) {
  Diary diary;
  auto const root = MakeRoot();
  std::vector<CThing> things;
  int depth = 0, deepest = 0;
  for (int i = 0; i < 1000; ++i) {
    things.emplace_back(*root, diary, std::to_string(i))->onRelease = [&] {
      deepest = std::max(deepest, ++depth);
      // Making an object runs waiting disposals. If it did so within a release too, the depth
      // would grow with each waiting object.
      CThing(*root, diary, "");
      --depth;
    };
  }
  OnOtherThread([&] { things.clear(); });
  root->Work().RunPendingDisposals();
  EXPECT_EQ(deepest, 1);
  // A thousand objects and the thousand they make leave two lines each.
  EXPECT_EQ(diary.lines.size(), 4000u);
}

TEST(Disposal, NothingWaitsForAThreadThatHasEnded) {
  Diary diary;
  std::vector<CThing> things;
  OnOtherThread([&] {
    auto const root = MakeRoot();
    things.emplace_back(*root, diary, "dropped");
    things.emplace_back(*root, diary, "kept");
    // The first object is left for the owner's thread, which still has to release it before it
    // ends.
    OnOtherThread([&] { things.erase(things.begin()); });
    root->Dispose();
    root->Work().Close();
  });
  EXPECT_EQ(diary.Take(), "dropped kept ~dropped");
  EXPECT_EQ(ErrorOf([&] { things[0]->name; }), kWrongThread);
  // With the manager closed there is nobody to leave a request for. The object was released
  // already, so nothing is written, and dropping the last handle destroys it on this thread.
  things[0].DisposeChildren();
  things.clear();
  EXPECT_EQ(diary.Take(), "~kept");
}

TEST(Disposal, ObjectsOfNoThreadWorkOnAll) {
  Diary diary;
  // An object owned by CGlobal belongs to no thread, so it can be used on another one and is
  // released there at once instead of waiting.
  std::optional<CThing> thing(std::in_place, CGlobal(), diary, "global");
  OnOtherThread([&] {
    EXPECT_EQ((*thing)->name, "global");
    thing.reset();
  });
  EXPECT_EQ(diary.Take(), "global ~global");
}

// For the thread sanitizer: handles of one object copied and dropped everywhere while its owner works.
TEST(Disposal, ManyThreadsDropWhatOneMakes) {
  constexpr int kThreads = 4, kRounds = 500;
  Diary diary;
  auto const root = MakeRoot();
  for (int round = 0; round < kRounds; ++round) {
    CThing const thing(*root, diary, "thing");
    std::vector<std::thread> threads;
    // Starting threads is slow, so one round in 50 has them: 10 rounds with 4 threads each.
    if (round % 50 == 0) {
      for (int i = 0; i < kThreads; ++i) {
        threads.emplace_back([copy = thing] {
          for (int j = 0; j < 100; ++j) std::vector<CThing> const copies(5, copy);
          // Several threads ask for the same disposal while the owner may be adding a child.
          copy.DisposeChildren();
        });
      }
    }
    ErrorOf([&] { CThing(thing, diary, "child"); });  // or the others have disposed of its owner
    for (std::thread& thread : threads) thread.join();
  }
  root->Dispose();
  root->Work().Close();
  // After the manager has closed, each round must have left exactly one release and one
  // destruction, none lost and none doubled.
  EXPECT_EQ(std::count(diary.lines.begin(), diary.lines.end(), "thing"), kRounds);
  EXPECT_EQ(std::count(diary.lines.begin(), diary.lines.end(), "~thing"), kRounds);
}
