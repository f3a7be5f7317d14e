// The steps that make a document follow a standard. Each changes the document as far as it must, and throws
// CannotComply where something would be lost that nobody has allowed to go.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/color/icc.h"
#include "engine/content/sink.h"
#include "engine/fonts/font.h"
#include "engine/standards/standards.h"

struct CannotComply {
  std::string reason;
};

// Forms, tiles and glyphs have resources of their own then, those of each page that shows them.
void ConformResources(Document& document);
bool HasBorrowedResources(Document& document);  // content that paints with what only its page has
// The same for what callers have put into these pages of a finished copy, where it has none at all.
void CompleteResources(Document& document, std::vector<QorObj> const& pages);

// Actions, scripts, forms of other kinds, attachments, layers; what the catalog, pages and fields say.
void ConformStructure(Document& document, Standard standard, ConversionOptions const& options);
void ConformAttachments(Document& document, Standard standard);  // also when callers add some to a finished copy

// Where pages for print are cut: for those that callers add to a finished copy.
void CompleteBoxes(Document& document, std::vector<QorObj> const& pages);

// Names of layers, and lists that have all of them: for callers' new ones in a finished copy.
void CompleteLayers(Document& document);

// The names of what check boxes and radio buttons can be, where they are longer than names may be.
void ConformStateNames(Document& document);

// Names of places to go to that are longer than names may be become texts, which links can use as well.
void ConformDestinationNames(Document& document);

// Draws annotations that the standard forbids into their pages.
void ConformAnnotations(Document& document, Standard standard);
void CompleteAnnotations(Document& document);  // callers' new ones in a finished copy
void GiveNewNotesLooks();                      // from now on, to those that callers put into archives without any

// Makes documents opaque for standards without transparency.
void RemoveTransparency(Document& document, Standard standard, ConversionOptions const& options);
void DropIdleTransparency(Document& document, std::vector<QorObj> const& pages);  // of opaque pages in a finished copy

// Numbers that are too large, and names in encodings of their own.
void ConformValues(Document& document, Standard standard);
void CompleteValues(Document& document, Standard standard);  // for callers' new ones in a finished copy

// Unknown operators, operands that are misspelled, pictures that must say less when they stand in the content.
void ConformContent(Document& document, Standard standard);
// The same for those of these pages that have come into a finished copy.
void CompleteContent(Document& document, std::vector<QorObj> pages, Standard standard);

// Content that saves more graphics states within each other than all readers can.
void ConformSavedStates(Document& document);

// How streams are packed, and what pictures, forms and graphics states say besides what they show.
void ConformStreams(Document& document, Standard standard);
void ConformStates(Document& document, std::vector<QorObj> const& pages);  // the graphics states alone
// For callers' new ones in a finished copy, such as pictures of TIFF files.
void CompleteStreams(Document& document, Standard standard);
bool HasFineSamples(QorObj stream);  // a picture of 16 bits, which old standards do not know

// Spot colors that are mixed with others, or that look different in several places.
void ConformInks(Document& document, Standard standard);
void CompleteInks(Document& document, Standard standard);  // for callers' new ones in a finished copy

// Changes the profiles of pictures and other content; color spaces without a meaning go.
void ConformProfiles(Document& document, Standard standard);
void CompleteProfiles(Document& document, Standard standard);  // for callers' new pictures in a finished copy

// Lists of the glyphs in a font's program, which are often wrong, and which only old standards need.
void DropGlyphLists(QorObj descriptor);
void ConformFonts(Document& document, Standard standard, ConversionOptions const& options);
void CompleteFonts(Document& document, Standard standard);  // callers' new ones in a finished copy
std::vector<QorObj> NewFonts(Document& document);           // which these are
// Those of these fonts that are not embedded. Answers whether there were any.
bool EmbedMissingFonts(Document& document, std::vector<QorObj> fonts);
// Those that are embedded, but not as the standard wants it. Answers whether there were any.
bool RenewFonts(Document& document, std::vector<QorObj> const& fonts, Standard standard);
// By a list of them, or by codes or names that all readers know.
bool TellsCharacters(QorObj font, std::vector<FontCode> const& codes);
// What some programs say of codes that mean no character.
constexpr std::u16string_view kNoCharacters(u"\0\uFEFF\uFFFE", 3);

// Changes the glyphs that a Type 3 font shows.
void ConformGlyphs(QorObj font, std::vector<FontCode> const& codes);

// What the document's colors are on its output, and what those are that it does not define.
void ConformColors(Document& document, Standard standard, ConversionOptions const& options);

// Gives the colors of new content a meaning that the output does not define: those of letters and notes in RGB where it
// is for paper, and in archives those of logos in inks elsewhere.
void DefineNewColors(Document& document, std::vector<QorObj> const& pages, Standard standard);
// The same for colors of so many components in looks that come with a save.
void DefineColorsOfLooks(Document& document, std::vector<QorObj> const& looks, int32_t components);

