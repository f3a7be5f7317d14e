#include "navigation/destination.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/api/brio_support.h"
#include "framework/core_text.h"
#include "page/page.h"
#include "pdfobjects/array.h"
#include "pdfobjects/arrays.h"

namespace {

constexpr double kNotGiven = -std::numeric_limits<double>::infinity();

double FromFixed(Fixed value) { return value == kFixedNotGiven ? kNotGiven : BrioSupport::FixedToFloat(value); }

Fixed WholePoints(double side) {
  if (!(side > INT16_MIN)) return kFixedNotGiven;
  return Fixed::Whole(int16_t(std::min(std::floor(side + 0.5), double(INT16_MAX))));
}

void SetSides(DestinationPlace& place, CRect const& rect) {
  place.left = WholePoints(rect.GetLeft());
  place.top = WholePoints(rect.GetTop());
  place.right = WholePoints(rect.GetRight());
  place.bottom = WholePoints(rect.GetBottom());
}

DestinationPlace PlaceOf(int32_t page, WString const& fit, CRect const& rect, double zoom) {
  DestinationPlace place;
  place.page = page;
  place.fit = MakeAtom(fit);
  place.zoom = BrioSupport::DoubleToFixed(zoom);
  SetSides(place, rect);
  return place;
}

CorePageHolder AcquirePage(CoreDoc document, int32_t number) {
  return CorePageHolder(RARuziv::AcquirePage(document, number));
}

}  // namespace

// ---- Both kinds -----------------------------------------------------------------------------------------------------

void DestinationImpl::SetPage(int32_t number) { Qor::PutItem(Array(), 0, PageObject(number)); }

void DestinationImpl::Write(DestinationPlace const& place) {
  auto const same = [](QorObj item) { return item; };
  QorObj const made = NewArray(place);
  ScopeGuard const destroy([&] { Qor::Destroy(made); });
  VectorToQorArray(QorArrayToVector(made, same), Array(), [](QorDoc, QorObj item) { return item; });
}

WString Destination::GetFitType() const { return AtomToWString(GetPlace().fit); }

void Destination::SetFitType(WString const& fit) {
  DestinationPlace place = GetPlace();
  place.fit = MakeAtom(fit);
  implementation_->Write(place);
}

CRect Destination::GetDestRect() const {
  DestinationPlace const place = GetPlace();
  CRect rect;
  rect.SetLeft(FromFixed(place.left));
  rect.SetTop(FromFixed(place.top));
  rect.SetRight(FromFixed(place.right));
  rect.SetBottom(FromFixed(place.bottom));
  return rect;
}

void Destination::SetDestRect(CRect const& rect) {
  DestinationPlace place = GetPlace();
  SetSides(place, rect);
  implementation_->Write(place);
}

double Destination::GetZoom() const { return FromFixed(GetPlace().zoom); }

void Destination::SetZoom(double zoom) {
  DestinationPlace place = GetPlace();
  place.zoom = BrioSupport::DoubleToFixed(zoom);
  implementation_->Write(place);
}

bool Destination::SameTypeEquals(Destination const& other) const {
  return this == &other || Qor::AreEqual(GetArray(), other.GetArray());
}

WString Destination::ToString() const {
  auto const text = [](double value) { return value == kNotGiven ? u"NullValue" : NumberToWString(value); };
  CRect const rect = GetDestRect();
  return u"[ Page=" + StringToWString(std::to_string(GetPageNumber())) + u", Fit=" + GetFitType() +
         u", DestRect=[ left=" + text(rect.GetLeft()) + u", bottom=" + text(rect.GetBottom()) + u", right=" +
         text(rect.GetRight()) + u", top=" + text(rect.GetTop()) + u" ], Zoom=" + text(GetZoom()) + u" ]";
}

// ---- In the same document -------------------------------------------------------------------------------------------

namespace {

class ViewDestinationImpl : public DestinationImpl {
 public:
  using DestinationImpl::DestinationImpl;

  DestinationPlace Read() const override { return ReadViewDestination({Array()}); }

 private:
  bool Valid() const override { return RARuziv::IsViewDestinationValid({Array()}); }
  QorObj PageObject(int32_t number) const override {
    return RARuziv::GetPageObject(AcquirePage(CoreDocumentOf(Array()), number).Get());
  }
  QorObj NewArray(DestinationPlace const& place) const override {
    return NewViewDestination(CoreDocumentOf(Array()), place);
  }
};

}  // namespace

DestinationPlace ReadViewDestination(CoreViewDestination destination) {
  DestinationPlace place;
  RARuziv::GetViewDestination(destination, &place.page, &place.fit, &place, &place.zoom);
  return place;
}

CoreViewDestination NewViewDestination(CoreDoc document, DestinationPlace const& place) {
  CorePageHolder const page = AcquirePage(document, place.page);
  return RARuziv::CreateViewDestination(document, page.Get(), place.fit, &place, place.zoom, 0);
}

CViewDestination::CViewDestination(CDocument const& document, int32_t page, WString const& fit, CRect const& rect,
                                   double zoom)
    : CViewDestination(document, NewViewDestination(document.GetCoreDocument(), PlaceOf(page, fit, rect, zoom))) {}

