/*
 * Puts font programs into a document. EmbedFonts gathers the fonts that need one, together with
 * the content streams found on the way, then runs pages and streams through an interpreter whose
 * sink notes the codes shown. Embedding comes last, so that a subset has the codes from all of
 * that content. EmbedFont does the same for a single font: it calls EmbedFonts with a list of one
 * and turns the reported warning back into an exception.
 */
#include "engine/content/embed_fonts.h"

#include <algorithm>
#include <set>
#include <unordered_map>

#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/content/interpreter.h"
#include "engine/document/pages.h"
#include "engine/document/progress.h"
#include "engine/fonts/document_fonts.h"
#include "engine/fonts/font_embedding.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"

namespace {

// The codes that some fonts show, hidden layers included.
class ShownCodes : public Sink {
 public:
  // Making the entries here turns the map into a filter: TakeText passes over text in a font that
  // has none. The keys are bare addresses, so this counts on Font::Of giving the same object for a
  // dictionary as long as the sink is in use.
  explicit ShownCodes(std::vector<QorObj> const& fonts) {
    for (QorObj const font : fonts) byFont_[Font::Of(font).Get()];
  }

  unsigned Wishes() const override { return kText | kHidden; }
  bool BeginForm(PlacedForm const&) override { return false; }  // each runs once, by itself
  void TakeText(ShownText const& text) override {
    auto const found = byFont_.find(text.state.text.font.Get());
    if (found == byFont_.end()) return;
    for (ShownText::Piece const& piece : text.pieces) {
      for (std::string_view rest = piece.string; !rest.empty();) {
        // Next takes the code that it reads off the front of the rest, which is what ends the
        // loop.
        FontCode const code = text.state.text.font->Next(rest);
        if (code.cid > 0xFFFF) continue;  // there is no such one
        // Room is made beyond the CID, so that rising ones do not resize each time: CID 1000 makes
        // 1256 flags.
        if (found->second.isShown.size() <= code.cid) found->second.isShown.resize(code.cid + 256);
        // Of several codes for one CID the first is kept.
        if (found->second.isShown[code.cid]) continue;
        found->second.isShown[code.cid] = true;
        found->second.codes.push_back(code);
      }
    }
  }

  std::vector<FontCode> const& Of(QorObj font) { return byFont_[Font::Of(font).Get()].codes; }

 private:
  struct Codes {
    std::vector<FontCode> codes;
    std::vector<bool> isShown;  // by CID
  };
  std::unordered_map<Font const*, Codes> byFont_;
};

void Report(CoreEmbedFontsRecord const* record, CoreError const& error) {
  if (!record || !record->report) return;
  // The texts live as long as this call. A listener that wants them later has to copy them before
  // it returns.
  struct Text {
    CoreTextHandle const handle;
    ~Text() { Destroy(handle); }
  } const message{HandOut(Utf8ToUtf16(error.what()))}, detail{HandOut(Utf8ToUtf16(error.Detail()))};
  record->report(ReportKind::Warning, error.Code(), message.handle, detail.handle, {}, record->reportData);
}

// Forms that are filled in later need more than is there.
std::vector<QorObj> FontsOfFields(Document& document) {
  std::vector<QorObj> fonts;
  QorObj const form = GetEntry(document.Store().Catalog(), Names::AcroForm);
  EnumerateEntries(GetEntry(GetEntry(form, Names::DR), Names::Font), [&](QorObj, QorObj font) {
    if (IsFontDictionary(font)) fonts.push_back(font);
    return true;
  });
  return fonts;
}

bool Holds(std::vector<QorObj> const& list, QorObj object) {
  return std::any_of(list.begin(), list.end(), [object](QorObj one) { return AreEqual(one, object); });
}

}  // namespace

