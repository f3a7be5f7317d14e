#include "engine/fonts/font_dictionary.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <set>
#include <unordered_set>

#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/document/containers.h"
#include "engine/fonts/character_map.h"
#include "engine/fonts/cmap.h"
#include "engine/fonts/encodings.h"
#include "engine/objects/arrays.h"
#include "engine/writing/spelling.h"

namespace {

std::string Thousandths(double ems) { return std::to_string(std::lround(ems * 1000)); }

std::string Hex(std::string_view bytes) {
  std::string text;
  SpellString(bytes, true, text);
  return text;
}

std::string Bytes(uint32_t value, int size) {
  std::string bytes;
  while (size-- > 0) bytes += static_cast<char>(value >> 8 * size);
  return bytes;
}

QorObj NewPackedStream(QorDoc store, std::string_view data, std::string_view entries = {}) {
  QorObj const dictionary = NewFromText("<<" + std::string(entries) + ">>");
  QorObj const stream = NewFlateStream(store, data, dictionary);
  Destroy(dictionary);
  return stream;
}

}  // namespace

QorObj NewObject(QorDoc store, std::string_view text) {
  QorObj const loose = NewFromText(text);
  QorObj const object = Copy(loose, store, Indirect::Yes);
  Destroy(loose);
  return object;
}

QorObj NewDescriptor(QorDoc store, std::string_view name, FontProgram::Facts const& facts, FontFlags kind) {
  if (facts.isFixedPitch) kind |= FontFlags::FixedPitch;
  if (facts.isSerif) kind |= FontFlags::Serif;
  if (facts.isItalic) kind |= FontFlags::Italic;
  std::string text = "<</Type/FontDescriptor/FontName";
  SpellName(name, text);
  text += "/Flags " + std::to_string(static_cast<uint32_t>(kind)) + "/FontBBox[";
  for (double const side : {facts.box.left, facts.box.bottom, facts.box.right, facts.box.top}) {
    text += Thousandths(side) + ' ';
  }
  // TrueType fonts do not tell; this fits most of them.
  double const stem = facts.stemV > 0 ? facts.stemV : (50 + std::pow(facts.weight / 65.0, 2)) / 1000;
  struct {
    char const* key;
    double value;
  } const kMeasures[] = {
      {"Ascent", facts.ascent},
      {"Descent", facts.descent},
      {"CapHeight", facts.capHeight},
      {"XHeight", facts.xHeight},
      {"StemV", stem},
      {"StemH", facts.stemH},
      {"Leading", facts.leading},
      {"MaxWidth", facts.maxWidth},
      {"AvgWidth", facts.averageWidth},
  };
  text += "]/ItalicAngle " + std::to_string(std::lround(facts.italicAngle));
  for (auto const& measure : kMeasures) {
    if (measure.value) text += std::string("/") + measure.key + ' ' + Thousandths(measure.value);
  }
  return NewObject(store, text + ">>");
}

NewProgram NewProgramStream(QorDoc store, EmbeddedProgram const& program) {
  static constexpr char const* kSubtypes[] = {"", "/Subtype/Type1C", "/Subtype/CIDFontType0C"};
  bool const isTrueType = program.kind == EmbeddedProgram::Kind::TrueType;
  std::string entries = kSubtypes[static_cast<int>(program.kind)];
  if (isTrueType) entries = "/Length1 " + std::to_string(program.bytes.size());
  return {isTrueType ? Names::FontFile2 : Names::FontFile3, NewPackedStream(store, program.bytes, entries)};
}

void AttachProgram(FontObjects const& objects, NewProgram const& program, std::string const& name) {
  PutEntry(objects.descriptor, program.key, program.stream);
  QorObj const atom = NewName({}, name);
  PutEntry(objects.descriptor, Names::FontName, atom);
  PutEntry(objects.holder, Names::BaseFont, atom);
  PutEntry(objects.font, Names::BaseFont, atom);
}

std::string SpellCidWidths(std::vector<CodeWidth> const& widths) {
  std::string text = "[";
  for (size_t i = 0; i < widths.size(); i++) {
    bool const follows = i && widths[i - 1].cid + 1 == widths[i].cid;
    if (!follows) text += (i ? "]" : "") + std::to_string(widths[i].cid) + '[';
    text += std::to_string(widths[i].width) + ' ';
  }
  return text + (widths.empty() ? "]" : "]]");
}

