// Names of files, as actions and attachments have them: a string, or a dictionary with a name for each kind of system.
#pragma once

#include <string>
#include <string_view>

#include "engine/document/document.h"

// Makes a specification with "F" and "UF", attached to nothing.
QorObj NewFileSpecification(Document& document, std::u16string_view path);

// Empty when it names no file.
std::u16string FileNameIn(QorObj specification);

// What the name tells of its data, as archives have to say. Programs that read invoices take no others than "text/xml".
std::string_view MediaTypeOf(QorObj specification);
