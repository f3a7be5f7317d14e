// What a caller says for printing: where to, on which paper, and which pages. Where `PrintParams` have the same option,
// what is set here counts, except that their page ranges do.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/printers.h"
#include "services/print_params.h"

class CDocument;

struct CPaperSource {};  // callers know the class, and never get one

class CPrintUserParams {
 public:
  CPrintUserParams() { record.options = &PrintParams.record; }
  CPrintUserParams(CPrintUserParams const&) = delete;  // the record points into the object
  CPrintUserParams& operator=(CPrintUserParams const&) = delete;

  CPrintParams PrintParams;
  CorePrintJobRecord record;  // without texts and procedures

  WString DeviceName, DriverName, PortName;
  WString InFileName, OutFileName;

  bool GetShrinkToFit() const { return record.shrinkToFit; }
  void SetShrinkToFit(bool on) { record.shrinkToFit = on; }
  ::PrintAnnots GetPrintAnnots() const { return ::PrintAnnots(record.printAnnots); }
  void SetPrintAnnots(::PrintAnnots which) { record.printAnnots = int32_t(which); }
  int16_t GetFarEastFontOpt() const { return int16_t(record.farEastFontOpt); }
  void SetFarEastFontOpt(int16_t option) { record.farEastFontOpt = option; }

  // Pages count from 0. While the last one is 0, it is that of the document.
  int32_t GetStartPage() const { return record.startPage; }
  void SetStartPage(int32_t page) { record.startPage = page; }
  int32_t GetEndPage() const { return record.endPage; }
  void SetEndPage(int32_t page);

  // ---- The printer --------------------------------------------------------------------------------------------------
  // DeviceName says which. What it is asked for is known from the first call on that needs it.

  void UseDefaultPrinter(CDocument const& document);  // for all pages
  bool PosePrintDialog(CDocument const& document);    // the same, as there is no dialog; false without a printer

  // The smallest paper on which a page of that size finds room, upright or not. It counts until a size is set.
  void ChoosePaperSourceBySize(double width, double height);

  int32_t GetPaperSource() const;
  void SetPaperSource(int32_t tray) { paperSource_ = tray; }
  std::vector<WString> EnumeratePaperSources();
  int32_t PaperSourceIdByName(WString const& name);

  bool GetCollate() const { return collate_.value_or(settings_ && settings_->usual.collate); }
  void SetCollate(bool on) { collate_ = on; }

  void UpdateDevModeAndNamesFromPrintDlgInternal(void* settings, void* names);  // throws
  void UpdateDevModeFromPrintUserParamsInternal();
  void UpdatePrintUserParamsFromDevModeInternal();

  // ---- For Document -------------------------------------------------------------------------------------------------

  void PrepareForPrinter();  // asks the one that is named, or the default one

  // What the engine is told of a job. It points into itself and into this object, which must stay as it is.
  struct Job {
    Job() = default;
    Job(Job const&) = delete;
    Job& operator=(Job const&) = delete;

    CorePrintJobRecord record;
    CorePrintRecord options;
    std::vector<PDPageRange> ranges;
    CorePrinterRecord printer;
    std::vector<CorePaperRecord> papers;
    std::vector<char const*> trays;
  };
  enum class Target : uint8_t {
    Printer,      // which is asked for paper, copies and sides apart from the program
    PrinterFile,  // the same, but the program asks for them
    PostScript,   // for no printer of this machine
  };
  void Describe(Target target, Job& job) const;

  // Prints a file of PostScript as asked.
  void SendToPrinter(std::string const& title, std::string const& path) const;

 private:
  struct Settings {
    explicit Settings(Printer printer);
    Printer printer;
    PrintRequest usual;    // for what the caller leaves open
    PrintRequest request;  // of the latest job
  };
  using PaperSize = std::pair<uint16_t, uint16_t>;

  bool HasSettings() const;      // for the printer that is wanted now
  Settings SettingsNow() const;  // those that there are, or else what the printer says
  void DescribePages(Target target, Job& job) const;
  void DescribePrinter(Job& job) const;

  std::optional<Settings> settings_;
  PaperSize ignoredSize_{PrintNotSet::PaperSize, PrintNotSet::PaperSize};  // of the record: it was not the caller's
  int32_t filledCopies_ = 0;                                               // what NCopies was when the printer set it
  bool isEndFilled_ = false;  // EndPage is the last one of a document, and not the caller's
  int32_t paperSource_ = PrintNotSet::PaperSource;
  std::optional<bool> collate_;
};
