#include "engine/redaction/script_text.h"

#include <algorithm>
#include <unordered_set>

#include "engine/redaction/redacted_words.h"

namespace {

bool IsSmall(std::u16string_view word) {
  return std::all_of(word.begin(), word.end(), [](char16_t unit) { return unit >= 'a' && unit <= 'z'; });
}

// A slash begins an expression where a value may begin, and divides elsewhere.
bool BeginsExpression(std::u16string_view before) {
  size_t const last = before.find_last_not_of(u" \t\r\n");
  return last == before.npos || std::u16string_view(u"(,=:[!&|?{};+").find(before[last]) != std::u16string_view::npos;
}

class ScriptReader {
 public:
  explicit ScriptReader(std::u16string_view script) : script_(script) {}

  std::vector<std::u16string_view> Read() {
    while (at_ < script_.size()) {
      std::u16string_view const next = script_.substr(at_, 2);
      if (next == u"//") {
        AddText(script_.find_first_of(u"\r\n", at_));
      } else if (next == u"/*") {
        AddText(script_.find(u"*/", at_ + 2));
      } else if (next[0] == '"' || next[0] == '\'') {
        ReadQuoted();
      } else if (next[0] == '/' && BeginsExpression(script_.substr(0, at_))) {
        SkipExpression();
      } else {
        at_++;
        continue;
      }
      codeBegin_ = at_;
    }
    AddCode();
    texts_.erase(std::remove_if(texts_.begin(), texts_.end(), [this](auto word) { return code_.count(word) > 0; }),
                 texts_.end());
    return std::move(texts_);
  }

 private:
  void AddCode() {
    for (std::u16string_view const word : WordsOf(script_.substr(codeBegin_, at_ - codeBegin_))) code_.insert(word);
  }

  void AddText(size_t end) {
    AddCode();
    end = std::min(end, script_.size());
    std::u16string_view const text = script_.substr(at_, end - at_);
    AddWords(WordsOf(text), text);
    at_ = end;
  }

  void AddWords(std::vector<std::u16string_view> const& words, std::u16string_view text) {
    bool const isName = text.find(' ') == text.npos;
    for (std::u16string_view const word : words) {
      if (words.size() == 1 || isName || !IsSmall(word)) texts_.push_back(word);
    }
  }

  void ReadQuoted() {
    AddCode();
    constexpr size_t kNear = 200;
    size_t const near = at_ - std::min(at_, kNear);
    std::u16string_view const statement = script_.substr(near, at_ - near);
    size_t const call = statement.find_last_of(u";{}\r\n)") + 1;  // 0 when there is none
    bool const isFormat =
        statement.find(u"AF", call) != statement.npos || statement.find(u".print", call) != statement.npos;
    char16_t const quote = script_[at_];
    std::vector<std::u16string_view> words;
    size_t const first = ++at_;
    size_t begin = first;
    auto const addPart = [&] {
      for (std::u16string_view const word : WordsOf(script_.substr(begin, at_ - begin))) words.push_back(word);
    };
    for (; at_ < script_.size() && script_[at_] != quote && script_[at_] != '\n'; at_++) {
      if (script_[at_] != '\\') continue;
      addPart();
      begin = ++at_ + 1;
    }
    at_ = std::min(at_, script_.size());
    if (begin < at_) addPart();
    if (!isFormat) AddWords(words, script_.substr(first, at_ - first));
    if (at_ < script_.size()) at_++;
  }

  void SkipExpression() {
    AddCode();
    bool isClass = false;
    for (at_++; at_ < script_.size() && script_[at_] != '\n' && (isClass || script_[at_] != '/'); at_++) {
      if (script_[at_] == '\\')
        at_++;
      else if (script_[at_] == '[')
        isClass = true;
      else if (script_[at_] == ']')
        isClass = false;
    }
    at_ = std::min(at_ + 1, script_.size());
  }

  std::u16string_view const script_;
  size_t at_ = 0, codeBegin_ = 0;
  std::vector<std::u16string_view> texts_;
  std::unordered_set<std::u16string_view> code_;
};

}  // namespace

std::vector<std::u16string_view> TextWordsOfScript(std::u16string_view script) { return ScriptReader(script).Read(); }
