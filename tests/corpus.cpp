/*
 * Reads the tables of two folders once, on the first request, into one map from file name to path,
 * pages and password, and answers both queries from it. One goes through the map in the order of
 * names and thins it out in builds with sanitizers, the other looks up the names it is given. A
 * folder without a table adds nothing.
 */
#include "tests/corpus.h"

#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>

namespace {

// By their names.
std::map<std::string, CorpusFile> const& AllFiles() {
  static std::map<std::string, CorpusFile> const kFiles = [] {
    std::map<std::string, CorpusFile> files;
    for (std::string const folder : {CORPUS "/", MORE_CORPUS "/"}) {
      std::ifstream table(folder + "files.tsv");
      for (std::string line, name, field; std::getline(table, line);) {
        std::istringstream fields(line);
        CorpusFile file;
        // The second and third columns are read only to get past them. Columns that a line lacks
        // leave pages and password empty.
        for (std::string* column : {&name, &field, &field, &file.pages, &file.password}) {
          std::getline(fields, *column, '\t');
        }
        file.path = folder + name;
        // Emplacing keeps the first entry, so a name that both folders have means the file in
        // CORPUS.
        if (std::filesystem::path(name).extension() == ".pdf") files.emplace(name, file);
      }
    }
    return files;
  }();
  return kFiles;
}

}  // namespace

std::string CorpusFile::Name() const { return std::filesystem::path(path).filename(); }

std::vector<CorpusFile> CorpusFiles() {
  std::vector<CorpusFile> files;
  // The first word of its name says what kind a file is.
  auto const kindOf = [](std::string const& name) { return name.substr(0, name.find('-')); };
  for (auto const& [name, file] : AllFiles()) {
    // Names with the same first word are neighbors in the map, so comparing with the last file
    // kept is enough: of form-a.pdf, form-b.pdf and text.pdf, the first and the last stay.
    if (!kIsSanitized || files.empty() || kindOf(name) != kindOf(files.back().Name())) files.push_back(file);
  }
  return files;
}

std::vector<CorpusFile> CorpusFiles(std::vector<std::string> const& names) {
  std::vector<CorpusFile> files;
  for (std::string const& name : names) {
    auto const found = AllFiles().find(name + ".pdf");
    if (found != AllFiles().end()) files.push_back(found->second);
  }
  return files;
}
