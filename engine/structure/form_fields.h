// The fields of a document's form, as far as pages take them along or leave them behind.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/base/names.h"
#include "engine/document/document.h"
#include "engine/objects/object.h"
#include "engine/structure/field_references.h"

enum FieldFlags : uint32_t {
  kMultiline = 1 << 12,
  kPassword = 1 << 13,
  kRadio = 1 << 15,
  kPushButton = 1 << 16,
  kCombo = 1 << 17,
  kComb = 1 << 24,
};
constexpr uint32_t kFlagsOfLooks =
    kMultiline | kPassword | kCombo | kComb;  // texts and choices look different with them

bool AsksForLooks(Document& document);     // of viewers: those that fields have may show older values
bool IsWishOfCallers(Document& document);  // whether callers have asked for them, since it was opened or saved

// The field that a field or widget lies in; null for none. Damaged files may name anything there, even a page.
QorObj FieldAbove(QorObj field);

// The field that a widget shows, which may be itself.
QorObj FieldOf(QorObj widget);

// A widget or field and those above it, from below, until the procedure answers false.
template <class Procedure>
void ClimbFields(QorObj field, Procedure const& procedure) {
  constexpr int kMostLevels = 100;
  for (int level = 0; level < kMostLevels && IsDictionary(field) && procedure(field); level++) {
    field = GetEntry(field, Names::Parent);
  }
}

// What a field or widget has, or else the nearest field above it.
QorObj InheritedEntry(QorObj field, Atom key);

// What has the value of a field or widget; null for none. Some programs give it to both: then the one that callers have
// set since counts.
QorObj HolderOfValue(QorObj field);
QorObj ValueOf(QorObj field);
uint32_t HashOfValue(QorObj value, int levels = 2);  // the same for equal ones, also for lists of choices with texts

// In a default appearance, such as "/Helv 12 Tf 0 0 1 rg"; empty: black.
std::vector<double> ColorOfText(std::string_view appearance);

// Of a text field that has one for each character; else 0.
int CountCells(QorObj field);

bool HasStates(QorObj field);  // a check box or a radio button

bool HasLookFor(QorObj button, Atom state);

// Whether no name is known for the state in which a button is on: it has no looks, or but such as got a name so that
// viewers show it, and take that of callers later.
bool HasOpenState(QorObj button);
void LeaveStateOpen(QorObj look);

// The state of its buttons that callers mean by a field's value: the one it names, or that of the button which the form
// has such a text for (which comes first when the value is no name), or, for true or "Yes", the one that they have
// beside "Off" when it is the same for all.
Atom StateNamedBy(QorObj value, QorObj field);

// The state of a check box or radio button: "Off", or the name of its look when it is on. One that does not say, or
// whose value alone callers have set since, is on only where its value names a look that it has, or, when it is a check
// box without any, where it has a value at all.
Atom StateOf(QorObj button);
// Whether callers have switched a button, and have not given its field another value since.
bool IsSwitched(QorObj button);
// Whether they had given it one before.
bool IsSwitchedAfterValue(QorObj button);
// Whether callers have set the value alone, or after the state. Viewers go by the state, which is then that of the
// value before.
bool HasOldState(QorObj button);
// Gives the button that state, for callers who look at it by themselves. It goes on following its value.
void FollowValue(QorObj button);

// Every field and widget below the form, each once.
void ForEachField(Document& document, std::function<void(QorObj field)> const& procedure);
// Their handles, and maybe those of fields that have gone from there. Valid until the document changes.
std::unordered_set<uint64_t> const& AllFields(Document& document);

std::vector<QorObj> WidgetsOn(Document& document, std::vector<QorObj> const& pages);

// Takes these widgets, or all that pages have, out of the form, with the fields that have no others. The widgets
// themselves stay what they are.
void RemoveWidgets(Document& document, std::vector<QorObj> const& widgets);
void RemoveFields(Document& document, std::vector<QorObj> const& pages);

// Gives copied notes the fonts that their default appearances name: forms have them for notes, too.
void BringFontsOfNotes(Document& source, Document& target, std::vector<QorObj> notes,
                       std::function<QorObj(QorObj)> const& bring);

// Nothing when the name is free. Null when several fields have it, or had until they got numbers ("a_2").
std::optional<QorObj> FindOutermostField(Document& document, std::u16string const& name);

// Copies of another form's fields, or of this one's, join the form. Names that are taken get a number: the answer.
// `references` know the names of those that came before.
struct CopiedField {
  QorObj from, to;
};
NewFieldNames AddFields(Document& source, Document& target, std::vector<CopiedField> const& fields,
                        FieldReferences const& references, std::function<QorObj(QorObj)> const& bring);

// Fields that came with pages, and their looks: new objects, though nobody has filled them in since.
class CopiedFields : public DocumentPart {
 public:
  explicit CopiedFields(Document& document) : document_(document) {}

  enum class Shows : bool { Value, OlderValue };
  void Add(QorObj widget, Shows shows);
  void AcceptLook(QorObj widget);     // it shows what is now the value
  void AcceptOldLook(QorObj widget);  // it does not, and is not the callers' own
  void AcceptStyle(QorObj widget);    // it has the font and the colors that the field names now
  // Whether it still has; null when only the file can tell.
  std::optional<bool> HasStyle(QorObj widget) const;
  // Those that nobody has changed so far, and that a service has changed since: they are not the callers' own.
  std::vector<QorObj> LooksInFile() const;
  void AcceptChanges(std::vector<QorObj> const& looks);
  bool Has(QorObj look) const { return looks_.count(look.value) != 0; }
  // Whether the look is that of the field's value; null when nobody knows.
  std::optional<bool> ShowsValue(QorObj widget) const;
  // Some fields came from a document that leaves looks to viewers, which does not hold for others.
  void TakeWishForLooks() { hasWish_ = true; }
  bool HasWish() const { return hasWish_; }
  bool IsWishOfOthers(QorObj widget) const;
  // Some forms leave looks to viewers, others have their own, which these would replace.
  void MixForms() { areFormsMixed_ = true; }
  void GoOnAskingForLooks();  // after some pages alone have got theirs
  bool AreFormsMixed() const { return areFormsMixed_; }
  // Whether the field's value, state, rich text or place is another one than when it came, or the document was opened
  // or saved.
  bool HasNewEntry(QorObj field, Atom key) const;

  // Buttons whose state was set after their value, and not by callers since.
  void AddFollower(QorObj button, Atom state) { followers_[button.value] = state; }
  bool IsFollower(QorObj button) const;

  // Groups that have lost a button: the states of the others stay until they get another value.
  void Settle(QorObj group);
  bool IsSettled(QorObj group) const;

 private:
  struct Known {
    QorObj look;
    uint32_t hash;
  };
  using KnownLooks = std::unordered_map<uint64_t, std::vector<Known>>;  // by the widgets
  static void Note(KnownLooks& looks, QorObj widget, uint32_t hash);    // of the look that it has
  static std::optional<uint32_t> Find(KnownLooks const& looks, QorObj widget);

  Document& document_;
  KnownLooks values_, styles_;                                      // that they show
  std::unordered_map<uint64_t, std::map<Atom, uint32_t>> entries_;  // hashes, by the widgets and the fields above them
  std::unordered_set<uint64_t> looks_;
  std::unordered_map<uint64_t, Atom> followers_;
  std::unordered_map<uint64_t, uint32_t> settled_;  // hashes of their values
  bool hasWish_ = false, areFormsMixed_ = false;
};
