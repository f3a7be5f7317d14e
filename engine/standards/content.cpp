#include <algorithm>
#include <cmath>

#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/content/all_content.h"
#include "engine/content/shown_image.h"
#include "engine/document/document_copy.h"
#include "engine/document/pages.h"
#include "engine/editing/live_content.h"
#include "engine/editing/operator_filter.h"
#include "engine/images/new_image.h"
#include "engine/standards/conforming.h"
#include "engine/writing/spelling.h"

namespace {

using syntax::Token;
using syntax::TokenKind;

// Which does nothing then.
bool LacksOperands(Operator const& op) {
  auto const isNumber = [](Token const& operand) { return operand.kind == TokenKind::Number; };
  bool const mayLackName = op.info.resource == ResourceKind::Pattern || op.info.resource == ResourceKind::Properties;
  return std::count_if(op.operands.begin(), op.operands.end(), isNumber) < op.info.numbers ||
         (op.info.resource && !mayLackName && !op.info.ResourceAmong(op.operands));
}

bool IsForeign(Operator const& op) {
  return !op.info.IsKnown() || LacksOperands(op) ||
         (op.name == "ri" && (op.operands.empty() || !IsRenderIntent(MakeAtom(op.operands.back().Bytes()))));
}

// Whether hardly anybody sees that a number beyond the largest fraction is up to half a unit off: where the unit is
// small, as in long web pages, whose parts all count from the top of the first one, or what lies there is far from the
// page.
bool MayRound(Operator const& op) {
  if (op.name == "TJ") return true;  // thousandths of a letter
  Matrix matrix = op.state.matrix;
  if (op.name == "cm" && op.operands.size() >= 6) {  // whose own numbers count in the space around it
    double n[6];
    for (size_t i = 0; i < 6; i++) n[i] = op.operands[op.operands.size() - 6 + i].Number();
    std::optional<Matrix> const back = Matrix{n[0], n[1], n[2], n[3], n[4], n[5]}.Inverse();
    if (!back) return true;
    matrix = *back * matrix;
  }
  constexpr double kSmall = 0.8, kFar = 16000;  // points, units
  double const unit = std::max(std::hypot(matrix.a, matrix.b), std::hypot(matrix.c, matrix.d));
  return unit < kSmall || std::hypot(matrix.e, matrix.f) < unit * kFar;
}

// Of texts with their distances, which may be split.
bool IsLongList(Operator const& op, Standard standard) {
  return op.name == "TJ" && standard.kind == Standard::A1 && op.operands.size() > kLongestOldArray;
}

// Brackets that belong to nothing.
bool IsStray(Token const& token) {
  return token.kind == TokenKind::Stray || token.kind == TokenKind::BlockStart || token.kind == TokenKind::BlockEnd;
}

bool EndsReference(Token const& token) { return token.kind == TokenKind::Keyword && token.text == "R"; }

std::string Respelled(Operator const& op, Standard standard) {
  std::string text;
  size_t count = 0;
  Token const* const resource = op.info.ResourceAmong(op.operands);
  for (size_t i = 0; i < op.operands.size(); i++) {
    Token const& operand = op.operands[i];
    if (IsStray(operand) || EndsReference(operand)) continue;
    if (i + 2 < op.operands.size() && EndsReference(op.operands[i + 2])) {
      text += "null ";
      i += 2;
      continue;
    }
    if (++count % kLongestOldArray == 0 && IsLongList(op, standard)) text += "] TJ [";
    if (!IsOdd(operand, standard)) {
      text += operand.text;
    } else if (operand.kind == TokenKind::Number) {
      text += SpellNumber(operand.Number(), standard, MayRound(op));
    } else if (operand.kind == TokenKind::Name && &operand != resource) {
      SpellName(std::string_view(operand.Bytes()).substr(0, kLongestName), text);
    } else if (operand.kind == TokenKind::HexString || operand.kind == TokenKind::LiteralString) {
      SpellString(operand.Bytes(), operand.kind == TokenKind::HexString, text);
    } else {
      text += operand.text;
    }
    text += ' ';
  }
  return text += op.name;
}

// What says more in a content than it may there.
bool IsOddImage(ShownImage const& image) { return image.inlineImage && !FaultOf(*image.inlineImage).empty(); }

bool IsOdd(Operator const& op, Standard standard) {
  for (Token const& operand : op.operands) {
    if (IsOdd(operand, standard)) return true;
  }
  return IsForeign(op) || IsLongList(op, standard);
}

// Which some judges take for a part of its name.
bool MeetsComment(Operator const& op) { return op.next == '%'; }

struct OddThings : Sink {
  explicit OddThings(Standard standard) : standard(standard) {}

  Standard const standard;
  bool areThere = false;

  unsigned Wishes() const override { return kHidden | kOperators | kImages | kWhole; }
  bool BeginForm(PlacedForm const&) override { return false; }
  void TakeOperator(Operator const& op) override { areThere = areThere || IsOdd(op, standard) || MeetsComment(op); }
  void TakeRest(Range) override { areThere = true; }
  void TakeImage(ShownImage const& image) override { areThere = areThere || IsOddImage(image); }
};

class PlainContent : public OperatorFilter {
 public:
  PlainContent(Document& document, Standard standard) : OperatorFilter(document), standard_(standard) {}

  void TakeOperator(Operator const& op) override {
    std::optional<std::string> text = Rewritten(op);
    if (!text && IsForeign(op)) text = "";  // it does nothing
    if (!text && IsOdd(op, standard_)) text = Respelled(op, standard_);
    if (text) Replace(op.range, std::move(*text));
    if (MeetsComment(op)) Replace({op.range.end, op.range.end}, " ");
  }

