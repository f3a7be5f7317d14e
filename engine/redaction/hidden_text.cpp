/*
 * Does two things: it tells or removes dictionary entries that are not on fixed lists, and it
 * rewrites the text of a content stream without what has no effect on the page. For the latter,
 * WithoutRemarks hands the text to a RemarkFinder, which reads it token by token, collects
 * operands and judges each operator together with them. The finder changes nothing itself but
 * notes ranges to drop, such as comments, marks, repeated settings and saves around nothing.
 * WithoutRemarks then copies what lies between them. As ranges are positions in that one text, it
 * must stay unchanged until the copying is over.
 */
#include "engine/redaction/hidden_text.h"

#include <algorithm>
#include <string_view>

#include "engine/base/names.h"
#include "engine/content/inline_image.h"
#include "engine/content/operators.h"
#include "engine/content/sink.h"
#include "engine/document/containers.h"
#include "engine/syntax/characters.h"
#include "engine/syntax/lexer.h"

namespace {

// "Metadata" and "PieceInfo" are on the list, so ForeignEntries does not report them, whatever
// they hold.
constexpr std::string_view kOfPages[] = {"Type",
                                         "Parent",
                                         "LastModified",
                                         "Resources",
                                         "MediaBox",
                                         "CropBox",
                                         "BleedBox",
                                         "TrimBox",
                                         "ArtBox",
                                         "BoxColorInfo",
                                         "Contents",
                                         "Rotate",
                                         "Group",
                                         "Thumb",
                                         "B",
                                         "Dur",
                                         "Trans",
                                         "Annots",
                                         "AA",
                                         "Metadata",
                                         "PieceInfo",
                                         "StructParents",
                                         "ID",
                                         "PZ",
                                         "Tabs",
                                         "PresSteps",
                                         "UserUnit",
                                         "SeparationInfo",
                                         "VP",
                                         "AF",
                                         "OutputIntents",
                                         "DPart",
                                         "TemplateInstantiated"};

constexpr std::string_view kOfOtherContent[] = {"Type",         "Subtype",
                                                "FormType",     "BBox",
                                                "Matrix",       "Resources",
                                                "Group",        "OC",
                                                "Name",         "LastModified",
                                                "Measure",      "PtData",
                                                "StructParent", "StructParents",
                                                "XStep",        "YStep",
                                                "PatternType",  "PaintType",
                                                "TilingType",   "Length",
                                                "Filter",       "DL",
                                                "DecodeParms",  "F",
                                                "FFilter",      "FDecodeParms"};

// How it belongs to the tree and the layers, and how it is laid out.
constexpr std::string_view kOfStructure[] = {"Type", "Subtype", "MCID", "Lang", "BBox", "Attached", "S",
                                             "ID",   "P",       "Pg",   "K",    "A",    "C",        "R",
                                             "Ref",  "NS",      "OCGs", "VE",   "Name", "Usage",    "Intent"};

template <size_t kCount>
std::vector<Atom> EntriesBesides(QorObj dictionary, std::string_view const (&known)[kCount]) {
  // The names are gathered first, so that RemoveDescriptions can remove entries without disturbing
  // the enumeration.
  std::vector<Atom> others;
  EnumerateEntries(dictionary, [&](QorObj entry, QorObj) {
    Atom const key = GetName(entry);
    if (std::find(std::begin(known), std::end(known), AtomText(key)) == std::end(known)) others.push_back(key);
    return true;
  });
  return others;
}

// Numbers and names say how something is laid out. Texts may say what it is about, such as the summary of a table, and
// so may all that users have made up. Null when nothing is left.
QorObj WithoutTexts(QorObj attributes) {
  constexpr std::string_view kOwners[] = {"Layout", "List", "Table", "PrintField", "Artifact"};
  std::string_view const owner = AtomText(GetName(GetEntry(attributes, Names::O)));
  // Attributes of other owners, such as "UserProperties", are given up whole, without a look at
  // their values.
  if (std::find(std::begin(kOwners), std::end(kOwners), owner) == std::end(kOwners)) return {};
  // The given dictionary stays as it is, since other elements may refer to it, too.
  QorObj const rest = NewDictionary({});
  EnumerateEntries(attributes, [&](QorObj key, QorObj value) {
    if (TypeOf(value) != ObjectType::String) PutEntry(rest, GetName(key), value);
    return true;
  });
  return rest;
}

}  // namespace

