#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/document/containers.h"
#include "engine/document/dictionary_kinds.h"
#include "engine/document/pages.h"
#include "engine/document/tree.h"
#include "engine/document/visible_box.h"
#include "engine/editing/layer_flattening.h"
#include "engine/standards/conforming.h"
#include "engine/structure/file_specifications.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/layer_parts.h"
#include "engine/structure/layers.h"
#include "engine/structure/tag_reader.h"
#include "engine/structure/tag_removal.h"

namespace {

// ---- Actions --------------------------------------------------------------------------------------------------------

bool IsAllowed(QorObj action, Standard standard) {
  if (!IsDictionary(action) || !standard.IsForArchives()) return false;
  Atom const kind = GetName(GetEntry(action, Names::S));
  if (kind == Names::Named) {
    return IsOneOf(GetName(GetEntry(action, Names::N)), {"NextPage", "PrevPage", "FirstPage", "LastPage"});
  }
  return IsOneOf(kind, {"GoTo", "GoToR", "Thread", "URI", "SubmitForm"}) ||
         (!standard.IsOld() && IsOneOf(kind, {"GoToE"}));
}

// With those that follow, in any shape.
bool AreAllAllowed(QorObj first, Standard standard) {
  std::unordered_set<uint64_t> known;
  std::vector<QorObj> waiting{first};
  while (!waiting.empty()) {
    QorObj const action = waiting.back();
    waiting.pop_back();
    if (IsNull(action) || !known.insert(action.value).second) continue;
    if (IsArray(action)) {
      for (int32_t i = 0; i < CountItems(action); i++) waiting.push_back(GetItem(action, i));
    } else if (IsAllowed(action, standard)) {
      waiting.push_back(GetEntry(action, Names::Next));
    } else {
      return false;
    }
  }
  return true;
}

void ConformBookmarks(QorObj catalog, Standard standard) {
  std::unordered_set<uint64_t> seen;
  std::vector<QorObj> waiting{GetEntry(catalog, Names::Outlines)};
  if (!IsGoodDictionary(waiting[0])) RemoveEntry(catalog, Names::Outlines);
  while (!waiting.empty()) {
    QorObj const item = waiting.back();
    waiting.pop_back();
    if (!IsGoodDictionary(item) || !seen.insert(item.value).second) continue;
    ConformAction(item, Names::A, standard);
    waiting.push_back(GetEntry(item, Names::Next));
    waiting.push_back(GetEntry(item, Names::First));
  }
}

// ---- Attachments ----------------------------------------------------------------------------------------------------

QorObj DataOf(QorObj specification) {
  QorObj const files = GetEntry(specification, Names::EF);
  return GetEntry(files, HasEntry(files, Names::F) ? Names::F : Names::UF);
}

// Whether another specification of the same data tells nothing else about them. The first one then has all that both
// do.
bool TakesIn(QorObj first, QorObj other) {
  static constexpr char const* kTold[] = {"F", "UF", "Desc", "AFRelationship", "CI"};
  for (char const* const key : kTold) {
    QorObj const told = GetEntry(first, KeyIn(first, key)), too = GetEntry(other, KeyIn(other, key));
    if (!IsNull(told) && !IsNull(too) && !AreEqual(told, too)) return false;
  }
  for (char const* const key : kTold) {
    Atom const name = KeyIn(first, key);
    if (!HasEntry(first, name)) PutEntry(first, name, GetEntry(other, KeyIn(other, key)));
  }
  return true;
}

void ConformAttachment(QorObj specification, QorObj files, QorObj catalog) {
  QorDoc const store = GetStore(catalog);
  if (GetText(specification, Names::F).empty() && GetText(specification, Names::UF).empty()) {
    PutText(specification, Names::UF, u"attachment");
  }
  for (auto const& [key, other] : {std::pair(Names::F, Names::UF), std::pair(Names::UF, Names::F)}) {
    if (IsNull(GetEntry(specification, key))) PutEntry(specification, key, GetEntry(specification, other));
    if (IsNull(GetEntry(files, key))) PutEntry(files, key, GetEntry(files, other));
  }
  Atom const relation = KeyIn(specification, "AFRelationship");
  if (IsNull(GetEntry(specification, relation))) PutEntry(specification, relation, NewName({}, "Unspecified"));
  EnumerateEntries(files, [&](QorObj, QorObj file) {
    if (TypeOf(file) == ObjectType::Stream &&
        AtomText(GetName(GetEntry(file, Names::Subtype))).find('/') == std::string_view::npos) {
      PutEntry(file, Names::Subtype, NewName({}, MediaTypeOf(specification)));
    }
    return true;
  });
  QorObj const associated = NeedArray(store, catalog, KeyIn(catalog, "AF"));
  if (!Contains(associated, specification)) Append(associated, specification);
}

// Browsers write the names of all tags into one array.
void PartLongTrees(QorObj names, QorObj tags) {
  auto const part = [](auto tree) {
    if (2 * tree.Entries().size() > kLongestOldArray) tree.Spread();
  };
  for (QorObj const owner : {names, tags}) {
    if (!IsDictionary(owner)) continue;
    EnumerateEntries(owner, [&](QorObj, QorObj tree) {
      if (!IsDictionary(tree)) return true;
      part(NameTree(tree));
      part(NumberTree(tree));
      return true;
    });
  }
}

// Long reports have all of their paragraphs in one tag. Those that come between mean nothing.
void PartLongTags(Document& document) {
  QorDoc const store = document.Store().Handle();
  for (QorObj const tag : document.Store().IndirectObjects()) {
    QorObj const all = IsDictionary(tag) ? GetEntry(tag, Names::K) : QorObj();
    int32_t const count = IsArray(all) ? CountItems(all) : 0;
    if (static_cast<size_t>(count) <= kLongestOldArray) continue;
    bool areOwnTags = true;  // neither content, whose way back leads to the tag itself, nor a list that many tags share
    for (int32_t i = 0; i < count && areOwnTags; i++) areOwnTags = GetEntry(GetItem(all, i), Names::P) == tag;
    if (!areOwnTags) continue;
    QorObj const parts = NewArray(store);
    auto const length = static_cast<int32_t>(std::ceil(std::sqrt(count)));
    for (int32_t first = 0; first < count; first += length) {
      QorObj const part = NewDictionary(store, Indirect::Yes), children = NewArray(store);
      for (int32_t i = first; i < std::min(count, first + length); i++) {
        PutEntry(GetItem(all, i), Names::P, part);
        Append(children, GetItem(all, i));
      }
      PutEntry(part, Names::Type, NewName({}, Names::StructElem));
      PutEntry(part, Names::S, NewName({}, "NonStruct"));
      PutEntry(part, Names::P, tag);
      PutEntry(part, Names::K, children);
      Append(parts, part);
    }
    PutEntry(tag, Names::K, parts);
  }
}

// ---- Layers ---------------------------------------------------------------------------------------------------------

// The groups that an order lists, at any depth.
std::unordered_set<uint64_t> ListedGroups(QorObj order) {
  std::unordered_set<uint64_t> found;
  std::vector<QorObj> waiting{order};
  while (!waiting.empty()) {
    QorObj const item = waiting.back();
    waiting.pop_back();
    if (!(IsArray(item) || IsDictionary(item)) || !found.insert(item.value).second) continue;
    for (int32_t i = 0; i < CountItems(item); i++) waiting.push_back(GetItem(item, i));
  }
  return found;
}

void ConformLayers(Document& document, Standard standard) {
  QorObj const catalog = document.Store().Catalog();
  if (!HasEntry(catalog, Names::OCProperties)) return;
  if (standard.IsOld()) {
    FlattenLayers(document, document.Part<Pages>().All(), {});
    RemoveEntry(catalog, Names::OCProperties);
    return;
  }
  for (QorObj const one : LayerConfigurations(document)) StopAutomaticStates(document, one);
  CompleteLayers(document);
}

// ---- Annotations ----------------------------------------------------------------------------------------------------

void RemoveAnnotations(Document& document) {
  std::vector<QorObj> all;
  for (QorObj const page : document.Part<Pages>().All()) {
    EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj annotation) {
      bool const isOne = IsDictionary(annotation) && HasEntry(annotation, Names::Subtype);  // not a page, say
      if (isOne && IsIndirect(annotation)) all.push_back(annotation);
      return true;
    });
    RemoveEntry(page, Names::Annots);
  }
  RemoveAnnotationTags(document, all);
  for (QorObj const annotation : all) Destroy(annotation);
  RemoveEntry(document.Store().Catalog(), Names::AcroForm);
}

