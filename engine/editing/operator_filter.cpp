/*
 * Rewrites the content of pages, and of the forms, patterns, glyphs and masks that they draw,
 * while the interpreter runs it and reports to this class. Each content that is open has a level
 * on a stack, which gathers edits by their place in the old text and the resource names that the
 * new text needs. When a level ends, a changed stream becomes a copy, and the content around it is
 * edited to name that copy; done_ remembers results, so that the same use is not rewritten twice.
 * Rewrite only collects what pages and annotations are to get, and Apply then puts it into the
 * document in one go.
 */
#include "engine/editing/operator_filter.h"

#include "engine/base/names.h"
#include "engine/content/enclosure.h"
#include "engine/document/page_additions.h"
#include "engine/document/pages.h"
#include "engine/editing/appearances.h"
#include "engine/editing/filled_fields.h"
#include "engine/editing/live_content.h"
#include "engine/objects/object.h"
#include "engine/objects/overwritten.h"
#include "engine/objects/whole_objects.h"
#include "engine/structure/form_fields.h"
#include "engine/structure/looks.h"
#include "engine/structure/tag_references.h"
#include "engine/syntax/characters.h"
#include "engine/writing/spelling.h"

OperatorFilter::OperatorFilter(Document& document, CoreOCContext layers)
    : document_(document), interpreter_(document, *this) {
  interpreter_.layers = layers;
}

OperatorFilter::~OperatorFilter() = default;

// ---- Pages ----------------------------------------------------------------------------------------------------------

void OperatorFilter::Rewrite(std::vector<QorObj> const& pages) {
  // RewritePage reads what the document has, so edits that callers still hold must be written
  // first.
  for (QorObj const page : pages) document_.Part<LiveContent>().WritePage(page);
  document_.Settle(Purpose::Copying);  // so that tags follow what callers have moved
  // Else the states and values that buttons get here would count as the callers' own, and not follow later answers.
  std::vector<std::pair<QorObj, QorObj>> values;
  for (QorObj const widget : WidgetsOn(document_, pages)) {
    FollowValue(widget);
    QorObj const field = FieldOf(widget);
    bool const hasOldValue = HasStates(widget) && !document_.Part<CopiedFields>().HasNewEntry(field, Names::V);
    if (hasOldValue) values.push_back({field, GetEntry(field, Names::V)});
  }
  bool const asked = AsksForLooks(document_);
  PageAdditions(document_, pages).Keep();  // which are rewritten, too
  for (auto const& [field, value] : values) {
    if (!AreEqual(GetEntry(field, Names::V), value)) PutEntry(field, Names::V, value);
  }
  if (asked && !AsksForLooks(document_)) document_.Part<CopiedFields>().GoOnAskingForLooks();
  // Several calls before one Apply share this.
  if (!undo_) undo_ = std::make_unique<Undo>(document_.Store());
  for (QorObj const page : pages) RewritePage(page);
}

void OperatorFilter::RewritePage(QorObj page) {
  MissLostIn(page, Names::Contents);
  ContentSource const source = ContentSource::OfPage(document_, page);
  Begin(page, source.resources);
  GraphicState const state = Interpreter::InitialState();
  BeginContent(ContentKind::Page, state);
  // Refuses before any change of this page is noted.
  Need(interpreter_.Run(source, state));
  EndContent();
  Level const level = End();
  std::string text = Edited(source.text, level.edits);
  if (!level.onTop.empty()) {
    Enclosure const enclosure = EnclosureOf(text);
    // What goes on top stands behind the enclosure, outside the old text and its mended form.
    text = enclosure.before + enclosure.mended.value_or(text) + enclosure.after + level.onTop;
  }
  // Just one of these two acts, depending on DropsUnused(). Both look at the finished text, so
  // names that only the part on top uses are kept.
  DropUnused(*level.names, text);
  DropReplaced(*level.names, source.text, text);
  if (!level.edits.empty() || !level.onTop.empty())
    PutLater(page, Names::Contents, NewFlateStream(document_.Store().Handle(), text));
  if (level.names->changed) {
    PutLater(page, Names::Resources, level.names->changed->Dictionary());
  } else if (DropsUnused()) {
    PutLater(page, Names::Resources, source.resources);  // so that it inherits none
  }
  for (auto const& [key, value] : level.newEntries) PutLater(page, key, value);
  // Must come before the annotations, as TakeAnnotation finds its page at the back of this list.
  pages_.push_back(page);

  QorObj const annotations = GetEntry(page, Names::Annots);
  for (int32_t i = 0; i < CountItems(annotations); i++) {
    if (IsDictionary(GetItem(annotations, i))) TakeAnnotation(GetItem(annotations, i));
  }
}

