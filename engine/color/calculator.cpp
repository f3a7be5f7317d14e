/*
 * Compiles the text of a calculator function into a flat list of steps and runs it for many colors
 * at once. The constructor reads the tokens, lets Add() look up operators and turns blocks into
 * jumps whose targets are filled in when a block closes. Run() takes the colors in groups of 32
 * and hands those still open to RunTogether(), which works on whole columns of numbers. Where
 * colors would take different ways, those that differ from the first are dropped, and Run() starts
 * them again from the first step.
 */
#include "engine/color/calculator.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/syntax/lexer.h"

namespace {

constexpr int kDepth = 100;  // of the stack, as the PDF standard has it
constexpr int kLanes = 32;   // colors that are worked on side by side
constexpr size_t kMostSteps = 100000;
constexpr double kDegree = 3.14159265358979323846 / 180;

int64_t Whole(double value) {  // 0 for no number
  // The comparison is negated so that NaN ends up here too. The bound keeps the cast defined.
  if (!(std::abs(value) < 1e15)) return 0;
  return static_cast<int64_t>(value);
}

double Shift(double value, double by) {
  int64_t const places = Whole(by);
  // Shifting 32 bits by 32 places or more is undefined, so this has to come first.
  if (places <= -32 || places >= 32) return 0;
  // Unsigned bits let zeros come in from the left: -1 shifted by -28 gives 15.
  uint32_t const bits = static_cast<uint32_t>(Whole(value));
  return static_cast<int32_t>(places < 0 ? bits >> -places : bits << places);
}

double Angle(double y, double x) {
  double const degrees = std::atan2(y, x) / kDegree;
  // atan2 answers with -180 to 180 degrees: for y = -1 and x = 0, its -90 becomes 270.
  return degrees < 0 ? degrees + 360 : degrees;
}

}  // namespace

// clang-format off
#define UNARY(X)                                            \
  X(Abs,      "abs",      std::abs(a))                      \
  X(Ceiling,  "ceiling",  std::ceil(a))                     \
  X(Cos,      "cos",      std::cos(a * kDegree))            \
  X(Cvi,      "cvi",      std::trunc(a))                    \
  X(Cvr,      "cvr",      a)                                \
  X(Floor,    "floor",    std::floor(a))                    \
  X(Ln,       "ln",       std::log(a))                      \
  X(Log,      "log",      std::log10(a))                    \
  X(Neg,      "neg",      -a)                               \
  X(Round,    "round",    std::floor(a + 0.5))              \
  X(Sin,      "sin",      std::sin(a * kDegree))            \
  X(Sqrt,     "sqrt",     std::sqrt(a))                     \
  X(Truncate, "truncate", std::trunc(a))
// a is the lower operand, b the top one. Integer division by 0 is undefined, so idiv and mod give
// 0 there, also for a divisor such as 0.5, which Whole() cuts to 0.
#define BINARY(X)                                                      \
  X(Add,      "add",      a + b)                                       \
  X(Atan,     "atan",     Angle(a, b))                                 \
  X(Bitshift, "bitshift", Shift(a, b))                                 \
  X(Div,      "div",      a / b)                                       \
  X(Exp,      "exp",      std::pow(a, b))                              \
  X(Idiv,     "idiv",     Whole(b) ? Whole(a) / Whole(b) : 0)          \
  X(Mod,      "mod",      Whole(b) ? Whole(a) % Whole(b) : 0)          \
  X(Mul,      "mul",      a * b)                                       \
  X(Sub,      "sub",      a - b)
// Truths are kept as 1 and 0, so the same expressions serve truths and numbers.
#define BITWISE(X)                                                     \
  X(And,      "and",      Whole(a) & Whole(b))                         \
  X(Or,       "or",       Whole(a) | Whole(b))                         \
  X(Xor,      "xor",      Whole(a) ^ Whole(b))
#define COMPARISONS(X)                                                 \
  X(Eq,       "eq",       a == b)                                      \
  X(Ge,       "ge",       a >= b)                                      \
  X(Gt,       "gt",       a > b)                                       \
  X(Le,       "le",       a <= b)                                      \
  X(Lt,       "lt",       a < b)                                       \
  X(Ne,       "ne",       a != b)
