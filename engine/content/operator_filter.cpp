/*
 * Rewrites content while the interpreter runs over it, and holds the outcome back until Apply.
 * Each content under way has a Level on a stack, and the interpreter's calls record edits in the
 * topmost one. When a stream ends, Finish splices its edits into the text and makes a new stream
 * if anything changed; for a form, the new name then becomes an edit in the level below. done_
 * keeps what each object has become, so that equal uses share one result. New entries of pages and
 * annotations wait in changes_ until Apply, which comes after Rewrite.
 */
#include "engine/content/operator_filter.h"

#include "engine/base/names.h"
#include "engine/content/live_content.h"
#include "engine/document/pages.h"
#include "engine/objects/object.h"
#include "engine/syntax/characters.h"

namespace {

constexpr size_t kMostLevels = 100;  // of patterns, masks and glyphs within each other

QorObj ResourcesIn(QorObj stream, QorObj around) {
  QorObj const own = GetEntry(stream, Names::Resources);
  return IsNull(own) ? around : own;
}

}  // namespace

struct OperatorFilter::Work {
  Undo undo;
};

OperatorFilter::OperatorFilter(Document& document, CoreOCContext layers)
    : document_(document), interpreter_(document, *this) {
  interpreter_.layers = layers;
}

OperatorFilter::~OperatorFilter() = default;

// ---- Pages ----------------------------------------------------------------------------------------------------------

void OperatorFilter::Rewrite(std::vector<QorObj> const& pages) {
  for (QorObj const page : pages) document_.Part<LiveContent>().WritePage(page);
  document_.WritePendingChanges();
  // Begins after the callers' own edits were written, so that going without Apply does not take
  // those back. Several calls of Rewrite before one Apply share the same undo.
  if (!work_) work_ = std::make_unique<Work>(Work{{document_.Store()}});
  for (QorObj const page : pages) RewritePage(page);
}

void OperatorFilter::RewritePage(QorObj page) {
  ContentSource const source = ContentSource::OfPage(document_, page);
  levels_.push_back({std::make_shared<ResourceNames>(ResourceNames{source.resources, nullptr})});
  Run(source, ContentKind::Page, Interpreter::InitialState());
  Level const level = std::move(levels_.back());
  levels_.pop_back();
  std::string const text = Edited(source.text, level.edits);
  // Where DropsUnused says so, this acts on a page without edits, too, and can alone give it a new
  // dictionary.
  DropUnused(*level.names, text);
  if (!level.edits.empty()) PutLater(page, Names::Contents, NewFlateStream(document_.Store().Handle(), text));
  if (level.names->changed) {
    PutLater(page, Names::Resources, level.names->changed->Dictionary());
  } else if (DropsUnused()) {
    PutLater(page, Names::Resources, source.resources);  // so that it inherits none
  }
  pages_.push_back(page);

  QorObj const annotations = GetEntry(page, Names::Annots);
  for (int32_t i = 0; i < CountItems(annotations); i++) TakeAnnotation(GetItem(annotations, i));
}

void OperatorFilter::TakeAnnotation(QorObj annotation) {
  QorObj const old = GetEntry(annotation, Names::AP);
  if (!IsDictionary(old)) return;
  QorObj appearance;  // a copy, once something in it changes
  EnumerateEntries(old, [&](QorObj key, QorObj value) {
    auto const put = [&](Atom state, QorObj form) {
      QorObj const changed = RewriteStream(form, {});
      if (changed == form) return;
      if (IsNull(appearance)) appearance = Copy(old, document_.Store().Handle(), Indirect::Yes);
      if (state == Atom::None) return PutEntry(appearance, GetName(key), changed);
      // Here the entry is still the original's dictionary of states, so a copy takes its place
      // before anything is put into it. For a second changed state the entry is that copy already.
      if (GetEntry(appearance, GetName(key)) == value) {
        PutEntry(appearance, GetName(key), Copy(value, document_.Store().Handle(), Indirect::No));
      }
      PutEntry(GetEntry(appearance, GetName(key)), state, changed);
    };
    if (TypeOf(value) == ObjectType::Stream) put(Atom::None, value);
    if (!IsDictionary(value)) return true;
    return EnumerateEntries(value, [&](QorObj state, QorObj form) {
      if (TypeOf(form) == ObjectType::Stream) put(GetName(state), form);
      return true;
    });
  });
  if (!IsNull(appearance)) PutLater(annotation, Names::AP, appearance);
}

