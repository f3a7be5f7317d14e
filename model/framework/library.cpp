/*
 * Starts the engine on the calling thread, counts what still needs it, and shuts it down with the
 * last holder. A CLibrary is one counted claim on the thread's CLibraryImpl. Exported calls take
 * claims of their own through BeginCall and EndCall, so a library terminated from inside a call
 * stays up until that call ends. The numbers of these calls also decide when kept things of the
 * engine are destroyed. The counters are plain integers and belong to the owner thread. Settings
 * go on to the engine, or to the thread's state for the log.
 */
#include "framework/library.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <stdexcept>

#include "color/color_profiles.h"
#include "engine/api/brio_support.h"
#include "engine/api/kx_extras.h"
#include "engine/api/quillery.h"
#include "engine/api/raruziv_drawing.h"
#include "framework/core_errors.h"
#include "framework/core_tables.h"
#include "framework/core_text.h"
#include "framework/exceptions.h"
#include "framework/resources_folder.h"

// Statics are never destroyed: threads may still work, and finalisers run, while the process ends.
extern "C" [[gnu::visibility("hidden")]] int __cxa_atexit(void (*)(void*), void*, void*) { return 0; }

namespace {

constexpr uint32_t kFlagOfTheLibrary = 0x8;  // not for the engine

// The subfolder names are appended without a slash, so the path of the resources has to end in
// one.
void StartCore(std::vector<WString> const& fontDirectories, WString const& cmapDirectory,
               WString const& unicodeDirectory, WString const& profileDirectory, uint32_t flags) {
  DecideResourcesLayout();
  WString const resources = FindResourcesFolder();
  auto const orDefault = [&](WString const& directory, char16_t const* byDefault) {
    return directory.empty() ? resources + byDefault : directory;
  };
  WString const cmaps = orDefault(cmapDirectory, u"CMap");
  WString const unicode = orDefault(unicodeDirectory, u"Unicode");
  WString const profiles = orDefault(profileDirectory, u"Color/Profiles");
  WString const module = ModuleDirectory();

  std::vector<WString> fonts = {resources + u"Font", cmaps};
  // Drops empty and repeated directories but keeps the order of the rest: resources, character
  // maps, environment, then the caller's.
  auto const addFonts = [&](WString const& directory) {
    bool const isNew = std::find(fonts.begin(), fonts.end(), directory) == fonts.end();
    if (isNew && !directory.empty()) fonts.push_back(directory);
  };
  static WString const& more = *new WString([] {  // read once: callers may change the environment on another thread
    char const* const value = std::getenv("KXE_ADDITIONAL_FONTS");
    return value ? StringToWString(value) : WString();
  }());
  addFonts(more);
  for (WString const& directory : fontDirectories) addFonts(directory);
  // These pointers look into the strings of `fonts`, which must not change from here until
  // InitializeCore has returned.
  std::vector<char16_t const*> fontTexts;
  for (WString const& directory : fonts) fontTexts.push_back(directory.c_str());
  char16_t const* const moduleText = module.c_str();
  char16_t const* const profileText = profiles.c_str();

  CoreStartRecord record;
  // Takes out the library's own bit: 0x9 reaches the engine as 0x1.
  record.flags = flags & ~kFlagOfTheLibrary;
  record.fontDirectories = fontTexts.data();
  record.fontDirectoryCount = uint32_t(fontTexts.size());
  record.cmapDirectory = cmaps.c_str();
  record.unicodeDirectory = unicode.c_str();
  record.libraryDirectories = &moduleText;
  record.libraryDirectoryCount = 1;
  record.profileDirectories = &profileText;
  record.profileDirectoryCount = 1;

  // One for the process, so threads that start at the same time pass through InitializeCore one
  // after another.
  static std::mutex oneAtATime;
  std::lock_guard lock(oneAtATime);
  int32_t const status = InitializeCore(record);
  if (status) throw QuilleryError(EngineError(status), {}, {}, u"Error during initialization");
}

}  // namespace

// ---- Start and end --------------------------------------------------------------------------------------------------

CLibrary::CLibrary(std::vector<WString> const& fontDirectories, WString const& cmapDirectory,
                   WString const& unicodeDirectory, WString const& profileDirectory, uint32_t flags) {
  ThreadState& thread = ThreadState::Make();
  if (!thread.library) {
    // An engine without a library is one in Shutdown, which clears the thread's pointer before it
    // disposes. Code run by that disposal must not start a second one.
    if (IsCoreStarted()) throw std::runtime_error("The library is being terminated on the current thread.");
    // With `false` the pointer adopts the new object's reference instead of adding one.
    boost::intrusive_ptr<CLibraryImpl> const library(new CLibraryImpl(thread.manager), false);
    StartCore(fontDirectories, cmapDirectory, unicodeDirectory, profileDirectory, flags);
    // Stored only after the start has succeeded: when StartCore throws, the thread has no library
    // and a later constructor can try again.
    thread.library = library;
  }
  library_ = thread.library;
  library_->Hold();
}

