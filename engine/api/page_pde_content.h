// Hands out the content of pages and writes it back. The rules are those of zuridid_read.h. `flags` is always 0.
#pragma once

#include "engine/api/slot.h"
#include "engine/api/types.h"

namespace PagePDEContent {

// The page's live content: every acquisition of one page gives the same one. Each is given back with ReleaseContent,
// not with ZURIdidRead::Release. The caller tests permissions.
inline constexpr Slot<Table::PagePDEContent, 1, CoreContent(CorePage page, uint32_t flags)> AcquireContent{};

// Gives one acquisition back; a null `content` means that of the page. Edits not yet written are kept while the
// document is open. Stale handles are ignored.
inline constexpr Slot<Table::PagePDEContent, 2, void(CorePage page, CoreContent content)> ReleaseContent{};

// Writes the edited content and its resources into the page; objects of other documents are copied in, once per
// document. Untouched elements keep their operators and numbers. Nothing when nothing was edited; the page stays as it
// was when it fails.
inline constexpr Slot<Table::PagePDEContent, 15, void(CorePage page, uint32_t flags)> WriteContent{};

}  // namespace PagePDEContent
