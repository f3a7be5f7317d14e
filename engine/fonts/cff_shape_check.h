// Follows the programs that draw the glyphs of a CFF font, without drawing.
//
//   CffSubroutines own{…}, shared{…};
//   int64_t steps = 1 << 20;
//   CffShapeCheck(own, shared, steps).Run(shape);
//   … own.Used() and shared.Used() are what the glyph needs …
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

// Operators of two bytes, the first of which is 12.
constexpr int CffEscaped(int operation) { return 0x0C00 | operation; }

struct CffSubroutines {
  std::vector<std::string_view> all;
  std::vector<bool> isUsed = std::vector<bool>(all.size());

  std::string_view Use(double number);  // as programs count them
  // Lists the subroutines by the same numbers; those that are not used are empty, or missing at the end.
  std::vector<std::string_view> Used() const;
};

class CffShapeCheck {
 public:
  // Raises when no steps are left, which bounds the time for a font.
  CffShapeCheck(CffSubroutines& own, CffSubroutines& shared, int64_t& steps)
      : own_(own), shared_(shared), steps_(steps) {}

  // Raises for all that a device might not understand. That is also arithmetic, which hardly any font uses.
  void Run(std::string_view shape);

  // What a letter with an accent is made of, in the standard encoding; 0 for others.
  uint8_t Letter() const { return letter_; }
  uint8_t Accent() const { return accent_; }

 private:
  void Follow(std::string_view shape, int depth);
  void Push(double number);
  size_t Count(bool hasWidth);
  void AddStems();
  void Move(size_t numbers);
  void Do(int operation);
  void End();

  CffSubroutines &own_, &shared_;
  int64_t& steps_;
  std::vector<double> stack_;
  size_t stems_ = 0;
  bool hasBegun_ = false, hasMoved_ = false, isDone_ = false;
  uint8_t letter_ = 0, accent_ = 0;
};
