/*
 * Finds fonts by name, style or character, among those of the machine and in the directories of
 * the thread's options, and opens their programs. FontList gathers a FontFile for each font, from
 * Fontconfig or else by opening the files, then sorts them, drops doubles and indexes their names.
 * Threads share the present list under a lock, and each holds on to the one it got, together with
 * its SystemFont objects. Find, Substitute, LookAlike and WithCharacter choose a file and pass it
 * to Get; the program itself is loaded later, by Open.
 */
#include "engine/fonts/system_font.h"

#include <fontconfig/fontconfig.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <mutex>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/api/late_library.h"
#include "engine/api/library_memory.h"
#include "engine/base/error.h"
#include "engine/base/file.h"
#include "engine/base/folder.h"
#include "engine/base/thread.h"
#include "engine/fonts/embedded_program.h"

namespace {

namespace lib {

constexpr LateLibrary kFontconfig{"libfontconfig.so.1", "libfontconfig1", "Fonts of the machine", Refuse};
LATE_FUNCTION(kFontconfig, FcCharSetCount)
LATE_FUNCTION(kFontconfig, FcCharSetEqual)
LATE_FUNCTION(kFontconfig, FcCharSetHasChar)
LATE_FUNCTION(kFontconfig, FcConfigAppFontAddDir)
LATE_FUNCTION(kFontconfig, FcConfigBuildFonts)
LATE_FUNCTION(kFontconfig, FcConfigCreate)
LATE_FUNCTION(kFontconfig, FcConfigDestroy)
LATE_FUNCTION(kFontconfig, FcConfigGetFilename)
LATE_FUNCTION(kFontconfig, FcConfigGetCacheDirs)
LATE_FUNCTION(kFontconfig, FcConfigGetFonts)
LATE_FUNCTION(kFontconfig, FcConfigParseAndLoadFromMemory)
LATE_FUNCTION(kFontconfig, FcConfigUptoDate)
LATE_FUNCTION(kFontconfig, FcFontSetCreate)
LATE_FUNCTION(kFontconfig, FcFontSetDestroy)
LATE_FUNCTION(kFontconfig, FcFreeTypeQueryAll)
LATE_FUNCTION(kFontconfig, FcInitLoadConfigAndFonts)
LATE_FUNCTION(kFontconfig, FcPatternGetBool)
LATE_FUNCTION(kFontconfig, FcPatternGetCharSet)
LATE_FUNCTION(kFontconfig, FcPatternGetInteger)
LATE_FUNCTION(kFontconfig, FcPatternGetString)
LATE_FUNCTION(kFontconfig, FcStrListDone)
LATE_FUNCTION(kFontconfig, FcStrListNext)

}  // namespace lib

// What counts of a name when it is looked for: small letters and digits, and all that is not ASCII.
std::string KeyOf(std::string_view name) {
  std::string key;
  for (char const c : name) {
    bool const isCapital = c >= 'A' && c <= 'Z';
    // "Arial,Bold Italic" becomes "arialbolditalic". Bytes above 0x7F stay as they are, so names
    // in other scripts still have a key, while a name of nothing but signs has an empty one.
    if (isCapital || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || (c & 0x80)) key += isCapital ? c + 32 : c;
  }
  return key;
}

bool Contains(std::string_view text, std::string_view part) { return text.find(part) != std::string_view::npos; }

// ---- The standard fonts ---------------------------------------------------------------------------------------------

struct StandardFont {
  char const* name;
  char const* file;  // in the resources
  // Null for the two symbol fonts, for which LookAlike then finds nothing.
  char const* lookAlike = nullptr;
};
// The text fonts in groups of four: regular, bold, italic, both.
constexpr StandardFont kStandardFonts[] = {
    {"Helvetica", "LiberationSans-Regular.ttf", "texgyreheros-regular.otf"},
    {"Helvetica-Bold", "LiberationSans-Bold.ttf", "texgyreheros-bold.otf"},
    {"Helvetica-Oblique", "LiberationSans-Italic.ttf", "texgyreheros-italic.otf"},
    {"Helvetica-BoldOblique", "LiberationSans-BoldItalic.ttf", "texgyreheros-bolditalic.otf"},
    {"Times-Roman", "LiberationSerif-Regular.ttf", "texgyretermes-regular.otf"},
    {"Times-Bold", "LiberationSerif-Bold.ttf", "texgyretermes-bold.otf"},
    {"Times-Italic", "LiberationSerif-Italic.ttf", "texgyretermes-italic.otf"},
    {"Times-BoldItalic", "LiberationSerif-BoldItalic.ttf", "texgyretermes-bolditalic.otf"},
    {"Courier", "LiberationMono-Regular.ttf", "texgyrecursor-regular.otf"},
    {"Courier-Bold", "LiberationMono-Bold.ttf", "texgyrecursor-bold.otf"},
    {"Courier-Oblique", "LiberationMono-Italic.ttf", "texgyrecursor-italic.otf"},
    {"Courier-BoldOblique", "LiberationMono-BoldItalic.ttf", "texgyrecursor-bolditalic.otf"},
    {"Symbol", "PlainSymbols.ttf"},
    {"ZapfDingbats", "PlainDingbats.ttf"},
};
// Numbers in the table above: a family plus its styles, so that 4 + 1 + 2 = 7 is Times-BoldItalic.
// Whoever moves a row has to change these too.
enum : int { kSans = 0, kSerif = 4, kMono = 8, kSymbol = 12, kDingbats = 13, kBold = 1, kItalic = 2 };

struct StandardName {
  // Negative when the name is not that of a standard font.
  int number = -1;
  bool isAlias = false;  // a font of its own, which may be installed
};

// "Helvetica-Bold", "Arial,BoldItalic", "TimesNewRomanPS-BoldMT" and so on, but not "Arial Narrow".
StandardName FindStandardName(std::string_view key) {
  struct Family {
    std::string_view key;
    int number;
    bool isAlias;
  };
  // The first family that fits is final, so a longer name has to stand before its own beginning:
  // with "times" first, "timesnewroman" would leave "newroman", which is no word of style.
  static constexpr Family kFamilies[] = {
      {"helvetica", kSans, false},        {"arial", kSans, true},
      {"timesnewroman", kSerif, true},    {"times", kSerif, false},
      {"couriernew", kMono, true},        {"courier", kMono, false},
      {"symbol", kSymbol, false},         {"itczapfdingbats", kDingbats, false},
      {"zapfdingbats", kDingbats, false},
  };
  struct Word {
    std::string_view key;
    int style;
  };
  static constexpr Word kWords[] = {{"bold", kBold},
                                    {"italic", kItalic},
                                    {"oblique", kItalic},
                                    {"roman", 0},
                                    {"regular", 0},
                                    {"normal", 0},
                                    {"ps", 0},
                                    {"mt", 0}};
  // Cuts the start off the key when it fits, so each success leaves less to read.
  auto const takes = [&](std::string_view start) {
    bool const does = key.substr(0, start.size()) == start;
    if (does) key.remove_prefix(start.size());
    return does;
  };
  for (Family const& family : kFamilies) {
    if (!takes(family.key)) continue;
    int style = 0;
    // All that follows the family must be known words. "timesnewromanpsboldmt" leaves "ps", "bold"
    // and "mt", which makes 4 + 1 = 5; "arialnarrow" leaves "narrow" and is no standard name.
    while (!key.empty()) {
      auto const word = std::find_if(std::begin(kWords), std::end(kWords), [&](Word one) { return takes(one.key); });
      if (word == std::end(kWords)) return {};
      style |= word->style;
    }
    // Symbol fonts have a single style, so words such as "bold" are accepted but change nothing.
    return {family.number < kSymbol ? family.number + style : family.number, family.isAlias};
  }
  return {};
}

// ---- The installed fonts --------------------------------------------------------------------------------------------

struct FontFile {
  std::string path, name;
  int index = 0;
  size_t place = 0;  // the directories given at start-up come first, in their order
  int format = 0;    // the better ones first
  bool isFixedPitch = false, isSerif = false, isItalic = false, isBold = false, isColour = false;
  int weight = 0, width = 0;                                  // as the library counts them
  int plainness = 0;                                          // neither bold nor slanted nor narrow
  std::vector<std::string> fullNames, styledNames, families;  // in several languages; family and style
  FcCharSet* characters = nullptr;                            // null where only the font itself can tell
  uint32_t characterCount = 0;

