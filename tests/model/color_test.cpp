// Functions, color spaces, colors, patterns and extended graphic states, as .NET calls them.
#include <gtest/gtest.h>
#include <malloc.h>

#include <cmath>
#include <fstream>
#include <functional>

#include "caller.h"
#include "color/extended_graphic_state.h"
#include "color/function.h"
#include "color/ink.h"
#include "color/pattern.h"
#include "document/document.h"
#include "engine/api/core.h"
#include "framework/library.h"

namespace {

using Numbers = std::vector<double>;

// Numbers are compared as text, with the digits that NumberToWString gives. An empty vector
// becomes "", which Taken keeps apart from "null".
std::string TextOf(Numbers const& numbers) {
  std::string text;
  for (double number : numbers) text += (text.empty() ? "" : " ") + WStringToString(NumberToWString(number));
  return text;
}

// An argument.
class Given {
 public:
  explicit Given(Numbers numbers) : numbers_(std::move(numbers)) {}
  // Exports take vectors by address. A temporary Given lives to the end of the call it is written
  // in, so what is read back later cannot come from this vector.
  operator void*() const { return &numbers_; }

 private:
  // Mutable because the conversion is const while exports want a plain void*.
  mutable Numbers numbers_;
};

// Of a vector that an export has returned.
std::string Taken(void* vector) {
  // Owns the vector from here on, so it is deleted after its text has been made. A null is left
  // alone and becomes "null".
  Returned<CSharp_delete_DoubleVector> const numbers(vector);
  return vector ? TextOf(*static_cast<Numbers*>(vector)) : "null";
}

// Starts and ends each test without a pending failure. Wrappers in a test body are deleted before
// the check in the destructor, so a failure while deleting one is noticed too.
class Colors : public testing::Test {
 protected:
  Colors() { TakeFailure(); }
  ~Colors() override { EXPECT_EQ(TakeFailure(), ""); }

  CLibrary const library_;
};

// ---- Functions ------------------------------------------------------------------------------------------------------

TEST_F(Colors, FunctionsOfFilesCountTheirOutputs) {
  // Eight functions in one array. The first has neither C0 nor C1 and so runs from 0 to 1. The
  // third has two numbers in C1 and no C0, which still makes two outputs. The last one, object 4,
  // lists itself as its own part.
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
  // The values follow from an input of 0.5. The second function gives half of each end: 0.5 0 0.5.
  // The program multiplies 0.5 by 0.5. The samples are the letters a and z, 97 and 122, whose
  // middle 109.5 divided by 255 is 0.429412.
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
    // The index comes from the address of the element, which works because the loop takes
    // references into the array.
    int32_t const index = int32_t(&expected - cases);
    SCOPED_TRACE(index);
    // Puts the function into the slot from which the next line takes it. This way a function made
    // by C++ code is seen as a .NET caller would see it.
    HandOver(MakeFunction(Qor::GetItem(functions, index)));
    Object const function;
    // Types 0 and 3 have no class of their own and arrive as plain "Function".
    EXPECT_EQ(function.Kind(), expected.kind);
    EXPECT_EQ(CSharp_Function_NInputs_get(function), expected.inputs);
    EXPECT_EQ(CSharp_Function_NOutputs_get(function), expected.outputs);
    Numbers const inputs(size_t(expected.inputs), 0.5);
    EXPECT_EQ(Taken(CSharp_Function_Apply(function, Given(inputs))), expected.values);
  }
  // The outputs of type 3 are those of its parts, so counting them here would never end. The
  // self-reference has to be found and reported.
  CFunction const endless(Qor::GetItem(functions, 7));
  EXPECT_EQ(ErrorOf([&] { endless.GetNOutputs(); }), "A function may not contain itself");
}

TEST_F(Colors, FunctionsAreMadeAndChanged) {
  Object const function = CSharp_new_ExponentialFunction(Given({0, 1}), 3, Given({0, 0, 0}), Given({1, 0.5, 0}), 2);
  // With the exponent 2, the input 0.5 becomes 0.25, which multiplies the ends 1, 0.5 and 0.
  EXPECT_EQ(Taken(CSharp_Function_Apply(function, Given({0.5}))), "0.25 0.125 0");
  EXPECT_EQ(Taken(CSharp_Function_Range_get(function)), "null");

  // A pair for each of the three outputs. The second pair ends at 0.1 so that clipping can be
  // seen.
  CSharp_Function_Range_set(function, Given({0, 1, 0, 0.1, 0, 1}));
  CSharp_Function_Domain_set(function, Given({0, 2}));
  CSharp_ExponentialFunction_C0_set(function, Given({0, 0, 1}));
  CSharp_ExponentialFunction_C1_set(function, Given({1, 1, 1}));
  CSharp_ExponentialFunction_N_set(function, 1);
  // The function now runs linearly from 0 0 1 to 1 1 1, which gives 0.5 0.5 1; the Range cuts the
  // second to 0.1.
  EXPECT_EQ(Taken(CSharp_Function_Apply(function, Given({0.5}))), "0.5 0.1 1");
  EXPECT_EQ(TakeText(CSharp_ExponentialFunction_ToString(function)),
            "[ ExponentialFunction, NInputs=1, NOutputs=3, Domain=[ 0, 2 ], Range=[ 0, 1, 0, 0.1, 0, 1 ], N=1, "
            "C0=[ 0, 0, 1 ], C1=[ 1, 1, 1 ] ]");
  // Null takes the Range away, and the second output is 0.5 again.
  CSharp_Function_Range_set(function, nullptr);
  EXPECT_EQ(Taken(CSharp_Function_Apply(function, Given({0.5}))), "0.5 0.5 1");

  Object const program =
      CSharp_new_PostScriptCalculatorFunction(Given({0, 1}), Given({0, 1, 0, 1}), GivenText(u"{dup 1 exch sub}"));
  // The program leaves its input and one minus the input: 0.25 and 0.75.
  EXPECT_EQ(Taken(CSharp_Function_Apply(program, Given({0.25}))), "0.25 0.75");
  EXPECT_EQ(TakeText(CSharp_PostScriptCalculatorFunction_ToString(program)),
            "[ PostScriptCalculatorFunction, NInputs=1, NOutputs=2, Domain=[ 0, 1 ], Range=[ 0, 1, 0, 1 ], "
            "Code=\"{dup 1 exch sub}\" ]");
  // The stream holds the code as given, with its braces: 16 characters.
  EXPECT_EQ(CSharp_PDFStream_Length_get(Object(CSharp_PostScriptCalculatorFunction_Stream_get(program))), 16);
  // A program needs its Range, so removing it changes nothing and is no failure: there are still
  // two outputs.
  CSharp_Function_Range_set(program, nullptr);
  EXPECT_EQ(CSharp_Function_NOutputs_get(program), 2);

  Object const identity = CSharp_NamedFunction_MakeIdentity(),
               byDefault = CSharp_new_NamedFunction(GivenText(u"Default"));
  // Identity takes three numbers as well as one and does not clip them, as 2 and -1 show.
  EXPECT_EQ(Taken(CSharp_Function_Apply(identity, Given({0.25, 2, -1}))), "0.25 2 -1");
  EXPECT_EQ(TakeText(CSharp_Function_ToString(byDefault)), "Default");
  EXPECT_FALSE(CSharp_NamedFunction_SameTypeEquals(identity, byDefault));
  // Named functions are equal by name, even as separate objects.
  EXPECT_TRUE(CSharp_NamedFunction_SameTypeEquals(identity, Object(CSharp_NamedFunction_MakeIdentity())));

  // The lists have one thing wrong where possible, so that the message tells which check refused
  // them. Zero outputs are refused although the empty C0 and C1 would fit them.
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
  // Failures add up in one text, so an exact comparison also shows that a refused call reported
  // just once.
  for (auto const& [call, failure] : refused) {
    call();
    EXPECT_EQ(TakeFailure(), std::string("ApplicationException: ") + failure);
  }
  // The refused setters must have left the Domain from before.
  EXPECT_EQ(Taken(CSharp_Function_Domain_get(function)), "0 2");
}

