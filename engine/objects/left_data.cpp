/*
 * Lets the data of a closed document stay in its file until somebody needs it in memory.
 * LeftFile::Keep decides whether the file may stay open and counts it while the LeftFile lives.
 * LeftData::Copy then reads the data once, and from there on serves its copy.
 */
#include "engine/objects/left_data.h"

#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "engine/base/error.h"
#include "engine/objects/stream.h"

namespace objects {
namespace {

std::atomic<int> files{0};

// Callers need most of what a process may open.
bool AreFilesLeft() {
  rlimit limit;
  // A limit of 1024 allows 256 files, one of 400 only 100; a limit that cannot be read allows
  // none.
  return !getrlimit(RLIMIT_NOFILE, &limit) && static_cast<rlim_t>(files) < std::min<rlim_t>(256, limit.rlim_cur / 4);
}

}  // namespace

std::unique_ptr<Reader> DataInFile::Open() const {
  std::unique_ptr<Reader> reader = file->Open(position, size);
  if (method == CryptMethod::None) return reader;
  return encryption->DecryptStream(method, number, generation, std::move(reader));
}

std::shared_ptr<LeftFile const> LeftFile::Keep(std::shared_ptr<Source> source, FileStamp stamp) {
  bool const lasts = source && source->IsOwner() && source->TheFile().FileSystem() == DiskFileSystem();
  if (!lasts || !AreFilesLeft()) return nullptr;
  return std::shared_ptr<LeftFile const>(new LeftFile(std::move(source), std::move(stamp)));
}

LeftFile::LeftFile(std::shared_ptr<Source> source, FileStamp stamp)
    : source_(std::move(source)), stamp_(std::move(stamp)) {
  files++;
}

LeftFile::~LeftFile() { files--; }

void LeftFile::Check() const {
  if (source_->TheFile().StillHolds(stamp_)) return;
  Fail(EngineError::FileChanged, "a closed document's, of which a part is needed");
}

std::shared_ptr<HeldData const> const& LeftData::Copy() {
  if (copy_) return copy_;
  file_->Check();
  HoldingWriter writer;
  CopyAll(*place_->Open(), writer);
  // Somebody may have written while the data was read. Failing here leaves file_ and place_ as
  // they were, and no copy.
  file_->Check();
  copy_ = writer.Take();
  place_.reset();
  file_.reset();
  return copy_;
}

}  // namespace objects
