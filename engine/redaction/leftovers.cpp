#include "engine/redaction/leftovers.h"

#include <utf8proc.h>

#include <algorithm>

#include "engine/api/utf.h"
#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/color/color_space.h"
#include "engine/content/resource_walk.h"
#include "engine/content/shown_codes.h"
#include "engine/document/dictionary_kinds.h"
#include "engine/document/pages.h"
#include "engine/editing/cut_fonts.h"
#include "engine/editing/live_content.h"
#include "engine/fonts/document_fonts.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/fonts/font_redrawing.h"
#include "engine/fonts/made_font.h"
#include "engine/images/remade_image.h"
#include "engine/objects/damage.h"
#include "engine/objects/users.h"
#include "engine/redaction/new_codes.h"
#include "engine/redaction/tag_descriptions.h"
#include "engine/structure/default_appearance.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/looks.h"
#include "engine/words/word_font.h"

void Leftovers::NoteLoss(QorObj stream) {
  if (stream && known_.insert(stream.value).second) lost_.push_back(stream);
}

namespace {

// Whether it may know some letters because of its text, and lack others.
bool IsPartial(Font const& font) {
  QorObj const dictionary = font.Dictionary();
  bool const isOwn = font.IsEmbedded() || font.Type() == FontKind::Composite || SystemFontOf(font);
  if (isOwn || HasEntry(dictionary, Names::ToUnicode)) return true;
  if (!IsArray(GetEntry(dictionary, Names::Widths))) return IsDictionary(GetEntry(dictionary, Names::Encoding));
  auto const isMissing = [&](uint32_t letter) { return font.WidthOf({letter, letter, 1}) == 0; };
  for (uint32_t i = 0; i < 26; i++) {
    if (isMissing('A' + i) || isMissing('a' + i)) return true;
  }
  return false;
}

bool HasDamagedProgram(QorObj font) {
  QorObj const stream = EmbeddedProgramOf(font);
  bool isRead = false;
  return !IsNull(stream) && !(Attempt([&] { isRead = ReadProgram(stream) != nullptr; }) && isRead);
}

// Whether readers can show its text without its program.
bool IsReplaceable(Font const& font, std::unordered_set<uint32_t> const& codes) {
  if (font.Type() == FontKind::Composite && !codes.empty()) {
    QorObj const descendant = GetItem(GetEntry(font.Dictionary(), Names::DescendantFonts), 0);
    return GetString(GetEntry(GetEntry(descendant, Names::CIDSystemInfo), Names::Ordering)) != "Identity";
  }
  return std::all_of(codes.begin(), codes.end(),
                     [&](uint32_t code) { return !font.GlyphNameOf(static_cast<uint8_t>(code)).empty(); });
}

}  // namespace

void Leftovers::NoteLostLetter(Font const& font, FontCode code) {
  uint64_t const dictionary = font.Dictionary().value;
  auto const [known, isNew] = partial_.try_emplace(dictionary, false);
  if (isNew) known->second = IsPartial(font);
  if (!known->second) return;
  lostLetters_[dictionary].insert(code.value);
  drawn_.letters[dictionary];
}

