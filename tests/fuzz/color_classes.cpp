// Takes whatever objects it gets for functions, color spaces and patterns, and does with them what callers do.
#include <exception>
#include <string>
#include <vector>

#include "color/calibrated_spaces.h"
#include "color/color.h"
#include "color/pattern.h"
#include "color/special_spaces.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "tests/model/support.h"

namespace {

// A step may be refused, but it must come to an end.
template <class Step>
void Try(Step step) {
  CoreErrorHandlerScope const scope;
  try {
    step();
  } catch (std::exception const&) {
  }
}

void Use(CFunction& function) {
  Try([&] { function.ToString(); });
  Try([&] { function.Apply(std::vector<double>(size_t(function.GetNInputs()), 0.5)); });
  Try([&] { function.SetDomain(function.GetDomain()); });
  Try([&] { function.SetRange(function.GetRange().get()); });
}

// `other`: a space that was found before, or null.
void Use(CColorSpace& space, CColorSpace const* other) {
  Try([&] { space.ToString(); });
  Try([&] { CColor(&space, std::vector<double>(size_t(space.GetNumComponents()), 0.5)).ToString(); });
  Try([&] {
    if (other) space.HasSameColors(*other);
  });
  if (auto* const profile = dynamic_cast<CICCBasedColorSpace*>(&space)) {
    Try([&] { profile->SetAlternate(other); });
    Try([&] { profile->SetRange(profile->GetRange()); });
  }
  if (auto* const palette = dynamic_cast<CIndexedColorSpace*>(&space)) Try([&] { palette->GetLookup(); });
  if (auto* const inks = dynamic_cast<CDeviceNColorSpace*>(&space)) Try([&] { inks->GetAttributes(); });
}

void Use(CPattern& pattern, CColorSpace const* space) {
  Try([&] { pattern.ToString(); });
  Try([&] { CColor(pattern).ToString(); });
  auto* const shading = dynamic_cast<CShadingPattern*>(&pattern);
  if (!shading) return;
  Try([&] { shading->SetBackgroundColor(shading->GetBackgroundColor().get()); });
  Try([&] {
    if (space) shading->SetColorSpace(*space);
  });
  if (auto* const axial = dynamic_cast<CAxialShadingPattern*>(shading)) {
    Try([&] { axial->SetFunction(axial->GetFunction()); });
    Try([&] { axial->SetExtend(axial->GetExtend().get()); });
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  static CLibrary const library;
  Bytes file("%PDF-1.7\n" + std::string(reinterpret_cast<char const*>(data), size) +
             "\n9999 0 obj<</Type/Catalog>>endobj trailer<</Root 9999 0 R>>");
  Try([&] {
    CDocument document(&file);
    std::vector<QorObj> objects;
    Qor::EnumIndirect(
        RARuziv::GetObjectStore(document.GetCoreDocument()),
        [](QorObj object, QorObj, void* found) -> Bool16 {
          static_cast<std::vector<QorObj>*>(found)->push_back(object);
          return true;
        },
        &objects);
    std::unique_ptr<CColorSpace> last;
    for (QorObj const object : objects) {
      Try([&] {
        if (auto const function = MakeFunction(object)) Use(*function);
      });
      Try([&] {
        auto space = MakeColorSpaceFromQorObj(object);
        Use(*space, last.get());
        last = std::move(space);
      });
      Try([&] {
        CoreReference<CorePattern> const pattern(ZURIdidWrite::CreatePattern(&object));
        Use(*MakePattern(pattern.Get()), last.get());
      });
    }
    document.Close();
  });
  return 0;
}
