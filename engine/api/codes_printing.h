// Printing and plates.
#pragma once

#include <cstdint>

#include "engine/api/flags.h"

// Reported under the name "PrintingProgressName".
enum class PrintStage : int32_t {  // How far the printing of a page has come.
  Begin = 1,                       // nothing has been printed yet
  Page = 2,                        // a page is being written
  End = 21,                        // all pages have been written
  PageNotification = 200,          // how far a single page has come, from 0 to 1
};

enum class Duplex : int16_t {  // Which sides of the paper are used.
  PrinterDefault = 0,          // what the printer is set to
  ShortEdge = 1,               // both, and the sheets turn over at their short edge, as in a notepad
  LongEdge = 2,                // both, and the sheets turn over at their long edge, as in a book
  OneSided = 3,                // only one
};

enum class PrintWhat : int16_t {  // What of a page is printed.
  Everything = 0,                 // its content and its annotations
  WithoutAnnotations = 1,         // its content alone, also without form fields
  FormFieldsOnly = 2,             // what is filled into its form fields, for paper with the form printed on it
};

enum class PrintAnnots : int16_t {  // Which annotations are printed.
  AsMarked = 0,                     // those with AnnotationFlags.Print
  All = 1,                          // those without that flag, too
  None = 2,                         // no annotations
};

// Values that mean "not set" in a `PrintUserParams`.
namespace PrintNotSet {
inline constexpr uint16_t PaperSize = 0xFFFF;  // the width or height of the printer's usual paper
inline constexpr int32_t PaperSource = -1;     // the printer's usual tray
}  // namespace PrintNotSet

enum class MirrorPrint : uint16_t {  // Whether pages are mirrored.
  Off = 0,                           // as they are; 1 means the same
  Horizontal = 2,                    // left and right change places
  Vertical = 3,                      // top and bottom change places
  Both = 4,                          // as if turned by 180 degrees
};

enum class PageMarks : uint32_t {  // What is printed beside a page.
  None = 0,                        // nothing but the page
  Trim = 0x01,                     // lines where the sheet is cut
  Bleed = 0x02,                    // lines up to which the page is printed beyond the cut
  Registration = 0x04,             // crosses by which the inks are aligned
  ColorBars = 0x08,                // patches by which the inks are measured
  PageInformation = 0x10,          // the name of the file, the page and the time
};

enum class OutputType : int16_t {  // What printing makes.
  PostScript = 0,                  // pages for a printer
  Eps = 1,                         // a page that stands in other documents (Encapsulated PostScript)
};

enum class EmitFontOption : uint16_t {  // How fonts reach the printer.
  None = 0,                             // the printer must have them
  EmbeddedOnly = 1,                     // those that the file has itself
  All = 2,                              // those of the file and installed ones; the default
};

// How an ink covers others.
enum class InkType : uint8_t {
  Normal = 0,        // mixes with those beneath it
  Transparent = 1,   // lets those beneath it show through, such as varnish
  Opaque = 2,        // hides those beneath it, such as metallic inks
  OpaqueIgnore = 3,  // hides those beneath it, but does not count itself
};

// How a preview shows an ink.
enum class PreviewOption : uint8_t {
  Shown = 0,      // as it would be printed
  AsProcess = 1,  // by the CMYK color that looks like it
  Hidden = 2,     // not at all
};

// What Quillery::AddNotification can announce.
enum class PrintNotification : int32_t {
  BeforePage = 28,
  AfterPage = 29,
};

template <>
struct IsFlags<PageMarks> : std::true_type {};
