// Takes out of resources what their content never names, such as the fonts and pictures of other pages.
#pragma once

#include "engine/document/document.h"

// Where content cannot be read for certain, all that it may name stays; so does what form fields may need.
void DropUnusedResources(Document& document);
