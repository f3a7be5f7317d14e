#include "engine/words/actual_text.h"

#include <algorithm>
#include <cmath>

#include "engine/base/letters.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/objects/object.h"

// Design programs know no characters for the dots that lead to a page: then the glyphs tell.
static std::optional<std::u16string> Decode(std::string_view bytes) {
  constexpr char16_t kUnknown = 0xFFFD;
  std::u16string text = DecodeTextString(bytes);
  return text.find(kUnknown) == text.npos ? std::optional(std::move(text)) : std::nullopt;
}

std::optional<std::u16string> ActualTextOf(MarkedContent const& marked) {
  if (!marked.inlineEntries.empty()) {
    if (marked.inlineEntries.find("ActualText") == std::string_view::npos) return {};
    syntax::Lexer lexer(marked.inlineEntries);
    bool isNext = false;
    while (syntax::Token const token = lexer.Next()) {
      bool const isString =
          token.kind == syntax::TokenKind::LiteralString || token.kind == syntax::TokenKind::HexString;
      if (isNext && isString) return Decode(token.Bytes());
      isNext = token.kind == syntax::TokenKind::Name && token.Bytes() == "ActualText";
    }
    return {};
  }
  QorObj const text = IsNull(marked.properties) ? QorObj() : GetEntry(marked.properties, Names::ActualText);
  if (TypeOf(text) != ObjectType::String) return {};
  return Decode(GetString(text));
}

namespace {

constexpr char16_t kSoftHyphen = 0xAD;
constexpr std::u16string_view kBlanks =
    u" \u00A0\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200A\u202F\u205F\u3000";

// Glyphs of a page, and the text that takes their place.
struct Replacement {
  size_t first, last;
  std::u16string_view text;
};

// Whether everybody sees a blank before a glyph.
bool StandsApart(PageGlyphs const& page, size_t glyph) {
  constexpr float kBlank = 0.15F;  // ems
  Glyph const &last = page.glyphs[glyph - 1], &next = page.glyphs[glyph];
  float const size = page.looks[next.look].size;
  return next.start - last.end > kBlank * size || next.end < last.start || std::abs(next.base - last.base) > size / 2;
}

// The same for all that programs draw for each other: capitals and small letters, with their accents and without them,
// and all kinds of blanks, dashes and quotes.
char16_t Likeness(char16_t unit) {
  if (unit < 0x80) return unit >= 'A' && unit <= 'Z' ? unit + 32 : unit == '"' || unit == '`' ? u'\'' : unit;
  constexpr char16_t kMinus = 0x2212, kFirstSyllable = 0xAC00, kLastSyllable = 0xD7A3;  // Korean ones have letters
  if (unit >= kFirstSyllable && unit <= kLastSyllable) return unit;
  if (kBlanks.find(unit) != kBlanks.npos) return u' ';
  utf8proc_category_t const category = CategoryOf(unit);
  if (category == UTF8PROC_CATEGORY_PD || unit == kMinus) return u'-';
  if (category == UTF8PROC_CATEGORY_PI || category == UTF8PROC_CATEGORY_PF) return u'\'';
  utf8proc_int32_t letters[18];
  constexpr auto kToLetters = static_cast<utf8proc_option_t>(UTF8PROC_DECOMPOSE | UTF8PROC_COMPAT | UTF8PROC_CASEFOLD);
  utf8proc_ssize_t const count = utf8proc_decompose_char(unit, letters, 18, kToLetters, nullptr);
  return count > 0 && count <= 18 && letters[0] < 0x10000 ? static_cast<char16_t>(letters[0]) : unit;
}

bool HasWord(PageGlyphs const& page, size_t from) {
  constexpr std::ptrdiff_t kFewest = 4;  // signs; icons have less
  return std::count_if(page.glyphs.begin() + static_cast<std::ptrdiff_t>(from), page.glyphs.end(),
                       [](Glyph const& one) {
                         return one.length && (IsLetter(one.Text()[0]) || IsDigit(one.Text()[0]));
                       }) >= kFewest;
}

// What a text says that the last glyphs, from one on, do not say themselves, so that each word has its own glyphs.
class Differences {
 public:
  Differences(PageGlyphs const& page, size_t from, std::u16string_view text)
      : page_(page), glyphs_(page.glyphs), from_(from), text_(text) {
    size_t first = from, last = glyphs_.size(), begin = 0, end = text.size();
    while (first < last && IsSame(first, begin, end)) begin += glyphs_[first++].length;
    while (first < last && glyphs_[last - 1].length <= end - begin &&
           IsSame(last - 1, end - glyphs_[last - 1].length, end)) {
      end -= glyphs_[--last].length;
    }
    if (!AddParts(first, last, begin, end)) Add(first, last, begin, end);
  }