// ---- Pages ----------------------------------------------------------------------------------------------------------

// A page for print says where it is cut, within all that is printed.
void ConformBoxes(Pages& pages, QorObj page) {
  auto const boxOf = [&](Atom key) { return ReadBox(pages.Attribute(page, key)); };
  std::optional<Box> const media = boxOf(Names::MediaBox);
  std::optional<Box> final = ReadBox(GetEntry(page, Names::TrimBox));
  if (!final) final = ReadBox(GetEntry(page, Names::ArtBox));
  if (!final) final = boxOf(Names::CropBox);
  Box inside = final.value_or(*media).Intersection(*media);
  if (inside.Width() <= 0 || inside.Height() <= 0) inside = *media;
  RemoveEntry(page, Names::ArtBox);
  PutEntry(page, Names::TrimBox, NewBox({}, inside));
  std::optional<Box> const bleed = ReadBox(GetEntry(page, Names::BleedBox));
  if (!bleed) return RemoveEntry(page, Names::BleedBox);
  Box const around = bleed->Intersection(*media);
  bool const isAround = around.left <= inside.left && around.bottom <= inside.bottom && around.right >= inside.right &&
                        around.top >= inside.top;
  PutEntry(page, Names::BleedBox, isAround ? NewBox({}, around) : QorObj());
}

