// From a list of elements back to content.
#pragma once

#include <string>

#include "engine/content/element.h"

struct NewContent {
  std::string text;
  QorObj resources;  // a new dictionary, attached to nothing
};

// Composes the content for a document. Elements that nobody has touched keep their operators and numbers. What the
// content had under other names goes on, but for what only `oldText` used. Objects of other documents are copied in.
// Changes nothing that is there.
NewContent ComposeContent(Document& target, ElementList const& content, std::string_view oldText);

// Content as a compressed stream.
QorObj NewContentStream(Document& document, std::string_view text);
void ReplaceContentStream(QorObj stream, std::string_view text);
