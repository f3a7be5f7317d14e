/*
 * Translates page label styles to and from the engine's names, and describes a label as text. One
 * table indexed by the style's number serves all of it, so its rows must keep the order of the
 * enum's values.
 */
#include "navigation/page_label.h"

#include "framework/exceptions.h"

namespace {

// By PageLabelStyle.
constexpr struct {
  char const* name;
  char const* description;
} kStyles[] = {{"D", "decimal"},           {"R", "uppercase roman"},   {"r", "lowercase roman"},
               {"A", "uppercase letters"}, {"a", "lowercase letters"}, {"None", "none"}};

// As unsigned, -1 becomes 4294967295, so one comparison guards both ends of the table.
bool IsKnown(PageLabelStyle style) { return uint32_t(style) < std::size(kStyles); }

[[noreturn]] void RefuseStyle() { throw BadInput("Unknown page label numbering style encountered."); }

}  // namespace

char const* PageLabelStyleName(PageLabelStyle style) {
  if (!IsKnown(style)) RefuseStyle();
  return kStyles[int32_t(style)].name;
}

PageLabelStyle PageLabelStyleFromName(std::string const& name) {
  for (auto const& style : kStyles) {
    if (name == style.name) return PageLabelStyle(&style - kStyles);
  }
  RefuseStyle();
}

WString CPageLabel::ToString() const {
  // An unknown style is described as decimal here, where PageLabelStyleName would throw.
  PageLabelStyle const style = IsKnown(NumberStyle) ? NumberStyle : PageLabelStyle::Decimal;
  return StringToWString("[ Start Page=" + std::to_string(StartPageIndex) + ", End Page=" +
                         std::to_string(EndPageIndex) + ", Number Style=" + kStyles[int32_t(style)].description) +
         u", Prefix=" + Prefix + StringToWString(", First Page Number=" + std::to_string(FirstNumberInRange) + " ]");
}
