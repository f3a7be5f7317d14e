/*
 * Keeps a document's form consistent while fields and widgets are copied in, filled in or removed,
 * and works out which state a button shows. AddFields attaches copied fields, with free names from
 * FieldNames and fonts from FontBringer; RemoveWidgets takes widgets out together with parents
 * left empty. CopiedFields remembers hashes of what copies came with, so that later changes can be
 * told from the copying. For buttons, HolderOfValue finds the value, StateNamedBy translates it,
 * HasOldState decides whether it beats the button's own state, and StateOf and FollowValue apply
 * the outcome.
 */
#include "engine/structure/form_fields.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <set>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/objects/damage.h"
#include "engine/objects/inner_changes.h"
#include "engine/objects/watch.h"
#include "engine/structure/default_appearance.h"
#include "engine/structure/looks.h"
#include "engine/structure/signatures.h"
#include "engine/writing/spelling.h"

namespace {

constexpr int kMostLevels = 100;

using Objects = std::unordered_set<uint64_t>;

QorObj Form(Document& document) { return GetEntry(document.Store().Catalog(), Names::AcroForm); }
QorObj NormalLook(QorObj widget) { return GetEntry(GetEntry(widget, Names::AP), Names::N); }

// Both ways remove repeated items too. Up to eight objects are searched for one by one, each until
// it is found no more. A larger set is looked up during one pass from the end, so that a removal
// does not shift items still to be visited.
void RemoveItems(QorObj array, Objects const& objects) {
  constexpr size_t kFew = 8;
  if (objects.size() <= kFew) {  // of maybe very many
    for (uint64_t const object : objects) {
      for (int32_t i; (i = FindItem(array, {{object}})) >= 0;) RemoveItem(array, i);
    }
    return;
  }
  for (int32_t i = CountItems(array); i-- > 0;) {
    if (objects.count(GetItem(array, i).value)) RemoveItem(array, i);
  }
}

// ---- Fonts of default appearances -----------------------------------------------------------------------------------

QorObj NeedForm(Document& document) {
  QorDoc const store = document.Store().Handle();
  if (!IsDictionary(Form(document))) {
    PutEntry(document.Store().Catalog(), Names::AcroForm, NewDictionary(store, Indirect::Yes));
  }
  NeedArray(store, Form(document), Names::Fields);
  return Form(document);
}

// Gives copied fields the fonts of their form, under new names where the old ones stand for something else.
class FontBringer {
 public:
  // The target must have its form already, from NeedForm. `bring` is kept by reference and has to
  // outlive this object.
  FontBringer(Document& source, Document& target, std::function<QorObj(QorObj)> const& bring)
      : store_(target.Store().Handle()),
        source_(GetEntry(GetEntry(Form(source), Names::DR), Names::Font)),
        target_(NeedDictionary(store_, NeedDictionary(store_, Form(target), Names::DR), Names::Font)),
        bring_(bring) {}

  // Reads the field's own DA, not an inherited one, and swaps just the characters of the font
  // name, so the rest stays as spelled. That is why AddFields puts the form's DA into outermost
  // fields before it calls this.
  void Bring(QorObj field) {
    std::string text(GetString(GetEntry(field, Names::DA)));
    DefaultAppearance const look = ReadDefaultAppearance(text);
    if (look.font.empty()) return;
    Atom const name = KeyIn(target_, look.font), newName = NewName(name, field);
    if (newName == name) return;
    std::string spelled;
    SpellName(newName, spelled);
    text.replace(look.fontStart, look.fontEnd - look.fontStart, spelled);
    PutEntry(field, Names::DA, NewString(store_, text));
  }

 private:
  // Looks the font up in the source form first, then in the DR that came along with the field,
  // which needs no copying. A name that leads to no font dictionary stays. Answers are kept by
  // font, so many fields with one font add it once.
  Atom NewName(Atom name, QorObj field) {
    QorObj font = GetEntry(source_, name);
    bool const isOfForm = IsDictionary(font);
    if (!isOfForm) font = GetEntry(GetEntry(InheritedEntry(field, Names::DR), Names::Font), name);  // its own has come
    if (!IsDictionary(font)) return name;
    if (auto const found = names_.find(font.value); found != names_.end()) return found->second;
    Atom newName = name;
    Atom const baseFont = GetName(GetEntry(font, Names::BaseFont));
    // A taken name is shared when both fonts have the same BaseFont. Otherwise a number is tried:
    // if "Helv" stands for another font in the target, the new one becomes "Helv_2", or "Helv_3"
    // if that is taken by yet another.
    for (int i = 2; HasEntry(target_, newName); i++) {
      QorObj const other = GetEntry(target_, newName);
      if (GetName(GetEntry(other, Names::BaseFont)) == baseFont) return names_[font.value] = newName;
      newName = KeyIn(target_, std::string(AtomText(name)) + "_" + std::to_string(i));
    }
    PutEntry(target_, newName, isOfForm ? bring_(font) : font);
    return names_[font.value] = newName;
  }

  QorDoc const store_;
  QorObj const source_, target_;
  std::function<QorObj(QorObj)> const& bring_;
  std::unordered_map<uint64_t, Atom> names_;  // by the fonts
};

// Every field and widget below the form, and those that have gone from there.
class FieldList : public DocumentPart {
 public:
  explicit FieldList(Document& document) : document_(document), watch_(document.Store()) {}

  // Goes on from what has changed, since copies of pages change fields for a while.
  Objects const& Read() {
    Tolerance const tolerance(document_.Store(), Damage::Accept);
    std::vector<QorObj> open = watch_.TakeChanges();
    // isRead_ is false during the walk, so one that fails halfway starts again from the catalog
    // next time. After a complete walk just the changed objects are opened again, and fields that
    // were found once stay in the set.
    if (!std::exchange(isRead_, false)) {
      fields_.clear();
      open = {document_.Store().Catalog()};
    }
    while (!open.empty()) {
      QorObj const object = open.back();
      open.pop_back();
      watch_.Add(object);
      QorObj const catalog = document_.Store().Catalog(), form = Form(document_);
      if (object == catalog && form != catalog) open.push_back(form);  // damaged files may take one for the other
      for (QorObj const kids : {object, GetEntry(object, Names::Kids), GetEntry(object, Names::Fields)}) {
        if (!IsArray(kids)) continue;
        watch_.Add(kids);
        for (int32_t i = 0; i < CountItems(kids); i++) {
          QorObj const field = GetItem(kids, i);
          if (IsDictionary(field) && fields_.insert(field.value).second) open.push_back(field);
        }
      }
    }
    isRead_ = true;
    return fields_;
  }

