// What Tesseract has read, as callers get it.
#pragma once

#include <tesseract/baseapi.h>

#include "tesseract/scan.h"

struct Reading {
  OCRResult words;
  std::vector<PixelBox> places;  // of the words in the scan
  double unread = 0;             // share of the letters that lie elsewhere
  double confidence = 0;         // of its letters, up to 100
  double evidence = 0;  // that this is the text at all: letters count for it that are likely, and against it otherwise
};

// How many quarters a scan must be turned clockwise for most of its lines to run to the right or left: 0, 1 or 3.
int QuartersToLevel(tesseract::PageIterator& lines);

// Of the scan that was recognised.
Reading ReadingOf(tesseract::TessBaseAPI& tesseract, Scan const& scan);