  // The low 16 bits are the number of the font in its file and the high ones that of the style:
  // 0x10000 is the first style of font 0.
  bool IsInstance() const { return index >> 16; }  // one of the styles of a variable font
  bool HasStyleOf(FontFile const& other) const {
    return std::tie(weight, width, isItalic) == std::tie(other.weight, other.width, other.isItalic);
  }
};

std::string Text(FcPattern* pattern, char const* what, int number = 0) {
  // The string belongs to the pattern, so it is copied. A missing value and an empty one look the
  // same to callers.
  FcChar8* text = nullptr;
  if (lib::FcPatternGetString(pattern, what, number, &text) != FcResultMatch) return {};
  return reinterpret_cast<char const*>(text);
}

std::vector<std::string> Texts(FcPattern* pattern, char const* what) {
  std::vector<std::string> texts;
  // Asks for value 0, 1, 2 and so on, and stops at the first that is missing or empty.
  for (std::string text; !(text = Text(pattern, what, int(texts.size()))).empty();) texts.push_back(std::move(text));
  return texts;
}

int Number(FcPattern* pattern, char const* what, int otherwise) {
  int number;
  return lib::FcPatternGetInteger(pattern, what, 0, &number) == FcResultMatch ? number : otherwise;
}

// Where the library finds a file of its configuration, the main one unless named.
std::string ConfigurationFile(FcConfig* config, char const* name = nullptr) {
  auto const* const bytes = reinterpret_cast<FcChar8 const*>(name);
  std::unique_ptr<FcChar8, void (*)(void*)> const path(lib::FcConfigGetFilename(config, bytes), std::free);
  return path ? reinterpret_cast<char const*>(path.get()) : "";
}

// The main file, without the others that only have rules for choosing a font: that is up to us, and to read them would
// take longer than all the rest. Empty where it is an unusual one.
std::string ReadConfiguration(FcConfig* config) {
  std::string text = BytesOnDisk(ConfigurationFile(config));
  constexpr std::string_view kOthers = "<include ignore_missing=\"yes\">conf.d</include>";
  size_t const place = text.find(kOthers);
  // Without exactly this line there is nothing to replace, and LoadFonts falls back to the
  // library's own way of loading.
  if (place == text.npos) return {};
  std::string others;
  for (std::string const& path : PathsIn(ConfigurationFile(config, "conf.d"))) {
    if (std::filesystem::path(path).extension() != ".conf") continue;
    std::string const rules = BytesOnDisk(path);
    // A plain search in the text, not a reading of the XML. A word that stands only in a remark
    // costs no more than one file read in vain.
    constexpr std::string_view kFontsAreThere[] = {"dir", "<include", "<selectfont", "\"scan\""};
    bool const isNeeded = std::any_of(std::begin(kFontsAreThere), std::end(kFontsAreThere),
                                      [&](std::string_view word) { return Contains(rules, word); });
    if (isNeeded) others += "<include>" + path + "</include>";
  }
  return text.replace(place, kOthers.size(), others);
}

FcConfig* LoadFonts() {
  std::unique_ptr<FcConfig, void (*)(FcConfig*)> config(lib::FcConfigCreate(),
                                                        [](FcConfig* config) { lib::FcConfigDestroy(config); });
  std::string text;
  // If the file cannot be read, the text stays empty, which leads to the fallback below.
  Attempt([&] { text = ReadConfiguration(config.get()); });
  auto const* const bytes = reinterpret_cast<FcChar8 const*>(text.c_str());
  bool const isLoaded = !text.empty() && lib::FcConfigParseAndLoadFromMemory(config.get(), bytes, FcTrue) &&
                        lib::FcConfigBuildFonts(config.get());
  // The caller owns the result in both cases. In the second the configuration begun here is
  // destroyed, and the library loads its usual one with all rules.
  return isLoaded ? config.release() : lib::FcInitLoadConfigAndFonts();
}

bool CanKeepCaches(FcConfig* config) {
  FcStrList* const list = lib::FcConfigGetCacheDirs(config);
  bool can = false;
  // Stops at the first folder that will do. The list has to be closed in any case, so there is no
  // return from within the loop.
  while (FcChar8 const* const folder = can ? nullptr : lib::FcStrListNext(list)) {
    // A folder that does not exist yet counts as writable if it could be made: the nearest parent
    // that exists is asked instead.
    std::filesystem::path path(reinterpret_cast<char const*>(folder));
    std::error_code error;
    while (path.has_relative_path() && !std::filesystem::exists(path, error)) path = path.parent_path();
    can = !access(path.c_str(), W_OK);
  }
  lib::FcStrListDone(list);
  return can;
}

template <class Procedure>
void ForEachFile(std::string const& folder, Procedure procedure) {
  constexpr size_t kMostFiles = 10000;
  std::vector<std::string> paths = PathsIn(folder);
  // The list grows while it is gone through: what is in a folder is added at the end, so files
  // nearer to the top come first. The limit counts folders as well as files.
  for (size_t i = 0; i < std::min(paths.size(), kMostFiles); i++) {
    // A copy, because adding to the list below may move its strings.
    std::string const path = paths[i];
    struct stat own, target;
    // Whatever has gone in the meantime, or is a link to nothing, is passed over.
    if (lstat(path.c_str(), &own) || stat(path.c_str(), &target)) continue;
    if (S_ISREG(target.st_mode)) procedure(path);
    if (!S_ISDIR(own.st_mode)) continue;  // links may lead in circles
    std::vector<std::string> const inner = PathsIn(path);
    paths.insert(paths.end(), inner.begin(), inner.end());
  }
}

// What the library tells of fonts.
struct InstalledFiles {
  struct Destroy {
    void operator()(FcConfig* config) const { lib::FcConfigDestroy(config); }
    void operator()(FcFontSet* fonts) const { lib::FcFontSetDestroy(fonts); }
  };
  // These two have the characters that the files refer to.
  std::unique_ptr<FcConfig, Destroy> config;
  std::unique_ptr<FcFontSet, Destroy> scanned;
  std::vector<FontFile> files;

