// Black and white pictures, as JBIG2 puts pages together from many of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>

namespace jbig2 {

enum class Combine : uint8_t { Or, And, Xor, Xnor, Replace };

// What small data may cost. Whoever exceeds it raises MemoryLimit.
class Budget {
 public:
  Budget(uint64_t memory, uint64_t work) : memory_(memory), work_(work) {}
  void TakeMemory(uint64_t bytes) { Take(memory_, bytes); }  // for good
  void Work(uint64_t pixels) { Take(work_, pixels); }        // decoded one by one

 private:
  static void Take(uint64_t& left, uint64_t amount);

  uint64_t memory_, work_;
};

struct FreeUnlessLent {
  bool isLent = false;
  void operator()(uint8_t* memory) const {
    if (!isLent) std::free(memory);
  }
};

// White at first. Rows are whole bytes, the first pixel in the highest bit, 1 is black. Behind the last pixel of a row
// stand zeros, at least a byte of them.
class Bitmap {
 public:
  Bitmap() = default;
  Bitmap(uint32_t width, uint32_t height, Budget& budget);

  uint32_t Width() const { return width_; }
  uint32_t Height() const { return height_; }
  size_t RowBytes() const { return rowBytes_; }
  uint8_t* Row(uint32_t y) { return bits_.get() + y * rowBytes_; }
  uint8_t const* Row(uint32_t y) const { return bits_.get() + y * rowBytes_; }

  // White outside.
  int At(int64_t x, int64_t y) const {
    if (x < 0 || y < 0 || x >= width_ || y >= height_) return 0;
    return Row(uint32_t(y))[x / 8] >> (7 - x % 8) & 1;
  }
  void Blacken(uint32_t x, uint32_t y) { Row(y)[x / 8] |= uint8_t(0x80 >> x % 8); }

  void Fill();  // with black
  void Draw(Bitmap const& other, int64_t x, int64_t y, Combine how);
  Bitmap Strip(uint32_t y, uint32_t height);  // rows of this one, as long as it lives
  Bitmap Part(int64_t x, int64_t y, uint32_t width, uint32_t height, Budget& budget) const;

 private:
  uint32_t width_ = 0, height_ = 0;
  size_t rowBytes_ = 0;
  std::unique_ptr<uint8_t[], FreeUnlessLent> bits_;
};

}  // namespace jbig2
