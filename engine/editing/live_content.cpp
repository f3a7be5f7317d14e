/*
 * Keeps the contents of pages and forms as lists of elements that callers may edit, and writes
 * them back when they have changed. Contents are read on demand and stay in `pages_` or `forms_`,
 * with the text they came from and the count of edits at that time; whatever is newer, or copied
 * from something that has changed since, is pending. WritePage writes one page, while Settle
 * writes the forms in rounds, since a form that grows may force those around it to grow. When
 * somebody else replaces a stream or its resources, the content is read again and the elements
 * that callers hold are passed on to the new ones. Contents that are still held when forms leave
 * or the document ends go to the temporary document. The functions at the end make new forms from
 * text, elements, other forms or pages.
 */
#include "engine/editing/live_content.h"

#include <unordered_set>

#include "engine/base/cancel.h"
#include "engine/base/names.h"
#include "engine/base/quarter_turns.h"
#include "engine/codecs/codec.h"
#include "engine/content/graphic_state.h"
#include "engine/content/new_resources.h"
#include "engine/content/painted_walk.h"
#include "engine/content/spelling.h"
#include "engine/content/transparency.h"
#include "engine/document/pages.h"
#include "engine/document/visible_box.h"
#include "engine/editing/content_writer.h"
#include "engine/editing/edited_pages.h"
#include "engine/editing/mark_numbers.h"
#include "engine/objects/damage.h"
#include "engine/objects/import.h"
#include "engine/objects/object.h"
#include "engine/objects/overwritten.h"
#include "engine/objects/temporary_store.h"
#include "engine/structure/copied_press.h"
#include "engine/structure/layers.h"
#include "engine/structure/looks.h"
#include "engine/structure/page_resources.h"

