/*
 * Computes MD5 digests of data that comes piece by piece. Add collects bytes in `block_` and has
 * Mix work each full 64 into `state_`; Finish pads through Add and copies the state out. The
 * remainder of `size_` by 64 tells how many bytes wait.
 */
#include "engine/crypto/md5.h"

#include <algorithm>
#include <cstring>

namespace {

// `bits` must be from 1 to 31, since a shift by 32 is undefined; kTurns stays within 4 to 23.
uint32_t TurnLeft(uint32_t value, int bits) { return value << bits | value >> (32 - bits); }

// The fractions of the sines of 1, 2, 3 …
constexpr uint32_t kSines[64] = {
    0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
    0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
    0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
    0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
    0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
    0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
    0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
    0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391};
constexpr int kTurns[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

}  // namespace

Md5::~Md5() {
  explicit_bzero(state_, sizeof state_);
  explicit_bzero(block_, sizeof block_);
}

void Md5::Mix(uint8_t const* block) {
  uint32_t words[16];
  // MD5 reads words with the lowest byte first, so this plain copy fits little-endian machines.
  std::memcpy(words, block, sizeof words);
  uint32_t a = state_[0], b = state_[1], c = state_[2], d = state_[3];
#pragma GCC unroll 64
  for (int i = 0; i < 64; i++) {
    int const round = i / 16;
    uint32_t const mixed = round == 0   ? (b & c) | (~b & d)
                           : round == 1 ? (d & b) | (~d & c)
                           : round == 2 ? b ^ c ^ d
                                        : c ^ (b | ~d);
    // `i` runs on through the rounds, but its multiples of 16 vanish in the remainder below: step
    // 17 takes word 86 % 16 = 6.
    int const word = round == 0 ? i : round == 1 ? 5 * i + 1 : round == 2 ? 3 * i + 5 : 7 * i;
    uint32_t const next = b + TurnLeft(a + mixed + kSines[i] + words[word % 16], kTurns[round][i % 4]);
    a = d, d = c, c = b, b = next;
  }
  state_[0] += a, state_[1] += b, state_[2] += c, state_[3] += d;
}

void Md5::Add(std::string_view bytes) {
  size_t const held = size_ % sizeof block_;
  size_ += bytes.size();
  if (held) {
    size_t const taken = bytes.copy(reinterpret_cast<char*>(block_) + held, sizeof block_ - held);
    bytes.remove_prefix(taken);
    // With 60 held, 10 more fill the block with 4 and leave 6 for the copy at the end.
    if (held + taken < sizeof block_) return;
    Mix(block_);
  }
  for (; bytes.size() >= sizeof block_; bytes.remove_prefix(sizeof block_)) {
    Mix(reinterpret_cast<uint8_t const*>(bytes.data()));
  }
  bytes.copy(reinterpret_cast<char*>(block_), sizeof block_);
}

void Md5::Finish(char* digest) {
  // Taken first, because the padding below goes through Add and raises `size_`.
  uint64_t const bits = size_ * 8;
  constexpr char kPadding[64] = {'\x80'};
  size_t const held = size_ % sizeof block_;
  // Leaves 8 bytes for the length: 3 held get 53, and 60 held get 60, up to 120 in a second block.
  // The most is 64, for 56 held.
  Add({kPadding, (held < 56 ? 56 : 120) - held});
  Add({reinterpret_cast<char const*>(&bits), sizeof bits});
  std::memcpy(digest, state_, kSize);
}
