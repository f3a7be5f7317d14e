// Whole programs against others that do the same with the same file, in turn. Another comparison is one more row in
// kComparisons, another file one more kSample.
//
// Time is that of the processors, in the program and all that it starts: the least of several runs, since others may be
// busy, too. `ratio` is our time by that of the fastest other one, `MB` and `others_MB` are the memory. A large file
// counts beyond what a program takes for one page.
#include <benchmark/benchmark.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

// Registers one benchmark for each pair of comparison and sample, and three for each growth row,
// while the program starts. Compare fetches or makes the sample, checks that all programs achieve
// the same, and only then measures them in turn. Every command runs as a child process in the one
// workshop folder, which is emptied before each run, so no two may run at once. Finished samples
// are kept beside it for later runs. The children inherit this environment, including the search
// paths set at registration.
extern char** environ;

namespace {

namespace fs = std::filesystem;

// Each command runs in a folder of its own, where `file.pdf` is the sample. Our programs are found by their names.

struct Sample {
  // Also names the kept file, so samples with equal names share one. A changed recipe takes effect
  // only after that file is deleted.
  char const* name;
  // Gets wrapped in double quotes for a shell, so it must contain none itself; single quotes are
  // fine.
  char const* make;  // writes file.pdf, once for all
  // If set, the time for the one-page sample is subtracted, which leaves the work that grows with
  // the file.
  bool isLarge = true;
};
// Serves as the base for the large samples, too. It is not large itself, or its own time would be
// subtracted from it.
Sample const kPage{"1 page", "make_pages 1 file.pdf", false};
Sample const k2000Pages{"2000 pages", "make_pages 2000 file.pdf"};
Sample const k20000Pages{"20000 pages", "make_pages 20000 file.pdf"};
// 3,700 pages with links, bookmarks and embedded fonts.
Sample const kManual{"manual",
                     "apt-get download -qq r-doc-pdf && dpkg-deb --fsys-tarfile r-doc-pdf*.deb | "
                     "tar -xO ./usr/share/R/doc/manual/fullrefman.pdf >file.pdf"};
// 1,158 pages with colored links and large figures.
Sample const kColoredBook{"colored book",
                          "apt-get download -qq octave-doc && dpkg-deb --fsys-tarfile octave-doc*.deb | "
                          "tar -xO ./usr/share/doc/octave/octave.pdf >file.pdf"};
// 200 pages of text and code.
Sample const kBook{"book",
                   "apt-get download -qq r-doc-pdf && dpkg-deb --fsys-tarfile r-doc-pdf*.deb | "
                   "tar -xO ./usr/share/R/doc/manual/R-exts.pdf >file.pdf"};
// Equal in name and recipe to kBook, so both use the same kept file and differ only in how the
// time is counted.
Sample const kWholeBook{"book", kBook.make, false};  // the time that programs take to start counts, too
// The folder macros are string literals, joined when compiling. Single quotes let their paths
// contain spaces.
Sample const kForm{"form", "cp '" CORPUS "/form-fields-pdf-lib.pdf' file.pdf", false};

// 100 pages of text, scanned black and white at 300 dpi.
Sample const kScan{"scan",
                   "apt-get download -qq r-doc-pdf && dpkg-deb --fsys-tarfile r-doc-pdf*.deb | "
                   "tar -xO ./usr/share/R/doc/manual/fullrefman.pdf >manual.pdf && "
                   "pdftoppm -r 300 -mono -l 100 -tiff manual.pdf page && "
                   "tiffcp -c g4 page-*.tif pages.tif && pictures put pages.tif file.pdf"};
// A photograph of 54 million pixels.
Sample const kPhoto{"photo", "pictures put '" CORPUS
                             "/jpeg-photo-orientation-3.jpg' small.pdf && "
                             "pdftoppm -scale-to-x 9000 -scale-to-y 6000 -jpeg -jpegopt quality=98 small.pdf photo && "
                             "mv photo-*.jpg file.pdf"};
// A real document, whereas the file.pdf of kPhoto is a bare JPEG file under that name.
Sample const kPhotoPage{"photo on a page", "pictures put '" CORPUS "/jpeg-photo-orientation-3.jpg' file.pdf"};
Sample const kAnnotations{"20000 annotations", "make_pages annotations file.pdf"};
Sample const kPaths{"1000000 path segments", "make_pages paths file.pdf"};
Sample const kLongText{"2 MB text", "make_pages text file.pdf"};

struct Comparison {
  char const* name;
  // Is run through exec, which takes a single program: several steps need a sh -c '...' around
  // them, as some rows of the others show.
  char const* ours;
  std::vector<char const*> theirs;
  std::vector<Sample> samples;
  // Runs in the folder that the command leaves behind. It must succeed and print something, or the
  // comparison is skipped.
  char const* look;  // prints what must be the same after all of them. What they print themselves is in `output`
};
// The text of the first 500 pages keeps the check short; the number of pages covers the rest.
constexpr char kText[] = "pdftotext -l 500 copy.pdf - && qpdf --show-npages copy.pdf";
Comparison const kComparisons[] = {
    {"CountPages",
     "document count file.pdf",
     {"qpdf --show-npages file.pdf", "mutool show file.pdf trailer/Root/Pages/Count"},
     {k20000Pages, kManual},
     "cat output"},
    {"Save",
     "document save file.pdf copy.pdf uncompressed",
     {"qpdf --object-streams=disable file.pdf copy.pdf", "mutool clean file.pdf copy.pdf"},
     {k20000Pages, kManual, kForm},
     kText},
    {"SaveCompressed",
     "document save file.pdf copy.pdf compressed",
     {"qpdf --object-streams=generate file.pdf copy.pdf"},
     {k20000Pages, kManual},
     kText},
    {"SaveLinearized",
     "document save file.pdf copy.pdf linearized",
     {"qpdf --linearize file.pdf copy.pdf"},
     {k20000Pages, kManual},
     kText},
    {"AppendAChange",
     "document append file.pdf",
     {"mutool run '" SOURCE_DIR "/append.js' file.pdf"},
     {k20000Pages, kManual, kForm},
     "pdftotext -l 500 file.pdf - && mutool show file.pdf trailer/Root/PageMode"},
    {"InsertAPage",
     "document insert file.pdf copy.pdf",
     {"qpdf file.pdf --pages . 1 . 1-z -- copy.pdf"},
     {kPage, k2000Pages, kManual},
     kText},
    {"Text",
     "words file.pdf",
     {"pdftotext file.pdf -", "mutool draw -q -F txt file.pdf"},
     {k2000Pages, kManual},
     "tr -cd a-m <output | head -c 1000"},
    {"Split",
     "document split file.pdf copy",
     {"qpdf --split-pages file.pdf copy-%d.pdf"},
     {k2000Pages, kManual},
     "ls copy-* | wc -l; for page in $(ls copy-* | sort -V | tail); do pdftotext $page -; done"},
    {"TakeImages",
     "pictures split file.pdf copy",
     {"pdfimages -tiff file.pdf copy"},
     {kScan},
     "ls copy-* | wc -l; tiff2rgba -c none copy-042.tif plain && head -c 30000000 plain | cksum"},
    {"MakeTiff",
     "pictures join file.pdf copy.tif",
     {"sh -c 'pdfimages -tiff file.pdf copy && tiffcp -c lzw copy-*.tif copy.tif'"},
     {kScan},
     "tiffinfo copy.tif | grep -c Width; tiffcp -c none copy.tif,42 plain && tiff2rgba -c none plain rgba && "
     "head -c 30000000 rgba | cksum"},
    {"TakeJpeg",
     "pictures put file.pdf copy",
     {"cp file.pdf copy"},
     {kPhoto},
     "pdfimages -j copy image && cksum <image-000.jpg || cksum <copy"},
    {"ReadContent",
     "content characters file.pdf",
     {"mutool draw -q -F txt file.pdf"},
     {kPaths, kLongText},
     "grep -x '[0-9][0-9]*' output || tr -d '[:space:]' <output | wc -m"},
    {"DrawAPage",
     "draw file.pdf copy.ppm 1 150",
     {"mutool draw -q -r 150 -o copy.ppm file.pdf 1",
      "sh -c 'pdftoppm -r 150 -l 1 file.pdf page && mv page*.ppm copy.ppm'"},
     {kPage, kForm, kLongText, kScan, kPhotoPage},
     "head -c 2 copy.ppm"},
    {"DrawAllPages",
     "pictures pixels file.pdf -",
     {"mutool draw -q -F pnm -o /dev/null file.pdf"},
     {kBook},
     "wc -c <output"},  // complaints; whoever fails is out anyway
    {"DrawPngFiles",
     "pictures png file.pdf copy",
     {"mutool draw -q -o copy-%04d.png file.pdf"},
     {kBook},
     "ls copy-*.png | wc -l"},
    {"DrawJpegFiles",
     "pictures jpeg file.pdf copy",
     {"pdftoppm -r 72 -jpeg file.pdf copy"},
     {kBook},
     "ls copy-*.jpg | wc -l"},
    {"DrawAnnotations",
     "draw file.pdf copy.ppm 1 150",
     {"mutool draw -q -r 150 -o copy.ppm file.pdf 1"},
     {kAnnotations},
     "head -c 2 copy.ppm"},
    {"Optimize",
     "document optimize file.pdf copy.pdf",
     {"qpdf --object-streams=generate --recompress-flate --compression-level=9 file.pdf copy.pdf"},
     {kManual, kColoredBook},
     kText},
    {"TextFromCSharp",
     "mono '" PROGRAMS_DIR "/work.exe' text file.pdf",
     {"mutool draw -q -F txt file.pdf"},
     {kManual},
     "tr -cd a-m <output | head -c 1000"},
    {"EditPagesFromCSharp",
     "mono '" PROGRAMS_DIR "/work.exe' edit file.pdf copy.pdf",
     {"mutool clean -s file.pdf copy.pdf"},
     {kManual},
     "qpdf --show-npages copy.pdf"},
    {"DrawLargePagesFromCSharp",
     "mono '" PROGRAMS_DIR "/work.exe' draw file.pdf 600 101 104",
     {"mutool draw -q -r 600 -F pnm -o /dev/null file.pdf 101-104"},
     {kWholeBook},
     "wc -c <output"},
    {"DrawSmallPagesFromCSharp",
     "mono '" PROGRAMS_DIR "/work.exe' draw file.pdf 72 101 120",
     {"mutool draw -q -r 72 -F pnm -o /dev/null file.pdf 101-120"},
     {kWholeBook},
     "wc -c <output"},
};

// What must not take longer than the work asks: done once, twice and four times. Setting it up takes a part of it.
struct Growth {
  char const* name;
  char const* command;  // the amount of work follows
  // Four times this must still be bearable: 4000 runs as 4000, 8000 and 16000. Time that doubles
  // with each step is in proportion to the work; time that quadruples is not.
  int amount;
};
constexpr Growth kGrowths[] = {
    {"SegmentsByIndex", "mono '" PROGRAMS_DIR "/work.exe' segments", 4000},
    {"LayersByIndex", "mono '" PROGRAMS_DIR "/work.exe' layers", 2000},
    {"AttachmentsByIndex", "mono '" PROGRAMS_DIR "/work.exe' attachments", 1000},
    {"FlattenAreas", "mono '" PROGRAMS_DIR "/work.exe' areas", 10},
    {"TurnOrder", "mono '" PROGRAMS_DIR "/work.exe' order", 5000},
    {"RedactPageByPage", "mono '" PROGRAMS_DIR "/work.exe' redactions", 100},
    {"RedactWords", "mono '" PROGRAMS_DIR "/work.exe' words", 5000},
    {"ArchiveForms", "mono '" PROGRAMS_DIR "/work.exe' forms", 1000},
};

// ---- Running programs -----------------------------------------------------------------------------------------------

std::string const kFolder = PROGRAMS_DIR "/comparisons";

// Starts out huge, so that the first measurement always replaces it when the least is taken.
struct Cost {
  double seconds = 1e9;
  double megabytes = 1e9;
};

// The folder that one command runs in.
class Workshop {
 public:
  // Wipes what the last command left, so each one starts with the sample alone. A second workshop
  // empties the folder of the first; use one at a time.
  explicit Workshop(std::string const& sample = "") {
    fs::remove_all(folder_);
    fs::create_directories(folder_);
    // A copy, because some commands change file.pdf in place, and the kept sample must stay as it
    // is.
    if (!sample.empty()) fs::copy_file(sample, folder_ + "/file.pdf");
  }

