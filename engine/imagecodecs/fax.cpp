// Our own, since libraries give up where data are damaged, and faxes often are.
//
// Rows are worked on as the columns where their color changes: first to black, then back to white, and so on.
#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/imagecodecs/image_codecs.h"

namespace {

constexpr uint32_t kMostColumns = 1 << 26;

// ---- Codes ----------------------------------------------------------------------------------------------------------

// The codes of runs: from 0 to 63, then in steps of 64; one or more of those stand before one of the first.
constexpr char kWhiteRuns[] =
    "00110101 000111 0111 1000 1011 1100 1110 1111 10011 10100 00111 01000 001000 000011 110100 110101 101010 101011 "
    "0100111 0001100 0001000 0010111 0000011 0000100 0101000 0101011 0010011 0100100 0011000 00000010 00000011 "
    "00011010 "
    "00011011 00010010 00010011 00010100 00010101 00010110 00010111 00101000 00101001 00101010 00101011 00101100 "
    "00101101 00000100 00000101 00001010 00001011 01010010 01010011 01010100 01010101 00100100 00100101 01011000 "
    "01011001 01011010 01011011 01001010 01001011 00110010 00110011 00110100 "
    "11011 10010 010111 0110111 00110110 00110111 01100100 01100101 01101000 01100111 011001100 011001101 011010010 "
    "011010011 011010100 011010101 011010110 011010111 011011000 011011001 011011010 011011011 010011000 010011001 "
    "010011010 011000 010011011 ";
constexpr char kBlackRuns[] =
    "0000110111 010 11 10 011 0011 0010 00011 000101 000100 0000100 0000101 0000111 00000100 00000111 000011000 "
    "0000010111 0000011000 0000001000 00001100111 00001101000 00001101100 00000110111 00000101000 00000010111 "
    "00000011000 000011001010 000011001011 000011001100 000011001101 000001101000 000001101001 000001101010 "
    "000001101011 000011010010 000011010011 000011010100 000011010101 000011010110 000011010111 000001101100 "
    "000001101101 000011011010 000011011011 000001010100 000001010101 000001010110 000001010111 000001100100 "
    "000001100101 000001010010 000001010011 000000100100 000000110111 000000111000 000000100111 000000101000 "
    "000001011000 000001011001 000000101011 000000101100 000001011010 000001100110 000001100111 "
    "0000001111 000011001000 000011001001 000001011011 000000110011 000000110100 000000110101 0000001101100 "
    "0000001101101 0000001001010 0000001001011 0000001001100 0000001001101 0000001110010 0000001110011 0000001110100 "
    "0000001110101 0000001110110 0000001110111 0000001010010 0000001010011 0000001010100 0000001010101 0000001011010 "
    "0000001011011 0000001100100 0000001100101 ";
constexpr char kLongRuns[] =  // of both colors
    "00000001000 00000001100 00000001101 000000010010 000000010011 000000010100 000000010101 000000010110 000000010111 "
    "000000011100 000000011101 000000011110 000000011111 ";
constexpr uint32_t kRunStep = 64, kLongestRun = 2560;

// How a row goes on from where its color last changed, compared with the row above.
enum Mode : uint16_t { Vertical = 3, Horizontal = 7, Pass, ModeCount };  // Vertical ± 3 columns
constexpr char kModes[] = "0000010 000010 010 1 011 000011 0000011 001 0001 ";

struct Code {
  uint16_t bits;
  uint8_t length;  // 0: there is none
};

class CodeTable {
 public:
  explicit CodeTable(std::string const& codes) {
    for (size_t at = 0, end; (end = codes.find(' ', at)) != std::string::npos; at = end + 1) {
      codes_.push_back({uint16_t(std::stoul(codes.substr(at, end - at), nullptr, 2)), uint8_t(end - at)});
      longest_ = std::max(longest_, int(end - at));
    }
    found_.resize(size_t{1} << longest_);
    for (size_t i = 0; i < codes_.size(); i++) {
      int const free = longest_ - codes_[i].length;
      std::fill_n(found_.begin() + (codes_[i].bits << free), 1 << free, Code{uint16_t(i), codes_[i].length});
    }
  }

  int Longest() const { return longest_; }
  Code Find(uint32_t bits) const { return found_[bits]; }  // which code these bits begin with; `Longest` bits
  Code operator[](size_t index) const { return codes_[index]; }