  void Add(FcFontSet const* fonts);

  friend bool operator==(InstalledFiles const& a, InstalledFiles const& b) {
    // Compares file by file in the order found. Character sets are compared by what they hold,
    // since each search has its own pointers.
    return std::equal(a.files.begin(), a.files.end(), b.files.begin(), b.files.end(),
                      [](FontFile const& a, FontFile const& b) {
                        return std::tie(a.path, a.index, a.name, a.fullNames, a.styledNames, a.families) ==
                                   std::tie(b.path, b.index, b.name, b.fullNames, b.styledNames, b.families) &&
                               lib::FcCharSetEqual(a.characters, b.characters);
                      });
  }
};

// Never changes, so all threads may read it.
class FontList {
 public:
  // The present one, for the directories of the calling thread.
  static std::shared_ptr<FontList const> Get();

  explicit FontList(std::vector<std::string> directories);
  FontList(FontList const&) = delete;
  FontList& operator=(FontList const&) = delete;

  // Without the library nothing is checked, and such a list lasts until other directories are
  // asked for.
  bool IsUpToDate() const { return !installed_.config || lib::FcConfigUptoDate(installed_.config.get()); }
  std::vector<FontFile> const& Files() const { return files_; }  // by name
  // The pointer is good for as long as the list lives.
  FontFile const* Find(std::string const& key) const {
    auto const found = byKey_.find(key);
    return found == byKey_.end() ? nullptr : &files_[found->second];
  }

