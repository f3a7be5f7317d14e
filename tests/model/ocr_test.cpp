// Text recognition.
#include <gtest/gtest.h>

#include "framework/library.h"
#include "tests/model/caller.h"

namespace {

using Languages = Returned<CSharp_delete_LanguageSettingVector>;

std::string TextOf(Languages const& list) {
  std::string text;
  for (int32_t i = 0; i < int32_t(CSharp_LanguageSettingVector_size(list)); i++) {
    Returned<CSharp_delete_LanguageSetting> const setting(CSharp_LanguageSettingVector_getitem(list, i));
    text += (CSharp_LanguageSetting_Prohibit_get(setting) ? " not " : " ") +
            std::to_string(CSharp_LanguageSetting_Language_get(setting));
  }
  return text;
}

TEST(OcrParameters, KeepOnlyWhatTheyKnow) {
  CLibrary const library;
  Object const parameters = CSharp_new_OCRParams();
  EXPECT_EQ(" 0", TextOf(Languages(CSharp_OCRParams_Languages_get(parameters))));

  Languages const list(CSharp_new_LanguageSettingVector());
  for (auto const& [language, isProhibited] : {std::pair(3, 5u), {11, 0u}, {10, 0u}, {-1, 0u}}) {
    CSharp_LanguageSettingVector_Add(list, Object(CSharp_new_LanguageSetting(language, isProhibited)));
  }
  CSharp_OCRParams_Languages_set(parameters, list);
  EXPECT_EQ(" not 3 10", TextOf(Languages(CSharp_OCRParams_Languages_get(parameters))));

  for (int32_t const level : {2, 7, -1}) CSharp_OCRParams_Performance_set(parameters, level);
  EXPECT_EQ(2, CSharp_OCRParams_Performance_get(parameters));
}

}  // namespace