 private:
  Document& document_;
  ObjectWatch watch_;
  bool isRead_ = false;
  Objects fields_;
};

// The names of the outermost fields. Many pages may be inserted, and their fields be filled in between.
class FieldNames : public DocumentPart {
 public:
  explicit FieldNames(Document& document) : document_(document), watch_(document.Store()) {}

  // Reads all names again unless IsCurrent could bring them up to date. roots_ is empty until the
  // end, so that a reading that fails is not taken for a complete one.
  void Refresh() {
    if (IsCurrent()) return;
    QorObj const roots = GetEntry(Form(document_), Names::Fields);
    roots_ = {};
    watch_.Clear();
    watch_.Add(roots);
    names_.clear();
    gone_.clear();
    taken_.clear();
    numbers_.clear();
    for (int32_t i = 0; i < CountItems(roots); i++) {
      QorObj const field = GetItem(roots, i);
      watch_.Add(field);
      SetName(field, GetText(field, Names::T));
    }
    roots_ = roots;
  }

  // The field becomes an outermost one. When its name is taken, it gets a number, but no name that others of its form
  // have: scripts could not tell them apart. `twin` is the copy of one that had the same name in that form; null for
  // none. Answers the name.
  std::u16string Add(QorObj field, FieldNames const& others, RenamedField const* twin) {
    std::u16string const name = GetText(field, Names::T);
    std::u16string unique = name;
    if (twin && GetText(twin->field, Names::T) == twin->name) {
      unique = twin->name;  // viewers take them for one field, such as radio buttons without a parent
      if (unique != name) PutText(field, Names::T, unique);
    } else if (!name.empty() && taken_.count(name)) {
      // Counting goes on from the last number given, so many copies do not each start at 2. With
      // "a" taken here and "a_2" in the other form, the first copy becomes "a_3", and 3 is kept.
      int& number = numbers_.try_emplace(name, 1).first->second;
      while (taken_.count(unique) || others.taken_.count(unique)) {
        unique = name + u"_" + Utf8ToUtf16(std::to_string(++number));
      }
      PutText(field, Names::T, unique);
    }
    SetName(field, unique);
    Append(roots_, field);
    watch_.Add(field);
    return unique;
  }

  bool HasSeveral(std::u16string const& name) const {
    auto const found = taken_.find(name);
    return found != taken_.end() && found->second > 1;
  }

  // As FindOutermostField.
  std::optional<QorObj> Find(std::u16string const& name) const {
    // No value means that no outermost field has the name; a null object means that one cannot be
    // singled out. That is so when several share it, or when "a_2" exists beside "a", as a
    // numbered copy would.
    auto const found = taken_.find(name);
    if (found == taken_.end()) return std::nullopt;
    if (found->second > 1 || taken_.count(name + u"_2")) return QorObj();
    for (auto const& [field, known] : names_) {
      if (known == name) return QorObj{field};
    }
    return QorObj();
  }

  void Accept() { watch_.Accept(); }

  // `remove` takes these fields out of the document. The names of all others need not be read again then.
  void Remove(Objects const& fields, std::function<void()> const& remove) {
    // Asked before `remove`, because taking fields out changes the array of roots and would make
    // the names look outdated. If they already were, nothing is repaired here and the next Refresh
    // reads them all.
    bool const wasCurrent = !IsNull(roots_) && IsCurrent();
    remove();
    if (!wasCurrent) return;
    for (uint64_t const field : fields) {
      auto const known = names_.find(field);
      if (known == names_.end() || !gone_.insert(field).second) continue;
      FreeNumber(known->second);
      SetName({field}, {});
    }
    Accept();
  }

 private:
  // A known field that has changed just gets its name read again. Another array of roots, or a
  // change to something that is no known field, such as that array itself, makes the list
  // outdated.
  bool IsCurrent() {
    bool isCurrent = GetEntry(Form(document_), Names::Fields) == roots_;
    for (QorObj const changed : watch_.TakeChanges()) {
      if (gone_.count(changed.value)) continue;
      isCurrent = isCurrent && names_.count(changed.value);
      if (isCurrent) SetName(changed, GetText(changed, Names::T));
    }
    if (!isCurrent) roots_ = {};
    return isCurrent;
  }

  // The next copy gets it again: "a_7".
  void FreeNumber(std::u16string const& name) {
    // When "a_7" goes, the last number of "a" drops to 6 at most, and the next copy tries 7.
    // Higher numbers that are still taken are skipped by the loop in Add. A name whose stem has
    // had no number is left alone.
    size_t const end = name.rfind(u'_');
    auto const last = end == std::u16string::npos ? numbers_.end() : numbers_.find(name.substr(0, end));
    if (last == numbers_.end()) return;
    std::string const digits = Utf16ToUtf8(name.substr(end + 1));
    int number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    if (number > 1) last->second = std::min(last->second, number - 1);
  }

  void SetName(QorObj field, std::u16string const& name) {
    std::u16string& known = names_[field.value];
    // Counts are erased at zero, so that a key in taken_ means the name is in use. Empty names are
    // not counted, hence a new field, whose entry starts empty, takes nothing away.
    if (auto const found = taken_.find(known); found != taken_.end() && !--found->second) taken_.erase(found);
    if (!name.empty()) taken_[name]++;
    known = name;
  }

  Document& document_;
  QorObj roots_;
  ObjectWatch watch_;                                   // of the fields
  std::unordered_map<uint64_t, std::u16string> names_;  // by the field; empty: it has none, or is gone
  Objects gone_;                                        // those of them that were removed
  std::unordered_map<std::u16string, int> taken_;       // by how many fields
  std::unordered_map<std::u16string, int> numbers_;     // the last one that a name got
};

}  // namespace

QorObj FieldAbove(QorObj field) {
  QorObj const above = GetEntry(field, Names::Parent);
  if (!IsDictionary(above)) return {};
  // A damaged file may name a page or something else as the parent. It passes for a field without
  // a Type, as an annotation, or with a name of its own; else the climb ends.
  Atom const type = GetName(GetEntry(above, Names::Type));
  return type == Atom::Empty || type == Names::Annot || HasEntry(above, Names::T) ? above : QorObj();
}

