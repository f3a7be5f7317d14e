// What no export does yet, so that the tests can see how it crosses.
#pragma once

#include <atomic>
#include <boost/shared_ptr.hpp>
#include <memory>
#include <numeric>
#include <optional>
#include <thread>

#include "engine/api/codes_objects.h"
#include "engine/api/core.h"
#include "framework/exceptions.h"
#include "framework/handles.h"
#include "framework/scope_guard.h"
#include "interop/callbacks.h"
#include "interop/streams.h"

// Small native types for the ways a call can cross to managed code: objects returned by base
// class, a procedure that the caller implements, a settings record, an object bound to its thread,
// and streams. CProbe is the hub. It throws by name, keeps what its setters get, calls back into
// CAsk, the monitor and the report procedure, and pumps bytes through the engine's file and stream
// calls. The counters of CBoundImpl are shared by the whole process, so a test compares them
// before and after.
class CShape {
 public:
  virtual ~CShape() = default;
  virtual WString GetName() const { return u"shape"; }
};
class CCircle : public CShape {
 public:
  WString GetName() const override { return u"circle"; }
};
// MakeShape(2) returns one, whose nearest exported type is CCircle, and GetName still answers
// "circle".
class CHiddenCircle : public CCircle {};  // not exported

class CAsk {
 public:
  virtual ~CAsk() = default;
  // The second shape may be null: Ask and CSettings::Run both pass null.
  virtual bool Call(CShape const&, CShape*) { return false; }
};

// A record that keeps a procedure and has settings.
struct CSettings {
  // Not owned. Copying the settings copies just this pointer, so the procedure must outlive every
  // copy that is still run.
  CAsk* Asked = nullptr;
  int32_t Count = 0;
  // Without a procedure the answer is false. The shape is a temporary that dies when the call
  // returns.
  bool Run() const { return Asked && Asked->Call(CShape(), nullptr); }
};

// Bound to its thread, as the objects of documents are.
class CBoundImpl : public Disposable {
 public:
  explicit CBoundImpl(Container const& owner) : Disposable(owner) { ++alive; }

  // Atomic, because a release may come from another thread than the one that made the object.
  static inline std::atomic<int32_t> alive, releasedElsewhere;

 private:
  void Release() override {
    --alive;
    if (std::this_thread::get_id() != thread_) ++releasedElsewhere;
  }

  // Taken while the object is constructed, so Release compares against the thread that made it.
  std::thread::id const thread_ = std::this_thread::get_id();
};
class CBound : public HasImplementation<CBoundImpl> {
 public:
  CBound() : HasImplementation(CurrentLibrary()) {}
  void Use() const { implementation_->CheckObjectUsable(); }
  static int32_t GetAlive() { return CBoundImpl::alive; }
  static int32_t GetReleasedElsewhere() { return CBoundImpl::releasedElsewhere; }
};

class CProbe {
 public:
  CProbe() = default;
  explicit CProbe(WString const& text) : text_(text) {}
  explicit CProbe(CDotNetStreamFile* stream) : kept_(OpenFile(stream)) {}

  // ---- Failures and text

  void Throw(std::string const& kind) const {
    if (kind == "invalid_argument") throw std::invalid_argument(kind);
    if (kind == "domain_error") throw std::domain_error(kind);
    if (kind == "overflow_error") throw std::overflow_error(kind);
    if (kind == "out_of_range") throw std::out_of_range(kind);
    if (kind == "length_error") throw std::length_error(kind);
    if (kind == "bad_alloc") throw std::bad_alloc();
    // Not derived from std::exception, so handlers for that type do not see it.
    if (kind == "number") throw 1;
    if (kind == "engine") Core::Raise(EngineError::BadPage);
    if (kind == "without code") ReportWithoutCode([] { Core::Raise(EngineError::BadPage); });
    // Any name that is not listed ends here and becomes the message.
    throw BadInput(kind);
  }

  std::optional<WString> GetText() const { return text_; }
  void SetText(std::optional<WString> const& text) { text_ = text; }
  static std::string Narrow(std::string const& text) { return text; }
  // Unchecked, so the mode after the last one is a number without an enumerator.
  static PageMode Next(PageMode mode) { return PageMode(int(mode) + 1); }

  // ---- Objects

