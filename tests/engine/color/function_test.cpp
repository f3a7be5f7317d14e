/*
 * Runs functions of PDF files on given inputs and compares the results with numbers worked out by
 * hand. Most tests describe a function as the text of a few objects; FunctionOf wraps these in a
 * small file and reads object 1 back, Evaluate runs the function on one or more points, and
 * ExpectNear compares. Others build a sampled function from a callback, check what has to be
 * refused, or go through the calls that outside callers use. Points and results are flat arrays,
 * so the function's own numbers of inputs and outputs decide where one point ends and the next
 * begins.
 */
#include "engine/color/function.h"

#include <cmath>
#include <numeric>
#include <vector>

#include "engine/api/raruziv_drawing.h"
#include "engine/base/atom.h"
#include "engine/color/sampled_function.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

// The first object of the file is the function. "@" stands for the data of a stream.
std::shared_ptr<Function const> FunctionOf(std::vector<std::string> objects) {
  // "@" has to follow the closing ">>" directly: the two characters before it are cut off so that
  // the length can be added. "<</N 1>>@abc" becomes a dictionary with "/Length 3" and a stream of
  // these three bytes. Objects without "@" stay as they are.
  for (std::string& object : objects) {
    size_t const data = object.find('@');
    if (data == std::string::npos) continue;
    std::string const bytes = object.substr(data + 1);
    object =
        object.substr(0, data - 2) + "/Length " + std::to_string(bytes.size()) + ">>stream\n" + bytes + "\nendstream";
  }
  // The catalog goes last so that the function keeps number 1 and references such as "2 0 R" in
  // the tests fit the order of their strings.
  objects.push_back("<</Type/Catalog>>");
  auto const store = OpenPdf(MakePdf(objects, "/Root " + std::to_string(objects.size()) + " 0 R"));
  // The store goes away on return, before the function is evaluated, so the function has to manage
  // without it.
  return Function::From(store->FindByNumber(1));
}

std::vector<double> Evaluate(Function const& function, std::vector<double> const& inputs) {
  // Inputs may hold several points in a row; six numbers for a function of two inputs are three
  // points.
  size_t const count = inputs.size() / function.Inputs();
  std::vector<double> outputs(count * function.Outputs());
  function.Evaluate(inputs.data(), outputs.data(), count);
  return outputs;
}

void ExpectNear(std::vector<double> const& expected, std::vector<double> const& actual, std::string const& what) {
  // Leaves this helper when the lengths differ, as the loop would otherwise read past the end of
  // the shorter vector.
  ASSERT_EQ(expected.size(), actual.size()) << what;
  for (size_t i = 0; i < expected.size(); i++) EXPECT_NEAR(expected[i], actual[i], 1e-6) << what << ", number " << i;
}

