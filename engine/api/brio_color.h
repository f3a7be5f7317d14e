// Color profiles, and the conversion of values, elements and pages between them.
//
// Functions that answer an EngineError raise nothing; on failure the output handle is null. Those that release ignore
// null.
#pragma once

#include "engine/api/codes_color.h"
#include "engine/api/codes_errors.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

// One rule: which colors it is for, and what happens to them.
struct CoreColorRuleRecord {
  FIELD(0, uint64_t, size, sizeof(CoreColorRuleRecord));
  FIELD(8, ObjectAttrs, allAttributes);   // of the object: all of these
  FIELD(12, ObjectAttrs, anyAttributes);  // any of these
  FIELD(16, ColorSpaceAttrs, allSpaceAttributes);
  FIELD(20, ColorSpaceAttrs, anySpaceAttributes);
  FIELD(24, RenderIntent, intentToMatch);  // Perceptual and UseProfileIntent match any intent
  RESERVED(28, 32);
  FIELD(32, double, minFontSize);  // points
  FIELD(40, double, maxFontSize);  // points; 0 is no limit
  FIELD(48, ConvertAction, action);
  FIELD(52, RenderIntent, intent);  // of the conversion
  FIELD(56, CoreProfile, profile);  // to convert to
  FIELD(64, Bool16, embedProfile);
  FIELD(66, Bool16, preserveBlack);
  FIELD(68, Bool16, grayToCmyk);
  FIELD(70, Bool16, blackPointCompensation);
  FIELD(72, Atom, colorant);  // of an ink rule; Atom::Empty for none
  FIELD(76, Atom, alias);     // Atom::Empty for none
  FIELD(80, Bool16, isProcess);
  FIELD(82, Bool16, keepCmykPrimaries);
  RESERVED(84, 96);
};
static_assert(sizeof(CoreColorRuleRecord) == 96);

struct CoreColorConvertRecord {
  FIELD(0, uint64_t, size, sizeof(CoreColorConvertRecord));
  FIELD(8, uint32_t, colorRuleCount);
  RESERVED(12, 16);
  FIELD(16, CoreColorRuleRecord const*, colorRules);
  FIELD(24, uint32_t, inkRuleCount);
  RESERVED(28, 32);
  FIELD(32, CoreColorRuleRecord const*, inkRules);
  FIELD(40, CoreProfile, cmykProfile);  // what the device spaces mean; null: the working space
  FIELD(48, CoreProfile, rgbProfile);
  FIELD(56, CoreProfile, grayProfile);
  FIELD(64, RenderIntent, cmykIntent);
  FIELD(68, RenderIntent, rgbIntent);
  FIELD(72, RenderIntent, grayIntent);
  RESERVED(76, 80);
};
static_assert(sizeof(CoreColorConvertRecord) == 80);

namespace BrioColorHFT {

// ---- Profiles -------------------------------------------------------------------------------------------------------

// A built-in profile; the code is that of ProfileCode (codes_color.h). Refuses 0 and unknown codes.
inline constexpr Slot<Table::BrioColorHFT, 22, EngineError(CoreProfile* profile, uint32_t code)> ProfileFromCode{};

// Copies the bytes. Refuses what is no ICC profile.
inline constexpr Slot<Table::BrioColorHFT, 24, EngineError(CoreProfile* profile, void const* bytes, uint32_t size)>
    ProfileFromBytes{};
inline constexpr Slot<Table::BrioColorHFT, 31, void(CoreProfile profile)> ReleaseProfile{};

// The ICC signature of its colors: "GRAY", "RGB ", "CMYK", "Lab " …
inline constexpr Slot<Table::BrioColorHFT, 28, EngineError(CoreProfile profile, uint32_t* signature)> GetColorSpace{};

// Length of the profile as ICC data.
inline constexpr Slot<Table::BrioColorHFT, 29, EngineError(CoreProfile profile, uint32_t* size)> GetSize{};

// Writes as many bytes as GetSize answers.
inline constexpr Slot<Table::BrioColorHFT, 30, EngineError(CoreProfile profile, void* bytes)> GetBytes{};

// ---- Descriptions ---------------------------------------------------------------------------------------------------

// Gives a description, which ReleaseDescription frees.
inline constexpr Slot<Table::BrioColorHFT, 20, EngineError(CoreProfile profile, CoreProfileText* description)>
    GetDescription{};

// Writes at most `capacity` bytes of UTF-8, without a NUL, and their number.
inline constexpr Slot<Table::BrioColorHFT, 36,
                      EngineError(CoreProfileText description, char* buffer, uint32_t* length, uint32_t capacity)>
    GetDescriptionText{};
inline constexpr Slot<Table::BrioColorHFT, 39, void(CoreProfileText description)> ReleaseDescription{};

// ---- Converting values ----------------------------------------------------------------------------------------------

// The profiles may be released first.
inline constexpr Slot<Table::BrioColorHFT, 32,
                      EngineError(CoreTransform* transform, CoreProfile source, CoreProfile destination,
                                  RenderIntent intent)>
    CreateTransform{};

// Converts `count` colors of one byte per component; in CMYK, 0 is no ink. The ICC signature of a family is accepted
// as its format, too.
inline constexpr Slot<Table::BrioColorHFT, 33,
                      EngineError(CoreTransform transform, void const* source, void* destination, uint32_t count,
                                  ColorFormat sourceFormat, ColorFormat destinationFormat)>
    Convert{};
inline constexpr Slot<Table::BrioColorHFT, 34, void(CoreTransform transform)> ReleaseTransform{};

// ---- Converting content ---------------------------------------------------------------------------------------------

// A converted copy in the document; the source stays. Includes forms, images with their soft masks, and shadings. The
// colors end up in the device space of the profile's family. The caller owns the reference, even when nothing had to
// change. `blackPoint`: black-point compensation.
inline constexpr Slot<Table::BrioColorHFT, 45,
                      CoreElement(CoreDoc document, CoreElement element, CoreProfile profile, RenderIntent intent,
                                  Bool16 blackPoint)>
    ConvertElement{};

// Converts all colors of the page by the first rule that matches: operators, images, shadings and forms, with
// annotations. Raises, with the page unchanged, when it meets what it cannot convert.
inline constexpr Slot<Table::BrioColorHFT, 43,
                      void(CoreDoc document, CoreColorConvertRecord const* record, int32_t page, void* reserved1,
                           void* reserved2, void* reserved3, void* reserved4, uint64_t* scratch)>
    ConvertPage{};

}  // namespace BrioColorHFT
