/*
 * Reads what a PDF font dictionary says of a font: its kind, the widths of its codes, its heights,
 * its name and style. Font::Of is the way in: it looks among the Fonts of the document for one
 * made earlier, and makes a new one when there is none or its source has changed. The constructor
 * settles the kind and reads the widths, while measures and name are worked out when first asked
 * for and kept in the body. Numbers in thousandths of the em are divided by 1000 as they are read,
 * so the rest of the code counts in ems.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <unordered_map>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/document/document.h"
#include "engine/fonts/font_body.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"
#include "engine/objects/watch.h"

namespace {

constexpr uint32_t kCidCount = 0x10000;

// "W" and "W2": "first [a b …]" gives each CID `count` numbers of its own, "first last a" the same to a range.
template <class Take>
void ReadCidList(QorObj list, int32_t count, Take take) {
  // Holds the numbers of one entry, so `count` may be 3 at most. For "3 [500 250] 10 12 600" with
  // a count of 1, CID 3 gets 0.5, CID 4 gets 0.25, and 10 to 12 get 0.6.
  double numbers[3];
  // 262144 for the whole list. Without this limit, a short list that repeats the range 0 to 65535
  // would cost far more time than its size suggests.
  uint32_t left = 4 * kCidCount;  // CIDs, since ranges may come again and again
  auto const read = [&](QorObj array, int32_t from) {
    for (int32_t i = 0; i < count; i++) numbers[i] = GetDouble(GetItem(array, from + i)) / 1000;
  };
  for (int32_t i = 0, size = CountItems(list); i + 1 < size && left;) {
    uint32_t cid = static_cast<uint32_t>(std::max(GetInteger(GetItem(list, i)), 0));
    QorObj const next = GetItem(list, i + 1);
    if (IsArray(next)) {
      // An incomplete group at the end of the array is left out, as are CIDs from 0x10000 on.
      for (int32_t j = 0; (j + 1) * count <= CountItems(next) && cid < kCidCount && left; j++, cid++, left--) {
        read(next, j * count);
        take(cid, numbers);
      }
      i += 2;
    } else {
      read(list, i + 2);
      // The last CID is limited before 1 is added, so the largest integer cannot overflow. A
      // negative one becomes an end of 0, and the range is empty.
      uint32_t const end = static_cast<uint32_t>(std::clamp<int32_t>(GetInteger(next), -1, kCidCount - 1) + 1);
      for (; cid < end && left; cid++, left--) take(cid, numbers);
      i += 2 + count;
    }
  }
}

// Whatever has descendants is composite, whatever its subtype says, and so is a simple font for
// which MapOfSimpleFont names a map. An unknown or missing subtype ends as Type1.
FontKind KindOf(QorObj dictionary) {
  Atom const subtype = GetName(GetEntry(dictionary, Names::Subtype));
  if (subtype == Names::Type0 || HasEntry(dictionary, Names::DescendantFonts)) return FontKind::Composite;
  if (!MapOfSimpleFont(dictionary).empty()) return FontKind::Composite;
  if (subtype == Names::Type3) return FontKind::Type3;
  return subtype == Names::TrueType ? FontKind::TrueType : FontKind::Type1;
}

Box ReadBox(QorObj array) {
  if (CountItems(array) != 4) return Box::Empty();
  double n[4];
  for (int32_t i = 0; i < 4; i++) n[i] = GetDouble(GetItem(array, i));
  return Box::Between({n[0], n[1]}, {n[2], n[3]});
}

bool HasWord(std::string const& name, std::initializer_list<std::string_view> words) {
  // Changes ASCII capitals alone, so the words have to be given in lower case. They may stand
  // anywhere in the name: "SemiBold" has "bold".
  std::string lower = name;
  for (char& c : lower) c = static_cast<char>(c >= 'A' && c <= 'Z' ? c + 32 : c);
  return std::any_of(words.begin(), words.end(), [&](std::string_view word) { return lower.find(word) != lower.npos; });
}

// All that a font is read from. What it says is kept, so it has to be read anew when any of this changes.
ObjectWatch WatchSourceOf(QorObj dictionary) {
  Tolerance const tolerance(dictionary, Damage::Accept);
  ObjectWatch watch(dictionary);
  QorObj const fonts = GetEntry(dictionary, Names::DescendantFonts);
  for (QorObj const part : {dictionary, IsArray(fonts) ? GetItem(fonts, 0) : fonts}) {
    watch.Add(part);
    // A composite font has Encoding and ToUnicode in its own dictionary but W, W2 and CIDToGIDMap
    // in its descendant. Looking for the same keys in both spares a distinction. An object that a
    // font newly comes to read has to be added here, or Font::Of would go on returning the old
    // font after it changes.
    for (Atom const key : {Names::Encoding, Names::ToUnicode, Names::Widths, Names::W, Names::W2, Names::CIDToGIDMap}) {
      watch.Add(GetEntry(part, key));
    }
    QorObj const descriptor = GetEntry(part, Names::FontDescriptor);
    watch.Add(descriptor);
    for (Atom const key : {Names::FontFile, Names::FontFile2, Names::FontFile3}) watch.Add(GetEntry(descriptor, key));
  }
  watch.Add(fonts);
  watch.Accept();
  return watch;
}

// The fonts of one document by the value of their dictionary. `byDictionary` holds its fonts,
// while `made` has handles that do not keep theirs alive.
struct Fonts : DocumentPart {
  explicit Fonts(Document& document)
      : most(document.Store().Handle() == TemporaryStore().Handle() ? kFew : std::numeric_limits<size_t>::max()) {}
  struct Known {
    Ref<Font> font;
    ObjectWatch source;
  };

  void MakeRoom() {
    // Only the temporary document starts with a limit, 64; elsewhere nothing is cleared here until
    // a call of LetGo has set one.
    if (byDictionary.size() + made.size() >= most) LetGo();
  }
  void LetGo() override {
    for (auto i = byDictionary.begin(); i != byDictionary.end();) {
      // The map itself has one reference, so more than one means that somebody else still uses the
      // font.
      i = i->second.font->References() > 1 ? std::next(i) : byDictionary.erase(i);
    }
    for (auto i = made.begin(); i != made.end();) i = FindCounted<Font>(i->second) ? std::next(i) : made.erase(i);
    // Leaves room to double before the next search, so that fonts in use are not gone through at
    // each new one: 50 left give a limit of 100, 10 left give 64.
    most = std::max(kFew, 2 * (byDictionary.size() + made.size()));
  }

  static constexpr size_t kFew = 64;
  size_t most;  // until it is looked for those that nobody else has
  std::map<uint64_t, Known> byDictionary;
  Ref<Font> inPlaceOfMissing;
  std::map<uint64_t, CoreFont> made;  // not held: those of the temporary document would live for ever
};

}  // namespace

Font::Font(QorObj dictionary)
    : Counted(kKind), dictionary_(dictionary), kind_(KindOf(dictionary)), body_(new Body(*this)) {
  Tolerance const tolerance(dictionary, Damage::Accept);
  // Needs the kind and the body, which are set above. Widths are thus there before anybody can ask
  // for them.
  kind_ == FontKind::Composite ? body_->ReadCompositeWidths() : body_->ReadSimpleWidths();
}

Font::~Font() = default;

Ref<Font> Font::Of(QorObj dictionary) {
  Document* const document = Document::Find(dictionary);
  // Without a document there is nowhere to keep the font, so each call makes another.
  if (!document) return MakeRef<Font>(dictionary);
  Fonts& fonts = document->Part<Fonts>();
  // A font that stands for this dictionary goes before one read from it, and is not tested for
  // changes. If it is gone meanwhile, the search goes on below.
  if (auto const found = fonts.made.find(dictionary.value); found != fonts.made.end()) {
    if (Font* const made = FindCounted<Font>(found->second)) return made;
  }
  if (auto const found = fonts.byDictionary.find(dictionary.value);
      found != fonts.byDictionary.end() && !found->second.source.HasChanged()) {
    return found->second.font;
  }
  // Comes before the new entry is made, since the clearing would see a font with no other holder
  // yet.
  fonts.MakeRoom();
  Fonts::Known known{MakeRef<Font>(dictionary), WatchSourceOf(dictionary)};
  // Takes the place of an entry whose source has changed. Those who still hold the old font keep
  // it as it was.
  return (fonts.byDictionary[dictionary.value] = std::move(known)).font;
}

Ref<Font> Font::InPlaceOfMissing(Document& document) {
  Ref<Font>& font = document.Part<Fonts>().inPlaceOfMissing;
  if (!font) font = Of(NewFromText("<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>"));
  return font;
}

// Affects later calls of Of alone; a font somebody holds lives on, and one set by StandFor stays
// registered.
void Font::Forget(QorObj dictionary) { Document::Of(dictionary).Part<Fonts>().byDictionary.erase(dictionary.value); }

std::vector<QorObj> Font::KnownIn(Document& document) {
  Fonts const& fonts = document.Part<Fonts>();
  std::vector<QorObj> dictionaries;
  for (auto const& [dictionary, known] : fonts.byDictionary) dictionaries.push_back({{dictionary}});
  // A dictionary may come twice if it is in both maps, and one from `made` may belong to a font
  // that is already gone.
  for (auto const& [dictionary, font] : fonts.made) dictionaries.push_back({{dictionary}});
  return dictionaries;
}

void Font::StandFor(QorObj dictionary) {
  // Keeps a borrowed handle, so the caller has to hold the font for as long as Of is to find it.
  Document::Of(dictionary).Part<Fonts>().made[dictionary.value] = Borrow<CoreFont>(Ref<Font>(this));
}

// Is null for simple fonts, which Descriptor relies on to choose the font's own dictionary
// instead. A descendant given without its array is accepted.
QorObj Font::Body::Descendant() {
  QorObj const fonts = GetEntry(font.dictionary_, Names::DescendantFonts);
  return IsArray(fonts) ? GetItem(fonts, 0) : fonts;
}

QorObj Font::Body::Descriptor() {
  QorObj const descendant = Descendant();
  return GetEntry(IsNull(descendant) ? font.dictionary_.Get() : descendant, Names::FontDescriptor);
}

// ---- Codes and widths -----------------------------------------------------------------------------------------------

void Font::Body::ReadSimpleWidths() {
  if (QorObj const matrix = GetEntry(font.dictionary_, Names::FontMatrix);
      font.kind_ == FontKind::Type3 && CountItems(matrix) == 6) {
    double n[6];
    for (int i = 0; i < 6; i++) n[i] = GetDouble(GetItem(matrix, i));
    font.glyphMatrix_ = {n[0], n[1], n[2], n[3], n[4], n[5]};
  }
  // Type3 fonts count widths in their own glyph space: with a FontMatrix that starts with 0.01, a
  // width of 50 is 0.5.
  double const unit = font.kind_ == FontKind::Type3 ? font.glyphMatrix_.a : 0.001;
  QorObj const given = GetEntry(font.dictionary_, Names::Widths);
  int32_t const count = std::min(CountItems(given), 256);
  // Marks the widths as unknown, so that FindWidthOf measures them later. Type3 goes on and gets
  // MissingWidth for each code instead.
  if (!count && font.kind_ != FontKind::Type3) return widths.fill(kUnknownWidth);

  double const missing = GetDouble(GetEntry(Descriptor(), Names::MissingWidth));
  widths.fill(static_cast<float>(missing * unit));
  int32_t const first = GetInteger(GetEntry(font.dictionary_, Names::FirstChar));
  for (int32_t i = 0; i < count; i++) {
    // Added without sign, so that a bad FirstChar cannot overflow: with -1 the first width falls
    // on 0xFFFFFFFF and is skipped, and the second goes to code 0.
    if (uint32_t const code = static_cast<uint32_t>(first) + static_cast<uint32_t>(i); code < 256) {
      widths[code] = static_cast<float>(GetDouble(GetItem(given, i)) * unit);
    }
  }
}

void Font::Body::ReadCompositeWidths() {
  map = CMap::Named(MapOfSimpleFont(font.dictionary_));
  // A simple font with a map has no descendant to read W from, so its own Widths serve for the
  // letters.
  if (map) return ReadWidthsOfLetters();
  map = CMap::From(GetEntry(font.dictionary_, Names::Encoding));
  font.isVertical_ = map->IsVertical();
  QorObj const descendant = Descendant();
  QorObj const width = GetEntry(descendant, Names::DW);
  if (!IsNull(width)) defaultWidth = GetDouble(width) / 1000;
  ReadCidList(GetEntry(descendant, Names::W), 1,
              [&](uint32_t cid, double const* n) { widthsByCid[cid].value = static_cast<float>(n[0]); });
  if (QorObj const vertical = GetEntry(descendant, Names::DW2); CountItems(vertical) == 2) {
    // DW2 gives the height of the origin first and then the advance: "[880 -1000]" becomes 0.88
    // and -1.
    verticalOriginY = GetDouble(GetItem(vertical, 0)) / 1000;
    verticalAdvance = GetDouble(GetItem(vertical, 1)) / 1000;
  }
  if (!font.isVertical_) return;
  ReadCidList(GetEntry(descendant, Names::W2), 3, [&](uint32_t cid, double const* n) {
    // W2 has the advance first, then x and y of the origin. It is read for vertical maps alone, so
    // isVertical_ has to be set before.
    verticalByCid[cid] = {n[0], {n[1], n[2]}};
  });
}

// Of a simple font that stands for a composite one. Other characters are as wide as high.
void Font::Body::ReadWidthsOfLetters() {
  ReadSimpleWidths();
  for (char letter = ' '; letter <= '~'; letter++) {
    // Next takes the code it reads off the view, so each letter needs a new one.
    std::string_view one(&letter, 1);
    float const width = widths[static_cast<size_t>(letter)];
    // Both 0 and a width that is not a number fail the comparison and become half an em.
    widthsByCid[map->Next(one).cid].value = width > 0 ? width : 0.5F;
  }
}

FontCode Font::NextOfMap(std::string_view& string) const { return body_->map->Next(string); }

size_t Font::CountCodes(std::string_view string) const {
  if (kind_ != FontKind::Composite) return string.size();
  // Two bytes make a code, and a single byte at the end counts as one more: 5 bytes are 3 codes.
  if (body_->map->IsIdentity()) return (string.size() + 1) / 2;
  size_t count = 0;
  for (; !string.empty(); count++) Next(string);
  return count;
}

double Font::FindWidthOf(FontCode code) const {
  if (kind_ == FontKind::Composite) {
    Body::Width const* const width = body_->widthsByCid.Find(code.cid);
    // An entry without a number counts like none, so DW applies to it.
    return width && !std::isnan(width->value) ? width->value : body_->defaultWidth;
  }
  widths_ = body_->widths.data();
  float& width = body_->widths[code.value & 0xFF];
  // Writes the measured width back into the table, so it is measured once for each code.
  if (std::isnan(width)) width = static_cast<float>(body_->MeasuredWidthOf(code));
  return width;
}

bool Font::SaysWidthOf(FontCode code) const {
  // For a simple font a width of 0 counts as not given. A composite one needs an entry of its own,
  // as the default from DW does not count.
  if (kind_ != FontKind::Composite) return WidthOf(code) != 0;
  Body::Width const* const width = body_->widthsByCid.Find(code.cid);
  return width && !std::isnan(width->value);
}

Font::Vertical Font::VerticalOf(FontCode code) const {
  auto const found = body_->verticalByCid.find(code.cid);
  if (found != body_->verticalByCid.end()) return found->second;
  // Without an entry in W2 the origin lies over the middle of the glyph: a width of 1 puts it at
  // 0.5.
  return {body_->verticalAdvance, {WidthOf(code) / 2, body_->verticalOriginY}};
}

// ---- Measures -------------------------------------------------------------------------------------------------------

Font::Measures const& Font::GetMeasures() const {
  if (!body_->measures) {
    Tolerance const tolerance(dictionary_, Damage::Accept);
    body_->measures =
        std::make_unique<Measures>(kind_ == FontKind::Type3 ? body_->ReadType3Measures() : body_->ReadMeasures());
  }
  return *body_->measures;
}

Matrix Font::UprightBefore(Matrix const& glyph) const {
  // Both determinants are negative here, so their product is positive and the glyph is no longer
  // mirrored. The measures come last in the test, as they may have to be worked out first.
  return kind_ == FontKind::Type3 && glyph.Determinant() < 0 && GetMeasures().hang ? Matrix::Scale(1, -1) : Matrix();
}

Font::Measures Font::Body::ReadType3Measures() {
  Measures measures;
  measures.box = {-0.2, -0.3, 1.2, 1};
  Box const box = ReadBox(GetEntry(font.dictionary_, Names::FontBBox)).Transformed(font.glyphMatrix_);
  if (box.Width() > 0 && box.Height() > 0) measures.box = box;
  // Some claim a box of any size, or none, while letters are about half as wide as high.
  double sum = 0;
  int letters = 0;
  auto const count = [&](uint32_t begin, uint32_t end) {
    for (uint32_t code = begin; code < end; code++) {
      // Uses WidthOf, so the widths and the glyph matrix must have been read.
      double const width = font.WidthOf({code, code, 1});
      sum += width;
      letters += width > 0;
    }
  };
  count(' ' + 1, 256);
  if (!letters) count(0, ' ' + 1);  // as in short texts of programs that count the letters in them
  // Twice the average width stands for the height of the font: letters of 0.5 on average give 1. A
  // box lower than a tenth of this or higher than 1.6 times is not believed.
  double const usual = letters ? 2 * sum / letters : 0;
  double const height = measures.box.Height();
  bool const isTooFlat = height < 0.1 * usual;
  bool const isTooHigh = height > 1.6 * usual;
  // Glyphs of such a font hang below the baseline in its own space. A box from -0.8 to 0.2 has its
  // middle below 0, so with a negative d it hangs; its ascent then is 0.8 and its descent -0.2.
  // Has to be decided before the box is replaced below.
  measures.hang = font.glyphMatrix_.d < 0 && (isTooFlat || box.bottom + box.top < 0);
  if (usual > 0 && (isTooFlat || isTooHigh)) {
    measures.box = {0, -0.3 * usual, usual, 0.7 * usual};
    measures.ascent = 0.7 * usual;
    measures.descent = -0.2 * usual;
  } else {
    measures.ascent = std::max(measures.hang ? -measures.box.bottom : measures.box.top, 0.0);
    measures.descent = std::min(measures.hang ? -measures.box.top : measures.box.bottom, 0.0);
  }
  // Its own space may be of any size, but mostly is that of other fonts, whose em is 1.
  double const em = usual > 0.5 && usual < 2 ? 1 : usual > 0 ? usual : measures.box.Height();
  measures.capHeight = 0.7 * em;
  measures.xHeight = 0.5 * em;
  return measures;
}

Font::Measures Font::Body::ReadMeasures() {
  Measures measures;
  QorObj const descriptor = Descriptor();
  auto const number = [&](Atom key) { return GetDouble(GetEntry(descriptor, key)) / 1000; };
  auto const isHeight = [](double height) { return height > 0.3 && height < 3; };  // some count in another unit
  measures.ascent = number(Names::Ascent);
  measures.descent = -std::abs(number(Names::Descent));  // many leave the sign out
  measures.capHeight = number(Names::CapHeight);
  measures.xHeight = number(Names::XHeight);
  measures.italicAngle = GetDouble(GetEntry(descriptor, Names::ItalicAngle));
  measures.box = ReadBox(GetEntry(descriptor, Names::FontBBox)).Transformed(Matrix::Scale(0.001, 0.001));

  bool const hasHeights = isHeight(measures.ascent) && measures.descent > -3;
  bool const hasBox = measures.box.Width() > 0 && measures.box.Height() > 0;
  FontProgram::Facts facts;
  facts.box = {-0.2, -0.3, 1.2, 1};
  // The font program is asked only if the descriptor lacks usable heights or a box; otherwise the
  // facts keep their starting values.
  if (!hasHeights || !hasBox) {
    if (FontProgram const* const program = font.Program()) facts = program->GetFacts();
  }
  // Ascent and descent are replaced together, so that they do not come from different sources.
  if (!hasHeights) {
    Measures const usual;
    measures.ascent = isHeight(facts.ascent) ? facts.ascent : usual.ascent;
    measures.descent = facts.descent < 0 && facts.descent > -3 ? facts.descent : usual.descent;
  }
  if (!hasBox) measures.box = facts.box;
  bool const hasCapHeight = isHeight(measures.capHeight) && measures.capHeight <= measures.ascent;  // not of accents
  if (!hasCapHeight) measures.capHeight = isHeight(facts.capHeight) ? facts.capHeight : 0.7;
  if (!isHeight(measures.xHeight)) measures.xHeight = isHeight(facts.xHeight) ? facts.xHeight : 0.5;
  if (IsNull(descriptor)) measures.italicAngle = facts.italicAngle;
  // Steeper angles than 60 degrees are taken for mistakes, and the font for upright.
  if (std::abs(measures.italicAngle) > 60) measures.italicAngle = 0;
  return measures;
}

std::string const& Font::Name() const {
  // Kept even if it turns out empty, so the search through the dictionaries happens once.
  if (!body_->name) {
    std::string_view name = AtomText(GetName(GetEntry(body_->Descendant(), Names::BaseFont)));
    if (name.empty()) name = AtomText(GetName(GetEntry(dictionary_, Names::BaseFont)));
    if (name.empty()) name = AtomText(GetName(GetEntry(body_->Descriptor(), Names::FontName)));
    if (name.empty()) name = AtomText(GetName(GetEntry(dictionary_, Names::Name)));
    // A subset has a tag before its name, as in "ABCDEF+Name"; without removing it, the same font
    // would have a different name in each file.
    if (HasSubsetTag(name)) name.remove_prefix(name.find('+') + 1);
    body_->name = FontNameToUtf8(name);
  }
  return *body_->name;
}

bool Font::Body::HasFlag(FontFlags flag) {
  return GetInteger(GetEntry(Descriptor(), Names::Flags)) & static_cast<int32_t>(flag);
}

bool Font::IsBold() const {
  // Any one of the three signs is enough, since files often leave out the flag or the weight.
  return body_->HasFlag(FontFlags::ForceBold) || GetInteger(GetEntry(body_->Descriptor(), Names::FontWeight)) >= 600 ||
         HasWord(Name(), {"bold", "black", "heavy"});
}

bool Font::IsItalic() const {
  return body_->HasFlag(FontFlags::Italic) || GetDouble(GetEntry(body_->Descriptor(), Names::ItalicAngle)) != 0 ||
         HasWord(Name(), {"italic", "oblique"});
}

bool Font::IsEmbedded() const {
  QorObj const descriptor = body_->Descriptor();
  // Glyphs of Type3 stand in the font dictionary itself. For the others the entry is looked for,
  // not whether its program can be read.
  return kind_ == FontKind::Type3 || HasEntry(descriptor, Names::FontFile) || HasEntry(descriptor, Names::FontFile2) ||
         HasEntry(descriptor, Names::FontFile3);
}
