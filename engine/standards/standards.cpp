#include "engine/standards/standards.h"

#include "engine/api/extensions.h"
#include "engine/api/raruziv_documents.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "engine/base/thread.h"
#include "engine/document/document_copy.h"
#include "engine/document/save.h"
#include "engine/standards/conforming.h"

namespace {

struct Refusal : ThreadPart {
  std::string reason;  // of the last one
};

// Of a clone, for as long as it lives.
struct FollowedStandard : DocumentPart {
  explicit FollowedStandard(Document&) {}

  std::optional<Standard> standard;  // nothing: it follows none, or none any more
  uint64_t changes = 0;              // of the document, when it was checked
  std::string newFault;              // which the last save has found
};

// Answers why the document cannot comply; empty when it can.
template <class Step>
std::string ReasonAgainst(Step step) {
  try {
    step();
  } catch (CannotComply const& refusal) {
    return refusal.reason;
  } catch (CoreError const& error) {
    // What is odd in the file.
    bool const isRefusal = error.Code() == EngineError::Damaged || error.Code() == EngineError::BadObject ||
                           error.Code() == EngineError::BadArgument;
    if (!isRefusal) throw;
    return error.Detail().empty() ? error.what() : error.Detail();
  }
  return {};
}

void Check(Document& document, Standard standard) {
  std::vector<std::string> const faults = FindFaults(document, standard);
  if (!faults.empty()) throw CannotComply{faults[0]};
}

// What callers have changed in a clone may have broken the rules.
bool CheckBeforeSaving(Document& document) {
  FollowedStandard& followed = document.Part<FollowedStandard>();
  followed.newFault.clear();
  if (!followed.standard) return false;
  if (document.ChangeCount() != followed.changes) {
    followed.newFault = ReasonAgainst([&] {
      if (document.EncryptionToSave()) throw CannotComply{"It is encrypted"};
      ConformAttachments(document, *followed.standard);
      Check(*DocumentCopy(document), *followed.standard);  // as it will be read, whatever callers hold of it
    });
    if (!followed.newFault.empty()) {
      RemoveLabel(document);
      followed.standard.reset();
      return false;
    }
    followed.changes = document.ChangeCount();
  }
  return followed.standard->IsOld();
}

}  // namespace

std::optional<CoreDoc> ConvertToStandard(Document& document, Standard standard, ConversionOptions const& options) {
  ChosenProfile(standard, options);  // before anything else, since it is the caller who must hear of it
  std::optional<CoreDoc> clone;
  std::string const reason = ReasonAgainst([&] {
    DocumentCopy copy(document);
    ConformResources(*copy);
    ConformStructure(*copy, standard, options);
    if (standard.IsForArchives()) ConformStateNames(*copy);
    ConformAnnotations(*copy, standard);
    if (standard.IsOld()) RemoveTransparency(*copy, options);
    ConformValues(*copy, standard);
    ConformContent(*copy, standard);
    ConformSavedStates(*copy);
    ConformStreams(*copy, standard);
    ConformProfiles(*copy, standard);
    ConformInks(*copy, standard);
    ConformFonts(*copy, standard, options);
    ConformColors(*copy, standard, options);
    ConformMetadata(*copy, standard);
    std::string const fault = ReasonAgainst([&] { Check(*copy, standard); });
    if (!fault.empty() && options.isChecked) throw CannotComply{fault};
    if (!fault.empty()) RemoveLabel(*copy);
    FollowedStandard& followed = copy->Part<FollowedStandard>();
    if (fault.empty()) followed.standard = standard;
    followed.changes = copy->ChangeCount();
    clone = copy.GiveOut();
  });
  if (!clone) Part<Refusal>().reason = reason;
  return clone;
}

SaveFlags SaveFlagsOf(Standard standard) {
  return SaveFlags::Full | (standard.IsOld() ? SaveFlags::Uncompressed : SaveFlags::Compressed);
}

