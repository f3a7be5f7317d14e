/*
 * Pairs the fields above incoming widgets with fields of the target, so that new pages join a form
 * that is there already. Each search first gathers target fields by their full names in `there`.
 * FindSame then looks up the incoming fields, compares their settings and maps the value of a
 * source field to its target field. An empty map means that nothing is joined, and a single clash
 * of names is enough for that. LostFormPages needs its Add before the pages leave, since it reads
 * their widgets.
 */
#include "engine/structure/replaced_fields.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/objects/damage.h"
#include "engine/structure/form_fields.h"

namespace {

// The way up in FullName and the way down in Going end at this depth, even where parents or kids
// form a circle.
constexpr int kMostLevels = 100;

// Built from the inside out, with a dot after each part: City below Form gives "Form.City.". A
// level without a name adds nothing, so such a field has the same full name as the one above it.
std::u16string FullName(QorObj field) {
  std::u16string name;
  for (int level = 0; level < kMostLevels && IsDictionary(field); level++) {
    if (HasEntry(field, Names::T)) name = GetText(field, Names::T) + u"." + name;
    field = FieldAbove(field);
  }
  return name;
}

// Each once, nearest ones first. Without the widgets, which may be fields, too.
std::vector<QorObj> FieldsAbove(std::vector<QorObj> const& widgets) {
  std::vector<QorObj> fields;
  std::unordered_set<uint64_t> seen;
  for (QorObj const widget : widgets) {
    QorObj field = FieldAbove(widget);
    // A field seen before ends the climb, as what is above it is in the list already. Circles end
    // here, too.
    while (IsDictionary(field) && seen.insert(field.value).second) {
      fields.push_back(field);
      field = FieldAbove(field);
    }
  }
  return fields;
}

// The fields that go with these widgets.
class Going {
 public:
  explicit Going(std::vector<QorObj> const& widgets) {
    for (QorObj const widget : widgets) gone_.insert(widget.value);
  }

  // A field goes when all of its kids go, down to the widgets. One without kids that is not among
  // the widgets stays, and so does one too deep to look into. If one of two widgets below a field
  // goes, the field stays.
  bool Has(QorObj field, int level = 0) {
    if (gone_.count(field.value)) return true;
    QorObj const kids = GetEntry(field, Names::Kids);
    int32_t const count = level < kMostLevels ? CountItems(kids) : 0;
    for (int32_t i = 0; i < count; i++) {
      if (!Has(GetItem(kids, i), level + 1)) return false;
    }
    // Remembered, so that a field met again needs no second walk. This is why asking changes the
    // object.
    if (count) gone_.insert(field.value);
    return count;
  }

 private:
  std::unordered_set<uint64_t> gone_;
};

// Whether widgets of one can be those of the other. What has been filled in differently stays apart.
bool IsSameField(Document& source, QorObj from, Document& target, QorObj to) {
  auto const entry = [](Document& document, QorObj field, Atom key) {
    QorObj const own = InheritedEntry(field, key);
    return IsNull(own) ? GetEntry(GetEntry(document.Store().Catalog(), Names::AcroForm), key) : own;
  };
  // Inherited settings count, and after them those of the whole form. A field that spells out a
  // setting thus equals one that takes the same from above.
  for (Atom const key : {Names::FT, Names::Ff, Names::DA, Names::Q, Names::MaxLen}) {
    if (GetHash(entry(source, from, key)) != GetHash(entry(target, to, key))) return false;
  }
  // The value is compared as the field itself has it, without an inherited one.
  return GetHash(GetEntry(from, Names::V)) == GetHash(GetEntry(to, Names::V));
}

// What is to be above the fields that come. `there` has fields that stay, by their names.
std::unordered_map<uint64_t, QorObj> FindSame(Document& source, std::vector<QorObj> const& pages, Document& target,
                                              std::map<std::u16string, QorObj> const& there, Going going) {
  std::unordered_map<uint64_t, QorObj> same;
  if (there.empty()) return same;
  std::vector<QorObj> const coming = WidgetsOn(source, pages);
  std::vector<QorObj> others = coming;  // that get new objects
  for (QorObj const field : FieldsAbove(coming)) {
    auto const found = there.find(FullName(field));
    if (found != there.end() && IsSameField(source, field, target, found->second)) {
      same[field.value] = found->second;
    } else {
      others.push_back(field);
    }
  }
  std::map<uint64_t, std::unordered_set<std::u16string>> taken;  // by the field above
  for (QorObj const field : others) {
    auto const above = same.find(FieldAbove(field).value);
    if (above == same.end() || !HasEntry(field, Names::T)) continue;
    auto const [names, isNew] = taken.try_emplace(above->second.value);
    // The kids of a target field are read once, for the first field that comes below it. Names of
    // incoming fields are not added, so these cannot clash with each other.
    QorObj const kids = isNew ? GetEntry(above->second, Names::Kids) : QorObj();
    for (int32_t i = 0; i < CountItems(kids); i++) {
      if (QorObj const kid = GetItem(kids, i); !going.Has(kid)) names->second.insert(GetText(kid, Names::T));
    }
    // One clash drops all matches: where Form stays with a kid City, and another City comes below
    // it, the result is empty.
    if (names->second.count(GetText(field, Names::T))) return {};
  }
  return same;
}

}  // namespace