// Boxes whose numbers are objects of their own count as empty for some readers.
void BringNumbersHome(Pages& pages, QorObj page) {
  for (Atom const key : {Names::MediaBox, Names::CropBox, Names::TrimBox, Names::ArtBox, Names::BleedBox}) {
    bool const isInherited = key == Names::MediaBox || key == Names::CropBox;
    QorObj const box = isInherited ? pages.Attribute(page, key) : GetEntry(page, key);
    bool isElsewhere = false;
    for (int32_t i = 0; i < CountItems(box); i++) isElsewhere = isElsewhere || IsIndirect(GetItem(box, i));
    if (isElsewhere && ReadBox(box)) PutEntry(page, key, NewBox({}, *ReadBox(box)));
  }
}

// An archive wants no box that is smaller or larger than any sheet, and needs none of these.
void RemoveOddBoxes(QorObj page) {
  for (Atom const key : {Names::TrimBox, Names::ArtBox, Names::BleedBox}) {
    std::optional<Box> const box = ReadBox(GetEntry(page, key));
    if (!box || !IsSheet(*box)) RemoveEntry(page, key);
  }
}

// What only the programs know that wrote it there, and whatever lies behind it.
void RemovePrivateEntries(QorObj trailer) {
  EnumerateEntries(trailer, [&](QorObj key, QorObj) {
    bool const isKnown = IsOneOf(GetName(key), {"Root", "Info", "ID", "Encrypt", "Size", "Prev", "XRefStm", "Type", "W",
                                                "Index", "Length", "Filter", "DecodeParms"});
    if (!isKnown) RemoveEntry(trailer, GetName(key));
    return true;
  });
}

}  // namespace

void ForEachContainer(QorObj object, std::function<void(QorObj)> const& procedure) {
  if (TypeOf(object) != ObjectType::Stream && !IsDictionary(object) && !IsArray(object)) return;
  procedure(object);
  // The parser has seen to it that they do not lie too deep in each other.
  EnumerateEntries(object, [&](QorObj, QorObj value) {
    if (!IsIndirect(value)) ForEachContainer(value, procedure);
    return true;
  });
}

size_t ForEachSaved(Document& document, std::function<void(QorObj)> const& procedure) {
  std::unordered_set<uint64_t> known;
  std::vector<QorObj> waiting{document.Store().Catalog(), document.Store().InfoDictionary()};
  while (!waiting.empty()) {
    QorObj const next = waiting.back();
    waiting.pop_back();
    if (!known.insert(next.value).second) continue;
    ForEachContainer(next, [&](QorObj container) {
      procedure(container);
      EnumerateEntries(container, [&](QorObj, QorObj value) {
        if (IsIndirect(value)) waiting.push_back(value);
        return true;
      });
    });
  }
  return known.size();
}

bool IsForbiddenAction(QorObj object, Standard standard) {
  // One that only leads to a place does no harm. Tags tell their kind by the same key.
  return IsDictionary(object) && !IsAllowed(object, standard) && !HasEntry(object, Names::P) &&
         IsOneOf(GetName(GetEntry(object, Names::S)),
                 {"JavaScript", "Launch", "URI",        "SubmitForm",       "GoToR",      "GoToE", "Named",
                  "Thread",     "Sound",  "Movie",      "ResetForm",        "ImportData", "Hide",  "SetOCGState",
                  "Rendition",  "Trans",  "GoTo3DView", "RichMediaExecute", "SetState",   "NOP"});
}

void ConformAction(QorObj owner, Atom key, Standard standard) {
  QorObj const action = GetEntry(owner, key);
  if (IsNull(action) || (key == Names::OpenAction && IsArray(action) && standard.IsForArchives())) return;
  if (AreAllAllowed(action, standard)) return;
  // Where it leads is no action.
  QorObj const place = GetName(GetEntry(action, Names::S)) == Names::GoTo ? GetEntry(action, Names::D) : QorObj();
  if (key == Names::A && !IsNull(place)) PutEntry(owner, Names::Dest, place);
  RemoveEntry(owner, key);
}