QorObj NewDifferences(std::vector<CodeName> const& names) {
  QorObj const differences = NewArray({});
  for (size_t i = 0; i < names.size(); i++) {
    bool const follows = i && names[i - 1].code + 1 == names[i].code;
    if (!follows) Append(differences, NewInteger({}, static_cast<int32_t>(names[i].code)));
    Append(differences, names[i].name);
  }
  return differences;
}

namespace {

// By the letters that fonts of East Asia start with.
std::string_view MapOfName(std::string_view name) {
  constexpr struct {
    std::string_view start, map;
  } kNames[] = {
      {"\xCB\xCE\xCC\xE5", "GBK-EUC-H"},    // 宋体
      {"\xD0\xC2\xCB\xCE", "GBK-EUC-H"},    // 新宋
      {"\xB7\xC2\xCB\xCE", "GBK-EUC-H"},    // 仿宋
      {"\xBA\xDA\xCC\xE5", "GBK-EUC-H"},    // 黑体
      {"\xBF\xAC\xCC\xE5", "GBK-EUC-H"},    // 楷体
      {"\xC1\xA5\xCA\xE9", "GBK-EUC-H"},    // 隶书
      {"\xD3\xD7\xD4\xB2", "GBK-EUC-H"},    // 幼圆
      {"\xCE\xA2\xC8\xED", "GBK-EUC-H"},    // 微软
      {"\xBB\xAA\xCE\xC4", "GBK-EUC-H"},    // 华文
      {"\xB7\xBD\xD5\xFD", "GBK-EUC-H"},    // 方正
      {"\xB7\x73\xB2\xD3", "ETen-B5-H"},    // 新細
      {"\xB2\xD3\xA9\xFA", "ETen-B5-H"},    // 細明
      {"\xBC\xD0\xB7\xA2", "ETen-B5-H"},    // 標楷
      {"\x82\x6C\x82\x72", "90ms-RKSJ-H"},  // ＭＳ
      {"\x83\x81\x83\x43", "90ms-RKSJ-H"},  // メイ
      {"\xB9\xD9\xC5\xC1", "KSCms-UHC-H"},  // 바탕
      {"\xB5\xB8\xBF\xF2", "KSCms-UHC-H"},  // 돋움
      {"\xB1\xBC\xB8\xB2", "KSCms-UHC-H"},  // 굴림
      {"\xB1\xC3\xBC\xAD", "KSCms-UHC-H"},  // 궁서
      {"\xB8\xBC\xC0\xBA", "KSCms-UHC-H"},  // 맑은
  };
  auto const isStart = [name](auto const& one) { return name.substr(0, one.start.size()) == one.start; };
  auto const found = std::find_if(std::begin(kNames), std::end(kNames), isStart);
  return found == std::end(kNames) ? std::string_view() : found->map;
}

}  // namespace

std::string FontNameToUtf8(std::string_view name) {
  Ref<CMap> const map = CMap::Named(MapOfName(name));
  CharacterMap::Shared const characters = map ? CharacterMap::Named("Adobe-" + map->Ordering() + "-UCS2") : nullptr;
  if (!characters) return Utf16ToUtf8(Utf8ToUtf16(name));
  std::u16string text;
  while (!name.empty()) text += characters->TextOf(map->Next(name).cid);
  return Utf16ToUtf8(text);
}

std::string_view MapOfSimpleFont(QorObj dictionary) {
  std::string_view const map = MapOfName(AtomText(GetName(GetEntry(dictionary, Names::BaseFont))));
  if (map.empty() || GetName(GetEntry(dictionary, Names::Subtype)) != Names::TrueType) return {};
  QorObj const descriptor = GetEntry(dictionary, Names::FontDescriptor);
  bool const saysMore = HasEntry(dictionary, Names::ToUnicode) || HasEntry(dictionary, Names::DescendantFonts) ||
                        HasEntry(GetEntry(dictionary, Names::Encoding), Names::Differences) ||
                        HasEntry(descriptor, Names::FontFile) || HasEntry(descriptor, Names::FontFile2) ||
                        HasEntry(descriptor, Names::FontFile3);
  return saysMore ? std::string_view() : map;
}