QorObj InheritedEntry(QorObj field, Atom key) {
  QorObj found;
  ClimbFields(field, [&](QorObj one) {
    QorObj const value = GetEntry(one, key);
    if (!IsNull(value)) found = value;
    return IsNull(value);
  });
  return found;
}

// Kids without a name are mere widgets of the field above, so the climb ends at the first T.
// Without one it ends at the topmost parent, or after kMostLevels steps where parents form a ring.
QorObj FieldOf(QorObj widget) {
  QorObj field = widget;
  for (int level = 0; level < kMostLevels && !HasEntry(field, Names::T) && HasEntry(field, Names::Parent); level++) {
    field = GetEntry(field, Names::Parent);
  }
  return field;
}

// The nearest field with a V is the holder at first, and the climb then goes on as far as the next
// field with a name. One above takes over when its value was set by callers no earlier, or when
// the holder has lost its V. If a nameless kid has its V from the file (time 0) and the parent was
// set at time 5, the parent holds it; had the kid been set at 7, the kid would. Null if there is
// none.
QorObj HolderOfValue(QorObj field) {
  CopiedFields const& copied = Document::Of(field).Part<CopiedFields>();
  QorObj holder;
  uint32_t lastTime = 0;
  ClimbFields(field, [&](QorObj one) {
    bool const isFirst = IsNull(holder) && HasEntry(one, Names::V);
    uint32_t const time = TimeOfCallersEntry(one, Names::V);
    // They may set the one there was, which hid behind another. One that is gone may have gone to the field above it.
    bool const isSet = copied.HasNewEntry(one, Names::V) || (time && HasEntry(one, Names::V));
    if (isFirst || (isSet && (time >= lastTime || !HasEntry(holder, Names::V)))) {
      holder = one;
      lastTime = time;
    }
    return IsNull(holder) || !HasEntry(one, Names::T);
  });
  return holder;
}

QorObj ValueOf(QorObj field) {
  QorObj const holder = HolderOfValue(field);
  return IsNull(holder) ? holder : GetEntry(holder, Names::V);
}

bool HasStates(QorObj field) {
  auto const flags = static_cast<uint32_t>(GetInteger(InheritedEntry(field, Names::Ff)));
  return GetName(InheritedEntry(field, Names::FT)) == Names::Btn && !(flags & kPushButton);
}

std::vector<double> ColorOfText(std::string_view appearance) {
  std::vector<double> color = ReadDefaultAppearance(appearance).color;
  // Black is the same as no color: {0}, {0, 0, 0} and, with four inks, {0, 0, 0, 1} come out
  // empty, so styles that differ just in how they write black compare equal.
  std::vector<double> const black =
      color.size() == 4 ? std::vector<double>{0, 0, 0, 1} : std::vector<double>(color.size());
  if (color == black) color.clear();
  return color;
}

int CountCells(QorObj field) {
  constexpr uint32_t kOthers = kMultiline | kPassword;
  constexpr int kMost = 1000;
  auto const flags = static_cast<uint32_t>(GetInteger(InheritedEntry(field, Names::Ff)));
  bool const hasCells = (flags & (kComb | kOthers)) == kComb && GetName(InheritedEntry(field, Names::FT)) == Names::Tx;
  int const count = hasCells ? GetInteger(InheritedEntry(field, Names::MaxLen)) : 0;
  return count > 0 && count <= kMost ? count : 0;
}

bool HasLookFor(QorObj button, Atom state) {
  QorObj const looks = NormalLook(button);
  return IsDictionary(looks) && HasEntry(looks, state);
}

static Atom OpenState() { return MakeAtom("XXOpenState"); }  // an entry that other programs ignore

void LeaveStateOpen(QorObj look) { PutEntry(look, OpenState(), NewBoolean({}, true)); }

// True without an appearance, or when one of the looks bears the mark of LeaveStateOpen. An
// appearance that is a single look, and no dictionary of them by state, gives false.
bool HasOpenState(QorObj button) {
  QorObj const looks = NormalLook(button);
  if (!IsDictionary(looks)) return IsNull(looks);
  return !EnumerateEntries(looks, [](QorObj, QorObj look) { return !HasEntry(look, OpenState()); });
}

