// Runs each piece of a document's content once: pages, forms, patterns, glyphs, masks and the looks of annotations,
// whether anything paints with them or not. The sink answers false to BeginForm.
#pragma once

#include <functional>

#include "engine/content/content_source.h"
#include "engine/content/sink.h"
#include "engine/document/document.h"

// `reach` hears which page comes next, and may raise. Answers whether all of it could be read.
bool RunAllContent(Document& document, Sink& sink, std::function<void(int32_t page)> const& reach = {});

// The same for those who run it themselves. Its owner is the page, or the stream of any other content.
bool ForEachContent(Document& document, std::function<void(ContentSource const& source)> const& take,
                    std::function<void(int32_t page)> const& reach = {});
