// The engine's texts, paths and names. Scopes own the first two; they are for use on the thread that made them, while
// its library runs.
#pragma once

#include "engine/api/core.h"
#include "engine/api/hx_extra.h"
#include "framework/scope_guard.h"
#include "framework/strings.h"

class CoreText {
 public:
  CoreText();
  explicit CoreText(WString const& text);
  explicit CoreText(CoreTextHandle text) : text_(text) {}  // takes it over
  static CoreText Copy(CoreTextHandle text);               // leaves it to its owner

  CoreTextHandle Get() const { return text_.Get(); }
  WString ToWString() const;

 private:
  CoreHolder<HXExtra::DestroyText> text_;
};

// A path on disk.
class CorePathName {
 public:
  explicit CorePathName(WString const& path);  // throws std::runtime_error for an empty one
  ~CorePathName();
  CorePathName(CorePathName const&) = delete;
  CorePathName& operator=(CorePathName const&) = delete;

  CorePath Get() const { return path_; }

 private:
  CorePath path_;
};

WString CorePathToWString(CorePath path);

inline Atom MakeAtom(WString const& name) { return Core::MakeAtom(WStringToString(name).c_str()); }
inline WString AtomToWString(Atom atom) { return StringToWString(Core::GetAtomText(atom)); }