// The information and the XMP packet, which names the standard if the document follows it.
void ConformMetadata(Document& document, Standard standard);
void RemoveLabel(Document& document);

// That people can read it who don't see it: PDF/UA, and level "a" of PDF/A.
bool IsNamedAccessible(Document& document);
bool IsNamedPdfUa(Document& document);
bool HasLostTitle(Document& document);  // which PDF/X asks for
bool HasXmpTitle(Document& document);   // which PDF/UA asks for, and which may be the only one
void RemoveAccessibleLabel(Document& document);
int CountUntold(Document& document, QorObj page);  // things on it that have no tag and are no artifacts
bool HasKnownType(Document& document, QorObj tag);
bool LacksText(Document& document, QorObj tag);             // as figures need one
int CountSkippedHeadings(Document& document);               // those more than one level below the last one
std::optional<Standard> NamedStandard(Document& document);  // nothing: none, or one that nobody here knows

// The object, and the direct ones that lie in it: dictionaries, streams and arrays.
void ForEachContainer(QorObj object, std::function<void(QorObj)> const& procedure);

// The same for all that a saved file would have. Answers how many indirect objects these are.
size_t ForEachSaved(Document& document, std::function<void(QorObj)> const& procedure);

// The action under a key, with all that follow it, unless the standard allows them.
void ConformAction(QorObj owner, Atom key, Standard standard);
bool IsForbiddenAction(QorObj object, Standard standard);

// Visits the resources of the pages and of all content that they use. What had none of its own, since nothing paints
// with it, has some from then on.
void ForEachResources(Document& document, std::function<void(QorObj resources)> const& procedure);

bool IsOutputProfile(IccProfile const& profile, Standard standard);
Profile ChosenProfile(Standard standard, ConversionOptions const& options);  // null: none; raises BadArgument

// Whether viewers show an archive in the colors of screens, rather than as a press would print it.
bool IsForScreens(Document& document, Standard standard, ConversionOptions const& options);

std::vector<QorObj> FontsOf(Document& document);

std::string FaultOfAnnotation(QorObj annotation, Standard standard);  // empty for a good one

// What still breaks the rules; empty when nothing does. The second does not look at pages.
std::vector<std::string> FindFaults(Document& document, Standard standard);
std::vector<std::string> FindFaults(Document& document, std::vector<QorObj> const& objects, Standard standard);

bool IsSheet(Box const& box);  // neither too small nor too large for a page

constexpr size_t kLongestName = 127, kLongestOldArray = 8191;
inline size_t LongestString(Standard standard) { return standard.IsOld() ? 65535 : 32767; }
inline bool AreUsualBits(int32_t bits) { return bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 16; }

// Takes texts out of an information dictionary that are longer than any may be.
void DropLongTexts(QorObj information, Standard standard);

// Whether a hexadecimal string has an odd number of digits. A 0 is missing then, which judges take for a fault.
bool LacksDigit(std::string_view spelling);

bool IsOddReal(double number, Standard standard);
// Spells a number as the standard allows. What has to be rounded for that stays as it is unless it may be.
std::string SpellNumber(double number, Standard standard, bool mayRound);

// Counts the graphics states that one content has saved at a time.
class SavedStates {
 public:
  static constexpr int kMost = 28;

  void Take(Operator const& op);  // of all contents, one after the other
  int most = 0;

 private:
  size_t place_ = 0;
  int now_ = 0;
};

bool IsOdd(syntax::Token const& operand, Standard standard);  // it must not be spelled so
std::string FaultOf(InlineImage const& image);                // empty for a good one

// ---- For several steps ----------------------------------------------------------------------------------------------

// Puts a value into a dictionary or array, by the key that EnumerateEntries tells.
inline void Put(QorObj container, QorObj key, QorObj value) {
  IsArray(container) ? PutItem(container, GetInteger(key), value) : PutEntry(container, GetName(key), value);
}

inline bool IsOneOf(Atom name, std::initializer_list<std::string_view> names) {
  std::string_view const text = AtomText(name);
  for (std::string_view const one : names) {
    if (text == one) return true;
  }
  return false;
}

inline bool IsRenderIntent(Atom name) {
  return IsOneOf(name, {"Perceptual", "RelativeColorimetric", "Saturation", "AbsoluteColorimetric"});
}

inline bool IsAllowedFilter(Atom name) {
  return IsOneOf(name, {"FlateDecode", "ASCIIHexDecode", "ASCII85Decode", "RunLengthDecode", "CCITTFaxDecode",
                        "DCTDecode", "JPXDecode", "JBIG2Decode"});
}
