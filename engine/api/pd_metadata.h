// XMP metadata of documents and of single objects.
//
// Results are new texts for HXExtra::DestroyText, never null: what is missing gives an empty text. Arguments are only
// read. A path is a property name, with /field and [index] for parts of it, such as xmpMM:History[0]/stEvt:when.
// Indexes count from 0.
//
// XMP and the information dictionary stay in step: setting a property that both have also sets the other one, here as
// in RARuziv::SetInfo.
#pragma once

#include "engine/api/slot.h"
#include "engine/api/types.h"

namespace PDMetadata {

// ---- Whole packets --------------------------------------------------------------------------------------------------

inline constexpr Slot<Table::PDMetadata, 1, CoreTextHandle(CoreDoc document)> GetPacket{};

// Text that is not well-formed XML raises; an empty text removes the packet.
inline constexpr Slot<Table::PDMetadata, 2, void(CoreDoc document, CoreTextHandle packet)> SetPacket{};

// Non-zero when the dictionary or stream has a "Metadata" stream; only then writes a text.
inline constexpr Slot<Table::PDMetadata, 3, Bool16(QorObj dictionary, CoreTextHandle* packet)> GetObjectPacket{};

// Works as SetPacket.
inline constexpr Slot<Table::PDMetadata, 4, void(QorObj dictionary, CoreTextHandle packet)> SetObjectPacket{};

// ---- Properties -----------------------------------------------------------------------------------------------------

// Gives the default one of a list of languages, the first item of another array.
inline constexpr Slot<Table::PDMetadata, 8,
                      CoreTextHandle(CoreDoc document, CoreTextHandle namespaceURI, CoreTextHandle path)>
    GetProperty{};

// Creates the packet and the property where missing. A prefix already bound to the namespace stays.
inline constexpr Slot<Table::PDMetadata, 9,
                      void(CoreDoc document, CoreTextHandle namespaceURI, CoreTextHandle prefix, CoreTextHandle path,
                           CoreTextHandle value)>
    SetProperty{};

// 0 for a missing property; 1 for one that is no array.
inline constexpr Slot<Table::PDMetadata, 14,
                      int32_t(CoreDoc document, CoreTextHandle namespaceURI, CoreTextHandle path)>
    CountItems{};
inline constexpr Slot<Table::PDMetadata, 12,
                      CoreTextHandle(CoreDoc document, CoreTextHandle namespaceURI, CoreTextHandle path, int32_t index)>
    GetItem{};

// Replaces the item; the index after the last one adds an item, any other outside raises.
inline constexpr Slot<Table::PDMetadata, 13,
                      void(CoreDoc document, CoreTextHandle namespaceURI, CoreTextHandle prefix, CoreTextHandle path,
                           int32_t index, CoreTextHandle value)>
    SetItem{};

// ---- Keywords -------------------------------------------------------------------------------------------------------

// "Keywords" of the information dictionary, pdf:Keywords and dc:subject as one list without repeats, joined by "; ".
inline constexpr Slot<Table::PDMetadata, 10, CoreTextHandle(CoreDoc document)> GetMergedKeywords{};

// Writes that list to all three places.
inline constexpr Slot<Table::PDMetadata, 11, void(CoreDoc document)> MergeKeywords{};

}  // namespace PDMetadata