void EmbedFonts(Document& document, std::vector<QorObj> const* fonts, EmbedFlags flags,
                CoreEmbedFontsRecord const* record) {
  static CoreEmbedFontsRecord const kNobody;
  CoreEmbedFontsRecord const& listener = record ? *record : kNobody;
  // A record shorter than the one known here lacks fields that are read below, so it is refused
  // before they are.
  if (listener.size < sizeof listener) Fail(EngineError::BadArgument);
  int32_t const pageCount = document.Part<Pages>().Count();
  Progress progress(listener.monitor, listener.monitorData, listener.cancel, listener.cancelData, pageCount);

  std::vector<QorObj> const ofFields = FontsOfFields(document);
  std::vector<QorObj> wanted;
  auto const add = [&](QorObj font) {
    Ref<Font> const known = Font::Of(font);
    // Type 3 fonts draw their glyphs with content of the document and have no program to embed. A
    // font that SystemFontOf knows counts as incomplete even if it says that it is embedded, and
    // goes to EmbedMadeFont below.
    bool const isLeftOut = Has(flags, EmbedFlags::SkipStandard14) && SystemFont::IsStandard(known->Name());
    bool const isComplete = !SystemFontOf(*known) && known->IsEmbedded();
    if (known->Type() != FontKind::Type3 && !isComplete && !isLeftOut && !Holds(wanted, font)) wanted.push_back(font);
    return true;
  };
  std::vector<std::pair<QorObj, QorObj>> contents;
  FontSearch search;
  // With a list given the search still runs, for the sake of the content streams, but passes over
  // the fonts that it meets.
  search.take = [&](QorObj font) { return fonts || add(font); };
  search.content = [&](QorObj stream, QorObj resources) { contents.emplace_back(stream, resources); };
  search.Run(document, 0, pageCount - 1);
  for (QorObj const font : fonts ? *fonts : ofFields) add(font);
  // Leaves before any content is run.
  if (wanted.empty()) return;

  ShownCodes shown(wanted);
  Interpreter interpreter(document, shown);
  for (int32_t i = 0; i < pageCount; i++) {
    progress.Reach(i);
    interpreter.RunPage(document.Part<Pages>().At(i));
  }
  // The sink turns forms away while the pages run, so the codes in them are met here. A stream
  // without resources of its own gets those that the search found with it.
  for (auto const& [stream, resources] : contents) {
    ContentSource source = ContentSource::OfStream(stream);
    if (IsNull(source.resources)) source.resources = resources;
    interpreter.Run(source, Interpreter::InitialState());
  }
  progress.Reach(pageCount);

  for (QorObj const font : wanted) {
    // A font that cannot be embedded is reported and the next one gets its turn. Any other error
    // ends the whole call, with the fonts before it already embedded.
    try {
      if (SystemFontOf(*Font::Of(font))) {
        EmbedMadeFont(*Font::Of(font), document.Store().Handle());
        continue;
      }
      std::vector<FontCode> const& codes = shown.Of(font);
      bool const isWhole = Has(flags, EmbedFlags::WholeFonts) || Holds(ofFields, font);
      // A font that nothing shows is left as it is, unless it is to go in whole: a subset of no
      // codes would be of no use.
      if (isWhole || !codes.empty())
        EmbedInstalledFont(font, codes, isWhole ? EmbeddedPart::Whole : EmbeddedPart::Subset);
    } catch (CoreError const& error) {
      if (error.Code() != EngineError::CannotEmbed) throw;
      Report(record, error);
    }
  }
}

bool EmbedFont(Font const& font, QorDoc store) {
  if (SystemFontOf(font)) return EmbedMadeFont(font, store);
  QorObj dictionary = font.Dictionary();
  if (IsNull(dictionary)) Fail(EngineError::CannotEmbed, "it has gone with its document");
  // A font of another document is replaced by its counterpart in this one. If there is none,
  // nothing is embedded and the answer is false.
  if (GetStore(dictionary) != store) {
    dictionary = Import(*ObjectStore::Find(GetStore(dictionary)), Document::Of(store).Store()).Find(dictionary);
    if (IsNull(dictionary)) return false;
  }
  // A failure is raised here, not reported.
  struct Failure {
    EngineError code = EngineError::None;
    std::string detail;
  } failure;
  CoreEmbedFontsRecord record;
  record.reportData = &failure;
  // The lambda captures nothing, so the failure reaches the caller through reportData. The detail
  // is copied because Report destroys its handle right afterwards.
  record.report = [](ReportKind, EngineError code, CoreTextHandle, CoreTextHandle detail, CoreMap, void* data) {
    *static_cast<Failure*>(data) = {code, Utf16ToUtf8(TextOf(detail))};
  };
  std::vector<QorObj> const fonts{dictionary};
  EmbedFonts(Document::Of(store), &fonts, EmbedFlags::None, &record);
  if (failure.code != EngineError::None) Fail(failure.code, failure.detail);
  // True says that nothing failed, not that something was added: a font that is complete already
  // comes here, too.
  return true;
}
