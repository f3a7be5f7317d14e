// Documents as PostScript, page by page.
#include <algorithm>
#include <functional>

#include "engine/api/quillery.h"
#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "engine/base/thread.h"
#include "engine/color/output_intent.h"
#include "engine/color/profiles.h"
#include "engine/document/pages.h"
#include "engine/document/security.h"
#include "engine/postscript/plates.h"
#include "engine/postscript/program_file.h"
#include "engine/postscript/program_text.h"
#include "engine/postscript/sheet_program.h"
#include "engine/printing/printed_pages.h"

namespace {

// Whom to tell of pages.
struct Listeners : ThreadPart {
  struct Listener {
    PrintNotification notification;
    CoreProc handler;
    void* data;

    bool operator==(Listener const& other) const {
      return notification == other.notification && handler == other.handler && data == other.data;
    }
  };
  std::vector<Listener> listeners;
};

void Tell(PrintNotification notification, CoreDoc document, int32_t page) {
  for (auto const& listener : std::vector(Part<Listeners>().listeners)) {  // they may remove themselves
    if (listener.notification != notification) continue;
    if (notification == PrintNotification::BeforePage) {
      reinterpret_cast<CoreBeforePageProc>(listener.handler)(document, page, nullptr, listener.data);
    } else {
      reinterpret_cast<CoreAfterPageProc>(listener.handler)(document, page, nullptr, nullptr, listener.data);
    }
  }
}

// ---- What to print --------------------------------------------------------------------------------------------------

// The options, where the job does not say otherwise.
CorePrintRecord OptionsOf(CorePrintJobRecord const& job) {
  CorePrintRecord options = job.options ? *job.options : CorePrintRecord();
  if (job.shrinkToFit) options.shrinkToFit = 1;
  if (job.printAnnots) options.printWhatAnnot = static_cast<PrintAnnots>(job.printAnnots);
  if (job.psLevel) options.psLevel = job.psLevel;
  if (job.reverse) options.reverse = 1;
  if (job.binaryOk) options.binaryOk = 1;
  if (job.emitHalftones) options.emitHalftones = 1;
  if (job.transQuality) options.transparencyQuality = job.transQuality;
  if (job.doOpp) options.doOpp = 1;
  return options;
}

struct ChosenPage {
  int32_t index;
  uint16_t tray;
};

std::vector<ChosenPage> PagesOf(CorePrintJobRecord const& job, CorePrintRecord const& options, Pages& all) {
  std::vector<CorePageRangeRecord> ranges(options.pageRanges, options.pageRanges + options.pageRangeCount);
  if (ranges.empty()) {
    CorePageRangeRecord range;
    range.first = job.startPage;
    range.last = job.endPage ? job.endPage : PagePosition::ToEnd;
    ranges.push_back(range);
  }
  std::vector<ChosenPage> pages;
  for (CorePageRangeRecord const& range : ranges) {
    int32_t const last = std::min(EndOfRange(all, range.last), all.Count() - 1);
    if (range.first < 0 || range.first > last) Fail(EngineError::BadPage);
    for (int32_t page = range.first; page <= last; page++) {
      if (range.pages == PageSpec::OddPages && page % 2) continue;
      if (range.pages == PageSpec::EvenPages && page % 2 == 0) continue;
      pages.push_back({page, range.paperSource});
    }
  }
  if (pages.empty()) Fail(EngineError::BadPage);
  if (options.reverse) std::reverse(pages.begin(), pages.end());
  return pages;
}

// ---- Writing --------------------------------------------------------------------------------------------------------

PrintedPagesSettings PagesSettingsOf(CorePrintRecord const& options) {
  PrintedPagesSettings settings;
  settings.what = options.printWhat;
  settings.annotations = options.printWhatAnnot;
  settings.layers = options.context;
  settings.appliesPrintStates = options.applyOcgPrintOverrides;
  settings.refusesTransparency = options.disableFlattening;
  settings.flattening = PrintedFlattening(options.transparencyQuality, options.bitmapResolution,
                                          options.flatten ? options.flatten->externalDpi : 0);
  return settings;
}

Papers PapersOf(CorePrintJobRecord const& job) {
  Papers papers;
  if (job.paperWidth != PrintNotSet::PaperSize && job.paperHeight != PrintNotSet::PaperSize) {
    papers.usual = {double(job.paperWidth), double(job.paperHeight)};
  }
  for (uint32_t i = 0; job.printer && i < job.printer->paperCount; i++) {
    papers.printer.push_back({job.printer->papers[i].width, job.printer->papers[i].height});
  }
  return papers;
}

class PrintJob {
 public:
  PrintJob(Document& document, CorePrintJobRecord const& job)
      : document_(document),
        job_(job),
        options_(OptionsOf(job)),
        papers_(PapersOf(job)),
        pages_(document, PagesSettingsOf(options_)),
        isEps_(options_.outputType == OutputType::Eps) {
    program_.dialect = {options_.psLevel >= 3 ? 3 : 2, options_.binaryOk != 0};
    program_.pictureResolution = std::clamp(options_.bitmapResolution, 36, 2400);
    program_.gradientResolution = std::clamp(options_.gradientResolution, 36, 2400);
    RespectPermissions(document, program_);
    program_.hasContent = options_.printWhat != PrintWhat::FormFieldsOnly;
    program_.overprint = options_.doOpp                 ? Overprint::Shown
                         : options_.emitDeviceExtGState ? Overprint::Printed
                                                        : Overprint::Ignored;
    if (options_.emitSeparableImagesOnly) program_.colors = ProgramColors(ProgramColors::Wanted::InksOnly);
    program_.device = {options_.emitHalftones != 0, options_.emitTransfer && !options_.negative, options_.emitBg != 0,
                       options_.emitUcr != 0, options_.emitFlatness != 0};
    program_.colors.appliesTransfer = !program_.device.transfer;
    program_.colors.keepsInks = options_.emitInRipSeps;
    if (options_.emitInRipSeps && program_.dialect.level < 3) {
      Refuse("Letting the printer separate inks (EmitInRipSeps) at a PsLevel below 3");
    }
    if (job.cancel) {  // who is asked may close the document
      isCancelled_ = [&job, handle = document.Handle()] {
        return job.cancel(nullptr, job.cancelData) || !Document::Find(handle);
      };
    }
  }

