/*
 * Opens each PDF that a tab-separated list names, and checks that its page count agrees with the
 * list and that each page can be acquired, knows its index and has a MediaBox.
 */
#include <fstream>
#include <sstream>

#include "engine/api/kx_extras.h"
#include "tests/engine/document_support.h"

namespace {

// Other readers say how many pages each file has, and which password opens it.
TEST(Document, FilesOpenWithTheirPages) {
  std::ifstream list(CORPUS "/files.tsv");
  if (!list) GTEST_SKIP() << "no collection of files here";
  KXExtras::SetAcceptXFA(1);
  std::string line;
  std::getline(list, line);
  while (std::getline(list, line)) {
    std::string name, source, licence, pages, password;
    std::istringstream columns(line);
    // Columns that a row lacks stay empty, so a row without a password opens with none.
    for (std::string* column : {&name, &source, &licence, &pages, &password}) std::getline(columns, *column, '\t');
    if (name.size() < 4 || name.substr(name.size() - 4) != ".pdf" || pages.empty()) continue;
    // Stays -1 where opening fails, so that the count is reported as well as the error.
    int32_t count = -1;
    EngineError const status = StatusOf([&] {
      TestDocument const document(OpenOnDisk(CORPUS "/" + name, password.empty() ? nullptr : password.c_str()));
      count = RARuziv::CountPages(document);
      for (int32_t i = 0; i < count; i++) {
        ThrowErrors const errors;
        CorePage const page = RARuziv::AcquirePage(document, i);
        EXPECT_EQ(i, RARuziv::GetPageIndex(page)) << name;
        FixedRect box;
        EXPECT_TRUE(RARuziv::GetPageBox(page, Name("MediaBox"), &box)) << name << " page " << i;
        RARuziv::ReleasePage(page);
      }
    });
    EXPECT_EQ(EngineError::None, status) << name;
    EXPECT_EQ(std::stoi(pages), count) << name;
  }
  KXExtras::SetAcceptXFA(0);
}

}  // namespace
