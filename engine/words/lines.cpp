#include "engine/words/lines.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <set>
#include <tuple>
#include <unordered_map>

#include "engine/api/utf.h"
#include "engine/base/letters.h"
#include "engine/words/marks.h"

namespace {

// All of them in ems.
constexpr float kLargestGap = 0.9F;    // within a line that is drawn at one go
constexpr float kLargestJoint = 0.6F;  // between parts that are not drawn one after the other
constexpr float kSameBase = 0.15F;     // lines are as level as that
constexpr float kSamePlace = 0.2F;     // of letters that are drawn twice to look bold or to have a shadow
constexpr float kNextPlace = 0.1F;     // of such letters that are drawn one after the other
constexpr float kVeryPlace = 0.03F;    // of letters that are drawn twice in the same place

// Glyphs that were drawn one after the other on one line.
struct Piece {
  uint32_t begin, end;
  float left, right;
  float base, size, ascent, descent;  // of its largest glyphs
  uint16_t direction;
  uint32_t owner;
  uint32_t letters = 1;        // without blanks and doubles
  bool isSorted = true;        // from left to right
  bool isLevelled = false;     // to a line that was drawn at another time
  bool isInParagraph = false;  // other lines were drawn right before or behind it, above and below
  bool isStretched = false;    // to the end of such a line, behind which the next column may begin
  bool isInitial = false;      // of several lines
};

float MiddleOf(Glyph const& glyph) { return (glyph.start + glyph.end) / 2; }

// Whether a line goes on from one glyph to that drawn next, which may begin before the other, but not stand there.
// Letters from right to left reach over each other: of them only the middles tell.
bool GoesOn(Glyph const& last, Glyph const& next) {
  bool const reachesOver = last.kind == CharacterKind::RightToLeft || next.kind == CharacterKind::RightToLeft;
  return MiddleOf(next) >= (reachesOver ? MiddleOf(last) : last.start);
}

// Whether a raised or lowered letter may follow.
bool EndsWord(Glyph const& glyph) {
  if (!glyph.length) return false;
  char16_t const last = glyph.text[glyph.length - 1];
  return IsLetter(last) || IsDigit(last) || CategoryOf(last) == UTF8PROC_CATEGORY_PE;
}

class LineFinder {
 public:
  LineFinder(PageGlyphs& page, WordOptions const& options)
      : page_(page), options_(options), letters_(FindLetters(page)) {}

  Lines Find() {
    if (!options_.preserveRedundantChars) {
      DropHiddenDoubles();
      DropRepeatedRuns();
    }
    CutIntoPieces();
    NoteParagraphs();
    LevelFonts();
    LevelSmallPieces();
    LevelInitials();
    JoinPieces();
    return std::move(result_);
  }

 private:
  GlyphLook const& LookOf(Glyph const& glyph) const { return page_.looks[glyph.look]; }

  bool IsInvisible(Piece const& piece) const { return LookOf(page_.glyphs[piece.begin]).isInvisible; }

  // What a mark belongs to.
  uint32_t LetterOf(uint32_t glyph) const { return letters_.empty() ? glyph : letters_[glyph]; }
  void Drop(Glyph& glyph);
  bool IsHidden(uint32_t number) const;
  std::vector<PageGlyphs::Double> FindHiddenDoubles() const;
  bool ArePartsApart(std::vector<PageGlyphs::Double> const& doubles) const;
  void DropHiddenDoubles();
  uint32_t RunRepeatedFrom(uint32_t next) const;
  void DropRepeatedRuns();
  void CutIntoPieces();
  bool Continues(Piece const& piece, uint32_t number) const;
  bool IsSameLetter(Glyph const& a, Glyph const& b, float shift = 0) const;
  bool AreOfAddress(uint32_t slash) const;
  void NoteParagraphs();
  void LevelFonts();
  void LevelSmallPieces();
  uint32_t FindRoomFor(Piece const& small, Piece const& line) const;
  bool IsNumber(Piece const& piece) const;
  void LevelInitials();
  void JoinPieces();
  std::vector<std::vector<uint32_t>> FindRows() const;
  void FindGutters(std::vector<std::vector<uint32_t>> const& rows);
  bool IsGutterBetween(Piece const& left, Piece const& right) const;
  void FindStrips(std::vector<std::vector<uint32_t>> const& rows);
  bool GoesOnInNextStrip(Piece& left, Piece const& right);
  bool AreCells(Piece const& left, Piece const& right) const;
  bool HasBothDirections(Piece const& piece) const;
  bool HasIndexBetween(Piece const& left, Piece const& right) const;
  bool Belong(Piece& left, Piece& right);
  bool StandsInGaps(Piece const& one, Piece const& other) const;
  bool DropDoubles(Piece& piece, Piece const& over);
  bool Hides(Glyph const& glyph, Glyph const& below) const;
  bool HasNoRoom(Glyph const& glyph, Piece const& line, uint32_t next) const;
  bool LiesOver(Piece const& letters, Piece const& line) const;
  bool IsWithinWord(Piece const& piece, uint32_t glyph) const;
  bool HasLetterBetween(uint32_t before, uint32_t next) const;
  uint32_t FirstFrom(Piece const& piece, float place) const;
  void AddLine(std::vector<uint32_t> const& pieces);
  void SortGlyphs(Line const& line);

