// Page content as callers read and change it. Fonts, color spaces and the samples of images have slots of their own.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <set>

#include "engine/api/kx_extras.h"
#include "engine/api/list_versions.h"
#include "engine/api/page_pde_content.h"
#include "engine/api/raruziv_documents.h"
#include "engine/api/raruziv_layers.h"
#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/content/graphic_state.h"
#include "engine/content/transparency.h"
#include "engine/document/pages.h"
#include "engine/editing/appearances.h"
#include "engine/editing/edited_pages.h"
#include "engine/editing/element_handles.h"
#include "engine/editing/layer_flattening.h"
#include "engine/editing/live_content.h"
#include "engine/editing/records.h"
#include "engine/fonts/made_font.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"
#include "engine/structure/copied_press.h"
#include "engine/structure/layers.h"

namespace {

// Serves the callers' table slots for page content: lists of elements, containers, forms, paths
// and clips. A slot turns its handle into a live object through helpers such as ListOf, ElementOf
// and FormOf, checks the arguments, and then reads or changes that object. What a change touches
// is marked as edited, mostly through NoteEdit. The content of pages and forms comes from the
// LiveContent part of the document they lie in, and goes back through it. Checks for circles and
// for depth run before an element or content is put into another, since much of the code walks
// nested content by calling itself. FillElementSlots hooks all of this up.
ElementList& ListOf(CoreContent handle) { return CountedOf<ElementList>(handle); }

// One class serves both forms and PostScript, so finding a FormElement behind the handle is not
// enough. The type is compared too, and a slot for one kind refuses the other with BadArgument.
FormElement& FormOf(CoreElement handle, ElementType type = ElementType::Form) {
  FormElement& form = As<FormElement>(handle);
  if (form.Type() != type) Fail(EngineError::BadArgument);
  return form;
}
// Containers and groups share ContainerElement as well. Callers of this name the one they mean, so
// a group never passes where a tag or properties are expected.
ContainerElement& ContainerOf(CoreElement handle, ElementType type) {
  ContainerElement& container = As<ContainerElement>(handle);
  if (container.Type() != type) Fail(EngineError::BadArgument);
  return container;
}

// The size has to match exactly, neither less nor more. Slots call this before they touch the
// record, so a caller built with another layout gets an error and no half-filled memory.
void NeedSize(uint32_t size, size_t right) {
  if (size != right) Fail(EngineError::BadArgument);
}

// Indexes count from 0: in a list of three, 2 gives the last entry, while 3 and -1 fail with
// BadIndex. What comes back is a reference into the list, good only until the list changes.
template <class List>
auto& At(List& list, int32_t index) {
  if (index < 0 || static_cast<size_t>(index) >= list.size()) Fail(EngineError::BadIndex);
  return list[index];
}

// A form belongs to the document that its stream lies in, and that is the one whose LiveContent
// has to be asked.
Document& DocumentOf(FormElement const& form) { return Document::Of(form.stream); }

// ---- Optional content -----------------------------------------------------------------------------------------------

// Of the containers around an element, from the outermost on. False when it does not lie in the list.
bool FindMarksAround(ElementList const& list, Element const& element, std::vector<QorObj>& marks) {
  for (Ref<Element> const& candidate : list.elements) {
    // Compares identity, not contents. It returns before anything is pushed, so the element's own
    // mark is not among the results and MarksOf has to add it.
    if (candidate.Get() == &element) return true;
    auto const* const container = dynamic_cast<ContainerElement const*>(candidate.Get());
    if (!container) continue;
    // `marks` is the path from the top down to here. A container's mark goes on before its content
    // is searched and comes off again if the element was not in there, so a failed search leaves
    // the vector as it was.
    marks.push_back(container->Membership());
    if (FindMarksAround(*container->content, element, marks)) return true;
    marks.pop_back();
  }
  return false;
}

std::vector<QorObj> MarksOf(CoreElement handle, CoreContent content) {
  std::vector<QorObj> marks;
  // The result may be ignored: if the element does not lie in the content, nothing stays in
  // `marks` and only its own mark counts. The same holds when no content is given.
  if (content) FindMarksAround(ListOf(content), ElementOf(handle), marks);
  marks.push_back(ElementOf(handle).Membership());
  return marks;
}

// A null mark takes the membership away; RemoveMembership relies on that. Elements other than
// containers and forms cannot carry one.
void SetMark(Element& element, QorObj mark) {
  if (auto* const container = dynamic_cast<ContainerElement*>(&element)) {
    // Groups are ContainerElements too, but cannot be marked.
    if (container->Type() != ElementType::Container) Fail(EngineError::BadArgument);
    return container->SetMembership(mark);
  }
  auto* const form = dynamic_cast<FormElement*>(&element);
  if (!form) Fail(EngineError::BadArgument);
  // The mark is put into the stream itself, so it holds wherever this same stream is shown and not
  // just for this element.
  PutEntry(form->stream, Names::OC, mark);
  // The mark may come from another document than the form. Null is tested first, since a null mark
  // has no document to ask for its layers.
  if (!IsNull(mark) && GetStore(mark) != GetStore(form->stream)) AddCopiedLayers(Document::Of(mark), DocumentOf(*form));
}

// ---- Paths ----------------------------------------------------------------------------------------------------------

double CoordinateIn(int32_t word) { return FromFixed(Fixed{word}); }
// The overload for doubles. NaN and infinity end here, before they can get into a path and from
// there into boxes and written content.
double CoordinateIn(double number) {
  if (!std::isfinite(number)) Fail(EngineError::BadArgument);
  return number;
}

// Words come as an operator followed by its numbers, over and over. With move, 10, 20, line, 30,
// 40 the first round leaves i at 3 and the second at 6, which ends the loop with two operators and
// four numbers.
template <class Word>
Path ParsePathData(Word const* words, size_t count) {
  Path path;
  for (size_t i = 0; i < count;) {
    Word const kind = words[i++];
    // Written as a negation so that NaN, for which both comparisons are false, is refused too. The
    // range has to be known before the cast to PathOperator.
    if (!(kind >= 0 && kind <= static_cast<Word>(PathOperator::ClosePath))) Fail(EngineError::BadArgument);
    size_t const numbers = NumbersOf(static_cast<PathOperator>(kind));
    // i is never beyond count here, so the subtraction cannot wrap. Data that ends within an
    // operator fails as a whole, and as the path is still local, no element has changed by then.
    if (numbers > count - i) Fail(EngineError::BadArgument);
    path.operators.push_back(static_cast<PathOperator>(kind));
    for (size_t j = 0; j < numbers; j++) path.numbers.push_back(CoordinateIn(words[i++]));
  }
  return path;
}

// Readers draw no line that begins nowhere. Where callers don't say it, the path begins at its first point.
void NeedStart(Path& path) {
  PathOperator const first = path.IsEmpty() ? PathOperator::MoveTo : path.operators[0];
  // A path that begins with ClosePath has no first point to take, and its numbers may be empty, so
  // it must not get as far as the next line.
  if (first == PathOperator::MoveTo || first == PathOperator::Rect || first == PathOperator::ClosePath) return;
  // Copied out first, because inserting a vector's own elements into itself is not allowed. A lone
  // line to (30, 40) becomes a move to (30, 40) and then that line; with a curve, the start is its
  // first control point.
  double const start[] = {path.numbers[0], path.numbers[1]};
  path.operators.insert(path.operators.begin(), PathOperator::MoveTo);
  path.numbers.insert(path.numbers.begin(), std::begin(start), std::end(start));
}

// Takes a path that is parsed already, so bad data has failed before the old path is replaced.
void SetPath(PathElement& element, Path path) {
  NeedStart(path);
  element.path = std::move(path);
  element.NoteEdit();
}

void AddSegment(PathElement& element, Path const& segment) {
  // Empty data fails here as well, as it parses to a path without operators.
  if (segment.operators.size() != 1) Fail(EngineError::BadArgument);
  Path& path = element.path;
  path.operators.push_back(segment.operators[0]);
  path.numbers.insert(path.numbers.end(), segment.numbers.begin(), segment.numbers.end());
  // Looks at the whole path and not at the segment, so a line added to a path that begins with a
  // move gets no second move.
  NeedStart(path);
  element.NoteEdit();
}

// Gives the bytes that the whole path needs, whatever the buffer holds, so callers can ask with a
// null buffer first and then call again. A move and a line make 6 words: 24 bytes as float, 48 as
// double.
template <class Word>
uint32_t CopyPathData(Path const& path, Word* buffer, uint32_t size) {
  std::vector<Word> words;
  double const* number = path.numbers.data();
  for (PathOperator const kind : path.operators) {
    words.push_back(static_cast<Word>(static_cast<int32_t>(kind)));
    // Nothing checks the end of the numbers here. A path must always hold exactly as many as its
    // operators call for, so code that changes one of the two vectors has to change the other.
    for (int i = 0; i < NumbersOf(kind); i++) words.push_back(static_cast<Word>(*number++));
  }
  size_t const all = words.size() * sizeof(Word);
  // The size goes back in 32 bits; a larger one would wrap and make callers reserve too little.
  if (all > UINT32_MAX) Fail(EngineError::MemoryLimit);
  // A buffer that is too small gets the beginning of the data, and the returned size tells callers
  // that there is more.
  if (buffer) std::memcpy(buffer, words.data(), std::min<size_t>(size, all));
  return static_cast<uint32_t>(all);
}

// ---- Making ---------------------------------------------------------------------------------------------------------

template <class Kind>
CoreElement GiveNew(Ref<Kind> const& element) {
  // Without a state, GetGraphicState would report none and SetGraphicState would fail, so new
  // elements start with the initial one.
  if (!element->state) element->state = std::make_shared<GraphicState const>(Interpreter::InitialState());
  return GiveOut<CoreElement>(element);
}

Ref<FormElement> FormOver(QorObj const* stream, QorObj const* resources, Matrix const& matrix) {
  Need(stream);
  if (TypeOf(*stream) != ObjectType::Stream) Fail(EngineError::BadArgument);
  auto form = MakeRef<FormElement>();
  form->stream = *stream;
  if (resources) form->resources = *resources;
  // The stream's own Matrix entry is kept apart from the matrix that the caller asks for, which
  // goes through SetMatrix on the next line.
  form->matrix = ReadMatrix(GetEntry(*stream, Names::Matrix));
  form->SetMatrix(matrix);
  return form;
}

// Callers know boxes up to 32767 only.
Box WithFarSides(Box box, Box const& whole) {
  constexpr double kFarthest = 32767;
  // A side at the limit means "as far as there is anything" and can only move outwards. With right
  // at 32767, content up to 50000 gives 50000 and content up to 200 leaves 32767; a right side of
  // 600 stays 600 in either case.
  if (box.left <= -kFarthest) box.left = std::min(box.left, whole.left);
  if (box.bottom <= -kFarthest) box.bottom = std::min(box.bottom, whole.bottom);
  if (box.right >= kFarthest) box.right = std::max(box.right, whole.right);
  if (box.top >= kFarthest) box.top = std::max(box.top, whole.top);
  return box;
}

// Makes a new form stream in `store` out of the content as it stands now. The list is only read.
// `stream` is required, while `resources` may be null.
void CreateFormObject(CoreContent content, Box const& box, Matrix const& matrix, QorDoc store, QorObj* stream,
                      QorObj* resources) {
  Need(stream);
  if (store == TemporaryStore().Handle()) ShowTemporarilyFor({});
  ElementList const& list = ListOf(content);
  *stream = NewForm(Document::Of(store), list, WithFarSides(box, list.Bounds()), matrix);
  Document::Of(store).Part<LiveContent>().NoteFormsIn(*stream, list);
  // The resources are those of the form just made, so this has to come after the stream is set.
  if (resources) *resources = GetEntry(*stream, Names::Resources);
}

// The boxes of forms grow with what callers put into them.
void UpdateBoxes(Element const& element) {
  std::vector<QorObj> forms;
  switch (element.Type()) {
    case ElementType::Container:
    case ElementType::Group:
      forms = static_cast<ContainerElement const&>(element).content->Forms();
      break;
    case ElementType::Form:
      forms = {static_cast<FormElement const&>(element).stream};
      break;
    default:
      return;
  }
  // A set, because many forms can lie in the same document and one settling does for all of them.
  std::set<Document*> documents;
  for (QorObj const form : forms) {
    if (!IsNull(form)) documents.insert(&Document::Of(form));
  }
  for (Document* const document : documents) Attempt([document] { document->Settle(Purpose::Reading); });
}

// Copies have forms of their own, so that changes in them reach nobody else.
void CopyForms(Element& element) {
  // A copy lies in no list yet, so what a clone may carry along about the place of its original is
  // cleared, at every level of a container.
  element.place = 0;
  element.isInSeveral = element.differsByPlace = false;
  if (auto* const container = dynamic_cast<ContainerElement*>(&element)) {
    for (Ref<Element> const& inner : container->content->elements) CopyForms(*inner);
  }
  auto* const form = dynamic_cast<FormElement*>(&element);
  // PostScript is a FormElement too, but its copy goes on using the same stream.
  if (!form || form->Type() != ElementType::Form || IsNull(form->stream)) return;
  // Changes in the form's content may still be waiting to be written. They have to be in the
  // stream before CopyForm takes it.
  DocumentOf(*form).Settle(Purpose::Reading);
  form->stream = CopyForm(form->stream);
  form->NoteEdit();  // else a container would be written with the old one
}

// Where it is, in the font that it has, but black and whole.
void ClearState(Element& element) {
  if (auto* const container = dynamic_cast<ContainerElement*>(&element)) {
    for (Ref<Element> const& inner : container->content->elements) ClearState(*inner);
  } else if (auto* const text = dynamic_cast<TextElement*>(&element)) {
    // The runs of a text have states of their own, so each one is cleared by itself.
    for (Ref<TextRun> const& run : text->runs) ClearState(*run);
  } else if (element.state) {
    GraphicState& state = element.ChangeState();
    GraphicState plain = Interpreter::InitialState(state.matrix);
    // Has to be taken over before the state is replaced, as the font and the other text settings
    // live in it. The matrix went into the plain state on the line above.
    plain.text = state.text;
    state = std::move(plain);
    element.callersOwn = kAllMarks;
  }
  // Reached for containers and texts as well as for their parts, so no clip is left at any level.
  element.SetClip({});
}

CoreElement Clone(CoreElement handle, CloneFlags flags) {
  Element& element = ElementOf(handle);
  // A run has its place within a text only. InsertElement refuses it for the same reason.
  if (element.Type() == ElementType::TextRun) Fail(EngineError::BadArgument);
  Ref<Element> const copy = element.Clone();
  CopyForms(*copy);
  copy->NoteEdit();
  // NoGraphicState wins over CopyClipping, since a cleared copy has no clip left.
  if (Has(flags, CloneFlags::NoGraphicState)) {
    ClearState(*copy);
  } else if (Has(flags, CloneFlags::CopyClipping) && element.GetClip()) {
    // With a clip list of its own, the copy can have its clip changed without any effect on the
    // original.
    copy->SetClip(element.GetClip()->Clone());
  } else {
    // Here both elements share one clip list, so a later change within it shows in both.
    copy->clip = element.GetClip();
  }
  return GiveOut<CoreElement>(copy);
}

// Before `inner` comes into a container in `outer`.
void CheckNesting(ElementList const& inner, ElementList const& outer) {
  if (inner.Holds(outer)) Fail(EngineError::BadArgument, "Content cannot hold itself.");
  // Searching for marks, copying forms, clearing states and adding letters all call themselves
  // once for each level, so the depth has to have a limit.
  if (inner.Levels() >= ElementList::kMostLevels) Refuse("Putting so many containers into each other");
}

// Before a form comes into the content, or into that of the outer form.
void CheckForm(QorObj form, QorObj outer, ElementList const* content) {
  // A circle can also run through forms, which no list of elements shows. So LiveContent of the
  // form's document is asked whether the form shows, at whatever depth it knows of, the outer form
  // or the content. Callers give one of the two and leave the other empty.
  if (IsNull(form) || !Document::Of(form).Part<LiveContent>().DoesShow(form, outer, content)) return;
  Fail(EngineError::BadArgument, "A form cannot hold itself.");
}

void SetContent(ContainerElement& container, CoreContent content) {
  ElementList& list = ListOf(content);
  if (container.content == &list) return;  // callers change it, then set it back
  // The present content stands for the container itself: a list that holds the container holds
  // that content too, so a circle is found this way.
  CheckNesting(list, *container.content);
  for (QorObj const form : list.Forms()) CheckForm(form, {}, container.content.Get());
  // Only now is the old content let go, after all checks, so a refusal leaves the container as it
  // was.
  container.content = &list;
  container.NoteEdit();
}

void FillPartSlots() {
  Fill(ZURIdidRead::GetElementCount,
       [](CoreContent content) { return static_cast<int32_t>(ListOf(content).elements.size()); });
  Fill(ZURIdidRead::GetElement,
       [](CoreContent content, int32_t index) { return Borrow<CoreElement>(At(ListOf(content).elements, index)); });
  Fill(ZURIdidRead::GetElementType, [](CoreElement handle) {
    // Looked up with FindCounted and not with ElementOf, so a handle that is no element gives None
    // instead of an error. Callers can use this slot to test one.
    Element const* const element = FindCounted<Element>(handle);
    return element ? element->Type() : ElementType::None;
  });
  Fill(ZURIdidRead::GetBox, [](CoreElement element, FixedRect* box) {
    Need(box);
    // Forms may have grown since their boxes were last worked out, so this comes before Bounds is
    // asked.
    UpdateBoxes(ElementOf(element));
    *box = ToFixed(ElementOf(element).Bounds());
  });
  Fill(ZURIdidRead::GetMatrix, [](CoreElement element, FixedMatrix* matrix) {
    Need(matrix);
    *matrix = ToFixed(ElementOf(element).GetMatrix());
  });
  Fill(ZURIdidRead::GetMatrixDouble, [](CoreElement element, DoubleMatrix* matrix) {
    Need(matrix);
    *matrix = ToDoubles(ElementOf(element).GetMatrix());
  });
  Fill(ZURIdidWrite::SetMatrix, [](CoreElement element, FixedMatrix const* matrix) {
    Need(matrix);
    // Fixed numbers are coarser than the doubles that the element holds, so its present matrix
    // goes along to FromFixed. The slot for doubles takes the caller's numbers as they are.
    ElementOf(element).SetMatrix(FromFixed(*matrix, ElementOf(element).GetMatrix()));
  });
  Fill(ZURIdidWrite::SetMatrixDouble, [](CoreElement element, DoubleMatrix const* matrix) {
    Need(matrix);
    ElementOf(element).SetMatrix(FromDoubles(*matrix));
  });

  Fill(ZURIdidRead::GetGraphicState, [](CoreElement handle, CoreGraphicStateRecord* record, uint32_t size) {
    Need(record);
    NeedSize(size, sizeof *record);
    Element& element = ElementOf(handle);
    // Containers made here have no state, and PostScript is reported without one although it gets
    // one when made. The record stays untouched when the answer is 0.
    if (!element.state || element.Type() == ElementType::PostScript) return Bool16{0};
    *record = RecordOf(element);
    return Bool16{1};
  });
  Fill(ZURIdidRead::GetImageGraphicState, [](CoreElement image, CoreGraphicStateRecord* record, uint32_t size) {
    Need(record);
    NeedSize(size, sizeof *record);
    *record = RecordOf(As<ImageElement>(image));
  });
  Fill(ZURIdidWrite::SetGraphicState, [](CoreElement handle, CoreGraphicStateRecord const* record, uint32_t size) {
    Need(record);
    NeedSize(size, sizeof *record);
    Element& element = ElementOf(handle);
    if (!element.state) Fail(EngineError::BadArgument);
    // Has to be asked before TakeState replaces the state that it looks at.
    bool const wasOpaque = IsOpaque(*element.state, true, true);
    element.TakeState(*record);
    // Only the step from opaque to mixing counts. A form that was mixing before and gets other
    // values is left as it is.
    bool const beginsToMix = wasOpaque && !IsOpaque(*element.state, true, true);
    if (beginsToMix && element.Type() == ElementType::Form) static_cast<FormElement&>(element).MixAsWhole();
  });
  Fill(ZURIdidRead::GetDefaultGraphicState, [](CoreGraphicStateRecord* record, uint32_t size) {
    Need(record);
    NeedSize(size, sizeof *record);
    *record = ToRecord(Interpreter::InitialState());
    // The initial state is a temporary that is gone after the line above, while the record still
    // names its color spaces. Each of the two gets a reference for the caller, so that they can be
    // given back like others.
    for (CoreColorSpace const space : {record->fill.space, record->stroke.space}) {
      Counted::AddCallersReference(space.value);
    }
  });

  Fill(ZURIdidWrite::CreateContent, [] { return GiveOut<CoreContent>(MakeRef<ElementList>()); });
  Fill(ZURIdidWrite::InsertElement, [](CoreContent content, int32_t after, CoreElement handle) {
    ElementList& list = ListOf(content);
    Element& element = ElementOf(handle);
    auto const* const container = dynamic_cast<ContainerElement const*>(&element);
    if (element.Type() == ElementType::TextRun) Fail(EngineError::BadArgument, "A run lies in a text.");
    // This and the checks below come before the first change, so an element that is refused leaves
    // the list as it was.
    if (container) CheckNesting(*container->content, list);
    if (element.Type() == ElementType::Form) CheckForm(static_cast<FormElement&>(element).stream, {}, &list);
    // Forms can lie deep within a container, and any one of them could show the list that the
    // container is about to join.
    for (QorObj const form : container ? container->content->Forms() : std::vector<QorObj>())
      CheckForm(form, {}, &list);
    size_t const index = IndexAfter(list.elements, after);
    list.NoteEdit();
    element.BringResources(list.resources);
    list.elements.insert(list.elements.begin() + index, &element);
    LiveContent::NotePlace(element, list);
  });
  Fill(ZURIdidWrite::RemoveElement, [](CoreContent content, int32_t index) {
    ElementList& list = ListOf(content);
    // Held by a reference and not just looked at: the list may have been its last owner, and its
    // place is still to be changed below.
    Ref<Element> const element = At(list.elements, index);
    list.NoteEdit();
    RemoveRange(list.elements, index, 1);
    // An element may stand in the same list more than once. Its place is forgotten only when this
    // was the last time and it lies in no other list.
    bool const isGone = std::find(list.elements.begin(), list.elements.end(), element) == list.elements.end();
    if (isGone && !element->isInSeveral) element->place = 0;
  });
  Fill(ZURIdidWrite::CloneElement, &Clone);

  Fill(ZURIdidRead::GetDefaultColorSpace,
       [](CoreContent content, Atom name) { return Borrow<CoreColorSpace>(ListOf(content).DefaultSpace(name)); });
  Fill(ZURIdidWrite::SetDefaultColorSpace, [](CoreContent content, Atom name, CoreColorSpace space) {
    // An empty handle is no error here. It is passed on as an empty reference, without asking
    // CountedOf for a space that is not there.
    ListOf(content).SetDefaultSpace(name, space ? Ref<ColorSpace>(&CountedOf<ColorSpace>(space)) : Ref<ColorSpace>());
  });
}

// ---- Containers, forms, paths, clips --------------------------------------------------------------------------------

void FillContainerSlots() {
  Fill(ZURIdidWrite::CreateContainer, [](Atom tag, QorObj const* properties, Bool16) {
    auto container = MakeRef<ContainerElement>(ElementType::Container);
    container->tag = tag;
    if (properties) container->properties = *properties;
    // Does not go through GiveNew, so a container gets no graphic state; its elements have their
    // own.
    return GiveOut<CoreElement>(container);
  });
  Fill(ZURIdidWrite::CreateGroup, [] { return GiveOut<CoreElement>(MakeRef<ContainerElement>(ElementType::Group)); });
  Fill(ZURIdidRead::GetContainerContent,
       [](CoreElement handle) { return Borrow<CoreContent>(ContainerOf(handle, ElementType::Container).content); });
  Fill(ZURIdidRead::GetGroupContent,
       [](CoreElement handle) { return Borrow<CoreContent>(ContainerOf(handle, ElementType::Group).content); });
  Fill(ZURIdidWrite::SetContainerContent, [](CoreElement handle, CoreContent content) {
    SetContent(ContainerOf(handle, ElementType::Container), content);
  });
  Fill(ZURIdidWrite::SetGroupContent,
       [](CoreElement handle, CoreContent content) { SetContent(ContainerOf(handle, ElementType::Group), content); });
  Fill(ZURIdidRead::GetTag, [](CoreElement handle) { return ContainerOf(handle, ElementType::Container).tag; });
  Fill(ZURIdidWrite::SetTag,
       [](CoreElement handle, Atom tag) { ContainerOf(handle, ElementType::Container).SetTag(tag); });
  Fill(ZURIdidRead::GetProperties, [](CoreElement handle, QorObj* dictionary, Bool16* isInline) {
    Need(dictionary);
    ContainerElement& container = ContainerOf(handle, ElementType::Container);
    *dictionary = container.Properties();
    if (isInline) *isInline = !container.InlineEntries().empty();
  });

  Fill(ZURIdidRead::GetMembership, [](CoreElement handle) {
    QorObj const mark = ElementOf(handle).Membership();
    return IsNull(mark) ? CoreOCMD() : CoreOCMD{{mark.value}};
  });
  Fill(ZURIdidWrite::SetMembership, [](CoreElement handle, CoreOCMD membership) {
    QorObj const mark{{membership.value}};
    // Null is no dictionary, so a membership cannot be removed by setting an empty one.
    // RemoveMembership is there for that.
    if (!IsDictionary(mark)) Fail(EngineError::BadArgument);
    SetMark(ElementOf(handle), mark);
  });
  Fill(ZURIdidWrite::RemoveMembership, [](CoreElement handle) { SetMark(ElementOf(handle), {}); });
  Fill(ZURIdidRead::IsVisible, [](CoreElement handle, CoreContent content, CoreOCContext context) {
    std::vector<QorObj> const marks = MarksOf(handle, content);
    // Every mark has to be shown: one hidden container hides all that lies in it, whatever the
    // element's own mark says.
    return Bool16(std::all_of(marks.begin(), marks.end(), [&](QorObj mark) { return IsShown(mark, context); }));
  });
  Fill(ZURIdidRead::MakeVisible, [](CoreElement handle, CoreContent content, CoreOCContext context) {
    return Bool16(MakeShown(MarksOf(handle, content), context));
  });
  Fill(ZURIdidWrite::FlattenOptionalContent, [](CoreContent content, CoreOCContext context) {
    FlattenLayers(ListOf(content), context);
    return Bool16{1};
  });
}

void FillFormSlots() {
  Fill(ZURIdidWrite::CreateForm, [](QorObj const* stream, QorObj const* resources, FixedMatrix const* matrix) {
    Ref<FormElement> const form = FormOver(stream, resources, matrix ? FromFixed(*matrix) : Matrix());
    form->isInPageSpace = true;
    return GiveNew(form);
  });
  Fill(ZURIdidWrite::CreateFormDouble, [](QorObj const* stream, QorObj const* resources, DoubleMatrix const* matrix) {
    return GiveNew(FormOver(stream, resources, matrix ? FromDoubles(*matrix) : Matrix()));
  });
  Fill(ZURIdidWrite::CreateFormObject,
       [](CoreContent content, uint32_t, CoreContentRecord const* info, uint32_t size, QorDoc store,
          CoreFilterListRecord const*, QorObj* stream, QorObj* resources) {
         Need(info);
         NeedSize(size, sizeof *info);
         CreateFormObject(content, FromFixed(info->box), FromFixed(info->matrix), store, stream, resources);
       });
  Fill(ZURIdidWrite::CreateFormObjectDouble,
       [](CoreContent content, uint32_t, CoreContentDoubleRecord const* info, uint32_t size, QorDoc store,
          CoreFilterListRecord const*, QorObj* stream, QorObj* resources) {
         Need(info);
         NeedSize(size, sizeof *info);
         // Only the matrix comes in doubles. The box is fixed in both records, so its far sides
         // are stretched in the same way for both slots.
         CreateFormObject(content, FromFixed(info->box), FromDoubles(info->matrix), store, stream, resources);
       });
  Fill(ZURIdidWrite::GetFormContent, [](CoreElement handle) {
    FormElement const& form = FormOf(handle);
    return GiveOut<CoreContent>(DocumentOf(form).Part<LiveContent>().OfForm(form));
  });
  Fill(ZURIdidWrite::SetFormContent, [](CoreElement handle, CoreContent content) {
    FormElement const& form = FormOf(handle);
    // The content is about to belong to the form, so each form in it is tested against the form's
    // stream and not against a list. All of them are tested before SetForm changes anything.
    for (QorObj const inner : ListOf(content).Forms()) CheckForm(inner, form.stream, nullptr);
    DocumentOf(form).Part<LiveContent>().SetForm(form.stream, &ListOf(content));
  });
  Fill(ZURIdidWrite::CloneForm, [](CoreElement handle) {
    Ref<Element> const copy = FormOf(handle).Clone();
    CopyForms(*copy);
    copy->NoteEdit();
    return GiveOut<CoreElement>(copy);
  });
  Fill(ZURIdidRead::GetFormObject, [](CoreElement handle, QorObj* stream) {
    Need(stream);
    FormElement const& form = FormOf(handle);
    // Callers read the stream directly from here on, so waiting changes have to be in it first.
    DocumentOf(form).Settle(Purpose::Reading);
    *stream = form.stream;
  });
  Fill(ZURIdidWrite::InsertPage, [](CoreContent content, int32_t after, QorDoc store, CorePage handle,
                                    FixedMatrix const* matrix, Atom const* names, uint32_t, FixedRect const* box) {
    ElementList& list = ListOf(content);
    size_t const index = IndexAfter(list.elements, after);
    list.NoteEdit();
    Page const& page = Page::Of(handle);
    // Where the content lies, as far as it is known: what changes later in the page's document must not change here.
    Document* const home = list.source ? Document::Find(CoreDoc{{list.source->store.value}}) : nullptr;
    // The caller's document is used only when the content has no known home, or when that home is
    // no longer found.
    Document& target = home ? *home : Document::Of(store);
    auto form = MakeRef<FormElement>();
    form->stream =
        NewFormOfPage(target, page.document, page.object, box ? std::optional<Box>(FromFixed(*box)) : std::nullopt);
    BringPress(page.document, target);  // several pages on a sheet
    // An empty sheet mixes colors as its first page does.
    QorObj const sheet = list.source && list.elements.empty() ? list.source->source.owner : QorObj(),
                 space = GetEntry(GetEntry(form->stream, Names::Group), Names::CS);
    // The owner must be a page, since content can also belong to a form. A group that is there
    // already is not replaced, and without a space in the form's group there is nothing to take
    // over.
    if (GetName(GetEntry(sheet, Names::Type)) == Names::Page && !HasEntry(sheet, Names::Group) && !IsNull(space)) {
      QorObj const group = NewFromText("<</S/Transparency>>");
      PutEntry(group, Names::CS, space);
      PutEntry(sheet, Names::Group, group);
    }
    // The names end with Atom::None, so there is no need for their count. A null pointer means
    // that no further entries are wanted.
    for (; names && *names != Atom::None; names++) {
      QorObj const entry = GetEntry(page.object, *names);
      // What the new form has already goes before the entry of the page, so callers cannot
      // overwrite it by naming it.
      if (!IsNull(entry) && !HasEntry(form->stream, *names)) {
        PutEntry(form->stream, *names, Copy(entry, target.Store().Handle(), Indirect::No));
      }
    }
    form->matrix = ReadMatrix(GetEntry(form->stream, Names::Matrix));
    // The caller's matrix goes into the state, while form->matrix holds what the stream itself
    // says. The two must not be mixed up.
    form->state =
        std::make_shared<GraphicState const>(Interpreter::InitialState(matrix ? FromFixed(*matrix) : Matrix()));
    list.elements.insert(list.elements.begin() + index, Ref<Element>(form));
  });

  Fill(ZURIdidWrite::CreatePostScript, [](QorObj const* stream) {
    Need(stream);
    if (TypeOf(*stream) != ObjectType::Stream) Fail(EngineError::BadArgument);
    auto element = MakeRef<FormElement>(ElementType::PostScript);
    element->stream = *stream;
    return GiveNew(element);
  });
  Fill(KXExtras::UpdateForm, [](CoreElement handle) {
    FormElement const& form = FormOf(handle);
    // The new box is worked out first, so that settling finds it and the stream is up to date when
    // this returns.
    DocumentOf(form).Part<LiveContent>().UpdateBox(form.stream);
    DocumentOf(form).Settle(Purpose::Reading);
  });
  Fill(KXExtras::GetPostScriptStream, [](CoreElement handle, QorObj* stream) {
    Need(stream);
    *stream = FormOf(handle, ElementType::PostScript).stream;
  });
  Fill(ZURIdidRead::GetShadingObject, [](CoreElement handle, QorObj* shading) {
    Need(shading);
    *shading = As<ShadingElement>(handle).shading;
  });
}

void FillPathSlots() {
  Fill(ZURIdidWrite::CreatePath, [] { return GiveNew(MakeRef<PathElement>()); });
  Fill(ZURIdidRead::GetPaintOp, [](CoreElement handle) { return As<PathElement>(handle).paint; });
  Fill(ZURIdidWrite::SetPaintOp, [](CoreElement handle, PaintOp paint) {
    PathElement& path = As<PathElement>(handle);
    path.paint = paint;
    path.NoteEdit();
  });
  Fill(ZURIdidRead::GetPathData, [](CoreElement handle, float* buffer, uint32_t size) {
    return CopyPathData(As<PathElement>(handle).path, buffer, size);
  });
  Fill(ZURIdidRead::GetPathNumbers, [](CoreElement handle, double* buffer, uint32_t size) {
    return CopyPathData(As<PathElement>(handle).path, buffer, size);
  });
  Fill(ZURIdidRead::GetPathVersion, [](CoreElement handle) {
    PathElement const& path = As<PathElement>(handle);
    // One more than the later of the two numbers, so a path that was never touched has version 1
    // and not 0. With a last edit of 4 and a making of 7 it is 8.
    return 1 + std::max(path.lastEdit, path.madeAnew);
  });
  Fill(ZURIdidWrite::SetPathData, [](CoreElement handle, int32_t const* words, uint32_t size) {
    PathElement& path = As<PathElement>(handle);
    // The size is in bytes and must be whole words: 24 bytes are 6 words. A null pointer is fine
    // only with size 0, which makes the path empty.
    if (size % sizeof *words || (size && !words)) Fail(EngineError::BadArgument);
    SetPath(path, ParsePathData(words, size / sizeof *words));
  });
  Fill(ZURIdidWrite::AddSegment,
       [](CoreElement handle, PathOperator kind, Fixed a, Fixed b, Fixed c, Fixed d, Fixed e, Fixed f) {
         PathElement& path = As<PathElement>(handle);
         int32_t const words[] = {static_cast<int32_t>(kind), a.raw, b.raw, c.raw, d.raw, e.raw, f.raw};
         // Tested here already, because NumbersOf is asked about the kind before ParsePathData
         // gets to check it.
         if (words[0] < 0 || kind > PathOperator::ClosePath) Fail(EngineError::BadArgument);
         // Only as many words are passed as the kind needs. For a ClosePath that is the first
         // alone, and the six coordinates are ignored.
         AddSegment(path, ParsePathData(words, 1 + NumbersOf(kind)));
       });
  Fill(ZURIdidWrite::SetPathNumbers, [](CoreElement handle, double const* numbers, uint32_t count) {
    PathElement& path = As<PathElement>(handle);
    // The count is in numbers here, not in bytes as in SetPathData. None at all empties the path,
    // so the pointer matters only when there are some.
    if (count) Need(numbers);
    SetPath(path, ParsePathData(numbers, count));
  });
  Fill(ZURIdidWrite::AddPathNumbers, [](CoreElement handle, double const* numbers, uint32_t count) {
    PathElement& path = As<PathElement>(handle);
    Need(numbers);
    AddSegment(path, ParsePathData(numbers, count));
  });
}

void FillClipSlots() {
  Fill(ZURIdidRead::GetClip, [](CoreElement handle) { return Borrow<CoreClip>(ElementOf(handle).GetClip()); });
  Fill(ZURIdidWrite::SetClip, [](CoreElement handle, CoreClip clip) {
    Ref<ClipList> const list = clip ? &CountedOf<ClipList>(clip) : nullptr;
    Element& element = ElementOf(handle);
    auto const isItself = [&](Ref<Element> const& part) { return part.Get() == &element; };
    // An element that is part of its own clip would hold itself alive through it.
    // InsertClipElement guards against the same circle from the other side.
    if (list && std::any_of(list->elements.begin(), list->elements.end(), isItself)) Fail(EngineError::BadArgument);
    element.SetClip(list);
  });
  Fill(ZURIdidWrite::CreateClip, [] { return GiveOut<CoreClip>(MakeRef<ClipList>()); });
  Fill(ZURIdidWrite::CloneClip, [](CoreClip clip) { return GiveOut<CoreClip>(CountedOf<ClipList>(clip).Clone()); });
  Fill(ZURIdidRead::GetClipElementCount,
       [](CoreClip clip) { return static_cast<int32_t>(CountedOf<ClipList>(clip).elements.size()); });
  Fill(ZURIdidRead::GetClipElement, [](CoreClip clip, int32_t index) {
    auto const& elements = CountedOf<ClipList>(clip).elements;
    bool const isThere = index >= 0 && static_cast<size_t>(index) < elements.size();
    // Unlike GetElement, an index outside the list gives an empty handle and no error, so callers
    // can go on until nothing comes back.
    return isThere ? Borrow<CoreElement>(elements[index]) : CoreElement();
  });
  Fill(ZURIdidWrite::InsertClipElement, [](CoreClip clip, int32_t after, CoreElement handle) {
    ClipList& list = CountedOf<ClipList>(clip);
    Element& element = ElementOf(handle);
    if (element.Type() != ElementType::Path && element.Type() != ElementType::Text) {
      Fail(EngineError::BadArgument, "Clips are made of paths and texts.");
    }
    if (element.clip == &list) Fail(EngineError::BadArgument);  // it would clip itself: a circle never goes away
    element.ComeBack();
    list.elements.insert(list.elements.begin() + IndexAfter(list.elements, after), &element);
    // The list has an edit number of its own. Several elements can share one clip, and none of
    // them is told of the change here.
    list.lastEdit = NewEdit();
  });
  Fill(ZURIdidWrite::RemoveClipElements, [](CoreClip clip, int32_t index, int32_t count) {
    ClipList& list = CountedOf<ClipList>(clip);
    RemoveRange(list.elements, index, count);
    list.lastEdit = NewEdit();
  });
}

// Letters may reach beyond their lines.
void AddLetters(ElementList const& content, Box& box, GlyphBoxes& glyphs) {
  // Only makes the box larger. It goes into containers and adds the ink of each run; forms are not
  // entered. One GlyphBoxes serves the whole walk, so it is passed down and not made anew.
  for (Ref<Element> const& element : content.elements) {
    if (auto const* const container = dynamic_cast<ContainerElement const*>(element.Get())) {
      AddLetters(*container->content, box, glyphs);
    } else if (auto const* const text = dynamic_cast<TextElement const*>(element.Get())) {
      for (Ref<TextRun> const& run : text->runs) box.Add(run->Ink(glyphs));
    }
  }
}

}  // namespace