 private:
  std::vector<Code> codes_, found_;
  int longest_ = 0;
};

struct Codes {
  CodeTable runs[2] = {CodeTable(std::string(kWhiteRuns) + kLongRuns), CodeTable(std::string(kBlackRuns) + kLongRuns)};
  CodeTable modes{kModes};
};

Codes const& AllCodes() {
  static Codes const codes;
  return codes;
}

// ---- Reading --------------------------------------------------------------------------------------------------------

// Behind the end of the data come zeros.
class Bits {
 public:
  explicit Bits(std::string_view data) : at_(data.data()), end_(at_ + data.size()) {}
  explicit Bits(std::unique_ptr<Reader> source) : source_(std::move(source)), buffer_(new char[kPiece]) {}

  uint32_t Peek(int count) {  // 1 to 32
    if (held_ < 32) Refill();
    return uint32_t(window_ >> (64 - count));
  }
  void Skip(int count) {  // not more than were seen
    window_ <<= count;
    held_ -= count;
    passed_ += uint64_t(count);
  }
  void Align() { Skip(int(-passed_ & 7)); }
  bool HasEnded() { return Peek(1) == 0 && held_ <= added_; }
  uint64_t Passed() const { return passed_; }

 private:
  static constexpr size_t kPiece = 1 << 15;

  void Refill() {
    if (end_ - at_ >= 8) {
      uint64_t next;
      std::memcpy(&next, at_, 8);
      window_ |= __builtin_bswap64(next) >> held_;
      int const count = (63 - held_) / 8;
      at_ += count;
      held_ += count * 8;
      return;
    }
    for (; held_ <= 56; held_ += 8) {
      if (at_ == end_ && source_) {
        at_ = buffer_.get();
        end_ = at_ + source_->Read(buffer_.get(), kPiece);
        if (at_ == end_) source_ = nullptr;
      }
      if (at_ == end_) {
        added_ = std::min(added_, held_) + 8;
      } else {
        window_ |= uint64_t{uint8_t(*at_++)} << (56 - held_);
      }
    }
  }

  std::unique_ptr<Reader> source_;
  std::unique_ptr<char[]> buffer_;
  char const* at_ = nullptr;
  char const* end_ = nullptr;
  uint64_t window_ = 0;  // the next bits, from the highest on
  int held_ = 0;
  int added_ = 0;  // how many of them are behind the end
  uint64_t passed_ = 0;
};

// The changes of a row, and behind them the end of the row, often enough for whoever looks ahead.
class Changes {
 public:
  explicit Changes(uint32_t columns) : columns_(columns), at_(new uint32_t[columns + 5]) { Finish(); }

  uint32_t operator[](size_t index) const { return at_[index]; }
  void Clear() { count_ = 0; }
  void Add(uint32_t column) {
    if (count_ > 0 && at_[count_ - 1] == column) {
      count_--;  // a run of nothing
    } else {
      at_[count_++] = column;
    }
  }
  void Finish() { std::fill_n(&at_[count_], 4, columns_); }

  // Sets the bits of black runs.
  void Paint(uint8_t* row) const {
    for (size_t i = 0; i < count_; i += 2) {
      uint32_t const from = at_[i], to = at_[i + 1];
      if (from >= to) continue;
      uint32_t const first = from / 8, last = to / 8;
      uint8_t const head = uint8_t(0xFF >> from % 8), tail = uint8_t(~(0xFF >> to % 8));
      if (first == last) {
        row[first] |= head & tail;
        continue;
      }
      row[first] |= head;
      for (uint32_t at = first + 1; at < last; at++) row[at] = 0xFF;
      if (tail) row[last] |= tail;
    }
  }

 private:
  uint32_t columns_;
  std::unique_ptr<uint32_t[]> at_;  // left as they are where nothing was written: few rows have many changes
  size_t count_ = 0;
};

// Goes through a row beside the one above it.
class Above {
 public:
  explicit Above(Changes const& changes, uint32_t columns) : changes_(changes), columns_(columns) {}

  uint32_t Next() const { return changes_[index_]; }  // the first change behind this place to the color it has not
  uint32_t Second() const { return changes_[index_ + 1]; }

  void Move(uint32_t column) {
    while (changes_[index_] <= column && changes_[index_] < columns_) index_ += 2;
  }
  void MoveAndTurn(uint32_t column) {
    index_ = index_ > 0 ? index_ - 1 : 1;
    Move(column);
  }

