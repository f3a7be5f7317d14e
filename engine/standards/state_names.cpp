#include <algorithm>

#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/document/containers.h"
#include "engine/standards/conforming.h"
#include "engine/structure/form_fields.h"

namespace {

// The names of one field's states. A long one becomes the number of the first of its buttons that has it, which the
// field's options explain.
class StateNames {
 public:
  explicit StateNames(QorObj field) : field_(field) {
    QorObj const kids = GetEntry(field, Names::Kids);
    EnumerateEntries(kids, [&](QorObj, QorObj kid) {
      if (!HasEntry(kid, Names::T)) widgets_.push_back(kid);  // else it is a field itself
      return true;
    });
    if (!CountItems(kids)) widgets_.push_back(field);
    for (QorObj const widget : widgets_) {
      Atom on = Atom::Empty;
      ForEachLook(widget, [&](QorObj, Atom state) {
        if (on == Atom::Empty && state != Names::Off) on = state;
      });
      states_.push_back(on);
    }
  }

  void Conform() {
    if (std::none_of(states_.begin(), states_.end(), &IsLong)) return;
    QorObj const options = NewArray({});
    for (Atom const state : states_) Append(options, NewString({}, EncodeTextString(Utf8ToUtf16(AtomText(state)))));
    if (!HasEntry(field_, Names::Opt)) PutEntry(field_, Names::Opt, options);
    for (QorObj const widget : widgets_) {
      ForEachLook(widget, [&](QorObj looks, Atom state) {
        if (!IsLong(state)) return;
        PutEntry(looks, ShorterOf(state), GetEntry(looks, state));
        RemoveEntry(looks, state);
      });
      Rename(widget, Names::AS);
    }
    for (Atom const key : {Names::V, KeyIn(field_, "DV")}) Rename(field_, key);
  }

 private:
  static bool IsLong(Atom name) { return AtomText(name).size() > kLongestName; }

  template <class Procedure>
  static void ForEachLook(QorObj widget, Procedure&& procedure) {
    EnumerateEntries(GetEntry(widget, Names::AP), [&](QorObj, QorObj looks) {
      if (!IsDictionary(looks)) return true;
      return EnumerateEntries(looks, [&](QorObj state, QorObj) {
        procedure(looks, GetName(state));
        return true;
      });
    });
  }

  Atom ShorterOf(Atom state) const {
    size_t number = std::find(states_.begin(), states_.end(), state) - states_.begin();
    Atom name = MakeAtom(std::to_string(number));
    while (std::count(states_.begin(), states_.end(), name)) name = MakeAtom(std::to_string(number += states_.size()));
    return name;
  }

  void Rename(QorObj owner, Atom key) const {
    Atom const state = GetName(GetEntry(owner, key));
    if (IsLong(state)) PutEntry(owner, key, NewName({}, ShorterOf(state)));
  }

  QorObj const field_;
  std::vector<QorObj> widgets_;
  std::vector<Atom> states_;  // in which each of them is on
};

}  // namespace

void ConformStateNames(Document& document) {
  ForEachField(document, [](QorObj field) {
    bool const isWidget = HasEntry(field, Names::Parent) && !HasEntry(field, Names::T);
    if (!isWidget && GetName(InheritedEntry(field, Names::FT)) == Names::Btn) StateNames(field).Conform();
  });
}