 private:
  InstalledFiles FindInstalled() const;
  void AddDirectories();
  void Add(FontFile file);
  void SortFiles();

  std::vector<std::string> const directories_;
  std::vector<std::string> folders_;  // the same, as they begin the paths of files
  InstalledFiles installed_;          // empty on machines without the library
  std::vector<FontFile> files_;
  std::unordered_map<std::string, size_t> byKey_;
};

std::shared_ptr<FontList const> FontList::Get() {
  static std::mutex mutex;
  static std::shared_ptr<FontList const> present;
  // Held while a new list is made, so that other threads wait for it instead of making the same
  // one again.
  std::lock_guard const lock(mutex);
  std::vector<std::string> const& directories = ThreadOptions().fontDirectories;
  if (!present || present->directories_ != directories || !present->IsUpToDate()) {
    // Threads that hold the old list keep it alive. There is one present list, so threads with
    // different directories replace each other's.
    present = std::make_shared<FontList>(directories);
  }
  return present;
}

FontList::FontList(std::vector<std::string> directories) : directories_(std::move(directories)) {
  std::error_code error;
  for (std::string const& directory : directories_) {
    // Add compares these with the beginnings of file paths, so they are made absolute and freed of
    // parts like "..".
    folders_.push_back(std::filesystem::absolute(directory, error).lexically_normal().string());
  }
  if (lib::kFontconfig.IsThere()) {
    RequireMemory();  // all threads would go on without the fonts that are left out for want of it
    installed_ = MakeWithMemory([this] { return FindInstalled(); });
    // Only the records move out. The configuration and the font set stay in installed_, as the
    // character sets belong to them.
    for (FontFile& file : std::exchange(installed_.files, {})) Add(std::move(file));
  } else {
    AddDirectories();
  }

  // Brings equal names together with the best in front, which the loop below depends on.
  SortFiles();
  // Variable fonts have one name for all their styles.
  for (size_t i = 1, first = 0; i < files_.size(); i++) {
    FontFile& file = files_[i];
    // Marks where a run of equal names begins. That first file keeps its name, so the rest can
    // still be compared with it after others have been renamed.
    if (file.name != files_[first].name) first = i;
    if (file.HasStyleOf(files_[first]) || file.styledNames.empty()) continue;
    // Else it is the same style, and another format says something else of its weight.
    if (KeyOf(file.styledNames[0]) != KeyOf(file.name)) file.name = file.styledNames[0];
  }
  // New names have broken the order, and doubles are only found when they are neighbours.
  SortFiles();
  // Of fonts with the same name, the first stays.
  files_.erase(
      std::unique(files_.begin(), files_.end(), [](FontFile const& a, FontFile const& b) { return a.name == b.name; }),
      files_.end());

  // A PostScript name counts more than a full name, that more than family and style, and these more than the name of a
  // family, which means its plainest font.
  for (size_t i = 0; i < files_.size(); i++) byKey_.emplace(KeyOf(files_[i].name), i);
  // A key that is taken is not overwritten, so what comes earlier in this order wins.
  for (auto const names : {&FontFile::fullNames, &FontFile::styledNames, &FontFile::families}) {
    // Numbers are sorted instead of the files, since byKey_ already refers to places in files_.
    std::vector<size_t> order(files_.size());
    for (size_t i = 0; i < order.size(); i++) order[i] = i;
    std::stable_sort(order.begin(), order.end(), [this](size_t a, size_t b) {
      // A family's name thus leads to its regular font, with plainness 0, and not to the bold one,
      // with 200 - 80 = 120. Equals stay in the order of their names.
      return std::tie(files_[a].plainness, files_[a].place) < std::tie(files_[b].plainness, files_[b].place);
    });
    for (size_t const i : order) {
      for (std::string const& name : files_[i].*names) byKey_.emplace(KeyOf(name), i);
    }
  }
}

InstalledFiles FontList::FindInstalled() const {
  InstalledFiles found;
  found.config.reset(LoadFonts());
  // Both ways of loading have failed, which is treated as want of memory.
  if (!found.config) throw std::bad_alloc();
  found.scanned.reset(lib::FcFontSetCreate());
  // Where the library cannot keep what it finds for the next process, it would say so on the caller's terminal.
  bool const keepsCaches = CanKeepCaches(found.config.get());
  for (std::string const& folder : folders_) {
    if (keepsCaches) {
      // Makes them application fonts of this configuration, which are fetched as their own set
      // below.
      lib::FcConfigAppFontAddDir(found.config.get(), reinterpret_cast<FcChar8 const*>(folder.c_str()));
      continue;
    }
    ForEachFile(folder, [&](std::string const& path) {
      int count;
      // All fonts in the file, with the styles of variable ones, are added to the set directly,
      // past the caches.
      lib::FcFreeTypeQueryAll(reinterpret_cast<FcChar8 const*>(path.c_str()), ~0u, nullptr, &count,
                              found.scanned.get());
    });
  }
  found.Add(keepsCaches ? lib::FcConfigGetFonts(found.config.get(), FcSetApplication) : found.scanned.get());
  found.Add(lib::FcConfigGetFonts(found.config.get(), FcSetSystem));
  return found;
}

void InstalledFiles::Add(FcFontSet const* fonts) {
  // There may be no set at all, which counts as an empty one.
  for (int i = 0; fonts && i < fonts->nfont; i++) {
    FcPattern* const pattern = fonts->fonts[i];
    FontFile file;
    file.path = Text(pattern, FC_FILE);
    file.index = Number(pattern, FC_INDEX, 0);
    file.name = Text(pattern, FC_POSTSCRIPT_NAME);
    if (file.name.empty()) file.name = Text(pattern, FC_FULLNAME);
    std::string const format = Text(pattern, FC_FONTFORMAT);
    // Of files that are otherwise equal, SortFiles prefers the lower number. Whatever gets 3 is
    // left out below.
    file.format = format == "TrueType" ? 0 : format == "CFF" ? 1 : format == "Type 1" ? 2 : 3;
    FcBool hasOutlines = FcFalse;
    lib::FcPatternGetBool(pattern, FC_OUTLINE, 0, &hasOutlines);
    FcBool isOfAllStyles = FcFalse;  // a variable font, whose styles follow
    lib::FcPatternGetBool(pattern, FC_VARIABLE, 0, &isOfAllStyles);
    if (!hasOutlines || file.format == 3 || isOfAllStyles || file.name.empty() || file.path.empty()) continue;
    if (file.IsInstance() && file.format != 0) continue;  // which nobody can make a font of its own
    // Files without a character set are left out too, so a record from the library has one, and
    // the comparison of two lists can rely on it.
    if (lib::FcPatternGetCharSet(pattern, FC_CHARSET, 0, &file.characters) != FcResultMatch) continue;

    file.weight = Number(pattern, FC_WEIGHT, FC_WEIGHT_NORMAL);
    // Some fonts for Urdu are bold by their names only.
    if (file.weight == FC_WEIGHT_NORMAL && Text(pattern, FC_STYLE) == "Bold") file.weight = FC_WEIGHT_BOLD;
    file.width = Number(pattern, FC_WIDTH, FC_WIDTH_NORMAL);
    int const slant = Number(pattern, FC_SLANT, FC_SLANT_ROMAN);
    file.isBold = file.weight >= FC_WEIGHT_DEMIBOLD;
    file.isItalic = slant != FC_SLANT_ROMAN;
    file.isFixedPitch = Number(pattern, FC_SPACING, FC_PROPORTIONAL) >= FC_MONO;
    FcBool isColour = FcFalse;
    file.isColour = lib::FcPatternGetBool(pattern, FC_COLOR, 0, &isColour) == FcResultMatch && isColour;
    file.fullNames = Texts(pattern, FC_FULLNAME);
    file.families = Texts(pattern, FC_FAMILY);
    for (std::string const& style : Texts(pattern, FC_STYLE)) {
      // Each family name with each style, as both may come in several languages.
      for (std::string const& family : file.families) file.styledNames.push_back(family + ' ' + style);
    }
    file.characterCount = lib::FcCharSetCount(file.characters);
    // The distance from a regular font: a bold italic one has 200 - 80 for its weight, 0 for its
    // width and 100 for its slant, 220 in all.
    file.plainness = std::abs(file.weight - FC_WEIGHT_NORMAL) + std::abs(file.width - FC_WIDTH_NORMAL) + slant;
    if (file.IsInstance() && !file.styledNames.empty()) {  // its other names are those of the whole font
      // "Foo Sans" with the style "Semi Bold" becomes "FooSans-SemiBold".
      file.name = Text(pattern, FC_FAMILY) + '-' + Text(pattern, FC_STYLE);
      file.name.erase(std::remove(file.name.begin(), file.name.end(), ' '), file.name.end());
      file.fullNames = file.styledNames;
    }
    files.push_back(std::move(file));
  }
}

// Without the library that knows the machine's fonts, there are only those delivered and those of the caller.
void FontList::AddDirectories() {
  for (std::string const& folder : folders_) {
    ForEachFile(folder, [this](std::string const& path) {
      std::shared_ptr<FontProgram const> program;
      // Asks for one font after another until there is none, which covers collections. A file that
      // is no font ends at once.
      for (int index = 0; (program = FontProgram::Open(path, index)); index++) {
        FontProgram::Facts const& facts = program->GetFacts();
        FontFile file;
        file.path = path;
        file.index = index;
        file.name = facts.postScriptName.empty() ? facts.fullName : facts.postScriptName;
        if (file.name.empty()) continue;
        file.format = 0;
        file.isFixedPitch = facts.isFixedPitch;
        file.isItalic = facts.isItalic;
        file.isBold = facts.isBold;
        file.weight = facts.weight;
        // Made up in place of the library's distances: 0 is regular, 100 bold or italic, 200 both.
        file.plainness = 100 * facts.isBold + 100 * facts.isItalic;
        file.fullNames = {facts.fullName};
        file.families = {facts.family};
        // WithCharacter then has to open the font to learn what it has.
        file.characters = nullptr;
        Add(std::move(file));
      }
    });
  }
}

// By name, the best of each name first.
void FontList::SortFiles() {
  auto const rank = [](FontFile const& file) {
    // Smaller is better, hence the inverted count, which puts the font with more characters first.
    // Path and number come last, so that the order does not depend on how the files were found.
    return std::tuple(std::string_view(file.name), file.place, file.plainness, file.IsInstance(), ~file.characterCount,
                      file.format, std::string_view(file.path), file.index);
  };
  std::sort(files_.begin(), files_.end(), [&](FontFile const& a, FontFile const& b) { return rank(a) < rank(b); });
}

void FontList::Add(FontFile file) {
  auto const holds = [&](std::string const& folder) {
    // The slash belongs to the comparison: else "/fonts" would also hold "/fonts2/a.ttf".
    return file.path.compare(0, folder.size() + 1, folder + '/') == 0;
  };
  // A file in none of the folders gets their count, and so comes after all that the caller has
  // named.
  file.place = size_t(std::find_if(folders_.begin(), folders_.end(), holds) - folders_.begin());
  std::string const family = file.families.empty() ? "" : KeyOf(file.families[0]);
  // "Sans Serif" has the word as well but means the opposite.
  file.isSerif = Contains(family, "serif") && !Contains(family, "sans");
  files_.push_back(std::move(file));
}

struct SystemFonts : ThreadPart {
  std::shared_ptr<FontList const> list;
  std::unordered_map<std::string, Ref<SystemFont>> known;
  // Weak, so that a program goes when nobody uses it; by path and number, so that fonts under
  // several names share it.
  std::unordered_map<std::string, std::weak_ptr<FontProgram const>> programs;
  std::shared_ptr<FontProgram const> latest;  // whoever asks what a font is may soon use it
};

std::shared_ptr<FontList const> InstalledFonts() {
  std::shared_ptr<FontList const>& list = Part<SystemFonts>().list;
  // A thread asks once and then stays with its list, even if fonts are installed or its
  // directories change later.
  if (!list) list = FontList::Get();
  return list;
}

std::string PlaceOf(std::string const& path, int index) { return path + '#' + std::to_string(index); }

}  // namespace

