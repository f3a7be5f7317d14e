#include "engine/words/later_text.h"

#include <iterator>
#include <set>

#include "engine/base/letters.h"

namespace {

bool IsBelow(Line const& line, Line const& above) {
  float const step = above.base - line.base;
  return step > 0.3F * above.size && step < 3 * above.size && line.left < above.right && line.right > above.left;
}

void Append(std::vector<uint32_t>& lines, std::vector<uint32_t> const& others) {
  lines.insert(lines.end(), others.begin(), others.end());
}

}  // namespace

// Spreadsheets draw the plain cells of a page row by row, and then those in two scripts, such as "打印机 LaserJet".
void LaterText::PutLaterCellsIntoRows(std::vector<uint32_t>& lines) {
  auto const isAbove = [&](uint32_t line, uint32_t next) {
    return At(next).base > At(line).base + 0.3F * At(line).size || At(next).owner;
  };
  auto const endOfRows = [&](Place begin) {  // which go down the page
    Place const last = std::adjacent_find(begin, lines.cend(), isAbove);
    return last == lines.end() ? last : last + 1;
  };
  Moves moves;
  Place first = lines.begin();
  for (Place later = endOfRows(first), end; later != lines.end(); later = end) {
    end = endOfRows(later);
    if (!FindRoomForCells(first, later, end, moves)) first = later;
  }
  laterCells_ = moves.moved;
  PutIntoRows(lines, moves);
}

void LaterText::PutIntoRows(std::vector<uint32_t>& lines, Moves const& moves) {
  if (moves.moved.empty()) return;
  inRows_.insert(moves.moved.begin(), moves.moved.end());
  Move(lines, moves.moved, moves.before, moves.behind);
}

// Spreadsheets draw each cell as it is read: from left to right, the first letter stands at its beginning, or the last
// one at its end.
bool LaterText::RunsFromLeft(uint32_t line) const {
  if (!laterCells_.count(line)) return false;
  auto const begin = lines_.glyphs.begin() + At(line).begin, end = lines_.glyphs.begin() + At(line).end;
  return *begin == At(line).drawn || std::max_element(begin, end) == end - 1;
}

