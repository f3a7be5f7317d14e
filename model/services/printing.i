%{
#include "services/print_user_params.h"
%}

// An option in the record that the engine reads.
%define OPTION(TYPE, FIELD, NAME)
  FIELD_AT(TYPE, record.FIELD, NAME)
%enddef

/// What is printed of a document, and how. It belongs to the `PrintUserParams` that it came from, or is one by itself.
EXPORT(PrintParams)
class CPrintParams {
 public:
  /// All pages, made smaller where the paper is too small.
  CPrintParams();
  ~CPrintParams();

  /// The pages to print, in this order. Empty for those from `StartPage` to `EndPage`. The list is copied here: set a
  /// changed one again.
  PROPERTY(std::vector<PDPageRange>, PageRanges)
  /// Prints the last page first.
  OPTION(bool, reverse, Reverse)
  /// Copies that lie one behind the other; 0 for one. `NCopies` counts instead where it is set.
  OPTION(int32_t, numCollatedCopies, NumCollatedCopies)
  /// Which sides of the paper are used.
  OPTION(Duplex, duplex, Duplex)
  /// What of a page is printed.
  OPTION(PrintWhat, printWhat, PrintWhat)
  /// Which annotations are printed. Those without an appearance look as in `Page.GetImage`.
  OPTION(PrintAnnots, printWhatAnnot, PrintWhatAnnot)
  /// The layers to print; null for those that the document shows now.
  PROPERTY_OF(std::unique_ptr<COptionalContentContext>, COptionalContentContext *, OptionalContentContext)
  /// Lets layers say whether they are printed.
  OPTION(bool, applyOcgPrintOverrides, ApplyOCGPrintOverrides)

  /// The size of the pages in percent.
  OPTION(float, scale, Scale)
  /// Makes pages smaller that are larger than the paper.
  OPTION(bool, shrinkToFit, ShrinkToFit)
  /// Makes pages larger that are smaller than the paper.
  OPTION(bool, expandToFit, ExpandToFit)
  /// Turns wide pages on tall paper and tall ones on wide paper, and puts them in its middle.
  OPTION(bool, rotateAndCenter, RotateAndCenter)
  /// Puts pages in the middle of the paper.
  OPTION(bool, centerCropBox, CenterCropBox)
  /// Turns pages by 90 degrees.
  OPTION(bool, rotate, Rotate)
  /// Asks for paper as large as each page. What a printer of this machine does not have is printed on its usual paper.
  /// Set it for `Document.ExportAsPostScript`, too, unless whoever prints the file chooses the paper: without it, the file
  /// says nothing of that, and programs that convert it cut off what is larger than theirs.
  OPTION(bool, setPageSize, SetPageSize)
  /// The part of each page that is printed, in its own space; empty for all that viewers show.
  PROPERTY(CRect, BoundingBox)
  /// Prints as in a mirror.
  OPTION(MirrorPrint, mirrorPrint, Mirrorprint)
  /// Prints white for black and black for white.
  OPTION(bool, negative, Negative)

  /// The version of PostScript that is written, 2 or 3.
  OPTION(int32_t, psLevel, PsLevel)
  /// Whether a page is written for a printer, or to stand in other documents.
  OPTION(OutputType, outputType, OutputType)
  /// Writes pictures as any bytes. Otherwise the PostScript is text, which takes more room, but arrives everywhere.
  OPTION(bool, binaryOk, BinaryOK)
  /// Has no effect: data say themselves where they end.
  OPTION(bool, useSubFileDecode, UseSubFileDecode)
  /// Lets pictures that occur several times stay in the memory of the printer, with `OptimizeForSpeed` and from
  /// `PsLevel` 3 on. Otherwise they are written as often.
  OPTION(bool, useExecForm, UseExecForm)
  /// Writes fonts once, before all pages. Otherwise each page has its own, so that it can be cut out of the file.
  OPTION(bool, optimizeForSpeed, OptimizeForSpeed)
  /// Writes TrueType fonts before all others.
  OPTION(bool, emitTtFontsFirst, EmitTTFontsFirst)
  /// Writes TrueType fonts as they are, with what makes them clear on coarse printers: as fonts of Type 42. Otherwise
  /// printers get their outlines.
  OPTION(bool, ttAsT42, TTasT42)
  /// The same as CIDFonts of Type 2. It takes `PsLevel` 3; below it has no effect.
  OPTION(bool, ttAsCidT2, TTasCIDT2)