// ---- Color spaces --------------------------------------------------------------------------------------------------

Object Tint(size_t outputs) {
  // Gives the input once for each output: with four outputs, 0.5 becomes 0.5 0.5 0.5 0.5. This
  // makes it a tint for an alternate space of as many components.
  return CSharp_new_ExponentialFunction(Given({0, 1}), int32_t(outputs), Given(Numbers(outputs, 0)),
                                        Given(Numbers(outputs, 1)), 1);
}

Object Program(Numbers const& domain, Numbers const& range, WString const& code) {
  return CSharp_new_PostScriptCalculatorFunction(Given(domain), Given(range), GivenText(code));
}

Object Palette(void* base, int32_t highest, std::vector<int32_t> palette) {
  // The palette is a local of this function. The space has to keep the numbers itself, which the
  // test of Lookup relies on.
  return CSharp_new_IndexedColorSpace(base, highest, &palette);
}

Object Spot(WString const& name, void* alternate, void* tint) {
  return CSharp_new_SeparationColorSpace__SWIG_0(GivenText(name), alternate, tint);
}

Object Inks(std::vector<WString> names, void* alternate, void* tint) {
  return CSharp_new_DeviceNColorSpace(&names, alternate, tint);
}

TEST_F(Colors, SpacesSayWhatTheyAre) {
  Object const gray = CSharp_NamedColorSpace_MakeDeviceGray(), rgb = CSharp_NamedColorSpace_MakeDeviceRGB(),
               cmyk = CSharp_NamedColorSpace_MakeDeviceCMYK();
  Numbers const white = {0.9505, 1, 1.089};
  // A braced list is evaluated in order, so each Object takes its own space from the single slot
  // before the next export runs. The later checks refer to positions: 2 is CalRGB, 4 the palette,
  // 5 the spot color, 6 the inks.
  struct {
    Object space;
    char const* kind;
    int32_t components;
    char const* text;
    char const* object;
  } const cases[] = {
      {CSharp_NamedColorSpace_MakeDeviceRGB(), "NamedColorSpace", 3, "DeviceRGB", "PDFName"},
      {CSharp_new_CalGrayColorSpace__SWIG_1(Given(white)), "CalGrayColorSpace", 1,
       "[ CalGray, WhitePoint = [ 0.9505, 1, 1.089 ], BlackPoint = [ 0, 0, 0 ], Gamma = 1 ]", "PDFArray"},
      {CSharp_new_CalRGBColorSpace__SWIG_0(Given(white), Given({0, 0, 0.5}), Given({2, 2, 2}),
                                           Given({1, 0, 0, 0, 1, 0, 0, 0, 2})),
       "CalRGBColorSpace", 3,
       "[ CalRGB, WhitePoint = [ 0.9505, 1, 1.089 ], BlackPoint = [ 0, 0, 0.5 ], Gamma = [ 2, 2, 2 ], "
       "Matrix = [ 1, 0, 0, 0, 1, 0, 0, 0, 2 ] ]",
       "PDFArray"},
      {CSharp_new_LabColorSpace__SWIG_1(Given(white)), "LabColorSpace", 3,
       "[ Lab, WhitePoint = [ 0.9505, 1, 1.089 ], BlackPoint = [ 0, 0, 0 ], Range = [ -100, 100, -100, 100 ] ]",
       "PDFArray"},
      {Palette(rgb, 1, {255, 0, 0, 0, 0, 255}), "IndexedColorSpace", 1, "[ Indexed, Base=DeviceRGB, HiVal=1 ]",
       "PDFArray"},
      {Spot(u"Gold", cmyk, Tint(4)), "SeparationColorSpace", 1,
       "[ Separation, Name=Gold, Alternate=DeviceCMYK, Function=[ ExponentialFunction, NInputs=1, NOutputs=4, "
       "Domain=[ 0, 1 ], N=1, C0=[ 0, 0, 0, 0 ], C1=[ 1, 1, 1, 1 ] ] ]",
       "PDFArray"},
      {Inks({u"Cyan", u"Gold"}, gray, Program({0, 1, 0, 1}, {0, 1}, u"{add}")), "DeviceNColorSpace", 2,
       "[ DeviceN, Names=[ Cyan, Gold ], Alternate=DeviceGray, Function=[ PostScriptCalculatorFunction, NInputs=2, "
       "NOutputs=1, Domain=[ 0, 1, 0, 1 ], Range=[ 0, 1 ], Code=\"{add}\" ] ]",
       "PDFArray"},
  };
  // Stops here if a space could not be made, since the loop would pass null to the exports.
  ASSERT_EQ(TakeFailure(), "");
  for (auto const& expected : cases) {
    EXPECT_EQ(expected.space.Kind(), expected.kind);
    EXPECT_EQ(CSharp_ColorSpace_NumComponents_get(expected.space), expected.components);
    EXPECT_EQ(TakeText(CSharp_ColorSpace_ToString(expected.space)), expected.text);
    EXPECT_EQ(Object(CSharp_ColorSpace_PDFObject_get(expected.space)).Kind(), expected.object);
    // A space is compared with itself, and that is true for named spaces alone; the others compare
    // as different even then.
    EXPECT_EQ(bool(CSharp_ColorSpace_SameTypeEquals(expected.space, expected.space)),
              expected.space.Kind() == cases[0].kind);
  }
  Object const& palette = cases[4].space;
  // The vector belongs to the caller and is deleted two lines below. The const must be cast away
  // for that.
  auto const* const lookup = static_cast<std::vector<int32_t>*>(CSharp_IndexedColorSpace_Lookup_get(palette));
  EXPECT_EQ(*lookup, (std::vector<int32_t>{255, 0, 0, 0, 0, 255}));
  CSharp_delete_Int32Vector(const_cast<std::vector<int32_t>*>(lookup));
  EXPECT_EQ(Object(CSharp_IndexedColorSpace_Base_get(palette)).Kind(), "NamedColorSpace");
  EXPECT_EQ(Taken(CSharp_CalRGBColorSpace_Matrix_get(cases[2].space)), "1 0 0 0 1 0 0 0 2");
  EXPECT_EQ(Object(CSharp_SeparationColorSpace_Function_get(cases[5].space)).Kind(), "ExponentialFunction");

  // Reading the attributes makes them, once.
  Object const& inks = cases[6].space;
  Object const attributes = CSharp_DeviceNColorSpace_Attributes_get(inks);
  // Two reads give the same PDF object; if each made a new one, changes to the first would be
  // lost.
  EXPECT_TRUE(CSharp_PDFObject_SameTypeEquals(attributes, Object(CSharp_DeviceNColorSpace_Attributes_get(inks))));
  // The array of a DeviceN space has the family, the names, the alternate space, the tint and,
  // since the attributes were read, these as the fifth.
  EXPECT_EQ(CSharp_PDFArray_Length_get(Object(CSharp_ColorSpace_PDFObject_get(inks))), 5);

  Object const withAlpha = CSharp_NamedColorSpace_MakeDeviceRGBA();
  // The space with alpha can be used and counted but has no form in a PDF, so asking for its
  // object fails.
  EXPECT_EQ(CSharp_ColorSpace_NumComponents_get(withAlpha), 4);
  CSharp_ColorSpace_PDFObject_get(withAlpha);
  EXPECT_EQ(TakeFailure(), "ApplicationException: No support for color space: DeviceRGBA");
}