// Runs each form of the appearance as if it were drawn at its place on the page, with the page's
// resources for forms that have none. A null answer means that no form has changed, and the
// annotation stays as it is.
void OperatorFilter::TakeAnnotation(QorObj annotation) {
  QorObj const page = pages_.back(), resources = document_.Part<Pages>().Attribute(page, Names::Resources);
  QorObj const changed = CopyLooks(annotation, Indirect::Yes, [&](QorObj form) {
    Matrix const place = PlaceOfForm(document_, page, annotation, form);
    return RewriteForm(form, resources, Interpreter::InitialState(place));
  });
  if (!IsNull(changed)) PutLater(annotation, Names::AP, changed);
}

void OperatorFilter::Apply() {
  if (!undo_) return;  // nothing was rewritten
  undo_->IncludeChanges();
  TagReferences tags(document_, pages_);
  for (auto const& [form, to] : movedTags_) tags.Move({{form}}, to);
  std::unordered_set<uint64_t> drawn;  // fields with looks that are the callers' own, and stay that
  std::unordered_set<uint64_t> old;    // those that are seen with another look than they have, and stay that, too
  FilledFields const& filled = document_.Part<FilledFields>();
  // These questions have to be asked before the loop below puts the new appearances in, since they
  // are about the looks that the fields have now.
  for (Change const& change : changes_) {
    if (change.key != Names::AP) continue;
    if (filled.HasOwnLook(change.owner)) {
      drawn.insert(change.owner.value);
    } else if (filled.HasOldLook(change.owner)) {
      old.insert(change.owner.value);
    }
  }
  for (Change const& change : changes_) PutEntry(change.owner, change.key, change.value);
  CopiedFields& fields = document_.Part<CopiedFields>();
  // Runs after all entries are in place, so that what is accepted is the final state. Fields in
  // drawn are left out, which keeps their looks the callers' own.
  for (Change const& change : changes_) {  // until somebody fills the fields in
    if (change.key == Names::AP && old.count(change.owner.value)) {
      fields.AcceptOldLook(change.owner);
    } else if (change.key == Names::AP && !drawn.count(change.owner.value)) {
      fields.AcceptLook(change.owner);
    }
    if (change.key == Names::DA || change.key == Names::MK) fields.AcceptStyle(change.owner);
  }
  tags.Apply();
  undo_->IsDone();
  LiveContent& live = document_.Part<LiveContent>();
  // Only now do the pages have their new content, which is what callers' lists are read from.
  for (QorObj const page : pages_) live.ReadPageAgain(page);
  IgnoreFailure([&] { live.TakeNewForms(movedTags_); });  // else callers go on with what they have
  undo_ = {};
  changes_.clear();
  movedTags_.clear();
  pages_.clear();
}

// ---- From start to end ----------------------------------------------------------------------------------------------

void OperatorFilter::Begin(QorObj content, QorObj resources) {
  // The names are shared, because the glyphs of a font put one set of them into several levels.
  levels_.push_back({content, std::make_shared<ResourceNames>(ResourceNames{resources, nullptr})});
}

OperatorFilter::Level OperatorFilter::End() {
  Level level = std::move(levels_.back());
  levels_.pop_back();
  return level;
}

// What was not read must not stay as it is.
void OperatorFilter::Need(Nested nested) const {
  if (nested == Nested::WithinItself) Refuse("Rewriting content that contains itself");
  if (nested == Nested::TooDeep) Refuse("Rewriting content that lies so deep in other content");
}

// Copies the old text between the edits, which come sorted by place. A space is added only where
// two pieces would grow into one token: "Q" and "q" become "Q q", not "Qq".
std::string OperatorFilter::Edited(std::string_view text, Edits const& edits) {
  std::string result;
  size_t place = 0;
  auto const add = [&result](std::string_view piece) {
    if (piece.empty()) return;
    if (!result.empty() && !syntax::EndsToken(result.back()) && !syntax::EndsToken(piece[0])) result += ' ';
    result += piece;
  };
  for (auto const& [begin, edit] : edits) {
    if (begin.first > place) add(text.substr(place, begin.first - place));
    add(edit.text);
    place = edit.end;
  }
  // An edit may end behind the text, where substr would throw.
  add(text.substr(std::min(place, text.size())));
  return Finished(std::move(result));
}

