/*
 * Strips dictionaries down to the entries that stand in fixed lists of names, with one list for
 * each sort of dictionary. For the document as a whole, the pages lead up to their parent nodes
 * and down through their resources; what the content uses is first gathered and then cleaned,
 * along with the catalog, its names and the trailer. Entries of a page itself, or of a form, are
 * only told to the caller. Structure elements and marked content take a path of their own, which
 * also builds their layout attributes anew without texts.
 */
#include "engine/redaction/foreign_entries.h"

#include <algorithm>
#include <string_view>
#include <unordered_set>
#include <utility>

#include "engine/base/names.h"
#include "engine/content/resource_walk.h"
#include "engine/content/resources.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"

namespace {

// What is missing here gets reported by ForeignEntries, so a name added to the list is one that
// callers no longer hear of. "ID" is not in it and thus counts as foreign on a page.
constexpr std::string_view kOfPages[] = {"Type",
                                         "Parent",
                                         "LastModified",
                                         "Resources",
                                         "MediaBox",
                                         "CropBox",
                                         "BleedBox",
                                         "TrimBox",
                                         "ArtBox",
                                         "BoxColorInfo",
                                         "Contents",
                                         "Rotate",
                                         "Group",
                                         "Thumb",
                                         "B",
                                         "Dur",
                                         "Trans",
                                         "Annots",
                                         "AA",
                                         "Metadata",
                                         "PieceInfo",
                                         "StructParents",
                                         "PZ",
                                         "Tabs",
                                         "PresSteps",
                                         "UserUnit",
                                         "SeparationInfo",
                                         "VP",
                                         "AF",
                                         "OutputIntents",
                                         "DPart",
                                         "TemplateInstantiated"};

// Serves streams of several sorts at once, so it mixes entries of forms and tiles with those that
// say how to decode the data. "Name" is not in it and counts as foreign.
constexpr std::string_view kOfOtherContent[] = {
    "Type",   "Subtype", "FormType",     "BBox",      "Matrix",       "Resources",
    "Group",  "OC",      "LastModified", "Measure",   "StructParent", "StructParents",
    "XStep",  "YStep",   "PatternType",  "PaintType", "TilingType",   "Length",
    "Filter", "DL",      "DecodeParms",  "F",         "FFilter",      "FDecodeParms"};

// How it belongs to the tree and the layers.
constexpr std::string_view kOfStructure[] = {"Type", "Subtype", "MCID", "Lang", "Attached", "S",     "ID",
                                             "P",    "Pg",      "K",    "A",    "C",        "R",     "Ref",
                                             "NS",   "OCGs",    "VE",   "Name", "Usage",    "Intent"};

// The last four are what pages inherit from their nodes: without them, a page that has none of its
// own would lose its size or its fonts.
constexpr std::string_view kOfPageNodes[] = {"Type",      "Parent",   "Kids",    "Count",
                                             "Resources", "MediaBox", "CropBox", "Rotate"};

// Decides about the entry alone, not about what lies in its value: "Metadata" stays with all that
// it holds. "PieceInfo", which the list for pages has, is missing here and so goes from the
// catalog.
constexpr std::string_view kOfCatalogs[] = {
    "Type",         "Version",       "Extensions",        "Pages",      "PageLabels",
    "Names",        "Dests",         "ViewerPreferences", "PageLayout", "PageMode",
    "Outlines",     "Threads",       "OpenAction",        "AA",         "URI",
    "AcroForm",     "Metadata",      "StructTreeRoot",    "MarkInfo",   "Lang",
    "DPartRoot",    "OutputIntents", "OCProperties",      "Perms",      "Legal",
    "Requirements", "Collection",    "NeedsRendering",    "DSS",        "AF"};

// But for what tells from which web pages these were made: whoever fetched them anew would bring back what is gone.
constexpr std::string_view kOfNames[] = {"Dests",     "AP",         "JavaScript",    "Pages",
                                         "Templates", "Renditions", "EmbeddedFiles", "AlternatePresentations"};

constexpr std::string_view kOfTrailers[] = {"Size", "Prev", "Root", "Encrypt", "Info", "ID", "XRefStm"};

constexpr std::string_view kOfResources[] = {"ProcSet", "XObject", "Pattern",    "ExtGState",
                                             "Font",    "Shading", "ColorSpace", "Properties"};

// Covers a layer itself as well as a membership, which refers to layers by "OCGs" and says with
// "P" and "VE" when it is visible.
constexpr std::string_view kOfLayers[] = {"Type", "Name", "Intent", "Usage", "OCGs", "P", "VE"};

constexpr std::string_view kOfExtGStates[] = {
    "Type", "LW", "LC",  "LJ", "ML", "D",  "RI", "OP", "op",    "OPM", "Font", "BG",  "BG2", "UCR",
    "UCR2", "TR", "TR2", "HT", "FL", "SM", "SA", "BM", "SMask", "CA",  "ca",   "AIS", "TK",  "UseBlackPtComp",
    "HTO"};

constexpr std::string_view kOfFonts[] = {
    "Type",     "Subtype",   "Name",     "BaseFont",   "FirstChar",       "LastChar",  "Widths",   "FontDescriptor",
    "Encoding", "ToUnicode", "FontBBox", "FontMatrix", "DescendantFonts", "CharProcs", "Resources"};

template <size_t kCount>
std::vector<Atom> EntriesBesides(QorObj dictionary, std::string_view const (&known)[kCount]) {
  // Gathers names only. Callers remove the entries once the enumeration is over, so that the
  // dictionary does not change while it is being gone through.
  std::vector<Atom> others;
  EnumerateEntries(dictionary, [&](QorObj entry, QorObj) {
    Atom const key = GetName(entry);
    if (std::find(std::begin(known), std::end(known), AtomText(key)) == std::end(known)) others.push_back(key);
    return true;
  });
  return others;
}

// But for numbers and the like, which only say how something is drawn.
template <size_t kCount>
void RemoveEntriesBesides(QorObj dictionary, std::string_view const (&known)[kCount]) {
  for (Atom const key : EntriesBesides(dictionary, known)) {
    ObjectType const type = TypeOf(GetEntry(dictionary, key));
    // Of the unknown entries "/X 12" and "/Y (abc)", X stays and Y goes. Names, arrays and
    // dictionaries go like texts, as there may be words in them.
    bool const isPlain = type == ObjectType::Boolean || type == ObjectType::Integer || type == ObjectType::Real;
    if (!isPlain) RemoveEntry(dictionary, key);
  }
}

enum class Sizes : bool { Dropped, Kept };

// Numbers and names say how something is laid out; those of single letters tell which they were. Texts may say what it
// is about, such as the summary of a table, and so may all that users have made up. Null when nothing is left.
QorObj WithoutTexts(QorObj attributes, Sizes sizes) {
  constexpr std::string_view kOwners[] = {"Layout", "List", "Table", "PrintField", "Artifact"};
  std::string_view const owner = AtomText(GetName(GetEntry(attributes, Names::O)));
  // An owner outside the list, such as "UserProperties", gives null at once. With one from the
  // list something is sure to remain, since "O" is itself a name and gets copied.
  if (std::find(std::begin(kOwners), std::end(kOwners), owner) == std::end(kOwners)) return {};
  // Fills a new dictionary instead of changing the given one: elements can share one attribute
  // object, and another of them may be of a kind that keeps its sizes.
  QorObj const rest = NewDictionary({});
  constexpr std::string_view kSizes[] = {"BBox", "Width", "Height"};
  EnumerateEntries(attributes, [&](QorObj entry, QorObj value) {
    Atom const key = GetName(entry);
    bool const isSize = std::find(std::begin(kSizes), std::end(kSizes), AtomText(key)) != std::end(kSizes);
    if (TypeOf(value) != ObjectType::String && !(isSize && sizes == Sizes::Dropped)) PutEntry(rest, key, value);
    return true;
  });
  return rest;
}

}  // namespace

