// Documents as PostScript, page by page.
#include <algorithm>

#include "engine/api/quillery.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "engine/base/thread.h"
#include "engine/document/pages.h"
#include "engine/document/security.h"
#include "engine/document/visible_box.h"
#include "engine/objects/damage.h"
#include "engine/postscript/page_program.h"
#include "engine/postscript/program_text.h"
#include "engine/postscript/sheet.h"

namespace {

// Whom to tell of pages.
struct Listeners : ThreadPart {
  struct Listener {
    PrintNotification notification;
    CoreProc handler;
    void* data;

    // Removal finds a listener by all three values, so one handler can be registered several times
    // with different data.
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
      // The kind of notification decides the real type of the handler: one for AfterPage takes one
      // more pointer than one for BeforePage.
      reinterpret_cast<CoreBeforePageProc>(listener.handler)(document, page, nullptr, listener.data);
    } else {
      reinterpret_cast<CoreAfterPageProc>(listener.handler)(document, page, nullptr, nullptr, listener.data);
    }
  }
}

// ---- What to print --------------------------------------------------------------------------------------------------

// The options, where the job does not say otherwise.
CorePrintRecord OptionsOf(CorePrintJobRecord const& job) {
  // A field of the job counts only when it is not zero. It can switch an option on or replace its
  // value, but not switch it off: psLevel 3 in the options stays 3 when the job has 0.
  CorePrintRecord options = job.options ? *job.options : CorePrintRecord();
  if (job.shrinkToFit) options.shrinkToFit = 1;
  if (job.printAnnots) options.printWhatAnnot = static_cast<PrintAnnots>(job.printAnnots);
  if (job.psLevel) options.psLevel = job.psLevel;
  if (job.copies) options.numCollatedCopies = job.copies;
  if (job.reverse) options.reverse = 1;
  if (job.emitHalftones) options.emitHalftones = 1;
  if (job.doOpp) options.doOpp = 1;
  return options;
}

// Runs first in the constructor of PrintJob, before a byte is written. The rows are tried in
// order, so a job that asks for several of these is told of the first.
void RefuseWhatIsMissing(CorePrintRecord const& options) {
  struct {
    bool isAsked;
    char const* what;
  } const missing[] = {
      {options.emitColorSeps != 0, "Printing each ink by itself (EmitColorSeps)"},
      {options.emitInRipSeps != 0, "Letting the printer separate inks (EmitInRipSeps)"},
      {options.emitSeparableImagesOnly != 0, "Printing without some images (EmitSeparableImagesOnly)"},
      {options.whichMarks != PageMarks::None, "Printing marks beside pages (WhichMarks)"},
      {options.emitHalftones != 0, "Printing with a document's halftones (EmitHalftones)"},
      {options.emitBg != 0, "Printing with a document's black generation (EmitBG)"},
      {options.emitUcr != 0, "Printing with a document's undercolor removal (EmitUCR)"},
      {options.doOpp != 0, "Simulating overprinting (DoOPP)"},
      {options.disableFlattening != 0, "Printing transparency as it is (DisableFlattening)"},
      {options.printWhat == PrintWhat::FormFieldsOnly, "Printing form fields alone"},
      {options.printWhatAnnot == PrintAnnots::All, "Printing annotations that are not marked for it"},
  };
  for (auto const& row : missing) {
    if (row.isAsked) Refuse(row.what);
  }
}

struct PrintedPage {
  int32_t index;
  uint16_t tray;
};

