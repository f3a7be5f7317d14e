/*
 * Builds and reads color spaces that rest on another one: palettes over a base space, and inks
 * over an alternate space with a tint function. The constructors check their arguments in a
 * lambda, fill an engine record with borrowed handles and buffers, and call CreateColorSpace while
 * those are still alive. For an ink of a page, SeparationFor takes a matching space from the
 * page's resources or writes a small calculator program over DeviceCMYK. Most getters read the
 * space itself, but GetInk returns a copy kept beside it.
 */
#include "color/special_spaces.h"

#include <charconv>
#include <iterator>
#include <stdexcept>

#include "color/function.h"
#include "page/page.h"
#include "pdfobjects/arrays.h"

// ---- Palettes -------------------------------------------------------------------------------------------------------

CIndexedColorSpace::CIndexedColorSpace(CColorSpace const& base, int32_t highest, std::vector<int32_t> const& palette)
    : CColorSpace([&] {
        WString const family = base.GetName();
        Require(family != u"Pattern" && family != u"Indexed",
                "Base color space may not be a pattern, or indexed space");
        // Counted in 64 bits, so that a huge highest index can't overflow. With an RGB base and a
        // highest index of 1 the palette needs 2 * 3 = 6 entries. An index of -1 with an empty
        // palette passes here and is refused by the next check.
        Require(int64_t(palette.size()) == (int64_t(highest) + 1) * base.GetNumComponents(),
                "Lookup table must contain m * (hival + 1) entries, where m is the number of components in base");
        Require(highest >= 0 && highest <= 255, "Hival must be between 0 and 255, inclusive");
        std::vector<uint8_t> bytes;
        for (int32_t sample : palette) {
          Require(sample >= 0 && sample <= 255, "Each sample in lookup must be between 0 and 255, inclusive");
          bytes.push_back(uint8_t(sample));
        }
        // The record holds only the bare handle, so this reference has to live until
        // CreateColorSpace is done; the same goes for bytes.
        auto const core = base.GetPDEColorSpace();
        CoreIndexedRecord record;
        record.base = core.Get();
        record.highestIndex = uint16_t(highest);
        record.table = bytes.data();
        record.tableLength = uint32_t(bytes.size());
        return CreateColorSpace("Indexed", record);
      }()) {}

std::vector<int32_t> CIndexedColorSpace::GetLookup() const {
  auto const space = GetPDEColorSpace();
  int32_t const colors = ZURIdidRead::GetHighestIndex(space.Get()) + 1;
  // GetPalette is told no length, so the buffer must have the full size beforehand: 256 colors of
  // an RGB base take 768 bytes.
  std::vector<uint8_t> bytes(size_t(colors * ZURIdidRead::GetBaseComponentCount(space.Get())));
  ZURIdidRead::GetPalette(space.Get(), bytes.data());
  return {bytes.begin(), bytes.end()};
}

WString CIndexedColorSpace::ToString() const {
  return Describe(u", Base=" + GetBase()->ToString() + u", HiVal=" + StringToWString(std::to_string(GetHiVal())));
}

// ---- Inks -----------------------------------------------------------------------------------------------------------

