#include "engine/standards/standards.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>
#include <unordered_set>

#include "engine/api/codes_security.h"
#include "engine/api/extensions.h"
#include "engine/api/raruziv_documents.h"
#include "engine/base/names.h"
#include "engine/base/switches.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "engine/base/thread.h"
#include "engine/content/all_content.h"
#include "engine/crypto/encryption.h"
#include "engine/document/dictionary_kinds.h"
#include "engine/document/document_copy.h"
#include "engine/document/metadata.h"
#include "engine/document/pages.h"
#include "engine/document/save.h"
#include "engine/objects/watch.h"
#include "engine/standards/conforming.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/insertion.h"
#include "engine/structure/layer_parts.h"
#include "engine/structure/tag_reader.h"

namespace {

struct Refusal : ThreadPart {
  std::string reason;  // of the last one
};

struct CheckedChanges : DocumentPart {
  explicit CheckedChanges(Document&) {}

  uint64_t count = 0;    // of the document's changes, when it was checked
  ObjectWatch content;   // of a clone: all but what it says about itself
  bool wasGood = false;  // a clone that followed its standard when it was made, unlike the file that it came from
  std::string newFault;  // which the last save has found
};

// Answers why the document cannot comply; empty when it can.
template <class Step>
std::string ReasonAgainst(Step step) {
  try {
    step();
  } catch (CannotComply const& refusal) {
    return refusal.reason;
  } catch (CoreError const& error) {
    // What is odd in the file.
    bool const isRefusal = error.Code() == EngineError::Damaged || error.Code() == EngineError::BadObject ||
                           error.Code() == EngineError::BadArgument;
    if (!isRefusal) throw;
    return error.Detail().empty() ? error.what() : error.Detail();
  }
  return {};
}

void Check(Document& document, Standard standard) {
  std::vector<std::string> const faults = FindFaults(document, standard);
  if (!faults.empty()) throw CannotComply{faults[0]};
}

bool HasNewAttachment(Document& document) {
  bool hasOne = false;
  for (QorObj const changed : document.Store().ChangedObjects()) {
    ForEachContainer(changed, [&](QorObj container) { hasOne = hasOne || HasFiles(container); });
  }
  return hasOne;
}

// The information dictionary or the packet.
bool IsDescription(Document& document, QorObj object) {
  return object == GetEntry(document.Store().Trailer(), Names::Info) ||
         GetName(GetEntry(object, Names::Type)) == Names::Metadata;
}

// A title, say.
bool ChangesDescriptionAlone(Document& document) {
  if (!document.Part<CheckedChanges>().content.HasChanged()) return true;
  QorObj const catalog = document.Store().Catalog();
  for (QorObj const changed : document.Store().ChangedObjects()) {
    if (IsDescription(document, changed)) continue;
    if (changed != catalog || IsNew(catalog)) return false;
    for (Atom const key : ChangedKeys(catalog)) {
      if (key != Names::Metadata) return false;
    }
  }
  return true;
}

// Parts of the catalog of which nothing is known that breaks a standard, or that are looked at.
std::string FaultOfCatalog(Document& document) {
  QorObj const catalog = document.Store().Catalog();
  for (Atom const key : ChangedKeys(catalog)) {
    bool const isKnown =
        !HasEntry(catalog, key) ||
        IsOneOf(key, {"Type",           "Metadata",  "Pages",         "PageLabels", "PageMode",
                      "PageLayout",     "Outlines",  "Names",         "Dests",      "ViewerPreferences",
                      "OpenAction",     "Threads",   "URI",           "Lang",       "MarkInfo",
                      "StructTreeRoot", "PieceInfo", "AcroForm",      "Extensions", "Version",
                      "OCProperties",   "AF",        "OutputIntents", "Collection"});
    if (!isKnown) return "Its catalog has something new: " + std::string(AtomText(key));
  }
  return {};
}

// The oldest archives follow a PDF that knew no tag for annotations but for those that are fields.
void RenameNewTags(Document& document) {
  for (QorObj const changed : document.Store().ChangedObjects()) {
    if (IsTag(changed) && GetName(GetEntry(changed, Names::S)) == Names::Annot) {
      PutEntry(changed, Names::S, NewName({}, Names::Form));
    }
  }
}

// Nothing that pages show: the order of pages and bookmarks, for example.
bool IsOffPages(Document& document, QorObj changed) {
  if (changed == document.Store().Catalog() || IsDescription(document, changed) || IsTag(changed)) return true;
  if (!IsDictionary(changed)) return false;
  std::vector<Atom> const keys = ChangedKeys(changed);
  return std::all_of(keys.begin(), keys.end(), [](Atom key) {
    return IsOneOf(key, {"Kids", "Count", "Parent", "First", "Last", "Next", "Prev", "Title"});
  });
}

// The pages that are new or show something new, if what has changed tells that by itself. What is new is there for old
// objects that have changed.
std::optional<std::vector<QorObj>> PagesThatSaySo(Document& document) {
  Pages& pages = document.Part<Pages>();
  std::vector<QorObj> found;
  std::unordered_set<uint64_t> known;  // these, and the annotations on them
  auto const add = [&](QorObj page) {
    if (!known.insert(page.value).second) return;
    found.push_back(page);
    EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj annotation) {
      known.insert(annotation.value);
      return true;
    });
  };
  for (QorObj const changed : document.Store().ChangedObjects()) {
    bool const isPage = GetName(GetEntry(changed, Names::Type)) == Names::Page && pages.IndexOf(changed) >= 0;
    if (isPage) add(changed);
    if (isPage || IsNew(changed) || IsOffPages(document, changed)) continue;
    QorObj const page = IsDictionary(changed) ? GetEntry(changed, Names::P) : QorObj();
    if (IsDictionary(page) && pages.IndexOf(page) >= 0) add(page);
    if (!known.count(changed.value)) return std::nullopt;
  }
  return found;
}

