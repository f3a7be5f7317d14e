#include "engine/postscript/type1_program.h"

#include <algorithm>

#include "engine/fonts/type1_cipher.h"
#include "engine/postscript/program_text.h"

namespace {

// Both levels of a font's encryption begin with four bytes that do not matter.
std::string Encrypt(std::string_view text, Type1Cipher::Key key) {
  std::string encrypted(4, '\0');
  encrypted += text;
  Type1Cipher cipher(key);
  for (char& byte : encrypted) byte = cipher.Encrypt(byte);
  return encrypted;
}

// Draws with the operators of such fonts, whose places are all relative.
class CharString {
 public:
  explicit CharString(double advance) {
    Number(0);
    Number(Round(advance));
    Operator(13);  // hsbw
  }

  void Move(Point p) { Close(), Go(p), Operator(21); }
  void Line(Point p) { isOpen_ = true, Go(p), Operator(5); }
  void Curve(Point p, Point q, Point end) { isOpen_ = true, Go(p), Go(q), Go(end), Operator(8); }
  void Close() {
    if (isOpen_) Operator(9);
    isOpen_ = false;
  }
  std::string Finish() {
    Close();
    Operator(14);  // endchar
    return std::move(bytes_);
  }

 private:
  static int Round(double length) {
    constexpr double kMost = 15;  // ems: twice as far needs numbers that these fonts do not have
    return static_cast<int>(std::lround(std::clamp(length, -kMost, kMost) * kType1Units));
  }
  void Go(Point p) {
    int const x = Round(p.x), y = Round(p.y);
    Number(x - x_), Number(y - y_);
    x_ = x, y_ = y;
  }
  void Operator(int code) { bytes_ += static_cast<char>(code); }
  void Number(int value) {
    int const size = std::abs(value);
    if (size <= 107) {
      Operator(value + 139);
    } else if (size <= 1131) {
      Operator((value > 0 ? 247 : 251) + ((size - 108) >> 8));
      Operator((size - 108) & 0xFF);
    } else {
      Operator(255);
      for (int const shift : {24, 16, 8, 0}) Operator(value >> shift & 0xFF);
    }
  }

  std::string bytes_;
  int x_ = 0, y_ = 0;
  bool isOpen_ = false;
};

std::string CharStringOf(PrintedGlyph const& glyph) {
  CharString shape(glyph.advance);
  if (glyph.outline) ForEachSegment(*glyph.outline, Matrix::Scale(glyph.stretch, 1), shape);
  return Encrypt(shape.Finish(), Type1Cipher::kGlyph);
}

}  // namespace

std::string Type1Program(std::string_view fontName, std::vector<PrintedGlyph> const& glyphs) {
  ProgramText text;
  text.Add("11 dict begin/FontType 1 def/PaintType 0 def/FontName/").Add(fontName).Add(" def/FontBBox{0 0 0 0}def");
  text.Add("/FontMatrix").Array(Matrix::Scale(1.0 / kType1Units, 1.0 / kType1Units)).Add("def\n");
  text.Add("/Encoding 256 array 0 1 255{1 index exch/.notdef put}for\n");
  for (PrintedGlyph const& glyph : glyphs) {
    text.Add("dup ").Number(glyph.code).Add("/").Add(glyph.name).Add(" put\n");
  }
  text.Add("def currentdict end currentfile eexec\n");

  ProgramText hidden;
  hidden.Add(
      "dup/Private 8 dict dup begin/RD{string currentfile exch readstring pop}executeonly def"
      "/ND{noaccess def}executeonly def/NP{noaccess put}executeonly def/BlueValues[]def/MinFeature{16 16}def"
      "/password 5839 def 2 index/CharStrings ");
  hidden.Number(glyphs.size() + 1).Add("dict dup begin\n");
  auto const add = [&](std::string const& name, std::string const& shape) {
    hidden.Add("/").Add(name).Add(" ").Number(shape.size()).Add("RD ").Add(shape).Add(" ND\n");
  };
  add(".notdef", CharStringOf({".notdef", 0, 0, 0, nullptr, 1, {}}));
  for (PrintedGlyph const& glyph : glyphs) add(glyph.name, CharStringOf(glyph));
  hidden.Add("end end readonly put noaccess put dup/FontName get exch definefont pop mark currentfile closefile\n");

  constexpr char kDigits[] = "0123456789abcdef";
  std::string const encrypted = Encrypt(hidden.Text(), Type1Cipher::kProgram);
  std::string program = text.Take();
  program.reserve(program.size() + encrypted.size() * 33 / 16 + 600);
  constexpr size_t kBytesInLine = 32;
  for (size_t i = 0; i < encrypted.size(); i++) {
    auto const byte = static_cast<uint8_t>(encrypted[i]);
    program += kDigits[byte >> 4];
    program += kDigits[byte & 15];
    if (i % kBytesInLine == kBytesInLine - 1) program += '\n';
  }
  for (int i = 0; i < 8; i++) program += "\n" + std::string(64, '0');
  return program + "\ncleartomark\n";
}
