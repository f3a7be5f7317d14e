#include "engine/redaction/leftovers.h"

#include <algorithm>

#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/content/resource_walk.h"
#include "engine/content/shown_codes.h"
#include "engine/document/pages.h"
#include "engine/editing/cut_fonts.h"
#include "engine/fonts/font_redrawing.h"
#include "engine/objects/damage.h"
#include "engine/objects/users.h"
#include "engine/redaction/redacted_structure.h"
#include "engine/structure/looks.h"

void Leftovers::NoteLoss(QorObj stream) {
  if (stream && known_.insert(stream.value).second) lost_.push_back(stream);
}

void Leftovers::NoteLostLetter(Font const& font, FontCode code) {
  std::string_view const name = AtomText(GetName(GetEntry(font.Dictionary(), Names::BaseFont)));
  constexpr size_t kTag = 6;  // "ABCDEF+"
  if (font.Type() == FontKind::Type3 || name.size() <= kTag || name[kTag] != '+') return;
  lostLetters_[font.Dictionary().value].insert(code.value);
  drawn_.letters[font.Dictionary().value];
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
      } else if (type == Names::Page) {
        found.push_back(user);
      } else if (type == Names::Catalog || (HasEntry(user, Names::S) && HasEntry(user, Names::P))) {
        continue;  // draws nothing
      } else if (IsDictionary(user) && HasEntry(user, Names::Rect)) {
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
  if (drop()) return;
  std::vector<QorObj> wanted = lost_;
  for (auto const& [font, letters] : lostLetters_) wanted.push_back({{font}});
  std::unordered_set<uint64_t> gone, changed;
  for (QorObj const annotation : goneAnnotations) gone.insert(annotation.value);
  for (QorObj const page : pages) changed.insert(page.value);
  for (QorObj const page : PagesWith(wanted)) {
    if (!changed.count(page.value)) drawn_.interpreter.RunPage(page);
    AddAnnotations(page, gone);
    if (drop()) return;
  }
  for (auto const& [font, letters] : lostLetters_) {
    if (QorObj const program = EmbeddedProgramOf({{font}})) programs_.insert(program.value);
  }
}

namespace {

// Most files have the letters of a font in the order in which their text needs them. Its widths stay, since there may
// be blanks in it.
void EmptyFont(QorObj font) {
  for (Atom const key : {Names::ToUnicode, Names::FontDescriptor, Names::CharProcs}) RemoveEntry(font, key);
  if (IsDictionary(GetEntry(font, Names::Encoding))) RemoveEntry(font, Names::Encoding);
  if (QorObj const descendant = GetItem(GetEntry(font, Names::DescendantFonts), 0); IsDictionary(descendant)) {
    RemoveEntry(descendant, Names::FontDescriptor);
  }
}

}  // namespace

void Leftovers::Destroy() {
  for (QorObj const stream : lost_) {
    Atom const subtype = GetName(GetEntry(stream, Names::Subtype));
    if (subtype == Names::Image || subtype == Names::Form) {
      ::Destroy(stream);
    } else if (GetName(GetEntry(stream, Names::Type)) == Names::Font) {
      EmptyFont(stream);
    } else if (TypeOf(stream) == ObjectType::Stream) {
      // Tiles that content may still choose, although it paints nothing with them, and glyphs that fonts have.
      if (HasEntry(stream, Names::Resources)) PutEntry(stream, Names::Resources, NewDictionary({}));
      ReplaceWithFlate(stream, {});
    } else {
      for (Atom const key : kDescriptions) RemoveEntry(stream, key);  // of marked content
    }
  }
  lost_.clear();
}

void Leftovers::ForgetLetters() {
  // Templates have text that no walk finds.
  QorObj const catalog = document_.Store().Catalog();
  if (programs_.empty() || HasEntry(GetEntry(catalog, Names::Names), MakeAtom("Templates"))) return;
  std::vector<QorObj> fonts;
  std::unordered_set<uint64_t> ofFields;  // may show any letter yet
  EnumerateEntries(GetEntry(GetEntry(GetEntry(catalog, Names::AcroForm), Names::DR), Names::Font),
                   [&](QorObj, QorObj font) {
                     ofFields.insert(font.value);
                     return true;
                   });
  ResourceWalk walk;
  walk.take = [&](ResourceKind kind, QorObj font) {
    if (kind != ResourceKind::Font || ofFields.count(font.value)) return true;
    if (programs_.count(EmbeddedProgramOf(font).value)) fonts.push_back(font);
    return true;
  };
  walk.Run(document_, 0, document_.Part<Pages>().Count() - 1);
  if (fonts.empty()) return;
  ShownCodes const shown(document_, fonts);
  if (!shown.IsComplete()) return;  // nobody knows what damaged content shows
  for (QorObj const font : fonts) {
    Attempt([&] { RedrawFont(font, shown.Of(font)); });  // a damaged one stays
  }
}
