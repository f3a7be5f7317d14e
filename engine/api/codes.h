// Every number that crosses between callers, the object model and the engine, by name.
//
// A value that is not listed: flag bits are ignored, an argument is refused with BadArgument, and a stored property
// keeps it but acts like its default.
#pragma once

#include <cstdint>
#include <string_view>
#include <type_traits>

// Enumerations whose values combine: |, & and ~ give the same type, Has asks for bits. They are listed at the end.
template <class Flags>
struct IsFlags : std::false_type {};

template <class Flags>
constexpr std::enable_if_t<IsFlags<Flags>::value, Flags> operator|(Flags a, Flags b) {
  return Flags(std::underlying_type_t<Flags>(a) | std::underlying_type_t<Flags>(b));
}
template <class Flags>
constexpr std::enable_if_t<IsFlags<Flags>::value, Flags> operator&(Flags a, Flags b) {
  return Flags(std::underlying_type_t<Flags>(a) & std::underlying_type_t<Flags>(b));
}
template <class Flags>
constexpr std::enable_if_t<IsFlags<Flags>::value, Flags> operator~(Flags a) {
  return Flags(~std::underlying_type_t<Flags>(a));
}
template <class Flags>
constexpr std::enable_if_t<IsFlags<Flags>::value, Flags&> operator|=(Flags& a, Flags b) {
  return a = a | b;
}
template <class Flags>
constexpr std::enable_if_t<IsFlags<Flags>::value, Flags&> operator&=(Flags& a, Flags b) {
  return a = a & b;
}
// Whether any of the bits is set.
template <class Flags>
constexpr std::enable_if_t<IsFlags<Flags>::value, bool> Has(Flags flags, Flags bits) {
  return (flags & bits) != Flags();
}

// ---- Library --------------------------------------------------------------------------------------------------------

// Where temporary data go.
enum class TempStore : int32_t {
  Disk = 1,    // in files, in the folder for temporary files; the default
  Memory = 2,  // in memory: nothing goes to the disk
};

// Where errors are logged.
enum class LogOutputFlags : uint32_t {
  None = 0,        // nowhere
  Console = 0x2,   // to the standard output; the default
  File = 0x4,      // to the log file
  EventLog = 0x8,  // to the log of the system (syslog)
};

enum class LogLevel : int32_t {  // How grave a message is.
  Debug = 100,
  Info = 200,  // default threshold
  Warning = 300,
  Error = 400,
  Fatal = 500,
};

// ---- Documents ------------------------------------------------------------------------------------------------------

// How a document is saved. With neither Compressed nor Uncompressed, as in the source file.
enum class SaveFlags : uint32_t {
  None = 0,                 // appends the changes to the document's own file
  Full = 0x00000001,        // write a complete new file; without it, append the changes
  Copy = 0x00000002,        // the document keeps the file it came from
  Linearized = 0x00000004,  // order the file so that its first page shows before the rest has arrived; needs Full
  SkipFontPreparation = 0x00000200,  // fonts that were used since the last save are not brought up to date
  CloseAfterSave = 0x00004000,       // the document is closed once it has been written
  KeepDates = 0x00008000,            // leave the date of its last change alone
  Compressed = 0x00010000,           // pack small objects together (object streams): smaller files, from PDF 1.5 on
  Uncompressed = 0x00020000,         // write each object by itself, as old programs need it; wins over Compressed
};

enum class DocumentFlags : uint32_t {  // What is known of a document.
  None = 0,                            // nothing of this
  NeedsSave = 0x0001,                  // something changed since the last save
  RequiresFullSave = 0x0002,           // appending is impossible: repaired, security changed, or no file yet
  IsModified = 0x0004,                 // the same, but only the engine sets it
  DeleteOnClose = 0x0008,              // set by the caller: the file is removed when the document closes
  WasRepaired = 0x0010,                // the cross-reference data had to be rebuilt
  MajorVersionIsNewerThanCurrentLibrary = 0x0020,  // version 2 or higher
  MinorVersionIsNewerThanCurrentLibrary = 0x0040,  // version 1.8 or 1.9
  VersionIsOlderThanCurrentLibrary = 0x0080,       // version below 1.7
  SuppressErrors = 0x0100,  // set by the caller: damage met while reading is recorded, not raised
  IsEmbedded = 0x0200,      // set by the caller; no effect
  IsLinearized = 0x0400,    // the opened file is linearized
  IsOptimized = 0x0800,     // linearized and nothing appended since
  IsPxDF = 0x1000,          // never
};

// How the objects of a file are stored.
enum class CompressionLevel : int32_t {
  None = 0,       // each object by itself, as before PDF 1.5
  Structure = 1,  // each object by itself; only the table of their places is compressed
  Objects = 2,    // small objects are compressed together, which gives the smallest files
};

enum class OpenFlag : int32_t {  // What viewers do with the file as they open it.
  Strict = 0,                    // refuse a damaged file
  Repair = 1,                    // mend it, as opening without a password does
};

// Pages count from 0; a position is the page after which something goes.
namespace PagePosition {
inline constexpr int32_t BeforeFirst = -1;    // the new page becomes the first
inline constexpr int32_t Last = -2;           // the new page becomes the last
inline constexpr int32_t All = -3;            // as a count: up to the last page of the source
inline constexpr int32_t ToEnd = 0x7FFFFFFF;  // as the last page of a range: to the end of the document
}  // namespace PagePosition

// Which pages of a range are meant.
enum class PageSpec : int32_t {
  AllPages = -3,   // every page of the range; the default
  OddPages = -4,   // first, third, … page of the document
  EvenPages = -5,  // second, fourth, … page of the document
};

// What comes along with copied pages.
enum class InsertFlags : uint16_t {
  None = 0,                  // pages come with annotations, but without bookmarks
  WithBookmarks = 0x1,       // copy the bookmarks that lead to these pages
  WithoutAnnotations = 0x2,  // leave annotations and form fields out
};

// What viewers show beside the pages when they open a document.
enum class PageMode : int16_t {
  UseNone = 0,         // nothing but the pages; also when the file does not say
  UseOutlines = 1,     // the bookmarks
  UseThumbs = 2,       // small pictures of the pages
  FullScreen = 3,      // nothing, not even a menu
  UseOC = 4,           // the layers
  UseAttachments = 5,  // the attached files
};