namespace {

// Checks what both kinds of ink space share. The number of inputs is left to the constructors, as
// it differs: one for a Separation, one for each colorant for DeviceN.
void CheckTint(CFunction const& tint, CColorSpace const& alternate) {
  Require(tint.GetNOutputs() == alternate.GetNumComponents(),
          "number of outputs from tint transform must be equal to number of components in alternate color space");
  WString const family = alternate.GetName();
  Require(family != u"Pattern" && family != u"Indexed" && family != u"Separation" && family != u"DeviceN",
          "Alternate color space may not be a pattern, indexed, separation, or deviceN space");
}

CoreReference<CoreColorSpace> CreateSeparation(WString const& name, CColorSpace const& alternate,
                                               CFunction const& tint) {
  auto const core = alternate.GetPDEColorSpace();
  CoreSeparationRecord record;
  record.colorant = MakeAtom(name);
  record.alternate = core.Get();
  record.tintFunction = tint.GetQorObj();
  return CreateColorSpace("Separation", record);
}

// That the page's resources have for the ink; empty when they have none.
CoreReference<CoreColorSpace> FindSeparation(CPage const& page, WString const& ink) {
  QorObj const resources = RARuziv::GetPageResources(page.GetCorePage());
  Require(Qor::TypeOf(resources) != ObjectType::Null, "Page doesn't have 'Resources' block");
  struct Search {
    WString const& ink;
    QorObj found;
  } search{ink, {}};
  // The callback has no captures, as it is passed as a plain function, so the search travels
  // through the data pointer. Returning false ends the walk at the first match.
  Qor::EnumEntries(
      Qor::GetByKey(resources, "ColorSpace"),
      [](QorObj, QorObj space, void* data) -> Bool16 {
        auto& search = *static_cast<Search*>(data);
        // The type is tested first, so that items are asked only of arrays; a space given as a
        // mere name is passed over.
        bool const isWanted = Qor::TypeOf(space) == ObjectType::Array &&
                              QorNameToWString(Qor::GetItem(space, 0)) == u"Separation" &&
                              QorNameToWString(Qor::GetItem(space, 1)) == search.ink;
        if (isWanted) search.found = space;
        return !isWanted;
      },
      &search);
  if (!search.found) return {};
  return CoreReference<CoreColorSpace>(ZURIdidWrite::CreateColorSpaceFromObject(&search.found));
}

// "{dup 1.00000 mul exch dup 0.50000 mul exch … pop}"
WString TintOf(CInk const& ink) {
  // The tint stays on top of the stack while finished components pile up below it. With tint 0.5
  // and cyan 1, "dup 1.00000 mul exch" leaves 0.5 and then the tint; after four rounds "pop" drops
  // the tint and leaves C, M, Y, K.
  std::string program = "{";
  for (double const part : {ink.Cyan, ink.Magenta, ink.Yellow, ink.Black}) {
    // Fixed notation gives no exponent and a decimal point in any locale. The largest double takes
    // 309 digits, plus sign, point and five decimals, which fits.
    char digits[400];
    char* const end = std::to_chars(digits, std::end(digits), part, std::chars_format::fixed, 5).ptr;
    program += "dup " + std::string(digits, end) + " mul exch ";
  }
  return StringToWString(program + "pop}");
}

// The tint itself for the ink's own component, 0 for the others.
WString TintOfProcessInk(WString const& ink) {
  constexpr char16_t const* kInks[] = {u"Cyan", u"Magenta", u"Yellow", u"Black"};
  WString program = u"{ ";
  bool found = false;
  for (char16_t const* const name : kInks) {
    if (ink == name) {
      found = true;
    } else {
      // Before the ink's place, "exch" keeps the tint on top; after it, zeros simply go above.
      // Magenta gives "{ 0 exch 0 0 }", which turns 0.5 into 0 0.5 0 0.
      program += found ? u"0 " : u"0 exch ";
    }
  }
  if (!found) throw Refusal("There is no process color named " + WStringToString(ink));
  return program + u"}";
}

CoreReference<CoreColorSpace> SeparationFor(CPage const& page, CInk const& ink) {
  if (!ink.IsProcessColor) {
    // A space that the page already has wins over the ink's own CMYK values. Process inks skip the
    // search and get a new space.
    if (auto space = FindSeparation(page, ink.ColorantName)) return space;
  }
  // The range has a pair for each of the four CMYK components.
  CPostScriptCalculatorFunction const tint({0, 1}, {0, 1, 0, 1, 0, 1, 0, 1},
                                           ink.IsProcessColor ? TintOfProcessInk(ink.ColorantName) : TintOf(ink));
  return CreateSeparation(ink.ColorantName, CNamedColorSpace::MakeDeviceCMYK(), tint);
}

// Keeps the ink next to its space, because the space's array has no room for such things as screen
// angle or density.
class CSeparationColorSpaceImpl : public CColorSpaceImpl {
 public:
  CSeparationColorSpaceImpl(Container const& owner, CoreReference<CoreColorSpace> space, CInk ink)
      : CoreReferenceImpl(owner, std::move(space)), ink_(std::move(ink)) {}

