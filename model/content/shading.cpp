/*
 * Finds the color space of a shading by reading the ColorSpace entry of the engine's object, from
 * the dictionary itself or from that of a stream; other objects and a lacking entry throw.
 */
#include "content/shading.h"

std::unique_ptr<CColorSpace> CShading::GetColorSpace() const {
  QorObj shading;
  ZURIdidRead::GetShadingObject(GetPDEElement(), &shading);
  // Those of meshes are streams.
  if (Qor::TypeOf(shading) == ObjectType::Stream) shading = Qor::GetStreamDictionary(shading);
  if (Qor::TypeOf(shading) != ObjectType::Dictionary)
    throw Coded<InternalError>(EngineError::BadObject, "Shading object is invalid.");
  QorObj const space = Qor::GetByKey(shading, "ColorSpace");
  if (Qor::TypeOf(space) == ObjectType::Null) {
    throw Coded<InternalError>(EngineError::BadObject, "Shading object is invalid because it has no ColorSpace.");
  }
  return MakeColorSpaceFromQorObj(space);
}