// Goes by the type of the object alone: a page is a plain dictionary, while forms and tiles are
// streams.
std::vector<Atom> ForeignEntries(QorObj content) {
  return IsDictionary(content) ? EntriesBesides(content, kOfPages) : EntriesBesides(content, kOfOtherContent);
}

void RemoveForeignEntries(Document& document, std::vector<QorObj> const& pages) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  std::vector<QorObj> resources, nested;
  std::unordered_set<uint64_t> known;  // nodes and resources
  for (QorObj const page : pages) {
    resources.push_back(document.Part<Pages>().Attribute(page, Names::Resources));
    QorObj node = GetEntry(page, Names::Parent);
    // Ends at the top or at a node seen before. All above a known node is done already, since the
    // loop went on upwards from there. This also ends a damaged tree whose parents form a ring.
    while (IsDictionary(node) && known.insert(node.value).second) {
      RemoveEntriesBesides(node, kOfPageNodes);
      // Pages with resources of their own hide those of the node, so these are taken here as well.
      resources.push_back(GetEntry(node, Names::Resources));
      node = GetEntry(node, Names::Parent);
    }
  }
  std::vector<std::pair<ResourceKind, QorObj>> used;
  ResourceWalk walk;
  // Must not append to "resources": the loop below goes through that vector while the walk calls
  // this, and growth would invalidate its iterators.
  walk.content = [&](QorObj, QorObj own) { nested.push_back(own); };
  walk.take = [&](ResourceKind kind, QorObj object) {
    used.emplace_back(kind, object);
    return true;
  };
  for (QorObj const one : resources) {
    // Pages often share one resource dictionary, which is then walked just once.
    if (known.insert(one.value).second) walk.Run(one);
  }
  // The same dictionary may be in here twice. That does no harm, as the second pass finds only the
  // numbers and the like that the first one left.
  nested.insert(nested.end(), resources.begin(), resources.end());
  for (QorObj const one : nested) RemoveEntriesBesides(one, kOfResources);
  RemoveEntriesBesides(document.Store().Catalog(), kOfCatalogs);
  RemoveEntriesBesides(GetEntry(document.Store().Catalog(), Names::Names), kOfNames);
  RemoveEntriesBesides(document.Store().Trailer(), kOfTrailers);
  for (auto const& [kind, object] : used) {
    if (kind == ResourceKind::ExtGState) RemoveEntriesBesides(object, kOfExtGStates);
    if (kind == ResourceKind::Font) RemoveEntriesBesides(object, kOfFonts);
    // Property lists may also describe marked content, and those are left alone here. A layer is
    // known by its type, a membership by its "OCGs".
    bool const isLayer = HasEntry(object, Names::OCGs) || GetName(GetEntry(object, Names::Type)) == Names::OCG;
    if (kind == ResourceKind::Properties && isLayer) RemoveEntriesBesides(object, kOfLayers);
  }
}

