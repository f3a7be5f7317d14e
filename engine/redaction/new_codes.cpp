#include "engine/redaction/new_codes.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <unordered_set>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/all_content.h"
#include "engine/content/interpreter.h"
#include "engine/content/spelling.h"
#include "engine/editing/live_content.h"
#include "engine/fonts/encodings.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/fonts/font_redrawing.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/object.h"
#include "engine/objects/users.h"
#include "engine/writing/spelling.h"

namespace {

// Of one byte: word spacing goes with it. Other readers leave that out of the widths of longer codes, too, so that a
// letter with this one ends its word.
constexpr uint32_t kBlank = 32;

std::string ShapeOf(Font const& font, FontCode code) {
  if (font.Type() == FontKind::Type3) {
    QorObj const procedure = font.ProcedureOf(code);
    return TypeOf(procedure) == ObjectType::Stream ? ContentSource::OfStream(procedure).text : std::string();
  }
  Path const* const outline = font.OutlineOf(font.GlyphOf(code));
  return outline ? SpellPath(*outline) : std::string();
}

// Of an encoding or a collection that has a name.
bool AreCharacters(Font const& font, std::vector<FontCode> const& codes) {
  if (font.Type() == FontKind::Composite) {
    constexpr std::string_view kKnown[] = {"Japan1", "GB1", "CNS1", "Korea1", "KR"};
    QorObj const descendant = GetItem(GetEntry(font.Dictionary(), Names::DescendantFonts), 0);
    std::string_view const collection =
        GetString(GetEntry(GetEntry(descendant, Names::CIDSystemInfo), Names::Ordering));
    return std::find(std::begin(kKnown), std::end(kKnown), collection) != std::end(kKnown) ||
           !MapOfSimpleFont(font.Dictionary()).empty();
  }
  constexpr GlyphEncoding kEncodings[] = {GlyphEncoding::WinAnsi, GlyphEncoding::MacRoman, GlyphEncoding::Standard};
  return std::any_of(std::begin(kEncodings), std::end(kEncodings), [&](GlyphEncoding encoding) {
    GlyphNames const& names = EncodingOf(encoding);
    // Some programs write a sign of their own for a blank or hyphen.
    constexpr size_t kLettersForEach = 8;
    size_t ownSigns = 0;
    return std::all_of(codes.begin(), codes.end(), [&](FontCode code) {
      std::string_view const name = names[code.value & 0xFF];
      if (name.empty()) return ++ownSigns * kLettersForEach < codes.size();
      return Font::IsBlank(code) || font.TextOf(code) == TextOfGlyphName(name);
    });
  });
}

// By text, then by what they look like. Nothing for a font that keeps its codes. Half a code at the end of a text is
// none.
std::optional<std::vector<NewCode>> NumberedAnew(Font const& font, std::vector<FontCode> const& codes) {
  bool const keepsCodes = AreCharacters(font, codes);
  if (keepsCodes && font.Type() != FontKind::Type3) return {};  // whose glyphs get new names in any case
  uint32_t size = 1;
  for (FontCode const code : codes) size = std::max(size, code.size);
  using Key = std::tuple<std::u16string, double, std::string, uint32_t>;
  std::map<Key, FontCode> sorted;
  for (FontCode const code : codes) {
    if (code.size < size) continue;
    std::u16string_view const text = font.GuessesTextOf(code) ? std::u16string_view() : font.TextOf(code);
    sorted.emplace(Key{text, font.WidthOf(code), ShapeOf(font, code), code.value}, code);
  }
  bool const isShort = size == 1;
  if (sorted.size() > (isShort ? 0x100 : 0xFFFE)) return {};
  std::vector<NewCode> numbered;
  auto const add = [&](FontCode old, uint32_t value, uint32_t bytes) {
    bool const hasOwnCids = font.Type() == FontKind::Composite && bytes == 1;  // from 1 on, whatever the codes are
    numbered.push_back({old, {value, hasOwnCids ? static_cast<uint32_t>(numbered.size()) + 1 : value, bytes}});
  };
  uint32_t next = isShort ? kBlank + 1 : 1;
  for (auto const& [key, code] : sorted) {
    if (keepsCodes || Font::IsBlank(code)) {
      add(code, code.value, code.size);
      continue;
    }
    uint32_t const value = isShort ? next & 0xFF : next;  // which never comes to the blank
    add(code, value, isShort ? 1 : 2);
    next += next + 1 == kBlank ? 2 : 1;
  }
  return numbered;
}

bool IsString(syntax::Token const& operand) {
  return operand.kind == syntax::TokenKind::HexString || operand.kind == syntax::TokenKind::LiteralString;
}

// All content with the new codes, beside the old one.
class Recoding : public Sink {
 public:
  Recoding(Document& document, std::vector<QorObj> const& heldForms)
      : document_(document), heldForms_(heldForms), interpreter_(document, *this) {}
  ~Recoding() override { Forget(); }