CViewDestination::CViewDestination(Container const& owner, CoreViewDestination destination)
    : Destination(Disposable::New<ViewDestinationImpl>(owner, destination)) {}

CPDFArray CViewDestination::GetPDFArray() const { return {GetOwner(), GetArray()}; }

std::unique_ptr<CViewDestination> MakeViewDestination(Container const& owner, QorObj destination, CoreDoc document) {
  auto const hasNoPage = [](QorObj place) {  // a copy may have come in place of the one that has gone
    return Qor::TypeOf(place) == ObjectType::Array && Qor::TypeOf(Qor::GetItem(place, 0)) == ObjectType::Null &&
           !RARuziv::IsViewDestinationValid(CoreViewDestination{place});
  };
  if (hasNoPage(destination)) return nullptr;
  CoreViewDestination const found = RARuziv::ResolveDestination(destination, document);
  if (hasNoPage(found)) return nullptr;  // its name is left
  if (!RARuziv::IsViewDestinationValid(found)) {
    throw Coded<std::runtime_error>(EngineError::BadObject, "View destination does not exist in this document");
  }
  return std::make_unique<CViewDestination>(owner, found);
}

// ---- In another file ------------------------------------------------------------------------------------------------

namespace {

// The numbers behind each fit type, in their order.
struct FitNumbers {
  char const* fit;
  Fixed DestinationPlace::*numbers[4];
};
using Place = DestinationPlace;
constexpr FitNumbers kFitNumbers[] = {
    {FitType::XYZ, {&Place::left, &Place::top, &Place::zoom}},
    {FitType::Fit, {}},
    {FitType::FitH, {&Place::top}},
    {FitType::FitV, {&Place::left}},
    {FitType::FitR, {&Place::left, &Place::bottom, &Place::right, &Place::top}},
    {FitType::FitB, {}},
    {FitType::FitBH, {&Place::top}},
    {FitType::FitBV, {&Place::left}},
};

// Calls the function for each number of the fit type with its index in the array. False for an unknown type.
template <class Function>
bool ForNumbers(Atom fit, Function function) {
  for (FitNumbers const& type : kFitNumbers) {
    if (Core::MakeAtom(type.fit) != fit) continue;
    int32_t index = 2;
    for (auto const number : type.numbers) {
      if (number) function(number, index++);
    }
    return true;
  }
  return false;
}

QorObj NewRemoteArray(QorDoc store, Place const& place) {
  QorObj const array = Qor::NewArray(store, true, 5);
  ScopeGuard destroy([&] { Qor::Destroy(array); });
  Qor::PutItem(array, 0, Qor::NewInteger({}, false, place.page));
  Qor::PutItem(array, 1, Qor::NewNameFromAtom({}, false, place.fit));
  bool const isKnown = ForNumbers(place.fit, [&](auto number, int32_t index) {
    Fixed const value = place.*number;
    bool const isWhole = value.raw % 0x10000 == 0 && number != &Place::zoom;
    Qor::PutItem(array, index,
                 value == kFixedNotGiven ? QorObj()
                 : isWhole               ? Qor::NewInteger({}, false, value.raw / 0x10000)
                                         : Qor::NewFixed({}, false, value));
  });
  if (!isKnown) Core::Raise(EngineError::BadDestination);
  destroy.Dismiss();
  return array;
}

class RemoteDestinationImpl : public DestinationImpl {
 public:
  using DestinationImpl::DestinationImpl;

  // Numbers that the fit type does not use are 0.
  DestinationPlace Read() const override {
    DestinationPlace place;
    place.page = Qor::GetInteger(Qor::GetItem(Array(), 0));
    place.fit = Qor::GetNameAtom(Qor::GetItem(Array(), 1));
    ForNumbers(place.fit, [&](auto number, int32_t index) {
      QorObj const item = Qor::GetItem(Array(), index);
      place.*number = Qor::TypeOf(item) == ObjectType::Null ? kFixedNotGiven : Qor::GetFixed(item);
    });
    return place;
  }

 private:
  bool Valid() const override { return Qor::TypeOf(Array()) == ObjectType::Array; }
  QorObj PageObject(int32_t number) const override { return Qor::NewInteger({}, false, number); }
  QorObj NewArray(DestinationPlace const& place) const override {
    return NewRemoteArray(Qor::GetStore(Array()), place);
  }
};

QorObj CheckedArray(QorObj object) {
  if (Qor::TypeOf(object) != ObjectType::Array) Core::Raise(EngineError::BadObject);
  return object;
}

}  // namespace

CRemoteDestination::CRemoteDestination(CDocument const& document, int32_t page, WString const& fit, CRect const& rect,
                                       double zoom)
    : CRemoteDestination(document, NewRemoteArray(RARuziv::GetObjectStore(document.GetCoreDocument()),
                                                  PlaceOf(page, fit, rect, zoom))) {}

CRemoteDestination::CRemoteDestination(Container const& owner, QorObj array)
    : Destination(Disposable::New<RemoteDestinationImpl>(owner, CheckedArray(array))) {}

std::unique_ptr<CPDFObject> CRemoteDestination::GetPDFObject() const { return MakePDFObject(GetOwner(), GetArray()); }