  // Keeps the least of each cost. False when the command fails.
  bool Run(std::string const& command, Cost& least) const {
    // With exec the shell turns into the program, so no shell stays behind as its parent and the
    // usage is read from the program's own process.
    std::string const line = "cd '" + folder_ + "' && exec " + command + " >output";
    char const* const arguments[] = {"sh", "-c", line.c_str(), nullptr};
    pid_t process;
    if (posix_spawn(&process, "/bin/sh", nullptr, nullptr, const_cast<char**>(arguments), environ)) return false;
    int status;
    rusage usage;  // with that of the programs for which it has waited
    // Answers the usage of this one child, where getrusage would add up all children so far.
    wait4(process, &status, 0, &usage);
    auto const seconds = [](timeval const& time) { return static_cast<double>(time.tv_sec) + time.tv_usec * 1e-6; };
    least.seconds = std::min(least.seconds, seconds(usage.ru_utime) + seconds(usage.ru_stime));
    // Linux counts in KiB here. With children, it is the largest single process, not their sum.
    least.megabytes = std::min(least.megabytes, static_cast<double>(usage.ru_maxrss) / 1024);
    // Zero only for exit code 0; an end by a signal leaves a nonzero status, too.
    return !status;
  }

  std::string See(std::string const& look) const {
    // The braces send the output of all steps to the file, not just that of the last one.
    std::string const line = "cd '" + folder_ + "' && { " + look + "; } >seen";
    if (std::system(line.c_str())) return "";
    std::ifstream seen(folder_ + "/seen");
    return std::string(std::istreambuf_iterator<char>(seen), {});
  }

