// The groups of a document that are shown: as its pages are seen now, or as a caller wants them drawn. The file itself
// keeps that in its configurations.
#pragma once

#include <memory>

#include "framework/scope_guard.h"
#include "optionalcontent/group.h"

using CoreContextHolder = CoreHolder<RARuziv::DestroyContext>;

class COptionalContentContextImpl : public Disposable {
 public:
  COptionalContentContextImpl(Container const& owner, CoreOCContext context) : Disposable(owner), context_(context) {}
  COptionalContentContextImpl(Container const& owner, CoreContextHolder context)
      : Disposable(owner), context_(context.Get()), own_(std::move(context)) {}

  CoreOCContext Get() const { return context_; }

 private:
  void Release() override {
    own_ = {};
    context_ = {};
  }

  CoreOCContext context_;
  CoreContextHolder own_;  // the same, or null when it is the document's
};

class COptionalContentContext : public HasImplementation<COptionalContentContextImpl> {
 public:
  explicit COptionalContentContext(CDocument const& document);  // a new one, with what the file shows at first
  COptionalContentContext(Container const& owner, CoreOCContext context) : HasImplementation(owner, context) {}

  COptionalContentContext Clone() const;  // ends with this one

  bool GetStateOfOCG(COptionalContentGroup const& group) const {
    return RARuziv::GetGroupState(group.GetCoreOCG(), GetCoreOCContext());
  }
  void SetStateOfOCG(COptionalContentGroup const& group, bool on) {
    RARuziv::SetGroupState(group.GetCoreOCG(), GetCoreOCContext(), on);
  }

  // The states of many groups, in their order.
  std::vector<bool> GetOCGStates(std::vector<COptionalContentGroup> const& groups) const;
  void SetOCGStates(std::vector<COptionalContentGroup> const& groups, std::vector<bool> const& states);

  // Whether the states count at all.
  DrawOptionalContent GetDrawOptionalContent() const { return RARuziv::GetDrawMode(GetCoreOCContext()); }
  void SetDrawOptionalContent(DrawOptionalContent mode) { RARuziv::SetDrawMode(GetCoreOCContext(), mode); }

  bool SameTypeEquals(COptionalContentContext const& other) const;
  WString ToString() const;

  CoreOCContext GetCoreOCContext() const { return implementation_->Get(); }

 private:
  COptionalContentContext(Container const& owner, CoreContextHolder context)
      : HasImplementation(owner, std::move(context)) {}
};
