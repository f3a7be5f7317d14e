/*
 * Turns a shading into a PostScript dictionary and, for a mesh, the data that go with it.
 * SpellShading first has the colors converted to those of the target, and then copies the entries
 * of the result, with one helper each for arrays, whole numbers and the function. The dictionary
 * of a mesh names no source for its data: the operation that paints it puts that in.
 */
#include "engine/postscript/shading_program.h"

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/device_color.h"
#include "engine/content/shading_colors.h"
#include "engine/objects/object.h"
#include "engine/objects/temporary_store.h"
#include "engine/postscript/program_data.h"

namespace {

constexpr double kPrecision = 1e8;  // spaces of shadings may be small

void AddNumbers(ProgramText& text, QorObj shading, Atom key) {
  if (!HasEntry(shading, key)) return;
  text.Add("/").Add(AtomText(key)).Add("[");
  // At the usual precision of a thousandth, 0.00012345 would become 0; here it stays.
  for (double const number : NumbersOf(GetEntry(shading, key))) text.Number(number, kPrecision);
  text.Add("]");
}

void AddNumber(ProgramText& text, QorObj shading, Atom key) {
  if (HasEntry(shading, key)) text.Add("/").Add(AtomText(key)).Add(" ").Number(GetInteger(GetEntry(shading, key)));
}

// A sampled one with words, of which the upper bytes are enough.
void AddFunction(ProgramText& text, QorObj function) {
  constexpr size_t kMostBytes = 65535;  // of a string
  std::string const words = BytesOf(function, 2 * kMostBytes);
  std::string samples;
  // The upper byte of each word comes first, so the even places are taken: 12 34 AB CD gives 12
  // AB.
  for (size_t i = 0; i < words.size(); i += 2) samples += words[i];
  // All samples go into one string, so a function with more than fit there is refused, and so is
  // one without any.
  if (samples.empty() || samples.size() > kMostBytes) Fail(EngineError::BadArgument);
  text.Add("/Function<</FunctionType 0/BitsPerSample 8");
  for (Atom const key : {Names::Domain, Names::Range, Names::Size}) AddNumbers(text, function, key);
  AddDigits(text.Add("/DataSource<~"), samples);
  text.Add(">>");
}

}  // namespace

ShadingProgram SpellShading(QorObj shading, ProgramColors::Target const& target) {
  int const components = target.conversion->Outputs();
  // Only its limits count, which are the same for all inks.
  Ref<ColorSpace> const space = IsDeviceColor(components) ? ColorSpace::Device(components)
                                                          : ColorSpace::From(GetEntry(shading, Names::ColorSpace));
  QorObj const plain = WithColors(TemporaryStore().Handle(), shading, *space, target.conversion);
  int const type = GetInteger(GetEntry(plain, Names::ShadingType));
  bool const isMesh = type >= 4 && type <= 7;
  if (type < 1 || type > 7) Fail(EngineError::BadArgument);

  ProgramText text;
  text.Add("<</ShadingType ").Number(type).Add("/ColorSpace").Add(target.space);
  // No type has all of these entries, and the helpers skip those that are missing.
  for (Atom const key : {Names::BBox, Names::Coords, Names::Domain, Names::Matrix, Names::Decode}) {
    AddNumbers(text, plain, key);
  }
  for (Atom const key :
       {Names::BitsPerCoordinate, Names::BitsPerComponent, Names::BitsPerFlag, Names::VerticesPerRow}) {
    AddNumber(text, plain, key);
  }
  // When the entry is missing it is left out, and the language then extends neither end.
  if (QorObj const extend = GetEntry(plain, Names::Extend); IsArray(extend)) {
    text.Add("/Extend[").Add(GetBoolean(GetItem(extend, 0)) ? "true " : "false ");
    text.Add(GetBoolean(GetItem(extend, 1)) ? "true]" : "false]");
  }
  if (QorObj const function = GetEntry(plain, Names::Function); !IsNull(function)) AddFunction(text, function);
  text.Add(">>");
  // Types 1 to 3 are complete with their dictionary. The points and colors of a mesh are in its
  // data.
  if (!isMesh) return {text.Take(), {}};
  return {text.Take(), BytesOf(plain, size_t{1} << 28)};
}
