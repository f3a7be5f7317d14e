// Images made anew from the samples of others: in another size, with another filter. All else stays: the masks, and
// what the dictionary says of the picture.
//
//   CoreFilterListRecord filters = …;  // "FlateDecode"
//   Remaking half;
//   half.step = {2, 2};
//   CoreReference<CoreElement> const small = RemakeImage(image, half, filters);
#pragma once

#include <vector>

#include "engine/api/brio_support.h"
#include "engine/api/zuridid_write.h"
#include "framework/core_reference.h"

struct Remaking {
  // Pixels of the source from one pixel of the result to the next; that on which they fall is taken. Raises when none
  // is left.
  struct Step {
    double x = 1, y = 1;
  } step;
  bool hasBytes = false;  // 8 bits for each sample, whatever they were
  bool isLossy = false;   // the filter changes samples, so that a colour key would not find them any more
};

// In the store of the image, or in that of the library's temporary document for an inline one.
CoreReference<CoreElement> RemakeImage(CoreElement image, Remaking const& remaking,
                                       CoreFilterListRecord const& filters);

// Samples of an image, one after the other from its top. Raises when they cannot be read.
class SampleStream {
 public:
  explicit SampleStream(CoreElement image);
  CoreStream Get() const { return stream_.Get(); }
  size_t Read(uint8_t* buffer, size_t count) const;  // fewer only at the end

 private:
  CoreHolder<BrioSupport::CloseStream> stream_;
};

// All of them, which are `size` bytes. Takes memory as they arrive, since a few bytes may claim to be a huge image.
std::vector<uint8_t> ReadSamples(CoreElement image, uint64_t size);
