/*
 * Finds fonts on the machine or takes them from a document, and makes from them the engine fonts
 * that text needs. CFontImpl starts from one source, derives the other fonts on first use and
 * keeps them for later calls. Fonts for Unicode and for embedding need a machine font, which
 * FindSystemFont matches to the engine font when there is none yet. A match drops the cached
 * info_, so what Info says can change at that point.
 */
#include "content/font.h"

#include "document/document.h"
#include "engine/api/kx_extras.h"
#include "engine/api/late_library.h"
#include "engine/api/qor.h"
#include "engine/api/zuridid_write.h"
#include "framework/core_errors.h"
#include "framework/core_text.h"
#include "framework/exceptions.h"

namespace {

// Not called here. Without it, the engine finds no other fonts than those delivered.
constexpr LateLibrary kFontconfig{
    "libfontconfig.so.1", "libfontconfig1", "Other fonts than those delivered",
    [](std::string what) { throw Coded<InternalError>(EngineError::Unsupported, what + " is not supported"); }};

CoreReference<CoreSystemFont> FindSystemFont(WString const& name, WritingMode writingMode) {
  if (name.empty()) throw BadInput("A font name must be specified");
  CoreFontRecord query = {};
  query.name = MakeAtom(name);
  query.writingMode = writingMode;
  CoreSystemFont const font = PDSysFont::FindFont(&query, sizeof query, FontMatch::ByName);
  if (!font) {
    // Without fontconfig the search covers just the delivered fonts, so the missing library is
    // reported rather than the missing font.
    if (!kFontconfig.IsThere()) kFontconfig.Refuse();
    throw Coded<BadInput>(EngineError::FontMissing, "The specified font could not be found.", name);
  }
  return AddCoreReference(font);
}

void ReadEncoding(CoreDocFont font, CoreFontRecord& info) {
  // Indexed by the value of FontEncoding, so the order must follow that enumeration: the value 2
  // gives WinAnsiEncoding.
  static constexpr char const* kNames[] = {"MacRomanEncoding", "MacExpertEncoding", "WinAnsiEncoding", "StdEncoding",
                                           "PDFDocEncoding"};
  FontEncoding const known = RARuziv::GetFontEncoding(font);
  if (known != FontEncoding::Other) {
    info.encoding = Core::MakeAtom(kNames[static_cast<int>(known)]);
    return;
  }
  info.encoding = Atom::None;
  QorObj const encoding = Qor::GetByKey(RARuziv::GetFontObject(font), "Encoding");
  if (Qor::TypeOf(encoding) == ObjectType::Name) {
    Atom const name = Qor::GetNameAtom(encoding);
    // The name of a CMap. Without one, nothing is known.
    Attempt([&] {
      // The encoding is set last, so when no CMap can be made it stays at Atom::None.
      CoreReference<CoreCMap> const map(ZURIdidWrite::CreateCMap(name));
      info.writingMode = ZURIdidRead::GetWritingMode(map.Get());
      info.encoding = name;
    });
  } else if (Qor::TypeOf(encoding) == ObjectType::Dictionary) {
    QorObj const base = Qor::GetByKey(encoding, "BaseEncoding");
    if (Qor::TypeOf(base) == ObjectType::Name) info.encoding = Qor::GetNameAtom(base);
  }
}

CoreFontRecord ReadInfo(CoreDocFont font) {
  CoreFontRecord info = {};
  CoreText const name;
  RARuziv::GetFontName(font, 1, name.Get());
  info.name = MakeAtom(name.ToWString());
  info.type = RARuziv::GetFontSubtype(font);
  info.charSet = RARuziv::GetFontCharSet(font) == 1 ? Core::MakeAtom("Roman") : Atom::None;
  ReadEncoding(font, info);
  // Type 3 fonts keep flags of zero, since they may come without a font descriptor.
  if (info.type != Core::MakeAtom("Type3")) {
    QorObj const descriptor = Qor::GetByKey(RARuziv::GetFontObject(font), "FontDescriptor");
    info.flags = FontFlags(Qor::GetInteger(Qor::GetByKey(descriptor, "Flags")));
  }
  RARuziv::GetFontBounds(font, &info.bounds);
  CoreFontMetricsRecord metrics;
  RARuziv::GetFontMetrics(font, &metrics, sizeof metrics);
  info.missingWidth = metrics.missingWidth;
  info.stemV = metrics.stemV;
  info.stemH = metrics.stemH;
  info.capHeight = metrics.capHeight;
  info.xHeight = metrics.xHeight;
  info.ascent = metrics.ascent;
  info.descent = metrics.descent;
  info.leading = metrics.leading;
  info.maxWidth = metrics.maxWidth;
  info.averageWidth = metrics.averageWidth;
  info.italicAngle = metrics.italicAngle;
  return info;
}

}  // namespace

