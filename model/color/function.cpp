/*
 * Makes function objects from PDF objects and back, and reads, checks, changes and evaluates them.
 * The parameters live in the function's own dictionary or stream, which is read anew for each
 * question, so the counts of inputs and outputs follow from its entries. New values are checked
 * against those counts before they are written. A function that is a mere name has no such
 * parameters: what needs them goes through Parameters, which throws for it.
 */
#include "color/function.h"

#include <stdexcept>
#include <string>

#include "engine/api/raruziv_drawing.h"
#include "framework/library.h"
#include "pdfobjects/arrays.h"

namespace {

constexpr int32_t kMostOutputs = 32;  // of RARuziv::EvaluateFunction
constexpr int kDeepest = 32;

constexpr char kNotForNames[] = "Not permitted for a named function";

// The numbers that PDF gives these types in FunctionType. Sampled functions, type 0, have no entry
// here and take the default branches.
enum FunctionType { Exponential = 2, Stitching = 3, Calculator = 4 };

int32_t TypeOfFunction(QorObj function) { return Qor::GetInteger(Qor::GetByKey(function, "FunctionType")); }

void CheckSize(std::vector<double> const& numbers, char const* key, int32_t count, std::string const& ofWhat,
               int32_t forEach) {
  // Multiplied in 64 bits, so that a large count cannot overflow. A Range for 3 outputs has 2
  // numbers for each, so it needs 6.
  int64_t const size = int64_t(count) * forEach;
  if (int64_t(numbers.size()) == size) return;
  throw Refusal("For this function of " + std::to_string(count) + " " + ofWhat + ", there must be " +
                std::to_string(size) + " elements in the " + key);
}

// Limits come in pairs of lower and upper, hence the even number.
void CheckLimits(std::vector<double> const& limits, char const* message) {
  Require(!limits.empty() && limits.size() % 2 == 0, message);
}

}  // namespace

std::unique_ptr<CFunction> MakeFunction(QorObj object) {
  switch (Qor::TypeOf(object)) {
    case ObjectType::Dictionary:
    case ObjectType::Stream:
      break;
    case ObjectType::Name:
      return std::make_unique<CNamedFunction>(QorNameToWString(object));
    default:
      // Null tells callers that the object is no function; FunctionsFromQorObj leaves such items
      // out.
      return nullptr;
  }
  switch (TypeOfFunction(object)) {
    case Exponential:
      return std::make_unique<CExponentialFunction>(object);
    case Calculator:
      return std::make_unique<CPostScriptCalculatorFunction>(object);
    default:
      // Stitching and sampled functions, and types that are unknown, get the general class.
      return std::make_unique<CFunction>(object);
  }
}

// Takes a single function or an array of them. Items that are no function are dropped without an
// error, so an array of four with one number in it gives three functions, and positions after it
// shift.
FunctionVector FunctionsFromQorObj(QorObj object) {
  FunctionVector functions;
  auto const add = [&](QorObj item) {
    if (auto function = MakeFunction(item)) functions.emplace_back(std::move(function));
  };
  if (Qor::TypeOf(object) == ObjectType::Array) {
    for (int32_t i = 0; i < Qor::CountItems(object); i++) add(Qor::GetItem(object, i));
  } else {
    add(object);
  }
  return functions;
}

QorObj FunctionsToQorObj(QorDoc store, FunctionVector const& functions) {
  auto const objectOf = [](QorDoc, boost::shared_ptr<CFunction> const& function) {
    Require(bool(function), "A function is missing");
    return function->GetQorObj();
  };
  // A single function is written without an array around it, which FunctionsFromQorObj accepts as
  // well. An empty vector becomes an array, and a null pointer or a named function throws.
  return functions.size() == 1 ? objectOf(store, functions[0]) : NewQorArrayFromVector(store, functions, objectOf);
}

// ---- Every function -------------------------------------------------------------------------------------------------

