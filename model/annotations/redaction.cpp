/*
 * Translates between Settings and the record that the engine uses for redaction marks. GivenRecord
 * checks settings and lays them out for the engine; TakenRecord fetches a record and frees what
 * came with it. Getters go through Read, and setters through Change, which reads all the settings,
 * alters some and writes all of them back. The record cannot express a color that is switched off,
 * so each handle also keeps the settings it last wrote, and Read fills the gaps from these.
 */
#include "annotations/redaction.h"

#include <cmath>

#include "engine/api/brio_support.h"
#include "framework/core_text.h"
#include "framework/exceptions.h"

namespace {

using Settings = CRedaction::Settings;

// No keys are tied to a later version, so the list is empty and 1.7 is the floor.
FeatureLevels const kRedaction{{}, 1.7, "Redaction annotations cannot be set to a version below 1.7"};

// ---- To the engine --------------------------------------------------------------------------------------------------

// A record, and what it points to.
class GivenRecord {
 public:
  // The record holds pointers to the members of this object, so it is good only as long as the
  // object is. Callers pass Get() of a temporary straight to the engine, which works because the
  // temporary lasts until that call returns. Bad input throws here, before the engine is called.
  GivenRecord(CPage const& page, Settings const& settings, WString const& title)
      : internalColor_(settings.internalColor.GetCoreColorValue()),
        fillColor_(settings.fillColor.GetCoreColorValue()),
        borderColor_(settings.borderColor.GetCoreColorValue()),
        textColor_(settings.textColor.GetCoreColorValue()),
        fontFace_(WStringToString(settings.fontFace)),
        overlayText_(settings.overlayText),
        note_(settings.note),
        title_(title) {
    for (CQuad const& quad : settings.quads) {
      for (CPoint const& corner : {quad.TopLeft, quad.TopRight, quad.BottomLeft, quad.BottomRight}) Check(corner);
      quads_.push_back(quad.ToCoreQuad());
    }
    // Written as a negated range so that NaN is refused too; "below 0 or above 1" would let it
    // through.
    if (!(settings.fillOpacity >= 0 && settings.fillOpacity <= 1)) throw BadInput("Invalid opacity value.");
    CheckFontSize(settings.fontSize);

    record_.page = page.GetPageNumber();
    // Taken only after the last push_back, since a growing vector moves its items and would leave
    // this pointer dangling.
    record_.quads = quads_.data();
    record_.quadCount = static_cast<uint32_t>(quads_.size());
    // A null pointer is how the record says that a color is switched off. Read turns it back into
    // false.
    if (settings.fillRedacted) record_.redactedColor = &internalColor_;
    if (settings.fillNormal) record_.fillColor = &fillColor_;
    if (settings.drawBorder) record_.borderColor = &borderColor_;
    record_.textColor = &textColor_;
    record_.fillOpacity = BrioSupport::DoubleToFixed(settings.fillOpacity);
    record_.fontSize = BrioSupport::DoubleToFixed(settings.fontSize);
    record_.align = settings.align;
    record_.repeatText = settings.repeat;
    record_.scaleText = settings.scaleToFit;
    if (!settings.overlayText.empty()) record_.overlayText = overlayText_.Get();
    if (!settings.note.empty()) record_.note = note_.Get();
    if (!title.empty()) record_.title = title_.Get();
    // A font object wins over a face name, and the two are never both given. Whoever sets usesFont
    // must have set overlayFont first or along with it, as it is dereferenced here. With neither,
    // the record names no font.
    if (settings.usesFont) {
      record_.font = settings.overlayFont->GetPDEFont();
    } else if (!fontFace_.empty()) {
      record_.fontName = fontFace_.data();
    }
  }
  // A copy would point into the members of the object it was copied from.
  GivenRecord(GivenRecord const&) = delete;
  GivenRecord& operator=(GivenRecord const&) = delete;

  CoreRedactionRecord const* Get() const { return &record_; }

