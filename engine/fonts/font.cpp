#include "engine/fonts/font.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/document/document.h"
#include "engine/objects/object.h"

// What strings need. The rest of a font is read when it is asked for.
struct Font::Widths {
  std::vector<float> byCode;  // of a simple font
  int32_t firstCode = 0;
  double missing = 0;
  std::unordered_map<uint32_t, float> byCid;
  std::unordered_map<uint32_t, Vertical> verticalByCid;
  double verticalOriginY = 0.88, verticalAdvance = -1;
};

namespace {

Atom const kDW = MakeAtom("DW"), kDW2 = MakeAtom("DW2"), kDescendantFonts = MakeAtom("DescendantFonts"),
           kEncoding = MakeAtom("Encoding"), kFirstChar = MakeAtom("FirstChar"), kFontBBox = MakeAtom("FontBBox"),
           kFontDescriptor = MakeAtom("FontDescriptor"), kFontMatrix = MakeAtom("FontMatrix"),
           kMissingWidth = MakeAtom("MissingWidth"), kTrueType = MakeAtom("TrueType"), kType0 = MakeAtom("Type0"),
           kType3 = MakeAtom("Type3"), kW = MakeAtom("W"), kW2 = MakeAtom("W2"), kWidths = MakeAtom("Widths");

constexpr int32_t kMostCids = 0x10000;

// "W" and "W2": "first [a b …]" gives each CID `count` numbers of its own, "first last a" the same to a range.
template <class Take>
void ReadCidList(QorObj list, int32_t count, Take take) {
  double numbers[3];
  auto const read = [&](QorObj array, int32_t from) {
    for (int32_t i = 0; i < count; i++) numbers[i] = GetDouble(GetItem(array, from + i)) / 1000;
  };
  for (int32_t i = 0; i + 1 < CountItems(list);) {
    int32_t const first = std::clamp(GetInteger(GetItem(list, i)), 0, kMostCids);
    QorObj const next = GetItem(list, i + 1);
    if (IsArray(next)) {
      for (int32_t j = 0; (j + 1) * count <= CountItems(next) && first + j < kMostCids; j++) {
        read(next, j * count);
        take(first + j, numbers);
      }
      i += 2;
    } else {
      read(list, i + 2);
      int32_t const last = std::min(GetInteger(next), kMostCids - 1);
      for (int32_t cid = first; cid <= last; cid++) take(cid, numbers);
      i += 2 + count;
    }
  }
}

struct Fonts : DocumentPart {
  explicit Fonts(Document&) {}
  std::unordered_map<uint64_t, Ref<Font>> byDictionary, made;
};

}  // namespace

Font::Font(QorObj dictionary) : Counted(kKind), dictionary_(dictionary), widths_(new Widths) {
  Atom const subtype = GetName(GetEntry(dictionary, Names::Subtype));
  kind_ = subtype == kType0      ? FontKind::Composite
          : subtype == kType3    ? FontKind::Type3
          : subtype == kTrueType ? FontKind::TrueType
                                 : FontKind::Type1;
  // What cannot be read is as if it were missing.
  StatusOf([&] { kind_ == FontKind::Composite ? ReadCompositeWidths() : ReadSimpleWidths(); });
}

Font::~Font() = default;

Ref<Font> Font::Of(QorObj dictionary) {
  Document* const document = Document::Find(dictionary);
  if (!document) return MakeRef<Font>(dictionary);
  Fonts& fonts = document->Part<Fonts>();
  if (auto const made = fonts.made.find(dictionary.value); made != fonts.made.end()) return made->second;
  Ref<Font>& font = fonts.byDictionary[dictionary.value];
  if (!font) font = MakeRef<Font>(dictionary);
  return font;
}

std::vector<QorObj> Font::KnownIn(Document& document) {
  Fonts const& fonts = document.Part<Fonts>();
  std::vector<QorObj> dictionaries;
  for (auto const& [dictionary, font] : fonts.byDictionary) dictionaries.push_back({{dictionary}});
  for (auto const& [dictionary, font] : fonts.made) dictionaries.push_back({{dictionary}});
  return dictionaries;
}

void Font::StandFor(QorObj dictionary) { Document::Of(dictionary).Part<Fonts>().made[dictionary.value] = this; }

void Font::ReadSimpleWidths() {
  QorObj const descriptor = GetEntry(dictionary_, kFontDescriptor);
  if (QorObj const matrix = GetEntry(dictionary_, kFontMatrix); kind_ == FontKind::Type3 && CountItems(matrix) == 6) {
    double n[6];
    for (int i = 0; i < 6; i++) n[i] = GetDouble(GetItem(matrix, i));
    glyphMatrix_ = {n[0], n[1], n[2], n[3], n[4], n[5]};
  }
  double const unit = kind_ == FontKind::Type3 ? glyphMatrix_.a : 0.001;
  widths_->missing = GetDouble(GetEntry(descriptor, kMissingWidth)) * unit;
  widths_->firstCode = GetInteger(GetEntry(dictionary_, kFirstChar));
  QorObj const widths = GetEntry(dictionary_, kWidths);
  widths_->byCode.resize(std::min(CountItems(widths), 256));
  for (size_t i = 0; i < widths_->byCode.size(); i++) {
    widths_->byCode[i] = static_cast<float>(GetDouble(GetItem(widths, static_cast<int32_t>(i))) * unit);
  }
}

