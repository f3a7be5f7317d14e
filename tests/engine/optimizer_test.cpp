// Optimized copies: what is in them, and what becomes of their target.
#include "engine/services/optimizer.h"

#include "engine/api/kx_extras.h"
#include "engine/base/names.h"
#include "engine/document/document.h"
#include "tests/engine/corpus.h"
#include "tests/engine/save_support.h"

namespace {

// Length counts the content alone, not the line break that is put before "endstream". So "1 w"
// becomes "<</Length 3>>stream", the three bytes, a line break and "endstream". Entries come
// before the length and need no blank between, as each name begins with a slash.
std::string Stream(std::string const& content, std::string const& entries = "") {
  return "<<" + entries + "/Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream";
}

// The opened document lives until the copy has been read into a string, since the optimizer works
// from it. The progress callback does nothing here.
std::string Optimized(std::string const& pdf, OptimizerSettings const& settings = {}) {
  TestDocument const opened(pdf);
  return BytesOf(*Optimize(Document::Of(opened.doc), settings, [](double) {}));
}

// Objects 1 to 4.
std::vector<std::string> PageWith(std::string const& entries, std::string const& inCatalog,
                                  std::string const& content) {
  // The catalog is object 1, the page tree 2, the page 3 and its content 4, so what a case lists
  // begins at 5. The references in the cases rely on this order.
  return {"<</Type/Catalog/Pages 2 0 R" + inCatalog + ">>", "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
          "<</Type/Page/Parent 2 0 R/Contents 4 0 R" + entries + ">>", Stream(content)};
}

TEST(Optimizer, KeepsWhatIsUsedOnceAndDropsTheRest) {
  std::string const padding(400, ' ');  // that packs well
  std::string const form = "/Subtype/Form/BBox[0 0 9 9]";
  struct {
    char const* what;
    std::string page, catalog, content;
    std::vector<std::string> objects;  // from 5 on
    std::string expected;              // the page's resources, in the order of their objects
  } const cases[] = {
      {"forms that are the same, and one that is not",
       "/Resources<</XObject<</A 5 0 R/B 6 0 R/C 7 0 R>>>>",
       "",
       "/A Do /B Do /C Do",
       {Stream("0 0 1 1 re f" + padding, form), Stream("0 0 1 1 re f" + padding, form), Stream("0 0 2 2 re f", form)},
       "A=B C"},
      {"layers, which only look the same",
       "/Resources<</Properties<</A 5 0 R/B 6 0 R>>>>",
       "/OCProperties<</OCGs[5 0 R 6 0 R]/D<<>>>>",
       "/OC /A BDC EMC /OC /B BDC EMC",
       {"<</Type/OCG/Name(Layer)>>", "<</Type/OCG/Name(Layer)>>"},
       "A B"},
      {"what nobody names, and what a form without resources names",
       "/Resources<</XObject<</A 5 0 R/B 6 0 R/C 7 0 R>>>>",
       "",
       "/A Do",
       {Stream("/B Do", form), Stream("1 0 0 1 re f", form), Stream("0 0 3 3 re f", form)},
       "A B"},
      {"all of it where the content makes no sense",
       "/Resources<</XObject<</A 5 0 R/B 6 0 R>>>>",
       "",
       "/A Do /B Dq",
       {Stream("1 w", form), Stream("2 w", form)},
       "A B"},
      {"the fonts of form fields",
       "/Resources<</Font 5 0 R>>",
       "/AcroForm<</DR<</Font 5 0 R>>/Fields[]>>",
       "0 0 1 1 re f",
       {"<</Helv 6 0 R>>", "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"},
       "Helv"},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.what);
    std::vector<std::string> objects = PageWith(test.page, test.catalog, test.content + padding);
    objects.insert(objects.end(), test.objects.begin(), test.objects.end());
    // The 3000 bytes are the last object and have no reference to them. The limit below takes them
    // off the old size first, so dropping them is not enough to pass: the padding must have been
    // packed as well.
    objects.push_back(Stream(std::string(3000, 'x')));  // that nothing leads to
    std::string const pdf = MakePdf(objects), small = Optimized(pdf);
    EXPECT_LT(small.size(), pdf.size() - 3000);
    TestDocument const result(small);
    QorObj const resources =
        GetEntry(GetItem(GetEntry(GetEntry(Document::Of(result.doc).Store().Catalog(), Names::Pages), Names::Kids), 0),
                 Names::Resources);
    std::string found;
    QorObj last;
    EnumerateEntries(resources, [&](QorObj, QorObj category) {
      return EnumerateEntries(category, [&](QorObj key, QorObj value) {
        // Entries are joined by "=" when the value equals the one before, else by a blank. Three
        // forms of which the first two became one thus read "A=B C", while two layers must still
        // read "A B". Only neighbours are compared, so equal forms have to be listed side by side.
        if (!found.empty()) found += AreEqual(last, value) ? "=" : " ";
        found += AtomText(GetName(key));
        last = value;
        return true;
      });
    });
    EXPECT_EQ(test.expected, found);
  }
}