  std::vector<Replacement> const& Parts() const { return parts_; }  // which follow each other

 private:
  bool IsSame(size_t glyph, size_t begin, size_t end) const {
    std::u16string_view const own = glyphs_[glyph].Text();
    return !own.empty() && own.size() <= end - begin && text_.compare(begin, own.size(), own) == 0;
  }

  bool IsAlike(size_t glyph, size_t begin, size_t end) const {
    std::u16string_view const own = glyphs_[glyph].Text();
    if (own.empty() || own.size() > end - begin || firsts_[glyph - from_] != alike_[begin]) return false;
    size_t same = 1;
    while (same < own.size() && Likeness(own[same]) == alike_[begin + same]) same++;
    return same == own.size();
  }

  // Several words may have blanks that the glyphs lack, and remarks at both ends.
  bool AddParts(size_t first, size_t last, size_t begin, size_t end) {
    size_t const count = last - first, size = end - begin;
    if (count <= 3 || size > 2 * count + 32) return false;
    alike_ = text_;
    std::transform(alike_.begin(), alike_.end(), alike_.begin(), Likeness);
    if (std::u16string_view(alike_).substr(begin, size).find(u' ') == text_.npos) return false;  // no phrase
    for (size_t i = from_; i < last; i++) firsts_.push_back(glyphs_[i].length ? Likeness(*glyphs_[i].text) : u'\0');
    size_t glyph = first, place = begin;
    first_ = first, begin_ = begin;  // of what differs
    while (glyph < last && place < end) {
      if (IsAlike(glyph, place, end)) {
        AddUpTo(glyph, place);
      } else if (!AddNextParts(glyph, last, place, end)) {
        if (glyph == first) return false;
        break;
      }
    }
    Add(first_, last, begin_, end);
    return true;
  }

  // Goes on as far as it can be sure of; design programs give one text to all lines of a frame. False where the text
  // says something else.
  bool AddNextParts(size_t& glyph, size_t last, size_t& place, size_t end) {
    constexpr size_t kMostGlyphs = 500;  // the work grows with their square
    size_t const first = glyph, begin = place, sure = last - first <= kMostGlyphs ? last : first + kMostGlyphs / 2;
    last = std::min(last, first + kMostGlyphs);
    end = std::min(end, begin + 2 * kMostGlyphs + 32);
    size_t const size = end - begin;
    // How many glyphs the text repeats from one on, and from a place in it on.
    std::vector<uint16_t> repeated((last - first + 1) * (size + 1));
    auto const from = [&](size_t at, size_t in) -> uint16_t& {
      return repeated[(at - first) * (size + 1) + in - begin];
    };
    for (size_t i = last; i-- > first;) {
      for (size_t k = end; k-- > begin;) {
        from(i, k) = std::max(from(i + 1, k), from(i, k + 1));
        if (!IsAlike(i, k, end)) continue;
        from(i, k) = std::max<uint16_t>(from(i, k), from(i + 1, k + glyphs_[i].length) + 1);
      }
    }
    if (from(first, begin) * 4 < (last - first) * 3) return false;
    while (glyph < sure && place < end) {
      size_t const next = place + glyphs_[glyph].length;
      if (IsAlike(glyph, place, end) && from(glyph, place) == from(glyph + 1, next) + 1) {
        AddUpTo(glyph, place);
      } else {
        from(glyph, place) == from(glyph, place + 1) ? place++ : glyph++;
      }
    }
    return true;
  }

  // What differs before a glyph that the text repeats, and goes on behind that.
  void AddUpTo(size_t& glyph, size_t& place) {
    Add(first_, glyph, begin_, place);
    size_t const end = place + glyphs_[glyph].length;
    if (!IsSame(glyph, place, end)) Add(glyph, glyph + 1, place, end);
    place = end;
    first_ = ++glyph;
    begin_ = place;
  }