// Else all pages tell what they show. Parts that they share are walked once.
std::vector<QorObj> ChangedPages(Document& document) {
  if (std::optional<std::vector<QorObj>> const known = PagesThatSaySo(document)) return *known;
  std::vector<QorObj> const pages = document.Part<Pages>().All();
  std::unordered_set<uint64_t> arePages;
  for (QorObj const page : pages) arePages.insert(page.value);
  std::unordered_map<uint64_t, std::vector<uint64_t>> users;  // the objects that refer to one, up to pages
  std::vector<QorObj> waiting = pages;
  while (!waiting.empty()) {
    QorObj const user = waiting.back();
    waiting.pop_back();
    bool const isPage = arePages.count(user.value) != 0;
    auto const look = [&](QorObj container) {
      EnumerateEntries(container, [&](QorObj key, QorObj value) {
        bool const leadsUp = isPage && container == user && GetName(key) == Names::Parent;
        if (!IsIndirect(value) || leadsUp || arePages.count(value.value)) return true;
        auto const [place, isFirst] = users.try_emplace(value.value);
        place->second.push_back(user.value);
        if (isFirst) waiting.push_back(value);
        return true;
      });
    };
    ForEachContainer(user, look);
    if (isPage && !HasEntry(user, Names::Resources)) {
      ForEachContainer(document.Part<Pages>().Attribute(user, Names::Resources), look);
    }
  }
  std::unordered_set<uint64_t> changed;
  std::vector<uint64_t> reached;
  for (QorObj const object : document.Store().ChangedObjects()) reached.push_back(object.value);
  while (!reached.empty()) {
    uint64_t const object = reached.back();
    reached.pop_back();
    if (!changed.insert(object).second) continue;
    if (auto const found = users.find(object); found != users.end()) {
      reached.insert(reached.end(), found->second.begin(), found->second.end());
    }
  }
  std::vector<QorObj> found;
  std::copy_if(pages.begin(), pages.end(), std::back_inserter(found),
               [&](QorObj page) { return changed.count(page.value) != 0; });
  return found;
}