namespace {

// Callers may have given a text or a number for the name.
Atom NameIn(QorObj field, QorObj value) {
  if (TypeOf(value) == ObjectType::Integer) return KeyIn(field, std::to_string(GetInteger(value)));
  if (TypeOf(value) != ObjectType::String) return GetName(value);
  return KeyIn(field, Utf16ToUtf8(DecodeTextString(GetString(value))));
}

// In small letters, and without the blanks that databases fill up their columns with.
std::string PlainWord(Atom name) {
  std::string_view text = AtomText(name);
  while (!text.empty() && text.back() == ' ') text.remove_suffix(1);
  while (!text.empty() && text.front() == ' ') text.remove_prefix(1);
  std::string word(text);
  std::transform(word.begin(), word.end(), word.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
  return word;
}

// What a word says that programs answer a question with. Numbers may as well be the places of buttons.
std::optional<bool> AnswerOf(std::string const& word) {
  static std::set<std::string_view> const kYes{"true", "yes", "y", "on", "x", "checked"}, kNo{"false", "no", "n"};
  if (kYes.count(word)) return true;
  if (kNo.count(word)) return false;
  return {};
}

// The one that a button has a look for beside "Off"; empty for none.
Atom OnStateOf(QorObj button) {
  Atom on = Atom::Empty;
  EnumerateEntries(NormalLook(button), [&on](QorObj state, QorObj) {
    if (GetName(state) != Names::Off) on = GetName(state);
    return on == Atom::Empty;
  });
  return on;
}

// Buttons of a group that have no looks are called by their places.
bool IsPlaceOf(QorObj button, Atom value) {
  QorObj const buttons = GetEntry(FieldOf(button), Names::Kids);
  int place = -1;
  std::string_view const name = AtomText(value);
  std::from_chars(name.data(), name.data() + name.size(), place);
  // Writing the number back rejects "02" and "2a". "2" then has to be the third kid itself, and no
  // button of the group may have a look of that name, since it would be a state and no place.
  if (std::to_string(place) != name || GetItem(buttons, place) != button) return false;
  for (int32_t i = 0; i < CountItems(buttons); i++) {
    if (HasLookFor(GetItem(buttons, i), value)) return false;
  }
  return true;
}

// Of the same field, but for this one.
bool HasTwin(QorObj button, std::function<bool(QorObj twin, Atom state)> const& accepts) {
  if (HasEntry(button, Names::T)) return false;  // fields may lie beside each other below one name
  QorObj const buttons = GetEntry(GetEntry(button, Names::Parent), Names::Kids);
  for (int32_t i = 0; i < CountItems(buttons); i++) {
    QorObj const twin = GetItem(buttons, i);
    // The button itself is passed off as having no state, which skips it. `accepts` is asked just
    // about twins that are on.
    Atom const state = twin == button ? Atom::Empty : GetName(GetEntry(twin, Names::AS));
    if (state != Atom::Empty && state != Names::Off && accepts(twin, state)) return true;
  }
  return false;
}

// When callers have last set the value of its field, wherever that lies.
uint32_t TimeOfValue(QorObj button) {
  uint32_t time = 0;
  ClimbFields(button, [&time](QorObj one) {
    time = std::max(time, TimeOfCallersEntry(one, Names::V));
    return !HasEntry(one, Names::T);
  });
  return time;
}

// Whether callers have set its state, and after that the value of its field to one that is known there and says another
// thing.
bool IsOverruled(QorObj button) {
  uint32_t const time = TimeOfCallersEntry(button, Names::AS);
  if (!time || TimeOfValue(button) < time) return false;
  QorObj const field = FieldOf(button), buttons = GetEntry(field, Names::Kids), value = ValueOf(button);
  Atom const old = GetName(GetEntry(button, Names::AS)), state = StateNamedBy(value, field);
  bool const isOn = HasLookFor(button, state);
  if (old == (isOn ? state : Names::Off) || old == NameIn(field, value)) return false;
  // A value that no button of the group knows does not overrule. With looks "A" and "B" in the
  // group, a later "B" overrules a button set to "A", while "C" leaves it on.
  bool isKnown = isOn || state == Names::Off || state == Atom::Empty;
  for (int32_t i = 0; i < CountItems(buttons) && !isKnown; i++) isKnown = HasLookFor(GetItem(buttons, i), state);
  return isKnown;
}

// Buttons may share the name of their state: the one that callers have switched on counts then.
bool IsAnotherOn(QorObj button, Atom state) {
  CopiedFields const& copied = Document::Of(button).Part<CopiedFields>();
  return HasTwin(button, [&](QorObj twin, Atom other) { return other == state && !copied.IsFollower(twin); });
}

// Whether it was on until its field had another value for a while.
bool HasGoneOff(QorObj button) {
  CopiedFields const& copied = Document::Of(button).Part<CopiedFields>();
  return copied.IsFollower(button) && copied.HasNewEntry(button, Names::AS);
}

// Whether it is still on, although callers have chosen another one of its group since.
bool IsOutdone(QorObj button) {
  CopiedFields const& copied = Document::Of(button).Part<CopiedFields>();
  Atom const state = GetName(GetEntry(button, Names::AS));
  if (state == Atom::Empty || state == Names::Off) return false;
  uint32_t const time = TimeOfCallersEntry(button, Names::AS);
  // Without a noted time a changed state cannot be compared with those of its twins, so it stands.
  // Followers are excepted, as their change came from the value.
  if (!time && copied.HasNewEntry(button, Names::AS) && !copied.IsFollower(button)) return false;
  return HasTwin(button, [&](QorObj twin, Atom other) {
    return other != state && IsSwitched(twin) && TimeOfCallersEntry(twin, Names::AS) >= time;
  });
}

// Whether the last that callers have set is the value of its field, to what it was already, while no button is on:
// forms with XFA have values that none shows.
bool IsChosenAgain(QorObj button) {
  QorObj const group = HolderOfValue(button), buttons = GetEntry(GetEntry(button, Names::Parent), Names::Kids);
  uint32_t const time = TimeOfCallersEntry(group, Names::V);
  // Setting a value to what it was leaves no difference to detect, so the time of the setting has
  // to tell. It stops counting when this button or one beside it was set later.
  if (!time || !HasSetValue(group) || IsNew(group) || TimeOfCallersEntry(button, Names::AS) > time) return false;
  for (int32_t i = 0; i < CountItems(buttons); i++) {
    if (TimeOfCallersEntry(GetItem(buttons, i), Names::AS) > time) return false;
  }
  return !HasTwin(button, [](QorObj, Atom) { return true; });
}

}  // namespace

// Equal values give equal hashes however they are written: 1 and 1.0, or one text in two
// encodings. Arrays are mixed item by item, so that their order counts, down to the depth of
// `levels`; below that GetHash decides.
uint32_t HashOfValue(QorObj value, int levels) {
  ObjectType const type = TypeOf(value);
  if (type == ObjectType::String) {  // texts come in different encodings, and numbers with different digits
    return static_cast<uint32_t>(std::hash<std::u16string>()(DecodeTextString(GetString(value))));
  }
  if (type == ObjectType::Integer || type == ObjectType::Real) {
    return static_cast<uint32_t>(std::hash<double>()(GetDouble(value)));
  }
  if (!IsArray(value) || !levels) return GetHash(value);
  uint32_t hash = 1;
  for (int32_t i = 0; i < CountItems(value); i++) hash = 31 * hash + HashOfValue(GetItem(value, i), levels - 1);
  return hash;
}

// The places of a group's texts for its buttons. States are these places as numbers where buttons have gone, as with
// their pages; other names do not tell them then.
static int32_t PlaceOfText(QorObj texts, int32_t buttons, int32_t index, Atom state) {
  // With no more texts than buttons they match by index. With five texts and three buttons left,
  // of the states "0", "3" and "4", the second button has the text at 3. The answer is -1 for a
  // state that is no plain number.
  if (CountItems(texts) <= buttons) return index;
  int32_t place = -1;
  std::string_view const name = AtomText(state);
  std::from_chars(name.data(), name.data() + name.size(), place);
  return std::to_string(place) == name ? place : -1;
}

// Tries the sure readings before the guesses: the text that readers see at a button, a look of
// that very name, the name without its slashes, the name in the older encoding, then words alike
// but for case and blanks, and at last answers such as "true". What nothing matches usually comes
// back as the name it was, so the answer may be a state that no button has a look for.
Atom StateNamedBy(QorObj value, QorObj field) {
  constexpr int32_t kMostButtons = 100;
  bool const isSwitch = TypeOf(value) == ObjectType::Boolean;
  Atom const name = isSwitch ? MakeAtom(GetBoolean(value) ? "true" : "false") : NameIn(field, value);
  if (name == Atom::Empty || name == Names::Off) return name;
  QorObj const kids = GetEntry(field, Names::Kids), texts = InheritedEntry(field, Names::Opt);
  int32_t const count = std::clamp(CountItems(kids), 1, kMostButtons);
  std::vector<QorObj> buttons;
  for (int32_t i = 0; i < count; i++) buttons.push_back(CountItems(kids) ? GetItem(kids, i) : field);
  auto const has = [&buttons](Atom state) {
    return std::any_of(buttons.begin(), buttons.end(), [state](QorObj one) { return HasLookFor(one, state); });
  };
  std::vector<Atom> names;  // that the buttons have for readers
  for (int32_t i = 0; i < count; i++) {
    int32_t const place = PlaceOfText(texts, std::max(CountItems(kids), 1), i, OnStateOf(buttons[i]));
    names.push_back(place >= 0 && place < CountItems(texts) ? NameIn(field, GetItem(texts, place)) : Atom::Empty);
  }
  Atom shown = Atom::Empty;  // of the button that readers see under that text
  for (int32_t i = 0; i < count && shown == Atom::Empty; i++) {
    if (names[i] != name) continue;
    shown = OnStateOf(buttons[i]);
    if (shown == Atom::Empty && count > 1) shown = KeyIn(field, std::to_string(i));
  }
  // Of five grades, that of the state "1" is often the one that is shown as "2".
  bool const isText = TypeOf(value) != ObjectType::Name;
  // With states "0" to "4" shown as "1" to "5", the text "2" means the second button, of the state
  // "1". The name "2" is a state that exists, and stays.
  if (shown != Atom::Empty && (isText || !has(name))) return shown;
  if (has(name)) return name;
  // Other programs tell names with their slash, as in "/Yes" and "/Off".
  std::string const text(AtomText(name));
  if (size_t const start = text.find_first_not_of('/'); start != 0 && start != text.npos) {
    return StateNamedBy(NewName({}, KeyIn(field, text.substr(start))), field);
  }
  // Names have no encoding: older programs write them as they write texts.
  if (auto const old = EncodePdfDoc(Utf8ToUtf16(AtomText(name))); old && has(KeyIn(field, *old))) {
    return KeyIn(field, *old);
  }
  std::string const word = PlainWord(name);
  if (word.empty()) return Atom::Empty;
  std::optional<bool> const answer = AnswerOf(word);
  std::set<Atom> alike, sameAnswers, otherAnswers;
  for (int32_t i = 0; i < count; i++) {
    Atom const state = OnStateOf(buttons[i]);
    if (state == Atom::Empty) continue;
    std::string const called = PlainWord(state), text = PlainWord(names[i]);
    if (called == word || text == word) alike.insert(state);
    std::optional<bool> const own = answer ? AnswerOf(text.empty() ? called : text) : answer;
    if (own) (own == answer ? sameAnswers : otherAnswers).insert(state);
  }
  if (alike.size() == 1) return *alike.begin();
  Atom const on = OnStateOf(buttons[0]);
  // The buttons have different states, so "true" can choose one just when exactly one state says
  // yes and another says no: of "Y" and "N" it means "Y".
  if (std::any_of(buttons.begin(), buttons.end(), [on](QorObj one) { return OnStateOf(one) != on; })) {
    return sameAnswers.size() == 1 && !otherAnswers.empty() ? *sameAnswers.begin() : name;
  }
  bool const isRadio = static_cast<uint32_t>(GetInteger(InheritedEntry(field, Names::Ff))) & kRadio;
  if (isRadio && on == Atom::Empty && CountItems(kids)) return name;  // "0" is the first one's place
  bool const isNo = answer == true && !otherAnswers.empty() && (isRadio || CountItems(texts));
  if (isNo) return name;  // the button for "Yes" has gone
  // From here on the buttons share one state, so a refusal is "Off" and consent is that state:
  // with a look "Ja", "false" gives "Off", and "true" or "1" gives "Ja".
  if (answer == false || word == "off" || word == "0") return Names::Off;
  if (on == Atom::Empty) return isSwitch ? MakeAtom("Yes") : name;
  return answer == true || word == "1" ? on : name;
}

// Whether callers have switched it off after they had given its field the very name of its state. Another value, such
// as "true", may leave them with "Off" because they know no look of that name.
static bool IsSwitchedOffAfterValue(QorObj button) {
  uint32_t const time = TimeOfValue(button);
  if (!time || TimeOfCallersEntry(button, Names::AS) < time) return false;
  return GetName(GetEntry(button, Names::AS)) == Names::Off && HasLookFor(button, NameIn(button, ValueOf(button)));
}

bool IsSwitched(QorObj button) {
  CopiedFields const& copied = Document::Of(button).Part<CopiedFields>();
  Atom const state = GetName(GetEntry(button, Names::AS));
  // A noted setting counts even when it left the state as it was, which a comparison of old and
  // new would miss.
  bool const isOnAgain = state != Names::Off && state != Atom::Empty && TimeOfCallersEntry(button, Names::AS);
  bool const isSet = isOnAgain || copied.HasNewEntry(button, Names::AS) || IsSwitchedOffAfterValue(button);
  return isSet && !copied.IsFollower(button) && !IsOverruled(button);
}

bool IsSwitchedAfterValue(QorObj button) {
  if (GetName(GetEntry(button, Names::AS)) == Names::Off) return IsSwitchedOffAfterValue(button) && IsSwitched(button);
  uint32_t const time = TimeOfValue(button);
  return time && time < TimeOfCallersEntry(button, Names::AS) && IsSwitched(button);
}

// Whether the value of the field, and not AS, has to tell the state. The order of the tests
// matters: a settled group keeps its states; a follower or an overruled button goes by the value;
// a state that callers set here, or on a twin after the value, stands; else the value counts if it
// has changed or was chosen again.
bool HasOldState(QorObj button) {
  CopiedFields const& copied = Document::Of(button).Part<CopiedFields>();
  if (copied.IsSettled(GetEntry(button, Names::Parent))) return false;
  if (copied.IsFollower(button) || IsOverruled(button)) return true;
  if (copied.HasNewEntry(button, Names::AS) || IsSwitched(button)) return false;
  if (HasTwin(button, [](QorObj twin, Atom) { return IsSwitchedAfterValue(twin); })) return false;
  return copied.HasNewEntry(HolderOfValue(button), Names::V) || IsChosenAgain(button);
}

Atom StateOf(QorObj button) {
  if (IsOutdone(button)) return Names::Off;
  Atom const state = GetName(GetEntry(button, Names::AS));
  QorObj const field = FieldOf(button);
  // The button's own state stands. Just a changed one without a look is translated, such as "true"
  // to "Ja", and it is kept as it is when the translation has no look either.
  if (state != Atom::Empty && !HasOldState(button)) {
    if (state == Names::Off || !HasChanged(button, Names::AS) || HasLookFor(button, state)) return state;
    Atom const meant = StateNamedBy(GetEntry(button, Names::AS), field);
    return meant == Names::Off || HasLookFor(button, meant) ? meant : state;
  }
  // A value that has outdated the state is interpreted. Where AS is merely missing, the value is
  // taken by its exact name.
  Atom const value = HasOldState(button) ? StateNamedBy(ValueOf(button), field) : NameIn(field, ValueOf(button));
  bool const isRadio = static_cast<uint32_t>(GetInteger(InheritedEntry(button, Names::Ff))) & kRadio;
  // A radio button without a name of its own may not claim a value that it has no look for, unless
  // that is its place; otherwise several of the group would go on together.
  bool const isAnyOn = value != Atom::Empty && (!isRadio || HasEntry(button, Names::T) || IsPlaceOf(button, value));
  bool const isNamed = IsDictionary(NormalLook(button)) && !HasOpenState(button);
  bool const isOn = HasLookFor(button, value) || (isAnyOn && !isNamed);
  if (state == Names::Off && !HasGoneOff(button) && IsAnotherOn(button, value)) return state;
  return isOn ? value : Names::Off;
}

void FollowValue(QorObj button) {
  if (!HasStates(button)) return;
  if (IsOutdone(button)) {
    NoteCallersEntry(button, Names::AS);  // who have switched it off with the other one
    return PutEntry(button, Names::AS, NewName({}, Names::Off));
  }
  Atom const old = GetName(GetEntry(button, Names::AS)), state = StateOf(button);
  bool const follows = HasOldState(button);
  if (state != old && (follows || old != Atom::Empty)) PutEntry(button, Names::AS, NewName({}, state));
  // Remembered so that IsSwitched does not later mistake this change for one of the callers.
  if (follows) Document::Of(button).Part<CopiedFields>().AddFollower(button, state);
}

// Parents come before their kids, and kids in the order of their array, as lists are pushed onto
// the stack from their end. The kids are queued before `procedure` runs, so it may change the Kids
// of its field without upsetting the walk. `visited` ends rings and skips fields listed twice.
void ForEachField(Document& document, std::function<void(QorObj field)> const& procedure) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  Objects visited;
  std::vector<QorObj> open;
  auto const enter = [&](QorObj kids) {
    for (int32_t i = CountItems(kids); i-- > 0;) open.push_back(GetItem(kids, i));
  };
  enter(GetEntry(Form(document), Names::Fields));
  while (!open.empty()) {
    QorObj const field = open.back();
    open.pop_back();
    if (!IsDictionary(field) || !visited.insert(field.value).second) continue;
    enter(GetEntry(field, Names::Kids));
    procedure(field);
  }
}

