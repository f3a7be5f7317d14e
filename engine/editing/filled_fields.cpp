#include "engine/editing/filled_fields.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/base/atom.h"
#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/letters.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/color/values.h"
#include "engine/content/graphic_state.h"
#include "engine/content/interpreter.h"
#include "engine/document/containers.h"
#include "engine/document/metadata.h"
#include "engine/document/page_additions.h"
#include "engine/document/pages.h"
#include "engine/editing/field_looks.h"
#include "engine/objects/damage.h"
#include "engine/objects/import.h"
#include "engine/objects/inner_changes.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/looks.h"
#include "engine/structure/signatures.h"

namespace {

bool HasText(QorObj field) {
  Atom const type = GetName(InheritedEntry(field, Names::FT));
  return type == Names::Tx || type == Names::Ch;
}

bool IsField(QorObj dictionary) { return GetName(InheritedEntry(dictionary, Names::FT)) != Atom::Empty; }

// Some programs call a field a widget, too, whose places are its kids.
bool IsWidget(QorObj annotation) {
  return GetName(GetEntry(annotation, Names::Subtype)) == Names::Widget &&
         !CountItems(GetEntry(annotation, Names::Kids));
}

// Since the document was opened or saved, or the field came with its page. Without a look, one that was set as it was
// is new, too.
bool HasNewValue(QorObj field) {
  CopiedFields const& copied = Document::Of(field).Part<CopiedFields>();
  if (std::optional<bool> const isShown = copied.ShowsValue(field)) return !*isShown;
  QorObj const holder = HolderOfValue(field);
  if (copied.HasNewEntry(holder, Names::V)) return true;
  return IsNull(GetEntry(GetEntry(field, Names::AP), Names::N)) && !IsNull(holder) && HasChanged(holder);
}

// Colors and caption, where they are an object of their own.
bool HasNewStyleObject(QorObj widget) {
  QorObj const style = GetEntry(widget, Names::MK);
  if (!IsIndirect(style) || IsNew(style)) return false;
  return HasChanged(style, Names::BG) || HasChanged(style, Names::BC) || HasChanged(style, Names::CA) ||
         HasChanged(style, Names::R);
}

bool HasNewFlags(QorObj field) {
  int32_t const old = SavedInteger(field, Names::Ff), now = GetInteger(GetEntry(field, Names::Ff));
  return static_cast<uint32_t>(old ^ now) & kFlagsOfLooks;
}

// Boxes that can be ticked keep the signs of their form where callers give all fields another font.
bool HasNewFont(QorObj field, bool hasStates) {
  if (!hasStates) return HasChanged(field, Names::DA);
  return ColorOfText(SavedString(field, Names::DA)) != ColorOfText(GetString(GetEntry(field, Names::DA)));
}

// Font, colors, border, alignment, lines, cells or choices, which callers may change without the value.
bool HasNewStyle(QorObj widget) {
  if (std::optional<bool> const hasOld = Document::Of(widget).Part<CopiedFields>().HasStyle(widget)) return !*hasOld;
  for (QorObj const one : {widget, FieldOf(widget)}) {
    if (IsNew(one)) continue;  // such as a copy, whose look came along
    if (HasNewStyleObject(one)) return true;
    for (Atom const key : {Names::MK, Names::BS, Names::Border}) {
      if (HasChanged(one, key)) return true;
    }
    if (HasNewFont(one, HasStates(widget))) return true;
    if (!HasText(widget)) continue;
    if (HasChanged(one, Names::Q) || HasChanged(one, Names::Opt) || HasNewFlags(one)) return true;
    if (CountCells(widget) && HasChanged(one, Names::MaxLen)) return true;
  }
  return false;
}

// Whose look can be made anew: an icon is only in the one that it has.
bool IsPlainPushButton(QorObj field) {
  return GetName(InheritedEntry(field, Names::FT)) == Names::Btn && !HasStates(field) &&
         !HasEntry(GetEntry(field, Names::MK), Names::I);
}

// Made by callers: there is no program that has left its look to viewers, most of which show nothing then.
bool IsUndrawn(QorObj widget) {
  bool const isCopy = Document::Of(widget).Part<CopiedFields>().ShowsValue(widget).has_value();
  return IsNew(widget) && !isCopy && !HasEntry(widget, Names::AP);
}

// That a check box or radio button has looks for.
std::vector<Atom> StatesOf(QorObj button) {
  std::vector<Atom> states;
  EnumerateEntries(GetEntry(GetEntry(button, Names::AP), Names::N), [&states](QorObj state, QorObj) {
    states.push_back(GetName(state));
    return true;
  });
  return states;
}

// For when it is on, if neither callers nor the file have named one. Buttons of a group need one each.
Atom NewStateOf(QorObj button) {
  for (Atom const state : StatesOf(button)) {
    if (state != Names::Off) return state;
  }
  auto const flags = static_cast<uint32_t>(GetInteger(InheritedEntry(button, Names::Ff)));
  QorObj const group = flags & kRadio ? GetEntry(GetEntry(button, Names::Parent), Names::Kids) : QorObj();
  for (int32_t i = 0; i < CountItems(group); i++) {
    if (GetItem(group, i) == button) return MakeAtom(std::to_string(i));
  }
  return MakeAtom("Yes");
}

// Damaged fields may lie in themselves, and more than once.
void ForEachWidget(QorObj field, std::function<void(QorObj widget)> const& procedure) {
  std::unordered_set<uint64_t> seen;
  std::vector<QorObj> open = {field};
  while (!open.empty()) {
    QorObj const one = open.back();
    open.pop_back();
    if (!IsDictionary(one) || !seen.insert(one.value).second) continue;
    if (IsWidget(one)) procedure(one);
    QorObj const kids = GetEntry(one, Names::Kids);
    for (int32_t i = CountItems(kids); i-- > 0;) {
      if (QorObj const kid = GetItem(kids, i); GetEntry(kid, Names::Parent) == one) open.push_back(kid);
    }
  }
}

// Null: they are known as they are.
QorObj ProperChoices(QorObj list, QorObj chosen) {
  std::vector<std::u16string> given;
  for (int32_t i = 0; i < CountItems(chosen); i++) given.push_back(TextOfValue(GetItem(chosen, i), 1 << 20));
  std::vector<std::u16string> const known = ValuesOfChoices(list, given);
  if (known == given) return {};
  QorObj const values = NewArray({});
  for (size_t i = 0; i < known.size(); i++) {
    PutItem(values, static_cast<int32_t>(i), NewString({}, EncodeTextString(known[i])));
  }
  return values;
}

// The text or the name that viewers look for, where a caller has given something else that says the same. Null: they
// know it as it is.
QorObj ProperValue(QorObj field) {
  bool const isChoice = GetName(InheritedEntry(field, Names::FT)) == Names::Ch;
  QorObj const value = GetEntry(field, Names::V);
  switch (TypeOf(value)) {
    case ObjectType::Array:
      return isChoice ? ProperChoices(field, value) : QorObj();
    case ObjectType::Integer:
    case ObjectType::Real:
    case ObjectType::Boolean:
    case ObjectType::Name:
    case ObjectType::String:
      break;
    default:
      return {};
  }
  if (HasStates(field)) {
    Atom const state = StateNamedBy(value, FieldOf(field));
    return state == Atom::Empty || state == GetName(value) ? QorObj() : NewName({}, state);
  }
  bool const isText = TypeOf(value) == ObjectType::String;
  if ((isText && !isChoice) || !HasText(field)) return {};
  std::u16string const text = TextOfValue(value, 1 << 20);
  std::u16string const known = isChoice ? ValuesOfChoices(field, {text})[0] : text;
  return isText && known == text ? QorObj() : NewString({}, EncodeTextString(known));
}

// Whether viewers that are not asked for looks show a button, or a signature, as those that are.
bool NeedsNoViewer(QorObj widget) {
  if (GetName(InheritedEntry(widget, Names::FT)) != Names::Btn) return true;
  bool const hasLook = HasNormalLook(widget);
  if (!HasStates(widget)) return hasLook || !HasEntry(widget, Names::MK);
  QorObj const looks = GetEntry(GetEntry(widget, Names::AP), Names::N);
  Atom const state = StateOf(widget);
  if (state != Names::Off) return hasLook && (!IsDictionary(looks) || HasEntry(looks, state));
  Atom const value = GetName(ValueOf(widget));  // which programs that leave looks to viewers may have set alone
  return (hasLook || !HasEntry(widget, Names::MK)) && (value == Names::Off || !HasEntry(looks, value));
}

// Some viewers show nothing of a button whose looks for its states are in an object of their own.
void HoldLooks(Additions& additions, QorObj button) {
  QorObj const looks = GetEntry(button, Names::AP), states = GetEntry(looks, Names::N);
  if (!IsDictionary(states) || !IsIndirect(states)) return;
  int left = 100;  // thousands of buttons may share thousands of them
  QorObj const held = NewDictionary({});
  bool const areAllHeld = EnumerateEntries(states, [&](QorObj state, QorObj look) {
    PutEntry(held, GetName(state), look);
    return --left > 0;
  });
  if (areAllHeld) additions.Put(looks, Names::N, held);
}

// Equal for looks of boxes that are equal, wherever they stand.
std::string DrawingOf(QorObj look) {
  constexpr size_t kMost = 1 << 20;
  std::string drawing;
  for (Atom const key : {Names::BBox, Names::Matrix}) {
    for (double const number : NumbersOf(GetEntry(look, key))) drawing += std::to_string(number) + " ";
    drawing += "/";
  }
  return drawing + ReadWhole(look, kMost).value();
}

std::u16string WithoutBlanks(std::u16string text) {  // which are often but distances
  text.erase(std::remove_if(text.begin(), text.end(), [](char16_t unit) { return unit <= ' ' || unit == 0xA0; }),
             text.end());
  return text;
}

struct ShownByLook {
  std::u16string text;
  int others = 0;  // lines, areas and pictures
  bool hasPicture = false;
};

ShownByLook ShownBy(Document& document, QorObj form) {
  struct Parts : Sink {
    unsigned Wishes() const override { return kPainted | kHidden; }
    void TakeText(ShownText const& text) override {
      Font const& font = *text.state.text.font;
      text.ForEachPlace([&](FontCode code, Point, Point) { shown.text += font.TextOf(code); });
    }
    void TakePath(PaintedPath const&) override { shown.others++; }
    void TakeImage(ShownImage const&) override {
      shown.others++;
      shown.hasPicture = true;
    }
    void TakeShading(PaintedShading const&) override { shown.others++; }
    ShownByLook shown;
  } parts;
  if (IsNull(form)) return {};
  WorkScope const scope;
  Interpreter(document, parts).RunForm(form, Interpreter::InitialState(), {});
  return std::move(parts.shown);
}

std::u16string TextIn(Document& document, QorObj form) { return WithoutBlanks(ShownBy(document, form).text); }

// What a new look would lose: some programs write the caption of a push button nowhere else, or put a photo or the
// picture of a signature into a button or an empty field.
bool HasOnlyLabel(Document& document, QorObj widget) {
  constexpr size_t kMost = 1 << 20;
  bool const hasText = HasText(widget);
  if (hasText && (HasNewValue(widget) || !TextOfValue(ValueOf(widget), kMost).empty())) return false;
  ShownByLook const shown = ShownBy(document, GetEntry(GetEntry(widget, Names::AP), Names::N));
  if (shown.hasPicture) return true;
  return !hasText && !HasEntry(GetEntry(widget, Names::MK), Names::CA) && !WithoutBlanks(shown.text).empty();
}

// Some draw the frame of a box nowhere else: it counts more than a new color of the sign.
bool HasOnlyFrame(Document& document, QorObj button) {
  QorObj const style = GetEntry(button, Names::MK);
  bool const hasNewSign = !IsNew(button) && HasChanged(button, Names::MK);
  if (hasNewSign || HasEntry(style, Names::BC) || HasEntry(style, Names::BG)) return false;
  ShownByLook const shown = ShownBy(document, GetEntry(GetEntry(GetEntry(button, Names::AP), Names::N), Names::Off));
  return shown.others || !shown.text.empty();
}

// Whether a look that was made for another shape of its field would be stretched, with its letters. One that grows or
// shrinks as a whole, as on a page that does, stays what it is, and so does one with more than a new one would have,
// such as a currency or a picture.
bool IsStretched(Document& document, QorObj widget) {
  CopiedFields const& copied = document.Part<CopiedFields>();
  if ((IsNew(widget) && !copied.HasStyle(widget)) || !copied.HasNewEntry(widget, Names::Rect)) return false;
  QorObj const look = GetEntry(GetEntry(widget, Names::AP), Names::N);
  std::optional<Box> const place = ReadBox(GetEntry(widget, Names::Rect)), drawn = ReadBox(GetEntry(look, Names::BBox));
  if (!place || !drawn) return false;
  Box const box = drawn->Transformed(ReadMatrix(GetEntry(look, Names::Matrix)));
  double const across = place->Width() * box.Height(), up = place->Height() * box.Width();
  constexpr double kSeen = 1.05;
  if (std::max(across, up) <= kSeen * std::min(across, up)) return false;
  ShownByLook const old = ShownBy(document, look), now = ShownBy(document, MakeFieldLook(document, widget));
  return WithoutBlanks(old.text) == WithoutBlanks(now.text) && old.others <= now.others;
}

bool HasFormat(QorObj widget) {  // a script that writes its value
  bool has = false;
  ClimbFields(widget, [&has](QorObj field) {
    has = HasEntry(GetEntry(field, Names::AA), Names::F);
    return !has;
  });
  return has;
}

// Numbers and dates are written with other signs than they are kept with, and with more behind the point.
bool SaysTheSame(std::u16string const& look, std::u16string const& value) {
  auto const isNumber =
      std::none_of(value.begin(), value.end(), [](char16_t unit) { return unit >= 0x80 || IsLetter(unit); });
  auto const core = [isNumber](std::u16string text) {
    bool const hasPoint = isNumber && text.find_first_of(u".,") != text.npos;
    auto const isSign = [isNumber](char16_t unit) {
      return !IsDigit(unit) && (isNumber || (unit < 0x80 && !IsLetter(unit)));
    };
    text.erase(std::remove_if(text.begin(), text.end(), isSign), text.end());
    while (hasPoint && !text.empty() && text.back() == '0') text.pop_back();
    return text;
  };
  return core(look) == core(value);
}

// Callers may set the value that the file has, while the look is older: some programs fill in forms without looks. What
// the form has formatted stays, and so do letters that the fonts at hand may lack.
bool IsSetAgain(Document& document, QorObj widget) {
  constexpr size_t kMost = 1 << 20;
  QorObj const holder = HolderOfValue(widget), look = GetEntry(GetEntry(widget, Names::AP), Names::N);
  if (!HasText(widget) || IsNull(holder) || IsNew(holder) || !HasSetValue(holder)) return false;
  std::u16string const old = TextIn(document, look);
  if (!old.empty() && (HasFormat(widget) || old == WithoutBlanks(TextOfValue(ValueOf(widget), kMost)))) return false;
  std::u16string const text = TextIn(document, MakeFieldLook(document, widget));
  return text.empty() || old.empty() ? text != old : !SaysTheSame(old, text);
}

}  // namespace

