#include "engine/structure/replaced_fields.h"

#include <map>
#include <string>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/objects/damage.h"
#include "engine/structure/form_fields.h"

namespace {

constexpr int kMostLevels = 100;

std::u16string FullName(QorObj field) {
  std::u16string name;
  for (int level = 0; level < kMostLevels && IsDictionary(field); level++) {
    if (HasEntry(field, Names::T)) name = GetText(field, Names::T) + u"." + name;
    field = GetEntry(field, Names::Parent);
  }
  return name;
}

// Each once, nearest ones first. Without the widgets, which may be fields, too.
std::vector<QorObj> FieldsAbove(std::vector<QorObj> const& widgets) {
  std::vector<QorObj> fields;
  std::unordered_set<uint64_t> seen;
  for (QorObj const widget : widgets) {
    QorObj field = GetEntry(widget, Names::Parent);
    while (IsDictionary(field) && seen.insert(field.value).second) {
      fields.push_back(field);
      field = GetEntry(field, Names::Parent);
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

  bool Has(QorObj field, int level = 0) {
    if (gone_.count(field.value)) return true;
    QorObj const kids = GetEntry(field, Names::Kids);
    int32_t const count = level < kMostLevels ? CountItems(kids) : 0;
    for (int32_t i = 0; i < count; i++) {
      if (!Has(GetItem(kids, i), level + 1)) return false;
    }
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
  for (Atom const key : {Names::FT, Names::Ff, Names::DA, Names::Q, Names::MaxLen}) {
    if (GetHash(entry(source, from, key)) != GetHash(entry(target, to, key))) return false;
  }
  return GetHash(GetEntry(from, Names::V)) == GetHash(GetEntry(to, Names::V));
}

}  // namespace

std::unordered_map<uint64_t, QorObj> FindFieldsOfReplaced(Document& source, std::vector<QorObj> const& pages,
                                                          Document& target, std::vector<QorObj> const& replaced) {
  Tolerance const theirDamage(source.Store(), Damage::Accept), ourDamage(target.Store(), Damage::Accept);
  std::vector<QorObj> const coming = WidgetsOn(source, pages), widgets = WidgetsOn(target, replaced);
  Going going(widgets);
  std::map<std::u16string, QorObj> there;
  for (QorObj const field : FieldsAbove(widgets)) {
    if (!going.Has(field)) there.emplace(FullName(field), field);
  }
  std::unordered_map<uint64_t, QorObj> same;
  if (there.empty()) return same;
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
    auto const above = same.find(GetEntry(field, Names::Parent).value);
    if (above == same.end() || !HasEntry(field, Names::T)) continue;
    auto const [names, isNew] = taken.try_emplace(above->second.value);
    QorObj const kids = isNew ? GetEntry(above->second, Names::Kids) : QorObj();
    for (int32_t i = 0; i < CountItems(kids); i++) {
      if (QorObj const kid = GetItem(kids, i); !going.Has(kid)) names->second.insert(GetText(kid, Names::T));
    }
    if (names->second.count(GetText(field, Names::T))) return {};
  }
  return same;
}
