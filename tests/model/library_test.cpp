// The library on one thread and on many.
#include "framework/library.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <thread>
#include <utility>

#include "framework/core_errors.h"
#include "framework/core_tables.h"
#include "framework/exceptions.h"
#include "framework/handles.h"
#include "framework/resources_folder.h"
#include "tests/model/support.h"

namespace {

// Counts the releases that got as far as the increment. It is atomic because one test has objects
// on eight threads at a time, and it outlives a single test, so a test that reads it sets it to 0
// first.
std::atomic<int> released{0};

// Needs the engine to give up what it holds.
struct ThingImpl : Disposable {
  using Disposable::Disposable;
  explicit ThingImpl(Container const& owner) : Disposable(owner) {}
  void Release() override {
    // Asking for the engine's tables comes before the increment, so a release that fails here,
    // because the engine is already gone, is not counted.
    GetThreadCoreTables();
    ++released;
  }
};
struct CThing : HasImplementation<ThingImpl> {
  CThing() : HasImplementation(CurrentLibrary()) {}
  // The owner itself is not wanted. The call matters because it fails once the object is invalid
  // or when it is made on a thread the object does not belong to.
  void Use() const { implementation_->Owner(); }
};

}  // namespace

TEST(Library, RunsUntilTheLastOneIsTerminated) {
  // The second round shows that the engine can start again in the same process after it has ended
  // completely.
  for (int round = 0; round < 2; ++round) {
    released = 0;
    EXPECT_FALSE(CLibrary::Initialized());
    EXPECT_EQ(ErrorOf([] { CThing(); }), kNotInitialized);
    CLibrary first;
    CLibrary second({u"/no/such/directory"}, 8);
    CThing const thing;
    first.Terminate();
    // Terminating the same library twice must give up its share once only. Otherwise the second
    // library would lose its hold here and the next check would fail.
    first.Terminate();
    EXPECT_TRUE(CLibrary::Initialized());
    thing.Use();
    second.Terminate();
    EXPECT_FALSE(CLibrary::Initialized());
    EXPECT_FALSE(IsCoreStarted());
    // Termination released the implementation, exactly once, although the handle is still in
    // scope.
    EXPECT_EQ(released, 1);
    // A new start does not bring back objects of the previous one: the old handle stays invalid
    // while this library runs.
    CLibrary const next;
    EXPECT_EQ(ErrorOf([&] { thing.Use(); }),
              "Object is no longer valid (perhaps a parent object was already destroyed)");
  }
}

TEST(Library, IsNotEndedByOtherThreads) {
  auto library = std::make_unique<CLibrary>();
  std::thread([&] {
    // Libraries count per thread. This thread has none yet, so the error is about that; once it
    // has its own, the same call fails for being on the wrong thread.
    EXPECT_EQ(ErrorOf([&] { library->Terminate(); }), kNotInitialized);
    CLibrary own;
    EXPECT_EQ(ErrorOf([&] { library->Terminate(); }), kWrongThread);
    // Destroying another thread's library neither throws nor ends it, as the check after the join
    // shows.
    library.reset();
    EXPECT_TRUE(CLibrary::Initialized());
    own.Terminate();
    EXPECT_FALSE(CLibrary::Initialized());
  }).join();
  EXPECT_TRUE(CLibrary::Initialized()) << "until its own thread ends";
  // The CLibrary object is gone, so the hold of this thread has to be given up directly, or the
  // library would still run when later tests start.
  threadState->library->LetGo();
}

TEST(Library, AFailedStartLeavesNothingRunning) {
  for (WString const directory : {u"/no/such/directory", u""}) {
    // With the empty directory the start succeeds, and the temporary ends the library again before
    // the checks below, which therefore hold for both directories.
    std::string const error = ErrorOf([&] { CLibrary({}, directory, {}, 0); });
    EXPECT_EQ(error,
              directory.empty() ? "none" : "Quillery Error: Error during initialization, Error number: 1073807373");
    EXPECT_FALSE(CLibrary::Initialized());
    EXPECT_FALSE(IsCoreStarted());
  }
}

TEST(Library, EndsAfterTheCallThatTerminatesIt) {
  CLibrary library;
  CThing const thing;
  {
    CoreErrorHandlerScope const call;
    {
      CoreErrorHandlerScope const callback;
      library.Terminate();
    }
    // The outer scope is still open, so the termination asked for in the inner one has not taken
    // effect yet.
    thing.Use();
  }
  EXPECT_FALSE(IsCoreStarted());
}

