#include "services/print_user_params.h"

#include <algorithm>
#include <cmath>

#include "document/document.h"
#include "framework/exceptions.h"

namespace {

constexpr char kNoSuchTray[] = "The printer has no paper source of this number";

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

}  // namespace

CPrintUserParams::Settings::Settings(Printer printer)
    : printer(std::move(printer)),
      usual{this->printer.paper, this->printer.tray, this->printer.sides},
      request(usual) {}

bool CPrintUserParams::HasSettings() const {
  if (!settings_) return false;
  return DeviceName.empty() ? settings_->printer.isDefault : WStringToString(DeviceName) == settings_->printer.name;
}

CPrintUserParams::Settings CPrintUserParams::SettingsNow() const {
  if (HasSettings()) return *settings_;
  if (DeviceName.empty()) throw BadInput("Printer name has not been specified.");
  return Settings(FindPrinter(WStringToString(DeviceName)));
}

void CPrintUserParams::UseDefaultPrinter(CDocument const& document) {
  int32_t const pages = document.GetNumPages();
  Printer printer = FindDefaultPrinter();
  bool const keepsPages =
      record.endPage > 0 && record.endPage < pages && record.startPage >= 0 && record.startPage <= record.endPage;
  if (!keepsPages) {
    record.startPage = 0;
    record.endPage = std::max(pages - 1, 0);
    isEndFilled_ = true;
  }
  PrintParams.FillPageRanges({record.startPage, record.endPage, PageSpec::AllPages});
  DriverName = StringToWString(printer.model);
  DeviceName = StringToWString(printer.name);
  PortName = StringToWString(printer.address);
  settings_ = Settings(std::move(printer));
  record.emitToFile = 0;
  record.emitToPrinter = 1;
  UpdatePrintUserParamsFromDevModeInternal();
}

bool CPrintUserParams::PosePrintDialog(CDocument const& document) {
  try {
    UseDefaultPrinter(document);
    return true;
  } catch (HasCode const& failure) {
    if (failure.Code == EngineError::NoPrinter || failure.Code == EngineError::NoPrintServer) return false;
    throw;
  }
}

void CPrintUserParams::SetEndPage(int32_t page) {
  record.endPage = page;
  isEndFilled_ = false;
}

void CPrintUserParams::ChoosePaperSourceBySize(double width, double height) {
  Require(!DeviceName.empty(), "Printer deviceName not set");
  Settings settings = SettingsNow();
  settings.usual.paper = settings.request.paper = SmallestPaper(settings.printer, width, height);
  settings_ = std::move(settings);
  ignoredSize_ = {record.paperWidth, record.paperHeight};
}

int32_t CPrintUserParams::GetPaperSource() const {
  return settings_ && paperSource_ == PrintNotSet::PaperSource ? settings_->usual.tray : paperSource_;
}

std::vector<WString> CPrintUserParams::EnumeratePaperSources() {
  settings_ = SettingsNow();
  std::vector<WString> names;
  for (Tray const& tray : settings_->printer.trays) names.push_back(StringToWString(tray.name));
  return names;
}

int32_t CPrintUserParams::PaperSourceIdByName(WString const& name) {
  settings_ = SettingsNow();
  int32_t const tray = settings_->printer.TrayNamed(WStringToString(name));
  Require(tray, "Unknown tray name has been specified");
  return tray;
}

void CPrintUserParams::UpdateDevModeAndNamesFromPrintDlgInternal(void*, void*) {
  throw Coded<InternalError>(EngineError::Unsupported, "A dialog for printing is not supported");
}

void CPrintUserParams::UpdateDevModeFromPrintUserParamsInternal() {
  if (DeviceName.empty() && !HasSettings()) return settings_.reset();
  Settings settings = SettingsNow();
  settings.request = settings.usual;  // nothing stays of what was set for an earlier job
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
    Require(paperSource_ >= 0 && size_t(paperSource_) <= trays, kNoSuchTray);
    settings.request.tray = paperSource_;
  }
  if (collate_) settings.request.collate = *collate_;
  Duplex const sides = PrintParams.record.duplex;
  if (sides >= Duplex::ShortEdge && sides <= Duplex::OneSided) settings.request.sides = sides;
  settings_ = std::move(settings);
}

void CPrintUserParams::UpdatePrintUserParamsFromDevModeInternal() {
  if (!settings_) return;
  settings_->usual = settings_->request;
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
  if (record.copies && GetCollate()) job.options.numCollatedCopies = std::exchange(job.record.copies, 0);
  DescribePages(target, job);
  if (target != Target::PostScript && settings_) DescribePrinter(job);
}

void CPrintUserParams::DescribePages(Target target, Job& job) const {
  std::vector<PDPageRange>& ranges = job.ranges;
  if (PrintParams.HasChosenPages()) ranges = PrintParams.GetPageRanges();
  if (isEndFilled_) job.record.endPage = 0;
  if (target != Target::Printer && paperSource_ > 0) {
    int32_t const last = job.record.endPage ? job.record.endPage : int32_t(PagePosition::ToEnd);
    if (ranges.empty()) ranges.emplace_back(record.startPage, last, PageSpec::AllPages);
    for (PDPageRange& range : ranges) {
      if (!range.PagePaperSource) range.PagePaperSource = uint16_t(paperSource_);
    }
  }
  job.options.pageRanges = reinterpret_cast<CorePageRangeRecord const*>(ranges.data());
  job.options.pageRangeCount = uint32_t(ranges.size());
}

void CPrintUserParams::DescribePrinter(Job& job) const {
  auto const& [printer, usual, request] = *settings_;
  if (!request.paper.name.empty()) {
    job.record.paperWidth = uint16_t(std::lround(request.paper.width));
    job.record.paperHeight = uint16_t(std::lround(request.paper.height));
  }
  for (Paper const& paper : printer.papers) job.papers.push_back({std::round(paper.width), std::round(paper.height)});
  for (Tray const& tray : printer.trays) job.trays.push_back(tray.program.c_str());
  for (PDPageRange const& range : job.ranges) {
    if (!range.PagePaperSource) continue;
    Require(range.PagePaperSource <= job.trays.size(), kNoSuchTray);
    Require(*job.trays[range.PagePaperSource - 1], "The printer does not say how pages choose their paper source");
  }
  job.printer.papers = job.papers.data();
  job.printer.paperCount = uint32_t(job.papers.size());
  job.printer.trays = job.trays.data();
  job.printer.trayCount = uint32_t(job.trays.size());
  job.printer.usualTray = request.tray;
  job.record.printer = &job.printer;
}

void CPrintUserParams::PrepareForPrinter() {
  if (DeviceName.empty() && !HasSettings()) settings_ = Settings(FindDefaultPrinter());
  UpdateDevModeFromPrintUserParamsInternal();
}

void CPrintUserParams::SendToPrinter(std::string const& title, std::string const& path) const {
  Require(settings_.has_value(), "Printer name has not been specified.");
  PrintFile(settings_->printer, settings_->request, title, path);
}
