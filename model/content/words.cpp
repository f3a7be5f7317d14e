/*
 * Finds words through the engine and controls how long they may be used. Each request makes an
 * engine finder of its own, which lists and styles share and so keep alive. Their owner is a
 * container that belongs to the document, so the words outlast a forgotten finder, while disposing
 * of the container ends them together. A single word can also be disposed of: its list remembers
 * it, and CWord::Get checks that before each use.
 */
#include "content/words.h"

#include "engine/api/brio_support.h"
#include "framework/core_text.h"

// ---- Styles ---------------------------------------------------------------------------------------------------------

CColor CStyle::GetColor() const {
  CoreColorValueRecord color;
  RARuziv::GetStyleColor(implementation_->Get(), &color);
  return CColor(color);
}

WString CStyle::GetFontName() const {
  CoreText const name;
  RARuziv::GetFontName(RARuziv::GetStyleFont(implementation_->Get()), 1, name.Get());
  return name.ToWString();
}

double CStyle::GetFontSize() const {
  return BrioSupport::FixedToFloat(RARuziv::GetStyleFontSize(implementation_->Get()));
}

WString CStyle::ToString() const {
  return u"[color=" + GetColor().ToString() + u", fontsize=" + NumberToWString(GetFontSize()) + u", fontname=" +
         GetFontName() + u"]";
}

WString CStyleTransition::ToString() const {
  return u"[charIndex=" + NumberToWString(CharIndex) + u", style=" + Style.ToString() + u"]";
}

// ---- Words ----------------------------------------------------------------------------------------------------------

void CWordListImpl::DisposeOf(CoreWord word) {
  std::lock_guard const lock(mutex_);
  disposed_.insert(word);
  // Set after the insertion and under the lock. The flag lets CheckUsable skip the lock as long as
  // no word of the list has been disposed of.
  hasDisposed_ = true;
}

void CWordListImpl::CheckUsable(CoreWord word) {
  // The list as a whole comes first: once it is disposed of, none of its words can be used,
  // whether singly disposed of or not.
  CheckObjectUsable();
  if (!hasDisposed_) return;
  std::lock_guard const lock(mutex_);
  if (disposed_.count(word)) ThrowDisposed();
}

CoreWord CWord::Get() const {
  // The access is unchecked because CheckUsable tests both the list and the word.
  implementation_.Unchecked()->CheckUsable(word_);
  return word_;
}

WString CWord::GetText() const {
  CoreWord const word = Get();
  // The engine counts bytes, two for each UTF-16 unit: a length of 10 makes 5 units.
  WString text(RARuziv::GetWordLength(word) / 2, u'\0');
  auto const bytes = reinterpret_cast<uint8_t*>(text.data());
  RARuziv::GetWordText(word, bytes, int32_t(text.size() * 2));
  // The bytes lie in the string itself, high one first. Each unit is read from its own two bytes
  // before it is overwritten, so no second buffer is needed: 0x04 0x16 becomes U+0416.
  for (size_t i = 0; i < text.size(); i++) text[i] = char16_t(bytes[2 * i] << 8 | bytes[2 * i + 1]);
  return text;
}

std::vector<CQuad> CWord::GetQuads() const {
  CoreWord const word = Get();
  std::vector<CQuad> quads;
  FixedQuad quad;
  // The engine gives no count; the first index without a quad ends the list, and a word without
  // any yields an empty one.
  for (uint16_t i = 0; RARuziv::GetWordQuad(word, i, &quad); i++) quads.emplace_back(quad);
  return quads;
}

std::vector<CQuad> CWord::GetCharQuads() const {
  CoreWord const word = Get();
  std::vector<CQuad> quads;
  FixedQuad quad;
  for (int32_t i = 0; RARuziv::GetCharQuad(word, i, &quad); i++) quads.emplace_back(quad);
  return quads;
}

WordAttributes CWord::GetAttributes() const {
  constexpr uint32_t kAll = 0x1FFFFF;
  CoreWord const word = Get();
  uint32_t const high = RARuziv::GetWordAttributes(word, 1), low = RARuziv::GetWordAttributes(word, 0);
  // The attributes come in two halves, and the mask keeps the lower 21 bits of the whole: a high
  // half of 0x21 and a low one of 4 give 0x210004, of which 0x10004 remains.
  return WordAttributes((high << 16 | low) & kAll);
}