  void Add(Ref<Font> const& font, std::vector<NewCode> const& codes) {
    Recoded& recoded = fonts_[font->Dictionary().value];
    recoded.font = font;
    EnumerateEntries(GetEntry(font->Dictionary(), Names::CharProcs), [this](QorObj, QorObj glyph) {
      glyphs_.insert(glyph.value);
      return true;
    });
    recoded.size = codes[0].old.size;
    for (auto const& [code, now] : codes) recoded.codes[KeyOf(code)] = now;
  }
  bool Has(QorObj font) const { return fonts_.count(font.value) > 0; }

  // Leaves out the fonts whose codes cannot all be changed for certain.
  void Run() {
    while (!fonts_.empty()) {
      if (!ForEachContent(document_, [this](ContentSource const& source) { Take(source); })) {
        fonts_.clear();
        return Forget();
      }
      for (QorObj const form : heldForms_) Take(ContentSource::OfStream(form));
      for (uint64_t const heir : heirs_) unclear_.insert(fontsAround_[heir].begin(), fontsAround_[heir].end());
      size_t const before = fonts_.size();
      for (uint64_t const font : unclear_) fonts_.erase(font);
      if (fonts_.size() == before) return;
      Forget();
    }
  }

  void Apply() {
    for (auto const& [page, contents] : pages_) PutEntry(page, Names::Contents, contents);
    pages_.clear();
    for (auto const& [stream, text] : streams_) ReplaceWithFlate(stream, text);
  }

  // Once the content names the new fonts, and as long as there are the old ones, which tell where the old text is.
  void PassOnCallers() {
    for (uint64_t const owner : owners_) document_.Part<LiveContent>().TakeNewContent({{owner}});
  }

 private:
  struct Recoded {
    Ref<Font> font;
    uint32_t size = 0;  // of each code
    std::unordered_map<uint64_t, FontCode> codes;
  };
  static uint64_t KeyOf(FontCode code) { return uint64_t{code.size} << 32 | code.value; }

  void Forget() {
    for (auto const& [page, contents] : pages_) Destroy(contents);
    pages_.clear();
    streams_.clear();
    owners_.clear();
    unclear_.clear();
    heirs_.clear();
    fontsAround_.clear();
  }

  unsigned Wishes() const override { return kOperators; }
  bool BeginForm(PlacedForm const& form) override {  // each runs once, by itself
    if (form.state.text.font) {
      fontsAround_[form.stream.value].insert(form.state.text.font->Dictionary().value);
    } else if (!isPage_) {
      heirs_.insert(source_->owner.value);  // it may hand on the font of what is around it
    }
    return false;
  }

  void Take(ContentSource const& source) {
    source_ = &source;
    isPage_ = TypeOf(source.owner) != ObjectType::Stream;
    text_.clear();
    done_ = 0;
    interpreter_.Run(source, Interpreter::InitialState());
    if (!done_) return;
    text_ += std::string_view(source.text).substr(done_);
    if (isPage_) {
      pages_.emplace_back(source.owner, NewFlateStream(document_.Store().Handle(), text_));
    } else {
      streams_.emplace_back(source.owner, std::move(text_));
    }
  }

  void TakeOperator(Operator const& op) override {
    if (!op.info.IsKnown() && op.state.text.font) {
      // Other readers may take damaged content for text that this one does not see.
      bool const hasText = std::any_of(op.operands.begin(), op.operands.end(), IsString);
      if (hasText) unclear_.insert(op.state.text.font->Dictionary().value);
    }
    if (!op.info.Does(OperatorInfo::kShowsText)) return;
    if (!op.state.text.font) {
      if (!isPage_) heirs_.insert(source_->owner.value);
      return;
    }
    uint64_t const font = op.state.text.font->Dictionary().value;
    auto const found = fonts_.find(font);
    if (found == fonts_.end()) return;
    owners_.insert(source_->owner.value);
    // Elsewhere, the same name may stand for another font. Glyphs of these fonts have been copied already.
    bool const isUnsure = !HasEntry(source_->owner, Names::Resources) || glyphs_.count(source_->owner.value);
    if (!isPage_ && isUnsure) unclear_.insert(font);
    for (syntax::Token const& operand : op.operands) {
      if (!IsString(operand)) continue;
      bool const isHex = operand.kind == syntax::TokenKind::HexString;
      std::string const old = operand.Bytes();
      std::optional<std::string> const now = Recode(found->second, old);
      if (!now) unclear_.insert(font);
      if (!now || *now == old) continue;
      size_t const begin = static_cast<size_t>(operand.text.data() - source_->text.data());
      text_ += std::string_view(source_->text).substr(done_, begin - done_);
      SpellString(*now, isHex, text_);
      done_ = begin + operand.text.size();
    }
  }

