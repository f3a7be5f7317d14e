// Functions, colour spaces, colours, patterns and extended graphic states, as .NET calls them.
#include <gtest/gtest.h>

#include <functional>

#include "caller.h"
#include "color/function.h"
#include "document/document.h"
#include "framework/library.h"

namespace {

using Numbers = std::vector<double>;

std::string TextOf(Numbers const& numbers) {
  std::string text;
  for (double number : numbers) text += (text.empty() ? "" : " ") + WStringToString(NumberToWString(number));
  return text;
}

// An argument.
class Given {
 public:
  explicit Given(Numbers numbers) : numbers_(std::move(numbers)) {}
  operator void*() const { return &numbers_; }

 private:
  mutable Numbers numbers_;
};

// Of a vector that an export has returned.
std::string Taken(void* vector) {
  Returned<CSharp_delete_DoubleVector> const numbers(vector);
  return vector ? TextOf(*static_cast<Numbers*>(vector)) : "null";
}

class Colors : public testing::Test {
 protected:
  Colors() { TakeFailure(); }
  ~Colors() override { EXPECT_EQ(TakeFailure(), ""); }

  CLibrary const library_;
};

// ---- Functions ------------------------------------------------------------------------------------------------------

TEST_F(Colors, FunctionsOfFilesCountTheirOutputs) {
  Bytes file(R"(%PDF-1.7
      1 0 obj <</Type /Catalog /F [
        <</FunctionType 2 /Domain [0 1] /N 1>>
        <</FunctionType 2 /Domain [0 1] /N 1 /C0 [0 0 1] /C1 [1 0 0]>>
        <</FunctionType 2 /Domain [0 1] /N 1 /C1 [1 0.5]>>
        <</FunctionType 2 /Domain [0 1] /N 1 /C0 [0] /C1 [4] /Range [0 2]>>
        <</FunctionType 3 /Domain [0 1] /Bounds [] /Encode [0 1]
          /Functions [<</FunctionType 2 /Domain [0 1] /N 1 /C0 [0 0 1] /C1 [1 0 0]>>]>>
        2 0 R 3 0 R 4 0 R] >> endobj
      2 0 obj <</FunctionType 4 /Domain [0 1 0 1] /Range [0 1] /Length 5>> stream
{mul}
endstream endobj
      3 0 obj <</FunctionType 0 /Domain [0 1] /Range [0 1] /Size [2] /BitsPerSample 8 /Length 2>> stream
az
endstream endobj
      4 0 obj <</FunctionType 3 /Domain [0 1] /Bounds [] /Encode [0 1] /Functions [4 0 R]>> endobj
      trailer <</Root 1 0 R>>)");
  CDocument const document(&file);
  QorObj const functions = Qor::GetByKey(document.GetRoot().GetQorObj(), "F");
  struct {
    char const* kind;
    int32_t inputs, outputs;
    char const* values;  // for inputs of 0.5
  } const cases[] = {
      {"ExponentialFunction", 1, 1, "0.5"},
      {"ExponentialFunction", 1, 3, "0.5 0 0.5"},
      {"ExponentialFunction", 1, 2, "0.5 0.25"},
      {"ExponentialFunction", 1, 1, "2"},
      {"Function", 1, 3, "0.5 0 0.5"},
      {"PostScriptCalculatorFunction", 2, 1, "0.25"},
      {"Function", 1, 1, "0.429412"},
  };
  for (auto const& expected : cases) {
    int32_t const index = int32_t(&expected - cases);
    SCOPED_TRACE(index);
    HandOver(MakeFunction(Qor::GetItem(functions, index)));
    Object const function;
    EXPECT_EQ(function.Kind(), expected.kind);
    EXPECT_EQ(CSharp_Function_NInputs_get(function), expected.inputs);
    EXPECT_EQ(CSharp_Function_NOutputs_get(function), expected.outputs);
    Numbers const inputs(size_t(expected.inputs), 0.5);
    EXPECT_EQ(Taken(CSharp_Function_Apply(function, Given(inputs))), expected.values);
  }
  CFunction const endless(Qor::GetItem(functions, 7));
  EXPECT_EQ(ErrorOf([&] { endless.GetNOutputs(); }), "A function may not contain itself");
}

TEST_F(Colors, FunctionsAreMadeAndChanged) {
  Object const function = CSharp_new_ExponentialFunction(Given({0, 1}), 3, Given({0, 0, 0}), Given({1, 0.5, 0}), 2);
  EXPECT_EQ(Taken(CSharp_Function_Apply(function, Given({0.5}))), "0.25 0.125 0");
  EXPECT_EQ(Taken(CSharp_Function_Range_get(function)), "null");

  CSharp_Function_Range_set(function, Given({0, 1, 0, 0.1, 0, 1}));
  CSharp_Function_Domain_set(function, Given({0, 2}));
  CSharp_ExponentialFunction_C0_set(function, Given({0, 0, 1}));
  CSharp_ExponentialFunction_C1_set(function, Given({1, 1, 1}));
  CSharp_ExponentialFunction_N_set(function, 1);
  EXPECT_EQ(Taken(CSharp_Function_Apply(function, Given({0.5}))), "0.5 0.1 1");
  EXPECT_EQ(TakeText(CSharp_ExponentialFunction_ToString(function)),
            "[ ExponentialFunction, NInputs=1, NOutputs=3, Domain=[ 0, 2 ], Range=[ 0, 1, 0, 0.1, 0, 1 ], N=1, "
            "C0=[ 0, 0, 1 ], C1=[ 1, 1, 1 ] ]");
  CSharp_Function_Range_set(function, nullptr);
  EXPECT_EQ(Taken(CSharp_Function_Apply(function, Given({0.5}))), "0.5 0.5 1");

  Object const program =
      CSharp_new_PostScriptCalculatorFunction(Given({0, 1}), Given({0, 1, 0, 1}), GivenText(u"{dup 1 exch sub}"));
  EXPECT_EQ(Taken(CSharp_Function_Apply(program, Given({0.25}))), "0.25 0.75");
  EXPECT_EQ(TakeText(CSharp_PostScriptCalculatorFunction_ToString(program)),
            "[ PostScriptCalculatorFunction, NInputs=1, NOutputs=2, Domain=[ 0, 1 ], Range=[ 0, 1, 0, 1 ], "
            "Code=\"{dup 1 exch sub}\" ]");
  EXPECT_EQ(CSharp_PDFStream_Length_get(Object(CSharp_PostScriptCalculatorFunction_Stream_get(program))), 16);

  Object const identity = CSharp_NamedFunction_MakeIdentity(),
               byDefault = CSharp_new_NamedFunction(GivenText(u"Default"));
  EXPECT_EQ(Taken(CSharp_Function_Apply(identity, Given({0.25, 2, -1}))), "0.25 2 -1");
  EXPECT_EQ(TakeText(CSharp_Function_ToString(byDefault)), "Default");
  EXPECT_FALSE(CSharp_NamedFunction_SameTypeEquals(identity, byDefault));
  EXPECT_TRUE(CSharp_NamedFunction_SameTypeEquals(identity, Object(CSharp_NamedFunction_MakeIdentity())));

  struct {
    std::function<void()> call;
    char const* failure;
  } const refused[] = {
      {[&] {
         CSharp_new_ExponentialFunction(Given({0, 1, 2}), 0, Given({}), Given({}), 1);
       },
       "domain must have a positive even number of elements"},
      {[&] {
         CSharp_new_ExponentialFunction(Given({0, 1}), 0, Given({}), Given({}), 1);
       },
       "n must be a positive integer"},
      {[&] {
         CSharp_new_ExponentialFunction(Given({0, 1}), 3, Given({0, 0}), Given({}), 1);
       },
       "For this function of 3 outputs, there must be 3 elements in the C0"},
      {[&] {
         CSharp_new_PostScriptCalculatorFunction(Given({0, 1}), Given({1}), GivenText(u"{}"));
       },
       "range must have a positive even number of elements"},
      {[&] {
         CSharp_Function_Apply(function, Given({1, 2}));
       },
       "function requires 1 arguments"},
      {[&] {
         CSharp_Function_Domain_set(function, Given({0, 1, 0, 1}));
       },
       "For this function of 1 inputs, there must be 2 elements in the Domain"},
      {[&] {
         CSharp_Function_Range_set(function, Given({0, 1}));
       },
       "For this function of 3 outputs, there must be 6 elements in the Range"},
      {[&] { CSharp_Function_Apply(byDefault, Given({})); }, "Not permitted for a named function"},
      {[&] { CSharp_Function_NInputs_get(identity); }, "Not permitted for a named function"},
  };
  for (auto const& [call, failure] : refused) {
    call();
    EXPECT_EQ(TakeFailure(), std::string("ApplicationException: ") + failure);
  }
  EXPECT_EQ(Taken(CSharp_Function_Domain_get(function)), "0 2");
}

}  // namespace
