#include "annotations/annotation.h"

#include <algorithm>
#include <stdexcept>

#include "annotations/free_text.h"
#include "annotations/link.h"
#include "annotations/redaction.h"
#include "annotations/shapes.h"
#include "annotations/text_markup.h"
#include "content/form.h"
#include "engine/api/brio_support.h"
#include "engine/api/core.h"
#include "framework/core_text.h"
#include "framework/exceptions.h"
#include "optionalcontent/context.h"
#include "optionalcontent/membership.h"

namespace {

template <class Kind>
std::unique_ptr<CAnnotation> Make(CPage const& page, CoreAnnotation annotation) {
  return std::make_unique<Kind>(page, annotation);
}

// Those that have classes, and appearances that can be generated.
struct {
  char const* subtype;
  std::unique_ptr<CAnnotation> (*make)(CPage const&, CoreAnnotation);
} constexpr kKinds[] = {
    {AnnotationSubtype::Line, Make<CLineAnnotation>},
    {AnnotationSubtype::FreeText, Make<CFreeTextAnnotation>},
    {AnnotationSubtype::Square, Make<CSquareAnnotation>},
    {AnnotationSubtype::Circle, Make<CCircleAnnotation>},
    {AnnotationSubtype::Link, Make<CLinkAnnotation>},
    {AnnotationSubtype::Polygon, Make<CPolygonAnnotation>},
    {AnnotationSubtype::PolyLine, Make<CPolyLineAnnotation>},
    {AnnotationSubtype::Ink, Make<CInkAnnotation>},
    {AnnotationSubtype::Highlight, Make<CHighlightAnnotation>},
    {AnnotationSubtype::Underline, Make<CUnderlineAnnotation>},
    {AnnotationSubtype::Redact, Make<CRedaction>},
};

char const* const kNoMarkup[] = {"Link",        "Popup",   "Movie",     "Widget", "Screen",
                                 "PrinterMark", "TrapNet", "Watermark", "3D"};

struct {
  ColorFamily family;
  int32_t components;
} constexpr kDeviceColors[] = {{ColorFamily::DeviceGray, 1}, {ColorFamily::DeviceRGB, 3}, {ColorFamily::DeviceCMYK, 4}};

FeatureLevels const kEveryKind{
    {{1.5, {"OC"}}, {1.4, {"NM", "CA"}}, {1.3, {"P", "StructParent"}}, {1.2, {"AP", "AS"}}, {1.1, {"M", "F", "C"}}}};

double LevelOf(FeatureLevels const& levels, QorObj dictionary) {
  for (FeatureLevels::Keys const& row : levels.keys) {
    for (char const* const key : row.keys) {
      if (Qor::HasKey(dictionary, key)) return row.level;
    }
  }
  return 0;
}

void RemoveAbove(FeatureLevels const& levels, double level, QorObj dictionary) {
  for (FeatureLevels::Keys const& row : levels.keys) {
    if (!(row.level > level)) continue;
    for (char const* const key : row.keys) Qor::RemoveByKey(dictionary, key);
  }
}

CoreColorValueRecord ColorOf(CoreAnnotation annotation) {
  CoreColorValueRecord color;
  RARuziv::GetAnnotationColor(annotation, &color);
  return color;
}

QorObj NewFixed(QorObj sibling, Fixed value) { return Qor::NewFixed(Qor::GetStore(sibling), false, value); }

}  // namespace

std::unique_ptr<CAnnotation> MakeAnnotation(CPage const& page, CoreAnnotation annotation) {
  if (Qor::TypeOf(annotation) != ObjectType::Dictionary) return nullptr;
  Atom const subtype = RARuziv::GetAnnotationSubtype(annotation);
  for (auto const& kind : kKinds) {
    if (subtype == Core::MakeAtom(kind.subtype)) return kind.make(page, annotation);
  }
  return Make<CAnnotation>(page, annotation);
}

