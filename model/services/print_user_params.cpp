#include "services/print_user_params.h"

#include <algorithm>
#include <cmath>

#include "document/document.h"
#include "framework/exceptions.h"

namespace {

// The smallest on which a page finds room, upright or not. Sizes are whole points where callers read them.
Paper const& SmallestPaper(Printer const& printer, double width, double height) {
  auto const [shorter, longer] = std::minmax(width, height);
  Paper const* best = nullptr;
  for (Paper const& paper : printer.papers) {
    auto const [across, along] = std::minmax(paper.width, paper.height);
    if (across + 0.5 < shorter || along + 0.5 < longer) continue;
    if (!best || paper.width * paper.height < best->width * best->height) best = &paper;
  }
  Require(best, "an appropriate paper size could not be found");
  return *best;
}

PrintRequest UsualRequest(Printer const& printer) { return {printer.paper, printer.tray, printer.sides}; }

}  // namespace

CPrintUserParams::Settings CPrintUserParams::SettingsNow() const {
  if (DeviceName.empty() && !settings_) throw InternalError("Printer name has not been specified.");
  std::string const name = WStringToString(DeviceName);
  if (settings_ && (name.empty() || name == settings_->printer.name)) return *settings_;
  Printer printer = FindPrinter(name);
  PrintRequest request = UsualRequest(printer);
  return {std::move(printer), std::move(request)};
}

void CPrintUserParams::UseDefaultPrinter(CDocument const& document) {
  int32_t const pages = document.GetNumPages();
  Printer printer = FindDefaultPrinter();
  bool const keepsPages =
      record.endPage > 0 && record.endPage < pages && record.startPage >= 0 && record.startPage <= record.endPage;
  if (!keepsPages) {
    record.startPage = 0;
    record.endPage = std::max(pages - 1, 0);
  }
  filledPages_.emplace(record.startPage, record.endPage, PageSpec::AllPages);
  PrintParams.SetPageRanges({*filledPages_});
  DriverName = StringToWString(printer.model);
  DeviceName = StringToWString(printer.name);
  PortName = StringToWString(printer.address);
  PrintRequest request = UsualRequest(printer);
  settings_ = {std::move(printer), std::move(request)};
  record.emitToFile = 0;
  record.emitToPrinter = 1;
  UpdatePrintUserParamsFromDevModeInternal();
}

bool CPrintUserParams::PosePrintDialog(CDocument const& document) {
  try {
    UseDefaultPrinter(document);
    return true;
  } catch (NoPrinter const&) {
    return false;
  }
}

void CPrintUserParams::ChoosePaperSourceBySize(double width, double height) {
  Require(!DeviceName.empty(), "Printer deviceName not set");
  Settings settings = SettingsNow();
  settings.request.paper = SmallestPaper(settings.printer, width, height);
  settings_ = std::move(settings);
  ignoredSize_ = {record.paperWidth, record.paperHeight};
}

int32_t CPrintUserParams::GetPaperSource() const {
  return settings_ && paperSource_ == PrintNotSet::PaperSource ? settings_->request.tray : paperSource_;
}

std::vector<WString> CPrintUserParams::EnumeratePaperSources() {
  settings_ = SettingsNow();
  std::vector<WString> names;
  for (std::string const& tray : settings_->printer.trays) names.push_back(StringToWString(tray));
  return names;
}

int32_t CPrintUserParams::PaperSourceIdByName(WString const& name) {
  std::vector<WString> const names = EnumeratePaperSources();
  auto const found = std::find(names.begin(), names.end(), name);
  Require(found != names.end(), "Unknown tray name has been specified");
  return int32_t(found - names.begin()) + 1;
}

void CPrintUserParams::UpdateDevModeAndNamesFromPrintDlgInternal(void*, void*) {
  throw Coded<InternalError>(EngineError::Unsupported, "A dialog for printing is not supported");
}