  PageGlyphs& page_;
  WordOptions const& options_;
  std::vector<uint32_t> const letters_;
  std::vector<Piece> pieces_;
  std::vector<std::pair<float, float>> gutters_;  // narrow gaps between pieces that were not drawn one after the other
  std::vector<std::pair<uint16_t, float>> strips_;    // the directions and edges of those that cut letters in two
  std::unordered_map<uint32_t, uint32_t> shownNext_;  // what another strip shows behind the last letter seen in one
  struct Letter {
    uint32_t glyph, same;  // the one that it repeats
  };
  static constexpr uint32_t kNone = UINT32_MAX - 1;
  std::vector<Letter> ownLetters_;  // of the piece that is looked at
  Lines result_;
};

// ---- Pieces ---------------------------------------------------------------------------------------------------------

bool LineFinder::Continues(Piece const& piece, uint32_t number) const {
  uint32_t const letter = LetterOf(number);
  Glyph const& glyph = page_.glyphs[std::max(letter, number)];  // marks that come first stand anywhere beside it
  if (letter >= piece.begin && letter < number) return true;
  if (LetterOf(piece.end - 1) >= letter) return true;  // its marks come first, or those of the next one
  GlyphLook const& look = LookOf(glyph);
  if (look.direction != piece.direction || look.isInvisible != IsInvisible(piece)) return false;
  float const size = std::max(look.size, piece.size);
  Glyph const& last = page_.glyphs[std::min(LetterOf(piece.end - 1), piece.end - 1)];
  if (std::abs(glyph.base - piece.base) > kSameBase * std::min(look.size, piece.size)) {
    // Raised and lowered letters stand beside most of the others.
    // Those that are as large as these reach farther out, but begin where the last one ends.
    float const overlap = std::min(glyph.base + look.ascent, piece.base + piece.ascent) -
                          std::max(glyph.base + look.descent, piece.base + piece.descent),
                least = std::min(look.ascent - look.descent, piece.ascent - piece.descent) /
                        (std::abs(glyph.start - last.next) < kVeryPlace * size ? 3 : 2);
    // Words of Urdu run down to the line from anywhere above it.
    bool const isLetterOfWord = glyph.kind == CharacterKind::RightToLeft && last.kind == glyph.kind &&
                                std::abs(glyph.start - last.next) < kNextPlace * size &&
                                std::abs(glyph.base - last.base) < size;
    if (overlap < least && !isLetterOfWord) return false;
  }
  if (glyph.start < last.next - 0.1F * size && Hides(glyph, last)) return false;
  return glyph.start - std::max(last.end, last.next) <= kLargestGap * size && GoesOn(last, glyph);
}

bool LineFinder::IsSameLetter(Glyph const& a, Glyph const& b, float shift) const {
  if (!a.length || a.length != b.length || *a.text != *b.text) return false;  // as most are not
  float const near = std::min(kSamePlace * LookOf(a).size, (a.end - a.start) / 2);
  return std::abs(a.start - b.start - shift) <= near && std::abs(a.base - b.base) <= near && a.Text() == b.Text();
}

// Whether two slashes belong to "https://", which some fonts set very close: the colon was drawn once.
bool LineFinder::AreOfAddress(uint32_t slash) const {
  return slash > 2 && page_.glyphs[slash].Text() == u"/" && page_.glyphs[slash - 2].Text() == u":" &&
         page_.glyphs[slash - 3].kind != CharacterKind::Double;
}

void LineFinder::Drop(Glyph& glyph) {
  glyph.length = 0;
  glyph.kind = CharacterKind::Double;
  page_.Note(glyph.kind);
}

// Whether nobody sees any of a letter: one on the edge of a part of the page tells that the text goes on.
bool LineFinder::IsHidden(uint32_t number) const {
  Glyph const& glyph = page_.glyphs[number];
  if (!glyph.isCutOff) return false;
  Box const& window = page_.WindowOf(number).box;
  float const little = kVeryPlace * LookOf(glyph).size;
  return window != Box() && (glyph.start >= window.right - little || glyph.end <= window.left + little);
}

// Letters that nobody sees, each with one that is seen in the same place.
std::vector<PageGlyphs::Double> LineFinder::FindHiddenDoubles() const {
  constexpr int kMostBeside = 200;
  auto const at = [this](uint32_t i) -> Glyph const& { return page_.glyphs[i]; };
  auto const isCutOff = [](Glyph const& glyph) { return glyph.isCutOff; };
  if (std::none_of(page_.glyphs.begin(), page_.glyphs.end(), isCutOff)) return {};
  std::vector<uint32_t> hidden, seen;
  for (uint32_t i = 0; i < page_.glyphs.size(); i++) (IsHidden(i) ? hidden : seen).push_back(i);
  if (hidden.empty()) return {};
  std::sort(seen.begin(), seen.end(), [&](uint32_t a, uint32_t b) { return at(a).start < at(b).start; });
  auto const goesOn = [&](uint32_t a, uint32_t b, int step) {  // alike, as by chance a single letter may
    uint32_t const next = a + step, other = b + step;          // wraps around
    return std::max(next, other) < page_.glyphs.size() && IsSameLetter(at(next), at(other));
  };
  std::vector<PageGlyphs::Double> doubles;
  for (uint32_t const number : hidden) {
    Glyph const& glyph = at(number);
    float const near = kNextPlace * LookOf(glyph).size;
    auto const first =
        std::partition_point(seen.begin(), seen.end(), [&](uint32_t i) { return at(i).start < glyph.start - near; });
    auto const end = first + std::min<std::ptrdiff_t>(kMostBeside, seen.end() - first);
    auto const same = std::find_if(first, end, [&](uint32_t i) {
      return at(i).Text() == glyph.Text() && std::abs(at(i).start - glyph.start) < near &&
             std::abs(at(i).base - glyph.base) < near && LookOf(at(i)).direction == LookOf(glyph).direction &&
             (goesOn(i, number, -1) || goesOn(i, number, 1));
    });
    if (same != end) doubles.push_back({number, *same});
  }
  return doubles;
}

// Whether the parts of a page that have these letters lie side by side, and have different texts. Those that overlap
// show some letters twice, and some programs draw the same in every part: later steps read both.
bool LineFinder::ArePartsApart(std::vector<PageGlyphs::Double> const& doubles) const {
  std::vector<std::pair<uint32_t, double>> drawn(page_.windows.size());  // letters, and the sum of their places
  auto const drawnWith = [&](uint32_t i) -> auto& { return drawn[&page_.WindowOf(i) - page_.windows.data()]; };
  for (uint32_t i = 0; i < page_.glyphs.size(); i++) {
    auto& [letters, places] = drawnWith(i);
    letters++;
    places += page_.glyphs[i].start;
  }
  bool areOther = false;
  for (auto const& [hidden, same] : doubles) {
    Box const &part = page_.WindowOf(hidden).box, &other = page_.WindowOf(same).box;
    float const size = LookOf(page_.glyphs[hidden]).size, rounded = 0.001F * size;
    if (std::min(part.right, other.right) - std::max(part.left, other.left) > kVeryPlace * size) return false;
    auto const &all = drawnWith(hidden), &others = drawnWith(same);
    areOther = areOther || all.first != others.first || std::abs(all.second - others.second) > rounded * all.first;
  }
  return areOther;
}

// Where a page is drawn in parts, each through a clip of its own, some programs draw whole texts in every part that
// they reach. What one hides, another shows.
void LineFinder::DropHiddenDoubles() {
  std::vector<PageGlyphs::Double> const doubles = FindHiddenDoubles();
  if (doubles.empty() || !ArePartsApart(doubles)) return;
  for (auto const& [hidden, same] : doubles) {
    if (hidden > 0 && !IsHidden(hidden - 1)) shownNext_[hidden - 1] = same;
    Drop(page_.glyphs[hidden]);
  }
  page_.doubles.insert(page_.doubles.end(), doubles.begin(), doubles.end());
}

// How many glyphs were drawn last that those from this one on repeat in their places.
uint32_t LineFinder::RunRepeatedFrom(uint32_t next) const {
  constexpr uint32_t kMost = 500;
  std::vector<Glyph> const& glyphs = page_.glyphs;
  Glyph const& first = glyphs[next];
  if (first.start >= glyphs[next - 1].start || first.kind == CharacterKind::RightToLeft) return 0;
  float const near = kSamePlace * LookOf(first).size;
  uint32_t begin = next - 1;
  while (!IsSameLetter(glyphs[begin], first)) {
    bool const goesOn = begin > 0 && next - begin < kMost && glyphs[begin].start > first.start - near &&
                        std::abs(glyphs[begin].base - first.base) <= near;
    if (!goesOn || glyphs[begin - 1].start > glyphs[begin].start) return 0;
    begin--;
  }
  uint32_t const count = next - begin;
  if (count < 2 || count > glyphs.size() - next) return 0;
  for (uint32_t i = 0; i < count; i++) {
    Glyph const &glyph = glyphs[next + i], &same = glyphs[begin + i];
    if (LookOf(glyph).direction != LookOf(same).direction || !IsSameLetter(same, glyph)) return 0;
  }
  auto const isBefore = [](uint32_t place, PageGlyphs::Owned const& owned) { return place < owned.glyph; };
  auto const owned = std::upper_bound(page_.owned.begin(), page_.owned.end(), begin, isBefore);
  if (owned != page_.owned.end() && owned->glyph < next + count) return 0;
  // "100" is no part of "1000".
  auto const isDigit = [](Glyph const& glyph) { return glyph.length && *glyph.text >= '0' && *glyph.text <= '9'; };
  uint32_t const behind = next + count;
  bool const isInNumber = behind < glyphs.size() && isDigit(glyphs[behind - 1]) && isDigit(glyphs[behind]) &&
                          std::abs(glyphs[behind].start - glyphs[behind - 1].end) < near;
  return isInNumber ? 0 : count;
}

// Programs without a bold font draw each run of a line twice or four times before the next one, and those of slides
// with a shadow do. The last one stays.
void LineFinder::DropRepeatedRuns() {
  for (uint32_t i = 1; i < page_.glyphs.size(); i++) {
    for (uint32_t count = RunRepeatedFrom(i), glyph = i - count; glyph < i; glyph++) {
      Drop(page_.glyphs[glyph]);
      page_.doubles.push_back({glyph, glyph + count});
    }
  }
}

void LineFinder::CutIntoPieces() {
  uint32_t owner = 0;
  auto owned = page_.owned.begin();
  auto const count = static_cast<uint32_t>(page_.glyphs.size());
  for (uint32_t i = 0; i < count; i++) {
    Glyph& glyph = page_.glyphs[i];
    if (glyph.kind == CharacterKind::Double) continue;
    for (; owned != page_.owned.end() && owned->glyph <= i; ++owned) owner = owned->owner;
    bool const isInPiece =
        !pieces_.empty() && pieces_.back().end == i && pieces_.back().owner == owner && Continues(pieces_.back(), i);
    if (glyph.kind == CharacterKind::Blank) {
      if (isInPiece) pieces_.back().end++;
      continue;
    }
    GlyphLook const& look = LookOf(glyph);
    if (!isInPiece) {
      pieces_.push_back(
          {i, i + 1, glyph.start, glyph.end, glyph.base, look.size, look.ascent, look.descent, look.direction, owner});
      continue;
    }
    Piece& piece = pieces_.back();
    Glyph& last = page_.glyphs[piece.end - 1];
    piece.end++;
    if (glyph.start < last.start && glyph.kind != CharacterKind::Combining) piece.isSorted = false;
    bool const isThere = std::abs(glyph.start - last.start) < kNextPlace * look.size;  // "ff" may be closer than others
    if (!options_.preserveRedundantChars && isThere && IsSameLetter(last, glyph) && !AreOfAddress(i)) {
      Drop(last);
      page_.doubles.push_back({i - 1, i});
    } else {
      piece.letters++;
    }
    piece.left = std::min(piece.left, glyph.start);
    piece.right = std::max(piece.right, glyph.end);
    if (look.size > piece.size * 1.1F) {
      piece.base = glyph.base;
      piece.size = look.size;
      piece.ascent = look.ascent;
      piece.descent = look.descent;
    }
  }
}

void LineFinder::NoteParagraphs() {
  for (size_t i = 0; i + 1 < pieces_.size(); i++) {
    Piece &line = pieces_[i], &next = pieces_[i + 1];
    float const size = line.size, step = line.base - next.base;
    if (line.direction != next.direction) continue;
    bool const areLetters = line.end == line.begin + 1 && next.begin == line.end && next.end == next.begin + 1;
    bool const isBelow = step > 0.7F * size && step < 2.2F * size;
    if ((isBelow && std::abs(line.left - next.left) < 1.5F * size) ||
        (areLetters && RunsDown(page_.glyphs[line.begin], page_.glyphs[next.begin]))) {
      line.isInParagraph = next.isInParagraph = true;
    }
    auto const [fewer, more] = std::minmax(line.letters, next.letters);
    bool const areWords = fewer > 1 && more > 3;  // not a fraction
    if (isBelow && areWords && std::abs(line.right - next.right) < kVeryPlace * size) {
      line.isStretched = next.isStretched = true;
    }
  }
}

// ---- Pieces that were drawn at other times --------------------------------------------------------------------------

// What stands beside each other at one height is of one line, whatever the bases of its fonts are.
void LineFinder::LevelFonts() {
  constexpr uint32_t kFewest = 4;  // letters: others may be signs beside each other
  constexpr size_t kMostBeside = 300;
  std::vector<uint32_t> order(pieces_.size());  // downwards
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(),
                   [&](uint32_t a, uint32_t b) { return pieces_[a].base > pieces_[b].base; });
  auto const lookOf = [this](Piece const& piece) { return page_.glyphs[piece.begin].look; };
  std::vector<uint32_t> letters(page_.looks.size());
  for (Piece const& piece : pieces_) letters[lookOf(piece)] += piece.letters;
  std::vector<std::pair<uint32_t, float>> moved;
  for (size_t i = 0; i < order.size(); i++) {
    Piece const& high = pieces_[order[i]];
    for (size_t k = i + 1; k < order.size() && k < i + kMostBeside; k++) {
      Piece const& low = pieces_[order[k]];
      if (high.base - low.base > high.size) break;
      float const gap = std::max(high.left - low.right, low.left - high.right);
      if (high.direction == low.direction && high.owner == low.owner &&
          std::min(high.letters, low.letters) >= kFewest && std::abs(gap) < kLargestJoint * high.size &&
          AreLevelInTwoFonts(high, high.base, low, low.base)) {
        bool const isHighMain = letters[lookOf(high)] > letters[lookOf(low)];
        moved.emplace_back(order[isHighMain ? k : i], isHighMain ? high.base : low.base);
      }
    }
  }
  for (auto const& [piece, base] : moved) {
    pieces_[piece].base = base;
    pieces_[piece].isLevelled = true;
  }
}