// What is made without a document can go into any, which gets one copy for all places.
TEST_F(Colors, SpacesAreCopiedOnceIntoEachDocument) {
  Object const space = Spot(u"Gold", Object(CSharp_NamedColorSpace_MakeDeviceCMYK()), Tint(4));
  // Each document ends with its round. In the second round, a copy kept from the first would
  // belong to a document that no longer exists.
  for (int i = 0; i < 2; i++) {
    CDocument const document;
    CPDFDict const root = document.GetRoot();
    for (char16_t const* const key : {u"A", u"B"}) {
      // The export takes a plain pointer, hence the cast. What is put is the same object of the
      // space in both places.
      CSharp_PDFDict_Put__SWIG_1(const_cast<CPDFDict*>(&root), GivenText(key),
                                 Object(CSharp_ColorSpace_PDFObject_get(space)));
    }
    auto const first = root.Get(u"A"), second = root.Get(u"B");
    // Both keys must lead to one object and not to two equal ones.
    EXPECT_TRUE(first->SameTypeEquals(*second));
    // The copy is read back from the document and must describe itself just as the original does.
    EXPECT_EQ(MakeColorSpaceFromQorObj(first->GetQorObj())->ToString(),
              static_cast<CColorSpace*>(static_cast<void*>(space))->ToString());
  }
}

TEST_F(Colors, WrongSpacesAreRefused) {
  Object const rgb = CSharp_NamedColorSpace_MakeDeviceRGB(), cmyk = CSharp_NamedColorSpace_MakeDeviceCMYK();
  // Valid spaces of the kinds that may not be a base or an alternate. The palette has a highest
  // index of 0 and so a single entry of three numbers.
  Object const palette = Palette(rgb, 0, {0, 0, 0}), gold = Spot(u"Gold", cmyk, Tint(4));
  Object const identity = CSharp_NamedFunction_MakeIdentity();
  // The defaults are accepted, so that a case needs to name little more than what is wrong.
  auto const calibrated = [](Numbers const& white, Numbers const& black = {0, 0, 0}, Numbers const& gamma = {1, 1, 1},
                             Numbers const& matrix = Numbers(9)) {
    return CSharp_new_CalRGBColorSpace__SWIG_0(Given(white), Given(black), Given(gamma), Given(matrix));
  };
  auto const lab = [](Numbers const& range) {
    return CSharp_new_LabColorSpace__SWIG_0(Given({1, 1, 1}), Given({0, 0, 0}), Given(range));
  };
  struct {
    std::function<void()> make;
    char const* failure;
  } const cases[] = {
      {[&] {
         calibrated({1, 1});
       },
       "whitePoint must have three elements"},
      {[&] {
         // Zero is refused for the white point, while the black point further down may have it.
         calibrated({0, 1, 1});
       },
       "whitePoint X must be positive"},
      {[&] {
         calibrated({1, 0.999, 1});
       },
       "whitePoint Y must be equal to 1.0"},
      {[&] {
         // NaN compares false with everything, so a test for "less than or equal to 0" would let
         // it through; it must be refused all the same.
         calibrated({1, 1, std::nan("")});
       },
       "whitePoint Z must be positive"},
      {[&] {
         // X is 0 and allowed, so the first negative one, Y, is named.
         calibrated({1, 1, 1}, {0, -1, -1});
       },
       "blackPoint Y must be non-negative"},
      {[&] {
         // The matrix is empty and wrong too; the gamma is looked at first.
         calibrated({1, 1, 1}, {0, 0, 0}, {1, 1}, {});
       },
       "gamma must have three elements"},
      {[&] {
         // Negative gammas are not refused, so the complaint is about the matrix.
         calibrated({1, 1, 1}, {0, 0, 0}, {-1, -1, -1}, {1});
       },
       "matrix must have nine elements"},
      {[&] { lab({1}); }, "range must have four elements"},
      {[&] {
         // The first pair, 0 and 0, passes; the second one descends.
         lab({0, 0, 100, -100});
       },
       "last two range elements must be in ascending order"},
      {[&] { Palette(palette, 7, {}); }, "Base color space may not be a pattern, or indexed space"},
      {[&] {
         // Two entries of three components need six numbers, and three are given.
         Palette(rgb, 1, {1, 2, 3});
       },
       "Lookup table must contain m * (hival + 1) entries, where m is the number of components in base"},
      {[&] { Palette(rgb, 256, std::vector<int32_t>(257 * 3)); }, "Hival must be between 0 and 255, inclusive"},
      {[&] { Palette(rgb, -1, {}); }, "Hival must be between 0 and 255, inclusive"},
      {[&] {
         // The number of samples is right and the middle one is just past 255.
         Palette(rgb, 0, {0, 256, 0});
       },
       "Each sample in lookup must be between 0 and 255, inclusive"},
      {[&] { Spot(u"Gold", rgb, identity); }, "Named function Identity not permitted in this context"},
      {[&] {
         // One output would not fit the three components either, but the inputs are looked at
         // first.
         Spot(u"Gold", rgb, Program({0, 1, 0, 1}, {0, 1}, u"{add}"));
       },
       "tint transform must be a function taking one input"},
      {[&] { Spot(u"Gold", cmyk, Tint(3)); },
       "number of outputs from tint transform must be equal to number of components in alternate color space"},
      {[&] { Spot(u"Gold", gold, Tint(1)); },
       "Alternate color space may not be a pattern, indexed, separation, or deviceN space"},
      {[&] {
         // The four outputs fit the alternate space, but the function takes one input for two
         // colorants.
         Inks({u"Cyan", u"Gold"}, cmyk, Tint(4));
       },
       "tint transform must be a function taking as many inputs as there are colorants"},
  };
  for (auto const& [make, failure] : cases) {
    make();
    EXPECT_EQ(TakeFailure(), std::string("ApplicationException: ") + failure);
  }
  // A null for a reference is caught by the export itself, hence another kind of exception than
  // for a wrong value.
  CSharp_ColorSpace_SameTypeEquals(rgb, nullptr);
  EXPECT_EQ(TakeFailure(), "ArgumentNullException: CColorSpace const & type is null");
  CSharp_new_IndexedColorSpace(rgb, 0, nullptr);
  EXPECT_EQ(TakeFailure(), "ArgumentNullException: Attempt to dereference null std::vector<long > const");
}

