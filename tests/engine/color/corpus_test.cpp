// Tints, gradients and calculator functions of other people's files, against what another reader makes of them.
#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "engine/base/atom.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/color/color_space.h"
#include "engine/color/profiles.h"
#include "engine/objects/object.h"
#include "engine/writing/writer.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

constexpr int kPatches = 16;  // colors of each space
constexpr int kSide = 4;      // of a patch, in points and pixels

QorObj ArrayOf(std::vector<QorObj> const& items) {
  QorObj const array = NewArray({});
  for (size_t i = 0; i < items.size(); i++) PutItem(array, static_cast<int32_t>(i), items[i]);
  return array;
}

QorObj DictionaryOf(QorDoc store, std::vector<std::pair<char const*, QorObj>> const& entries) {
  QorObj const dictionary = NewDictionary(store, Indirect::Yes);
  for (auto const& [key, value] : entries) PutEntry(dictionary, MakeAtom(key), value);
  return dictionary;
}

// A space whose tint transform is the function; null when there is none.
QorObj SpaceFor(QorObj object, QorDoc store) {
  // Function::From fails for whatever is no function; the pointer then stays null and the object
  // gives no space. Arrays are turned away although Function::From takes them, since a tint
  // transform is one function.
  std::shared_ptr<Function const> function;
  IgnoreFailure([&] { function = Function::From(object); });
  if (!function || IsArray(object)) return {};
  // The number of outputs picks the alternate space: a function with 3 becomes a tint over
  // DeviceRGB, while one with 2 matches no entry and gives nothing.
  static std::pair<int, char const*> const kSpaces[] = {{1, "DeviceGray"}, {3, "DeviceRGB"}, {4, "DeviceCMYK"}};
  for (auto const& [outputs, space] : kSpaces) {
    if (outputs != function->Outputs()) continue;
    std::vector<QorObj> inks;
    // One made-up ink for each input, so a shading function of two variables becomes a DeviceN
    // space with Ink0 and Ink1.
    for (int i = 0; i < function->Inputs(); i++) inks.push_back(NewName({}, "Ink" + std::to_string(i)));
    return ArrayOf({NewName({}, "DeviceN"), ArrayOf(inks), NewName({}, space), Copy(object, store, Indirect::Yes)});
  }
  return {};
}

// Copies of all tints and functions in the object.
void Collect(QorObj object, QorDoc store, std::vector<QorObj>& found, int depth = 0) {
  // Bounds the descent into nested direct objects: the object handed in is depth 0, and nothing
  // below depth 8 is looked at.
  if (depth > 8) return;
  Atom const family = GetName(GetItem(object, 0));
  if (family == Names::Separation || family == Names::DeviceN) found.push_back(Copy(object, store, Indirect::No));
  QorObj const space = SpaceFor(GetEntry(object, MakeAtom("Function")), store);
  if (!IsNull(space)) found.push_back(space);
  EnumerateEntries(object, [&](QorObj, QorObj value) {
    // The test hands in the indirect objects of a file one by one, so following references here
    // would collect the same space again and could run in circles.
    if (!IsIndirect(value)) Collect(value, store, found, depth + 1);
    return true;
  });
}

