/*
 * Reads and writes run-length data with one reader and one writer. The reader expands piece after
 * piece from the gathered input straight into the caller's buffer, until the end byte or the end
 * of the input. The writer counts equal bytes, collects the others as literals and puts a piece
 * out only once its length is settled, so End() has to flush both.
 */
#include "engine/codecs/codec.h"

namespace {

// A length byte, then 1 to 128 bytes as they are, or one that is repeated 2 to 128 times.
constexpr int kEnd = 128;
constexpr size_t kLongest = 128;

class RunLengthReader : public Decoder {
 public:
  using Decoder::Decoder;

 private:
  size_t Produce(char* buffer, size_t room) override {
    size_t made = 0;
    // A piece is expanded whole, so the loop stops once fewer than 128 bytes of room are left.
    while (!ended_ && room - made >= kLongest) {
      if (input_.size() <= kLongest) Gather(kLongest + 1);
      // Input that breaks off counts as the end too, but leaves isWhole_ unset.
      int const length = input_.empty() ? kEnd : uint8_t(input_[0]);
      ended_ = length == kEnd;
      if (ended_ && !input_.empty()) {
        input_.remove_prefix(1);
        isWhole_ = true;
      }
      if (length < kEnd) {
        size_t const got = input_.copy(buffer + made, size_t(length) + 1, 1);
        made += got;
        input_.remove_prefix(1 + got);
      } else if (!ended_ && input_.size() > 1) {
        // A length byte of 254 gives 257 - 254 = 3 copies.
        std::memset(buffer + made, input_[1], size_t(257 - length));
        made += size_t(257 - length);
        input_.remove_prefix(2);
      } else {
        ended_ = true;
      }
    }
    return made;
  }

  bool ended_ = false;
};

class RunLengthWriter : public Encoder {
 public:
  using Encoder::Encoder;

  void Write(std::string_view bytes) override {
    for (char const byte : bytes) {
      if (repeats_ == kLongest || (repeats_ > 0 && byte != repeated_)) PutRepeats();
      repeated_ = byte;
      ++repeats_;
    }
  }

 private:
  void End() override {
    PutRepeats();
    PutLiterals();
    Put(char(kEnd));
  }

  void PutRepeats() {
    // A pair joins literals that are already waiting: "abbc" takes 5 bytes as one piece, but 6 as
    // three.
    if (repeats_ > 2 || (repeats_ == 2 && literals_.empty())) {
      PutLiterals();
      Put(char(257 - repeats_));
      Put(repeated_);
    } else {
      if (literals_.size() + repeats_ > kLongest) PutLiterals();
      literals_.append(repeats_, repeated_);
    }
    repeats_ = 0;
  }

  void PutLiterals() {
    if (literals_.empty()) return;
    Put(char(literals_.size() - 1));
    Put(literals_);
    literals_.clear();
  }

  std::string literals_;
  char repeated_ = 0;
  size_t repeats_ = 0;  // of the byte last written
};

}  // namespace

std::unique_ptr<Reader> DecodeRunLength(FilterParameters const&, std::unique_ptr<Reader> source) {
  return std::make_unique<RunLengthReader>(std::move(source));
}

std::unique_ptr<Writer> EncodeRunLength(FilterParameters const&, std::unique_ptr<Writer> target) {
  return std::make_unique<RunLengthWriter>(std::move(target));
}