// These work on the stack itself and so have no expression; RunTogether() has a case for each.
#define OTHERS(X)                                                      \
  X(Copy,     "copy",     )                                            \
  X(Dup,      "dup",      )                                            \
  X(Exch,     "exch",     )                                            \
  X(False,    "false",    )                                            \
  X(Index,    "index",    )                                            \
  X(Not,      "not",      )                                            \
  X(Pop,      "pop",      )                                            \
  X(Roll,     "roll",     )                                            \
  X(True,     "true",     )
// clang-format on

enum class Calculator::Code : uint8_t {
// The enumerators and the names in Add() come from the same lists, so an operator added to a list
// gets both. One in OTHERS needs a case of its own as well.
#define X(code, name, value) code,
  UNARY(X) BINARY(X) BITWISE(X) COMPARISONS(X) OTHERS(X)
#undef X
      Number,
  Jump,
  JumpUnless,  // what lies on the stack
};

// ---- Reading --------------------------------------------------------------------------------------------------------

void Calculator::Add(std::string_view name) {
  static constexpr std::pair<std::string_view, Code> kOperators[] = {
#define X(code, name, value) {name, Code::code},
      UNARY(X) BINARY(X) BITWISE(X) COMPARISONS(X) OTHERS(X)
#undef X
  };
  for (auto const& known : kOperators) {
    if (known.first == name) return steps_.push_back({known.second});
  }
  // This also catches an "if" or "ifelse" that follows no block, since neither is in the lists.
  Fail(EngineError::BadArgument);
}

// "{…} if" becomes JumpUnless behind it; "{…} {…} ifelse" JumpUnless into the second block, and Jump behind that.
Calculator::Calculator(std::string_view program) {
  using syntax::TokenKind;
  syntax::Lexer lexer(program);
  if (lexer.Next().kind != TokenKind::BlockStart) Fail(EngineError::BadArgument);

  struct Block {
    size_t jump;  // the step that leads past it
    bool isSecond;
  };
  std::vector<Block> blocks;
  auto const open = [&](Code code, bool isSecond) {
    blocks.push_back({steps_.size(), isSecond});
    steps_.push_back({code});
  };

  char const* behindNumber = nullptr;
  for (syntax::Token token = lexer.Next();; token = lexer.Next()) {
    if (steps_.size() > kMostSteps) Refuse("A calculator function of more than 100,000 steps");
    if (token.kind == TokenKind::Number) {
      steps_.push_back({Code::Number, 0, token.Number()});
      // Marks where the number ends. If the next token begins right there with an e, it is an
      // exponent: the "e3" of "2e3" turns the pushed 2 into 2000 and is not looked up as an
      // operator.
      behindNumber = token.text.data() + token.text.size();
    } else if (token.text.data() == behindNumber && (token.text[0] | 0x20) == 'e') {
      // PDF has no exponents, but some programs write them here.
      steps_.back().number *= std::pow(10, syntax::Lexer(token.text.substr(1)).Next().Number());
    } else if (token.kind == TokenKind::Keyword) {
      Add(token.text);
    } else if (token.kind == TokenKind::BlockStart) {
      // Whether this is an if or an ifelse shows only behind the block, but both begin with the
      // same jump.
      open(Code::JumpUnless, false);
    } else if (token.kind == TokenKind::BlockEnd) {
      // The brace that closes the program itself ends the reading; what follows is not looked at.
      if (blocks.empty()) return;
      Block const block = blocks.back();
      blocks.pop_back();
      syntax::Token const next = lexer.Next();
      if (next.kind == TokenKind::BlockStart && !block.isSecond) {
        // Adds the Jump before the first block's target is set below, so that the target lies
        // behind it. In "{0 gt {1} {2} ifelse}" step 2 leads to step 5, past the Jump at 4, which
        // itself leads to 6, the end.
        open(Code::Jump, true);
      } else if (next.text != (block.isSecond ? "ifelse" : "if")) {
        Fail(EngineError::BadArgument);
      }
      steps_[block.jump].target = static_cast<uint32_t>(steps_.size());
    } else {
      Fail(EngineError::BadArgument);
    }
  }
}

// ---- Running --------------------------------------------------------------------------------------------------------

