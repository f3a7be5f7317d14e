// How text in pictures is recognised. Whoever recognises it gets the whole record: see plugin.h.
#pragma once

#include <algorithm>
#include <iterator>
#include <string>
#include <vector>

#include "engine/api/codes_ocr.h"

struct CLanguageSetting {
  OcrLanguage Language;
  bool Prohibit;  // never recognised, not even where another language would bring it along

  CLanguageSetting(OcrLanguage language, bool prohibit) : Language(language), Prohibit(prohibit) {}
};

struct COCRParams {
  static std::string GetTesseract3Engine() { return "Tesseract3"; }

  std::string Engine = GetTesseract3Engine();
  PageSegmentation PageSegmentationMode = PageSegmentation::Automatic;  // as is any number without a name
  double Resolution = 300;                                              // pixels per inch

  // The languages that there are: others are left out.
  std::vector<CLanguageSetting> const& GetLanguages() const { return languages_; }
  void SetLanguages(std::vector<CLanguageSetting> const& languages) {
    languages_.clear();
    std::copy_if(languages.begin(), languages.end(), std::back_inserter(languages_),
                 [](CLanguageSetting const& setting) {
                   return setting.Language >= OcrLanguage::English && setting.Language <= OcrLanguage::Thai;
                 });
  }

  OcrPerformance GetPerformance() const { return performance_; }
  void SetPerformance(OcrPerformance performance) {  // others are ignored
    if (performance >= OcrPerformance::Default && performance <= OcrPerformance::Fast) performance_ = performance;
  }

 private:
  std::vector<CLanguageSetting> languages_{{OcrLanguage::English, false}};
  OcrPerformance performance_ = OcrPerformance::Default;
};