bool OperatorFilter::DropUnused(ResourceNames& names, std::string_view text) {
  if (!DropsUnused()) return false;
  if (!names.changed) {
    // Spares a copy of the resources when the text uses all of them.
    if (!HasUnusedResources(names.old, text)) return false;
    names.changed = std::make_unique<NewResources>(document_, names.old);
  }
  names.changed->ForgetUnused(text);
  return true;
}

void OperatorFilter::GiveResources(ResourceNames& names, QorObj own, std::string_view text) const {
  // Serves content that relies on the resources around it: it gets those that its text names as
  // its own. Names that were already changed are complete without this.
  bool const needsSome = GivesResources() && IsNull(own) && !names.changed;
  if (needsSome) names.changed = std::make_unique<NewResources>(document_, NeededResources(text, names.old));
}

// What the old content named and the new one does not, such as a picture whose place another one takes.
void OperatorFilter::DropReplaced(ResourceNames& names, std::string_view oldText, std::string_view text) const {
  if (names.changed && !DropsUnused()) names.changed->Forget(oldText, text);
}

namespace {

// The same for resources that are called and mean the same.
std::string Spelled(QorObj resources) {
  struct : SpellingRules {
    // A reference is spelled by its number and not followed, so equal objects with different
    // numbers count as different.
    void SpellReference(EntryId entry, std::string& text) const override { text += std::to_string(entry) + " R"; }
  } const rules;
  std::string text;
  Spell(objects::ValueOf(resources), rules, text);
  return text;
}

}  // namespace

// Answers the stream itself when nothing is to change, which is how callers tell. Without
// ownsResources the names belong to a font and are left to RewriteFont, which sees all the glyphs.
QorObj OperatorFilter::Changed(QorObj stream, Level const& level, bool ownsResources) {
  std::string text;
  if (!level.edits.empty() || (ownsResources && DropsUnused())) {
    std::shared_ptr<ContentSource const> const source = interpreter_.Read(stream);
    text = Edited(source->text, level.edits);
    if (ownsResources) DropReplaced(*level.names, source->text, text);
  }
  if (ownsResources) {
    // Has to come before DropUnused, which would otherwise start from all of the resources around.
    GiveResources(*level.names, GetEntry(stream, Names::Resources), text);
    DropUnused(*level.names, text);
  }
  bool const hasNewNames = ownsResources && level.names->changed;
  if (level.edits.empty() && level.newEntries.empty() && !hasNewNames) return stream;
  // Many pages mean the same by its names, or lose the same of it.
  std::string change = "changed";
  if (hasNewNames) change += Spelled(level.names->changed->Dictionary());
  for (auto const& [key, value] : level.newEntries) {
    change += ' ' + std::to_string(static_cast<uint32_t>(key));
    if (value) change += Spelled(value);
  }
  if (!level.edits.empty()) change += ' ' + std::to_string(std::hash<std::string>()(text));
  // The key holds everything that tells one result from another: resources, entries and a hash of
  // the text. Two pages whose different surroundings lead to the same result thus share one copy.
  QorObj& known = done_[{stream.value, change}];
  // Different texts can have the same hash, so the text itself is compared before the copy is used
  // again.
  if (known && (level.edits.empty() || ContentSource::OfStream(known).text == text)) return known;
  QorObj const changed = Copy(stream, document_.Store().Handle(), Indirect::Yes);
  known = changed;
  if (!level.edits.empty()) ReplaceWithFlate(changed, text);
  if (hasNewNames) PutEntry(changed, Names::Resources, level.names->changed->Dictionary());
  for (auto const& [key, value] : level.newEntries) PutEntry(changed, key, value);
  return changed;
}

// ---- Edits ----------------------------------------------------------------------------------------------------------

void OperatorFilter::Replace(Range range, std::string text) {
  Edits& edits = levels_.back().edits;
  bool const replaces = range.begin < range.end;
  // A replacement swallows the edits inside its range. For 10 to 20, an insertion at 15 and an
  // earlier replacement from 10 go, while an insertion at 10 sorts before it and stays, as does
  // whatever begins at 20.
  if (replaces) edits.erase(edits.lower_bound({range.begin, true}), edits.lower_bound({range.end, false}));
  edits.emplace(EditPlace{range.begin, replaces}, Edit{range.end, std::move(text)});
}

