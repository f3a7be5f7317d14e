/*
 * Brings the streams, graphics states and operators of a document to what a standard permits, and
 * throws CannotComply where it will not make the change itself. ConformStreams works in passes:
 * first the indirect objects, then the graphics states that a walk from the pages reaches, then
 * the resource dictionaries, and last the operators. The last pass only looks at first, and
 * rewrites the pages just when it has seen a foreign operator. A throw can come after earlier
 * changes, and nothing here takes those back.
 */
#include <unordered_set>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/content/all_content.h"
#include "engine/content/resource_walk.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/editing/operator_filter.h"
#include "engine/images/remade_image.h"
#include "engine/services/conforming.h"

namespace {

// One match is enough. The callback answers false to stop at the first match, so a negated result
// means that there was one: for [/ASCII85Decode /DCTDecode] and the name DCTDecode, the second
// entry stops it and the answer is true.
bool HasFilter(QorObj stream, std::initializer_list<std::string_view> names) {
  QorObj const filters = GetEntry(stream, Names::Filter);
  if (!IsArray(filters)) return IsOneOf(GetName(filters), names);
  return !EnumerateEntries(filters, [&](QorObj, QorObj one) { return !IsOneOf(GetName(one), names); });
}

// One that the standards forbid, or that has another name than theirs.
bool HasForeignFilter(QorObj stream) {
  // A stream without any filter is not foreign. In a list, a single filter that is not allowed
  // makes the whole foreign.
  QorObj const filters = GetEntry(stream, Names::Filter);
  if (!IsArray(filters)) return !IsNull(filters) && !IsAllowedFilter(GetName(filters));
  return !EnumerateEntries(filters, [&](QorObj, QorObj one) { return IsAllowedFilter(GetName(one)); });
}

void RemoveEntries(QorObj object, std::initializer_list<std::string_view> keys) {
  for (std::string_view const key : keys) RemoveEntry(object, KeyIn(object, key));
}

// JPEG 2000 data that do not say themselves what their colors are.
bool IsBareJpeg2000(QorObj picture) {
  // A bare codestream begins with the marker FF 4F, while a JP2 file begins with a box that can be
  // followed by one about its colors. Data of fewer than two bytes do not count as bare.
  char start[2] = {};
  return HasFilter(picture, {"JPXDecode"}) && OpenStream(picture, StreamMode::Decoded)->Read(start, 2) == 2 &&
         start[0] == '\xFF' && start[1] == '\x4F';
}

// Whether readers need not know the picture's data. Old ones know fewer kinds of compression, and no samples of 16
// bits.
bool IsTooNew(QorObj picture, Standard standard) {
  // This holds for old and new archive standards alike; what follows concerns only old ones. JBIG2
  // is too new just for those old standards that are not for archives.
  if (standard.IsForArchives() && IsBareJpeg2000(picture)) return true;
  return standard.IsOld() &&
         (GetInteger(GetEntry(picture, Names::BitsPerComponent)) == 16 || HasFilter(picture, {"JPXDecode"}) ||
          (!standard.IsForArchives() && HasFilter(picture, {"JBIG2Decode"})));
}

// Builds the new picture as an object of its own, moves its data and dictionary into the old one,
// and destroys it. The old object stays, so that references to it remain good.
void Remake(QorObj picture) {
  Image const image = Image::Of(picture);
  Remaking remaking;
  remaking.rows = image.shape.bits == 1 ? image.Rows() : WidenRows(image);
  if (image.filter == ImageFilter::Jpx) {
    // JPEG loses detail, which would turn the indices of a palette into those of other colors, and
    // it has no form for two components. Such pictures get Flate instead. For other filters than
    // JPX the encoding is left as Remaking has it.
    bool const isPhotograph = image.space && !image.space->IsIndexed() && image.space->Components() != 2;
    remaking.encoding = ImageEncoding{isPhotograph ? MakeAtom("DCTDecode") : Names::FlateDecode};
  }
  QorObj const made = RemakeImage(GetStore(picture), image, std::move(remaking));
  // The data are read as stored and put in as given, since they are packed already.
  ReplaceStreamData(picture, *OpenStream(made, StreamMode::Stored), Encoding::AsGiven, GetStreamDictionary(made));
  Destroy(made);
}

void ConformStream(QorObj stream, Standard standard) {
  if (HasEntry(stream, Names::F)) throw CannotComply{"It keeps data in other files"};
  if (HasForeignFilter(stream)) {
    // Checked before anything is unpacked: a list such as [/LZWDecode /DCTDecode], with the first
    // forbidden, is refused and not packed anew as Flate.
    if (HasFilter(stream, {"DCTDecode", "JPXDecode", "JBIG2Decode", "CCITTFaxDecode"})) {
      throw CannotComply{"A picture is packed twice, once by LZW"};
    }
    if (!Attempt([&] { ReplaceWithFlate(stream, ReadAll(*OpenStream(stream, StreamMode::Decoded))); })) {
      throw CannotComply{"It is packed in a way that nobody knows"};
    }
  }
  Atom const kind = GetName(GetEntry(stream, Names::Subtype));
  if (kind == Names::Image) {
    RemoveEntries(stream, {"Alternates", "OPI"});
    RemoveEntry(stream, Names::Interpolate);
    // Old data can fail to decode, and then there is nothing to make the new picture from.
    if (IsTooNew(stream, standard) && !Attempt([&] { Remake(stream); })) throw CannotComply{"A picture is damaged"};
    if (HasEntry(stream, Names::Intent) && !IsRenderIntent(GetName(GetEntry(stream, Names::Intent)))) {
      RemoveEntry(stream, Names::Intent);
    }
  } else if (kind == Names::Form) {
    RemoveEntries(stream, {"OPI", "Ref", "PS", "Subtype2"});
  }
}

bool IsBlendMode(Atom name) {
  return IsOneOf(
      name, {"Normal", "Compatible", "Multiply", "Screen", "Overlay", "Darken", "Lighten", "ColorDodge", "ColorBurn",
             "HardLight", "SoftLight", "Difference", "Exclusion", "Hue", "Saturation", "Color", "Luminosity"});
}

void ConformState(QorObj state, Standard standard) {
  // Needs HasTransfer to have been asked before, because TR and any TR2 but Default go here
  // without another look.
  RemoveEntries(state, {"HTP", "HT", "TR"});
  // Of use only for the inks of a press, and forbidden where their colors have a profile.
  if (standard.IsForArchives()) RemoveEntry(state, Names::OPM);
  if (GetName(GetEntry(state, Names::TR2)) != Names::Default) RemoveEntry(state, Names::TR2);
  if (HasEntry(state, Names::BM)) {
    // Of a list, the first that is known.
    QorObj const modes = GetEntry(state, Names::BM);
    Atom mode = GetName(modes);
    // For [/Foo /Multiply] the loop passes Foo and stops at Multiply, which then replaces the list
    // as a single name. If no name is known, the result is Normal.
    for (int32_t i = 0; i < CountItems(modes) && !IsBlendMode(mode); i++) mode = GetName(GetItem(modes, i));
    if (!IsBlendMode(mode) || IsOneOf(mode, {"Compatible"})) mode = Names::Normal;
    if (mode != GetName(modes)) PutEntry(state, Names::BM, NewName({}, mode));
  }
  if (HasEntry(state, Names::RI) && !IsRenderIntent(GetName(GetEntry(state, Names::RI)))) {
    RemoveEntry(state, Names::RI);
  }
}

// Whether it changes colors: its absence would show then.
bool HasTransfer(QorObj state) {
  // TR2 takes precedence, so TR is not looked at where both are there. A function has no name and
  // therefore counts as a transfer.
  QorObj const transfer = GetEntry(state, HasEntry(state, Names::TR2) ? Names::TR2 : Names::TR);
  return !IsNull(transfer) && !IsOneOf(GetName(transfer), {"Identity", "Default"});
}

bool IsForeign(Operator const& op) {
  // An intent operator is foreign, too, if its operand is missing or names no known intent.
  bool const isIntent = op.name == "ri";
  return !op.info.IsKnown() ||
         (isIntent && (op.operands.empty() || !IsRenderIntent(MakeAtom(op.operands.back().Bytes()))));
}

struct ForeignOperators : Sink {
  bool areThere = false;