// The order matters: isDone is set only after all entries are put, the pages are read again once
// they have their new entries, and the undo goes last, when isDone tells it to take nothing back.
void OperatorFilter::Apply() {
  for (Change const& change : changes_) PutEntry(change.owner, change.key, change.value);
  if (work_) work_->undo.isDone = true;
  for (QorObj const page : pages_) document_.Part<LiveContent>().ReadPageAgain(page);
  work_ = {};
  changes_.clear();
  pages_.clear();
}

// ---- From start to end ----------------------------------------------------------------------------------------------

void OperatorFilter::Run(ContentSource const& source, ContentKind kind, GraphicState const& state) {
  BeginContent(kind, state);
  interpreter_.Run(source, state);
  EndContent();
  // Content that was interpreted only in part would have edits only in part, so nothing is made of
  // it.
  if (!interpreter_.IsComplete()) Refuse("Rewriting so much content");
}

// Expects the edits in the order of their ranges. In `q /Im1 Do Q`, an edit of 2 to 9 with `/X2
// Do` adds `q `, then the new text, sets place to 9 and ends with ` Q`.
std::string OperatorFilter::Edited(std::string_view text, std::vector<Edit> const& edits) {
  std::string result;
  size_t place = 0;
  auto const add = [&result](std::string_view piece) {
    if (piece.empty()) return;
    // A blank goes in only where two pieces would run together into one token, as Q and q would.
    if (!result.empty() && !syntax::EndsToken(result.back()) && !syntax::EndsToken(piece[0])) result += ' ';
    result += piece;
  };
  for (Edit const& edit : edits) {
    if (edit.range.begin > place) add(text.substr(place, edit.range.begin - place));
    add(edit.text);
    place = edit.range.end;
  }
  add(text.substr(std::min(place, text.size())));
  return result;
}

bool OperatorFilter::DropUnused(ResourceNames& names, std::string_view text) {
  if (!DropsUnused()) return false;
  // A new dictionary is made only if something in the old one would go; otherwise the content
  // keeps its resources. `text` has to hold the edited text of all that shares them.
  if (!names.changed) {
    if (!HasUnusedResources(names.old, text)) return false;
    names.changed = std::make_unique<NewResources>(document_, names.old);
  }
  names.changed->ForgetUnused(text);
  return true;
}

// Ends the content of a stream, and answers what it has become.
QorObj OperatorFilter::Finish(QorObj stream, bool ownsResources) {
  Level const level = std::move(levels_.back());
  levels_.pop_back();
  std::string text;
  if (!level.edits.empty() || (ownsResources && DropsUnused())) {
    text = Edited(ContentSource::OfStream(stream).text, level.edits);
  }
  if (ownsResources) DropUnused(*level.names, text);
  bool const hasNewNames = ownsResources && level.names->changed;
  // Callers compare the answer with the stream to see whether anything changed, so the same object
  // has to come back here.
  if (level.edits.empty() && level.droppedEntries.empty() && !hasNewNames) return stream;
  QorObj const changed = Copy(stream, document_.Store().Handle(), Indirect::Yes);
  if (!level.edits.empty()) ReplaceWithFlate(changed, text);
  if (hasNewNames) PutEntry(changed, Names::Resources, level.names->changed->Dictionary());
  for (Atom const key : level.droppedEntries) RemoveEntry(changed, key);
  return changed;
}

// ---- Edits ----------------------------------------------------------------------------------------------------------

void OperatorFilter::Replace(Range range, std::string text) {
  std::vector<Edit>& edits = levels_.back().edits;
  // Walks back over edits that begin in the range or behind it. With 10 to 20 and 25 to 30
  // recorded, replacing 10 to 40 erases both; an empty range at 10 erases nothing and goes in
  // front of them. Of two additions at one place, the later call thus comes first. The erase runs
  // to the end of the list, so no edit behind the range may have been recorded yet.
  auto place = edits.end();
  while (place != edits.begin() && (place - 1)->range.begin >= range.begin) --place;
  if (range.end > range.begin) place = edits.erase(place, edits.end());
  edits.insert(place, {range, std::move(text)});
}

std::string OperatorFilter::NameOf(ResourceKind kind, QorObj object) {
  ResourceNames& names = *levels_.back().names;
  if (!names.changed) names.changed = std::make_unique<NewResources>(document_, names.old);
  return names.changed->NameOf(kind, object);
}

void OperatorFilter::DropEntry(Atom key) { levels_.back().droppedEntries.push_back(key); }