QorObj FilledFields::MakeLook(QorObj widget, FieldFonts* fonts) const {
  bool const isLeftToViewers = AsksForLooks(document_) && !IsWishOfCallers(document_);
  if (HasText(widget) && HasFormat(widget) && !isLeftToViewers && !HasNewValue(widget)) {
    constexpr size_t kMost = 1 << 20;
    std::u16string const value = TextOfValue(ValueOf(widget), kMost),
                         old = ShownBy(document_, GetEntry(GetEntry(widget, Names::AP), Names::N)).text;
    bool const isFormatted = !old.empty() && WithoutBlanks(old) != WithoutBlanks(value);
    if (isFormatted) return MakeFieldLook(document_, widget, old, fonts);
  }
  return MakeFieldLook(document_, widget, std::optional<Atom>(), fonts);
}

bool FilledFields::IsCallersOwn(QorObj look) const {
  // One with other fonts, layers or resources alone was changed by a service.
  bool const isDrawn = IsNew(look) || (HasChanged(look) && HasNewData(look));
  return isDrawn && !made_.count(look.value) && !document_.Part<CopiedFields>().Has(look);
}

bool FilledFields::HasOwnLook(QorObj annotation) const {
  QorObj const look = GetEntry(GetEntry(annotation, Names::AP), Names::N);
  return IsWidget(annotation) && TypeOf(look) == ObjectType::Stream && IsCallersOwn(look);
}