namespace {

constexpr double kRounded = 0.001;  // sides of boxes that callers give, and those of forms made of them
constexpr double kAlmost = 0.05;    // of the line's height: programs measure letters in other ways

// An empty part counts as shown, since nothing of it can be cut off.
bool Shows(Box const& form, Box const& part) {
  return part.IsEmpty() || form.Grown(kRounded).Intersection(part) == part;
}

// Each has to contain the other, apart from the rounding.
bool AreAlmostSame(Box const& a, Box const& b) {
  return a.Grown(kRounded).Intersection(b) == b && b.Grown(kRounded).Intersection(a) == a;
}

// Copied elements refer to layers and press settings of the documents they came from, which have
// to come along with them.
void BringLayersAndPress(std::set<Document*> const& sources, Document& target) {
  for (Document* const source : sources) {
    AddCopiedLayers(*source, target);
    BringPressOfCopies(*source, target);
  }
}

// `box` decides what counts and stays the same during the walk, while `whole` grows. Containers
// are entered; forms inside are not, and add nothing themselves.
void AddInk(ElementList const& content, Box const& box, Box& whole, GlyphBoxes& glyphs) {
  for (Ref<Element> const& element : content.elements) {
    if (auto const* const container = dynamic_cast<ContainerElement const*>(element.Get())) {
      AddInk(*container->content, box, whole, glyphs);
    }
    auto const* const text = dynamic_cast<TextElement const*>(element.Get());
    // Elements that are no text get an empty list here, so that the loop is skipped.
    for (Ref<TextRun> const& run : text ? text->runs : TwoEndedVector<Ref<TextRun>>()) {
      Box const line = run->Bounds();
      // A line that is 10 high may stick out by 0.5 and still counts as lying in the box. What is
      // added is the ink of its letters, not the line.
      if (box.Grown(kAlmost * line.Height()).Intersection(line) == line) whole.Add(run->Ink(glyphs));
    }
    auto const* const path = dynamic_cast<PathElement const*>(element.Get());
    if (!path && element->Type() != ElementType::Image) continue;
    Box const line = element->Bounds();
    if (line.IsEmpty() || !Shows(box, line)) continue;
    // Half of what a side lacks to be 1 wide: an area 0.2 wide gets 0.4 on either side.
    auto const missing = [](double width) { return std::max(0.0, 1 - width) / 2; };  // to a pixel, or about that
    double const x = missing(line.Width()), y = missing(line.Height());
    whole.Add(Box{line.left - x, line.bottom - y, line.right + x, line.top + y});
    if (!path || !Strokes(path->paint)) continue;
    // The width of the line is given in the path's own space, hence the scale of its matrix. Lines
    // at least 1 wide add nothing here.
    whole.Add(line.Grown(missing(path->state->line.width * path->state->matrix.MeanScale())));
  }
}

// Letters may reach beyond their lines, and the thinnest lines and areas are drawn wider than they are. They are whole
// in the box when their own boxes lie in it.
Box WithInk(ElementList const& content, Box const& box) {
  Box whole = box;
  GlyphBoxes glyphs;
  AddInk(content, box, whole, glyphs);
  return whole;
}

// Cuts the element off at the box without changing what it draws. Texts are cut run by run, as the
// runs have clips of their own.
void CropTo(Box const& box, Element& element) {
  if (auto const* const text = dynamic_cast<TextElement const*>(&element)) {
    for (Ref<TextRun> const& run : text->runs) CropTo(box, *run);
    return;
  }
  // The clip is changed in a copy, so that others with the same list keep theirs.
  Ref<ClipList> const clip = element.GetClip() ? element.GetClip()->Clone() : MakeRef<ClipList>();
  Box shown = element.Bounds();
  for (Ref<Element> const& part : clip->elements) shown = shown.Intersection(part->Bounds());
  // What its clips leave visible may lie in the box already. This also keeps a second call with
  // the same box from adding another clip.
  if (Shows(box, shown)) return;
  auto const edge = MakeRef<PathElement>();
  edge->path.Rectangle(box.left, box.bottom, box.Width(), box.Height());
  edge->paint = PaintOp::Fill;
  edge->state = std::make_shared<GraphicState const>(Interpreter::InitialState());
  clip->elements.push_back(edge);
  element.SetClip(clip);
}

// What draws: containers count by what is in them. The procedure also hears whether callers have put it there, or a
// container around it, after that edit.
template <class Procedure>
void ForEachPart(ElementList const& content, uint64_t edit, Procedure const& take, bool isPlaced = false) {
  // Containers themselves are not handed on. That one was placed holds for everything in it,
  // however deep.
  for (Ref<Element> const& element : content.elements) {
    bool const isNowPlaced = isPlaced || element->placed > edit;
    auto const* const container = dynamic_cast<ContainerElement const*>(element.Get());
    container ? ForEachPart(*container->content, edit, take, isNowPlaced) : take(element, isNowPlaced);
  }
}

bool IsNone(Box const& box) { return box.Width() == 0 && box.Height() == 0; }  // of a form made without content

// What the box of a form has to contain to be taken to show the element whole. Programs that make forms forget the
// width of lines. Forms in it count as they were before they got other boxes.
Box NeededBox(Element const& element, std::unordered_map<uint64_t, Box> const& oldBoxes = {}) {
  // Stricter measures than Bounds() would make forms look as if they had cut off elements on
  // purpose. Text lines are therefore shrunk by a twentieth of their shorter side, and paths count
  // without the width of their strokes.
  Box box = Box::Empty();
  if (auto const* const text = dynamic_cast<TextElement const*>(&element)) {
    for (Ref<TextRun> const& run : text->runs) {
      Box const line = run->Bounds();
      if (!line.IsEmpty()) box.Add(line.Grown(-kAlmost * std::min(line.Width(), line.Height())));
    }
  } else if (auto const* const path = dynamic_cast<PathElement const*>(&element)) {
    box = Bounds(path->path, path->GetMatrix());
  } else {
    bool const isForm = element.Type() == ElementType::Form;
    auto const old =
        isForm ? oldBoxes.find(QorObj(static_cast<FormElement const&>(element).stream).value) : oldBoxes.end();
    // Elements that are no forms, and forms whose box has not changed, go by their present bounds.
    if (old == oldBoxes.end()) return element.Bounds();
    // An old box of no size leaves the result empty, and Shows() takes that as shown.
    if (!IsNone(old->second)) box = old->second.Transformed(element.GetMatrix());
  }
  return box;
}

// The box that a form needs for what has come into it; nothing when it has that. It may cut off some elements on
// purpose, so that it grows only for new ones, and for changed ones that it has shown whole, such as those that are
// known to have grown. All others stay cut off, by clips of their own.
std::optional<Box> GrowBox(Document& document, QorObj stream, ElementList const& content, std::string const& oldText,
                           uint64_t written, std::unordered_map<uint64_t, Box> const& innerBoxes,
                           std::unordered_set<Element const*> const& grownParts) {
  // A form without a readable box has none that could grow.
  std::optional<Box> const old = ReadBox(GetEntry(stream, Names::BBox));
  if (!old) return {};
  auto const shows = [&](Box const& box) { return Shows(*old, box); };
  // The zero box of a form made without content must not drag the origin into the new one.
  Box const start = IsNone(*old) ? Box::Empty() : *old;
  Box grown = start;
  Ref<ElementList> before;
  // Filled at most once, and only if a changed element reaches beyond the box, since the old text
  // has to be read again for it.
  std::unordered_map<size_t, Element const*> partsBefore;  // by their place in the text
  std::vector<Ref<Element>> others;
  ForEachPart(content, written, [&](Ref<Element> const& element, bool isPlaced) {
    Origin const& origin = element->origin;
    bool const isNew = origin.Owner() != stream;
    // It may have been elsewhere meanwhile. Without the old text, callers have given the form all of its content anew.
    bool const isBack = isPlaced && !oldText.empty();
    // Elements that were here and have not changed do not make the box grow. They are remembered
    // for clips, in case others do.
    if (!isNew && !isBack && element->LastEdit() <= written) return others.push_back(element);
    Box const box = element->Bounds();
    if (shows(box)) return;
    // An element from this form that has merely changed is compared with its former self. New
    // ones, and those that FindGrown has named, go straight into the box.
    if (!isNew && !grownParts.count(element.Get())) {
      if (!before) {
        before = ElementList::Read(document, {oldText, content.resources, true, stream}, origin.content->around);
        ForEachPart(*before, 0,
                    [&](Ref<Element> const& part, bool) { partsBefore[part->origin.range.begin] = part.Get(); });
      }
      auto const old = partsBefore.find(origin.range.begin);
      // A frame along the edge, say, of which half is cut off, and that has got another color. Text in its place may
      // have other letters, which reach farther.
      bool const isInPlace =
          old != partsBefore.end() && element->Type() != ElementType::Text && AreAlmostSame(old->second->Bounds(), box);
      // If the old box did not show the element whole before the change, or it still covers the
      // same place, being cut off is taken as intended.
      if (isInPlace || (old != partsBefore.end() && !shows(NeededBox(*old->second, innerBoxes)))) {
        return others.push_back(element);
      }
    }
    grown.Add(box);
  });
  // Without growth nothing needs a clip, since the old box goes on cutting.
  if (grown == start) return {};
  // The larger box would uncover what the old one has hidden, so these elements now get the old
  // box as their own clip.
  for (Ref<Element> const& element : others) CropTo(*old, *element);
  return WithInk(content, grown);
}

// True also when no open document belongs to the store, as there is nothing to settle then. False
// means that settling has failed.
bool SettleSource(QorDoc store) {
  Document* const source = Document::Find(CoreDoc{{store.value}});
  return !source || Attempt([source] { source->Settle(Purpose::Reading); });
}

}  // namespace

// To be called when an element comes into a list. If it was in another one before, it counts as
// being in several from then on, and this method does not take that back. The new edit number
// makes the content pending and tells GrowBox that callers have placed the element.
void LiveContent::NotePlace(Element& element, ElementList& list) {
  bool const isElsewhere = element.place && element.place != list.Handle();
  if (isElsewhere && element.asWritten && !element.differsByPlace) {
    // Once the thing it was copied from has changed, or cannot be settled, the element no longer
    // stands for that original. FindPlaced and IsPending leave it out afterwards.
    element.differsByPlace = !SettleSource(element.asWritten->Source()) || element.asWritten->AreOutdated();
  }
  element.isInSeveral = element.isInSeveral || isElsewhere;
  element.place = list.Handle();
  element.placed = NewEdit();
  element.ComeBack();
}

// Gathers the forms and images that lie in other stores and whose originals are known, so that
// IsPending can notice changes there. Containers have no stream of their own and are only walked
// through.
void LiveContent::FindPlaced(ElementList const& content, QorDoc store, std::vector<PlacedElement>& placed,
                             OriginalThings const& originals) {
  for (Ref<Element> const& element : content.elements) {
    QorObj stream;
    if (auto const* const container = dynamic_cast<ContainerElement const*>(element.Get())) {
      FindPlaced(*container->content, store, placed, originals);
    } else if (auto const* const form = dynamic_cast<FormElement const*>(element.Get())) {
      stream = form->stream;
    } else if (auto const* const image = dynamic_cast<ImageElement const*>(element.Get())) {
      stream = image->stream;
    }
    if (IsNull(stream) || GetStore(stream) == store || element->differsByPlace) continue;
    auto const original = originals.find(stream.value);
    if (original == originals.end()) continue;
    element->asWritten = original->second;
    placed.push_back({Borrow<CoreElement>(element), original->second});
  }
}

