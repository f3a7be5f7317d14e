// An area of a page that does something when it is clicked.
//
//   CLinkAnnotation link(page, {72, 72, 144, 90});
//   CURIAction const action("https://example.org", false);
//   link.SetAction(&action);
#pragma once

#include "annotations/annotation.h"

class CAction;
class CViewDestination;

class CLinkAnnotation : public BorderedAnnotation {
 public:
  using BorderedAnnotation::BorderedAnnotation;
  CLinkAnnotation(CPage const& page, CRect const& rect, int32_t index = AnnotationPosition::Last);

  // A link has one of these two at most: setting one removes the other. Null for none, and to remove it.
  std::unique_ptr<CAction> GetAction() const;
  void SetAction(CAction const* action);
  std::unique_ptr<CViewDestination> GetDestination() const;
  void SetDestination(CViewDestination const* destination);

  LinkHighlightMode GetHighlight() const;
  void SetHighlight(LinkHighlightMode mode);  // ignores what is none

  // Adds a copy to a page of any document, in the same place or with its lower left corner at the point. In another
  // document it leads to no page any more.
  std::unique_ptr<CLinkAnnotation> CopyTo(CPage const& page) const { return CopyTo(page, nullptr); }
  std::unique_ptr<CLinkAnnotation> CopyTo(CPage const& page, CPoint const& point) const { return CopyTo(page, &point); }

  std::unique_ptr<CForm> GenerateAppearance() const override;

 private:
  std::unique_ptr<CLinkAnnotation> CopyTo(CPage const& page, CPoint const* point) const;
  FeatureLevels const* OwnLevels() const override;
};
