// The engine "Tesseract3".
#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "engine/api/library_memory.h"
#include "tesseract/reading.h"

using namespace tesseract;

// Of the library that runs Tesseract's threads, whichever compiler builds this.
extern "C" int omp_get_max_active_levels();
extern "C" void omp_set_max_active_levels(int levels);

namespace {

enum class Script : uint8_t { Latin, MayRunDown, Other };
struct Language {
  char const* code;
  char const* name;
  Script script = Script::Other;
} constexpr kLanguages[] = {
    {"eng", "English", Script::Latin},
    {"fra", "French", Script::Latin},
    {"deu", "German", Script::Latin},
    {"spa", "Spanish", Script::Latin},
    {"jpn", "Japanese", Script::MayRunDown},
    {"kor", "Korean", Script::MayRunDown},
    {"chi_tra", "Chinese (traditional)", Script::MayRunDown},
    {"chi_sim", "Chinese (simplified)", Script::MayRunDown},
    {"ara", "Arabic"},
    {"heb", "Hebrew"},
    {"tha", "Thai"},
};

// Its own threads cost far more than they bring. Set back for the caller's code, which may use the same library.
class OneThread {
 public:
  OneThread() { omp_set_max_active_levels(0); }
  ~OneThread() { omp_set_max_active_levels(levels_); }
  OneThread(OneThread const&) = delete;
  OneThread& operator=(OneThread const&) = delete;

 private:
  int const levels_ = omp_get_max_active_levels();
};

PageSegMode ModeOf(PageSegmentation mode) {
  switch (mode) {
    case PageSegmentation::VerticalBlock:
      return PSM_SINGLE_BLOCK_VERT_TEXT;
    case PageSegmentation::Automatic:
      return PSM_AUTO;
    default:
      return mode < PageSegmentation() || mode > PageSegmentation::SparseTextWithOrientation ? PSM_AUTO
                                                                                             : PageSegMode(mode);
  }
}

// One line of letters at least, and none that is longer than any: strips of noise would take minutes.
bool MayHoldText(Pix* picture) {
  constexpr int kLowest = 8, kLongest = 300;  // pixels, and times the height
  if (!picture) return false;
  auto const [less, more] = std::minmax({pixGetWidth(picture), pixGetHeight(picture)});
  return less >= kLowest && more <= kLongest * less;
}

// Sees the lines between columns of tables where it looks for columns, but not where it reads: beside numbers, it takes
// them for brackets.
class Tesseract final : public TessBaseAPI {
 public:
  void SetScan(Pix* gray, int resolution) {
    lines_ = UprightLinesIn(gray, resolution);
    PixHolder const edges(pixDilateBrick(nullptr, lines_.get(), 3, 3)), text(pixCopy(nullptr, gray));
    if (edges && text) pixSetMasked(text.get(), edges.get(), 255);
    SetImage(text ? text.get() : gray);
    SetSourceResolution(resolution);
  }

 private:
  bool Threshold(Pix** print) override {
    if (!TessBaseAPI::Threshold(print)) return false;
    PixHolder const lines(pixErodeBrick(nullptr, lines_.get(), 3, 1));
    pixOr(*print, *print, lines.get());
    return true;
  }

  PixHolder lines_;
};

class Engine final : public OCREngine {
 public:
  explicit Engine(COCRParams const& parameters)
      : mode_(ModeOf(parameters.PageSegmentationMode)), performance_(parameters.GetPerformance()) {
    [[maybe_unused]] static bool const isSetUp = [this] {  // for the process
      setPixMemoryManager(MemoryWatch::Take, std::free);
      setMsgSeverity(L_SEVERITY_NONE);
      return tesseract_.SetVariable("debug_file", "/dev/null");  // messages would go to the caller's standard error
    }();
    Load(parameters.GetLanguages());
  }

  void SetImage(ColorView const& image) override { Take(image); }
  void SetImage(GrayView const& image) override { Take(image); }
  void SetResolution(double pixelsPerInch) override { scan_.resolution = pixelsPerInch; }
  void Recognize() override;
  OCRResult GetResult() override { return result_; }

 private:
  template <class Image>
  void Take(Image const& image) {
    MemoryWatch const memory;
    scan_ = ScanOf(image);
  }
  void Load(std::vector<CLanguageSetting> const& languages);
  void Show(Scan const& scan, PageSegMode mode);
  Reading Read(Scan const& scan, PageSegMode mode);

