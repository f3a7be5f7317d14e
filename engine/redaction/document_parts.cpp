#include "engine/redaction/document_parts.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "engine/base/names.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"

namespace {

using Kind = PartKind;

// What an entry has: one or an array of them, a dictionary with some under any keys, or a tree.
enum class Holds : uint8_t { Some, Named, NameTree };

struct Meaning {
  Kind owner;
  std::string_view keys;
  Kind kind = Kind::Value;
  Holds holds = Holds::Some;
  bool tells = false;  // of what the owner shows
};
constexpr bool kTells = true;

constexpr Meaning kMeanings[] = {
    {Kind::Trailer, "Size Prev Encrypt Info ID XRefStm"},
    {Kind::Trailer, "Root", Kind::Catalog},

    {Kind::Catalog,
     "Type Version Extensions PageLabels PageLayout PageMode URI Metadata Lang DPartRoot Perms Legal "
     "Requirements Collection NeedsRendering DSS AF"},
    {Kind::Catalog, "Pages", Kind::PageNode},
    {Kind::Catalog, "Names", Kind::Names},
    {Kind::Catalog, "Dests", Kind::Destination, Holds::Named},
    {Kind::Catalog, "ViewerPreferences", Kind::Preferences},
    {Kind::Catalog, "Outlines", Kind::Bookmark},
    {Kind::Catalog, "Threads", Kind::Article},
    {Kind::Catalog, "OpenAction", Kind::Action},
    {Kind::Catalog, "AA", Kind::Action, Holds::Named},
    {Kind::Catalog, "AcroForm", Kind::Form},
    {Kind::Catalog, "StructTreeRoot", Kind::TagTree},
    {Kind::Catalog, "MarkInfo", Kind::TagInfo},
    {Kind::Catalog, "OCProperties", Kind::Layers},
    {Kind::Catalog, "OutputIntents", Kind::OutputIntent},

    {Kind::Preferences,
     "NonFullScreenPageMode Direction ViewArea ViewClip PrintArea PrintClip PrintScaling Duplex PrintPageRange "
     "Enforce"},
    {Kind::OutputIntent,
     "Type S OutputCondition OutputConditionIdentifier RegistryName Info DestOutputProfile DestOutputProfileRef "
     "MixingHints SpectralData"},

    // But for what tells from which web pages these were made: whoever fetched them anew would bring back what is gone.
    {Kind::Names, "AP Renditions EmbeddedFiles AlternatePresentations"},
    {Kind::Names, "Dests", Kind::Destination, Holds::NameTree},
    {Kind::Names, "JavaScript", Kind::Action, Holds::NameTree},
    {Kind::Names, "Pages", Kind::Referred},
    {Kind::Names, "Templates", Kind::Page, Holds::NameTree},

    {Kind::PageNode, "Type Count MediaBox CropBox Rotate"},
    {Kind::PageNode, "Parent", Kind::Referred},
    {Kind::PageNode, "Kids", Kind::PageNode},
    {Kind::PageNode, "Resources", Kind::Resources},

    {Kind::Page,
     "Type Parent LastModified MediaBox CropBox BleedBox TrimBox ArtBox BoxColorInfo Contents Rotate Group B Dur Trans "
     "StructParents PZ Tabs UserUnit SeparationInfo OutputIntents TemplateInstantiated"},
    {Kind::Page, "Resources", Kind::Resources},
    {Kind::Page, "Annots", Kind::Annotation},
    {Kind::Page, "AA", Kind::Action, Holds::Named},
    {Kind::Page, "PresSteps", Kind::Step},
    {Kind::Page, "AF", Kind::File, Holds::Some, kTells},
    {Kind::Page, "VP", Kind::Viewport},
    {Kind::Page, "DPart", Kind::PrintPart},
    {Kind::Viewport, "Measure", Kind::Unseen},
    {Kind::PrintPart, "Parent", Kind::PrintPart},
    {Kind::PrintPart, "DPM", Kind::Unseen},
    {Kind::Step, "NA PA", Kind::Action},
    {Kind::Step, "Next", Kind::Step},

    {Kind::Resources, "ProcSet Shading ColorSpace"},
    {Kind::Resources, "XObject Pattern", Kind::Content, Holds::Named},
    {Kind::Resources, "ExtGState", Kind::GraphicState, Holds::Named},
    {Kind::Resources, "Font", Kind::Font, Holds::Named},
    {Kind::Resources, "Properties", Kind::Properties, Holds::Named},

    {Kind::Content,
     "Type Subtype FormType BBox Matrix Group OC LastModified Measure StructParent StructParents XStep YStep "
     "PatternType PaintType TilingType Length Filter DL DecodeParms F FFilter FDecodeParms"},
    {Kind::Content, "Resources", Kind::Resources},
    {Kind::Content, "AF Ref", Kind::File, Holds::Some, kTells},

    {Kind::GraphicState,
     "Type LW LC LJ ML D RI OP op OPM BG BG2 UCR UCR2 TR TR2 HT FL SM SA BM CA ca AIS TK UseBlackPtComp HTO"},
    {Kind::GraphicState, "Font", Kind::Font},
    {Kind::GraphicState, "SMask", Kind::Mask},
    {Kind::Mask, "G", Kind::Content},

    {Kind::Font,
     "Type Subtype Name BaseFont FirstChar LastChar Widths Encoding ToUnicode FontBBox FontMatrix CIDSystemInfo DW W "
     "DW2 W2 CIDToGIDMap"},
    {Kind::Font, "FontDescriptor", Kind::FontDescriptor},
    {Kind::Font, "DescendantFonts", Kind::Font},
    {Kind::Font, "CharProcs", Kind::Content, Holds::Named},
    {Kind::Font, "Resources", Kind::Resources},
    {Kind::FontDescriptor,
     "Type FontName FontFamily FontStretch FontWeight Flags FontBBox ItalicAngle Ascent Descent Leading CapHeight "
     "XHeight StemV StemH AvgWidth MaxWidth MissingWidth FontFile FontFile2 FontFile3 CharSet Style Lang FD CIDSet"},

    {Kind::Properties, "AF MCAF", Kind::File, Holds::Some, kTells},
    {Kind::Layers, "OCGs", Kind::Layer},
    {Kind::Layer, "Type Name Intent P VE"},
    {Kind::Layer, "OCGs", Kind::Layer},
    {Kind::Layer, "Usage", Kind::LayerUse},
    {Kind::LayerUse, "CreatorInfo User", Kind::Unseen},

    {Kind::Form, "NeedAppearances SigFlags CO DA Q XFA"},
    {Kind::Form, "Fields", Kind::Annotation},
    {Kind::Form, "DR", Kind::FormResources},
    // By which text in fields may be drawn. No field can draw more by itself.
    {Kind::FormResources, "ProcSet ColorSpace Encoding"},
    {Kind::FormResources, "Font", Kind::Font, Holds::Named},

    {Kind::Annotation, "AP", Kind::Look, Holds::Named},
    {Kind::Annotation, "A PA", Kind::Action},
    {Kind::Annotation, "PA SV", Kind::Unseen},  // where a link led before, and what a field asks of signatures
    {Kind::Annotation, "AA", Kind::Action, Holds::Named},
    {Kind::Annotation, "Dest", Kind::Destination},
    {Kind::Annotation, "FS AF", Kind::File},
    {Kind::Annotation, "Kids", Kind::Annotation},
    {Kind::Annotation, "P", Kind::Referred},

    {Kind::Action, "Next", Kind::Action},
    {Kind::Action, "D SD", Kind::Destination},
    {Kind::Action, "R", Kind::Rendition},
    {Kind::Action, "F", Kind::File},
    {Kind::Destination, "D SD", Kind::Destination},
    {Kind::Rendition, "R C", Kind::Rendition},
    {Kind::Rendition, "D", Kind::File},
    {Kind::File, "EF", Kind::File, Holds::Named},
    {Kind::File, "F", Kind::File},  // of a page that stands in for one of another file

    {Kind::Bookmark, "First Next", Kind::Bookmark},
    {Kind::Bookmark, "A", Kind::Action},
    {Kind::Bookmark, "Dest", Kind::Destination},
    {Kind::Bookmark, "SE", Kind::Referred},
    {Kind::Article, "F N", Kind::Article},
    {Kind::Article, "P", Kind::Referred},

    {Kind::TagTree, "Type ParentTreeNextKey RoleMap Namespaces"},
    {Kind::TagTree, "ClassMap PronunciationLexicon", Kind::Unseen},
    {Kind::TagTree, "K", Kind::Tag},
    {Kind::TagTree, "AF", Kind::File},
    {Kind::TagTree, "IDTree ParentTree", Kind::Referred},
    {Kind::TagInfo, "Marked UserProperties Suspects"},
    // Also of marked content, with its layers.
    {Kind::Tag, "Type Subtype MCID Lang Attached S ID P C R NS OCGs VE Name Usage Intent"},
    {Kind::Tag, "K", Kind::Tag},
    {Kind::Tag, "A", Kind::Unseen},
    {Kind::Tag, "Pg Ref", Kind::Referred},
    {Kind::Tag, "AF", Kind::File, Holds::Some, kTells},
};

// Programs put entries of their own into others, which go on needing them.
constexpr Kind kClosed[] = {Kind::Trailer,       Kind::Catalog,        Kind::Preferences, Kind::OutputIntent,
                            Kind::Names,         Kind::PageNode,       Kind::Resources,   Kind::GraphicState,
                            Kind::Font,          Kind::FontDescriptor, Kind::Layer,       Kind::Form,
                            Kind::FormResources, Kind::TagTree,        Kind::TagInfo};

constexpr int kKinds = static_cast<int>(Kind::Tag) + 1;

constexpr uint64_t BitOf(Kind kind) { return uint64_t{1} << static_cast<int>(kind); }

struct Entry {
  Atom key;
  Meaning const* meaning;
};

std::vector<Entry> const& EntriesOf(Kind owner) {
  static auto const entries = [] {
    std::array<std::vector<Entry>, kKinds> all;
    for (Meaning const& meaning : kMeanings) {
      for (std::string_view rest = meaning.keys; !rest.empty();) {
        size_t const end = std::min(rest.find(' '), rest.size());
        all[static_cast<int>(meaning.owner)].push_back({MakeAtom(rest.substr(0, end)), &meaning});
        rest.remove_prefix(std::min(end + 1, rest.size()));
      }
    }
    return all;
  }();
  return entries[static_cast<int>(owner)];
}

Meaning const* MeaningOf(Kind owner, Atom key) {
  std::vector<Entry> const& entries = EntriesOf(owner);
  auto const found = std::find_if(entries.begin(), entries.end(), [key](Entry const& one) { return one.key == key; });
  return found == entries.end() ? nullptr : found->meaning;
}

bool IsClosed(Kind kind) { return std::find(std::begin(kClosed), std::end(kClosed), kind) != std::end(kClosed); }

// Where the entry that leads there does not tell.
Kind KindOf(QorObj object, Kind expected) {
  auto const is = [object](Atom key, Atom name) { return GetName(GetEntry(object, key)) == name; };
  switch (expected) {
    case Kind::PageNode:
      return IsArray(object) || HasEntry(object, Names::Kids) ? expected : Kind::Page;
    case Kind::Action:
      return IsArray(object) && !HasEntry(GetItem(object, 0), Names::S) ? Kind::Destination : expected;
    case Kind::Look:
      return TypeOf(object) == ObjectType::Stream ? Kind::Content : expected;
    case Kind::Properties:
      return HasEntry(object, Names::OCGs) || is(Names::Type, Names::OCG) ? Kind::Layer : expected;
    case Kind::Unseen: {
      Atom const attributes = GetName(GetEntry(object, Names::O));  // of tags: most say how these look
      bool const isKnown = attributes == MakeAtom("Layout") || attributes == MakeAtom("List");
      bool const isOfEarth = is(Names::Subtype, MakeAtom("GEO"));  // formulas that describe it
      return isKnown || isOfEarth ? Kind::Value : expected;
    }
    default:
      return expected;
  }
}

template <class Procedure>
void ForEachHeld(QorObj value, Holds holds, Procedure procedure) {
  if (holds == Holds::Some) return procedure(value);
  if (!IsDictionary(value)) return;
  if (holds == Holds::Named) {
    EnumerateEntries(value, [&](QorObj, QorObj one) {
      procedure(one);
      return true;
    });
  } else {
    for (NameTree::Entry const& entry : NameTree(value).Entries()) procedure(entry.value);
  }
}

std::vector<DocumentParts::Part> RootsOf(Document& document) {
  std::vector<DocumentParts::Part> roots{{document.Store().Trailer(), Kind::Trailer}};
  for (QorObj const page : document.Part<Pages>().All()) roots.push_back({page, Kind::Page});  // whatever the tree says
  return roots;
}

}  // namespace