enum class PdfAType : int32_t {  // A version of the standard for archives.
  A1b = 0,                       // PDF/A-1b, the oldest: knows no transparency, layers or attachments
  A2b = 1,                       // PDF/A-2b: knows transparency and layers; attachments must be PDF/A, too
  A2u = 2,                       // PDF/A-2u: as A2b, and all text can be searched and copied
  A3b = 3,                       // PDF/A-3b: as A2b, with attachments of any kind, such as the XML of invoices
  A3u = 4,                       // PDF/A-3u: as A3b, and all text can be searched and copied
};

enum class PdfXType : int32_t {  // A version of the standard for printing presses.
  X1a = 0,                       // PDF/X-1a: CMYK, gray and spot colors only, without transparency
  X3 = 1,                        // PDF/X-3: colors with profiles, too, without transparency
  X4 = 2,                        // PDF/X-4: as X3, with transparency and layers
};

enum class EmbedFlags : uint32_t {  // How fonts are embedded.
  None = 0,                         // the characters that the document shows, of all fonts
  WholeFonts = 0x00001,             // all characters of each font, also those that the document does not show
  SkipStandard14 = 0x00002,         // leave the 14 standard fonts out
  PerFont = 0x10000,                // the given fonts one by one; progress, cancel and report procedures are not called
};

// How bad it is what an operation reports.
enum class ReportKind : int16_t {
  Note = 0,     // nothing is wrong
  Warning = 1,  // the result may look other than meant
  Error = 2,    // something could not be done
};

// How two objects are ordered.
enum class CompareResult : int32_t {
  Less = 0,     // the first comes before the second
  Equal = 1,    // neither comes first
  Greater = 2,  // the first comes after the second
};

// How much of the data of a stream is decoded.
enum class StreamMode : uint16_t {
  Stored = 0,        // none: the bytes as the file has them, but decrypted
  Decoded = 1,       // all but pictures, which stay JPEG, JPEG 2000, JBIG2 or fax data
  FullyDecoded = 2,  // pictures, too, which become samples
};

// ---- Security -------------------------------------------------------------------------------------------------------

// What people may do who open the document with its user password. With the owner password they may do everything. Most
// programs keep to it, though nothing forces them.
enum class Permissions : uint32_t {
  None = 0,                          // nothing but open it
  Open = 0x0001,                     // always added
  Print = 0x0004,                    // on paper, perhaps coarsely
  Modify = 0x0008,                   // what no other permission names
  Copy = 0x0010,                     // text and pictures out of it
  Annotate = 0x0020,                 // adding comments, and filling in forms
  FillForms = 0x0100,                // filling in the form fields that it has, and signing
  ExtractForAccessibility = 0x0200,  // text, for people who cannot see it
  Assemble = 0x0400,                 // adding, turning and removing pages and bookmarks
  PrintHighQuality = 0x0800,         // as finely as the printer can
  Reserved = 0x8000,                 // always added
};

// What a permission is asked for. The owner password grants everything.
enum class PermOperation : int32_t {
  Open = 0,                     // opening it: either password will do; 1 means the same
  Print = 3,                    // printing it: needs Print
  Modify = 4,                   // changing it: needs Modify
  Copy = 5,                     // taking text and pictures out of it: needs Copy
  Annotate = 6,                 // adding comments: needs Annotate or Modify
  FillForms = 7,                // filling in forms: needs FillForms, Annotate or Modify
  ExtractForAccessibility = 8,  // reading its text to people who cannot see it: needs ExtractForAccessibility or Copy
  ChangeSecurity = 9,           // changing its passwords and permissions: needs the owner password
  Assemble = 10,                // adding, turning and removing pages: needs Assemble or Modify
  PrintHighQuality = 11,        // printing it finely: needs PrintHighQuality and Print
  UsePageContent = 21,          // reading or changing the elements of pages: needs Copy or Modify
};

enum class PermStatus : int16_t {  // Whether something is permitted.
  Granted = 0,
  Denied = -1,
  UnknownObject = 1,
  UnknownOperation = 2,
  AskObject2 = 3,  // never answered
};

// How a document is encrypted.
enum class EncryptionType : int32_t {
  Current = 0,   // as it is now; a document without protection gets AES with 128 bits
  Aes256R5 = 1,  // AES with 256 bits by an early draft: for old programs only
  Aes256R6 = 2,  // AES with 256 bits as in PDF 2.0: the strongest
};

// ---- Drawing --------------------------------------------------------------------------------------------------------

// The engine leaves RegenerateAppearances, ApplyCalibration and CmykOutputProfile to whoever calls it.
enum class DrawFlags : uint32_t {      // What is drawn, and how.
  None = 0,                            // annotations too, over what the buffer holds
  ClearToPaper = 0x00000001,           // fill with white first; without it, draw over what the buffer holds
  HideAnnotations = 0x00000002,        // leave annotations out
  ForPrinting = 0x00000004,            // with the annotations and layers that are meant for paper
  RegenerateAppearances = 0x00000040,  // make missing appearances of annotations first, and keep them in the document
  ApplyCalibration = 0x00000080,       // calibrate colors as the parameters of a page image say
  CmykOutputProfile = 0x00000100,      // draw page images in CMYK with the profile that they have in the end
  BlueGreenRed = 0x01000000,           // RGB pixels begin with blue
};

enum class SmoothFlags : uint32_t {  // What is drawn with smooth edges.
  None = 0,                          // all edges are jagged, which is fastest
  Text = 0x1,                        // letters
  LineArt = 0x2,                     // lines and areas
  Images = 0x4,                      // pictures that are enlarged or shrunk
};

// The thread's own smoothing (Quillery::SetSmoothing) has other bits than a drawing's.
enum class SmoothSwitches : uint32_t {
  None = 0,
  Text = 0x01,
  LineArt = 0x02,
  Images = 0x10,
};

enum class PixelFormat : uint32_t {  // What the bytes of a pixel are.
  Rgb24 = 0x00021808,                // three bytes: blue, green, red
  Argb32 = 0x0026200A,               // four bytes: blue, green, red, alpha
};

// How colors are converted that the target does not have.
enum class RenderIntent : int32_t {
  Perceptual = 0,            // all colors move a little, so that photographs look natural
  RelativeColorimetric = 1,  // colors stay as they are wherever the target has them; the default when drawing
  Saturation = 2,            // bright colors stay bright, as charts want it
  AbsoluteColorimetric = 3,  // colors stay as measured, the white of the paper included
  UseProfileIntent = 4,      // as the color profile says; refused by graphic states and page images
};

