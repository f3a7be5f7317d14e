// What works on whole documents: archives, flattening, watermarks, smaller copies.
#pragma once

#include <cstdint>

#include "engine/api/flags.h"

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
  WholeFonts = 0x00001,             // all characters of fonts that are not embedded yet, also those that nothing shows
  SkipStandard14 = 0x00002,         // leave the 14 standard fonts out
  PerFont = 0x10000,                // the given fonts one by one; other flags do not count, and no procedure is called
};

enum class TransparencyScope : uint16_t {  // Where transparency is looked for.
  ContentOnly = 0,
  WithAnnotations = 1,
};

// Belongs to the name "Flattening". The engine reports it less kFlattenStageBase.
inline constexpr int32_t kFlattenStageBase = 100;

// How far the flattening of transparency has come.
enum class FlattenStage : int32_t {
  Begin = 100,   // nothing has been done yet
  Search = 101,  // looking for what is transparent
  Page = 102,    // a page is being rewritten
  End = 107,     // all pages are done
};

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

enum class ColorCompressionScheme : int32_t {  // How colored images are compressed.
  JPEGCompression = 0,                         // small, with some loss
  ZIPCompression = 1,                          // without loss
  JPEG2000Compression = 2,                     // smaller than JPEG, and slower
};

enum class MonoCompressionScheme : int32_t {  // How black and white images are compressed.
  MonoCCITTGroup3Compression = 0,             // like early fax machines
  MonoCCITTGroup4Compression = 1,             // like later fax machines: the smallest for scanned text; the default
  MonoRunLengthCompression = 2,               // for large areas of one color
  MonoZIPCompression = 3,                     // for patterns that repeat
};

enum class ImageQuality : int32_t {  // How well images are kept.
  Minimum = 0,                       // the smallest data
  Low = 1,                           // losses are seen at once
  Medium = 2,                        // losses are seen at a second look
  High = 3,                          // losses are seen when they are enlarged; the default
  Maximum = 4,                       // losses are hardly seen
  JPEG2000Lossless = 5,              // without loss, by JPEG 2000 only
};

enum class OptimizerImageKind : int32_t {  // A kind of image, with what new settings do to it.
  Color = 0,  // in color: more than 225 pixels per inch become 150, as JPEG of high quality
  Gray = 1,   // in gray: more than 225 pixels per inch become 150, as JPEG of high quality
  Mono = 2,   // in black and white: more than 450 pixels per inch become 300, as fax data
};

// What the optimizer does besides making images smaller.
enum class OptimizerOption : int32_t {
  DropUnusedObjects = 0,  // leaves out what no page uses; on at first
  MergeDuplicates = 1,    // writes equal objects once; on at first
  CompressStreams = 2,    // compresses data as well as can be; on at first
  ObjectStreams = 3,      // packs small objects together, as SaveFlags.Compressed; on at first
  SubsetFonts = 4,        // leaves out characters that no page shows; on at first
  Linearize = 5,          // orders the file so that its first page shows before the rest has arrived; off at first
  DropThumbnails = 6,     // leaves out small images of the pages; off at first
  DropMetadata = 7,       // leaves out title, author and dates, of its pictures and parts, too; off at first
};

template <>
struct IsFlags<EmbedFlags> : std::true_type {};
