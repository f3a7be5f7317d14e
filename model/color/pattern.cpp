/*
 * Reads and edits paint patterns right in their PDF dictionaries. MakePattern chooses the class
 * from the PatternType and ShadingType entries. From then on getters look entries up anew at each
 * call and setters write them at once, with nothing cached here, so objects over the same pattern
 * see each other's changes. A new axial shading starts as a bare dictionary, becomes an engine
 * pattern, and is then filled through the same setters that callers use.
 */
#include "color/pattern.h"

#include <stdexcept>

#include "color/color.h"
#include "framework/library.h"
#include "pdfobjects/arrays.h"

namespace {

constexpr int32_t kShadingPattern = 2;
constexpr int32_t kAxialShading = 2;

QorObj ObjectOf(CorePattern pattern) {
  QorObj object;
  ZURIdidRead::GetPatternObject(pattern, &object);
  return object;
}

int32_t IntegerOf(QorObj dictionary, char const* key) { return Qor::GetInteger(Qor::GetByKey(dictionary, key)); }

bool IsNull(QorObj object) { return Qor::TypeOf(object) == ObjectType::Null; }

// The numbers of an entry; null when it is absent. Throws unless there are that many.
std::unique_ptr<std::vector<double>> OptionalNumbers(QorObj array, size_t count, char const* message) {
  // An absent entry has to be told apart before the count is checked, or a missing optional entry
  // would count as a malformed one.
  if (IsNull(array)) return nullptr;
  auto numbers = std::make_unique<std::vector<double>>(QorArrayToDoubleVector(array));
  Require(numbers->size() == count, message);
  return numbers;
}

template <class T, class Text>
WString Join(T const& elements, Text&& textOf) {
  WString text;
  // The comma goes in front of an element once there is text, so "a" and "b" give "a, b" with
  // nothing at either end.
  for (auto const& element : elements) text += (text.empty() ? u"" : u", ") + textOf(element);
  return text;
}

WString YesOrNo(bool value) { return value ? u"True" : u"False"; }

}  // namespace

// PatternType 2 with ShadingType 2 gives a CAxialShadingPattern, 2 with ShadingType 3 a
// CShadingPattern, and PatternType 1 a plain CPattern.
std::unique_ptr<CPattern> MakePattern(CorePattern pattern) {
  QorObj const object = ObjectOf(pattern);
  auto reference = AddCoreReference(pattern);
  // Must come before the look at ShadingType, since a pattern of another type has no shading to
  // ask.
  if (IntegerOf(object, "PatternType") != kShadingPattern) return std::make_unique<CPattern>(std::move(reference));
  if (IntegerOf(Qor::GetByKey(object, "Shading"), "ShadingType") == kAxialShading) {
    return std::make_unique<CAxialShadingPattern>(std::move(reference));
  }
  return std::make_unique<CShadingPattern>(std::move(reference));
}

CPattern::CPattern(CoreReference<CorePattern> pattern)
    : HasImplementation(ContainerForQorObj(ObjectOf(pattern.Get())), std::move(pattern)) {}

QorObj CPattern::GetQorObj() const { return ObjectOf(implementation_->Get()); }

std::unique_ptr<CPDFObject> CPattern::GetPDFObject() const {
  return MakePDFObject(implementation_->Owner(), GetQorObj());
}

CoreReference<CoreColorSpace> CPattern::MakePaintSpace() const {
  throw Coded<InternalError>(EngineError::Unsupported,
                             "Creating a color for this pattern type is not yet implemented.");
}

// ---- Shadings -------------------------------------------------------------------------------------------------------

std::unique_ptr<CColorSpace> CShadingPattern::GetColorSpace() const {
  return MakeColorSpaceFromQorObj(Entry("ColorSpace"));
}

void CShadingPattern::SetColorSpace(CColorSpace const& space) {
  Require(space.GetName() != u"Pattern", "Can't set a pattern's color space to a Pattern color space type");
  Qor::PutByKey(Shading(), "ColorSpace", space.GetQorObj());
}

