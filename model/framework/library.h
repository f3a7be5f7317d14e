// The library object. A thread can use the system while it holds one: the first starts the engine on the thread, the
// last one terminated ends it, with everything that was made there.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/api/codes_color.h"
#include "framework/disposal.h"
#include "framework/log.h"
#include "framework/scope_guard.h"
#include "framework/strings.h"
#include "framework/thread_state.h"

class CLibrary {
 public:
  // Directories and flags count for the first library of a thread only. An empty directory is that of the resources;
  // the font directories are searched after it. Throws QuilleryError when the engine does not start.
  explicit CLibrary(uint32_t flags = 0) : CLibrary(std::vector<WString>(), flags) {}
  explicit CLibrary(std::vector<WString> const& fontDirectories, uint32_t flags = 0)
      : CLibrary(fontDirectories, {}, {}, flags) {}
  CLibrary(std::vector<WString> const& fontDirectories, WString const& cmapDirectory, WString const& unicodeDirectory,
           uint32_t flags)
      : CLibrary(fontDirectories, cmapDirectory, unicodeDirectory, {}, flags) {}
  CLibrary(std::vector<WString> const& fontDirectories, WString const& cmapDirectory, WString const& unicodeDirectory,
           WString const& profileDirectory, uint32_t flags);

  // Ends the library. On another thread it changes nothing there or here; the thread's own end ends its library.
  ~CLibrary();
  CLibrary(CLibrary const&) = delete;
  CLibrary& operator=(CLibrary const&) = delete;

  void Terminate();  // a second time does nothing; throws on another thread

  static bool Initialized();  // whether the calling thread has a library

  // ---- Settings of the calling thread -------------------------------------------------------------------------------

  bool GetAllowOpeningXFA() const;
  void SetAllowOpeningXFA(bool allow);
  bool GetAllowRelaxedSyntax() const;
  void SetAllowRelaxedSyntax(bool allow);

  // A directory; none is the system's.
  std::optional<WString> GetDefaultTempPath() const;
  void SetDefaultTempPath(std::optional<WString> const& path);

  // The store, and the bytes that Memory may take; 0 is no limit. Reading gives what was set through this object.
  TempStore GetDefaultTempStore() const { return tempStore_; }
  void SetDefaultTempStore(TempStore store);
  int32_t GetDefaultTempStoreMemLimit() const { return memoryLimit_; }
  void SetDefaultTempStoreMemLimit(int32_t limit);

  // The profile that device colors mean, built in or from a file.
  void ChangeWorkingSpaceRGB(ColorProfile profile) { ChangeWorkingSpace(WorkingSpace::Rgb, profile, {}); }
  void ChangeWorkingSpaceRGB(WString const& path) { ChangeWorkingSpace(WorkingSpace::Rgb, {}, path); }
  void ChangeWorkingSpaceCMYK(ColorProfile profile) { ChangeWorkingSpace(WorkingSpace::Cmyk, profile, {}); }
  void ChangeWorkingSpaceCMYK(WString const& path) { ChangeWorkingSpace(WorkingSpace::Cmyk, {}, path); }
  void ChangeWorkingSpaceGray(ColorProfile profile) { ChangeWorkingSpace(WorkingSpace::Gray, profile, {}); }
  void ChangeWorkingSpaceGray(WString const& path) { ChangeWorkingSpace(WorkingSpace::Gray, {}, path); }

  // The log is one for the process, and follows whoever sets them last.
  CLogParams GetLogParams() const;
  void SetLogParams(CLogParams const& parameters);

  // ---- What is installed --------------------------------------------------------------------------------------------

  static std::string GetQRVNTVersion() { return "18.0.0"; }
  static WString GetKXEVersion() { return u"18.0.2"; }
  static WString GetInstallLocation();
  static WString GetResourceDirectory();

 private:
  static void ChangeWorkingSpace(WorkingSpace space, ColorProfile builtIn, WString const& path);

  boost::intrusive_ptr<CLibraryImpl> library_;  // null once terminated
  TempStore tempStore_ = TempStore::Disk;
  int32_t memoryLimit_ = 0;
};

// The engine on one thread, from its start to its end, and the owner of what belongs to no document.
class CLibraryImpl : public Disposable {
 public:
  static CLibraryImpl* Current() { return threadState ? threadState->library.get() : nullptr; }

  explicit CLibraryImpl(std::shared_ptr<DisposalManager> manager) : Disposable(std::move(manager)) {}

  // Counts what needs the library: library objects and exported calls. The last to let go shuts it down.
  void Hold() { ++holders_; }
  void LetGo() noexcept {
    if (--holders_ == 0) Shutdown();
  }
  void Shutdown() noexcept;

  // Exported calls are numbered as they begin. One that begins within another comes from a procedure of the caller,
  // which may well end what the outer call is working on.
  uint64_t BeginCall();  // answers the call around it
  void EndCall(uint64_t outer) noexcept;
  uint64_t LastCall() const { return lastCall_; }

  // Lets the engine destroy what nobody needs any more, before a call makes large things, unless a call around this one
  // may be using it.
  void MakeRoom() noexcept;

  // Lets the engine look for what nobody needs any more as soon as a call ends that has made large things.
  void SweepAfterCall() { callsSinceSweep_ = UINT16_MAX; }

  // Destroys a thing of the engine once no call that began after `call` can be using it.
  void DestroyAfterUse(std::shared_ptr<void> thing, uint64_t call);

  // Whether the calling thread destroys what others have left: what fails then is none of the call in progress.
  static bool IsClearingUp();

 private:
  void Release() override;

  struct Kept {
    std::shared_ptr<void> thing;
    uint64_t call;
    bool wasLeft;
  };

  int32_t holders_ = 0;
  uint64_t lastCall_ = 0;
  uint64_t innermostCall_ = 0;    // 0 is none
  uint64_t outermostCall_ = 0;    // or the last one
  uint32_t callsSinceSweep_ = 0;  // that have ended, but for those within others
  std::vector<Kept> kept_;
  static constexpr uint64_t kNoCall = UINT64_MAX;
  uint64_t clearsUpIn_ = kNoCall;
};

void RequireLibraryInitialized();  // throws std::runtime_error

// The calling thread's document for objects that belong to none, and its objects. The engine's own; good for the call.
CoreDoc GetLibraryTempDocument();
inline QorDoc GetLibraryTempStore() { return RARuziv::GetObjectStore(GetLibraryTempDocument()); }