// One object for as long as the thread runs: callers borrow it.
Ref<SystemFont> SystemFont::Get(std::string const& path, int index, std::string name, bool isVertical) {
  // The key holds all that makes a font, for example "/f/a.ttf#0-Arial", or with "|" for vertical
  // writing. One file under two names is two fonts.
  Ref<SystemFont>& font = Part<SystemFonts>().known[PlaceOf(path, index) + (isVertical ? "|" : "-") + name];
  if (!font) font = new SystemFont(path, index, std::move(name), isVertical);
  return font;
}

// Null when there is no such file, be it there or among the installed ones.
Ref<SystemFont> SystemFont::FromResources(char const* file, std::string_view name, bool isVertical) {
  if (!ThreadOptions().fontDirectories.empty()) {
    // A look at the first directory spares making the list of installed fonts, which takes much
    // longer.
    std::string const path = ThreadOptions().fontDirectories[0] + '/' + file;
    if (!access(path.c_str(), R_OK)) return Get(path, 0, std::string(name), isVertical);
  }
  for (FontFile const& installed : InstalledFonts()->Files()) {
    // Only the name of the file counts, wherever it is installed. Without a slash the search gives
    // npos, and adding 1 makes it 0.
    size_t const slash = installed.path.rfind('/') + 1;
    if (installed.path.compare(slash, std::string::npos, file)) continue;
    return Get(installed.path, installed.index, std::string(name), isVertical);
  }
  return nullptr;
}

