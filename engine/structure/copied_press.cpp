/*
 * Copies the output intents for four inks from one document's catalog to that of another that has
 * none. Both entry points first turn away a target that is the source or has an entry of its own,
 * then collect the intents and put their copies into a new array. One of them also wants a profile
 * that was imported before, so it has to run after the content was copied.
 */
#include "engine/structure/copied_press.h"

#include <vector>

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"

namespace {

// Those for inks, not for screens. A press may be known by its name alone.
std::vector<QorObj> PressesOf(Document& document) {
  std::vector<QorObj> presses;
  EnumerateEntries(GetEntry(document.Store().Catalog(), Names::OutputIntents), [&](QorObj, QorObj intent) {
    QorObj const profile = GetEntry(intent, Names::DestOutputProfile);
    constexpr int kInks = 4;
    if (IsDictionary(intent) && (IsNull(profile) || GetInteger(GetEntry(profile, Names::N)) == kInks))
      presses.push_back(intent);
    return true;
  });
  return presses;
}

bool HasPress(Document& document) {
  // What callers make without a document may go to any.
  return &document == &Document::Temporary() || HasEntry(document.Store().Catalog(), Names::OutputIntents);
}

void Bring(std::vector<QorObj> const& presses, Import& copies, Document& target) {
  // An empty array must not be written: HasPress would take it for a press from then on.
  if (presses.empty()) return;
  QorObj const own = NewArray(target.Store().Handle());
  for (QorObj const press : presses) Append(own, copies.Copy(press, Indirect::Yes));
  PutEntry(target.Store().Catalog(), Names::OutputIntents, own);
}

}  // namespace

void BringPress(Document& source, Document& target) {
  if (&source == &target || HasPress(target)) return;
  Import copies(source.Store(), target.Store());
  Bring(PressesOf(source), copies, target);
}

void BringPressOfCopies(Document& source, Document& target) {
  if (&source == &target || HasPress(target)) return;
  Import copies(source.Store(), target.Store());
  std::vector<QorObj> const presses = PressesOf(source);
  for (QorObj const press : presses) {
    QorObj const profile = GetEntry(press, Names::DestOutputProfile);
    // One profile that came is enough to bring all presses, even those known by name alone. If
    // none has a profile, nothing is brought.
    if (!IsNull(profile) && !IsNull(copies.Find(profile))) return Bring(presses, copies, target);
  }
}