 private:
  Changes const& changes_;
  uint32_t columns_;
  size_t index_ = 0;
};

class FaxRows {
 public:
  FaxRows(Bits bits, FaxParameters const& parameters)
      : bits_(std::move(bits)),
        parameters_(parameters),
        columns_(parameters.columns),
        hasLineEnds_(parameters.hasLineEnds && parameters.k >= 0),
        row_(columns_),
        above_(columns_) {}

  // False at the end of the picture.
  bool Next() {
    if (hasEnded_ || !FindRow()) {
      hasEnded_ = true;
      return false;
    }
    std::swap(row_, above_);
    row_.Clear();
    isSound_ = isFlat_ ? ReadFlat() : ReadBesideAbove();
    row_.Finish();
    // Nothing can be known of what follows without a row that stands for itself.
    if (!isSound_ && parameters_.k < 0) hasEnded_ = true;
    return true;
  }

  Changes const& Row() const { return row_; }

  bool IsSound() const { return isSound_; }

  // Behind the last row of a picture that is followed by other data.
  uint64_t FindEnd() {
    constexpr uint32_t kBlockEnd = 0x001001;
    if (parameters_.k < 0 && bits_.Peek(24) == kBlockEnd) bits_.Skip(24);
    while (parameters_.k >= 0 && SkipLineEnd()) {
      if (parameters_.k > 0) TakeTag();
    }
    bits_.Align();
    return bits_.Passed() / 8;
  }

 private:
  bool FindRow() {
    if (!isSound_) {
      if (hasLineEnds_) {
        while (bits_.Peek(11) != 0 && !bits_.HasEnded()) bits_.Skip(1);
      } else {
        bits_.Skip(1);
      }
    }
    // Zeros that fill up a byte look like those of a line end.
    if (parameters_.isByteAligned && !hasLineEnds_) bits_.Align();
    int ends = 0;
    isFlat_ = parameters_.k == 0;
    for (; SkipLineEnd(); ends++) {
      if (parameters_.k > 0) TakeTag();
    }
    if (bits_.HasEnded() || (ends > 1 && parameters_.hasBlockEnd)) return false;
    if (ends > 0) {
      hasLineEnds_ = parameters_.k >= 0;
    } else {
      if (parameters_.isByteAligned) bits_.Align();
      if (parameters_.k > 0) TakeTag();
    }
    return true;
  }

  void TakeTag() {
    isFlat_ = bits_.Peek(1);
    bits_.Skip(1);
  }

  // No code begins with as many zeros.
  bool SkipLineEnd() {
    if (bits_.Peek(11) != 0) return false;
    while (bits_.Peek(1) == 0) {
      if (bits_.HasEnded()) return false;
      bits_.Skip(1);
    }
    bits_.Skip(1);
    return true;
  }

  // Adds a run to `column`; false when there is none.
  bool ReadRun(bool isBlack, uint32_t& column) {
    CodeTable const& runs = codes_.runs[isBlack];
    for (;;) {
      Code const code = runs.Find(bits_.Peek(runs.Longest()));
      if (code.length == 0) return false;
      bits_.Skip(code.length);
      uint32_t const run = code.bits < kRunStep ? code.bits : (code.bits - kRunStep + 1) * kRunStep;
      column = std::min(column + run, columns_);
      if (run < kRunStep) return true;
    }
  }

  bool ReadFlat() {
    uint32_t column = 0;
    for (bool isBlack = false; column < columns_; isBlack = !isBlack) {
      if (!ReadRun(isBlack, column)) return false;
      row_.Add(column);
    }
    return true;
  }

  bool ReadBesideAbove() {
    Above above(above_, columns_);
    uint32_t column = 0;
    bool isBlack = false;
    while (column < columns_) {
      Code const code = codes_.modes.Find(bits_.Peek(codes_.modes.Longest()));
      if (code.length == 0) return false;
      bits_.Skip(code.length);
      if (code.bits == Pass) {
        column = above.Second();
        above.Move(column);
      } else if (code.bits == Horizontal) {
        for (bool const color : {isBlack, !isBlack}) {
          if (!ReadRun(color, column)) return false;
          row_.Add(column);
        }
        above.Move(column);
      } else {
        int64_t const next = int64_t{above.Next()} + code.bits - Vertical;
        column = uint32_t(std::clamp<int64_t>(next, column, columns_));
        row_.Add(column);
        isBlack = !isBlack;
        above.MoveAndTurn(column);
      }
    }
    return true;
  }