void OperatorFilter::TakeCutPath(CutPath const& path) {
  // The parts are dropped one by one, so what stands between them survives; the new path takes the
  // place of the operator that ends the old one.
  for (Range const part : path.parts) Drop(part);
  Replace(path.end, path.text + std::string(path.endText));
}

void OperatorFilter::NeedOwnNames() {
  ResourceNames& names = *levels_.back().names;
  if (!names.changed) names.changed = std::make_unique<NewResources>(document_, names.old);
}

std::string OperatorFilter::NameOf(ResourceKind kind, QorObj object) {
  // The name is good for the innermost level only, so it must be asked for while the content that
  // will use it is on top of the stack.
  NeedOwnNames();
  return levels_.back().names->changed->NameOf(kind, object);
}

// ---- Forms ----------------------------------------------------------------------------------------------------------

OperatorFilter::Use OperatorFilter::KeyOf(QorObj object, QorObj resources, std::string const& use) {
  // The same object under other resources is another use, since its names may mean other things
  // there.
  return {object.value, use + ' ' + std::to_string(resources.value)};
}

// What lacks content around it serves this use alone. Files where that goes on and on are made to.
void OperatorFilter::Remember(Use use, QorObj changed, bool isWhole) {
  constexpr int kMostInParts = 1 << 10;
  if (isWhole) {
    done_[std::move(use)] = changed;
  } else if (++inParts_ > kMostInParts) {
    Refuse("Rewriting so many forms that contain each other");
  }
}

// False keeps the interpreter out of the form. One that was rewritten for the same use is put in
// place at once; after true, EndForm does that.
bool OperatorFilter::BeginForm(PlacedForm const& form) {
  if (form.isPostScript) return false;
  auto const found = done_.find(KeyOf(form.stream, form.resources, UseOfForm(form)));
  if (found != done_.end()) {
    Place(form, found->second);
    return false;
  }
  Begin(form.stream, form.resources);
  BeginContent(ContentKind::Form, form.state);
  return true;
}

void OperatorFilter::EndForm(PlacedForm const& form) {
  EndContent();
  // The level must be gone before Place, whose edit and new name belong to the content that draws
  // the form.
  Level const level = End();
  QorObj const changed = Changed(form.stream, level, true);
  Remember(KeyOf(form.stream, form.resources, UseOfForm(form)), changed, level.isWhole);
  Place(form, changed);
}

void OperatorFilter::Place(PlacedForm const& form, QorObj changed) {
  // Set for an unchanged form too, since RewriteAlone takes its answer from here.
  lastForm_ = changed;
  if (changed == form.stream) return;
  Replace(form.range, NameOf(ResourceKind::XObject, changed) + " Do");
  MoveTags(form.stream, changed);
}

void OperatorFilter::SkipForm(PlacedForm const& form, Nested nested) {
  if (nested != Nested::WithinItself) Need(nested);
  Drop(form.range);
  // Levels between this use and the form that is open further out have lost a part of their
  // content. If A draws B and B draws A again, B is marked and A stays whole.
  for (size_t i = levels_.size(); i-- > 0 && levels_[i].content != form.stream;) levels_[i].isWhole = false;
}

QorObj OperatorFilter::RewriteForm(QorObj stream, QorObj resourcesAround, GraphicState const& state) {
  return RewriteAlone(stream, resourcesAround, [&] { return interpreter_.RunForm(stream, state, resourcesAround); });
}

// As if content had nothing but this form.
template <class Procedure>
QorObj OperatorFilter::RewriteAlone(QorObj stream, QorObj resourcesAround, Procedure&& run) {
  // An empty level takes the edit that would replace the drawing operator. The edit is thrown
  // away; all that counts is the form that Place left in lastForm_.
  Begin({}, resourcesAround);
  lastForm_ = {};
  Need(run());
  // An edit without a last form means that the form was dropped. Its holder still needs a stream,
  // so it gets an emptied copy; with neither, the old one stays.
  bool const isDropped = !End().edits.empty();
  if (lastForm_) return lastForm_;
  if (!isDropped) return stream;
  QorObj const empty = Copy(stream, document_.Store().Handle(), Indirect::Yes);
  ReplaceWithFlate(empty, {});
  return empty;
}

// ---- Other resources ------------------------------------------------------------------------------------------------

void OperatorFilter::TakeOperator(Operator const& op) {
  if (std::optional<std::string> text = Rewritten(op)) Replace(op.range, std::move(*text));
}

