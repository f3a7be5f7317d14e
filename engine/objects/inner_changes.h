// More about what is new in dictionaries since the document was opened or saved.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>

#include "engine/objects/object.h"
#include "engine/objects/store.h"

// Whether an entry of a dictionary within that one has got another value, such as of a form that lies in the catalog.
// The keys lead there, from the outer one's to the entry's.
bool HasChanged(QorObj dictionary, std::initializer_list<Atom> path);

// Whether the "V" of an indirect one has been set, be it to what it was.
bool HasSetValue(QorObj dictionary);

// How many times callers have set a "V" or an "AS" from the "AS" of the button to the "V" of the field, which comes
// before it where that is negative; empty when they have not set both.
std::optional<int64_t> StepsToValue(QorObj button, QorObj field);

// What is put into the store's objects while this lives is not from callers.
class OwnChanges {
 public:
  explicit OwnChanges(ObjectStore& store);
  ~OwnChanges();
  OwnChanges(OwnChanges const&) = delete;
  OwnChanges& operator=(OwnChanges const&) = delete;

 private:
  ObjectStore::Body& body_;
  bool const before_;
};