// Callers ask for looks out of habit when they fill in a form: the others are right as they are, but for those that
// another program has filled in without a look.
bool FilledFields::IsRight(QorObj widget) const {
  if (document_.Part<CopiedFields>().IsWishOfOthers(widget)) return true;
  if (!IsWishOfCallers(document_)) return false;
  if (!HasText(widget)) return true;
  if (!HasNormalLook(widget)) return false;
  constexpr size_t kMost = 1 << 20;
  return WithoutBlanks(TextOfValue(ValueOf(widget), kMost)).empty() ||
         !TextIn(document_, GetEntry(GetEntry(widget, Names::AP), Names::N)).empty();
}

bool FilledFields::HasOldLook(QorObj annotation) const {
  if (!IsWidget(annotation)) return false;
  if (!HasText(annotation)) return IsPlainPushButton(annotation) && NeedsLook(annotation);
  if (AsksForLooks(document_) && !IsRight(annotation)) return true;
  return NeedsLook(annotation);
}

bool FilledFields::NeedsLook(QorObj widget) const {
  if (HasOwnLook(widget)) return false;
  bool const isOld = HasNewValue(widget) || HasNewStyle(widget) || IsUndrawn(widget) ||
                     IsStretched(document_, widget) || IsSetAgain(document_, widget);
  return isOld && !HasOnlyLabel(document_, widget);
}

