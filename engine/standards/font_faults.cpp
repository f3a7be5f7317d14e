#include "engine/standards/font_faults.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/fonts/cmap.h"
#include "engine/fonts/encodings.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/fonts/font_program.h"
#include "engine/fonts/font_tables.h"
#include "engine/fonts/type1_subset.h"
#include "engine/objects/damage.h"
#include "engine/standards/conforming.h"
#include "engine/syntax/characters.h"

namespace {

using Format = FontProgram::Format;

// Numbers of a program, high bytes first; 0 behind its end.
size_t NumberAt(std::string_view program, size_t at, size_t size) {
  size_t value = 0;
  for (size_t i = at; i < at + size; i++) {
    value = value << 8 | (i < program.size() ? static_cast<uint8_t>(program[i]) : 0);
  }
  return value;
}

// The platforms and encodings of the tables of codes that a TrueType program has itself: libraries make up more.
std::set<std::pair<size_t, size_t>> CodeTablesOf(std::string_view program) {
  std::set<std::pair<size_t, size_t>> found;
  std::string_view const table = TableIn(program, "cmap");
  for (size_t i = 0, count = NumberAt(table, 2, 2); i < count; i++) {
    found.emplace(NumberAt(table, 4 + i * 8, 2), NumberAt(table, 6 + i * 8, 2));
  }
  return found;
}

// Whether each glyph of a TrueType program lies behind the one before it, and all within their table.
bool HasGlyphsInOrder(std::string_view program) {
  std::string_view const places = TableIn(program, "loca");
  size_t const size = NumberAt(TableIn(program, "head"), 50, 2) ? 4 : 2, end = TableIn(program, "glyf").size();
  size_t last = 0;
  for (size_t at = 0; at + size <= places.size(); at += size) {
    size_t const place = NumberAt(places, at, size) * (size == 2 ? 2 : 1);
    if (place < last || place > end) return false;
    last = place;
  }
  return true;
}

// ---- CFF programs ---------------------------------------------------------------------------------------------------

struct CffIndex {
  std::vector<std::string_view> items;
  size_t end;
};
CffIndex ReadIndex(std::string_view program, size_t at) {
  size_t const count = NumberAt(program, at, 2), size = NumberAt(program, at + 2, 1);
  if (!count) return {{}, at + 2};
  size_t const data = at + 2 + (count + 1) * size;  // places in it count from 1
  CffIndex index{{}, data + NumberAt(program, at + 3 + count * size, size)};
  for (size_t i = 0; i < count && at + i < program.size(); i++) {
    size_t const begin = data + NumberAt(program, at + 3 + i * size, size),
                 end = data + NumberAt(program, at + 3 + (i + 1) * size, size);
    index.items.push_back(program.substr(std::min(begin, program.size()), end > begin ? end - begin : 0));
  }
  return index;
}

// The entries of a dictionary: numbers, each time before their operator.
struct CffEntries {
  static constexpr size_t kTwoBytes = 12 << 8;  // operators that begin with 12

  std::map<size_t, std::vector<size_t>> numbers;  // by operator; those that are not whole count as 0
  bool hasEmpty = false;                          // numbers without digits, at which some readers give up

  explicit CffEntries(std::string_view text) {
    std::vector<size_t> waiting;
    for (size_t i = 0; i < text.size();) {
      size_t const byte = NumberAt(text, i++, 1);
      if (byte <= 21) {
        numbers[byte == 12 ? kTwoBytes | NumberAt(text, i++, 1) : byte] = std::exchange(waiting, {});
      } else if (byte == 28 || byte == 29) {
        size_t const size = byte == 28 ? 2 : 4;
        waiting.push_back(NumberAt(text, i, size));
        i += size;
      } else if (byte == 30) {
        hasEmpty = hasEmpty || NumberAt(text, i, 1) >> 4 == 0xF;
        for (size_t digits = 0; i < text.size() && (digits & 0xF) != 0xF && digits >> 4 != 0xF;) {
          digits = NumberAt(text, i++, 1);
        }
        waiting.push_back(0);
      } else if (byte >= 247 && byte <= 254) {
        waiting.push_back((byte - 247) * 256 + NumberAt(text, i++, 1) + 108);
      } else if (byte >= 32) {
        waiting.push_back(byte - 139);
      }
    }
  }

  // Empty for a program that has no dictionary.
  static CffEntries Top(std::string_view program) {
    CffIndex const names = ReadIndex(program, NumberAt(program, 2, 1));
    CffIndex const tops = ReadIndex(program, names.end);
    return CffEntries(tops.items.empty() ? std::string_view() : tops.items[0]);
  }