TEST_F(Colors, ProfilesMakeSpaces) {
  std::string text = "%PDF-1.7\n1 0 obj <</Type /Catalog /Profiles [2 0 R 3 0 R 4 0 R]>> endobj\n";
  int number = 2;
  // A single profile from disk serves three times. Only its color space differs, so nothing else
  // can explain the number of components found.
  for (char const* const colors : {"RGB ", "GRAY", "5CLR"}) {
    std::ifstream file(RESOURCES_DIR "/Color/Profiles/sRGB.icc", std::ios::binary);
    std::string profile(std::istreambuf_iterator<char>(file), {}), hex;
    // The color space is named in four characters at offset 16 of an ICC header. The replacing
    // returns the profile itself, so the loop runs over the changed bytes.
    for (uint8_t const byte : profile.replace(16, 4, colors)) {
      // Written as hexadecimal digits, the higher half first, so that the file stays plain text.
      hex += "0123456789ABCDEF"[byte >> 4];
      hex += "0123456789ABCDEF"[byte & 15];
    }
    // The numbers run from 2 to 4, as the array in the catalog expects them.
    text += std::to_string(number++) + " 0 obj <</Filter /ASCIIHexDecode /Length " + std::to_string(hex.size()) +
            ">> stream\n" + hex + "\nendstream endobj\n";
  }
  Bytes file(text + "trailer <</Root 1 0 R>>");
  Object const document = CSharp_new_Document__SWIG_4(&file);
  Object const profiles =
      CSharp_PDFDict_Get__SWIG_1(Object(CSharp_Document_Root_get(document)), GivenText(u"Profiles"));
  // The result type is given so that the new space is taken from the slot before the lambda
  // returns. A bare pointer would be null.
  auto const spaceOf = [&](int32_t index) -> Object {
    return CSharp_new_ICCBasedColorSpace__SWIG_1(Object(CSharp_PDFArray_Get(profiles, index)));
  };
  Object const gray = spaceOf(1), space = spaceOf(0);
  EXPECT_EQ(CSharp_ColorSpace_NumComponents_get(gray), 1);
  // Five components are more than a space of this kind may have.
  spaceOf(2);
  EXPECT_EQ(TakeFailure(), "ApplicationException: ICC profile has color space with unsupported components amount");

  // The profile stream has no Range, which then means 0 to 1 for each component.
  EXPECT_EQ(Taken(CSharp_ICCBasedColorSpace_Range_get(space)), "0 1 0 1 0 1");
  EXPECT_EQ(CSharp_PDFStream_Length_get(Object(CSharp_ICCBasedColorSpace_Stream_get(space))), 2608);
  EXPECT_FALSE(Object(CSharp_ICCBasedColorSpace_Alternate_get(space)));
  // Set to valid values first, so that it can be seen whether the refused changes below leave them
  // alone.
  CSharp_ICCBasedColorSpace_Alternate_set(space, Object(CSharp_NamedColorSpace_MakeDeviceRGB()));
  CSharp_ICCBasedColorSpace_Range_set(space, Given({0, 0.5, 0, 1, 0, 1}));

  struct {
    std::function<void()> change;
    char const* failure;
  } const refused[] = {
      {[&] { CSharp_ICCBasedColorSpace_Alternate_set(space, gray); },
       "Alternate color space number of components must match this color space's number of components"},
      {[&] { CSharp_ICCBasedColorSpace_Alternate_set(space, space); }, "A color space may not contain itself"},
      {[&] {
         CSharp_ICCBasedColorSpace_Range_set(space, Given({0, 1, 0, 1}));
       },
       "Range must have twice as many elements as the space has components"},
      {[&] {
         // The ends of a pair must differ: 0.5 and 0.5 is refused although nothing descends.
         CSharp_ICCBasedColorSpace_Range_set(space, Given({0, 1, 0.5, 0.5, 0, 1}));
       },
       "Range must be pairs of low, hi values, with low < hi"},
  };
  for (auto const& [change, failure] : refused) {
    change();
    EXPECT_EQ(TakeFailure(), std::string("ApplicationException: ") + failure);
  }
  // The upper end of 0.5 is still there after the refusals, so a Range is checked as a whole
  // before it is stored.
  EXPECT_EQ(Taken(CSharp_ICCBasedColorSpace_Range_get(space)), "0 0.5 0 1 0 1");
  EXPECT_EQ(TakeText(CSharp_ColorSpace_ToString(space)), "[ ICCBased, Components=3, Alternate=DeviceRGB ]");
  // Null takes the entry away, and the description has no Alternate any more.
  CSharp_ICCBasedColorSpace_Alternate_set(space, nullptr);
  EXPECT_EQ(TakeText(CSharp_ColorSpace_ToString(space)), "[ ICCBased, Components=3 ]");
}

// Those of a page are found; for others, a program says what they look like.
TEST_F(Colors, InksHaveSpaces) {
  // The page has no resources of its own and inherits those of object 2, so the search has to go
  // up to the parent. The tint of Gold has no C0 and C1 and runs from 0 to 1.
  Bytes file(R"(%PDF-1.7
      1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
      2 0 obj <</Type /Pages /Count 1 /Kids [3 0 R] /Resources <</ColorSpace <</A /DeviceGray
        /B [/Separation /Gold /DeviceGray <</FunctionType 2 /Domain [0 1] /N 1>>]>>>> >> endobj
      3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 100 100]>> endobj
      trailer <</Root 1 0 R>>)");
  Object const document = CSharp_new_Document__SWIG_4(&file);
  Object const page = CSharp_Document_GetPage(document, 0);
  CInk ink;
  ink.Cyan = 1;
  ink.Magenta = 0.5;
  ink.Black = 0.25;
  // "gold" differs from the "Gold" of the page in case and is therefore made from the ink: half of
  // 1, 0.5, 0 and 0.25. Its program leaves each product below the tint, and the pop at the end
  // drops the tint. For Yellow, zeros are put around the tint so that it ends up third of four.
  struct {
    char16_t const* name;
    bool isProcess;
    char const* code;  // of the tint
    char const* half;  // of the ink, in the alternate space
  } const cases[] = {
      {u"Gold", false, nullptr, "0.5"},
      {u"gold", false, "{dup 1.00000 mul exch dup 0.50000 mul exch dup 0.00000 mul exch dup 0.25000 mul exch pop}",
       "0.5 0.25 0 0.125"},
      {u"Yellow", true, "{ 0 exch 0 exch 0 }", "0 0 0.5 0"},
  };
  for (auto const& expected : cases) {
    ink.ColorantName = expected.name;
    ink.IsProcessColor = expected.isProcess;
    Object const space = CSharp_new_SeparationColorSpace__SWIG_1(page, &ink);
    // The space takes the name of the ink, also where it was found in the page.
    EXPECT_EQ(TakeText(CSharp_SeparationColorSpace_SeparationName_get(space)), WStringToString(WString(expected.name)));
    Object const tint = CSharp_SeparationColorSpace_Function_get(space);
    EXPECT_EQ(Taken(CSharp_Function_Apply(tint, Given({0.5}))), expected.half);
    // The tint of Gold comes from the file and is no program, so it has no code to compare.
    if (expected.code) {
      EXPECT_EQ(TakeText(CSharp_PostScriptCalculatorFunction_Code_get(tint)), expected.code);
    }
  }
  CSharp_new_SeparationColorSpace__SWIG_1(page, nullptr);
  EXPECT_EQ(TakeFailure(), "ArgumentNullException: CInk const & type is null");
  // IsProcessColor is still true from the round with Yellow. A spot color of this name would have
  // been accepted.
  ink.ColorantName = u"Orange";
  CSharp_new_SeparationColorSpace__SWIG_1(page, &ink);
  EXPECT_EQ(TakeFailure(), "ApplicationException: There is no process color named Orange");
}

