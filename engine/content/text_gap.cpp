/*
 * Rewrites operators that show text so that dropped characters leave their space behind. DropThose
 * splits what an operator shows into kept codes and numbers, and Take, called next for the same
 * operator, returns what stands in its place. A gap at the end stays open: its distance and the
 * moves that follow are held back in distance_, start_ and line_ until text is shown again, when
 * Moves writes them as one.
 */
#include "engine/content/text_gap.h"

#include <algorithm>

#include "engine/base/number.h"
#include "engine/content/spelling.h"
#include "engine/writing/spelling.h"

// In thousandths of a letter.
static std::string SpellDistance(double number) { return SpellNumber(WholeWhereLarge(number), 3); }

TextGap::Unit::Unit(TextState const& text) : isVertical(text.font && text.font->IsVertical()) {
  // The horizontal scale stretches widths only, so vertical text goes without it.
  size = isVertical ? text.size : text.size * text.scale;
}

Point TextGap::Unit::Distance(double number) const {
  // Positive numbers move back: at size 10, -500 leads 5 forward.
  double const distance = number * size / -1000;
  return isVertical ? Point{0, distance} : Point{distance, 0};
}

// Expects one flag for each character, counted across all strings. Without a dropped one pieces_
// stays empty, by which Take knows that there is nothing to cut.
void TextGap::DropThose(ShownText const& text, std::vector<bool> const& dropped) {
  pieces_.clear();
  if (std::find(dropped.begin(), dropped.end(), true) == dropped.end()) return;
  struct Character {
    uint32_t bytes;
    Point advance;
  };
  std::vector<Character> characters;
  text.ForEachPlace([&](FontCode code, Point, Point advance) { characters.push_back({code.size, advance}); });
  Unit const unit(text.state.text);
  pieces_.emplace_back();
  size_t next = 0;
  for (ShownText::Piece const& piece : text.pieces) {
    for (size_t place = 0; place < piece.string.size() && next < characters.size(); next++) {
      Character const& character = characters[next];
      if (dropped[next]) {
        pieces_.back().number += unit.Number(unit.Along(character.advance));
        pieces_.back().isGap = true;
      } else {
        // Codes join the last piece until a number or a gap stands behind it. Of "abc" without "b"
        // come two pieces: "a" with the width of "b" as its number, then "c".
        if (pieces_.back().number != 0 || pieces_.back().isGap) pieces_.emplace_back();
        pieces_.back().codes += piece.string.substr(place, character.bytes);
      }
      place += character.bytes;
    }
    pieces_.back().number += piece.adjustment;
  }
}

std::optional<std::string> TextGap::Take(Operator const& op, std::optional<std::string> text) {
  if (op.info.Does(OperatorInfo::kShowsText)) {
    if (!pieces_.empty() || isOpen_) return TakeShown(op);
    ForgetMoves();
    return text;
  }
  if (op.info.Does(OperatorInfo::kBeginsText | OperatorInfo::kEndsText)) {
    ForgetMoves();
  } else if (op.info.Does(OperatorInfo::kMovesText)) {
    Move(op);
    // An operator that also sets the leading must still do so when its move is held back.
    std::string const rest = op.info.Does(OperatorInfo::kSetsState) ? SpellNumber(op.state.text.leading) + " TL" : "";
    isOpen_ ? void(text = rest) : moves_.push_back({op.range, rest});
  } else if (!isOpen_) {
    return text;
  } else if (Unit const unit(op.state.text); unit.isVertical != unit_.isVertical) {
    // Numbers will move the other way.
    std::string const moves = Moves();
    // The distance goes before the operator, where the old writing direction still holds.
    if (!moves.empty()) text = moves + ' ' + (text ? *text : Spell(op));
    unit_ = unit;
  }
  return text;
}

void TextGap::ForgetMoves() {
  moves_.clear();
  start_ = {};
  line_ = {};
  distance_ = {};
}