// Some programs draw all raised and lowered letters of a page before or behind its lines, which leave room for them.
void LineFinder::LevelSmallPieces() {
  constexpr uint32_t kMostLetters = 3;
  constexpr size_t kMostBeside = 50;
  std::vector<uint32_t> order(pieces_.size());  // downwards
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(),
                   [&](uint32_t a, uint32_t b) { return pieces_[a].base > pieces_[b].base; });
  struct Room {
    uint32_t piece, glyph;
    float base;
  };
  std::vector<Room> rooms;
  for (size_t i = 0; i < order.size(); i++) {
    Piece const& small = pieces_[order[i]];
    if (small.letters > kMostLetters) continue;
    for (int const step : {-1, 1}) {
      size_t place = i;
      for (size_t seen = 0; seen < kMostBeside; seen++) {
        place += step;  // wraps around
        if (place >= order.size() || std::abs(pieces_[order[place]].base - small.base) > small.size) break;
        Piece const& line = pieces_[order[place]];
        uint32_t const glyph = FindRoomFor(small, line);
        if (glyph == kNone) continue;
        rooms.push_back({order[i], glyph, line.base});
        break;
      }
    }
  }
  // A raised and a lowered one over each other would mix letter by letter.
  auto const leftOf = [this](Room const& room) { return pieces_[room.piece].left; };
  std::stable_sort(rooms.begin(), rooms.end(), [&](Room const& a, Room const& b) {
    return std::make_pair(a.base, leftOf(a)) < std::make_pair(b.base, leftOf(b));
  });
  std::set<uint32_t> mixed;
  for (size_t i = 1; i < rooms.size(); i++) {
    Room const &one = rooms[i - 1], &other = rooms[i];
    if (one.base != other.base || one.piece == other.piece || leftOf(other) >= pieces_[one.piece].right) continue;
    mixed.insert({one.piece, other.piece});
  }
  for (Room const& room : rooms) {
    if (mixed.count(room.piece)) continue;
    pieces_[room.piece].base = room.base;
    pieces_[room.piece].isInParagraph = false;  // with others that were drawn next
    float const right = pieces_[room.piece].right;
    for (uint32_t i = room.glyph; i < page_.glyphs.size() && page_.glyphs[i].kind == CharacterKind::Blank; i++) {
      Glyph& blank = page_.glyphs[i];  // which makes the room
      blank.start = std::max(blank.start, right);
      blank.end = std::max(blank.end, right);
    }
  }
}

