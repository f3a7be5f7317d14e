// Runs content and tells a sink what it paints.
//
//   Images images;
//   Interpreter(document, images).RunPage(page);
//
// Content streams of pages, forms, tiling patterns, Type 3 glyphs and appearances are all the same to it. What is wrong
// in them is taken as most readers take it, and recorded as damage. Nothing raises but Cancelled, MemoryLimit, what a
// sink throws, and damage in a document that was opened to refuse any.
#pragma once

#include <string>
#include <unordered_map>

#include "engine/content/sink.h"
#include "engine/document/document.h"

// A piece of content with what its names mean.
struct ContentSource {
  std::string text;       // decoded
  QorObj resources;       // null: those of the content around it
  bool isColored = true;  // else its colours are those of the state that it starts with
  QorObj owner;           // the page or stream; null: none

  static ContentSource OfPage(Document& document, QorObj page);  // all its streams, with a line end between them
  static ContentSource OfStream(QorObj stream);                  // of a form, pattern or glyph
};

class Interpreter {
 public:
  Interpreter(Document& document, Sink& sink) : document_(document), sink_(sink) {}

  CoreOCContext layers;  // what is shown; null: the document's own state

  // By their streams. Small forms are kept there, if anywhere, since maps and patterns show the same one many times.
  using KnownForms = std::unordered_map<uint64_t, ContentSource>;
  KnownForms* forms = nullptr;

  static GraphicState InitialState(Matrix const& matrix = {});

  // In the page's own space, before its rotation, and not clipped to any of its boxes.
  void RunPage(QorObj page);
  void Run(ContentSource const& source, GraphicState const& state);

  // As "Do" places it: with its matrix, clipped to its box.
  void RunForm(QorObj stream, GraphicState const& state, QorObj resourcesAround = {});

  // All runs together, with forms counted each time, are held to a length that no sound file comes near. False when the
  // rest was left out.
  bool IsComplete() const;
  size_t TextLength() const { return text_; }

 private:
  Document& document_;
  Sink& sink_;
  size_t text_ = 0;  // interpreted so far
};

// An inline image as it stands in the content. The lexer is behind "BI", and then behind "EI".
struct InlineImageText {
  std::string entries;  // from "<<" to ">>"
  std::string_view data;
};
InlineImageText ReadInlineImage(std::string_view text, syntax::Lexer& lexer);