TEST(Optimizer, LeavesTheTargetAsItWasUntilTheCopyIsComplete) {
  ThrowErrors const errors;
  Folder const folder;
  std::string const own = folder / "own.pdf", old = SomePdf(100'000);
  WriteFile(own, old);
  TestDocument const document(OpenOnDisk(own));
  CoreOptimizer const settings = KXExtras::CreateOptimizer();
  int asked = 0, last = 0;
  auto const optimize = [&](int cancelAt) {
    Target const target(SaveFlags::Full, own);
    // Assigning 0 inside the braces resets the outer counter and binds the reference to it, so
    // each run counts its questions from the start. The callback answers yes at question number
    // cancelAt.
    struct Count {
      int &asked, last;
    } count{asked = 0, cancelAt};
    KXExtras::Optimize(
        document, target.record.target, nullptr, settings, nullptr, nullptr,
        [](void* data) { return Bool16(++static_cast<Count*>(data)->asked == static_cast<Count*>(data)->last); },
        &count);
  };
  // Run 1 is cancelled at the first question, run 2 at the second, and so on, until a run asks
  // fewer questions than that and completes. After each cancelled run the target must still hold
  // its old bytes. At least three runs have to be cancelled, or the test has hardly looked between
  // the steps.
  for (int at = 1;; at++) {
    if (StatusOf([&] { optimize(at); }) == EngineError::None) break;
    EXPECT_EQ(old, ReadFile(own));
    last = at;
  }
  EXPECT_LT(2, last);
  EXPECT_GT(old.size() / 50, ReadFile(own).size());
  EXPECT_EQ("Old", TitleOf(own));
  EXPECT_EQ("Old", Title(document));  // which still reads the old file
  KXExtras::DestroyOptimizer(settings);
}

TEST(Corpus, OptimizedFilesAreSmaller) {
  std::vector<CorpusFile> const files = CorpusFiles();
  if (files.empty()) GTEST_SKIP() << "there is no corpus";
  std::vector<std::pair<size_t, size_t>> sizes(files.size());
  ForEachFile(files, [&](size_t index, std::string const&) {
    std::string const bytes = BytesOnDisk(files[index].path);
    // Files that cannot be opened or optimized throw in here and leave their sizes at 0 and 0,
    // which counts on neither side of the sum.
    StatusOf([&] {
      ThrowErrors const errors;
      char const* const password = files[index].password.c_str();
      TestDocument const document(OpenOnDisk(files[index].path, *password ? password : nullptr));
      std::string const once = BytesOf(*Optimize(Document::Of(document.doc), {}, [](double) {}));
      EXPECT_LE(once.size(), bytes.size()) << files[index].Name();
      sizes[index] = {bytes.size(), once.size()};
      // The second pass opens the copy without a password, so files that need one stop here. For
      // the others a second pass may gain at most one percent and 100 bytes: of 10,000 bytes at
      // least 9,800 must remain.
      if (*password) return;
      EXPECT_GE(Optimized(once).size() + 100, once.size() * 0.99) << files[index].Name();
    });
  });
  size_t before = 0, after = 0;
  for (auto const& [old, small] : sizes) {
    before += old;
    after += small;
  }
  // All of them shrink by a quarter, those that builds with sanitizers go through by a fifth.
  EXPECT_LT(after, before * (files.size() > 100 ? .78 : .82));
}

}  // namespace
