// What a dictionary is that was met on a walk through everything, whatever leads to it. Pages call their fonts and
// pictures as they like, "FT" or "EF" among others, so that a key alone tells nothing: its value has to fit, too.
#pragma once

#include "engine/api/types.h"

bool IsAnnotation(QorObj object);
bool IsField(QorObj object);  // with a kind of its own
bool IsPageOrNode(QorObj object);
bool IsTag(QorObj object);
bool HasFiles(QorObj object);  // as the specification of an attachment
