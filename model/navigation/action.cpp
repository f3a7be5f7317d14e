#include "navigation/action.h"

#include "document/document.h"
#include "framework/core_text.h"
#include "framework/library.h"

// ---- Every action ---------------------------------------------------------------------------------------------------

namespace {

template <class T>
std::unique_ptr<CAction> Make(Container const& owner, CoreAction action) {
  return std::make_unique<T>(owner, action);
}

constexpr struct {
  char const* subtype;
  std::unique_ptr<CAction> (*make)(Container const& owner, CoreAction action);
} kKinds[] = {
    {ActionSubtype::URI, Make<CURIAction>},
    {ActionSubtype::GoTo, Make<CGoToAction>},
    {ActionSubtype::Launch, Make<CLaunchAction>},
    {ActionSubtype::GoToR, Make<CRemoteGoToAction>},
};

}  // namespace

std::unique_ptr<CAction> MakeAction(Container const& owner, CoreAction action) {
  if (!RARuziv::IsActionValid(action)) return nullptr;
  std::string const subtype = Core::GetAtomText(RARuziv::GetActionSubtype(action));
  for (auto const& kind : kKinds) {
    if (subtype == kind.subtype) return kind.make(owner, action);
  }
  return Make<CAction>(owner, action);
}

CAction::CAction(CDocument const& document, WString const& subtype)
    : CAction(document, RARuziv::CreateAction(document.GetCoreDocument(), MakeAtom(subtype))) {}

WString CAction::GetSubtype() const { return AtomToWString(RARuziv::GetActionSubtype(GetCoreAction())); }

CPDFDict CAction::GetPDFDict() const { return {implementation_->Owner(), Dictionary()}; }

bool CAction::SameTypeEquals(CAction const& other) const {
  return this == &other || RARuziv::IsSameAction(GetCoreAction(), other.GetCoreAction());
}

WString CAction::ToString() const { return u"[ Type=" + GetSubtype() + u" ]"; }

// ---- Within the document --------------------------------------------------------------------------------------------

CGoToAction::CGoToAction(CViewDestination const& destination)
    : CAction(destination.GetOwner(), [&] {
        CoreDoc const document = CoreDocumentOf(destination.GetArray());
        return RARuziv::CreateGoToAction(document, destination.GetCoreViewDestination(), document);
      }()) {}

std::unique_ptr<CViewDestination> CGoToAction::GetDestination() const {
  return MakeViewDestination(implementation_->Owner(), RARuziv::GetActionDestination(GetCoreAction()),
                             CoreDocumentOf(Dictionary()));
}

void CGoToAction::SetDestination(CViewDestination const* destination) {
  CoreDoc const document = CoreDocumentOf(Dictionary());
  QorObj place;
  if (destination) {
    auto const placeHere = RARuziv::ResolveDestination(destination->GetArray(), document);
    place = NewViewDestination(document, ReadViewDestination(placeHere));
  }
  Qor::PutByKey(Dictionary(), "D", place);
  CoreBookmark const bookmark = implementation_->bookmark;
  if (Qor::HasKey(bookmark, "Dest")) RARuziv::SetBookmarkAction(bookmark, GetCoreAction());
}

// ---- To the net -----------------------------------------------------------------------------------------------------

CURIAction::CURIAction(std::string const& uri, bool isMap)
    : CAction(CurrentLibrary(), RARuziv::CreateAction(GetLibraryTempDocument(), Core::MakeAtom(ActionSubtype::URI))) {
  Qor::PutByKey(Dictionary(), "Type", Qor::NewName({}, false, "Action"));
  SetURI(uri);
  SetIsMap(isMap);
}

std::string CURIAction::GetURI() const {
  int32_t length = 0;
  char const* const bytes = Qor::GetStringBytes(Qor::GetByKey(Dictionary(), "URI"), &length);
  return {bytes, size_t(length)};
}

void CURIAction::SetURI(std::string const& uri) {
  Qor::PutByKey(Dictionary(), "URI", Qor::NewString({}, false, uri.data(), int32_t(uri.size())));
}

bool CURIAction::GetIsMap() const { return Qor::GetBoolean(Qor::GetByKey(Dictionary(), "IsMap")); }

void CURIAction::SetIsMap(bool isMap) { Qor::PutByKey(Dictionary(), "IsMap", Qor::NewBoolean({}, false, isMap)); }

// ---- To another file ------------------------------------------------------------------------------------------------

std::unique_ptr<CFileSpecification> CFileAction::GetFileSpecification() const {
  CoreFileSpecification const file = RARuziv::GetActionFile(GetCoreAction());
  if (Qor::TypeOf(file) == ObjectType::Null) return nullptr;
  return std::make_unique<CFileSpecification>(implementation_->Owner(), file);
}

void CFileAction::SetFileSpecification(CFileSpecification const& file) {
  Qor::PutByKey(Dictionary(), "F", file.GetCoreFileSpecification());
}

bool CFileAction::NewWindow(char const* kind) const {
  QorObj const value = Qor::GetByKey(Dictionary(), "NewWindow");
  if (Qor::TypeOf(value) == ObjectType::Null) {
    throw Coded<InternalError>(EngineError::BadObject,
                               std::string("The NewWindow flag is not set on this ") + kind + "!");
  }
  return Qor::GetBoolean(value);
}

void CFileAction::SetNewWindow(bool newWindow) {
  Qor::PutByKey(Dictionary(), "NewWindow", Qor::NewBoolean({}, false, newWindow));
}

namespace {

CoreAction NewFileAction(QorObj place, char const* subtype, CFileSpecification const& file) {
  return RARuziv::CreateFileAction(CoreDocumentOf(place), Core::MakeAtom(subtype), file.GetCoreFileSpecification());
}

}  // namespace

CLaunchAction::CLaunchAction(CFileSpecification const& file)
    : CFileAction(file.GetOwner(), NewFileAction(file.GetCoreFileSpecification(), ActionSubtype::Launch, file)) {}

CRemoteGoToAction::CRemoteGoToAction(CFileSpecification const& file, CRemoteDestination const& destination)
    : CFileAction(destination.GetOwner(), NewFileAction(destination.GetArray(), ActionSubtype::GoToR, file)) {
  SetRemoteDestination(destination);
}

std::unique_ptr<CRemoteDestination> CRemoteGoToAction::GetRemoteDestination() const {
  QorObj const destination = Qor::GetByKey(Dictionary(), "D");
  if (Qor::TypeOf(destination) == ObjectType::Null) return nullptr;
  return std::make_unique<CRemoteDestination>(implementation_->Owner(), destination);
}

void CRemoteGoToAction::SetRemoteDestination(CRemoteDestination const& destination) {
  Qor::PutByKey(Dictionary(), "D", destination.GetArray());
}
