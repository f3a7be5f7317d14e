/*
 * Reserves a file beside the target path and opens it for writing; Commit moves it to that path
 * before handing over the open file, raising WriteFailed otherwise.
 */
#include "engine/document/replacement.h"

#include <system_error>

#include "engine/base/error.h"

namespace {

[[noreturn]] void FailFor(NewFile const& place) {
  Fail(EngineError::WriteFailed,
       place.Error() ? std::generic_category().message(place.Error()) : "it is no regular file");
}

}  // namespace

Replacement::Replacement(std::string const& path) : place_(path) {
  if (!place_.IsBeside()) FailFor(place_);
  file_ = File::OpenOnDisk(place_.Path(), FileOpenMode::Write);
}

std::unique_ptr<File> Replacement::Commit() {
  if (!place_.TakePlace()) FailFor(place_);
  return std::move(file_);
}
