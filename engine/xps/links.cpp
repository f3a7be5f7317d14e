#include "engine/xps/links.h"

#include <algorithm>
#include <charconv>

#include "engine/base/names.h"
#include "engine/content/spelling.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/writing/spelling.h"
#include "engine/xps/geometry.h"

namespace {

bool HasScheme(std::string_view uri) {
  size_t const end = uri.find_first_of(":/?#");
  return end != uri.npos && end > 0 && uri[end] == ':';
}

std::string_view FragmentOf(std::string_view uri) {
  size_t const hash = uri.find('#');
  return hash == uri.npos ? std::string_view() : uri.substr(hash + 1);
}

}  // namespace

void XpsLinks::StartPage(std::string const& part, QorObj page, double height) {
  part_ = part;
  page_ = page;
  Place const top{page, {0, height}};
  pages_[document_].push_back(top);
  targets_.emplace(part, top);
}

void XpsLinks::AddTarget(std::string const& part, std::string_view name, Point place) {
  for (std::string const& owner : {document_, part, std::string()}) {
    targets_.emplace(owner + '#' + std::string(name), Place{page_, place});
  }
}

void XpsLinks::AddPageTarget(std::string_view name) {
  if (!name.empty()) AddTarget(part_, name, pages_[document_].back().point);
}

void XpsLinks::AddLink(std::string const& part, std::string_view uri, Box const& box) {
  links_.push_back({page_, box, part, std::string(uri)});
}

void XpsLinks::AddOutline(std::string const& part, XpsElement structure) {
  for (XpsElement const property : XpsChildren(structure)) {
    if (NameOf(property) != "DocumentStructure.Outline") continue;
    for (XpsElement const outline : XpsChildren(property)) {
      for (XpsElement const entry : XpsChildren(outline)) {
        outline_.push_back({static_cast<int>(XpsNumber(AttributeOf(entry, "OutlineLevel"), 1)),
                            std::string(AttributeOf(entry, "Description")), part,
                            std::string(AttributeOf(entry, "OutlineTarget"))});
      }
    }
  }
}

XpsLinks::Place const* XpsLinks::Find(std::string_view part, std::string_view uri) const {
  std::string const target = XpsPackage::Resolve(part, uri), fragment(FragmentOf(uri));
  for (std::string const& key : {fragment.empty() ? target : target + '#' + fragment, '#' + fragment}) {
    if (auto const found = targets_.find(key); found != targets_.end()) return &found->second;
  }
  auto const document = pages_.find(target);
  if (document == pages_.end() || document->second.empty()) return nullptr;
  size_t number = 1;
  if (!fragment.empty()) {
    char const* const end = fragment.data() + fragment.size();
    if (std::from_chars(fragment.data(), end, number).ptr != end) return nullptr;
  }
  return number - 1 < document->second.size() ? &document->second[number - 1] : nullptr;
}

// An entry "A" or "Dest" in a dictionary of its own; null for what leads nowhere.
QorObj XpsLinks::ActionFor(std::string_view part, std::string_view uri) const {
  Place const* const place = HasScheme(uri) ? nullptr : Find(part, uri);
  if (place) {
    QorObj const holder = NewFromText("<</Dest[null/XYZ " + SpellNumber(place->point.x, 2) + ' ' +
                                      SpellNumber(place->point.y, 2) + " null]>>");
    PutItem(GetEntry(holder, Names::Dest), 0, place->page);
    return holder;
  }
  if (!HasScheme(uri) && FragmentOf(uri).size() + 1 == uri.size()) return {};
  std::string text = "<</A<</S/URI/URI";
  SpellString(uri, false, text);
  return NewFromText(text + ">>>>");
}

void XpsLinks::WriteOutline(Document& document) const {
  if (outline_.empty()) return;
  QorDoc const store = document.Store().Handle();
  struct Open {
    QorObj item;
    int level;
    QorObj last;  // of those in it
    int32_t count;
  };
  std::vector<Open> open{{NewObject(store, "<</Type/Outlines>>"), 0, {}, 0}};
  PutEntry(document.Store().Catalog(), Names::Outlines, open[0].item);
  auto const close = [&] {
    Open const done = open.back();
    open.pop_back();
    if (IsNull(done.last)) return;
    PutEntry(done.item, Names::Last, done.last);
    bool const isRoot = open.empty();  // all else is closed at first
    PutEntry(done.item, Names::Count, NewInteger({}, isRoot ? done.count : -done.count));
  };
  for (Entry const& entry : outline_) {
    int const level = std::clamp(entry.level, 1, open.back().level + 1);
    while (open.back().level >= level) close();
    Open& parent = open.back();
    QorObj const item = NewDictionary(store, Indirect::Yes);
    PutText(item, Names::Title, Utf8ToUtf16(entry.title));
    PutEntry(item, Names::Parent, parent.item);
    if (QorObj const action = ActionFor(entry.part, entry.uri)) {
      EnumerateEntries(action, [&](QorObj key, QorObj value) {
        PutEntry(item, GetName(key), value);
        return true;
      });
      Destroy(action);
    }
    if (IsNull(parent.last)) {
      PutEntry(parent.item, Names::First, item);
    } else {
      PutEntry(item, Names::Prev, parent.last);
      PutEntry(parent.last, Names::Next, item);
    }
    parent.last = item;
    parent.count++;
    open.push_back({item, level, {}, 0});
  }
  while (!open.empty()) close();
}

void XpsLinks::Write(Document& document) {
  QorDoc const store = document.Store().Handle();
  for (Link const& link : links_) {
    QorObj const annotation = ActionFor(link.part, link.uri);
    if (IsNull(annotation)) continue;
    PutEntry(annotation, Names::Type, NewName({}, Names::Annot));
    PutEntry(annotation, Names::Subtype, NewName({}, Names::Link));
    PutEntry(annotation, Names::Rect, NewBox({}, link.box));
    PutEntry(annotation, Names::Border, NewFromText("[0 0 0]"));
    Append(NeedArray(store, link.page, Names::Annots), Copy(annotation, store, Indirect::Yes));
    Destroy(annotation);
  }
  WriteOutline(document);
}
