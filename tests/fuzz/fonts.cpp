// Takes whatever dictionaries it gets for fonts, reads all kinds of strings with them and encodes text.
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/file.h"
#include "engine/base/names.h"
#include "engine/base/switches.h"
#include "engine/base/thread.h"
#include "engine/fonts/font.h"
#include "engine/fonts/system_font.h"
#include "engine/objects/object.h"
#include "engine/objects/store.h"

namespace {

std::string Strings() {
  std::string all;
  for (int byte = 0; byte < 256; byte++) all += static_cast<char>(byte);
  for (int i = 0; i < 400; i++) all += static_cast<char>(i * i * 31 >> 3);
  return all;
}

void Use(Font const& font, bool encodes) {
  static std::string const all = Strings();
  std::string const shown = std::string(font.Name()) + all;
  for (std::string_view rest = shown; !rest.empty();) {
    size_t const before = rest.size();
    FontCode const code = font.Next(rest);
    if (rest.size() >= before || !std::isfinite(font.WidthOf(code))) std::abort();
    font.Advance(code);
    font.VerticalOf(code);
    font.TextOf(code);
    font.OutlineOf(font.GlyphOf(code));
    font.StretchOf(code);
    font.ProcedureOf(code);
  }
  font.GetMeasures();
  if (!encodes) return;
  if (std::optional<std::string> const codes = font.Encode(u"Text 1 \u0416")) {
    std::u16string text;
    for (std::string_view rest = *codes; !rest.empty();) text += font.TextOf(font.Next(rest));
    if (text != u"Text 1 \u0416") std::abort();
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  if (!IsThreadStarted()) {
    std::string const resources = RESOURCES_DIR;
    StartThread({{resources + "/Font"}, resources + "/CMap", resources + "/Unicode", {}});
    // Files stay open as long as somebody uses them.
    static auto& kept = *new std::vector<Ref<SystemFont>>;
    for (char const* name : {"Helvetica", "Helvetica-Bold", "Helvetica-Oblique", "Helvetica-BoldOblique", "Symbol",
                             "ZapfDingbats", "DejaVu Sans", "WenQuanYi Micro Hei"}) {
      kept.push_back(SystemFont::Find(name));
      if (kept.back()) kept.back()->Program();
    }
  }
  std::string const text = "%PDF-1.7\n" + std::string(reinterpret_cast<char const*>(data), size) +
                           "\n9999 0 obj<</Type/Catalog>>endobj trailer<</Root 9999 0 R>>";
  auto file = std::make_unique<File>(MemoryFileSystem(), nullptr, FileOpenMode::Create);
  file->Write(0, text.data(), text.size());
  IgnoreFailure([&] {
    auto const store = ObjectStore::Open(std::move(file), Damage::Repair);
    store->SuppressErrors(true);
    bool isFirst = true;  // reading all codes of a large font takes some time
    for (QorObj const object : store->IndirectObjects()) {
      if (!HasEntry(object, Names::Subtype)) continue;
      IgnoreFailure([&] { Use(*Font::Of(object), isFirst); });
      isFirst = false;
    }
  });
  return 0;
}