bool RemoveDescriptions(QorObj properties) {
  // What the size of a table or picture says is no secret.
  constexpr std::string_view kLarge[] = {"Figure", "Formula", "Form", "Table", "TH", "TD"};
  std::string_view const kind = AtomText(GetName(GetEntry(properties, Names::S)));
  bool const isLarge = std::find(std::begin(kLarge), std::end(kLarge), kind) != std::end(kLarge);
  // So the "Width" of a "TD" stays, while that of a "Span" goes.
  Sizes const sizes = isLarge ? Sizes::Kept : Sizes::Dropped;
  std::vector<Atom> const others = EntriesBesides(properties, kOfStructure);
  for (Atom const key : others) RemoveEntry(properties, key);
  QorObj const attributes = GetEntry(properties, Names::A);
  // Past this point the answer is true in any case, because the attributes are written anew even
  // if there was no text among them.
  if (IsNull(attributes)) return !others.empty();
  QorObj rest;
  if (IsArray(attributes)) {
    rest = NewArray({});
    bool isKept = false;
    for (int32_t i = 0; i < CountItems(attributes); i++) {
      QorObj item = GetItem(attributes, i);
      // A number shares the fate of the item before it. From a "Layout" item, 0, a
      // "UserProperties" item and 1, the first two remain: the third becomes null, which clears
      // isKept, and so the 1 is skipped as well.
      if (TypeOf(item) != ObjectType::Integer) {  // else it is the revision of the one before
        item = WithoutTexts(item, sizes);
        isKept = !IsNull(item);
      }
      if (isKept) Append(rest, item);
    }
  } else {
    rest = WithoutTexts(attributes, sizes);
  }
  PutEntry(properties, Names::A, rest);
  return true;
}
