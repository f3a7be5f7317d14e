#include "engine/optimizer/duplicates.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/objects/nodes.h"
#include "engine/writing/output.h"
#include "engine/writing/spelling.h"

using objects::ArrayNode;
using objects::DictionaryNode;
using objects::Node;
using objects::Nodes;
using objects::StreamNode;
using objects::Value;

namespace {

class Duplicates : private SpellingRules {
 public:
  explicit Duplicates(ObjectStore& store) : store_(store), standIns_(store.EntryCount(), kNoEntry) {}

  std::vector<EntryId> Find();

 private:
  Node const* NodeOf(EntryId entry) { return store_.ValueOf(entry).AsNode(); }
  Value Look(DictionaryNode const& dictionary, Atom key);
  bool MayHaveStandIn(EntryId entry);
  bool IsMadeOfNumbers(ArrayNode const& array);
  void KeepLooksOfFields(DictionaryNode const& dictionary);
  void NoteResources(DictionaryNode const& dictionary);
  std::string Describe(EntryId entry);
  bool HaveSameData(EntryId a, EntryId b);
  size_t HashOfData(EntryId entry);
  void SpellReference(EntryId entry, std::string& text) const override;

  ObjectStore& store_;
  std::vector<EntryId> standIns_;
  std::unordered_set<EntryId> kept_, resources_;
  std::unordered_map<EntryId, size_t> hashes_;
};

Value Duplicates::Look(DictionaryNode const& dictionary, Atom key) {
  Value const* const value = Nodes::Find(dictionary, key);
  if (!value) return {};
  return value->KindOf() == Value::Kind::Reference ? store_.ValueOf(value->AsReference()) : *value;
}

// Widths of a font, say; not a rectangle or another short list that somebody may change in place.
bool Duplicates::IsMadeOfNumbers(ArrayNode const& array) {
  constexpr uint32_t kLong = 8;
  return array.size >= kLong && std::all_of(array.begin(), array.end(), [](Value item) {
           Node const* const node = item.AsNode();
           return item.KindOf() == Value::Kind::Integer || item.KindOf() == Value::Kind::Real ||
                  (node && (node->kind == Node::Kind::Number || node->kind == Node::Kind::Array));
         });
}

bool Duplicates::MayHaveStandIn(EntryId entry) {
  Node const& node = *NodeOf(entry);
  if (node.kind == Node::Kind::Stream || resources_.count(entry)) return true;
  if (node.kind == Node::Kind::Dictionary) {
    auto const& dictionary = static_cast<DictionaryNode const&>(node);
    Value const type = Look(dictionary, Names::Type);
    for (Atom const known : {Names::Font, Names::FontDescriptor, Names::ExtGState, Names::Encoding}) {
      if (type == Value::Name(known)) return true;
    }
    return false;
  }
  if (node.kind != Node::Kind::Array) return false;
  auto const& array = static_cast<ArrayNode const&>(node);
  if (!array.size) return false;
  if (array.items[0].KindOf() == Value::Kind::Name) {  // a color space
    static constexpr std::string_view kFamilies[] = {"ICCBased", "Indexed", "Separation", "DeviceN",
                                                     "CalRGB",   "CalGray", "Lab",        "Pattern"};
    std::string_view const family = AtomText(array.items[0].AsName());
    return array.size > 1 && std::find(std::begin(kFamilies), std::end(kFamilies), family) != std::end(kFamilies);
  }
  if (array.size == 1 && array.items[0].KindOf() == Value::Kind::Reference) {  // the descendant of a composite font
    Node const* const item = NodeOf(array.items[0].AsReference());
    return item && item->kind == Node::Kind::Dictionary &&
           Look(static_cast<DictionaryNode const&>(*item), Names::Type) == Value::Name(Names::Font);
  }
  return IsMadeOfNumbers(array);
}

// Some programs write what is typed into the stream that shows it, whoever else shows that.
void Duplicates::KeepLooksOfFields(DictionaryNode const& dictionary) {
  if (Look(dictionary, Names::Subtype) != Value::Name(Names::Widget)) return;
  Node const* const looks = Look(dictionary, Names::AP).AsNode();
  if (!looks || looks->kind != Node::Kind::Dictionary) return;
  objects::ForEachChild(looks, [this](Value look) {
    if (look.KindOf() == Value::Kind::Reference) kept_.insert(look.AsReference());
  });
}

// Those of pages, forms and the like, whole or by their kinds.
void Duplicates::NoteResources(DictionaryNode const& dictionary) {
  Value const* const resources = Nodes::Find(dictionary, Names::Resources);
  if (!resources) return;
  auto const note = [this](Value value) {
    if (value.KindOf() == Value::Kind::Reference) resources_.insert(value.AsReference());
  };
  note(*resources);
  Node const* const kinds = Look(dictionary, Names::Resources).AsNode();
  if (kinds && kinds->kind == Node::Kind::Dictionary) objects::ForEachChild(kinds, note);
}

void Duplicates::SpellReference(EntryId entry, std::string& text) const {
  EntryId const standIn = entry < standIns_.size() ? standIns_[entry] : kNoEntry;
  objects::AppendNumber(standIn == kNoEntry ? entry : standIn, text);
  text += " R";
}

std::string Duplicates::Describe(EntryId entry) {
  std::string text;
  Spell(store_.ValueOf(entry), *this, text);
  Node const* const node = NodeOf(entry);
  if (node->kind == Node::Kind::Stream) {
    text += ' ';
    objects::AppendNumber(store_.StoredSize(static_cast<StreamNode const&>(*node)), text);
  }
  return text;
}

constexpr size_t kPiece = size_t{1} << 16;

size_t Duplicates::HashOfData(EntryId entry) {
  if (NodeOf(entry)->kind != Node::Kind::Stream) return 0;
  auto const [place, isNew] = hashes_.emplace(entry, 0);
  if (!isNew) return place->second;
  std::unique_ptr<Reader> const data = store_.OpenStoredData(static_cast<StreamNode const&>(*NodeOf(entry)));
  std::unique_ptr<char[]> const buffer(new char[kPiece]);
  size_t hash = 0;
  while (size_t const read = ReadFully(*data, buffer.get(), kPiece)) {
    hash = hash * 0x9E3779B97F4A7C15 + std::hash<std::string_view>()({buffer.get(), read});
  }
  return hashes_[entry] = hash;
}

bool Duplicates::HaveSameData(EntryId a, EntryId b) {
  if (NodeOf(a)->kind != Node::Kind::Stream) return true;
  std::unique_ptr<Reader> const first = store_.OpenStoredData(static_cast<StreamNode const&>(*NodeOf(a))),
                                second = store_.OpenStoredData(static_cast<StreamNode const&>(*NodeOf(b)));
  std::unique_ptr<char[]> const buffer(new char[2 * kPiece]);
  for (;;) {
    std::string_view const one(buffer.get(), ReadFully(*first, buffer.get(), kPiece));
    std::string_view const other(buffer.get() + kPiece, ReadFully(*second, buffer.get() + kPiece, kPiece));
    if (one != other) return false;
    if (one.empty()) return true;
  }
}

std::vector<EntryId> Duplicates::Find() {
  std::vector<EntryId> candidates;
  for (EntryId entry = 1; entry < store_.EntryCount(); entry++) {
    Node const* const node = store_.IsThere(entry) ? NodeOf(entry) : nullptr;
    if (!node || !node->isRoot || node->id != entry) continue;
    candidates.push_back(entry);
    if (node->kind == Node::Kind::Stream) NoteResources(*static_cast<StreamNode const&>(*node).dictionary);
    if (node->kind != Node::Kind::Dictionary) continue;
    KeepLooksOfFields(static_cast<DictionaryNode const&>(*node));
    NoteResources(static_cast<DictionaryNode const&>(*node));
  }
  auto const standsAlone = [this](EntryId entry) { return !MayHaveStandIn(entry); };
  candidates.erase(std::remove_if(candidates.begin(), candidates.end(), standsAlone), candidates.end());
  // What refers to things that have become one may be the same from then on: fonts, say, with the same program.
  constexpr int kMostRounds = 12;
  bool hasFound = true;
  for (int round = 0; hasFound && round < kMostRounds; round++) {
    hasFound = false;
    struct Alike {  // but for their data, which nobody reads as long as there is only one
      EntryId first;
      std::unordered_map<size_t, EntryId> byData;
    };
    std::unordered_map<std::string, Alike> known;
    for (EntryId const entry : candidates) {
      if (standIns_[entry] != kNoEntry || kept_.count(entry)) continue;
      auto const [place, isFirst] = known.emplace(Describe(entry), Alike{entry, {}});
      if (isFirst) continue;
      auto& [first, byData] = place->second;
      if (byData.empty()) byData.emplace(HashOfData(first), first);
      EntryId const same = byData.emplace(HashOfData(entry), entry).first->second;
      if (same == entry || !HaveSameData(entry, same)) continue;
      standIns_[entry] = same;
      hasFound = true;
    }
    // What stood for others may have found one itself.
    for (EntryId& standIn : standIns_) {
      if (standIn != kNoEntry && standIns_[standIn] != kNoEntry) standIn = standIns_[standIn];
    }
  }
  return std::move(standIns_);
}

}  // namespace

std::vector<EntryId> FindDuplicates(ObjectStore& store) { return Duplicates(store).Find(); }
