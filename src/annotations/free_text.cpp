/*
 * Draws text boxes on a page: a filled background, a border and the contents broken into lines.
 * Face, size and fill color come from the first text run of the present appearance or, where it
 * has none, from the operators of the DA string. Look reads them at its first call and keeps them
 * in the implementation object, and GenerateAppearance works from that kept copy. FontFor then
 * picks an installed font, LineBreaker measures and breaks the contents in that font, and every
 * line that is not empty becomes a run.
 */
#include "annotations/free_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>

#include "annotations/appearance.h"
#include "content/container.h"
#include "content/text.h"
#include "framework/exceptions.h"

namespace {

FeatureLevels const kFreeText{
    {{1.6, {"LE", "BS", "RD", "BE", "IT", "CL"}}, {1.5, {"DS", "RC"}}, {1.4, {"Q"}}},
    1.3,
    "Specialized annotations (e.g., circle, square, line, etc.) cannot be set to a version below 1.3"};

// What forms call their fonts as a rule.
struct {
  // Compared exactly with the face, without its slash, so upper and lower case count.
  char16_t const* name;
  char16_t const* font;
} constexpr kFormFonts[] = {
    {u"Helv", u"Helvetica"},    {u"HeBo", u"Helvetica-Bold"}, {u"HeOb", u"Helvetica-Oblique"},
    {u"TiRo", u"Times-Roman"},  {u"TiBo", u"Times-Bold"},     {u"TiIt", u"Times-Italic"},
    {u"Cour", u"Courier"},      {u"CoBo", u"Courier-Bold"},   {u"CoOb", u"Courier-Oblique"},
    {u"ZaDb", u"ZapfDingbats"}, {u"Symb", u"Symbol"},
};

// For what the font lacks, or in its place when the machine does not have it.
char16_t const* const kOtherFonts[] = {u"Helvetica", u"DejaVu Sans", u"WenQuanYi Micro Hei"};

// Splits at blanks and before a slash, since a name may follow an operator directly: "0 g/Helv 12
// Tf" gives "0", "g", "/Helv", "12", "Tf". The search for the end starts one character behind the
// beginning, so a slash stays with its own name and no word is empty; ReadLook relies on that when
// it looks at a first character.
std::vector<std::string> Words(std::string const& text) {
  std::vector<std::string> words;
  for (size_t at = 0; at < text.size();) {
    size_t const begin = text.find_first_not_of(" \t\r\n\f", at);
    if (begin == std::string::npos) break;
    at = std::min(text.find_first_of(" \t\r\n\f/", begin + 1), text.size());
    words.push_back(text.substr(begin, at - begin));
  }
  return words;
}

bool IsInstalled(WString const& font) {
  CoreFontRecord query;
  query.name = MakeAtom(font);
  return bool(PDSysFont::FindFont(&query, sizeof query, FontMatch::ByName));
}

// Another one may help out, but not for a font that the caller has asked for and that is not installed.
CFont FontFor(WString const& face, bool isWanted, WString const& text) {
  if (face.empty()) throw BadInput("A font name must be specified");
  // Candidates in order of preference: the face itself, the full name behind a form's short one,
  // then the general substitutes. "Helv" thus tries Helv, Helvetica, and after them kOtherFonts.
  std::vector<WString> names{face};
  for (auto const& [name, font] : kFormFonts) {
    if (face == name) names.push_back(font);
  }
  // Has to come before the substitutes join the list, or an installed substitute would hide that
  // the wanted font is absent.
  if (isWanted && std::none_of(names.begin(), names.end(), IsInstalled)) {
    throw BadInput("The specified font could not be found.");
  }
  names.insert(names.end(), std::begin(kOtherFonts), std::end(kOtherFonts));
  std::optional<CFont> first;
  for (WString const& name : names) {
    if (!IsInstalled(name)) continue;
    CFont const font(name, FontCreateFlags::EmbedOnSave);
    // The first installed candidate with all the characters wins. If none has them all, the first
    // installed one is used, and some characters may then be lacking.
    if (font.IsTextRepresentable(text)) return font;
    if (!first) first = font;
  }
  if (!first) throw BadInput("The specified font could not be found.");
  return *first;
}

// Marks may be around it.
std::optional<CTextRun> FirstRun(CContent const& content) {
  // Goes through the elements in order and into each container before the next element. A text
  // without runs or a container without text yields nothing, and the search goes on behind it.
  for (int32_t i = 0; i < content.GetNumElements(); i++) {
    std::unique_ptr<CElement> element = content.GetElement(i);
    std::optional<CTextRun> run;
    if (auto const* const container = dynamic_cast<CContainer const*>(element.get())) {
      run = FirstRun(*container->GetContent());
    } else if (auto const* const text = dynamic_cast<CText const*>(element.get()); text && text->GetNumberOfRuns()) {
      run = text->GetRun(0);
    }
    if (run) return run;
  }
  return std::nullopt;
}

// Measures and breaks text as a run of it will be set.
class LineBreaker {
 public:
  // Font and state stay fixed for the life of the object because the widths kept in widths_ hold
  // for this pair alone.
  LineBreaker(CFont const& font, CTextState const& state) : font_(font), state_(state) {}