namespace {

bool LacksAppearance(CAnnotation const* annotation) {
  if (!annotation || !annotation->SupportsAppearanceGeneration()) return false;
  // Rich text is what free text shows, and cannot be drawn. That of other kinds shows in their pop-ups alone.
  if (annotation->HasRichTextData() && annotation->GetSubtype() == StringToWString(AnnotationSubtype::FreeText))
    return false;
  QorObj const look = Qor::GetByKey(Qor::GetByKey(annotation->GetCoreAnnotation(), "AP"), "N");
  auto const stop = [](QorObj, QorObj, void*) { return Bool16(0); };
  bool const hasStates = Qor::TypeOf(look) == ObjectType::Dictionary && !Qor::EnumEntries(look, stop, nullptr);
  return !hasStates && !annotation->HasNormalAppearanceStream();
}

}  // namespace

void GenerateMissingAppearances(CPage const& page) {
  PageWords words(page);
  for (int32_t i = 0; i < RARuziv::CountAnnotations(page.GetCorePage()); i++) {
    // One that cannot be drawn must not keep the rest of the page from it.
    RunAndLog([&] {
      auto const annotation = MakeAnnotation(page, RARuziv::GetAnnotation(page.GetCorePage(), i));
      if (!LacksAppearance(annotation.get())) return;
      auto const* const underline = dynamic_cast<CUnderlineAnnotation const*>(annotation.get());
      auto const form = underline ? underline->GenerateAppearance(words) : annotation->GenerateAppearance();
      if (form) annotation->SetNormalAppearance(form.get());
    });
  }
}

// ---- All kinds ------------------------------------------------------------------------------------------------------

CAnnotation::CAnnotation(CPage const& page, WString const& subtype, CRect const& rect, int32_t index)
    : CAnnotation(page, AddNew(page, subtype, rect, index)) {}

CoreAnnotation CAnnotation::AddNew(CPage const& page, WString const& subtype, CRect const& rect, int32_t index) {
  FixedRect const box = rect.ToCoreRect();
  return RARuziv::AddNewAnnotation(page.GetCorePage(), index, MakeAtom(subtype), &box);
}

WString CAnnotation::GetSubtype() const {
  return StringToWString(Core::GetAtomText(RARuziv::GetAnnotationSubtype(GetCoreAnnotation())));
}

CRect CAnnotation::GetRect() const {
  FixedRect rect;
  RARuziv::GetAnnotationRect(GetCoreAnnotation(), &rect);
  return CRect(rect);
}
void CAnnotation::SetRect(CRect const& rect) const {
  FixedRect const box = rect.ToCoreRect();
  RARuziv::SetAnnotationRect(GetCoreAnnotation(), &box);
}

WString CAnnotation::GetContents() const {
  CoreText contents;
  RARuziv::GetAnnotationContents(GetCoreAnnotation(), contents.Get());
  return contents.ToWString();
}
void CAnnotation::SetContents(WString const& contents) {
  RARuziv::SetAnnotationContents(GetCoreAnnotation(), CoreText(contents).Get());
}
WString CAnnotation::GetTitle() const {
  CoreText title;
  RARuziv::GetAnnotationTitle(GetCoreAnnotation(), title.Get());
  return title.ToWString();
}
void CAnnotation::SetTitle(WString const& title) {
  RARuziv::SetAnnotationTitle(GetCoreAnnotation(), CoreText(title).Get());
}

CColor CAnnotation::GetColor() const { return CColor(ColorOf(GetCoreAnnotation())); }
void CAnnotation::SetColor(CColor const& color) {
  CoreColorValueRecord const value = color.GetCoreColorValue();
  RARuziv::SetAnnotationColor(GetCoreAnnotation(), &value);
}

