/*
 * Finds the fonts whose glyphs are not in the document, learns which codes its text shows with
 * them, and embeds each one whole or as a subset. The steps of DocumentFontsEmbedding go in order:
 * Find gathers the dictionaries, ReadText the codes shown, and Run embeds them and reports what
 * fails. RunOrRaise is for a single font: it reads the text itself if need be and lets errors
 * through. Fonts made for new text take a path of their own, since they bring their characters
 * with them.
 */
#include "engine/editing/embed_fonts.h"

#include <algorithm>
#include <optional>
#include <set>

#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/content/resource_walk.h"
#include "engine/content/shown_codes.h"
#include "engine/document/pages.h"
#include "engine/document/progress.h"
#include "engine/editing/alike_fonts.h"
#include "engine/fonts/document_fonts.h"
#include "engine/fonts/installed_font.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"

namespace {

// Looks at the first unit alone. A code without known text counts as invisible, so Embed does not
// report it as missing.
bool IsVisible(std::u16string_view text) {
  constexpr char16_t kNoBreakSpace = 0xA0, kSoftHyphen = 0xAD;
  return !text.empty() && text[0] > ' ' && text[0] != kNoBreakSpace && text[0] != kSoftHyphen;
}

// The two handles live until the callback has returned, and are destroyed by the destructors even
// if it throws. A listener has to copy what it wants to keep.
void Report(CoreEmbedFontsRecord const& listener, CoreError const& error) {
  if (!listener.report) return;
  struct Text {
    CoreTextHandle const handle;
    ~Text() { Destroy(handle); }
  } const message{HandOut(Utf8ToUtf16(error.what()))}, detail{HandOut(Utf8ToUtf16(error.Detail()))};
  listener.report(ReportKind::Warning, error.Code(), message.handle, detail.handle, {}, listener.reportData);
}

CoreEmbedFontsRecord const kNobody;

class DocumentFontsEmbedding {
 public:
  DocumentFontsEmbedding(Document& document, EmbedFlags flags) : document_(document), flags_(flags) {
    // Forms that are filled in later need more of their fonts than is there.
    QorObj const form = GetEntry(document.Store().Catalog(), Names::AcroForm);
    EnumerateEntries(GetEntry(GetEntry(form, Names::DR), Names::Font), [&](QorObj, QorObj font) {
      if (IsFontDictionary(font)) ofFields_.insert(font.value);
      return true;
    });
  }

  void Find(std::vector<QorObj> const* fonts);  // null: all
  bool IsNeeded() const { return !fonts_.empty(); }
  void ReadText(Progress& progress);
  void Run(CoreEmbedFontsRecord const& listener);  // reports what cannot be embedded
  void RunOrRaise();

 private:
  void Add(QorObj font);
  void Embed(AlikeFonts const& alike, CoreEmbedFontsRecord const& listener);

