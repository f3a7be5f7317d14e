// Text objects: UTF-16 strings that the engine and its callers hand to each other.
#pragma once

#include "engine/api/codes_objects.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

namespace HXExtra {

// ---- Making texts, for DestroyText to end ---------------------------------------------------------------------------

// An empty text.
inline constexpr Slot<Table::HXExtra, 3, CoreTextHandle()> CreateText{};

// Makes a text from a NUL-terminated string. `encoding` is Utf16Machine; another one raises.
inline constexpr Slot<Table::HXExtra, 4, CoreTextHandle(char16_t const* text, TextFormat encoding)> TextFromString{};

// The same for `byteCount` ÷ 2 units, NULs included.
inline constexpr Slot<Table::HXExtra, 5, CoreTextHandle(char16_t const* units, TextFormat encoding, int32_t byteCount)>
    TextFromUnits{};

// Decodes a PDF text string by its mark: FE FF and FF FE are UTF-16, EF BB BF is UTF-8, none is PDFDocEncoding. Bad
// sequences become U+FFFD; never raises.
inline constexpr Slot<Table::HXExtra, 11, CoreTextHandle(char const* bytes, int32_t count)> TextFromPDFString{};

// Ignores null.
inline constexpr Slot<Table::HXExtra, 12, void(CoreTextHandle text)> DestroyText{};

// ---- Using texts ----------------------------------------------------------------------------------------------------

// The text with no NUL but one at its end, owned by it until it is changed or destroyed. Null gives an empty string.
inline constexpr Slot<Table::HXExtra, 21, char16_t const*(CoreTextHandle text)> ReadText{};

// Replaces the destination's content.
inline constexpr Slot<Table::HXExtra, 36, void(CoreTextHandle destination, CoreTextHandle source)> CopyText{};

// 0 when equal, else the sign of the order. Compares code units, so case counts.
inline constexpr Slot<Table::HXExtra, 38, int32_t(CoreTextHandle a, CoreTextHandle b)> CompareText{};

// A new block with the encoded text and a NUL of the encoding's width behind it. The caller frees it with
// BrioSupport::Free.
inline constexpr Slot<Table::HXExtra, 22, char*(CoreTextHandle text, TextFormat encoding)> EncodeText{};

// The shortest PDF text string: PDFDocEncoding when it holds every character and does not start like a mark, else FE FF
// and UTF-16. The caller frees it with BrioSupport::Free.
inline constexpr Slot<Table::HXExtra, 27, char*(CoreTextHandle text, int32_t* count)> MakePDFString{};

// ---- Maps from names to texts ---------------------------------------------------------------------------------------

// An empty map.
inline constexpr Slot<Table::HXExtra, 41, CoreMap()> CreateMap{};

// Destroys the texts in it too. Ignores null. A report procedure gives its last argument back with this.
inline constexpr Slot<Table::HXExtra, 43, void(CoreMap map)> DestroyMap{};

// The map owns `value` from now on. An older value of the key is destroyed.
inline constexpr Slot<Table::HXExtra, 71, void(CoreMap map, char const* key, CoreTextHandle value)> PutInMap{};

}  // namespace HXExtra