namespace {

// Some programs let one letter say what a whole line does, wherever it stands.
bool SaysMoreThanItShows(Font const& font, FontCode code, std::u16string_view text) {
  constexpr size_t kWord = 4;
  constexpr double kNarrowest = 0.15;  // ems
  if (text.size() < kWord) return false;
  size_t const letters = std::count_if(text.begin(), text.end(), [](char16_t unit) {
    CharacterKind const kind = KindOf(unit);
    return unit > ' ' && !IsLowSurrogate(unit) && (kind == CharacterKind::Other || kind == CharacterKind::RightToLeft);
  });
  return letters >= kWord && font.WidthOf(code) < kNarrowest * letters;
}

// The first character, if it is an icon: that is what such a letter shows itself.
std::u16string_view IconOf(std::u16string_view text) {
  char32_t const first = CharacterAt(text, 0);
  bool const isIcon = utf8proc_category(static_cast<utf8proc_int32_t>(first)) == UTF8PROC_CATEGORY_SO;
  return text.substr(0, !isIcon ? 0 : first < 0x10000 ? 1 : 2);
}

void ForgetTextsOfOthers(QorObj dictionary, std::vector<FontCode> const& codes) {
  Ref<Font> const font = Font::Of(dictionary);
  std::vector<CodeText> texts;
  bool areAll = true;
  for (FontCode const code : codes) {
    std::u16string_view const own = font->TextOf(code), forOthers = font->TextForOthers(code);
    bool const saysMore = SaysMoreThanItShows(*font, code, own),
               saysMoreToOthers = SaysMoreThanItShows(*font, code, forOthers);
    areAll = areAll && !saysMore && !saysMoreToOthers && !font->HasTextOfOthers(code);
    bool const areTwo = !saysMore && !saysMoreToOthers && forOthers != own;
    texts.push_back(areTwo ? CodeText{code, forOthers, own} : CodeText{code, saysMore ? IconOf(own) : own});
  }
  if (areAll) return;
  if (font->Type() != FontKind::Type3) {  // where nothing else tells: readers would take the codes for letters
    texts.erase(std::remove_if(texts.begin(), texts.end(), [](CodeText const& one) { return one.text.empty(); }),
                texts.end());
  }
  PutEntry(dictionary, Names::ToUnicode, NewToUnicode(GetStore(dictionary), texts));
}

}  // namespace

void Leftovers::NoteDrawnLetter(Font const& font, FontCode code) {
  drawn_.letters[font.Dictionary().value].insert(code.value);
  bool const saysMore = SaysMoreThanItShows(font, code, font.TextOf(code)) ||
                        SaysMoreThanItShows(font, code, font.TextForOthers(code)) || font.HasTextOfOthers(code);
  if (saysMore) NoteLostLetter(font, code);
}

// Pages from which something leads to these objects.
std::vector<QorObj> Leftovers::PagesWith(std::vector<QorObj> const& objects) {
  Pages& pages = document_.Part<Pages>();
  std::vector<QorObj> found, open = objects;
  std::unordered_set<uint64_t> seen;
  bool isInherited = false;
  while (!open.empty()) {
    QorObj const object = open.back();
    open.pop_back();
    for (QorObj const user : UsersOf(object)) {
      if (!seen.insert(user.value).second || !IsReadable(user)) continue;
      Atom const type = GetName(GetEntry(user, Names::Type));
      if (type == Names::Pages) {
        isInherited = true;  // what they share with the pages below
      } else if (type == Names::Page || type == MakeAtom("Template")) {
        found.push_back(user);
      } else if (type == Names::Catalog || IsTag(user)) {
        continue;  // draws nothing
      } else if (IsArray(GetEntry(user, Names::Rect))) {
        QorObj const page = GetEntry(user, Names::P);  // of an annotation
        IsDictionary(page) ? found.push_back(page) : open.push_back(user);
      } else {
        open.push_back(user);
      }
    }
  }
  if (!isInherited) return found;
  found.clear();
  for (int32_t i = 0; i < pages.Count(); i++) found.push_back(pages.At(i));
  std::vector<QorObj> const hidden = TemplatesOf(document_);
  found.insert(found.end(), hidden.begin(), hidden.end());
  return found;
}

void Leftovers::AddAnnotations(QorObj page, std::unordered_set<uint64_t> const& gone) {
  QorObj const list = GetEntry(page, Names::Annots),
               resources = document_.Part<Pages>().Attribute(page, Names::Resources);
  for (int32_t i = 0; i < CountItems(list); i++) {
    QorObj const annotation = GetItem(list, i);
    if (gone.count(annotation.value)) continue;
    ForEachLook(annotation, [&](Look const& look) {
      drawn_.interpreter.RunForm(look.form, Interpreter::InitialState(), resources);
    });
  }
}

namespace {

// Shapes of letters that a scan shares with others, as those of a document's pages do.
QorObj SharedShapesOf(QorObj scan) {
  QorObj const parameters = GetEntry(scan, Names::DecodeParms);
  for (int32_t i = 0; i < CountItems(parameters); i++) {
    if (QorObj const shapes = GetEntry(GetItem(parameters, i), Names::JBIG2Globals); !IsNull(shapes)) return shapes;
  }
  return GetEntry(parameters, Names::JBIG2Globals);
}

}  // namespace