std::optional<std::string> OperatorFilter::Rewritten(Operator const& op) {
  std::optional<std::string> text = WithNewResource(op);  // first, since it adds levels for a while
  // Taken only now, because the levels added above may move the vector and leave an earlier
  // reference dangling.
  TextGap& gap = levels_.back().gap;
  text = gap.Take(op, std::move(text));
  // The gap can also ask for edits of operators that have already gone by.
  for (TextGap::Edit& edit : gap.TakeEarlier()) Replace(edit.range, std::move(edit.text));
  return text;
}

std::optional<std::string> OperatorFilter::WithNewResource(Operator const& op) {
  ResourceKind const kind = op.info.resource.value_or(ResourceKind::XObject);
  if (kind != ResourceKind::Font && kind != ResourceKind::ExtGState && kind != ResourceKind::Pattern) return {};
  syntax::Token const* const name = op.info.ResourceAmong(op.operands);
  QorObj const old = name ? op.resources.Find(kind, name->text) : QorObj();
  if (IsNull(old)) return {};
  QorObj changed;
  if (kind == ResourceKind::Pattern) {
    Ref<Pattern> const pattern = op.resources.PatternOf(name->text);
    if (!pattern) return {};
    Color const& color = op.info.Does(OperatorInfo::kSetsFill) ? op.state.fill : op.state.stroke;
    // The tile's own state is used only if the current color really has this pattern. Otherwise it
    // runs from the initial state at the pattern's place.
    std::optional<InnerContent> const tile = color.Pattern() == pattern ? TileOf(color) : std::nullopt;
    changed = RewriteResource(kind, old, tile ? tile->state : Interpreter::InitialState(PlaceOf(*pattern)));
  } else {
    changed = RewriteResource(kind, old, op.state);
  }
  if (changed == old) return {};
  std::string text;
  for (syntax::Token const& operand : op.operands) {
    // Compares addresses, not text, so only the operand that is the name changes: "/F1 12 Tf" may
    // become "/F2 12 Tf".
    text += &operand == name ? NameOf(kind, changed) : std::string(operand.text);
    text += ' ';
  }
  return text.append(op.name);
}

QorObj OperatorFilter::RewriteResource(ResourceKind kind, QorObj object, GraphicState const& state) {
  switch (kind) {
    case ResourceKind::Pattern:
      // A shading pattern is a plain dictionary and has no content to run.
      if (TypeOf(object) != ObjectType::Stream) return object;
      return RewriteInner({InnerContent::Tile, object, {}, state, GetInteger(GetEntry(object, Names::PaintType)) != 2});
    case ResourceKind::Font:
      return RewriteFont(object);
    case ResourceKind::ExtGState:
      return RewriteExtGState(object, state);
    default:
      return object;
  }
}

QorObj OperatorFilter::RewriteInner(InnerContent const& inner) {
  if (inner.kind == InnerContent::Mask) {
    // A mask's group is a form, so the interpreter reports it through BeginForm and EndForm, which
    // do the rewriting.
    return RewriteAlone(inner.stream, ResourcesAround(), [&] { return interpreter_.Run(inner); });
  }
  // Resources that were handed in come first, then the stream's own, then those of the content
  // around.
  QorObj resources = IsNull(inner.resources) ? GetEntry(inner.stream, Names::Resources) : inner.resources;
  if (IsNull(resources)) resources = ResourcesAround();
  Use const use = KeyOf(inner.stream, resources, UseOf(inner.state));
  auto const known = done_.find(use);
  if (known != done_.end()) return known->second;
  Begin(inner.stream, resources);
  Run(inner);
  Level const level = End();
  QorObj const changed = Changed(inner.stream, level, true);
  Remember(use, changed, level.isWhole);
  return changed;
}

void OperatorFilter::Run(InnerContent const& inner) {
  BeginContent(inner.kind == InnerContent::Tile ? ContentKind::Pattern : ContentKind::Glyph, inner.state);
  Need(interpreter_.Run(inner));
  EndContent();
}