// Whether the later lines stand beside those of the rows before, and in most of these between others. On pages that are
// read from the left, PutNumbersBehindNames finds names that stand before their amounts.
bool LaterText::FindRoomForCells(Place first, Place later, Place end, Moves& moves) const {
  struct Row {
    Place begin, end;
  };
  std::vector<Row> rows;  // for each later line the one that it is level with
  for (Place line = later, row = first; line != end; ++line) {
    float const base = At(*line).base, near = 0.4F * At(*line).size;
    row = std::find_if(row, later, [&](uint32_t other) { return At(other).base < base + near; });
    rows.push_back({row, std::find_if(row, later, [&](uint32_t other) { return At(other).base < base - near; })});
    if (rows.back().end - row > kMostInRow) return false;
  }
  auto const isLone = [&](size_t i) { return rows[i].begin == rows[i].end; };
  auto const isAlone = [&](size_t i) {  // on its line
    bool const isBehind = i > 0 && AreLevel(At(later[i]), later[i - 1]);
    return isLone(i) && !isBehind && (i + 1 == rows.size() || !AreLevel(At(later[i]), later[i + 1]));
  };
  auto const step = [&](size_t i) {  // from the line above, in one column
    if (i == 0 || i == rows.size()) return HUGE_VALF;
    Line const &above = At(later[i - 1]), &line = At(later[i]);
    bool const isBelow = line.left < above.right && line.right > above.left;
    return isBelow && above.base - line.base < kFarthestStep * line.size ? above.base - line.base : HUGE_VALF;
  };
  auto const isOfSameCell = [&](size_t i) {
    return (isAlone(i - 1) && step(i) <= step(i - 1)) || (isAlone(i) && step(i) < step(i + 1));
  };

  Moves found;
  std::set<Place> level, between;
  for (size_t i = 0, next; i < rows.size(); i = next) {
    for (next = i + 1; next < rows.size() && step(next) < HUGE_VALF && isOfSameCell(next);) next++;
    size_t place = i;
    while (place < next && isLone(place)) place++;
    if (place == next) continue;  // a heading, or a note
    Line const& cell = At(later[place]);
    Row const& row = rows[place];
    bool const isBeside = std::all_of(row.begin, row.end, [&](uint32_t other) {
      bool const isLike = std::max(At(other).size, cell.size) < 1.3F * std::min(At(other).size, cell.size);
      return isLike && (At(other).right <= cell.left || At(other).left >= cell.right);
    });
    level.insert(row.begin);
    if (!isBeside) continue;
    Place const behind =
        std::find_if(row.begin, row.end, [&](uint32_t other) { return IsReadBehind(At(other), cell); });
    std::vector<uint32_t>& room = behind == row.end ? found.behind[*std::prev(behind)] : found.before[*behind];
    room.insert(room.end(), later + i, later + next);
    found.moved.insert(later + i, later + next);
    bool const isNameOfNumber = isRightToLeft_ && behind != row.end && IsNumber(At(*behind));
    if ((behind != row.begin || isNameOfNumber) && behind != row.end) between.insert(row.begin);
  }
  constexpr size_t kFewest = 2;
  std::vector<uint32_t> cells(found.moved.begin(), found.moved.end());
  bool const areMost = between.size() * 2 >= level.size() && cells.size() * 2 > rows.size();
  if (between.size() < kFewest || !areMost || (!isRightToLeft_ && IsRunningText(cells))) return false;
  moves.moved.merge(found.moved);
  for (auto const& [line, cells] : found.before) Append(moves.before[line], cells);
  for (auto const& [line, cells] : found.behind) Append(moves.behind[line], cells);
  return true;
}

// The nearest cell behind a line that has nothing before it; itself when there is none.
uint32_t LaterText::RowOpenedBy(uint32_t line, std::vector<uint32_t> const& byHeight) const {
  Line const& first = At(line);
  float const near = 0.1F * first.size;
  auto other = std::partition_point(byHeight.begin(), byHeight.end(),
                                    [&](uint32_t one) { return At(one).base > first.base + near; });
  auto const end = byHeight.end() - other < kMostInRow ? byHeight.end() : other + kMostInRow;
  uint32_t nearest = line;
  for (; other != end && At(*other).base >= first.base - near; ++other) {
    if (At(*other).right <= first.left || At(*other).owner) return line;
    bool const isBehind = At(*other).left >= first.right;
    if (isBehind && (nearest == line || At(*other).left < At(nearest).left)) nearest = *other;
  }
  return nearest;
}

// The next line below that begins or ends where this one does; itself when there is none.
uint32_t LaterText::NextInColumn(uint32_t line, std::vector<uint32_t> const& byHeight) const {
  auto next = std::partition_point(byHeight.begin(), byHeight.end(),
                                   [&](uint32_t one) { return At(one).base >= At(line).base; });
  auto const end = byHeight.end() - next < kMostInRow ? byHeight.end() : next + kMostInRow;
  next = std::find_if(next, end,
                      [&](uint32_t other) { return IsBelow(At(other), At(line)) && AreAligned(At(other), At(line)); });
  return next == end ? line : *next;
}

