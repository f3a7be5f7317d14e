#include <algorithm>
#include <unordered_set>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/codecs/codec.h"
#include "engine/content/resource_walk.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/images/remade_image.h"
#include "engine/objects/image_data.h"
#include "engine/render/transfer.h"
#include "engine/standards/conforming.h"

namespace {

constexpr size_t kMostBytes = size_t{1} << 28;

bool HasFilter(QorObj stream, std::initializer_list<std::string_view> names) {
  QorObj const filters = GetEntry(stream, Names::Filter);
  if (!IsArray(filters)) return IsOneOf(GetName(filters), names);
  return !EnumerateEntries(filters, [&](QorObj, QorObj one) { return !IsOneOf(GetName(one), names); });
}

// One that the standards forbid, or that has another name than theirs.
bool HasForeignFilter(QorObj stream) {
  QorObj const filters = GetEntry(stream, Names::Filter);
  if (!IsArray(filters)) return !IsNull(filters) && !IsAllowedFilter(GetName(filters));
  return !EnumerateEntries(filters, [&](QorObj, QorObj one) { return IsAllowedFilter(GetName(one)); });
}

void RemoveEntries(QorObj object, std::initializer_list<std::string_view> keys) {
  for (std::string_view const key : keys) {
    if (HasEntry(object, KeyIn(object, key))) RemoveEntry(object, KeyIn(object, key));
  }
}

// By their full names, and without those that do nothing.
void NameFilters(QorObj stream) {
  QorObj const filters = GetEntry(stream, Names::Filter), parameters = GetEntry(stream, Names::DecodeParms);
  if (!HasForeignFilter(stream)) return;
  QorObj const named = NewArray({}), kept = NewArray({});
  bool hasParameters = false;
  for (int32_t i = 0; i < std::max(CountItems(filters), 1); i++) {
    Atom const filter = GetName(IsArray(filters) ? GetItem(filters, i) : filters);
    if (IsOneOf(filter, {"Crypt"})) continue;  // all has been decrypted
    Append(named, NewName({}, MakeAtom(FullNameOf(AtomText(filter)))));
    QorObj const own = IsArray(parameters) ? GetItem(parameters, i) : i ? QorObj() : parameters;
    Append(kept, own);
    hasParameters = hasParameters || !IsNull(own);
  }
  PutEntry(stream, Names::Filter, named);
  PutEntry(stream, Names::DecodeParms, hasParameters ? kept : QorObj());
}

// What JPEG 2000 data say of their colors, in boxes within each other.
struct Jpeg2000Colors {
  size_t channels = 0, descriptions = 0, exactOnes = 0;
  bool areOdd = false;

  explicit Jpeg2000Colors(std::string_view data) { Look(data, 0); }

  bool AreUsual() const {
    return !areOdd && (channels == 1 || channels == 3 || channels == 4) && (descriptions == 1 || exactOnes == 1);
  }