  void Add(size_t first, size_t last, size_t begin, size_t end) {
    if (first == last && begin == end) return;
    if (first == last) {
      bool const isBlank = text_.substr(begin, end - begin).find_first_not_of(kBlanks) == text_.npos;
      if (isBlank && first > from_ && first < glyphs_.size() && StandsApart(page_, first)) return;
      if (first > from_) {  // one of them stands for all that is left
        begin -= glyphs_[--first].length;
      } else {
        while (kBlanks.find(text_[begin]) != kBlanks.npos) begin++;  // whose room is before it
        end += glyphs_[last++].length;
      }
    }
    bool const isNew = parts_.empty() || first >= parts_.back().last;
    if (isNew) partBegin_ = begin;
    if (isNew) parts_.push_back({first, last, {}});
    parts_.back().last = last;
    parts_.back().text = text_.substr(partBegin_, end - partBegin_);
  }

  PageGlyphs const& page_;
  std::vector<Glyph> const& glyphs_;
  size_t const from_;
  std::u16string_view const text_;
  std::u16string alike_, firsts_;  // the likeness of the text, and that of what each glyph begins with
  std::vector<Replacement> parts_;
  size_t partBegin_ = 0;          // in the text, of the last part
  size_t first_ = 0, begin_ = 0;  // the glyph and the place in the text up to which both are compared
};

void SetText(PageGlyphs& page, Glyph& glyph, std::u16string_view text) {
  glyph.text = page.texts.emplace_back(text).data();
  glyph.length = static_cast<uint16_t>(std::min<size_t>(text.size(), UINT16_MAX));
  glyph.kind = KindOf(text);
  glyph.isReplaced = true;
  page.Note(glyph.kind);
  // Browsers draw a blank for it, over which the next letter stands.
  if (glyph.kind == CharacterKind::Combining && IsJoiner(text[0])) glyph.end = glyph.next = glyph.start;
}

// For text without glyphs: a joiner draws nothing, but belongs to the letter before.
void AddJoiner(PageGlyphs& page, std::u16string_view text) {
  std::vector<Glyph>& glyphs = page.glyphs;
  if (glyphs.empty() || glyphs.back().kind == CharacterKind::Blank || KindOf(text) != CharacterKind::Combining) return;
  Glyph joiner = glyphs.back();
  joiner.start = joiner.end = joiner.next = (joiner.start + joiner.end) / 2;
  SetText(page, joiner, text);
  glyphs.push_back(joiner);
  if (!page.inks.empty()) page.inks.push_back(page.inks.back());
}

// Such glyphs show what is left of a letter, or a hyphen that the text leaves out, since its word goes on.
void TakeTextFrom(std::vector<Glyph>& glyphs, size_t first, size_t last) {
  bool const endsLine = last == glyphs.size() || glyphs[last].start < glyphs[last - 1].start;
  if (first < last && endsLine && glyphs[last - 1].Text() == u"-") glyphs[--last].text = &kSoftHyphen;
  for (size_t i = first; i < last; i++) {
    glyphs[i].length = 0;
    glyphs[i].kind = CharacterKind::Other;
    glyphs[i].isReplaced = true;
  }
}

// One glyph for each line on which the replaced ones stand, with the words that find room there.
std::vector<Glyph> Share(PageGlyphs& page, Replacement const& part) {
  constexpr float kMarkBefore = 0.2F;  // ems: how far on its left one may stand that was drawn after another
  auto const isMark = [&](Glyph const& glyph) { return glyph.end - glyph.start < 0.01F * page.LookOf(glyph).size; };
  std::vector<Glyph> lines;
  for (size_t i = part.first; i < part.last; i++) {
    Glyph const& glyph = page.glyphs[i];
    GlyphLook const& look = page.looks[glyph.look];
    // Dots of Urdu letters may be drawn before these, far above or below.
    bool const hasMark = !lines.empty() && (isMark(lines.back()) || isMark(glyph));
    float const most = hasMark ? look.size : look.size / 2, mostBefore = hasMark ? most : kMarkBefore * look.size;
    bool const follows = !lines.empty() && page.looks[lines.back().look].direction == look.direction &&
                         std::abs(lines.back().base - glyph.base) < most &&
                         glyph.end >= lines.back().start - mostBefore;
    if (!follows) {
      lines.push_back(glyph);
    } else {
      if (isMark(lines.back())) lines.back().base = glyph.base;
      lines.back().start = std::min(lines.back().start, glyph.start);
      lines.back().end = std::max(lines.back().end, glyph.end);
      lines.back().next = std::max(lines.back().next, glyph.next);
    }
  }
  float width = 0;  // of this line and those after it
  for (Glyph const& line : lines) width += line.end - line.start;
  std::u16string_view text = part.text;
  size_t used = 0;
  while (used < lines.size() && !text.empty()) {
    Glyph& line = lines[used++];
    float const own = line.end - line.start;
    size_t size = text.size();
    if (used < lines.size() && width > 0) {
      size = text.find_first_of(kBlanks, static_cast<size_t>(own / width * static_cast<float>(text.size())));
    }
    size = std::min<size_t>({size, text.size() - 1, UINT16_MAX - 1}) + 1;
    SetText(page, line, text.substr(0, size));
    text.remove_prefix(size);
    width -= own;
  }
  lines.resize(used);
  return lines;
}

template <class Item>
void Exchange(std::vector<Item>& items, Replacement const& part, std::vector<Item> const& others) {
  auto const place = items.erase(items.begin() + part.first, items.begin() + part.last);
  items.insert(place, others.begin(), others.end());
}

// Keeps PageGlyphs::windows right where other glyphs take the place of some.
void MoveWindows(PageGlyphs& page, Replacement const& part, size_t others) {
  for (auto window = page.windows.rbegin(); window != page.windows.rend() && window->glyph > part.first; ++window) {
    size_t const glyph = window->glyph;
    bool const isBehind = glyph >= part.last;
    window->glyph = static_cast<uint32_t>(isBehind ? glyph - part.last + part.first + others : part.first);
  }
}

void Replace(PageGlyphs& page, Replacement const& part) {
  if (part.text.empty()) return TakeTextFrom(page.glyphs, part.first, part.last);
  if (part.last == part.first + 1) return SetText(page, page.glyphs[part.first], part.text);

  std::vector<Glyph> const shares = Share(page, part);
  if (!page.inks.empty()) {
    Box around = Box::Empty();
    for (size_t i = part.first; i < part.last; i++) around.Add(page.inks[i]);
    std::vector<Box> inks;
    for (Glyph const& share : shares) inks.push_back({share.start, around.bottom, share.end, around.top});
    Exchange(page.inks, part, inks);
  }
  Exchange(page.glyphs, part, shares);
  MoveWindows(page, part, shares.size());
}

}  // namespace

