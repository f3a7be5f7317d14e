// Reads page content: elements, text, images, forms, clips, graphic states, fonts and color spaces. Rules for this
// table and the one that writes (zuridid_write.h), unless a comment says otherwise:
//
// Results of functions that create or clone, and those called "a new reference", belong to the caller, who gives them
// back with Release. All others are borrowed and live as long as their holder; AddReference keeps one.
//
// A null, stale or wrong-kind handle, or a wrong record size, raises BadArgument; an index outside the list raises
// BadIndex. The object is then unchanged.
//
// Fixed values saturate here; the engine keeps doubles and the original operands inside. Any object may be used in any
// document: what is foreign is copied in when content is written.
#pragma once

#include "engine/api/content_records.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

namespace ZURIdidRead {

// ---- References -----------------------------------------------------------------------------------------------------

// Null and stale handles are ignored, here and in Release.
inline constexpr Slot<Table::ZURIdidRead, 51, void(CoreObject object)> AddReference{};

// The last reference frees the object unless a content, element or record of the engine holds it. Never raises.
inline constexpr Slot<Table::ZURIdidRead, 52, void(CoreObject object)> Release{};

// ---- Elements of a content ------------------------------------------------------------------------------------------

// Counts the elements at the top level.
inline constexpr Slot<Table::ZURIdidRead, 4, int32_t(CoreContent content)> GetElementCount{};

// Borrowed. One element always has one handle; edits through it change the content.
inline constexpr Slot<Table::ZURIdidRead, 5, CoreElement(CoreContent content, int32_t index)> GetElement{};
inline constexpr Slot<Table::ZURIdidRead, 50, ElementType(CoreElement element)> GetElementType{};

// Box in the content's space, stroke width included, not cut by the clip. An element without extent gives
// FixedRect::Empty.
inline constexpr Slot<Table::ZURIdidRead, 6, void(CoreElement element, FixedRect* box)> GetBox{};

// Element space to content space. A form's matrix includes its XObject's own "Matrix". Text answers its first run's
// matrix, the identity without runs.
inline constexpr Slot<Table::ZURIdidRead, 8, void(CoreElement element, FixedMatrix* matrix)> GetMatrix{};
inline constexpr Slot<Table::ZURIdidRead, 157, void(CoreElement element, DoubleMatrix* matrix)> GetMatrixDouble{};

// Null when not clipped. Elements read from a page each have a clip of their own, so that editing one leaves its
// neighbours alone.
inline constexpr Slot<Table::ZURIdidRead, 9, CoreClip(CoreElement element)> GetClip{};

// The handles in the record are borrowed: add references to keep them. 0 for kinds without a state: text (see
// GetRunGraphicState), container, group, PostScript. `size` is that of the record, here and everywhere.
inline constexpr Slot<Table::ZURIdidRead, 95, Bool16(CoreElement element, CoreGraphicStateRecord* state, uint32_t size)>
    GetGraphicState{};

// DeviceGray black, width 1, miter limit 10, no dash, no intent. The handles in it are new references of the caller.
inline constexpr Slot<Table::ZURIdidRead, 64, void(CoreGraphicStateRecord* state, uint32_t size)>
    GetDefaultGraphicState{};

// ---- Optional content -----------------------------------------------------------------------------------------------

// Gives that of a container or form; null without one. Belongs to the document, not counted.
inline constexpr Slot<Table::ZURIdidRead, 116, CoreOCMD(CoreElement element)> GetMembership{};

// Whether the context shows the element. With a content, every container around the element in it must be shown too.
// `content` may be null.
inline constexpr Slot<Table::ZURIdidRead, 117, Bool16(CoreElement element, CoreContent content, CoreOCContext context)>
    IsVisible{};

// Switches groups in the context so that IsVisible answers yes; 0, with the context unchanged, when no switching can do
// it.
inline constexpr Slot<Table::ZURIdidRead, 119, Bool16(CoreElement element, CoreContent content, CoreOCContext context)>
    MakeVisible{};

// ---- Containers and groups ------------------------------------------------------------------------------------------

// Marked-content tag; Atom::None without one.
inline constexpr Slot<Table::ZURIdidRead, 60, Atom(CoreElement container)> GetTag{};

// The null object without properties. `isInline`: written in the content itself, not in the resources.
inline constexpr Slot<Table::ZURIdidRead, 61, void(CoreElement container, QorObj* dict, Bool16* isInline)>
    GetProperties{};

// Live: edits change the container or group.
inline constexpr Slot<Table::ZURIdidRead, 62, CoreContent(CoreElement container)> GetContainerContent{};
inline constexpr Slot<Table::ZURIdidRead, 72, CoreContent(CoreElement group)> GetGroupContent{};

// ---- Forms and shadings ---------------------------------------------------------------------------------------------

// The form XObject, with all edits of its content written.
inline constexpr Slot<Table::ZURIdidRead, 37, void(CoreElement form, QorObj* xobject)> GetFormObject{};

// The shading's dictionary or stream.
inline constexpr Slot<Table::ZURIdidRead, 79, void(CoreElement shading, QorObj* object)> GetShadingObject{};

// ---- Paths ----------------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::ZURIdidRead, 24, PaintOp(CoreElement path)> GetPaintOp{};

// Answers the size of the data in bytes; writes at most `size` bytes. Null and 0 only ask. Every word is a float, the
// PathOperator included, which its coordinates follow.
inline constexpr Slot<Table::ZURIdidRead, 163, uint32_t(CoreElement path, float* buffer, uint32_t size)> GetPathData{};

// The same as doubles, which keep all digits.
inline constexpr Slot<Table::ZURIdidRead, 1002, uint32_t(CoreElement path, double* buffer, uint32_t size)>
    GetPathNumbers{};

// ---- Clips ----------------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::ZURIdidRead, 34, int32_t(CoreClip clip)> GetClipElementCount{};

// A path or a text; null outside the list.
inline constexpr Slot<Table::ZURIdidRead, 35, CoreElement(CoreClip clip, int32_t index)> GetClipElement{};

// ---- Texts: `what` says whether `index` counts runs or characters ---------------------------------------------------

inline constexpr Slot<Table::ZURIdidRead, 11, int32_t(CoreElement text)> GetRunCount{};

// Edits through it change the text.
inline constexpr Slot<Table::ZURIdidRead, 130, CoreElement(CoreElement text, int32_t index)> GetRun{};

// A character is one code of its run's font.
inline constexpr Slot<Table::ZURIdidRead, 10, int32_t(CoreElement text)> GetCharCount{};

// The run that holds the character.
inline constexpr Slot<Table::ZURIdidRead, 13, int32_t(CoreElement text, int32_t charIndex)> GetRunOfChar{};

// Gives a box by the font's ascent and descent; always written, FixedRect::Empty without extent. TextSelector::OwnSpace
// leaves the run's matrix out.
inline constexpr Slot<Table::ZURIdidRead, 15, void(CoreElement text, TextSelector what, int32_t index, FixedRect* box)>
    GetTextBox{};
inline constexpr Slot<Table::ZURIdidRead, 18, CoreFont(CoreElement text, TextSelector what, int32_t index)>
    GetTextFont{};

// The run's matrix, without the font size; for a character the same, moved to the character's origin.
inline constexpr Slot<Table::ZURIdidRead, 115,
                      void(CoreElement text, TextSelector what, int32_t index, FixedMatrix* matrix)>
    GetItemMatrix{};
inline constexpr Slot<Table::ZURIdidRead, 19,
                      void(CoreElement text, TextSelector what, int32_t index, FixedMatrix* matrix)>
    GetTextMatrix{};

// Gives the width of the run or character, spacing and scaling included. Gaps between strings count for runs alone. In
// the run's own space unless TextSelector::InContentSpace is added.
inline constexpr Slot<Table::ZURIdidRead, 123,
                      void(CoreElement text, TextSelector what, int32_t index, FixedPoint* advance)>
    GetTextAdvance{};

// Whether the point lies in the box, turned with the run's matrix, and no higher than one line.
inline constexpr Slot<Table::ZURIdidRead, 76,
                      Bool16(CoreElement text, TextSelector what, int32_t index, FixedPoint point)>
    HitsPoint{};
inline constexpr Slot<Table::ZURIdidRead, 77,
                      Bool16(CoreElement text, TextSelector what, int32_t index, FixedRect const* rect)>
    HitsRect{};

// ---- Text runs ------------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::ZURIdidRead, 124, CoreFont(CoreElement run)> GetRunFont{};

// `flags` is 0.
inline constexpr Slot<Table::ZURIdidRead, 125, void(CoreElement run, uint32_t flags, FixedMatrix* matrix)>
    GetRunMatrix{};

// Effective values, all marked as set.
inline constexpr Slot<Table::ZURIdidRead, 126, void(CoreElement run, CoreTextStateRecord* state, uint32_t size)>
    GetRunTextState{};

// Works as GetGraphicState.
inline constexpr Slot<Table::ZURIdidRead, 129, void(CoreElement run, CoreGraphicStateRecord* state, uint32_t size)>
    GetRunGraphicState{};

// Length of the run's codes in bytes.
inline constexpr Slot<Table::ZURIdidRead, 127, uint32_t(CoreElement run)> GetRunByteCount{};

// Copies at most `length` bytes; answers how many.
inline constexpr Slot<Table::ZURIdidRead, 128, uint32_t(CoreElement run, uint8_t* buffer, uint32_t length)>
    GetRunBytes{};

// ---- Images ---------------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::ZURIdidRead, 25, void(CoreElement image, CoreImageRecord* info, uint32_t size)>
    GetImageInfo{};

// Works as GetGraphicState, without the answer.
inline constexpr Slot<Table::ZURIdidRead, 7, void(CoreElement image, CoreGraphicStateRecord* state, uint32_t size)>
    GetImageGraphicState{};

// Null for an image mask. JPEG 2000 data without a "ColorSpace" entry: the space of the data.
inline constexpr Slot<Table::ZURIdidRead, 26, CoreColorSpace(CoreElement image)> GetImageColorSpace{};

// 0 only for inline images read from content.
inline constexpr Slot<Table::ZURIdidRead, 27, Bool16(CoreElement image)> IsImageXObject{};

// The null object for an inline image.
inline constexpr Slot<Table::ZURIdidRead, 33, void(CoreElement image, QorObj* stream)> GetImageObject{};

// Writes exactly as many bytes as ZURIdidWrite::GetSampleByteCount answers: decoded samples, "Decode" not applied, rows
// padded to whole bytes, 16-bit samples high byte first. Missing data become zeros. `flags` is 0.
inline constexpr Slot<Table::ZURIdidRead, 29, void(CoreElement image, uint32_t flags, void* buffer)> ReadSamples{};

// The same bytes as a stream, for BrioSupport::CloseStream. Null when they cannot be decoded.
inline constexpr Slot<Table::ZURIdidRead, 30, CoreStream(CoreElement image, uint32_t flags)> OpenSamples{};

// The first filter that is not an ASCII filter.
inline constexpr Slot<Table::ZURIdidRead, 32, void(CoreElement image, CoreFilterListRecord* filters)> GetImageFilter{};

// Answers the length of the "Decode" array, 0 without one; writes at most `count` values. Null and 0 only ask.
inline constexpr Slot<Table::ZURIdidRead, 82, uint32_t(CoreElement image, Fixed* values, uint32_t count)> GetDecode{};
inline constexpr Slot<Table::ZURIdidRead, 105, Bool16(CoreElement image)> HasSoftMask{};

// A new reference to the mask as an image; null without one.
inline constexpr Slot<Table::ZURIdidRead, 106, CoreElement(CoreElement image)> GetSoftMask{};

// Writes at most `count` components of a soft mask's "Matte"; 0 without one.
inline constexpr Slot<Table::ZURIdidRead, 107, Bool16(CoreElement mask, Fixed* matte, uint32_t count)> GetMatte{};

// ---- Fonts ----------------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::ZURIdidRead, 41, void(CoreFont font, CoreFontRecord* info, uint32_t size)> GetFontInfo{};

// The font's dictionary. A font made from a system font has one in the thread's temporary document.
inline constexpr Slot<Table::ZURIdidRead, 43, void(CoreFont font, QorObj* dict)> GetFontObject{};

// The one it was made from, else the best match; null without either.
inline constexpr Slot<Table::ZURIdidRead, 121, CoreSystemFont(CoreFont font)> GetSystemFont{};

// Whether it is a Type 0 font.
inline constexpr Slot<Table::ZURIdidRead, 70, Bool16(CoreFont font)> IsComposite{};
inline constexpr Slot<Table::ZURIdidRead, 120, Bool16(CoreFont font)> IsFontEmbedded{};

// Width of the codes in thousandths of the font size, without spacing and scaling.
inline constexpr Slot<Table::ZURIdidRead, 67, int32_t(CoreFont font, uint8_t const* bytes, uint32_t length)>
    GetTextWidth{};
inline constexpr Slot<Table::ZURIdidRead, 110, WritingMode(CoreCMap cmap)> GetWritingMode{};

// ---- Color spaces, patterns and colors ----------------------------------------------------------------------------

// Family name, such as "DeviceRGB", "ICCBased" or "Pattern".
inline constexpr Slot<Table::ZURIdidRead, 44, Atom(CoreColorSpace space)> GetFamily{};

// The space's name or array.
inline constexpr Slot<Table::ZURIdidRead, 45, void(CoreColorSpace space, QorObj* object)> GetColorSpaceObject{};

// Counts the components of a color: 1 for Indexed and Separation, 4 for DeviceRGBA and LabA, 0 for Pattern.
inline constexpr Slot<Table::ZURIdidRead, 46, int32_t(CoreColorSpace space)> GetComponentCount{};

// Gives the highest index of an Indexed space, 0 to 255; 0 for other families.
inline constexpr Slot<Table::ZURIdidRead, 48, int32_t(CoreColorSpace space)> GetHighestIndex{};

// Counts the components of an Indexed space's base; 0 for other families.
inline constexpr Slot<Table::ZURIdidRead, 63, int32_t(CoreColorSpace space)> GetBaseComponentCount{};

// Writes (GetHighestIndex + 1) × GetBaseComponentCount bytes, zeros where the table is short. Nothing for other
// families.
inline constexpr Slot<Table::ZURIdidRead, 49, void(CoreColorSpace space, uint8_t* bytes)> GetPalette{};

// Whether the same components are the same color in both, wherever the two come from.
inline constexpr Slot<Table::ZURIdidRead, 1000, Bool16(CoreColorSpace a, CoreColorSpace b)> HaveSameColors{};

// Null when the resources of the content have none of that name: "DefaultGray", "DefaultRGB" or "DefaultCMYK".
inline constexpr Slot<Table::ZURIdidRead, 81, CoreColorSpace(CoreContent content, Atom name)> GetDefaultColorSpace{};

// The pattern's dictionary or stream.
inline constexpr Slot<Table::ZURIdidRead, 65, void(CorePattern pattern, QorObj* object)> GetPatternObject{};

// Raises BadIndex past the last value: callers read until then.
inline constexpr Slot<Table::ZURIdidRead, 69, Fixed(CoreDeviceNColors colors, int32_t index)> GetDeviceNValue{};

// ---- Extended graphic states ----------------------------------------------------------------------------------------

// The live dictionary: changes in it change the state.
inline constexpr Slot<Table::ZURIdidRead, 56, void(CoreExtGState state, QorObj* dict)> GetExtGStateObject{};

// 1 when not set; so is the stroke opacity.
inline constexpr Slot<Table::ZURIdidRead, 99, Fixed(CoreExtGState state)> GetFillOpacity{};
inline constexpr Slot<Table::ZURIdidRead, 100, Fixed(CoreExtGState state)> GetStrokeOpacity{};

// "Normal" when not set; of an array the first known name.
inline constexpr Slot<Table::ZURIdidRead, 101, Atom(CoreExtGState state)> GetBlendMode{};

// 0 when not set, here and for the next three; the fill overprint is then the stroke's.
inline constexpr Slot<Table::ZURIdidRead, 102, Bool16(CoreExtGState state)> GetAlphaIsShape{};
inline constexpr Slot<Table::ZURIdidRead, 97, Bool16(CoreExtGState state)> GetFillOverprint{};
inline constexpr Slot<Table::ZURIdidRead, 98, Bool16(CoreExtGState state)> GetStrokeOverprint{};
inline constexpr Slot<Table::ZURIdidRead, 96, int32_t(CoreExtGState state)> GetOverprintMode{};

// 1 when not set.
inline constexpr Slot<Table::ZURIdidRead, 109, Bool16(CoreExtGState state)> GetTextKnockout{};

// 0 when not set.
inline constexpr Slot<Table::ZURIdidRead, 113, Bool16(CoreExtGState state)> GetStrokeAdjust{};

}  // namespace ZURIdidRead