bool LineFinder::IsNumber(Piece const& piece) const {
  return std::all_of(page_.glyphs.begin() + piece.begin, page_.glyphs.begin() + piece.end, [](Glyph const& glyph) {
    return glyph.kind == CharacterKind::Blank || (glyph.length == 1 && IsDigit(*glyph.text));
  });
}

// For a raised or lowered letter that stands in a gap of a line, or at its end, right behind the letter before: the
// glyph behind that one. A raised number may also begin a line, or a fraction in it. Else kNone.
uint32_t LineFinder::FindRoomFor(Piece const& small, Piece const& line) const {
  constexpr float kMostSize = 0.8F, kNear = 0.15F, kBlank = 0.4F;
  bool const isInvisible = LookOf(page_.glyphs[small.begin]).isInvisible;  // recognised letters have any size
  if (isInvisible || small.size > kMostSize * line.size || small.direction != line.direction ||
      small.owner != line.owner || !line.isSorted || line.end == small.begin || small.end == line.begin)
    return kNone;
  float const overlap = std::min(small.base + small.ascent, line.base + line.ascent) -
                        std::max(small.base + small.descent, line.base + line.descent);
  if (overlap * 3 < small.ascent - small.descent) return kNone;
  float const near = kNear * line.size;
  bool const isRaisedNumber = small.base > line.base + near && IsNumber(small);
  if (small.left < line.left) {
    float const gap = line.left - small.right;
    return isRaisedNumber && gap > -near && gap < kBlank * line.size ? line.begin : kNone;
  }
  uint32_t const next = FirstFrom(line, (small.left + small.right) / 2);
  uint32_t before = next, behind = next;
  while (before > line.begin && page_.glyphs[before - 1].kind == CharacterKind::Blank) before--;
  while (behind < line.end && page_.glyphs[behind].kind == CharacterKind::Blank) behind++;
  if (behind < line.end && page_.glyphs[behind].start <= small.right - near) return kNone;
  bool const isBehind = before > line.begin && (isRaisedNumber || EndsWord(page_.glyphs[before - 1])) &&
                        std::abs(page_.glyphs[before - 1].end - small.left) < near;
  if (isBehind) return before;
  // Such as those of sentences in laws, and of verses.
  bool const hasRoom = before == line.begin || page_.glyphs[before - 1].end < small.left + near,
             isBefore = behind < line.end && page_.glyphs[behind].start < small.right + near;
  return isRaisedNumber && hasRoom && isBefore ? next : kNone;
}

// An initial of several lines stands at the foot of the last one, but belongs to the first.
void LineFinder::LevelInitials() {
  constexpr float kLeastSize = 1.8F, kFarthest = 1.5F, kHeight = 0.75F;
  constexpr int kMostBeside = 300;
  std::vector<uint32_t> order;  // upwards
  for (uint32_t i = 0; i < pieces_.size(); i++) {
    Piece& piece = pieces_[i];
    Glyph const& letter = page_.glyphs[piece.begin];
    if (!letter.length || !IsCapitalLetter(CharacterAt(letter.Text(), 0))) continue;
    float const size = LookOf(letter).size, base = letter.base, end = letter.end;
    float highest = -HUGE_VALF, lowest = HUGE_VALF, sizeOfLine = 0;
    auto const take = [&](float baseOfLine, float itsSize) {
      if (itsSize * kLeastSize > size) return;
      lowest = std::min(lowest, baseOfLine);
      if (baseOfLine > highest) highest = baseOfLine, sizeOfLine = itsSize;
    };
    if (piece.letters > 1) {  // those of the first line, drawn right behind it
      Glyph const& next = page_.glyphs[piece.begin + 1];
      take(next.base, LookOf(next).size);
      if (sizeOfLine == 0) continue;
    }
    if (order.empty()) {
      order.resize(pieces_.size());
      std::iota(order.begin(), order.end(), 0);
      std::stable_sort(order.begin(), order.end(),
                       [&](uint32_t a, uint32_t b) { return pieces_[a].base < pieces_[b].base; });
    }
    auto other = std::partition_point(order.begin(), order.end(), [&](uint32_t number) {
      return pieces_[number].base < base - size / (2 * kLeastSize);
    });
    for (int count = 0; count < kMostBeside && other != order.end(); ++other, ++count) {
      Piece const& line = pieces_[*other];
      if (line.base > base + kHeight * size) break;
      if (*other == i || line.direction != piece.direction || line.owner != piece.owner) continue;
      if (line.left > end - kSamePlace * line.size) {
        if (line.left < end + kFarthest * line.size) take(line.base, line.size);
      } else if (line.right > end && line.base > base + size / 8) {
        highest = -HUGE_VALF;  // nothing makes room for it
        break;
      }
    }
    if (highest - lowest <= sizeOfLine / 2) continue;
    piece.base = highest;
    piece.size = sizeOfLine;
    piece.isInitial = piece.letters == 1;
  }
}

// Of those that reach equally far, the one drawn last covers the other.
bool ReachesFarther(Piece const& a, Piece const& b) {
  float const farther = a.right - b.right;
  return std::abs(farther) > 0.1F * a.size ? farther > 0 : a.begin > b.begin;
}

void LineFinder::FindGutters(std::vector<std::vector<uint32_t>> const& rows) {
  for (std::vector<uint32_t> const& row : rows) {
    for (size_t i = 1; i < row.size(); i++) {
      Piece const &left = pieces_[row[i - 1]], &right = pieces_[row[i]];
      bool const isNarrow = right.left > left.right && right.left - left.right < kLargestJoint * left.size;
      if (isNarrow && left.end != right.begin) gutters_.emplace_back(left.right, right.left);
    }
  }
  std::sort(gutters_.begin(), gutters_.end());
}

