/*
 * Packs and unpacks Flate data with two libraries: libdeflate for data held in memory at once,
 * zlib for data that go in pieces or are damaged. FlateReader tries libdeflate on small or
 * expected input and otherwise falls back to Inflater, which gives what can be read before a
 * fault. FlateWriter holds its input back and starts zlib's compressor once that outgrows kAtOnce.
 * Inflate and Deflate work on whole strings; what libdeflate refuses, Inflate hands to a
 * FlateReader. CheckFlate and SizeOfFlate unpack just to learn about the data.
 */
#include <libdeflate.h>
#include <zlib.h>

#include <new>
#include <optional>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/mapping.h"
#include "engine/base/thread.h"
#include "engine/codecs/codec.h"

namespace {

constexpr size_t kHeader = 2;  // bytes of zlib's header
constexpr int kLevel = 6;
// Data up to this size are packed and unpacked at once, which is more than twice as fast. The state of a compressor
// takes as much memory.
constexpr size_t kAtOnce = size_t{1} << 18;
constexpr size_t kMostExpected = size_t{1} << 25;  // the same, for whoever wants all

Bytef* Bytes(char const* text) { return reinterpret_cast<Bytef*>(const_cast<char*>(text)); }
// zlib counts in uInt, which may be narrower than size_t. Run and Compress leave what exceeds 1
// GiB for another round.
uInt Clamp(size_t size) { return uInt(std::min(size, size_t{1} << 30)); }

// Decodes bare deflate data: zlib's header and checksum are what damaged files lack first.
class Inflater {
 public:
  Inflater() {
    if (inflateInit2(&stream_, -MAX_WBITS) != Z_OK) throw std::bad_alloc();
  }
  ~Inflater() { inflateEnd(&stream_); }
  // zlib's inner state points back at its z_stream, so the object must stay where it was made.
  Inflater(Inflater const&) = delete;
  Inflater& operator=(Inflater const&) = delete;

  // Takes what it uses from `input`.
  size_t Run(std::string_view& input, char* buffer, size_t room) {
    stream_.next_in = Bytes(input.data());
    stream_.avail_in = Clamp(input.size());
    stream_.next_out = Bytes(buffer);
    stream_.avail_out = Clamp(room);
    status_ = inflate(&stream_, Z_NO_FLUSH);
    if (status_ == Z_MEM_ERROR) throw std::bad_alloc();
    input.remove_prefix(size_t(stream_.next_in - Bytes(input.data())));
    return size_t(stream_.next_out - Bytes(buffer));
  }
  // Z_BUF_ERROR just means no progress for want of input or room, which more of either can mend.
  bool Damaged() const { return status_ != Z_OK && status_ != Z_BUF_ERROR && status_ != Z_STREAM_END; }
  bool IsWhole() const { return status_ == Z_STREAM_END; }
  bool Ended() const { return Damaged() || IsWhole(); }

 private:
  z_stream stream_{};
  int status_ = Z_OK;
};

// The first byte needs 8 (deflate) in its low four bits and a top bit of 0, both bytes together
// must divide by 31, and a preset dictionary (0x20) is refused. So 78 9C passes: 0x789C is 30876,
// or 31 * 996.
bool IsZlibHeader(std::string_view data) {
  if (data.size() < kHeader) return false;
  unsigned const method = uint8_t(data[0]), flags = uint8_t(data[1]);
  return (method & 0x8F) == 8 && (method << 8 | flags) % 31 == 0 && !(flags & 0x20);
}

// Where the deflate data begins. Some files lack the header or have a wrong one, or line ends before it.
size_t DeflateStart(std::string_view data) {
  if (IsZlibHeader(data)) return kHeader;
  size_t const text = std::min(data.find_first_not_of("\r\n"), data.size());
  if (IsZlibHeader(data.substr(text))) return text + kHeader;
  // Without a header there are two guesses: bare data from the start, or a wrong header of two
  // bytes. The first to yield bytes without damage wins; otherwise the one that got further, or 0
  // when neither yields any.
  size_t best = 0, most = 0;
  for (size_t const start : {size_t{0}, kHeader}) {
    char trial[4096];
    std::string_view rest = data.substr(std::min(start, data.size()));
    Inflater inflater;
    size_t const made = inflater.Run(rest, trial, sizeof trial);
    if (made > 0 && !inflater.Damaged()) return start;
    if (made > most) best = start, most = made;
  }
  return best;
}

struct Free {
  void operator()(libdeflate_decompressor* thing) const { libdeflate_free_decompressor(thing); }
  void operator()(libdeflate_compressor* thing) const { libdeflate_free_compressor(thing); }
};

// libdeflate answers null when memory runs out, but also for a level outside 0 to 12, so both end
// as bad_alloc.
template <class Thing>
std::unique_ptr<Thing, Free> Own(Thing* thing) {
  if (!thing) throw std::bad_alloc();
  return std::unique_ptr<Thing, Free>(thing);
}

// Making one takes longer than unpacking most streams.
struct Unpacker : ThreadPart {
  std::unique_ptr<libdeflate_decompressor, Free> const decompressor = Own(libdeflate_alloc_decompressor());