// Servers do this: threads come and go, and finalisers drop their objects elsewhere, sooner or later.
TEST(Library, ThreadsEndWithoutTerminating) {
  // 1000 / 8 gives 125 full rounds. A thread count that is no multiple of kAtOnce would start
  // fewer threads than the release count below expects.
  constexpr int kThreads = 1000, kAtOnce = 8;
  released = 0;
  std::mutex mutex;
  std::vector<CThing> left;
  std::vector<CLibrary*> libraries;
  for (int i = 0; i < kThreads / kAtOnce; ++i) {
    std::vector<std::thread> threads;
    for (int j = 0; j < kAtOnce; ++j) {
      threads.emplace_back([&] {
        auto* const library = new CLibrary;
        CThing const thing, other;
        std::lock_guard lock(mutex);
        libraries.push_back(library);
        left.push_back(thing);
        // At 101 handles the oldest 50 go. At most eight are from the current round, so those
        // erased come from threads that were already joined, and they are destroyed on a foreign
        // thread.
        if (left.size() > 100) left.erase(left.begin(), left.begin() + 50);
      });
    }
    for (std::thread& thread : threads) thread.join();
  }
  EXPECT_EQ(released, 2 * kThreads);
  EXPECT_EQ(ErrorOf([&] { left.back().Use(); }), kWrongThread);
  for (CLibrary* library : libraries) delete library;
}

TEST(Library, HasOneDocumentForWhatBelongsToNone) {
  EXPECT_EQ(ErrorOf([] { GetLibraryTempDocument(); }), kNotInitialized);
  CLibrary const library;
  CoreDoc const document = GetLibraryTempDocument();
  EXPECT_TRUE(document);
  EXPECT_EQ(GetLibraryTempDocument(), document);
}

TEST(Library, Settings) {
  CLibrary library;
  EXPECT_FALSE(library.GetAllowRelaxedSyntax());
  library.SetAllowRelaxedSyntax(true);
  EXPECT_TRUE(library.GetAllowRelaxedSyntax());
  library.SetAllowOpeningXFA(true);
  EXPECT_TRUE(library.GetAllowOpeningXFA());

  EXPECT_FALSE(library.GetDefaultTempPath());
  // One slash at the end is dropped, unless the path is nothing but the root.
  for (auto const& [path, result] : {std::pair(u"/tmp/仮", u"/tmp/仮"), {u"/tmp/", u"/tmp"}, {u"/", u"/"}}) {
    library.SetDefaultTempPath(path);
    EXPECT_EQ(library.GetDefaultTempPath(), result);
  }
  library.SetDefaultTempPath(std::nullopt);
  EXPECT_FALSE(library.GetDefaultTempPath());

  EXPECT_EQ(ErrorOf([&] { library.SetDefaultTempPath(u""); }), "Can't set temporary path to an empty file name");
  EXPECT_EQ(ErrorOf([&] { library.SetDefaultTempStoreMemLimit(-1); }), "Memory limit can't be less than 0");
  // The store is still on disk at this point, so a limit is refused; it can be set after the
  // change to memory below.
  EXPECT_EQ(ErrorOf([&] { library.SetDefaultTempStoreMemLimit(9); }),
            "You can't change memory amount for Disk storage type");
  library.SetDefaultTempStore(TempStore::Memory);
  library.SetDefaultTempStoreMemLimit(100);
  EXPECT_EQ(ErrorOf([&] { library.SetDefaultTempStore(TempStore(3)); }), "Unsupported temporary storage type");
  EXPECT_EQ(library.GetDefaultTempStoreMemLimit(), 100);
  // Choosing the store resets the limit, even if the store stays the same, whereas the refused
  // choice above left the 100 alone. The limit therefore has to be set last.
  library.SetDefaultTempStore(TempStore::Memory);
  EXPECT_EQ(library.GetDefaultTempStoreMemLimit(), 0);

  EXPECT_EQ(CLibrary::GetResourceDirectory(), CLibrary::GetInstallLocation() + u"Resources/");
}

TEST(Library, WorkingSpacesTakeProfilesOfTheirFamily) {
  CLibrary library;
  // Expected for a profile of another family, a file that is no profile and an enumerator that
  // does not exist. An empty name and a directory fail earlier, with messages of their own.
  constexpr char kRefused[] = "An error occurred during setting the Working Space.";
  WString const resources = CLibrary::GetResourceDirectory(), profiles = resources + u"Color/Profiles/";
  std::pair<std::function<void()>, char const*> const cases[] = {
      {[&] { library.ChangeWorkingSpaceRGB(ColorProfile::AS98); }, "none"},
      {[&] { library.ChangeWorkingSpaceRGB(profiles + u"aRGB.icc"); }, "none"},
      {[&] { library.ChangeWorkingSpaceCMYK(profiles + u"zqv9.icc"); }, "none"},
      {[&] { library.ChangeWorkingSpaceGray(ColorProfile::DG20); }, "none"},
      {[&] { library.ChangeWorkingSpaceRGB(ColorProfile::LD50); }, kRefused},
      {[&] { library.ChangeWorkingSpaceCMYK(profiles + u"GG22.icc"); }, kRefused},
      {[&] { library.ChangeWorkingSpaceGray(resources + u"Unicode/glyphlist.txt"); }, kRefused},
      {[&] { library.ChangeWorkingSpaceGray(ColorProfile(27)); }, kRefused},
      {[&] { library.ChangeWorkingSpaceRGB(ColorProfile()); }, "empty file name"},
      {[&] { library.ChangeWorkingSpaceRGB(profiles); }, "The profile could not be loaded from the specified path.\n"},
  };
  for (size_t i = 0; i < std::size(cases); ++i) EXPECT_EQ(ErrorOf(cases[i].first), cases[i].second) << i;
}