// ---- Behind it ------------------------------------------------------------------------------------------------------

CFontImpl::CFontImpl(Container const& library, boost::intrusive_ptr<CPDFontImpl> documentFont)
    : Disposable(library),
      isFromDoc_(true),
      documentFont_(std::move(documentFont)),
      info_(ReadInfo(documentFont_->Get())) {}

void CFontImpl::Release() {
  systemFont_ = {};
  font_ = {};
  fontForUnicode_ = {};
  fontForEmbedding_ = {};
  documentFont_ = {};
}

// Reads the record on first use and keeps it. The returned reference ends when FindSystemFont
// resets info_, so do not hold it across that call. A document's font has info_ from the start and
// reads it anew only after a match.
CoreFontRecord const& CFontImpl::Info() {
  if (!info_) {
    CoreFontRecord& info = info_.emplace();
    if (systemFont_) {
      PDSysFont::GetFontInfo(systemFont_.Get(), &info, sizeof info);
    } else {
      ZURIdidRead::GetFontInfo(font_.Get(), &info, sizeof info);
    }
  }
  return *info_;
}

bool CFontImpl::IsType(char const* name) { return Info().type == Core::MakeAtom(name); }

// Makes the engine font once. A machine font of type Type0 needs a CMap and goes through
// MakeComposite. With neither font_ nor systemFont_ set, there must be a documentFont_, whose
// dictionary the font is made from.
CoreFont CFontImpl::Font() {
  if (font_) return font_.Get();
  if (systemFont_) {
    font_ = IsType("Type0") ? MakeComposite()
                            : CoreReference<CoreFont>(ZURIdidWrite::CreateFont(systemFont_.Get(), flags_));
  } else {
    QorObj const dictionary = RARuziv::GetFontObject(documentFont_->Get());
    font_ = CoreReference<CoreFont>(ZURIdidWrite::CreateFontFromObject(&dictionary));
  }
  return font_.Get();
}

// Needs systemFont_, so callers make sure of it first. The Identity CMaps take two-byte codes as
// CIDs unchanged, for instance 0x0041 as CID 65.
CoreReference<CoreFont> CFontImpl::MakeComposite() {
  bool const isVertical = Info().writingMode != WritingMode::Horizontal;
  CoreReference<CoreCMap> const map(ZURIdidWrite::CreateCMap(Core::MakeAtom(isVertical ? "Identity-V" : "Identity-H")));
  return CoreReference<CoreFont>(ZURIdidWrite::CreateCompositeFont(systemFont_.Get(), map.Get(), Info().name, flags_));
}

bool CFontImpl::FindSystemFont() {
  // Font() is called for its effect, too: it fills font_, by which the match is made. A failed
  // search leaves systemFont_ empty and is repeated at the next call.
  if (!systemFont_ && Font()) {
    systemFont_ = AddCoreReference(PDSysFont::MatchFont(font_.Get(), FontMatch::ByName));
    if (systemFont_) info_.reset();  // that of the machine's font counts from now on
  }
  return bool(systemFont_);
}

void CFontImpl::NeedSystemFont(char const* message) {
  if (!FindSystemFont()) throw Coded<std::runtime_error>(EngineError::FontMissing, message);
}

CoreFont CFontImpl::FontForUnicode() {
  if (fontForUnicode_) return fontForUnicode_.Get();
  CoreFont const font = Font();
  NeedSystemFont("could not create font for Unicode use");
  bool isIdentity = false;
  if (ZURIdidRead::IsComposite(font)) {
    CoreFontRecord info;
    // Asks about this very font, as Info() may describe the machine's font by now, whose encoding
    // can differ.
    ZURIdidRead::GetFontInfo(font, &info, sizeof info);
    isIdentity = info.encoding == Core::MakeAtom("Identity-H") || info.encoding == Core::MakeAtom("Identity-V");
  }
  // A composite font with an Identity encoding serves as it is. For others, say one with
  // WinAnsiEncoding, a second font is made and font_ stays unchanged.
  fontForUnicode_ = isIdentity ? AddCoreReference(font) : MakeComposite();
  return fontForUnicode_.Get();
}