// A stream is no plain dictionary, and that alone decides which list applies.
std::vector<Atom> ForeignEntries(QorObj content) {
  return IsDictionary(content) ? EntriesBesides(content, kOfPages) : EntriesBesides(content, kOfOtherContent);
}

bool RemoveDescriptions(QorObj properties) {
  std::vector<Atom> const others = EntriesBesides(properties, kOfStructure);
  for (Atom const key : others) RemoveEntry(properties, key);
  QorObj const attributes = GetEntry(properties, Names::A);
  // Without attributes, only removed entries count as a change; with them the answer is true, as
  // they are replaced in any case.
  if (IsNull(attributes)) return !others.empty();
  QorObj rest;
  if (IsArray(attributes)) {
    rest = NewArray({});
    // Carries the decision about an item over to the revision number behind it, so that no number
    // is left without its item. A number at the very start has none and goes, too.
    bool isKept = false;
    for (int32_t i = 0; i < CountItems(attributes); i++) {
      QorObj item = GetItem(attributes, i);
      if (TypeOf(item) != ObjectType::Integer) {  // else it is the revision of the one before
        item = WithoutTexts(item);
        isKept = !IsNull(item);
      }
      if (isKept) Append(rest, item);
    }
  } else {
    rest = WithoutTexts(attributes);
  }
  PutEntry(properties, Names::A, rest);
  return true;
}

// ---- Content --------------------------------------------------------------------------------------------------------

namespace {

// Good for one text and one Run, which moves the found ranges out. It keeps views of the text, not
// a copy, so the text has to outlive it.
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

  // Operands that are strings, but in no array or dictionary.
  std::vector<Range> strings_;
  // Arrays and dictionaries still open among the operands of the current operator.
  int depth_ = 0;

  // A save that waits for its restore. It counts as empty until something is painted within, and
  // begin is where the range starts if the pair is dropped.
  struct Save {
    size_t begin;
    bool isEmpty;
  };
  std::vector<Save> saves_;
  std::vector<Range> textObject_;  // "BT" and the moves in it, as long as no text is shown
  // Holds the operands, too, as in "2 w", and points into text_.
  std::string_view lastSetup_;     // that nothing has used yet
};

void RemarkFinder::TakeOperand(syntax::Token const& token, Range range) {
  using Kind = syntax::TokenKind;
  if (token.kind == Kind::ArrayStart || token.kind == Kind::DictionaryStart) depth_++;
  if (token.kind == Kind::ArrayEnd || token.kind == Kind::DictionaryEnd) depth_--;
  if (!depth_ && (token.kind == Kind::LiteralString || token.kind == Kind::HexString)) strings_.push_back(range);
}

void RemarkFinder::Take(Info const& info, Range op) {
  // Showing text takes the last string: of "(a) (b) Tj", b is kept and a is dropped. "TJ" takes an
  // array, whose strings never got into this list, so a string beside the array is left over.
  if (info.Does(Info::kShowsText) && info.name != "TJ" && !strings_.empty()) strings_.pop_back();
  for (Range const range : strings_) Drop(range);  // which no operator takes
  strings_.clear();
  // An array that damaged content leaves open ends with its operator. Otherwise the strings of
  // later operators would seem to lie within it.
  depth_ = 0;
  // Leaves before any of the state below changes, so what stands on both sides of a dropped mark
  // still counts as adjacent: the same setting before and after it is seen as repeated.
  if (!info.IsKnown() || info.Does(Info::kIsMark)) return Drop(op);

  if (info.Does(Info::kEndsText)) return EndText(op);
  if (info.Does(Info::kBeginsText)) textObject_ = {op};
  bool const setsUp = info.Does(Info::kSetsState) && !info.Does(Info::kShowsText);
  if (info.Does(Info::kMovesText) && !setsUp && !textObject_.empty()) textObject_.push_back(op);
  if (info.Does(Info::kBeginsText | Info::kMovesText)) {
    // A move that also sets state has an effect beyond this text object, so "BT" and "ET" must
    // stay around it. Mere settings do not clear the list: they remain when the rest goes, as they
    // may stand outside a text object, too.
    if (setsUp || info.Does(Info::kShowsText)) textObject_.clear();
    if (!info.Does(Info::kShowsText)) return;
  }
  if (setsUp) {
    std::string_view const setup = text_.substr(op.begin, op.end - op.begin);
    // Compares the text with all operands, so of "2 w 2 w" the second goes. "cm" multiplies onto
    // the matrix, which makes each repetition count. Only the last setting is remembered: "2 w 1 J
    // 2 w" stays whole.
    if (setup == lastSetup_ && info.name != "cm") Drop(op);
    lastSetup_ = setup;
    return;
  }
  // Has to come before the restore is handled: in "q 2 w Q 2 w" the "Q" takes back the first
  // width, so the second one is needed.
  lastSetup_ = {};
  if (info.Does(Info::kSaves)) {
    saves_.push_back({op.begin, true});
  } else if (info.Does(Info::kRestores)) {
    // A restore without a save has no partner and is left in place.
    if (saves_.empty()) return;
    Save const save = saves_.back();
    saves_.pop_back();
    // "q 2 w Q" goes as one range, settings included. An empty pair leaves the outer one as it
    // was, so "q q Q Q" goes altogether, while a pair with something painted makes the outer one
    // count as painted, too.
    if (save.isEmpty) Drop({save.begin, op.end});
    if (!save.isEmpty && !saves_.empty()) saves_.back().isEmpty = false;
  } else if (info.name != "n" && !info.Does(Info::kBuildsPath | Info::kClips)) {
    // Painting and showing text lead here, but not paths, clips and "n". So "q 0 0 9 9 re W n Q"
    // still counts as empty, because its clip ends with the restore.
    textObject_.clear();
    if (!saves_.empty()) saves_.back().isEmpty = false;
  }
}

