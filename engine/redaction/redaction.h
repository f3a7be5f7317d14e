// Removes what marks for redaction cover, for good.
#pragma once

#include <vector>

#include "engine/document/document.h"

// These marks, or all that the document has (null). With the marks go annotations and form fields beneath them, what
// tells of the content elsewhere on its page and in the structure tree, previews, and the form's XFA data. What belongs
// to the whole document stays where readers see it, such as bookmarks, its metadata and attachments. Where nobody sees
// it, such as in scripts, it loses words that are gone from the page. From then on the document has to be saved as a
// whole. Raises, with nothing changed, for marks that are on no page, and for what cannot be removed faithfully.
void ApplyRedactions(Document& document, std::vector<QorObj> const* marks);