std::unique_ptr<CColor> CShadingPattern::GetBackgroundColor() const {
  QorObj const background = Entry("Background");
  if (IsNull(background)) return nullptr;
  // The entry holds bare numbers that mean something only in the shading's current space.
  // SetColorSpace leaves them as they are, so set the space first and the background after it.
  return std::make_unique<CColor>(GetColorSpace().get(), QorArrayToDoubleVector(background));
}

void CShadingPattern::SetBackgroundColor(CColor const* color) {
  if (!color) return SetNumbers("Background", nullptr);
  // Only the components are stored, not the color's space. Without this check, three RGB numbers
  // could end up as the background of a CMYK shading.
  Require(color->GetSpace()->HasSameColors(*GetColorSpace()),
          "Color space of the color does not match that of the shading");
  std::vector<double> const components = color->GetValue();
  SetNumbers("Background", &components);
}

std::unique_ptr<CRect> CShadingPattern::GetBoundingBox() const {
  auto const box = OptionalNumbers(Entry("BBox"), 4, "invalid bounding box size");
  return box ? std::make_unique<CRect>((*box)[0], (*box)[1], (*box)[2], (*box)[3]) : nullptr;
}

void CShadingPattern::SetBoundingBox(CRect const* box) {
  if (!box) return SetNumbers("BBox", nullptr);
  std::vector<double> const sides = {box->LLx, box->LLy, box->URx, box->URy};
  SetNumbers("BBox", &sides);
}

void CShadingPattern::SetAntiAlias(bool on) {
  QorObj const shading = Shading();
  Qor::PutByKey(shading, "AntiAlias", Qor::NewBoolean(Qor::GetStore(shading), false, on));
}

// Null removes the key instead of writing an empty array; that is what lets the getters of
// optional entries answer null again afterwards.
void CShadingPattern::SetNumbers(char const* key, std::vector<double> const* numbers) {
  if (numbers) {
    SetQorDictDoubleArray(Shading(), key, *numbers);
  } else {
    Qor::RemoveByKey(Shading(), key);
  }
}

// Wraps the shading's own color space in a Pattern space. The engine takes the base as a pointer
// to its handle, hence the local variable, and the reference in base keeps that handle alive until
// the call is over.
CoreReference<CoreColorSpace> CShadingPattern::MakePaintSpace() const {
  QorObj const object = Entry("ColorSpace");
  CoreReference<CoreColorSpace> const base(ZURIdidWrite::CreateColorSpaceFromObject(&object));
  CoreColorSpace const handle = base.Get();
  return CoreReference<CoreColorSpace>(
      ZURIdidWrite::CreateColorSpace(Core::MakeAtom("Pattern"), reinterpret_cast<void const* const*>(&handle)));
}

// ---- Along a line ---------------------------------------------------------------------------------------------------

CAxialShadingPattern::CAxialShadingPattern(CColorSpace const& space, std::vector<CPoint> const& coordinates,
                                           FunctionVector const& functions)
    : CShadingPattern([] {
        // Runs before the base class exists, so it can't call the setters. It makes only what the
        // engine pattern starts from: the two dictionaries and their type numbers.
        QorDoc const store = GetLibraryTempStore();
        QorObj const pattern = Qor::NewDictionary(store, true, 3), shading = Qor::NewDictionary(store, true, 7);
        Qor::PutByKey(pattern, "Type", Qor::NewName(store, false, "Pattern"));
        Qor::PutByKey(pattern, "PatternType", Qor::NewInteger(store, false, kShadingPattern));
        Qor::PutByKey(pattern, "Shading", shading);
        Qor::PutByKey(shading, "ShadingType", Qor::NewInteger(store, false, kAxialShading));
        return CoreReference<CorePattern>(ZURIdidWrite::CreatePattern(&pattern));
      }()) {
  // The setters need the pattern made above. Their checks cover the constructor's arguments too;
  // if one throws, the base class is destroyed and gives up its reference.
  SetColorSpace(space);
  SetCoords(coordinates);
  SetFunction(functions);
}