void ReplaceGlyphs(PageGlyphs& page, size_t from, std::u16string_view text) {
  // Programs that edit pages may write into the place of tabs, which goes on to say that it is some.
  if (!text.empty() && text.find_first_not_of(kBlanks) == text.npos && HasWord(page, from)) return;
  bool const areBlanks = std::all_of(page.glyphs.begin() + static_cast<std::ptrdiff_t>(from), page.glyphs.end(),
                                     [](Glyph const& glyph) { return glyph.kind == CharacterKind::Blank; });
  if (areBlanks && !text.empty() && text.find_first_not_of(kBlanks) == text.npos) return;  // however narrow they are
  // Browsers draw a blank below the next letter where a word might have ended its line.
  bool const isBreak = areBlanks && !text.empty() && text.find_first_not_of(kSoftHyphen) == text.npos;
  bool const hasInks = !page.inks.empty(), isHidden = isBreak || text.find_first_not_of(kBlanks) == text.npos;
  if (isHidden) {
    MoveWindows(page, {from, page.glyphs.size(), {}}, 0);
    page.glyphs.resize(from);
    if (hasInks) page.inks.resize(from);
    return;
  }
  if (from == page.glyphs.size()) return AddJoiner(page, text);
  std::vector<Replacement> const parts = Differences(page, from, text).Parts();
  for (auto part = parts.rbegin(); part != parts.rend(); ++part) Replace(page, *part);
}