// The names of a second table beside the first one, and columns that a spreadsheet repeats on each page, may be drawn
// behind all others. Most of their lines stand between two cells that were drawn one after the other.
void LaterText::PutColumnsBetweenCells(std::vector<uint32_t>& lines) {
  constexpr size_t kFewest = 3;
  constexpr float kNarrowest = 3;  // ems, of their room
  if (isRightToLeft_) return;
  std::vector<uint32_t> byHeight = lines;
  std::stable_sort(byHeight.begin(), byHeight.end(), [&](uint32_t a, uint32_t b) { return At(a).base > At(b).base; });
  std::unordered_map<uint32_t, uint32_t> cellBehind;  // of what has such a place
  for (size_t i = 1; i < lines.size(); i++) {
    Line const &last = At(lines[i - 1]), &next = At(lines[i]);
    if (next.left < last.right + kNarrowest * last.size || !AreLevel(last, lines[i]) || last.owner || next.owner)
      continue;
    float const near = 0.1F * last.size;
    auto cell = std::partition_point(byHeight.begin(), byHeight.end(),
                                     [&](uint32_t other) { return At(other).base > last.base + near; });
    auto const end = byHeight.end() - cell < kMostInRow ? byHeight.end() : cell + kMostInRow;
    for (; cell != end && At(*cell).base >= last.base - near; ++cell) {
      Line const& other = At(*cell);
      bool const isBetween = other.left >= last.right && other.right <= next.left;
      if (isBetween && !other.owner && CountIn(other, IsLetter)) cellBehind.emplace(*cell, lines[i]);
    }
  }
  if (cellBehind.size() < kFewest) return;
  Moves moves;
  for (Place begin = lines.begin(), end = begin; begin != lines.end(); begin = end) {
    size_t count = 0;
    do {
      count += cellBehind.count(*end);
      ++end;
    } while (end != lines.end() && IsBelow(At(*end), At(*std::prev(end))));
    std::vector<uint32_t> column(begin, end);
    if (count < kFewest || count * 3 < column.size() * 2 || GoOn(column)) continue;
    // Below them may be rows that begin with such a name, as its neighbours have in common what stands before them.
    for (uint32_t line = column.back(), next; (next = NextInColumn(line, byHeight)) != line; line = next) {
      if (moves.moved.count(next) || cellBehind.count(next) || RowOpenedBy(next, byHeight) == next) break;
      column.push_back(next);
    }
    for (uint32_t const line : column) {
      auto const between = cellBehind.find(line);
      uint32_t const cell = between == cellBehind.end() ? RowOpenedBy(line, byHeight) : between->second;
      if (cell == line || !moves.moved.insert(line).second) continue;
      moves.before[cell].push_back(line);
      inRows_.insert(cell);
    }
  }
  for (auto& [cell, names] : moves.before) {
    std::sort(names.begin(), names.end(), [&](uint32_t a, uint32_t b) { return At(a).left < At(b).left; });
  }
  PutIntoRows(lines, moves);
}

// ---- Marks of lists -------------------------------------------------------------------------------------------------

// Some programs draw the text of a page first, and then the numbers and bullets of all lists in it. Browsers draw the
// raised numbers of footnotes so.
void LaterText::PutMarksBeforeItems(std::vector<uint32_t>& lines) {
  PutIntoRows(lines, FindItems(lines, &LaterText::IsMarkOfList, &LaterText::IsItem));
  Moves const footnotes = FindItems(lines, &LaterText::IsShortNumber, &LaterText::IsFootnote);
  std::vector<uint32_t> items;
  for (auto const& [item, numbers] : footnotes.before) items.push_back(item);
  bool const areLineNumbers = items.size() > 3 && GoOn(items) && AreFull(items);  // of a text
  if (!areLineNumbers) PutIntoRows(lines, footnotes);
}

