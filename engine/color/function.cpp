/*
 * Reads function objects of types 0, 2, 3 and 4, or arrays of them, and evaluates them for many
 * colors at a time. Function::From has one FunctionReader turn objects into the classes here, with
 * checks, defaults and scales settled while reading, so that evaluating has little left to decide.
 * Evaluate is the way in: it clips inputs to the domain, calls the Run of the class for a block,
 * then clips outputs to the range. Stitched and SideBySide call Evaluate of the functions they
 * hold, so these clip to their own limits, too.
 */
#include "engine/color/function.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <limits>
#include <string>
#include <unordered_map>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/calculator.h"
#include "engine/objects/object.h"

using FunctionPtr = std::shared_ptr<Function const>;

// Inputs of one color lie together, then those of the next, and outputs likewise. Blocks hold at
// most kBlock colors, which is what lets each Run work in arrays of fixed size on the stack.
void Function::Evaluate(double const* inputs, double* outputs, size_t count) const {
  double clipped[kBlock * kMostInputs];
  while (count) {
    size_t const now = std::min(count, kBlock);
    double* place = clipped;
    for (size_t i = 0; i < now; i++) {
      for (Limits const& limits : domain_) *place++ = limits.Clip(*inputs++);
    }
    // Run gets a copy of the pointer, so `outputs` still stands at the start of the block and the
    // loop below can clip in place. That loop also moves it on to the next block.
    Run(clipped, outputs, now);
    for (size_t i = 0; i < now; i++) {
      for (Limits const& limits : range_) *outputs = limits.Clip(*outputs), outputs++;
    }
    count -= now;
  }
}

namespace {

// ---- Type 2 ---------------------------------------------------------------------------------------------------------

class Exponential : public Function {
 public:
  // Keeps the start and the change from it instead of both ends. From 0.2 to 1 the change is 0.8,
  // so input 0.5 with exponent 2 gives 0.2 + 0.25 * 0.8 = 0.4. Lists shorter than the range are
  // filled up with 0, longer ones cut.
  Exponential(std::vector<Limits> domain, std::vector<Limits> range, std::vector<double> c0, std::vector<double> c1,
              double exponent)
      : Function(std::move(domain), std::move(range)), start_(std::move(c0)), exponent_(exponent) {
    start_.resize(Outputs());
    change_ = std::move(c1);
    change_.resize(Outputs());
    for (int i = 0; i < Outputs(); i++) change_[i] -= start_[i];
  }

 private:
  void Run(double const* inputs, double* outputs, size_t count) const override {
    for (size_t i = 0; i < count; i++) {
      // Linear ones are spared the costly power.
      double const way = exponent_ == 1 ? inputs[i] : std::pow(inputs[i], exponent_);
      for (size_t j = 0; j < start_.size(); j++) *outputs++ = start_[j] + way * change_[j];
    }
  }

  std::vector<double> start_, change_;
  double const exponent_;
};

// ---- Type 3 ---------------------------------------------------------------------------------------------------------

class Stitched : public Function {
 public:
  // An input becomes input * scale + offset for the function of the piece. ReadStitched works out
  // both numbers.
  struct Piece {
    FunctionPtr function;
    double start;          // of its inputs
    double scale, offset;  // from there to its own
  };
  Stitched(std::vector<Limits> domain, std::vector<Limits> range, std::vector<Piece> pieces)
      : Function(std::move(domain), std::move(range)), pieces_(std::move(pieces)) {}

  size_t Pieces() const override { return pieces_.size(); }

 private:
  // Takes runs of inputs that fall into the same piece and hands each run to its function in one
  // call. One block of `own` is enough, since Evaluate passes no more than kBlock inputs at a
  // time.
  void Run(double const* inputs, double* outputs, size_t count) const override {
    double own[kBlock];
    while (count) {
      // The search starts at the second piece, so there is one before the result even for inputs
      // below every start. An input equal to a start belongs to the piece that starts there. The
      // starts have to be in ascending order.
      auto const next = std::upper_bound(pieces_.begin() + 1, pieces_.end(), *inputs,
                                         [](double input, Piece const& piece) { return input < piece.start; });
      Piece const& piece = next[-1];
      // The last piece has no end, so the upper end of the domain belongs to it.
      double const end = next == pieces_.end() ? INFINITY : next->start;
      // Neighbours of a gradient are mostly for the same piece.
      size_t same = 0;
      // The first input is taken without a test, as the search has already placed it. So each
      // round uses up at least one and the outer loop comes to an end even for an input that is
      // not a number.
      do {
        own[same] = inputs[same] * piece.scale + piece.offset;
        same++;
      } while (same < count && inputs[same] >= piece.start && inputs[same] < end);
      piece.function->Evaluate(own, outputs, same);
      inputs += same, outputs += same * Outputs(), count -= same;
    }
  }

