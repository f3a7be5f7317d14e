/*
 * Spells where objects lie, either as a table of text lines or as a stream of binary rows. Both
 * forms take rows sorted by number and split them into runs, each given by its first number and
 * its length. Free rows have to be linked by LinkFreeNumbers before, since their place is written
 * like that of the others.
 */
#include "engine/writing/references.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/codecs/filters.h"

namespace objects {
namespace {

// Calls the procedure with the first and the last-but-one row of each run of numbers that follow on each other.
template <class Procedure>
void ForEachRun(ReferenceRows const& rows, Procedure procedure) {
  // The second pointer stands one behind the run's last row, so the difference is its length: 3,
  // 4, 5, 9 makes runs of 3 and 1. Numbers that do not rise raise an error.
  for (size_t i = 0; i < rows.size();) {
    size_t end = i + 1;
    while (end < rows.size() && rows[end].number == rows[end - 1].number + 1) end++;
    if (end < rows.size() && rows[end].number <= rows[end - 1].number) FailForSecond(rows[end].number);
    procedure(&rows[i], &rows[0] + end);
    i = end;
  }
}

// Fills from the right, with zeros in front: 42 in five digits is 00042. Digits beyond `count`
// would be lost, hence the limit kLargestInTable.
void PutDigits(uint64_t number, int count, char* place) {
  while (count--) {
    place[count] = static_cast<char>('0' + number % 10);
    number /= 10;
  }
}

int BytesFor(uint64_t number) {
  int count = 1;
  while (number >>= 8) count++;
  return count;
}

// The highest byte comes first, and `place` moves on behind the last one: 0x1234 in three bytes is
// 00 12 34.
void PutBytes(uint64_t number, int count, char*& place) {
  while (count--) *place++ = static_cast<char>(number >> 8 * count);
}

uint32_t LastField(ReferenceRow const& row) {
  return row.kind == ReferenceRow::Kind::InObjectStream ? row.index : row.generation;
}

}  // namespace

void FailForSecond(uint32_t number) {
  Fail(EngineError::WriteFailed, "two objects would have the number " + std::to_string(number));
}

// Going from the back, each free row gets the number of the next one: with 0, 3 and 7 free and
// `next` 0, row 7 leads to 0, row 3 to 7 and row 0 to 3.
void LinkFreeNumbers(ReferenceRows& rows, uint32_t next) {
  for (auto row = rows.rbegin(); row != rows.rend(); ++row) {
    if (row->kind != ReferenceRow::Kind::Free) continue;
    row->place = next;
    next = row->number;
  }
}

void WriteReferenceTable(ReferenceRows const& rows, std::string const& trailer, Output& output) {
  output.Write(rows.empty() ? "xref\n0 0\n" : "xref\n");
  ForEachRun(rows, [&](ReferenceRow const* row, ReferenceRow const* end) {
    output.Write(std::to_string(row->number) + ' ' + std::to_string(end - row) + '\n');
    for (; row != end; row++) {
      // Readers compute where a row lies, so each has exactly 20 bytes; the array's closing zero
      // is not written.
      char line[] = "0000000000 00000 n \n";
      PutDigits(row->place, 10, line);
      PutDigits(row->generation, 5, line + 11);
      if (row->kind == ReferenceRow::Kind::Free) line[17] = 'f';
      output.Write({line, 20});
    }
  });
  output.Write("trailer\n<<" + trailer + ">>\n");
}

void WriteReferenceStream(ReferenceRows const& rows, uint32_t number, std::string const& trailer,
                          ReferencePacking packing, Output& output) {
  bool const isSmall = packing == ReferencePacking::Small;
  // Starting from the largest values of four and two bytes keeps the widths constant as long as
  // places fit in 32 bits.
  uint64_t place = isSmall ? 0 : UINT32_MAX, last = isSmall ? 0 : UINT16_MAX;
  for (ReferenceRow const& row : rows) {
    place = std::max(place, row.place);
    last = std::max<uint64_t>(last, LastField(row));
  }
  int const placeBytes = BytesFor(place), lastBytes = BytesFor(last);
  size_t const size = 1 + placeBytes + lastBytes;

  // Each row as its difference from the one above, which packs well.
  constexpr char kUp = 2;
  std::string data(rows.size() * (size + 1), '\0');
  std::string above(size, '\0'), current(size, '\0');
  char* target = data.data();
  for (ReferenceRow const& row : rows) {
    char* field = current.data();
    PutBytes(static_cast<uint64_t>(row.kind), 1, field);
    PutBytes(row.place, placeBytes, field);
    PutBytes(LastField(row), lastBytes, field);
    if (isSmall) *target++ = kUp;
    // Without packing, `above` stays zero and the bytes go out unchanged.
    for (size_t i = 0; i < size; i++) *target++ = static_cast<char>(current[i] - above[i]);
    if (isSmall) above.swap(current);
  }
  // Rows without the leading filter byte take one byte less than was set aside.
  data.resize(target - data.data());
  if (isSmall) data = Deflate(data);

  std::string text = std::to_string(number) + " 0 obj\n<</Type/XRef" + trailer + "/W[1 " + std::to_string(placeBytes) +
                     ' ' + std::to_string(lastBytes) + "]/Index[";
  ForEachRun(rows, [&](ReferenceRow const* row, ReferenceRow const* end) {
    if (row != &rows[0]) text += ' ';
    text += std::to_string(row->number) + ' ' + std::to_string(end - row);
  });
  text += ']';
  if (isSmall) text += "/Filter/FlateDecode/DecodeParms<</Columns " + std::to_string(size) + "/Predictor 12>>";
  text += "/Length " + std::to_string(data.size()) + ">>\nstream\n";
  output.Write(text);
  output.Write(data);
  output.Write("\nendstream\nendobj\n");
}

void WriteFileEnd(uint64_t startXref, Output& output) {
  output.Write("startxref\n" + std::to_string(startXref) + "\n%%EOF\n");
  output.Flush();
}

}  // namespace objects
