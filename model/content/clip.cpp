/*
 * Hands out a clip's elements as typed objects with their own reference.
 */
#include "content/clip.h"

std::unique_ptr<CElement> CClip::GetElement(int32_t index) const {
  CoreElement const element = ZURIdidRead::GetClipElement(GetPDEClip(), index);
  return element ? MakeElement(AddCoreReference(element)) : nullptr;
}
