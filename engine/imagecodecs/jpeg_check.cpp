// Whether all of a JPEG picture is there. Such files have no checksums, so that only a walk over the codes of their
// blocks shows it; the library tells little of what it meets, and takes twice the time.
#include <algorithm>
#include <array>
#include <cstdlib>

#include "engine/imagecodecs/image_codecs.h"

namespace {

uint32_t NumberAt(std::string_view bytes, size_t place, size_t size) {  // 0 for bytes behind the end
  uint32_t number = 0;
  for (size_t i = place; i < place + size; i++) number = number << 8 | (i < bytes.size() ? uint8_t(bytes[i]) : 0);
  return number;
}

// The bits of a scan up to its next marker, the first one highest.
class Bits {
 public:
  explicit Bits(std::string_view data) : at_(data.data()), end_(at_ + data.size()) {}

  // So many are there then; 0 behind the end.
  void Need() {
    constexpr int kMost = 56, kEnough = 32;
    if (have_ >= kEnough) return;
    for (; have_ <= kMost; have_ += 8) {
      bool const isByte = at_ != end_ && *at_ != '\xFF';
      bool const isEscaped = end_ - at_ > 1 && at_[0] == '\xFF' && at_[1] == 0;
      if (!isByte && !isEscaped) {
        lacking_ += 8;
        continue;
      }
      bits_ |= uint64_t{uint8_t(*at_)} << (kMost - have_);
      at_ += isEscaped ? 2 : 1;
    }
  }
  uint32_t Look(int count) const { return uint32_t(bits_ >> (64 - count)); }
  void Skip(int count) {
    bits_ <<= count;
    have_ -= count;
  }
  bool HaveEnded() const { return have_ < lacking_; }

  // Goes behind the marker, and answers it; -1: there is none.
  int TakeMarker(size_t& extraBytes) {
    extraBytes += size_t(std::max(have_ - lacking_, 0) / 8);
    bits_ = 0;
    have_ = lacking_ = 0;
    for (; end_ - at_ > 1; at_++) {
      if (at_[0] == '\xFF' && at_[1] && at_[1] != '\xFF') return uint8_t((at_ += 2)[-1]);
      if (at_[0] != '\xFF') extraBytes++;
    }
    return -1;
  }

 private:
  char const *at_, *const end_;
  uint64_t bits_ = 0;
  int have_ = 0, lacking_ = 0;  // of those that one has, so many are not there
};

// Huffman codes.
class Codes {
 public:
  // `counts` of the codes of 1 to 16 bits, and then what they stand for.
  explicit Codes(std::string_view table = {}) : values_(table.substr(std::min<size_t>(table.size(), 16))) {
    uint32_t code = 0, first = 0;
    for (int bits = 1; bits <= 16; bits++, code <<= 1) {
      uint32_t const count = std::min<uint32_t>(NumberAt(table, bits - 1, 1), uint32_t(values_.size()) - first);
      offsets_[bits] = int(first) - int(code);
      for (uint32_t i = 0; i < count; i++, code++) {
        uint32_t const begin = code << (16 - bits) >> (16 - kQuick), width = bits < kQuick ? 1 << (kQuick - bits) : 1;
        for (uint32_t k = begin; bits <= kQuick && k < begin + width && k < quick_.size(); k++) {
          quick_[k] = uint16_t(bits << 8 | uint8_t(values_[first + i]));
        }
      }
      first += count;
      ends_[bits] = code << (16 - bits);
    }
  }

  bool AreThere() const { return !values_.empty(); }

  int Take(Bits& bits) const {  // -1: it is none of them
    if (uint16_t const found = quick_[bits.Look(kQuick)]) {
      bits.Skip(found >> 8);
      return found & 0xFF;
    }
    uint32_t const next = bits.Look(16);
    for (int count = kQuick + 1; count <= 16; count++) {
      if (next >= ends_[count]) continue;
      bits.Skip(count);
      size_t const i = size_t(offsets_[count] + int(next >> (16 - count)));
      return i < values_.size() ? uint8_t(values_[i]) : -1;
    }
    return -1;
  }

 private:
  static constexpr int kQuick = 9;
  std::array<uint16_t, 1 << kQuick> quick_{};  // for the next bits, how many are a code, and its value
  std::array<uint32_t, 17> ends_{};            // behind the last code of each length, as 16 bits
  std::array<int, 17> offsets_{};
  std::string values_;
};

// What comes in one scan of whole blocks, as cameras make it.
class Scan {
 public:
  // False for other kinds.
  bool ReadHeaders(std::string_view data) {
    for (size_t at = 2; at + 4 <= data.size() && data[at] == '\xFF';) {
      int const marker = uint8_t(data[at + 1]);
      size_t const size = marker == 0xFF ? 0 : NumberAt(data, at + 2, 2);
      std::string_view const content = size < 2 ? std::string_view() : data.substr(at + 4, size - 2);
      at += marker == 0xFF ? 1 : 2 + size;
      if (marker == 0xDB) ReadSteps(content);
      if (marker == 0xC4) ReadCodes(content);
      if (marker == 0xDD) interval_ = NumberAt(content, 0, 2);
      if (marker == 0xC0 || marker == 0xC1) ReadFrame(content);
      if (marker != 0xDA) continue;
      data_ = data.substr(std::min(at, data.size()));
      return ReadStart(content);
    }
    return false;
  }