  struct Line {
    WString text;
    double width = 0;
  };
  // Each line break begins another line, as does a word that would go beyond the width. A word that is longer than a
  // line is broken anywhere, and every line has a character at least.
  std::vector<Line> Break(WString const& text, double width) {
    std::vector<Line> lines;
    // The end of the text counts as a position too, so "a\n" gives "a" and an empty line, and an
    // empty text gives one empty line.
    for (size_t at = 0; at <= text.size() && lines.size() < kMostLines;) {
      size_t const end = std::min(text.find_first_of(u"\r\n", at), text.size());
      BreakParagraph(std::u16string_view(text).substr(at, end - at), width, lines);
      // A carriage return with a line feed is one break: in "a\r\nb" the break is at 1 and the
      // next paragraph starts at 3.
      at = end + (text.compare(end, 2, u"\r\n") == 0 ? 2 : 1);
    }
    return lines;
  }

 private:
  static constexpr size_t kMostLines = 10000;  // more leave any page

  // Adds up advances until a character goes beyond the limit, then cuts behind the last blank of
  // the line, or before that character if the line has no blank. With characters 1 wide and a
  // limit of 4, "ab cd" overflows at "d", is cut at 3, and gives "ab" and "cd".
  void BreakParagraph(std::u16string_view text, double limit, std::vector<Line>& lines) {
    size_t start = 0, blank = 0;  // behind the last blank; 0: none in this line
    double width = 0;
    for (size_t at = 0; at < text.size() && lines.size() < kMostLines;) {
      size_t const next = at + CharacterSize(text, at);
      std::u16string_view const character = text.substr(at, next - at);
      double const advance = WidthOf(character);
      // A blank never starts a new line, as Add drops it at the end anyway. Requiring a character
      // in the line already keeps the loop moving when even one is wider than the limit.
      if (character != u" " && at > start && width + advance > limit) {
        // After a cut, start is at least as large as the old blank, so a blank of an earlier line
        // does not count again.
        size_t const end = blank > start ? blank : at;
        Add(text.substr(start, end - start), lines);
        // Goes back to the cut, so that the letters behind the blank are measured anew as part of
        // the next line.
        start = at = end;
        width = 0;
        continue;
      }
      width += advance;
      at = next;
      if (character == u" ") blank = at;
    }
    Add(text.substr(start), lines);
  }

  // Blanks at the end take no room.
  void Add(std::u16string_view text, std::vector<Line>& lines) {
    // For nothing but blanks the search gives npos, and adding 1 makes it 0, which leaves an empty
    // line.
    text = text.substr(0, text.find_last_not_of(u' ') + 1);
    Line line{WString(text)};
    for (size_t at = 0; at < text.size(); at += CharacterSize(text, at)) {
      // Summed again without the blanks at the end, since centered and right-aligned lines are
      // placed by this width.
      line.width += WidthOf(text.substr(at, CharacterSize(text, at)));
    }
    lines.push_back(std::move(line));
  }

