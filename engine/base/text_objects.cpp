/*
 * Keeps UTF-16 texts and maps of them behind handles, and fills the slots through which callers
 * create, read, compare and encode them. A text belongs to the caller until it is destroyed or put
 * into a map, which then owns it. Encoded results are separate blocks that the caller frees.
 */
#include <algorithm>
#include <map>
#include <memory>

#include "engine/api/hx_extra.h"
#include "engine/base/memory.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"

struct CoreTextBody {
  std::u16string text;
};

struct CoreMapBody {
  // std::less<> lets FindText search by string_view without building a string.
  std::map<std::string, std::unique_ptr<CoreTextBody>, std::less<>> texts;
};

CoreTextHandle HandOut(std::u16string text) { return new CoreTextBody{std::move(text)}; }
void Destroy(CoreTextHandle text) { delete text; }

std::u16string& TextOf(CoreTextHandle handle) {
  if (!handle) Fail(EngineError::BadArgument);
  return handle->text;
}

// The result points into the map, and holds until the key gets another text or the map is
// destroyed.
std::u16string const* FindText(CoreMap map, std::string_view key) {
  if (!map) return nullptr;
  auto const found = map->texts.find(key);
  return found == map->texts.end() ? nullptr : &found->second->text;
}

namespace {

void CheckUtf16(void const* text, TextFormat encoding) {
  if (!text || encoding != TextFormat::Utf16Machine) Fail(EngineError::BadArgument);
}

char* Encode(std::u16string const& text, TextFormat encoding) {
  switch (encoding) {
    case TextFormat::Utf16BigEndian:
      // UTF-16 ends with a unit of two zero bytes, UTF-8 with the single one that CopyToBlock adds
      // by default.
      return CopyToBlock(Utf16ToBytes(text), 2);
    case TextFormat::Utf16Machine:
      return CopyToBlock({reinterpret_cast<char const*>(text.data()), text.size() * 2}, 2);
    case TextFormat::Utf8:
      return CopyToBlock(Utf16ToUtf8(text));
  }
  Fail(EngineError::BadArgument);
}

}  // namespace

void FillTextSlots() {
  Fill(HXExtra::CreateText, [] { return HandOut({}); });
  Fill(HXExtra::TextFromString, [](char16_t const* text, TextFormat encoding) {
    CheckUtf16(text, encoding);
    return HandOut(text);
  });
  Fill(HXExtra::TextFromUnits, [](char16_t const* units, TextFormat encoding, int32_t byteCount) {
    // Comes before the check, so null units are fine when there are none.
    if (!byteCount) return HandOut({});
    CheckUtf16(units, encoding);
    if (byteCount < 0) Fail(EngineError::BadArgument);
    // An odd last byte is dropped: 7 bytes give 3 units. Unlike TextFromString, this keeps NULs
    // within the text.
    return HandOut({units, static_cast<size_t>(byteCount / 2)});
  });
  Fill(HXExtra::TextFromPDFString, [](char const* bytes, int32_t count) {
    return HandOut(bytes && count > 0 ? DecodeTextString({bytes, static_cast<size_t>(count)}) : std::u16string());
  });
  Fill(HXExtra::DestroyText, &Destroy);

  Fill(HXExtra::ReadText, [](CoreTextHandle text) -> char16_t const* {
    if (!text) return u"";
    // Changes the text itself: a, NUL, b becomes "ab" for later calls as well. The pointer holds
    // until the text is changed or destroyed.
    std::u16string& units = text->text;
    units.erase(std::remove(units.begin(), units.end(), u'\0'), units.end());  // callers would not see past them
    return units.c_str();
  });
  Fill(HXExtra::CopyText,
       [](CoreTextHandle destination, CoreTextHandle source) { TextOf(destination) = TextOf(source); });
  Fill(HXExtra::CompareText, [](CoreTextHandle a, CoreTextHandle b) {
    // Compares unit by unit, not by language, and brings the result to -1, 0 or 1.
    int const order = TextOf(a).compare(TextOf(b));
    return int32_t{order > 0} - int32_t{order < 0};
  });
  Fill(HXExtra::EncodeText, [](CoreTextHandle text, TextFormat encoding) { return Encode(TextOf(text), encoding); });
  Fill(HXExtra::MakePDFString, [](CoreTextHandle text, int32_t* count) {
    std::string const bytes = EncodeTextString(TextOf(text));
    // Checked before the block is made, so that a failure leaves nothing to free. The count leaves
    // out the closing NUL; callers need it because UTF-16 bytes may contain zeros.
    if (!count || bytes.size() > INT32_MAX) Fail(EngineError::BadArgument);
    *count = static_cast<int32_t>(bytes.size());
    return CopyToBlock(bytes);
  });

  Fill(HXExtra::CreateMap, [] { return new CoreMapBody; });
  Fill(HXExtra::DestroyMap, [](CoreMap map) { delete map; });
  Fill(HXExtra::PutInMap, [](CoreMap map, char const* key, CoreTextHandle value) {
    if (!map || !key || !value) Fail(EngineError::BadArgument);
    // The map takes the handle over, so the caller must no longer destroy it. A text that the key
    // had before is destroyed.
    map->texts[key].reset(value);
  });
}
