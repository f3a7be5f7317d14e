// What readers leave out of the address of a web page: "example.com/a" stands for "https://www.example.com/a".
#pragma once

#include <string_view>

inline std::u16string_view WithoutScheme(std::u16string_view address) {
  constexpr std::u16string_view kScheme = u"://";
  size_t const scheme = address.find(kScheme);
  return scheme == address.npos ? address : address.substr(scheme + kScheme.size());
}

inline std::u16string_view WithoutWww(std::u16string_view address) {
  constexpr std::u16string_view kWww = u"www.";
  return address.substr(0, kWww.size()) == kWww ? address.substr(kWww.size()) : address;
}