  Tesseract tesseract_;
  PageSegMode const mode_;
  OcrPerformance const performance_;
  bool isLatin_ = true;  // all text that is looked for
  Scan scan_;
  OCRResult result_;
};

void Engine::Load(std::vector<CLanguageSetting> const& languages) {
  std::string list;
  std::vector<std::pair<std::string, char const*>> wanted;  // with their names
  for (CLanguageSetting const& setting : languages) {
    Language const& language = kLanguages[int(setting.Language)];
    bool const runsDown = mode_ == PSM_SINGLE_BLOCK_VERT_TEXT && language.script == Script::MayRunDown;
    std::string const code = std::string(language.code) + (runsDown ? "_vert" : "");
    auto const forbids = [&](CLanguageSetting const& other) {
      return other.Language == setting.Language && other.Prohibit;
    };
    bool const isProhibited = std::any_of(languages.begin(), languages.end(), forbids);
    if (!isProhibited) wanted.emplace_back(code, language.name);
    isLatin_ &= isProhibited || language.script == Script::Latin;
    list += (list.empty() ? "" : "+") + std::string(isProhibited ? "~" : "") + code;
  }
  if (wanted.empty()) throw std::runtime_error("There is no language to recognise text in");
  OneThread const alone;
  RequireMemory();  // without it, Tesseract would end the process
  std::vector<std::string> loaded;
  WorksWithMemory([&] {
    if (!tesseract_.Init(nullptr, list.c_str(), OEM_LSTM_ONLY)) tesseract_.GetLoadedLanguagesAsVector(&loaded);
    return loaded.size() >= wanted.size();
  });
  for (auto const& [code, name] : wanted) {
    if (std::find(loaded.begin(), loaded.end(), code) != loaded.end()) continue;
    std::string package = "tesseract-ocr-" + code;
    std::replace(package.begin(), package.end(), '_', '-');
    throw std::runtime_error(std::string("The data to recognise text in ") + name +
                             " are missing. Install the Debian package " + package + ", or name the folder of " + code +
                             ".traineddata in TESSDATA_PREFIX");
  }
}

void Engine::Show(Scan const& scan, PageSegMode mode) {
  constexpr double kLowest = 70, kHighest = 2400;  // what Tesseract believes
  tesseract_.SetPageSegMode(mode);
  tesseract_.SetScan(scan.gray.get(), int(std::clamp(scan.resolution, kLowest, kHighest)));
}

Reading Engine::Read(Scan const& scan, PageSegMode mode) {
  Show(scan, mode);
  Scan level;
  if (mode == PSM_AUTO) {  // which reads lines that run down, too, but misses some
    std::unique_ptr<PageIterator> const lines(tesseract_.AnalyseLayout());
    int const quarters = lines ? QuartersToLevel(*lines) : 0;
    if (quarters) {
      level = Turned(scan, quarters);
      Show(level, mode);
    }
  }
  Scan const& shown = level.gray ? level : scan;
  Reading reading;
  if (!tesseract_.Recognize(nullptr)) reading = ReadingOf(tesseract_, shown);
  tesseract_.Clear();
  if (mode == PSM_AUTO && performance_ != OcrPerformance::Fast) reading.unread = ShareOutside(shown, reading.places);
  return reading;
}

void Engine::Recognize() {
  result_.clear();
  if (mode_ == PSM_OSD_ONLY || mode_ == PSM_AUTO_ONLY) return;
  if (!MayHoldText(scan_.gray.get())) return;

  OneThread const alone;
  constexpr size_t kOfPixel = 16;  // Tesseract leaves words out where it gets less, or ends the process
  RequireMemory(kOfPixel * size_t(pixGetWidth(scan_.gray.get())) * size_t(pixGetHeight(scan_.gray.get())));
  MemoryWatch const memory;
  if (performance_ == OcrPerformance::Fast) {
    result_ = Read(scan_, mode_).words;
    memory.Check();
    return;
  }
  Scan page = Prepared(scan_);
  if (isLatin_ && IsUpsideDown(page)) page = Turned(page, 2);
  Reading best = Read(page, mode_);
  constexpr double kClearly = 1.2;
  bool const isThorough = performance_ == OcrPerformance::Accurate;
  auto const tryAgain = [&](int quarters, PageSegMode mode) {
    Reading other = Read(Turned(page, quarters), mode);
    bool const isBetter = other.evidence > std::max(best.evidence * kClearly, best.evidence);
    if (isBetter) best = std::move(other);
    return isBetter;
  };
  // Specks among the letters make them seem smaller than they are: then the caller may know better.
  constexpr double kFar = 1.5, kDoubtful = 80;
  double const given = scan_.resolution / std::hypot(page.right.h, page.right.v);
  if (best.confidence < kDoubtful && given > kFar * page.resolution) {
    double const seen = std::exchange(page.resolution, given);
    if (!tryAgain(0, mode_)) page.resolution = seen;
  }
  // Photographs have few letters, which are none for the most part: a strip tells whether it is worth while.
  auto const isUpsideDown = [&] {
    Reading const turned = Read(Turned(StripWithLetters(page), 2), mode_);
    return turned.evidence > 0 && turned.confidence > kClearly * best.confidence;
  };
  constexpr size_t kOfTable = 50;  // words: shaded with dots, it looks like a photograph
  auto const mayBeTurned = [&] { return page.hasLetters ? isUpsideDown() : best.words.size() > kOfTable; };
  if (isThorough || (best.confidence < 60 && mayBeTurned())) tryAgain(2, mode_);
  constexpr double kMuch = 0.1;  // of its letters; lines get lost where most are Korean or Chinese
  bool const hasText = page.hasLetters && (best.evidence > 0 || best.words.empty());
  bool const lacksText = best.confidence < kDoubtful || best.unread > kMuch;
  if (mode_ == PSM_AUTO && (isThorough || (hasText && lacksText))) tryAgain(0, PSM_SINGLE_BLOCK);
  memory.Check();
  result_ = std::move(best.words);
}

class Factory final : public OCREngineFactory {
  std::unique_ptr<OCREngine> Create(COCRParams const& parameters) override {
    return std::make_unique<Engine>(parameters);
  }
};

}  // namespace

extern "C" __attribute__((visibility("default"))) Factory Tesseract3EngineFactory;
Factory Tesseract3EngineFactory;
