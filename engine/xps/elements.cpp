// Canvases and paths, and what all elements of pages have.
#include "engine/base/names.h"
#include "engine/xps/brushes.h"
#include "engine/xps/conversion.h"
#include "engine/xps/geometry.h"
#include "engine/xps/strokes.h"

namespace {

XpsGeometry GeometryOf(XpsConversion& conversion, XpsNode const& node, std::string_view property) {
  XpsValue const value = node.Property(property);
  XpsGeometry geometry = value.node ? ReadXpsGeometry(value.node.element) : ReadXpsGeometry(value.text);
  conversion.CountParts(geometry.fill.numbers.size());
  if (!value.node) return geometry;
  Matrix const matrix = value.node.Transformation("Transform");
  if (matrix == Matrix()) return geometry;
  for (Path* const path : {&geometry.fill, &geometry.stroke}) {
    for (size_t i = 0; i + 1 < path->numbers.size(); i += 2) {
      Point const moved = matrix({path->numbers[i], path->numbers[i + 1]});
      path->numbers[i] = moved.x, path->numbers[i + 1] = moved.y;
    }
  }
  return geometry;
}

double OpacityOf(XpsNode const& element) { return std::clamp(XpsNumber(element.Attribute("Opacity"), 1), 0.0, 1.0); }

// Neither this nor the next is to take the stack of elements that lie in each other.
[[gnu::noinline]] Box ShowPath(XpsConversion& conversion, XpsContent& content, XpsNode const& element, double opacity) {
  XpsGeometry const geometry = GeometryOf(conversion, element, "Data");
  XpsValue const fill = element.Property("Fill"), stroke = element.Property("Stroke");
  Box box = Bounds(geometry.fill);
  if (fill.IsGiven()) {
    XpsBrush(conversion, fill).Fill(content, geometry.fill, geometry.isEvenOdd, opacity);
  }
  XpsStroke const lines(element);
  if (stroke.IsGiven() && !geometry.stroke.IsEmpty()) {
    box = Bounds(geometry.stroke).Grown(lines.Thickness() / 2);
    XpsInk const ink = XpsBrush(conversion, stroke).InkFor(content, box.Grown(lines.Thickness()));
    XpsInkInUse const use(content, ink, opacity);
    content.SetStroke(ink.stroke);
    if (lines.NeedsFill(geometry.stroke)) content.SetFill(ink.fill);
    conversion.CountParts(lines.Paint(content, geometry.stroke));
  }
  return box;
}

// What the element itself shows, in its own space. The box is in that of the page.
Box ShowInside(XpsConversion& conversion, XpsContent& content, XpsNode const& element, double opacity) {
  if (element.Name() == "Canvas") return ShowXpsChildren(conversion, content, element);
  Box const box = element.Name() == "Path" ? ShowPath(conversion, content, element, opacity)
                                           : ShowXpsGlyphs(conversion, content, element, opacity);
  return box.Intersection(content.Area()).Transformed(content.ToPage());
}

// Several things may lie over each other in it, which must not shine through each other.
bool HasLayers(XpsNode const& element) {
  return element.Name() == "Canvas" ||
         (element.Name() == "Path" && element.Property("Fill").IsGiven() && element.Property("Stroke").IsGiven());
}

[[gnu::noinline]] Box ShowGroup(XpsConversion& conversion, XpsContent& content, XpsNode const& element,
                                XpsValue const& mask, double opacity) {
  XpsConversion::Level const level(conversion, element, XpsConversion::kGroup);
  Box const area = content.Area();
  XpsContent group(conversion.document, area, content.ToPage());
  Box const box = ShowInside(conversion, group, element, 1);
  QorObj const form = group.MakeForm("/Type/XObject/Subtype/Form/Group<</S/Transparency>>");
  content.Save();
  if (mask.IsGiven()) {
    QorObj const state = XpsBrush(conversion, mask).Mask(content, area);
    content.Write(content.NameOf(ResourceKind::ExtGState, state) + " gs\n");
  }
  content.SetOpacity(opacity);
  content.Write(content.NameOf(ResourceKind::XObject, form) + " Do\n");
  content.Restore();
  return box;
}

void NotePlace(XpsConversion& conversion, XpsNode const& element, Box const& box) {
  if (conversion.IsInBrush() || box.IsEmpty()) return;
  std::string_view const name = element.Attribute("Name"), uri = element.Attribute("FixedPage.NavigateUri");
  if (!name.empty()) conversion.links.AddTarget(element.Part(), name, {box.left, box.top});
  if (!uri.empty()) conversion.links.AddLink(element.Part(), uri, box);
}

}  // namespace

Box ShowXpsElement(XpsConversion& conversion, XpsContent& content, XpsNode const& outer, double opacity) {
  conversion.CountElement();
  XpsConversion::Level const level(conversion, outer, XpsConversion::kElement);
  XpsNode element = outer;
  std::optional<XpsDictionary> own;
  if (element.Name() == "Canvas") {
    if (XpsNode const resources = element.Property("Resources").node) {
      AddXpsResources(conversion, resources, own.emplace(element.Part(), element.resources));
      element.resources = &*own;
    }
  } else if (element.Name() != "Path" && element.Name() != "Glyphs") {
    element.Refuse("it has an element \"" + std::string(element.Name().substr(0, 60)) + "\" that XPS does not know");
  }
  Matrix const matrix = element.Transformation("RenderTransform");
  bool const isClipped = element.Property("Clip").IsGiven(), isSaved = isClipped || matrix != Matrix();
  if (isSaved) content.Save();
  if (matrix != Matrix()) content.Transform(matrix);
  if (isClipped) {
    XpsGeometry const clip = GeometryOf(conversion, element, "Clip");
    content.Clip(clip.fill, clip.isEvenOdd);
  }
  opacity *= OpacityOf(element);
  Box box = Box::Empty();
  if (!content.Area().IsEmpty()) {
    XpsValue const mask = element.Property("OpacityMask");
    bool const isGroup = mask.IsGiven() || (opacity < 1 && HasLayers(element));
    box = isGroup ? ShowGroup(conversion, content, element, mask, opacity)
                  : ShowInside(conversion, content, element, opacity);
  }
  if (isSaved) content.Restore();
  NotePlace(conversion, element, box);
  return box;
}

Box ShowXpsChildren(XpsConversion& conversion, XpsContent& content, XpsNode const& parent) {
  Box box = Box::Empty();
  for (XpsElement const child : XpsChildren(parent.element)) {
    if (NameOf(child).find('.') != std::string_view::npos) continue;  // what is said of the parent
    box.Add(ShowXpsElement(conversion, content, parent.With(child)));
  }
  return box;
}

void AddXpsResources(XpsConversion& conversion, XpsNode const& list, XpsDictionary& dictionary) {
  std::string_view const source = list.Attribute("Source");
  if (source.empty()) return dictionary.Add(list.element);
  dictionary.Borrow(conversion.dictionaries.Get(list.PartNamed(source)));
}
