// Fonts made for new text, as other readers find them in saved files.
#include "engine/fonts/made_font.h"

#include "engine/api/kx_extras.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/codecs/codec.h"
#include "engine/content/spelling.h"
#include "engine/document/document.h"
#include "engine/document/pages.h"
#include "engine/fonts/embedded_program.h"
#include "engine/fonts/font_redrawing.h"
#include "engine/objects/object.h"
#include "engine/writing/spelling.h"
#include "tests/engine/fonts/changed_font.h"
#include "tests/engine/save_support.h"

namespace {

// FontsOf reads font and map, while AddPage reads text and takes font for its failure message
// alone. So lines set in fonts that exist already can leave font empty and still be shown.
struct Line {
  char const* font;
  char const* map;  // null: a simple font
  char const* text;
  char const* inFile = nullptr;  // as others read it, from right to left; null: the same
};

// Puts a page with these lines before all others.
void AddPage(CoreDoc doc, std::vector<Line> const& lines, std::vector<Ref<Font>> const& fonts) {
  QorDoc const store = RARuziv::GetObjectStore(doc);
  QorObj const named = NewDictionary({});
  std::string content;
  for (size_t i = 0; i < lines.size(); i++) {
    size_t missing = 0;
    std::optional<std::string> const codes = fonts[i]->Encode(Utf8ToUtf16(lines[i].text), &missing);
    ASSERT_TRUE(codes) << lines[i].font << " lacks character " << missing << " of " << lines[i].text;
    std::string const name = "F" + std::to_string(i);
    // The same codes go to UseFont and into the content, so that what the font is told of and what
    // the page shows agree. The resource name F0, F1 and so on is the link between both, and a
    // later test finds the fonts by it.
    PutEntry(named, MakeAtom(name), UseFont(store, *fonts[i], *codes));
    content += "BT /" + name + " 16 Tf 40 " + std::to_string(750 - 30 * i) + " Td ";
    SpellString(*codes, true, content);
    content += " Tj ET\n";
  }
  ViewReader reader(content);
  FixedRect const box{Fixed::Whole(0), Fixed::Whole(800), Fixed::Whole(600), Fixed::Whole(0)};
  CorePage const page = RARuziv::CreatePage(doc, -1, &box);
  QorObj const dictionary = RARuziv::GetPageObject(page), resources = NewDictionary({});
  PutEntry(dictionary, Names::Contents, NewStream(store, reader, Encoding::AsGiven));
  PutEntry(dictionary, Names::Resources, resources);
  PutEntry(resources, Names::Font, named);
  RARuziv::ReleasePage(page);
}

// Gives one font for each line, at the same index, as AddPage expects. Lines that name the same
// font get a font of their own each, which is why rows of pdffonts can be counted against lines.
std::vector<Ref<Font>> FontsOf(std::vector<Line> const& lines) {
  std::vector<Ref<Font>> fonts;
  for (Line const& line : lines) {
    Ref<SystemFont> const font = SystemFont::Find(line.font);
    fonts.push_back(line.map ? MakeCompositeFont(font, CMap::Named(line.map), Atom::None, FontCreateFlags::EmbedOnSave)
                             : MakeFont(font, FontCreateFlags::EmbedOnSave));
  }
  return fonts;
}

// With -raw the tool keeps the order of the content stream instead of guessing a layout, and it
// ends each page with a form feed, which the expected texts below contain as \f.
std::string TextOf(std::string const& path) { return OutputOfTool("pdftotext -raw '" + path + "' -"); }

TEST(MadeFonts, ShowTheirTextToOtherReaders) {
  std::vector<Line> const lines = {
      {"Helvetica", nullptr, "Añb€ “quoted” – text"},
      {"Symbol", nullptr, "αβγ∑"},
      {"ZapfDingbats", nullptr, "✂✈✔"},
      {"Liberation Serif", "Identity-H", "Latin, Ελληνικά, Кириллица"},
      {"WenQuanYi Micro Hei", "Identity-H", "日本語のテキスト、漢字。"},
      {"WenQuanYi Micro Hei", "90ms-RKSJ-H", "Aテキスト"},
      {"WenQuanYi Micro Hei", "UniGB-UTF16-H", "汉字"},
      {"DejaVu Sans", "Identity-H", "\u05D0\u05D1 😀", "\u05D1\u05D0"},
  };
  Folder const folder;
  ThrowErrors const throws;
  TestDocument const document(RARuziv::CreateDocument());
  AddPage(document, lines, FontsOf(lines));
  std::string const path = folder / "new.pdf";
  Save(document, Target(SaveFlags::Full, path));

  // The order of the redirections matters: standard error goes to the captured output first, then
  // standard output is thrown away. An empty result therefore means that the tool had no warnings
  // or errors to tell. The other way round, both would vanish and the check could not fail.
  EXPECT_EQ("", OutputOfTool("(qpdf --check '" + path + "' 2>&1 >/dev/null)"));
  std::string const text = TextOf(path);
  // Lines are searched for one by one, not compared as a whole. For the Hebrew line only the two
  // letters in reverse are looked for, not the sign behind them.
  for (Line const& line : lines) EXPECT_NE(text.npos, text.find(line.inFile ? line.inFile : line.text)) << text;
  // "name type encoding emb sub uni object": all are subsets with their text.
  EXPECT_EQ(std::to_string(lines.size()) + '\n', OutputOfTool("pdffonts '" + path + "' | grep -c 'yes yes yes'"));
}

TEST(MadeFonts, GrowWithTheTextAfterASave) {
  std::vector<Line> const first = {{"Helvetica", nullptr, "first"}, {"Liberation Serif", "Identity-H", "πρώτα"}};
  std::vector<Line> const second = {{"", nullptr, "QUICK"}, {"", "Identity-H", "Ещё"}};
  Folder const folder;
  ThrowErrors const throws;
  TestDocument const document(RARuziv::CreateDocument());
  // Made once and used for both pages. The second page has to extend these very fonts, so at the
  // end the file still has two of them and not four.
  std::vector<Ref<Font>> const fonts = FontsOf(first);
  std::string const path = folder / "grown.pdf";
  AddPage(document, first, fonts);
  Save(document, Target(SaveFlags::Full, path));
  EXPECT_FALSE(NeedsSave(document));
  AddPage(document, second, fonts);
  EXPECT_TRUE(NeedsSave(document));
  // Copies have all that is shown, too.
  TestDocument const copy(RARuziv::CreateDocument());
  // Takes two pages from page 0 on. This happens before the document is saved again, so the
  // letters of the second page must reach the copy although no file of the document has them yet.
  RARuziv::InsertPages(copy, -1, document, 0, 2, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
  std::string const copyPath = folder / "copy.pdf";
  Save(copy, Target(SaveFlags::Full, copyPath));
  // The page added last stands first, because AddPage puts its page before the others.
  EXPECT_EQ("QUICK\nЕщё\n\ffirst\nπρώτα\n\f", TextOf(copyPath));

  Save(document, Target(SaveFlags::None));  // behind what is there
  EXPECT_EQ("", OutputOfTool("(qpdf --check '" + path + "' 2>&1 >/dev/null)"));
  EXPECT_EQ("QUICK\nЕщё\n\ffirst\nπρώτα\n\f", TextOf(path));
  EXPECT_EQ("2\n", OutputOfTool("pdffonts '" + path + "' | grep -c 'yes yes yes'"));
}

// For whoever changes the text later.
TEST(MadeFonts, HaveMoreThanTheyShowWhereAskedTo) {
  // None of the capitals in "QUICK" occur in "first", and none of the Cyrillic letters in "πρώτα".
  // A font reduced to the text shown cannot encode what is in later, while a whole one can.
  std::vector<Line> const lines = {{"Helvetica", nullptr, "first"}, {"Liberation Serif", "Identity-H", "πρώτα"}};
  std::u16string const later[] = {u"QUICK", u"Ещё"};
  Folder const folder;
  ThrowErrors const throws;
  for (EmbedFlags const flags : {EmbedFlags::None, EmbedFlags::WholeFonts}) {
    TestDocument const document(RARuziv::CreateDocument());
    AddPage(document, lines, FontsOf(lines));
    KXExtras::EmbedAllFonts(document, flags, nullptr);
    std::string const path = folder / "whole.pdf";
    Save(document, Target(SaveFlags::Full, path));
    // Opened again from disk, so that the fonts below are read from what was written and not from
    // the objects that made them.
    TestDocument const saved(OpenOnDisk(path));
    QorObj const fonts = GetEntry(GetEntry(Document::Of(saved.doc).Part<Pages>().At(0), Names::Resources), Names::Font);
    for (int i = 0; i < 2; i++) {
      Ref<Font> const font = Font::Of(GetEntry(fonts, MakeAtom("F" + std::to_string(i))));
      EXPECT_EQ(font->Encode(later[i]).has_value(), flags == EmbedFlags::WholeFonts) << lines[i].font;
    }
  }
}

TEST(MadeFonts, TellWhatTheyLack) {
  ThrowErrors const throws;
  ChangedFont coloured("LiberationMono-Regular.ttf"), forbidden("LiberationMono-Regular.ttf");
  // The glyph of R is looked up in the bytes as they are before the change. Both changes must be
  // done before make is called, as it reads the bytes at that moment.
  coloured.TakeShapes({SystemFont::Read(coloured.bytes)->Program().GlyphOfCharacter('R')});
  forbidden.ForbidEmbedding();
  auto const make = [](ChangedFont const& font) {
    return MakeCompositeFont(SystemFont::Read(font.bytes), CMap::Named("Identity-H"), Atom::None,
                             FontCreateFlags::EmbedOnSave);
  };
  struct {
    Ref<Font> font;
    char const* text;
    // Counts UTF-16 units, not characters. In "😀\n" the sign takes units 0 and 1, so the line end
    // that is missing is at 2. In "A RGB" it is the R without a shape, also at 2.
    int missing;  // -1: nothing
  } const kCases[] = {
      {MakeFont(SystemFont::Find("Helvetica"), FontCreateFlags::None), "a\u00A0b", -1},
      {MakeFont(SystemFont::Find("Helvetica"), FontCreateFlags::None), "aбb", 1},
      {FontsOf({{"Helvetica", "Identity-H", ""}})[0], "aб😀", 2},
      {FontsOf({{"DejaVu Sans", "Identity-H", ""}})[0], "😀\n", 2},
      {make(coloured), "A RGB", 2},
      {make(forbidden), "A", 0},
  };
  for (auto const& one : kCases) {
    // A start value that no case expects, so that an Encode which fails without telling the place
    // is noticed.
    size_t missing = 99;
    bool const isWhole = one.font->Encode(Utf8ToUtf16(one.text), &missing).has_value();
    EXPECT_EQ(one.missing, isWhole ? -1 : static_cast<int>(missing)) << one.text;
  }
  // A glyph without a shape does not touch the right to embed; only the font that forbids it is
  // turned down.
  CheckRights(*make(coloured));
  EXPECT_FAILS(CannotEmbed, CheckRights(*make(forbidden)));
}

// Compares two readings of the same codes: the text they stand for, which must equal the input
// unit by unit, and the characters of those glyphs that have an outline. Marks that set direction
// or joining have to stay in the first and be absent from the second.
TEST(MadeFonts, DrawLettersWithTheirAccentsAndNothingForWhatSetsThem) {
  constexpr char16_t kMarks[] = u"\u200Fa\u2060\u200Eb\u200C";
  struct {
    char const* font;
    // An accent joins its letter where one character exists for both: u and U+0308 are drawn as
    // U+00FC, e with U+0323 and U+0302 as U+1EC7. There is none for x with an acute, so two glyphs
    // stay. The Arabic pair stays apart too, though Unicode has U+0624 for it.
    std::u16string text, drawn;
  } const kCases[] = {
      {"Liberation Sans", kMarks, u"ab"},
      {"Liberation Mono", kMarks, u"ab"},
      {"DejaVu Sans", kMarks, u"ab"},
      {"Liberation Sans", u"\u202A", u""},
      {"Liberation Sans", u"Mu\u0308ller-Vie\u0323\u0302t", u"M\u00FCller-Vi\u1EC7t"},
      {"Liberation Sans", u"x\u0301", u"x\u0301"},
      {"DejaVu Sans", u"\u0648\u0654\u0627", u"\u0648\u0654\u0627"},
  };
  for (auto const& one : kCases) {
    Ref<Font> const font = FontsOf({{one.font, "Identity-H", ""}})[0];
    std::optional<std::string> const codes = font->Encode(one.text);
    ASSERT_TRUE(codes) << one.font;
    std::u16string said, drawn;
    // Next takes the code it returns off the front of rest, which brings the loop to its end.
    for (std::string_view rest = *codes; !rest.empty();) {
      FontCode const code = font->Next(rest);
      said += font->TextOf(code);
      if (font->OutlineOf(font->GlyphOf(code))) drawn += font->Program()->CharacterOfGlyph(font->GlyphOf(code));
    }
    EXPECT_EQ(one.text, said) << one.font;
    EXPECT_EQ(one.drawn, drawn) << one.font;
  }
}

// Whatever other documents of the thread say, even in fonts whose glyphs take all codes.
TEST(MadeFonts, KeepWhatEachDocumentSays) {
  std::vector<DrawnGlyph> glyphs(0xFFFF);
  // Glyph i gets code i, from 0 to 0xFFFE, which leaves next to no two-byte code free for a glyph
  // that is to have a second meaning.
  for (size_t i = 0; i < glyphs.size(); i++) glyphs[i].code = static_cast<uint32_t>(i);
  Ref<SystemFont> const full = SystemFont::Read(EmbedDrawn(std::move(glyphs), IsComposite::Yes).bytes);
  ASSERT_TRUE(full);
  ThrowErrors const throws;
  // The same glyph comes back with another meaning: 7 as a radical and as the ideograph of the
  // same look, 8 as a no-break space and as a space. A meaning remembered from an earlier document
  // would show up in a later one.
  std::pair<uint32_t, char const*> const kTexts[] = {
      {7, "\u2F08"}, {7, "人"}, {8, "\u00A0"}, {8, " "}, {0xFFFD, "last"}, {8, " "}, {0xFFFD, "LAST"},
  };
  std::vector<Ref<Font>> fonts;  // as callers keep them
  for (auto const& [glyph, text] : kTexts) {
    fonts.push_back(MakeCompositeFont(full, CMap::Named("Identity-H"), Atom::None, FontCreateFlags::EmbedOnSave));
    Font const& font = *fonts.back();
    std::u16string const meaning = Utf8ToUtf16(text);
    std::string const bytes = CodeOfGlyph(font, glyph, meaning);
    std::string_view rest = bytes;
    FontCode const code = font.Next(rest);
    TestDocument const document(RARuziv::CreateDocument());
    QorDoc const store = RARuziv::GetObjectStore(document);
    QorObj const dictionary = UseFont(store, font, bytes);
    // Has to come before ToUnicode is read from the dictionary, since no save takes place here
    // that would write the font.
    WritePendingFont(font, store);
    EXPECT_EQ(text, Utf16ToUtf8(ReadCharacterMap(GetEntry(dictionary, Names::ToUnicode))->TextOf(code.value)));
    EXPECT_EQ(glyph, font.GlyphOf(code)) << text;
  }
}

// All kinds of programs that a file can bring, taken apart and put together again.
TEST(EmbeddedPrograms, HaveTheSameGlyphs) {
  TestDocument const document(OpenOnDisk(CORPUS "/font-formats-handwritten.pdf"));
  int count = 0;
  for (QorObj const object : ObjectStore::Find(RARuziv::GetObjectStore(document))->IndirectObjects()) {
    if (GetName(GetEntry(object, Names::Type)) != Names::Font) continue;
    Ref<Font> const font = Font::Of(object);
    if (!font->IsEmbedded() || !font->Program()) continue;
    FontProgram const& program = *font->Program();
    std::vector<GlyphOfCid> byCid;
    std::vector<GlyphOfByte> byCode;
    // CID 0 is left out, as it stands for the missing glyph. The first 50 CIDs with a glyph are
    // enough; the rest of the loop adds nothing.
    for (uint32_t cid = 1; cid < 0x10000; cid++) {
      uint32_t const glyph = program.GlyphOfCid(cid);
      if (glyph && byCid.size() < 50) byCid.push_back({cid, glyph});
    }
    for (size_t i = 0; i < byCid.size(); i++) {
      // Codes run from 32 to at most 81, so they fit a byte. The names are invented, which shows
      // that glyphs are found by their code and not by a known name.
      byCode.push_back({static_cast<uint8_t>(i + 32), byCid[i].glyph, "own" + std::to_string(i), 0});
    }
    auto const wide = FontProgram::Read(EmbedForCids(program, byCid).bytes);
    auto const simple = FontProgram::Read(EmbedForBytes(program, byCode, IsSymbolic::Yes).bytes);
    ASSERT_TRUE(wide && simple) << font->Name();
    for (size_t i = 0; i < byCid.size(); i++) {
      Path const path = program.OutlineOf(byCid[i].glyph);
      uint32_t const code = byCode[i].code;
      // Symbol tables of TrueType fonts keep byte codes from 0xF000 on, so code 32 is looked for
      // at 0xF020. Zero means that the program has no such entry, and then its built-in encoding
      // is asked.
      uint32_t const byTable = simple->GlyphOfTableCode(3, 0, 0xF000 + code);
      uint32_t const glyphs[] = {wide->GlyphOfCid(byCid[i].cid),
                                 byTable ? byTable : simple->GlyphOfBuiltInCode(static_cast<uint8_t>(code))};
      FontProgram const* const programs[] = {wide.get(), simple.get()};
      for (int side = 0; side < 2; side++) {
        EXPECT_NEAR(program.AdvanceOf(byCid[i].glyph), programs[side]->AdvanceOf(glyphs[side]), 0.0005) << font->Name();
        Box const a = Bounds(path), b = Bounds(programs[side]->OutlineOf(glyphs[side]));
        // A glyph without outline, such as a space, must stay so. It has no bounds worth
        // comparing, so the loop goes on to the other program.
        EXPECT_EQ(a.IsEmpty(), b.IsEmpty()) << font->Name() << ' ' << side << ' ' << i;
        if (a.IsEmpty()) continue;
        EXPECT_NEAR(a.left, b.left, 0.001) << font->Name() << ' ' << side << ' ' << i;
        EXPECT_NEAR(a.top, b.top, 0.001) << font->Name() << ' ' << side << ' ' << i;
      }
    }
    count++;
  }
  // Guards against a loop that skips every font and so would pass without having compared
  // anything.
  EXPECT_GE(count, 4);
}

// "hyphen" is the name of the soft hyphen, too, and some readers look for the character of the name alone.
TEST(EmbeddedPrograms, HaveTheCharactersOfNames) {
  FontProgram const& program = SystemFont::Find("DejaVu Sans")->Program();
  // In each case the glyph is taken from the first character but embedded under a name that
  // belongs to the second. Both must lead to it: 0xAD and '-' for "hyphen", 0xA0 and the plain
  // space for "space".
  for (auto const& [own, named, name] : {std::tuple(0xAD, '-', "hyphen"), std::tuple(0xA0, ' ', "space")}) {
    uint32_t const glyph = program.GlyphOfCharacter(own);
    std::vector<GlyphOfByte> const glyphs{{static_cast<uint8_t>(own), glyph, name, static_cast<char32_t>(own)}};
    auto const embedded = FontProgram::Read(EmbedForBytes(program, glyphs, IsSymbolic::No).bytes);
    // Needed beside the comparison below, which would also hold if both characters were missing
    // and gave 0.
    EXPECT_TRUE(embedded->GlyphOfTableCode(3, 1, own)) << name;
    EXPECT_EQ(embedded->GlyphOfTableCode(3, 1, own), embedded->GlyphOfTableCode(3, 1, named)) << name;
  }
}

// Text of a document that names installed fonts stays as and where it is when they are embedded.
TEST(EmbeddedPrograms, TakeThePlaceOfNames) {
  std::vector<std::string> names;
  SystemFont::ForEach([&](Ref<SystemFont> const& font) {
    // Symbolic fonts are left out because the loop below gives these names a Latin encoding.
    // Returning false ends the walk at 30 names, so with the three added later there are at most
    // 33, and the last line stands at 870 - 25 * 32 = 70, still on the page.
    if (!font->GetInfo().facts.isSymbolic && font->GetInfo().facts.mayBeEmbedded) names.push_back(font->Name());
    return names.size() < 30;
  });
  names.insert(names.end(), {"Helvetica", "Symbol", "ZapfDingbats"});
  std::string fonts, content;
  // Object n is at index n - 1. The two empty strings hold the places of the content and the font
  // dictionary, which are known only after the loop; without them the fonts would not start at
  // object 6.
  std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>",
                                      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 600 900]>>",
                                      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources 5 0 R>>", "", ""};
  // The encoding tells the other letters.
  std::string const partialMap = "/ToUnicode " + std::to_string(objects.size() + names.size() + 1) + " 0 R";
  for (size_t i = 0; i < names.size(); i++) {
    fonts += "/F" + std::to_string(i) + ' ' + std::to_string(objects.size() + 1) + " 0 R";
    // Octal 344 is 0xE4 or 228, the ä both in WinAnsiEncoding and in the Differences below, so the
    // text is the same whichever encoding a font gets.
    content += "BT/F" + std::to_string(i) + " 12 Tf 40 " + std::to_string(870 - 25 * i) + " Td(Text \\344 1.)Tj ET\n";
    bool const isSymbolic = names[i] == "Symbol" || names[i] == "ZapfDingbats";
    std::string font = "<</Type/Font/Subtype/TrueType/BaseFont";
    SpellName(names[i], font);
    objects.push_back(font + (isSymbolic ? ">>"
                              : i % 2    ? "/Encoding/WinAnsiEncoding>>"
                                         : "/Encoding<</Differences[228/adieresis]>>" + partialMap + ">>"));
  }
  objects.push_back(Stream("1 beginbfchar <54> <0054> endbfchar"));
  objects[3] = "<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "endstream";
  objects[4] = "<</Font<<" + fonts + ">>>>";

  Folder const folder;
  std::string const before = folder / "before.pdf", after = folder / "after.pdf";
  WriteFile(before, MakePdf(objects));
  ThrowErrors const throws;
  TestDocument const document(OpenOnDisk(before));
  auto const widths = [&] {
    std::vector<double> result;
    for (size_t i = 0; i < names.size(); i++) {
      Ref<Font> const font = Font::Of(document.Object(static_cast<int32_t>(i + 6)));
      for (char const c : std::string("Text \xE4 1.")) {
        // The cast to an unsigned byte keeps 0xE4 at 228 where char is signed; otherwise it would
        // be negative.
        result.push_back(font->WidthOf({static_cast<uint8_t>(c), static_cast<uint8_t>(c), 1}));
      }
    }
    return result;
  };
  std::vector<double> const old = widths();
  KXExtras::EmbedAllFonts(document, EmbedFlags::None, nullptr);
  // Compared exactly, without tolerance: a width that changes at all would move the text behind
  // it.
  EXPECT_EQ(old, widths());
  Save(document, Target(SaveFlags::Full, after));
  EXPECT_EQ("", OutputOfTool("(qpdf --check '" + after + "' 2>&1 >/dev/null)"));
  EXPECT_EQ(std::to_string(names.size()) + '\n', OutputOfTool("pdffonts '" + after + "' | grep -c 'yes yes yes'"));
  std::string text = TextOf(before);
  std::string const listed = "\uF8EA";  // what the other reader makes of the name of a sign
  // Symbol has a trade mark sign at code 228. It is the one difference allowed between the texts;
  // if it were not found, replace would throw.
  text.replace(text.find(listed), listed.size(), "™");
  EXPECT_EQ(text, TextOf(after));
}

TEST(EmbeddedPrograms, TellWhichCharactersTheyLack) {
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>",
               "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>",
               "<</Length 30>>stream\nBT/F 12 Tf 9 9 Td(A \\001)Tj ET  \nendstream",
               "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[1/uni0E01]>>>>"}));
  std::vector<std::string> reports;
  CoreEmbedFontsRecord record;
  record.reportData = &reports;
  // The record holds plain function pointers, so the lambda cannot capture and gets the list
  // through data. Reports of other kinds are passed over.
  record.report = [](ReportKind, EngineError code, CoreTextHandle, CoreTextHandle detail, CoreMap, void* data) {
    if (code != EngineError::CharacterMissing) return;
    static_cast<std::vector<std::string>*>(data)->push_back(Utf16ToUtf8(TextOf(detail)));
  };
  KXExtras::EmbedAllFonts(document, EmbedFlags::None, &record);
  EXPECT_EQ(reports, std::vector<std::string>{"Helvetica lacks ก"});
  // A missing character is reported but does not keep the font from being embedded with the rest.
  EXPECT_TRUE(Font::Of(document.Object(5))->IsEmbedded());

  int32_t reached = 0;
  CoreProgressRecord progress;
  progress.setValue = [](int32_t value, void* data) { *static_cast<int32_t*>(data) = value; };
  record.monitor = &progress;
  record.monitorData = &reached;
  KXExtras::EmbedAllFonts(document, EmbedFlags::None, &record);
  EXPECT_EQ(reached, 1) << "of one page, though nothing is left to do";
}