// The glyphs of a Type 3 font share its resources. Where it has none, they may have their own.
QorObj OperatorFilter::RewriteFont(QorObj font, std::string const& use, GraphicState const& state) {
  QorObj const glyphs = GetEntry(font, Names::CharProcs);
  if (!IsDictionary(glyphs)) return font;
  QorObj const own = GetEntry(font, Names::Resources);
  auto const names = std::make_shared<ResourceNames>(ResourceNames{IsNull(own) ? ResourcesAround() : own, nullptr});
  Use key = KeyOf(font, names->old, {});
  key.second += use;
  auto const known = done_.find(key);
  if (known != done_.end()) return known->second;
  // Within itself it shows nothing, but must not go on holding what it had.
  if (!openFonts_.emplace(font.value, false).second) {
    // The font is being rewritten further up and was met again in one of its glyphs. It is
    // answered unchanged here, and the flag makes the outer call refuse if the font then turns out
    // to change.
    openFonts_[font.value] = true;
    return font;
  }
  QorObj changed;
  std::string oldTexts, texts;
  bool isWhole = true, needsNames = !IsNull(own);
  EnumerateEntries(glyphs, [&](QorObj key, QorObj glyph) {
    if (TypeOf(glyph) != ObjectType::Stream) return true;
    bool const isAlone = IsNull(own) && HasEntry(glyph, Names::Resources);
    Begin(glyph, GetEntry(glyph, Names::Resources));
    // All glyphs without resources of their own collect into one set, which the font gets in the
    // end.
    if (!isAlone) levels_.back().names = names;
    needsNames = needsNames || !isAlone;
    InnerContent inner{InnerContent::Glyph, glyph, ResourcesAround(), state};
    inner.source = interpreter_.Read(glyph);
    Run(inner);
    Level const level = End();
    isWhole = isWhole && level.isWhole;
    if (!isAlone) {
      // The line break keeps the last token of one glyph apart from the first of the next.
      oldTexts += inner.source->text + '\n';
      texts += Edited(inner.source->text, level.edits) + '\n';
    }
    QorObj const newGlyph = Changed(glyph, level, isAlone);
    if (newGlyph == glyph) return true;
    // Copied at the first glyph that changes, so a font without changes keeps its old dictionary.
    if (IsNull(changed)) changed = Copy(glyphs, document_.Store().Handle(), Indirect::No);
    PutEntry(changed, GetName(key), newGlyph);
    return true;
  });
  // Waits for all the glyphs, because a name that one of them no longer uses may still serve
  // another.
  if (needsNames) {
    DropReplaced(*names, oldTexts, texts);
    GiveResources(*names, own, texts);
    DropUnused(*names, texts);
  }
  bool const namesItself = openFonts_[font.value];
  openFonts_.erase(font.value);
  QorObj result = font;
  if (changed || names->changed) {
    if (namesItself) Refuse("Rewriting a font that shows itself");
    QorObj const newNames = names->changed ? names->changed->Dictionary() : QorObj();
    QorObj& shared = done_[{font.value, "changed " + Spelled(changed) + ' ' + Spelled(newNames)}];  // on other pages
    if (!shared) {
      shared = Copy(font, document_.Store().Handle(), Indirect::Yes);
      if (changed) PutEntry(shared, Names::CharProcs, changed);
      if (newNames) PutEntry(shared, Names::Resources, newNames);
    }
    result = shared;
  }
  Remember(std::move(key), result, isWhole);
  return result;
}

QorObj OperatorFilter::RewriteExtGState(QorObj dictionary, GraphicState const& state) {
  QorDoc const store = document_.Store().Handle();
  QorObj const mask = GetEntry(dictionary, Names::SMask), group = GetEntry(mask, Names::G);
  QorObj const selection = GetEntry(dictionary, Names::Font), font = GetItem(selection, 0);
  QorObj newGroup = group;
  if (TypeOf(group) == ObjectType::Stream) {
    // The mask is placed by the matrix in force when the state is set; everything else starts
    // afresh.
    newGroup = RewriteInner({InnerContent::Mask, group, {}, Interpreter::InitialState(state.matrix)});
  }
  QorObj const newFont = IsDictionary(font) ? RewriteResource(ResourceKind::Font, font, state) : font;
  if (newGroup == group && newFont == font) return dictionary;
  // The two results make the key: group 31 and font 8 give "31 8", and each use that ends there
  // shares one copy.
  QorObj& changed = done_[{dictionary.value, std::to_string(newGroup.value) + ' ' + std::to_string(newFont.value)}];
  if (changed) return changed;
  changed = Copy(dictionary, store, Indirect::Yes);
  if (newGroup != group) {
    // The mask and the font selection are copied as well, since changing them where they lie would
    // alter the old dictionary.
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