// Colors that take the same way through the program. Each place of the stack has one number for each of them, so that
// an operator costs little more for many colors than for one.
struct Calculator::Lanes {
  // Points at a row of numbers, so that exch and roll move columns by their pointers alone. One
  // isTruth does for all lanes, since they have all taken the same steps.
  struct Column {
    double* numbers;
    bool isTruth;  // true or false, else a number
  };
  Column stack[kDepth];
  int depth = 0;
  int count = 0;
  uint8_t colors[kLanes];  // whose lanes they are
  // The columns point into this very object, so it must not be copied.
  double numbers[kDepth][kLanes];

  Lanes() {
    for (int i = 0; i < kDepth; i++) stack[i] = {numbers[i], false};
  }

  // Neither this nor PushCopy() checks for room; RunTogether() has to do so first.
  void Push(double number, bool isTruth = false) {
    stack[depth].isTruth = isTruth;
    std::fill_n(stack[depth++].numbers, count, number);
  }
  void PushCopy(Column const& column) {
    stack[depth].isTruth = column.isTruth;
    std::copy_n(column.numbers, count, stack[depth++].numbers);
  }

  // Takes the topmost number, by which the way goes on. Only the lanes that agree with the first one stay.
  double PopChoice() {
    double const* const top = stack[--depth].numbers;
    double const first = top[0];
    uint8_t kept[kLanes];
    int keptCount = 0;
    for (int lane = 0; lane < count; lane++) {
      // Comparing bytes lets a NaN agree with itself, so the first lane stays in any case. 0 and
      // -0 count as different, which only costs another run.
      if (!std::memcmp(top + lane, &first, sizeof first)) kept[keptCount++] = static_cast<uint8_t>(lane);
    }
    if (keptCount == count) return first;
    // kept[i] is never below i, so lanes can move down in place. With choices 1, 0, 1, lane 2
    // moves to place 1, and the color of lane 1 waits for a later run.
    for (int i = 0; i < keptCount; i++) {
      colors[i] = colors[kept[i]];
      for (int place = 0; place < depth; place++) stack[place].numbers[i] = stack[place].numbers[kept[i]];
    }
    count = keptCount;
    return first;
  }
};

// False when it cannot go on.
bool Calculator::RunTogether(Lanes& lanes) const {
  for (size_t i = 0; i < steps_.size(); i++) {
    Step const& step = steps_[i];
    auto const needs = [&](int operands, int room = 0) {
      return lanes.depth >= operands && lanes.depth + room <= kDepth;
    };
    // Taken before the step pops anything, so the cases below count from the depth at its start.
    Lanes::Column* const end = lanes.stack + lanes.depth;
    switch (step.code) {
#define X(name, text, value)                         \
  case Code::name: {                                 \
    if (!needs(1)) return false;                     \
    double* const numbers = end[-1].numbers;         \
    for (int lane = 0; lane < lanes.count; lane++) { \
      double const a = numbers[lane];                \
      numbers[lane] = value;                         \
    }                                                \
    break;                                           \
  }
      UNARY(X)
#undef X
#define CALCULATE(value, truth)                     \
  if (!needs(2)) return false;                      \
  double* const first = end[-2].numbers;            \
  double const* const second = end[-1].numbers;     \
  for (int lane = 0; lane < lanes.count; lane++) {  \
    double const a = first[lane], b = second[lane]; \
    first[lane] = static_cast<double>(value);       \
  }                                                 \
  end[-2].isTruth = truth;                          \
  lanes.depth--;                                    \
  break;
#define X(name, text, value) \
  case Code::name: {         \
    CALCULATE(value, false)  \
  }
      BINARY(X)
#undef X
#define X(name, text, value)          \
  case Code::name: {                  \
    CALCULATE(value, end[-1].isTruth) \
  }
      BITWISE(X)
#undef X
#define X(name, text, value) \
  case Code::name: {         \
    CALCULATE(value, true)   \
  }
      COMPARISONS(X)
#undef X
#undef CALCULATE

      case Code::Not: {
        if (!needs(1)) return false;
        double* const numbers = end[-1].numbers;
        for (int lane = 0; lane < lanes.count; lane++) {
          // true becomes false, but 5 becomes -6, as all bits of a number are flipped.
          numbers[lane] = end[-1].isTruth ? !numbers[lane] : static_cast<double>(~Whole(numbers[lane]));
        }
        break;
      }
      case Code::True:
      case Code::False:
        if (!needs(0, 1)) return false;
        lanes.Push(step.code == Code::True, true);
        break;
      case Code::Number:
        if (!needs(0, 1)) return false;
        lanes.Push(step.number);
        break;

      case Code::Pop:
        if (!needs(1)) return false;
        lanes.depth--;
        break;
      case Code::Dup:
        if (!needs(1, 1)) return false;
        lanes.PushCopy(end[-1]);
        break;
      case Code::Exch:
        if (!needs(2)) return false;
        std::swap(end[-1], end[-2]);
        break;
      case Code::Copy: {
        if (!needs(1)) return false;
        int64_t const count = Whole(lanes.PopChoice());
        if (count < 0 || count > lanes.depth || lanes.depth + count > kDepth) return false;
        // The first copy lands on the place that the count was popped from: "5 6 2 copy" leaves 5
        // 6 5 6.
        for (Lanes::Column const* column = end - 1 - count; column < end - 1; column++) lanes.PushCopy(*column);
        break;
      }
      case Code::Index: {
        if (!needs(1)) return false;
        int64_t const below = Whole(lanes.PopChoice());
        if (below < 0 || below >= lanes.depth) return false;
        // end[-1] held the index itself, so 0 means end[-2], the topmost number left. The popped
        // place takes the copy, hence no check for room.
        lanes.PushCopy(end[-2 - below]);
        break;
      }
      case Code::Roll: {
        if (!needs(2)) return false;
        int64_t const places = Whole(lanes.PopChoice());
        int64_t const count = Whole(lanes.PopChoice());
        if (count < 0 || count > lanes.depth) return false;
        // The remainders below cannot be taken by 0.
        if (!count) break;
        // The remainder is brought to between 0 and count - 1, so that negative places work too: 1
        // 2 3 rolled by 1 becomes 3 1 2, by -1 it becomes 2 3 1.
        std::rotate(end - 2 - count, end - 2 - (places % count + count) % count, end - 2);
        break;
      }

      case Code::Jump:
        // The loop adds the 1 again. Jumps only lead forward, so a run takes no more steps than
        // the program has.
        i = step.target - 1;
        break;
      case Code::JumpUnless:
        if (!needs(1)) return false;
        if (!lanes.PopChoice()) i = step.target - 1;
        break;
    }
  }
  return true;
}

