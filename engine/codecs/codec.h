// What the filters are made of: readers and writers that work on large pieces, whatever pieces their callers take.
#pragma once

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "engine/base/stream.h"
#include "engine/codecs/filters.h"

inline constexpr size_t kPiece = 32768;

class Decoder : public Reader {
 public:
  explicit Decoder(std::unique_ptr<Reader> source, size_t smallestRoom = kPiece / 2)
      : source_(std::move(source)), smallestRoom_(smallestRoom) {}
  size_t Read(char* buffer, size_t count) final;

  // Whether the data said, at their end, that it is theirs, and how long they were. Flate tells neither.
  bool IsWhole() const { return isWhole_; }
  size_t Passed() const { return taken_ - input_.size(); }

 protected:
  // Decodes into `buffer`, which holds `smallestRoom` bytes at least. 0 is the end, and again when asked once more.
  virtual size_t Produce(char* buffer, size_t room) = 0;

  // Makes `input_` hold encoded bytes; false at their end.
  bool More() { return !input_.empty() || Refill(); }
  // Lets `input_` begin with `count` bytes, fewer only at the end.
  void Gather(size_t count);
  Reader& Source() { return *source_; }

  std::string_view input_;
  bool isWhole_ = false;

 private:
  bool Refill();

  std::unique_ptr<Reader> source_;
  std::unique_ptr<char[]> inputBuffer_;
  size_t taken_ = 0;  // from the source
  size_t smallestRoom_;
  std::unique_ptr<char[]> ready_;  // decoded, for small reads
  size_t readyBegin_ = 0, readyEnd_ = 0;
};

class Encoder : public Writer {
 public:
  explicit Encoder(std::unique_ptr<Writer> target) : target_(std::move(target)) { output_.reserve(kPiece); }
  void Finish() final;

 protected:
  virtual void End() {}  // puts what is left

  void Put(char byte) {
    if (output_.size() == kPiece) Flush();
    output_.push_back(byte);
  }
  void Put(std::string_view bytes);

 private:
  void Flush();

  std::unique_ptr<Writer> target_;
  std::string output_;
};

// Predictors work on rows of samples that a compressing filter packs afterwards. Both functions pass the data through
// when the parameters name no predictor.
std::unique_ptr<Reader> UndoPredictor(FilterParameters const& parameters, std::unique_ptr<Reader> source);
std::unique_ptr<Writer> ApplyPredictor(FilterParameters const& parameters, std::unique_ptr<Writer> target);
void UndoPredictor(FilterParameters const& parameters, std::string& data);  // in place

// Reads a buffer that outlives it.
class ViewReader : public Reader {
 public:
  explicit ViewReader(std::string_view data) : data_(data) {}
  size_t Read(char* buffer, size_t count) override {
    count = data_.copy(buffer, count);
    data_.remove_prefix(count);
    return count;
  }

 private:
  std::string_view data_;
};

std::string ReadUpTo(size_t limit, Reader& reader);  // to the end; throws MemoryLimit when there is more

// Damaged data ends where it cannot be read any more. Only Flate and LZW have parameters.
std::unique_ptr<Reader> DecodeFlate(FilterParameters const& parameters, std::unique_ptr<Reader> source);
size_t SizeOfFlate(std::string_view data, size_t most);  // as SizeOfPacked
// How much comes out, or `most`, at the highest speed; nothing when the data are damaged.
std::optional<size_t> InflatedSize(std::string_view data, size_t most);
std::unique_ptr<Writer> EncodeFlate(FilterParameters const& parameters, std::unique_ptr<Writer> target);
std::unique_ptr<Reader> DecodeLzw(FilterParameters const& parameters, std::unique_ptr<Reader> source);
std::unique_ptr<Writer> EncodeLzw(FilterParameters const& parameters, std::unique_ptr<Writer> target);
std::unique_ptr<Reader> DecodeAscii85(FilterParameters const& parameters, std::unique_ptr<Reader> source);
std::unique_ptr<Writer> EncodeAscii85(FilterParameters const& parameters, std::unique_ptr<Writer> target);
std::unique_ptr<Reader> DecodeAsciiHex(FilterParameters const& parameters, std::unique_ptr<Reader> source);
std::unique_ptr<Writer> EncodeAsciiHex(FilterParameters const& parameters, std::unique_ptr<Writer> target);
std::unique_ptr<Reader> DecodeRunLength(FilterParameters const& parameters, std::unique_ptr<Reader> source);
std::unique_ptr<Writer> EncodeRunLength(FilterParameters const& parameters, std::unique_ptr<Writer> target);