enum class TransparencyScope : uint16_t {  // Where transparency is looked for.
  ContentOnly = 0,
  WithAnnotations = 1,
};

enum class RenderWarnings : uint32_t {  // Why a page may look other than meant.
  None = 0,                             // it looks as meant
  FormNeedsAppearances = 0x1,           // its form wants viewers to draw the fields anew
  RichTextWithoutAppearance = 0x2,      // an annotation has rich text, but does not say what it looks like
  AppearanceCannotBeGenerated = 0x4,    // nor does another one, of a kind that nothing can be made for
  FontSubstituted = 0x8,                // other fonts were taken for missing ones; known once pages are drawn
};

// Reported under the name "VXKL".
enum class RenderStage : int32_t {  // How far the drawing of a page has come.
  Begin = 0,                        // nothing has been drawn yet
  Content = 1,                      // what the page itself shows
  Annotations = 2,                  // what lies on it
  ColorConversion = 3,              // pixels become those of the target's profile
  End = 9,                          // all of it has been drawn
};

// Belongs to the name "Flattening". The engine reports it less kFlattenStageBase.
inline constexpr int32_t kFlattenStageBase = 100;
// How far the flattening of transparency has come.
enum class FlattenStage : int32_t {
  Begin = 100,   // nothing has been done yet
  Search = 101,  // looking for what is transparent
  Page = 102,    // a page is being made anew
  End = 107,     // all pages are done
};

// Reported under the name "PrintingProgressName".
enum class PrintStage : int32_t {  // How far the printing of a page has come.
  Begin = 1,                       // nothing has been printed yet
  Page = 2,                        // a page is being written
  End = 21,                        // all pages have been written
  PageNotification = 200,          // a page of its own: begins at 0 and ends at 1
};

// What Quillery::AddNotification can announce.
enum class PrintNotification : int32_t {
  BeforePage = 28,
  AfterPage = 29,
};

// ---- Printing -------------------------------------------------------------------------------------------------------

enum class Duplex : int16_t {  // Which sides of the paper are used.
  PrinterDefault = 0,          // what the printer is set to
  ShortEdge = 1,               // both, and the sheets turn over at their short edge, as in a notepad
  LongEdge = 2,                // both, and the sheets turn over at their long edge, as in a book
  OneSided = 3,                // only one
};

enum class PrintWhat : int16_t {  // What of a page is printed.
  Everything = 0,                 // its content and its annotations
  WithoutAnnotations = 1,         // its content alone, also without form fields
  FormFieldsOnly = 2,             // what its form fields hold, for paper with the form on it
};

enum class PrintAnnots : int16_t {  // Which annotations are printed.
  AsMarked = 0,                     // those with AnnotationFlags.Print
  All = 1,                          // those without that flag, too
  None = 2,                         // no annotations
};

// What "not set" looks like in a print job. Page numbers 0 to 0 mean the whole document, 0 copies mean one.
namespace PrintNotSet {
inline constexpr uint16_t PaperSize = 0xFFFF;  // as the width or height of the paper: the printer's usual one
inline constexpr int32_t PaperSource = -1;     // as the tray: the printer's usual one
}  // namespace PrintNotSet

enum class MirrorPrint : uint16_t {  // Whether pages are printed as in a mirror.
  Off = 0,                           // as they are; 1 means the same
  Horizontal = 2,                    // left and right change places
  Vertical = 3,                      // top and bottom change places
  Both = 4,                          // as if turned by 180 degrees
};

enum class PageMarks : uint32_t {  // What is printed beside a page.
  None = 0,                        // nothing but the page
  Trim = 0x01,                     // where the sheet is cut
  Bleed = 0x02,                    // up to where it is printed beyond the cut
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
  All = 2,                              // those of the file and of the machine; the default
};

// How an ink covers others.
enum class InkType : uint8_t {
  Normal = 0,        // mixes with those beneath it
  Transparent = 1,   // lets those beneath it show through, such as varnish
  Opaque = 2,        // hides those beneath it, such as metallic inks
  OpaqueIgnore = 3,  // hides them, but is itself left out of account
};

// How a preview shows an ink.
enum class PreviewOption : uint8_t {
  Shown = 0,      // as it would be printed
  AsProcess = 1,  // shown through its CMYK equivalent
  Hidden = 2,     // as if there were none of it
};

// ---- Color ---------------------------------------------------------------------------------------------------------

// The color profiles that came with the library. 0 is none.
enum class ColorProfile : int32_t {
  LD50 = 1,   // Lab, with the white of daylight (D50)
  pXYZ = 2,   // XYZ, with the white of daylight (D50)
  fXYZ = 3,   // the same as pXYZ
  sRGB = 4,   // RGB of most screens and cameras; for page images in DeviceRGB
  aRGB = 5,   // RGB of old desktops, with a gamma of 1.8
  AS98 = 6,   // RGB with a wide gamut and a gamma of 2.2
  cmat = 7,   // RGB for proofs on a monitor, with a gamma of 1.8
  GG18 = 8,   // gray with a gamma of 1.8
  GG22 = 9,   // gray with a gamma of 2.2; for page images in DeviceGray
  DG10 = 10,  // gray ink whose dots grow by 10 % on paper
  DG15 = 11,  // gray ink whose dots grow by 15 % on paper
  DG20 = 12,  // gray ink whose dots grow by 20 % on paper
  DG25 = 13,  // gray ink whose dots grow by 25 % on paper
  DG30 = 14,  // gray ink whose dots grow by 30 % on paper
  mRGB = 15,  // RGB of the monitor: the same as sRGB
  sysR = 16,  // RGB of the system: the same as sRGB
  sysC = 17,  // CMYK of the system: the same as zqv9
  sysG = 18,  // gray of the system: the same as GG22
  sysI = 19,  // colors of what is read in: the same as sRGB
  sysO = 20,  // colors of what is printed: the same as zqv9
  sysP = 21,  // colors of proofs: the same as zqv9
  wRGB = 22,  // what RGB without a profile means now (Library.ChangeWorkingSpaceRGB)
  wCMY = 23,  // what CMYK without a profile means now (Library.ChangeWorkingSpaceCMYK)
  wGry = 24,  // what gray without a profile means now (Library.ChangeWorkingSpaceGray)
  zqv5 = 25,  // the same as zqv9
  zqv9 = 26,  // CMYK of offset presses; for page images in DeviceCMYK
};