  unsigned Wishes() const override { return kHidden | kOperators; }
  // Forms are not entered from the content that places them.
  bool BeginForm(PlacedForm const&) override { return false; }
  void TakeOperator(Operator const& op) override { areThere = areThere || IsForeign(op); }
};

// They do nothing.
class WithoutForeignOperators : public OperatorFilter {
 public:
  using OperatorFilter::OperatorFilter;
  void TakeOperator(Operator const& op) override {
    OperatorFilter::TakeOperator(op);
    if (IsForeign(op)) Drop(op.range);
  }
};

}  // namespace

void ForEachResources(Document& document, std::function<void(QorObj resources)> const& procedure) {
  QorDoc const store = document.Store().Handle();
  std::unordered_set<uint64_t> known;
  // Leaves the owner with an indirect resource dictionary of its own entry. An indirect one stays,
  // a direct one is copied into an indirect object, and an owner without one gets what is around
  // it: the same object if that is indirect, else a copy, or an empty dictionary if there is none.
  auto const take = [&](QorObj owner, QorObj around) {
    QorObj const own = GetEntry(owner, Names::Resources);
    if (!IsDictionary(own) && IsIndirect(around)) {
      PutEntry(owner, Names::Resources, around);
    } else if (!IsDictionary(own) || !IsIndirect(own)) {  // so that others can share it
      QorObj const old = IsDictionary(own) ? own : around;
      PutEntry(owner, Names::Resources,
               IsDictionary(old) ? Copy(old, store, Indirect::Yes) : NewDictionary(store, Indirect::Yes));
    }
    QorObj const resources = GetEntry(owner, Names::Resources);
    // Read again above because the entry may be new. A dictionary that ten pages share is handed
    // over once.
    if (known.insert(resources.value).second) procedure(resources);
  };
  Pages& pages = document.Part<Pages>();
  // Pages come first, so that the walk below meets page resources that are indirect already and
  // that forms can share.
  for (int32_t i = 0; i < pages.Count(); i++) take(pages.At(i), pages.Attribute(pages.At(i), Names::Resources));
  ResourceWalk contents;
  std::vector<std::pair<QorObj, QorObj>> found;
  contents.content = [&](QorObj stream, QorObj resources) { found.emplace_back(stream, resources); };
  contents.Run(document, 0, pages.Count() - 1);
  // The owners are changed only after the walk, which reads the same dictionaries.
  for (auto const& [stream, resources] : found) take(stream, resources);
}