// The holder count is not atomic, so another thread must leave it alone.
CLibrary::~CLibrary() {
  if (library_ && library_->Manager().IsOwnerThread()) library_->LetGo();
}

// A thread without a library gets NotInitialized, one with a different library WrongThread.
// `library_` is reset after LetGo because it keeps the implementation alive during a shutdown.
void CLibrary::Terminate() {
  if (!library_) return;
  RequireLibraryInitialized();
  if (!library_->Manager().IsOwnerThread()) throw WrongThread();
  library_->LetGo();
  library_.reset();
}

bool CLibrary::Initialized() { return CLibraryImpl::Current(); }

void CLibraryImpl::Shutdown() noexcept {
  if (Current() != this) return;  // the thread's end came first
  // From here Initialized() is false on this thread, while `self` keeps the object alive until the
  // pending disposals have run.
  boost::intrusive_ptr<CLibraryImpl> const self = std::move(threadState->library);
  RunAndLog([this] { Dispose(); });
  threadState->manager->RunPendingDisposals();
}

void CLibraryImpl::Release() { TerminateCore(); }

// With `lastCall_` at 4, an outermost call becomes 5 and gets 0 back; one nested in it becomes 6
// and gets 5 back. The caller must hand that answer to EndCall.
uint64_t CLibraryImpl::BeginCall() {
  Hold();
  if (!innermostCall_) outermostCall_ = lastCall_ + 1;
  return std::exchange(innermostCall_, ++lastCall_);
}

void CLibraryImpl::EndCall(uint64_t outer) noexcept {
  innermostCall_ = outer;
  // Calls still running have numbers up to `innermostCall_`. A thing kept with 5 stays while call
  // 6 runs and goes when 6 returns to 5; at 0 everything goes.
  auto const isUnused = [this](Kept const& kept) { return kept.call >= innermostCall_; };
  for (;;) {
    auto const unused = std::find_if(kept_.begin(), kept_.end(), isUnused);
    if (unused == kept_.end()) break;
    // Moved out and erased before it is destroyed, and searched for anew each time, since the
    // destruction may begin calls that change `kept_`.
    Kept destroyed = std::move(*unused);
    kept_.erase(unused);
    // Marks the clearing up with the current call number, so a call begun by the destruction has a
    // higher number and does not count as clearing up.
    uint64_t const before = std::exchange(clearsUpIn_, destroyed.wasLeft ? innermostCall_ : kNoCall);
    destroyed.thing.reset();  // which may call the library again
    clearsUpIn_ = before;
  }
  constexpr uint32_t kCalls = 16;  // more often it would slow small calls down
  // Only outermost calls count. SweepAfterCall sets the counter to 65535, so the next one to end
  // passes the limit at once.
  if (!outer && ++callsSinceSweep_ >= kCalls) {
    callsSinceSweep_ = 0;
    KXExtras::EndCall();
  }
  // Must stay last: it may shut the library down and release this object.
  LetGo();
}

void CLibraryImpl::MakeRoom() noexcept {
  threadState->manager->RunPendingDisposals();
  // Equal while the outermost call runs alone; with call 6 inside call 5 the engine's sweep is
  // left out.
  if (innermostCall_ == outermostCall_) KXExtras::EndCall();
}

void CLibraryImpl::DestroyAfterUse(std::shared_ptr<void> thing, uint64_t call) {
  // Outside a call nothing is kept, and this reference ends with the parameter. Otherwise the
  // entry remembers whether a disposal handed it over.
  if (innermostCall_) kept_.push_back({std::move(thing), call, Manager().IsDisposing()});
}

bool CLibraryImpl::IsClearingUp() {
  CLibraryImpl const* const library = Current();
  return library ? library->clearsUpIn_ == library->innermostCall_ : IsCoreStarted();  // which ends with its library
}

void RequireLibraryInitialized() {
  if (!CLibrary::Initialized()) throw NotInitialized();
}

Container CurrentLibrary() {
  RequireLibraryInitialized();
  return *CLibraryImpl::Current();
}

CoreDoc GetLibraryTempDocument() {
  RequireLibraryInitialized();
  return KXExtras::GetTemporaryDocument();
}

// ---- Settings -------------------------------------------------------------------------------------------------------