  std::vector<size_t> Of(size_t wanted) const {
    auto const found = numbers.find(wanted);
    return found == numbers.end() ? std::vector<size_t>() : found->second;
  }
};

// Whether the parts of a CID-keyed program have scales of their own, which some readers overlook.
bool HasScaledParts(std::string_view program) {
  constexpr size_t kParts = CffEntries::kTwoBytes | 36, kScale = CffEntries::kTwoBytes | 7;
  std::vector<size_t> const parts = CffEntries::Top(program).Of(kParts);
  if (parts.empty()) return false;
  std::vector<std::string_view> const items = ReadIndex(program, parts.back()).items;
  return std::any_of(items.begin(), items.end(),
                     [](std::string_view one) { return !CffEntries(one).Of(kScale).empty(); });
}

// In what it says of all letters, or of how they are drawn on coarse screens.
bool HasEmptyNumbers(std::string_view program) {
  constexpr size_t kPrivate = 18;
  CffEntries const top = CffEntries::Top(program);
  std::vector<size_t> const place = top.Of(kPrivate);  // size and start
  if (top.hasEmpty || place.size() != 2 || place[1] > program.size()) return top.hasEmpty;
  return CffEntries(program.substr(place[1], place[0])).hasEmpty;
}

// Whether a TrueType or OpenType program ends before what its directory says.
bool IsCut(std::string_view program) {
  size_t const kind = NumberAt(program, 0, 4), kOpenType = 0x4F54544F, kTrueType = 0x00010000,
               kMacTrueType = 0x74727565;
  if (kind != kOpenType && kind != kTrueType && kind != kMacTrueType) return false;
  for (size_t table = 12, end = 12 + 16 * NumberAt(program, 4, 2); table < end; table += 16) {
    if (NumberAt(program, table + 8, 4) + NumberAt(program, table + 12, 4) > program.size()) return true;
  }
  return false;
}

bool IsNameOfSubset(QorObj owner, Atom key) { return HasSubsetTag(AtomText(GetName(GetEntry(owner, key)))); }

struct Fault {
  std::string text;
};

class Judge {
 public:
  Judge(QorObj dictionary, Standard standard)
      : dictionary_(dictionary), font_(Font::Of(dictionary)), standard_(standard) {}

  void Look(std::vector<FontCode> const& codes) {
    bool const isComposite = font_->Type() == FontKind::Composite;
    holder_ = isComposite ? GetItem(GetEntry(dictionary_, Names::DescendantFonts), 0) : dictionary_;
    if (IsNull(GetEntry(dictionary_, Names::BaseFont))) throw Fault{"has no name"};
    ReadProgram();
    isComposite ? LookAtComposite() : LookAtSimple();
    LookAtLists(codes, isComposite);
    // A thousandth counts as the same. Those of the other programs are known without their fractions.
    double const same = program_->OutlineFormat() == Format::TrueType ? 0.001 : 0.000501;
    for (FontCode const code : codes) {
      uint32_t const glyph = isComposite ? GlyphOfCid(code.cid) : GlyphOfByte(code);
      if (!glyph) throw Fault{"lacks a glyph"};
      if (glyph != font_->GlyphOf(code)) throw Fault{"means other glyphs to other readers"};
      if (std::abs(program_->AdvanceOf(glyph) - font_->WidthOf(code)) > same) throw Fault{"has other widths"};
    }
  }

 private:
  void ReadProgram() {
    QorObj const descriptor = GetEntry(holder_, Names::FontDescriptor);
    for (Atom const key : {Names::FontFile, Names::FontFile2, Names::FontFile3}) {
      QorObj const stream = GetEntry(descriptor, key);
      if (IsNull(stream)) continue;
      if (TypeOf(stream) != ObjectType::Stream) throw Fault{"has a damaged program"};
      if (program_) throw Fault{"has two programs"};
      constexpr size_t kMostBytes = 1 << 28;
      if (!MeetsDamage(
              [&] { program_ = FontProgram::Read(ReadAll(*OpenStream(stream, StreamMode::Decoded), kMostBytes)); }) &&
          program_ && !IsCut(program_->Bytes()) && HasGlyphsInOrder(program_->Bytes())) {
        CheckKind(key, GetName(GetEntry(stream, Names::Subtype)));
      } else {
        throw Fault{"has a damaged program"};
      }
    }
    if (!program_) throw Fault{"is not embedded"};
  }