// Among shared shapes are those of letters that only a lost scan had. The other scans get their own.
void Leftovers::SeparateScans() {
  std::unordered_set<uint64_t> done;
  for (QorObj const scan : lost_) done.insert(scan.value);
  auto const separate = [&](QorObj user) {
    if (GetName(GetEntry(user, Names::Subtype)) != Names::Image) return false;
    if (!done.insert(user.value).second) return true;
    bool const isMade = Attempt([&] {
      Image const image = Image::Of(user);
      Remaking remaking;
      remaking.rows = image.Rows();
      separated_.emplace_back(user, RemakeImage(document_.Store().Handle(), image, std::move(remaking)));
    });
    if (!isMade) Refuse("Making a scan anew that shares the shapes of letters with a redacted one");
    return true;
  };
  for (QorObj const scan : lost_) {
    QorObj const shapes = SharedShapesOf(scan);
    if (!IsIndirect(shapes) || !done.insert(shapes.value).second) continue;
    for (QorObj const user : UsersOf(shapes)) {
      if (separate(user)) continue;
      for (QorObj const owner : UsersOf(user)) separate(owner);  // its parameters are an object
    }
  }
}

void Leftovers::Find(std::vector<QorObj> const& pages, std::vector<QorObj> const& goneAnnotations) {
  auto const isDrawn = [this](QorObj stream) { return drawn_.streams.count(stream.value) > 0; };
  auto const drop = [&] {
    lost_.erase(std::remove_if(lost_.begin(), lost_.end(), isDrawn), lost_.end());
    for (auto font = lostLetters_.begin(); font != lostLetters_.end();) {
      for (uint32_t const code : drawn_.letters[font->first]) font->second.erase(code);
      font = font->second.empty() ? lostLetters_.erase(font) : std::next(font);
    }
    return lost_.empty() && lostLetters_.empty();
  };
  std::vector<QorObj> fonts;  // but for made ones
  for (auto const& [font, letters] : lostLetters_) {
    if (GetStore({{font}}) == document_.Store().Handle()) fonts.push_back({{font}});
  }
  for (QorObj const font : fonts) {
    if (!SystemFontOf(*Font::Of(font)) && !HasDamagedProgram(font)) touched_.insert(font.value);
  }
  if (drop()) return;
  std::vector<QorObj> wanted = lost_;
  for (QorObj const font : fonts) {
    if (lostLetters_.count(font.value)) wanted.push_back(font);
  }
  std::unordered_set<uint64_t> gone, changed;
  for (QorObj const annotation : goneAnnotations) gone.insert(annotation.value);
  for (QorObj const page : pages) changed.insert(page.value);
  for (QorObj const page : PagesWith(wanted)) {
    if (!changed.count(page.value)) drawn_.interpreter.RunPage(page);
    AddAnnotations(page, gone);
    if (drop()) return;
  }
  for (auto const& [dictionary, letters] : lostLetters_) {
    Ref<Font> const font = Font::Of({{dictionary}});
    if (HasDamagedProgram(font->Dictionary()) && !IsReplaceable(*font, drawn_.letters[dictionary])) {
      Refuse("Taking letters out of the damaged font " + font->Name());
    }
  }
  SeparateScans();
}

namespace {

// Content may still choose it, although it paints nothing with it.
void MakeEven(QorObj shading) {
  std::string color;
  for (int i = ColorSpace::From(GetEntry(shading, Names::ColorSpace))->Components(); i-- > 0;) color += "0 ";
  std::vector<Atom> old;
  EnumerateEntries(shading, [&old](QorObj key, QorObj) {
    if (GetName(key) != Names::ColorSpace) old.push_back(GetName(key));
    return true;
  });
  for (Atom const key : old) RemoveEntry(shading, key);
  PutEntry(shading, Names::ShadingType, NewInteger({}, 2));
  PutEntry(shading, MakeAtom("Coords"), NewFromText("[0 0 1 0]"));
  PutEntry(shading, Names::Function,
           NewFromText("<</FunctionType 2/Domain[0 1]/N 1/C0[" + color + "]/C1[" + color + "]>>"));
}

}  // namespace

