// Optional content: groups, memberships, contexts and configurations. Lists of groups end with a null handle. Rules for
// all functions: raruziv.h.
#pragma once

#include "engine/api/codes_layers.h"
#include "engine/api/records.h"
#include "engine/api/slot.h"
#include "engine/api/types.h"

using CoreConfigProc = Bool16 (*)(CoreOCConfig config, void* data);  // 0 stops

namespace RARuziv {

// ---- Groups ---------------------------------------------------------------------------------------------------------

// All groups in file order, or null; for BrioSupport::Free.
inline constexpr Slot<Table::RARuziv, 482, CoreOCG*(CoreDoc doc)> GetGroups{};

// Makes a group, on by default, and the document's optional-content entries when missing.
inline constexpr Slot<Table::RARuziv, 400, CoreOCG(CoreDoc doc, CoreTextHandle name)> CreateGroup{};

// Removes it from all lists and configurations. What it marked stays and is always visible.
inline constexpr Slot<Table::RARuziv, 402, void(CoreOCG group)> DestroyGroup{};

// Makes everything that refers to `group` refer to `by`; `group` itself stays.
inline constexpr Slot<Table::RARuziv, 483, void(CoreOCG group, CoreOCG by)> ReplaceGroup{};
inline constexpr Slot<Table::RARuziv, 403, QorObj(CoreOCG group)> GetGroupObject{};

// The same value each time.
inline constexpr Slot<Table::RARuziv, 404, CoreOCG(QorObj object)> GetGroupFromObject{};

// A new text, for HXExtra::DestroyText.
inline constexpr Slot<Table::RARuziv, 407, CoreTextHandle(CoreOCG group)> GetGroupName{};
inline constexpr Slot<Table::RARuziv, 406, void(CoreOCG group, CoreTextHandle name)> SetGroupName{};

// Names such as "View" and "Design": a new list ended by Atom::None, never null, for BrioSupport::Free.
inline constexpr Slot<Table::RARuziv, 415, Atom*(CoreOCG group)> GetGroupIntents{};

// An empty list removes the entry.
inline constexpr Slot<Table::RARuziv, 414, void(CoreOCG group, Atom const* intents)> SetGroupIntents{};

// ---- Memberships ----------------------------------------------------------------------------------------------------

// `expression` is the null object for none.
inline constexpr Slot<Table::RARuziv, 522,
                      CoreOCMD(CoreDoc doc, CoreOCG const* groups, VisibilityPolicy policy, QorObj expression)>
    CreateMembership{};
inline constexpr Slot<Table::RARuziv, 425, QorObj(CoreOCMD membership)> GetMembershipObject{};

// A new list, or null; for BrioSupport::Free.
inline constexpr Slot<Table::RARuziv, 428, CoreOCG*(CoreOCMD membership)> GetMembershipGroups{};

// AnyOn when the entry is missing.
inline constexpr Slot<Table::RARuziv, 429, VisibilityPolicy(CoreOCMD membership)> GetMembershipPolicy{};

// 1 and the array when it has a visibility expression.
inline constexpr Slot<Table::RARuziv, 523, Bool16(CoreOCMD membership, QorObj* expression)> GetMembershipExpression{};

// ---- Contexts: what is shown now ------------------------------------------------------------------------------------

// What the document shows by default, the same value each time; never freed by callers.
inline constexpr Slot<Table::RARuziv, 439, CoreOCContext(CoreDoc doc)> GetDocumentContext{};

// Makes a context with the states of the default configuration, for DestroyContext.
inline constexpr Slot<Table::RARuziv, 444, CoreOCContext(CoreDoc doc)> CreateContext{};

// Freed with its document at the latest.
inline constexpr Slot<Table::RARuziv, 442, CoreOCContext(CoreOCContext context)> CopyContext{};

// Ends what CreateContext or CopyContext made.
inline constexpr Slot<Table::RARuziv, 438, void(CoreOCContext context)> DestroyContext{};

// No reference is added.
inline constexpr Slot<Table::RARuziv, 440, CoreDoc(CoreOCContext context)> GetContextDocument{};
inline constexpr Slot<Table::RARuziv, 416, Bool16(CoreOCG group, CoreOCContext context)> GetGroupState{};

// Changes the context only, not the file.
inline constexpr Slot<Table::RARuziv, 417, void(CoreOCG group, CoreOCContext context, Bool16 on)> SetGroupState{};

// Gives the states in the order of the list.
inline constexpr Slot<Table::RARuziv, 445, void(CoreOCContext context, CoreOCG const* groups, Bool16* states)>
    GetGroupStates{};
inline constexpr Slot<Table::RARuziv, 446, void(CoreOCContext context, CoreOCG const* groups, Bool16 const* states)>
    SetGroupStates{};
inline constexpr Slot<Table::RARuziv, 451, DrawOptionalContent(CoreOCContext context)> GetDrawMode{};

// Whether drawing obeys the states.
inline constexpr Slot<Table::RARuziv, 450, void(CoreOCContext context, DrawOptionalContent mode)> SetDrawMode{};

// ---- Configurations: what the file says -----------------------------------------------------------------------------

// Null when the document has no optional content. A missing one is made and stored: callers could not make it.
inline constexpr Slot<Table::RARuziv, 463, CoreOCConfig(CoreDoc doc)> GetDefaultConfiguration{};

// The default one first, then the others in file order.
inline constexpr Slot<Table::RARuziv, 479, void(CoreDoc doc, CoreConfigProc proc, void* data)> EnumConfigurations{};

// The last in the document's list.
inline constexpr Slot<Table::RARuziv, 461, CoreOCConfig(CoreDoc doc)> CreateConfiguration{};
inline constexpr Slot<Table::RARuziv, 465, QorObj(CoreOCConfig config)> GetConfigurationObject{};

// A new text, for HXExtra::DestroyText; null without a name.
inline constexpr Slot<Table::RARuziv, 474, CoreTextHandle(CoreOCConfig config)> GetConfigurationName{};
inline constexpr Slot<Table::RARuziv, 473, void(CoreOCConfig config, CoreTextHandle name)> SetConfigurationName{};

// Works as that of groups.
inline constexpr Slot<Table::RARuziv, 478, Atom*(CoreOCConfig config)> GetConfigurationIntents{};
inline constexpr Slot<Table::RARuziv, 477, void(CoreOCConfig config, Atom const* intents)> SetConfigurationIntents{};

// New lists, null where the entry is missing; for BrioSupport::Free.
inline constexpr Slot<Table::RARuziv, 472, void(CoreOCConfig config, BaseState* baseState, CoreOCG** on, CoreOCG** off)>
    GetConfigurationState{};

// A null list removes the entry, an empty one stores an empty array. May get the lists of GetConfigurationState back.
inline constexpr Slot<Table::RARuziv, 471,
                      void(CoreOCConfig config, BaseState baseState, CoreOCG const* on, CoreOCG const* off)>
    SetConfigurationState{};

// The live array; a missing one is made and stored.
inline constexpr Slot<Table::RARuziv, 467, void(CoreOCConfig config, QorObj* order)> GetConfigurationOrder{};

// ---- Flattening -----------------------------------------------------------------------------------------------------

// Deletes what the context hides, forms and annotations included, and unmarks the rest; 1 on success.
inline constexpr Slot<Table::RARuziv, 487, Bool16(CorePage page, CoreOCContext context)> FlattenPageContent{};

// Does so for every page, then removes the document's optional-content entries.
inline constexpr Slot<Table::RARuziv, 488, Bool16(CoreDoc doc, CoreOCContext context)> FlattenDocumentContent{};

}  // namespace RARuziv