TEST(Function, EvaluatesEveryType) {
  struct {
    std::vector<std::string> objects;
    // Several points in a row, with their results in the same order. In the first case 0.5 gives 0
    // + 0.5² = 0.25 and 1 - 0.5² = 0.75, while -3 and 7 are clipped to 0 and 1 before anything is
    // worked out.
    std::vector<double> inputs, outputs;
  } const cases[] = {
      // Exponential: no "Range" needed; clipped to "Domain" first.
      {{"<</FunctionType 2/Domain[0 1]/C0[0 1]/C1[1 0]/N 2>>"}, {0.5, -3, 7}, {0.25, 0.75, 0, 1, 1, 0}},
      {{"<</FunctionType 2/Domain[0 1]/N 1>>"}, {0.3}, {0.3}},
      // "Range" decides how many results there are.
      {{"<</FunctionType 2/Domain[0 1]/N 1/C0[1 1]/C1[0 0]/Range[0 1 0.5 1 0 1]>>"}, {1}, {0, 0.5, 0}},
      // Stitched, the second piece backwards; a bound belongs to what follows it.
      {{"<</FunctionType 3/Domain[0 2]/Functions[2 0 R 3 0 R]/Bounds[1]/Encode[0 1 1 0]>>",
        "<</FunctionType 2/Domain[0 1]/N 1>>", "<</FunctionType 2/Domain[0 1]/N 1/C0[10]/C1[20]>>"},
       {0, 0.5, 1, 1.5, 2, 0.25},
       {0, 0.5, 20, 15, 10, 0.25}},
      // A piece without width, between two others.
      {{"<</FunctionType 3/Domain[0 1]/Functions[2 0 R 3 0 R 2 0 R]/Bounds[0.5 0.5]/Encode[0 1 0 1 0 1]>>",
        "<</FunctionType 2/Domain[0 1]/N 1>>", "<</FunctionType 2/Domain[0 1]/N 1/C0[10]/C1[20]>>"},
       {0.25, 0.5, 1},
       {0.5, 0, 1}},
      // Sampled: two inputs, the first one varies fastest; 4 bits.
      {{"<</FunctionType 0/Domain[0 1 0 1]/Range[0 15]/Size[2 2]/BitsPerSample 4>>@\x0F\x5A"},
       {0, 0, 1, 0, 0, 1, 1, 1, 0.5, 0.5, 0, 0.5},
       {0, 15, 5, 10, 7.5, 2.5}},
      // "Encode" and "Decode"; data that end too early.
      {{"<</FunctionType 0/Domain[-1 1]/Range[0 1 0 1]/Size[3]/BitsPerSample 8/Encode[2 0]/Decode[0 1 1 0]>>@"
        "\xFF\xFF\x33"},
       {1, 0, -1},
       {1, 0, 0.2, 1, 0, 1}},
      {{"<</FunctionType 0/Domain[0 1]/Range[0 1]/Size[2]/BitsPerSample 12>>@\x80\x0F\xFF"},
       {0, 1},
       {2048 / 4095.0, 1}},
      // An array, as shadings have them.
      {{"[2 0 R 2 0 R 3 0 R]", "<</FunctionType 2/Domain[0 1]/N 1>>",
        "<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[0]>>"},
       {0.25, 1},
       {0.25, 0.25, 0.75, 1, 1, 0}},
  };
  // In the stitched case, 1.5 lies halfway through the second piece, which "Encode" runs from 1
  // down to 0, so it gives 10 + 0.5 * 10 = 15; the bound 1 itself starts that piece and gives 20.
  // With two bounds at 0.5, the input 0.5 falls to the third piece, at its start, and gives 0.
  // Between samples the results are mixed: the point in the middle of 0, 15, 5 and 10 gives 7.5.
  for (auto const& c : cases) {
    std::string const& name = c.objects[0];
    std::shared_ptr<Function const> const function = FunctionOf(c.objects);
    // In the case with "Encode[2 0]", the input 1 reads sample 0 and -1 reads sample 2. Its data
    // hold three of the six values needed; the missing ones count as 0, which "Decode[1 0]" turns
    // into 1 for the second output.
    ExpectNear(c.outputs, Evaluate(*function, c.inputs), name);
  }
}

TEST(Function, RunsCalculatorPrograms) {
  // Ends in "@", so a program appended to it becomes the data of the stream. Two inputs and two
  // outputs are fixed here: a program starts with 5 below 2 on the stack, and the top two numbers
  // it leaves are the results, the lower one first.
  constexpr char kLimits[] = "<</FunctionType 4/Domain[-100 100 -100 100]/Range[-999 999 -999 999]>>@";
  struct {
    char const* program;  // of the numbers 5 and 2
    std::vector<double> results;
  } const cases[] = {
      {"{}", {5, 2}},
      {"{ add 0.5 }", {7, 0.5}},
      {"{ sub 1 exch }", {1, 3}},
      {"{ div dup }", {2.5, 2.5}},
      {"{ idiv -7 2 mod }", {2, -1}},
      {"{ pop pop 1.5e2 25E-1 }", {150, 2.5}},
      {"{ exp 100 log }", {25, 2}},
      {"{ pop pop 4 sqrt 1 ln }", {2, 0}},
      {"{ pop pop 30 sin 60 cos }", {0.5, 0.5}},
      {"{ pop pop -1 0 atan 1 1 atan }", {270, 45}},
      {"{ pop pop 3.7 truncate -3.7 cvi }", {3, -3}},
      {"{ pop pop -2.5 round -2.5 floor }", {-2, -3}},
      {"{ pop pop -2.5 ceiling -2.5 abs neg }", {-2, -2.5}},
      {"{ pop pop 7 3 bitshift 7 -1 bitshift }", {56, 3}},
      {"{ pop pop 12 10 and 12 10 xor }", {8, 6}},
      {"{ pop pop 5 not true not {1} {0} ifelse }", {-6, 0}},
      {"{ gt { 1 } { 0 } ifelse 9 }", {1, 9}},
      {"{ lt { 1 } if 8 9 }", {8, 9}},
      {"{ 2 copy eq { 3 } { 4 } ifelse 3 1 roll pop pop 7 }", {4, 7}},
      {"{ 7 3 -1 roll 1 index pop pop exch }", {7, 2}},
      {"{ 7 8 9 5 2 roll pop pop pop }", {8, 9}},
      {"{ true { false { 1 } { 2 } ifelse } { 3 } ifelse exch pop }", {5, 2}},
      {"{ 1 0 div 0 0 div }", {999, -999}},  // clipped like any other number
      // A program that fails gives nothing.
      {"{ pop pop pop 1 2 }", {0, 0}},
      {"{ pop }", {0, 0}},
      {"{ 5 index }", {0, 0}},
      {"{ -1 copy }", {0, 0}},
  };
  for (auto const& c : cases) {
    // A traced example: "2 copy eq" compares 5 with 2 and leaves 5 2, the second branch pushes 4,
    // "3 1 roll" makes that 4 5 2, and after two pops and a 7 the results are 4 and 7. In "1 0 div
    // 0 0 div" the infinity is clipped to 999 and the result that is no number ends at the low
    // limit, -999.
    ExpectNear(c.results, Evaluate(*FunctionOf({kLimits + std::string(c.program)}), {5, 2}), c.program);
  }
}

