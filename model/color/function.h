// PDF functions: tints of spot colors, the course of a gradient, transfer functions. Each takes and gives a fixed
// number of numbers.
//
//   CExponentialFunction const tint({0, 1}, 4, {0, 0, 0, 0}, {0, 0.2, 0.9, 0}, 1);
//   std::vector<double> const cmyk = tint.Apply({0.5});
//
// A function that callers make belongs to no document. Those that use it take a copy of it as it is then; in its own
// document, a change shows wherever the function is used.
#pragma once

#include <boost/shared_ptr.hpp>
#include <memory>
#include <optional>
#include <vector>

#include "pdfobjects/stream.h"

class CFunctionImpl : public Disposable {
 public:
  CFunctionImpl(Container const& owner, QorObj object) : Disposable(owner), object_(object) {}
  CFunctionImpl(Container const& owner, WString name) : Disposable(owner), name_(std::move(name)) {}

  QorObj Object() const { return object_.Get(); }
  std::optional<WString> const& Name() const { return name_; }

  int32_t OutputCount = 1;  // of one that does not tell, such as a calculator whose range was taken away

 private:
  void Release() override { object_.Release(); }
  bool Valid() const override { return name_ || Qor::TypeOf(Object()) != ObjectType::Null; }

  HeldHandle<QorObj> object_;
  std::optional<WString> const name_;  // of a function that is no more than that
};

class CFunction : public HasImplementation<CFunctionImpl> {
 public:
  explicit CFunction(QorObj object) : HasImplementation(ContainerForQorObj(object), object) {}
  CFunction(CFunction const&) = default;
  virtual ~CFunction() = default;

  int32_t GetNInputs() const;
  int32_t GetNOutputs() const;
  virtual std::vector<double> Apply(std::vector<double> const& inputs) const;

  // The lowest and the highest value of each input, and of each output. Without a range the outputs have no limits.
  std::vector<double> GetDomain() const { return Numbers("Domain"); }
  void SetDomain(std::vector<double> const& domain) { SetNumbers("Domain", domain, 2, Count::Inputs); }
  std::unique_ptr<std::vector<double>> GetRange() const;
  void SetRange(std::vector<double> const* range);

  virtual WString ToString() const { return u"[ Function ]"; }

  QorObj GetQorObj() const;  // throws for a named function

 protected:
  explicit CFunction(boost::intrusive_ptr<CFunctionImpl> implementation)
      : HasImplementation(std::move(implementation)) {}

  enum class Count { Inputs, Outputs };
  std::vector<double> Numbers(char const* key) const;
  void SetNumbers(char const* key, std::vector<double> const& numbers, int32_t forEach, Count what);
  WString Describe(char16_t const* kind, WString const& more) const;

 private:
  QorObj Parameters() const;
};

// Makes an object of the class of its type; null for what is no function.
std::unique_ptr<CFunction> MakeFunction(QorObj object);

// Several functions are an array of the engine; one stands for itself.
using FunctionVector = std::vector<boost::shared_ptr<CFunction>>;
FunctionVector FunctionsFromQorObj(QorObj object);
QorObj FunctionsToQorObj(QorDoc store, FunctionVector const& functions);  // throws std::runtime_error for a named one

// Guards places that take no named functions: throws std::runtime_error for one.
inline void RejectNamedFunction(CFunction const& function) { function.GetQorObj(); }

// A function that goes from C0 at 0 to C1 at 1, along the input to the power of N.
class CExponentialFunction : public CFunction {
 public:
  using CFunction::CFunction;
  CExponentialFunction(std::vector<double> const& domain, int32_t outputCount, std::vector<double> const& c0,
                       std::vector<double> const& c1, double n);

  std::vector<double> GetC0() const { return Numbers("C0"); }
  void SetC0(std::vector<double> const& c0) { SetNumbers("C0", c0, 1, Count::Outputs); }
  std::vector<double> GetC1() const { return Numbers("C1"); }
  void SetC1(std::vector<double> const& c1) { SetNumbers("C1", c1, 1, Count::Outputs); }
  double GetN() const { return Qor::GetFloat(Qor::GetByKey(GetQorObj(), "N")); }
  void SetN(double n);

  WString ToString() const override;
};

// A program: "{ 1 exch sub }".
class CPostScriptCalculatorFunction : public CFunction {
 public:
  using CFunction::CFunction;
  CPostScriptCalculatorFunction(std::vector<double> const& domain, std::vector<double> const& range,
                                WString const& code);

  WString GetCode() const { return StringToWString(ReadStreamData(GetQorObj(), StreamMode::FullyDecoded)); }
  CPDFStream GetStream() const;
  WString ToString() const override;
};

// What some entries take in the place of a function: "Identity", or "Default" for that of the device. Any thread may
// use it.
class CNamedFunction : public CFunction {
 public:
  explicit CNamedFunction(WString const& name) : CFunction(Disposable::New<CFunctionImpl>(CGlobal(), name)) {}
  static CNamedFunction MakeDefault() { return CNamedFunction(u"Default"); }
  static CNamedFunction MakeIdentity() { return CNamedFunction(u"Identity"); }

  WString GetName() const { return *implementation_->Name(); }
  bool SameTypeEquals(CNamedFunction const& other) const { return GetName() == other.GetName(); }
  std::vector<double> Apply(std::vector<double> const& inputs) const override;  // only of the identity
  WString ToString() const override { return GetName(); }
};
