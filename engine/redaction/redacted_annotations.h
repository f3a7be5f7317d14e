// The annotations that go with what is redacted.
#pragma once

#include <string>
#include <vector>

#include "engine/document/document.h"
#include "engine/redaction/redacted_area.h"
#include "engine/redaction/redacted_words.h"

// Whether one is a part of the page as its content is, such as a watermark: it loses what lies in the area, and stays.
bool IsPartOfPage(QorObj annotation);

// Lists annotations of a page that lie in the area, or show anything there, wherever they say that they lie; with
// replies to them and to these marks, but no marks for redaction. Text that they hide there, such as entries of a list
// that are scrolled out of sight, counts where it has redacted words.
std::vector<QorObj> AnnotationsIn(Document& document, QorObj page, RedactedArea const& area,
                                  std::vector<QorObj> const& marks, RedactedWords const& redacted);

// What its looks say, which may be more than its entries tell.
std::u16string ShownTextOf(Document& document, QorObj page, QorObj annotation);

// Reads what removing one will read, which may fail.
void ReadSurroundings(QorObj annotation);

// Removes annotations with their pop-ups and form fields, and the state that a group of buttons has from one.
void RemoveAnnotations(QorObj page, std::vector<QorObj> const& annotations);