// The document as its file has it, without the changes; null when nobody can read that.
struct FileBefore {
  explicit FileBefore(Document& changed) {
    if (!changed.Source().file || changed.Store().FileEncryption()) return;
    std::unique_ptr<File> file = MakeTemporaryFile();
    CopyBytes(*changed.Source().file, *file);
    document = &Document::Open(std::move(file), Damage::Repair);
  }
  ~FileBefore() {
    if (document) document->Release();
  }
  FileBefore(FileBefore const&) = delete;

  Document* document = nullptr;
};

// What is read aloud of links and fields, and the order in which the tabulator leads through them.
bool IsHelpGone(QorObj changed, Atom key) {
  Atom const ofField = MakeAtom("TU");
  bool const isStamp = GetName(GetEntry(changed, Names::Subtype)) == Names::Stamp;  // as signatures become
  QorObj const value = GetEntry(changed, isStamp && key == ofField ? Names::Contents : key);
  if (key == MakeAtom("Tabs")) return GetName(value) != Names::S;
  bool const isHelp = key == ofField || (key == Names::Contents && HasEntry(changed, Names::Rect));
  return isHelp && GetString(value).empty();
}

// What people need who don't see the document, and what says that it is there for them.
bool IsForAccess(Document& document, QorObj changed, Atom key) {
  if (IsHelpGone(changed, key)) return true;
  bool const isThere = HasEntry(changed, key);
  if (IsTag(changed))
    return key == Names::S ? !HasKnownType(document, changed) : !isThere && LacksText(document, changed);
  bool const isTop = changed == document.Store().Catalog() || changed == TagRoot(document);
  if (!isTop) return IsOneOf(key, {"DisplayDocTitle", "Marked", "Suspects"});
  return isThere ? !IsOneOf(key, {"OCProperties", "RoleMap", "ClassMap", "IDTree", "ParentTree", "ParentTreeNextKey"})
                 : IsOneOf(key, {"Lang", "StructTreeRoot", "K", "ParentTree", "MarkInfo", "ViewerPreferences"});
}

bool AreLayersNamed(Document& document) {
  std::vector<QorObj> const all = LayerConfigurations(document);
  return std::all_of(all.begin(), all.end(), [](QorObj one) {
    return !GetString(GetEntry(one, Names::Name)).empty() && !HasEntry(one, Names::AS);
  });
}

// Where the page, or the one that it is a copy of, was before the changes. 0: nowhere.
int32_t OldNumber(CopiedPages const& copied, QorObj page) {
  for (int copies = 0; IsNew(page) && copies < 100; copies++) {
    auto const original = copied.originals.find(page.value);
    if (original == copied.originals.end()) break;
    page = original->second;
  }
  return IsNull(page) || IsNew(page) ? 0 : GetNumber(page);
}

// Whether pages show nothing more than they did that people miss who don't see it.
bool AreToldAsBefore(Document& document, std::vector<QorObj> const& pages) {
  CopiedPages const& copied = document.Part<CopiedPages>();
  std::vector<std::pair<int32_t, int>> untold;
  for (QorObj const page : pages) {
    if (int const count = CountUntold(document, page)) untold.emplace_back(OldNumber(copied, page), count);
  }
  bool const areLayersNamed = AreLayersNamed(document);
  if (untold.empty() && areLayersNamed) return true;
  FileBefore const before(document);
  if (!before.document || (!areLayersNamed && AreLayersNamed(*before.document))) return false;
  return std::all_of(untold.begin(), untold.end(), [&](auto const& one) {
    QorObj const page = one.first ? before.document->Store().FindByNumber(one.first) : QorObj();
    return IsDictionary(page) && CountUntold(*before.document, page) >= one.second;
  });
}