std::unique_ptr<CColor> CAnnotation::FindInteriorColor() const {
  QorObj const components = Qor::GetByKey(Dictionary(), InteriorColorKey());
  if (Qor::TypeOf(components) != ObjectType::Array) return nullptr;
  for (auto const& [family, count] : kDeviceColors) {
    if (Qor::CountItems(components) != count) continue;
    CoreColorValueRecord color;
    color.family = family;
    for (int32_t i = 0; i < count; i++) color.components[i] = Qor::GetFixed(Qor::GetItem(components, i));
    return std::make_unique<CColor>(color);
  }
  return nullptr;
}

std::unique_ptr<CColor> CAnnotation::GetInteriorColor() const {
  std::unique_ptr<CColor> color = FindInteriorColor();
  QorObj const components = Qor::GetByKey(Dictionary(), InteriorColorKey());
  if (!color && Qor::TypeOf(components) == ObjectType::Array && Qor::CountItems(components)) {
    throw Coded<InternalError>(EngineError::BadObject, "Invalid color");
  }
  return color;
}

void CAnnotation::SetInteriorColor(CColor const* color) {
  if (color && color->GetSpace()->GetNameAtom() != Core::MakeAtom("DeviceRGB")) {
    throw Refusal("Invalid annotation color (only RGB colors are allowed)");
  }
  WriteInteriorColor(color);
}

void CAnnotation::WriteInteriorColor(CColor const* color) {
  QorObj const annotation = Dictionary();
  if (!color) return Qor::RemoveByKey(annotation, InteriorColorKey());
  CoreColorValueRecord const value = color->GetCoreColorValue();
  int32_t const count = std::find_if(std::begin(kDeviceColors), std::end(kDeviceColors), [&](auto const& row) {
                          return row.family == value.family;
                        })->components;
  QorObj const components = Qor::NewArray(Qor::GetStore(annotation), false, count);
  for (int32_t i = 0; i < count; i++) Qor::InsertItem(components, i, NewFixed(annotation, value.components[i]));
  Qor::PutByKey(annotation, InteriorColorKey(), components);
}

double CAnnotation::GetOpacity() const {
  QorObj const opacity = Qor::GetByKey(Dictionary(), "CA");
  ObjectType const type = Qor::TypeOf(opacity);
  if (!IsMarkupAnnotation() || (type != ObjectType::Real && type != ObjectType::Integer)) return 1;
  return std::clamp(Qor::GetDouble(opacity), 0.0, 1.0);
}

void CAnnotation::SetOpacity(double opacity) {
  if (!(opacity >= 0 && opacity <= 1)) throw Refusal("Invalid opacity value.");
  if (!IsMarkupAnnotation()) throw Refusal("Invalid annotation type.");
  Qor::PutByKey(Dictionary(), "CA", Qor::NewDouble(Qor::GetStore(Dictionary()), false, opacity));
}

std::unique_ptr<COptionalContentMembershipDict> CAnnotation::GetOptionalContentMembershipDict() const {
  CoreOCMD const membership = RARuziv::GetAnnotationMembership(GetCoreAnnotation());
  if (!membership) return nullptr;
  return std::make_unique<COptionalContentMembershipDict>(implementation_->Owner(), membership);
}
void CAnnotation::SetOptionalContentMembershipDict(COptionalContentMembershipDict const* membership) {
  if (!membership) return RARuziv::RemoveAnnotationMembership(GetCoreAnnotation());
  RARuziv::SetAnnotationMembership(GetCoreAnnotation(), membership->GetCoreOCMD());
}
bool CAnnotation::IsCurrentlyVisible(COptionalContentContext const& context) const {
  return RARuziv::IsAnnotationVisible(GetCoreAnnotation(), context.GetCoreOCContext());
}

// ---- Appearance -----------------------------------------------------------------------------------------------------