TEST(ColorCorpus, TintsAgreeWithAnotherReader) {
  auto const file = ObjectStore::Create();
  QorDoc const store = file->Handle();
  std::vector<QorObj> found;
  for (char const* const name :
       {"spot-colours-reportlab", "overprint-devicen-ghostscript", "colour-spaces-handwritten", "shading-1-function",
        "shading-2-axial-cairo", "shading-3-radial", "shading-6-coons-ghostscript", "vector-page-cairo"}) {
    auto const source = ObjectStore::Open(File::OpenOnDisk(std::string(CORPUS "/") + name + ".pdf", FileOpenMode::Read),
                                          Damage::Repair);
    for (QorObj const object : source->IndirectObjects()) Collect(object, store, found);
  }
  // Were nothing collected, the loops below would compare nothing and the test would pass.
  ASSERT_GT(found.size(), 10u);

  // A page with a row of patches for each space.
  std::string content;
  std::vector<std::vector<double>> colors;
  QorObj const spaces = NewDictionary({});
  for (size_t row = 0; row < found.size(); row++) {
    std::string const name = "C" + std::to_string(row);
    PutEntry(spaces, MakeAtom(name), found[row]);
    colors.emplace_back();
    // Starting over in each row gives a space the same colors whichever spaces stand before it.
    // The unsigned product may wrap; the generator counts on that.
    uint32_t random = 1;
    for (int patch = 0; patch < kPatches; patch++) {
      content += "/" + name + " cs ";
      for (int i = ColorSpace::From(found[row])->Components(); i > 0; i--) {
        random = random * 1103515245 + 12345;
        // Patch 0 has all components at 0 and patch 1 all at 1, so both ends are tried; the others
        // get multiples of 1/255. Colors are kept in the order in which they are written, which
        // the comparison below relies on.
        colors[row].push_back(patch < 2 ? patch : (random >> 16 & 0xFF) / 255.0);
        content += FormatReal(colors[row].back()) + " ";
      }
      // The literal "4 4" is kSide once more, so both have to change together.
      content += "sc " + std::to_string(patch * kSide) + " " + std::to_string(row * kSide) + " 4 4 re f\n";
    }
  }
  int const width = kPatches * kSide, height = static_cast<int>(found.size()) * kSide;
  QorObj const zero = NewInteger({}, 0);
  QorObj const page =
      DictionaryOf(store, {{"Type", NewName({}, "Page")},
                           {"MediaBox", ArrayOf({zero, zero, NewInteger({}, width), NewInteger({}, height)})},
                           {"Resources", DictionaryOf(store, {{"ColorSpace", spaces}})},
                           {"Contents", NewStream(store, *ReadCopy(content), Encoding::AsGiven)}});
  QorObj const pages =
      DictionaryOf(store, {{"Type", NewName({}, "Pages")}, {"Kids", ArrayOf({page})}, {"Count", NewInteger({}, 1)}});
  // The page and its parent point at each other, so this entry has to wait until the parent
  // exists.
  PutEntry(page, MakeAtom("Parent"), pages);
  PutEntry(file->Trailer(), MakeAtom("Root"),
           DictionaryOf(store, {{"Type", NewName({}, "Catalog")}, {"Pages", pages}}));
  std::string const path = "tints.pdf";
  WriteWhole(*file, *File::OpenOnDisk(path, FileOpenMode::Create), {});

  struct {
    char const* name;
    int channels;
    WorkingSpace space;
  } const drawings[] = {{"rgb", 3, WorkingSpace::Rgb}, {"cmyk", 4, WorkingSpace::Cmyk}};
  for (auto const& [name, channels, workingSpace] : drawings) {
    std::string pixels = OutputOfTool("mutool draw -q -N -O 0 -F pam -o - -c " + std::string(name) + " " + path);
    // 7 is the length of "ENDHDR\n"; what remains are the samples, one byte for each channel.
    pixels.erase(0, pixels.find("ENDHDR\n") + 7);
    ASSERT_EQ(static_cast<size_t>(width * height * channels), pixels.size());
    for (size_t row = 0; row < found.size(); row++) {
      Ref<ColorSpace> const space = ColorSpace::From(found[row]);
      // A space with a CMYK base is compared in the cmyk drawing and any other in the rgb drawing,
      // so no conversion between CMYK and RGB is judged.
      if ((space->Base()->Components() == 4) != (channels == 4)) continue;
      Conversion const conversion = space->To({WorkingProfile(workingSpace)});
      for (int patch = 0; patch < kPatches; patch++) {
        double result[4];
        conversion->Convert(&colors[row][patch * space->Components()], result, 1);
        size_t const place = (height - 1 - row * kSide - kSide / 2) * width + patch * kSide + kSide / 2;
        for (int i = 0; i < channels; i++) {
          // A char may be signed, and a sample of 200 would then be read as -56 without the cast.
          // The tolerance lets the two readers differ by one step of a byte.
          EXPECT_NEAR(static_cast<uint8_t>(pixels[place * channels + i]), result[i] * 255, 1.01)
              << TextOf(found[row]) << ", patch " << patch;
        }
      }
    }
  }
}

}  // namespace
