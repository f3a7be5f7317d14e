/*
 * Reads the table of test files and hands the files out to threads. CorpusFiles turns the rows of
 * files.tsv into entries with full paths and keeps those of PDF files. ForEachFile lets its
 * threads draw indices from one shared counter until none is left.
 */
#include "tests/engine/corpus.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "tests/engine/save_support.h"
#include "tests/engine/support.h"

std::string CorpusFile::Name() const { return std::filesystem::path(path).filename(); }

std::vector<CorpusFile> CorpusFiles() {
  std::vector<CorpusFile> files;
  std::ifstream table(CORPUS "/files.tsv");
  for (std::string line, field; std::getline(table, line);) {
    std::istringstream fields(line);
    CorpusFile file;
    // Columns two and three go to the same string, which is only a place to drop them.
    for (std::string* column : {&file.path, &field, &field, &file.pages, &file.password}) {
      std::getline(fields, *column, '\t');
    }
    file.path = CORPUS "/" + file.path;
    if (std::filesystem::path(file.path).extension() == ".pdf") files.push_back(file);
  }
  if (!kIsSanitized) return files;
  // The first word of its name says what kind a file is.
  auto const kindOf = [](CorpusFile const& file) { return file.Name().substr(0, file.Name().find('-')); };
  // Only neighbours are compared, so the table has to keep files of one kind together; the first
  // of them stays.
  files.erase(std::unique(files.begin(), files.end(),
                          [&](CorpusFile const& a, CorpusFile const& b) { return kindOf(a) == kindOf(b); }),
              files.end());
  return files;
}

void ForEachFile(std::vector<CorpusFile> const& files,
                 std::function<void(size_t index, std::string const& target)> const& procedure) {
  Folder const folder;
  std::atomic<size_t> next{0};
  // Declared last and so destroyed first, while the folder and the counter that the threads refer
  // to still exist.
  std::deque<SmallThread> threads;
  for (unsigned i = 0; i < std::max(2u, std::thread::hardware_concurrency()); i++) {
    threads.emplace_back([&, i] {
      std::string const target = folder / (std::to_string(i) + ".pdf").c_str();
      for (size_t index; (index = next++) < files.size();) procedure(index, target);
    });
  }
}
