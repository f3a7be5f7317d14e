// An inline image as it stands in the content. Nothing there says how long its data are: their filter does, or their
// size, and what follows where those fail.
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "engine/objects/object.h"
#include "engine/syntax/lexer.h"

struct InlineImageText {
  // What stands in the content as an object, for as long as this lives.
  class Dictionary {
   public:
    Dictionary() = default;
    explicit Dictionary(std::string_view text) : object_(NewFromText(text)) {}
    Dictionary(Dictionary&& other) noexcept : object_(std::exchange(other.object_, {})) {}
    Dictionary& operator=(Dictionary&& other) noexcept {
      std::swap(object_, other.object_);
      return *this;
    }
    ~Dictionary() {
      if (!IsNull(object_)) Destroy(object_);
    }
    QorObj Get() const { return object_; }

   private:
    QorObj object_;
  };

  std::string entries;  // from "<<" to ">>"
  Dictionary dictionary;
  std::string_view data;
};

// The lexer is behind "BI", and then behind "EI". Resources of the content help where a color space has a name.
InlineImageText ReadInlineImage(std::string_view text, syntax::Lexer& lexer, QorObj resources = {});