void ConformStreams(Document& document, Standard standard) {
  QorObj const catalog = document.Store().Catalog();
  // PDF allows streams only as indirect objects, so no walk is needed to find them.
  for (QorObj const object : document.Store().IndirectObjects()) {
    if (TypeOf(object) == ObjectType::Stream) ConformStream(object, standard);
    // What others say about their parts follows no rules.
    bool const isPacket = GetName(GetEntry(GetEntry(object, Names::Metadata), Names::Type)) == Names::Metadata;
    // The catalog keeps its packet, which speaks for the whole document.
    if (isPacket && object != catalog) RemoveEntry(object, Names::Metadata);
  }
  ResourceWalk states;
  states.take = [standard](ResourceKind kind, QorObj object) {
    if (kind != ResourceKind::ExtGState) return true;
    // Has to come before ConformState, which removes the entries that this looks at.
    if (HasTransfer(object)) throw CannotComply{"A graphics state changes colors by a function of its own"};
    ConformState(object, standard);
    return true;
  };
  states.Run(document, 0, document.Part<Pages>().Count() - 1);
  // Called for its effect alone: contents that relied on the resources around them now name their
  // own.
  ForEachResources(document, [](QorObj) {});

  ForeignOperators foreign;
  RunAllContent(document, foreign);
  if (!foreign.areThere) return;
  Pages& pages = document.Part<Pages>();
  std::vector<QorObj> all;
  for (int32_t i = 0; i < pages.Count(); i++) all.push_back(pages.At(i));
  WithoutForeignOperators filter(document);
  filter.Rewrite(all);
  filter.Apply();
}