// Whether a column ends right before the next one begins, as numbers do before names: their edges are the same in
// several rows.
bool LineFinder::IsGutterBetween(Piece const& left, Piece const& right) const {
  constexpr int kFewest = 3;              // rows
  constexpr std::ptrdiff_t kMost = 1000;  // real pages have less there
  auto const countIn = [&](Piece const& piece) {
    return std::count_if(page_.glyphs.begin() + piece.begin, page_.glyphs.begin() + piece.end, [](Glyph const& glyph) {
      return glyph.length && (IsLetter(*glyph.text) || IsDigit(*glyph.text));
    });
  };
  float const near = kVeryPlace * left.size;
  auto const from = std::lower_bound(gutters_.begin(), gutters_.end(), std::make_pair(left.right - near, -HUGE_VALF)),
             last = from + std::min(kMost, gutters_.end() - from);
  auto const rows = std::count_if(from, last, [&](std::pair<float, float> const& gutter) {
    return gutter.first < left.right + near && std::abs(gutter.second - right.left) < near;
  });
  char16_t const first = page_.glyphs[right.begin].length ? *page_.glyphs[right.begin].text : u' ';
  return rows >= kFewest && (IsLetter(first) || IsDigit(first)) && std::min(countIn(left), countIn(right)) > 2;
}

// Drivers of printers draw pages with transparency in strips, each with all text that is seen there: the letters on an
// edge are in both, and cut in two.
void LineFinder::FindStrips(std::vector<std::vector<uint32_t>> const& rows) {
  for (std::vector<uint32_t> const& row : rows) {
    for (size_t i = 1; i < row.size(); i++) {
      Piece const &left = pieces_[row[i - 1]], &right = pieces_[row[i]];
      Glyph const &last = page_.glyphs[left.end - 1], &first = page_.glyphs[right.begin];
      if (!IsSameLetter(last, first)) continue;
      Box const &before = page_.WindowOf(left.end - 1).box, &behind = page_.WindowOf(right.begin).box;
      auto const edge = static_cast<float>(before.right);
      bool const isCut = std::abs(behind.left - edge) < kVeryPlace * left.size && last.end > edge && first.start < edge;
      if (isCut) strips_.emplace_back(left.direction, edge);
    }
  }
  std::sort(strips_.begin(), strips_.end());
}

// Whether a line goes on where the next strip begins, which leaves out the first half of a letter.
bool LineFinder::GoesOnInNextStrip(Piece& left, Piece const& right) {
  constexpr size_t kFewest = 3;  // letters that the edges of a page cut
  Glyph &last = page_.glyphs[left.end - 1], &first = page_.glyphs[right.begin];
  float const near = kNextPlace * left.size;
  if (right.left < last.start - near) return false;
  auto const shown = shownNext_.find(left.end - 1);
  // There may be a letter cut in two before it, or a blank behind. Another strip above may show the same.
  bool const isShown =
      shown != shownNext_.end() && std::abs(page_.glyphs[shown->second].start - first.start) < left.size;
  if (!isShown) {
    if (strips_.size() < kFewest || right.left - left.right > kLargestJoint * left.size) return false;
    auto const [begin, end] = std::minmax(left.right, right.left);
    auto const from = std::lower_bound(strips_.begin(), strips_.end(), std::pair(left.direction, begin - near)),
               to = std::upper_bound(from, strips_.end(), std::pair(left.direction, end + near));
    if (from == to) return false;
  }
  if (!options_.preserveRedundantChars && IsSameLetter(last, first)) {
    Drop(last);
    left.letters--;
    page_.doubles.push_back({left.end - 1, right.begin});
  }
  last.isCutBehind = first.isCutBefore = false;
  return true;
}

// Whether one was drawn in a row of cells, and the other later, as a line of the cell beside it. Only the blank edges
// of the cells are between them, which may be narrower than a space.
bool LineFinder::AreCells(Piece const& left, Piece const& right) const {
  if (right.left - left.right < 0.1F * left.size) return false;
  Piece const &first = left.begin < right.begin ? left : right, &later = &first == &left ? right : left;
  auto const isLike = [&](Piece const& other) {
    return other.direction == first.direction && std::abs(other.size - first.size) < kVeryPlace * first.size;
  };
  auto const isOfRow = [&](Piece const& other) {
    return isLike(other) && std::abs(other.base - first.base) < kVeryPlace * first.size &&
           (other.left > later.right || other.right < later.left);
  };
  auto const isInCell = [&](Piece const& other, Piece const& line) {
    float const step = std::abs(other.base - line.base),
                apart = std::min({std::abs(other.left - line.left), std::abs(other.right - line.right),
                                  std::abs(other.left + other.right - line.left - line.right) / 2});
    return isLike(other) && other.letters > 2 && step > 0.7F * first.size && step < 2.2F * first.size &&
           apart < kVeryPlace * first.size;
  };
  auto const isOfCell = [&](Piece const& other) { return isInCell(other, later); };
  auto const isBeside = [&](Piece const& piece, auto is) {  // in the order of drawing
    size_t const place = &piece - pieces_.data();
    return (place > 0 && is(pieces_[place - 1])) || (place + 1 < pieces_.size() && is(pieces_[place + 1]));
  };
  if (page_.Has(CharacterKind::RightToLeft)) {  // signs and digits of other fonts fill gaps of a line, too
    return isLike(later) && HasBothDirections(later) && isBeside(first, [&](Piece const& other) {
             return isOfRow(other) && (other.left > later.right) == (later.left > first.left);
           });
  }
  // In spreadsheets the last line of a cell is level with the others: the first one is drawn next, above these.
  size_t const next = &first - pieces_.data() + 1;
  auto const isHigherInCell = [&](Piece const& other) {
    return isLike(other) && other.base - first.base > 0.7F * first.size &&
           std::abs(other.left - later.left) < kVeryPlace * first.size;
  };
  if (!isLike(later) || std::abs(later.base - first.base) > kVeryPlace * first.size) return false;
  auto const isRepeated = [&](Piece const& piece) {  // below each other, as currencies are behind their amounts
    return isBeside(piece, [&](Piece const& other) {
      return isLike(other) && other.letters == piece.letters && std::abs(other.base - piece.base) > 0.7F * first.size &&
             std::abs(other.left - piece.left) + std::abs(other.right - piece.right) < kVeryPlace * first.size;
    });
  };
  if (!isRepeated(left) && !isRepeated(right) && IsGutterBetween(left, right)) return true;
  // Browsers draw all lines of a cell before the next one.
  Piece const& below = pieces_[next];
  bool const endsCell =
      below.base < first.base && isInCell(below, first) && (below.right < later.left || below.left > later.right);
  if (endsCell && isBeside(first, isOfRow)) return true;
  // In a sheet of two columns, nothing else may stand in that row, but others above and below, a whole row away.
  auto const isInColumn = [&](Piece const& other) {
    return isLike(other) && other.letters > 2 && std::abs(other.left - first.left) < kVeryPlace * first.size &&
           std::abs(other.base - first.base) > 2.2F * first.size;
  };
  return later.letters > 2 && (isBeside(first, isOfRow) || isHigherInCell(below) || isBeside(first, isInColumn)) &&
         isBeside(later, isOfCell);
}