bool AsksForLooks(Document& document) { return GetBoolean(GetEntry(Form(document), Names::NeedAppearances)); }

bool IsWishOfCallers(Document& document) {
  // A wish that AddFields took over from a source is not the callers'. Below, changes of an
  // indirect form are looked up at the form itself, those of a direct one at the catalog that
  // contains it.
  if (document.Part<CopiedFields>().HasWish()) return false;
  QorObj const form = Form(document);
  if (IsIndirect(form)) return HasChanged(form, Names::NeedAppearances);
  return HasChanged(document.Store().Catalog(), {Names::AcroForm, Names::NeedAppearances});
}

std::unordered_set<uint64_t> const& AllFields(Document& document) { return document.Part<FieldList>().Read(); }

std::vector<QorObj> WidgetsOn(Document& document, std::vector<QorObj> const& pages) {
  Tolerance const tolerance(document.Store(), Damage::Accept);
  std::vector<QorObj> widgets;
  for (QorObj const page : pages) {
    if (!IsDictionary(page)) continue;
    QorObj const annotations = GetEntry(page, Names::Annots);
    for (int32_t i = 0; i < CountItems(annotations); i++) {
      QorObj const annotation = GetItem(annotations, i);
      if (IsDictionary(annotation) && GetName(GetEntry(annotation, Names::Subtype)) == Names::Widget) {
        widgets.push_back(annotation);
      }
    }
  }
  return widgets;
}

