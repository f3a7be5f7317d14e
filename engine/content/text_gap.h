// Letters that filters drop, while all others stay where they are. Of each gap one move and one number remain, however
// many letters, strings and lines it had: the width of each would tell the word, and so would the place where it began
// if it ended at the edge of a column.
//
//   void TakeText(ShownText const& text) override {
//     gap.Drop(text, [&](FontCode, Matrix const& glyph, Point) { return IsMarked(glyph); });
//   }
//   void TakeOperator(Operator const& op) override {
//     if (std::optional<std::string> const text = gap.Take(op, {})) Replace(op.range, *text);
//     for (auto const& [range, text] : gap.TakeEarlier()) Replace(range, text);
//   }
//
// Operator filters have one already, behind DropLetters.
#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/content/sink.h"

class TextGap {
 public:
  // The procedure is asked for each character, as ForEachCharacter tells it. The operator that shows the text must
  // follow.
  template <class Procedure>
  void Drop(ShownText const& text, Procedure&& isDropped) {
    std::vector<bool> dropped;
    text.ForEachCharacter(
        [&](FontCode code, Matrix const& glyph, Point advance) { dropped.push_back(isDropped(code, glyph, advance)); });
    DropThose(text, dropped);
  }

  // Opens and closes a gap in which no text stays; Drop still has to tell how far it goes.
  void Begin() {
    if (!isOpen_) ForgetMoves();
    isOpen_ = dropsAll_ = true;
  }
  void End() { dropsAll_ = false; }

  // What the operator becomes; nothing when it stays. The text is what others have made of it.
  std::optional<std::string> Take(Operator const& op, std::optional<std::string> text);

  // What operators before it become: moves to text that is gone.
  struct Edit {
    Range range;
    std::string text;
  };
  std::vector<Edit> TakeEarlier() { return std::exchange(earlier_, {}); }

 private:
  // How far a number between strings moves what follows.
  struct Unit {
    bool isVertical = false;
    double size = 0;  // of -1000
    explicit Unit(TextState const& text);
    Unit() = default;
    double Along(Point distance) const { return isVertical ? distance.y : distance.x; }
    double Number(double distance) const { return size == 0 ? 0 : distance / size * -1000; }
    Point Distance(double number) const;
  };
  // Codes that stay, and the number behind them.
  struct Piece {
    std::string codes;
    double number = 0;
    bool isGap = false;
  };

  void DropThose(ShownText const& text, std::vector<bool> const& dropped);
  void Move(Operator const& op);
  void ForgetMoves();
  std::string TakeShown(Operator const& op);
  std::string Moves();

  std::vector<Piece> pieces_;  // of the text that is being shown; empty: it stays as it is
  bool isOpen_ = false;        // nothing has been shown since the last dropped letter
  bool dropsAll_ = false;      // also what no font shows

  std::vector<Edit> moves_, earlier_;  // since text was shown last: what they become if a gap begins there

  // The place that the open gap leads to, or these moves.
  std::optional<Matrix> start_;  // of a line; null: that in which it began
  std::optional<Point> line_;    // from there; null: the gap is still in its first line
  Point distance_;               // in the line
  Unit unit_;
};