  std::vector<Piece> const pieces_;
};

// ---- Type 0 ---------------------------------------------------------------------------------------------------------

// A table of samples, with straight lines between them.
class Sampled : public Function {
 public:
  struct Axis {
    int32_t size;
    double scale, offset;  // from the input to the place among the samples
  };
  Sampled(std::vector<Limits> domain, std::vector<Limits> range, std::vector<Axis> axes, std::vector<float> samples)
      : Function(std::move(domain), std::move(range)), axes_(std::move(axes)), samples_(std::move(samples)) {}

 private:
  // Finds the sample at or below the input on each axis, and notes the axes where the input lies
  // between two. With 3 samples and place 1.25, the first sample is number 1 and the way to number
  // 2 is gone by 0.25.
  void Run(double const* inputs, double* outputs, size_t count) const override {
    Way ways[kMostInputs];
    for (; count; count--, outputs += Outputs()) {
      // Outputs of one sample lie together and the first axis varies fastest, so the step starts
      // as the number of outputs and grows by the size of each axis.
      size_t first = 0, step = Outputs();
      int between = 0;  // the samples of how many axes
      for (Axis const& axis : axes_) {
        double const place = Limits{0, axis.size - 1.0}.Clip(*inputs++ * axis.scale + axis.offset);
        int32_t const whole = static_cast<int32_t>(place);
        first += whole * step;
        // An input that falls on a sample adds no way. This saves work, and it keeps Add from
        // reading past the table: at the last sample of an axis there is no next one.
        if (place > whole) ways[between++] = {step, place - whole};
        step *= axis.size;
      }
      std::fill_n(outputs, Outputs(), 0.0);
      Add(ways, between, samples_.data() + first, 1, outputs);
    }
  }

  // From a sample to the next one on an axis.
  struct Way {
    size_t step;
    double part;  // that is gone
  };
  // Splits the weight between the two ends of one axis and goes on with the others, so n ways read
  // 2^n samples whose weights add up to 1. Halfway on two axes, each of the four samples counts
  // 0.25. It adds to the outputs, which must be zero at first.
  void Add(Way const* ways, int count, float const* sample, double weight, double* outputs) const {
    if (!count) {
      for (int i = 0; i < Outputs(); i++) outputs[i] += weight * sample[i];
    } else {
      Add(ways + 1, count - 1, sample, weight * (1 - ways->part), outputs);
      Add(ways + 1, count - 1, sample + ways->step, weight * ways->part, outputs);
    }
  }

  std::vector<Axis> const axes_;
  std::vector<float> const samples_;
};

// ---- Type 4, and arrays ---------------------------------------------------------------------------------------------

class Calculated : public Function {
 public:
  Calculated(std::vector<Limits> domain, std::vector<Limits> range, std::string const& program)
      : Function(std::move(domain), std::move(range)), calculator_(program) {}

 private:
  void Run(double const* inputs, double* outputs, size_t count) const override {
    calculator_.Run(inputs, Inputs(), outputs, Outputs(), count);
  }

  Calculator const calculator_;
};

constexpr Limits kUnlimited{-FLT_MAX, FLT_MAX};

// Joins functions of the same inputs into one whose outputs are those of each in turn. It has no
// limits of its own worth the name, as each function clips for itself.
class SideBySide : public Function {
 public:
  SideBySide(int inputs, int outputs, std::vector<FunctionPtr> functions)
      : Function({size_t(inputs), kUnlimited}, {size_t(outputs), kUnlimited}), functions_(std::move(functions)) {}

 private:
  void Run(double const* inputs, double* outputs, size_t count) const override {
    double own[kBlock * kMostOutputs];
    for (FunctionPtr const& function : functions_) {
      int const width = function->Outputs();
      function->Evaluate(inputs, own, count);
      // Results of one function are packed closely in `own` but spread out in the outputs. With
      // three functions of one output, the second one fills places 1, 4, 7 and so on. Moving
      // `outputs` by the width then leads to the column of the next function.
      for (size_t i = 0; i < count; i++) std::copy_n(own + i * width, width, outputs + i * Outputs());
      outputs += width;
    }
  }