  void Run() {
    std::optional<PressScope> press;
    if (options_.emitColorSeps || options_.emitSeparableImagesOnly) press.emplace(document_.Store().Catalog());
    std::vector<ChosenPage> const chosen = PagesOf(job_, options_, document_.Part<Pages>());
    if (isEps_ && (chosen.size() != 1 || options_.emitColorSeps)) Refuse("More than one page in an EPS file");
    usesTrays_ = std::any_of(chosen.begin(), chosen.end(), [](ChosenPage const& page) { return page.tray; });
    ProgramFile file({FontSettings(), isEps_, options_.optimizeForSpeed != 0, Title(), DeviceSetup(),
                      options_.useExecForm && options_.optimizeForSpeed});
    program_.dialect.shared = file.Data();
    CoreDoc const handle = document_.Handle();
    auto const count = static_cast<int32_t>(chosen.size());
    Report(chosen[0].index, count, 0, PrintStage::Begin);
    for (int32_t i = 0; i < count; i++) {
      int32_t const index = chosen[i].index;
      Tell(PrintNotification::BeforePage, handle, index);
      Report(index, count, float(i) / float(count), PrintStage::Page);
      StopIfClosed(handle);
      AddPage(file, index, chosen[i].tray);
      Tell(PrintNotification::AfterPage, handle, index);
      StopIfClosed(handle);
    }
    file.WriteTo(WriterOf(job_.stream));
    Report(chosen.back().index, count, 1, PrintStage::End);
  }

 private:
  GlyphFonts::Settings FontSettings() const {
    using TrueType = GlyphFonts::TrueType;
    bool const isCidType2 = options_.ttAsCidT2 && program_.dialect.level >= 3;
    return {program_.dialect,
            isCidType2         ? TrueType::CidType2
            : options_.ttAsT42 ? TrueType::Type42
                               : TrueType::Drawn,
            options_.emitTtFontsFirst != 0};
  }

  // Whoever prints the job says so to the printer himself.
  bool AsksDevice() const { return !isEps_ && !job_.emitToPrinter; }

  void StopIfClosed(CoreDoc handle) {
    if (!Document::Find(handle)) Fail(EngineError::NoDocument);
    if (isCancelled_ && isCancelled_()) Fail(EngineError::Cancelled);
  }

  void Report(int32_t page, int32_t count, float progress, PrintStage stage) {
    if (job_.progress) {
      job_.progress(page, count, progress, "PrintingProgressName", static_cast<int32_t>(stage), job_.progressData);
    }
  }

  std::string Title() const { return job_.inFileName ? Utf16ToUtf8(job_.inFileName, BadText::Keep) : std::string(); }