bool FilledFields::HasOldSign(QorObj button) const {
  if (!IsWidget(button) || !HasStates(button) || !HasNewStyle(button)) return false;
  QorObj const states = GetEntry(GetEntry(button, Names::AP), Names::N);
  return IsDictionary(states) && !IsCallersOwn(GetEntry(states, StateOf(button))) && !HasOnlyFrame(document_, button);
}

// With what they show when they are pressed. Answers whether all are made.
bool FilledFields::GiveLooks(std::vector<QorObj> const& widgets, Put const& put) {
  QorDoc const store = document_.Store().Handle();
  // Archives need not have fonts that nothing is written in so far, but a look for each field.
  bool const isForArchive = !widgets.empty() && NeedsEmbeddedFonts(document_);
  FieldFonts fonts{isForArchive};
  bool areAllMade = true;  // else they are left to viewers, for want of a font or of a library
  // All are made before the first comes into the file, so that their fonts come once, with the letters of all.
  std::vector<QorObj> made(widgets.size());
  for (size_t i = 0; i < widgets.size(); i++) {
    areAllMade &= Attempt([&] {
      made[i] = MakeLook(widgets[i], &fonts);
      if (isForArchive && IsNull(made[i])) made[i] = NewEmptyLook(store);  // of hidden and emptied fields
    });
  }
  std::vector<QorObj> looks;  // null: it shows nothing
  for (QorObj const look : made) {
    QorObj form;
    areAllMade &= Attempt([&] { form = BringInto(store, look); });
    if (form) made_.insert(form.value);
    looks.push_back(form ? NewDictionary(store) : QorObj());
    if (form) PutEntry(looks.back(), Names::N, form);
  }
  for (size_t i = 0; i < widgets.size(); i++) {
    put(widgets[i], Names::AP, looks[i]);
    document_.Part<CopiedFields>().AcceptLook(widgets[i]);
  }
  QorObj const form = GetEntry(document_.Store().Catalog(), Names::AcroForm);
  if (!areAllMade && IsDictionary(form)) put(form, Names::NeedAppearances, NewBoolean({}, true));
  return areAllMade;
}

