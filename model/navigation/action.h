// What happens when somebody follows a link or a bookmark.
//
//   CURIAction const action("https://example.org", false);
//   bookmark.SetAction(&action);
#pragma once

#include <memory>
#include <string>

#include "engine/api/raruziv_navigation.h"
#include "framework/handles.h"
#include "navigation/destination.h"
#include "navigation/file_specification.h"

class CPDFDict;

class CActionImpl : public CoreHandleImpl<CoreAction, RARuziv::IsActionValid> {
 public:
  using CoreHandleImpl::CoreHandleImpl;

  // Has a mere destination, for which the action was made. It gets the action once that leads elsewhere.
  CoreBookmark bookmark;
};

class CAction : public HasImplementation<CActionImpl> {
 public:
  CAction(CDocument const& document, WString const& subtype);  // with no more than its subtype, and attached to nothing
  CAction(Container const& owner, CoreAction action) : HasImplementation(owner, action) {}
  CAction(CAction const&) = default;
  virtual ~CAction() = default;

  WString GetSubtype() const;  // ActionSubtype has those with a class of their own
  CPDFDict GetPDFDict() const;
  bool SameTypeEquals(CAction const& other) const;
  WString ToString() const;

  CoreAction GetCoreAction() const { return implementation_->Get(); }
  void StandFor(CoreBookmark bookmark) { implementation_->bookmark = bookmark; }

 protected:
  QorObj Dictionary() const { return RARuziv::GetActionObject(GetCoreAction()); }
};

// Makes an object of the class of the action's subtype; null for what is no action.
std::unique_ptr<CAction> MakeAction(Container const& owner, CoreAction action);

// Goes to a place in the same document.
class CGoToAction : public CAction {
 public:
  using CAction::CAction;
  explicit CGoToAction(CViewDestination const& destination);

  std::unique_ptr<CViewDestination> GetDestination() const;  // as MakeViewDestination

  // Stores a copy. One of another document leads to the page that was copied from there; where none ever was, to the
  // page of the same number. Null removes it.
  void SetDestination(CViewDestination const* destination);
};

class CURIAction : public CAction {
 public:
  using CAction::CAction;
  CURIAction(std::string const& uri, bool isMap);  // belongs to no document until something takes it

  std::string GetURI() const;
  void SetURI(std::string const& uri);
  bool GetIsMap() const;  // whether the viewer adds the place of the click
  void SetIsMap(bool isMap);
};

// Leads to another file.
class CFileAction : public CAction {
 public:
  std::unique_ptr<CFileSpecification> GetFileSpecification() const;  // null when there is none
  void SetFileSpecification(CFileSpecification const& file);

  void SetNewWindow(bool newWindow);

 protected:
  using CAction::CAction;
  bool NewWindow(char const* kind) const;
};

class CLaunchAction : public CFileAction {
 public:
  using CFileAction::CFileAction;
  explicit CLaunchAction(CFileSpecification const& file);

  bool GetNewWindow() const { return NewWindow("LaunchAction"); }  // throws when the action does not say
};

class CRemoteGoToAction : public CFileAction {
 public:
  using CFileAction::CFileAction;
  CRemoteGoToAction(CFileSpecification const& file, CRemoteDestination const& destination);

  bool GetNewWindow() const { return NewWindow("RemoteGoToAction"); }  // throws when the action does not say

  std::unique_ptr<CRemoteDestination> GetRemoteDestination() const;  // null when there is none
  void SetRemoteDestination(CRemoteDestination const& destination);
};
