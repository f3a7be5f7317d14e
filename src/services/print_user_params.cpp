/*
 * Keeps the printer with its paper, tray, copies and sides in settings_, and carries them to and
 * from the record that callers see. UseDefaultPrinter fills settings_ and then the record;
 * UpdateDevModeFromPrintUserParamsInternal goes the other way. Changes to existing settings are
 * made on a copy from SettingsNow, which is stored only at the end, so an exception on the way
 * leaves the old ones in place.
 */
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
    // Half a point makes up for the rounding: a paper 841.89 points long is read as 842, and still
    // fits because 841.89 + 0.5 is 842.39.
    if (across + 0.5 < shorter || along + 0.5 < longer) continue;
    if (!best || paper.width * paper.height < best->width * best->height) best = &paper;
  }
  Require(best, "an appropriate paper size could not be found");
  return *best;
}

}  // namespace

CPrintUserParams::Settings CPrintUserParams::SettingsNow() const {
  if (DeviceName.empty() && !settings_) throw InternalError("Printer name has not been specified.");
  std::string const name = WStringToString(DeviceName);
  if (settings_ && (name.empty() || name == settings_->printer.name)) return *settings_;
  // Another name starts from new settings, so what was chosen for the former printer does not
  // carry over.
  return Settings(FindPrinter(name));
}

void CPrintUserParams::UseDefaultPrinter(CDocument const& document) {
  int32_t const pages = document.GetNumPages();
  Settings settings(FindDefaultPrinter());
  // An endPage of 0 counts as not set. With 5 pages, 1 to 3 is kept, while 0 to 0 and 2 to 5 both
  // become 0 to 4.
  bool const keepsPages =
      record.endPage > 0 && record.endPage < pages && record.startPage >= 0 && record.startPage <= record.endPage;
  if (!keepsPages) {
    record.startPage = 0;
    record.endPage = std::max(pages - 1, 0);
  }
  PrintParams.SetPageRanges({{record.startPage, record.endPage, PageSpec::AllPages}});
  DriverName = StringToWString(settings.printer.model);
  DeviceName = StringToWString(settings.printer.name);
  PortName = StringToWString(settings.printer.address);
  settings_ = std::move(settings);
  record.emitToFile = 0;
  record.emitToPrinter = 1;
  UpdatePrintUserParamsFromDevModeInternal();
}

// Shows nothing and takes the default printer. Only NoPrinter turns into false; other exceptions
// reach the caller.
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
  settings.paper = SmallestPaper(settings.printer, width, height);
  settings_ = std::move(settings);
  // The record still holds the former size, which would undo this choice at the next update from
  // it. It is passed over until the caller sets another.
  ignoredSize_ = {record.paperWidth, record.paperHeight};
}

// A source set by the caller goes before the tray of the settings.
int32_t CPrintUserParams::GetPaperSource() const {
  return settings_ && paperSource_ == PrintNotSet::PaperSource ? settings_->tray : paperSource_;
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
  // Numbers start at 1, so the second tray gives 2; of trays with the same name, the first is
  // found.
  return int32_t(found - names.begin()) + 1;
}

void CPrintUserParams::UpdateDevModeAndNamesFromPrintDlgInternal(void*, void*) {
  throw Coded<InternalError>(EngineError::Unsupported, "A dialog for printing is not supported");
}

void CPrintUserParams::UpdateDevModeFromPrintUserParamsInternal() {
  if (DeviceName.empty() && !settings_) return;
  Settings settings = SettingsNow();
  if (record.copies > 0) settings.copies = record.copies;
  PaperSize const size(record.paperWidth, record.paperHeight);
  // Both sides must be set, and differ as a pair from the size to be passed over; otherwise the
  // paper stays as it is.
  if (size != ignoredSize_ && size.first != PrintNotSet::PaperSize && size.second != PrintNotSet::PaperSize) {
    settings.paper = SmallestPaper(settings.printer, size.first, size.second);
  }
  if (paperSource_ != PrintNotSet::PaperSource) {
    size_t const trays = settings.printer.trays.size();
    Require(trays, "Current print driver does not support paper source selection.");
    // The upper bound is included because trays count from 1: with 3 trays, 0 to 3 pass.
    Require(paperSource_ >= 0 && size_t(paperSource_) <= trays, "The printer has no paper source of this number");
    settings.tray = paperSource_;
  }
  if (collate_) settings.collate = *collate_;
  Duplex const sides = PrintParams.record.duplex;
  if (sides >= Duplex::ShortEdge && sides <= Duplex::OneSided) settings.sides = sides;
  settings_ = std::move(settings);
}

void CPrintUserParams::UpdatePrintUserParamsFromDevModeInternal() {
  if (!settings_) return;
  record.copies = settings_->copies;
  collate_ = settings_->collate;
  if (!settings_->paper.name.empty()) {
    record.paperWidth = uint16_t(std::lround(settings_->paper.width));
    record.paperHeight = uint16_t(std::lround(settings_->paper.height));
    // Without this, the next update from the record would search by the rounded size and might
    // take another paper of the same measures.
    ignoredSize_ = {record.paperWidth, record.paperHeight};
  }
  if (settings_->sides != Duplex::PrinterDefault) PrintParams.record.duplex = settings_->sides;
}
