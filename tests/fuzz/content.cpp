// Takes whatever bytes it gets for the content of a page that has resources of all kinds: reads it, takes it apart,
// puts it together again, draws it, finds its words, and rewrites it through filters.
#include <cstdint>
#include <string>

#include "engine/color/profiles.h"
#include "engine/content/transparency.h"
#include "engine/editing/layer_flattening.h"
#include "engine/editing/live_content.h"
#include "engine/editing/recoloring.h"
#include "engine/flattening/flattening.h"
#include "tests/fuzz/small_page.h"

namespace {

std::string Stream(std::string const& entries, std::string const& content) {
  return "<<" + entries + "/Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream";
}

std::string Around(std::string const& content) {
  std::string const gradient = "/FunctionType 2/Domain[0 1]/N 1/C0[0 0 0]/C1[1 .5 0]";
  std::string const form = "/Subtype/Form/BBox[0 0 50 50]",
                    tiling = "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources 5 0 R";
  std::string const objects[] = {
      "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[6 0 R 7 0 R]/D<</OFF[7 0 R]>>>>>>",
      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources 5 0 R>>",
      Stream("", content),
      "<</Font<</F 8 0 R/T 9 0 R/V 10 0 R>>/Properties<</On 6 0 R/Off 7 0 R/Some<</Type/OCMD/OCGs[6 0 R 7 0 "
      "R]/P/AnyOff>>>>"
      "/XObject<</X 11 0 R/Y 12 0 R/I 13 0 R/J 14 0 R/Loop 15 0 R>>/Pattern<</P 16 0 R/Shade<</PatternType 2/Shading "
      "17 0 R"
      ">>>>/Shading<</S 17 0 R/M 18 0 R>>/ExtGState<</G<</ca .5/BM/Multiply/SMask<</S/Alpha/G 11 0 "
      "R>>>>/O<</OP true/OPM 1>>>>/ColorSpace<</U"
      "[/Pattern/DeviceRGB]/Spot[/Separation/Gold/DeviceRGB<<" +
          gradient + ">>]/Few[/Indexed[/DeviceN[/Gold/Black]/DeviceRGB<</FunctionType 4>>]1<00FF80FF>]>>>>",
      "<</Type/OCG/Name(on)>>",
      "<</Type/OCG/Name(off)>>",
      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 65/Widths[500 600]>>",
      "<</Type/Font/Subtype/Type3/FontMatrix[.001 0 0 .001 0 0]/FontBBox[0 0 1 1]/FirstChar 65/Widths[500]/Encoding"
      "<</Differences[65/a]>>/CharProcs<</a 19 0 R>>/Resources 5 0 R>>",
      "<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/Identity-V/DescendantFonts[<</Subtype/CIDFontType2/BaseFont/A"
      "/CIDSystemInfo<</Registry(A)/Ordering(B)/Supplement 0>>>>]>>",
      Stream(form, content),
      Stream(form + "/OC 7 0 R", content),
      Stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB", "abc"),
      Stream("/Subtype/Image/Width 8/Height 1/ImageMask true/OC 6 0 R", "a"),
      Stream(form + "/Resources 5 0 R/Group<</S/Transparency>>", "/Loop Do " + content),
      Stream(tiling, content),
      "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 1 1]/Function<<" + gradient + ">>>>",
      Stream("/ShadingType 4/ColorSpace/DeviceRGB/BitsPerFlag 8/BitsPerCoordinate 8/BitsPerComponent 8"
             "/Decode[0 1 0 1 0 1 0 1 0 1]",
             content),
      Stream("", "500 0 d0 " + content),
  };
  std::string text = "%PDF-1.7\n";
  int number = 0;
  for (std::string const& object : objects) text += std::to_string(++number) + " 0 obj" + object + "\nendobj\n";
  return text + "trailer<</Root 1 0 R>>";
}

void Touch(ElementList& list) {
  for (Ref<Element> const& element : list.elements) {
    element->Bounds();
    element->GetClip();
    if (auto* const container = dynamic_cast<ContainerElement*>(element.Get())) Touch(*container->content);
    element->SetMatrix(element->GetMatrix());
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  constexpr size_t kMostContent = 3000;  // since it is drawn in many places
  if (size > kMostContent) return 0;
  StartEngine();
  std::string const text = Around({reinterpret_cast<char const*>(data), size});
  TryPage(text, [](Document& document, QorObj page) {
    HasTransparency(document, page, true);
    Ref<ElementList> const content = document.Part<LiveContent>().OfPage(page);
    Touch(*content);
    document.Part<LiveContent>().WritePage(page);
  });
  TryDrawing(text);
  TryWords(text);
  TryPrinting(text);
  TryPage(text, [](Document& document, QorObj page) { FlattenLayers(document, {page}, {}); });
  TryPage(text, [](Document& document, QorObj page) { FlattenTransparency(document, {page}, {}); });
  TryPage(text, [](Document& document, QorObj page) {
    ColorRules const rules(document, WorkingProfile(WorkingSpace::Cmyk), RenderIntent::Perceptual, false);
    ColorFilter filter(document, rules);
    filter.Rewrite({page});
    filter.Apply();
  });
  return 0;
}
