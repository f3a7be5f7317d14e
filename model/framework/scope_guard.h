// What must be undone when a scope is left, whichever way. Nothing here ever throws: failures are logged.
#pragma once

#include <utility>

#include "engine/api/raruziv_documents.h"
#include "framework/exceptions.h"

// ScopeGuard guard([&] { … });
template <class Function>
class ScopeGuard {
 public:
  explicit ScopeGuard(Function function) : function_(std::move(function)) {}
  ~ScopeGuard() {
    if (!dismissed_) RunAndLog(function_);
  }
  ScopeGuard(ScopeGuard const&) = delete;
  ScopeGuard& operator=(ScopeGuard const&) = delete;

  void Dismiss() { dismissed_ = true; }

 private:
  Function function_;
  bool dismissed_ = false;
};

template <Table table, int number, class Result, class Argument>
Argument ArgumentOf(Slot<table, number, Result(Argument)> const&);

// Owns what an engine function gave, and gives it back with another: CoreHolder<BrioSupport::CloseFile> file(…).
template <auto const& release, class Held = decltype(ArgumentOf(release))>
class CoreHolder {
 public:
  using Handle = Held;

  CoreHolder() = default;
  explicit CoreHolder(Handle handle) : handle_(handle) {}
  CoreHolder(CoreHolder&& other) noexcept : handle_(std::exchange(other.handle_, {})) {}
  CoreHolder& operator=(CoreHolder&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~CoreHolder() {
    if (handle_) RunAndLog([this] { release(handle_); });
  }

  Handle Get() const { return handle_; }
  explicit operator bool() const { return bool(handle_); }

  // Receives the handle of functions that answer through their argument.
  Handle* Receive() { return &handle_; }

 private:
  Handle handle_{};
};

// One reference to a document of the engine.
using CoreDocumentHolder = CoreHolder<RARuziv::ReleaseDocument>;

inline CoreDocumentHolder RetainCoreDocument(CoreDoc document) {
  RARuziv::RetainDocument(document);
  return CoreDocumentHolder(document);
}