void CPrintUserParams::UpdateDevModeFromPrintUserParamsInternal() {
  if (DeviceName.empty() && !settings_) return;
  Settings settings = SettingsNow();
  int32_t const collated = PrintParams.record.numCollatedCopies;
  if (record.copies > 0 && record.copies != filledCopies_) {
    settings.request.copies = record.copies;
  } else if (collated > 0) {
    settings.request.copies = collated;
    settings.request.collate = true;
  }
  PaperSize const size(record.paperWidth, record.paperHeight);
  if (size != ignoredSize_ && size.first != PrintNotSet::PaperSize && size.second != PrintNotSet::PaperSize) {
    settings.request.paper = SmallestPaper(settings.printer, size.first, size.second);
  }
  if (paperSource_ != PrintNotSet::PaperSource) {
    size_t const trays = settings.printer.trays.size();
    Require(trays, "Current print driver does not support paper source selection.");
    Require(paperSource_ >= 0 && size_t(paperSource_) <= trays, "The printer has no paper source of this number");
    settings.request.tray = paperSource_;
  }
  if (collate_) settings.request.collate = *collate_;
  Duplex const sides = PrintParams.record.duplex;
  if (sides >= Duplex::ShortEdge && sides <= Duplex::OneSided) settings.request.sides = sides;
  settings_ = std::move(settings);
}

void CPrintUserParams::UpdatePrintUserParamsFromDevModeInternal() {
  if (!settings_) return;
  record.copies = filledCopies_ = settings_->request.copies;
  collate_ = settings_->request.collate;
  if (!settings_->request.paper.name.empty()) {
    record.paperWidth = uint16_t(std::lround(settings_->request.paper.width));
    record.paperHeight = uint16_t(std::lround(settings_->request.paper.height));
    ignoredSize_ = {record.paperWidth, record.paperHeight};
  }
  if (settings_->request.sides != Duplex::PrinterDefault) PrintParams.record.duplex = settings_->request.sides;
}

void CPrintUserParams::Describe(Target target, Job& job) const {
  job.record = record;
  job.record.options = &job.options;
  job.record.emitToPrinter = target == Target::Printer;
  job.record.emitToFile = !job.record.emitToPrinter;
  job.options = PrintParams.record;

  std::vector<PDPageRange>& ranges = job.ranges = PrintParams.GetPageRanges();
  auto const isFilled = [&](int32_t first, int32_t last) {
    return filledPages_ && first == filledPages_->StartPage && last == filledPages_->EndPage;
  };
  // Pages that the caller has named since then are meant.
  if (ranges.size() == 1 && isFilled(ranges[0].StartPage, ranges[0].EndPage) &&
      ranges[0].PageSpec == PageSpec::AllPages && !isFilled(record.startPage, record.endPage)) {
    ranges.clear();
  }
  if (target != Target::Printer && paperSource_ > 0) {
    int32_t const last = record.endPage ? record.endPage : int32_t(PagePosition::ToEnd);
    if (ranges.empty()) ranges.emplace_back(record.startPage, last, PageSpec::AllPages);
    for (PDPageRange& range : ranges) {
      if (!range.PagePaperSource) range.PagePaperSource = uint16_t(paperSource_);
    }
  }
  job.options.pageRanges = reinterpret_cast<CorePageRangeRecord const*>(ranges.data());
  job.options.pageRangeCount = uint32_t(ranges.size());

  if (record.copies && GetCollate()) job.options.numCollatedCopies = std::exchange(job.record.copies, 0);
  if (target != Target::PostScript && settings_ && !settings_->request.paper.name.empty()) {
    job.record.paperWidth = uint16_t(std::lround(settings_->request.paper.width));
    job.record.paperHeight = uint16_t(std::lround(settings_->request.paper.height));
  }
}

void CPrintUserParams::PrepareForPrinter() {
  if (DeviceName.empty() && !settings_) {
    Printer printer = FindDefaultPrinter();
    PrintRequest request = UsualRequest(printer);
    settings_ = {std::move(printer), std::move(request)};
  }
  UpdateDevModeFromPrintUserParamsInternal();
}

void CPrintUserParams::SendToPrinter(std::string const& title, std::string const& path) const {
  Require(settings_.has_value(), "Printer name has not been specified.");
  PrintFile(settings_->printer, settings_->request, title, path);
}