// Not a plain question: it drops placed elements that are gone or differ by now, and may settle
// other documents.
bool LiveContent::Held::IsPending() {
  // The list's own edit number covers what was put in or taken out, the other one its elements.
  if (content->lastEdit > written || content->LastEdit() > written) return true;
  auto const isElsewhere = [](PlacedElement const& one) {
    Element const* const element = FindCounted<Element>(one.handle);
    return !element || element->differsByPlace;
  };
  placed.erase(std::remove_if(placed.begin(), placed.end(), isElsewhere), placed.end());
  // The documents of the originals write what callers have changed there. They may have copies from here, so that this
  // content is written meanwhile, too.
  std::set<uint64_t> sources;
  // Each source is settled once, and before the copies are checked, as changes that wait there
  // would not be seen yet.
  for (CopiedObjects const& one : copied) sources.insert(one.Source().value);
  for (PlacedElement const& one : placed) sources.insert(one.original->Source().value);
  for (uint64_t const store : sources) {
    if (!SettleSource({{store}})) return true;  // whoever copies them raises
  }
  // Reached only when all sources could be settled; now the objects show whether copies or
  // originals are older than they should be.
  return std::any_of(copied.begin(), copied.end(), [](CopiedObjects& one) { return one.AreOutdated(); }) ||
         std::any_of(placed.begin(), placed.end(), [](PlacedElement& one) { return one.original->AreOutdated(); });
}

// Makes an entry if there is none. Once the limit is reached, the contents are swept first, and
// the next limit is twice what remains, but at least 64: with 20 left it is 64, with 40 left 80.
// So the sweeps stay rare while the map grows.
LiveContent::Held& LiveContent::Find(std::unordered_map<uint64_t, Held>& contents, QorObj object) {
  if (contents.size() >= manyContents_) {
    // What nobody holds can be read again. What belongs to a form that is gone cannot be written.
    for (auto i = contents.begin(); i != contents.end();) {
      i = i->second.IsNeeded() && !IsNull({{i->first}}) ? std::next(i) : contents.erase(i);
    }
    manyContents_ = std::max<size_t>(64, contents.size() * 2);
  }
  return contents[object.value];
}

// Known once it is complete: reading streams asks the forms for their changes, and damage ends it.
template <class ReadSource>
Ref<ElementList> LiveContent::Hold(std::unordered_map<uint64_t, Held>& owners, QorObj owner, ReadSource readSource,
                                   GraphicState const& around) {
  // What is held and still needed is returned as it is, without a look at the file. `around`
  // therefore has an effect only when the content is really read.
  auto const found = owners.find(owner.value);
  if (found != owners.end() && found->second.IsNeeded()) return found->second.content;
  WorkScope const scope;
  ContentSource source = readSource();
  Held held;
  held.text = source.text;
  // A font that cannot be read must not cost the page. What is written back still refers to it.
  Tolerance const tolerance(owner, Damage::Accept);
  held.content = ElementList::Read(document_, std::move(source), around);
  // Taken after reading, so that making the elements does not count as an edit.
  held.written = EditCount();
  NoteNames(held, owner);
  return (Find(owners, owner) = std::move(held)).content;
}

// Indirect objects are the same when their handles are. Direct ones have no lasting identity, so
// their spelling is compared; the empty text marks the indirect kind.
bool LiveContent::NamedObject::Is(QorObj other) const {
  return text.empty() ? other == object : !IsIndirect(other) && SpellObject(other).text == text;
}

// A form has its own resources, while pages may inherit theirs from the page tree.
QorObj LiveContent::ResourcesOf(QorObj owner) {
  bool const isForm = TypeOf(owner) == ObjectType::Stream;
  return isForm ? GetEntry(owner, Names::Resources) : document_.Part<Pages>().Attribute(owner, Names::Resources);
}

// Records which object each resource name means now and watches the dictionaries on the way there.
// FindReplaced compares with this later; Accept() makes the present state the one that changes are
// measured from.
void LiveContent::NoteNames(Held& held, QorObj owner) {
  QorObj const resources = ResourcesOf(owner);
  held.named.clear();
  held.names = ObjectWatch(owner);
  for (QorObj const place : {owner, resources}) held.names.Add(place);
  for (ResourceKind const kind : kResourceKinds) {
    QorObj const category = GetEntry(resources, CategoryOf(kind));
    held.names.Add(category);
    EnumerateEntries(category, [&](QorObj key, QorObj object) {
      held.named.push_back({kind, GetName(key), object, IsIndirect(object) ? "" : SpellObject(object).text});
      return true;
    });
  }
  held.names.Accept();
}

// Tells which names mean something else than when the content was read. The watches spare the
// comparison when nothing was touched. The state is accepted only if no replacement turns up, so
// that one that does is reported again at the next call.
std::vector<LiveContent::Replaced> LiveContent::FindReplaced(Held& held, QorObj owner) {
  std::vector<Replaced> replaced;
  if (held.named.empty() || !held.names.HasChanged()) return replaced;
  QorObj const resources = ResourcesOf(owner);
  std::optional<ResourceNames> used;
  for (NamedObject const& named : held.named) {
    QorObj const now = GetEntry(GetEntry(resources, CategoryOf(named.kind)), named.name);
    if (named.Is(now)) continue;
    // A name that is gone matters only if the content uses it. The text is searched once at most,
    // and not at all while every name still exists.
    if (!now && !used) {
      bool const isForm = TypeOf(owner) == ObjectType::Stream;
      used = NamesIn((isForm ? ContentSource::OfStream(owner) : ContentSource::OfPage(document_, owner)).text, {});
    }
    // What the content does not use, saving drops.
    if (now || used->count({named.kind, std::string(AtomText(named.name))})) replaced.push_back({named, now});
  }
  if (replaced.empty()) held.names.Accept();
  return replaced;
}

