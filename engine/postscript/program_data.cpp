/*
 * Writes data into a PostScript program for operators that read them there, and the procedures
 * that take them. AddData picks one of four spellings: the name of shared data, a string, digits
 * behind the operation, or raw bytes with their count. The procedures of DataPrologue expect
 * exactly these, so both need the same dialect and have to change together. SharedData learns
 * while pages are written which data come again, and its Program has to stand before the pages
 * that use the names.
 */
#include "engine/postscript/program_data.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/crypto/crypto.h"

namespace {

class ProgramWriter : public Writer {
 public:
  explicit ProgramWriter(ProgramText& text) : text_(text) {}
  void Write(std::string_view bytes) override { text_.Add(bytes); }

 private:
  ProgramText& text_;
};

// Spoolers take lines that begin with "%%" as comments, also to cut the file into pages. Data must not have any.
class DigitsWriter : public Writer {
 public:
  explicit DigitsWriter(ProgramText& text) : text_(text) {}
  // Goes line by line, and puts a blank, which the decoder skips, before a "%" that begins one:
  // "%c" becomes " %c". Without a line break, find gives npos, and the minimum makes the end the
  // size of the rest. isAtStart_ lasts from call to call, as a line may come in pieces.
  void Write(std::string_view digits) override {
    while (!digits.empty()) {
      if (isAtStart_ && digits[0] == '%') text_.Add(" ");
      size_t const end = std::min(digits.find('\n'), digits.size() - 1) + 1;
      text_.Add(digits.substr(0, end));
      isAtStart_ = digits[end - 1] == '\n';
      digits.remove_prefix(end);
    }
  }

 private:
  ProgramText& text_;
  bool isAtStart_ = true;
};

// Level 2 has no FlateDecode. The prologue asks here too, so that it unpacks with the filter that
// packed.
char const* PackingOf(Dialect const& dialect) { return dialect.level < 3 ? "LZWDecode" : "FlateDecode"; }

}  // namespace

std::string Pack(std::string_view bytes, Dialect const& dialect, FilterParameters const& parameters) {
  return Encode(PackingOf(dialect), parameters, bytes);
}

// The writer keeps a reference to the text, which must outlive it.
std::unique_ptr<Writer> PackTo(ProgramText& data, Dialect const& dialect, FilterParameters const& parameters) {
  return Encode(PackingOf(dialect), parameters, std::make_unique<ProgramWriter>(data));
}

void AddDigits(ProgramText& text, std::string_view data) {
  std::unique_ptr<Writer> const digits = Encode("ASCII85Decode", {}, std::make_unique<DigitsWriter>(text));
  digits->Write(data);
  digits->Finish();
}

void AddData(ProgramText& text, std::string_view operands, std::string_view operation, std::string_view data,
             Dialect const& dialect) {
  if (data.size() > INT32_MAX) Fail(EngineError::MemoryLimit);  // the language has no larger whole numbers
  if (std::string const name = dialect.shared ? dialect.shared->NameOf(data) : std::string(); !name.empty()) {
    text.Add(operands).Add("/").Add(name).Add(" B ").Add(operation).Add("\n");
    return;
  }
  // When the procedure runs, the file has been read past it, so the data go along as a string,
  // which BS keeps in N for the operation.
  if (dialect.isProcedure) {
    AddDigits(text.Add(operands).Add("<~"), data);
    text.Add("BS ").Add(operation).Add("\n");
    return;
  }
  if (!dialect.isBinary) {
    text.Add(operands).Add(operation).Add("\n");
    AddDigits(text, data);
    text.Add("\n");
    return;
  }
  // The call is built apart because its size is part of the count: operands "x", operation "I" and
  // 5 bytes of data give "x 5 I" and a line break, which are 6 bytes, so 6 + 5 + 1 = 12. The last
  // one is the line break behind the data.
  ProgramText call;
  call.Add(operands).Add(" ").Number(data.size()).Add(operation).Add("\n");
  // Spoolers look for comments in each line, and must leave out these.
  text.Add("\n%%BeginData: ").Number(call.Text().size() + data.size() + 1).Add("Binary Bytes\n");
  text.Add(call.Text()).Add(data).Add("\n%%EndData\n");
}