// Whether all that is new is known to reach people who don't see it, such as bookmarks, what people write into forms,
// and stamps, which are artifacts. New objects are there for old ones that have changed.
bool KeepsAccess(Document& document) {
  if (ChangesDescriptionAlone(document)) return true;
  bool const isAllNew = IsNew(document.Store().Catalog());  // by a caller who has made the tags, too
  Pages& pages = document.Part<Pages>();
  auto const& copied = document.Part<CopiedPages>().originals;
  bool hasNewLooks = false;
  for (QorObj const changed : document.Store().ChangedObjects()) {
    // Pages that go, move or are copied take their tags along. Nobody knows how good those of other documents are.
    bool const isPage = GetName(GetEntry(changed, Names::Type)) == Names::Page && pages.IndexOf(changed) >= 0;
    if (isPage && !isAllNew) {
      auto const found = copied.find(changed.value);
      bool const isCopy = found != copied.end();
      if (isCopy ? !found->second : IsNew(changed)) return false;
      hasNewLooks = hasNewLooks || IsNew(changed);
    }
    if (IsNull(changed) || IsNew(changed) || IsDescription(document, changed)) continue;
    hasNewLooks = hasNewLooks || !IsDictionary(changed);
    for (Atom const key : IsDictionary(changed) ? ChangedKeys(changed) : std::vector<Atom>()) {
      bool const isGone = IsOneOf(key, {"Lang", "K"}) && !HasEntry(changed, key);
      bool const isHarmless =
          !isGone &&
          IsOneOf(key, {"Metadata", "Outlines",   "Names",  "Dests",  "PageLabels", "PageMode", "PageLayout",
                        "AF",       "OpenAction", "V",      "AS",     "AP",         "M",        "I",
                        "First",    "Last",       "Next",   "Prev",   "Count",      "Title",    "OutputIntents",
                        "URI",      "Collection", "Lang",   "Rotate", "CropBox",    "Kids",     "Parent",
                        "K",        "Nums",       "Limits", "Fields", "AcroForm",   "Resources"});
      if (!isHarmless && IsForAccess(document, changed, key)) return false;
      hasNewLooks = hasNewLooks || !isHarmless;
    }
  }
  return !hasNewLooks || AreToldAsBefore(document, ChangedPages(document));
}

std::vector<std::string> FaultsOf(Document& document, Standard standard) {
  std::vector<std::string> faults;
  std::string const reason = ReasonAgainst([&] {
    faults = FindFaults(document, standard);
    if (standard.IsForArchives() && !standard.IsOld() && HasBorrowedResources(document))
      faults.push_back("Its content uses what only its page has");
  });
  if (!reason.empty()) faults.push_back(reason);
  return faults;
}

// What its file had before the changes, which are not to blame for that.
std::vector<std::string> FaultsBefore(Document& document, Standard standard) {
  if (document.Part<CheckedChanges>().wasGood) return {};
  FileBefore const before(document);
  return before.document ? FaultsOf(*before.document, standard) : std::vector<std::string>();
}

// The newest archives say everything in XMP, and elsewhere only when they were changed, for programs with data of their
// own in them.
bool HasOldInformation(Document& document) {
  QorObj const info = GetEntry(document.Store().Trailer(), Names::Info);
  bool const isForPrograms = HasEntry(document.Store().Catalog(), Names::PieceInfo);
  return !EnumerateEntries(IsDictionary(info) ? info : QorObj(),
                           [&](QorObj key, QorObj) { return isForPrograms && GetName(key) == Names::ModDate; });
}

