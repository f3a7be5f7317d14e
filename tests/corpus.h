// Files of other programs that tests go through: those of tests/corpus, and where they are present, those that cannot
// lie there.
#pragma once

#include <algorithm>
#include <atomic>
#include <deque>
#include <string>
#include <thread>
#include <vector>

struct CorpusFile {
  std::string path, pages, password;  // no pages: nobody can open it

  std::string Name() const;
};

// Builds with sanitizers take ten times as long.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kIsSanitized = true;
#else
constexpr bool kIsSanitized = false;
#endif

std::vector<CorpusFile> CorpusFiles();  // all PDF files, but with sanitizers only one of each kind
std::vector<CorpusFile> CorpusFiles(std::vector<std::string> const& names);  // without ".pdf"; those that are present

// Calls procedure(index, target) for each, on several threads, with the name of a file of the thread's own to write.
template <class Thread, class Procedure>
void ForEachFileOn(std::vector<CorpusFile> const& files, Procedure const& procedure) {
  std::atomic<size_t> next{0};
  std::deque<Thread> threads;  // which end before they are gone
  for (unsigned i = 0; i < std::max(2u, std::thread::hardware_concurrency()); i++) {
    threads.emplace_back([&, target = std::to_string(i) + ".pdf"] {
      for (size_t index; (index = next++) < files.size();) procedure(index, target);
    });
  }
}