  Codes const& codes_ = AllCodes();
  Bits bits_;
  FaxParameters parameters_;
  uint32_t columns_;
  bool hasLineEnds_;
  Changes row_, above_;
  bool isFlat_ = false;  // the row is packed without the one above
  bool isSound_ = true;  // the last row was
  bool hasEnded_ = false;
};

void Check(FaxParameters const& parameters) {
  if (parameters.columns == 0 || parameters.columns > kMostColumns) Fail(EngineError::Damaged);
}

constexpr int64_t kWorkForRow = 200;

class FaxPicture : public RowReader {
 public:
  FaxPicture(Bits bits, FaxParameters const& parameters)
      : RowReader({parameters.columns, parameters.rows, 1, 1}),
        rows_(std::move(bits), parameters),
        white_(parameters.isBlack1 ? 0 : 0xFF) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    size_t const size = shape_.RowBytes();
    EndIfCancelled(kWorkForRow + static_cast<int64_t>(size));  // the picture that asks may be far narrower
    std::memset(row, 0, size);
    if (rows_.Next()) {
      rows_.Row().Paint(row);
    } else if (!hasEnded_) {
      CheckEnd(next_);
      hasEnded_ = true;
    }
    if (white_) std::transform(row, row + size, row, [](uint8_t samples) { return uint8_t(~samples); });
    next_++;
    return true;
  }

 private:
  FaxRows rows_;
  bool hasEnded_ = false;
  uint8_t white_;
  uint32_t next_ = 0;
};

// ---- Writing --------------------------------------------------------------------------------------------------------

class BitWriter {
 public:
  explicit BitWriter(Writer& target) : target_(target) {}

  void Put(uint32_t bits, int count) {  // up to 32
    window_ = window_ << count | bits;
    for (held_ += count; held_ >= 8; held_ -= 8) buffer_.push_back(char(window_ >> (held_ - 8)));
    if (buffer_.size() >= kPiece) Flush();
  }
  void Put(Code code) { Put(code.bits, code.length); }
  // So that `count` more bits end with a byte.
  void Align(int count = 0) { Put(0, -(held_ + count) & 7); }
  void Flush() {
    target_.Write(buffer_);
    buffer_.clear();
  }

 private:
  static constexpr size_t kPiece = 1 << 15;

  Writer& target_;
  std::string buffer_;
  uint64_t window_ = 0;
  int held_ = 0;
};

void FindChanges(uint8_t const* row, uint8_t white, uint32_t columns, Changes& changes) {
  changes.Clear();
  uint8_t color = 0;  // 0xFF in black runs
  for (uint32_t at = 0; at < columns; at += 8) {
    uint8_t const flip = row[at / 8] ^ white;
    for (uint32_t rest = uint8_t(flip ^ color); rest != 0;) {
      uint32_t const column = at + uint32_t(__builtin_clz(rest)) - 24;
      if (column >= columns) break;
      changes.Add(column);
      color = uint8_t(~color);
      rest = uint8_t(flip ^ color) & (0xFFu >> (column - at));
    }
  }
  changes.Finish();
}

class FaxWriter {
 public:
  FaxWriter(Writer& target, uint32_t columns) : bits_(target), columns_(columns) {}

  void WriteFlat(Changes const& row) {
    uint32_t column = 0;
    for (size_t i = 0; column < columns_; i++) {
      WriteRun(i % 2, row[i] - column);
      column = row[i];
    }
  }

  void WriteBeside(Changes const& row, Changes const& aboveRow) {
    Above above(aboveRow, columns_);
    uint32_t column = 0;
    for (size_t i = 0; column < columns_;) {
      int64_t const distance = int64_t{row[i]} - above.Next();
      if (above.Second() < row[i]) {
        bits_.Put(codes_.modes[Pass]);
        column = above.Second();
        above.Move(column);
      } else if (distance >= -Vertical && distance <= Vertical) {
        bits_.Put(codes_.modes[size_t(distance + Vertical)]);
        column = row[i++];
        above.MoveAndTurn(column);
      } else {
        bits_.Put(codes_.modes[Horizontal]);
        WriteRun(i % 2, row[i] - column);
        WriteRun(i % 2 == 0, row[i + 1] - row[i]);
        column = row[i + 1];
        i += 2;
        above.Move(column);
      }
    }
  }

