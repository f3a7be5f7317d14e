// A page of a made file, as the fuzzers try it.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/switches.h"
#include "engine/base/thread.h"
#include "engine/color/profiles.h"
#include "engine/document/pages.h"
#include "engine/postscript/plates.h"
#include "engine/printing/printed_pages.h"
#include "engine/render/page_drawing.h"
#include "engine/words/words.h"

inline void StartEngine() {
  if (IsThreadStarted()) return;
  std::string const resources = RESOURCES_DIR;
  StartThread({{resources + "/Font"}, resources + "/CMap", resources + "/Unicode", {resources + "/Color/Profiles"}});
}

// Whatever the action meets leaves the engine as it was.
template <class Action>
void TryPage(std::string const& text, Action action) {
  CoreFileBody file{std::make_unique<File>(MemoryFileSystem(), nullptr, FileOpenMode::Create)};
  file.file->Write(0, text.data(), text.size());
  DocumentFile source;
  source.callers = &file;
  IgnoreFailure([&] {
    Document& document = Document::Open(source, Damage::Repair);
    IgnoreFailure([&] { action(document, document.Part<Pages>().At(0)); });
    document.Release();
  });
}

// In colors and in inks.
inline void TryDrawing(std::string const& text) {
  for (PageBitmap::Format const format : {PageBitmap::Rgb, PageBitmap::Inks}) {
    TryPage(text, [format](Document& document, QorObj page) {
      constexpr int kSide = 50;
      PageDrawing drawing;
      drawing.bitmap = {format, kSide, kSide, 0, nullptr, {}};
      if (format == PageBitmap::Inks) drawing.bitmap.inks = {MakeAtom("Gold"), MakeAtom("Black")};
      drawing.bitmap.rowBytes = size_t{kSide} * drawing.bitmap.Channels();
      std::vector<uint8_t> pixels(drawing.bitmap.rowBytes * kSide);
      drawing.bitmap.pixels = pixels.data();
      drawing.matrix = {.5, 0, 0, -.5, 0, kSide};
      DrawPage(document, page, drawing);
    });
  }
}

inline void TryWords(std::string const& text) {
  TryPage(text, [](Document& document, QorObj page) {
    WordOptions options;
    for (bool const isUsual : {true, false}) {
      if (!isUsual) options.preserveSpaces = options.preciseQuad = options.noLigatureExp = options.unknownToStdEnc = 1;
      PageWords const found = FindWords(document, page, options);
      for (Word const& word : found.words) {
        found.AttributesOf(word);
        found.QuadsOf(word);
        found.StylesOf(word);
      }
    }
  });
}

// At both levels of the language, once with what overprinting makes of it, and one ink after the other.
inline void TryPrinting(std::string const& text) {
  for (int const level : {2, 3}) {
    TryPage(text, [level](Document& document, QorObj) {
      PrintedPages pages(document, {});
      PrintedPage const page = pages.At(0, {0, 0, 100, 100}, {120, 120, Matrix::Move(10, 10)});
      PageProgramOptions options;
      options.dialect.level = level;
      options.overprint = level < 3 ? Overprint::Printed : Overprint::Shown;
      options.pictureResolution = options.gradientResolution = 36;
      options.appearances = page.appearances;
      GlyphFonts fonts("F",
                       {options.dialect, level < 3 ? GlyphFonts::TrueType::Type42 : GlyphFonts::TrueType::CidType2});
      auto const write = [&] { PageProgram(page.document, page.object, page.box, fonts, options); };
      write();
      for (Plate const& plate : PlatesOf(page.document, page.object, WorkingProfile(WorkingSpace::Cmyk))) {
        options.colors = plate.colors;
        write();
      }
      fonts.Program();
    });
  }
}