Ref<SystemFont> SystemFont::Find(std::string_view name, bool isVertical) {
  std::string const key = KeyOf(name);
  if (key.empty()) return nullptr;
  StandardName const standard = FindStandardName(key);
  if (standard.number >= 0 && !standard.isAlias) {
    // Readers know it by no other spelling.
    StandardFont const& font = kStandardFonts[standard.number];
    if (Ref<SystemFont> found = FromResources(font.file, font.name, isVertical)) return found;
  }
  // Also reached by a standard name whose own file is not there.
  if (FontFile const* const file = InstalledFonts()->Find(key)) {
    return Get(file->path, file->index, file->name, isVertical);
  }
  // "Arial" is the installed font if there is one, and otherwise the delivered Liberation Sans
  // under the name that was asked for.
  return standard.isAlias ? FromResources(kStandardFonts[standard.number].file, name, isVertical) : nullptr;
}

Ref<SystemFont> SystemFont::Read(std::string bytes, int index) {
  std::shared_ptr<FontProgram const> program = FontProgram::Read(std::move(bytes), index);
  if (!program) return nullptr;
  FontProgram::Facts const& facts = program->GetFacts();
  std::string const& name = facts.postScriptName.empty() ? facts.fullName : facts.postScriptName;
  // Without a path, and not among the thread's known fonts: reading the same bytes twice gives two
  // fonts.
  Ref<SystemFont> font = new SystemFont({}, index, name.empty() ? "Unnamed" : name, false);
  // Has to be set here, as Open could not find the program by an empty path.
  font->program_ = std::move(program);
  return font;
}

