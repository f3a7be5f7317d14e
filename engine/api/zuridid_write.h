// Creates and changes page content and its parts. The rules are those of zuridid_read.h.
#pragma once

#include "engine/api/codes_annotations.h"
#include "engine/api/content_records.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

struct CoreContentRecord {
  FIELD(0, uint32_t, kind, 2);
  RESERVED(4, 36);
  FIELD(36, int32_t, formType, 1);
  FIELD(40, FixedRect, box);
  FIELD(56, FixedMatrix, matrix, FixedMatrix::Identity());
  FIELD(80, QorObj, unused);
};
static_assert(sizeof(CoreContentRecord) == 88);

struct CoreContentDoubleRecord {
  FIELD(0, uint32_t, kind, 4);
  RESERVED(4, 36);
  FIELD(36, int32_t, formType, 1);
  FIELD(40, FixedRect, box);
  FIELD(56, DoubleMatrix, matrix, DoubleMatrix::Identity());
  FIELD(104, QorObj, unused);
};
static_assert(sizeof(CoreContentDoubleRecord) == 112);

struct CoreGlyphRecord {
  FIELD(0, uint32_t, glyph);
  RESERVED(4, 8);
  FIELD(8, uint16_t const*, unicodeIndexes);  // of its Unicode values in the run
  FIELD(16, uint32_t, unicodeCount);
  FIELD(20, float, x);  // this and y are ignored: widths place the glyphs
  FIELD(24, float, y);
  RESERVED(28, 32);
};
static_assert(sizeof(CoreGlyphRecord) == 32);

struct CoreGlyphRunRecord {
  FIELD(0, CoreGlyphRecord const*, glyphs);
  FIELD(8, uint32_t, glyphCount);
  RESERVED(12, 16);
  FIELD(16, uint32_t const*, unicodes);
  FIELD(24, uint32_t, unicodeCount);
  RESERVED(28, 32);
};
static_assert(sizeof(CoreGlyphRunRecord) == 32);

// What CreateColorSpace takes, one record for each family.
struct CoreCalGrayRecord {
  FIELD(0, float[3], whitePoint);
  FIELD(12, float[3], blackPoint);
  FIELD(24, float, gamma);
};
static_assert(sizeof(CoreCalGrayRecord) == 28);

struct CoreCalRGBRecord {
  FIELD(0, float[3], whitePoint);
  FIELD(12, float[3], blackPoint);
  FIELD(24, float[3], gamma);
  FIELD(36, float[9], matrix);
};
static_assert(sizeof(CoreCalRGBRecord) == 72);

struct CoreLabRecord {
  FIELD(0, float[3], whitePoint);
  FIELD(12, float[3], blackPoint);
  FIELD(24, float, minA);
  FIELD(28, float, maxA);
  FIELD(32, float, minB);
  FIELD(36, float, maxB);
};
static_assert(sizeof(CoreLabRecord) == 40);

struct CoreICCBasedRecord {
  FIELD(0, uint64_t, size, sizeof(CoreICCBasedRecord));
  FIELD(8, CoreStream, profile);
  FIELD(16, int32_t, componentCount);
  RESERVED(20, 24);
  FIELD(24, CoreColorSpace, alternate);  // or null
};
static_assert(sizeof(CoreICCBasedRecord) == 32);

struct CoreIndexedRecord {
  FIELD(0, uint64_t, size, sizeof(CoreIndexedRecord));
  FIELD(8, CoreColorSpace, base);
  FIELD(16, uint16_t, highestIndex);
  RESERVED(18, 24);
  FIELD(24, uint8_t const*, table);
  FIELD(32, uint32_t, tableLength);
  RESERVED(36, 40);
};
static_assert(sizeof(CoreIndexedRecord) == 40);

struct CoreSeparationRecord {
  FIELD(0, uint64_t, size, sizeof(CoreSeparationRecord));
  FIELD(8, Atom, colorant);
  RESERVED(12, 16);
  FIELD(16, CoreColorSpace, alternate);
  FIELD(24, QorObj, tintFunction);
};
static_assert(sizeof(CoreSeparationRecord) == 32);