std::vector<CStyleTransition> CWord::GetStyleTransitions() const {
  CoreWord const word = Get();
  std::vector<int16_t> offsets(128);
  int16_t count;
  // A full buffer may mean that there are more transitions, so it doubles and the engine is asked
  // again: 128 answers lead to a second call with room for 256.
  while (count = RARuziv::GetStyleTransitions(word, offsets.data(), uint16_t(offsets.size())),
         size_t(count) == offsets.size()) {
    offsets.resize(offsets.size() * 2);
  }
  std::vector<CStyleTransition> transitions;
  auto const list = implementation_.operator->();
  for (int16_t i = 0; i < count; i++) {
    CoreStyle const style = RARuziv::GetStyle(list->Finder()->Get(), word, i);
    // Offsets count bytes, CharIndex counts UTF-16 units: offset 6 is character 3. The style gets
    // the same owner as the words, so it ends with them, and shares the finder that it came from.
    transitions.push_back({CStyle(list->Owner(), list->Finder(), style), offsets[i] / 2});
  }
  return transitions;
}

// ---- The finder -----------------------------------------------------------------------------------------------------

namespace {

// All words that end together. The finder keeps them; they must not keep it, or neither would ever end.
class CWordsImpl : public Disposable {
 public:
  explicit CWordsImpl(Container const& document) : Disposable(document) {}

 private:
  // Nothing to release: the object serves only as owner of lists and styles.
  void Release() override {}
};

struct WordEnumContext {
  CWordFinder const& finder;
  CWordFinderImpl& implementation;
  CoreWordFinderHolder const& coreFinder;
  CWordProc& procedure;
  bool isFirst = true;
};

Bool16 EnumWordsCallback(CoreWordFinder, CoreWord word, int32_t page, void* data) {
  auto& context = *static_cast<WordEnumContext*>(data);
  // Earlier words end only when the first new one arrives, so a page without words leaves them
  // usable. This must happen before Words() below, which then starts a fresh container.
  if (context.isFirst) context.implementation.DisposeOfWords();
  context.isFirst = false;
  // Each word gets a list of its own, as the engine delivers them one at a time.
  auto list = Disposable::New<CWordListImpl>(context.implementation.Words(), context.coreFinder);
  return context.procedure.Call(context.finder, CWord(std::move(list), word), page);
}

}  // namespace

CWordFinderImpl::CWordFinderImpl(Container const& document, CoreDoc coreDocument, int32_t version,
                                 WordFinderConfig const* config)
    : Disposable(document),
      document_(coreDocument),
      version_(uint16_t(version)),
      config_(config ? std::optional(*config) : std::nullopt) {}

CoreWordFinderHolder CWordFinderImpl::NewFinder() const {
  return std::make_shared<CoreHolder<RARuziv::DestroyWordFinder>>(
      RARuziv::CreateWordFinder(document_, version_, 1, config_ ? &*config_ : nullptr));
}

Container CWordFinderImpl::Words() {
  // Made when first needed, and owned by the document instead of this finder.
  if (!words_) words_ = Disposable::New<CWordsImpl>(Owner());
  return *words_;
}

void CWordFinderImpl::EndWords() {
  // Keeps words_ set and leaves the disposal to the owner's thread, unlike DisposeOfWords, which
  // disposes at once.
  if (words_) words_->DisposeOnOwnerThread();
}

void CWordFinderImpl::DisposeOfWords() {
  // The member is emptied before the disposal, so the next call of Words() makes a new container
  // instead of handing out the old one.
  if (auto const words = std::exchange(words_, nullptr)) words->Dispose();
}

void CWordFinder::DisposeChildren() const {
  // The words belong to the document, so they have to be ended explicitly here.
  implementation_.Unchecked()->EndWords();
  HasImplementation::DisposeChildren();
}

std::vector<CWord> CWordFinder::GetWordList(int32_t page) const {
  auto const implementation = implementation_.operator->();
  CoreWordFinderHolder const finder = implementation->NewFinder();
  CoreWord const* words = nullptr;
  int32_t count = 0;
  RARuziv::AcquireWords(finder->Get(), page, nullptr, &words, nullptr, &count);
  // The array belongs to the engine's finder. All words of the page share one list that holds this
  // finder, which keeps their handles valid after the return.
  auto const shared = Disposable::New<CWordListImpl>(implementation->Words(), finder);
  std::vector<CWord> list;
  list.reserve(size_t(count));
  for (int32_t i = 0; i < count; i++) list.emplace_back(shared, words[i]);
  return list;
}

bool CWordFinder::EnumWords(int32_t page, CWordProc& procedure) const {
  auto const implementation = implementation_.operator->();
  CoreWordFinderHolder const finder = implementation->NewFinder();
  WordEnumContext context{*this, *implementation, finder, procedure};
  // Words passed to the procedure end with the enumeration, even if it ends by an exception. If
  // none arrived, isFirst is still true and the words of earlier requests stay.
  ScopeGuard const disposeOfWords([&] {
    if (!context.isFirst) implementation->DisposeOfWords();
  });
  return RARuziv::EnumWords(finder->Get(), page, EnumWordsCallback, &context);
}