  Document& document_;
  EmbedFlags const flags_;
  // Both hold the values of object handles. A font in ofFields_ is embedded whole, and known_
  // keeps a font that several pages share from entering fonts_ twice.
  std::set<uint64_t> ofFields_, known_;
  std::vector<QorObj> fonts_;  // to embed
  // Empty until the text has been read. Run dereferences it without a check, so ReadText must come
  // before it.
  std::optional<ShownCodes> shown_;
};

void DocumentFontsEmbedding::Find(std::vector<QorObj> const* fonts) {
  ResourceWalk search;
  search.take = [&](ResourceKind kind, QorObj object) {
    if (!fonts && kind == ResourceKind::Font) Add(object);
    return true;
  };
  search.reach = [](int32_t) { EndIfCancelled(); };
  search.Run(document_, 0, document_.Part<Pages>().Count() - 1);
  if (fonts) {
    for (QorObj const font : *fonts) Add(font);
  } else {
    // A font that only the form names may be in no page's resources. Those that the walk has met
    // already are dropped by Add.
    for (uint64_t const font : ofFields_) Add({{font}});
  }
}

// Type 3 fonts carry their glyphs as content, so there is nothing to embed. A made font is taken
// even if it says that it is embedded. The insertion stands last in the condition, so that known_
// records just the fonts that are accepted.
void DocumentFontsEmbedding::Add(QorObj dictionary) {
  Ref<Font> const font = Font::Of(dictionary);
  bool const isComplete = font->Type() == FontKind::Type3 || (!SystemFontOf(*font) && font->IsEmbedded());
  bool const isLeftOut = Has(flags_, EmbedFlags::SkipStandard14) && SystemFont::IsStandard(font->Name());
  if (!isComplete && !isLeftOut && known_.insert(dictionary.value).second) fonts_.push_back(dictionary);
}

void DocumentFontsEmbedding::ReadText(Progress& progress) {
  shown_.emplace(document_, fonts_, [&](int32_t page) { progress.Reach(page); });
  progress.Reach(document_.Part<Pages>().Count());
}

void DocumentFontsEmbedding::Run(CoreEmbedFontsRecord const& listener) {
  // Made fonts know themselves which characters they need.
  auto const isMade = [](QorObj font) { return SystemFontOf(*Font::Of(font)) != nullptr; };
  // Made fonts move to the front and keep their order: of A, M, B with M made, this gives M, A, B,
  // and "others" points to A. Just the rest is searched for alike fonts.
  auto const others = std::stable_partition(fonts_.begin(), fonts_.end(), isMade);
  std::vector<AlikeFonts> all = FindAlikeFonts({others, fonts_.end()}, *shown_);
  for (auto font = fonts_.begin(); font != others; ++font) all.push_back({{*font}, {}});
  for (AlikeFonts const& alike : all) {
    // A font that cannot be embedded does not hold up the others. Other errors end the run, and
    // the fonts embedded before stay so.
    try {
      Embed(alike, listener);
    } catch (CoreError const& error) {
      if (error.Code() != EngineError::CannotEmbed) throw;
      Report(listener, error);
    }
  }
}

void DocumentFontsEmbedding::RunOrRaise() {
  if (!shown_) shown_.emplace(document_, fonts_);
  for (QorObj const font : fonts_) Embed({{font}, shown_->Of(font)}, kNobody);
}

// Works on the first font of the group, and UseFirst then lets the rest share the result. One
// field font among them is enough to have the whole font embedded.
void DocumentFontsEmbedding::Embed(AlikeFonts const& alike, CoreEmbedFontsRecord const& listener) {
  QorObj const dictionary = alike.fonts[0];
  std::vector<FontCode> const& codes = alike.codes;
  Ref<Font> const font = Font::Of(dictionary);
  bool const isWhole =
      Has(flags_, EmbedFlags::WholeFonts) ||
      std::any_of(alike.fonts.begin(), alike.fonts.end(), [this](QorObj one) { return ofFields_.count(one.value); });
  EmbeddedPart const part = isWhole ? EmbeddedPart::Whole : EmbeddedPart::Subset;
  if (SystemFontOf(*font)) {
    EmbedMadeFont(*font, document_.Store().Handle(), part);
    return;
  }
  // A subset for no codes would be empty, so an unused font stays as it is. A whole one is
  // embedded even without codes.
  if (!isWhole && codes.empty()) return;
  std::vector<std::u16string> texts;
  // Read from the font as it was before embedding. Below, texts[i] still belongs to codes[i],
  // while the glyphs are asked of the font as it is afterwards.
  for (FontCode const code : codes) texts.emplace_back(font->TextOf(code));
  EmbedInstalledFont(dictionary, codes, part);
  UseFirst(alike);

  Ref<Font> const embedded = Font::Of(dictionary);
  std::u16string missing;
  for (size_t i = 0; i < codes.size(); i++) {
    if (IsVisible(texts[i]) && !embedded->GlyphOf(codes[i])) missing += texts[i];
  }
  if (missing.empty()) return;
  Report(listener, CoreError(EngineError::CharacterMissing, font->Name() + " lacks " + Utf16ToUtf8(missing)));
}

}  // namespace

void EmbedFonts(Document& document, std::vector<QorObj> const* fonts, EmbedFlags flags,
                CoreEmbedFontsRecord const* record) {
  CoreEmbedFontsRecord const& listener = record ? *record : kNobody;
  if (listener.size < sizeof listener) Fail(EngineError::BadArgument);
  Progress progress(listener.monitor, listener.monitorData, listener.cancel, listener.cancelData,
                    document.Part<Pages>().Count());
  DocumentFontsEmbedding embedding(document, flags);
  {
    // Cancelling works while the document is only read. Run stands outside this scope, so it is
    // not broken off halfway through its changes.
    CancelScope const scope([&] { return progress.IsCancelled(); });
    embedding.Find(fonts);
    if (!embedding.IsNeeded()) return progress.Reach(document.Part<Pages>().Count());
    embedding.ReadText(progress);
  }
  embedding.Run(listener);
}

// A font of another store is looked up among what was imported from there. If it has no
// counterpart in this store, the answer is false and nothing is embedded.
bool EmbedFont(Font const& font, QorDoc store) {
  if (SystemFontOf(font)) return EmbedMadeFont(font, store, EmbeddedPart::Subset);
  QorObj dictionary = font.Dictionary();
  if (IsNull(dictionary)) Fail(EngineError::CannotEmbed, "it has gone with its document");
  if (GetStore(dictionary) != store) {
    dictionary = Import(*ObjectStore::Find(GetStore(dictionary)), Document::Of(store).Store()).Find(dictionary);
    if (IsNull(dictionary)) return false;
  }
  std::vector<QorObj> const fonts{dictionary};
  DocumentFontsEmbedding embedding(Document::Of(store), EmbedFlags::None);
  embedding.Find(&fonts);
  if (embedding.IsNeeded()) embedding.RunOrRaise();
  return true;
}
