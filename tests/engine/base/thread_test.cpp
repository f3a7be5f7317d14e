#include "engine/base/thread.h"

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <set>
#include <stdexcept>
#include <thread>

#include "engine/api/brio_support.h"
#include "engine/api/core.h"
#include "engine/api/hx_extra.h"
#include "engine/api/quillery.h"
#include "engine/base/atom.h"
#include "engine/base/cancel.h"
#include "engine/base/file.h"
#include "engine/base/tables.h"
#include "engine/base/workers.h"
#include "tests/corpus.h"
#include "tests/engine/support.h"
#include "tests/failing_memory.h"

namespace {

std::atomic<int> alive{0};

struct Counted : ThreadPart {
  Counted() { alive++; }
  ~Counted() override { alive--; }
};

TEST(Threads, AThousandEndWithoutTerminating) {
  for (int round = 0; round < 40; round++) {
    std::thread threads[25];
    for (std::thread& thread : threads) {
      thread = std::thread([round] {
        if (round % 5 == 0) return;  // never starts
        ASSERT_EQ(0, StartEngine());
        Part<Counted>();
        SetTemporaryFileSystem(MemoryFileSystem());
        MakeTemporaryFile()->Write(0, "bytes", 5);
        Core::PushErrorHandler(nullptr, [] {});
        if (round % 5 == 1) StartEngine();
        if (round % 5 == 2) Quillery::EndThread();
      });
    }
    for (std::thread& thread : threads) thread.join();
  }
  EXPECT_EQ(0, alive);
}

// Callers clean up with keys of their own, before the engine's or after it, and call the engine as they do.
struct LateCaller {
  pthread_key_t key;
  int rounds = 0;
  CoreTextHandle text = nullptr;
  bool wasStarted = false;
};

TEST(Threads, CallersMayCleanUpWhileTheThreadExits) {
  for (bool const keyIsOlder : {true, false}) {
    LateCaller caller;
    auto const makeKey = [&] {
      pthread_key_create(&caller.key, [](void* value) {
        auto& late = *static_cast<LateCaller*>(value);
        if (++late.rounds < 2) {
          pthread_setspecific(late.key, value);
          return;
        }
        late.wasStarted = IsThreadStarted() && Core::MakeAtom("late") != Atom::None;
        HXExtra::DestroyText(late.text);
      });
    };
    if (keyIsOlder) makeKey();
    std::thread([&] {
      ASSERT_EQ(0, StartEngine());
      if (!keyIsOlder) makeKey();
      caller.text = HXExtra::CreateText();
      pthread_setspecific(caller.key, &caller);
    }).join();
    EXPECT_TRUE(caller.wasStarted);
    pthread_key_delete(caller.key);
  }
}

std::string ended;

struct Older : ThreadPart {
  ~Older() override { ended += "older "; }
};

struct Newer : ThreadPart {
  Newer() { Part<Older>(); }
  ~Newer() override {
    Part<Newer>();  // itself, still
    Part<Older>();
    ended += "newer ";
  }
};

TEST(Threads, PartsEndNewestFirst) {
  std::thread([] {
    ASSERT_EQ(0, StartEngine());
    Part<Newer>();
    ASSERT_EQ(0, StartEngine());
    EXPECT_EQ("newer older ", ended);
    EXPECT_THROW(
        {
          EndThread();
          Part<Newer>();
        },
        std::runtime_error);
  }).join();
}

TEST(Threads, ShareOneLimitOfWork) {
  WorkLimit limit(10'000'000);
  CancelScope const scope(nullptr, &limit);
  auto const work = [](int) {
    for (int i = 0; i < 1000; i++) EndIfCancelled(100);
  };
  EXPECT_TRUE(ShareWork(50, work, nullptr));
  EXPECT_FAILS(MemoryLimit, ShareWork(100, work, nullptr));
}

// In a copy of this process, which has none yet.
TEST(Threads, HearSignalsWhileTheyStartOthers) {
  if (kIsSanitized) GTEST_SKIP() << "some sanitizers let no copy start threads";
  EXPECT_EQ("done", OutcomeWithin(size_t{1} << 40, [] {
              std::set<std::thread::id> threads;
              std::mutex mutex;
              auto const work = [&](int) {
                std::this_thread::sleep_for(std::chrono::milliseconds(2));
                std::lock_guard const lock(mutex);
                threads.insert(std::this_thread::get_id());
              };
              if (TakesMemoryUnheard([&] { ShareWork(50, work); })) throw std::runtime_error("it is deaf");
              if (threads.size() < 2 && std::thread::hardware_concurrency() > 1) throw std::runtime_error("no others");
            }));
}

TEST(Threads, StartNeedsItsResources) {
  std::thread([] {
    EXPECT_EQ(static_cast<int32_t>(EngineError::ResourcesMissing), StartEngine("/nowhere"));
    EXPECT_FALSE(IsThreadStarted());
  }).join();
}

TEST(Tables, AreOfferedByVersion) {
  Atom const qor = MakeAtom("Qor");
  EXPECT_EQ(TableOf(Table::Qor), Core::GetTable(qor, 0x60000));
  EXPECT_EQ(TableOf(Table::Qor), Core::GetTable(qor, 0x50001));
  EXPECT_EQ(nullptr, Core::GetTable(qor, 0x60001));
  EXPECT_EQ(nullptr, Core::GetTable(MakeAtom("None"), 1));
  EXPECT_EQ(0x60000u, BrioSupport::GetTableVersion(TableOf(Table::Qor)));
  EXPECT_EQ(0xFFFFFFFFu, BrioSupport::GetTableVersion(&qor));
}

}  // namespace