enum class ColorFamily : int16_t {  // A color space of devices.
  DeviceGray = 0,
  DeviceRGB = 1,
  DeviceCMYK = 2,
};

enum class WorkingSpace : int32_t {  // What device colors are taken for.
  Rgb = 0,
  Cmyk = 1,
  Gray = 2,
};

// Four characters as a number, the first in the highest byte.
constexpr uint32_t FourCharacters(char const (&text)[5]) {
  return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 | uint32_t(uint8_t(text[2])) << 8 |
         uint8_t(text[3]);
}

// Color values of one byte per component, as BrioColorHFT::Convert takes them.
enum class ColorFormat : uint32_t {
  Gray = FourCharacters("g8k0"),  // in profiles "GRAY"
  Rgb = FourCharacters("rgb "),   // in profiles "RGB "
  Cmyk = FourCharacters("cmyw"),  // in profiles "CMYK"
  Lab = FourCharacters("lab "),   // in profiles "Lab "
};

// The engine's code for a color profile (BrioColorHFT::ProfileFromCode): the name's four characters. 0 for none.
constexpr uint32_t ProfileCode(ColorProfile profile) {
  constexpr char names[][5] = {"LD50", "pXYZ", "fXYZ", "sRGB", "aRGB", "AS98", "cmat", "GG18", "GG22",
                               "DG10", "DG15", "DG20", "DG25", "DG30", "mRGB", "sysR", "sysC", "sysG",
                               "sysI", "sysO", "sysP", "wRGB", "wCMY", "wGry", "zqv5", "zqv9"};
  auto index = static_cast<uint32_t>(profile) - 1;
  return index < sizeof names / sizeof *names ? FourCharacters(names[index]) : 0;
}

// Which objects a conversion rule is for.
enum class ObjectAttrs : uint32_t {
  None = 0,       // all objects
  Image = 0x1,    // pictures
  Text = 0x2,     // letters
  LineArt = 0x4,  // lines and areas
  Shading = 0x8,  // gradients
};

enum class ColorSpaceAttrs : uint32_t {  // Which color spaces a conversion rule is for.
  None = 0,                              // all color spaces
  Gray = 0x001,                          // with one component, for gray
  Rgb = 0x002,                           // with red, green and blue
  Cmyk = 0x004,                          // with the four process inks
  Lab = 0x008,                           // measured by how people see colors
  Device = 0x010,                        // without a profile
  Calibrated = 0x020,                    // with a profile or measured values (CalGray, CalRGB, Lab, ICCBased)
  Separation = 0x040,                    // with one ink of its own name
  DeviceN = 0x080,                       // with several inks of their own names
  Indexed = 0x100,                       // with a palette
};

enum class ConvertAction : int32_t {  // What happens to a color.
  Keep = 0,                           // it stays as it is
  Convert = 1,                        // it is converted to the profile; in rules for inks, to CMYK
  Decalibrate = 2,  // its numbers stay, and its profile goes; in rules for inks, the ink gets its other name
};

// ---- Page content ---------------------------------------------------------------------------------------------------

enum class PaintOp : uint32_t {  // How a path is painted.
  None = 0,                      // not at all, as for a clip
  Stroke = 0x1,                  // along its lines
  Fill = 0x2,                    // inside, overlaps included (non-zero winding)
  EvenOddFill = 0x4,             // inside, where every second overlap is a hole; wins over Fill
};

enum class LineCap : int32_t {  // How lines end.
  Butt = 0,                     // right at the end point
  Round = 1,                    // with half a circle around the end point
  Square = 2,                   // with half a square beyond the end point
};

enum class LineJoin : int32_t {  // How lines meet.
  Miter = 0,                     // with a corner, up to the miter limit
  Round = 1,                     // with a part of a circle
  Bevel = 2,                     // with the corner cut off
};

enum class TextRenderMode : int32_t {  // What is done with letters.
  Fill = 0,                            // they are filled, as usual
  Stroke = 1,                          // their outlines are drawn
  FillStroke = 2,                      // they are filled, and their outlines are drawn
  Invisible = 3,                       // nothing is seen; the text can be found and copied
  FillClip = 4,                        // they are filled, and clip what follows
  StrokeClip = 5,                      // their outlines are drawn, and they clip what follows
  FillStrokeClip = 6,                  // both, and they clip what follows
  Clip = 7,                            // they only clip what follows
};

// Which fields of a text state are set.
enum class TextStateMarks : uint32_t {
  None = 0,
  CharacterSpacing = 0x01,
  WordSpacing = 0x02,
  RenderMode = 0x04,
  FontSize = 0x08,
  HScale = 0x10,
  TextRise = 0x20,
};

// Which fields of a graphic state are set.
enum class GraphicStateMarks : uint32_t {
  None = 0,
  FillColor = 0x003,
  StrokeColor = 0x00C,
  Dash = 0x010,
  Width = 0x020,
  MiterLimit = 0x040,
  Flatness = 0x080,
  LineCap = 0x100,
  LineJoin = 0x200,
  RenderIntent = 0x400,
};

enum class CloneFlags : uint32_t {  // What a copy of an element takes along.
  None = 0,                         // its graphic state, and the clip that it shares
  NoGraphicState = 0x1,             // only itself: painted in black, without a clip
  CopyClipping = 0x2,               // a clip of its own, which can be changed alone
};

// The element of a `Content` after which another one goes. `Text.AddRun` and `Clip.AddElement` insert before the index.
namespace ContentPosition {
inline constexpr int32_t First = -1;         // before all others; `Text.AddRun` and `Clip.AddElement` refuse it
inline constexpr int32_t Last = 0x7FFFFFFE;  // behind all others; `Content.AddElement` refuses it: leave the index out
}  // namespace ContentPosition

// How colors mix with what is beneath them.
enum class BlendMode : int32_t {
  Compatible = 0,   // the same as Normal
  Normal = 1,       // the color covers what is beneath
  Multiply = 2,     // darker, as two slides over each other
  Screen = 3,       // lighter, as two slides from two projectors
  Difference = 4,   // the darker color is taken from the lighter one
  Darken = 5,       // the darker of both stays
  Lighten = 6,      // the lighter of both stays
  ColorDodge = 7,   // what is beneath gets brighter where the color is bright
  ColorBurn = 8,    // what is beneath gets darker where the color is dark
  Exclusion = 9,    // as Difference, with less contrast
  HardLight = 10,   // Multiply where the color is dark, Screen where it is light
  Overlay = 11,     // Multiply where the backdrop is dark, Screen where it is light
  SoftLight = 12,   // darker or lighter, as under a soft lamp
  Luminosity = 13,  // its brightness, with the hue and saturation beneath
  Hue = 14,         // its hue, with the saturation and brightness beneath
  Saturation = 15,  // its saturation, with the hue and brightness beneath
  Color = 16,       // its hue and saturation, with the brightness beneath
  Other = 17,       // a mode of which there is no name here; can only be read
};

