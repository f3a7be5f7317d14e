#include <set>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/color/output_intent.h"
#include "engine/color/profile_space.h"
#include "engine/color/profiles.h"
#include "engine/content/all_content.h"
#include "engine/content/resource_walk.h"
#include "engine/document/containers.h"
#include "engine/document/document_copy.h"
#include "engine/document/pages.h"
#include "engine/editing/recoloring.h"
#include "engine/objects/arrays.h"
#include "engine/standards/conforming.h"

namespace {

// Which device colors there are, painted with or not.
class DeviceColors : private Sink {
 public:
  explicit DeviceColors(Document& document) {
    // Their spaces stand in many places, but always by these names.
    ForEachSaved(document, [&](QorObj container) {
      EnumerateEntries(container, [&](QorObj, QorObj value) {
        LookAtName(AtomText(GetName(value)));
        return true;
      });
      bool const isProfile = IsArray(container) && GetName(GetItem(container, 0)) == Names::ICCBased;
      int32_t const components = isProfile ? GetInteger(GetEntry(GetItem(container, 1), Names::N)) : 0;
      hasRgbProfile = hasRgbProfile || components == 3;
      hasCmykProfile = hasCmykProfile || components == 4;
    });
    RunAllContent(document, *this);
  }

  bool hasRgb = false, hasCmyk = false, hasRgbProfile = false, hasCmykProfile = false;

 private:
  unsigned Wishes() const override { return kHidden | kOperators | kImages; }
  bool BeginForm(PlacedForm const&) override { return false; }
  void TakeOperator(Operator const& op) override {
    if (op.name == "rg" || op.name == "RG") hasRgb = true;
    if (op.name == "k" || op.name == "K") hasCmyk = true;
    if ((op.name == "cs" || op.name == "CS") && !op.operands.empty()) LookAtName(op.operands.back().text);
  }
  void TakeImage(ShownImage const& image) override {
    if (!image.inlineImage) return;
    for (char const* const key : {"CS", "ColorSpace"}) {
      QorObj const space = GetEntry(image.inlineImage->dictionary, KeyIn(image.inlineImage->dictionary, key));
      LookAtName(AtomText(GetName(space)));
      LookAtName(AtomText(GetName(GetItem(space, 1))));  // of an indexed one
    }
  }