  /// Prints a sheet for each ink.
  OPTION(bool, emitColorSeps, EmitColorSeps)
  /// Lets the printer make a sheet for each ink. It takes `PsLevel` 3.
  OPTION(bool, emitInRipSeps, EmitInRipSeps)
  /// Writes gray and CMYK in place of RGB, so that other programs can take the inks apart.
  OPTION(bool, emitSeparableImagesOnly, EmitSeparableImagesOnly)
  /// Shows what inks that are printed over others do, also on printers that cannot print so. What that
  /// changes becomes a picture; all else stays as it is.
  OPTION(bool, doOpp, DoOPP)
  /// Has no effect: all colors but spot inks are converted before they reach the printer.
  OPTION(bool, hostBasedCm, HostBasedCM)
  /// Has no effect: no colors are written but those of devices and inks.
  OPTION(bool, suppressCsa, SuppressCSA)
  /// Writes the document's own halftones. With `EmitColorSeps`, each ink has the angle that is usual for it.
  OPTION(bool, emitHalftones, EmitHalftones)
  /// Leaves transfer functions of the document to the printer. Otherwise its colors are changed before they are
  /// written.
  OPTION(bool, emitTransfer, EmitTransfer)
  /// Writes how the document makes black ink.
  OPTION(bool, emitBg, EmitBG)
  /// Writes how the document takes away other inks below black.
  OPTION(bool, emitUcr, EmitUCR)
  /// Writes how exact the document wants its curves.
  OPTION(bool, emitFlatness, EmitFlatness)
  /// Lets inks print over others where the document says so. Otherwise they cover each other.
  OPTION(bool, emitDeviceExtGState, EmitDeviceExtGState)

  /// Refuses pages with transparency, which printers do not know: printing fails.
  OPTION(bool, disableFlattening, DisableFlattening)
  /// At 0, a page with transparency becomes one picture; otherwise only what is transparent does.
  OPTION(int32_t, transparencyQuality, TransparencyQuality)
  /// Pixels per inch of text and lines that become pictures, because something transparent covers them.
  OPTION(int32_t, bitmapResolution, BitmapResolution)
  /// Pixels per inch of smooth shades, which become pictures at `PsLevel` 2.
  OPTION(int32_t, gradientResolution, GradientResolution)
  /// Pixels per inch of transparent things without text and lines.
  PROPERTY(float, FlattenInfoExternalDPI)
  /// Has no effect: JPEG 2000 pictures are always printed with all their pixels.
  OPTION(bool, useFullResolutionJp2kData, UseFullResolutionJP2KData)

  /// What is printed beside the pages. It takes half an inch on each side.
  OPTION(PageMarks, whichMarks, WhichMarks)
  /// Draws the marks of `WhichMarks` as printers in the West do.
  OPTION(bool, westernMarksStyle, WesternMarksStyle)
  /// How wide the lines of the marks of `WhichMarks` are, in points; 0 for the usual width.
  OPTION(float, lineWidth, LineWidth)

  /// Has no effect: the fonts that are used are always written.
  OPTION(int16_t, incBaseFonts, IncBaseFonts)
  /// Has no effect: the fonts that are used are always written.
  OPTION(int16_t, incEmbeddedFonts, IncEmbeddedFonts)
  /// Has no effect: the fonts that are used are always written.
  OPTION(int16_t, incType1Fonts, IncType1Fonts)
  /// Has no effect: the fonts that are used are always written.
  OPTION(int16_t, incTrueTypeFonts, IncTrueTypeFonts)
  /// Has no effect: the fonts that are used are always written.
  OPTION(int16_t, incCidFonts, IncCIDFonts)
  /// Has no effect: the procedures that are used are always written.
  OPTION(int16_t, incProcsets, IncProcsets)
  /// Has no effect: what is used is always written.
  OPTION(int16_t, incOtherResources, IncOtherResources)
  /// Has no effect: fonts of East Asia are written as others.
  OPTION(int16_t, farEastFontOpt, FarEastFontOpt)
  /// Has no effect: another font takes the place of any that is missing.
  OPTION(bool, suppressCjkSubstitution, SuppressCJKSubstitution)
  /// Has no effect: fonts have names of their own.
  OPTION(bool, useFontAliasNames, UseFontAliasNames)
  /// Has no effect: PostScript in documents is never printed.
  OPTION(bool, emitPs, EmitPS)
  /// Has no effect.
  OPTION(bool, emitRawData, EmitRawData)
  /// Has no effect: pages leave nothing behind in the printer's memory.
  OPTION(bool, saveVm, SaveVM)
  /// Has no effect.
  OPTION(bool, useMaxVm, UseMaxVM)
  /// Has no effect.
  OPTION(bool, macQdPrinter, MacQDPrinter)
  /// Has no effect.
  OPTION(bool, brokenCrds, BrokenCRDs)
  /// Has no effect.
  OPTION(int32_t, lastWidth, LastWidth)
  /// Has no effect.
  OPTION(int32_t, lastHeight, LastHeight)
  /// Has no effect: a page is always one sheet.
  OPTION(int16_t, doTiling, DoTiling)
  /// Has no effect.
  OPTION(int32_t, trapType, TrapType)
  /// Has no effect.
  OPTION(int32_t, markStyle, MarkStyle)
  /// Has no effect.
  OPTION(int32_t, suppressOppWhenNoSpots, SuppressOPPWhenNoSpots)
  /// Has no effect.
  OPTION(bool, doProofing, DoProofing)
  /// Has no effect.
  OPTION(bool, inkBlack, InkBlack)
  /// Has no effect.
  OPTION(bool, paperWhite, PaperWhite)
  /// Has no effect: pages are always turned as viewers show them.
  OPTION(bool, emitPageRotation, EmitPageRotation)
  /// Has no effect: pages are always cut as viewers show them.
  OPTION(bool, emitPageClip, EmitPageClip)
};