bool CLibrary::GetAllowOpeningXFA() const { return KXExtras::GetAcceptXFA(); }
void CLibrary::SetAllowOpeningXFA(bool allow) { KXExtras::SetAcceptXFA(allow); }
bool CLibrary::GetAllowRelaxedSyntax() const { return KXExtras::GetRelaxedSyntax(); }
void CLibrary::SetAllowRelaxedSyntax(bool allow) { KXExtras::SetRelaxedSyntax(allow); }

// The engine takes the path of a file in the directory.
std::optional<WString> CLibrary::GetDefaultTempPath() const {
  CorePath const path = Quillery::GetTempPath(nullptr);
  if (!path) return std::nullopt;
  WString directory = CorePathToWString(path);
  // Cuts off the file name: "/tmp/filename" gives "/tmp", and "/filename" gives "/" because at
  // least one character stays.
  directory.resize(std::max<size_t>(directory.rfind(u'/'), 1));
  return directory;
}

void CLibrary::SetDefaultTempPath(std::optional<WString> const& path) {
  if (!path) return Quillery::SetTempPath(nullptr, nullptr);
  if (path->empty()) throw Refusal("Can't set temporary path to an empty file name");
  // Both "/tmp" and "/tmp/" become "/tmp/filename". Reading back() needs the check for an empty
  // path above.
  Quillery::SetTempPath(nullptr, CorePathName(*path + (path->back() == u'/' ? u"filename" : u"/filename")).Get());
}

void CLibrary::SetDefaultTempStore(TempStore store) {
  switch (store) {
    case TempStore::Disk:
      BrioSupport::SetTempFileSystem(nullptr);
      break;
    case TempStore::Memory:
      BrioSupport::SetMemoryLimit(0);
      BrioSupport::SetTempFileSystem(BrioSupport::GetMemoryFileSystem());
      break;
    default:
      throw Refusal("Unsupported temporary storage type");
  }
  // Reached only for a known store, so a refused value leaves both fields as they were.
  tempStore_ = store;
  memoryLimit_ = 0;
}

void CLibrary::SetDefaultTempStoreMemLimit(int32_t limit) {
  if (limit < 0) throw Refusal("Memory limit can't be less than 0");
  // Looks at this object's own record, so Memory must have been chosen through the same CLibrary
  // first.
  if (tempStore_ == TempStore::Disk) {
    throw Refusal("You can't change memory amount for Disk storage type");
  }
  BrioSupport::SetMemoryLimit(uint32_t(limit));
  memoryLimit_ = limit;
}

void CLibrary::ChangeWorkingSpace(WorkingSpace space, ColorProfile builtIn, WString const& path) {
  CoreErrorHandlerScope const errors;
  CoreProfileHolder profile;
  // The default value of ColorProfile stands for "use the path", which is what the overloads
  // taking a path pass.
  if (builtIn == ColorProfile()) {
    profile = LoadColorProfileFromFile(path);
  } else {
    RaisePassing(BrioColorHFT::ProfileFromCode(profile.Receive(), ProfileCode(builtIn)));
  }

  uint32_t family = 0, size = 0;
  if (profile) {
    BrioColorHFT::GetColorSpace(profile.Get(), &family);
    BrioColorHFT::GetSize(profile.Get(), &size);
  }
  // Indexed by WorkingSpace, so the order must be that of its values: Rgb, Cmyk, Gray. Without a
  // profile `family` is still 0, matches none and is refused before its bytes are read.
  constexpr uint32_t kFamilies[] = {FourCharacters("RGB "), FourCharacters("CMYK"), FourCharacters("GRAY")};
  if (family != kFamilies[int(space)]) {
    throw Refusal("An error occurred during setting the Working Space.");
  }
  std::vector<char> bytes(size);
  BrioColorHFT::GetBytes(profile.Get(), bytes.data());
  switch (space) {
    case WorkingSpace::Rgb:
      return RARuziv::SetRgbWorkingSpace(bytes.data(), size);
    case WorkingSpace::Cmyk:
      return RARuziv::SetCmykWorkingSpace(bytes.data(), size);
    case WorkingSpace::Gray:
      return RARuziv::SetGrayWorkingSpace(bytes.data(), size);
  }
}

CLogParams CLibrary::GetLogParams() const {
  // Asks for the thread's state, not for a running library. The answer is what this thread set,
  // even if another has redirected the log since.
  if (!threadState) throw NotInitialized();
  return threadState->logParams;
}

void CLibrary::SetLogParams(CLogParams const& parameters) {
  if (!threadState) throw NotInitialized();
  threadState->logParams = parameters;
  ApplyLogParams(parameters);
}

WString CLibrary::GetInstallLocation() { return ModuleDirectory(); }
WString CLibrary::GetResourceDirectory() { return FindResourcesFolder(); }