QorObj OwnDescendant(QorObj dictionary) {
  QorDoc const store = GetStore(dictionary);
  QorObj const old = GetEntry(dictionary, Names::DescendantFonts);
  QorObj own = Copy(IsArray(old) ? GetItem(old, 0) : old, store, Indirect::Yes);
  if (Ref<CMap> const map = CMap::Named(MapOfSimpleFont(dictionary))) {
    Ref<Font> const font = Font::Of(dictionary);
    std::vector<CodeWidth> widths;
    for (char letter = ' '; letter <= '~'; letter++) {
      std::string_view one(&letter, 1);
      FontCode const code = map->Next(one);
      widths.push_back({code.cid, static_cast<int>(std::lround(font->WidthOf(code) * 1000))});
    }
    own = NewObject(store, "<</Type/Font/Subtype/CIDFontType2/CIDSystemInfo<</Registry(Adobe)/Ordering(" +
                               map->Ordering() + ")/Supplement 0>>/W" + SpellCidWidths(widths) + ">>");
    for (Atom const key : {Names::BaseFont, Names::FontDescriptor}) PutEntry(own, key, GetEntry(dictionary, key));
    for (Atom const key : {Names::FontDescriptor, Names::Widths, Names::FirstChar, Names::LastChar}) {
      RemoveEntry(dictionary, key);
    }
    PutEntry(dictionary, Names::Subtype, NewName({}, Names::Type0));
    PutEntry(dictionary, Names::Encoding, NewName({}, map->Name()));
  }
  PutEntry(dictionary, Names::DescendantFonts, NewArray({}, Indirect::No, {own}));
  return own;
}

namespace {

struct CodeMapping {
  FontCode code;
  std::string target;  // as it is spelled
};

// Some readers want to find the numbers of glyphs in them, too.
std::vector<std::string> CodeSpacesOf(std::vector<CodeMapping> const& mappings) {
  auto const isAsLong = [&](CodeMapping const& one) { return one.code.size == mappings[0].code.size; };
  if (!mappings.empty() && std::all_of(mappings.begin(), mappings.end(), isAsLong)) {
    size_t const size = mappings[0].code.size;
    return {Hex(std::string(size, '\0')) + Hex(std::string(size, '\xFF'))};
  }
  std::set<std::string> spaces;  // by their first bytes, which tell how many follow
  for (auto const& [code, target] : mappings) {
    std::string const bytes = Bytes(code.value, static_cast<int>(code.size)), start = bytes.substr(0, bytes.size() - 1);
    spaces.insert(start.empty() ? Hex(bytes) + Hex(bytes) : Hex(start + '\0') + Hex(start + '\xFF'));
  }
  return {spaces.begin(), spaces.end()};
}

// `kind` is "bfchar" or "cidchar".
std::string SpellCMap(std::string_view entries, std::vector<CodeMapping> const& mappings, std::string const& kind) {
  constexpr size_t kMostLines = 100;
  std::string map = "/CIDInit/ProcSet findresource begin\n12 dict begin\nbegincmap\n" + std::string(entries);
  auto const list = [&](std::string const& name, size_t count, auto const& line) {
    for (size_t i = 0; i < count; i++) {
      if (i % kMostLines == 0) map += std::to_string(std::min(kMostLines, count - i)) + " begin" + name + '\n';
      map += line(i) + '\n';
      if (i % kMostLines == kMostLines - 1 || i + 1 == count) map += "end" + name + '\n';
    }
  };
  std::vector<std::string> const codeSpaces = CodeSpacesOf(mappings);
  list("codespacerange", codeSpaces.size(), [&](size_t i) { return codeSpaces[i]; });
  list(kind, mappings.size(),
       [&](size_t i) { return Hex(Bytes(mappings[i].code.value, mappings[i].code.size)) + mappings[i].target; });
  return map + "endcmap\nCMapName currentdict/CMap defineresource pop\nend\nend\n";
}

}  // namespace

SearchedText::SearchedText(QorObj font)
    : font_(Font::Of(font)), said_(ReadCharacterMap(GetEntry(font, Names::ToUnicode))) {}