void RemarkFinder::EndText(Range op) {
  // Nothing gathered means that text was shown or that no "BT" came before, and then "ET" stays.
  if (textObject_.empty()) return;
  // Drops one by one instead of from "BT" to "ET", since settings in between must survive.
  for (Range const range : textObject_) Drop(range);
  Drop(op);
  textObject_.clear();
}

std::vector<Range> RemarkFinder::Run() {
  size_t begin = kNone, end = 0;  // of the first operand, and of the last token
  syntax::Lexer lexer(text_);
  while (syntax::Token const token = lexer.Next()) {
    size_t const place = lexer.PositionOf(token);
    // A single blank between tokens is left alone. In "2  w" the first token ends at 1 and the
    // next begins at 3, so the range from 1 to 3 is noted.
    if (place > end + 1) Drop({end, place});  // a comment, or the blanks that were around something
    if (begin == kNone) begin = place;
    end = place + token.text.size();
    bool const isOperand = token.kind != syntax::TokenKind::Keyword || token.text == "true" || token.text == "false" ||
                           token.text == "null";
    if (isOperand) {
      TakeOperand(token, {place, end});
      continue;
    }
    if (token.text == "BI") {
      // Image data can look like any operator, so the lexer has to get past it before the next
      // token. The range of the operator then covers the whole image.
      ReadInlineImage(text_, lexer);
      end = lexer.Position();
    }
    Take(OperatorNamed(token.text), {begin, end});
    begin = kNone;
  }
  // Takes operands that no operator follows, or else blanks and comments at the end. In "f 5"
  // begin is 2, so the "5" goes; with no operand waiting, begin is kNone, the largest size, and
  // end is chosen.
  if (std::min(begin, end) < text_.size()) Drop({std::min(begin, end), text_.size()});
  // A save is noted after the ranges inside it, although it begins before them, and the copying
  // relies on the order of beginnings.
  std::stable_sort(remarks_.begin(), remarks_.end(), [](Range a, Range b) { return a.begin < b.begin; });
  return std::move(remarks_);
}

}  // namespace

std::string WithoutRemarks(std::string text) {
  // However much was dropped in one place, one line end stands for it.
  std::string result;
  size_t copied = 0;
  auto const add = [&](size_t to) {
    // Skips blanks at the very start and after a blank, so that those on both sides of a dropped
    // range do not add up.
    if (result.empty() || syntax::IsSpace(result.back())) {
      while (copied < to && syntax::IsSpace(text[copied])) copied++;
    }
    result.append(text, copied, to - copied);
  };
  for (Range const remark : RemarkFinder(text).Run()) {
    // Lies within what was dropped already, like a repeated setting inside an empty save. A range
    // that overlaps only in part just moves copied further on.
    if (remark.end <= copied) continue;
    if (remark.begin > copied) add(remark.begin);
    // Keeps the tokens on both sides apart: "1 w", a comment and "2 w" become two lines. Several
    // ranges in a row still give one line end, because the result then ends in a blank already.
    if (!result.empty() && !syntax::IsSpace(result.back())) result += '\n';
    copied = remark.end;
  }
  if (copied < text.size()) add(text.size());
  return result;
}
