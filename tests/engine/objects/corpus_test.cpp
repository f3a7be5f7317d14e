// Every PDF file of the corpus, read here and by another reader.
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <sstream>

#include "engine/base/atom.h"
#include "engine/objects/object.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

size_t Occurrences(std::string const& text, std::string const& word) {
  size_t count = 0;
  for (size_t at = text.find(word); at != std::string::npos; at = text.find(word, at + 1)) count++;
  return count;
}

size_t CountPages(QorObj node, std::set<QorObj>& seen) {
  static Atom const kids = MakeAtom("Kids");
  if (!seen.insert(node).second) return 0;
  QorObj const list = GetEntry(node, kids);
  if (!IsArray(list)) return IsDictionary(node);
  size_t pages = 0;
  for (int32_t i = 0; i < CountItems(list); i++) pages += CountPages(GetItem(list, i), seen);
  return pages;
}

// By the name of the file.
std::map<std::string, std::string> Passwords() {
  std::map<std::string, std::string> passwords;
  std::ifstream table(CORPUS "/files.tsv");
  for (std::string line, field; std::getline(table, line);) {
    std::istringstream fields(line);
    std::string name;
    std::getline(fields, name, '\t');
    for (int i = 0; i < 4; i++) std::getline(fields, field, '\t');
    passwords[name] = field;
  }
  return passwords;
}

// The first page's first content stream.
QorObj FirstContent(QorObj node) {
  for (int i = 0; i < 50 && !IsNull(GetEntry(node, MakeAtom("Kids"))); i++) {
    node = GetItem(GetEntry(node, MakeAtom("Kids")), 0);
  }
  QorObj const content = GetEntry(node, MakeAtom("Contents"));
  return IsArray(content) ? GetItem(content, 0) : content;
}

TEST(Corpus, HasWhatQpdfFinds) {
  if (!std::filesystem::exists(CORPUS)) GTEST_SKIP() << "there is no corpus";
  if (OutputOfTool("qpdf --version").empty()) GTEST_SKIP() << "there is no qpdf";
  // There it also counts objects whose number was freed or used again since.
  std::set<std::string> const hasOldObjects{"incremental-delete-reuse-qpdf.pdf", "incremental-updates-qpdf.pdf"};
  std::map<std::string, std::string> const passwords = Passwords();

  size_t compared = 0;
  for (auto const& file : std::filesystem::directory_iterator(CORPUS)) {
    if (file.path().extension() != ".pdf") continue;
    std::string const name = file.path().filename();
    SCOPED_TRACE(name);
    std::string const password = passwords.count(name) ? passwords.at(name) : "";
    std::string const arguments = " --password='" + password + "' '" + file.path().string() + "'";
    size_t const pages = std::strtoul(OutputOfTool("qpdf --show-npages" + arguments).c_str(), nullptr, 10);
    if (!pages) continue;
    compared++;
    std::unique_ptr<ObjectStore> store;
    ASSERT_NO_THROW(store = ObjectStore::Open(File::OpenOnDisk(file.path(), FileOpenMode::Read), Damage::Repair));
    ASSERT_TRUE(store->Unlock(password));
    QorObj const root = GetEntry(store->Catalog(), MakeAtom("Pages"));
    std::set<QorObj> seen;
    EXPECT_EQ(pages, CountPages(root, seen));

    auto const handles = store->IndirectObjects();
    size_t const count = std::count_if(handles.begin(), handles.end(), IsReadable);
    std::string const json = OutputOfTool("qpdf --json=2 --json-key=qpdf" + arguments);
    size_t const expected = Occurrences(json, "\n      \"obj:") - Occurrences(json, "\n        \"value\": null");
    if (store->Facts().wasRepaired) {
      EXPECT_LE(expected, count);
    } else if (!hasOldObjects.count(name)) {
      EXPECT_EQ(expected, count);
    }

    QorObj const content = FirstContent(root);
    if (TypeOf(content) != ObjectType::Stream) continue;
    std::string const number = std::to_string(GetNumber(content)) + "," + std::to_string(GetGeneration(content));
    std::string expectedData = OutputOfTool("qpdf --filtered-stream-data --show-object=" + number + arguments);
    std::string const data = ReadAll(*OpenStream(content, StreamMode::Decoded));
    // Where it searches for the end of a stream, it takes the end of the last line for data.
    if (store->Facts().wasRepaired && expectedData == data + "\n") expectedData.pop_back();
    EXPECT_EQ(expectedData, data);
  }
  EXPECT_GT(compared, 100u);
}

}  // namespace