void CompleteLayers(Document& document) {
  QorObj const groups = GetEntry(GetEntry(document.Store().Catalog(), Names::OCProperties), Names::OCGs);
  EnumerateEntries(groups, [](QorObj, QorObj group) {
    if (IsDictionary(group) && GetText(group, Names::Name).empty()) PutText(group, Names::Name, u"Layer");
    return true;
  });
  std::unordered_set<std::u16string> names;
  for (QorObj const one : LayerConfigurations(document)) {
    std::u16string const old = GetText(one, Names::Name);
    std::u16string name = old;
    for (int i = 1; name.empty() || !names.insert(name).second; i++) name = Utf8ToUtf16("Layers " + std::to_string(i));
    if (name != old) PutText(one, Names::Name, name);
    QorObj const order = GetEntry(one, Names::Order);
    if (!IsArray(order)) continue;
    std::unordered_set<uint64_t> listed = ListedGroups(order);
    EnumerateEntries(groups, [&](QorObj, QorObj group) {
      if (IsDictionary(group) && listed.insert(group.value).second) Append(order, group);
      return true;
    });
  }
}

void ConformAttachments(Document& document, Standard standard) {
  QorDoc const store = document.Store().Handle();
  std::vector<QorObj> found, empty;
  std::unordered_map<uint64_t, QorObj> known;  // by their data
  ForEachSaved(document, [&](QorObj dictionary) {
    // So that the catalog can name the same one as whatever describes it, such as an annotation or a name tree. Many
    // programs that make invoices write one for the tree, and another for the catalog.
    EnumerateEntries(dictionary, [&](QorObj key, QorObj value) {
      if (!IsDictionary(value) || !HasFiles(value)) return true;
      QorObj const data = DataOf(value), one = IsIndirect(value) ? value : Copy(value, store, Indirect::Yes);
      QorObj const first = IsNull(data) ? one : known.emplace(data.value, one).first->second;
      QorObj const shared = one == first || TakesIn(first, one) ? first : one;
      if (shared != value) Put(dictionary, key, shared);
      return true;
    });
    Atom const related = KeyIn(dictionary, "AF");
    QorObj const files = GetEntry(dictionary, related);
    if (!IsArray(files)) return;
    for (int32_t i = CountItems(files); i-- > 0;) {
      if (!HasEntry(GetItem(files, i), Names::EF)) RemoveItem(files, i);  // it is not here
    }
    if (!CountItems(files)) RemoveEntry(dictionary, related);
  });
  ForEachSaved(document, [&](QorObj dictionary) {
    if (!HasFiles(dictionary)) {
      // What names itself a file would have to be one of the document's, even where a link leads out of it.
      bool const isElsewhere = IsOneOf(GetName(GetEntry(dictionary, Names::Type)), {"Filespec", "F"});
      if (standard.kind == Standard::A3 && isElsewhere) RemoveEntry(dictionary, Names::Type);
      return;
    }
    bool const hasNone = EnumerateEntries(GetEntry(dictionary, Names::EF),
                                          [](QorObj, QorObj file) { return TypeOf(file) != ObjectType::Stream; });
    (hasNone ? empty : found).push_back(dictionary);
  });
  for (QorObj const one : empty) {
    RemoveEntry(one, Names::EF);
    RemoveEntry(one, Names::Type);
  }
  QorObj const catalog = document.Store().Catalog();
  if (found.empty()) {
    QorObj const names = GetEntry(catalog, Names::Names);
    if (IsDictionary(names)) RemoveEntry(names, Names::EmbeddedFiles);
    return;
  }
  if (standard.kind != Standard::A3) {
    std::u16string const name = GetText(found[0], HasEntry(found[0], Names::UF) ? Names::UF : Names::F);
    throw CannotComply{std::string("It has attachments, which ") +
                       (standard.IsForArchives() ? "only PDF/A-3 allows" : "are not for print shops") + ", such as \"" +
                       Utf16ToUtf8(name, BadText::Keep) + '"'};
  }
  for (QorObj const one : found) ConformAttachment(one, GetEntry(one, Names::EF), catalog);
}

void CompleteBoxes(Document& document, std::vector<QorObj> const& pages) {
  for (QorObj const page : pages) {
    bool const hasOne = HasEntry(page, Names::TrimBox) != HasEntry(page, Names::ArtBox);
    if (!hasOne) ConformBoxes(document.Part<Pages>(), page);
  }
}

