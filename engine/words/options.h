// What callers may choose when words are found. All are off at first.
#pragma once

#include "engine/api/raruziv_text.h"

using WordOptions = CoreWordFinderRecord;
