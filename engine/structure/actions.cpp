#include "engine/structure/actions.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <unordered_map>
#include <vector>

#include "engine/api/raruziv_navigation.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/document/handles.h"
#include "engine/objects/held_object.h"
#include "engine/objects/watch.h"
#include "engine/structure/destinations.h"
#include "engine/structure/insertion.h"

namespace {

// Go-to actions that stand for mere destinations.
struct StandIns : DocumentPart {
  struct StandIn {
    HeldObject action;
    uint32_t round = 0;  // in which it was made; each ends with a change of any object
  };
  std::unordered_map<uint64_t, StandIn> byOwner;
  ObjectWatch watch;
  uint32_t round = 1;

  // A direct array lies in one container only, so such an action has a copy. This knows whose copy it is.
  std::unordered_map<uint64_t, QorObj> originals;

  explicit StandIns(Document& document) : watch(document.Store()) { watch.AddAll(); }

  bool Has(QorObj owner, QorObj action) const {
    auto const found = byOwner.find(owner.value);
    return found != byOwner.end() && found->second.action == action;
  }
};

// Whether a new one would say the same.
bool IsLikeNew(QorObj action, QorObj destination) {
  int entries = 0;
  EnumerateEntries(action, [&](QorObj, QorObj) { return ++entries <= 2; });
  QorObj const own = GetEntry(action, Names::D);
  bool isSame = entries == 2 && GetName(GetEntry(action, Names::S)) == Names::GoTo;
  if (!IsArray(own) || IsIndirect(own)) return isSame && AreEqual(own, destination);
  int32_t const count = CountItems(destination);
  isSame = isSame && CountItems(own) == count;
  for (int32_t i = 0; isSame && i < count; i++) isSame = AreEqual(GetItem(own, i), GetItem(destination, i));
  return isSame;
}

// The live array where "D" is a copy, else null.
QorObj OriginalOf(QorObj action) {
  QorObj const copy = GetEntry(action, Names::D);
  Document* const document = Document::Find(action);
  if (!document || !IsArray(copy) || IsIndirect(copy)) return {};
  auto const& originals = document->Part<StandIns>().originals;
  auto const found = originals.find(copy.value);
  return found != originals.end() && IsArray(found->second) ? found->second : QorObj();
}

QorObj CopyFor(Document& target, Document& source, QorObj action, QorObj original) {
  LinkCopies links(source, target);
  if (QorObj const copy = links.Action(action)) {
    if (original) PutEntry(copy, Names::D, links.Destination(original));
    return copy;
  }
  if (PageOf(source.Part<Pages>(), ResolveDestination(source, GetEntry(action, Names::D)))) Fail(EngineError::BadPage);
  return NewAction(target, Names::GoTo);  // that leads nowhere there, either
}

CoreAction CreateFileAction(Document& document, Atom subtype, CoreFileSpecification file) {
  if (subtype != Names::Launch && subtype != Names::GoToR) Fail(EngineError::BadArgument);
  if (IsNull(file)) Fail(EngineError::BadArgument);
  QorObj const action = NewAction(document, subtype);
  PutEntry(action, Names::F, file);
  return {action};
}

}  // namespace

// ---- Addresses ------------------------------------------------------------------------------------------------------

namespace {

// The length of "http:" and the like, or 0.
size_t SchemeLength(std::string_view address) {
  size_t length = 0;
  while (length < address.size() && (std::isalnum(uint8_t(address[length])) || std::strchr("+-.", address[length]))) {
    length++;
  }
  bool const isScheme =
      length && length < address.size() && address[length] == ':' && std::isalpha(uint8_t(address[0]));
  return isScheme ? length + 1 : 0;
}

std::string WithoutDots(std::string_view path) {
  std::vector<std::string_view> parts;
  bool isFolder = false;
  while (!path.empty()) {
    std::string_view const part = path.substr(0, path.find('/', 1));  // with the slash before it
    path.remove_prefix(part.size());
    isFolder = part == "/." || part == "/..";
    if (!isFolder) parts.push_back(part);
    if (part == "/.." && !parts.empty()) parts.pop_back();
  }
  std::string text;
  for (std::string_view const part : parts) text += part;
  return isFolder ? text + '/' : text;
}

}  // namespace

std::string AbsoluteAddress(std::string_view base, std::string_view link) {
  size_t const scheme = SchemeLength(base);
  if (!scheme || link.empty() || SchemeLength(link)) return std::string(link);
  base = base.substr(0, base.find('#'));
  if (link[0] == '#') return std::string(base).append(link);
  base = base.substr(0, base.find('?'));
  if (link[0] == '?') return std::string(base).append(link);
  if (link.substr(0, 2) == "//") return std::string(base.substr(0, scheme)).append(link);
  size_t const host = base.substr(scheme, 2) == "//" ? scheme + 2 : scheme;
  size_t const path = std::min(base.find('/', host), base.size());
  std::string folder(link[0] == '/' ? "" : base.substr(path, base.rfind('/') + 1 - path));
  if (link[0] != '/' && path == base.size()) folder = "/";
  size_t const end = std::min(link.find_first_of("?#"), link.size());
  return std::string(base.substr(0, path)) + WithoutDots(folder.append(link.substr(0, end))).append(link.substr(end));
}

