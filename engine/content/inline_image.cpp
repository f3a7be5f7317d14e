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

// Whether what stands behind "EI" reads like content, not like more data.
bool IsBeforeContent(std::string_view text, size_t end) {
  constexpr int kTokensToTry = 5;
  constexpr size_t kBytesToTry = 100;  // a token may go on to the end of the text, and the next one as well
  std::string_view const near = text.substr(0, end + 2 + kBytesToTry);
  syntax::Lexer lexer(near, end + 2);
  for (int i = 0; i < kTokensToTry; i++) {
    Token const token = lexer.Next();
    if (!token || (token.isCut && near.size() < text.size())) return true;
    if (token.isMalformed) return false;
    if (token.kind == TokenKind::Keyword) return OperatorNamed(token.text).IsKnown();
  }
  return true;
}

// The same where operators are misspelled, or known to other programs alone: data are hardly ever readable for so long.
bool IsBeforeWords(std::string_view text, size_t end) {
  constexpr size_t kLength = 24;
  std::string_view const next = text.substr(end + 2, kLength);
  auto const isReadable = [](char c) { return (c >= ' ' && c <= '~') || c == '\n' || c == '\r' || c == '\t'; };
  return std::all_of(next.begin(), next.end(), isReadable);
}

bool IsBeforeMore(std::string_view text, size_t end) { return IsBeforeContent(text, end) || IsBeforeWords(text, end); }

// For data that do not tell where they end.
size_t SearchEnd(std::string_view text, size_t begin) {
  for (size_t place = text.find("EI", begin); place != kNone; place = text.find("EI", place + 1)) {
    if (!EndsAt(text, place) || (place > begin && !syntax::IsSpace(text[place - 1]))) continue;
    if (IsBeforeMore(text, place)) return place;
  }
  return text.size();
}

// What the entries tell of the data.
class DataKind {
 public:
  DataKind(QorObj entries, QorObj resources) {
    width_ = std::max(GetInteger(EntryOf(entries, Names::Width, Names::W)), 0);
    height_ = std::max(GetInteger(EntryOf(entries, Names::Height, Names::H)), 0);
    if (GetBoolean(EntryOf(entries, Names::ImageMask, Names::IM))) {
      bits_ = components_ = 1;
    } else {
      int32_t const bits = GetInteger(EntryOf(entries, Names::BitsPerComponent, Names::BPC));
      if (bits > 0 && bits <= 16) bits_ = bits;
      Atom const space = GetName(FirstOf(EntryOf(entries, Names::ColorSpace, Names::CS)));
      components_ = ComponentsOf(space);
      QorObj const named = components_ ? QorObj() : GetEntry(GetEntry(resources, Names::ColorSpace), space);
      if (!IsNull(named)) Attempt([&] { components_ = ColorSpace::From(named)->Components(); });
    }
    filter_ = GetName(FirstOf(EntryOf(entries, Names::Filter, Names::F)));
    parameters_ = FirstOf(EntryOf(entries, Names::DecodeParms, Names::DP));
  }

  // How long the data are that the text begins with; 0: unknown.
  size_t SizeOf(std::string_view text) const {
    if (filter_ != Atom::Empty) return SizeOfPacked(text);
    if (components_) return PlainSize(components_);
    // A color space with a name, whose resources are not at hand: some number of components fits.
    constexpr int kMostComponents = 32;
    for (int i = 1; i <= kMostComponents; i++) {
      size_t const size = PlainSize(i), end = FindEndNear(text, size, 2);
      if (end != kNone && IsBeforeMore(text, end)) return size;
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

}  // namespace

InlineImageText ReadInlineImage(std::string_view text, syntax::Lexer& lexer, QorObj resources) {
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
  DataKind const kind(image.dictionary.Get(), resources);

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
