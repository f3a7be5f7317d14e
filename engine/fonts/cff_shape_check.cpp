#include "engine/fonts/cff_shape_check.h"

#include <algorithm>

#include "engine/fonts/font_bytes.h"

namespace {

constexpr size_t kFew = 1240, kMany = 33900;  // subroutines, from which on they are counted otherwise
int Bias(size_t count) { return count < kFew ? 107 : count < kMany ? 1131 : 32768; }

enum Operator {
  kHStem = 1,
  kVStem = 3,
  kVMove = 4,
  kLine = 5,
  kHLine = 6,
  kVLine = 7,
  kCurve = 8,
  kCallOwn = 10,
  kReturn = 11,
  kEscape = 12,
  kEnd = 14,
  kHStemMask = 18,
  kHintMask = 19,
  kCounterMask = 20,
  kMove = 21,
  kHMove = 22,
  kVStemMask = 23,
  kCurveLine = 24,
  kLineCurve = 25,
  kVVCurve = 26,
  kHHCurve = 27,
  kShort = 28,
  kCallShared = 29,
  kVHCurve = 30,
  kHVCurve = 31,
  kDotSection = CffEscaped(0),  // of former times, and without effect
  kHFlex = CffEscaped(34),
  kFlex = CffEscaped(35),
  kHFlex1 = CffEscaped(36),
  kFlex1 = CffEscaped(37),
};

double ReadNumber(std::string_view shape, size_t& at, int byte) {
  if (byte == kShort) return at += 2, static_cast<int16_t>(NumberAt(shape, at - 2, 2));
  if (byte == 255) return at += 4, static_cast<int32_t>(NumberAt(shape, at - 4, 4)) / 65536.0;
  if (byte < 247) return byte - 139;
  auto const next = static_cast<int>(NumberAt(shape, at++, 1));
  return byte < 251 ? (byte - 247) * 256 + next + 108 : -(byte - 251) * 256 - next - 108;
}

}  // namespace

std::string_view CffSubroutines::Use(double number) {
  double const index = number + Bias(all.size());
  Require(index >= 0 && index < static_cast<double>(all.size()));
  isUsed[static_cast<size_t>(index)] = true;
  return all[static_cast<size_t>(index)];
}

std::vector<std::string_view> CffSubroutines::Used() const {
  size_t last = 0;
  std::vector<std::string_view> used(all.size());
  for (size_t i = 0; i < all.size(); i++) {
    if (isUsed[i]) used[i] = all[i], last = i + 1;
  }
  size_t const fewest = all.size() < kFew ? 0 : all.size() < kMany ? kFew : kMany;
  used.resize(last ? std::max(last, fewest) : 0);
  return used;
}

void CffShapeCheck::Run(std::string_view shape) {
  Follow(shape, 0);
  Require(isDone_);
}

void CffShapeCheck::Follow(std::string_view shape, int depth) {
  constexpr int kDeepest = 10;
  Require(depth <= kDeepest);
  for (size_t at = 0; at < shape.size() && !isDone_;) {
    Require(--steps_ > 0);
    auto const byte = static_cast<int>(NumberAt(shape, at++, 1));
    if (byte >= 32 || byte == kShort) {
      Push(ReadNumber(shape, at, byte));
    } else if (byte == kReturn) {
      Require(depth > 0);
      return;
    } else if (byte == kCallOwn || byte == kCallShared) {
      Require(!stack_.empty());
      double const number = stack_.back();
      stack_.pop_back();
      Follow((byte == kCallOwn ? own_ : shared_).Use(number), depth + 1);
    } else {
      Do(byte == kEscape ? CffEscaped(static_cast<int>(NumberAt(shape, at++, 1))) : byte);
      if (byte == kHintMask || byte == kCounterMask) at += PartOf(shape, at, (stems_ + 7) / 8).size();
    }
  }
  Require(isDone_);  // else it had returned
}

void CffShapeCheck::Push(double number) {
  constexpr size_t kMostNumbers = 48;
  Require(stack_.size() < kMostNumbers);
  stack_.push_back(number);
}

// The first operator may have the width before its own numbers.
size_t CffShapeCheck::Count(bool hasWidth) {
  size_t const count = stack_.size() - (hasWidth && !hasBegun_ ? 1 : 0);
  hasBegun_ = true;
  return count;
}

void CffShapeCheck::AddStems() {
  size_t const count = Count(stack_.size() % 2);
  constexpr size_t kMostStems = 96;
  stems_ += count / 2;
  Require(count % 2 == 0 && stems_ <= kMostStems && !hasMoved_);
}

void CffShapeCheck::Move(size_t numbers) {
  Require(Count(stack_.size() == numbers + 1) == numbers);
  hasMoved_ = true;
}

void CffShapeCheck::Do(int operation) {
  size_t const count = stack_.size();
  auto const draw = [&](bool isSound) { Require(isSound && hasMoved_); };
  switch (operation) {
    case kHStem:
    case kVStem:
    case kHStemMask:
    case kVStemMask:
      Require(count > 1);
      AddStems();
      break;
    case kHintMask:
    case kCounterMask:
      if (count) AddStems();
      hasBegun_ = true;
      Require(stems_ > 0);
      break;
    case kMove:
      Move(2);
      break;
    case kHMove:
    case kVMove:
      Move(1);
      break;
    case kLine:
      draw(count && count % 2 == 0);
      break;
    case kHLine:
    case kVLine:
      draw(count);
      break;
    case kCurve:
      draw(count && count % 6 == 0);
      break;
    case kCurveLine:
      draw(count >= 8 && count % 6 == 2);
      break;
    case kLineCurve:
      draw(count >= 8 && count % 2 == 0);
      break;
    case kVVCurve:
    case kHHCurve:
    case kVHCurve:
    case kHVCurve:
      draw(count >= 4 && count % 4 < 2);
      break;
    case kHFlex:
      draw(count == 7);
      break;
    case kFlex:
      draw(count == 13);
      break;
    case kHFlex1:
      draw(count == 9);
      break;
    case kFlex1:
      draw(count == 11);
      break;
    case kDotSection:
      Require(!count);
      break;
    case kEnd:
      End();
      break;
    default:
      Fail(EngineError::BadObject);
  }
  stack_.clear();
}

void CffShapeCheck::End() {
  size_t const numbers = Count(stack_.size() % 4 == 1);
  Require(numbers == 0 || (numbers == 4 && !hasMoved_));
  isDone_ = true;
  if (!numbers) return;
  double const letter = stack_[stack_.size() - 2], accent = stack_.back();
  Require(letter > 0 && letter < 256 && accent > 0 && accent < 256);
  letter_ = static_cast<uint8_t>(letter);
  accent_ = static_cast<uint8_t>(accent);
}
