#include "engine/redaction/redaction.h"

#include <algorithm>

#include "engine/annotations/redaction_mark.h"
#include "engine/api/raruziv_annotations.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/content/content_source.h"
#include "engine/content/resource_walk.h"
#include "engine/content/resources.h"
#include "engine/content/used_resources.h"
#include "engine/document/containers.h"
#include "engine/document/handles.h"
#include "engine/document/metadata.h"
#include "engine/document/pages.h"
#include "engine/document/xmp.h"
#include "engine/editing/live_content.h"
#include "engine/objects/damage.h"
#include "engine/objects/users.h"
#include "engine/redaction/redacted_annotations.h"
#include "engine/redaction/redaction_filter.h"
#include "engine/redaction/tag_names.h"
#include "engine/redaction/unseen_texts.h"
#include "engine/redaction/unseen_values.h"
#include "engine/redaction/unused_parts.h"
#include "engine/structure/signatures.h"

namespace {

bool IsMark(QorObj annotation) {
  return IsDictionary(annotation) && GetName(GetEntry(annotation, Names::Subtype)) == Names::Redact;
}

struct MarksOnPage {
  QorObj page;
  std::vector<QorObj> marks;
};

std::vector<MarksOnPage> AllMarks(Document& document) {
  Pages& pages = document.Part<Pages>();
  std::vector<MarksOnPage> found;
  std::unordered_set<uint64_t> known;  // damaged files may have a page twice
  for (int32_t i = 0; i < pages.Count(); i++) {
    MarksOnPage page{pages.At(i), {}};
    QorObj const list = GetEntry(page.page, Names::Annots);
    for (int32_t k = 0; k < CountItems(list); k++) {
      if (QorObj const annotation = GetItem(list, k); IsMark(annotation)) page.marks.push_back(annotation);
    }
    if (!page.marks.empty() && known.insert(page.page.value).second) found.push_back(std::move(page));
  }
  return found;
}

QorObj PageOf(Document& document, QorObj mark) {
  Pages& pages = document.Part<Pages>();
  QorObj const said = GetEntry(mark, Names::P);
  if (IsDictionary(said) && Contains(GetEntry(said, Names::Annots), mark) && pages.IndexOf(said) >= 0) return said;
  for (int32_t i = 0; i < pages.Count(); i++) {
    if (Contains(GetEntry(pages.At(i), Names::Annots), mark)) return pages.At(i);
  }
  Fail(EngineError::BadArgument, "The redaction is on no page of this document");
}

std::vector<MarksOnPage> MarksByPage(Document& document, std::vector<QorObj> const& marks) {
  std::vector<MarksOnPage> found;
  for (QorObj const mark : marks) {
    if (!IsMark(mark)) Fail(EngineError::BadArgument);
    QorObj const page = PageOf(document, mark);
    auto place = std::find_if(found.begin(), found.end(), [page](MarksOnPage const& one) { return one.page == page; });
    if (place == found.end()) place = found.insert(found.end(), {page, {}});
    if (std::find(place->marks.begin(), place->marks.end(), mark) == place->marks.end()) place->marks.push_back(mark);
  }
  return found;
}

RedactionFilter::MarkedPage Read(MarksOnPage const& page) {
  std::vector<RedactionMark> marks;
  std::vector<RedactionMark::Quad> quads;
  for (QorObj const mark : page.marks) {
    marks.push_back(ReadRedactionMark(mark));
    quads.insert(quads.end(), marks.back().quads.begin(), marks.back().quads.end());
  }
  double const unit = GetDouble(GetEntry(page.page, Names::UserUnit));
  return {page.page, RedactedArea(quads, unit > 0 ? 1 / unit : 1), std::move(marks)};
}

// ---- What tells of pages elsewhere ----------------------------------------------------------------------------------

// What metadata with small pictures or all texts of the pages are without them; nothing for others. What nobody can
// read is not worth keeping.
std::optional<std::string> PacketWithoutPages(QorObj owner) {
  std::string const text = ReadPacket(owner);
  auto const has = [&text](char const* name) { return text.find(name) != text.npos; };
  if (!has("Thumbnails") && !has("xmpGImg") && !has("TextLayers")) return {};
  std::string without;
  MeetsDamage([&] {
    XmpPacket packet(text);
    packet.SetItems({"http://ns.adobe.com/xap/1.0/", "xmp", "Thumbnails"}, {});
    packet.SetItems({"http://ns.adobe.com/photoshop/1.0/", "photoshop", "TextLayers"}, {});
    without = packet.Text();
  });
  return without;
}

// What a page says about itself, and about the parts of it that have lost something.
void RemoveDescriptionsOf(RedactionFilter::MarkedPage const& page) {
  Tolerance const tolerance(page.page, Damage::Accept);
  for (Atom const key : TellingEntries(page.page, PartKind::Page)) RemoveEntry(page.page, key);
  EnumerateEntries(GetEntry(page.page, MakeAtom("VP")), [&](QorObj, QorObj viewport) {
    std::optional<Box> const box = ReadBox(GetEntry(viewport, Names::BBox));
    if (box && !page.area.Touches(PolygonAround(*box))) return true;
    for (Atom const key : {Names::Name, MakeAtom("PtData")}) RemoveEntry(viewport, key);
    return true;
  });
}

// What others may share of a page's or form's resources.
void AddResourcesOf(QorObj content, std::unordered_set<uint64_t>& all) {
  Tolerance const tolerance(content, Damage::Accept);
  QorObj const resources = IsDictionary(content)
                               ? Document::Of(content).Part<Pages>().Attribute(content, Names::Resources)
                               : GetEntry(content, Names::Resources);
  all.insert(resources.value);
  for (ResourceKind const kind : kResourceKinds) all.insert(GetEntry(resources, CategoryOf(kind)).value);
}

// With the array that lists them.
std::vector<QorObj> ContentsOf(QorObj page) {
  QorObj const contents = GetEntry(page, Names::Contents);
  std::vector<QorObj> parts{contents};
  for (int32_t i = 0; i < CountItems(contents); i++) parts.push_back(GetItem(contents, i));
  return parts;
}

bool SharesContent(QorObj page, QorObj other) {
  std::vector<QorObj> const streams = ContentsOf(page);
  for (QorObj const stream : ContentsOf(other)) {
    if (!IsNull(stream) && std::find(streams.begin(), streams.end(), stream) != streams.end()) return true;
  }
  return ContentSource::OfPage(Document::Of(page), page).text == ContentSource::OfPage(Document::Of(page), other).text;
}

// ---- Failures -------------------------------------------------------------------------------------------------------

// Once something has changed, only a lack of memory or the like can stop the rest. The document may then still hold
// what its marks covered, although they are gone, and nobody may get it any more.
struct Soundness : DocumentPart {
  explicit Soundness(Document&) {}
  void Check() const {
    if (isLost) Fail(EngineError::Damaged, "Its redactions were not finished: it has to be opened anew");
  }
  void Settle(Purpose purpose, SaveFlags) override {
    if (purpose != Purpose::Reading) Check();
  }