// Some programs attach the settings with which they have made the file, and official forms have come with them.
static void DropSettings(Document& document) {
  ForEachSaved(document, [](QorObj dictionary) {
    if (!HasFiles(dictionary)) return;
    std::u16string_view const ending = u".joboptions";
    std::u16string const name = GetText(dictionary, Names::F);
    bool const isOfProgram =
        name.size() > ending.size() && name.compare(name.size() - ending.size(), ending.npos, ending) == 0;
    if (isOfProgram) RemoveEntry(dictionary, Names::EF);
  });
}

void ConformStructure(Document& document, Standard standard, ConversionOptions const& options) {
  RemovePrivateEntries(document.Store().Trailer());
  QorObj const catalog = document.Store().Catalog();
  QorObj const form = GetEntry(catalog, Names::AcroForm);
  if (HasEntry(form, Names::XFA)) {
    if (options.endsAtXfa) throw CannotComply{"It has an XFA form"};
    RemoveEntry(form, Names::XFA);
  }
  if (options.removesAnnotations) RemoveAnnotations(document);  // with the files that they have
  if (standard.kind != Standard::A3) DropSettings(document);
  ConformAttachments(document, standard);
  ConformLayers(document, standard);

  ConformAction(catalog, Names::OpenAction, standard);
  ConformBookmarks(catalog, standard);
  for (char const* const key : {"AA", "Requirements", "Perms", "NeedsRendering", "Extensions", "Legal", "DSS",
                                "Version", "DefaultGray", "DefaultRGB", "DefaultCMYK"}) {
    RemoveEntry(catalog, KeyIn(catalog, key));
  }
  QorObj const names = GetEntry(catalog, Names::Names);
  for (char const* const key : {"JavaScript", "AlternatePresentations", "Renditions", "Templates", "AP"}) {
    if (IsDictionary(names)) RemoveEntry(names, KeyIn(names, key));
  }
  if (standard.kind == Standard::A1) {
    PartLongTrees(names, TagRoot(document));
    PartLongTags(document);
  }
  // What print shops see and print is no choice of the document's.
  QorObj const preferences = GetEntry(catalog, Names::ViewerPreferences);
  for (char const* const key : {"ViewArea", "ViewClip", "PrintArea", "PrintClip"}) {
    if (IsDictionary(preferences) && !standard.IsForArchives()) RemoveEntry(preferences, KeyIn(preferences, key));
  }
  ForEachField(document, [&](QorObj field) {
    RemoveEntry(field, Names::AA);
    RemoveEntry(field, Names::A);
  });

  Pages& pages = document.Part<Pages>();
  if (!pages.Count()) throw CannotComply{"It has no pages"};
  for (QorObj const page : pages.All()) {
    PutEntry(page, Names::Type, NewName({}, Names::Page));
    RemoveEntry(page, Names::AA);
    for (char const* const key : {"PresSteps", "Thumb"}) RemoveEntry(page, KeyIn(page, key));
    QorObj const contents = GetEntry(page, Names::Contents);
    for (int32_t i = CountItems(contents); i-- > 0;) {
      if (TypeOf(GetItem(contents, i)) != ObjectType::Stream)
        RemoveItem(contents, i);  // over which not all readers pass
    }
    BringNumbersHome(pages, page);
    if (!ReadBox(pages.Attribute(page, Names::MediaBox))) {  // which viewers show all the same
      PutEntry(page, Names::MediaBox, NewBox({}, VisibleBox(document, page)));
    }
    QorObj const visible = pages.Attribute(page, Names::CropBox);
    if (!IsNull(visible) && !ReadBox(visible)) {  // they pass over what is no box
      PutEntry(page, Names::CropBox, NewBox({}, *ReadBox(pages.Attribute(page, Names::MediaBox))));
    }
    if (!standard.IsForArchives() && HasEntry(page, KeyIn(page, "SeparationInfo"))) {
      throw CannotComply{"Its pages are plates for single inks"};
    }
    standard.IsForArchives() ? RemoveOddBoxes(page) : ConformBoxes(pages, page);
  }
  ForEachResources(document, [&](QorObj resources) {
    QorObj const fonts = GetEntry(resources, Names::Font);
    EnumerateEntries(IsDictionary(fonts) ? fonts : QorObj(), [&](QorObj name, QorObj font) {
      if (!IsDictionary(font)) return true;
      if (pages.IndexOf(font) >= 0) {  // which cannot say that it is both
        font = Copy(font, document.Store().Handle(), Indirect::Yes);
        PutEntry(fonts, GetName(name), font);
      }
      PutEntry(font, Names::Type, NewName({}, Names::Font));
      return true;
    });
  });
}
