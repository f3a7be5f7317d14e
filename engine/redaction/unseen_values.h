// What form fields and content keep that nobody sees.
#pragma once

#include <string>

#include "engine/document/document.h"
#include "engine/redaction/redacted_words.h"

std::u16string TextsOf(QorObj annotation);         // of the field, where it is one, and notes
bool IsHidden(QorObj annotation);                  // on the screen and on paper
std::u16string DescriptionsOf(QorObj properties);  // of marked content

// Looks from before the present values give way to new ones. Values that a field may go back to, and others beside the
// one it shows, go where they have words of the redacted text.
void RemoveUnseenValues(Document& document, RedactedWords const& redacted);
