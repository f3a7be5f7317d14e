// Runs content and tells a sink what it paints.
//
//   TextCollector collector;
//   Interpreter(document, collector).RunPage(page);
//
// Content streams of pages, forms, tiling patterns, Type 3 glyphs and appearances are all the same to it. What is wrong
// in them is taken as the well-known readers take it, and recorded with the document; nothing raises but Cancelled,
// MemoryLimit and what a sink throws.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "engine/content/sink.h"
#include "engine/document/document.h"

// Content in one piece, with what its names mean.
struct ContentSource {
  std::string text;  // decoded
  QorObj resources;  // null: those of the content around it
  QorObj owner;      // the page or form, as which it counts when it draws itself
  static ContentSource OfPage(Document& document, QorObj page);  // all its streams
  static ContentSource OfStream(QorObj stream);                  // a form, pattern or glyph
};

class Interpreter {
 public:
  Interpreter(Document& document, Sink& sink);

  CoreOCContext layers;               // what is shown; null: the document's own state
  std::function<bool()> isCancelled;  // asked now and then

  void RunPage(QorObj page);  // in the page's own space, before its rotation

  // Whatever the state says holds for the content: its matrix, clip and colours. The outermost content's resources
  // serve where the source has none.
  void Run(ContentSource const& source, GraphicState const& state);

  // A form as "Do" places it: with its matrix, clipped to its box. For sinks that skipped it, for appearances, and for
  // the groups of soft masks.
  void RunForm(QorObj stream, GraphicState const& state);

  static GraphicState InitialState(Matrix const& matrix = {});

 private:
  struct Run;
  Document& document_;
  Sink& sink_;
};
