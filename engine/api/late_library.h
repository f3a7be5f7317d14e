// Libraries that few files need and that take longer to load than most documents to open, and all under licences like
// the LGPL. Each comes with the first call of one of its functions, which are declared by the names they have there:
//
//   namespace lib {
//   constexpr LateLibrary kGif{"libgif.so.7", "libgif7", "GIF files", Refuse};
//   LATE_FUNCTION(kGif, DGifOpen)
//   }
//   …
//   lib::DGifOpen(&position, Read, nullptr);
//
// They stay on the machine, whose owner installs them. The NuGet package brings what loads at once, and of these the
// ones that it may pass on and that need nothing else (tools/nuget).
#pragma once

#include <dlfcn.h>

#include <atomic>
#include <string>

#include "engine/api/library_memory.h"

#define LATE_FUNCTION(library, name) LateFunction<decltype(&::name)> name{library, #name};

// Null when there is none, and not for want of memory.
inline void* OpenLibrary(char const* file, int flags = 0) {
  void* library = dlopen(file, RTLD_NOW | RTLD_NOLOAD | flags);
  for (int attempt = 0; !library && attempt < 2; attempt++) {
    RequireMemory();  // some end the process where they lack it as they start
    library = dlopen(file, RTLD_NOW | RTLD_LOCAL | flags);
  }
  return library;
}

struct LateLibrary {
  char const* file;
  char const* package;  // Debian's
  char const* purpose;
  void (*refuse)(std::string what);  // raises. It gets "GIF files without libgif.so.7 (Debian package libgif7)"

  bool IsThere() const { return Load(); }

  void* Find(char const* function) const {
    void* const library = Load();
    void* const found = library ? dlsym(library, function) : nullptr;
    if (!found) Refuse();
    return found;
  }

  void* Load() const { return OpenLibrary(file); }

  void Refuse() const { refuse(std::string(purpose) + " without " + file + " (Debian package " + package + ")"); }
};

template <class Function>
class LateFunction {
 public:
  constexpr LateFunction(LateLibrary const& library, char const* name) : library_(library), name_(name) {}

  template <class... Arguments>
  auto operator()(Arguments... arguments) const {
    void* function = function_.load(std::memory_order_acquire);
    if (!function) function_.store(function = library_.Find(name_), std::memory_order_release);
    return reinterpret_cast<Function>(function)(arguments...);
  }

 private:
  LateLibrary const& library_;
  char const* const name_;
  mutable std::atomic<void*> function_{nullptr};
};
