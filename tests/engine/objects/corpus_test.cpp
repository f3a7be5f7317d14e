// Every PDF file of the corpus, read here and by another reader.
#include <algorithm>
#include <atomic>
#include <set>

#include "engine/base/atom.h"
#include "engine/objects/object.h"
#include "tests/engine/corpus.h"
#include "tests/engine/pdf.h"

namespace {

size_t Occurrences(std::string const& text, std::string const& word) {
  size_t count = 0;
  // The search goes on one character after the last match, so overlapping matches count too.
  for (size_t at = text.find(word); at != std::string::npos; at = text.find(word, at + 1)) count++;
  return count;
}

size_t CountPages(QorObj node, std::set<QorObj>& seen) {
  static Atom const kids = MakeAtom("Kids");
  // A node that was met before adds nothing, which ends the recursion where Kids lead back to an
  // ancestor and keeps a page listed twice from counting twice.
  if (!seen.insert(node).second) return 0;
  QorObj const list = GetEntry(node, kids);
  // Without a list of kids the node is a leaf: a dictionary counts as one page, and anything else
  // as none.
  if (!IsArray(list)) return IsDictionary(node);
  size_t pages = 0;
  for (int32_t i = 0; i < CountItems(list); i++) pages += CountPages(GetItem(list, i), seen);
  return pages;
}

// The first page's first content stream.
QorObj FirstContent(QorObj node) {
  // The limit of 50 steps ends the descent where first kids form a circle.
  for (int i = 0; i < 50 && !IsNull(GetEntry(node, MakeAtom("Kids"))); i++) {
    node = GetItem(GetEntry(node, MakeAtom("Kids")), 0);
  }
  QorObj const content = GetEntry(node, MakeAtom("Contents"));
  return IsArray(content) ? GetItem(content, 0) : content;
}

TEST(Corpus, HasWhatQpdfFinds) {
  // There it also counts objects whose number was freed or used again since.
  std::set<std::string> const hasOldObjects{"incremental-delete-reuse-qpdf.pdf", "incremental-updates-qpdf.pdf"};

  std::vector<CorpusFile> const files = CorpusFiles();
  std::atomic<size_t> compared{0};
  ForEachFile(files, [&](size_t index, std::string const&) {
    auto const& [path, expectedPages, password] = files[index];
    SCOPED_TRACE(path);
    std::string const arguments = " --password='" + password + "' '" + path + "'";
    size_t const pages = std::strtoul(OutputOfTool("qpdf --show-npages" + arguments).c_str(), nullptr, 10);
    // If the tool prints no number, strtoul gives 0 and the file is passed over. The check at the
    // end keeps this from hiding much: of 100 files at least 91 must be compared.
    if (!pages) return;
    compared++;
    std::unique_ptr<ObjectStore> store;
    ASSERT_NO_THROW(store = ObjectStore::Open(File::OpenOnDisk(path, FileOpenMode::Read), Damage::Repair));
    ASSERT_TRUE(store->Unlock(password));
    QorObj const root = GetEntry(store->Catalog(), MakeAtom("Pages"));
    std::set<QorObj> seen;
    EXPECT_EQ(pages, CountPages(root, seen));

    auto const handles = store->IndirectObjects();
    size_t const count = std::count_if(handles.begin(), handles.end(), IsReadable);
    std::string const json = OutputOfTool("qpdf --json=2 --json-key=qpdf" + arguments);
    // The line break and exact indentation tie the match to one depth of the JSON, so a null
    // deeper within an object is not taken for a null object.
    size_t const nulls = Occurrences(json, "\n        \"value\": null");
    bool const hidesOne = Occurrences(json, "\"/Encrypt\": \"");  // the encryption dictionary, where it is an object
    // With 12 objects listed, one of them null and the encryption dictionary another, 10 are
    // expected to be readable here.
    size_t const expected = Occurrences(json, "\n      \"obj:") - nulls - hidesOne;
    if (store->Facts().wasRepaired) {
      // A repair may find objects that the other reader does not list, so its count is just the
      // lower bound.
      EXPECT_LE(expected, count);
    } else if (!hasOldObjects.count(files[index].Name())) {
      EXPECT_EQ(expected, count);
    }

    QorObj const content = FirstContent(root);
    if (TypeOf(content) != ObjectType::Stream) return;
    std::string const number = std::to_string(GetNumber(content)) + "," + std::to_string(GetGeneration(content));
    // The tool is asked for the object by number and generation, so both readers decode the same
    // stream even where its number was used before.
    std::string expectedData = OutputOfTool("qpdf --filtered-stream-data --show-object=" + number + arguments);
    std::string const data = ReadAll(*OpenStream(content, StreamMode::Decoded));
    // Where it searches for the end of a stream, it takes the end of the last line for data.
    if (store->Facts().wasRepaired && expectedData == data + "\n") expectedData.pop_back();
    EXPECT_EQ(expectedData, data);
  });
  EXPECT_GT(compared, files.size() * 9 / 10);
}

}  // namespace