// Joins the ranges in the order given, and a page named in two of them is printed twice. Without
// ranges the job's own startPage and endPage count, and an endPage of 0 means the whole document,
// whatever startPage says.
std::vector<PrintedPage> PagesOf(CorePrintJobRecord const& job, CorePrintRecord const& options, int32_t count) {
  std::vector<CorePageRangeRecord> ranges(options.pageRanges, options.pageRanges + options.pageRangeCount);
  if (ranges.empty()) {
    CorePageRangeRecord all;
    all.first = job.endPage ? job.startPage : 0;
    all.last = job.endPage ? job.endPage : PagePosition::ToEnd;
    ranges.push_back(all);
  }
  std::vector<PrintedPage> pages;
  for (CorePageRangeRecord const& range : ranges) {
    // A range may end beyond the document but not start there. Of five pages, 2 to 99 gives the
    // indexes 2, 3 and 4, while 5 to 99 fails. A document without pages fails here too, as last is
    // then -1.
    int32_t const last = std::min(range.last, count - 1);
    if (range.first < 0 || range.first > last) Fail(EngineError::BadPage);
    for (int32_t page = range.first; page <= last; page++) {
      // Indexes count from 0 and page numbers from 1, so odd pages have even indexes: of 0 to 4,
      // OddPages keeps 0, 2 and 4.
      if (range.pages == PageSpec::OddPages && page % 2) continue;
      if (range.pages == PageSpec::EvenPages && page % 2 == 0) continue;
      pages.push_back({page, range.paperSource});
    }
  }
  // The filter can leave nothing, such as EvenPages in a range of the first page alone. Run relies
  // on at least one page when it reads the first and the last.
  if (pages.empty()) Fail(EngineError::BadPage);
  // Turns around the joined list and not each range: 0 to 1 and 4 to 5 come out as 5, 4, 1, 0.
  if (options.reverse) std::reverse(pages.begin(), pages.end());
  return pages;
}

// ---- Writing --------------------------------------------------------------------------------------------------------

class PrintJob {
 public:
  // Settles all that holds for the whole job, and raises its refusals before anything reaches the
  // stream.
  PrintJob(Document& document, CorePrintJobRecord const& job)
      : document_(document), job_(job), options_(OptionsOf(job)), out_(WriterOf(job.stream)) {
    RefuseWhatIsMissing(options_);
    auto const isPermitted = [&](PermOperation operation) {
      return document.Part<Security>().Request(1, operation, nullptr) == PermStatus::Granted;
    };
    if (!isPermitted(PermOperation::Print)) Fail(EngineError::NotPermitted, "It must not be printed.");
    program_.level = options_.psLevel >= 3 ? 3 : 2;
    // A resolution of 10 becomes 36, and one of 5000 becomes 2400.
    program_.pictureResolution = std::clamp(options_.bitmapResolution, 36, 2400);
    // Without this permission the page goes out as a picture, and the fixed resolution replaces
    // the one just worked out, so this has to come after it.
    if (!isPermitted(PermOperation::PrintHighQuality)) {
      constexpr double kLowResolution = 150;
      program_.isPicture = true;
      program_.pictureResolution = kLowResolution;
    }
    program_.layers = options_.context;
    program_.hasAnnotations =
        options_.printWhat != PrintWhat::WithoutAnnotations && options_.printWhatAnnot != PrintAnnots::None;
    if (job.cancel) {  // who is asked may close the document
      // Keeps the handle and not the document, since a handle can still be looked up after the
      // document is gone. The lookup comes after the call to notice a document closed during it.
      // The job is held by reference, so the caller's record must outlive this object.
      program_.isCancelled = [&job, handle = document.Handle()] {
        return job.cancel(nullptr, job.cancelData) || !Document::Find(handle);
      };
    }
  }

  // Writes the pages in the order of PagesOf. The header goes out with the first page, because it
  // needs the size of that page's sheet. A job that fails on the way ends without the trailer.
  void Run() {
    Pages& pages = document_.Part<Pages>();
    std::vector<PrintedPage> const printed = PagesOf(job_, options_, pages.Count());
    isEps_ = options_.outputType == OutputType::Eps;
    if (isEps_ && printed.size() != 1) Refuse("More than one page in an EPS file");
    CoreDoc const handle = document_.Handle();
    auto const count = static_cast<int32_t>(printed.size());
    Report(printed[0].index, count, 0, PrintStage::Begin);
    for (int32_t i = 0; i < count; i++) {
      int32_t const index = printed[i].index;
      Tell(PrintNotification::BeforePage, handle, index);
      // Progress counts the pages already finished: the third of four reports 0.5.
      Report(index, count, float(i) / float(count), PrintStage::Page);
      // Both calls above run foreign code that may close the document, so this must come before
      // the page is fetched.
      StopIfClosed(handle);
      WritePage(pages.At(index), index, i, count, printed[i].tray);
      Tell(PrintNotification::AfterPage, handle, index);
      StopIfClosed(handle);
    }
    // This end takes away the dictionary that the setup in WriteHeader left open for all pages.
    out_.Write("%%Trailer\nend\n%%EOF\n");
    Report(printed.back().index, count, 1, PrintStage::End);
  }