// As PDF files spell them, by BlendMode.
inline constexpr std::string_view kBlendModeNames[] = {
    "Compatible", "Normal",    "Multiply", "Screen",    "Difference", "Darken", "Lighten",    "ColorDodge", "ColorBurn",
    "Exclusion",  "HardLight", "Overlay",  "SoftLight", "Luminosity", "Hue",    "Saturation", "Color"};

constexpr BlendMode BlendModeOf(std::string_view name) {
  int32_t mode = 0;
  while (mode < int32_t(BlendMode::Other) && kBlendModeNames[mode] != name) mode++;
  return BlendMode(mode);
}

enum class ElementType : int32_t {  // A kind of element.
  None = 0,                         // a null or stale handle
  Text = 1,
  Path = 2,
  Image = 3,
  Form = 4,
  PostScript = 5,
  Other = 6,
  Container = 12,
  Shading = 16,
  Group = 17,
  TextRun = 30,
};

// Each is followed by its coordinates.
enum class PathOperator : int32_t {
  MoveTo = 0,     // x y
  LineTo = 1,     // x y
  CurveTo = 2,    // x1 y1 x2 y2 x3 y3
  CurveToV = 3,   // x2 y2 x3 y3, from the current point
  CurveToY = 4,   // x1 y1 x3 y3, into the end point
  Rect = 5,       // x y width height
  ClosePath = 6,  // none
};

// ---- Fonts and words ------------------------------------------------------------------------------------------------

// Whether files get the font embedded. Fonts with codes of their own (of the type "Type0") always are, since nobody
// could read their text otherwise.
enum class FontCreateFlags : uint32_t {
  None = 0,            // the characters that are shown, but for the 14 standard fonts
  EmbedOnSave = 0x02,  // the characters that are shown, also of the 14 standard fonts
  DoNotEmbed = 0x04,   // files only name it, and may look different elsewhere
};

enum class WritingMode : uint16_t {  // The direction of lines of text.
  Horizontal = 0,                    // to the right
  Vertical = 1,                      // down
};

// What is known of the look of a font.
enum class FontFlags : uint32_t {
  None = 0,               // nothing special
  FixedPitch = 0x00001,   // all letters are equally wide
  Serif = 0x00002,        // letters have serifs
  Symbolic = 0x00004,     // it has signs other than Latin letters
  Script = 0x00008,       // letters look like handwriting
  Nonsymbolic = 0x00020,  // it has Latin letters
  Italic = 0x00040,       // letters lean
  AllCap = 0x10000,       // it has capitals only
  SmallCap = 0x20000,     // small letters look like small capitals
  ForceBold = 0x40000,    // bold letters stay bold at small sizes
};

enum class WordAttributes : uint32_t {  // What a word consists of, and what follows it.
  None = 0,                             // nothing of this
  Letters = 0x0001,                     // it has letters
  Capitals = 0x0002,                    // it has capital letters
  Digits = 0x0004,                      // it has digits
  Punctuation = 0x0008,                 // it has punctuation marks
  Hyphenated = 0x0010,                  // joined from two lines
  Rotated = 0x0020,                     // it does not run to the right
  Invisible = 0x0040,                   // nobody sees it, as the text of scans
  RightToLeft = 0x0080,                 // it is read from right to left
  SpaceAfter = 0x0800,                  // a blank follows
  LastOnLine = 0x8000,                  // the next word is on another line
};

// ---- Images ---------------------------------------------------------------------------------------------------------

// The format of a picture file.
enum class ImageType : int32_t {
  Unknown = 0,  // refused when saving
  TIFF = 1,     // any colors, several pictures in a file
  JPEG = 2,     // photographs, with some loss
  BMP = 3,      // uncompressed
  PNG = 4,      // any picture, without loss
  GIF = 5,      // up to 256 colors
};

// How the data of an image are compressed.
enum class ImageCompression : int32_t {
  Default = 0,  // what suits the format; for the optimizer, what the image has
  NONE = 1,     // not at all
  FLATE = 2,    // without loss, as in PNG files
  LZW = 3,      // without loss, larger than Flate
  CCITTG3 = 4,  // as early fax machines: black and white only
  CCITTG4 = 5,  // as later fax machines: black and white only, the smallest for scanned text
  DCT = 6,      // as in JPEG files, with some loss
  JPX = 7,      // as in JPEG 2000 files; for the optimizer only
};

// In which order the bytes of numbers lie in a TIFF file.
enum class TIFFByteOrder : int32_t {
  BigEndian = 0,     // the highest byte comes first
  LittleEndian = 1,  // the lowest byte comes first
  Machine = 2,       // as the processor has it
};

// ---- OCR ------------------------------------------------------------------------------------------------------------

// What text may be written in.
enum class OcrLanguage : int32_t {
  English = 0,             // needs the Debian package tesseract-ocr-eng
  French = 1,              // needs the Debian package tesseract-ocr-fra
  German = 2,              // needs the Debian package tesseract-ocr-deu
  Spanish = 3,             // needs the Debian package tesseract-ocr-spa
  Japanese = 4,            // needs the Debian package tesseract-ocr-jpn
  Korean = 5,              // needs the Debian package tesseract-ocr-kor
  ChineseTraditional = 6,  // needs the Debian package tesseract-ocr-chi-tra
  ChineseSimplified = 7,   // needs the Debian package tesseract-ocr-chi-sim
  Arabic = 8,              // needs the Debian package tesseract-ocr-ara
  Hebrew = 9,              // needs the Debian package tesseract-ocr-heb
  Thai = 10,               // needs the Debian package tesseract-ocr-tha
};