  // Nothing where a code has no new one.
  static std::optional<std::string> Recode(Recoded const& recoded, std::string_view string) {
    std::string bytes;
    while (!string.empty()) {
      std::string_view const rest = string;
      FontCode const code = recoded.font->Next(string);
      bool const isHalf = code.size < recoded.size && string.empty();
      if (isHalf) return bytes.append(rest);
      auto const found = recoded.codes.find(KeyOf(code));
      if (found == recoded.codes.end()) return {};
      FontCode const now = found->second;
      if (now.size > 1) bytes += static_cast<char>(now.value >> 8);
      bytes += static_cast<char>(now.value);
    }
    return bytes;
  }

  Document& document_;
  std::vector<QorObj> const& heldForms_;
  Interpreter interpreter_;
  std::unordered_map<uint64_t, Recoded> fonts_;
  std::unordered_set<uint64_t> glyphs_;
  ContentSource const* source_ = nullptr;
  bool isPage_ = false;
  std::string text_;  // of the content that runs, as far as `done_`
  size_t done_ = 0;
  std::vector<std::pair<QorObj, QorObj>> pages_;         // with their new content
  std::vector<std::pair<QorObj, std::string>> streams_;  // the same
  std::unordered_set<uint64_t> owners_;                  // of content with text in the fonts, which may be empty

  std::unordered_set<uint64_t> unclear_;  // fonts
  std::unordered_set<uint64_t> heirs_;    // forms that show text in a font around them
  std::unordered_map<uint64_t, std::unordered_set<uint64_t>> fontsAround_;  // by forms
};

void Exchange(QorObj container, QorObj old, QorObj now) {
  EnumerateEntries(container, [&](QorObj key, QorObj value) {
    if (value == old) {
      IsArray(container) ? PutItem(container, GetInteger(key), now) : PutEntry(container, GetName(key), now);
    } else if (!IsIndirect(value) && (IsDictionary(value) || IsArray(value))) {
      Exchange(value, old, now);
    }
    return true;
  });
}

}  // namespace

std::unordered_map<uint64_t, QorObj> GiveNewCodes(Document& document, std::vector<QorObj> const& fonts,
                                                  ShownCodes const& shown, std::vector<QorObj> const& heldForms) {
  if (fonts.empty() || !shown.IsComplete()) return {};
  Recoding recoding(document, heldForms);
  std::vector<std::pair<QorObj, QorObj>> recoded;  // with what they become
  for (QorObj const dictionary : fonts) {
    Ref<Font> const font = Font::Of(dictionary);
    if (!IsIndirect(dictionary) || SystemFontOf(*font)) continue;
    std::optional<std::vector<NewCode>> const codes = NumberedAnew(*font, shown.Of(dictionary));
    if (!codes || codes->empty()) continue;
    QorObj const copy = Copy(dictionary, document.Store().Handle(), Indirect::Yes);
    if (Attempt([&] { RecodeFont(copy, *codes); })) {
      recoding.Add(font, *codes);
      recoded.emplace_back(dictionary, copy);
    } else {
      Destroy(copy);
    }
  }
  recoding.Run();
  recoding.Apply();
  std::unordered_map<uint64_t, QorObj> done;
  for (auto const& [dictionary, copy] : recoded) {
    if (!recoding.Has(dictionary)) {
      Destroy(copy);
      continue;
    }
    for (QorObj const user : UsersOf(dictionary)) Exchange(user, dictionary, copy);
    done.emplace(dictionary.value, copy);
  }
  recoding.PassOnCallers();
  for (auto const& [old, now] : done) Destroy({{old}});  // callers who hold the font would go on writing its old codes
  return done;
}