void RemoveFields(Document& document, std::vector<QorObj> const& pages) {
  RemoveWidgets(document, WidgetsOn(document, pages));
}

namespace {

// The value may name a button that goes, and would then be taken for another one that stays.
void SettleStates(QorObj group) {
  CopiedFields& copied = Document::Of(group).Part<CopiedFields>();
  if (!HasStates(group) || copied.IsSettled(group)) return;
  // The states are gathered before one is written, because each writing changes what HasOldState
  // and StateOf find for the other buttons.
  std::vector<std::pair<QorObj, Atom>> states;
  QorObj const buttons = GetEntry(group, Names::Kids);
  for (int32_t i = 0; i < CountItems(buttons); i++) {
    QorObj const button = GetItem(buttons, i);
    if (HasOldState(button) || IsOutdone(button)) states.push_back({button, StateOf(button)});
  }
  for (auto const& [button, state] : states) {
    PutEntry(button, Names::AS, NewName({}, state));
    copied.AddFollower(button, state);
  }
  QorObj const value = ValueOf(group);
  // A new value that meant a state by its text or place is replaced by the name of that state,
  // since texts and places may no longer fit once kids are removed.
  Atom const meant = copied.HasNewEntry(HolderOfValue(group), Names::V) ? StateNamedBy(value, group) : Atom::Empty;
  if (meant != Atom::Empty && meant != GetName(value)) PutEntry(HolderOfValue(group), Names::V, NewName({}, meant));
  copied.Settle(group);
}

}  // namespace