// What a picture shows, for those who look for text in it.
enum class PageSegmentation : int32_t {
  OrientationOnly = 0,             // nothing to read: no text is found
  AutomaticWithOrientation = 1,    // a page that may lie on any side
  LayoutOnly = 2,                  // nothing to read: no text is found
  VerticalBlock = 3,               // lines that run down
  SingleColumn = 4,                // one column of text, of several sizes
  Automatic = 5,                   // a page, the default
  SingleBlock = 6,                 // one block of text, of one size
  SingleLine = 7,                  // one line of text
  SingleWord = 8,                  // one word
  CircledWord = 9,                 // one word in a circle
  SingleCharacter = 10,            // one character
  SparseText = 11,                 // words here and there
  SparseTextWithOrientation = 12,  // words here and there, on any side
};

enum class OcrPerformance : int32_t {  // What counts when text is recognised.
  Default = 0,                         // as Balanced
  Accurate = 1,                        // few faults
  Balanced = 2,                        // between the two
  Fast = 3,                            // little time
};

// ---- Annotations ----------------------------------------------------------------------------------------------------

enum class AnnotationFlags : int32_t {  // How viewers treat an annotation.
  None = 0,                             // viewers show it, but do not print it
  Invisible = 0x001,                    // viewers that do not know its kind leave it out
  Hidden = 0x002,                       // neither shown nor printed
  Print = 0x004,                        // printed with the page
  NoZoom = 0x008,                       // as large at every zoom
  NoRotate = 0x010,                     // upright when the page is turned
  NoView = 0x020,                       // not shown, but perhaps printed
  ReadOnly = 0x040,                     // people cannot use it
  Locked = 0x080,                       // people cannot move or remove it
  ToggleNoView = 0x100,                 // NoView is reversed while it is pointed at
  LockedContents = 0x200,               // people cannot change its text
};

// Names of the annotations whose appearance is generated. Any other name is a plain annotation.
namespace AnnotationSubtype {
inline constexpr char Line[] = "Line";            // a line, perhaps with arrows
inline constexpr char FreeText[] = "FreeText";    // text on the page
inline constexpr char Square[] = "Square";        // a rectangle
inline constexpr char Circle[] = "Circle";        // an ellipse
inline constexpr char Link[] = "Link";            // leads to a place or does something
inline constexpr char Polygon[] = "Polygon";      // a closed shape of straight lines
inline constexpr char PolyLine[] = "PolyLine";    // several straight lines, end to end
inline constexpr char Ink[] = "Ink";              // lines drawn by hand
inline constexpr char Highlight[] = "Highlight";  // text marked as with a highlighter
inline constexpr char Underline[] = "Underline";  // underlined text
inline constexpr char Redact[] = "Redact";        // what is to be removed for good
}  // namespace AnnotationSubtype

// The index an annotation takes in its page's list. A negative one, or one past the end, is the last.
namespace AnnotationPosition {
inline constexpr int32_t Last = -2;  // over all others
}  // namespace AnnotationPosition

// How the border of an annotation is drawn. These are the names in PDF files.
namespace BorderStyle {
inline constexpr char Solid[] = "S";       // a solid line; the default
inline constexpr char Dashed[] = "D";      // a dashed line
inline constexpr char Bevelled[] = "B";    // as if raised from the page; drawn as a solid line
inline constexpr char Inset[] = "I";       // as if pressed into the page; drawn as a solid line
inline constexpr char Underlined[] = "U";  // a line at the bottom only; drawn as a solid line all around
}  // namespace BorderStyle

enum class LineEndingStyle : int32_t {  // What is drawn where a line ends.
  Square = 0,                           // a filled square
  Circle = 1,                           // a filled circle
  Diamond = 2,                          // a filled diamond
  OpenArrow = 3,                        // an arrow of two lines
  ClosedArrow = 4,                      // an arrow with a filled head
  Butt = 5,                             // a short line across
  ReverseOpenArrow = 6,                 // an arrow of two lines that points back
  ReverseClosedArrow = 7,               // an arrow with a filled head that points back
  Slash = 8,                            // a short line across that leans
  None = 9,                             // nothing
};

enum class LinkHighlightMode : int32_t {  // How a link looks while it is clicked.
  None = 0,                               // as before
  Invert = 1,                             // its colors are reversed
  Outline = 2,                            // its border is reversed
  Push = 3,                               // as if pressed into the page
};

enum class TextAlign : int16_t {  // Where lines of text stand.
  Left = 0,                       // they begin on the left
  Center = 1,                     // in the middle
  Right = 2,                      // they end on the right
};

// ---- Navigation -----------------------------------------------------------------------------------------------------

// How a destination fits its page into the window. These are the names in PDF files.
namespace FitType {
inline constexpr char XYZ[] = "XYZ";      // left and top at the corner of the window, with a zoom
inline constexpr char Fit[] = "Fit";      // the whole page
inline constexpr char FitH[] = "FitH";    // its width, from top on
inline constexpr char FitV[] = "FitV";    // its height, from left on
inline constexpr char FitR[] = "FitR";    // what lies between the four sides
inline constexpr char FitB[] = "FitB";    // all that is on the page
inline constexpr char FitBH[] = "FitBH";  // the width of that, from top on
inline constexpr char FitBV[] = "FitBV";  // the height of that, from left on
}  // namespace FitType

// Names of the actions that have a class of their own.
namespace ActionSubtype {
inline constexpr char GoTo[] = "GoTo";      // goes to a place in the document
inline constexpr char GoToR[] = "GoToR";    // goes to a place in another PDF file
inline constexpr char Launch[] = "Launch";  // opens a file of any kind
inline constexpr char URI[] = "URI";        // opens an address on the web
}  // namespace ActionSubtype

// How the title of a bookmark is set.
enum class BookmarkFlags : int32_t {
  None = 0,      // upright and thin
  ITALIC = 0x1,  // leaning letters
  BOLD = 0x2,    // thick letters
};

// How many levels a search goes down; 1 is the direct children.
namespace BookmarkDepth {
inline constexpr int32_t AllLevels = -1;  // however deep
}  // namespace BookmarkDepth

// How the pages of a range are numbered.
enum class PageLabelStyle : int32_t {
  Decimal = 0,       // 1, 2, 3
  UpperRoman = 1,    // I, II, III
  LowerRoman = 2,    // small: i, ii, iii
  UpperLetters = 3,  // A, B, C, and AA after Z
  LowerLetters = 4,  // small: a, b, c, and aa after z
  None = 5,          // without numbers: only by their prefix
};

// ---- Portfolios -----------------------------------------------------------------------------------------------------

