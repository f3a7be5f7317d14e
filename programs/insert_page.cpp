// Puts a copy of the first page before it: insert_page FILE [COPY]. Without a copy, the change goes behind the file.
#include <cstdio>

#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/library.h"

int main(int count, char** arguments) {
  if (count < 2) {
    std::fprintf(stderr, "insert_page FILE [COPY]\n");
    return 2;
  }
  try {
    CLibrary const library;
    CoreErrorHandlerScope const errors;
    CDocument document(StringToWString(arguments[1]));
    document.InsertPages(PagePosition::BeforeFirst, document, 0, 1, InsertFlags::None);
    if (count > 2) {
      document.Save(SaveFlags::Full, StringToWString(arguments[2]));
    } else {
      document.Save(SaveFlags::None);
    }
    return 0;
  } catch (std::exception const& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