bool LineFinder::HasBothDirections(Piece const& piece) const {
  bool hasLeft = false, hasRight = false;
  for (uint32_t i = piece.begin; i < piece.end; i++) {
    Glyph const& glyph = page_.glyphs[i];
    bool const isRight = glyph.kind == CharacterKind::RightToLeft;
    hasRight = hasRight || isRight;
    hasLeft = hasLeft || (!isRight && glyph.length && (IsLetter(glyph.text[0]) || IsDigit(glyph.text[0])));
  }
  return hasLeft && hasRight;
}

// Whether a line goes on behind a raised or lowered letter, or a fraction.
bool LineFinder::HasIndexBetween(Piece const& left, Piece const& right) const {
  constexpr uint32_t kMost = 6;  // glyphs
  if (right.begin <= left.end || right.begin - left.end > kMost) return false;
  float const size = std::max(left.size, right.size);
  return std::all_of(page_.glyphs.begin() + left.end, page_.glyphs.begin() + right.begin, [&](Glyph const& glyph) {
    return glyph.start > left.right - kSamePlace * size && std::abs(glyph.base - right.base) < 0.9F * size;
  });
}

// Whether the one behind continues the line.
bool LineFinder::Belong(Piece& left, Piece& right) {
  if (left.isInitial || GoesOnInNextStrip(left, right)) return true;
  float const size = std::max(left.size, right.size), gap = right.left - left.right;
  if (gap > kLargestJoint * size) return false;
  // What reaches farther stays whole, for others may repeat it, too.
  Piece &farther = ReachesFarther(right, left) ? right : left, &other = &farther == &left ? right : left;
  auto const isRepeated = [&] {
    return !options_.preserveRedundantChars && (DropDoubles(other, farther) || DropDoubles(farther, other));
  };
  // Drawings have hidden names of parts beside and over the values that are seen. Where one goes on where the other one
  // ends, they are a line whose text stands for pictures.
  if (IsInvisible(left) != IsInvisible(right)) {
    float const near = 0.05F * size;
    bool const goesOn =
        std::abs(gap) < near && std::abs(left.base - right.base) < near && std::abs(left.size - right.size) < near;
    return goesOn || isRepeated();
  }
  uint32_t next = left.end;
  while (next < right.begin && page_.glyphs[next].kind == CharacterKind::Double) next++;
  bool const isNext = next == right.begin;
  // Names of pins in schematics are narrower than that as a whole.
  float const width = std::min(left.right - left.left, right.right - right.left);
  bool const areOver = left.letters > 1 && right.letters > 1 && gap < -width / 2;
  if (gap > -0.25F * size && !areOver) {
    // The first line of a clause may be indented. Where a column ends, nothing else of the same text follows.
    bool const isEnd = left.isStretched && (right.isInParagraph || right.isStretched),
               areInParagraphs =
                   (isEnd || (left.isInParagraph && right.isInParagraph)) && !HasIndexBetween(left, right);
    return isNext || !(areInParagraphs || AreCells(left, right));
  }
  if (isRepeated()) return true;
  // One text over another is none of it, but letters may be drawn one by one, and accents after them.
  constexpr uint32_t kFew = 3;
  if (right.letters < kFew) return !LiesOver(right, left);
  if (left.letters < kFew) return !LiesOver(left, right);
  return StandsInGaps(right, left);
}

// Whether no letter of one lies over any of the other, in text from right to left. Where a font lacks signs or digits,
// programs draw those of a line in another one, after its letters.
bool LineFinder::StandsInGaps(Piece const& one, Piece const& other) const {
  if (!one.isSorted || !other.isSorted || !page_.Has(CharacterKind::RightToLeft)) return false;
  if (std::abs(one.base - other.base) > kVeryPlace * one.size) return false;  // as in charts
  constexpr float kMost = 0.2F;                                               // of a letter
  uint32_t next = other.begin;
  for (uint32_t i = one.begin; i < one.end; i++) {
    Glyph const& glyph = page_.glyphs[i];
    if (glyph.kind == CharacterKind::Blank || !glyph.length) continue;
    while (next < other.end && page_.glyphs[next].end <= glyph.start) next++;
    for (uint32_t k = next; k < other.end && page_.glyphs[k].start < glyph.end; k++) {
      Glyph const& below = page_.glyphs[k];
      if (below.kind == CharacterKind::Blank || !below.length) continue;
      float const both = std::min(glyph.end, below.end) - std::max(glyph.start, below.start);
      if (both > kMost * std::min(glyph.end - glyph.start, below.end - below.start)) return false;
    }
  }
  return true;
}

// The first glyph that does not begin before the place. The piece must be sorted.
uint32_t LineFinder::FirstFrom(Piece const& piece, float place) const {
  auto const glyphs = page_.glyphs.begin();
  auto const isBefore = [](Glyph const& glyph, float other) { return glyph.start < other; };
  return static_cast<uint32_t>(std::lower_bound(glyphs + piece.begin, glyphs + piece.end, place, isBefore) - glyphs);
}

// Whether letters hide or repeat others on their line, or stand where a cell of a table hides these.
bool LineFinder::LiesOver(Piece const& letters, Piece const& line) const {
  if (!line.isSorted) return false;
  int repeated = 0;
  for (uint32_t i = letters.begin; i < letters.end; i++) {
    Glyph const& glyph = page_.glyphs[i];
    if (glyph.kind == CharacterKind::Blank) continue;  // which clips around single letters cut off
    uint32_t const next = FirstFrom(line, (glyph.start + glyph.end) / 2);
    if (next == line.begin) continue;
    Glyph const& below = page_.glyphs[next - 1];
    repeated += IsSameLetter(below, glyph);
    if (glyph.isCutOff != below.isCutOff || Hides(glyph, below) || HasNoRoom(glyph, line, next)) return true;
  }
  return repeated > 1 && !options_.preserveRedundantChars;  // as recognised text may have "2," over "2,550"
}

// Whether one letter lies over another one, which it does not repeat.
bool LineFinder::Hides(Glyph const& glyph, Glyph const& below) const {
  if (glyph.kind != CharacterKind::Other || below.kind != CharacterKind::Other) return false;
  if (!glyph.length && !below.length) return false;  // such as strokes that stretch Arabic words
  float const middle = (glyph.start + glyph.end) / 2, edge = (below.end - below.start) / 4;
  return middle > below.start + edge && middle < below.end - edge &&
         std::abs(glyph.base - below.base) <= kSameBase * LookOf(below).size && !IsSameLetter(below, glyph);
}

// Whether letters of a line take more than half the room of another one, which repeats none of them. `next` is the
// first behind its middle.
bool LineFinder::HasNoRoom(Glyph const& glyph, Piece const& line, uint32_t next) const {
  if (glyph.kind != CharacterKind::Other) return false;
  float taken = 0;
  for (uint32_t i = next - std::min(next - line.begin, 2U); i < std::min(next + 1, line.end); i++) {
    Glyph const& below = page_.glyphs[i];
    if (IsSameLetter(below, glyph)) return false;
    bool const isLevel = std::abs(glyph.base - below.base) <= kSameBase * LookOf(below).size;
    if (below.kind != CharacterKind::Other || !isLevel) continue;
    taken += std::max(0.0F, std::min(glyph.end, below.end) - std::max(glyph.start, below.start));
  }
  return taken * 2 > glyph.end - glyph.start;
}