 private:
  // Cut to what the engine's numbers hold, the mark would lie elsewhere.
  static void Check(CPoint const& corner) {
    constexpr double kFarthest = 32767;
    // 32767 and -32767 pass, 32767.5 does not. NaN fails the comparison and is refused as well.
    if (std::abs(corner.H) <= kFarthest && std::abs(corner.V) <= kFarthest) return;
    throw BadInput("What is to be redacted must lie within 32,767 points of the page's origin.");
  }

  CoreColorValueRecord internalColor_, fillColor_, borderColor_, textColor_;
  std::string fontFace_;
  CoreText const overlayText_, note_, title_;
  std::vector<FixedQuad> quads_;
  CoreRedactionRecord record_;
};

CoreAnnotation Create(CPage const& page, Settings const& settings) {
  return RARuziv::CreateRedaction(RARuziv::GetPageDocument(page.GetCorePage()), GivenRecord(page, settings, {}).Get());
}

// Takes the settings by value, so the font goes into a copy that is then handed on.
Settings WithFont(Settings settings, CFont const& font) {
  settings.overlayFont = font;
  settings.usesFont = true;
  return settings;
}

// ---- From the engine ------------------------------------------------------------------------------------------------

// A record with the blocks and texts that the engine has made for it.
class TakenRecord {
 public:
  explicit TakenRecord(CoreAnnotation annotation) { RARuziv::GetRedaction(annotation, &record_); }
  // The blocks and the texts need different calls to release them. The font is not among them:
  // Read adds a reference of its own for the CFont it makes.
  ~TakenRecord() {
    for (void* const block : {static_cast<void*>(record_.quads), static_cast<void*>(record_.redactedColor),
                              static_cast<void*>(record_.fillColor), static_cast<void*>(record_.borderColor),
                              static_cast<void*>(record_.textColor), static_cast<void*>(record_.fontName)}) {
      if (block) BrioSupport::Free(block);
    }
    for (CoreTextHandle const text : {record_.overlayText, record_.title, record_.note}) HXExtra::DestroyText(text);
  }
  // A second copy would free the same blocks again.
  TakenRecord(TakenRecord const&) = delete;
  TakenRecord& operator=(TakenRecord const&) = delete;

  CoreRedactionRecord const* operator->() const { return &record_; }

 private:
  CoreRedactionRecord record_;
};

WString ReadText(CoreTextHandle text) { return text ? WString(HXExtra::ReadText(text)) : WString(); }

}  // namespace

// ---------------------------------------------------------------------------------------------------------------------

class CRedaction::Implementation : public CAnnotationImpl {
 public:
  using CAnnotationImpl::CAnnotationImpl;
  // What this handle last wrote. It stays at the defaults for a mark that was opened rather than
  // created, until the first change.
  Settings last;
};

CRedaction::CRedaction(CPage const& page, CoreAnnotation annotation)
    : CAnnotation(Disposable::New<Implementation>(page, page, annotation)) {}

// The annotation is made from the settings first, and they are moved into the handle only in the
// body, once the implementation exists.
CRedaction::CRedaction(CPage const& page, Settings settings) : CRedaction(page, Create(page, settings)) {
  WrappedSharedPtr<Implementation>(implementation_)->last = std::move(settings);
}

// The values are matched to the members of Settings by position, so reordering that struct changes
// their meaning here. Members after scaleToFit keep their defaults.
CRedaction::CRedaction(CPage const& page, std::vector<CQuad> const& quads, CColor const& internalColor,
                       bool fillRedacted, bool drawBorder, CColor const& borderColor, bool fillNormal,
                       CColor const& fillColor, double fillOpacity, WString const& overlayText, CColor const& textColor,
                       WString const& fontFace, double fontSize, bool repeat, bool scaleToFit)
    : CRedaction(page, Settings{quads, internalColor, fillRedacted, drawBorder, borderColor, fillNormal, fillColor,
                                fillOpacity, overlayText, textColor, fontFace, fontSize, repeat, scaleToFit}) {}

