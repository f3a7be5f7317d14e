/*
 * Writes PostScript color spaces that name single inks, each with a procedure that devices without
 * these inks run instead. SpellInkSpace makes a procedure that mixes the CMYK values of the inks
 * by their amounts; that of AddInks drops the amounts and returns fixed numbers for one color.
 * Both begin with AddNames, which leaves the outer array open for them to finish.
 */
#include "engine/postscript/ink_space.h"

#include <algorithm>

#include "engine/base/names.h"

namespace {

void AddNames(ProgramText& text, std::vector<Atom> const& inks) {
  text.Add(inks.size() > 1 ? "[/DeviceN[" : "[/Separation ");
  // As strings that go through cvn, names may have spaces, which would end a literal name.
  for (Atom const ink : inks) text.String(AtomText(ink)).Add("cvn ");
  if (inks.size() > 1) text.Add("]");
}

}  // namespace

bool HasInksForPrinters(ColorSpace const& space) {
  if (space.Family() != Names::Separation && space.Family() != Names::DeviceN) return false;
  constexpr size_t kLongestName = 127;  // a longer one ends the job
  std::vector<Atom> const inks = space.Inks();
  return std::all_of(inks.begin(), inks.end(), [](Atom ink) { return AtomText(ink).size() <= kLongestName; });
}

std::string SpellInkSpace(ColorSpace const& space, ColorConversion const& toCmyk) {
  int const count = space.Components();
  std::vector<double> inks(size_t(count) * count), cmyk(size_t(count) * 4);
  for (int i = 0; i < count; i++) inks[size_t(i) * count + i] = 1;
  toCmyk.Convert(inks.data(), cmyk.data(), count);
  ProgramText text;
  AddNames(text, space.Inks());
  text.Add("/DeviceCMYK{");
  // With two inks and k = 0 the stack is t0 t1 0, so that ink 0 is at index 2, which is count + k
  // - i. Each finished sum puts the inks one deeper.
  for (int k = 0; k < 4; k++) {
    text.Add("0 ");
    for (int i = 0; i < count; i++) {
      // The amounts lie below the results that are there already.
      if (cmyk[i * 4 + k] > 0) text.Number(count + k - i).Add("index ").Number(cmyk[i * 4 + k]).Add("mul add ");
    }
    text.Add("dup 1 gt{pop 1}if ");
  }
  // Takes the four sums below the amounts, so that these can be popped.
  text.Number(count + 4).Add("4 roll ");
  for (int i = 0; i < count; i++) text.Add("pop ");
  return text.Add("}]").Take();
}

bool AddInks(ProgramText& text, Color const& color, std::vector<double> const& otherwise, bool leavesOthers,
             int level) {
  ColorSpace const& space = *color.Space();
  bool const isProcess = leavesOthers && space.Family() == Names::DeviceCMYK;
  if (!isProcess && !HasInksForPrinters(space)) return false;
  std::vector<Atom> inks = space.Inks();
  std::vector<double> amounts(color.Components(), color.Components() + space.Components());
  // From the end, so that erasing moves nothing that is still to be tested: 0, .5, 0, 1 leaves .5
  // and 1.
  for (size_t i = inks.size(); isProcess && i-- > 0;) {
    if (amounts[i] > 0) continue;
    inks.erase(inks.begin() + i);
    amounts.erase(amounts.begin() + i);
  }
  // Nothing is written before this, so that a caller can still set the color in another way.
  if (inks.empty() || inks.size() != amounts.size() || (inks.size() > 1 && level < 3)) return false;

  for (double const amount : amounts) text.Number(amount, 1e5);
  AddNames(text, inks);
  text.Add(otherwise.size() == 1 ? "/DeviceGray{" : otherwise.size() == 3 ? "/DeviceRGB{" : "/DeviceCMYK{");
  // It is for this color only: functions of a file do not become program.
  for (size_t i = 0; i < inks.size(); i++) text.Add("pop ");
  for (double const value : otherwise) text.Number(value, 1e5);
  text.Add("}]i\n");
  return true;
}
