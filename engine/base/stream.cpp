/*
 * Reads bytes through the Reader interface, whole or up to a limit, and wraps readers and writers
 * into the handles that callers hold. A handle is made with one of the two, and ReaderOf and
 * WriterOf tell by the null pointer which it lacks. HandOut passes ownership to the handle;
 * CloseStream ends it.
 */
#include "engine/base/stream.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/mapping.h"

struct CoreStreamBody {
  std::unique_ptr<Reader> reader;
  std::unique_ptr<Writer> writer;
};

namespace {

class CopyReader : public Reader {
 public:
  explicit CopyReader(std::string bytes) : bytes_(std::move(bytes)) {}

  size_t Read(char* buffer, size_t count) override {
    // At the end this leaves 0, which tells the caller that the data has ended.
    count = std::min(count, bytes_.size() - position_);
    std::memcpy(buffer, bytes_.data() + position_, count);
    position_ += count;
    return count;
  }

 private:
  std::string const bytes_;
  size_t position_ = 0;
};

}  // namespace

size_t ReadFully(Reader& reader, char* buffer, size_t count) {
  size_t done = 0;
  while (done < count) {
    size_t const read = reader.Read(buffer + done, count - done);
    if (!read) break;
    done += read;
  }
  return done;
}

std::string ReadAll(Reader& reader, size_t most) {
  struct Piece {
    std::unique_ptr<char[]> bytes;
    size_t size;
  };
  std::vector<Piece> pieces;  // each twice as large as the one before, since nobody knows how much will come
  size_t size = 0;
  for (size_t room = 1 << 14; size < most; room *= 2) {
    size_t const wanted = std::min(room, most - size);
    // A plain new leaves the bytes unset, where make_unique would first write zeros over them.
    Piece piece{std::unique_ptr<char[]>(new char[wanted]), 0};
    if (!pieces.empty()) TouchAhead(piece.bytes.get(), wanted);
    piece.size = ReadFully(reader, piece.bytes.get(), wanted);
    size += piece.size;
    pieces.push_back(std::move(piece));
    // ReadFully comes back short only at the end. With 40000 bytes, the first piece takes 16384
    // and the second 23616 of 32768, so no third is made.
    if (pieces.back().size < wanted) break;
  }
  std::string all;
  ReserveAhead(all, size);
  for (Piece const& piece : pieces) all.append(piece.bytes.get(), piece.size);
  return all;
}

std::unique_ptr<Reader> ReadCopy(std::string bytes) { return std::make_unique<CopyReader>(std::move(bytes)); }

CoreStream HandOut(std::unique_ptr<Reader> reader) { return new CoreStreamBody{std::move(reader), nullptr}; }
CoreStream HandOut(std::unique_ptr<Writer> writer) { return new CoreStreamBody{nullptr, std::move(writer)}; }

Reader& ReaderOf(CoreStream stream) {
  if (!stream || !stream->reader) Fail(EngineError::BadArgument);
  return *stream->reader;
}

Writer& WriterOf(CoreStream stream) {
  if (!stream || !stream->writer) Fail(EngineError::BadArgument);
  return *stream->writer;
}

void CloseStream(CoreStream stream) {
  // Takes ownership before Finish, so that the stream is destroyed even when Finish throws.
  std::unique_ptr<CoreStreamBody> const closed(stream);
  if (closed && closed->writer) closed->writer->Finish();
}