%nodefaultctor CPaperSource;
/// Where paper comes from in a printer. `PrintUserParams` know paper sources by their numbers.
EXPORT(PaperSource)
struct CPaperSource {
  ~CPaperSource();
};

/// What is printed, where to, and on which paper. An option that is set here counts, and not the one in `PrintParams`;
/// but their page ranges do. One left at false, 0 or `AsMarked` counts as not set: switch things off in `PrintParams`.
EXPORT(PrintUserParams)
class CPrintUserParams {
 public:
  /// For the whole document, without a printer.
  CPrintUserParams();
  ~CPrintUserParams();

  /// More options.
  PART(CPrintParams, PrintParams)

  /// The name of the printer.
  FIELD(WString, DeviceName)
  /// Make and model of the printer.
  FIELD(WString, DriverName)
  /// The address of the printer. It has no effect: printers are found by their names.
  FIELD(WString, PortName)
  /// The title of what is printed; empty for the name of the document's file.
  FIELD(WString, InFileName)
  /// A file that gets what the printer would; empty to print.
  FIELD(WString, OutFileName)
  /// Takes the printer that is used when none is named, and its usual paper, for all pages. Throws when there is none.
  void UseDefaultPrinter(CDocument const& document);
  /// There is no dialog: takes the default printer, or answers false when there is none.
  bool PosePrintDialog(CDocument const& document);

  /// The width of the paper in points; 65535 for the printer's usual one.
  OPTION(uint16_t, paperWidth, PaperWidth)
  /// The height of the paper in points; 65535 for the printer's usual one.
  OPTION(uint16_t, paperHeight, PaperHeight)
  /// Takes the smallest paper of the printer on which a page of this size finds room, in points. It counts until another
  /// size is set. Throws when none is large enough.
  void ChoosePaperSourceBySize(double width, double height);
  /// The number of the tray that paper comes from, counted from 1; 0 for the printer's usual one, -1 when it is not set.
  PROPERTY(int32_t, PaperSource)
  /// The names of the printer's trays.
  std::vector<WString> EnumeratePaperSources();
  /// The number of a tray, from one of those names, or from what the printer itself or its print server call it, which
  /// is the same in all languages: "Tray 2" or "tray-2". Throws for a name that no tray has.
  int32_t PaperSourceIdByName(WString const& name);

  /// The first page to print, counted from 0.
  PROPERTY(int32_t, StartPage)
  /// The last page to print, counted from 0. While it is 0, all pages from `StartPage` on are printed: to print the
  /// first page alone, set `PrintParams.PageRanges`.
  PROPERTY(int32_t, EndPage)
  /// Prints the last page first, unless it is 0.
  OPTION(int32_t, reverse, Reverse)
  /// How often it is printed; 0 for once.
  OPTION(int32_t, copies, NCopies)
  /// Prints one copy after the other, and not each page so many times.
  PROPERTY(bool, Collate)
  /// Makes pages smaller that are larger than the paper.
  PROPERTY(bool, ShrinkToFit)
  /// Which annotations are printed.
  PROPERTY(PrintAnnots, PrintAnnots)

  /// Has no effect: the members of `Document` say where they print to.
  OPTION(bool, emitToFile, EmitToFile)
  /// Has no effect: the members of `Document` say where they print to.
  OPTION(bool, emitToPrinter, EmitToPrinter)
  /// The version of PostScript that is written, 2 or 3.
  OPTION(int32_t, psLevel, PsLevel)
  /// Writes pictures as any bytes, unless it is 0.
  OPTION(int32_t, binaryOk, BinaryOK)
  /// Writes the document's own halftones, unless it is 0.
  OPTION(int32_t, emitHalftones, EmitHalftones)
  /// Unless it is 0, only what is transparent becomes pictures.
  OPTION(int32_t, transQuality, TransQuality)
  /// Unless it is 0, shows what inks that are printed over others do.
  OPTION(int32_t, doOpp, DoOPP)
  /// Has no effect: fonts of East Asia are written as others.
  PROPERTY(int16_t, FarEastFontOpt)
  /// Has no effect.
  OPTION(int32_t, startResult, StartResult)

  %csmethodmodifiers UpdateDevModeAndNamesFromPrintDlgInternal "internal";
  %csmethodmodifiers UpdateDevModeFromPrintUserParamsInternal "internal";
  %csmethodmodifiers UpdatePrintUserParamsFromDevModeInternal "internal";
  void UpdateDevModeAndNamesFromPrintDlgInternal(void *settings, void *names);
  void UpdateDevModeFromPrintUserParamsInternal();
  void UpdatePrintUserParamsFromDevModeInternal();
};