// Most viewers show nothing of a box or button that has no looks, be it on or not. Answers whether all have them now.
bool FilledFields::GiveSigns(Additions& additions, std::vector<Signs> const& wanted) {
  QorDoc const store = document_.Store().Handle();
  FieldFonts fonts;
  std::map<std::string, QorObj> brought;  // by how they are drawn: forms have thousands of equal boxes
  bool areAllGiven = true;
  std::vector<std::vector<QorObj>> made;  // all before the first comes into the file, so that their font comes once
  for (auto const& [button, states] : wanted) {
    made.emplace_back(states.size());
    for (size_t i = 0; i < states.size(); i++) {
      Attempt([&] { made.back()[i] = MakeFieldLook(document_, button, states[i], &fonts); });
    }
  }
  for (size_t which = 0; which < wanted.size(); which++) {
    auto const& [button, states] = wanted[which];
    QorObj const looks = NewDictionary(store), signs = NewDictionary(store);
    bool const isNamed = StateOf(button) != Names::Off || !HasOpenState(button);
    bool areAllMade = true;
    for (size_t i = 0; i < states.size(); i++) {
      Attempt([&] {
        QorObj const drawn = made[which][i];
        if (!drawn) return;
        bool const isOpen = !isNamed && states[i] != Names::Off;
        QorObj& form = brought[DrawingOf(drawn) + (isOpen ? "?" : "")];
        if (!form) {
          if (isOpen) LeaveStateOpen(drawn);
          form = BringInto(store, drawn);
        }
        made_.insert(form.value);
        PutEntry(signs, states[i], form);
      });
      areAllMade = areAllMade && (states[i] == Names::Off || HasEntry(signs, states[i]));
    }
    areAllGiven = areAllGiven && areAllMade;
    if (!areAllMade) continue;
    PutEntry(looks, Names::N, signs);
    additions.Put(button, Names::AP, looks);
    document_.Part<CopiedFields>().AcceptStyle(button);
  }
  return areAllGiven;
}

