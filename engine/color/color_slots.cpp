// Color spaces, patterns and colors as callers make and read them. What they make without a document lies in the
// thread's temporary store.
#include <algorithm>

#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/base/tables.h"
#include "engine/color/color.h"
#include "engine/objects/arrays.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"

namespace {

ColorSpace& SpaceOf(CoreColorSpace handle) { return CountedOf<ColorSpace>(handle); }

// An object comes by pointer, so a null pointer is refused here before it is read. What the object
// itself is gets judged by whoever takes the result.
QorObj Given(QorObj const* object) {
  if (!object) Fail(EngineError::BadArgument);
  return *object;
}

// ---- Arrays of new color spaces ------------------------------------------------------------------------------------

QorObj CalibratedDictionary(float const (&white)[3], float const (&black)[3]) {
  QorObj const dictionary = NewDictionary({});
  PutEntry(dictionary, Names::WhitePoint, NewNumbers({}, white));
  PutEntry(dictionary, Names::BlackPoint, NewNumbers({}, black));
  return dictionary;
}

// Each ItemsOf gives what stands behind the family name in the array of a color space, in order.
// NewSpace writes the name and then these items. The calibrated families have a single item, their
// dictionary.
std::vector<QorObj> ItemsOf(CoreCalGrayRecord const& record) {
  QorObj const dictionary = CalibratedDictionary(record.whitePoint, record.blackPoint);
  PutEntry(dictionary, Names::Gamma, NewNumber({}, FormatReal(record.gamma)));
  return {dictionary};
}

std::vector<QorObj> ItemsOf(CoreCalRGBRecord const& record) {
  QorObj const dictionary = CalibratedDictionary(record.whitePoint, record.blackPoint);
  PutEntry(dictionary, Names::Gamma, NewNumbers({}, record.gamma));
  PutEntry(dictionary, Names::Matrix, NewNumbers({}, record.matrix));
  return {dictionary};
}

std::vector<QorObj> ItemsOf(CoreLabRecord const& record) {
  QorObj const dictionary = CalibratedDictionary(record.whitePoint, record.blackPoint);
  // Range lists its limits in pairs, both of a before both of b.
  float const range[] = {record.minA, record.maxA, record.minB, record.maxB};
  PutEntry(dictionary, Names::Range, NewNumbers({}, range));
  return {dictionary};
}

std::vector<QorObj> ItemsOf(CoreICCBasedRecord const& record) {
  QorObj const dictionary = NewDictionary({});
  PutEntry(dictionary, Names::N, NewInteger({}, record.componentCount));
  // An alternate is optional here: a handle of zero leaves the entry out, whereas Indexed,
  // Separation and DeviceN look up theirs in any case.
  if (record.alternate) PutEntry(dictionary, Names::Alternate, SpaceOf(record.alternate).Object());
  // The filter has to be in the dictionary before NewStream gets it, because the data are handed
  // over as Encoding::ByFilter.
  PutEntry(dictionary, Names::Filter, NewName({}, "FlateDecode"));
  return {NewStream(TemporaryStore().Handle(), ReaderOf(record.profile), Encoding::ByFilter, dictionary)};
}

std::vector<QorObj> ItemsOf(CoreIndexedRecord const& record) {
  // An index has to fit in one byte, hence 255 at most. A null table passes if its length is 0 and
  // then gives an empty string; with any other length it would be read through a null pointer.
  if (record.highestIndex > 255 || (record.tableLength && !record.table)) Fail(EngineError::BadArgument);
  std::string_view const table(reinterpret_cast<char const*>(record.table), record.tableLength);
  return {SpaceOf(record.base).Object(), NewInteger({}, record.highestIndex), NewString({}, table)};
}

std::vector<QorObj> ItemsOf(CoreSeparationRecord const& record) {
  return {NewName({}, record.colorant), SpaceOf(record.alternate).Object(), record.tintFunction};
}

std::vector<QorObj> ItemsOf(CoreDeviceNRecord const& record) {
  // The limit of 32 names is that of the components of any space. It is checked before the loop
  // reads the caller's array, as is the pointer.
  if (!record.colorants || record.colorantCount > ColorSpace::kMostComponents) Fail(EngineError::BadArgument);
  QorObj const names = NewArray({});
  for (uint32_t i = 0; i < record.colorantCount; i++) {
    PutItem(names, static_cast<int32_t>(i), NewName({}, record.colorants[i]));
  }
  return {names, SpaceOf(record.alternate).Object(), record.tintFunction};
}

// Brings a record of any type to the one signature that the table in NewSpace can hold. The first
// parameter points to the record, whose type nothing but the family tells, so a caller who passes
// the record of another family has it misread.
template <class Record>
std::vector<QorObj> ItemsFrom(void const* const* params) {
  if (!*params) Fail(EngineError::BadArgument);
  return ItemsOf(*static_cast<Record const*>(*params));
}

// Unlike the others, Pattern takes no pointer to a record: the bits of the first parameter are
// themselves the handle of the base space. That is why it does not go through ItemsFrom.
std::vector<QorObj> ItemsOfPattern(void const* const* params) {
  CoreColorSpace base;
  base.value = reinterpret_cast<uint64_t>(*params);
  return {SpaceOf(base).Object()};
}

// Builds the array that a document would have for the space, then has ColorSpace::From read it, so
// that spaces from records and spaces from documents go through the same reading. The array is a
// new indirect object in the temporary store.
CoreColorSpace NewSpace(Atom family, void const* const* params) {
  static struct {
    Atom family;
    std::vector<QorObj> (*items)(void const* const* params);
  } const kFamilies[] = {
      {Names::CalGray, &ItemsFrom<CoreCalGrayRecord>}, {Names::CalRGB, &ItemsFrom<CoreCalRGBRecord>},
      {Names::Lab, &ItemsFrom<CoreLabRecord>},         {Names::ICCBased, &ItemsFrom<CoreICCBasedRecord>},
      {Names::Indexed, &ItemsFrom<CoreIndexedRecord>}, {Names::Separation, &ItemsFrom<CoreSeparationRecord>},
      {Names::DeviceN, &ItemsFrom<CoreDeviceNRecord>}, {Names::Pattern, &ItemsOfPattern},
  };
  auto const known = std::find_if(std::begin(kFamilies), std::end(kFamilies),
                                  [&](auto const& candidate) { return candidate.family == family; });
  // Families that need no parameters, such as DeviceRGB, are not in the table and fail here;
  // CreateNamedColorSpace makes those.
  if (known == std::end(kFamilies) || !params) Fail(EngineError::BadArgument);
  QorObj const array = NewArray(TemporaryStore().Handle(), Indirect::Yes);
  PutItem(array, 0, NewName({}, family));
  // The count of the array is the index behind its last item, so each item is appended. For
  // Indexed the name is at 0, the base at 1, the highest index at 2 and the table at 3.
  for (QorObj const item : known->items(params)) PutItem(array, CountItems(array), item);
  return GiveOut<CoreColorSpace>(ColorSpace::From(array));
}

void FillSpaces() {
  using namespace ZURIdidRead;
  Fill(GetFamily, [](CoreColorSpace space) { return SpaceOf(space).Family(); });
  Fill(GetColorSpaceObject, [](CoreColorSpace space, QorObj* object) {
    if (!object) Fail(EngineError::BadArgument);
    *object = SpaceOf(space).Object();
  });
  Fill(GetComponentCount, [](CoreColorSpace space) { return int32_t{SpaceOf(space).Components()}; });
  // For a space that is not Indexed the answer is 0, not an error. The test comes first because
  // Base may be null for other families.
  Fill(GetBaseComponentCount, [](CoreColorSpace handle) {
    ColorSpace const& space = SpaceOf(handle);
    return space.IsIndexed() ? int32_t{space.Base()->Components()} : 0;
  });
  Fill(GetHighestIndex, [](CoreColorSpace handle) {
    ColorSpace const& space = SpaceOf(handle);
    // An Indexed space has one component, and the upper limit of that is its highest index.
    return space.IsIndexed() ? static_cast<int32_t>(space.ComponentLimits()[0].high) : 0;
  });
  Fill(GetPalette, [](CoreColorSpace space, uint8_t* bytes) {
    std::vector<uint8_t> const& palette = SpaceOf(space).Palette();
    // No size is passed, so the caller must have room for the whole palette: a highest index of
    // 255 over an RGB base takes 256 * 3 = 768 bytes. Null is accepted just where there is nothing
    // to copy, as for families other than Indexed.
    if (!bytes && !palette.empty()) Fail(EngineError::BadArgument);
    std::copy(palette.begin(), palette.end(), bytes);
  });

  Fill(HaveSameColors, [](CoreColorSpace a, CoreColorSpace b) { return Bool16{SpaceOf(a).Equals(SpaceOf(b))}; });

  using namespace ZURIdidWrite;
  Fill(CreateNamedColorSpace, [](Atom family) { return GiveOut<CoreColorSpace>(ColorSpace::Named(family)); });
  Fill(CreateColorSpaceFromObject,
       [](QorObj const* object) { return GiveOut<CoreColorSpace>(ColorSpace::From(Given(object))); });
  Fill(CreateColorSpace, &NewSpace);
}

void FillColors() {
  Fill(ZURIdidWrite::CreatePattern,
       [](QorObj const* object) { return GiveOut<CorePattern>(MakeRef<Pattern>(Given(object))); });
  Fill(ZURIdidRead::GetPatternObject, [](CorePattern pattern, QorObj* object) {
    if (!object) Fail(EngineError::BadArgument);
    *object = CountedOf<Pattern>(pattern).Object();
  });

  Fill(ZURIdidWrite::CreateDeviceNColors, [](Fixed const* values, int32_t count) {
    // The sign is tested before the vector is made, since a negative count would turn into a huge
    // size. No values at all are fine, even with a null pointer.
    if (count < 0 || (count && !values)) Fail(EngineError::BadArgument);
    std::vector<double> colors(count);
    std::transform(values, values + count, colors.begin(), [](Fixed value) { return FromFixed(value); });
    return GiveOut<CoreDeviceNColors>(MakeRef<DeviceNColors>(std::move(colors)));
  });
  Fill(ZURIdidRead::GetDeviceNValue, [](CoreDeviceNColors colors, int32_t index) {
    std::vector<double> const& values = CountedOf<DeviceNColors>(colors).Values();
    // The negative case must be tested before the cast, which would make a large number of it. The
    // last good index is one less than the count.
    if (index < 0 || static_cast<size_t>(index) >= values.size()) Fail(EngineError::BadIndex);
    return ToFixed(values[index]);
  });
}

}  // namespace

void FillColorSlots() {
  FillSpaces();
  FillColors();
}