DocumentParts::DocumentParts(Document& document) : DocumentParts(document, RootsOf(document)) {}

DocumentParts::DocumentParts(Document& document, std::vector<Part> open) : document_(document) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  std::reverse(open.begin(), open.end());
  while (!open.empty()) {
    auto const [object, expected] = open.back();
    open.pop_back();
    ObjectType const type = TypeOf(object);
    if (type != ObjectType::Array && type != ObjectType::Dictionary && type != ObjectType::Stream) continue;
    Kind const kind = KindOf(object, expected);
    uint64_t& kinds = kinds_[object.value];
    if (kinds & BitOf(kind)) continue;
    kinds |= BitOf(kind);
    size_t const before = open.size();
    if (type == ObjectType::Array) {
      bool const isPlace = kind == Kind::Destination;  // on a page, which is no part of it
      for (int32_t i = 0, count = isPlace ? 0 : CountItems(object); i < count; i++) {
        open.push_back({GetItem(object, i), kind});
      }
    } else if (kind == Kind::Look) {
      ForEachHeld(object, Holds::Named, [&](QorObj look) { open.push_back({look, kind}); });
    } else {
      parts_.push_back({object, kind});
      for (Entry const& entry : EntriesOf(kind)) {
        Meaning const& meaning = *entry.meaning;
        if (meaning.kind == Kind::Referred || (meaning.kind == Kind::Value && !IsClosed(kind))) continue;
        QorObj const value = GetEntry(object, entry.key);
        if (meaning.kind == Kind::Value) {
          if (IsIndirect(value)) kinds_[value.value] |= BitOf(Kind::Value);
        } else if (!IsNull(value)) {
          ForEachHeld(value, meaning.holds, [&](QorObj one) { open.push_back({one, meaning.kind}); });
        }
      }
    }
    std::reverse(open.begin() + before, open.end());
  }
}

