// Runs content and tells a sink what it paints.
//
//   Images images;
//   Interpreter(document, images).RunPage(page);
//
// Content streams of pages, forms, tiling patterns, Type 3 glyphs and appearances are all the same to it. What is wrong
// in them is taken as most readers take it, and recorded as damage. Nothing raises but Cancelled, MemoryLimit, what a
// sink throws, and damage in a document that was opened to refuse any.
//
// Content lies within other content only so deep, whoever runs it: 60 levels, of which a tile, glyph or mask counts as
// three. A stack of 256 kB bears that, so sinks should keep little on it while they run what lies within.
#pragma once

#include <memory>
#include <string>

#include "engine/content/content_source.h"
#include "engine/content/inner_content.h"
#include "engine/document/document.h"

class Nesting;

class Interpreter {
 public:
  Interpreter(Document& document, Sink& sink);
  // Makes an interpreter for what another sink takes of the content that `around` is running.
  Interpreter(Interpreter const& around, Sink& sink);

  CoreOCContext layers = {};  // what is shown; null: the document's own state

  static GraphicState InitialState(Matrix const& matrix = {});

  // Runs a page in its own space, before its rotation, and not clipped to any of its boxes.
  void RunPage(QorObj page);
  Nested Run(ContentSource const& source, GraphicState const& state);

  // Runs a form as "Do" places it: with its matrix, clipped to its box.
  Nested RunForm(QorObj stream, GraphicState const& state, QorObj resourcesAround = {});

  // Clipped to its box, too, if it has one. Sinks call this while they are told what paints with it.
  Nested Run(InnerContent const& inner);

  // Its own ones, or those of the content that is being run.
  QorObj ResourcesOf(InnerContent const& inner) const;

  // A form, pattern or glyph. Small ones are remembered, since maps and texts show the same one many times.
  std::shared_ptr<ContentSource const> Read(QorObj stream);

 private:
  Document& document_;
  Sink& sink_;
  std::shared_ptr<Nesting> nesting_;
};
