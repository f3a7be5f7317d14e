#include "engine/flattening/idle_paint.h"

#include <algorithm>

#include "engine/base/names.h"
#include "engine/editing/operator_filter.h"
#include "engine/objects/object.h"

namespace {

bool IsWhite(Color const& color) {
  ColorSpace const& space = *color.Space();
  Atom const family = space.Family();
  for (char const* const plain : {"DeviceGray", "DeviceRGB", "DeviceCMYK", "CalGray", "CalRGB", "ICCBased"}) {
    if (family != MakeAtom(plain)) continue;
    int const count = space.Components();
    double const white = count == 4 ? 0 : 1;
    return std::all_of(color.Components(), color.Components() + count, [&](double value) { return value == white; });
  }
  return false;
}

// On the page itself alone: in groups there may be nothing yet that it could multiply, and white is seen there.
class IdlePaintFilter : public OperatorFilter {
 public:
  using OperatorFilter::OperatorFilter;

  bool BeginForm(PlacedForm const&) override { return false; }
  QorObj RewriteResource(ResourceKind, QorObj object, GraphicState const&) override { return object; }
  void TakeAnnotation(QorObj) override {}

  void TakePath(PaintedPath const& path) override {
    bool const isIdle = path.state.effects->blendMode == BlendMode::Multiply && Fills(path.paint) &&
                        !Strokes(path.paint) && IsWhite(path.state.fill);
    if (isIdle && !clips_) Drop(path.range);
  }
  void TakeOperator(Operator const& op) override {
    OperatorFilter::TakeOperator(op);
    if (op.info.Does(Info::kClips)) clips_ = true;
    if (op.info.Does(Info::kEndsPath)) clips_ = false;
  }

 private:
  using Info = OperatorInfo;

  bool clips_ = false;  // with the path that is being made
};

}  // namespace

void DropIdlePaint(Document& document, std::vector<QorObj> const& pages) {
  std::vector<QorObj> plain;
  for (QorObj const page : pages) {
    if (!GetBoolean(GetEntry(GetEntry(page, Names::Group), Names::K))) plain.push_back(page);
  }
  IdlePaintFilter filter(document);
  filter.Rewrite(plain);
  filter.Apply();
}