  std::vector<FunctionPtr> const functions_;
};

// ---- Reading --------------------------------------------------------------------------------------------------------

void Check(bool isGood) {
  if (!isGood) Fail(EngineError::BadArgument);
}

// The samples as numbers between the limits of their outputs; those that are missing count as the lowest.
std::vector<float> ReadSamples(QorObj object, size_t count, std::vector<Limits> const& decode) {
  int32_t const bits = GetInteger(GetEntry(object, Names::BitsPerSample));
  Check(bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 12 || bits == 16 || bits == 24 || bits == 32);
  // Samples follow each other without any padding between rows, rounded up to whole bytes at the
  // end: 3 samples of 12 bits take 36 bits, so 5 bytes.
  size_t const size = (count * bits + 7) / 8;
  std::string bytes = BytesOf(object, size);
  Check(bytes.size() >= size / 2);  // a small file must not ask for much memory
  bytes.resize(size);

  std::vector<float> samples(count);
  double const highest = std::exp2(bits) - 1;
  uint64_t held = 0;
  int heldBits = 0;
  auto byte = bytes.begin();
  for (size_t i = 0; i < count; i++) {
    // Holds the bits read but not yet used in the low end of `held`. With 12 bits, the first
    // sample takes two bytes and leaves 4 bits, so the second needs just one more. Used bits stay
    // above and are masked off below. At most 39 bits are waiting, which fits.
    for (; heldBits < bits; heldBits += 8) held = held << 8 | static_cast<uint8_t>(*byte++);
    heldBits -= bits;
    double const sample = static_cast<double>(held >> heldBits & ((uint64_t{1} << bits) - 1));
    // The outputs of one sample stand together in the data, so the limits take turns. This needs
    // exactly one pair for each output, which ReadSampled sees to.
    Limits const& limits = decode[i % decode.size()];
    samples[i] = static_cast<float>(limits.low + sample / highest * (limits.high - limits.low));
  }
  return samples;
}

FunctionPtr ReadSampled(QorObj object, std::vector<Limits> domain, std::vector<Limits> range) {
  constexpr uint64_t kMostSamples = 1 << 24;
  constexpr int kMostAxes = 16;  // with more than one sample, since each doubles the work
  std::vector<double> const sizes = NumbersOf(GetEntry(object, Names::Size));
  std::vector<Limits> const encode = LimitsOf(GetEntry(object, Names::Encode));
  std::vector<Limits> decode = LimitsOf(GetEntry(object, Names::Decode));
  Check(sizes.size() >= domain.size() && !range.empty());
  // A Decode with too few pairs is dropped as a whole, not filled up. One with too many is cut in
  // the next line.
  if (decode.size() < range.size()) decode = range;
  decode.resize(range.size());

  std::vector<Sampled::Axis> axes;
  uint64_t count = range.size();
  int longAxes = 0;
  for (size_t i = 0; i < domain.size(); i++) {
    Check(sizes[i] >= 1);
    // Multiplied as floating point and tested before the cast, so that a huge size cannot overflow
    // `size` or `count`. The outputs count as well: 256 * 256 * 256 with 3 outputs is refused.
    if (sizes[i] * static_cast<double>(count) > kMostSamples) Refuse("A function of more than 16 million samples");
    int32_t const size = static_cast<int32_t>(sizes[i]);
    count *= size;
    // An axis with a single sample has nothing to lie between and adds no work in Add.
    longAxes += size > 1;
    Limits const to = i < encode.size() ? encode[i] : Limits{0, size - 1.0};
    double const width = domain[i].high - domain[i].low;
    double const scale = width > 0 ? (to.high - to.low) / width : 0;
    // For a domain from -1 to 1 and 5 samples, the scale is 4 / 2 = 2 and the offset 0 + 1 * 2 =
    // 2, so input 0 lands on sample 2, the middle. A domain without width gets scale 0, and every
    // input goes to the lower end of the encoding.
    axes.push_back({size, scale, to.low - domain[i].low * scale});
  }
  if (longAxes > kMostAxes) Refuse("A sampled function of more than 16 inputs");
  std::vector<float> samples = ReadSamples(object, count, decode);
  return std::make_shared<Sampled>(std::move(domain), std::move(range), std::move(axes), std::move(samples));
}

FunctionPtr ReadExponential(QorObj object, std::vector<Limits> domain, std::vector<Limits> range) {
  std::vector<double> c0 = NumbersOf(GetEntry(object, Names::C0)), c1 = NumbersOf(GetEntry(object, Names::C1));
  if (c0.empty()) c0 = {0};
  if (c1.empty()) c1 = {1};
  // Without a range, the longer of the two lists tells the number of outputs. It has not been
  // checked against kMostOutputs yet, which is why the next line does so.
  if (range.empty()) range.resize(std::max(c0.size(), c1.size()), kUnlimited);
  Check(domain.size() == 1 && range.size() <= Function::kMostOutputs);
  QorObj const n = GetEntry(object, Names::N);
  double const exponent = IsNull(n) ? 1 : GetDouble(n);
  return std::make_shared<Exponential>(std::move(domain), std::move(range), std::move(c0), std::move(c1), exponent);
}

// Functions may use others, and several the same.
class FunctionReader {
 public:
  // A null entry marks an object whose reading has begun. Meeting it again before the end means
  // that the function contains itself, which would recurse without end; meeting a finished one
  // gives the same function again.
  FunctionPtr Read(QorObj object) {
    auto const [known, isNew] = functions_.try_emplace(object.value);
    if (!isNew) {
      Check(known->second != nullptr);  // else it contains itself
      return known->second;
    }
    // Failing leaves the depth too high and the null entry in place. That does no harm, as the
    // reader lives within one call of From and goes away with the exception.
    if (++depth_ > kMostDepth) Refuse("A function within more than 16 others");
    FunctionPtr function = ReadNew(object);
    depth_--;
    // Looked up anew, because reading nested functions may have added entries and made the
    // iterator `known` invalid.
    return functions_[object.value] = std::move(function);
  }