std::unique_ptr<CForm> CAnnotation::GetNormalAppearance() const {
  QorObj const form = RARuziv::GetNormalAppearance(GetCoreAnnotation());
  if (Qor::TypeOf(form) != ObjectType::Stream) return nullptr;
  QorObj resources = Qor::GetByKey(form, "Resources");
  if (Qor::TypeOf(resources) == ObjectType::Null) resources = RARuziv::GetPageResources(GetPage().GetCorePage());
  if (Qor::TypeOf(resources) == ObjectType::Null) return nullptr;
  DoubleMatrix matrix{1, 0, 0, 1, 0, 0};  // fixed-point numbers would not do for small scales
  if (QorObj const numbers = Qor::GetByKey(form, "Matrix"); Qor::CountItems(numbers) == 6) {
    double* const parts[] = {&matrix.a, &matrix.b, &matrix.c, &matrix.d, &matrix.h, &matrix.v};
    for (int32_t i = 0; i < 6; i++) *parts[i] = Qor::GetDouble(Qor::GetItem(numbers, i));
  }
  return std::make_unique<CForm>(
      CoreReference<CoreElement>(ZURIdidWrite::CreateFormDouble(&form, &resources, &matrix)));
}

void CAnnotation::SetNormalAppearance(CForm const* form) {
  if (!form) return Qor::RemoveByKey(Dictionary(), "AP");
  RARuziv::SetNormalAppearance(GetCoreAnnotation(), form->GetPDEElement());
}

std::unique_ptr<CForm> CAnnotation::GenerateAppearance() const { return nullptr; }

bool CAnnotation::HasNormalAppearanceStream() const {
  return Qor::TypeOf(Qor::GetByKey(Qor::GetByKey(Dictionary(), "AP"), "N")) == ObjectType::Stream;
}
bool CAnnotation::HasRichTextData() const { return Qor::HasKey(Dictionary(), "RC"); }

bool CAnnotation::SupportsAppearanceGeneration() const {
  WString const subtype = GetSubtype();
  return std::any_of(std::begin(kKinds), std::end(kKinds),
                     [&](auto const& kind) { return subtype == StringToWString(kind.subtype); });
}
bool CAnnotation::IsMarkupAnnotation() const {
  WString const subtype = GetSubtype();
  return std::none_of(std::begin(kNoMarkup), std::end(kNoMarkup),
                      [&](char const* other) { return subtype == StringToWString(other); });
}

// ---- PDF versions ---------------------------------------------------------------------------------------------------

double CAnnotation::GetAnnotationFeatureLevel() const {
  double const level = std::max(1.0, LevelOf(kEveryKind, Dictionary()));
  FeatureLevels const* const own = OwnLevels();
  return own ? std::max({level, own->lowest, LevelOf(*own, Dictionary())}) : level;
}

void CAnnotation::SetAnnotationFeatureLevel(double level) {
  QorObj const annotation = Dictionary();
  if (FeatureLevels const* const own = OwnLevels()) {
    if (level < own->lowest) throw Refusal(own->refusal);
    RemoveAbove(*own, level, annotation);
  }
  RemoveAbove(kEveryKind, level, annotation);
}

bool CAnnotation::SameTypeEquals(CAnnotation const& other) const {
  return this == &other || RARuziv::IsSameAnnotation(GetCoreAnnotation(), other.GetCoreAnnotation());
}

WString CAnnotation::ToString() const {
  WString const flags = GetFlags() == AnnotationFlags::None ? u"" : u", Flags=[]";
  return u"[ Title=" + GetTitle() + u", Color=" + GetColor().ToString() + flags + u" ]";
}

// ---- Borders --------------------------------------------------------------------------------------------------------

namespace {

void PutInBorder(QorObj annotation, char const* key, QorObj value) {
  Qor::PutByKey(NeedOwnEntry(annotation, "BS", ObjectType::Dictionary), key, value);
}

}  // namespace

