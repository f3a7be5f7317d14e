// What recognises text is a library of its own. That of the engine "Tesseract3" is libkxtesseract3.so, beside this one
// or in the folder "lib" next to its folder, and exports an OCREngineFactory named Tesseract3EngineFactory.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "ocr/params.h"

// Rows from the top, `stride` bytes apart. Lent for the call.
struct PixelView {
  int64_t width, height;
  uint8_t const* pixels;
  int64_t stride;
};
struct ColorView : PixelView {};  // red, green and blue
struct GrayView : PixelView {};

// A point in pixels of the picture, from its top left corner to the right and down.
struct OCRPoint {
  double h, v;
};

struct OCRBaseline {
  OCRPoint start, end;
};

struct OCRWord {
  std::string text;  // UTF-8, as it is read

  // Around the word and, in height, all letters of its line. They turn with the text: an upside-down word has its top
  // left corner at the bottom right.
  OCRPoint topLeft, topRight, bottomLeft, bottomRight;

  std::optional<OCRBaseline> baseline;  // on which the letters stand
};

using OCRResult = std::vector<OCRWord>;

// Recognises one picture after the other. Failures are a std::runtime_error.
class OCREngine {
 public:
  virtual ~OCREngine() = default;
  virtual void SetImage(ColorView const& image) = 0;
  virtual void SetImage(GrayView const& image) = 0;
  virtual void SetResolution(double pixelsPerInch) = 0;  // of the picture, after it
  virtual void Reserved() {}
  virtual void Recognize() = 0;
  virtual OCRResult GetResult() = 0;
};

class OCREngineFactory {
 public:
  virtual std::unique_ptr<OCREngine> Create(COCRParams const& parameters) = 0;

 protected:
  ~OCREngineFactory() = default;
};
