#include "engine/base/text.h"

#include "engine/api/brio_support.h"
#include "engine/api/hx_extra.h"
#include "tests/engine/support.h"

namespace {

using namespace std::literals;

TEST(Text, BadUtf8IsReplacedOncePerError) {
  struct {
    std::string_view bytes;
    std::u16string_view text;
  } const cases[] = {
      {"a\u00E9\u65E5\U0001F600"sv, u"a\u00E9\u65E5\U0001F600"sv},
      {"\xC0\x80"sv, u"\uFFFD\uFFFD"sv},                      // longer than needed
      {"\xED\xA0\x80"sv, u"\uFFFD\uFFFD\uFFFD"sv},            // a surrogate
      {"\xF4\x90\x80\x80"sv, u"\uFFFD\uFFFD\uFFFD\uFFFD"sv},  // beyond the last character
      {"\xE6\x97z"sv, u"\uFFFDz"sv},                          // cut short
      {"\xF0\x9F\x98"sv, u"\uFFFD"sv},
      {"\xE6"sv, u"\uFFFD"sv},
  };
  for (auto const& [bytes, text] : cases) EXPECT_EQ(text, Utf8ToUtf16(bytes)) << bytes;
  EXPECT_EQ("\uFFFDa\uFFFD", Utf16ToUtf8(u"\xDC00"s + u'a' + u'\xD800'));
}

TEST(Text, PathsKeepTheirBytes) {
  for (int byte = 1; byte < 256; byte++) {
    std::string const path = "/tmp/\u65E5" + std::string(1, static_cast<char>(byte)) + "\U0001F600";
    EXPECT_EQ(path, PathToUtf8(PathToUtf16(path)));
  }
}

TEST(Text, PdfStringsAreReadByTheirMark) {
  struct {
    std::string_view bytes;
    std::u16string_view text;
  } const cases[] = {
      {"caf\xE9 \x80 \xA0 \x1F\x92"sv, u"caf\u00E9 \u2022 \u20AC \u02DC\u2122"sv},
      {"\x7F\x9F\xAD"sv, u"\uFFFD\uFFFD\uFFFD"sv},
      {"\xFE\xFF\x65\xE5\xD8\x3D\xDE\x00"sv, u"\u65E5\U0001F600"sv},
      {"\xFF\xFE\xE5\x65"sv, u"\u65E5"sv},
      {"\xEF\xBB\xBF\xE6\x97\xA5"sv, u"\u65E5"sv},
      {"\xFE\xFF\xDE\x00\0a\0"sv, u"\uFFFDa\uFFFD"sv},                    // half a pair, half a unit
      {"\xFE\xFF\0\x1B\0e\0n\0U\0S\0\x1B\0a\0\x1B\0b"sv, u"a\u001Bb"sv},  // language
      {"\xFE\xFF\0\x1B"
       "en\0\x1B\0a"sv,
       u"a"sv},
      {""sv, u""sv},
      {"\xFE\xFF"sv, u""sv},
  };
  for (auto const& [bytes, text] : cases) EXPECT_EQ(text, DecodeTextString(bytes));
}

TEST(Text, PdfStringsAreAsShortAsCanBe) {
  struct {
    std::u16string_view text;
    std::string_view bytes;
  } const cases[] = {
      {u"caf\u00E9 \u20AC"sv, "caf\xE9 \xA0"sv}, {u"\u65E5"sv, "\xFE\xFF\x65\xE5"sv},
      {u"\u00A0"sv, "\xFE\xFF\0\xA0"sv},         {u"\u00FE\u00FF"sv, "\xFE\xFF\0\xFE\0\xFF"sv},  // would read as a mark
      {u"\uFFFD"sv, "\xFE\xFF\xFF\xFD"sv},
  };
  for (auto const& [text, bytes] : cases) {
    EXPECT_EQ(bytes, EncodeTextString(text));
    EXPECT_EQ(text, DecodeTextString(EncodeTextString(text)));
  }
}

TEST(TextObjects, AreHandedOverAndEncoded) {
  ThrowErrors const handler;
  char16_t const units[] = u"a\0\u65E5";
  CoreTextHandle const text = HXExtra::TextFromUnits(units, TextFormat::Utf16Machine, 6);
  struct {
    TextFormat format;
    std::string_view bytes;  // with the NUL behind them
  } const cases[] = {
      {TextFormat::Utf16BigEndian, "\0a\0\0\x65\xE5\0\0"sv},
      {TextFormat::Utf16Machine, "a\0\0\0\xE5\x65\0\0"sv},
      {TextFormat::Utf8, "a\0\xE6\x97\xA5\0"sv},
  };
  for (auto const& [format, bytes] : cases) {
    char* const block = HXExtra::EncodeText(text, format);
    EXPECT_EQ(bytes, std::string_view(block, bytes.size()));
    BrioSupport::Free(block);
  }
  EXPECT_FAILS(BadArgument, HXExtra::EncodeText(text, static_cast<TextFormat>(7)));
  EXPECT_FAILS(BadArgument, HXExtra::TextFromUnits(units, TextFormat::Utf16Machine, -2));
  EXPECT_FAILS(BadArgument, HXExtra::TextFromString(units, TextFormat::Utf8));

  CoreTextHandle const other = HXExtra::TextFromString(u"b", TextFormat::Utf16Machine);
  EXPECT_GT(0, HXExtra::CompareText(text, other));
  HXExtra::CopyText(text, other);
  EXPECT_EQ(0, HXExtra::CompareText(text, other));

  CoreMap const map = HXExtra::CreateMap();
  HXExtra::PutInMap(map, "key", text);
  HXExtra::PutInMap(map, "key", other);  // destroys the first
  EXPECT_EQ(u"b", *FindText(map, "key"));
  EXPECT_EQ(nullptr, FindText(map, "other"));
  HXExtra::DestroyMap(map);
}

}  // namespace
