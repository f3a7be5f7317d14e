// Pages drawn onto the surfaces of callers, which are contexts of the Cairo library. Only cairo_surface.cpp knows it.
#pragma once

#include "engine/render/page_drawing.h"

// `drawing` has no bitmap, and its matrix leads to the context's current space. Draws what the context's clip lets
// through, with as many pixels as the surface has; on paper, such as that of a PDF file, with its fallback resolution.
// Raises BadArgument for null, and when the context is in error.
void DrawOntoSurface(Document& document, QorObj page, void* context, PageDrawing drawing);
