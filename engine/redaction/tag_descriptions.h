// What tells of the content that an element of the structure tree has.
#pragma once

#include "engine/objects/object.h"

// Removes descriptions, also of marked content. Answers whether there was any.
bool RemoveDescriptions(QorObj properties);

// Attributes, such as those that a class stands for, without texts and places.
QorObj PlainAttributes(QorObj attributes);
