#include "engine/objects/edits.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/objects/core.h"
#include "engine/objects/names.h"

using objects::Value;

Edits::~Edits() {
  for (auto const& [id, edit] : edits_) {
    for (auto const& [key, value] : edit.entries) store_.Inside().parser.Discard(value);
  }
}

bool Edits::Edit::Has(Atom key) const {
  return std::any_of(entries.begin(), entries.end(), [key](auto const& entry) { return entry.first == key; });
}

Edits::Edit const* Edits::Find(EntryId entry) const {
  auto const found = edits_.find(entry);
  return found == edits_.end() ? nullptr : &found->second;
}

void Edits::Put(EntryId entry, Atom key, Value value) { edits_[entry].entries.emplace_back(key, value); }

void Edits::Put(QorObj dictionary, Atom key, QorObj value) {
  objects::Found const target = objects::Find(dictionary), given = objects::Find(value);
  if (!target.Dictionary() || target.entry == kNoEntry) Fail(EngineError::BadObject);
  bool const isReference = given.entry != kNoEntry && given.core == target.core;
  Put(target.entry, key,
      isReference  ? Value::Reference(given.entry)
      : given.core ? given.core->CopyTo(*target.core, given.value)
                   : given.value);
}

void Edits::PutData(QorObj stream, std::string data) {
  objects::Found const target = objects::Find(stream);
  if (!target.Stream()) Fail(EngineError::BadObject);
  Put(target.entry, Names::Filter, Value());
  Put(target.entry, Names::DecodeParms, Value());
  edits_[target.entry].data = std::move(data);
}

void Edits::Apply() {
  StoreCore& core = store_.Inside();
  for (auto& [id, edit] : edits_) {
    QorObj const object = core.HandOut(id);
    if (edit.data) ReplaceStreamData(object, *ReadCopy(std::move(*edit.data)), Encoding::AsGiven);
    objects::DictionaryNode* const dictionary = objects::Find(object).Dictionary();
    for (auto& [key, value] : edit.entries) {
      if (value.IsNull()) {
        core.Remove(*dictionary, key);
      } else {
        core.Put(*dictionary, key, std::exchange(value, {}));
      }
    }
  }
  edits_.clear();
}