// Composing works with the objects that the elements know, and would bring back what somebody has
// replaced. The newer object is put in only where the name still means the old one; a name that
// now serves something else is left alone.
void LiveContent::KeepReplaced(std::vector<Replaced> const& replaced, QorObj resources) {
  for (Replaced const& one : replaced) {
    QorObj const category = GetEntry(resources, CategoryOf(one.kind));
    if (one.Is(GetEntry(category, one.name))) PutEntry(category, one.name, one.now);
  }
}

namespace {

// A page has one stream or an array of them. Their order counts, since callers compare whole
// lists.
std::vector<QorObj> StreamsOf(QorObj page) {
  QorObj const contents = GetEntry(page, Names::Contents);
  if (!IsArray(contents)) return {contents};
  std::vector<QorObj> streams;
  for (int32_t i = 0; i < CountItems(contents); i++) streams.push_back(GetItem(contents, i));
  return streams;
}

// Walks over what the pages and their annotations paint and collects the form streams met there,
// including those in other forms. TakeNewForms uses it to learn whether an old form is still
// shown.
struct ShownForms : PaintedWalk {
  using PaintedWalk::PaintedWalk;
  bool BeginForm(PlacedForm const& form) override {
    streams.insert(form.stream.value);
    return PaintedWalk::BeginForm(form);
  }
  void RunAll(Document& document) {
    for (QorObj const page : document.Part<Pages>().All()) {
      RunPage(page);
      QorObj const annotations = GetEntry(page, Names::Annots);
      for (int32_t i = 0; i < CountItems(annotations); i++) {
        ForEachLook(GetItem(annotations, i), [this](Look const& look) { RunForm(look.form); });
      }
    }
  }

  std::unordered_set<uint64_t> streams;
};

}  // namespace

// Notices when the page has got other streams or other resources since it was read. It is read
// again only if no edits wait; otherwise callers keep the content that has them.
Ref<ElementList> LiveContent::OfPage(QorObj page) {
  // Callers may also give the page other streams.
  auto const found = pages_.find(page.value);
  bool const isOther =
      found != pages_.end() && (found->second.streams != StreamsOf(page) || !FindReplaced(found->second, page).empty());
  if (isOther && !found->second.IsPending()) ReadPageAgain(page);
  return HoldPage(page);
}

Ref<ElementList> LiveContent::HoldPage(QorObj page) {
  Ref<ElementList> const content = Hold(pages_, page, [&] { return ContentSource::OfPage(document_, page); });
  std::vector<QorObj>& streams = pages_[page.value].streams;
  // Noted when the page is first held and left alone afterwards, or a replaced stream could not be
  // told from the one that was read.
  if (streams.empty()) streams = StreamsOf(page);
  return content;
}

// Looks through the held content from its end, so that the form painted last, which lies on top,
// is found first. Forms in containers are not considered, and a page that is not held gives a null
// object.
QorObj LiveContent::FindForm(QorObj page, std::vector<uint64_t> const& forms) const {
  auto const found = pages_.find(page.value);
  if (found == pages_.end()) return {};
  auto const& elements = found->second.content->elements;
  for (size_t i = elements.size(); i-- > 0;) {
    auto const* const form = dynamic_cast<FormElement const*>(elements[i].Get());
    if (form && std::find(forms.begin(), forms.end(), QorObj(form->stream).value) != forms.end()) return form->stream;
  }
  return {};
}

bool LiveContent::HasEdits(QorObj page) {
  auto const found = pages_.find(page.value);
  return found != pages_.end() && found->second.IsPending();
}

// Everything that may raise while composing comes before the page is touched. After that the new
// stream and resources are put in, and the held content is noted as written.
void LiveContent::WritePage(QorObj page) {
  if (!HasEdits(page)) return;
  Held& held = pages_.at(page.value);
  if (held.streams != StreamsOf(page)) {  // what somebody has replaced must not come back
    ReadPageAgain(page);
    Refuse("Writing edits of content that the page has no more");
  }
  // Counted before composing, so that any edit made later still counts as pending.
  uint64_t const edits = EditCount();
  // Has to be asked before composing and before the resources are replaced, as it compares with
  // what the page has now.
  std::vector<Replaced> const replaced = FindReplaced(held, page);
  EntryId const before = document_.Store().EntryCount();
  NewContent content;
  QorObj stream;
  MissLostIn(page, Names::Contents);
  QorObj const resources = document_.Part<Pages>().Attribute(page, Names::Resources);
  for (ResourceKind const kind : kResourceKinds) MissLostIn(resources, CategoryOf(kind));
  Tolerance const tolerance(page, Damage::Accept);
  try {
    content = ComposeContent(document_, *held.content, held.text, {StartState::Default, page, &held.copies});
    stream = NewFlateStream(document_.Store().Handle(), content.text);
  } catch (...) {
    // New objects of a failed attempt are removed again, and the page keeps its old stream.
    document_.Store().TakeBack(before);
    throw;
  }
  KeepReplaced(replaced, content.resources);
  // Must come before the new resources are put into the page: it compares those of the held
  // content with the ones that the page still has.
  KeepOldNames(*held.content, page);
  document_.Part<EditedPages>().Add(page, held.text);
  document_.Part<EditedPages>().AddRetold(page, content.retold);
  PutEntry(page, Names::Contents, stream);
  PutEntry(page, Names::Resources, content.resources);
  RemoveEntry(page, Names::Thumb);  // the small picture of the page still shows what was there
  document_.Part<CarriedMarks>().Note(page, content.text, std::move(content.marks));
  document_.Part<CarriedMarks>().NoteForms(page);
  NoteWritten(held, content, edits);
  // The page now has the new stream. Without this, the next write would take it for somebody
  // else's and refuse.
  held.streams = StreamsOf(page);
  if (replaced.empty()) NoteNames(held, page);  // else the elements are still those of before
}

// What is edited next still goes by the resources that the content was read with. Other pages may share these, and
// callers may put other things into them for those pages.
void LiveContent::KeepOldNames(ElementList& content, QorObj page) {
  // Nothing to do when the content already has resources of its own, as after an earlier write.
  if (IsNull(content.resources) || content.resources != ResourcesOf(page)) return;
  content.MoveTo(page, CopyOfResources(content.resources));
}

// Brings the bookkeeping up to the state just written. The lists of copies and placed originals
// are replaced, not extended, so that IsPending no longer watches what the content has lost.
void LiveContent::NoteWritten(Held& held, NewContent& content, uint64_t edits) {
  held.written = edits;
  held.copied = std::move(content.copied);
  held.copies = std::move(content.copies);
  held.placed.clear();
  FindPlaced(*held.content, document_.Store().Handle(), held.placed, content.originals);
  BringLayersAndPress(content.sources, document_);
}

