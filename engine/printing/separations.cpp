// Pages as one PostScript file for each ink.
#include <algorithm>
#include <optional>

#include "engine/api/raruziv_drawing.h"
#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/color/output_intent.h"
#include "engine/color/profiles.h"
#include "engine/document/pages.h"
#include "engine/postscript/plates.h"
#include "engine/postscript/program_file.h"
#include "engine/postscript/program_text.h"
#include "engine/postscript/sheet_program.h"
#include "engine/printing/printed_pages.h"

namespace {

// Empty for the press of the document, which callers get who ask for nothing.
std::string NamedPress(CoreSeparationJobRecord const& job) {
  std::string const name(job.profileName, strnlen(job.profileName, sizeof job.profileName));
  return name == "US Web Coated (SWOP) v2" ? std::string() : name;
}

Profile ProfileOf(CoreSeparationJobRecord const& job) {
  std::string const name = NamedPress(job);
  if (job.useCmykWorkingSpace || name.empty()) return WorkingProfile(WorkingSpace::Cmyk);
  Profile profile = FindProfile(name);
  if (!profile || profile->Components() != 4) {
    Fail(EngineError::BadArgument, "There is no CMYK profile called \"" + name + "\"");
  }
  return profile;
}

void MakeSeparations(Page const& page, CoreSeparationJobRecord const& job) {
  Document& document = page.document;
  std::optional<PressScope> press;
  if (!job.useCmykWorkingSpace && NamedPress(job).empty()) press.emplace(document.Store().Catalog());
  PageProgramOptions program;
  RespectPermissions(document, program);
  std::vector<Atom> inks;
  Atom const process[] = {Names::Cyan, Names::Magenta, Names::Yellow, Names::Black};
  for (int32_t i = 0; i < job.plateCount; i++) {
    Atom const ink = job.plates[i]->name;
    bool const isOwn = !job.convertToProcess || std::find(process, std::end(process), ink) != std::end(process);
    inks.push_back(isOwn ? ink : Atom::Empty);  // which no color has
  }
  std::vector<Plate> const plates = PlatesFor(inks, ProfileOf(job));

  PrintedPagesSettings settings;
  settings.what = job.emitAnnotations ? PrintWhat::Everything : PrintWhat::WithoutAnnotations;
  settings.layers = job.context;
  settings.appliesPrintStates = job.applyPrintStates;
  settings.flattening = PrintedFlattening(job.transparencyLevel, static_cast<int>(program.pictureResolution), 0);
  PrintedPages pages(document, settings);
  int32_t const index = document.Part<Pages>().IndexOf(page.object, page.index);
  CorePrintRecord options;
  options.mirrorPrint = job.mirrorPrint;
  std::string const* const path = document.Source().place.DiskPath();
  std::string const file = path ? path->substr(path->rfind('/') + 1) : "";
  auto const layOut = [&](std::string const& ink) {
    return LayOut(document, page.object, {},
                  {job.pageMarks, job.westernMarksStyle != 0, 0, PageInformation(file, index + 1, ink)}, options);
  };
  PageLayout const usual = layOut({});
  PrintedPage const printed = pages.At(index, usual.visible, usual.sheet);
  program.dialect = {job.psLevel >= 3 ? 3 : 2, job.binaryOk != 0};
  program.layers = printed.layers;
  program.appearances = printed.appearances;
  if (job.convertToProcess) program.overprint = Overprint::Shown;

  for (size_t i = 0; i < plates.size(); i++) {
    CorePlateRecord const& plate = *job.plates[i];
    std::string const ink(AtomText(plate.name));
    program.colors = plates[i].colors;
    program.colors.appliesTransfer = job.emitTransfer;
    PageLayout layout = layOut(ink);
    layout.painted = printed.box;
    auto const trueType = job.ttAsT42 ? GlyphFonts::TrueType::Type42 : GlyphFonts::TrueType::Drawn;
    ProgramFile output({{program.dialect, trueType}, false, true, ink});
    std::string text = job.emitHalftones ? ScreenProgram(plate.frequency, plate.angle) : std::string();
    text += SheetProgram(printed.document, printed.object, layout, output.Fonts(), program,
                         job.invert ? Negative::Yes : Negative::No);
    output.Add({index + 1, ink, layout.sheet, ProgramFile::Paper(layout.sheet), std::move(text)});
    output.WriteTo(WriterOf(plate.stream));
  }
}

}  // namespace

void FillSeparationSlots() {
  Fill(RARuziv::MakeSeparations, [](CorePage page, CoreSeparationJobRecord const* job) {
    if (!job || job->size != sizeof *job || (job->plateCount && !job->plates)) Fail(EngineError::BadArgument);
    MakeSeparations(Page::Of(page), *job);
  });
}