TEST(Function, GivesTheSameForManyAsForOne) {
  // Each color takes its own way through the program; the number of places to copy depends on it, too.
  auto const function = FunctionOf(
      {"<</FunctionType 4/Domain[0 100 0 1]/Range[0 999 0 999]>>@{ exch dup 3 mod 0 eq { 2 mul } { dup 50 gt { sqrt } "
       "{ 1 add } ifelse } ifelse dup 4 mod cvi 1 add 1 exch 1 sub 2 mod index }"});
  // The input 4 is no multiple of 3 and not above 50, so it becomes 5; "1 index" then copies that
  // 5 and the results are 1 and 5. The input 6 becomes 12, "0 index" copies the 1 on top, and the
  // results are 1 and 1.
  std::vector<double> inputs;
  for (int i = 0; i < 100; i++) inputs.insert(inputs.end(), {i * 1.0, i / 100.0});
  std::vector<double> one;
  for (size_t i = 0; i < inputs.size(); i += 2) {
    std::vector<double> const outputs = Evaluate(*function, {inputs[i], inputs[i + 1]});
    one.insert(one.end(), outputs.begin(), outputs.end());
  }
  // Compared exactly, without a tolerance: evaluating a hundred points together must not change a
  // single bit.
  EXPECT_EQ(one, Evaluate(*function, inputs));
  // A program that failed throughout would give zeros both ways and pass the comparison above; the
  // sum rules that out.
  EXPECT_GT(std::accumulate(one.begin(), one.end(), 0.0), 500);
}

TEST(Function, IsToldByExamples) {
  auto const store = OpenPdf(MakePdf({"<</Type/Catalog>>"}, "/Root 1 0 R"));
  for (size_t inputs = 1; inputs <= 4; inputs++) {
    // Gives two results for each place: the mean of the inputs, and 1 minus the last one. Both are
    // linear, so values mixed from neighboring samples should hit them between the samples, too.
    // For 0.7 and 0.3 they are 0.5 and 0.7.
    auto const blend = [inputs](double const* from, double* to, size_t count) {
      for (size_t i = 0; i < count; i++, from += inputs) {
        *to++ = std::accumulate(from, from + inputs, 0.0) / static_cast<double>(inputs);
        *to++ = 1 - from[inputs - 1];
      }
    };
    std::vector<Limits> const domain(inputs, Limits{0, 1}), range(2, Limits{0, 1});
    auto const function = Function::From(NewSampledFunction(store->Handle(), domain, range, blend));
    for (double const last : {0.0, 0.3, 1.0}) {
      std::vector<double> place(inputs, 0.7), expected(2);
      // Moves the last input alone, to both ends and to a place between; with a single input it is
      // the whole place.
      place.back() = last;
      blend(place.data(), expected.data(), 1);
      std::vector<double> const found = Evaluate(*function, place);
      for (size_t i = 0; i < 2; i++) EXPECT_NEAR(expected[i], found[i], 1e-4) << inputs << " inputs, " << last;
    }
  }
}