std::string FaultOfChanges(Document& document, Standard standard) {
  if (document.EncryptionToSave()) return "It is encrypted";
  if (standard.isForPdf2 && HasOldInformation(document)) return "It says something outside of its XMP";
  if (!standard.isForPdf2) ShareNewInformation(document);
  bool const needsDates = standard.kind == Standard::A1 || !standard.IsForArchives();
  if (needsDates && HasNewOddDate(document)) return "It has a date that is none";
  if (standard.IsForArchives()) {
    std::string const property = DescribeProperties(document);
    if (!property.empty()) return "Archives cannot describe the property " + property;
  }
  if (!standard.IsForArchives() && HasLostTitle(document)) return "It has no title";
  if (ChangesDescriptionAlone(document)) return {};
  if (std::string fault = FaultOfCatalog(document); !fault.empty()) return fault;
  CompleteValues(document, standard);
  // Those that archives came with follow PDF/A themselves.
  bool const looksAtAttachments = standard.kind == Standard::A3 || HasNewAttachment(document);
  std::string const reason = ReasonAgainst([&] {
    if (looksAtAttachments) ConformAttachments(document, standard);
    if (!standard.IsOld()) CompleteInks(document, standard);
    CompleteProfiles(document, standard);
  });
  if (!reason.empty()) return reason;
  CompleteStreams(document, standard);
  if (standard.kind == Standard::A1) RenameNewTags(document);
  if (standard.IsForArchives()) CompleteAnnotations(document);
  if (!standard.IsOld()) {
    CompleteLayers(document);
    for (QorObj const changed : document.Store().ChangedObjects()) {
      ForEachContainer(changed, [](QorObj container) {
        if (HasEntry(container, Names::FontName)) DropGlyphLists(container);
      });
    }
  }
  std::vector<std::string> faults;
  {
    std::vector<QorObj> const changed = document.Store().ChangedObjects();
    std::optional<Additions> saved;  // with the looks that callers have asked viewers for
    if (AsksForLooks(document)) saved.emplace(document);
    faults = FindFaults(document, changed, standard);
  }
  std::optional<std::vector<std::string>> known;
  auto const newFaultAmong = [&](std::vector<std::string> const& all) {
    if (!all.empty() && !known) known = FaultsBefore(document, standard);
    auto const fault = std::find_if(all.begin(), all.end(), [&](std::string const& one) {
      return std::find(known->begin(), known->end(), one) == known->end();
    });
    return fault == all.end() ? std::string() : *fault;
  };
  std::vector<Atom> const keys = ChangedKeys(document.Store().Catalog());
  bool const hasNewOutput = std::find(keys.begin(), keys.end(), Names::OutputIntents) != keys.end();
  std::vector<QorObj> const pages = hasNewOutput ? document.Part<Pages>().All() : ChangedPages(document);
  if (!pages.empty()) {
    std::string const reasonOfContent = ReasonAgainst([&] {
      ConformStates(document, pages);
      CompleteContent(document, pages, standard);
    });
    if (!reasonOfContent.empty()) return reasonOfContent;
    for (QorObj const page : pages) {
      if (HasEntry(page, KeyIn(page, "PresSteps"))) RemoveEntry(page, KeyIn(page, "PresSteps"));
    }
    CompleteResources(document, pages);
    if (standard.IsForArchives()) CompleteFonts(document, standard);
    DefineNewColors(document, pages, standard);
    if (standard.IsOld()) DropIdleTransparency(document, pages);
    if (!standard.IsForArchives()) CompleteBoxes(document, pages);
    // As they will be read, whatever callers hold of them.
    DocumentCopy const copy(document, pages);
    std::vector<std::string> shown = FaultsOf(*copy, standard);
    std::string reasonOfFonts;
    auto const renewFonts = [&](Document& owner, std::vector<QorObj> const& fonts) {
      bool hasRenewed = false;
      reasonOfFonts = ReasonAgainst([&] {
        hasRenewed = EmbedMissingFonts(owner, fonts);
        if (standard.IsForArchives() && RenewFonts(owner, fonts, standard)) hasRenewed = true;
      });
      return hasRenewed && reasonOfFonts.empty();
    };
    // Tried there first: where it does not help, people go on seeing the fonts that they have.
    if (!shown.empty() && renewFonts(*copy, FontsOf(*copy))) {
      shown = FaultsOf(*copy, standard);
      bool const helps = newFaultAmong(faults).empty() && newFaultAmong(shown).empty();
      if (helps && renewFonts(document, NewFonts(document))) shown = FaultsOf(*DocumentCopy(document, pages), standard);
    }
    if (!reasonOfFonts.empty()) return reasonOfFonts;
    faults.insert(faults.end(), shown.begin(), shown.end());
  }
  return newFaultAmong(faults);
}

bool HasLostXmpTitle(Document& document) {
  if (!HasChanged(GetEntry(document.Store().Catalog(), Names::Metadata)) || HasXmpTitle(document)) return false;
  FileBefore const before(document);
  return !before.document || HasXmpTitle(*before.document);
}