  std::unique_ptr<CShape> MakeShape(int32_t kind) const {
    if (kind == 0) return std::make_unique<CShape>();
    if (kind == 1) return std::make_unique<CCircle>();
    if (kind == 2) return std::make_unique<CHiddenCircle>();
    return nullptr;
  }

  std::vector<boost::shared_ptr<CShape>> const& GetShapes() const { return shapes_; }
  void SetShapes(std::vector<boost::shared_ptr<CShape>> shapes) { shapes_ = std::move(shapes); }
  WString Join(std::vector<WString> const& texts) const {
    return std::accumulate(texts.begin(), texts.end(), WString());
  }

  CSettings GetSettings() const { return settings_; }  // a copy
  void SetSettings(CSettings const& settings) { settings_ = settings; }

  // ---- Procedures of the caller

  bool Ask(CAsk& ask) const {
    // Lives on the stack, so its address is good only until Ask returns. The second call is made
    // only if the first answered true.
    CCircle circle;
    return ask.Call(CShape(), &circle) && ask.Call(CShape(), nullptr);
  }

  // Answers how far it got.
  int32_t Follow(CProgressMonitor* monitor, CReportProc& report) {
    // A member and not a local, so that GetSteps still tells how far it got when a callback
    // throws: a throw in the second round leaves 1.
    steps_ = 0;
    CoreProgressMonitor record(*monitor);
    record.begin(&record);
    // Made after begin has returned, so end runs on every way out from there, exceptions included.
    ScopeGuard const end([&] { record.end(&record); });
    for (record.setDuration(3, &record); steps_ < record.getDuration(&record); steps_++) {
      record.setValue(steps_, &record);
      ReportToCaller(ReportKind::Warning, EngineError::BadPage, nullptr, nullptr, {}, &report);
    }
    return steps_;
  }
  int32_t GetSteps() const { return steps_; }

  // ---- Streams, through the engine

  static void CopyFile(CDotNetStreamFile* stream, CDotNetStreamFile* target, int32_t blockSize) {
    CoreHolder<BrioSupport::CloseFile> from = OpenFile(stream), to = OpenFile(target);
    std::vector<char> block(static_cast<size_t>(blockSize));
    // The last block may be short: 10 bytes in blocks of 4 are written as 4, 4 and 2, and the read
    // of 0 ends the loop.
    while (int32_t const count = BrioSupport::ReadFile(from.Get(), block.data(), blockSize)) {
      BrioSupport::WriteFile(to.Get(), block.data(), count);
    }
  }

  int32_t ReadKept(int64_t position) const {
    uint8_t byte;
    BrioSupport::SetFilePosition(kept_.Get(), position);
    // The byte is unsigned, so 255 stays distinct from the -1 that means nothing was read.
    return BrioSupport::ReadFile(kept_.Get(), &byte, 1) ? byte : -1;
  }
  int64_t GetKeptSize() const { return BrioSupport::GetFileSize(kept_.Get()); }
  void CloseKept() { kept_ = {}; }

  static void CopyNozzle(BaseInputNozzle& source, BaseOutputNozzle& target, int32_t blockSize) {
    CoreHolder<BrioSupport::CloseStream> from(OpenNozzle(source));
    std::vector<uint8_t> block(static_cast<size_t>(blockSize));
    while (int32_t const count = BrioSupport::ReadStream(block.data(), 1, uint32_t(blockSize), from.Get())) {
      // The target writes the whole vector, so it is cut to what was read, then grown again
      // because the next read may fill a full block.
      block.resize(size_t(count));
      target.write(block);
      block.resize(size_t(blockSize));
    }
  }

 private:
  static CoreHolder<BrioSupport::CloseFile> OpenFile(CDotNetStreamFile* stream) {
    CoreHolder<BrioSupport::CloseFile> file;
    EngineError const error =
        BrioSupport::OpenFile(GetStreamFileSys(), PathOf(stream), FileOpenMode::None, file.Receive());
    if (error != EngineError::None) Core::Raise(error);
    return file;
  }

  std::optional<WString> text_;
  std::vector<boost::shared_ptr<CShape>> shapes_;
  CSettings settings_;
  int32_t steps_ = 0;
  CoreHolder<BrioSupport::CloseFile> kept_;
};