Ref<SystemFont> SystemFont::LookAlike(std::string_view name) {
  std::string const key = KeyOf(name);
  StandardName const standard = FindStandardName(key);
  // "Courier New" gets a look-alike when it is not installed, whereas "Arial" gets none in any
  // case.
  bool const isMono = standard.number >= kMono && standard.number < kSymbol;  // also under another name
  if (standard.number < 0 || (standard.isAlias && !isMono) || (standard.isAlias && InstalledFonts()->Find(key)))
    return nullptr;
  StandardFont const& font = kStandardFonts[standard.number];
  return font.lookAlike ? FromResources(font.lookAlike, font.name, false) : nullptr;
}

bool SystemFont::IsStandard(std::string_view name) {
  StandardName const standard = FindStandardName(KeyOf(name));
  return standard.number >= 0 && !standard.isAlias;
}

void SystemFont::ForEach(std::function<bool(Ref<SystemFont> const&)> const& procedure) {
  // Keeps the list alive while the caller's procedure runs.
  std::shared_ptr<FontList const> const list = InstalledFonts();
  for (FontFile const& file : list->Files()) {
    if (!procedure(Get(file.path, file.index, file.name, false))) return;
  }
}

namespace {

// Names tell more than flags, which many files leave out.
SystemFont::Wanted ReadName(SystemFont::Wanted wanted) {
  std::string const key = KeyOf(wanted.name);
  auto const says = [&key](std::initializer_list<std::string_view> words) {
    return std::any_of(words.begin(), words.end(), [&key](std::string_view word) { return Contains(key, word); });
  };
  // Names can only add to the flags; what the caller has set stays set.
  wanted.isFixedPitch |= says({"courier", "mono", "typewriter", "consol"});
  wanted.isSerif |=
      says({"times", "garamond", "georgia", "palatino", "bookman", "century", "cambria"}) && !says({"gothic", "sans"});
  // "Demi" alone means half bold, but "DemiLight" is a light style.
  wanted.isBold |= says({"bold", "black", "heavy"}) || (says({"demi"}) && !says({"demilight"}));
  wanted.isItalic |= says({"italic", "oblique"});
  return wanted;
}

}  // namespace