// Whether a word goes on from the glyph before this one.
bool LineFinder::IsWithinWord(Piece const& piece, uint32_t glyph) const {
  if (glyph == piece.begin || glyph >= piece.end) return false;
  Glyph const &before = page_.glyphs[glyph - 1], &next = page_.glyphs[glyph];
  return before.kind != CharacterKind::Blank && next.kind != CharacterKind::Blank &&
         next.start - before.end < kSamePlace * piece.size;
}

bool LineFinder::HasLetterBetween(uint32_t before, uint32_t next) const {
  for (uint32_t i = before + 1; i < next; i++) {
    if (page_.glyphs[i].length && page_.glyphs[i].kind != CharacterKind::Blank) return true;
  }
  return false;
}

// Where one piece repeats another, it loses the words that the other has as well. True when nothing is left of it that
// would lie over the other.
bool LineFinder::DropDoubles(Piece& piece, Piece const& over) {
  if (!piece.isSorted || !over.isSorted || over.letters * 10 < piece.letters * 9) return false;
  ownLetters_.clear();
  size_t doubles = 0, covered = 0;
  bool isExact = true, skips = false;  // letters of the other that stand between those repeated
  uint32_t other = FirstFrom(over, piece.left - kSamePlace * piece.size);
  float shift = 0;  // from a letter to the one it repeats: it may grow, as in another font
  for (uint32_t i = piece.begin; i < piece.end; i++) {
    Glyph const& glyph = page_.glyphs[i];
    if (!glyph.length || glyph.kind == CharacterKind::Blank) continue;
    float const near = std::min(kSamePlace * LookOf(glyph).size, glyph.end - glyph.start),
                from = glyph.start + shift - near;
    while (other < over.end && page_.glyphs[other].start < from) other++;
    uint32_t same = other;
    uint32_t const last = std::min(other + 3, over.end);
    while (same < last && !IsSameLetter(page_.glyphs[same], glyph, shift)) same++;
    if (same < last) {
      shift = page_.glyphs[same].start - glyph.start;
      isExact = isExact && std::abs(shift) < kVeryPlace * LookOf(glyph).size;
      skips = skips || (doubles && HasLetterBetween(ownLetters_.back().same, same));
      doubles++;
    }
    ownLetters_.push_back({i, same < last ? same : kNone});
    // Where each word is drawn twice at once, the second one and the next word are a piece.
    float const middle = MiddleOf(glyph);
    covered += same < last || (middle > over.left && middle < over.right);
  }
  if (doubles * 10 < covered * 9 || !doubles) return false;
  if (isExact && doubles == ownLetters_.size() && (doubles == 1 || skips)) {
    // Drivers of printers draw letters of a table again where they reach into the next row.
    for (uint32_t i = piece.begin; i < piece.end; i++) Drop(page_.glyphs[i]);
    for (Letter const& letter : ownLetters_) page_.doubles.push_back({letter.glyph, letter.same});
    piece.letters = 0;
    return true;
  }
  auto const areNext = [&](uint32_t before, uint32_t next) {  // nothing else is between them
    for (uint32_t i = before + 1; i < next; i++) {
      if (page_.glyphs[i].length) return false;
    }
    return before < next;
  };
  // What draws something but has no text goes with the letters beside it.
  auto const isSilent = [&](uint32_t i) {
    return !page_.glyphs[i].length && page_.glyphs[i].kind == CharacterKind::Other;
  };
  auto const beginsWord = [&](uint32_t glyph) {
    while (glyph > over.begin && isSilent(glyph - 1)) glyph--;
    return !IsWithinWord(over, glyph);
  };
  auto const endsWord = [&](uint32_t glyph) {
    do glyph++;
    while (glyph < over.end && isSilent(glyph));
    return !IsWithinWord(over, glyph);
  };
  bool isClear = true;
  for (size_t begin = 0, end; begin < ownLetters_.size(); begin = end) {
    bool isDouble = ownLetters_[begin].same != kNone && beginsWord(ownLetters_[begin].same);
    for (end = begin; end == begin || (end < ownLetters_.size() && IsWithinWord(piece, ownLetters_[end].glyph));
         end++) {
      uint32_t const same = ownLetters_[end].same;
      isDouble = isDouble && same != kNone && (end == begin || areNext(ownLetters_[end - 1].same, same));
    }
    isDouble = isDouble && endsWord(ownLetters_[end - 1].same);
    if (isDouble) {  // with the blanks behind it
      uint32_t const next = end < ownLetters_.size() ? ownLetters_[end].glyph : piece.end;
      for (uint32_t i = ownLetters_[begin].glyph; i < next; i++) Drop(page_.glyphs[i]);
      for (size_t i = begin; i < end; i++) page_.doubles.push_back({ownLetters_[i].glyph, ownLetters_[i].same});
      piece.letters -= static_cast<uint32_t>(end - begin);
      continue;
    }
    for (size_t i = begin; i < end; i++) {
      float const middle = MiddleOf(page_.glyphs[ownLetters_[i].glyph]);
      if (middle > over.left && middle < over.right) isClear = false;
    }
  }
  return isClear;
}

// Pieces that stand on one line each, however far apart, from left to right.
std::vector<std::vector<uint32_t>> LineFinder::FindRows() const {
  std::vector<uint32_t> order(pieces_.size());
  std::iota(order.begin(), order.end(), 0);
  auto const at = [&](uint32_t i) -> Piece const& { return pieces_[i]; };
  std::sort(order.begin(), order.end(), [&](uint32_t a, uint32_t b) {
    if (at(a).direction != at(b).direction) return at(a).direction < at(b).direction;
    return at(a).base != at(b).base ? at(a).base > at(b).base : a < b;
  });
  std::vector<std::vector<uint32_t>> rows;
  for (auto begin = order.begin(), end = begin; begin != order.end(); begin = end) {
    Piece const& first = at(*begin);
    end = std::find_if(begin + 1, order.end(), [&](uint32_t number) {
      float const most = kSameBase * std::min(at(number).size, first.size);
      return at(number).direction != first.direction || first.base - at(number).base > most;
    });
    std::sort(begin, end,
              [&](uint32_t a, uint32_t b) { return at(a).left != at(b).left ? at(a).left < at(b).left : a < b; });
    rows.emplace_back(begin, end);
  }
  return rows;
}

