/*
 * Takes words of the redacted text out of strings, names and streams that pages do not display,
 * such as scripts, tag texts, layer names, article information and the values that buttons and
 * lists send. Constructing UnseenTexts only collects places; Note shows their bytes to a
 * WordRemover, and Remove writes back what the remover leaves. RemoveUnseenWords keeps these steps
 * in order and has the words that pages still show spared in between, so that no text is rewritten
 * before the pages have been read. Destination names share the same remover and are renamed last.
 */
#include "engine/redaction/unseen_texts.h"

#include <algorithm>
#include <string>
#include <unordered_set>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/color/values.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/redaction/destination_names.h"
#include "engine/redaction/marked_letters.h"
#include "engine/redaction/redacted_words.h"
#include "engine/structure/form_fields.h"
#include "engine/words/words.h"

namespace {

using MarkedPages = std::vector<RedactionFilter::MarkedPage>;

// Holds handles into the document and no copies of the texts, so Note and Remove each read the
// bytes as they are at that moment.
class UnseenTexts {
 public:
  UnseenTexts(Document& document, DocumentParts const& parts, MarkedPages const& pages);

  // Only reads. The states of buttons are keys of a dictionary and not values in it, so no Place
  // can describe them and they are passed on separately.
  void Note(WordRemover& remover) const {
    for (Place const& place : places_) remover.Note(BytesOf(place), place.kind);
    for (QorObj const looks : states_) {
      for (Atom const state : KeysOf(looks)) remover.Note(AtomText(state), WordRemover::Kind::Name);
    }
  }
  // A text for which Without returns nothing is left as it is; only the others are written.
  void Remove(Document& document, WordRemover const& remover) const {
    for (Place const& place : places_) {
      if (std::optional<std::string> const rest = remover.Without(BytesOf(place), place.kind)) Put(place, *rest);
    }
    for (QorObj const looks : states_) {
      // KeysOf returns a copy, because the loop puts entries into this dictionary and takes others
      // out.
      for (Atom const state : KeysOf(looks)) {
        std::optional<std::string> const rest = remover.Without(AtomText(state), WordRemover::Kind::Name);
        if (!rest) continue;
        // Moves the look to its new name. The old key goes only afterwards, since the look is
        // fetched through it. The names in V, DV and AS that select a state go through the same
        // remover with the same kind.
        PutEntry(looks, KeyIn(looks, *rest), GetEntry(looks, state));
        RemoveEntry(looks, state);
      }
    }
    // Follows the writing above, so the lists already hold their new values when their looks are
    // accepted.
    CopiedFields& fields = document.Part<CopiedFields>();
    for (QorObj const list : lists_) {
      fields.AcceptLook(list);
      fields.AcceptStyle(list);
    }
  }

 private:
  // The type of the owner decides how the key is read: as an integer for an array, otherwise as a
  // name. Whoever adds a place has to keep the two in step.
  struct Place {
    QorObj owner, key;  // a name, or the number of an item
    WordRemover::Kind kind = WordRemover::Kind::Text;
  };
  // Adds nothing where the owner lacks the key, so callers can try keys without asking first.
  void Add(QorObj owner, Atom key, WordRemover::Kind kind = WordRemover::Kind::Text) {
    if (HasEntry(owner, key)) places_.push_back({owner, NewName({}, key), kind});
  }
  void AddAllIn(QorObj object);
  void AddLayers(QorObj properties);
  void AddSentValues(QorObj field);
  void AddArticles(QorObj articles, MarkedPages const& pages);

  static QorObj ValueOf(Place const& place) {
    return IsArray(place.owner) ? GetItem(place.owner, GetInteger(place.key))
                                : GetEntry(place.owner, GetName(place.key));
  }
  // A name gives its own text. Everything else, streams included, is read by the global function
  // with a limit of 1 << 24, which is 16777216.
  static std::string BytesOf(Place const& place) {
    constexpr size_t kMost = 1 << 24;
    QorObj const value = ValueOf(place);
    return TypeOf(value) == ObjectType::Name ? std::string(AtomText(GetName(value))) : ::BytesOf(value, kMost);
  }
  static void Put(Place const& place, std::string_view bytes);

  static std::vector<Atom> KeysOf(QorObj dictionary) {
    std::vector<Atom> keys;
    EnumerateEntries(dictionary, [&](QorObj key, QorObj) {
      keys.push_back(GetName(key));
      return true;
    });
    return keys;
  }