Ref<SystemFont> SystemFont::Substitute(Wanted const& asked) {
  Wanted const wanted = ReadName(asked);
  if (!wanted.collection.empty()) {
    // Tried first for any collection, whatever the style. If the file is missing, the search goes
    // on as for other fonts.
    if (Ref<SystemFont> font = FromResources("wqy-microhei.ttc", "WenQuanYiMicroHei", false)) return font;
  }
  std::string const key = KeyOf(wanted.name);
  // Fixed pitch counts more than serifs. A bold font of fixed pitch gives 8 + 1 = 9, Courier-Bold.
  int number = wanted.isFixedPitch ? kMono : wanted.isSerif ? kSerif : kSans;
  number += (wanted.isBold ? kBold : 0) + (wanted.isItalic ? kItalic : 0);
  // These replace the number as a whole, together with its style.
  if (wanted.isSymbolic && Contains(key, "symbol")) number = kSymbol;
  if (Contains(key, "dingbat") || Contains(key, "wingding")) number = kDingbats;
  if (Ref<SystemFont> font = FromResources(kStandardFonts[number].file, kStandardFonts[number].name, false)) {
    return font;
  }
  std::vector<FontFile> const& files = InstalledFonts()->Files();
  // Hence the result is not null: some font, even an unfitting one, or an error.
  if (files.empty()) Fail(EngineError::ResourcesMissing, "there is no font at all");
  return Get(files[0].path, files[0].index, files[0].name, false);
}

Ref<SystemFont> SystemFont::WithCharacter(char32_t character, Wanted const& asked) {
  Ref<SystemFont> const first = Substitute(asked);
  if (first->Program().GlyphOfCharacter(character)) return first;
  Wanted const wanted = ReadName(asked);
  auto const rank = [&wanted](FontFile const& file) {
    // A wrong pitch weighs as much as wrong weight and slant together, and serifs the least. The
    // place still comes before all this, so a font in the caller's directories beats any other.
    int const difference = 4 * (file.isFixedPitch != wanted.isFixedPitch) + 2 * (file.isBold != wanted.isBold) +
                           2 * (file.isItalic != wanted.isItalic) + (file.isSerif != wanted.isSerif);
    return std::make_tuple(file.place, difference, file.plainness);
  };
  std::shared_ptr<FontList const> const list = InstalledFonts();
  auto const shows = [character](FontFile const& file) {
    // The character set answers without opening the file. Colour fonts are opened even so, since
    // they may have the character but no plain glyph for it.
    if (file.characters && !lib::FcCharSetHasChar(file.characters, character)) return false;
    if (file.characters && !file.isColour) return true;
    // The pointer that Open returns is gone after this line. The program lives on in the font or
    // as the latest one, so no other font may be opened before the last use of this reference.
    FontProgram const& program = *Get(file.path, file.index, file.name, false)->Open();
    return program.GlyphOfCharacter(character) && FindPlainGlyph(program, character);
  };
  FontFile const* best = nullptr;
  for (FontFile const& file : list->Files()) {
    // The rank is asked first because it costs little, while the other question may open a file.
    // Of equals the first by name stays.
    if ((!best || rank(file) < rank(*best)) && shows(file)) best = &file;
  }
  return best ? Get(best->path, best->index, best->name, false) : nullptr;
}

std::shared_ptr<FontProgram const> SystemFont::Open() const {
  // Set for fonts read from bytes, and after Program has been called.
  if (program_) return program_;
  auto& fonts = Part<SystemFonts>();
  std::weak_ptr<FontProgram const>& known = fonts.programs[PlaceOf(path_, index_)];
  std::shared_ptr<FontProgram const> program = known.lock();
  if (!program) {
    // The style of a variable font is worked out from the bytes of the whole file, which takes
    // time, so others with the same path and number find it through the weak pointer.
    known = program = index_ >> 16 ? FontProgram::Read(MakeInstance(KeptBytes::OfFile(path_).view, index_))
                                   : FontProgram::Open(path_, index_);
  }
  if (!program) Fail(EngineError::FileNotReadable, path_ + " is no font any more");
  // Does not set program_: whoever merely looks at many fonts leaves no more than the latest in
  // memory.
  return fonts.latest = program;
}

// From here on the font holds its program, which makes the reference good for as long as the font
// lives.
FontProgram const& SystemFont::Program() const { return *(program_ = Open()); }

SystemFont::Info const& SystemFont::GetInfo() const {
  if (!info_) {
    // A style of a variable font is made only when somebody uses it.
    std::shared_ptr<FontProgram const> const program = index_ >> 16 ? FontProgram::Open(path_, index_) : Open();
    if (!program) Fail(EngineError::FileNotReadable, path_ + " is no font any more");
    // The facts are copied, so the program may be let go, and later calls need no file.
    info_ = Info{program->GetFacts(), program->OutlineFormat(), program->IsCidKeyed()};
  }
  return *info_;
}
