// Every PDF file of the corpus, saved in each way and looked at by other readers. Prints a table.
#include <cstdio>
#include <filesystem>

#include "engine/api/brio_support.h"
#include "engine/api/kx_extras.h"
#include "engine/api/raruziv.h"
#include "engine/base/tables.h"
#include "engine/optimizer/optimizer.h"
#include "tests/engine/corpus.h"
#include "tests/engine/document_support.h"

namespace {

namespace fs = std::filesystem;

// What other programs make of a file. It takes its time, and says nothing new in a build with sanitizers.
constexpr bool kLooks = !kIsSanitized;

struct Look {
  int problems = 0;  // 0: none, 2: warnings, 3: errors
  std::string text, poppler, mupdf;
};

Look LookAt(std::string const& path, std::string const& password) {
  auto const run = [&](std::string const& program, std::string const& option, std::string const& rest) {
    return OutputOfTool(program + (password.empty() ? "" : " " + option + "'" + password + "'") + " '" + path + "'" +
                        rest);
  };
  Look look;
  if (!kLooks) return look;
  std::string const status = run("qpdf --check", "--password=", " >/dev/null 2>&1; echo $?");
  look.problems = status == "0\n" ? 0 : status == "3\n" ? 2 : 3;
  look.text = run("pdftotext", "-upw ", " - 2>/dev/null");
  look.poppler = run("pdftoppm -r 30", "-upw ", " 2>/dev/null | md5sum");
  look.mupdf = run("mutool draw -r 30 -F pnm -o -", "-p ", " 2>/dev/null | md5sum");
  return look;
}

// A damaged file may look better than before, but only where there was nothing.
bool IsWorse(std::string const& before, std::string const& after) {
  static std::string const nothing = OutputOfTool("md5sum </dev/null");
  return !before.empty() && before != nothing && before != after;
}

size_t CountValidSignatures(std::string const& path) {
  std::string const report = OutputOfTool("pdfsig '" + path + "' 2>/dev/null");
  size_t count = 0;
  for (size_t at = 0; (at = report.find("Signature is Valid", at)) != std::string::npos; at++) count++;
  return count;
}

struct Way {
  char const* name;
  SaveFlags flags;
  bool isOptimized = false;
};
constexpr Way kWays[] = {
    {"whole", SaveFlags::Full},
    {"linearized", SaveFlags::Full | SaveFlags::Linearized | SaveFlags::Compressed},
    {"appended", SaveFlags::None},
    {"optimized", SaveFlags::Full | SaveFlags::Copy, true},
};

// Without loss, so that others see the same pixels.
void OptimizeInPlace(CoreDoc doc, std::string const& path) {
  OptimizerSettings settings;
  for (OptimizerSettings::Pictures& pictures : settings.pictures) pictures = {0, 0, ImageCompression::Default, {}};
  std::unique_ptr<File> const file = Optimize(Document::Of(doc), settings, [](double) {});
  fs::remove(path);  // the document reads on in the old one
  CopyBytes(*file, *File::OpenOnDisk(path, FileOpenMode::Create));
}

// How it goes, in capitals where it goes wrong.
std::string Try(CorpusFile const& file, Way const& way, Look const& before, std::string const& target) {
  fs::copy_file(file.path, target, fs::copy_options::overwrite_existing);
  EngineError const status = StatusOf([&] {
    TestDocument const document(OpenOnDisk(target, file.password.empty() ? nullptr : file.password.c_str()));
    ThrowErrors const errors;
    QorObj const catalog = Qor::GetCatalog(RARuziv::GetObjectStore(document));
    Qor::PutByKey(catalog, "OwnEntry", Qor::NewString({}, 0, "changed", 7));
    if (way.isOptimized) return OptimizeInPlace(document, target);
    CoreSaveRecord record;
    record.SetFlags(way.flags);
    RARuziv::SaveDocument(document, &record);
    // The document goes on with its new file.
    Qor::PutByKey(catalog, "OwnEntry", Qor::NewString({}, 0, "again", 5));
    record.SetFlags(SaveFlags::None);
    RARuziv::SaveDocument(document, &record);
  });
  bool const isDamaged = kLooks ? before.problems : file.path.find("damaged") != std::string::npos;
  bool const mayFail = file.pages.empty() ||
                       (isDamaged && (status == EngineError::FullSaveNeeded || status == EngineError::Unsupported));
  if (status != EngineError::None) return (mayFail ? "(" : "FAILS (") + std::string(TextForCaller(status)) + ")";
  Look const after = LookAt(target, file.password);
  std::string result;
  if (after.problems > before.problems) result += "DAMAGED ";
  if (IsWorse(before.text, after.text)) result += "TEXT ";
  if (IsWorse(before.poppler, after.poppler)) result += "POPPLER ";
  if (IsWorse(before.mupdf, after.mupdf)) result += "MUPDF ";
  bool const isSigned = kLooks && file.path.find("signed") != std::string::npos;
  if (isSigned && way.flags == SaveFlags::None && CountValidSignatures(target) != CountValidSignatures(file.path)) {
    result += "SIGNATURE ";
  }
  return result.empty() ? "ok" : result;
}

TEST(Corpus, SavedFilesLookAsBefore) {
  std::vector<CorpusFile> const files = CorpusFiles();
  std::vector<std::vector<std::string>> results(files.size());
  ForEachFile(files, [&](size_t index, std::string const& target) {
    KXExtras::SetAcceptXFA(1);
    Look const before = LookAt(files[index].path, files[index].password);
    for (Way const& way : kWays) results[index].push_back(Try(files[index], way, before, target));
  });

  for (size_t i = 0; i < files.size(); i++) {
    std::string const name = files[i].Name();
    std::printf("%-45s", name.c_str());
    for (size_t way = 0; way < std::size(kWays); way++) {
      std::printf(" %s: %s", kWays[way].name, results[i][way].c_str());
      EXPECT_TRUE(results[i][way] == "ok" || results[i][way][0] == '(') << name << ", " << kWays[way].name;
    }
    std::printf("\n");
  }
}

}  // namespace
