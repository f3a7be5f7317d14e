#include "engine/redaction/order_of_use.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/all_content.h"
#include "engine/content/interpreter.h"
#include "engine/content/resource_walk.h"
#include "engine/content/spelling.h"
#include "engine/document/pages.h"
#include "engine/editing/live_content.h"
#include "engine/fonts/font_redrawing.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/object.h"
#include "engine/objects/users.h"
#include "engine/writing/spelling.h"

namespace {

// ---- Looking for the order ------------------------------------------------------------------------------------------

struct Letter {
  uint32_t code, glyph;
  std::u16string_view text = {};
};
using Letters = std::vector<Letter>;
using Number = uint32_t Letter::*;

// How well a number follows an order: 1 where it always grows with it, about 0 where they have nothing to do with each
// other. `order` answers more than 0 for two letters in it, less for two in the other, and 0 when it does not know.
template <class Order>
double Agreement(Letters const& letters, Number number, Order&& order) {
  int pairs = 0, agreeing = 0;
  for (size_t i = 0; i < letters.size(); i++) {
    for (size_t k = i + 1; k < letters.size(); k++) {
      int const step = order(i, k);
      if (!step || letters[i].*number == letters[k].*number) continue;
      pairs++;
      agreeing += (letters[i].*number < letters[k].*number) == (step > 0) ? 1 : -1;
    }
  }
  return pairs ? double(agreeing) / pairs : 0;
}

// What a font knows itself: a subset with numbers of its own all of its letters, others the first of them.
Letters LettersOf(Font const& font) {
  constexpr uint32_t kSimple = 256, kComposite = 512;
  bool const isComposite = font.Type() == FontKind::Composite;
  Letters letters;
  for (uint32_t value = 0; value < (isComposite ? kComposite : kSimple); value++) {
    FontCode const code{value, value, isComposite ? 2u : 1u};
    bool const isThere = font.Type() == FontKind::Type3 ? !IsNull(font.ProcedureOf(code)) : font.GlyphOf(code) > 0;
    if (!isThere || font.GuessesTextOf(code)) continue;
    std::u16string_view const text = font.TextOf(code);
    if (!text.empty()) letters.push_back({value, font.GlyphOf(code), text});
  }
  return letters;
}

constexpr size_t kFewest = 10;  // fewer letters may come in any order by chance

// As in encodings and in whole fonts.
bool FollowsAlphabet(Letters const& letters, Number number) {
  constexpr double kMostly = 0.7;
  return letters.size() >= kFewest && Agreement(letters, number, [&](size_t i, size_t k) {
                                        return letters[k].text.compare(letters[i].text);
                                      }) >= kMostly;
}

bool FollowsUse(Letters const& letters, Number number) {
  if (letters.size() < 2) return false;
  uint32_t first = UINT32_MAX, last = 0;
  for (Letter const& letter : letters) {
    first = std::min(first, letter.*number);
    last = std::max(last, letter.*number);
  }
  // A few pairs are drawn in another order than they were numbered in, and some numbers are left out.
  return last - first < letters.size() * 2 &&
         Agreement(letters, number, [](size_t i, size_t k) { return i < k ? 1 : -1; }) >= 0.9;
}

// A few letters whose codes are the characters.
bool AreCharacters(Letters const& letters) {
  auto const isOne = [](Letter const& letter) { return letter.text.size() == 1 && letter.text[0] == letter.code; };
  return letters.size() < kFewest && std::any_of(letters.begin(), letters.end(), isOne);
}

// The letters of some fonts as the text comes to them, until there are enough to tell.
class Uses : public Sink {
 public:
  void Add(Ref<Font> font) { open_[font.Get()] = {font, {}, {}, 0}; }
  bool IsOpen(Font const& font) const { return open_.count(&font) > 0; }
  bool IsEmpty() const { return open_.empty(); }

  // Tells the procedure of those that are known well enough, or of all: (Font const&, Letters const&).
  template <class Procedure>
  void Close(bool all, Procedure&& procedure) {
    constexpr size_t kEnough = 24, kMostPages = 16;
    for (auto one = open_.begin(); one != open_.end();) {
      Use& use = one->second;
      use.pages += use.isOnPage;
      use.isOnPage = false;
      if (!all && use.letters.size() < kEnough && use.pages < kMostPages) {
        ++one;
        continue;
      }
      procedure(*use.font, use.letters);
      one = open_.erase(one);
    }
  }

 private:
  struct Use {
    Ref<Font> font;
    Letters letters;
    std::unordered_set<uint32_t> known;
    size_t pages;
    bool isOnPage = false;
  };

