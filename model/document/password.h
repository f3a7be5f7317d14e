// A password as the engine takes it: UTF-8, wiped from memory when it goes. Never logged and never kept.
#pragma once

#include <cstring>
#include <string>
#include <string_view>

#include "framework/exceptions.h"

class Password {
 public:
  Password(std::u16string_view text) {
    if (text.find(u'\0') != text.npos) throw BadInput("A password cannot have a null character");
    text_.reserve(3 * text.size());  // it must not move and leave copies behind
    AppendUtf8(text_, text, BadText::Keep);
  }
  ~Password() { explicit_bzero(text_.data(), text_.capacity()); }
  Password(Password const&) = delete;
  Password& operator=(Password const&) = delete;

  std::string const& Text() const { return text_; }

 private:
  std::string text_;
};
