// ICC color profiles and conversions between them. Only icc.cpp knows the library that does the work.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "engine/api/codes_color.h"
#include "engine/base/mapping.h"
#include "engine/base/once.h"
#include "engine/color/color_grid.h"

class IccProfile;

// Equal bytes are the same profile on every thread, as long as somebody has it.
using Profile = std::shared_ptr<IccProfile const>;
Profile OpenProfile(KeptBytes bytes);  // throws BadArgument for what is no profile

// Never changes, so that threads may share one.
class IccProfile {
 public:
  ~IccProfile();
  IccProfile(IccProfile const&) = delete;
  IccProfile& operator=(IccProfile const&) = delete;

  uint32_t ColorSpace() const;      // ICC signature of its colors: "GRAY", "RGB ", "CMYK", "Lab " …
  int Components() const;           // of its colors
  std::string Description() const;  // UTF-8
  std::string_view Bytes() const { return bytes_.view; }

 private:
  friend class IccTransform;
  friend Profile OpenProfile(KeptBytes bytes);
  explicit IccProfile(KeptBytes bytes);

  bool IsSrgb() const;  // with that curve, to be exact
  void* AsDestination() const;
  // The light of the darkest color that is printed, as part of the white's; none when only the library can tell.
  std::optional<double> LightOfBlack() const;

  KeptBytes const bytes_;
  void* const profile_;
  mutable Once looked_, madeFormulas_;
  mutable bool isSrgb_ = false;
  mutable void* withFormulas_ = nullptr;  // the same colors, sooner; null where there is no need
};

// Profiles of the spaces that PDF describes by numbers, relative to their white. Throw BadArgument for numbers that
// describe none.
Profile GrayProfile(double gamma);
Profile RgbProfile(std::array<double, 3> const& white, std::array<double, 3> const& gamma,
                   std::array<double, 9> const& matrix);
Profile LabProfile();

// The same colors for programs that know version 2 alone; null for a damaged one, and for one of Lab.
Profile OlderProfile(Profile const& profile);

// The very same colors to look at, in far fewer bytes: what leads back to inks is coarser. The profile itself where
// that cannot be.
Profile ProfileForViewing(Profile const& profile);

// Whether the same numbers are the same colors in both, as in a profile and the one for viewing that was made of it.
bool MeanSameColors(Profile const& a, Profile const& b);

// Never changes either. Components go from 0 to 1, or from 0 to the highest byte or word; in CMYK, 0 is no ink. Of Lab,
// numbers are L, a and b themselves; bytes and words go from 0 to 100 for L and from -128 for the others, each of whose
// steps is 1 in bytes and 1/257 in words.
class IccTransform {
 public:
  // Making one may take some milliseconds, so that the last ones are kept for all threads. Throws BadArgument when the
  // profiles lack what it takes.
  static std::shared_ptr<IccTransform const> Between(Profile const& source, Profile const& destination,
                                                     RenderIntent intent, bool blackPointCompensation);
  ~IccTransform();
  IccTransform(IccTransform const&) = delete;
  IccTransform& operator=(IccTransform const&) = delete;

  Profile const& Source() const { return source_; }
  Profile const& Destination() const { return destination_; }

  void Convert(double const* colors, double* results, size_t count) const;

  // Converts pictures: some results may be off by a step or two, where that is much faster.
  void Convert(uint8_t const* colors, uint8_t* results, size_t count) const;
  void Convert(uint16_t const* colors, uint16_t* results, size_t count) const;
  void ConvertExactly(uint8_t const* colors, uint8_t* results, size_t count) const;

 private:
  enum Kind : uint8_t { Doubles, Bytes, Words, ExactBytes, kKinds };

  IccTransform(Profile source, Profile destination, RenderIntent intent, bool blackPointCompensation);
  void* Get(Kind kind) const;
  template <class Sample>
  void ConvertSamples(Kind kind, Sample const* colors, Sample* results, size_t count) const;

  Profile const source_, destination_;
  RenderIntent const intent_;
  bool const blackPointCompensation_;
  bool const isIdentity_;
  std::unique_ptr<ColorGrid const> grid_;  // where the library would make a table of all colors first
  mutable std::mutex mutex_;
  mutable std::array<std::atomic<void*>, kKinds> transforms_{};  // made when they are first needed
};