  unsigned Wishes() const override { return kText | kHidden; }
  bool BeginForm(PlacedForm const& form) override {
    return !form.isPostScript && forms_.insert(form.stream.value).second;
  }
  void TakeText(ShownText const& text) override {
    auto const found = open_.find(text.state.text.font.Get());
    if (found == open_.end()) return;
    Use& use = found->second;
    use.isOnPage = true;
    for (ShownText::Piece const& piece : text.pieces) {
      for (std::string_view rest = piece.string; !rest.empty();) {
        FontCode const code = use.font->Next(rest);
        if (Font::IsBlank(code)) continue;  // which many leave where it belongs
        if (use.known.insert(code.value).second)
          use.letters.push_back({code.value, use.font->GlyphOf(code), use.font->TextOf(code)});
      }
    }
  }

  std::map<Font const*, Use> open_;
  std::unordered_set<uint64_t> forms_;  // each tells what it has to tell once
};

}  // namespace

std::unordered_map<uint64_t, OrderOfUse> FindOrdersOfUse(Document& document, std::vector<QorObj> const& fonts) {
  std::unordered_map<uint64_t, OrderOfUse> orders;
  Uses uses;
  for (QorObj const dictionary : fonts) {
    Ref<Font> const font = Font::Of(dictionary);
    if (SystemFontOf(*font)) continue;  // with the numbers of the whole font
    Letters const letters = LettersOf(*font);
    bool const hasGlyphs = font->Type() != FontKind::Type3 && !font->HasSubstitute();
    OrderOfUse const possible{!FollowsAlphabet(letters, &Letter::code),
                              hasGlyphs && !FollowsAlphabet(letters, &Letter::glyph)};
    if (!possible.codes && !possible.glyphs) continue;
    orders[dictionary.value] = possible;
    uses.Add(font);
  }
  auto const close = [&](bool all) {
    uses.Close(all, [&](Font const& font, Letters const& letters) {
      auto const order = orders.find(font.Dictionary().value);
      order->second.codes = order->second.codes && FollowsUse(letters, &Letter::code) && !AreCharacters(letters);
      order->second.glyphs = order->second.glyphs && FollowsUse(letters, &Letter::glyph);
      if (!order->second.codes && !order->second.glyphs) orders.erase(order);
    });
  };
  ResourceWalk search;
  search.take = [&](ResourceKind kind, QorObj object) {
    return kind != ResourceKind::Font || !uses.IsOpen(*Font::Of(object));
  };
  Interpreter interpreter(document, uses);
  Pages& pages = document.Part<Pages>();
  for (int32_t i = 0; i < pages.Count() && !uses.IsEmpty(); i++) {
    QorObj const page = pages.At(i);
    if (!search.Run(pages.Attribute(page, Names::Resources))) interpreter.RunPage(page);
    close(false);
  }
  close(true);
  return orders;
}

// ---- Another order --------------------------------------------------------------------------------------------------

namespace {

constexpr uint32_t kBlank = 32;  // of one byte: word spacing goes with it

std::string ShapeOf(Font const& font, FontCode code) {
  if (font.Type() == FontKind::Type3) {
    QorObj const procedure = font.ProcedureOf(code);
    return TypeOf(procedure) == ObjectType::Stream ? ContentSource::OfStream(procedure).text : std::string();
  }
  Path const* const outline = font.OutlineOf(font.GlyphOf(code));
  return outline ? SpellPath(*outline) : std::string();
}

// By text, then by what they look like. Nothing for a font that cannot have others.
std::optional<std::vector<NewCode>> NumberedAnew(Font const& font, std::vector<FontCode> const& codes) {
  bool const isComposite = font.Type() == FontKind::Composite;
  using Key = std::tuple<std::u16string, double, std::string, uint32_t>;
  std::map<Key, FontCode> sorted;
  for (FontCode const code : codes) {
    if (code.size != (isComposite ? 2 : 1)) return {};
    std::u16string_view const text = font.GuessesTextOf(code) ? std::u16string_view() : font.TextOf(code);
    sorted.emplace(Key{text, font.WidthOf(code), ShapeOf(font, code), code.value}, code);
  }
  if (sorted.size() > (isComposite ? 0xFFFF : 0x100)) return {};
  std::vector<NewCode> numbered;
  uint32_t next = isComposite ? 1 : kBlank + 1;
  for (auto const& [key, code] : sorted) {
    if (Font::IsBlank(code)) {
      numbered.push_back({code, code});
      continue;
    }
    uint32_t const value = isComposite ? next : next & 0xFF;  // which never comes to the blank
    numbered.push_back({code, {value, value, code.size}});
    next++;
  }
  return numbered;
}

// All content with the new codes, beside the old one.
class Recoding : public Sink {
 public:
  explicit Recoding(Document& document) : document_(document), interpreter_(document, *this) {}
  ~Recoding() override {
    for (auto const& [page, contents] : pages_) Destroy(contents);
  }