void LineFinder::JoinPieces() {
  std::vector<std::vector<uint32_t>> const rows = FindRows();
  FindGutters(rows);
  FindStrips(rows);
  auto const at = [&](uint32_t i) -> Piece const& { return pieces_[i]; };
  std::vector<uint32_t> line;
  for (std::vector<uint32_t> const& row : rows) {
    line.assign(1, row[0]);
    uint32_t last = row[0];  // that reaches farthest
    for (size_t i = 1; i < row.size(); i++) {
      uint32_t const next = row[i];
      if (at(next).owner != at(last).owner || !Belong(pieces_[last], pieces_[next])) {
        AddLine(line);
        line.clear();
        last = next;
      }
      line.push_back(next);
      if (!at(last).letters || (at(next).letters && ReachesFarther(at(next), at(last)))) last = next;
    }
    AddLine(line);
  }
  std::sort(result_.lines.begin(), result_.lines.end(), [](Line const& a, Line const& b) { return a.drawn < b.drawn; });
}

void LineFinder::AddLine(std::vector<uint32_t> const& pieces) {
  Piece const& first = pieces_[pieces[0]];
  auto const begin = static_cast<uint32_t>(result_.glyphs.size());
  Line line{begin, begin, first.left, first.right, first.base, first.size, UINT32_MAX, first.direction, first.owner};
  bool isSorted = letters_.empty();
  for (uint32_t const number : pieces) {
    Piece const& piece = pieces_[number];
    isSorted = isSorted && (number == pieces[0] || piece.left >= line.right);
    line.left = std::min(line.left, piece.left);
    line.right = std::max(line.right, piece.right);
    if (!piece.isInitial && !piece.isLevelled) line.drawn = std::min(line.drawn, piece.begin);
    if (piece.size > line.size) line.size = piece.size, line.base = piece.base;
    size_t const before = result_.glyphs.size();
    result_.glyphs.resize(before + piece.end - piece.begin);
    std::iota(result_.glyphs.begin() + before, result_.glyphs.end(), piece.begin);
  }
  if (line.drawn == UINT32_MAX) line.drawn = first.begin;
  if (page_.Has(CharacterKind::Double)) {
    auto const isDouble = [&](uint32_t i) { return page_.glyphs[i].kind == CharacterKind::Double; };
    result_.glyphs.erase(std::remove_if(result_.glyphs.begin() + line.begin, result_.glyphs.end(), isDouble),
                         result_.glyphs.end());
  }
  line.end = static_cast<uint32_t>(result_.glyphs.size());
  if (line.begin == line.end) return;
  if (!isSorted && !options_.disableCharReordering) SortGlyphs(line);
  if (page_.Has(CharacterKind::Combining) || page_.Has(CharacterKind::Accent)) {
    JoinAccents(page_, letters_, result_.glyphs.data() + line.begin, line.end - line.begin);
  }
  result_.lines.push_back(line);
}

// From left to right by their middles, since letters may reach over others and into blanks, and marks behind their
// letters. What goes on from the glyph drawn before stays behind it, however narrow the spacing is.
void LineFinder::SortGlyphs(Line const& line) {
  struct Placed {
    float place;
    uint32_t letter, glyph;
  };
  std::vector<Placed> placed;
  placed.reserve(line.end - line.begin);
  for (uint32_t i = line.begin; i < line.end; i++) {
    uint32_t const number = result_.glyphs[i], letter = LetterOf(number);
    Glyph const& glyph = page_.glyphs[letter];
    float place = glyph.kind == CharacterKind::Blank ? glyph.start : MiddleOf(glyph);
    bool const isNext = letter == number && i > line.begin && result_.glyphs[i - 1] + 1 == number;
    if (isNext && GoesOn(page_.glyphs[number - 1], glyph)) place = std::max(place, placed.back().place);
    placed.push_back({place, letter, number});
  }
  // Marks that were drawn before their letter, as text from right to left is, are read back from there.
  auto const steps = [](Placed const& a) { return a.glyph <= a.letter ? a.letter - a.glyph : a.glyph; };
  std::sort(placed.begin(), placed.end(), [&](Placed const& a, Placed const& b) {
    if (a.letter != b.letter) return a.place != b.place ? a.place < b.place : a.letter < b.letter;
    return steps(a) < steps(b);
  });
  for (size_t i = 0; i < placed.size(); i++) result_.glyphs[line.begin + i] = placed[i].glyph;
}

}  // namespace

// The letters are as high as they are wide. Their fonts may have any size.
bool RunsDown(Glyph const& above, Glyph const& below) {
  if (!IsUpright(above) || !IsUpright(below)) return false;
  float const em = above.end - above.start, step = above.base - below.base;
  return std::abs(below.end - below.start - em) < 0.1F * em && std::abs(below.start - above.start) < 0.2F * em &&
         step > 0.8F * em && step < 1.5F * em;
}

void FitBetweenLines(PageGlyphs& page, Lines const& lines) {
  constexpr float kClosest = 0.6F, kFarthest = 1.2F;   // ems from a line to the next one; what is closer is part of it
  constexpr float kAbove = 0.8F, kBelow = 1 - kAbove;  // of that, what each has above and below its base
  constexpr float kLeastAbove = 0.7F, kLeastBelow = kBelow;  // ems that letters need
  std::vector<Line const*> order;                            // downwards
  for (Line const& line : lines.lines) {
    if (page.looks[page.glyphs[lines.glyphs[line.begin]].look].isInvisible) order.push_back(&line);
  }
  std::stable_sort(order.begin(), order.end(), [](Line const* a, Line const* b) {
    return a->direction != b->direction ? a->direction < b->direction : a->base > b->base;
  });
  auto const distanceTo = [&](size_t place, int step) {  // the next line, up or down; 0: none is close
    constexpr int kMost = 1000;
    Line const& line = *order[place];
    for (int i = 0; i < kMost; i++) {
      place += step;  // wraps around
      if (place >= order.size() || order[place]->direction != line.direction) return 0.0F;
      Line const& other = *order[place];
      float const distance = std::abs(other.base - line.base);
      if (distance > kFarthest * line.size) return 0.0F;
      bool const isBeside = other.right <= line.left || other.left >= line.right;
      if (!isBeside && distance > kClosest * line.size) return distance;
    }
    return 0.0F;
  };
  std::map<std::tuple<uint32_t, float, float>, uint32_t> lower;  // looks by what they are else
  for (size_t i = 0; i < order.size(); i++) {
    float const above = distanceTo(i, -1), below = distanceTo(i, 1);
    if (above == 0 && below == 0) continue;
    auto const fit = [&](uint32_t number) {
      GlyphLook look = page.looks[number];
      if (above > 0) look.ascent = std::min(look.ascent, std::max(kAbove * above, kLeastAbove * look.size));
      if (below > 0) look.descent = std::max(look.descent, -std::max(kBelow * below, kLeastBelow * look.size));
      auto const [known, isNew] =
          lower.try_emplace({number, look.ascent, look.descent}, static_cast<uint32_t>(page.looks.size()));
      if (isNew) page.looks.push_back(std::move(look));
      return known->second;
    };
    uint32_t last = UINT32_MAX, fitting = 0;
    for (uint32_t k = order[i]->begin; k < order[i]->end; k++) {
      uint32_t& number = page.glyphs[lines.glyphs[k]].look;
      if (number != last) last = number, fitting = fit(number);
      number = fitting;
    }
  }
}

Lines FindLines(PageGlyphs& page, WordOptions const& options) { return LineFinder(page, options).Find(); }
