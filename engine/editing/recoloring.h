// Converts the colors of content: of what is painted, and of all that it uses.
#pragma once

#include <map>
#include <tuple>

#include "engine/content/color_rules.h"
#include "engine/editing/operator_filter.h"
#include "engine/images/image.h"

double SizeOf(ShownText const& text);  // of its letters, in points

// Its filter. What the rules leave as it is keeps its operators.
class ColorFilter : public OperatorFilter {
 public:
  ColorFilter(Document& document, ColorRules const& rules) : OperatorFilter(document), rules_(rules) {}

  // Patterns, too.
  Color Convert(Color const& color, ColorRules::Use const& use);
  QorObj ConvertShading(QorObj shading, GraphicState const& state);
  QorObj ConvertImage(Image const& image, GraphicState const& state);  // null when it stays as it is

  // The state's colors, and how they overprint: what showed through before goes on doing so, and nothing else.
  struct Paints {
    Color fill, stroke;
    int overprintMode;
  };
  Paints Convert(ColorRules::Use const& use, bool fills, bool strokes);
  QorObj WithOverprintMode(int mode);  // a graphic state that sets nothing else

  // A font of Type 3, for text in this state; the mode is the one that the new content has set by then.
  QorObj ConvertGlyphs(QorObj font, GraphicState const& state, int overprintMode);

  QorObj RewriteResource(ResourceKind kind, QorObj object, GraphicState const& state) override;

 private:
  void TakePath(PaintedPath const& path) override;
  void TakeText(ShownText const& text) override;
  void TakeImage(ShownImage const& image) override;
  void TakeShading(PaintedShading const& shading) override;
  void TakeOperator(Operator const& op) override;
  void TakeAnnotation(QorObj annotation) override;
  void BeginContent(ContentKind kind, GraphicState const& state) override;
  void EndContent() override { contents_.pop_back(); }
  std::string UseOf(GraphicState const& state) override;

  // What the new content has set; no colors while those of unknown surroundings apply.
  struct Colors {
    std::optional<Color> fill, stroke;
    int overprintMode = 0;
  };
  struct Content {
    Colors now;
    std::vector<Colors> saved = {};
    bool hasColors = true;  // else it is a mere shape
  };

  std::optional<Color> ConvertNumbers(std::vector<double> const& numbers, ColorRules::Use const& use) const;
  Color NamingInks(Color const& color);
  Ref<ColorSpace> PatternsIn(ColorSpace const& space);
  QorObj& Converted(QorObj object, QorObj space, GraphicState const& state);
  QorObj ConvertShadingPattern(QorObj pattern, GraphicState const& state);
  void Paint(ColorRules::Use const& use, bool fills, bool strokes, size_t place);
  std::string Spell(Color const& color, bool isStroke);

  ColorRules const& rules_;
  std::vector<Content> contents_;
  std::map<std::tuple<uint64_t, uint64_t, std::string>, QorObj> converted_;  // shadings and images
  std::map<int, QorObj> overprintModes_;
  std::map<uint64_t, Ref<ColorSpace>> patternSpaces_;  // by the space of their colors
  Ref<ColorSpace> namedInks_;
  std::optional<int> modeOfText_;  // while its glyphs are converted
};
