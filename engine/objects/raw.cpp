#include "engine/objects/raw.h"

#include "engine/objects/parser.h"
#include "engine/syntax/characters.h"

namespace objects {
namespace {

class Scanner {
 public:
  Scanner(std::string_view text, std::vector<RawMark>& marks)
      : first_(text.data()), place_(first_), end_(first_ + text.size()), marks_(marks) {}

  bool IsAtEnd() const { return place_ == end_; }

  size_t Scan() {
    while (place_ < end_) {
      char const c = *place_;
      if (c == ' ' || c == '\n' || c == '\r' || c == '\t') {
        place_++;
        continue;
      }
      if (c != ']' && c != '>' && !HasPlace(c == '/')) return 0;
      switch (c) {
        case '/':
          if (!Name()) return 0;
          break;
        case '[':
          place_++;
          if (!Open(Awaits::Item)) return 0;
          continue;
        case ']':
          place_++;
          if (!Close(Awaits::Item)) return 0;
          break;
        case '<':
          if (place_ + 1 < end_ && place_[1] == '<') {
            place_ += 2;
            if (!Open(Awaits::Key)) return 0;
            continue;
          }
          if (!HexString()) return 0;
          break;
        case '>':
          if (++place_ == end_ || *place_++ != '>') return 0;
          if (!Close(Awaits::Key)) return 0;
          break;
        case '(':
          if (!LiteralString()) return 0;
          break;
        default:
          if (!(syntax::ClassOf(c) & syntax::kNumber ? Number() : Word())) return 0;
      }
      if (!depth_) return place_ - first_;
    }
    return 0;
  }

 private:
  // What comes next in a container, unless it ends.
  enum class Awaits : uint8_t { Item, Key, Value };

  bool Open(Awaits first) {
    if (depth_ == kMostLevels) return false;
    levels_[depth_++] = first;
    return true;
  }

  bool Close(Awaits next) { return depth_ && levels_[--depth_] == next; }

  bool HasPlace(bool isName) {
    if (!depth_ || levels_[depth_ - 1] == Awaits::Item) return true;
    bool const isKey = levels_[depth_ - 1] == Awaits::Key;
    levels_[depth_ - 1] = isKey ? Awaits::Value : Awaits::Key;
    return isName || !isKey;
  }

  void Mark(RawMark::Kind kind, char const* from, uint32_t target = kNoEntry, uint16_t generation = 0) {
    marks_.push_back(
        {kind, static_cast<uint32_t>(from - first_), static_cast<uint32_t>(place_ - from), target, generation});
  }

  bool Name() {
    char const* const name = ++place_;
    while (place_ < end_ && !syntax::EndsToken(*place_)) place_++;
    if (place_ == end_) return false;
    bool const isKey = depth_ == 1 && levels_[0] == Awaits::Value;
    if (!isKey || std::string_view(name, place_ - name) != "Length") return true;
    char const* const value = place_ = syntax::SkipSpace(place_, end_);
    if (place_ == end_ || !syntax::IsDigit(*place_)) return true;
    levels_[0] = Awaits::Key;
    uint32_t target = kNoEntry;
    uint16_t generation = 0;
    if (!Reference(target, generation)) {
      while (place_ < end_ && syntax::IsDigit(*place_)) place_++;
    }
    Mark(RawMark::Kind::Length, value, target, generation);
    return place_ < end_ && syntax::EndsToken(*place_);
  }

  // Moves past "12 0 R", or not at all.
  bool Reference(uint32_t& number, uint16_t& generation) {
    char const* next = place_;
    uint64_t first, second;
    if (!syntax::ReadNumber(next, end_, first, INT32_MAX) || next == end_ || !syntax::IsSpace(*next)) return false;
    while (next < end_ && syntax::IsSpace(*next)) next++;
    if (!syntax::ReadNumber(next, end_, second, UINT16_MAX) || next == end_ || !syntax::IsSpace(*next)) return false;
    while (next < end_ && syntax::IsSpace(*next)) next++;
    if (end_ - next < 2 || *next != 'R' || !syntax::EndsToken(next[1])) return false;
    number = static_cast<uint32_t>(first);
    generation = static_cast<uint16_t>(second);
    place_ = next + 1;
    return true;
  }

  bool Number() {
    char const* const number = place_;
    uint32_t target;
    uint16_t generation;
    if (syntax::IsDigit(*place_) && Reference(target, generation)) {
      Mark(RawMark::Kind::Reference, number, target, generation);
      return depth_;  // an object that is only a reference is for the parser
    }
    if (*place_ == '-' || *place_ == '+') place_++;
    size_t digits = 0;
    for (; place_ < end_ && syntax::IsDigit(*place_); place_++) digits++;
    if (place_ < end_ && *place_ == '.') {
      for (place_++; place_ < end_ && syntax::IsDigit(*place_); place_++) digits++;
    }
    if (!digits || place_ == end_ || !syntax::EndsToken(*place_)) return false;
    if (depth_) return true;
    char const* const next = syntax::SkipSpace(place_, end_);  // "1 0R" is a reference for the parser
    return next < end_ && !syntax::IsDigit(*next);
  }

  bool Word() {
    char const* const word = place_;
    while (place_ < end_ && !syntax::EndsToken(*place_)) place_++;
    std::string_view const text(word, place_ - word);
    return place_ < end_ && (text == "null" || text == "true" || text == "false");
  }

  bool HexString() {
    char const* const string = place_++;
    while (place_ < end_ && (syntax::HexDigit(*place_) >= 0 || syntax::IsSpace(*place_))) place_++;
    if (place_ == end_ || *place_ != '>') return false;
    place_++;
    Mark(RawMark::Kind::String, string);
    return true;
  }

  bool LiteralString() {
    char const* const string = place_;
    int depth = 0;
    for (; place_ < end_; place_++) {
      if (*place_ == '\\') {
        if (++place_ == end_) return false;
      } else if (*place_ == '(') {
        depth++;
      } else if (*place_ == ')' && !--depth) {
        place_++;
        Mark(RawMark::Kind::String, string);
        return true;
      }
    }
    return false;
  }

  char const* const first_;
  char const* place_;
  char const* const end_;
  std::vector<RawMark>& marks_;
  int depth_ = 0;
  Awaits levels_[kMostLevels];
};

}  // namespace

size_t ScanValue(std::string_view text, std::vector<RawMark>& marks) {
  Scanner scanner(text, marks);
  size_t const size = scanner.Scan();
  return size || !scanner.IsAtEnd() ? size : kTooShort;
}

}  // namespace objects
