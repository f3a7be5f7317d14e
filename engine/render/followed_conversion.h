// A conversion whose results become something else, such as one of their channels.
//
//   Follow(std::move(conversion), 1, [](auto const* from, auto* to, size_t count) { … });
#pragma once

#include <algorithm>
#include <memory>
#include <utility>

#include "engine/color/color_conversion.h"
#include "engine/render/pixels.h"

template <class Then>
class FollowedConversion : public ConversionBy<FollowedConversion<Then>> {
 public:
  FollowedConversion(Conversion first, int outputs, Then then)
      : ConversionBy<FollowedConversion>(first->Inputs(), outputs), first_(std::move(first)), then_(std::move(then)) {}

  template <class Number>
  void Run(Number const* colors, Number* results, size_t count) const {
    constexpr size_t kBlock = 64;
    Number between[kBlock * PixelKind::kMostChannels];
    for (size_t done = 0; done < count; done += kBlock) {
      size_t const part = std::min(kBlock, count - done);
      first_->Convert(colors + done * this->Inputs(), between, part);
      then_(between, results + done * this->Outputs(), part);
    }
  }

 private:
  Conversion const first_;
  Then const then_;
};

// `then` takes numbers of every kind, and how many colors they are.
template <class Then>
Conversion Follow(Conversion first, int outputs, Then then) {
  return std::make_shared<FollowedConversion<Then>>(std::move(first), outputs, std::move(then));
}
