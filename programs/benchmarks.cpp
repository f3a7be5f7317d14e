// What the object model adds to the work that is done in it.
#include <benchmark/benchmark.h>

#include <thread>

#include "engine/api/brio_support.h"
#include "framework/core_errors.h"
#include "framework/handles.h"
#include "framework/library.h"

namespace {

struct ThingImpl : Disposable {
  explicit ThingImpl(Container const& owner) : Disposable(owner) {}
  void Release() override {}
  int32_t GetNumber() const { return 1; }
};

struct CThing : HasImplementation<ThingImpl> {
  explicit CThing(Container const& owner) : HasImplementation(owner) {}
  int32_t GetNumber() const { return implementation_->GetNumber(); }
};

void GuardedCall(benchmark::State& state) {
  CLibrary const library;
  for (auto _ : state) CoreErrorHandlerScope const call;
}
BENCHMARK(GuardedCall);

void CallOfTheEngine(benchmark::State& state) {
  CLibrary const library;
  for (auto _ : state) benchmark::DoNotOptimize(BrioSupport::DoubleToFixed(1.5));
}
BENCHMARK(CallOfTheEngine);

void UseOfAnObject(benchmark::State& state) {
  CLibrary const library;
  CThing const thing(CurrentLibrary());
  for (auto _ : state) benchmark::DoNotOptimize(thing.GetNumber());
}
BENCHMARK(UseOfAnObject);

void LifeOfAnObject(benchmark::State& state) {
  CLibrary const library;
  for (auto _ : state) CThing const thing(CurrentLibrary());
}
BENCHMARK(LifeOfAnObject);

void LifeOfALibrary(benchmark::State& state) {
  for (auto _ : state) CLibrary const library;
}
BENCHMARK(LifeOfALibrary);

void LifeOfAThread(benchmark::State& state) {
  for (auto _ : state) std::thread([] {}).join();
}
BENCHMARK(LifeOfAThread)->UseRealTime();

void LifeOfAThreadWithALibrary(benchmark::State& state) {
  for (auto _ : state) std::thread([] { CLibrary const library; }).join();
}
BENCHMARK(LifeOfAThreadWithALibrary)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