  // That the program is of the kind that the file says.
  void CheckKind(Atom key, Atom kind) {
    Atom const type = GetName(GetEntry(holder_, Names::Subtype));
    Format const format = program_->OutlineFormat();
    bool const isOpenType = key == Names::FontFile3 && IsOneOf(kind, {"OpenType"}) && !standard_.IsOld();
    bool isRight = false;
    if (type == Names::Type1 || IsOneOf(type, {"MMType1"})) {
      isRight = (key == Names::FontFile && format == Format::Type1) ||
                (key == Names::FontFile3 && format == Format::Cff && (IsOneOf(kind, {"Type1C"}) || isOpenType) &&
                 !program_->IsCidKeyed());
    } else if (type == Names::TrueType || type == Names::CIDFontType2) {
      isRight = format == Format::TrueType && (key == Names::FontFile2 || isOpenType);
    } else if (type == Names::CIDFontType0) {
      isRight = key == Names::FontFile3 && format == Format::Cff && (IsOneOf(kind, {"CIDFontType0C"}) || isOpenType);
    }
    // Old programs keep it in parts, each behind a header, as files on disk do.
    constexpr char kHeader = '\x80';
    std::string_view const bytes = program_->Bytes();
    bool const isOdd = format == Format::Type1 && (bytes[0] == kHeader || !IsPlainType1(bytes));
    bool const isWrapped = bytes.substr(0, 4) == "ttcf" || (bytes.substr(0, 4) == "OTTO" && !isOpenType);
    if (!isRight || isOdd || isWrapped) throw Fault{"has a program of another kind"};
  }

  // Old archives want to know which glyphs a part of a font has.
  void LookAtLists(std::vector<FontCode> const& codes, bool isComposite) {
    QorObj const descriptor = GetEntry(holder_, Names::FontDescriptor);
    bool const isSubset = IsNameOfSubset(dictionary_, Names::BaseFont) || IsNameOfSubset(holder_, Names::BaseFont) ||
                          IsNameOfSubset(descriptor, Names::FontName);
    if (standard_.kind != Standard::A1 || !isSubset) return;
    bool const needsNames = !isComposite && program_->OutlineFormat() != Format::TrueType;
    QorObj const set = GetEntry(descriptor, Names::CIDSet);
    std::string bits, names = std::string(GetString(GetEntry(descriptor, Names::CharSet))) + '/';
    names.erase(std::remove_if(names.begin(), names.end(), syntax::IsSpace), names.end());
    constexpr size_t kMostBytes = 1 << 16;
    if (TypeOf(set) == ObjectType::Stream) bits = ReadWhole(set, kMostBytes).value_or(std::string());
    if (isComposite && bits.empty()) throw Fault{"does not say which glyphs it has"};
    if (needsNames && !HasEntry(descriptor, Names::CharSet)) throw Fault{"does not name its glyphs"};
    for (FontCode const code : codes) {
      size_t const place = code.cid / 8;
      bool const isListed = place < bits.size() && bits[place] & 0x80 >> code.cid % 8;
      if (isComposite && !isListed) throw Fault{"does not say which glyphs it has"};
      std::string const name = needsNames ? program_->NameOfGlyph(GlyphOfByte(code)) : std::string();
      if (needsNames && names.find('/' + name + '/') == names.npos) throw Fault{"does not name its glyphs"};
    }
  }

  // ---- Simple fonts -------------------------------------------------------------------------------------------------

  void LookAtSimple() {
    int32_t const count =
        GetInteger(GetEntry(dictionary_, Names::LastChar)) - GetInteger(GetEntry(dictionary_, Names::FirstChar)) + 1;
    if (!HasEntry(dictionary_, Names::FirstChar) || count != CountItems(GetEntry(dictionary_, Names::Widths))) {
      throw Fault{"does not say how wide it is"};
    }
    if (program_->OutlineFormat() == Format::TrueType) LookAtTrueType();
    bool const isBare = program_->OutlineFormat() == Format::Cff && program_->Bytes().substr(0, 4) != "OTTO";
    if (isBare && HasEmptyNumbers(program_->Bytes())) throw Fault{"has a damaged program"};
  }

