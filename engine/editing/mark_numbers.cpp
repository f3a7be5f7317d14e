/*
 * Decides, while content is written, which marked content takes its number along, and finds what
 * content without one stood for. Keeps is asked first, then OriginalOf for a container that gets
 * no number; an element that MayCopy lets through whole is reported to NoteCopied. The answers
 * depend on their order, since containers and numbers already given out are remembered. The free
 * functions work on raw text and copied forms instead: they cut numbers out and leave the places
 * in CarriedMarks.
 */
#include "engine/editing/mark_numbers.h"

#include <utility>

#include "engine/base/names.h"
#include "engine/content/inline_image.h"
#include "engine/content/sink.h"
#include "engine/structure/tag_reader.h"

int32_t NumberOf(ContainerElement const& container) {
  return MarkedContent{container.tag, container.properties, container.InlineEntries(), true, {}}.Number();
}

// One pass over the tokens cuts out "/MCID" with its number and rebuilds marks with places in the
// new text. From "/P <</MCID 12>> BDC" the characters 5 up to 13 go, which leaves "/P <<>> BDC"
// with a mark at 5.
std::string WithoutNumbers(std::string_view text, QorObj page, std::vector<CarriedMarks::Mark>& marks) {
  if (text.find("/MCID") == std::string_view::npos) return std::string(text);
  std::string result;
  size_t copied = 0, removed = 0, known = 0;
  std::vector<CarriedMarks::Mark> const others = std::exchange(marks, {});
  // The marks passed in must be sorted by place, as known only moves forward. This has to run
  // before removed grows: a mark in front of a cut moves by the earlier cuts alone.
  auto const keepOthers = [&](size_t end) {
    for (; known < others.size() && others[known].place <= end; known++) {
      marks.push_back({others[known].place - removed, others[known].original});
    }
  };
  syntax::Lexer lexer(text);
  while (syntax::Token const token = lexer.Next()) {
    // Takes the lexer past the image, whose bytes could otherwise pass for tokens.
    if (token.text == "BI") ReadInlineImage(text, lexer);
    if (token.text != "/MCID") continue;
    syntax::Token const number = lexer.Next();
    if (number.kind != syntax::TokenKind::Number) continue;
    size_t const begin = token.text.data() - text.data();
    keepOthers(begin);
    result += text.substr(copied, begin - copied);
    copied = number.text.data() + number.text.size() - text.data();
    removed += copied - begin;
    marks.push_back({result.size(), {page.value, number.Integer()}});
  }
  keepOthers(text.size());
  return result += text.substr(copied);
}

namespace {

void TakeOutNumbers(QorObj form, QorObj copy) {
  constexpr size_t kMostText = size_t{1} << 24;
  // The numbers mean something only together with StructParents, so a copy that has this entry
  // itself keeps them.
  if (form == copy || !HasEntry(form, Names::StructParents) || HasEntry(copy, Names::StructParents)) return;
  CarriedMarks& carried = Document::Of(copy).Part<CarriedMarks>();
  std::optional<std::string> const old = ReadWhole(copy, kMostText);
  if (!old) return;
  std::vector<CarriedMarks::Mark> marks = carried.In(copy);
  std::string const text = WithoutNumbers(*old, form, marks);
  // A cut takes at least the name and a digit, so equal sizes mean that nothing was found.
  if (text.size() == old->size()) return;
  ReplaceWithFlate(copy, text);
  carried.Note(copy, text, std::move(marks));
}

}  // namespace

void NoteCopiedMarks(QorObj form, QorObj copy) {
  Document::Of(copy).Part<CarriedMarks>().NoteCopy(form, copy);
  Document* const source = Document::Find(form);
  if (!source || !TagRoot(*source)) return;
  TakeOutNumbers(form, copy);
  ForEachForm(GetEntry(form, Names::Resources), GetEntry(copy, Names::Resources), TakeOutNumbers);
}

