// Prints the words of a file as callers get them: a line for each page, a blank behind each word that has one.
//   words FILE [PASSWORD]
#include <cstdio>

#include "content/words.h"
#include "framework/core_errors.h"
#include "framework/library.h"

namespace {

void Print(CDocument const& document) {
  WordFinderConfig config;
  config.disableTaggedPdf = true;
  CWordFinder const finder(document, 0, &config);
  for (int32_t page = 0; page < document.GetNumPages(); page++) {
    std::string line;
    for (CWord const& word : finder.GetWordList(page)) {
      line += WStringToString(word.GetText());
      WordAttributes const attributes = word.GetAttributes();
      if (Has(attributes, WordAttributes::SpaceAfter) || Has(attributes, WordAttributes::LastOnLine)) line += ' ';
    }
    line += '\n';
    std::fwrite(line.data(), 1, line.size(), stdout);
  }
}

}  // namespace

int main(int count, char** texts) {
  if (count < 2) {
    std::fprintf(stderr, "words FILE [PASSWORD]\n");
    return 2;
  }
  try {
    CLibrary library;
    library.SetAllowOpeningXFA(true);
    CoreErrorHandlerScope const errors;
    WString const path = StringToWString(texts[1]);
    Print(count > 2 ? CDocument(path, Password(StringToWString(texts[2])), PermOperation::Open, true)
                    : CDocument(path));
    return 0;
  } catch (std::exception const& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
