#include "engine/content/inline_image.h"

#include <algorithm>
#include <cmath>

#include "engine/base/names.h"
#include "engine/codecs/filters.h"
#include "engine/content/operators.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/images/image.h"
#include "engine/syntax/characters.h"

using syntax::Token;
using syntax::TokenKind;

namespace {

constexpr size_t kNone = std::string_view::npos;

bool EndsAt(std::string_view text, size_t place) {
  return text.substr(place, 2) == "EI" && (place + 2 == text.size() || syntax::EndsToken(text[place + 2]));
}

// Where "EI" stands next to `place`, or behind a blank or some stray bytes; kNone when it does not.
size_t FindEndNear(std::string_view text, size_t place, size_t mostBetween) {
  for (size_t end = place; end <= place + mostBetween && end < text.size(); end++) {
    if (EndsAt(text, end)) return end;
  }
  return kNone;
}

// What the entries tell of the data.
class DataKind {
 public:
  explicit DataKind(QorObj entries) {
    width_ = std::max(GetInteger(EntryOf(entries, Names::Width, Names::W)), 0);
    height_ = std::max(GetInteger(EntryOf(entries, Names::Height, Names::H)), 0);
    if (GetBoolean(EntryOf(entries, Names::ImageMask, Names::IM))) {
      bits_ = components_ = 1;
    } else {
      int32_t const bits = GetInteger(EntryOf(entries, Names::BitsPerComponent, Names::BPC));
      if (bits > 0 && bits <= 16) bits_ = bits;
      components_ = ComponentsOf(GetName(FirstOf(EntryOf(entries, Names::ColorSpace, Names::CS))));
    }
    filter_ = GetName(FirstOf(EntryOf(entries, Names::Filter, Names::F)));
    parameters_ = FirstOf(EntryOf(entries, Names::DecodeParms, Names::DP));
  }

  // How long the data are that the text begins with; 0: unknown.
  size_t SizeOf(std::string_view text) const {
    if (filter_ != Atom::Empty) return SizeOfPacked(text);
    if (components_) return PlainSize(components_);
    // In a color space with a name: its resources are not at hand, but some number of components fits.
    constexpr int kMostComponents = 32;
    for (int i = 1; i <= kMostComponents; i++) {
      if (FindEndNear(text, PlainSize(i), 2) != kNone) return PlainSize(i);
    }
    return 0;
  }

 private:
  static QorObj FirstOf(QorObj object) { return TypeOf(object) == ObjectType::Array ? GetItem(object, 0) : object; }

  static int ComponentsOf(Atom space) {  // 0: unknown
    std::string_view const name = AtomText(space);
    for (std::string_view const known : {"G", "DeviceGray", "CalGray", "I", "Indexed", "Separation"}) {
      if (name == known) return 1;
    }
    for (std::string_view const known : {"RGB", "DeviceRGB", "CalRGB", "Lab"}) {
      if (name == known) return 3;
    }
    return name == "CMYK" || name == "DeviceCMYK" ? 4 : 0;
  }

  static constexpr size_t kMost = size_t{1} << 29;

  size_t PlainSize(int components) const {
    size_t const row = (width_ * bits_ * components + 7) / 8;
    return row && height_ > kMost / row ? kMost : row * height_;
  }

  size_t SizeOfPacked(std::string_view text) const {
    std::string_view const filter = AtomText(filter_);
    // Packed data are hardly longer than others. Their rows may have a byte more, and blanks may stand between them.
    size_t const most = 2 * PlainSize(components_ ? components_ : 4) + (1 << 13);
    text = text.substr(0, 2 * most);
    switch (ImageFilterOf(filter)) {
      case ImageFilter::Dct:
        return SizeOfJpeg(text);
      case ImageFilter::CcittFax: {
        FaxParameters fax = FaxParametersOf(parameters_);
        if (!fax.rows) fax.rows = static_cast<uint32_t>(height_);
        return SizeOfFax(text, fax);
      }
      default: {
        FilterParameters parameters;
        QorObj const earlyChange = GetEntry(parameters_, Names::EarlyChange);
        if (!IsNull(earlyChange)) parameters.earlyChange = GetInteger(earlyChange);
        return ::SizeOfPacked(filter, parameters, text, most);
      }
    }
  }

  size_t width_, height_;
  int bits_ = 8, components_;
  Atom filter_;  // the one to undo first
  QorObj parameters_;
};

// For data that do not tell where they end: behind them stands "EI" as a word of its own, and what follows reads like
// content, not like more data.
size_t SearchEnd(std::string_view text, size_t begin) {
  constexpr int kTokensToTry = 5;
  constexpr size_t kBytesToTry = 100;  // a token may go on to the end of the text, and the next one as well
  constexpr size_t kReadable = 24;     // bytes of data are hardly ever all readable
  for (size_t place = text.find("EI", begin); place != kNone; place = text.find("EI", place + 1)) {
    if (!EndsAt(text, place) || (place > begin && !syntax::IsSpace(text[place - 1]))) continue;
    std::string_view const near = text.substr(0, place + 2 + kBytesToTry);
    syntax::Lexer lexer(near, place + 2);
    bool isContent = true;
    for (int i = 0; i < kTokensToTry && isContent; i++) {
      Token const token = lexer.Next();
      if (!token || (token.isCut && near.size() < text.size())) break;
      isContent = !token.isMalformed && (token.kind != TokenKind::Keyword || OperatorNamed(token.text).IsKnown());
      if (token.kind == TokenKind::Keyword) break;
    }
    if (isContent) return place;
    // Operators may be misspelled, or known to other programs alone.
    std::string_view const next = text.substr(place + 2, kReadable);
    auto const isReadable = [](char c) { return (c >= ' ' && c <= '~') || c == '\n' || c == '\r' || c == '\t'; };
    if (std::all_of(next.begin(), next.end(), isReadable)) return place;
  }
  return text.size();
}

}  // namespace

InlineImageText ReadInlineImage(std::string_view text, syntax::Lexer& lexer) {
  InlineImageText image;
  image.entries = "<<";
  bool hasData = true;
  while (Token const token = lexer.Next()) {
    hasData = token.text != "EI";
    if (token.kind == TokenKind::Keyword && (token.text == "ID" || !hasData)) break;
    image.entries += ' ';
    image.entries += token.text;
  }
  image.entries += " >>";
  image.dictionary = InlineImageText::Dictionary(image.entries);
  if (!hasData) return image;
  DataKind const kind(image.dictionary.Get());

  // One blank stands before the data, or a line end.
  size_t const id = std::min(lexer.Position(), text.size());
  bool const isLineEnd = text.substr(id, 2) == "\r\n";
  for (size_t const blanks : {size_t{2}, size_t{1}}) {
    if (blanks == 2 && !isLineEnd) continue;
    constexpr size_t kMostStray = 8;
    std::string_view const rest = text.substr(std::min(id + blanks, text.size()));
    size_t const size = kind.SizeOf(rest), end = size ? FindEndNear(rest, size, kMostStray) : kNone;
    if (end == kNone) continue;
    image.data = rest.substr(0, size);
    lexer.MoveTo(id + blanks + end + 2);
    return image;
  }
  size_t const begin = std::min(id + 1 + isLineEnd, text.size()), end = SearchEnd(text, begin);
  lexer.MoveTo(std::min(end + 2, text.size()));
  bool const hasBlank = end > begin && syntax::IsSpace(text[end - 1]);
  image.data = text.substr(begin, end - begin - hasBlank);
  return image;
}
