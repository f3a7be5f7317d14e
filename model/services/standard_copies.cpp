// Copies of documents for archives and print shops.
#include <algorithm>

#include "annotations/annotation.h"
#include "document/document.h"
#include "engine/api/extensions.h"
#include "framework/core_errors.h"
#include "framework/core_text.h"
#include "framework/log.h"
#include "page/page.h"
#include "services/conversion_params.h"

namespace {

// Many documents share a log.
std::string NameInLog(CDocument const& document) {
  if (std::optional<WString> const file = document.GetFileName()) return WStringToString(*file);
  std::string title = WStringToString(document.GetInfo(u"Title"));
  std::replace_if(
      title.begin(), title.end(), [](unsigned char c) { return c < ' '; }, ' ');
  return title.empty() ? "A document without a name" : "The document \"" + title + '"';
}

}  // namespace

void LogLostStandard(CoreDoc document) {
  std::string const fault = PDFProcessor::GetNewFault(document);
  if (fault.empty()) return;
  LogException(NameInLog(*FindDocument(document)) + " follows its standard no more, and does not name it: " + fault);
}

// `convert` is given the source, the target and the record that says how to save it.
template <class Convert>
std::unique_ptr<CDocument> CDocument::Clone(SaveFlags CDocument::*flags, Convert&& convert) const {
  struct Processor {
    Processor() {
      if (!PDFProcessor::Start()) throw std::runtime_error("Error initializing PDFProcessor.");
    }
    ~Processor() { PDFProcessor::End(); }
  } const processor;
  CoreDocumentHolder target(RARuziv::CreateDocument());
  CoreSaveRecord save;
  if (!convert(GetCoreDocument(), target.Receive(), &save)) {
    LogException(NameInLog(*this) + " cannot follow the standard: " + PDFProcessor::GetReason());
    return nullptr;
  }
  auto clone = std::make_unique<CDocument>(std::move(target));
  (*clone).*flags = save.Flags();
  *clone->pendingVersion_ = {save.majorVersion, save.minorVersion};
  return clone;
}

std::unique_ptr<CDocument> CDocument::CloneAsPDFADocumentInternal(PdfAType type,
                                                                  CPDFAConvertParams const& parameters) const {
  CoreText const profile(parameters.ProfileDesc);
  CorePdfARecord record;
  record.removeAnnotations = parameters.RemoveAllAnnotations;
  record.abortOnFontErrors = !parameters.IgnoreFontErrors;
  record.abortOnXfa = parameters.AbortIfXFAIsPresent;
  record.skipValidation = parameters.NoValidationErrors;
  record.resolution = parameters.RasterizationResolution;
  if (!parameters.ProfileDesc.empty()) record.profileDescription = profile.Get();
  std::unique_ptr<CDocument> clone;
  EngineError const error = CatchCoreError([&] {
    clone = Clone(&CDocument::pdfASaveFlags_, [&](CoreDoc source, CoreDoc* target, CoreSaveRecord* save) {
      return PDFProcessor::ConvertToPdfA(source, target, type, &record, save);
    });
  });
  if (error != EngineError::None) throw LastCoreError(u"Document.CloneAsPDFADocument failed.");
  return clone;
}

std::unique_ptr<CDocument> CDocument::CloneAsPDFXDocumentInternal(PdfXType type,
                                                                  CPDFXConvertParams const& parameters) const {
  CoreText const profile(parameters.ProfileDesc);
  CorePdfXRecord record;
  record.removeAnnotations = parameters.RemoveAllAnnotations;
  record.abortOnXfa = parameters.AbortIfXFAIsPresent;
  if (!parameters.ProfileDesc.empty()) record.profileDescription = profile.Get();
  std::unique_ptr<CDocument> clone;
  EngineError const error = CatchCoreError([&] {
    clone = Clone(&CDocument::pdfXSaveFlags_, [&](CoreDoc source, CoreDoc* target, CoreSaveRecord* save) {
      return PDFProcessor::ConvertToPdfX(source, target, type, &record, save);
    });
  });
  if (error != EngineError::None) throw LastCoreError(u"Could not convert the document to PDF/X.");
  return clone;
}