// Whoever holds what is in a form that was made for any document means the one that is here now.
void LiveContent::PassOnForms(FormPairs const& forms) {
  // Each pair is an element as callers know it and the one that has taken its place. Forms in
  // several places, and those that already lie in this document, are left out, since there the old
  // content may still be meant.
  for (auto const& [old, now] : forms) {
    if (old->isInSeveral || IsNull(old->stream) || GetStore(old->stream) == document_.Store().Handle()) continue;
    // Looks into the document in which the old form lies, as that one holds what callers have of
    // its content.
    auto const& others = Document::Of(old->stream).Part<LiveContent>().forms_;
    auto const found = others.find(old->stream.Get().value);
    if (found == others.end() || !found->second.content->IsInUse()) continue;
    ElementList& before = *found->second.content;
    // `now` is copied by name because a lambda in C++17 cannot capture a structured binding
    // directly. A failure ends only this pair; the next one is still tried.
    Attempt([&, now = now] {  // else they go on with what they have
      Ref<ElementList> const content = OfForm(*now);
      FormPairs const inner = PassOnCallers(before, *content);
      before.PassCallersTo(*content);
      // Keeps the old list, whose elements the inner pairs name, until the forms in it are passed
      // on as well.
      Ref<ElementList> const kept(&before);
      PassOnForms(inner);
    });
  }
}

// Replaces what a held list contains, but keeps the list itself, since callers have it. Contents
// that nobody else uses are just dropped and read at the next request.
template <class Read>
void LiveContent::ReadAgain(std::unordered_map<uint64_t, Held>& owners, QorObj owner, Read read) {
  auto const found = owners.find(owner.value);
  if (found == owners.end()) return;
  Ref<ElementList> const content = found->second.content;
  // Removed first, or `read` would be given the same content again.
  owners.erase(found);
  if (content->References() == 1 && !content->IsInUse()) return;
  // The reference stays valid through the entry that `read` has made, until that entry gets the
  // old list back below. The elements have to be moved before that.
  ElementList& now = *read(*content);
  // Callers are matched while the old elements are still in place; the next line overwrites them.
  PassOnForms(PassOnCallers(*content, now));
  content->elements = std::move(now.elements);
  content->resources = now.resources;
  content->source = now.source;
  content->defaults.clear();
  Held& held = owners[owner.value];
  held.content = content;
  // Taking over new content is no edit of the caller's, so nothing is pending after it.
  held.written = EditCount();
}

void LiveContent::ReadPageAgain(QorObj page) {
  ReadAgain(pages_, page, [&](ElementList const&) { return HoldPage(page); });
}

// For use after the content of a page or form was changed past these lists. Forms are read with
// the resources and the surrounding state of the first time.
void LiveContent::TakeNewContent(QorObj owner) {
  if (TypeOf(owner) != ObjectType::Stream) return ReadPageAgain(owner);
  ReadAgain(forms_, owner, [&](ElementList const& old) {
    return HoldForm(owner, old.resources, old.source ? old.source->around : Interpreter::InitialState());
  });
  for (auto& [page, held] : pages_) {
    bool const isIts = std::find(held.streams.begin(), held.streams.end(), owner) != held.streams.end();
    // A stream may serve as a form and as content of a page. The additional null item makes the
    // list differ from the page's real one, which leads OfPage to read it again.
    if (isIts) held.streams.push_back({});  // as if it had another one now
  }
}

// Leaves out contents with waiting edits, which would be lost. The owners are gathered beforehand,
// because reading again removes and adds entries in the maps that are being walked.
void LiveContent::ReadAllAgain() {
  std::vector<uint64_t> owners;
  for (auto* const contents : {&pages_, &forms_}) {
    for (auto& [owner, held] : *contents) {
      if (held.content && !held.IsPending() && !IsNull({{owner}})) owners.push_back(owner);
    }
  }
  for (uint64_t const owner : owners) TakeNewContent({{owner}});
}

// Takes pairs of old and new streams. Callers who hold content of an old form move on to the new
// one, unless pages or annotations still show the old. The walk over the document is made once at
// most, and only if somebody holds such content.
void LiveContent::TakeNewForms(std::unordered_map<uint64_t, QorObj> const& forms) {
  std::optional<ShownForms> shown;
  for (auto const& [old, now] : forms) {
    auto const found = forms_.find(old);
    if (IsNull(now) || found == forms_.end() || !found->second.content->IsInUse()) continue;
    if (!shown) shown.emplace(document_).RunAll(document_);
    if (shown->streams.count(old)) continue;
    // Moved out before the entry is erased, so that the list lives until its callers are passed
    // on.
    Ref<ElementList> const content = std::move(found->second.content);
    forms_.erase(found);
    GraphicState const& around = content->source ? content->source->around : Interpreter::InitialState();
    ElementList& next = *HoldForm(now, content->resources, around);
    PassOnForms(PassOnCallers(*content, next));
    content->PassCallersTo(next);
  }
}

// Forms without resources use those around them, which is why they are passed along. The forms
// inside, and their boxes, are noted only at the first reading: GrowBox needs the boxes as they
// were then.
Ref<ElementList> LiveContent::HoldForm(QorObj stream, QorObj resourcesAround, GraphicState const& around) {
  bool isNew = false;
  auto const read = [&] {
    isNew = true;
    ContentSource source = ContentSource::OfStream(stream);
    if (IsNull(source.resources)) source.resources = resourcesAround;
    return source;
  };
  Ref<ElementList> const content = Hold(forms_, stream, read, around);
  if (!isNew) return content;
  NoteFormsIn(stream, *content);
  for (QorObj const inner : content->Forms()) {
    if (std::optional<Box> const box = ReadBox(GetEntry(inner, Names::BBox)))
      forms_[stream.value].inner[inner.value] = *box;
  }
  return content;
}

// A form that contains itself gives an empty list, so that callers who go down from form to form
// come to an end.
Ref<ElementList> LiveContent::OfForm(FormElement const& form) {
  if (IsWithinItself(form)) return MakeRef<ElementList>();
  // Its elements are seen in the colors and lines around it, until it sets others. Patterns lie in another space there.
  GraphicState around = Interpreter::InitialState();
  if (!form.state->fill.Pattern()) around.fill = form.state->fill;
  if (!form.state->stroke.Pattern()) around.stroke = form.state->stroke;
  around.line = form.state->line;
  around.text = form.state->text;
  around.defaults = form.state->defaults;
  auto const found = forms_.find(QorObj(form.stream).value);
  // As for pages, a form is read again when its names mean other things, but not while edits wait.
  if (found != forms_.end() && !FindReplaced(found->second, form.stream).empty() && !found->second.IsPending()) {
    TakeNewContent(form.stream);
  }
  return HoldForm(form.stream, form.resources, around);
}