std::vector<QorObj> DocumentParts::Of(PartKind kind) const {
  std::vector<QorObj> found;
  for (Part const& part : parts_) {
    if (part.kind == kind) found.push_back(part.object);
  }
  return found;
}

bool DocumentParts::Has(QorObj object) const {
  auto const found = kinds_.find(object.value);
  return found != kinds_.end() && (found->second & ~BitOf(Kind::Value));
}

void DocumentParts::RemoveOtherEntries() const {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  Atom const programsOwn = MakeAtom("PieceInfo");
  for (auto const& [object, kind] : parts_) {
    if (HasEntry(object, programsOwn)) RemoveEntry(object, programsOwn);
    uint64_t const kinds = kinds_.at(object.value);
    std::vector<Kind> all;
    for (int i = 0; i < kKinds; i++) {
      if (kinds >> i & 1) all.push_back(static_cast<Kind>(i));
    }
    if (!std::all_of(all.begin(), all.end(), IsClosed)) continue;
    std::vector<Atom> others;
    EnumerateEntries(object, [&](QorObj entry, QorObj value) {
      Atom const key = GetName(entry);
      ObjectType const type = TypeOf(value);  // numbers and the like only say how something is drawn
      bool const isPlain = type == ObjectType::Boolean || type == ObjectType::Integer || type == ObjectType::Real;
      bool const isKnown = std::any_of(all.begin(), all.end(), [key](Kind one) { return MeaningOf(one, key); });
      if (!isPlain && !isKnown) others.push_back(key);
      return true;
    });
    for (Atom const key : others) RemoveEntry(object, key);
  }
}

std::vector<Atom> TellingEntries(QorObj object, PartKind kind) {
  std::vector<Atom> telling;
  EnumerateEntries(object, [&](QorObj entry, QorObj) {
    Meaning const* const meaning = MeaningOf(kind, GetName(entry));
    if (!meaning || meaning->tells) telling.push_back(GetName(entry));
    return true;
  });
  return telling;
}