TEST_F(Colors, InksPassToTheEngineAndBack) {
  CoreInkRecord record;
  record.name = Core::MakeAtom("Gold");
  // The lowest byte of 256 is 0. Cut to a byte it would become false, but it has to count as true
  // and go back as 1.
  record.isProcess = 256;
  // A number past the known types, which is read back as 0 below.
  record.type = InkType(4);
  record.preview = PreviewOption::Hidden;
  // 0.1 is not exact, so the way through a double and back has to return the very same float.
  record.frequency = 0.1f;
  record.rgb[2] = 255;
  record.cmyk[3] = 0.5f;
  CInk ink(record);
  // The record has no alias, which becomes an empty text.
  EXPECT_EQ(ink.Alias, u"");
  EXPECT_EQ(CSharp_Ink_Blue_get(&ink), 255);
  EXPECT_EQ(CSharp_Ink_Black_get(&ink), 0.5);
  EXPECT_EQ(CSharp_Ink_InkType_get(&ink), 0);
  CSharp_Ink_Alias_set(&ink, GivenText(u"PANTONE 871"));
  // An unknown option becomes Shown, as the record made below tells; the Hidden from before does
  // not stay.
  CSharp_Ink_PreviewOption_set(&ink, 5);

  CoreInkRecord const back = ink.GetCoreInk();
  // Atoms are compared as such: the same text must lead to the same atom again.
  EXPECT_EQ(back.name, record.name);
  EXPECT_EQ(back.isProcess, 1);
  EXPECT_EQ(back.preview, PreviewOption::Shown);
  EXPECT_EQ(back.frequency, 0.1f);
  EXPECT_EQ(back.cmyk[3], 0.5f);
  EXPECT_STREQ(Core::GetAtomText(back.alias), "PANTONE 871");
}

// ---- Colors --------------------------------------------------------------------------------------------------------

TEST_F(Colors, ColorsKeepTheirComponents) {
  Object const rgb = CSharp_NamedColorSpace_MakeDeviceRGB(), cmyk = CSharp_NamedColorSpace_MakeDeviceCMYK();
  // Three entries of black. What matters is the highest index 2, the upper limit for a color in
  // this space.
  Object const palette = Palette(rgb, 2, std::vector<int32_t>(9));
  Object const gold = Spot(u"Gold", cmyk, Tint(4)), silver = Spot(u"Silver", cmyk, Tint(4));
  Object const inks = Inks({u"Cyan", u"Gold"}, rgb, Program({0, 1, 0, 1}, {0, 1, 0, 1, 0, 1}, u"{dup}"));
  // The result type makes the color leave the slot at once, so that several calls can stand in one
  // expression.
  auto const make = [](void* space, Numbers const& values) -> Object {
    return CSharp_new_Color__SWIG_3(space, Given(values));
  };
  // The two colors of the DeviceN space are accepted although one has a 7 and the other has a
  // single value for two inks. Neither the range nor the number is checked there.
  struct {
    Object color;
    char const* space;
    std::string text;
  } const cases[] = {
      {CSharp_new_Color__SWIG_0(1), "NamedColorSpace", "[ space = DeviceGray, Gray=1 ]"},
      {CSharp_new_Color__SWIG_1(0.5, 0.25, 1), "NamedColorSpace", "[ space = DeviceRGB, Red=0.5, Green=0.25, Blue=1 ]"},
      {make(cmyk, {0, 0.5, 1, 0}), "NamedColorSpace", "[ space = DeviceCMYK, Cyan=0, Magenta=0.5, Yellow=1, Black=0 ]"},
      {make(palette, {2}), "IndexedColorSpace", "[ space = [ Indexed, Base=DeviceRGB, HiVal=2 ], values = [ 2] ]"},
      {make(inks, {0.25, 7}), "DeviceNColorSpace",
       "[ space = " + TakeText(CSharp_ColorSpace_ToString(inks)) + ", values = [ 0.25, 7] ]"},
      {make(inks, {0.25}), "DeviceNColorSpace",
       "[ space = " + TakeText(CSharp_ColorSpace_ToString(inks)) + ", values = [ 0.25] ]"},
  };
  ASSERT_EQ(TakeFailure(), "");
  for (auto const& expected : cases) {
    EXPECT_EQ(Object(CSharp_Color_Space_get(expected.color)).Kind(), expected.space);
    EXPECT_EQ(TakeText(CSharp_Color_ToString(expected.color)), expected.text);
    EXPECT_FALSE(Object(CSharp_Color_Pattern_get(expected.color)));
    for (auto const& other : cases) {
      // Compares addresses: each color equals itself and none of the others. The pair in the
      // DeviceN space differs in the number of values alone.
      EXPECT_EQ(bool(CSharp_Color_SameTypeEquals(expected.color, other.color)), &expected == &other);
    }
  }
  EXPECT_EQ(Taken(CSharp_Color_Value_get(cases[2].color)), "0 0.5 1 0");
  // The name of the ink does not take part: half of Gold and half of Silver are equal.
  EXPECT_TRUE(CSharp_Color_SameTypeEquals(make(gold, {0.5}), make(silver, {0.5})));

  // The limits are tried closely with 1.0001. NaN is refused like a number out of range. An index
  // may not go above 2 in this palette, so 2.5 is too much.
  struct {
    std::function<void()> make;
    char const* failure;
  } const refused[] = {
      {[&] { CSharp_new_Color__SWIG_0(1.0001); }, "Grayscale value out of range (0.0 - 1.0)"},
      {[&] { CSharp_new_Color__SWIG_1(0, std::nan(""), 0); }, "RGB color values out of range (0.0 - 1.0)"},
      {[&] { CSharp_new_Color__SWIG_2(0, 0, 0, -0.1); }, "CMYK color values out of range (0.0 - 1.0)"},
      {[&] {
         make(rgb, {0, 2});
       },
       "incorrect number of color values for given color space"},
      {[&] { make(nullptr, {}); }, "Color space must not be null"},
      {[&] { make(palette, {2.5}); }, "color value 0 out of range (0.0 - 2.0)"},
      {[&] {
         // The default range of Lab ends at -100 for the second value. The 50 before it is
         // accepted, so value 1 is named, counted from 0.
         make(Object(CSharp_new_LabColorSpace__SWIG_1(Given({1, 1, 1}))), {50, -120, 0});
       },
       "color value 1 out of range (-100.0 - 100.0)"},
  };
  for (auto const& [make, failure] : refused) {
    make();
    EXPECT_EQ(TakeFailure(), std::string("ApplicationException: ") + failure);
  }
  // Deleting null must do nothing; a failure would show at the end of the test.
  CSharp_delete_Color(nullptr);
}