// `formsAround_` has, for a form, the one in which it was last opened. Climbing from the owner
// either runs out, and the new link is stored, or arrives at the form itself. If A was opened in
// B, and B is then opened in A, the climb goes from A to B and the answer is true.
bool LiveContent::IsWithinItself(FormElement const& form) {
  QorObj const stream = form.stream, owner = form.origin.Owner();
  if (TypeOf(owner) != ObjectType::Stream) {  // it stands on a page
    // The page ends the chain, so an older link from this form must not lead further.
    formsAround_.erase(stream.value);
    return false;
  }
  // Ends because links are stored only when they close no circle.
  for (uint64_t around = owner.value; around != stream.value;) {
    auto const next = formsAround_.find(around);
    if (next == formsAround_.end()) {
      formsAround_[stream.value] = owner.value;
      return false;
    }
    around = next->second;
  }
  return true;
}

// Searches from the form downwards, for another form, a list, or both; a null `inner` leaves the
// list alone to be looked for. `seen` makes the search end when forms contain each other.
bool LiveContent::DoesShow(QorObj form, QorObj inner, ElementList const* content) const {
  std::vector<QorObj> open = {form};
  std::unordered_set<uint64_t> seen;
  while (!open.empty()) {
    QorObj const next = open.back();
    open.pop_back();
    if (inner && next == inner) return true;
    if (!seen.insert(next.value).second) continue;
    Document* const owner = Document::Find(next);  // content may hold forms of other documents
    auto const& forms = owner ? owner->Part<LiveContent>().forms_ : forms_;
    // Held content tells what will be written, and so comes before the file. For other forms,
    // being named in the resources is enough, whether or not the content draws them.
    if (auto const held = forms.find(next.value); held != forms.end()) {
      if (content && held->second.content->Holds(*content)) return true;
      std::vector<QorObj> const shown = held->second.content->Forms();
      open.insert(open.end(), shown.begin(), shown.end());
      continue;
    }
    EnumerateEntries(GetEntry(GetEntry(next, Names::Resources), Names::XObject), [&open](QorObj, QorObj object) {
      if (GetName(GetEntry(object, Names::Subtype)) == Names::Form) open.push_back(object);
      return true;
    });
  }
  return false;
}

// Gives a form entirely new content. The old text is cleared, since the new elements have no
// places in it, and the new edit number makes the form pending. Its box is left to UpdateBox.
void LiveContent::SetForm(QorObj stream, Ref<ElementList> content) {
  Held& held = Find(forms_, stream);
  if (held.content.Get() == content.Get()) return;  // callers also set what they have edited
  held.needsBox = true;
  held.content = std::move(content);
  held.text.clear();
  held.content->lastEdit = NewEdit();
}

// Works once after each SetForm, as the flag is taken back at once. Elements that come from the
// form unchanged keep being cut at the old box and count only with what it showed. The new box may
// also be smaller than the old one.
void LiveContent::UpdateBox(QorObj stream) {
  auto const found = forms_.find(stream.value);
  if (found == forms_.end() || !std::exchange(found->second.needsBox, false)) return;
  ElementList const& content = *found->second.content;
  std::optional<Box> const old = ReadBox(GetEntry(stream, Names::BBox));
  Box box = Box::Empty();
  ForEachPart(content, 0, [&](Ref<Element> const& element, bool) {
    // What the form has cut off stays so.
    bool const isOld = old && element->origin.Owner() == stream && element->LastEdit() <= found->second.written;
    if (isOld) CropTo(*old, *element);
    Box const shown = isOld ? element->Bounds().Intersection(*old) : element->Bounds();
    if (!shown.IsEmpty()) box.Add(shown);
  });
  // Without anything visible the box has no size, which IsNone() recognizes later.
  PutEntry(stream, Names::BBox, NewBox({}, box.IsEmpty() ? Box() : WithInk(content, box)));
  // WriteForms passes the old box on, so that FindGrown can tell what the forms around have shown
  // whole.
  if (old) resized_[stream.value] = *old;
}

// Asked often, so it first tries a shortcut: if the count of edits is the same and none of the
// watched stores has changed, the last answer, which was no, still holds.
bool LiveContent::HasPendingChanges() {
  if (forms_.empty()) return false;
  // Callers also change elements through objects that they have from them.
  auto const hasChanged = [](ObjectWatch& store) { return store.HasChanged(); };
  bool const isSame =
      seen_ == EditCount() && !stores_.empty() && std::none_of(stores_.begin(), stores_.end(), hasChanged);
  if (isSame) return false;
  // A pending form ends the search before anything is recorded, so the next call looks again.
  for (auto& [stream, held] : forms_) {
    if (held.IsPending() && !IsNull({{stream}})) return true;
  }
  seen_ = EditCount();
  // Changes can come from this document, from the temporary store and from the sources of copied
  // or placed things. Stores that are gone are skipped further down.
  std::set<uint64_t> stores = {document_.Store().Handle().value, TemporaryStore().Handle().value};
  for (auto const& [stream, held] : forms_) {
    for (CopiedObjects const& one : held.copied) stores.insert(one.Source().value);
    for (PlacedElement const& one : held.placed) stores.insert(one.original->Source().value);
  }
  stores_.clear();
  for (uint64_t const handle : stores) {
    ObjectStore* const store = ObjectStore::Find({handle});
    if (!store) continue;
    stores_.emplace_back(*store).AddAll();
    stores_.back().Accept();
  }
  return false;
}

void LiveContent::Settle(Purpose, SaveFlags) {
  // A form may hold one of another document that holds one of this. It has the changes in that one round later.
  for (size_t rounds = forms_.size(); rounds > 0 && HasPendingChanges(); rounds--) {
    SettleInnerForms();
    Parts grown;
    // Writing a form may enlarge its box, which can make the forms around it grow, too. Those
    // parts are noted as edited and written in the next pass, until no box leads to another.
    do grown = FindGrown(WriteForms(grown));
    while (!grown.empty());
  }
}

