// The area in which an element is painted: what all of the clip's paths and texts cover.
//
//   CClip clip;
//   clip.AddElement(circle);
//   image.SetClip(&clip);
#pragma once

#include "content/element.h"
#include "engine/api/zuridid_write.h"

using CClipImpl = CoreReferenceImpl<CoreClip>;

class CClip : public HasImplementation<CClipImpl> {
 public:
  CClip() : CClip(CoreReference<CoreClip>(ZURIdidWrite::CreateClip())) {}  // empty
  explicit CClip(CoreReference<CoreClip> clip) : HasImplementation(CurrentLibrary(), std::move(clip)) {}

  int32_t NumElements() const { return ZURIdidRead::GetClipElementCount(GetPDEClip()); }
  std::unique_ptr<CElement> GetElement(int32_t index) const;  // null outside the list

  // Inserts an element at that position.
  void AddElement(CElement const& element, int32_t index = 0) {
    int32_t const after = index == INT32_MIN ? index : index - 1;
    ZURIdidWrite::InsertClipElement(GetPDEClip(), after, element.GetPDEElement());
  }
  void RemoveElements(int32_t index, int32_t count = 1) {
    ZURIdidWrite::RemoveClipElements(GetPDEClip(), index, count);
  }

  CClip Clone() const { return CClip(CoreReference<CoreClip>(ZURIdidWrite::CloneClip(GetPDEClip()))); }
  WString ToString() const { return {}; }

  CoreClip GetPDEClip() const { return implementation_->Get(); }
};