// As when the page with the title goes.
bool HasLostHeadings(Document& document) {
  int const count = ChangesDescriptionAlone(document) ? 0 : CountSkippedHeadings(document);
  if (count == 0) return false;
  FileBefore const before(document);
  return !before.document || CountSkippedHeadings(*before.document) < count;
}

std::string FaultOfAccess(Document& document) {
  if (!KeepsAccess(document)) return "What is new in it may be hidden from people who do not see it";
  bool const isPdfUa = IsNamedPdfUa(document);
  if (isPdfUa && HasLostXmpTitle(document)) return "It has no title";
  if (isPdfUa && HasLostHeadings(document)) return "A heading has lost the one above it";
  std::shared_ptr<Encryption const> const& protection = document.EncryptionToSave();
  bool const isNew = protection && protection != document.Store().FileEncryption();
  constexpr auto kReadsAloud = static_cast<int32_t>(Permissions::ExtractForAccessibility);
  bool const isClosed = isNew && !(protection->Entries().permissions & kReadsAloud);
  return isClosed && isPdfUa ? "Its protection keeps out programs that read it aloud" : "";
}

// What callers have changed may have broken the rules of the standard that the document names.
bool CheckBeforeSaving(Document& document) {
  CheckedChanges& checked = document.Part<CheckedChanges>();
  checked.newFault.clear();
  std::optional<Standard> const standard = NamedStandard(document);
  bool const isAsOpened =
      !document.Store().IsChanged() && document.EncryptionToSave() == document.Store().FileEncryption();
  bool const hasNews = !isAsOpened && document.ChangeCount() != checked.count;
  if (hasNews && IsNamedAccessible(document)) checked.newFault = FaultOfAccess(document);
  if (!checked.newFault.empty()) RemoveAccessibleLabel(document);
  if (!standard) return false;
  if (hasNews) {
    if (std::string const fault = FaultOfChanges(document, *standard); !fault.empty()) {
      checked.newFault = fault;
      RemoveLabel(document);
      return false;
    }
    checked.count = document.ChangeCount();
  }
  return standard->IsOld();
}

}  // namespace

std::optional<CoreDoc> ConvertToStandard(Document& document, Standard standard, ConversionOptions const& options) {
  ChosenProfile(standard, options);  // before anything else, since it is the caller who must hear of it
  std::optional<CoreDoc> clone;
  std::string const reason = ReasonAgainst([&] {
    DocumentCopy copy(document, VersionOf(standard));
    if (!ForEachContent(*copy, [](ContentSource const&) {})) {  // which other readers may show
      throw CannotComply{"Some of its content is damaged, or packed in an unknown way"};
    }
    ConformResources(*copy);
    ConformStructure(*copy, standard, options);
    if (standard.IsForArchives()) ConformStateNames(*copy);
    ConformDestinationNames(*copy);
    ConformAnnotations(*copy, standard);
    if (standard.IsOld()) RemoveTransparency(*copy, standard, options);
    ConformValues(*copy, standard);
    ConformContent(*copy, standard);
    ConformSavedStates(*copy);
    ConformStreams(*copy, standard);
    ConformProfiles(*copy, standard);
    ConformInks(*copy, standard);
    ConformFonts(*copy, standard, options);
    ConformColors(*copy, standard, options);
    ConformMetadata(*copy, standard);
    std::string const fault = ReasonAgainst([&] { Check(*copy, standard); });
    if (!fault.empty() && options.isChecked) throw CannotComply{fault};
    if (!fault.empty()) RemoveLabel(*copy);
    CheckedChanges& checked = copy->Part<CheckedChanges>();
    checked.content = ObjectWatch(copy->Store());
    for (QorObj const object : copy->Store().IndirectObjects()) {
      if (!IsDescription(*copy, object)) checked.content.Add(object);
    }
    checked.content.Accept();
    checked.wasGood = fault.empty();
    checked.count = copy->ChangeCount();
    clone = copy.GiveOut();
  });
  if (!clone) Part<Refusal>().reason = reason;
  return clone;
}