// Their boxes count in those of the forms around them.
void LiveContent::SettleInnerForms() {
  // Forms of other documents must have their new boxes before the bounds of elements here are
  // taken. The stores are gathered in a set, so that each is settled once per call.
  std::set<uint64_t> others;
  for (auto const& [stream, held] : forms_) {
    for (QorObj const inner : held.content ? held.content->Forms() : std::vector<QorObj>()) {
      if (!IsNull(inner) && GetStore(inner) != document_.Store().Handle()) others.insert(GetStore(inner).value);
    }
  }
  for (uint64_t const store : others) SettleSource({{store}});
}

// Keeps the way back from a form to those that contain it, which the file does not have. Only
// pairs in the same store are noted, and nothing is removed here when a form is taken out.
void LiveContent::NoteFormsIn(QorObj form, ElementList const& content) {
  for (QorObj const inner : content.Forms()) {
    if (!IsNull(inner) && GetStore(inner) == GetStore(form)) formsWith_[inner.value].insert(form.value);
  }
}

// Takes the boxes as they were before the last writing and returns the parts of surrounding forms
// that no longer fit because a form in them has grown.
LiveContent::Parts LiveContent::FindGrown(Boxes const& old) {
  std::vector<std::pair<Ref<ElementList>, Box>> around;
  for (auto const& [inner, box] : old) {
    for (uint64_t const handle : formsWith_[inner]) {
      QorObj const outer{{handle}};
      std::optional<Box> const outerBox = ReadBox(GetEntry(outer, Names::BBox));
      // A form without resources of its own depends on where it stands and cannot be read alone,
      // so it is left as it is.
      bool const isWhole = outerBox && !IsNull(GetEntry(outer, Names::Resources));
      // If the inner form shows the outer one, each would make the other grow without end.
      if (!isWhole || DoesShow({{inner}}, outer, nullptr)) continue;
      Attempt([&] { around.push_back({HoldForm(outer, {}, Interpreter::InitialState()), *outerBox}); });
    }
  }
  Parts grown;
  for (auto const& [content, box] : around) {
    ForEachPart(*content, 0, [&, box = box](Ref<Element> const& part, bool) {
      // In a box 100 wide, a form that was 90 and is 120 now was whole and is not any more, so the
      // outer box has to follow. If it was 110 before, it was cut off already and stays so.
      if (Shows(box, part->Bounds()) || !Shows(box, NeededBox(*part, old))) return;
      part->NoteEdit();
      grown.insert(part.Get());
    });
  }
  return grown;
}

// Works in two passes. All pending forms are composed first and the streams are replaced
// afterwards, so that an error while composing leaves the streams as they were.
LiveContent::Boxes LiveContent::WriteForms(Parts const& grown) {
  struct New {
    QorObj stream;
    NewContent content;
    std::optional<Box> box;
    Held* held;
    std::vector<Replaced> replaced;
  };
  std::vector<New> changed;
  Tolerance const tolerance(document_.Store(), Damage::Accept);
  for (auto& [handle, held] : forms_) {
    if (!held.content || !held.IsPending() || IsNull({{handle}})) continue;
    QorObj const stream{{handle}};
    // Comes before composing, because the clips that GrowBox adds have to be in the text.
    std::optional<Box> const box =
        GrowBox(document_, stream, *held.content, held.text, held.written, held.inner, grown);
    changed.push_back(
        {stream, ComposeContent(document_, *held.content, held.text, {StartState::Inherited, stream, &held.copies}),
         box, &held, FindReplaced(held, stream)});
  }
  // Taken after composing, so that whatever GrowBox has counted as an edit does not leave the
  // forms pending.
  uint64_t const edits = EditCount();
  Boxes old = std::exchange(resized_, {});
  for (New& form : changed) {
    ReplaceWithFlate(form.stream, form.content.text);
    document_.Part<CarriedMarks>().Note(form.stream, form.content.text, std::move(form.content.marks));
    document_.Part<EditedPages>().AddRetold(form.stream, form.content.retold);
    KeepReplaced(form.replaced, form.content.resources);
    PutEntry(form.stream, Names::Resources, form.content.resources);
    if (form.box) {
      // Readable for certain, as GrowBox gives a new box only where there was an old one.
      old[form.stream.value] = *ReadBox(GetEntry(form.stream, Names::BBox));
      PutEntry(form.stream, Names::BBox, NewBox({}, *form.box));
    }
    NoteFormsIn(form.stream, *form.held->content);
    NoteWritten(*form.held, form.content, edits);
    if (form.replaced.empty()) NoteNames(*form.held, form.stream);
  }
  return old;
}

// Callers may have forms made with copies of these. What they hold of those must not become the same as what is held
// here.
void LiveContent::KeepHeirsFormsApart() const {
  // The temporary document has no heir but itself, so nothing is done for it. Others settle it
  // first, to have its forms written before they are touched.
  Document& heir = Document::Temporary();
  if (&heir == &document_) return;
  Attempt([&heir] { heir.Settle(Purpose::Reading); });
  for (auto const& [form, held] : heir.Part<LiveContent>().forms_) {
    QorObj const stream{{form}};
    if (!IsNull(stream) && held.content->IsInUse()) PutEntry(stream, Names::Subtype, NewName({}, Names::Form));
  }
}

// Moves held content to the copy of its form in this document. A form that was not copied is
// dropped.
void LiveContent::Inherit(QorObj form, Held const& held, Import& copies) {
  QorObj const copy = copies.Find(form);
  if (IsNull(copy)) return;
  // What was read names things there that the form may have lost since.
  QorObj const names = held.content->resources;
  // If the form still has the resources that the content was read with, those of the copy serve.
  // Otherwise the older ones are brought over separately, or names in the content might mean other
  // things.
  bool const isSame = IsNull(names) || names == GetEntry(form, Names::Resources);
  held.content->MoveTo(copy, isSame ? GetEntry(copy, Names::Resources) : copies.Bring(names));
  NoteNames(Find(forms_, copy) = held, copy);
}

// Hands the contents of single forms to the temporary document while this one stays open, and
// forgets them here.
void LiveContent::Leave(std::vector<QorObj> const& forms) {
  Document& heir = Document::Temporary();
  for (QorObj const form : forms) {
    auto const found = forms_.find(form.value);
    if (found == forms_.end()) continue;
    Import copies(document_.Store(), heir.Store());
    if (found->second.content) heir.Part<LiveContent>().Inherit(form, found->second, copies);
    forms_.erase(found);
  }
}

