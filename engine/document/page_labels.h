// The labels under which viewers show the pages.
#pragma once

#include "engine/document/document.h"

// Pages come or go at an index, and the labels stay with theirs. New pages go on with the label before them.
void LabelsFollowInsertion(Document& document, int32_t index, int32_t count, int32_t countBefore);
void LabelsFollowDeletion(Document& document, int32_t index, int32_t count, int32_t countBefore);
