// The fonts of the machine, of documents, and those made for new text, as callers use them.
#include <cstring>

#include "engine/api/kx_extras.h"
#include "engine/api/pdsysfont.h"
#include "engine/api/raruziv_text.h"
#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/memory.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "engine/content/resource_walk.h"
#include "engine/document/pages.h"
#include "engine/document/progress.h"
#include "engine/editing/embed_fonts.h"
#include "engine/fonts/document_fonts.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/object.h"

namespace {

template <class Record>
void NeedRecord(Record const* record, int64_t size) {
  if (!record || size != sizeof *record) Fail(EngineError::BadArgument);
}

void FillSystemFontSlots() {
  Fill(PDSysFont::EnumFonts, [](CoreSystemFontProc procedure, void* data) {
    if (!procedure) Fail(EngineError::BadArgument);
    SystemFont::ForEach(
        [&](Ref<SystemFont> const& font) { return procedure(Borrow<CoreSystemFont>(font), data) != 0; });
  });
  Fill(PDSysFont::FindFont, [](CoreFontRecord const* query, uint32_t size, FontMatch) {
    NeedRecord(query, size);
    return Borrow<CoreSystemFont>(
        SystemFont::Find(AtomText(query->name), query->writingMode != WritingMode::Horizontal));
  });
  Fill(PDSysFont::MatchFont,
       [](CoreFont font, FontMatch) { return Borrow<CoreSystemFont>(FindInstalled(CountedOf<Font>(font))); });
  Fill(ZURIdidRead::GetSystemFont,
       [](CoreFont font) { return Borrow<CoreSystemFont>(FindInstalled(CountedOf<Font>(font))); });
  Fill(PDSysFont::GetFontInfo, [](CoreSystemFont font, CoreFontRecord* info, uint32_t size) {
    NeedRecord(info, size);
    *info = font ? Describe(CountedOf<SystemFont>(font)) : CoreFontRecord();
  });
  Fill(PDSysFont::GetFileInfo, [](CoreSystemFont, CoreSystemFontRecord* info, uint32_t size) {
    NeedRecord(info, size);
    *info = {};
  });
}

void FillContentFontSlots() {
  Fill(ZURIdidRead::GetFontInfo, [](CoreFont font, CoreFontRecord* info, uint32_t size) {
    NeedRecord(info, size);
    *info = Describe(CountedOf<Font>(font));
  });
  Fill(ZURIdidRead::GetFontObject, [](CoreFont font, QorObj* dictionary) {
    if (!dictionary) Fail(EngineError::BadArgument);
    *dictionary = CountedOf<Font>(font).Dictionary();
  });
  Fill(ZURIdidRead::IsComposite,
       [](CoreFont font) { return Bool16(CountedOf<Font>(font).Type() == FontKind::Composite); });
  Fill(ZURIdidRead::IsFontEmbedded, [](CoreFont font) { return Bool16(CountedOf<Font>(font).IsEmbedded()); });
  Fill(ZURIdidRead::GetWritingMode, [](CoreCMap map) {
    return CountedOf<CMap>(map).IsVertical() ? WritingMode::Vertical : WritingMode::Horizontal;
  });

  Fill(ZURIdidWrite::CreateFontFromObject, [](QorObj const* dictionary) {
    return dictionary && IsFontDictionary(*dictionary) ? GiveOut<CoreFont>(Font::Of(*dictionary)) : CoreFont();
  });
  Fill(ZURIdidWrite::CreateFont, [](CoreSystemFont font, FontCreateFlags flags) {
    return GiveOut<CoreFont>(MakeFont(Ref<SystemFont>(&CountedOf<SystemFont>(font)), flags));
  });
  Fill(ZURIdidWrite::CreateCMap, [](Atom name) {
    Ref<CMap> const map = CMap::Named(AtomText(name));
    if (!map) Fail(EngineError::BadArgument, "there is no CMap " + std::string(AtomText(name)));
    return GiveOut<CoreCMap>(map);
  });
  Fill(ZURIdidWrite::CreateCompositeFont, [](CoreSystemFont font, CoreCMap map, Atom name, FontCreateFlags flags) {
    return GiveOut<CoreFont>(MakeCompositeFont(Ref<SystemFont>(&CountedOf<SystemFont>(font)),
                                               Ref<CMap>(&CountedOf<CMap>(map)), name, flags));
  });

  Fill(ZURIdidWrite::EmbedFont, [](CoreFont font, QorDoc store) { EmbedFont(CountedOf<Font>(font), store); });
  Fill(ZURIdidWrite::EmbedUsedFont, [](CoreFont font, QorDoc store) {
    if (!EmbedFont(CountedOf<Font>(font), store)) Fail(EngineError::CannotEmbed, "the document does not use it");
  });
  Fill(ZURIdidWrite::EmbedPendingFont,
       [](CoreFont font, QorDoc store) { WritePendingFont(CountedOf<Font>(font), store); });
  Fill(ZURIdidWrite::CompleteFont, [](CoreFont font, QorDoc store) { WritePendingFont(CountedOf<Font>(font), store); });
}

// Callers have the fonts of documents as their dictionaries.
QorObj DictionaryOf(CoreDocFont font) {
  QorObj const dictionary{{font.value}};
  if (!IsFontDictionary(dictionary)) Fail(EngineError::BadArgument);
  return dictionary;
}

CoreDocFont HandOut(QorObj dictionary) {
  Font::Of(dictionary);  // which lets it live as long as the document
  return {{dictionary.value}};
}

FontEncoding EncodingOf(QorObj dictionary) {
  static constexpr struct {
    char const* name;
    FontEncoding encoding;
  } kEncodings[] = {{"MacRomanEncoding", FontEncoding::MacRoman},
                    {"MacExpertEncoding", FontEncoding::MacExpert},
                    {"WinAnsiEncoding", FontEncoding::WinAnsi},
                    {"StandardEncoding", FontEncoding::Standard},
                    {"PDFDocEncoding", FontEncoding::PDFDoc}};
  std::string_view const name = AtomText(GetName(GetEntry(dictionary, Names::Encoding)));
  for (auto const& one : kEncodings) {
    if (one.name == name) return one.encoding;
  }
  return FontEncoding::Other;
}

// One block of 256 pointers with the names behind them.
char const** GlyphNames(Font const& font) {
  std::string names;
  size_t places[256];
  for (uint32_t code = 0; code < 256; code++) {
    std::string const name = font.GlyphNameOf(static_cast<uint8_t>(code));
    places[code] = names.size();
    if (!name.empty()) names += name;
    names += '\0';
  }
  size_t const tableSize = 256 * sizeof(char const*);
  char* const block = static_cast<char*>(NewBlock(tableSize + names.size()));
  std::memcpy(block + tableSize, names.data(), names.size());
  auto const table = reinterpret_cast<char const**>(block);
  for (int code = 0; code < 256; code++) table[code] = names[places[code]] ? block + tableSize + places[code] : nullptr;
  return table;
}

void FillDocumentFontSlots() {
  Fill(RARuziv::EnumFonts, [](CoreDoc doc, int32_t first, int32_t last, CoreFontProc procedure, void* data,
                              CoreProgressRecord const* monitor, void* monitorData) {
    if (!procedure) Fail(EngineError::BadArgument);
    Pages& pages = Document::Of(doc).Part<Pages>();
    first = std::max(first, 0);
    last = std::clamp(EndOfRange(pages, last), -1, pages.Count() - 1);
    Progress progress(monitor, monitorData, nullptr, nullptr, std::max(last - first + 1, 0));
    ResourceWalk search;
    search.take = [&](ResourceKind kind, QorObj object) {
      return kind != ResourceKind::Font || procedure(HandOut(object), data) != 0;
    };
    search.reach = [&](int32_t page) { progress.Reach(page - first); };
    search.Run(Document::Of(doc), first, last);
  });
  Fill(RARuziv::EnumLoadedFonts, [](CoreDoc doc, CoreFontProc procedure, void* data) {
    if (!procedure) Fail(EngineError::BadArgument);
    for (QorObj const font : Font::KnownIn(Document::Of(doc))) {
      if (IsFontDictionary(font) && !procedure(HandOut(font), data)) return;
    }
  });
  Fill(RARuziv::GetFontFromObject, [](QorObj object) {
    if (!IsFontDictionary(object)) Fail(EngineError::BadArgument);
    return HandOut(object);
  });
  Fill(RARuziv::GetFontObject, &DictionaryOf);
  Fill(RARuziv::GetFontName, [](CoreDocFont font, Bool16 plain, CoreTextHandle name) {
    QorObj const dictionary = DictionaryOf(font);
    std::string const whole(AtomText(GetName(GetEntry(dictionary, Names::BaseFont))));
    TextOf(name) = Utf8ToUtf16(plain || whole.empty() ? Font::Of(dictionary)->Name() : whole);
  });
  Fill(RARuziv::GetFontSubtype, [](CoreDocFont font) { return GetName(GetEntry(DictionaryOf(font), Names::Subtype)); });
  Fill(RARuziv::GetFontCharSet,
       [](CoreDocFont font) { return int32_t{Describe(*Font::Of(DictionaryOf(font))).charSet != Atom::None}; });
  Fill(RARuziv::GetFontEncoding, [](CoreDocFont font) { return EncodingOf(DictionaryOf(font)); });
  Fill(RARuziv::GetFontMetrics, [](CoreDocFont font, CoreFontMetricsRecord* metrics, int32_t size) {
    NeedRecord(metrics, size);
    CoreFontRecord const info = Describe(*Font::Of(DictionaryOf(font)));
    *metrics = {};
    metrics->missingWidth = info.missingWidth;
    metrics->stemV = info.stemV;
    metrics->stemH = info.stemH;
    metrics->capHeight = info.capHeight;
    metrics->xHeight = info.xHeight;
    metrics->ascent = info.ascent;
    metrics->descent = info.descent;
    metrics->leading = info.leading;
    metrics->maxWidth = info.maxWidth;
    metrics->averageWidth = info.averageWidth;
    metrics->italicAngle = info.italicAngle;
  });
  Fill(RARuziv::GetFontBounds, [](CoreDocFont font, FixedRect* bounds) {
    if (!bounds) Fail(EngineError::BadArgument);
    *bounds = Describe(*Font::Of(DictionaryOf(font))).bounds;
  });
  Fill(RARuziv::GetGlyphNames, [](CoreDocFont font) { return GlyphNames(*Font::Of(DictionaryOf(font))); });
}

void FillEmbeddingSlots() {
  Fill(KXExtras::EmbedAllFonts, [](CoreDoc document, EmbedFlags flags, CoreEmbedFontsRecord const* record) {
    EmbedFonts(Document::Of(document), nullptr, flags, record);
  });
  Fill(KXExtras::EmbedFonts, [](CoreDoc document, CoreDocFont const* fonts, int32_t count, EmbedFlags flags,
                                CoreEmbedFontsRecord const* record) {
    if (count < 0 || (count && !fonts)) Fail(EngineError::BadArgument);
    std::vector<QorObj> dictionaries;
    for (int32_t i = 0; i < count; i++) dictionaries.push_back(DictionaryOf(fonts[i]));
    EmbedFonts(Document::Of(document), &dictionaries, flags, record);
  });
}

}  // namespace

void FillFontSlots() {
  FillEmbeddingSlots();
  FillSystemFontSlots();
  FillContentFontSlots();
  FillDocumentFontSlots();
}
