// Whole programs against others that do the same with the same file, in turn. A large file counts beyond what a program
// takes for one page. `ratio` is our time by that of the fastest other one, `MB` and `others_MB` are the memory.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

extern char** environ;

namespace {

struct Cost {
  double seconds = 1e9;
  double megabytes = 1e9;
};

struct Comparison {
  char const* name;
  int pages;
  char const* ours;  // FILE and COPY stand for files, FILE for one that may be changed
  char const* theirs[2];
};

constexpr Comparison kComparisons[] = {
    {"OpenAndCountPages/20000",
     20000,
     "objects count FILE",
     {"qpdf --show-npages FILE", "mutool show FILE trailer/Root/Pages/Count"}},
    {"WriteAnew/20000",
     20000,
     "objects write FILE COPY",
     {"qpdf --object-streams=disable FILE COPY", "mutool clean FILE COPY"}},
    {"WriteAnewWithObjectStreams/20000",
     20000,
     "objects write FILE COPY packed",
     {"qpdf --object-streams=generate FILE COPY"}},
    {"Linearize/20000", 20000, "objects write FILE COPY linearized", {"qpdf --linearize FILE COPY"}},
    {"AppendAChange/20000", 20000, "objects append FILE", {"mutool run '" PROGRAMS_DIR "/append.js' FILE"}},
    {"OpenInsertAPageSave/1", 1, "insert_page FILE COPY", {"qpdf FILE --pages . 1 . 1-z -- COPY"}},
    {"OpenInsertAPageSave/2000", 2000, "insert_page FILE COPY", {"qpdf FILE --pages . 1 . 1-z -- COPY"}},
};

std::string Fill(std::string command, std::string const& file) {
  for (auto const& [name, value] : {std::pair("FILE", file), std::pair("COPY", file + ".copy")}) {
    size_t const at = command.find(name);
    if (at != std::string::npos) command.replace(at, 4, "'" + value + "'");
  }
  return command;
}

// Keeps the least of each. False when the command fails.
bool Run(std::string const& command, std::string const& original, Cost& least) {
  std::string const file = original + ".file", full = "exec " + Fill(command, file) + " >/dev/null";
  std::filesystem::copy_file(original, file, std::filesystem::copy_options::overwrite_existing);
  char const* const arguments[] = {"sh", "-c", full.c_str(), nullptr};
  auto const start = std::chrono::steady_clock::now();
  pid_t process;
  if (posix_spawn(&process, "/bin/sh", nullptr, nullptr, const_cast<char**>(arguments), environ)) return false;
  int status;
  rusage usage;
  wait4(process, &status, 0, &usage);
  std::chrono::duration<double> const time = std::chrono::steady_clock::now() - start;
  least.seconds = std::min(least.seconds, time.count());
  least.megabytes = std::min(least.megabytes, static_cast<double>(usage.ru_maxrss) / 1024);
  return !status;
}

std::string MakeFile(int pages) {
  std::string const file = PROGRAMS_DIR "/pages" + std::to_string(pages) + ".pdf";
  bool const isMade =
      !std::system(("'" PROGRAMS_DIR "'/make_pages " + std::to_string(pages) + " '" + file + "'").c_str());
  return isMade ? file : "";
}

void Compare(benchmark::State& state, Comparison const& comparison) {
  std::ofstream(PROGRAMS_DIR "/append.js") << "var file = new PDFDocument(scriptArgs[0]);\n"
                                              "file.getTrailer().Root.Changed = true;\n"
                                              "file.save(scriptArgs[0], 'incremental');\n";
  std::string const large = MakeFile(comparison.pages), small = MakeFile(1);
  if (large.empty() || small.empty()) return state.SkipWithError("no file to work on");

  struct Program {
    std::string command;
    Cost onLarge = {}, onSmall = {};
  };
  std::vector<Program> programs{{"'" PROGRAMS_DIR "'/" + std::string(comparison.ours)}};
  for (char const* const command : comparison.theirs) {
    if (command) programs.push_back({command});
  }
  bool const isLarge = comparison.pages > 1;
  auto const seconds = [&](Program const& program) {
    return std::max(1e-6, program.onLarge.seconds - (isLarge ? program.onSmall.seconds : 0));
  };
  for (auto _ : state) {
    for (Program& program : programs) {
      bool const isDone =
          Run(program.command, large, program.onLarge) && (!isLarge || Run(program.command, small, program.onSmall));
      if (!isDone) return state.SkipWithError(("it fails: " + program.command).c_str());
    }
    state.SetIterationTime(seconds(programs[0]));
  }
  Cost others;
  for (size_t i = 1; i < programs.size(); i++) {
    others.seconds = std::min(others.seconds, seconds(programs[i]));
    others.megabytes = std::min(others.megabytes, programs[i].onLarge.megabytes);
  }
  state.counters["ratio"] = seconds(programs[0]) / others.seconds;
  state.counters["MB"] = programs[0].onLarge.megabytes;
  state.counters["others_MB"] = others.megabytes;
}

bool const registered = [] {
  for (Comparison const& comparison : kComparisons) {
    benchmark::RegisterBenchmark(comparison.name, Compare, comparison)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond)
        ->Iterations(5);
  }
  return true;
}();

}  // namespace
