#include "tesseract/scan.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <stdexcept>
#include <tuple>
#include <vector>

#include "engine/api/library_memory.h"

namespace {

struct DestroyBox {
  void operator()(Box* box) const { boxDestroy(&box); }
};

constexpr int kLongestSide = 32000;  // of what Tesseract takes

PixHolder Held(Pix* pix) {
  if (!pix) MemoryWatch::Check();
  if (!pix) throw std::runtime_error("The picture is too large to recognise text in it");
  return PixHolder(pix);
}

// ---- Pictures of the caller -----------------------------------------------------------------------------------------

template <class GrayOf>
Scan Read(PixelView const& picture, GrayOf grayOf) {
  Scan scan;
  if (picture.width <= 0 || picture.height <= 0) return scan;
  PixHolder const gray = Held(pixCreateNoInit(int32_t(picture.width), int32_t(picture.height), 8));
  for (int64_t y = 0; y < picture.height; y++) {
    l_uint32* const line = pixGetData(gray.get()) + y * pixGetWpl(gray.get());
    uint8_t const* const row = picture.pixels + y * picture.stride;
    for (int64_t x = 0; x < picture.width; x++) SET_DATA_BYTE(line, x, grayOf(row, x));
  }
  float const scale = std::min(1.f, float(kLongestSide) / float(std::max(picture.width, picture.height)));
  scan.gray = Held(scale < 1 ? pixScale(gray.get(), scale, scale) : pixClone(gray.get()));
  scan.right.h = double(picture.width) / pixGetWidth(scan.gray.get());
  scan.down.v = double(picture.height) / pixGetHeight(scan.gray.get());
  return scan;
}

// ---- What is wrong with them ----------------------------------------------------------------------------------------

std::vector<PixelBox> PartsOf(Pix* print) {
  Boxa* found = pixConnCompBB(print, 8);
  std::vector<PixelBox> parts(size_t(std::max(boxaGetCount(found), 0)));
  for (size_t i = 0; i < parts.size(); i++) {
    PixelBox& part = parts[i];
    boxaGetBoxGeometry(found, int(i), &part.left, &part.top, &part.width, &part.height);
  }
  boxaDestroy(&found);
  return parts;
}

// No page has smaller ones, but specks.
int SmallestLetter(Pix* print) { return std::clamp(std::max(pixGetWidth(print), pixGetHeight(print)) / 400, 4, 8); }

bool IsLikeLetter(PixelBox const& part, int smallest) {
  auto const [less, more] = std::minmax(part.width, part.height);
  return less >= 2 && more >= smallest && more < 8 * less;
}

std::ptrdiff_t LettersIn(Pix* print, int smallest) {
  std::vector<PixelBox> const parts = PartsOf(print);
  return std::count_if(parts.begin(), parts.end(),
                       [smallest](PixelBox const& part) { return IsLikeLetter(part, smallest); });
}

int CountOf(Pix* print) {
  int count = 0;
  pixCountPixels(print, &count, nullptr);
  return count;
}

// How much darker a part is than the paper around it: little where it is a shadow, which ends softly.
double StepAtEdgeOf(Pix* whole, Pix* gray, Pix* dark, int left, int top) {
  constexpr int kReach = 4;  // pixels: scans blur edges
  constexpr int kNear = 2 * kReach + 1, kFar = 4 * kReach + 1;
  PixHolder const part = Held(pixAddBorder(whole, 2 * kReach, 0));
  left -= 2 * kReach;
  top -= 2 * kReach;
  auto const averageIn = [&](Pix* ring) {
    float average = 0;
    pixGetAverageMasked(gray, ring, left, top, 1, L_MEAN_ABSVAL, &average);
    return average;
  };
  PixHolder const outside = Held(pixDilateBrick(nullptr, part.get(), kFar, kFar));
  pixSubtract(outside.get(), outside.get(), Held(pixDilateBrick(nullptr, part.get(), kNear, kNear)).get());
  // Without the next cells of a table, which are dark, too.
  int const width = pixGetWidth(part.get()), height = pixGetHeight(part.get());
  pixRasterop(outside.get(), 0, 0, width, height, PIX_DST & PIX_NOT(PIX_SRC), dark, left, top);
  PixHolder const inside = Held(pixErodeBrick(nullptr, part.get(), kNear, kNear));
  pixSubtract(inside.get(), inside.get(), Held(pixErodeBrick(nullptr, part.get(), kFar, kFar)).get());
  return averageIn(outside.get()) - averageIn(inside.get());
}

// Makes print on darker ground black on white, bright and dark letters alike, such as those of colored headings. Frames
// that Tesseract sees there would take the print beside them.
void BrightenDarkParts(Pix* gray, Pix* even) {
  constexpr int kFewest = 3;     // letters
  constexpr int kMostBlack = 3;  // for each of them: lines of tables seem to be some
  constexpr int kVisible = 20;
  constexpr int kWhite = 240;
  constexpr int kEdge = 2;            // pixels, where a part is as blurred as letters are
  constexpr double kLeastDark = 0.5;  // of the part, which lines around the cells of a table are not
  constexpr double kLeastStep = 70;   // on paler ground, bright letters could not be read
  int threshold = 128;
  pixSplitDistributionFgBg(gray, 0.1f, 4, &threshold, nullptr, nullptr, nullptr);
  PixHolder const dark = Held(pixThresholdToBinary(gray, threshold));
  int const smallest = SmallestLetter(dark.get());
  // Without the lines of a table that lead away from its heading.
  PixHolder large = Held(pixOpenBrick(nullptr, dark.get(), smallest, smallest));
  pixDilateBrick(large.get(), large.get(), 2 * smallest + 1, 2 * smallest + 1);
  pixAnd(large.get(), large.get(), dark.get());
  large = Held(pixSelectBySize(large.get(), 4 * smallest, 2 * smallest, 8, L_SELECT_IF_BOTH, L_SELECT_IF_GTE, nullptr));
  for (PixelBox const& box : PartsOf(large.get())) {
    std::unique_ptr<Box, DestroyBox> const place(boxCreate(box.left, box.top, box.width, box.height));
    PixHolder const part = Held(pixClipRectangle(large.get(), place.get(), nullptr));
    if (CountOf(part.get()) < kLeastDark * box.width * box.height) continue;
    PixHolder const whole = Held(pixFillClosedBorders(part.get(), 4));
    PixHolder const bright = Held(pixSubtract(nullptr, whole.get(), part.get()));
    float ground = 0;
    PixHolder const pixels = Held(pixClipRectangle(gray, place.get(), nullptr));
    pixGetAverageMasked(pixels.get(), part.get(), 0, 0, 1, L_MEAN_ABSVAL, &ground);
    PixHolder const black = Held(pixThresholdToBinary(pixels.get(), std::max(int(ground) - kVisible, 0)));
    std::ptrdiff_t const letters = LettersIn(bright.get(), smallest);
    if (letters < kFewest || kMostBlack * letters < LettersIn(black.get(), smallest)) continue;
    if (StepAtEdgeOf(whole.get(), gray, dark.get(), box.left, box.top) < kLeastStep) continue;
    PixHolder const around = Held(pixAddBorder(whole.get(), kEdge, 0));
    PixHolder const inside = Held(pixErodeBrick(nullptr, around.get(), 2 * kEdge + 1, 2 * kEdge + 1));
    pixDilateBrick(around.get(), around.get(), 2 * kEdge + 1, 2 * kEdge + 1);
    pixSetMaskedGeneral(even, around.get(), kWhite, box.left - kEdge, box.top - kEdge);
    for (int y = 0; y < box.height; y++) {
      l_uint32 const* const from = pixGetData(pixels.get()) + ptrdiff_t{pixGetWpl(pixels.get())} * y;
      l_uint32 const* const mask = pixGetData(inside.get()) + ptrdiff_t{pixGetWpl(inside.get())} * (y + kEdge);
      l_uint32* const to = pixGetData(even) + ptrdiff_t{pixGetWpl(even)} * (box.top + y);
      for (int x = 0; x < box.width; x++) {
        if (!GET_DATA_BIT(mask, x + kEdge)) continue;
        double const contrast = std::fabs(int(GET_DATA_BYTE(from, x)) - ground) / (255 - ground);
        SET_DATA_BYTE(to, box.left + x, int(kWhite * (1 - std::min(contrast, 1.))));
      }
    }
  }
}

// Bright text on dark paper stays as it is: there, paper cannot be told from print.
PixHolder WithoutShadows(Pix* gray) {
  constexpr int kTile = 16, kInk = 60, kFewest = 40, kWhite = 240, kVisible = 40;
  Pix* levels = nullptr;
  l_uint32 darkest = 0, brightest = 0;
  if (pixGetBackgroundGrayMap(gray, nullptr, kTile, kTile, kInk, kFewest, &levels)) return PixHolder(pixClone(gray));
  PixHolder const paper(levels);
  pixGetRankValue(levels, 1, 0.02f, &darkest);
  pixGetRankValue(levels, 1, 0.98f, &brightest);
  if (brightest < darkest + kVisible) return PixHolder(pixClone(gray));
  PixHolder const factors(pixGetInvBackgroundMap(levels, kWhite, 2, 1));  // null for the smallest pictures
  if (!factors) return PixHolder(pixClone(gray));
  PixHolder even = Held(pixApplyInvBackgroundGrayMap(gray, factors.get(), kTile, kTile));
  BrightenDarkParts(gray, even.get());
  return even;
}

PixHolder BlackAndWhite(Pix* gray) {
  int threshold = 128;
  pixSplitDistributionFgBg(gray, 0.1f, 4, &threshold, nullptr, nullptr, nullptr);
  PixHolder print = Held(pixThresholdToBinary(gray, threshold));
  float black = 0;
  pixForegroundFraction(print.get(), &black);
  if (black > 0.5f) pixInvert(print.get(), print.get());
  return print;
}

// A sheet of paper on a darker table, whose grain or pattern can look like thousands of bright letters.
bool ShowsSheet(Pix* dark, Pix* bright, int smallest) {
  constexpr int kFewest = 50;           // letters
  constexpr double kLeastBright = 0.5;  // of the part, which frames and the lines of tables are not
  std::vector<PixelBox> const parts = PartsOf(bright);
  auto const areaOf = [](PixelBox const& part) { return double(part.width) * part.height; };
  auto const largest = std::max_element(parts.begin(), parts.end(),
                                        [&](PixelBox const& a, PixelBox const& b) { return areaOf(a) < areaOf(b); });
  if (largest == parts.end()) return false;
  PixHolder const sheet =
      Held(pixSelectBySize(bright, largest->width, largest->height, 8, L_SELECT_IF_BOTH, L_SELECT_IF_GTE, nullptr));
  if (CountOf(sheet.get()) < kLeastBright * areaOf(*largest)) return false;
  PixHolder const letters = Held(pixFillClosedBorders(sheet.get(), 4));
  pixAnd(letters.get(), letters.get(), dark);
  return LettersIn(letters.get(), smallest) >= kFewest;
}

// Slides and screens with bright text on dark ground, as if they were printed: Tesseract misses words of them, and
// nearly all where they are turned. A white page on a dark table stays as it is: more of its letters are dark.
PixHolder PrintedOnWhite(Pix* gray) {
  constexpr int kClearly = 2;
  int threshold = 128;
  pixSplitDistributionFgBg(gray, 0.1f, 4, &threshold, nullptr, nullptr, nullptr);
  PixHolder const dark = Held(pixThresholdToBinary(gray, threshold));
  float part = 0;
  pixForegroundFraction(dark.get(), &part);
  if (part <= 0.5f) return PixHolder(pixClone(gray));
  int const smallest = SmallestLetter(dark.get());
  PixHolder const bright = Held(pixInvert(nullptr, dark.get()));
  bool const isBright = LettersIn(bright.get(), smallest) > kClearly * LettersIn(dark.get(), smallest);
  if (!isBright || ShowsSheet(dark.get(), bright.get(), smallest)) return PixHolder(pixClone(gray));
  return Held(pixInvert(nullptr, gray));
}

// How far lines run clockwise, in radians. Where they run down the page, so do the lines of the turned one.
double SkewOf(Pix* print) {
  constexpr float kSure = 3, kVisible = 0.15f;
  float angle = 0, confidence = 0, sideAngle = 0, sideConfidence = 0;
  PixHolder const side = Held(pixRotateOrth(print, 1));
  pixFindSkew(print, &angle, &confidence);
  pixFindSkew(side.get(), &sideAngle, &sideConfidence);
  if (sideConfidence > confidence) std::tie(angle, confidence) = std::tie(sideAngle, sideConfidence);
  return confidence < kSure || std::fabs(angle) < kVisible ? 0 : -angle * M_PI / 180;
}

// That of most letters, also when they lie on their sides: these are higher than wide. 0 when there are none, or few
// among the dots of a photo.
int LetterHeight(Pix* print) {
  int const smallest = SmallestLetter(print);
  std::vector<int> sides[2];
  size_t specks = 0;
  for (PixelBox const& part : PartsOf(print)) {
    auto const [less, more] = std::minmax(part.width, part.height);
    if (more < smallest) specks++;
    if (!IsLikeLetter(part, smallest)) continue;
    sides[0].push_back(part.width);
    sides[1].push_back(part.height);
  }
  // A single one is a sheet on black, or the frame of a negative.
  if (sides[0].size() < 2 || specks > 3 * sides[0].size()) return 0;
  int height = 0;
  for (std::vector<int>& values : sides) {
    auto const middle = values.begin() + ptrdiff_t(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    height = std::max(height, *middle);
  }
  return height;
}

// Whether it is a page of text, not a photograph.
bool HasManyLetters(Pix* print) {
  constexpr int kLowest = 10;
  constexpr std::ptrdiff_t kFewest = 300;
  return LetterHeight(print) >= kLowest && LettersIn(print, SmallestLetter(print)) >= kFewest;
}

// Makes the dots white that shade parts of a page. Periods and the dots of letters have few others around them.
void RemoveScreen(Pix* gray, Pix* print) {
  constexpr int kMostOfText = 7;
  int const width = pixGetWidth(print), height = pixGetHeight(print);
  int const smallest = SmallestLetter(print), reach = 3 * smallest;
  std::vector<PixelBox> dots = PartsOf(print);
  auto const isLarge = [smallest](PixelBox const& part) { return std::max(part.width, part.height) >= smallest; };
  dots.erase(std::remove_if(dots.begin(), dots.end(), isLarge), dots.end());
  std::vector<int> counts(size_t(width + 1) * size_t(height + 1));  // of those above and to the left
  auto const at = [&](int h, int v) -> int& { return counts[size_t(v) * size_t(width + 1) + size_t(h)]; };
  for (PixelBox const& dot : dots) at(dot.left + 1, dot.top + 1)++;
  for (int v = 1; v <= height; v++) {
    for (int h = 1; h <= width; h++) at(h, v) += at(h - 1, v) + at(h, v - 1) - at(h - 1, v - 1);
  }
  for (PixelBox const& dot : dots) {
    int const left = std::max(0, dot.left - reach), right = std::min(width, dot.left + reach);
    int const top = std::max(0, dot.top - reach), bottom = std::min(height, dot.top + reach);
    if (at(right, bottom) - at(left, bottom) - at(right, top) + at(left, top) <= kMostOfText) continue;
    pixRasterop(gray, dot.left - 1, dot.top - 1, dot.width + 2, dot.height + 2, PIX_SET, nullptr, 0, 0);
  }
}

// The print without paler dots behind it, as forms have them. Null when there are none, or other paler things, too.
PixHolder WithoutPaleDots(Pix* gray, Pix* print) {
  constexpr int kPalest = 160, kDarkest = 80, kStep = 10;
  constexpr double kMost = 0.8;
  PixHolder ink;
  // As pale as print may be without dots in it, and a step darker, if it has letters there: not all dots are the same.
  for (int level = kPalest; level >= kDarkest; level -= kStep) {
    PixHolder darker = Held(pixThresholdToBinary(gray, level));
    bool const isSecond = ink != nullptr, hasLetters = LetterHeight(darker.get()) > 0;
    if (hasLetters) ink = std::move(darker);
    if (isSecond) break;
  }
  if (!ink) return nullptr;
  int const smallest = SmallestLetter(print);
  PixHolder const pale = Held(pixDilateBrick(nullptr, ink.get(), 3, 3));  // with the soft edges of letters
  pixSubtract(pale.get(), print, pale.get());
  PixHolder const dots =
      Held(pixSelectBySize(pale.get(), smallest, smallest, 8, L_SELECT_IF_BOTH, L_SELECT_IF_LT, nullptr));
  return CountOf(dots.get()) > kMost * CountOf(pale.get()) ? std::move(ink) : nullptr;
}

// ---- How it is mended -----------------------------------------------------------------------------------------------

// The whole of it, turned counterclockwise by an angle in radians and `scale` times as large, on white.
Scan Straightened(Scan const& scan, double angle, double scale) {
  int const width = pixGetWidth(scan.gray.get()), height = pixGetHeight(scan.gray.get());
  double const cosine = std::cos(angle), sine = std::sin(angle);
  int const newWidth = int(std::ceil((width * cosine + height * std::fabs(sine)) * scale));
  int const newHeight = int(std::ceil((height * cosine + width * std::fabs(sine)) * scale));
  Scan result = scan.With(Held(pixCreateNoInit(newWidth, newHeight, 8)));
  double const stepH = cosine / scale, stepV = sine / scale;  // in the old one, for one pixel of the new one
  double const cornerH = (width - newWidth * stepH + newHeight * stepV) / 2;
  double const cornerV = (height - newWidth * stepV - newHeight * stepH) / 2;
  auto const move = [&](double h, double v) {
    return OCRPoint{h * scan.right.h + v * scan.down.h, h * scan.right.v + v * scan.down.v};
  };
  result.corner = scan.ToPicture(cornerH, cornerV);
  result.right = move(stepH, stepV);
  result.down = move(-stepV, stepH);

  l_uint32 const* const data = pixGetData(scan.gray.get());
  int const words = pixGetWpl(scan.gray.get());
  auto const pixelAt = [&](int x, int y) {
    return x < 0 || y < 0 || x >= width || y >= height ? 255 : int(GET_DATA_BYTE(data + ptrdiff_t{words} * y, x));
  };
  constexpr int kOne = 1 << 8;
  for (int y = 0; y < newHeight; y++) {
    l_uint32* const line = pixGetData(result.gray.get()) + ptrdiff_t{pixGetWpl(result.gray.get())} * y;
    for (int x = 0; x < newWidth; x++) {
      // Centres of pixels lie at halves.
      int const h = int(std::lround((cornerH + (x + .5) * stepH - (y + .5) * stepV - .5) * kOne));
      int const v = int(std::lround((cornerV + (x + .5) * stepV + (y + .5) * stepH - .5) * kOne));
      int const left = h >> 8, top = v >> 8, partH = h & (kOne - 1), partV = v & (kOne - 1);
      int const upper = pixelAt(left, top) * (kOne - partH) + pixelAt(left + 1, top) * partH;
      int const lower = pixelAt(left, top + 1) * (kOne - partH) + pixelAt(left + 1, top + 1) * partH;
      SET_DATA_BYTE(line, x, (upper * (kOne - partV) + lower * partV + kOne * kOne / 2) >> 16);
    }
  }
  return result;
}

}  // namespace

Scan ScanOf(ColorView const& picture) {
  return Read(picture, [](uint8_t const* row, int64_t x) {
    return (row[3 * x] * 77 + row[3 * x + 1] * 150 + row[3 * x + 2] * 29) >> 8;
  });
}

Scan ScanOf(GrayView const& picture) {
  return Read(picture, [](uint8_t const* row, int64_t x) { return row[x]; });
}

Scan Prepared(Scan const& scan) {
  constexpr double kSmall = 12, kGood = 16, kLarge = 48;  // pixels of a letter's height
  constexpr double kMostPixels = 4e7;
  constexpr double kBook = 12.5;  // those of 300 in an inch for one pixel of its letters
  Scan result = scan.With(WithoutShadows(PrintedOnWhite(scan.gray.get()).get()));
  PixHolder print = BlackAndWhite(result.gray.get());
  int height = LetterHeight(print.get());
  if (PixHolder ink = height ? nullptr : WithoutPaleDots(result.gray.get(), print.get())) {
    // Tesseract would take minutes for thousands of dots, and read little between them.
    PixHolder const rest = Held(pixDilateBrick(nullptr, ink.get(), 3, 3));
    pixInvert(rest.get(), rest.get());
    result = scan.With(Held(pixCopy(nullptr, result.gray.get())));
    pixSetMasked(result.gray.get(), rest.get(), 255);
    print = std::move(ink);
    height = LetterHeight(print.get());
  }
  if (!height) {
    PixHolder clean = Held(pixCopy(nullptr, result.gray.get()));
    RemoveScreen(clean.get(), print.get());
    PixHolder rest = BlackAndWhite(clean.get());
    if (HasManyLetters(rest.get())) {
      result = scan.With(std::move(clean));
      print = std::move(rest);
      height = LetterHeight(print.get());
    }
  }
  double const skew = SkewOf(print.get());
  double scale = 1;
  if (height >= kLarge) scale = 0.5;
  if (height && height < kSmall) {
    double const most = std::sqrt(kMostPixels / pixGetWidth(print.get()) / pixGetHeight(print.get()));
    scale = std::clamp(std::round(kGood / height), 1., std::max(most, 1.));
  }
  if (skew || scale != 1) {
    double const longest = 1.2 * std::max(pixGetWidth(print.get()), pixGetHeight(print.get()));  // when it is turned
    scale = std::min(scale, kLongestSide / longest);
    result = Straightened(result, skew, scale);
  }
  result.hasLetters = height > 0;
  if (height) result.resolution = height * scale * kBook;
  return result;
}

PixHolder UprightLinesIn(Pix* gray, int resolution) {
  constexpr double kShortest = 0.8, kThickest = 0.04;  // inches: the strokes of large letters are shorter
  PixHolder const print = BlackAndWhite(gray);
  PixHolder const wide = Held(pixDilateBrick(nullptr, print.get(), 3, 1));  // they lean and fray
  PixHolder const upright = Held(pixOpenBrick(nullptr, wide.get(), 1, int(kShortest * resolution)));
  int const thickest = int(kThickest * resolution) + 2;
  PixHolder lines = Held(pixSelectBySize(upright.get(), thickest, 0, 8, L_SELECT_WIDTH, L_SELECT_IF_LTE, nullptr));
  auto const blackIn = [&](int left, PixelBox const& line) {
    PixHolder const strip = Held(pixCreate(thickest, line.height, 1));
    pixRasterop(strip.get(), 0, 0, thickest, line.height, PIX_SRC, print.get(), left, line.top);
    return CountOf(strip.get());
  };
  for (PixelBox const& line : PartsOf(lines.get())) {
    // Between bright letters on black, most of what is beside it is black, too.
    int const beside = blackIn(line.left - thickest, line) + blackIn(line.left + line.width, line);
    if (beside > thickest * line.height)
      pixRasterop(lines.get(), line.left, line.top, line.width, line.height, PIX_CLR, nullptr, 0, 0);
  }
  return lines;
}

double ShareOutside(Scan const& scan, std::vector<PixelBox> const& boxes) {
  PixHolder const print = BlackAndWhite(scan.gray.get());
  PixHolder const inside = Held(pixCreateTemplate(print.get()));
  for (PixelBox const& box : boxes)
    pixRasterop(inside.get(), box.left, box.top, box.width, box.height, PIX_SET, nullptr, 0, 0);
  int const smallest = SmallestLetter(print.get());
  double letters = 0, outside = 0;
  for (PixelBox const& part : PartsOf(print.get())) {
    if (!IsLikeLetter(part, smallest)) continue;
    l_uint32 isInside = 0;
    pixGetPixel(inside.get(), part.left + part.width / 2, part.top + part.height / 2, &isInside);
    letters++;
    outside += !isInside;
  }
  return letters ? outside / letters : 0;
}

Scan StripWithLetters(Scan const& scan) {
  constexpr int kLowest = 300, kPart = 6;  // pixels, and of the whole
  int const height = pixGetHeight(scan.gray.get()), width = pixGetWidth(scan.gray.get());
  int const stripHeight = std::min(height, std::max(height / kPart, kLowest));
  PixHolder const print = BlackAndWhite(scan.gray.get());
  int const smallest = SmallestLetter(print.get());
  std::vector<int> above(size_t(height) + 1);  // letters above each row
  for (PixelBox const& part : PartsOf(print.get())) {
    if (IsLikeLetter(part, smallest)) above[size_t(part.top) + 1]++;
  }
  std::partial_sum(above.begin(), above.end(), above.begin());
  int best = 0;
  auto const lettersAt = [&](int top) { return above[size_t(top + stripHeight)] - above[size_t(top)]; };
  for (int top = 0; top + stripHeight <= height; top++) {
    if (lettersAt(top) > lettersAt(best)) best = top;
  }
  std::unique_ptr<Box, DestroyBox> const strip(boxCreate(0, best, width, stripHeight));
  Scan result = scan.With(Held(pixClipRectangle(scan.gray.get(), strip.get(), nullptr)));
  result.corner = scan.ToPicture(0, best);
  return result;
}

bool IsUpsideDown(Scan const& scan) {
  constexpr float kSure = -8;
  float uprightness = 0;
  pixUpDownDetect(BlackAndWhite(scan.gray.get()).get(), &uprightness, 0, 0, 0);
  return uprightness < kSure;
}

Scan Turned(Scan const& scan, int quarters) {
  Scan result = scan.With(Held(pixRotateOrth(scan.gray.get(), quarters)));
  int const width = pixGetWidth(scan.gray.get()), height = pixGetHeight(scan.gray.get());
  auto const back = [](OCRPoint const& step) { return OCRPoint{-step.h, -step.v}; };
  for (int i = 0; i < quarters; i++) {  // the new corner is the lower left one before
    result.corner = result.ToPicture(0, i % 2 ? width : height);
    result.down = std::exchange(result.right, back(result.down));
  }
  return result;
}
