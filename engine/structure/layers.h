// Optional content: groups that are on or off, and what they mark.
#pragma once

#include <string_view>
#include <vector>

#include "engine/document/document.h"

// Whether a context shows what is marked with a group or a membership; a null object marks nothing. A null context is
// the document's own.
bool IsShown(QorObj mark, CoreOCContext context);

// Raises BadArgument for a context of another document: it would show what is hidden here.
void CheckContext(Document const& document, CoreOCContext context);

// A context like the given one, while it lives, in which groups are as they are to be printed where the document says
// so; or else as the document has them, whatever it does to them for screens.
class PrintingContext {
 public:
  PrintingContext(Document& document, CoreOCContext context, bool appliesPrintStates = true);
  ~PrintingContext();
  PrintingContext(PrintingContext const&) = delete;
  PrintingContext& operator=(PrintingContext const&) = delete;
  CoreOCContext Get() const { return context_; }

 private:
  CoreDoc const document_;  // which may close first
  CoreOCContext context_;
};

// The copy of a whole document shows, by itself, what the context shows in the original.
void TakeLayerStates(Document& copy, Document& original, CoreOCContext context);

// Switches groups in the context so that it shows all of these marks. False, with the context unchanged, when no
// switching does it.
bool MakeShown(std::vector<QorObj> const& marks, CoreOCContext context);

// A new group, which is shown. One that is to be seen only on screens, only in print, or never, stays out of the lists
// that people see.
QorObj NewLayer(Document& document, std::u16string_view name);
QorObj NewHiddenLayer(Document& document, std::u16string_view name, bool isOnScreen, bool isInPrint);

// Writes into the lists of a configuration what it switches by itself when the file is opened, and no longer does so.
void StopAutomaticStates(Document& document, QorObj configuration);

// Destroys those of the groups to which nothing leads any more but the document's lists of them.
void DestroyUnusedGroups(Document& document, std::vector<QorObj> const& groups);

// Optional content that was copied into another document keeps the state in which the source shows it at first.
void AddCopiedLayers(Document& source, Document& target);
