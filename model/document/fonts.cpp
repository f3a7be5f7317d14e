// The fonts of a document.
#include <algorithm>
#include <optional>

#include "content/font.h"
#include "document/document.h"
#include "engine/api/kx_extras.h"
#include "engine/api/qor.h"
#include "engine/api/zuridid_write.h"
#include "framework/core_errors.h"
#include "interop/callbacks.h"
#include "page/callbacks.h"

namespace {

struct FoundFonts {
  Container const document;
  std::vector<CFont> fonts;
};

Bool16 AddFont(CoreDocFont font, void* data) {
  auto& [document, fonts] = *static_cast<FoundFonts*>(data);
  fonts.emplace_back(document, font);
  return 1;
}

// Who hears of the embedding; each may be null.
struct Listeners : CoreEmbedFontsRecord {
  Listeners(CProgressMonitor* caller, CCancelProc* stopper, CReportProc* reporter) : CoreEmbedFontsRecord() {
    if (caller) {
      monitor = &progress_.emplace(*caller);
      monitorData = &*progress_;
    }
    if (stopper) cancel = CancelTrampoline;
    cancelData = stopper;
    if (reporter) report = ReportToCaller;
    reportData = reporter;
  }
  Listeners(Listeners const&) = delete;

 private:
  std::optional<CoreProgressMonitor> progress_;
};

}  // namespace

std::vector<CFont> CDocument::GetFonts(int32_t first, int32_t last) const {
  FoundFonts found{*this, {}};
  RARuziv::EnumFonts(GetCoreDocument(), first, last, &AddFont, &found, nullptr, nullptr);
  return std::move(found.fonts);
}

std::vector<CFont> CDocument::GetLoadedFonts() const {
  FoundFonts found{*this, {}};
  RARuziv::EnumLoadedFonts(GetCoreDocument(), &AddFont, &found);
  return std::move(found.fonts);
}

void CDocument::EmbedFonts(EmbedFlags flags, CProgressMonitor* monitor, CCancelProc* cancel, CReportProc* report) {
  Listeners const listeners(monitor, cancel, report);
  KXExtras::EmbedAllFonts(GetCoreDocument(), flags & ~EmbedFlags::PerFont, &listeners);
}

void CDocument::EmbedFonts(std::vector<CFont> const& fonts, EmbedFlags flags, CProgressMonitor* monitor,
                           CCancelProc* cancel, CReportProc* report) {
  QorDoc const store = RARuziv::GetObjectStore(GetCoreDocument());
  if (Has(flags, EmbedFlags::PerFont)) {
    for (CFont const& font : fonts) {
      ZURIdidWrite::EmbedFont(font.GetPDEFont(), store);
      if (font.HasPDEFontForEmbedding()) ZURIdidWrite::EmbedFont(font.GetPDEFontForEmbedding(), store);
    }
    return;
  }
  std::vector<CoreDocFont> list;
  for (CFont const& font : fonts) {
    CoreDocFont const own = font.GetPDFont();
    if (!own || Qor::GetStore(RARuziv::GetFontObject(own)) != store) {
      throw Refusal("Font " + WStringToString(font.GetName()) + " at position " + std::to_string(list.size()) +
                    " was not obtained from this Document.");
    }
    list.push_back(own);
  }
  Listeners const listeners(monitor, cancel, report);
  KXExtras::EmbedFonts(GetCoreDocument(), list.data(), static_cast<int32_t>(list.size()), flags, &listeners);
}

void CDocument::AddOCRFont(CoreFont font) const {
  auto& fonts = implementation_->ocrFonts;
  auto const isSame = [font](CoreReference<CoreFont> const& other) { return other.Get() == font; };
  if (std::none_of(fonts.begin(), fonts.end(), isSame)) fonts.push_back(AddCoreReference(font));
}

void CDocument::EmbedOCRFonts() {
  auto& fonts = implementation_->ocrFonts;
  QorDoc const store = RARuziv::GetObjectStore(GetCoreDocument());
  for (auto const& font : fonts) {
    EngineError const error = CatchCoreError([&] { ZURIdidWrite::EmbedFont(font.Get(), store); });
    if (error != EngineError::None && error != EngineError::CannotEmbed) RaiseAgain();
  }
  fonts.clear();
}
