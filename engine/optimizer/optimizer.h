// Copies of documents that are smaller, look the same, and have lost nothing that anybody can see, search, click or
// fill in.
//
//   OptimizerSettings settings;
//   settings.Set(OptimizerOption::Linearize, true);
//   std::unique_ptr<File> const file = Optimize(document, settings, [](double share) { … });
//
// Each kind of saving has a file of its own beside this one. All of them work on a copy of the document.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>

#include "engine/api/codes_images.h"
#include "engine/api/codes_services.h"
#include "engine/document/document.h"

struct OptimizerSettings {
  struct Pictures {
    int16_t maxResolution, resampleTo;  // pixels per inch
    ImageCompression recompression;
    ImageQuality quality;
  };
  std::array<Pictures, 3> pictures{{{225, 150, ImageCompression::DCT, ImageQuality::High},
                                    {225, 150, ImageCompression::DCT, ImageQuality::High},
                                    {450, 300, ImageCompression::CCITTG4, ImageQuality::High}}};
  std::array<bool, 8> options{true, true, true, true, true, false, false, false};

  Pictures const& For(OptimizerImageKind kind) const { return pictures[static_cast<size_t>(kind)]; }
  bool Has(OptimizerOption option) const { return options[static_cast<size_t>(option)]; }
  void Set(OptimizerOption option, bool on) { options[static_cast<size_t>(option)] = on; }
};

// `progress` hears of the share that is done, and throws to cancel.
std::unique_ptr<File> Optimize(Document& document, OptimizerSettings const& settings,
                               std::function<void(double share)> const& progress);
