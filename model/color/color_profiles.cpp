/*
 * Reads an ICC file whole into memory and has the color engine make a profile of the bytes; a
 * failed opening throws, an oversized file gives an empty holder.
 */
#include "color/color_profiles.h"

#include <stdexcept>
#include <string>

#include "engine/api/brio_support.h"
#include "framework/core_errors.h"
#include "framework/core_text.h"

namespace {

constexpr int64_t kLargestProfile = 1 << 28;  // far beyond any real one

}  // namespace

CoreProfileHolder LoadColorProfileFromFile(WString const& path) {
  CoreHolder<BrioSupport::CloseFile> file;
  EngineError const error =
      BrioSupport::OpenFile(nullptr, CorePathName(path).Get(), FileOpenMode::Read, file.Receive());
  if (error != EngineError::None) {
    throw Coded<std::runtime_error>(error, "The profile could not be loaded from the specified path.\n");
  }
  CoreProfileHolder profile;
  int64_t const size = BrioSupport::GetFileSize(file.Get());
  if (size > kLargestProfile) return profile;
  std::string bytes(size, '\0');
  // Cuts the buffer to what was read, so that a short read does not pass trailing zeros on as
  // profile data.
  bytes.resize(BrioSupport::ReadFile(file.Get(), bytes.data(), int32_t(size)));
  RaisePassing(BrioColorHFT::ProfileFromBytes(profile.Receive(), bytes.data(), uint32_t(bytes.size())));
  return profile;
}
