#include "engine/redaction/content_remarks.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "engine/content/inline_image.h"
#include "engine/content/operators.h"
#include "engine/content/sink.h"
#include "engine/syntax/characters.h"
#include "engine/syntax/lexer.h"

namespace {

class RemarkFinder {
 public:
  explicit RemarkFinder(std::string_view text) : text_(text) {}

  std::vector<Range> Run();  // in order; some lie within others

 private:
  using Info = OperatorInfo;
  static constexpr size_t kNone = SIZE_MAX;

  void Drop(Range range) { remarks_.push_back(range); }
  void TakeOperand(syntax::Token const& token, Range range);
  void Take(Info const& info, Range op);
  void EndText(Range op);

  std::string_view const text_;
  std::vector<Range> remarks_;

  // Operands: strings that lie in no array or dictionary, others, and dictionaries.
  std::vector<Range> strings_, innerStrings_, dictionaries_;
  int depth_ = 0;
  void DropOperands(Info const& info);

  // What content sets, by the operator's name, as long as nothing is painted so. Each letter may have had its own.
  using Settings = std::map<std::string_view, Range>;
  void TakeSetting(Info const& info, Range op);
  void DropSetting(std::string_view name);
  void DropSettings();
  void UseSettings();

  struct Save {
    size_t begin;
    bool isEmpty;
    Settings settings;  // from before
  };
  std::vector<Save> saves_;
  Settings settings_;
  std::vector<Range> textObject_;  // "BT" and the moves in it, as long as no text is shown
  std::string_view lastSetup_;     // that nothing has used yet
};

void RemarkFinder::TakeOperand(syntax::Token const& token, Range range) {
  using Kind = syntax::TokenKind;
  if (token.kind == Kind::DictionaryStart && !depth_) dictionaries_.push_back(range);
  if (token.kind == Kind::ArrayStart || token.kind == Kind::DictionaryStart) depth_++;
  if (token.kind == Kind::ArrayEnd || token.kind == Kind::DictionaryEnd) depth_--;
  if (token.kind == Kind::DictionaryEnd && !depth_ && !dictionaries_.empty()) dictionaries_.back().end = range.end;
  if (token.kind != Kind::LiteralString && token.kind != Kind::HexString) return;
  (depth_ ? innerStrings_ : strings_).push_back(range);
}

// Those that the operator does not take.
void RemarkFinder::DropOperands(Info const& info) {
  if (info.Does(Info::kShowsText) && info.name != "TJ" && !strings_.empty()) strings_.pop_back();
  bool const isMark = info.resource == ResourceKind::Properties;
  if (isMark) dictionaries_.clear();
  if (isMark || info.name == "TJ") innerStrings_.clear();
  for (std::vector<Range>* const ranges : {&strings_, &innerStrings_, &dictionaries_}) {
    for (Range const range : *ranges) Drop(range);
    ranges->clear();
  }
}

void RemarkFinder::DropSetting(std::string_view name) {
  auto const place = settings_.find(name);
  if (place == settings_.end()) return;
  Drop(place->second);
  settings_.erase(place);
}

void RemarkFinder::TakeSetting(Info const& info, Range op) {
  std::string_view name = info.name;
  for (auto const& [kind, space, color] : {std::tuple{Info::kSetsFill, "cs", "sc"}, {Info::kSetsStroke, "CS", "SC"}}) {
    if (!info.Does(kind)) continue;
    if (info.Does(Info::kSetsSpace)) DropSetting(color);
    name = info.Does(Info::kSetsSpace) ? space : color;
  }
  DropSetting(name);
  settings_[name] = op;
}

void RemarkFinder::UseSettings() {
  settings_.clear();
  for (Save& save : saves_) save.settings.clear();
}

void RemarkFinder::DropSettings() {
  for (auto const& [name, op] : settings_) Drop(op);
  settings_.clear();
}

void RemarkFinder::Take(Info const& info, Range op) {
  DropOperands(info);
  depth_ = 0;
  if (!info.IsKnown() || info.Does(Info::kIsMark)) return Drop(op);

  bool const isSetting = info.Does(Info::kSetsState) && !info.Does(Info::kMovesText) && info.name != "cm";
  if (isSetting && info.resource != ResourceKind::ExtGState) return TakeSetting(info, op);  // which sets many things
  if (info.Does(Info::kShowsText) || info.name == "T*") UseSettings();
  if (info.Does(Info::kEndsText)) return EndText(op);
  if (info.Does(Info::kBeginsText)) textObject_ = {op};
  bool const setsUp = info.Does(Info::kSetsState) && !info.Does(Info::kShowsText);
  if (info.Does(Info::kMovesText) && !setsUp && !textObject_.empty()) textObject_.push_back(op);
  if (info.Does(Info::kBeginsText | Info::kMovesText)) {
    if (setsUp || info.Does(Info::kShowsText)) textObject_.clear();
    if (!info.Does(Info::kShowsText)) return;
  }
  if (setsUp) {
    std::string_view const setup = text_.substr(op.begin, op.end - op.begin);
    if (setup == lastSetup_ && info.name != "cm") Drop(op);
    lastSetup_ = setup;
    return;
  }
  lastSetup_ = {};
  if (info.Does(Info::kSaves)) {
    saves_.push_back({op.begin, true, std::exchange(settings_, {})});
  } else if (info.Does(Info::kRestores)) {
    if (saves_.empty()) return;
    Save save = std::move(saves_.back());
    saves_.pop_back();
    DropSettings();
    settings_ = std::move(save.settings);
    if (save.isEmpty) Drop({save.begin, op.end});
    if (!save.isEmpty && !saves_.empty()) saves_.back().isEmpty = false;
  } else if (info.name != "n" && !info.Does(Info::kBuildsPath | Info::kClips)) {
    bool const isMark = info.name == "EMC" || info.name == "BMC" || info.name == "BDC";
    if (!isMark) UseSettings();
    textObject_.clear();
    if (!saves_.empty()) saves_.back().isEmpty = false;
  }
}

void RemarkFinder::EndText(Range op) {
  if (textObject_.empty()) return;
  for (Range const range : textObject_) Drop(range);
  Drop(op);
  textObject_.clear();
}

std::vector<Range> RemarkFinder::Run() {
  size_t begin = kNone, end = 0;  // of the first operand, and of the last token
  syntax::Lexer lexer(text_);
  while (syntax::Token const token = lexer.Next()) {
    size_t const place = lexer.PositionOf(token);
    if (place > end + 1) Drop({end, place});  // a comment, or the blanks that were around something
    if (begin == kNone) begin = place;
    end = place + token.text.size();
    if (!token.IsOperator()) {
      TakeOperand(token, {place, end});
      continue;
    }
    if (token.text == "BI") {
      ReadInlineImage(text_, lexer);
      end = lexer.Position();
    }
    Take(OperatorNamed(token.text), {begin, end});
    begin = kNone;
  }
  DropSettings();
  for (Save& save : saves_) {
    settings_ = std::move(save.settings);
    DropSettings();
  }
  if (std::min(begin, end) < text_.size()) Drop({std::min(begin, end), text_.size()});
  std::stable_sort(remarks_.begin(), remarks_.end(), [](Range a, Range b) { return a.begin < b.begin; });
  return std::move(remarks_);
}

}  // namespace

std::string WithoutRemarks(std::string text) {
  // However much was dropped in one place, one line end stands for it.
  std::string result;
  size_t copied = 0;
  auto const add = [&](size_t to) {
    if (result.empty() || syntax::IsSpace(result.back())) {
      while (copied < to && syntax::IsSpace(text[copied])) copied++;
    }
    result.append(text, copied, to - copied);
  };
  for (Range const remark : RemarkFinder(text).Run()) {
    if (remark.end <= copied) continue;
    if (remark.begin > copied) add(remark.begin);
    if (!result.empty() && !syntax::IsSpace(result.back())) result += '\n';
    copied = remark.end;
  }
  if (copied < text.size()) add(text.size());
  return result;
}