// Programs that read forms go by the value, which is still the old one where callers have switched buttons alone.
void FilledFields::AddChosenValues(Additions& additions, std::vector<QorObj> const& changed) {
  CopiedFields const& copied = document_.Part<CopiedFields>();
  std::unordered_set<uint64_t> seen;  // fields
  for (QorObj const button : changed) {
    if (!IsDictionary(button) || !IsWidget(button) || !HasStates(button) || !IsSwitched(button)) continue;
    QorObj const field = FieldOf(button);
    if (!IsDictionary(field)) continue;
    if (copied.HasNewEntry(field, Names::V) && !IsSwitchedAfterValue(button)) continue;
    if (!seen.insert(field.value).second) continue;
    Atom const value = GetName(GetEntry(field, Names::V));
    Atom chosen = StateOf(button);  // its field may not list it
    ForEachWidget(field, [&](QorObj one) {
      Atom const state = StateOf(one);
      if (state == Names::Off) return;
      if (IsSwitched(one) || (chosen == Names::Off && state == value)) chosen = state;
    });
    bool const isSame = chosen == value || (chosen == Names::Off && value == Atom::Empty);
    if (!isSame) additions.Put(field, Names::V, NewName({}, chosen));
    ForEachWidget(field, [&](QorObj one) {  // some programs write it there alone
      bool const isOwn = one != field && FieldOf(one) == field && HasEntry(one, Names::V);
      if (isOwn && GetName(GetEntry(one, Names::V)) != chosen) additions.Put(one, Names::V, NewName({}, chosen));
    });
  }
}

// Files may say the old value more than once: at the widgets of the field, too, with fonts and colors, and as the
// places of what is chosen. Programs differ in which they read.
void FilledFields::DropOldValues(Additions& additions, std::vector<QorObj> const& changed) {
  CopiedFields const& copied = document_.Part<CopiedFields>();
  for (QorObj const holder : changed) {
    if (!IsDictionary(holder) || !IsField(holder)) continue;
    if (!copied.HasNewEntry(holder, Names::V)) {
      ForEachWidget(holder, [&](QorObj one) {
        bool const isHidden = one != holder && HasEntry(one, Names::V) && HolderOfValue(one) == holder;
        if (isHidden) additions.Put(one, Names::V, {});
      });
      continue;
    }
    QorObj const field = FieldOf(holder);
    if (!IsDictionary(field)) continue;
    if (!copied.HasNewEntry(field, Names::V)) additions.Put(field, Names::V, GetEntry(holder, Names::V));
    auto const drop = [&](QorObj one) {
      if (FieldOf(one) != field) return;  // a group of fields can have a value, too, which is none of theirs
      if (one != field && HasEntry(one, Names::V)) additions.Put(one, Names::V, {});
      for (Atom const key : {Names::I, MakeAtom("RV")}) {
        if (HasEntry(one, key) && !copied.HasNewEntry(one, key)) additions.Put(one, key, {});
      }
    };
    drop(field);
    ForEachWidget(field, drop);
  }
}

// Some programs write widgets into the page itself, which then counts as what has changed.
static void AddInnerWidgets(std::vector<QorObj>& changed) {
  for (size_t i = 0, count = changed.size(); i < count; i++) {
    QorObj const annotations = IsDictionary(changed[i]) ? GetEntry(changed[i], Names::Annots) : changed[i];
    for (int32_t j = 0; IsArray(annotations) && j < CountItems(annotations); j++) {
      QorObj const widget = GetItem(annotations, j);
      if (!IsIndirect(widget) && IsDictionary(widget) && IsWidget(widget)) changed.push_back(widget);
    }
  }
}