  // A surrogate pair is one character and must not be split between lines. D83D DE00 counts 2; a
  // high surrogate at the very end counts 1, so that nothing reads beyond the text.
  static size_t CharacterSize(std::u16string_view text, size_t at) {
    return (text[at] & 0xFC00) == 0xD800 && at + 1 < text.size() ? 2 : 1;
  }

  // Sets up a run for a character the first time it occurs and takes the width from the map after
  // that, which spares long texts a run for every letter.
  double WidthOf(std::u16string_view character) {
    auto const [found, isNew] = widths_.try_emplace(WString(character));
    if (isNew) found->second = CTextRun(found->first, font_, CGraphicState(), state_, CMatrix()).GetAdvance();
    return found->second;
  }

  CFont const font_;
  CTextState const state_;
  std::map<WString, double> widths_;
};

}  // namespace

// ---- The look -------------------------------------------------------------------------------------------------------

class CFreeTextAnnotation::Implementation : public CAnnotationImpl {
 public:
  using CAnnotationImpl::CAnnotationImpl;
  std::optional<TextLook> look;
};

CFreeTextAnnotation::CFreeTextAnnotation(CPage const& page, CoreAnnotation annotation)
    : BorderedAnnotation(Disposable::New<Implementation>(page, page, annotation)) {}

// The annotation is added to the page first and then wrapped by the other constructor, so its
// dictionary exists when the default appearance and the color are written.
CFreeTextAnnotation::CFreeTextAnnotation(CPage const& page, CRect const& rect, WString const& defaultAppearance,
                                         int32_t index)
    : CFreeTextAnnotation(page, AddNew(page, StringToWString(AnnotationSubtype::FreeText), rect, index)) {
  SetDefaultAppearance(defaultAppearance);
  SetColor(CColor(1, 1, 0));
}

// Gives a reference into the implementation object, so what a caller changes there is what
// GenerateAppearance draws with later.
CFreeTextAnnotation::TextLook& CFreeTextAnnotation::Look() const {
  auto const own = WrappedSharedPtr<Implementation>(implementation_).operator->();
  if (!own->look) own->look = ReadLook();
  return *own->look;
}

// What is drawn now goes before the DA string, which serves when there is no appearance or no text
// in it.
CFreeTextAnnotation::TextLook CFreeTextAnnotation::ReadLook() const {
  TextLook look;
  if (std::unique_ptr<CForm> const form = GetNormalAppearance()) {
    if (std::optional<CTextRun> const run = FirstRun(*form->GetContent())) {
      return {run->GetFont().GetName(), run->GetTextState().GetFontSize(), run->GetGraphicState()->GetFillColor()};
    }
  }
  std::vector<std::string> const words = Words(WStringToString(GetDefaultAppearance()));
  // Reads the operand that stands the given number of words before an operator. from_chars takes
  // no plus sign, so that is removed first; a word that is not a number gives 0.
  auto const number = [&](size_t before, size_t at) {  // whatever the locale
    double value = 0;
    std::string_view word = before > at ? "" : words[at - before];
    if (!word.empty() && word[0] == '+') word.remove_prefix(1);
    std::from_chars(word.data(), word.data() + word.size(), value);
    return value;
  };
  // Later operators replace earlier ones, as they would when drawn. In "/Helv 12 Tf 1 0 0 rg" the
  // operator rg is word 6 and takes words 3 to 5, which is red. The index checks make sure that
  // the operands exist.
  for (size_t i = 0; i < words.size(); i++) {
    if (words[i] == "Tf" && i > 1 && words[i - 2][0] == '/') {
      look.face = StringToWString(words[i - 2].substr(1));
      look.size = number(1, i);
    } else if (words[i] == "g" && i > 0) {
      look.color = CColor(number(1, i));
    } else if (words[i] == "rg" && i > 2) {
      look.color = CColor(number(3, i), number(2, i), number(1, i));
    } else if (words[i] == "k" && i > 3) {
      look.color = CColor(number(4, i), number(3, i), number(2, i), number(1, i));
    }
  }
  return look;
}