void Calculator::Run(double const* inputs, int inputCount, double* outputs, int outputCount, size_t count) const {
  Lanes lanes;
  for (size_t done = 0; done < count; done += kLanes) {
    // Colors that part from the others at some step come again.
    uint32_t left = UINT32_MAX;
    // With 8 colors left, the shift by 24 leaves just the low 8 bits set.
    if (count - done < kLanes) left >>= kLanes - (count - done);
    // PopChoice() keeps at least one lane, so each round settles at least one color and a group
    // takes 32 rounds at most.
    while (left) {
      lanes.depth = lanes.count = 0;
      for (int color = 0; color < kLanes; color++) {
        if (left >> color & 1) lanes.colors[lanes.count++] = static_cast<uint8_t>(color);
      }
      // The inputs become the lowest columns, with the last one on top; inputCount must not exceed
      // kDepth. They lie color by color: with 3 inputs, those of color 5 begin at 15.
      for (; lanes.depth < inputCount; lanes.depth++) {
        Lanes::Column& column = lanes.stack[lanes.depth];
        column.isTruth = false;
        for (int lane = 0; lane < lanes.count; lane++) {
          column.numbers[lane] = inputs[(done + lanes.colors[lane]) * inputCount + lanes.depth];
        }
      }
      constexpr int64_t kWorkForStep = 4;
      EndIfCancelled(kWorkForStep * lanes.count * static_cast<int64_t>(steps_.size()));
      // On failure, lanes holds just the colors that came this far together. Only they get 0; the
      // dropped ones still have a run of their own.
      bool const isGood = RunTogether(lanes) && lanes.depth >= outputCount;
      for (int lane = 0; lane < lanes.count; lane++) {
        left &= ~(uint32_t{1} << lanes.colors[lane]);
        double* const results = outputs + (done + lanes.colors[lane]) * outputCount;
        for (int i = 0; i < outputCount; i++) {
          results[i] = isGood ? lanes.stack[lanes.depth - outputCount + i].numbers[lane] : 0;
        }
      }
    }
  }
}