void RemoveWidgets(Document& document, std::vector<QorObj> const& widgets) {
  if (widgets.empty()) return;
  Tolerance const tolerance(document.Store(), Damage::Accept);
  bool const wasSigned = std::any_of(widgets.begin(), widgets.end(), IsSigned);
  Objects gone;
  std::vector<QorObj> last;
  auto const add = [&](QorObj field) {
    if (gone.insert(field.value).second) last.push_back(field);
  };
  for (QorObj const widget : widgets) add(widget);
  // A field goes with the last of its kids, so that none that are copied later can join it.
  std::vector<QorObj> emptied;
  // Goes up one level per round: the parents of what went last lose those kids, and the ones left
  // without kids go in the next round. `gone` ends rings of parents.
  while (!last.empty()) {
    Objects seen;
    std::vector<QorObj> parents;
    for (QorObj const field : last) {
      QorObj const parent = GetEntry(field, Names::Parent);
      if (IsDictionary(parent) && seen.insert(parent.value).second) parents.push_back(parent);
    }
    last.clear();
    for (QorObj const parent : parents) {
      QorObj const kids = GetEntry(parent, Names::Kids);
      if (!CountItems(kids)) continue;  // a damaged file may name anything here, even a page
      SettleStates(parent);
      RemoveItems(kids, gone);
      if (CountItems(kids)) continue;
      add(parent);
      emptied.push_back(parent);
    }
  }
  // The changes to the form's arrays happen inside this call, so that FieldNames can tell them
  // from foreign ones and need not read the names again.
  document.Part<FieldNames>().Remove(gone, [&] {
    RemoveItems(GetEntry(Form(document), Names::Fields), gone);
    RemoveItems(GetEntry(Form(document), Names::CO), gone);
    if (HasEntry(Form(document), Names::XFA)) RemoveEntry(Form(document), Names::XFA);  // it has all values, too
    for (QorObj const field : emptied) Destroy(field);
  });
  if (wasSigned) ForgetLostSignatures(document);
}

void BringFontsOfNotes(Document& source, Document& target, std::vector<QorObj> notes,
                       std::function<QorObj(QorObj)> const& bring) {
  QorObj const known = GetEntry(GetEntry(Form(source), Names::DR), Names::Font);
  if (!IsDictionary(known)) return;
  auto const isPlain = [&](QorObj note) {
    std::string const font = ReadDefaultAppearance(GetString(GetEntry(note, Names::DA))).font;
    return font.empty() || !IsDictionary(GetEntry(known, KeyIn(known, font)));
  };
  notes.erase(std::remove_if(notes.begin(), notes.end(), isPlain), notes.end());
  if (notes.empty()) return;
  NeedForm(target);
  FontBringer fonts(source, target, bring);
  for (QorObj const note : notes) fonts.Bring(note);
}

std::optional<QorObj> FindOutermostField(Document& document, std::u16string const& name) {
  FieldNames& names = document.Part<FieldNames>();
  names.Refresh();
  return names.Find(name);
}

// Attaches copies to the form of the target; the pairs are source and copy. Outermost ones get a
// name and a place in Fields, and every copy has its fonts brought. The wish for looks and the
// order of calculation follow. The answer tells by the old name what a copy is called now, and is
// empty without fields or a source form.
NewFieldNames AddFields(Document& source, Document& target, std::vector<CopiedField> const& fields,
                        FieldReferences const& references, std::function<QorObj(QorObj)> const& bring) {
  QorObj const sourceForm = Form(source);
  NewFieldNames newNames;
  if (fields.empty() || !IsDictionary(sourceForm)) return newNames;
  QorDoc const store = target.Store().Handle();
  QorObj const form = NeedForm(target);
  bool const isNew = !CountItems(GetEntry(form, Names::Fields));
  FieldNames &names = target.Part<FieldNames>(), &theirs = source.Part<FieldNames>();
  names.Refresh();
  if (&theirs != &names) theirs.Refresh();

  FontBringer fonts(source, target, bring);
  bool lacksAppearance = false;
  std::unordered_map<uint64_t, QorObj> copies;
  for (auto const& [from, to] : fields) {
    copies[from.value] = to;
    if (!HasEntry(to, Names::Parent)) {
      // What the form says about all of its fields may be different here.
      for (Atom const key : {Names::DA, Names::Q}) {
        if (!HasEntry(to, key)) PutEntry(to, key, GetEntry(sourceForm, key));
      }
      std::u16string const old = GetText(to, Names::T);
      RenamedField const* twin = theirs.HasSeveral(old) ? references.Find(old) : nullptr;
      // A copy made in this very call comes before `references`. With two outermost fields "a" in
      // the source and "a" taken in the target, the first becomes "a_2", and the second finds it
      // here and is called "a_2" too.
      if (auto const known = newNames.find(old); known != newNames.end()) twin = &known->second;
      std::u16string const name = names.Add(to, theirs, twin);
      newNames[old] = {name, to};
    }
    fonts.Bring(to);
    bool const isWidget = GetName(GetEntry(to, Names::Subtype)) == Names::Widget;
    lacksAppearance = lacksAppearance || (isWidget && !HasEntry(to, Names::AP));
  }
  bool const asks = AsksForLooks(source), asked = AsksForLooks(target);
  if ((isNew || lacksAppearance) && asks && !asked) {
    target.Part<CopiedFields>().TakeWishForLooks();
    PutEntry(form, Names::NeedAppearances, NewBoolean(store, true));
  }
  if (asks != asked && (asked || !isNew)) target.Part<CopiedFields>().MixForms();

  QorObj const order = GetEntry(sourceForm, Names::CO);
  // The count is read once, because within one document the loop appends to the array it reads.
  // Copies keep the order of calculation of their sources.
  for (int32_t i = 0, count = CountItems(order); i < count; i++) {
    auto const found = copies.find(GetItem(order, i).value);
    if (found != copies.end()) Append(NeedArray(store, form, Names::CO), found->second);
  }
  // Without this the array of roots would count as changed, and the next Refresh would read all
  // names again.
  names.Accept();
  return newNames;
}

namespace {

// Takes in what shapes a look apart from its value. Buttons with states give just the color of
// their text and not the whole DA; buttons of all kinds leave out Q, Opt, flags and cells.
uint32_t HashOfStyle(QorObj widget) {
  uint32_t hash = 1;
  auto const add = [&hash](QorObj value) { hash = 31 * hash + HashOfValue(value); };
  auto const addNumber = [&hash](double number) { hash = 31 * hash + std::hash<double>()(number); };
  if (HasStates(widget)) {
    for (double const part : ColorOfText(GetString(InheritedEntry(widget, Names::DA)))) addNumber(part);
  } else {
    add(InheritedEntry(widget, Names::DA));
  }
  if (GetName(InheritedEntry(widget, Names::FT)) != Names::Btn) {
    for (Atom const key : {Names::Q, Names::Opt}) add(InheritedEntry(widget, key));
    addNumber(static_cast<uint32_t>(GetInteger(InheritedEntry(widget, Names::Ff))) & kFlagsOfLooks);
    addNumber(CountCells(widget));
  }
  add(GetEntry(widget, Names::Border));
  for (Atom const key : {Names::BS, Names::MK}) {
    EnumerateEntries(GetEntry(widget, key), [&add](QorObj name, QorObj value) {
      add(name);
      add(value);
      return true;
    });
  }
  return hash;
}

}  // namespace

