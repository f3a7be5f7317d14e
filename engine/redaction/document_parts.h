// The parts of a document, found by the meaning that the file format gives to the entries of each kind.
//
//   DocumentParts parts(document);
//   for (QorObj const action : parts.Of(PartKind::Action)) Look(action);
//
// What only other entries lead to is no part, nor is what others just refer to: a link belongs to its page, the page
// that it opens does not belong to the link.
#pragma once

#include <unordered_map>
#include <vector>

#include "engine/document/document.h"

enum class PartKind : uint8_t {
  Value,     // that is read no further
  Referred,  // what has its place elsewhere
  Unseen,    // texts that no reader shows, with all that lies in there
  Trailer,
  Catalog,
  Preferences,
  OutputIntent,
  Names,
  PageNode,
  Page,
  Step,  // of a presentation
  Viewport,
  PrintPart,
  Resources,
  Content,  // forms, tiles, glyphs and pictures
  Look,     // of an annotation, or those of its states
  Mask,
  GraphicState,
  Font,
  FontDescriptor,
  Properties,  // of marked content
  Layers,
  Layer,
  LayerUse,
  Form,
  FormResources,
  Annotation,  // and form fields
  Action,
  Destination,
  Bookmark,
  Article,  // and its beads
  Rendition,
  File,
  TagTree,
  TagInfo,
  Tag,
};

class DocumentParts {
 public:
  explicit DocumentParts(Document& document);  // all
  struct Part {
    QorObj object;
    PartKind kind;
  };
  DocumentParts(Document& document, std::vector<Part> first);  // these, with what belongs to them

  // Lists the parts in a fixed order, each once.
  std::vector<QorObj> Of(PartKind kind) const;

  bool Has(QorObj object) const;

  // Takes entries without a meaning from all that no program extends: from the document itself, but not from pages,
  // content and annotations. What drawing programs keep there for themselves goes, too: it has the texts of all pages.
  void RemoveOtherEntries() const;

 private:
  Document& document_;
  std::vector<Part> parts_;
  std::unordered_map<uint64_t, uint64_t> kinds_;  // bits by object: damaged files have one in several places
};

// Entries that tell of something, or that nobody knows: all but those that say how it works and where it belongs.
std::vector<Atom> TellingEntries(QorObj object, PartKind kind);