void Leftovers::Destroy() {
  for (auto const& [scan, made] : separated_) TurnInto(scan, made);
  separated_.clear();
  std::vector<QorObj> going;
  for (QorObj const stream : lost_) {
    Atom const subtype = GetName(GetEntry(stream, Names::Subtype));
    if (subtype == Names::Image || subtype == Names::Form) {
      going.push_back(stream);
    } else if (TypeOf(stream) == ObjectType::Stream) {
      // Tiles that content may still choose, although it paints nothing with them, and glyphs that fonts have.
      if (HasEntry(stream, Names::Resources)) PutEntry(stream, Names::Resources, NewDictionary({}));
      ReplaceWithFlate(stream, {});
    } else if (HasEntry(stream, Names::ShadingType)) {
      MakeEven(stream);
    } else {
      RemoveDescriptions(stream);  // of marked content
    }
  }
  LastingObject::KeepAsTheyAre(going);
  for (QorObj const stream : going) ::Destroy(stream);
  lost_.clear();
}

namespace {

QorObj DescriptorOf(QorObj font) {
  QorObj const descendant = GetItem(GetEntry(font, Names::DescendantFonts), 0);
  return GetEntry(IsDictionary(descendant) ? descendant : font, Names::FontDescriptor);
}

// What cannot be read cannot be cut, either: readers find another font by its name. Without a program, too, there may
// be lists of the letters that were in one.
void RemoveProgram(QorObj font) {
  QorObj const descriptor = DescriptorOf(font), descendant = GetItem(GetEntry(font, Names::DescendantFonts), 0);
  if (!IsDictionary(descriptor)) return;
  for (Atom const key : {Names::FontFile, Names::FontFile2, Names::FontFile3, Names::CharSet, Names::CIDSet,
                         MakeAtom("AvgWidth"), MakeAtom("MaxWidth")}) {
    RemoveEntry(descriptor, key);
  }
  if (IsDictionary(descendant)) RemoveEntry(descendant, Names::CIDToGIDMap);
  std::string name(AtomText(GetName(GetEntry(IsDictionary(descendant) ? descendant : font, Names::BaseFont))));
  if (HasSubsetTag(name)) name.erase(0, name.find('+') + 1);
  PutEntry(descriptor, Names::FontName, NewName({}, name));
  for (QorObj const owner : {font, descendant}) {
    if (HasEntry(owner, Names::BaseFont)) PutEntry(owner, Names::BaseFont, NewName({}, name));
  }
}

// Whether fields may show any letter in it yet. Those whose letters have numbers of their own were made for some texts.
bool ShowsNewText(Font const& font) {
  if (font.Type() == FontKind::Type3) return false;
  if (!font.IsEmbedded()) return true;
  if (font.Type() == FontKind::Composite) {
    return !HasSubsetTag(AtomText(GetName(GetEntry(font.Dictionary(), Names::BaseFont))));
  }
  for (uint32_t code = 0; code < 256; code++) {
    std::u16string_view const text = font.TextOf({code, code, 1});
    bool const isLetter = text.size() == 1 && ((text[0] | 32) >= 'a' && (text[0] | 32) <= 'z');
    if (isLetter && text[0] != code) return false;
  }
  return true;
}

std::vector<FontCode> CodesWithGlyphs(Font const& font) {
  std::vector<FontCode> codes;
  for (uint32_t code = 0; code < 256; code++) {
    if (font.GlyphOf({code, code, 1})) codes.push_back({code, code, 1});
  }
  return codes;
}

void ForgetOthers(QorObj font, std::vector<FontCode> codes) {
  // The order in which they are shown would tell what later redactions remove.
  std::sort(codes.begin(), codes.end(), [](FontCode a, FontCode b) { return a.value < b.value; });
  if (ShowOnly(GetStore(font), *Font::Of(font), codes)) return;
  bool const hasProgram = !IsNull(EmbeddedProgramOf(font));
  if (hasProgram && !HasDamagedProgram(font) && Attempt([&] { ReduceFont(font, codes); })) return;
  RemoveProgram(font);
  ForgetOtherCodes(font, codes);
}

// Fonts that an earlier redaction left without an order that tells of text. They stay so until they lose a letter.
struct PlainFonts : DocumentPart {
  explicit PlainFonts(Document&) {}
  std::unordered_set<uint64_t> fonts;
};

}  // namespace