PdfVersion VersionOf(Standard standard) {
  if (standard.kind == Standard::X4) return {1, 6};
  return standard.IsOld() ? PdfVersion{1, 4} : PdfVersion{1, 7};
}

namespace {

std::u16string DescriptionIn(CoreTextHandle text) { return text ? TextOf(text) : std::u16string(); }

Bool16 Convert(CoreDoc source, CoreDoc* target, std::optional<Standard> standard, ConversionOptions const& options,
               CoreSaveRecord* save) {
  if (!target || !save || save->size < sizeof *save) Fail(EngineError::BadArgument);
  Document& document = Document::Of(source);
  if (!standard) Part<Refusal>().reason = "There is no such standard";
  std::optional<CoreDoc> const clone = standard ? ConvertToStandard(document, *standard, options) : std::nullopt;
  if (!clone) return 0;
  if (Document* const empty = Document::Find(*target)) empty->Release();
  *target = *clone;
  save->SetFlags(SaveFlagsOf(*standard));
  PdfVersion const version = VersionOf(*standard);
  save->majorVersion = static_cast<int16_t>(version.major);
  save->minorVersion = static_cast<int16_t>(version.minor);
  return 1;
}

std::optional<Standard> StandardOf(PdfAType type) {
  switch (type) {
    case PdfAType::A1b:
      return Standard{Standard::A1};
    case PdfAType::A2b:
      return Standard{Standard::A2};
    case PdfAType::A2u:
      return Standard{Standard::A2, true};
    case PdfAType::A3b:
      return Standard{Standard::A3};
    case PdfAType::A3u:
      return Standard{Standard::A3, true};
  }
  return std::nullopt;
}

std::optional<Standard> StandardOf(PdfXType type) {
  switch (type) {
    case PdfXType::X1a:
      return Standard{Standard::X1a};
    case PdfXType::X3:
      return Standard{Standard::X3};
    case PdfXType::X4:
      return Standard{Standard::X4};
  }
  return std::nullopt;
}

}  // namespace

void FillStandardSlots() {
  Fill(PDFProcessor::Start, [] { return Bool16(1); });
  Fill(PDFProcessor::End, [] {});
  Fill(PDFProcessor::Copy, [](CoreDoc source) { return DocumentCopy(Document::Of(source)).GiveOut(); });
  Fill(PDFProcessor::GetReason, [] { return Part<Refusal>().reason.c_str(); });
  StandardCheck::beforeSaving = CheckBeforeSaving;
  Fill(PDFProcessor::GetNewFault, [](CoreDoc doc) {
    Document* const document = Document::Find(doc);  // which a procedure of the save may have closed
    return document ? document->Part<FollowedStandard>().newFault.c_str() : "";
  });
  Fill(PDFProcessor::ConvertToPdfA,
       [](CoreDoc source, CoreDoc* target, PdfAType kind, CorePdfARecord const* record, CoreSaveRecord* save) {
         if (!record || record->size < sizeof *record) Fail(EngineError::BadArgument);
         ConversionOptions options;
         options.removesAnnotations = record->removeAnnotations;
         options.needsOwnFonts = record->abortOnFontErrors;
         options.endsAtXfa = record->abortOnXfa;
         options.isChecked = !record->skipValidation;
         options.resolution = record->resolution;
         options.profile = DescriptionIn(record->profileDescription);
         return Convert(source, target, StandardOf(kind), options, save);
       });
  Fill(PDFProcessor::ConvertToPdfX,
       [](CoreDoc source, CoreDoc* target, PdfXType kind, CorePdfXRecord const* record, CoreSaveRecord* save) {
         if (!record || record->size < sizeof *record) Fail(EngineError::BadArgument);
         ConversionOptions options;
         options.removesAnnotations = record->removeAnnotations;
         options.endsAtXfa = record->abortOnXfa;
         options.profile = DescriptionIn(record->profileDescription);
         return Convert(source, target, StandardOf(kind), options, save);
       });
}