std::unordered_map<uint64_t, QorObj> FindFieldsOfReplaced(Document& source, std::vector<QorObj> const& pages,
                                                          Document& target, std::vector<QorObj> const& replaced) {
  Tolerance const theirDamage(source.Store(), Damage::Accept), ourDamage(target.Store(), Damage::Accept);
  std::vector<QorObj> const widgets = WidgetsOn(target, replaced);
  Going going(widgets);
  std::map<std::u16string, QorObj> there;
  for (QorObj const field : FieldsAbove(widgets)) {
    // Only fields that keep something below them can be joined. Nearer ones come first and emplace
    // keeps the first, so the nearer wins where two have one full name.
    if (!going.Has(field)) there.emplace(FullName(field), field);
  }
  return FindSame(source, pages, target, there, going);
}

// Whether it has other fields below it, not just widgets. No more than are quickly read for each page that comes.
static bool IsGroup(QorObj field) {
  constexpr int32_t kMostKids = 1000;
  QorObj const kids = GetEntry(field, Names::Kids);
  int32_t const count = CountItems(kids);
  return count && count <= kMostKids && HasEntry(GetItem(kids, 0), Names::T);
}

// Just outermost fields get into `there`. With form.Page1 in the target and form.Page2 coming,
// form is matched if its settings agree, and Page2 becomes new below it.
std::unordered_map<uint64_t, QorObj> FindFieldsOfSameForm(Document& source, std::vector<QorObj> const& pages,
                                                          Document& target) {
  Tolerance const theirDamage(source.Store(), Damage::Accept), ourDamage(target.Store(), Damage::Accept);
  std::vector<QorObj> fields = WidgetsOn(source, pages);
  std::vector<QorObj> const above = FieldsAbove(fields);
  if (above.empty()) return {};
  fields.insert(fields.end(), above.begin(), above.end());
  std::map<std::u16string, QorObj> there;
  for (QorObj const field : fields) {
    if (FieldAbove(field)) continue;
    std::optional<QorObj> const twin = FindOutermostField(target, GetText(field, Names::T));
    if (!twin) continue;
    // A twin without named fields below it is a single field and no form to join. One such twin
    // ends the whole search.
    if (!IsGroup(*twin)) return {};
    there.emplace(FullName(*twin), *twin);
  }
  // Nothing leaves the target here, so each kid of a twin keeps its name taken.
  return FindSame(source, pages, target, there, Going({}));
}

LostFormPages::Names LostFormPages::NamesOn(Document& document, QorObj page) {
  Names names;
  for (QorObj const widget : WidgetsOn(document, {page})) names.push_back(FullName(widget));
  // The names serve as a key, in which the order of the widgets on the page must not matter.
  std::sort(names.begin(), names.end());
  return names;
}

// A page whose widgets have no field above them is not kept. One with the same names as an earlier
// page takes its place.
void LostFormPages::Add(std::vector<QorObj> const& pages) {
  for (QorObj const page : pages) {
    std::vector<QorObj> const above = FieldsAbove(WidgetsOn(document_, {page}));
    if (!above.empty()) above_[NamesOn(document_, page)] = above;
  }
}

void LostFormPages::Remove(Document& source, std::vector<QorObj> const& pages) {
  for (size_t i = 0; !above_.empty() && i < pages.size(); i++) above_.erase(NamesOn(source, pages[i]));
}

std::unordered_map<uint64_t, QorObj> LostFormPages::FindFieldsFor(Document& source,
                                                                  std::vector<QorObj> const& pages) const {
  if (above_.empty()) return {};
  Tolerance const theirDamage(source.Store(), Damage::Accept), ourDamage(document_.Store(), Damage::Accept);
  std::map<std::u16string, QorObj> there;
  std::set<Names> seen;
  for (QorObj const page : pages) {
    Names const names = NamesOn(source, page);
    auto const found = above_.find(names);
    if (names.empty()) continue;
    // A page that is not known here, or a second one with the same names, leaves all of them
    // without matches.
    if (found == above_.end() || !seen.insert(names).second) return {};
    for (QorObj const field : found->second) {
      if (IsDictionary(field)) there.emplace(FullName(field), field);
    }
  }
  return FindSame(source, pages, document_, there, Going({}));
}