  // Only sound data succeed.
  libdeflate_result Unpack(std::string_view data, char* buffer, size_t room, size_t& made) const {
    return libdeflate_zlib_decompress(decompressor.get(), data.data(), data.size(), buffer, room, &made);
  }
};

libdeflate_result InflateAtOnce(std::string_view data, char* buffer, size_t room, size_t& made) {
  return IsThreadStarted() ? Part<Unpacker>().Unpack(data, buffer, room, made)
                           : Unpacker().Unpack(data, buffer, room, made);
}

// After Start there are two states: without `inflater_`, the whole output lies in `memory_` and
// Produce hands it out; with it, `input_` is inflated piece by piece.
class FlateReader : public Decoder {
 public:
  explicit FlateReader(std::unique_ptr<Reader> source, size_t expectedSize = 0, FlateEnd* end = nullptr)
      : Decoder(std::move(source)), expectedSize_(expectedSize <= kMostExpected ? expectedSize : 0), end_(end) {}

 private:
  size_t Produce(char* buffer, size_t room) override {
    if (!started_) Start();
    if (!inflater_) {
      size_t const count = atOnce_.copy(buffer, room);
      atOnce_.remove_prefix(count);
      return count;
    }
    while (!inflater_->Ended()) {
      // Bytes made before a fault are returned first; the next call then finds Ended() and answers
      // 0.
      if (size_t const made = inflater_->Run(input_, buffer, room)) return made;
      if (!inflater_->Ended() && !More()) break;
    }
    // Data that end properly or were unpacked at once leave `*end_` as it was, so whoever asks
    // must set it beforehand.
    if (end_ && Passed() && !inflater_->IsWhole()) *end_ = inflater_->Damaged() ? FlateEnd::Broken : FlateEnd::Cut;
    return 0;
  }

  void Start() {
    started_ = true;
    Gather(kPiece);
    bool const isAll = input_.size() < kPiece || (expectedSize_ && GatherAll());
    if (isAll) {
      constexpr size_t kUsualRatio = 8;
      // Filters of rows and line ends may come on top of what is expected. Memory that stays unused costs nothing.
      size_t const most = std::max(2 * expectedSize_, kAtOnce);
      size_t const likely = input_.size() < kPiece ? kUsualRatio * input_.size() + 1024 : most;
      // If 1000 packed bytes are all there is, the first room is 8 * 1000 + 1024 = 9024, and the
      // second and last is `most`, at least 256 KiB. Failures other than lack of room end the loop
      // at once.
      for (size_t room = std::min(likely, most);; room = most) {
        memory_.reset(new char[room]);
        ExpectUse(memory_.get(), room);
        size_t made = 0;
        libdeflate_result const result = InflateAtOnce(input_, memory_.get(), room, made);
        if (result == LIBDEFLATE_SUCCESS) {
          atOnce_ = {memory_.get(), made};
          packed_.reset();
          return;
        }
        if (result != LIBDEFLATE_INSUFFICIENT_SPACE || room == most) break;
      }
      memory_.reset();
    }
    // The failed attempt took nothing from `input_`, so inflating begins at its first byte again,
    // now without the checksum.
    input_.remove_prefix(DeflateStart(input_));
    inflater_.emplace();
  }

