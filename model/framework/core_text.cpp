/*
 * Converts between UTF-16 strings and the engine's own texts and paths, and ties the release of
 * what the engine hands out to a scope.
 */
#include "framework/core_text.h"

#include <algorithm>
#include <stdexcept>

#include "engine/api/brio_support.h"
#include "framework/file_name.h"

namespace {

// Where other programs would end the text.
WString WithoutZeros(WString text) {
  // Zeros are taken out and what follows them is kept: a, zero, b becomes ab.
  text.erase(std::remove(text.begin(), text.end(), u'\0'), text.end());
  return text;
}

}  // namespace

CoreText::CoreText() : text_(HXExtra::CreateText()) {}

CoreText::CoreText(WString const& text)
    : text_(HXExtra::TextFromString(WithoutZeros(text).c_str(), TextFormat::Utf16Machine)) {}

CoreText CoreText::Copy(CoreTextHandle text) {
  CoreText copy;
  HXExtra::CopyText(copy.Get(), text);
  return copy;
}

WString CoreText::ToWString() const { return HXExtra::ReadText(Get()); }

CorePathName::CorePathName(WString const& path) {
  // Called for its checks alone: it throws for an empty path or one with a null character before
  // there is anything to release.
  FileNameOf(path);
  path_ = BrioSupport::MakePath(nullptr, Core::MakeAtom("WinUnicodePath"), path.c_str(), nullptr);
}

CorePathName::~CorePathName() {
  RunAndLog([this] { BrioSupport::ReleasePath(nullptr, path_); });
}

WString CorePathToWString(CorePath path) {
  CoreBlock text = nullptr;
  EngineError const error = BrioSupport::GetPathText(nullptr, path, Core::MakeAtom("WinUnicodePath"), &text);
  if (error != EngineError::None) throw InternalError("can't make file system representation");
  // Set up only once the call has succeeded. The text is read into the result before the guard
  // frees it.
  ScopeGuard const freeText([&] { BrioSupport::FreePathText(nullptr, text); });
  return BrioSupport::ReadPathText(text);
}