TEST(EmbeddedPrograms, AreGivenUpWithinAPage) {
  // About 20 million bytes for one page, so that the work on it is long enough for cancel to be
  // asked in its midst.
  std::string content = "BT/F 12 Tf ";
  while (content.size() < 20'000'000) content += "(A)Tj ";
  TestDocument const document(
      MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>",
               "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>",
               "<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream",
               "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"}));
  ThrowErrors const throws;
  int left = 2;  // before and behind the page
  CoreEmbedFontsRecord record;
  record.cancelData = &left;
  // Says no twice, as left goes from 2 to 1 and 0, and yes the third time, at -1. Were it asked
  // only before and behind the page, the call would finish and the expected error would not come.
  record.cancel = [](void* data) { return Bool16(--*static_cast<int*>(data) < 0); };
  EXPECT_FAILS(Cancelled, KXExtras::EmbedAllFonts(document, EmbedFlags::None, &record));
  EXPECT_FALSE(Font::Of(document.Object(5))->IsEmbedded());
}

// As fonts for horizontal and for vertical text do.
TEST(EmbeddedPrograms, ServeFontsThatShareADescendant) {
  // One letter is shown by the horizontal font and another by the vertical one, both through
  // object 7. If the descendant were reduced for one font alone, the letter of the other would
  // lose its outline.
  std::string const content = "BT/H 12 Tf 40 90 Td<82A0>Tj/V 12 Tf<82A2>Tj ET";  // あ, い
  std::string const font = "<</Type/Font/Subtype/Type0/BaseFont/WenQuanYiMicroHei/DescendantFonts[7 0 R]/Encoding";
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>",
       "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</H 5 0 R/V 6 0 R>>>>>>",
       "<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream", font + "/90ms-RKSJ-H>>",
       font + "/90ms-RKSJ-V>>",
       "<</Type/Font/Subtype/CIDFontType2/BaseFont/WenQuanYiMicroHei/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)"
       "/Supplement 2>>/FontDescriptor<</Type/FontDescriptor/FontName/WenQuanYiMicroHei/Flags 4>>>>"}));
  KXExtras::EmbedAllFonts(document, EmbedFlags::None, nullptr);
  for (auto const& [object, code] : {std::pair(5, "\x82\xA0"), std::pair(6, "\x82\xA2")}) {
    Ref<Font> const embedded = Font::Of(document.Object(object));
    std::string_view string = code;
    EXPECT_TRUE(embedded->IsEmbedded());
    EXPECT_TRUE(embedded->OutlineOf(embedded->GlyphOf(embedded->Next(string)))) << object;
  }
}