TEST_F(Colors, ValuesAreConverted) {
  Object const converter = CSharp_new_ColorValueConverter();
  // The count is that of colors, not of bytes. The values are a copy because the export takes the
  // address of a vector that is not const.
  auto const convert = [&](ColorProfile from, ColorProfile to, uint32_t count, std::vector<uint8_t> values) {
    void* const converted =
        CSharp_ColorValueConverter_ConvertValues__SWIG_0(converter, int(from), int(to), 1, count, &values);
    // Deletes the result when the lambda ends, after the copy to return has been made.
    Returned<CSharp_delete_ByteVector> const owner(converted);
    return converted ? *static_cast<std::vector<uint8_t>*>(converted) : std::vector<uint8_t>();
  };
  // Two colors need six of the seven values, and the last one is ignored. Eight bytes come back,
  // four for each color.
  EXPECT_EQ(convert(ColorProfile::sRGB, ColorProfile::zqv9, 2, {255, 255, 255, 0, 0, 0, 9}).size(), 8u);
  // One gray value becomes three, and full white stays full white.
  EXPECT_EQ(convert(ColorProfile::GG22, ColorProfile::sRGB, 1, {255}), (std::vector<uint8_t>{255, 255, 255}));
  EXPECT_EQ(convert(ColorProfile::GG18, ColorProfile::LD50, 1, {0})[0], 0);
  EXPECT_EQ(TakeFailure(), "");

  std::vector<uint8_t> bytes = {1, 2, 3};
  GivenText const nowhere(u"/nowhere"), srgb(CLibrary::GetResourceDirectory() + u"Color/Profiles/sRGB.icc");
  // The same profile on both sides must give back the bytes unchanged, without an error of
  // rounding.
  Returned<CSharp_delete_ByteVector> const same(
      CSharp_ColorValueConverter_ConvertValues__SWIG_3(converter, srgb, srgb, 1, 1, &bytes));
  EXPECT_EQ(*static_cast<std::vector<uint8_t>*>(static_cast<void*>(same)), bytes);
  // Three times 0x55555556 is 0x100000002, which in 32 bits would be 2 and seem to fit the three
  // bytes given. The product has to be formed with more bits for this count to be refused.
  struct {
    std::function<void()> call;
    char const* failure;
  } const refused[] = {
      {[&] { convert(ColorProfile::sRGB, ColorProfile::pXYZ, 1, bytes); },
       "ApplicationException: Unsupported ColorProfile."},
      {[&] { convert(ColorProfile(27), ColorProfile::sRGB, 1, bytes); },
       "ApplicationException: Unsupported ColorProfile."},
      {[&] { convert(ColorProfile::sRGB, ColorProfile::sRGB, 0x55555556, bytes); },
       "ApplicationException: There are fewer values than that many colors have"},
      {[&] { CSharp_ColorValueConverter_ConvertValues__SWIG_1(converter, nowhere, 4, 1, 1, &bytes); },
       "ApplicationException: The profile could not be loaded from the specified path.\n"},
      {[&] { CSharp_ColorValueConverter_ConvertValues__SWIG_2(converter, 4, srgb, 1, 1, nullptr); },
       "ArgumentNullException: std::vector<HXUns8 > const & type is null"},
  };
  for (auto const& [call, failure] : refused) {
    call();
    EXPECT_EQ(TakeFailure(), failure);
  }
}

// ---- Patterns -------------------------------------------------------------------------------------------------------

// Functions, given as objects.
FunctionVector Functions(std::initializer_list<void*> objects) {
  FunctionVector functions;
  // Stores copies, so the objects may end before the vector does. Each must be a function, since
  // the cast from void* takes it as one.
  for (void* const object : objects) functions.emplace_back(Copy(*static_cast<CFunction*>(object)));
  return functions;
}

TEST_F(Colors, GradientsAreMadeAndChanged) {
  // Two calls give two separate spaces with the same content, one for the pattern and one for its
  // background.
  auto const calibrated = [] { return CSharp_new_CalRGBColorSpace__SWIG_1(Given({0.9505, 1, 1.089})); };
  Object const rgb = CSharp_NamedColorSpace_MakeDeviceRGB(), space = calibrated(), same = calibrated();
  Object const tint = Tint(3), one = Tint(1);
  std::vector<CPoint> ends = {{0, 0}, {0, 100}}, three(3);
  // "several" has one function for each component in place of one with three outputs. "missing"
  // has a single entry without a function.
  FunctionVector functions = Functions({tint}), several = Functions({one, one, one}), none, missing(1);
  Object const pattern = CSharp_new_AxialShadingPattern(space, &ends, &functions);
  ASSERT_EQ(pattern.Kind(), "AxialShadingPattern");
  // The pattern has to describe itself from the texts of its parts, so those are asked for and not
  // written out here.
  std::string const head = "[ AxialShadingPattern, ColorSpace=" + TakeText(CSharp_ColorSpace_ToString(space));
  std::string const points = "Coords=[ ( 0,0 ), ( 0,100 ) ], Function=[ ";
  EXPECT_EQ(TakeText(CSharp_Pattern_ToString(pattern)),
            head + ", AntiAlias=False, " + points + TakeText(CSharp_Function_ToString(tint)) + " ] ]");

  // The background is in the same space, however it was made.
  Object const color = CSharp_new_Color__SWIG_3(same, Given({1, 0, 0.5}));
  std::vector<bool> extend = {true, false};
  CSharp_ShadingPattern_BackgroundColor_set(pattern, color);
  // A new rectangle has four zeros. It is kept as a box, which differs from having none.
  CSharp_ShadingPattern_BoundingBox_set(pattern, Object(CSharp_new_Rect__SWIG_0()));
  CSharp_ShadingPattern_AntiAlias_set(pattern, 1);
  CSharp_AxialShadingPattern_Domain_set(pattern, Given({0, 0.5}));
  CSharp_AxialShadingPattern_Extend_set(pattern, &extend);
  CSharp_AxialShadingPattern_Function_set(pattern, &several);
  // Kept to compare with once more after the refused changes.
  std::string const text = TakeText(CSharp_Pattern_ToString(pattern));
  std::string const function = TakeText(CSharp_Function_ToString(one));
  EXPECT_EQ(text, head + ", BackgroundColor=" + TakeText(CSharp_Color_ToString(color)) +
                      ", BoundingBox=[ LLx=0, LLy=0, URx=0, URy=0 ], AntiAlias=True, " + points + function + ", " +
                      function + ", " + function + " ], Domain=[ 0, 0.5 ], Extend=[ True, False ] ]");

  struct {
    std::function<void()> change;
    char const* failure;
  } const refused[] = {
      {[&] { CSharp_new_AxialShadingPattern(space, &three, &functions); },
       "Axial shading patterns require two coordinates"},
      {[&] { CSharp_AxialShadingPattern_Function_set(pattern, &none); }, "There must be at least one function"},
      {[&] { CSharp_AxialShadingPattern_Function_set(pattern, &missing); }, "A function is missing"},
      {[&] {
         // The first function would do. One named function in the list is enough to refuse it
         // whole.
         FunctionVector named = Functions({one, Object(CSharp_NamedFunction_MakeIdentity())});
         CSharp_AxialShadingPattern_Function_set(pattern, &named);
       },
       "Named function Identity not permitted in this context"},
      {[&] { CSharp_AxialShadingPattern_Domain_set(pattern, Given({1})); },
       "Axial shading pattern requires two elements in the domain"},
      {[&] { CSharp_ShadingPattern_BackgroundColor_set(pattern, Object(CSharp_new_Color__SWIG_1(1, 0, 0))); },
       "Color space of the color does not match that of the shading"},
      {[&] {
         // A color made from a pattern is a way to get at the Pattern space, which a shading may
         // not have.
         CSharp_ShadingPattern_ColorSpace_set(
             pattern, Object(CSharp_Color_Space_get(Object(CSharp_new_Color__SWIG_4(pattern)))));
       },
       "Can't set a pattern's color space to a Pattern color space type"},
  };
  for (auto const& [change, failure] : refused) {
    change();
    EXPECT_EQ(TakeFailure(), std::string("ApplicationException: ") + failure);
  }
  // None of the refused changes may have left a trace, not even a part of a list.
  EXPECT_EQ(TakeText(CSharp_Pattern_ToString(pattern)), text);

  // Null takes an optional entry away. The getters then give nothing: no wrapper for the color and
  // the box, a null pointer for the two vectors.
  CSharp_ShadingPattern_BackgroundColor_set(pattern, nullptr);
  CSharp_ShadingPattern_BoundingBox_set(pattern, nullptr);
  CSharp_AxialShadingPattern_Domain_set(pattern, nullptr);
  CSharp_AxialShadingPattern_Extend_set(pattern, nullptr);
  EXPECT_FALSE(Object(CSharp_ShadingPattern_BackgroundColor_get(pattern)));
  EXPECT_FALSE(Object(CSharp_ShadingPattern_BoundingBox_get(pattern)));
  EXPECT_EQ(CSharp_AxialShadingPattern_Domain_get(pattern), nullptr);
  EXPECT_EQ(CSharp_AxialShadingPattern_Extend_get(pattern), nullptr);
}