 private:
  void Look(std::string_view data, int depth) {
    auto const numberAt = [&data](size_t at, size_t size) {
      size_t number = 0;
      for (size_t i = at; i < at + size && i < data.size(); i++) number = number << 8 | static_cast<uint8_t>(data[i]);
      return number;
    };
    constexpr size_t kHeader = 8, kMostBits = 38, kCieJab = 19;
    while (data.size() >= kHeader) {
      size_t const size = numberAt(0, 4);
      std::string_view const name = data.substr(4, 4);
      if (name == "jp2h" && !depth) Look(data.substr(kHeader, size - kHeader), 1);
      if (name == "ihdr") {
        channels = numberAt(kHeader + 8, 2);
        areOdd = areOdd || (numberAt(kHeader + 10, 1) & 0x7F) >= kMostBits;  // or channels of various depths
      }
      if (name == "colr") {
        size_t const method = numberAt(kHeader, 1);
        descriptions++;
        exactOnes += numberAt(kHeader + 2, 1) == 1;
        areOdd = areOdd || method < 1 || method > 3 || (method == 1 && numberAt(kHeader + 3, 4) == kCieJab);
      }
      if (size < kHeader) return;  // up to the end
      data.remove_prefix(std::min(size, data.size()));
    }
  }
};

bool IsOddJpeg2000(QorObj picture) {
  return HasFilter(picture, {"JPXDecode"}) &&
         !Jpeg2000Colors(ReadAll(*OpenStream(picture, StreamMode::Decoded), kMostBytes)).AreUsual();
}

// Whether readers need not know the picture's data. Old ones know fewer kinds of compression.
bool IsTooNew(QorObj picture, Standard standard) {
  if (standard.IsForArchives() && IsOddJpeg2000(picture)) return true;
  int32_t const bits = GetInteger(GetEntry(picture, Names::BitsPerComponent));
  if (bits && !AreUsualBits(bits)) return true;
  return standard.IsOld() && (HasFineSamples(picture) || HasFilter(picture, {"JPXDecode"}) ||
                              (!standard.IsForArchives() && HasFilter(picture, {"JBIG2Decode"})));
}

void Remake(QorObj picture) {
  Image const image = Image::Of(picture);
  Remaking remaking;
  remaking.rows = image.shape.bits == 1 ? image.Rows() : WidenRows(image);
  if (image.filter == ImageFilter::Jpx) {
    bool const isPhotograph = image.space && !image.space->IsIndexed() && image.space->Components() != 2;
    remaking.encoding = ImageEncoding{isPhotograph ? MakeAtom("DCTDecode") : Names::FlateDecode};
  }
  RemakeInPlace(picture, std::move(remaking));
}

bool IsDamaged(QorObj stream) { return !CanUnpack(stream, kMostBytes) && GetStreamLength(stream) <= kMostBytes; }

// Leaves the filter of a picture alone, without others that pack its data once more.
void RepackPicture(QorObj stream) {
  QorObj const filters = GetEntry(stream, Names::Filter), parameters = GetEntry(stream, Names::DecodeParms);
  int32_t const last = CountItems(filters) - 1;
  int32_t first = 0;
  while (first < last && ImageFilterOf(AtomText(GetName(GetItem(filters, first)))) == ImageFilter::None) first++;
  std::optional<std::string> const data = first && first == last ? ReadWhole(stream, kMostBytes) : std::nullopt;
  if (!data) throw CannotComply{"An image is damaged, or packed twice"};
  QorObj const entries = NewDictionary({});
  PutEntry(entries, Names::Filter, GetItem(filters, last));
  PutEntry(entries, Names::DecodeParms, GetItem(parameters, last));
  ViewReader reader(*data);
  ReplaceStreamData(stream, reader, Encoding::AsGiven, entries);
  Destroy(entries);
}

// All readers get then what ours makes of the data.
void Repack(QorObj stream) {
  if (HasFilter(stream, {"DCTDecode", "JPXDecode", "JBIG2Decode", "CCITTFaxDecode"})) return RepackPicture(stream);
  std::string data;
  bool const isKnown = Attempt([&] { data = ReadAll(*OpenStream(stream, StreamMode::Decoded), kMostBytes); });
  char first;
  if (!isKnown || (data.empty() && OpenStream(stream, StreamMode::Stored)->Read(&first, 1))) {
    throw CannotComply{"It has data that are damaged, or packed in an unknown way"};
  }
  if (data.size() == kMostBytes) Fail(EngineError::MemoryLimit);
  ReplaceWithFlate(stream, data);
}

// What pictures and forms say besides what they show.
void DropExtras(QorObj stream) {
  Atom const kind = GetName(GetEntry(stream, Names::Subtype));
  if (kind == Names::Form) RemoveEntries(stream, {"OPI", "Ref", "PS", "Subtype2"});
  if (kind != Names::Image) return;
  RemoveEntries(stream, {"Alternates", "OPI"});
  RemoveEntry(stream, Names::Interpolate);
  if (HasEntry(stream, Names::Intent) && !IsRenderIntent(GetName(GetEntry(stream, Names::Intent)))) {
    RemoveEntry(stream, Names::Intent);
  }
}

void ConformStream(QorObj stream, Standard standard) {
  if (HasEntry(stream, Names::F)) throw CannotComply{"It keeps data in other files"};
  RemoveEntries(stream, {"FFilter", "FDecodeParms"});  // of data in other files
  // Those that held packed objects are none any more, and what names them means something else.
  if (IsOneOf(GetName(GetEntry(stream, Names::Type)), {"ObjStm", "XRef"})) RemoveEntry(stream, Names::Type);
  NameFilters(stream);
  if (HasForeignFilter(stream) || IsDamaged(stream)) Repack(stream);
  DropExtras(stream);
  Atom const kind = GetName(GetEntry(stream, Names::Subtype));
  if (kind == Names::Image) {
    if (GetBoolean(GetEntry(stream, Names::ImageMask))) {  // which has no colors
      RemoveEntry(stream, Names::ColorSpace);
      PutEntry(stream, Names::BitsPerComponent, NewInteger({}, 1));
    }
    if (IsTooNew(stream, standard) && !Attempt([&] { Remake(stream); })) throw CannotComply{"An image is damaged"};
  } else if (kind == Names::PS) {  // for certain printers, and seen by nobody
    ReplaceWithFlate(stream, {});
    PutEntry(stream, Names::Subtype, NewName({}, Names::Form));
    PutEntry(stream, Names::BBox, NewBox({}, Box{0, 0, 1, 1}));
  }
}

bool IsBlendMode(Atom name) {
  return IsOneOf(
      name, {"Normal", "Compatible", "Multiply", "Screen", "Overlay", "Darken", "Lighten", "ColorDodge", "ColorBurn",
             "HardLight", "SoftLight", "Difference", "Exclusion", "Hue", "Saturation", "Color", "Luminosity"});
}

void ConformState(QorObj state) {
  RemoveEntries(state, {"HTP", "HT", "TR"});
  if (GetName(GetEntry(state, Names::TR2)) != Names::Default) RemoveEntries(state, {"TR2"});
  if (HasEntry(state, Names::BM)) {
    // Of a list, the first that is known.
    QorObj const modes = GetEntry(state, Names::BM);
    Atom mode = GetName(modes);
    for (int32_t i = 0; i < CountItems(modes) && !IsBlendMode(mode); i++) mode = GetName(GetItem(modes, i));
    if (!IsBlendMode(mode) || IsOneOf(mode, {"Compatible"})) mode = Names::Normal;
    if (mode != GetName(modes)) PutEntry(state, Names::BM, NewName({}, mode));
  }
  if (HasEntry(state, Names::RI) && !IsRenderIntent(GetName(GetEntry(state, Names::RI)))) {
    RemoveEntry(state, Names::RI);
  }
}

// Whether a transfer function changes colors, or one of a list: its absence would show then.
bool ChangesColors(QorObj transfer) {
  if (IsArray(transfer)) {
    for (int32_t i = 0; i < CountItems(transfer); i++) {
      if (ChangesColors(GetItem(transfer, i))) return true;
    }
    return false;
  }
  ByteTable const same = TransferTable(NewName({}, Names::Identity));
  ByteTable table = same;
  Attempt([&] { table = TransferTable(transfer); });  // nobody applies one that is wrong
  return table != same;
}

// What others say about parts of a document follows no rules.
void DropPacket(QorObj object, QorObj catalog) {
  bool const isPacket = GetName(GetEntry(GetEntry(object, Names::Metadata), Names::Type)) == Names::Metadata;
  if (isPacket && object != catalog) RemoveEntry(object, Names::Metadata);
}

}  // namespace

