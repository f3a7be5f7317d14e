// ICC colour profiles and conversions between them. Only icc.cpp knows the library that does the work.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "engine/api/codes.h"

// Never changes, so that threads may share one.
class IccProfile {
 public:
  explicit IccProfile(std::string bytes);  // throws BadArgument for what is no profile
  ~IccProfile();
  IccProfile(IccProfile const&) = delete;
  IccProfile& operator=(IccProfile const&) = delete;

  uint32_t ColorSpace() const;      // ICC signature of its colours: "GRAY", "RGB ", "CMYK", "Lab " …
  std::string Description() const;  // UTF-8
  std::string const& Bytes() const { return bytes_; }

 private:
  friend class IccTransform;

  std::string const bytes_;
  void* const profile_;
};

using Profile = std::shared_ptr<IccProfile const>;

// Converts colours of one byte per component; in CMYK, 0 is no ink.
class IccTransform {
 public:
  // Throws BadArgument when the profiles lack what it takes, or are of another family than ColorFormat names.
  IccTransform(Profile source, Profile destination, RenderIntent intent);
  ~IccTransform();
  IccTransform(IccTransform const&) = delete;
  IccTransform& operator=(IccTransform const&) = delete;

  ColorFormat SourceFormat() const;
  ColorFormat DestinationFormat() const;
  void Convert(void const* source, void* destination, size_t count);

 private:
  void* Create(uint32_t flags) const;

  Profile const source_, destination_;
  RenderIntent const intent_;
  void* transform_;
  size_t converted_ = 0;
  bool optimized_ = false;
};

// The format of a family, by its own code or by the ICC signature. Throws BadArgument for any other family.
ColorFormat FormatOf(uint32_t signature);
