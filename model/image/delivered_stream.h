// A stream of the engine over what an object delivers while the stream is read.
//
//   uint32_t Rows::Read(uint8_t* buffer, uint32_t count);  // answers how many bytes it was; 0 is the end
//   DeliveredStream const stream = OpenDeliveredStream(rows);
#pragma once

#include "engine/api/brio_support.h"
#include "framework/scope_guard.h"

using DeliveredStream = CoreHolder<BrioSupport::CloseStream>;

// The source must outlive the stream.
template <class Source>
DeliveredStream OpenDeliveredStream(Source& source) {
  CoreReaderRecord procedures;
  procedures.read = [](void* buffer, uint32_t count, void* data) {
    return static_cast<Source*>(data)->Read(static_cast<uint8_t*>(buffer), count);
  };
  procedures.release = [](void*) {};
  return DeliveredStream(BrioSupport::OpenReaderStream(&procedures, &source));
}
