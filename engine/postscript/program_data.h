// Data that an operator reads from the program itself.
//
//   Dialect const dialect{3, true};
//   AddData(text, "<</ImageType 1…>>", "I", Pack(samples, dialect), dialect);
#pragma once

#include <memory>
#include <set>
#include <string>
#include <unordered_map>

#include "engine/codecs/filters.h"
#include "engine/postscript/program_text.h"

class SharedData;

// What programs may be made of.
struct Dialect {
  int level = 2;                 // of the language, 2 or 3
  bool isBinary = false;         // any bytes arrive as they are; else all is text
  bool isProcedure = false;      // which runs later: data are strings in it. These must not be longer than 65535 bytes
  SharedData* shared = nullptr;  // that comes before all pages; null: each brings its own. At level 3 only
};

// Packs bytes with the best filter of the level.
std::string Pack(std::string_view bytes, Dialect const& dialect, FilterParameters const& parameters = {});
std::unique_ptr<Writer> PackTo(ProgramText& data, Dialect const& dialect, FilterParameters const& parameters = {});

// One of these operations takes the operands and paints:
//   I   a picture, whose data are packed; J as JPEG, IF as fax data; IP with a predictor for each row, at level 3 only
//   M   a stencil, packed; MF as fax data
//   V   nothing: a stencil hides parts of the next picture, packed; VF as fax data; at level 3 only
//   H   a shading, packed; at level 3 only
// And one paints nothing:
//   C   runs the data, which are a program, packed
void AddData(ProgramText& text, std::string_view operands, std::string_view operation, std::string_view data,
             Dialect const& dialect);

// Data that occur several times, and stay in the printer's memory: from the second time on.
class SharedData {
 public:
  std::string NameOf(std::string_view data);          // empty for data that do not belong here, at least not yet
  std::string Program(Dialect const& dialect) const;  // that defines them

 private:
  std::set<std::string> seen_;                          // digests of what occurred once
  std::unordered_map<std::string, std::string> names_;  // by digest
  std::vector<std::string> data_;
  size_t size_ = 0;
};

// Writes the data in the digits of ASCII85Decode, with its end.
void AddDigits(ProgramText& text, std::string_view data);

std::string DataPrologue(Dialect const& dialect);  // defines them