// What a field of a portfolio shows: its own value, or a property of the file.
enum class CollectionSchemaFieldSubtype : int32_t {
  Text = 0,          // a text of its own
  Date = 1,          // a date of its own
  Number = 2,        // a number of its own
  FileName = 3,      // the name of the file
  Description = 4,   // the description of the file
  ModDate = 5,       // when the file was changed
  CreationDate = 6,  // when the file was made
  Size = 7,          // the bytes of the file
};

// How viewers show the files of a portfolio.
enum class CollectionView : uint16_t {
  Details = 0,  // a table with a line for each
  Tile = 1,     // small pictures
  Hidden = 2,   // not at all, at first
};

// How viewers divide their window between a portfolio and a file in it.
enum class CollectionSplit : uint16_t {
  Unchanged = 0,   // as it was
  Horizontal = 1,  // one above the other
  Vertical = 2,    // side by side
  None = 3,        // only one of them is seen
};

// ---- Optional content -----------------------------------------------------------------------------------------------

// Whether layers are shown at first that are in no list of a configuration.
enum class BaseState : uint8_t {
  On = 0,         // they are shown; the default
  Off = 1,        // they are hidden
  Unchanged = 2,  // they stay as they are
};

// Which of its layers must be shown for some content to appear.
enum class VisibilityPolicy : uint8_t {
  AllOn = 0,   // all of them
  AnyOn = 1,   // one or more
  AnyOff = 2,  // one or more must be hidden
  AllOff = 3,  // all must be hidden
};

// Whether what is shown follows the layers.
enum class DrawOptionalContent : uint8_t {
  AsContext = 0,  // each layer is shown or hidden by its own state; the default
  ShowAll = 1,    // all layers are shown
  ShowNone = 2,   // all layers are hidden
};

// ---- Services -------------------------------------------------------------------------------------------------------

enum class HorizAlign : int16_t {  // Where something stands across the page.
  Left = 0,                        // on the left
  Center = 1,                      // in the middle; the default
  Right = 2,                       // on the right
};

enum class VertAlign : int16_t {  // Where something stands up the page.
  Top = 0,                        // at the top
  Middle = 1,                     // in the middle; the default
  Bottom = 2,                     // at the bottom
};

enum class ColorCompressionScheme : int32_t {  // How colored pictures are compressed.
  JPEGCompression = 0,                         // small, with some loss
  ZIPCompression = 1,                          // without loss
  JPEG2000Compression = 2,                     // smaller than JPEG, and slower
};

enum class MonoCompressionScheme : int32_t {  // How black and white pictures are compressed.
  MonoCCITTGroup3Compression = 0,             // as early fax machines
  MonoCCITTGroup4Compression = 1,             // as later fax machines: the smallest for scanned text; the default
  MonoRunLengthCompression = 2,               // for large areas of one color
  MonoZIPCompression = 3,                     // for patterns that repeat
};

enum class ImageQuality : int32_t {  // How well pictures are kept.
  Minimum = 0,                       // the smallest data
  Low = 1,                           // losses are seen at once
  Medium = 2,                        // losses are seen at a second look
  High = 3,                          // losses are seen when they are enlarged; the default
  Maximum = 4,                       // losses are hardly seen
  JPEG2000Lossless = 5,              // without loss, by JPEG 2000 only
};

enum class OptimizerImageKind : int32_t {  // A kind of picture, with what new settings do to it.
  Color = 0,  // in color: more than 225 pixels per inch become 150, as JPEG of high quality
  Gray = 1,   // in gray: more than 225 pixels per inch become 150, as JPEG of high quality
  Mono = 2,   // in black and white: more than 450 pixels per inch become 300, as fax data
};

// What the optimizer does besides making pictures smaller.
enum class OptimizerOption : int32_t {
  DropUnusedObjects = 0,  // leaves out what no page uses; on at first
  MergeDuplicates = 1,    // writes equal objects once; on at first
  CompressStreams = 2,    // compresses data as well as can be; on at first
  ObjectStreams = 3,      // packs small objects together, as SaveFlags.Compressed; on at first
  SubsetFonts = 4,        // leaves out characters that no page shows; on at first
  Linearize = 5,          // orders the file so that its first page shows before the rest has arrived; off at first
  DropThumbnails = 6,     // leaves out small pictures of the pages; off at first
  DropMetadata = 7,       // leaves out title, author, dates and all else that the file says of itself; off at first
};

// ---- Engine only ----------------------------------------------------------------------------------------------------

enum class ObjectType : uint32_t {
  Null = 0,
  Integer = 1,
  Real = 2,
  Boolean = 3,
  Name = 4,
  String = 5,
  Dictionary = 6,
  Array = 7,
  Stream = 8,
};

enum class FileOpenMode : uint32_t {
  None = 0,  // as the file system allows
  Read = 0x1,
  Write = 0x2,
  Create = 0x4,  // the file, or empty it
};

enum class TextFormat : uint32_t {
  Utf16BigEndian = 0,
  Utf16Machine = 1,
  Utf8 = 2,
};

// What an index into a text counts.
enum class TextSelector : uint32_t {
  None = 0,
  Run = 0x01,
  Character = 0x02,
  InContentSpace = 0x04,  // added to a distance: not in the run's own space
  OwnSpace = 0x10,        // added to a box: without the run's matrix
};

enum class FontEncoding : int32_t {
  Other = -1,  // an encoding dictionary or a CMap
  MacRoman = 0,
  MacExpert = 1,
  WinAnsi = 2,
  Standard = 3,
  PDFDoc = 4,
};

enum class ImageAttributes : uint32_t {  // Properties of images.
  None = 0,
  XObject = 0x1,
  Mask = 0x2,
};

enum class FontMatch : uint32_t {
  ByName = 4,  // no substitute
};

