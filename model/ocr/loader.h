// Starts what recognises text; plugin.h tells where it lies.
#pragma once

#include "ocr/plugin.h"

// Throws std::runtime_error when there is no such engine, or when it does not start.
std::unique_ptr<OCREngine> LoadOCREngine(COCRParams const& parameters);
