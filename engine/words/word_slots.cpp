// Words as callers hold them: by handles that live as long as their finder.
#include <cstring>
#include <deque>
#include <functional>
#include <unordered_map>

#include "engine/api/kx_extras.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "engine/base/thread.h"
#include "engine/color/profiles.h"
#include "engine/document/pages.h"
#include "engine/structure/layer_parts.h"
#include "engine/structure/page_text.h"
#include "engine/words/words.h"

namespace {

// Fills the slots through which callers make a finder, list the words of a page, and ask for a
// word's text, quads, attributes and styles. A handle is a number that packs a finder, a place
// among its pages and an index, so each call unpacks it and checks each part before use. Find gets
// a page's words through LastWords, which keeps the last result per document, and stores a shared
// reference in the finder. Word handles therefore work until ReleaseWords or DestroyWordFinder,
// even when LastWords has gone on to another page; style handles work until the finder ends.
struct FoundPage {
  int32_t number;
  std::shared_ptr<PageWords const> words;
  std::vector<CoreWord> handles;  // for AcquireWords
};

// The words of the page asked for last. Callers ask again for each mark on it.
class LastWords : public DocumentPart {
 public:
  explicit LastWords(Document& document) : document_(document) {}

  // Searches anew unless page, options, layer mode and layer states are the same and the document
  // has not changed in a way that matters. Example: a page is searched at change count 10. Asked
  // again at 11, it is searched again and now watched. At 12, if only other objects have changed,
  // the words found at 11 are returned.
  std::shared_ptr<PageWords const> Find(QorObj page, WordOptions const& options) {
    document_.Settle(Purpose::Reading);
    LayerContexts& layers = document_.Part<LayerContexts>();
    LayerContext const& shown = layers.Find(layers.Own());
    // The options are compared byte by byte, so a new field in WordOptions is covered without a
    // change here. words_ is tested first because its options are read in the same expression.
    bool const isSame = words_ && page == page_ && shown.mode == mode_ && shown.states == states_ &&
                        !std::memcmp(&options, &words_->options, sizeof options);
    if (isSame && (changes_ == document_.ChangeCount() || IsContentSame())) return words_;
    words_ = std::make_shared<PageWords>(FindWords(document_, page, options));
    page_ = page;
    mode_ = shown.mode;
    states_ = shown.states;
    changes_ = document_.ChangeCount();
    // Who asks between changes will do so for each mark. Words of annotations, and their order by tags, rest on more.
    content_ = {};
    // isSame was worked out before words_ was replaced, so it is true here only when the same
    // question came back after a change. A first search does not pay for a watch.
    if (isSame && options.noAnnots && options.disableTaggedPdf) {
      content_ = ObjectWatch(document_.Store());
      contentParts_ = ReadContentParts(true);
      content_.Accept();
    }
    return words_;
  }

 private:
  // Relies on page_ being the page asked for, which isSame has checked. On success it moves
  // changes_ forward, so that the next call at this count skips the comparison.
  bool IsContentSame() {
    if (content_.HasChanged() || ReadContentParts(false) != contentParts_) return false;
    changes_ = document_.ChangeCount();
    return true;
  }

  // The values that say what the page shows besides its annotations, and lie in the page itself or in its parents.
  std::vector<uint64_t> ReadContentParts(bool watchesOthers) {
    // A flat list of keys and values, compared as a whole with the one kept from the last search.
    // Direct values are walked to their leaves. An indirect one adds just its reference, and what
    // lies behind it is left to content_, which also keeps the walk from running in circles.
    std::vector<uint64_t> parts;
    std::function<void(QorObj)> const read = [&](QorObj value) {
      parts.push_back(value.value);
      if (IsIndirect(value)) {
        if (watchesOthers) content_.AddWithAll(value);
        return;
      }
      EnumerateEntries(value, [&](QorObj key, QorObj entry) {
        parts.push_back(key.value);
        read(entry);
        return true;
      });
    };
    for (Atom const key : {Names::Contents, Names::Resources, Names::MediaBox, Names::CropBox, Names::Rotate}) {
      read(document_.Part<Pages>().Attribute(page_, key));
    }
    read(LayerProperties(document_));
    return parts;
  }

  Document& document_;
  std::shared_ptr<PageWords const> words_;
  QorObj page_;
  uint64_t changes_ = 0;  // of the document
  DrawOptionalContent mode_ = {};
  std::unordered_map<uint64_t, bool> states_;  // of layers
  ObjectWatch content_;
  std::vector<uint64_t> contentParts_;
};

// Parts of the word asked for last, since callers ask for one after the other.
template <class Part>
struct PartsOfWord {
  // Changes only after find has returned: if find throws, the old word still matches the old
  // parts.
  CoreWord word;
  std::vector<Part> parts;

