#include "engine/editing/page_stamp.h"

#include <algorithm>

#include "engine/content/content_source.h"
#include "engine/content/inline_image.h"
#include "engine/content/operators.h"
#include "engine/content/spelling.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/editing/live_content.h"

using syntax::Token;
using syntax::TokenKind;

namespace {

// What ends a string that the text ends in.
std::string EndOf(Token const& string) {
  if (string.kind == TokenKind::HexString) return ">";
  int depth = 0;
  bool isEscaped = false;
  for (char const c : string.text) {
    if (!isEscaped) depth += c == '(' ? 1 : c == ')' ? -1 : 0;
    isEscaped = c == '\\' && !isEscaped;
  }
  return (isEscaped ? " " : "") + std::string(std::max(depth, 0), ')');
}

void Repeat(std::string& text, std::string_view line, size_t count) {
  while (count--) text += line;
}

}  // namespace

Enclosure EnclosureOf(std::string_view content) {
  size_t saved = 0, missing = 0, marked = 0;
  bool isInText = false, isInPath = false;
  std::string ends;  // of operands that no operator has taken, in the order in which they close
  syntax::Lexer lexer(content);
  Token token;
  while (lexer.Next(token)) {
    switch (token.kind) {
      case TokenKind::LiteralString:
      case TokenKind::HexString:
        if (token.isCut) ends = EndOf(token) + ends;
        break;
      case TokenKind::ArrayStart:
        ends = "]" + ends;
        break;
      case TokenKind::DictionaryStart:
        ends = ">>" + ends;
        break;
      case TokenKind::ArrayEnd:
      case TokenKind::DictionaryEnd:
        if (ends.compare(0, token.text.size(), token.text) == 0) ends.erase(0, token.text.size());
        break;
      case TokenKind::Keyword: {
        OperatorInfo const& info = OperatorNamed(token.text);
        if (!info.IsKnown()) break;
        ends.clear();
        if (info.Does(OperatorInfo::kSaves)) saved++;
        if (info.Does(OperatorInfo::kRestores)) saved ? saved-- : missing++;
        if (info.Does(OperatorInfo::kBeginsText)) isInText = true;
        if (info.Does(OperatorInfo::kEndsText)) isInText = false;
        if (info.Does(OperatorInfo::kBuildsPath)) isInPath = true;
        if (info.Does(OperatorInfo::kEndsPath)) isInPath = false;
        if (token.text == "BMC" || token.text == "BDC") marked++;
        if (token.text == "EMC" && marked) marked--;
        if (token.text == "BI") {
          ReadInlineImage(content, lexer);
          if (lexer.Position() == content.size() && content.substr(content.size() - 2) != "EI") ends = "\nEI";
        }
        break;
      }
      default:
        break;
    }
  }
  Enclosure result;
  Repeat(result.before, "q\n", missing + 1);
  result.after = "\n" + ends;  // a comment may be open, too
  if (!ends.empty()) result.after += '\n';
  if (isInPath) result.after += "n\n";
  if (isInText) result.after += "ET\n";
  Repeat(result.after, "EMC\n", marked);
  Repeat(result.after, "Q\n", saved + 1);
  return result;
}

void PageStamps::Put(QorObj page, QorObj form, Matrix const& place, Side side) {
  document_.Part<LiveContent>().WritePage(page);
  Atom const name = NameOf(page, form);
  std::string const stamp =
      "/Artifact BMC\nq\n" + SpellMatrix(place) + " cm\n/" + std::string(AtomText(name)) + " Do\nQ\nEMC\n";
  Change& change = changes_[page.value];
  if (side == Side::Below) {
    change.below.push_back(stamp);
  } else {
    if (!change.enclosure) change.enclosure = EnclosureOf(ContentSource::OfPage(document_, page).text);
    change.above += stamp;
  }
  change.forms.emplace_back(name, form);
}

// The same on all pages that have nothing else by that name, so that they can share what draws it.
Atom PageStamps::NameOf(QorObj page, QorObj form) {
  QorObj const forms = GetEntry(document_.Part<Pages>().Attribute(page, Names::Resources), Names::XObject);
  Atom& name = names_.emplace(form.value, Atom::None).first->second;
  auto const isFree = [&] { return !HasEntry(forms, name) || GetEntry(forms, name) == form; };
  while (name == Atom::None || !isFree()) name = KeyIn(page, "Stamp" + std::to_string(++lastName_));
  return name;
}

QorObj PageStamps::StreamOf(std::string const& text) {
  QorObj& stream = streams_[text];
  if (IsNull(stream)) stream = NewFlateStream(document_.Store().Handle(), text);
  return stream;
}

QorObj PageStamps::ContentsOf(QorObj page, Change const& change) {
  QorObj const old = GetEntry(page, Names::Contents), contents = NewArray(document_.Store().Handle());
  std::string below;
  for (size_t i = change.below.size(); i-- > 0;) below += change.below[i];
  if (!below.empty()) Append(contents, StreamOf(below));
  if (change.enclosure) Append(contents, StreamOf(change.enclosure->before));
  if (TypeOf(old) == ObjectType::Stream) Append(contents, old);
  for (int32_t i = 0; i < CountItems(old); i++) Append(contents, GetItem(old, i));
  if (change.enclosure) Append(contents, StreamOf(change.enclosure->after + change.above));
  return contents;
}

void PageStamps::Apply() {
  QorDoc const store = document_.Store().Handle();
  for (auto const& [handle, change] : std::exchange(changes_, {})) {
    QorObj const page{{handle}};
    QorObj resources = document_.Part<Pages>().Attribute(page, Names::Resources);
    if (!IsDictionary(resources)) resources = NeedDictionary(store, page, Names::Resources);
    QorObj const forms = NeedDictionary(store, resources, Names::XObject);
    for (auto const& [name, form] : change.forms) {
      if (!HasEntry(forms, name)) PutEntry(forms, name, form);
    }
    PutEntry(page, Names::Contents, ContentsOf(page, change));
    document_.Part<LiveContent>().ReadPageAgain(page);
  }
}
