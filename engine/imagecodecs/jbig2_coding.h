// How JBIG2 packs decisions and numbers: arithmetically, or with Huffman codes.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace jbig2 {

// ---- Arithmetic -----------------------------------------------------------------------------------------------------

// What is known of one kind of decision: a row of the table of states, and the likely answer in the lowest bit.
using Context = uint8_t;

// Reads decisions. Behind the end of the data it goes on with what a writer would have left out.
class Decisions {
 public:
  Decisions() = default;
  explicit Decisions(std::string_view data);

  int Next(Context& context) {
    State const& state = kStates[context];
    int answer = context & 1;
    size_ -= state.unlikely;
    if (value_ <= size_) {
      if (size_ & kHalf) return answer;
      if (size_ < state.unlikely) {
        answer ^= 1;
        context = state.afterUnlikely;
      } else {
        context = state.afterLikely;
      }
    } else {
      value_ -= size_;
      if (size_ < state.unlikely) {
        context = state.afterLikely;
      } else {
        answer ^= 1;
        context = state.afterUnlikely;
      }
      size_ = state.unlikely;
    }
    Widen();
    return answer;
  }

  // The data were cut off, and nothing but guesses has come for a while.
  bool HasEnded() const { return guesses_ > kMostGuesses; }

 private:
  struct State {
    uint32_t unlikely;  // how much of the range
    Context afterLikely, afterUnlikely;
  };
  static constexpr uint32_t kHalf = 0x80000000;
  static constexpr uint32_t kMostGuesses = 8;  // bytes
  static std::array<State, 94> const kStates;

  void Widen() {
    for (int shift = __builtin_clz(size_); shift > 0;) {
      if (held_ == 0) TakeByte();
      int const step = shift < held_ ? shift : held_;
      size_ <<= step;
      value_ <<= step;
      held_ -= step;
      shift -= step;
    }
  }
  void TakeByte();

  uint8_t const* at_ = nullptr;  // the byte that was taken last
  uint8_t const* end_ = nullptr;
  uint32_t size_ = 0;   // of the range that is left
  uint32_t value_ = 0;  // where the data lie in it, from its upper end
  int held_ = 0;        // bits of the last byte that are still to come
  uint32_t guesses_ = 0;
};

// ---- Huffman codes --------------------------------------------------------------------------------------------------

class BitReader {
 public:
  BitReader() = default;
  explicit BitReader(std::string_view data) : data_(data) {}

  uint32_t Read(int count);  // up to 32 bits; raises Damaged at the end
  void Align() { position_ = (position_ + 7) / 8 * 8; }
  std::string_view Rest() const { return data_.substr(std::min<uint64_t>(position_ / 8, data_.size())); }
  void Skip(uint64_t bytes) { position_ += bytes * 8; }

 private:
  std::string_view data_;
  uint64_t position_ = 0;  // in bits
};

// A range of numbers: a code, and which one it is in the range.
struct HuffmanLine {
  int32_t low;
  uint8_t codeLength;  // 0: not used
  uint8_t rangeBits;
  enum Kind : uint8_t { Range, Below, Above, None } kind = Range;  // Below: down from `low`; None: the end of a list
};

class HuffmanTable {
 public:
  explicit HuffmanTable(std::vector<HuffmanLine> lines);
  static HuffmanTable Read(std::string_view data);     // as a segment has it
  static HuffmanTable const& Standard(size_t number);  // 1 to 15

  std::optional<int64_t> Next(BitReader& bits) const;

 private:
  static constexpr size_t kLongest = 32;

  std::vector<HuffmanLine> lines_;                  // by their codes
  std::array<uint32_t, kLongest + 1> counts_ = {};  // of codes by length
};

// ---- Numbers --------------------------------------------------------------------------------------------------------

// Every kind of number has contexts or a table of its own.
enum class Number : uint8_t {
  // of text
  StripStep,
  FirstPlace,
  PlaceStep,
  PlaceInStrip,
  IsRefined,
  WidthChange,
  HeightChange,
  OffsetX,
  OffsetY,
  DataSize,
  // of symbols
  HeightStep,
  WidthStep,
  InstanceCount,
  ExportRun,
  BitmapSize,
  Count
};

// The contexts of pictures, which may live on from one dictionary to the next.
struct PictureContexts {
  std::vector<Context> generic, refinement;
};

// Numbers and decisions of one segment, packed either way.
class Source {
 public:
  static Source Arithmetic(std::string_view data) { return Source(data, false); }
  static Source Huffman(std::string_view data) { return Source(data, true); }

  bool IsHuffman() const { return isHuffman_; }
  void SetTable(Number kind, HuffmanTable const& table) { tables_[size_t(kind)] = &table; }

  std::optional<int64_t> Next(Number kind);  // nothing: the end of a list
  int64_t Need(Number kind);                 // raises Damaged instead

  // One of as many symbols as fit into `bits`, or as `codes` say.
  uint32_t NextSymbol(int bits, HuffmanTable const* codes);

  Decisions decisions;  // unless it is Huffman's
  BitReader bits;       // if it is
  PictureContexts contexts;

 private:
  Source(std::string_view data, bool isHuffman);

  bool isHuffman_;
  std::array<std::array<Context, 512>, size_t(Number::Count)> numbers_ = {};
  std::array<HuffmanTable const*, size_t(Number::Count)> tables_ = {};
  std::vector<Context> symbols_;
};

}  // namespace jbig2