  void LookAtName(std::string_view name) {
    if (name.substr(0, 1) == "/") name.remove_prefix(1);
    hasRgb = hasRgb || name == "DeviceRGB" || name == "RGB";
    hasCmyk = hasCmyk || name == "DeviceCMYK" || name == "CMYK";
  }
};

Profile OwnProfile(QorObj catalog, Standard standard) {
  return FindOutputProfile(catalog, [&](IccProfile const& profile) { return IsOutputProfile(profile, standard); });
}

QorObj NewProfileStream(QorDoc store, Profile const& profile) {
  QorObj const dictionary = NewFromText("<</N " + std::to_string(profile->Components()) + ">>");
  QorObj const stream = NewFlateStream(store, profile->Bytes(), dictionary);
  Destroy(dictionary);
  return stream;
}

void PutOutputIntent(QorObj catalog, Profile const& profile, QorObj stream, Standard standard) {
  QorObj const intent = NewDictionary(GetStore(catalog), Indirect::Yes);
  std::u16string const name = Utf8ToUtf16(profile->Description());
  PutEntry(intent, Names::Type, NewName({}, "OutputIntent"));
  PutEntry(intent, Names::S, NewName({}, standard.IsForArchives() ? "GTS_PDFA1" : "GTS_PDFX"));
  PutText(intent, Names::OutputConditionIdentifier, name.empty() ? u"Custom" : name);
  PutText(intent, Names::Info, name.empty() ? u"Custom" : name);
  PutEntry(intent, Names::DestOutputProfile, stream);
  QorObj const intents = NewArray({});
  PutItem(intents, 0, intent);
  PutEntry(catalog, Names::OutputIntents, intents);
}

// Colors of screens become inks; gray, CMYK and spot colors stay what they are.
class ToInks : public ColorFilter {
 public:
  using ColorFilter::ColorFilter;
  bool DropsUnused() const override { return true; }
};

void DropDefaults(Document& document, std::initializer_list<Atom> keys) {
  ForEachResources(document, [&](QorObj resources) {
    QorObj const spaces = GetEntry(resources, Names::ColorSpace);
    if (!IsDictionary(spaces)) return;
    for (Atom const key : keys) RemoveEntry(spaces, key);
  });
}

// Inks that mean the output's colors without a profile, too, reach the press as they are: black text stays black ink.
void DropDefaultsLike(Document& document, Profile const& output) {
  std::vector<QorObj> found;
  ForEachResources(document, [&](QorObj resources) {
    QorObj const spaces = GetEntry(resources, Names::ColorSpace), inks = GetEntry(spaces, Names::DefaultCMYK);
    Attempt([&] {
      if (!IsNull(inks) && MeanSameColors(ColorSpace::From(inks)->OwnProfile(), output)) found.push_back(spaces);
    });
  });
  for (QorObj const spaces : found) RemoveEntry(spaces, Names::DefaultCMYK);
}

void ConvertToInks(Document& document, Profile const& press) {
  DropDefaults(document, {Names::DefaultGray, Names::DefaultCMYK});  // what is in inks already is for the press
  struct Held {
    CoreProfile const handle;
    ~Held() { Release(handle); }
  } const profile{HandOut(press)}, gray{HandOut(WorkingProfile(WorkingSpace::Gray))};
  constexpr ColorSpaceAttrs kKept[] = {ColorSpaceAttrs::Device | ColorSpaceAttrs::Gray,
                                       ColorSpaceAttrs::Device | ColorSpaceAttrs::Cmyk};
  std::vector<CoreColorRuleRecord> rules(std::size(kKept) + 2);
  for (size_t i = 0; i < std::size(kKept); i++) rules[i].allSpaceAttributes = kKept[i];
  CoreColorRuleRecord& grays = rules[std::size(kKept)];  // with a profile: in black ink alone, as others are
  grays.allSpaceAttributes = ColorSpaceAttrs::Gray;
  grays.action = ConvertAction::Convert;
  grays.intent = RenderIntent::RelativeColorimetric;
  grays.profile = gray.handle;
  rules.back().anySpaceAttributes =
      ColorSpaceAttrs::Gray | ColorSpaceAttrs::Rgb | ColorSpaceAttrs::Cmyk | ColorSpaceAttrs::Lab;
  rules.back().action = ConvertAction::Convert;
  rules.back().intent = RenderIntent::RelativeColorimetric;
  rules.back().profile = profile.handle;
  rules.back().preserveBlack = rules.back().blackPointCompensation = true;
  CoreColorConvertRecord record;
  record.colorRules = rules.data();
  record.colorRuleCount = static_cast<uint32_t>(rules.size());

  ColorRules const toPress(document, record);
  ToInks filter(document, toPress);
  filter.Rewrite(document.Part<Pages>().All());
  filter.Apply();
  DropDefaults(document, {Names::DefaultRGB});
}

// In which inks of 0 let others through. Colors with a profile must not have it.
void DropOverprintModes(Document& document, std::vector<QorObj> const& pages) {
  ResourceWalk states;
  states.take = [](ResourceKind kind, QorObj object) {
    if (kind == ResourceKind::ExtGState) RemoveEntry(object, Names::OPM);
    return true;
  };
  states.Run(document, pages);
}

void DropNewOverprintModes(Document& document) {
  for (QorObj const changed : document.Store().ChangedObjects()) {
    if (!IsNew(changed)) continue;
    ForEachContainer(changed, [](QorObj container) {
      if (HasEntry(container, Names::OPM)) RemoveEntry(container, Names::OPM);
    });
  }
}

// Annotations have their colors in their looks. What programs may make of these entries is always RGB.
void DropAnnotationColors(std::vector<QorObj> const& pages) {
  for (QorObj const page : pages) {
    EnumerateItems(GetEntry(page, Names::Annots), [](QorObj annotation) {
      for (Atom const key : {Names::C, Names::IC}) RemoveEntry(annotation, key);
      return true;
    });
  }
}

void DefineIn(QorObj container, Atom device, Ref<ColorSpace> const& space) {
  QorObj const group = GetEntry(container, Names::Group);
  if (GetName(GetEntry(group, Names::CS)) == device) PutEntry(group, Names::CS, space->Object());
  // Where not all look for what the resources define.
  bool const hasAlternate = IsOneOf(GetName(GetItem(container, 0)), {"Separation", "DeviceN"});
  if (hasAlternate && GetName(GetItem(container, 2)) == device) PutItem(container, 2, space->Object());
  bool const isProcess = HasEntry(container, KeyIn(container, "Components"));  // of a mixture with spot colors
  bool const isNamed = isProcess || HasEntry(container, Names::ShadingType);
  if (isNamed && GetName(GetEntry(container, Names::ColorSpace)) == device)
    PutEntry(container, Names::ColorSpace, space->Object());
}

void DefineByDefault(QorObj resources, Atom key, Ref<ColorSpace> const& space) {
  QorObj const spaces = NeedDictionary(GetStore(resources), resources, Names::ColorSpace);
  // One that has no meaning of its own gives them none.
  if (!IsOneOf(GetName(GetItem(GetEntry(spaces, key), 0)), {"ICCBased", "CalRGB"}))
    PutEntry(spaces, key, space->Object());
}

// Soft masks that give no backdrop have the first color of their group's space. Without a profile, that is black ink.
void KeepBackdrop(QorObj mask) {
  QorObj const group = GetEntry(GetEntry(mask, Names::G), Names::Group);
  bool const isBlack = GetName(GetEntry(group, Names::CS)) == Names::DeviceCMYK;
  if (isBlack && !HasEntry(mask, Names::BC)) PutEntry(mask, Names::BC, NewNumbers({}, {0, 0, 0, 1}));
}

// In archives, by which nobody prints.
Profile ProfileOfInks() { return ProfileForViewing(WorkingProfile(WorkingSpace::Cmyk)); }

// Gives device colors a meaning where they are used.
void Define(Document& document, Atom device, Atom key, Profile const& profile) {
  QorDoc const store = document.Store().Handle();
  Ref<ColorSpace> const space = SpaceOfProfile(store, profile);
  if (device == Names::DeviceCMYK) ForEachSaved(document, KeepBackdrop);
  ForEachSaved(document, [&](QorObj container) { DefineIn(container, device, space); });
  ForEachResources(document, [&](QorObj resources) { DefineByDefault(resources, key, space); });
}

// The same in what callers have put into these pages.
void DefineNew(Document& document, std::vector<QorObj> const& pages, Atom device, Atom key, Profile const& profile) {
  QorDoc const store = document.Store().Handle();
  Ref<ColorSpace> const space = SpaceOfProfile(store, profile);
  auto const forEachNew = [&](std::function<void(QorObj)> const& procedure) {
    for (QorObj const changed : document.Store().ChangedObjects()) ForEachContainer(changed, procedure);
  };
  auto const define = [&](QorObj resources) {
    if (IsDictionary(resources)) DefineByDefault(resources, key, space);
  };
  if (device == Names::DeviceCMYK) forEachNew(KeepBackdrop);
  forEachNew([&](QorObj container) {
    DefineIn(container, device, space);
    if (GetName(GetEntry(container, Names::Subtype)) == Names::Form) NeedDictionary(store, container, Names::Resources);
    define(GetEntry(container, Names::Resources));
  });
  for (QorObj const page : pages) define(document.Part<Pages>().Attribute(page, Names::Resources));
}

}  // namespace

