// Whole programs against others that do the same with the same file, in turn. `ratio` is our time by theirs.
#include <benchmark/benchmark.h>
#include <sys/wait.h>

#include <chrono>
#include <cstdlib>
#include <string>

namespace {

// Seconds; negative when the command fails.
double TimeOf(std::string const& command) {
  auto const start = std::chrono::steady_clock::now();
  int const status = std::system(("exec " + command).c_str());
  std::chrono::duration<double> const time = std::chrono::steady_clock::now() - start;
  return status ? -1 : time.count();
}

struct Comparison {
  char const* name;
  int pages;
  char const* ours;  // FILE and COPY stand for files
  char const* theirs;
};

constexpr Comparison kComparisons[] = {
    {"OpenInsertAPageSave/1", 1, "insert_page FILE COPY", "qpdf FILE --pages . 1 . 1-z -- COPY"},
    {"OpenInsertAPageSave/2000", 2000, "insert_page FILE COPY", "qpdf FILE --pages . 1 . 1-z -- COPY"},
};

std::string Fill(std::string command, std::string const& file) {
  for (auto const& [name, value] : {std::pair("FILE", file), std::pair("COPY", file + ".copy")}) {
    size_t const at = command.find(name);
    if (at != std::string::npos) command.replace(at, 4, value);
  }
  return command;
}

void Compare(benchmark::State& state, Comparison const& comparison) {
  std::string const folder = PROGRAMS_DIR "/";
  std::string const file = folder + "pages" + std::to_string(comparison.pages) + ".pdf";
  if (TimeOf(folder + "make_pages " + std::to_string(comparison.pages) + " " + file) < 0) {
    return state.SkipWithError("no file to work on");
  }
  double ours = 0, theirs = 0;
  for (auto _ : state) {
    double const time = TimeOf(folder + Fill(comparison.ours, file)), other = TimeOf(Fill(comparison.theirs, file));
    if (time < 0 || other < 0) return state.SkipWithError("a program fails");
    state.SetIterationTime(time);
    ours += time;
    theirs += other;
  }
  state.counters["ratio"] = ours / theirs;
}

bool const registered = [] {
  for (Comparison const& comparison : kComparisons) {
    benchmark::RegisterBenchmark(comparison.name, Compare, comparison)->UseManualTime()->Unit(benchmark::kMillisecond);
  }
  return true;
}();

}  // namespace