// Fonts that lie in resources become objects, which alone can get new codes. Answers those that tell of their text.
std::unordered_set<uint64_t> Leftovers::TakeOutFonts(DocumentParts const& parts) {
  std::unordered_set<uint64_t> taken;
  for (QorObj const resources : parts.Of(PartKind::Resources)) {
    QorObj const fonts = GetEntry(resources, Names::Font);
    std::vector<Atom> names;
    EnumerateEntries(fonts, [&](QorObj name, QorObj font) {
      if (IsDictionary(font) && !IsIndirect(font)) names.push_back(GetName(name));
      return true;
    });
    for (Atom const name : names) {
      QorObj const font = Copy(GetEntry(fonts, name), document_.Store().Handle(), Indirect::Yes);
      PutEntry(fonts, name, font);
      if (IsPartial(*Font::Of(font))) taken.insert(font.value);
    }
  }
  return taken;
}

namespace {

// Whether a form has text in letters that are shown nowhere else.
class LostText : public Sink {
 public:
  LostText(Document& document, std::vector<QorObj> const& fonts, ShownCodes const& shown)
      : interpreter_(document, *this) {
    for (QorObj const font : fonts) {
      std::unordered_set<uint32_t>& codes = codes_[Font::Of(font)->Dictionary().value];
      for (FontCode const code : shown.Of(font)) codes.insert(code.value);
    }
  }

  bool IsIn(QorObj form) {
    isFound_ = false;
    bool const isRead = Attempt([&] { interpreter_.Run(ContentSource::OfStream(form), Interpreter::InitialState()); });
    return isFound_ || !isRead;
  }

 private:
  unsigned Wishes() const override { return kText | kHidden; }
  void TakeText(ShownText const& text) override {
    Font const& font = *text.state.text.font;
    auto const codes = codes_.find(font.Dictionary().value);
    if (codes == codes_.end()) return;
    for (ShownText::Piece const& piece : text.pieces) {
      for (std::string_view rest = piece.string; !rest.empty();) {
        if (!codes->second.count(font.Next(rest).value)) isFound_ = true;
      }
    }
  }

  Interpreter interpreter_;
  std::unordered_map<uint64_t, std::unordered_set<uint32_t>> codes_;  // that stay, by fonts
  bool isFound_ = false;
};

// Forms that callers hold and nothing in the document shows, such as copies, with those in them.
std::vector<QorObj> HeldForms(Document& document, DocumentParts const& parts) {
  std::vector<QorObj> open = LastingIn(document.Store()), forms;
  std::unordered_set<uint64_t> seen;
  while (!open.empty()) {
    QorObj const object = open.back();
    open.pop_back();
    bool const isForm = IsReadable(object) && TypeOf(object) == ObjectType::Stream &&
                        GetName(GetEntry(object, Names::Subtype)) == Names::Form;
    if (!isForm || parts.Has(object) || !seen.insert(object.value).second) continue;
    forms.push_back(object);
    EnumerateEntries(GetEntry(GetEntry(object, Names::Resources), Names::XObject), [&open](QorObj, QorObj inner) {
      open.push_back(inner);
      return true;
    });
  }
  return forms;
}

}  // namespace