// One reference is the map's own, so more than one means that somebody else still holds the
// content. The rest is not handed on.
DocumentPart::Bequest LiveContent::Bequeath() {
  KeepHeirsFormsApart();
  std::vector<std::pair<QorObj, Held>> contents;
  for (auto& [form, held] : forms_) {
    if (held.content && held.content->References() > 1) contents.push_back({{{form}}, std::move(held)});
  }
  // The contents are moved into the procedure, but the document is only referred to, so it has to
  // exist until the procedure has run.
  return [&document = document_, contents = std::move(contents), formsWith = formsWith_](Document& heir) {
    Import copies(document.Store(), heir.Store());
    LiveContent& live = heir.Part<LiveContent>();
    for (auto const& [form, held] : contents) live.Inherit(form, held, copies);
    for (auto const& [inner, outers] : formsWith) {
      QorObj const copy = copies.Find({{inner}});
      for (uint64_t const outer : outers) {
        // Links between forms are worth keeping only if both ends have been copied.
        if (QorObj const outerCopy = copies.Find({{outer}}); !IsNull(copy) && !IsNull(outerCopy)) {
          live.formsWith_[copy.value].insert(outerCopy.value);
        }
      }
    }
  };
}

QorObj NewForm(Document& document, std::string_view text, QorObj resources, Box const& box, Matrix const& matrix) {
  QorObj const stream = NewFlateStream(document.Store().Handle(), text);
  PutEntry(stream, Names::Type, NewName({}, Names::XObject));
  PutEntry(stream, Names::Subtype, NewName({}, Names::Form));
  PutEntry(stream, Names::BBox, NewBox({}, box));
  // The identity is what a form has without the entry, so it is not written.
  if (matrix != Matrix()) PutEntry(stream, Names::Matrix, NewMatrix(matrix));
  PutEntry(stream, Names::Resources, resources);
  return stream;
}

// The box may come out larger than asked for: letters that reach beyond their lines, and very thin
// lines, are included when they belong to the box.
QorObj NewForm(Document& document, ElementList const& content, Box const& box, Matrix const& matrix) {
  NewContent composed = ComposeContent(document, content, {}, {StartState::Inherited});
  BringLayersAndPress(composed.sources, document);
  QorObj const form = NewForm(document, composed.text, composed.resources, WithInk(content, box), matrix);
  document.Part<CarriedMarks>().Note(form, composed.text, std::move(composed.marks));
  return form;
}

// Copies the form and the forms it draws, so that changes to the copy do not reach the old ones.
// Fonts, images and other things stay shared.
QorObj CopyForm(QorObj form) {
  std::unordered_map<uint64_t, QorObj> copies;
  std::vector<QorObj> open;  // copies that draw the old forms
  auto const copy = [&](QorObj old) {
    // Each form is copied once. One drawn in several places stays a single form, and forms that
    // contain each other do not lead into an endless loop.
    auto const [place, isNew] = copies.try_emplace(old.value);
    if (!isNew) return place->second;
    QorObj const now = Copy(old, GetStore(old), Indirect::Yes);
    for (Atom const key : {Names::StructParent, Names::StructParents})
      RemoveEntry(now, key);  // they tell of the old one
    open.push_back(now);
    return place->second = now;
  };
  QorObj const result = copy(form);
  while (!open.empty()) {
    QorObj const outer = open.back();
    open.pop_back();
    QorObj const resources = GetEntry(outer, Names::Resources), things = GetEntry(resources, Names::XObject);
    if (IsNull(things)) continue;
    std::vector<std::pair<Atom, QorObj>> forms;
    // Goes by the names that the content uses, so that forms merely listed in the resources are
    // not copied.
    for (auto const& [kind, name] : NamesIn(ContentSource::OfStream(outer).text, {})) {
      Atom const key = KeyIn(things, name);
      QorObj const inner = kind == ResourceKind::XObject ? GetEntry(things, key) : QorObj();
      if (GetName(GetEntry(inner, Names::Subtype)) == Names::Form) forms.push_back({key, copy(inner)});
    }
    if (forms.empty()) continue;
    // The dictionaries may be shared with the old form, so the new entries go into copies of them.
    QorObj const ownResources = Copy(resources, GetStore(outer), Indirect::No),
                 ownThings = Copy(things, GetStore(outer), Indirect::No);
    for (auto const& [key, inner] : forms) PutEntry(ownThings, key, inner);
    PutEntry(ownResources, Names::XObject, ownThings);
    PutEntry(outer, Names::Resources, ownResources);
  }
  NoteCopiedMarks(form, result);
  return result;
}

// Makes the page's content a form that looks the same without the page: the rotation goes into the
// matrix, and without a box the visible part of the page is taken.
QorObj NewFormOfPage(Document& target, Document& source, QorObj page, std::optional<Box> box) {
  ContentSource const content = ContentSource::OfPage(source, page);
  content.NeedWhole();
  if (!box) box = VisibleBox(source, page);
  // Its lower left corner stays where it is.
  Matrix const turned = Matrix::Move(-box->left, -box->bottom) *
                        QuarterTurn(-source.Part<Pages>().Rotation(page), box->Width(), box->Height()) *
                        Matrix::Move(box->left, box->bottom);
  QorObj resources = content.resources;
  if (&target != &source) {
    Import import(source.Store(), target.Store());
    // Tells the import what the page really uses before its resources are copied, so that unused
    // ones stay behind.
    PageResources::takeOnlyUsed(source, {page}, import);
    resources = import.Copy(resources, Indirect::Yes);
    AddCopiedLayers(source, target);
    BringPressOfCopies(source, target);
  }
  std::vector<CarriedMarks::Mark> marks;
  // The numbers of marked content belong to the page. They are taken out of the text and noted
  // with the form in the target instead.
  std::string const text = WithoutNumbers(content.text, page, marks);
  QorObj const form = NewForm(target, text, resources, *box, turned);
  target.Part<CarriedMarks>().Note(form, text, std::move(marks));
  // Pages on which nothing mixes or overprints look the same without a group. As one, a form would convert all to the
  // group's colors, and some viewers draw the lines of its tables paler.
  QorObj const group = GetEntry(page, Names::Group);
  if (IsDictionary(group) && (HasTransparency(source, page, false) || HasOverprint(source, page))) {
    // The form gets its own copy of the group, within the same document, too, so that later
    // changes to one do not show in the other.
    PutEntry(form, Names::Group,
             &target == &source ? Copy(group, target.Store().Handle(), Indirect::No)
                                : Import(source.Store(), target.Store()).Copy(group, Indirect::No));
  }
  return form;
}