  // Empty when it cannot be had.
  static std::string Find(Sample const& sample) {
    std::string const file = kFolder + "/" + sample.name + ".pdf";
    Cost cost;
    // Made in the workshop and moved only after success, so a download that breaks off is not
    // taken for a sample later. The temporary workshop has no destructor that clears the folder,
    // so the file is still there for the rename.
    if (!fs::exists(file) && Workshop().Run("sh -c \"" + std::string(sample.make) + "\"", cost)) {
      fs::rename(folder_ + "/file.pdf", file);
    }
    return fs::exists(file) ? file : "";
  }

 private:
  static inline std::string const folder_ = kFolder + "/workshop";
};

// ---- Comparing ------------------------------------------------------------------------------------------------------

struct Program {
  std::string command;
  Cost onSample = {}, onPage = {};
};

// Nothing is gained by doing something else faster.
std::string FindDifference(Comparison const& comparison, std::vector<Program> const& programs,
                           std::string const& sample) {
  std::string expected;
  for (Program const& program : programs) {
    // A fresh folder for each program, so that nobody's result is mistaken for that of the one
    // before.
    Workshop const workshop(sample);
    // Thrown away: these runs only check, and the measuring starts anew.
    Cost cost;
    if (!workshop.Run(program.command, cost)) return "it fails: " + program.command;
    std::string const seen = workshop.See(comparison.look);
    // Two empty results would be equal, so emptiness has to count as a failure of its own.
    if (seen.empty()) return "there is nothing to see after " + program.command;
    if (expected.empty()) expected = seen;
    if (seen != expected) return "it does something else: " + program.command;
  }
  return "";
}

void Compare(benchmark::State& state, Comparison const& comparison, Sample const& sample) {
  // Both come before any measuring, because making a sample empties the workshop. The single page
  // is required even for samples that are not large.
  std::string const file = Workshop::Find(sample), page = Workshop::Find(kPage);
  if (file.empty() || page.empty()) return state.SkipWithError("there is no such file");
  // Ours must be first: the times and counters below take programs[0] for ours and the rest for
  // the others.
  std::vector<Program> programs{{comparison.ours}};
  for (char const* const command : comparison.theirs) programs.push_back({command});
  std::string const difference = FindDifference(comparison, programs, file);
  if (!difference.empty()) return state.SkipWithError(difference.c_str());

  auto const seconds = [&](Program const& program) {
    // A sample that takes 2.5 s, with 0.1 s for one page, counts 2.4 s. The lower bound keeps the
    // result positive when noise makes the page as slow as the sample, since the ratio divides by
    // it.
    return std::max(1e-6, program.onSample.seconds - (sample.isLarge ? program.onPage.seconds : 0));
  };
  for (auto _ : state) {
    // Five rounds with all programs in turn, rather than five runs of one after another, so that a
    // busy spell of the machine does not hit just one of them.
    for (int run = 0; run < 5; run++) {
      for (Program& program : programs) {
        Workshop(file).Run(program.command, program.onSample);
        if (sample.isLarge) Workshop(page).Run(program.command, program.onPage);
      }
    }
    // The least processor time over the five rounds, not the time that the loop took.
    state.SetIterationTime(seconds(programs[0]));
  }
  Cost others;
  // Time and memory are taken separately and may come from different programs: 2 s with 50 MB and
  // 3 s with 20 MB give 2 s and 20 MB.
  for (size_t i = 1; i < programs.size(); i++) {
    others.seconds = std::min(others.seconds, seconds(programs[i]));
    others.megabytes = std::min(others.megabytes, programs[i].onSample.megabytes);
  }
  // Below 1 when ours is faster: 1.2 s against 2.4 s gives 0.5. The memory counters are those of
  // the sample, with nothing subtracted for a page.
  state.counters["ratio"] = seconds(programs[0]) / others.seconds;
  state.counters["MB"] = programs[0].onSample.megabytes;
  state.counters["others_MB"] = others.megabytes;
}

void Grow(benchmark::State& state, std::string const& command) {
  Cost least;
  for (auto _ : state) {
    for (int run = 0; run < 3; run++) {
      // These commands need no sample and start in an empty folder.
      if (!Workshop().Run(command, least)) return state.SkipWithError("it fails");
    }
    state.SetIterationTime(least.seconds);
  }
  state.counters["MB"] = least.megabytes;
}

// Its initializer does the registering before main begins. It has to stay below the tables:
// variables of one file are initialized in order, and the comparisons hold vectors that are filled
// only at run time.
bool const registered = [] {
  setenv("MONO_PATH", PROGRAMS_DIR, true);
  // Our folder goes first, so our programs are found before others of the same name.
  setenv("PATH", (PROGRAMS_DIR ":" + std::string(std::getenv("PATH"))).c_str(), true);
  for (Comparison const& comparison : kComparisons) {
    for (Sample const& sample : comparison.samples) {
      std::string const name = std::string(comparison.name) + "/" + sample.name;
      benchmark::RegisterBenchmark(name.c_str(), Compare, comparison, sample)
          ->UseManualTime()
          ->Unit(benchmark::kMillisecond)
          ->Iterations(1);
    }
  }
  for (Growth const& growth : kGrowths) {
    for (int times : {1, 2, 4}) {
      std::string const amount = std::to_string(growth.amount * times);
      // Gives names such as SegmentsByIndex/8000 and appends the same amount to the command. The
      // inner parentheses make a string first, as two character pointers cannot be added.
      benchmark::RegisterBenchmark((growth.name + ("/" + amount)).c_str(), Grow, growth.command + (" " + amount))
          ->UseManualTime()
          ->Unit(benchmark::kMillisecond)
          ->Iterations(1);
    }
  }
  return true;
}();

}  // namespace
