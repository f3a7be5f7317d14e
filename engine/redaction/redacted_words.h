// Words of a redacted text, found and removed in other texts of the file, such as those that nobody sees.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

// The words of a text: what lies between two signs or spaces, except single letters.
std::vector<std::u16string_view> WordsOf(std::u16string_view text);

// Texts of files, whatever they are encoded in: also as web addresses have it, "m%C3%BCller".
std::u16string DecodeWhatever(std::string_view bytes);

// Chinese, Japanese or Korean. Two make a name, and there are no blanks around it.
bool IsSyllable(char16_t unit);

// A set of words, in which large and small letters are the same, however they are written.
class RedactedWords {
 public:
  RedactedWords() = default;
  explicit RedactedWords(std::u16string_view text) { Add(text); }
  void Add(std::u16string_view text);

  // Whether a word is here, or is a part of four letters or more, as not all files tell where words end. It may also
  // contain one: a long one, such as a name with an ending, or one that it is written together of, as "smith2020" is.
  bool Has(std::u16string_view word) const;

  // Whether a name contains some, as when words are written together.
  bool AreWithin(std::u16string_view name) const;

  // Whether a text contains some besides those that can be seen.
  bool AreIn(std::u16string_view value, std::u16string_view seen = {}) const;

 private:
  bool Contains(std::u16string_view small, size_t least) const;  // a word of so many letters
  bool HasPieceOf(std::u16string_view word) const;

  std::unordered_set<std::u16string> words_;
  std::unordered_set<uint64_t> parts_;  // of four letters, or two syllables
};

// Takes such words out of a file's strings, and leaves the rest of these byte for byte, whatever they are encoded in.
// The same word becomes the same everywhere, so that scripts go on working; "total" and "Total" stay two of them.
//
//   WordRemover remover(redacted, ofCode);
//   remover.Note(script, WordRemover::Kind::Script);
//   remover.Spare(whatIsSeen);
//   if (std::optional<std::string> rest = remover.Without(script, WordRemover::Kind::Script)) {
//     Put(*rest);
//   }
class WordRemover {
 public:
  // Names and scripts also have words that are no text: those that are spared from the first, what any script has as
  // code, and short numbers.
  enum class Kind : uint8_t { Text, Name, Script };

  WordRemover(RedactedWords const& redacted, std::u16string_view ofCode);

  bool IsRedacted(std::string_view bytes, Kind kind) const;  // whether it has such words
  void Note(std::string_view bytes, Kind kind);
  void Spare(std::u16string_view text);
  bool HasFound() const { return !found_.empty(); }

  std::optional<std::string> Without(std::string_view bytes, Kind kind) const;  // nothing when it has none

 private:
  std::vector<std::u16string_view> WantedWords(std::u16string_view text, Kind kind) const;
  bool IsWanted(std::u16string_view word, Kind kind) const;

  RedactedWords const& redacted_;
  std::unordered_set<std::u16string> ofCode_;
  std::unordered_set<std::u16string> inScripts_;              // as it is spelled there
  using Spellings = std::unordered_map<std::u16string, int>;  // with the number of what takes their places
  std::unordered_map<std::u16string, Spellings> found_;       // by the word in small letters
  int count_ = 0, earlier_ = 0;                               // earlier redactions have used so many numbers
};
