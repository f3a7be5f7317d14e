// Documents, their pages, and every structure that hangs off them. Rules for all functions:
//
// - Functions that ask whether a handle is valid, compare two, or answer the object behind one take null and stale
//   handles and answer 0 or the null object. Those that release, close or free ignore them. All others raise
//   BadArgument, and BadIndex for an index outside its list.
// - Results are borrowed and live as long as their document, unless a comment names the function that ends them.
// - A CoreTextHandle stays the caller's; functions that read a text replace its content. `char` text is UTF-8.
// - Indexes count from 0. Coordinates beyond 16.16 saturate.
// - The caller tests permissions with RequestPermission; only CanCopyAnnotation and CanPasteAnnotation do so too.
#pragma once

#include "engine/api/raruziv_annotations.h"
#include "engine/api/raruziv_attachments.h"
#include "engine/api/raruziv_documents.h"
#include "engine/api/raruziv_drawing.h"
#include "engine/api/raruziv_layers.h"
#include "engine/api/raruziv_navigation.h"
#include "engine/api/raruziv_text.h"
#include "engine/api/raruziv_trees.h"