LaterText::Moves LaterText::FindItems(std::vector<uint32_t> const& lines, bool (LaterText::*isMark)(Line const&) const,
                                      bool (LaterText::*isItem)(Line const&, Line const&) const) const {
  constexpr float kFarthest = 4;  // ems, from a mark to its item
  constexpr size_t kFewest = 2;
  std::vector<uint32_t> marks;
  for (size_t i = 0; i < lines.size(); i++) {
    Line const& line = At(lines[i]);
    if (line.owner || !(this->*isMark)(line)) continue;
    auto const isNear = [&](Line const& next, Line const& last) {  // sideways
      float const gap = isRightToLeft_ ? last.left - next.right : next.left - last.right;
      return gap >= 0 && gap < kFarthest * line.size;
    };
    // A fraction may stand beside it, and dashes are parts of formulas.
    auto const isBeside = [&](Line const& next, Line const& last) {
      return isNear(next, last) && std::abs(next.base - last.base) < line.size;
    };
    // Browsers draw it right before its item, but may set it level with the middle of that.
    constexpr size_t kMost = 50;  // lines
    size_t const end = i > 0 && (this->*isMark)(At(lines[i - 1])) ? i + 1 : std::min(lines.size(), i + kMost);
    size_t next = i + 1;
    while (next < end && isNear(At(lines[next]), line) && At(lines[next]).base >= line.base + line.size) next++;
    // The number of a row may stand level with another line of the next cell than the first.
    bool const isWrapped = i + 1 < lines.size() && wrapped_.count(lines[i + 1]),
               isBefore = isWrapped || (next < lines.size() && isBeside(At(lines[next]), line)),
               isBehind = i > 0 && isBeside(line, At(lines[i - 1]));
    if (!isBefore && !isBehind) marks.push_back(lines[i]);
  }
  Moves moves;
  if (marks.size() < kFewest) return moves;
  std::vector<uint32_t> byHeight = lines;
  std::stable_sort(byHeight.begin(), byHeight.end(), [&](uint32_t a, uint32_t b) { return At(a).base > At(b).base; });
  for (uint32_t const mark : marks) {
    Line const& line = At(mark);
    auto other = std::partition_point(byHeight.begin(), byHeight.end(), [&](uint32_t number) {
      return At(number).base > line.base && !AreLevel(line, number);
    });
    float nearest = kFarthest * line.size;
    uint32_t item = mark;
    auto const last = byHeight.end() - other < kMostInRow ? byHeight.end() : other + kMostInRow;
    for (; other != last && At(*other).base > line.base - line.size; ++other) {
      if (!IsReadBehind(At(*other), line) || At(*other).owner || !(this->*isItem)(At(*other), line)) continue;
      float const gap = isRightToLeft_ ? line.left - At(*other).right : At(*other).left - line.right;
      if (gap < nearest) nearest = gap, item = *other;
    }
    if (item == mark) continue;
    moves.before[item].push_back(mark);
    moves.moved.insert(mark);
  }
  return moves;
}

bool LaterText::IsShortNumber(Line const& line) const {
  constexpr uint32_t kMost = 2;  // digits
  return line.end - line.begin <= kMost && CountIn(line, IsDigit) == line.end - line.begin;
}

bool LaterText::IsFootnote(Line const& line, Line const& number) const {
  constexpr float kLargest = 0.8F, kLowest = 0.15F, kHighest = 0.6F;  // ems of the footnote
  constexpr size_t kFewest = 4;                                       // letters
  float const step = number.base - line.base;
  return number.size < kLargest * line.size && step > kLowest * line.size && step < kHighest * line.size &&
         CountIn(line, IsLetter) >= kFewest;
}

// Whether it is nothing but a bullet, or a number or letter such as "1.", "2.1." "b)" or "iv.". "(1)" is mostly the
// number of a formula.
bool LaterText::IsMarkOfList(Line const& line) const {
  constexpr size_t kLongest = 6;
  std::u16string text;
  for (uint32_t i = line.begin; i < line.end && text.size() <= kLongest; i++) {
    Glyph const& glyph = page_.glyphs[lines_.glyphs[i]];
    if (glyph.kind != CharacterKind::Blank) text += glyph.Text();
  }
  if (text.size() == 1) return IsBullet(text[0]) && text[0] != u'\u2713' && text[0] != u'\u2714';  // answers
  if (text.size() < 2 || text.size() > kLongest || (text.back() != u'.' && text.back() != u')')) return false;
  std::u16string const name = text.substr(0, text.size() - 1);
  constexpr std::u16string_view kRoman = u"ivxlcIVXLC";
  auto const isOfNumber = [](char16_t unit) { return IsDigit(unit) || unit == u'.'; };
  return (name.size() == 1 && IsLetter(name[0])) || name.find_first_not_of(kRoman) == name.npos ||
         (IsDigit(name[0]) && std::all_of(name.begin(), name.end(), isOfNumber));
}