double BorderedAnnotation::GetWidth() const {
  QorObj const width = Qor::GetByKey(Qor::GetByKey(Dictionary(), "BS"), "W");
  ObjectType const type = Qor::TypeOf(width);
  return type == ObjectType::Integer || type == ObjectType::Real ? Qor::GetFloat(width) : 1;
}
void BorderedAnnotation::SetWidth(double width) {
  PutInBorder(Dictionary(), "W", Qor::NewFloat(Qor::GetStore(Dictionary()), false, static_cast<float>(width)));
}

WString BorderedAnnotation::GetStyle() const {
  QorObj const style = Qor::GetByKey(Qor::GetByKey(Dictionary(), "BS"), "S");
  return Qor::TypeOf(style) == ObjectType::Name ? StringToWString(Core::GetAtomText(Qor::GetNameAtom(style)))
                                                : StringToWString(BorderStyle::Solid);
}
void BorderedAnnotation::SetStyle(WString const& style) {
  PutInBorder(Dictionary(), "S", Qor::NewName(Qor::GetStore(Dictionary()), false, WStringToString(style).c_str()));
}

std::vector<double> BorderedAnnotation::GetDashPattern() const {
  QorObj const dashes = Qor::GetByKey(Qor::GetByKey(Dictionary(), "BS"), "D");
  if (Qor::TypeOf(dashes) != ObjectType::Array) return {3};
  std::vector<double> lengths;
  for (int32_t i = 0; i < Qor::CountItems(dashes); i++) lengths.push_back(Qor::GetFloat(Qor::GetItem(dashes, i)));
  return lengths;
}
void BorderedAnnotation::SetDashPattern(std::vector<double> const& lengths) {
  QorObj const dashes = Qor::NewArray(Qor::GetStore(Dictionary()), false, static_cast<int32_t>(lengths.size()));
  for (double const length : lengths) {
    Qor::InsertItem(dashes, Qor::CountItems(dashes), NewFixed(Dictionary(), BrioSupport::DoubleToFixed(length)));
  }
  PutInBorder(Dictionary(), "D", dashes);
}

QorObj NeedOwnEntry(QorObj annotation, char const* key, ObjectType type) {
  QorDoc const store = Qor::GetStore(annotation);
  QorObj const there = Qor::GetByKey(annotation, key);
  bool const isOfType = Qor::TypeOf(there) == type;
  if (isOfType && !Qor::IsIndirect(there)) return there;
  QorObj const own = isOfType                    ? Qor::Copy(there, store, false)
                     : type == ObjectType::Array ? Qor::NewArray(store, false, 4)
                                                 : Qor::NewDictionary(store, false, 1);
  Qor::PutByKey(annotation, key, own);
  return Qor::GetByKey(annotation, key);
}

void CheckFontSize(double size) {
  constexpr double kLargest = 32767;
  if (!(size > 0 && size <= kLargest)) throw BadInput("Invalid font size.");
}

// ---- Points ---------------------------------------------------------------------------------------------------------

std::vector<CPoint> ReadPoints(QorObj numbers) {
  std::vector<CPoint> points;
  for (int32_t i = 0; i + 1 < Qor::CountItems(numbers); i += 2) {
    QorObj const h = Qor::GetItem(numbers, i), v = Qor::GetItem(numbers, i + 1);
    if (Qor::TypeOf(h) == ObjectType::Null || Qor::TypeOf(v) == ObjectType::Null) break;
    points.emplace_back(Qor::GetDouble(h), Qor::GetDouble(v));
  }
  return points;
}

QorObj NewPoints(QorObj annotation, std::vector<CPoint> const& points) {
  QorObj const numbers = Qor::NewArray(Qor::GetStore(annotation), false, static_cast<int32_t>(points.size() * 2));
  for (CPoint const& point : points) {
    FixedPoint const fixed = point.ToCorePoint();
    for (Fixed const part : {fixed.h, fixed.v}) {
      Qor::InsertItem(numbers, Qor::CountItems(numbers), NewFixed(annotation, part));
    }
  }
  return numbers;
}
