#include "interop/text.h"

#include <dlfcn.h>

#include <cstdlib>
#include <cstring>

namespace {

bool RunsUnderMono() {
  // The second is for programs that load the runtime without sharing its symbols.
  return dlsym(RTLD_DEFAULT, "mono_get_root_domain") || dlopen("libmonosgen-2.0.so.1", RTLD_LAZY | RTLD_NOLOAD);
}

// Bytes in front of the text, the last four of which hold its length. A runtime frees the block from there.
size_t HeaderSize() {
  static size_t const size = RunsUnderMono() ? 4 : 8;
  return size;
}

}  // namespace

Bstr WStringToBstr(WString const& text) noexcept {
  size_t const bytes = text.size() * sizeof(char16_t);
  if (bytes > INT32_MAX) return nullptr;
  auto* block = static_cast<char*>(std::calloc(1, HeaderSize() + bytes + sizeof(char16_t)));
  if (!block) return nullptr;
  char* start = block + HeaderSize();
  auto const length = uint32_t(bytes);
  std::memcpy(start - sizeof length, &length, sizeof length);
  std::memcpy(start, text.data(), bytes);
  return reinterpret_cast<Bstr>(start);
}

void FreeBstr(Bstr text) noexcept {
  if (text) std::free(reinterpret_cast<char*>(text) - HeaderSize());
}

WString BstrToWString(char16_t const* text) { return WString(ViewOfBstr(text)); }

std::u16string_view ViewOfBstr(char16_t const* text) {
  if (!text) return {};
  uint32_t bytes;
  std::memcpy(&bytes, reinterpret_cast<char const*>(text) - sizeof bytes, sizeof bytes);
  return {text, bytes / sizeof(char16_t)};
}