// Records what a copy came with, for HasNewEntry to compare against later. It has to run before
// callers can change the copy, or their changes would pass for its original entries.
void CopiedFields::Add(QorObj widget, Shows shows) {
  AcceptOldLook(widget);
  bool const isOlder = shows == Shows::OlderValue && GetName(InheritedEntry(widget, Names::FT)) != Names::Btn;
  uint32_t const none = HashOfValue({});
  uint32_t value = none;
  ClimbFields(widget, [&](QorObj field) {
    // The fields above may have come with another page, and have been filled in since.
    auto const [known, isFirst] = entries_.try_emplace(field.value);
    std::map<Atom, uint32_t>& entries = known->second;
    if (isFirst) {
      for (Atom const key : {Names::AS, Names::I, Names::Rect, MakeAtom("RV")})
        entries[key] = HashOfValue(GetEntry(field, key));
      uint32_t const own = HashOfValue(GetEntry(field, Names::V));
      // The complement cannot equal the hash itself, so HasNewEntry finds the value new at once,
      // although nobody has touched it. A field without a value keeps its plain hash.
      entries[Names::V] = isOlder && own != none ? ~own : own;
    }
    if (value == none) value = entries[Names::V];
    return true;
  });
  AcceptStyle(widget);
  // This is the hash of the value as it was copied, not as it is now. If a field above has been
  // filled in since, ShowsValue answers false for this look.
  if (shows == Shows::Value) Note(values_, widget, value);
}

// For a look that matches the present value. From here on ShowsValue and, for new widgets,
// HasStyle answer true until the value or the style changes.
void CopiedFields::AcceptLook(QorObj widget) {
  Note(values_, widget, HashOfValue(ValueOf(widget)));
  if (IsNew(widget)) AcceptStyle(widget);  // of others, the file tells
  AcceptOldLook(widget);
}

// The look before stays known: a widget gets another one for as long as a file or a copy is made.
void CopiedFields::Note(KnownLooks& looks, QorObj widget, uint32_t hash) {
  QorObj const look = NormalLook(widget);
  std::vector<Known>& known = looks[widget.value];
  // The record of the present look is replaced, and those of looks that no longer exist are
  // dropped, so there is at most one for each look.
  auto const hasGone = [look](Known const& one) { return one.look == look || (one.look && IsNull(one.look)); };
  known.erase(std::remove_if(known.begin(), known.end(), hasGone), known.end());
  known.push_back({look, hash});
}

std::optional<uint32_t> CopiedFields::Find(KnownLooks const& looks, QorObj widget) {
  auto const known = looks.find(widget.value);
  if (known == looks.end()) return std::nullopt;
  QorObj const look = NormalLook(widget);
  for (Known const& one : known->second) {
    if (one.look == look) return one.hash;
  }
  return std::nullopt;
}

void CopiedFields::AcceptOldLook(QorObj widget) {
  ForEachLook(widget, [this](Look const& look) { looks_.insert(look.form.value); });
}

void CopiedFields::GoOnAskingForLooks() {
  PutEntry(Form(document_), Names::NeedAppearances, NewBoolean({}, true));
  MixForms();
}

void CopiedFields::AcceptStyle(QorObj widget) { Note(styles_, widget, HashOfStyle(widget)); }

std::optional<bool> CopiedFields::HasStyle(QorObj widget) const {
  std::optional<uint32_t> const style = Find(styles_, widget);
  if (!style) return std::nullopt;
  bool const isSame = style == HashOfStyle(widget);
  return isSame || IsNew(widget) ? std::optional(isSame) : std::nullopt;
}

// Works together with AcceptChanges: this lists the looks that are still unchanged, and
// AcceptChanges later adds those of the list to looks_ that have changed in between.
std::vector<QorObj> CopiedFields::LooksInFile() const {
  std::vector<QorObj> looks;
  for (QorObj const widget : WidgetsOn(document_, document_.Part<Pages>().All())) {
    ForEachLook(widget, [&looks](Look const& look) {
      if (!HasChanged(look.form)) looks.push_back(look.form);
    });
  }
  return looks;
}

void CopiedFields::AcceptChanges(std::vector<QorObj> const& looks) {
  for (QorObj const look : looks) {
    if (HasChanged(look)) looks_.insert(look.value);
  }
}

std::optional<bool> CopiedFields::ShowsValue(QorObj widget) const {
  std::optional<uint32_t> const value = Find(values_, widget);
  return value ? std::optional(value == HashOfValue(ValueOf(widget))) : std::nullopt;
}

bool CopiedFields::IsWishOfOthers(QorObj widget) const {
  return ShowsValue(widget) || (hasWish_ && !entries_.count(widget.value));
}

// A copy is compared with the hashes from Add, as being new says nothing about who has set an
// entry. Keys that Add did not record, and fields that are not new, go by HasChanged.
bool CopiedFields::HasNewEntry(QorObj field, Atom key) const {
  if (auto const found = entries_.find(field.value); found != entries_.end() && IsNew(field)) {
    auto const entry = found->second.find(key);
    if (entry != found->second.end()) return entry->second != HashOfValue(GetEntry(field, key));
  }
  return HasChanged(field, key);
}

// Tied to the hash of the value: once the field gets another one, the group counts as unsettled
// again.
void CopiedFields::Settle(QorObj group) { settled_[group.value] = HashOfValue(ValueOf(group)); }

bool CopiedFields::IsSettled(QorObj group) const {
  auto const found = settled_.find(group.value);
  return found != settled_.end() && found->second == HashOfValue(ValueOf(group));
}

// Ends by itself when AS is no longer the state that was written by following.
bool CopiedFields::IsFollower(QorObj button) const {
  auto const found = followers_.find(button.value);
  return found != followers_.end() && found->second == GetName(GetEntry(button, Names::AS));
}
