#include "engine/xps/fonts.h"

#include <algorithm>
#include <charconv>

#include "engine/base/error.h"

namespace {

bool LooksLikeFont(std::string_view data) {
  static constexpr std::string_view kStarts[] = {{"\0\1\0\0", 4}, "OTTO", "ttcf", "true"};
  return std::any_of(std::begin(kStarts), std::end(kStarts),
                     [&](std::string_view start) { return data.substr(0, start.size()) == start; });
}

// The first bytes of most fonts are mixed with the number that their part is named by.
void Uncover(std::string_view part, std::string& data) {
  std::string digits(part.substr(part.rfind('/') + 1));
  digits.erase(std::remove(digits.begin(), digits.end(), '-'), digits.end());
  uint8_t key[16] = {};
  for (size_t i = 0; i < sizeof key; i++) {
    char const* const at = digits.data() + 2 * i;
    if (digits.size() < 2 * sizeof key || std::from_chars(at, at + 2, key[sizeof key - 1 - i], 16).ptr != at + 2)
      return;
  }
  for (size_t i = 0; i < std::min<size_t>(32, data.size()); i++) data[i] ^= static_cast<char>(key[i % sizeof key]);
}

XpsFont MakeXpsFont(Ref<SystemFont> program) {
  XpsFont made;
  if (program && program->Program().GetFacts().mayBeEmbedded) {
    made.font = MakeCompositeFont(program, CMap::Named("Identity-H"), Atom::None, FontCreateFlags::EmbedOnSave);
  }
  made.program = std::move(program);
  return made;
}

}  // namespace

XpsFont const& XpsFonts::Get(std::string_view uri, XpsNode const& glyphs) {
  std::string const part = glyphs.PartNamed(uri);
  size_t const hash = std::min(uri.find('#'), uri.size());
  int index = 0;
  std::from_chars(uri.data() + std::min(hash + 1, uri.size()), uri.data() + uri.size(), index);
  auto const [found, isNew] = known_.try_emplace(part + '#' + std::to_string(index));
  if (!isNew) return found->second;
  std::string data;
  Attempt([&] { data = package_.Read(part); });
  if (!LooksLikeFont(data)) Uncover(part, data);
  return found->second = MakeXpsFont(SystemFont::Read(std::move(data), std::max(0, index)));
}

XpsFont const& XpsFonts::Substitute(char32_t character) {
  XpsFont const*& substitute = substitutes_[character];
  if (substitute) return *substitute;
  Ref<SystemFont> program = SystemFont::WithCharacter(character, {});
  auto const [font, isNew] = machine_.try_emplace(program.Get());
  if (isNew) font->second = MakeXpsFont(std::move(program));
  return *(substitute = &font->second);
}
