// Numbers by which callers see whether a list is still what they know, so that they need not read it again at each
// index.
#pragma once

#include "engine/api/slot.h"
#include "engine/api/types.h"

// Lists that belong to a document as a whole.
enum class DocumentList : int32_t { Attachments, Layers };

namespace RARuziv {

// Changes when items come to the list, go, or change their places.
inline constexpr Slot<Table::RARuziv, 1004, uint64_t(CoreDoc doc, DocumentList list)> GetListVersion{};

}  // namespace RARuziv

namespace ZURIdidRead {

// Changes when the path does.
inline constexpr Slot<Table::ZURIdidRead, 1001, uint64_t(CoreElement path)> GetPathVersion{};

}  // namespace ZURIdidRead
