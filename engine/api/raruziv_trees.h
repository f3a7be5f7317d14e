// Name trees and number trees. Rules for all functions: raruziv.h.
#pragma once

#include "engine/api/slot.h"
#include "engine/api/types.h"

namespace RARuziv {

// ---- Name trees of a document, by their key in its name dictionary --------------------------------------------------

// The invalid tree when missing.
inline constexpr Slot<Table::RARuziv, 326, CoreNameTree(CoreDoc doc, Atom name)> GetDocumentNameTree{};

// Makes a missing tree; an existing one is kept.
inline constexpr Slot<Table::RARuziv, 327, CoreNameTree(CoreDoc doc, Atom name)> CreateDocumentNameTree{};

// A missing key is no error.
inline constexpr Slot<Table::RARuziv, 328, void(CoreDoc doc, Atom name)> RemoveDocumentNameTree{};

// ---- Name trees -----------------------------------------------------------------------------------------------------

// Empty, attached nowhere.
inline constexpr Slot<Table::RARuziv, 317, CoreNameTree(CoreDoc doc)> CreateNameTree{};

// The tree over a root dictionary; the invalid tree for the null object.
inline constexpr Slot<Table::RARuziv, 318, CoreNameTree(QorObj root)> GetNameTreeFromObject{};
inline constexpr Slot<Table::RARuziv, 319, QorObj(CoreNameTree tree)> GetNameTreeObject{};

// 1 while the root is a live dictionary.
inline constexpr Slot<Table::RARuziv, 320, Bool16(CoreNameTree tree)> IsNameTreeValid{};
inline constexpr Slot<Table::RARuziv, 321, Bool16(CoreNameTree a, CoreNameTree b)> IsSameNameTree{};

// 1 and the value when found; `value` is untouched otherwise. Keys are bytes and may hold zeros.
inline constexpr Slot<Table::RARuziv, 323, Bool16(CoreNameTree tree, char const* key, int32_t length, QorObj* value)>
    GetName{};

// Stores or replaces; the key is a string object, ordered by its bytes. A value of another document is copied in.
inline constexpr Slot<Table::RARuziv, 322, void(CoreNameTree tree, QorObj key, QorObj value)> PutName{};

// A missing key is no error.
inline constexpr Slot<Table::RARuziv, 324, void(CoreNameTree tree, char const* key, int32_t length)> RemoveName{};

// All entries in key order until the procedure answers 0; answers 1 when it reached the end. A tree that loops raises.
inline constexpr Slot<Table::RARuziv, 325, Bool16(CoreNameTree tree, CoreEntryProc proc, void* data)> EnumNames{};

// ---- Number trees ---------------------------------------------------------------------------------------------------

// All as for name trees; keys may be negative.
inline constexpr Slot<Table::RARuziv, 350, CoreNumberTree(CoreDoc doc)> CreateNumberTree{};
inline constexpr Slot<Table::RARuziv, 351, CoreNumberTree(QorObj root)> GetNumberTreeFromObject{};
inline constexpr Slot<Table::RARuziv, 352, QorObj(CoreNumberTree tree)> GetNumberTreeObject{};
inline constexpr Slot<Table::RARuziv, 353, Bool16(CoreNumberTree tree)> IsNumberTreeValid{};
inline constexpr Slot<Table::RARuziv, 354, Bool16(CoreNumberTree a, CoreNumberTree b)> IsSameNumberTree{};
inline constexpr Slot<Table::RARuziv, 356, Bool16(CoreNumberTree tree, int32_t key, QorObj* value)> GetNumber{};
inline constexpr Slot<Table::RARuziv, 355, void(CoreNumberTree tree, int32_t key, QorObj value)> PutNumber{};
inline constexpr Slot<Table::RARuziv, 357, void(CoreNumberTree tree, int32_t key)> RemoveNumber{};

}  // namespace RARuziv
