// The fields of a document's form, as far as pages take them along or leave them behind.
#pragma once

#include <cstdint>
#include <functional>
#include <unordered_set>
#include <vector>

#include "engine/document/document.h"

bool HasSignature(Document& document);  // whether a signature field holds one
bool IsSigned(QorObj field);            // whether it is such a field

// What a field or widget has, or else the nearest field above it.
QorObj InheritedEntry(QorObj field, Atom key);

// Every field and widget below the form, each once.
void ForEachField(Document& document, std::function<void(QorObj field)> const& procedure);
// Their handles. Valid until the document changes.
std::unordered_set<uint64_t> const& AllFields(Document& document);

// Takes these widgets, or all that pages have, out of the form, with the fields that have no others. The widgets
// themselves stay what they are.
void RemoveWidgets(Document& document, std::vector<QorObj> const& widgets);
void RemoveFields(Document& document, std::vector<QorObj> const& pages);

// Copies of another form's fields, or of this one's, join the form. Names that are taken get a number.
struct CopiedField {
  QorObj from, to;
};
void AddFields(Document& source, Document& target, std::vector<CopiedField> const& fields,
               std::function<QorObj(QorObj)> const& bring);