// Object 2 is the composite font, 3 its descendant, 4 the descriptor, 5 the font file and 6 a
// character map that is used only if entries refer to it. Both mappings are identities, so code,
// CID and glyph index are the same number. There are no pages, as the tests work on the font
// objects directly.
std::string WithComposite(std::string const& entries) {
  return MakePdf({"<</Type/Catalog>>",
                  "<</Type/Font/Subtype/Type0/BaseFont/L/Encoding/Identity-H/DescendantFonts[3 0 R]" + entries + ">>",
                  "<</Type/Font/Subtype/CIDFontType2/BaseFont/L/CIDToGIDMap/Identity/FontDescriptor 4 0 R"
                  "/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>",
                  "<</Type/FontDescriptor/FontName/L/Flags 4/FontFile2 5 0 R>>",
                  Stream(BytesOnDisk(RESOURCES_DIR "/Font/LiberationSerif-Regular.ttf")),
                  Stream("begincmap 1 beginbfchar<0004><0041>endbfchar endcmap")});
}

// Judges of archives count whatever the map of a font tells.
TEST(ReducedFonts, ListAllThatTheirMapTells) {
  TestDocument const document(WithComposite(""));
  ReduceFont(document.Object(2), {{4, 4, 2}, {6, 6, 2}});
  QorObj const descendant = GetItem(GetEntry(document.Object(2), Names::DescendantFonts), 0);
  QorObj const descriptor = GetEntry(descendant, Names::FontDescriptor);
  // CIDSet has one bit for each CID, the highest bit first. 0xFE is 11111110, that is CIDs 0 to 6,
  // although just 4 and 6 were handed to ReduceFont.
  EXPECT_EQ("\xFE", ReadAll(*OpenStream(GetEntry(descriptor, Names::CIDSet), StreamMode::Decoded)));
}

