// Draws every page of many files with `draw` and with others, each in a process of its own, and tells who is sooner:
//   compare_drawing [--cores N] [--times N] [--dpi N] [--above PERCENT] LIST [NAME …]
// LIST is a table of PDF files beside it: name, source, licence, pages, password; NAMEs choose some of them. What a
// program takes for a blank page counts for nothing. Prints the pages on which we take more than so much (100 %) of the
// fastest other one's time, worst first, and what we take of it in the median.
#include <fcntl.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <numeric>
#include <sstream>
#include <string>
#include <vector>

namespace {

// {nowhere} is a picture that keeps nothing. {password} stands behind an option that is left out with it where a file
// has none.
char const* const kPrograms[] = {
    PROGRAMS_DIR "/draw {file} {nowhere} {page} {dpi} {password}",
    "mutool draw -q -r {dpi} -F ppm -o /dev/null -p {password} {file} {page}",
    "pdftoppm -r {dpi} -f {page} -l {page} -upw {password} {file}",
    "pdftocairo -png -singlefile -r {dpi} -f {page} -l {page} -upw {password} {file} -",
};
constexpr size_t kCount = std::size(kPrograms);
constexpr double kNever = 1e9;

// The machine's speed changes while they run, so the slower half of the times counts for nothing.
class Times {
 public:
  void Add(double seconds) { seconds_.insert(std::upper_bound(seconds_.begin(), seconds_.end(), seconds), seconds); }
  double Seconds() const {
    size_t const half = (seconds_.size() + 1) / 2;
    return half ? std::accumulate(seconds_.begin(), seconds_.begin() + half, 0.0) / half : kNever;
  }

 private:
  std::vector<double> seconds_;
};

struct Page {
  std::string file, password;
  int number;
  Times drawn[kCount] = {}, blank[kCount] = {};