// ---- Forms ----------------------------------------------------------------------------------------------------------

OperatorFilter::Use OperatorFilter::KeyOf(QorObj stream, GraphicState const& state, QorObj resourcesAround) {
  // A stream with its own resources has one result for equal answers of UseOf, wherever it is
  // drawn. Without them, the handle of those around joins the key, as the same name may mean
  // something else on another page.
  std::string use = UseOf(state);
  // One without resources means what is around it.
  if (!HasEntry(stream, Names::Resources)) use += ' ' + std::to_string(resourcesAround.value);
  return {stream.value, use};
}

bool OperatorFilter::BeginForm(PlacedForm const& form) {
  if (form.isPostScript) return false;
  QorObj const around = levels_.back().names->old;
  // Three cases: a form not seen before is read in a level of its own, one that RewriteStream has
  // under way is dropped, and a finished one is drawn under its new name if it changed.
  auto const found = done_.find(KeyOf(form.stream, form.state, around));
  if (found == done_.end()) {
    levels_.push_back({std::make_shared<ResourceNames>(ResourceNames{ResourcesIn(form.stream, around), nullptr})});
    BeginContent(ContentKind::Form, form.state);
    return true;
  }
  if (!found->second) {
    SkipForm(form);  // it is being rewritten
  } else if (found->second != form.stream) {
    Replace(form.range, NameOf(ResourceKind::XObject, found->second) + " Do");
  }
  return false;
}

void OperatorFilter::EndForm(PlacedForm const& form) {
  EndContent();
  // Takes the form's level off the stack, so that levels_.back() is the content around it again.
  // Only then does the key match that of BeginForm, and the new operator land in the right text.
  QorObj const changed = Finish(form.stream, true);
  done_[KeyOf(form.stream, form.state, levels_.back().names->old)] = changed;
  if (changed != form.stream) Replace(form.range, NameOf(ResourceKind::XObject, changed) + " Do");
}

void OperatorFilter::SkipForm(PlacedForm const& form) { Drop(form.range); }

// ---- Other resources ------------------------------------------------------------------------------------------------

void OperatorFilter::TakeOperator(Operator const& op) {
  if (std::optional<std::string> text = WithNewResource(op)) Replace(op.range, std::move(*text));
}

std::string OperatorFilter::Spell(Operator const& op) {
  std::string text;
  for (syntax::Token const& operand : op.operands) text.append(operand.text) += ' ';
  return text.append(op.name);
}

std::optional<std::string> OperatorFilter::WithNewResource(Operator const& op) {
  static constexpr struct {
    char const* name;
    ResourceKind kind;
  } kUsers[] = {{"Tf", ResourceKind::Font},     {"gs", ResourceKind::ExtGState}, {"scn", ResourceKind::Pattern},
                {"SCN", ResourceKind::Pattern}, {"sc", ResourceKind::Pattern},   {"SC", ResourceKind::Pattern}};
  for (auto const& user : kUsers) {
    if (op.name != user.name) continue;
    syntax::Token const* name = nullptr;
    for (syntax::Token const& operand : op.operands) {
      // The last name counts, as in `0.5 /P1 scn`. With numbers alone there is none, and the
      // operator stays.
      if (operand.kind == syntax::TokenKind::Name) name = &operand;
    }
    QorObj const old = name ? op.resources.Find(user.kind, name->text) : QorObj();
    if (IsNull(old)) return {};
    QorObj const changed = RewriteResource(user.kind, old, levels_.back().names->old);
    if (changed == old) return {};
    std::string text;
    for (syntax::Token const& operand : op.operands) {
      text += &operand == name ? NameOf(user.kind, changed) : std::string(operand.text);
      text += ' ';
    }
    return text + user.name;
  }
  return {};
}

QorObj OperatorFilter::RewriteResource(ResourceKind kind, QorObj object, QorObj resourcesAround) {
  if (kind == ResourceKind::Pattern) {
    return TypeOf(object) == ObjectType::Stream ? RewriteStream(object, resourcesAround) : object;
  }
  auto const [place, isNew] = done_.try_emplace({object.value, {}});
  if (!isNew) return IsNull(place->second) ? object : place->second;
  // The object stands for itself while it is being worked on, so a font that its own glyphs use
  // again is answered with the old one there instead of starting over.
  place->second = object;
  QorObj const changed =
      kind == ResourceKind::Font ? RewriteFont(object, resourcesAround) : RewriteState(object, resourcesAround);
  return done_[{object.value, {}}] = changed;
}