TEST_F(Colors, PatternsAreColors) {
  std::vector<CPoint> ends(2);
  FunctionVector functions = Functions({Object(Tint(3))});
  Object const rgb = CSharp_NamedColorSpace_MakeDeviceRGB();
  // Two patterns of the same content, to tell equality by content from equality by object.
  Object const first = CSharp_new_AxialShadingPattern(rgb, &ends, &functions);
  Object const second = CSharp_new_AxialShadingPattern(rgb, &ends, &functions);
  Object const color = CSharp_new_Color__SWIG_4(first);
  Object const found = CSharp_Color_Pattern_get(color);
  EXPECT_EQ(found.Kind(), "AxialShadingPattern");
  // The pattern comes back in a new wrapper around the same PDF object.
  EXPECT_TRUE(CSharp_PDFObject_SameTypeEquals(Object(CSharp_Pattern_PDFObject_get(found)),
                                              Object(CSharp_Pattern_PDFObject_get(first))));
  // A color of this kind has an empty list of values and not a missing one.
  EXPECT_EQ(Taken(CSharp_Color_Value_get(color)), "");
  Object const space = CSharp_Color_Space_get(color);
  // The Pattern space has no class of its own for callers.
  EXPECT_EQ(space.Kind(), "ColorSpace");
  EXPECT_EQ(TakeText(CSharp_ColorSpace_ToString(space)), "[ space = Pattern ]");
  EXPECT_EQ(TakeText(CSharp_Color_ToString(color)),
            "[ space = Pattern, Pattern=" + TakeText(CSharp_Pattern_ToString(first)) + " ]");
  EXPECT_TRUE(CSharp_Color_SameTypeEquals(color, Object(CSharp_new_Color__SWIG_4(first))));
  // Patterns are compared by their PDF object, so the twin of the first is a different color.
  EXPECT_FALSE(CSharp_Color_SameTypeEquals(color, Object(CSharp_new_Color__SWIG_4(second))));
}

TEST_F(Colors, PatternsOfFilesAreOfTheirType) {
  // The tiling pattern has no class of its own. The second has a box with its corners swapped, the
  // third a box of three numbers and a single coordinate.
  Bytes file(R"(%PDF-1.7
      1 0 obj <</Type /Catalog /Patterns [2 0 R <</PatternType 2 /Shading <</ShadingType 3 /BBox [10 20 0 5]>>>>
        <</PatternType 2 /Shading <</ShadingType 2 /BBox [1 2 3] /Coords [1]>>>>]>> endobj
      2 0 obj <</PatternType 1 /Length 0>> stream
endstream endobj
      trailer <</Root 1 0 R>>)");
  CDocument const document(&file);
  QorObj const patterns = Qor::GetByKey(document.GetRoot().GetQorObj(), "Patterns");
  auto const get = [&](int32_t index) -> Object {
    QorObj const object = Qor::GetItem(patterns, index);
    // This reference ends with the lambda, so the wrapper made from the pattern has to hold one
    // itself.
    CoreReference<CorePattern> const pattern(ZURIdidWrite::CreatePattern(&object));
    return HandOver(MakePattern(pattern.Get()));
  };
  Object const tiling = get(0), radial = get(1), axial = get(2);
  EXPECT_EQ(tiling.Kind(), "Pattern");
  EXPECT_EQ(TakeText(CSharp_Pattern_ToString(tiling)), "[ Pattern ]");
  // A tiling pattern can be opened and described, but a color cannot be made of it.
  CSharp_new_Color__SWIG_4(tiling);
  EXPECT_EQ(TakeFailure(), "ApplicationException: Creating a color for this pattern type is not yet implemented.");
  EXPECT_EQ(radial.Kind(), "ShadingPattern");
  // The corners 10 20 and 0 5 come back sorted: the lower left is 0 5, the upper right 10 20.
  EXPECT_EQ(TakeText(CSharp_Rect_ToString(Object(CSharp_ShadingPattern_BoundingBox_get(radial)))),
            "[ LLx=0, LLy=5, URx=10, URy=20 ]");
  // Broken entries do not keep the pattern from being opened. They are reported when they are
  // read.
  CSharp_ShadingPattern_BoundingBox_get(axial);
  EXPECT_EQ(TakeFailure(), "ApplicationException: invalid bounding box size");
  CSharp_AxialShadingPattern_Coords_get(axial);
  EXPECT_EQ(TakeFailure(), "ApplicationException: invalid coordinate size");
}

// ---- Extended graphic states ----------------------------------------------------------------------------------------

TEST_F(Colors, StatesKeepWhatIsSet) {
  Object const state = CSharp_new_ExtendedGraphicState();
  // What a state says before anything is set: full opacity, the normal mode and text that knocks
  // out.
  EXPECT_EQ(CSharp_ExtendedGraphicState_OpacityForStroking_get(state), 1);
  EXPECT_EQ(CSharp_ExtendedGraphicState_BlendMode_get(state), int(BlendMode::Normal));
  EXPECT_EQ(CSharp_ExtendedGraphicState_TextKnockout_get(state), 1u);

  // Runs through the numbers up to Color, so that a mode stored under a wrong name would come back
  // as another number.
  for (int mode = 0; mode <= int(BlendMode::Color); mode++) {
    CSharp_ExtendedGraphicState_BlendMode_set(state, mode);
    EXPECT_EQ(CSharp_ExtendedGraphicState_BlendMode_get(state), mode);
  }
  // Unknown modes are ignored without a failure, and the last one set stays.
  for (int const mode : {17, -1}) CSharp_ExtendedGraphicState_BlendMode_set(state, mode);
  EXPECT_EQ(CSharp_ExtendedGraphicState_BlendMode_get(state), int(BlendMode::Color));

  CSharp_ExtendedGraphicState_OpacityForStroking_set(state, 0.5);
  // Given as 2, read back as 1.
  CSharp_ExtendedGraphicState_AlphaIsShape_set(state, 2);
  CSharp_ExtendedGraphicState_ApplyOverprintForStroking_set(state, 1);
  CSharp_ExtendedGraphicState_OverprintMode_set(state, 1);
  CSharp_ExtendedGraphicState_SmoothnessTolerance_set(state, 0.25);
  EXPECT_EQ(CSharp_ExtendedGraphicState_OpacityForStroking_get(state), 0.5);
  // Stroking has its own settings: neither its opacity nor its overprinting may change the other
  // one.
  EXPECT_EQ(CSharp_ExtendedGraphicState_OpacityForOtherThanStroking_get(state), 1);
  EXPECT_EQ(CSharp_ExtendedGraphicState_AlphaIsShape_get(state), 1u);
  EXPECT_EQ(CSharp_ExtendedGraphicState_ApplyOverprintForStroking_get(state), 1u);
  EXPECT_EQ(CSharp_ExtendedGraphicState_ApplyOverprintForOtherThanStroking_get(state), 0u);
  EXPECT_EQ(CSharp_ExtendedGraphicState_OverprintMode_get(state), 1);
  EXPECT_EQ(CSharp_ExtendedGraphicState_SmoothnessTolerance_get(state), 0.25);

  // Just above the limit, which shows that the value is not rounded before it is checked.
  CSharp_ExtendedGraphicState_OpacityForOtherThanStroking_set(state, 1.0000001);
  EXPECT_EQ(TakeFailure(), "ApplicationException: Opacity value must be between 0.0 and 1.0");
  CSharp_ExtendedGraphicState_SmoothnessTolerance_set(state, -0.1);
  EXPECT_EQ(TakeFailure(), "ApplicationException: Smoothness tolerance value must be between 0.0 and 1.0");
}

