/*
 * Finds the shared library of a text recognition engine, opens it and has its factory create the
 * engine. The parameters are checked first; then the engine's name yields both the file to look
 * for and the symbol to fetch from it. When either is missing, the error carries the message of
 * the dynamic loader.
 */
#include "ocr/loader.h"

#include <dlfcn.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <sstream>

#include "engine/api/late_library.h"
#include "framework/exceptions.h"
#include "platform/system.h"

namespace fs = std::filesystem;

namespace {

struct Plugin {
  void* library;  // stays loaded for good: its engines may live as long as the process
  fs::path folder;
};

// Returns at the first folder whose library opens. Until then it gathers the failures, for one
// error that lists both folders.
Plugin FindPlugin(std::string const& name) {
  fs::path const own = fs::path(LibraryDirectory()).parent_path();
  std::string failure;
  std::ostringstream places;
  bool wasThere = false;
  for (fs::path const& folder : {own, own.parent_path() / "lib"}) {
    fs::path const file = folder / ("lib" + name + ".so");
    if (void* const library = OpenLibrary(file.c_str(), RTLD_NODELETE)) return {library, folder};
    // Fetched before anything else can go through the dynamic loader, since dlerror tells only of
    // the latest failure.
    char const* const error = dlerror();
    std::error_code ignored;
    bool const isThere = fs::exists(file, ignored);
    // If the first folder has a file that does not open and the second has none, the first message
    // stays. With no file in either, the second one does.
    if (isThere || !wasThere) failure = error;  // what a library lacks says more than that there is none
    wasThere |= isThere;
    places << "    " << folder << '\n';
  }
  if (wasThere && name == "kxtesseract3") failure += " (Debian package libtesseract5)";
  throw Coded<std::runtime_error>(EngineError::Unsupported, "Could not find the " + name + " plugin: " + failure +
                                                                "\n  looked in: \n" + places.str());
}

bool IsNameLetter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
}

}  // namespace

std::unique_ptr<OCREngine> LoadOCREngine(COCRParams const& parameters) {
  std::string const& engine = parameters.Engine;
  if (!std::all_of(engine.begin(), engine.end(), IsNameLetter)) {  // it becomes a file whose code runs
    throw BadInput("The name of an OCR engine consists of letters, digits, '-' and '_'");
  }
  // NaN needs the first test: it would pass the second, as comparisons with it are false.
  if (!std::isfinite(parameters.Resolution) || parameters.Resolution <= 0) {
    throw BadInput("The resolution for text recognition must be above 0");
  }
  std::string name = "kx" + engine;
  // Only the file name is lowered. The symbol keeps the caller's case, so "tesseract3" finds the
  // same file as "Tesseract3" but asks it for another factory.
  for (char& c : name) c = char(c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c);
  auto const [library, folder] = FindPlugin(name);
  void* const factory = dlsym(library, (engine + "EngineFactory").c_str());
  if (!factory) {
    std::ostringstream place;
    place << folder;
    throw Coded<std::runtime_error>(EngineError::Unsupported,
                                    "Could not load the " + name + " plugin from " + place.str() + ": " + dlerror());
  }
  return static_cast<OCREngineFactory*>(factory)->Create(parameters);
}
