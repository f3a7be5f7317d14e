// Documents: how they are opened, saved and put together.
#pragma once

#include <cstdint>

#include "engine/api/flags.h"

// How a document is saved. Without Compressed and Uncompressed, objects are stored as in the file that it came from.
enum class SaveFlags : uint32_t {
  None = 0,                 // appends the changes to the document's own file, so that signatures stay valid
  Full = 0x00000001,        // writes a complete new file, which breaks signatures
  Copy = 0x00000002,        // the document goes on reading from the file that it came from
  Linearized = 0x00000004,  // orders the file so that its first page shows before the rest has arrived; needs Full
  SkipFontPreparation = 0x00000200,  // fonts that were used since the last save are not brought up to date
  CloseAfterSave = 0x00004000,       // the document is closed afterwards; only so can streams get appended changes
  KeepDates = 0x00008000,            // leaves the date of the last change as it is
  Compressed = 0x00010000,           // packs small objects together (object streams): smaller files, from PDF 1.5 on
  Uncompressed = 0x00020000,         // writes each object by itself, as old programs need it; wins over Compressed
};

enum class DocumentFlags : uint32_t {  // What is known of a document.
  None = 0,                            // nothing of this
  NeedsSave = 0x0001,                  // something changed since the last save
  RequiresFullSave = 0x0002,           // appending is impossible: opened repaired, security changed, or no file yet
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

enum class OpenFlag : int32_t {  // What happens to a damaged file when it is opened.
  Strict = 0,                    // it is refused
  Repair = 1,                    // it is repaired, as always without a password
};

// Places of pages that have no number: after which page another one goes, or how far a range reaches.
namespace PagePosition {
inline constexpr int32_t BeforeFirst = -1;    // the new page becomes the first
inline constexpr int32_t Last = -2;           // the new page becomes the last
inline constexpr int32_t All = -3;            // as a number of pages: all up to the last one
inline constexpr int32_t ToEnd = 0x7FFFFFFF;  // as the end of a range: the last page of the document
}  // namespace PagePosition

// Which pages of a range are meant.
enum class PageSpec : int32_t {
  AllPages = -3,   // every page of the range; the default
  OddPages = -4,   // the first, third, fifth … page of the document
  EvenPages = -5,  // the second, fourth, sixth … page of the document
};

// What comes along with copied pages.
enum class InsertFlags : uint16_t {
  None = 0,                  // annotations and form fields, but no bookmarks
  WithBookmarks = 0x1,       // the bookmarks that lead to these pages, too
  WithoutAnnotations = 0x2,  // no annotations and form fields
};

// What viewers show beside the pages when they open a document.
enum class PageMode : int16_t {
  UseNone = 0,         // nothing but the pages; also when the file does not say
  UseOutlines = 1,     // the bookmarks
  UseThumbs = 2,       // small images of the pages
  FullScreen = 3,      // nothing, not even a menu
  UseOC = 4,           // the layers
  UseAttachments = 5,  // the attached files
};

// The severity of what an operation reports.
enum class ReportKind : int16_t {
  Note = 0,     // nothing is wrong
  Warning = 1,  // the result may not look as it was meant to
  Error = 2,    // something could not be done
};

template <>
struct IsFlags<SaveFlags> : std::true_type {};
template <>
struct IsFlags<DocumentFlags> : std::true_type {};
template <>
struct IsFlags<InsertFlags> : std::true_type {};