// All that callers have changed of the fields that these widgets show, on other pages, too.
std::vector<QorObj> FilledFields::ChangedFieldsOf(std::vector<QorObj> const& widgets) const {
  std::vector<QorObj> changed;
  std::unordered_set<uint64_t> seen;
  auto const add = [&](QorObj one) {
    if (seen.insert(one.value).second && (HasChanged(one) || HasSetValue(one))) changed.push_back(one);
  };
  for (QorObj const widget : widgets) {
    QorObj const field = FieldOf(widget);
    bool const isKnown = seen.count(field.value);
    add(widget);
    if (isKnown) continue;
    ForEachWidget(field, add);
    ClimbFields(field, [&add](QorObj one) {
      add(one);
      return true;
    });
  }
  return changed;
}

void FilledFields::Add(Additions& additions) {
  ObjectStore& store = document_.Store();
  Tolerance const tolerance(store, Damage::Accept);
  std::unordered_set<uint64_t> wanted;  // widgets, if not all are
  std::vector<QorObj> const* const pages = PageAdditions::WantedOf(document_);
  std::optional<std::vector<QorObj>> found;
  auto const widgetsThere = [&]() -> std::vector<QorObj> const& {
    if (!found) found = WidgetsOn(document_, pages ? *pages : document_.Part<Pages>().All());
    return *found;
  };
  if (pages) {
    for (QorObj const widget : widgetsThere()) wanted.insert(widget.value);
  }
  auto const changed = [&] {
    if (pages) return ChangedFieldsOf(widgetsThere());
    std::vector<QorObj> objects = store.ChangedObjects();
    AddInnerWidgets(objects);
    return objects;
  };
  std::unordered_map<uint64_t, std::vector<QorObj>> shown;  // by their field
  auto const forEachWanted = [&](QorObj field, std::function<void(QorObj widget)> const& procedure) {
    std::unordered_set<uint64_t> listed;
    ForEachWidget(field, [&](QorObj widget) {
      listed.insert(widget.value);
      if (!pages || wanted.count(widget.value)) procedure(widget);
    });
    if (IsWidget(field) || !IsField(field)) return;
    // Programs that copy pages leave widgets there that their field does not list.
    if (shown.empty()) {
      for (QorObj const widget : widgetsThere()) shown[FieldOf(widget).value].push_back(widget);
    }
    for (QorObj const widget : shown[field.value]) {
      if (!listed.count(widget.value)) procedure(widget);
    }
  };
  AddChosenValues(additions, changed());
  DropOldValues(additions, changed());
  std::vector<QorObj> widgets;
  std::unordered_set<uint64_t> seen;  // the same
  std::vector<std::pair<QorObj, Atom>> buttons;
  std::vector<QorObj> switches;
  std::vector<Signs> signs;
  auto const addSign = [&](QorObj button, Atom state) {
    if (!seen.insert(button.value).second) return;
    signs.push_back({button, {state == Names::Off ? NewStateOf(button) : state, Names::Off}});
  };
  std::vector<std::pair<QorObj, QorObj>> values;
  CopiedFields const& copied = document_.Part<CopiedFields>();
  bool isFilledIn = false;
  std::vector<QorObj> fields = changed();
  auto const mayBeStyle = [](QorObj one) {
    if (IsNew(one)) return false;  // such as the opacity of a watermark
    return IsDictionary(one) && (HasEntry(one, Names::BG) || HasEntry(one, Names::BC) || HasEntry(one, Names::CA));
  };
  if (pages || std::any_of(fields.begin(), fields.end(), mayBeStyle)) {
    std::copy_if(widgetsThere().begin(), widgetsThere().end(), std::back_inserter(fields), HasNewStyleObject);
  }
  for (QorObj const field : fields) {
    if (!IsDictionary(field)) continue;
    bool const hasChanged = copied.HasNewEntry(field, Names::V);
    isFilledIn |= hasChanged && IsField(field) && !copied.ShowsValue(field).value_or(false);
    bool const mayNameState = hasChanged && !copied.IsSettled(field);  // else it may name a button that has gone
    if (QorObj const proper = mayNameState ? ProperValue(field) : QorObj(); !IsNull(proper)) {
      values.push_back({field, proper});
    }
    forEachWanted(field, [&](QorObj button) {
      if (HasOldSign(button) && seen.insert(button.value).second) signs.push_back({button, StatesOf(button)});
      bool const isUndrawn = IsUndrawn(button);
      bool const isSet = hasChanged || HasChanged(button, Names::AS) || IsSwitched(button);
      if (!HasStates(button) || !(isUndrawn || isSet || HasOldState(button))) return;
      switches.push_back(button);
      Atom const state = StateOf(button);
      if (state != GetName(GetEntry(button, Names::AS))) buttons.push_back({button, state});
      bool const isShown = HasNormalLook(button) && (HasLookFor(button, state) || !HasOpenState(button));
      if (!isUndrawn && (state == Names::Off || isShown)) return;
      addSign(button, state);
    });
    if (!HasText(field) && !IsPlainPushButton(field)) continue;
    forEachWanted(field, [&](QorObj widget) {
      if (NeedsLook(widget) && seen.insert(widget.value).second) widgets.push_back(widget);
    });
  }
  for (auto const& [field, value] : values) additions.Put(field, Names::V, value);
  // Viewers that are asked for looks draw all of them anew, often without the letters that their own fonts lack, and
  // those that other forms brought along.
  bool const isAsked = AsksForLooks(document_) && (isFilledIn || copied.AreFormsMixed());
  bool const isSigned = isAsked && HasSignature(document_);  // perhaps with a lock on all fields but the one filled in
  bool areButtonsDrawn = true;
  auto const takeToo = [&](QorObj one) {
    if (!IsWidget(one)) return;
    if (HasStates(one) && !isSigned) switches.push_back(one);
    if (IsRight(one)) {
      bool const hasNoSign = HasStates(one) && !NeedsNoViewer(one);
      if (hasNoSign && IsWishOfCallers(document_)) addSign(one, StateOf(one));
      return;
    }
    QorObj const look = GetEntry(GetEntry(one, Names::AP), Names::N);
    if (!HasText(one) && (seen.count(one.value) || NeedsNoViewer(one))) return;
    if (HasStates(one) && !HasNormalLook(one) && !isSigned) {  // some programs name its states alone
      buttons.push_back({one, StateOf(one)});
      return addSign(one, buttons.back().second);
    }
    if (!HasText(one) && (isSigned || !IsPlainPushButton(one))) {
      areButtonsDrawn = false;
    } else if (!IsCallersOwn(look) && seen.insert(one.value).second) {
      widgets.push_back(one);
    }
  };
  if (isAsked) std::for_each(widgetsThere().begin(), widgetsThere().end(), takeToo);
  bool areAllMade = GiveLooks(widgets, [&](QorObj owner, Atom key, QorObj value) { additions.Put(owner, key, value); });
  areAllMade &= GiveSigns(additions, signs);
  for (QorObj const button : switches) HoldLooks(additions, button);
  for (auto const& [button, state] : buttons) additions.Put(button, Names::AS, NewName({}, state));
  if (isAsked && areAllMade && areButtonsDrawn) {
    additions.Put(GetEntry(store.Catalog(), Names::AcroForm), Names::NeedAppearances, {});
  }
  bool const hasOtherPages = HasChanged(GetEntry(store.Catalog(), Names::Pages), Names::Count);
  if (isFilledIn || hasOtherPages) DropXfa(additions);
}