  void Add(Ref<Font> const& font, std::vector<NewCode> const& codes) {
    Recoded& recoded = fonts_[font->Dictionary().value];
    recoded.font = font;
    EnumerateEntries(GetEntry(font->Dictionary(), Names::CharProcs), [this](QorObj, QorObj glyph) {
      glyphs_.insert(glyph.value);
      return true;
    });
    for (auto const& [code, now] : codes) recoded.codes[code.value] = now.value;
  }

  // Answers whether all of it could be changed.
  bool Run() {
    bool const isComplete = ForEachContent(document_, [this](ContentSource const& source) { Take(source); });
    return isComplete && !isUnclear_;
  }

  void Apply() {
    for (auto const& [page, contents] : pages_) {
      PutEntry(page, Names::Contents, contents);
      document_.Part<LiveContent>().ReadPageAgain(page);
    }
    pages_.clear();
    for (auto const& [stream, text] : streams_) ReplaceWithFlate(stream, text);
  }

 private:
  struct Recoded {
    Ref<Font> font;
    std::unordered_map<uint32_t, uint32_t> codes;
  };

  unsigned Wishes() const override { return kOperators; }
  bool BeginForm(PlacedForm const&) override { return false; }  // each runs once, by itself

  void Take(ContentSource const& source) {
    if (isUnclear_) return;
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
    if (!op.info.Does(OperatorInfo::kShowsText)) return;
    if (!op.state.text.font) {
      isUnclear_ = isUnclear_ || !isPage_;  // it may be the font of what is around it
      return;
    }
    auto const found = fonts_.find(op.state.text.font->Dictionary().value);
    if (found == fonts_.end()) return;
    // Elsewhere, the same name may stand for another font. Glyphs of these fonts have been copied already.
    bool const isUnsure = !HasEntry(source_->owner, Names::Resources) || glyphs_.count(source_->owner.value);
    isUnclear_ = isUnclear_ || (!isPage_ && isUnsure);
    for (syntax::Token const& operand : op.operands) {
      bool const isHex = operand.kind == syntax::TokenKind::HexString;
      if (!isHex && operand.kind != syntax::TokenKind::LiteralString) continue;
      size_t const begin = static_cast<size_t>(operand.text.data() - source_->text.data());
      text_ += std::string_view(source_->text).substr(done_, begin - done_);
      SpellString(Recode(found->second, operand.Bytes()), isHex, text_);
      done_ = begin + operand.text.size();
    }
  }

  std::string Recode(Recoded const& recoded, std::string_view string) {
    std::string bytes;
    while (!string.empty()) {
      FontCode const code = recoded.font->Next(string);
      auto const found = recoded.codes.find(code.value);
      if (found == recoded.codes.end()) {
        isUnclear_ = true;
        return {};
      }
      if (code.size > 1) bytes += static_cast<char>(found->second >> 8);
      bytes += static_cast<char>(found->second);
    }
    return bytes;
  }

  Document& document_;
  Interpreter interpreter_;
  std::unordered_map<uint64_t, Recoded> fonts_;
  std::unordered_set<uint64_t> glyphs_;
  ContentSource const* source_ = nullptr;
  bool isPage_ = false, isUnclear_ = false;
  std::string text_;  // of the content that runs, as far as `done_`
  size_t done_ = 0;
  std::vector<std::pair<QorObj, QorObj>> pages_;         // with their new content
  std::vector<std::pair<QorObj, std::string>> streams_;  // the same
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

std::unordered_set<uint64_t> GiveNewCodes(Document& document, std::vector<QorObj> const& fonts,
                                          ShownCodes const& shown) {
  if (fonts.empty() || !shown.IsComplete()) return {};
  Recoding recoding(document);
  std::vector<std::pair<QorObj, QorObj>> recoded;  // with what they become
  for (QorObj const dictionary : fonts) {
    Ref<Font> const font = Font::Of(dictionary);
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
  std::unordered_set<uint64_t> done;
  if (!recoded.empty() && recoding.Run()) {
    recoding.Apply();
    for (auto const& [dictionary, copy] : recoded) {
      for (QorObj const user : UsersOf(dictionary)) Exchange(user, dictionary, copy);
      done.insert(dictionary.value);
      Destroy(dictionary);  // callers who hold the font would go on writing its old codes
    }
  } else {
    for (auto const& [dictionary, copy] : recoded) Destroy(copy);
  }
  return done;
}