struct CoreDeviceNRecord {
  FIELD(0, uint64_t, size, sizeof(CoreDeviceNRecord));
  FIELD(8, Atom const*, colorants);
  FIELD(16, uint32_t, colorantCount);
  RESERVED(20, 24);
  FIELD(24, CoreColorSpace, alternate);
  FIELD(32, QorObj, tintFunction);
};
static_assert(sizeof(CoreDeviceNRecord) == 40);

// The place of new text, and how it is set. Lengths are in points.
struct CoreTextBoxRecord {
  FIELD(0, double, left);
  FIELD(8, double, top);  // of the first line, which goes lower where its letters would reach above
  FIELD(16, double, width);
  FIELD(24, double, fontSize);
  FIELD(32, TextAlign, align);
  RESERVED(34, 40);
  FIELD(40, CoreGraphicStateRecord const*, state);
};
static_assert(sizeof(CoreTextBoxRecord) == 48);

namespace ZURIdidWrite {

// ---- Elements of a content ------------------------------------------------------------------------------------------

// Empty.
inline constexpr Slot<Table::ZURIdidWrite, 1, CoreContent()> CreateContent{};

// Puts the element itself, not a copy, after the one at `after` (ContentPosition) and adds a reference of its own.
// BadArgument for a text run, and for an element that holds this content.
inline constexpr Slot<Table::ZURIdidWrite, 5, void(CoreContent content, int32_t after, CoreElement element)>
    InsertElement{};

// Handles to the element stay good.
inline constexpr Slot<Table::ZURIdidWrite, 4, void(CoreContent content, int32_t index)> RemoveElement{};

// Inserts the page, turned as displayed, as one form element made in `store`; the page may belong to another document.
// Null `matrix`: identity; null `box`: the crop box. `names`, null or ended by Atom::None: entries of the page
// dictionary to copy into the form. `flags` has no effect.
inline constexpr Slot<Table::ZURIdidWrite, 67,
                      void(CoreContent content, int32_t after, QorDoc store, CorePage page, FixedMatrix const* matrix,
                           Atom const* names, uint32_t flags, FixedRect const* box)>
    InsertPage{};

// Copy of any kind but a text run. Containers, groups and forms get content of their own; images share the XObject.
// Without flags the clip is shared.
inline constexpr Slot<Table::ZURIdidWrite, 9, CoreElement(CoreElement element, CloneFlags flags)> CloneElement{};

// Sets the matrix; that of a container or group moves the whole content.
inline constexpr Slot<Table::ZURIdidWrite, 7, void(CoreElement element, FixedMatrix const* matrix)> SetMatrix{};
inline constexpr Slot<Table::ZURIdidWrite, 166, void(CoreElement element, DoubleMatrix const* matrix)>
    SetMatrixDouble{};

// Refers to the clip itself, not a copy; null removes it.
inline constexpr Slot<Table::ZURIdidWrite, 8, void(CoreElement element, CoreClip clip)> SetClip{};

// Copies the whole record, whatever its marks say, and adds references of its own.
inline constexpr Slot<Table::ZURIdidWrite, 6,
                      void(CoreElement element, CoreGraphicStateRecord const* state, uint32_t size)>
    SetGraphicState{};

// ---- Optional content -----------------------------------------------------------------------------------------------

// Sets that of a container or form. A container with another tag is written inside an "OC" sequence.
inline constexpr Slot<Table::ZURIdidWrite, 115, void(CoreElement element, CoreOCMD membership)> SetMembership{};
inline constexpr Slot<Table::ZURIdidWrite, 116, void(CoreElement element)> RemoveMembership{};

// Removes what the context hides, at every depth, and the memberships of the rest. Non-zero when done.
inline constexpr Slot<Table::ZURIdidWrite, 117, Bool16(CoreContent content, CoreOCContext context)>
    FlattenOptionalContent{};

// ---- Containers and groups ------------------------------------------------------------------------------------------

// Empty. Atom::None is no tag, written as "Span". `properties` may be null.
inline constexpr Slot<Table::ZURIdidWrite, 48, CoreElement(Atom tag, QorObj const* properties, Bool16 isInline)>
    CreateContainer{};
inline constexpr Slot<Table::ZURIdidWrite, 49, void(CoreElement container, Atom tag)> SetTag{};

// Holds the content itself, not a copy. BadArgument when that would make a circle. So do SetGroupContent and
// SetFormContent.
inline constexpr Slot<Table::ZURIdidWrite, 51, void(CoreElement container, CoreContent content)> SetContainerContent{};

// Empty.
inline constexpr Slot<Table::ZURIdidWrite, 62, CoreElement()> CreateGroup{};
inline constexpr Slot<Table::ZURIdidWrite, 63, void(CoreElement group, CoreContent content)> SetGroupContent{};

// ---- Forms ----------------------------------------------------------------------------------------------------------

// Form element over an XObject. `resources` serve where the XObject has none; `matrix` includes the XObject's own, as
// ZURIdidRead::GetMatrix answers it. The first is for one that CreateFormObject has just made: as the look of an
// annotation, it is drawn in the page's space.
inline constexpr Slot<Table::ZURIdidWrite, 29,
                      CoreElement(QorObj const* xobject, QorObj const* resources, FixedMatrix const* matrix)>
    CreateForm{};
inline constexpr Slot<Table::ZURIdidWrite, 167,
                      CoreElement(QorObj const* xobject, QorObj const* resources, DoubleMatrix const* matrix)>
    CreateFormDouble{};

// A new reference to the form's live content: edits reach the XObject without a further call, before anything reads its
// stream, copies or saves it.
inline constexpr Slot<Table::ZURIdidWrite, 30, CoreContent(CoreElement form)> GetFormContent{};

// Rewrites the XObject's stream and resources in its own document.
inline constexpr Slot<Table::ZURIdidWrite, 131, void(CoreElement form, CoreContent content)> SetFormContent{};

// Copy with an XObject of its own, in the same document.
inline constexpr Slot<Table::ZURIdidWrite, 132, CoreElement(CoreElement form)> CloneForm{};

// Writes the content into `store` as a form XObject; answers its stream and resource dictionary. The content stays as
// it is. `flags` is 2.
inline constexpr Slot<Table::ZURIdidWrite, 2,
                      void(CoreContent content, uint32_t flags, CoreContentRecord const* info, uint32_t size,
                           QorDoc store, CoreFilterListRecord const* filters, QorObj* xobject, QorObj* resources)>
    CreateFormObject{};
inline constexpr Slot<Table::ZURIdidWrite, 3,
                      void(CoreContent content, uint32_t flags, CoreContentDoubleRecord const* info, uint32_t size,
                           QorDoc store, CoreFilterListRecord const* filters, QorObj* xobject, QorObj* resources)>
    CreateFormObjectDouble{};

// ---- Paths ----------------------------------------------------------------------------------------------------------

// Makes a path without data and paint operation; default graphic state, identity matrix.
inline constexpr Slot<Table::ZURIdidWrite, 20, CoreElement()> CreatePath{};

// Replaces the data; `size` in bytes. A PathOperator is an integer, the coordinates that follow it are Fixed.
// BadArgument, path unchanged, for an unknown operator or data that end inside one.
inline constexpr Slot<Table::ZURIdidWrite, 18, void(CoreElement path, int32_t const* words, uint32_t size)>
    SetPathData{};

// Appends one operator; unused values are 0. A line or curve without a current point starts at its first point.
inline constexpr Slot<Table::ZURIdidWrite, 57,
                      void(CoreElement path, PathOperator op, Fixed a, Fixed b, Fixed c, Fixed d, Fixed e, Fixed f)>
    AddSegment{};

// Both for coordinates of any size: operators, each with its numbers behind it. Adding takes one operator.
inline constexpr Slot<Table::ZURIdidWrite, 1001, void(CoreElement path, double const* numbers, uint32_t count)>
    SetPathNumbers{};
inline constexpr Slot<Table::ZURIdidWrite, 1002, void(CoreElement path, double const* numbers, uint32_t count)>
    AddPathNumbers{};
inline constexpr Slot<Table::ZURIdidWrite, 19, void(CoreElement path, PaintOp flags)> SetPaintOp{};

// ---- Clips ----------------------------------------------------------------------------------------------------------

// Empty; clips nothing.
inline constexpr Slot<Table::ZURIdidWrite, 27, CoreClip()> CreateClip{};

// Deep.
inline constexpr Slot<Table::ZURIdidWrite, 65, CoreClip(CoreClip clip)> CloneClip{};

// Position as in InsertElement. Paths and texts only; the clip is the intersection of all.
inline constexpr Slot<Table::ZURIdidWrite, 25, void(CoreClip clip, int32_t after, CoreElement element)>
    InsertClipElement{};

// BadIndex, clip unchanged, when the range leaves the list.
inline constexpr Slot<Table::ZURIdidWrite, 26, void(CoreClip clip, int32_t index, int32_t count)> RemoveClipElements{};

// ---- Texts ----------------------------------------------------------------------------------------------------------

// Makes a text without runs.
inline constexpr Slot<Table::ZURIdidWrite, 17, CoreElement()> CreateText{};

// Sets as many lines as the text needs, from the top of the box down: wrapped, aligned, each script ordered and joined
// as it is written. Other fonts help out for characters that this one lacks. `font` is a name, also one that forms use,
// such as "Helv"; null without such a font.
inline constexpr Slot<Table::ZURIdidWrite, 1000,
                      CoreElement(CoreTextHandle text, Atom font, CoreTextBoxRecord const* box)>
    CreateTextInBox{};

// Puts the run itself, not a copy, into the text; position as in InsertElement. A run that another text holds is
// copied.
inline constexpr Slot<Table::ZURIdidWrite, 129, void(CoreElement text, int32_t after, CoreElement run)> InsertRun{};

// BadIndex, text unchanged, when the range leaves the list.
inline constexpr Slot<Table::ZURIdidWrite, 130, void(CoreElement text, int32_t index, int32_t count)> RemoveRuns{};

// Adds one run of glyph numbers with their Unicode values, laid out by their widths; position as in InsertElement.
// `flags` has no effect, `reserved` is null.
inline constexpr Slot<Table::ZURIdidWrite, 133,
                      void(CoreElement text, uint32_t flags, int32_t after, CoreGlyphRunRecord const* glyphs,
                           CoreFont font, CoreGraphicStateRecord const* state, uint32_t stateSize,
                           CoreTextStateRecord const* textState, uint32_t textStateSize, FixedMatrix const* matrix,
                           void const* reserved)>
    InsertGlyphs{};

// Splits the run before the character; nothing at the start of a run. Looks unchanged.
inline constexpr Slot<Table::ZURIdidWrite, 52, void(CoreElement text, int32_t charIndex)> SplitRun{};

// Sets the matrix of the run at the index.
inline constexpr Slot<Table::ZURIdidWrite, 114, void(CoreElement text, int32_t run, FixedMatrix const* matrix)>
    SetItemMatrix{};
inline constexpr Slot<Table::ZURIdidWrite, 168, void(CoreElement text, int32_t run, DoubleMatrix const* matrix)>
    SetItemMatrixDouble{};
inline constexpr Slot<Table::ZURIdidWrite, 13, void(CoreElement text, int32_t run, FixedMatrix const* matrix)>
    SetTextMatrix{};

// ---- Text runs ------------------------------------------------------------------------------------------------------

// The codes stay as they are.
inline constexpr Slot<Table::ZURIdidWrite, 122, void(CoreElement run, CoreFont font)> SetRunFont{};
inline constexpr Slot<Table::ZURIdidWrite, 123, void(CoreElement run, FixedMatrix const* matrix)> SetRunMatrix{};

// Works as SetGraphicState.
inline constexpr Slot<Table::ZURIdidWrite, 125,
                      void(CoreElement run, CoreGraphicStateRecord const* state, uint32_t size)>
    SetRunGraphicState{};

// Replaces the codes. They are codes of the run's font, not text: who has text makes a run with KXExtras::CreateTextRun
// and copies its bytes.
inline constexpr Slot<Table::ZURIdidWrite, 126, void(CoreElement run, uint8_t const* bytes, uint32_t length)>
    SetRunBytes{};

// ---- Images and PostScript ------------------------------------------------------------------------------------------

// Image XObject in the thread's temporary document. `flags` 0: raw samples, which the engine encodes with the filter;
// 1: data already encoded with it. The data come from `stream`, or from `data` when that is null. `filters` null or
// empty: stored plain. A mask ignores `space`; `color` would paint it.
inline constexpr Slot<Table::ZURIdidWrite, 23,
                      CoreElement(CoreImageRecord const* info, uint32_t size, FixedMatrix const* matrix, uint32_t flags,
                                  CoreColorSpace space, CoreColorSpecRecord const* color,
                                  CoreFilterListRecord const* filters, CoreStream stream, void const* data,
                                  uint64_t length)>
    CreateImage{};
inline constexpr Slot<Table::ZURIdidWrite, 158,
                      CoreElement(CoreImageRecord const* info, uint32_t size, DoubleMatrix const* matrix,
                                  uint32_t flags, CoreColorSpace space, CoreColorSpecRecord const* color,
                                  CoreFilterListRecord const* filters, CoreStream stream, void const* data,
                                  uint64_t length)>
    CreateImageDouble{};

// The same in a document; a null store is the temporary one.
inline constexpr Slot<Table::ZURIdidWrite, 141,
                      CoreElement(CoreImageRecord const* info, uint32_t size, FixedMatrix const* matrix, uint32_t flags,
                                  CoreColorSpace space, CoreColorSpecRecord const* color,
                                  CoreFilterListRecord const* filters, CoreStream stream, void const* data,
                                  uint64_t length, QorDoc store)>
    CreateImageInStore{};

// Image element over an existing image XObject. The last two are null: everything comes from the stream.
inline constexpr Slot<Table::ZURIdidWrite, 161,
                      CoreElement(QorObj const* stream, DoubleMatrix const* matrix, CoreColorSpace space,
                                  CoreColorSpecRecord const* color)>
    CreateImageFromObject{};

// Exactly height × ⌈width × components × bits ÷ 8⌉, whatever the data hold: the size for every sample buffer.
inline constexpr Slot<Table::ZURIdidWrite, 150, uint64_t(CoreElement image)> GetSampleByteCount{};

// Replaces "Decode"; `count` 0 removes it.
inline constexpr Slot<Table::ZURIdidWrite, 66, void(CoreElement image, Fixed const* values, uint32_t count)>
    SetDecode{};

// Changes the entry, not the samples. To put the old space back later, hold a reference to it.
inline constexpr Slot<Table::ZURIdidWrite, 111, void(CoreElement image, CoreColorSpace space)> SetImageColorSpace{};

// Copied when it lives in another store. Sizes may differ. Null removes it.
inline constexpr Slot<Table::ZURIdidWrite, 93, void(CoreElement image, CoreElement mask)> SetSoftMask{};

// Sets the matte of a soft mask.
inline constexpr Slot<Table::ZURIdidWrite, 94, void(CoreElement mask, Fixed const* matte, uint32_t count)> SetMatte{};

// Element over a PostScript XObject; kept on writing, not drawn.
inline constexpr Slot<Table::ZURIdidWrite, 34, CoreElement(QorObj const* stream)> CreatePostScript{};

// ---- Fonts ----------------------------------------------------------------------------------------------------------

// Simple font with "WinAnsiEncoding", its own encoding when symbolic; composite for a "Type0" system font.
inline constexpr Slot<Table::ZURIdidWrite, 37, CoreFont(CoreSystemFont font, FontCreateFlags flags)> CreateFont{};

// Type 0 font with a ToUnicode map; with an Identity CMap its two-byte codes are glyph numbers.
inline constexpr Slot<Table::ZURIdidWrite, 106,
                      CoreFont(CoreSystemFont font, CoreCMap cmap, Atom name, FontCreateFlags flags)>
    CreateCompositeFont{};

// Identity-H, Identity-V or a predefined CMap; BadArgument for any other name.
inline constexpr Slot<Table::ZURIdidWrite, 103, CoreCMap(Atom name)> CreateCMap{};

// Null when the object is no font dictionary. A dictionary that the engine wrote gives the font it was written from.
inline constexpr Slot<Table::ZURIdidWrite, 36, CoreFont(QorObj const* dict)> CreateFontFromObject{};

// Embeds the glyphs used in `store` so far, with widths and ToUnicode; glyphs used later follow with the save. A font
// not used there yet is embedded by the save. Already embedded: nothing. Raises CannotEmbed when its licence forbids
// it.
inline constexpr Slot<Table::ZURIdidWrite, 108, void(CoreFont font, QorDoc store)> EmbedFont{};

// The same, but raises CannotEmbed also when `store` does not use the font.
inline constexpr Slot<Table::ZURIdidWrite, 56, void(CoreFont font, QorDoc store)> EmbedUsedFont{};

// First step before a save: embeds the font when it waits for that. Nothing for other fonts.
inline constexpr Slot<Table::ZURIdidWrite, 110, void(CoreFont font, QorDoc store)> EmbedPendingFont{};

// Second step before a save: brings widths and ToUnicode up to date. Nothing for fonts that the engine did not make.
inline constexpr Slot<Table::ZURIdidWrite, 109, void(CoreFont font, QorDoc store)> CompleteFont{};

// Drops what the engine cached for a document that a save has left on its new file. Handles stay good.
inline constexpr Slot<Table::ZURIdidWrite, 55, void(CoreDoc document)> FinishSave{};

// ---- Color spaces, patterns and colors ----------------------------------------------------------------------------

// DeviceGray, DeviceRGB, DeviceCMYK, DeviceRGBA, Lab, LabA, Pattern; CalCMYK counts as DeviceCMYK. Any other name:
// BadArgument.
inline constexpr Slot<Table::ZURIdidWrite, 38, CoreColorSpace(Atom family)> CreateNamedColorSpace{};

// Makes a space from a name or array; BadArgument when it is no color space or refers to itself.
inline constexpr Slot<Table::ZURIdidWrite, 39, CoreColorSpace(QorObj const* object)> CreateColorSpaceFromObject{};

// `*params` is the address of the family's record, or for "Pattern" the base CoreColorSpace itself. The new space holds
// references of its own and reads a profile stream to its end before returning.
inline constexpr Slot<Table::ZURIdidWrite, 59, CoreColorSpace(Atom family, void const* const* params)>
    CreateColorSpace{};

// "DefaultGray", "DefaultRGB" or "DefaultCMYK" of the resources; null removes it.
inline constexpr Slot<Table::ZURIdidWrite, 149, void(CoreContent content, Atom name, CoreColorSpace space)>
    SetDefaultColorSpace{};

// Makes a pattern over a tiling stream or shading-pattern dictionary.
inline constexpr Slot<Table::ZURIdidWrite, 53, CorePattern(QorObj const* object)> CreatePattern{};
inline constexpr Slot<Table::ZURIdidWrite, 60, CoreDeviceNColors(Fixed const* values, int32_t count)>
    CreateDeviceNColors{};

// ---- Extended graphic states ----------------------------------------------------------------------------------------

// Makes a state with an empty dictionary in `store`.
inline constexpr Slot<Table::ZURIdidWrite, 84, CoreExtGState(QorDoc store)> CreateExtGState{};
inline constexpr Slot<Table::ZURIdidWrite, 88, void(CoreExtGState state, Fixed opacity)> SetFillOpacity{};
inline constexpr Slot<Table::ZURIdidWrite, 89, void(CoreExtGState state, Fixed opacity)> SetStrokeOpacity{};
inline constexpr Slot<Table::ZURIdidWrite, 90, void(CoreExtGState state, Atom mode)> SetBlendMode{};
inline constexpr Slot<Table::ZURIdidWrite, 91, void(CoreExtGState state, Bool16 on)> SetAlphaIsShape{};
inline constexpr Slot<Table::ZURIdidWrite, 86, void(CoreExtGState state, Bool16 on)> SetFillOverprint{};

// Changes strokes only: the fill overprint keeps its effect.
inline constexpr Slot<Table::ZURIdidWrite, 87, void(CoreExtGState state, Bool16 on)> SetStrokeOverprint{};
inline constexpr Slot<Table::ZURIdidWrite, 85, void(CoreExtGState state, int32_t mode)> SetOverprintMode{};
inline constexpr Slot<Table::ZURIdidWrite, 100, void(CoreExtGState state, Bool16 on)> SetTextKnockout{};
inline constexpr Slot<Table::ZURIdidWrite, 112, void(CoreExtGState state, Bool16 on)> SetStrokeAdjust{};

}  // namespace ZURIdidWrite
