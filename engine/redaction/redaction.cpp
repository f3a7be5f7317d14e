#include "engine/redaction/redaction.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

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
#include "engine/document/visible_box.h"
#include "engine/document/xmp.h"
#include "engine/editing/live_content.h"
#include "engine/objects/damage.h"
#include "engine/objects/users.h"
#include "engine/redaction/address_reader.h"
#include "engine/redaction/marked_letters.h"
#include "engine/redaction/redacted_annotations.h"
#include "engine/redaction/redaction_filter.h"
#include "engine/redaction/tag_names.h"
#include "engine/redaction/unseen_texts.h"
#include "engine/redaction/unseen_values.h"
#include "engine/redaction/unused_parts.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/signatures.h"
#include "engine/words/words.h"

namespace {

bool IsMark(QorObj annotation) {
  return IsDictionary(annotation) && GetName(GetEntry(annotation, Names::Subtype)) == Names::Redact;
}

struct MarksOnPage {
  QorObj page;
  std::vector<QorObj> marks;
  std::vector<QorObj> unseen = {};  // of other pages with the same content, in places that this one does not show
  std::vector<RedactionMark::Quad> beside = {};  // words that marks cover elsewhere, off the page
  // Quads of marks that are words of which nobody sees anything: the number of the mark, and that among its quads.
  std::set<std::pair<size_t, size_t>> cutOff = {};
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

// Whoever marks all that a page shows means all that it has, also what lies a little beside it.
void AddBesidePage(Box const& page, std::vector<RedactionMark::Quad>& quads) {
  constexpr double kEdge = 1;
  Box const shown = page.Grown(-kEdge), around = page.Grown(std::max(page.Width(), page.Height()));
  bool const isWhole = std::any_of(quads.begin(), quads.end(), [&](RedactionMark::Quad const& quad) {
    return ConvexPart(Polygon(quad.begin(), quad.end())).ShareOf(PolygonAround(shown)) > 0.999;
  });
  if (!isWhole) return;
  quads.push_back({Point{around.left, around.top},
                   {around.right, around.top},
                   {around.left, around.bottom},
                   {around.right, around.bottom}});
}

// A search also finds words that their cell has no room for. In their place people see what the next cell has.
void FindCutOffWords(PageWords const& words, MarksOnPage& page) {
  auto const& glyphs = words.page.glyphs;
  if (std::none_of(glyphs.begin(), glyphs.end(), [](Glyph const& glyph) { return glyph.isCutOff; })) return;
  std::multimap<double, RedactionMark::Quad> cutOff, others;  // by their left end
  for (Word const& word : words.words) {
    bool const isCutOff = std::all_of(words.places.begin() + word.begin, words.places.begin() + word.end,
                                      [&](auto const& place) { return glyphs[place.glyph].isCutOff; });
    for (Quad const& quad : words.QuadsOf(word)) {
      (isCutOff ? cutOff : others)
          .insert({quad.bottomLeft.x, {quad.topLeft, quad.topRight, quad.bottomLeft, quad.bottomRight}});
    }
  }
  if (cutOff.empty()) return;
  auto const has = [](auto const& all, RedactionMark::Quad const& quad) {
    constexpr double kSame = 0.01;
    return std::any_of(all.lower_bound(quad[2].x - kSame), all.upper_bound(quad[2].x + kSame), [&](auto const& one) {
      return std::equal(quad.begin(), quad.end(), one.second.begin(),
                        [](Point a, Point b) { return std::hypot(a.x - b.x, a.y - b.y) < kSame; });
    });
  };
  for (size_t i = 0; i < page.marks.size(); i++) {
    std::vector<RedactionMark::Quad> const quads = ReadRedactionMark(page.marks[i]).quads;
    for (size_t k = 0; k < quads.size(); k++) {
      if (has(cutOff, quads[k]) && !has(others, quads[k])) page.cutOff.insert({i, k});
    }
  }
}

RedactionFilter::MarkedPage Read(MarksOnPage const& page) {
  std::vector<RedactionMark> marks;
  std::vector<RedactionMark::Quad> quads, cutOff;
  for (size_t i = 0; i < page.marks.size(); i++) {
    marks.push_back(ReadRedactionMark(page.marks[i]));
    std::vector<RedactionMark::Quad> seen;
    for (size_t k = 0; k < marks[i].quads.size(); k++) {
      (page.cutOff.count({i, k}) ? cutOff : seen).push_back(marks[i].quads[k]);
    }
    quads.insert(quads.end(), seen.begin(), seen.end());
    marks[i].quads = std::move(seen);
  }
  for (QorObj const mark : page.unseen) {
    RedactionMark const read = ReadRedactionMark(mark);
    quads.insert(quads.end(), read.quads.begin(), read.quads.end());
  }
  quads.insert(quads.end(), page.beside.begin(), page.beside.end());
  AddBesidePage(VisibleBox(Document::Of(page.page), page.page), quads);
  double const unit = GetDouble(GetEntry(page.page, Names::UserUnit));
  double const inch72 = unit > 0 ? 1 / unit : 1;
  return {page.page, RedactedArea(quads, inch72), RedactedArea(cutOff, inch72), std::move(marks)};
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

// ---- The steps ------------------------------------------------------------------------------------------------------

class Redaction {
 public:
  Redaction(Document& document, std::vector<MarksOnPage> found)
      : document_(document),
        found_(std::move(found)),
        structure_(document),
        leftovers_(document),
        filter_(document, structure_, leftovers_) {}

  // All that can be refused is refused here. Until then nothing changes.
  void Find();

  void Rewrite();  // the pages
  void Sweep();    // what else tells of them

 private:
  void FindPages();
  void FindUnseenPlaces();
  void FindWordsBesidePages();
  void FindAnnotations();
  void ReadUnmarked(AddressReader& shown) const;  // what pages go on showing
  void FindLinks();
  void FindUses();

  Document& document_;
  std::vector<MarksOnPage> found_;
  std::vector<RedactionFilter::MarkedPage> pages_;  // the same
  std::vector<std::vector<QorObj>> annotations_;    // that go, by page, with the marks
  std::vector<std::pair<QorObj, QorObj>> links_;    // that go besides, each behind its page
  std::vector<QorObj> objects_, gone_;              // all pages, and all annotations that go
  std::optional<std::string> packet_;

  UnseenParts unseen_;
  StructureTexts structure_;
  Leftovers leftovers_;
  RedactionFilter filter_;
  RedactedWords words_;
  std::u16string redactedText_;
  std::vector<QorObj> contents_;  // as they were
  std::unordered_set<uint64_t> resources_;
  std::optional<UnusedParts> unused_;
};

void Redaction::Find() {
  // Nobody can search or see what such edits have moved, and callers may write them afterwards.
  for (MarksOnPage const& page : found_) {
    if (document_.Part<LiveContent>().HasEdits(page.page)) {
      Refuse("Redacting a page with edits that UpdateContent() has not written");
    }
  }
  packet_ = PacketWithoutPages(document_.Store().Catalog());
  FindPages();
  filter_.Redact(pages_, unseen_);
  words_.Add(filter_.LostText());
  FindAnnotations();
  FindLinks();
  FindUses();
  leftovers_.Find(objects_, gone_);
}

void Redaction::FindPages() {
  FindWordsBesidePages();
  FindUnseenPlaces();
  for (MarksOnPage const& page : found_) {
    pages_.push_back(Read(page));
    objects_.push_back(page.page);
  }
  std::vector<UnseenParts::MarkedArea> areas;
  for (RedactionFilter::MarkedPage const& page : pages_) areas.push_back({page.page, &page.area});
  unseen_ = UnseenParts(document_, areas);
  for (QorObj const page : unseen_.Pages()) {
    if (std::find(objects_.begin(), objects_.end(), page) != objects_.end()) continue;
    found_.push_back({page, {}});
    pages_.push_back(Read(found_.back()));
    objects_.push_back(page);
  }
}

// Slides whose lines come one by one are pages that follow each other, each with the lines to come off its edge. Where
// something glides in or out, every second page may show all of it.
void Redaction::FindWordsBesidePages() {
  constexpr int32_t kGap = 2;
  struct WordBeside {
    std::u16string text;
    std::vector<RedactionMark::Quad> quads;
  };
  Pages& pages = document_.Part<Pages>();
  std::map<int32_t, std::vector<WordBeside>> beside;  // by the number of the page
  auto const add = [&](int32_t number, PageWords const& words) {
    Box const seen = VisibleBox(document_, pages.At(number));
    std::vector<WordBeside>& found = beside[number];
    for (Word const& word : words.words) {
      std::vector<RedactionMark::Quad> quads;
      for (Quad const& quad : words.QuadsOf(word)) {
        quads.push_back({quad.topLeft, quad.topRight, quad.bottomLeft, quad.bottomRight});
      }
      if (Bounds(quads).Intersection(seen).IsEmpty()) found.push_back({std::u16string(words.TextOf(word)), quads});
    }
    return !found.empty();
  };
  RedactedWords covered;
  std::vector<int32_t> marked;
  for (MarksOnPage& page : found_) {
    PageWords const words = AllWordsOf(document_, page.page);
    FindCutOffWords(words, page);
    std::u16string const text = TextIn(words, Read(page).area);
    covered.Add(text);
    redactedText_ += text;
    marked.push_back(pages.IndexOf(page.page, marked.empty() ? 0 : marked.back()));
    add(marked.back(), words);
  }
  for (int32_t const number : marked) {
    for (int32_t const step : {-1, 1}) {
      int32_t without = 0;  // one after the other
      for (int32_t i = number + step; i >= 0 && i < pages.Count() && !beside.count(i) && without < kGap; i += step) {
        std::optional<PageWords> const words = IfReadable([&] { return AllWordsOf(document_, pages.At(i)); });
        without = words && add(i, *words) ? 0 : without + 1;
      }
    }
  }
  for (auto const& [number, words] : beside) {
    std::vector<RedactionMark::Quad> quads;
    for (WordBeside const& word : words) {
      if (covered.Has(word.text)) quads.insert(quads.end(), word.quads.begin(), word.quads.end());
    }
    if (quads.empty()) continue;
    QorObj const page = pages.At(number);
    auto const known = std::find_if(found_.begin(), found_.end(), [page](auto const& one) { return one.page == page; });
    (known == found_.end() ? found_.emplace_back(MarksOnPage{page, {}}) : *known).beside = std::move(quads);
  }
}

// Pages may show different parts of the same content, as the halves of a scanned spread do, or of a copy of it. Hidden
// ones, of which a program makes new pages, show nothing of it yet, and may say the same in that place although the
// pages have got more since.
void Redaction::FindUnseenPlaces() {
  std::vector<MarksOnPage> const marked = found_;
  std::vector<Box> boxes;
  std::unordered_map<uint64_t, std::vector<size_t>> byContent, bySize;
  auto const sizeOf = [](QorObj page) {
    uint64_t size = 0;
    for (QorObj const part : ContentsOf(page)) size += TypeOf(part) == ObjectType::Stream ? GetStreamLength(part) : 0;
    return size;
  };
  for (size_t i = 0; i < marked.size(); i++) {
    boxes.push_back(VisibleBox(document_, marked[i].page));
    for (QorObj const part : ContentsOf(marked[i].page)) byContent[part.value].push_back(i);
  }
  byContent.erase(QorObj().value);
  bool const areSame = std::all_of(boxes.begin(), boxes.end(), [&](Box const& box) { return box == boxes[0]; });
  std::unordered_map<uint64_t, size_t> texts;  // of pages, as numbers that differ
  auto const textOf = [&](QorObj page) {
    auto const [text, isNew] = texts.try_emplace(page.value);
    if (isNew) text->second = std::hash<std::string>()(ContentSource::OfPage(document_, page).text);
    return text->second;
  };
  for (QorObj const page : document_.Part<Pages>().All()) {
    Box const box = VisibleBox(document_, page);
    if (areSame && box == boxes[0]) continue;  // as in most documents, which need not be read for it
    for (size_t i = 0; bySize.empty() && i < marked.size(); i++) bySize[sizeOf(marked[i].page)].push_back(i);
    std::set<size_t> alike;
    auto const add = [&](auto const& marks, uint64_t key, auto const& isSame) {
      auto const found = marks.find(key);
      if (found == marks.end()) return;
      for (size_t const i : found->second) {
        if (marked[i].page != page && boxes[i] != box && isSame(marked[i].page)) alike.insert(i);
      }
    };
    for (QorObj const part : ContentsOf(page)) add(byContent, part.value, [](QorObj) { return true; });
    add(bySize, sizeOf(page), [&](QorObj other) { return textOf(other) == textOf(page); });
    std::vector<QorObj> unseen;
    for (size_t const i : alike) {
      for (QorObj const mark : marked[i].marks) {
        if (!RedactedArea(ReadRedactionMark(mark).quads).Touches(PolygonAround(box))) unseen.push_back(mark);
      }
    }
    if (unseen.empty()) continue;
    auto const isPage = [page](MarksOnPage const& one) { return one.page == page; };
    auto const known = std::find_if(found_.begin(), found_.end(), isPage);
    known == found_.end() ? found_.push_back({page, {}, unseen}) : void(known->unseen = unseen);
  }
  std::unordered_map<uint64_t, std::u16string> covered;  // by the mark
  for (QorObj const hidden : HiddenPages(document_)) {
    PageWords const words = FindWords(document_, hidden, {});
    std::vector<QorObj> unseen;
    for (MarksOnPage const& page : marked) {
      bool const isSame = SharesContent(page.page, hidden);
      std::optional<PageWords> ofPage;
      for (QorObj const mark : page.marks) {
        RedactedArea const area(ReadRedactionMark(mark).quads);
        if (isSame) {
          unseen.push_back(mark);
          continue;
        }
        auto const [text, isNew] = covered.try_emplace(mark.value);
        if (isNew) {
          if (!ofPage) ofPage = FindWords(document_, page.page, {});
          text->second = TextIn(*ofPage, area);
        }
        if (!text->second.empty() && text->second == TextIn(words, area)) unseen.push_back(mark);
      }
    }
    if (!unseen.empty()) found_.push_back({hidden, {}, unseen});
  }
}

void Redaction::FindAnnotations() {
  for (size_t i = 0; i < found_.size(); i++) {
    std::vector<QorObj> const& marks = found_[i].marks;
    std::vector<QorObj> going = AnnotationsIn(document_, found_[i].page, pages_[i].area, marks, words_);
    going.insert(going.end(), marks.begin(), marks.end());
    gone_.insert(gone_.end(), going.begin(), going.end());
    annotations_.push_back(std::move(going));
  }
  for (size_t i = 0; i < found_.size(); i++) {
    for (QorObj const annotation : annotations_[i]) {
      structure_.AddObject(annotation);
      ReadSurroundings(annotation);
      if (!IsMark(annotation)) {
        std::u16string const text = TextsOf(annotation) + u' ' + ShownTextOf(document_, found_[i].page, annotation);
        words_.Add(text);
        redactedText_.append(u" ").append(text);
      }
    }
  }
}

// Whether a redacted text has few words besides addresses: then these are names.
static bool HasFewWords(std::u16string_view text) {
  constexpr size_t kFew = 20;
  std::unordered_set<std::u16string_view> words;
  for (size_t begin = 0, end = 0; begin < text.size(); begin = end + 1) {
    end = std::min(text.find(u' ', begin), text.size());
    std::u16string_view const part = text.substr(begin, end - begin);
    if (part.find_first_of(u"/@") != part.npos) continue;
    for (std::u16string_view const word : WordsOf(part)) words.insert(word);
  }
  return words.size() <= kFew;
}

void Redaction::ReadUnmarked(AddressReader& shown) const {
  for (QorObj const page : document_.Part<Pages>().All()) {
    std::optional<PageWords> const seen = IfReadable([&] { return FindWords(document_, page, {}); });
    if (!seen) continue;  // nobody sees it
    auto const marked = std::find(objects_.begin(), objects_.end(), page);
    shown.Read(TextBeside(*seen, marked == objects_.end() ? RedactedArea({}) : pages_[marked - objects_.begin()].area));
  }
}

// Those that lead to a redacted address, or one with a redacted name, although they lie beside it, as on "E-mail:" or a
// picture. Where a page still shows that, they stay.
void Redaction::FindLinks() {
  Tolerance const tolerance(document_.Store(), Damage::Accept);  // of pages that lose nothing else
  std::unordered_set<uint64_t> known;
  for (QorObj const annotation : gone_) known.insert(annotation.value);
  AddressReader::Ways const ways = HasFewWords(redactedText_) ? AddressReader::Ways::All : AddressReader::Ways::Short;
  AddressReader redacted(ways), shown(ways);
  for (QorObj const page : document_.Part<Pages>().All()) {
    QorObj const list = GetEntry(page, Names::Annots);
    for (int32_t i = 0; i < CountItems(list); i++) {
      QorObj const link = GetItem(list, i);
      std::string_view const address = AddressOf(link);
      if (address.empty() || !known.insert(link.value).second) continue;
      redacted.Want(address);
      links_.emplace_back(page, link);
    }
  }
  redacted.Read(redactedText_);
  auto const drop = [this](auto const& stays) {
    links_.erase(
        std::remove_if(links_.begin(), links_.end(), [&](auto const& link) { return stays(AddressOf(link.second)); }),
        links_.end());
    return links_.empty();
  };
  if (drop([&](std::string_view address) { return redacted.Found(address).empty(); })) return;
  for (auto const& [page, link] : links_) shown.Want(AddressOf(link));
  ReadUnmarked(shown);
  drop([&](std::string_view address) {
    std::vector<std::u16string> const seen = shown.Found(address), lost = redacted.Found(address);
    return std::all_of(lost.begin(), lost.end(), [&seen](std::u16string const& part) {
      return std::any_of(seen.begin(), seen.end(), [&part](auto const& one) { return one.find(part) != one.npos; });
    });
  });
  for (auto const& [page, link] : links_) {
    structure_.AddObject(link);
    ReadSurroundings(link);
    gone_.push_back(link);
  }
}

void Redaction::FindUses() {
  for (QorObj const form : filter_.LossyForms()) AddResourcesOf(form, resources_);
  for (RedactionFilter::MarkedPage const& page : pages_) {
    if (!page.area.Parts().empty()) structure_.AddUnmarked(page.page, page.area, words_);
  }
  std::vector<DocumentParts::Part> losing;
  for (QorObj const element : structure_.Elements()) losing.push_back({GetEntry(element, Names::AF), PartKind::File});
  for (QorObj const page : objects_) {
    losing.push_back({page, PartKind::Page});
    AddResourcesOf(page, resources_);
    std::vector<QorObj> const parts = ContentsOf(page);
    contents_.insert(contents_.end(), parts.begin(), parts.end());
  }
  unused_.emplace(document_, std::move(losing));
}

void Redaction::Rewrite() {
  document_.RequireFullSave();
  RemoveSignatures(document_);
  filter_.Apply();
  structure_.Apply();
  leftovers_.Destroy();
  for (QorObj const part : contents_) {  // callers may still have them
    if (IsIndirect(part) && UsersOf(part).empty()) Destroy(part);
  }
  for (size_t i = 0; i < found_.size(); i++) {
    RemoveAnnotations(found_[i].page, annotations_[i]);
    if (!pages_[i].area.Parts().empty()) RemoveDescriptionsOf(pages_[i]);
  }
  for (auto const& [page, link] : links_) RemoveAnnotations(page, {link});
}

void Redaction::Sweep() {
  Attempt([&] { DropUnusedResources(document_, &resources_); });  // what cannot be read may need all of them
  RemoveUnseenValues(document_, words_);
  document_.Part<Pages>().PutInOrder();  // so that pages need no other tree
  DocumentParts const parts(document_);
  unused_->Remove(parts, words_);
  parts.RemoveOtherEntries();
  RemoveUnseenWords(document_, parts, pages_, words_);
  RenameTags(document_, parts, structure_.Elements(), words_);
  QorObj const catalog = document_.Store().Catalog();
  if (packet_) WritePacket(catalog, *packet_);
  RemoveEntry(GetEntry(catalog, Names::AcroForm), Names::XFA);
  RemoveEntry(document_.Store().Trailer(), Names::AdditionalStreams);
  leftovers_.ForgetLetters(parts);  // which reads content again, so that nothing else waits for it
}

}  // namespace

void ApplyRedactions(Document& document, std::vector<QorObj> const* marks) {
  Soundness& soundness = document.Part<Soundness>();
  soundness.Check();
  std::vector<MarksOnPage> found = marks ? MarksByPage(document, *marks) : AllMarks(document);
  if (found.empty()) return;
  Redaction redaction(document, std::move(found));
  redaction.Find();
  Change change{soundness};
  CopiedFields& fields = document.Part<CopiedFields>();
  std::vector<QorObj> const looks = fields.LooksInFile();
  redaction.Rewrite();
  redaction.Sweep();
  fields.AcceptChanges(looks);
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
