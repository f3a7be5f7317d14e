// Opens whatever bytes it gets as a document, once for each service on whole documents. What a service calls done must
// open again without repair, and have as many pages. With the environment variable RESULTS, the results go to files
// that begin with it, and the name of each service to the console. SERVICE names the only one to try.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <fstream>
#include <list>
#include <string>
#include <vector>

#include "annotations/redaction.h"
#include "color/ink.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "page/page.h"
#include "page/separation_params.h"
#include "services/conversion_params.h"
#include "services/optimizer.h"
#include "services/print_user_params.h"
#include "services/watermark_params.h"
#include "tests/model/support.h"

namespace {

constexpr SaveFlags kCopy = SaveFlags::Full | SaveFlags::Copy | SaveFlags::CloseAfterSave;  // compressed files want it

void Redact(CDocument& document) {
  for (int32_t i = 0; i < std::min(document.GetNumPages(), 3); i++) {
    CPage const page = document.GetPage(i);
    auto const found = page.GetBox("MediaBox");
    CRect const box = found ? *found : CRect(0, 0, 612, 792);
    auto const point = [&](double x, double y) {
      return CPoint{box.GetLeft() + x * box.GetWidth(), box.GetBottom() + y * box.GetHeight()};
    };
    CRedaction mark(page, {CQuad(point(.3, .7), point(.8, .7), point(.3, .4), point(.8, .4))});
    mark.SetOverlayText(u"gone");
  }
  document.ApplyRedactions();
}

void ConvertColors(CDocument& document, ColorProfile profile) {
  CColorConvertActions rule;
  rule.Action = ConvertAction::Convert;
  rule.ConvertProfile = profile;
  rule.PreserveBlack = true;
  document.ColorConvertPages(CColorConvertParams({rule}));
}

struct Swallowing : BaseOutputNozzle {
  void write(std::vector<uint8_t>&) override {}
};

void MakePlates(CDocument& document) {
  CPage const page = document.GetPage(0);
  std::vector<CInk> const inks = page.ListInks();
  std::vector<CSeparationPlate> plates(inks.begin(), inks.end());
  Swallowing nozzle;
  for (CSeparationPlate& plate : plates) plate.AssignNozzleInternal(&nozzle);
  page.MakeSeparations(CSeparationParams(plates));
}

void Print(CDocument& document, int32_t level) {
  CPrintUserParams params;
  params.record.psLevel = level;
  params.PrintParams.record.setPageSize = 1;
  document.ExportAsPostScript(params, u"/dev/null");
}

void SaveCopy(CDocument* document, Bytes& result) {
  if (document) {
    document->Save(
        document->RetrieveCloneAsPDFADocumentSaveFlags() | document->RetrieveCloneAsPDFXDocumentSaveFlags() | kCopy,
        &result);
  }
}

void Stamp(CDocument& document) {
  CWatermarkTextParams text;
  text.Text = u"draft";
  document.Watermark(text, {});
  CWatermarkParams below;
  below.ZOrderTop = false;
  document.Watermark(document.GetPage(0), below);
}

template <PdfAType kind>
void MakeArchive(CDocument& document, Bytes& result) {
  SaveCopy(document.CloneAsPDFADocumentInternal(kind, {}).get(), result);
}

template <PdfXType kind>
void MakePress(CDocument& document, Bytes& result) {
  SaveCopy(document.CloneAsPDFXDocumentInternal(kind, {}).get(), result);
}

struct Service {
  char const* name;
  void (*run)(CDocument& document, Bytes& result);
  bool isSaved = true;  // afterwards
};
Service const kServices[] = {
    {"redact", [](CDocument& document, Bytes&) { Redact(document); }},
    {"cmyk", [](CDocument& document, Bytes&) { ConvertColors(document, ColorProfile::zqv9); }},
    {"flatten", [](CDocument& document, Bytes&) { document.FlattenTransparency(); }},
    {"layers", [](CDocument& document, Bytes&) { document.FlattenOptionalContent(); }},
    {"stamp", [](CDocument& document, Bytes&) { Stamp(document); }},
    {"archive", &MakeArchive<PdfAType::A1b>, false},
    {"archive2", &MakeArchive<PdfAType::A2u>, false},
    {"press", &MakePress<PdfXType::X1a>, false},
    {"press4", &MakePress<PdfXType::X4>, false},
    {"optimize", [](CDocument& document, Bytes& result) { CPDFOptimizer().Optimize(document, &result); }, false},
    {"print", [](CDocument& document, Bytes&) { Print(document, 2); }, false},
    {"print3", [](CDocument& document, Bytes&) { Print(document, 3); }, false},
    {"plates", [](CDocument& document, Bytes&) { MakePlates(document); }, false},
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  static CLibrary const library;
  char const *const results = std::getenv("RESULTS"), *const only = std::getenv("SERVICE");
  for (Service const& service : kServices) {
    if (only && std::string(only) != service.name) continue;
    if (results) std::printf("%s: ", service.name), std::fflush(stdout);
    CoreErrorHandlerScope const scope;
    Bytes file(std::string(reinterpret_cast<char const*>(data), size)), result("");
    int32_t pages = 0;
    try {
      CDocument document(&file);
      pages = document.GetNumPages();
      service.run(document, result);
      if (service.isSaved) document.Save(kCopy, &result);
    } catch (std::exception const& error) {
      if (results) std::puts(error.what());
      continue;
    }
    if (results) std::puts(result.bytes.empty() ? "nothing" : "done");
    if (result.bytes.empty()) continue;
    if (results) std::ofstream(std::string(results) + service.name + ".pdf", std::ios::binary) << result.bytes;
    try {
      CDocument const again(&result, Password(u""), PermOperation::Open, false);
      if (again.GetNumPages() != pages) throw std::runtime_error("pages are missing");
    } catch (std::exception const& error) {
      std::fprintf(stderr, "the result of %s: %s\n", service.name, error.what());
      std::abort();
    }
  }
  return 0;
}