void MarkNumbers::AddOriginals(ElementList const& list) const {
  for (Ref<Element> const& element : list.elements) {
    auto const* const container = dynamic_cast<ContainerElement const*>(element.Get());
    if (!container) continue;
    // Content of another owner does not count, since its numbers belong to other tags. The search
    // goes on inside it and inside copies, where originals may lie.
    if (!container->isCopy && (!container->origin.content || container->origin.Owner() == owner_)) {
      originals_->insert(NumberOf(*container));
    }
    AddOriginals(*container->content);
  }
}

// The order of the tests matters: what a caller made or gave new properties passes first, whatever
// its owner. A copy passes only when no original in the whole content has its number and no
// earlier copy got it: with the original of 4 deleted, the first copy of 4 keeps it and the second
// does not.
bool MarkNumbers::MayKeep(ContainerElement const& container) const {
  if (!container.origin.content || container.HasNewProperties()) return true;  // a caller has chosen it
  if (container.origin.Owner() != owner_ || written_.count(&container)) return false;
  if (carried_ && carried_->HaveTagsLeft({owner_.value, NumberOf(container)})) return false;
  if (!container.isCopy) return true;
  // The comma makes the empty set exist before AddOriginals fills it.
  if (!originals_) AddOriginals((originals_.emplace(), content_));
  int32_t const number = NumberOf(container);
  return !originals_->count(number) && !copies_.count(number);
}

bool MarkNumbers::Keeps(ContainerElement const& container) {
  if (!MayKeep(container)) return false;
  written_.insert(&container);
  if (container.isCopy) copies_.insert(NumberOf(container));
  return true;
}

std::optional<CarriedMarks::Original> MarkNumbers::OriginalOf(ContainerElement const& container, bool keepsNumber) {
  std::optional<CarriedMarks::Original> const original = FindOriginal(container, keepsNumber);
  // Of several copies of one original just the first is told of it, as with numbers.
  bool const isAgain = original && container.isCopy && !carriedCopies_.insert(*original).second;
  return isAgain ? std::nullopt : original;
}

std::optional<CarriedMarks::Original> MarkNumbers::FindOriginal(ContainerElement const& container, bool keepsNumber) {
  Origin const& origin = container.origin;
  if (!origin.content || container.HasNewProperties()) return {};
  QorObj const owner = origin.Owner();
  if (int32_t const number = NumberOf(container); number >= 0) {
    return keepsNumber ? std::optional<CarriedMarks::Original>() : CarriedMarks::Original(owner.value, number);
  }
  Document* const document = IsNull(owner) ? nullptr : Document::Find(owner);
  if (!document || !document->Part<CarriedMarks>().Has(owner)) return {};
  std::string_view const text = origin.content->source.text;
  // A mark without a number is known by its place in the source text, so the place of the entries
  // there is what counts.
  size_t const entries = text.find(container.inlineEntries, origin.range.begin);
  return document->Part<CarriedMarks>().Find(owner, text, entries, entries + container.inlineEntries.size());
}

bool MarkNumbers::MayCopy(Element const& element) const {
  auto const* const container = dynamic_cast<ContainerElement const*>(&element);
  if (!container) return true;
  // What is in an original is original.
  return MayKeep(*container) && !container->isCopy && !HasCarried(*container);
}

// Looks through the whole range of the container, so a mark of something inside it counts too.
bool MarkNumbers::HasCarried(ContainerElement const& container) {
  QorObj const owner = container.origin.Owner();
  Document* const document = IsNull(owner) ? nullptr : Document::Find(owner);
  return document && document->Part<CarriedMarks>().Find(owner, container.origin.content->source.text,
                                                         container.origin.range.begin, container.origin.range.end);
}

// Notes the inner containers as well, so that MayKeep refuses the number if one of them turns up
// again.
void MarkNumbers::NoteCopied(Element const& element) {
  auto const* const container = dynamic_cast<ContainerElement const*>(&element);
  if (!container) return;
  written_.insert(container);
  for (Ref<Element> const& inner : container->content->elements) NoteCopied(*inner);
}
