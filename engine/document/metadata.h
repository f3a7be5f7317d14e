// What a document says about itself, as far as other modules change it.
#pragma once

#include <ctime>
#include <functional>
#include <string>
#include <vector>

#include "engine/document/document.h"
#include "engine/document/xmp.h"
#include "engine/objects/edits.h"

// The XMP of an object, in UTF-8; empty when it has none.
std::string ReadPacket(QorObj owner);
void WritePacket(QorObj owner, std::string const& text);

// Whether it says that it follows PDF/A or PDF/UA, which want all fonts embedded that anything is written in.
bool NeedsEmbeddedFonts(Document& document);
// Whether it says that it follows PDF/A-1, which wants to know which glyphs a part of a font has.
bool NeedsGlyphLists(Document& document);

// Writes when the document was saved last: in the information dictionary and in XMP, where it has them.
void EditDates(Document& document, time_t now, Edits& edits);

// What a new document says, in its information dictionary and in XMP.
struct InfoEntry {
  Atom key;
  std::u16string value;
};
void DescribeDocument(Document& document, std::vector<InfoEntry> const& entries);

// A new packet of what the information dictionary says, which first gets what only the old packet had, and of what
// `add` puts in. Of all other properties those stay that every program knows, and texts of others with a description.
void RenewPacket(Document& document, std::function<void(XmpPacket& packet)> const& add);

// Brings what callers have written into the information dictionary themselves into the packet, without characters that
// no XML can hold. A date of the last change that is none becomes today's.
void ShareNewInformation(Document& document);

// Whether a caller has given the information dictionary a date that is none, and which XMP lacks therefore.
bool HasNewOddDate(Document& document);

// Describes the packet's properties that not every program knows, as archives ask for. Answers which one cannot be
// described, such as a structure; empty when there is none.
std::string DescribeProperties(Document& document);