void FillElementSlots() {
  Document::GiveEach<EditedPages>();
  FillPartSlots();
  FillContainerSlots();
  FillFormSlots();
  FillPathSlots();
  FillClipSlots();

  Fill(PagePDEContent::AcquireContent, [](CorePage handle, uint32_t) {
    Page const& page = Page::Of(handle);
    return GiveOut<CoreContent>(page.document.Part<LiveContent>().OfPage(page.object));
  });
  Fill(PagePDEContent::ReleaseContent, [](CorePage handle, CoreContent content) {
    // Uses Find and not Of, since the page may be gone by the time callers let go of its content.
    // The handle of the content is enough then.
    Page const* const page = Page::Find(handle);
    // Callers may leave out the content. It is then the list that LiveContent has for the page,
    // the same source that AcquireContent takes it from.
    if (page && !content) content = Borrow<CoreContent>(page->document.Part<LiveContent>().OfPage(page->object));
    Counted::GiveBackCallersReference(content.value);
  });
  Fill(PagePDEContent::WriteContent, [](CorePage handle, uint32_t) {
    Page const& page = Page::Of(handle);
    // No content is passed in, so what gets written is the list that LiveContent keeps for this
    // page.
    page.document.Part<LiveContent>().WritePage(page.object);
  });
  Fill(RARuziv::FlattenPageContent, [](CorePage handle, CoreOCContext context) {
    Page const& page = Page::Of(handle);
    FlattenLayers(page.document, {page.object}, context);
    return Bool16{1};
  });
  Fill(RARuziv::FlattenDocumentContent, [](CoreDoc doc, CoreOCContext context) {
    Document& document = Document::Of(doc);
    Pages& pages = document.Part<Pages>();
    std::vector<QorObj> all;
    // All pages are gathered first and flattened in one call, so they are treated together and not
    // page by page.
    for (int32_t i = 0; i < pages.Count(); i++) all.push_back(pages.At(i));
    FlattenLayers(document, all, context);
    // Comes last, because flattening still has to find out which layers are shown.
    RemoveEntry(document.Store().Catalog(), Names::OCProperties);
    return Bool16{1};
  });
  Fill(RARuziv::HasTransparency, [](CorePage handle, TransparencyScope scope) {
    Page const& page = Page::Of(handle);
    bool const withAnnotations = scope == TransparencyScope::WithAnnotations;
    return Bool16(withAnnotations ? ShowsTransparency(page.document, page.object)
                                  : HasTransparency(page.document, page.object, false));
  });
  Fill(RARuziv::GetPageBounds, [](CorePage handle, FixedRect* bounds) {
    Need(bounds);
    Page const& page = Page::Of(handle);
    Ref<ElementList> const content = page.document.Part<LiveContent>().OfPage(page.object);
    // As in GetBox, the forms' boxes have to be brought up to date before Bounds reads them.
    for (Ref<Element> const& element : content->elements) UpdateBoxes(*element);
    Box box = content->Bounds();
    GlyphBoxes glyphs;
    // Done after Bounds, as it widens that box by letters that stick out of their lines.
    AddLetters(*content, box, glyphs);
    *bounds = box.IsEmpty() ? FixedRect() : ToFixed(box);
  });
}