 private:
  // Whoever prints the job says so to the printer himself.
  bool AsksDevice() const { return !isEps_ && !job_.emitToPrinter; }

  void StopIfClosed(CoreDoc handle) {
    // Looks for the document first, so one that is already closed gives NoDocument. If it is
    // closed while cancel is being asked, the job ends as Cancelled.
    if (!Document::Find(handle)) Fail(EngineError::NoDocument);
    if (program_.isCancelled && program_.isCancelled()) Fail(EngineError::Cancelled);
  }

  void Report(int32_t page, int32_t count, float progress, PrintStage stage) {
    if (job_.progress) {
      job_.progress(page, count, progress, "PrintingProgressName", static_cast<int32_t>(stage), job_.progressData);
    }
  }

  // The comment takes whole numbers, and rounding up keeps the edge of the sheet inside: 595.3 by
  // 841.9 gives 596 by 842.
  static void AddBox(ProgramText& text, char const* comment, Sheet const& sheet) {
    text.Add(comment).Add(" 0 0 ").Number(std::ceil(sheet.width)).Number(std::ceil(sheet.height)).Add("\n");
  }

  void WriteHeader(Sheet const& first, int32_t count) {
    ProgramText text;
    text.Add(isEps_ ? "%!PS-Adobe-3.0 EPSF-3.0\n" : "%!PS-Adobe-3.0\n");
    AddBox(text, "%%BoundingBox:", first);
    // Leaves room for escapes: if each of 60 bytes took four characters, that would be 240, and
    // 251 with the keyword and the parentheses.
    constexpr size_t kLongestTitle = 60;  // a line has 255 bytes at most
    std::string const title = job_.inFileName ? Utf16ToUtf8(job_.inFileName, BadText::Keep) : std::string();
    if (!title.empty()) text.Add("%%Title: ").String(title.substr(0, kLongestTitle)).Add("\n");
    text.Add("%%LanguageLevel: ").Number(program_.level).Add("\n%%Pages: ").Number(count);
    // The prologue's definitions land in this dictionary. It is closed at the end of the prolog
    // and opened again at the end of the setup, so that the pages find them.
    text.Add("\n%%DocumentData: Clean7Bit\n%%EndComments\n%%BeginProlog\n/PageProgram 60 dict def PageProgram begin\n");
    text.Add(ProgramPrologue(program_.level)).Add("end\n%%EndProlog\n%%BeginSetup\n");
    if (AsksDevice()) {
      if (options_.numCollatedCopies > 1) {
        text.Add("<</NumCopies ").Number(options_.numCollatedCopies).Add("/Collate true>>setpagedevice\n");
      }
      // Any other value of duplex writes nothing and leaves the printer as it is set.
      if (options_.duplex == Duplex::OneSided) text.Add("<</Duplex false>>setpagedevice\n");
      if (options_.duplex == Duplex::LongEdge) text.Add("<</Duplex true/Tumble false>>setpagedevice\n");
      if (options_.duplex == Duplex::ShortEdge) text.Add("<</Duplex true/Tumble true>>setpagedevice\n");
    }
    text.Add("PageProgram begin\n%%EndSetup\n");
    out_.Write(text.Text());
  }

