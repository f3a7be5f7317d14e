/*
 * Reads and writes the entries of an extended graphics state, partly through engine calls and
 * partly in its dictionary. Blend mode and opacity have engine calls; smoothness and the functions
 * are dictionary entries. For the functions there are two keys, of which the newer one, ending in
 * 2, also takes names and is looked at first. Setters change the dictionary in place, so the state
 * needs no step to store them.
 */
#include "color/extended_graphic_state.h"

#include "framework/core_text.h"
#include "framework/library.h"
#include "pdfobjects/arrays.h"

namespace {

QorObj ObjectOf(CoreExtGState state) {
  QorObj object;
  ZURIdidRead::GetExtGStateObject(state, &object);
  return object;
}

bool IsFunctionObject(QorObj object) {
  ObjectType const type = Qor::TypeOf(object);
  return type == ObjectType::Dictionary || type == ObjectType::Stream;
}

bool IsFunctionName(QorObj object) {
  if (Qor::TypeOf(object) != ObjectType::Name) return false;
  WString const name = QorNameToWString(object);
  return name == u"Identity" || name == u"Default";
}

// As an entry has it: the function, or its name.
QorObj EntryFor(CFunction const& function, QorDoc store) {
  // CFunction::GetQorObj refuses a function that has a name, so the name object is made here.
  auto const* const named = dynamic_cast<CNamedFunction const*>(&function);
  return named ? Qor::NewName(store, false, WStringToString(named->GetName()).c_str()) : function.GetQorObj();
}

// Written as a range that must hold, so that NaN fails as well.
void CheckShare(double value, char const* message) { Require(value >= 0 && value <= 1, message); }

Fixed OpacityOf(double value) {
  CheckShare(value, "Opacity value must be between 0.0 and 1.0");
  return BrioSupport::DoubleToFixed(value);
}

}  // namespace

CExtendedGraphicState::CExtendedGraphicState()
    : CExtendedGraphicState(CoreReference<CoreExtGState>(ZURIdidWrite::CreateExtGState(GetLibraryTempStore()))) {}

CExtendedGraphicState::CExtendedGraphicState(CoreReference<CoreExtGState> state)
    : HasImplementation(ContainerForQorObj(ObjectOf(state.Get())), std::move(state)) {}

QorObj CExtendedGraphicState::Dictionary() const { return ObjectOf(GetPDEExtGState()); }

CPDFDict CExtendedGraphicState::GetPDFDict() const { return {implementation_->Owner(), Dictionary()}; }

BlendMode CExtendedGraphicState::GetBlendMode() const {
  return BlendModeOf(Core::GetAtomText(ZURIdidRead::GetBlendMode(GetPDEExtGState())));
}

void CExtendedGraphicState::SetBlendMode(BlendMode mode) {
  // The unsigned cast turns a negative value into a huge one, so one comparison covers both ends
  // of the table.
  if (uint32_t(mode) >= std::size(kBlendModeNames)) return;
  ZURIdidWrite::SetBlendMode(GetPDEExtGState(), Core::MakeAtom(kBlendModeNames[size_t(mode)].data()));
}

double CExtendedGraphicState::GetOpacityForOtherThanStroking() const {
  return BrioSupport::FixedToFloat(ZURIdidRead::GetFillOpacity(GetPDEExtGState()));
}

void CExtendedGraphicState::SetOpacityForOtherThanStroking(double opacity) {
  ZURIdidWrite::SetFillOpacity(GetPDEExtGState(), OpacityOf(opacity));
}

double CExtendedGraphicState::GetOpacityForStroking() const {
  return BrioSupport::FixedToFloat(ZURIdidRead::GetStrokeOpacity(GetPDEExtGState()));
}

void CExtendedGraphicState::SetOpacityForStroking(double opacity) {
  ZURIdidWrite::SetStrokeOpacity(GetPDEExtGState(), OpacityOf(opacity));
}

double CExtendedGraphicState::GetSmoothnessTolerance() const {
  return Qor::GetFloat(Qor::GetByKey(Dictionary(), "SM"));
}

void CExtendedGraphicState::SetSmoothnessTolerance(double tolerance) {
  CheckShare(tolerance, "Smoothness tolerance value must be between 0.0 and 1.0");
  QorObj const dictionary = Dictionary();
  // The number is made in the store that the dictionary belongs to, not in the temporary one.
  Qor::PutByKey(dictionary, "SM", NewQorRealFromDouble(Qor::GetStore(dictionary), tolerance));
}

// Null means no transfer function; an empty vector means an entry that cannot be expressed as
// functions. A name other than Identity or Default gives the empty vector under both keys. An
// entry of another wrong type, say a number, gives null under TR2 but the empty vector under TR.
std::unique_ptr<FunctionVector> CExtendedGraphicState::GetTransferFunction() const {
  QorObj const dictionary = Dictionary();
  bool const isNewer = Qor::HasKey(dictionary, "TR2");
  QorObj const entry = Qor::GetByKey(dictionary, isNewer ? "TR2" : "TR");
  ObjectType const type = Qor::TypeOf(entry);
  if (type == ObjectType::Null) return nullptr;
  bool const isKnown = type == ObjectType::Array || IsFunctionObject(entry) || IsFunctionName(entry);
  if (!isKnown && isNewer && type != ObjectType::Name) return nullptr;
  return std::make_unique<FunctionVector>(isKnown ? FunctionsFromQorObj(entry) : FunctionVector());
}

void CExtendedGraphicState::SetTransferFunction(FunctionVector const* functions) {
  QorObj const dictionary = Dictionary();
  QorObj entry;
  if (functions && !functions->empty()) {
    QorDoc const store = Qor::GetStore(dictionary);
    // A single name has to bypass FunctionsToQorObj, which asks for a function's object and so
    // refuses names. In a list of several functions a name is refused for that reason.
    bool const isName = functions->size() == 1 && dynamic_cast<CNamedFunction const*>(functions->front().get());
    entry = isName ? EntryFor(*functions->front(), store) : FunctionsToQorObj(store, *functions);
  }
  Qor::PutByKey(dictionary, "TR2", entry);
  Qor::RemoveByKey(dictionary, "TR");
}

// The first key with a function or a name decides. If BG2 is a name other than Default, the result
// is null even when BG has a function; if BG2 is missing, BG is read.
std::unique_ptr<CFunction> CExtendedGraphicState::GetFunction(char const* key, char const* olderKey) const {
  for (char const* const candidate : {key, olderKey}) {
    QorObj const entry = Qor::GetByKey(Dictionary(), candidate);
    if (IsFunctionObject(entry)) return MakeFunction(entry);
    if (Qor::TypeOf(entry) == ObjectType::Name) {
      return QorNameToWString(entry) == u"Default" ? MakeFunction(entry) : nullptr;
    }
  }
  return nullptr;
}

void CExtendedGraphicState::SetFunction(char const* key, char const* olderKey, CFunction const* function) {
  QorObj const dictionary = Dictionary();
  // The older entry may stay, since GetFunction finds the newer one first. Removal must take both,
  // or the older one would show through again.
  if (function) return Qor::PutByKey(dictionary, key, EntryFor(*function, Qor::GetStore(dictionary)));
  Qor::RemoveByKey(dictionary, key);
  Qor::RemoveByKey(dictionary, olderKey);
}