  std::string Name() const { return file.substr(file.rfind('/') + 1) + " " + std::to_string(number); }
  double Seconds(size_t program) const { return drawn[program].Seconds() - blank[program].Seconds(); }
  size_t Fastest() const {
    size_t fastest = 1;
    for (size_t k = 2; k < kCount; k++) fastest = Seconds(k) < Seconds(fastest) ? k : fastest;
    return fastest;
  }
  double Ratio() const { return std::max(Seconds(0), 0.0) / std::max(Seconds(Fastest()), 1e-5); }
};

std::vector<std::string> Arguments(std::string const& program, Page const& page, std::string const& folder, int dpi) {
  std::vector<std::string> result;
  std::istringstream words(program);
  for (std::string word; words >> word;) {
    auto const put = [&](char const* name, std::string const& value) {
      size_t const place = word.find(name);
      if (place != std::string::npos) word.replace(place, std::strlen(name), value);
    };
    if (word == "{password}" && page.password.empty()) {
      if (result.back()[0] == '-') result.pop_back();
      continue;
    }
    put("{file}", page.file), put("{nowhere}", folder + "/nowhere.ppm"), put("{page}", std::to_string(page.number));
    put("{dpi}", std::to_string(dpi)), put("{password}", page.password);
    result.push_back(word);
  }
  return result;
}

// On one core, processor time: others may be using it, too.
double SecondsOf(std::vector<std::string> const& arguments, bool isAlone) {
  std::vector<char*> pointers;
  for (std::string const& argument : arguments) pointers.push_back(const_cast<char*>(argument.c_str()));
  pointers.push_back(nullptr);
  auto const start = std::chrono::steady_clock::now();
  pid_t const process = vfork();
  if (!process) {
    rlimit const limit{10, 10};
    setrlimit(RLIMIT_CPU, &limit);
    int const nothing = open("/dev/null", O_WRONLY);
    dup2(nothing, 1), dup2(nothing, 2);
    execvp(pointers[0], pointers.data());
    _exit(127);
  }
  int status;
  rusage usage;
  wait4(process, &status, 0, &usage);
  std::chrono::duration<double> const time = std::chrono::steady_clock::now() - start;
  if (status) return kNever;  // it cannot draw that
  auto const seconds = [](timeval const& value) { return value.tv_sec + value.tv_usec * 1e-6; };
  return isAlone ? seconds(usage.ru_utime) + seconds(usage.ru_stime) : time.count();
}

// Each time a blank page first, as the machine is at that moment. Who is far from the fastest one draws no more.
void Measure(Page& page, Page const& blank, std::string const& folder, int dpi, int times, bool isAlone) {
  constexpr int kForAll = 2;
  constexpr double kTooSlow = 2, kFar = 1.5;
  for (int i = 0; i < times; i++) {
    for (size_t k = 0; k < kCount; k++) {
      double const seconds = page.drawn[k].Seconds();
      if (i && seconds > kTooSlow) continue;
      if (i >= kForAll && k && seconds > kFar * page.drawn[page.Fastest()].Seconds()) continue;
      page.blank[k].Add(SecondsOf(Arguments(kPrograms[k], blank, folder, dpi), isAlone));
      page.drawn[k].Add(SecondsOf(Arguments(kPrograms[k], page, folder, dpi), isAlone));
    }
  }
}

std::vector<Page> PagesOf(std::string const& list, std::vector<std::string> const& names) {
  std::vector<Page> result;
  std::ifstream lines(list);
  std::string const folder = list.substr(0, list.rfind('/') + 1);
  for (std::string line; std::getline(lines, line);) {
    std::vector<std::string> fields;
    std::istringstream parts(line);
    for (std::string field; std::getline(parts, field, '\t');) fields.push_back(field);
    if (fields.size() < 5 || fields[0].find(".pdf") == std::string::npos) continue;
    if (!names.empty() && std::find(names.begin(), names.end(), fields[0]) == names.end()) continue;
    for (int k = 1; k <= std::atoi(fields[3].c_str()); k++) result.push_back(Page{folder + fields[0], fields[4], k});
  }
  return result;
}

void Report(std::vector<Page>& pages, int dpi, int above) {
  std::sort(pages.begin(), pages.end(), [](Page const& a, Page const& b) { return a.Ratio() > b.Ratio(); });
  size_t slower = 0;
  for (Page const& page : pages) {
    slower += page.Ratio() >= 1;
    if (page.Ratio() * 100 < above) continue;
    std::printf("%7.2f  %7.2f ms, %.6s %.2f ms: %s\n", page.Ratio(), page.Seconds(0) * 1000, kPrograms[page.Fastest()],
                page.Seconds(page.Fastest()) * 1000, page.Name().c_str());
  }
  if (pages.empty()) return;
  std::printf("%d dpi: sooner on %zu of %zu pages (%.1f %%), in %.2f of the time in the median\n", dpi,
              pages.size() - slower, pages.size(), 100.0 * (pages.size() - slower) / pages.size(),
              pages[pages.size() / 2].Ratio());
}

void WriteBlank(std::string const& path) {
  std::ofstream(path)
      << "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
         "2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n"
         "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 10 10]>>endobj\n"
         "xref\n0 4\n0000000000 65535 f \n0000000009 00000 n \n0000000052 00000 n \n0000000101 00000 n \n"
         "trailer<</Size 4/Root 1 0 R>>\nstartxref\n162\n%%EOF\n";
}

}  // namespace

int main(int count, char** arguments) {
  int cores = 1, times = 5, dpi = 150, above = 100, at = 1;
  for (; at + 1 < count && !std::strncmp(arguments[at], "--", 2); at += 2) {
    int const value = std::atoi(arguments[at + 1]);
    if (!std::strcmp(arguments[at], "--cores")) cores = value;
    if (!std::strcmp(arguments[at], "--times")) times = value;
    if (!std::strcmp(arguments[at], "--dpi")) dpi = value;
    if (!std::strcmp(arguments[at], "--above")) above = value;
  }
  if (at >= count)
    return std::fprintf(stderr, "compare_drawing [--cores N] [--times N] [--dpi N] [--above PERCENT] LIST [NAME …]\n"),
           2;
  cpu_set_t set;
  CPU_ZERO(&set);
  for (int k = 0; k < cores; k++) CPU_SET(k, &set);
  sched_setaffinity(0, sizeof set, &set);

  char folder[] = "/dev/shm/compare-drawing-XXXXXX";
  if (!mkdtemp(folder) || symlink("/dev/null", (folder + std::string("/nowhere.ppm")).c_str())) return 1;
  Page const blank{std::string(folder) + "/blank.pdf", "", 1};
  WriteBlank(blank.file);
  std::vector<Page> pages = PagesOf(arguments[at], {arguments + at + 1, arguments + count});
  for (Page& page : pages) Measure(page, blank, folder, dpi, times, cores == 1);
  Report(pages, dpi, above);
  std::string const remove = "rm -r '" + std::string(folder) + "'";
  return std::system(remove.c_str());
}
