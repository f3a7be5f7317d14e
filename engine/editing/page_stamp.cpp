/*
 * Put writes the page's pending edits, then only collects: it spells a stamp as text and keeps it
 * by page until Apply. The text calls the form by a name that NameOf found free in the page's
 * resources, or bound to that form already. Apply enters the forms under these names and has
 * ContentsOf lay the stamps around the old streams. Names and streams outlive Apply, so a later
 * round shares them, too.
 */
#include "engine/editing/page_stamp.h"

#include "engine/content/content_source.h"
#include "engine/content/spelling.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/editing/live_content.h"
#include "engine/objects/overwritten.h"

void PageStamps::Put(QorObj page, QorObj form, Matrix const& place, Side side) {
  document_.Part<LiveContent>().WritePage(page);
  MissLostIn(page, Names::Contents);
  Atom const name = NameOf(page, form);
  std::string const stamp =
      "/Artifact BMC\nq\n" + SpellMatrix(place) + " cm\n/" + std::string(AtomText(name)) + " Do\nQ\nEMC\n";
  Change& change = changes_[page.value];
  if (side == Side::Below) {
    change.below.push_back(stamp);
  } else {
    // Found once per page, at its first stamp above, as it depends on the old content alone.
    // Stamps below run before that content and need none.
    if (!change.enclosure) {
      ContentSource const source = ContentSource::OfPage(document_, page);
      change.enclosure = EnclosureOf(source.text);
      if (change.enclosure->mended) source.NeedWhole();
    }
    change.above += stamp;
  }
  change.forms.emplace_back(name, form);
}

// The same on all pages that have nothing else by that name, so that they can share what draws it.
Atom PageStamps::NameOf(QorObj page, QorObj form) {
  QorObj const forms = GetEntry(document_.Part<Pages>().Attribute(page, Names::Resources), Names::XObject);
  Atom& name = names_.emplace(form.value, Atom::None).first->second;
  // If a page has another object as Stamp1, the form becomes Stamp2 there, and later pages try
  // Stamp2 first. The counter only grows, so two forms never get the same name.
  auto const isFree = [&] { return !HasEntry(forms, name) || GetEntry(forms, name) == form; };
  while (name == Atom::None || !isFree()) name = KeyIn(page, "Stamp" + std::to_string(++lastName_));
  return name;
}

QorObj PageStamps::StreamOf(std::string const& text) {
  QorObj& stream = streams_[text];
  if (IsNull(stream)) stream = NewFlateStream(document_.Store().Handle(), text);
  return stream;
}

QorObj PageStamps::ContentsOf(QorObj page, Change const& change) {
  QorObj const old = GetEntry(page, Names::Contents), contents = NewArray(document_.Store().Handle());
  std::string below;
  // What is painted first lies lowest, so the last one put below must lead: A, then B, gives B A.
  for (size_t i = change.below.size(); i-- > 0;) below += change.below[i];
  if (!below.empty()) Append(contents, StreamOf(below));
  if (change.enclosure && !change.enclosure->before.empty()) Append(contents, StreamOf(change.enclosure->before));
  bool const isMended = change.enclosure && change.enclosure->mended;
  if (isMended) {
    Append(contents, StreamOf(*change.enclosure->mended));
  } else if (TypeOf(old) == ObjectType::Stream) {
    Append(contents, old);
  }
  for (int32_t i = 0; !isMended && i < CountItems(old); i++) {
    Append(contents, GetItem(old, i));
  }
  if (change.enclosure) Append(contents, StreamOf(change.enclosure->after + change.above));
  return contents;
}

void PageStamps::Apply() {
  QorDoc const store = document_.Store().Handle();
  for (auto const& [handle, change] : std::exchange(changes_, {})) {
    QorObj const page{{handle}};
    QorObj resources = document_.Part<Pages>().Attribute(page, Names::Resources);
    if (!IsDictionary(resources)) resources = NeedDictionary(store, page, Names::Resources);
    QorObj const forms = NeedDictionary(store, resources, Names::XObject);
    for (auto const& [name, form] : change.forms) {
      // The name is there already when a form was put twice or an earlier page shares these
      // resources.
      if (!HasEntry(forms, name)) PutEntry(forms, name, form);
    }
    PutEntry(page, Names::Contents, ContentsOf(page, change));
    RemoveEntry(page, Names::Thumb);  // the small picture of the page, without its stamp
    document_.Part<LiveContent>().ReadPageAgain(page);
  }
}