  BitWriter& Bits() { return bits_; }

 private:
  void WriteRun(bool isBlack, uint32_t length) {
    CodeTable const& runs = codes_.runs[isBlack];
    for (; length >= kLongestRun + kRunStep; length -= kLongestRun) bits_.Put(runs[RunCode(kLongestRun)]);
    if (length >= kRunStep) bits_.Put(runs[RunCode(length)]);
    bits_.Put(runs[length % kRunStep]);
  }
  static size_t RunCode(uint32_t length) { return length / kRunStep + kRunStep - 1; }

  Codes const& codes_ = AllCodes();
  BitWriter bits_;
  uint32_t columns_;
};

}  // namespace

std::unique_ptr<RowReader> ReadFax(std::unique_ptr<Reader> data, FaxParameters const& parameters) {
  Check(parameters);
  if (parameters.rows > 0) return std::make_unique<FaxPicture>(Bits(std::move(data)), parameters);
  // The rows have to be counted before they are read.
  std::string all = ReadAll(*data);
  FaxParameters counted = parameters;
  for (FaxRows rows(Bits(all), parameters); rows.Next();) counted.rows++;
  return std::make_unique<FaxPicture>(Bits(ReadCopy(std::move(all))), counted);
}

size_t ReadMmr(std::string_view data, uint32_t width, uint32_t height, uint8_t* rows, size_t rowBytes) {
  FaxParameters parameters;
  parameters.k = -1;
  parameters.columns = width;
  Check(parameters);
  FaxRows picture(Bits(data), parameters);
  for (uint32_t i = 0; i < height && picture.Next(); i++) picture.Row().Paint(rows + i * rowBytes);
  return size_t(std::min<uint64_t>(picture.FindEnd(), data.size()));
}

size_t SizeOfFax(std::string_view data, FaxParameters const& parameters) {
  if (parameters.columns == 0 || parameters.columns > kMostColumns) return 0;
  FaxRows picture(Bits(data), parameters);
  for (uint32_t i = 0; i < parameters.rows && picture.Next(); i++) EndIfCancelled(kWorkForRow + parameters.columns);
  uint64_t const size = picture.FindEnd();
  return picture.IsSound() && size <= data.size() ? size : 0;
}

void WriteFax(RowReader& rows, FaxParameters const& parameters, Writer& target) {
  constexpr uint32_t kLineEnd = 1;
  constexpr int kLineEndBits = 12;
  PictureShape const& shape = rows.Shape();
  if (shape.components != 1 || shape.bits != 1 || shape.width != parameters.columns) Fail(EngineError::BadArgument);
  Check(parameters);

  FaxWriter writer(target, shape.width);
  BitWriter& bits = writer.Bits();
  bool const isMixed = parameters.k > 0, hasLineEnds = isMixed || (parameters.k == 0 && parameters.hasLineEnds);
  auto const endLine = [&](bool isFlat) {
    if (parameters.isByteAligned) bits.Align(kLineEndBits);
    bits.Put(kLineEnd, kLineEndBits);
    if (isMixed) bits.Put(isFlat, 1);
  };

  std::vector<uint8_t> samples(shape.RowBytes());
  Changes row(shape.width), above(shape.width);
  for (uint32_t i = 0; rows.Next(samples.data()); i++) {
    FindChanges(samples.data(), parameters.isBlack1 ? 0 : 0xFF, shape.width, row);
    bool const isFlat = parameters.k == 0 || (isMixed && i % uint32_t(parameters.k) == 0);
    if (hasLineEnds) {
      endLine(isFlat);
    } else if (parameters.isByteAligned) {
      bits.Align();
    }
    if (isFlat) {
      writer.WriteFlat(row);
    } else {
      writer.WriteBeside(row, above);
    }
    std::swap(row, above);
  }
  if (parameters.hasBlockEnd) {
    if (parameters.isByteAligned) bits.Align(hasLineEnds ? kLineEndBits : 0);
    for (int i = parameters.k < 0 ? 2 : 6; i > 0; i--) {
      bits.Put(kLineEnd, kLineEndBits);
      if (isMixed) bits.Put(1, 1);
    }
  }
  bits.Align();
  bits.Flush();
}