void Font::ReadCompositeWidths() {
  std::string_view const encoding = AtomText(GetName(GetEntry(dictionary_, kEncoding)));
  isVertical_ = encoding.size() > 2 && encoding.substr(encoding.size() - 2) == "-V";
  QorObj const descendant = GetItem(GetEntry(dictionary_, kDescendantFonts), 0);
  QorObj const width = GetEntry(descendant, kDW);
  widths_->missing = IsNull(width) ? 1 : GetDouble(width) / 1000;
  ReadCidList(GetEntry(descendant, kW), 1,
              [&](uint32_t cid, double const* n) { widths_->byCid[cid] = static_cast<float>(n[0]); });
  if (QorObj const vertical = GetEntry(descendant, kDW2); CountItems(vertical) == 2) {
    widths_->verticalOriginY = GetDouble(GetItem(vertical, 0)) / 1000;
    widths_->verticalAdvance = GetDouble(GetItem(vertical, 1)) / 1000;
  }
  ReadCidList(GetEntry(descendant, kW2), 3, [&](uint32_t cid, double const* n) {
    widths_->verticalByCid[cid] = {n[0], {n[1], n[2]}};
  });
}

FontCode Font::Next(std::string_view& string) const {
  FontCode code;
  code.size = static_cast<uint8_t>(std::min<size_t>(string.size(), kind_ == FontKind::Composite ? 2 : 1));
  for (int i = 0; i < code.size; i++) code.value = code.value << 8 | static_cast<uint8_t>(string[i]);
  code.cid = code.value;
  string.remove_prefix(code.size);
  return code;
}

double Font::WidthOf(FontCode code) const {
  if (kind_ == FontKind::Composite) {
    auto const found = widths_->byCid.find(code.cid);
    return found == widths_->byCid.end() ? widths_->missing : found->second;
  }
  size_t const index = code.value - widths_->firstCode;
  return index < widths_->byCode.size() ? widths_->byCode[index] : widths_->missing;
}

Font::Vertical Font::VerticalOf(FontCode code) const {
  auto const found = widths_->verticalByCid.find(code.cid);
  if (found != widths_->verticalByCid.end()) return found->second;
  return {widths_->verticalAdvance, {WidthOf(code) / 2, widths_->verticalOriginY}};
}

Font::Measures const& Font::GetMeasures() const {
  if (!measures_) {
    measures_ = std::make_unique<Measures>();
    QorObj const holder =
        kind_ == FontKind::Composite ? GetItem(GetEntry(dictionary_, kDescendantFonts), 0) : dictionary_.Get();
    QorObj box = GetEntry(GetEntry(holder, kFontDescriptor), kFontBBox);
    if (kind_ == FontKind::Type3) box = GetEntry(dictionary_, kFontBBox);
    measures_->box = {-0.2, -0.3, 1.2, 1};
    if (CountItems(box) == 4) {
      Matrix const& m = glyphMatrix_;
      measures_->box = Box::Between({GetDouble(GetItem(box, 0)), GetDouble(GetItem(box, 1))},
                                    {GetDouble(GetItem(box, 2)), GetDouble(GetItem(box, 3))})
                           .Transformed(m);
    }
  }
  return *measures_;
}

std::u16string_view Font::TextOf(FontCode) const { Refuse("Reading the text of a font's codes"); }
std::optional<std::string> Font::Encode(std::u16string_view, size_t*) const { Refuse("Writing text in a file's font"); }
uint32_t Font::GlyphOf(FontCode) const { Refuse("Reading the glyphs of a font's codes"); }
Path const* Font::OutlineOf(uint32_t) const { Refuse("Reading the outlines of a font"); }
double Font::StretchOf(FontCode) const { return 1; }
std::string Font::GlyphNameOf(uint8_t) const { Refuse("Reading the names of a font's glyphs"); }
bool Font::IsEmbedded() const {
  bool const isComposite = kind_ == FontKind::Composite;
  QorObj const descriptor =
      GetEntry(isComposite ? GetItem(GetEntry(dictionary_, kDescendantFonts), 0) : dictionary_.Get(), kFontDescriptor);
  return HasEntry(descriptor, Names::FontFile) || HasEntry(descriptor, Names::FontFile2) ||
         HasEntry(descriptor, Names::FontFile3);
}