  CInk const& Ink() const { return ink_; }

 private:
  CInk const ink_;
};

}  // namespace

// Null when the fourth item is no function; DescribeTint then leaves it out.
std::unique_ptr<CFunction> TintColorSpace::GetFunction() const { return MakeFunction(Item(3)); }

WString TintColorSpace::DescribeTint(WString const& inks) const {
  auto const function = GetFunction();
  return Describe(inks + u", Alternate=" + GetAlternate()->ToString() +
                  (function ? u", Function=" + function->ToString() : WString()));
}

CSeparationColorSpace::CSeparationColorSpace(CoreReference<CoreColorSpace> space, CInk const& ink)
    : TintColorSpace(Disposable::New<CSeparationColorSpaceImpl>(OwnerOf(space.Get()), std::move(space), ink)) {}

CSeparationColorSpace::CSeparationColorSpace(WString const& name, CColorSpace const& alternate,
                                             CFunction const& tintTransform)
    : CSeparationColorSpace([&] {
        RejectNamedFunction(tintTransform);
        Require(tintTransform.GetNInputs() == 1, "tint transform must be a function taking one input");
        CheckTint(tintTransform, alternate);
        return CreateSeparation(name, alternate, tintTransform);
      }()) {}

CSeparationColorSpace::CSeparationColorSpace(CPage const& page, CInk const& ink)
    : CSeparationColorSpace(SeparationFor(page, ink), ink) {}

WString CSeparationColorSpace::GetSeparationName() const { return QorNameToWString(Item(1)); }

CInk CSeparationColorSpace::GetInk() const {
  // The cast relies on the constructor having made a CSeparationColorSpaceImpl. The ink is the one
  // given then, even if the space came from the page with another tint.
  return WrappedSharedPtr<CSeparationColorSpaceImpl>(implementation_)->Ink();
}

WString CSeparationColorSpace::ToString() const { return DescribeTint(u", Name=" + GetSeparationName()); }

CDeviceNColorSpace::CDeviceNColorSpace(std::vector<WString> const& names, CColorSpace const& alternate,
                                       CFunction const& tintTransform)
    : TintColorSpace([&] {
        RejectNamedFunction(tintTransform);
        Require(tintTransform.GetNInputs() == int32_t(names.size()),
                "tint transform must be a function taking as many inputs as there are colorants");
        CheckTint(tintTransform, alternate);
        // Filled completely before its address goes into the record, since growing could move the
        // elements.
        std::vector<Atom> colorants;
        for (WString const& name : names) colorants.push_back(MakeAtom(name));
        auto const core = alternate.GetPDEColorSpace();
        CoreDeviceNRecord record;
        record.colorants = colorants.data();
        record.colorantCount = uint32_t(colorants.size());
        record.alternate = core.Get();
        record.tintFunction = tintTransform.GetQorObj();
        return CreateColorSpace("DeviceN", record);
      }()) {}

std::vector<WString> CDeviceNColorSpace::GetNames() const { return QorArrayToVector(Item(1), QorNameToWString); }

CPDFDict CDeviceNColorSpace::GetAttributes() const {
  QorObj const space = GetQorObj();
  // The attributes are optional in the array. An empty dictionary is put in when there is none, so
  // that what callers add to the result lands in the space; asking may thus change the document.
  if (Qor::TypeOf(Item(4)) != ObjectType::Dictionary) {
    Qor::PutItem(space, 4, Qor::NewDictionary(Qor::GetStore(space), false, 0));
  }
  return {ContainerForQorObj(space), Item(4)};
}

WString CDeviceNColorSpace::ToString() const { return DescribeTint(u", Names=" + QorNameArrayToString(Item(1))); }
