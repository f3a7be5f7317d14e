// The fonts of the machine. Those of the resources are always among them.
#include "engine/fonts/system_font.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "engine/base/thread.h"
#include "engine/fonts/font.h"
#include "engine/objects/object.h"
#include "tests/engine/fonts/changed_font.h"
#include "tests/engine/support.h"

namespace {

std::string FileOf(Ref<SystemFont> const& font) { return font ? font->GetInfo().facts.postScriptName : "none"; }

TEST(SystemFonts, AreFoundByAnyOfTheirNames) {
  struct {
    char const *name, *font, *nameThen;
  } const kCases[] = {
      {"DejaVuSans-Bold", "DejaVuSans-Bold", "DejaVuSans-Bold"},
      {"dejavu sans, bold", "DejaVuSans-Bold", "DejaVuSans-Bold"},
      {"DejaVu Sans", "DejaVuSans", "DejaVuSans"},  // the plainest of its family
      {"Liberation Serif", "LiberationSerif", "LiberationSerif"},
      {"文泉驛微米黑", "WenQuanYiMicroHei", "WenQuanYiMicroHei"},
      {"Helvetica", "LiberationSans", "Helvetica"},
      {"Times-BoldItalic", "LiberationSerif-BoldItalic", "Times-BoldItalic"},
      {"helvetica bold", "LiberationSans-Bold", "Helvetica-Bold"},  // as all readers know it
      {"symbol", "PlainSymbols", "Symbol"},
      {"Courier New,Bold", "LiberationMono-Bold", "Courier New,Bold"},
      {"TimesNewRomanPS-ItalicMT", "LiberationSerif-Italic", "TimesNewRomanPS-ItalicMT"},
      {"ZapfDingbats", "PlainDingbats", "ZapfDingbats"},
      {"Arial Unheard Of", "none", ""},  // nothing else is good enough
      {"Timesheet", "none", ""},
      {"", "none", ""},
      {"-, -", "none", ""},
  };
  for (auto const& one : kCases) {
    Ref<SystemFont> const font = SystemFont::Find(one.name);
    EXPECT_EQ(one.font, FileOf(font)) << one.name;
    EXPECT_EQ(one.nameThen, font ? font->Name() : "");
    EXPECT_EQ(font, SystemFont::Find(one.name));
  }
  EXPECT_TRUE(SystemFont::Find("Helvetica", true)->IsVertical());
  EXPECT_FALSE(SystemFont::Find("Helvetica")->IsVertical());
}

TEST(SystemFonts, AreListedOnceByName) {
  std::vector<std::string> names;
  SystemFont::ForEach([&](Ref<SystemFont> const& font) {
    names.push_back(font->Name());
    return true;
  });
  EXPECT_GE(names.size(), 15u);
  EXPECT_TRUE(std::is_sorted(names.begin(), names.end()));
  EXPECT_EQ(names.end(), std::adjacent_find(names.begin(), names.end()));
}

TEST(SystemFonts, AreFoundWhereTheMachineIsToldToLook) {
  std::string const folder = testing::TempDir() + "fonts-" + std::to_string(getpid());
  std::filesystem::create_directories(folder + "/conf.d");
  std::filesystem::create_directories(folder + "/own");
  struct {
    char const *file, *family, *style, *name;
    int weight = 0;
  } const kOwn[] = {
      // Variable fonts have one name for all their styles.
      {"LiberationMono-Italic.ttf", "Changing", "Italic", "Changing"},
      {"LiberationMono-Regular.ttf", "Changing", "Regular", "Changing"},
      {"LiberationMono-Regular.ttf", "Changing", "Light", "Changing", 300},
      {"LiberationMono-Regular.ttf", "Weighed", "Book", "Weighed-Book"},
      {"LiberationMono-Regular.ttf", "Weighed", "Book", "Weighed-Book", 300},
      // The one with fewer characters comes first by its path.
      {"PlainSymbols.ttf", "Twice", "Regular", "Twice"},
      {"LiberationSerif-Regular.ttf", "Twice", "Regular", "Twice"},
      {"LiberationMono-Bold.ttf", "Single", "Bold", "Odd"},
  };
  for (size_t i = 0; i < std::size(kOwn); i++) {
    ChangedFont font(kOwn[i].file);
    font.SetNames(kOwn[i].family, kOwn[i].style, kOwn[i].name);
    if (kOwn[i].weight) font.SetWeight(kOwn[i].weight);
    std::ofstream(folder + "/own/" + std::to_string(i) + ".ttf") << font.bytes;
  }
  std::filesystem::copy(TEST_DATA "/fonts/variable.ttf", folder + "/own");
  std::ofstream(folder + "/fonts.conf") << "<fontconfig><include ignore_missing=\"yes\">conf.d</include><cachedir>"
                                        << folder << "/caches</cachedir></fontconfig>";
  std::ofstream(folder + "/conf.d/10-places.conf")
      << "<fontconfig><dir>" << std::filesystem::absolute(RESOURCES_DIR "/Font").string() << "</dir><dir>" << folder
      << "/own</dir></fontconfig>";
  setenv("FONTCONFIG_PATH", folder.c_str(), 1);
  std::thread([] {
    StartThread({});  // without fonts of its own
    EXPECT_EQ("DejaVuSans", FileOf(SystemFont::Find("DejaVu Sans")));
    EXPECT_EQ("LiberationSans", FileOf(SystemFont::Find("Liberation Sans Regular")));
    EXPECT_EQ("Odd", FileOf(SystemFont::Find("Single Bold")));
    for (char const* const name : {"Changing", "Changing Regular", "Changing Italic"}) {
      Ref<SystemFont> const font = SystemFont::Find(name);
      ASSERT_TRUE(font) << name;
      EXPECT_EQ(std::string_view(name) == "Changing Italic", font->GetInfo().facts.isItalic) << name;
    }
    EXPECT_EQ("Weighed-Book", SystemFont::Find("Weighed Book")->Name());
    EXPECT_EQ(300, SystemFont::Find("Changing Light")->GetInfo().facts.weight);
    for (auto const& [name, width] : {std::pair("Growing", 0.3), std::pair("Growing Bold", 0.5)}) {
      Ref<SystemFont> const font = SystemFont::Find(name);
      ASSERT_TRUE(font) << name;
      FontProgram const& program = font->Program();
      EXPECT_DOUBLE_EQ(width, program.AdvanceOf(program.GlyphOfCharacter('I'))) << name;
    }
    EXPECT_TRUE(SystemFont::Find("Twice")->Program().GlyphOfCharacter('A'));
  }).join();
  unsetenv("FONTCONFIG_PATH");
  std::filesystem::remove_all(folder);
}

TEST(SystemFonts, StandInForOthers) {
  SystemFont::Wanted mono, serif, symbolic, japanese;
  mono.name = "Andale";
  mono.isFixedPitch = mono.isItalic = true;
  serif.name = "Georgia-Bold";
  symbolic.name = "SymbolStd";
  symbolic.isSymbolic = true;
  japanese.name = "KozMinPro-Regular";
  japanese.collection = "Adobe-Japan1";
  EXPECT_EQ("LiberationMono-Italic", FileOf(SystemFont::Substitute(mono)));
  EXPECT_EQ("LiberationSerif-Bold", FileOf(SystemFont::Substitute(serif)));
  EXPECT_EQ("PlainSymbols", FileOf(SystemFont::Substitute(symbolic)));
  EXPECT_EQ("WenQuanYiMicroHei", FileOf(SystemFont::Substitute(japanese)));
  EXPECT_EQ("LiberationSans", FileOf(SystemFont::Substitute({})));
  SystemFont::Wanted sans, heavy;
  sans.name = "CenturyGothic-Bold";  // for all the serifs of other Centuries
  heavy.name = "Bookman-Demi";
  EXPECT_EQ("LiberationSans-Bold", FileOf(SystemFont::Substitute(sans)));
  EXPECT_EQ("LiberationSerif-Bold", FileOf(SystemFont::Substitute(heavy)));

  EXPECT_EQ("LiberationSerif-Bold", FileOf(SystemFont::WithCharacter(U'Ж', serif)));
  EXPECT_EQ("DejaVuSans-Bold", FileOf(SystemFont::WithCharacter(U'😀', serif)));
  EXPECT_TRUE(SystemFont::WithCharacter(U'漢', serif)->Program().GlyphOfCharacter(U'漢'));
  EXPECT_EQ(nullptr, SystemFont::WithCharacter(0x10FFFF, serif).Get());
}

// Text of files that do not embed them.
TEST(SystemFonts, StandardOnesAreDrawnAsTheyLook) {
  EXPECT_EQ("TeXGyreCursor-Bold", FileOf(SystemFont::LookAlike("Courier-Bold")));
  EXPECT_EQ(nullptr, SystemFont::LookAlike("Arial").Get());
  Ref<Font> const font =
      Font::Of(NewFromText("<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences"
                           "[65/one/afii10017]>>>>"));
  auto const programOf = [&](uint32_t code) {
    return font->ProgramOf(font->GlyphOf({code, code, 1}))->GetFacts().postScriptName;
  };
  EXPECT_EQ("TeXGyreHeros-Regular", programOf('A'));
  EXPECT_EQ("LiberationSans", programOf('B'));  // which has Cyrillic letters
  EXPECT_FLOAT_EQ(0.556F, static_cast<float>(font->WidthOf({'A', 'A', 1})));
}

}  // namespace
