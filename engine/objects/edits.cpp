#include "engine/objects/edits.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/objects/store_body.h"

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

void Edits::Put(EntryId entry, Atom key, Value value) {
  StoreBody& body = store_.Inside();
  TakeOver(entry, key, body.CopyTo(body, value));
}

void Edits::TakeOver(EntryId entry, Atom key, Value value) {
  for (auto& [old, place] : edits_[entry].entries) {
    if (old != key) continue;
    store_.Inside().parser.Discard(std::exchange(place, value));
    return;
  }
  edits_[entry].entries.emplace_back(key, value);
}

void Edits::Put(QorObj dictionary, Atom key, QorObj value) {
  objects::Found const target = objects::Resolve(dictionary), given = objects::Resolve(value);
  if (!target.Dictionary() || target.entry == kNoEntry) Fail(EngineError::BadObject);
  bool const isReference = given.entry != kNoEntry && given.body == target.body;
  TakeOver(target.entry, key,
           isReference  ? Value::Reference(given.entry)
           : given.body ? given.body->CopyTo(*target.body, given.value)
                        : given.value);
}

void Edits::PutData(QorObj stream, std::string data) {
  objects::Found const target = objects::Resolve(stream);
  if (!target.Stream()) Fail(EngineError::BadObject);
  TakeOver(target.entry, Names::Filter, Value());
  TakeOver(target.entry, Names::DecodeParms, Value());
  edits_[target.entry].data = std::move(data);
}

void Edits::MakeRoom() {
  StoreBody& body = store_.Inside();
  for (auto const& [id, edit] : edits_) {
    body.nodes.MakeRoom(*objects::Resolve(body.HandOut(id)).Dictionary(), edit.entries.size() + 1);
    for (auto const& [key, value] : edit.entries) body.TakeIn(key);
  }
  body.TakeIn(Names::Length);
  body.changes.MakeRoom(edits_.size() + 1);
}

void Edits::Apply() {
  StoreBody& body = store_.Inside();
  for (auto& [id, edit] : edits_) {
    objects::DictionaryNode* const dictionary = objects::Resolve(body.HandOut(id)).Dictionary();
    if (edit.data) body.Put(*dictionary, Names::Length, Value::Integer(static_cast<int32_t>(edit.data->size())));
    for (auto& [key, value] : edit.entries) {
      if (value.IsNull()) {
        body.Remove(*dictionary, key);
      } else {
        body.Put(*dictionary, key, std::exchange(value, {}));
      }
    }
  }
  edits_.clear();
}