  template <class Find>
  std::vector<Part> const& Get(CoreWord wanted, Find find) {
    if (word != wanted) parts = find();
    word = wanted;
    return parts;
  }
};

// Places in pages are never used again: a released page leaves a null, so that handles of the
// pages behind it keep their meaning. styles is a deque because growing it at the end leaves
// references to its elements valid.
struct Finder {
  CoreDoc document;
  WordOptions options;
  std::vector<std::unique_ptr<FoundPage>> pages;  // null once released
  std::deque<GlyphLook> styles;
  PartsOfWord<PageWords::Style> stylesOfWord;
  PartsOfWord<Quad> quadsOfWord;
};

struct Finders : ThreadPart {
  std::unordered_map<uint32_t, std::unique_ptr<Finder>> byNumber;
  uint32_t last = 0;
  uint32_t known = 0;  // asked for last
  Finder* finder = nullptr;
};

// From the highest bits: the number of the finder, that of the page among its own, and that of the word. For a style,
// the page's is kStyles.
constexpr int kFinderBits = 28, kPageBits = 10, kWordBits = 26;
// 1023, all ten bits set, so it serves as the mask for the page's bits too. A finder holds at most
// 1023 pages, at places 0 to 1022, so no page can be taken for the mark of a style.
constexpr uint32_t kStyles = (1U << kPageBits) - 1;

// Does not mask its arguments: each must fit its bits, or it would spill into the next part. Word
// 5 on the second page of finder 3 is 3 << 36 | 1 << 26 | 5.
template <class Handle>
Handle HandleFor(uint32_t finder, uint32_t page, size_t word) {
  return {{uint64_t{finder} << (kPageBits + kWordBits) | uint64_t{page} << kWordBits | word}};
}

Finder& FinderOf(uint64_t handle) {
  auto const number = static_cast<uint32_t>(handle >> (kPageBits + kWordBits));
  Finders& finders = Part<Finders>();
  // The pointer is tested as well as the number, since DestroyWordFinder clears it while known
  // still holds the number of the finder that is gone.
  if (finders.known == number && finders.finder) return *finders.finder;
  auto const found = finders.byNumber.find(number);
  if (found == finders.byNumber.end()) Fail(EngineError::BadArgument);
  finders.known = number;
  finders.finder = found->second.get();
  return *finders.finder;
}

// References into the finder's page, good until that page is released or the finder ends.
struct WordPlace {
  PageWords const& page;
  Word const& word;
};

// Fails for a released page and for a style's handle, whose page part of 1023 is beyond any place
// in pages.
WordPlace WordOf(CoreWord handle) {
  Finder const& finder = FinderOf(handle.value);
  uint64_t const page = handle.value >> kWordBits & kStyles, word = handle.value & ((uint64_t{1} << kWordBits) - 1);
  if (page >= finder.pages.size() || !finder.pages[page]) Fail(EngineError::BadArgument);
  PageWords const& words = *finder.pages[page]->words;
  if (word >= words.words.size()) Fail(EngineError::BadArgument);
  return {words, words.words[word]};
}

GlyphLook const& StyleOf(CoreStyle handle) {
  Finder const& finder = FinderOf(handle.value);
  uint64_t const style = handle.value & ((uint64_t{1} << kWordBits) - 1);
  if ((handle.value >> kWordBits & kStyles) != kStyles || style >= finder.styles.size()) Fail(EngineError::BadArgument);
  return finder.styles[style];
}

CoreWordFinder NewFinder(CoreDoc document, WordOptions const* options) {
  Document::Of(document);
  if (options && options->size != sizeof *options) Fail(EngineError::BadArgument);
  Finders& finders = Part<Finders>();
  // Numbers wrap after 2^28 - 1. Zero is skipped, so a handle of value 0 belongs to no finder, and
  // so are numbers still in use, whose handles would otherwise lead to the wrong finder.
  do {
    finders.last = (finders.last + 1) & ((1U << kFinderBits) - 1);
  } while (!finders.last || finders.byNumber.count(finders.last));
  auto finder = std::make_unique<Finder>();
  finder->document = document;
  if (options) finder->options = *options;
  finders.byNumber.emplace(finders.last, std::move(finder));
  return HandleFor<CoreWordFinder>(finders.last, 0, 0);
}

// Each call takes a new place, even for a page found before, so handles given out earlier stay as
// they are. Released pages still count towards the limit.
FoundPage& Find(CoreWordFinder handle, int32_t number) {
  Finder& finder = FinderOf(handle.value);
  Document& document = Document::Of(finder.document);
  Pages& pages = document.Part<Pages>();
  QorObj const object = pages.At(number);
  if (finder.pages.size() == kStyles) Fail(EngineError::MemoryLimit);
  auto page = std::make_unique<FoundPage>();
  page->number = number;
  page->words = document.Part<LastWords>().Find(object, finder.options);
  // Words beyond 2^26 get no handle, as their index would run into the page's bits.
  size_t const count = std::min<size_t>(page->words->words.size(), size_t{1} << kWordBits);
  auto const place = static_cast<uint32_t>(finder.pages.size());
  page->handles.reserve(count);
  for (size_t i = 0; i < count; i++) {
    page->handles.push_back(HandleFor<CoreWord>(handle.value >> (kPageBits + kWordBits), place, i));
  }
  finder.pages.push_back(std::move(page));
  return *finder.pages.back();
}

FixedQuad ToRecord(Quad const& quad) {
  return {ToFixed(quad.topLeft), ToFixed(quad.topRight), ToFixed(quad.bottomLeft), ToFixed(quad.bottomRight)};
}

// Colors of other spaces, and patterns, are told as callers can show them: in RGB.
CoreColorValueRecord ToRecord(Color const& color) {
  CoreColorValueRecord record;
  ColorSpace const& space = *color.Space();
  // Zeros remain where nothing is written: gray 0.5 gives 0.5, 0, 0, 0, and a pattern, which has
  // no single color to convert, gives RGB black.
  double components[4] = {};
  int const count = space.Components();
  bool const isDevice =
      space.Family() == Names::DeviceGray || space.Family() == Names::DeviceRGB || space.Family() == Names::DeviceCMYK;
  if (isDevice) {
    std::copy_n(color.Components(), count, components);
    record.family = count == 1   ? ColorFamily::DeviceGray
                    : count == 3 ? ColorFamily::DeviceRGB
                                 : ColorFamily::DeviceCMYK;
  } else {
    record.family = ColorFamily::DeviceRGB;
    if (!space.IsPattern()) {
      ColorOutput output;
      output.profile = WorkingProfile(WorkingSpace::Rgb);
      space.To(output)->Convert(color.Components(), components, 1);
    }
  }
  for (int i = 0; i < 4; i++) record.components[i] = ToFixed(components[i]);
  return record;
}

void FillFinderSlots() {
  Fill(RARuziv::CreateWordFinder, [](CoreDoc document, uint16_t, Bool16, CoreWordFinderRecord const* options) {
    return NewFinder(document, options);
  });
  Fill(RARuziv::DestroyWordFinder, [](CoreWordFinder finder) {
    Finders& finders = Part<Finders>();
    // Must be cleared along with the erasure, or FinderOf could return a finder that has been
    // freed. An unknown number is passed over without failing.
    finders.finder = nullptr;
    finders.byNumber.erase(static_cast<uint32_t>(finder.value >> (kPageBits + kWordBits)));
  });
  // The array belongs to the finder and stays in place while other pages are added, since each
  // FoundPage is allocated by itself. A page without words gives a count of 0, and the pointer may
  // then be null.
  Fill(RARuziv::AcquireWords, [](CoreWordFinder finder, int32_t page, void** reserved, CoreWord const** words,
                                 CoreWord const**, int32_t* count) {
    if (!words || !count) Fail(EngineError::BadArgument);
    if (reserved) *reserved = nullptr;
    FoundPage const& found = Find(finder, page);
    *words = found.handles.data();
    *count = static_cast<int32_t>(found.handles.size());
  });
  Fill(RARuziv::ReleaseWords, [](CoreWordFinder handle, int32_t number) {
    // Goes through all places, because the same page may have been found several times.
    for (std::unique_ptr<FoundPage>& page : FinderOf(handle.value).pages) {
      if (page && page->number == number) page.reset();
    }
  });
  Fill(RARuziv::EnumWords, [](CoreWordFinder finder, int32_t page, CoreWordProc procedure, void* data) {
    if (!procedure) Fail(EngineError::BadArgument);
    std::vector<CoreWord> const words = Find(finder, page).handles;  // the procedure may end the finder
    for (CoreWord const word : words) {
      if (!procedure(finder, word, page, data)) return Bool16{0};
    }
    return Bool16{1};
  });
}

void FillWordSlots() {
  Fill(RARuziv::GetWordLength, [](CoreWord handle) {
    WordPlace const place = WordOf(handle);
    // In bytes, two for each UTF-16 unit. Words are cut at 16000 units, so the greatest length,
    // 32000, fits.
    return static_cast<uint16_t>((place.word.end - place.word.begin) * 2);
  });
  // Writes UTF-16 with the high byte first and no terminator, as much as fits. With three units
  // and a size of 5, two units fill four bytes and the fifth gets the high byte of the third. A
  // negative size writes nothing: its remainder is never above 0.
  Fill(RARuziv::GetWordText, [](CoreWord handle, uint8_t* buffer, int32_t size) {
    WordPlace const place = WordOf(handle);
    if (size > 0 && !buffer) Fail(EngineError::BadArgument);
    std::u16string_view const text = place.page.TextOf(place.word);
    size_t const whole = std::min<size_t>(text.size(), std::max(size, 0) / 2);
    for (size_t i = 0; i < whole; i++) {
      buffer[2 * i] = static_cast<uint8_t>(text[i] >> 8);
      buffer[2 * i + 1] = static_cast<uint8_t>(text[i]);
    }
    if (size % 2 > 0 && whole < text.size()) buffer[2 * whole] = static_cast<uint8_t>(text[whole] >> 8);
  });
  Fill(RARuziv::GetCharQuad, [](CoreWord handle, int32_t index, FixedQuad* quad) {
    WordPlace const place = WordOf(handle);
    if (!quad) Fail(EngineError::BadArgument);
    if (index < 0 || static_cast<uint32_t>(index) >= place.word.end - place.word.begin) return Bool16{0};
    *quad = ToRecord(place.page.QuadOf(place.word, static_cast<uint32_t>(index)));
    return Bool16{1};
  });
  Fill(RARuziv::GetWordQuad, [](CoreWord handle, uint16_t index, FixedQuad* quad) {
    WordPlace const place = WordOf(handle);
    if (!quad) Fail(EngineError::BadArgument);
    // WordOf has run before this, so a released word fails there and never gets quads from the
    // cache. Callers that count index upwards until they get 0 have the quads worked out once.
    auto const& quads =
        FinderOf(handle.value).quadsOfWord.Get(handle, [&place] { return place.page.QuadsOf(place.word); });
    if (index >= quads.size()) return Bool16{0};
    *quad = ToRecord(quads[index]);
    return Bool16{1};
  });
  Fill(RARuziv::GetWordAttributes, [](CoreWord handle, int32_t part) {
    if (part) return uint16_t{0};  // there are no more than 16 of them
    WordPlace const place = WordOf(handle);
    return static_cast<uint16_t>(place.page.AttributesOf(place.word));
  });
  Fill(KXExtras::IsLastWordInRegion, [](CoreWord handle) { return Bool16(WordOf(handle).word.isLastInRegion); });
}

void FillStyleSlots() {
  // Returns how many offsets were written, at most capacity, in bytes to match GetWordLength. The
  // place of an offset in the list is the transition that GetStyle takes.
  Fill(RARuziv::GetStyleTransitions, [](CoreWord handle, int16_t* offsets, uint16_t capacity) {
    WordPlace const place = WordOf(handle);
    if (capacity && !offsets) Fail(EngineError::BadArgument);
    int16_t count = 0;
    for (PageWords::Style const& style : place.page.StylesOf(place.word)) {
      if (count < capacity) offsets[count++] = static_cast<int16_t>(style.unit * 2);
    }
    return count;
  });
  Fill(RARuziv::GetStyle, [](CoreWordFinder handle, CoreWord word, int32_t transition) {
    WordPlace const place = WordOf(word);
    Finder& finder = FinderOf(handle.value);
    auto const& styles = finder.stylesOfWord.Get(word, [&place] { return place.page.StylesOf(place.word); });
    if (transition < 0 || static_cast<size_t>(transition) >= styles.size()) Fail(EngineError::BadIndex);
    if (finder.styles.size() >> kWordBits) Fail(EngineError::MemoryLimit);
    // A copy, so that the style outlasts the release of its word's page. Each call adds one, even
    // for a style asked for before, and they go with the finder.
    finder.styles.push_back(*styles[transition].look);
    return HandleFor<CoreStyle>(static_cast<uint32_t>(handle.value >> (kPageBits + kWordBits)), kStyles,
                                finder.styles.size() - 1);
  });
  Fill(RARuziv::GetStyleFont, [](CoreStyle style) { return CoreDocFont{{StyleOf(style).font->Dictionary().value}}; });
  Fill(RARuziv::GetStyleFontSize, [](CoreStyle style) { return ToFixed(double{StyleOf(style).size}); });
  Fill(RARuziv::GetStyleColor, [](CoreStyle style, CoreColorValueRecord* color) {
    if (!color) Fail(EngineError::BadArgument);
    *color = ToRecord(StyleOf(style).fill);
  });
}

}  // namespace

void FillWordFinderSlots() {
  // Searches with default options and leaves LastWords alone. The texts are copied because TextOf
  // gives views into found, which ends with this call.
  PageText::read = [](Document& document, QorObj page) {
    PageWords const found = FindWords(document, page, {});
    std::vector<std::u16string> texts;
    for (Word const& word : found.words) texts.emplace_back(found.TextOf(word));
    return texts;
  };
  FillFinderSlots();
  FillWordSlots();
  FillStyleSlots();
}
