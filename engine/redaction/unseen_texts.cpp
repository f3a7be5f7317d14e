#include "engine/redaction/unseen_texts.h"

#include <algorithm>
#include <string>
#include <unordered_set>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/values.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/redaction/action_walk.h"
#include "engine/redaction/destination_names.h"
#include "engine/redaction/redacted_words.h"
#include "engine/structure/form_fields.h"
#include "engine/words/words.h"

namespace {

using MarkedPages = std::vector<RedactionFilter::MarkedPage>;

// Words that say nothing in scripts, since these consist of them: those of the language, and what programs offer to
// scripts. Fields go on being found by their names.
constexpr std::u16string_view kLanguage =
    u"var let const function return if else for while do break continue switch case default new delete typeof "
    u"instanceof in of void with this null true false undefined try catch finally throw arguments NaN Infinity Date "
    u"Number String Boolean Math Array Object RegExp Error length substring substr indexOf lastIndexOf split join "
    u"push pop shift unshift slice splice concat sort reverse replace match search test exec charAt charCodeAt "
    u"fromCharCode round floor ceil abs min max pow sqrt random toString toFixed toUpperCase toLowerCase parseInt "
    u"parseFloat isNaN eval getTime getFullYear getYear getMonth getDate getDay getHours getMinutes getSeconds "
    u"setFullYear setMonth setDate event app util console color border font style position display scaleHow scaleWhen "
    u"highlight zoomtype global value rc change changeEx commitKey fieldFull keyDown modifier selStart selEnd source "
    u"target targetName type name willCommit getField getArray resetForm submitForm mailForm mailDoc print printd "
    u"printf printx scand println show clear alert beep response launchURL mailMsg openDoc newDoc closeDoc saveAs "
    u"execMenuItem execDialog popUpMenu setInterval setTimeOut clearInterval clearTimeOut fullscreen language "
    u"platform viewerType viewerVersion viewerVariation formsVersion activeDocs runtimeHighlight doc page pages "
    u"pageNum numPages numFields getNthFieldName getPageNumWords getPageNthWord getPageBox getPageLabel calculate "
    u"calculateNow dirty info title author subject keywords creator producer creationDate modDate path URL baseURL "
    u"documentFileName filesize zoom layout bookmarkRoot children addField removeField addAnnot getAnnot getAnnots "
    u"addIcon getIcon getTemplate spawn spawnPageFromTemplate getOCGs state importTextData importAnFDF exportAsFDF "
    u"exportDataObject importDataObject dataObjects gotoNamedDest addWatermarkFromText addScript setAction alignment "
    u"left center right borderStyle solid beveled dashed inset underline charLimit comb currentValueIndices "
    u"defaultValue doNotScroll doNotSpellCheck delay editable exportValues fileSelect fillColor hidden visible "
    u"noPrint noView lineWidth multiline multipleSelection numItems password radiosInUnison readonly rect required "
    u"richText richValue rotation strokeColor submitName textColor textFont textSize userName valueAsString "
    u"buttonGetCaption buttonSetCaption buttonGetIcon buttonSetIcon buttonImportIcon checkThisBox isBoxChecked "
    u"clearItems deleteItemAt getItemAt insertItemAt setItems setFocus signatureInfo signatureSign signatureValidate "
    u"transparent black white red green blue cyan magenta yellow dkGray gray ltGray RGB CMYK equal convert check "
    u"circle cross diamond square star Times Helvetica Courier AFNumber AFPercent AFDate AFTime AFSpecial AFSimple "
    u"AFRange AFMergeChange Format FormatEx Keystroke KeystrokeEx Validate SUM AVG PRD yy yyyy mm mmm mmmm dd ddd "
    u"dddd HH ss tt cName cMsg cTitle cURL cFields cSubmitAs nIcon nType nStart nEnd bUI bSilent aFields oDoc";

class UnseenTexts {
 public:
  UnseenTexts(Document& document, MarkedPages const& pages);

  void Note(WordRemover& remover) const {
    for (Place const& place : places_) remover.Note(BytesOf(place), place.kind);
  }
  void Remove(WordRemover const& remover) const {
    for (Place const& place : places_) {
      if (std::optional<std::string> const rest = remover.Without(BytesOf(place), place.kind)) Put(place, *rest);
    }
  }

 private:
  struct Place {
    QorObj owner, key;  // a name, or the number of an item
    WordRemover::Kind kind = WordRemover::Kind::Text;
  };
  void Add(QorObj owner, Atom key, WordRemover::Kind kind = WordRemover::Kind::Text) {
    if (HasEntry(owner, key)) places_.push_back({owner, NewName({}, key), kind});
  }
  void AddAllIn(QorObj object);
  void AddPage(QorObj page);
  void AddLayers(QorObj properties);
  void AddArticles(QorObj articles, MarkedPages const& pages);

  static QorObj ValueOf(Place const& place) {
    return IsArray(place.owner) ? GetItem(place.owner, GetInteger(place.key))
                                : GetEntry(place.owner, GetName(place.key));
  }
  static std::string BytesOf(Place const& place) {
    constexpr size_t kMost = 1 << 24;
    return ::BytesOf(ValueOf(place), kMost);
  }
  static void Put(Place const& place, std::string_view bytes);