QorObj OperatorFilter::RewriteStream(QorObj stream, QorObj resourcesAround, GraphicState const& state) {
  Use const use = KeyOf(stream, state, resourcesAround);
  auto const [place, isNew] = done_.try_emplace(use);
  // try_emplace has entered a null object, which stays until the result is known. Meeting it again
  // means that the stream is used within itself, so neither use could be finished first.
  if (!isNew && !place->second) Refuse("Rewriting content that contains itself");
  if (!isNew) return place->second;
  if (levels_.size() >= kMostLevels) Refuse("Rewriting content that lies so deep in other content");
  ContentSource source = ContentSource::OfStream(stream);
  source.resources = ResourcesIn(stream, resourcesAround);
  levels_.push_back({std::make_shared<ResourceNames>(ResourceNames{source.resources, nullptr})});
  if (BeginStream(stream)) {
    bool const isPattern = HasEntry(stream, Names::PatternType);
    Run(source, isPattern ? ContentKind::Pattern : ContentKind::Form, state);
  } else {
    // The whole text goes, but the stream itself remains, empty.
    Drop({0, source.text.size()});
  }
  QorObj const changed = Finish(stream, true);
  return done_[use] = changed;
}

// The glyphs of a Type 3 font share their resources.
QorObj OperatorFilter::RewriteFont(QorObj font, QorObj resourcesAround) {
  QorObj const glyphs = GetEntry(font, Names::CharProcs);
  if (!IsDictionary(glyphs)) return font;
  if (levels_.size() >= kMostLevels) Refuse("Rewriting content that lies so deep in other content");
  // All glyphs push these same names, so what one glyph newly names goes into the dictionary that
  // the others use.
  auto const names = std::make_shared<ResourceNames>(ResourceNames{ResourcesIn(font, resourcesAround), nullptr});
  QorObj changed;
  std::string texts;
  EnumerateEntries(glyphs, [&](QorObj key, QorObj glyph) {
    if (TypeOf(glyph) != ObjectType::Stream) return true;
    ContentSource source = ContentSource::OfStream(glyph);
    source.resources = names->old;
    levels_.push_back({names});
    Run(source, ContentKind::Glyph, Interpreter::InitialState());
    // Collected before Finish takes the level away. What is unused shows only in all glyphs
    // together: if one names X1 and another X2, either text alone would let the other's resource
    // go.
    if (DropsUnused()) texts += Edited(source.text, levels_.back().edits) + '\n';
    QorObj const newGlyph = Finish(glyph, false);
    if (newGlyph == glyph) return true;
    if (IsNull(changed)) changed = Copy(glyphs, document_.Store().Handle(), Indirect::No);
    PutEntry(changed, GetName(key), newGlyph);
    return true;
  });
  DropUnused(*names, texts);
  if (IsNull(changed) && !names->changed) return font;
  QorObj const result = Copy(font, document_.Store().Handle(), Indirect::Yes);
  if (!IsNull(changed)) PutEntry(result, Names::CharProcs, changed);
  if (names->changed) PutEntry(result, Names::Resources, names->changed->Dictionary());
  return result;
}

QorObj OperatorFilter::RewriteState(QorObj state, QorObj resourcesAround) {
  QorDoc const store = document_.Store().Handle();
  QorObj const mask = GetEntry(state, Names::SMask), group = GetEntry(mask, Names::G);
  QorObj const newGroup = TypeOf(group) == ObjectType::Stream ? RewriteStream(group, resourcesAround) : group;
  QorObj const selection = GetEntry(state, Names::Font), font = GetItem(selection, 0);
  // Goes through the virtual method, so a filter that decides about fonts decides here, too.
  QorObj const newFont = IsDictionary(font) ? RewriteResource(ResourceKind::Font, font, resourcesAround) : font;
  if (newGroup == group && newFont == font) return state;
  // The state, its mask and its font array may be used elsewhere, so each is copied before
  // something new goes into it.
  QorObj const changed = Copy(state, store, Indirect::Yes);
  if (newGroup != group) {
    QorObj const newMask = Copy(mask, store, Indirect::No);
    PutEntry(newMask, Names::G, newGroup);
    PutEntry(changed, Names::SMask, newMask);
  }
  if (newFont != font) {
    QorObj const newSelection = Copy(selection, store, Indirect::No);
    PutItem(newSelection, 0, newFont);
    PutEntry(changed, Names::Font, newSelection);
  }
  return changed;
}