// Other readers order letters by where they begin, so that the smallest difference moves some.
TEST(ReducedFonts, KeepTheDigitsOfTheirWidths) {
  TestDocument const document(WithComposite(""));
  QorObj const descendant = document.Object(3);
  // Must be set before the font is reduced. 600.09766 is what 1229 of 2048 units come to in
  // thousandths, rounded to five places; fewer digits would shift the letters behind it.
  PutEntry(descendant, Names::W, NewFromText("[4[556]5[333]6[600.09766]7[277.83203]]"));
  ReduceFont(document.Object(2), {{4, 4, 2}, {6, 6, 2}, {7, 7, 2}});
  // Fetched again through the composite font, so that the widths checked are those of the
  // descendant it names after the reduction. CID 5 was not asked for, and its width of 333 is
  // gone.
  QorObj const widths = GetEntry(GetItem(GetEntry(document.Object(2), Names::DescendantFonts), 0), Names::W);
  EXPECT_EQ(SpellObject(widths).text, "[4[556]6[600.09766]7[277.83203]]");
}

// The first glyph, which some programs write for their bullets. It gets another CID, by which other readers guess.
TEST(ReducedFonts, TellThatTheSignForWhatIsMissingIsNoText) {
  TestDocument const document(WithComposite("/ToUnicode 6 0 R"));
  // The map handed in tells of code 4 alone, so whatever the result says about glyph 0 has to be
  // added by ReduceFont.
  ReduceFont(document.Object(2), {{0, 0, 2}});
  QorObj const texts = GetEntry(document.Object(2), Names::ToUnicode);
  // Stops here if the reduced font has no map stream, since the next line would have nothing to
  // read.
  ASSERT_EQ(TypeOf(texts), ObjectType::Stream);
  EXPECT_NE(ReadAll(*OpenStream(texts, StreamMode::Decoded)).find("<0000>"), std::string::npos);
}

}  // namespace