  std::vector<Place> places_;
  std::unordered_set<uint64_t> known_;
};

UnseenTexts::UnseenTexts(Document& document, MarkedPages const& pages) {
  std::vector<QorObj> objects;
  for (RedactionFilter::MarkedPage const& page : pages) {
    objects.push_back(page.page);
    AddPage(page.page);
  }
  for (QorObj const action : FindActions(document, objects)) Add(action, MakeAtom("JS"), WordRemover::Kind::Code);
  AddLayers(GetEntry(document.Store().Catalog(), Names::OCProperties));
  AddArticles(GetEntry(document.Store().Catalog(), Names::Threads), pages);
}

void UnseenTexts::AddAllIn(QorObj first) {
  std::vector<QorObj> open{first};
  while (!open.empty()) {
    QorObj const object = open.back();
    open.pop_back();
    bool const isContainer = IsArray(object) || (IsDictionary(object) && !HasEntry(object, Names::Parent));  // no page
    if (!isContainer || !known_.insert(object.value).second) continue;
    EnumerateEntries(object, [&](QorObj key, QorObj value) {
      TypeOf(value) == ObjectType::String ? places_.push_back({object, key}) : open.push_back(value);
      return true;
    });
  }
}

void UnseenTexts::AddPage(QorObj page) {
  EnumerateEntries(GetEntry(page, Names::Annots), [this](QorObj, QorObj annotation) {
    AddAllIn(GetEntry(annotation, MakeAtom("PA")));  // where a link led before
    return true;
  });
  EnumerateEntries(GetEntry(page, MakeAtom("VP")), [this](QorObj, QorObj viewport) {
    QorObj const measure = GetEntry(viewport, MakeAtom("Measure"));
    bool const isOnEarth = GetName(GetEntry(measure, Names::Subtype)) == MakeAtom("GEO");  // described by formulas
    if (!isOnEarth) AddAllIn(measure);
    return true;
  });
  std::unordered_set<uint64_t> parts;  // of a print job
  QorObj part = GetEntry(page, Names::DPart);
  while (IsDictionary(part) && parts.insert(part.value).second) {
    AddAllIn(GetEntry(part, MakeAtom("DPM")));
    part = GetEntry(part, Names::Parent);
  }
}

// Viewers list those that have a place in an order.
void UnseenTexts::AddLayers(QorObj properties) {
  std::vector<QorObj> configurations{GetEntry(properties, Names::D)}, open;
  QorObj const others = GetEntry(properties, Names::Configs), layers = GetEntry(properties, Names::OCGs);
  for (int32_t i = 0; i < CountItems(others); i++) configurations.push_back(GetItem(others, i));
  for (QorObj const configuration : configurations) {
    for (Atom const key : {Names::Name, Names::Creator}) Add(configuration, key);
    open.push_back(GetEntry(configuration, Names::Order));
  }
  std::unordered_set<uint64_t> listed;
  while (!open.empty()) {
    QorObj const item = open.back();
    open.pop_back();
    if (!listed.insert(item.value).second) continue;
    for (int32_t i = 0; i < CountItems(item); i++) open.push_back(GetItem(item, i));
  }
  for (int32_t i = 0; i < CountItems(layers); i++) {
    QorObj const layer = GetItem(layers, i);
    if (!listed.count(layer.value)) Add(layer, Names::Name);
    for (char const* const key : {"CreatorInfo", "User"}) {
      AddAllIn(GetEntry(GetEntry(layer, Names::Usage), MakeAtom(key)));
    }
  }
}

void UnseenTexts::AddArticles(QorObj articles, MarkedPages const& pages) {
  auto const isTouched = [&pages](QorObj bead) {
    std::optional<Box> const box = ReadBox(GetEntry(bead, Names::R));
    return box && std::any_of(pages.begin(), pages.end(), [&](RedactionFilter::MarkedPage const& page) {
             return GetEntry(bead, Names::P) == page.page && page.area.Touches(PolygonAround(*box));
           });
  };
  for (int32_t i = 0; i < CountItems(articles); i++) {
    std::unordered_set<uint64_t> beads;
    QorObj bead = GetEntry(GetItem(articles, i), Names::F);
    while (IsDictionary(bead) && beads.insert(bead.value).second) {
      if (isTouched(bead)) AddAllIn(GetEntry(GetItem(articles, i), Names::I));
      bead = GetEntry(bead, Names::N);
    }
  }
}

void UnseenTexts::Put(Place const& place, std::string_view bytes) {
  if (QorObj const old = ValueOf(place); TypeOf(old) == ObjectType::Stream) return ReplaceWithFlate(old, bytes);
  QorObj const value = NewString({}, bytes);
  IsArray(place.owner) ? PutItem(place.owner, GetInteger(place.key), value)
                       : PutEntry(place.owner, GetName(place.key), value);
}

// What these pages still show, and bookmarks.
void SpareSeenWords(Document& document, MarkedPages const& pages, WordRemover& remover) {
  if (!remover.HasFound()) return;
  for (QorObj const object : FindActions(document, {})) remover.Spare(GetText(object, Names::Title));
  for (RedactionFilter::MarkedPage const& page : pages) {
    if (!remover.HasFound()) return;
    StatusOf([&] {  // what cannot be read is not seen
      WorkScope const scope;
      PageWords const seen = FindWords(document, page.page, {});
      for (Word const& word : seen.words) remover.Spare(seen.TextOf(word));
    });
  }
}

}  // namespace

void RemoveUnseenWords(Document& document, MarkedPages const& pages, std::u16string_view redacted) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  std::u16string ofCode(kLanguage);
  ForEachField(document, [&](QorObj field) { ofCode += u' ' + GetText(field, Names::T); });
  WordRemover remover(redacted, ofCode);
  std::vector<QorObj> objects;
  for (RedactionFilter::MarkedPage const& page : pages) objects.push_back(page.page);
  UnseenTexts const texts(document, pages);
  texts.Note(remover);
  DestinationNames destinations(document, objects, remover);
  SpareSeenWords(document, pages, remover);
  if (!remover.HasFound()) return;
  texts.Remove(remover);
  destinations.Rename(remover);
}
