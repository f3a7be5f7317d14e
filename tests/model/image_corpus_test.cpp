// Every image of the corpus, compared with what another reader takes out.
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <set>
#include <sstream>

#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "image/export.h"
#include "image/image.h"
#include "tests/corpus.h"

namespace {

namespace fs = std::filesystem;

// Runs the command in a shell and gathers what it prints. Messages to stderr are dropped and the
// exit status is not looked at, so a program that is not installed looks like one that prints
// nothing.
std::string OutputOf(std::string const& command) {
  std::string output;
  FILE* const pipe = popen((command + " 2>/dev/null").c_str(), "r");
  char buffer[4096];
  while (size_t const read = fread(buffer, 1, sizeof buffer, pipe)) output.append(buffer, read);
  pclose(pipe);
  return output;
}

// As 8-bit RGB.
Picture Plain(Picture picture) {
  // Palettes go first: until then the samples are indices, which cannot be scaled like shades. At
  // the end a gray of 80 stands as 80 80 80, so that gray and colored pictures can be compared.
  if (!picture.palette.empty()) ExpandPalette(picture);
  ChangeBits(picture, 8);
  if (picture.components != 1) return picture;
  std::vector<uint8_t> colors;
  for (uint8_t const gray : picture.samples) colors.insert(colors.end(), 3, gray);
  picture.samples = std::move(colors);
  picture.components = 3;
  return picture;
}

Picture ReadOther(std::string const& path) {
  return Plain(PictureOf(CImage(StringToWString(path)).GetPDEElement(), {}));
}

// How far the samples are apart, on average; infinite for another size.
double Distance(Picture const& a, Picture const& b) {
  // Infinity exceeds every limit, so another size fails the comparison instead of reading past the
  // shorter picture.
  if (a.width != b.width || a.height != b.height || a.samples.size() != b.samples.size()) return INFINITY;
  double sum = 0;
  for (size_t i = 0; i < a.samples.size(); i++) sum += std::abs(a.samples[i] - b.samples[i]);
  // The divisor is at least 1, so two empty pictures are 0 apart, not NAN. One sample of three
  // that is off by 3 gives an average of 1, which Compare still accepts.
  return sum / double(std::max<size_t>(a.samples.size(), 1));
}

// How many images of the file were compared.
int Compare(CorpusFile const& source) {
  fs::path const folder = fs::path(source.Name()).stem();
  fs::create_directory(folder);
  std::istringstream list(OutputOf("timeout 20 pdfimages -list '" + source.path + "'"));
  std::string line;
  // The list starts with two lines of heading, the names of the columns and a rule.
  std::getline(list, line);
  std::getline(list, line);
  std::unique_ptr<CDocument> document;
  std::set<int> seen;
  int compared = 0;
  while (std::getline(list, line)) {
    std::istringstream row(line);
    std::string page, number, type, width, height, color, components, bits, encoding, interpolated, object;
    row >> page >> number >> type >> width >> height >> color >> components >> bits >> encoding >> interpolated >>
        object;
    // The other one converts inks otherwise, mistakes words, and makes black and white of palettes with two colors.
    bool const isOdd = components == "4" || bits == "16" || (color == "index" && bits == "1");
    // Inline images have no object number, so the check for a digit drops them. The insertion
    // stands last: an object counts as seen when its row has passed the other checks, and is then
    // compared once however often it is drawn.
    if (isOdd || object.empty() || !std::isdigit(object[0]) || !seen.insert(std::stoi(object)).second) continue;
    // The document is opened and the other reader's pictures are written at the first row worth
    // comparing, so files without one cost only the list. A file that cannot be opened here counts
    // as 0 images, not as a failure.
    if (!document) {
      try {
        document = std::make_unique<CDocument>(StringToWString(source.path));
      } catch (std::runtime_error const&) {
        break;
      }
      OutputOf("timeout 60 pdfimages -png '" + source.path + "' " + (folder / "i").string());
    }
    char file[32];
    // The other reader numbers its files with at least three digits: image 7 is in i-007.png.
    snprintf(file, sizeof file, "i-%03d.png", std::stoi(number));
    std::string const text = source.Name() + " " + object + ": " + type + " " + width + "x" + height + " " + color +
                             " " + components + "x" + bits + " " + encoding;
    try {
      QorObj const stream = Qor::FindByNumber(RARuziv::GetObjectStore(document->GetCoreDocument()), std::stoi(object));
      DoubleMatrix const unit = DoubleMatrix::Identity();
      CImage const image(CoreReference<CoreElement>(ZURIdidWrite::CreateImageFromObject(&stream, &unit, {}, nullptr)));
      // Whose colors the other one mixes with their opacity.
      if (Qor::HasKey(stream, "SMaskInData") || !fs::exists(folder / file)) continue;
      Picture const ours = Plain(PictureOf(image.GetPDEElement(), {}));
      Picture other = ReadOther(folder / file);
      if (type == "stencil") InvertSamples(other.samples);  // 0 paints
      compared++;
      EXPECT_LE(Distance(ours, other), 1) << text;
    } catch (std::runtime_error const& error) {
      // A feature that is reported as unsupported is passed over. Any other error fails the test
      // but not the loop, which goes on with the next row.
      if (!std::strstr(error.what(), "is not supported")) ADD_FAILURE() << text << ": " << error.what();
    }
  }
  return compared;
}

// A thread with a library and an error handler of its own around the action; both are made and
// ended on that thread. The action is copied into it. Joining in the destructor is needed, as a
// std::thread that is destroyed while still joinable ends the program.
struct LibraryThread : std::thread {
  template <class Action>
  explicit LibraryThread(Action const& action)
      : std::thread([=] {
          CLibrary const library;
          CoreErrorHandlerScope const errors;
          action();
        }) {}
  ~LibraryThread() { join(); }
};

TEST(ImageCorpus, IsReadAsAnotherReaderReadsIt) {
  std::vector<CorpusFile> const files = CorpusFiles();
  // Atomic, since the files are compared on several threads.
  std::atomic<int> compared{0};
  ForEachFileOn<LibraryThread>(files, [&](size_t index, std::string const&) { compared += Compare(files[index]); });
  // Without this, a missing corpus or a missing pdfimages would pass unnoticed.
  EXPECT_GT(compared, 0);
  RecordProperty("images", compared);
}

}  // namespace
