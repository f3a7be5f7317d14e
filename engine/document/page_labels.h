// The labels under which viewers show the pages.
#pragma once

#include "engine/document/document.h"

// The label of a page that is a name, not a number. Null for others.
QorObj NameOfPage(Document& document, int32_t page);

// Pages come or go at an index. A single one may bring its name along; others go on with the numbers before them, or
// else with those behind them.
void LabelsFollowInsertion(Document& document, int32_t index, int32_t count, int32_t countBefore, QorObj name);
void LabelsFollowDeletion(Document& document, int32_t index, int32_t count, int32_t countBefore);