// Adds a graphic state and two readers for it. The state is a member and so ends before the base
// class checks for failures.
class StateFunctions : public Colors {
 protected:
  // The functions for all components, one behind the other.
  std::string Transfer() {
    Returned<CSharp_delete_FunctionPtrVector> const functions(CSharp_ExtendedGraphicState_TransferFunction_get(state_));
    // No functions at all give "null", an empty vector gives "". The test with files needs both
    // answers.
    if (!functions) return "null";
    std::string text;
    for (auto const& function : *static_cast<FunctionVector*>(static_cast<void*>(functions))) {
      // A space follows each function, also the last one, so the expected texts end with a space.
      text += WStringToString(function->ToString()) + " ";
    }
    return text;
  }

  std::string Black() {
    Object const function = CSharp_ExtendedGraphicState_BlackGeneration_get(state_);
    return function ? TakeText(CSharp_Function_ToString(function)) : "null";
  }

  Object const state_ = CSharp_new_ExtendedGraphicState();
};

TEST_F(StateFunctions, AreReadFromFiles) {
  // An entry that ends in 2 goes before the one without. A TR2 of the wrong kind gives "null" and
  // TR is not asked; a BG2 of 7, however, leads on to BG, while an unknown name in BG2 does not. A
  // wrong TR gives an empty list.
  struct {
    char const* entries;
    char const* transfer;
    char const* black;
  } const cases[] = {
      {"", "null", "null"},
      {"/TR /Identity /BG2 /Default", "Identity ", "Default"},
      {"/TR /Other /BG2 /Other /BG 2 0 R", "", "null"},
      {"/TR 7 /BG2 7 /BG 2 0 R", "", "[ Function ]"},
      {"/TR2 7 /TR 2 0 R /BG2 2 0 R", "null", "[ Function ]"},
      {"/TR2 [2 0 R /Identity 2 0 R] /TR /Default", "[ Function ] Identity [ Function ] ", "null"},
  };
  for (auto const& expected : cases) {
    SCOPED_TRACE(expected.entries);
    // The function of object 2 has nothing but its type. That is enough, since it is described and
    // never applied.
    Bytes file(std::string("%PDF-1.7\n1 0 obj <</Type /Catalog ") + expected.entries +
               ">> endobj 2 0 obj <</FunctionType 3>> endobj trailer <</Root 1 0 R>>");
    CDocument const document(&file);
    CPDFDict const dictionary = static_cast<CExtendedGraphicState*>(static_cast<void*>(state_))->GetPDFDict();
    // The four keys are put in each round, also those the case lacks, because the state is shared
    // and would otherwise keep entries of the case before.
    for (char const* const key : {"TR", "TR2", "BG", "BG2"}) {
      Qor::PutByKey(dictionary.GetQorObj(), key, Qor::GetByKey(document.GetRoot().GetQorObj(), key));
    }
    EXPECT_EQ(Transfer(), expected.transfer);
    EXPECT_EQ(Black(), expected.black);
  }
}

TEST_F(StateFunctions, AreSet) {
  Object const tint = Tint(1), identity = CSharp_NamedFunction_MakeIdentity();
  std::string const text = TakeText(CSharp_Function_ToString(tint));
  // The cases build on each other. The third is refused, so it expects the three functions of the
  // second; the last one takes the entry away.
  struct {
    FunctionVector functions;
    std::string transfer;
    char const* failure;
  } const cases[] = {
      {Functions({identity}), "Identity ", ""},
      {Functions({tint, tint, tint}), text + " " + text + " " + text + " ", ""},
      {Functions({tint, identity}), text + " " + text + " " + text + " ",
       "ApplicationException: Named function Identity not permitted in this context"},
      {Functions({tint}), text + " ", ""},
      {Functions({}), "null", ""},
  };
  for (auto const& expected : cases) {
    // The export takes the address of a vector that is not const, while the table is.
    CSharp_ExtendedGraphicState_TransferFunction_set(state_, const_cast<FunctionVector*>(&expected.functions));
    EXPECT_EQ(TakeFailure(), expected.failure);
    EXPECT_EQ(Transfer(), expected.transfer);
  }
  // Objects cannot be copied into such a list, so it holds their pointers. Identity comes after
  // the tint and takes it away without a failure.
  for (void* const function : {static_cast<void*>(tint), static_cast<void*>(identity), static_cast<void*>(nullptr)}) {
    CSharp_ExtendedGraphicState_BlackGeneration_set(state_, function);
    EXPECT_EQ(Black(), function == tint ? text : "null");  // which only takes the name "Default"
  }
}

// A program that runs for weeks makes colors all the time.
TEST_F(Colors, WhatNobodyHoldsGoes) {
  std::vector<CPoint> ends(2);
  Object const rgb = CSharp_NamedColorSpace_MakeDeviceRGB();
  size_t used = 0;
  for (int i = 0; i < 20000; i++) {
    // Measured halfway, when the first 10,000 rounds have filled what is kept for reuse. What is
    // added after that would be a leak.
    if (i == 10000) used = mallinfo2().uordblks;
    // The round makes a pattern, a color of it, a spot color and a state, which share the same
    // tint and space. Their wrappers end with the round, and so must what they held in common.
    Object const tint = Tint(3), space = Spot(u"Gold", rgb, tint), state = CSharp_new_ExtendedGraphicState();
    FunctionVector functions = Functions({tint});
    Object const pattern = CSharp_new_AxialShadingPattern(space, &ends, &functions);
    Object const color = CSharp_new_Color__SWIG_4(pattern), spot = CSharp_new_Color__SWIG_3(space, Given({0.5}));
    CSharp_ExtendedGraphicState_TransferFunction_set(state, &functions);
  }
  // If the remaining 10,000 rounds kept their 1,000 bytes each, that would be more than
  // 10,000,000, well above the 4,000,000 allowed.
  EXPECT_LT(mallinfo2().uordblks, used + 4000000);  // it is looked for now and then; each round makes more than 1,000
}

}  // namespace