// Viewers that know XFA would show the old values, and fields on the pages that had their numbers. Some documents have
// nothing else to show.
void FilledFields::DropXfa(Additions& additions) {
  QorObj const catalog = document_.Store().Catalog(), form = GetEntry(catalog, Names::AcroForm);
  if (!IsDictionary(form) || !HasEntry(form, Names::XFA) || HasChanged(form, Names::XFA)) return;
  if (!GetBoolean(GetEntry(catalog, MakeAtom("NeedsRendering")))) additions.Put(form, Names::XFA, {});
}

void FilledFields::RenewLooks() {
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  std::vector<QorObj> widgets;
  ForEachField(document_, [&](QorObj field) {
    if (!HasOldLook(field)) return;
    bool isSame = true;
    bool const isRead = Attempt([&] {
      constexpr size_t kMost = 1 << 20;
      // The fonts at hand may lack letters that the old look has.
      std::u16string const value = WithoutBlanks(TextOfValue(InheritedEntry(field, Names::V), kMost)),
                           seen = TextIn(document_, MakeFieldLook(document_, field));
      ForEachLook(field, [&](Look const& look) {
        std::u16string const old = TextIn(document_, look.form);
        isSame = isSame && (old == value || old == seen);
      });
    });
    if (!isRead || !isSame) widgets.push_back(field);
  });
  GiveLooks(widgets, PutEntry);
}