QorObj CFunction::GetQorObj() const {
  auto const used = implementation_.operator->();
  if (!used->Name()) return used->Object();
  throw Refusal("Named function " + WStringToString(*used->Name()) + " not permitted in this context");
}

QorObj CFunction::Parameters() const {
  auto const used = implementation_.operator->();
  Require(!used->Name(), kNotForNames);
  return used->Object();
}

// Domain has a lower and an upper limit for each input: [0 1 0 1] means 2 inputs.
int32_t CFunction::GetNInputs() const { return Qor::CountItems(Qor::GetByKey(Parameters(), "Domain")) / 2; }

// Range decides if there is one, with two numbers for each output. Without it an exponential
// function has as many outputs as C0, or else C1, has numbers, and 1 if both are missing. A
// stitching function without Range, whose first part has the C0 [0 0 0], thus has 3.
int32_t CFunction::GetNOutputs() const {
  QorObj function = Parameters();
  // Each round goes one stitching function deeper. The limit ends the search in a function that
  // contains itself, which would otherwise go on forever.
  for (int depth = 0; depth < kDeepest; depth++) {
    if (Qor::HasKey(function, "Range")) return Qor::CountItems(Qor::GetByKey(function, "Range")) / 2;
    switch (TypeOfFunction(function)) {
      case Exponential:
        for (char const* key : {"C0", "C1"}) {
          if (Qor::HasKey(function, key)) return Qor::CountItems(Qor::GetByKey(function, key));
        }
        return 1;
      case Stitching:  // has the outputs of the functions that it consists of
        function = Qor::GetItem(Qor::GetByKey(function, "Functions"), 0);
        break;
      default:
        // Without a Range the dictionary does not tell the count for these types; this is the one
        // that SetRange noted when it removed the entry.
        return implementation_->OutputCount;
    }
  }
  throw Refusal("A function may not contain itself");
}

std::vector<double> CFunction::Apply(std::vector<double> const& inputs) const {
  int32_t const count = GetNInputs();
  // The engine gets a bare pointer and the count from Domain, so a shorter vector would be read
  // past its end.
  if (inputs.size() != size_t(count)) {
    throw Refusal("function requires " + std::to_string(count) + " arguments");
  }
  // Inputs and results pass through float, so expect about 7 significant digits.
  std::vector<float> const floats(inputs.begin(), inputs.end());
  float outputs[kMostOutputs] = {};
  int32_t const outputCount = RARuziv::EvaluateFunctionWithCount(Parameters(), floats.data(), count, outputs);
  return {outputs, outputs + outputCount};
}

std::unique_ptr<std::vector<double>> CFunction::GetRange() const {
  return Qor::HasKey(Parameters(), "Range") ? std::make_unique<std::vector<double>>(Numbers("Range")) : nullptr;
}

void CFunction::SetRange(std::vector<double> const* range) {
  if (range) {
    SetNumbers("Range", *range, 2, Count::Outputs);
  } else {
    // Must come before the removal: GetNOutputs reads Range first, and for a sampled or calculator
    // function nothing else in the dictionary gives the count.
    implementation_->OutputCount = GetNOutputs();
    Qor::RemoveByKey(Parameters(), "Range");
  }
}

std::vector<double> CFunction::Numbers(char const* key) const {
  return QorArrayToDoubleVector(Qor::GetByKey(Parameters(), key));
}

void CFunction::SetNumbers(char const* key, std::vector<double> const& numbers, int32_t forEach, Count what) {
  // The count is that of the function as it stands, so new numbers can change limits and values
  // but not how many inputs or outputs there are.
  int32_t const count = what == Count::Inputs ? GetNInputs() : GetNOutputs();
  // Throws before anything is written, so refused numbers leave the function as it was.
  CheckSize(numbers, key, count, what == Count::Inputs ? "inputs" : "outputs", forEach);
  SetQorDictDoubleArray(Parameters(), key, numbers);
}