  bool isLost = false;
};

struct Change {
  Soundness& soundness;
  bool isDone = false;
  ~Change() { soundness.isLost = !isDone; }
};

}  // namespace

void ApplyRedactions(Document& document, std::vector<QorObj> const* marks) {
  Soundness& soundness = document.Part<Soundness>();
  soundness.Check();
  std::vector<MarksOnPage> found = marks ? MarksByPage(document, *marks) : AllMarks(document);
  if (found.empty()) return;
  std::vector<RedactionFilter::MarkedPage> pages;
  std::vector<QorObj> objects, gone;
  std::vector<std::vector<QorObj>> annotations;  // by page
  std::optional<std::string> const packet = PacketWithoutPages(document.Store().Catalog());
  for (MarksOnPage const& page : found) {
    pages.push_back(Read(page));
    objects.push_back(page.page);
  }
  // Hidden pages, of which a program makes new ones, lose what they share with these.
  for (QorObj const hidden : TemplatesOf(document)) {
    for (size_t i = 0, count = found.size(); i < count; i++) {
      if (!SharesContent(found[i].page, hidden)) continue;
      pages.push_back({hidden, pages[i].area, {}});
      objects.push_back(hidden);
      found.push_back({hidden, {}});
      break;
    }
  }

  StructureTexts structure(document);
  Leftovers leftovers(document);
  RedactionFilter filter(document, structure, leftovers);
  filter.Redact(pages);
  RedactedWords const lostWords(filter.LostText());
  for (size_t i = 0; i < found.size(); i++) {
    std::vector<QorObj> const& marks = found[i].marks;
    annotations.push_back(AnnotationsIn(document, found[i].page, pages[i].area, marks, lostWords));
    annotations.back().insert(annotations.back().end(), marks.begin(), marks.end());
    gone.insert(gone.end(), annotations.back().begin(), annotations.back().end());
  }
  std::unordered_set<uint64_t> resources;
  for (QorObj const page : objects) AddResourcesOf(page, resources);
  for (QorObj const annotation : gone) {
    structure.AddObject(annotation);
    ReadSurroundings(annotation);
  }
  for (auto const& [from, to] : filter.MovedForms()) {
    structure.Move(from, to);
    AddResourcesOf(from, resources);
  }
  leftovers.Find(objects, gone);

  RedactedWords redacted(filter.LostText());
  for (QorObj const annotation : gone) {
    if (!IsMark(annotation)) redacted.Add(TextsOf(annotation));
  }
  for (RedactionFilter::MarkedPage const& page : pages) structure.AddUnmarked(page.page, page.area, redacted);

  std::vector<DocumentParts::Part> losing;
  for (QorObj const element : structure.Elements()) losing.push_back({GetEntry(element, Names::AF), PartKind::File});
  std::vector<QorObj> contents;
  for (QorObj const page : objects) {
    losing.push_back({page, PartKind::Page});
    std::vector<QorObj> const parts = ContentsOf(page);
    contents.insert(contents.end(), parts.begin(), parts.end());
  }
  UnusedParts const unused(document, std::move(losing));

  // All that can be refused has been looked at.
  Change change{soundness};
  document.RequireFullSave();
  RemoveSignatures(document);
  filter.Apply();
  structure.Apply();
  leftovers.Destroy();
  for (QorObj const part : contents) {  // callers may still have them
    if (IsIndirect(part) && UsersOf(part).empty()) Destroy(part);
  }
  for (size_t i = 0; i < found.size(); i++) {
    RemoveAnnotations(found[i].page, annotations[i]);
    RemoveDescriptionsOf(pages[i]);
  }
  Attempt([&] { DropUnusedResources(document, &resources); });  // what cannot be read may need all of them
  RemoveUnseenValues(document, redacted);
  DocumentParts const parts(document);
  unused.Remove(parts, redacted);
  parts.RemoveOtherEntries();
  RemoveUnseenWords(document, parts, pages, redacted);
  RenameTags(document, parts, structure.Elements(), redacted);
  if (packet) WritePacket(document.Store().Catalog(), *packet);
  RemoveEntry(GetEntry(document.Store().Catalog(), Names::AcroForm), Names::XFA);
  RemoveEntry(document.Store().Trailer(), Names::AdditionalStreams);
  leftovers.ForgetLetters();  // which reads content again, so that nothing else waits for it
  change.isDone = true;
}

void FillRedactionSlots() {
  Fill(RARuziv::ApplyRedactions, [](CoreDoc doc, CoreRedactionListRecord const* list) {
    Document& document = Document::Of(doc);
    if (!list) return ApplyRedactions(document, nullptr);
    if (list->markCount < 0 || (list->markCount && !list->marks)) Fail(EngineError::BadArgument);
    std::vector<QorObj> marks;
    for (int32_t i = 0; i < list->markCount; i++) marks.push_back(DictionaryOf(list->marks[i]));
    ApplyRedactions(document, &marks);
  });
}
