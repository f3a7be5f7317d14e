#include "engine/objects/damage.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/objects/store_body.h"

using objects::Node;

void MeetDamage(QorObj object, Damage needed, std::string_view what) {
  auto const [body, entry] = objects::Locate(object);
  if (!body) {
    if (needed > Damage::Repair) Fail(EngineError::Damaged);
    return;
  }
  EntryId around = entry;
  if (entry == kNoEntry) {
    Node const* node = objects::Resolve(object).value.AsNode();
    while (node && node->parent) node = node->parent;
    if (node && node->isRoot) around = node->id;
  }
  body->MeetDamage(needed, body->NameOf(around).append(" ").append(what).append("."));
}

void RecordError(QorObj inside, EngineError error) {
  if (auto* const body = objects::Locate(inside).body) body->Record(error, ErrorText(error));
}

Tolerance::Tolerance(QorObj inside, Damage damage) : Tolerance(objects::Locate(inside).body, damage) {}

Tolerance::Tolerance(StoreBody* body, Damage damage)
    : store_(body ? body->number : 0), before_(body ? body->tolerated : Damage::Refuse) {
  if (body) body->tolerated = std::max(before_, damage);
}

Tolerance::~Tolerance() {
  if (StoreBody* const body = StoreBody::Find(store_)) body->tolerated = before_;
}

NoLosses::NoLosses(ObjectStore& store) : store_(store.Inside().number), before_(store.Inside().missesLost) {
  store.MissPieces();
  store.Inside().missesLost = true;
}

NoLosses::~NoLosses() {
  if (StoreBody* const body = StoreBody::Find(store_)) body->missesLost = before_;
}
