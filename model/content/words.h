// The words on pages, in reading order.
//
//   CWordFinder const finder(document, 0, nullptr);
//   for (CWord const& word : finder.GetWordList(page)) Take(word.GetText(), word.GetQuads());
//
// Words live as long as the document, until the finder is disposed of, or its EnumWords delivers others.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "color/color.h"
#include "document/document.h"
#include "engine/api/kx_extras.h"
#include "engine/api/raruziv_text.h"
#include "framework/geometry.h"
#include "interop/callbacks.h"

// The engine's finder of one request, which keeps its words.
using CoreWordFinderHolder = std::shared_ptr<CoreHolder<RARuziv::DestroyWordFinder>>;

// What callers may switch on; all is off at first.
struct WordFinderConfig : CoreWordFinderRecord {};

// ---- Styles ---------------------------------------------------------------------------------------------------------

class CStyleImpl : public Disposable {
 public:
  CStyleImpl(Container const& words, CoreWordFinderHolder finder, CoreStyle style)
      : Disposable(words), finder_(std::move(finder)), style_(style) {}

  CoreStyle Get() const { return style_; }

 private:
  void Release() override { finder_.reset(); }

  CoreWordFinderHolder finder_;
  CoreStyle const style_;
};

// How letters look.
class CStyle : public HasImplementation<CStyleImpl> {
 public:
  CStyle(Container const& words, CoreWordFinderHolder finder, CoreStyle style)
      : HasImplementation(words, std::move(finder), style) {}

  CColor GetColor() const;  // of a device
  WString GetFontName() const;
  double GetFontSize() const;  // as seen on the page
  WString ToString() const;
};

// The style from a character of the word on.
struct CStyleTransition {
  CStyle Style;
  int32_t CharIndex;

  WString ToString() const;
};

// ---- Words ----------------------------------------------------------------------------------------------------------

// A list of words, which share it. Pages have thousands of them.
class CWordListImpl : public Disposable {
 public:
  CWordListImpl(Container const& words, CoreWordFinderHolder finder) : Disposable(words), finder_(std::move(finder)) {}

  CoreWordFinderHolder const& Finder() const { return finder_; }

  // A single word, on any thread. The others stay.
  void DisposeOf(CoreWord word);
  // Throws like CheckObjectUsable.
  void CheckUsable(CoreWord word);

 private:
  void Release() override { finder_.reset(); }

  CoreWordFinderHolder finder_;
  std::atomic<bool> hasDisposed_{false};
  std::mutex mutex_;  // guards the rest
  std::set<CoreWord> disposed_;
};

class CWord : public HasImplementation<CWordListImpl> {
 public:
  CWord(boost::intrusive_ptr<CWordListImpl> list, CoreWord word) : HasImplementation(std::move(list)), word_(word) {}

  void DisposeChildren() const { implementation_.Unchecked()->DisposeOf(word_); }

  WString GetText() const;
  std::vector<CQuad> GetQuads() const;      // one for each line, or more where other words stand between its parts
  std::vector<CQuad> GetCharQuads() const;  // one for each UTF-16 unit of the text
  WordAttributes GetAttributes() const;
  bool GetIsLastWordInRegion() const { return KXExtras::IsLastWordInRegion(Get()); }
  std::vector<CStyleTransition> GetStyleTransitions() const;

 private:
  CoreWord Get() const;

  CoreWord word_;
};

// ---- The finder -----------------------------------------------------------------------------------------------------

class CWordFinderImpl : public Disposable {
 public:
  CWordFinderImpl(Container const& document, CoreDoc coreDocument, int32_t version, WordFinderConfig const* config);

  CoreWordFinderHolder NewFinder() const;
  Container Words();      // what the words that are found next belong to
  void DisposeOfWords();  // and of their styles
  void EndWords();        // on any thread

 private:
  void Release() override { words_.reset(); }

  CoreDoc const document_;
  uint16_t const version_;
  std::optional<WordFinderConfig> const config_;
  boost::intrusive_ptr<Disposable> words_;
};

class CWordFinder : public HasImplementation<CWordFinderImpl> {
 public:
  // `version` changes nothing. Null: all switches are off.
  CWordFinder(CDocument const& document, int32_t version, WordFinderConfig const* config)
      : HasImplementation(document, document.GetCoreDocument(), version, config) {}

  void DisposeChildren() const;  // with the words found so far, which outlive a finder that is merely forgotten
  std::vector<CWord> GetWordList(int32_t page) const;
  // Passes words on until the procedure answers false; then the answer is false, too.
  bool EnumWords(int32_t page, CWordProc& procedure) const;
};