void KeepAddresses(QorObj copy, Document& source) {
  constexpr int kMost = 100;
  static Atom const uri = MakeAtom("URI"), base = MakeAtom("Base");
  QorObj const ownBase = GetEntry(GetEntry(source.Store().Catalog(), uri), base);
  for (int i = 0; i < kMost && IsDictionary(copy) && !GetString(ownBase).empty(); i++) {
    if (QorObj const link = GetEntry(copy, uri); GetName(GetEntry(copy, Names::S)) == uri && !IsNull(link)) {
      std::string const address = AbsoluteAddress(GetString(ownBase), GetString(link));
      if (address != GetString(link)) PutEntry(copy, uri, NewString({}, address));
    }
    copy = GetEntry(copy, Names::Next);
  }
}

QorObj NewAction(Document& document, Atom subtype) {
  if (subtype == Atom::Empty || subtype == Atom::None) {
    Fail(EngineError::BadArgument, "An action needs a type, such as \"GoTo\".");
  }
  QorObj const action = NewDictionary(document.Store().Handle(), Indirect::Yes);
  PutEntry(action, Names::S, NewName({}, subtype));
  return action;
}

QorObj ActionForDestination(QorObj owner, QorObj destination) {
  Document& document = Document::Of(owner);
  StandIns& standIns = document.Part<StandIns>();
  if (standIns.watch.HasChanged()) standIns.round++;
  standIns.watch.Accept();
  auto& [action, round] = standIns.byOwner[owner.value];
  // Whoever only looks, however often, makes nothing new.
  if (round == standIns.round && IsLikeNew(action, destination)) return action;
  standIns.originals.erase(GetEntry(action, Names::D).value);
  // Direct, since looking at a document must not change it.
  action = NewDictionary(document.Store().Handle());
  round = standIns.round;
  PutEntry(action, Names::S, NewName({}, Names::GoTo));
  PutEntry(action, Names::D, destination);
  QorObj const own = GetEntry(action, Names::D);
  if (IsArray(own) && own != destination) standIns.originals[own.value] = destination;
  return action;
}

void PutAction(QorObj owner, CoreAction action) {
  Document& target = Document::Of(owner);
  Document* const source = Document::Find(DictionaryOf(action));
  QorObj const original = OriginalOf(action);
  if (source && source != &target) return PutEntry(owner, Names::A, CopyFor(target, *source, action, original));
  // A direct one may be in somebody's hand as what another destination does.
  bool const isOwn = IsIndirect(action) || target.Part<StandIns>().Has(owner, action);
  QorObj const stored = isOwn ? action : Copy(action, GetStore(owner), Indirect::No);
  if (original) PutEntry(stored, Names::D, original);
  PutEntry(owner, Names::A, stored);
}

void FillActionSlots() {
  Fill(RARuziv::CreateAction,
       [](CoreDoc doc, Atom subtype) { return CoreAction{NewAction(Document::Of(doc), subtype)}; });
  Fill(RARuziv::CreateGoToAction, [](CoreDoc doc, CoreViewDestination destination, CoreDoc destinationDoc) {
    Document& document = Document::Of(doc);
    if (doc != destinationDoc || !IsArray(destination) || &Document::Of(destination) != &document) {
      Fail(EngineError::BadArgument);
    }
    QorObj const action = NewAction(document, Names::GoTo);
    PutEntry(action, Names::D, destination);
    return CoreAction{action};
  });
  Fill(RARuziv::CreateFileAction, [](CoreDoc doc, Atom subtype, CoreFileSpecification file) {
    return CreateFileAction(Document::Of(doc), subtype, file);
  });

  Fill(RARuziv::IsActionValid, [](CoreAction action) { return Bool16(HasEntry(FindDictionary(action), Names::S)); });
  Fill(RARuziv::IsSameAction, [](CoreAction a, CoreAction b) { return Bool16(IsDictionary(a) && AreEqual(a, b)); });
  Fill(RARuziv::GetActionObject, [](CoreAction action) { return FindDictionary(action); });
  Fill(RARuziv::GetActionFromObject, [](QorObj object) { return CoreAction{DictionaryOf(object)}; });
  Fill(RARuziv::GetActionSubtype, [](CoreAction action) { return GetName(GetEntry(DictionaryOf(action), Names::S)); });
  Fill(RARuziv::GetActionDestination, [](CoreAction action) {
    QorObj const original = OriginalOf(DictionaryOf(action));
    return original ? original : GetEntry(action, Names::D);
  });
  Fill(RARuziv::GetActionFile,
       [](CoreAction action) { return CoreFileSpecification{GetEntry(DictionaryOf(action), Names::F)}; });
}