  // Should a place be listed twice, Remove reads it anew and starts the second time from what it
  // wrote the first time.
  std::vector<Place> places_;
  std::vector<QorObj> states_;  // looks of buttons by the names of their states
  std::vector<QorObj> lists_;   // whose looks stay, although they send something else
  // Containers that AddAllIn has walked. The set lasts across calls, so information that several
  // callers lead to is collected once.
  std::unordered_set<uint64_t> known_;
};

// Collects without changing anything. Scripts and sent values get kinds of their own; the other
// places keep the default, Text.
UnseenTexts::UnseenTexts(Document& document, DocumentParts const& parts, MarkedPages const& pages) {
  // Scripts work with each other, wherever they are.
  for (QorObj const action : parts.Of(PartKind::Action)) Add(action, MakeAtom("JS"), WordRemover::Kind::Script);
  for (QorObj const text : parts.Of(PartKind::Unseen)) {
    // AddAllIn records strings only, so the embedded file has to be added by itself in the next
    // line.
    AddAllIn(text);
    Add(GetEntry(text, Names::EF), Names::F);  // how words are spoken
  }
  for (PartKind const kind : {PartKind::Tag, PartKind::Properties}) {  // also of pictures that stay
    for (QorObj const tag : parts.Of(kind)) {
      for (Atom const key : {Names::T, Names::Alt, Names::ActualText, MakeAtom("E")}) Add(tag, key);
    }
  }
  for (QorObj const annotation : parts.Of(PartKind::Annotation)) {
    AddSentValues(annotation);
    if (GetName(GetEntry(annotation, Names::Subtype)) == Names::Link) Add(annotation, Names::Contents);
  }
  AddLayers(GetEntry(document.Store().Catalog(), Names::OCProperties));
  AddArticles(GetEntry(document.Store().Catalog(), Names::Threads), pages);
}

// Walks nested arrays and dictionaries with a stack of its own, so deep nesting does not use up
// the call stack, and known_ ends cycles. For an array the enumerated key is the number of the
// item, which is just what a Place needs.
void UnseenTexts::AddAllIn(QorObj first) {
  std::vector<QorObj> open{first};
  while (!open.empty()) {
    QorObj const object = open.back();
    open.pop_back();
    bool const isContainer = IsArray(object) || (IsDictionary(object) && !HasEntry(object, Names::Parent));  // no page
    if (!isContainer || !known_.insert(object.value).second) continue;
    EnumerateEntries(object, [&](QorObj key, QorObj value) {
      if (IsDictionary(object) && GetName(key) == MakeAtom("Headers")) return true;  // the names of tags
      TypeOf(value) == ObjectType::String ? places_.push_back({object, key}) : open.push_back(value);
      return true;
    });
  }
}

// Viewers list those that have a place in an order.
void UnseenTexts::AddLayers(QorObj properties) {
  // Starts with the default configuration and the alternatives. The names of all of them are
  // places, while their orders are only gathered here for the walk below.
  std::vector<QorObj> configurations{GetEntry(properties, Names::D)}, open;
  QorObj const others = GetEntry(properties, Names::Configs), layers = GetEntry(properties, Names::OCGs);
  for (int32_t i = 0; i < CountItems(others); i++) configurations.push_back(GetItem(others, i));
  for (QorObj const configuration : configurations) {
    for (Atom const key : {Names::Name, Names::Creator}) Add(configuration, key);
    open.push_back(GetEntry(configuration, Names::Order));
  }
  // Receives each item reached from an order, nested arrays as well as layers. The insertion also
  // stops an order that contains itself.
  std::unordered_set<uint64_t> listed;
  while (!open.empty()) {
    QorObj const item = open.back();
    open.pop_back();
    if (!listed.insert(item.value).second) continue;
    for (int32_t i = 0; i < CountItems(item); i++) open.push_back(GetItem(item, i));
  }
  // With layers A, B and C and the order [A [B]], the walk has met A and B, so only the name of C
  // becomes a place.
  for (int32_t i = 0; i < CountItems(layers); i++) {
    QorObj const layer = GetItem(layers, i);
    if (!listed.count(layer.value)) Add(layer, Names::Name);
  }
}

// What buttons and lists send in place of what they show. Scripts compare with it.
void UnseenTexts::AddSentValues(QorObj field) {
  constexpr WordRemover::Kind kName = WordRemover::Kind::Name;
  Atom const type = GetName(InheritedEntry(field, Names::FT));
  if (type != Names::Btn && type != Names::Ch) return;
  // Holds the first half of each option that is a pair. With the options [[(7) (Red)] (Blue)] it
  // holds only 7: a list's value 7 is a place, but Blue is not, since that is also what the list
  // shows. The views point into the document's own strings and are used only within this call,
  // before anything is written.
  std::unordered_set<std::string_view> sent;
  EnumerateEntries(InheritedEntry(field, Names::Opt), [&](QorObj, QorObj option) {
    if (IsArray(option)) sent.insert(GetString(GetItem(option, 0)));
    return true;
  });
  // For a button each value counts. For a list it must be one of the sent halves.
  auto const addText = [&](QorObj owner, QorObj key, QorObj value) {
    if (type == Names::Btn || sent.count(GetString(value))) places_.push_back({owner, key, kName});
  };
  // A list with several selected items has an array here. Each item then becomes a place in that
  // array, under its number.
  for (Atom const key : {Names::V, MakeAtom("DV"), Names::AS}) {
    QorObj const value = GetEntry(field, key);
    if (!IsArray(value)) addText(field, NewName({}, key), value);
    for (int32_t i = 0; i < CountItems(value); i++) addText(value, NewInteger({}, i), GetItem(value, i));
  }
  // Taken from the field itself, unlike the set above, which also knows inherited options. Of a
  // pair only item 0 is a place; item 1, which the list shows, is left alone.
  QorObj const options = GetEntry(field, Names::Opt);
  EnumerateEntries(options, [&](QorObj index, QorObj option) {
    IsArray(option) ? addText(option, NewInteger({}, 0), GetItem(option, 0)) : addText(options, index, option);
    return true;
  });
  // Only lists with pairs and a look of their own: what they send may change while what they show
  // does not.
  if (type == Names::Ch && !sent.empty() && HasEntry(field, Names::AP)) lists_.push_back(field);
  if (type != Names::Btn) return;
  EnumerateEntries(GetEntry(field, Names::AP), [this](QorObj, QorObj looks) {
    // A dictionary here maps states to looks. A stream is a single look and has no names of
    // states.
    if (TypeOf(looks) == ObjectType::Dictionary) states_.push_back(looks);
    return true;
  });
}

// Collects an article's information as soon as one of its beads touches a marked area on that same
// page. A bead without a readable box does not count.
void UnseenTexts::AddArticles(QorObj articles, MarkedPages const& pages) {
  auto const isTouched = [&pages](QorObj bead) {
    std::optional<Box> const box = ReadBox(GetEntry(bead, Names::R));
    return box && std::any_of(pages.begin(), pages.end(), [&](RedactionFilter::MarkedPage const& page) {
             return GetEntry(bead, Names::P) == page.page && page.area.Touches(PolygonAround(*box));
           });
  };
  for (int32_t i = 0; i < CountItems(articles); i++) {
    // Beads usually form a ring, so the walk ends at the first one it has already met.
    std::unordered_set<uint64_t> beads;
    QorObj bead = GetEntry(GetItem(articles, i), Names::F);
    while (IsDictionary(bead) && beads.insert(bead.value).second) {
      if (isTouched(bead)) AddAllIn(GetEntry(GetItem(articles, i), Names::I));
      bead = GetEntry(bead, Names::N);
    }
  }
}

void UnseenTexts::Put(Place const& place, std::string_view bytes) {
  // A stream gets new data itself, and the owner's entry is not touched. Below, a name stays a
  // name, and any other value becomes a string.
  if (QorObj const old = ValueOf(place); TypeOf(old) == ObjectType::Stream) return ReplaceWithFlate(old, bytes);
  QorObj const value =
      TypeOf(ValueOf(place)) == ObjectType::Name ? NewName({}, KeyIn(place.owner, bytes)) : NewString({}, bytes);
  IsArray(place.owner) ? PutItem(place.owner, GetInteger(place.key), value)
                       : PutEntry(place.owner, GetName(place.key), value);
}

// What pages still show.
void SpareSeenWords(Document& document, MarkedPages const& pages, WordRemover& remover) {
  if (!remover.HasFound()) return;
  // Marked pages come first and again among all pages; the set of read pages skips the second
  // time. The sooner words are spared, the fewer pages have to be read.
  std::vector<QorObj> shown;  // first those that are likely to say the same
  for (RedactionFilter::MarkedPage const& page : pages) shown.push_back(page.page);
  std::unordered_set<uint64_t> read;
  for (QorObj const page : document.Part<Pages>().All()) shown.push_back(page);
  for (QorObj const page : shown) {
    // Finding the words of a page is costly, so the loop ends once the remover has nothing left to
    // take out.
    if (!remover.HasFound()) return;
    if (!read.insert(page.value).second) continue;
    std::optional<PageWords> const seen = IfReadable([&] { return FindWords(document, page, {}); });
    if (!seen) continue;  // nobody sees it
    for (Word const& word : seen->words) remover.Spare(seen->TextOf(word));
  }
}

// By which scripts find fields, and compare what these have, unless it is only sent.
std::u16string WordsOfFields(Document& document) {
  std::u16string words = u"Yes No On Off True False Oui Non Ja Nein Ein Aus";  // tell nothing as names of states
  ForEachField(document, [&](QorObj field) {
    words += u' ' + GetText(field, Names::T);
    // Options count for lists only. Of a pair the shown half, item 1, is taken, and a plain option
    // as it is.
    if (GetName(InheritedEntry(field, Names::FT)) != Names::Ch) return;
    EnumerateEntries(GetEntry(field, Names::Opt), [&](QorObj, QorObj option) {
      words += u' ' + DecodeTextString(GetString(IsArray(option) ? GetItem(option, 1) : option));
      return true;
    });
  });
  return words;
}

}  // namespace

void RemoveUnseenWords(Document& document, DocumentParts const& parts, MarkedPages const& pages,
                       RedactedWords const& redacted) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  std::u16string const ofCode = WordsOfFields(document);
  WordRemover remover(redacted, ofCode);
  UnseenTexts const texts(document, parts, pages);
  // The order matters from here on. The remover must know the hidden texts and the destination
  // names before words are spared, and sparing must be over before anything is rewritten. If
  // nothing is left by then, the document stays unchanged.
  texts.Note(remover);
  DestinationNames destinations(document, parts, remover);
  SpareSeenWords(document, pages, remover);
  if (!remover.HasFound()) return;
  texts.Remove(document, remover);
  destinations.Rename(remover);
}