  void LookAtTrueType() {
    int32_t const flags = GetInteger(GetEntry(GetEntry(dictionary_, Names::FontDescriptor), Names::Flags));
    tables_ = CodeTablesOf(program_->Bytes());
    isSymbolic_ = flags & static_cast<int32_t>(FontFlags::Symbolic);
    if (isSymbolic_ == bool(flags & static_cast<int32_t>(FontFlags::Nonsymbolic))) throw Fault{"is symbolic and not"};
    QorObj const encoding = GetEntry(dictionary_, Names::Encoding);
    if (isSymbolic_) {
      if (!IsNull(encoding)) throw Fault{"has codes of its own and an encoding"};
      bool const mayHaveOthers = HasTable(3, 0) && standard_.kind != Standard::A1;
      if (tables_.size() != 1 && !mayHaveOthers) throw Fault{"has several tables of codes"};
      return;
    }
    Atom const base = GetName(IsDictionary(encoding) ? GetEntry(encoding, Names::BaseEncoding) : encoding);
    QorObj const differences = GetEntry(encoding, Names::Differences);
    bool isChanged = standard_.kind == Standard::A1 && !IsNull(differences);
    for (int32_t i = 0; i < CountItems(differences) && !isChanged; i++) {
      std::string_view const name = AtomText(GetName(GetItem(differences, i)));  // empty for a code
      isChanged = !name.empty() && name != ".notdef" && !IsListedGlyphName(name);
    }
    if (!IsOneOf(base, {"WinAnsiEncoding", "MacRomanEncoding"}) || isChanged) throw Fault{"has no usual encoding"};
    hasUnicode_ = HasTable(3, 1);
    if (!hasUnicode_ && (!HasTable(1, 0) || !IsNull(differences))) {
      throw Fault{"has no table of characters"};
    }
  }

  bool HasTable(size_t platform, size_t encoding) const { return tables_.count({platform, encoding}); }

  uint32_t GlyphOfByte(FontCode code) {
    std::string const name = font_->GlyphNameOf(static_cast<uint8_t>(code.value));
    if (program_->OutlineFormat() != Format::TrueType) {
      return name.empty() ? program_->GlyphOfBuiltInCode(static_cast<uint8_t>(code.value))
                          : program_->GlyphOfName(name);
    }
    if (isSymbolic_) {
      if (!HasTable(3, 0)) return program_->GlyphOfTableCode(1, 0, code.value);
      uint32_t const glyph = program_->GlyphOfTableCode(3, 0, 0xF000 + code.value);
      return glyph ? glyph : program_->GlyphOfTableCode(3, 0, code.value);
    }
    std::u16string const text = TextOfGlyphName(name);
    if (hasUnicode_) return text.size() == 1 ? program_->GlyphOfTableCode(3, 1, text[0]) : 0;
    GlyphNames const& mac = EncodingOf(GlyphEncoding::MacRoman);
    for (uint32_t i = 0; i < mac.size(); i++) {
      if (!name.empty() && mac[i] == name) return program_->GlyphOfTableCode(1, 0, i);
    }
    return 0;
  }

  // ---- Composite fonts ----------------------------------------------------------------------------------------------

  void LookAtComposite() {
    QorObj const collection = GetEntry(holder_, Names::CIDSystemInfo);
    if (IsNull(GetEntry(collection, Names::Ordering))) throw Fault{"does not say what its codes are"};
    if (program_->OutlineFormat() != Format::TrueType) {
      if (HasScaledParts(program_->Bytes())) throw Fault{"has parts of another scale"};
      return;
    }
    QorObj const map = GetEntry(holder_, Names::CIDToGIDMap);
    if (TypeOf(map) == ObjectType::Stream) {
      constexpr size_t kMostBytes = 0x20000;
      MeetsDamage([&] { map_ = ReadAll(*OpenStream(map, StreamMode::Decoded), kMostBytes); });
    } else if (GetName(map) != Names::Identity) {
      throw Fault{"does not say which glyphs it means"};
    }
  }

  uint32_t GlyphOfCid(uint32_t cid) {
    if (!cid) return 0;
    if (program_->OutlineFormat() != Format::TrueType) return program_->GlyphOfCid(cid);
    if (map_.empty()) return cid < program_->GlyphCount() ? cid : 0;
    size_t const place = size_t{cid} * 2;
    if (place + 1 >= map_.size()) return 0;
    return static_cast<uint8_t>(map_[place]) << 8 | static_cast<uint8_t>(map_[place + 1]);
  }

  QorObj const dictionary_;
  Ref<Font> const font_;
  Standard const standard_;
  QorObj holder_;  // of the descriptor
  std::shared_ptr<FontProgram const> program_;
  std::set<std::pair<size_t, size_t>> tables_;
  bool isSymbolic_ = false, hasUnicode_ = false;  // of a TrueType program in a simple font
  std::string map_;                               // from CIDs to glyphs, two bytes each
};

}  // namespace

std::string FaultOf(QorObj font, std::vector<FontCode> const& codes, Standard standard) {
  try {
    Judge(font, standard).Look(codes);
    return {};
  } catch (Fault const& fault) {
    return fault.text;
  }
}

bool HasExtraCodes(std::string_view program) {
  constexpr size_t kEncoding = 16, kUsualOnes = 1, kExtra = 0x80;
  if (program.substr(0, 1) != "\x01") return false;
  std::vector<size_t> const place = CffEntries::Top(program).Of(kEncoding);
  return !place.empty() && place[0] > kUsualOnes && NumberAt(program, place[0], 1) & kExtra;
}