SaveFlags SaveFlagsOf(Standard standard) {
  return SaveFlags::Full | (standard.IsOld() ? SaveFlags::Uncompressed : SaveFlags::Compressed);
}

PdfVersion VersionOf(Standard standard) {
  if (standard.kind == Standard::X4) return {1, 6};
  return standard.IsOld() ? PdfVersion{1, 4} : PdfVersion{1, 7};
}

namespace {

std::u16string DescriptionIn(CoreTextHandle text) { return text ? TextOf(text) : std::u16string(); }

Bool16 Convert(CoreDoc source, CoreDoc* target, std::optional<Standard> standard, ConversionOptions const& options,
               CoreSaveRecord* save) {
  if (!target || !save || save->size < sizeof *save) Fail(EngineError::BadArgument);
  Document& document = Document::Of(source);
  if (!standard) Part<Refusal>().reason = "There is no such standard";
  std::optional<CoreDoc> const clone = standard ? ConvertToStandard(document, *standard, options) : std::nullopt;
  if (!clone) return 0;
  if (Document* const empty = Document::Find(*target)) empty->Release();
  *target = *clone;
  save->SetFlags(SaveFlagsOf(*standard));
  PdfVersion const version = VersionOf(*standard);
  save->majorVersion = static_cast<int16_t>(version.major);
  save->minorVersion = static_cast<int16_t>(version.minor);
  return 1;
}

std::optional<Standard> StandardOf(PdfAType type) {
  switch (type) {
    case PdfAType::A1b:
      return Standard{Standard::A1};
    case PdfAType::A2b:
      return Standard{Standard::A2};
    case PdfAType::A2u:
      return Standard{Standard::A2, true};
    case PdfAType::A3b:
      return Standard{Standard::A3};
    case PdfAType::A3u:
      return Standard{Standard::A3, true};
  }
  return std::nullopt;
}

std::optional<Standard> StandardOf(PdfXType type) {
  switch (type) {
    case PdfXType::X1a:
      return Standard{Standard::X1a};
    case PdfXType::X3:
      return Standard{Standard::X3};
    case PdfXType::X4:
      return Standard{Standard::X4};
  }
  return std::nullopt;
}

}  // namespace

void FillStandardSlots() {
  Fill(PDFProcessor::Start, [] { return Bool16(1); });
  Fill(PDFProcessor::End, [] {});
  Fill(PDFProcessor::GetReason, [] { return Part<Refusal>().reason.c_str(); });
  StandardCheck::beforeSaving = CheckBeforeSaving;
  GiveNewNotesLooks();
  Fill(PDFProcessor::GetNewFault, [](CoreDoc doc) {
    Document* const document = Document::Find(doc);  // which a procedure of the save may have closed
    return document ? document->Part<CheckedChanges>().newFault.c_str() : "";
  });
  Fill(PDFProcessor::ConvertToPdfA,
       [](CoreDoc source, CoreDoc* target, PdfAType kind, CorePdfARecord const* record, CoreSaveRecord* save) {
         if (!record || record->size < sizeof *record) Fail(EngineError::BadArgument);
         ConversionOptions options;
         options.removesAnnotations = record->removeAnnotations;
         options.needsOwnFonts = record->abortOnFontErrors;
         options.endsAtXfa = record->abortOnXfa;
         options.isChecked = !record->skipValidation;
         options.resolution = record->resolution;
         options.profile = DescriptionIn(record->profileDescription);
         return Convert(source, target, StandardOf(kind), options, save);
       });
  Fill(PDFProcessor::ConvertToPdfX,
       [](CoreDoc source, CoreDoc* target, PdfXType kind, CorePdfXRecord const* record, CoreSaveRecord* save) {
         if (!record || record->size < sizeof *record) Fail(EngineError::BadArgument);
         ConversionOptions options;
         options.removesAnnotations = record->removeAnnotations;
         options.endsAtXfa = record->abortOnXfa;
         options.profile = DescriptionIn(record->profileDescription);
         return Convert(source, target, StandardOf(kind), options, save);
       });
}
