// Tokens of PDF syntax.
#include "engine/syntax/lexer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <random>
#include <vector>

namespace {

using syntax::Lexer;
using syntax::Token;
using syntax::TokenKind;

// Each token as its kind and what it means; "!" marks a misspelled one, "~" one that may go on.
std::string Read(std::string_view text) {
  std::string all;
  Lexer lexer(text);
  while (Token const token = lexer.Next()) {
    if (!all.empty()) all += ' ';
    if (token.isMalformed) all += '!';
    if (token.isCut) all += '~';
    switch (token.kind) {
      case TokenKind::Number: {
        char number[40];
        // Seventeen digits tell any two doubles apart. The "r" marks reals, so "4." reads as 4r,
        // but "007" as 7.
        std::snprintf(number, sizeof number, token.isReal ? "%.17gr" : "%.17g", token.Number());
        all += number;
        break;
      }
      case TokenKind::Name:
        all += '/' + token.Bytes();
        break;
      case TokenKind::LiteralString:
      case TokenKind::HexString:
        all += '"' + token.Bytes() + '"';
        break;
      default:
        all += token.text;
    }
  }
  return all;
}

TEST(Lexer, ReadsWhateverStandsThere) {
  struct {
    char const* text;
    char const* tokens;
  } const cases[] = {
      {"", ""},
      {" \n%all a comment", ""},
      {"BT/F1 12 Tf(a\\)b(c))Tj ", "BT /F1 12 Tf \"a)b(c)\" Tj"},
      {"0 0 RG 1 0 R ", "0 0 RG 1 0 R"},
      {"<</A[<4 1>]>>", "<< /A [ \"A\" ] >>"},
      {"{360 mul}%}\r} ", "{ 360 mul } }"},
      {"/A#42#4 / /B", "/AB#4 / ~/B"},
      {"T* ' \" ", "T* ' \""},
      {"1.50 +7 -.25 4. 007 -0 ", "1.5r 7 -0.25r 4r 7 -0"},
      {"--5 1.2.3 5-3 ..5 - -. +-5 ", "!-5 !1.2r !5 !0 !0 !0 !-5"},
      {"1e5 12,5 3DM ", "1 e5 12 ,5 3 DM"},
      {")> >", "!) !> !~>"},
      {"<4G>(a", "!\"@\" !~\"a\""},
      {"<41", "!~\"A\""},
      {"(a\\", "!~\"a\""},
      {"<", "!~\"\""},
      {"12", "~12"},
  };
  // In "/A#42#4", #42 is the letter B, while #4 lacks a digit and stays as it is. "--5" still
  // yields -5, marked as misspelled.
  for (auto const& row : cases) EXPECT_EQ(row.tokens, Read(row.text)) << row.text;
}

TEST(Lexer, TellsWhereTokensStand) {
  std::string_view const text = " 1 0 0 rg %c\n BI/W 1 ID \x01\x02 EI";
  Lexer lexer(text);
  Token const first = lexer.Next();
  Token last = first;
  while (last.text != "rg") last = lexer.Next();
  // PositionOf tells where a token begins, and Position the place right behind the last one read,
  // so both together frame the operands with their operator.
  EXPECT_EQ("1 0 0 rg", text.substr(lexer.PositionOf(first), lexer.Position() - lexer.PositionOf(first)));
  while (last.text != "ID") last = lexer.Next();
  // Skips the blank after ID and the two bytes of data, which are no tokens.
  lexer.MoveTo(lexer.Position() + 3);
  EXPECT_EQ("EI", lexer.Next().text);
  last = lexer.Next();
  EXPECT_FALSE(last);
  // The token at the end counts as false and yet has a place, the length of the text.
  EXPECT_EQ(text.size(), lexer.PositionOf(last));
}

TEST(Lexer, ReadsNumbersToTheLastBit) {
  std::vector<std::string> numbers = {"0.1",
                                      "-0.000000000000001",
                                      "9007199254740993",
                                      "123456789012345678901234567890",
                                      "0.30000000000000004",
                                      ".5",
                                      "-5.",
                                      "+0.7",
                                      "1" + std::string(400, '0'),
                                      "0." + std::string(400, '0') + "1"};
  // The fixed seed yields the same numbers in each run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int i = 0; i < 20000; i++) {
    // Some have 32 bits and at most ten digits; the product of two reaches 64 bits and twenty
    // digits, more than a double holds.
    std::string digits = std::to_string(random() % 2 ? random() : random() * uint64_t{random()});
    // The point may stand anywhere, also first or last.
    digits.insert(random() % (digits.size() + 1), 1, '.');
    numbers.push_back((random() % 3 ? "" : "-") + digits);
  }
  for (std::string const& number : numbers) {
    double const expected = std::strtod(number.c_str(), nullptr);
    double const largest = std::numeric_limits<double>::max();
    // strtod gives infinity for a 1 with 400 zeros, where the lexer is to stop at the largest
    // double.
    ASSERT_EQ(std::min(expected, largest), Lexer(number).Next().Number()) << number;
  }
  // Integer() stops at the limit for 3000000000, and cuts -2.9 towards zero.
  EXPECT_EQ(INT32_MAX, Lexer("3000000000").Next().Integer());
  EXPECT_EQ(-2, Lexer("-2.9").Next().Integer());
}

}  // namespace