  std::string DeviceSetup() const {
    ProgramText text;
    if (AsksDevice()) {
      int32_t const copies = job_.copies ? job_.copies : options_.numCollatedCopies;
      if (copies > 1) {
        text.Add("<</NumCopies ").Number(copies).Add(job_.copies ? "/Collate false" : "/Collate true");
        text.Add(">>setpagedevice\n");
      }
      if (options_.duplex == Duplex::OneSided) text.Add("<</Duplex false>>setpagedevice\n");
      if (options_.duplex == Duplex::LongEdge) text.Add("<</Duplex true/Tumble false>>setpagedevice\n");
      if (options_.duplex == Duplex::ShortEdge) text.Add("<</Duplex true/Tumble true>>setpagedevice\n");
    }
    if (options_.emitInRipSeps && !isEps_)
      text.Add("<</Separations true/ProcessColorModel/DeviceCMYK>>setpagedevice\n");
    return text.Take();
  }

  std::string TrayProgram(int32_t tray) const {
    if (!job_.printer) return ProgramFile::Tray(tray);
    if (!tray) tray = job_.printer->usualTray;
    if (tray < 0 || uint32_t(tray) > job_.printer->trayCount) Fail(EngineError::BadArgument);
    std::string const choice = tray ? job_.printer->trays[tray - 1] : "";
    return ProgramFile::Tray(choice.empty() ? 0 : tray, choice);  // without a program, the job begins with that tray
  }

  void AddPage(ProgramFile& file, int32_t index, uint16_t tray) {
    CancelScope const scope(isCancelled_);
    std::optional<Box> chosen = FromFixed(options_.boundingBox);
    if (!(chosen->Width() > 0 && chosen->Height() > 0)) chosen.reset();
    PageMarksSettings const marks{options_.whichMarks, options_.westernMarksStyle != 0, options_.lineWidth};
    PageLayout layout = LayOut(document_, document_.Part<Pages>().At(index), chosen, marks, options_, papers_);
    PrintedPage const page = pages_.At(index, layout.visible, layout.sheet);
    layout.painted = page.box;
    program_.layers = page.layers;
    program_.appearances = page.appearances;

    std::string device;
    bool const hasPaper = AsksDevice() && papers_.usual.width > 0;
    if (!isEps_ && (options_.setPageSize || hasPaper)) device = ProgramFile::Paper(layout.sheet);
    if (!isEps_ && usesTrays_) device += TrayProgram(tray);

    auto const add = [&](PageProgramOptions const& program, std::string ink, std::string const& screen) {
      layout.marks.information = PageInformation(Title(), index + 1, ink);
      std::string const text = screen + SheetProgram(page.document, page.object, layout, file.Fonts(), program,
                                                     options_.negative ? Negative::Yes : Negative::No);
      file.Add({index + 1, std::move(ink), layout.sheet, device, text});
    };
    if (!options_.emitColorSeps) return add(program_, {}, {});
    constexpr double kLinesPerInch = 60;
    for (Plate const& plate : PlatesOf(page.document, page.object, WorkingProfile(WorkingSpace::Cmyk))) {
      PageProgramOptions program = program_;
      program.colors = plate.colors;
      program.device.transfer = false;  // it is in the colors
      add(program, std::string(AtomText(plate.ink)),
          options_.emitHalftones ? ScreenProgram(kLinesPerInch, plate.angle) : "");
    }
  }

  Document& document_;
  CorePrintJobRecord const job_;
  CorePrintRecord const options_;
  Papers const papers_;
  PrintedPages pages_;
  bool const isEps_;
  PageProgramOptions program_;
  std::function<bool()> isCancelled_;
  bool usesTrays_ = false;
};

}  // namespace

void FillPrintingSlots() {
  Fill(Quillery::PrintDocument, [](CoreDoc document, CorePrintJobRecord* job) {
    if (!job || job->size != sizeof *job) Fail(EngineError::BadArgument);
    PrintJob(Document::Of(document), *job).Run();
  });
  Fill(Quillery::AddNotification, [](PrintNotification notification, void*, CoreProc handler, void* data) {
    if (handler) Part<Listeners>().listeners.push_back({notification, handler, data});
  });
  Fill(Quillery::RemoveNotification, [](PrintNotification notification, void*, CoreProc handler, void* data) {
    std::vector<Listeners::Listener>& all = Part<Listeners>().listeners;
    auto const found = std::find(all.begin(), all.end(), Listeners::Listener{notification, handler, data});
    if (found != all.end()) all.erase(found);
  });
}
