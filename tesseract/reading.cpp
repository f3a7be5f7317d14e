#include "tesseract/reading.h"

#include <algorithm>
#include <cmath>
#include <tuple>

using namespace tesseract;

namespace {

// One word, or one character of a script that has no blanks.
struct Piece {
  std::string text;
  double startH, startV, endH, endV;  // of the line on which it stands, in the scan
  double ascent, descent;             // of its whole line, both upwards
};

// Whether Tesseract takes the first character for a word of its own: in Thai, Chinese, Japanese and Korean.
bool StandsAlone(char const* text) {
  uint8_t const first = uint8_t(*text);                   // of its UTF-8
  return first >= 0xE0 && first < 0xF0 && first != 0xE2;  // 0xE2 begins dashes and quotation marks
}

char const* LastCharacter(std::string const& text) {
  size_t at = text.size() - 1;
  while (at && (text[at] & 0xC0) == 0x80) at--;
  return text.c_str() + at;
}

// Boxes are exact in height, but cut the first and the last letter of a word: grown until all of both lies inside.
void TakeInLetters(Pix* gray, PixelBox& box) {
  auto const pixel = [&](int h, int v) { return GET_DATA_BYTE(pixGetData(gray) + v * pixGetWpl(gray), h); };
  int const bottom = box.top + box.height, right = box.left + box.width;
  int least = 255, most = 0;
  int64_t sum = 0;
  for (int v = box.top; v < bottom; v++) {
    for (int h = box.left; h < right; h++) {
      int const level = pixel(h, v);
      std::tie(least, most) = std::pair(std::min(least, level), std::max(most, level));
      sum += level;
    }
  }
  // Paper takes more room than print.
  bool const isDark = 2 * sum < int64_t(least + most) * box.width * box.height;
  int const paper = isDark ? least : most, visible = (most - least) / 8;
  auto const isInk = [&](int h, int v) { return std::abs(pixel(h, v) - paper) > visible; };
  std::vector<char> isPassed(box.height);  // by row, whether ink there is no part of the letter
  auto const isBlank = [&](int h) {
    for (int v = box.top; v < bottom; v++) {
      if (!isPassed[v - box.top] && isInk(h, v)) return false;
    }
    return true;
  };
  // How far the letter at an edge of the box reaches out of it, from the first column outside on.
  auto const reach = [&](int first, int step) {
    int const furthest = std::min(box.height / 8 + 1, step < 0 ? first + 1 : pixGetWidth(gray) - first);
    auto const toBlank = [&] {
      int count = 0;
      while (count < furthest && !isBlank(first + step * count)) count++;
      return count;
    };
    std::fill(isPassed.begin(), isPassed.end(), false);
    int const count = toBlank();
    if (!count || count < furthest) return count;
    // What goes on there is a line below the word.
    for (int v = box.top; v < bottom; v++) {
      if (!isInk(first + step * (furthest - 1), v)) continue;
      for (int row = std::max(v - 1, box.top); row <= std::min(v + 1, bottom - 1); row++)
        isPassed[row - box.top] = true;
    }
    return toBlank();
  };
  int const before = reach(box.left - 1, -1), behind = reach(right, 1);
  box.left -= before;
  box.width += before + behind;
}

bool ReadPiece(ResultIterator const& words, PixelBox const& box, Piece& piece) {
  std::unique_ptr<char[]> const text(words.GetUTF8Text(RIL_WORD));
  int startH = 0, startV = 0, endH = 0, endV = 0;
  if (!text || !*text.get() || !words.Baseline(RIL_WORD, &startH, &startV, &endH, &endV)) return false;
  float height = 0, descent = 0, ascenders = 0;
  words.RowAttributes(&height, &descent, &ascenders);
  piece = {text.get(), double(startH), double(startV), double(endH), double(endV), height + descent, descent};
  if (startH < endH) {
    piece.startH = std::min(startH, box.left);
    piece.endH = std::max(endH, box.left + box.width);
    piece.ascent = std::max(piece.ascent, double(std::min(startV, endV) - box.top));  // capitals may have accents
  }
  return true;
}

OCRWord WordOf(Piece const& piece, Scan const& scan) {
  double const length = std::max(1., std::hypot(piece.endH - piece.startH, piece.endV - piece.startV));
  double const upH = (piece.endV - piece.startV) / length, upV = (piece.startH - piece.endH) / length;
  auto const start = [&](double up) { return scan.ToPicture(piece.startH + up * upH, piece.startV + up * upV); };
  auto const end = [&](double up) { return scan.ToPicture(piece.endH + up * upH, piece.endV + up * upV); };
  return {piece.text,           start(piece.ascent), end(piece.ascent),
          start(piece.descent), end(piece.descent),  OCRBaseline{start(0), end(0)}};
}

}  // namespace

int QuartersToLevel(PageIterator& lines) {
  double right = 0, down = 0;
  do {
    int startH = 0, startV = 0, endH = 0, endV = 0;
    if (lines.Empty(RIL_TEXTLINE) || !lines.Baseline(RIL_TEXTLINE, &startH, &startV, &endH, &endV)) continue;
    right += endH - startH;
    down += endV - startV;
  } while (lines.Next(RIL_TEXTLINE));
  return std::fabs(down) <= std::fabs(right) ? 0 : down > 0 ? 3 : 1;
}

Reading ReadingOf(TessBaseAPI& tesseract, Scan const& scan) {
  Reading reading;
  std::unique_ptr<ResultIterator> const words(tesseract.GetIterator());
  if (!words) return reading;
  std::vector<Piece> pieces;
  double letters = 0, sum = 0;
  do {
    Piece piece;
    int left = 0, top = 0, right = 0, bottom = 0;
    if (words->Empty(RIL_WORD) || !words->BoundingBox(RIL_WORD, &left, &top, &right, &bottom)) continue;
    PixelBox box = {left, top, right - left, bottom - top};
    TakeInLetters(scan.gray.get(), box);
    if (!ReadPiece(*words, box, piece)) continue;
    reading.places.push_back(box);
    double const count = double(piece.text.size());
    letters += count;
    sum += count * words->Confidence(RIL_WORD);
    bool const goesOn = !pieces.empty() && !words->BlanksBeforeWord() && !words->IsAtBeginningOf(RIL_TEXTLINE) &&
                        (StandsAlone(piece.text.c_str()) || StandsAlone(LastCharacter(pieces.back().text)));
    if (!goesOn) {
      pieces.push_back(std::move(piece));
      continue;
    }
    pieces.back().text += piece.text;
    pieces.back().endH = piece.endH;
    pieces.back().endV = piece.endV;
  } while (words->Next(RIL_WORD));
  constexpr double kLikely = 50;
  if (letters) reading.confidence = sum / letters;
  reading.evidence = sum - kLikely * letters;
  for (Piece const& piece : pieces) {
    bool const isPrint = piece.text.find_first_not_of(' ') != std::string::npos;  // and no rule or photograph
    if (isPrint) reading.words.push_back(WordOf(piece, scan));
  }
  return reading;
}