TEST(Function, RefusesWhatIsNone) {
  std::string deep = "<</FunctionType 4/Domain[0 1]/Range[0 1]>>@{";
  // Together with the first brace this makes 100000 open ones. They have to end in an error, not
  // in a call stack that overflows.
  for (int i = 0; i < 99999; i++) deep += '{';
  // Besides missing and mismatched entries, these hold a stitched function that contains itself
  // and two that contain each other, so reading has to notice the circle. Samples that end a
  // little early are accepted in EvaluatesEveryType, but a million of them out of three bytes are
  // not.
  for (std::vector<std::string> const& objects : std::vector<std::vector<std::string>>{
           {"(text)"},
           {"<</Domain[0 1]/N 1>>"},
           {"<</FunctionType 2/N 1>>"},
           {"<</FunctionType 2/Domain[0 1 0 1]/N 1>>"},
           {"<</FunctionType 3/Domain[0 1]/Functions[1 0 R]/Bounds[]/Encode[0 1]>>"},
           {"<</FunctionType 3/Domain[0 1]/Functions[2 0 R]/Bounds[]/Encode[0 1]>>",
            "<</FunctionType 3/Domain[0 1]/Functions[1 0 R]/Bounds[]/Encode[0 1]>>"},
           {"<</FunctionType 3/Domain[0 1]/Functions[]/Bounds[]/Encode[0 1]>>"},
           {"<</FunctionType 0/Domain[0 1]/Range[0 1]/Size[1000000]/BitsPerSample 8>>@abc"},
           {"<</FunctionType 0/Domain[0 1]/Range[0 1]/Size[2]/BitsPerSample 7>>@abc"},
           {"<</FunctionType 4/Domain[0 1]>>@{}"},
           {"<</FunctionType 4/Domain[0 1]/Range[0 1]>>@{ 1 2 { 3 } }"},
           {"<</FunctionType 4/Domain[0 1]/Range[0 1]>>@{ {1} {2} if }"},
           {"<</FunctionType 4/Domain[0 1]/Range[0 1]>>@{ quit }"},
           {"<</FunctionType 4/Domain[0 1]/Range[0 1]>>@{ 1 2 add"},
           {deep}}) {
    EXPECT_FAILS(BadArgument, FunctionOf(objects)) << objects[0].substr(0, 100);
  }
  // The size alone, 10^12 samples, is what is wrong here, and it is reported as a different error.
  EXPECT_FAILS(Unsupported, FunctionOf({"<</FunctionType 0/Domain[0 1 0 1]/Range[0 1]/Size[1000000 1000000]/"
                                        "BitsPerSample 8>>@abc"}));
}

TEST(Function, IsEvaluatedForCallersAsItIsNow) {
  // Held to the end of the test, since the last calls are expected to fail.
  ThrowErrors const handler;
  auto const store = ObjectStore::Create();
  QorObj const function = NewDictionary(store->Handle(), Indirect::Yes);
  // Puts a new array in place of any earlier one under the key, in the dictionary that callers
  // hold.
  auto const put = [&](char const* key, std::vector<int32_t> const& numbers) {
    QorObj const array = NewArray(store->Handle());
    for (size_t i = 0; i < numbers.size(); i++) PutItem(array, static_cast<int32_t>(i), NewInteger({}, numbers[i]));
    PutEntry(function, MakeAtom(key), array);
  };
  PutEntry(function, MakeAtom("FunctionType"), NewInteger({}, 2));
  put("Domain", {0, 1});
  put("C1", {1, 2, 3});
  float const input = 0.5;
  // The call is not told how much room there is, so the array is longer than the three results
  // need.
  float outputs[32];
  ASSERT_EQ(3, RARuziv::EvaluateFunction(function, &input, outputs));
  // Neither "N" nor "C0" is given: the exponent counts as 1 and the start as 0, so 0.5 gives 0.5 *
  // 3.
  EXPECT_EQ(1.5, outputs[2]);
  // Two numbers in place of three, in the same dictionary. The next call has to return 2 and work
  // with the new 5, so nothing kept from the first call may be used unchecked.
  put("C1", {1, 5});
  ASSERT_EQ(2, RARuziv::EvaluateFunctionWithCount(function, &input, 1, outputs));
  EXPECT_EQ(2.5, outputs[1]);
  // The function has one input, so a count of 2 does not fit it.
  EXPECT_FAILS(BadArgument, RARuziv::EvaluateFunctionWithCount(function, &input, 2, outputs));
  EXPECT_FAILS(BadArgument, RARuziv::EvaluateFunction({}, &input, outputs));
}

}  // namespace
