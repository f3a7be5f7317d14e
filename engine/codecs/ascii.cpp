#include <array>

#include "engine/codecs/codec.h"

namespace {

constexpr size_t kLineLength = 76;

// ---- Hexadecimal ----------------------------------------------------------------------------------------------------

constexpr int kNoDigit = 16;

constexpr std::array<uint8_t, 256> kDigitValues = [] {
  std::array<uint8_t, 256> values{};
  for (int i = 0; i < 256; ++i) {
    values[size_t(i)] = uint8_t(i >= '0' && i <= '9'   ? i - '0'
                                : i >= 'A' && i <= 'F' ? i - 'A' + 10
                                : i >= 'a' && i <= 'f' ? i - 'a' + 10
                                                       : kNoDigit);
  }
  return values;
}();

int DigitValue(char digit) { return kDigitValues[uint8_t(digit)]; }

class AsciiHexReader : public Decoder {
 public:
  using Decoder::Decoder;

 private:
  size_t Produce(char* buffer, size_t room) override {
    size_t made = 0;
    while (!ended_ && made < room) {
      if (!More()) {
        ended_ = true;
        break;
      }
      if (high_ == kNoDigit) {
        size_t i = 0;
        for (; i + 1 < input_.size() && made < room; i += 2) {
          int const high = DigitValue(input_[i]), low = DigitValue(input_[i + 1]);
          if ((high | low) >= kNoDigit) break;
          buffer[made++] = char(high << 4 | low);
        }
        input_.remove_prefix(i);
        if (input_.empty() || made == room) continue;
      }
      char const next = input_.front();
      input_.remove_prefix(1);
      int const digit = DigitValue(next);
      if (next == '>') {
        ended_ = isWhole_ = true;
      } else if (digit == kNoDigit) {  // white space, or dirt
      } else if (high_ == kNoDigit) {
        high_ = digit;
      } else {
        buffer[made++] = char(high_ << 4 | digit);
        high_ = kNoDigit;
      }
    }
    if (ended_ && high_ != kNoDigit && made < room) {
      buffer[made++] = char(high_ << 4);
      high_ = kNoDigit;
    }
    return made;
  }

  int high_ = kNoDigit;  // a first digit whose second has not come yet
  bool ended_ = false;
};

class AsciiHexWriter : public Encoder {
 public:
  using Encoder::Encoder;

  void Write(std::string_view bytes) override {
    for (char const byte : bytes) {
      char const digits[] = {"0123456789ABCDEF"[uint8_t(byte) >> 4], "0123456789ABCDEF"[byte & 15]};
      Put({digits, 2});
      if (++written_ % (kLineLength / 2) == 0) Put('\n');
    }
  }

 private:
  void End() override { Put('>'); }

  size_t written_ = 0;
};

// ---- Base 85 --------------------------------------------------------------------------------------------------------

// Five digits from '!' to 'u' stand for four bytes, 'z' for four zeros; '~' ends the data. A last group of n + 1 digits
// stands for n bytes.
class Ascii85Reader : public Decoder {
 public:
  using Decoder::Decoder;

 private:
  size_t Produce(char* buffer, size_t room) override {
    size_t made = 0;
    while (!ended_ && room - made >= 4) {
      if (!More()) {
        ended_ = true;
        break;
      }
      if (digits_ == 0) {
        while (input_.size() >= 5 && room - made >= 4) {
          uint32_t value = 0;
          unsigned highest = 0;
          for (size_t i = 0; i < 5; ++i) {
            unsigned const digit = uint8_t(input_[i]) - unsigned{'!'};
            highest = std::max(highest, digit);
            value = value * 85 + digit;
          }
          if (highest >= 85) break;
          Store(value, 4, buffer + made);
          made += 4;
          input_.remove_prefix(5);
        }
        if (input_.empty() || room - made < 4) continue;
      }
      char const next = input_.front();
      input_.remove_prefix(1);
      if (next == '~') {
        ended_ = isWhole_ = true;
        if (More() && input_.front() == '>') input_.remove_prefix(1);
      } else if (next == 'z' && digits_ == 0) {
        Store(0, 4, buffer + made);
        made += 4;
      } else if (next >= '!' && next <= 'u') {  // anything else is white space, or dirt
        value_ = value_ * 85 + uint32_t(next - '!');
        if (++digits_ < 5) continue;
        Store(value_, 4, buffer + made);
        made += 4;
        value_ = digits_ = 0;
      }
    }
    if (ended_ && digits_ > 1) {
      unsigned const bytes = digits_ - 1;
      for (; digits_ < 5; ++digits_) value_ = value_ * 85 + 84;
      Store(value_, bytes, buffer + made);
      made += bytes;
      digits_ = 0;
    }
    return made;
  }

  static void Store(uint32_t value, size_t bytes, char* out) {
    for (size_t i = 0; i < bytes; ++i) out[i] = char(value >> (24 - 8 * i));
  }

  uint32_t value_ = 0;
  unsigned digits_ = 0;  // that value_ has
  bool ended_ = false;
};

class Ascii85Writer : public Encoder {
 public:
  using Encoder::Encoder;

  void Write(std::string_view bytes) override {
    for (char const byte : bytes) {
      value_ = value_ << 8 | uint8_t(byte);
      if (++bytes_ == 4) PutGroup();
    }
  }

 private:
  void End() override {
    size_t const last = bytes_;
    if (last > 0) {
      for (; bytes_ < 4; ++bytes_) value_ <<= 8;
      PutGroup(last);
    }
    Put("~>");
  }

  void PutGroup(size_t bytes = 4) {
    char digits[5];
    uint32_t rest = value_;
    for (size_t i = 5; i-- > 0; rest /= 85) digits[i] = char('!' + rest % 85);
    if (value_ == 0 && bytes == 4) {
      Put('z');
    } else {
      Put({digits, bytes + 1});
    }
    value_ = 0;
    bytes_ = 0;
    if (++groups_ % (kLineLength / 5) == 0) Put('\n');
  }

  uint32_t value_ = 0;
  size_t bytes_ = 0;  // that value_ has
  size_t groups_ = 0;
};

}  // namespace

std::unique_ptr<Reader> DecodeAsciiHex(FilterParameters const&, std::unique_ptr<Reader> source) {
  return std::make_unique<AsciiHexReader>(std::move(source));
}

std::unique_ptr<Writer> EncodeAsciiHex(FilterParameters const&, std::unique_ptr<Writer> target) {
  return std::make_unique<AsciiHexWriter>(std::move(target));
}

std::unique_ptr<Reader> DecodeAscii85(FilterParameters const&, std::unique_ptr<Reader> source) {
  return std::make_unique<Ascii85Reader>(std::move(source));
}

std::unique_ptr<Writer> EncodeAscii85(FilterParameters const&, std::unique_ptr<Writer> target) {
  return std::make_unique<Ascii85Writer>(std::move(target));
}
