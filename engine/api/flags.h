// Enumerations whose values combine: |, & and ~ give the same type, Has asks for bits. Each says so by an IsFlags of
// its own.
#pragma once

#include <type_traits>

template <class Flags>
struct IsFlags : std::false_type {};

template <class Flags>
constexpr std::enable_if_t<IsFlags<Flags>::value, Flags> operator|(Flags a, Flags b) {
  return Flags(std::underlying_type_t<Flags>(a) | std::underlying_type_t<Flags>(b));
}
template <class Flags>
constexpr std::enable_if_t<IsFlags<Flags>::value, Flags> operator&(Flags a, Flags b) {
  return Flags(std::underlying_type_t<Flags>(a) & std::underlying_type_t<Flags>(b));
}
template <class Flags>
constexpr std::enable_if_t<IsFlags<Flags>::value, Flags> operator~(Flags a) {
  return Flags(~std::underlying_type_t<Flags>(a));
}
template <class Flags>
constexpr std::enable_if_t<IsFlags<Flags>::value, Flags&> operator|=(Flags& a, Flags b) {
  return a = a | b;
}
template <class Flags>
constexpr std::enable_if_t<IsFlags<Flags>::value, Flags&> operator&=(Flags& a, Flags b) {
  return a = a & b;
}
// Whether any of the bits is set.
template <class Flags>
constexpr std::enable_if_t<IsFlags<Flags>::value, bool> Has(Flags flags, Flags bits) {
  return (flags & bits) != Flags();
}