// What went wrong: LibraryException.Code, for programs that react to it.
enum class EngineError : uint32_t {
  None = 0,  // only the message tells
  BadArgument = 2,
  BadIndex = 3,                  // no such position in a list
  NoObjectStore = 23,            // the object belongs to no store
  BadDestination = 46,           // fit type is none of the eight
  NoDocument = 68,               // the store belongs to no open document
  FontSubstituted = 0x2007001E,  // recorded, never raised
  CannotRead = 0x40000001,       // image data cannot be read
  CannotEmbed = 0x40000003,      // the font need not or may not be embedded
  NotPermitted = 0x40030028,     // the permissions forbid it
  FileNotFound = 0x40010001,
  FileNotReadable = 0x40010002,
  WriteFailed = 0x40010003,  // also past the 4 GB of a caller's stream
  NotPdf = 0x40010004,
  Damaged = 0x40010005,           // beyond repair, or repair not wanted
  XfaNotAccepted = 0x40010006,    // KXExtras::SetAcceptXFA is off
  UnknownSecurity = 0x40010007,   // not the Standard handler
  BadPage = 0x40010008,           // no such page
  BadObject = 0x40010009,         // wrong type, or gone
  Cancelled = 0x4001000A,         // a cancel procedure answered true
  MemoryLimit = 0x4001000B,       // the temporary store is full
  Unsupported = 0x4001000C,       // the engine cannot do it faithfully
  ResourcesMissing = 0x4001000D,  // a resource directory is missing at start-up
  PasswordNeeded = 0x4001000E,    // to open the document
  FullSaveNeeded = 0x4001000F,    // changes cannot be appended (DocumentFlags::RequiresFullSave)
  CharacterMissing = 0x40010010,  // the font cannot show a character; the text names it
  FileChanged = 0x40010011,       // since the document was opened or saved
  // Of the object model, which gives them besides its messages.
  FontMissing = 0x40010012,
  NoLibrary = 0x40010013,
  WrongThread = 0x40010014,
  WrongPassword = 0x40010015,
  NoPrintServer = 0x40010016,   // or it does not answer
  NoPrinter = 0x40010017,       // none of that name, or no default one
  PrinterRefuses = 0x40010018,  // it takes no jobs, or not this one
};

// Whether an error tells nothing of what a file holds: the same may work next time. Nobody takes it for damage.
constexpr bool IsPassing(EngineError code) {
  return code == EngineError::FileNotReadable || code == EngineError::FileChanged || code == EngineError::WriteFailed ||
         code == EngineError::MemoryLimit || code == EngineError::Cancelled;
}

// The engine's start also answers any EngineError.
enum class StartupStatus : int32_t {
  Started = 0,
  Failed = 1,
};

// What callers read after "Quillery Error: "; null for an unknown code.
constexpr char const* ErrorText(EngineError code) {
  switch (code) {
    case EngineError::None:
      return nullptr;
    case EngineError::BadArgument:
      return "a value is not accepted here";
    case EngineError::BadIndex:
      return "there is nothing at this position";
    case EngineError::NoObjectStore:
      return "the object belongs to no document";
    case EngineError::BadDestination:
      return "the destination has an unknown fit type";
    case EngineError::NoDocument:
      return "the document is not open";
    case EngineError::FontSubstituted:
      return "a font is missing and was replaced by another one";
    case EngineError::CannotRead:
      return "the image data cannot be read";
    case EngineError::CannotEmbed:
      return "the font cannot be embedded";
    case EngineError::NotPermitted:
      return "the document's permissions do not allow this";
    case EngineError::FileNotFound:
      return "the file does not exist";
    case EngineError::FileNotReadable:
      return "the file cannot be read";
    case EngineError::WriteFailed:
      return "writing to the file failed";
    case EngineError::FileChanged:
      return "the file is no longer the one that was opened";
    case EngineError::NotPdf:
      return "the file is not a PDF document";
    case EngineError::Damaged:
      return "the file is damaged";
    case EngineError::XfaNotAccepted:
      return "documents with XFA forms are not accepted";
    case EngineError::UnknownSecurity:
      return "the document is protected in an unknown way";
    case EngineError::BadPage:
      return "there is no such page";
    case EngineError::BadObject:
      return "the object is gone or of the wrong kind";
    case EngineError::Cancelled:
      return "the operation was cancelled";
    case EngineError::MemoryLimit:
      return "there is not enough memory";
    case EngineError::Unsupported:
      return "this is not supported";
    case EngineError::ResourcesMissing:
      return "a resource directory is missing";
    case EngineError::PasswordNeeded:
      return "the document needs a password";
    case EngineError::FullSaveNeeded:
      return "changes cannot be appended to this file; save the whole document";
    case EngineError::CharacterMissing:
      return "the font cannot show a character of the text";
    case EngineError::FontMissing:
      return "there is no font of this name";
    case EngineError::NoLibrary:
      return "the thread has no Library";
    case EngineError::WrongThread:
      return "the object belongs to another thread";
    case EngineError::WrongPassword:
      return "the password is wrong, or does not permit this";
    case EngineError::NoPrintServer:
      return "the print server does not answer";
    case EngineError::NoPrinter:
      return "there is no such printer";
    case EngineError::PrinterRefuses:
      return "the printer does not take the job";
  }
  return nullptr;
}

// ---- The enumerations whose values combine --------------------------------------------------------------------------

template <>
struct IsFlags<LogOutputFlags> : std::true_type {};
template <>
struct IsFlags<SaveFlags> : std::true_type {};
template <>
struct IsFlags<DocumentFlags> : std::true_type {};
template <>
struct IsFlags<InsertFlags> : std::true_type {};
template <>
struct IsFlags<EmbedFlags> : std::true_type {};
template <>
struct IsFlags<Permissions> : std::true_type {};
template <>
struct IsFlags<DrawFlags> : std::true_type {};
template <>
struct IsFlags<SmoothFlags> : std::true_type {};
template <>
struct IsFlags<RenderWarnings> : std::true_type {};
template <>
struct IsFlags<PageMarks> : std::true_type {};
template <>
struct IsFlags<ObjectAttrs> : std::true_type {};
template <>
struct IsFlags<ColorSpaceAttrs> : std::true_type {};
template <>
struct IsFlags<PaintOp> : std::true_type {};
template <>
struct IsFlags<TextStateMarks> : std::true_type {};
template <>
struct IsFlags<GraphicStateMarks> : std::true_type {};
template <>
struct IsFlags<CloneFlags> : std::true_type {};
template <>
struct IsFlags<FontCreateFlags> : std::true_type {};
template <>
struct IsFlags<FontFlags> : std::true_type {};
template <>
struct IsFlags<WordAttributes> : std::true_type {};
template <>
struct IsFlags<AnnotationFlags> : std::true_type {};
template <>
struct IsFlags<BookmarkFlags> : std::true_type {};
template <>
struct IsFlags<FileOpenMode> : std::true_type {};
template <>
struct IsFlags<TextSelector> : std::true_type {};
template <>
struct IsFlags<ImageAttributes> : std::true_type {};
template <>
struct IsFlags<SmoothSwitches> : std::true_type {};
