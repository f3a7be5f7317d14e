// What a closed document has left behind: data in its file, which stays open for callers who go on with its pictures.
// They are copied when somebody asks for them. Only for this folder.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "engine/base/file.h"
#include "engine/base/held_data.h"
#include "engine/base/stream.h"
#include "engine/crypto/encryption.h"
#include "engine/objects/source.h"

namespace objects {

// A stream's data in a file.
struct DataInFile {
  std::shared_ptr<Source> file;
  uint64_t position, size;
  CryptMethod method = CryptMethod::None;
  std::shared_ptr<Encryption const> encryption = nullptr;
  uint32_t number = 0;  // of the object, and so the next
  uint16_t generation = 0;

  std::unique_ptr<Reader> Open() const;  // decrypted
};

// A file that somebody may write to, now that its document has closed.
class LeftFile {
 public:
  // Null when too many are open in this process, or when it is no file on disk that the document had opened itself.
  static std::shared_ptr<LeftFile const> Keep(std::shared_ptr<Source> source, FileStamp stamp);
  ~LeftFile();
  void Check() const;  // raises FileChanged when it holds something else

 private:
  LeftFile(std::shared_ptr<Source> source, FileStamp stamp);
  std::shared_ptr<Source> const source_;
  FileStamp const stamp_;
};

class LeftData {
 public:
  LeftData(std::shared_ptr<LeftFile const> file, DataInFile place) : file_(std::move(file)), place_(std::move(place)) {}

  uint64_t Size() const { return copy_ ? copy_->size : place_->size; }  // more or less
  std::shared_ptr<HeldData const> const& Copy();

 private:
  std::shared_ptr<LeftFile const> file_;  // until there is a copy, as is the next
  std::optional<DataInFile> place_;
  std::shared_ptr<HeldData const> copy_;
};

}  // namespace objects