WString CFreeTextAnnotation::GetDefaultAppearance() const {
  int32_t count = 0;
  // The length comes from count, not from a closing zero; an absent entry gives an empty string.
  char const* const bytes = Qor::GetStringBytes(Qor::GetByKey(Dictionary(), "DA"), &count);
  return bytes ? StringToWString(std::string_view(bytes, count)) : WString();
}
void CFreeTextAnnotation::SetDefaultAppearance(WString const& appearance) {
  std::string const bytes = WStringToString(appearance);
  Qor::PutByKey(Dictionary(), "DA",
                Qor::NewString(Qor::GetStore(Dictionary()), false, bytes.data(), static_cast<int32_t>(bytes.size())));
}

// The number is cast as it is, so the values of TextAlign have to be those of the Q entry. One
// that is neither Center nor Right is drawn from the left.
TextAlign CFreeTextAnnotation::GetQuadding() const {
  return static_cast<TextAlign>(Qor::GetInteger(Qor::GetByKey(Dictionary(), "Q")));
}
void CFreeTextAnnotation::SetQuadding(TextAlign align) {
  Qor::PutByKey(Dictionary(), "Q", Qor::NewInteger(Qor::GetStore(Dictionary()), false, static_cast<int32_t>(align)));
}

FeatureLevels const* CFreeTextAnnotation::OwnLevels() const { return &kFreeText; }

// ---- The appearance -------------------------------------------------------------------------------------------------

std::unique_ptr<CForm> CFreeTextAnnotation::GenerateAppearance() const {
  std::optional<Appearance> appearance = Appearance::Of(*this);
  if (!appearance) return nullptr;
  CRect const box = GetRect();
  double const line = appearance->LineWidth();
  appearance->State().SetStrokeColor(CColor(0, 0, 0));
  CPath background;
  // Reduced by the line width on every side: a box 100 wide with a line of 2 gets a fill 96 wide.
  // It is added first, so that border and text lie above it.
  background.AddRect({box.LLx + line, box.LLy + line}, box.GetWidth() - 2 * line, box.GetHeight() - 2 * line);
  appearance->Add(background, PaintOp::Fill);
  appearance->AddBorder(box, PaintOp::Stroke);

  WString contents = GetContents();
  // Tabs and other control characters turn into blanks, where a line may break; the two line break
  // characters stay for LineBreaker.
  std::replace_if(
      contents.begin(), contents.end(), [](char16_t c) { return c < u' ' && c != u'\r' && c != u'\n'; }, u' ');
  // Without text no font is needed, so an empty box can be drawn even where FontFor would throw.
  if (contents.empty()) return appearance->MakeForm();
  TextLook const& look = Look();
  CFont const font = FontFor(look.face, look.isFaceWanted, contents);
  CTextState state;
  state.SetFontSize(look.size);
  CGraphicState colors;
  colors.SetFillColor(look.color);
  if (auto const effects = MakeEffects(*this)) colors.SetExtendedGraphicState(effects.get());

  // A line of 1 point leaves room enough by itself.
  double const inset = line > 1 ? line + 0.5 : 0, width = box.GetWidth() - 2 * inset;
  // The first baseline lies 0.85 of the size below the top, the others 1.2 of it below each other.
  // With the top at 700, a line of 1 and size 10 they are 691.5, 679.5 and so on.
  double baseline = box.URy - inset - 0.85 * look.size;
  CText text;
  for (LineBreaker::Line const& part : LineBreaker(font, state).Break(contents, width)) {
    // Negative when a single character is wider than the box.
    double const room = width - part.width;
    double const indent = GetQuadding() == TextAlign::Center ? room / 2 : GetQuadding() == TextAlign::Right ? room : 0;
    // An empty line gets no run, but the baseline still moves down, which keeps the gap between
    // paragraphs.
    if (!part.text.empty()) {
      text.AddRun(CTextRun(part.text, font, colors, state, {1, 0, 0, 1, box.LLx + inset + indent, baseline}));
    }
    baseline -= 1.2 * look.size;
  }
  appearance->Add(text);
  // There, all of them share a font.
  return appearance->MakeForm(FindDocument(RARuziv::GetPageDocument(GetPage().GetCorePage())).get());
}