bool IsOutputProfile(IccProfile const& profile, Standard standard) {
  std::string_view const header = profile.Bytes().substr(0, 20);
  constexpr size_t kVersion = 8, kClass = 12, kColors = 16;
  int const newest = standard.IsOld() ? 2 : 4;
  std::string_view const kind = header.substr(kClass, 4), colors = header.substr(kColors, 4);
  bool const isForPrint = kind == "prtr" && (colors == "CMYK" || (standard.kind != Standard::X1a && colors == "RGB "));
  bool const isForArchive =
      (kind == "prtr" || kind == "mntr") && (colors == "CMYK" || colors == "RGB " || colors == "GRAY");
  return header[kVersion] <= newest && (standard.IsForArchives() ? isForArchive : isForPrint);
}

Profile ChosenProfile(Standard standard, ConversionOptions const& options) {
  if (options.profile.empty()) return nullptr;
  std::string const name = Utf16ToUtf8(options.profile);
  std::set<std::string> names;
  for (Profile const& profile : DeliveredProfiles()) {
    if (!IsOutputProfile(*profile, standard)) continue;
    if (profile->Description() == name) return profile;
    names.insert(profile->Description());
  }
  std::string others;
  for (std::string const& one : names) others += (others.empty() ? "" : "; ") + one;
  Fail(EngineError::BadArgument, "There is no output profile \"" + name + "\" for this standard, but: " + others);
}

bool IsForScreens(Document& document, Standard standard, ConversionOptions const& options) {
  Profile output = ChosenProfile(standard, options);
  if (!output) output = OwnProfile(document.Store().Catalog(), standard);
  if (output) return FormatOf(output->ColorSpace()) == ColorFormat::Rgb;
  DeviceColors const used(document);
  return used.hasRgb || used.hasRgbProfile;
}