std::u16string_view SearchedText::Of(FontCode code) const {
  std::u16string_view const text = font_->TextOf(code);
  return said_ && !said_->TextOf(code.value).empty() ? text : LettersOf(text);
}

CodeText SearchedText::ForMap(FontCode code, FontCode now) const {
  std::u16string_view const text = Of(code), forOthers = font_->TextForOthers(code);
  return forOthers == font_->TextOf(code) ? CodeText{now, text} : CodeText{now, forOthers, text};
}

QorObj NewToUnicode(QorDoc store, std::vector<CodeText> const& texts) {
  std::unordered_set<char16_t> letters;
  for (CodeText const& one : texts) {
    std::u16string_view const text = one.ofGlyph.empty() ? one.text : one.ofGlyph;
    letters.insert(text.begin(), text.end());
  }
  std::vector<CodeMapping> mappings;
  std::string ofGlyphs;
  for (CodeText const& one : texts) {
    bool const isShown = std::all_of(one.text.begin(), one.text.end(),
                                     [&](char16_t letter) { return letters.count(letter) > 0 || IsInvisible(letter); });
    mappings.push_back({one.code, Hex(Utf16ToBytes(isShown ? one.text : one.ofGlyph))});
    if (one.ofGlyph.empty()) continue;
    ofGlyphs += Hex(Bytes(one.code.value, one.code.size)) + Hex(Utf16ToBytes(one.ofGlyph)) + '\n';
  }
  std::string entries =
      "/CIDSystemInfo<</Registry(Adobe)/Ordering(UCS)/Supplement 0>>def\n"
      "/CMapName/Adobe-Identity-UCS def\n/CMapType 2 def\n";
  if (!ofGlyphs.empty()) entries += std::string(kGlyphTexts) + "[\n" + ofGlyphs + "]def\n";
  return NewPackedStream(store, SpellCMap(entries, mappings, "bfchar"));
}

QorObj NewCMap(QorDoc store, std::vector<FontCode> const& codes, QorObj collection, bool isVertical) {
  std::vector<CodeMapping> mappings;
  std::string all;  // its name tells it from others
  for (FontCode const code : codes) {
    mappings.push_back({code, ' ' + std::to_string(code.cid)});
    all += Bytes(code.value, static_cast<int>(code.size)) + mappings.back().target;
  }
  std::string const mode = "/WMode " + std::to_string(int{isVertical}), name = "/CMapName/" + SubsetTag(all) + "Shown";
  std::string system = "/CIDSystemInfo<</Registry";
  SpellString(GetString(GetEntry(collection, KeyIn(collection, "Registry"))), true, system);
  system += "/Ordering";
  SpellString(GetString(GetEntry(collection, Names::Ordering)), true, system);
  system += "/Supplement " + std::to_string(GetInteger(GetEntry(collection, KeyIn(collection, "Supplement")))) + ">>";
  return NewPackedStream(
      store, SpellCMap(system + "def\n" + name + " def\n/CMapType 1 def\n" + mode + " def\n", mappings, "cidchar"),
      "/Type/CMap" + name + system + mode);
}

QorObj NewGlyphMap(QorDoc store, std::vector<GlyphOfCid> const& glyphs) {
  std::string map;
  for (GlyphOfCid const& one : glyphs) {
    size_t const place = size_t{one.cid} * 2;
    if (map.size() < place + 2) map.resize(place + 2);
    map[place] = static_cast<char>(one.glyph >> 8);
    map[place + 1] = static_cast<char>(one.glyph);
  }
  return NewPackedStream(store, map);
}

std::string SubsetTag(std::string_view content) {
  uint64_t hash = 0xCBF29CE484222325;  // FNV-1a, which is the same everywhere
  for (char const c : content) hash = (hash ^ static_cast<uint8_t>(c)) * 0x100000001B3;
  std::string tag;
  for (int i = 0; i < 6; i++, hash /= 26) tag += static_cast<char>('A' + hash % 26);
  return tag + '+';
}

bool HasSubsetTag(std::string_view name) {
  constexpr size_t kTag = 6;
  return name.size() > kTag && name[kTag] == '+' &&
         std::all_of(name.begin(), name.begin() + kTag, [](char c) { return c >= 'A' && c <= 'Z'; });
}
