// More about what is new in dictionaries since the document was opened or saved.
#pragma once

#include <initializer_list>

#include "engine/objects/object.h"
#include "engine/objects/store.h"

// Whether an entry of a dictionary within that one has got another value, such as of a form that lies in the catalog.
// The keys lead there, from the outer one's to the entry's.
bool HasChanged(QorObj dictionary, std::initializer_list<Atom> path);

// Whether the "V" of an indirect one has been set, be it to what it was.
bool HasSetValue(QorObj dictionary);

// Whether callers have set the "V" of the one after the "AS" of the other; not so when they have not set both.
bool IsValueSetAfter(QorObj field, QorObj button);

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