WString CFunction::Describe(char16_t const* kind, WString const& more) const {
  WString text = u"[ " +
                 (kind + StringToWString(", NInputs=" + std::to_string(GetNInputs()) +
                                         ", NOutputs=" + std::to_string(GetNOutputs()))) +
                 u", Domain=" + DoubleVectorToString(GetDomain());
  if (auto const range = GetRange()) text += u", Range=" + DoubleVectorToString(*range);
  return text + more + u" ]";
}

// ---- Its kinds ------------------------------------------------------------------------------------------------------

CExponentialFunction::CExponentialFunction(std::vector<double> const& domain, int32_t outputCount,
                                           std::vector<double> const& c0, std::vector<double> const& c1, double n)
    : CFunction([&] {
        // The checks run inside the argument of the base constructor, so bad parameters throw
        // before an object is created. With an outputCount of 3, C0 and C1 need 3 numbers each.
        CheckLimits(domain, "domain must have a positive even number of elements");
        Require(outputCount > 0, "n must be a positive integer");
        CheckSize(c0, "C0", outputCount, "outputs", 1);
        CheckSize(c1, "C1", outputCount, "outputs", 1);
        QorDoc const store = GetLibraryTempStore();
        QorObj const function = Qor::NewDictionary(store, true, 5);
        Qor::PutByKey(function, "FunctionType", Qor::NewInteger(store, false, Exponential));
        SetQorDictDoubleArray(function, "Domain", domain);
        SetQorDictDoubleArray(function, "C0", c0);
        SetQorDictDoubleArray(function, "C1", c1);
        Qor::PutByKey(function, "N", NewQorRealFromDouble(store, n));
        return function;
      }()) {}

void CExponentialFunction::SetN(double n) {
  QorObj const function = GetQorObj();
  // Changes the dictionary itself, so whatever refers to this object gets the new exponent.
  Qor::PutByKey(function, "N", NewQorRealFromDouble(Qor::GetStore(function), n));
}

WString CExponentialFunction::ToString() const {
  return Describe(u"ExponentialFunction", u", N=" + NumberToWString(GetN()) + u", C0=" + DoubleVectorToString(GetC0()) +
                                              u", C1=" + DoubleVectorToString(GetC1()));
}

CPostScriptCalculatorFunction::CPostScriptCalculatorFunction(std::vector<double> const& domain,
                                                             std::vector<double> const& range, WString const& code)
    : CFunction([&] {
        CheckLimits(domain, "domain must have a positive even number of elements");
        // PDF requires a Range for calculator functions, and GetNOutputs needs it, as the code
        // does not tell how many results it leaves.
        CheckLimits(range, "range must have a positive even number of elements");
        QorDoc const store = GetLibraryTempStore();
        // Declared before the stream that is opened on its characters, and so destroyed after it.
        std::string const bytes = WStringToString(code);
        CoreStreamHolder const data(BrioSupport::OpenMemoryStream(bytes.data(), uint32_t(bytes.size())));
        QorObj const function = Qor::NewStream(store, true, data.Get(), -1, true, {}, {}, -1);
        Qor::PutByKey(function, "FunctionType", Qor::NewInteger(store, false, Calculator));
        SetQorDictDoubleArray(function, "Domain", domain);
        SetQorDictDoubleArray(function, "Range", range);
        return function;
      }()) {}

CPDFStream CPostScriptCalculatorFunction::GetStream() const {
  QorObj const stream = GetQorObj();
  return {ContainerForQorObj(stream), stream};
}

WString CPostScriptCalculatorFunction::ToString() const {
  return Describe(u"PostScriptCalculatorFunction", u", Code=\"" + GetCode() + u"\"");
}

std::vector<double> CNamedFunction::Apply(std::vector<double> const& inputs) const {
  // Identity returns its inputs whatever their number, without asking for a Domain. Default stands
  // for the device's own function, which cannot be evaluated here, so it throws like other names.
  Require(GetName() == u"Identity", kNotForNames);
  return inputs;
}
