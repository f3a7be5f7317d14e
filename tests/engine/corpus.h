// The files of other programs that tests go through, where they are present.
#pragma once

#include <functional>
#include <string>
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

// Calls the procedure for each, on several threads with small stacks, with a path of the thread's own to write to.
void ForEachFile(std::vector<CorpusFile> const& files,
                 std::function<void(size_t index, std::string const& target)> const& procedure);
