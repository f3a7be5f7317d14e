// A PostScript file that is put together page by page.
//
//   ProgramFile file({{{3}}});
//   file.Add({number, sheet, "", PageProgram(…, file.Fonts(), …)});
//   file.WriteTo(out);
#pragma once

#include <memory>
#include <string>

#include "engine/base/file.h"
#include "engine/base/stream.h"
#include "engine/postscript/glyph_fonts.h"
#include "engine/postscript/program_data.h"
#include "engine/postscript/sheet.h"

class ProgramFile {
 public:
  struct Settings {
    GlyphFonts::Settings fonts;  // with the dialect of all
    bool isEps = false;
    bool sharesFonts = true;  // defines them before all pages, and not on each
    std::string title = {};   // UTF-8
    std::string setup = {};   // of the device, for all pages
    bool sharesData = false;  // what occurs several times, such as pictures, stays in the printer; at level 3 only
  };
  explicit ProgramFile(Settings settings) : settings_(std::move(settings)), shared_("F", settings_.fonts) {}

  GlyphFonts& Fonts();  // for the next page
  SharedData* Data();   // for all pages; null when they share none

  struct Page {
    int32_t number;  // in the document, from 1
    std::string ink = {};
    Sheet sheet;
    std::string device = {};  // its setup for this page, such as Paper() and Tray()
    std::string program;
  };
  void Add(Page const& page);

  // Chooses the paper in the setup of a page. A device that is asked for anything begins a new sheet: it is asked only
  // where it has to change.
  static std::string Paper(Sheet const& sheet);
  // The tray is counted from 1; 0 is the one that the device has used so far. `choice` is the program that chooses it;
  // empty for devices that count as usual.
  static std::string Tray(int32_t number, std::string const& choice = {});

  void WriteTo(Writer& target) const;

 private:
  void Write(std::string const& text);

  Settings const settings_;
  GlyphFonts shared_;
  SharedData data_;
  std::unique_ptr<GlyphFonts> own_;  // of the next page alone
  std::unique_ptr<File> pages_;      // as they will stand in the file
  uint64_t size_ = 0;
  int32_t count_ = 0;
  Sheet largest_;  // as wide and as high as any
};
