// Names in the structure tree that programs make up as they like, even of the text: types, classes and IDs.
#pragma once

#include <vector>

#include "engine/redaction/document_parts.h"
#include "engine/redaction/redacted_words.h"

// A name for marked content that has lost something: one that all programs know.
Atom PlainTag(Document& document, Atom tag);

// Others take the places of those that only these elements have, and of those with words of the redacted text. They
// stand for the same.
void RenameTags(Document& document, DocumentParts const& parts, std::vector<QorObj> const& elements,
                RedactedWords const& redacted);