 private:
  static constexpr int kMostDepth = 16;

  FunctionPtr ReadNew(QorObj object) {
    std::vector<Limits> domain = LimitsOf(GetEntry(object, Names::Domain));
    std::vector<Limits> range = LimitsOf(GetEntry(object, Names::Range));
    Check(!domain.empty() && domain.size() <= Function::kMostInputs && range.size() <= Function::kMostOutputs);
    QorObj const type = GetEntry(object, Names::FunctionType);
    // A missing type turns into -1 and so fails in the default, instead of depending on what a
    // null object gives as an integer.
    switch (IsNull(type) ? -1 : GetInteger(type)) {
      case 0:
        return ReadSampled(object, std::move(domain), std::move(range));
      case 2:
        return ReadExponential(object, std::move(domain), std::move(range));
      case 3:
        return ReadStitched(object, std::move(domain), std::move(range));
      case 4:
        // Nothing but the range tells how many outputs a program has.
        Check(!range.empty());
        return std::make_shared<Calculated>(std::move(domain), std::move(range), BytesOf(object, kMostProgram));
      default:
        Fail(EngineError::BadArgument);
    }
  }

  FunctionPtr ReadStitched(QorObj object, std::vector<Limits> domain, std::vector<Limits> range) {
    QorObj const functions = GetEntry(object, Names::Functions);
    std::vector<double> const bounds = NumbersOf(GetEntry(object, Names::Bounds));
    std::vector<Limits> const encode = LimitsOf(GetEntry(object, Names::Encode));
    size_t const count = CountItems(functions);
    // Pieces have one bound between each two, so one piece needs none. Bounds beyond that are
    // ignored.
    Check(domain.size() == 1 && count >= 1 && bounds.size() + 1 >= count);

    std::vector<Stitched::Piece> pieces;
    double start = domain[0].low;
    for (size_t i = 0; i < count; i++) {
      FunctionPtr function = Read(GetItem(functions, static_cast<int32_t>(i)));
      // Without a range, the first function settles the number of outputs, and the others have to
      // match it.
      if (range.empty()) range.resize(function->Outputs(), kUnlimited);
      Check(function->Inputs() == 1 && function->Outputs() == static_cast<int>(range.size()));
      // Keeps the starts in ascending order, on which the search in Stitched relies. After a bound
      // of 0.6, one of 0.4 counts as 0.6: that piece has no width, gets scale 0, and the search
      // passes it over for the next one.
      double const end = i + 1 < count ? std::max(start, bounds[i]) : domain[0].high;
      Limits const to = i < encode.size() ? encode[i] : Limits{};
      double const scale = end > start ? (to.high - to.low) / (end - start) : 0;
      // For a piece from 0.5 to 1 that is encoded as 0 to 1, the scale is 2 and the offset -1, so
      // input 0.75 becomes 0.5.
      pieces.push_back({std::move(function), start, scale, to.low - start * scale});
      start = end;
    }
    return std::make_shared<Stitched>(std::move(domain), std::move(range), std::move(pieces));
  }

  static constexpr size_t kMostProgram = 1 << 24;  // bytes

  std::unordered_map<uint64_t, FunctionPtr> functions_;  // null while they are read
  int depth_ = 0;
};

}  // namespace

// An object without items is read as a single function, an array as one function for each item.
// One reader serves the whole array, so a function that occurs in it twice is read once.
FunctionPtr Function::From(QorObj object) {
  FunctionReader reader;
  int32_t const count = CountItems(object);
  if (!count) return reader.Read(object);
  Check(count <= kMostOutputs);
  std::vector<FunctionPtr> functions;
  int outputs = 0;
  for (int32_t i = 0; i < count; i++) {
    functions.push_back(reader.Read(GetItem(object, i)));
    outputs += functions.back()->Outputs();
    // All functions get the same inputs, so they must agree on how many. The sum of outputs is
    // checked as it grows, since SideBySide writes them all side by side for one color.
    Check(functions[i]->Inputs() == functions[0]->Inputs() && outputs <= kMostOutputs);
  }
  if (count == 1) return functions[0];
  int const inputs = functions[0]->Inputs();
  return std::make_shared<SideBySide>(inputs, outputs, std::move(functions));
}
