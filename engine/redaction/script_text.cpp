/*
 * Sorts the words of a script into those of its code and those of its remarks and quoted texts,
 * and answers the latter. Quoted texts that stand in a format or print call are passed over. Words
 * that also occur in code leave the list at the end, after the last piece, since code may use a
 * word further down than the text that has it.
 */
#include "engine/redaction/script_text.h"

#include <algorithm>
#include <unordered_set>

#include "engine/redaction/redacted_words.h"
#include "engine/structure/script_pieces.h"

namespace {

bool IsSmall(std::u16string_view word) {
  return std::all_of(word.begin(), word.end(), [](char16_t unit) { return unit >= 'a' && unit <= 'z'; });
}

bool IsFormat(std::u16string_view before) {
  constexpr size_t kNear = 200;
  std::u16string_view const statement = before.substr(before.size() - std::min(before.size(), kNear));
  // The search starts after the last sign that ends a statement or a call: in "f(1);AFx(" it
  // starts at "AFx", while in "AFx(1)+g(" the ")" puts the earlier call out of reach.
  size_t const call = statement.find_last_of(u";{}\r\n)") + 1;  // 0 when there is none
  return statement.find(u"AF", call) != statement.npos || statement.find(u".print", call) != statement.npos;
}

// What follows a backslash is no letter of a word.
std::vector<std::u16string_view> WordsOfQuoted(std::u16string_view text) {
  std::vector<std::u16string_view> words;
  for (size_t begin = 0; begin < text.size();) {
    size_t const end = std::min(text.find('\\', begin), text.size());
    for (std::u16string_view const word : WordsOf(text.substr(begin, end - begin))) words.push_back(word);
    // Steps over the backslash and the unit after it: Dear\nAnn gives Dear and Ann, not nAnn.
    // After the last piece this lies beyond the end, which ends the loop.
    begin = end + 2;
  }
  return words;
}

}  // namespace

std::vector<std::u16string_view> TextWordsOfScript(std::u16string_view script) {
  std::vector<std::u16string_view> texts;
  std::unordered_set<std::u16string_view> code;
  auto const addTexts = [&texts](std::vector<std::u16string_view> const& words, std::u16string_view text) {
    bool const isName = text.find(' ') == text.npos;
    for (std::u16string_view const word : words) {
      // Of "Call Miller now" this keeps Call and Miller.
      if (words.size() == 1 || isName || !IsSmall(word)) texts.push_back(word);
    }
  };
  for (ScriptPiece const& piece : PiecesOf(script)) {
    if (piece.kind == ScriptPiece::Kind::Code) {
      for (std::u16string_view const word : WordsOf(piece.text)) code.insert(word);
    } else if (piece.kind == ScriptPiece::Kind::Remark) {
      addTexts(WordsOf(piece.text), piece.text);
    } else if (piece.kind == ScriptPiece::Kind::Text &&
               !IsFormat(script.substr(0, size_t(piece.text.data() - script.data()) - 1))) {
      addTexts(WordsOfQuoted(piece.text), piece.text);
    }
  }
  texts.erase(std::remove_if(texts.begin(), texts.end(), [&code](auto word) { return code.count(word) > 0; }),
              texts.end());
  return texts;
}
