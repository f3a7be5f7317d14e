/*
 * Checks that text survives the way from UTF-8 to UTF-16 and back, first through the two string
 * functions alone, then through the engine's own text and path objects. Bytes that are not valid
 * UTF-8 must come back unchanged too.
 */
#include <gtest/gtest.h>

#include "framework/core_text.h"
#include "framework/library.h"
#include "framework/strings.h"

TEST(Text, Utf8BecomesUtf16AndBack) {
  // A byte that fits no valid sequence becomes 0xDC00 plus its value, so 0xEF becomes 0xDCEF and
  // can be turned back.
  struct {
    char const* name;
    std::string narrow;
    WString wide;
  } const cases[] = {
      {"nothing", "", u""},
      {"with a NUL", {"a\0b", 3}, {u"a\0b", 3}},
      {"one to four bytes", "zß中😀", u"zß中😀"},
      {"limits", "\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xEF\xBF\xBF\xF0\x90\x80\x80\xF4\x8F\xBF\xBF",
       u"\u007F\u0080\u07FF\u0800\uFFFF\U00010000\U0010FFFF"},
      {"Latin-1", "na\xEFve", u"na\xDCEFve"},
      {"cut short", "a\xE4\xB8", u"a\xDCE4\xDCB8"},
      {"overlong", "\xC0\x80\xE0\x80\x80", u"\xDCC0\xDC80\xDCE0\xDC80\xDC80"},
      {"surrogate", "\xED\xA0\x80", u"\xDCED\xDCA0\xDC80"},
      {"too large", "\xF4\x90\x80\x80\xFF", u"\xDCF4\xDC90\xDC80\xDC80\xDCFF"},
  };
  for (auto const& c : cases) {
    EXPECT_EQ(StringToWString(c.narrow), c.wide) << c.name;
    EXPECT_EQ(WStringToString(c.wide), c.narrow) << c.name;
  }
  // Unpaired surrogates outside 0xDC80 to 0xDCFF stand for no byte, so each becomes U+FFFD and
  // cannot be turned back.
  WString const lone = {0xD800, u'a', 0xDC00, 0xD83D};
  EXPECT_EQ(WStringToString(lone), "\uFFFDa\uFFFD\uFFFD");
}

TEST(Text, TheEngineKeepsTextsAndPaths) {
  CLibrary const library;
  WString const text = u"目次 – 😀";
  CoreText const made(text);
  EXPECT_EQ(made.ToWString(), text);
  EXPECT_EQ(CoreText::Copy(made.Get()).ToWString(), text);
  EXPECT_EQ(CoreText().ToWString(), u"");

  // 0xDCFF carries the byte 0xFF, which a file name on Linux may hold.
  WString const path = u"/tmp/報告\xDCFF.pdf";
  EXPECT_EQ(CorePathToWString(CorePathName(path).Get()), path);
  EXPECT_THROW(CorePathName(u""), std::runtime_error);
}