  PictureState Check() {
    Bits bits(data_);
    size_t extraBytes = 0;
    uint32_t left = interval_;
    for (uint64_t i = 0, restarts = 0; i < groups_; i++) {
      if (interval_ && !left--) {
        if (bits.TakeMarker(extraBytes) != int(0xD0 + restarts++ % 8)) return PictureState::Damaged;
        left = interval_ - 1;
        for (Component& component : components_) component.level = 0;
      }
      for (Component& component : components_) {
        for (int k = 0; k < component.blocks; k++) {
          if (!ReadBlock(bits, component)) return PictureState::Damaged;
        }
      }
      if (bits.HaveEnded()) return PictureState::Damaged;
    }
    bits.TakeMarker(extraBytes);
    return extraBytes > kJpegPadding ? PictureState::Damaged : extraBytes ? PictureState::Odd : PictureState::Sound;
  }

 private:
  struct Component {
    uint32_t name;
    int across, down, table;  // of its steps
    int blocks = 1;           // beside and below each other, before those of the next one
    Codes const *levels = nullptr, *waves = nullptr;
    int level = 0;  // of the last block
  };

  void ReadSteps(std::string_view content) {
    for (size_t at = 0; at < content.size();) {
      uint32_t const kind = NumberAt(content, at, 1), size = kind >> 4 ? 2 : 1;
      steps_[kind % 4] = int(NumberAt(content, at + 1, size));
      at += 1 + size_t{64} * size;
    }
  }
  void ReadCodes(std::string_view content) {
    while (content.size() > 17) {
      size_t count = 0;
      for (size_t i = 1; i <= 16; i++) count += uint8_t(content[i]);
      codes_[NumberAt(content, 0, 1) >> 4 & 1][content[0] & 3] = Codes(content.substr(1, 16 + count));
      content.remove_prefix(std::min(content.size(), 17 + count));
    }
  }

  void ReadFrame(std::string_view content) {
    components_.clear();
    uint32_t const height = NumberAt(content, 1, 2), width = NumberAt(content, 3, 2), count = NumberAt(content, 5, 1);
    int across = 1, down = 1;
    for (size_t at = 6; at < 6 + size_t{3} * count && at + 3 <= content.size(); at += 3) {
      int const factors = uint8_t(content[at + 1]);
      components_.push_back({NumberAt(content, at, 1), factors >> 4, factors & 15, content[at + 2] & 3});
      across = std::max(across, factors >> 4);
      down = std::max(down, factors & 15);
    }
    if (count == 1) across = down = 1;
    for (Component& component : components_) component.blocks = count == 1 ? 1 : component.across * component.down;
    groups_ = uint64_t{(width + 8 * across - 1) / (8 * across)} * ((height + 8 * down - 1) / (8 * down));
  }

  bool ReadStart(std::string_view content) {
    if (components_.empty() || NumberAt(content, 0, 1) != components_.size()) return false;
    for (size_t i = 0; i < components_.size(); i++) {
      uint32_t const tables = NumberAt(content, 2 + 2 * i, 1);
      components_[i].levels = &codes_[0][tables >> 4 & 3];
      components_[i].waves = &codes_[1][tables & 3];
      if (NumberAt(content, 1 + 2 * i, 1) != components_[i].name) return false;
      if (!components_[i].levels->AreThere() || !components_[i].waves->AreThere()) return false;
    }
    return true;
  }

  // False for one that nobody has written.
  bool ReadBlock(Bits& bits, Component& component) const {
    constexpr int kBrightest = 1024 * 9 / 8;  // some programs brighten pictures beyond white
    bits.Need();
    int const size = component.levels->Take(bits);
    if (size < 0 || size > 11) return false;
    if (size) {
      int const change = int(bits.Look(size));
      bits.Skip(size);
      component.level += change < 1 << (size - 1) ? change - (1 << size) + 1 : change;
      int const step = steps_[component.table];
      if (int64_t{std::abs(component.level)} * step > kBrightest + 2 * step) return false;
    }
    for (int wave = 1; wave < 64; wave++) {
      constexpr int kSixteenZeros = 0xF0;
      bits.Need();
      int const code = component.waves->Take(bits);
      if (code < 0) return false;
      if (code % 16 == 0 && code != kSixteenZeros) return true;
      wave += code >> 4;
      if (wave > 63) return false;
      bits.Skip(code % 16);
    }
    return true;
  }

  std::string_view data_;
  uint64_t groups_ = 0;
  uint32_t interval_ = 0;  // groups between markers; 0: there are none
  std::vector<Component> components_;
  std::array<int, 4> steps_{1, 1, 1, 1};  // of levels
  std::array<std::array<Codes, 4>, 2> codes_;
};

}  // namespace

PictureState CheckJpeg(std::string_view data) {
  Scan scan;
  return scan.ReadHeaders(data) ? scan.Check() : CheckJpegByDecoding(data);
}