  // False when there is more than one would expect.
  bool GatherAll() {
    size_t const room = expectedSize_ + kPiece;
    packed_.reset(new char[room]);
    ExpectUse(packed_.get(), room);
    // What was gathered already must come first, or the data would have a gap. A full buffer means
    // that more may follow; nothing is lost then, as the inflater goes on from `packed_`.
    size_t const have = input_.copy(packed_.get(), room);
    input_ = {packed_.get(), have + ReadFully(Source(), packed_.get() + have, room - have)};
    return input_.size() < room;
  }

  size_t const expectedSize_;
  FlateEnd* const end_;
  std::unique_ptr<char[]> packed_;
  std::optional<Inflater> inflater_;
  std::unique_ptr<char[]> memory_;
  std::string_view atOnce_;  // what is left of it, without an inflater
  bool started_ = false;
};

// Up to kAtOnce bytes wait in `held_` for End. The write that would exceed this starts the
// compressor and feeds it `held_` first, which keeps the bytes in order; after that nothing is
// held back.
class FlateWriter : public Encoder {
 public:
  explicit FlateWriter(std::unique_ptr<Writer> target) : Encoder(std::move(target)) {}
  ~FlateWriter() override {
    if (started_) deflateEnd(&stream_);
  }

  void Write(std::string_view bytes) override {
    if (!started_ && held_.size() + bytes.size() <= kAtOnce) {
      held_.append(bytes);
      return;
    }
    if (!started_) {
      if (deflateInit(&stream_, kLevel) != Z_OK) throw std::bad_alloc();
      started_ = true;
      Compress(held_, Z_NO_FLUSH);
      held_ = {};
    }
    ChooseLevel(bytes);
    Compress(bytes, Z_NO_FLUSH);
  }

 private:
  void End() override {
    if (started_) {
      Compress({}, Z_FINISH);
    } else {
      Put(Deflate(held_, kLevel));
    }
  }

  // What is packed already, as photographs and archives are, would take most of the time and get no smaller.
  void ChooseLevel(std::string_view next) {
    constexpr size_t kBetween = kAtOnce, kSample = 1 << 13;
    sinceChoice_ += next.size();
    // Short writes make a poor sample, so the choice waits for one of at least 4096 bytes.
    if (sinceChoice_ < kBetween || next.size() < kSample / 2) return;
    sinceChoice_ = 0;
    next = next.substr(0, kSample);
    // Level 0 only stores. A sample of 8192 bytes gets it when it packs to 7947 or more, which
    // saves less than 3 percent.
    int const level = Deflate(next, 1).size() > next.size() * 0.97 ? 0 : kLevel;
    if (level == level_) return;
    level_ = level;
    stream_.avail_in = 0;
    // deflateParams first packs what is pending at the old level and answers Z_BUF_ERROR while
    // `out` is too small for that, so it is repeated until all has gone to Put.
    for (int status = Z_BUF_ERROR; status == Z_BUF_ERROR;) {
      char out[8192];
      stream_.next_out = Bytes(out);
      stream_.avail_out = sizeof out;
      status = deflateParams(&stream_, level, Z_DEFAULT_STRATEGY);
      Put({out, sizeof out - stream_.avail_out});
    }
  }

  void Compress(std::string_view bytes, int flush) {
    // Runs at least once, so that End can finish without bytes. A full `out` may mean that more
    // output waits, so the inner loop goes on until room is left over.
    do {
      stream_.next_in = Bytes(bytes.data());
      stream_.avail_in = Clamp(bytes.size());
      do {
        char out[8192];
        stream_.next_out = Bytes(out);
        stream_.avail_out = sizeof out;
        deflate(&stream_, flush);
        Put({out, sizeof out - stream_.avail_out});
      } while (stream_.avail_out == 0);
      bytes.remove_prefix(Clamp(bytes.size()));
    } while (!bytes.empty());
  }

