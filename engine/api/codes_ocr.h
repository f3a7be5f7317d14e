// Text recognition.
#pragma once

#include <cstdint>

// Languages in which text can be recognised.
enum class OcrLanguage : int32_t {
  English = 0,             // needs the Debian package tesseract-ocr-eng
  French = 1,              // needs the Debian package tesseract-ocr-fra
  German = 2,              // needs the Debian package tesseract-ocr-deu
  Spanish = 3,             // needs the Debian package tesseract-ocr-spa
  Japanese = 4,            // needs the Debian package tesseract-ocr-jpn
  Korean = 5,              // needs the Debian package tesseract-ocr-kor
  ChineseTraditional = 6,  // needs the Debian package tesseract-ocr-chi-tra
  ChineseSimplified = 7,   // needs the Debian package tesseract-ocr-chi-sim
  Arabic = 8,              // needs the Debian package tesseract-ocr-ara
  Hebrew = 9,              // needs the Debian package tesseract-ocr-heb
  Thai = 10,               // needs the Debian package tesseract-ocr-tha
};

// What the images show in which text is to be recognised.
enum class PageSegmentation : int32_t {
  OrientationOnly = 0,             // nothing to read: no text is found
  AutomaticWithOrientation = 1,    // a page that may be turned by 90, 180 or 270 degrees
  LayoutOnly = 2,                  // nothing to read: no text is found
  VerticalBlock = 3,               // a block of lines that run down
  SingleColumn = 4,                // one column of text, of several sizes
  Automatic = 5,                   // a page; the default
  SingleBlock = 6,                 // one block of text, of one size
  SingleLine = 7,                  // one line of text
  SingleWord = 8,                  // one word
  CircledWord = 9,                 // one word in a circle
  SingleCharacter = 10,            // one character
  SparseText = 11,                 // words here and there
  SparseTextWithOrientation = 12,  // words here and there, perhaps turned by 90, 180 or 270 degrees
};

enum class OcrPerformance : int32_t {  // What counts when text is recognised.
  Default = 0,                         // the same as Balanced
  Accurate = 1,                        // as few mistakes as possible
  Balanced = 2,                        // between the two
  Fast = 3,                            // as little time as possible
};
