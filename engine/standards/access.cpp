#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "engine/base/names.h"
#include "engine/content/interpreter.h"
#include "engine/standards/conforming.h"
#include "engine/structure/page_tags.h"
#include "engine/structure/tag_reader.h"
#include "engine/structure/tag_types.h"

namespace {

// Looks for content that has neither a tag nor is an artifact.
class UntoldContent : public Sink {
 public:
  UntoldContent(PageTags& tags, QorObj page) : tags_(tags), numbers_{&NumbersOf(page)} {}

  int count = 0;

 private:
  enum class Told : uint8_t { No, ByTag, AsArtifact };  // which must not lie within each other

  std::unordered_set<int32_t> const& NumbersOf(QorObj owner) {
    auto const [place, isNew] = numbersByOwner_.try_emplace(owner.value);
    if (isNew) {
      for (PageTags::Tag const& tag : tags_.Of(owner)) place->second.insert(tag.mark);
    }
    return place->second;
  }
  void Begin(Told told) {
    Told const around = told_.empty() ? Told::No : told_.back();
    count += told != Told::No && around != Told::No && told != around;
    told_.push_back(told == Told::No ? around : told);
  }
  void End() {
    if (!told_.empty()) told_.pop_back();
  }
  bool IsTold(Told told) const { return (told_.empty() ? Told::No : told_.back()) == told; }
  void Take() { count += IsTold(Told::No); }

  unsigned Wishes() const override { return kPainted | kHidden; }
  void BeginMarkedContent(MarkedContent const& mark) override {
    bool const isArtifact = AtomText(mark.tag) == "Artifact";
    int32_t const number = isArtifact ? -1 : mark.Number();
    Begin(isArtifact ? Told::AsArtifact : number >= 0 && numbers_.back()->count(number) ? Told::ByTag : Told::No);
  }
  void EndMarkedContent(Range) override { End(); }
  bool BeginForm(PlacedForm const& form) override {
    std::unordered_set<int32_t> const& own = NumbersOf(form.stream);
    Begin(own.count(PageTags::kWhole) ? Told::ByTag : Told::No);
    numbers_.push_back(HasEntry(form.stream, Names::StructParents) && !own.empty() ? &own : numbers_.back());
    return true;
  }
  void EndForm(PlacedForm const&) override {
    numbers_.pop_back();
    End();
  }
  void SkipForm(PlacedForm const&, Nested nested) override { count += nested == Nested::TooDeep; }

  void TakePath(PaintedPath const&) override { Take(); }
  void TakeShading(PaintedShading const&) override { Take(); }
  void TakeText(ShownText const& text) override {
    Take();
    Font const& font = *text.state.text.font;
    count += IsNew(font.Dictionary()) && !font.IsEmbedded();
  }
  void TakeImage(ShownImage const& image) override {
    bool const isWhole = image.stream && NumbersOf(image.stream).count(PageTags::kWhole);
    if (!isWhole) Take();
    // A tag tells of a picture what was seen before.
    count += image.stream && IsNew(image.stream) && !IsTold(Told::AsArtifact);
  }

  PageTags& tags_;
  std::unordered_map<uint64_t, std::unordered_set<int32_t>> numbersByOwner_;
  std::vector<std::unordered_set<int32_t> const*> numbers_;  // of the marks that tags know, in each open content
  std::vector<Told> told_;                                   // of all that is open
};

bool IsAnnotationTold(Document& document, QorObj annotation) {
  constexpr int32_t kHidden = 2;
  bool const isForNobody = GetName(GetEntry(annotation, Names::Subtype)) == Names::Popup ||
                           (GetInteger(GetEntry(annotation, Names::F)) & kHidden);
  return isForNobody || !document.Part<PageTags>().Of(annotation).empty();
}

}  // namespace

int CountUntold(Document& document, QorObj page) {
  UntoldContent untold(document.Part<PageTags>(), page);
  Interpreter(document, untold).RunPage(page);
  EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj annotation) {
    untold.count += IsDictionary(annotation) && !IsAnnotationTold(document, annotation);
    return true;
  });
  return untold.count;
}

static Atom MeaningOf(Document& document, QorObj tag) {
  return MeaningOf(GetName(GetEntry(tag, Names::S)), GetEntry(TagRoot(document), MakeAtom("RoleMap")));
}

bool HasKnownType(Document& document, QorObj tag) { return IsStandardType(MeaningOf(document, tag)); }

bool LacksText(Document& document, QorObj tag) {
  bool const isPicture = IsOneOf(MeaningOf(document, tag), {"Figure", "Formula"});
  return isPicture && !HasEntry(tag, Names::Alt) && !HasEntry(tag, Names::ActualText);
}

int CountSkippedHeadings(Document& document) {
  int count = 0, level = 0;
  for (TagNode const& node : ReadTags(document)) {
    std::string_view const type = node.IsElement() ? AtomText(MeaningOf(document, node.object)) : std::string_view();
    if (type.size() != 2 || type[0] != 'H' || type[1] < '1' || type[1] > '6') continue;
    count += type[1] - '0' > level + 1;
    level = type[1] - '0';
  }
  return count;
}