  std::string held_;
  z_stream stream_{};
  bool started_ = false;
  int level_ = kLevel;
  size_t sinceChoice_ = 0;
};

}  // namespace

// `parameters.end` is kept as a pointer, so what it points to must outlive the reader.
std::unique_ptr<Reader> DecodeFlate(FilterParameters const& parameters, std::unique_ptr<Reader> source) {
  return UndoPredictor(parameters,
                       std::make_unique<FlateReader>(std::move(source), parameters.expectedSize, parameters.end));
}

std::unique_ptr<Writer> EncodeFlate(FilterParameters const& parameters, std::unique_ptr<Writer> target) {
  return ApplyPredictor(parameters, std::make_unique<FlateWriter>(std::move(target)));
}

std::string Inflate(std::string_view data, size_t expectedSize, size_t limit, bool* isDamaged) {
  size_t const most = std::min(limit, data.size() * 1032 + 1032);  // deflate packs no better
  // Text often packs to less than a quarter. Beginning again takes longer than room that stays unused.
  size_t const likely = std::max(data.size() * 4, std::min(data.size() * 8, kMostExpected));
  // For 1000 bytes without a limit, `likely` is 8000 and `most` 1,033,032; each further try has
  // four times the room, up to `most`.
  size_t room = std::min(std::max({expectedSize, likely, kPiece}), most);
  for (;; room = std::min(room * 4, most)) {
    std::unique_ptr<char[]> const buffer(new char[room]);
    ExpectUse(buffer.get(), room);
    size_t made = 0;
    auto const result = InflateAtOnce(data, buffer.get(), room, made);
    // Too little room at `limit` means too much output. Too little at the bound of 1032 to 1 means
    // that the data cannot be sound, and they are read as damaged ones.
    if (result == LIBDEFLATE_INSUFFICIENT_SPACE && room == limit) Fail(EngineError::MemoryLimit);
    if (result == LIBDEFLATE_SUCCESS) {
      std::string text;
      ReserveAhead(text, made);
      return text.assign(buffer.get(), made);
    }
    if (result != LIBDEFLATE_INSUFFICIENT_SPACE || room == most) break;
  }
  if (isDamaged) *isDamaged = true;
  // What is damaged gives the same as when it is read bit by bit.
  FlateReader reader(std::make_unique<ViewReader>(data));
  return ReadUpTo(limit, reader);
}

// An answer of `most` stands for that many bytes or more; no answer means that libdeflate found
// the data unsound.
std::optional<size_t> InflatedSize(std::string_view data, size_t most) {
  std::unique_ptr<char[]> const buffer(new char[most]);
  ExpectUse(buffer.get(), most);
  size_t made = 0;
  libdeflate_result const result = InflateAtOnce(data, buffer.get(), most, made);
  if (result == LIBDEFLATE_INSUFFICIENT_SPACE) return most;
  return result == LIBDEFLATE_SUCCESS ? std::optional<size_t>(made) : std::nullopt;
}

