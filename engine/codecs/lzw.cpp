#include "engine/codecs/codec.h"

namespace {

constexpr int kClear = 256, kEnd = 257, kFirstFree = 258, kCodes = 4096, kNone = -1;
constexpr int kShortest = 9, kLongest = 12;  // bits of a code

// How long the next code is, which both sides derive from the codes before it.
struct Width {
  int early;
  int bits = kShortest;

  void Grow(int next) {
    if (next + early >= 1 << bits && bits < kLongest) ++bits;
  }
};

class LzwReader : public Decoder {
 public:
  LzwReader(int early, std::unique_ptr<Reader> source)
      : Decoder(std::move(source)), width_{early}, strings_(new String[kCodes]) {
    for (int i = 0; i < kClear; ++i) strings_[i] = {{char(i)}, 0, 1};
  }

 private:
  // Strings are kept in pieces of 8 bytes, so that they can be copied quickly: the last piece stands here, the string
  // before it at `before`.
  static constexpr size_t kPart = 8;
  struct String {
    char last[kPart];
    uint16_t before;
    uint16_t length;
  };

  size_t Produce(char* buffer, size_t room) override {
    char* out = buffer;
    char* const full = buffer + room - kCodes - kPart;
    while (!ended_ && out <= full) {
      int const code = NextCode();
      if (code == kClear) {
        next_ = kFirstFree;
        width_.bits = kShortest;
        previous_ = kNone;
        continue;
      }
      bool const isNew = code == next_ && previous_ != kNone;  // the previous string and its own first byte
      if (code == kEnd || (code >= next_ && !isNew)) {
        isWhole_ = code == kEnd && !isCut_;
        ended_ = true;
        break;
      }
      if (isNew) Add(first_);
      size_t const length = Copy(code, out);
      first_ = *out;
      if (!isNew && previous_ != kNone && next_ < kCodes) Add(first_);
      out += length;
      previous_ = code;
    }
    return size_t(out - buffer);
  }

  // The end when there is none.
  int NextCode() {
    while (held_ < width_.bits) {
      if (!More()) {
        isCut_ = true;
        return kEnd;
      }
      bits_ = bits_ << 8 | uint8_t(input_.front());
      held_ += 8;
      input_.remove_prefix(1);
    }
    held_ -= width_.bits;
    return int(bits_ >> held_ & ((1u << width_.bits) - 1));
  }

  void Add(char byte) {
    String const& previous = strings_[previous_];
    String& added = strings_[next_++];
    size_t const used = previous.length % kPart;
    added = previous;
    if (used == 0) added.before = uint16_t(previous_);
    added.last[used] = byte;
    ++added.length;
    width_.Grow(next_);
  }

  // May write up to 7 bytes more than the string has.
  size_t Copy(int code, char* out) const {
    String const* string = &strings_[code];
    size_t const length = string->length;
    for (size_t at = (length - 1) / kPart * kPart;; at -= kPart) {
      std::memcpy(out + at, string->last, kPart);
      if (at == 0) return length;
      string = &strings_[string->before];
    }
  }

  Width width_;
  std::unique_ptr<String[]> strings_;
  int next_ = kFirstFree;
  int previous_ = kNone;
  char first_ = 0;  // of the previous string
  uint32_t bits_ = 0;
  int held_ = 0;  // how many of them are still to be read
  bool ended_ = false, isCut_ = false;
};

class LzwWriter : public Encoder {
 public:
  LzwWriter(int early, std::unique_ptr<Writer> target)
      : Encoder(std::move(target)), width_{early}, known_(new uint32_t[kSlots]) {
    PutCode(kClear);
  }

  void Write(std::string_view bytes) override {
    for (char const byte : bytes) {
      if (string_ == kNone) {
        string_ = uint8_t(byte);
        continue;
      }
      uint32_t const wanted = uint32_t(string_) << 8 | uint8_t(byte);
      uint32_t slot = wanted * 0x9E3779B1u >> (32 - kSlotBits);
      while (known_[slot] != kEmpty && known_[slot] >> kLongest != wanted) slot = (slot + 1) % kSlots;
      if (known_[slot] != kEmpty) {
        string_ = int(known_[slot] % kCodes);
        continue;
      }
      known_[slot] = wanted << kLongest | uint32_t(free_++);
      PutCode(string_);
      if (free_ == kCodes - 1) PutCode(kClear);
      string_ = uint8_t(byte);
    }
  }

 private:
  static constexpr int kSlotBits = 13;
  static constexpr uint32_t kSlots = 1 << kSlotBits, kEmpty = UINT32_MAX;

  void End() override {
    if (string_ != kNone) PutCode(string_);
    PutCode(kEnd);
    if (held_ > 0) Put(char(bits_ << (8 - held_)));
  }

  void PutCode(int code) {
    bits_ = bits_ << width_.bits | uint32_t(code);
    for (held_ += width_.bits; held_ >= 8; held_ -= 8) Put(char(bits_ >> (held_ - 8)));
    if (code == kClear) {
      std::fill_n(known_.get(), kSlots, kEmpty);
      free_ = kFirstFree;
      readerNext_ = kFirstFree - 1;
      width_.bits = kShortest;
    } else {
      width_.Grow(++readerNext_);
    }
  }

  Width width_;
  std::unique_ptr<uint32_t[]> known_;  // a string's code and the byte behind it, 20 bits; then the code for both
  int free_ = kFirstFree;
  int readerNext_ = 0;  // the reader's next code; it learns a string one code later than the writer
  int string_ = kNone;  // read but not written
  uint32_t bits_ = 0;
  int held_ = 0;
};

}  // namespace

std::unique_ptr<Reader> DecodeLzw(FilterParameters const& parameters, std::unique_ptr<Reader> source) {
  return UndoPredictor(parameters, std::make_unique<LzwReader>(parameters.earlyChange != 0, std::move(source)));
}

std::unique_ptr<Writer> EncodeLzw(FilterParameters const& parameters, std::unique_ptr<Writer> target) {
  return ApplyPredictor(parameters, std::make_unique<LzwWriter>(parameters.earlyChange != 0, std::move(target)));
}
