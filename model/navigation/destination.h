// Places to which actions lead: a page, how it is fitted into the window, and the numbers that this takes. Each is an
// array in a document; a change shows wherever that is used. Changing one thing leaves the others as they are.
//
//   CViewDestination destination(document, 0, u"XYZ", CRect(72, 700, 72, 700), 1.5);
//   destination.SetFitType(u"FitH");  // 700 is on top
#pragma once

#include <memory>

#include "engine/api/raruziv_navigation.h"
#include "framework/geometry.h"
#include "framework/handles.h"

class CDocument;
class CPDFArray;
class CPDFObject;

// What is not given, or not used by the fit type, may be kFixedNotGiven.
struct DestinationPlace : FixedRect {
  Fixed zoom;
  int32_t page = 0;
  Atom fit{};  // a FitType
};

class DestinationImpl : public Disposable {
 public:
  DestinationImpl(Container const& owner, QorObj array) : Disposable(owner), array_(array) {}

  QorObj Array() const { return array_.Get(); }
  virtual DestinationPlace Read() const = 0;
  void Write(DestinationPlace const& place);
  void SetPage(int32_t number);

 private:
  void Release() override { array_.Release(); }
  virtual QorObj PageObject(int32_t number) const = 0;
  virtual QorObj NewArray(DestinationPlace const& place) const = 0;

  HeldHandle<QorObj> array_;
};

// What both kinds have in common.
class Destination : public HasImplementation<DestinationImpl> {
 public:
  int32_t GetPageNumber() const { return implementation_->Read().page; }  // from 0
  void SetPageNumber(int32_t number) { implementation_->SetPage(number); }

  WString GetFitType() const;  // a FitType
  void SetFitType(WString const& fit);

  // The sides that the fit type uses count, rounded to whole points. One that is not given is negative infinity: the
  // viewer leaves the place as it is there. The same goes for the zoom, where 1 is 100 %.
  CRect GetDestRect() const;
  void SetDestRect(CRect const& rect);
  double GetZoom() const;
  void SetZoom(double zoom);

  bool SameTypeEquals(Destination const& other) const;  // whether both are the same array
  WString ToString() const;

  QorObj GetArray() const { return implementation_->Array(); }
  DestinationPlace GetPlace() const { return implementation_->Read(); }
  Container GetOwner() const { return implementation_->Owner(); }

 protected:
  using HasImplementation::HasImplementation;
};

// A place in the same document. On a turned page, the top and left sides that count are those that are seen.
class CViewDestination : public Destination {
 public:
  CViewDestination(CDocument const& document, int32_t page, WString const& fit, CRect const& rect, double zoom);
  CViewDestination(Container const& owner, CoreViewDestination destination);

  CPDFArray GetPDFArray() const;
  CoreViewDestination GetCoreViewDestination() const { return {GetArray()}; }
};

// Makes the destination of an action or a link: an array, or the name of one. Null for an array without a page; throws
// std::runtime_error when the document has no such destination.
std::unique_ptr<CViewDestination> MakeViewDestination(Container const& owner, QorObj destination, CoreDoc document);

// A new array in the document, to the page of that number; and what one says.
CoreViewDestination NewViewDestination(CoreDoc document, DestinationPlace const& place);
DestinationPlace ReadViewDestination(CoreViewDestination destination);

// A place in another file, whose pages nobody checks.
class CRemoteDestination : public Destination {
 public:
  CRemoteDestination(CDocument const& document, int32_t page, WString const& fit, CRect const& rect, double zoom);
  CRemoteDestination(Container const& owner, QorObj array);  // raises BadObject for anything else, such as a name

  std::unique_ptr<CPDFObject> GetPDFObject() const;
};