FlateState CheckFlate(std::string_view data, size_t most) {
  constexpr size_t kUsualMost = 64;
  size_t const room = std::min(most, data.size() * kUsualMost + kPiece);
  std::optional<size_t> const made = InflatedSize(data, room);
  // An answer equal to `room` leaves the size open. If `most` allows no more, the state stays
  // unknown; otherwise zlib goes through the data below.
  if (made && *made < room) return FlateState::Good;
  if (made && room == most) return FlateState::Unknown;
  data.remove_prefix(std::min(data.find_first_not_of("\r\n"), data.size()));
  bool const isBare = !IsZlibHeader(data);
  // Short ones may look like anything. Some writers forget to name the filter that makes text of them, as for
  // thumbnails.
  constexpr size_t kSample = 64;
  auto const isText = [](char c) { return c >= ' ' || c == '\r' || c == '\n'; };
  if (isBare && (data.size() < kSample || std::all_of(data.begin(), data.begin() + kSample, isText))) {
    return FlateState::Unknown;
  }
  if (isBare) data.remove_prefix(std::min(DeflateStart(data), data.size()));
  z_stream stream{};
  // With a header, zlib checks the sum as well. Bare data have none, so even their proper end
  // proves too little for Good.
  if (inflateInit2(&stream, isBare ? -MAX_WBITS : MAX_WBITS) != Z_OK) throw std::bad_alloc();
  stream.next_in = Bytes(data.data());
  stream.avail_in = Clamp(data.size());
  int status = Z_OK;
  while (status == Z_OK && stream.total_out < most) {
    char out[kPiece];
    stream.next_out = Bytes(out);
    stream.avail_out = sizeof out;
    status = inflate(&stream, Z_NO_FLUSH);
    EndIfCancelled(int64_t{2} * (sizeof out - stream.avail_out));
  }
  uInt const left = stream.avail_in;
  inflateEnd(&stream);
  if (status == Z_STREAM_END) return isBare ? FlateState::Unknown : FlateState::Good;
  constexpr uInt kEnd = 32;
  if (status != Z_DATA_ERROR) return FlateState::Unknown;
  // A wrong sum is noticed once zlib has read it, with little but line ends behind it. A fault
  // with more than 32 bytes unread lies in the data themselves.
  return left > kEnd ? FlateState::Broken : FlateState::WrongSum;
}

size_t SizeOfFlate(std::string_view data, size_t most) {
  z_stream stream{};
  stream.next_in = Bytes(data.data());
  stream.avail_in = Clamp(data.size());
  if (inflateInit(&stream) != Z_OK) throw std::bad_alloc();
  int status = Z_OK;
  while (status == Z_OK && stream.total_out <= most) {
    char out[kPiece];
    stream.next_out = Bytes(out);
    stream.avail_out = sizeof out;
    status = inflate(&stream, Z_NO_FLUSH);
    EndIfCancelled(int64_t{2} * (sizeof out - stream.avail_out));
  }
  // zlib stops where the stream ends, so `total_in` counts header, data and checksum but nothing
  // that follows. Data cut short never reach Z_STREAM_END and give 0.
  size_t const size = status == Z_STREAM_END ? stream.total_in : 0;
  inflateEnd(&stream);
  return size;
}

namespace {

constexpr int kUsualLevel = 6;

// It has much memory, which is slow when it is new.
struct Packer : ThreadPart {
  std::unique_ptr<libdeflate_compressor, Free> const compressor = Own(libdeflate_alloc_compressor(kUsualLevel));
};

}  // namespace

std::string Deflate(std::string_view data, int level) {
  auto const pack = [data](libdeflate_compressor* compressor) -> std::string {
    // The bound covers the worst case, so packing cannot run out of room.
    size_t const room = libdeflate_zlib_compress_bound(compressor, data.size());
    std::unique_ptr<char[]> const buffer(new char[room]);
    return {buffer.get(), libdeflate_zlib_compress(compressor, data.data(), data.size(), buffer.get(), room)};
  };
  if (level == kUsualLevel && IsThreadStarted()) return pack(Part<Packer>().compressor.get());
  return pack(Own(libdeflate_alloc_compressor(level)).get());
}

std::string InflateBare(std::string_view data, size_t size) {
  // Checked before memory is claimed: 99 bytes cannot give 103200, since 103200 / 1032 is 100.
  if (size / 1032 > data.size()) Fail(EngineError::Damaged);  // deflate packs no better
  auto const decompressor = Own(libdeflate_alloc_decompressor());
  std::string text;
  ResizeAhead(text, size);
  // Given no place for the actual size, libdeflate takes fewer bytes than `size` for a failure
  // too.
  libdeflate_result const result =
      libdeflate_deflate_decompress(decompressor.get(), data.data(), data.size(), text.data(), size, nullptr);
  if (result != LIBDEFLATE_SUCCESS) Fail(EngineError::Damaged);
  return text;
}

uint32_t Crc32(std::string_view data) { return libdeflate_crc32(0, data.data(), data.size()); }