void DefineNewColors(Document& document, std::vector<QorObj> const& pages, Standard standard) {
  QorObj const catalog = document.Store().Catalog();
  bool const isForArchives = standard.IsForArchives(),
             hasOutput = CountItems(GetEntry(catalog, Names::OutputIntents)) > 0;
  if (standard.kind == Standard::X1a || (!isForArchives && !hasOutput)) return;
  QorDoc const store = document.Store().Handle();
  Profile const rgb = WorkingProfile(WorkingSpace::Rgb);
  if (!hasOutput) PutOutputIntent(catalog, rgb, NewProfileStream(store, rgb), standard);
  // Where the output is ink, as of brochures, letters and notes still come in RGB, and logos in ink elsewhere.
  QorObj const output = GetEntry(GetItem(GetEntry(catalog, Names::OutputIntents), 0), Names::DestOutputProfile);
  int32_t const components = GetInteger(GetEntry(output, Names::N));
  if (standard.kind == Standard::A1 && components != 3) DropAnnotationColors(pages);
  DeviceColors const used(*DocumentCopy(document, pages));
  if (used.hasRgb && components != 3) DefineNew(document, pages, Names::DeviceRGB, Names::DefaultRGB, rgb);
  if (!isForArchives) return;
  if (used.hasCmykProfile) DropNewOverprintModes(document);
  if (!used.hasCmyk || components == 4) return;
  DropOverprintModes(document, pages);
  DefineNew(document, pages, Names::DeviceCMYK, Names::DefaultCMYK, ProfileOfInks());
}

void DefineColorsOfLooks(Document& document, std::vector<QorObj> const& looks, int32_t components) {
  QorObj const intent = GetItem(GetEntry(document.Store().Catalog(), Names::OutputIntents), 0);
  QorObj const profile = GetEntry(intent, Names::DestOutputProfile);
  if (looks.empty() || IsNull(profile) || GetInteger(GetEntry(profile, Names::N)) == components) return;
  QorDoc const store = document.Store().Handle();
  Ref<ColorSpace> const space =
      SpaceOfProfile(store, components == 4 ? ProfileOfInks() : WorkingProfile(WorkingSpace::Rgb));
  for (QorObj const look : looks) {
    DefineByDefault(NeedDictionary(store, look, Names::Resources),
                    components == 4 ? Names::DefaultCMYK : Names::DefaultRGB, space);
  }
}

void ConformColors(Document& document, Standard standard, ConversionOptions const& options) {
  QorObj const catalog = document.Store().Catalog();
  // Nobody prints an archive by what it says of its inks, so that small files can stay small.
  auto const given = [&](Profile const& own) { return standard.IsForArchives() ? ProfileForViewing(own) : own; };
  auto const cmyk = [&] { return standard.IsForArchives() ? ProfileOfInks() : WorkingProfile(WorkingSpace::Cmyk); };
  Profile const rgb = WorkingProfile(WorkingSpace::Rgb);
  Profile output = ChosenProfile(standard, options);
  if (output) output = given(output);
  if (!output) output = OwnProfile(catalog, standard);
  RemoveEntry(catalog, Names::OutputIntents);
  if (standard.kind == Standard::X1a) ConvertToInks(document, output ? output : cmyk());
  DeviceColors const used(document);
  if (!output) output = !standard.IsForArchives() || (used.hasCmyk && !used.hasRgb) ? cmyk() : rgb;

  PutOutputIntent(catalog, output, NewProfileStream(document.Store().Handle(), output), standard);
  ColorFormat const format = FormatOf(output->ColorSpace());
  if (standard.kind == Standard::A1 && format != ColorFormat::Rgb) DropAnnotationColors(document.Part<Pages>().All());
  // What the output does not define.
  bool const isRgbOpen = used.hasRgb && format != ColorFormat::Rgb && standard.kind != Standard::X1a,
             isCmykOpen = used.hasCmyk && format != ColorFormat::Cmyk;
  if (standard.IsForArchives() && (used.hasCmykProfile || isCmykOpen))
    DropOverprintModes(document, document.Part<Pages>().All());
  if (!standard.IsForArchives()) DropDefaultsLike(document, output);
  if (isRgbOpen) Define(document, Names::DeviceRGB, Names::DefaultRGB, rgb);
  if (isCmykOpen) Define(document, Names::DeviceCMYK, Names::DefaultCMYK, cmyk());
}
