/*
 * Collects pages in a temporary file and then writes a whole PostScript file around them. The
 * pages wait because what stands before them, such as their count, the largest sheet, and the
 * shared fonts and data, is complete only after the last one. For each page Fonts() comes first
 * and then Add(), which writes the fonts that belong to this page alone and forgets them.
 * WriteTo() comes after all pages.
 */
#include "engine/postscript/program_file.h"

#include <algorithm>
#include <cmath>

#include "engine/base/text.h"
#include "engine/postscript/page_program.h"
#include "engine/postscript/program_text.h"

namespace {

void AddBox(ProgramText& text, char const* comment, Sheet const& sheet) {
  // Rounded up, so that no edge is lost: 595.28 by 841.89 gives 596 by 842.
  text.Add(comment).Add(" 0 0 ").Number(std::ceil(sheet.width)).Number(std::ceil(sheet.height)).Add("\n");
}

void AddText(ProgramText& text, char const* comment, std::string const& value) {
  constexpr size_t kLongest = 60;  // a line has 255 bytes at most
  if (!value.empty()) text.Add(comment).String(CutUtf8(value, kLongest), true).Add("\n");
}

// Paper leaves the device alone when both sides differ by less than a point, and Tray does so when
// the number is the one chosen last. Usual keeps the position from before the first choice, for
// tray 0. An error in the program of a tray is passed over, and the page still prints.
constexpr char kDeviceProcedures[] =
    "/Paper{currentpagedevice/PageSize get aload pop 2 index sub abs 1 lt exch 3 index sub abs 1 lt and{pop pop}"
    "{2 array astore<</PageSize 3 -1 roll>>setpagedevice}ifelse}b\n"
    "/Now{currentpagedevice exch 2 copy known{get}{pop pop null}ifelse}b/Chosen null def\n"
    "/Tray{dup Chosen eq{pop pop}{Chosen null eq{/Usual/MediaPosition Now def}if/Chosen exch def"
    "/ManualFeed Now true eq{<</ManualFeed false>>setpagedevice}if mark exch stopped cleartomark}ifelse}b\n";

// Spoolers that put several pages on a sheet leave such things out.
std::string Feature(char const* name, std::string const& program) {
  return std::string("%%BeginFeature: *") + name + "\n" + program + "\n%%EndFeature\n";
}

}  // namespace

std::string ProgramFile::Paper(Sheet const& sheet) {
  return Feature("PageSize", ProgramText().Number(sheet.width).Number(sheet.height).Add("Paper").Take());
}

std::string ProgramFile::Tray(int32_t number, std::string const& choice) {
  // Trays count from 1 but MediaPosition from 0: tray 2 is position 1.
  std::string const position = number ? std::to_string(number - 1) : "Usual";
  // The line break keeps a comment at the end of the choice from swallowing the brace that
  // follows.
  std::string const program = choice.empty() ? "<</MediaPosition " + position + ">>setpagedevice" : choice + "\n";
  return Feature("InputSlot", "{" + program + "}" + std::to_string(number) + " Tray");
}

GlyphFonts& ProgramFile::Fonts() {
  // Printers have memory for so many glyphs, about, that stay there.
  constexpr size_t kMostShared = 20000;
  if (own_) return *own_;
  // Once the shared fonts are full, each page gets its own. Until Add() drops them, further calls
  // give the same ones.
  if (settings_.sharesFonts && shared_.Size() < kMostShared) return shared_;
  own_ = std::make_unique<GlyphFonts>("P", settings_.fonts);
  return *own_;
}

SharedData* ProgramFile::Data() {
  return settings_.sharesData && settings_.fonts.dialect.level >= 3 ? &data_ : nullptr;
}

void ProgramFile::Write(std::string const& text) {
  if (!pages_) pages_ = MakeTemporaryFile();
  pages_->Write(size_, text.data(), text.size());
  size_ += text.size();
}

void ProgramFile::Add(Page const& page) {
  count_++;
  largest_.width = std::max(largest_.width, page.sheet.width);
  largest_.height = std::max(largest_.height, page.sheet.height);
  ProgramText text;
  text.Add("%%Page: ").Number(page.number).Number(count_).Add("\n");
  AddBox(text, "%%PageBoundingBox:", page.sheet);
  AddText(text, "%%PlateColor: ", page.ink);
  // The device's setup stands before the save, or the restore after the page would undo it, and
  // with it the tray that Tray remembers. The page's own fonts come after the save, so that the
  // restore frees their memory.
  text.Add("%%BeginPageSetup\n").Add(page.device).Add("/PageState save def\n%%EndPageSetup\n");
  if (own_) text.Add(own_->Program());
  own_.reset();
  Write(text.Text());
  Write(page.program);
  Write("PageState restore showpage\n%%PageTrailer\n");
}

void ProgramFile::WriteTo(Writer& target) const {
  ProgramText text;
  Dialect const& dialect = settings_.fonts.dialect;
  text.Add(settings_.isEps ? "%!PS-Adobe-3.0 EPSF-3.0\n" : "%!PS-Adobe-3.0\n");
  AddBox(text, "%%BoundingBox:", largest_);
  AddText(text, "%%Title: ", settings_.title);
  text.Add("%%LanguageLevel: ").Number(dialect.level).Add("\n%%Pages: ").Number(count_);
  text.Add("\n%%DocumentData: ").Add(dialect.isBinary ? "Binary" : "Clean7Bit");
  text.Add("\n%%EndComments\n%%BeginProlog\n/PageProgram 100 dict def PageProgram begin\n");
  text.Add(ProgramPrologue(dialect))
      .Add(kDeviceProcedures)
      .Add("end\n%%EndProlog\n%%BeginSetup\n")
      .Add(settings_.setup);
  // The setup above ran outside this dictionary. From here on it stays open for all pages, until
  // the "end" in the trailer.
  text.Add("PageProgram begin\n").Add(shared_.Program()).Add(data_.Program(dialect)).Add("%%EndSetup\n");
  target.Write(text.Text());
  std::string piece(1 << 16, '\0');
  // Without pages size_ is 0, and the file, which is null then, is not touched. 100000 bytes take
  // two reads, of 65536 and 34464.
  for (uint64_t place = 0; place < size_; place += piece.size()) {
    target.Write(std::string_view(piece).substr(0, pages_->Read(place, piece.data(), piece.size())));
  }
  target.Write("%%Trailer\nend\n%%EOF\n");
}
