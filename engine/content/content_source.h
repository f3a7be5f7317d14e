// A piece of content with what its names mean.
#pragma once

#include <string>

#include "engine/document/document.h"

struct ContentSource {
  std::string text;       // decoded, also where a filter for pictures has packed it
  QorObj resources;       // null: those of the content around it
  bool isColored = true;  // else its colors are those of the state that it starts with
  QorObj owner;           // the page or stream; null: none
  bool isWhole = true;    // else some of it is packed in a way that nobody here can undo
  bool isSound = true;    // else damage hides some of it, which other readers may show

  void NeedWhole() const;  // for whoever writes it anew, since other readers may show the rest

  static constexpr size_t kMostText = size_t{1} << 28;  // longer content raises MemoryLimit
  [[noreturn]] static void FailAsTooLong();

  static ContentSource OfPage(Document& document, QorObj page);  // all its streams, with a line end between them
  static ContentSource OfStream(QorObj stream);                  // of a form, pattern or glyph
};