CoreFont CFontImpl::FontForEmbedding() {
  if (fontForEmbedding_) return fontForEmbedding_.Get();
  NeedSystemFont("could not find a system font to use");
  FontCreateFlags flags = flags_;
  // Info() speaks of the machine's font after a match, so that type decides, not the one in the
  // document. For TrueType, EmbedOnSave replaces DoNotEmbed and the other flags stay; further
  // types keep flags_ as given.
  if (IsType("TrueType")) flags = (flags & ~FontCreateFlags::DoNotEmbed) | FontCreateFlags::EmbedOnSave;
  fontForEmbedding_ = CoreReference<CoreFont>(ZURIdidWrite::CreateFont(systemFont_.Get(), flags));
  return fontForEmbedding_.Get();
}

// Creates nothing: without a live documentFont_ or a font_ made earlier, the result is empty.
CoreDocFont CFontImpl::DocumentFont() const {
  if (documentFont_ && documentFont_->Get()) return documentFont_->Get();
  if (!font_) return {};
  QorObj dictionary;
  ZURIdidRead::GetFontObject(font_.Get(), &dictionary);
  bool const hasGone = Qor::TypeOf(dictionary) == ObjectType::Null;  // with its document
  return hasGone ? CoreDocFont() : RARuziv::GetFontFromObject(dictionary);
}

// ---- The font -------------------------------------------------------------------------------------------------------

CFont::CFont(WString const& name, FontCreateFlags flags, WritingMode writingMode)
    : CFont(FindSystemFont(name, writingMode), flags) {}

std::vector<CFont> CFont::GetFontList() {
  std::vector<CFont> fonts;
  // The lambda captures nothing, as it has to pass for a plain function, so the vector travels as
  // the second argument.
  PDSysFont::EnumFonts(
      [](CoreSystemFont font, void* list) {
        static_cast<std::vector<CFont>*>(list)->emplace_back(AddCoreReference(font));
        return Bool16(1);
      },
      &fonts);
  return fonts;
}

WString CFont::GetName() const { return AtomToWString(Info().name); }
WString CFont::GetType() const { return AtomToWString(Info().type); }
WString CFont::GetCidFontType() const { return AtomToWString(Info().cidType); }
WString CFont::GetEncoding() const { return AtomToWString(Info().encoding); }

std::vector<WString> CFont::GetCharNames() const {
  GetPDEFont();  // without which a font of the machine has no encoding yet
  char const** const names = RARuziv::GetGlyphNames(GetPDFont());
  // Frees the array even when building the strings throws. The result holds copies and does not
  // depend on it.
  ScopeGuard const free([names] { BrioSupport::Free(names); });
  std::vector<WString> result;
  // A code without a glyph name gives an empty string, so positions stay equal to codes:
  // result[65] belongs to code 65.
  for (int code = 0; code < 256; code++) result.push_back(names[code] ? StringToWString(names[code]) : WString());
  return result;
}

std::unique_ptr<CEncodingInfo> CFont::GetEncodingInfo() const {
  auto info = std::make_unique<CEncodingInfo>();
  info->EncodingName = GetEncoding();
  info->CharNames = std::make_unique<std::vector<WString>>(GetCharNames());
  return info;
}

std::unique_ptr<CPDFDict> CFont::GetPDFDict() const {
  CoreDocFont const font = GetPDFont();
  if (!font) return nullptr;
  QorObj const dictionary = RARuziv::GetFontObject(font);
  Container const self = *this;
  return std::make_unique<CPDFDict>(ContainerForQorObj(dictionary, &self), dictionary);
}

bool CFont::IsTextRepresentable(WString const& text) const {
  // For a text of length 3, the result 3 means that all of it can be shown, and 1 that the second
  // character cannot.
  return FindIndexOfFirstUnrepresentableChar(text) == static_cast<int32_t>(text.size());
}

int32_t CFont::FindIndexOfFirstUnrepresentableChar(WString const& text) const {
  CoreText const core(text);
  int32_t index = 0;
  // The font for Unicode is asked only when the first cannot show the text. If both fail, index is
  // what the later call left.
  bool const canShow = KXExtras::CanShowText(GetPDEFont(), core.Get(), &index) ||
                       KXExtras::CanShowText(GetPDEFontForUnicode(), core.Get(), &index);
  return canShow ? static_cast<int32_t>(text.size()) : index;
}

bool CFont::GetEmbedded() const {
  CoreFont const font = GetPDEFont();
  if (!font) return false;
  CoreFontRecord info;
  ZURIdidRead::GetFontInfo(font, &info, sizeof info);
  // Type 3 glyphs are drawn by content streams in the font's own dictionary, so they count as
  // embedded.
  return info.type == Core::MakeAtom("Type3") || ZURIdidRead::IsFontEmbedded(font);
}

void CFont::EmbedNow(CDocument const& document) const {
  ZURIdidWrite::EmbedFont(GetPDEFont(), RARuziv::GetObjectStore(document.GetCoreDocument()));
}