  // Works in two coordinate systems: the box and the page's program are in those of the page, the
  // sizes in those of the sheet, and sheet.place leads from one to the other.
  void WritePage(QorObj page, int32_t index, int32_t number, int32_t count, uint16_t tray) {
    Pages& pages = document_.Part<Pages>();
    // A box in the options wins over the page's own if it has an area.
    Box visible = FromFixed(options_.boundingBox);
    if (!(visible.Width() > 0 && visible.Height() > 0)) visible = VisibleBox(document_, page);
    constexpr double kSmallest = 1;
    // Widens an empty box to one unit, so left 10 and right 10 become 10 and 11, and the clip
    // below has an area.
    visible.right = std::max(visible.right, visible.left + kSmallest);
    visible.top = std::max(visible.top, visible.bottom + kSmallest);
    // Paper counts only if both measures are set. One alone is dropped, and PlaceOnSheet gets 0
    // for both.
    bool const hasPaper = job_.paperWidth != PrintNotSet::PaperSize && job_.paperHeight != PrintNotSet::PaperSize;
    Sheet const sheet = PlaceOnSheet(visible, pages.Rotation(page), options_, hasPaper ? job_.paperWidth : 0,
                                     hasPaper ? job_.paperHeight : 0);
    // Made before the header is written, so a first page that fails leaves the stream untouched.
    std::string const program = PageProgram(document_, page, visible, program_);
    if (number == 0) WriteHeader(sheet, count);

    ProgramText text;
    // The label is the page's number in the document, and the second number its place in the job:
    // index 6 printed first gives 7 1.
    text.Add("%%Page: ").Number(index + 1).Number(number + 1).Add("\n");
    AddBox(text, "%%PageBoundingBox:", sheet);
    text.Add("%%BeginPageSetup\n");
    // Device settings stand before the save because showpage runs after the restore, which would
    // otherwise put back the earlier page device too soon.
    if (AsksDevice() && (options_.setPageSize || hasPaper)) {
      text.Add("<</PageSize[").Number(sheet.width).Number(sheet.height).Add("]>>setpagedevice\n");
    }
    // Trays count from 1 and positions from 0, so tray 2 asks for position 1. Tray 0 asks for
    // nothing.
    if (!isEps_ && tray) text.Add("<</MediaPosition ").Number(tray - 1).Add(">>setpagedevice\n");
    text.Add("/PageState save def\n%%EndPageSetup\n");
    if (options_.negative) {
      // The transfer function turns 0.2 into 0.8. The fill comes before the concat and the clip,
      // so it covers the whole sheet and not just the visible box.
      text.Add("{1 exch sub}settransfer 1 g 0 0 ").Number(sheet.width).Number(sheet.height).Add("rectfill 0 g\n");
    }
    text.Array(sheet.place).Add("concat ");
    // Comes after the concat, since the box is in the page's coordinates.
    text.Place({visible.left, visible.bottom}).Number(visible.Width()).Number(visible.Height()).Add("rectclip\n");
    out_.Write(text.Text());
    out_.Write(program);
    out_.Write("PageState restore showpage\n%%PageTrailer\n");
  }

  Document& document_;
  // A copy, but what its pointers lead to still belongs to the caller and must last until Run
  // returns.
  CorePrintJobRecord const job_;
  CorePrintRecord const options_;
  Writer& out_;
  PageProgramOptions program_;
  bool isEps_ = false;
};

}  // namespace

void FillPrintingSlots() {
  Fill(Quillery::PrintDocument, [](CoreDoc document, CorePrintJobRecord* job) {
    // The size tells whether the caller's record has the layout expected here, so it is checked
    // before other fields are read.
    if (!job || job->size != sizeof *job) Fail(EngineError::BadArgument);
    PrintJob(Document::Of(document), *job).Run();
  });
  Fill(Quillery::AddNotification, [](PrintNotification notification, void*, CoreProc handler, void* data) {
    // The same listener added twice is told twice.
    if (handler) Part<Listeners>().listeners.push_back({notification, handler, data});
  });
  Fill(Quillery::RemoveNotification, [](PrintNotification notification, void*, CoreProc handler, void* data) {
    std::vector<Listeners::Listener>& all = Part<Listeners>().listeners;
    auto const found = std::find(all.begin(), all.end(), Listeners::Listener{notification, handler, data});
    // Takes away one registration per call, the earliest that matches. An unknown one changes
    // nothing.
    if (found != all.end()) all.erase(found);
  });
}