std::vector<CPoint> CAxialShadingPattern::GetCoords() const {
  std::vector<double> const numbers = QorArrayToDoubleVector(Entry("Coords"));
  Require(numbers.size() == 4, "invalid coordinate size");
  // The array is x and y of the start, then of the end: [0 0 0 792] becomes the points (0, 0) and
  // (0, 792). SetCoords writes the same order.
  return {{numbers[0], numbers[1]}, {numbers[2], numbers[3]}};
}

void CAxialShadingPattern::SetCoords(std::vector<CPoint> const& points) {
  Require(points.size() == 2, "Axial shading patterns require two coordinates");
  std::vector<double> const numbers = {points[0].H, points[0].V, points[1].H, points[1].V};
  SetNumbers("Coords", &numbers);
}

FunctionVector CAxialShadingPattern::GetFunction() const { return FunctionsFromQorObj(Entry("Function")); }

void CAxialShadingPattern::SetFunction(FunctionVector const& functions) {
  Require(!functions.empty(), "There must be at least one function");
  QorObj const shading = Shading();
  // The new value is made before the entry is replaced, so a named function, which makes
  // FunctionsToQorObj throw, leaves the old entry in place.
  Qor::PutByKey(shading, "Function", FunctionsToQorObj(Qor::GetStore(shading), functions));
}

std::unique_ptr<std::vector<double>> CAxialShadingPattern::GetDomain() const {
  // Null means that the entry is absent; the default of 0 and 1 is not filled in, so callers have
  // to apply it themselves.
  return OptionalNumbers(Entry("Domain"), 2, "invalid domain size");
}

void CAxialShadingPattern::SetDomain(std::vector<double> const* domain) {
  Require(!domain || domain->size() == 2, "Axial shading pattern requires two elements in the domain");
  SetNumbers("Domain", domain);
}

std::unique_ptr<std::vector<bool>> CAxialShadingPattern::GetExtend() const {
  QorObj const extend = Entry("Extend");
  if (IsNull(extend)) return nullptr;
  // The cast settles the element type: it makes the result a vector of bool, as the copy below
  // needs.
  auto const flags = QorArrayToVector(extend, [](QorObj flag) { return bool(Qor::GetBoolean(flag)); });
  Require(flags.size() == 2, "invalid extend size");
  return std::make_unique<std::vector<bool>>(flags);
}

void CAxialShadingPattern::SetExtend(std::vector<bool> const* extend) {
  if (!extend) return Qor::RemoveByKey(Shading(), "Extend");
  Require(extend->size() == 2, "Axial shading pattern requires two elements in the extend");
  SetQorDictArrayFromVector(Shading(), "Extend", *extend,
                            [](QorDoc store, bool flag) { return Qor::NewBoolean(store, false, flag); });
}

// Goes through the getters, so an entry with the wrong number of elements makes this throw as
// well. Optional entries that are absent are left out of the text.
WString CAxialShadingPattern::ToString() const {
  WString text = u"[ AxialShadingPattern, ColorSpace=" + GetColorSpace()->ToString();
  if (auto const color = GetBackgroundColor()) text += u", BackgroundColor=" + color->ToString();
  if (auto const box = GetBoundingBox()) text += u", BoundingBox=" + box->ToString();
  text += u", AntiAlias=" + YesOrNo(GetAntiAlias());
  text += u", Coords=[ " + Join(GetCoords(), [](CPoint const& point) { return point.ToString(); });
  text += u" ], Function=[ " + Join(GetFunction(), [](auto const& function) { return function->ToString(); }) + u" ]";
  if (auto const domain = GetDomain()) text += u", Domain=" + DoubleVectorToString(*domain);
  if (auto const extend = GetExtend()) text += u", Extend=[ " + Join(*extend, YesOrNo) + u" ]";
  return text + u" ]";
}