bool LaterText::BeginsItem(Line line) const {
  auto const begin = lines_.glyphs.begin();
  auto const isBlank = [&](uint32_t glyph) { return page_.glyphs[glyph].kind == CharacterKind::Blank; };
  line.end = static_cast<uint32_t>(std::find_if(begin + line.begin, begin + line.end, isBlank) - begin);
  return IsMarkOfList(line);
}

// ---- Answers --------------------------------------------------------------------------------------------------------

// Rooms such as that of "Name: ______".
LaterText::Rooms LaterText::FindRooms(std::vector<uint32_t> const& lines) const {
  constexpr uint32_t kShortest = 4;  // glyphs
  std::vector<Room> rooms;
  std::vector<size_t> questions;
  for (size_t i = 0; i < lines.size(); i++) {
    Line const& line = At(lines[i]);
    auto const glyph = [&](uint32_t place) -> Glyph const& { return page_.glyphs[lines_.glyphs[place]]; };
    auto const isOther = [](char32_t unit) { return unit != '_' && unit != ' '; };
    bool isMore = false;
    if (!questions.empty() && questions.back() + 1 == i) {
      Line const& last = At(lines[i - 1]);
      float const step = last.base - line.base;
      bool const endsWithRoom = rooms.back().base == last.base && rooms.back().right > last.right - 0.1F * last.size;
      // Long answers go on in lines of their own, and sentences with room for words in the next one.
      bool const goesOn =
          !CountIn(line, isOther) || (!endsWithRoom && !BeginsItem(line) && GoOn({lines[i - 1], lines[i]}));
      isMore = goesOn && step > 0.5F * line.size && step < kFarthestStep * line.size;
    }
    size_t const question = questions.size() - isMore, before = rooms.size();
    for (uint32_t begin = line.begin, end; begin < line.end; begin = std::max(end, begin + 1)) {
      end = begin;
      while (end < line.end && glyph(end).Text() == u"_") end++;
      if (end >= begin + kShortest) rooms.push_back({question, glyph(begin).start, glyph(end - 1).end, line.base});
    }
    if (rooms.size() == before && !isMore) continue;
    questions.resize(question + 1);
    questions[question] = i;
  }
  std::stable_sort(rooms.begin(), rooms.end(), [](Room const& a, Room const& b) { return a.base > b.base; });
  return {rooms, questions};
}

// What is typed into them is drawn behind all text of the form.
void LaterText::PutAnswersBehindQuestions(std::vector<uint32_t>& lines) {
  constexpr size_t kFewest = 2;
  Rooms const found = FindRooms(lines);
  std::vector<Room> const& rooms = found.rooms;
  Moves moves;
  size_t later = 0;
  for (size_t i = 0; i < lines.size() && !rooms.empty(); i++) {
    Line const& answer = At(lines[i]);
    if (answer.owner) continue;
    float const near = 0.5F * answer.size, middle = (answer.left + answer.right) / 2;
    auto room = std::partition_point(rooms.begin(), rooms.end(),
                                     [&](Room const& one) { return one.base > answer.base + near; });
    auto const last = rooms.end() - room < kMostInRow ? rooms.end() : room + kMostInRow;
    auto const isIn = [&](Room const& one) {
      return found.questions[one.question] < i && answer.left > one.left - near && middle < one.right;
    };
    room = std::find_if(room, last, isIn);
    if (room == last || room->base < answer.base - near) continue;
    size_t const question = found.questions[room->question];
    moves.behind[lines[question]].push_back(lines[i]);
    moves.moved.insert(lines[i]);
    later += question + 1 < i;
  }
  if (later >= kFewest) PutIntoRows(lines, moves);
}