// To another line, where the distance begins anew.
void TextGap::Move(Operator const& op) {
  // The state is that after the operator, so its leading is the one to move by.
  double numbers[6] = {0, -op.state.text.leading};  // of "T*" and those that show text
  if (!op.info.Does(OperatorInfo::kShowsText)) {
    int missing = op.info.numbers;
    // Read from the back, so that surplus operands in front do not count: "9 1 2 Td" moves by 1
    // and 2.
    for (size_t i = op.operands.size(); missing && i-- > 0;) {
      if (op.operands[i].kind == syntax::TokenKind::Number) numbers[--missing] = op.operands[i].Number();
    }
    if (missing) return;  // it has no effect
  }
  distance_ = {};
  if (op.info.numbers == 6) {
    start_ = Matrix{numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], numbers[5]};
    line_.reset();
  } else {
    // Moves add up: two of 0 -12 are written as one of 0 -24.
    line_ = line_.value_or(Point()) + Point{numbers[0], numbers[1]};
  }
}

// What leads behind the gap.
std::string TextGap::Moves() {
  std::string moves;
  if (start_) {
    Point const line = line_.value_or(Point());
    moves = SpellMatrix(Matrix::Move(line.x, line.y) * *start_) + " Tm";
  } else if (line_) {
    // Even "0 0 Td" has an effect, as it returns to the start of the line; hence line_ is optional
    // instead of zero.
    moves = SpellNumber(line_->x) + ' ' + SpellNumber(line_->y) + " Td";
  }
  double const number = unit_.Number(unit_.Along(distance_));
  if (number != 0) moves += (moves.empty() ? "[" : " [") + SpellDistance(number) + "] TJ";
  ForgetMoves();
  return moves;
}

std::string TextGap::TakeShown(Operator const& op) {
  TextState const& state = op.state.text;
  std::vector<Piece> const pieces = std::exchange(pieces_, {});
  std::string result;
  auto const add = [&result](std::string const& text) {
    if (!text.empty()) result += (result.empty() ? "" : " ") + text;
  };
  if (op.info.Does(OperatorInfo::kSetsState)) {
    // The string is written by another operator or not at all, so the spacings need operators of
    // their own.
    add(SpellNumber(state.wordSpacing) + " Tw " + SpellNumber(state.characterSpacing) + " Tc");
  }
  if (op.info.Does(OperatorInfo::kMovesText)) {
    // Earlier moves stand in the content and stay there, since "T*" builds on them.
    if (!isOpen_) ForgetMoves();
    isOpen_ ? Move(op) : add("T*");
  }
  unit_ = Unit(state);
  if (pieces.empty()) {
    if (dropsAll_) return result;
    add(Moves());
    isOpen_ = false;
    if (!op.info.Does(OperatorInfo::kMovesText)) {
      add(Spell(op));
    } else if (!op.operands.empty()) {
      // The step to the next line is already part of Moves, so only the string, the last operand,
      // is left to show.
      add(std::string(op.operands.back().text) + " Tj");
    }
    return result;
  }

  double gap = unit_.Number(unit_.Along(distance_));
  std::string line;
  for (Piece const& piece : pieces) {
    if (!piece.codes.empty()) {
      if (gap != 0) line += SpellDistance(gap);
      gap = 0;
      SpellString(piece.codes, state.font->Type() == FontKind::Composite, line);
    }
    gap += piece.number;
  }
  if (line.empty()) {
    // Nothing is left to show. The moves before it are handed over in earlier_, while start_ and
    // line_ keep their sum for the text that comes next.
    earlier_ = std::exchange(moves_, {});
    distance_ = unit_.Distance(gap);
    isOpen_ = true;
    return result;
  }
  // Without an open gap the moves stand in the content already and must not be written twice.
  if (!isOpen_) ForgetMoves();
  // The line already begins with this distance as a number.
  distance_ = {};
  add(Moves());
  // If "b" of "ab" is dropped, 5 wide at size 10, only "a" is written now. A following "c" that
  // stays whole then gets "[-500] TJ" before it.
  isOpen_ = pieces.back().isGap;
  if (isOpen_) {
    distance_ = unit_.Distance(gap);
  } else if (gap != 0) {
    line += SpellDistance(gap);
  }
  add('[' + line + "] TJ");
  return result;
}