std::string SharedData::NameOf(std::string_view data) {
  constexpr size_t kFewest = 1 << 10, kMostAll = 1 << 24;  // bytes: printers have no more to spare
  if (data.size() < kFewest) return {};
  std::string digest(std::string_view(Hasher().Hash(Digest::Sha256, {data})));
  auto const known = names_.find(digest);
  if (known != names_.end()) return known->second;
  // The first time only the digest is kept, and the data go with the page. The second time they
  // get a name, if there is room; later ones find it in names_. size_ never passes kMostAll, so
  // the subtraction cannot wrap.
  if (seen_.insert(digest).second || data.size() > kMostAll - size_) return {};
  size_ += data.size();
  data_.emplace_back(data);
  // data_ has grown already, so names begin with Data1, as Program() counts them.
  return names_[digest] = "Data" + std::to_string(data_.size());
}

std::string SharedData::Program(Dialect const& dialect) const {
  Dialect plain = dialect;
  // Otherwise AddData would find the names of these very data, and refer to them instead of
  // defining them.
  plain.shared = nullptr;
  ProgramText text;
  for (size_t i = 0; i < data_.size(); i++) AddData(text, "/Data" + std::to_string(i + 1) + " ", "G", data_[i], plain);
  return text.Take();
}

std::string DataPrologue(Dialect const& dialect) {
  bool const isNew = dialect.level >= 3;
  std::string prologue =
      // What a printer cannot paint is left out: the rest of the page follows.
      "/T{mark 3 1 roll stopped cleartomark}b\n"
      // Data are read to their end, also when the picture needs less. Those that "B" has named are there already, and
      // "BS" takes them as a string.
      "/N null def/BS{/N exch def}b/B{load BS}b/D{N null eq{/A currentfile";
  // Raw bytes have no mark at their end, so D takes the count that AddData puts behind the
  // operands.
  prologue += dialect.isBinary ? " 3 -1 roll()/SubFileDecode" : "/ASCII85Decode";
  // N is cleared once it is used, so that the next operation reads from the program again. Named
  // streams go back to their start, since an earlier use has read them.
  prologue +=
      " filter def}{/A N type/stringtype eq{N 0()/SubFileDecode filter}{N 0 setfileposition N}ifelse def/N null "
      "def}ifelse}b\n/U{D dup/DataSource A";
  std::string const packing = std::string("/") + PackingOf(dialect);
  prologue += packing + " filter put}b\n/C{D A" + packing;
  prologue +=
      " filter cvx exec A flushfile}b\n"
      "/Y{D dup/DataSource A<</K -1/Columns 6 index/Width get>>/CCITTFaxDecode filter put}b\n";
  // A mask comes before its picture, and is read whole.
  prologue += isNew
                  ? "/G{D A/ReusableStreamDecode filter def A flushfile}b\n"
                    "/K null def/L{dup/DataSource 2 copy get/ReusableStreamDecode filter put/K exch def A flushfile}b"
                    "/V{U L}b/VF{Y L}b\n"
                    "/P{K null eq{{image}T}{<</ImageType 3/InterleaveType 3/DataDict 7 -1 roll/MaskDict K>>"
                    "/K null def{image}T}ifelse}b\n"
                    "/X{{shfill}T}b/H{U X A flushfile}b\n"
                    "/IP{D dup/DataSource A<</Predictor 15/Colors 6 index/Decode get length 2 idiv/BitsPerComponent "
                    "8 index/BitsPerComponent get/Columns 10 index/Width get>>/FlateDecode filter put P A flushfile}b\n"
                  : "/P{{image}T}b\n";
  return prologue +
         "/I{U P A flushfile}b/M{U{imagemask}T A flushfile}b/IF{Y P A flushfile}b/MF{Y{imagemask}T A flushfile}b\n"
         "/J{D dup/DataSource A/DCTDecode filter put P A flushfile}b\n";
}