bool HasFineSamples(QorObj stream) {
  return GetName(GetEntry(stream, Names::Subtype)) == Names::Image &&
         GetInteger(GetEntry(stream, Names::BitsPerComponent)) == 16;
}

void ConformStreams(Document& document, Standard standard) {
  QorObj const catalog = document.Store().Catalog();
  ForEachSaved(document, [&](QorObj object) {
    if (TypeOf(object) == ObjectType::Stream) ConformStream(object, standard);
    DropPacket(object, catalog);
  });
  ConformStates(document, document.Part<Pages>().All());
  ForEachResources(document, [](QorObj) {});
}

void ConformStates(Document& document, std::vector<QorObj> const& pages) {
  ResourceWalk states;
  states.take = [](ResourceKind kind, QorObj object) {
    if (kind != ResourceKind::ExtGState) return true;
    if (ChangesColors(GetEntry(object, HasEntry(object, Names::TR2) ? Names::TR2 : Names::TR)))
      throw CannotComply{"A transfer function changes its colors"};
    ConformState(object);
    return true;
  };
  states.Run(document, pages);
}

void CompleteStreams(Document& document, Standard standard) {
  QorObj const catalog = document.Store().Catalog();
  for (QorObj const changed : document.Store().ChangedObjects()) {
    ForEachContainer(changed, [&](QorObj container) {
      if (standard.IsForArchives() && IsNew(GetEntry(container, Names::Metadata))) DropPacket(container, catalog);
    });
    if (TypeOf(changed) != ObjectType::Stream) continue;
    if (IsNew(changed)) DropExtras(changed);
    bool const isPicture = GetName(GetEntry(changed, Names::Subtype)) == Names::Image;
    Attempt([&] {
      if (HasFilter(changed, {"LZWDecode"})) {
        if (isPicture) {
          Remaking remaking;
          remaking.rows = Image::Of(changed).Rows();
          remaking.encoding = ImageEncoding{Names::FlateDecode};
          RemakeInPlace(changed, std::move(remaking));
        } else if (std::optional<std::string> const data = ReadWhole(changed, kMostBytes)) {
          ReplaceWithFlate(changed, *data);
        }
      }
      if (isPicture && IsTooNew(changed, standard)) Remake(changed);
    });
  }
}