  void TakeCutPath(CutPath const&) override {}  // it can stay where it is; as a whole, it would have its old spelling

  // Others may find operators in it, such as behind the bracket of a string that never ends.
  void TakeRest(Range rest) override { Drop(rest); }

  void TakeImage(ShownImage const& shown) override {
    if (!IsOddImage(shown)) return;
    QorObj const stream = NewImage(document_.Store().Handle(), ImageOf(shown));
    Replace(shown.range, NameOf(ResourceKind::XObject, stream) + " Do");
  }

 private:
  bool DropsUnused() const override { return true; }

  Standard const standard_;
};

// Streams that end within a text make others read something else.
void JoinCutTexts(Document& document, QorObj page) {
  QorObj const contents = GetEntry(page, Names::Contents);
  bool isCut = false;
  for (int32_t i = 0; i + 1 < CountItems(contents) && !isCut; i++) {
    std::string const text = ContentSource::OfStream(GetItem(contents, i)).text;
    syntax::Lexer lexer(text);
    while (Token const token = lexer.Next()) {
      isCut = token.isMalformed && token.isCut &&
              (token.kind == TokenKind::LiteralString || token.kind == TokenKind::HexString);
    }
  }
  if (!isCut) return;
  ContentSource const source = ContentSource::OfPage(document, page);
  source.NeedWhole();
  PutEntry(page, Names::Contents, NewFlateStream(document.Store().Handle(), source.text));
}

// What many readers take for the end of a picture.
bool HasEndWithin(std::string_view data) {
  constexpr std::string_view kEnd = "EI";
  for (size_t at = data.find(kEnd, 1); at != data.npos; at = data.find(kEnd, at + 1)) {
    size_t const behind = at + kEnd.size();
    if (syntax::IsSpace(data[at - 1]) && (behind == data.size() || syntax::IsSpace(data[behind]))) return true;
  }
  return false;
}

}  // namespace

bool IsOdd(Token const& operand, Standard standard) {
  switch (operand.kind) {
    case TokenKind::Number:
      return operand.isMalformed ||
             (!operand.IsInteger() && (!operand.isReal || IsOddReal(operand.Number(), standard)));
    case TokenKind::Name:
      return operand.text.size() > kLongestName && operand.Bytes().size() > kLongestName;
    case TokenKind::LiteralString:
    case TokenKind::HexString: {
      size_t const longest = LongestString(standard);
      bool const hasLineEnd = operand.kind == TokenKind::LiteralString && operand.text.find('\r') != operand.text.npos;
      return operand.isMalformed || hasLineEnd || (operand.kind == TokenKind::HexString && LacksDigit(operand.text)) ||
             (operand.text.size() > longest && operand.Bytes().size() > longest);
    }
    default:
      return IsStray(operand) || EndsReference(operand);
  }
}

std::string FaultOf(InlineImage const& image) {
  if (HasEndWithin(image.data)) return "An image in its content seems to end too early";
  syntax::Lexer lexer(image.entries);
  while (Token const token = lexer.Next()) {
    if (IsOdd(token, {Standard::A1})) return "An image in its content has a value that is too large";
  }
  auto const entry = [&](char const* full, char const* brief) {
    QorObj const value = GetEntry(image.dictionary, KeyIn(image.dictionary, full));
    return IsNull(value) ? GetEntry(image.dictionary, KeyIn(image.dictionary, brief)) : value;
  };
  if (GetBoolean(entry("Interpolate", "I"))) return "An image is to be smoothed";
  QorObj const intent = entry("Intent", "Intent"), bits = entry("BitsPerComponent", "BPC");
  if (!IsNull(intent) && !IsRenderIntent(GetName(intent))) return "An image has an unknown intent";
  if (!IsNull(bits) && !AreUsualBits(GetInteger(bits))) return "An image has odd samples";
  QorObj const filters = entry("Filter", "F");
  for (int32_t i = 0; i < std::max(CountItems(filters), 1); i++) {
    QorObj const one = IsArray(filters) ? GetItem(filters, i) : filters;
    if (!IsNull(one) && !IsAllowedFilter(MakeAtom(FullNameOf(AtomText(GetName(one)))))) {
      return "An image is packed by " + std::string(AtomText(GetName(one)));
    }
  }
  return {};
}

static bool HasOddContent(Document& document, Standard standard) {
  OddThings odd(standard);
  RunAllContent(document, odd);
  return odd.areThere;
}

static void RewriteContent(Document& document, std::vector<QorObj> const& pages, Standard standard) {
  PlainContent filter(document, standard);
  filter.Rewrite(pages);
  filter.Apply();
}

void ConformContent(Document& document, Standard standard) {
  std::vector<QorObj> const pages = document.Part<Pages>().All();
  if (HasOddContent(document, standard)) RewriteContent(document, pages, standard);
  for (QorObj const page : pages) JoinCutTexts(document, page);
}

void CompleteContent(Document& document, std::vector<QorObj> pages, Standard standard) {
  // What callers have changed and not written yet waits, and would be written with the rest.
  LiveContent& live = document.Part<LiveContent>();
  auto const stays = [&live](QorObj page) { return !IsNew(page) || live.HasEdits(page); };
  pages.erase(std::remove_if(pages.begin(), pages.end(), stays), pages.end());
  if (pages.empty()) return;
  if (HasOddContent(*DocumentCopy(document, pages), standard)) RewriteContent(document, pages, standard);
  for (QorObj const page : pages) JoinCutTexts(document, page);
}