void Leftovers::ForgetLetters(DocumentParts const& parts) {
  std::unordered_set<uint64_t>& plain = document_.Part<PlainFonts>().fonts;
  for (uint64_t const font : touched_) {
    if (!plain.count(font)) lostLetters_[font];
  }
  if (lostLetters_.empty()) return;
  Pages& pages = document_.Part<Pages>();
  for (int32_t i = 0; i < pages.Count(); i++) {
    Attempt([&] { document_.Part<LiveContent>().WritePage(pages.At(i)); });  // edits with the old codes
  }
  std::unordered_set<uint64_t> const takenOut = TakeOutFonts(parts);
  std::unordered_set<uint64_t> programs;
  for (auto const& [font, letters] : lostLetters_) programs.insert(EmbeddedProgramOf({{font}}).value);
  programs.erase(QorObj().value);
  // Many forms list the fonts of pages, too.
  QorObj const form = GetEntry(document_.Store().Catalog(), Names::AcroForm);
  QorObj const ofForm = GetEntry(GetEntry(form, Names::DR), Names::Font);
  std::unordered_set<uint64_t> ofFields;
  auto const note = [&](QorObj field) {
    std::string const name = ReadDefaultAppearance(GetString(GetEntry(field, Names::DA))).font;
    QorObj const font = name.empty() ? QorObj() : GetEntry(ofForm, KeyIn(ofForm, name));
    if (IsDictionary(font) && ShowsNewText(*Font::Of(font))) ofFields.insert(font.value);
  };
  note(form);
  ForEachField(document_, note);
  std::vector<QorObj> fonts;  // also those that no page names any more, but all may inherit
  for (auto const& [font, letters] : lostLetters_) {
    bool const isHere = IsIndirect({{font}}) && GetStore({{font}}) == document_.Store().Handle();
    if (isHere && !ofFields.count(font)) fonts.push_back({{font}});
  }
  ResourceWalk walk;
  std::unordered_set<uint64_t> taken;
  walk.take = [&](ResourceKind kind, QorObj font) {
    if (kind != ResourceKind::Font || ofFields.count(font.value)) return true;
    if (lostLetters_.count(font.value) || !taken.insert(font.value).second) return true;
    // Made fonts are known by another dictionary.
    bool const isOther = programs.count(EmbeddedProgramOf(font).value) ||
                         lostLetters_.count(Font::Of(font)->Dictionary().value) || takenOut.count(font.value);
    if (isOther) fonts.push_back(font);
    return true;
  };
  EnumerateEntries(ofForm, [&](QorObj, QorObj font) { return walk.take(ResourceKind::Font, font); });
  walk.Run(document_, 0, pages.Count() - 1);
  ShownCodes const shown(document_, fonts);  // damaged content shows nothing
  // Callers may hold text in them that is elsewhere: in other documents, or taken out to be put back.
  std::vector<QorObj> changing = fonts;
  for (uint64_t const font : ofFields) {
    if (lostLetters_.count(font)) changing.push_back({{font}});
  }
  std::vector<QorObj> held = HeldForms(document_, parts);
  LostText lostText(document_, fonts, shown);
  auto const kept = std::partition(held.begin(), held.end(), [&](QorObj form) { return !lostText.IsIn(form); });
  std::vector<QorObj> const going(kept, held.end());
  held.erase(kept, held.end());
  changing.insert(changing.end(), going.begin(), going.end());
  for (QorObj const object : changing) Font::Forget(object);
  bool const areHeld = LastingObject::KeepAsTheyAre(changing);
  document_.Part<LiveContent>().Leave(going);
  for (QorObj const form : going) ::Destroy(form);
  for (QorObj const font : fonts) ForgetTextsOfOthers(font, shown.Of(font));
  std::unordered_map<uint64_t, QorObj> const done = GiveNewCodes(document_, fonts, shown, held);
  for (QorObj const font : fonts) {
    auto const renewed = done.find(font.value);
    if (renewed == done.end()) ForgetOthers(font, shown.Of(font));
    plain.insert(renewed == done.end() ? font.value : renewed->second.value);
  }
  // Their letters stay, in another order.
  for (uint64_t const dictionary : ofFields) {
    QorObj const font{{dictionary}};
    if (!lostLetters_.count(dictionary)) continue;
    std::vector<FontCode> const codes = CodesWithGlyphs(*Font::Of(font));
    if (Font::Of(font)->IsEmbedded() && Font::Of(font)->Type() == FontKind::TrueType) {
      Attempt([&] { ReduceFont(font, codes); });
    }
    plain.insert(dictionary);
  }
  if (areHeld) document_.Part<LiveContent>().ReadAllAgain();
}