// The face name is left empty because the font object is used instead.
CRedaction::CRedaction(CPage const& page, std::vector<CQuad> const& quads, CFont const& overlayFont,
                       CColor const& internalColor, bool fillRedacted, bool drawBorder, CColor const& borderColor,
                       bool fillNormal, CColor const& fillColor, double fillOpacity, WString const& overlayText,
                       CColor const& textColor, double fontSize, bool repeat, bool scaleToFit)
    : CRedaction(page, WithFont({quads, internalColor, fillRedacted, drawBorder, borderColor, fillNormal, fillColor,
                                 fillOpacity, overlayText, textColor, u"", fontSize, repeat, scaleToFit},
                                overlayFont)) {}

// The document counts, which others may have changed since.
CRedaction::Settings CRedaction::Read() const {
  TakenRecord const record(GetCoreAnnotation());
  // Starts from what was last written, so that values missing from the record survive. Say the
  // border is red and SetDrawBorder(false) is called: the record then has no border color, but red
  // stays here, and SetDrawBorder(true) brings it back.
  Settings settings = WrappedSharedPtr<Implementation>(implementation_)->last;
  // Without this the document's quads would be added after the remembered ones.
  settings.quads.clear();
  for (uint32_t i = 0; i < record->quadCount; i++) settings.quads.emplace_back(record->quads[i]);
  // Overwrites the color only if the record has one, and returns whether it did, which is the
  // value of the switch.
  auto const take = [](CoreColorValueRecord const* given, CColor& color) {
    if (given) color = CColor(*given);
    return given != nullptr;
  };
  settings.fillRedacted = take(record->redactedColor, settings.internalColor);
  settings.fillNormal = take(record->fillColor, settings.fillColor);
  settings.drawBorder = take(record->borderColor, settings.borderColor);
  // The text color has no switch, so the result is not needed.
  take(record->textColor, settings.textColor);
  settings.fillOpacity = BrioSupport::FixedToFloat(record->fillOpacity);
  settings.overlayText = ReadText(record->overlayText);
  settings.note = ReadText(record->note);
  // Only the choice is taken from the record unconditionally. The font or face that is not in use
  // keeps its remembered value, so both can be set while one is used.
  settings.usesFont = bool(record->font);
  if (record->font) settings.overlayFont = CFont(AddCoreReference(record->font));
  if (record->fontName) settings.fontFace = StringToWString(record->fontName);
  settings.fontSize = BrioSupport::FixedToFloat(record->fontSize);
  settings.align = record->align;
  settings.repeat = record->repeatText;
  settings.scaleToFit = record->scaleText;
  return settings;
}

// If the change or the checks in GivenRecord throw, neither the document nor the remembered
// settings have been touched. These are replaced only after the engine has taken the record.
void CRedaction::Change(std::function<void(Settings&)> const& change) {
  Settings settings = Read();
  change(settings);
  // The title is no part of Settings, so it is fetched from the annotation and passed along;
  // otherwise the new record would carry none.
  RARuziv::SetRedaction(GetCoreAnnotation(), GivenRecord(GetPage(), settings, GetTitle()).Get());
  WrappedSharedPtr<Implementation>(implementation_)->last = std::move(settings);
}

void CRedaction::SetFillColor(CColor const& color, double opacity) {
  Change([&](Settings& settings) {
    settings.fillColor = color;
    settings.fillOpacity = opacity;
  });
}

// The overlay font is merely put out of use: GetOverlayFont still returns it from this handle.
void CRedaction::SetFontFace(WString const& face) {
  Change([&](Settings& settings) {
    settings.fontFace = face;
    settings.usesFont = false;
  });
}

// Tells which font is known, not whether it is in use. The caller gets a CFont of its own, or
// null.
std::unique_ptr<CFont> CRedaction::GetOverlayFont() const {
  Settings const settings = Read();
  return settings.overlayFont ? std::make_unique<CFont>(*settings.overlayFont) : nullptr;
}

void CRedaction::SetOverlayFont(CFont const& font) {
  Change([&](Settings& settings) {
    settings.overlayFont = font;
    settings.usesFont = true;
  });
}

FeatureLevels const* CRedaction::OwnLevels() const { return &kRedaction; }
